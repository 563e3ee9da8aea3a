// Statistics of the pixels in stored tiles.
#include "base/codec/pixel_word.h"
#include "base/protocol/xdr_stream.h"
#include "base/raster/statistics.h"
#include "server/store/rasters/tile_work.h"

namespace kob::store {

using namespace raster;

namespace {

constexpr int32_t kByteBins = 256;
// With the edges between them no client takes more: its connection would end at each row with the
// image.
constexpr int32_t kMostBins = kLargestXdrItem / (2 * sizeof(double));

constexpr int kMostSamples = 3;

struct Row {
  std::vector<std::string> tiles;
  GxStatistics statistics[kMostSamples];  // of each sample of its pixels
  std::vector<double> histograms[kMostSamples];
};

void add_histogram(std::vector<double>& histogram, const std::vector<double>& more) {
  for (size_t i = 0; i < more.size(); ++i) histogram[i] += more[i];
}

// Calls `count` for each tile of the band with a piece of the result, and `add` for each piece.
template <class Count, class Add>
int32_t count_tiles(Session& s, const GxRasterBand& band, Count&& count, Add&& add) {
  std::vector<int64_t> rows;
  {
    Statement row = s.database.prepare(
        "SELECT DISTINCT row FROM kob_raster_tiles WHERE band_id = ? AND level = 0");
    if (!row.ok()) return s.dbms_error();
    row.bind(1, int64_t{band.band_id});
    while (row.step()) rows.push_back(row.number(0));
  }
  return work_through<Row>(
      rows.size(),
      [&](size_t i, Row& piece) {
        Statement tile = s.database.prepare(
            "SELECT data FROM kob_raster_tiles WHERE band_id = ? AND level = 0 AND row = ?");
        if (!tile.ok()) return s.dbms_error();
        tile.bind(1, int64_t{band.band_id}).bind(2, rows[i]);
        while (tile.step()) piece.tiles.emplace_back(tile.bytes(0));
        return GXE_SUCCESS;
      },
      [&](Row& piece) {
        RasterTile tile{RasterBand(&band)};
        for (std::string& data : piece.tiles) {
          RasterBitmap* bitmap = nullptr;
          int size = static_cast<int>(data.size());
          tile.decode(data.data(), size, &bitmap);
          count(tile, piece);
        }
      },
      [&](Row& piece) {
        add(piece);
        return GXE_SUCCESS;
      });
}

}  // namespace

bool shares_tiles(const GxRasterBand& band) {
  return PixelWord(band.band_types).bits_per_pixel() == kMostSamples * 8;
}

namespace {

bool has_few_values(const GxRasterBand& band) {
  return PixelWord(band.band_types).bits_per_sample() <= 8;
}

// A bin for each value where there are few of them, else as many of the same width.
int32_t choose_bins(const GxStatistics& wanted, const GxRasterBand& band, int32_t* bins) {
  const int32_t asked = wanted.getBinType();
  const bool is_byte = has_few_values(band);
  const bool chooses = asked == GxStatistics::BinFunction_AUTO || asked == 0 ||
                       shares_tiles(band) ||
                       (asked == GxStatistics::BinFunction_DIRECT && !is_byte);
  const int32_t function = !chooses  ? asked
                           : is_byte ? GxStatistics::BinFunction_DIRECT
                                     : GxStatistics::BinFunction_LINEAR;
  *bins = chooses || function == GxStatistics::BinFunction_DIRECT ? kByteBins : wanted.getNumBins();
  return function;
}

// What one look at all pixels tells of each sample.
struct FirstLook {
  explicit FirstLook(int32_t samples)
      : statistics(samples), by_value(samples, std::vector<double>(kByteBins)) {}

  std::vector<GxStatistics> statistics;
  std::vector<std::vector<double>> by_value;
  bool has_pixels = false;
};

int32_t look_at_pixels(Session& s, const GxRasterBand& band, GxStatistics& wanted,
                       FirstLook& look) {
  const size_t samples = look.statistics.size();
  const bool is_byte = has_few_values(band);
  for (GxStatistics& sample : look.statistics) sample.setIgnoreValues(&wanted);
  return count_tiles(
      s, band,
      [&](RasterTile& tile, Row& piece) {
        auto& [first, second, third] = piece.statistics;
        auto& counts = piece.histograms;
        for (size_t i = 0; i < samples && counts[i].empty(); ++i) {
          counts[i].resize(kByteBins);
          piece.statistics[i].setIgnoreValues(&wanted);
        }
        if (samples == 1) return tile.calculateStats(first, is_byte ? counts[0].data() : nullptr);
        tile.calculateStats(first, second, third, counts[0].data(), counts[1].data(),
                            counts[2].data());
      },
      [&](Row& piece) {
        look.has_pixels = true;
        for (size_t i = 0; i < samples; ++i) {
          look.statistics[i].add(piece.statistics[i]);
          add_histogram(look.by_value[i], piece.histograms[i]);
        }
      });
}

// Bins that depend on the least and the greatest value need the pixels a second time.
int32_t fill_bins(Session& s, const GxRasterBand& band, GxStatistics& result) {
  std::vector<double> histogram(result.getNumBins());
  const int32_t status = count_tiles(
      s, band,
      [&](RasterTile& tile, Row& piece) {
        GxStatistics& bins = piece.statistics[0];
        if (piece.histograms[0].empty()) {
          piece.histograms[0].resize(histogram.size());
          bins.setBins(result.getBinType(), result.getNumBins());
          bins.setMin(result.getMin());
          bins.setMax(result.getMax());
          bins.setIgnoreValues(&result);
        }
        tile.getHistogram(bins, piece.histograms[0].data(), result.getBinTable());
      },
      [&](Row& piece) { add_histogram(histogram, piece.histograms[0]); });
  result.setHistogram(histogram.data());
  return status;
}

}  // namespace

int32_t find_statistics(Session& s, const GxRasterBand& band, GxStatistics& wanted,
                        std::vector<GxStatistics>* found) {
  if (wanted.getNumBins() > kMostBins) return GXE_INVALID_BIN_FUNCTION;
  found->clear();
  FirstLook look(shares_tiles(band) ? kMostSamples : 1);
  const int32_t status = look_at_pixels(s, band, wanted, look);
  if (status || !look.has_pixels) return status;
  int32_t bins = 0;
  const int32_t function = choose_bins(wanted, band, &bins);
  for (size_t i = 0; i < look.statistics.size(); ++i) {
    GxStatistics& sample = look.statistics[i];
    sample.setBins(function, bins);
    if (function == GxStatistics::BinFunction_EXPLICIT) sample.setBinTable(wanted.getBinTable());
    if (function == GxStatistics::BinFunction_DIRECT) {
      sample.setHistogram(look.by_value[i].data());
    } else if (int32_t failed = fill_bins(s, band, sample)) {
      return failed;
    }
  }
  *found = std::move(look.statistics);
  return GXE_SUCCESS;
}

}  // namespace kob::store
