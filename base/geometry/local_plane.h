// A plane around a place on the earth, in which distances from there are the true ones.
#ifndef KOB_BASE_GEOMETRY_LOCAL_PLANE_H_
#define KOB_BASE_GEOMETRY_LOCAL_PLANE_H_

#include <vector>

#include "base/geometry/earth.h"
#include "base/geometry/geometry.h"

namespace kob::shape {

// Coordinates on the plane are metres, x to the east and y to the north.
class LocalPlane {
 public:
  LocalPlane(const Earth& earth, const GX_POINT& middle) : earth_(earth), middle_(middle) {}

  GX_POINT enter(const GX_POINT& place) const {
    double azimuth = 0;
    const double distance = earth_.metres(middle_, place, &azimuth);
    return {distance * std::sin(azimuth), distance * std::cos(azimuth)};
  }
  // Beyond the 180th meridian the longitudes go on.
  GX_POINT leave(const GX_POINT& point) const {
    GX_POINT place =
        earth_.away(middle_, std::hypot(point.x, point.y), std::atan2(point.x, point.y));
    place.x -= std::round((place.x - middle_.x) / turn()) * turn();
    return place;
  }

  const GX_POINT& middle() const { return middle_; }
  double turn() const { return 2 * M_PI / earth_.unit(); }
  // How far north the pole lies, which is negative for the southern one.
  double pole(bool north) const { return enter({middle_.x, (north ? 1 : -1) * turn() / 4}).y; }

 private:
  const Earth& earth_;
  const GX_POINT middle_;
};

// How many metres what is straight in degrees bulges out beside the shortest way between its ends.
double bulge(const Earth& earth, const GX_POINT& a, const GX_POINT& b);
// Adds the end of an edge to the places up to its beginning, in the same way as places_along().
void add_places_up_to(const GX_POINT& end, const Earth& earth, std::vector<GX_POINT>* places,
                      double fineness = HUGE_VAL);
// The points of a line or ring, with others between them where they lie more than a degree apart or
// an edge bulges out by more than so many metres: what is straight in degrees is not so on the
// earth.
std::vector<GX_POINT> places_along(const GX_SHAPE& shape, Range line, const Earth& earth,
                                   double fineness = HUGE_VAL);

}  // namespace kob::shape

#endif  // KOB_BASE_GEOMETRY_LOCAL_PLANE_H_
