// The compressed feature: the bytes as which a shape crosses a channel and rests in the store. They
// lie in the shape's own buffer. Beside them travel the feature id, the number of points, the
// entity type and the text of an annotation.
//
// Format, with "varint" as in varint.h:
//
//   offset  size  header
//   0       1-5   length of the payload, varint; the bytes up to offset 4 are ignored
//   4       1     1 when the coordinates are the layer's own, 0 when they may be those of its
//                 secondary reference; part of the length when the payload has 2^27 bytes and more
//   5       1     1 z follow, 2 measures follow, 4 annotation, 8 CAD data, 16 byte 7 counts
//   6       1     of the annotation: 1 leader line (2 with z, 4 with m), 8 placement (16 z, 32 m)
//   7       1     high byte of parametric_flags
//   8             payload
//
//   payload: the points, x and y in turn, the first as it is and each other as its difference to
//   the one before; then the z values, then the measures, both likewise. A single measure of -2
//   stands for a shape without any. A parametric shape has its description in XDR in place of all
//   this.
//
//   annotation: level, symbol, justification, 1 with an alignment record or 0, all varints; the
//   alignment record, 104 bytes; height, gap ratio, x offset, y offset, 8 bytes each; leader line
//   and placement: entity type, number of points, points, z, measures
//
//   CAD data: their size as a varint, and the bytes
#ifndef KOB_BASE_FEATURE_FEATURE_H_
#define KOB_BASE_FEATURE_FEATURE_H_

#include <string_view>

#include "kob/layer.h"
#include "kob/shape.h"
#include "kob/types.h"

// Which parts of a shape are wanted in its compressed form, by the flags of a layer:
// GX_HIGH_PRECISION_MASK, GX_3D_MASK, GX_MEASURE_MASK, GX_ANNO_MASK, GX_CAD_MASK.

// Make room for a shape of so many points in the record's buffer, and in its arrays when asked.
// GXE_TOO_MANY_POINTS above 2 GB; -999 without memory.
GX_API int32_t GXS_comp_feature_alloc(GX_SHAPE* record, int32_t num_points, uint32_t eflags,
                                      int32_t allocate_points);
GX_API int32_t GXS_comp_feature_alloc2(GX_SHAPE* record, int32_t num_points,
                                       const PARAMETRIC_SHAPE* parametric, uint32_t eflags,
                                       uint16_t parametric_flags, int32_t allocate_points);
GX_API int32_t GXS_comp_feature_alloc_by_size(GX_SHAPE* record, uint32_t eflags, int32_t size);
// Frees what the record holds, but not the record.
GX_API void GXS_comp_feature_free(GX_SHAPE* record);

// Writes the shape into its buffer, which grows where it has to. A parametric shape loses the
// points that stand for it. Of all others the points, z values and measures become differences to
// the one before, in the shapes of the annotation too: server programs count on that, and add them
// up again.
GX_API int32_t GXS_feature_compress(GX_SHAPE* record, uint32_t eflags);

// Reads the buffer back. The caller has set num_points and entity_type. With `skip_extras` neither
// annotation nor CAD data are read; they also need records to go into. With a layer that has a
// secondary reference, coordinates in that one are moved into the layer's own. GXE_FAILED for bytes
// that are no feature.
GX_API int32_t GXS_feature_uncompress(uint32_t skip_extras, GX_SHAPE* record,
                                      const GX_LAYERINFO* layer);
GX_API int32_t GXS_feature_uncompress2(uint32_t skip_extras, GX_SHAPE* record,
                                       const GX_LAYERINFO* layer, int32_t area_room);

namespace kob {
// The same, but no value changes.
GX_API int32_t compress_feature(GX_SHAPE* record, uint32_t eflags);

// What GXS_feature_uncompress asks of a layer, whose own record has 9 KB: too much to be made for
// each row.
struct FeatureReferences {
  const GX_COORDREF* own = nullptr;
  const GX_COORDREF* secondary = nullptr;
  bool uses_secondary = false;  // coordinates may be in the second one
};
int32_t uncompress_feature(uint32_t skip_extras, GX_SHAPE* record,
                           const FeatureReferences& references, int32_t area_room = 1);

// A feature where it has arrived, with what travels beside it.
struct SentFeature {
  int64_t id;
  int32_t num_points;
  int16_t entity_type;
  int32_t size;
  const uint8_t* start;
};
// Reads one that has nothing but points, z values and measures, as most have, straight into a
// caller's shape. False for all others, and for bytes that are no feature: GXS_feature_uncompress
// tells more. The shape then has the points that it had, or others in their place.
bool take_points(const SentFeature& feature, const FeatureReferences& references, GX_SHAPE* shape);
}  // namespace kob

// Header and payload, in bytes; -1 for a buffer that holds no feature.
GX_API int32_t GXS_get_compressed_buffer_size(const GX_SHAPE* record);

// --- What a compressed feature holds. 0 for everything that can't be read.

// With the record's own arrays and records, without which the parts could not be taken.
GX_API int32_t GXS_comp_feature_has_3D(const GX_SHAPE* record);
GX_API int32_t GXS_comp_feature_has_measure(const GX_SHAPE* record);
GX_API int32_t GXS_comp_feature_has_anno(const GX_SHAPE* record);
GX_API int32_t GXS_comp_feature_has_cad(const GX_SHAPE* record);
// Told by the bytes alone, whatever the record has.
GX_API int32_t GXS_comp_feature_entity_has_cad(const GX_SHAPE* record);
GX_API int32_t GXS_comp_feature_is_parametric(const GX_SHAPE* record);
GX_API int32_t GXS_comp_feature_get_parametric_type(const GX_SHAPE* record);
GX_API int32_t GXS_comp_feature_get_eflags(const GX_SHAPE* record);

// The annotation and the CAD data, or only the latter, as they lie in the buffer; null when there
// is neither. Only for features that are not parametric.
GX_API int32_t GXS_get_compressed_anno_cad(const GX_SHAPE* record, const uint8_t** tail,
                                           uint32_t* length);
GX_API int32_t GXS_get_cad_buffer(const GX_SHAPE* record, const uint8_t** tail, uint32_t* length);
namespace kob {
// The annotation and the CAD data, as they lie in the buffer, also of a parametric feature. Empty
// when there is neither, or the feature can't be read.
GX_CLASS std::string_view extras_of(const GX_SHAPE& record);
}  // namespace kob
// Reads an annotation from bytes that the caller knows to be whole.
GX_API int32_t GXS_uncompress_anno(int32_t part_flags, int32_t cad_follows, const uint8_t** at,
                                   GX_ANNO* annotation);

// Gives a shape the z values and measures that a layer wants, and takes the others.
GX_API int32_t GXS_feature_convert(GX_SHAPE* shape, uint32_t eflags);
// A parametric feature as points, for peers that know no curves. It shares the annotation and CAD
// data of the original.
GX_API int32_t GXS_comp_feature_make_nonparametric_copy(GX_SHAPE* record, GX_SHAPE** copy);
// Area, length and envelope.
GX_API int32_t GXS_calc_notransmit_fields(GX_SHAPE* shape);

// --- Numbers of the format, for server programs.

GX_API uint8_t* GXS_encode_varLONG(int64_t value, uint8_t* to);  // the low 32 bits
GX_API uint8_t* GXS_encode_varINT64(int64_t value, uint8_t* to);
GX_API const uint8_t* GXS_decode_varLONG(const uint8_t* from, int32_t* value);
GX_API const uint8_t* GXS_decode_varINT64(const uint8_t* from, int64_t* value);
GX_API int64_t GXS_size_varLONG_array(const int32_t* values, int64_t count);
GX_API int64_t GXS_size_varINT64_array(const int64_t* values, int64_t count);

#endif  // KOB_BASE_FEATURE_FEATURE_H_
