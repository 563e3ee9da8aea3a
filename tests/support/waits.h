// Whether somebody in a store has to wait for what others have locked.
#ifndef KOB_TESTS_SUPPORT_WAITS_H_
#define KOB_TESTS_SUPPORT_WAITS_H_

#include <chrono>
#include <future>

#include "tests/support/test_store.h"

namespace kob::test {

// True as soon as he does, false once he is ready without it. He works in the only session that may
// wait there. In SQLite nobody sees that, so whom this is asked about must not wait for the caller.
template <class Result>
bool waits(const std::future<Result>& work, const TestStore& store) {
  while (work.wait_for(std::chrono::milliseconds(10)) == std::future_status::timeout)
    if (!TestStore::is_sqlite() &&
        store.psql("SELECT count(*) FROM pg_stat_activity WHERE datname = current_database() AND "
                   "wait_event_type = 'Lock'") != "0")
      return true;
  return false;
}

}  // namespace kob::test

#endif  // KOB_TESTS_SUPPORT_WAITS_H_
