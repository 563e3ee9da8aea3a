// Where shapes come nearest to each other, by trees of their edges.
#ifndef KOB_BASE_GEOMETRY_NEAREST_H_
#define KOB_BASE_GEOMETRY_NEAREST_H_

#include <vector>

#include "base/geometry/box_tree.h"

namespace kob::shape {

// Edges of lines and rings, or points.
class Edges {
 public:
  struct Edge {
    GX_SYSTEM_POINT a, b;  // the same for a point
  };

  // The edges should lie near their neighbours in the list.
  explicit Edges(std::vector<Edge> list)
      : list_(std::move(list)),
        tree_(list_.size(), [&](size_t i) { return box_of(list_[i].a, list_[i].b); }) {}
  explicit Edges(const GX_SHAPE& shape);

  const std::vector<Edge>& list() const { return list_; }
  const BoxTree& tree() const { return tree_; }
  // Of all edges; there must be one.
  const GX_SYSTEM_ENVELOPE& box() const { return tree_.box(tree_.num_levels() - 1, 0); }

 private:
  std::vector<Edge> list_;
  BoxTree tree_;
};

// Two places, in system units; the same where edges meet. False when there are no edges.
bool find_nearest(const Edges& first, const Edges& second, GX_POINT ends[2]);

}  // namespace kob::shape

#endif  // KOB_BASE_GEOMETRY_NEAREST_H_
