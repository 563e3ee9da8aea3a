#include <gtest/gtest.h>

#include <cstring>
#include <thread>

#include "base/protocol/raster_record.h"
#include "base/raster/attributes.h"
#include "base/raster/colormap.h"
#include "base/raster/pixel_block.h"
#include "base/raster/statistics.h"
#include "tests/support/channel_pair.h"

namespace kob {
namespace {

struct Case {
  int32_t kind;
  Releases releases;
  bool has_objects;
};

class RasterAttributes : public testing::TestWithParam<Case> {};

TEST_P(RasterAttributes, CrossWithWhatBelongsToThem) {
  const Case& c = GetParam();
  ChannelPair channels(c.kind, c.releases);
  GxRasterAttr sent, got;
  sent.num_bands = 2;
  sent.band_width = 70;
  sent.extent = {1, 2, 3, 4};
  sent.update_mask = 1;  // the statistics are to be found
  sent.callback = &sent;
  sent.mvl_metadata = new SerializedObject(5);
  std::memcpy(sent.mvl_metadata->getObject(), "\0meta", 5);
  sent.statistics = new GxStatistics[2];
  const double edges[] = {1.5, 2.5};
  sent.statistics[0].setBins(GxStatistics::BinFunction_EXPLICIT, 3);
  sent.statistics[0].setBinTable(edges);
  sent.statistics[0].addIgnoreValue(-1);
  sent.colormap = new RasterColormap;
  sent.colormap->setType(RasterColormap::RGB);
  sent.colormap->setCount(1);
  sent.colormap->copyData("rgb");
  sent.pixel_block = new GxPixelBlock;
  sent.pixel_block->create(2, 3, 4, PixelType::uint8);
  sent.raster_blob = new GxRasterBlob("blob", 4);

  std::thread writer([&] {
    EXPECT_EQ(write_attributes(channels.client, sent), GXE_SUCCESS);
    CH_flush(channels.client);
  });
  EXPECT_EQ(read_attributes(channels.server, got), GXE_SUCCESS);
  writer.join();
  EXPECT_STREQ(got.tag, "AtR");
  EXPECT_EQ(got.band_width, 70);
  EXPECT_EQ(got.extent.maxy, 4);
  EXPECT_NE(got.callback, nullptr);
  ASSERT_EQ(got.mvl_metadata != nullptr, c.has_objects);
  if (!c.has_objects) return;
  EXPECT_EQ(std::memcmp(got.mvl_metadata->getObject(), "\0meta", 5), 0);
  ASSERT_NE(got.statistics, nullptr);
  EXPECT_EQ(got.statistics[0].getNumBins(), 3);
  EXPECT_EQ(got.statistics[0].getBinTable()[1], 2.5);
  EXPECT_EQ(got.statistics[0].getNumIgnoreValues(), 1);
  ASSERT_NE(got.colormap->deserialize(), nullptr);
  EXPECT_EQ(std::memcmp(got.colormap->getData(), "rgb", 3), 0);
  ASSERT_NE(got.pixel_block->deserialize(), nullptr);
  EXPECT_EQ(got.pixel_block->getHeight(), 4);
  EXPECT_EQ(std::memcmp(got.raster_blob->getAddr(), "blob", 4), 0);
}

// The reader gets something for each band, or it would wait for ever.
TEST(RasterAttributeRecord, BandsMayHaveNoStatistics) {
  ChannelPair channels(CH_KIND_IN_PROCESS);
  GxRasterAttr sent, got;
  sent.num_bands = 3;
  sent.update_mask = 4;  // values that an application gives
  sent.statistics = new GxStatistics[3];
  sent.statistics[1].histogramAlloc(2)[1] = 7;
  EXPECT_EQ(channels.exchange([&] { return write_attributes(channels.client, sent); },
                              [&] { return read_attributes(channels.server, got); }),
            GXE_SUCCESS);
  EXPECT_EQ(got.statistics[0].getNumBins(), 0);
  EXPECT_EQ(got.statistics[1].getHistogram()[1], 7);
}

INSTANTIATE_TEST_SUITE_P(
    Peers, RasterAttributes,
    testing::Values(Case{CH_KIND_XDR, {}, true}, Case{CH_KIND_IN_PROCESS, {}, true},
                    Case{CH_KIND_XDR, {.server = 101000, .client = 89304}, false},
                    Case{CH_KIND_IN_PROCESS, {.server = 101000, .client = 89304}, false},
                    Case{CH_KIND_XDR, {.server = 94000, .client = 89300}, false}));

}  // namespace
}  // namespace kob
