// For the functions on tables, which take the record.
#ifndef KOB_CLIENT_SHAPE_AGGREGATE_LOD_H_
#define KOB_CLIENT_SHAPE_AGGREGATE_LOD_H_

#include "kob/aggregate_lod.h"

GX_API int32_t GXS_aggregatelod_info_ok(const GX_AGGREGATELODINFO* agg_lod);

#endif  // KOB_CLIENT_SHAPE_AGGREGATE_LOD_H_
