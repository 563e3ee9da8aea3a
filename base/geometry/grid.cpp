/*
 * Divides the plane of a coordinate reference into squares, geohashes or hexagons, and finds,
 * names and draws their cells. Grid::make() checks type and level and picks the class; find() then
 * turns a place or box into a cell, from which code() and draw() go on. Grid::project() takes the
 * outline of a drawn cell to another map, first cutting off what has no place on earth. Rings are
 * open while they are cut and projected, and the first corner is repeated just before they are
 * built.
 */
#include <algorithm>

#include "base/geometry/cell_math.h"
#include "base/geometry/geometry.h"
#include "base/geometry/projected_ring.h"

namespace kob::shape {
namespace {

// Counter-clockwise.
std::vector<GX_POINT> corners_of(const Halving& x, const Halving& y) {
  return {{x.low, y.low}, {x.high, y.low}, {x.high, y.high}, {x.low, y.high}};
}

// Lets a unique_ptr hold the library's objects, so that they are freed on each way out, exceptions
// included.
struct FreeCell {
  void operator()(GX_COORDREF* coordref) const { TqCoordRefFree(coordref); }
  void operator()(GX_SHAPE* shape) const { TqShapeFree(shape); }
};

// On some maps the other side of the earth lies over this one.
int32_t build_area(const PlanePoints& points, GX_SHAPE* target) {
  const int32_t code = build(GX_AREA, points, target);
  // The code of the refusal tells build_repaired() which rule to mend; what that returns is then
  // the result.
  return code ? build_repaired(GX_AREA, points, code, target) : 0;
}

// Cells that lie on both sides of a map have more.
bool has_one_ring(const GX_SHAPE& outline) {
  const std::vector<Range> parts = parts_of(outline);
  return parts.size() == 1 && rings_of(outline, parts[0]).size() == 1;
}

// What lies outside as a whole stays.
void cut_across(const GX_ENVELOPE& box, Ring* ring) {
  Ring inner = *ring;
  cut(box, &inner);
  if (inner.size() >= 3) ring->swap(inner);
}

// Squares and hexagons go on where the earth has no places: behind its poles, and far from the area
// that a map is made for.
void cut_to_places(const KU_COORDSYS* from, const KU_COORDSYS* to, Ring* ring) {
  GX_ENVELOPE places;
  // A projected system is limited by the places its projection can show. When these are not known,
  // the ring stays as it is.
  if (!ku_geogcs_p(from)) {
    if (ku_projcs_places(from, &places, nullptr)) cut_across(places, ring);
    return;
  }
  // The factor gives radians for a unit, so a quarter of the circle is 90 where the unit is the
  // degree, and the cut below keeps -180 to 180 by -90 to 90.
  const double unit = ku_unit_factor(ku_geogcs_unit(from)), quarter = M_PI / 2 / unit;
  cut({-2 * quarter, -quarter, 2 * quarter, quarter}, ring);
  // Unlike cut_across(), the cut before this can leave nothing, and minmax() must not be given an
  // empty ring.
  if (ring->empty()) return;
  // Only cells that are wider reach around to where the other map ends. One of all longitudes goes
  // on to the poles.
  constexpr double kAlmostAll = 6;
  // The places of the other map are in radians, which is why they are divided by the unit. 6
  // radians are about 344 degrees: a map that goes round the whole earth has 2 pi and is not used
  // for cutting.
  const auto [left, right] = std::ranges::minmax(*ring, {}, &GX_POINT::x);
  if (right.x - left.x > quarter && ku_projcs_places(to, nullptr, &places) &&
      places.maxx - places.minx < kAlmostAll)
    cut_across({places.minx / unit, places.miny / unit, places.maxx / unit, places.maxy / unit},
               ring);
}

// Squares that come from halving one large square around 0, once for each level. It reaches
// equally far in x and y, so the same pieces serve both axes.
class Squares : public Grid {
 public:
  Squares(const GX_COORDREF& coordref, const TqGeoShapeInfo& info, int32_t level)
      : Grid(coordref),
        level_(level),
        pieces_(-info.topEdgeLength / 2, info.topEdgeLength / 2, level) {}

  bool find(const GX_ENVELOPE& box, Cell* cell) const override {
    *cell = {pieces_.holding(box.minx, box.maxx), pieces_.holding(box.miny, box.maxy)};
    // Each axis is settled by itself. If one of the two ranges does not fit into a single piece,
    // no cell holds the box.
    return cell->x != Pieces::kNone && cell->y != Pieces::kNone;
  }
  std::string code(const Cell& cell) const override { return square_code(cell, level_); }
  Cell around(const Cell& cell, int32_t levels) const override {
    // Each level adds one halving, which is the last bit of the number. Column 13 lies two levels
    // up in column 13 >> 2 = 3.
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

// Geohashes, whose cells are counted in degrees of longitude and latitude. A plane with such
// angles is merely scaled by degrees_. From a projected one, places are first taken to earth_ by
// find(), and corners are brought back from there by find_corners().
class Geohashes : public Grid {
 public:
  Geohashes(const GX_COORDREF& coordref, int32_t level)
      : Grid(coordref),
        level_(level),
        x_(-180, 180, halvings_of_x(level)),
        y_(-90, 90, halvings_of_y(level)) {
    is_projected_ = !has_degrees_of_geohash(coordref);
    // How many degrees one unit has: 1 for degrees, 0.9 for gradians. Without a coordinate system
    // it stays 1.
    if (coordref.coordsys && !is_projected_)
      degrees_ = ku_unit_factor(ku_geogcs_unit(coordref.coordsys)) / kDegree;
    if (!is_projected_) return;
    GX_COORDREF* made = nullptr;
    if (TqCoordRefCreate(&made)) throw std::bad_alloc();
    // The pointer takes the object over before the next call can fail, since the exception would
    // otherwise leave it behind. Grid::make() turns the exception into a code.
    earth_.reset(made);
    if (TqCoordRefSetCoordSys(made, wgs84())) throw std::bad_alloc();
  }

  bool find(const GX_ENVELOPE& box, Cell* cell) const override {
    GX_POINT least{box.minx, box.miny}, greatest{box.maxx, box.maxy};
    if (is_projected_) {
      // On a projected map a geohash can have curved edges, so corners would not tell whether a
      // box lies in it. Only a single point is accepted there, and it must have a place on the
      // earth.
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
    // A character of a geohash has five bits, shared in turn as 3 for x and 2 for y or the other
    // way round, so the two axes shift differently. From level 3 to 2 x loses 3 halvings and y 2;
    // from 2 to 1 x loses 2 and y 3.
    return {cell.x >> (halvings_of_x(level_) - halvings_of_x(level_ - levels)),
            cell.y >> (halvings_of_y(level_) - halvings_of_y(level_ - levels))};
  }

 private:
  int32_t find_corners(const Cell& cell, std::vector<GX_POINT>* corners) const override {
    *corners = corners_of(x_.at(cell.x), y_.at(cell.y));
    if (is_projected_) return project_ring(*earth_, coordref_, nullptr, corners);
    // The reverse of the scaling in find().
    for (GX_POINT& corner : *corners) corner = {corner.x / degrees_, corner.y / degrees_};
    return 0;
  }

  const int32_t level_;
  const Pieces x_, y_;
  bool is_projected_ = false;
  double degrees_ = 1;  // in a unit of the plane
  std::unique_ptr<GX_COORDREF, FreeCell> earth_;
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
    // A point has no further corners to ask for.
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
    // The middle of the triangle (x, y), (x + 1, y), (x, y + 1) is a third further on both ways.
    // At the slanting edge of the grid that triangle would lie outside, so the one on the other
    // side is taken. With 2 rows the centre (1, 1) gives 2/3 and 2/3, thus 1/3 and 1/3 after the
    // division, where a third more would give a sum of 4/3.
    const bool is_at_end = static_cast<double>(cell.x + cell.y) >= rows_;
    const double third = (is_at_end ? -1 : 1) / 3.0;
    return triangle_code((static_cast<double>(cell.x) + third) / rows_,
                         (static_cast<double>(cell.y) + third) / rows_, level_);
  }
  // Hexagons of one level do not make up those of the level above, so there is no larger cell
  // around one and around() gives back the cell itself.
  bool is_nested() const override { return false; }
  Cell around(const Cell& cell, int32_t) const override { return cell; }

 private:
  bool find_at(const GX_POINT& place, Cell* cell) const {
    double u = 0, v = 0;
    plane_.enter(place, &u, &v);
    // The grid is the triangle u >= 0, v >= 0, u + v < 1. Written as a negation the test refuses
    // values that are not numbers too, which must not reach the conversion to integers.
    if (!(u >= 0 && v >= 0 && u + v < 1)) return false;
    u *= rows_;
    v *= rows_;
    const auto i = static_cast<int64_t>(u), j = static_cast<int64_t>(v);
    // Each pair i, j names a rhombus of two triangles. When the fractions add up to 1 or more, the
    // place is in the one further from (i, j).
    const bool is_on_head = (u - static_cast<double>(i)) + (v - static_cast<double>(j)) >= 1;
    // Of the three corners of a triangle one is a centre.
    switch (((i - j) % 3 + 3) % 3) {
      // Centres are the corners whose numbers differ by a multiple of 3. Here (i, j) and (i + 1, j
      // + 1) both are, one for each triangle. In the other cases the centre lies on the diagonal
      // and belongs to both: u = 5.2 and v = 3.1 leave a rest of 2 and give (6, 3).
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
    // The six neighbours of the centre in their order around it, so that the ring does not cross
    // itself. None of them is a centre. At the rim of the grid some lie outside it, as (-1, 0)
    // does for the centre (0, 0).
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

int32_t Grid::make(const GX_COORDREF& coordref, int32_t bin_type, int32_t level,
                   std::unique_ptr<Grid>* grid) {
  const int32_t finest = bin_type == TQ_BIN_GEOHASH     ? kMostGeohash
                         : bin_type == TQ_BIN_ZIDARIROZ ? kMostSquares
                                                        : kMostTriangles;
  // The types are taken as consecutive numbers. An unknown one has been given the limit of the
  // triangles above, but is refused here whatever its level.
  if (bin_type < TQ_BIN_GEOHASH || bin_type > TQ_BIN_POINTY_GEOHEX || level < 1 || level > finest)
    return TQ_BAD_VALUE;
  TqGeoShapeInfo info{};
  // This is asked for geohashes too, although they don't use the result, so its failure is theirs
  // as well.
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
    // Corners may lie where the coordinate reference can't store them. What is left must still be
    // an area.
    cut(range_of(coordref_), &corners);
    if (corners.size() < 3) return TQ_OUT_OF_RANGE;
    corners.push_back(corners.front());
    return build_area({std::move(corners), {}, {}, {0}, {}}, target);
  });
}

int32_t Grid::project(const GX_SHAPE& outline, const GX_COORDREF& coordref,
                      const KU_GEOGTRAN* geogtran, GX_SHAPE* target) {
  if (int32_t code = check_source(&outline)) return code;
  if (int32_t code = check_target(target)) return code;
  // Is there a way at all?
  if (int32_t code = TqsProjectPoints(outline.coordref, &coordref, geogtran, 0, nullptr))
    return code;
  return guarded([&] {
    // The ring below is taken as one run of points. Outlines with several rings or parts, and
    // those without any, are changed as a whole instead.
    if (!has_one_ring(outline)) return TqShapeChangeCoordRef(&outline, &coordref, geogtran, target);
    GX_SHAPE* made = nullptr;
    if (int32_t code = TqShapeCreate(&coordref, &made)) return code;
    const std::unique_ptr<GX_SHAPE, FreeCell> projected(made);
    Ring ring;
    const Axis x = x_axis(*outline.coordref), y = y_axis(*outline.coordref);
    // The last point repeats the first and is left out.
    for (int32_t i = 0; i + 1 < outline.num_points; ++i)
      ring.push_back({x.to_plane(outline.points[i].x), y.to_plane(outline.points[i].y)});
    cut_to_places(outline.coordref->coordsys, coordref.coordsys, &ring);
    // A ring that can't be projected is no error: it is emptied, and the result is the shape as it
    // was created.
    if (ring.empty() || project_ring(*outline.coordref, coordref, geogtran, &ring)) ring.clear();
    cut(range_of(coordref), &ring);
    if (ring.size() >= 3) {
      ring.push_back(ring.front());
      const int32_t code = build_area({std::move(ring), {}, {}, {0}, {}}, made);
      // Points that still break a rule after the repair count as nothing to show. Other codes,
      // such as lack of memory, are handed on.
      if (code && !is_rule(code)) return code;
    }
    made->feature_id = outline.feature_id;
    // The target is written to in this last step, so the failures before it leave it as it was.
    return TqShapeDuplicate(made, target);
  });
}

}  // namespace kob::shape
