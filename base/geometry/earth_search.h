// Searching the shapes of a plane by one that the plane can't hold as a whole: a window that
// reaches farther than the map does, around a pole or over the line where the map ends.
//
// The shapes are led back to the earth, and compared there. Since that takes longer than to compare
// them in their plane, an atlas of it tells of most what becomes of them.
//
// The window may itself be one of a map that ends, or shows places twice, within it, as a view of a
// whole country's map from far away. Then it stays there, and each shape is led to that map.
#ifndef KOB_BASE_GEOMETRY_EARTH_SEARCH_H_
#define KOB_BASE_GEOMETRY_EARTH_SEARCH_H_

#include <memory>
#include <vector>

#include "base/geometry/atlas.h"
#include "base/geometry/reach.h"
#include "base/geometry/tq.h"

namespace kob::shape {

class GX_CLASS EarthSearch {
 public:
  EarthSearch() = default;
  EarthSearch(const EarthSearch&) = delete;
  ~EarthSearch() { TqsSrchFree(&search_); }

  // What is asked, where each shape lies to the filter or the filter to each shape? The other one
  // has no sides where it goes around the earth; a window up to a pole has no end there, either.
  enum class Asks { kForShapes, kForFilter };
  // Both references have their systems. `plane` must outlive this.
  int32_t set(const GX_SHAPE& filter, const GX_COORDREF& plane, Atlases* atlases, Asks asks);

  // The filter, in longitudes and latitudes or on its map.
  const GX_SHAPE* filter() const { return filter_.get(); }
  // Boxes of the plane that hold all that can meet the filter. None when that may lie anywhere.
  const std::vector<GX_ENVELOPE>& windows() const { return windows_; }

  // Where does a shape lie, by its extent in the plane?
  enum class Lies { kWithin, kApart, kUnknown };
  Lies find(const GX_ENVELOPE& extent);

  // Leads a shape of the plane to the filter. Longitudes begin again after each turn, so it may
  // have several places there, one for each number of turns. TQ_NOT_PROJECTED for one that lies
  // nowhere on the earth.
  struct Turns {
    int32_t first, last;  // ... at which the extents of both meet: none when the last comes first
  };
  int32_t lead(const GX_SHAPE& shape, GX_SHAPE* there, Turns* turns) const;
  // Leaves of a box in the plane what may lie on the earth. False when nothing does.
  bool cut_to_chart(GX_ENVELOPE* box) const;

 private:
  int32_t stay_on_map(const GX_SHAPE& filter);
  void compare_rows();
  int32_t go_around();
  int32_t take_away_sides(GX_SHAPE* shape) const;
  int32_t join_parts(GX_SHAPE* shape, GX_ENVELOPE* extent) const;
  bool is_around(const GX_SHAPE& shape, const GX_ENVELOPE& extent) const;
  void find_windows();
  void surround(int32_t page, GX_ENVELOPE* box);
  Lies place_of(const GX_ENVELOPE& box);
  Lies place_of(int32_t page);
  Lies find(int32_t page, const GX_ENVELOPE& extent);
  Turns turns_to(const GX_ENVELOPE& extent) const;

  const GX_COORDREF* plane_ = nullptr;
  Asks asks_ = Asks::kForShapes;
  double turn_ = 0;
  bool is_around_ = false;  // the filter meets itself
  Reached filter_, page_;
  GX_ENVELOPE extent_{};  // of the filter
  TQ_SEARCH search_{};
  std::shared_ptr<Atlas> atlas_;     // null while the filter is on its map
  std::vector<signed char> places_;  // of the pages, as far as they are known
  std::vector<GX_ENVELOPE> windows_;
};

}  // namespace kob::shape

#endif  // KOB_BASE_GEOMETRY_EARTH_SEARCH_H_
