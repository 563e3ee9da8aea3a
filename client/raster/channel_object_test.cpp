/*
 * Sends values and records from a client object to a server object, once in process and once over
 * XDR, and reads them back in the same order. Then it closes the client's end to see the failure
 * thrown as an int.
 */
#include "client/raster/channel_object.h"

#include <gtest/gtest.h>

#include "base/raster/attributes.h"
#include "base/raster/band.h"
#include "client/raster/attributes.h"
#include "tests/support/channel_pair.h"

namespace kob {
namespace {

TEST(ChannelObject, MovesWhatServerProgramsNeed) {
  for (const int32_t kind : {CH_KIND_IN_PROCESS, CH_KIND_XDR}) {
    ChannelPair pair(kind);
    chObject client(pair.client), server(pair.server);
    const double numbers[] = {1.5, -2};
    const GX_RASTERINFO raster{"RaT", 5, 6, u"Größe"};
    GxRasterAttr image;
    GxRasterBand bands[2];
    image.bands = bands;
    image.num_bands = 2;
    bands[1].band_id = 17;
    // Writes from a second thread, so that neither end has to hold all the data before the other
    // one reads.
    std::thread writer([&] {
      client.writeString(u"Größe");
      client.writeLfloatArray(numbers, 2);
      client.writeRaster(&raster);
      client.writeRasterAttr(&image);
      client.writeRasterBand(&bands[1]);
      client.flush();
    });
    WChar text[20];
    double read_numbers[2];
    GX_RASTERINFO read_raster{"RaT", 0, 0, {}};
    GxRasterAttr read_image;
    GxRasterBand read_band;
    server.readSafeString(text, 19);
    server.readLfloatArray(read_numbers, 2);
    server.readRaster(&read_raster);
    EXPECT_TRUE(server.readRasterAttr(&read_image));
    server.readRasterBand(&read_band);
    writer.join();
    EXPECT_EQ(std::u16string(text), u"Größe");
    EXPECT_EQ(read_numbers[1], -2);
    EXPECT_EQ(read_raster.raster_id, 5);
    EXPECT_EQ(read_image.num_bands, 2);
    // The attributes bring only the number of bands; a band itself follows as a record of its own.
    EXPECT_EQ(read_image.bands, nullptr);
    EXPECT_EQ(read_band.band_id, 17);
    // The array is declared after the image and so destroyed before it; the image must not point
    // there when its own destructor runs.
    image.bands = nullptr;

    pair.close_client_end();
    EXPECT_THROW(server.readRaster(&read_raster), int);
  }
}

}  // namespace
}  // namespace kob
