// A caller's shape on its way into a column.
#ifndef KOB_CLIENT_STREAM_INPUT_SHAPE_H_
#define KOB_CLIENT_STREAM_INPUT_SHAPE_H_

#include "client/stream/stream.h"

// Compresses the shape into the buffer of the column, counted from 0. GXE_INCOMPATIBLE_COORDREFS
// unless its reference is that of the column. A failure leaves the shape as it was.
GX_API int32_t GXS_process_input_shape(GX_STREAM* stream, int16_t column, const GX_SHAPE* shape);
// Does a layer with these eflags take the shape? GXE_ENTITY_TYPE_NOT_ALLOWED when not.
GX_API int32_t GXS_verify_allowable_features(GX_CONNECTION* connection, const GX_SHAPE* shape,
                                             uint32_t mask);
// GXE_INVALID_ENVELOPE for one that is inside out. A point is a sound one.
GX_API int32_t GXS_validate_envelope(const GX_ENVELOPE* envelope);
// Gives a compressed feature the room that the shape needs, with the texts on it.
GX_API int32_t GXS_allocate_for_compression(const GX_SHAPE* shape, uint32_t eflags,
                                            GX_SHAPE* feature);

namespace kob {

// What a shape has, of what a column can take: heights, measures, an annotation, CAD data.
uint32_t features_of(const GX_SHAPE& shape);
// Records for the annotation and the CAD data of a feature with such flags; others go.
int32_t give_attachments(uint32_t eflags, GX_SHAPE* feature);
// Compresses a copy of the shape, with what the mask allows, into a feature that has such records.
int32_t pack_shape(const GX_SHAPE& shape, uint32_t mask, GX_SHAPE* feature);
int32_t put_shape(Stream& stream, int16_t column, const GX_SHAPE* shape);

}  // namespace kob

#endif  // KOB_CLIENT_STREAM_INPUT_SHAPE_H_
