// Images of every kind go into a SQLite store, by every way that there is, and come back the same:
// whole, by bands, by windows and by the levels of their pyramids.
#include <array>
#include <cstdio>
#include <fstream>
#include <sstream>

#include "tests/support/raster_table.h"

namespace {

using kob::test::get_pixel;
using kob::test::new_part;
using kob::test::new_raster;
using kob::test::PartPtr;
using kob::test::Picture;
using kob::test::RasterPtr;
using kob::test::Source;

// Pictures painted in memory are written to a table as rasters and compared with what is read
// back. A Picture holds the expected cells, with kNone where a pixel is missing, and a Source
// built on it says how the pixels are handed over and stored. Rows are expected to be numbered
// from 1 in the order of writing, so tests that write several rasters keep an id that goes up
// after each successful write. Some tests go below whole images: they count stored tiles, take
// tiles from the stream one by one, or compare pyramid levels with halved pictures.
class RasterImages : public kob::test::RasterTable {};

// The first two types put several pixels into one byte; the others take whole bytes.
constexpr int32_t kTypes[] = {GX_PIXEL_1BIT,   GX_PIXEL_4BIT,  GX_PIXEL_UINT8,  GX_PIXEL_INT8,
                              GX_PIXEL_UINT16, GX_PIXEL_INT16, GX_PIXEL_UINT32, GX_PIXEL_INT32,
                              GX_PIXEL_REAL32, GX_PIXEL_REAL64};

// Ten types, three ways and two compressions make 60 rasters in one table. Before a write id is
// the number of rows so far, which also varies the painting; after ++id it is the row just
// written.
TEST_F(RasterImages, ComeBackInEveryType) {
  int64_t id = 0;
  for (const int32_t type : kTypes)
    for (const Source::Way way : {Source::kLines, Source::kBlocks, Source::kTiles})
      for (const int32_t compression : {GX_COMPRESSION_NONE, GX_COMPRESSION_LZ77}) {
        SCOPED_TRACE(testing::Message() << type << " " << way << " " << compression);
        Picture picture(150, 101, 2, type);
        picture.paint(static_cast<int32_t>(id));
        // Two of three cells in this rectangle lose their pixel, in both bands alike: at (30, 20)
        // the sum is 50 and the cell goes, at (31, 20) it is 51 and the cell stays.
        for (int32_t y = 20; y < 90; ++y)
          for (int32_t x = 30; x < 140; ++x)
            if ((x + y) % 3)  // a hole that leaves no pixel of one tile, and some of others
              picture.at(0, x, y) = picture.at(1, x, y) = Picture::kNone;
        Source source(picture, way);
        source.compression = compression;
        source.masked = true;
        // A failed write has to end the test, because id would no longer match the rows that
        // follow.
        ASSERT_EQ(write(source), GXE_SUCCESS) << why_;
        EXPECT_EQ(read(++id).differences(picture), 0u);
      }
}

// An application's three 8-bit bands by pixel are stored by pixel or by band; other types by band.
TEST_F(RasterImages, ComeBackFromPixelsOfSeveralBands) {
  // The type and number of bands an application hands over, and whether the store keeps the bands
  // of a pixel together.
  struct Case {
    int32_t bands, type;
    bool stored_by_pixel;
  };
  int64_t id = 0;
  for (const Case& c : {Case{3, GX_PIXEL_UINT8, true}, Case{3, GX_PIXEL_UINT8, false},
                        Case{4, GX_PIXEL_INT16, false}, Case{2, GX_PIXEL_REAL64, false}})
    for (const Source::Way way : {Source::kLines, Source::kBlocks}) {
      SCOPED_TRACE(testing::Message() << c.bands << " " << c.type << " " << way);
      Picture picture(150, 101, c.bands, c.type);
      picture.paint(static_cast<int32_t>(id));
      Source source(picture, way);
      source.by_pixel = true;
      // With four cases and two ways, tells_order below is false just once: for the case stored by
      // pixel that comes as lines. The other seven state the order.
      source.stored_by_pixel = c.stored_by_pixel;
      // 101 lines are no multiple of 7, so the image can't be divided into equal portions.
      source.lines_at_once = 7;
      // It is enough to say how they shall be stored.
      source.tells_order = !c.stored_by_pixel || way == Source::kBlocks;
      ASSERT_EQ(write(source), GXE_SUCCESS) << why_;
      EXPECT_EQ(read(++id).differences(picture), 0u);
    }
}

// Whole bands have lengths that fit lines of all three, too. Blocks have each band by itself.
TEST_F(RasterImages, OfBandsAfterEachOtherAreNotStoredSideBySide) {
  // The height is a multiple of 3 on purpose: 99 lines of one band are as long as 33 lines of
  // three bands, so the length of a portion doesn't tell which of the two it is.
  Picture picture(150, 99, 3);
  picture.paint(1);
  Source blocks(picture, Source::kBlocks), lines(picture);
  blocks.stored_by_pixel = lines.stored_by_pixel = true;
  // One portion is a whole band, so the bands come one after the other.
  lines.lines_at_once = picture.height;
  ASSERT_EQ(write(blocks), GXE_SUCCESS) << why_;
  EXPECT_EQ(write(lines), GXE_INVALID_PARAMETER);
  // The error code alone could have other causes, so the text is checked as well.
  EXPECT_NE(why_.find("can't be stored side by side"), std::string::npos) << why_;
  // The refused write came after the good one and must leave row 1 as it was.
  EXPECT_EQ(read(1).differences(picture), 0u);
}

TEST_F(RasterImages, ComeBackNearlyFromJpeg) {
  Picture picture(200, 130, 1);
  // Slow waves lose little when they are packed. The values stay between 128 - 120 = 8 and 128 +
  // 120 = 248, so none is cut off at the ends of 8 bits.
  for (int32_t y = 0; y < picture.height; ++y)
    for (int32_t x = 0; x < picture.width; ++x)
      picture.at(0, x, y) = std::floor(128 + 60 * std::sin(x * 0.05) + 60 * std::cos(y * 0.04));
  int64_t id = 0;
  for (const int32_t compression : {GX_COMPRESSION_JPEG, GX_COMPRESSION_JP2})
    for (const Source::Way way : {Source::kLines, Source::kBlocks, Source::kTiles}) {
      Source source(picture, way);
      source.compression = compression;
      ASSERT_EQ(write(source), GXE_SUCCESS) << why_;
      // JPEG gives back values near the painted ones, so the comparison gets a tolerance of 12.
      EXPECT_EQ(read(++id).differences(picture, 12), 0u) << compression << " " << way;
    }
}

// It doesn't get smaller, whatever packs it.
TEST_F(RasterImages, OfNoiseComeBack) {
  // A tolerance of 0 asks for the very same pixels, which the LZ77 and JP2 cases must give.
  struct Case {
    int32_t compression, quality;
    double tolerance;
  };
  int64_t id = 0;
  for (const Case& c : {Case{GX_COMPRESSION_LZ77, 0, 0}, Case{GX_COMPRESSION_JP2, 0, 0},
                        Case{GX_COMPRESSION_JPEG, 95, 30}, Case{GX_COMPRESSION_JPEG, 100, 3}})
    for (const int32_t tile : {8, 9, 64, 256})
      for (const int32_t bands : {1, 3}) {
        SCOPED_TRACE(testing::Message() << c.compression << " " << c.quality << " " << tile);
        Picture picture(150, 140, bands);
        picture.paint(static_cast<int32_t>(id));
        // Pixels become black or white: 127 turns into 0 and 128 into 255.
        if (c.compression == GX_COMPRESSION_JP2)  // dots
          for (double& pixel : picture.pixels) pixel = pixel < 128 ? 0 : 255;
        Source source(picture);
        source.compression = c.compression;
        source.quality = c.quality;
        source.tile = tile;
        source.by_pixel = source.stored_by_pixel = bands == 3;
        // The raster is described here, not by write(source), so that a pyramid can be added
        // before it is written.
        const RasterPtr raster = new_raster();
        source.describe(raster.get());
        GX_rasterattr_set_pyramid_info(raster.get(), 3, 0, GX_INTERPOLATION_NEAREST);
        ASSERT_EQ(write(raster.get()), GXE_SUCCESS) << why_;
        // Three bands with a loss may differ by the full range of 8 bits, so these cases check
        // little more than that the image can be read. One band at quality 100 keeps its tolerance
        // of 3, and a tolerance of 0 stays 0 for any number of bands.
        const double tolerance = bands == 3 && c.tolerance ? 255 : c.tolerance;  // halved colours
        EXPECT_EQ(read(++id).differences(picture, tolerance), 0u);

        // As they are stored they may need more room than a program has for a decoded one.
        fetch(id);
        ASSERT_EQ(GXS_stream_query_raster_tile(stream_, nullptr), GXE_SUCCESS);
        // Room for a decoded tile: a byte for each pixel of each band, then one bit for each cell,
        // rounded up to bytes. A tile of 9 with three bands needs 243 + (81 + 7) / 8 = 254 bytes.
        const auto size = static_cast<size_t>(tile) * tile * bands + (tile * tile + 7) / 8;
        std::vector<char> pixels(size);
        GX_RASTILEINFO* stored = nullptr;
        ASSERT_EQ(GX_rastileinfo_create(&stored), GXE_SUCCESS);
        int32_t status = 0, count = 0;
        // A tile that is too big for the buffer doesn't end the loop, since the second call
        // replaces the status. Any other status but success does.
        while (!status) {
          // This is set anew on each pass, because the branch for big tiles leaves it null.
          stored->pixel_data = pixels.data();
          status = GXS_stream_get_raster_tile(stream_, stored);
          if (!status) EXPECT_LE(static_cast<size_t>(stored->length), size);
          if (status == GXE_RASTER_BUFFER_TOO_SMALL) {
            // Without a buffer of the caller's the same tile is asked for again, and its length
            // must really be more than the room there was.
            stored->pixel_data = nullptr;
            status = GXS_stream_get_raster_tile(stream_, stored);
            EXPECT_GT(static_cast<size_t>(stored->length), size);
          }
          // A tile that took two calls counts once, as this looks at the last status.
          count += !status;
        }
        EXPECT_EQ(status, GXE_STREAM_FINISHED);
        // Tiles at the right and lower edges count even when the image fills them partly, so both
        // divisions round up: a tile of 64 gives 3 * 3 = 9, a tile of 9 gives 17 * 16 = 272. Three
        // bands by pixel share their tiles and add none.
        EXPECT_EQ(count, ((150 + tile - 1) / tile) * ((140 + tile - 1) / tile));
        GX_rastileinfo_free(stored);
      }
}

// The user has seen enough: what was read by then is the image.
TEST_F(RasterImages, EndWhereTheUserCancelsThem) {
  // The image is one row of 80 tiles of 16 by 16 cells, enough for ten blocks of eight tiles.
  Picture picture(8 * 16 * 10, 16);
  picture.paint(1);
  Source source(picture, Source::kBlocks);
  source.tile = 16;
  // Calls count from 0, so calls 0 to 4 deliver their blocks and the sixth one stops: 5 * 8 = 40
  // of the 80 tiles are stored.
  source.fails_at = 5;
  // The number is too big for a signed 32-bit integer and becomes negative by the cast. With this
  // failure the write succeeds and keeps what it has.
  source.failure = static_cast<int32_t>(0x80041026);
  ASSERT_EQ(write(source), GXE_SUCCESS) << why_;
  // Tiles of higher levels would spoil the count, so it is limited to level 0.
  EXPECT_EQ(count("kob_raster_tiles WHERE level = 0"), 5 * 8);
}

// Nothing but Python's own modules: STORE WIDTH HEIGHT
constexpr char kReader[] = R"(
import sqlite3
import struct
import sys
import zlib

width, height = int(sys.argv[2]), int(sys.argv[3])
image = [[None] * width for _ in range(height)]
tiles = sqlite3.connect(sys.argv[1]).execute(
    "SELECT t.row, t.col, b.tile_width, b.tile_height, t.data FROM kob_raster_tiles t "
    "JOIN kob_raster_bands b USING (band_id) WHERE t.level = 0 AND b.band_number = 1"
)
for row, column, across, down, data in tiles:
    count = across * down
    tile = zlib.decompress(data)
    pixels = struct.unpack(">%dH" % count, tile[: 2 * count])
    valid = tile[2 * count :]  # a bit for each pixel, or nothing when all are valid
    for i, pixel in enumerate(pixels):
        x, y = column * across + i % across, row * down + i // across
        if x < width and y < height and (not valid or valid[i // 8] >> (7 - i % 8) & 1):
            image[y][x] = pixel
for line in image:
    print(*("-" if pixel is None else pixel for pixel in line))
)";

// The script relies on the stored form of a tile: a zlib stream with 16-bit pixels, high byte
// first, line by line, then an optional mask whose highest bit is the first pixel. For pixel 10 it
// looks at byte 1 and shifts by 7 - 2 = 5. A change to that form has to be made in the script too.
TEST_F(RasterImages, AreReadByOtherPrograms) {
  KOB_ONLY_SQLITE("it reads the file");
  Picture picture(150, 101, 1, GX_PIXEL_UINT16);
  picture.paint(3);
  for (int32_t i = 0; i < 100; ++i) picture.at(0, i, i) = Picture::kNone;
  Source source(picture);
  source.masked = true;
  ASSERT_EQ(write(source), GXE_SUCCESS) << why_;
  // This text has to match the script's output to the letter: a dash for a missing pixel, one
  // space between cells and a line break after the last.
  std::ostringstream expected;
  for (int32_t y = 0; y < picture.height; ++y)
    for (int32_t x = 0; x < picture.width; ++x) {
      const double pixel = picture.at(0, x, y);
      std::isnan(pixel) ? expected << "-" : expected << static_cast<int>(pixel);
      expected << (x + 1 < picture.width ? " " : "\n");
    }
  const std::string script = folder_.file("read_tiles.py");
  // The unnamed stream is closed at the end of this statement, so the whole script is on disk
  // before Python starts.
  std::ofstream(script) << kReader;
  // The quotes keep paths with spaces in one piece. The size repeats that of the picture above and
  // must change with it.
  const std::string command = "python3 '" + script + "' '" + path_ + "' 150 101";
  FILE* program = popen(command.c_str(), "r");
  ASSERT_NE(program, nullptr);
  std::string printed;
  // All output is read before pclose, or the script could fail on a closed pipe. fread gives 0 at
  // the end.
  char text[4096];
  while (const size_t length = fread(text, 1, sizeof text, program)) printed.append(text, length);
  // An error in the script, such as a tile that can't be unpacked, shows as an exit code other
  // than 0.
  EXPECT_EQ(pclose(program), 0);
  EXPECT_TRUE(printed == expected.str());
}

// --- Levels -------------------------------------------------------------------------------------

TEST_F(RasterImages, HaveLevelsOfMeans) {
  // A max_level of -1 leaves the number of levels to the store.
  struct Case {
    int32_t width, height, max_level;
    double origin_x, origin_y;  // of the grid, from the first cell
  };
  int64_t id = 0;
  for (const Case& c :
       {Case{700, 450, 3, 0, 0}, Case{1500, 900, -1, 0, 0}, Case{65, 64, 2, 0, 0},
        Case{700, 450, 4, -37, 51}, Case{700, 450, 3, 130, -77}, Case{1500, 900, 5, 333, -1},
        Case{700, 450, 4, -6400037, 9600051}})  // a part of the world's grid
    for (const Source::Way way : {Source::kLines, Source::kBlocks}) {
      SCOPED_TRACE(testing::Message() << c.width << " " << c.origin_x << " " << way);
      Picture picture(c.width, c.height, 2);
      picture.paint(static_cast<int32_t>(id));
      // The smallest picture is 65 by 64, so a diagonal of 64 cells fits into every case.
      for (int32_t i = 0; i < 64; ++i) picture.at(0, i, i) = picture.at(1, i, i) = Picture::kNone;
      Source source(picture, way);
      source.masked = true;
      const RasterPtr raster = new_raster();
      source.describe(raster.get(), 1000, 2000);
      // Cases without a shift keep the origin that describe gave. The test looks at x alone, which
      // is enough as no case shifts y by itself.
      if (c.origin_x)
        GX_rasterattr_set_image_origin(raster.get(), 1000 + c.origin_x, 2000 + c.origin_y);
      ASSERT_EQ(
          GX_rasterattr_set_pyramid_info(raster.get(), c.max_level, 0, GX_INTERPOLATION_BILINEAR),
          GXE_SUCCESS);
      ASSERT_EQ(write(raster.get()), GXE_SUCCESS) << why_;
      EXPECT_EQ(read(++id).differences(picture), 0u);
      int32_t highest = 0, skips = 0;
      GX_rasterattr_get_max_level(fetched(id).get(), &highest, &skips);
      // For 1500 by 900 cells the store is expected to choose four levels.
      EXPECT_EQ(highest, c.max_level < 0 ? 4 : c.max_level);
      // The place of the image's first cell in the grid. Coordinates go up while rows go down, so
      // x changes its sign and y doesn't: an origin at (-37, 51) from the first cell puts that
      // cell at column 37 and row 51.
      int32_t left = -static_cast<int32_t>(c.origin_x), top = static_cast<int32_t>(c.origin_y);
      for (int32_t level = 1; level <= highest; ++level) {
        // A level is made from the one below it, so the levels have to be checked in rising order.
        picture = picture.halved(left, top);
        EXPECT_EQ(read(id, level).differences(picture), 0u) << level;
      }
    }
}

// The tiles of a block are numbered from 0 to 40,959 again and again.
TEST_F(RasterImages, HaveAnyNumberOfTiles) {
  int64_t id = 0;
  // At 8 cells a tile there are 160 rows of 256 tiles, then of 257: the first image uses up the
  // numbers exactly, the second has to start them again.
  for (const int32_t width : {2048, 2056}) {  // 40,960 tiles, and 160 more
    Picture picture(width, 1280);
    picture.paint(width);
    Source source(picture);
    source.tile = 8;
    ASSERT_EQ(write(source), GXE_SUCCESS) << why_;
    EXPECT_EQ(read(++id).differences(picture), 0u) << width;
  }
}

// --- Parts --------------------------------------------------------------------------------------

using Place = std::array<int32_t, 3>;  // band, row and column

// The tiles of a window in the order that is asked for.
std::vector<Place> places(int32_t interleave, const std::vector<int32_t>& bands, int32_t minx,
                          int32_t miny, int32_t maxx, int32_t maxy) {
  // The list is made by band, row and column, which is already the order for whole bands.
  std::vector<Place> all;
  for (const int32_t band : bands)
    for (int32_t row = miny; row <= maxy; ++row)
      for (int32_t column = minx; column <= maxx; ++column) all.push_back({band, row, column});
  // Arrays compare from their first element on, so the order of the fields is the order of the
  // tiles. For bands 1 and 3 in columns 1 and 2 of one row, BIP gives both bands of column 1 and
  // then both of column 2; BIL gives both columns of band 1 and then those of band 3.
  const auto key = [&](const Place& p) {
    return interleave == GX_INTERLEAVE_BIP   ? Place{p[1], p[2], p[0]}
           : interleave == GX_INTERLEAVE_BIL ? Place{p[1], p[0], p[2]}
                                             : p;
  };
  std::ranges::stable_sort(all, {}, key);
  return all;
}

TEST_F(RasterImages, AreReadByWindowsAndBands) {
  Picture picture(600, 500, 4);
  picture.paint(5);
  // With tiles of 64 cells this empties rows 2 to 4 of columns 2 to 5 in all four bands. Columns 1
  // and 6 are hit in part and keep some pixels.
  for (int32_t y = 128; y < 320; ++y)  // tiles that are not stored
    for (int32_t x = 100; x < 400; ++x)
      for (int32_t band = 0; band < 4; ++band) picture.at(band, x, y) = Picture::kNone;
  Source source(picture);
  source.masked = true;
  const RasterPtr raster = new_raster();
  source.describe(raster.get());
  // Level 1 is left out of the pyramid, which the last checks of this test depend on.
  GX_rasterattr_set_pyramid_info(raster.get(), 3, 1, GX_INTERPOLATION_NEAREST);
  ASSERT_EQ(write(raster.get()), GXE_SUCCESS) << why_;

  fetch(1);
  const RasterPtr value = new_raster();
  ASSERT_EQ(GX_stream_get_raster(stream_, 1, value.get()), GXE_SUCCESS);
  GX_RASBANDINFO** list = nullptr;
  int32_t count = 0;
  // Tiles name their band by id, so this list is needed to get back to band numbers.
  ASSERT_EQ(GX_rasterattr_get_rasterband_info_list(value.get(), &list, &count), GXE_SUCCESS);
  ASSERT_EQ(count, 4);
  for (const int32_t interleave : {GX_INTERLEAVE_BSQ, GX_INTERLEAVE_BIP, GX_INTERLEAVE_BIL})
    for (const std::vector<int32_t>& wanted : {std::vector<int32_t>{3, 1}, {2}, {1, 2, 3, 4}, {}}) {
      SCOPED_TRACE(testing::Message() << interleave << " " << wanted.size());
      const PartPtr part = new_part();
      std::vector<int32_t> bands = wanted;
      GX_rasconstraint_set_bands(part.get(), int32_t(bands.size()), bands.data());
      GX_rasconstraint_set_interleave(part.get(), interleave);
      // Both ends belong to the window: columns 1 to 7 and rows 2 to 5 are 28 tiles of a band.
      GX_rasconstraint_set_envelope(part.get(), 1, 2, 7, 5);
      // No bands means all of them, and tiles come by rising band number whatever order was asked
      // for: 3, 1 comes as 1, 3.
      if (bands.empty()) bands = {1, 2, 3, 4};
      std::ranges::sort(bands);
      std::vector<Place> came;
      for_each_tile(part.get(), [&](const GX_RASTILEINFO& tile) {
        int32_t band = 0;
        while (band < 4 && list[band]->band_id != tile.band_id) ++band;
        // Tiles without pixels are noted as well, since they too must come in their place.
        came.push_back({band + 1, tile.row, tile.column});
        // The last cell of the tile's first line, which is pixel 63 of its data. The farthest is
        // (511, 320), still inside the picture.
        const auto x = tile.column * 64 + 63, y = tile.row * 64;
        const double expected = picture.at(band, x, y);
        // A missing pixel may belong to a tile with no data at all, so nothing of it is touched.
        if (std::isnan(expected)) return;
        ASSERT_GT(tile.length, 0);
        EXPECT_EQ(get_pixel(static_cast<char*>(tile.pixel_data), 63, GX_PIXEL_UINT8), expected);
      });
      EXPECT_EQ(came, places(interleave, bands, 1, 2, 7, 5));
    }

  // Each question gets a part of its own, so one wrong setting can't hide behind another.
  const auto ask = [&](auto change) {
    const PartPtr part = new_part();
    change(part.get());
    return GX_stream_query_raster_tile(stream_, part.get());
  };
  const int32_t unknown = 5;
  EXPECT_EQ(ask([&](auto* part) { GX_rasconstraint_set_bands(part, 1, &unknown); }),
            GXE_BAND_SEQUENCE_NOT_FOUND);
  // 600 by 500 cells are tile columns 0 to 9 and rows 0 to 7, so column 10 is the first one
  // outside.
  EXPECT_EQ(ask([](auto* part) { GX_rasconstraint_set_envelope(part, 0, 0, 10, 7); }),
            GXE_INVALID_ENVELOPE);
  // Level 1 was skipped and level 4 is above the top; level 3 is there.
  EXPECT_EQ(ask([](auto* part) { GX_rasconstraint_set_level(part, 1); }), GXE_INVALID_PARAMETER);
  EXPECT_EQ(ask([](auto* part) { GX_rasconstraint_set_level(part, 4); }), GXE_INVALID_PARAMETER);
  EXPECT_EQ(ask([](auto* part) { GX_rasconstraint_set_level(part, 3); }), GXE_SUCCESS);
}

}  // namespace
