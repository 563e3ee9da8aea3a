// The inside of a shape: its parts and rings, and the points that make a new one.
#ifndef KOB_BASE_GEOMETRY_GEOMETRY_H_
#define KOB_BASE_GEOMETRY_GEOMETRY_H_

#include <memory>
#include <span>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "base/geometry/tq.h"
#include "base/geometry/units.h"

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
inline bool operator==(const GX_POINT& a, const GX_POINT& b) {
  return a.x == b.x && a.y == b.y;
}
struct PointHash {
  size_t operator()(const GX_SYSTEM_POINT& p) const {
    return static_cast<size_t>(p.x) * 0x9e3779b97f4a7c15u ^ static_cast<size_t>(p.y);
  }
};
struct SamePoint {
  bool operator()(const GX_SYSTEM_POINT& a, const GX_SYSTEM_POINT& b) const { return a == b; }
};
template <class Value>
using PointMap = std::unordered_map<GX_SYSTEM_POINT, Value, PointHash, SamePoint>;
using PointSet = std::unordered_set<GX_SYSTEM_POINT, PointHash, SamePoint>;

inline bool is_separator(const GX_SYSTEM_POINT& point) {
  return point.x == TQ_SEPARATOR_X && point.y == TQ_SEPARATOR_Y;
}
// Of a damaged shape some may lie beyond: they would be rounded, or taken for separators.
inline bool are_in_range(std::span<const GX_SYSTEM_POINT> points, double limit) {
  const auto most = static_cast<int64_t>(limit);
  return std::ranges::all_of(points, [most](const GX_SYSTEM_POINT& p) {
    return is_separator(p) || (std::min(p.x, p.y) >= 0 && std::max(p.x, p.y) <= most);
  });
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

// Follows a ring from its first point until that comes again. One other place between them encloses
// nothing, so it must have been at two at least.
template <class Point>
class RingWalk {
 public:
  explicit RingWalk(const Point* first) : first_(first) {}
  // Is this the point that closes the ring?
  bool closes(const Point& point) {
    if (point == *first_) return has_area_;
    if (has_area_) return false;
    if (!second_) second_ = &point;
    has_area_ = !(point == *second_);
    return false;
  }

 private:
  const Point *first_, *second_ = nullptr;
  bool has_area_ = false;
};

// The end of the ring that begins at `first`, or 0 when it is not closed.
template <class Point>
int32_t ring_end(const Point* points, int32_t first, int32_t end) {
  RingWalk ring(points + first);
  int32_t i = first + 1;
  while (i < end && !ring.closes(points[i])) ++i;
  if (i >= end) return 0;
  int32_t next = i + 1;
  while (next < end && points[next] == points[first]) ++next;
  if (next == i + 1) return next;
  // Repetitions of the point belong to this ring, but the last one may begin a hole that touches
  // its shell there. Then a ring from that one on closes sooner than one from the point behind it.
  RingWalk with(points + next - 1), without(points + next);
  for (i = next; i < end; ++i) {
    if (with.closes(points[i])) return next - 1;
    if (i > next && without.closes(points[i])) break;
  }
  return next;
}

// Calls f(Range) for each ring of an area's part. Nothing in the points marks where one ends.
template <class F>
void for_each_ring(const GX_SHAPE& shape, Range part, F&& f) {
  for (int32_t first = part.first; first < part.end();) {
    const int32_t end = ring_end(shape.points, first, part.end());
    if (end == 0) return;
    f(Range{first, end - first});
    first = end;
  }
}

// A window on a map: a ring with one corner on each corner of its box.
GX_API bool is_rectangle(const GX_SHAPE& shape);

// Do these points lie at one place? Those above each other do in the plan alone: a shaft is a line.
bool is_one_place(const GX_SHAPE& shape, Range line);

// Does the way from this point to the next one go straight up or down?
inline bool is_upright(const GX_SHAPE& shape, int32_t point) {
  return shape.z && shape.points[point] == shape.points[point + 1] &&
         shape.z[point] != shape.z[point + 1];
}

std::vector<Range> parts_of(const GX_SHAPE& shape);
std::vector<Range> rings_of(const GX_SHAPE& shape, Range part);

// On which side of the line from a to b the point lies: 1 left, 0 on it, -1 right. Products of
// system units take up to 107 bits.
inline int side(const GX_SYSTEM_POINT& a, const GX_SYSTEM_POINT& b, const GX_SYSTEM_POINT& p) {
  __extension__ typedef __int128 Wide;
  const Wide left = Wide{b.x - a.x} * (p.y - a.y), right = Wide{b.y - a.y} * (p.x - a.x);
  return (left > right) - (left < right);
}

// Twice the area of a ring, positive when it runs counter-clockwise.
double twice_area(std::span<const GX_SYSTEM_POINT> ring);

// The points of a shape that is being made.
struct Points {
  std::vector<GX_SYSTEM_POINT> xy;
  std::vector<int64_t> z, m;  // as many as xy, or none
  // The first point of each ring of an area; empty while they are not known. Rings that are rounded
  // or moved can fall on themselves, after which for_each_ring() would find others.
  std::vector<int32_t> rings;

  bool has_z() const { return !z.empty(); }
  bool has_m() const { return !m.empty(); }
  size_t size() const { return xy.size(); }
  void add_separator(bool with_z, bool with_m);
  void begin_ring() { rings.push_back(static_cast<int32_t>(xy.size())); }
  void add(const GX_SHAPE& source, Range range);
  void add(const Points& other, Range range);
  // A place on the edge behind a point, by its part of the way.
  void add_on_edge(const GX_SHAPE& source, int32_t point, double part);
  void reverse(Range range);
};

// Calls f(Range, is_shell) for each ring of an area that is being made.
template <class F>
void for_each_known_ring(const Points& points, F&& f) {
  for (size_t i = 0; i < points.rings.size(); ++i) {
    const int32_t first = points.rings[i];
    int32_t end =
        i + 1 < points.rings.size() ? points.rings[i + 1] : static_cast<int32_t>(points.size());
    if (is_separator(points.xy[end - 1])) --end;
    f(Range{first, end - first}, first == 0 || is_separator(points.xy[first - 1]));
  }
}
// Looks for the rings as for_each_ring() does. What is not closed counts as a ring.
void find_rings(Points* points);
// Gives new areas the form in which for_each_ring() finds these rings again. The code tells why
// that is impossible.
int32_t settle_rings(Points* points);

// Plane points and the index of each part's first one, as outside forms bring them.
struct PlanePoints {
  std::vector<GX_POINT> xy;
  std::vector<double> z, m;  // as many as xy, or none
  std::vector<int32_t> parts;
  std::vector<int32_t> rings;  // the first point of each, or none when the form does not tell
};
// Makes the target a shape of this type. A line that crosses itself becomes one that may.
int32_t build(int32_t base_type, const PlanePoints& points, GX_SHAPE* target);
// Builds a shape from points that build() refused with `fault`, when that is a rule of validity and
// the shape can be repaired.
int32_t build_repaired(int32_t base_type, const PlanePoints& points, int32_t fault,
                       GX_SHAPE* target);

// Gives the target the points as its geometry. Its reference, id and attachments stay; everything
// computed is dropped and the envelope made anew. The target is unchanged after a failure.
int32_t set_points(GX_SHAPE* target, int32_t entity_type, const Points& points);

// The rule that the points break, or 0. Rings that run the wrong way break none, but are told.
int32_t check_geometry(const GX_SHAPE& shape, bool* wrong_direction);
// A shape that only borrows the points, to be looked at before it exists.
GX_SHAPE borrow(Points& points, int32_t entity_type);
// Gives the target the points when they keep the rules of the type; rings are turned the right way.
// No points make it nil.
int32_t set_checked(GX_SHAPE* target, int32_t base_type, Points* points);
// The rule that new points break, or 0. Afterwards an area's rings run the right way and are found
// again by those who read it.
int32_t check_points(int32_t base_type, Points* points);
// Is it one of the rules for lines and areas, which a shape can break and be repaired?
bool is_rule(int32_t fault);
// Makes areas that break a rule valid. What is left of them keeps its heights and measures.
int32_t mend_areas(Points* points);
// Drops the lines of which all points fell together, and splits simple ones where they cross.
int32_t mend_lines(int32_t base_type, Points* points);
// Turns shells counter-clockwise and holes clockwise.
void turn_rings(Points* points);
// The type code for points that may hold separators.
int32_t entity_type_of(int32_t base_type, const Points& points);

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

#endif  // KOB_BASE_GEOMETRY_GEOMETRY_H_
