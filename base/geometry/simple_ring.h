#ifndef KOB_BASE_GEOMETRY_SIMPLE_RING_H_
#define KOB_BASE_GEOMETRY_SIMPLE_RING_H_

#include <span>

#include "base/geometry/geometry.h"

namespace kob::shape {

// Does a closed ring touch itself nowhere? Then it is a valid area. False also for one that repeats
// points or would take long to look at.
bool is_simple_ring(std::span<const GX_SYSTEM_POINT> ring);
// Does a line neither cross nor touch itself? It may end where it begins.
bool is_simple_line(std::span<const GX_SYSTEM_POINT> line);

}  // namespace kob::shape

#endif  // KOB_BASE_GEOMETRY_SIMPLE_RING_H_
