/*
 * Turns shapes and points in the making into GEOS geometries, and reads the relation of two
 * geometries back as a matrix. Points become doubles less an offset in sequence(), create() makes
 * lines, rings or single points of them, and polygon() and collect() put these together. Null
 * stands for a failure and is handed upwards; whoever is given a list of geometries owns them, and
 * frees the rest when one is null. Geometries that are to be compared must be made with the same
 * offset, which offset_of() finds for two shapes.
 */
#include "base/geometry/geos.h"

#include <algorithm>
#include <cstring>

#include "base/thread/kept_by_thread.h"

namespace kob::shape::geos {
namespace {

// The offset is taken off while the numbers are still integers: a double holds whole numbers
// exactly up to 2^53 and would round larger ones before the difference is made. With an offset of
// 1000 an x of 1007 becomes 7.0. Heights and measures are left behind.
GEOSCoordSequence* sequence(const GX_SHAPE& shape, Range range, GX_SYSTEM_POINT offset) {
  std::vector<double> values;
  values.reserve(2 * range.count);
  for (int32_t i = range.first; i < range.end(); ++i) {
    values.push_back(static_cast<double>(shape.points[i].x - offset.x));
    values.push_back(static_cast<double>(shape.points[i].y - offset.y));
  }
  return GEOSCoordSeq_copyFromBuffer_r(context(), values.data(), range.count, false, false);
}

// Null without memory for the points, of which GEOS itself would make a line without any: it would
// pass for a result.
using Create = GEOSGeometry* (*)(GEOSContextHandle_t, GEOSCoordSequence*);
// The geometry owns the sequence from here on, so no caller frees it.
GEOSGeometry* create(Create make, GEOSCoordSequence* points) {
  return points ? make(context(), points) : nullptr;
}

// Takes the rings over.
GEOSGeometry* polygon(std::vector<GEOSGeometry*>& rings) {
  // A single null among the rings spoils the polygon. The others have no owner then and must be
  // freed here. No ring at all, as in a part where none is closed, gives null as well.
  if (rings.empty() || std::ranges::find(rings, nullptr) != rings.end()) {
    for (GEOSGeometry* ring : rings) {
      if (ring) GEOSGeom_destroy_r(context(), ring);
    }
    return nullptr;
  }
  // The first ring is the shell and all behind it are holes. GEOS takes over the rings but not the
  // array that lists them, which stays with the vector.
  return GEOSGeom_createPolygon_r(context(), rings[0], rings.data() + 1,
                                  static_cast<unsigned>(rings.size() - 1));
}

GEOSGeometry* polygon(const GX_SHAPE& shape, Range part, GX_SYSTEM_POINT offset) {
  std::vector<GEOSGeometry*> rings;
  for_each_ring(shape, part, [&](Range ring) {
    rings.push_back(create(GEOSGeom_createLinearRing_r, sequence(shape, ring, offset)));
  });
  return polygon(rings);
}

// What this makes must fit collection_type(), since make() puts the members into a collection of
// that type.
GEOSGeometry* member(const GX_SHAPE& shape, Range part, GX_SYSTEM_POINT offset) {
  switch (base_type(shape)) {
    case GX_POINT_SHAPE:
      return create(GEOSGeom_createPoint_r, sequence(shape, {part.first, 1}, offset));
    case GX_AREA:
      return polygon(shape, part, offset);
    default:
      return create(GEOSGeom_createLineString_r, sequence(shape, part, offset));
  }
}

int collection_type(const GX_SHAPE& shape) {
  switch (base_type(shape)) {
    case GX_POINT_SHAPE:
      return GEOS_MULTIPOINT;
    case GX_AREA:
      return GEOS_MULTIPOLYGON;
    default:
      return GEOS_MULTILINESTRING;
  }
}

}  // namespace

// A GEOS handle must not be used by two threads at once, hence one for each. The deleters in the
// header come here too, so a geometry is destroyed with the handle of the thread that drops it.
GEOSContextHandle_t context() {
  struct Context {
    GEOSContextHandle_t handle = GEOS_init_r();
    ~Context() { GEOS_finish_r(handle); }
  };
  return kept_by_thread<Context>().handle;
}

// An empty list passes the search for null and gives an empty collection of the type, not a
// failure.
Geometry collect(int type, std::vector<GEOSGeometry*>& members) {
  if (std::ranges::find(members, nullptr) == members.end()) {
    return Geometry(GEOSGeom_createCollection_r(context(), type, members.data(),
                                                static_cast<unsigned>(members.size())));
  }
  for (GEOSGeometry* member : members) {
    if (member) GEOSGeom_destroy_r(context(), member);
  }
  return nullptr;
}

Geometry make(const GX_SHAPE& shape, GX_SYSTEM_POINT offset) {
  std::vector<GEOSGeometry*> members;
  for_each_part(shape, [&](Range part) { members.push_back(member(shape, part, offset)); });
  if (members.empty())
    return Geometry(GEOSGeom_createEmptyCollection_r(context(), GEOS_GEOMETRYCOLLECTION));
  // A single part becomes a bare point, line or polygon, but a shape marked as multipart stays a
  // collection even with one part.
  if (members.size() == 1 && !(shape.entity_type & GX_MULTIPART)) return Geometry(members[0]);
  return collect(collection_type(shape), members);
}

Geometry make(const Points& areas, const std::function<GX_POINT(int32_t)>& place) {
  std::vector<GEOSGeometry*> members, rings;
  // Makes a polygon of the rings gathered so far. It runs when the next shell begins, because
  // nothing else tells that the last hole has passed.
  const auto finish = [&] {
    if (!rings.empty()) members.push_back(polygon(rings));
    rings.clear();
  };
  std::vector<double> values;
  for_each_known_ring(areas, [&](Range ring, bool is_shell) {
    if (is_shell) finish();
    // The rings were emptied just before when this is a shell. If the shell is too small they stay
    // empty, and its holes are dropped by the second condition: a shell of 3 points takes a hole
    // of 5 with it.
    if (ring.count < 4 || (!is_shell && rings.empty())) return;
    values.clear();
    for (int32_t i = ring.first; i < ring.end(); ++i) {
      // Rounding may have been what closed the ring.
      const GX_POINT point = place(i + 1 < ring.end() ? i : ring.first);
      values.insert(values.end(), {point.x, point.y});
    }
    rings.push_back(
        create(GEOSGeom_createLinearRing_r,
               GEOSCoordSeq_copyFromBuffer_r(context(), values.data(), ring.count, 0, 0)));
  });
  // No shell follows the last polygon to finish it.
  finish();
  return collect(GEOS_MULTIPOLYGON, members);
}

Geometry make(const Points& areas, GX_SYSTEM_POINT offset) {
  return make(areas, [&](int32_t i) {
    return GX_POINT{static_cast<double>(areas.xy[i].x - offset.x),
                    static_cast<double>(areas.xy[i].y - offset.y)};
  });
}

Geometry linework(const GX_SHAPE& shape, GX_SYSTEM_POINT offset) {
  std::vector<GEOSGeometry*> lines;
  const auto add = [&](Range line) {
    lines.push_back(create(GEOSGeom_createLineString_r, sequence(shape, line, offset)));
  };
  for_each_part(shape, [&](Range part) {
    if (base_type(shape) == GX_AREA) for_each_ring(shape, part, add);
    if (base_type(shape) == GX_LINE || base_type(shape) == GX_SIMPLE_LINE) add(part);
  });
  return collect(GEOS_MULTILINESTRING, lines);
}

// Least x and least y are sought apart, so the corner need not be a point: (3, 9) and (5, 2) give
// (3, 2). Separators are passed over as they are no places. Without any point the offset is 0, 0.
static GX_SYSTEM_POINT offset_of(std::span<const GX_SYSTEM_POINT> points) {
  GX_SYSTEM_POINT offset{INT64_MAX, INT64_MAX};
  for (const GX_SYSTEM_POINT& point : points) {
    if (is_separator(point)) continue;
    offset = {std::min(offset.x, point.x), std::min(offset.y, point.y)};
  }
  return offset.x == INT64_MAX ? GX_SYSTEM_POINT{} : offset;
}

GX_SYSTEM_POINT offset_of(const GX_SHAPE& shape) {
  return offset_of(std::span(shape.points, shape.points ? shape.num_points : 0));
}
GX_SYSTEM_POINT offset_of(const Points& points) {
  return offset_of(std::span(points.xy));
}

GX_SYSTEM_POINT offset_of(const GX_SHAPE& first, const GX_SHAPE& second) {
  const GX_SYSTEM_POINT a = offset_of(first), b = offset_of(second);
  return {std::min(a.x, b.x), std::min(a.y, b.y)};
}

// A 'T' takes anything but 'F', '*' takes all, and other characters must be equal: "212FF1FF2"
// matches "T*****FF*". Ask is_known() first, since the zeros of an empty matrix pass for 'T'.
bool Matrix::matches(const char* pattern) const {
  for (int i = 0; i < 9; ++i) {
    const char wanted = pattern[i], cell = cells[i];
    if (wanted == '*' || wanted == cell || (wanted == 'T' && cell != 'F')) continue;
    return false;
  }
  return true;
}

Matrix relate(const GEOSGeometry* first, const GEOSGeometry* second) {
  Matrix matrix;
  if (char* cells = GEOSRelate_r(context(), first, second)) {
    // The tenth character stays zero from the initializer and ends the string.
    std::memcpy(matrix.cells, cells, 9);
    GEOSFree_r(context(), cells);
  }
  return matrix;
}

}  // namespace kob::shape::geos
