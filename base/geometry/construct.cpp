// New geometries from points, and the rules that they must keep.
#include <algorithm>
#include <cstring>
#include <string_view>

#include "base/geometry/geos.h"
#include "base/geometry/reason.h"
#include "base/geometry/simple_ring.h"

namespace kob::shape {
namespace {

// A view of the caller's arrays that owns nothing, so they must outlive it. `part_offsets` may be
// null for a single part, `z` and `m` are null when absent, and empty `rings` means that they are
// still to be looked for.
struct Input {
  int32_t num_pts, num_parts;
  const int32_t* part_offsets;
  const GX_POINT* points;
  const double *z, *m;
  std::span<const int32_t> rings = {};

  // The last part ends with the points: of 10 points with offsets {0, 4}, part 0 ends at 4 and
  // part 1 at 10. A single part never reads the offsets, which may be null.
  int32_t part_end(int32_t part) const {
    return part + 1 < num_parts ? part_offsets[part + 1] : num_pts;
  }
};

// The result points into `points`, which must stay alive and unchanged in size while it is used.
// Empty z or m become null, which is how `convert` knows that there are none.
Input input_of(const PlanePoints& points) {
  return {static_cast<int32_t>(points.xy.size()),
          static_cast<int32_t>(points.parts.size()),
          points.parts.data(),
          points.xy.data(),
          points.z.empty() ? nullptr : points.z.data(),
          points.m.empty() ? nullptr : points.m.data(),
          points.rings};
}

// `fewest` counts the points of all parts together, not of each. Offsets must rise strictly, so
// that no part is empty: with {0, 4, 4} the third is refused, since 4 is less than 4 + 1.
int32_t check_input(const Input& in, int32_t fewest, const GX_SHAPE* target) {
  if (int32_t code = check_target(target)) return code;
  if (!in.points) return TQ_NULL_POINTER;
  if (in.num_pts < fewest) return TQ_TOO_FEW_POINTS;
  if (in.num_parts < 1 || in.num_parts > in.num_pts) return TQ_WRONG_NUMBER_OF_PARTS;
  if (in.num_parts > 1 && !in.part_offsets) return TQ_BAD_PART_OFFSET;
  for (int32_t i = 0; in.part_offsets && i < in.num_parts; ++i) {
    const int32_t least = i == 0 ? 0 : in.part_offsets[i - 1] + 1;
    if (in.part_offsets[i] < least || in.part_offsets[i] >= in.num_pts) return TQ_BAD_PART_OFFSET;
  }
  // The loop lets the first offset be any number from 0 up, but points before it would belong to
  // no part.
  return in.part_offsets && in.part_offsets[0] != 0 ? TQ_BAD_PART_OFFSET : 0;
}

// Points in system units, with separators between the parts.
int32_t convert(const Input& in, const GX_COORDREF& coordref, Points* result) {
  const size_t count = in.num_pts;
  Points flat;
  flat.xy.resize(count);
  if (in.z) flat.z.resize(count);
  if (in.m) flat.m.resize(count);
  if (int32_t code = TqsSimplePointsToSystem(&coordref, in.num_pts, in.points, in.z, in.m,
                                             flat.xy.data(), flat.z.data(), flat.m.data())) {
    return code;
  }
  // Without separators to put in, the converted list is already the result.
  if (in.num_parts == 1) {
    *result = std::move(flat);
    return 0;
  }
  // Each part after the first gets a separator before it, so point i of the caller, lying in part
  // p, ends up at i + p. `convert_area` counts on this shift.
  for (int32_t part = 0; part < in.num_parts; ++part) {
    const int32_t first = in.part_offsets[part];
    if (part > 0) result->add_separator(in.z, in.m);
    result->add(flat, {first, in.part_end(part) - first});
  }
  return 0;
}

// The rings of an area whose caller gives one list of points. They are looked for before rounding,
// which can let a ring pass its first point once more. Empty when one is closed by rounding alone.
std::vector<int32_t> exact_rings(const Input& in) {
  std::vector<int32_t> rings;
  for (int32_t part = 0; part < in.num_parts; ++part) {
    const int32_t end = in.part_end(part);
    // These starts count the caller's points, without separators. The offsets are read from the
    // second part on only, as they may be null for one part.
    for (int32_t first = part > 0 ? in.part_offsets[part] : 0; first < end;) {
      rings.push_back(first);
      first = ring_end(in.points, first, end);
      // 0 can't be the start of a next ring, so it serves as the sign that none was closed. One
      // open ring discards all that were found, and `convert_area` then searches the rounded
      // points instead.
      if (first == 0) return {};
    }
  }
  return rings;
}

// The rings come from the best source there is: those the caller knows, then those of his exact
// points, and at last those of the rounded points. The last are found in the result itself and
// need no shift.
int32_t convert_area(const Input& in, const GX_COORDREF& coordref, Points* result) {
  if (int32_t code = convert(in, coordref, result)) return code;
  result->rings =
      in.rings.empty() ? exact_rings(in) : std::vector(in.rings.begin(), in.rings.end());
  if (result->rings.empty()) {
    find_rings(result);
    return 0;
  }
  // Moves the starts from the caller's count to that of the result. With offsets {0, 5}, the rings
  // {0, 5, 9} become {0, 6, 10}. `part` never goes back, so the starts must be in rising order.
  int32_t part = 0;
  for (int32_t& ring : result->rings) {
    while (part + 1 < in.num_parts && ring >= in.part_offsets[part + 1]) ++part;
    ring += part;  // the separators before it
  }
  return 0;
}

// Was the area valid before its points were rounded? `rounded` tells its rings.
bool was_valid(const Input& in, const Points& rounded) {
  // A closed ring needs four points, the first being repeated at the end, so a shorter one settles
  // the answer without GEOS.
  bool has_corners = true;
  for_each_known_ring(rounded, [&](Range ring, bool) { has_corners &= ring.count > 3; });
  if (!has_corners) return false;
  std::vector<GX_POINT> exact;
  // Puts an empty place at each separator, so that `exact[i]` belongs to `rounded.xy[i]`. This
  // holds only while `rounded` has all the caller's points in their first order, with no ring
  // turned or mended yet.
  const GX_POINT* next = in.points;
  for (const GX_SYSTEM_POINT& point : rounded.xy) {
    exact.push_back(is_separator(point) ? GX_POINT{} : *next++);
  }
  const geos::Geometry area = geos::make(rounded, [&](int32_t i) { return exact[i]; });
  // GEOS answers 2 when it fails, so only a plain 1 counts as valid.
  return area && GEOSisValid_r(geos::context(), area.get()) == 1;
}

// One such part condemns the whole shape. The test is made on stored units, since rounding can
// bring different points together.
int32_t check_lines(const GX_SHAPE& shape) {
  int32_t code = 0;
  for_each_part(shape, [&](Range part) {
    if (is_one_place(shape, part)) code = TQ_TOO_FEW_POINTS;
  });
  return code;
}

// What GEOS answers where it has no memory to find out: it is no fault of the shape.
constexpr char kFailed = 2;

// The quick test can only acquit a single part. When it says no, or there are several parts, GEOS
// has the last word.
int32_t check_simple(const GX_SHAPE& shape) {
  if (int32_t code = check_lines(shape)) return code;
  if (!(shape.entity_type & GX_MULTIPART) &&
      is_simple_line({shape.points, static_cast<size_t>(shape.num_points)})) {
    return 0;
  }
  const geos::Geometry geometry = geos::make(shape, geos::offset_of(shape));
  if (!geometry) return TQ_OUT_OF_MEMORY;
  const char is_simple = GEOSisSimple_r(geos::context(), geometry.get());
  if (is_simple == kFailed) return TQ_OUT_OF_MEMORY;
  return is_simple ? 0 : TQ_SELF_INTERSECTING;
}

// What GEOS has against an area, and where.
int32_t geos_verdict(const GEOSGeometry* geometry, GX_SYSTEM_POINT offset,
                     int32_t self_intersection) {
  // `self_intersection` is the code for every reason that the table doesn't list, which lets
  // `check_area` ask about the same geometry twice and get different names for a crossing.
  const char is_valid = GEOSisValid_r(geos::context(), geometry);
  if (is_valid == kFailed) return TQ_OUT_OF_MEMORY;
  if (is_valid) return 0;
  char* reason = nullptr;
  GEOSGeometry* found = nullptr;
  if (GEOSisValidDetail_r(geos::context(), geometry, 0, &reason, &found) == kFailed)
    return TQ_OUT_OF_MEMORY;
  // Takes over the point that GEOS allocated, so that each return below frees it.
  const geos::Geometry place(found);
  const std::string_view text = reason ? reason : "";
  struct Reason {
    const char* start;
    int32_t code;
  };
  constexpr Reason kReasons[] = {
      {"Hole lies outside shell", TQ_HOLE_OUTSIDE_SHELL},
      {"Holes are nested", TQ_RINGS_OVERLAP},
      {"Nested shells", TQ_PARTS_OVERLAP},
      {"Interior is disconnected", TQ_RINGS_OVERLAP},
      {"Duplicate Rings", TQ_RINGS_OVERLAP},
      {"Too few points", TQ_TOO_FEW_POINTS},
      {"Ring is not closed", TQ_NOT_CLOSED},
  };
  int32_t code = self_intersection;
  for (const Reason& known : kReasons) {
    if (text.starts_with(known.start)) code = known.code;
  }
  // `text` looks into `reason`, so this must come after the last comparison.
  GEOSFree_r(geos::context(), reason);
  double x = 0, y = 0;
  if (!place || GEOSGeomGetX_r(geos::context(), place.get(), &x) != 1 ||
      GEOSGeomGetY_r(geos::context(), place.get(), &y) != 1) {
    return code;
  }
  // The geometry was built relative to `offset`, which is added back to get system units: with an
  // offset of 1000 and an x of 12.4, the place is 1012.
  return refuse_at(code, {offset.x + std::llrint(x), offset.y + std::llrint(y)});
}

// Do all points lie in one line?
bool is_flat(std::span<const GX_SYSTEM_POINT> ring) {
  // Needs at least one point. The line runs through the first point and the next that differs from
  // it; if none differs, the ring is a single place and flat as well.
  const GX_SYSTEM_POINT& a = ring[0];
  const auto b = std::ranges::find_if(ring, [&](const GX_SYSTEM_POINT& p) { return !(p == a); });
  return b == ring.end() ||
         std::ranges::all_of(ring, [&](const GX_SYSTEM_POINT& p) { return side(a, *b, p) == 0; });
}

// `wrong_direction` is only ever set, never cleared, so the caller must start it as false.
int32_t check_rings(const GX_SHAPE& shape, bool* wrong_direction) {
  int32_t code = 0;
  for_each_part(shape, [&](Range part) {
    int32_t covered = 0;
    for_each_ring(shape, part, [&](Range ring) {
      const std::span points(shape.points + ring.first, static_cast<size_t>(ring.count));
      // Zero alone proves little: the bow tie (0,0), (2,2), (2,0), (0,2), (0,0) has halves that
      // cancel out, yet (2,0) is off the line through the first two points.
      const double area = twice_area(points);
      // Without an area, but not in one line, it crosses itself: GEOS tells where.
      if (area == 0 && is_flat(points)) code = TQ_SHELL_WITHOUT_AREA;
      // `covered` is 0 only at the first ring of a part, its shell, which must have a positive
      // area. The holes after it must not.
      if ((area > 0) != (covered == 0)) *wrong_direction = true;
      covered += ring.count;
    });
    // Points left over at the end of a part closed no ring. This outranks a flat ring found
    // before.
    if (covered != part.count) code = TQ_NOT_CLOSED;
  });
  return code;
}

// Most areas are a single ring that touches itself nowhere, which is found out much faster than all
// that GEOS looks at.
bool is_plain(const GX_SHAPE& shape) {
  // A shell with a hole ends before the last point, so it fails here and goes to GEOS.
  return !(shape.entity_type & GX_MULTIPART) &&
         ring_end(shape.points, 0, shape.num_points) == shape.num_points &&
         is_simple_ring({shape.points, static_cast<size_t>(shape.num_points)});
}

// The ring checks come first, as they are cheap and the later steps build on closed rings.
int32_t check_area(const GX_SHAPE& shape, bool* wrong_direction) {
  if (int32_t code = check_rings(shape, wrong_direction)) return code;
  if (is_plain(shape)) return 0;
  const GX_SYSTEM_POINT offset = geos::offset_of(shape);
  const geos::Geometry whole = geos::make(shape, offset);
  if (!whole) return TQ_OUT_OF_MEMORY;
  const int32_t verdict = geos_verdict(whole.get(), offset, TQ_SELF_INTERSECTING);
  if (verdict != TQ_SELF_INTERSECTING) return verdict;
  // A crossing in the whole may lie within one part or between two. Each part is therefore looked
  // at alone, and the first with a fault of its own decides. The parts still belong to `whole` and
  // must not be freed.
  const int parts = GEOSGetNumGeometries_r(geos::context(), whole.get());
  for (int i = 0; i < parts; ++i) {
    if (int32_t code = geos_verdict(GEOSGetGeometryN_r(geos::context(), whole.get(), i), offset,
                                    TQ_SELF_INTERSECTING)) {
      return code;
    }
  }
  if (parts < 2) return verdict;
  // Parts that are good by themselves cross each other, where the first look found it.
  return geos_verdict(whole.get(), offset, TQ_PARTS_OVERLAP);
}

int32_t multipart(int32_t type, int32_t num_parts) {
  return num_parts > 1 ? type | GX_MULTIPART : type;
}

// The points are gathered in a local list and reach the target only through `set_checked`, after
// they have passed.
int32_t generate_lines(int32_t type, const Input& in, GX_SHAPE* target) {
  return guarded([&] {
    if (int32_t code = check_input(in, 2, target)) return code;
    Points points;
    if (int32_t code = convert(in, *target->coordref, &points)) return code;
    return set_checked(target, type, &points);
  });
}

// At least four points, the fewest that close a triangle. An area that breaks a rule gets a second
// try, but only if the caller's exact points were valid.
int32_t generate_area(const Input& in, GX_SHAPE* target) {
  return guarded([&] {
    if (int32_t code = check_input(in, 4, target)) return code;
    Points points;
    if (int32_t code = convert_area(in, *target->coordref, &points)) return code;
    const int32_t fault = set_checked(target, GX_AREA, &points);
    if (!is_rule(fault) || fault == TQ_NOT_CLOSED) return fault;
    // Only rounding may be mended: what the caller got wrong he must know.
    Points again;
    // Converted afresh because `set_checked` may have turned rings in the first list, whose points
    // would no longer match the caller's one by one in `was_valid`.
    if (int32_t code = convert_area(in, *target->coordref, &again)) return code;
    if (!was_valid(in, again)) return fault;
    // The mended area is checked like any other, so mending can still end in a refusal.
    if (int32_t code = mend_areas(&again)) return code;
    return set_checked(target, GX_AREA, &again);
  });
}

}  // namespace

// Parametric and empty shapes pass unseen. Only areas touch `wrong_direction`, and a ring in the
// wrong direction is no fault in the returned code: the caller decides what it means.
int32_t check_geometry(const GX_SHAPE& shape, bool* wrong_direction) {
  if (is_parametric(shape) || shape.num_points == 0) return 0;
  if (!shape.points) return TQ_INVALID_SHAPE;
  switch (base_type(shape)) {
    case GX_POINT_SHAPE:
      return 0;
    case GX_LINE:
      return check_lines(shape);
    case GX_SIMPLE_LINE:
      return check_simple(shape);
    case GX_AREA:
      return check_area(shape, wrong_direction);
    default:
      return TQ_BAD_ENTITY_TYPE;
  }
}

// The shape points into the vectors of `points`, so it is good only until they are resized or
// destroyed. It has no reference yet; those who need one set it afterwards.
GX_SHAPE borrow(Points& points, int32_t entity_type) {
  GX_SHAPE shape{};
  shape.points = points.xy.data();
  shape.z = points.has_z() ? points.z.data() : nullptr;
  shape.m = points.has_m() ? points.m.data() : nullptr;
  shape.num_points = static_cast<int32_t>(points.size());
  shape.entity_type = static_cast<int16_t>(entity_type);
  return shape;
}

// Makes shells positive and holes not, the directions that `check_rings` expects. Rings are
// reversed in place, so their starts remain right.
void turn_rings(Points* points) {
  if (points->rings.empty()) find_rings(points);
  for_each_known_ring(*points, [&](Range ring, bool is_shell) {
    if ((twice_area(std::span(points->xy).subspan(ring.first, ring.count)) > 0) != is_shell) {
      points->reverse(ring);
    }
  });
}

int32_t entity_type_of(int32_t base_type, const Points& points) {
  if (points.size() == 0) return GX_NIL;
  // The 2 stands for any number of parts above one: a single separator is enough to tell.
  return multipart(base_type, std::ranges::any_of(points.xy, is_separator) ? 2 : 1);
}

// Changes the points of an area in place, rings first and then their directions. That is why the
// direction flag of the check can be ignored here.
int32_t check_points(int32_t base_type, Points* points) {
  if (base_type == GX_AREA) {
    if (int32_t code = settle_rings(points)) return code;
    turn_rings(points);
  }
  bool ignored = false;
  return check_geometry(borrow(*points, entity_type_of(base_type, *points)), &ignored);
}

int32_t set_checked(GX_SHAPE* target, int32_t base_type, Points* points) {
  if (int32_t code = check_points(base_type, points)) {
    // A refusal is noted in system units, which mean a place only together with the reference of
    // the target.
    locate_refusal(target->coordref);
    return code;
  }
  return set_points(target, entity_type_of(base_type, *points), *points);
}

// Rests on the order of the numbers: the codes of all rules must lie from TQ_SELF_INTERSECTING up
// to TQ_RINGS_OVERLAP, and no other code between them.
bool is_rule(int32_t fault) {
  return fault <= TQ_RINGS_OVERLAP && fault >= TQ_SELF_INTERSECTING;
}

int32_t build(int32_t base_type, const PlanePoints& points, GX_SHAPE* target) {
  const Input in = input_of(points);
  if (in.num_pts == 0) return TqShapeMakeNil(target);
  switch (base_type) {
    case GX_POINT_SHAPE:
      return TqShapeGeneratePoint(in.num_pts, in.points, in.z, in.m, target);
    case GX_AREA:
      return generate_area(in, target);
    case GX_SIMPLE_LINE:
      // A simple line that crosses itself is built once more as an ordinary line, which may do so.
      // Any other answer, success included, is final.
      if (int32_t code = generate_lines(GX_SIMPLE_LINE, in, target); code != TQ_SELF_INTERSECTING) {
        return code;
      }
      [[fallthrough]];
    default:
      return generate_lines(GX_LINE, in, target);
  }
}

int32_t build_repaired(int32_t base_type, const PlanePoints& points, int32_t fault,
                       GX_SHAPE* target) {
  // Only broken rules can be repaired; any other fault goes back unchanged.
  if (!is_rule(fault)) return fault;
  const Input in = input_of(points);
  if (int32_t code = check_input(in, 1, target)) return code;
  Points converted;
  // Unlike `generate_area`, this mends without asking whether the exact points were valid.
  if (base_type == GX_AREA) {
    if (int32_t code = convert_area(in, *target->coordref, &converted)) return code;
    if (int32_t code = mend_areas(&converted)) return code;
    return set_checked(target, GX_AREA, &converted);
  }
  if (int32_t code = convert(in, *target->coordref, &converted)) return code;
  // Borrows from `converted`, which must live until the repair returns. The shape takes the
  // reference its units were made with, and the target's own feature_id.
  GX_SHAPE broken = borrow(converted, entity_type_of(base_type, converted));
  TqsShapeSetActive(&broken);
  broken.coordref = target->coordref;
  broken.feature_id = target->feature_id;
  return TqShapeRepair(&broken, target);
}

}  // namespace kob::shape

using namespace kob::shape;

int32_t TqShapeGeneratePoint(int32_t num_pts, const GX_POINT* points, const double* z,
                             const double* m, GX_SHAPE* target) {
  return guarded([&] {
    const Input in{num_pts, 1, nullptr, points, z, m};
    if (int32_t code = check_input(in, 1, target)) return code;
    Points flat;
    if (int32_t code = convert(in, *target->coordref, &flat)) return code;
    if (num_pts == 1) return set_points(target, GX_POINT_SHAPE, flat);
    // Each point is a part of its own.
    Points parts;
    // Three points become five entries: point, separator, point, separator, point. z and m grow in
    // step with xy, so that one index serves all of them.
    for (int32_t i = 0; i < num_pts; ++i) {
      if (i > 0) parts.add_separator(z, m);
      parts.xy.push_back(flat.xy[i]);
      if (z) parts.z.push_back(flat.z[i]);
      if (m) parts.m.push_back(flat.m[i]);
    }
    return set_points(target, GX_POINT_SHAPE | GX_MULTIPART, parts);
  });
}

int32_t TqShapeGenerateLine(int32_t num_pts, int32_t num_parts, const int32_t* part_offsets,
                            const GX_POINT* points, const double* z, const double* m,
                            GX_SHAPE* target) {
  return generate_lines(GX_LINE, {num_pts, num_parts, part_offsets, points, z, m}, target);
}

int32_t TqShapeGenerateSimpleLine(int32_t num_pts, int32_t num_parts, const int32_t* part_offsets,
                                  const GX_POINT* points, const double* z, const double* m,
                                  GX_SHAPE* target) {
  return generate_lines(GX_SIMPLE_LINE, {num_pts, num_parts, part_offsets, points, z, m}, target);
}

int32_t TqShapeGeneratePolygon(int32_t num_pts, int32_t num_parts, const int32_t* part_offsets,
                               const GX_POINT* points, const double* z, const double* m,
                               GX_SHAPE* target) {
  return generate_area({num_pts, num_parts, part_offsets, points, z, m}, target);
}

int32_t TqShapeGenerateRectangle(const GX_ENVELOPE* rect, GX_SHAPE* target) {
  if (int32_t code = check_target(target)) return code;
  if (!rect) return TQ_NULL_POINTER;
  // Written as a negation so that a NaN, for which each comparison is false, is refused too. A box
  // without width or height passes here and is left to the rules for areas.
  if (!(rect->minx <= rect->maxx && rect->miny <= rect->maxy)) return TQ_BAD_ENVELOPE;
  const GX_POINT corners[] = {{rect->minx, rect->miny},
                              {rect->maxx, rect->miny},
                              {rect->maxx, rect->maxy},
                              {rect->minx, rect->maxy},
                              {rect->minx, rect->miny}};
  return TqShapeGeneratePolygon(5, 1, nullptr, corners, nullptr, nullptr, target);
}

int32_t TqShapeGenerateFromPart(const GX_SHAPE* source, int32_t part, GX_SHAPE* target) {
  return guarded([&]() {
    if (int32_t code = check_source(source)) return code;
    if (int32_t code = check_target(target)) return code;
    const std::vector<Range> parts = parts_of(*source);
    // Parts are counted from 1 by the caller, but from 0 in the vector.
    if (part < 1 || static_cast<size_t>(part) > parts.size()) return TQ_NO_SUCH_PART;
    Points points;
    points.add(*source, parts[part - 1]);
    // With equal references the units can be taken over as they are. One part never contains a
    // separator, so the base type is enough.
    if (TqCoordRefIsEqual(source->coordref, target->coordref)) {
      return set_points(target, base_type(*source), points);
    }
    // These units mean another place in the target's reference.
    GX_SHAPE view = borrow(points, base_type(*source));
    TqsShapeSetActive(&view);
    view.coordref = source->coordref;
    view.feature_id = target->feature_id;
    return TqShapeChangeCoordRef(&view, target->coordref, nullptr, target);
  });
}

// A fault comes before a wrong direction, which by itself makes the shape invalid here, while
// `TqShapeTest` has a code of its own for it.
int32_t TqsShapeVerify(const GX_SHAPE* shape) {
  if (!shape) return TQ_NULL_SHAPE;
  return guarded([&] {
    bool wrong_direction = false;
    const int32_t code = check_geometry(*shape, &wrong_direction);
    locate_refusal(shape->coordref);
    return code ? code : wrong_direction ? static_cast<int32_t>(TQ_INVALID_SHAPE) : 0;
  });
}

int32_t TqShapeTest(const GX_SHAPE* shape, int32_t* needs_reordering) {
  if (int32_t code = check_source(shape)) return code;
  return guarded([&] {
    bool wrong_direction = false;
    const int32_t code = check_geometry(*shape, &wrong_direction);
    locate_refusal(shape->coordref);
    // Written even when a fault is returned, but left alone when `check_source` refuses the shape.
    if (needs_reordering) *needs_reordering = wrong_direction;
    return code ? code : wrong_direction ? static_cast<int32_t>(TQ_NEEDS_REORDERING) : 0;
  });
}

int32_t TqShapeMakeNil(GX_SHAPE* shape) {
  if (int32_t code = check_target(shape)) return code;
  return set_points(shape, GX_NIL, {});
}

// Only the reference is replaced. The stored units stay as they are and may then mean other
// places; `TqShapeChangeCoordRef` is the call for moving a shape to another reference.
int32_t TqShapeSetCoordRef(GX_SHAPE* shape, const GX_COORDREF* coordref) {
  if (int32_t code = check_target(shape)) return code;
  return TqCoordRefDuplicate(coordref, shape->coordref);
}
