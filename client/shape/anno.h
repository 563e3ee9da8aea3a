// Annotations for the library's own code. These give -999 without memory; the functions that
// applications call turn it into GXE_OUT_OF_MEMORY.
#ifndef KOB_CLIENT_SHAPE_ANNO_H_
#define KOB_CLIENT_SHAPE_ANNO_H_

#include "kob/shape.h"

GX_API int32_t GXS_anno_info_ok(const GX_ANNO* anno);  // GXE_BAD_ANNO for what is no record
GX_API int32_t GXS_initialize_anno(GX_ANNO* anno);     // of a caller's memory, whatever it holds
GX_API int32_t GXS_anno_create(GX_ANNO** anno);
GX_API void GXS_anno_free(GX_ANNO* anno);
GX_API int32_t GXS_anno_alignment_alloc(GX_ANNO_ALIGNMENT** alignment);
GX_API void GXS_anno_alignment_free(GX_ANNO_ALIGNMENT** alignment);

// Copies everything. The target is a record or zero-filled memory, which becomes one.
GX_API int32_t GXS_anno_copy(const GX_ANNO* source, GX_ANNO* target);
GX_API int32_t GXS_anno_set_leader(GX_ANNO* anno, const GX_SHAPE* leader);
GX_API int32_t GXS_anno_set_placement(GX_ANNO* anno, const GX_SHAPE* placement);
// The memory that a table of shapes counts for an annotation.
GX_API int32_t GXS_anno_size(const GX_ANNO* anno);

#endif  // KOB_CLIENT_SHAPE_ANNO_H_
