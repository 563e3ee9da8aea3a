// Spatial indexes that are made, described and rebuilt by their column, and what a window finds by
// them, on SQLite.
#include <sqlite3.h>

#include <algorithm>
#include <chrono>
#include <functional>
#include <iterator>
#include <set>
#include <string>
#include <thread>

#include "tests/support/places.h"

namespace {

// Checks spatial indexes through the C interface, with two fixtures. One makes, describes,
// rebuilds and drops indexes and compares status codes, passing a single description record from
// call to call. The other fills a grid of points and compares the rows that a stream returns for a
// window with those found by plain arithmetic. There a stream is defined, executed, read and
// closed in this order, and some tests change or damage the index between these steps. A few tests
// run on one kind of database only and skip the other.
class SpatialIndex : public kob::test::Places {
 protected:
  void SetUp() override {
    ASSERT_NO_FATAL_FAILURE(Places::SetUp());
    ASSERT_EQ(GX_spatial_indexinfo_create(&index_), GXE_SUCCESS);
  }
  void TearDown() override {
    GX_spatial_indexinfo_free(index_);
    Places::TearDown();
  }
  GX_SPATIAL_INDEXINFO* index_ = nullptr;
};

TEST_F(SpatialIndex, DescribesTheOneOfALayer) {
  ASSERT_NO_FATAL_FAILURE(insert(1, "POINT (3 4)"));
  ASSERT_EQ(GX_table_describe_spatial_index(handle_, "places", "shape", index_), GXE_SUCCESS);
  GX_ENVELOPE envelope{};
  EXPECT_EQ(GX_spatial_indexinfo_get_envelope(index_, &envelope), GXE_SUCCESS);
  EXPECT_NEAR(envelope.maxy, 4, 1e-4);
  GX_COORDREF* coordref = nullptr;
  ASSERT_EQ(GX_coordref_create(&coordref), GXE_SUCCESS);
  EXPECT_EQ(GX_spatial_indexinfo_get_coordref(index_, coordref), GXE_SUCCESS);
  double x = 0, y = 0, units = 0;
  EXPECT_EQ(GX_coordref_get_xy(coordref, &x, &y, &units), GXE_SUCCESS);
  EXPECT_EQ(units, 1e6);
  GX_coordref_free(coordref);
  EXPECT_EQ(GX_table_rebuild_spatial_index(handle_, "places", "shape"), GXE_SUCCESS);
  // The column exists but has no spatial index, and this gives the same status as for describing
  // it below.
  EXPECT_EQ(GX_table_rebuild_spatial_index(handle_, "places", "name"), GXE_INDEX_NOT_FOUND);
  EXPECT_EQ(GX_table_describe_spatial_index(handle_, "places", "name", index_),
            GXE_INDEX_NOT_FOUND);
}

// An editor has looked at the table, and writes when somebody waits for him.
TEST_F(SpatialIndex, IsMadeAnewBesideEditors) {
  if (kob::test::TestStore::is_sqlite()) GTEST_SKIP() << "one program writes at a time";
  ASSERT_NO_FATAL_FAILURE(insert(1, "POINT (3 4)"));
  GX_CONNECTION* administrator = new_connection();
  // The transaction stays open after its query, and in PostgreSQL it keeps the locks of that query
  // until it ends. This is what the rebuild has to wait for.
  ASSERT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
  EXPECT_EQ(number("SELECT count(*) FROM places"), 1);
  // The call doesn't return before the editor commits, so it needs a thread and a connection of
  // its own.
  std::thread rebuild([&] {
    EXPECT_EQ(GX_table_rebuild_spatial_index(administrator, "places", "shape"), GXE_SUCCESS);
  });
  GX_CONNECTION* reader = new_connection();
  const std::string waits =
      "SELECT count(*) FROM pg_stat_activity WHERE query ~ '^REINDEX' AND wait_event_type = 'Lock'";
  // Goes on as soon as the server shows the rebuild waiting for a lock. The limit of 500 attempts
  // keeps the test from hanging if that is never seen.
  for (int i = 0; i < 500 && store_.psql(waits) == "0"; ++i) std::this_thread::yield();
  const auto begin = std::chrono::steady_clock::now();
  EXPECT_EQ(run(reader, "SELECT count(*) FROM places"), GXE_SUCCESS);
  // Who has to wait does so for 10.
  EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(8));
  // The editor writes while the rebuild waits for him. If the rebuild already kept writers out,
  // each would wait for the other.
  EXPECT_EQ(run("UPDATE places SET id = 2"), GXE_SUCCESS);
  EXPECT_EQ(GX_connection_commit_transaction(handle_), GXE_SUCCESS);
  // Must follow the commit: before it, the thread would wait for this transaction and the
  // transaction for the thread.
  rebuild.join();
  GX_connection_free(reader);
  GX_connection_free(administrator);
}

TEST_F(SpatialIndex, CanBeDroppedAndMadeAgain) {
  // Tells whether a window reaching 1 to each side of x finds something. A single point has minx
  // equal to maxx, so the + 1 makes it count; an extent with minx far above maxx gives false.
  const auto find = [this](double x) {
    GX_ENVELOPE e = {x - 1, 0, x + 1, 9}, found{};
    EXPECT_EQ(GX_table_get_spatial_selection_extent(handle_, u"places", u"shape", &e, &found), 0);
    return found.minx < found.maxx + 1;
  };
  ASSERT_NO_FATAL_FAILURE(insert(1, "POINT (3 4)"));
  GX_LAYERINFO* layer = nullptr;
  GX_ENVELOPE reach{};
  ASSERT_EQ(GX_layerinfo_create(nullptr, &layer), GXE_SUCCESS);
  EXPECT_EQ(GX_layer_get_info(handle_, "places", "shape", layer), GXE_SUCCESS);
  ASSERT_EQ(GX_table_drop_spatial_index(handle_, "places", "shape"), GXE_SUCCESS);
  // The layer has to outlast its index: its description and its extent are still there after the
  // drop.
  EXPECT_EQ(GX_layer_get_info(handle_, "places", "shape", layer), GXE_SUCCESS);
  EXPECT_EQ(GX_layerinfo_get_envelope(layer, &reach), GXE_SUCCESS);
  EXPECT_NEAR(reach.maxx, 3, 1e-4);
  GX_layerinfo_free(layer);
  EXPECT_EQ(GX_table_drop_spatial_index(handle_, "places", "shape"), GXE_INDEX_NOT_FOUND);
  EXPECT_EQ(GX_table_describe_spatial_index(handle_, "places", "shape", index_),
            GXE_INDEX_NOT_FOUND);
  // Inserted while there is no index, so the windows below must be answered without one, and the
  // index made later must take this row in.
  ASSERT_NO_FATAL_FAILURE(insert(2, "POINT (13 4)"));
  EXPECT_TRUE(find(3));
  EXPECT_TRUE(find(13));
  // This window goes from 7 to 9, between the points at 3 and 13. It would find something if the
  // extent of the whole table were taken for the answer.
  EXPECT_FALSE(find(8));
  GX_ENVELOPE all{};
  double zm[4];
  EXPECT_EQ(GX_table_get_spatial_extent(handle_, "places", "shape", 11, 0, &all, zm), 0);
  EXPECT_NEAR(all.maxx, 13, 1e-4);
  EXPECT_EQ(run("VACUUM"), 0);

  ASSERT_EQ(GX_spatial_indexinfo_set_name(index_, "by place"), GXE_SUCCESS);
  ASSERT_EQ(GX_table_create_spatial_index_with_info(handle_, "places", "shape", index_), 0);
  ASSERT_EQ(GX_table_describe_spatial_index(handle_, "places", "shape", index_), GXE_SUCCESS);
  // Room for the longest name, 302 characters, and its terminator.
  char name[303];
  EXPECT_EQ(GX_spatial_indexinfo_get_name(index_, name), GXE_SUCCESS);
  EXPECT_STREQ(name, "by place");
  EXPECT_TRUE(find(13));
  EXPECT_FALSE(find(8));
  // Renaming, emptying and deleting the table must work without an index as well, so it is dropped
  // again first.
  ASSERT_EQ(GX_table_drop_spatial_index(handle_, "places", "shape"), GXE_SUCCESS);
  EXPECT_EQ(GX_table_rename(handle_, "places", "orte"), GXE_SUCCESS);
  EXPECT_EQ(GX_table_truncate(handle_, "orte"), GXE_SUCCESS);
  EXPECT_EQ(GX_table_delete(handle_, "orte"), GXE_SUCCESS);
}

TEST_F(SpatialIndex, MakesAColumnALayer) {
  ASSERT_EQ(run("CREATE TABLE t (id INTEGER PRIMARY KEY, a geometry, b geometry)"), GXE_SUCCESS);
  const auto create = [&](const char* column, int32_t eflags) {
    return GX_table_create_spatial_index(handle_, "t", column, eflags, coordref_, nullptr, nullptr,
                                         nullptr);
  };
  // The two calls that fail come first. That the third succeeds shows that they have left no index
  // behind on the column.
  EXPECT_EQ(create("a", 1), GXE_INVALID_ENTITY_MASK);
  EXPECT_EQ(create("missing", 0), GXE_COLUMN_NOT_FOUND);
  EXPECT_EQ(create("a", 0), GXE_SUCCESS);
  EXPECT_EQ(create("a", 0), GXE_INDEX_EXISTS);
  // Here the coordinate reference and the permitted types come from the record, not from
  // arguments.
  ASSERT_EQ(GX_spatial_indexinfo_set_coordref(index_, coordref_), GXE_SUCCESS);
  ASSERT_EQ(GX_spatial_indexinfo_set_eflags(index_, GX_POINT_TYPE_MASK), GXE_SUCCESS);
  EXPECT_EQ(GX_table_create_spatial_index_with_info(handle_, "t", "b", index_), GXE_SUCCESS);
  // Overwrites the record with what the database knows, so the flags checked below are those that
  // were stored.
  ASSERT_EQ(GX_table_describe_spatial_index(handle_, "t", "b", index_), GXE_SUCCESS);
  int32_t eflags = 0;
  EXPECT_EQ(GX_spatial_indexinfo_get_eflags(index_, &eflags), GXE_SUCCESS);
  EXPECT_TRUE(eflags & GX_POINT_TYPE_MASK);
  EXPECT_FALSE(eflags & GX_AREA_TYPE_MASK);
}

TEST_F(SpatialIndex, IsTheOneThatOtherProgramsHaveLeft) {
  if (kob::test::TestStore::is_sqlite()) GTEST_SKIP() << "columns of others have no index there";
  // Gives the name of the index or, if describing fails, the status as text, so one comparison of
  // strings covers both cases.
  const auto name = [this](const char* table) {
    char found[303] = "";
    const int32_t status = GX_table_describe_spatial_index(handle_, table, "shape", index_);
    return !status && !GX_spatial_indexinfo_get_name(index_, found) ? found
                                                                    : std::to_string(status);
  };
  const std::string none = std::to_string(GXE_INDEX_NOT_FOUND);
  ASSERT_EQ(run("CREATE TABLE sites (id integer, shape geometry(Point, 4326))"), GXE_SUCCESS);
  EXPECT_EQ(name("sites"), none);
  EXPECT_EQ(GX_table_drop_spatial_index(handle_, "sites", "shape"), GXE_INDEX_NOT_FOUND);
  // A name with a capital and a dot needs quotes in SQL and must come back exactly as it was
  // given.
  ASSERT_EQ(run("CREATE INDEX \"Sites.1\" ON sites USING gist (shape)"), GXE_SUCCESS);
  EXPECT_EQ(name("sites"), "Sites.1");

  // The name is put into the statement without quotes, which works because the index of this table
  // has a plain name.
  ASSERT_EQ(run(("DROP INDEX " + name("places")).c_str()), GXE_SUCCESS);
  EXPECT_EQ(name("places"), none);
  EXPECT_EQ(GX_table_create_spatial_index(handle_, "places", "shape", 0, coordref_, nullptr,
                                          nullptr, nullptr),
            GXE_SUCCESS);
  // The new name is left open; it only must differ from the status for a missing index.
  EXPECT_NE(name("places"), none);
}

TEST_F(SpatialIndex, ADescriptionHasNoExtentAtFirst) {
  const GX_ENVELOPE some = {1, 2, 3, 4};
  GX_ENVELOPE envelope{};
  ASSERT_EQ(GX_spatial_indexinfo_set_envelope(index_, &some), GXE_SUCCESS);
  // Null takes the extent away again. The values set just before make sure that the empty ones
  // below come from this call.
  ASSERT_EQ(GX_spatial_indexinfo_set_envelope(index_, nullptr), GXE_SUCCESS);
  ASSERT_EQ(GX_spatial_indexinfo_get_envelope(index_, &envelope), GXE_SUCCESS);
  EXPECT_EQ(envelope.minx, GX_EMPTY_MIN);
  EXPECT_EQ(envelope.maxy, GX_EMPTY_MAX);
  // 302 characters are the most that a name may have; one more is refused, as is a name of blanks
  // alone.
  EXPECT_EQ(GX_spatial_indexinfo_set_name(index_, std::string(302, 'x').c_str()), GXE_SUCCESS);
  EXPECT_EQ(GX_spatial_indexinfo_set_name(index_, std::string(303, 'x').c_str()),
            GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_spatial_indexinfo_set_name(index_, "  "), GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_spatial_indexinfo_set_coordref(index_, nullptr), GXE_SUCCESS);
  EXPECT_EQ(GX_spatial_indexinfo_get_coordref(index_, nullptr), GXE_BAD_COORDREF);
}

// Rows in the order of their ids, 100 beside each other: an index of three levels.
class Windows : public kob::test::Places {
 protected:
  // Ids run from 0 to 5999, which gives 60 lines of 100 points. Id 2030, for example, lies at
  // (30.1, 20.1).
  static constexpr int32_t kCount = 6000;

  void SetUp() override {
    ASSERT_NO_FATAL_FAILURE(Places::SetUp());
    const char* columns[] = {"id", "shape"};
    // Prepared once and executed for each row. The order of the columns gives the positions under
    // which the values are set below: 1 for the id, 2 for the shape.
    ASSERT_EQ(GX_stream_insert_table(stream_, "places", 2, columns), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_set_write_mode(stream_, 1), GXE_SUCCESS);
    for (int32_t id = 0; id < kCount; ++id) {
      const GX_POINT place = place_of(id);
      ASSERT_EQ(GX_shape_generate_point(1, &place, nullptr, nullptr, shape_), GXE_SUCCESS);
      ASSERT_EQ(GX_stream_set_integer(stream_, 1, &id), GXE_SUCCESS);
      ASSERT_EQ(GX_stream_set_shape(stream_, 2, shape_), GXE_SUCCESS);
      ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    }
    ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  }
  // No float has these coordinates, so the index has them rounded.
  static GX_POINT place_of(int32_t id) { return {id % 100 + 0.1, id / 100 + 0.1}; }

  // The ids of the rows within a window whose sides go through places.
  static std::set<int32_t> expected(const GX_ENVELOPE& window) {
    // The slack of 1e-9 counts points on a side of the window, whatever rounding does to their
    // coordinates. From (20.1, 20.1) to (40.1, 22.1) these are 21 columns in 3 lines, so 63 ids
    // from 2020 to 2240.
    std::set<int32_t> ids;
    for (int32_t id = 0; id < kCount; ++id) {
      const GX_POINT place = place_of(id);
      if (place.x > window.minx - 1e-9 && place.x < window.maxx + 1e-9 &&
          place.y > window.miny - 1e-9 && place.y < window.maxy + 1e-9)
        ids.insert(id);
    }
    return ids;
  }
  // Prepares the query and its window but doesn't execute it, so tests can change the index in
  // between. Without a condition, the window alone decides.
  void define(const GX_ENVELOPE& window, const char* where = nullptr) {
    ASSERT_EQ(GX_shape_generate_rectangle(&window, shape_), GXE_SUCCESS);
    GX_FILTER_A filter{};
    strcpy(filter.table, "places");
    strcpy(filter.column, "shape");
    filter.filter_type = GX_SHAPE_FILTER;
    filter.truth = 1;
    filter.shape = shape_;
    const char* column = "id";
    // The structure takes pointers to characters that aren't const, hence the arrays and the copy
    // of the condition.
    char table[] = "places";
    char* tables[] = {table};
    std::string condition = where ? where : "";
    const GX_SQL_CONSTRUCT_A construct{1, tables, where ? condition.data() : nullptr};
    ASSERT_EQ(GX_stream_query(stream_, 1, &column, &construct), GXE_SUCCESS);
    // Comes after the query, which it narrows down to shapes that meet the window.
    ASSERT_EQ(GX_stream_set_spatial_constraints64(stream_, 1, 0, 1, &filter), GXE_SUCCESS);
  }
  // Adds ids to the caller's set, so several calls can read one result in parts. GXE_SUCCESS means
  // that `most` rows were read and the stream is still open; otherwise the status that ended the
  // reading comes back. The default is one more than there are rows, since after 6000 rows it
  // takes another fetch to learn of the end.
  int32_t read(std::set<int32_t>* ids, int32_t most = kCount + 1) {
    for (int32_t i = 0; i < most; ++i) {
      if (int32_t status = GX_stream_fetch(stream_)) return status;
      int32_t id = 0;
      EXPECT_EQ(GX_stream_get_integer(stream_, 1, &id), GXE_SUCCESS);
      // The set refuses an id that it already has, also one from an earlier call.
      EXPECT_TRUE(ids->insert(id).second) << "row " << id << " comes twice";
    }
    return GXE_SUCCESS;
  }
  // Needs a window set by define. It closes the stream at the end, so that define can be called
  // again.
  void expect_found(const GX_ENVELOPE& window) {
    std::set<int32_t> found;
    EXPECT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    EXPECT_EQ(read(&found), GXE_STREAM_FINISHED);
    EXPECT_EQ(found, expected(window));
    EXPECT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  }
  // What another program does to the file.
  void run_elsewhere(const char* sql) {
    // A plain SQLite connection changes the tables behind the index without the library taking
    // part.
    sqlite3* file = nullptr;
    ASSERT_EQ(sqlite3_open(path_.c_str(), &file), SQLITE_OK);
    EXPECT_EQ(sqlite3_exec(file, sql, nullptr, nullptr, nullptr), SQLITE_OK)
        << sqlite3_errmsg(file);
    sqlite3_close(file);
  }
};

TEST_F(Windows, FindEachRowOnceAndNoOther) {
  // In turn: sides that go through points (63 rows), a gap between points (none), the last corner
  // of the grid (only id 5999), everything (6000), a window beside the grid (none), and one around
  // a single point (id 3050).
  for (const GX_ENVELOPE& window :
       {GX_ENVELOPE{20.1, 20.1, 40.1, 22.1}, GX_ENVELOPE{20.2, 20.2, 20.9, 20.9},
        GX_ENVELOPE{99.1, 59.1, 120, 120}, GX_ENVELOPE{-50, -50, 200, 200},
        GX_ENVELOPE{150, 0, 160, 60}, GX_ENVELOPE{50.05, 30.05, 50.15, 30.15}}) {
    SCOPED_TRACE(window.minx);
    ASSERT_NO_FATAL_FAILURE(define(window));
    expect_found(window);
  }
}

// Where a condition leaves fewer rows than the window, SQLite begins with that one.
TEST_F(Windows, FindWhatConditionsLeave) {
  // This row has no shape and the next one an empty shape. Neither may be found, even when a
  // condition names its id.
  ASSERT_EQ(run("INSERT INTO places (id) VALUES (7000)"), GXE_SUCCESS);
  ASSERT_NO_FATAL_FAILURE(insert(7001, "POINT EMPTY"));
  // Gives 60 different names with about 100 rows each, so that the index on them can compete with
  // the spatial one.
  ASSERT_EQ(run("UPDATE places SET name = id % 60"), GXE_SUCCESS);
  ASSERT_EQ(run("CREATE INDEX by_name ON places (name)"), GXE_SUCCESS);
  const GX_ENVELOPE large{10.1, 5.1, 60.1, 50.1}, small{10.1, 5.1, 14.1, 9.1};
  // In the list of ids, 510 lies on a corner of both windows, 560 on the edge of the large one at
  // x = 60.1, 561 just outside at 61.1, and 2222 only in the large one. The last condition carries
  // an ORDER BY, which must not change which rows come.
  const struct {
    const char* where;
    std::function<bool(int32_t)> leaves;
  } kConditions[] = {
      {"id >= 3000", [](int32_t id) { return id >= 3000; }},
      {"id IN (510, 560, 561, 2222, 7000, 7001)",
       [](int32_t id) { return id == 510 || id == 560 || id == 2222; }},
      {"name = '25'", [](int32_t id) { return id % 60 == 25; }},
      {"id > 0 ORDER BY name DESC", [](int32_t id) { return id > 0; }},
  };
  // ANALYZE gives the planner figures that can change which index it begins with. They stay in the
  // database, so the round without them has to come first.
  for (const bool has_statistics : {false, true}) {
    if (has_statistics) ASSERT_EQ(run("ANALYZE"), GXE_SUCCESS);
    for (const auto& [where, leaves] : kConditions)
      for (const GX_ENVELOPE& window : {large, small}) {
        SCOPED_TRACE(where);
        const std::set<int32_t> within = expected(window);
        std::set<int32_t> found, wanted;
        // The wanted rows are those in the window that the condition leaves, worked out without
        // the database.
        std::ranges::copy_if(within, std::inserter(wanted, wanted.end()), leaves);
        ASSERT_NO_FATAL_FAILURE(define(window, where));
        EXPECT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
        EXPECT_EQ(read(&found), GXE_STREAM_FINISHED);
        EXPECT_EQ(found, wanted);
        EXPECT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
      }
  }
}

// Masks are for rows that are read, not for what the server itself asks of them.
TEST_F(Windows, LimitStatisticsOfColumns) {
  const GX_ENVELOPE window{10.05, 5.05, 20.05, 8.05};
  ASSERT_EQ(GX_shape_generate_rectangle(&window, shape_), GXE_SUCCESS);
  GX_FILTER_A filter{};
  strcpy(filter.table, "places");
  strcpy(filter.column, "shape");
  filter.filter_type = GX_SHAPE_FILTER;
  filter.truth = 1;
  filter.shape = shape_;
  // The window is set on the stream, and the calculation on the same stream has to keep to it.
  ASSERT_EQ(GX_stream_set_spatial_constraints64(stream_, 1, 1, 1, &filter), GXE_SUCCESS);
  const char *column = "id", *table = "places";
  GX_QUERYINFO* query = nullptr;
  GX_STATS* stats = nullptr;
  ASSERT_EQ(GX_queryinfo_create(&query), GXE_SUCCESS);
  ASSERT_EQ(GX_queryinfo_set_columns(query, 1, &column), GXE_SUCCESS);
  ASSERT_EQ(GX_queryinfo_set_tables(query, 1, &table, nullptr), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_calculate_table_statistics64(stream_, "id", 63, query, 0, &stats), 0);
  // The columns from 10.1 to 19.1 are 10 and the lines from 5.1 to 7.1 are 3; the line at 8.1 lies
  // above 8.05. So 10 * 3 rows count.
  EXPECT_EQ(stats->count, 30);
  GX_table_free_stats64(stats);
  GX_queryinfo_free(query);
}

TEST_F(Windows, FindTheSameWhateverBecomesOfTheIndex) {
  const GX_ENVELOPE window{10.1, 5.1, 60.1, 50.1};
  GX_CONNECTION* other = new_connection();
  ASSERT_NO_FATAL_FAILURE(define(window));
  // Another connection drops the index after the query was defined but before it is executed.
  ASSERT_EQ(GX_table_drop_spatial_index(other, "places", "shape"), GXE_SUCCESS);
  expect_found(window);
  ASSERT_NO_FATAL_FAILURE(define(window));
  // Now the other way round: the query was defined without an index, and one appears before it is
  // executed.
  ASSERT_EQ(GX_table_create_spatial_index(other, "places", "shape", 0, coordref_, nullptr, nullptr,
                                          nullptr),
            GXE_SUCCESS);
  expect_found(window);
  GX_connection_free(other);
}

TEST_F(Windows, AreReadToTheirEndWhileTheIndexIsMadeAnew) {
  const GX_ENVELOPE window{10.1, 5.1, 60.1, 50.1};
  std::set<int32_t> found;
  ASSERT_NO_FATAL_FAILURE(define(window));
  ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  // The window holds 51 * 46 = 2346 rows. 10 are read before the rebuild and 500 after it, so 1836
  // are left when the index is dropped.
  ASSERT_EQ(read(&found, 10), GXE_SUCCESS);
  ASSERT_EQ(GX_table_rebuild_spatial_index(handle_, "places", "shape"), GXE_SUCCESS);
  ASSERT_EQ(read(&found, 500), GXE_SUCCESS);
  ASSERT_EQ(GX_table_drop_spatial_index(handle_, "places", "shape"), GXE_SUCCESS);
  EXPECT_EQ(read(&found), GXE_STREAM_FINISHED);
  // All three calls filled one set, so a row that was lost on the way shows here; one that came
  // twice fails in read.
  EXPECT_EQ(found, expected(window));
}

TEST_F(Windows, EndInADamagedIndex) {
  KOB_ONLY_SQLITE("PostgreSQL looks after its indexes itself");
  const GX_ENVELOPE all{-50, -50, 200, 200};
  // The damages add up, since nothing mends the file between the rounds.
  for (const char* damage :
       {"UPDATE kob_index_1_node SET data = x'0000ffff' WHERE nodeno = 9",
        "DELETE FROM kob_index_1_node WHERE nodeno = 9",
        // Each node lies below itself, on 40 levels.
        "UPDATE kob_index_1_node SET data = (SELECT CAST(x'0028' || substr(data, 3) AS BLOB) FROM "
        "kob_index_1_node WHERE nodeno = 1)"}) {
    SCOPED_TRACE(damage);
    ASSERT_NO_FATAL_FAILURE(run_elsewhere(damage));
    ASSERT_NO_FATAL_FAILURE(define(all));
    int32_t status = GX_stream_execute(stream_);
    // An error may come at once or only after some rows. The limit of 60000 fetches ends the test
    // even if the walk through the nodes goes in circles.
    for (int i = 0; i < 10 * kCount && !status; ++i) status = GX_stream_fetch(stream_);
    // Reaching the end as if nothing were wrong isn't enough: the damage must be reported.
    EXPECT_EQ(status, GXE_DBMS_ERROR);
    EXPECT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  }
}

}  // namespace
