// Pieces of SQL that the server makes.
#include "kob/sql_fragments.h"

#include <gtest/gtest.h>

#include <memory>
#include <vector>

#include "kob/analysis_info.h"
#include "tests/support/places.h"

namespace {

using SqlFragments = kob::test::Store;

// Gets clauses, conditions and whole statements from the server, puts them into queries and runs
// these, so that a fragment is judged mostly by the rows it finds and not by its wording. The text
// comes from calls on handle_, and stream_ then binds, prepares, executes and fetches. ids() and
// numbers() do this for the fixtures with places and close the stream, which the next query uses
// again. Requests that can't be answered are judged by their status alone.
TEST_F(SqlFragments, PagesOfAResult) {
  int32_t level = 0, order = 0;
  ASSERT_EQ(GX_connection_get_pagination_support(handle_, &level), GXE_SUCCESS);
  EXPECT_GT(level, 0);
  ASSERT_EQ(GX_connection_get_pagination_bind_order(handle_, &order), GXE_SUCCESS);
  // The binds further down rest on this order: the number of rows goes to marker 1 and the offset
  // to marker 2.
  EXPECT_EQ(order, 2);
  char clause[1062] = "";
  // Without a column name SQLite's clause is refused. The call after it gives a name and has to
  // succeed in both databases, with the same buffer.
  if (kob::test::TestStore::is_sqlite())
    EXPECT_EQ(GX_connection_get_pagination_sql(handle_, nullptr, clause), GXE_INVALID_PAGINATION);
  ASSERT_EQ(GX_connection_get_pagination_sql(handle_, "id", clause), GXE_SUCCESS);

  ASSERT_EQ(run("CREATE TABLE t (id integer)"), GXE_SUCCESS);
  ASSERT_EQ(run("INSERT INTO t VALUES (1), (2), (3), (4)"), GXE_SUCCESS);
  int32_t count = 2, offset = 1;
  uint16_t present = GX_VALUE_PRESENT;
  // The stream gets addresses, not numbers, so count, offset and present have to live until the
  // statement has been executed.
  ASSERT_EQ(GX_stream_set_dynamic_bind(stream_, 1, GX_INT32_TYPE, 4, &count, &present), 0);
  ASSERT_EQ(GX_stream_set_dynamic_bind(stream_, 2, GX_INT32_TYPE, 4, &offset, &present), 0);
  // The clause goes behind an ORDER BY, since without an order any two rows would be a right page.
  const std::string query = std::string("SELECT id FROM t ORDER BY id") + clause;
  ASSERT_EQ(GX_stream_prepare_sql(stream_, query.c_str()), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  std::vector<int32_t> ids;
  for (int32_t id; GX_stream_fetch(stream_) == GXE_SUCCESS; ids.push_back(id))
    ASSERT_EQ(GX_stream_get_integer(stream_, 1, &id), GXE_SUCCESS);
  // An offset of 1 leaves out id 1, and a count of 2 takes 2 and 3. Had the two markers been
  // exchanged, one row behind two others would come: 3 alone.
  EXPECT_EQ(ids, (std::vector<int32_t>{2, 3}));
}

TEST_F(SqlFragments, ConditionsAndHashesForTheSqlOfClients) {
  GX_LAYERINFO layer{};
  // Four bytes are the three letters and the null that ends them.
  memcpy(layer.tag, "LaY", 4);
  layer.eflags = GX_POINT_TYPE_MASK;
  // copy() writes no null at the end. The names end properly because the braces above have set the
  // whole struct to zero.
  std::u16string_view(u"t").copy(layer.table, 159);
  std::u16string_view(u"shape").copy(layer.spatial_column, 127);
  ASSERT_EQ(GX_coordref_create(&layer.coordref), 0);
  // The table has nothing but id here. The column shape comes with GX_layer_create, which is why
  // the INSERT below has to name its column.
  ASSERT_EQ(run("CREATE TABLE t (id integer)"), 0);
  ASSERT_EQ(GX_layer_create(handle_, &layer, 0, 0), 0);
  GX_coordref_free(layer.coordref);
  ASSERT_EQ(run("INSERT INTO t (id) VALUES (1), (2)"), 0);
  // Counts the rows of t for which a condition holds. found begins with -1, so that a read that
  // failed can't pass for the 0 that two of the calls expect. The checks are EXPECT, as ASSERT
  // can't stand in a lambda that returns a value.
  const auto count = [this](const WChar* condition) {
    int32_t found = -1;
    EXPECT_EQ(GX_stream_prepare_sqlW(stream_, (u"SELECT CAST(count(*) AS integer) FROM t WHERE " +
                                               std::u16string(condition))
                                                  .c_str()),
              0);
    EXPECT_EQ(GX_stream_execute(stream_), 0);
    EXPECT_EQ(GX_stream_fetch(stream_), 0);
    EXPECT_EQ(GX_stream_get_integer(stream_, 1, &found), 0);
    EXPECT_EQ(GX_stream_close(stream_, 1), 0);
    return found;
  };
  WChar sql[2000];
  ASSERT_EQ(GX_connection_get_entity_filter_sql(handle_, u"shape", 1, 1, sql), 0);
  EXPECT_EQ(count(sql), 0);  // there are rows, but no shapes
  ASSERT_EQ(GX_connection_get_srid_shapetype_filter_sql(handle_, u"t.shape", 1, 2, 1, sql), 0);
  EXPECT_EQ(count(sql), 0);
  const WChar* columns[] = {u"id", u""};
  // This gives an expression and no condition, so the comparison is added by hand. Of the two rows
  // one has that hash, hence the count of 1.
  ASSERT_EQ(GX_connection_get_oid_hash_sql(handle_, 2, columns, sql), 0);
  // The number may not change with a release.
  EXPECT_EQ(count((std::u16string(sql) + u" = -5241303468952199912").c_str()), 1);
}

// Three places far enough apart to tell filters from each other: a point, a square with sides of
// 4, and a line from (10 10) to (13 14), whose length is 5.
class ShapesInSql : public kob::test::Places {
 protected:
  void SetUp() override {
    // A fatal failure leaves only the function in which it happens. Without this check the inserts
    // would go on with a store that was never set up.
    ASSERT_NO_FATAL_FAILURE(Places::SetUp());
    insert(1, "POINT (1 1)");
    insert(2, "POLYGON ((4 4, 8 4, 8 8, 4 8, 4 4))");
    insert(3, "LINESTRING (10 10, 13 14)");
  }
  // The ids for which a condition with a shape as its marker holds.
  std::string ids(const std::string& condition, const char* shape) {
    // The bind wants a buffer that can be written, so the shape is copied. Its length counts the
    // null at the end, and the copy lives until the statement has run.
    std::string text(shape), found;
    uint16_t present = GX_VALUE_PRESENT;
    EXPECT_EQ(
        GX_stream_set_dynamic_bind(stream_, 1, GX_STRING_TYPE,
                                   static_cast<int32_t>(text.size()) + 1, text.data(), &present),
        0);
    // The ids are strung together without blanks, so their order has to be fixed and each has to
    // be a single digit: "12" means the rows 1 and 2.
    const std::string sql = "SELECT id FROM places WHERE " + condition + " ORDER BY id";
    EXPECT_EQ(GX_stream_prepare_sql(stream_, sql.c_str()), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    for (int32_t id = 0; GX_stream_fetch(stream_) == GXE_SUCCESS; found += std::to_string(id))
      EXPECT_EQ(GX_stream_get_integer(stream_, 1, &id), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
    return found;
  }
};

TEST_F(ShapesInSql, FiltersTakeAShapeAsText) {
  // Inside the triangle x + y is at most 7. The point has 2, while the nearest corner of the
  // square has 8, so the square meets the triangle's box but not the triangle.
  constexpr char kTriangle[] = "POLYGON ((0 0, 7 0, 0 7, 0 0))";  // (4 4) lies beyond its long side
  char sql[1062] = "";
  // Both types find the square too, as its box from 4 to 8 overlaps the triangle's from 0 to 7.
  // The line begins at 10 and is outside.
  for (const int32_t type : {0, 1}) {
    ASSERT_EQ(GX_connection_get_spatial_filter_sql(handle_, "shape", 1, type, nullptr, sql), 0);
    EXPECT_EQ(ids(sql, kTriangle), "12");
  }
  // With a pattern the shapes themselves are compared. The T in its first place wants interiors
  // that meet, which leaves the point. The column may also be named with its table.
  ASSERT_EQ(GX_connection_get_spatial_filter_sql(handle_, "places.shape", 1, 8, "T********", sql),
            GXE_SUCCESS);
  EXPECT_EQ(ids(sql, kTriangle), "1");
  // An operation that isn't there and a column that isn't there are told apart by their status.
  EXPECT_EQ(GX_connection_get_spatial_filter_sql(handle_, "shape", 1, 5, nullptr, sql),
            GXE_DBMS_UNSUPPORTED);
  EXPECT_EQ(GX_connection_get_spatial_filter_sql(handle_, "other", 1, 0, nullptr, sql),
            GXE_LAYER_NOT_FOUND);
}

// Places at both ends of the degrees, lines and areas across them: in one piece, and cut as others
// keep them. They are compared as the earth has them.
class AcrossTheEnd : public ShapesInSql {
 protected:
  void SetUp() override {
    // This calls the SetUp of Places and passes over that of ShapesInSql, whose three shapes would
    // take the ids 1 to 3 that are given here.
    ASSERT_NO_FATAL_FAILURE(Places::SetUp());
    int32_t id = 0;
    // The position in the list is the id, from 1 to 9. 1 and 2 are one place, 5 and 6 one line, 7
    // and 8 one area: the first of each later pair is cut at 180 degrees, the second goes on to
    // 185.
    for (const char* shape :
         {"POINT (180 5)", "POINT (-180 5)", "POINT (185 0)", "POINT (178 5)",
          "MULTILINESTRING ((175 5, 180 5), (-180 5, -175 5))", "LINESTRING (175 5, 185 5)", kCut,
          "POLYGON ((170 0, 185 0, 185 10, 170 10, 170 0))",
          "POLYGON ((180 2, 183 2, 183 4, 180 4, 180 2))"})
      insert(++id, shape);
  }
  // What the server answers with, of which the first column is a number.
  std::string numbers(int32_t status, WChar* sql) {
    // Takes the status and the statement of a call at once, and frees the statement. The caller's
    // pointer may not be read afterwards, only be given to the next call to be filled.
    EXPECT_EQ(status, GXE_SUCCESS);
    // The text is copied before it is freed. The statement inside has to give columns called id
    // and name: the first is what is read, the second the order. Without a statement the query
    // can't be prepared, and the test fails there.
    const std::u16string query = u"SELECT CAST(id AS integer) FROM (" +
                                 std::u16string(sql ? sql : u"") + u") found ORDER BY name";
    GX_spatial_analysis_free_sql(&sql);
    EXPECT_EQ(GX_stream_prepare_sqlW(stream_, query.c_str()), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    std::string all;
    for (int32_t number = 0; GX_stream_fetch(stream_) == GXE_SUCCESS; all += std::to_string(number))
      EXPECT_EQ(GX_stream_get_integer(stream_, 1, &number), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
    return all;
  }
  // The part from -180 to -175 is the one from 180 to 185, so this is the same area as the polygon
  // from 170 to 185.
  static constexpr char kCut[] =
      "MULTIPOLYGON (((170 0, 180 0, 180 10, 170 10, 170 0)), ((-180 0, -175 0, -175 10, -180 10, "
      "-180 0)))";
};

TEST_F(AcrossTheEnd, ConditionsFindWhatWasCutThere) {
  // The strait reaches 20 degrees to each side of the line. The last window is 365 degrees wide,
  // from -10 to 355, so that it covers 5 degrees twice.
  constexpr char kStrait[] = "POLYGON ((160 -20, 200 -20, 200 20, 160 20, 160 -20))",
                 kEarth[] = "POLYGON ((-180 -90, 180 -90, 180 90, -180 90, -180 -90))",
                 kMore[] = "POLYGON ((-10 -60, 355 -60, 355 85, -10 85, -10 -60))";
  const struct {
    const char *window, *pattern, *ids;
  } cases[] = {{kStrait, "T*F**F***", "123456789"},
               {kStrait, "FF*FF****", ""},
               {kEarth, "T*F**F***", "123456789"},
               {kEarth, "FF*FF****", ""},
               {kEarth, "FT*******", ""},
               {kEarth, "T*T***T**", ""},
               {kEarth, "F***T****", ""},
               {kMore, "T*F**F***", "123456789"},
               {kMore, "T*T***T**", ""},
               {kCut, "T*F**F***", "12456789"},
               {kCut, "FF*FF****", ""},
               {kCut, "F0*******", "3"},
               {"POINT (180 5)", "T********", "125678"}};
  for (const auto& c : cases) {
    char sql[1062] = "";
    ASSERT_EQ(GX_connection_get_spatial_filter_sql(handle_, "places.shape", 1, 8, c.pattern, sql),
              GXE_SUCCESS);
    EXPECT_EQ(ids(sql, c.window), c.ids) << c.window << " " << c.pattern;
  }
}

TEST_F(AcrossTheEnd, AnalysesAndJoinsFindWhatWasCutThere) {
  // numbers() sorts by name. With single digits the order of the texts is that of the ids.
  ASSERT_EQ(run("UPDATE places SET name = id"), GXE_SUCCESS);
  // to_cut has the ids of the places that stand in the relation to place 7. joined has one digit
  // for each of the nine places, the number of places to which it stands so. For relation 3 place
  // 3 has a 2, for 7 and 8, and each of these a 1. In relation 6 eight places are within place 7,
  // but its own digit is 2, as it is within itself and place 8.
  const struct {
    int32_t relation;
    const char *to_cut, *joined;
  } cases[] = {{2, "123456789", "663577993"}, {3, "3", "002000110"},        {4, "", "000000000"},
               {5, "", "000000000"},          {6, "12456789", "661544223"}, {7, "78", "221155881"}};
  const WChar* columns[] = {u"id", u"name"};
  for (const auto& c : cases) {
    GX_DBANALYSISINFO* analysis = nullptr;
    ASSERT_EQ(GX_dbanalysisinfo_create(&analysis), GXE_SUCCESS);
    GX_dbanalysisinfo_set_src_table_name(analysis, u"places");
    GX_dbanalysisinfo_set_src_column_name(analysis, u"shape");
    // The source is the cut area alone, while all nine places are targets.
    GX_dbanalysisinfo_set_src_where_clause(analysis, u"id = 7");
    GX_dbanalysisinfo_set_src_spatial_operation(analysis, 8);
    GX_dbanalysisinfo_set_tgt_table_name(analysis, u"places");
    GX_dbanalysisinfo_set_tgt_column_name(analysis, u"shape");
    GX_dbanalysisinfo_set_tgt_spatial_operation(analysis, c.relation, 1);
    GX_dbanalysisinfo_set_column_list(analysis, 2, columns);
    WChar* sql = nullptr;
    int32_t status = GX_connection_get_spatial_analysis_sql(handle_, analysis, &sql);
    // The statement is freed in there, so the same variable can take that of the join.
    EXPECT_EQ(numbers(status, sql), c.to_cut) << c.relation;
    GX_dbanalysisinfo_free(analysis);

    GX_DBSPATIALJOININFO* join = nullptr;
    ASSERT_EQ(GX_dbspatialjoininfo_create(&join), GXE_SUCCESS);
    GX_dbspatialjoininfo_set_join_table_name(join, u"places");
    GX_dbspatialjoininfo_set_join_column_name(join, u"shape");
    GX_dbspatialjoininfo_set_join_spatial_operation(join, c.relation);
    GX_dbspatialjoininfo_set_tgt_table_name(join, u"places");
    GX_dbspatialjoininfo_set_tgt_column_name(join, u"shape");
    GX_dbspatialjoininfo_set_tgt_geom_id_column_name(join, u"id");
    GX_dbspatialjoininfo_set_tgt_column_list(join, 1, columns + 1);
    // The count is called id like the column it counts, because numbers() reads the column of that
    // name. A place without a partner still has its row, with a 0.
    GX_STAT_DESC count{u"id", GX_COUNT_STATS, u"id"}, *statistics = &count;
    GX_dbspatialjoininfo_set_aggregated_join_cols(join, 1, &statistics);
    status = GX_connection_get_spatial_join_sql(handle_, join, &sql);
    EXPECT_EQ(numbers(status, sql), c.joined) << c.relation;
    GX_dbspatialjoininfo_free(join);
  }
}

// Shapes of one part and of several are not the same, and a name without a table holds for all.
TEST_F(ShapesInSql, FiltersTellTypesAndReferences) {
  // It holds the same (1 1) as place 1, so only the type can tell the two apart.
  insert(4, "MULTIPOINT ((1 1), (2 2))");
  WChar sql[1062] = u"";
  // ids() binds a marker in any case, and these conditions have none. The CAST gives it a place
  // where it changes nothing. The text is narrowed unit by unit, which is enough for ASCII.
  const auto found = [&] {
    const std::u16string condition = sql;
    return ids("CAST(? AS text) IS NOT NULL AND " + std::string(condition.begin(), condition.end()),
               "");
  };
  // The types of several parts are greater by 256: 1 finds the point and 257 the multipoint, 8 the
  // polygon, and 264 nothing, as no area here has several parts.
  for (const auto& [type, rows] : {std::pair{1, "1"}, {257, "4"}, {8, "2"}, {264, ""}}) {
    ASSERT_EQ(GX_connection_get_entity_filter_sql(handle_, u"shape", 1, type, sql), GXE_SUCCESS);
    EXPECT_EQ(found(), rows) << type;
  }
  const auto known = static_cast<int32_t>(number("SELECT srid FROM kob_layers"));
  // A view is no layer of its own, yet a filter for its column has to find the reference of its
  // shapes.
  ASSERT_EQ(run("CREATE VIEW seen AS SELECT * FROM places"), GXE_SUCCESS);
  // A reference that no shape has is no error: the call succeeds, and its condition finds no rows.
  for (const auto& [srid, rows] : {std::pair{known, "1"}, {known + 1, ""}}) {
    ASSERT_EQ(GX_connection_get_srid_shapetype_filter_sql(handle_, u"shape", 1, srid, 1, sql), 0);
    EXPECT_EQ(found(), rows) << srid;
    ASSERT_EQ(GX_connection_get_srid_shapetype_filter_sql(handle_, u"seen.shape", 1, srid, 1, sql),
              GXE_SUCCESS);
    const std::u16string condition = sql;
    EXPECT_EQ(number("SELECT count(*) FROM seen WHERE " +
                     std::string(condition.begin(), condition.end())),
              *rows ? 1 : 0);
  }
  ASSERT_EQ(run("CREATE TABLE others (id INTEGER PRIMARY KEY)"), GXE_SUCCESS);
  // Six letters and the null are seven units of two bytes. The rest of the layer stays that of
  // places.
  memcpy(layer_.table, u"others", 14);
  ASSERT_EQ(GX_layer_create(handle_, &layer_, 0, 0), GXE_SUCCESS);
  // Now two layers have a column called shape, with different references. The name alone no longer
  // has one answer and is refused, while places.shape still has.
  ASSERT_EQ(run("UPDATE kob_layers SET srid = srid + 1 WHERE table_name LIKE '%others'"), 0);
  EXPECT_EQ(GX_connection_get_srid_shapetype_filter_sql(handle_, u"shape", 1, known, 1, sql),
            GXE_LAYER_NOT_FOUND);
  ASSERT_EQ(GX_connection_get_srid_shapetype_filter_sql(handle_, u"places.shape", 1, known, 1, sql),
            GXE_SUCCESS);
  EXPECT_EQ(found(), "1");
}

// Other programs make layers in PostgreSQL that are in none of the server's tables.
TEST_F(ShapesInSql, FiltersTellTheReferenceOfAnyTable) {
  // The table below needs the type geometry of PostGIS, which SQLite doesn't have.
  if (kob::test::TestStore::is_sqlite()) return;
  store_.psql(
      "CREATE TABLE towns (id integer, geom geometry(Point, 4326)); INSERT INTO towns "
      "VALUES (1, 'SRID=4326;POINT (1 1)')");
  // The only town has the reference 4326, so its own number counts one row and the other number
  // none.
  for (const auto& [srid, rows] : {std::pair{4326, 1}, {4258, 0}}) {
    char sql[1062] = "";
    WChar wide[1062] = u"";
    ASSERT_EQ(GX_connection_get_srid_shapetype_filter_sql(handle_, u"towns.geom", 8, srid, 1, wide),
              GXE_SUCCESS);
    // The whole buffer is copied, the null at the end of the text with it. Both arrays have 1062
    // units.
    std::copy(wide, wide + 1062, sql);
    EXPECT_EQ(number(std::string("SELECT count(*) FROM towns WHERE ") + sql), rows);
  }
}

TEST_F(ShapesInSql, PropertiesHaveNames) {
  // Each text has the values of the three shapes with blanks between them, and "-" for a null. The
  // square counts 5 points because its ring repeats the first, and its area and the length of its
  // ring are both 16. The line has the length 5, from steps of 3 and 4.
  const struct {
    int32_t property;
    const char* values;
  } cases[] = {{GX_SHAPE_ATTRIBUTE_NUM_POINTS, "1 5 2"}, {GX_SHAPE_ATTRIBUTE_ENTITY, "1 8 4"},
               {GX_SHAPE_ATTRIBUTE_MINX, "1 4 10"},      {GX_SHAPE_ATTRIBUTE_MAXY, "1 8 14"},
               {GX_SHAPE_ATTRIBUTE_MAXZ, "- - -"},       {GX_SHAPE_ATTRIBUTE_AREA, "0 16 0"},
               {GX_SHAPE_ATTRIBUTE_LENGTH, "0 16 5"},    {GX_SHAPE_ATTRIBUTE_ANNO_TEXT, "- - -"},
               {GX_SHAPE_ATTRIBUTE_FID, "1 2 3"}};
  for (const auto& c : cases) {
    char name[160] = "", values[99] = "";
    ASSERT_EQ(GX_layer_shape_attribute_name(handle_, "places", "shape", c.property, name), 0);
    // No shape has a text, which PostgreSQL can't round.
    const std::string value = c.property == GX_SHAPE_ATTRIBUTE_ANNO_TEXT
                                  ? std::string(name)
                                  : "CAST(round(" + std::string(name) + ") AS integer)",
                      together = kob::test::TestStore::is_sqlite() ? "group_concat" : "string_agg";
    // Both functions leave out nulls, so without coalesce() the shapes that lack a value would
    // vanish from the text instead of showing as "-".
    const std::string sql =
        "SELECT " + together + "(coalesce(CAST(" + value + " AS text), '-'), ' ') FROM places";
    ASSERT_EQ(GX_stream_prepare_sql(stream_, sql.c_str()), GXE_SUCCESS) << name;
    ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_fetch(stream_), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_get_string(stream_, 1, values), GXE_SUCCESS);
    EXPECT_STREQ(values, c.values) << name;
    ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  }
}

// A refusal takes all of the request, so that the next one is understood.
TEST_F(SqlFragments, WhatSqliteHasNoWordsForIsRefused) {
  std::u16string text(2000, u'\0');
  WChar* out = text.data();
  // The pattern has ten signs, and one for two shapes has nine.
  EXPECT_EQ(GX_connection_get_spatial_filter_sqlW(handle_, u"shape", 1, 8, u"T*********", out),
            GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_connection_get_entity_filter_sql(handle_, u"shape", 1, 16, out),
            GXE_INVALID_PARAMETER);
  if (kob::test::TestStore::is_sqlite())
    EXPECT_EQ(GX_connection_get_cte_filter(handle_, 1, out), GXE_DBMS_UNSUPPORTED);

  // make_unique sets all fields to zero. They are filled step by step below, so that each call
  // gets past the former refusal and meets the next one.
  const auto info = std::make_unique<GX_DBANALYSISINFO>();
  memcpy(info->tag, "DbA", 4);
  WChar* statement = nullptr;
  // Apart from its tag the request is empty, so column_list is still null.
  EXPECT_EQ(GX_connection_get_spatial_analysis_sql(handle_, info.get(), &statement),
            GXE_NULL_POINTER);
  WChar name[551] = u"id", *names[] = {name};
  info->column_list = names;
  info->num_columns = 1;
  // One letter is enough for a name, as the zeros behind it end the text.
  for (WChar* field :
       {info->src_table_name, info->src_column_name, info->tgt_table_name, info->tgt_column_name})
    field[0] = u't';
  info->src_operation = 2;
  EXPECT_EQ(GX_connection_get_spatial_analysis_sql(handle_, info.get(), &statement),
            GXE_UNSUPPORTED);
  // The operation is accepted now, and the request fails at the next step, since there is no layer
  // t.
  info->src_operation = 1;
  EXPECT_EQ(GX_connection_get_spatial_analysis_sql(handle_, info.get(), &statement),
            GXE_LAYER_NOT_FOUND);
  // 32768 is one more than a signed number of 16 bits can hold. All pointers lead to the same
  // name. The layer is still missing, so the number of columns has to be checked before the layer
  // is looked for.
  std::vector<WChar*> too_many(1 << 15, name);
  info->column_list = too_many.data();
  info->num_columns = 1 << 15;
  EXPECT_EQ(GX_connection_get_spatial_analysis_sql(handle_, info.get(), &statement),
            GXE_TOO_MANY_COLUMNS);
  // After all the refusals a plain request still has to get its own answer.
  EXPECT_GT(GX_connection_get_server_time(handle_), 0);
}

}  // namespace
