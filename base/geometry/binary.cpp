// The library's own binary form, which tells its length and keeps curves as curves. Plane
// coordinates, so that it fits into any reference. All numbers are little-endian.
//
//   offset  size  field
//   0       4     "KSB1"
//   4       4     length of the whole
//   8       2     entity type, without GX_MULTIPART; 0 for a nil shape, which ends after the head
//   10      1     1 with z, 2 with measures
//   11      1     type of the curve, 0 for none
//   12      4     number of parts
//   16      4     number of points, without separators
//   20            the index of each part's first point, 4 bytes each
//                 x and y of each point, then the z values, then the measures, 8 bytes each; a
//                 measure that is not there is no number
//
//   a curve has, after the head: centre x, y, z, m; circle: radius, 0, 0, 0; ellipse: major axis,
//   minor axis, angle, 0; wedge: start angle, end angle, outer radius, inner radius
#include <bit>
#include <cstring>

#include "base/geometry/geometry.h"

namespace kob::shape {
namespace {

static_assert(std::endian::native == std::endian::little, "numbers are copied as they are");

enum : uint8_t { kHasZ = 1, kHasM = 2 };

struct Head {
  char mark[4] = {'K', 'S', 'B', '1'};
  uint32_t length = sizeof(Head);
  uint16_t entity_type = GX_NIL;
  uint8_t contents = 0;
  uint8_t curve = GX_PARAMETRIC_NONE;
  uint32_t num_parts = 0;
  uint32_t num_points = 0;
};
static_assert(sizeof(Head) == 20);

struct Curve {
  GX_KOBPOINT center;
  double values[4];
};

// --- Writing ---

int32_t get_curve(const GX_SHAPE& shape, Curve* curve, Head* head) {
  int32_t count = 0, has_z = 0, has_m = 0, type = 0, code = 0;
  double* v = curve->values;
  TqShapeGetParametricType(&shape, &type);
  if (type == GX_PARAMETRIC_CIRCLE) {
    code = TqShapeGetCircle(&shape, &curve->center, &v[0], &count, &has_z, &has_m);
  } else if (type == GX_PARAMETRIC_ELLIPSE) {
    code = TqShapeGetEllipse(&shape, &curve->center, &v[2], &v[0], &v[1], &count, &has_z, &has_m);
  } else {
    code =
        TqShapeGetWedge(&shape, &curve->center, &v[0], &v[1], &v[2], &v[3], &count, &has_z, &has_m);
  }
  head->curve = static_cast<uint8_t>(type);
  head->contents = static_cast<uint8_t>((has_z ? kHasZ : 0) | (has_m ? kHasM : 0));
  head->num_points = static_cast<uint32_t>(count);
  return code;
}

class Writer {
 public:
  void add(const void* data, size_t size) {
    const auto* start = static_cast<const uint8_t*>(data);
    bytes_.insert(bytes_.end(), start, start + size);
  }
  template <class T>
  void add(const std::vector<T>& values) {
    add(values.data(), values.size() * sizeof(T));
  }
  std::vector<uint8_t> finish() {
    const auto length = static_cast<uint32_t>(bytes_.size());
    std::memcpy(bytes_.data() + offsetof(Head, length), &length, sizeof length);
    return std::move(bytes_);
  }
  size_t size() const { return bytes_.size(); }

 private:
  std::vector<uint8_t> bytes_;
};

int32_t write(const GX_SHAPE& shape, std::vector<uint8_t>* bytes) {
  Writer writer;
  Head head;
  if (TqShapeIsNil(&shape)) {
    writer.add(&head, sizeof head);
    *bytes = writer.finish();
    return 0;
  }
  head.entity_type = static_cast<uint16_t>(base_type(shape));
  if (is_parametric(shape)) {
    Curve curve{};
    if (int32_t code = get_curve(shape, &curve, &head)) return code;
    writer.add(&head, sizeof head);
    writer.add(&curve, sizeof curve);
    *bytes = writer.finish();
    return 0;
  }
  if (!shape.points) return TQ_INVALID_SHAPE;
  int32_t count = 0, parts = 0;
  if (int32_t code = TqShapeGetNumPoints(&shape, 0, 0, &count)) return code;
  if (int32_t code = TqShapeGetNumParts(&shape, &parts, nullptr)) return code;
  PlanePoints points;
  points.xy.resize(count);
  points.parts.resize(parts);
  if (shape.z) points.z.resize(count);
  if (shape.m) points.m.resize(count);
  if (int32_t code = TqShapeGetAllPoints(&shape, 0, points.parts.data(), nullptr, points.xy.data(),
                                         points.z.data(), points.m.data())) {
    return code;
  }
  head.contents = static_cast<uint8_t>((shape.z ? kHasZ : 0) | (shape.m ? kHasM : 0));
  head.num_parts = static_cast<uint32_t>(parts);
  head.num_points = static_cast<uint32_t>(count);
  writer.add(&head, sizeof head);
  writer.add(points.parts);
  writer.add(points.xy);
  writer.add(points.z);
  writer.add(points.m);
  if (writer.size() > INT32_MAX) return TQ_TOO_MANY_POINTS;
  *bytes = writer.finish();
  return 0;
}

int32_t to_binary(const GX_SHAPE* shape, int32_t room, int32_t* size, uint8_t* binary) {
  if (int32_t code = check_source(shape)) return code;
  if (!size) return TQ_NULL_POINTER;
  return guarded([&]() {
    std::vector<uint8_t> bytes;
    if (int32_t code = write(*shape, &bytes)) return code;
    *size = static_cast<int32_t>(bytes.size());
    if (!binary) return 0;
    if (room < *size) return TQ_BUFFER_TOO_SMALL;
    std::memcpy(binary, bytes.data(), bytes.size());
    return 0;
  });
}

// --- Reading ---

int32_t make_curve(const Head& head, const Curve& curve, GX_SHAPE* shape) {
  const double* v = curve.values;
  const auto count = static_cast<int32_t>(head.num_points);
  const int32_t has_z = head.contents & kHasZ, has_m = head.contents & kHasM;
  switch (head.curve) {
    case GX_PARAMETRIC_CIRCLE:
      return TqShapeGenerateCircleZM(&curve.center, v[0], count, has_z, has_m, shape);
    case GX_PARAMETRIC_ELLIPSE:
      return TqShapeGenerateEllipseZM(&curve.center, v[0], v[1], v[2], count, has_z, has_m, shape);
    case GX_PARAMETRIC_WEDGE:
      return TqShapeGenerateWedgeZM(&curve.center, v[0], v[1], v[2], v[3], count, has_z, has_m,
                                    shape);
    default:
      return TQ_INVALID_SHAPE;
  }
}

template <class T>
void take(const uint8_t** at, size_t count, std::vector<T>* values) {
  values->resize(count);
  if (count == 0) return;
  std::memcpy(values->data(), *at, count * sizeof(T));
  *at += count * sizeof(T);
}

int32_t read(const uint8_t* binary, bool try_clean, int32_t* length, GX_SHAPE* shape) {
  Head head;
  std::memcpy(&head, binary, sizeof head);
  if (std::memcmp(head.mark, Head().mark, sizeof head.mark) != 0) return TQ_INVALID_SHAPE;
  const bool z = head.contents & kHasZ, m = head.contents & kHasM;
  const bool nil = head.entity_type == GX_NIL;
  // What the head says must be what the length says: nothing is read beyond it.
  const uint64_t body =
      nil          ? 0
      : head.curve ? sizeof(Curve)
                   : uint64_t{4} * head.num_parts + uint64_t{8} * (2 + z + m) * head.num_points;
  if (head.length != sizeof head + body || head.length > INT32_MAX) return TQ_INVALID_SHAPE;
  if (length) *length = static_cast<int32_t>(head.length);
  if (nil) return TqShapeMakeNil(shape);
  const uint8_t* at = binary + sizeof head;
  if (head.curve) {
    Curve curve;
    std::memcpy(&curve, at, sizeof curve);
    return make_curve(head, curve, shape);
  }
  if (head.num_points == 0) return TQ_INVALID_SHAPE;
  if (head.entity_type > GX_AREA || !std::has_single_bit(head.entity_type)) {
    return TQ_BAD_ENTITY_TYPE;
  }
  PlanePoints points;
  take(&at, head.num_parts, &points.parts);
  take(&at, head.num_points, &points.xy);
  take(&at, z ? head.num_points : 0, &points.z);
  take(&at, m ? head.num_points : 0, &points.m);
  const int32_t code = build(head.entity_type, points, shape);
  return code && try_clean ? build_repaired(head.entity_type, points, code, shape) : code;
}

}  // namespace
}  // namespace kob::shape

using namespace kob::shape;

int32_t TqShapeToBinary(const GX_SHAPE* shape, int32_t room, int32_t* size, uint8_t* binary) {
  return binary ? to_binary(shape, room, size, binary) : TQ_NULL_POINTER;
}
int32_t TqShapeGetBinarySize(const GX_SHAPE* shape, int32_t* size) {
  return to_binary(shape, 0, size, nullptr);
}

int32_t TqShapeFromBinaryEx(const uint8_t* binary, int32_t* length, GX_SHAPE* shape, int32_t,
                            int32_t, int32_t try_clean) {
  if (int32_t code = check_target(shape)) return code;
  if (!binary) return TQ_NULL_POINTER;
  return guarded([&] { return read(binary, try_clean != 0, length, shape); });
}
