#include "client/connection/server_thread.h"

#include <gtest/gtest.h>
#include <pthread.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <cfenv>
#include <chrono>
#include <csignal>
#include <cstdlib>
#include <functional>
#include <mutex>
#include <thread>

#include "base/protocol/primitives.h"
#include "base/system/pipe.h"

namespace {
std::function<void(const GXS_SERVER_ARGUMENTS&)> serve;
}

// The test program is its own server library.
extern "C" GX_API void S_vekta_main(GXS_SERVER_ARGUMENTS* arguments) {
  serve(*arguments);
}

namespace kob {
namespace {

struct DestroyChannel {
  void operator()(CHANLSYS* channel) const { CH_destroy(channel); }
};

class ServerThreads : public testing::Test {
 protected:
  int32_t start() {
    Login login;  // whose texts may not be empty; the library without a path is this program
    login.home = "/home";
    login.host = "here";
    login.owner = u"kob";
    LoginAnswer answer;
    GX_ERROR error{};
    return ServerThread::start(login, channel_, &answer, &error, &thread_);
  }
  static LO_HANDLE to_client(const GXS_SERVER_ARGUMENTS& arguments) {
    return std::atoll(arguments.texts[7]);
  }

  std::shared_ptr<CHANLSYS> channel_{CH_create(CH_KIND_IN_PROCESS, 0, nullptr, 1, nullptr, nullptr),
                                     DestroyChannel()};
  std::unique_ptr<ServerThread> thread_;
};

// The server's ends of the pipes stay open, so nothing else would end the wait.
TEST_F(ServerThreads, TellWhenTheLoginAnswerBreaksOff) {
  for (int numbers = 0; numbers < 4; ++numbers) {
    serve = [&](const GXS_SERVER_ARGUMENTS& arguments) {
      for (int i = 0; i < numbers; ++i) LO_write_long(to_client(arguments), 0);
    };
    EXPECT_EQ(start(), GXE_NETWORK_IO) << numbers;
  }
}

// Whatever the thread does that opens the connection: others may get it later.
TEST_F(ServerThreads, RoundToTheNearestNumber) {
  std::atomic<int> mode = -1;
  serve = [&](const GXS_SERVER_ARGUMENTS&) { mode = std::fegetround(); };
  std::fesetround(FE_UPWARD);
  start();
  std::fesetround(FE_TONEAREST);
  thread_.reset();
  EXPECT_EQ(mode, FE_TONEAREST);
}

// A service with thousands of threads may give each of them little.
TEST_F(ServerThreads, HaveRoomForDeepSql) {
  size_t room = 0;
  serve = [&](const GXS_SERVER_ARGUMENTS&) {
    pthread_attr_t own;
    pthread_getattr_np(pthread_self(), &own);
    pthread_attr_getstacksize(&own, &room);
    pthread_attr_destroy(&own);
  };
  pthread_attr_t usual, small;
  pthread_getattr_default_np(&usual);
  pthread_attr_init(&small);
  pthread_attr_setstacksize(&small, 128 * 1024);
  pthread_setattr_default_np(&small);
  start();
  pthread_setattr_default_np(&usual);
  thread_.reset();
  EXPECT_GE(room, 1024 * 1024);
}

TEST_F(ServerThreads, LeaveSignalsToTheApplication) {
  sigset_t blocked{};
  serve = [&](const GXS_SERVER_ARGUMENTS&) { pthread_sigmask(SIG_BLOCK, nullptr, &blocked); };
  start();
  thread_.reset();
  EXPECT_TRUE(sigismember(&blocked, SIGALRM) && sigismember(&blocked, SIGTERM));
  EXPECT_FALSE(sigismember(&blocked, SIGSEGV));
}

TEST_F(ServerThreads, AreHeardToTheirLastWord) {
  serve = [](const GXS_SERVER_ARGUMENTS& arguments) {
    const std::unique_ptr<CHANLSYS, DestroyChannel> channel(
        CH_create(CH_KIND_IN_PROCESS, 0, nullptr, 1, nullptr, nullptr));
    CH_CMEM_readjust_chanlsys(arguments.channel, channel.get());
    for (int i = 0; i < 4; ++i) LO_write_long(to_client(arguments), 0);
    LO_write_nstring(to_client(arguments), u"anna");
    CH_write_long(channel.get(), GXE_DBMS_UNREACHABLE);
  };
  ASSERT_EQ(start(), GXE_SUCCESS);
  thread_.reset();  // it is over before anybody listens
  int32_t status = 0;
  EXPECT_EQ(CH_read_long(channel_.get(), &status), GXE_SUCCESS);
  EXPECT_EQ(status, GXE_DBMS_UNREACHABLE);
  EXPECT_EQ(CH_read_long(channel_.get(), &status), GXE_FAILED);
}

// One that still waits for a slow disk when nobody waits for it any more.
TEST_F(ServerThreads, LeaveNoLockToAChild) {
  static std::mutex of_process;
  std::atomic<bool> is_at_work = false;
  serve = [&](const GXS_SERVER_ARGUMENTS& arguments) {
    const std::lock_guard guard(of_process);
    LO_write_long(to_client(arguments), GXE_FAILED);
    is_at_work = true;
    std::this_thread::sleep_for(std::chrono::seconds(6));
  };
  EXPECT_NE(start(), GXE_SUCCESS);
  thread_.reset();
  const pid_t child = fork();
  if (child == 0) _exit(of_process.try_lock() ? 0 : 1);
  int state = -1;
  waitpid(child, &state, 0);
  EXPECT_TRUE(is_at_work);
  EXPECT_EQ(state, 0);
}

}  // namespace
}  // namespace kob
