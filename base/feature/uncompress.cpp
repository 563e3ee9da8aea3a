/*
 * Rebuilds a feature record from its compressed payload, in which coordinates, heights and
 * measures are stored as differences of variable length. One Reader walks the payload forward
 * only: the geometry or parametric description comes first, then the annotation, then the CAD
 * data, so each step must use up exactly its own bytes. The Reader also carries the failure state,
 * which loops test as they go and callers test at the end. Coordinates in a layer's secondary
 * reference are converted last, once the arrays are filled. take_points() is the shorter way for
 * plain rows and returns false for content that it does not take.
 */
#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <utility>

#include "base/feature/format.h"
#include "base/feature/parametric_xdr.h"
#include "base/geometry/tq.h"

namespace kob::feature {

// The result is decoded into a local value first, so the caller's structure stays as it was when
// the decoding fails.
bool read_parametric(Reader* reader, PARAMETRIC_SHAPE* parametric) {
  constexpr uint32_t kLongest = 8 + 32 + 36;
  // The window for XDR is at most 76 bytes (8 + 32 + 36) and never more than what is left, so
  // decoding can't run into memory behind the payload.
  const uint32_t size = static_cast<uint32_t>(std::min<size_t>(reader->left(), kLongest));
  XDR xdr;
  // xdrmem_create() wants a pointer that isn't const, but with XDR_DECODE the bytes are only read.
  xdrmem_create(&xdr, const_cast<char*>(reinterpret_cast<const char*>(reader->at())), size,
                XDR_DECODE);
  PARAMETRIC_SHAPE read{};
  if (!reader->ok() || !xdr_PARAMETRIC_SHAPE(&xdr, &read)) return false;
  *parametric = read;
  // Moves on by what XDR has used, not by the size of the window, which may already cover bytes of
  // the annotation or CAD data behind.
  reader->skip(xdr_getpos(&xdr));
  return true;
}

namespace {

// Turns differences back into the values, which wrap as they did when they were written.
class Sum {
 public:
  // The sum is unsigned because overflow is defined there. Each value also leaves its bits in
  // bits_, negative ones inverted, so that one check() after the loop covers all of them.
  int64_t add(int64_t difference) {
    value_ += static_cast<uint64_t>(difference);
    const auto value = static_cast<int64_t>(value_);
    bits_ |= static_cast<uint64_t>(value < 0 ? ~value : value);
    return value;
  }
  // System units end at 2^53. What goes far beyond is damaged, and to compute with it could
  // overflow.
  void check(Reader* reader) const {
    // A value of 2^54 or more, or one below -2^54, has left a bit at 54 or higher.
    if (bits_ >> 54 != 0) reader->fail();
  }

 private:
  uint64_t value_ = 0, bits_ = 0;
};

// The x and y differences alternate, each with a running sum of its own: 10, 20, 3, -5 gives (10,
// 20) and (13, 15). When the reader fails, the remaining points stay unfilled, so callers must
// test ok() before they use them.
void read_points(Reader* reader, GX_SYSTEM_POINT* points, int32_t count) {
  Sum x, y;
  for (int32_t i = 0; i < count && reader->ok(); ++i) {
    points[i].x = x.add(reader->next());
    points[i].y = y.add(reader->next());
  }
  x.check(reader);
  y.check(reader);
}

// Heights, and the measures of annotation parts, follow as one run each behind the points instead
// of being mixed with them.
void read_values(Reader* reader, int64_t* values, int32_t count) {
  Sum sum;
  for (int32_t i = 0; i < count && reader->ok(); ++i) values[i] = sum.add(reader->next());
  sum.check(reader);
}

// The measures, of which a single -2 stands for none at all.
void read_measures(Reader* reader, int64_t* values, int32_t count) {
  constexpr int64_t kNone = -2;
  if (count < 1) return;
  Sum sum;
  const int64_t first = reader->next();
  // Only the first number is compared with the marker. A -2 further on is an ordinary difference.
  if (first == kNone) {
    std::fill_n(values, count, TQ_NO_MEASURE);
    return;
  }
  values[0] = sum.add(first);
  for (int32_t i = 1; i < count && reader->ok(); ++i) values[i] = sum.add(reader->next());
  sum.check(reader);
}

// The count is the caller's, since the payload does not hold it. On failure the arrays may be
// partly filled.
int32_t read_geometry(Reader* reader, const Header& header, int32_t count, int32_t entity_type,
                      int32_t area_room, GX_SHAPE* record) {
  const bool has_z = header.contents & kHasZ, has_m = header.contents & kHasM;
  // Each value has a byte at least, but a single one can stand for all measures: a peer's number
  // can't ask for more room than its bytes justify.
  if (count < 0 || int64_t{count} * (2 + has_z) + has_m > header.payload) return GXE_FAILED;
  const bool is_area = area_room && (entity_type & GX_AREA);
  // Areas get spare room: 10 points reserve 5 * (10 / 3 + 1) = 20. The sum is done in 64 bits
  // because the largest counts would exceed 32 bits, which the next line then refuses.
  const int64_t room = is_area ? 5 * (int64_t{count} / 3 + 1) : count;
  if (room > INT32_MAX) return GXE_TOO_MANY_POINTS;
  if (int32_t code = TqsShapeAllocate(record, static_cast<int32_t>(room), has_z, has_m)) {
    return GXS_map_shape_error_to_kob(code);
  }
  read_points(reader, record->points, count);
  if (has_z) {
    read_values(reader, record->z, count);
  } else if (record->z) {
    // The record may have an array for heights although the payload has none. It is filled so that
    // no heights of an earlier shape remain.
    std::fill_n(record->z, count, 0);
  }
  if (has_m) {
    read_measures(reader, record->m, count);
  } else if (record->m) {
    std::fill_n(record->m, count, TQ_NO_MEASURE);
  }
  // The record now consists of points, so a parametric description from an earlier use must go.
  // This relies on it coming from malloc(), as it does in read_curve().
  std::free(record->parametric);
  record->parametric = nullptr;
  return reader->ok() ? GXE_SUCCESS : GXE_FAILED;
}

// The record's description is replaced only after the new one has been decoded, and an existing
// allocation is used again.
int32_t read_curve(Reader* reader, GX_SHAPE* record) {
  PARAMETRIC_SHAPE parametric;
  if (!read_parametric(reader, &parametric)) return GXE_FAILED;
  if (!record->parametric) {
    record->parametric = static_cast<PARAMETRIC_SHAPE*>(std::malloc(sizeof parametric));
    if (!record->parametric) return kNoMemory;
  }
  *record->parametric = parametric;
  // Points of a shape that was here before don't stand for this one.
  return GXS_map_shape_error_to_kob(TqsShapeRemoveParametricPts(record));
}

// With a null `part` the bytes are read past and nothing is stored. A part that isn't present is
// freed and set to null in the annotation, so none remains from an earlier record.
int32_t read_anno_part(Reader* reader, bool present, bool has_z, bool has_m, GX_SHAPE** part) {
  if (!present) {
    if (part) {
      TqShapeFree(*part);
      *part = nullptr;
    }
    return GXE_SUCCESS;
  }
  const int32_t entity_type = reader->number32();
  const int64_t count = reader->number();
  const int64_t values = 2 + has_z + has_m;
  // Each number takes at least one byte, so the bytes left limit the count before anything is
  // allocated. Dividing avoids the overflow that count * values could have.
  if (!reader->ok() || count < 0 || count > static_cast<int64_t>(reader->left()) / values) {
    return GXE_FAILED;
  }
  if (!part) {
    reader->skip_numbers(count * values);
    return reader->ok() ? GXE_SUCCESS : GXE_FAILED;
  }
  if (!*part) {
    if (int32_t code = TqShapeCreate(nullptr, part)) return GXS_map_shape_error_to_kob(code);
  }
  GX_SHAPE& shape = **part;
  // Heights and measures of the line that was here before are no part of this one.
  if (!has_z) std::free(std::exchange(shape.z, nullptr));
  // The pointer becomes null in the same step, so a failure of the allocation below leaves no
  // pointer to freed memory.
  if (!has_m) std::free(std::exchange(shape.m, nullptr));
  const auto points = static_cast<int32_t>(count);
  if (int32_t code = TqsShapeAllocate(&shape, points, has_z, has_m)) {
    return GXS_map_shape_error_to_kob(code);
  }
  shape.entity_type = static_cast<int16_t>(entity_type);
  shape.num_points = points;
  TqsShapeSetCalcFlags(&shape, 0);
  read_points(reader, shape.points, points);
  if (has_z) read_values(reader, shape.z, points);
  // Measures of a part have no -2 marker for "none at all", unlike those of the feature itself,
  // hence read_values() and not read_measures().
  if (has_m) read_values(reader, shape.m, points);
  return reader->ok() ? GXE_SUCCESS : GXE_FAILED;
}

// The parts of an annotation lie in the reference of their shape, without which they can't be
// attached to it.
int32_t give_coordref(const GX_COORDREF* coordref, GX_ANNO* anno) {
  if (!coordref || !anno) return GXE_SUCCESS;
  for (const GX_SHAPE* part : {anno->leader_line, anno->placement}) {
    if (!part || TqCoordRefIsEqualEx(part->coordref, coordref, 0)) continue;
    if (int32_t code = TqCoordRefDuplicate(coordref, part->coordref)) {
      return GXS_map_shape_error_to_kob(code);
    }
  }
  return GXE_SUCCESS;
}

// Every failure sets data_size to 0, so that bytes of an earlier record aren't taken for this
// one's.
int32_t read_cad(Reader* reader, GX_CAD* cad) {
  const int64_t size = reader->number();
  if (!reader->ok() || size < 0 || size > static_cast<int64_t>(reader->left())) {
    cad->data_size = 0;
    return GXE_FAILED;
  }
  // The buffer only grows. If realloc() fails, the old one is still valid and still belongs to
  // `cad`.
  if (size > cad->capacity) {
    auto* data = static_cast<uint8_t*>(std::realloc(cad->data, size));
    if (!data) {
      cad->data_size = 0;
      return kNoMemory;
    }
    cad->data = data;
    cad->capacity = static_cast<int32_t>(size);
  }
  reader->bytes(cad->data, size);
  cad->data_size = static_cast<int32_t>(size);
  return GXE_SUCCESS;
}

// One axis of the way from a layer's secondary reference to its own.
int64_t rescale(int64_t value, double from_origin, double from_units, double to_origin,
                double to_units) {
  // Goes through plane coordinates: 1000 at 100 units and origin 0 is 10, which at origin -50 and
  // 1000 units becomes 60000. The clamp keeps the result within 64 bits, as converting a larger
  // double is undefined.
  const double moved =
      (static_cast<double>(value) / from_units + from_origin - to_origin) * to_units;
  return static_cast<int64_t>(std::clamp(moved + 0.5, -9.2e18, 9.2e18));
}

int32_t rescale_from_secondary(GX_SHAPE* shape, const FeatureReferences& references) {
  const GX_COORDREF *s = references.secondary, *t = references.own;
  if (!s || !t || (s->flags & GX_COORDREF_NOT_SECONDARY)) return GXE_NO_COORDREF;
  for (int32_t i = 0; i < shape->num_points; ++i) {
    GX_SYSTEM_POINT& point = shape->points[i];
    // Separators are marks between parts, not places. Rescaled, they would no longer be recognised
    // and the parts would run together.
    if (point.x == TQ_SEPARATOR_X && point.y == TQ_SEPARATOR_Y) continue;
    point.x = rescale(point.x, s->falsex, s->xyunits, t->falsex, t->xyunits);
    point.y = rescale(point.y, s->falsey, s->xyunits, t->falsey, t->xyunits);
    // A stored height of 0 stays 0, and below a missing measure stays missing.
    if (shape->z && shape->z[i] != 0) {
      shape->z[i] = rescale(shape->z[i], s->falsez, s->zunits, t->falsez, t->zunits);
    }
    if (shape->m && shape->m[i] != TQ_NO_MEASURE) {
      shape->m[i] = rescale(shape->m[i], s->falsem, s->munits, t->falsem, t->munits);
    }
  }
  return GXE_SUCCESS;
}

// A parametric record is skipped here, but the parts of its annotation are still converted. The
// first failure ends the work and is returned.
int32_t rescale_all(GX_SHAPE* record, bool has_anno, const FeatureReferences& references) {
  int32_t status = record->parametric_flags & GX_SHAPE_IS_PARAMETRIC
                       ? GXE_SUCCESS
                       : rescale_from_secondary(record, references);
  if (!has_anno) return status;
  for (GX_SHAPE* part : {record->anno->leader_line, record->anno->placement}) {
    if (status == GXE_SUCCESS && part) status = rescale_from_secondary(part, references);
  }
  return status;
}

}  // namespace

// Without an annotation the values go into `scratch`, so the reader ends at the same place either
// way. `scratch` never comes to own memory, so nothing has to be freed.
int32_t read_anno(Reader* reader, int32_t parts, GX_ANNO* annotation) {
  GX_ANNO scratch{};
  GX_ANNO& anno = annotation ? *annotation : scratch;
  anno.level = reader->number32();
  anno.symbol = reader->number32();
  anno.justification = reader->number32();
  if (reader->number32() == 0) {
    std::free(anno.alignment);
    anno.alignment = nullptr;
  } else if (!annotation) {
    reader->skip(sizeof(GX_ANNO_ALIGNMENT));
  } else {
    if (!anno.alignment) {
      anno.alignment = static_cast<GX_ANNO_ALIGNMENT*>(std::calloc(1, sizeof(GX_ANNO_ALIGNMENT)));
      if (!anno.alignment) return kNoMemory;
    }
    reader->bytes(anno.alignment, sizeof(GX_ANNO_ALIGNMENT));
  }
  for (double* value : {&anno.height, &anno.gap_ratio, &anno.x_offset, &anno.y_offset}) {
    reader->bytes(value, sizeof *value);
  }
  if (!reader->ok()) return GXE_FAILED;
  // Each part has three neighbouring bits: present, with heights, with measures. Doubling the
  // first gives the second, and four times the first gives the third.
  if (int32_t status =
          read_anno_part(reader, parts & kLeader, parts & (2 * kLeader), parts & (4 * kLeader),
                         annotation ? &anno.leader_line : nullptr)) {
    return status;
  }
  return read_anno_part(reader, parts & kPlacement, parts & (2 * kPlacement),
                        parts & (4 * kPlacement), annotation ? &anno.placement : nullptr);
}

}  // namespace kob::feature

using namespace kob;
using namespace kob::feature;

int32_t GXS_feature_uncompress(uint32_t skip_extras, GX_SHAPE* record, const GX_LAYERINFO* layer) {
  return GXS_feature_uncompress2(skip_extras, record, layer, 1);
}

int32_t GXS_feature_uncompress2(uint32_t skip_extras, GX_SHAPE* record, const GX_LAYERINFO* layer,
                                int32_t area_room) {
  FeatureReferences references;
  if (layer)
    references = {layer->coordref, layer->secondary_coordref,
                  (layer->options & GX_LAYER_HAS_SECONDARY) != 0};
  return uncompress_feature(skip_extras, record, references, area_room);
}

// num_points and entity_type must already be set in the record, because read_geometry() takes them
// from there.
int32_t kob::uncompress_feature(uint32_t skip_extras, GX_SHAPE* record,
                                const FeatureReferences& references, int32_t area_room) {
  Header header;
  if (!record || !read_header(*record, &header)) return GXE_FAILED;
  Reader reader = payload_of(*record);
  // Set before decoding, since rescale_all() later decides by these flags whether there are points
  // to convert.
  record->parametric_flags = header.parametric_flags;
  TqsShapeSortStoreFree(record);
  TqsShapeSetCalcFlags(record, 0);
  if (int32_t status = header.is_parametric()
                           ? read_curve(&reader, record)
                           : read_geometry(&reader, header, record->num_points, record->entity_type,
                                           area_room, record)) {
    return status;
  }
  const bool wants_cad = (header.contents & kHasCad) && record->cad && !skip_extras;
  const bool wants_anno = (header.contents & kHasAnno) && record->anno && !skip_extras;
  // The annotation lies before the CAD data. When only the CAD data is wanted, it must still be
  // read to get past it; record->anno is null then, which makes read_anno() discard it.
  if (wants_anno || (wants_cad && (header.contents & kHasAnno))) {
    if (int32_t status = read_anno(&reader, header.anno_parts, record->anno)) return status;
    if (int32_t status = give_coordref(references.own, record->anno)) return status;
  }
  if (wants_cad) {
    if (int32_t status = read_cad(&reader, record->cad)) return status;
  }
  // High precision coordinates are already in the layer's own reference.
  if (header.high_precision || !references.uses_secondary) return GXE_SUCCESS;
  return rescale_all(record, wants_anno, references);
}

// For each row that is read, so all of it is one piece.
[[gnu::flatten]] bool kob::take_points(const SentFeature& feature,
                                       const FeatureReferences& references, GX_SHAPE* shape) {
  Header header;
  if (!read_header(feature.start, feature.size, &header) ||
      (header.contents & ~(kHasZ | kHasM)) != 0 ||
      (references.uses_secondary && !header.high_precision))
    return false;
  // Heights and measures of the shape that was here before are no part of this one.
  if (shape->z && !(header.contents & kHasZ)) std::free(std::exchange(shape->z, nullptr));
  if (shape->m && !(header.contents & kHasM)) std::free(std::exchange(shape->m, nullptr));
  Reader reader(feature.start + kHeaderSize, feature.start + feature.size);
  const bool is_point = feature.num_points == 1 && !header.contents;
  // A single point without heights or measures goes into the storage that is there, without a call
  // to allocate.
  if (is_point && shape->allocated_points > 0 && shape->points && !shape->parametric) {
    // As in the largest tables, which read_geometry() would delay.
    const int64_t x = reader.next(), y = reader.next();
    // One test covers both coordinates. The shift keeps the sign, so a negative coordinate is
    // refused here as well as one of 2^54 or more.
    if (!reader.ok() || (x | y) >> 54 != 0) return false;
    *shape->points = {x, y};
  } else if (read_geometry(&reader, header, feature.num_points, feature.entity_type, 1, shape)) {
    return false;
  }
  // The describing fields change only after the points have been read.
  shape->feature_id = feature.id;
  shape->num_points = feature.num_points;
  shape->entity_type = feature.entity_type;
  shape->parametric_flags = 0;
  TqsShapeSetCalcFlags(shape, 0);
  if (shape->sorted_points) TqsShapeSortStoreFree(shape);
  return true;
}

int32_t GXS_get_compressed_buffer_size(const GX_SHAPE* record) {
  Header header;
  if (!record || !read_header(*record, &header)) return -1;
  return static_cast<int32_t>(header.payload + kHeaderSize);
}

int32_t GXS_uncompress_anno(int32_t part_flags, int32_t, const uint8_t** at, GX_ANNO* annotation) {
  if (!at || !*at) return GXE_FAILED;
  // The caller gives no length, so a whole annotation must lie at `*at`. The position is handed
  // back after a failure too.
  Reader reader(*at, kNoEnd);
  const int32_t status = read_anno(&reader, part_flags, annotation);
  *at = reader.at();
  return status;
}
