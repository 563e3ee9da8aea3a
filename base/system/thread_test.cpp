#include "base/system/thread.h"

#include <gtest/gtest.h>

#include <atomic>
#include <ctime>

namespace {

// One place that a producer fills and a consumer empties.
class Slot : public BufferAccessThreaded {
 public:
  void put(int value) {
    mutex.lock();
    waitToAddData();
    value_ = value;
    conditions[3].signal();
    mutex.unlock();
  }
  int take() {
    mutex.lock();
    waitToRemoveData();
    const int value = value_;
    value_ = 0;
    conditions[1].signal();
    mutex.unlock();
    return value;
  }
  void waitToAddData() override {
    while (value_ != 0) conditions[1].wait(mutex);
  }
  void waitToRemoveData() override {
    while (value_ == 0) conditions[3].wait(mutex);
  }

 private:
  int value_ = 0;
};

TEST(Thread, ProducerAndConsumerKeepStep) {
  Slot slot;
  SystemThread producer;
  producer.create(
      [](void* s) -> void* {
        for (int i = 1; i <= 1000; ++i) static_cast<Slot*>(s)->put(i);
        return nullptr;
      },
      &slot);
  for (int i = 1; i <= 1000; ++i) ASSERT_EQ(slot.take(), i);
  producer.join();
}

TEST(Thread, NeedNotBeJoined) {
  static std::atomic<int> runs{0};
  const auto run = [](void*) -> void* {
    ++runs;
    return nullptr;
  };
  {
    SystemThread thread;
    thread.create(run, nullptr);
    thread.create(run, nullptr);
  }
  while (runs < 2) std::this_thread::yield();
}

TEST(Thread, ElapsedTimeIsReadable) {
  const struct {
    int64_t seconds;
    const char* text;
  } cases[] = {{0, "00:00:00"},
               {86399, "23:59:59"},
               {86400, "1 day(s), 00:00:00"},
               {90061, "1 day(s), 01:01:01"}};
  for (const auto& c : cases) {
    Utility::ElapsedTime time{std::time(nullptr) - c.seconds, 0, ""};
    const int32_t length = Utility::getElapsedTimeString(&time);
    EXPECT_EQ(length, static_cast<int32_t>(strlen(time.text)));
    if (time.elapsed == c.seconds) EXPECT_STREQ(time.text, c.text);
  }
  EXPECT_EQ(strlen(Utility::getTimeString()), 24u);
}

}  // namespace
