/*
 * Sends made-up tiles of 64 x 64 pixels through RasterCodec and looks at what comes back, at the
 * stored bytes and at the codes thrown. The encode and decode helpers give the codec buffers of a
 * fixed room and cut the result to the size it reports; code_of turns a throw into a number. Most
 * tests use one codec for many kinds of tile in turn, so they also show that its states can be
 * used again.
 */
#include "base/codec/raster_codec.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <random>
#include <string>
#include <vector>

#include "base/codec/pixel_word.h"

namespace {

constexpr int kSide = 64, kCount = kSide * kSide, kBitmap = kCount / 8;
// Bits times 8, plus 1 for signed integers: 257 is 32 * 8 + 1. kReal64 is 64 * 8 without a flag,
// as the codec goes only by the 8 bytes.
constexpr int kUint8 = 64, kInt8 = 65, kUint16 = 128, kInt16 = 129, kInt32 = 257, kReal64 = 512;
constexpr int kRgb = 1;

// word(kUint16, 3) is 128 << 16 | 3 << 10 = 8391680. The lowest 8 bits stay 0.
int word(int type, int compression, int conversion = 0) {
  return type << 16 | compression << 10 | conversion << 8;
}

int data_size(int pixel_word) {
  return (kob::PixelWord(pixel_word).bits_per_pixel() * kCount + 7) / 8;
}

// Something like a picture: hills in each sample, the upper bytes of wider ones included.
std::string picture(int pixel_word, bool with_bitmap) {
  // Types of 1 and 4 bits have 0 bytes per sample. Their tiles are filled a byte at a time, which
  // for 1 bit makes 512 samples, 8 across.
  const int bytes = std::max(1, kob::PixelWord(pixel_word).bytes_per_sample());
  const int samples = data_size(pixel_word) / bytes, across = kSide * samples / kCount;
  std::string tile;
  for (int i = 0; i < samples; ++i) {
    // The hills reach 120 to either side of the middle, which is 128, or 0 for signed types. So a
    // byte stays within 8 to 248 or -120 to 120.
    const double hill = (kob::PixelWord(pixel_word).type() & 3 ? 0 : 128) +
                        60 * std::sin(i % across * 0.02) + 60 * std::cos(i / across * 0.1);
    // With 8 bytes the hill is multiplied by 2 to the 56th and may pass the range of int64_t,
    // where the cast would be undefined. The upper bound is the largest double below 2 to the
    // 63rd.
    const auto value = static_cast<int64_t>(
        std::clamp(hill * std::exp2(8 * (bytes - 1)), -0x1p63, 0x1.fffffffffffffp62));
    tile.append(reinterpret_cast<const char*>(&value), static_cast<size_t>(bytes));
  }
  // Every third byte is its own index, the others are full, so there are valid and invalid pixels
  // all over the tile.
  if (with_bitmap)
    for (int i = 0; i < kBitmap; ++i) tile += static_cast<char>(i % 3 ? 255 : i);
  return tile;
}

// 0 means that nothing was thrown. Exceptions other than an int go on to the test framework.
int code_of(auto call) {
  try {
    call();
  } catch (int code) {
    return code;
  }
  return 0;
}

std::string encode(RasterCodec& codec, const std::string& tile, int pixel_word, int quality = 0) {
  int size = static_cast<int>(tile.size());
  // This is less than encodedRoom() would give for an image, but enough for pictures this smooth.
  const int room = RasterCodec::safeZipBufSize(size);
  std::string stored(static_cast<size_t>(room), '?'), scratch = stored;
  codec.encode(stored.data(), tile.data(), size, kCount, data_size(pixel_word), pixel_word, kSide,
               kSide, quality, scratch.data(), room);
  return stored.substr(0, static_cast<size_t>(size));
}

std::string decode(RasterCodec& codec, const std::string& stored, int pixel_word) {
  const std::vector<char> from(stored.begin(), stored.end());  // so that a byte too far is noticed
  int size = static_cast<int>(stored.size());
  const int room = data_size(pixel_word) + kBitmap;
  std::string tile(static_cast<size_t>(room), '?'), scratch = tile;
  // The two zeros let the codec work out both sizes from the word, and the buffers have exactly
  // the room of pixels and bitmap.
  codec.decode(tile.data(), from.data(), size, kCount, 0, 0, pixel_word, scratch.data(), room);
  return tile.substr(0, static_cast<size_t>(size));
}

double mean_error(const std::string& a, const std::string& b, int pixel_word) {
  double sum = 0;
  // Only the pixels are compared, byte by byte. The bitmap has to match exactly and is checked
  // apart.
  for (size_t i = 0; i < static_cast<size_t>(data_size(pixel_word)); ++i)
    sum += std::abs(static_cast<uint8_t>(a[i]) - static_cast<uint8_t>(b[i]));
  return sum / data_size(pixel_word);
}

TEST(RasterCodec, GivesTilesBack) {
  struct Case {
    int kind, type, conversion;
    double error = 0;  // that it may have on average
    bool keeps_bitmap = true;
  };
  // An error of 0 asks for the very same bytes, JPEG 2000 included. Only the JPEG kinds may be
  // off, and kinds 4 and 6 lose the bitmap.
  const Case cases[] = {
      {0, kUint8, 0},
      {0, kUint16, 0},
      {0, kInt32, 0},
      {0, kReal64, 0},
      {0, 8, 0},
      {0, 32, 0},
      {0, kUint8, kRgb},
      {1, kUint8, 0},
      {1, kInt16, 0},
      {1, kReal64, 0},
      {1, 8, 0},
      {1, kUint8, kRgb},
      {3, kUint8, 0},
      {3, kInt8, 0},
      {3, kUint16, 0},
      {3, kInt16, 0},
      {3, kInt8, kRgb},
      {3, kUint8, kRgb},
      {4, kInt32, 0, 0, false},
      {2, kUint8, 0, 2},
      {2, kUint8, kRgb, 4},
      {6, kUint8, kRgb, 4, false},
  };
  RasterCodec codec;
  for (const Case& c : cases)
    for (const bool with_bitmap : {true, false}) {
      SCOPED_TRACE("kind " + std::to_string(c.kind) + " type " + std::to_string(c.type) +
                   " conversion " + std::to_string(c.conversion) + (with_bitmap ? " bitmap" : ""));
      const int pixels = word(c.type, c.kind, c.conversion);
      const std::string tile = picture(pixels, with_bitmap);
      const std::string got = decode(codec, encode(codec, tile, pixels), pixels);
      const size_t size = c.keeps_bitmap ? tile.size() : static_cast<size_t>(data_size(pixels));
      // This has to end the test on a wrong size, since substr below throws when it starts past
      // the end.
      ASSERT_EQ(got.size(), size);
      EXPECT_LE(mean_error(got, tile, pixels), c.error);
      EXPECT_EQ(got.substr(static_cast<size_t>(data_size(pixels))),
                tile.substr(static_cast<size_t>(data_size(pixels)),
                            size - static_cast<size_t>(data_size(pixels))));
    }
}

// Most images end within their last tiles.
TEST(RasterCodec, KeepsTheColoursOfAnEdge) {
  // Neither side is a multiple of 8, so the edge runs through the middle of JPEG's blocks, where
  // black and colour would be mixed.
  constexpr int kWidth = 21, kHeight = 13;
  const int pixels = word(kUint8, 2, kRgb), components = data_size(pixels) / kCount;
  std::string tile(static_cast<size_t>(data_size(pixels) + kBitmap), '\0');
  const auto for_each_valid = [&](auto&& see) {
    for (int y = 0; y < kHeight; ++y)
      for (int x = 0; x < kWidth; ++x) see(static_cast<size_t>(y * kSide + x));
  };
  for_each_valid([&](size_t i) {
    tile[static_cast<size_t>(data_size(pixels)) + i / 8] |= static_cast<char>(0x80 >> i % 8);
    // All other pixels stay 0, black and invalid. Without the widening in encode they would pull
    // down the values next to the edge.
    std::fill_n(&tile[i * static_cast<size_t>(components)], components, '\xC8');
  });
  RasterCodec codec;
  const std::string got = decode(codec, encode(codec, tile, pixels), pixels);
  for_each_valid([&](size_t i) {
    ASSERT_NEAR(static_cast<uint8_t>(got[i * static_cast<size_t>(components)]), 0xC8, 3) << i;
  });
}

// What others have stored must stay readable, and the other way round.
TEST(RasterCodec, StoresTheFormsThatOthersRead) {
  RasterCodec codec;
  const std::string plain = encode(codec, picture(word(kUint16, 0), true), word(kUint16, 0));
  const std::string host = picture(word(kUint16, 0), true);
  // The first number has its two bytes the other way round from the host's.
  EXPECT_EQ(plain.substr(0, 2), (std::string{host[1], host[0]}));

  const auto first = [&](int kind, bool with_bitmap) {
    const std::string stored =
        encode(codec, picture(word(kUint8, kind), with_bitmap), word(kUint8, kind));
    return static_cast<int>(static_cast<uint8_t>(stored[0]));
  };
  EXPECT_EQ(first(2, false), 1);
  EXPECT_EQ(first(2, true), 254);
  EXPECT_EQ(first(3, false), 0);
  EXPECT_EQ(first(3, true), 255);
  EXPECT_EQ(first(7, false), 0);
  EXPECT_EQ(first(7, true), 255);

  // These two bytes open a table of Huffman codes. They can't turn up by chance in the coded
  // pixels, where a byte of 0xff is followed by a 0 or a restart marker.
  const std::string tables = "\xff\xc4", picture8 = picture(word(kUint8, 2), false);
  EXPECT_EQ(encode(codec, picture8, word(kUint8, 2)).find(tables), std::string::npos);
  EXPECT_NE(encode(codec, picture8, word(kUint8, 6)).find(tables), std::string::npos);
  // A tile for an old server can be read like the others.
  const std::string old = encode(codec, picture8, word(kUint8, 7));
  EXPECT_NE(old.find(tables), std::string::npos);
  // The stored tile differs, but under kJpeg's word it gives the same pixels as one without
  // tables.
  EXPECT_EQ(decode(codec, old, word(kUint8, 2)),
            decode(codec, encode(codec, picture8, word(kUint8, 2)), word(kUint8, 2)));

  const std::string with_bitmap = encode(codec, picture(word(kUint8, 3), true), word(kUint8, 3));
  const std::string without = encode(codec, picture(word(kUint8, 3), false), word(kUint8, 3));
  uint32_t length = 0;
  std::memcpy(&length, with_bitmap.data() + 1, 4);
  // The short frame is one byte and the image, so it is one longer than the length in the long
  // frame. The image itself is the same in both, from byte 5 in one and byte 1 in the other.
  EXPECT_EQ(length + 1, without.size());
  EXPECT_EQ(with_bitmap.substr(5, length), without.substr(1));
}

TEST(RasterCodec, RefusesWhatItCantCode) {
  RasterCodec codec;
  const std::string tile = picture(word(kUint16, 2), false);
  EXPECT_EQ(code_of([&] { encode(codec, tile, word(kUint16, 2)); }), 8);
  EXPECT_EQ(code_of([&] { encode(codec, picture(word(kInt32, 3), false), word(kInt32, 3)); }), 8);
  EXPECT_EQ(code_of([&] { encode(codec, picture(word(kUint8, 3), false), word(kUint8, 3), 256); }),
            8);
  EXPECT_EQ(code_of([&] { encode(codec, std::string(100, 'x'), word(kUint8, 1)); }), 8)
      << "too short";
  // 200 >> 6 is 3. The stored tile is a good one, so only the type can be the reason for the
  // refusal.
  const int no_type = word(200, 1);  // three bytes
  EXPECT_EQ(code_of([&] { decode(codec, encode(codec, tile, word(kUint16, 1)), no_type); }), 8);
  int size = 5;
  char room[1000];
  EXPECT_EQ(code_of([&] {
              codec.encode(room, "abcde", size, 4, 5, word(kUint8, 2), 2, 2, 0, room, 1000);
            }),
            8)
      << "neither one nor three samples";
  size = 3;
  // A null pointer is noticed before the word or any size is looked at.
  EXPECT_EQ(code_of([&] { codec.encode(nullptr, "", size, 1, 1, 0, 1, 1, 0, nullptr, 0); }), 10);
  EXPECT_EQ(code_of([&] { codec.decode(nullptr, "", size, 1, 1, 1, 0, nullptr, 0); }), 10);
  char same[] = "abc";
  // Kind 5 can be neither written nor read and kind 7 not read. Both calls return without a throw,
  // and the checks below see that buffer and size are untouched.
  codec.encode(same, "xyz", size, 3, 3, word(kUint8, 5), 3, 1, 0, same, 3);
  codec.decode(same, "xyz", size, 3, 4, 3, word(kUint8, 7), same, 3);
  EXPECT_STREQ(same, "abc");
  EXPECT_EQ(size, 3);

  // 0x80 lies between the first bytes of the two frames, 0 and 1 on one side and 254 and 255 on
  // the other.
  EXPECT_EQ(code_of([&] { decode(codec, "\x80xxxxxxx", word(kUint8, 3)); }), 9);
  // An 8-bit tile has 4096 bytes, or 4608 with its bitmap. 4095 and 8192 are neither.
  EXPECT_EQ(code_of([&] { decode(codec, std::string(kCount - 1, 'x'), word(kUint8, 0)); }), 1);
  EXPECT_EQ(code_of([&] { decode(codec, std::string(2 * kCount, 'x'), word(kUint8, 0)); }), 1);
  // Images of larger tiles.
  for (const int kind : {2, 3, 6}) {
    // Three samples per pixel need 12288 bytes, while the word used for reading gives room for
    // 4096.
    const std::string large =
        encode(codec, picture(word(kUint8, kind, kRgb), true), word(kUint8, kind, kRgb));
    EXPECT_EQ(code_of([&] { decode(codec, large, word(kUint8, kind)); }), 8) << kind;
  }
}

// Tiles come from databases and from the other end of a channel. Whatever is in them, the codec
// says no or gives a tile, reads and writes nothing beside the buffers (the sanitizers see to
// that), and serves the next tile.
TEST(RasterCodec, SurvivesDamagedTiles) {
  // The fixed seed makes the damage repeat from run to run, so a failure can be looked into.
  std::mt19937 random(20);
  const auto up_to = [&](size_t n) { return std::uniform_int_distribution<size_t>(0, n)(random); };
  RasterCodec codec;
  constexpr int kTries = 300;
  int refused = 0, tried = 0;
  testing::internal::CaptureStderr();
  for (const int pixels : {word(kUint16, 0), word(kUint16, 1), word(kUint8, 1), word(kUint8, 2),
                           word(kUint8, 2, kRgb), word(kUint8, 3), word(kUint8, 3, kRgb),
                           word(kInt16, 3), word(kInt32, 4), word(kUint8, 6)}) {
    const std::string tile = picture(pixels, true), good = encode(codec, tile, pixels);
    // Some kinds lose detail, so the measure is what the undamaged tile gives and not the picture
    // itself.
    const std::string expected = decode(codec, good, pixels);
    for (int i = 0; i < kTries; ++i, ++tried) {
      // A third of the tiles are cut, perhaps to nothing. Then 1 to 5 bytes are overwritten, in
      // every other tile only among the first 121.
      std::string bad = good;
      if (i % 3 == 0) bad.resize(up_to(bad.size()));
      // The headers are where most can go wrong.
      for (size_t n = 1 + up_to(4); n > 0 && !bad.empty(); --n)
        bad[up_to(std::min<size_t>(bad.size() - 1, i % 2 ? 120 : bad.size()))] =
            static_cast<char>(random());
      refused += code_of([&] { decode(codec, bad, pixels); }) != 0;
    }
    // The same codec has just met 300 damaged tiles, and none of them may have left a trace in its
    // states.
    EXPECT_EQ(decode(codec, good, pixels), expected);
  }
  testing::internal::GetCapturedStderr();
  // Not all damage can be noticed, as plain numbers of the right length always pass. But if fewer
  // than a quarter of the 3000 were refused, the damage would hardly be testing anything.
  EXPECT_GT(refused, tried / 4);
}

TEST(RasterCodec, TellsSizesAndNames) {
  EXPECT_EQ(RasterCodec::safeZipBufSize(0), 32);
  EXPECT_EQ(RasterCodec::safeZipBufSize(1000), 1033);
  // 65536 * 1.001 + 12.5 is 65614.036, cut to 65614, and 20 more make 65634.
  EXPECT_EQ(RasterCodec::safeZipBufSize(65536), 65634);
  EXPECT_EQ(RasterCodec::safeZipBufSize(INT32_MAX), INT32_MAX);
  EXPECT_EQ(RasterCodec::bitrateToQuality(1.0), -1000);
  EXPECT_STREQ(RasterCodec::getCompressionName(3), "jp2");
  EXPECT_STREQ(RasterCodec::getCompressionName(4), "unknown");
  EXPECT_TRUE(RasterCodec::checkCompression(6));
  EXPECT_FALSE(RasterCodec::checkCompression(7));
  EXPECT_FALSE(RasterCodec::checkCompression(-1));
}

}  // namespace
