// The cells of one level of a grid, for those who sort many shapes into them: a cell is two whole
// numbers until somebody asks for its code or its outline. The codes are those of tq.h.
#ifndef KOB_BASE_GEOMETRY_CELLS_H_
#define KOB_BASE_GEOMETRY_CELLS_H_

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "base/geometry/tq.h"

namespace kob::shape {

struct Cell {
  int64_t x = 0, y = 0;
  bool operator==(const Cell&) const = default;
};

class GX_CLASS Grid {
 public:
  // Over the plane of a reference, which must outlive it. TQ_BAD_VALUE for a grid (TQ_BIN_...) or a
  // level that is not there.
  static int32_t make(const GX_COORDREF& coordref, int32_t bin_type, int32_t level,
                      std::unique_ptr<Grid>* grid);
  virtual ~Grid() = default;

  // The cell that holds a whole box, such as one in which a shape's centre is known to lie. False
  // when there is none: the box lies in several, or beyond the grid.
  virtual bool find(const GX_ENVELOPE& box, Cell* cell) const = 0;
  bool find(const GX_POINT& place, Cell* cell) const {
    return find(GX_ENVELOPE{place.x, place.y, place.x, place.y}, cell);
  }

  // Geohashes on a map that is no plate of degrees find single places only.
  virtual bool knows_boxes() const { return true; }

  virtual std::string code(const Cell& cell) const = 0;
  // As an area, as far as the reference reaches. A code when nothing of it can be stored: it is
  // smaller than a system unit, or has no place on the map.
  int32_t draw(const Cell& cell, GX_SHAPE* target) const;
  // The outline of a cell on another map. What has no place there is left out, perhaps all of it: a
  // web map ends before the poles.
  static int32_t project(const GX_SHAPE& outline, const GX_COORDREF& coordref,
                         const KU_GEOGTRAN* geogtran, GX_SHAPE* target);

  // Do the cells lie in those of the levels above? Hexagons don't.
  virtual bool is_nested() const { return true; }
  // The one around a cell, so many levels above.
  virtual Cell around(const Cell& cell, int32_t levels) const = 0;

 protected:
  explicit Grid(const GX_COORDREF& coordref) : coordref_(coordref) {}
  virtual int32_t find_corners(const Cell& cell, std::vector<GX_POINT>* corners) const = 0;
  const GX_COORDREF& coordref_;
};

}  // namespace kob::shape

#endif  // KOB_BASE_GEOMETRY_CELLS_H_
