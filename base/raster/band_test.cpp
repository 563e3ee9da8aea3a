/*
 * Checks the arithmetic of rasters with numbers that can be followed by hand: comparing and
 * formatting numbers, aligning envelopes, finding tiles, owning objects and marking bits. The long
 * test of tiles reuses one band and changes its origin and flags on the way, so its later
 * expectations depend on the order of the statements.
 */
#include "base/raster/band.h"

#include <gtest/gtest.h>

#include <cstring>

#include "base/raster/bitmap.h"
#include "base/raster/misc.h"
#include "base/raster/serialize.h"

namespace {

// Tiles have integer sides and envelopes have doubles; as doubles both compare with the same type.
template <class Envelope>
std::array<double, 4> sides(const Envelope& e) {
  return {double(e.minx), double(e.miny), double(e.maxx), double(e.maxy)};
}
using Sides = std::array<double, 4>;

// What is not set here is zero from the base, the origin and the flags among it.
struct Band : GxRasterBand {
  Band(int32_t width, int32_t height, int32_t tile, const GxEnvelope& extent) {
    band_width = width, band_height = height;
    tile_width = tile_height = tile;
    envelope = extent;
  }
};

}  // namespace

TEST(RasterMisc, ComparesAsExactlyAsCoordinatesTell) {
  EXPECT_EQ(RasterMisc::compare(1.0, 1.0 + 1e-15), 0);
  EXPECT_EQ(RasterMisc::compare(1000.0, 1000.0 + 1e-9), -1);
  EXPECT_EQ(RasterMisc::compare(0.5, 0.5 + 1e-15), 0);
  EXPECT_EQ(RasterMisc::compare(2, -1e300), 1);
  // The same two sizes are equal or not depending on the third argument alone, and sizes of 0 are
  // not even equal to each other.
  EXPECT_TRUE(RasterMisc::cellSizeEqual(30, 30 + 1e-9, 1e6));
  EXPECT_FALSE(RasterMisc::cellSizeEqual(30, 30 + 1e-9, 1));
  EXPECT_FALSE(RasterMisc::cellSizeEqual(0, 0, 1));
}

TEST(RasterMisc, WritesNumbersForPeople) {
  char text[256];
  EXPECT_STREQ(RasterMisc::formatDouble(2, text, false), "2.0");
  EXPECT_STREQ(RasterMisc::formatDouble(-1.5, text, false), "-1.5");
  EXPECT_EQ(std::stod(RasterMisc::formatDouble(1e300, text, false)), 1e300);
  // Separators take the place of leading blanks. Three blanks before 1234567.25 give two to the
  // commas and keep one; a single blank is too few for two commas, so that text stays as it is.
  const std::pair<const char*, const char*> cases[] = {{"   1234567.25", " 1,234,567.25"},
                                                       {"  -1234", " -1,234"},
                                                       {"  123", "  123"},
                                                       {" 1234567", " 1234567"}};
  for (auto [number, expected] : cases) {
    strcpy(text, number);
    EXPECT_STREQ(RasterMisc::insertThousandsSeparators(text, false), expected);
    // The text is copied anew, since the first call may have changed it in place.
    strcpy(text, number);
    EXPECT_STREQ(RasterMisc::insertThousandsSeparators(text, true),
                 expected + strspn(expected, " "));
  }
}

TEST(RasterMisc, AlignsEnvelopesToTheGrid) {
  GxEnvelope envelope(10.3, 9.8, 13.3, 12.8);
  double dx = 0, dy = 0;
  RasterMisc::alignEnvelope(0, 20, 1, 1, &envelope, 4, 4, &dx, &dy);
  EXPECT_TRUE(envelope.equals({10, 10, 13, 13}));
  // The shift is reported too: 10.3 went to 10 and 9.8 to 10.
  EXPECT_NEAR(dx, -0.3, 1e-9);
  EXPECT_NEAR(dy, 0.2, 1e-9);
}

TEST(GxEnvelope, HasTheMiddleOfASingleColumn) {
  GxEnvelope column(0, 0, 2, 2);
  column.getByCenter(1, 3);
  EXPECT_EQ(sides(column), (Sides{1, 0, 1, 2}));
}

TEST(RasterBand, FindsCellsAndTilesFromTheOrigin) {
  // With tiles of 4, -1.6 rounds to cell -2, which lies in tile -1 and not in 0, and 3.5 rounds up
  // into tile 1. The distance 1e300 ends at 2^52, a quarter of which is 2^50.
  const struct {
    double distance;
    int64_t cell, tile;
  } cases[] = {
      {-0.4, 0, 0}, {-1.6, -2, -1}, {3.4, 3, 0}, {3.5, 4, 1}, {1e300, 1ll << 52, 1ll << 50}};
  for (const auto& c : cases) {
    // The nines show up if a result is left unset.
    int64_t column = 9, row = 9, tile_column = 9, tile_row = 9;
    RasterBand::GetBlockOffsetXY(c.distance, 0, 4, 4, 1, 1, &column, &row, tile_column, tile_row);
    EXPECT_EQ(column, c.cell) << c.distance;
    EXPECT_EQ(tile_column, c.tile) << c.distance;
    EXPECT_EQ(tile_row, 0);
  }
}

TEST(RasterBand, CountsTheTilesOfABand) {
  // The minimum above the maximum makes the extent empty, so the sizes alone count: 999 / 128 = 7
  // and 499 / 128 = 3.
  Band no_extent(1000, 500, 128, {1, 1, 0, 0});
  EXPECT_EQ(sides(*RasterBand(&no_extent).getBlockExtent()), (Sides{0, 0, 7, 3}));

  // Cells of 10 from (100, 5000) on, the grid's origin 3 tiles further left and 1 higher.
  Band band(100, 50, 16, {100, 4510, 1090, 5000});
  band.block_origin_x = 100 - 3 * 160;
  band.block_origin_y = 5000 + 160;
  RasterBand view(&band);
  // The band begins 480 right of the origin, in cell 48 and tile 3, and ends in cell 147, tile 9.
  // Its rows run from cell 16 to 65, tiles 1 to 4.
  EXPECT_EQ(sides(*view.getBlockExtent()), (Sides{3, 1, 9, 4}));
  // By level the first tile, 3 and 1, is subtracted before halving: 9 - 3 = 6, and 3 at level 1.
  EXPECT_EQ(sides(*view.getBlockExtentByLevel(0)), (Sides{0, 0, 6, 3}));
  EXPECT_EQ(sides(*view.getBlockExtentByLevel(1)), (Sides{0, 0, 3, 1}));
  const GxEnvelope part(260, 4830, 410, 4990);
  // Columns 64 to 79 fill tile 4 exactly, and rows 17 to 33 lie in tiles 1 and 2.
  EXPECT_EQ(sides(*view.getBlockExtent(part, true)), (Sides{4, 1, 4, 2}));
  EXPECT_EQ(sides(*view.getBlockExtentByLevel(part, 0)), (Sides{1, 0, 1, 1}));
  band.band_flags = kob::raster::kOriginSet;
  // The view has kept the first column and row from before the flag; setting the handle again
  // drops them.
  view.setHandle(&band);
  EXPECT_EQ(sides(*view.getBlockExtentByLevel(0)), (Sides{3, 1, 9, 4}));
  EXPECT_EQ(sides(*view.getBlockExtentByLevel(part, 0)), (Sides{4, 1, 4, 2}));

  double x, y;
  band.block_origin_x = 50;
  // The first cell is 5 cells right of the new origin, so x goes back to 50. It is 16 rows below,
  // a whole tile, so y stays.
  RasterBand::GetTileOrigin(&band, &x, &y);
  EXPECT_EQ(x, 50);
  EXPECT_EQ(y, 5000);

  // A single column has no width of cells, but rows all the same.
  GxRasterBand column;
  column.band_width = 1, column.band_height = 10;
  column.tile_width = column.tile_height = 4;
  column.envelope = {100, 0, 100, 9};
  column.block_origin_x = 100, column.block_origin_y = 11;
  // The top row is 2 cells of 1 below the origin, so y rises from 9 to 11.
  RasterBand::GetTileOrigin(&column, &x, &y);
  EXPECT_EQ(x, 100);
  EXPECT_EQ(y, 11);

  // The origin is read from the band at each call, so 50 counts here: 260 lies right of it, 0
  // left.
  EXPECT_FALSE(view.isOriginMoved(part));
  EXPECT_TRUE(view.isOriginMoved({0, 4830, 150, 4990}));
  EXPECT_TRUE(view.contains(part));
  // The union has corners, half a cell of 5 beyond the centres; the intersection below keeps
  // centres.
  EXPECT_EQ(sides(view.unions({1100, 4510, 1190, 4600})), (Sides{95, 4505, 1195, 5005}));
  EXPECT_EQ(sides(view.intersects({0, 0, 200, 4600})), (Sides{100, 4510, 200, 4600}));
}

TEST(GxRasterBand, OwnsItsObjects) {
  GxRasterBand band;
  band.key_properties = new SerializedObject(3);
  SerializedObject* kept = band.key_properties;
  band.clearObjects();
  EXPECT_EQ(band.key_properties, nullptr);
  // Given back to the band, the object is deleted once, by the destructor.
  band.mvl_metadata = kept;
}

TEST(RasterBitmap, MarksRectangles) {
  RasterBitmap bitmap;
  EXPECT_FALSE(bitmap.initialize(0, 5, nullptr));
  EXPECT_FALSE(bitmap.isInitialized());
  // The sizes need 9, 40, 64 and 70 bits, so the last byte is partly used in the first and last
  // case and full in the others.
  for (auto [width, height] : {std::pair{3, 3}, {20, 2}, {16, 4}, {10, 7}}) {
    ASSERT_TRUE(bitmap.initialize(width, height, nullptr));
    EXPECT_TRUE(bitmap.isEmpty());
    EXPECT_FALSE(bitmap.set({0, 0, width, 0}, true));
    const ENVELOPE part{1, 1, width - 1, height - 1};
    ASSERT_TRUE(bitmap.set(part, true));
    // One cell beyond each side is asked for too: a column of -1 or `width` must not reach a bit
    // of the neighbouring row.
    for (int32_t y = -1; y <= height; ++y)
      for (int32_t x = -1; x <= width; ++x)
        EXPECT_EQ(bitmap.isSet(x, y), x >= 1 && y >= 1 && x < width && y < height);
    EXPECT_FALSE(bitmap.isEmpty());
    EXPECT_FALSE(bitmap.isFull());
    bitmap.set({0, 0, width - 1, height - 1}, true);
    EXPECT_TRUE(bitmap.isFull());
    // The last cell may lie in a partly used byte, which isFull() must look at as well.
    bitmap.set({width - 1, height - 1, width - 1, height - 1}, false);
    EXPECT_FALSE(bitmap.isFull());
  }
  // Nine cells take the first byte and the highest bit of the second; the zeros behind it do not
  // count.
  unsigned char bits[2] = {0xFF, 0x80};
  ASSERT_TRUE(bitmap.initialize(3, 3, bits));
  EXPECT_TRUE(bitmap.isFull());
  EXPECT_FALSE(bitmap.setBuffer(bits, 1));
}
