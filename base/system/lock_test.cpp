#include "base/system/lock.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <future>
#include <thread>

#include "base/system/environment.h"

namespace {

template <class Work>
void on_another_thread(Work&& work) {
  std::thread(work).join();
}

TEST(Lock, TellsWhoHoldsItAndWhetherTheOwnerEnded) {
  GXS_Mutex* mutex = nullptr;
  ASSERT_EQ(GXS_Mutex_Create(1, nullptr, &mutex), 0);
  EXPECT_EQ(GXS_Mutex_Lock(mutex), 0);
  EXPECT_EQ(GXS_Mutex_TryLock(mutex), 0);  // re-entrant
  on_another_thread([&] {
    EXPECT_EQ(GXS_Mutex_TryLock(mutex), GXS_MUTEX_BUSY);
    EXPECT_EQ(GXS_Mutex_UnLock(mutex), GXE_FAILED);
  });
  EXPECT_EQ(GXS_Mutex_UnLock(mutex), 0);
  EXPECT_EQ(GXS_Mutex_UnLock(mutex), 0);
  EXPECT_EQ(GXS_Mutex_UnLock(mutex), GXE_FAILED);
  on_another_thread([&] { EXPECT_EQ(GXS_Mutex_Lock(mutex), 0); });
  EXPECT_EQ(GXS_Mutex_Lock(mutex), GXS_MUTEX_ABANDONED);
  EXPECT_EQ(GXS_Mutex_UnLock(mutex), 0);
  EXPECT_EQ(GXS_Mutex_Destroy(mutex), 0);
}

TEST(Lock, AWaitingThreadTakesOverFromOneThatEnds) {
  kob::OwnedLock lock;
  std::promise<void> is_taken;
  std::thread owner([&] {
    lock.lock();
    is_taken.set_value();
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
  });
  is_taken.get_future().wait();
  EXPECT_EQ(lock.lock(), kob::OwnedLock::Taken::kAbandoned);
  owner.join();
}

TEST(Lock, PlainMutexCanOnlyBeWaitedFor) {
  GXS_Mutex* mutex = nullptr;
  ASSERT_EQ(GXS_Mutex_Create(0, nullptr, &mutex), 0);
  EXPECT_EQ(GXS_Mutex_TryLock(mutex), GXE_INVALID_PARAMETER);
  int counter = 0;
  auto count = [&] {
    for (int i = 0; i < 10000; ++i) {
      GXS_Mutex_Lock(mutex);
      ++counter;
      GXS_Mutex_UnLock(mutex);
    }
  };
  std::thread other(count);
  count();
  other.join();
  EXPECT_EQ(counter, 20000);
  GXS_Mutex_Destroy(mutex);
  EXPECT_EQ(GXS_Mutex_Lock(nullptr), GXE_NULL_POINTER);
}

TEST(Lock, ServesGlobalObjectsToTheEnd) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");  // a process with global objects of its own
  const auto end = [] {
    // Destroyed behind what the main thread keeps for itself.
    static const struct Last {
      ~Last() {
        if (GXS_Mutex_Lock(mutex) || !GXS_getenv("PATH")) _exit(1);
      }
      GXS_Mutex* mutex = nullptr;
    } last{[] {
      GXS_Mutex* made = nullptr;
      GXS_Mutex_Create(0, nullptr, &made);
      return made;
    }()};
    GXS_Mutex_Lock(last.mutex);
    GXS_getenv("PATH");
    std::exit(0);
  };
  EXPECT_EXIT(end(), testing::ExitedWithCode(0), "");
}

TEST(Lock, ThreadLockBelongsToItsCreator) {
  GXS_ThreadLock* lock = nullptr;
  on_another_thread([&] {
    ASSERT_EQ(GXS_ThreadLock_Create(&lock), 0);
    EXPECT_EQ(GXS_ThreadLock_Probe(lock), 0);
    on_another_thread([&] { EXPECT_EQ(GXS_ThreadLock_Probe(lock), 1); });
  });
  EXPECT_EQ(GXS_ThreadLock_Probe(lock), -1);
  EXPECT_EQ(GXS_ThreadLock_Destroy(lock), 0);
}

}  // namespace
