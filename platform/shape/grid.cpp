#include <algorithm>

#include "platform/shape/cell_math.h"
#include "platform/shape/geometry.h"

namespace kob::shape {
namespace {

// What lies of a convex shape on one side of a line along an axis.
void cut(double GX_POINT::*axis, double limit, bool keeps_above, std::vector<GX_POINT>* corners) {
  const auto stays = [=](const GX_POINT& p) {
    return keeps_above ? p.*axis >= limit : p.*axis <= limit;
  };
  std::vector<GX_POINT> kept;
  for (size_t i = 0; i < corners->size(); ++i) {
    const GX_POINT &a = (*corners)[i], &b = (*corners)[(i + 1) % corners->size()];
    if (stays(a)) kept.push_back(a);
    if (stays(a) == stays(b)) continue;
    const double way = (limit - a.*axis) / (b.*axis - a.*axis);
    GX_POINT crossing{a.x + way * (b.x - a.x), a.y + way * (b.y - a.y)};
    crossing.*axis = limit;
    kept.push_back(crossing);
  }
  corners->swap(kept);
}

void cut(const GX_ENVELOPE& range, std::vector<GX_POINT>* corners) {
  const auto is_inside = [&](const GX_POINT& p) {
    return p.x >= range.minx && p.x <= range.maxx && p.y >= range.miny && p.y <= range.maxy;
  };
  if (std::ranges::all_of(*corners, is_inside)) return;
  cut(&GX_POINT::x, range.minx, true, corners);
  cut(&GX_POINT::x, range.maxx, false, corners);
  cut(&GX_POINT::y, range.miny, true, corners);
  cut(&GX_POINT::y, range.maxy, false, corners);
}

// Counter-clockwise.
std::vector<GX_POINT> corners_of(const Halving& x, const Halving& y) {
  return {{x.low, y.low}, {x.high, y.low}, {x.high, y.high}, {x.low, y.high}};
}

class Squares : public Grid {
 public:
  Squares(const GX_COORDREF& coordref, const TqGeoShapeInfo& info, int32_t level)
      : Grid(coordref),
        level_(level),
        pieces_(-info.top_edge_length / 2, info.top_edge_length / 2, level) {}

  bool find(const GX_ENVELOPE& box, Cell* cell) const override {
    *cell = {pieces_.holding(box.minx, box.maxx), pieces_.holding(box.miny, box.maxy)};
    return cell->x != Pieces::kNone && cell->y != Pieces::kNone;
  }
  std::string code(const Cell& cell) const override { return square_code(cell, level_); }
  Cell around(const Cell& cell, int32_t levels) const override {
    return {cell.x >> levels, cell.y >> levels};
  }

 private:
  int32_t find_corners(const Cell& cell, std::vector<GX_POINT>* corners) const override {
    *corners = corners_of(pieces_.at(cell.x), pieces_.at(cell.y));
    return 0;
  }

  const int32_t level_;
  const Pieces pieces_;
};

class Geohashes : public Grid {
 public:
  Geohashes(const GX_COORDREF& coordref, int32_t level)
      : Grid(coordref),
        level_(level),
        x_(-180, 180, halvings_of_x(level)),
        y_(-90, 90, halvings_of_y(level)) {
    const KU_COORDSYS* system = coordref.coordsys;
    is_projected_ = system && !ku_geogcs_eq(system, wgs84());
    if (system && !is_projected_) degrees_ = ku_unit_factor(ku_geogcs_unit(system)) / kDegree;
    if (!is_projected_) return;
    GX_COORDREF* made = nullptr;
    if (TqCoordRefCreate(&made)) throw std::bad_alloc();
    earth_.reset(made);
    if (TqCoordRefSetCoordSys(made, wgs84())) throw std::bad_alloc();
  }

  bool find(const GX_ENVELOPE& box, Cell* cell) const override {
    GX_POINT least{box.minx, box.miny}, greatest{box.maxx, box.maxy};
    if (is_projected_) {
      if (!(least == greatest) || TqsProjectPoints(&coordref_, earth_.get(), nullptr, 1, &least))
        return false;
      greatest = least;
    }
    *cell = {x_.holding(least.x * degrees_, greatest.x * degrees_),
             y_.holding(least.y * degrees_, greatest.y * degrees_)};
    return cell->x != Pieces::kNone && cell->y != Pieces::kNone;
  }
  bool knows_boxes() const override { return !is_projected_; }
  std::string code(const Cell& cell) const override { return geohash(cell, level_); }
  Cell around(const Cell& cell, int32_t levels) const override {
    return {cell.x >> (halvings_of_x(level_) - halvings_of_x(level_ - levels)),
            cell.y >> (halvings_of_y(level_) - halvings_of_y(level_ - levels))};
  }

 private:
  int32_t find_corners(const Cell& cell, std::vector<GX_POINT>* corners) const override {
    // A map whose poles are infinitely far away is drawn almost up to them.
    constexpr double kNearPole = 89.999999;
    *corners = corners_of(x_.at(cell.x), y_.at(cell.y));
    for (GX_POINT& corner : *corners) {
      if (is_projected_) corner.y = std::clamp(corner.y, -kNearPole, kNearPole);
      corner = {corner.x / degrees_, corner.y / degrees_};
    }
    return is_projected_ ? TqsProjectPoints(earth_.get(), &coordref_, nullptr, 4, corners->data())
                         : 0;
  }

  struct Free {
    void operator()(GX_COORDREF* coordref) const { TqCoordRefFree(coordref); }
  };
  const int32_t level_;
  const Pieces x_, y_;
  bool is_projected_ = false;
  double degrees_ = 1;  // in a unit of the plane
  std::unique_ptr<GX_COORDREF, Free> earth_;
};

// A hexagon by its centre, which is every third corner of the triangles: the numbers of its column
// and row along their edges.
class Hexagons : public Grid {
 public:
  Hexagons(const GX_COORDREF& coordref, const TqGeoShapeInfo& info, int32_t level,
           int32_t orientation)
      : Grid(coordref), level_(level), rows_(std::ldexp(1, level)), plane_(info, orientation) {}

  // They have no corner that points inwards: a box lies in one when its corners do.
  bool find(const GX_ENVELOPE& box, Cell* cell) const override {
    if (!find_at({box.minx, box.miny}, cell)) return false;
    if (box.minx == box.maxx && box.miny == box.maxy) return true;
    Cell other;
    for (const GX_POINT& corner :
         {GX_POINT{box.maxx, box.miny}, GX_POINT{box.maxx, box.maxy}, GX_POINT{box.minx, box.maxy}})
      if (!find_at(corner, &other) || other != *cell) return false;
    return true;
  }
  // That of a triangle whose first corner is the centre. One stands on its head where the grid
  // ends.
  std::string code(const Cell& cell) const override {
    const bool is_at_end = static_cast<double>(cell.x + cell.y) >= rows_;
    const double third = (is_at_end ? -1 : 1) / 3.0;
    return triangle_code((static_cast<double>(cell.x) + third) / rows_,
                         (static_cast<double>(cell.y) + third) / rows_, level_);
  }
  bool is_nested() const override { return false; }
  Cell around(const Cell& cell, int32_t) const override { return cell; }

 private:
  bool find_at(const GX_POINT& place, Cell* cell) const {
    double u = 0, v = 0;
    plane_.enter(place, &u, &v);
    if (!(u >= 0 && v >= 0 && u + v < 1)) return false;
    u *= rows_;
    v *= rows_;
    const auto i = static_cast<int64_t>(u), j = static_cast<int64_t>(v);
    const bool is_on_head = (u - static_cast<double>(i)) + (v - static_cast<double>(j)) >= 1;
    // Of the three corners of a triangle one is a centre.
    switch (((i - j) % 3 + 3) % 3) {
      case 0:
        *cell = {i + is_on_head, j + is_on_head};
        break;
      case 1:
        *cell = {i, j + 1};
        break;
      default:
        *cell = {i + 1, j};
    }
    return true;
  }
  int32_t find_corners(const Cell& cell, std::vector<GX_POINT>* corners) const override {
    constexpr int kAround[6][2] = {{1, 0}, {0, 1}, {-1, 1}, {-1, 0}, {0, -1}, {1, -1}};
    for (const auto& [u, v] : kAround)
      corners->push_back(plane_.leave(static_cast<double>(cell.x + u) / rows_,
                                      static_cast<double>(cell.y + v) / rows_));
    return 0;
  }

  const int32_t level_;
  const double rows_;  // of triangles
  const TrianglePlane plane_;
};

}  // namespace

Grid::Grid(const GX_COORDREF& coordref) : coordref_(coordref) {
  // A hair less than all of it: the greatest value must not be rounded to one beyond.
  constexpr double kHair = 1e-14;
  TqCoordRefGetXYEnvelope(&coordref, &range_);
  range_.maxx -= (range_.maxx - range_.minx) * kHair;
  range_.maxy -= (range_.maxy - range_.miny) * kHair;
}

int32_t Grid::make(const GX_COORDREF& coordref, int32_t bin_type, int32_t level,
                   std::unique_ptr<Grid>* grid) {
  const int32_t finest = bin_type == TQ_BIN_GEOHASH     ? kMostGeohash
                         : bin_type == TQ_BIN_ZIDARIROZ ? kMostSquares
                                                        : kMostTriangles;
  if (bin_type < TQ_BIN_GEOHASH || bin_type > TQ_BIN_POINTY_GEOHEX || level < 1 || level > finest)
    return TQ_BAD_VALUE;
  TqGeoShapeInfo info{};
  if (int32_t code = TqCoordRefCalcGeoShapeInfo(&coordref, &info)) return code;
  return guarded([&] {
    if (bin_type == TQ_BIN_GEOHASH)
      *grid = std::make_unique<Geohashes>(coordref, level);
    else if (bin_type == TQ_BIN_ZIDARIROZ)
      *grid = std::make_unique<Squares>(coordref, info, level);
    else
      *grid = std::make_unique<Hexagons>(coordref, info, level, bin_type == TQ_BIN_POINTY_GEOHEX);
    return 0;
  });
}

int32_t Grid::draw(const Cell& cell, GX_SHAPE* target) const {
  if (int32_t code = check_target(target)) return code;
  return guarded([&] {
    std::vector<GX_POINT> corners;
    if (int32_t code = find_corners(cell, &corners)) return code;
    cut(range_, &corners);
    if (corners.size() < 3) return TQ_OUT_OF_RANGE;
    corners.push_back(corners.front());
    return TqShapeGeneratePolygon(static_cast<int32_t>(corners.size()), 1, nullptr, corners.data(),
                                  nullptr, nullptr, target);
  });
}

}  // namespace kob::shape
