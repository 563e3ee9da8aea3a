// The description of a spatial index: a sequence of single items, the same on both transports.
#ifndef KOB_BASE_PROTOCOL_SPATIAL_INDEXINFO_RECORD_H_
#define KOB_BASE_PROTOCOL_SPATIAL_INDEXINFO_RECORD_H_

#include "base/protocol/channel.h"
#include "kob/spatial_index.h"

// GXE_BAD_SPATIAL_INDEXINFO for null. From a peer that knows only the first half of the fields the
// others stay as they are.
GX_API int32_t CH_write_spatial_indexinfo(CHANLSYS* channel, const GX_SPATIAL_INDEXINFO* record);
GX_API int32_t CH_read_spatial_indexinfo(CHANLSYS* channel, GX_SPATIAL_INDEXINFO* record);

#endif  // KOB_BASE_PROTOCOL_SPATIAL_INDEXINFO_RECORD_H_
