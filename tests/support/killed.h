// Whoever is killed leaves his sessions behind, which PostgreSQL notices a moment later.
#ifndef KOB_TESTS_SUPPORT_KILLED_H_
#define KOB_TESTS_SUPPORT_KILLED_H_

#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <string>

#include "tests/support/test_store.h"

namespace kob::test {

// Kills a process, and waits until its sessions have gone. `sessions` is a condition for theirs in
// pg_stat_activity.
inline void kill_and_wait(pid_t child, const TestStore& store, const std::string& sessions) {
  kill(child, SIGKILL);
  waitpid(child, nullptr, 0);
  if (TestStore::is_sqlite()) return;
  const std::string left =
      "SELECT count(*) FROM pg_stat_activity WHERE datname = current_database() AND " + sessions;
  for (int i = 0; i < 1000 && store.psql(left) != "0"; ++i) usleep(10'000);
}

}  // namespace kob::test

#endif  // KOB_TESTS_SUPPORT_KILLED_H_
