/*
 * Puts a compressed feature into a blob behind a short head, and finds it there again. Writing
 * works out the envelope and part sizes, from the points if need be, and knows the full size
 * before it asks for room. Reading takes the fixed head first, as its point count and entity type
 * tell which varints follow, and then has a reader in front of the feature. Loading is split in
 * two: a StoredFeature only points into the blob, which must stay in place until the feature has
 * been copied.
 */
#include "base/feature/sqlite_blob.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <vector>

#include "base/feature/format.h"
#include "base/geometry/tq.h"

namespace kob::feature {
namespace {

constexpr uint8_t kMarker = 100;
constexpr int32_t kHead = 10;
// Shapes of fewer points are read as fast as their envelope.
constexpr uint32_t kPointsWithoutEnvelope = 10;

// The whole type is compared, not its low byte, so a multipoint has no part values.
bool has_part_values(int16_t entity_type) {
  return entity_type == (GX_LINE | GX_MULTIPART) ||
         entity_type == (GX_SIMPLE_LINE | GX_MULTIPART) || entity_type == (GX_AREA | GX_MULTIPART);
}

// An area of several parts with z and measures gives 24 + 2 + 1 = 27. An entity type not listed
// gives just the additions.
uint32_t geometry_type_of(int16_t entity_type, int32_t contents) {
  uint32_t type = 0;
  switch (entity_type) {
    case GX_POINT_SHAPE:
      type = 4;
      break;
    case GX_POINT_SHAPE | GX_MULTIPART:
      type = 8;
      break;
    case GX_LINE:
    case GX_SIMPLE_LINE:
      type = 12;
      break;
    case GX_AREA:
      type = 16;
      break;
    case GX_LINE | GX_MULTIPART:
    case GX_SIMPLE_LINE | GX_MULTIPART:
      type = 20;
      break;
    case GX_AREA | GX_MULTIPART:
      type = 24;
      break;
    default:
      break;
  }
  return type + (contents & kHasZ ? 2 : 0) + (contents & kHasM ? 1 : 0);
}

constexpr int16_t kHighTypes = 1000;
constexpr uint8_t kMultipartBit = 0x40;

// A low byte of 4 with GX_MULTIPART becomes 0x44, and type 1004 becomes 104. To be unpacked again,
// the low byte must be below 64, as the next bit means several parts. Below type 1,000 the code
// must also stay under 100, since larger ones are taken for high types.
uint8_t pack_entity_type(int16_t type) {
  const int16_t low = type < kHighTypes ? type : static_cast<int16_t>(type - kHighTypes);
  const auto code = static_cast<uint8_t>((low & 0xff) | (low & GX_MULTIPART ? kMultipartBit : 0));
  return static_cast<uint8_t>(type < kHighTypes ? code : code + 100);
}

// Undoes pack_entity_type(): 104 is 4 behind the 100 and gives 1004, while 0x44 gives 4 |
// GX_MULTIPART.
int16_t unpack_entity_type(uint8_t code) {
  const int value = code >= 100 ? code - 100 : code;
  const int type = value & kMultipartBit ? (value & 0x3f) | GX_MULTIPART : value;
  return static_cast<int16_t>(code >= 100 ? type + kHighTypes : type);
}

// The bytes are widened before the shift, as a byte of 128 or more moved up by 24 would not fit a
// signed int.
uint32_t little_endian(const uint8_t* b) {
  return b[0] | uint32_t{b[1]} << 8 | uint32_t{b[2]} << 16 | uint32_t{b[3]} << 24;
}

// Walks the points of a compressed feature for what the head tells of them.
class PointWalk {
 public:
  explicit PointWalk(const GX_SHAPE& shape)
      : reader_(payload_of(shape)), count_(shape.num_points) {}
  PointWalk(Reader reader, int64_t count) : reader_(reader), count_(count) {}

  bool run() {
    // The coordinates are sums of differences. They are kept unsigned because they may wrap, as
    // they do in Deltas.
    uint64_t x = 0, y = 0;
    int64_t part_start = 0;
    for (int64_t i = 0; i < count_; ++i) {
      x += static_cast<uint64_t>(reader_.number());
      y += static_cast<uint64_t>(reader_.number());
      // Checked for each point, so that a count larger than the data ends the walk at the first
      // missing number.
      if (!reader_.ok()) return false;
      const GX_SYSTEM_POINT point{static_cast<int64_t>(x), static_cast<int64_t>(y)};
      // A separator is counted among the points and takes part in the differences, so the sums run
      // on through it. It belongs to the part it ends: with one at index 4 and one at 9, both
      // sizes are 5. Points behind the last separator get no entry.
      if (point.x == TQ_SEPARATOR_X && point.y == TQ_SEPARATOR_Y) {
        part_sizes.push_back(i - part_start + 1);
        part_start = i + 1;
        continue;
      }
      // Starts from the first point, as an envelope starting at zeros would always take in the
      // origin.
      if (i == 0) envelope = {point.x, point.y, point.x, point.y};
      envelope = {std::min(envelope.minx, point.x), std::min(envelope.miny, point.y),
                  std::max(envelope.maxx, point.x), std::max(envelope.maxy, point.y)};
    }
    return true;
  }

  GX_SYSTEM_ENVELOPE envelope{};
  std::vector<int64_t> part_sizes;

 private:
  Reader reader_;
  const int64_t count_;
};

void append(const GX_SYSTEM_ENVELOPE& e, std::vector<int64_t>* values) {
  values->insert(values->end(), {e.minx, e.miny, e.maxx, e.maxy});
}

// The varints between the head and the feature.
int32_t head_values(GX_SHAPE* shape, const Header& header, uint32_t count,
                    std::vector<int64_t>* values) {
  const bool with_envelope = count > kPointsWithoutEnvelope;
  const bool with_parts = !header.is_parametric() && has_part_values(shape->entity_type);
  if (!with_envelope && !with_parts) return GXE_SUCCESS;
  // A known envelope spares the walk, but only when no part sizes are needed, as those come from
  // the points alone.
  if (with_envelope && !with_parts && TqsShapeIsExtentFlagSet(shape)) {
    append(shape->envelope, values);
    return GXE_SUCCESS;
  }
  // A parametric shape has no part values, so whoever gets here needs the envelope. It is computed
  // from the description, in a scratch shape that borrows it.
  if (header.is_parametric()) {
    GX_SHAPE scratch{};
    PARAMETRIC_SHAPE parametric;
    Reader reader = payload_of(*shape);
    if (!read_parametric(&reader, &parametric)) return GXE_FAILED;
    scratch.parametric = &parametric;
    if (int32_t code = TqsParametricNvelop(&scratch)) return GXS_map_shape_error_to_kob(code);
    append(scratch.envelope, values);
    return GXE_SUCCESS;
  }
  PointWalk walk(*shape);
  if (!walk.run()) return GXE_FAILED;
  if (with_envelope) append(walk.envelope, values);
  if (with_parts) {
    // The number of sizes goes first, so that a reader can skip them. Two separators with sizes 5
    // and 5 are written as 2, 5, 5.
    values->push_back(static_cast<int64_t>(walk.part_sizes.size()));
    values->insert(values->end(), walk.part_sizes.begin(), walk.part_sizes.end());
  }
  return GXE_SUCCESS;
}

int32_t read_head(const void* blob, int32_t length, GXS_SQLITEBLOB_HEADER* header) {
  if (!blob || length < kHead) return GXE_FAILED;
  // The four bytes from offset 1 include the first of the point count, which the mask cuts off the
  // srid.
  const auto* bytes = static_cast<const uint8_t*>(blob);
  *header = {bytes[0], little_endian(bytes + 1) & 0xffffff, little_endian(bytes + 4), bytes[8],
             unpack_entity_type(bytes[9])};
  // Without points the shape is nil, whatever its type byte says.
  if (header->num_points == 0) header->entity_type = GX_NIL;
  // The marker is tested last, so the header is filled in even when the status is an error.
  return header->marker == kMarker ? GXE_SUCCESS : GXE_INVALID_SHAPE;
}

// Reads what stands between the head and the feature, and leaves the reader in front of the latter.
bool read_head_values(const GXS_SQLITEBLOB_HEADER& header, Reader* reader,
                      GX_SYSTEM_ENVELOPE* envelope) {
  // The same limit as in head_values(): nothing in the head says whether an envelope was written.
  // With fewer points the caller's envelope is left alone.
  if (header.num_points > kPointsWithoutEnvelope) {
    envelope->minx = reader->number();
    envelope->miny = reader->number();
    envelope->maxx = reader->number();
    envelope->maxy = reader->number();
  }
  // The inner call reads how many sizes there are, the outer one skips them. If the count can't be
  // read it is 0, and the failed reader is noticed below.
  if (has_part_values(header.entity_type)) reader->skip_numbers(reader->number());
  return reader->ok();
}

// The reader is a copy, so the caller's stays in front of the feature.
int32_t envelope_of_few_points(const GXS_SQLITEBLOB_HEADER& header, Reader reader,
                               GX_SYSTEM_ENVELOPE* envelope) {
  uint8_t head[kHeaderSize];
  reader.bytes(head, sizeof head);
  if (!reader.ok()) return GXE_INVALID_SHAPE;
  // Byte 7 is the upper half of the parametric flags, so its bit 1 is 0x100 there. It counts only
  // when the contents in byte 5 announce it.
  if ((head[5] & kHasParametricByte) && (head[7] & 1)) {
    PARAMETRIC_SHAPE parametric;
    if (!read_parametric(&reader, &parametric)) return GXE_FAILED;
    GX_SHAPE scratch{};
    scratch.parametric = &parametric;
    if (int32_t code = TqsParametricNvelop(&scratch)) return GXS_map_shape_error_to_kob(code);
    *envelope = scratch.envelope;
    return GXE_SUCCESS;
  }
  PointWalk walk(reader, header.num_points);
  if (!walk.run()) return GXE_INVALID_SHAPE;
  *envelope = walk.envelope;
  return GXE_SUCCESS;
}

}  // namespace
}  // namespace kob::feature

using namespace kob::feature;

int32_t GXS_comp_feature_to_sqliteblob(GX_SHAPE* shape, uint32_t geometry_type,
                                       GXS_GROW_BUFFER grow, void** blob, uint64_t* allocated,
                                       int32_t* length) try {
  if (!shape || !blob || !allocated || !length) return GXE_NULL_POINTER;
  Header header;
  if (!read_header(*shape, &header)) return GXE_FAILED;
  // Goes by the payload, so whatever stands behind it in the shape's buffer is left out.
  const int64_t feature_size = header.payload + kHeaderSize;
  const uint32_t count = shape->num_points;
  std::vector<int64_t> values;
  if (int32_t status = head_values(shape, header, count, &values)) return status;

  const int64_t size = kHead + GXS_size_varINT64_array(values.data(), values.size()) + feature_size;
  // The length is handed back in 32 signed bits.
  if (size > INT32_MAX) return GXE_TOO_MANY_POINTS;
  // The old buffer is replaced only once there is a new one; if that fails, the caller still has
  // the old pointer and size.
  if (!*blob || static_cast<uint64_t>(size) > *allocated) {
    void* grown = grow ? grow(*blob, size) : nullptr;
    if (!grown) return GXE_OUT_OF_SERVER_MEMORY;
    *blob = grown;
    *allocated = size;
  }
  const uint32_t srid = shape->coordref ? shape->coordref->srid : 0;
  if (geometry_type == 0) geometry_type = geometry_type_of(shape->entity_type, header.contents);
  auto* at = static_cast<uint8_t*>(*blob);
  *at++ = kMarker;
  // Lowest byte first, and only 24 bits: srid 4326, or 0x10E6, is written as E6 10 00.
  for (int i = 0; i < 3; ++i) *at++ = static_cast<uint8_t>(srid >> (8 * i));
  for (int i = 0; i < 4; ++i) *at++ = static_cast<uint8_t>(count >> (8 * i));
  *at++ = static_cast<uint8_t>(geometry_type);
  *at++ = pack_entity_type(shape->entity_type);
  for (int64_t value : values) at = kob::varint::write(at, value);
  std::memcpy(at, shape->compressed, feature_size);
  *length = static_cast<int32_t>(size);
  return GXE_SUCCESS;
} catch (const std::bad_alloc&) {
  // The vectors for head values and part sizes may throw, and this keeps the exception from
  // leaving the function.
  return GXE_OUT_OF_SERVER_MEMORY;
}

int32_t GXS_sqliteblob_get_comp_feature_header(const void* blob, int32_t length,
                                               GXS_SQLITEBLOB_HEADER* header) {
  return header ? read_head(blob, length, header) : GXE_NULL_POINTER;
}

int32_t GXS_sqliteblob_get_extent(const void* blob, int32_t length, const GX_SHAPE* shape,
                                  double* envelope) try {
  if (!shape) return GXE_BAD_COORDREF;
  GXS_SQLITEBLOB_HEADER header;
  if (int32_t status = read_head(blob, length, &header)) return status;
  // Has to come before the feature is looked at: a nil shape has no points to take an envelope
  // from. Its minimum lies above its maximum.
  if (header.entity_type == GX_NIL) {
    envelope[0] = envelope[1] = GX_EMPTY_MIN;
    envelope[2] = envelope[3] = GX_EMPTY_MAX;
    return GXE_SUCCESS;
  }
  const auto* start = static_cast<const uint8_t*>(blob);
  kob::feature::Reader reader(start + kHead, start + length);
  GX_SYSTEM_ENVELOPE system{};
  if (!read_head_values(header, &reader, &system)) return GXE_INVALID_SHAPE;
  // Up to 10 points the head has no envelope, and it is taken from the feature that the reader now
  // stands in front of.
  if (header.num_points <= kPointsWithoutEnvelope) {
    if (int32_t status = envelope_of_few_points(header, reader, &system)) return status;
  }
  GX_ENVELOPE plane;
  if (int32_t code = TqsEnvelopeToPlane(shape->coordref, &system, &plane)) {
    return GXS_map_shape_error_to_kob(code);
  }
  envelope[0] = plane.minx, envelope[1] = plane.miny;
  envelope[2] = plane.maxx, envelope[3] = plane.maxy;
  return GXE_SUCCESS;
} catch (const std::bad_alloc&) {
  return GXE_OUT_OF_SERVER_MEMORY;
}

// For each row that is read, so all of it is one piece.
[[gnu::flatten]] int32_t kob::find_feature(const void* blob, int32_t length,
                                           StoredFeature* feature) {
  if (length < kHead + kHeaderSize) return GXE_INVALID_SHAPE;
  if (int32_t status = read_head(blob, length, &feature->header)) return status;
  // The count is later stored in a signed 32-bit field.
  if (feature->header.num_points > INT32_MAX) return GXE_INVALID_SHAPE;
  const auto* start = static_cast<const uint8_t*>(blob);
  kob::feature::Reader reader(start + kHead, start + length);
  if (!read_head_values(feature->header, &reader, &feature->envelope)) return GXE_INVALID_SHAPE;
  // One that breaks off would be read on in what its buffer held before.
  Header header;
  feature->start = reader.at();
  feature->left = static_cast<int32_t>(reader.left());
  // Also makes sure that the payload fits into what is left of the blob, so the cast below loses
  // nothing. A payload of 100 gives a size of 108.
  if (!read_header(feature->start, feature->left, &header)) return GXE_INVALID_SHAPE;
  feature->size = static_cast<int32_t>(header.payload) + kHeaderSize;
  return GXE_SUCCESS;
}

namespace kob {
namespace {

void take_facts(const StoredFeature& feature, GX_SHAPE* shape) {
  const GXS_SQLITEBLOB_HEADER& header = feature.header;
  // Changes the coordinate reference that the shape points to, which is seen by everything else
  // that uses it.
  if (shape->coordref) shape->coordref->srid = static_cast<int32_t>(header.srid);
  shape->num_points = static_cast<int32_t>(header.num_points);
  shape->entity_type = header.entity_type;
  if (header.num_points > kPointsWithoutEnvelope) {
    shape->envelope = feature.envelope;
    // The flag marks the envelope as known; head_values() relies on it to spare a walk.
    TqsShapeSetExtentFlag(shape, 1);
  }
}

}  // namespace

int32_t take_feature(const StoredFeature& feature, GX_SHAPE* shape) {
  // The buffer only ever grows, so a shape used for many rows seldom allocates. Its size is then
  // that of the buffer and may exceed the feature.
  if (!shape->compressed || shape->compressed_size < feature.size) {
    auto* buffer = static_cast<uint8_t*>(std::realloc(shape->compressed, feature.size));
    // After a failed realloc the old buffer is still valid and still belongs to the shape.
    if (!buffer) return GXE_OUT_OF_SERVER_MEMORY;
    shape->compressed = buffer;
    shape->compressed_size = feature.size;
  }
  std::memcpy(shape->compressed, feature.start, feature.size);
  take_facts(feature, shape);
  return GXE_SUCCESS;
}

}  // namespace kob

int32_t GXS_sqliteblob_to_comp_feature(const void* blob, int32_t length, GX_SHAPE* shape,
                                       uint64_t borrow, uint32_t* geometry_type) {
  if (!shape) return GXE_BAD_SHAPE;
  kob::StoredFeature feature;
  // Nothing in the shape is changed before the blob has been checked.
  if (int32_t status = kob::find_feature(blob, length, &feature)) return status;
  if (geometry_type) *geometry_type = feature.header.geometry_type;
  // Takes all up to the end of the blob, so that what the store keeps behind the payload comes
  // along.
  feature.size = feature.left;
  if (!borrow) return kob::take_feature(feature, shape);
  // A size of 0 means that the shape owns no buffer, which is why a borrower has to clear the
  // size, too.
  if (shape->compressed_size > 0) std::free(shape->compressed);
  shape->compressed = const_cast<uint8_t*>(feature.start);
  shape->compressed_size = feature.size;
  kob::take_facts(feature, shape);
  return GXE_SUCCESS;
}
