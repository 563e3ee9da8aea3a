// Backups that take the place of a store after a crash, when the store's log is still there.
#include <signal.h>
#include <sqlite3.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <iterator>

#include "tests/support/store.h"

namespace {

namespace fs = std::filesystem;

// A file that can't be opened gives an empty string, not an error.
std::string bytes_of(const std::string& path) {
  std::ifstream file(path, std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}

class Backup : public kob::test::Store {
 protected:
  void SetUp() override {
    ASSERT_NO_FATAL_FAILURE(Store::SetUp());
    ASSERT_EQ(run("CREATE TABLE t (id INTEGER PRIMARY KEY, text varchar(200))"), 0);
    add_rows(500);
  }
  // The tests free their stream and connection themselves with disconnect(), so the base's
  // TearDown must not run as well.
  void TearDown() override {}

  // The ids go on from the greatest one in the table, which the counts after crash() depend on.
  void add_rows(int count) {
    ASSERT_EQ(run(("INSERT INTO t (text) WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 "
                   "FROM n WHERE i < " +
                   std::to_string(count) + ") SELECT printf('%0150d', i) FROM n")
                      .c_str()),
              0);
  }
  // The stream goes before the connection it was made on. Both pointers keep their old values, so
  // a test has to connect again before it uses them.
  void disconnect() {
    GX_stream_free(stream_);
    GX_connection_free(handle_);
  }
  // By SQLite alone, as administrators do it.
  void copy_to(const std::string& path) {
    sqlite3* file = nullptr;
    ASSERT_EQ(sqlite3_open(path_.c_str(), &file), SQLITE_OK);
    // VACUUM INTO reads through the log, so the copy has whatever was committed, in one file that
    // needs no log.
    EXPECT_EQ(sqlite3_exec(file, ("VACUUM INTO '" + path + "'").c_str(), nullptr, nullptr, nullptr),
              SQLITE_OK)
        << sqlite3_errmsg(file);
    sqlite3_close(file);
  }
  // A process adds rows to the store and is killed.
  void crash() {
    // The parent has to disconnect before this, as an SQLite connection must not be carried
    // through a fork. The child opens its own with SetUp.
    const pid_t child = fork();
    if (child == 0) {
      Store::SetUp();
      add_rows(1000);
      EXPECT_EQ(run("DELETE FROM t WHERE id % 3 = 0"), 0);
      add_rows(200);
      // No connection is closed, so SQLite neither moves the log into the store nor deletes it.
      // The child is also kept from going on in the body of the test.
      kill(getpid(), SIGKILL);
    }
    waitpid(child, nullptr, 0);
    ASSERT_GT(fs::file_size(path_ + "-wal"), 0);
  }
  std::string log_in() {
    // The status is not looked at: callers judge by the two message fields, joined.
    GX_CONNECTION* handle = nullptr;
    GX_ERROR_A error{};
    GX_connection_create(nullptr, store_.instance().c_str(), nullptr, nullptr, nullptr, &error,
                         &handle);
    GX_connection_free(handle);
    return error.err_msg1 + std::string(error.err_msg2);
  }

  const std::string copy_ = folder_.file("copy.db");
};

TEST_F(Backup, IsNotSpoiltByTheLogOfAnother) {
  copy_to(copy_);
  add_rows(300);
  disconnect();
  crash();
  // The log beside the file stays. It belongs to a store that had 800 rows before the crash, while
  // the copy has 500.
  fs::copy_file(copy_, path_, fs::copy_options::overwrite_existing);
  for (int i = 0; i < 2; ++i) {
    const std::string told = log_in();
    EXPECT_NE(told.find("city.db-wal"), std::string::npos) << told;
  }
  EXPECT_TRUE(bytes_of(path_) == bytes_of(copy_));
  fs::remove(path_ + "-wal");
  fs::remove(path_ + "-shm");
  ASSERT_NO_FATAL_FAILURE(Store::SetUp());
  EXPECT_EQ(number("SELECT count(*) FROM t"), 500);
  disconnect();
}

// An administrator renames a store and forgets its log. Then somebody connects as every day.
TEST_F(Backup, OfARenamedStoreIsItsLog) {
  disconnect();
  crash();
  const std::string renamed = folder_.file("city-2025.db");
  fs::rename(path_, renamed);
  const std::string log = bytes_of(path_ + "-wal");
  const auto is_refused = [&] {
    const std::string told = log_in();
    EXPECT_NE(told.find("city.db is not there, but "), std::string::npos) << told;
    EXPECT_TRUE(bytes_of(path_ + "-wal") == log);
  };
  is_refused();
  // SQLite creates a missing file when it opens one for writing, so a refusal that came too late
  // would leave an empty store here.
  EXPECT_FALSE(fs::exists(path_));
  std::ofstream(path_).close();  // another program has begun a file
  is_refused();
  fs::remove(path_);
  // Nor does SQL get there.
  handle_ = connect("kob:sqlite:" + folder_.file("other.db"), "");
  ASSERT_EQ(GX_stream_create(handle_, &stream_), 0);
  EXPECT_NE(run(("ATTACH '" + path_ + "' AS city").c_str()), 0);
  EXPECT_TRUE(bytes_of(path_ + "-wal") == log);
  disconnect();

  fs::rename(path_ + "-wal", renamed + "-wal");
  // 500 and 1000 rows, less every third, and 200 more are 1200. At the old name a new store
  // begins, which has no table t to count.
  for (const auto& [path, rows] : {std::pair{renamed, 1200}, std::pair{path_, 0}}) {
    handle_ = connect("kob:sqlite:" + path, "");
    ASSERT_EQ(GX_stream_create(handle_, &stream_), 0);
    if (rows) EXPECT_EQ(number("SELECT count(*) FROM t"), rows);
    disconnect();
  }
}

// Other databases have a journal in place of the log. That of a transaction which was cut off has
// what was there before.
TEST_F(Backup, OfARenamedFileIsItsJournal) {
  disconnect();
  const std::string file = folder_.file("roads.gpkg"), renamed = folder_.file("roads-2025.gpkg");
  const pid_t child = fork();
  if (child == 0) {
    sqlite3* other = nullptr;
    sqlite3_open(file.c_str(), &other);
    // With a cache of one page SQLite has to write changed pages into the file before the commit.
    // So the kill leaves a half changed file, and a journal with the old pages.
    sqlite3_exec(other,
                 "CREATE TABLE t (text); INSERT INTO t VALUES ('before'); PRAGMA cache_size = 1; "
                 "BEGIN; UPDATE t SET text = 'half done'; CREATE TABLE more AS WITH RECURSIVE n(i) "
                 "AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 9999) SELECT i FROM n",
                 nullptr, nullptr, nullptr);
    kill(getpid(), SIGKILL);
  }
  waitpid(child, nullptr, 0);
  fs::rename(file, renamed);
  GX_CONNECTION* handle = nullptr;
  GX_ERROR_A error{};
  EXPECT_NE(GX_connection_create(nullptr, ("kob:sqlite:" + file).c_str(), nullptr, nullptr, nullptr,
                                 &error, &handle),
            0);
  EXPECT_NE(std::string(error.err_msg1).find("roads.gpkg-journal has rows"), std::string::npos)
      << error.err_msg1;
  fs::rename(file + "-journal", renamed + "-journal");
  handle_ = connect("kob:sqlite:" + renamed, "");
  ASSERT_EQ(GX_stream_create(handle_, &stream_), 0);
  EXPECT_EQ(number("SELECT count(*) FROM t WHERE text = 'before'"), 1);
  disconnect();
}

// After a crash, and as a copy with its log.
TEST_F(Backup, IsAlsoAStoreWithItsOwnLog) {
  disconnect();
  // The first crash leaves 1200 rows. The second and the third each add 1000, delete 400 and add
  // 200, which makes 2000 and then 2800.
  for (int i = 0; i < 3; ++i) crash();
  const fs::path elsewhere = folder_.file("elsewhere");
  fs::create_directory(elsewhere);
  // The -shm file can stay behind, as SQLite builds it anew from the log.
  for (const char* ending : {"", "-wal"})
    fs::copy_file(path_ + ending, elsewhere / ("city.db" + std::string(ending)));
  for (const std::string& path : {(elsewhere / "city.db").string(), path_}) {
    handle_ = connect("kob:sqlite:" + path, "");
    ASSERT_EQ(GX_stream_create(handle_, &stream_), 0);
    EXPECT_EQ(number("SELECT count(*) FROM t"), 2800);
    disconnect();
  }
  EXPECT_FALSE(fs::exists(path_ + "-wal")) << "the last one takes it along";
}

}  // namespace
