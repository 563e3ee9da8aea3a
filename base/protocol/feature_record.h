// Shapes on a channel, in two forms.
//
// The compressed feature is the normal one: a few numbers and the shape's compressed bytes
// (base/feature/feature.h), with the text of an annotation behind them.
//
// The feature structure is the shape as the shape library has it, followed by its points, z values
// and measures. Only filters travel so.
#ifndef KOB_BASE_PROTOCOL_FEATURE_RECORD_H_
#define KOB_BASE_PROTOCOL_FEATURE_RECORD_H_

#include "base/protocol/wire_record.h"
#include "kob/shape.h"

// The reader uses the shape's buffer as long as it is large enough.
KOB_DECLARE_RECORD(compressed_feature, GX_SHAPE);
KOB_DECLARE_RECORD(compressed_feature_102, GX_SHAPE);
KOB_DECLARE_XDR_RECORD(compressed_feature, GX_SHAPE);

typedef struct GX_POINT_83 {
  int32_t x, y;
} GX_POINT_83;

typedef struct GX_ENVELOPE_83 {
  int32_t minx, miny, maxx, maxy;
} GX_ENVELOPE_83;

// A shape as peers from before 89001 have it.
typedef struct GX_SHAPE_83 {
  char tag[4];
  uint32_t library_flags;
  uint32_t feature_id;
  int32_t num_points;
  int16_t entity_type;
  GX_ENVELOPE_83 envelope;
  int32_t min_z, max_z, min_m, max_m;
  double area, length;
  const void* points;
  const void* z;
  const void* m;
  int32_t allocated_points;
  int32_t parametric_flags;
  const void* coordref;
} GX_SHAPE_83;
GX_RECORD_SIZE(GX_SHAPE_83, 112);
GX_FIELD_AT(GX_SHAPE_83, area, 56);

// Coders for programs that take a structure apart themselves. Arrays may be null: their values are
// then read and dropped, or written as zeros.
GX_API bool_t xdr_FEATURE_STRUCT(XDR* xdr, GX_SHAPE* shape);
GX_API bool_t xdr_FEATURE_STRUCT_83(XDR* xdr, GX_SHAPE_83* shape);
GX_API bool_t xdr_FEATURE_XYPTS(XDR* xdr, GX_SYSTEM_POINT* points, int32_t count);
GX_API bool_t xdr_FEATURE_XYPTS_83(XDR* xdr, GX_POINT_83* points, int32_t count);
GX_API bool_t xdr_FEATURE_ZPTS(XDR* xdr, int64_t* values, int32_t count);
GX_API bool_t xdr_FEATURE_ZPTS_83(XDR* xdr, int32_t* values, int32_t count);
GX_API bool_t xdr_FEATURE_MVALS(XDR* xdr, int64_t* values, int32_t count);
GX_API bool_t xdr_FEATURE_MVALS_83(XDR* xdr, int32_t* values, int32_t count);
GX_API bool_t xdr_POINT_90(XDR* xdr, GX_SYSTEM_POINT* point);
GX_API bool_t xdr_POINT_83(XDR* xdr, GX_POINT_83* point);
GX_API bool_t xdr_ENVELOPE_83(XDR* xdr, GX_ENVELOPE_83* envelope);

namespace kob::wire {

// 10.2 has ids of 32 bits, 8.3 also coordinates.
enum class Feature { kNow, k102, k83 };

// A feature structure with its arrays. A reader leaves the shape as it was unless all came; its
// arrays are new then, and it keeps its coordinate reference.
void feature(XdrFields& f, GX_SHAPE& shape, Feature layout);
void feature(WriteBlocks& blocks, GX_SHAPE& shape, Feature layout);
void feature(ReadBlocks& blocks, GX_SHAPE& shape, Feature layout);

}  // namespace kob::wire

#endif  // KOB_BASE_PROTOCOL_FEATURE_RECORD_H_
