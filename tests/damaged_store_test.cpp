// Stores that somebody has damaged, by hand or by a fault. Calls fail; no program ends.
#include <fcntl.h>
#include <sqlite3.h>
#include <unistd.h>

#include <filesystem>

#include "kob/instance.h"
#include "kob/sequence.h"
#include "tests/support/parcels.h"

namespace {

// Fills a store of parcels through the library, changes its file with plain SQLite and then asks
// the library again, which has to answer with a status. damage() writes, while load() and search()
// drive a whole insert and a whole window query and hand back the first status that stopped them.
class Damaged : public kob::test::Parcels {
 protected:
  // By SQLite alone.
  void damage(const char* sql) {
    sqlite3* file = nullptr;
    ASSERT_EQ(sqlite3_open(path_.c_str(), &file), SQLITE_OK);
    EXPECT_EQ(sqlite3_exec(file, sql, nullptr, nullptr, nullptr), SQLITE_OK)
        << sqlite3_errmsg(file);
    sqlite3_close(file);
  }
  // A failure while rows are written wins over the status of the close. With 300 rows, three share
  // each place: rows 0, 100 and 200 all lie at 0.5.
  int32_t load(int32_t rows) {
    const char* columns[] = {"n", "place"};
    int32_t status = GX_stream_insert_table(stream_, "parcels", 2, columns);
    if (!status) status = GX_stream_set_write_mode(stream_, 1);
    for (int32_t i = 0; i < rows && !status; ++i) status = set_values({i, i % 100 + 0.5});
    const int32_t closed = GX_stream_close(stream_, 1);
    return status ? status : closed;
  }
  // For what lies in a large window, up to the last row or a failure.
  int32_t search() {
    // The loop ends at the first status that is not 0, so this never returns 0: a search that
    // reaches its end gives the code for that.
    const char *columns[] = {"id"}, *tables[] = {"parcels"};
    const GX_SQL_CONSTRUCT_A construct{1, const_cast<char**>(tables), nullptr};
    int32_t status = GX_stream_query(stream_, 1, columns, &construct);
    if (!status) status = set_window(0);
    if (!status) status = GX_stream_execute(stream_);
    while (!status) status = GX_stream_fetch(stream_);
    GX_stream_close(stream_, 1);
    return status;
  }
};

TEST_F(Damaged, AnIndexOfEndlessDepthTakesNoRows) {
  ASSERT_EQ(load(300), 0);
  // The first two bytes of node 1, the root of an SQLite R-tree, hold its depth; ffff makes that
  // 65535. The cast is needed because || gives a text.
  damage(
      "UPDATE kob_index_1_node SET data = CAST(x'ffff' || substr(data, 3) AS BLOB) WHERE nodeno "
      "= 1");
  ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
  const int32_t status = load(300), committed = GX_connection_commit_transaction(handle_);
  // Whether the rows or the commit report the damage is left open, but one of them must.
  EXPECT_TRUE(status || committed);
  GX_connection_rollback_transaction(handle_);
}

// Each node lies fifty times below itself, on forty levels, and the number of one says that there
// are many.
TEST_F(Damaged, AnIndexInCirclesEndsItsSearches) {
  ASSERT_EQ(load(300), 0);
  // 0028 is a depth of 40 and 0032 a count of 50 cells. Each cell has 8 bytes for the child, node
  // 1 again, and four floats from -100000 to 100000, so that any window meets it. With the 24 zero
  // bytes the node has 4 + 50 * 24 + 24 = 1228 bytes.
  std::string node = "00280032";
  for (int i = 0; i < 50; ++i) node += "0000000000000001C7C3500047C35000C7C3500047C35000";
  damage(("UPDATE kob_index_1_node SET data = CAST(x'" + node +
          "' || zeroblob(24) AS BLOB) WHERE nodeno = 1; INSERT INTO kob_index_1_node SELECT "
          "1152921504606846976, data FROM kob_index_1_node WHERE nodeno = 1")
             .c_str());
  EXPECT_EQ(search(), GXE_DBMS_ERROR);
  ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
  const int32_t status = load(300), committed = GX_connection_commit_transaction(handle_);
  EXPECT_TRUE(status || committed);
  GX_connection_rollback_transaction(handle_);
}

TEST_F(Damaged, NumbersAtTheEndOfTheirRangeOverflowNothing) {
  ASSERT_EQ(GX_sequence_create64(handle_, u"numbers", 1, 1), 0);
  damage("UPDATE kob_sequences SET next = 9223372036854775807, step = -5");
  int64_t number = 0;
  EXPECT_EQ(GX_sequence_get_nextval64(handle_, u"numbers", &number), 0);
  EXPECT_EQ(number, INT64_MAX);
  ASSERT_GT(insert(0, {1, 10}), 0);
  // -2147483648 has no positive counterpart in 32 bits.
  EXPECT_NE(run("SELECT kob_indexed(place, 1, -2147483648) FROM parcels"), 0);
}

// Moments are whole numbers there, turned round.
TEST_F(Damaged, MomentsOfBranchesOverflowNothing) {
  ASSERT_EQ(GX_reginfo_set_multibranch(registration_, 1), 0);
  ASSERT_EQ(GX_registration_alter(handle_, registration_), 0);
  const int32_t id = insert(0, {1, 10});
  ASSERT_GT(id, 0);
  ASSERT_EQ(run("UPDATE parcels SET n = 2"), 0);
  damage("UPDATE kob_clock SET last = 1e308");
  run("UPDATE parcels SET n = 3");
  // 9e999 is infinity to SQLite, and the state is the smallest 64-bit number, which cannot be
  // negated.
  damage(
      "UPDATE kob_clock SET last = 9e999; UPDATE kob_b1 SET kob_state = -9223372036854775808 WHERE "
      "kob_vid = 1");
  run("DELETE FROM parcels");
  EXPECT_LE(read(0).size(), 1u);
}

// At its end a session takes over what was noted beside the store, until the store has all of it.
TEST_F(Damaged, CountersThatAreNoNumbersKeepNoSession) {
  ASSERT_EQ(GX_sequence_create64(handle_, u"numbers", 1, 1), 0);
  damage(
      "CREATE TABLE t (id INTEGER PRIMARY KEY AUTOINCREMENT); INSERT INTO t DEFAULT VALUES; UPDATE "
      "sqlite_sequence SET seq = 'none' WHERE name = 't'; INSERT INTO kob_sequences VALUES "
      "(4611686018427387905, 'far', 1, 1, 1)");
  const int file = open((path_ + "-numbers").c_str(), O_RDWR | O_CREAT, 0600);
  ASSERT_GE(file, 0);
  const std::vector<int64_t> noted(1000, 77);
  // Writing at 1 GiB as well leaves a hole between, so the file is long but takes little room.
  for (const off_t place : {off_t{0}, off_t{1} << 30})
    EXPECT_GT(pwrite(file, noted.data(), noted.size() * sizeof(int64_t), place), 0);
  close(file);
  int64_t number = 0;
  EXPECT_NE(GX_sequence_get_nextval64(handle_, u"far", &number), 0);
  damage("DELETE FROM kob_sequences WHERE name = 'far'");
  // Ended by hand while the damage is in place; SetUp() below opens the store again for the
  // fixture's own end.
  Store::TearDown();
  // Whoever is still at work has the right to write.
  sqlite3* other = nullptr;
  ASSERT_EQ(sqlite3_open(path_.c_str(), &other), SQLITE_OK);
  sqlite3_busy_timeout(other, 1000);
  // BEGIN IMMEDIATE takes the write lock, which a session left behind would withhold.
  for (int i = 0; i < 20; ++i)
    EXPECT_EQ(sqlite3_exec(other, "BEGIN IMMEDIATE; COMMIT", nullptr, nullptr, nullptr), SQLITE_OK);
  sqlite3_close(other);
  EXPECT_FALSE(std::filesystem::exists(path_ + "-sessions"));
  Store::SetUp();
}

TEST_F(Damaged, NamesOfSessionsEnd) {
  GX_CONNECTION* const other = new_connection();
  const int file = open((path_ + "-sessions").c_str(), O_WRONLY);
  ASSERT_GE(file, 0);
  // No byte of this is zero, so a name read from it has no end of its own.
  const std::string letters(4 * sizeof(GX_INSTANCE_USER), 'A');
  EXPECT_EQ(write(file, letters.data(), letters.size()), static_cast<ssize_t>(letters.size()));
  close(file);
  GX_INSTANCE_USER* users = nullptr;
  int32_t count = 0;
  EXPECT_EQ(GX_connection_get_instance_usersW(handle_, &users, &count), 0);
  EXPECT_EQ(count, 2);
  for (int32_t i = 0; i < count; ++i)
    EXPECT_LT(std::u16string_view(users[i].user_name).size(), std::size(users[i].user_name));
  GX_instance_free_usersW(users, count);
  GX_connection_free(other);
}

}  // namespace
