// Areas and simple lines from the lines of a shape.
#include <algorithm>

#include "base/geometry/heights.h"
#include "base/geometry/outline.h"
#include "base/geometry/result.h"
#include "base/geometry/simple_ring.h"

namespace kob::shape {
namespace {

// Where ends of lines meet although their z or measures differ.
PointSet unmatched_ends(const GX_SHAPE& source, int32_t match_mask) {
  // Bits of the mask: 1 compares z, 2 compares measures, and 3 compares both.
  constexpr int32_t kMatchZ = 1, kMatchM = 2;
  PointSet unmatched;
  if (!(match_mask & (kMatchZ | kMatchM))) return unmatched;
  PointMap<int32_t> ends;
  const auto see = [&](int32_t i) {
    // The first end seen at a place keeps its index, and later ends there are compared with that
    // one alone. With z of 5, 5 and 7 at one place, the third end marks it. A closed part meets
    // itself here, since both its ends share a place.
    const int32_t other = ends.try_emplace(source.points[i], i).first->second;
    if (((match_mask & kMatchZ) && source.z && source.z[i] != source.z[other]) ||
        ((match_mask & kMatchM) && source.m && source.m[i] != source.m[other])) {
      unmatched.insert(source.points[i]);
    }
  };
  for_each_part(source, [&](Range part) {
    see(part.first);
    see(part.end() - 1);
  });
  return unmatched;
}

// Splits lines at these points.
Points split(const Points& lines, const PointSet& places) {
  // Without places nothing is cut, which is also what happens when the mask has neither bit.
  if (places.empty()) return lines;
  Points result;
  for (size_t i = 0; i < lines.size(); ++i) {
    result.xy.push_back(lines.xy[i]);
    // Only a point with neighbours on both sides in its own part can be cut. A cut at an end would
    // leave a part of a single point.
    const bool inside = i > 0 && i + 1 < lines.size() && !is_separator(lines.xy[i]) &&
                        !is_separator(lines.xy[i - 1]) && !is_separator(lines.xy[i + 1]);
    if (!inside || !places.contains(lines.xy[i])) continue;
    // The point is written on both sides of the separator, so that each half keeps its end: A B C,
    // cut at B, becomes A B and B C.
    result.add_separator(false, false);
    result.xy.push_back(lines.xy[i]);
  }
  return result;
}

int32_t build_lines(const GX_SHAPE& source, bool join, int32_t match_mask, GX_SHAPE* target) {
  std::optional<Points> points = simple_lines(source, join);
  if (!points) return TQ_INVALID_SHAPE;
  // Cuts must come before the heights are filled in, because split copies x and y only. Joining
  // may have run a line through a place where z or measures jump, and the cut parts it there
  // again.
  if (join) points = split(*points, unmatched_ends(source, match_mask));
  Heights({&source}).fill(&*points, Heights::all_shafts);
  if (points->size() == 0) return TQ_INVALID_SHAPE;
  return deliver(source, GX_SIMPLE_LINE, *points, target);
}

// All rings that run one way, each as a part.
Points rings_running(const GX_SHAPE& lines, bool counter_clockwise) {
  Points rings;
  for_each_part(lines, [&](Range line) {
    const std::span ring(lines.points + line.first, static_cast<size_t>(line.count));
    // An open line gets the area 0 and drops out together with rings that enclose nothing. A
    // positive area counts as counter-clockwise.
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

// A closed line, and what it encloses.
struct Enclosed {
  Points area;
  bool is_exact;         // it does not touch itself, so that nothing was rounded
  bool is_alone = true;  // meets none that it does not lie within or around
  int32_t depth = 0;     // 0 for what lies within no other, 1 for what lies within those, and so on

  // The shape is made from this object's own points, so it must not be used after the area has
  // changed or gone.
  GX_SHAPE shape() { return borrow(area, entity_type_of(GX_AREA, area)); }
};

// Adds what one closed line encloses to the list. A line that passes as a simple ring is taken as
// it is, any other is mended first, which may move its points.
int32_t enclose(std::span<const GX_SYSTEM_POINT> line, std::vector<Enclosed>* all) {
  Enclosed made{{}, is_simple_ring(line)};
  made.area.begin_ring();
  made.area.xy.assign(line.begin(), line.end());
  const int32_t code = made.is_exact ? 0 : mend_areas(&made.area);
  if (!code) all->push_back(std::move(made));
  // A line that encloses nothing is left out without an error, while any other code goes back to
  // the caller and ends the build.
  return code == TQ_SHELL_WITHOUT_AREA ? 0 : code;
}

// What is cut off where rounding moved a crossing is less wide than a unit.
bool is_rounding(const GEOSGeometry* rest) {
  // A strip of length L and width w has the area L * w and a border of about 2 * L, so the test
  // asks whether w is at most about 1. A strip of 100 by 0.5 has 50 against 100.5 and passes, one
  // of 100 by 3 has 300 against 103 and does not. An empty rest passes with 0 against 0, and a
  // failed call counts as no rounding.
  double area = 0, length = 0;
  return GEOSArea_r(geos::context(), rest, &area) && GEOSLength_r(geos::context(), rest, &length) &&
         area <= length / 2;
}

// How the first of two areas lies to the second. kMixed takes in whatever is not clearly one of
// the others: areas that cross, touch from outside or are equal.
enum class Nesting { kApart, kWithin, kAround, kMixed };

Nesting nesting_of(const Enclosed& first, const Outline& first_border, const Enclosed& second,
                   const Outline& second_border) {
  const geos::Matrix matrix = relate(first_border, second_border, true);
  // Equal areas match both patterns, so that neither counts as the inner one by this test alone.
  const bool is_within = matrix.matches("T*F**F***"), is_around = matrix.matches("T*****FF*");
  // Apart means that not even the borders meet. Areas that touch go on and end as kMixed, so that
  // they are later joined properly.
  if (matrix.matches("FF*FF****")) return Nesting::kApart;
  if (is_within != is_around) return is_within ? Nesting::kWithin : Nesting::kAround;
  const bool is_exact = first.is_exact && second.is_exact;
  // Only a mended area can have been moved by rounding. If both are exact, or the insides do not
  // meet, or the areas are equal, there is nothing to forgive.
  if (is_within || is_exact || !matrix.matches("T********")) return Nesting::kMixed;
  const GX_SYSTEM_POINT offset = geos::offset_of(first.area);
  const geos::Geometry a = geos::make(first.area, offset), b = geos::make(second.area, offset);
  const auto covers = [](const geos::Geometry& one, const geos::Geometry& other) {
    // What is left of the other after this one is taken away, on a grid of whole units. If it is
    // no more than slivers, this one covers the other.
    const geos::Geometry rest(GEOSDifferencePrec_r(geos::context(), other.get(), one.get(), 1.0));
    return rest && is_rounding(rest.get());
  };
  // If each covers the other, or neither does, there is no telling which is the inner one.
  if (!a || !b || covers(a, b) == covers(b, a)) return Nesting::kMixed;
  return covers(b, a) ? Nesting::kWithin : Nesting::kAround;
}

void find_depths(std::vector<Enclosed>* all) {
  std::vector<GX_SHAPE> shapes;
  std::vector<Outline> borders;
  // Room is made beforehand so that no later push moves a shape that an Outline was already made
  // from.
  shapes.reserve(all->size());
  borders.reserve(all->size());
  for (Enclosed& one : *all) {
    shapes.push_back(one.shape());
    // The envelope must be filled in before the next line and the tree below read it.
    TqsNvelop(&shapes.back());
    borders.emplace_back(shapes.back(), shapes.back().envelope);
  }
  struct Pair {
    Enclosed &inner, &outer;
  };
  std::vector<Pair> pairs;
  const BoxTree boxes(all->size(), [&](size_t i) { return shapes[i].envelope; });
  find_meeting(boxes, boxes, [&](size_t i, size_t j) {
    // Looks at each pair once, and at no area together with itself.
    if (i >= j) return false;
    Enclosed &a = (*all)[i], &b = (*all)[j];
    const Nesting nesting = nesting_of(a, borders[i], b, borders[j]);
    if (nesting == Nesting::kWithin) pairs.push_back({a, b});
    if (nesting == Nesting::kAround) pairs.push_back({b, a});
    if (nesting == Nesting::kMixed) a.is_alone = b.is_alone = false;
    return false;
  });
  // Raises each inner area to at least one more than its outer one until a round changes nothing.
  // For A in B in C, with the pairs taken as A-B, A-C, B-C, the first round gives A 1 and B 1, the
  // second A 2, and the third stops. The limit on rounds ends the loop even if pairs should form a
  // circle.
  for (size_t round = 0, deeper = 1; deeper && round < all->size(); ++round) {
    deeper = 0;
    for (const Pair& pair : pairs) {
      if (pair.inner.depth > pair.outer.depth) continue;
      pair.inner.depth = pair.outer.depth + 1;
      ++deeper;
    }
  }
}

// All of them joined, or those of one depth. Null when GEOS fails, empty when there are none.
geos::Geometry join(const std::vector<Enclosed>& all, GX_SYSTEM_POINT offset, int32_t depth = -1) {
  Points areas;
  // Areas of one depth never lie in each other, so if all of them are alone they can stand side by
  // side without a union. Across all depths they may overlap, and the union is needed.
  bool are_apart = depth >= 0;
  for (const Enclosed& one : all) {
    if (depth >= 0 && one.depth != depth) continue;
    if (areas.size()) areas.add_separator(false, false);
    areas.add(one.area, {0, static_cast<int32_t>(one.area.size())});
    are_apart &= one.is_alone;
  }
  geos::Geometry result = geos::make(areas, offset);
  if (result && !are_apart) {
    result.reset(GEOSUnaryUnionPrec_r(geos::context(), result.get(), 1.0));
  }
  return result;
}

// What lies within another is a hole in it, what lies in the hole an area, and so on, however they
// touch. Null when GEOS fails.
geos::Geometry nest(std::vector<Enclosed>* all, GX_SYSTEM_POINT offset) {
  // The depths must be known before any level can be picked out.
  find_depths(all);
  geos::Geometry result = join(*all, offset, 0);
  for (int32_t depth = 1; result; ++depth) {
    const geos::Geometry level = join(*all, offset, depth);
    if (!level) return nullptr;
    // Depths have no gaps, since each one above 0 is one more than that of an area around it. The
    // first empty level is therefore the end.
    if (GEOSisEmpty_r(geos::context(), level.get()) == 1) break;
    // Odd depths are cut out and even ones added back. Squares with sides of 100, 60 and 20 in
    // each other give 10000 - 3600 + 400 = 6800.
    const auto combine = depth % 2 == 0 ? GEOSUnionPrec_r : GEOSDifferencePrec_r;
    result.reset(combine(geos::context(), result.get(), level.get(), 1.0));
  }
  return result;
}

// What lines enclose that cross or touch each other.
geos::Geometry faces(const GX_SHAPE& lines, GX_SYSTEM_POINT offset) {
  const geos::Geometry work = geos::linework(lines, offset);
  // Lines are first split where they cross, because areas are built only from lines that meet at
  // their ends. A null from any step is passed on.
  const geos::Geometry split = work ? noded(work.get()) : nullptr;
  return geos::Geometry(split ? GEOSBuildArea_r(geos::context(), split.get()) : nullptr);
}

// The lines of a shape: those that are closed, alone or end to end with others, and the rest.
struct Closed {
  explicit Closed(const GX_SHAPE& lines, GX_SYSTEM_POINT offset) {
    take(lines);
    if (open.size() == 0) return;
    const geos::Geometry work = geos::linework(borrow(open, GX_LINE), offset);
    const geos::Geometry joined(work ? GEOSLineMerge_r(geos::context(), work.get()) : nullptr);
    // If the merge fails, the open lines stay as they were.
    if (!joined) return;
    Points merged = shape::take(joined.get(), 1, offset);
    // Emptied first, or the pieces would be there twice, once alone and once merged.
    open = {};
    take(borrow(merged, GX_LINE));
  }
  // Adds to what is already there, so it may be called again with more lines, as build_from_all
  // does.
  void take(const GX_SHAPE& lines) {
    for_each_part(lines, [&](Range line) {
      const bool is_closed = lines.points[line.first] == lines.points[line.end() - 1];
      Points& to = is_closed ? closed : open;
      if (to.size()) to.add_separator(false, false);
      to.xy.insert(to.xy.end(), lines.points + line.first, lines.points + line.end());
    });
  }
  Points closed, open;
};

// Null when GEOS fails.
geos::Geometry build_from_all(const GX_SHAPE& lines, GX_SYSTEM_POINT offset) {
  Closed sorted(lines, offset);
  geos::Geometry beside;
  if (sorted.open.size()) {
    // What open lines enclose by themselves counts as closed lines do; what they add to those lies
    // beside.
    const geos::Geometry own = faces(borrow(sorted.open, GX_LINE), offset);
    beside = faces(lines, offset);
    if (!own || !beside) return nullptr;
    Points areas = take(own.get(), 2, offset);
    Points borders = lines_of(borrow(areas, GX_AREA));
    sorted.take(borrow(borders, GX_LINE));
  }
  std::vector<Enclosed> all;
  int32_t code = 0;
  for_each_part(borrow(sorted.closed, GX_LINE), [&](Range line) {
    // After the first error the remaining lines are passed over.
    if (!code) code = enclose(std::span(sorted.closed.xy).subspan(line.first, line.count), &all);
  });
  geos::Geometry result = code ? nullptr : nest(&all, offset);
  if (!result || !beside) return result;
  // Everything closed lines enclose, holes included. Taken from beside, it keeps the union below
  // from filling the holes again. For a square with an open line bulging from one side, beside
  // holds square and bulge, and only the bulge is left to add.
  const geos::Geometry covered = join(all, offset);
  if (!covered) return nullptr;
  beside.reset(GEOSDifferencePrec_r(geos::context(), beside.get(), covered.get(), 1.0));
  if (!beside) return nullptr;
  return geos::Geometry(GEOSUnionPrec_r(geos::context(), result.get(), beside.get(), 1.0));
}

int32_t build_areas(const GX_SHAPE& source, int32_t mode, bool dissolve, GX_SHAPE* target) {
  Points points = lines_of(source);
  const GX_SHAPE lines = borrow(points, GX_LINE | GX_MULTIPART);
  // One offset serves every geometry here and the way back, so that they can be combined with each
  // other.
  const GX_SYSTEM_POINT offset = geos::offset_of(source);
  geos::Geometry result;
  if (mode == TQ_BUILD_FROM_ALL_RINGS) {
    result = build_from_all(lines, offset);
  } else {
    Points rings = rings_running(lines, mode != TQ_BUILD_FROM_CLOCKWISE_RINGS);
    // Rings that may not be dissolved must be valid together as they stand. Otherwise faults and
    // overlaps are left for the join to settle.
    if (!dissolve) {
      if (int32_t code = check_points(GX_AREA, &rings)) return code;
    }
    result = join(&rings, offset);
  }
  // In this mode the rings that run the other way are holes, cut only after the outer rings have
  // been joined.
  if (result && mode == TQ_BUILD_COUNTER_CLOCKWISE) {
    Points rings = rings_running(lines, false);
    if (rings.size()) {
      const geos::Geometry holes = join(&rings, offset);
      if (!holes) return TQ_INVALID_SHAPE;
      result.reset(GEOSDifferencePrec_r(geos::context(), result.get(), holes.get(), 1.0));
    }
  }
  if (!result) return TQ_INVALID_SHAPE;
  Points areas = take(result.get(), 2, offset);
  Heights({&source}).fill(&areas);
  return deliver(source, GX_AREA, areas, target);
}

}  // namespace
}  // namespace kob::shape

int32_t TqShapeBuild(const GX_SHAPE* source, int32_t mode, int32_t dissolve, int32_t match_mask,
                     GX_SHAPE* target) {
  using namespace kob::shape;
  if (int32_t code = check_source(source)) return code;
  if (int32_t code = check_target(target)) return code;
  if (mode < TQ_BUILD_SIMPLE_LINES || mode > TQ_BUILD_FROM_CLOCKWISE_RINGS) return TQ_BAD_VALUE;
  return guarded([&]() {
    // A nil source gives a nil target in every mode, so this comes before the test for points.
    if (TqShapeIsNil(source)) return deliver(*source, GX_NIL, {}, target);
    if (TqShapeIsPoint(source)) return TQ_INCOMPATIBLE_TYPES;
    // For simple lines the dissolve flag says whether to join them. The match mask has no effect
    // on areas.
    return mode == TQ_BUILD_SIMPLE_LINES ? build_lines(*source, dissolve != 0, match_mask, target)
                                         : build_areas(*source, mode, dissolve != 0, target);
  });
}
