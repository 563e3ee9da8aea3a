#include "client/protocol/link.h"

#include <gtest/gtest.h>

#include <chrono>
#include <memory>
#include <string>
#include <thread>

namespace kob {
namespace {

// One post may be taken in pieces; a read beyond it drops it and lets the writer go on.
TEST(Slot, TakesWithinOnePost) {
  Slot slot;
  std::thread writer([&] {
    EXPECT_TRUE(slot.post("abcdef", 6));
    EXPECT_TRUE(slot.post("xy", 2));
    EXPECT_TRUE(slot.post("end", 3));
  });
  char bytes[8] = {};
  EXPECT_TRUE(slot.take(bytes, 4));
  EXPECT_TRUE(slot.take(bytes + 4, 2));
  EXPECT_EQ(std::string(bytes), "abcdef");
  EXPECT_FALSE(slot.take(bytes, 3));
  EXPECT_TRUE(slot.take(bytes, 3));
  EXPECT_EQ(std::string(bytes, 3), "end");
  writer.join();
}

TEST(Slot, ClosingWakesWhoeverWaits) {
  using namespace std::chrono_literals;
  for (auto pause : {0ms, 20ms}) {  // spinning, and asleep
    Slot slot;
    std::thread writer([&] { EXPECT_FALSE(slot.post("abc", 3)); });
    Slot other;
    std::thread reader([&] {
      char byte;
      EXPECT_FALSE(other.take(&byte, 1));
    });
    std::this_thread::sleep_for(pause);
    slot.close();
    other.close();
    writer.join();
    reader.join();
    EXPECT_FALSE(slot.post("abc", 3));
  }
}

// The writer's bytes may go as soon as its post returns, so a copy that is under way holds it.
TEST(Slot, ClosingWaitsForACopy) {
  for (int round = 0; round < 300; ++round) {
    Slot slot;
    std::thread writer([&] {
      const auto bytes = std::make_unique<std::string>(100'000, 'a');
      slot.post(bytes->data(), bytes->size());
    });
    std::thread reader([&] {
      std::string bytes(100'000, 'b');
      if (slot.take(bytes.data(), bytes.size())) {
        EXPECT_EQ(bytes.find_first_not_of('a'), std::string::npos);
      }
    });
    for (int i = 0; i < 10 * round && !slot.has_data(); ++i) std::this_thread::yield();
    slot.close();
    writer.join();
    reader.join();
  }
}

}  // namespace
}  // namespace kob
