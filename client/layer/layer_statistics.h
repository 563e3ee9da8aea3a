// Extent statistics with 32-bit counts.
#ifndef KOB_CLIENT_LAYER_LAYER_STATISTICS_H_
#define KOB_CLIENT_LAYER_LAYER_STATISTICS_H_

#include "kob/layer_statistics.h"

namespace kob {

// Takes the wide list over. GXE_OVERFLOW_32BIT, with 0 extents and no list, when a count of one
// does not fit.
int32_t narrow_extents(int32_t* num_extents, GX_EXTENT_STATS* wide, GX_EXTENT_STATS_32** extents);

}  // namespace kob

#endif  // KOB_CLIENT_LAYER_LAYER_STATISTICS_H_
