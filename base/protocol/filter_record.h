// The spatial and id constraints of a stream.
#ifndef KOB_BASE_PROTOCOL_FILTER_RECORD_H_
#define KOB_BASE_PROTOCOL_FILTER_RECORD_H_

#include "base/protocol/wire_record.h"
#include "kob/stream.h"

GX_API int32_t CH_write_filter_array(CHANLSYS* channel, int16_t count, const GX_FILTER* filters);
// A new array, with the compiled relations of its filters in the same block; null for a count
// below 1. The caller frees the shapes, then the array, also after a failure: a filter that did not
// come whole has no shape.
GX_API int32_t CH_read_filter_array(CHANLSYS* channel, int16_t* count, GX_FILTER** filters);
GX_API int32_t XDR_write_filter_array(XDR* xdr, int16_t count, const GX_FILTER* filters);
GX_API int32_t XDR_read_filter_array(XDR* xdr, int16_t* count, GX_FILTER** filters);

#endif  // KOB_BASE_PROTOCOL_FILTER_RECORD_H_
