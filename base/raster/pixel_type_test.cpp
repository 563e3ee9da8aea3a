/*
 * Checks single pixels, type codes and runs of pixels against answers found in a simpler way.
 * Values are written and read back, with the bits around them compared; runs are held against a
 * copy made bit by bit, and mixed bands against places found by index arithmetic. For single
 * pixels and runs the buffers get a known pattern first, so that a write outside its place shows.
 */
#include "base/raster/pixel_type.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <random>

#include "base/raster/bits.h"

using namespace kob::raster;

TEST(PixelType, RoundsAndKeepsToTheTypesRange) {
  const double nan = std::nan("");
  const struct {
    int32_t type;
    double written, read;
  } cases[] = {
      {PixelType::bit1, 0.4, 0},          {PixelType::bit1, 0.5, 1},
      {PixelType::bit1, 256, 1},          {PixelType::bit1, -1, 0},
      {PixelType::bit4, 15.7, 15},        {PixelType::bit4, -3, 0},
      {PixelType::uint8, 300, 255},       {PixelType::uint8, -0.2, 0},
      {PixelType::uint8, 254.5, 255},     {PixelType::uint8, nan, 0},
      {PixelType::int8, -128.6, -128},    {PixelType::int8, -1.5, -2},
      {PixelType::int8, 1e9, 127},        {PixelType::uint16, 1e9, 65535},
      {PixelType::int16, -1e9, -32768},   {PixelType::uint32, 1e12, 4294967295},
      {PixelType::int32, -1e12, -0x1p31}, {PixelType::int32, 1e12, 2147483647},
      {PixelType::real32, 1.5, 1.5},      {PixelType::real64, 0.1, 0.1},
  };
  for (const auto& c : cases) {
    // One even and one odd index, as pixels of 4 bits use a different half of the byte for each.
    for (int32_t index : {4, 5}) {
      char data[128], before[128];
      memset(data, 0x5A, sizeof data);
      memcpy(before, data, sizeof data);
      const PixelType type(c.type);
      type.getWritePixelFunc()(data, index, c.written);
      // No case expects -1, so a reader that leaves the value alone fails.
      double read = -1;
      type.getReadPixelFunc()(data, index, &read);
      EXPECT_EQ(read, c.read) << type.getName() << " " << c.written;
      const int32_t bits = bits_per_pixel(c.type);
      for (int32_t i = 0; i < 1024; ++i) {
        if (i / bits != index) {
          EXPECT_EQ(get_bit(data, i), get_bit(before, i)) << type.getName();
        }
      }
    }
  }
}

TEST(PixelType, KnowsItsCodes) {
  for (int32_t code : {8, 32, 64, 65, 128, 129, 256, 257, 258, 512})
    EXPECT_TRUE(PixelType::verify(code)) << code;
  // Some are near misses: 66 would be 8 bits with the mark of a float, 259 has both marks.
  for (int32_t code : {0, 16, 66, 130, 259, 514}) {
    EXPECT_FALSE(PixelType::verify(code)) << code;
    EXPECT_EQ(PixelType(code).getReadPixelFunc(), nullptr);
    EXPECT_STREQ(PixelType(code).getName(), "unknown");
  }
}

TEST(PixelUtil, CopiesRunsOfBitsFromAnywhereToAnywhere) {
  std::mt19937 random(1);
  unsigned char source[16], target[16], expected[16];
  for (unsigned char& byte : source) byte = static_cast<unsigned char>(random());
  for (int32_t bits : {1, 4}) {
    // Starts from 0 to 9 pass every position within a byte. The furthest run ends at bit (9 + 22)
    // * 4 = 124 of 128.
    for (int32_t from = 0; from < 10; ++from) {
      for (int32_t to = 0; to < 10; ++to) {
        for (int32_t count : {0, 1, 2, 7, 8, 20, 22}) {
          memset(target, 0x33, sizeof target);
          memset(expected, 0x33, sizeof expected);
          for (int32_t i = 0; i < count * bits; ++i)
            set_bit(expected, to * bits + i, get_bit(source, from * bits + i));
          PixelUtil::copyPixels(target, to, source, from, count, bits);
          ASSERT_EQ(memcmp(target, expected, sizeof target), 0)
              << from << " " << to << " " << count;
        }
      }
    }
  }
  memset(target, 0x33, sizeof target);
  PixelUtil::copyPixels(target, 0, source, 0, 4, 12);
  EXPECT_EQ(target[0], 0x33);
}

namespace {

// Derives from PixelUtil to reach its protected strides and routines.
struct Splitter : PixelUtil {
  void split(int32_t bits, int32_t count, char* target, const char* source, int32_t pixels) {
    band_stride = 40;
    pixel_stride = bits / 8 * count;
    initCopyPixels(bits, count);
    copyRun(target, 1, source, 2, pixels);
  }
};

}  // namespace

TEST(PixelUtil, TakesMixedBandsApart) {
  char source[256];
  for (int i = 0; i < 256; ++i) source[i] = static_cast<char>(i);
  for (int32_t size : {1, 2, 4, 8}) {
    // With 3 samples of 1 byte the routine for a fixed number runs, otherwise the general one.
    for (int32_t samples : {2, 3, 4}) {
      char target[200] = {};
      Splitter().split(8 * size, samples, target, source, 3);
      // For size 2, 3 samples and k = 1, the first sample lies at byte (2 * 3 + 1) * 2 = 14 and
      // must arrive at 40 + 2 = 42.
      for (int32_t k = 0; k < samples; ++k)
        for (int32_t i = 0; i < 3; ++i)
          EXPECT_EQ(memcmp(target + 40 * k + (1 + i) * size,
                           source + ((2 + i) * samples + k) * size, size),
                    0)
              << size << " " << samples;
    }
  }
}
