// How long `STORE-wal` gets while requests overlap, so that somebody reads there at any moment.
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

}  // namespace
