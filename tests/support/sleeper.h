// Another program in a PostgreSQL database that keeps something open for a while.
#ifndef KOB_TESTS_SUPPORT_SLEEPER_H_
#define KOB_TESTS_SUPPORT_SLEEPER_H_

#include <chrono>
#include <future>
#include <string>

#include "tests/support/test_store.h"

namespace kob::test {

// "BEGIN; LOCK TABLE t; SELECT pg_sleep(1); COMMIT": it is there once the program sleeps, and ends
// with it.
class Sleeper {
 public:
  Sleeper(const TestStore& store, const std::string& sql)
      : program_(std::async(std::launch::async, [&store, sql] { store.psql(sql); })) {
    while (program_.wait_for(std::chrono::milliseconds(10)) == std::future_status::timeout &&
           store.psql("SELECT count(*) FROM pg_stat_activity WHERE datname = current_database() "
                      "AND wait_event = 'PgSleep'") == "0")
      continue;
  }

 private:
  const std::future<void> program_;
};

}  // namespace kob::test

#endif  // KOB_TESTS_SUPPORT_SLEEPER_H_
