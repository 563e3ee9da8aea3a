// Well-known binary. ISO numbering: the type plus 1000 with z, 2000 with measures, 3000 with both.
// Read are also the bits that some programs set in its place. Written is little-endian.
//
//   byte order 1 | type 4 | point: x 8 y 8 [z 8] [m 8]
//                         | line: count 4, points
//                         | polygon: count of rings 4, each count of points 4, points
//                         | collection: count 4, geometries
#include <bit>
#include <cmath>
#include <cstring>
#include <limits>

#include "base/geometry/geometry.h"

namespace kob::shape {
namespace {

// A multi type is its single type plus 3. read_geometry(), make() and the writer count on that
// distance, so the numbers must stay as they are.
enum Type : uint32_t {
  kPoint = 1,
  kLineString = 2,
  kPolygon = 3,
  kMultiPoint = 4,
  kMultiLineString = 5,
  kMultiPolygon = 6
};
constexpr uint32_t kZBit = 0x80000000, kMBit = 0x40000000, kSridBit = 0x20000000;

// Walks forward through the bytes and remembers the byte order and the dimensions of the geometry
// begun last. number() and value() check no bounds themselves: begin(), count() and add() see to
// it beforehand that enough bytes are left.
class Reader {
 public:
  Reader(const uint8_t* bytes, size_t size) : at_(bytes), end_(bytes + size) {}

  const uint8_t* at() const { return at_; }
  size_t left() const { return end_ - at_; }

  // Reads one header and sets the byte order, z and m anew, since each member of a collection has
  // a header of its own. Returns 0 or the code of the fault.
  int32_t begin(uint32_t* type) {
    if (left() < 5) return TQ_WKB_SIZE;
    if (*at_ > 1) return TQ_BAD_BYTE_ORDER;
    // On a little-endian machine the byte 1 gives true != true, so nothing is swapped; the byte 0
    // gives false != true, and each number is turned round.
    swapped_ = (*at_++ == 1) != (std::endian::native == std::endian::little);
    // With the bits masked off, 3001 splits into kind 3 and type 1: 3 % 2 is 1 for z and 3 / 2 is
    // 1 for measures. 2003 gives kind 2, a polygon with measures only.
    const uint32_t raw = number(), code = raw & ~(kZBit | kMBit | kSridBit), kind = code / 1000;
    *type = code % 1000;
    if (kind > 3 || *type < kPoint || *type > kMultiPolygon) return TQ_NO_GEOMETRY_TYPE;
    has_z_ = (raw & kZBit) || kind % 2 == 1;
    has_m_ = (raw & kMBit) || kind / 2 == 1;
    if (raw & kSridBit) {
      // The check above covered five bytes only. The number is read to get past it and is not
      // kept.
      if (left() < 4) return TQ_WKB_SIZE;
      number();
    }
    return 0;
  }

  // A count of things that have at least `least` bytes each.
  int32_t count(size_t least, uint32_t* count) {
    if (left() < 4) return TQ_WKB_SIZE;
    *count = number();
    // Dividing what is left can't overflow, as multiplying the count could. With 100 bytes left
    // and 16 for each thing, a count of 6 passes and 7 does not. It also keeps a false count from
    // starting a long loop.
    return *count <= left() / least ? 0 : TQ_WKB_SIZE;
  }

  bool has_z() const { return has_z_; }
  bool has_m() const { return has_m_; }
  // The flags count as 0 or 1: 16 bytes for x and y, 24 with one of z and m, 32 with both.
  size_t point_size() const { return 8 * (2 + has_z_ + has_m_); }

  double value() {
    uint64_t bits;
    std::memcpy(&bits, at_, 8);
    at_ += 8;
    return std::bit_cast<double>(swapped_ ? __builtin_bswap64(bits) : bits);
  }

 private:
  uint32_t number() {
    uint32_t bits;
    std::memcpy(&bits, at_, 4);
    at_ += 4;
    return swapped_ ? __builtin_bswap32(bits) : bits;
  }

  const uint8_t* at_;
  const uint8_t* const end_;
  bool swapped_ = false, has_z_ = false, has_m_ = false;
};

int32_t add(Reader& reader, uint32_t count, PlanePoints* points) {
  // A single point comes here without a count that was checked, so the room is checked here for
  // every caller. After that the loop may read without asking.
  if (count > reader.left() / reader.point_size()) return TQ_WKB_SIZE;
  for (uint32_t i = 0; i < count; ++i) {
    const double x = reader.value(), y = reader.value();
    points->xy.push_back({x, y});
    if (reader.has_z()) points->z.push_back(reader.value());
    if (reader.has_m()) points->m.push_back(reader.value());
  }
  return 0;
}

int32_t add_counted(Reader& reader, PlanePoints* points) {
  uint32_t count = 0;
  if (int32_t code = reader.count(reader.point_size(), &count)) return code;
  return add(reader, count, points);
}

// Appends the coordinates of one point, line or polygon to `points`. For a polygon it also notes
// the index at which each ring begins.
int32_t read_simple(Reader& reader, uint32_t type, PlanePoints* points) {
  if (type == kPoint) return add(reader, 1, points);
  if (type == kLineString) return add_counted(reader, points);
  uint32_t rings = 0;
  // Even an empty ring takes the 4 bytes of its own count.
  if (int32_t code = reader.count(4, &rings)) return code;
  for (uint32_t i = 0; i < rings; ++i) {
    const size_t first = points->xy.size();
    if (int32_t code = add_counted(reader, points)) return code;
    // An empty ring would begin at the same index as the one after it, so it gets no entry.
    if (points->xy.size() > first) points->rings.push_back(static_cast<int32_t>(first));
  }
  return 0;
}

// An empty member is left out. An empty point has no number for its coordinates.
int32_t read_member(Reader& reader, uint32_t type, PlanePoints* points) {
  const size_t first = points->xy.size();
  if (int32_t code = read_simple(reader, type, points)) return code;
  // add() has just put exactly one point at `first`, so the index is valid. Its z and measure must
  // go along with it, or those arrays would no longer match `xy`.
  if (type == kPoint && std::isnan(points->xy[first].x) && std::isnan(points->xy[first].y)) {
    points->xy.pop_back();
    if (reader.has_z()) points->z.pop_back();
    if (reader.has_m()) points->m.pop_back();
  }
  if (points->xy.size() > first) points->parts.push_back(static_cast<int32_t>(first));
  return 0;
}

int32_t read_geometry(Reader& reader, uint32_t* type, PlanePoints* points) {
  if (int32_t code = reader.begin(type)) return code;
  if (*type <= kPolygon) return read_member(reader, *type, points);
  uint32_t members = 0;
  // The least that a member can take is its header: one byte for the order and four for the type.
  if (int32_t code = reader.count(5, &members)) return code;
  // begin() overwrites both flags with those of each member, so the ones of the collection are
  // kept here. A member that differs is refused: `z` and `m` would otherwise hold fewer numbers
  // than there are points.
  const bool z = reader.has_z(), m = reader.has_m();
  for (uint32_t i = 0; i < members; ++i) {
    uint32_t member = 0;
    if (int32_t code = reader.begin(&member)) return code;
    if (member != *type - 3 || z != reader.has_z() || m != reader.has_m())
      return TQ_NO_GEOMETRY_TYPE;
    if (int32_t code = read_member(reader, member, points)) return code;
  }
  return 0;
}

// Builds the shape from the type of its members: type 5 becomes 5 - 3 = 2, a line. A repair is
// tried only after the plain way has failed and if the caller wants it.
int32_t make(uint32_t type, const PlanePoints& points, bool try_clean, GX_SHAPE* shape) {
  constexpr int32_t kTypes[] = {0, GX_POINT_SHAPE, GX_SIMPLE_LINE, GX_AREA};
  const int32_t base_type = kTypes[type > kPolygon ? type - kPolygon : type];
  const int32_t fault = build(base_type, points, shape);
  return fault && try_clean ? build_repaired(base_type, points, fault, shape) : fault;
}

// Turns one shape into bytes. It holds a reference to the shape, which must outlive it, and
// write() moves the bytes out, so each writer serves once.
class Writer {
 public:
  Writer(const GX_SHAPE& shape, bool big_endian)
      : shape_(shape),
        has_z_(shape.z),
        has_m_(shape.m),
        swapped_(big_endian == (std::endian::native == std::endian::little)),
        order_(big_endian ? 0 : 1) {}

  std::vector<uint8_t> write() {
    // The numbers in front of parts mostly take less than the separators between them.
    constexpr size_t kBegin = 32;
    bytes_.reserve(kBegin + 8 * (size_t{2} + has_z_ + has_m_) * shape_.num_points);
    const uint32_t single = base_type(shape_) == GX_POINT_SHAPE ? kPoint
                            : base_type(shape_) == GX_AREA      ? kPolygon
                                                                : kLineString;
    if (shape_.entity_type & GX_MULTIPART) {
      begin(single + 3);
      number(static_cast<uint32_t>(parts_of(shape_).size()));
    }
    // Each part is a geometry with a header of its own. A shape that is not multipart has no
    // header in front, and its part's header is that of the whole.
    for_each_part(shape_, [&](Range part) {
      begin(single);
      if (single == kPoint) {
        points({part.first, 1});
      } else if (single == kLineString) {
        counted(part);
      } else {
        const std::vector<Range> rings = rings_of(shape_, part);
        number(static_cast<uint32_t>(rings.size()));
        for (const Range& ring : rings) counted(ring);
      }
    });
    return std::move(bytes_);
  }

 private:
  // The type in ISO numbering: a polygon with z and measures becomes 3 + 1000 + 2000 = 3003.
  void begin(uint32_t type) {
    bytes_.push_back(order_);
    number(type + (has_z_ ? 1000 : 0) + (has_m_ ? 2000 : 0));
  }
  void counted(Range range) {
    number(range.count);
    points(range);
  }
  void points(Range range) {
    const GX_COORDREF& c = *shape_.coordref;
    for (int32_t i = range.first; i < range.end(); ++i) {
      value(x_axis(c).to_plane(shape_.points[i].x));
      value(y_axis(c).to_plane(shape_.points[i].y));
      if (has_z_) value(z_axis(c).to_plane(shape_.z[i]));
      // A missing measure has a mark of its own in the shape, which must not be scaled like a
      // number; it is written as NaN.
      if (has_m_) value(shape_.m[i] == TQ_NO_MEASURE ? NAN : m_axis(c).to_plane(shape_.m[i]));
    }
  }
  void number(uint32_t value) {
    if (swapped_) value = __builtin_bswap32(value);
    append(&value, 4);
  }
  void value(double value) {
    auto bits = std::bit_cast<uint64_t>(value);
    if (swapped_) bits = __builtin_bswap64(bits);
    append(&bits, 8);
  }
  void append(const void* data, size_t size) {
    const auto* start = static_cast<const uint8_t*>(data);
    bytes_.insert(bytes_.end(), start, start + size);
  }

  const GX_SHAPE& shape_;
  const bool has_z_, has_m_, swapped_;
  const uint8_t order_;
  std::vector<uint8_t> bytes_;
};

// Writes the bytes to a buffer of its own first, so that the size is known before `wkb` is
// touched. With a null `wkb` it only tells the size. `size` is set before the room is compared, so
// a caller whose buffer is too small learns how much is needed.
int32_t write_wkb(const GX_SHAPE* shape, bool big_endian, int32_t room, int32_t* size,
                  uint8_t* wkb) {
  if (int32_t code = check_source(shape)) return code;
  if (!size) return TQ_NULL_POINTER;
  if (TqShapeIsNil(shape) || !shape->points) return TQ_NIL_NOT_IN_WKB;
  return guarded([&]() {
    const std::vector<uint8_t> bytes = Writer(*shape, big_endian).write();
    if (bytes.size() > INT32_MAX) return TQ_TOO_MANY_POINTS;
    *size = static_cast<int32_t>(bytes.size());
    if (!wkb) return 0;
    if (room < *size) return TQ_BUFFER_TOO_SMALL;
    std::memcpy(wkb, bytes.data(), bytes.size());
    return 0;
  });
}

}  // namespace
}  // namespace kob::shape

using namespace kob::shape;

int32_t TqShapeFromWkbBounded(const uint8_t* wkb, int32_t size, int32_t try_clean, int32_t* length,
                              GX_SHAPE* shape) {
  if (int32_t code = check_target(shape)) return code;
  if (!wkb) return TQ_NULL_POINTER;
  if (size < 0) return TQ_WKB_SIZE;
  return guarded([&] {
    Reader reader(wkb, size);
    uint32_t type = 0;
    PlanePoints points;
    if (int32_t code = read_geometry(reader, &type, &points)) return code;
    // How far the geometry reached, which may be less than `size`: bytes after it are no fault. It
    // is set before the shape is built, and so even when building fails.
    if (length) *length = static_cast<int32_t>(reader.at() - wkb);
    return make(type, points, try_clean != 0, shape);
  });
}

int32_t TqShapeFromWkb(const uint8_t* wkb, int32_t* length, GX_SHAPE* shape) {
  return TqShapeFromWkbBounded(wkb, INT32_MAX, 0, length, shape);
}

int32_t TqShapeToWkb(const GX_SHAPE* shape, int32_t room, int32_t* size, uint8_t* wkb) {
  // write_wkb() would take a null buffer as a question for the size alone and report success.
  if (!wkb) return TQ_NULL_POINTER;
  return write_wkb(shape, false, room, size, wkb);
}
int32_t TqShapeGetWkbSize(const GX_SHAPE* shape, int32_t* size) {
  return write_wkb(shape, false, 0, size, nullptr);
}
// Only form 2 gives big-endian bytes; other values give little-endian. The unnamed parameters have
// no effect.
int32_t TqShapeToWkbEx(const GX_SHAPE* shape, int32_t room, int32_t, int32_t form, int32_t,
                       int32_t* size, uint8_t* wkb) {
  if (!wkb) return TQ_NULL_POINTER;
  return write_wkb(shape, form == 2, room, size, wkb);
}
