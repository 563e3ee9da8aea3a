#include "base/geometry/locate.h"

#include <algorithm>

namespace kob::shape {
namespace {

using Edge = Locator::Edge;

// Counts how often a line from the point to the east crosses edges. The point is given in so many
// parts of a unit.
template <int kParts>
class Crossings {
 public:
  explicit Crossings(const GX_SYSTEM_POINT& point) : p_(point) {}

  // False when the point lies on the edge.
  bool add(const Edge& edge) {
    const Edge e{{kParts * edge.a.x, kParts * edge.a.y}, {kParts * edge.b.x, kParts * edge.b.y}};
    if (std::max(e.a.y, e.b.y) < p_.y || std::min(e.a.y, e.b.y) > p_.y) return true;
    if (std::max(e.a.x, e.b.x) < p_.x) return true;
    // Products of system units take up to 107 bits, of their halves 109.
    __extension__ typedef __int128 Wide;
    const Wide side = Wide{e.b.x - e.a.x} * (p_.y - e.a.y) - Wide{e.b.y - e.a.y} * (p_.x - e.a.x);
    // In line with the edge: on it, unless that is a level one further east.
    if (side == 0) return std::min(e.a.x, e.b.x) > p_.x;
    // An end at the height of the point counts for one of the two edges that meet there.
    if ((e.a.y > p_.y) != (e.b.y > p_.y)) inside_ ^= (side > 0) == (e.b.y > e.a.y);
    return true;
  }
  Location location() const { return inside_ ? Location::kInside : Location::kOutside; }

 private:
  const GX_SYSTEM_POINT p_;
  bool inside_ = false;
};

template <class F>
void for_each_edge(const GX_SHAPE& area, F&& f) {
  for_each_part(area, [&](Range part) {
    for_each_ring(area, part, [&](Range ring) {
      for (int32_t i = ring.first + 1; i < ring.end(); ++i) {
        f(Edge{area.points[i - 1], area.points[i]});
      }
    });
  });
}

template <int kParts>
Location find(const GX_SHAPE& area, const GX_SYSTEM_POINT& point) {
  Crossings<kParts> crossings(point);
  bool on_border = false;
  for_each_edge(area, [&](const Edge& edge) { on_border |= !crossings.add(edge); });
  return on_border ? Location::kBorder : crossings.location();
}

}  // namespace

Location locate(const GX_SHAPE& area, const GX_SYSTEM_POINT& point) {
  return find<1>(area, point);
}
Location locate_middle(const GX_SHAPE& area, const GX_SYSTEM_POINT& a, const GX_SYSTEM_POINT& b) {
  return find<2>(area, {a.x + b.x, a.y + b.y});
}

Locator::Locator(const GX_SHAPE& area) {
  std::vector<Edge> edges;
  for_each_edge(area, [&](const Edge& edge) { edges.push_back(edge); });
  if (edges.empty()) return;
  low_ = edges[0].a.y;
  for (const Edge& e : edges) {
    low_ = std::min(low_, e.a.y);
    high_ = std::max(high_, e.a.y);
  }
  // About as many layers as edges, but fewer where long edges would fill them.
  constexpr size_t kMostCopies = 8;
  size_t layers = edges.size(), copies = 0;
  for (;; layers /= 2) {
    height_ = (high_ - low_) / static_cast<int64_t>(layers) + 1;
    copies = 0;
    for (const Edge& e : edges) {
      copies += layer_of(std::max(e.a.y, e.b.y)) - layer_of(std::min(e.a.y, e.b.y)) + 1;
    }
    if (layers == 1 || copies <= kMostCopies * edges.size()) break;
  }
  const auto for_each_copy = [&](auto&& f) {
    for (const Edge& e : edges) {
      const size_t last = layer_of(std::max(e.a.y, e.b.y));
      for (size_t layer = layer_of(std::min(e.a.y, e.b.y)); layer <= last; ++layer) f(layer, e);
    }
  };
  begins_.assign(layer_of(high_) + 2, 0);
  for_each_copy([&](size_t layer, const Edge&) { ++begins_[layer + 1]; });
  for (size_t i = 1; i < begins_.size(); ++i) begins_[i] += begins_[i - 1];
  edges_.resize(copies);
  std::vector<size_t> next = begins_;
  for_each_copy([&](size_t layer, const Edge& e) { edges_[next[layer]++] = e; });
}

template <int kParts>
Location Locator::locate(const GX_SYSTEM_POINT& point) const {
  // Edges end on whole units: one that reaches a height between two also reaches the lower.
  const int64_t y = point.y / kParts;
  if (y < low_ || y > high_) return Location::kOutside;
  const size_t layer = layer_of(y);
  Crossings<kParts> crossings(point);
  for (size_t i = begins_[layer]; i < begins_[layer + 1]; ++i) {
    if (!crossings.add(edges_[i])) return Location::kBorder;
  }
  return crossings.location();
}

Location Locator::locate(const GX_SYSTEM_POINT& point) const {
  return locate<1>(point);
}
Location Locator::locate_middle(const GX_SYSTEM_POINT& a, const GX_SYSTEM_POINT& b) const {
  return locate<2>({a.x + b.x, a.y + b.y});
}

}  // namespace kob::shape
