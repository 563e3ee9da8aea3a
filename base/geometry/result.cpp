/*
 * Passes points through GEOS and back to mend areas and lines, then puts them into shapes. Points
 * go out relative to an offset and come back through take(), which adds the offset again and
 * rounds to whole units. Only x and y make that trip, so Heights fills in the rest from the old
 * points, which must stay in place until then. deliver() writes a result into a target, while
 * ShapeArray gathers several and hands them to the caller at the end.
 */
#include "base/geometry/result.h"

#include <algorithm>
#include <cstdlib>

#include "base/geometry/heights.h"

namespace kob::shape {
namespace {

// The geometry lies relative to the offset, so each coordinate is rounded first and then moved
// back: an x of 2.6 with an offset of 1000 becomes 1003.
void take_points(const GEOSGeometry* line, GX_SYSTEM_POINT offset, Points* points) {
  const GEOSContextHandle_t context = geos::context();
  const GEOSCoordSequence* sequence = GEOSGeom_getCoordSeq_r(context, line);
  unsigned count = 0;
  GEOSCoordSeq_getSize_r(context, sequence, &count);
  for (unsigned i = 0; i < count; ++i) {
    double x = 0, y = 0;
    GEOSCoordSeq_getXY_r(context, sequence, i, &x, &y);
    points->xy.push_back({offset.x + std::llrint(x), offset.y + std::llrint(y)});
  }
}

// Collections are walked member by member, however deeply they are nested. Members of another
// dimension are left out, so a line among the polygons doesn't get into an area.
void take_members(const GEOSGeometry* geometry, int dimension, GX_SYSTEM_POINT offset,
                  Points* points) {
  const GEOSContextHandle_t context = geos::context();
  if (GEOSisEmpty_r(context, geometry) != 0) return;
  const int type = GEOSGeomTypeId_r(context, geometry);
  if (type >= GEOS_MULTIPOINT) {
    const int count = GEOSGetNumGeometries_r(context, geometry);
    for (int i = 0; i < count; ++i) {
      take_members(GEOSGetGeometryN_r(context, geometry, i), dimension, offset, points);
    }
    return;
  }
  if (GEOSGeom_getDimensions_r(context, geometry) != dimension) return;
  // The separator has no height or measure, for these points have none yet. It stands between
  // members only, never before the first.
  if (points->size()) points->add_separator(false, false);
  if (type != GEOS_POLYGON) return take_points(geometry, offset, points);
  // Ring starts are noted as the points go in, shell first and then its holes, so nobody has to
  // find them again from the coordinates.
  points->begin_ring();
  take_points(GEOSGetExteriorRing_r(context, geometry), offset, points);
  const int holes = GEOSGetNumInteriorRings_r(context, geometry);
  for (int i = 0; i < holes; ++i) {
    points->begin_ring();
    take_points(GEOSGetInteriorRingN_r(context, geometry, i), offset, points);
  }
}

}  // namespace

Points lines_of(const GX_SHAPE& source) {
  Points points;
  const auto add = [&](Range line) {
    if (points.size()) points.add_separator(source.z, source.m);
    points.add(source, line);
  };
  for_each_part(source, [&](Range part) {
    base_type(source) == GX_AREA ? for_each_ring(source, part, add) : add(part);
  });
  return points;
}

Points take(const GEOSGeometry* geometry, int dimension, GX_SYSTEM_POINT offset) {
  Points points;
  take_members(geometry, dimension, offset, &points);
  if (dimension == 2) turn_rings(&points);
  return points;
}

// Two steps: the first resolves crossings, the second moves the result to a grid of 1.0, so that
// the rounding in take_points() has next to nothing left to move. Flags of 0 ask GEOS to keep the
// result valid on that grid.
geos::Geometry valid_areas(const GEOSGeometry* areas) {
  const GEOSContextHandle_t context = geos::context();
  const std::unique_ptr<GEOSMakeValidParams, void (*)(GEOSMakeValidParams*)> params(
      GEOSMakeValidParams_create_r(context),
      [](GEOSMakeValidParams* p) { GEOSMakeValidParams_destroy_r(geos::context(), p); });
  if (!params) return nullptr;
  GEOSMakeValidParams_setMethod_r(context, params.get(), GEOS_MAKE_VALID_STRUCTURE);
  const geos::Geometry valid(GEOSMakeValidWithParams_r(context, areas, params.get()));
  return geos::Geometry(valid ? GEOSGeom_setPrecision_r(context, valid.get(), 1.0, 0) : nullptr);
}

// The points change only in the last step. Until then a failure leaves them as they were, and
// `source`, which borrows them, can still lend its heights to the new corners.
int32_t mend_areas(Points* points) {
  const GX_SYSTEM_POINT offset = geos::offset_of(*points);
  const geos::Geometry raw = geos::make(*points, offset);
  const geos::Geometry valid = raw ? valid_areas(raw.get()) : nullptr;
  if (!valid) return TQ_INVALID_SHAPE;
  Points mended = take(valid.get(), 2, offset);
  if (mended.size() == 0) return TQ_SHELL_WITHOUT_AREA;
  const GX_SHAPE source = borrow(*points, GX_AREA);
  Heights({&source}).fill(&mended);
  *points = std::move(mended);
  return 0;
}

// Each line counts both its ends, so a ring that nothing else meets has 2 at its place. With one
// more line ending there it is 3, and the ring is cut even when `all` is false.
Points open_rings(const Points& lines, bool all) {
  Points copy = lines, result;
  const GX_SHAPE view = borrow(copy, GX_LINE);
  PointMap<int32_t> ends;
  for_each_part(view, [&](Range line) {
    ++ends[lines.xy[line.first]];
    ++ends[lines.xy[line.end() - 1]];
  });
  const auto add = [&](Range line) {
    if (result.size()) result.add_separator(lines.has_z(), lines.has_m());
    result.add(lines, line);
  };
  for_each_part(view, [&](Range line) {
    const GX_SYSTEM_POINT& first = lines.xy[line.first];
    const bool is_ring = first == lines.xy[line.end() - 1];
    if (!is_ring || (!all && ends[first] == 2)) return add(line);
    // The cut is at the first point that differs from the start, so neither half is a single
    // place. A ring p, a, b, p becomes p, a and a, b, p; both hold a, so they still join. A line
    // whose points are all the same is passed on whole.
    int32_t other = line.first;
    while (other < line.end() && lines.xy[other] == first) ++other;
    if (other == line.end()) return add(line);
    add({line.first, other + 1 - line.first});
    add({other, line.end() - other});
  });
  return result;
}

geos::Geometry noded(const GEOSGeometry* lines) {
  return geos::Geometry(GEOSUnaryUnionPrec_r(geos::context(), lines, 1.0));
}

// First all crossings become ends, then merging joins lines again where just two meet. Rings that
// merging has closed may still be touched at their start by others, so open_rings() comes last.
std::optional<Points> simple_lines(const GX_SHAPE& source, bool join) {
  const GX_SYSTEM_POINT offset = geos::offset_of(source);
  const geos::Geometry lines = geos::linework(source, offset);
  geos::Geometry result = lines ? noded(lines.get()) : nullptr;
  // The merge has read the old geometry by the time reset() frees it. If it fails, the null is
  // caught below.
  if (result && join) result.reset(GEOSLineMerge_r(geos::context(), result.get()));
  // Where others end on a ring's end they would touch it in its midst, for it has no ends.
  if (!result) return std::nullopt;
  return open_rings(take(result.get(), 1, offset), false);
}

// Lines that are only one place are dropped, and TQ_TOO_FEW_POINTS says that none remained. Only
// simple lines that still have a fault go through GEOS; ordinary lines may cross and keep their
// points as they are.
int32_t mend_lines(int32_t base_type, Points* points) {
  Points kept;
  for_each_part(borrow(*points, GX_LINE), [&](Range line) {
    if (is_one_place(borrow(*points, GX_LINE), line)) return;
    if (kept.size()) kept.add_separator(points->has_z(), points->has_m());
    kept.add(*points, line);
  });
  if (kept.size() == 0) return TQ_TOO_FEW_POINTS;
  const GX_SHAPE source = borrow(kept, entity_type_of(base_type, kept));
  if (base_type == GX_SIMPLE_LINE && line_type(kept) == GX_LINE) {
    std::optional<Points> simple = simple_lines(source, true);
    if (!simple) return TQ_INVALID_SHAPE;
    // `source` borrows `kept`, so `kept` may be replaced only after the heights are filled in.
    Heights({&source}).fill(&*simple, Heights::all_shafts);
    kept = std::move(*simple);
  }
  *points = std::move(kept);
  return 0;
}

// `made` owns the shape as soon as it exists, so it is freed even when set_points() fails.
int32_t make(const GX_SHAPE& source, int32_t base_type, const Points& points, MadeShape* made) {
  GX_SHAPE* shape = nullptr;
  if (int32_t code = TqShapeCreate(source.coordref, &shape)) return code;
  made->reset(shape);
  return set_points(shape, entity_type_of(base_type, points), points);
}

// With equal references the points go straight into the target. Otherwise a new shape is made in
// the source's reference and exchanged with the target only once it is complete, so a failure in
// make() leaves the target untouched. The new shape takes the target's feature id first; callers
// that want the source's id set it afterwards.
int32_t deliver(const GX_SHAPE& source, int32_t base_type, const Points& points, GX_SHAPE* target) {
  if (TqCoordRefIsEqual(source.coordref, target->coordref)) {
    return set_points(target, entity_type_of(base_type, points), points);
  }
  MadeShape made;
  if (int32_t code = make(source, base_type, points, &made)) return code;
  made->feature_id = target->feature_id;
  TqsShapeExchange(made.get(), target);
  return 0;
}

// Empty points add no shape and are no error. After a failure the last entry is unfinished, so a
// caller returns the code and doesn't go on to give().
int32_t ShapeArray::add(const GX_SHAPE& source, int32_t base_type, const Points& points) {
  if (points.size() == 0) return 0;
  return make(source, base_type, points, &shapes_.emplace_back());
}

// Both results are set first, so they hold 0 and null on every early return. Each shape is
// released only once the array exists; if memory runs out before that, this object still owns them
// all.
int32_t ShapeArray::give(int32_t* count, GX_SHAPE*** shapes) {
  *count = 0;
  *shapes = nullptr;
  if (shapes_.empty()) return 0;
  *shapes = static_cast<GX_SHAPE**>(std::calloc(shapes_.size(), sizeof(GX_SHAPE*)));
  if (!*shapes) return TQ_OUT_OF_MEMORY;
  for (MadeShape& shape : shapes_) (*shapes)[(*count)++] = shape.release();
  shapes_.clear();
  return 0;
}

// Any fault found while checking them as simple lines gives GX_LINE, not only a crossing.
int32_t line_type(Points& points) {
  bool ignored = false;
  return check_geometry(borrow(points, GX_SIMPLE_LINE), &ignored) ? GX_LINE : GX_SIMPLE_LINE;
}

}  // namespace kob::shape
