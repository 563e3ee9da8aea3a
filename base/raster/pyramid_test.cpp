/*
 * Feeds Pyramid with made-up tiles through its virtual methods and notes what it writes, so the
 * tests can compare the set of places built with one worked out by hand. checkBlock decides which
 * blocks are built, readTiles supplies children, and writeTile ends in a map keyed by level, row
 * and column. The tests then look at which tiles exist, at their first pixel for the low levels,
 * and at the integer thrown when there is nothing to build.
 */
#include "base/raster/pyramid.h"

#include <gtest/gtest.h>

#include <map>
#include <set>
#include <tuple>

#include "kob/status.h"

namespace {

// Turns a thrown integer into a value that can be compared, with 0 for a call that returns. An
// exception of another type passes through and fails the test.
int code_of(auto call) {
  try {
    call();
  } catch (int code) {
    return code;
  }
  return 0;
}

constexpr int kSide = 8;
using Place = std::tuple<int, int, int>;  // level, row, column

// A band of so many tiles, made without a place on the map.
struct TestBand : GxRasterBand {
  // The highest level sits in the upper 16 bits of the flags and the resampling method in the
  // lower ones. The size in pixels is a whole number of tiles.
  TestBand(int columns, int rows, int max_level) {
    band_types = PixelType::uint8 << 16;
    band_flags = max_level << 16 | static_cast<int>(kob::raster::Resampling::kBilinear);
    band_width = columns * kSide;
    band_height = rows * kSide;
    tile_width = tile_height = kSide;
    envelope = {1, 1, 0, 0};
  }
};

// The pixels of a tile at the base level are its row times ten and its column.
class TestPyramid : public Pyramid {
 public:
  TestPyramid(const GxRasterBand* band, int columns, int rows)
      : Pyramid(band), columns(columns), rows(rows) {}

  // Columns count from 0, so the initial -1 of left_out matches no block.
  int checkBlock(const IntEnvelope& block, int, int) override {
    return block.minx == left_out ? GXE_STREAM_FINISHED : GXE_SUCCESS;
  }
  // emplace does not replace an entry, so a tile written a second time fails here instead of
  // hiding the first.
  void writeTile(RasterTileData& tile, RasterBand*, int row, int column, int level) override {
    EXPECT_TRUE(
        written.emplace(Place{level, row, column}, static_cast<uint8_t>(tile.data[0])).second);
  }
  // Index 3, for example, is row miny + 1 and column minx + 1. Tiles past the edge of the band get
  // size 0, which resampling takes as missing.
  RasterTileData* readTiles(const IntEnvelope& block, int level) override {
    if (level > getBaseLevel()) return levelTiles(level);
    for (int i = 0; i < 4; ++i) {
      const int row = block.miny + i / 2, column = block.minx + i % 2;
      RasterTileData& tile = blockTiles()[i];
      tile.size = row < rows && column < columns ? kSide * kSide : 0;
      if (tile.size) std::fill_n(tile.data, tile.size, static_cast<char>(10 * row + column));
    }
    return blockTiles();
  }

  const int columns, rows;
  int left_out = -1;
  std::map<Place, int> written;
};

TEST(Pyramid, EachLevelHalvesTheOneBelow) {
  const TestBand band(5, 3, 5);
  TestPyramid pyramid(&band, 5, 3);
  pyramid.build(0);
  // The top left pixel of a tile stays that of the first tile below it.
  const std::map<Place, int> expected = {{{1, 0, 0}, 0},  {{1, 0, 1}, 2},  {{1, 0, 2}, 4},
                                         {{1, 1, 0}, 20}, {{1, 1, 1}, 22}, {{1, 1, 2}, 24},
                                         {{2, 0, 0}, 0},  {{2, 0, 1}, 4},  {{3, 0, 0}, 0},
                                         {{4, 0, 0}, 3},  {{5, 0, 0}, 9}};
  std::set<Place> places, wanted;
  for (const auto& [place, value] : pyramid.written) places.insert(place);
  for (const auto& [place, value] : expected) wanted.insert(place);
  EXPECT_EQ(places, wanted);
  // Values are compared up to level 2 only; entries above it count for their places.
  for (const auto& [place, value] : expected)
    if (std::get<0>(place) <= 2) EXPECT_EQ(pyramid.written[place], value);
}

TEST(Pyramid, StopsAtTheHighestLevelAndLeavesBlocksOut) {
  const TestBand band(20, 2, 2);  // a single tile would come at level 5
  TestPyramid pyramid(&band, 20, 2);
  pyramid.left_out = 8;  // tiles 8 to 15
  pyramid.build(0);
  std::set<Place> places, expected;
  for (const auto& [place, value] : pyramid.written) places.insert(place);
  // Tiles 8 to 15 would be columns 4 to 7 of level 1 and columns 2 and 3 of level 2, so just these
  // are absent.
  for (const int column : {0, 1, 2, 3, 8, 9}) expected.insert({1, 0, column});
  for (const int column : {0, 1, 4}) expected.insert({2, 0, column});
  EXPECT_EQ(places, expected);
}

// One tile, and nothing else in a band that says it is as large as numbers are.
class FarTile : public TestPyramid {
 public:
  // Tile numbers end at INT32_MAX - 1, so this is the third from the last.
  static constexpr int kPlace = INT32_MAX - 3;
  explicit FarTile(const GxRasterBand* band) : TestPyramid(band, 0, 0) {}
  int checkBlock(const IntEnvelope& block, int, int) override {
    // A walk over all blocks would practically never end. The count, 1001 by then, is thrown and
    // shows up as a code other than 0.
    if (++checks > 1000) throw int{checks};
    return block.contains(kPlace, kPlace) ? GXE_SUCCESS : GXE_STREAM_FINISHED;
  }
  RasterTileData* readTiles(const IntEnvelope& block, int) override {
    return block.contains(kPlace, kPlace) ? blockTiles() : nullptr;
  }
  int checks = 0;
};

TEST(Pyramid, PassesOverWhatIsEmpty) {
  TestBand band(1, 1, 1);
  band.band_width = band.band_height = INT32_MAX;
  // With tiles of one pixel the band has INT32_MAX of them each way.
  band.tile_width = band.tile_height = 1;
  FarTile pyramid(&band);
  EXPECT_EQ(code_of([&] { pyramid.build(0); }), 0);
  ASSERT_EQ(pyramid.written.size(), 1u);
  EXPECT_TRUE(pyramid.written.contains({1, FarTile::kPlace / 2, FarTile::kPlace / 2}));
}

TEST(Pyramid, CountsLevels) {
  EXPECT_EQ(Pyramid::getMaxLevel(IntEnvelope(0, 0, 0, 0)), 0);
  // Tiles 0 to 6 are seven, which become 4, 2 and 1 in three halvings. The nine below take four.
  EXPECT_EQ(Pyramid::getMaxLevel(IntEnvelope(0, 0, 6, 6)), 3);
  EXPECT_EQ(Pyramid::getMaxLevel(IntEnvelope(0, 0, 8, 0)), 4);
  const int cases[][4] = {{64, 64, 0, 1},     {65, 65, 0, 0},      {1024, 1024, 0, 4},
                          {1025, 1025, 0, 3}, {100000, 100, 1, 5}, {90, 90, 1, 0},
                          {100, 100, 1, 2}};
  for (const auto& [width, height, at_least_two, level] : cases)
    EXPECT_EQ(Pyramid::getMaxLevel(width, height, at_least_two), level) << width;
  // A band whose highest level is 0 is refused by the constructor with the same code as no band at
  // all.
  const TestBand flat(2, 2, 0);
  EXPECT_EQ(code_of([&] { TestPyramid pyramid(&flat, 2, 2); }), 17);
  EXPECT_EQ(code_of([&] { TestPyramid pyramid(nullptr, 2, 2); }), 17);
}

}  // namespace
