#include "server/store/rasters/raster_tiles.h"

#include <algorithm>
#include <cmath>
#include <deque>
#include <future>
#include <map>
#include <set>
#include <thread>

#include "raster/codec/pixel_word.h"
#include "raster/data/pyramid.h"
#include "raster/data/statistics.h"

namespace kob::store {

using namespace raster;

// --- Stored tiles -------------------------------------------------------------------------------

TileStore::TileStore(Session& s)
    : s_(s),
      put_(s.database.prepare(
          "INSERT INTO kob_raster_tiles VALUES (?, ?, ?, ?, ?, ?) ON CONFLICT (band_id, level, "
          "row, col) DO UPDATE SET pixels = excluded.pixels, data = excluded.data")),
      remove_(s.database.prepare("DELETE FROM kob_raster_tiles WHERE band_id = ? AND level = ? AND "
                                 "row = ? AND col = ?")),
      get_(s.database.prepare(
          "SELECT data FROM kob_raster_tiles WHERE band_id = ? AND level = ? AND "
          "row = ? AND col = ?")) {}

namespace {

Statement& bind(Statement& statement, const TileKey& key) {
  statement.reset();
  return statement.bind(1, key.band)
      .bind(2, int64_t{key.level})
      .bind(3, int64_t{key.row})
      .bind(4, int64_t{key.column});
}

}  // namespace

int32_t TileStore::put(const TileKey& key, int32_t pixels, std::string_view encoded) {
  if (!put_.ok()) return s_.dbms_error();
  bind(put_, key).bind(5, int64_t{pixels});
  put_.lend_bytes(6, encoded);
  const bool done = put_.run();
  const int32_t status = done ? GXE_SUCCESS : s_.dbms_error();
  put_.reset();
  return status;
}

int32_t TileStore::remove(const TileKey& key) {
  return remove_.ok() && bind(remove_, key).run() ? GXE_SUCCESS : s_.dbms_error();
}

const char* TileStore::get(const TileKey& key, int32_t* length) {
  *length = 0;
  if (!get_.ok() || !bind(get_, key).step()) return nullptr;
  const std::string_view tile = get_.bytes(0);
  *length = static_cast<int32_t>(tile.size());
  return tile.empty() ? nullptr : tile.data();
}

int32_t tell_bad_tile(Session& s, const BadTile& tile) {
  const std::string text =
      "the tile in row " + std::to_string(tile.row) + ", column " + std::to_string(tile.column) +
      " of level " + std::to_string(tile.level) +
      (tile.is_packed ? " can't be unpacked: it is damaged"
                      : " can't be packed: its compression can't have such pixels");
  return s.error(GXE_INVALID_RASTER, kIsDamaged, from_utf8(text));
}

// --- New tiles ----------------------------------------------------------------------------------

namespace {

// What the codec does for a tile; a refusal names the tile.
template <class Work>
auto for_tile(const BadTile& tile, Work&& work) {
  try {
    return work();
  } catch (int code) {
    if (code == MemBuffer::kNoMemory) throw;
    throw BadTile(tile);
  }
}

int32_t quality_of(const GxRasterBand& band) {
  const SerializedObject* properties = band.compression_properties;
  return properties && properties->getObjectLength() == sizeof(int32_t)
             ? Serialize::getSerializedLength(
                   properties->getObject())  // big-endian, as a length is
             : 0;
}

int32_t merge(TileStore& store, const TileKey& key, const GxRasterBand& band,
              const GxRasterTile& tile, std::string_view stored, Mosaic mode) {
  RasterTile fresh{RasterBand(&band)}, old{RasterBand(&band)};
  RasterBitmap* bitmap = nullptr;
  int size = tile.length, old_size = static_cast<int>(stored.size());
  char* pixels = for_tile({0, key.row, key.column, true}, [&] {
    fresh.decode(static_cast<char*>(tile.pixel_data), size, static_cast<RasterBitmap**>(nullptr));
    return old.decode(const_cast<char*>(stored.data()), old_size, &bitmap);
  });
  fresh.setMergeMode(mode == kDelete ? 2 : 1);
  fresh.merge(pixels, bitmap, size);
  const auto is_set = [](char byte) { return byte != 0; };
  const char* mask = fresh.getDecodedData() + fresh.getDataSize();
  const bool is_gone = size == 0 || (size == fresh.getSize() &&
                                     std::none_of(mask, mask + fresh.getBitmapSize(), is_set));
  if (is_gone) return store.remove(key);
  const int length = for_tile({0, key.row, key.column, false}, [&] {
    return fresh.encode(fresh.getDecodedData(), size, quality_of(band));
  });
  return store.put(key, tile.num_pixels, {fresh.getEncodedData() + 4, static_cast<size_t>(length)});
}

}  // namespace

int32_t store_tile(TileStore& store, const GxRasterBand& band, const GxRasterTile& tile,
                   Mosaic mode) {
  const TileKey key{band.band_id, 0, tile.row, tile.column};
  int32_t length = 0;
  const char* stored = mode == kReplace ? nullptr : store.get(key, &length);
  if (tile.length == 0) return mode == kFillHoles ? GXE_SUCCESS : store.remove(key);
  if (stored) {
    const std::string copy(stored, length);  // the statement is used again
    return merge(store, key, band, tile, copy, mode);
  }
  if (mode == kDelete) return GXE_SUCCESS;
  return store.put(key, tile.num_pixels,
                   {static_cast<char*>(tile.pixel_data), static_cast<size_t>(tile.length)});
}

// --- Pyramids -----------------------------------------------------------------------------------

namespace {

using Place = std::pair<int32_t, int32_t>;  // row and column
using Tiles = std::map<Place, std::string>;

struct Made {
  int32_t level, row, column;
  std::string data;
};

// The levels over tiles that are given, in memory. For one thread.
class Levels : public Pyramid {
 public:
  explicit Levels(const GxRasterBand& band)
      : Pyramid(&band), tile_{RasterBand(&band)}, quality_(quality_of(band)) {}

  std::vector<Made> build_square(const IntEnvelope& square, int top, const Tiles& tiles) {
    tiles_ = &tiles;
    made_.clear();
    build(square, 0, top, levelTiles(top)[0]);
    return std::move(made_);
  }
  std::vector<Made> build_from(int base, const Tiles& tiles) {
    tiles_ = &tiles;
    made_.clear();
    Pyramid::build(base);
    return std::move(made_);
  }

 private:
  using Pyramid::build;
  // Where there are no tiles nothing is to be made, however large the band says that it is.
  int checkBlock(const IntEnvelope& block, int, int) override {
    for (auto next = tiles_->lower_bound({block.miny, block.minx}); next != tiles_->end();) {
      const auto [row, column] = next->first;
      if (row > block.maxy) break;
      if (column >= block.minx && column <= block.maxx) return GXE_SUCCESS;
      next = tiles_->lower_bound({column < block.minx ? row : row + 1, block.minx});
    }
    return GXE_STREAM_FINISHED;
  }

  void writeTile(RasterTileData& out, RasterBand*, int row, int column, int level) override {
    if (out.size == 0) return;
    const int length = for_tile({level, row, column, false},
                                [&] { return tile_.encode(out.data, out.size, quality_); });
    made_.push_back({level, row, column, std::string(tile_.getEncodedData() + 4, length)});
  }

  RasterTileData* readTiles(const IntEnvelope& block, int level) override {
    if (level > getBaseLevel()) {
      RasterTileData* made = levelTiles(level);
      return std::any_of(made, made + 4, [](const auto& tile) { return tile.size; }) ? made
                                                                                     : nullptr;
    }
    bool has_any = false;
    for (int i = 0; i < 4; ++i) {
      RasterTileData& out = blockTiles()[i];
      out.size = 0;
      const int32_t row = block.miny + i / 2, column = block.minx + i % 2;
      const auto found = tiles_->find({row, column});
      if (found == tiles_->end()) continue;
      out.size = for_tile({level, row, column, true}, [&] {
        return tile_.decode(const_cast<char*>(found->second.data()),
                            static_cast<int>(found->second.size()), out.data);
      });
      has_any = true;
    }
    return has_any ? blockTiles() : nullptr;
  }

  RasterTile tile_;
  const int quality_;
  const Tiles* tiles_ = nullptr;
  std::vector<Made> made_;
};

// The band as pyramids see it: their tiles begin at 0, 0. A grid with an origin right of or below
// the band has numbers below that; there the copy's origin lies as far away as all levels can be
// halved.
struct Grid {
  explicit Grid(const GxRasterBand& stored, GxRasterBand& copy) {
    static_cast<GX_RASBANDINFO&>(copy) = stored;
    forget_objects(copy);
    copy.compression_properties = stored.compression_properties
                                      ? new SerializedObject(*stored.compression_properties)
                                      : nullptr;
    top = highest_level(stored.band_flags);
    RasterBand view(&stored);
    const ENVELOPE all = *view.getBlockExtent();
    if (!(stored.band_flags & kOriginSet)) {
      first_column = static_cast<int32_t>(all.minx);
      first_row = static_cast<int32_t>(all.miny);
      return;
    }
    const int64_t step = int64_t{1} << std::min(top, 30);
    const auto shift = [step](int64_t least) {
      return least < 0 ? (-least + step - 1) / step * step : 0;
    };
    const int64_t columns = shift(all.minx), rows = shift(all.miny);
    double cell_x, cell_y;
    GxEnvelope(stored.envelope)
        .getCellSizeCenter(stored.band_width, stored.band_height, cell_x, cell_y);
    copy.block_origin_x -= static_cast<double>(columns * stored.tile_width) * cell_x;
    copy.block_origin_y += static_cast<double>(rows * stored.tile_height) * cell_y;
    shift_column = static_cast<int32_t>(columns);
    shift_row = static_cast<int32_t>(rows);
  }

  // Between the pyramid's numbers and those of the store.
  int32_t row(int32_t row, int32_t level) const {
    return row + (level == 0 ? first_row : 0) - (shift_row >> std::min(level, 31));
  }
  int32_t column(int32_t column, int32_t level) const {
    return column + (level == 0 ? first_column : 0) - (shift_column >> std::min(level, 31));
  }

  int32_t top = 0;
  int32_t first_row = 0, first_column = 0;  // of the band in its own grid
  int32_t shift_row = 0, shift_column = 0;
};

// For "band_id = ? AND level = ? AND row BETWEEN ? AND ? AND col BETWEEN ? AND ?".
void bind_part(Statement& statement, const GxRasterBand& band, const Grid& grid,
               const IntEnvelope& part, int32_t level) {
  statement.bind(1, int64_t{band.band_id}).bind(2, int64_t{level});
  statement.bind(3, int64_t{grid.row(part.miny, level)})
      .bind(4, int64_t{grid.row(part.maxy, level)})
      .bind(5, int64_t{grid.column(part.minx, level)})
      .bind(6, int64_t{grid.column(part.maxx, level)});
}

int32_t read_tiles(Session& s, const GxRasterBand& band, const Grid& grid, const IntEnvelope& part,
                   int32_t level, Tiles* tiles) {
  Statement row = s.database.prepare(
      "SELECT row, col, data FROM kob_raster_tiles WHERE band_id = ? AND level = ? AND row BETWEEN "
      "? AND ? AND col BETWEEN ? AND ?");
  if (!row.ok()) return s.dbms_error();
  bind_part(row, band, grid, part, level);
  const int32_t row_shift = grid.row(0, level), column_shift = grid.column(0, level);
  while (row.step()) {
    (*tiles)[{static_cast<int32_t>(row.number(0)) - row_shift,
              static_cast<int32_t>(row.number(1)) - column_shift}]
        .assign(row.bytes(2));
  }
  return row.is_done() ? GXE_SUCCESS : s.dbms_error();
}

// Works on pieces side by side. This thread reads each from the store and, in the same order,
// writes what others have made of it meanwhile.
template <class Piece, class Read, class Work, class Write>
int32_t work_through(size_t count, Read&& read, Work&& work, Write&& write) {
  struct Job {
    std::unique_ptr<Piece> piece;
    std::future<void> done;  // the first to go, and it waits for its thread
  };
  std::deque<Job> jobs;
  const auto finish_first = [&] {
    jobs.front().done.get();
    const int32_t status = write(*jobs.front().piece);
    jobs.pop_front();
    return status;
  };
  const size_t most = 2 * std::max(1u, std::thread::hardware_concurrency());
  for (size_t i = 0; i < count; ++i) {
    auto piece = std::make_unique<Piece>();
    if (int32_t status = read(i, *piece)) return status;
    // Without a policy the work is done by this thread when there are no others to be had.
    auto done = std::async([&work, &mine = *piece] { work(mine); });
    jobs.push_back({std::move(piece), std::move(done)});
    if (jobs.size() == most)
      if (int32_t status = finish_first()) return status;
  }
  while (!jobs.empty())
    if (int32_t status = finish_first()) return status;
  return GXE_SUCCESS;
}

class PyramidBuilder {
 public:
  PyramidBuilder(Session& s, const GxRasterBand& band)
      : s_(s), band_(band), grid_(band, seen_), store_(s) {}

  int32_t build(const IntEnvelope* changed) {
    const bool has_levels = grid_.top > 0 && band_.band_flags & kInterpolationBits;
    const IntEnvelope all(RasterBand(&seen_).getBlockExtentByLevel(0));
    const bool is_small = Pyramid::getMaxLevel(all) <= kSquareLevels;
    const bool is_whole = !changed || !has_levels || is_small;
    if (is_whole)
      if (int32_t status = forget_above(0)) return status;
    if (!has_levels) return GXE_SUCCESS;
    if (is_small) return build_from(0, all);

    const int32_t top = std::min(kSquareLevels, grid_.top);
    const IntEnvelope part = is_whole ? all : all.intersection(seen(*changed));
    if (int32_t status = build_squares(top, part, !is_whole)) return status;
    if (grid_.top == top) return GXE_SUCCESS;
    if (int32_t status = forget_above(top)) return status;
    IntEnvelope upper;
    return build_from(top, all.getByLevel(top, upper));
  }

 private:
  static constexpr int32_t kSquareLevels = 3;  // that one thread makes of eight by eight tiles

  struct Square {
    IntEnvelope place;
    Tiles tiles;
    std::vector<Made> made;
  };

  // Those in which there is a tile, or one of the levels that are made anew: a band may say that it
  // is far larger than its pixels.
  int32_t find_squares(int32_t top, const IntEnvelope& part, bool replaces,
                       std::set<Place>* squares) {
    for (int32_t level = 0; level <= (replaces ? top : 0); ++level) {
      IntEnvelope tiles;
      part.getByLevel(level, tiles);
      Statement square = s_.database.prepare(
          "SELECT DISTINCT (row - ?7) >> ?9, (col - ?8) >> ?9 FROM kob_raster_tiles WHERE band_id "
          "= ?1 AND level = ?2 AND row BETWEEN ?3 AND ?4 AND col BETWEEN ?5 AND ?6");
      if (!square.ok()) return s_.dbms_error();
      bind_part(square, band_, grid_, tiles, level);
      square.bind(7, int64_t{grid_.row(0, level)}).bind(8, int64_t{grid_.column(0, level)});
      square.bind(9, int64_t{top - level});
      while (square.step())
        squares->emplace(static_cast<int32_t>(square.number(0)),
                         static_cast<int32_t>(square.number(1)));
      if (!square.is_done()) return s_.dbms_error();
    }
    return GXE_SUCCESS;
  }

  int32_t build_squares(int32_t top, const IntEnvelope& part, bool replaces) {
    if (part.isEmpty()) return GXE_SUCCESS;
    std::set<Place> found;
    if (int32_t status = find_squares(top, part, replaces, &found)) return status;
    const std::vector<Place> squares(found.begin(), found.end());
    return work_through<Square>(
        squares.size(),
        [&](size_t i, Square& square) {
          const auto [row, column] = squares[i];
          const int32_t x = column << top, y = row << top;
          square.place = {x, y, x + (1 << top) - 1, y + (1 << top) - 1};
          return read_tiles(s_, band_, grid_, square.place, 0, &square.tiles);
        },
        [&](Square& square) {
          if (!square.tiles.empty())
            square.made = Levels(seen_).build_square(square.place, top, square.tiles);
        },
        [&](Square& square) {
          const int32_t status = replaces ? forget(square.place, top) : GXE_SUCCESS;
          return status ? status : write(square.made);
        });
  }

  int32_t build_from(int32_t level, const IntEnvelope& part) {
    Tiles tiles;
    const int32_t status = read_tiles(s_, band_, grid_, part, level, &tiles);
    return status ? status : write(Levels(seen_).build_from(level, tiles));
  }

  int32_t write(const std::vector<Made>& made) {
    for (const Made& tile : made) {
      if (tile.level == 1 && band_.band_flags & kLacksLevel1)
        continue;  // the band goes without that level
      const TileKey key{band_.band_id, tile.level, grid_.row(tile.row, tile.level),
                        grid_.column(tile.column, tile.level)};
      if (int32_t status = store_.put(key, band_.tile_width * band_.tile_height, tile.data))
        return status;
    }
    return GXE_SUCCESS;
  }

  int32_t forget_above(int32_t level) {
    Statement old =
        s_.database.prepare("DELETE FROM kob_raster_tiles WHERE band_id = ? AND level > ?");
    return old.ok() && old.bind(1, int64_t{band_.band_id}).bind(2, int64_t{level}).run()
               ? GXE_SUCCESS
               : s_.dbms_error();
  }
  // The levels up to `top` over a square.
  int32_t forget(const IntEnvelope& square, int32_t top) {
    for (int32_t level = 1; level <= top; ++level) {
      IntEnvelope part;
      square.getByLevel(level, part);
      Statement old = s_.database.prepare(
          "DELETE FROM kob_raster_tiles WHERE band_id = ? AND level = ? AND row BETWEEN ? AND ? "
          "AND col BETWEEN ? AND ?");
      if (!old.ok()) return s_.dbms_error();
      bind_part(old, band_, grid_, part, level);
      if (!old.run()) return s_.dbms_error();
    }
    return GXE_SUCCESS;
  }

  IntEnvelope seen(const IntEnvelope& stored) const {
    const int32_t x = grid_.column(0, 0), y = grid_.row(0, 0);
    return {stored.minx - x, stored.miny - y, stored.maxx - x, stored.maxy - y};
  }

  Session& s_;
  const GxRasterBand& band_;
  GxRasterBand seen_;
  const Grid grid_;
  TileStore store_;
};

}  // namespace

int32_t build_pyramid(Session& s, const GxRasterBand& band, const IntEnvelope* changed) {
  return PyramidBuilder(s, band).build(changed);
}

// --- Statistics ---------------------------------------------------------------------------------

namespace {

constexpr int32_t kByteBins = 256;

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

// A bin for each value where there are few of them, else as many of the same width.
int32_t choose_bins(const GxStatistics& wanted, bool is_byte, int32_t samples, int32_t* bins) {
  const int32_t asked = wanted.getBinType();
  const bool chooses = asked == GxStatistics::BinFunction_AUTO || asked == 0 || samples > 1;
  const int32_t function = !chooses  ? asked
                           : is_byte ? GxStatistics::BinFunction_DIRECT
                                     : GxStatistics::BinFunction_LINEAR;
  *bins = chooses || function == GxStatistics::BinFunction_DIRECT ? kByteBins : wanted.getNumBins();
  return function;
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
  const PixelWord word(band.band_types);
  const bool is_byte = word.bits_per_sample() <= 8;
  const int32_t samples = shares_tiles(band) ? kMostSamples : 1;
  std::vector<GxStatistics> result(samples);
  std::vector<std::vector<double>> by_value(samples, std::vector<double>(kByteBins));
  for (GxStatistics& sample : result) sample.setIgnoreValues(&wanted);
  bool has_pixels = false;
  const int32_t status = count_tiles(
      s, band,
      [&](RasterTile& tile, Row& piece) {
        auto& [first, second, third] = piece.statistics;
        auto& counts = piece.histograms;
        for (int i = 0; i < samples; ++i) {
          if (!counts[i].empty()) break;
          counts[i].resize(kByteBins);
          piece.statistics[i].setIgnoreValues(&wanted);
        }
        if (samples == 1) return tile.calculateStats(first, is_byte ? counts[0].data() : nullptr);
        tile.calculateStats(first, second, third, counts[0].data(), counts[1].data(),
                            counts[2].data());
      },
      [&](Row& piece) {
        has_pixels = true;
        for (int i = 0; i < samples; ++i) {
          result[i].add(piece.statistics[i]);
          add_histogram(by_value[i], piece.histograms[i]);
        }
      });
  found->clear();
  if (status || !has_pixels) return status;
  for (int i = 0; i < samples; ++i) {
    int32_t bins = 0;
    const int32_t function = choose_bins(wanted, is_byte, samples, &bins);
    result[i].setBins(function, bins);
    if (function == GxStatistics::BinFunction_EXPLICIT) result[i].setBinTable(wanted.getBinTable());
    if (function == GxStatistics::BinFunction_DIRECT) {
      result[i].setHistogram(by_value[i].data());
    } else if (int32_t failed = fill_bins(s, band, result[i])) {
      return failed;
    }
  }
  *found = std::move(result);
  return GXE_SUCCESS;
}

}  // namespace kob::store
