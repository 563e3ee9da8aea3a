/*
 * Checks a band's record without a server: what the setters take or refuse, how a value comes back
 * from its getter, and what a copy carries over. The tests make their bands with new_band, and
 * OwnBand frees them when a test ends. These bands have no connection, so what would have to be
 * fetched ends in an error code instead of a request. Some tests write flags, masks or objects
 * straight into the record, to reach states that the public setters used here don't make.
 */
#include "client/raster/band_info.h"

#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <vector>

#include "base/raster/band.h"
#include "base/raster/statistics.h"
#include "base/system/text.h"

namespace kob::raster {
namespace {

struct Free {
  void operator()(GX_RASBANDINFO* band) const { GX_rasbandinfo_free(band); }
};
using OwnBand = std::unique_ptr<GX_RASBANDINFO, Free>;

// EXPECT_EQ and not ASSERT_EQ, since the fatal form can only stand in a function that returns
// void.
OwnBand new_band() {
  GX_RASBANDINFO* band = nullptr;
  EXPECT_EQ(GX_rasbandinfo_create(&band), GXE_SUCCESS);
  return OwnBand(band);
}

TEST(BandInfo, PacksTypesAndFlagsWithoutTouchingTheOthers) {
  const OwnBand band = new_band();
  int32_t type = 0, max_level = 0, skips = 0;
  EXPECT_EQ(GX_rasbandinfo_set_pixel_type(band.get(), GX_PIXEL_REAL64), GXE_SUCCESS);
  // Pairs of what is set and what is read back: 4 comes back as 1 and 6 as 2, because older forms
  // are reported as the kind they belong to.
  const struct { int32_t given, got; } types[] = {{0, 0}, {3, 3}, {4, 1}, {6, 2}};
  for (const auto& c : types) {
    EXPECT_EQ(GX_rasbandinfo_set_compression_type(band.get(), c.given), GXE_SUCCESS);
    EXPECT_EQ(GX_rasbandinfo_get_compression_type(band.get(), &type), GXE_SUCCESS);
    EXPECT_EQ(type, c.got);
  }
  // There are two ways to fail: 64 is refused by the setter, while 9 is stored and only the getter
  // finds that there is no such kind.
  EXPECT_EQ(GX_rasbandinfo_set_compression_type(band.get(), 64), GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_rasbandinfo_set_compression_type(band.get(), 9), GXE_SUCCESS);
  EXPECT_EQ(GX_rasbandinfo_get_compression_type(band.get(), &type), GXE_INVALID_COMPRESSION);
  EXPECT_EQ(GX_rasbandinfo_set_pixel_type(band.get(), 16), GXE_INVALID_PARAMETER);
  // The refused 16 must leave the type from the start of the test, and so must the compression
  // types set in between.
  EXPECT_EQ(GX_rasbandinfo_get_pixel_type(band.get(), &type), GXE_SUCCESS);
  EXPECT_EQ(type, GX_PIXEL_REAL64);

  // Written by hand, with no colormap behind the flag. The last line of the test expects exactly
  // these bits again once the level and the skip flag are back at 0.
  band->band_flags = kHasColormap | 2;
  EXPECT_EQ(GX_rasbandinfo_set_max_level(band.get(), 256, 0), GXE_INVALID_PARAMETER);
  // 255 is the highest level taken. The 7 comes back as 1, so the last argument is kept as a yes
  // or no.
  EXPECT_EQ(GX_rasbandinfo_set_max_level(band.get(), 255, 7), GXE_SUCCESS);
  EXPECT_EQ(GX_rasbandinfo_get_max_level(band.get(), &max_level, &skips), GXE_SUCCESS);
  EXPECT_EQ(max_level, 255);
  EXPECT_EQ(skips, 1);
  EXPECT_EQ(GX_rasbandinfo_set_max_level(band.get(), 0, 0), GXE_SUCCESS);
  EXPECT_EQ(band->band_flags, kHasColormap | 2);
}

TEST(BandInfo, ChecksItsFields) {
  const OwnBand band = new_band();
  double x = 0, y = 0;
  int32_t id = 0;
  GX_TM time;
  // A new band has no coordinates and no raster yet, and the getters say so with codes of their
  // own instead of handing out zeros.
  EXPECT_EQ(GX_rasbandinfo_get_tile_origin(band.get(), &x, &y), GXE_NO_COORDREF);
  EXPECT_EQ(GX_rasbandinfo_get_raster_id(band.get(), &id), GXE_BAND_NOT_IN_RASTER);
  EXPECT_EQ(GX_rasbandinfo_get_time(band.get(), 3, &time), GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_rasbandinfo_get_time(band.get(), 1, &time), GXE_SUCCESS);
  EXPECT_EQ(time.tm_year, 0);
  EXPECT_EQ(GX_rasbandinfo_set_band_name(band.get(), ""), GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_rasbandinfo_set_band_name(band.get(), std::string(65, 'b').c_str()),
            GXE_INVALID_PARAMETER);
  // 64 characters are the longest name, which is why the buffer below has 65 places: one more for
  // the closing 0.
  EXPECT_EQ(GX_rasbandinfo_set_band_name(band.get(), std::string(64, 'b').c_str()), GXE_SUCCESS);
  char name[65];
  EXPECT_EQ(GX_rasbandinfo_get_band_name(band.get(), name), GXE_SUCCESS);
  EXPECT_EQ(name, std::string(64, 'b'));
  EXPECT_EQ(GX_rasbandinfo_has_colormap(nullptr), 0);
  EXPECT_EQ(GX_rasbandinfo_get_id(nullptr, &id), GXE_BAD_RASBANDINFO);
}

TEST(BandInfo, TakesColormapsAsTheyLie) {
  const OwnBand band = new_band();
  // 256 entries of 7 bytes make 1792 bytes, and the memcmp below compares them all.
  std::vector<char> colours(256 * 7);
  for (size_t i = 0; i < colours.size(); ++i) colours[i] = static_cast<char>(i);
  int32_t type = 0, data_type = 0, count = 0;
  void* data = nullptr;
  EXPECT_EQ(GX_rasbandinfo_get_colormap(band.get(), &type, &data_type, &count, &data),
            GXE_NO_COLORMAP);
  // The count of 0 is refused although there is data.
  EXPECT_EQ(GX_rasbandinfo_set_colormap(band.get(), GX_COLORMAP_IRGB, 0, 0, colours.data()),
            GXE_INVALID_PARAMETER);
  ASSERT_EQ(GX_rasbandinfo_set_colormap(band.get(), GX_COLORMAP_IRGB, 0, 256, colours.data()),
            GXE_SUCCESS);
  ASSERT_EQ(GX_rasbandinfo_get_colormap(band.get(), &type, &data_type, &count, &data), GXE_SUCCESS);
  EXPECT_EQ(count, 256);
  EXPECT_EQ(memcmp(data, colours.data(), colours.size()), 0);
  // The getter gives a copy that the caller owns, so it has to be freed apart from the band.
  GX_rasbandinfo_free_colormap(data);
  EXPECT_EQ(GX_rasbandinfo_set_colormap(band.get(), GX_COLORMAP_NONE, 0, 0, nullptr), GXE_SUCCESS);
  EXPECT_EQ(GX_rasbandinfo_has_colormap(band.get()), 0);
}

TEST(BandInfo, TellsWhichBinsAFunctionCanHave) {
  const OwnBand band = new_band();
  // One edge is enough for two bins, as it lies between them.
  const double edges[] = {5};
  const struct {
    int32_t function, bins;
    const double* edges;
    int32_t status;
  } cases[] = {
      {GX_BIN_FUNCTION_AUTO, 0, nullptr, GXE_SUCCESS},
      {GX_BIN_FUNCTION_AUTO, 4, nullptr, GXE_INVALID_PARAMETER},
      {GX_BIN_FUNCTION_DIRECT, 0, nullptr, GXE_SUCCESS},
      {GX_BIN_FUNCTION_DIRECT, 5, nullptr, GXE_INVALID_PARAMETER},
      {GX_BIN_FUNCTION_LINEAR, 1, nullptr, GXE_INVALID_PARAMETER},
      {GX_BIN_FUNCTION_LINEAR, 2, edges, GXE_INVALID_PARAMETER},
      {GX_BIN_FUNCTION_EXPLICIT, 2, nullptr, GXE_INVALID_PARAMETER},
      {GX_BIN_FUNCTION_EXPLICIT, 2, edges, GXE_SUCCESS},
  };
  for (const auto& c : cases)
    EXPECT_EQ(GX_rasbandinfo_set_bin_function(band.get(), c.function, c.bins, c.edges), c.status)
        << c.function << " " << c.bins;
  EXPECT_EQ(GX_rasbandinfo_has_stats(band.get()), 0);  // the server is to find them
  double value;
  // Without a connection the getter stops at once, before it looks at whether there are
  // statistics.
  EXPECT_EQ(GX_rasbandinfo_get_stats_min(band.get(), &value), GXE_NOT_ALLOWED);

  // The last case taken above was EXPLICIT with 2 bins, and that request is still in the band.
  // Pixels of 8 bits call for DIRECT, so it is refused here; with REAL32 the same request fits.
  GX_rasbandinfo_set_pixel_type(band.get(), GX_PIXEL_UINT8);
  EXPECT_EQ(check_bin_function(*band), GXE_INVALID_BIN_FUNCTION);
  GX_rasbandinfo_set_pixel_type(band.get(), GX_PIXEL_REAL32);
  EXPECT_EQ(check_bin_function(*band), GXE_SUCCESS);
}

TEST(BandInfo, GivesMetadataBack) {
  const OwnBand band = new_band();
  ASSERT_EQ(GX_rasbandinfo_set_mvl_metadata(band.get(), "metadata", 8), GXE_SUCCESS);
  void* data = nullptr;
  int32_t length = 0;
  ASSERT_EQ(GX_rasbandinfo_get_mvl_metadata(band.get(), &data, &length), GXE_SUCCESS);
  EXPECT_EQ(std::string(static_cast<char*>(data), length), "metadata");
  GX_rasbandinfo_free_mvl_metadata(data);
  // Null with length 0 takes the metadata away, so the getter then reports that there are none.
  EXPECT_EQ(GX_rasbandinfo_set_mvl_metadata(band.get(), nullptr, 0), GXE_SUCCESS);
  EXPECT_EQ(GX_rasbandinfo_get_mvl_metadata(band.get(), &data, &length), GXE_NO_BAND_MVL_METADATA);
  // One byte goes in front of the metadata, so kMostBytes of them just fill the largest item that
  // a peer takes, and one more is refused.
  const std::string longest(kMostBytes, 'm');
  EXPECT_EQ(GX_rasbandinfo_set_mvl_metadata(band.get(), longest.data(), kMostBytes), GXE_SUCCESS);
  EXPECT_EQ(GX_rasbandinfo_set_mvl_metadata(band.get(), longest.data(), kMostBytes + 1),
            GXE_INVALID_PARAMETER);
}

TEST(BandInfo, CopiesWhatTheServerCannotGiveAgain) {
  const OwnBand source = new_band(), copy = new_band();
  GX_rasbandinfo_set_rascol_id(source.get(), 3);
  GX_rasbandinfo_set_bin_function(source.get(), GX_BIN_FUNCTION_LINEAR, 4, nullptr);
  // Set on the object itself and not through GXS_rasbandinfo_set_stats_min, which would turn the
  // request into given statistics.
  source->statistics->setMin(7);
  source->statistics->addIgnoreValue(-1);
  GX_rasbandinfo_set_mvl_metadata(source.get(), "m", 1);
  // There is no setter in use here, so object, flag and mask are set together by hand;
  // check_to_send wants them to agree.
  ASSERT_EQ(make_object("g", 1, &source->geodata_transform), GXE_SUCCESS);
  source->band_flags |= kHasGeodataTransform;
  source->update_mask |= kNewGeodataTransform;

  GX_rasbandinfo_set_mvl_metadata(copy.get(), "old", 3);
  // The first round replaces the metadata "old", the second copies over a record that already
  // holds the same parts.
  for (int round = 0; round < 2; ++round) {
    ASSERT_EQ(GX_rasbandinfo_duplicate(source.get(), copy.get()), GXE_SUCCESS);
    EXPECT_EQ(copy->statistics->getNumBins(), 4);
    EXPECT_EQ(copy->statistics->getNumIgnoreValues(), 1);
    EXPECT_EQ(copy->statistics->getMin(), 0);  // a request has no values
    EXPECT_NE(copy->mvl_metadata, source->mvl_metadata);
    EXPECT_EQ(check_to_send(copy.get()), GXE_SUCCESS);
  }
  // A copy onto itself must not free what it is about to read. The length of 2 is the 0 in front
  // and the "m".
  EXPECT_EQ(GX_rasbandinfo_duplicate(copy.get(), copy.get()), GXE_SUCCESS);
  EXPECT_EQ(copy->mvl_metadata->getObjectLength(), 2u);
  // Mask and flag now promise key properties, but no object is there, so the band must not be
  // sent.
  copy->update_mask |= kNewKeyProperties;
  copy->band_flags |= kHasKeyProperties;
  EXPECT_EQ(check_to_send(copy.get()), GXE_BAD_RASBANDINFO);
}

TEST(BandInfo, CopiesLists) {
  const OwnBand a = new_band(), b = new_band();
  GX_rasbandinfo_set_mvl_metadata(b.get(), "m", 1);
  const GX_RASBANDINFO* list[] = {a.get(), b.get(), nullptr};
  BandArrays copies;
  ASSERT_EQ(copy_bands(list, 2, copies), GXE_SUCCESS);
  EXPECT_NE(copies.pointers[1]->mvl_metadata, nullptr);
  // The null at the end of the list makes the whole call fail, here with a BandArrays that already
  // holds two bands.
  EXPECT_EQ(copy_bands(list, 3, copies), GXE_BAD_RASBANDINFO);
}

}  // namespace
}  // namespace kob::raster
