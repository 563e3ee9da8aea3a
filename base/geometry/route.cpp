// Routes: what lies where along a line, by its measures.
#include <algorithm>

#include "base/geometry/result.h"

namespace kob::shape {
namespace {

// An empty shape passes, so callers must handle it themselves. Otherwise every point needs a
// measure, except the separators between parts, which aren't places.
int32_t check_route(const GX_SHAPE* shape) {
  if (int32_t code = check_source(shape)) return code;
  if (TqShapeIsNil(shape)) return 0;
  if (!shape->m || !shape->points) return TQ_NO_MEASURES;
  for (int32_t i = 0; i < shape->num_points; ++i) {
    if (shape->m[i] == TQ_NO_MEASURE && !is_separator(shape->points[i])) return TQ_NO_MEASURES;
  }
  return 0;
}

// Calls f(Range) for each line, and for each ring of an area.
template <class F>
void for_each_line(const GX_SHAPE& shape, F&& f) {
  for_each_part(shape, [&](Range part) {
    base_type(shape) == GX_AREA ? for_each_ring(shape, part, f) : f(part);
  });
}

// What a shape has between two measures.
class Stretches {
 public:
  // All the work is done here, with `low` not above `high`. Segments add to `open_` as long as the
  // line stays between the measures, and close() moves the finished stretch to the lines or the
  // points. Each line is closed at its end, so no stretch runs on into the next. The shape is kept
  // by reference and must outlive this object.
  Stretches(const GX_SHAPE& shape, double low, double high)
      : shape_(shape), low_(low), high_(high) {
    if (TqShapeIsPoint(&shape)) {
      for_each_part(shape, [&](Range part) {
        const auto m = static_cast<double>(shape.m[part.first]);
        if (m < low || m > high) return;
        open_.add(shape, {part.first, 1});
        close();
      });
      return;
    }
    for_each_line(shape, [&](Range line) {
      for (int32_t i = line.first + 1; i < line.end(); ++i) follow(i);
      close();
    });
  }
  const Points& lines() const { return lines_; }
  const Points& points() const { return points_; }

 private:
  // Finds the share of the segment that lies between the measures. From measure 0 to 10 with
  // limits 2 and 5 that is 0.2 to 0.5; from 10 down to 0 it is 0.5 to 0.8, which is why the two
  // are ordered. A segment with one constant measure within the limits belongs to it whole.
  void follow(int32_t i) {
    const auto m0 = static_cast<double>(shape_.m[i - 1]), m1 = static_cast<double>(shape_.m[i]);
    if (std::max(m0, m1) < low_ || std::min(m0, m1) > high_) return close();
    double from = 0, to = 1;
    if (m0 != m1) {
      const double at_low = (low_ - m0) / (m1 - m0), at_high = (high_ - m0) / (m1 - m0);
      from = std::max(std::min(at_low, at_high), 0.0);
      to = std::min(std::max(at_low, at_high), 1.0);
    }
    if (from > 0) close();
    // If a stretch is still open, the segment before ended on this very point and has added it. So
    // a single measure that lies exactly on a corner between two segments is found once, not
    // twice.
    if (!open_.size()) open_.add_on_edge(shape_, i - 1, from);
    if (to > from) open_.add_on_edge(shape_, i - 1, to);
    if (to < 1) close();
  }

  // A stretch that never leaves its place counts as a point, and only its first point is kept.
  void close() {
    if (!open_.size()) return;
    const Range all{0, static_cast<int32_t>(open_.size())};
    const bool is_place = is_one_place(borrow(open_, GX_LINE), all);
    Points& kind = is_place ? points_ : lines_;
    if (kind.size()) kind.add_separator(shape_.z, true);
    kind.add(open_, is_place ? Range{0, 1} : all);
    open_ = {};
  }

  const GX_SHAPE& shape_;
  const double low_, high_;
  Points open_, lines_, points_;
};

// The two measures may come in either order. Lines come before points in the result, and when
// nothing is found the count is 0 and the array null.
int32_t find(const GX_SHAPE* shape, double from, double to, int32_t* count, GX_SHAPE*** shapes) {
  if (int32_t code = check_route(shape)) return code;
  if (!count || !shapes) return TQ_NULL_POINTER;
  if (!std::isfinite(from) || !std::isfinite(to)) return TQ_BAD_VALUE;
  return guarded([&]() {
    const Axis axis = m_axis(*shape->coordref);
    ShapeArray found;
    if (!TqShapeIsNil(shape)) {
      // On whole units, as the measures themselves: 0.07 x 100 is a little more than 7.
      const Stretches stretches(*shape, std::nearbyint(axis.scaled(std::min(from, to))),
                                std::nearbyint(axis.scaled(std::max(from, to))));
      const int32_t type = TqShapeIsLine(shape) ? GX_LINE : GX_SIMPLE_LINE;
      if (int32_t code = found.add(*shape, type, stretches.lines())) return code;
      if (int32_t code = found.add(*shape, GX_POINT_SHAPE, stretches.points())) return code;
    }
    return found.give(count, shapes);
  });
}

// Points for every multiple of the step within the segment that ends at point i.
int32_t add_steps(const GX_SHAPE& shape, int32_t i, double origin, double step, Points* points) {
  // More than any store takes; a step that is far too small would fill the memory first.
  constexpr size_t kMostPoints = 100'000'000;
  // With the origin added, multiples count from measure 0 and not from the reference's own false
  // origin.
  const double m0 = static_cast<double>(shape.m[i - 1]) + origin;
  const double m1 = static_cast<double>(shape.m[i]) + origin;
  if (m0 == m1) return 0;
  const double direction = m1 > m0 ? 1 : -1;
  const double steps = std::abs(m1 - m0) / step;
  if (steps > static_cast<double>(kMostPoints - points->size())) return TQ_TOO_MANY_POINTS;
  // Takes only multiples strictly inside the segment, for the caller adds its ends. From 0 to 10
  // with a step of 5 that is just 5, and the same from 10 down to 0. Counting multiples instead of
  // adding up steps keeps rounding errors from growing.
  double multiple = direction > 0 ? std::floor(m0 / step) + 1 : std::ceil(m0 / step) - 1;
  for (; (m1 - multiple * step) * direction > 0; multiple += direction) {
    points->add_on_edge(shape, i - 1, (multiple * step - m0) / (m1 - m0));
  }
  return 0;
}

// Copies each line point by point and puts the new points in between. After an error the segments
// that remain are skipped, and the target isn't written.
int32_t interpolate(const GX_SHAPE& source, double delta, GX_SHAPE* target) {
  const GX_COORDREF& c = *source.coordref;
  Points points;
  int32_t code = 0;
  for_each_part(source, [&](Range part) {
    if (points.size()) points.add_separator(source.z, true);
    const auto follow = [&](Range line) {
      points.add(source, {line.first, 1});
      for (int32_t i = line.first + 1; i < line.end() && !code; ++i) {
        code = add_steps(source, i, c.falsem * c.munits, delta * c.munits, &points);
        points.add(source, {i, 1});
      }
    };
    base_type(source) == GX_AREA ? for_each_ring(source, part, follow) : follow(part);
  });
  return code ? code : deliver(source, base_type(source), points, target);
}

}  // namespace
}  // namespace kob::shape

using namespace kob::shape;

int32_t TqShapeFindAlong(const GX_SHAPE* shape, double measure, int32_t* count,
                         GX_SHAPE*** shapes) {
  return find(shape, measure, measure, count, shapes);
}
int32_t TqShapeFindBetween(const GX_SHAPE* shape, double from, double to, int32_t* count,
                           GX_SHAPE*** shapes) {
  return find(shape, from, to, count, shapes);
}

int32_t TqShapeInterpolateByMeasures(const GX_SHAPE* source, double delta, GX_SHAPE* target) {
  if (int32_t code = check_route(source)) return code;
  if (int32_t code = check_target(target)) return code;
  // Written this way round, the test refuses NaN as well as zero and negative steps.
  if (!(delta > 0)) return TQ_BAD_VALUE;
  return guarded([&] {
    return TqShapeIsNil(source) ? deliver(*source, GX_NIL, {}, target)
                                : interpolate(*source, delta, target);
  });
}
