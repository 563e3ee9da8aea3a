// An empty store for one test, gone when the test ends: a SQLite file, or a database of the
// PostgreSQL server that KOB_TEST_STORE names (tests/support/cluster).
#ifndef KOB_TESTS_SUPPORT_TEST_STORE_H_
#define KOB_TESTS_SUPPORT_TEST_STORE_H_

#include <gtest/gtest.h>
#include <stdlib.h>
#include <unistd.h>

#include <atomic>
#include <filesystem>
#include <string>
#include <string_view>

#include "tests/support/temp_folder.h"

// For a test of what only SQLite has, or can't do.
#define KOB_ONLY_SQLITE(why) \
  if (!kob::test::TestStore::is_sqlite()) GTEST_SKIP() << why

namespace kob::test {

class TestStore {
 public:
  // `path`: of the SQLite file.
  explicit TestStore(const std::string& path) : instance_("kob:sqlite:" + path) {
    if (is_sqlite()) return;
    static std::atomic<int> count{0};
    // The folder is a link to a short one, since the path of a socket has little room.
    host_ = std::filesystem::canonical(getenv("KOB_TEST_STORE") + kPostgresql.size());
    database_ = "test_" + std::to_string(getpid()) + "_" + std::to_string(++count);
    instance_ = std::string(kPostgresql) + host_ + ":" + database_;
    psql("postgres", "CREATE DATABASE " + database_ + " STRATEGY file_copy");
  }
  ~TestStore() {
    if (!database_.empty()) psql("postgres", "DROP DATABASE " + database_ + " WITH (FORCE)");
  }
  TestStore(const TestStore&) = delete;

  static bool is_sqlite() {
    const char* server = getenv("KOB_TEST_STORE");
    return !server || !std::string_view(server).starts_with(kPostgresql);
  }
  // With which kob connects to it.
  const std::string& instance() const { return instance_; }
  const std::string& database() const { return database_; }  // of PostgreSQL; else empty

  // What another program does with a PostgreSQL database, and what it prints: values between "|",
  // without a line's end at the last.
  std::string psql(const std::string& sql) const { return psql(database_, sql); }

 private:
  static constexpr std::string_view kPostgresql = "kob:postgresql:";

  std::string psql(const std::string& database, const std::string& sql) const {
    static std::atomic<int> count = 0;  // several programs may come at once
    const std::string file = folder_.write("sql" + std::to_string(++count), sql);
    // Debian's own "psql" looks for servers first, which takes longer than most questions.
    const std::string command =
        "PATH=/usr/lib/postgresql/15/bin:$PATH psql -XqAt -v ON_ERROR_STOP=1 -h '" + host_ +
        "' -d " + database + " -f '" + file + "' 2>&1";
    std::string printed;
    FILE* program = popen(command.c_str(), "r");
    for (int c; (c = fgetc(program)) != EOF;) printed += static_cast<char>(c);
    EXPECT_EQ(pclose(program), 0) << sql << ": " << printed;
    if (printed.ends_with('\n')) printed.pop_back();
    return printed;
  }

  const TempFolder folder_;
  std::string instance_, host_, database_;
};

}  // namespace kob::test

#endif  // KOB_TESTS_SUPPORT_TEST_STORE_H_
