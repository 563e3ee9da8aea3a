/*
 * Turns envelopes on the ground into columns and rows of tiles, and frees or forgets the objects
 * of a band. An envelope comes with the centres of its outer cells, is widened to their corners,
 * and is then divided by the sizes of cells and tiles. The view keeps the tiles of the whole band
 * and those of the last envelope; the first column and row are found along with the former, so the
 * questions by level ask for it first. A change to the band's record does not renew kept tiles:
 * setHandle() does.
 */
#include "base/raster/band.h"

#include <algorithm>
#include <cmath>

#include "base/raster/colormap.h"
#include "base/raster/misc.h"
#include "base/raster/statistics.h"
#include "base/raster/transforms.h"

// --- The record ---------------------------------------------------------------------------------

void kob::raster::release_objects(GX_RASBANDINFO& band) {
  delete band.statistics;
  delete band.colormap;
  delete band.transforms;
  delete band.mvl_metadata;
  delete band.geodata_transform;
  delete band.function_raster;
  delete band.key_properties;
  delete band.compression_properties;
  // With the pointers null a second release does nothing, as when the destructor follows an
  // explicit release().
  forget_objects(band);
}

void kob::raster::forget_objects(GX_RASBANDINFO& band) {
  band.statistics = nullptr;
  band.colormap = nullptr;
  band.transforms = nullptr;
  band.mvl_metadata = band.geodata_transform = band.function_raster = nullptr;
  band.key_properties = band.compression_properties = nullptr;
}

// --- The grid -----------------------------------------------------------------------------------

namespace {

constexpr int64_t kFar = int64_t{1} << 52;  // beyond it a double has no halves

// Halves go away from zero. What is too far away, or no number, stays within reach.
int64_t rounded(double x) {
  // The test for NaN must come first, since clamping lets it through and its conversion to an
  // integer is undefined. Clamping before the conversion keeps 1e300 or an infinity within 64
  // bits.
  return std::isnan(x) ? 0 : static_cast<int64_t>(std::round(std::clamp<double>(x, -kFar, kFar)));
}
int32_t rounded_down(double x) {
  // The limit is one less than the greatest value because gridCorner() may still add one. NaN
  // fails the comparison and gives 0.
  return x >= 0 ? static_cast<int32_t>(std::min<double>(x, INT32_MAX - 1)) : 0;
}

int64_t floor_divided(int64_t index, int64_t size) {
  // Division cuts towards zero, so a negative index is first moved down by size - 1: for tiles of
  // 4, index -2 becomes -5 / 4 = -1, and -5 becomes -8 / 4 = -2. The size must be positive.
  return (index >= 0 ? index : index - size + 1) / size;
}

// Does a distance from the origin end on a line of the grid?
bool is_on_grid(double distance, double cell) {
  // A distance of 35 with cells of 10 is compared with 30 and is off the grid; 30 is compared with
  // 30 and is on it.
  return RasterMisc::compare(distance, std::trunc(distance / cell) * cell) <= 0;
}

ENVELOPE by_level(const ENVELOPE& tiles, int64_t column, int64_t row, int32_t level) {
  // Shifting 64 bits by a negative number or by 64 and more is undefined. Each level halves the
  // indexes: columns 0 to 6 are 0 to 3 at level 1.
  level = std::clamp(level, 0, 63);
  return {(tiles.minx - column) >> level, (tiles.miny - row) >> level,
          (tiles.maxx - column) >> level, (tiles.maxy - row) >> level};
}

// The members start as 1, 1, 0, 0, a minimum above its maximum, which stands for "not asked yet".
bool is_known(const ENVELOPE& tiles) {
  return tiles.maxx >= tiles.minx && tiles.maxy >= tiles.miny;
}

}  // namespace

void RasterBand::GetBlockExtent(const GxEnvelope* corner, double origin_x, double origin_y,
                                double cell_x, double cell_y, int32_t tile_width,
                                int32_t tile_height, int64_t& min_column, int64_t& min_row,
                                int64_t& max_column, int64_t& max_row) {
  min_column = min_row = max_column = max_row = 0;
  if (tile_width == 0 || tile_height == 0) return;
  const auto column = [&](double x) {
    return cell_x == 0 ? 0 : floor_divided(rounded((x - origin_x) / cell_x), tile_width);
  };
  const auto row = [&](double y) {
    return cell_y == 0 ? 0 : floor_divided(rounded((origin_y - y) / cell_y), tile_height);
  };
  // Half a cell inwards leads from the corners back to the centres of the outer cells. With cells
  // of 1, tiles of 4 and origin 0, corners at -0.5 and 3.5 give cells 0 and 3, both in tile 0;
  // without the step 3.5 would round to 4 and add tile 1.
  min_column = column(corner->minx + cell_x / 2);
  // Rows count downwards while y grows upwards, so the first row comes from the greatest y.
  min_row = row(corner->maxy - cell_y / 2);
  max_column = column(corner->maxx - cell_x / 2);
  max_row = row(corner->miny + cell_y / 2);
}

void RasterBand::GetBlockOffsetXY(double dx, double dy, int32_t tile_width, int32_t tile_height,
                                  double cell_x, double cell_y, int64_t* column, int64_t* row,
                                  int64_t& tile_column, int64_t& tile_row) {
  if ((cell_x == 0 && cell_y == 0) || tile_width == 0 || tile_height == 0) return;
  const int64_t x = cell_x == 0 ? 0 : rounded(dx / cell_x),
                y = cell_y == 0 ? 0 : rounded(dy / cell_y);
  tile_column = floor_divided(x, tile_width);
  tile_row = floor_divided(y, tile_height);
  // The cell is optional: if either pointer is null, only the tile is set.
  if (!column || !row) return;
  *column = x;
  *row = y;
}

void RasterBand::GetTileOrigin(const GxRasterBand* band, double* x, double* y) {
  const GxEnvelope extent(band->envelope);
  double cell_x, cell_y, right, bottom;
  extent.getCellSizeCenter(band->band_width, band->band_height, cell_x, cell_y);
  extent.getByCenter(band->band_width, band->band_height, *x, bottom, right, *y);
  // A single column or row has cells without a size, and lies where it lies.
  const auto way_into_tile = [](double distance, double cell, int32_t tile) {
    if (cell == 0 || tile == 0) return 0.0;
    // Rounding the quotient down makes the rest 0 to tile - 1, also left of the origin. A band at
    // 100 with its origin at 50, cells of 10 and tiles of 16 has index 5 in tile 0, so it goes
    // back 5 * 10 to 50.
    const int64_t index = rounded(distance / cell);
    return static_cast<double>(index - floor_divided(index, tile) * tile) * cell;
  };
  *x -= way_into_tile(*x - band->block_origin_x, cell_x, band->tile_width);
  *y += way_into_tile(band->block_origin_y - *y, cell_y, band->tile_height);
}

// --- Tiles of the band --------------------------------------------------------------------------

GxEnvelope RasterBand::cornerExtent() const {
  GxEnvelope corner(extent());
  corner.toCellCorner(band->band_width, band->band_height);
  return corner;
}

// The corners of an envelope that has as many cells of the band's size as fit between its centres.
// A single column or row that is off the grid is only the space between two centres.
GxEnvelope RasterBand::gridCorner(const GxEnvelope& envelope) const {
  double cell_x, cell_y;
  extent().getCellSizeCenter(band->band_width, band->band_height, cell_x, cell_y);
  // This counts the gaps between centres, to the nearest whole one: from 260 to 410 with cells of
  // 10 it is 15.
  int32_t columns = rounded_down((envelope.maxx - envelope.minx) / cell_x + 0.5);
  int32_t rows = rounded_down((envelope.maxy - envelope.miny) / cell_y + 0.5);
  // There is one cell more than there are gaps, 16 for those 15. With fewer than two gaps the cell
  // is added only if the envelope starts on the grid.
  if (columns >= 2 || is_on_grid(std::abs(envelope.minx - band->block_origin_x), cell_x)) ++columns;
  if (rows >= 2 || is_on_grid(std::abs(envelope.maxy - band->block_origin_y), cell_y)) ++rows;
  GxEnvelope corner(envelope);
  corner.toCellCorner(columns, rows);
  return corner;
}

ENVELOPE RasterBand::tilesOf(const GxEnvelope& corner) const {
  double cell_x, cell_y;
  // The size of cells is the band's even if the corners belong to another envelope, so that all
  // tiles are of one grid.
  extent().getCellSizeCenter(band->band_width, band->band_height, cell_x, cell_y);
  ENVELOPE tiles;
  GetBlockExtent(&corner, band->block_origin_x, band->block_origin_y, cell_x, cell_y,
                 band->tile_width, band->tile_height, tiles.minx, tiles.miny, tiles.maxx,
                 tiles.maxy);
  return tiles;
}

const ENVELOPE* RasterBand::getBlockExtent() {
  if (is_known(all)) return &all;
  // These zeros remain for a band without an extent and for one whose origin is set; levels are
  // then counted from the origin.
  first_column = first_row = 0;
  if (extent().isEmpty()) {
    const auto last_tile = [](int32_t cells, int32_t size) {
      // The index of the last cell decides: 1000 cells in tiles of 128 end in tile 999 / 128 = 7.
      return size == 0 ? 0 : int64_t{cells - 1} / size;
    };
    all = {0, 0, last_tile(band->band_width, band->tile_width),
           last_tile(band->band_height, band->tile_height)};
    return &all;
  }
  all = tilesOf(cornerExtent());
  if (!(band->band_flags & kob::raster::kOriginSet)) {
    first_column = all.minx;
    first_row = all.miny;
  }
  return &all;
}

const ENVELOPE* RasterBand::getBlockExtent(const GxEnvelope& envelope, bool force) {
  // The answer is a member of the view, so a caller that keeps the pointer sees it change with the
  // next forced question.
  if (force || !is_known(last)) last = tilesOf(gridCorner(envelope));
  return &last;
}

const ENVELOPE* RasterBand::getBlockExtentByLevel(int32_t level) {
  // Called for its effect: it fills the tiles and the first column and row used below.
  getBlockExtent();
  all_by_level = by_level(all, first_column, first_row, level);
  return &all_by_level;
}

const ENVELOPE* RasterBand::getBlockExtentByLevel(const GxEnvelope& envelope, int32_t level) {
  getBlockExtent();
  // Forced, as the kept tiles may belong to another envelope.
  getBlockExtent(envelope, true);
  // The smaller first tile becomes 0, so an envelope that begins before the band gets no negative
  // index. If the band begins at column 3 and the envelope at 4, the envelope's first column is 1.
  int64_t column = std::min(all.minx, last.minx), row = std::min(all.miny, last.miny);
  // A set origin stays the point to count from, unless the envelope begins beyond it.
  if (band->band_flags & kob::raster::kOriginSet && !isOriginMoved(envelope)) column = row = 0;
  last_by_level = by_level(last, column, row, level);
  return &last_by_level;
}

// --- Envelopes ----------------------------------------------------------------------------------

bool RasterBand::contains(const GxEnvelope& envelope) const {
  return extent().contains(envelope);
}
bool RasterBand::equals(const GxEnvelope& envelope) const {
  return extent().equals(envelope);
}
GxEnvelope RasterBand::intersects(const GxEnvelope& envelope) const {
  GxEnvelope result;
  extent().intersects(result, envelope);
  return result;
}
GxEnvelope RasterBand::unions(const GxEnvelope& envelope) const {
  return unionsCorner(gridCorner(envelope));
}
GxEnvelope RasterBand::unionsCorner(const GxEnvelope& corner) const {
  GxEnvelope result;
  cornerExtent().unions(result, corner);
  return result;
}

bool RasterBand::isOriginMoved(const GxEnvelope& envelope) const {
  return isOriginMovedCorner(gridCorner(envelope));
}
bool RasterBand::isOriginMovedCorner(const GxEnvelope& corner) const {
  double cell_x, cell_y;
  extent().getCellSizeCenter(band->band_width, band->band_height, cell_x, cell_y);
  // Half a cell in from the corner is the centre of the first cell, which is what the origin is as
  // well. The tolerance of compare() keeps a rounding error from counting as a move.
  return RasterMisc::compare(corner.minx + cell_x / 2, band->block_origin_x) < 0 ||
         RasterMisc::compare(corner.maxy - cell_y / 2, band->block_origin_y) > 0;
}
