// Heights and measures of what GEOS has made. It knows no measures, and no z of new points.
#ifndef KOB_BASE_GEOMETRY_HEIGHTS_H_
#define KOB_BASE_GEOMETRY_HEIGHTS_H_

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

  // Where a line runs along none that has measures, as on the edge of a window, it has none either.
  // Heights are then those of the nearest place.
  void fill(Points* points) const;
  // The same for corners of the sources that new lines join, as a hull does.
  void fill_corners(Points* points) const;

 private:
  class Source;
  void fill(const std::vector<Range>& lines, bool are_rings, Points* points) const;
  int64_t nearest_z(const GX_SYSTEM_POINT& point) const;

  std::vector<Source> sources_;
  bool has_z_ = false, has_m_ = false;
};

}  // namespace kob::shape

#endif  // KOB_BASE_GEOMETRY_HEIGHTS_H_
