// A program with the leak sanitizer that ends while threads of it are at work on a store. Then the
// sanitizer looks at all that each thread has.
#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>
#include <thread>

#include "tests/support/store.h"

namespace {

void work(const std::string& instance) {
  GX_ERROR_A error{};
  GX_CONNECTION* connection = nullptr;
  GX_STREAM* stream = nullptr;
  if (GX_connection_create(nullptr, instance.c_str(), nullptr, nullptr, nullptr, &error,
                           &connection) ||
      GX_stream_create(connection, &stream))
    _exit(90);
  while (true) {
    GX_stream_prepare_sql(stream, "SELECT count(*) FROM sqlite_schema");
    GX_stream_execute(stream);
    GX_stream_close(stream, 1);
  }
}

TEST(LeakCheck, EndsWhileThreadsWork) {
#ifndef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "there is no sanitizer";
#endif
  constexpr int kTimes = 5, kThreads = 3;
  const kob::test::TempFolder folder;
  for (int i = 0; i < kTimes; ++i) {
    const pid_t program = fork();
    if (program == 0) {
      const int errors = open(folder.file("errors").c_str(), O_WRONLY | O_CREAT | O_APPEND, 0600);
      dup2(errors, STDERR_FILENO);
      for (int thread = 0; thread < kThreads; ++thread)
        std::thread(work, "kob:sqlite:" + folder.file("city.db")).detach();
      usleep(300'000);
      std::exit(0);
    }
    int state = 0;
    waitpid(program, &state, 0);
    EXPECT_NE(WEXITSTATUS(state), 90);
  }
  EXPECT_THAT(folder.read("errors"), testing::Not(testing::HasSubstr("fatal error")));
}

}  // namespace
