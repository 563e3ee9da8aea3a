#include "base/protocol/link.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <iterator>
#include <memory>
#include <string>
#include <thread>
#include <utility>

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

// Short posts, which the reader copies while the writer may write the next ones over them, alone
// and several at once.
TEST(Slot, KeepsShortPostsWhole) {
  Slot slot;
  constexpr uint32_t kPosts = 500'000;
  const auto size_of = [](uint32_t i) { return 4 * (1 + i * 7 % 10); };
  std::thread writer([&] {
    uint32_t words[10];
    for (uint32_t i = 0; i < kPosts; ++i) {
      if (i % 8 == 0) ASSERT_TRUE(slot.hold());
      std::fill(std::begin(words), std::end(words), i);
      ASSERT_TRUE(slot.post(words, size_of(i)));
      if (i % 8 == i / 8 % 4) ASSERT_TRUE(slot.publish());
    }
    slot.publish();
  });
  for (uint32_t i = 0; i < kPosts; ++i) {
    uint32_t words[10];
    std::fill(std::begin(words), std::end(words), i);
    ASSERT_TRUE(slot.take(words, size_of(i)));
    for (const uint32_t word : words) ASSERT_EQ(word, i);
  }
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

// A request that can't be written to its end must leave no trace, wherever the ring is.
TEST(Slot, TakesBackWhatIsHeld) {
  Slot slot;
  const std::string filler(1000, 'f');
  std::string bytes(filler.size(), '\0');
  for (int round = 0; round < 400; ++round) {  // three times round the ring
    ASSERT_TRUE(slot.hold());
    EXPECT_TRUE(slot.post("lost", 4));
    EXPECT_TRUE(slot.post(filler.data(), round));
    EXPECT_FALSE(slot.has_data());
    EXPECT_TRUE(slot.take_back());
    ASSERT_TRUE(slot.hold());
    EXPECT_TRUE(slot.post("kept", 4));
    EXPECT_TRUE(slot.post(filler.data(), filler.size()));
    EXPECT_FALSE(slot.has_data());
    EXPECT_TRUE(slot.publish());
    ASSERT_TRUE(slot.take(bytes.data(), 4));
    EXPECT_EQ(bytes.substr(0, 4), "kept");
    ASSERT_TRUE(slot.take(bytes.data(), filler.size()));
    EXPECT_EQ(bytes, filler);
  }
  EXPECT_FALSE(slot.has_data());
}

// What the reader has seen can't be taken back: a post that is lent, or more than the ring holds.
TEST(Slot, ShowsWhatCannotWait) {
  for (const auto& [posts, size] : {std::pair{1, 100'000}, std::pair{20, 30'000}}) {
    Slot slot;
    std::thread reader([&, posts = posts, size = size] {
      std::string bytes(size, '\0');
      for (int i = 0; i < posts - 1 + (posts == 1); ++i)
        if (!slot.take(bytes.data(), size)) return;
    });
    const std::string bytes(size, 'a');
    EXPECT_TRUE(slot.hold());
    for (int i = 0; i < posts; ++i) EXPECT_TRUE(slot.post(bytes.data(), size));
    EXPECT_FALSE(slot.take_back());
    slot.close();
    reader.join();
  }
}

// Each side reads while the other one reads, too, or writes more than anybody takes. The pauses let
// either side fall asleep first.
TEST(Slot, EndsWhenBothSidesWait) {
  using namespace std::chrono_literals;
  const std::string lent(100'000, 'a');
  for (const auto& [mine, yours] :
       {std::pair{0ms, 0ms}, std::pair{0ms, 20ms}, std::pair{20ms, 0ms}}) {
    for (bool writes : {false, true}) {
      Slot there, back;
      Slot::join(there, back);
      std::thread other([&, pause = yours] {
        std::this_thread::sleep_for(pause);
        char byte;
        EXPECT_FALSE(writes ? back.post(lent.data(), lent.size()) : there.take(&byte, 1));
      });
      std::this_thread::sleep_for(mine);
      char byte;
      EXPECT_FALSE(writes ? there.post(lent.data(), lent.size()) : back.take(&byte, 1));
      other.join();
      EXPECT_TRUE(there.is_closed() && back.is_closed());
    }
  }
}

// Two sides that take turns are never taken for two that wait for each other.
TEST(Slot, GoesOnWhileTheSidesTakeTurns) {
  Slot there, back;
  Slot::join(there, back);
  constexpr int kTurns = 20'000;
  const std::string lent(40'000, 'a');
  const auto rest = [](int i) {
    if (i % 1000 == 0) std::this_thread::sleep_for(std::chrono::milliseconds(1));
  };
  std::thread server([&] {
    std::string bytes(lent.size(), '\0');
    for (int i = 0; i < kTurns; ++i) {
      ASSERT_TRUE(there.take(bytes.data(), i % 3 ? 4 : bytes.size())) << i;
      rest(i);
      ASSERT_TRUE(back.post(lent.data(), i % 5 ? 4 : lent.size())) << i;
    }
  });
  std::string bytes(lent.size(), '\0');
  for (int i = 0; i < kTurns; ++i) {
    ASSERT_TRUE(there.post(lent.data(), i % 3 ? 4 : lent.size())) << i;
    ASSERT_TRUE(back.take(bytes.data(), i % 5 ? 4 : bytes.size())) << i;
    rest(i + 500);
  }
  server.join();
}

// The writer's bytes may go as soon as its post returns, so a copy that is under way holds it.
TEST(Slot, ClosingWaitsForACopy) {
  for (int round = 0; round < 300; ++round) {
    Slot slot;
    std::atomic<bool> is_over = false;
    std::thread writer([&] {
      const auto bytes = std::make_unique<std::string>(100'000, 'a');
      slot.post(bytes->data(), bytes->size());
    });
    std::thread reader([&] {
      std::string bytes(100'000, 'b');
      if (slot.take(bytes.data(), bytes.size())) {
        EXPECT_EQ(bytes.find_first_not_of('a'), std::string::npos);
      }
      is_over = true;
    });
    // On a busy machine each of these takes milliseconds.
    for (int i = 0; i < 10 * round && !slot.has_data() && !is_over; ++i) std::this_thread::yield();
    slot.close();
    writer.join();
    reader.join();
  }
}

}  // namespace
}  // namespace kob
