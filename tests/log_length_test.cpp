// How long `STORE-wal` gets while requests overlap, so that somebody reads there at any moment.
#include <sqlite3.h>

#include <atomic>
#include <filesystem>
#include <thread>

#include "tests/support/store.h"

namespace {

class Log : public kob::test::Store {};

TEST_F(Log, StaysShortWhileOthersRead) {
  ASSERT_EQ(run("CREATE TABLE t (id INTEGER PRIMARY KEY, data blob)"), 0);
  ASSERT_EQ(run("INSERT INTO t (data) WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM "
                "n WHERE i < 500) SELECT randomblob(3000) FROM n"),
            0);
  std::atomic<bool> is_over = false;
  std::vector<std::thread> readers;
  for (int i = 0; i < 4; ++i)
    readers.emplace_back([&] {
      GX_CONNECTION* handle = new_connection();
      while (!is_over) EXPECT_EQ(run(handle, "SELECT sum(length(data)) FROM t WHERE id < 100"), 0);
      GX_connection_free(handle);
    });
  // 150 times some 2 MB, in some seconds.
  uintmax_t longest = 0;
  for (int i = 0; i < 150; ++i) {
    EXPECT_EQ(run("UPDATE t SET data = randomblob(3000)"), 0);
    longest = std::max(longest, std::filesystem::file_size(path_ + "-wal"));
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
  }
  is_over = true;
  for (std::thread& reader : readers) reader.join();
  EXPECT_LT(longest, 150u << 20);
}

// Whoever reads row after row keeps his lock between two of them.
TEST_F(Log, CanBeEmptiedByOthersWhileRowsAreReadOneByOne) {
  ASSERT_EQ(run("CREATE TABLE t (id INTEGER PRIMARY KEY, data blob)"), 0);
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
  std::this_thread::sleep_for(std::chrono::milliseconds(500));
  sqlite3_busy_timeout(other, 0);
  EXPECT_EQ(empty(), SQLITE_OK);
  rows = -1;
  for (std::thread& reader : readers) reader.join();
  sqlite3_close(other);
}

}  // namespace
