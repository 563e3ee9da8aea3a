// Where a point lies to an area: exactly, in whole system units.
#ifndef KOB_BASE_GEOMETRY_LOCATE_H_
#define KOB_BASE_GEOMETRY_LOCATE_H_

#include <vector>

#include "base/geometry/geometry.h"

namespace kob::shape {

enum class Location { kOutside, kBorder, kInside };

// One look at each edge.
Location locate(const GX_SHAPE& area, const GX_SYSTEM_POINT& point);
// The middle between two points, which may lie between units.
Location locate_middle(const GX_SHAPE& area, const GX_SYSTEM_POINT& a, const GX_SYSTEM_POINT& b);

// For many points and one area: its edges lie sorted in layers by their heights.
class Locator {
 public:
  explicit Locator(const GX_SHAPE& area);
  Location locate(const GX_SYSTEM_POINT& point) const;
  Location locate_middle(const GX_SYSTEM_POINT& a, const GX_SYSTEM_POINT& b) const;

  struct Edge {
    GX_SYSTEM_POINT a, b;
  };

 private:
  template <int kParts>
  Location locate(const GX_SYSTEM_POINT& point) const;
  size_t layer_of(int64_t y) const { return static_cast<size_t>((y - low_) / height_); }

  int64_t low_ = 0, high_ = -1, height_ = 1;
  std::vector<size_t> begins_;  // of each layer's edges, and the end of the last
  std::vector<Edge> edges_;     // once in each layer that they reach
};

}  // namespace kob::shape

#endif  // KOB_BASE_GEOMETRY_LOCATE_H_
