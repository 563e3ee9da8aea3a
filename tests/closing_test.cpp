// Windows that are closed while a thread still loads what they show: whatever the thread does at
// that moment, its calls end with a status. KOB_CLOSINGS says how often each way is tried, 30 times
// if it is not set.
#include <pthread.h>

#include <atomic>
#include <cstdlib>
#include <set>
#include <thread>

#include "kob/connection_pool.h"
#include "kob/layer_access.h"
#include "tests/support/store.h"

namespace {

class Closing : public kob::test::Store {
 protected:
  void SetUp() override {
    ASSERT_NO_FATAL_FAILURE(Store::SetUp());
    ASSERT_EQ(run("CREATE TABLE t (n integer)"), 0);
    ASSERT_EQ(run("INSERT INTO t VALUES (1), (2), (3)"), 0);
  }

  // Defines, executes, fetches and closes, until the connection is gone.
  static void load(GX_CONNECTION* handle, std::atomic<int>* calls) {
    const std::set<int32_t> expected{
        GXE_SUCCESS,        GXE_STREAM_FINISHED,  GXE_NETWORK_IO,         GXE_CONNECTION_BUSY,
        GXE_BAD_CONNECTION, GXE_STREAM_NOT_FOUND, GXE_STREAM_IN_PROGRESS, GXE_OUT_OF_SEQUENCE};
    GX_STREAM* stream = nullptr;
    int32_t status = GX_stream_create(handle, &stream);
    const auto goes_on = [&](int32_t told) {
      ++*calls;
      EXPECT_TRUE(expected.contains(told)) << told;
      status = told;
      return told != GXE_BAD_CONNECTION && told != GXE_STREAM_NOT_FOUND;
    };
    const char *columns[] = {"n"}, *tables[] = {"t"};
    const GX_SQL_CONSTRUCT_A construct{1, const_cast<char**>(tables), nullptr};
    while (goes_on(GX_stream_query(stream, 1, columns, &construct)) &&
           goes_on(GX_stream_execute(stream))) {
      while (goes_on(GX_stream_fetch(stream)) && !status) {
      }
      if (!goes_on(GX_stream_close(stream, 1))) break;
    }
  }

  // `close` is called while another thread loads.
  template <class Close>
  void try_often(Close close) {
    const char* set = std::getenv("KOB_CLOSINGS");
    for (int i = 0, end = set ? std::atoi(set) : 30; i < end && !HasFailure(); ++i) {
      GX_CONNECTION* handle = new_connection();
      ASSERT_NE(handle, nullptr);
      ASSERT_EQ(GX_connection_set_concurrency(handle, policy_), 0);
      std::atomic<int> calls = 0;
      std::thread loader([&] { load(handle, &calls); });
      while (calls < 1 + i % 7) std::this_thread::yield();
      close(handle);
      loader.join();
      GX_connection_free(handle);  // again, or what was parked
    }
    EXPECT_EQ(number("SELECT count(*) FROM t"), 3);
  }

  uint32_t policy_ = GX_UNPROTECTED_POLICY;
};

TEST_F(Closing, EndsTheCallsOfOthers) {
  try_often([](GX_CONNECTION* handle) { GX_connection_free(handle); });
}

TEST_F(Closing, IsForOneOfMany) {
  try_often([](GX_CONNECTION* handle) {
    std::thread other([=] { GX_connection_free(handle); });
    GX_connection_free(handle);
    other.join();
  });
}

// Such a call looks at the connection without asking the server.
TEST_F(Closing, EndsCallsThatAreRefused) {
  for (int i = 0; i < 300; ++i) {
    GX_CONNECTION* const handle = new_connection();
    std::atomic<bool> has_begun = false;
    std::thread other([&] {
      while (GX_layer_revoke_access(handle, "t", "shape", GX_SELECT_PRIVILEGE, nullptr) !=
             GXE_BAD_CONNECTION)
        has_begun = true;
    });
    while (!has_begun) std::this_thread::yield();
    GX_connection_free(handle);
    other.join();
  }
}

TEST_F(Closing, WaitsForNobodyWhoHoldsTheRows) {
  GX_CONNECTION* const other = new_connection();
  ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
  ASSERT_EQ(run("UPDATE t SET n = 4"), 0);
  std::thread waiter([=] { EXPECT_EQ(run(other, "UPDATE t SET n = 5"), GXE_NETWORK_IO); });
  std::this_thread::sleep_for(std::chrono::milliseconds(300));
  const auto start = std::chrono::steady_clock::now();
  GX_connection_free(other);
  // A session that doesn't end is left alone after 5.
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(4));
  waiter.join();
}

// It ends when it is back from the call in which it was cancelled.
TEST_F(Closing, IsDoneBeforeItsThreadEnds) {
  for (int i = 0; i < 20; ++i) {
    std::atomic<bool> has_begun = false;
    std::thread other([&] {
      for (;; pthread_testcancel()) {
        has_begun = true;
        GX_connection_free(new_connection());
      }
    });
    while (!has_begun) std::this_thread::yield();
    std::this_thread::sleep_for(std::chrono::microseconds(200 * i));
    pthread_cancel(other.native_handle());
    other.join();
  }
  EXPECT_EQ(number("SELECT count(*) FROM t"), 3);
}

// Nobody would hear that the connection is busy, and stays open for good.
TEST_F(Closing, WaitsWhereOthersAreTurnedAway) {
  policy_ = GX_TRYLOCK_POLICY;
  try_often([](GX_CONNECTION* handle) {
    GX_connection_free(handle);
    EXPECT_EQ(GX_connection_get_server_time(handle), GXE_BAD_CONNECTION);
  });
}

TEST_F(Closing, ComesBehindANewConnection) {
  try_often([](GX_CONNECTION* handle) {
    GX_ERROR_A error{};
    EXPECT_EQ(GX_connection_reconnect(handle, &error), 0) << error.err_msg1;
    GX_connection_free(handle);
  });
}

TEST_F(Closing, MayBeToPark) {
  if (kob::test::TestStore::is_sqlite()) GTEST_SKIP() << "nothing is parked";
  GX_connpool_enable(300, 100);
  try_often([](GX_CONNECTION* handle) {
    const int32_t status = GX_connection_release_to_pool(handle);
    // A call that was broken off leaves nothing that others could use.
    if (status) GX_connection_free(handle);
  });
  GX_connpool_disable();
}

TEST_F(Closing, IsLeftToWhoWantedToParkAStoreInAFile) {
  KOB_ONLY_SQLITE("others are parked");
  GX_connpool_enable(300, 100);
  EXPECT_EQ(GX_connection_release_to_pool(handle_), GXE_BAD_CONNECTION);
  GX_ERROR_A error{};
  EXPECT_EQ(GX_connection_get_ext_error(handle_, &error), 0);
  EXPECT_NE(std::string(error.err_msg2).find("GX_connection_free"), std::string::npos);
  EXPECT_EQ(number("SELECT count(*) FROM t"), 3);
  GX_connpool_disable();
}

}  // namespace
