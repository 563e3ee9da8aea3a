#include "base/feature/ewkb.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <limits>
#include <new>
#include <utility>

#include "base/feature/format.h"
#include "base/geometry/geometry.h"

namespace kob {

using namespace kob::shape;

namespace {

enum Type : uint32_t {
  kPoint = 1,
  kLine = 2,
  kPolygon = 3,
  kMultiPolygon = 6,
  kCollection = 7,
  kCompoundCurve = 9,
  kCurvePolygon = 10,
  kMultiCurve = 11,
  kMultiSurface = 12
};
constexpr uint32_t kSeveral = 3;  // more than the type of one part

// What may have arcs has lines or polygons, too, and most have nothing else.
uint32_t without_arcs(uint32_t type) {
  return type == kMultiCurve || type == kMultiSurface ? type - 6 : type;
}
constexpr uint32_t kZBit = 0x80000000, kMBit = 0x40000000, kSridBit = 0x20000000;

// Programs without a number for "not there" write one below this, as shape files have it.
constexpr double kNoData = -1e38;

int16_t entity_type_for(uint32_t type) {
  return type == kPoint ? GX_POINT_SHAPE : type == kLine ? GX_LINE : GX_AREA;
}

GX_SYSTEM_ENVELOPE empty_envelope() {
  constexpr int64_t kMost = std::numeric_limits<int64_t>::max();
  return {kMost, kMost, -kMost, -kMost};
}

}  // namespace

uint8_t* FeatureBytes::with_room(size_t size) {
  if (size > room_) {
    bytes_ = nullptr;
    room_ = 0;
    const size_t more = std::min<size_t>(size / 2, 1 << 20);  // for the next one
    bytes_ = std::make_unique_for_overwrite<uint8_t[]>(size + more);
    room_ = size + more;
  }
  return bytes_.get();
}

void FreeFeatureShape::operator()(GX_SHAPE* shape) const {
  TqShapeFree(shape);
}

// --- Reading ------------------------------------------------------------------------------------

struct EwkbReader::Input {
  explicit Input(std::string_view bytes) : at(bytes.data()), end(at + bytes.size()) {}

  size_t left() const { return static_cast<size_t>(end - at); }
  uint32_t number() {
    uint32_t bits;
    std::memcpy(&bits, at, sizeof bits);
    at += sizeof bits;
    return is_swapped ? __builtin_bswap32(bits) : bits;
  }
  double value(const char* place) const {
    uint64_t bits;
    std::memcpy(&bits, place, sizeof bits);
    return std::bit_cast<double>(is_swapped ? __builtin_bswap64(bits) : bits);
  }
  // A count of things that have at least `least` bytes each.
  int32_t count(size_t least, uint32_t* count) {
    if (left() < sizeof *count) return TQ_WKB_SIZE;
    *count = number();
    return *count <= left() / least && *count <= INT32_MAX ? 0 : TQ_WKB_SIZE;
  }
  int32_t begin(uint32_t* type) {
    if (left() < 5) return TQ_WKB_SIZE;
    if (*at != 0 && *at != 1) return TQ_BAD_BYTE_ORDER;
    is_swapped = (*at++ == 1) != (std::endian::native == std::endian::little);
    const uint32_t bits = number();
    *type = bits & ~(kZBit | kMBit | kSridBit);
    has_z = bits & kZBit;
    has_m = bits & kMBit;
    point_size = 8 * (size_t{2} + has_z + has_m);
    if (!(bits & kSridBit)) return 0;
    if (left() < sizeof srid) return TQ_WKB_SIZE;
    srid = number();
    return 0;
  }
  // A geometry within this one.
  int32_t begin_member(uint32_t wanted) {
    const bool had_z = has_z, had_m = has_m, was_swapped = is_swapped;
    uint32_t type = 0;
    if (int32_t code = begin(&type)) return code;
    if (type != wanted || has_z != had_z || has_m != had_m) return TQ_NO_GEOMETRY_TYPE;
    return is_swapped == was_swapped ? 0 : TQ_BAD_BYTE_ORDER;
  }

  const char* at;
  const char* const end;
  bool is_swapped = false, has_z = false, has_m = false;
  size_t point_size = 16;
  uint32_t srid = 0;
};

// What is written of a feature.
struct EwkbReader::Written {
  uint8_t* at;
  feature::Deltas x, y;
  int32_t num_points = 0, num_parts = 0;
  bool has_lost = false;  // a part that is too small for the grid
  GX_SYSTEM_ENVELOPE envelope = empty_envelope();

  void begin_part() {
    if (num_parts++ == 0) return;
    at = x.write(at, TQ_SEPARATOR_X);
    at = y.write(at, TQ_SEPARATOR_Y);
    ++num_points;
  }
};

// A closed line as it was written.
struct EwkbReader::Ring {
  __extension__ typedef unsigned __int128 Wide;  // products take 107 bits; more is never left

  void add(const GX_SYSTEM_POINT& point) {
    if (num_points++ == 0) first = previous = point;
    num_returns += point == first;
    const int64_t x = previous.x - first.x, y = previous.y - first.y;
    area += static_cast<Wide>(x) * static_cast<Wide>(point.y - first.y) -
            static_cast<Wide>(y) * static_cast<Wide>(point.x - first.x);
    previous = point;
  }
  bool is_closed() const { return previous == first; }
  // With an area, and seen as one ring by those who look for its end.
  bool is_plain() const { return area != 0 && num_returns == 2; }
  bool runs_right() const { return area >> 127; }  // is the sum negative?

  int32_t num_points = 0, num_returns = 0;
  GX_SYSTEM_POINT first{}, previous{};
  Wide area = 0;  // twice
};

template <class F>
void EwkbReader::for_each_point(const Input& in, const Run& run, F&& f) const {
  // The last point of a ring is its first, and comes once where it is passed on the way.
  const int64_t step = run.is_backwards ? -1 : 1;
  const int64_t beyond = run.is_backwards ? -1 : run.count;
  const int64_t again = run.is_backwards ? run.count - 2 : 1;
  int64_t index = run.first;
  for (int32_t i = 0; i < run.count; ++i) {
    if (!f(run.points + static_cast<size_t>(index) * in.point_size)) return;
    index += step;
    if (index == beyond) index = again;
  }
}

// The library knows how to tell what is wrong with a value.
int32_t EwkbReader::refuse(const Input& in, const char* point) const {
  const GX_POINT place{in.value(point), in.value(point + 8)};
  const double z = in.has_z ? in.value(point + 16) : 0;
  GX_SYSTEM_POINT system;
  int64_t system_z;
  if (int32_t code = TqsSimplePointsToSystem(coordref_, 1, &place, in.has_z ? &z : nullptr, nullptr,
                                             &system, &system_z, nullptr)) {
    return code;
  }
  const double m = in.value(point + in.point_size - 8);
  int64_t system_m;
  const int32_t code =
      TqsSimplePointsToSystem(coordref_, 1, &place, nullptr, &m, &system, nullptr, &system_m);
  return code ? code : static_cast<int32_t>(TQ_OUT_OF_RANGE);
}

// The points of a run as units of the grid, in the order in which they are written.
int32_t EwkbReader::find_points(const Input& in, const Run& run) {
  const Axis x = x_axis(*coordref_), y = y_axis(*coordref_);
  const double limit = system_limit(*coordref_);
  points_.resize(static_cast<size_t>(run.count));
  GX_SYSTEM_POINT* next = points_.data();
  const char* refused = nullptr;
  for_each_point(in, run, [&](const char* at) {
    if (!to_system(x, in.value(at), limit, &next->x) ||
        !to_system(y, in.value(at + 8), limit, &next->y)) {
      refused = at;
      return false;
    }
    ++next;
    return true;
  });
  return refused ? refuse(in, refused) : 0;
}

void EwkbReader::write_points(const Input& in, const Run& run, Written* to) {
  Written w = *to;
  if (run.begins_part) w.begin_part();
  for (const GX_SYSTEM_POINT& p : points_) {
    w.envelope = {std::min(w.envelope.minx, p.x), std::min(w.envelope.miny, p.y),
                  std::max(w.envelope.maxx, p.x), std::max(w.envelope.maxy, p.y)};
  }
  for (const GX_SYSTEM_POINT& p : points_) {
    w.at = w.x.write(w.at, p.x);
    w.at = w.y.write(w.at, p.y);
  }
  w.num_points += run.count;
  if (in.has_z || in.has_m) runs_.push_back(run);
  *to = w;
}

// Nothing marks where a ring ends but that it is at its first point again. One that passes that on
// the way, or stays there at its end, begins at another point, where it is only once. False for a
// ring of which two places are left: on this grid it is none.
bool EwkbReader::settle(Run* run) {
  const auto less = [](const GX_SYSTEM_POINT& a, const GX_SYSTEM_POINT& b) {
    return a.x != b.x ? a.x < b.x : a.y < b.y;
  };
  const int32_t end = ring_end(points_.data(), 0, run->count);
  if (end == 0) return false;
  if (end == run->count && points_[static_cast<size_t>(end) - 2] != points_[0]) return true;
  sorted_.assign(points_.begin() + 1, points_.end());
  std::ranges::sort(sorted_, less);
  for (size_t i = 0; i < sorted_.size(); ++i) {
    const bool is_alone = (i == 0 || less(sorted_[i - 1], sorted_[i])) &&
                          (i + 1 == sorted_.size() || less(sorted_[i], sorted_[i + 1]));
    if (!is_alone) continue;
    const auto found = std::ranges::find_if(
        points_, [&](const GX_SYSTEM_POINT& point) { return point == sorted_[i]; });
    const auto place = static_cast<int32_t>(found - points_.begin());
    run->first = run->is_backwards ? run->count - 1 - place : place;
    break;
  }
  return true;
}

// Shells run counter-clockwise and holes clockwise, which PostGIS demands of nobody.
int32_t EwkbReader::take_ring(const Input& in, Run run, Written* to) {
  if (int32_t code = find_points(in, run)) return code;
  Ring ring;
  for (const GX_SYSTEM_POINT& point : points_) ring.add(point);
  if (!ring.is_closed()) return TQ_NOT_CLOSED;
  if (ring.area != 0 && ring.runs_right() == run.begins_part) {
    run.is_backwards = true;
    run.first = run.count - 1;
    std::ranges::reverse(points_);
  }
  if (!ring.is_plain()) {
    if (!settle(&run)) return 0;
    if (int32_t code = find_points(in, run)) return code;
  }
  write_points(in, run, to);
  return 0;
}

// One point, line or polygon. An empty one is left out, and so is a polygon without a shell.
int32_t EwkbReader::take_member(Input& in, uint32_t type, Written* to) {
  uint32_t num_rings = 1;
  const bool has_curved_rings = type == kCurvePolygon;  // which may be lines all the same
  if (has_curved_rings) type = kPolygon;
  if (type == kPolygon)
    if (int32_t code = in.count(4, &num_rings)) return code;
  const int32_t before = to->num_points;
  for (uint32_t i = 0; i < num_rings; ++i) {
    uint32_t count = 1;
    if (int32_t code = has_curved_rings ? in.begin_member(kLine) : 0) return code;
    if (type == kPoint && in.left() < in.point_size) return TQ_WKB_SIZE;
    if (type != kPoint)
      if (int32_t code = in.count(in.point_size, &count)) return code;
    const Run run{in.at, static_cast<int32_t>(count), i == 0};
    in.at += count * in.point_size;
    const bool is_empty = count == 0 || (type == kPoint && std::isnan(in.value(run.points)) &&
                                         std::isnan(in.value(run.points + 8)));
    if (is_empty || (i > 0 && to->num_points == before)) continue;
    if (int32_t code = type == kPolygon ? take_ring(in, run, to) : find_points(in, run)) {
      return code;
    }
    if (type != kPolygon) write_points(in, run, to);
    to->has_lost |= to->num_points == before;
  }
  return 0;
}

// The heights or the measures, which lie so far behind each point.
int32_t EwkbReader::take_values(const Input& in, size_t offset, bool are_measures,
                                Written* to) const {
  const Axis axis = are_measures ? m_axis(*coordref_) : z_axis(*coordref_);
  const double limit = system_limit(*coordref_);
  feature::Deltas deltas;
  uint8_t* at = to->at;
  const char* refused = nullptr;
  for (size_t i = 0; i < runs_.size(); ++i) {
    if (i > 0 && runs_[i].begins_part) at = deltas.write(at, are_measures ? TQ_NO_MEASURE : 0);
    for_each_point(in, runs_[i], [&](const char* point) {
      const double value = in.value(point + offset);
      const bool is_there = value > kNoData;
      int64_t system = TQ_NO_MEASURE;
      // Here each point of a shape with heights has one.
      if ((is_there || !are_measures) && !to_system(axis, is_there ? value : 0, limit, &system)) {
        refused = point;
        return false;
      }
      at = deltas.write(at, system);
      return true;
    });
    if (refused) return refuse(in, refused);
  }
  to->at = at;
  return 0;
}

// Does any point have one so far behind it?
bool EwkbReader::has_values(const Input& in, size_t offset) const {
  bool has_any = false;
  for (size_t i = 0; i < runs_.size() && !has_any; ++i)
    for_each_point(in, runs_[i], [&](const char* point) {
      has_any = in.value(point + offset) > kNoData;
      return !has_any;
    });
  return has_any;
}

// Does it neither cross nor touch itself? Layers may take both kinds of lines, and nothing in the
// bytes tells them apart.
bool EwkbReader::is_simple(const StoredFeature& line) {
  if (!line_) {
    GX_SHAPE* made = nullptr;
    if (TqShapeCreate(coordref_, &made)) throw std::bad_alloc();
    line_.reset(made);
  }
  line_->compressed = const_cast<uint8_t*>(line.start);  // lent
  line_->compressed_size = line.size;
  line_->num_points = static_cast<int32_t>(line.header.num_points);
  line_->entity_type =
      static_cast<int16_t>(GX_SIMPLE_LINE | (line.header.entity_type & GX_MULTIPART));
  const bool is_simple =
      uncompress_feature(1, line_.get(), {}, 0) == GXE_SUCCESS && TqsShapeVerify(line_.get()) == 0;
  line_->compressed = nullptr;
  line_->compressed_size = 0;
  if (!is_simple) TqsForgetReason();
  return is_simple;
}

// The points of the geometry, or of the several in it. A polygon of arcs is one of lines from here
// on.
int32_t EwkbReader::take_members(Input& in, uint32_t* type, Written* to) {
  if ((*type >= kPoint && *type <= kPolygon) || *type == kCurvePolygon) {
    const int32_t code = take_member(in, *type, to);
    if (*type == kCurvePolygon) *type = kPolygon;
    return code;
  }
  uint32_t num_members = 0;
  if (int32_t code = in.count(5, &num_members)) return code;
  if (*type > kMultiPolygon && num_members > 0) return TQ_NO_GEOMETRY_TYPE;
  for (uint32_t i = 0; i < num_members; ++i) {
    if (int32_t code = in.begin_member(*type - kSeveral)) return code;
    if (int32_t code = take_member(in, *type - kSeveral, to)) return code;
  }
  return 0;
}

void EwkbReader::set_entity_type(uint32_t type, bool has_parts, StoredFeature* feature) {
  int16_t& entity_type = feature->header.entity_type;
  entity_type = entity_type_for(type > kPolygon ? type - kSeveral : type);
  if (has_parts) entity_type |= GX_MULTIPART;
  const bool is_line = entity_type & GX_LINE, may_be_simple = eflags_ & GX_SIMPLE_LINE_TYPE_MASK;
  if (is_line && may_be_simple && (!(eflags_ & GX_LINE_TYPE_MASK) || is_simple(*feature)))
    entity_type = static_cast<int16_t>((entity_type & GX_MULTIPART) | GX_SIMPLE_LINE);
}

int32_t EwkbReader::take(Input& in, StoredFeature* feature) {
  uint32_t type = 0;
  if (int32_t code = in.begin(&type)) return code;
  type = without_arcs(type);
  // What takes the least room in the bytes is a point with the geometry around it. Here it has a
  // separator in front, and no number takes more than 8 bytes.
  uint8_t* const start = bytes_.with_room(2 * in.left() + 64);
  std::memset(start, 0, feature::kHeaderSize);
  Written to{start + feature::kHeaderSize, {}, {}};
  runs_.clear();
  if (int32_t code = take_members(in, &type, &to)) return code;
  if (in.left() > 0) return TQ_WKB_SIZE;
  if (to.num_points == 0 && to.has_lost) return TQ_SHELL_WITHOUT_AREA;
  // A column may demand heights and measures of shapes that have none.
  const bool has_z = in.has_z && has_values(in, 16),
             has_m = in.has_m && has_values(in, in.point_size - 8);
  if (has_z)
    if (int32_t code = take_values(in, 16, false, &to)) return code;
  if (has_m)
    if (int32_t code = take_values(in, in.point_size - 8, true, &to)) return code;

  const int64_t size = to.at - start;
  if (size > INT32_MAX) return TQ_TOO_MANY_POINTS;
  const bool has_points = to.num_points > 0;
  feature::Header header;
  header.payload = size - feature::kHeaderSize;
  header.contents = has_points ? (has_z ? feature::kHasZ : 0) | (has_m ? feature::kHasM : 0) : 0;
  feature::write_header(start, header);
  feature->start = start;
  feature->size = feature->left = static_cast<int32_t>(size);
  feature->envelope = has_points ? to.envelope : GX_SYSTEM_ENVELOPE{};
  feature->header = {};  // of GX_NIL
  feature->header.srid = in.srid;
  feature->header.geometry_type = (has_z ? 2 : 0) + (has_m ? 1 : 0);
  feature->header.num_points = static_cast<uint32_t>(to.num_points);
  if (has_points) set_entity_type(type, to.num_parts > 1, feature);
  return 0;
}

int32_t EwkbReader::read(std::string_view ewkb, StoredFeature* feature) {
  Input in(ewkb);
  return GXS_map_shape_error_to_kob(guarded([&] { return take(in, feature); }));
}

// --- Writing ------------------------------------------------------------------------------------

class EwkbWriter::Output {
 public:
  Output(uint8_t* start, const GX_SHAPE& shape, const GX_COORDREF& coordref, uint32_t dimensions)
      : shape_(shape),
        x_(x_axis(coordref)),
        y_(y_axis(coordref)),
        z_(z_axis(coordref)),
        m_(m_axis(coordref)),
        has_z_(shape.z || (dimensions & GX_3D_MASK)),
        has_m_(shape.m || (dimensions & GX_MEASURE_MASK)),
        at_(start) {}

  void begin(uint32_t type, int32_t srid = 0) {
    *at_++ = std::endian::native == std::endian::little;
    number(type | (has_z_ ? kZBit : 0) | (has_m_ ? kMBit : 0) | (srid ? kSridBit : 0));
    if (srid) number(static_cast<uint32_t>(srid));
  }
  void number(uint32_t value) { put(&value, sizeof value); }
  void value(double value) { put(&value, sizeof value); }
  // A number that is known later.
  uint8_t* leave_number() { return std::exchange(at_, at_ + sizeof(uint32_t)); }
  static void fill(uint8_t* place, uint32_t value) { std::memcpy(place, &value, sizeof value); }

  void points(Range range) {
    for (int32_t i = range.first; i < range.end(); ++i) {
      value(x_.to_plane(shape_.points[i].x));
      value(y_.to_plane(shape_.points[i].y));
      if (has_z_) value(shape_.z ? z_.to_plane(shape_.z[i]) : 0);
      if (!has_m_) continue;
      const bool is_there = shape_.m && shape_.m[i] != TQ_NO_MEASURE;
      value(is_there ? m_.to_plane(shape_.m[i]) : kNotThere);
    }
  }
  // False when one isn't closed: what is behind it can't be told from it.
  bool rings(Range polygon, bool are_lines) {
    uint8_t* const num_rings = leave_number();
    uint32_t count = 0;
    int32_t covered = 0;
    for_each_ring(shape_, polygon, [&](Range ring) {
      ++count;
      covered += ring.count;
      if (are_lines) begin(kLine);
      number(static_cast<uint32_t>(ring.count));
      points(ring);
    });
    fill(num_rings, count);
    return covered == polygon.count;
  }
  void empty_point() {
    for (int i = 0; i < 2 + has_z_ + has_m_; ++i) value(kNotThere);
  }
  const uint8_t* at() const { return at_; }

 private:
  static constexpr double kNotThere = std::numeric_limits<double>::quiet_NaN();

  void put(const void* bytes, size_t size) {
    std::memcpy(at_, bytes, size);
    at_ += size;
  }

  const GX_SHAPE& shape_;
  const Axis x_, y_, z_, m_;
  const bool has_z_, has_m_;
  uint8_t* at_;
};

int32_t EwkbWriter::uncompress(const GX_SHAPE& source) {
  if (!shape_) {
    GX_SHAPE* made = nullptr;
    if (int32_t code = TqShapeCreate(coordref_, &made)) return GXS_map_shape_error_to_kob(code);
    shape_.reset(made);
  }
  feature::Header header;
  if (!feature::read_header(source, &header)) return GXE_INVALID_SHAPE;
  GX_SHAPE& shape = *shape_;
  // Heights and measures of the shape before are no part of this one.
  if (!(header.contents & feature::kHasZ)) std::free(std::exchange(shape.z, nullptr));
  if (!(header.contents & feature::kHasM)) std::free(std::exchange(shape.m, nullptr));
  shape.compressed = source.compressed;  // lent
  shape.compressed_size = source.compressed_size;
  shape.num_points = source.num_points;
  shape.entity_type = source.entity_type;
  const int32_t status = uncompress_feature(1, &shape, {}, 0);
  shape.compressed = nullptr;
  shape.compressed_size = 0;
  if (status || !header.is_parametric()) return status;
  return GXS_map_shape_error_to_kob(TqsShapeGenerateParametricPts(&shape));
}

int32_t EwkbWriter::put(Output& out) const {
  const GX_SHAPE& shape = *shape_;
  const int16_t base = base_type(shape);
  const uint32_t own = base == GX_POINT_SHAPE ? kPoint : base == GX_AREA ? kPolygon : kLine;
  const bool is_nil = shape.num_points == 0, is_multipart = shape.entity_type & GX_MULTIPART;
  uint32_t type = column_.type;
  const bool is_compound = type == kCompoundCurve, has_curved_rings = type == kCurvePolygon,
             is_several = is_multipart || column_.has_parts;
  if (!type) type = is_nil ? kCollection : is_several ? own + kSeveral : own;
  out.begin(type, column_.srid);
  if (is_nil) {
    if (type == kPoint)
      out.empty_point();
    else
      out.number(0);
    return GXE_SUCCESS;
  }
  const bool takes_several = type > kPolygon && !is_compound && !has_curved_rings,
             has_members = takes_several || is_compound;
  const uint32_t taken = is_compound        ? kLine
                         : has_curved_rings ? kPolygon
                         : takes_several    ? without_arcs(type) - kSeveral
                                            : type;
  if (taken != own || (is_multipart && !takes_several)) return GXE_INVALID_GEOMETRY_TYPE;

  uint8_t* const num_parts = has_members ? out.leave_number() : nullptr;
  uint32_t parts = 0;
  bool is_whole = true;
  for_each_part(shape, [&](Range part) {
    ++parts;
    if (has_members) out.begin(own);
    if (own == kLine) out.number(static_cast<uint32_t>(part.count));
    if (own == kPolygon)
      is_whole &= out.rings(part, has_curved_rings);
    else
      out.points(part);
  });
  if (num_parts) Output::fill(num_parts, parts);
  return is_whole ? GXE_SUCCESS : GXE_POLYGON_NOT_CLOSED;
}

int32_t EwkbWriter::write(const GX_SHAPE& feature, std::string_view* ewkb) try {
  if (int32_t status = uncompress(feature)) return status;
  // For each point its numbers, and 4 bytes more for the rings. Where a part begins there was a
  // separator.
  constexpr size_t kForPoint = 4 * sizeof(double) + 4, kForHeads = 64;
  const size_t room = static_cast<size_t>(shape_->num_points) * kForPoint + kForHeads;
  uint8_t* const start = bytes_.with_room(room);
  Output out(start, *shape_, *coordref_, column_.dimensions);
  if (int32_t status = put(out)) return status;
  *ewkb = {reinterpret_cast<const char*>(start), static_cast<size_t>(out.at() - start)};
  return GXE_SUCCESS;
} catch (const std::bad_alloc&) {
  return GXE_OUT_OF_MEMORY;
}

}  // namespace kob
