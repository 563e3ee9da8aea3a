// Shapes in another reference that cover what they covered before.
#ifndef KOB_PLATFORM_SHAPE_PROJECT_H_
#define KOB_PLATFORM_SHAPE_PROJECT_H_

#include "platform/shape/tq.h"

// As TqShapeChangeCoordRef, but an edge gets points on it where it is a curve there: a window of a
// whole country is kilometres off without them. Short edges stay as they are, and so do points.
GX_API int32_t TqsProjectWithEdges(const GX_SHAPE* source, const GX_COORDREF* coordref,
                                   GX_SHAPE* target);

// The same for a shape that the other plane holds as a whole, in one place. TQ_NOT_PROJECTED for
// one that reaches farther than the map does, around a pole or over the line where the map ends.
GX_API int32_t TqsProjectWhole(const GX_SHAPE* source, const GX_COORDREF* coordref,
                               GX_SHAPE* target);

namespace kob::shape {

// As TqsProjectWithEdges() for a plane of longitudes and latitudes, on which a shape lies once,
// wherever it goes on beyond the 180th meridian.
int32_t project_once(const GX_SHAPE& source, const GX_COORDREF& coordref, GX_SHAPE* target);

}  // namespace kob::shape

#endif  // KOB_PLATFORM_SHAPE_PROJECT_H_
