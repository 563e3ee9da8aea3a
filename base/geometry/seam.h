// Areas that lie on both sides of a meridian, as one.
#ifndef KOB_BASE_GEOMETRY_SEAM_H_
#define KOB_BASE_GEOMETRY_SEAM_H_

#include "base/geometry/geometry.h"

namespace kob::shape {

// None of them crosses the meridian at this x. Where their borders run along it on both sides they
// go, in hardly more time than it takes to read the points. The code tells why that is impossible.
int32_t join_at(int64_t x, Points* areas);

}  // namespace kob::shape

#endif  // KOB_BASE_GEOMETRY_SEAM_H_
