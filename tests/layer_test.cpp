// Layers from end to end: shapes are stored, found by where they lie, and kept true by the
// database.
#include <gtest/gtest.h>
#include <sqlite3.h>

#include <cstring>
#include <future>
#include <vector>

#include "tests/support/places.h"
#include "tests/support/waits.h"

namespace {

// The tests share one stream, one shape and one layer record, and many of them change these on the
// way. Whoever adds a step has to know what the shape and the record hold at that point.
class Layers : public kob::test::Places {
 protected:
  // The tests run on SQLite and on PostgreSQL; this parts them where the two rightly give
  // different answers.
  static bool is_sqlite() { return kob::test::TestStore::is_sqlite(); }
  // The ids of the rows that a filter finds.
  std::vector<int32_t> find(const char* filter, int32_t method, int32_t truth = 1,
                            std::u16string table = u"places") {
    // The filter is written into the shared shape, so whatever a test had in it is gone after a
    // search.
    EXPECT_EQ(GX_shape_generate_from_text(filter, shape_), GXE_SUCCESS);
    GX_FILTER f{};
    // The table and the column are copied into a zeroed record. The 12 bytes of the column are
    // five characters of two bytes and their closing zero.
    table.copy(f.table, table.size());
    memcpy(f.column, u"shape", 12);
    f.filter_type = GX_SHAPE_FILTER;
    f.shape = shape_;
    f.method = method;
    f.truth = truth;
    const WChar* columns[] = {u"id", u"shape"};
    WChar where[] = u"";
    WChar* tables[] = {table.data()};
    const GX_SQL_CONSTRUCT construct{1, tables, where};
    EXPECT_EQ(GX_stream_queryW(stream_, 2, columns, &construct), GXE_SUCCESS);
    // The filter belongs to the query that is already on the stream and has to be there before it
    // is executed.
    EXPECT_EQ(GX_stream_set_spatial_constraints64W(stream_, 2, 0, 1, &f), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    std::vector<int32_t> ids;
    while (GX_stream_fetch(stream_) == GXE_SUCCESS) {
      int32_t id = 0;
      EXPECT_EQ(GX_stream_get_integer(stream_, 1, &id), GXE_SUCCESS);
      ids.push_back(id);
    }
    EXPECT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
    // The rows come in no promised order. Sorted ids let the tests compare whole lists.
    std::sort(ids.begin(), ids.end());
    return ids;
  }
};

// The tests store these under their place plus one, so the ids in the expected lists run from 1 to
// 5: two points, a line, a square and a shape of two points.
const std::vector<const char*> kShapes = {
    "POINT (1 1)", "POINT (5 5)", "LINESTRING (0 0, 2 2, 4 0)",
    "POLYGON ((10 10, 20 10, 20 20, 10 20, 10 10))", "MULTIPOINT ((1 1), (15 15))"};

}  // namespace

TEST_F(Layers, GiveShapesBack) {
  for (size_t i = 0; i < kShapes.size(); ++i) insert(static_cast<int32_t>(i + 1), kShapes[i]);
  // The empty text stands for the second way to ask, by names of columns and tables instead of
  // SQL. Both must give the same shapes.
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
      // A new shape from the same text and the same reference is what the fetched one is measured
      // by, so rounding to the grid affects both alike.
      GX_SHAPE* expected = nullptr;
      ASSERT_EQ(GX_shape_create(coordref_, &expected), GXE_SUCCESS);
      ASSERT_EQ(GX_shape_generate_from_text(kShapes[i], expected), GXE_SUCCESS);
      EXPECT_TRUE(GX_shape_is_equal(shape_, expected)) << kShapes[i];
      // The row id in the shape is only looked at where the query was made from names.
      if (!*sql) EXPECT_EQ(shape_->feature_id, static_cast<int64_t>(i + 1));
      GX_shape_free(expected);
    }
    EXPECT_EQ(GX_stream_fetch(stream_), GXE_STREAM_FINISHED);
    ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  }
}

// Whether the client asks for its id, too, or not.
TEST_F(Layers, ShapesTellTheirRow) {
  insert(7, "POINT (1 2)");
  // The number is the place of the shape in the result, counted from 1. A star stands for id, name
  // and shape, so with it the shape is the third, and the id that follows doesn't move it.
  const struct {
    std::vector<const char*> columns;
    int16_t shape;
  } queries[] = {{{"shape"}, 1},
                 {{"name", "shape"}, 2},
                 {{"name", "id", "shape"}, 3},
                 {{"shape", "id"}, 1},
                 {{"*", "id"}, 3}};
  for (const auto& [columns, shape] : queries) {
    std::string table = "places";
    char* tables[] = {table.data()};
    const GX_SQL_CONSTRUCT_A construct{1, tables, nullptr};
    ASSERT_EQ(
        GX_stream_query(stream_, static_cast<int16_t>(columns.size()), columns.data(), &construct),
        GXE_SUCCESS);
    uint16_t indicator = 0;
    // Bound before the execution, so the fetch itself fills the shape; no call to get it follows.
    ASSERT_EQ(GX_stream_bind_output_column(stream_, shape, shape_, &indicator), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_fetch(stream_), GXE_SUCCESS) << columns.size();
    // Also true of the queries that don't name the id: the number 7 must then come from the layer
    // and not from a column that the client asked for.
    EXPECT_EQ(shape_->feature_id, 7) << columns.size();
    ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  }
}

// Where a store has them as numbers of their layer's grid, SQL must not take them to another one.
TEST_F(Layers, ShapesStayInTheirPlaceWhenSqlCopiesThem) {
  insert(1, "POINT (5 6)");
  ASSERT_EQ(run("CREATE TABLE others (id INTEGER PRIMARY KEY, name varchar(30))"), GXE_SUCCESS);
  // The second layer gets a coarser grid with another origin. The same stored numbers would mean
  // another place there, so a plain copy by SQL would be seen at once.
  ASSERT_EQ(GX_coordref_set_xy(coordref_, -200, -100, 1e4), GXE_SUCCESS);
  memcpy(layer_.table, u"others", 14);
  ASSERT_EQ(GX_layer_create(handle_, &layer_, 0, 0), GXE_SUCCESS);
  for (const char* sql :
       {"INSERT INTO others (id, shape) SELECT 1, shape FROM places",
        "INSERT INTO others (id, shape) SELECT 2, p.shape FROM (SELECT * FROM places) p",
        "WITH p AS (SELECT shape FROM places) INSERT INTO others (id, shape) SELECT 3, shape FROM "
        "p",
        "INSERT INTO others (id, shape) VALUES (4, (SELECT shape FROM places))",
        "INSERT INTO others (id) VALUES (5)",
        "UPDATE others SET shape = (SELECT shape FROM places) WHERE id = 5",
        "UPDATE others SET shape = places.shape FROM places WHERE others.id = 5",
        "UPDATE others SET shape = (SELECT max(shape) FROM places) WHERE id = 5",
        "INSERT INTO others (id, shape) SELECT 6, nullif(shape, NULL) FROM places",
        "CREATE TRIGGER moved AFTER UPDATE ON places BEGIN INSERT INTO others (id, shape) VALUES "
        "(7, NEW.shape); END",
        "UPDATE places SET id = id",
        "CREATE VIEW everywhere AS SELECT shape FROM others UNION ALL SELECT shape FROM places"})
    run(sql);  // perhaps it is refused
  // Each of these mixes the layers in its own way, also with the other one first, as the grid of
  // one of them may be taken for all rows of a union.
  for (const char* sql :
       {"SELECT shape FROM others", "SELECT shape FROM places UNION ALL SELECT shape FROM others",
        "SELECT shape FROM others UNION ALL SELECT shape FROM places",
        "SELECT shape FROM everywhere"}) {
    // A refusal is a right answer, at the preparation as well as at the execution. The stream is
    // closed all the same, to be free for the next statement.
    if (GX_stream_prepare_sql(stream_, sql) || GX_stream_execute(stream_)) {
      GX_stream_close(stream_, 1);
      continue;
    }
    while (GX_stream_fetch(stream_) == GXE_SUCCESS) {
      GX_POINT point{};
      if (GX_stream_get_shape(stream_, 1, shape_)) continue;  // it says that it can't be read
      ASSERT_EQ(GX_shape_get_all_points(shape_, GX_DEFAULT_ROTATION, nullptr, nullptr, &point,
                                        nullptr, nullptr),
                GXE_SUCCESS);
      // The rule of this test: a shape may be refused or unreadable, but one that is given must
      // lie at (5, 6), whichever way it came.
      EXPECT_NEAR(point.x, 5, 1e-3) << sql;
      EXPECT_NEAR(point.y, 6, 1e-3) << sql;
    }
    ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  }
  // What has nothing to do with places goes on.
  EXPECT_EQ(run("INSERT INTO others (id) SELECT id + 100 FROM places"), GXE_SUCCESS);
  EXPECT_EQ(run("CREATE TABLE copies AS SELECT * FROM places"), GXE_SUCCESS);
}

TEST_F(Layers, FindRowsByWhereTheyLie) {
  for (size_t i = 0; i < kShapes.size(); ++i) insert(static_cast<int32_t>(i + 1), kShapes[i]);
  using Ids = std::vector<int32_t>;
  // The lower side lies at 0.5, so the line, which begins and ends at 0, is cut by it. That tells
  // a shape that only touches the box from one that is within it.
  const char box[] = "POLYGON ((0 0.5, 6 0.5, 6 6, 0 6, 0 0.5))";
  EXPECT_EQ(find(box, SM_ENVP), (Ids{1, 2, 3, 5}));
  EXPECT_EQ(find(box, SM_AI), (Ids{1, 2, 3, 5}));
  // Only the two points are wholly inside. The line starts below the box and the second of the two
  // points, (15, 15), is far outside; with truth 0 the answer is just the other three.
  EXPECT_EQ(find(box, SM_SC), (Ids{1, 2}));
  EXPECT_EQ(find(box, SM_SC, 0), (Ids{3, 4, 5}));
  EXPECT_EQ(find("POINT (12 12)", SM_PC), Ids{4});
  // Nothing is found here, so the next query, which has no filter, would give no row if this one
  // were still set.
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
  // Row 1 now has the square and left the box, row 2 is gone, and the line goes by 50. An index
  // that missed one of the three statements would still give 1, 2 or 3.
  EXPECT_EQ(find(box, SM_ENVP), (Ids{5, 50}));
  EXPECT_EQ(find("POINT (12 12)", SM_PC), (Ids{1, 4}));
}

TEST_F(Layers, IndexALoadAtOnce) {
  constexpr int32_t kCount = 20000;
  const char* columns[] = {"id", "shape"};
  // Ids are laid out in rows of 200, half a unit apart: 405 lies at (2.5, 1). The place of each id
  // is known, so the number of hits in a box can be counted beforehand.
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
    // Rows may still wait in the buffer until the close, so its status counts as much as those of
    // the executions.
    ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  };
  ASSERT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
  load(1, 5000);
  // The same ids are loaded again right after this. Anything that the index or the stream kept of
  // the undone load would then be there twice.
  ASSERT_EQ(GX_connection_rollback_transaction(handle_), GXE_SUCCESS);
  ASSERT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
  load(1, kCount);
  // The edges lie between the points: 10, 10.5 and so on to 20 are 21 values each way, and 21
  // times 21 are the 441 hits.
  const char box[] = "POLYGON ((9.9 9.9, 20.1 9.9, 20.1 20.1, 9.9 20.1, 9.9 9.9))";
  EXPECT_EQ(find(box, SM_ENVP).size(), 441u);  // also before the commit
  // Ten more after a search in the same transaction, so the index has to go on from a state in
  // which it was already read.
  load(kCount + 1, kCount + 10);
  ASSERT_EQ(GX_connection_commit_transaction(handle_), GXE_SUCCESS);
  // Both ends are excluded: 8001 to 8999 are 999 rows.
  ASSERT_EQ(run("DELETE FROM places WHERE id > 8000 AND id < 9000"), GXE_SUCCESS);

  KOB_ONLY_SQLITE("the rest is about its R-tree");
  // SQLite itself looks into the file from here on, so an error of the library can't hide one of
  // the index.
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
  // R-tree and table must agree: 20010 loaded less 999 deleted are 19011 entries. The word before
  // the number is SQLite's own verdict on the structure of the tree.
  EXPECT_EQ(answers, "ok;" + std::to_string(kCount + 10 - 999) + ";");
}

TEST_F(Layers, TakeOnlyShapesOfTheirOwn) {
  // PostGIS reads texts, too.
  const char* no_shape = is_sqlite() ? "INSERT INTO places VALUES (9, 'x', 'POINT (1 1)')"
                                     : "INSERT INTO places VALUES (9, 'x', 'no shape')";
  EXPECT_EQ(run(no_shape), GXE_DBMS_ERROR);
  // A column that has a layer takes no second one, even by the same record.
  EXPECT_EQ(GX_layer_create(handle_, &layer_, 0, 0), GXE_LAYER_EXISTS);
  const char* columns[] = {"shape"};
  ASSERT_EQ(GX_stream_insert_table(stream_, "places", 1, columns), GXE_SUCCESS);
  GX_COORDREF* other = nullptr;
  GX_SHAPE* point = nullptr;
  ASSERT_EQ(GX_coordref_create(&other), GXE_SUCCESS);
  ASSERT_EQ(GX_coordref_set_xy(other, 0, 0, 10), GXE_SUCCESS);
  ASSERT_EQ(GX_shape_create(other, &point), GXE_SUCCESS);
  ASSERT_EQ(GX_shape_generate_from_text("POINT (1 1)", point), GXE_SUCCESS);
  // Refused when the shape is handed over, not first at the execution. Its numbers count tenths
  // from 0 and would mean another place on the grid of the layer.
  EXPECT_EQ(GX_stream_set_shape(stream_, 1, point), GXE_INCOMPATIBLE_COORDREFS);
  GX_shape_free(point);
  GX_coordref_free(other);
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);

  GX_LAYERINFO found{};
  memcpy(found.tag, "LaY", 4);
  // Asked for in capitals and without a column: the name is matched regardless of case, and the
  // one layer of the table is found.
  ASSERT_EQ(GX_layer_get_infoW(handle_, u"PLACES", nullptr, &found), GXE_SUCCESS);
  constexpr uint32_t kOwnForm = 0x1000000, kTypeOfDatabase = 0x8000000;
  // The flags come back as they were given, with one more that tells how the database keeps the
  // shapes.
  EXPECT_EQ(found.eflags, layer_.eflags | (is_sqlite() ? kOwnForm : kTypeOfDatabase));
  EXPECT_EQ(found.coordref->xyunits, 1e6);
  EXPECT_EQ(found.coordref->id, 4326);
  // The reference inside the record was made by the call above and is freed here by its caller.
  GX_coordref_free(found.coordref);
  ASSERT_EQ(GX_layer_delete(handle_, "places", "shape"), GXE_SUCCESS);
  EXPECT_EQ(GX_layer_delete(handle_, "places", "shape"), GXE_LAYER_NOT_FOUND);
  // Two values are enough again, so the deletion of the layer took its column out of the table,
  // too.
  EXPECT_EQ(run("INSERT INTO places VALUES (9, 'x')"), GXE_SUCCESS);
}

TEST_F(Layers, TakeNoColumnOfOtherValues) {
  // SQLite has columns without a type.
  const std::string last = is_sqlite() ? "x" : "x geometry";
  ASSERT_EQ(
      run(("CREATE TABLE t (id INTEGER PRIMARY KEY, n integer, s varchar(9), b blob, " + last + ")")
              .c_str()),
      0);
  // Each name is one character and its closing zero, four bytes. The rest of the shared record
  // stays as it was, so the attempts differ in the column alone.
  const auto make = [&](const char16_t* column) {
    memcpy(layer_.table, u"t", 4);
    memcpy(layer_.spatial_column, column, 4);
    return GX_layer_create(handle_, &layer_, 0, 0);
  };
  EXPECT_EQ(make(u"n"), GXE_INVALID_COLUMN_TYPE);
  EXPECT_EQ(make(u"s"), GXE_INVALID_COLUMN_TYPE);
  // A blob can hold shapes, and a column without a type or one of PostGIS can as well. Both
  // succeed, so one table may have two layers.
  EXPECT_EQ(make(u"b"), GXE_SUCCESS);
  EXPECT_EQ(make(u"x"), GXE_SUCCESS);
}

// Those of other programs in PostgreSQL have no entry that could hold one.
TEST_F(Layers, OfOthersTakeNoExtent) {
  if (is_sqlite()) return;
  store_.psql("CREATE TABLE roads (geom geometry)");
  const GX_ENVELOPE area{0, 0, 5, 5};
  // The table was made outside the library and has no record of a layer. The extent would have to
  // be stored in such a record, so the call must fail and not pretend to have kept it.
  const double ranges[4] = {};
  EXPECT_EQ(GX_table_set_stored_spatial_extent(handle_, u"roads", u"geom", &area, ranges),
            GXE_LAYER_NOT_FOUND);
}

// To PostgreSQL a name of a table is all of its row where there is no column with it.
TEST_F(Layers, MayBeNamedAsTheirTable) {
  ASSERT_EQ(run("CREATE TABLE shape (id integer)"), GXE_SUCCESS);
  EXPECT_EQ(make_layer(u"shape"), GXE_SUCCESS);
}

TEST_F(Layers, AreNotRememberedAfterARollback) {
  ASSERT_EQ(run("CREATE TABLE t (id INTEGER PRIMARY KEY)"), GXE_SUCCESS);
  memcpy(layer_.table, u"t", sizeof u"t");
  // The table is made before the transactions and outlives them; only the layer is undone. The
  // second turn makes one of the same name with other units and would read 1000000 again if
  // anything were remembered of the first.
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
  // The id is an ordinary column here and no primary key, so SQLite numbers the rows by itself:
  // the row with id 10 is its first.
  ASSERT_EQ(run("CREATE TABLE places (id integer, name varchar(30))"), GXE_SUCCESS);
  ASSERT_EQ(GX_layer_create(handle_, &layer_, 0, 0), GXE_SUCCESS);
  for (int32_t id = 10; id < 15; ++id) insert(id, ("POINT (" + std::to_string(id) + " 1)").c_str());
  // The gap matters: VACUUM may number the rows of such a table anew, and an index that leans on
  // the old numbers would then point at other rows.
  ASSERT_EQ(run("DELETE FROM places WHERE id < 12"), GXE_SUCCESS);
  ASSERT_EQ(run("VACUUM"), GXE_SUCCESS);
  EXPECT_EQ(find("POINT (13 1)", SM_ENVP), std::vector<int32_t>{13});
  // Nor when the table gets other row ids.
  GX_REGINFO* r = nullptr;
  ASSERT_EQ(GX_reginfo_create(&r), GXE_SUCCESS);
  ASSERT_EQ(GX_reginfo_set_table_name(r, "places"), GXE_SUCCESS);
  // The registration makes the column the row id of the table, so the layer has to find its rows
  // by other numbers from now on. The search for the same point must not notice.
  ASSERT_EQ(GX_reginfo_set_rowid_column(r, "id", 1), GXE_SUCCESS);
  ASSERT_EQ(GX_registration_create(handle_, r), GXE_SUCCESS);
  EXPECT_EQ(GX_registration_get_info(handle_, "places", r), GXE_SUCCESS);
  EXPECT_TRUE(GX_reginfo_has_layer(r));
  GX_reginfo_free(r);
  EXPECT_EQ(find("POINT (13 1)", SM_ENVP), std::vector<int32_t>{13});
  // The id that was changed is now also the row id, so the index has to follow the update.
  ASSERT_EQ(run("UPDATE places SET id = 20 WHERE id = 13"), GXE_SUCCESS);
  EXPECT_EQ(find("POINT (13 1)", SM_ENVP), std::vector<int32_t>{20});
  EXPECT_EQ(GX_layer_delete(handle_, "places", "shape"), GXE_SUCCESS);
}

TEST_F(Layers, GoWithTheirTable) {
  insert(1, "POINT (1 1)");
  // Nobody deletes the layer beforehand. Were its record to stay behind, making the layer again
  // below would fail as one that exists.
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
  // Only the new row is found, at the place where the old table had its row 1; entries of the old
  // index would show as that id.
  EXPECT_EQ(find("POINT (1 1)", SM_ENVP), std::vector<int32_t>{7});
  int16_t count = 0;
  GX_COLUMN_DEF* found = nullptr;
  ASSERT_EQ(GX_table_describeW(handle_, u"places", &count, &found), GXE_SUCCESS);
  // The two columns of the definition and the shape, which the layer added behind them.
  ASSERT_EQ(count, 3);
  EXPECT_EQ(found[1].kob_type, GX_STRING_TYPE);
  EXPECT_EQ(found[1].size, 30);
  EXPECT_EQ(found[2].kob_type, GX_SHAPE_TYPE);
  free(found);
}

TEST_F(Layers, AreListedAsTheyAreNow) {
  GX_LAYERINFO **list = nullptr, **again = nullptr;
  int32_t count = 0;
  insert(1, "POINT (3 4)");
  ASSERT_EQ(GX_layer_get_info_list(handle_, &list, &count), GXE_SUCCESS);
  ASSERT_EQ(count, 1);
  // The extent comes from the row that was just inserted and not from the time when the layer was
  // made.
  EXPECT_NEAR(list[0]->envelope.maxy, 4, 1e-3);
  ASSERT_EQ(GX_layer_get_info_list(handle_, &again, &count), GXE_SUCCESS);
  // Each list has references of its own, so one can be freed while the other is still in use, as
  // happens below.
  EXPECT_NE(again[0]->coordref, list[0]->coordref);

  // Another program changes the layer.
  GX_CONNECTION* other = new_connection();
  // A record from the list of this connection is changed and written by another one. This
  // connection has listed the layer twice by now and may not answer from what it knew.
  ASSERT_EQ(GX_layerinfo_set_description(list[0], "Orte"), GXE_SUCCESS);
  ASSERT_EQ(GX_layer_alter(other, list[0]), GXE_SUCCESS);
  GX_connection_free(other);
  GX_layer_free_info_list(count, again);
  ASSERT_EQ(GX_layer_get_info_list(handle_, &again, &count), GXE_SUCCESS);
  char text[65];
  EXPECT_EQ(GX_layerinfo_get_description(again[0], text), GXE_SUCCESS);
  EXPECT_STREQ(text, "Orte");
  // The call fills a record that already has a reference, and the list is freed as usual
  // afterwards.
  ASSERT_EQ(GX_layer_get_info_by_id(handle_, again[0]->layer_id, list[0]), GXE_SUCCESS);
  EXPECT_EQ(list[0]->coordref->id, 4326);
  EXPECT_EQ(list[0]->secondary_coordref, nullptr);
  EXPECT_EQ(GX_layer_get_info_by_id(handle_, 77, list[0]), GXE_LAYER_NOT_FOUND);
  GX_layer_free_info_list(count, again);
  GX_layer_free_info_list(count, list);

  // A list of what was undone is not taken for that of what came after.
  for (const char* table : {"a", "b"}) {
    // Both turns make one table with a layer and undo it, so the count is 2 each time and only the
    // name tells whether the second list is a new one.
    ASSERT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
    ASSERT_EQ(run(("CREATE TABLE " + std::string(table) + " (id integer)").c_str()), GXE_SUCCESS);
    ASSERT_EQ(GX_layerinfo_set_spatial_column(&layer_, table, "shape"), GXE_SUCCESS);
    ASSERT_EQ(GX_layer_create(handle_, &layer_, 0, 0), GXE_SUCCESS);
    ASSERT_EQ(GX_layer_get_info_list(handle_, &list, &count), GXE_SUCCESS);
    ASSERT_EQ(count, 2);
    char name[420], column[129];
    // The layer of the fixture comes first, the new one behind it.
    EXPECT_EQ(GX_layerinfo_get_spatial_column(list[1], name, column), GXE_SUCCESS);
    EXPECT_STREQ(name, table);
    GX_layer_free_info_list(count, list);
    ASSERT_EQ(GX_connection_rollback_transaction(handle_), GXE_SUCCESS);
  }
  EXPECT_EQ(GX_layer_migrate_storage(handle_, "places", "shape", "GEOMETRY"), GXE_DBMS_UNSUPPORTED);
}

TEST_F(Layers, TellHowFarTheirShapesReach) {
  for (size_t i = 0; i < kShapes.size(); ++i) insert(static_cast<int32_t>(i + 1), kShapes[i]);
  const auto expect = [](const GX_ENVELOPE& e, double minx, double miny, double maxx, double maxy) {
    EXPECT_NEAR(e.minx, minx, 1e-3);
    EXPECT_NEAR(e.miny, miny, 1e-3);
    EXPECT_NEAR(e.maxx, maxx, 1e-3);
    EXPECT_NEAR(e.maxy, maxy, 1e-3);
  };
  GX_ENVELOPE e{};
  double zm[4], minz = 0;
  // The extent must be the same from the index as from the shapes themselves.
  for (int32_t use_index : {0, 1}) {
    ASSERT_EQ(GX_layer_calculate_extent(handle_, "places", "shape", use_index, &e, &minz, nullptr,
                                        nullptr),
              GXE_SUCCESS);
    expect(e, 0, 0, 20, 20);
    // The shapes have no heights, and the answer says so by the value for empty instead of by a 0,
    // which could be a height.
    EXPECT_EQ(minz, GX_EMPTY_MIN);
  }
  char table[] = "places", where[] = "id < 4";
  char* tables[] = {table};
  const GX_SQL_CONSTRUCT_A construct{1, tables, where};
  // An index of the whole layer can't tell the extent of some rows, so the condition is refused
  // along with it and taken without it. Rows 1 to 3 reach from the origin to the point (5, 5).
  EXPECT_EQ(
      GX_layer_calculate_extent(handle_, "places", "shape", 1, &e, nullptr, nullptr, &construct),
      GXE_INVALID_PARAMETER);
  ASSERT_EQ(
      GX_layer_calculate_extent(handle_, "places", "shape", 0, &e, nullptr, nullptr, &construct),
      GXE_SUCCESS);
  expect(e, 0, 0, 5, 5);

  // The query ends in a line comment, which would swallow anything put behind it on the same line.
  ASSERT_EQ(GX_query_get_spatial_extent(handle_, u"SELECT * FROM places WHERE id = 4 -- one",
                                        u"shape", 11, 0, &e, zm),
            GXE_SUCCESS);
  expect(e, 10, 10, 20, 20);
  // This would give rows with shapes, too, but it is no question. It has to fail and leave the
  // rows, which the checks below still count on.
  EXPECT_EQ(GX_query_get_spatial_extent(handle_, u"DELETE FROM places RETURNING *", u"shape", 11, 0,
                                        &e, zm),
            GXE_DBMS_ERROR);
  const GX_ENVELOPE window = {4.5, 4.5, 6, 6};
  ASSERT_EQ(GX_table_get_spatial_selection_extent(handle_, u"places", u"shape", &window, &e),
            GXE_SUCCESS);
  expect(e, 1, 1, 15, 15);  // the point, and the one of two points around it

  // Deliberately not the true extent, so the answer shows where it was taken from: the stored one
  // as long as it is there, the shapes once it is cleared.
  const GX_ENVELOPE stored = {-1, -2, 3, 4};
  const double ranges[] = {1, 2, 3, 4};
  ASSERT_EQ(GX_table_set_stored_spatial_extent(handle_, u"places", u"shape", &stored, ranges),
            GXE_SUCCESS);
  ASSERT_EQ(GX_table_get_spatial_extent(handle_, "places", "shape", 11, 0, &e, zm), GXE_SUCCESS);
  expect(e, -1, -2, 3, 4);
  EXPECT_TRUE(std::equal(zm, zm + 4, ranges));
  ASSERT_EQ(GX_table_clear_stored_spatial_extent(handle_, u"places", u"shape"), GXE_SUCCESS);
  ASSERT_EQ(GX_table_get_spatial_extent(handle_, "places", "shape", 11, 0, &e, zm), GXE_SUCCESS);
  expect(e, 0, 0, 20, 20);

  GX_QUERYINFO* query = nullptr;
  ASSERT_EQ(GX_queryinfo_create(&query), GXE_SUCCESS);
  const char* names[] = {"places"};
  ASSERT_EQ(GX_queryinfo_set_tables(query, 1, names, nullptr), GXE_SUCCESS);
  ASSERT_EQ(GX_queryinfo_set_where_clause(query, "id = 2"), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_calculate_layer_extent(stream_, query, &e, nullptr, nullptr), GXE_SUCCESS);
  expect(e, 5, 5, 5, 5);
  GX_queryinfo_free(query);
  ASSERT_EQ(run("DELETE FROM places"), GXE_SUCCESS);
  ASSERT_EQ(GX_table_get_spatial_extent(handle_, "places", "shape", 11, 0, &e, zm), GXE_SUCCESS);
  // Without rows there is no extent; the value for empty stands in its place, and the call still
  // succeeds.
  EXPECT_EQ(e.minx, GX_EMPTY_MIN);
}

TEST_F(Layers, KeepTheirShapesWhenTheyGetMorePrecise) {
  ASSERT_EQ(GX_layer_delete(handle_, "places", "shape"), GXE_SUCCESS);
  ASSERT_EQ(GX_coordref_set_precision(coordref_, 32), GXE_SUCCESS);
  ASSERT_EQ(GX_coordref_set_xy(coordref_, -400, -400, 1000), GXE_SUCCESS);
  // A shape keeps to the reference that it was made with, so it is made anew each time the layer
  // gets another one.
  GX_shape_free(shape_);
  ASSERT_EQ(GX_shape_create(coordref_, &shape_), GXE_SUCCESS);
  GX_LAYERINFO* layer = nullptr;
  ASSERT_EQ(GX_layerinfo_create(coordref_, &layer), GXE_SUCCESS);
  ASSERT_EQ(GX_layerinfo_set_spatial_column(layer, "places", "shape"), GXE_SUCCESS);
  ASSERT_EQ(GX_layerinfo_set_shape_types(layer, 0x1f), GXE_SUCCESS);
  ASSERT_EQ(GX_layerinfo_set_measured(layer, 1), GXE_SUCCESS);
  ASSERT_EQ(GX_layer_create(handle_, layer, 0, 0), GXE_SUCCESS);
  // The grid has steps of 0.001, so 1.002 is kept exactly. It has a measure as well, which the
  // line below doesn't have.
  insert(1, "POINT M (1.002 1 5)");
  insert(2, "LINESTRING (0 0, 2 2, 4 0)");

  GX_COORDREF* high = nullptr;
  ASSERT_EQ(GX_coordref_create(&high), GXE_SUCCESS);
  ASSERT_EQ(GX_coordref_set_precision(high, 64), GXE_SUCCESS);
  ASSERT_EQ(GX_coordref_set_by_id(high, 4326), GXE_SUCCESS);
  ASSERT_EQ(GX_coordref_set_xy(high, -400, -400, 1e9), GXE_SUCCESS);
  // The record is read from the server first, so the alteration changes the precision and leaves
  // all else as it is stored.
  ASSERT_EQ(GX_layer_get_info(handle_, "places", "shape", layer), GXE_SUCCESS);
  ASSERT_EQ(GX_layerinfo_set_high_precision(handle_, layer, high), GXE_SUCCESS);
  ASSERT_EQ(GX_layer_alter(handle_, layer), GXE_SUCCESS);
  GX_shape_free(shape_);
  ASSERT_EQ(GX_shape_create(high, &shape_), GXE_SUCCESS);
  // Only 0.00000001 beside the first point: on the old grid both would be one place, on the new
  // one of 1e9 they are ten steps apart. The search for the identical place must therefore find
  // row 1 alone.
  insert(3, "POINT (1.00200001 1)");
  EXPECT_EQ(find("POINT (1.002 1)", SM_IDENTICAL), std::vector<int32_t>{1});
  EXPECT_EQ(find("POLYGON ((0 0.5, 6 0.5, 6 6, 0 6, 0 0.5))", SM_AI),
            (std::vector<int32_t>{1, 2, 3}));
  const char* shape[] = {"shape"};
  for (const int32_t id : {1, 2}) {
    ASSERT_EQ(GX_stream_fetch_row(stream_, "places", id, 1, shape), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_get_shape(stream_, 1, shape_), GXE_SUCCESS);
    // The move to the finer grid must not give a measure to the line, nor take it from the point.
    EXPECT_EQ(GX_shape_is_measured(shape_), id == 1);
    ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  }
  GX_coordref_free(high);
  GX_layerinfo_free(layer);
}

// The client leaves the precision to the server, as earlier releases of it forgot to choose one.
TEST_F(Layers, WithoutAPrecisionTakeAllThatTheirReferenceHas) {
  ASSERT_EQ(GX_layer_delete(handle_, "places", "shape"), GXE_SUCCESS);
  GX_COORDREF* fine = nullptr;
  ASSERT_EQ(GX_coordref_create(&fine), GXE_SUCCESS);
  const GX_ENVELOPE extent = {-180, -90, 180, 90};
  ASSERT_EQ(GX_coordref_set_xy_by_envelope(fine, &extent), GXE_SUCCESS);
  GX_LAYERINFO* layer = nullptr;
  ASSERT_EQ(GX_layerinfo_create(fine, &layer), GXE_SUCCESS);
  ASSERT_EQ(GX_layerinfo_set_spatial_column(layer, "places", "shape"), GXE_SUCCESS);
  ASSERT_EQ(GX_layerinfo_set_shape_types(layer, 0x1f), GXE_SUCCESS);
  ASSERT_EQ(GX_layer_create(handle_, layer, 0, 0), GXE_SUCCESS);
  // The reference is read from the server before each row, so the shape is packed as the layer
  // says at that moment, before and after its record is changed.
  const auto insert_fine = [&](int32_t id) {
    ASSERT_EQ(GX_layer_get_info(handle_, "places", "shape", layer), GXE_SUCCESS);
    GX_shape_free(shape_);
    ASSERT_EQ(GX_shape_create(layer->coordref, &shape_), GXE_SUCCESS);
    insert(id, "POINT (11.5 48.1)");
  };
  insert_fine(1);
  // The record is changed directly in the table, past the library, and the caches are cleared
  // after it; otherwise the old flags could still be in use for the second row.
  ASSERT_EQ(run("UPDATE kob_layers SET eflags = eflags & ~128, options = options | 4"),
            GXE_SUCCESS);
  ASSERT_EQ(GX_table_clear_caches(handle_, u"places"), GXE_SUCCESS);
  insert_fine(2);
  // Both rows come from the same text. If the changed record were read with another precision, one
  // of them would lie elsewhere and be missing.
  EXPECT_EQ(find("POINT (11.5 48.1)", SM_IDENTICAL), (std::vector<int32_t>{1, 2}));
  GX_coordref_free(fine);
  GX_layerinfo_free(layer);
}

TEST_F(Layers, WithoutASystemTakeNoneFromTheRecord) {
  GX_COORDREF* reference = nullptr;
  ASSERT_EQ(GX_coordref_create(&reference), GXE_SUCCESS);
  // The record starts with a vertical system that the layer doesn't have. Reading the layer must
  // replace it by none, not leave it standing.
  ASSERT_EQ(GX_coordref_vertcs_set_by_id(reference, 5773), GXE_SUCCESS);
  GX_LAYERINFO* layer = nullptr;
  ASSERT_EQ(GX_layerinfo_create(reference, &layer), GXE_SUCCESS);
  ASSERT_EQ(GX_layer_get_info(handle_, "places", "shape", layer), GXE_SUCCESS);
  // Starts at -1, so the 0 below has to come from the call.
  int32_t heights = -1;
  EXPECT_EQ(GX_coordref_vertcs_get_id(layer->coordref, &heights), GXE_SUCCESS);
  EXPECT_EQ(heights, 0);
  GX_coordref_free(reference);
  GX_layerinfo_free(layer);
}

TEST_F(Layers, ChangeAnnotationsOfARow) {
  ASSERT_EQ(GX_layer_delete(handle_, "places", "shape"), GXE_SUCCESS);
  layer_.eflags |= GX_ANNO_MASK;
  ASSERT_EQ(GX_layer_create(handle_, &layer_, 0, 0), GXE_SUCCESS);
  GX_ANNO* anno = nullptr;
  ASSERT_EQ(GX_anno_create(&anno), GXE_SUCCESS);
  insert(1, "POINT (1 1)");
  const WChar* columns[] = {u"shape"};
  char text[256];
  // A text, a longer one in its place, and none at all: the row has to grow and then to lose its
  // annotation. The point is the same in all three turns.
  for (const char* name : {"Altstadt", "Neustadt an der Donau", ""}) {
    ASSERT_EQ(GX_shape_generate_from_text("POINT (2 2)", shape_), GXE_SUCCESS);
    ASSERT_EQ(GX_anno_set_text(anno, name), GXE_SUCCESS);
    // Without an annotation the shape is given a null, which takes away the one that it got from
    // the last fetch.
    ASSERT_EQ(GX_shape_set_anno(shape_, *name ? anno : nullptr), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_set_row64W(stream_, u"places", 1, 1, columns), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_set_shape(stream_, 1, shape_), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
    // Read back by a new execution into the same shape, so what is checked below went through the
    // database.
    ASSERT_EQ(GX_stream_fetch_row64W(stream_, u"places", 1, 1, columns), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_get_shape(stream_, 1, shape_), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
    EXPECT_EQ(GX_shape_has_anno(shape_) != 0, *name != 0);
    if (!*name) continue;
    EXPECT_EQ(GX_anno_get_text(shape_->anno, text), GXE_SUCCESS);
    EXPECT_STREQ(text, name);
  }
  GX_anno_free(anno);
}

// Another program gives the layer other units. Shapes that were packed for the old ones would lie
// somewhere else.
TEST_F(Layers, OfAnotherReferenceNeedTheirStreamsAnew) {
  insert(1, "POINT (100 5)");
  // An id that was given counts for SQLite alone.
  if (!is_sqlite()) ASSERT_EQ(run("ALTER TABLE places ALTER id RESTART 2"), GXE_SUCCESS);
  // With 0 units only the description changes; otherwise the layer gets a grid of that many units
  // and the shared shape is made anew for it. A stream that took a shape before that still has it
  // in the old units.
  const auto move = [this](double units) {
    GX_CONNECTION* other = new_connection();
    GX_LAYERINFO* layer = nullptr;
    GX_COORDREF* changed = nullptr;
    ASSERT_EQ(GX_coordref_create(&changed), GXE_SUCCESS);
    ASSERT_EQ(GX_coordref_set_by_id(changed, 4326), GXE_SUCCESS);
    // The 1 is only there to make the reference complete; without units it isn't given to the
    // layer.
    ASSERT_EQ(GX_coordref_set_xy(changed, -400, -400, units ? units : 1), GXE_SUCCESS);
    ASSERT_EQ(GX_layerinfo_create(changed, &layer), GXE_SUCCESS);
    // Read by the second connection, so its record has the grid that the layer has now, whatever
    // an earlier call made of it.
    ASSERT_EQ(GX_layer_get_info(other, "places", "shape", layer), GXE_SUCCESS);
    ASSERT_EQ(GX_layerinfo_set_description(layer, "Orte"), GXE_SUCCESS);
    if (units) ASSERT_EQ(GX_layerinfo_set_coordref(layer, changed), GXE_SUCCESS);
    ASSERT_EQ(GX_layer_alter(other, layer), GXE_SUCCESS);
    if (units) {  // for new streams
      GX_shape_free(shape_);
      ASSERT_EQ(GX_shape_create(changed, &shape_), GXE_SUCCESS);
    }
    GX_layerinfo_free(layer);
    GX_coordref_free(changed);
    GX_connection_free(other);
  };
  const auto read_x = [this] {
    GX_ENVELOPE at{};
    EXPECT_EQ(GX_stream_fetch(stream_), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_get_shape(stream_, 1, shape_), GXE_SUCCESS);
    EXPECT_EQ(GX_shape_get_extent(shape_, 0, &at), GXE_SUCCESS);
    return at.minx;
  };
  const char* columns[] = {"shape"};
  GX_STREAM* changes = nullptr;
  ASSERT_EQ(GX_stream_create(handle_, &changes), GXE_SUCCESS);
  // Writes the same place to row 1 again on a second stream of the first connection. It shows that
  // only the stream that was prepared for the old grid is refused, and not the connection.
  const auto change_first = [&] {
    ASSERT_EQ(GX_shape_generate_from_text("POINT (100 5)", shape_), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_set_row(changes, "places", 1, 1, columns), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_set_shape(changes, 1, shape_), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_execute(changes), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_close(changes, 0), GXE_SUCCESS);
  };
  // First row by row, then buffered. In both turns the stream has to live through a change of the
  // description and to stop at a change of the grid.
  for (const bool buffered : {false, true}) {
    change_first();
    ASSERT_EQ(GX_stream_insert_table(stream_, "places", 1, columns), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_set_write_mode(stream_, buffered), GXE_SUCCESS);
    ASSERT_EQ(GX_shape_generate_from_text("POINT (200 5)", shape_), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_set_shape(stream_, 1, shape_), GXE_SUCCESS);
    move(0);  // nothing that the stream would mind
    EXPECT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    // Packed for the grid that the next line takes away. Stored as it is, it would lie somewhere
    // else.
    ASSERT_EQ(GX_stream_set_shape(stream_, 1, shape_), GXE_SUCCESS);
    move(buffered ? 1e4 : 1e5);
    ASSERT_EQ(run(handle_, "SELECT 1"), GXE_SUCCESS);  // PostgreSQL tells of others with an answer
    // Row by row the execution itself fails. A buffered one may take the row first and tell of it
    // when it is closed, so both results are kept and the right one is looked at.
    const int32_t status = GX_stream_execute(stream_), closed = GX_stream_close(stream_, 1);
    EXPECT_EQ(buffered ? closed : status, GXE_SCHEMA_CHANGED);
    change_first();  // by a definition of its own
  }
  GX_stream_free(changes);
  ASSERT_EQ(GX_stream_prepare_sql(stream_, "SELECT shape FROM places ORDER BY id"), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  // Just two rows: the first, and the one that the unbuffered turn stored before the grid changed.
  // The buffered stream, whose close failed, left none of its rows behind.
  EXPECT_NEAR(read_x(), 100, 1e-3);
  EXPECT_NEAR(read_x(), 200, 1e-3);
  EXPECT_EQ(GX_stream_fetch(stream_), GXE_STREAM_FINISHED);
  move(1e6);
  // PostGIS has the shapes in no layer's units, so that the stream can go on to read them in its
  // own.
  const int32_t goes_on = is_sqlite() ? GXE_SCHEMA_CHANGED : GXE_SUCCESS;
  // Twice, because the first refusal must not make the stream take up the new grid quietly and
  // give shapes on the second try.
  for (int i = 0; i < 2; ++i) EXPECT_EQ(GX_stream_execute(stream_), goes_on);
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  // The grid was changed three times, and the second point is still found where it was put.
  EXPECT_EQ(find("POLYGON ((199 4, 201 4, 201 6, 199 6, 199 4))", SM_AI), std::vector<int32_t>{2});
}

// Only shapes that are there have to be found again by ids, to be moved.
TEST_F(Layers, WithoutShapesNeedNoIdsForAnotherReference) {
  // The table has no column with ids, so its shapes could not be found again one by one; as it is
  // empty, the change has nothing to move and has to succeed.
  ASSERT_EQ(run("CREATE TABLE plain (name varchar(9))"), GXE_SUCCESS);
  ASSERT_EQ(make_layer(u"plain"), GXE_SUCCESS);
  GX_LAYERINFO* layer = nullptr;
  ASSERT_EQ(GX_layerinfo_create(nullptr, &layer), GXE_SUCCESS);
  ASSERT_EQ(GX_layer_get_info(handle_, "plain", "shape", layer), GXE_SUCCESS);
  ASSERT_EQ(GX_layerinfo_set_coordref(layer, coordref_), GXE_SUCCESS);
  EXPECT_EQ(GX_layer_alter(handle_, layer), GXE_SUCCESS);
  GX_layerinfo_free(layer);
}

// What is straight in degrees is a curve in metres, and lies up to nine kilometres from the line
// between the corners of this window.
TEST_F(Layers, AreSearchedByLargeWindowsInAnotherSystem) {
  GX_COORDREF* metres = nullptr;
  GX_SHAPE* tree = nullptr;
  ASSERT_EQ(GX_coordref_create(&metres), GXE_SUCCESS);
  ASSERT_EQ(GX_coordref_set_by_id(metres, 25832), GXE_SUCCESS);
  ASSERT_EQ(GX_shape_create(metres, &tree), GXE_SUCCESS);
  ASSERT_EQ(run("CREATE TABLE trees (id INTEGER PRIMARY KEY)"), GXE_SUCCESS);
  ASSERT_EQ(make_layer(u"trees", GX_POINT_TYPE_MASK | GX_HIGH_PRECISION_MASK, metres), GXE_SUCCESS);
  const char* columns[] = {"id", "shape"};
  ASSERT_EQ(GX_stream_insert_table(stream_, "trees", 2, columns), GXE_SUCCESS);
  // The ids of the trees that the window must find. They are added in ascending order and so can
  // be compared with the sorted answer of find() as they are.
  std::vector<int32_t> within;
  int32_t id = 0;
  const auto plant = [&](double x, double y, bool is_within) {
    // The id goes up for each tree, and only those inside are noted.
    if (++id; is_within) within.push_back(id);
    const GX_POINT place{x, y};
    ASSERT_EQ(GX_shape_generate_point(1, &place, nullptr, nullptr, shape_), GXE_SUCCESS);
    // The place is given in degrees and stored in metres, so the window, which stays in degrees,
    // is in another system than the layer.
    ASSERT_EQ(GX_shape_change_coordref(shape_, metres, nullptr, tree), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_set_integer(stream_, 1, &id), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_set_shape(stream_, 2, tree), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  };
  constexpr double kFewMetres = 5e-5;
  // From 0.01 in steps of 0.07 to 0.99, 15 places along each side. Each gets a tree just inside
  // and one just outside, which makes 120 for the four sides.
  for (double part = 0.01; part < 1; part += 0.07) {
    for (const bool is_within : {true, false}) {
      // At part 0.01 the lower side has trees at (5.6, 47.00005) and (5.6, 46.99995). A window
      // that is turned into metres by its corners alone would lose the first or take the second.
      const double in = is_within ? kFewMetres : -kFewMetres, x = 5.5 + 10 * part,
                   y = 47 + 8 * part;
      plant(x, 47 + in, is_within);
      plant(x, 55 - in, is_within);
      plant(5.5 + in, y, is_within);
      plant(15.5 - in, y, is_within);
    }
  }
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  // The hole of the second search begins a tenth of a degree behind the edge, so all trees within
  // the window stand in the rim that is left. Its other part holds none, and the answer must be
  // the same.
  const char* window = "POLYGON ((5.5 47, 15.5 47, 15.5 55, 5.5 55, 5.5 47))";
  for (const int32_t method : {SM_AI, SM_SC})
    EXPECT_EQ(find(window, method, 1, u"trees"), within) << method;
  // With a hole, and in two parts.
  EXPECT_EQ(find("MULTIPOLYGON (((5.5 47, 15.5 47, 15.5 55, 5.5 55, 5.5 47), (5.6 47.1, 5.6 54.9, "
                 "15.4 54.9, 15.4 47.1, 5.6 47.1)), ((20 47, 21 47, 21 48, 20 47)))",
                 SM_AI, 1, u"trees"),
            within);
  GX_shape_free(tree);
  GX_coordref_free(metres);
}

// Who only describes a layer may make the record himself, as for a new one.
TEST_F(Layers, KeepWhatARecordDoesNotName) {
  ASSERT_EQ(run("CREATE TABLE towns (id INTEGER PRIMARY KEY)"), GXE_SUCCESS);
  GX_COORDREF* degrees = nullptr;
  ASSERT_EQ(GX_coordref_create(&degrees), GXE_SUCCESS);
  ASSERT_EQ(GX_coordref_set_by_id(degrees, 4326), GXE_SUCCESS);
  ASSERT_EQ(make_layer(u"towns", GX_POINT_TYPE_MASK | GX_HIGH_PRECISION_MASK, degrees),
            GXE_SUCCESS);
  GX_SHAPE* berlin = nullptr;
  ASSERT_EQ(GX_shape_create(degrees, &berlin), GXE_SUCCESS);
  ASSERT_EQ(GX_shape_generate_from_text("POINT (13.405 52.52)", berlin), GXE_SUCCESS);
  const char* columns[] = {"shape"};
  ASSERT_EQ(GX_stream_insert_table(stream_, "towns", 1, columns), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_set_shape(stream_, 1, berlin), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);

  GX_LAYERINFO* made = nullptr;
  // Made without a reference and not read from the server, so it names only the column, the kind
  // of shapes and the description.
  ASSERT_EQ(GX_layerinfo_create(nullptr, &made), GXE_SUCCESS);
  ASSERT_EQ(GX_layerinfo_set_spatial_column(made, "towns", "shape"), GXE_SUCCESS);
  ASSERT_EQ(GX_layerinfo_set_shape_types(made, GX_POINT_TYPE_MASK), GXE_SUCCESS);
  ASSERT_EQ(GX_layerinfo_set_description(made, "capitals"), GXE_SUCCESS);
  // Succeeds although the layer has a shape: what the record leaves open is kept and not taken for
  // a wish to have none.
  ASSERT_EQ(GX_layer_alter(handle_, made), GXE_SUCCESS);

  GX_LAYERINFO* read = nullptr;
  GX_COORDREF* kept = nullptr;
  ASSERT_EQ(GX_layerinfo_create(nullptr, &read), GXE_SUCCESS);
  ASSERT_EQ(GX_coordref_create(&kept), GXE_SUCCESS);
  ASSERT_EQ(GX_layer_get_info(handle_, "towns", "shape", read), GXE_SUCCESS);
  char description[65] = "";
  EXPECT_EQ(GX_layerinfo_get_description(read, description), GXE_SUCCESS);
  EXPECT_STREQ(description, "capitals");
  ASSERT_EQ(GX_layerinfo_get_coordref(read, kept), GXE_SUCCESS);
  int32_t system = 0;
  EXPECT_EQ(GX_coordref_get_id(kept, &system), GXE_SUCCESS);
  EXPECT_EQ(system, 4326);
  // Not only the system but also the grid must be kept, since the stored numbers of the shape are
  // counted on it.
  EXPECT_EQ(kept->xyunits, degrees->xyunits);
  EXPECT_EQ(kept->falsex, degrees->falsex);
  ASSERT_EQ(GX_stream_fetch_row(stream_, "towns", 1, 1, columns), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_get_shape(stream_, 1, berlin), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  char text[100] = "";
  ASSERT_EQ(GX_shape_as_text(berlin, sizeof text, text), GXE_SUCCESS);
  // The last proof is the shape itself, read by the layer as it is after the change.
  EXPECT_NE(std::string(text).find("13.405"), std::string::npos) << text;

  // Another system would move them.
  GX_COORDREF* metres = nullptr;
  ASSERT_EQ(GX_coordref_create(&metres), GXE_SUCCESS);
  ASSERT_EQ(GX_coordref_set_by_id(metres, 25833), GXE_SUCCESS);
  // The same record that was taken before, now with a system of its own. The row in the table
  // rules this out, and the call must say so instead of giving new meaning to its numbers.
  ASSERT_EQ(GX_layerinfo_set_coordref(made, metres), GXE_SUCCESS);
  EXPECT_EQ(GX_layer_alter(handle_, made), GXE_INCOMPATIBLE_COORDREFS);
  for (GX_COORDREF* coordref : {degrees, kept, metres}) GX_coordref_free(coordref);
  GX_shape_free(berlin);
  GX_layerinfo_free(made);
  GX_layerinfo_free(read);
}

TEST_F(Layers, OfSimpleLinesSayWhatOthersAre) {
  ASSERT_EQ(run("CREATE TABLE walks (id int32)"), GXE_SUCCESS);
  GX_LAYERINFO* layer = nullptr;
  ASSERT_EQ(GX_layerinfo_create(coordref_, &layer), GXE_SUCCESS);
  ASSERT_EQ(GX_layerinfo_set_spatial_column(layer, "walks", "shape"), GXE_SUCCESS);
  ASSERT_EQ(GX_layerinfo_set_shape_types(layer, GX_POINT_TYPE_MASK | GX_SIMPLE_LINE_TYPE_MASK), 0);
  ASSERT_EQ(GX_layer_create(handle_, layer, 0, 0), GXE_SUCCESS);
  GX_layerinfo_free(layer);
  const char* column = "shape";
  ASSERT_EQ(GX_stream_insert_table(stream_, "walks", 1, &column), GXE_SUCCESS);
  // The first and the last part of this line cross at (1, 1). Without its fourth corner, as below,
  // it is simple.
  ASSERT_EQ(GX_shape_generate_from_text("LINESTRING (0 0, 2 2, 2 0, 0 2)", shape_), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_set_shape(stream_, 1, shape_), GXE_ENTITY_TYPE_NOT_ALLOWED);
  GX_ERROR_A error{};
  // The status alone would not tell why a line is refused where lines are allowed, so the text has
  // to.
  EXPECT_EQ(GX_stream_get_ext_error(stream_, &error), GXE_SUCCESS);
  EXPECT_NE(std::string(error.err_msg2).find("don't cross themselves"), std::string::npos);
  ASSERT_EQ(GX_shape_generate_from_text("LINESTRING (0 0, 2 2, 2 0)", shape_), GXE_SUCCESS);
  // The stream goes on after the refusal and takes the next shape. It is closed without an
  // execution, so nothing is stored.
  EXPECT_EQ(GX_stream_set_shape(stream_, 1, shape_), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
}

TEST_F(Layers, GoOnToTakeTheShapesThatTheyHave) {
  insert(1, "LINESTRING (0 0, 2 2)");
  insert(2, "MULTIPOINT (0 0, 2 2)");
  GX_LAYERINFO* layer = nullptr;
  ASSERT_EQ(GX_layerinfo_create(coordref_, &layer), GXE_SUCCESS);
  ASSERT_EQ(GX_layer_get_info(handle_, "places", "shape", layer), GXE_SUCCESS);
  constexpr int32_t kPoints = GX_POINT_TYPE_MASK, kLines = GX_LINE_TYPE_MASK,
                    kParts = GX_MULTIPART_TYPE_MASK, kRefused = GXE_ENTITY_TYPE_NOT_ALLOWED;
  // A layer can't give up what its rows need: the first case leaves out lines and fails for row 1,
  // the second leaves out shapes of several parts and fails for row 2. The third covers both.
  const std::pair<int32_t, int32_t> cases[] = {{kPoints | kParts, kRefused},
                                               {kPoints | kLines, kRefused},
                                               {kPoints | kLines | kParts, GXE_SUCCESS}};
  for (const auto& [types, status] : cases) {
    ASSERT_EQ(GX_layerinfo_set_shape_types(layer, types), GXE_SUCCESS);
    EXPECT_EQ(GX_layer_alter(handle_, layer), status) << types;
  }
  GX_layerinfo_free(layer);
}

// The index has sides of 32 bits, which are half a metre apart in large numbers.
TEST_F(Layers, TellTheExtentOfWhatIsWithinAWindow) {
  insert(1, "POINT (100 10)");
  insert(2, "POINT (100.000005 10)");
  // Near 100, numbers of 32 bits are about 0.0000076 apart. The right side of the window lies
  // between the two points by less than that, so the index may offer both, and only the exact
  // shapes tell that the second is outside.
  const GX_ENVELOPE window{99, 9, 100.000002, 11};
  GX_ENVELOPE found{};
  ASSERT_EQ(GX_table_get_spatial_selection_extent(handle_, u"places", u"shape", &window, &found),
            GXE_SUCCESS);
  EXPECT_NEAR(found.maxx, 100, 1e-6);
}

// A second layer changes nothing for those who ask for the first without its name.
TEST_F(Layers, StayTheFirstOfTheirTable) {
  insert(1, "POINT (1 1)");
  insert(2, "POINT (5 5)");
  memcpy(layer_.spatial_column, u"anno", 10);
  ASSERT_EQ(GX_layer_create(handle_, &layer_, 0, 0), GXE_SUCCESS);
  // Each row gets the shape of the other one: 3 - 1 = 2 and 3 - 2 = 1. An answer from the wrong
  // column is then an answer with the wrong id.
  ASSERT_EQ(
      run("UPDATE places SET anno = (SELECT p.shape FROM places p WHERE p.id = 3 - places.id)"), 0);
  GX_FILTER_A filter{};
  strcpy(filter.table, "places");
  strcpy(filter.id_table, "places");
  // The filter names a row instead of a shape: what is searched for is the shape of row 1 in the
  // same table.
  filter.filter_type = GX_ID_FILTER;
  filter.id = 1;
  filter.truth = 1;
  char table[] = "places", *tables[] = {table};
  const char* column = "id";
  const GX_SQL_CONSTRUCT_A construct{1, tables, nullptr};
  // Row 1 must find itself in both layers. If its shape were taken from one column and compared
  // with the other, the answer would be row 2.
  for (const char* layer : {"shape", "anno"}) {
    strcpy(filter.column, layer);
    ASSERT_EQ(GX_stream_query(stream_, 1, &column, &construct), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_set_spatial_constraints64(stream_, 1, 0, 1, &filter), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    int32_t id = 0;
    ASSERT_EQ(GX_stream_fetch(stream_), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_get_integer(stream_, 1, &id), GXE_SUCCESS);
    EXPECT_EQ(id, 1) << layer;
    EXPECT_EQ(GX_stream_fetch(stream_), GXE_STREAM_FINISHED);
    ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  }
  GX_QUERYINFO* query = nullptr;
  ASSERT_EQ(GX_queryinfo_create(&query), GXE_SUCCESS);
  const char* name = "places";
  ASSERT_EQ(GX_queryinfo_set_tables(query, 1, &name, nullptr), GXE_SUCCESS);
  ASSERT_EQ(GX_queryinfo_set_where_clause(query, "id = 1"), GXE_SUCCESS);
  GX_ENVELOPE extent{};
  // No layer is named here, so the first one counts. The second would give 5 for row 1.
  ASSERT_EQ(GX_stream_calculate_layer_extent(stream_, query, &extent, nullptr, nullptr), 0);
  EXPECT_NEAR(extent.maxx, 1, 1e-3);
  GX_queryinfo_free(query);
}

// Shapes of another program, in a table that it puts there meanwhile, are none of theirs.
TEST_F(Layers, TakeNothingAlongThatIsInTheirPlaceWhenTheyEnd) {
  if (is_sqlite()) GTEST_SKIP() << "there shapes of others are in no layer";
  GX_CONNECTION* other = new_connection();
  // This transaction stays open until the other connection has begun its deletion; what it does in
  // between is not yet to be seen by that one.
  ASSERT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
  ASSERT_EQ(run("CREATE TABLE others (id INTEGER PRIMARY KEY)"), GXE_SUCCESS);
  ASSERT_EQ(make_layer(u"others"), GXE_SUCCESS);
  // Runs in a thread of its own, as it is expected to wait for the transaction above and would
  // otherwise hold up the test.
  auto end =
      std::async(std::launch::async, [&] { return GX_layer_delete(other, "places", "shape"); });
  // Makes sure that the deletion has begun and is waiting before the table is replaced. If it came
  // later, it would simply find the new table, and the test would show nothing.
  EXPECT_TRUE(kob::test::waits(end, store_));
  for (const char* sql : {"DROP TABLE places", "CREATE TABLE places (shape geometry(Point, 4326))",
                          "INSERT INTO places VALUES (ST_SetSRID(ST_Point(1, 2), 4326))"})
    EXPECT_EQ(run(sql), GXE_SUCCESS) << sql;
  // The commit lets the deletion go on, and it now meets a table of the same name with a column of
  // the same name that belongs to no layer.
  ASSERT_EQ(GX_connection_commit_transaction(handle_), GXE_SUCCESS);
  // The thread has to be done with its connection before that is freed below.
  EXPECT_EQ(end.get(), GXE_LAYER_NOT_FOUND);
  GX_connection_free(other);
  // The shape of the other program is still there, so neither its row nor its column went with the
  // old layer.
  EXPECT_EQ(number("SELECT count(shape) FROM places"), 1);
}
