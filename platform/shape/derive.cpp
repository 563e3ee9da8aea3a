// New shapes from one other.
#include <algorithm>

#include "platform/shape/result.h"

namespace kob::shape {
namespace {

int32_t check(const GX_SHAPE* source, const GX_SHAPE* target) {
  if (int32_t code = check_source(source)) return code;
  return check_target(target);
}

// --- Other types ---

// The lines of a shape, each as a part: of an area its rings.
Points lines_of(const GX_SHAPE& source) {
  // A part of an area holds its rings one after another with no separator between them. Here they
  // get separators, so callers can go through the result with for_each_part alone, whatever type
  // the source had.
  Points points;
  const auto add = [&](Range line) {
    // Only between lines, so the result never begins with a separator.
    if (points.size()) points.add_separator(source.z, source.m);
    points.add(source, line);
  };
  for_each_part(source, [&](Range part) {
    base_type(source) == GX_AREA ? for_each_ring(source, part, add) : add(part);
  });
  return points;
}

// Each vertex as a part, the end of a ring only once.
Points vertices_of(const GX_SHAPE& source) {
  Points lines = lines_of(source), points;
  const GX_SHAPE view = borrow(lines, GX_LINE);
  for_each_part(view, [&](Range line) {
    // A ring repeats its first point at its end, so a square of 5 points gives 4 vertices. The
    // type is asked of the source, because the view calls rings lines.
    if (base_type(source) == GX_AREA) --line.count;
    for (int32_t i = line.first; i < line.end(); ++i) {
      if (points.size()) points.add_separator(source.z, source.m);
      points.add(view, {i, 1});
    }
  });
  return points;
}

// Points that fail the check return their code before deliver is called with the target.
int32_t deliver_checked(const GX_SHAPE& source, int32_t type, Points* points, GX_SHAPE* target) {
  if (int32_t code = check_points(type, points)) return code;
  return deliver(source, type, *points, target);
}

// A nil shape stays nil, and points are refused because they have no lines to offer. Between lines
// and areas the points stay in their order and only the grouping changes: rings become parts, or
// parts are offered as rings, and check_points decides whether they will do for the new type.
int32_t as_type(const GX_SHAPE* source, int32_t type, GX_SHAPE* target) {
  if (int32_t code = check(source, target)) return code;
  return guarded([&]() {
    if (TqShapeIsNil(source)) return deliver(*source, GX_NIL, {}, target);
    if (TqShapeIsPoint(source)) return TQ_INCOMPATIBLE_TYPES;
    Points points = lines_of(*source);
    return deliver_checked(*source, type, &points, target);
  });
}

// --- Building ---

// Where ends of lines meet although their z or measures differ.
PointSet unmatched_ends(const GX_SHAPE& source, int32_t match_mask) {
  constexpr int32_t kMatchZ = 1, kMatchM = 2;
  PointSet unmatched;
  // With neither bit set no place is reported, and split then returns the lines unchanged.
  if (!(match_mask & (kMatchZ | kMatchM))) return unmatched;
  PointMap<int32_t> ends;
  const auto see = [&](int32_t i) {
    // The first end seen at a place stays in the map, and later ones are compared with it, not
    // with each other. With z of 5, 5 and 7 at one place, the third differs from the first and the
    // place is reported.
    const int32_t other = ends.try_emplace(source.points[i], i).first->second;
    if (((match_mask & kMatchZ) && source.z && source.z[i] != source.z[other]) ||
        ((match_mask & kMatchM) && source.m && source.m[i] != source.m[other])) {
      unmatched.insert(source.points[i]);
    }
  };
  for_each_part(source, [&](Range part) {
    // Both ends of a closed line fall on the same place, so it can be unmatched with itself when
    // its z or measure differs between start and end.
    see(part.first);
    see(part.end() - 1);
  });
  return unmatched;
}

// Splits lines at these points.
Points split(const Points& lines, const PointSet& places) {
  if (places.empty()) return lines;
  Points result;
  for (size_t i = 0; i < lines.size(); ++i) {
    result.xy.push_back(lines.xy[i]);
    // Only a vertex with a neighbour on both sides can be split. At the end of a line the cut
    // would leave a line of a single point.
    const bool inside = i > 0 && i + 1 < lines.size() && !is_separator(lines.xy[i]) &&
                        !is_separator(lines.xy[i - 1]) && !is_separator(lines.xy[i + 1]);
    if (!inside || !places.contains(lines.xy[i])) continue;
    // The vertex is already written once, as the end of the first piece, and now begins the
    // second: A B C split at B becomes A B, separator, B C. Only x and y are carried over;
    // build_lines deals with heights afterwards.
    result.add_separator(false, false);
    result.xy.push_back(lines.xy[i]);
  }
  return result;
}

int32_t build_lines(const GX_SHAPE& source, bool join, int32_t match_mask, GX_SHAPE* target) {
  Points points = simple_lines(source, join);
  if (points.size() == 0) return TQ_INVALID_SHAPE;
  // Joining looks at x and y, so lines may have been joined where the mask asks for equal z or
  // measures. Those places are cut again here. Without join the mask has no effect.
  if (join) points = split(points, unmatched_ends(source, match_mask));
  Heights heights;
  heights.add(source);
  heights.fill(&points);
  return deliver(source, GX_SIMPLE_LINE, points, target);
}

// All rings that run one way, each as a part.
Points rings_running(const GX_SHAPE& lines, bool counter_clockwise) {
  Points rings;
  for_each_part(lines, [&](Range line) {
    const std::span ring(lines.points + line.first, static_cast<size_t>(line.count));
    // An open line counts as area 0 and is left out, just like a ring that encloses nothing.
    // Neither has a direction.
    const double area = ring.front() == ring.back() ? twice_area(ring) : 0;
    if (area == 0 || (area > 0) != counter_clockwise) return;
    if (rings.size()) rings.add_separator(false, false);
    rings.xy.insert(rings.xy.end(), ring.begin(), ring.end());
  });
  return rings;
}

// Joined into one geometry. Null when GEOS fails.
geos::Geometry join(Points* rings, GX_SYSTEM_POINT offset) {
  const geos::Geometry areas = geos::make(borrow(*rings, GX_AREA | GX_MULTIPART), offset);
  return areas ? valid_areas(areas.get()) : nullptr;  // a ring may cross itself
}

// The faces between lines. What lies within an area is a hole in it, an area in the hole, and so
// on.
geos::Geometry faces(const GX_SHAPE& lines, GX_SYSTEM_POINT offset) {
  // GEOSBuildArea_r expects lines that are already noded, hence the step between. A null from one
  // step is passed on, and build_areas turns it into TQ_INVALID_SHAPE.
  const geos::Geometry work = geos::linework(lines, offset);
  const geos::Geometry split = work ? noded(work.get()) : nullptr;
  return geos::Geometry(split ? GEOSBuildArea_r(geos::context(), split.get()) : nullptr);
}

int32_t build_areas(const GX_SHAPE& source, int32_t mode, bool dissolve, GX_SHAPE* target) {
  Points points = lines_of(source);
  const GX_SHAPE lines = borrow(points, GX_LINE | GX_MULTIPART);
  // The same offset must go into GEOS and come back out in take, or the result would be displaced.
  const GX_SYSTEM_POINT offset = geos::offset_of(source);
  geos::Geometry result;
  if (mode == TQ_BUILD_FROM_ALL_RINGS) {
    result = faces(lines, offset);
  } else {
    // Clockwise rings are chosen only in the mode named for them; the other modes that get here
    // start from counter-clockwise ones.
    Points rings = rings_running(lines, mode != TQ_BUILD_FROM_CLOCKWISE_RINGS);
    // Without dissolve the rings must already be a proper area by themselves. With it this check
    // is skipped and join has to cope with them.
    if (!dissolve) {
      if (int32_t code = check_points(GX_AREA, &rings)) return code;
    }
    result = join(&rings, offset);
  }
  // In this mode clockwise rings are holes to be cut out: a counter-clockwise square of 10 by 10
  // around a clockwise one of 4 by 4 leaves an area of 84.
  if (result && mode == TQ_BUILD_COUNTER_CLOCKWISE) {
    Points rings = rings_running(lines, false);
    if (rings.size()) {
      const geos::Geometry holes = join(&rings, offset);
      if (!holes) return TQ_INVALID_SHAPE;
      // The grid size of 1.0 puts new corners on whole system units. If the difference fails,
      // result becomes null and is caught below.
      result.reset(GEOSDifferencePrec_r(geos::context(), result.get(), holes.get(), 1.0));
    }
  }
  if (!result) return TQ_INVALID_SHAPE;
  Points areas = take(result.get(), 2, offset);
  Heights heights;
  heights.add(source);
  heights.fill(&areas);
  return deliver(source, GX_AREA, areas, target);
}

// --- Thinning ---

int32_t filter(const GX_SHAPE& source, double distance, GX_SHAPE* target) {
  // Stored coordinates are whole system units, so the distance is scaled to them: 2 with xyunits
  // of 1000 is 2000. A point at exactly that distance stays, and a distance of 0 removes nothing.
  const double units = distance * source.coordref->xyunits;
  const bool area = base_type(source) == GX_AREA;
  Points points;
  const auto is_near = [&](const GX_SYSTEM_POINT& a, const GX_SYSTEM_POINT& b) {
    return std::hypot(static_cast<double>(a.x - b.x), static_cast<double>(a.y - b.y)) < units;
  };
  // Measures from the last point kept, not from the previous one, so many short steps still add
  // up. With a limit of 5, points at 0, 3, 6, 9, 12 and 14 along a line become 0, 6 and 14: 12 is
  // far enough from 6 but too near the end. Both ends stay, so a ring remains closed.
  const auto thin = [&](Range line) {
    Points kept;
    kept.add(source, {line.first, 1});
    const int32_t last = line.end() - 1;
    for (int32_t i = line.first + 1; i < last; ++i) {
      if (is_near(source.points[i], kept.xy.back())) continue;
      // The last point stays, so what is near it goes.
      if (is_near(source.points[i], source.points[last])) continue;
      kept.add(source, {i, 1});
    }
    // A line of one point has it already and must not get it twice.
    if (last > line.first) kept.add(source, {last, 1});
    return kept;
  };
  for_each_part(source, [&](Range part) {
    Points kept;
    if (area) {
      for_each_ring(source, part, [&](Range ring) {
        const Points thinned = thin(ring);
        const bool shell = ring.first == part.first;
        // A ring needs three corners and the first one again, so fewer than 4 points enclose
        // nothing. When the shell is dropped, kept is still empty, and the holes after it go too;
        // otherwise a hole would become a shell.
        if (thinned.size() < 4 || twice_area(thinned.xy) == 0 || (!shell && !kept.size())) return;
        kept.add(thinned, {0, static_cast<int32_t>(thinned.size())});
      });
    } else {
      kept = thin(part);
    }
    // A part that vanished must not leave a separator behind. Points are compared only with the
    // one kept just before: with a limit of 5, points at 0, 100 and 1 all stay.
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
  // Only a broken rule can be mended. Any other fault goes back to the caller, and 0 means that
  // the points can be delivered as they are.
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
  // A polygon is copied whole, separators included. By way of as_type its holes would become parts
  // of their own.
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
// Unlike as_type this takes points as well, since their vertices are the points themselves.
int32_t TqShapeAsPoint(const GX_SHAPE* source, GX_SHAPE* target) {
  if (int32_t code = check(source, target)) return code;
  return guarded([&] {
    return deliver(*source, GX_POINT_SHAPE, TqShapeIsNil(source) ? Points() : vertices_of(*source),
                   target);
  });
}

int32_t TqShapeBuild(const GX_SHAPE* source, int32_t mode, int32_t dissolve, int32_t match_mask,
                     GX_SHAPE* target) {
  if (int32_t code = check(source, target)) return code;
  // Relies on the build modes being consecutive numbers, with simple lines first and clockwise
  // rings last.
  if (mode < TQ_BUILD_SIMPLE_LINES || mode > TQ_BUILD_FROM_CLOCKWISE_RINGS) return TQ_BAD_VALUE;
  return guarded([&]() {
    if (TqShapeIsNil(source)) return deliver(*source, GX_NIL, {}, target);
    if (TqShapeIsPoint(source)) return TQ_INCOMPATIBLE_TYPES;
    return mode == TQ_BUILD_SIMPLE_LINES ? build_lines(*source, dissolve != 0, match_mask, target)
                                         : build_areas(*source, mode, dissolve != 0, target);
  });
}

int32_t TqShapeFilterCoordinates(const GX_SHAPE* source, double distance, GX_SHAPE* target) {
  if (int32_t code = check(source, target)) return code;
  // Written as a negation so that NaN is refused along with negative distances.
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
    const GX_SYSTEM_POINT offset = geos::offset_of(*source);
    const geos::Geometry geometry = geos::make(*source, offset);
    const geos::Geometry hull(geometry ? GEOSConvexHull_r(geos::context(), geometry.get())
                                       : nullptr);
    if (!hull) return TQ_INVALID_SHAPE;
    constexpr int32_t kTypes[] = {GX_POINT_SHAPE, GX_SIMPLE_LINE, GX_AREA};
    // The hull has dimension 0 when all vertices share one place, 1 when they lie on one straight
    // line, and 2 otherwise. It serves as the index into kTypes, so their order matters.
    const int dimension = GEOSGeom_getDimensions_r(geos::context(), hull.get());
    Points points = take(hull.get(), dimension, offset);
    Heights heights;
    heights.add(*source);
    heights.fill(&points);
    return deliver(*source, kTypes[dimension], points, target);
  });
}
