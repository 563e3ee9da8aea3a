#include "base/geometry/seam.h"

#include <algorithm>

namespace kob::shape {
namespace {

// The borders of areas, which lie to their left. On the meridian an edge ends at each corner that
// any of them has there: so two that run along each other are exact opposites.
class Borders {
 public:
  Borders(int64_t x, const Points& areas) : x_(x) {
    for (const GX_SYSTEM_POINT& point : areas.xy)
      if (point.x == x && !is_separator(point)) corners_.push_back(point.y);
    std::ranges::sort(corners_);
    corners_.erase(std::unique(corners_.begin(), corners_.end()), corners_.end());
    stretches_.resize(corners_.size());
    edges_.reserve(areas.size());
    for_each_known_ring(areas, [&](Range ring, bool is_shell) {
      if (is_shell) joined_to_.push_back(static_cast<int32_t>(joined_to_.size()));
      add(std::span(areas.xy).subspan(ring.first, ring.count));
    });
    for (const Stretch& stretch : stretches_)
      if (stretch.up >= 0 && stretch.down >= 0) drop(stretch.up, stretch.down);
  }

  // Do two of them run the same way along the meridian? Then the areas lie on each other.
  bool is_broken() const { return is_broken_; }

  // What is left of them, each shell with its holes.
  Points rings() {
    struct Ring {
      int32_t part;
      bool is_hole;
      Range range;
    };
    std::vector<Ring> rings;
    std::vector<GX_SYSTEM_POINT> xy;
    xy.reserve(edges_.size() + edges_.size() / 3);  // the first point comes again
    std::vector<bool> is_done(edges_.size());
    for (int32_t first = 0; first < std::ssize(edges_); ++first) {
      // Each ring has corners beside the meridian. There it may touch itself.
      if (is_done[first] || edges_[first].from.x == x_) continue;
      const size_t begin = xy.size();
      for (int32_t i = first; !is_done[i]; i = behind(i)) {
        is_done[i] = true;
        xy.push_back(edges_[i].from);
      }
      xy.push_back(edges_[first].from);
      rings.push_back({part_of(edges_[first].part),
                       twice_area(std::span(xy).subspan(begin)) < 0,
                       {static_cast<int32_t>(begin), static_cast<int32_t>(xy.size() - begin)}});
    }
    std::ranges::stable_sort(rings, {}, [](const Ring& r) { return std::pair(r.part, r.is_hole); });
    Points points;
    points.xy.reserve(xy.size() + rings.size());
    for (const Ring& ring : rings) {
      if (!ring.is_hole && points.size()) points.add_separator(false, false);
      points.begin_ring();
      const auto first = xy.begin() + ring.range.first;
      points.xy.insert(points.xy.end(), first, first + ring.range.count);
    }
    return points;
  }

 private:
  struct Edge {
    GX_SYSTEM_POINT from;
    int32_t part, next, opposite = -1;  // the latter when both go
  };
  struct Stretch {
    int32_t up = -1, down = -1;  // the edges from one corner to the next, and back
  };

  void add(std::span<const GX_SYSTEM_POINT> ring) {
    const size_t first = edges_.size();
    const auto corner = [&](const GX_SYSTEM_POINT& point) {
      return std::ranges::lower_bound(corners_, point.y) - corners_.begin();
    };
    for (size_t i = 1; i < ring.size(); ++i) {
      const GX_SYSTEM_POINT &a = ring[i - 1], &b = ring[i];
      if (a.x != x_ || b.x != x_) {
        add(a);
        continue;
      }
      const auto from = corner(a), to = corner(b);
      for (auto k = from; k < to && !is_broken_; ++k) take(&stretches_[k].up, corners_[k]);
      for (auto k = from; k > to && !is_broken_; --k) take(&stretches_[k - 1].down, corners_[k]);
    }
    if (edges_.size() > first) edges_.back().next = static_cast<int32_t>(first);
  }
  void add(const GX_SYSTEM_POINT& from) {
    edges_.push_back({from, static_cast<int32_t>(joined_to_.size()) - 1,
                      static_cast<int32_t>(edges_.size()) + 1});
  }
  void take(int32_t* stretch, int64_t from) {
    is_broken_ = *stretch >= 0;
    *stretch = static_cast<int32_t>(edges_.size());
    add({x_, from});
  }

  void drop(int32_t up, int32_t down) {
    edges_[up].opposite = down;
    edges_[down].opposite = up;
    joined_to_[part_of(edges_[up].part)] = part_of(edges_[down].part);
  }
  int32_t part_of(int32_t part) {
    while (joined_to_[part] != part) part = joined_to_[part] = joined_to_[joined_to_[part]];
    return part;
  }

  // Where the next edge has gone, the border goes on behind its opposite.
  int32_t behind(int32_t edge) const {
    int32_t next = edges_[edge].next;
    while (edges_[next].opposite >= 0) next = edges_[edges_[next].opposite].next;
    return next;
  }

  const int64_t x_;
  std::vector<int64_t> corners_;  // on the meridian
  std::vector<Stretch> stretches_;
  std::vector<Edge> edges_;
  std::vector<int32_t> joined_to_;  // for each part another one, or itself
  bool is_broken_ = false;
};

}  // namespace

int32_t join_at(int64_t x, Points* areas) {
  turn_rings(areas);
  Borders borders(x, *areas);
  if (borders.is_broken()) return TQ_INVALID_SHAPE;
  Points joined = borders.rings();
  if (int32_t code = settle_rings(&joined)) return code;
  *areas = std::move(joined);
  return 0;
}

}  // namespace kob::shape
