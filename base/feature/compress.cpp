/*
 * Packs a shape into the record's compressed buffer: a header, then the points or an encoded
 * curve, then annotation and CAD data as the flags ask. Each step first has grow provide for its
 * worst case, then writes and moves Content::used to the real end. As grow may move the buffer,
 * pointers into it are taken only afterwards. The header is written last, when sizes and contents
 * are known. Separate functions allocate and free the record's buffers ahead of and after the
 * packing, and a few at the end expose the variable-length numbers themselves.
 */
#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "base/feature/format.h"
#include "base/feature/parametric_xdr.h"
#include "base/geometry/tq.h"

namespace kob::feature {
namespace {

// The record keeps its buffer size in an int32_t.
constexpr int64_t kMaxSize = INT32_MAX;
// Has to cover what write_anno always writes: three varints, the byte that tells of an alignment,
// and four doubles of 8 bytes. The alignment itself and the two parts are counted separately.
constexpr int64_t kAnnoRoom = 112;
constexpr int64_t kAlignmentSize = sizeof(GX_ANNO_ALIGNMENT);

// The buffer with at least this size. What is new in it is zero, so that no old memory gets into
// the store by way of the bytes that nobody writes.
int32_t grow(GX_SHAPE* record, int64_t size) {
  if (size > kMaxSize) return GXE_TOO_MANY_POINTS;
  // Without a buffer the old size counts as 0, whatever the field says, so realloc allocates
  // afresh and all bytes get cleared. Growing from 100 to 160 clears bytes 100 to 159.
  const int32_t old = record->compressed ? record->compressed_size : 0;
  if (size <= old) return GXE_SUCCESS;
  auto* buffer = static_cast<uint8_t*>(std::realloc(record->compressed, size));
  // The record still holds its old buffer and size here, since a failed realloc leaves the old
  // memory alone.
  if (!buffer) return kNoMemory;
  std::memset(buffer + old, 0, size - old);
  record->compressed = buffer;
  record->compressed_size = static_cast<int32_t>(size);
  return GXE_SUCCESS;
}

int64_t values_per_point(bool has_z, bool has_m) {
  return 2 + has_z + has_m;
}

// Writes x and y in turn, each with a Deltas of its own that lives for the whole shape. The z and
// m values follow later as separate runs.
uint8_t* write_points(uint8_t* at, const GX_SHAPE& shape) {
  Deltas x, y;
  for (int32_t i = 0; i < shape.num_points; ++i) {
    at = x.write(at, shape.points[i].x);
    at = y.write(at, shape.points[i].y);
  }
  return at;
}

uint8_t* write_values(uint8_t* at, const int64_t* values, int32_t count) {
  Deltas deltas;
  for (int32_t i = 0; i < count; ++i) at = deltas.write(at, values[i]);
  return at;
}

uint8_t* write_bytes(uint8_t* at, const void* bytes, size_t size) {
  std::memcpy(at, bytes, size);
  return at + size;
}

// The upper bound for write_anno_part: one longest varint each for type and point count, then one
// for each value. Ten points with z but no m need 2 + 10 * 3 = 32 of them. The two functions must
// change together.
int64_t room_for_part(const GX_SHAPE* part) {
  if (!part) return 0;
  return 2 * varint::kLongest +
         int64_t{part->num_points} * varint::kLongest * values_per_point(part->z, part->m);
}

// Marks the part in three neighbouring bits: the flag itself, twice it for z, four times it for m.
// With a flag of 1, a part with m but no z would give 5. A null part writes no bytes and sets no
// bit, so these bits are the only trace of which parts follow.
uint8_t* write_anno_part(uint8_t* at, const GX_SHAPE* part, int32_t flag, int32_t* parts) {
  if (!part) return at;
  *parts |= flag | (part->z ? 2 * flag : 0) | (part->m ? 4 * flag : 0);
  at = varint::write(at, part->entity_type);
  at = varint::write(at, part->num_points);
  at = write_points(at, *part);
  if (part->z) at = write_values(at, part->z, part->num_points);
  if (part->m) at = write_values(at, part->m, part->num_points);
  return at;
}

uint8_t* write_anno(uint8_t* at, const GX_ANNO& anno, int32_t* parts) {
  at = varint::write(at, anno.level);
  at = varint::write(at, anno.symbol);
  at = varint::write(at, anno.justification);
  *at++ = anno.alignment != nullptr;
  if (anno.alignment) at = write_bytes(at, anno.alignment, kAlignmentSize);
  // The doubles go in as raw bytes, in the byte order of the machine.
  for (double value : {anno.height, anno.gap_ratio, anno.x_offset, anno.y_offset}) {
    at = write_bytes(at, &value, sizeof value);
  }
  at = write_anno_part(at, anno.leader_line, kLeader, parts);
  return write_anno_part(at, anno.placement, kPlacement, parts);
}

// The writer's state: how far the buffer is filled and what it holds.
struct Content {
  // Counts from the start of the buffer, header included, so it is also the offset at which the
  // next step writes.
  int64_t used = kHeaderSize;
  int32_t contents = 0;
  int32_t anno_parts = 0;
};

int32_t compress_parametric(GX_SHAPE* record, Content* content) {
  const int32_t size = TqsParametricShapeXDRBufferSize(record->parametric);
  if (size < 0) return GXE_FAILED;
  if (int32_t status = grow(record, kHeaderSize + size)) return status;
  XDR xdr;
  xdrmem_create(&xdr, reinterpret_cast<char*>(record->compressed + kHeaderSize), size, XDR_ENCODE);
  if (!xdr_PARAMETRIC_SHAPE(&xdr, record->parametric)) return GXE_FAILED;
  // The size asked for above was only the room; the position tells how many bytes were really
  // encoded.
  content->used += xdr_getpos(&xdr);
  // A failure here stops compress_feature before the header is written.
  return GXS_map_shape_error_to_kob(TqsShapeRemoveParametricPts(record));
}

int32_t compress_points(GX_SHAPE* record, uint32_t eflags, Content* content) {
  // Values are stored only if the flags ask for them and the array exists; the content bits set
  // below record the outcome, not the request.
  const bool has_z = record->z && (eflags & GX_3D_MASK),
             has_m = record->m && (eflags & GX_MEASURE_MASK);
  // The product is made in 64 bits: 600 million points with z and m are 2.4 billion values, too
  // many for an int32_t, and grow then refuses the size.
  const int64_t values = record->num_points * values_per_point(has_z, has_m);
  // A shape of zero points may have a null array; it packs to a header without point data.
  if (record->num_points < 0 || (record->num_points > 0 && !record->points))
    return GXE_INVALID_SHAPE;
  if (int32_t status = grow(record, kHeaderSize + values * varint::kLongest)) return status;
  uint8_t* at = write_points(record->compressed + kHeaderSize, *record);
  if (has_z) at = write_values(at, record->z, record->num_points);
  if (has_m) at = write_values(at, record->m, record->num_points);
  content->contents |= (has_z ? kHasZ : 0) | (has_m ? kHasM : 0);
  content->used = at - record->compressed;
  return GXE_SUCCESS;
}

int32_t compress_anno(GX_SHAPE* record, Content* content) {
  const GX_ANNO& anno = *record->anno;
  // Starts from what is used, not from the buffer's size, so room that compress_points reserved
  // but did not need is taken up here.
  const int64_t size = content->used + kAnnoRoom + (anno.alignment ? kAlignmentSize : 0) +
                       room_for_part(anno.leader_line) + room_for_part(anno.placement);
  if (int32_t status = grow(record, size)) return status;
  const uint8_t* end = write_anno(record->compressed + content->used, anno, &content->anno_parts);
  content->contents |= kHasAnno;
  content->used = end - record->compressed;
  return GXE_SUCCESS;
}

int32_t compress_cad(GX_SHAPE* record, Content* content) {
  const GX_CAD& cad = *record->cad;
  // Room for the length as a varint and the raw bytes behind it. compress_feature calls this only
  // with a positive size and data that is not null.
  if (int32_t status = grow(record, content->used + varint::kLongest + cad.data_size))
    return status;
  uint8_t* at = varint::write(record->compressed + content->used, cad.data_size);
  at = write_bytes(at, cad.data, cad.data_size);
  content->contents |= kHasCad;
  content->used = at - record->compressed;
  return GXE_SUCCESS;
}

// Each value less the one before. The sums wrap, as those of the reader do.
void make_differences(GX_SHAPE* shape) {
  const auto subtract = [](int64_t* value, int64_t before) {
    *value = static_cast<int64_t>(static_cast<uint64_t>(*value) - static_cast<uint64_t>(before));
  };
  // Runs from the last point to the first, so that the one before still has its original value:
  // 10, 13, 17 become 10, 3, 4, while the other direction would give 10, 3, 14. The first point
  // stays, and a null shape or null points end the loop at once.
  for (int32_t i = shape && shape->points ? shape->num_points - 1 : 0; i > 0; --i) {
    subtract(&shape->points[i].x, shape->points[i - 1].x);
    subtract(&shape->points[i].y, shape->points[i - 1].y);
    if (shape->z) subtract(&shape->z[i], shape->z[i - 1]);
    if (shape->m) subtract(&shape->m[i], shape->m[i - 1]);
  }
}

}  // namespace
}  // namespace kob::feature

using namespace kob::feature;
namespace varint = kob::varint;

int32_t GXS_comp_feature_alloc(GX_SHAPE* record, int32_t num_points, uint32_t eflags,
                               int32_t allocate_points) {
  return GXS_comp_feature_alloc2(record, num_points, nullptr, eflags, 0, allocate_points);
}

int32_t GXS_comp_feature_alloc2(GX_SHAPE* record, int32_t num_points,
                                const PARAMETRIC_SHAPE* parametric, uint32_t eflags,
                                uint16_t parametric_flags, int32_t allocate_points) {
  if (!record || num_points < 0) return GXE_FAILED;
  // Without a curve from the caller, the record's own is used, and its flags with it, since the
  // two belong together.
  if (!parametric) {
    parametric = record->parametric;
    parametric_flags = record->parametric_flags;
  }
  const bool is_curve = parametric && (parametric_flags & GX_SHAPE_IS_PARAMETRIC);
  const bool has_z = eflags & GX_3D_MASK, has_m = eflags & GX_MEASURE_MASK;
  // For 100 points the formula gives 5 * (33 + 1) = 170 places, for none it gives 5.
  if (allocate_points) {
    // Cleaning an area can add points to it.
    int64_t count = 5 * (int64_t{num_points} / 3 + 1);
    if (is_curve) {
      // Carries just the curve and its flags, so the points can be counted without changing the
      // record.
      GX_SHAPE scratch{};
      scratch.parametric = const_cast<PARAMETRIC_SHAPE*>(parametric);
      scratch.parametric_flags = parametric_flags;
      count = std::max(num_points, TqsShapeGetNumParametricPts(&scratch));
    }
    if (count > kMaxSize) return GXE_TOO_MANY_POINTS;
    if (int32_t code = TqsShapeAllocate(record, static_cast<int32_t>(count), has_z, has_m)) {
      return GXS_map_shape_error_to_kob(code);
    }
  }
  int64_t need = num_points * varint::kLongest * values_per_point(has_z, has_m);
  if (is_curve) {
    // An encoded curve takes the place of the point data, so this replaces the estimate instead of
    // adding to it.
    need = TqsParametricShapeXDRBufferSize(parametric);
    if (need < 0) return GXE_FAILED;
  }
  // Only a first estimate for annotation and CAD data; compress_anno and compress_cad grow the
  // buffer again if their contents need more.
  need += kHeaderSize + (eflags & GX_ANNO_MASK ? kAnnoRoom : 0) + (eflags & GX_CAD_MASK ? 5 : 0);
  // A buffer that is large enough is kept. Otherwise the extra is 1000 bytes for plain points and
  // 2000 with z and m, cut off at kMaxSize, so grow refuses for size only when the need alone is
  // too large.
  if (record->compressed && need <= record->compressed_size) return GXE_SUCCESS;
  // Room for some more, since the next shape of a table will be of about the same size.
  return grow(record,
              std::min(need + 50 * 10 * values_per_point(has_z, has_m), std::max(need, kMaxSize)));
}

int32_t GXS_comp_feature_alloc_by_size(GX_SHAPE* record, uint32_t eflags, int32_t size) {
  if (!record || size < 0) return GXE_FAILED;
  if (record->compressed && size <= record->compressed_size) return GXE_SUCCESS;
  // The same idea as above for a known size: asking for 0 bytes without a buffer still gives 1000.
  const int64_t room =
      int64_t{size} + 1000 + (eflags & GX_3D_MASK ? 500 : 0) + (eflags & GX_MEASURE_MASK ? 500 : 0);
  return grow(record, std::min(room, std::max<int64_t>(size, kMaxSize)));
}

void GXS_comp_feature_free(GX_SHAPE* record) {
  if (!record) return;
  // The buffer comes from realloc in grow, hence free. The pointers are cleared so that the record
  // can be filled again; the record itself remains the caller's.
  std::free(record->compressed);
  record->compressed = nullptr;
  record->compressed_size = 0;
  TqsShapeFree(record);
  if (GX_ANNO* anno = record->anno) {
    TqShapeFree(anno->leader_line);
    TqShapeFree(anno->placement);
    std::free(anno->alignment);
    std::free(anno);
    record->anno = nullptr;
  }
  if (record->cad) {
    std::free(record->cad->data);
    std::free(record->cad);
    record->cad = nullptr;
  }
}

int32_t kob::compress_feature(GX_SHAPE* record, uint32_t eflags) {
  if (!record) return GXE_FAILED;
  Content content;
  // A record flagged as a curve but without curve data is packed by its points.
  const bool is_curve = TqShapeIsParametric(record) && record->parametric;
  if (int32_t status = is_curve ? compress_parametric(record, &content)
                                : compress_points(record, eflags, &content)) {
    return status;
  }
  if (record->anno && (eflags & GX_ANNO_MASK)) {
    if (int32_t status = compress_anno(record, &content)) return status;
  }
  if (record->cad && (eflags & GX_CAD_MASK) && record->cad->data_size > 0 && record->cad->data) {
    if (int32_t status = compress_cad(record, &content)) return status;
  }
  // The stored length leaves the header out. There is room for the header even in an empty shape,
  // as both ways above grow the buffer by at least kHeaderSize.
  write_header(record->compressed,
               {content.used - kHeaderSize, (eflags & GX_HIGH_PRECISION_MASK) != 0,
                content.contents, content.anno_parts, record->parametric_flags});
  return GXE_SUCCESS;
}

int32_t GXS_feature_compress(GX_SHAPE* record, uint32_t eflags) {
  // Must come first, because the packing reads the original coordinates that the steps below
  // overwrite. Afterwards the points hold differences, so packing the same record again would give
  // another result.
  if (int32_t status = kob::compress_feature(record, eflags)) return status;
  if (TqShapeIsParametric(record) && record->parametric) return GXE_SUCCESS;
  // Covers z and m whenever their arrays exist, even if the flags kept them out of the buffer.
  make_differences(record);
  if (!record->anno || !(eflags & GX_ANNO_MASK)) return GXE_SUCCESS;
  make_differences(record->anno->leader_line);
  make_differences(record->anno->placement);
  return GXE_SUCCESS;
}

uint8_t* GXS_encode_varLONG(int64_t value, uint8_t* to) {
  // Keeps the low 32 bits only: 4294967301 is written as 5. INT32_MIN is written as 0.
  const auto low = static_cast<int32_t>(value);
  return varint::write(to, low == INT32_MIN ? 0 : low);
}
uint8_t* GXS_encode_varINT64(int64_t value, uint8_t* to) {
  return varint::write(to, value);
}
const uint8_t* GXS_decode_varLONG(const uint8_t* from, int32_t* value) {
  int64_t wide = 0;
  // The highest address stands in for the end of the data, so the caller must make sure that a
  // complete number lies at this place.
  from = varint::read(from, reinterpret_cast<const uint8_t*>(UINTPTR_MAX), &wide);
  *value = static_cast<int32_t>(wide);
  return from;
}
const uint8_t* GXS_decode_varINT64(const uint8_t* from, int64_t* value) {
  return varint::read(from, reinterpret_cast<const uint8_t*>(UINTPTR_MAX), value);
}
// Treats INT32_MIN as GXS_encode_varLONG does; otherwise the sum would not match the bytes that it
// writes.
int64_t GXS_size_varLONG_array(const int32_t* values, int64_t count) {
  int64_t size = 0;
  for (int64_t i = 0; i < count; ++i)
    size += varint::size_of(values[i] == INT32_MIN ? 0 : values[i]);
  return size;
}
int64_t GXS_size_varINT64_array(const int64_t* values, int64_t count) {
  int64_t size = 0;
  for (int64_t i = 0; i < count; ++i) size += varint::size_of(values[i]);
  return size;
}
