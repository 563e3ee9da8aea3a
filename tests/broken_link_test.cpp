// A link between client and server that breaks at any of its messages, in any way: each call ends
// soon and with a status, the process goes on, and the store has what was committed. KOB_BREAKS
// says how many sessions are broken, some 40 if it is not set; with 0 each message in each way.
#include <gtest/gtest.h>

#include <atomic>
#include <filesystem>
#include <memory>
#include <thread>

#include "tests/support/long_session.h"
#include "tests/support/stand_ins.h"
#include "tests/support/temp_folder.h"
#include "tests/support/test_connection_info.h"

namespace {

using kob::test::LongSession;

// Gives how many messages there were.
int run_session(const kob::test::TempFolder& folder, const char* harm, int message) {
  const std::string name = std::string(harm) + "-" + std::to_string(message);
  SCOPED_TRACE(name);
  const std::string path = folder.write(name + "/city.db", "");
  const auto session = std::make_unique<LongSession>();
  session->run("kob:altibase:", path.c_str());
  session->check_store(path.c_str());
  const int messages = std::atoi(folder.read(name + "/posts").c_str());
  if (!message) EXPECT_EQ(session->failures(), "");
  std::filesystem::remove_all(folder.file(name));
  return messages;
}

TEST(Sessions, OutliveALinkThatBreaks) {
  const kob::test::NoDefaults no_defaults;
  const kob::test::ScopedVariable home("DUZEDAR", kob::test::stand_in_home().c_str());
  const kob::test::TempFolder folder;
  GX_instance_set_failed_connection_cache_timeout(0);  // or the next session finds it down, too
  const int messages = run_session(folder, "none", 0);
  ASSERT_GT(messages, 100);
  ASSERT_FALSE(HasFailure());

  // Each message in each way, or a selection that has all ways in turn.
  constexpr const char* kHarms[] = {"cut", "long", "closed", "lost"};
  const char* set = getenv("KOB_BREAKS");
  const int all = 4 * messages, wanted = set ? std::atoi(set) : 41;
  const int step = wanted ? std::max(all / wanted, 1) | 1 : 1;
  std::atomic<int> next = 0;
  std::vector<std::jthread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([&] {
      for (int place; (place = next.fetch_add(step)) < all && !HasFailure();)
        run_session(folder, kHarms[place % 4], 1 + place / 4);
    });
  }
}

// The library lies in the second home where it is sought, which is no reason for what it says.
TEST(Sessions, ThatAreRefusedTellWhatTheServerSays) {
  const kob::test::ScopedVariable home("DUZEDAR", kob::test::stand_in_home().c_str());
  const kob::test::TempFolder folder;
  const std::string path = folder.write("none-0/city.db", "This is no database, and long enough.");
  GX_ERROR_A error{};
  GX_CONNECTION* handle = nullptr;
  const int32_t status = GX_connection_create(nullptr, ("kob:altibase:" + path).c_str(), nullptr,
                                              nullptr, nullptr, &error, &handle);
  EXPECT_NE(status, GXE_SUCCESS);
  EXPECT_NE(status, GXE_DBMS_CLIENT_NOT_LOADED);
  EXPECT_EQ(std::string(error.err_msg2).find("does not exist"), std::string::npos)
      << error.err_msg2;
  GX_connection_free(handle);
}

}  // namespace
