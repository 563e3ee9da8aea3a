// Images in a SQLite store are changed: neighbours are put beside them, parts taken away, and what
// belongs to them is replaced without new pixels.
#include <numeric>

#include "base/raster/statistics.h"
#include "tests/support/raster_table.h"

namespace {

using kob::test::new_raster;
using kob::test::Picture;
using kob::test::RasterPtr;
using kob::test::Source;

// Tests that change rasters stored in the photos table and compare the outcome cell by cell. A
// test paints Pictures in memory, writes them with put() or write(), and reads the row back at
// full size and often at its reduced levels. What it should find comes from a model in memory,
// which merged() and halved() work out without the store. put() and way_into_tile() both go by
// tile_, so a test sets it before it writes. The later tests are mostly about metadata, levels,
// colormaps, names and statistics, changed by writing a raster that has no pixels described.
class RasterChanges : public kob::test::RasterTable {
 protected:
  // One more image for row 1, with its first cell at a place of the map.
  int32_t put(const Picture& picture, int32_t left, int32_t top, int32_t mosaic = GX_MOSAIC_NONE,
              Source::Way way = Source::kLines) {
    Source source(picture, way);
    source.masked = true;
    source.tile = tile_;
    const RasterPtr raster = new_raster();
    source.describe(raster.get(), left, top);
    GX_rasterattr_set_mosaic_mode(raster.get(), mosaic);
    GX_rasterattr_set_pyramid_info(raster.get(), kLevels, 0, GX_INTERPOLATION_BILINEAR);
    // The || binds closer than the ?:, so a mosaic goes to row 1, and so does a plain image once
    // the table has a row. Into an empty table it is written with row 0, as a new one. This counts
    // on GX_MOSAIC_NONE being 0.
    return write(raster.get(), mosaic || count("photos") ? 1 : 0);
  }
  // In C++ % keeps the sign of its left side, hence the second round. With tiles of 64, x = -100
  // gives -36, then 28: an image that starts 100 cells left of the grid's origin begins 28 cells
  // into a tile.
  int32_t way_into_tile(int32_t x) const { return (x % tile_ + tile_) % tile_; }

  static constexpr int32_t kLevels = 5;
  int32_t tile_ = 64;  // with small ones only the levels above what changed are made anew
};

// Two images as one; where both have a pixel, that of `second`.
Picture merged(const Picture& first, const Picture& second, int32_t dx, int32_t dy) {
  // The corner of the result lies left of or above `first` when dx or dy is negative. A second
  // image 130 wide at dx = -100 beside a first one 300 wide gives left = -100 and a width of
  // max(300, 30) + 100 = 400.
  const int32_t left = std::min(0, dx), top = std::min(0, dy);
  Picture all(std::max(first.width, dx + second.width) - left,
              std::max(first.height, dy + second.height) - top, first.bands, first.type);
  // Cells without a value (NaN) are skipped, so a hole in one image never wipes out a pixel of the
  // other.
  const auto add = [&](const Picture& from, int32_t x0, int32_t y0) {
    for (int32_t band = 0; band < from.bands; ++band)
      for (int32_t y = 0; y < from.height; ++y)
        for (int32_t x = 0; x < from.width; ++x)
          if (!std::isnan(from.at(band, x, y))) all.at(band, x + x0, y + y0) = from.at(band, x, y);
  };
  // The order matters: `second` is added last and so wins where both have a pixel. Subtracting
  // left and top moves both images into the result, so that no index is negative.
  add(first, -left, -top);
  add(second, dx - left, dy - top);
  return all;
}

// Merges a second image into the first from several sides and checks the pixels, then each level.
// Both ways of handing over the pixels are tried, each with its own tile size.
TEST_F(RasterChanges, NeighboursBecomeOneImage) {
  struct Case {
    int32_t dx, dy, width, height;  // of the second image
  };
  // In turn the second image reaches out to the right, lies wholly inside, overlaps 30 columns on
  // the left, covers the top and both sides, and fills one tile of 64 exactly.
  for (const Case& c : {Case{250, 40, 200, 100}, Case{10, 20, 30, 100}, Case{-100, 0, 130, 200},
                        Case{-30, -330, 500, 400}, Case{64, 128, 64, 64}})
    for (const Source::Way way : {Source::kLines, Source::kBlocks}) {
      SCOPED_TRACE(testing::Message() << c.dx << " " << c.dy << " " << way);
      tile_ = way == Source::kLines ? 64 : 16;
      // Without rows the next put() inserts again, and the image is read as row 1.
      ASSERT_EQ(delete_rows(), GXE_SUCCESS);
      Picture first(300, 200, 2), second(c.width, c.height, 2);
      first.paint(1);
      second.paint(2);
      // Holes from (0, 0) to (19, 38), which fit into the smallest of the second images. The
      // pixels of the first must show through them after the merge.
      for (int32_t i = 0; i < 20; ++i)
        second.at(0, i, 2 * i) = second.at(1, i, 2 * i) = Picture::kNone;
      ASSERT_EQ(put(first, 1000, 5000), GXE_SUCCESS) << why_;
      // Rows count downwards but the map's y grows upwards, so dy is subtracted: dy = 40 puts the
      // top row at 4960.
      ASSERT_EQ(put(second, 1000 + c.dx, 5000 - c.dy, GX_MOSAIC_MERGE, way), GXE_SUCCESS) << why_;
      Picture all = merged(first, second, c.dx, c.dy);
      EXPECT_EQ(read(1).differences(all), 0u);
      // The tile grid stays where the first image began, while the merged image may start before
      // it. How cells pair up when they are halved depends on this offset, so the model needs it
      // as well as the pixels. For dx = -30 it is 34 with tiles of 64 and 2 with tiles of 16.
      int32_t left = way_into_tile(std::min(0, c.dx)), top = way_into_tile(std::min(0, c.dy));
      for (int32_t level = 1; level <= kLevels; ++level) {
        all = all.halved(left, top);
        EXPECT_EQ(read(1, level).differences(all), 0u) << level;
      }
    }
}

// A column or row without a width tells nothing of its cells: the other image does.
TEST_F(RasterChanges, SingleColumnsAndRowsGrow) {
  // The first image's size, then the place and size of the second. An extent runs from the first
  // cell to the last, so one that is a single cell wide has a width of 0 and gives no cell size in
  // that direction.
  struct Case {
    int32_t width, height, dx, dy, more_width, more_height;
  };
  // Among these are columns and rows that grow sideways and lengthwise, in both directions, and at
  // last a large image that gains a single column on its right or left.
  for (const Case& c :
       {Case{1, 200, 0, 0, 1, 2}, Case{200, 1, 0, 0, 2, 1}, Case{1, 200, 1, 0, 100, 200},
        Case{1, 200, -100, 30, 100, 300}, Case{200, 1, 0, 1, 200, 90},
        Case{200, 1, -7, -90, 100, 90}, Case{1, 200, 0, 200, 1, 100}, Case{200, 1, -100, 0, 100, 1},
        Case{100, 100, 100, 3, 1, 20}, Case{100, 100, -1, 0, 1, 2}}) {
    SCOPED_TRACE(testing::Message() << c.width << "x" << c.height << " " << c.dx << " " << c.dy);
    ASSERT_EQ(delete_rows(), GXE_SUCCESS);
    Picture first(c.width, c.height), second(c.more_width, c.more_height);
    first.paint(1);
    second.paint(2);
    ASSERT_EQ(put(first, 1000, 5000), GXE_SUCCESS) << why_;
    // Read before the merge too, so that a fault in storing the single column or row isn't taken
    // for one in merging.
    EXPECT_EQ(read(1).differences(first), 0u);
    ASSERT_EQ(put(second, 1000 + c.dx, 5000 - c.dy, GX_MOSAIC_MERGE), GXE_SUCCESS) << why_;
    EXPECT_EQ(read(1).differences(merged(first, second, c.dx, c.dy)), 0u);
  }
}

// ... and takes nothing away that lies beside it.
TEST_F(RasterChanges, SingleColumnsAndRowsKeepWhatLiesElsewhere) {
  // From the second shape on, put() finds a row and replaces its image, so no rows need to be
  // deleted in between.
  for (const auto& [width, height] : {std::pair{1, 9}, {9, 1}, {1, 1}}) {
    SCOPED_TRACE(testing::Message() << width << "x" << height);
    Picture image(width, height);
    image.paint(1);
    ASSERT_EQ(put(image, 1000, 5000), GXE_SUCCESS) << why_;
    // A fresh Picture has no values, and with GX_MOSAIC_DELETE what has no value is taken away.
    // `nothing` thus clears the 3 by 3 cells that it covers.
    const Picture nothing(3, 3), other(1, 1);
    for (const auto& [dx, dy] : {std::pair{100, 0}, {0, 100}, {100, 100}})
      EXPECT_EQ(put(nothing, 1000 + dx, 5000 + dy, GX_MOSAIC_DELETE), GXE_SUCCESS) << why_;
    // Two single cells have no width between them, so nothing tells how many cells apart 1000 and
    // 1100 are. The write must fail rather than guess.
    if (width * height == 1) EXPECT_NE(put(other, 1100, 5000, GX_MOSAIC_DELETE), GXE_SUCCESS);
    EXPECT_EQ(read(1).differences(image), 0u);
    // This one starts a cell to the left and a cell above, so its middle cell lies on the image's
    // first. It reaches the first two cells of a row or column.
    EXPECT_EQ(put(nothing, 999, 5001, GX_MOSAIC_DELETE), GXE_SUCCESS) << why_;
    // The same two cells in the model: (0, 0) and (0, 1) for 1x9, (0, 0) and (1, 0) for 9x1. For
    // 1x1 both rounds meet the same cell.
    for (int32_t i = 0; i < 2; ++i) image.at(0, i * (width > 1), i * (height > 1)) = Picture::kNone;
    EXPECT_EQ(read(1).differences(image), 0u);
  }
}

// Deletes through a mask with scattered holes, then deletes the whole image.
TEST_F(RasterChanges, PartsAreTakenAway) {
  Picture image(300, 200, 2);
  image.paint(1);
  // `image` gets the holes below and becomes what is expected; this copy is what is stored.
  const Picture whole = image;
  tile_ = 16;
  // What has no value here goes.
  Picture mask(100, 150, 2);
  mask.paint(2);
  // The first nine rows of the mask keep their values and take nothing away. Below them a cell
  // stays where x + y is a multiple of 7: (4, 10) stays with 14, while (3, 10) with 13 goes, and
  // with it (53, 70) of the image.
  for (int32_t y = 0; y < mask.height; ++y)
    for (int32_t x = 0; x < mask.width; ++x)
      if (y >= 9 && (x + y) % 7) {
        mask.at(0, x, y) = mask.at(1, x, y) = Picture::kNone;
        // The mask is 150 rows high and starts at row 60, so its last ten rows hang over the lower
        // edge at 200 and have no cell in the model.
        if (x + 50 < 300 && y + 60 < 200)
          image.at(0, x + 50, y + 60) = image.at(1, x + 50, y + 60) = Picture::kNone;
      }
  for (const Source::Way way : {Source::kLines, Source::kBlocks}) {
    // Puts the full image back in row 1, so that the second way doesn't start with the holes of
    // the first.
    ASSERT_EQ(put(whole, 0, 0), GXE_SUCCESS) << why_;
    ASSERT_EQ(put(mask, 50, -60, GX_MOSAIC_DELETE, way), GXE_SUCCESS) << why_;
    Picture left = image;
    EXPECT_EQ(read(1).differences(left), 0u);
    // Taking cells away doesn't move the image's corner, so the levels are halved from the start
    // of a tile.
    int32_t no_x = 0, no_y = 0;
    for (int32_t level = 1; level <= kLevels; ++level) {
      left = left.halved(no_x, no_y);
      EXPECT_EQ(read(1, level).differences(left), 0u) << level;
    }
  }
  Picture nothing(300, 200, 2);
  ASSERT_EQ(put(nothing, 0, 0, GX_MOSAIC_DELETE), GXE_SUCCESS) << why_;
  // An image that has lost all its pixels has no tiles left on any level, but it still has its
  // size and can be read as empty.
  EXPECT_EQ(count("kob_raster_tiles"), 0);
  EXPECT_EQ(read(1).differences(nothing), 0u);
}

// However an image has come to its levels, those that are told can be read, and no others.
TEST_F(RasterChanges, LevelsAreThoseThatAreTold) {
  struct Case {
    const char* what;
    int32_t max_level, skips;  // that are asked for; -2: nothing
    Picture picture;           // without pixels the image keeps its own
    int32_t dx, mosaic;
    int32_t highest, lacks_first;  // that are there then
  };
  const Picture none(0, 0), small(300, 200), wide(1500, 200);
  // The order counts: each case changes what the one before it has left in row 1. The merge with
  // the 1500 wide image asks for no levels and yet ends with 4, as the image has grown to 1800
  // columns. The merge at -10 asks for none either, and keeps 3 levels without the first.
  const Case cases[] = {
      {"chosen", -1, 0, small, 0, GX_MOSAIC_NONE, 2, 0},
      {"merged into a larger one", -2, 0, wide, 300, GX_MOSAIC_MERGE, 4, 0},
      {"merged with levels", 5, 0, small, 10, GX_MOSAIC_MERGE, 5, 0},
      {"without level 1", 3, 1, none, 0, GX_MOSAIC_NONE, 3, 1},
      {"merged without level 1", -2, 0, small, -10, GX_MOSAIC_MERGE, 3, 1},
      {"with it again", 3, 0, none, 0, GX_MOSAIC_NONE, 3, 0},
      {"merged without it", 2, 1, small, 0, GX_MOSAIC_MERGE, 2, 1},
      {"partly deleted", 4, 0, small, 0, GX_MOSAIC_DELETE, 4, 0},
      {"replaced", 1, 0, small, 0, GX_MOSAIC_NONE, 1, 0},
      {"chosen later", -1, 1, none, 0, GX_MOSAIC_NONE, 2, 1},
  };
  for (const int32_t tile : {64, 16}) {
    ASSERT_EQ(delete_rows(), GXE_SUCCESS);
    // For instance -10 after the merge at dx = -10. It is carried from case to case, because the
    // tile grid keeps its origin until the image is replaced.
    int32_t first = 0;  // cells that were put before those of the first image
    for (const Case& c : cases) {
      SCOPED_TRACE(testing::Message() << c.what << " " << tile);
      Picture picture = c.picture;
      if (picture.width) picture.paint(3);
      Source source(picture);
      source.tile = tile;
      const RasterPtr raster = new_raster();
      // Without a described image the write has no pixels and changes the levels alone.
      if (picture.width) source.describe(raster.get(), 1000 + c.dx, 5000);
      GX_rasterattr_set_mosaic_mode(raster.get(), c.mosaic);
      // For -2 the call is left out altogether, which isn't the same as -1: that one asks the
      // store to choose the levels itself.
      if (c.max_level > -2)
        ASSERT_EQ(GX_rasterattr_set_pyramid_info(raster.get(), c.max_level, c.skips,
                                                 GX_INTERPOLATION_BILINEAR),
                  GXE_SUCCESS);
      ASSERT_EQ(write(raster.get(), count("photos") ? 1 : 0), GXE_SUCCESS) << why_;
      int32_t highest = 0, lacks_first = 0;
      EXPECT_EQ(GX_rasterattr_get_max_level(fetched(1).get(), &highest, &lacks_first), GXE_SUCCESS);
      EXPECT_EQ(highest, c.highest);
      EXPECT_EQ(lacks_first, c.lacks_first);
      // Levels that were there before and are no longer told must have lost their tiles, as when 3
      // levels become 2.
      EXPECT_EQ(count("kob_raster_tiles WHERE level > " + std::to_string(highest)), 0);
      Picture all = read(1);
      // A mosaic or a change without pixels keeps the smallest start so far; a new image begins at
      // 0 again. With -10 the next line gives 54 for tiles of 64 and 6 for tiles of 16.
      first = c.mosaic || !picture.width ? std::min(first, c.dx) : 0;
      int32_t left = (first % tile + tile) % tile, top = 0;
      for (int32_t level = 1; level <= highest; ++level) {
        // Halved even where level 1 is left out, since the model reaches level 2 by way of it.
        all = all.halved(left, top);
        if (level == 1 && lacks_first)
          EXPECT_EQ(count("kob_raster_tiles WHERE level = 1"), 0);
        else
          EXPECT_EQ(read(1, level).differences(all), 0u) << level;
      }
    }
  }
  const RasterPtr raster = new_raster();
  // The result of this call isn't looked at; it is the write that must turn down 300 levels.
  GX_rasterattr_set_pyramid_info(raster.get(), 300, 0, GX_INTERPOLATION_BILINEAR);
  EXPECT_EQ(write(raster.get(), 1), GXE_INVALID_PARAMETER);
}

// Metadata that is set on a merge must be stored along with the new pixels. The second image
// starts at column 100 and overlaps the first by 200 columns.
TEST_F(RasterChanges, MosaicsTakeWhatComesWithThem) {
  Picture picture(300, 200);
  picture.paint(1);
  ASSERT_EQ(write(Source(picture)), GXE_SUCCESS) << why_;
  Source source(picture);
  const RasterPtr raster = new_raster();
  source.describe(raster.get(), 100);
  GX_rasterattr_set_mosaic_mode(raster.get(), GX_MOSAIC_MERGE);
  GX_rasterattr_set_mvl_metadata(raster.get(), "cloudy", 6);
  ASSERT_EQ(write(raster.get(), 1), GXE_SUCCESS) << why_;
  const void* data = nullptr;
  ASSERT_EQ(clntRasterAttr::getMvlMetadata(fetched(1).get(), &data), 6);
}

// Pixels aren't converted in a merge. GX_PIXEL_INT8 is refused as well, although it takes one byte
// like the unsigned pixels: the size alone isn't enough. After both refusals the stored image must
// be unchanged.
TEST_F(RasterChanges, MosaicsHavePixelsOfOneType) {
  Picture bytes(100, 70), words(100, 70, 1, GX_PIXEL_UINT16), signs(100, 70, 1, GX_PIXEL_INT8);
  for (Picture* picture : {&bytes, &words, &signs}) picture->paint(1);
  ASSERT_EQ(put(bytes, 0, 0), GXE_SUCCESS) << why_;
  for (const Picture* other : {&words, &signs})
    EXPECT_EQ(put(*other, 0, 0, GX_MOSAIC_MERGE), GXE_MOSAIC_NOT_ALLOWED) << why_;
  EXPECT_EQ(read(1).differences(bytes), 0u);
}

// The levels of a stored image with a colormap, and how they may change.
TEST_F(RasterChanges, ColorsHaveNoMeans) {
  // Pixels with a colormap are numbers of colours, and the mean of colours 2 and 4 would be colour
  // 3, which may look like neither. Levels of such an image must therefore take the nearest pixel.
  Picture picture(300, 200);
  picture.paint(1);
  const std::string colors(256 * 3, '\7');
  // Row 0 writes a new image with its colormap. Row 1 without a mosaic sends levels alone, and
  // with one it sends pixels but no colormap, so the store has to go by the map that it already
  // holds.
  const auto write_with = [&](int32_t interpolation, int32_t mosaic, int64_t row) {
    Source source(picture);
    const RasterPtr raster = new_raster();
    if (!row || mosaic) source.describe(raster.get());
    GX_rasterattr_set_mosaic_mode(raster.get(), mosaic);
    if (!row) GX_rasterattr_set_colormap(raster.get(), 1, 0, 256, colors.data());
    GX_rasterattr_set_pyramid_info(raster.get(), 2, 0, interpolation);
    return write(raster.get(), row);
  };
  ASSERT_EQ(write_with(GX_INTERPOLATION_NEAREST, GX_MOSAIC_NONE, 0), GXE_SUCCESS) << why_;
  // The refusal must come both when the levels alone are made anew and when a merge makes them.
  for (const int32_t mosaic : {GX_MOSAIC_NONE, GX_MOSAIC_MERGE}) {
    EXPECT_EQ(write_with(GX_INTERPOLATION_BILINEAR, mosaic, 1), GXE_INVALID_COLUMN_VALUE);
    EXPECT_EQ(write_with(GX_INTERPOLATION_NEAREST, mosaic, 1), GXE_SUCCESS) << why_;
  }
}

// New tiles find their places by the first band.
TEST_F(RasterChanges, MosaicsHaveBandsThatLieAlike) {
  Picture first(100, 70, 2), second(30, 20, 2);
  first.paint(1);
  second.paint(2);
  ASSERT_EQ(put(first, 0, 0), GXE_SUCCESS) << why_;
  RasterPtr raster = fetched(1);
  GX_RASBANDINFO* band = nullptr;
  // Bands are counted from 1 here, so this is the second one. The first stays where it was.
  ASSERT_EQ(GX_rasterattr_get_rasterband_info(raster.get(), &band, 2), GXE_SUCCESS);
  // 100 by 70 cells span 99 by 69 from the first to the last, so the size is kept and the band
  // only moves 50 to the right.
  const GX_ENVELOPE elsewhere{50, -69, 149, 0};
  ASSERT_EQ(GX_rasbandinfo_set_extent(band, &elsewhere), GXE_SUCCESS);
  ASSERT_EQ(GX_rasterband_alter(handle_, band), GXE_SUCCESS);
  // The new image would fit the first band, but its tiles would land in the wrong place in the
  // second. So the merge is refused.
  EXPECT_EQ(put(second, 60, -10, GX_MOSAIC_MERGE), GXE_MOSAIC_NOT_ALLOWED);
}

// --- Without pixels -----------------------------------------------------------------------------

struct Moments {
  // min and max start beyond any pixel of these tests, so the first value replaces both.
  double min = 1e300, max = -1e300, mean = 0, deviation = 0;
};
// Works out in memory what the store should find for one band, leaving out cells without a value.
// It needs at least two values, since it divides by count - 1.
Moments moments_of(const Picture& picture, int32_t band) {
  Moments m;
  double count = 0, squares = 0;
  for (int32_t y = 0; y < picture.height; ++y)
    for (int32_t x = 0; x < picture.width; ++x) {
      const double value = picture.at(band, x, y);
      if (std::isnan(value)) continue;
      m.min = std::min(m.min, value);
      m.max = std::max(m.max, value);
      m.mean += value;
      squares += value * value;
      ++count;
    }
  m.mean /= count;
  // The deviation of a sample. For 1, 2 and 3 the squares add up to 14 and the mean is 2, so (14 -
  // 3 * 4) / 2 = 1.
  m.deviation = std::sqrt((squares - count * m.mean * m.mean) / (count - 1));
  return m;
}

TEST_F(RasterChanges, StatisticsAreFoundWithTheirBins) {
  struct Case {
    int32_t type;
    bool by_pixel = false;
    bool masked = true;  // else floats without a value are NaN
  };
  for (const auto& [type, by_pixel, masked] :
       {Case{GX_PIXEL_UINT8}, Case{GX_PIXEL_INT8}, Case{GX_PIXEL_1BIT}, Case{GX_PIXEL_INT16},
        Case{GX_PIXEL_REAL32}, Case{GX_PIXEL_REAL32, false, false}, Case{GX_PIXEL_UINT8, true},
        Case{GX_PIXEL_INT8, true}}) {
    SCOPED_TRACE(testing::Message() << type << " " << by_pixel << " " << masked);
    // This goes by the order of the constants: types up to GX_PIXEL_INT8 get 256 direct bins,
    // those after it 40 linear ones.
    const bool is_byte = type <= GX_PIXEL_INT8;
    Picture picture(300, 200, 3, type);
    picture.paint(3);
    // Cells without a value must not be counted: of 60,000 in a band 59,850 are left.
    for (int32_t i = 0; i < 150; ++i)
      for (int32_t band = 0; band < 3; ++band) picture.at(band, i, i) = Picture::kNone;
    Source source(picture);
    source.by_pixel = source.stored_by_pixel = by_pixel;
    source.masked = masked;
    const RasterPtr raster = new_raster();
    source.describe(raster.get());
    const int32_t function = is_byte ? GX_BIN_FUNCTION_DIRECT : GX_BIN_FUNCTION_LINEAR;
    const int32_t bins = is_byte ? 256 : 40;
    // With the direct function 0 bins are asked for, and 256 are expected below.
    clntRasterAttr::setBinFunction(raster.get(), function, is_byte ? 0 : bins, nullptr);
    ASSERT_EQ(write(raster.get()), GXE_SUCCESS) << why_;

    // Each case adds a row, so the number of rows is also the id of the newest one.
    const RasterPtr value = fetched(count("photos"));
    for (int32_t band = 0; band < 3; ++band) {
      const Moments expected = moments_of(picture, band);
      GX_RASBANDINFO* info = nullptr;
      ASSERT_EQ(GX_rasterattr_get_rasterband_info(value.get(), &info, band + 1), GXE_SUCCESS);
      double low = 0, high = 0, mean = 0, deviation = 0;
      EXPECT_EQ(GX_rasbandinfo_get_stats_min(info, &low), GXE_SUCCESS);
      GX_rasbandinfo_get_stats_max(info, &high);
      GX_rasbandinfo_get_stats_mean(info, &mean);
      GX_rasbandinfo_get_stats_stddev(info, &deviation);
      EXPECT_EQ(low, expected.min);
      EXPECT_EQ(high, expected.max);
      // The least and greatest values must match exactly. The mean and the deviation are sums over
      // many cells and may differ by a millionth of the greatest value.
      EXPECT_NEAR(mean, expected.mean, 1e-6 * std::abs(high));
      EXPECT_NEAR(deviation, expected.deviation, 1e-6 * std::abs(high));

      int32_t found_function = 0, found_bins = 0;
      double *table = nullptr, *histogram = nullptr;
      ASSERT_EQ(GX_rasbandinfo_get_stats_histogram(info, &found_function, &found_bins, &table,
                                                   &histogram),
                GXE_SUCCESS);
      EXPECT_EQ(found_function, function);
      ASSERT_EQ(found_bins, bins);
      std::vector<double> wanted(bins);
      for (int32_t y = 0; y < picture.height; ++y)
        for (int32_t x = 0; x < picture.width; ++x) {
          const double pixel = picture.at(band, x, y);
          if (std::isnan(pixel)) continue;
          // A direct bin is the value itself, moved by 128 for signed bytes: -128 falls into bin 0
          // and 127 into bin 255. A linear bin is the share of the range: with low 0, high 80 and
          // 40 bins, 41 gives 20.5 and so bin 20.
          const double bin = is_byte ? pixel + (type == GX_PIXEL_INT8 ? 128 : 0)
                                     : (pixel - low) / (high - low) * bins;
          // The greatest value gives exactly `bins`, one past the end, and is counted in the last
          // bin.
          ++wanted[std::min<size_t>(size_t(bin), bins - 1)];
        }
      EXPECT_EQ(std::vector<double>(histogram, histogram + bins), wanted);
      // The two arrays are handed to the caller, who frees them for each band.
      GX_rasbandinfo_free_stats_histogram(table, histogram);
    }
  }
}

// No more than can be read again, and none for each of 65,536 values.
TEST_F(RasterChanges, StatisticsHaveBinsThatAreOfUse) {
  Picture picture(100, 50, 1, GX_PIXEL_UINT16);
  picture.paint(1);
  const RasterPtr raster = new_raster();
  Source source(picture);
  source.describe(raster.get());
  clntRasterAttr::setBinFunction(raster.get(), GX_BIN_FUNCTION_DIRECT, 0, nullptr);
  ASSERT_EQ(write(raster.get()), GXE_SUCCESS) << why_;
  // The first number of bins would take 256 MiB at eight bytes a bin; the second times eight no
  // longer fits into 32 bits.
  for (const int32_t bins : {1 << 25, INT32_MAX}) {
    const RasterPtr value = fetched(1);
    GX_RASBANDINFO* band = nullptr;
    ASSERT_EQ(GX_rasterattr_get_rasterband_info(value.get(), &band, 1), GXE_SUCCESS);
    int32_t function = 0, count = 0;
    double *table = nullptr, *histogram = nullptr;
    ASSERT_EQ(GX_rasbandinfo_get_stats_histogram(band, &function, &count, &table, &histogram),
              GXE_SUCCESS);
    // Each of the 5,000 cells is counted once, however many bins there are. In the second round
    // this also shows that the refused change has left the histogram whole.
    EXPECT_EQ(std::accumulate(histogram, histogram + count, 0.0), 100 * 50);
    GX_rasbandinfo_free_stats_histogram(table, histogram);
    ASSERT_EQ(GX_rasbandinfo_set_bin_function(band, GX_BIN_FUNCTION_LINEAR, bins, nullptr),
              GXE_SUCCESS);
    GX_stream_close(stream_, 1);
    // The setter accepts the number, and the refusal comes when the band is to be stored.
    EXPECT_EQ(GX_rasterband_alter(handle_, band), GXE_INVALID_BIN_FUNCTION);
  }
}

// The steps build on each other in row 1: the metadata put back in the first part and the levels
// made in the second are still needed in the last.
TEST_F(RasterChanges, WhatBelongsToAnImageIsReplacedWithoutPixels) {
  Picture picture(300, 200);
  picture.paint(3);
  ASSERT_EQ(write(Source(picture)), GXE_SUCCESS) << why_;

  // Metadata of the raster.
  RasterPtr change = new_raster();
  GX_rasterattr_set_mvl_metadata(change.get(), "cloudy", 6);
  ASSERT_EQ(write(change.get(), 1), GXE_SUCCESS) << why_;
  RasterPtr value = fetched(1);
  const void* data = nullptr;
  ASSERT_EQ(clntRasterAttr::getMvlMetadata(value.get(), &data), 6);
  EXPECT_EQ(memcmp(data, "cloudy", 6), 0);

  // Without any they go, also from a value that was read.
  GX_rasterattr_set_mvl_metadata(value.get(), nullptr, 0);
  const RasterPtr nothing = new_raster();
  // Setting nothing isn't the same as not setting: this removes the metadata, while a raster on
  // which they were never set leaves them as they are.
  GX_rasterattr_set_mvl_metadata(nothing.get(), nullptr, 0);
  for (GX_RASTERATTR* without : {value.get(), nothing.get()}) {
    ASSERT_EQ(write(without, 1), GXE_SUCCESS) << why_;
    EXPECT_THROW(clntRasterAttr::getMvlMetadata(fetched(1).get(), &data), int);
    // Puts the metadata back, so that the second round has something to remove and the checks at
    // the end find them.
    ASSERT_EQ(write(change.get(), 1), GXE_SUCCESS) << why_;
  }

  // Levels.
  change = new_raster();
  GX_rasterattr_set_pyramid_info(change.get(), 2, 0, GX_INTERPOLATION_BILINEAR);
  ASSERT_EQ(write(change.get(), 1), GXE_SUCCESS) << why_;
  int32_t left = 0, top = 0;
  EXPECT_EQ(read(1, 2).differences(picture.halved(left, top).halved(left, top)), 0u);

  // A band's own record: name, colours and statistics.
  value = fetched(1);
  GX_RASBANDINFO *band = nullptr, *changed = nullptr;
  ASSERT_EQ(GX_rasterattr_get_rasterband_info(value.get(), &band, 1), GXE_SUCCESS);
  ASSERT_EQ(GX_rasbandinfo_create(&changed), GXE_SUCCESS);
  // The changes go into a copy, which outlasts `value` when that is fetched anew below.
  ASSERT_EQ(GX_rasbandinfo_duplicate(band, changed), GXE_SUCCESS);
  GX_rasbandinfo_set_band_name(changed, "Infrared");
  ASSERT_EQ(
      GX_rasbandinfo_set_colormap(changed, GX_COLORMAP_RGB, GX_COLORMAP_DATA_BYTE, 2, "rgbRGB"),
      GXE_SUCCESS);
  ASSERT_EQ(GX_rasbandinfo_set_bin_function(changed, GX_BIN_FUNCTION_DIRECT, 0, nullptr),
            GXE_SUCCESS);
  change = new_raster();
  ASSERT_EQ(GX_rasterattr_set_rasterband_info_list(change.get(), &changed, 1), GXE_SUCCESS);
  // Its levels have colours that the map doesn't know.
  EXPECT_EQ(write(change.get(), 1), GXE_INVALID_COLUMN_VALUE);
  // The same refusal is expected on both ways to store a band, within a raster and by itself.
  EXPECT_EQ(GX_rasterband_alter(handle_, changed), GXE_INVALID_COLUMN_VALUE);
  // Once the levels are made anew from nearest pixels, the colormap is allowed.
  const RasterPtr nearest = new_raster();
  GX_rasterattr_set_pyramid_info(nearest.get(), 2, 0, GX_INTERPOLATION_NEAREST);
  ASSERT_EQ(write(nearest.get(), 1), GXE_SUCCESS) << why_;
  value = fetched(1);
  ASSERT_EQ(GX_rasterattr_get_rasterband_info(value.get(), &band, 1), GXE_SUCCESS);
  // The copy was made before the levels changed, so its lowest three flag bits are out of date.
  // They are taken from the stored band, and the other bits stay as they are in the copy.
  changed->band_flags = (changed->band_flags & ~7) | (band->band_flags & 7);
  ASSERT_EQ(GX_rasterattr_set_rasterband_info_list(change.get(), &changed, 1), GXE_SUCCESS);
  GX_rasbandinfo_free(changed);
  ASSERT_EQ(write(change.get(), 1), GXE_SUCCESS) << why_;

  value = fetched(1);
  ASSERT_EQ(GX_rasterattr_get_rasterband_info(value.get(), &band, 1), GXE_SUCCESS);
  char name[65];
  GX_rasbandinfo_get_band_name(band, name);
  EXPECT_STREQ(name, "Infrared");
  EXPECT_TRUE(GX_rasbandinfo_has_colormap(band));
  double highest = 0;
  EXPECT_EQ(GX_rasbandinfo_get_stats_max(band, &highest), GXE_SUCCESS);
  // No pixels came with the statistics, so the store must have found them from those it holds.
  EXPECT_EQ(highest, moments_of(picture, 0).max);
  ASSERT_EQ(clntRasterAttr::getMvlMetadata(value.get(), &data), 6);
  EXPECT_EQ(read(1).differences(picture), 0u);
}

// Whoever has read a value, and asked it all that it knows, may change it and write it back.
TEST_F(RasterChanges, ValuesThatWereReadCanBeChanged) {
  Picture picture(100, 90);
  // One value throughout, so that the loss from JPEG stays small; the comparison below allows for
  // 12.
  for (double& pixel : picture.pixels) pixel = 7;
  Source source(picture);
  source.compression = GX_COMPRESSION_JPEG;
  ASSERT_EQ(write(source), GXE_SUCCESS) << why_;
  RasterPtr value = fetched(1);
  // The variables are used again for different answers, as the calls matter here and not what they
  // return. Asking must not turn the value into one that can't be written back.
  int32_t width, height, number;
  GX_ENVELOPE extent;
  EXPECT_EQ(GX_rasterattr_get_image_size(value.get(), &width, &height, &number), GXE_SUCCESS);
  EXPECT_EQ(GX_rasterattr_get_pixel_type(value.get(), &number), GXE_SUCCESS);
  EXPECT_EQ(GX_rasterattr_get_compression_type(value.get(), &number), GXE_SUCCESS);
  EXPECT_EQ(GX_rasterattr_get_max_level(value.get(), &number, &width), GXE_SUCCESS);
  EXPECT_EQ(GX_rasterattr_get_tile_size(value.get(), &width, &height), GXE_SUCCESS);
  EXPECT_EQ(GX_rasterattr_get_extent(value.get(), &extent), GXE_SUCCESS);
  GX_rasterattr_set_mvl_metadata(value.get(), "cloudy", 6);
  GX_rasterattr_set_pyramid_info(value.get(), 2, 0, GX_INTERPOLATION_BILINEAR);
  ASSERT_EQ(write(value.get(), 1), GXE_SUCCESS) << why_;
  value = fetched(1);
  ASSERT_EQ(
      GX_rasterattr_set_colormap(value.get(), GX_COLORMAP_RGB, GX_COLORMAP_DATA_BYTE, 2, "rgbRGB"),
      GXE_SUCCESS);
  EXPECT_EQ(write(value.get(), 1), GXE_INVALID_COLUMN_VALUE);
  // Fetched again because the refused value still carries its colormap.
  value = fetched(1);
  GX_rasterattr_set_pyramid_info(value.get(), 2, 0, GX_INTERPOLATION_NEAREST);
  ASSERT_EQ(write(value.get(), 1), GXE_SUCCESS) << why_;

  value = fetched(1);
  const void* data = nullptr;
  EXPECT_EQ(clntRasterAttr::getMvlMetadata(value.get(), &data), 6);
  EXPECT_EQ(GX_rasterattr_get_max_level(value.get(), &number, &width), GXE_SUCCESS);
  // The failed write in between has not cost the image its levels.
  EXPECT_EQ(number, 2);
  EXPECT_EQ(read(1).differences(picture, 12), 0u);

  // The same colormap that was refused above now passes, as the levels were made from nearest
  // pixels.
  value = fetched(1);
  ASSERT_EQ(
      GX_rasterattr_set_colormap(value.get(), GX_COLORMAP_RGB, GX_COLORMAP_DATA_BYTE, 2, "rgbRGB"),
      GXE_SUCCESS);
  ASSERT_EQ(write(value.get(), 1), GXE_SUCCESS) << why_;
  value = fetched(1);
  GX_RASBANDINFO* band = nullptr;
  ASSERT_EQ(GX_rasterattr_get_rasterband_info(value.get(), &band, 1), GXE_SUCCESS);
  EXPECT_TRUE(GX_rasbandinfo_has_colormap(band));
}

// A photograph in the place of a map of classes.
TEST_F(RasterChanges, NewImagesHaveNothingOfTheFormerOnes) {
  // Replacing an image with pixels drops its colormap and metadata, unlike a change without
  // pixels, which keeps what it doesn't mention.
  Picture picture(40, 30);
  picture.paint(1);
  const RasterPtr classes = new_raster();
  Source source(picture);
  source.describe(classes.get());
  ASSERT_EQ(GX_rasterattr_set_colormap(classes.get(), GX_COLORMAP_RGB, GX_COLORMAP_DATA_BYTE, 2,
                                       "rgbRGB"),
            GXE_SUCCESS);
  GX_rasterattr_set_mvl_metadata(classes.get(), "classes", 7);
  ASSERT_EQ(write(classes.get()), GXE_SUCCESS) << why_;
  const auto has_colormap = [&] {
    const RasterPtr value = fetched(1);
    GX_RASBANDINFO* band = nullptr;
    EXPECT_EQ(GX_rasterattr_get_rasterband_info(value.get(), &band, 1), GXE_SUCCESS);
    return GX_rasbandinfo_has_colormap(band) != 0;
  };
  EXPECT_TRUE(has_colormap());
  picture.paint(2);
  ASSERT_EQ(write(Source(picture), 1), GXE_SUCCESS) << why_;
  EXPECT_FALSE(has_colormap());
  const void* data = nullptr;
  EXPECT_THROW(clntRasterAttr::getMvlMetadata(fetched(1).get(), &data), int32_t);
  EXPECT_EQ(read(1).differences(picture), 0u);
}

TEST_F(RasterChanges, BandsChangeInTheirOwnRowAlone) {
  Picture picture(100, 90, 2);
  picture.paint(3);
  ASSERT_EQ(write(Source(picture)), GXE_SUCCESS) << why_;
  ASSERT_EQ(write(Source(picture)), GXE_SUCCESS) << why_;
  GX_stream_close(stream_, 1);
  // Row 3 gets the value of row 1 and not a new image, so both rows refer to the same stored one.
  ASSERT_EQ(run("INSERT INTO photos (image) SELECT image FROM photos WHERE id = 1"), GXE_SUCCESS);
  // Reads band 2 from one row and writes it, renamed, to another or the same.
  const auto rename = [&](int64_t read, int64_t written, const char* name) {
    const RasterPtr value = fetched(read);
    GX_RASBANDINFO* band = nullptr;
    EXPECT_EQ(GX_rasterattr_get_rasterband_info(value.get(), &band, 2), GXE_SUCCESS);
    GX_rasbandinfo_set_band_name(band, name);
    return write(value.get(), written);
  };
  const auto name_of = [&](int64_t id) {
    const RasterPtr value = fetched(id);
    GX_RASBANDINFO* band = nullptr;
    char name[65] = "";
    EXPECT_EQ(GX_rasterattr_get_rasterband_info(value.get(), &band, 2), GXE_SUCCESS);
    GX_rasbandinfo_get_band_name(band, name);
    return std::string(name);
  };
  // The band belongs to the image of row 1, and row 2 has its own, though with equal pixels. The
  // write must fail and leave both names empty.
  EXPECT_EQ(rename(1, 2, "Red"), GXE_RASTER_BAND_NOT_FOUND);
  // Changing the shared image in place would rename the band in row 1 too, so row 3 must get its
  // own record first.
  ASSERT_EQ(rename(3, 3, "Green"), GXE_SUCCESS) << why_;  // the row has its image in common
  EXPECT_EQ(name_of(1), "");
  EXPECT_EQ(name_of(2), "");
  EXPECT_EQ(name_of(3), "Green");
  // Now the other way round: the row that had the image first is changed, and row 3 keeps its
  // name.
  ASSERT_EQ(rename(1, 1, "Blue"), GXE_SUCCESS) << why_;
  EXPECT_EQ(name_of(1), "Blue");
  EXPECT_EQ(name_of(3), "Green");
  EXPECT_EQ(read(3).differences(picture), 0u);
}

// The tile size of a band with pixels is fixed, since its stored tiles are cut to it. The number
// of levels may change.
TEST_F(RasterChanges, BandsWithPixelsKeepTheirForm) {
  Picture picture(300, 200);
  picture.paint(3);
  ASSERT_EQ(put(picture, 0, 0), GXE_SUCCESS) << why_;
  const RasterPtr value = fetched(1);
  GX_RASBANDINFO* band = nullptr;
  ASSERT_EQ(GX_rasterattr_get_rasterband_info(value.get(), &band, 1), GXE_SUCCESS);
  GX_rasbandinfo_set_tile_size(band, 128, 128);
  EXPECT_EQ(GX_rasterband_alter(handle_, band), GXE_NOT_ALLOWED);
  // The band still carries the refused size, so it goes back to that of the stored tiles before
  // the levels are changed.
  GX_rasbandinfo_set_tile_size(band, 64, 64);
  GX_rasbandinfo_set_max_level(band, 4, 0);
  EXPECT_EQ(GX_rasterband_alter(handle_, band), GXE_SUCCESS);
  int32_t left = 0, top = 0;
  for (int32_t level = 0; level < 4; ++level) picture = picture.halved(left, top);
  EXPECT_EQ(read(1, 4).differences(picture), 0u);
}

// A damaged store: the band is said to be larger than any image.
TEST_F(RasterChanges, LevelsAreMadeOnlyOverPixels) {
  Picture picture(300, 200);
  picture.paint(4);
  ASSERT_EQ(put(picture, 0, 0), GXE_SUCCESS) << why_;
  ASSERT_EQ(run("UPDATE kob_raster_bands SET height = 1685654291"), GXE_SUCCESS);
  // Fetched after the update, so the band carries the false height.
  const RasterPtr value = fetched(1);
  GX_RASBANDINFO* band = nullptr;
  ASSERT_EQ(GX_rasterattr_get_rasterband_info(value.get(), &band, 1), GXE_SUCCESS);
  // Going by that height would mean some 26 million rows of tiles of 64. Level 40 halves more
  // often than a 32-bit size has bits. Both must still succeed, with the levels made from the
  // pixels that are there.
  for (const int32_t level : {2, 40}) {
    GX_rasbandinfo_set_max_level(band, level, 0);
    EXPECT_EQ(GX_rasterband_alter(handle_, band), GXE_SUCCESS) << level;
  }
}

}  // namespace
