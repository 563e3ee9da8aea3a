// A shape as a SQLite store keeps it: the compressed feature behind a head that tells what is
// needed most without reading it.
//
//   offset  size  field, little-endian
//   0       1     100
//   1       3     srid, its low 24 bits
//   4       4     number of points
//   8       1     geometry type: 4 point, 8 multipoint, 12 line, 16 polygon, 20 multiline,
//                 24 multipolygon; plus 2 with z, plus 1 with measures
//   9       1     entity type: low byte, 0x40 for several parts, plus 100 for types from 1,000
//   10            varints: the envelope when there are more than 10 points; for lines and areas of
//                 several parts the number of separators and, for each, the points up to it
//                 then the compressed feature (feature.h); what stands behind it is the store's
#ifndef KOB_BASE_FEATURE_SQLITE_BLOB_H_
#define KOB_BASE_FEATURE_SQLITE_BLOB_H_

#include "kob/shape.h"
#include "kob/types.h"

typedef struct GXS_SQLITEBLOB_HEADER {
  uint32_t marker;
  uint32_t srid;
  uint32_t num_points;
  uint32_t geometry_type;
  int16_t entity_type;
} GXS_SQLITEBLOB_HEADER;

typedef void* (*GXS_GROW_BUFFER)(void* buffer, int64_t size);

// Writes a shape that was compressed. `geometry_type` 0 is computed. The buffer grows by way of the
// caller's function; GXE_OUT_OF_SERVER_MEMORY when that gives none.
GX_API int32_t GXS_comp_feature_to_sqliteblob(GX_SHAPE* shape, uint32_t geometry_type,
                                              GXS_GROW_BUFFER grow, void** blob,
                                              uint64_t* allocated, int32_t* length);

// GXE_INVALID_SHAPE or GXE_FAILED for bytes that are no such blob.
GX_API int32_t GXS_sqliteblob_get_comp_feature_header(const void* blob, int32_t length,
                                                      GXS_SQLITEBLOB_HEADER* header);
// The envelope in coordinate units: minx, miny, maxx, maxy. Empty (9.999e35, -9.999e35) for a nil
// shape. The shape lends its coordinate reference.
GX_API int32_t GXS_sqliteblob_get_extent(const void* blob, int32_t length, const GX_SHAPE* shape,
                                         double* envelope);
// Loads the shape's number of points, entity type, srid and compressed feature, to be read by
// GXS_feature_uncompress. With `borrow` the shape's buffer is a part of the blob: the caller must
// clear it, and its size, before the shape is freed or used again.
GX_API int32_t GXS_sqliteblob_to_comp_feature(const void* blob, int32_t length, GX_SHAPE* shape,
                                              uint64_t borrow, uint32_t* geometry_type);

namespace kob {
// A shape where a store keeps it, or as it is made of what a store keeps.
struct StoredFeature {
  GXS_SQLITEBLOB_HEADER header;
  GX_SYSTEM_ENVELOPE envelope;  // of shapes with more than 10 points
  const uint8_t* start;         // the compressed feature
  int32_t size;                 // of its header and payload
  int32_t left;                 // up to the end of the blob
};
// Copies it into a shape, with what GXS_feature_uncompress asks of that.
GX_CLASS int32_t take_feature(const StoredFeature& feature, GX_SHAPE* shape);
// GXE_INVALID_SHAPE or GXE_FAILED for bytes that are no such blob.
GX_CLASS int32_t find_feature(const void* blob, int32_t length, StoredFeature* feature);
}  // namespace kob

#endif  // KOB_BASE_FEATURE_SQLITE_BLOB_H_
