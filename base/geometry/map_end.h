// Maps of the earth that end at a meridian on two sides, as Mollweide's and Robinson's do.
#ifndef KOB_BASE_GEOMETRY_MAP_END_H_
#define KOB_BASE_GEOMETRY_MAP_END_H_

#include "base/geometry/reach.h"

namespace kob::shape {

// What lies on both sides of that meridian would be a streak across the whole map, if each of its
// points went to its own side. This cuts a shape in longitudes and latitudes there, and leads each
// part to its side. The shape becomes null when it need not be cut.
int32_t cut_at_end(const KU_COORDSYS* map, Reached* shape);

}  // namespace kob::shape

#endif  // KOB_BASE_GEOMETRY_MAP_END_H_
