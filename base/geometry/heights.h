// Heights and measures of what GEOS has made. It knows no measures, and no z of new points.
#ifndef KOB_BASE_GEOMETRY_HEIGHTS_H_
#define KOB_BASE_GEOMETRY_HEIGHTS_H_

#include <functional>
#include <initializer_list>
#include <vector>

#include "base/geometry/geometry.h"

namespace kob::shape {

// The shapes that a result came from; they must outlive this. A place alone tells too little, for a
// line may come there twice: so the lines of a result are followed along the edges on which they
// lie.
class Heights {
 public:
  explicit Heights(std::initializer_list<const GX_SHAPE*> sources);
  ~Heights();

  // Does a result have the shaft that a source has at this place? The first source is 0.
  using Keeps = std::function<bool(int source, const GX_SYSTEM_POINT& place)>;
  static bool all_shafts(int, const GX_SYSTEM_POINT&) { return true; }

  // Where a line runs along none that has measures, as on the edge of a window, it has none either.
  // Heights are then those of the nearest place.
  // A shaft is one place in the plan, in which GEOS works. What passes that gets the shaft back.
  // One with which a line ends, or that stands alone, comes back when `keeps` says so: the result
  // must be one of lines then.
  void fill(Points* points, const Keeps& keeps = {}) const;
  // The same for corners of the sources that new lines join, as a hull does.
  void fill_corners(Points* points) const;

 private:
  class Source;
  struct Under;
  struct Shaft;
  class Return;
  void fill(const std::vector<Range>& lines, bool are_rings, Points* points,
            std::vector<Under>* under) const;
  int64_t nearest_z(const GX_SYSTEM_POINT& point) const;

  std::vector<Source> sources_;
  bool has_z_ = false, has_m_ = false, has_shafts_ = false;
};

}  // namespace kob::shape

#endif  // KOB_BASE_GEOMETRY_HEIGHTS_H_
