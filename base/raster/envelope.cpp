/*
 * Computes with rectangles of whole cells, whose ends belong to them, and with envelopes in map
 * units. The map envelopes carry no mark of whether they end at cell centres or corners, so the
 * caller has to know which and call the matching function. Converting between the two moves each
 * end by half a cell.
 */
#include "base/raster/envelope.h"

#include <algorithm>
#include <bit>

#include "base/raster/misc.h"

// --- Cells and tiles ----------------------------------------------------------------------------

IntEnvelope::IntEnvelope(const ENVELOPE& other)
    : minx(static_cast<int32_t>(other.minx)),
      miny(static_cast<int32_t>(other.miny)),
      maxx(static_cast<int32_t>(other.maxx)),
      maxy(static_cast<int32_t>(other.maxy)) {}

bool IntEnvelope::disjoint(const IntEnvelope& other) const {
  return minx > other.maxx || maxx < other.minx || miny > other.maxy || maxy < other.miny;
}

IntEnvelope IntEnvelope::intersection(const IntEnvelope& other) const {
  if (disjoint(other)) return {};
  // An empty rectangle may pass the test above, as {1, 1, 0, 0} does against {0, 0, 3, 3}, but
  // larger minima and smaller maxima keep it empty.
  return {std::max(minx, other.minx), std::max(miny, other.miny), std::min(maxx, other.maxx),
          std::min(maxy, other.maxy)};
}

IntEnvelope& IntEnvelope::getByLevel(int32_t level, IntEnvelope& result) const {
  // A shift by a negative number or by 32 would be undefined. Shifting rounds down below 0, too:
  // -3 at level 2 becomes -1.
  level = std::clamp(level, 0, 31);
  return result = {minx >> level, miny >> level, maxx >> level, maxy >> level};
}

IntEnvelope IntEnvelope::square() const {
  // In 64 bits, since the largest maximum plus 1 does not fit in 32. A maximum of 8 means 9 cells,
  // so 16 on a side and 15 as the last; maxima below 0 give an empty result.
  const int64_t cells = int64_t{std::max(maxx, maxy)} + 1;
  const int64_t side = cells > 0 ? static_cast<int64_t>(std::bit_ceil<uint64_t>(cells)) : cells;
  const auto last = static_cast<int32_t>(side - 1);
  return {0, 0, last, last};
}

// --- Map units ----------------------------------------------------------------------------------

// Sizes come from stores and may be any number.
void GxEnvelope::getCellSizeCenter(int32_t columns, int32_t rows, double& dx, double& dy) const {
  // Between the outer centres lies one cell less than there are columns: 5 to 9995 with 1,000
  // columns gives 9990 / 999 = 10. A single column gets the whole width and no division by 0.
  dx = (maxx - minx) / (std::max(columns, 2) - 1);
  dy = (maxy - miny) / (std::max(rows, 2) - 1);
}

void GxEnvelope::getCellSizeCorner(int32_t columns, int32_t rows, double& dx, double& dy) const {
  const bool has_cells = columns >= 1 && rows >= 1;
  dx = (maxx - minx) / (has_cells ? columns : 1);
  dy = (maxy - miny) / (has_cells ? rows : 1);
}

namespace {

// Moves both ends outwards, or with a negative way inwards.
void widen(double& low, double& high, double way) {
  low -= way;
  high += way;
}

}  // namespace

void GxEnvelope::toCellCenter(int32_t columns, int32_t rows) {
  if (columns < 1 || rows < 1 || isEmpty()) return;
  // A single column stays as wide as it is; moving both ends in by half would leave only its
  // middle.
  if (columns > 1) widen(minx, maxx, -(maxx - minx) / columns / 2);
  if (rows > 1) widen(miny, maxy, -(maxy - miny) / rows / 2);
}

void GxEnvelope::toCellCorner(int32_t columns, int32_t rows) {
  if (columns < 1 || rows < 1) return;
  if (isEmpty()) {
    *this = {0, 0, static_cast<double>(columns), static_cast<double>(rows)};
    return;
  }
  if (columns > 1) widen(minx, maxx, (maxx - minx) / (columns - 1) / 2);
  if (rows > 1) widen(miny, maxy, (maxy - miny) / (rows - 1) / 2);
}

void GxEnvelope::getByCenter(int32_t columns, int32_t rows) {
  double dx, dy;
  // Taken before the ends move. With several columns the widening and this half cell cancel out; a
  // single column from 10 to 20 is not widened, so it shrinks by 5 on each side to 15.
  getCellSizeCenter(columns, rows, dx, dy);
  toCellCorner(columns, rows);
  widen(minx, maxx, -dx / 2);
  widen(miny, maxy, -dy / 2);
}

void GxEnvelope::getByCenter(int32_t columns, int32_t rows, double& minx, double& miny,
                             double& maxx, double& maxy) const {
  // The parameters hide the members of the same names here, so the work is done on a copy.
  GxEnvelope copy(*this);
  copy.getByCenter(columns, rows);
  minx = copy.minx;
  miny = copy.miny;
  maxx = copy.maxx;
  maxy = copy.maxy;
}

bool GxEnvelope::contains(const GxEnvelope& other) const {
  return RasterMisc::compare(other.minx, minx) >= 0 && RasterMisc::compare(other.maxx, maxx) <= 0 &&
         RasterMisc::compare(other.miny, miny) >= 0 && RasterMisc::compare(other.maxy, maxy) <= 0;
}

bool GxEnvelope::equals(const GxEnvelope& other) const {
  return RasterMisc::compare(other.minx, minx) == 0 && RasterMisc::compare(other.maxx, maxx) == 0 &&
         RasterMisc::compare(other.miny, miny) == 0 && RasterMisc::compare(other.maxy, maxy) == 0;
}

void GxEnvelope::intersects(GxEnvelope& result, const GxEnvelope& other) {
  // The new ends are complete before anything is assigned, so `result` may be `other` itself.
  result = *this = {std::max(minx, other.minx), std::max(miny, other.miny),
                    std::min(maxx, other.maxx), std::min(maxy, other.maxy)};
}

void GxEnvelope::unions(GxEnvelope& result, const GxEnvelope& other) {
  result = *this = {std::min(minx, other.minx), std::min(miny, other.miny),
                    std::max(maxx, other.maxx), std::max(maxy, other.maxy)};
}
