// What the outlines of two shapes share, exactly, in whole system units. Where edges cross between
// units nothing is computed but that they do; everything else, ends of common stretches too, lies
// on vertices.
#ifndef KOB_BASE_GEOMETRY_OUTLINE_H_
#define KOB_BASE_GEOMETRY_OUTLINE_H_

#include <optional>
#include <vector>

#include "base/geometry/box_tree.h"
#include "base/geometry/geos.h"
#include "base/geometry/locate.h"

namespace kob::shape {

// Parts come in any order, but a tree wants neighbours side by side.
std::vector<Range> parts_by_place(const GX_SHAPE& shape);

// The points, lines or borders of a shape, which must live as long.
class Outline {
 public:
  struct Edge {
    GX_SYSTEM_POINT a, b;  // the same for a point or a shaft; an area lies on the left
    bool begins;           // the edge before it does not lead to a
  };

  // Leaves out the edges whose boxes don't meet `near`.
  Outline(const GX_SHAPE& shape, const GX_SYSTEM_ENVELOPE& near);

  int dimension() const { return dimension_; }  // of the shape; -1 for a nil one
  const std::vector<Edge>& edges() const { return edges_; }
  const BoxTree& tree() const { return *tree_; }
  bool reaches_out() const { return reaches_out_; }  // were edges left out?

  // Points, or where lines end, in order. Where an even number of lines do, they go on.
  const std::vector<GX_SYSTEM_POINT>& ends() const { return ends_; }
  // The index of this one, or -1.
  int find_end(const GX_SYSTEM_POINT& point) const;

  bool has_vertex(const GX_SYSTEM_POINT& point) const;  // among the edges that are there

  // Where the middle between two points lies to the area; outside of any other shape.
  Location locate_middle(const GX_SYSTEM_POINT& a, const GX_SYSTEM_POINT& b) const;

 private:
  void take_points();
  void add_line(std::span<const GX_SYSTEM_POINT> line, bool backwards,
                const GX_SYSTEM_ENVELOPE& near);
  void keep_odd_ends();

  const GX_SHAPE& shape_;
  int dimension_;
  bool reaches_out_ = false;
  std::vector<Edge> edges_;
  std::vector<GX_SYSTEM_POINT> ends_;
  std::optional<BoxTree> tree_;
  mutable int num_located_ = 0;
  mutable std::optional<Locator> locator_;  // made when many places are asked for
};

// The intersection matrix. With `only_answers` a cell tells whether there is anything, but not
// always its dimension: areas are done with at their first crossing.
geos::Matrix relate(const Outline& first, const Outline& second, bool only_answers);

// Have the shapes any point in common?
bool meet(const Outline& first, const Outline& second);
// Do lines or borders run along each other?
bool run_together(const Outline& first, const Outline& second);
// Do lines or borders meet where they don't run along each other? The ends of lines don't count.
bool cross(const Outline& first, const Outline& second);

}  // namespace kob::shape

#endif  // KOB_BASE_GEOMETRY_OUTLINE_H_
