#include "base/system/random.h"

#include <gtest/gtest.h>

#include <random>

namespace {

TEST(Random, GivesTheSeriesOfTheMersenneTwister) {
  GXS_GenRandom_State state;
  state.next = GXS_RANDOM_UNSEEDED;
  EXPECT_EQ(GXS_GenRandom(&state), 2867219139u);

  // From the same state the standard library's generator must draw the same numbers.
  std::mt19937 standard(5489);
  std::stringstream text;
  text << standard;
  uint32_t words[624];
  for (uint32_t& word : words) text >> word;
  GXS_GenRandom_SetState(words, &state);
  for (int i = 0; i < 2000; ++i) ASSERT_EQ(GXS_GenRandom(&state), standard());
}

TEST(Bitmap, ScansAcrossWordsAndStopsAtTheLastBit) {
  GXS_Bitmap* set = GXS_Bitmap_Create(33, 0);
  EXPECT_EQ(GXS_Bitmap_Set(set, 32, 1), 0);
  EXPECT_EQ(GXS_Bitmap_Set(set, 33, 1), -1);
  EXPECT_EQ(GXS_Bitmap_Scan(set, 0, 1), 32);
  EXPECT_EQ(GXS_Bitmap_Scan(set, 32, 0), -1);
  EXPECT_NE(GXS_Bitmap_Test(set, 32, nullptr), 0u);
  EXPECT_EQ(GXS_Bitmap_Test(set, -1, nullptr), 0u);
  GXS_Bitmap_Destroy(set);
  EXPECT_EQ(GXS_Bitmap_Create(0, 0), nullptr);
}

TEST(Bitmap, NewBitsGetTheirValueWhateverWasThere) {
  GXS_Bitmap* set = GXS_Bitmap_Create(40, 1);
  EXPECT_EQ(GXS_Bitmap_ReSize(set, 5, 0), 0);
  EXPECT_EQ(GXS_Bitmap_Scan(set, 0, 0), -1);
  EXPECT_EQ(GXS_Bitmap_ReSize(set, 40, 0), 0);
  EXPECT_EQ(GXS_Bitmap_Scan(set, 0, 0), 5);
  EXPECT_EQ(GXS_Bitmap_Scan(set, 5, 1), -1);
  EXPECT_EQ(GXS_Bitmap_ReSize(set, -1, 0), GXE_INVALID_PARAMETER);
  EXPECT_EQ(GXS_Bitmap_ReSize(set, 0, 0), 0);
}

}  // namespace
