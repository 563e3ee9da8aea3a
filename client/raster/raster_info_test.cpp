/*
 * Tests the raster calls, and what a band fetches for itself, against a scripted connection that
 * holds the expected requests and their replies in order. Records are made live on the stack by
 * raster_of and LiveBand, then given the ids that the script expects. A call that has no entry
 * left in the script must be answered without the server, which is how refusals and kept data are
 * told from requests.
 */
#include "client/raster/raster_info.h"

#include <gtest/gtest.h>

#include <memory>
#include <string>

#include "base/protocol/raster_record.h"
#include "base/raster/band.h"
#include "base/raster/colormap.h"
#include "base/raster/statistics.h"
#include "tests/support/scripted_connection.h"

namespace kob::raster {
namespace {

// Zeroed first, since GXS_initialize_rasterinfo sets nothing but the tag.
GX_RASTERINFO raster_of(int32_t column_id, int32_t raster_id) {
  GX_RASTERINFO raster{};
  GXS_initialize_rasterinfo(&raster);
  raster.column_id = column_id;
  raster.raster_id = raster_id;
  return raster;
}

struct LiveBand : GxRasterBand {
  LiveBand() { GXS_initialize_rasbandinfo(this); }
};
struct Bands {
  LiveBand bands[2];
};
// The copies in list share their pointers with two.bands, so what the writer frees must be
// forgotten in the originals too. The callback runs when the reply is due and holds a reference,
// so two has to outlive the connection's use of it.
auto sent_bands(Bands& two) {
  return by([&two](CHANLSYS* c) {
    GX_RASBANDINFO list[2] = {two.bands[0], two.bands[1]};
    const int32_t status = CH_write_rasterband_list(c, list, 2);
    two.bands[0].mvl_metadata = two.bands[1].mvl_metadata = nullptr;  // the writer gave them back
    return status;
  });
}

TEST(Raster, IsRefusedBeforeAnythingIsSent) {
  ScriptedConnection connection({});
  GX_RASTERINFO good = raster_of(3, 7), info{};
  LiveBand band;
  GX_RASBANDINFO** list = nullptr;
  int32_t count = 0;
  // info is zeroed but has no tag, and that is reported before the column id of 0. With a live
  // record the id is what counts.
  EXPECT_EQ(GX_raster_get_info_by_id(connection.handle(), 0, 1, &info), GXE_BAD_RASTERINFO);
  EXPECT_EQ(GX_raster_get_info_by_id(connection.handle(), 0, 1, &good),
            GXE_RASTER_COLUMN_OUT_OF_RANGE);
  EXPECT_EQ(GX_raster_get_info_by_id(connection.handle(), 1, 0, &good), GXE_RASTER_OUT_OF_RANGE);
  EXPECT_EQ(connection.state().error.kob_error, GXE_RASTER_OUT_OF_RANGE);
  EXPECT_EQ(GX_raster_get_bands(connection.handle(), &good, nullptr, &count), GXE_NULL_POINTER);
  // The raster is of column 3. The band's column is still 0 here and 4 in the next try, and
  // neither will do.
  EXPECT_EQ(GX_raster_add_band(connection.handle(), &good, &band), GXE_RASTER_COLUMN_OUT_OF_RANGE);
  band.column_id = 4;
  EXPECT_EQ(GX_raster_add_band(connection.handle(), &good, &band), GXE_RASTER_COLUMN_OUT_OF_RANGE);
  band.column_id = 3;
  // Neither 0 nor the raster's 7, so the band belongs to another raster.
  band.raster_id = 8;
  EXPECT_EQ(GX_raster_drop_band(connection.handle(), &good, &band), GXE_RASTER_OUT_OF_RANGE);
  EXPECT_EQ(GX_raster_get_bands(nullptr, &good, &list, &count), GXE_BAD_CONNECTION);
}

TEST(Raster, AddsAndDropsBands) {
  // The numbers are column, band and raster. Adding sends the raster's 7, dropping sends the
  // band's own raster_id, which is 0 here. The server's refusal of the drop must reach the caller
  // unchanged.
  ScriptedConnection connection({expects(Command::RasterAddBand, 3, 5, 7), sends(0),
                                 expects(Command::RasterDropBand, 3, 5, 0),
                                 sends(GXE_RASTER_COLUMN_IN_USE)});
  GX_RASTERINFO raster = raster_of(3, 7);
  LiveBand band;
  band.column_id = 3;
  band.band_id = 5;
  EXPECT_EQ(GX_raster_add_band(connection.handle(), &raster, &band), GXE_SUCCESS);
  EXPECT_EQ(GX_raster_drop_band(connection.handle(), &raster, &band), GXE_RASTER_COLUMN_IN_USE);
}

TEST(Raster, GivesBandsThatKnowTheirConnection) {
  Bands two;
  two.bands[1].band_id = 12;
  // The first reply is status 0 and count 0 with no list after it. The second announces 2 bands,
  // and the list follows as a reply of its own.
  ScriptedConnection connection({expects(Command::RasterBandGetList, 3, 7), sends(0, 0),
                                 expects(Command::RasterBandGetList, 3, 7), sends(0, 2),
                                 sends(sent_bands(two))});
  GX_RASTERINFO raster = raster_of(3, 7);
  GX_RASBANDINFO** list = nullptr;
  int32_t count = 5;
  EXPECT_EQ(GX_raster_get_bands(connection.handle(), &raster, &list, &count), GXE_SUCCESS);
  EXPECT_EQ(count, 0);
  EXPECT_EQ(list, nullptr);
  ASSERT_EQ(GX_raster_get_bands(connection.handle(), &raster, &list, &count), GXE_SUCCESS);
  ASSERT_EQ(count, 2);
  EXPECT_EQ(list[1]->band_id, 12);
  // Set by the client after reading, not by the server.
  EXPECT_EQ(list[1]->connection, connection.handle());
  GX_rasterband_free_info_list(count, list);
}

// What a band has not is fetched once, and what comes must be what it says it is.
TEST(Band, FetchesWhatBelongsToIt) {
  GxStatistics statistics;
  statistics.setBins(GX_BIN_FUNCTION_LINEAR, 2);
  const double counted[] = {3, 4};
  statistics.setHistogram(counted);
  statistics.setMin(-1);
  void* bytes = nullptr;
  int32_t size = 0;
  ASSERT_EQ(statistics.serialize(&bytes, &size), 0);
  // A reply of status, length and then the bytes. The pointer is captured, not the bytes, so they
  // must live until the reply is written.
  const auto sent = [](const void* data, int32_t length) {
    return sends(0, length, by([=](CHANLSYS* c) { return CH_write_block(c, data, length); }));
  };
  ScriptedConnection connection(
      {expects(Command::RasterBandGetObject, 3, 5, 2, 7), sent(bytes, size),
       expects(Command::RasterBandGetObject, 3, 5, 5, 7), sent("\0meta", 5),
       expects(Command::RasterBandGetObject, 3, 5, 3, 7), sent("no colormap", 11)});
  LiveBand band;
  band.column_id = 3;
  band.band_id = 5;
  band.raster_id = 7;
  band.connection = connection.handle();
  double value = 0;
  // Without the flag there is nothing to fetch, so the script's first entry must still be waiting
  // afterwards.
  EXPECT_EQ(GX_rasbandinfo_get_stats_min(&band, &value), GXE_NO_BAND_STATISTICS);
  band.band_flags = kHasStatistics | kHasMvlMetadata | kHasColormap;
  EXPECT_EQ(GX_rasbandinfo_get_stats_min(&band, &value), GXE_SUCCESS);
  EXPECT_EQ(value, -1);
  int32_t function = 0, bins = 0;
  double *edges = nullptr, *histogram = nullptr;
  // Served from the statistics that came for the minimum, as the script has one request for them.
  // Linear bins have no edges to give.
  ASSERT_EQ(GX_rasbandinfo_get_stats_histogram(&band, &function, &bins, &edges, &histogram),
            GXE_SUCCESS);
  EXPECT_EQ(edges, nullptr);
  EXPECT_EQ(histogram[1], 4);
  GX_rasbandinfo_free_stats_histogram(edges, histogram);

  void* data = nullptr;
  int32_t length = 0, type = 0, data_type = 0, count = 0;
  ASSERT_EQ(GX_rasbandinfo_get_mvl_metadata(&band, &data, &length), GXE_SUCCESS);
  // Five bytes came, the first of them zero; the caller gets the four after it.
  EXPECT_EQ(std::string(static_cast<char*>(data), length), "meta");
  GX_rasbandinfo_free_mvl_metadata(data);
  // The 11 bytes arrive without an error, but they are no colormap and must be refused as such.
  EXPECT_EQ(GX_rasbandinfo_get_colormap(&band, &type, &data_type, &count, &data),
            GXE_INVALID_COLORMAP);
}

}  // namespace
}  // namespace kob::raster
