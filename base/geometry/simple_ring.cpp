#include "base/geometry/simple_ring.h"

#include "base/geometry/box_tree.h"

namespace kob::shape {
namespace {

// The edges of a line in a tree of their boxes.
class EdgeTree {
 public:
  explicit EdgeTree(std::span<const GX_SYSTEM_POINT> line)
      : line_(line),
        edges_(line.size() - 1),
        closed_(line.front() == line.back()),
        patience_(kPatience * edges_),
        tree_(edges_, [&](size_t i) { return box_of(line[i], line[i + 1]); }) {}

  // Each pair of neighbours is looked at on its level; what lies within one of them is on those
  // below.
  bool touches_itself() {
    for (size_t level = 0; level < tree_.num_levels(); ++level) {
      for (size_t i = 0; i + 1 < tree_.size(level); i += 2) {
        if (meet(level, i, i + 1)) return true;
      }
    }
    return false;
  }

 private:
  static constexpr size_t kPatience = 1000;  // looks for each edge, after which others are faster

  // Does an edge of one node touch one of the other, but for the point that neighbours share?
  bool meet(size_t level, size_t a, size_t b) {
    if (!boxes_meet(tree_.box(level, a), tree_.box(level, b))) return false;
    if (patience_ == 0) return true;
    --patience_;
    if (level == 0) return edges_meet(a, b);
    const size_t below = tree_.size(level - 1);
    for (const size_t i : {2 * a + 1, 2 * a}) {
      if (i < below && meet(level - 1, i, 2 * b)) return true;
      if (i < below && 2 * b + 1 < below && meet(level - 1, i, 2 * b + 1)) return true;
    }
    return false;
  }

  // The boxes of these edges meet, and a < b.
  bool edges_meet(size_t a, size_t b) const {
    if (b == a + 1) return folds(line_[a], line_[b], line_[b + 1]);
    if (closed_ && a == 0 && b == edges_ - 1) return folds(line_[b], line_[0], line_[1]);
    const GX_SYSTEM_POINT &p = line_[a], &q = line_[a + 1], &r = line_[b], &s = line_[b + 1];
    return side(p, q, r) * side(p, q, s) <= 0 && side(r, s, p) * side(r, s, q) <= 0;
  }

  // Do two edges that follow each other lie on each other? So does one without a length.
  static bool folds(const GX_SYSTEM_POINT& a, const GX_SYSTEM_POINT& b, const GX_SYSTEM_POINT& c) {
    if (side(a, b, c) != 0) return false;
    const bool runs_on = a.x != b.x ? (a.x < b.x) == (b.x < c.x) && b.x != c.x
                                    : a.y != b.y && (a.y < b.y) == (b.y < c.y) && b.y != c.y;
    return !runs_on;
  }

  const std::span<const GX_SYSTEM_POINT> line_;
  const size_t edges_;
  const bool closed_;
  size_t patience_;
  const BoxTree tree_;
};

}  // namespace

bool is_simple_ring(std::span<const GX_SYSTEM_POINT> ring) {
  return ring.size() >= 4 && !EdgeTree(ring).touches_itself();
}

bool is_simple_line(std::span<const GX_SYSTEM_POINT> line) {
  return line.size() >= 2 && !EdgeTree(line).touches_itself();
}

}  // namespace kob::shape
