// An image that is larger than what its reader and its writer may hold: three bands go in line by
// line, and come back by tiles, windows and levels while memory stays bounded. JPEG tiles are
// compared with what the tools of their formats make of them.
//
// KOB_IMAGE_WIDTH=20000 is the real size; otherwise the image is a small one of the same form.
#include <sqlite3.h>
#include <sys/resource.h>

#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <iterator>

#include "tests/support/raster_table.h"

namespace {

using kob::test::new_part;
using kob::test::new_raster;
using kob::test::PartPtr;
using kob::test::RasterPtr;

constexpr int32_t kTile = 256, kLevels = 5, kBands = 3;

int32_t image_width() {
  const char* wanted = std::getenv("KOB_IMAGE_WIDTH");
  return wanted ? std::atoi(wanted) : 2000;
}
const int32_t kWidth = image_width(), kHeight = kWidth / 4 * 3;

// Slopes with a fine pattern on them, so that a tile is unlike all others. Smooth enough for JPEG.
uint8_t pixel(int32_t band, int32_t x, int32_t y) {
  // At most 60 + 63 + 3 + 30 = 156, so the cast cuts nothing off. Band 0 at (300, 100) gives 60 +
  // (8 + 3) / 2 + 0 + 5 = 70.
  return static_cast<uint8_t>(60 + (x / 37 + y / 29 + 50 * band) % 128 / 2 + ((x ^ y) & 3) +
                              x / kTile % 7 * 5);
}

// Source of the write: each call gives one line, and a band ends before the next begins. It holds
// a single line, so it adds only kWidth bytes to the memory that is measured.
struct Lines {
  static int32_t next(void* context, void** data, int32_t* length, void** mask, int32_t*) {
    auto& lines = *static_cast<Lines*>(context);
    *mask = nullptr;
    if (lines.band == kBands) return *length = 0;
    for (int32_t x = 0; x < kWidth; ++x) lines.line[x] = pixel(lines.band, x, lines.y);
    *data = lines.line.data();
    *length = kWidth;
    // With 1500 lines and three bands, 4500 calls give data and the one after them ends the image
    // with a length of zero.
    if (++lines.y == kHeight) lines.y = 0, ++lines.band;
    return 0;
  }
  int32_t band = 0, y = 0;
  // Each call overwrites this buffer and hands out a pointer into it, so a line has to be used up
  // before the next call.
  std::vector<uint8_t> line = std::vector<uint8_t>(kWidth);
};

int64_t most_memory() {  // bytes
  // This is the peak of the whole process, which doesn't fall when memory is freed; two readings
  // tell how far it rose between them. Linux counts in kilobytes, hence the shift.
  rusage used{};
  getrusage(RUSAGE_SELF, &used);
  return int64_t{used.ru_maxrss} << 10;
}

class LargeImage : public kob::test::RasterTable, public testing::WithParamInterface<int32_t> {
 protected:
  // The greatest distance of a tile's pixels from the image.
  int32_t worst(const GX_RASTILEINFO& tile, int32_t band) {
    const auto* data = static_cast<const uint8_t*>(tile.pixel_data);
    // A tile without data counts as wrong by 255, which no tolerance here allows. Otherwise an
    // empty answer would pass as a perfect one.
    int32_t worst = tile.length ? 0 : 255;
    for (int32_t i = 0; tile.length && i < kTile * kTile; ++i) {
      const int32_t x = tile.column * kTile + i % kTile, y = tile.row * kTile + i / kTile;
      // Tiles at the right and lower edges reach beyond the image: at a width of 2000 the last
      // column covers 1792 to 2047, and nothing from 2000 on can be compared.
      if (x >= kWidth || y >= kHeight) continue;
      worst = std::max(worst, std::abs(data[i] - pixel(band, x, y)));
      // Taken from the decoded pixels and not from pixel(), because lossy compression can move the
      // extremes that the statistics of the band are compared with.
      if (band == 0) least_ = std::min(least_, data[i]), greatest_ = std::max(greatest_, data[i]);
    }
    return worst;
  }

  // Level 1 is the rounded mean of four.
  static int32_t worst_mean(const GX_RASTILEINFO& tile, int32_t band) {
    const auto* data = static_cast<const uint8_t*>(tile.pixel_data);
    int32_t worst = tile.length ? 0 : 255;
    for (int32_t i = 0; tile.length && i < kTile * kTile; ++i) {
      const int32_t x = 2 * (tile.column * kTile + i % kTile),
                    y = 2 * (tile.row * kTile + i / kTile);
      if (x + 1 >= kWidth || y + 1 >= kHeight) continue;
      const int32_t sum = pixel(band, x, y) + pixel(band, x + 1, y) + pixel(band, x, y + 1) +
                          pixel(band, x + 1, y + 1);
      // Adding 2 before the division rounds to the nearest, halves upwards: a sum of 281 gives 70,
      // and 282 gives 71.
      worst = std::max(worst, std::abs(data[i] - (sum + 2) / 4));
    }
    return worst;
  }

  // A stored tile as another program reads it.
  std::string decoded_elsewhere(int32_t compression, int32_t band, int32_t row, int32_t column) {
    // SQLite alone opens the store, not the library under test, so the bytes are those that were
    // stored. The band is given by its id, not by its place in the list.
    sqlite3* store = nullptr;
    sqlite3_stmt* tile = nullptr;
    EXPECT_EQ(sqlite3_open_v2(path_.c_str(), &store, SQLITE_OPEN_READONLY, nullptr), SQLITE_OK);
    const std::string sql =
        "SELECT data FROM kob_raster_tiles WHERE level = 0 AND band_id = " + std::to_string(band) +
        " AND row = " + std::to_string(row) + " AND col = " + std::to_string(column);
    EXPECT_EQ(sqlite3_prepare_v2(store, sql.c_str(), -1, &tile, nullptr), SQLITE_OK);
    EXPECT_EQ(sqlite3_step(tile), SQLITE_ROW);
    const bool is_jpeg = compression == GX_COMPRESSION_JPEG;
    const std::string from = folder_.file(is_jpeg ? "tile.jpg" : "tile.jp2"),
                      to = folder_.file("tile.pgm");
    const auto* bytes = static_cast<const char*>(sqlite3_column_blob(tile, 0));
    std::ofstream(from, std::ios::binary)
        .write(bytes + 1, sqlite3_column_bytes(tile, 0) - 1);  // behind the mark of the form
    // The blob belongs to the statement, so it has to be written out before this.
    sqlite3_finalize(tile);
    sqlite3_close(store);
    // The pixels are compared byte by byte, so the JPEG decoder is told which DCT to use; another
    // one may round differently.
    const std::string command = is_jpeg ? "djpeg -dct int -outfile '" + to + "' '" + from + "'"
                                        : "opj_decompress -i '" + from + "' -o '" + to + "'";
    EXPECT_EQ(std::system((command + " >/dev/null 2>&1").c_str()), 0) << command;
    std::ifstream file(to, std::ios::binary);
    const std::string all{std::istreambuf_iterator<char>(file), {}};
    // The header of a PGM has no fixed length, but the pixels come last, so the final 65536 bytes
    // are the tile. A file that is too short gives an empty text.
    return all.size() > kTile * kTile ? all.substr(all.size() - kTile * kTile) : "";
  }

  uint8_t least_ = 255, greatest_ = 0;  // of the first band, as it was read
};

TEST_P(LargeImage, ComesBackWithinBoundedMemory) {
  const int32_t compression = GetParam();
  const int64_t before = most_memory();
  Lines lines;
  const RasterPtr raster = new_raster();
  const GX_ENVELOPE extent{0, 1.0 - kHeight, kWidth - 1.0, 0};
  GX_rasterattr_set_image_size(raster.get(), kWidth, kHeight, kBands);
  GX_rasterattr_set_tile_size(raster.get(), kTile, kTile);
  GX_rasterattr_set_pixel_type(raster.get(), GX_PIXEL_UINT8);
  GX_rasterattr_set_extent(raster.get(), &extent);
  GX_rasterattr_set_compression_type(raster.get(), compression);
  GX_rasterattr_set_pyramid_info(raster.get(), kLevels, 0, GX_INTERPOLATION_BILINEAR);
  clntRasterAttr::setBinFunction(raster.get(), GX_BIN_FUNCTION_AUTO, 0, nullptr);
  GX_rasterattr_set_callback(raster.get(), Lines::next, &lines);
  ASSERT_EQ(write(raster.get()), GXE_SUCCESS) << why_;

  const RasterPtr value = fetched(1);
  GX_RASBANDINFO** bands = nullptr;
  int32_t count = 0;
  ASSERT_EQ(GX_rasterattr_get_rasterband_info_list(value.get(), &bands, &count), GXE_SUCCESS);
  ASSERT_EQ(count, kBands);
  // Tiles name their band by id, while pixel() wants its place from 0. The search relies on each
  // tile having an id that is in the list.
  const auto band_of = [&](const GX_RASTILEINFO& tile) {
    int32_t band = 0;
    while (bands[band]->band_id != tile.band_id) ++band;
    return band;
  };
  const int32_t tolerance = compression == GX_COMPRESSION_LZ77 ? 0 : 24;
  // Rounded up, so that the cut tiles count: 2000 by 1500 pixels give 8 by 6 tiles, and 144 for
  // three bands.
  const int32_t across = (kWidth + kTile - 1) / kTile, down = (kHeight + kTile - 1) / kTile;

  int64_t tiles = 0;
  int32_t difference = 0;
  for_each_tile(nullptr, [&](const GX_RASTILEINFO& tile) {
    ++tiles;
    difference = std::max(difference, worst(tile, band_of(tile)));
  });
  EXPECT_EQ(tiles, int64_t{across} * down * kBands);
  EXPECT_LE(difference, tolerance);

  PartPtr part = new_part();
  const int32_t second = 2;
  GX_rasconstraint_set_bands(part.get(), 1, &second);
  // Counted in tiles, both ends included: columns 5 to 7 and rows 4 to 5 of the small image, the
  // six in the corner where tiles are cut.
  GX_rasconstraint_set_envelope(part.get(), across - 3, down - 2, across - 1, down - 1);
  tiles = difference = 0;
  for_each_tile(part.get(), [&](const GX_RASTILEINFO& tile) {
    ++tiles;
    EXPECT_EQ(band_of(tile), 1);
    difference = std::max(difference, worst(tile, 1));
  });
  EXPECT_EQ(tiles, 6);
  EXPECT_LE(difference, tolerance);

  part = new_part();
  GX_rasconstraint_set_level(part.get(), 1);
  difference = 0;
  for_each_tile(part.get(), [&](const GX_RASTILEINFO& tile) {
    difference = std::max(difference, worst_mean(tile, band_of(tile)));
  });
  EXPECT_LE(difference, 2 * tolerance);

  double least = 0, greatest = 0;
  ASSERT_EQ(GX_rasbandinfo_get_stats_min(bands[0], &least), GXE_SUCCESS);
  ASSERT_EQ(GX_rasbandinfo_get_stats_max(bands[0], &greatest), GXE_SUCCESS);
  EXPECT_EQ(least, least_);
  EXPECT_EQ(greatest, greatest_);

  // Whatever the size of the image.
  EXPECT_LT((most_memory() - before) >> 20, 500) << "MB";
  const bool is_jpeg = compression == GX_COMPRESSION_JPEG;
  const char* has_tool = is_jpeg ? "command -v djpeg" : "command -v opj_decompress";
  // Without the tool of the format the test ends here, after all checks that need none.
  if (compression == GX_COMPRESSION_LZ77 || std::system(has_tool)) return;
  const int32_t id = bands[1]->band_id;
  part = new_part();
  GX_rasconstraint_set_bands(part.get(), 1, &second);
  GX_rasconstraint_set_envelope(part.get(), 2, 1, 2, 1);
  std::string ours;
  for_each_tile(part.get(), [&](const GX_RASTILEINFO& tile) {
    ours.assign(static_cast<char*>(tile.pixel_data), kTile * kTile);
  });
  EXPECT_TRUE(decoded_elsewhere(compression, id, 1, 2) == ours);
}

INSTANTIATE_TEST_SUITE_P(Compressions, LargeImage,
                         testing::Values(GX_COMPRESSION_LZ77, GX_COMPRESSION_JPEG,
                                         GX_COMPRESSION_JP2));

}  // namespace
