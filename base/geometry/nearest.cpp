/*
 * Finds the nearest places of two sets of edges by going down both of their box trees together.
 * Search starts with the two topmost boxes, splits one of them at a time, and drops pairs of boxes
 * that are no nearer than the best distance so far. Pairs of single edges are then compared, which
 * lowers that distance and records the two places. Distances are kept as squares throughout, in
 * system units, which spares the roots and does not change their order.
 */
#include "base/geometry/nearest.h"

#include <cmath>

#include "base/geometry/outline.h"

namespace kob::shape {
namespace {

std::vector<Edges::Edge> edges_of(const GX_SHAPE& shape) {
  std::vector<Edges::Edge> edges;
  // A negative number of points would turn into a huge size without the max.
  edges.reserve(static_cast<size_t>(std::max(shape.num_points, 0)));
  const auto add = [&](Range line) {
    const GX_SYSTEM_POINT* points = shape.points + line.first;
    // A lone point becomes an edge without a length, so the search needs no case of its own for
    // points.
    if (line.count == 1) edges.push_back({points[0], points[0]});
    for (int32_t i = 1; i < line.count; ++i) edges.push_back({points[i - 1], points[i]});
  };
  for (const Range& part : parts_by_place(shape))
    base_type(shape) == GX_AREA ? for_each_ring(shape, part, add) : add(part);
  return edges;
}

double square_of(double x, double y) {
  return x * x + y * y;
}

// The square of the distance.
double between(const GX_SYSTEM_ENVELOPE& a, const GX_SYSTEM_ENVELOPE& b) {
  const auto gap = [](int64_t a_min, int64_t a_max, int64_t b_min, int64_t b_max) {
    // At most one of the differences is positive; when the ranges overlap neither is, and the gap
    // is 0. Ranges 0 to 4 and 7 to 9 give 7 - 4 = 3.
    return static_cast<double>(std::max({int64_t{0}, a_min - b_max, b_min - a_max}));
  };
  return square_of(gap(a.minx, a.maxx, b.minx, b.maxx), gap(a.miny, a.maxy, b.miny, b.maxy));
}

GX_POINT plain(const GX_SYSTEM_POINT& p) {
  return {static_cast<double>(p.x), static_cast<double>(p.y)};
}

class Search {
 public:
  Search(const Edges& first, const Edges& second) : first_(first), second_(second) {}

  bool run(GX_POINT ends[2]) {
    const size_t levels = first_.tree().num_levels(), others = second_.tree().num_levels();
    // A tree without levels has no edges, and ends stays untouched.
    if (levels == 0 || others == 0) return false;
    look({levels - 1, 0}, {others - 1, 0});
    ends[0] = ends_[0];
    ends[1] = ends_[1];
    return true;
  }

 private:
  struct Node {
    size_t level, i;
  };
  double between_boxes(const Node& a, const Node& b) const {
    return between(first_.tree().box(a.level, a.i), second_.tree().box(b.level, b.i));
  }

  // The nearer half comes first, so that most others need no look.
  void look(const Node& a, const Node& b) {
    if (a.level == 0 && b.level == 0) return compare(first_.list()[a.i], second_.list()[b.i]);
    // The higher node is split, so both sides come down together. As both being at level 0 is
    // dealt with above, the one chosen has a level below it.
    const bool splits_first = a.level >= b.level;
    const Node& whole = splits_first ? a : b;
    const size_t size = (splits_first ? first_ : second_).tree().size(whole.level - 1);
    struct Half {
      Node a, b;
      double distance;
    } halves[2];
    int count = 0;
    // Node i covers nodes 2i and 2i + 1 of the level below. The last may have just one: of 5
    // nodes, number 2 covers number 4 alone.
    for (size_t i = 2 * whole.i; i < std::min(2 * whole.i + 2, size); ++i) {
      const Node half{whole.level - 1, i};
      const Node &left = splits_first ? half : a, &right = splits_first ? b : half;
      halves[count++] = {left, right, between_boxes(left, right)};
    }
    if (count == 2 && halves[1].distance < halves[0].distance) std::swap(halves[0], halves[1]);
    // The first look may have lowered shortest_, so it is read again for the second half. No edge
    // is nearer than its box, hence nothing is lost, and at 0 the search ends.
    for (int i = 0; i < count; ++i)
      if (halves[i].distance < shortest_) look(halves[i].a, halves[i].b);
  }

  void compare(const Edges::Edge& e, const Edges::Edge& f) {
    // Edges cross when the ends of each lie strictly on different sides of the other.
    const int fa = side(e.a, e.b, f.a), fb = side(e.a, e.b, f.b), ea = side(f.a, f.b, e.a),
              eb = side(f.a, f.b, e.b);
    if (fa * fb < 0 && ea * eb < 0) return meet(e, f);
    // Otherwise one of the four ends is nearest. Where edges touch it lies on the other one.
    compare(e.a, f, 0);
    compare(e.b, f, 0);
    compare(f.a, e, 1);
    compare(f.b, e, 1);
  }

  void meet(const Edges::Edge& e, const Edges::Edge& f) {
    // Edges that cross are not parallel, so the divisor is not 0. For e from (0, 0) to (4, 0) and
    // f from (1, -1) to (1, 3), part is 4 / 16, and the place is (1, 0).
    const double dx = static_cast<double>(f.b.x - f.a.x), dy = static_cast<double>(f.b.y - f.a.y),
                 ex = static_cast<double>(e.b.x - e.a.x), ey = static_cast<double>(e.b.y - e.a.y),
                 part = (static_cast<double>(f.a.x - e.a.x) * dy -
                         static_cast<double>(f.a.y - e.a.y) * dx) /
                        (ex * dy - ey * dx);
    const GX_POINT a = plain(e.a);
    ends_[0] = ends_[1] = {a.x + part * ex, a.y + part * ey};
    shortest_ = 0;
  }

  void compare(const GX_SYSTEM_POINT& p, const Edges::Edge& edge, int end_of_point) {
    const double ex = static_cast<double>(edge.b.x - edge.a.x),
                 ey = static_cast<double>(edge.b.y - edge.a.y),
                 px = static_cast<double>(p.x - edge.a.x), py = static_cast<double>(p.y - edge.a.y),
                 length = square_of(ex, ey);
    // Clamping keeps the foot on the edge: for (5, 3) and an edge from (0, 0) to (4, 0), 20 / 16
    // becomes 1, and the square of the distance is 1 + 9 = 10. An edge without a length counts as
    // its point a.
    const double part = length > 0 ? std::clamp((px * ex + py * ey) / length, 0.0, 1.0) : 0;
    // Decided on the whole units, since the rounded foot could miss the point by a little and make
    // touching edges seem apart. Being in line is not enough; the boxes tell whether the point is
    // within the edge.
    const bool is_on =
        side(edge.a, edge.b, p) == 0 && boxes_meet(box_of(p, p), box_of(edge.a, edge.b));
    const double distance = is_on ? 0 : square_of(px - part * ex, py - part * ey);
    if (distance >= shortest_) return;
    shortest_ = distance;
    const GX_POINT a = plain(edge.a);
    // The index says which of the two sets the point belongs to, so that ends_[0] stays with the
    // first set even when the point comes from the second.
    ends_[end_of_point] = plain(p);
    ends_[1 - end_of_point] = is_on ? plain(p) : GX_POINT{a.x + part * ex, a.y + part * ey};
  }

  const Edges &first_, &second_;
  double shortest_ = HUGE_VAL;
  GX_POINT ends_[2]{};
};

}  // namespace

Edges::Edges(const GX_SHAPE& shape) : Edges(edges_of(shape)) {}

bool find_nearest(const Edges& first, const Edges& second, GX_POINT ends[2]) {
  return Search(first, second).run(ends);
}

}  // namespace kob::shape
