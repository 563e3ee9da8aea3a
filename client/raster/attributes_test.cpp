/*
 * Checks how raster attributes answer about image size, extent, pyramid, compression, statistics
 * and attached bytes, through the flat functions and through the class that throws its status. The
 * fixture makes a new raster, on which the setters work. Tests that need stored bands call fill()
 * first, which replaces the content of that raster, and then change single fields of it to reach
 * the edge cases. The last test does without the fixture, because it needs a connection with a
 * script of its own, and shows that bands are fetched on demand.
 */
#include "client/raster/attributes.h"

#include <gtest/gtest.h>

#include <string>

#include "base/protocol/raster_record.h"
#include "base/raster/band.h"
#include "base/raster/pixel_block.h"
#include "base/raster/statistics.h"
#include "client/raster/band_info.h"
#include "tests/support/scripted_connection.h"

namespace kob::raster {
namespace {

// GoogleTest builds a new fixture for each test, so what one test does to attr can't reach the
// next.
class Attributes : public testing::Test {
 protected:
  Attributes() { EXPECT_EQ(GX_rasterattr_create(&attr, 1), GXE_SUCCESS); }
  ~Attributes() override { GX_rasterattr_free(attr); }

  // As if a row had brought it, with bands of 1,000 x 600 cells in tiles of 128 x 128.
  void fill(int32_t num_bands) {
    BandArrays bands;
    ASSERT_EQ(bands.make(num_bands), GXE_SUCCESS);
    for (int32_t i = 0; i < num_bands; ++i) {
      GX_RASBANDINFO& band = bands.bands[i];
      band.band_width = 1000;
      band.band_height = 600;
      band.tile_width = band.tile_height = 128;
      band.envelope = {1, 1, 1000, 600};
      band.block_origin_x = 1;
      band.block_origin_y = 600;
      band.creation_date = 1;
      band.band_flags = kOriginSet;
    }
    GXS_rasterattr_clear(attr);
    // The arrays change owner here: bands is left with null pointers and a count of 0, and the
    // raster has to free them.
    bands.give_to(*attr);
    attr->connection = connection.handle();
  }

  // The destructor's body frees attr before members are destroyed, so the connection that attr
  // points to is still there at that time.
  ScriptedConnection connection{{}};
  GX_RASTERATTR* attr = nullptr;
};

TEST_F(Attributes, OfANewRasterAnswerNothing) {
  int32_t width = 0, height = 0, bands = 0;
  EXPECT_EQ(GX_rasterattr_set_image_size(attr, 4, 3, 2), GXE_SUCCESS);
  // The size that was just set isn't given back: the getter wants bands, and setting a size makes
  // none that it accepts.
  EXPECT_EQ(GX_rasterattr_get_image_size(attr, &width, &height, &bands), GXE_NOT_ALLOWED);
  EXPECT_EQ(GX_rasterattr_set_image_size(attr, 4, 3, 0), GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_rasterattr_get_image_size(nullptr, &width, &height, &bands), GXE_BAD_RASTERATTR);
}

TEST_F(Attributes, HalveTheImageWithEachLevel) {
  fill(2);
  int32_t width, height, x, y, bands;
  const auto size_at = [&](int32_t level) {
    EXPECT_EQ(GX_rasterattr_get_image_size_by_level(attr, &width, &height, &x, &y, &bands, level),
              GXE_SUCCESS);
    return std::to_string(width) + "x" + std::to_string(height) + " " + std::to_string(x) + "," +
           std::to_string(y);
  };
  EXPECT_EQ(size_at(0), "1000x600 0,0");
  EXPECT_EQ(size_at(2), "250x150 0,0");
  EXPECT_EQ(size_at(3), "125x75 0,0");
  // Halving stops at one cell, however high the level is.
  EXPECT_EQ(size_at(INT32_MAX), "1x1 0,0");
  EXPECT_EQ(GX_rasterattr_get_image_size_by_level(attr, &width, &height, &x, &y, &bands, -1),
            GXE_INVALID_PARAMETER);

  // The grid begins 3 cells left of the image and 2 above it.
  attr->block_origin_x = -2;
  attr->block_origin_y = 602;
  EXPECT_EQ(size_at(0), "1000x600 3,2");
  // With the offset the image covers columns 3 to 1002 and rows 2 to 601 of the grid. Halved,
  // these are columns 1 to 501 and rows 1 to 300, which makes 501 x 300 cells from 1,1. The odd
  // offset costs an additional column.
  EXPECT_EQ(size_at(1), "501x300 1,1");
  GX_ENVELOPE extent{};
  double dx = 0, dy = 0;
  ASSERT_EQ(GX_rasterattr_get_extent_by_level(attr, &extent, &dx, &dy, 0), GXE_SUCCESS);
  EXPECT_EQ(extent.minx, 1);
  EXPECT_EQ(extent.miny, 1);
  EXPECT_EQ(extent.maxx, 1000);
  EXPECT_EQ(extent.maxy, 600);
  // The offsets run from the grid's origin to the corner of the extent: 1 - (-2) = 3 and 600 - 602
  // = -2.
  EXPECT_EQ(dx, 3);
  EXPECT_EQ(dy, -2);
}

TEST_F(Attributes, WantBandsThatAgree) {
  fill(2);
  attr->bands[1].envelope.maxx = 1001;
  GX_ENVELOPE extent{};
  EXPECT_EQ(GX_rasterattr_get_extent(attr, &extent), GXE_NOT_ALLOWED);
  attr->bands[0].envelope = {1, 1, 0, 0};
  // The two bands still differ, so this status shows that an empty first extent is reported ahead
  // of the disagreement.
  EXPECT_EQ(GX_rasterattr_get_extent(attr, &extent), GXE_NO_COORDREF);
  // It starts with an area, so that isEmpty() below can only come from the call.
  GxEnvelope empty(0, 0, 1, 1);
  clntRasterAttr::getExtent(attr, empty);
  EXPECT_TRUE(empty.isEmpty());
  GX_RASBANDINFO* band = nullptr;
  EXPECT_EQ(GX_rasterattr_get_rasterband_info(attr, &band, 3), GXE_INVALID_PARAMETER);
  // Band numbers count from 1, so number 2 is bands[1] and 3 is already too high.
  EXPECT_EQ(GX_rasterattr_get_rasterband_info(attr, &band, 2), GXE_SUCCESS);
  EXPECT_EQ(band, &attr->bands[1]);
}

TEST_F(Attributes, TakeAPyramidThatMakesSense) {
  // A level of 0 goes with interpolation 0 and other levels need one. Level 1 can't be skipped
  // when it is also the highest, and -1 is the only negative level that passes.
  const struct {
    int32_t max_level, skips, interpolation, status;
  } cases[] = {{0, 0, 0, 0},
               {-1, 0, 2, 0},
               {5, 1, 3, 0},
               {0, 0, 1, GXE_INVALID_PARAMETER},
               {3, 0, 0, GXE_INVALID_PARAMETER},
               {1, 1, 2, GXE_INVALID_PARAMETER},
               {-2, 0, 1, GXE_INVALID_PARAMETER}};
  for (const auto& c : cases)
    EXPECT_EQ(GX_rasterattr_set_pyramid_info(attr, c.max_level, c.skips, c.interpolation), c.status)
        << c.max_level << c.skips << c.interpolation;
  int32_t value = 0;
  EXPECT_EQ(GX_rasterattr_set_pyramid_property(attr, "autoLevel", &value), GXE_SUCCESS);
  // The 5 comes from the last accepted case, so the refused ones after it changed nothing, and
  // neither did an autoLevel of 0.
  EXPECT_EQ(attr->max_level, 5);
  value = 1;
  EXPECT_EQ(GX_rasterattr_set_pyramid_property(attr, "autoLevel", &value), GXE_SUCCESS);
  EXPECT_EQ(attr->max_level, -1);
  EXPECT_EQ(GX_rasterattr_set_pyramid_property(attr, "autolevel", &value), GXE_INVALID_PARAMETER);
}

TEST_F(Attributes, PackTheCompression) {
  uint32_t quality = 80;
  double rate = 16.5;
  GX_rasterattr_set_compression_type(attr, GX_COMPRESSION_JP2);
  EXPECT_EQ(GX_rasterattr_set_compression_property(attr, "quality", &quality), GXE_SUCCESS);
  // The low 16 bits keep the type, and the quality lies above them.
  EXPECT_EQ(attr->compression, 80 << 16 | 3);
  EXPECT_EQ(GX_rasterattr_set_compression_property(attr, "bitrate", &rate), GXE_INVALID_PARAMETER);
  rate = 0.5;
  EXPECT_EQ(GX_rasterattr_set_compression_property(attr, "bitrate", &rate), GXE_SUCCESS);
  // A bit rate shares the place of the quality and is told from it by its sign: 0.5 becomes -500,
  // in thousandths.
  EXPECT_EQ(attr->compression >> 16, -500);
  EXPECT_EQ(attr->compression & 0xFFFF, 3);
  EXPECT_EQ(GX_rasterattr_set_compression_property(attr, "Quality", &quality), GXE_SUCCESS);
  // Names are compared with their case. This unknown one reports success but leaves the rate in
  // place.
  EXPECT_EQ(attr->compression >> 16, -500);
}

TEST_F(Attributes, TellTheQualityOfAStoredRaster) {
  fill(1);
  attr->bands[0].band_types = GX_PIXEL_UINT8 << 16 | 6 << 10;  // an older kind of JPEG
  // The quality is a big-endian number of four bytes, so these give 70.
  const char seventy[] = {0, 0, 0, 70};
  ASSERT_EQ(make_object(seventy, 4, &attr->bands[0].compression_properties), GXE_SUCCESS);
  int32_t quality = 0;
  double rate = 0;
  EXPECT_EQ(GX_rasterattr_get_compression_property(attr, "quality", &quality), GXE_SUCCESS);
  EXPECT_EQ(quality, 70);
  EXPECT_EQ(GX_rasterattr_get_compression_property(attr, "bitrate", &rate), GXE_UNSUPPORTED);
}

TEST_F(Attributes, KeepStatisticsForEachBand) {
  GxStatistics statistics;
  EXPECT_THROW(clntRasterAttr::setStats(attr, &statistics, 0), int32_t);
  GX_rasterattr_set_image_size(attr, 4, 3, 1);
  statistics.setMin(5);
  clntRasterAttr::setStats(attr, &statistics, 0);
  EXPECT_EQ(attr->update_mask, kComputeStatistics);
  EXPECT_THROW(clntRasterAttr::setStats(attr, &statistics, 1), int32_t);
  // More bands need more statistics.
  GX_rasterattr_set_image_size(attr, 4, 3, 3);
  clntRasterAttr::setStats(attr, &statistics, 2);
  // Growing from one band to three keeps the statistics that the first one had.
  EXPECT_EQ(attr->statistics[0].getMin(), 5);
  const double edges[] = {1};
  EXPECT_THROW(clntRasterAttr::setBinFunction(attr, 5, 1, edges), int32_t);
  clntRasterAttr::setBinFunction(attr, 2, 0, nullptr);
}

TEST_F(Attributes, CarryBytesAndBlocks) {
  EXPECT_EQ(GX_rasterattr_set_mvl_metadata(attr, "0123456789", 10), GXE_SUCCESS);
  // The stored length is one more than the 10 bytes given.
  EXPECT_EQ(attr->metadata_length, 11);
  EXPECT_EQ(GX_rasterattr_set_mvl_metadata(attr, nullptr, 0), GXE_SUCCESS);
  EXPECT_EQ(attr->metadata_length, 0);
  EXPECT_EQ(attr->mvl_metadata, nullptr);
  // Taking metadata away is a change as well, so the bit stays set after the null call.
  EXPECT_EQ(attr->update_mask, kNewMetadata);
  EXPECT_EQ(GX_rasterattr_set_interleave(attr, 1, 1), GXE_SUCCESS);
  EXPECT_EQ(attr->flags, 1 << 3);
  EXPECT_EQ(GX_rasterattr_set_interleave(attr, 0, 2), GXE_INVALID_PARAMETER);

  GX_rasterattr_set_image_size(attr, 4, 3, 2);
  GX_rasterattr_set_pixel_type(attr, GX_PIXEL_UINT8);
  GxPixelBlock* block = nullptr;
  clntRasterAttr::createPixelBlock(attr, &block);
  EXPECT_EQ(block->getNumBands(), 2);
  // 4 x 3 cells of one byte make 12, so the size counts one band although the block has two.
  EXPECT_EQ(block->getDataSize(), 12);
  EXPECT_TRUE(clntRasterAttr::isInlineRaster(attr));
}

// The bands of a fetched raster come when they are first needed.
TEST(FetchedRaster, LoadsItsBandsOnce) {
  GX_RASBANDINFO band{};
  GXS_initialize_rasbandinfo(&band);
  band.band_width = 10;
  band.band_height = 20;
  // The script has a single request, for column 3 and raster 7, and one answer to it.
  ScriptedConnection connection(
      {expects(Command::RasterBandGetList, 3, 7),
       sends(0, 1, by([&](CHANLSYS* c) { return CH_write_rasterband_list(c, &band, 1); }))});
  GX_RASTERATTR* attr = nullptr;
  ASSERT_EQ(GX_rasterattr_create(&attr, 0), GXE_SUCCESS);
  GXS_rasterattr_clear(attr);
  attr->connection = connection.handle();
  int32_t width = 0, height = 0, bands = 0;
  // Without a raster and column there is nothing to ask for, so the call fails before the scripted
  // request is used.
  EXPECT_EQ(GX_rasterattr_get_image_size(attr, &width, &height, &bands), GXE_RASTER_OUT_OF_RANGE);
  attr->raster_id = 7;
  attr->column_id = 3;
  EXPECT_EQ(GX_rasterattr_get_image_size(attr, &width, &height, &bands), GXE_SUCCESS);
  // No second request is in the script, so this answer must come from the bands already loaded.
  EXPECT_EQ(GX_rasterattr_get_num_bands(attr, &bands), GXE_SUCCESS);
  // One number checks three results: 10 * 100 + 20 * 10 + 1 = 1201.
  EXPECT_EQ(width * 100 + height * 10 + bands, 1201);
  GX_rasterattr_free(attr);
}

}  // namespace
}  // namespace kob::raster
