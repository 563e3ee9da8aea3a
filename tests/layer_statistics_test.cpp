// What is counted in a layer and in the extents of a question.
#include <gtest/gtest.h>

#include <atomic>
#include <cstring>
#include <thread>

#include "tests/support/store.h"

namespace {

// Each test starts with a table of three rows whose ids are 1 to 3: two points and a square. The
// numbers that the tests expect are worked out from these shapes.
class LayerStatistics : public kob::test::Store {
 protected:
  void SetUp() override {
    // Without this check a failure in the base would not stop the steps below, which need its
    // connection and stream.
    ASSERT_NO_FATAL_FAILURE(Store::SetUp());
    ASSERT_EQ(run("CREATE TABLE t (id INTEGER PRIMARY KEY)"), 0);
    GX_COORDREF* coordref = nullptr;
    ASSERT_EQ(GX_coordref_create(&coordref), 0);
    ASSERT_EQ(GX_coordref_set_xy(coordref, -400, -400, 1000), 0);
    GX_LAYERINFO layer{};
    memcpy(layer.tag, "LaY", 4);
    layer.eflags = GX_NIL_TYPE_MASK | GX_POINT_TYPE_MASK | GX_LINE_TYPE_MASK | GX_AREA_TYPE_MASK;
    // copy() writes no zero at the end; the names end properly because the record was zeroed.
    std::u16string_view(u"t").copy(layer.table, 159);
    std::u16string_view(u"shape").copy(layer.spatial_column, 127);
    layer.coordref = coordref;
    ASSERT_EQ(GX_layer_create(handle_, &layer, 0, 0), 0);
    // Only the shape is given, so the primary key hands out the ids in the order of the loop.
    const char* columns[] = {"shape"};
    ASSERT_EQ(GX_stream_insert_table(stream_, "t", 1, columns), 0);
    for (const char* text : {"POINT (0 0)", "POINT (8 8)", "POLYGON ((0 0, 2 0, 2 2, 0 2, 0 0))"}) {
      GX_SHAPE* shape = nullptr;
      ASSERT_EQ(GX_shape_create(coordref, &shape), 0);
      ASSERT_EQ(GX_shape_generate_from_text(text, shape), 0);
      ASSERT_EQ(GX_stream_set_shape(stream_, 1, shape), 0);
      ASSERT_EQ(GX_stream_execute(stream_), 0);
      GX_shape_free(shape);
    }
    ASSERT_EQ(GX_stream_close(stream_, 1), 0);
    GX_coordref_free(coordref);
  }
};

TEST_F(LayerStatistics, TellShapesByKindAndSize) {
  GX_LAYER_STATS stats{};
  ASSERT_EQ(GX_layer_get_statistics64(handle_, "t", "shape", &stats), 0);
  EXPECT_EQ(stats.POINTs, 2);
  EXPECT_EQ(stats.AREAs, 1);
  EXPECT_EQ(stats.TotalFeatures, 3);
  EXPECT_EQ(stats.minFid, 1);
  EXPECT_EQ(stats.maxFid, 3);
  // The corner that closes the ring counts as a point of its own, so the square has five.
  EXPECT_EQ(stats.maxPoints, 5);
  // The mean is over the one area only; divided by all three features it would be 4 / 3. The
  // length below is the way round the square, 4 times 2.
  EXPECT_NEAR(stats.averageArea, 4, 1e-9);
  EXPECT_NEAR(stats.maxLength, 8, 1e-9);
  EXPECT_EQ(stats.bounds.maxx, 8);
  EXPECT_EQ(GX_layer_get_statistics64(handle_, "t", "other", &stats), GXE_LAYER_NOT_FOUND);
}

TEST_F(LayerStatistics, CountEachShapeOnceInEachLevelOfCells) {
  GX_EXTENT_STATS_QUERY* question = nullptr;
  ASSERT_EQ(GX_extent_stats_query_create(&question), 0);
  ASSERT_EQ(GX_extent_stats_query_set_connection(question, handle_), 0);
  GX_EXTENT_STATS* found = nullptr;
  int32_t count = 0;
  // Without a table there is no layer to ask, and the same question can still be completed and
  // used afterwards.
  EXPECT_EQ(GX_extent_stats_query_execute64(question, &count, &found), GXE_LAYER_NOT_FOUND);
  const char* tables[] = {"t"};
  ASSERT_EQ(GX_extent_stats_query_set_tables(question, 1, tables), 0);
  const GX_ENVELOPE extent = {0, 0, 8, 8};
  EXPECT_EQ(GX_extent_stats_query_set_search_extent(question, &extent, 11), GXE_INVALID_PARAMETER);
  ASSERT_EQ(GX_extent_stats_query_set_search_extent(question, &extent, 1), 0);
  ASSERT_EQ(GX_extent_stats_query_set_estimation_method(question, 2), 0);
  ASSERT_EQ(GX_extent_stats_query_execute64(question, &count, &found), 0);
  ASSERT_EQ(count, 3);
  // The first entry is the whole extent, with 1 + 1 + 5 = 7 points. The others split it at x = 4:
  // the point at the origin and the square lie on one side, the point (8, 8) on the other, and 2 +
  // 1 gives the three again.
  EXPECT_EQ(found[0].nFeatures, 3);
  EXPECT_EQ(found[0].totalPoints, 7);
  EXPECT_EQ(found[1].nFeatures, 2);
  EXPECT_EQ(found[1].envelope.maxx, 4);
  EXPECT_EQ(found[2].nFeatures, 1);
  EXPECT_EQ(found[2].envelope.minx, 4);
  GX_extent_stats_free64(found);
  GX_extent_stats_query_free(question);
}

// Somebody replaces the last row again and again: there are three at each moment.
TEST_F(LayerStatistics, AreOfOneMoment) {
  // Each change adds a row and removes the one before it in one transaction: from 1, 2, 3 over 1,
  // 2, 3, 4 to 1, 2, 4. A reader that finds four rows, or two, has seen the inside of a change or
  // mixed two moments.
  constexpr int kEnough = 200;
  std::atomic<int> changes = 0;
  std::thread editor([&] {
    // The thread works on a connection of its own, as its transactions must be those of somebody
    // else to the reader.
    GX_CONNECTION* other = new_connection();
    for (; changes < kEnough; ++changes) {
      EXPECT_EQ(GX_connection_start_transaction(other), 0);
      EXPECT_EQ(run(other, "INSERT INTO t (shape) SELECT shape FROM t WHERE id = 2"), 0);
      EXPECT_EQ(run(other, "DELETE FROM t WHERE id > 2 AND id < (SELECT max(id) FROM t)"), 0);
      EXPECT_EQ(GX_connection_commit_transaction(other), 0);
    }
    GX_connection_free(other);
  });
  GX_COORDREF* coordref = nullptr;
  GX_FILTER_A window{};
  strcpy(window.table, "t");
  strcpy(window.column, "shape");
  window.filter_type = GX_SHAPE_FILTER;
  window.method = SM_AI;
  window.truth = 1;
  GX_QUERYINFO* query = nullptr;
  const char *table = "t", *column = "id";
  EXPECT_EQ(GX_coordref_create(&coordref), 0);
  EXPECT_EQ(GX_coordref_set_xy(coordref, -400, -400, 1000), 0);
  EXPECT_EQ(GX_shape_create(coordref, &window.shape), 0);
  // One unit wider than the shapes on each side, so the filter leaves out none and cannot be the
  // reason for a wrong count.
  EXPECT_EQ(GX_shape_generate_from_text("POLYGON ((-1 -1, 9 -1, 9 9, -1 9, -1 -1))", window.shape),
            0);
  EXPECT_EQ(GX_queryinfo_create(&query), 0);
  EXPECT_EQ(GX_queryinfo_set_tables(query, 1, &table, nullptr), 0);
  EXPECT_EQ(GX_queryinfo_set_columns(query, 1, &column), 0);
  EXPECT_EQ(GX_queryinfo_set_by_clause(query, "ORDER BY id"), 0);
  EXPECT_EQ(GX_queryinfo_set_pagination_clause64(query, 0, 9), 0);
  while (changes < kEnough && !HasFailure()) {
    GX_LAYER_STATS layer{};
    GX_STATS* ids = nullptr;
    int rows = 0;
    // Closing the stream at the end of each turn drops its filters, so they are set anew here.
    EXPECT_EQ(GX_stream_set_spatial_constraints64(stream_, 1, 0, 1, &window), 0);
    EXPECT_EQ(GX_stream_calculate_layer_statistics64(stream_, query, &layer), 0);
    EXPECT_EQ(layer.TotalFeatures, 3);
    ASSERT_EQ(GX_stream_calculate_table_statistics64(stream_, "id", GX_STATS_COUNT, query, 0, &ids),
              0);
    EXPECT_EQ(ids->count, 3);
    GX_table_free_stats64(ids);
    EXPECT_EQ(GX_stream_query_with_info(stream_, query), 0);
    EXPECT_EQ(GX_stream_execute(stream_), 0);
    while (!GX_stream_fetch(stream_)) ++rows;
    EXPECT_EQ(rows, 3);
    EXPECT_EQ(GX_stream_close(stream_, 1), 0);
  }
  // The thread uses the counter of this function, so it has to end before the function does. It
  // makes all its changes even if the loop above stopped at a failure.
  editor.join();
  GX_queryinfo_free(query);
  GX_shape_free(window.shape);
  GX_coordref_free(coordref);
}

// Those within a limit, whatever there is besides.
TEST_F(LayerStatistics, AreThoseOfTheRowsThatAQueryGives) {
  GX_QUERYINFO* query = nullptr;
  const char* table = "t";
  ASSERT_EQ(GX_queryinfo_create(&query), 0);
  ASSERT_EQ(GX_queryinfo_set_tables(query, 1, &table, nullptr), 0);
  // The order and the limit are part of the clause and choose row 3 alone, the square. Its extent
  // ends at 2, while that of the layer ends at 8.
  ASSERT_EQ(GX_queryinfo_set_where_clause(query, "id > 0 ORDER BY id DESC LIMIT 1"), 0);
  GX_ENVELOPE extent{};
  ASSERT_EQ(GX_stream_calculate_layer_extent(stream_, query, &extent, nullptr, nullptr), 0);
  EXPECT_EQ(extent.maxx, 2);
  GX_LAYER_STATS stats{};
  ASSERT_EQ(GX_stream_calculate_layer_statistics64(stream_, query, &stats), 0);
  EXPECT_EQ(stats.TotalFeatures, 1);
  EXPECT_EQ(stats.minFid, 3);
  // An extent that is a small part of the layer is asked of the index.
  const GX_EXTENT_STATS_ENVP searched[] = {{{7.5, 7.5, 8.5, 8.5}, 1, 1}, {{0.5, 0.5, 1, 1}, 1, 1}};
  // The first window holds only the point (8, 8) of row 2, the second only a part of the square of
  // row 3. Row 1 at the origin is in neither, so the clause with LIMIT 1, which gives just that
  // row, finds nothing.
  int32_t left_out = 2;
  uint16_t is_there = GX_VALUE_PRESENT;
  for (const char* where : {"id > 0", "id > 0 ORDER BY id LIMIT 1", "id <> 2", "id <> ?"}) {
    SCOPED_TRACE(where);
    if (strchr(where, '?'))
      ASSERT_EQ(GX_queryinfo_set_dynamic_bind(query, 1, GX_INT32_TYPE, 0, &left_out, &is_there), 0);
    GX_EXTENT_STATS* found = nullptr;
    int32_t count = 0;
    ASSERT_EQ(GX_queryinfo_set_where_clause(query, where), 0);
    ASSERT_EQ(GX_stream_calculate_extent_stats64(stream_, query, 0, 2, searched, &count, &found),
              0);
    // Both are added as numbers below: "id > 0" gives 2, the limit 0, and the two clauses without
    // row 2 give 1. The area belongs to the last window, so it is the last entry whenever it is
    // there.
    const bool has_point = where == std::string("id > 0"), has_area = !strstr(where, "LIMIT");
    ASSERT_EQ(count, has_point + has_area);
    if (has_point) EXPECT_EQ(found[0].totalPoints, 1);
    if (has_area) EXPECT_EQ(found[count - 1].totalPoints, 5);
    GX_extent_stats_free64(found);
  }
  // Whoever names columns for an extent is told that they are too much.
  const char* column = "id";
  GX_ERROR_A told{};
  ASSERT_EQ(GX_queryinfo_set_columns(query, 1, &column), 0);
  EXPECT_EQ(GX_stream_calculate_layer_extent(stream_, query, &extent, nullptr, nullptr),
            GXE_INVALID_PARAMETER);
  // The text is read from the stream whose call failed, to see that the reason is the columns and
  // not something else in the query.
  ASSERT_EQ(GX_stream_get_ext_error(stream_, &told), 0);
  EXPECT_NE(std::string_view(told.err_msg2).find("has columns"), std::string_view::npos);
  GX_queryinfo_free(query);
}

}  // namespace
