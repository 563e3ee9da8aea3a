// The levels of a pyramid, which are made of stored tiles.
#include <algorithm>
#include <map>
#include <set>

#include "base/raster/pyramid.h"
#include "client/raster/band_info.h"
#include "server/store/rasters/tile_work.h"

namespace kob::store {

using namespace raster;

namespace {

using Place = std::pair<int32_t, int32_t>;  // row and column
using Tiles = std::map<Place, std::string>;

// A tile that Levels made, still in the pyramid's numbers. PyramidBuilder::write turns them into
// those of the store.
struct Made {
  int32_t level, row, column;
  std::string data;
};

// The levels over tiles that are given, in memory. For one thread.
class Levels : public Pyramid {
 public:
  explicit Levels(const GxRasterBand& band)
      : Pyramid(&band), tile_{RasterBand(&band)}, quality_(compression_quality(band)) {}

  // Builds the levels up to `top` over one square of tiles of level 0. The pyramid calls back into
  // checkBlock, readTiles and writeTile, which gather the result in made_. Only a pointer to
  // `tiles` is kept, so they must outlive the call.
  std::vector<Made> build_square(const IntEnvelope& square, int top, const Tiles& tiles) {
    tiles_ = &tiles;
    // The last result was moved out, which leaves a vector with unspecified contents.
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
    // The map is ordered by row, then column, so each lookup can leap over a gap. With a block of
    // rows and columns 0 to 7 and tiles at (0, 100) and (3, 5), the first lookup finds (0, 100),
    // right of the block; the next starts at (1, 0), finds (3, 5) and succeeds.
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
    // As in merge, the first four bytes of the encoded buffer aren't stored, and the length
    // doesn't count them.
    made_.push_back({level, row, column, std::string(tile_.getEncodedData() + 4, length)});
  }

  RasterTileData* readTiles(const IntEnvelope& block, int level) override {
    // Tiles above the base level were made just before and are still in memory; only those of the
    // base come from the map.
    if (level > getBaseLevel()) {
      RasterTileData* made = levelTiles(level);
      return std::any_of(made, made + 4, [](const auto& tile) { return tile.size; }) ? made
                                                                                     : nullptr;
    }
    bool has_any = false;
    for (int i = 0; i < 4; ++i) {
      RasterTileData& out = blockTiles()[i];
      // The four buffers are used for block after block. Without this a missing tile would show
      // the pixels of an earlier block.
      out.size = 0;
      // The four tiles go by rows: 0 and 1 are the upper pair, 2 and 3 the lower one.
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
    // The copy gets an object of its own, so that the two bands don't share one pointer.
    copy.compression_properties = stored.compression_properties
                                      ? new SerializedObject(*stored.compression_properties)
                                      : nullptr;
    top = highest_level(stored.band_flags);
    RasterBand view(&stored);
    const ENVELOPE all = *view.getBlockExtent();
    // Without an origin only level 0 has an offset, the band's first tile; higher levels begin at
    // 0 in the store, too.
    if (!(stored.band_flags & kOriginSet)) {
      first_column = static_cast<int32_t>(all.minx);
      first_row = static_cast<int32_t>(all.miny);
      return;
    }
    // A shift is a multiple of 2 to the power of top, so that halving it once a level leaves no
    // remainder. With top 3 and a least column of -5 it is (5 + 7) / 8 * 8 = 8, and column -5 is
    // seen as 3. On level 1 that is column 1, stored as 1 - 4 = -3, which is -5 halved and rounded
    // down. A least number of 0 or more needs no shift.
    const int64_t step = int64_t{1} << std::min(top, 30);
    const auto shift = [step](int64_t least) {
      return least < 0 ? (-least + step - 1) / step * step : 0;
    };
    const int64_t columns = shift(all.minx), rows = shift(all.miny);
    double cell_x, cell_y;
    GxEnvelope(stored.envelope)
        .getCellSizeCenter(stored.band_width, stored.band_height, cell_x, cell_y);
    // Columns grow to the right and rows downwards, so the origin moves to a smaller x and a
    // larger y.
    copy.block_origin_x -= static_cast<double>(columns * stored.tile_width) * cell_x;
    copy.block_origin_y += static_cast<double>(rows * stored.tile_height) * cell_y;
    shift_column = static_cast<int32_t>(columns);
    shift_row = static_cast<int32_t>(rows);
  }

  // Between the pyramid's numbers and those of the store.
  int32_t row(int32_t row, int32_t level) const {
    // One of the two offsets is always 0, as the constructor sets either first_row or shift_row.
    // The cap at 31 is there because shifting an int32_t by 32 or more is undefined.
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
  // `part` is in the pyramid's numbers. The offset is the same for a whole level, so the bounds
  // keep their order.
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
  // What row() and column() add on this level; taking it off again gives the pyramid's numbers, by
  // which Levels looks tiles up.
  const int32_t row_shift = grid.row(0, level), column_shift = grid.column(0, level);
  while (row.step()) {
    (*tiles)[{static_cast<int32_t>(row.number(0)) - row_shift,
              static_cast<int32_t>(row.number(1)) - column_shift}]
        .assign(row.bytes(2));
  }
  // step() is false at the end and on a failure alike; is_done() tells them apart.
  return row.is_done() ? GXE_SUCCESS : s.dbms_error();
}

// Makes a pyramid in two stages: squares of tiles up to level kSquareLevels, each on its own, then
// the rest in one go from the tiles stored on that level. Reading, forgetting and writing go
// through the grid, so that Levels meets only the pyramid's numbers.
class PyramidBuilder {
 public:
  PyramidBuilder(Session& s, const GxRasterBand& band)
      : s_(s), band_(band), grid_(band, seen_), store_(s) {}

  int32_t build(const IntEnvelope* changed) {
    const bool has_levels = grid_.top > 0 && band_.band_flags & kInterpolationBits;
    const IntEnvelope all(RasterBand(&seen_).getBlockExtentByLevel(0));
    const bool is_small = Pyramid::getMaxLevel(all) <= kSquareLevels;
    const bool is_whole = !changed || !has_levels || is_small;
    // Made anew as a whole, the old levels go first. This also clears a band that no longer has
    // levels.
    if (is_whole)
      if (int32_t status = forget_above(0)) return status;
    if (!has_levels) return GXE_SUCCESS;
    if (is_small) return build_from(0, all);

    const int32_t top = std::min(kSquareLevels, grid_.top);
    const IntEnvelope part = is_whole ? all : all.intersection(seen(*changed));
    if (int32_t status = build_squares(top, part, !is_whole)) return status;
    if (grid_.top == top) return GXE_SUCCESS;
    // For a part, the levels above the squares are still the old ones. They are made anew in full,
    // from all tiles of level `top`, changed or not.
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
    // When levels are replaced, the stored ones count as well: if the last tile of level 0 under a
    // square was removed, only its old upper levels still lead to it, and they have to go.
    for (int32_t level = 0; level <= (replaces ? top : 0); ++level) {
      IntEnvelope tiles;
      part.getByLevel(level, tiles);
      Statement square = s_.database.prepare(
          "SELECT DISTINCT (row - ?7) >> ?9, (col - ?8) >> ?9 FROM kob_raster_tiles WHERE band_id "
          "= ?1 AND level = ?2 AND row BETWEEN ?3 AND ?4 AND col BETWEEN ?5 AND ?6");
      if (!square.ok()) return s_.dbms_error();
      bind_part(square, band_, grid_, tiles, level);
      square.bind(7, int64_t{grid_.row(0, level)}).bind(8, int64_t{grid_.column(0, level)});
      // A tile of a higher level has already been halved that often. With top 3, row 10 on level 0
      // and row 5 on level 1 both give square row 1.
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
    // The first and last steps use the session's database; the middle one works only on its own
    // square and on seen_, which nobody changes by then.
    return work_through<Square>(
        squares.size(),
        [&](size_t i, Square& square) {
          const auto [row, column] = squares[i];
          // With top 3, the square in row 1, column 2 covers rows 8 to 15 and columns 16 to 23. It
          // is read whole even if only one tile in it changed, since the upper tiles need their
          // neighbours.
          const int32_t x = column << top, y = row << top;
          square.place = {x, y, x + (1 << top) - 1, y + (1 << top) - 1};
          return read_tiles(s_, band_, grid_, square.place, 0, &square.tiles);
        },
        [&](Square& square) {
          if (!square.tiles.empty())
            square.made = Levels(seen_).build_square(square.place, top, square.tiles);
        },
        [&](Square& square) {
          // This comes before the write, or it would delete the new tiles. It also runs for a
          // square without tiles, which then has no levels left.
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
      // Left out only here, after level 2 was made from it in memory.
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
    // Level 0 holds the pixels themselves and stays.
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

  // Turns tiles of the band's grid into the pyramid's numbers, the reverse of row() and column()
  // on level 0. If the band begins at column 4 and has no origin, stored column 6 is seen as 2.
  IntEnvelope seen(const IntEnvelope& stored) const {
    const int32_t x = grid_.column(0, 0), y = grid_.row(0, 0);
    return {stored.minx - x, stored.miny - y, stored.maxx - x, stored.maxy - y};
  }

  Session& s_;
  const GxRasterBand& band_;
  // Must stand before grid_, whose constructor fills it in: members are made in the order of their
  // declaration.
  GxRasterBand seen_;
  const Grid grid_;
  TileStore store_;
};

}  // namespace

// Nothing is caught here, so a caller needs with_rasters around it to turn what the raster classes
// throw into a status.
int32_t build_pyramid(Session& s, const GxRasterBand& band, const IntEnvelope* changed) {
  return PyramidBuilder(s, band).build(changed);
}

}  // namespace kob::store
