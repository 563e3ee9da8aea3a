// Shapes in another reference that cover what they covered before.
#ifndef KOB_BASE_GEOMETRY_PROJECT_H_
#define KOB_BASE_GEOMETRY_PROJECT_H_

#include "base/geometry/tq.h"

// As TqShapeChangeCoordRef, but an edge gets points on it where it is a curve there: a window of a
// whole country is kilometres off without them. Short edges stay as they are, and so do points. Of
// a shape that the other plane does not hold as a whole, this gives what that shows of it.
GX_API int32_t TqsProjectWithEdges(const GX_SHAPE* source, const GX_COORDREF* coordref,
                                   GX_SHAPE* target);

// The same, but TQ_NOT_PROJECTED for a shape that the other plane does not hold as a whole: it
// reaches farther than the map does, around a pole or over the line where the map ends.
GX_API int32_t TqsProjectWhole(const GX_SHAPE* source, const GX_COORDREF* coordref,
                               GX_SHAPE* target);

namespace kob::shape {

// Was a shape not moved for want of memory or the like? That says nothing about it.
inline bool tells_nothing(int32_t code) {
  return code == TQ_OUT_OF_MEMORY || code == TQ_NOT_PROJECTED_NOW;
}

// The same for a plane of longitudes and latitudes, where a shape goes on beyond the 180th
// meridian.
int32_t project_once(const GX_SHAPE& source, const GX_COORDREF& coordref, GX_SHAPE* target);

}  // namespace kob::shape

#endif  // KOB_BASE_GEOMETRY_PROJECT_H_
