#include <gtest/gtest.h>

#include "client/protocol/raster_record.h"
#include "raster/client/band_info.h"
#include "raster/data/band.h"
#include "raster/data/statistics.h"
#include "tests/support/scripted_connection.h"

namespace kob::raster {
namespace {

struct LiveBand : GxRasterBand {
  LiveBand() {
    GXS_initialize_rasbandinfo(this);
    column_id = 3;
    band_id = 5;
  }
};

TEST(BandOperations, SendABandWithWhatBelongsToIt) {
  LiveBand band, got, stored;
  GX_rasbandinfo_set_bin_function(&band, GX_BIN_FUNCTION_LINEAR, 8, nullptr);
  stored.band_width = 77;
  const auto taken = by([&](CHANLSYS* c) { return read_band(c, got); });
  ScriptedConnection connection({expects(Command::RasterBandCreate, taken), sends(0, 12),
                                 expects(Command::RasterBandDelete, 3, 5), sends(0),
                                 expects(Command::RasterBandGetById, 3, 5),
                                 sends(0, by([&](CHANLSYS* c) { return write_band(c, stored); }))});
  GX_CONNECTION* handle = connection.handle();
  int32_t id = 0;
  GX_rasbandinfo_set_pixel_type(&band, GX_PIXEL_UINT8);
  EXPECT_EQ(GX_rasterband_alter(handle, &band), GXE_INVALID_BIN_FUNCTION);
  EXPECT_EQ(GX_rasterband_create(handle, &band, &id), GXE_SUCCESS);
  EXPECT_EQ(id, 12);
  ASSERT_NE(got.statistics, nullptr);
  EXPECT_EQ(got.statistics->getNumBins(), 8);
  EXPECT_EQ(GX_rasterband_delete(handle, &band), GXE_SUCCESS);
  LiveBand read;
  EXPECT_EQ(GX_rasterband_get_info_by_id(handle, 3, 0, &read), GXE_RASTER_BAND_OUT_OF_RANGE);
  EXPECT_EQ(GX_rasterband_get_info_by_id(handle, 3, 5, &read), GXE_SUCCESS);
  EXPECT_EQ(read.band_width, 77);
  EXPECT_EQ(read.connection, handle);
}

// Old servers get the band, its mask, and then what there is to change, each with its length.
TEST(BandOperations, SendWhatChangesToOldServersPieceByPiece) {
  LiveBand band, got;
  GX_rasbandinfo_set_bin_function(&band, GX_BIN_FUNCTION_LINEAR, 8, nullptr);
  GX_rasbandinfo_set_pixel_type(&band, GX_PIXEL_REAL32);
  GX_rasbandinfo_set_mvl_metadata(&band, "m", 1);
  char metadata[6];
  ScriptedConnection connection(
      {expects(Command::RasterBandAlter,
               by([&](CHANLSYS* c) { return CH_read_rasterband(c, &got); }),
               int32_t{kComputeStatistics | kNewMetadata}, int32_t{GX_BIN_FUNCTION_LINEAR}, 8, 0, 6,
               by([&](CHANLSYS* c) { return CH_read_block(c, metadata, 6); })),
       sends(0)},
      Releases{.server = 101000, .client = 89304});
  EXPECT_EQ(GX_rasterband_alter(connection.handle(), &band), GXE_SUCCESS);
  EXPECT_EQ(metadata[5], 'm');
}

}  // namespace
}  // namespace kob::raster
