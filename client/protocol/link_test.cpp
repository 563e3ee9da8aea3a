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

// Posts of every length, also where they meet the end of the ring, while both sides hurry and rest.
TEST(Slot, KeepsTheOrderOfManyPosts) {
  Slot slot;
  constexpr uint32_t kPosts = 30'000;
  const auto size_of = [](uint32_t i) {
    return i % 97 == 0 ? 50'000 + i % 11 : 1 + i * 31 % 20'000;
  };
  std::thread writer([&] {
    for (uint32_t i = 0; i < kPosts; ++i) {
      const std::string bytes(size_of(i), static_cast<char>(i));
      ASSERT_TRUE(slot.post(bytes.data(), bytes.size()));
      if (i % 5000 == 0) std::this_thread::sleep_for(std::chrono::milliseconds(3));
    }
  });
  for (uint32_t i = 0; i < kPosts; ++i) {
    std::string bytes(size_of(i), '\0');
    ASSERT_TRUE(slot.take(bytes.data(), bytes.size()));
    ASSERT_EQ(bytes, std::string(size_of(i), static_cast<char>(i))) << i;
    if (i % 7000 == 0) std::this_thread::sleep_for(std::chrono::milliseconds(3));
  }
  EXPECT_FALSE(slot.has_data());
  writer.join();
}

// The last answer of a server that ends reaches its client; what the client gives up is gone.
TEST(Slot, WhatWasPostedBeforeTheEndIsHeard) {
  Slot slot;
  EXPECT_TRUE(slot.post("abc", 3));
  EXPECT_TRUE(slot.post("def", 3));
  slot.close();
  EXPECT_FALSE(slot.post("ghi", 3));
  char bytes[4] = {};
  EXPECT_TRUE(slot.take(bytes, 3));
  EXPECT_STREQ(bytes, "abc");
  slot.abandon();
  EXPECT_FALSE(slot.take(bytes, 3));
}

TEST(Slot, ClosingWakesWhoeverWaits) {
  using namespace std::chrono_literals;
  const std::string lent(100'000, 'a');
  for (auto pause : {0ms, 20ms}) {  // spinning, and asleep
    Slot slot;
    std::thread writer([&] { EXPECT_FALSE(slot.post(lent.data(), lent.size())); });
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
