// The table of a shape's points, as both kinds of listings show it.
#ifndef KOB_CLIENT_TRACE_FEATURE_POINTS_H_
#define KOB_CLIENT_TRACE_FEATURE_POINTS_H_

#include <cstdint>
#include <cstdio>

#include "kob/shape.h"

namespace kob::trace {

// For kFailed `failure` has the code of the shape library. What there is no memory for is said in
// the listing.
enum class PointsShown { kYes, kNoMemory, kFailed };
PointsShown print_points(FILE* file, const GX_SHAPE& shape, int32_t num_points, bool has_z,
                         bool has_m, int32_t* failure);

}  // namespace kob::trace

#endif  // KOB_CLIENT_TRACE_FEATURE_POINTS_H_
