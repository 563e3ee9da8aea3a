// What lies in an extent, and the extents that are asked about.
#ifndef KOB_BASE_PROTOCOL_EXTENT_STATS_RECORD_H_
#define KOB_BASE_PROTOCOL_EXTENT_STATS_RECORD_H_

#include "base/protocol/wire_record.h"
#include "kob/statistics.h"

KOB_DECLARE_RECORD(extent_stats, GX_EXTENT_STATS);
KOB_DECLARE_LIST(extent_stats, GX_EXTENT_STATS, int32_t);
KOB_DECLARE_XDR_RECORD(extent_stats, GX_EXTENT_STATS);
KOB_DECLARE_XDR_LIST(extent_stats, GX_EXTENT_STATS, int32_t);
GX_API bool_t xdr_GX_EXTENT_STATS(XDR* xdr, GX_EXTENT_STATS* record);

KOB_DECLARE_RECORD(extent_stats_envp, GX_EXTENT_STATS_ENVP);
KOB_DECLARE_LIST(extent_stats_envp, GX_EXTENT_STATS_ENVP, int32_t);
KOB_DECLARE_XDR_RECORD(extent_stats_envp, GX_EXTENT_STATS_ENVP);
KOB_DECLARE_XDR_LIST(extent_stats_envp, GX_EXTENT_STATS_ENVP, int32_t);
GX_API bool_t xdr_GX_EXTENT_STATS_ENVP(XDR* xdr, GX_EXTENT_STATS_ENVP* record);

// To the form with 32-bit counts and back. With `check`, a count above 2,147,483,647 is
// GXE_OVERFLOW_32BIT and leaves the form as it was; without, it loses its upper half.
GX_API int32_t CH_extent_stats_to_102(const GX_EXTENT_STATS* record, GX_EXTENT_STATS_32* form,
                                      int32_t check);
GX_API int32_t CH_extent_stats_from_102(const GX_EXTENT_STATS_32* form, GX_EXTENT_STATS* record);

#endif  // KOB_BASE_PROTOCOL_EXTENT_STATS_RECORD_H_
