// Another program in the file of a store.
#ifndef KOB_TESTS_SUPPORT_ELSEWHERE_H_
#define KOB_TESTS_SUPPORT_ELSEWHERE_H_

#include <gtest/gtest.h>
#include <sqlite3.h>

#include <string>

namespace kob::test {

// With SQLite itself, which knows nothing of dates or amounts.
inline void run_elsewhere(const std::string& path, const std::string& sql) {
  sqlite3* database = nullptr;
  ASSERT_EQ(sqlite3_open(path.c_str(), &database), SQLITE_OK);
  EXPECT_EQ(sqlite3_exec(database, sql.c_str(), nullptr, nullptr, nullptr), SQLITE_OK)
      << sqlite3_errmsg(database);
  sqlite3_close(database);
}

}  // namespace kob::test

#endif  // KOB_TESTS_SUPPORT_ELSEWHERE_H_
