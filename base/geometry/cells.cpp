// Grids of cells that lie in each other, and their codes.
#include <algorithm>
#include <cmath>
#include <cstring>
#include <string>

#include "base/geometry/cell_math.h"
#include "base/geometry/earth.h"
#include "base/geometry/geometry.h"
#include "base/geometry/projected_ring.h"
#include "base/geometry/reason.h"

namespace kob::shape {

// Each step doubles the coordinates and names one of four halves-sized triangles: 1 at the first
// corner, 2 further along u, 3 further along v, 0 in the middle. It needs u and v of at least 0
// and a sum of at most 1. From 0.4, 0.4 the first step gives 0.8, 0.8 and the digit 0, leaving
// 0.2, 0.2, and the second gives 0.4, 0.4 and the digit 1: the code is 01.
std::string triangle_code(double u, double v, int32_t precision) {
  std::string code;
  for (int32_t i = 0; i < precision; ++i) {
    u *= 2;
    v *= 2;
    // The corners are tested before the sum, so a point on the edge between a corner triangle and
    // the middle one goes to the corner.
    if (u >= 1) {
      code += '2';
      u -= 1;
    } else if (v >= 1) {
      code += '3';
      v -= 1;
    } else if (u + v < 1) {
      code += '1';
    } else {
      code += '0';
      // The middle triangle stands on its head. Half a turn brings it upright, and since the sum
      // was at least 1 it is now at most 1, as the next step needs.
      u = 1 - u;
      v = 1 - v;
    }
  }
  return code;
}

namespace {

constexpr int16_t kDefaultPrecision = 20;

// Lets a unique_ptr free these C objects on every way out, each with its own function.
struct Free {
  void operator()(GX_SHAPE* shape) const { TqShapeFree(shape); }
  void operator()(GX_COORDREF* coordref) const { TqCoordRefFree(coordref); }
  void operator()(KU_COORDSYS* system) const { ku_coordsys_del(system); }
};

int32_t center_of(const GX_SHAPE* shape, GX_POINT* center) {
  GX_ENVELOPE box;
  if (int32_t code = check_source(shape)) return code;
  // A nil shape has no extent that a center could be taken from.
  if (TqShapeIsNil(shape)) return TQ_INVALID_SHAPE;
  if (int32_t code = TqShapeGetExtent(shape, 0, &box)) return code;
  *center = {(box.minx + box.maxx) / 2, (box.miny + box.maxy) / 2};
  return 0;
}

// Gives the cell as its center point when bit 1 of the mask is set, otherwise as a rectangle.
int32_t make_cell(const GX_ENVELOPE& cell, int32_t option_mask, GX_SHAPE* shape) {
  constexpr int32_t kAsPoint = 1;
  if (!(option_mask & kAsPoint)) return TqShapeGenerateRectangle(&cell, shape);
  const GX_POINT center{(cell.minx + cell.maxx) / 2, (cell.miny + cell.maxy) / 2};
  return TqShapeGeneratePoint(1, &center, nullptr, nullptr, shape);
}

// --- Geohash ---

int32_t geohash_cell(const char* code, int32_t precision, GX_ENVELOPE* cell) {
  if (precision < 1 || precision > kMostGeohash) return TQ_BAD_VALUE;
  // Reads no further than precision, so a longer code is cut off there. It also keeps a
  // terminating zero from strchr below, which would find it at the end of the digits.
  if (strnlen(code, precision) < static_cast<size_t>(precision)) return TQ_BAD_GEOHASH;
  Halving x{-180, 180}, y{-90, 90};
  bool east = true;
  for (int32_t i = 0; i < precision; ++i) {
    // Capitals are turned into small letters by setting one bit, and other characters stay as they
    // are. Letters that are not among the digits, such as a or i, are refused.
    const char* digit = std::strchr(kDigits, code[i] | (code[i] >= 'A' ? 0x20 : 0));
    if (!digit) return TQ_BAD_GEOHASH;
    // The highest bit comes first, and x and y take turns across digits as well, since each has an
    // odd number of bits. The digit s is 24, or 11000: x goes up, y up, x down, y down, x down,
    // which leaves 0 to 45 both ways.
    for (int bit = kBits - 1; bit >= 0; --bit, east = !east) {
      (east ? x : y).choose((digit - kDigits) >> bit & 1);
    }
  }
  *cell = {x.low, y.low, x.high, y.high};
  return 0;
}

// Degrees on WGS 84.
int32_t to_degrees(const GX_COORDREF& coordref, const KU_GEOGTRAN* geogtran, int32_t direction,
                   GX_POINT* point) {
  const KU_COORDSYS* system = coordref.coordsys;
  // Coordinates without a system are taken as degrees already. A geographic system without a
  // transformation needs no move either, only its unit changed below.
  if (system && (geogtran || !ku_geogcs_p(system))) {
    // Without a transformation a projected point goes to the geographic system below its own
    // projection, so that the datum stays the same. Otherwise the goal is WGS 84.
    const KU_COORDSYS* to =
        geogtran || !ku_projcs_geogcs(system) ? wgs84() : ku_projcs_geogcs(system);
    // A negative direction asks for it to be found from the two systems. If that gives a negative
    // one too, forward is used.
    if (geogtran && direction < 0) direction = ku_geogtran_direction(geogtran, system, to);
    if (direction < 0) direction = 1;
    if (int32_t answer = ku_transform(system, to, geogtran, direction, 1, point, nullptr))
      return refuse_move(answer);
    // The point now has the unit of the new system, which the next step must go by.
    system = to;
  }
  if (system) {
    // The factor is in radians, so this gives degrees per unit. For gradians it is 0.9, and 100 of
    // them become 90 degrees.
    const double degrees = ku_unit_factor(ku_geogcs_unit(system)) / kDegree;
    *point = {point->x * degrees, point->y * degrees};
  }
  // Written so that a latitude that is not a number fails as well. The limits themselves are
  // allowed.
  if (!(std::abs(point->y) <= 90)) return TQ_BAD_LATITUDE;
  return std::abs(point->x) <= 180 ? 0 : TQ_BAD_LONGITUDE;
}

// A shape of the cell in degrees, moved into the target's reference.
int32_t from_degrees(const GX_ENVELOPE& cell, int32_t option_mask, GX_SHAPE* target) {
  GX_COORDREF* made = nullptr;
  if (int32_t code = TqCoordRefCreate(&made)) return code;
  // Owned at once, so that each early return below frees it.
  const std::unique_ptr<GX_COORDREF, Free> degrees(made);
  constexpr double kFineUnits = 2147483647;
  // The grid starts at the lowest longitude and latitude, so no corner of a cell lies below its
  // origin.
  if (int32_t code = TqCoordRefSetXY(made, -180, -90, kFineUnits)) return code;
  // A target without a system gets a cell without one, so that both sides of the final change
  // agree in having none.
  if (target->coordref->coordsys) {
    if (int32_t code = TqCoordRefSetCoordSys(made, wgs84())) return code;
  }
  GX_SHAPE* shape = nullptr;
  if (int32_t code = TqShapeCreate(made, &shape)) return code;
  const std::unique_ptr<GX_SHAPE, Free> cell_shape(shape);
  if (int32_t code = make_cell(cell, option_mask, shape)) return code;
  // The target's own feature id is set on the interim shape before that is moved into the target.
  shape->feature_id = target->feature_id;
  return TqShapeChangeCoordRef(shape, target->coordref, nullptr, target);
}

// --- Squares ---

int32_t check_info(const TqGeoShapeInfo* info) {
  if (!info) return TQ_NULL_POINTER;
  // The length is later halved and divided by, so zero, negative, infinite and undefined ones are
  // refused.
  return info->topEdgeLength > 0 && std::isfinite(info->topEdgeLength) ? 0 : TQ_BAD_VALUE;
}

int32_t square_cell(const char* code, const TqGeoShapeInfo& info, int32_t precision,
                    GX_ENVELOPE* cell) {
  if (precision < 1 || precision > kMostSquares) return TQ_BAD_VALUE;
  const double half = info.topEdgeLength / 2;
  // The largest square is centred on the plane's origin.
  Halving x{-half, half}, y{-half, half};
  for (int32_t i = 0; i < precision; ++i) {
    // A code that ends too early is caught here too, as its terminating zero is below '0', and
    // nothing behind it is read.
    if (code[i] < '0' || code[i] > '3') return TQ_BAD_GEOHASH;
    const int digit = code[i] - '0';
    // The low bit picks the eastern half, and digits 0 and 1 the upper one. With a top edge of 8,
    // the code 03 goes to x -4 to 0 and y 0 to 4, then to x -2 to 0 and y 0 to 2.
    x.choose(digit & 1);
    y.choose(digit < 2);
  }
  *cell = {x.low, y.low, x.high, y.high};
  return 0;
}

// --- Triangles ---

// A triangle by its first corner, and the way from there to the others along u and along v: its
// side, negative for one that stands on its head.
struct Triangle {
  // Starts as the whole grid's largest triangle, which is what a code of no digits would name.
  double u = 0, v = 0, side = 1;

  // Undoes one step of triangle_code. The digit 0 moves the first corner by half a side both ways
  // and only then turns the side around: from the whole triangle it gives the corner 0.5, 0.5 and
  // the side -0.5, so the others are 0, 0.5 and 0.5, 0. Later steps then move the opposite way by
  // themselves.
  void descend(char digit) {
    side /= 2;
    if (digit == '2' || digit == '0') u += side;
    if (digit == '3' || digit == '0') v += side;
    if (digit == '0') side = -side;
  }
};

int32_t check_triangles(int32_t precision, int32_t orientation) {
  if (orientation != 0 && orientation != 1) return TQ_BAD_HEXAGON_ORIENTATION;
  return precision >= 1 && precision <= kMostTriangles ? 0 : TQ_BAD_HEXAGON_PRECISION;
}

// The caller names the fault, since triangles and hexagons report different ones. The triangle
// passed in must be a fresh one, as the digits lead on from whatever it holds.
int32_t read_triangle(const char* code, int32_t precision, int32_t fault, Triangle* triangle) {
  for (int32_t i = 0; i < precision; ++i) {
    if (code[i] < '0' || code[i] > '3') return fault;
    triangle->descend(code[i]);
  }
  return 0;
}

// --- Envelopes of whole cells ---

// Moves both ends of a range out to the next multiple of the step.
void widen(double* low, double* high, double origin, double step) {
  *low = origin + std::floor((*low - origin) / step) * step;
  *high = origin +
          std::max(std::ceil((*high - origin) / step), std::floor((*high - origin) / step)) * step;
}

// Takes the degrees in one unit of the box, so that the earth is measured in that unit. At level 1
// cells are 45 degrees wide and high, and longitudes from 10 to 50 become 0 to 90.
void widen_to_geohash(int32_t level, double degrees, GX_ENVELOPE* box) {
  widen(&box->minx, &box->maxx, -180 / degrees, std::ldexp(360 / degrees, -halvings_of_x(level)));
  widen(&box->miny, &box->maxy, -90 / degrees, std::ldexp(180 / degrees, -halvings_of_y(level)));
}

// What a box holds, as a box of another plane.
int32_t project_box(const GX_COORDREF& from, const GX_COORDREF& to, const GX_ENVELOPE& box,
                    GX_ENVELOPE* there) {
  Ring ring = {
      {box.minx, box.miny}, {box.maxx, box.miny}, {box.maxx, box.maxy}, {box.minx, box.maxy}};
  double error = 0;
  if (int32_t code = project_ring(from, to, nullptr, &ring, &error)) return code;
  *there = {HUGE_VAL, HUGE_VAL, -HUGE_VAL, -HUGE_VAL};
  // Every point counts with the error of the projection on all sides, so that the new box is
  // rather too large than too small.
  for (const GX_POINT& point : ring)
    *there = {std::min(there->minx, point.x - error), std::min(there->miny, point.y - error),
              std::max(there->maxx, point.x + error), std::max(there->maxy, point.y + error)};
  return 0;
}

// The degrees that a box of a map holds: all longitudes where it has a pole, or the line at which
// they begin again.
int32_t find_degrees(const GX_COORDREF& coordref, const GX_COORDREF& earth, const GX_ENVELOPE& box,
                     GX_ENVELOPE* degrees) {
  if (int32_t code = project_box(coordref, earth, box, degrees)) return code;
  // Takes a place in degrees to the map and looks whether it lands in the box. A place that can't
  // be projected counts as outside.
  const auto is_inside = [&](GX_POINT place) {
    return !TqsProjectPoints(&earth, &coordref, nullptr, 1, &place) && place.x >= box.minx &&
           place.x <= box.maxx && place.y >= box.miny && place.y <= box.maxy;
  };
  // A box over the line of 180 degrees has points near both ends, such as 179 and -179, and seems
  // 358 wide. More than half the earth is therefore taken as all of it.
  bool has_all = degrees->maxx - degrees->minx > 180;
  for (const double pole : {-90.0, 90.0}) {
    // Any longitude will do at a pole, so 0 is used. The projected border runs around the pole
    // without reaching it, which is why its latitude is set by hand.
    if (!is_inside({0, pole})) continue;
    (pole < 0 ? degrees->miny : degrees->maxy) = pole;
    has_all = true;
  }
  if (has_all) degrees->minx = -180, degrees->maxx = 180;
  *degrees = {std::max(degrees->minx, -180.0), std::max(degrees->miny, -90.0),
              std::min(degrees->maxx, 180.0), std::min(degrees->maxy, 90.0)};
  return 0;
}

int32_t extend_to_geohash(const GX_COORDREF& coordref, int32_t level, GX_ENVELOPE* box) {
  if (level < 1 || level > kMostGeohash) return TQ_BAD_VALUE;
  // These planes are divided by the cells directly, so the box needs no way through a projection.
  // Without a system a unit is one degree.
  if (has_degrees_of_geohash(coordref)) {
    const KU_COORDSYS* system = coordref.coordsys;
    widen_to_geohash(level, system ? ku_unit_factor(ku_geogcs_unit(system)) / kDegree : 1, box);
    return 0;
  }
  GX_COORDREF* made = nullptr;
  if (int32_t code = TqCoordRefCreate(&made)) return code;
  const std::unique_ptr<GX_COORDREF, Free> earth(made);
  if (int32_t code = TqCoordRefSetCoordSys(made, wgs84())) return code;
  // Edges of cells lie on whole units, and so perhaps a hair behind the true ones.
  const double unit = 1 / coordref.xyunits;
  GX_ENVELOPE inner = *box, cells, degrees;
  // Drawn in by a unit on each side, so that a box that already ends at cell edges does not gain
  // another row of cells. Boxes of two units or less stay as they are, or they would turn inside
  // out.
  if (inner.maxx - inner.minx > 2 * unit) inner.minx += unit, inner.maxx -= unit;
  if (inner.maxy - inner.miny > 2 * unit) inner.miny += unit, inner.maxy -= unit;
  if (int32_t code = find_degrees(coordref, *earth, inner, &degrees)) return code;
  widen_to_geohash(level, 1, &degrees);
  // Whole cells go back to the map, and the result is joined with the box as it came in, so that
  // the box never shrinks.
  if (int32_t code = project_box(*earth, coordref, degrees, &cells)) return code;
  *box = {std::min(box->minx, cells.minx), std::min(box->miny, cells.miny),
          std::max(box->maxx, cells.maxx), std::max(box->maxy, cells.maxy)};
  return 0;
}

void extend_to_hexagons(const TqGeoShapeInfo& info, int32_t level, int32_t orientation,
                        GX_ENVELOPE* box) {
  const TrianglePlane plane(info, orientation);
  // Each level halves the side, and the hexagons have the side of the triangles of that level.
  const double side = std::ldexp(plane.side(), -level);
  // Hexagons stand in columns of 1.5 sides and reach one side to either hand; their edges lie on
  // rows of half their height.
  const GX_POINT corner = plane.leave(0, 0);
  const bool pointy = orientation == 1;
  // Low and high first stand for the axis across the columns, which is y for pointy hexagons, and
  // further down for the other one.
  double *low = pointy ? &box->miny : &box->minx, *high = pointy ? &box->maxy : &box->maxx;
  // The first column is the one whose far edge reaches the low end, the last the one whose near
  // edge reaches the high end. With a side of 2 and origin 0, centres lie at multiples of 3: a low
  // end of 6 gives (6 - 2) / 3, rounded up to 2, so centre 6 and edge 4. A high end of 6 gives 8 /
  // 3, rounded down to 2, and the edge 8.
  const double origin = pointy ? corner.y : corner.x;
  *low = origin + (std::ceil((*low - origin - side) / (1.5 * side)) * 1.5 - 1) * side;
  *high = origin + (std::floor((*high - origin + side) / (1.5 * side)) * 1.5 + 1) * side;
  low = pointy ? &box->minx : &box->miny;
  high = pointy ? &box->maxx : &box->maxy;
  // Half the height of a hexagon, which is also how far neighbouring columns are shifted against
  // each other.
  const double half = side * std::sqrt(3.0) / 2;
  widen(low, high, pointy ? corner.x : corner.y, half);
  *low -= half;  // the cell may begin a row before
  *high += half;
}

}  // namespace
}  // namespace kob::shape

using namespace kob::shape;

int32_t TqCoordRefCalcGeoShapeInfo(const GX_COORDREF* coordref, TqGeoShapeInfo* info) {
  if (!TqsCoordRefIsActive(coordref)) return TQ_BAD_COORDREF;
  if (!info) return TQ_NULL_POINTER;
  const KU_COORDSYS* system = coordref->coordsys;
  double edge = 0, farthest = 0;
  if (ku_geogcs_p(system)) {
    // A full circle in the system's own unit, which is 360 for degrees. As farthest stays 0, it is
    // not doubled below.
    edge = 2 * M_PI / ku_unit_factor(ku_geogcs_unit(system));
  } else if (ku_projcs_p(system)) {
    // Half the earth around the false origin.
    const double metres = ku_unit_factor(ku_projcs_unit(system));
    const std::unique_ptr<KU_PCSINFO, void (*)(KU_PCSINFO*)> plane(ku_pcsinfo_generate(system),
                                                                   ku_pcsinfo_del);
    if (!plane) return TQ_OUT_OF_MEMORY;
    edge = kEquator / metres;
    const double margin = 4e7 / metres;  // by which the plane's corner lies below its origin
    farthest = std::max(std::abs(plane->falsex + margin), std::abs(plane->falsey + margin));
    // An origin that is not shifted keeps the equator as the edge. One shifted by 500000 metres
    // needs 20537508 on one side, more than half the equator's 20037508, so the edge is doubled
    // once.
    if (farthest > 0) farthest += edge / 2;
  } else {
    GX_ENVELOPE box;
    if (int32_t code = TqCoordRefGetXYEnvelope(coordref, &box)) return code;
    // Without a known unit the edge grows from 1 by doubling until its half covers the farthest
    // coordinate. For 300 that is 1024, as half of 512 would be too little.
    edge = 1;
    farthest =
        std::max({std::abs(box.minx), std::abs(box.miny), std::abs(box.maxx), std::abs(box.maxy)});
  }
  while (edge / 2 < farthest) edge *= 2;
  *info = {edge, kDefaultPrecision, kDefaultPrecision};
  return 0;
}

int32_t TqCoordRefCalcGeohashTopEdge(const GX_COORDREF* coordref, uint32_t precision,
                                     const char* unit_name, double* length) {
  if (!TqsCoordRefIsActive(coordref)) return TQ_BAD_COORDREF;
  if (!length) return TQ_NULL_POINTER;
  if (precision < 1 || precision > kMostGeohash) return TQ_BAD_VALUE;
  const double unit = ku_linear_unit_factor(unit_name);
  // A factor of 0 stands for a unit that isn't known, and must not reach the division below.
  if (unit == 0) return TQ_BAD_UNIT;
  const KU_COORDSYS* system = coordref->coordsys;
  const Earth earth(ku_projcs_p(system) ? ku_projcs_geogcs(system) : system);
  // A geographic system brings its own axis, and anything else uses the equator of WGS 84. At
  // precision 1 the equator is halved three times, which gives about 5009377 metres.
  const double equator = earth.is_geographic() ? 2 * M_PI * earth.axis() : kEquator;
  *length = std::ldexp(equator, -halvings_of_x(static_cast<int32_t>(precision))) / unit;
  return 0;
}

int32_t TqShapeCenterToGeohash(const GX_SHAPE* shape, int32_t precision,
                               const KU_GEOGTRAN* geogtran, int32_t direction, char* code) {
  GX_POINT center;
  if (int32_t fault = center_of(shape, &center)) return fault;
  if (!code) return TQ_NULL_POINTER;
  if (precision < 1 || precision > kMostGeohash) return TQ_BAD_VALUE;
  return guarded([&] {
    if (int32_t fault = to_degrees(*shape->coordref, geogtran, direction, &center)) return fault;
    // The center has passed the range checks of to_degrees, so a piece is found on both axes. At
    // precision 1, longitude 10 lies in piece 4 of 8 and latitude 50 in piece 3 of 4. Their bits
    // by turns are 11010, or 26, the digit u.
    const Cell cell{Pieces(-180, 180, halvings_of_x(precision)).holding(center.x),
                    Pieces(-90, 90, halvings_of_y(precision)).holding(center.y)};
    // The caller's buffer must have room for precision characters and the terminating zero.
    std::strcpy(code, geohash(cell, precision).c_str());
    return 0;
  });
}

int32_t TqShapeFromGeohash(const char* code, int32_t precision, int32_t option_mask,
                           GX_SHAPE* shape) {
  if (int32_t fault = check_target(shape)) return fault;
  if (!code) return TQ_NULL_POINTER;
  GX_ENVELOPE cell;
  // Decoded before anything is written to the shape, so a bad code ends here.
  if (int32_t fault = geohash_cell(code, precision, &cell)) return fault;
  return guarded([&] { return from_degrees(cell, option_mask, shape); });
}

int32_t TqShapeCenterToZidariroz(const GX_SHAPE* shape, const TqGeoShapeInfo* info,
                                 int32_t precision, char* code) {
  GX_POINT center;
  if (int32_t fault = center_of(shape, &center)) return fault;
  if (int32_t fault = check_info(info)) return fault;
  if (!code) return TQ_NULL_POINTER;
  if (precision < 1 || precision > kMostSquares) return TQ_BAD_VALUE;
  const double half = info->topEdgeLength / 2;
  const Pieces pieces(-half, half, precision);
  const Cell cell{pieces.holding(center.x), pieces.holding(center.y)};
  // Must come before the code is made, since kNone is -1 and its bits would pass for a piece. With
  // a top edge of 8 and precision 2, the center -1, 1 lies in pieces 1 and 2, and the code is 03.
  if (cell.x == Pieces::kNone || cell.y == Pieces::kNone) return TQ_OUT_OF_RANGE;
  return guarded([&] {
    std::strcpy(code, square_code(cell, precision).c_str());
    return 0;
  });
}

int32_t TqZidarirozGetEnvelope(const char* code, const TqGeoShapeInfo* info, int32_t precision,
                               GX_ENVELOPE* envelope) {
  if (!code || !envelope) return TQ_NULL_POINTER;
  if (int32_t fault = check_info(info)) return fault;
  return square_cell(code, *info, precision, envelope);
}

int32_t TqShapeFromZidariroz(const char* code, const TqGeoShapeInfo* info, int32_t precision,
                             int32_t option_mask, GX_SHAPE* shape) {
  GX_ENVELOPE cell;
  // This also checks the pointers, the info and the precision. The shape itself is first used by
  // make_cell.
  if (int32_t fault = TqZidarirozGetEnvelope(code, info, precision, &cell)) return fault;
  return make_cell(cell, option_mask, shape);
}

int32_t TqShapeCenterToGeohexTriangleTri(const GX_SHAPE* shape, const TqGeoShapeInfo* info,
                                         int32_t precision, int32_t orientation, char* code) {
  GX_POINT center;
  if (int32_t fault = center_of(shape, &center)) return fault;
  if (int32_t fault = check_info(info)) return fault;
  if (!code) return TQ_NULL_POINTER;
  if (int32_t fault = check_triangles(precision, orientation)) return fault;
  double u = 0, v = 0;
  TrianglePlane(*info, orientation).enter(center, &u, &v);
  // The edges of the largest triangle belong to it. Coordinates that are not numbers fail here
  // too.
  if (!(u >= 0 && v >= 0 && u + v <= 1)) return TQ_OUT_OF_RANGE;
  return guarded([&] {
    std::strcpy(code, triangle_code(u, v, precision).c_str());
    return 0;
  });
}

int32_t TqShapeFromGeohexTriangleTri(const char* code, const TqGeoShapeInfo* info,
                                     int32_t precision, int32_t orientation, int32_t check,
                                     GX_SHAPE* shape) {
  if (!code) return TQ_NULL_POINTER;
  if (int32_t fault = check_info(info)) return fault;
  if (int32_t fault = check_triangles(precision, orientation)) return fault;
  Triangle t;
  if (int32_t fault = read_triangle(code, precision, TQ_BAD_TRIANGLE, &t)) return fault;
  // Looked at only after all digits were read, so that this character still belongs to the string.
  // Without the check flag, whatever follows the digits is ignored.
  if (check && code[precision]) return TQ_BAD_TRIANGLE;
  const TrianglePlane plane(*info, orientation);
  // The first corner is repeated to close the ring. A negative side gives a triangle on its head
  // by the same sums.
  const GX_POINT corners[] = {plane.leave(t.u, t.v), plane.leave(t.u + t.side, t.v),
                              plane.leave(t.u, t.v + t.side), plane.leave(t.u, t.v)};
  return TqShapeGeneratePolygon(4, 1, nullptr, corners, nullptr, nullptr, shape);
}

int32_t TqTriangleCodeFromGeohexCodeTri(const char* hexagon, const TqGeoShapeInfo* info,
                                        int32_t precision, int32_t orientation, char* triangles) {
  if (!hexagon || !triangles) return TQ_NULL_POINTER;
  if (int32_t fault = check_info(info)) return fault;
  if (int32_t fault = check_triangles(precision, orientation)) return fault;
  Triangle t;
  // A hexagon goes by the code of the upright triangle whose first corner is its centre, so it is
  // read as a triangle is.
  if (int32_t fault = read_triangle(hexagon, precision, TQ_BAD_GEOHEX, &t)) return fault;
  // Every third corner of the triangles is the centre of a hexagon.
  const auto i = std::llrint(std::ldexp(t.u, precision)),
             j = std::llrint(std::ldexp(t.v, precision));
  // The corner is counted in sides of the smallest triangles. At precision 2 the code 21 has its
  // corner at 2, 0, and as 2 is no multiple of 3 it names no hexagon.
  if (t.side < 0 || (i - j) % 3 != 0 || hexagon[precision]) return TQ_BAD_GEOHEX;
  return guarded([&]() {
    // First corners and directions of the triangles around the centre, counter-clockwise.
    constexpr int kAround[6][3] = {{0, 0, 1},  {0, 1, -1}, {-1, 0, 1},
                                   {0, 0, -1}, {0, -1, 1}, {1, 0, -1}};
    std::string codes;
    for (const auto& [du, dv, direction] : kAround) {
      // A third of the side along both axes leads from the first corner to the middle of the
      // triangle, far from its edges, so rounding can't lead to a neighbour's code.
      const double third = direction * t.side / 3;
      const double u = t.u + du * t.side + third, v = t.v + dv * t.side + third;
      if (u < 0 || v < 0 || u + v > 1) return TQ_BAD_GEOHEX;  // beyond the edge of the grid
      if (!codes.empty()) codes += ',';
      codes += triangle_code(u, v, precision);
    }
    // Written only when all six are known, so a hexagon at the grid's edge leaves the buffer
    // alone. It needs six codes, five commas and the terminating zero, or 6 * precision + 6
    // characters.
    std::strcpy(triangles, codes.c_str());
    return 0;
  });
}

int32_t TqShapeExtendFilterToBin(const GX_SHAPE* envelope, int32_t bin_type, int32_t level,
                                 GX_SHAPE* target) {
  GX_ENVELOPE box;
  TqGeoShapeInfo info;
  if (int32_t code = check_source(envelope)) return code;
  if (int32_t code = check_target(target)) return code;
  if (TqShapeIsNil(envelope)) return TQ_INVALID_SHAPE;
  if (int32_t code = TqShapeGetExtent(envelope, 0, &box)) return code;
  const GX_COORDREF& coordref = *envelope->coordref;
  // The cells are those of the reference's default info, so they match only codes made with the
  // same top edge.
  if (int32_t code = TqCoordRefCalcGeoShapeInfo(&coordref, &info)) return code;
  switch (bin_type) {
    case TQ_BIN_GEOHASH:
      if (int32_t code = guarded([&] { return extend_to_geohash(coordref, level, &box); }))
        return code;
      break;
    case TQ_BIN_ZIDARIROZ: {
      if (level < 1 || level > kMostSquares) return TQ_BAD_VALUE;
      // With a top edge of 1024, level 3 has squares of 128 that start at -512, and a range from
      // 100 to 200 becomes 0 to 256.
      const double edge = std::ldexp(info.topEdgeLength, -level);
      widen(&box.minx, &box.maxx, -info.topEdgeLength / 2, edge);
      widen(&box.miny, &box.maxy, -info.topEdgeLength / 2, edge);
      break;
    }
    case TQ_BIN_FLAT_GEOHEX:
    case TQ_BIN_POINTY_GEOHEX: {
      // The comparison gives 1 for pointy and 0 for flat hexagons, the two values that
      // check_triangles allows.
      const int32_t orientation = bin_type == TQ_BIN_POINTY_GEOHEX;
      if (int32_t code = check_triangles(level, orientation)) return code;
      extend_to_hexagons(info, level, orientation, &box);
      break;
    }
    default:
      return TQ_BAD_VALUE;
  }
  // A shape that holds nothing beyond its reference's range loses nothing when the window ends
  // there.
  GX_ENVELOPE whole;
  if (int32_t code = TqCoordRefGetXYEnvelope(&coordref, &whole)) return code;
  box = {std::max(box.minx, whole.minx), std::max(box.miny, whole.miny),
         std::min(box.maxx, whole.maxx), std::min(box.maxy, whole.maxy)};
  // The rectangle is built in a shape of its own with the envelope's reference, and the target is
  // filled only when that has worked.
  GX_SHAPE* made = nullptr;
  if (int32_t code = TqShapeCreate(&coordref, &made)) return code;
  const std::unique_ptr<GX_SHAPE, Free> cells(made);
  if (int32_t code = TqShapeGenerateRectangle(&box, made)) return code;
  made->feature_id = target->feature_id;
  return TqShapeDuplicate(made, target);
}
