// Tables from end to end, on SQLite: made, listed, renamed with all that belongs to them, emptied.
#include <gmock/gmock.h>

#include <map>
#include <string>
#include <vector>

#include "tests/support/store.h"

namespace {

using testing::ElementsAre;

class Tables : public kob::test::Store {
 protected:
  int32_t create(const char* table) {
    GX_COLUMN_DEF_A columns[2] = {};
    strcpy(columns[0].column_name, "id");
    columns[0].kob_type = GX_INT32_TYPE;
    strcpy(columns[1].column_name, "name");
    columns[1].kob_type = GX_STRING_TYPE;
    columns[1].size = 30;
    columns[1].nulls_allowed = 1;
    return GX_table_create(handle_, table, 2, columns, nullptr);
  }
  void create_layer(const char16_t* table) {
    GX_LAYERINFO layer{};
    memcpy(layer.tag, "LaY", 4);
    ASSERT_EQ(GX_coordref_create(&layer.coordref), GXE_SUCCESS);
    ASSERT_EQ(GX_coordref_set_xy(layer.coordref, -400, -400, 1e6), GXE_SUCCESS);
    layer.eflags = GX_NIL_TYPE_MASK | GX_POINT_TYPE_MASK | GX_HIGH_PRECISION_MASK;
    std::u16string(table).copy(layer.table, 160);
    std::u16string(u"shape").copy(layer.spatial_column, 130);
    EXPECT_EQ(GX_layer_create(handle_, &layer, 0, 0), GXE_SUCCESS);
    GX_coordref_free(layer.coordref);
  }
  int32_t insert(const char* table, int32_t id, double x, double y) {
    GX_LAYERINFO layer{};
    memcpy(layer.tag, "LaY", 4);
    const int32_t found = GX_layer_get_info(handle_, table, "shape", &layer);
    if (found) GX_coordref_free(layer.coordref);
    if (found) return found;
    GX_SHAPE* shape = nullptr;
    GX_shape_create(layer.coordref, &shape);
    GX_POINT point{x, y};
    GX_shape_generate_point(1, &point, nullptr, nullptr, shape);
    const char* columns[] = {"id", "shape"};
    int32_t status = GX_stream_insert_table(stream_, table, 2, columns);
    if (!status) status = GX_stream_set_integer(stream_, 1, &id);
    if (!status) status = GX_stream_set_shape(stream_, 2, shape);
    if (!status) status = GX_stream_execute(stream_);
    GX_stream_close(stream_, 1);
    GX_shape_free(shape);
    GX_coordref_free(layer.coordref);
    return status;
  }
  // How many entries the index of a layer has. That of PostgreSQL is its own affair.
  int64_t num_indexed(const std::string& layer, int64_t wanted) {
    return kob::test::TestStore::is_sqlite() ? number("SELECT count(*) FROM kob_index_" + layer)
                                             : wanted;
  }
  // The shape column and its type by table.
  std::map<std::string, std::pair<std::string, int32_t>> list_with_shapes(int32_t mask) {
    int32_t count = -1, *types = nullptr;
    char **tables = nullptr, **columns = nullptr;
    EXPECT_EQ(GX_table_list_tables(handle_, mask, &count, &tables, &columns, &types), GXE_SUCCESS);
    std::map<std::string, std::pair<std::string, int32_t>> result;
    for (int32_t i = 0; i < count; ++i)
      result[tables[i]] = {columns[i] ? columns[i] : "none", types[i]};
    GX_table_free_table_list(count, tables, columns, types);
    return result;
  }
};

TEST_F(Tables, OfOtherProgramsAreListedWithTheirShapes) {
  if (kob::test::TestStore::is_sqlite()) GTEST_SKIP() << "a blob doesn't tell that it is a shape";
  using testing::Pair;
  store_.psql(
      "CREATE TABLE \"Two Words\" (n int, geom geometry(Point, 4326), other geometry);"
      "CREATE TABLE world (geog geography); CREATE TABLE plain (n int);"
      "CREATE VIEW seen AS SELECT * FROM world");
  EXPECT_THAT(list_with_shapes(8),
              ElementsAre(Pair("\"Two Words\"", Pair("geom", 8)), Pair("seen", Pair("geog", 15)),
                          Pair("world", Pair("geog", 15))));
}

TEST_F(Tables, OfEachKindAreDropped) {
  if (kob::test::TestStore::is_sqlite()) GTEST_SKIP() << "it has tables and views";
  store_.psql(
      "CREATE TABLE plain (n int); CREATE MATERIALIZED VIEW kept AS SELECT * FROM plain;"
      "CREATE VIEW seen AS SELECT * FROM plain; CREATE FOREIGN DATA WRAPPER none; CREATE SERVER "
      "nowhere FOREIGN DATA WRAPPER none; CREATE FOREIGN TABLE far (n int) SERVER nowhere");
  EXPECT_THAT(tables(), ElementsAre("far", "kept", "plain", "seen"));
  GX_TABLE_METADATA* table = nullptr;
  ASSERT_EQ(GX_table_metadata_create(&table), GXE_SUCCESS);
  for (const char* name : {"far", "kept", "seen", "plain"}) {
    ASSERT_EQ(GX_table_metadata_get(handle_, name, GX_TABLE_METADATA_COLUMNS, table), GXE_SUCCESS);
    EXPECT_EQ(GX_table_metadata_is_materialized_view(table), name[0] == 'k') << name;
    EXPECT_EQ(GX_table_delete(handle_, name), GXE_SUCCESS) << name;
  }
  GX_table_metadata_free(table);
  EXPECT_THAT(tables(), ElementsAre());
}

TEST_F(Tables, HaveNoShapesWithoutPostgis) {
  if (kob::test::TestStore::is_sqlite()) GTEST_SKIP();
  store_.psql("DROP EXTENSION postgis CASCADE");
  TearDown();
  SetUp();
  GX_COLUMN_DEF_A columns[2] = {};
  strcpy(columns[0].column_name, "id");
  columns[0].kob_type = GX_INT32_TYPE;
  strcpy(columns[1].column_name, "shape");
  columns[1].kob_type = GX_POINT_TYPE;
  columns[1].nulls_allowed = 1;
  const auto why = [&] {
    GX_ERROR_A error{};
    GX_connection_get_ext_error(handle_, &error);
    return std::string(error.err_msg1);
  };
  EXPECT_EQ(GX_table_create(handle_, "t", 2, columns, nullptr), GXE_DBMS_UNSUPPORTED);
  EXPECT_EQ(why(), "the database has no PostGIS");
  ASSERT_EQ(GX_table_create(handle_, "t", 1, columns, nullptr), GXE_SUCCESS);
  EXPECT_EQ(GX_table_add_column(handle_, "t", &columns[1]), GXE_DBMS_UNSUPPORTED);
  EXPECT_EQ(why(), "the database has no PostGIS");
}

}  // namespace

TEST_F(Tables, AreListedWithoutThoseOfTheServer) {
  ASSERT_EQ(create("towns"), GXE_SUCCESS);
  ASSERT_EQ(create("plain"), GXE_SUCCESS);
  EXPECT_EQ(create("Plain"), GXE_TABLE_EXISTS);
  create_layer(u"towns");
  ASSERT_EQ(run("CREATE VIEW \"some\" AS SELECT * FROM plain"), GXE_SUCCESS);
  const bool is_sqlite = kob::test::TestStore::is_sqlite();
  ASSERT_EQ(run(is_sqlite ? "CREATE VIRTUAL TABLE texts USING fts5(words)"
                          : "CREATE TABLE texts (words text)"),
            GXE_SUCCESS);
  EXPECT_THAT(tables(GX_SELECT_PRIVILEGE), ElementsAre("plain", "some", "texts", "towns"));
  EXPECT_THAT(tables(GX_DELETE_PRIVILEGE), ElementsAre("plain", "texts", "towns"));

  using testing::Pair;
  const int32_t type = is_sqlite ? 11 : 8;  // as the metadata of the column have it
  EXPECT_THAT(list_with_shapes(8), ElementsAre(Pair("towns", Pair("shape", type))));
  EXPECT_THAT(list_with_shapes(0x2e),
              ElementsAre(Pair("plain", Pair("none", 0)), Pair("some", Pair("none", 0)),
                          Pair("texts", Pair("none", 0)), Pair("towns", Pair("shape", type))));
}

TEST_F(Tables, KeepWhatBelongsToThemWhenTheyAreRenamed) {
  KOB_ONLY_SQLITE("PostgreSQL has names without quotes in small letters");
  ASSERT_EQ(create("old"), GXE_SUCCESS);
  ASSERT_EQ(create("other"), GXE_SUCCESS);
  create_layer(u"old");
  ASSERT_EQ(insert("old", 1, 10, 10), GXE_SUCCESS);
  ASSERT_EQ(GX_table_set_comment(handle_, u"old", u"Orte"), GXE_SUCCESS);
  GX_REGINFO* registration = nullptr;
  ASSERT_EQ(GX_reginfo_create(&registration), GXE_SUCCESS);
  ASSERT_EQ(GX_reginfo_set_table_name(registration, "old"), GXE_SUCCESS);
  ASSERT_EQ(GX_reginfo_set_rowid_column(registration, "id", GX_ROWID_ENGINE), GXE_SUCCESS);
  ASSERT_EQ(GX_registration_create(handle_, registration), GXE_SUCCESS);

  EXPECT_EQ(GX_table_rename(handle_, "old", "Other"), GXE_TABLE_EXISTS);
  EXPECT_EQ(GX_table_rename(handle_, "missing", "found"), GXE_TABLE_NOT_FOUND);
  EXPECT_EQ(GX_table_rename(handle_, "missing", "missing"), GXE_TABLE_NOT_FOUND);
  EXPECT_EQ(GX_table_rename(handle_, "old", "old"), GXE_SUCCESS);
  EXPECT_EQ(GX_table_rename(handle_, "old", "  "), GXE_TABLE_NOT_FOUND);
  ASSERT_EQ(GX_table_rename(handle_, "old", "new \"name\""), GXE_SUCCESS);
  ASSERT_EQ(GX_table_rename(handle_, "new \"name\"", "NEW \"name\""), GXE_SUCCESS);

  EXPECT_THAT(tables(GX_UPDATE_PRIVILEGE), ElementsAre("NEW \"name\"", "other"));
  EXPECT_EQ(insert("NEW \"name\"", 2, 20, 20), GXE_SUCCESS);
  EXPECT_EQ(num_indexed("1", 2), 2);
  EXPECT_EQ(insert("old", 3, 0, 0), GXE_LAYER_NOT_FOUND);
  WChar comment[5000];
  EXPECT_EQ(GX_table_get_comment(handle_, u"NEW \"name\"", comment), GXE_SUCCESS);
  EXPECT_EQ(std::u16string(comment), u"Orte");
  EXPECT_EQ(GX_table_get_comment(handle_, u"old", comment), GXE_TABLE_NOT_FOUND);
  EXPECT_EQ(GX_registration_get_info(handle_, "NEW \"name\"", registration), GXE_SUCCESS);
  EXPECT_EQ(GX_registration_get_info(handle_, "old", registration), GXE_TABLE_NOT_REGISTERED);
  GX_reginfo_free(registration);
}

TEST_F(Tables, AreEmptiedWithTheirIndexesAlsoWhileOthersAreRead) {
  for (const bool reads : {false, true}) {
    SCOPED_TRACE(reads);
    const std::string table = reads ? "b" : "a", layer = reads ? "2" : "1";
    ASSERT_EQ(create(table.c_str()), GXE_SUCCESS);
    create_layer(reads ? u"b" : u"a");
    for (int32_t id = 1; id <= 3; ++id) ASSERT_EQ(insert(table.c_str(), id, id, id), GXE_SUCCESS);
    GX_STREAM* reader = nullptr;
    if (reads) {
      ASSERT_EQ(GX_stream_create(handle_, &reader), GXE_SUCCESS);
      ASSERT_EQ(
          GX_stream_prepare_sql(reader,
                                "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM "
                                "n WHERE i < 1000000) SELECT i FROM n"),
          GXE_SUCCESS);
      ASSERT_EQ(GX_stream_execute(reader), GXE_SUCCESS);
      ASSERT_EQ(GX_stream_fetch(reader), GXE_SUCCESS);
    }
    EXPECT_EQ(GX_table_truncate(handle_, table.c_str()), GXE_SUCCESS);
    if (reads) {
      EXPECT_EQ(GX_stream_fetch(reader), GXE_SUCCESS);
      EXPECT_EQ(GX_stream_free(reader), GXE_SUCCESS);
    }
    EXPECT_EQ(number("SELECT count(*) FROM " + table), 0);
    EXPECT_EQ(num_indexed(layer, 0), 0);
    ASSERT_EQ(insert(table.c_str(), 4, 4, 4), GXE_SUCCESS);
    EXPECT_EQ(num_indexed(layer, 1), 1);
    ASSERT_EQ(run(("DELETE FROM " + table).c_str()), GXE_SUCCESS);
    EXPECT_EQ(num_indexed(layer, 0), 0);
  }
}

TEST_F(Tables, TakeTheirCommentsAlongWhenTheyGo) {
  ASSERT_EQ(create("t"), GXE_SUCCESS);
  WChar comment[5000];
  EXPECT_EQ(GX_table_get_comment(handle_, u"t", comment), GXE_SUCCESS);
  EXPECT_EQ(*comment, 0);
  const std::u16string longest(4999, u'ß');
  EXPECT_EQ(GX_table_set_comment(handle_, u"t", (longest + u"x").c_str()), GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_table_set_comment(handle_, u"t", longest.c_str()), GXE_SUCCESS);
  EXPECT_EQ(GX_table_get_comment(handle_, u"T", comment), GXE_SUCCESS);
  EXPECT_EQ(comment, longest);
  ASSERT_EQ(GX_table_delete_force(handle_, "t"), GXE_SUCCESS);
  ASSERT_EQ(create("t"), GXE_SUCCESS);
  EXPECT_EQ(GX_table_get_comment(handle_, u"t", comment), GXE_SUCCESS);
  EXPECT_EQ(*comment, 0);
  EXPECT_EQ(GX_table_clear_caches(handle_, u"t"), GXE_SUCCESS);
  EXPECT_EQ(GX_table_schema_alter(handle_, u"t", nullptr), GXE_DBMS_UNSUPPORTED);
}

TEST_F(Tables, AreFoundUnderTheNamesThatOthersGiveThem) {
  ASSERT_EQ(create("old"), GXE_SUCCESS);
  create_layer(u"old");
  const auto table_of = [&](const char* name) {
    GX_LAYERINFO layer{};
    memcpy(layer.tag, "LaY", 4);
    EXPECT_EQ(GX_layer_get_info(handle_, name, "shape", &layer), GXE_SUCCESS);
    GX_coordref_free(layer.coordref);
    return std::u16string(layer.table);
  };
  EXPECT_EQ(table_of("old"), u"old");
  GX_CONNECTION* other = new_connection();
  EXPECT_EQ(GX_table_rename(other, "old", "new"), GXE_SUCCESS);
  GX_connection_free(other);
  EXPECT_EQ(table_of("new"), u"new");
}
