// The inside of a shape: its parts and rings, and the points that make a new one.
#ifndef KOB_PLATFORM_SHAPE_GEOMETRY_H_
#define KOB_PLATFORM_SHAPE_GEOMETRY_H_

#include <span>
#include <vector>

#include "platform/shape/tq.h"
#include "platform/shape/units.h"

namespace kob::shape {

// Bits of library_flags.
enum : uint32_t {
  kExtentKnown = 1,
  kAreaKnown = 2,
  kLengthKnown = 4,
  kKnown = 7,
  kReadOnly = 0x100
};

constexpr GX_SYSTEM_POINT kSeparator{TQ_SEPARATOR_X, TQ_SEPARATOR_Y};

inline bool operator==(const GX_SYSTEM_POINT& a, const GX_SYSTEM_POINT& b) {
  return a.x == b.x && a.y == b.y;
}
inline bool is_separator(const GX_SYSTEM_POINT& point) {
  return point.x == TQ_SEPARATOR_X && point.y == TQ_SEPARATOR_Y;
}

inline int16_t base_type(const GX_SHAPE& shape) {
  return static_cast<int16_t>(shape.entity_type & ~GX_MULTIPART);
}
inline bool is_parametric(const GX_SHAPE& shape) {
  return shape.parametric_flags & GX_SHAPE_IS_PARAMETRIC;
}

// Points that belong together, by their indexes.
struct Range {
  int32_t first = 0, count = 0;
  int32_t end() const { return first + count; }
};

// Calls f(Range) for each part: what lies between two separators.
template <class F>
void for_each_part(const GX_SHAPE& shape, F&& f) {
  if (!shape.points) return;
  int32_t first = 0;
  for (int32_t i = 0; i <= shape.num_points; ++i) {
    if (i < shape.num_points && !is_separator(shape.points[i])) continue;
    if (i > first) f(Range{first, i - first});
    first = i + 1;
  }
}

// Calls f(Range) for each ring of an area's part. A ring ends where its first point comes again.
template <class F>
void for_each_ring(const GX_SHAPE& shape, Range part, F&& f) {
  int32_t first = part.first;
  for (int32_t i = first + 1; i < part.end(); ++i) {
    if (!(shape.points[i] == shape.points[first])) continue;
    f(Range{first, i - first + 1});
    first = ++i;
  }
}

std::vector<Range> parts_of(const GX_SHAPE& shape);
std::vector<Range> rings_of(const GX_SHAPE& shape, Range part);

// Twice the area of a ring, positive when it runs counter-clockwise.
double twice_area(std::span<const GX_SYSTEM_POINT> ring);

// The points of a shape that is being made.
struct Points {
  std::vector<GX_SYSTEM_POINT> xy;
  std::vector<int64_t> z, m;  // as many as xy, or none

  bool has_z() const { return !z.empty(); }
  bool has_m() const { return !m.empty(); }
  size_t size() const { return xy.size(); }
  void add_separator(bool with_z, bool with_m);
  void add(const GX_SHAPE& source, Range range);
  void reverse(Range range);
};

// Gives the target the points as its geometry. Its reference, id and attachments stay; everything
// computed is dropped and the envelope made anew. The target is unchanged after a failure.
int32_t set_points(GX_SHAPE* target, int32_t entity_type, const Points& points);

// The rule that the points break, or 0. Rings that run the wrong way break none, but are told.
int32_t check_geometry(const GX_SHAPE& shape, bool* wrong_direction);
// Makes the target the area of these rings, turned the right way, when they keep the rules.
int32_t set_area(GX_SHAPE* target, Points* points);

// Null, inactive or read-only: the code for a shape that can't be written to. 0 otherwise.
int32_t check_target(const GX_SHAPE* target);
int32_t check_source(const GX_SHAPE* source);

// Runs a function that may throw for lack of memory.
template <class F>
int32_t guarded(F&& f) try {
  return f();
} catch (const std::exception&) {
  return TQ_OUT_OF_MEMORY;
}

}  // namespace kob::shape

#endif  // KOB_PLATFORM_SHAPE_GEOMETRY_H_
