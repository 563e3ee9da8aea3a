// New shapes from one other.
#include <algorithm>

#include "base/geometry/heights.h"
#include "base/geometry/result.h"

namespace kob::shape {
namespace {

int32_t check(const GX_SHAPE* source, const GX_SHAPE* target) {
  if (int32_t code = check_source(source)) return code;
  return check_target(target);
}

// --- Other types ---

// Each vertex as a part, the end of a ring only once.
Points vertices_of(const GX_SHAPE& source) {
  // The view only borrows the memory of lines, so lines has to live as long as it is read.
  Points lines = lines_of(source), points;
  const GX_SHAPE view = borrow(lines, GX_LINE);
  for_each_part(view, [&](Range line) {
    // A ring repeats its first point at the end. A square stored with five points gives four.
    if (base_type(source) == GX_AREA) --line.count;
    for (int32_t i = line.first; i < line.end(); ++i) {
      // Separators stand between parts, so none goes before the first point.
      if (points.size()) points.add_separator(source.z, source.m);
      points.add(view, {i, 1});
    }
  });
  return points;
}

// The rules of the new type are tested before the target is written. Unlike in filter, a broken
// rule is returned and not mended.
int32_t deliver_checked(const GX_SHAPE& source, int32_t type, Points* points, GX_SHAPE* target) {
  if (int32_t code = check_points(type, points)) return code;
  return deliver(source, type, *points, target);
}

int32_t as_type(const GX_SHAPE* source, int32_t type, GX_SHAPE* target) {
  if (int32_t code = check(source, target)) return code;
  return guarded([&]() {
    // An empty shape has no lines to take, so it passes through as empty whatever the type asked
    // for.
    if (TqShapeIsNil(source)) return deliver(*source, GX_NIL, {}, target);
    if (TqShapeIsPoint(source)) return TQ_INCOMPATIBLE_TYPES;
    Points points = lines_of(*source);
    return deliver_checked(*source, type, &points, target);
  });
}

// --- Thinning ---

int32_t filter(const GX_SHAPE& source, double distance, GX_SHAPE* target) {
  // The points are integers in system units, so the distance is scaled once: 0.5 with 1000 units
  // per plane unit becomes 500.
  const double units = distance * source.coordref->xyunits;
  const bool area = base_type(source) == GX_AREA;
  Points points;
  // Strictly less, so a distance of 0 removes nothing, not even repeated points. Only x and y are
  // measured.
  const auto is_near = [&](const GX_SYSTEM_POINT& a, const GX_SYSTEM_POINT& b) {
    return std::hypot(static_cast<double>(a.x - b.x), static_cast<double>(a.y - b.y)) < units;
  };
  // Keeps both ends and measures each point from the last one kept, not from its neighbour. With a
  // distance of 10, points at 0, 4, 8, 12 and 20 leave 0 and 20: 4 and 8 are near the start, 12 is
  // near the end.
  const auto thin = [&](Range line) {
    Points kept;
    kept.add(source, {line.first, 1});
    const int32_t last = line.end() - 1;
    for (int32_t i = line.first + 1; i < last; ++i) {
      // is_near does not see heights, so points on an upright piece are kept whatever their
      // distance.
      if (is_upright(source, i - 1) || is_upright(source, i)) {
        kept.add(source, {i, 1});
        continue;
      }
      if (is_near(source.points[i], kept.xy.back())) continue;
      // The last point stays, so what is near it goes.
      if (is_near(source.points[i], source.points[last])) continue;
      kept.add(source, {i, 1});
    }
    // A part of a single point has its last point as its first and must not get it twice.
    if (last > line.first) kept.add(source, {last, 1});
    return kept;
  };
  // Each part is thinned apart and joined again with separators. Parts of a point shape are
  // measured only against the last one kept, so the result depends on their order.
  for_each_part(source, [&](Range part) {
    Points kept;
    if (area) {
      for_each_ring(source, part, [&](Range ring) {
        const Points thinned = thin(ring);
        const bool shell = ring.first == part.first;
        // A closed ring needs four points, the first one repeated, and an area. A hole is also
        // dropped when nothing is kept before it, or it would take the place of its shell.
        if (thinned.size() < 4 || twice_area(thinned.xy) == 0 || (!shell && !kept.size())) return;
        kept.add(thinned, {0, static_cast<int32_t>(thinned.size())});
      });
    } else {
      kept = thin(part);
    }
    if (!kept.size()) return;
    // Points are parts of their own.
    if (base_type(source) == GX_POINT_SHAPE && points.size() &&
        is_near(points.xy.back(), kept.xy[0])) {
      return;
    }
    if (points.size()) points.add_separator(source.z, source.m);
    points.add(kept, {0, static_cast<int32_t>(kept.size())});
  });
  const int32_t type = base_type(source);
  const int32_t fault = check_points(type, &points);
  // Three ways out: no fault delivers at once, a fault that is no broken rule is returned, and a
  // broken rule goes on to be mended.
  if (!is_rule(fault)) return fault ? fault : deliver(source, type, points, target);
  // What is left out may let a border cross itself.
  if (int32_t code = area ? mend_areas(&points) : mend_lines(type, &points)) return code;
  return deliver(source, type, points, target);
}

}  // namespace
}  // namespace kob::shape

using namespace kob::shape;

int32_t TqShapeAsLine(const GX_SHAPE* source, GX_SHAPE* target) {
  return as_type(source, GX_LINE, target);
}
int32_t TqShapeAsPolygon(const GX_SHAPE* source, GX_SHAPE* target) {
  // A polygon is copied whole with its rings, without the way through lines_of and the new check
  // of the type.
  if (TqShapeIsPolygon(source)) {
    if (int32_t code = check(source, target)) return code;
    return guarded([&] {
      Points points;
      points.add(*source, {0, source->num_points});
      return deliver(*source, GX_AREA, points, target);
    });
  }
  return as_type(source, GX_AREA, target);
}
int32_t TqShapeAsSimpleLine(const GX_SHAPE* source, GX_SHAPE* target) {
  return as_type(source, GX_SIMPLE_LINE, target);
}
int32_t TqShapeAsPoint(const GX_SHAPE* source, GX_SHAPE* target) {
  if (int32_t code = check(source, target)) return code;
  return guarded([&] {
    // An empty source gives a point shape without points, where the other conversions pass on the
    // nil type.
    return deliver(*source, GX_POINT_SHAPE, TqShapeIsNil(source) ? Points() : vertices_of(*source),
                   target);
  });
}

int32_t TqShapeFilterCoordinates(const GX_SHAPE* source, double distance, GX_SHAPE* target) {
  if (int32_t code = check(source, target)) return code;
  // Negated so that NaN is refused as well as negative distances.
  if (!(distance >= 0)) return TQ_BAD_VALUE;
  return guarded([&] {
    return TqShapeIsNil(source) ? deliver(*source, GX_NIL, {}, target)
                                : filter(*source, distance, target);
  });
}

int32_t TqShapeGenerateConvexHull(const GX_SHAPE* source, GX_SHAPE* target) {
  if (int32_t code = check(source, target)) return code;
  return guarded([&]() {
    if (TqShapeIsNil(source)) return deliver(*source, GX_NIL, {}, target);
    // The same offset goes into the geometry and into take, which brings the corners back. Using
    // another one would move the hull.
    const GX_SYSTEM_POINT offset = geos::offset_of(*source);
    const geos::Geometry geometry = geos::make(*source, offset);
    const geos::Geometry hull(geometry ? GEOSConvexHull_r(geos::context(), geometry.get())
                                       : nullptr);
    // Covers both a source that GEOS could not take and a hull that it could not build.
    if (!hull) return TQ_INVALID_SHAPE;
    // Indexed by dimension: the hull of a single place is a point, of places in a row a line, and
    // otherwise an area.
    constexpr int32_t kTypes[] = {GX_POINT_SHAPE, GX_SIMPLE_LINE, GX_AREA};
    const int dimension = GEOSGeom_getDimensions_r(geos::context(), hull.get());
    // Of a damaged shape nothing may be left.
    if (dimension < 0 || GEOSisEmpty_r(geos::context(), hull.get()))
      return deliver(*source, GX_NIL, {}, target);
    // From here on the dimension is not negative, which the lookup in kTypes relies on.
    Points points = take(hull.get(), dimension, offset);
    // The hull is worked out in x and y, so its corners are filled from the source before
    // delivery.
    Heights({source}).fill_corners(&points);
    return deliver(*source, kTypes[dimension], points, target);
  });
}
