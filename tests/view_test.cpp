// Views on SQLite.
#include <gmock/gmock.h>

#include <cstring>
#include <string>

#include "tests/support/places.h"

namespace {

// Gives each test a store with one city, (1, 'Köln', 7), and one land, (7, 'NRW'), so that the
// join city.land = land.id yields exactly one row. Tests make views by create(), through the API,
// or by run(), in SQL, and read them back through handle_ and stream_.
class Views : public kob::test::Store {
 protected:
  void SetUp() override {
    Store::SetUp();
    // The second column has a comma and a blank in its name, so a list of columns cannot simply be
    // split at either of them.
    ASSERT_EQ(run("CREATE TABLE city (id INTEGER PRIMARY KEY, \"name, full\" varchar(30), land "
                  "int32)"),
              GXE_SUCCESS);
    ASSERT_EQ(run("CREATE TABLE land (id INTEGER PRIMARY KEY, name varchar(30))"), GXE_SUCCESS);
    ASSERT_EQ(run("INSERT INTO city VALUES (1, 'Köln', 7)"), GXE_SUCCESS);
    ASSERT_EQ(run("INSERT INTO land VALUES (7, 'NRW')"), GXE_SUCCESS);
  }
  // Makes a view of land.name and one more column over both tables, and returns the status so that
  // tests can expect failures, too. Without a name the view's columns keep their own: "city.land"
  // becomes land. The condition has to fit into 200 bytes with its end.
  int32_t create(const char* view, const char* column, const char* where, const char* name) {
    char city[] = "city", land[] = "land", condition[200];
    char* tables[] = {city, land};
    strcpy(condition, where);
    const GX_SQL_CONSTRUCT_A from = {2, tables, condition};
    const char *columns[] = {"land.name", column}, *names[] = {"land", name};
    return GX_table_create_view(handle_, view, 2, 2, name ? names : nullptr, columns, &from);
  }
};

class SpatialViews : public kob::test::Places {};

TEST_F(Views, ShowTheirTables) {
  EXPECT_EQ(create("v", "city.name, full", "city.land = land.id", "größe"), GXE_SUCCESS);
  // Case makes no other name: "V" is taken as soon as there is a "v".
  EXPECT_EQ(create("V", "city.id", "1 = 1", nullptr), GXE_TABLE_EXISTS);
  // The failure must leave nothing behind, as the next call makes a view of the same name.
  EXPECT_EQ(create("w", "city.missing", "1 = 1", nullptr), GXE_COLUMN_NOT_FOUND);
  EXPECT_EQ(create("w", "city.id", "city.land = land.id", nullptr), GXE_SUCCESS);

  char *text = nullptr, value[31];
  EXPECT_EQ(GX_table_get_view_definition(handle_, "v", &text), GXE_SUCCESS);
  // MatchesRegex wants the whole text to match. The dots before city and after the last id stand
  // for one character each, such as brackets.
  if (kob::test::TestStore::is_sqlite())  // PostgreSQL writes it anew
    EXPECT_THAT(text, testing::MatchesRegex("SELECT .* FROM .* WHERE .city.land = land.id."));
  ASSERT_EQ(GX_stream_prepare_sql(stream_, "SELECT \"größe\" FROM v"), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_fetch(stream_), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_get_string(stream_, 1, value), GXE_SUCCESS);
  EXPECT_STREQ(value, "Köln");
  GX_table_free_view_definition(text);
  EXPECT_EQ(GX_table_get_view_definition(handle_, "city", &text), GXE_TABLE_NOT_FOUND);
}

// Who makes another view of the definition has the same columns.
TEST_F(Views, TellTheNamesOfTheirColumns) {
  for (const char* query : {"SELECT id, name AS x FROM land", "SELECT * FROM land",
                            "VALUES (7, 'a')", "SELECT 7, 'a' UNION SELECT 8, 'b' FROM land"}) {
    // The names stand in the view's own list and not in its query, so the definition has to bring
    // them along. "again" is made without a list and can get them from nowhere else.
    ASSERT_EQ(run(("CREATE VIEW v (\"the id\", holder) AS " + std::string(query)).c_str()), 0);
    char* text = nullptr;
    ASSERT_EQ(GX_table_get_view_definition(handle_, "v", &text), GXE_SUCCESS);
    ASSERT_EQ(run(("CREATE VIEW again AS " + std::string(text)).c_str()), GXE_SUCCESS) << text;
    EXPECT_EQ(run("SELECT \"the id\" + 1, holder FROM again"), GXE_SUCCESS) << text;
    GX_table_free_view_definition(text);
    // Both go at the end of each turn, since the next query uses the same two names.
    ASSERT_EQ(run("DROP VIEW again"), GXE_SUCCESS);
    ASSERT_EQ(run("DROP VIEW v"), GXE_SUCCESS);
  }
}

TEST_F(Views, KeepTheirColumnsWhenThoseBelowGetOtherNames) {
  ASSERT_EQ(create("v", "city.land", "1 = 1", nullptr), GXE_SUCCESS);
  char view[] = "v", *tables[] = {view};
  const GX_SQL_CONSTRUCT_A from = {1, tables, nullptr};
  const char* columns[] = {"land"};
  // No names are given here, so "above" takes the name land from v, which took it from city.
  // Renaming the column in city must change neither.
  ASSERT_EQ(GX_table_create_view(handle_, "above", 0, 1, nullptr, columns, &from), GXE_SUCCESS);
  EXPECT_EQ(GX_table_rename_column(handle_, "city", "land", "country"), GXE_SUCCESS);
  EXPECT_EQ(run("SELECT land FROM above"), GXE_SUCCESS);
  // SQLite lets a table go, whatever views show of it.
  EXPECT_EQ(GX_table_delete(handle_, "city"),
            kob::test::TestStore::is_sqlite() ? GXE_SUCCESS : GXE_OBJECT_HAS_DEPENDENTS);
}

TEST_F(Views, AreDescribedAlsoWhenTheyNeverGiveARow) {
  // UNION ALL keeps duplicates, so c runs through 1 to 8, 0, 1 and so on without end, and no n is
  // below 0. Whoever fetched a row to learn the columns would wait forever.
  ASSERT_EQ(run("CREATE VIEW v AS WITH RECURSIVE c(n) AS (SELECT 1 UNION ALL SELECT (n + 1) % 9 "
                "FROM c) SELECT n * 2 AS twice, city.id FROM c, city WHERE n < 0"),
            GXE_SUCCESS);
  int16_t count = 0;
  GX_COLUMN_DEF_A* columns = nullptr;
  ASSERT_EQ(GX_table_describe(handle_, "v", &count, &columns), GXE_SUCCESS);
  ASSERT_EQ(count, 2);
  EXPECT_STREQ(columns[0].column_name, "twice");
  EXPECT_EQ(columns[1].kob_type, GX_INT32_TYPE);
  GX_table_free_descriptions(columns);
}

TEST_F(Views, TellTheLayerThatTheyShow) {
  ASSERT_EQ(run("CREATE VIEW v AS SELECT * FROM city"), GXE_SUCCESS);
  WChar owner[129], table[160];
  // The view is older than the layer: city gets its shape column further down, and until then
  // there is nothing to find.
  EXPECT_EQ(GX_view_get_base_layer_name(handle_, u"v", owner, table), GXE_LAYER_NOT_FOUND);
  GX_LAYERINFO* layer = nullptr;
  GX_COORDREF* coordref = nullptr;
  ASSERT_EQ(GX_coordref_create(&coordref), GXE_SUCCESS);
  ASSERT_EQ(GX_coordref_set_xy(coordref, -400, -400, 1e6), GXE_SUCCESS);
  ASSERT_EQ(GX_layerinfo_create(coordref, &layer), GXE_SUCCESS);
  layer->eflags = GX_POINT_TYPE_MASK | GX_NIL_TYPE_MASK;
  // copy() writes no terminating zero. The limits leave room for one, which has to be in the new
  // layerinfo already.
  std::u16string_view(u"city").copy(layer->table, 159);
  std::u16string_view(u"shape").copy(layer->spatial_column, 127);
  ASSERT_EQ(GX_layer_create(handle_, layer, 0, 0), GXE_SUCCESS);
  GX_layerinfo_free(layer);
  GX_coordref_free(coordref);
  // There a view has the columns that its table had when it was made.
  if (!kob::test::TestStore::is_sqlite())
    ASSERT_EQ(run("CREATE OR REPLACE VIEW v AS SELECT * FROM city"), GXE_SUCCESS);
  EXPECT_EQ(GX_view_get_base_layer_name(handle_, u"v", owner, table), GXE_SUCCESS);
  EXPECT_EQ(std::u16string(table), u"city");
  EXPECT_EQ(*owner, 0);
}

TEST_F(SpatialViews, AreSearchedLikeTheirTables) {
  insert(1, "POINT (1 1)");
  insert(2, "POINT (2 2)");
  insert(3, "POINT (50 50)");
  // A row without a shape is found neither with truth 1 nor with truth 0, so 4 never appears
  // below.
  ASSERT_EQ(run("INSERT INTO places (id) VALUES (4)"), GXE_SUCCESS);
  // The condition drops place 1, which lies in the window just as 2 does. So a search that went to
  // the table itself would give one row too many.
  const char* const kQuery = " AS SELECT id AS number, shape AS place FROM places WHERE id > 1";
  for (const char* made : {"VIEW \"some\"", "TEMP TABLE picked", "TEMP VIEW mine"})
    ASSERT_EQ(run((std::string("CREATE ") + made + kQuery).c_str()), GXE_SUCCESS);
  GX_FILTER_A filter{};
  strcpy(filter.column, "place");
  filter.filter_type = GX_SHAPE_FILTER;
  filter.shape = shape_;
  ASSERT_EQ(GX_shape_generate_from_text("POLYGON ((0 0, 9 0, 9 9, 0 9, 0 0))", shape_), 0);
  // The query reads its table's name out of the filter, so one strcpy in the loop changes both.
  char* tables[] = {filter.table};
  const char* columns[] = {"number"};
  const GX_SQL_CONSTRUCT_A construct{1, tables, nullptr};
  // The turn chooses everything: i / 4 the relation, i % 4 the method, i % 2 the truth. Turn 7 is
  // "picked" with SM_AI and truth 1, and finds 2; turn 6 has truth 0 and finds 3.
  for (int i = 0; i < 12; ++i) {
    const char* const kNames[] = {"some", "picked", "mine"};
    const int32_t truth = i % 2;
    strcpy(filter.table, kNames[i / 4]);
    filter.method = i % 4 < 2 ? SM_ENVP : SM_AI;
    filter.truth = truth;
    SCOPED_TRACE(filter.table);
    ASSERT_EQ(GX_stream_query(stream_, 1, columns, &construct), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_set_spatial_constraints64(stream_, 1, 0, 1, &filter), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    int32_t id = 0;
    ASSERT_EQ(GX_stream_fetch(stream_), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_get_integer(stream_, 1, &id), GXE_SUCCESS);
    EXPECT_EQ(id, truth ? 2 : 3);
    EXPECT_EQ(GX_stream_fetch(stream_), GXE_STREAM_FINISHED);
    ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  }
}

// With what the client knows of its shapes it writes its own SQL.
TEST_F(SpatialViews, TellWhatTheirShapesAreInSql) {
  insert(1, "POINT (4 1)");
  ASSERT_EQ(run("CREATE VIEW \"some\" (number, place) AS SELECT id, shape FROM places"), 0);
  char name[160];
  ASSERT_EQ(GX_layer_shape_attribute_name(handle_, "some", "place", GX_SHAPE_ATTRIBUTE_MAXX, name),
            GXE_SUCCESS);
  const std::string column = name;
  // The attribute's name goes into the condition as it came. The range around 4 leaves room for a
  // rounded envelope.
  EXPECT_EQ(number("SELECT count(*) FROM \"some\" WHERE " + column + " BETWEEN 3.9 AND 4.1"), 1);
}

// In a SQLite store they show the layers of their tables, and no others.
TEST_F(SpatialViews, AreLayersOfTheirOwnOnlyInPostgresql) {
  insert(1, "POINT (1 1)");
  ASSERT_EQ(run("CREATE VIEW \"some\" (number, place) AS SELECT id, shape FROM places"), 0);
  GX_LAYERINFO* layer = nullptr;
  ASSERT_EQ(GX_layerinfo_create(nullptr, &layer), GXE_SUCCESS);
  ASSERT_EQ(GX_layer_get_info(handle_, "some", "place", layer), GXE_SUCCESS);
  const bool is_sqlite = kob::test::TestStore::is_sqlite();
  // In PostgreSQL the view becomes a layer by itself and stops being one again. Both ways the
  // description must be found afterwards, and the shape must still be there.
  EXPECT_EQ(GX_layer_create(handle_, layer, 0, 0), is_sqlite ? GXE_NOT_ON_A_VIEW : 0);
  EXPECT_EQ(GX_layer_delete(handle_, "some", "place"), is_sqlite ? GXE_LAYER_NOT_FOUND : 0);
  EXPECT_EQ(GX_layer_get_info(handle_, "some", "place", layer), GXE_SUCCESS);
  GX_layerinfo_free(layer);
  EXPECT_EQ(number("SELECT count(*) FROM \"some\" WHERE place IS NOT NULL"), 1);
}

TEST_F(SpatialViews, TellHowFarTheirOwnShapesReach) {
  insert(1, "POINT (1 1)");
  insert(2, "POINT (2 3)");
  insert(3, "POINT (50 50)");
  ASSERT_EQ(
      run("CREATE VIEW \"some\" (number, place) AS SELECT id, shape FROM places WHERE id < 3"),
      GXE_SUCCESS);
  // The envelope comes by reference because the call that fills it is another argument: a copy
  // might be made before that call has run. Points (1, 1) and (2, 3) give 1 and 3, while a maxy of
  // 50 would mean that the row left out by the view was counted.
  const auto is_found = [](const char* by, int32_t status, const GX_ENVELOPE& e) {
    EXPECT_EQ(status, GXE_SUCCESS) << by;
    EXPECT_NEAR(e.minx, 1, 1e-5) << by;
    EXPECT_NEAR(e.maxy, 3, 1e-5) << by;
  };
  GX_ENVELOPE e{};
  double ranges[4];
  // With and without the index the extent has to be the same.
  for (const int32_t by_index : {0, 1})
    is_found("layer",
             GX_layer_calculate_extent(handle_, "some", "place", by_index, &e, nullptr, nullptr,
                                       nullptr),
             e);
  is_found("table", GX_table_get_spatial_extent(handle_, "some", "place", 0, 0, &e, ranges), e);
  const GX_ENVELOPE window{0, 0, 9, 9};
  is_found("window", GX_table_get_spatial_selection_extent(handle_, u"some", u"place", &window, &e),
           e);
  char view[] = "some";
  char* tables[] = {view};
  GX_QUERYINFO* query = nullptr;
  ASSERT_EQ(GX_queryinfo_create(&query), GXE_SUCCESS);
  ASSERT_EQ(GX_queryinfo_set_tables(query, 1, tables, nullptr), GXE_SUCCESS);
  is_found("query", GX_stream_calculate_layer_extent(stream_, query, &e, nullptr, nullptr), e);
  GX_LAYER_STATS stats{};
  EXPECT_EQ(GX_stream_calculate_layer_statistics64(stream_, query, &stats), GXE_SUCCESS);
  EXPECT_EQ(stats.TotalFeatures, 2);
  GX_queryinfo_free(query);
  EXPECT_EQ(GX_layer_get_statistics64(handle_, "some", "place", &stats), GXE_SUCCESS);
  EXPECT_EQ(stats.TotalFeatures, 2);

  GX_LAYERINFO* layer = nullptr;
  ASSERT_EQ(GX_layerinfo_create(nullptr, &layer), GXE_SUCCESS);
  ASSERT_EQ(GX_layer_get_info(handle_, "some", "place", layer), GXE_SUCCESS);
  is_found("record", GX_layerinfo_get_envelope(layer, &e), e);
  GX_layerinfo_free(layer);
  // It is the layer of its table.
  EXPECT_NE(GX_layer_delete(handle_, "some", "place"), GXE_SUCCESS);
  // The refused deletion must have left the table's layer whole, with its three shapes and not
  // just the view's two.
  EXPECT_EQ(GX_layer_get_statistics64(handle_, "places", "shape", &stats), GXE_SUCCESS);
  EXPECT_EQ(stats.TotalFeatures, 3);
}

TEST_F(Views, WithVersionsOrStoredRowsAreRefused) {
  // Starts at -1 so that the 0 below must have been written by the call.
  int32_t count = -1;
  WChar** views = nullptr;
  EXPECT_EQ(GX_table_get_registered_views_of_table(handle_, u"city", &count, &views), GXE_SUCCESS);
  EXPECT_EQ(count, 0);
  EXPECT_EQ(GX_table_verify_exists_hard_dependency(handle_, u"city"), GXE_SUCCESS);
  EXPECT_EQ(GX_table_create_mv_view(handle_, " ", "v"), GXE_TABLE_NOT_REGISTERED);
  // A blank name for the view is refused before anybody asks whether city is registered; the same
  // call with "v" gets as far as that.
  EXPECT_EQ(GX_table_create_mv_view(handle_, "city", " "), GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_table_create_mv_view(handle_, "nowhere", "v"), GXE_TABLE_NOT_FOUND);
  EXPECT_EQ(GX_table_create_mv_view(handle_, "city", "v"), GXE_TABLE_NOT_REGISTERED);
  EXPECT_EQ(GX_table_delete_mv_view(handle_, "city"), GXE_TABLE_NOT_REGISTERED);
  EXPECT_EQ(GX_query_create_as_materialized_view(handle_, u"v", u"SELECT 1"), GXE_DBMS_UNSUPPORTED);
  EXPECT_EQ(GX_query_validate_for_materialized_view(handle_, nullptr, u"SELECT 1"),
            GXE_NOT_IMPLEMENTED);
}

}  // namespace
