// Boxes of things that lie in a row, each near its neighbours, so that a tree of them needs no
// sorting: a node is the box of two neighbours of the level below.
#ifndef KOB_BASE_GEOMETRY_BOX_TREE_H_
#define KOB_BASE_GEOMETRY_BOX_TREE_H_

#include <algorithm>
#include <utility>
#include <vector>

#include "base/geometry/geometry.h"

namespace kob::shape {

// Of envelopes in coordinates, too.
template <class Box>
bool boxes_meet(const Box& a, const Box& b) {
  return a.minx <= b.maxx && b.minx <= a.maxx && a.miny <= b.maxy && b.miny <= a.maxy;
}
inline GX_SYSTEM_ENVELOPE box_of(const GX_SYSTEM_POINT& a, const GX_SYSTEM_POINT& b) {
  return {std::min(a.x, b.x), std::min(a.y, b.y), std::max(a.x, b.x), std::max(a.y, b.y)};
}
inline GX_SYSTEM_ENVELOPE box_of(const GX_SYSTEM_ENVELOPE& a, const GX_SYSTEM_ENVELOPE& b) {
  return {std::min(a.minx, b.minx), std::min(a.miny, b.miny), std::max(a.maxx, b.maxx),
          std::max(a.maxy, b.maxy)};
}

class BoxTree {
 public:
  // Calls box(i) for each of `size` things, which are the level 0.
  template <class F>
  BoxTree(size_t size, F&& box) {
    boxes_.reserve(2 * size + 64);
    for (size_t i = 0; i < size; ++i) boxes_.push_back(box(i));
    for (; size > 0; size = size > 1 ? (size + 1) / 2 : 0) {
      levels_.push_back({boxes_.size() - size, size});
      for (size_t i = 0; i < size && size > 1; i += 2) {
        const size_t first = levels_.back().first + i;
        boxes_.push_back(box_of(boxes_[first], boxes_[i + 1 < size ? first + 1 : first]));
      }
    }
  }

  size_t num_levels() const { return levels_.size(); }
  size_t size(size_t level) const { return levels_[level].size; }
  const GX_SYSTEM_ENVELOPE& box(size_t level, size_t i) const {
    return boxes_[levels_[level].first + i];
  }

 private:
  struct Level {
    size_t first, size;
  };
  std::vector<GX_SYSTEM_ENVELOPE> boxes_;
  std::vector<Level> levels_;
};

// Calls f(i, j) for each two things of two trees whose boxes meet, until it says true.
template <class F>
bool find_meeting(const BoxTree& a, const BoxTree& b, F&& f) {
  struct Search {
    const BoxTree &a, &b;
    F& f;
    bool below(size_t a_level, size_t i, size_t b_level, size_t j) {
      if (!boxes_meet(a.box(a_level, i), b.box(b_level, j))) return false;
      if (a_level == 0 && b_level == 0) return f(i, j);
      if (a_level >= b_level) {
        return below(a_level - 1, 2 * i, b_level, j) ||
               (2 * i + 1 < a.size(a_level - 1) && below(a_level - 1, 2 * i + 1, b_level, j));
      }
      return below(a_level, i, b_level - 1, 2 * j) ||
             (2 * j + 1 < b.size(b_level - 1) && below(a_level, i, b_level - 1, 2 * j + 1));
    }
  };
  return a.num_levels() > 0 && b.num_levels() > 0 &&
         Search{a, b, f}.below(a.num_levels() - 1, 0, b.num_levels() - 1, 0);
}

}  // namespace kob::shape

#endif  // KOB_BASE_GEOMETRY_BOX_TREE_H_
