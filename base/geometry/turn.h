// Planes that go around the earth: degrees, and maps that roll a cylinder around it. Where they end
// they begin again, and shapes may go on there: what lies a turn away is the same place.
#ifndef KOB_BASE_GEOMETRY_TURN_H_
#define KOB_BASE_GEOMETRY_TURN_H_

#include <vector>

#include "base/geometry/tq.h"
#include "base/projection/ku.h"

namespace kob::shape {

// The way once around the earth along x, which is 0 in other planes, and about where x has its
// middle. Degrees have the poles at y = -pole and y = pole; of maps that isn't told, and it is 0.
struct Turn {
  double length = 0, middle = 0, pole = 0;
};
GX_API Turn turn_of(const KU_COORDSYS* system);

// Does a box reach beyond an end of the plane?
GX_API bool is_beyond_end(const GX_ENVELOPE& box, const Turn& turn);
// Does one within the plane reach one of its ends? What lies at the other end may be the same
// place.
GX_API bool reaches_one_end(const GX_ENVELOPE& box, const Turn& turn);
// Within which sides does a window of the plane have a border on the earth? One of all longitudes
// has none at the ends, and one up to a pole has none there. What lies within them is compared with
// it as in any plane.
GX_API GX_ENVELOPE bordered_part(const GX_ENVELOPE& window, const Turn& turn);
// Does one have all longitudes? Then it has no sides on the earth.
GX_API bool goes_around(const GX_ENVELOPE& box, const Turn& turn);
// A box of the plane, and behind it those where a shape that goes on beyond an end has the same
// places.
GX_API std::vector<GX_ENVELOPE> at_all_turns(const GX_ENVELOPE& box, const Turn& turn);

}  // namespace kob::shape

#endif  // KOB_BASE_GEOMETRY_TURN_H_
