#include "base/system/waited_time.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <thread>

namespace kob {
namespace {

using namespace std::chrono_literals;

TEST(WaitedTimes, LeaveOutWhatAProcessHasStoodStill) {
  const pid_t child = fork();
  if (child == 0) {
    WaitedTime waited;
    std::this_thread::sleep_for(20ms);
    const bool counts = waited.look() >= 20ms;
    raise(SIGSTOP);
    _exit(counts && waited.look() <= 2s ? 0 : 1);
  }
  int state = 0;
  ASSERT_EQ(waitpid(child, &state, WUNTRACED), child);
  ASSERT_TRUE(WIFSTOPPED(state));
  std::this_thread::sleep_for(2500ms);
  kill(child, SIGCONT);
  ASSERT_EQ(waitpid(child, &state, 0), child);
  EXPECT_EQ(state, 0);
}

}  // namespace
}  // namespace kob
