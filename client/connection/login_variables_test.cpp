#include "client/connection/login_variables.h"

#include <gtest/gtest.h>

#include <chrono>
#include <cstdlib>
#include <future>
#include <new>
#include <thread>
#include <utility>

#include "client/connection/login_environment.h"
#include "tests/support/failing_memory.h"
#include "tests/support/temp_folder.h"

// setenv() of the C library loses a value that it has no memory to remember.
extern "C" __attribute__((weak)) void __lsan_disable();
extern "C" __attribute__((weak)) void __lsan_enable();

namespace kob {
namespace {

namespace memory = test::memory;

// False where it could not enter.
bool log_in(const std::string& host) {
  const LoginVariables variables = "PGHOST=" + host + '\0';
  try {
    memory::is_within_call = memory::fails_at > 0;
    const LoginEnvironment environment(variables);
    memory::is_within_call = false;
    EXPECT_EQ(std::getenv("PGHOST"), host);
    return true;
  } catch (const std::bad_alloc&) {
    memory::is_within_call = false;
    return false;
  }
}

// Nobody waits for one who has never entered, and the process gets back what it had.
TEST(LoginEnvironment, OutlivesTheEndOfMemory) {
  memory::find_loader();
  const test::ScopedVariable own("PGHOST", "own");
  bool has_entered = false;
  for (memory::fails_at = 1; !has_entered && memory::fails_at < 50; ++memory::fails_at) {
    memory::allocations = 0;
    if (__lsan_disable) __lsan_disable();
    has_entered = log_in("a host whose name is too long for the text itself");
    EXPECT_STREQ(std::getenv("PGHOST"), "own");
    const long next = std::exchange(memory::fails_at, 0);
    if (__lsan_enable) __lsan_enable();
    std::promise<bool> entered;
    std::thread other([&] { entered.set_value(log_in("other")); });
    if (entered.get_future().wait_for(std::chrono::seconds(20)) != std::future_status::ready)
      std::abort();  // it would wait for ever
    other.join();
    memory::fails_at = next;
  }
  EXPECT_TRUE(has_entered);
  EXPECT_GT(memory::fails_at, 3);
  memory::fails_at = 0;
}

// Its DBMS may never answer.
TEST(LoginEnvironment, EndsWhenTheServerHasTakenIt) {
  const test::ScopedVariable own("PGHOST", "own");
  {
    const LoginEnvironment silent(LoginVariables("PGHOST=silent") + '\0');
    std::thread([login = login_environment::present()] {
      login_environment::share(login);
      EXPECT_STREQ(std::getenv("PGHOST"), "silent");
      GXS_has_login_variables();
    }).join();
    EXPECT_STREQ(std::getenv("PGHOST"), "own");
    std::thread([] { EXPECT_TRUE(log_in("other")); }).join();  // else it would wait for ever
    const LoginEnvironment next(LoginVariables("PGHOST=next") + '\0');
    EXPECT_STREQ(std::getenv("PGHOST"), "next");
  }
  EXPECT_STREQ(std::getenv("PGHOST"), "own");
}

}  // namespace
}  // namespace kob
