// The record of a raster whose parts are set, taken away, refused and sent in any order, beside a
// plain model of what was set last.
#include <gtest/gtest.h>

#include <random>
#include <string>
#include <vector>

#include "base/protocol/raster_record.h"
#include "base/raster/attributes.h"
#include "base/raster/colormap.h"
#include "base/raster/statistics.h"
#include "client/raster/attributes.h"
#include "client/raster/band_info.h"
#include "tests/support/channel_pair.h"

namespace kob::raster {
namespace {

// Runs random setter calls on a raster record and notes in a plain Model what each should leave
// behind. Editor makes one change at a time to both, or a call that has to be refused. After every
// three steps expect_same() compares the record with the model, then the record is written through
// a ChannelPair, and what the peer read is compared with the same model.
constexpr int32_t kBands = 3;

// Objects that are an application's own bytes.
struct Part {
  void (*set)(GX_RASTERATTR*, const void*, int32_t);
  SerializedObject* GX_RASTERATTR::*field;
  size_t front;  // bytes of its own before them
};
constexpr Part kParts[] = {{clntRasterAttr::setMvlMetadata, &GX_RASTERATTR::mvl_metadata, 1},
                           {clntRasterAttr::setGeodataXform, &GX_RASTERATTR::geodata_transform, 0},
                           {clntRasterAttr::setFunctionRaster, &GX_RASTERATTR::function_raster, 0},
                           {clntRasterAttr::setKeyProps, &GX_RASTERATTR::key_properties, 0}};

// An empty string stands for a part that isn't there. Wanted bins and given histograms exclude
// each other: setting one kind clears the other.
struct Model {
  std::string parts[std::size(kParts)], colours, blob;
  int32_t wanted_bins = 0;                 // of statistics that are to be found
  std::vector<double> histograms[kBands];  // of those that are given
};

// Skips the object's own front bytes: 5 bytes with a front of 1 give the last 4. No object gives
// the empty string that the model has for it.
std::string bytes_of(const SerializedObject* object, size_t front) {
  return object ? std::string(static_cast<char*>(object->getObject()) + front,
                              object->getObjectLength() - front)
                : "";
}

void expect_same(const GX_RASTERATTR& raster, const Model& model) {
  for (size_t i = 0; i < std::size(kParts); ++i)
    EXPECT_EQ(bytes_of(raster.*kParts[i].field, kParts[i].front), model.parts[i]) << i;
  // Fatal, as the contents below can only be compared when both sides have a colormap.
  ASSERT_EQ(raster.colormap != nullptr, !model.colours.empty());
  if (raster.colormap) {
    ASSERT_TRUE(raster.colormap->read());
    EXPECT_EQ(std::string(static_cast<char*>(raster.colormap->getData()), model.colours.size()),
              model.colours);
  }
  const GxRasterBlob* blob = raster.raster_blob;
  EXPECT_EQ(blob ? std::string(blob->getAddr(), blob->getLength()) : "", model.blob);
  // No statistics at all is right only if the model expects neither bins nor histograms.
  if (!raster.statistics) {
    EXPECT_EQ(model.wanted_bins, 0);
    for (const auto& histogram : model.histograms) EXPECT_TRUE(histogram.empty());
    return;
  }
  ASSERT_TRUE(raster.statistics[0].read());
  if (model.wanted_bins) EXPECT_EQ(raster.statistics[0].getNumBins(), model.wanted_bins);
  // Runs only for given histograms; with wanted bins the check of the first band above is all.
  for (int32_t i = 0; i < kBands && !model.wanted_bins; ++i) {
    ASSERT_TRUE(raster.statistics[i].read());
    const double* histogram = raster.statistics[i].getHistogram();
    // Without a histogram the count must be 0, so that the vector below is empty like the model's.
    const size_t count = histogram ? raster.statistics[i].getNumBins() : 0;
    EXPECT_EQ(std::vector<double>(histogram, histogram + count), model.histograms[i]) << i;
  }
}

class Editor {
 public:
  Editor(GX_RASTERATTR& raster, Model& model) : raster_(raster), model_(model) {}

  void step() {
    // Parts get two of the seven numbers, 0 and 1; 6 falls to refused().
    switch (below(7)) {
      case 0:
      case 1:
        return set_part(below(std::size(kParts)));
      case 2:
        // Three bytes for each colour: when below(4) gives 1, there are 6 bytes and a count of 2.
        model_.colours.assign(3 * (1 + below(4)), char('a' + below(9)));
        return clntRasterAttr::setColormap(&raster_, 1, 0, int32_t(model_.colours.size() / 3),
                                           model_.colours.data());
      case 3:
        // The length can be 0; expect_same() takes no blob and an empty one for the same.
        model_.blob.assign(below(5), char('a' + below(9)));
        return clntRasterAttr::setRasterBlob(&raster_, model_.blob.data(),
                                             int32_t(model_.blob.size()));
      case 4:
        return set_statistics(below(kBands));
      case 5:
        // From 2 to 10 bins, since 1 is among the calls that refused() expects to throw.
        model_.wanted_bins = 2 + below(9);
        for (auto& histogram : model_.histograms) histogram.clear();
        return clntRasterAttr::setBinFunction(&raster_, GX_BIN_FUNCTION_LINEAR, model_.wanted_bins,
                                              nullptr);
      default:
        return refused();
    }
  }

 private:
  int32_t below(size_t limit) { return static_cast<int32_t>(random_() % limit); }

  // New bytes, a part of the record's own, or none.
  void set_part(int32_t number) {
    const Part& part = kParts[number];
    std::string& bytes = model_.parts[number];
    if (below(3) == 0) {
      bytes.clear();
      return part.set(&raster_, nullptr, 0);
    }
    // At least two bytes are needed, so that one is left after the first is dropped.
    if (bytes.size() > 1 && below(2)) {
      // Points into the object that the setter is about to replace, so this holds only if the
      // bytes are copied before the old object goes. With a front of 1 and 4 bytes, the source
      // starts at offset 2 and is 3 long.
      const auto* own = static_cast<char*>((raster_.*part.field)->getObject()) + part.front;
      bytes = bytes.substr(1);
      return part.set(&raster_, own + 1, int32_t(bytes.size()));
    }
    bytes.assign(1 + below(9), char('a' + below(9)));
    part.set(&raster_, bytes.data(), int32_t(bytes.size()));
  }

  void set_statistics(int32_t band) {
    GxStatistics statistics;
    std::vector<double>& histogram = model_.histograms[band];
    histogram.assign(1 + below(4), below(90));
    // setHistogram() gets no length, so the number of bins is set before it.
    statistics.setBins(GX_BIN_FUNCTION_LINEAR, int32_t(histogram.size()));
    statistics.setHistogram(histogram.data());
    clntRasterAttr::setStats(&raster_, &statistics, band);
    // Other bands need no clearing here, as their histograms were emptied when the bins were asked
    // for.
    model_.wanted_bins = 0;
  }

  // Leaves the model alone, so the next expect_same() also shows that a refused call changed
  // nothing. Bands count from 0 here, which makes kBands the first number out of range.
  void refused() {
    const GxStatistics statistics;
    EXPECT_THROW(clntRasterAttr::setStats(&raster_, &statistics, kBands), int);
    EXPECT_THROW(clntRasterAttr::setColormap(&raster_, 1, 0, 2, nullptr), int);
    EXPECT_THROW(clntRasterAttr::setBinFunction(&raster_, GX_BIN_FUNCTION_LINEAR, 1, nullptr), int);
    for (const Part& part : kParts) EXPECT_THROW(part.set(&raster_, "x", -1), int);
  }

  GX_RASTERATTR& raster_;
  Model& model_;
  // The fixed seed gives both kinds of channel the same steps.
  std::mt19937 random_{11};
};

TEST(RasterModel, PeersGetWhatWasSetLast) {
  for (const int32_t kind : {CH_KIND_IN_PROCESS, CH_KIND_XDR}) {
    ChannelPair pair(kind);
    GxRasterAttr raster;
    clntRasterAttr::handleInit(&raster);
    // Sets the band count to 3 without any band arrays. It has to follow handleInit(), as the
    // setter checks the record.
    clntRasterAttr::setImageSize(&raster, 10, 10, kBands);
    Model model;
    Editor editor(raster, model);
    GxRasterAttr got;  // each raster takes the place of the one before
    // An ASSERT in expect_same() leaves only that function, so the loop itself has to ask for
    // failures.
    for (int sent = 0; sent < 300 && !testing::Test::HasFailure(); ++sent) {
      for (int i = 0; i < 3; ++i) editor.step();
      // Comparing before the exchange tells a setter's mistake from one made on the way.
      expect_same(raster, model);
      ASSERT_EQ(pair.exchange([&] { return write_attributes(pair.client, raster); },
                              [&] { return read_attributes(pair.server, got); }),
                GXE_SUCCESS);
      expect_same(got, model);
    }
  }
}

}  // namespace
}  // namespace kob::raster
