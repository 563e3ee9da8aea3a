// What a server counted in a layer, and in the grids of its spatial index.
#ifndef KOB_BASE_PROTOCOL_LAYER_STATS_RECORD_H_
#define KOB_BASE_PROTOCOL_LAYER_STATS_RECORD_H_

#include "base/protocol/wire_record.h"
#include "kob/statistics.h"

KOB_DECLARE_RECORD(gx_layer_stats, GX_LAYER_STATS);
KOB_DECLARE_XDR_RECORD(gx_layer_stats, GX_LAYER_STATS);
GX_API bool_t xdr_LAYER_STATS(XDR* xdr, GX_LAYER_STATS* record);

KOB_DECLARE_RECORD(gx_si_stats, GX_SI_STATS);
GX_API int32_t CH_read_gx_si_stats_91(CHANLSYS* channel, GX_SI_STATS* record);
KOB_DECLARE_XDR_RECORD(gx_si_stats, GX_SI_STATS);
GX_API bool_t xdr_S_INDEX_STATS(XDR* xdr, GX_SI_STATS* record);
GX_API bool_t xdr_GX_GRID_STATS(XDR* xdr, GX_GRID_STATS* record);

// To the forms with 32-bit counts and back. With `check`, a count above 2,147,483,647 is
// GXE_OVERFLOW_32BIT; without, it loses its upper half. Grid levels that are not in use stay as
// they are in the record, and are zero in the form.
GX_API int32_t CH_layer_stats_to_102(const GX_LAYER_STATS* record, GX_LAYER_STATS_32* form,
                                     int32_t check);
GX_API int32_t CH_layer_stats_from_102(const GX_LAYER_STATS_32* form, GX_LAYER_STATS* record);
GX_API int32_t CH_si_stats_to_102(const GX_SI_STATS* record, GX_SI_STATS_32* form, int32_t check);
GX_API int32_t CH_si_stats_from_102(const GX_SI_STATS_32* form, GX_SI_STATS* record);

#endif  // KOB_BASE_PROTOCOL_LAYER_STATS_RECORD_H_
