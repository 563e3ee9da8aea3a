// A process that is killed while it writes, at any moment: what was committed stays, whole, and the
// spatial index agrees with the table. KOB_KILLS says how often, 12 times if it is not set.
#include <gtest/gtest.h>
#include <signal.h>
#include <sqlite3.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstring>
#include <random>

#include "tests/support/store.h"

namespace {

constexpr int32_t kRowsOfALoad = 1000, kMoved = 5000;

class Killed : public kob::test::Store {
 protected:
  void SetUp() override {
    ASSERT_NO_FATAL_FAILURE(Store::SetUp());
    ASSERT_EQ(run("CREATE TABLE t (id INTEGER PRIMARY KEY, load integer, text varchar(2000))"), 0);
    GX_LAYERINFO layer{};
    memcpy(layer.tag, "LaY", 4);
    layer.eflags = GX_POINT_TYPE_MASK;
    std::u16string_view(u"t").copy(layer.table, 159);
    std::u16string_view(u"shape").copy(layer.spatial_column, 127);
    ASSERT_EQ(GX_coordref_create(&coordref_), 0);
    ASSERT_EQ(GX_coordref_set_xy(coordref_, 0, 0, 100), 0);
    layer.coordref = coordref_;
    ASSERT_EQ(GX_layer_create(handle_, &layer, 0, 0), 0);
    disconnect();
  }
  void TearDown() override { GX_coordref_free(coordref_); }
  void disconnect() {
    GX_stream_free(stream_);
    GX_connection_free(handle_);
  }

  // --- The process that is killed ---

  void insert(int32_t first, int32_t count, int32_t load, bool buffered) {
    const char* columns[] = {"id", "load", "text", "shape"};
    const std::string text(1 + first % 1999, 'x');
    GX_SHAPE* point = nullptr;
    check(GX_shape_create(coordref_, &point));
    check(GX_stream_insert_table(stream_, "t", 4, columns));
    check(GX_stream_set_write_mode(stream_, buffered));
    for (int32_t id = first; id < first + count; ++id) {
      const GX_POINT place{id % 1000 + 0.5, id / 1000 + 0.5};
      check(GX_shape_generate_point(1, &place, nullptr, nullptr, point));
      check(GX_stream_set_integer(stream_, 1, &id));
      check(GX_stream_set_integer(stream_, 2, &load));
      check(GX_stream_set_string(stream_, 3, text.c_str()));
      check(GX_stream_set_shape(stream_, 4, point));
      check(GX_stream_execute(stream_));
    }
    check(GX_stream_close(stream_, 1));
    GX_shape_free(point);
  }
  // Rows one by one, each committed by itself.
  void insert_rows(int32_t last, int committed) {
    for (;;) {
      insert(++last, 1, 0, false);
      tell(committed, last);
    }
  }
  // All rows are replaced, in one transaction.
  void load_table(int32_t last, int committed) {
    for (;;) {
      check(GX_connection_start_transaction(handle_));
      check(run("DELETE FROM t"));
      insert(1, kRowsOfALoad, ++last, true);
      check(GX_connection_commit_transaction(handle_));
      tell(committed, last);
    }
  }
  // All points go elsewhere, with their rows, in blocks of one transaction.
  void move_points(int32_t last, bool is_empty, int committed) {
    const char* columns[] = {"load", "shape"};
    GX_SHAPE* point = nullptr;
    check(GX_shape_create(coordref_, &point));
    if (is_empty) load_points();
    for (;;) {
      int32_t id = 0;
      ++last;
      check(GX_connection_start_transaction(handle_));
      check(GX_stream_update_row(stream_, "t", &id, 2, columns));
      check(GX_stream_set_write_mode(stream_, 1));
      for (id = 1; id <= kMoved; ++id) {
        const GX_POINT place = place_of(id, last);
        check(GX_shape_generate_point(1, &place, nullptr, nullptr, point));
        check(GX_stream_set_integer(stream_, 1, &last));
        check(GX_stream_set_shape(stream_, 2, point));
        check(GX_stream_execute(stream_));
      }
      check(GX_stream_close(stream_, 1));
      check(GX_connection_commit_transaction(handle_));
      tell(committed, last);
    }
  }
  void load_points() {
    check(GX_connection_start_transaction(handle_));
    insert(1, kMoved, 0, true);
    check(GX_connection_commit_transaction(handle_));
  }
  // After so many moves. They stay in their half of the area.
  static GX_POINT place_of(int32_t id, int32_t moves) {
    return {id % 1000 + 0.5, (moves ? (id * 7 + moves * 131) % 9000 : id / 1000) + 0.5};
  }
  static void check(int32_t status) {
    if (status) _exit(-status & 0x7f);
  }
  static void tell(int pipe, int32_t number) {
    if (write(pipe, &number, sizeof number) != sizeof number) _exit(126);
  }

  // Lets a process write until it is killed. Gives the last number of which it said that it is
  // committed.
  template <class Write>
  int32_t write_and_kill(int32_t last, Write&& write) {
    int ends[2];
    EXPECT_EQ(pipe(ends), 0);
    const pid_t child = fork();
    if (child == 0) {
      close(ends[0]);
      Store::SetUp();
      tell(ends[1], last);
      write(ends[1]);
      _exit(0);
    }
    close(ends[1]);
    // Mostly once it writes, but also while it opens the file and mends it.
    int32_t told = last;
    if (random_() % 4) EXPECT_EQ(read(ends[0], &told, sizeof told), int{sizeof told});
    // A busy machine may need longer for its first commit.
    if (last == 0) longest_ += longest_ / 2;
    usleep(std::uniform_int_distribution(0, longest_)(random_));
    kill(child, SIGKILL);
    int state = 0;
    waitpid(child, &state, 0);
    EXPECT_TRUE(WIFSIGNALED(state)) << "ended by itself with " << WEXITSTATUS(state);
    while (read(ends[0], &told, sizeof told) == sizeof told) {
    }
    close(ends[0]);
    return told;
  }

  // --- What it left ---

  // The answers of SQLite alone, without the library.
  std::string ask(const char* sql) {
    sqlite3* file = nullptr;
    std::string answers;
    const auto add = [](void* to, int count, char** values, char**) {
      for (int i = 0; i < count; ++i)
        *static_cast<std::string*>(to) += (values[i] ? values[i] : "NULL") + std::string(" ");
      return 0;
    };
    EXPECT_EQ(sqlite3_open(path_.c_str(), &file), SQLITE_OK);
    EXPECT_EQ(sqlite3_exec(file, sql, add, &answers, nullptr), SQLITE_OK) << sqlite3_errmsg(file);
    sqlite3_close(file);
    return answers;
  }
  // How many rows the library finds in the left half of the points' area.
  int32_t find_left_half() {
    GX_SHAPE* box = nullptr;
    EXPECT_EQ(GX_shape_create(coordref_, &box), 0);
    const GX_ENVELOPE half{0, 0, 500, 10000};
    EXPECT_EQ(GX_shape_generate_rectangle(&half, box), 0);
    GX_FILTER filter{};
    std::u16string_view(u"t").copy(filter.table, 159);
    std::u16string_view(u"shape").copy(filter.column, 127);
    filter.filter_type = GX_SHAPE_FILTER;
    filter.method = SM_AI;
    filter.truth = 1;
    filter.shape = box;
    WChar table[] = u"t";
    WChar* tables[] = {table};
    const GX_SQL_CONSTRUCT construct{1, tables, nullptr};
    const WChar* columns[] = {u"id"};
    EXPECT_EQ(GX_stream_queryW(stream_, 1, columns, &construct), 0);
    EXPECT_EQ(GX_stream_set_spatial_constraints64W(stream_, 1, 0, 1, &filter), 0);
    EXPECT_EQ(GX_stream_execute(stream_), 0);
    int32_t count = 0;
    while (GX_stream_fetch(stream_) == GXE_SUCCESS) ++count;
    EXPECT_EQ(GX_stream_close(stream_, 1), 0);
    GX_shape_free(box);
    return count;
  }
  void expect_true_index() {
    ASSERT_NO_FATAL_FAILURE(Store::SetUp());
    const int32_t found = find_left_half();
    disconnect();
    EXPECT_EQ(ask("SELECT count(*) FROM t WHERE id % 1000 < 500"), std::to_string(found) + " ");
    EXPECT_EQ(ask("SELECT rtreecheck('kob_index_1')"), "ok ");
    EXPECT_EQ(ask("SELECT count(*) FROM t LEFT JOIN kob_index_1 i ON i.id = t.id WHERE i.id IS "
                  "NULL; SELECT count(*) FROM kob_index_1 WHERE id NOT IN (SELECT id FROM t)"),
              "0 0 ");
  }
  // Each point is where the last move that was committed has left it, for the index as well.
  void expect_places(int32_t moves) {
    sqlite3* file = nullptr;
    sqlite3_stmt* entry = nullptr;
    ASSERT_EQ(sqlite3_open(path_.c_str(), &file), SQLITE_OK);
    ASSERT_EQ(sqlite3_prepare_v2(file, "SELECT minx, miny FROM kob_index_1 WHERE id = ?", -1,
                                 &entry, nullptr),
              SQLITE_OK);
    ASSERT_NO_FATAL_FAILURE(Store::SetUp());
    GX_SHAPE* point = nullptr;
    ASSERT_EQ(GX_shape_create(coordref_, &point), 0);
    ASSERT_EQ(GX_stream_prepare_sql(stream_, "SELECT id, load, shape FROM t"), 0);
    ASSERT_EQ(GX_stream_execute(stream_), 0);
    int wrong = 0;
    while (GX_stream_fetch(stream_) == GXE_SUCCESS) {
      int32_t id = 0, load = 0;
      GX_ENVELOPE e{};
      EXPECT_EQ(GX_stream_get_integer(stream_, 1, &id), 0);
      EXPECT_EQ(GX_stream_get_integer(stream_, 2, &load), 0);
      EXPECT_EQ(GX_stream_get_shape(stream_, 3, point), 0);
      EXPECT_EQ(GX_shape_get_extent(point, 0, &e), 0);
      const GX_POINT place = place_of(id, moves);
      sqlite3_bind_int(entry, 1, id);
      sqlite3_step(entry);
      wrong += load != moves || e.minx != place.x || e.miny != place.y ||
               sqlite3_column_double(entry, 0) != place.x ||
               sqlite3_column_double(entry, 1) != place.y;
      sqlite3_reset(entry);
    }
    EXPECT_EQ(wrong, 0) << "after " << moves << " moves";
    GX_shape_free(point);
    disconnect();
    sqlite3_finalize(entry);
    sqlite3_close(file);
  }
  static int kills() {
    const char* number = getenv("KOB_KILLS");
    return number ? atoi(number) : 12;
  }

  GX_COORDREF* coordref_ = nullptr;
  int longest_ = 100'000;  // microseconds that a process gets
  std::mt19937 random_{std::random_device()()};
};

TEST_F(Killed, BetweenRowsLosesNone) {
  int32_t last = 0;
  for (int i = 0; (i < kills() / 2 || last == 0) && !HasFailure(); ++i) {
    const int32_t told = write_and_kill(last, [&](int pipe) { insert_rows(last, pipe); });
    last = atoi(ask("SELECT count(*) FROM t").c_str());
    // One more may be committed than it had time to tell.
    EXPECT_TRUE(last == told || last == told + 1) << last << " of " << told;
    if (last) EXPECT_EQ(ask("SELECT max(id) FROM t"), std::to_string(last) + " ");
    expect_true_index();
  }
}

TEST_F(Killed, InALoadLeavesTheOneBefore) {
  int32_t last = 0;
  for (int i = 0; (i < kills() / 2 || last == 0) && !HasFailure(); ++i) {
    const int32_t told = write_and_kill(last, [&](int pipe) { load_table(last, pipe); });
    last = atoi(ask("SELECT max(load) FROM t").c_str());
    EXPECT_TRUE(last == told || last == told + 1) << last << " of " << told;
    const int32_t rows = last ? kRowsOfALoad : 0;
    EXPECT_EQ(ask(("SELECT count(*) FROM t WHERE load = " + std::to_string(last)).c_str()),
              std::to_string(rows) + " ");
    expect_true_index();
  }
}

TEST_F(Killed, WhilePointsMoveLeavesThemWhereTheyWere) {
  int32_t last = 0;
  for (int i = 0; (i < kills() / 2 || last == 0) && !HasFailure(); ++i) {
    const bool is_empty = ask("SELECT count(*) FROM t") == "0 ";
    const int32_t told = write_and_kill(last, [&](int pipe) { move_points(last, is_empty, pipe); });
    last = atoi(ask("SELECT ifnull(max(load), 0) FROM t").c_str());
    EXPECT_TRUE(last == told || last == told + 1) << last << " of " << told;
    if (last) EXPECT_EQ(ask("SELECT count(*) FROM t"), std::to_string(kMoved) + " ");
    expect_places(last);
    expect_true_index();
  }
}

}  // namespace
