// How long `STORE-wal` gets while requests overlap, so that somebody reads there at any moment.
#include <sqlite3.h>

#include <atomic>
#include <chrono>
#include <filesystem>
#include <thread>

#include "tests/support/store.h"

namespace {

using std::chrono::milliseconds;

class Log : public kob::test::Store {
 protected:
  void SetUp() override {
    Store::SetUp();
    ASSERT_EQ(run("CREATE TABLE t (id INTEGER PRIMARY KEY, data blob)"), 0);
  }
  void fill() {
    ASSERT_EQ(run("INSERT INTO t (data) WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 "
                  "FROM n WHERE i < 500) SELECT randomblob(3000) FROM n"),
              0);
  }
  void write_2_mb() { EXPECT_EQ(run("UPDATE t SET data = randomblob(3000)"), 0); }
  uintmax_t length() const { return std::filesystem::file_size(path_ + "-wal"); }
};

// A result that stays open for so long, between two calls.
void read(GX_STREAM* stream, milliseconds time) {
  EXPECT_EQ(GX_stream_prepare_sql(stream, "SELECT sum(length(data)) FROM t WHERE id < 100"), 0);
  EXPECT_EQ(GX_stream_execute(stream), 0);
  std::this_thread::sleep_for(time);
  EXPECT_EQ(GX_stream_fetch(stream), 0);
  EXPECT_EQ(GX_stream_close(stream, 1), 0);
}

TEST_F(Log, StaysShortWhileOthersRead) {
  fill();
  for (const milliseconds time : {milliseconds(0), milliseconds(150)}) {
    std::atomic<bool> is_over = false;
    std::vector<std::thread> readers;
    for (int i = 0; i < 4; ++i)
      readers.emplace_back([&] {
        GX_CONNECTION* handle = new_connection();
        GX_STREAM* stream = nullptr;
        EXPECT_EQ(GX_stream_create(handle, &stream), 0);
        while (!is_over) read(stream, time);
        GX_connection_free(handle);
      });
    // 180 MB in some seconds.
    uintmax_t longest = 0;
    for (int i = 0; i < 90; ++i) {
      write_2_mb();
      longest = std::max(longest, length());
      std::this_thread::sleep_for(milliseconds(20));
    }
    is_over = true;
    for (std::thread& reader : readers) reader.join();
    EXPECT_LT(longest, 100u << 20) << time.count();
  }
}

// All that is written meanwhile stays in the log, which gets short when the result is closed.
TEST_F(Log, KeepsNobodyFromWritingWhileAResultIsOpen) {
  fill();
  sqlite3* other = nullptr;
  ASSERT_EQ(sqlite3_open(path_.c_str(), &other), SQLITE_OK);
  for (const char* patience : {"SELECT 1", "PRAGMA busy_timeout = 100"}) {
    SCOPED_TRACE(patience);
    EXPECT_EQ(run(patience), 0);
    sqlite3_stmt* open = nullptr;
    ASSERT_EQ(sqlite3_prepare_v2(other, "SELECT * FROM t", -1, &open, nullptr), SQLITE_OK);
    EXPECT_EQ(sqlite3_step(open), SQLITE_ROW);
    int num_slow = 0;  // a disk that others use may take long once
    while (length() < 130u << 20) {
      const auto begin = std::chrono::steady_clock::now();
      write_2_mb();
      const auto time = std::chrono::steady_clock::now() - begin;
      num_slow += time > milliseconds(1000);
      EXPECT_LT(time, milliseconds(8000));
      std::this_thread::sleep_for(milliseconds(20));
    }
    EXPECT_LE(num_slow, 2);
    sqlite3_finalize(open);
    for (int i = 0; i < 3; ++i) write_2_mb();
    EXPECT_LT(length(), 20u << 20);
  }
  sqlite3_close(other);
}

// His own result is in the way of the log, and stays there for as long as he waits.
TEST_F(Log, KeepsNobodyWaitingForHimself) {
  fill();
  GX_CONNECTION* const reader = new_connection();
  GX_CONNECTION* const other = new_connection();
  GX_STREAM* open = nullptr;
  ASSERT_EQ(GX_stream_create(reader, &open), 0);
  auto shortest = milliseconds::max();
  constexpr milliseconds kShort(80);
  for (int i = 0; i < 5 && shortest >= kShort; ++i) {
    EXPECT_EQ(GX_stream_prepare_sql(open, "SELECT data FROM t"), 0);
    EXPECT_EQ(GX_stream_execute(open), 0);
    for (const uintmax_t end = 30 << 20; length() < end;) write_2_mb();
    const auto begin = std::chrono::steady_clock::now();
    EXPECT_EQ(run(other, "SELECT count(*) FROM t"), 0);
    const auto time = std::chrono::steady_clock::now() - begin;
    shortest = std::min(shortest, std::chrono::duration_cast<milliseconds>(time));
    EXPECT_EQ(GX_stream_close(open, 1), 0);
    std::this_thread::sleep_for(milliseconds(1000));  // then it is emptied by the next commit
    write_2_mb();
  }
  EXPECT_LT(shortest, kShort);
  GX_connection_free(other);
  GX_connection_free(reader);
}

// Whoever reads row after row keeps his lock between two of them.
TEST_F(Log, CanBeEmptiedByOthersWhileRowsAreReadOneByOne) {
  ASSERT_EQ(run("INSERT INTO t VALUES (1, zeroblob(100000))"), 0);
  std::atomic<bool> is_over = false;
  std::atomic<int> rows = 0, num_resting = 0;
  std::vector<std::thread> readers;
  for (int i = 0; i < 3; ++i)
    readers.emplace_back([&] {
      GX_CONNECTION* handle = new_connection();
      GX_STREAM* stream = nullptr;
      ASSERT_EQ(GX_stream_create(handle, &stream), 0);
      const char* columns[] = {"id"};
      for (; !is_over; ++rows) {
        EXPECT_EQ(GX_stream_fetch_row(stream, "t", 1, 1, columns), 0);
        EXPECT_EQ(GX_stream_close(stream, 0), 0);
      }
      for (++num_resting; rows >= 0;) std::this_thread::yield();  // with the connection open
      GX_connection_free(handle);
    });
  sqlite3* other = nullptr;
  ASSERT_EQ(sqlite3_open(path_.c_str(), &other), SQLITE_OK);
  // Before that it doesn't know that there is a log.
  ASSERT_EQ(sqlite3_exec(other, "SELECT * FROM t", nullptr, nullptr, nullptr), SQLITE_OK);
  const auto empty = [&] {
    return sqlite3_wal_checkpoint_v2(other, "main", SQLITE_CHECKPOINT_TRUNCATE, nullptr, nullptr);
  };
  sqlite3_busy_timeout(other, 5000);
  const auto write = [&] {
    EXPECT_EQ(run("UPDATE t SET data = zeroblob(100001)"), 0);
    for (const int before = rows; rows < before + 1000;) std::this_thread::yield();
  };
  for (int i = 0; i < 20; ++i) {
    write();
    EXPECT_EQ(empty(), SQLITE_OK) << i;
  }
  write();
  is_over = true;
  while (num_resting < 3) std::this_thread::yield();
  sqlite3_busy_timeout(other, 0);
  for (int i = 0; i < 100 && empty() != SQLITE_OK; ++i)
    std::this_thread::sleep_for(milliseconds(100));
  EXPECT_EQ(empty(), SQLITE_OK);
  rows = -1;
  for (std::thread& reader : readers) reader.join();
  sqlite3_close(other);
}

}  // namespace
