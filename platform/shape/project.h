// Shapes in another reference that cover what they covered before.
#ifndef KOB_PLATFORM_SHAPE_PROJECT_H_
#define KOB_PLATFORM_SHAPE_PROJECT_H_

#include "platform/shape/tq.h"

// As TqShapeChangeCoordRef, but an edge gets points on it where it is a curve there: a window of a
// whole country is kilometres off without them. Short edges stay as they are, and so do points.
GX_API int32_t TqsProjectWithEdges(const GX_SHAPE* source, const GX_COORDREF* coordref,
                                   GX_SHAPE* target);

#endif  // KOB_PLATFORM_SHAPE_PROJECT_H_
