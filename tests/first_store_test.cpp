// A process that forks while one of its threads opens the first store of the process: much is made
// then that all later ones use, and a child must not find it half made.
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <thread>

#include "tests/support/store.h"

namespace {

// True when the child of such a process has opened a store of its own.
bool forks_beside_first_store(const std::string& folder, int pause) {
  const auto open = [&](const char* name) {
    GX_ERROR_A error{};
    GX_CONNECTION* made = nullptr;
    const std::string instance = "kob:sqlite:" + folder + "/" + name;
    const int32_t status =
        GX_connection_create(nullptr, instance.c_str(), nullptr, nullptr, nullptr, &error, &made);
    GX_connection_free(made);
    return status == GXE_SUCCESS;
  };
  const auto wait_for = [](pid_t process) {
    int state = 0;
    waitpid(process, &state, 0);
    return state == 0;
  };
  const pid_t process = fork();
  if (process) return wait_for(process);
  std::thread first([&] { open("first.db"); });
  usleep(pause);
  const pid_t child = fork();
  if (child == 0) {
    alarm(60);  // it would wait for ever
    _exit(open("other.db") ? 0 : 1);
  }
  const bool has_opened = wait_for(child);
  first.join();
  _exit(has_opened ? 0 : 1);
}

TEST(FirstStore, IsOpenedWhileTheProcessForks) {
  constexpr int kTimes = 40,
                kStep = 700;  // microseconds: libraries are loaded in some milliseconds
  int failed = 0;
  for (int i = 0; i < kTimes; ++i) {
    const kob::test::TempFolder folder;
    failed += !forks_beside_first_store(folder.path(), i * kStep);
  }
  EXPECT_EQ(failed, 0) << "of " << kTimes;
}

}  // namespace
