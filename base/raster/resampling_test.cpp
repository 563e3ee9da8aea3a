/*
 * Checks resample against a slow second reckoning that works pixel by pixel with optional values,
 * where an empty one stands for a missing pixel. Family owns four children and a parent: set and
 * hide prepare the children, make runs the resampling, and result and expected give the two
 * answers for a parent pixel. Further tests compare NaN with masked pixels and try the spline on
 * even ground and on a lone pixel.
 */
#include "base/raster/resampling.h"

#include <gtest/gtest.h>

#include <cmath>
#include <optional>
#include <random>
#include <vector>

#include "base/raster/bits.h"
#include "base/raster/pixel_type.h"

namespace kob::raster {
namespace {

constexpr int kRgb = 1;

// view points into the vectors beside it. A copied Tile therefore still points at the memory of
// the one it was copied from, while a moved one takes the memory along.
struct Tile {
  std::vector<char> data;
  std::vector<unsigned char> mask;
  RasterTileData view;

  // Starts as resample wants its parent: pixels zero and all mask bits set. The size says that
  // there is no mask until hide changes it.
  explicit Tile(const TileShape& shape)
      : data(shape.pixels_size()), mask(bytes_for(shape.count()), 255) {
    view = {data.data(), mask.data(), shape.pixels_size()};
  }
};

// A parent with its four children, and what its pixels must be, worked out one by one.
class Family {
 public:
  // The members are initialised in the order of their declaration, so shape has to stay ahead of
  // samples, and both ahead of the tiles.
  Family(int width, int height, int type, int conversion = 0)
      : shape{width, height, PixelWord(type << 16 | conversion << 8)},
        samples(shape.type.bits_per_pixel() == 24 ? 3 : 1),
        read(PixelType(type).getReadPixelFunc()),
        write(PixelType(type).getWritePixelFunc()),
        children(4, Tile(shape)),
        parent(shape) {
    // The four children are copies of one temporary Tile, so their views must be turned to their
    // own memory.
    for (Tile& child : children)
      child.view.data = child.data.data(), child.view.mask = child.mask.data();
  }

  void set(int x, int y, double value, int sample = 0) {
    write(at(x, y).data.data(), samples * index(x, y) + sample, value);
  }
  // The new size makes the mask count for the whole child; its other bits are still set. The pixel
  // keeps its value, so a method that ignores the mask gives itself away.
  void hide(int x, int y) {
    at(x, y).view.size = shape.tile_size();
    set_bit(at(x, y).mask.data(), index(x, y), false);
  }
  void make(Resampling method) {
    const RasterTileData views[] = {children[0].view, children[1].view, children[2].view,
                                    children[3].view};
    // A fresh parent for each run, since resample neither clears pixels nor sets bits again.
    parent = Tile(shape);
    resample(method, shape, views, parent.view);
  }
  // Empty for a pixel whose bit is cleared, after checking that its value was left at 0. The mask
  // may be read whatever the size is, because it began with all bits set.
  std::optional<double> result(int x, int y, int sample = 0) {
    const int i = y * shape.width + x;
    double value;
    read(parent.data.data(), samples * i + sample, &value);
    if (get_bit(parent.mask.data(), i)) return value;
    EXPECT_EQ(value, 0);
    return {};
  }

  // Takes places in the mosaic, also those outside it. Beyond the edge, in a missing child and
  // under a cleared bit the answer is the same: nothing.
  std::optional<double> pixel(int x, int y, int sample) {
    if (x < 0 || y < 0 || x >= 2 * shape.width || y >= 2 * shape.height) return {};
    Tile& child = at(x, y);
    if (child.view.size == 0) return {};
    if (child.view.size == shape.tile_size() && !get_bit(child.mask.data(), index(x, y))) return {};
    double value;
    read(child.data.data(), samples * index(x, y) + sample, &value);
    return value;
  }
  // Writing the exact value in the pixel type and reading it back gives it the rounding and range
  // of that type, so it can be compared with a stored pixel.
  std::optional<double> expected(Resampling method, int x, int y, int sample) {
    std::optional<double> value = method == Resampling::kNearest    ? nearest(x, y, sample)
                                  : method == Resampling::kBilinear ? mean(x, y, sample)
                                                                    : spline(x, y, sample);
    if (!value) return {};
    char rounded[8] = {};  // as its type has it
    write(rounded, 0, *value);
    read(rounded, 0, &*value);
    return value;
  }

  const TileShape shape;
  const int samples;
  const PixelType::ReadPixel read;
  const PixelType::WritePixel write;
  std::vector<Tile> children;
  Tile parent;

 private:
  // Left and right differ by one and top and bottom by two: with tiles of 16 by 8, the place (17,
  // 9) is in child 3, at pixel 17 of that tile.
  Tile& at(int x, int y) { return children[2 * (y >= shape.height) + (x >= shape.width)]; }
  int index(int x, int y) const { return y % shape.height * shape.width + x % shape.width; }

  std::optional<double> nearest(int x, int y, int sample) {
    // Bit 0 of i is the column and bit 1 the row. Turning both over with 3 makes the search run
    // from the bottom right pixel back to the top left.
    const int last = shape.width % 4 == 0 && shape.height % 4 == 0 ? 3 : 0;
    for (int i = 0; i < 4; ++i)
      if (const auto value = pixel(2 * x + ((i ^ last) & 1), 2 * y + ((i ^ last) >> 1), sample))
        return value;
    return {};
  }
  // A plain mean of what is valid, except that a pixel alone in its row counts twice when the
  // other row is whole. With 10 alone and 20 and 30 in the other row this is (20 + 20 + 30) / 4 =
  // 17.5.
  std::optional<double> mean(int x, int y, int sample) {
    double sum = 0, weight = 0;
    for (int i = 0; i < 4; ++i) {
      const auto value = pixel(2 * x + (i & 1), 2 * y + (i >> 1), sample);
      const bool is_alone = !pixel(2 * x + !(i & 1), 2 * y + (i >> 1), sample);
      const bool is_other_row_whole =
          pixel(2 * x, 2 * y + !(i >> 1), sample) && pixel(2 * x + 1, 2 * y + !(i >> 1), sample);
      if (!value) continue;
      const double counts = is_alone && is_other_row_whole ? 2 : 1;
      sum += counts * *value;
      weight += counts;
    }
    if (weight == 0) return {};
    return sum / weight;
  }
  // The taps come in order: outer, inner, inner, outer. A single gap is filled from the mirrored
  // place, after which count, which looks anew at each call, finds four.
  static std::optional<double> combine(std::array<std::optional<double>, 4> taps) {
    const auto count = [&] {
      return std::count_if(taps.begin(), taps.end(), [](auto& t) { return bool(t); });
    };
    if (count() == 0) return {};
    if (count() == 3)
      for (int i = 0; i < 4; ++i)
        if (!taps[i]) {
          taps[i] = taps[3 - i];
          break;
        }
    const double inner = taps[1].value_or(0) + taps[2].value_or(0),
                 outer = taps[0].value_or(0) + taps[3].value_or(0);
    if (count() == 4) return inner * 23 / 48 + outer / 48;
    if (count() == 1) return inner + outer;
    // Two of a kind share evenly; one inner and one outer keep their proportion of 23 to 1.
    if ((taps[0] && taps[3]) || (taps[1] && taps[2])) return (inner + outer) / 2;
    return inner * 23 / 24 + outer / 24;
  }
  // Combines each of four rows across and then the four results down. A row without a valid tap
  // stays empty and counts as a missing tap in the second step.
  std::optional<double> spline(int x, int y, int sample) {
    // mean has a value exactly when one of the four covered pixels is valid, which is the
    // condition for the spline too.
    if (!mean(x, y, sample)) return {};
    std::array<std::optional<double>, 4> rows, taps;
    for (int j = 0; j < 4; ++j) {
      for (int i = 0; i < 4; ++i) taps[i] = pixel(2 * x - 1 + i, 2 * y - 1 + j, sample);
      rows[j] = combine(taps);
    }
    return combine(rows);
  }
};

TEST(Resampling, EveryPixelIsWhatItsNeighboursMakeIt) {
  // A fixed seed makes each run see the same pixels and holes.
  std::mt19937 random(7);
  const auto chance = [&](int of) { return random() % of == 0; };
  const std::pair<int, int> types[] = {{8, 0},   {32, 0},  {64, 0},    {65, 0},
                                       {128, 0}, {129, 0}, {256, 0},   {257, 0},
                                       {258, 0}, {512, 0}, {64, kRgb}, {65, kRgb}};
  // The first three have both sides divisible by four and so take the last valid pixel with the
  // nearest method; the others take the first. Widths such as 7 and 33 make rows of bits start
  // inside a byte.
  const std::pair<int, int> sizes[] = {{16, 8}, {8, 4}, {12, 12}, {6, 5}, {7, 8}, {1, 1}, {33, 3}};
  for (const auto& [type, conversion] : types)
    for (const auto& [width, height] : sizes)
      for (int holes = 0; holes < 4; ++holes) {  // none, a few, many, a few and missing children
        Family family(width, height, type, conversion);
        for (int y = 0; y < 2 * height; ++y)
          for (int x = 0; x < 2 * width; ++x) {
            // Values run from -100 to 199, so types without a sign also meet numbers below their
            // range.
            for (int s = 0; s < family.samples; ++s)
              family.set(x, y, static_cast<int>(random() % 300) - 100, s);
            // One pixel in nine is hidden, or every other one in the round with many holes.
            // Without holes, no child gets a mask.
            if (holes && chance(holes == 2 ? 2 : 9)) family.hide(x, y);
          }
        bool is_complete = true;
        if (holes == 3)
          for (Tile& child : family.children)
            if (chance(2)) child.view.size = 0, is_complete = false;
        for (const auto method :
             {Resampling::kNearest, Resampling::kBilinear, Resampling::kBicubic}) {
          SCOPED_TRACE(testing::Message()
                       << "type " << type << "/" << conversion << ", " << width << " x " << height
                       << ", holes " << holes << ", method " << int(method));
          family.make(method);
          // Starts from the children, because a missing one asks for the size with mask even where
          // all parent pixels have values.
          bool is_full = is_complete;
          for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x)
              for (int s = 0; s < family.samples; ++s) {
                const auto got = family.result(x, y, s),
                           expected = family.expected(method, x, y, s);
                // Has to stop the test on a difference, since the comparison below reads both
                // values.
                ASSERT_EQ(got.has_value(), expected.has_value()) << x << " " << y;
                is_full &= got.has_value();
                // Sums near a half may fall to either side of it.
                const double slack = method != Resampling::kBicubic ? 0 : type >= 258 ? 1e-4 : 1;
                if (got) ASSERT_NEAR(*got, *expected, slack) << x << " " << y;
              }
          EXPECT_EQ(family.parent.view.size,
                    is_full ? family.shape.pixels_size() : family.shape.tile_size());
        }
      }
}

// Elevations often come without a mask, and NaN where nobody has measured.
TEST(Resampling, WhatIsNoNumberHasNoValue) {
  std::mt19937 random(3);
  for (const int type : {PixelType::real32, PixelType::real64})
    for (const auto& [width, height] : {std::pair(16, 8), std::pair(7, 5)})
      for (const auto method :
           {Resampling::kNearest, Resampling::kBilinear, Resampling::kBicubic}) {
        SCOPED_TRACE(testing::Message() << type << " " << width << " " << int(method));
        // One gets NaN and no mask, the other has ordinary numbers at the same places but hides
        // them. Both must lead to the same bytes, mask and size.
        Family given(width, height, type), masked(width, height, type);
        for (int y = 0; y < 2 * height; ++y)
          for (int x = 0; x < 2 * width; ++x) {
            const double value = random() % 1000;
            // The corner of four by four pixels is missing throughout, so at least the first two
            // by two parent pixels have no value with any method.
            const bool is_missing = random() % 3 == 0 || (x < 4 && y < 4);
            given.set(x, y, is_missing ? std::nan("") : value);
            masked.set(x, y, value);
            if (is_missing) masked.hide(x, y);
          }
        given.make(method);
        masked.make(method);
        EXPECT_EQ(given.parent.view.size, masked.parent.view.size);
        EXPECT_EQ(given.parent.data, masked.parent.data);
        EXPECT_EQ(given.parent.mask, masked.parent.mask);
      }
}

// Even ground must stay even at the edges as well, where taps are missing and the remaining
// weights have to make up the whole.
TEST(Resampling, SplineKeepsWhatIsEven) {
  for (const int type : {64, 128, 258}) {
    Family family(6, 4, type);
    for (int y = 0; y < 8; ++y)
      for (int x = 0; x < 12; ++x) family.set(x, y, 200);
    family.make(Resampling::kBicubic);
    for (int y = 0; y < 4; ++y)
      for (int x = 0; x < 6; ++x) EXPECT_FLOAT_EQ(*family.result(x, y), 200);
    // A single pixel is what stays of its surroundings.
    for (int y = 0; y < 8; ++y)
      for (int x = 0; x < 12; ++x)
        if (x != 4 || y != 4) family.hide(x, y);
    family.make(Resampling::kBicubic);
    // The place (4, 4) is an inner tap of parent pixel (2, 2), which covers 4 and 5 each way. As
    // the only valid tap it counts in full, and 200 comes out exactly.
    EXPECT_EQ(family.result(2, 2), 200);
    // Parent pixel (1, 2) covers columns 2 and 3 and reaches column 4 just with its outer tap.
    EXPECT_FALSE(family.result(1, 2)) << "only an outer tap";
  }
}

}  // namespace
}  // namespace kob::raster
