/*
 * Tests rectangles, the tiles of a band, bitmaps and the texts of numbers. The helper range()
 * turns either kind of cell rectangle into a vector, so that one comparison covers all four ends.
 * The first band test changes one record step by step and makes a new RasterBand from it each
 * time, so its steps depend on their order.
 */
#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "base/raster/band.h"
#include "base/raster/bitmap.h"
#include "base/raster/misc.h"

namespace {

using Range = std::vector<int64_t>;
Range range(const ENVELOPE& e) {
  return {e.minx, e.miny, e.maxx, e.maxy};
}
Range range(const IntEnvelope& e) {
  return {e.minx, e.miny, e.maxx, e.maxy};
}

TEST(IntEnvelope, CountsTiles) {
  IntEnvelope result;
  // 5 by 3 tiles need a side of 8, 8 by 4 just fill it, and 9 columns need 16.
  EXPECT_EQ(range(IntEnvelope(0, 0, 4, 2).square()), Range({0, 0, 7, 7}));
  EXPECT_EQ(range(IntEnvelope(0, 0, 7, 3).square()), Range({0, 0, 7, 7}));
  EXPECT_EQ(range(IntEnvelope(0, 0, 8, 3).square()), Range({0, 0, 15, 15}));
  EXPECT_EQ(range(IntEnvelope(5, -3, 13, 9).getByLevel(2, result)), Range({1, -1, 3, 2}));
  EXPECT_TRUE(IntEnvelope(0, 0, 3, 3).intersection({4, 0, 6, 3}).isEmpty());
  EXPECT_EQ(range(IntEnvelope(0, 0, 3, 3).intersection({2, -1, 6, 1})), Range({2, 0, 3, 1}));
}

TEST(GxEnvelope, GoesFromCentresToCornersAndBack) {
  GxEnvelope e(0, 0, 2, 2);
  e.toCellCorner(3, 3);
  EXPECT_TRUE(e.equals({-0.5, -0.5, 2.5, 2.5}));
  e.toCellCenter(3, 3);
  EXPECT_TRUE(e.equals({0, 0, 2, 2}));
  // An empty envelope gets corners counted in cells from 0, here 2 by 2.
  GxEnvelope inverted(1, 1, 0, 0);
  inverted.toCellCorner(2, 2);
  EXPECT_TRUE(inverted.equals({0, 0, 2, 2}));
}

// 1,000 x 500 cells of 10 units in tiles of 128, the first centre at 5, 4995.
TEST(RasterBand, KnowsItsTiles) {
  GxRasterBand record;
  record.band_width = 1000;
  record.band_height = 500;
  record.tile_width = record.tile_height = 128;
  record.envelope = {5, 5, 9995, 4995};
  record.block_origin_x = 5;
  record.block_origin_y = 4995;
  // 1000 / 128 is 7.8 and 500 / 128 is 3.9, so 8 by 4 tiles; level 1 halves their numbers.
  EXPECT_EQ(range(*RasterBand(&record).getBlockExtent()), Range({0, 0, 7, 3}));
  EXPECT_EQ(range(*RasterBand(&record).getBlockExtentByLevel(1)), Range({0, 0, 3, 1}));
  // A tile covers 1,280 units. This part holds the centres of columns and rows 128 to 255, which
  // is just tile 1 in both directions.
  const GxEnvelope part(1285, 4995 - 2550, 2555, 4995 - 1280);
  EXPECT_EQ(range(*RasterBand(&record).getBlockExtentByLevel(part, 0)), Range({1, 1, 1, 1}));

  // The origin may lie elsewhere: tiles are then counted from the band's first, unless it was set.
  record.block_origin_x = 5 - 1280 * 2;
  // With the origin two tiles to the left, the band begins in tile 2.
  EXPECT_EQ(range(*RasterBand(&record).getBlockExtent()), Range({2, 0, 9, 3}));
  EXPECT_EQ(range(*RasterBand(&record).getBlockExtentByLevel(0)), Range({0, 0, 7, 3}));
  record.band_flags = kob::raster::kOriginSet;
  EXPECT_EQ(range(*RasterBand(&record).getBlockExtentByLevel(0)), Range({2, 0, 9, 3}));

  // The flag and the moved origin are still in the record, yet without a usable envelope the tiles
  // count from 0.
  record.envelope = {1, 1, 0, 0};
  EXPECT_EQ(range(*RasterBand(&record).getBlockExtent()), Range({0, 0, 7, 3}));
}

TEST(RasterBand, PlacesCellsLeftOfTheOrigin) {
  // The 9s are none of the expected values, so an output left unwritten is noticed.
  int64_t column = 9, row = 9, tile_column = 9, tile_row = 9;
  RasterBand::GetBlockOffsetXY(-0.4, 0, 4, 4, 1, 1, &column, &row, tile_column, tile_row);
  EXPECT_EQ(Range({column, tile_column}), Range({0, 0}));
  // Here -1.6 is nearest to column -2, which lies in tile -1; a division that cuts towards 0 would
  // say 0. Row 7.5 goes up to 8, the first of tile 2.
  RasterBand::GetBlockOffsetXY(-1.6, 7.5, 4, 4, 1, 1, &column, &row, tile_column, tile_row);
  EXPECT_EQ(Range({column, tile_column, row, tile_row}), Range({-2, -1, 8, 2}));
}

TEST(RasterBitmap, SetsRectangles) {
  RasterBitmap small;
  EXPECT_FALSE(small.initialize(0, 5, nullptr));
  ASSERT_TRUE(small.initialize(3, 3, nullptr));
  EXPECT_TRUE(small.isEmpty());
  EXPECT_TRUE(small.set({0, 0, 2, 2}, true));
  // Nine cells end within a byte, so the bits behind them must not count.
  EXPECT_TRUE(small.isFull());
  EXPECT_FALSE(small.set({0, 0, 3, 2}, false));
  EXPECT_TRUE(small.set({2, 2, 2, 2}, false));
  EXPECT_FALSE(small.isFull() || small.isEmpty() || small.isSet(2, 2) || small.isSet(3, 0));
  // Nine bits do not fit into one byte.
  char byte;
  EXPECT_FALSE(small.setBuffer(&byte, 1));

  RasterBitmap wide;
  wide.initialize(20, 2, nullptr);
  // These are bits 23 to 39: the last bit of one byte and two whole bytes after it.
  wide.set({3, 1, 19, 1}, true);
  for (int x = 0; x < 20; ++x) {
    EXPECT_FALSE(wide.isSet(x, 0));
    EXPECT_EQ(wide.isSet(x, 1), x >= 3);
  }
}

TEST(RasterMisc, ComparesAndWritesNumbers) {
  // The tolerance is 1e-13 at 1 and 1e-10 at 1,000, so the second difference counts.
  EXPECT_EQ(RasterMisc::compare(1.0, 1.0 + 1e-15), 0);
  EXPECT_EQ(RasterMisc::compare(1000.0, 1000.0 + 1e-9), -1);
  EXPECT_EQ(RasterMisc::compare(2, 1), 1);
  char text[256];
  EXPECT_STREQ(RasterMisc::formatDouble(2, text, false), "2.0");
  EXPECT_STREQ(RasterMisc::formatDouble(1.5, text, false), "1.5");
  for (const auto& [from, to] :
       {std::pair{"    1234567.5", "1,234,567.5"}, {" 1234567", "1234567"}, {"  123", "123"}}) {
    std::string number = from;
    EXPECT_STREQ(RasterMisc::insertThousandsSeparators(number.data(), true), to);
  }
}

}  // namespace
