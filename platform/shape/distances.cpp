// How far shapes are from each other.
#include <cmath>

#include "platform/shape/geos.h"
#include "platform/shape/local_plane.h"

namespace kob::shape {
namespace {

// The nearest points of two shapes with the same reference, or false when GEOS finds none.
bool nearest(const GX_SHAPE& first, const GX_SHAPE& second, bool inside_test, GX_POINT ends[2]) {
  const GX_SYSTEM_POINT offset = geos::offset_of(first, second);
  const auto form = [&](const GX_SHAPE& shape) {
    return !inside_test && base_type(shape) == GX_AREA ? geos::linework(shape, offset)
                                                       : geos::make(shape, offset);
  };
  const geos::Geometry a = form(first), b = form(second);
  if (!a || !b || !geos::nearest(a.get(), b.get(), ends)) return false;
  const GX_COORDREF& c = *first.coordref;
  for (GX_POINT* end : {&ends[0], &ends[1]}) {
    *end = {c.falsex + (end->x + static_cast<double>(offset.x)) / c.xyunits,
            c.falsey + (end->y + static_cast<double>(offset.y)) / c.xyunits};
  }
  return true;
}

int32_t distance_of(const GX_SHAPE* first, const GX_SHAPE* second, int32_t inside_test,
                    GX_POINT ends[2]) {
  if (int32_t code = check_source(first)) return code;
  if (int32_t code = check_source(second)) return code;
  if (!TqCoordRefIsEqualEx(first->coordref, second->coordref, 1)) return TQ_INCOMPATIBLE_COORDREFS;
  if (TqShapeIsNil(first) || TqShapeIsNil(second)) return TQ_INVALID_SHAPE;
  return guarded([&] {
    return nearest(*first, *second, inside_test != 0, ends)
               ? 0
               : static_cast<int32_t>(TQ_INVALID_SHAPE);
  });
}

// --- On the earth ---

// A shape's lines and points as places; of an area its border.
using Lines = std::vector<std::vector<GX_POINT>>;
Lines lines_of(const GX_SHAPE& shape, const Earth& earth) {
  Lines lines;
  const auto add = [&](Range line) { lines.push_back(places_along(shape, line, earth)); };
  for_each_part(shape, [&](Range part) {
    base_type(shape) == GX_AREA ? for_each_ring(shape, part, add) : add(part);
  });
  return lines;
}

geos::Geometry enter(const Lines& lines, const LocalPlane& plane) {
  // Near the other end of the earth a short way is a long one in the plane, and may lead right
  // through its middle. There the points alone are enough: they are at most a degree apart.
  constexpr double kLongest = 3e6;
  std::vector<GEOSGeometry*> members;
  std::vector<double> values;
  const auto finish = [&] {
    if (values.size() == 2) values.insert(values.end(), {values[0], values[1]});
    const auto count = static_cast<unsigned>(values.size() / 2);
    members.push_back(GEOSGeom_createLineString_r(
        geos::context(),
        GEOSCoordSeq_copyFromBuffer_r(geos::context(), values.data(), count, 0, 0)));
    values.clear();
  };
  for (const std::vector<GX_POINT>& line : lines) {
    for (const GX_POINT& place : line) {
      const GX_POINT p = plane.enter(place);
      const size_t size = values.size();
      if (size && std::hypot(p.x - values[size - 2], p.y - values[size - 1]) > kLongest) finish();
      values.insert(values.end(), {p.x, p.y});
    }
    finish();
  }
  return geos::collect(GEOS_MULTILINESTRING, members);
}

// The nearest places are looked for in a plane around one of them, where distances are true; what
// is found there is the next middle, by turns on each of the shapes.
double distance_on_earth(const GX_SHAPE& first, const GX_SHAPE& second, const Earth& earth) {
  const Lines a = lines_of(first, earth), b = lines_of(second, earth);
  GX_POINT middle = a[0][0];
  double shortest = HUGE_VAL;
  for (int round = 0, vain = 0; vain < 2; ++round) {
    const LocalPlane plane(earth, middle);
    GX_POINT ends[2];
    const geos::Geometry from = enter(a, plane), to = enter(b, plane);
    if (!from || !to || !geos::nearest(from.get(), to.get(), ends)) return -1;
    for (GX_POINT& end : ends) end = plane.leave(end);
    const double distance = earth.metres(ends[0], ends[1]);
    vain = distance < shortest * (1 - 1e-6) ? 0 : vain + 1;
    shortest = std::min(shortest, distance);
    middle = ends[round % 2 == 0];
  }
  return shortest;
}

}  // namespace
}  // namespace kob::shape

using namespace kob::shape;

int32_t TqShapeCalculateDistance(const GX_SHAPE* first, const GX_SHAPE* second, double* distance,
                                 int32_t inside_test) {
  GX_POINT ends[2];
  if (int32_t code = distance_of(first, second, inside_test, ends)) return code;
  if (!distance) return TQ_NULL_POINTER;
  *distance = std::hypot(ends[0].x - ends[1].x, ends[0].y - ends[1].y);
  return 0;
}

int32_t TqShapeCalculateDistanceLU(const GX_SHAPE* first, const GX_SHAPE* second,
                                   const char* unit_name, double* distance, int32_t inside_test) {
  GX_POINT ends[2];
  if (int32_t code = distance_of(first, second, inside_test, ends)) return code;
  const double factor = ku_linear_unit_factor(unit_name);
  if (factor == 0) return TQ_BAD_UNIT;
  if (!distance) return TQ_NULL_POINTER;
  if (int32_t code = check_latitudes(*first)) return code;
  if (int32_t code = check_latitudes(*second)) return code;
  return guarded([&]() {
    const Earth earth(*first->coordref);
    double metres = earth.metres(ends[0], ends[1]);
    const bool single = first->num_points == 1 && second->num_points == 1;
    // What is nearest in degrees is not so on the earth, unless the shapes meet.
    if (earth.is_geographic() && !single && !(ends[0] == ends[1])) {
      metres = distance_on_earth(*first, *second, earth);
      if (metres < 0) return TQ_INVALID_SHAPE;
    }
    *distance = metres / factor;
    return 0;
  });
}
