// A band whose parts are set, asked for, refused and sent in any order, beside a plain model of
// what was set last.
#include <gtest/gtest.h>

#include <optional>
#include <random>
#include <string>
#include <vector>

#include "base/protocol/raster_record.h"
#include "base/raster/band.h"
#include "base/raster/colormap.h"
#include "base/raster/statistics.h"
#include "base/raster/transforms.h"
#include "client/raster/band_class.h"
#include "client/raster/band_info.h"
#include "tests/support/scripted_connection.h"

namespace kob::raster {
namespace {

// What the band should hold after the steps so far. Empty strings and vectors and 0 pairs stand
// for a part that is not there. The form tells statistics that the server is to compute from those
// that were given.
struct Model {
  enum { kNone, kRequested, kGiven } form = kNone;
  double minimum = 0, maximum = 0;
  int32_t function = 0;
  std::vector<double> histogram, edges;
  std::string colours, metadata;
  int32_t pairs = 0;

  // Given statistics need a histogram: a band with only a minimum or maximum set is expected to be
  // refused by the alter. A request or no statistics at all can go out.
  bool can_be_sent() const { return form != kGiven || !histogram.empty(); }
};

// Null becomes an empty vector, so a missing table or histogram equals an empty one in the model.
std::vector<double> values(const double* from, size_t count) {
  return from ? std::vector<double>(from, from + count) : std::vector<double>();
}

// Skips the 0 that lies in front of the bytes in the flat form; the model keeps them without it.
std::string metadata_of(const GX_RASBANDINFO& band) {
  const SerializedObject* object = band.mvl_metadata;
  return object ? std::string(static_cast<char*>(object->getObject()) + 1,
                              object->getObjectLength() - 1)
                : "";
}

// Used on both ends: on the band being edited and on the one that the scripted peer reads from the
// channel.
void expect_same(const GX_RASBANDINFO& band, const Model& model) {
  EXPECT_EQ(metadata_of(band), model.metadata);
  EXPECT_EQ(band.colormap != nullptr, !model.colours.empty());
  if (band.colormap && band.colormap->read())
    EXPECT_EQ(
        std::string(static_cast<char*>(band.colormap->getData()), band.colormap->getColormapSize()),
        model.colours);
  EXPECT_EQ(band.transforms != nullptr, model.pairs > 0);
  // Each pair takes two slots, so 2 pairs must give 4.
  if (band.transforms && band.transforms->read())
    EXPECT_EQ(band.transforms->slots.size(), 2u * model.pairs);
  ASSERT_EQ(band.statistics != nullptr, model.form != Model::kNone);
  if (!band.statistics) return;
  GxStatistics& statistics = *band.statistics;
  ASSERT_TRUE(statistics.read());
  EXPECT_EQ(statistics.getBinType(), model.function);
  EXPECT_EQ(values(statistics.getHistogram(), model.histogram.size()), model.histogram);
  EXPECT_EQ(values(statistics.getBinTable(), model.edges.size()), model.edges);
  // Minimum and maximum are compared only for given statistics.
  if (model.form == Model::kRequested) return;
  EXPECT_EQ(statistics.getMin(), model.minimum);
  EXPECT_EQ(statistics.getMax(), model.maximum);
}

class Editor {
 public:
  Editor(GX_RASBANDINFO& band, Model& model, uint32_t seed)
      : band_(band), model_(model), random_(seed) {}

  // Does one of ten things at random: 0 to 7 change the band and the model alike, 8 makes calls
  // that must change nothing, and 9 compares the two.
  void step() {
    switch (below(10)) {
      case 0: {
        const double value = below(100);
        EXPECT_EQ(GXS_rasbandinfo_set_stats_min(&band_, value), 0);
        give(), model_.minimum = value;
        break;
      }
      case 1: {
        const double value = below(100);
        EXPECT_EQ(GXS_rasbandinfo_set_stats_max(&band_, value), 0);
        give(), model_.maximum = value;
        break;
      }
      case 2:
        return set_histogram();
      case 3:
        return request();
      case 4: {
        // One to four entries of 3 bytes each, so the count passed on is the size divided by 3.
        std::string colours(3 * (1 + below(4)), char('a' + below(9)));
        EXPECT_EQ(GX_rasbandinfo_set_colormap(&band_, 1, 0, colours.size() / 3, colours.data()), 0);
        model_.colours = colours;
        break;
      }
      case 5:
        EXPECT_EQ(GX_rasbandinfo_set_colormap(&band_, 0, 0, 0, nullptr), 0);
        model_.colours.clear();
        break;
      case 6:
        return set_metadata();
      case 7: {
        GX_TRANSFORMINFO one{};
        one.transform_type = 3;
        const int32_t pairs = below(3);
        // The same struct stands in each place of the list, two for each pair. With 0 pairs the
        // call gets null, which takes the list away.
        const std::vector<const GX_TRANSFORMINFO*> list(2 * pairs, &one);
        EXPECT_EQ(GX_rasbandinfo_set_transform_list(&band_, pairs ? list.data() : nullptr, pairs),
                  0);
        model_.pairs = pairs;
        break;
      }
      case 8:
        return refused();
      default:
        expect_same(band_, model_);
    }
  }

 private:
  int32_t below(int32_t limit) { return static_cast<int32_t>(random_() % limit); }
  // A single value set on a band without statistics starts from new ones with bin type 0. After a
  // request the bins stay, so the function is only reset when there was nothing.
  void give() {
    if (model_.form == Model::kNone) model_.function = 0;
    model_.form = Model::kGiven;
  }

  // Every other time with the band's own memory.
  void set_histogram() {
    // Two to four bins, with one edge fewer than bins.
    std::vector<double> counts(2 + below(3)), edges(counts.size() - 1, 0.5);
    for (double& count : counts) count = below(50);
    const double *from = counts.data(), *between = edges.data();
    // Passes pointers into the statistics that the call is about to replace. The setter has to
    // copy them before it lets go of the old object, and the model then keeps the same values.
    if (below(2) && !model_.histogram.empty() && !model_.edges.empty()) {
      from = band_.statistics->getHistogram();
      between = band_.statistics->getBinTable();
      counts = model_.histogram;
      edges = model_.edges;
    }
    EXPECT_EQ(GXS_rasbandinfo_set_stats_histogram(&band_, GX_BIN_FUNCTION_EXPLICIT, counts.size(),
                                                  between, from),
              0);
    give();
    model_.function = GX_BIN_FUNCTION_EXPLICIT;
    model_.histogram = counts;
    model_.edges = edges;
  }

  // A request starts from new statistics, so values, histogram and edges that were given before
  // are gone from the model too.
  void request() {
    EXPECT_EQ(GX_rasbandinfo_set_bin_function(&band_, GX_BIN_FUNCTION_LINEAR, 4, nullptr), 0);
    model_.form = Model::kRequested;
    model_.function = GX_BIN_FUNCTION_LINEAR;
    model_.minimum = model_.maximum = 0;
    model_.histogram.clear();
    model_.edges.clear();
  }

  void set_metadata() {
    std::string bytes(1 + below(9), char('A' + below(9)));
    const void* from = bytes.data();
    // Takes the source from the band's own object, past the 0 and the first character: "CCC"
    // becomes "CC". This fails if the old object goes before the new one is made.
    if (below(2) && model_.metadata.size() > 1) {
      from = static_cast<char*>(band_.mvl_metadata->getObject()) + 2;
      bytes = model_.metadata.substr(1);
    }
    EXPECT_EQ(GX_rasbandinfo_set_mvl_metadata(&band_, from, bytes.size()), 0);
    model_.metadata = bytes;
  }

  // Each call breaks one rule and must be refused before the band is touched. The model stays as
  // it is, so a trace left behind shows at the next comparison.
  void refused() {
    EXPECT_EQ(GX_rasbandinfo_set_mvl_metadata(&band_, "x", -1), GXE_INVALID_PARAMETER);
    EXPECT_EQ(GX_rasbandinfo_set_bin_function(&band_, GX_BIN_FUNCTION_LINEAR, 1, nullptr),
              GXE_INVALID_PARAMETER);
    EXPECT_EQ(GX_rasbandinfo_set_colormap(&band_, 1, 0, 1, nullptr), GXE_NULL_POINTER);
    EXPECT_EQ(GX_rasbandinfo_set_transform_list(&band_, nullptr, 2), GXE_NULL_POINTER);
  }

  GX_RASBANDINFO& band_;
  Model& model_;
  std::mt19937 random_;
};

TEST(BandModel, GettersAndServerHaveWhatWasSetLast) {
  constexpr int kRounds = 150;
  Model model;
  ScriptedPeer::Steps script;
  // Runs when the peer gets an alter. The model is captured by reference, so the band from the
  // channel is compared with what was set up to that moment, not with the model at the start.
  const auto compared = by([&](CHANLSYS* channel) {
    GxRasterBand got;
    const int32_t status = read_band(channel, got);
    expect_same(got, model);
    return status;
  });
  // One alter and one answer of 0 for each round that succeeds.
  for (int i = 0; i < kRounds; ++i) {
    for (const auto& steps : {expects(Command::RasterBandAlter, compared), sends(0)})
      script.insert(script.end(), steps.begin(), steps.end());
  }
  ScriptedConnection connection({script});
  GxRasterBand band;
  ASSERT_EQ(GXS_initialize_rasbandinfo(&band), 0);
  GX_rasbandinfo_set_rascol_id(&band, 3);
  GX_rasbandinfo_set_pixel_type(&band, GX_PIXEL_REAL32);
  Editor editor(band, model, 7);
  // Only alters that succeed count, because a refused one uses up no step of the script. A failed
  // check ends the loop early.
  for (int sent = 0; sent < kRounds && !HasFailure();) {
    for (int i = 0; i < 4; ++i) editor.step();
    const int32_t status = GX_rasterband_alter(connection.handle(), &band);
    EXPECT_EQ(status, model.can_be_sent() ? GXE_SUCCESS : GXE_INVALID_BAND_STATISTICS);
    sent += status == GXE_SUCCESS;
  }
}

}  // namespace
}  // namespace kob::raster
