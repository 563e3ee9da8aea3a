// Layers that are filled many rows at a time, and what their index holds then.
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <map>
#include <optional>
#include <random>
#include <vector>

#include "tests/support/places.h"

namespace {

// Fills layers through buffered writes and then compares three things: the rows of the table, the
// entries of its R*Tree and what SQLite's own check says of that tree. The ids and coordinates
// come from fixed formulas, so a test can work out beforehand which rows and boxes there must be.
// The helpers that write return the first status that is not zero; the tests begin and end the
// transactions around load(), while move() begins its own.
class Loads : public kob::test::Places {
 protected:
  // Points in a grid, beginning with an id. The first failure.
  int32_t load(int32_t first, int32_t count, bool buffered = true, const char* table = "places") {
    const char* columns[] = {"id", "shape"};
    int32_t status = GX_stream_insert_table(stream_, table, 2, columns);
    if (!status) status = GX_stream_set_write_mode(stream_, buffered);
    for (int32_t id = first; id < first + count && !status; ++id) {
      // The place follows from the id alone: id 5 is at x = 185 / 10 = 18.5 and y = 455 / 20 =
      // 22.75. bring_tree() uses the same formulas, so a change here must be made there too.
      GX_POINT point{(id * 37 % 1000) / 10.0, (id * 91 % 997) / 20.0};
      status = GX_shape_generate_point(1, &point, nullptr, nullptr, shape_);
      if (!status) status = GX_stream_set_integer(stream_, 1, &id);
      if (!status) status = GX_stream_set_shape(stream_, 2, shape_);
      if (!status) status = GX_stream_execute(stream_);
    }
    // Closes after a failure too, so that the stream is free for the next statement. Rows that
    // were buffered can be refused as late as this, so the status of the close counts when none
    // came before it.
    const int32_t closed = GX_stream_close(stream_, 1);
    return status ? status : closed;
  }
  // Rows from an id on go to other places, twice in the same block. Then each fifth of the first 50
  // goes nowhere, in a block that is too small for more than the triggers.
  static constexpr int32_t kFew = 50;
  // Begins a transaction and leaves it open, so that the caller decides between commit and
  // rollback. The count must be at least kFew, or the last rows would meet the same ids more than
  // once.
  int32_t move(int32_t first, int32_t count) {
    const char* column = "shape";
    int32_t id = 0, status = GX_connection_start_transaction(handle_);
    // The stream keeps the address of id and not its value: each pass of the loop sets the
    // variable, and the execute then writes to that row.
    if (!status) status = GX_stream_update_row(stream_, "places", &id, 1, &column);
    if (!status) status = GX_stream_set_write_mode(stream_, 1);
    for (int32_t i = 0; i < 2 * count + kFew && !status; ++i) {
      // What the two full passes have buffered goes out here, so that the last 50 rows form a
      // block of their own.
      if (i == 2 * count) status = GX_stream_flush_buffered_writes(stream_);
      id = first + i % count;
      // i / count is a division of integers: 0 in the first pass, 1 in the second, 2 for the last
      // rows. Each pass thus puts a row 1 further to the right, and an entry left over from an
      // earlier pass would not fit the row.
      const GX_POINT point{id * 53 % 1000 / 10.0 + i / count, id * 17 % 997 / 20.0};
      if (!status) status = GX_shape_generate_point(1, &point, nullptr, nullptr, shape_);
      // Of 50 ids in sequence, ten are divisible by 5, so each call takes the place from kFew / 5
      // = 10 rows.
      const bool has_place = id % 5 != 0 || i < 2 * count;
      if (!status) status = GX_stream_set_shape(stream_, 1, has_place ? shape_ : nullptr);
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
    // Counts can be read as a number. The answer of rtreecheck is a text, for which this read
    // fails, and then the string is fetched instead.
    const int32_t status = GX_stream_get_int64(stream_, 1, &number);
    if (status) EXPECT_EQ(GX_stream_get_string(stream_, 1, text), 0);
    EXPECT_EQ(GX_stream_close(stream_, 1), 0);
    return status ? text : std::to_string(number);
  }
  // Only for tables in which each row has a shape, as rows and entries must be equal in number.
  // The equal counts exclude entries that are missing or left over, and the join then shows that
  // each entry belongs to its row.
  void expect_sound(int32_t count, const std::string& table = "places",
                    const std::string& layer = "1") {
    const std::string index = "kob_index_" + layer;
    EXPECT_EQ(ask(("SELECT count(*) FROM " + table).c_str()), std::to_string(count));
    EXPECT_EQ(ask(("SELECT count(*) FROM " + index).c_str()), std::to_string(count));
    EXPECT_EQ(ask(("SELECT rtreecheck('" + index + "')").c_str()), "ok");
    // BETWEEN and not equality, because an R*Tree keeps its sides as 32-bit floats, rounded
    // outwards: a box may be slightly larger than the shape but must contain it.
    EXPECT_EQ(ask(("SELECT count(*) FROM " + table + " p JOIN " + index +
                   " i ON i.id = p.id WHERE kob_extent(shape, 0, " + layer +
                   ") BETWEEN minx AND maxx AND kob_extent(shape, 1, " + layer +
                   ") BETWEEN miny AND maxy")
                      .c_str()),
              std::to_string(count));
  }
};

class LoadsWithoutIndex : public Loads {
 protected:
  static constexpr uint32_t kNoIndex = 0x40000000;
  void SetUp() override {
    ASSERT_NO_FATAL_FAILURE(Loads::SetUp());
    ASSERT_EQ(run("CREATE TABLE towns (id INTEGER PRIMARY KEY)"), 0);
    // Five letters and the terminator, at two bytes each, are 12 bytes.
    memcpy(layer_.table, u"towns", 12);
    layer_.eflags |= kNoIndex;
    // This is the second layer, after the one of places, so its index has the name kob_index_2.
    ASSERT_EQ(GX_layer_create(handle_, &layer_, 0, 0), 0);
    // The rows come in while the layer has no index, so make_index() later finds 3000 of them at
    // once.
    ASSERT_EQ(load(1, 3000, true, "towns"), 0);
  }
  // The application's own tree, with the boxes of the towns.
  int32_t bring_tree(int32_t first, int32_t last) {
    int32_t status =
        run("CREATE VIRTUAL TABLE st_spindex__towns_shape USING rtree(id, minx, maxx, miny, maxy)");
    const char* columns[] = {"id", "minx", "maxx", "miny", "maxy"};
    if (!status) status = GX_connection_start_transaction(handle_);
    if (!status) status = GX_stream_insert_table(stream_, "st_spindex__towns_shape", 5, columns);
    if (!status) status = GX_stream_set_write_mode(stream_, 1);
    for (int32_t id = first; id <= last && !status; ++id) {
      // Must give the same places as load(), since the index is later compared with the shapes of
      // the towns. Both ends of the id range are included.
      const double x = (id * 37 % 1000) / 10.0, y = (id * 91 % 997) / 20.0;
      status = GX_stream_set_integer(stream_, 1, &id);
      // Sides 2 and 3 are minx and maxx, 4 and 5 are miny and maxy. The box of a point has no
      // extent, so each pair gets the same value.
      for (int16_t side = 2; side <= 5 && !status; ++side)
        status = GX_stream_set_double(stream_, side, side <= 3 ? &x : &y);
      if (!status) status = GX_stream_execute(stream_);
    }
    const int32_t closed = GX_stream_close(stream_, 1);
    const int32_t committed = GX_connection_commit_transaction(handle_);
    return status ? status : closed ? closed : committed;
  }
  void make_index() {
    GX_LAYERINFO* layer = nullptr;
    ASSERT_EQ(GX_layerinfo_create(coordref_, &layer), 0);
    ASSERT_EQ(GX_layer_get_info(handle_, "towns", "shape", layer), 0);
    // Holds also when bring_tree() ran before: a tree that lies beside the layer does not count as
    // its index until the layer is altered.
    EXPECT_FALSE(GX_layerinfo_has_spatial_index(layer));
    // Taking the flag away and altering the layer is what brings the index into being.
    layer->eflags &= ~kNoIndex;
    EXPECT_EQ(GX_layer_alter(handle_, layer), 0);
    GX_layerinfo_free(layer);
  }
  // Packed nodes have some 40 entries, those that were filled one by one some 30.
  void expect_packed(const char* tree) {
    const std::string nodes = "SELECT count(*) FROM " + std::string(tree) + "_node";
    // The limit is 3000 / 40 + 10 = 85 nodes, inner ones included. With 30 entries to a node the
    // leaves alone would be 100. It holds for trees of 3000 entries only.
    EXPECT_LT(std::stoi(ask(nodes.c_str())), 3000 / 40 + 10);
  }
};

}  // namespace

TEST_F(Loads, ComeIntoLayersWithContentToo) {
  ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
  ASSERT_EQ(load(1, 3000), 0);
  ASSERT_EQ(GX_connection_commit_transaction(handle_), 0);
  expect_sound(3000);
  ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
  // Now the tree has content already. Large, unbuffered and small loads follow in the same
  // transaction: 3000 + 4000 + 10 + 100 = 7110.
  ASSERT_EQ(load(3001, 4000), 0);
  ASSERT_EQ(load(7001, 10, false), 0);
  ASSERT_EQ(load(7011, 100), 0);
  ASSERT_EQ(GX_connection_commit_transaction(handle_), 0);
  expect_sound(7110);
  ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
  ASSERT_EQ(load(8001, 2000), 0);
  ASSERT_EQ(GX_connection_rollback_transaction(handle_), 0);
  // The 2000 rows that were rolled back may be neither in the table nor in the index.
  expect_sound(7110);
}

// Each row that has a place is in the index, there, and no other is.
TEST_F(Loads, MoveRowsAllAtOnce) {
  constexpr int32_t kCount = 9000;
  ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
  ASSERT_EQ(load(1, kCount), 0);
  ASSERT_EQ(GX_connection_commit_transaction(handle_), 0);
  // expect_sound() does not fit here: rows without a place stay in the table but have no entry, so
  // the count is of the shapes that are not null.
  const auto expect_moved = [this](int32_t with_place) {
    const std::string count = std::to_string(with_place);
    EXPECT_EQ(ask("SELECT count(*) FROM places WHERE shape IS NOT NULL"), count);
    EXPECT_EQ(ask("SELECT count(*) FROM kob_index_1"), count);
    EXPECT_EQ(ask("SELECT rtreecheck('kob_index_1')"), "ok");
    EXPECT_EQ(ask("SELECT count(*) FROM places p JOIN kob_index_1 i ON i.id = p.id WHERE "
                  "kob_extent(shape, 0, 1) BETWEEN minx AND maxx AND kob_extent(shape, 1, 1) "
                  "BETWEEN miny AND maxy"),
              count);
  };
  int32_t first = 1, without_place = 0;
  for (const int32_t count : {kFew, 200, 5000}) {  // into the tree, and in a new one
    SCOPED_TRACE(count);
    // The same move runs twice, first rolled back and then committed. After the rollback the
    // places and entries of the round before must be there again.
    ASSERT_EQ(move(first, count), 0);
    EXPECT_EQ(GX_connection_rollback_transaction(handle_), 0);
    expect_moved(kCount - without_place);
    ASSERT_EQ(move(first, count), 0);
    EXPECT_EQ(GX_connection_commit_transaction(handle_), 0);
    // Each round takes rows that no earlier one has moved: from 1, 51 and 251 on, up to 5250 of
    // the 9000. So ten more lose their place each time, and 8990, 8980 and 8970 remain.
    first += count;
    without_place += kFew / 5;
    expect_moved(kCount - without_place);
  }
}

// Loads, moves and deletions of every size, one behind the other in transactions that end in every
// way, beside what a map knows.
class RandomLoads : public Loads {
 protected:
  using Rows = std::map<int32_t, std::optional<GX_POINT>>;

  int32_t below(size_t n) { return static_cast<int32_t>(random_() % n); }
  // The values in braces are evaluated from left to right, so x is drawn before y and a run can be
  // repeated. Places lie on a grid with steps of 0.1, on which expect_agreement() relies.
  GX_POINT any_place() { return {below(1000) / 10.0, below(1000) / 10.0}; }
  // Different ids in random order, or fewer than were asked for when there are not so many rows.
  std::vector<int32_t> some_ids(size_t count) {
    std::vector<int32_t> ids;
    for (const auto& [id, place] : rows_) ids.push_back(id);
    std::ranges::shuffle(ids, random_);
    ids.resize(std::min(ids.size(), count));
    return ids;
  }
  // Defined for rows with an id and a shape, or for a shape and the id of its row.
  void write(int32_t& id, bool is_new, const std::vector<int32_t>& ids) {
    // Blocks of more than 200 rows are always buffered, smaller ones four times in five, so that
    // both ways of writing meet the same data.
    ASSERT_EQ(GX_stream_set_write_mode(stream_, below(5) != 0 || ids.size() > 200), 0);
    for (const int32_t each : ids) {
      // For an update this variable is what the stream was given as the row to write to, so it
      // must be set before the execute.
      id = each;
      std::optional<GX_POINT>& place = rows_[id];
      // One row in ten gets no place. The map is changed together with the store and is what the
      // later queries are measured against.
      place = below(10) ? std::optional(any_place()) : std::nullopt;
      if (place) ASSERT_EQ(GX_shape_generate_point(1, &*place, nullptr, nullptr, shape_), 0);
      if (is_new) ASSERT_EQ(GX_stream_set_integer(stream_, 1, &id), 0);
      ASSERT_EQ(GX_stream_set_shape(stream_, is_new ? 2 : 1, place ? shape_ : nullptr), 0);
      ASSERT_EQ(GX_stream_execute(stream_), 0);
    }
    ASSERT_EQ(GX_stream_close(stream_, 1), 0);
  }
  // last_id_ is not set back after a rollback, so an id that was once given out does not come
  // again.
  void insert(size_t count) {
    const char* columns[] = {"id", "shape"};
    std::vector<int32_t> ids;
    while (ids.size() < count) ids.push_back(++last_id_);
    int32_t id = 0;
    ASSERT_EQ(GX_stream_insert_table(stream_, "places", 2, columns), 0);
    write(id, true, ids);
  }
  void move(size_t count) {
    const char* column = "shape";
    int32_t id = 0;
    ASSERT_EQ(GX_stream_update_row(stream_, "places", &id, 1, &column), 0);
    write(id, false, some_ids(count));
  }
  void remove(size_t count) {
    const std::vector<int32_t> ids = some_ids(count);
    for (const int32_t id : ids) rows_.erase(id);
    ASSERT_EQ(GX_stream_delete_by_id_list(stream_, "places", ids.data(),
                                          static_cast<int32_t>(ids.size())),
              0);
  }
  void change() {
    const size_t count = std::array{3, 150, 2500}[below(3)];
    switch (below(3)) {
      case 0:
        return insert(count);
      case 1:
        return move(count);
      default:
        // The largest deletion takes 10,500 rows, more than half of the 20,000 at the start, so
        // that the index also has to shrink greatly.
        remove(count == 2500 ? 10'500 : count);
    }
  }

  // Of the rows in a window, by a query for their ids or their number.
  int64_t ask(const char* column, const GX_ENVELOPE& window) {
    const char* tables[] = {"places"};
    const GX_SQL_CONSTRUCT_A construct{1, const_cast<char**>(tables), nullptr};
    GX_FILTER_A filter{};
    std::copy_n("places", 7, filter.table);
    std::copy_n("shape", 6, filter.column);
    filter.filter_type = GX_SHAPE_FILTER;
    filter.truth = 1;
    filter.shape = shape_;
    EXPECT_EQ(GX_stream_query(stream_, 1, &column, &construct), 0);
    // The filter holds only a pointer to shape_, so the rectangle must be in it before the
    // constraints are set.
    EXPECT_EQ(GX_shape_generate_rectangle(&window, shape_), 0);
    EXPECT_EQ(GX_stream_set_spatial_constraints64(stream_, 1, 0, 1, &filter), 0);
    EXPECT_EQ(GX_stream_execute(stream_), 0);
    // For "id" this adds up the ids that were found; for "count(*)" there is a single row and the
    // sum is the count. 64 bits, because the ids of many thousand rows may add up to more than 32
    // bits hold.
    int64_t sum = 0;
    for (int32_t value = 0; !GX_stream_fetch(stream_); sum += value)
      EXPECT_EQ(GX_stream_get_integer(stream_, 1, &value), 0);
    EXPECT_EQ(GX_stream_close(stream_, 1), 0);
    return sum;
  }
  void expect_agreement() {
    for (int i = 0; i < 6; ++i) {
      const GX_POINT a = any_place();
      // From a place at 10.0, the smallest window goes from 9.95 to 10.55, halfway between the
      // steps of the grid. So neither the rounding in the index nor the question whether a border
      // belongs to the window can change the answer.
      const double size = std::array{0.5, 5.0, 50.0}[i % 3] + 0.05;  // no place is on its border
      const GX_ENVELOPE window{a.x - 0.05, a.y - 0.05, a.x + size, a.y + size};
      int64_t sum = 0, count = 0;
      for (const auto& [id, place] : rows_)
        if (place && place->x > window.minx && place->x < window.maxx && place->y > window.miny &&
            place->y < window.maxy)
          ++count, sum += id;
      EXPECT_EQ(ask("id", window), sum);
      EXPECT_EQ(ask("count(*)", window), count);
    }
    const auto places =
        std::ranges::count_if(rows_, [](auto& row) { return row.second.has_value(); });
    // The ask() of this class hides the one of Loads, so that one has to be named.
    EXPECT_EQ(Loads::ask("SELECT rtreecheck('kob_index_1')"), "ok");
    EXPECT_EQ(Loads::ask("SELECT count(*) FROM kob_index_1"), std::to_string(places));
  }

  // A fixed seed, so that a failure comes again in the next run.
  std::mt19937 random_{7};
  Rows rows_;
  int32_t last_id_ = 0;
};

TEST_F(RandomLoads, AgreeWithWhatEachRowSays) {
  ASSERT_NO_FATAL_FAILURE(insert(20'000));
  for (int step = 0; step < 10; ++step) {
    SCOPED_TRACE(step);
    // A copy of the map, to return to when the transaction does not come to its commit.
    const Rows before = rows_;
    const bool in_transaction = below(4) != 0;
    if (in_transaction) ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
    for (int i = below(4); i >= 0; --i) ASSERT_NO_FATAL_FAILURE(change());
    // Half of the time the queries also run before the end, when they must already see the changes
    // of their own transaction.
    if (below(2)) expect_agreement();
    // 0 rolls back, 1 drops the connection, 2 and 3 commit. Without a transaction it is 3: the
    // changes are already stored, and the map must not go back.
    const int end = in_transaction ? below(4) : 3;
    if (end == 0) {
      ASSERT_EQ(GX_connection_rollback_transaction(handle_), 0);
    } else if (end == 1) {  // the connection is gone
      // The transaction is still open here. Its changes must go with the connection, as after a
      // rollback.
      Store::TearDown();
      ASSERT_NO_FATAL_FAILURE(Store::SetUp());
    } else if (in_transaction) {
      ASSERT_EQ(GX_connection_commit_transaction(handle_), 0);
    }
    if (end < 2) rows_ = before;
    expect_agreement();
    if (HasFailure()) return;
    // Deletions may have taken most rows, so new ones come in to keep the next steps large.
    if (rows_.size() < 12'000) ASSERT_NO_FATAL_FAILURE(insert(8'000));
  }
}

// For large blocks the layer's own triggers are silent. Those of others never are, and a result
// that is being read meanwhile can still look into further tables.
TEST_F(Loads, LeaveOtherTriggersAndReadersAlone) {
  ASSERT_EQ(run("CREATE TABLE seen (id integer)"), 0);
  GX_STREAM* reader = nullptr;
  ASSERT_EQ(GX_stream_create(handle_, &reader), 0);
  ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
  constexpr int kNumbers = 20000;
  ASSERT_EQ(GX_stream_prepare_sql(reader,
                                  "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n "
                                  "WHERE i < 20000) SELECT i, (SELECT count(*) FROM seen WHERE id "
                                  "< i) FROM n"),
            0);
  ASSERT_EQ(GX_stream_execute(reader), 0);
  // The first row is fetched before the load, so the query is under way while the rows come in.
  // Its subquery looks into the table seen again for each number.
  ASSERT_EQ(GX_stream_fetch(reader), 0);
  ASSERT_EQ(load(1, 3000), 0);
  // Begins at 1 for the row that was fetched before the load. The reader must come to its regular
  // end with all 20,000 numbers, not break off with an error.
  int numbers = 1, status = 0;
  while (!(status = GX_stream_fetch(reader))) ++numbers;
  EXPECT_EQ(status, GXE_STREAM_FINISHED);
  EXPECT_EQ(numbers, kNumbers);
  GX_stream_free(reader);
  ASSERT_EQ(GX_connection_commit_transaction(handle_), 0);
  expect_sound(3000);

  ASSERT_EQ(run("CREATE TRIGGER other AFTER INSERT ON places BEGIN INSERT INTO seen VALUES "
                "(NEW.id); END"),
            0);
  ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
  ASSERT_EQ(load(3001, 3000), 0);
  ASSERT_EQ(GX_connection_commit_transaction(handle_), 0);
  expect_sound(6000);
  // The trigger was made after the first load, so it has seen only the second: 3000 rows and not
  // 6000.
  EXPECT_EQ(ask("SELECT count(*) FROM seen"), "3000");
}

// The disk becomes full, sooner or later: in the rows, in the index, in the commit.
TEST_F(Loads, AreStoredOrRefused) {
  int32_t stored = 0;
  const int64_t pages = std::stoll(ask("PRAGMA page_count"));
  bool has_failed = false;
  // Each try allows the file 7 pages more than the last, so that the space runs out at different
  // points of the work.
  for (int64_t more = 0; more < 120; more += 7) {
    SCOPED_TRACE(more);
    ASSERT_EQ(run(("PRAGMA max_page_count = " + std::to_string(pages + more)).c_str()), 0);
    ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
    int32_t status = load(1, 3000);
    // Commits even when the load has failed: a part of the rows must not be stored that way
    // either.
    const int32_t committed = GX_connection_commit_transaction(handle_);
    // A commit that fails can leave the transaction open, and the next try could not begin its
    // own.
    if (committed) GX_connection_rollback_transaction(handle_);
    if (!status) status = committed;
    has_failed |= status != 0;
    stored = std::stoi(ask("SELECT count(*) FROM places"));
    ASSERT_TRUE(status ? stored == 0 : stored == 3000) << status << " " << stored;
    expect_sound(stored);
    if (stored) break;
  }
  // Both outcomes must have occurred. Without a refusal the limit was never reached, and the test
  // would have shown nothing.
  EXPECT_TRUE(has_failed);
  EXPECT_EQ(stored, 3000);
}

// The index has 32 bits for a side: at 100 that is some 8 millionths.
TEST_F(Loads, AreFoundByWindowsThatEndWhereTheyEnd) {
  insert(1, "POINT (100 10)");
  // Only 1 millionth outside the window, less than the index can tell apart at 100. The index
  // alone would take it for a hit, so the shape itself has to decide.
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
      // The point on the border, the line that crosses it and the point inside give 8; the point
      // just outside gives 2. No other choice among the ids 1 to 4 has these sums, and a row that
      // came twice would change them.
      EXPECT_EQ(sum, truth ? 1 + 3 + 4 : 2);
      ASSERT_EQ(GX_stream_close(stream_, 1), 0);
    }
  }
}

TEST_F(LoadsWithoutIndex, AreIndexedWhenTheyAreWhole) {
  EXPECT_EQ(ask("SELECT count(*) FROM sqlite_schema WHERE tbl_name = 'towns' AND type <> 'table'"),
            "0");
  // The index can be queried although the layer has none. Because 37 and 1000 have no common
  // divisor, each 1000 ids in sequence take every x from 0 to 99.9 once. 499 of these are above
  // 50, and three times 499 is 1497.
  EXPECT_EQ(ask("SELECT count(*) FROM kob_index_2 WHERE minx > 50"), "1497");
  make_index();
  expect_sound(3000, "towns", "2");
  expect_packed("kob_index_2");
  // A single row that is not buffered shows that the new index also follows later changes.
  ASSERT_EQ(load(3001, 1, false, "towns"), 0);
  expect_sound(3001, "towns", "2");
}

TEST_F(LoadsWithoutIndex, BringTheirTree) {
  ASSERT_EQ(bring_tree(1, 3000), 0);
  expect_packed("st_spindex__towns_shape");
  EXPECT_EQ(run("UPDATE st_spindex__towns_shape SET minx = 0 WHERE id = 5"), 0);  // a mark
  make_index();
  // Town 5 is at x = 18.5, so a newly built index would say about 18.5. The 0 shows that the
  // application's tree was taken over, and as the box still contains the point, expect_sound()
  // holds.
  EXPECT_EQ(ask("SELECT minx FROM kob_index_2 WHERE id = 5"), "0");
  expect_sound(3000, "towns", "2");
}

TEST_F(LoadsWithoutIndex, GetANewTreeWhenTheirsIsNotWhole) {
  // The first tree lacks town 1, the second has an entry 0 that belongs to no town. Neither may be
  // taken over.
  for (const auto& [first, last] : {std::pair{2, 3000}, {0, 3000}}) {
    SCOPED_TRACE(first);
    ASSERT_EQ(bring_tree(first, last), 0);
    make_index();
    expect_sound(3000, "towns", "2");
    // The tree and the index both go, so that the second case begins as the first did.
    ASSERT_EQ(run("DROP TABLE st_spindex__towns_shape"), 0);
    ASSERT_EQ(GX_table_drop_spatial_index(handle_, "towns", "shape"), 0);
  }
}

// As SQLite refuses them when they come one by one.
TEST_F(LoadsWithoutIndex, RefuseFaultyBoxes) {
  ASSERT_EQ(bring_tree(1, 10), 0);
  const char* columns[] = {"id", "minx", "maxx", "miny", "maxy"};
  struct Case {
    int32_t id;
    double least;
    bool is_refused;
  };
  // In turn: a good box from 1 to 2, one whose least side 3 is above its most 2, and the id 11 a
  // second time. The order matters, because the last is faulty only once the first is stored.
  for (const Case c : {Case{11, 1, false}, {12, 3, true}, {11, 1, true}}) {
    SCOPED_TRACE(c.id * 10 + c.least);
    ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
    ASSERT_EQ(GX_stream_insert_table(stream_, "st_spindex__towns_shape", 5, columns), 0);
    ASSERT_EQ(GX_stream_set_write_mode(stream_, 1), 0);
    const double most = 2;
    EXPECT_EQ(GX_stream_set_integer(stream_, 1, &c.id), 0);
    for (int16_t side = 2; side <= 5; ++side)
      EXPECT_EQ(GX_stream_set_double(stream_, side, side % 2 ? &most : &c.least), 0);
    // Succeeds for faulty boxes too, as the row is only buffered. The refusal may come with the
    // close or with the commit.
    EXPECT_EQ(GX_stream_execute(stream_), 0);
    const int32_t closed = GX_stream_close(stream_, 1);
    const int32_t committed = closed ? 0 : GX_connection_commit_transaction(handle_);
    if (closed || committed) GX_connection_rollback_transaction(handle_);
    EXPECT_EQ(closed || committed, c.is_refused);
    // The ten of bring_tree() and the first case: a refused box leaves the tree as it was.
    EXPECT_EQ(ask("SELECT count(*) FROM st_spindex__towns_shape"), "11");
    EXPECT_EQ(ask("SELECT rtreecheck('st_spindex__towns_shape')"), "ok");
  }
}
