// Layers from end to end: shapes are stored, found by where they lie, and kept true by the
// database.
#include <gtest/gtest.h>
#include <sqlite3.h>

#include <cstring>
#include <vector>

#include "tests/support/store.h"

namespace {

class Layers : public kob::test::Store {
 protected:
  void SetUp() override {
    ASSERT_NO_FATAL_FAILURE(Store::SetUp());
    ASSERT_EQ(GX_coordref_create(&coordref_), GXE_SUCCESS);
    ASSERT_EQ(GX_coordref_set_xy(coordref_, -400, -400, 1e6), GXE_SUCCESS);
    ASSERT_EQ(GX_coordref_set_by_id(coordref_, 4326), GXE_SUCCESS);
    ASSERT_EQ(GX_shape_create(coordref_, &shape_), GXE_SUCCESS);
    ASSERT_EQ(run("CREATE TABLE places (id INTEGER PRIMARY KEY, name varchar(30))"), GXE_SUCCESS);
    memcpy(layer_.tag, "LaY", 4);
    layer_.coordref = coordref_;
    layer_.eflags = GX_NIL_TYPE_MASK | GX_POINT_TYPE_MASK | GX_LINE_TYPE_MASK |
                    GX_SIMPLE_LINE_TYPE_MASK | GX_AREA_TYPE_MASK | GX_MULTIPART_TYPE_MASK |
                    GX_HIGH_PRECISION_MASK;
    memcpy(layer_.table, u"places", 14);
    memcpy(layer_.spatial_column, u"shape", 12);
    ASSERT_EQ(GX_layer_create(handle_, &layer_, 0, 0), GXE_SUCCESS);
  }
  void TearDown() override {
    GX_shape_free(shape_);
    GX_coordref_free(coordref_);
    Store::TearDown();
  }
  void insert(int32_t id, const char* text) {
    const char* columns[] = {"id", "shape"};
    ASSERT_EQ(GX_stream_insert_table(stream_, "places", 2, columns), GXE_SUCCESS);
    ASSERT_EQ(GX_shape_generate_from_text(text, shape_), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_set_integer(stream_, 1, &id), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_set_shape(stream_, 2, shape_), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  }
  // The ids of the rows that a filter finds.
  std::vector<int32_t> find(const char* filter, int32_t method, int32_t truth = 1) {
    EXPECT_EQ(GX_shape_generate_from_text(filter, shape_), GXE_SUCCESS);
    GX_FILTER f{};
    memcpy(f.table, u"places", 14);
    memcpy(f.column, u"shape", 12);
    f.filter_type = GX_SHAPE_FILTER;
    f.shape = shape_;
    f.method = method;
    f.truth = truth;
    const WChar* columns[] = {u"id", u"shape"};
    WChar table[] = u"places", where[] = u"";
    WChar* tables[] = {table};
    const GX_SQL_CONSTRUCT construct{1, tables, where};
    EXPECT_EQ(GX_stream_queryW(stream_, 2, columns, &construct), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_set_spatial_constraints64W(stream_, 2, 0, 1, &f), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    std::vector<int32_t> ids;
    while (GX_stream_fetch(stream_) == GXE_SUCCESS) {
      int32_t id = 0;
      EXPECT_EQ(GX_stream_get_integer(stream_, 1, &id), GXE_SUCCESS);
      ids.push_back(id);
    }
    EXPECT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
    std::sort(ids.begin(), ids.end());
    return ids;
  }

  GX_COORDREF* coordref_ = nullptr;
  GX_SHAPE* shape_ = nullptr;
  GX_LAYERINFO layer_{};
};

const std::vector<const char*> kShapes = {
    "POINT (1 1)", "POINT (5 5)", "LINESTRING (0 0, 2 2, 4 0)",
    "POLYGON ((10 10, 20 10, 20 20, 10 20, 10 10))", "MULTIPOINT ((1 1), (15 15))"};

}  // namespace

TEST_F(Layers, GiveShapesBack) {
  for (size_t i = 0; i < kShapes.size(); ++i) insert(static_cast<int32_t>(i + 1), kShapes[i]);
  for (const char* sql : {"SELECT id, shape FROM places ORDER BY id", ""}) {
    if (*sql) {
      ASSERT_EQ(GX_stream_prepare_sql(stream_, sql), GXE_SUCCESS);
    } else {
      const WChar* columns[] = {u"id", u"shape"};
      WChar table[] = u"places", where[] = u"id > 0";
      WChar* tables[] = {table};
      const GX_SQL_CONSTRUCT construct{1, tables, where};
      ASSERT_EQ(GX_stream_queryW(stream_, 2, columns, &construct), GXE_SUCCESS);
    }
    ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    for (size_t i = 0; i < kShapes.size(); ++i) {
      ASSERT_EQ(GX_stream_fetch(stream_), GXE_SUCCESS);
      ASSERT_EQ(GX_stream_get_shape(stream_, 2, shape_), GXE_SUCCESS);
      GX_SHAPE* expected = nullptr;
      ASSERT_EQ(GX_shape_create(coordref_, &expected), GXE_SUCCESS);
      ASSERT_EQ(GX_shape_generate_from_text(kShapes[i], expected), GXE_SUCCESS);
      EXPECT_TRUE(GX_shape_is_equal(shape_, expected)) << kShapes[i];
      if (!*sql) EXPECT_EQ(shape_->feature_id, static_cast<int64_t>(i + 1));
      GX_shape_free(expected);
    }
    EXPECT_EQ(GX_stream_fetch(stream_), GXE_STREAM_FINISHED);
    ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  }
}

TEST_F(Layers, FindRowsByWhereTheyLie) {
  for (size_t i = 0; i < kShapes.size(); ++i) insert(static_cast<int32_t>(i + 1), kShapes[i]);
  using Ids = std::vector<int32_t>;
  const char box[] = "POLYGON ((0 0.5, 6 0.5, 6 6, 0 6, 0 0.5))";
  EXPECT_EQ(find(box, SM_ENVP), (Ids{1, 2, 3, 5}));
  EXPECT_EQ(find(box, SM_AI), (Ids{1, 2, 3, 5}));
  EXPECT_EQ(find(box, SM_SC), (Ids{1, 2}));
  EXPECT_EQ(find(box, SM_SC, 0), (Ids{3, 4, 5}));
  EXPECT_EQ(find("POINT (12 12)", SM_PC), Ids{4});
  EXPECT_EQ(find("POINT (40 40)", SM_AI), Ids{});
  // A stream that was closed has no filters any more.
  const WChar* columns[] = {u"id"};
  WChar table[] = u"places";
  WChar* tables[] = {table};
  const GX_SQL_CONSTRUCT construct{1, tables, nullptr};
  ASSERT_EQ(GX_stream_queryW(stream_, 1, columns, &construct), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_fetch(stream_), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  // The index follows whatever changes the table.
  ASSERT_EQ(run("UPDATE places SET shape = (SELECT shape FROM places WHERE id = 4) WHERE id = 1"),
            GXE_SUCCESS);
  ASSERT_EQ(run("DELETE FROM places WHERE id = 2"), GXE_SUCCESS);
  ASSERT_EQ(run("UPDATE places SET id = 50 WHERE id = 3"), GXE_SUCCESS);
  EXPECT_EQ(find(box, SM_ENVP), (Ids{5, 50}));
  EXPECT_EQ(find("POINT (12 12)", SM_PC), (Ids{1, 4}));
}

TEST_F(Layers, IndexALoadAtOnce) {
  constexpr int32_t kCount = 20000;
  const char* columns[] = {"id", "shape"};
  const auto load = [&](int32_t first, int32_t last) {
    ASSERT_EQ(GX_stream_insert_table(stream_, "places", 2, columns), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_set_write_mode(stream_, 1), GXE_SUCCESS);
    for (int32_t id = first; id <= last; ++id) {
      const GX_POINT point{id % 200 * 0.5, id / 200 * 0.5};
      ASSERT_EQ(GX_shape_generate_point(1, &point, nullptr, nullptr, shape_), GXE_SUCCESS);
      ASSERT_EQ(GX_stream_set_integer(stream_, 1, &id), GXE_SUCCESS);
      ASSERT_EQ(GX_stream_set_shape(stream_, 2, shape_), GXE_SUCCESS);
      ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    }
    ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  };
  ASSERT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
  load(1, 5000);
  ASSERT_EQ(GX_connection_rollback_transaction(handle_), GXE_SUCCESS);
  ASSERT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
  load(1, kCount);
  const char box[] = "POLYGON ((9.9 9.9, 20.1 9.9, 20.1 20.1, 9.9 20.1, 9.9 9.9))";
  EXPECT_EQ(find(box, SM_ENVP).size(), 441u);  // also before the commit
  load(kCount + 1, kCount + 10);
  ASSERT_EQ(GX_connection_commit_transaction(handle_), GXE_SUCCESS);
  ASSERT_EQ(run("DELETE FROM places WHERE id > 8000 AND id < 9000"), GXE_SUCCESS);

  sqlite3* file = nullptr;
  ASSERT_EQ(sqlite3_open(path_.c_str(), &file), SQLITE_OK);
  std::string answers;
  const auto add = [](void* to, int, char** values, char**) {
    *static_cast<std::string*>(to) += std::string(values[0]) + ";";
    return 0;
  };
  EXPECT_EQ(sqlite3_exec(file, "SELECT rtreecheck('kob_index_1'); SELECT COUNT(*) FROM kob_index_1",
                         add, &answers, nullptr),
            SQLITE_OK);
  sqlite3_close(file);
  EXPECT_EQ(answers, "ok;" + std::to_string(kCount + 10 - 999) + ";");
}

TEST_F(Layers, TakeOnlyShapesOfTheirOwn) {
  EXPECT_EQ(run("INSERT INTO places VALUES (9, 'x', 'POINT (1 1)')"), GXE_DBMS_ERROR);
  EXPECT_EQ(GX_layer_create(handle_, &layer_, 0, 0), GXE_LAYER_EXISTS);
  const char* columns[] = {"shape"};
  ASSERT_EQ(GX_stream_insert_table(stream_, "places", 1, columns), GXE_SUCCESS);
  GX_COORDREF* other = nullptr;
  GX_SHAPE* point = nullptr;
  ASSERT_EQ(GX_coordref_create(&other), GXE_SUCCESS);
  ASSERT_EQ(GX_coordref_set_xy(other, 0, 0, 10), GXE_SUCCESS);
  ASSERT_EQ(GX_shape_create(other, &point), GXE_SUCCESS);
  ASSERT_EQ(GX_shape_generate_from_text("POINT (1 1)", point), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_set_shape(stream_, 1, point), GXE_INCOMPATIBLE_COORDREFS);
  GX_shape_free(point);
  GX_coordref_free(other);
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);

  GX_LAYERINFO found{};
  memcpy(found.tag, "LaY", 4);
  ASSERT_EQ(GX_layer_get_infoW(handle_, u"PLACES", nullptr, &found), GXE_SUCCESS);
  EXPECT_EQ(found.eflags, layer_.eflags);
  EXPECT_EQ(found.coordref->xyunits, 1e6);
  EXPECT_EQ(found.coordref->id, 4326);
  GX_coordref_free(found.coordref);
  ASSERT_EQ(GX_layer_delete(handle_, "places", "shape"), GXE_SUCCESS);
  EXPECT_EQ(GX_layer_delete(handle_, "places", "shape"), GXE_LAYER_NOT_FOUND);
  EXPECT_EQ(run("INSERT INTO places VALUES (9, 'x')"), GXE_SUCCESS);
}

TEST_F(Layers, AreNotRememberedAfterARollback) {
  ASSERT_EQ(run("CREATE TABLE t (id INTEGER PRIMARY KEY)"), GXE_SUCCESS);
  memcpy(layer_.table, u"t", sizeof u"t");
  for (const double units : {1e6, 1000.0}) {
    ASSERT_EQ(GX_coordref_set_xy(coordref_, -400, -400, units), GXE_SUCCESS);
    ASSERT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
    ASSERT_EQ(GX_layer_create(handle_, &layer_, 0, 0), GXE_SUCCESS);
    GX_LAYERINFO found{};
    memcpy(found.tag, "LaY", 4);
    ASSERT_EQ(GX_layer_get_infoW(handle_, u"t", u"shape", &found), GXE_SUCCESS);
    EXPECT_EQ(found.coordref->xyunits, units);
    GX_coordref_free(found.coordref);
    ASSERT_EQ(GX_connection_rollback_transaction(handle_), GXE_SUCCESS);
  }
}

TEST_F(Layers, FindTheirRowsWhateverBecomesOfTheFile) {
  ASSERT_EQ(GX_table_delete(handle_, "places"), GXE_SUCCESS);
  ASSERT_EQ(run("CREATE TABLE places (id integer, name varchar(30))"), GXE_SUCCESS);
  ASSERT_EQ(GX_layer_create(handle_, &layer_, 0, 0), GXE_SUCCESS);
  for (int32_t id = 10; id < 15; ++id) insert(id, ("POINT (" + std::to_string(id) + " 1)").c_str());
  ASSERT_EQ(run("DELETE FROM places WHERE id < 12"), GXE_SUCCESS);
  ASSERT_EQ(run("VACUUM"), GXE_SUCCESS);
  EXPECT_EQ(find("POINT (13 1)", SM_ENVP), std::vector<int32_t>{13});
  // Nor when the table gets other row ids.
  GX_REGINFO* r = nullptr;
  ASSERT_EQ(GX_reginfo_create(&r), GXE_SUCCESS);
  ASSERT_EQ(GX_reginfo_set_table_name(r, "places"), GXE_SUCCESS);
  ASSERT_EQ(GX_reginfo_set_rowid_column(r, "id", 1), GXE_SUCCESS);
  ASSERT_EQ(GX_registration_create(handle_, r), GXE_SUCCESS);
  EXPECT_EQ(GX_registration_get_info(handle_, "places", r), GXE_SUCCESS);
  EXPECT_TRUE(GX_reginfo_has_layer(r));
  GX_reginfo_free(r);
  EXPECT_EQ(find("POINT (13 1)", SM_ENVP), std::vector<int32_t>{13});
  ASSERT_EQ(run("UPDATE places SET id = 20 WHERE id = 13"), GXE_SUCCESS);
  EXPECT_EQ(find("POINT (13 1)", SM_ENVP), std::vector<int32_t>{20});
  EXPECT_EQ(GX_layer_delete(handle_, "places", "shape"), GXE_SUCCESS);
}

TEST_F(Layers, GoWithTheirTable) {
  insert(1, "POINT (1 1)");
  ASSERT_EQ(GX_table_deleteW(handle_, u"places"), GXE_SUCCESS);
  EXPECT_EQ(GX_table_deleteW(handle_, u"places"), GXE_TABLE_NOT_FOUND);
  GX_COLUMN_DEF columns[2] = {};
  memcpy(columns[0].column_name, u"id", sizeof u"id");
  columns[0].kob_type = GX_INT32_TYPE;
  memcpy(columns[1].column_name, u"name", sizeof u"name");
  columns[1].kob_type = GX_STRING_TYPE;
  columns[1].size = 30;
  columns[1].nulls_allowed = 1;
  ASSERT_EQ(GX_table_createW(handle_, u"places", 2, columns, nullptr), GXE_SUCCESS);
  ASSERT_EQ(GX_layer_create(handle_, &layer_, 0, 0), GXE_SUCCESS);
  insert(7, "POINT (1 1)");
  EXPECT_EQ(find("POINT (1 1)", SM_ENVP), std::vector<int32_t>{7});
  int16_t count = 0;
  GX_COLUMN_DEF* found = nullptr;
  ASSERT_EQ(GX_table_describeW(handle_, u"places", &count, &found), GXE_SUCCESS);
  ASSERT_EQ(count, 3);
  EXPECT_EQ(found[1].kob_type, GX_STRING_TYPE);
  EXPECT_EQ(found[1].size, 30);
  EXPECT_EQ(found[2].kob_type, GX_SHAPE_TYPE);
  free(found);
}
