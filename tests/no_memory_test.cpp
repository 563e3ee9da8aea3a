// Sessions for which memory ends: at any of their allocations, once or for good. Every call gives a
// public status, no exception leaves one, the process goes on, and the store has what was
// committed. KOB_ALLOCATIONS says how many sessions are tried, some 40 if it is not set; with 0
// each allocation in both ways.
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <map>
#include <memory>

#include "tests/support/failing_memory.h"
#include "tests/support/long_session.h"
#include "tests/support/temp_folder.h"

namespace {

namespace memory = kob::test::memory;

// Gives how many allocations there were.
long run_session(long failing, bool for_good) {
  SCOPED_TRACE((for_good ? "from allocation " : "allocation ") + std::to_string(failing));
  const kob::test::TempFolder folder;
  const std::string path = folder.file("city.db"), instance = "kob:sqlite:" + path;
  memory::allocations = 0;
  memory::fails_at = failing;
  memory::fails_for_good = for_good;
  const auto session = std::make_unique<kob::test::LongSession>(
      [](bool within) { memory::is_within_call = within; });
  session->run(instance.c_str(), nullptr);
  const long count = memory::allocations;
  session->check_store(path.c_str());
  if (!failing) EXPECT_EQ(session->failures(), "");
  return count;
}

TEST(Sessions, OutliveTheEndOfMemory) {
  memory::find_loader();
  GX_instance_set_failed_connection_cache_timeout(0);
  run_session(0, false);  // what is made once in a process
  const long count = run_session(0, false);
  ASSERT_GT(count, 1000);
  const char* set = getenv("KOB_ALLOCATIONS");
  const long wanted = set ? std::atol(set) : 41;
  const long step = wanted ? std::max(2 * count / wanted, 1L) | 1 : 1;
  std::map<pid_t, std::string> running;
  std::string failed;  // told at the end, or each later child would inherit the failure
  const auto end_one = [&] {
    int status = 0;
    const auto ended = running.find(wait(&status));
    if (status) failed += ended->second;
    running.erase(ended);
  };
  for (long place = 0; place < 2 * count; place += step) {
    if (running.size() == 3) end_one();
    const pid_t child = fork();
    if (!child) {
      run_session(1 + place / 2, place % 2);
      fflush(stdout);
      _exit(HasFailure());
    }
    running[child] = (place % 2 ? " from " : " only ") + std::to_string(1 + place / 2);
  }
  while (!running.empty()) end_one();
  EXPECT_EQ(failed, "");
}

}  // namespace
