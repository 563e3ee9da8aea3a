// Planes that go around the earth: degrees, and maps that roll a cylinder around it. Where they end
// they begin again, and shapes may go on there: what lies a turn away is the same place.
#ifndef KOB_BASE_GEOMETRY_TURN_H_
#define KOB_BASE_GEOMETRY_TURN_H_

#include <optional>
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
// Nothing when that isn't known, perhaps for want of memory or the like. Nobody should keep that.
GX_API std::optional<Turn> find_turn_of(const KU_COORDSYS* system);

// Can a box lie on the earth? Somebody may keep metres in a layer whose system has degrees, and
// finds them as in any plane.
GX_API bool is_on_earth(const GX_ENVELOPE& box, const Turn& turn);
// Does a box reach beyond an end of the plane?
GX_API bool is_beyond_end(const GX_ENVELOPE& box, const Turn& turn);
// Does one within the plane reach one of its ends? What lies at the other end may be the same
// place.
GX_API bool reaches_one_end(const GX_ENVELOPE& box, const Turn& turn);
// Does one lie amid the plane, and reaches neither an end nor a pole?
GX_API bool is_amid(const GX_ENVELOPE& box, const Turn& turn);
// Does one have all longitudes? Then it has no sides on the earth.
GX_API bool goes_around(const GX_ENVELOPE& box, const Turn& turn);
// Do two boxes meet, or would they after some turns?
GX_API bool meet_around(const GX_ENVELOPE& a, const GX_ENVELOPE& b, const Turn& turn);
// A box, where the plane has it, and behind it those where a shape that goes on beyond an end has
// the same places.
GX_API std::vector<GX_ENVELOPE> at_all_turns(const GX_ENVELOPE& box, const Turn& turn);

}  // namespace kob::shape

#endif  // KOB_BASE_GEOMETRY_TURN_H_
