/*
 * Checks the tile class on tiles of 10 x 2 pixels that are small enough to work out by hand.
 * SmallTile builds a band record and a tile from it, and its `set` puts in pixels with or without
 * a bitmap; the tests then call one operation and compare values, bins, lengths or the integer
 * that was thrown. Bitmaps are written as three bytes, the first pixel being the highest bit of
 * the first byte.
 */
#include "base/raster/tile.h"

#include <gtest/gtest.h>

#include <cmath>
#include <string>
#include <vector>

#include "base/raster/band.h"

namespace {

constexpr int kRgb = 1;

// Gives 0 when nothing was thrown. Only integers are caught; other exceptions go on to the test
// framework.
int code_of(auto call) {
  try {
    call();
  } catch (int code) {
    return code;
  }
  return 0;
}

// A tile of 10 x 2 pixels: 20 pixels, 3 bytes of bitmap.
struct SmallTile {
  // Stands before the band, which gets its address, and must outlive it.
  GxRasterBand record;
  RasterBand band{&record};
  std::unique_ptr<RasterTile> tile;
  RasterBitmap* bitmap = nullptr;

  explicit SmallTile(int type, int compression = 0, int conversion = 0) {
    record.tile_width = 10;
    record.tile_height = 2;
    // The type begins at bit 16, the compression at bit 10, the conversion at bit 8. The tile is
    // made only after this, since its constructor reads the record at once.
    record.band_types = type << 16 | compression << 10 | conversion << 8;
    tile = std::make_unique<RasterTile>(band);
  }
  template <class T>
  void set(std::vector<T> pixels, std::string mask = "") {
    // Callers give just the first pixels; the rest of the tile becomes zeros.
    pixels.resize(tile->getDataSize() / sizeof(T));
    std::string bytes(reinterpret_cast<char*>(pixels.data()), tile->getDataSize());
    // Three more bytes make the length that means a bitmap; an empty mask leaves all pixels valid.
    bytes += mask;
    tile->setDecodedData(bytes.data(), static_cast<int>(bytes.size()), &bitmap);
  }
  std::string pixels(int size) const { return {tile->getDecodedData(), static_cast<size_t>(size)}; }
};

TEST(RasterTile, PacksAndUnpacks) {
  for (const int kind : {0, 1, 4}) {
    SmallTile small(PixelType::int16, kind);
    RasterTile& tile = *small.tile;
    std::string pixels(43, '\0');
    // The last three bytes serve as the bitmap. The very last is 42 * 42 = 1764, low byte 0xe4:
    // its lower four bits belong to no pixel, and yet must come back unchanged where the bitmap is
    // kept.
    for (size_t i = 0; i < 43; ++i) pixels[i] = static_cast<char>(i * i);
    int length = tile.encode(pixels.data(), 43, 0);
    std::string stored(tile.getEncodedData() + 4, static_cast<size_t>(length));
    std::vector<char> out(static_cast<size_t>(tile.getMaxSize()));
    EXPECT_EQ(tile.encode(pixels.data(), 43, 0, out.data()), length);
    EXPECT_EQ(std::string(out.data(), stored.size()), stored);

    const int size = kind == 4 ? 40 : 43;  // that one drops the bitmap
    // `length` goes in as the stored length and comes out as the unpacked one, which is why the
    // second decoding below takes stored.size().
    const char* decoded = tile.decode(stored.data(), length, &small.bitmap);
    ASSERT_EQ(length, size);
    EXPECT_EQ(std::string(decoded, static_cast<size_t>(size)),
              pixels.substr(0, static_cast<size_t>(size)));
    EXPECT_EQ(small.bitmap != nullptr, size == 43);
    EXPECT_EQ(tile.decode(stored.data(), static_cast<int>(stored.size()), out.data()), size);
  }
  SmallTile plain(PixelType::uint8), unknown(PixelType::uint8, 5);
  std::string bytes(23, 'x');
  RasterBitmap* bitmap = nullptr;
  // Neither the 20 bytes of the pixels nor the 23 with a bitmap.
  int length = 21;
  EXPECT_EQ(code_of([&] { plain.tile->decode(bytes.data(), length, &bitmap); }), 1);
  EXPECT_EQ(code_of([&] { plain.tile->setDecodedData(bytes.data(), 19, nullptr); }), 1);
  EXPECT_EQ(code_of([&] { plain.tile->encode(bytes.data(), 24, 0); }), 1);
  // A good length for this tile, so that only the kind of compression can be the reason for the
  // failure.
  length = 20;
  EXPECT_EQ(code_of([&] { unknown.tile->decode(bytes.data(), length, &bitmap); }), 1);
  EXPECT_EQ(code_of([&] { unknown.tile->encode(bytes.data(), 20, 0); }), 1);
  EXPECT_EQ(code_of([] { SmallTile(7); }), RasterCodec::kFailed) << "no type of pixels";
}

TEST(RasterTile, CountsValidPixels) {
  std::vector<double> histogram(256);
  SmallTile bytes(PixelType::int8);
  // 0xf8 makes the first five pixels valid. The zeros behind them must not be counted.
  bytes.set<int8_t>({-128, 127, 5, 5, 9}, std::string("\xf8\0\0", 3));
  GxStatistics stats;
  stats.addIgnoreValue(9);
  bytes.tile->calculateStats(stats, histogram.data());
  EXPECT_EQ(stats.getMin(), -128);
  // Without the ignored 9 there are four values: -128 + 127 + 5 + 5 = 9.
  EXPECT_EQ(stats.getMean(), 9 / 4.0);
  EXPECT_EQ(histogram[0], 1);
  EXPECT_EQ(histogram[255], 1);
  EXPECT_EQ(histogram[133], 2);
  EXPECT_EQ(histogram[137], 0) << "ignored";

  for (const bool with_bitmap : {false, true}) {
    SmallTile words(PixelType::uint16);
    words.set<uint16_t>({258}, with_bitmap ? std::string("\x80\0\0", 3) : "");
    GxStatistics of_words;
    std::fill(histogram.begin(), histogram.end(), 0);
    words.tile->calculateStats(of_words, histogram.data());
    EXPECT_EQ(of_words.getMax(), 258);
    // 258 & 255 is 2. Without a bitmap, pixels of 16 bits are not counted, and the bin stays 0.
    EXPECT_EQ(histogram[2], with_bitmap);
  }

  SmallTile colours(PixelType::uint8, 0, kRgb);
  colours.set<uint8_t>({1, 2, 255}, std::string("\x80\0\0", 3));
  GxStatistics red, green, blue;
  red.addIgnoreValue(1);
  // All three start from the counts of the last loop above, not from zeros. The red one must stay
  // equal to them, since its only valid value, 1, is ignored.
  std::vector<double> counts[3] = {histogram, histogram, histogram};
  colours.tile->calculateStats(red, green, blue, counts[0].data(), counts[1].data(),
                               counts[2].data());
  EXPECT_EQ(green.getMean(), 2);
  EXPECT_EQ(counts[2][255], 1);
  EXPECT_EQ(counts[0], histogram) << "ignored";
}

TEST(RasterTile, CountsInBins) {
  struct Case {
    int function;
    std::vector<double> counts;
  };
  const double kNone = std::nan("");
  // The values 0, 10, 39 and 40 are left to count. Linear bins are 10 wide, and 40 joins 39 in the
  // last. Explicit edges part all four. Direct bins take the value itself, so only 0 lies below 4.
  // The last function has no case of its own and puts all into bin 0.
  for (const Case& c : {Case{GxStatistics::BinFunction_LINEAR, {1, 1, 0, 2}},
                        Case{GxStatistics::BinFunction_EXPLICIT, {1, 1, 1, 1}},
                        Case{GxStatistics::BinFunction_DIRECT, {1, 0, 0, 0}},
                        Case{GxStatistics::BinFunction_AUTO, {4, 0, 0, 0}}}) {
    SmallTile small(PixelType::real64);
    // 0xfc makes six pixels valid, among them the one that is no number and the 12, which is
    // ignored below.
    small.set<double>({0, 10, 39, 40, kNone, 12}, std::string("\xfc\0\0", 3));
    GxStatistics stats;
    stats.addIgnoreValue(12);
    stats.setBins(c.function, 4);
    stats.setMin(0);
    stats.setMax(40);
    std::vector<double> counts(4), edges = {5, 39, 40};
    small.tile->getHistogram(stats, counts.data(), edges.data());
    EXPECT_EQ(counts, c.counts) << c.function;
  }
}

TEST(RasterTile, GivesSinglePixels) {
  SmallTile small(PixelType::int16);
  small.set<int16_t>({-7, 8}, std::string("\x80\0\0", 3));
  double value = 3;
  bool is_missing = true;
  small.tile->getPixelValue(0, value, is_missing);
  EXPECT_EQ(value, -7);
  EXPECT_FALSE(is_missing);
  small.tile->getPixelValue(1, value, is_missing);
  // The second pixel holds 8 but is not valid, so the value from the call before remains.
  EXPECT_EQ(value, -7) << "left alone";
  EXPECT_TRUE(is_missing);

  SmallTile colours(PixelType::int8, 0, kRgb);
  // Two pixels of three samples; the -3 is the third sample of pixel 1.
  colours.set<int8_t>({0, 0, 0, 1, 2, -3});
  int sample = 0;
  colours.tile->getPixelValue(3, 1, sample, is_missing);
  EXPECT_EQ(sample, -3);
  EXPECT_EQ(code_of([&] { colours.tile->getPixelValue(4, 1, sample, is_missing); }), 11);
  // Sample 1 is in range, so what fails is the pixel of 16 bits.
  EXPECT_EQ(code_of([&] { small.tile->getPixelValue(1, 1, sample, is_missing); }), 12);
}

TEST(RasterTile, MergesAnother) {
  // In order: pixels 0 and 1, pixels 1 and 2, all 20 pixels, pixel 19 alone.
  const std::string first_two("\xc0\0\0", 3), second_third("\x60\0\0", 3), all("\xff\xff\xf0", 3),
      last("\0\0\x10", 3);
  struct Case {
    int mode;
    std::string own, theirs;  // no bitmap when empty
    int size;
    std::string pixels, mask;  // the first three pixels
  };
  // The tile is all 'a', the other all 'B'. In the first case only pixel 2 is a hole that the
  // other can fill, and the bitmaps join to 0xe0. In the fifth, mode 2, pixel 2 is cleared because
  // the tile did not have it; pixel 0 keeps its 'B' but is not valid, as the common bitmap is
  // 0x40.
  const Case cases[] = {
      {1, first_two, second_third, 23, "aaB", std::string("\xe0\0\0", 3)},
      {0, first_two, all, 20, "aaB", ""},
      {7, first_two, "", 20, "aaB", ""},
      {0, "", first_two, 20, "aaa", ""},
      {2, first_two, second_third, 23, std::string("BB\0", 3), std::string("\x40\0\0", 3)},
      {2, first_two, "", 23, std::string("BB\0", 3), first_two},
      {2, first_two, last, 0, "", ""},
      {2, "", second_third, 23, "BBB", second_third},
      {2, "", "", 20, "BBB", ""},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(testing::Message() << &c - cases);
    SmallTile small(PixelType::uint8);
    small.set(std::vector<char>(20, 'a'), c.own);
    // A copy, because mode 2 writes the common bits into the bitmap that it is given.
    std::string theirs = c.theirs;
    const std::string incoming(20, 'B');
    RasterBitmap bitmap;
    bitmap.initialize(10, 2, theirs.data());
    int size = -1;
    small.tile->setMergeMode(c.mode);
    small.tile->merge(incoming.data(), c.theirs.empty() ? nullptr : &bitmap, size);
    ASSERT_EQ(size, c.size);
    // With no pixel in common the tile's own bitmap is not rewritten, so there is nothing more to
    // compare.
    if (size == 0) {
      EXPECT_TRUE(bitmap.isEmpty());
      continue;
    }
    EXPECT_EQ(small.pixels(3), c.pixels);
    if (size == 23) EXPECT_EQ(small.pixels(23).substr(20), c.mask);
  }
}

}  // namespace
