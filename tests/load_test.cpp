// Layers that are filled many rows at a time, and what their index holds then.
#include <gtest/gtest.h>

#include "tests/support/places.h"

namespace {

class Loads : public kob::test::Places {
 protected:
  // Points in a grid, beginning with an id. The first failure.
  int32_t load(int32_t first, int32_t count, bool buffered = true) {
    const char* columns[] = {"id", "shape"};
    int32_t status = GX_stream_insert_table(stream_, "places", 2, columns);
    if (!status) status = GX_stream_set_write_mode(stream_, buffered);
    for (int32_t id = first; id < first + count && !status; ++id) {
      GX_POINT point{(id * 37 % 1000) / 10.0, (id * 91 % 997) / 20.0};
      status = GX_shape_generate_point(1, &point, nullptr, nullptr, shape_);
      if (!status) status = GX_stream_set_integer(stream_, 1, &id);
      if (!status) status = GX_stream_set_shape(stream_, 2, shape_);
      if (!status) status = GX_stream_execute(stream_);
    }
    const int32_t closed = GX_stream_close(stream_, 1);
    return status ? status : closed;
  }
  std::string ask(const char* sql) {
    char text[200] = "";
    EXPECT_EQ(GX_stream_prepare_sql(stream_, sql), 0);
    EXPECT_EQ(GX_stream_execute(stream_), 0);
    EXPECT_EQ(GX_stream_fetch(stream_), 0);
    int64_t number = 0;
    const int32_t status = GX_stream_get_int64(stream_, 1, &number);
    if (status) EXPECT_EQ(GX_stream_get_string(stream_, 1, text), 0);
    EXPECT_EQ(GX_stream_close(stream_, 1), 0);
    return status ? text : std::to_string(number);
  }
  void expect_sound(int32_t count) {
    EXPECT_EQ(ask("SELECT count(*) FROM places"), std::to_string(count));
    EXPECT_EQ(ask("SELECT count(*) FROM kob_index_1"), std::to_string(count));
    EXPECT_EQ(ask("SELECT rtreecheck('kob_index_1')"), "ok");
    EXPECT_EQ(ask("SELECT count(*) FROM places p JOIN kob_index_1 i ON i.id = p.id WHERE "
                  "kob_extent(shape, 0, 1) BETWEEN minx AND maxx AND kob_extent(shape, 1, 1) "
                  "BETWEEN miny AND maxy"),
              std::to_string(count));
  }
};

}  // namespace

TEST_F(Loads, ComeIntoLayersWithContentToo) {
  ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
  ASSERT_EQ(load(1, 3000), 0);
  ASSERT_EQ(GX_connection_commit_transaction(handle_), 0);
  expect_sound(3000);
  ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
  ASSERT_EQ(load(3001, 4000), 0);
  ASSERT_EQ(load(7001, 10, false), 0);
  ASSERT_EQ(load(7011, 100), 0);
  ASSERT_EQ(GX_connection_commit_transaction(handle_), 0);
  expect_sound(7110);
  ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
  ASSERT_EQ(load(8001, 2000), 0);
  ASSERT_EQ(GX_connection_rollback_transaction(handle_), 0);
  expect_sound(7110);
}

// The disk becomes full, sooner or later: in the rows, in the index, in the commit.
TEST_F(Loads, AreStoredOrRefused) {
  int32_t stored = 0;
  const int64_t pages = std::stoll(ask("PRAGMA page_count"));
  bool has_failed = false;
  for (int64_t more = 0; more < 120; more += 7) {
    SCOPED_TRACE(more);
    ASSERT_EQ(run(("PRAGMA max_page_count = " + std::to_string(pages + more)).c_str()), 0);
    ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
    int32_t status = load(1, 3000);
    const int32_t committed = GX_connection_commit_transaction(handle_);
    if (committed) GX_connection_rollback_transaction(handle_);
    if (!status) status = committed;
    has_failed |= status != 0;
    stored = std::stoi(ask("SELECT count(*) FROM places"));
    ASSERT_TRUE(status ? stored == 0 : stored == 3000) << status << " " << stored;
    expect_sound(stored);
    if (stored) break;
  }
  EXPECT_TRUE(has_failed);
  EXPECT_EQ(stored, 3000);
}

// The index has 32 bits for a side: at 100 that is some 8 millionths.
TEST_F(Loads, AreFoundByWindowsThatEndWhereTheyEnd) {
  insert(1, "POINT (100 10)");
  insert(2, "POINT (100.000001 10)");
  insert(3, "LINESTRING (99 5, 101 6)");
  insert(4, "POINT (99 10)");
  for (const int32_t truth : {1, 0}) {
    SCOPED_TRACE(truth);
    ASSERT_EQ(GX_shape_generate_from_text("POLYGON ((90 0, 100 0, 100 20, 90 20, 90 0))", shape_),
              0);
    GX_FILTER filter{};
    memcpy(filter.table, u"places", 14);
    memcpy(filter.column, u"shape", 12);
    filter.filter_type = GX_SHAPE_FILTER;
    filter.shape = shape_;
    filter.truth = truth;
    for (const WChar* column : {u"id", u"*"}) {  // by a join with the index, and without
      WChar table[] = u"places", where[] = u"";
      WChar* tables[] = {table};
      const GX_SQL_CONSTRUCT construct{1, tables, where};
      ASSERT_EQ(GX_stream_queryW(stream_, 1, &column, &construct), 0);
      ASSERT_EQ(GX_stream_set_spatial_constraints64W(stream_, 2, 0, 1, &filter), 0);
      ASSERT_EQ(GX_stream_execute(stream_), 0);
      int32_t sum = 0, id = 0;
      while (!GX_stream_fetch(stream_)) {
        EXPECT_EQ(GX_stream_get_integer(stream_, 1, &id), 0);
        sum += id;
      }
      EXPECT_EQ(sum, truth ? 1 + 3 + 4 : 2);
      ASSERT_EQ(GX_stream_close(stream_, 1), 0);
    }
  }
}
