// Circles, ellipses and wedges, kept by their parameters.
#include <algorithm>
#include <atomic>
#include <charconv>
#include <cstdio>
#include <cstdlib>
#include <mutex>
#include <utility>

#include "base/geometry/geometry.h"
#include "base/geometry/reason.h"
#include "base/thread/at_fork.h"

namespace kob::shape {
namespace {

constexpr double kTurn = 2 * M_PI;

// The number of points that the description asks for, read from the member that belongs to its
// type. An unknown type gives 0, which curve_points() raises to its minimum.
int32_t points_wanted(const PARAMETRIC_SHAPE& p) {
  switch (p.type) {
    case GX_PARAMETRIC_CIRCLE:
      return p.circle.num_pts;
    case GX_PARAMETRIC_ELLIPSE:
      return p.ellipse.num_pts;
    case GX_PARAMETRIC_WEDGE:
      return p.wedge.num_pts;
    default:
      return 0;
  }
}

// Collects the points of closed curves around the centre.
class Rings {
 public:
  // The reach starts at the centre, so a centre out of range is noticed even if the curve itself
  // is not. The description is held by reference and must outlive this object.
  explicit Rings(const PARAMETRIC_SHAPE& p) : p_(p) {
    const auto x = static_cast<double>(p.x), y = static_cast<double>(p.y);
    reach_ = {x, y, x, y};
  }

  // Takes an offset from the centre. The offset is rounded before it is added, so points on
  // opposite sides of the centre stay at equal distances from it.
  void add(double dx, double dy) {
    const double x = static_cast<double>(p_.x) + std::nearbyint(dx),
                 y = static_cast<double>(p_.y) + std::nearbyint(dy);
    // Taken before the point is forced into the range, for afterwards set_curve() could not tell
    // that the curve had left it. With the old value as first argument, std::min and std::max keep
    // it if the new one is not a number.
    reach_ = {std::min(reach_.minx, x), std::min(reach_.miny, y), std::max(reach_.maxx, x),
              std::max(reach_.maxy, y)};
    const GX_SYSTEM_POINT point{within_range(x), within_range(y)};
    // Neighbours that round to the same unit are kept once. The test against first_ keeps the
    // first point of a ring from being compared with the last of the ring before.
    if (points_.size() > first_ && points_.back() == point) return;
    points_.push_back(point);
  }
  // Adds both ends, so up to segments + 1 points. With 4 segments from 0 to half a turn the angles
  // are 0, 45, 90, 135 and 180 degrees. At least one segment is needed because of the division. If
  // to is less than from, the arc runs clockwise.
  void arc(double radius, double from, double to, int32_t segments) {
    for (int32_t i = 0; i <= segments; ++i) {
      const double angle = from + (to - from) * i / segments;
      add(radius * std::cos(angle), radius * std::sin(angle));
    }
  }
  // Ends a ring; what is added next begins another one.
  void close() {
    // Needs at least one point in the ring. A ring that already ends where it began, after
    // rounding, gets no second closing point.
    if (!(points_[first_] == points_.back())) points_.push_back(points_[first_]);
    first_ = points_.size();
  }
  // Moves the points out, so it can be called once, after the last ring is closed.
  std::vector<GX_SYSTEM_POINT> points() { return std::move(points_); }
  // Of the centre and all points, also beyond the range.
  const GX_ENVELOPE& reach() const { return reach_; }

 private:
  // A description from a peer may hold anything, also what is no number: its curve is flattened at
  // the edge of the range rather than left open.
  static int64_t within_range(double value) {
    // A value that is not a number fails the comparison and becomes 0, and an infinite one becomes
    // kHighLimit. Neither may reach std::llrint, whose result would be unspecified.
    return value > 0 ? std::llrint(std::min(value, kHighLimit)) : 0;
  }

  const PARAMETRIC_SHAPE& p_;
  GX_ENVELOPE reach_;
  std::vector<GX_SYSTEM_POINT> points_;
  size_t first_ = 0;  // of the ring that is being made
};

// Counter-clockwise from the start to the end, whatever turns the angles hold beside that.
void add_wedge(const PARAMETRIC_SHAPE& p, int32_t count, Rings* rings) {
  const auto outer = static_cast<double>(p.wedge.outer_radius);
  const auto inner = static_cast<double>(p.wedge.inner_radius);
  const double start = p.wedge.start_angle, turned = p.wedge.end_angle - start;
  // Brings the sweep into one turn, from 0 up. From 350 to 10 degrees turned is -340, its floor in
  // turns is -1, and the sweep becomes 20 degrees.
  const double sweep = turned - kTurn * std::floor(turned / kTurn), end = start + sweep;
  constexpr double kNothing = 1e-9;
  // Equal angles and a full turn both give a sweep of about 0, and rounding may put it just below
  // a turn instead. Both ends of the range therefore count as all around.
  if (sweep > kNothing && sweep < kTurn - kNothing) {
    // With a hole each arc gets half of the points. Without one, three are set aside: the second
    // end of the arc, the centre and the closing point. A count of 10 gives 7 segments, hence 8
    // points on the arc and 10 in all.
    const int32_t segments = std::max(inner > 0 ? count / 2 - 1 : count - 3, 1);
    rings->arc(outer, start, end, segments);
    if (inner > 0) {
      // Back along the inner arc, so that both arcs form a single border that runs
      // counter-clockwise.
      rings->arc(inner, end, start, segments);
    } else {
      rings->add(0, 0);
    }
    return rings->close();
  }
  // All around: a circle, perhaps with a hole.
  const int32_t corners = std::max(inner > 0 ? count / 2 - 1 : count - 1, 3);
  // Stops one step before the full turn, because close() adds the first point again. With 4
  // corners the last one lies 270 degrees after the start.
  const double last = start + kTurn * (corners - 1) / corners;
  rings->arc(outer, start, last, corners - 1);
  rings->close();
  if (inner == 0) return;
  // The hole runs the other way round, from the last corner back to the start, as a ring of its
  // own.
  rings->arc(inner, last, start, corners - 1);
  rings->close();
}

// The one place where a description becomes points. Building, counting, filling in and measuring
// all go through it, so the same description gives the same points to each of them. The reach is
// handed out only if it is asked for.
std::vector<GX_SYSTEM_POINT> curve_points(const PARAMETRIC_SHAPE& p, GX_ENVELOPE* reach = nullptr) {
  Rings rings(p);
  constexpr int32_t kMostPoints = 1'000'000;  // a peer may ask for any number
  // Four points are the fewest for a closed ring, a triangle and its closing point. Zero and
  // negative numbers are raised to that.
  const int32_t count = std::clamp(points_wanted(p), 4, kMostPoints);
  if (p.type == GX_PARAMETRIC_CIRCLE) {
    // The count includes the closing point. For 5 the arc runs from 0 to 270 degrees in 3
    // segments, which gives 4 corners, and close() adds the fifth point.
    rings.arc(static_cast<double>(p.circle.radius), 0, kTurn * (count - 2) / (count - 1),
              count - 2);
    rings.close();
  } else if (p.type == GX_PARAMETRIC_ELLIPSE) {
    // The points are computed along the ellipse's own axes and then turned by its angle around the
    // centre.
    const double cosine = std::cos(p.ellipse.angle), sine = std::sin(p.ellipse.angle);
    for (int32_t i = 0; i < count - 1; ++i) {
      const double angle = kTurn * i / (count - 1);
      const double x = static_cast<double>(p.ellipse.semi_major_axis) * std::cos(angle);
      const double y = static_cast<double>(p.ellipse.semi_minor_axis) * std::sin(angle);
      rings.add(x * cosine - y * sine, x * sine + y * cosine);
    }
    rings.close();
  } else {
    add_wedge(p, count, &rings);
  }
  if (reach) *reach = rings.reach();
  return rings.points();
}

// Returns 0 only for a curve of the given type that has its description, so the getters read the
// description without asking again. An ordinary polygon is refused, even if it looks like a
// circle.
int32_t check_curve(const GX_SHAPE* shape, uint32_t type) {
  if (int32_t code = check_source(shape)) return code;
  return is_parametric(*shape) && shape->parametric && shape->parametric->type == type
             ? 0
             : TQ_INCOMPATIBLE_TYPES;
}

// A length in system units; 0 for one that is none.
int64_t system_length(double length, const GX_COORDREF& coordref) {
  // The comparisons also fail for a value that is not a number. A length under half a unit rounds
  // to 0 as well: 0.0004 at 1000 units is 0.4. Callers take 0 as a bad radius, except for the
  // inner radius of a wedge, where it means no hole.
  const double scaled = length * coordref.xyunits;
  return scaled > 0 && scaled <= kHighLimit ? std::llrint(scaled) : 0;
}

// A length has no origin, unlike a coordinate, so the axis is made with an origin of 0.
double plane_length(int64_t length, const GX_COORDREF& coordref) {
  return Axis{0, coordref.xyunits, coordref.xy_round}.to_plane(length);
}

// Converts the centre to system units. Height and measure are looked at only if they are wanted,
// so without the flags their values cannot cause a refusal. The flags are set last, once all
// conversions have succeeded.
int32_t set_center(const GX_KOBPOINT& center, int32_t has_z, int32_t has_m, const GX_COORDREF& c,
                   PARAMETRIC_SHAPE* p) {
  const double limit = system_limit(c);
  if (!to_system(x_axis(c), center.x, limit, &p->x) ||
      !to_system(y_axis(c), center.y, limit, &p->y) ||
      (has_z && !to_system(z_axis(c), center.z, limit, &p->z)) ||
      (has_m && !to_system(m_axis(c), center.m, limit, &p->m))) {
    return TQ_OUT_OF_RANGE;
  }
  p->flags =
      static_cast<uint16_t>((has_z ? GX_PARAMETRIC_HAS_Z : 0) | (has_m ? GX_PARAMETRIC_HAS_M : 0));
  return 0;
}

// System coordinates run from 0 to limit. If the lower side is below 0 it is the one reported,
// otherwise the upper side is tested.
int32_t check_reach(const char* name, double lowest, double highest, const Axis& axis,
                    double limit) {
  const double farthest = lowest < 0 ? lowest : highest;
  if (farthest >= 0 && farthest <= limit) return 0;
  // The value is turned back into plane coordinates for the message: with an origin of -400 and
  // 1000 units, -200 is reported as -400.2.
  return refuse_value(name, axis.origin + farthest / axis.units, axis, limit);
}

// Makes the points, checks them, and only then changes the target. The description is allocated
// before the points are stored and attached after that, so a lack of memory cannot leave a target
// with the points of a curve but no description.
int32_t set_curve(GX_SHAPE* target, const PARAMETRIC_SHAPE& p) {
  return guarded([&] {
    Points points;
    GX_ENVELOPE reach;
    points.xy = curve_points(p, &reach);
    const GX_COORDREF& c = *target->coordref;
    const double limit = system_limit(c);
    // The reach is tested instead of the points, which have been forced into the range and would
    // pass.
    if (int32_t code = check_reach("x", reach.minx, reach.maxx, x_axis(c), limit)) return code;
    if (int32_t code = check_reach("y", reach.miny, reach.maxy, y_axis(c), limit)) return code;
    // So small that its points fall together or its border on itself.
    if (points.size() < 4 || check_points(GX_AREA, &points)) {
      return static_cast<int32_t>(TQ_BAD_RADIUS);
    }
    // A curve lies flat: each of its points gets the height and measure of the centre.
    if (p.flags & GX_PARAMETRIC_HAS_Z) points.z.assign(points.size(), p.z);
    if (p.flags & GX_PARAMETRIC_HAS_M) points.m.assign(points.size(), p.m);
    // Taken from malloc because it is given back with std::free, as in
    // TqsShapeMakeNonParametric().
    auto* description = static_cast<PARAMETRIC_SHAPE*>(std::malloc(sizeof p));
    if (!description) return static_cast<int32_t>(TQ_OUT_OF_MEMORY);
    if (int32_t code = set_points(target, GX_AREA, points)) {
      std::free(description);
      return code;
    }
    *description = p;
    // From here on the description belongs to the target.
    target->parametric = description;
    target->parametric_flags = GX_SHAPE_IS_PARAMETRIC;
    return 0;
  });
}

// Needs a shape with a description, which callers check first. Each output may be null, and a
// height or measure that the curve lacks is given as 0.
void get_center(const GX_SHAPE& shape, GX_KOBPOINT* center, int32_t* has_z, int32_t* has_m) {
  const PARAMETRIC_SHAPE& p = *shape.parametric;
  const GX_COORDREF& c = *shape.coordref;
  const bool z = p.flags & GX_PARAMETRIC_HAS_Z, m = p.flags & GX_PARAMETRIC_HAS_M;
  if (center) {
    *center = {x_axis(c).to_plane(p.x), y_axis(c).to_plane(p.y), z ? z_axis(c).to_plane(p.z) : 0,
               m ? m_axis(c).to_plane(p.m) : 0};
  }
  if (has_z) *has_z = z;
  if (has_m) *has_m = m;
}

// Lets callers pass null for the values that they do not need.
template <class Value, class From>
void give(Value* output, From value) {
  if (output) *output = value;
}

// A triangle and its closing point. A wedge asks for two more.
constexpr int32_t kFewestPoints = 4;
// Callers give and receive degrees, while descriptions hold radians.
constexpr double kDegree = M_PI / 180;

}  // namespace
}  // namespace kob::shape

using namespace kob::shape;

// The centre is tested here because it is read before the ZM call can test it. So a null centre is
// reported ahead of a bad target.
int32_t TqShapeGenerateCircle(const GX_POINT* center, double radius, int32_t num_pts,
                              GX_SHAPE* target) {
  if (!center) return TQ_NULL_POINTER;
  const GX_KOBPOINT point{center->x, center->y, 0, 0};
  return TqShapeGenerateCircleZM(&point, radius, num_pts, 0, 0, target);
}

// The target is checked first, since its reference is needed to convert the centre and the radius.
// Nothing is written to it before set_curve().
int32_t TqShapeGenerateCircleZM(const GX_KOBPOINT* center, double radius, int32_t num_pts,
                                int32_t has_z, int32_t has_m, GX_SHAPE* target) {
  if (int32_t code = check_target(target)) return code;
  if (!center) return TQ_NULL_POINTER;
  if (num_pts < kFewestPoints) return TQ_TOO_FEW_POINTS;
  // Starts with zeros, so a height or measure that is not wanted stays 0.
  PARAMETRIC_SHAPE p{};
  p.type = GX_PARAMETRIC_CIRCLE;
  if (int32_t code = set_center(*center, has_z, has_m, *target->coordref, &p)) return code;
  p.circle.radius = system_length(radius, *target->coordref);
  p.circle.num_pts = num_pts;
  return p.circle.radius ? set_curve(target, p) : TQ_BAD_RADIUS;
}

int32_t TqShapeGenerateEllipse(const GX_POINT* center, double semi_major_axis,
                               double semi_minor_axis, double angle, int32_t num_pts,
                               GX_SHAPE* target) {
  if (!center) return TQ_NULL_POINTER;
  const GX_KOBPOINT point{center->x, center->y, 0, 0};
  return TqShapeGenerateEllipseZM(&point, semi_major_axis, semi_minor_axis, angle, num_pts, 0, 0,
                                  target);
}

// Works like the circle, with two lengths that must both be at least a unit after rounding. They
// are not compared, so the major axis may be the shorter one.
int32_t TqShapeGenerateEllipseZM(const GX_KOBPOINT* center, double semi_major_axis,
                                 double semi_minor_axis, double angle, int32_t num_pts,
                                 int32_t has_z, int32_t has_m, GX_SHAPE* target) {
  if (int32_t code = check_target(target)) return code;
  if (!center) return TQ_NULL_POINTER;
  if (num_pts < kFewestPoints) return TQ_TOO_FEW_POINTS;
  PARAMETRIC_SHAPE p{};
  p.type = GX_PARAMETRIC_ELLIPSE;
  if (int32_t code = set_center(*center, has_z, has_m, *target->coordref, &p)) return code;
  p.ellipse.semi_major_axis = system_length(semi_major_axis, *target->coordref);
  p.ellipse.semi_minor_axis = system_length(semi_minor_axis, *target->coordref);
  p.ellipse.angle = angle * kDegree;
  p.ellipse.num_pts = num_pts;
  return p.ellipse.semi_major_axis && p.ellipse.semi_minor_axis ? set_curve(target, p)
                                                                : TQ_BAD_RADIUS;
}

int32_t TqShapeGenerateWedge(const GX_POINT* center, double start_angle, double end_angle,
                             double outer_radius, double inner_radius, int32_t num_pts,
                             GX_SHAPE* target) {
  if (!center) return TQ_NULL_POINTER;
  const GX_KOBPOINT point{center->x, center->y, 0, 0};
  return TqShapeGenerateWedgeZM(&point, start_angle, end_angle, outer_radius, inner_radius, num_pts,
                                0, 0, target);
}

// The angles are stored as they are given, without bringing them into one turn; add_wedge() does
// that when the points are made. So 370 degrees are still about 370 when they are read back.
int32_t TqShapeGenerateWedgeZM(const GX_KOBPOINT* center, double start_angle, double end_angle,
                               double outer_radius, double inner_radius, int32_t num_pts,
                               int32_t has_z, int32_t has_m, GX_SHAPE* target) {
  if (int32_t code = check_target(target)) return code;
  if (!center) return TQ_NULL_POINTER;
  if (num_pts < kFewestPoints + 2) return TQ_TOO_FEW_POINTS;
  PARAMETRIC_SHAPE p{};
  p.type = GX_PARAMETRIC_WEDGE;
  if (int32_t code = set_center(*center, has_z, has_m, *target->coordref, &p)) return code;
  p.wedge.outer_radius = system_length(outer_radius, *target->coordref);
  p.wedge.inner_radius = system_length(inner_radius, *target->coordref);
  p.wedge.start_angle = start_angle * kDegree;
  p.wedge.end_angle = end_angle * kDegree;
  p.wedge.num_pts = num_pts;
  // The comparison also refuses an outer radius that became 0. An inner radius that is negative or
  // rounds to 0 gives a wedge without a hole, for system_length() makes it 0.
  return p.wedge.outer_radius > p.wedge.inner_radius ? set_curve(target, p) : TQ_BAD_RADIUS;
}

// Gives 0 for a shape that is no curve, which is an answer and not an error.
int32_t TqShapeGetParametricType(const GX_SHAPE* shape, int32_t* type) {
  if (int32_t code = check_source(shape)) return code;
  if (!type) return TQ_NULL_POINTER;
  *type = is_parametric(*shape) && shape->parametric ? static_cast<int32_t>(shape->parametric->type)
                                                     : 0;
  return 0;
}

// Reads the description and not the points, so it also works while the points are removed. The
// radius comes back as it was rounded to units: 1.2346 at 1000 units was stored as 1235.
int32_t TqShapeGetCircle(const GX_SHAPE* shape, GX_KOBPOINT* center, double* radius,
                         int32_t* num_pts, int32_t* has_z, int32_t* has_m) {
  if (int32_t code = check_curve(shape, GX_PARAMETRIC_CIRCLE)) return code;
  get_center(*shape, center, has_z, has_m);
  give(radius, plane_length(shape->parametric->circle.radius, *shape->coordref));
  give(num_pts, shape->parametric->circle.num_pts);
  return 0;
}

// Angle and lengths are converted back from radians and units; the number of points is the one
// that was asked for.
int32_t TqShapeGetEllipse(const GX_SHAPE* shape, GX_KOBPOINT* center, double* angle,
                          double* semi_major_axis, double* semi_minor_axis, int32_t* num_pts,
                          int32_t* has_z, int32_t* has_m) {
  if (int32_t code = check_curve(shape, GX_PARAMETRIC_ELLIPSE)) return code;
  get_center(*shape, center, has_z, has_m);
  const auto& ellipse = shape->parametric->ellipse;
  give(angle, ellipse.angle / kDegree);
  give(semi_major_axis, plane_length(ellipse.semi_major_axis, *shape->coordref));
  give(semi_minor_axis, plane_length(ellipse.semi_minor_axis, *shape->coordref));
  give(num_pts, ellipse.num_pts);
  return 0;
}

// Hands back the two angles separately, as they were given, and not the sweep that was drawn
// between them.
int32_t TqShapeGetWedge(const GX_SHAPE* shape, GX_KOBPOINT* center, double* start_angle,
                        double* end_angle, double* outer_radius, double* inner_radius,
                        int32_t* num_pts, int32_t* has_z, int32_t* has_m) {
  if (int32_t code = check_curve(shape, GX_PARAMETRIC_WEDGE)) return code;
  get_center(*shape, center, has_z, has_m);
  const auto& wedge = shape->parametric->wedge;
  give(start_angle, wedge.start_angle / kDegree);
  give(end_angle, wedge.end_angle / kDegree);
  give(outer_radius, plane_length(wedge.outer_radius, *shape->coordref));
  give(inner_radius, plane_length(wedge.inner_radius, *shape->coordref));
  give(num_pts, wedge.num_pts);
  return 0;
}

// Counts 8 bytes of head, 16 for the centre, 8 each for height and measure if present, and then
// the part of the type. A circle without either takes 8 + 16 + 12 = 36, a wedge with height 8 + 16
// + 8 + 36 = 68.
int32_t TqsParametricShapeXDRBufferSize(const PARAMETRIC_SHAPE* p) {
  // Must come before the table is read, since the type is its index. A type beyond the wedge gives
  // -1.
  if (!p || p->type > GX_PARAMETRIC_WEDGE) return -1;
  constexpr int32_t kHead = 8, kCenter = 16;
  // The order has to follow the values of the types. The first entry keeps the others in place.
  constexpr int32_t kOfType[] = {0, 8 + 4, 8 + 8 + 8 + 4, 8 + 8 + 8 + 8 + 4};
  if (p->type == GX_PARAMETRIC_NONE) return kHead;
  return kHead + kCenter + (p->flags & GX_PARAMETRIC_HAS_Z ? 8 : 0) +
         (p->flags & GX_PARAMETRIC_HAS_M ? 8 : 0) + kOfType[p->type];
}

// Makes the whole curve just to count it, because the number may differ from the one asked for:
// points that round together are dropped. If that throws, for example for lack of memory, the
// answer is 0.
int32_t TqsShapeGetNumParametricPts(const GX_SHAPE* shape) {
  if (!shape || !shape->parametric) return 0;
  try {
    return static_cast<int32_t>(curve_points(*shape->parametric).size());
  } catch (const std::exception&) {
    return 0;
  }
}

namespace {
// The lock is found by this type and not by shape, so curves of different shapes wait for each
// other. It is held only while points are put in place, not while they are computed.
struct OneAtATime : std::mutex {};
}  // namespace

// Threads may read one curve at a time, and each would be the first that needs its points. So they
// are made aside, and whoever sees them sees all that belongs to them.
int32_t TqsShapeGenerateParametricPts(GX_SHAPE* shape) {
  if (!shape) return TQ_NULL_SHAPE;
  if (!is_parametric(*shape) || !shape->parametric) return 0;
  // The field is an ordinary pointer for all other code; here it doubles as the sign that the
  // points are ready. The acquire belongs to the release at the end: whoever sees the pointer also
  // sees heights, measures and counts.
  const std::atomic_ref shown(shape->points);
  if (shown.load(std::memory_order_acquire)) return 0;
  return guarded([&]() {
    const PARAMETRIC_SHAPE& p = *shape->parametric;
    // Computed before the lock is taken. Two threads may both do this work, and the second one
    // drops its result.
    const std::vector<GX_SYSTEM_POINT> points = curve_points(p);
    const auto count = static_cast<int32_t>(points.size());
    const std::lock_guard guard(kob::of_process<OneAtATime>());
    // Another thread may have finished in the meantime. The lock already orders the two, so a
    // relaxed load is enough.
    if (shown.load(std::memory_order_relaxed)) return 0;
    GX_SHAPE made{};
    if (int32_t code = TqsShapeAllocate(&made, count, p.flags & GX_PARAMETRIC_HAS_Z,
                                        p.flags & GX_PARAMETRIC_HAS_M)) {
      // The allocation may have failed after some of the arrays were made. Those that were not are
      // null, which std::free ignores.
      for (void* values : {static_cast<void*>(made.points), static_cast<void*>(made.z),
                           static_cast<void*>(made.m)})
        std::free(values);
      return code;
    }
    std::ranges::copy(points, made.points);
    if (made.z) std::fill_n(made.z, count, p.z);
    if (made.m) std::fill_n(made.m, count, p.m);
    std::free(std::exchange(shape->z, made.z));
    std::free(std::exchange(shape->m, made.m));
    shape->allocated_points = made.allocated_points;
    shape->num_points = count;
    // Has to be the last write. If the pointer were shown earlier, a reader without the lock could
    // find it with old heights or an old count.
    shown.store(made.points, std::memory_order_release);
    return 0;
  });
}

// Keeps the description, from which TqsShapeGenerateParametricPts() can make the points again; the
// null pointer tells it to. No lock is taken here, so no other thread may be using the shape.
int32_t TqsShapeRemoveParametricPts(GX_SHAPE* shape) {
  if (!shape) return TQ_NULL_SHAPE;
  if (!is_parametric(*shape)) return 0;
  std::free(shape->points);
  std::free(shape->z);
  std::free(shape->m);
  shape->points = nullptr;
  shape->z = shape->m = nullptr;
  shape->allocated_points = 0;
  return 0;
}

int32_t TqsShapeMakeNonParametric(GX_SHAPE* shape) {
  if (!shape) return TQ_NULL_SHAPE;
  if (!is_parametric(*shape)) return 0;
  // The points must exist before the description is freed, for nothing could make them afterwards.
  // If this fails, the shape stays a curve.
  if (int32_t code = TqsShapeGenerateParametricPts(shape)) return code;
  std::free(shape->parametric);
  shape->parametric = nullptr;
  shape->parametric_flags = 0;
  return 0;
}

// Measures points that are made for this call and not stored, so it works whether or not the shape
// holds any. The box is that of the corners, which may lie a little within the ideal curve.
int32_t TqsParametricNvelop(GX_SHAPE* shape) {
  if (!shape) return TQ_NULL_SHAPE;
  if (!shape->parametric) return TQ_NULL_POINTER;
  return guarded([&] {
    const PARAMETRIC_SHAPE& p = *shape->parametric;
    const std::vector<GX_SYSTEM_POINT> points = curve_points(p);
    GX_SYSTEM_ENVELOPE box{p.x, p.y, p.x, p.y};
    // Starts again from the first point, because the centre need not belong to the box: a ring
    // segment from 10 to 80 degrees lies wholly to one side of it.
    if (!points.empty()) box = {points[0].x, points[0].y, points[0].x, points[0].y};
    for (const GX_SYSTEM_POINT& point : points) {
      box = {std::min(box.minx, point.x), std::min(box.miny, point.y), std::max(box.maxx, point.x),
             std::max(box.maxy, point.y)};
    }
    shape->envelope = box;
    // All points share one height and one measure, so the least and the greatest are the same.
    shape->min_z = shape->max_z = p.flags & GX_PARAMETRIC_HAS_Z ? p.z : 0;
    shape->min_m = shape->max_m = p.flags & GX_PARAMETRIC_HAS_M ? p.m : 0;
    // Set after the box and the ranges, which it declares to be valid.
    shape->library_flags |= kExtentKnown;
    return 0;
  });
}

int32_t TqsShapePrintParameters(const GX_SHAPE* shape, const char* indent, FILE* file) {
  if (!shape || !file) return TQ_NULL_POINTER;
  if (!is_parametric(*shape) || !shape->parametric) return 0;
  GX_KOBPOINT center{};
  get_center(*shape, &center, nullptr, nullptr);
  if (!indent) indent = "";
  const auto print = [&](const char* label, std::initializer_list<double> values) {
    std::fprintf(file, "%s%s: ", indent, label);
    // Must be a reference: the address of the value is compared with the end of the list to find
    // the last one, which gets a line break instead of a comma. A copy would never match.
    for (const double& value : values) {
      char digits[32];  // with a point in every locale
      const auto end =
          std::to_chars(digits, digits + sizeof digits, value, std::chars_format::general, 15).ptr;
      // std::to_chars writes no terminating zero, so the length is passed along with the digits.
      std::fprintf(file, "%.*s%s", static_cast<int>(end - digits), digits,
                   &value + 1 == values.end() ? "\n" : ", ");
    }
  };
  print("center", {center.x, center.y});
  double a = 0, b = 0, c = 0, d = 0;
  int32_t count = 0;
  // The getters are used so that angles appear in degrees and lengths in plane coordinates, and
  // not as they are stored. The centre is already printed, hence the null outputs.
  switch (shape->parametric->type) {
    case GX_PARAMETRIC_CIRCLE:
      TqShapeGetCircle(shape, nullptr, &a, &count, nullptr, nullptr);
      print("radius", {a});
      break;
    case GX_PARAMETRIC_ELLIPSE:
      TqShapeGetEllipse(shape, nullptr, &a, &b, &c, &count, nullptr, nullptr);
      print("angle", {a});
      print("semi-major axis", {b});
      print("semi-minor axis", {c});
      break;
    default:
      TqShapeGetWedge(shape, nullptr, &a, &b, &c, &d, &count, nullptr, nullptr);
      print("angles", {a, b});
      print("radii", {c, d});
  }
  std::fprintf(file, "%spoints: %d\n", indent, count);
  return 0;
}
