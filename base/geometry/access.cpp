// What shapes tell about themselves, in plane coordinates.
#include <algorithm>
#include <cmath>

#include "base/geometry/geos.h"
#include "base/geometry/local_plane.h"
#include "base/geometry/reason.h"

namespace kob::shape {
namespace {

constexpr int32_t kNoPart = TQ_NO_SUCH_PART;

// Calls f(Range) for a part's rings, or for the part itself where it has none.
template <class F>
void for_each_subpart(const GX_SHAPE& shape, Range part, F&& f) {
  // Only areas have rings. Any other part counts as one subpart of its own, so callers can treat
  // all types alike.
  if (base_type(shape) == GX_AREA) {
    for_each_ring(shape, part, f);
  } else {
    f(part);
  }
}

// The part with this number, or all points for 0.
int32_t find_part(const GX_SHAPE* shape, int32_t number, Range* part) {
  // check_source() comes first, so callers that begin with find_part() need no check of their own
  // before they use the shape.
  if (int32_t code = check_source(shape)) return code;
  // The range for 0 spans the whole array, separators included, so whoever walks over it has to
  // leave them out.
  if (number == 0) {
    *part = {0, shape->points ? shape->num_points : 0};
    return 0;
  }
  // Parts are numbered from 1. The walk has no early end, so it goes on after a match, and a
  // negative or too large number matches nothing.
  int32_t at = 0;
  bool found = false;
  for_each_part(*shape, [&](Range range) {
    if (++at != number) return;
    *part = range;
    found = true;
  });
  return found ? 0 : kNoPart;
}

// Writes points as callers see them.
class PointWriter {
 public:
  // An array for values that the shape lacks is treated as not given, so the caller's memory for
  // it stays untouched.
  PointWriter(const GX_SHAPE& shape, int32_t rotation, GX_POINT* points, double* z, double* m)
      : shape_(shape),
        rotation_(rotation),
        points_(points),
        z_(shape.z ? z : nullptr),
        m_(shape.m ? m : nullptr) {}

  // This is also the index at which the next range will start, which is what callers store as its
  // offset.
  int32_t count() const { return count_; }

  void write(Range range, bool is_ring) {
    // Rings are kept with the area on their left.
    const bool reversed = is_ring && rotation_ == TQ_RIGHT_HAND_ROTATION;
    // count_ runs on from one call to the next, so ranges are packed without gaps, and it advances
    // even when no arrays were given.
    for (int32_t i = 0; i < range.count; ++i, ++count_) {
      // Reversed, a ring of 3 points that starts at 4 is read as 6, 5, 4. Heights and measures use
      // the same index and so stay with their points.
      const int32_t from = reversed ? range.end() - 1 - i : range.first + i;
      const GX_COORDREF& c = *shape_.coordref;
      if (points_) {
        points_[count_] = {x_axis(c).to_plane(shape_.points[from].x),
                           y_axis(c).to_plane(shape_.points[from].y)};
      }
      if (z_) z_[count_] = z_axis(c).to_plane(shape_.z[from]);
      // The mark for a missing measure isn't a number on the axis, so callers get NaN instead of a
      // converted mark.
      if (m_)
        m_[count_] = shape_.m[from] == TQ_NO_MEASURE ? NAN : m_axis(c).to_plane(shape_.m[from]);
    }
  }

 private:
  const GX_SHAPE& shape_;
  const int32_t rotation_;
  GX_POINT* points_;
  double *z_, *m_;
  int32_t count_ = 0;
};

// Works in system units and converts only the two results. A missing array is reported differently
// for measures and for heights.
int32_t range_of(const GX_SHAPE* shape, int32_t number, bool measures, double* min, double* max) {
  Range part;
  if (int32_t code = find_part(shape, number, &part)) return code;
  if (!min || !max) return TQ_NULL_POINTER;
  const int64_t* values = measures ? shape->m : shape->z;
  if (!values) return measures ? TQ_NO_MEASURES : TQ_BAD_VALUE;
  // The limits start out crossed, so the first value sets both. If they are still crossed after
  // the loop, there was no value to count, as when each measure is missing.
  int64_t low = INT64_MAX, high = INT64_MIN;
  for (int32_t i = part.first; i < part.end(); ++i) {
    // Number 0 brings separators into the range, whose entries would otherwise spoil the limits.
    if (is_separator(shape->points[i]) || (measures && values[i] == TQ_NO_MEASURE)) continue;
    low = std::min(low, values[i]);
    high = std::max(high, values[i]);
  }
  if (low > high) return TQ_NO_MEASURES;
  const Axis axis = measures ? m_axis(*shape->coordref) : z_axis(*shape->coordref);
  *min = axis.to_plane(low);
  *max = axis.to_plane(high);
  return 0;
}

}  // namespace
}  // namespace kob::shape

using namespace kob::shape;

int32_t TqShapeGetType(const GX_SHAPE* shape, int32_t* type) {
  if (int32_t code = check_source(shape)) return code;
  if (!type) return TQ_NULL_POINTER;
  *type = shape->entity_type;
  return 0;
}

// Either result may be null, which TqShapeGetNumSubParts() uses to get just the subparts of the
// whole shape.
int32_t TqShapeGetNumParts(const GX_SHAPE* shape, int32_t* num_parts, int32_t* num_subparts) {
  if (int32_t code = check_source(shape)) return code;
  int32_t parts = 0, subparts = 0;
  for_each_part(*shape, [&](Range part) {
    ++parts;
    for_each_subpart(*shape, part, [&](Range) { ++subparts; });
  });
  if (num_parts) *num_parts = parts;
  if (num_subparts) *num_subparts = subparts;
  return 0;
}

int32_t TqShapeGetNumSubParts(const GX_SHAPE* shape, int32_t number, int32_t* num_subparts) {
  if (!num_subparts) return TQ_NULL_POINTER;
  if (number == 0) return TqShapeGetNumParts(shape, nullptr, num_subparts);
  Range part;
  if (int32_t code = find_part(shape, number, &part)) return code;
  *num_subparts = 0;
  for_each_subpart(*shape, part, [&](Range) { ++*num_subparts; });
  return 0;
}

// Separators take a place in the array but aren't points for callers: parts of 4 and 3 points with
// one separator between them are 8 entries and give 7.
int32_t TqShapeGetNumPoints(const GX_SHAPE* shape, int32_t number, int32_t subpart,
                            int32_t* num_pts) {
  Range part;
  if (int32_t code = find_part(shape, number, &part)) return code;
  if (!num_pts) return TQ_NULL_POINTER;
  if (number == 0) {
    *num_pts = static_cast<int32_t>(
        part.count - std::count_if(shape->points, shape->points + part.count, is_separator));
    return 0;
  }
  // Subpart 0 means the whole part, with all rings of an area.
  if (subpart == 0) {
    *num_pts = part.count;
    return 0;
  }
  // The code stays "no such part" until the subpart is found, and `*num_pts` is written only then.
  int32_t at = 0, code = kNoPart;
  for_each_subpart(*shape, part, [&](Range range) {
    if (++at != subpart) return;
    *num_pts = range.count;
    code = 0;
  });
  return code;
}

int32_t TqShapeGetPoints(const GX_SHAPE* shape, int32_t number, int32_t rotation,
                         int32_t* subpart_offsets, GX_POINT* points, double* z, double* m) {
  if (number == 0)
    return TqShapeGetAllPoints(shape, rotation, nullptr, subpart_offsets, points, z, m);
  Range part;
  if (int32_t code = find_part(shape, number, &part)) return code;
  PointWriter writer(*shape, rotation, points, z, m);
  for_each_subpart(*shape, part, [&](Range subpart) {
    // Offsets count from the first point written, so the first subpart of the chosen part is at 0
    // wherever it lies in the shape.
    if (subpart_offsets) *subpart_offsets++ = writer.count();
    writer.write(subpart, base_type(*shape) == GX_AREA);
  });
  return 0;
}

// Offsets refer to the arrays that are written, not to the shape's own: with parts of 4 and 3
// points the second begins at 4, though a separator precedes it in the shape. The caller's arrays
// must have room for all points, as no sizes are passed.
int32_t TqShapeGetAllPoints(const GX_SHAPE* shape, int32_t rotation, int32_t* part_offsets,
                            int32_t* subpart_offsets, GX_POINT* points, double* z, double* m) {
  if (int32_t code = check_source(shape)) return code;
  PointWriter writer(*shape, rotation, points, z, m);
  for_each_part(*shape, [&](Range part) {
    if (part_offsets) *part_offsets++ = writer.count();
    for_each_subpart(*shape, part, [&](Range subpart) {
      if (subpart_offsets) *subpart_offsets++ = writer.count();
      writer.write(subpart, base_type(*shape) == GX_AREA);
    });
  });
  return 0;
}

int32_t TqShapeGetExtent(const GX_SHAPE* shape, int32_t number, GX_ENVELOPE* extent) {
  Range part;
  if (int32_t code = find_part(shape, number, &part)) return code;
  if (!extent) return TQ_NULL_POINTER;
  if (TqShapeIsNil(shape)) return TQ_INVALID_SHAPE;  // it is nowhere
  // The copy shares the arrays but has its own envelope and counts, so the library can write its
  // result without changing the caller's shape.
  GX_SHAPE view = *shape;
  // When the whole extent is asked for and already known, the copied envelope is used as it is.
  // Otherwise it is computed from the part's points, without heights and measures.
  if (number != 0 || !(shape->library_flags & kExtentKnown)) {
    view.points = shape->points + part.first;
    view.z = view.m = nullptr;
    view.num_points = part.count;
    if (int32_t code = TqsNvelop(&view)) return code;
  }
  return TqsEnvelopeToPlane(shape->coordref, &view.envelope, extent);
}

namespace {

// A value that the library computes into a record, of a part or of the whole shape.
int32_t measure_part(const GX_SHAPE* shape, int32_t number, int32_t (*compute)(GX_SHAPE*),
                     double GX_SHAPE::*field, double unit, double* value) {
  // The computation gets a copy that is narrowed to the part and leaves its result in `field` of
  // that copy, in system units. The shape itself stays unchanged.
  Range part;
  if (int32_t code = find_part(shape, number, &part)) return code;
  if (!value) return TQ_NULL_POINTER;
  GX_SHAPE view = *shape;
  // A shape without points has a null pointer, which must not be moved.
  if (view.points) view.points += part.first;
  view.num_points = part.count;
  if (int32_t code = compute(&view)) return code;
  *value = view.*field / unit;
  return 0;
}

}  // namespace

int32_t TqShapeGetArea(const GX_SHAPE* shape, int32_t part, double* area) {
  if (int32_t code = check_source(shape)) return code;
  // Both directions are scaled, so an area is divided by the square: at 100 units, 40000 becomes
  // 4. The check above is needed because the reference is read before measure_part() makes its
  // own.
  const double unit = shape->coordref->xyunits;
  return measure_part(shape, part, TqsShapeArea, &GX_SHAPE::area, unit * unit, area);
}

int32_t TqShapeGetLength(const GX_SHAPE* shape, int32_t part, double* length) {
  if (int32_t code = check_source(shape)) return code;
  return measure_part(shape, part, TqsShapeLength, &GX_SHAPE::length, shape->coordref->xyunits,
                      length);
}

int32_t TqShapeGet3DLength(const GX_SHAPE* shape, int32_t number, double* length) {
  Range part;
  if (int32_t code = find_part(shape, number, &part)) return code;
  if (!length) return TQ_NULL_POINTER;
  // Without heights the length in the plane is the answer.
  if (!shape->z) return TqShapeGetLength(shape, number, length);
  const double xy = shape->coordref->xyunits, z = shape->coordref->zunits;
  const bool area = base_type(*shape) == GX_AREA;
  double sum = 0;
  const auto add = [&](Range range) {
    for (int32_t i = range.first + 1; i < range.end(); ++i) {
      const GX_SYSTEM_POINT &a = shape->points[i - 1], &b = shape->points[i];
      // Each axis is divided by its own units before they are combined, as those of heights may
      // differ. Differences of 300, 400 and 1200 at 100 units are 3, 4 and 12, a length of 13.
      sum += std::hypot(static_cast<double>(b.x - a.x) / xy, static_cast<double>(b.y - a.y) / xy,
                        static_cast<double>(shape->z[i] - shape->z[i - 1]) / z);
    }
  };
  for_each_part(*shape, [&](Range range) {
    // The walk covers the whole shape and leaves out parts beyond the chosen range. For number 0
    // the range spans everything, so none is left out.
    if (range.first < part.first || range.end() > part.end()) return;
    // Rings are added one by one, since the way from one ring to the next is no part of the
    // length. Points add nothing and give 0.
    if (area) {
      for_each_ring(*shape, range, add);
    } else if (base_type(*shape) != GX_POINT_SHAPE) {
      add(range);
    }
  });
  *length = sum;
  return 0;
}

int32_t TqShapeGetZRange(const GX_SHAPE* shape, int32_t part, double* min, double* max) {
  return range_of(shape, part, false, min, max);
}
int32_t TqShapeGetMRange(const GX_SHAPE* shape, int32_t part, double* min, double* max) {
  return range_of(shape, part, true, min, max);
}

// Shapes in a plane and empty ones pass, as there is no latitude to check.
int32_t kob::shape::check_latitudes(const GX_SHAPE& shape) {
  const Earth earth(*shape.coordref);
  if (!earth.is_geographic() || TqShapeIsNil(&shape)) return 0;
  GX_ENVELOPE extent{};
  if (int32_t code = TqShapeGetExtent(&shape, 0, &extent)) return code;
  // The pole in the reference's own unit, 90 for degrees. The tiny margin admits a pole that
  // rounding has moved just beyond it.
  const double pole = M_PI / 2 / earth.unit(), beyond = pole * (1 + 1e-15);
  if (extent.miny >= -beyond && extent.maxy <= beyond) return 0;
  return refuse_value("y", extent.maxy > pole ? extent.maxy : extent.miny, {-pole, 1, 1}, 2 * pole);
}

int32_t TqShapeGetLengthLU(const GX_SHAPE* shape, const char* unit_name, double* length) {
  if (int32_t code = check_source(shape)) return code;
  const double factor = ku_linear_unit_factor(unit_name);
  // A factor of 0 means that the unit isn't known. It is refused here because the sum is divided
  // by it later.
  if (factor == 0) return TQ_BAD_UNIT;
  if (!length) return TQ_NULL_POINTER;
  if (int32_t code = check_latitudes(*shape)) return code;
  return guarded([&] {
    const Earth earth(*shape->coordref);
    double sum = 0;
    for_each_part(*shape, [&](Range part) {
      for_each_subpart(*shape, part, [&](Range subpart) {
        // Distances are summed within each subpart, so gaps between parts or rings don't count.
        // The result is written only after the whole sum is done.
        const std::vector<GX_POINT> points = places_along(*shape, subpart, earth);
        for (size_t i = 1; i < points.size(); ++i) sum += earth.metres(points[i - 1], points[i]);
      });
    });
    *length = sum / factor;
    return 0;
  });
}

int32_t TqShapeGetAreaLU(const GX_SHAPE* shape, const char* unit_name, double* area) {
  if (int32_t code = check_source(shape)) return code;
  const double factor = ku_areal_unit_factor(unit_name);
  if (factor == 0) return TQ_BAD_UNIT;
  const Earth earth(*shape->coordref);
  if (!earth.is_geographic()) {
    const int32_t code = TqShapeGetArea(shape, 0, area);
    // Here unit() is the size of the plane's unit, squared for an area: 8 with a unit of 0.5 and a
    // factor of 1 gives 2. A null `area` has been refused by TqShapeGetArea() with a code, so it
    // isn't used.
    if (code == 0) *area *= earth.unit() * earth.unit() / factor;
    return code;
  }
  if (!area) return TQ_NULL_POINTER;
  if (int32_t code = check_latitudes(*shape)) return code;
  return guarded([&] {
    const Axis x = x_axis(*shape->coordref), y = y_axis(*shape->coordref);
    std::vector<GX_POINT> places;
    double sum = 0;
    for_each_part(*shape, [&](Range part) {
      for_each_ring(*shape, part, [&](Range ring) {
        // One vector serves all rings, which saves allocations but means it must be emptied for
        // each.
        places.clear();
        for (int32_t i = ring.first; i < ring.end(); ++i)
          places.push_back({x.to_plane(shape->points[i].x), y.to_plane(shape->points[i].y)});
        const double of_ring = earth.area(places);
        // The ring that starts where the part starts is the outer one, and the others are holes:
        // 100 with a hole of 20 gives 80.
        sum += ring.first == part.first ? of_ring : -of_ring;
      });
    });
    *area = sum / factor;
    return 0;
  });
}

int32_t TqShapeGetCoordRef(const GX_SHAPE* shape, GX_COORDREF* coordref) {
  if (int32_t code = check_source(shape)) return code;
  return TqCoordRefDuplicate(shape->coordref, coordref);
}

int32_t TqShapeGenerateLabelPoint(const GX_SHAPE* shape, GX_POINT* point) {
  if (int32_t code = check_source(shape)) return code;
  if (!point) return TQ_NULL_POINTER;
  if (TqShapeIsNil(shape)) return TQ_INVALID_SHAPE;
  return guarded([&]() {
    // The geometry is built relative to this offset, which keeps the doubles small and exact. It
    // has to be added again to the result below.
    const GX_SYSTEM_POINT offset = geos::offset_of(*shape);
    const geos::Geometry geometry = geos::make(*shape, offset);
    if (!geometry) return TQ_INVALID_SHAPE;
    // A point on the surface lies within the area, while a centroid can fall into a hole or
    // outside a bent shape.
    const geos::Geometry label(GEOSPointOnSurface_r(geos::context(), geometry.get()));
    double x = 0, y = 0;
    if (!label || GEOSGeomGetX_r(geos::context(), label.get(), &x) != 1 ||
        GEOSGeomGetY_r(geos::context(), label.get(), &y) != 1) {
      return TQ_INVALID_SHAPE;
    }
    // The result is rounded to whole system units before the offset is added, so the label lies on
    // the same grid as the shape's points.
    const GX_COORDREF& c = *shape->coordref;
    *point = {x_axis(c).to_plane(offset.x + std::llrint(x)),
              y_axis(c).to_plane(offset.y + std::llrint(y))};
    return 0;
  });
}

// A parametric shape may have no array of heights, so its description is asked as well. Null gives
// 0 here, as in the questions below.
int32_t TqShapeIs3D(const GX_SHAPE* shape) {
  return shape && (shape->z || (is_parametric(*shape) && shape->parametric &&
                                (shape->parametric->flags & GX_PARAMETRIC_HAS_Z)));
}
int32_t TqShapeIsMeasured(const GX_SHAPE* shape) {
  return shape && (shape->m || (is_parametric(*shape) && shape->parametric &&
                                (shape->parametric->flags & GX_PARAMETRIC_HAS_M)));
}
// Null isn't nil: it gives 0, so callers that must refuse null have to check that themselves.
int32_t TqShapeIsNil(const GX_SHAPE* shape) {
  return shape && (shape->entity_type == GX_NIL || shape->num_points == 0);
}
int32_t TqShapeIsParametric(const GX_SHAPE* shape) {
  return shape && is_parametric(*shape);
}
int32_t TqShapeIsPoint(const GX_SHAPE* shape) {
  return shape && base_type(*shape) == GX_POINT_SHAPE;
}
int32_t TqShapeIsLine(const GX_SHAPE* shape) {
  return shape && base_type(*shape) == GX_LINE;
}
int32_t TqShapeIsSimpleLine(const GX_SHAPE* shape) {
  return shape && base_type(*shape) == GX_SIMPLE_LINE;
}
int32_t TqShapeIsPolygon(const GX_SHAPE* shape) {
  return shape && base_type(*shape) == GX_AREA;
}
// The && turns the type's bit into 0 or 1.
int32_t TqShapeIsMultipart(const GX_SHAPE* shape) {
  return shape && (shape->entity_type & GX_MULTIPART);
}
