// What is known of a compressed feature without reading it whole, and what it is turned into.
#include <algorithm>
#include <cstdlib>
#include <memory>

#include "base/feature/format.h"
#include "base/geometry/tq.h"

using namespace kob;
using namespace kob::feature;

namespace {

// True when the header has at least one of the bits in `contents`. A null record or an unreadable
// header counts as holding nothing, so callers get no separate error.
bool holds(const GX_SHAPE* record, int32_t contents) {
  Header header;
  return record && read_header(*record, &header) && (header.contents & contents);
}

// Moves a reader behind the points, z values and measures of a feature that is not parametric.
int32_t skip_geometry(const GX_SHAPE* record, Header* header, kob::feature::Reader* reader) {
  // A parametric feature is refused because its payload starts with the description, not with the
  // x and y of each point that are passed over below.
  if (!record || !read_header(*record, header) || header->is_parametric()) return GXE_FAILED;
  *reader = payload_of(*record);
  const int32_t count = record->num_points;
  // The steps follow the order of the payload: x and y in pairs, then z for all points, then the
  // measures. With 5 points and z, 10 numbers are skipped, then 5. The product is taken in 64
  // bits, as twice a large count would not fit into 32.
  reader->skip_numbers(2 * int64_t{count});
  if (header->contents & kHasZ) reader->skip_numbers(count);
  // A first measure of -2 stands for the whole row, and no others follow it. Any other value is
  // already consumed by this test, which leaves count - 1.
  if ((header->contents & kHasM) && count > 0 && reader->number() != -2)
    reader->skip_numbers(count - 1);
  return reader->ok() ? GXE_SUCCESS : GXE_FAILED;
}

// Finds the blocks behind the geometry by reading over the numbers in front of them. The tail
// points into the record's own buffer, and its length goes up to the end of the payload, even
// where the buffer is larger.
int32_t locate(const GX_SHAPE* record, bool behind_anno, const uint8_t** tail, uint32_t* length) {
  Header header;
  kob::feature::Reader reader(nullptr, nullptr);
  // A failure here leaves both outputs as they were; a later one leaves them null and 0.
  if (!tail || !length || !record || !read_header(*record, &header)) return GXE_FAILED;
  *tail = nullptr;
  *length = 0;
  // A feature without such blocks is a success with a null tail, so callers have to look at the
  // length as well as the status.
  if (!(header.contents & (kHasAnno | kHasCad))) return GXE_SUCCESS;
  if (int32_t status = skip_geometry(record, &header, &reader)) return status;
  // With both blocks present the annotation comes first, and the reader has to get past it to
  // reach the CAD data.
  if (behind_anno && (header.contents & kHasAnno) && (header.contents & kHasCad)) {
    if (read_anno(&reader, header.anno_parts, nullptr)) return GXE_FAILED;
  }
  *tail = reader.at();
  *length = static_cast<uint32_t>(record->compressed + kHeaderSize + header.payload - reader.at());
  return GXE_SUCCESS;
}

// What the copy of a parametric feature is given back with.
struct FreeCopy {
  // The record goes last, since everything else is reached through it.
  void operator()(GX_SHAPE* copy) const {
    TqsShapeFree(copy);
    std::free(copy->compressed);
    std::free(copy);
  }
};

}  // namespace

// The bit in the header is not enough: the record must have its z array, too. The checks for
// measures and annotation work alike.
int32_t GXS_comp_feature_has_3D(const GX_SHAPE* record) {
  return record && record->z && holds(record, kHasZ);
}
int32_t GXS_comp_feature_has_measure(const GX_SHAPE* record) {
  return record && record->m && holds(record, kHasM);
}
int32_t GXS_comp_feature_has_anno(const GX_SHAPE* record) {
  return record && record->anno && holds(record, kHasAnno);
}
int32_t GXS_comp_feature_has_cad(const GX_SHAPE* record) {
  return record && record->cad && record->cad->data_size && holds(record, kHasCad);
}
// Goes by the header alone, while GXS_comp_feature_has_cad() also wants CAD data in the record.
int32_t GXS_comp_feature_entity_has_cad(const GX_SHAPE* record) {
  return holds(record, kHasCad);
}

int32_t GXS_comp_feature_is_parametric(const GX_SHAPE* record) {
  Header header;
  return record && read_header(*record, &header) && header.is_parametric();
}

// 0 stands both for a feature that is not parametric and for a description that can't be read.
int32_t GXS_comp_feature_get_parametric_type(const GX_SHAPE* record) {
  if (!GXS_comp_feature_is_parametric(record)) return 0;
  kob::feature::Reader reader = payload_of(*record);
  PARAMETRIC_SHAPE parametric;
  return read_parametric(&reader, &parametric) ? static_cast<int32_t>(parametric.type) : 0;
}

int32_t GXS_comp_feature_get_eflags(const GX_SHAPE* record) {
  Header header;
  if (!record || !read_header(*record, &header)) return 0;
  // The header's own bits stay in the result, and z and measures are added once more as masks:
  // contents 3 gives 3 | GX_3D_MASK | GX_MEASURE_MASK.
  return header.contents | (header.contents & kHasZ ? GX_3D_MASK : 0) |
         (header.contents & kHasM ? GX_MEASURE_MASK : 0);
}

int32_t GXS_get_compressed_anno_cad(const GX_SHAPE* record, const uint8_t** tail,
                                    uint32_t* length) {
  return locate(record, false, tail, length);
}
int32_t GXS_get_cad_buffer(const GX_SHAPE* record, const uint8_t** tail, uint32_t* length) {
  return locate(record, true, tail, length);
}

// The view points into the record's buffer and is good only until that is freed or overwritten. It
// is empty for an unreadable feature, too.
std::string_view kob::extras_of(const GX_SHAPE& record) {
  Header header;
  const uint8_t* start = nullptr;
  uint32_t length = 0;
  if (!read_header(record, &header) || !(header.contents & (kHasAnno | kHasCad))) return {};
  if (header.is_parametric()) {
    kob::feature::Reader reader = payload_of(record);
    PARAMETRIC_SHAPE parametric;
    const uint8_t* end = record.compressed + kHeaderSize + header.payload;
    // The reader is bounded by the buffer, not by the payload. A description that ran past the
    // payload would make end - start negative, and the unsigned length huge.
    if (!read_parametric(&reader, &parametric) || reader.at() > end) return {};
    start = reader.at();
    length = static_cast<uint32_t>(end - start);
  } else if (GXS_get_compressed_anno_cad(&record, &start, &length)) {
    return {};
  }
  return {reinterpret_cast<const char*>(start), length};
}

namespace {

// The height that shapes without one are given, 0.
int32_t find_ground(const GX_COORDREF* c, int64_t* ground) {
  *ground = 0;
  // The 0 is converted to system units with the z offset and scale of the coordinate reference;
  // without a reference it stays 0.
  return GXS_map_shape_error_to_kob(c ? TqsValueToSystem(c->falsez, c->zunits, 0, ground) : 0);
}

// A curve has its height and measure in its description, of which its points are made when somebody
// asks for them.
int32_t convert_curve(GX_SHAPE* shape, bool wants_z, bool wants_m) {
  PARAMETRIC_SHAPE& curve = *shape->parametric;
  // This looks at the old flags, so it has to come before they are replaced below.
  if (wants_z && !(curve.flags & GX_PARAMETRIC_HAS_Z)) {
    if (int32_t status = find_ground(shape->coordref, &curve.z)) return status;
  }
  if (wants_m && !(curve.flags & GX_PARAMETRIC_HAS_M)) curve.m = TQ_NO_MEASURE;
  // The flags are replaced, not added to. A height that is no longer wanted stays in its field but
  // does not count.
  curve.flags = static_cast<uint16_t>((wants_z ? GX_PARAMETRIC_HAS_Z : 0) |
                                      (wants_m ? GX_PARAMETRIC_HAS_M : 0));
  return GXS_map_shape_error_to_kob(TqsShapeRemoveParametricPts(shape));
}

}  // namespace

int32_t GXS_feature_convert(GX_SHAPE* shape, uint32_t eflags) {
  if (!shape) return GXE_FAILED;
  if (TqShapeIsParametric(shape) && shape->parametric)
    return convert_curve(shape, eflags & GX_3D_MASK, eflags & GX_MEASURE_MASK);
  bool has_z = shape->z, has_m = shape->m;
  // For a compressed shape the header decides what it has, whether or not there are arrays.
  if (shape->compressed && shape->compressed_size > 0) {
    has_z = holds(shape, kHasZ);
    has_m = holds(shape, kHasM);
  }
  const bool wants_z = eflags & GX_3D_MASK, wants_m = eflags & GX_MEASURE_MASK;
  if ((wants_z && !has_z) || (wants_m && !has_m)) {
    // Asks for at least one point, so that a count of 0 never reaches the allocation.
    if (int32_t code = TqsShapeAllocate(shape, std::max(shape->num_points, 1), wants_z, wants_m)) {
      return GXS_map_shape_error_to_kob(code);
    }
  }
  if (wants_m && !has_m) std::fill_n(shape->m, shape->num_points, TQ_NO_MEASURE);
  if (wants_z && !has_z) {
    int64_t ground = 0;
    if (int32_t status = find_ground(shape->coordref, &ground)) return status;
    std::fill_n(shape->z, shape->num_points, ground);
  }
  // Arrays may also be left from a shape that the record held before.
  if (!wants_z) {
    std::free(shape->z);
    shape->z = nullptr;
  }
  if (!wants_m) {
    std::free(shape->m);
    shape->m = nullptr;
  }
  return GXE_SUCCESS;
}

int32_t GXS_comp_feature_make_nonparametric_copy(GX_SHAPE* record, GX_SHAPE** copy) {
  if (!copy) return GXE_NULL_POINTER;
  *copy = nullptr;
  Header header;
  if (!record || !read_header(*record, &header) || !header.is_parametric())
    return GXE_INVALID_SHAPE;

  // The bytes are read into the copy, so that the record stays as it is.
  std::unique_ptr<GX_SHAPE, FreeCopy> made(
      static_cast<GX_SHAPE*>(std::calloc(1, sizeof(GX_SHAPE))));
  // From here on each early return gives the copy back through FreeCopy, and the caller's pointer
  // stays null until the last step has succeeded.
  if (!made) return kNoMemory;
  if (int32_t code = TqsShapeDuplicate(record, made.get())) {
    return GXS_map_shape_error_to_kob(code);
  }
  kob::feature::Reader reader = payload_of(*record);
  if (!made->parametric) {
    made->parametric = static_cast<PARAMETRIC_SHAPE*>(std::malloc(sizeof(PARAMETRIC_SHAPE)));
    if (!made->parametric) return kNoMemory;
  }
  if (!read_parametric(&reader, made->parametric)) return GXE_FAILED;
  made->parametric_flags = header.parametric_flags;
  TqsShapeRemoveParametricPts(made.get());
  if (int32_t code = TqsShapeMakeNonParametric(made.get())) return GXS_map_shape_error_to_kob(code);

  made->anno = record->anno;
  made->cad = record->cad;
  // z and measures go by the arrays that the new points have, the precision by the header of the
  // source.
  const uint32_t eflags = (record->anno ? GX_ANNO_MASK : 0) |
                          (record->cad && record->cad->data_size ? GX_CAD_MASK : 0) |
                          (header.high_precision ? GX_HIGH_PRECISION_MASK : 0) |
                          (made->z ? GX_3D_MASK : 0) | (made->m ? GX_MEASURE_MASK : 0);
  if (int32_t status = compress_feature(made.get(), eflags)) return status;
  *copy = made.release();
  return GXE_SUCCESS;
}

int32_t GXS_calc_notransmit_fields(GX_SHAPE* shape) {
  if (!shape) return GXE_BAD_SHAPE;
  // The low byte leaves out GX_MULTIPART, so shapes of one part and of several share a case. Types
  // not listed keep their area and length.
  switch (shape->entity_type & 0xff) {
    case GX_NIL:
    case GX_POINT_SHAPE:
      shape->area = shape->length = 0;
      break;
    case GX_LINE:
    case GX_SIMPLE_LINE:
      shape->area = 0;
      TqsShapeLength(shape);
      break;
    case GX_AREA:
      TqsShapeArea(shape);
      TqsShapeLength(shape);
      break;
    default:
      break;
  }
  return GXS_map_shape_error_to_kob(TqsNvelop(shape));
}
