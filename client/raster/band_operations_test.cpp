#include <gtest/gtest.h>

#include "base/protocol/raster_record.h"
#include "base/raster/band.h"
#include "base/raster/colormap.h"
#include "base/raster/statistics.h"
#include "client/raster/band_info.h"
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

// One damaged object in a database is no reason to lose the connection.
TEST(BandOperations, DamagedObjectsStayBehind) {
  LiveBand stored;
  stored.colormap = new RasterColormap;
  std::memset(stored.colormap->allocSerializedObject(20)->getObject(), 'x', 20);
  stored.band_flags |= kHasColormap;
  const std::string bytes(12, 'x');
  ScriptedConnection connection(
      {expects(Command::RasterBandGetById, 3, 5),
       sends(0, by([&](CHANLSYS* c) { return write_band(c, stored); })),
       expects(Command::RasterBandGetObject, 3, 5, 3, 0),
       sends(0, 12, by([&](CHANLSYS* c) { return CH_write_block(c, bytes.data(), 12); })),
       expects(Command::RasterBandDelete, 3, 5), sends(0)});
  LiveBand read;
  ASSERT_EQ(GX_rasterband_get_info_by_id(connection.handle(), 3, 5, &read), GXE_SUCCESS);
  int32_t type, data_type, count;
  void* data;
  EXPECT_EQ(GX_rasbandinfo_get_colormap(&read, &type, &data_type, &count, &data),
            GXE_INVALID_COLORMAP);
  EXPECT_EQ(GX_rasterband_delete(connection.handle(), &read), GXE_SUCCESS);
}

TEST(BandOperations, WhatCantTravelIsRefusedBeforeAnythingIsSent) {
  LiveBand band;
  ScriptedConnection connection({expects(Command::RasterBandDelete, 3, 5), sends(0)});
  EXPECT_EQ(GXS_rasbandinfo_set_stats_min(&band, 1), GXE_SUCCESS);  // and no histogram
  EXPECT_EQ(GX_rasterband_alter(connection.handle(), &band), GXE_INVALID_BAND_STATISTICS);
  EXPECT_EQ(GX_rasterband_delete(connection.handle(), &band), GXE_SUCCESS);
}

// Old servers get the band, its mask, and then what there is to change, each with its length.
TEST(BandOperations, SendWhatChangesToOldServersPieceByPiece) {
  LiveBand band, got;
  GX_rasbandinfo_set_bin_function(&band, GX_BIN_FUNCTION_LINEAR, 8, nullptr);
  GX_rasbandinfo_set_pixel_type(&band, GX_PIXEL_REAL32);
  GX_rasbandinfo_set_mvl_metadata(&band, "m", 1);
  char metadata[6];
  ScriptedConnection connection(
      {expects(Command::RasterBandAlter, by([&](CHANLSYS* c) { return read_band(c, got); }),
               int32_t{kComputeStatistics | kNewMetadata}, int32_t{GX_BIN_FUNCTION_LINEAR}, 8, 0, 6,
               by([&](CHANLSYS* c) { return CH_read_block(c, metadata, 6); })),
       sends(0)},
      Releases{.server = 101000, .client = 89304});
  EXPECT_EQ(GX_rasterband_alter(connection.handle(), &band), GXE_SUCCESS);
  EXPECT_EQ(metadata[5], 'm');
}

}  // namespace
}  // namespace kob::raster
