/*
 * Codes computed pictures to JPEG 2000 and back and measures size and error. The helper code does
 * the whole round trip with fresh states, and the tests compare its results across qualities,
 * rates and component counts. The last test keeps one encoder and one decoder for several tiny
 * images, which shows that the states can be used again.
 */
#include "base/codec/jp2_stream.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <string>
#include <vector>

namespace {

constexpr int kSide = 128;

// Hills with grain on them, so that there is something to lose.
template <typename Sample>
std::vector<Sample> picture(int components) {
  std::vector<Sample> samples;
  // 1 for bytes and 256 for 16-bit samples. The sum it scales stays between 68 and 222, so neither
  // type overflows.
  const double unit = std::exp2(8 * (sizeof(Sample) - 1));
  for (int i = 0; i < kSide * kSide * components; ++i)
    samples.push_back(static_cast<Sample>(
        unit * (128 + 60 * std::sin(i / components % kSide * 0.1) + i * 7919 % 31 + i % 5)));
  return samples;
}

struct Coded {
  int32_t status;
  std::string bytes;
  double error = 0;  // per sample, as part of the range
};

// When encoding is refused or fails, the result has the status, an error of 0 and bytes of no
// meaning.
template <typename Sample>
Coded code(int quality, int components = 1) {
  JP2C_STATE encoder, decoder;
  JP2C_init(&encoder);
  JP2C_init(&decoder);
  JP2C_encode_begin(&encoder);
  JP2C_decode_begin(&decoder);
  const std::vector<Sample> samples = picture<Sample>(components);
  const auto raw = static_cast<uint32_t>(samples.size() * sizeof(Sample));
  Coded coded;
  coded.bytes.resize(2 * raw);
  uint32_t size = 2 * raw;
  // Pixel types are bits times 8, so one byte gives 64 and two give 128, both unsigned.
  coded.status = JP2C_encode(&encoder, coded.bytes.data(), &size, samples.data(), components, kSide,
                             kSide, sizeof(Sample) * 64, quality);
  if (coded.status) return coded;
  coded.bytes.resize(size);
  std::vector<Sample> got(samples.size());
  // Exactly the room of the picture, with nothing to spare.
  size = raw;
  EXPECT_EQ(JP2C_decode(&decoder, got.data(), &size, coded.bytes.data(), coded.bytes.size()), 0);
  EXPECT_EQ(size, raw);
  for (size_t i = 0; i < got.size(); ++i) coded.error += std::abs(double{1} * got[i] - samples[i]);
  coded.error /= static_cast<double>(got.size()) * std::exp2(8 * sizeof(Sample));
  return coded;
}

TEST(Jp2Stream, QualityIsHowGoodOrHowLarge) {
  for (const bool is_wide : {false, true}) {
    const auto run = [&](int quality) {
      return is_wide ? code<uint16_t>(quality) : code<uint8_t>(quality);
    };
    EXPECT_EQ(run(0).error, 0);
    Coded last = run(1);
    for (const int quality : {128, 160, 192, 255}) {
      const Coded next = run(quality);
      EXPECT_GT(next.bytes.size(), last.bytes.size()) << quality;
      EXPECT_LT(next.error, last.error) << quality;
      last = next;
    }
    // On average about half a step of 256 for bytes, or 131 steps of 65536.
    EXPECT_LT(last.error, 0.002);
    for (const int rate : {-500, -1000, -2000}) {
      // A rate of -1000 is one bit per pixel: 16384 pixels make 2048 bytes, give or take 307.
      const double budget = kSide * kSide * -rate / 8000.0;
      EXPECT_NEAR(static_cast<double>(run(rate).bytes.size()), budget, budget * 0.15);
    }
  }
  EXPECT_EQ(code<uint8_t>(256).status, JP2C_REFUSED);
  EXPECT_EQ(code<uint8_t>(-16001).status, JP2C_REFUSED);
}

TEST(Jp2Stream, ColoursComeAsFile) {
  EXPECT_EQ(code<uint8_t>(0).bytes.substr(0, 4), "\xff\x4f\xff\x51");
  const Coded colours = code<uint8_t>(0, 3);
  EXPECT_EQ(colours.error, 0);
  EXPECT_EQ(colours.bytes.substr(4, 4), "jP  ");
  const size_t colour_box = colours.bytes.find("colr");
  ASSERT_NE(colour_box, std::string::npos);
  // Method 1, two zero bytes, then colour space 16 in 32 bits. The length is given because the
  // zeros would end the string.
  EXPECT_EQ(colours.bytes.substr(colour_box + 4, 7), std::string("\1\0\0\0\0\0\x10", 7)) << "sRGB";
}

TEST(Jp2Stream, TilesMayBeSmall) {
  JP2C_STATE encoder, decoder;
  JP2C_encode_begin(&encoder);
  JP2C_decode_begin(&decoder);
  // The encoder limits its resolutions by the shorter side: one for 1 x 1 and 1 x 200, two for 2 x
  // 3, three for 31 x 5.
  for (const auto& [width, height] : {std::pair{1, 1}, {2, 3}, {31, 5}, {1, 200}}) {
    const std::string pixels(static_cast<size_t>(width * height), 'x');
    std::string packed(1000, '\0'), got(pixels.size(), '\0');
    uint32_t size = 1000, got_size = pixels.size();
    ASSERT_EQ(JP2C_encode(&encoder, packed.data(), &size, pixels.data(), 1, width, height, 64, 0),
              0);
    ASSERT_EQ(JP2C_decode(&decoder, got.data(), &got_size, packed.data(), size), 0);
    EXPECT_EQ(got, pixels);
  }
}

}  // namespace
