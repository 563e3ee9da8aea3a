// GeoJSON geometries, with z but without measures, which the format does not know.
#include <cstdlib>
#include <cstring>
#include <string>

#include "base/geometry/ascii.h"
#include "base/geometry/geometry.h"

namespace kob::shape {
namespace {

constexpr int32_t kBigQueryGeography = 16;  // takes no z

// Builds the text front to back in one string, whose last character also tells whether a comma is
// due. An object serves for one call of write(), which moves the string out.
class Writer {
 public:
  // Heights are written only if the shape has them, as point() reads z without asking again.
  Writer(const GX_SHAPE& shape, bool with_z) : shape_(shape), with_z_(with_z && shape.z) {}

  std::string write() {
    if (TqShapeIsNil(&shape_)) return R"({"type":"GeometryCollection","geometries":[]})";
    const bool multi = shape_.entity_type & GX_MULTIPART;
    text_ = multi ? R"({"type":"Multi)" : R"({"type":")";
    text_ += TqShapeIsPoint(&shape_)     ? "Point"
             : TqShapeIsPolygon(&shape_) ? "Polygon"
                                         : "LineString";
    text_ += R"(","coordinates":)";
    if (multi) text_ += '[';
    for_each_part(shape_, [&](Range part) {
      comma();
      if (TqShapeIsPoint(&shape_)) return point(part.first);
      if (!TqShapeIsPolygon(&shape_)) return line(part);
      text_ += '[';
      for_each_ring(shape_, part, [&](Range ring) {
        comma();
        line(ring);
      });
      text_ += ']';
    });
    if (multi) text_ += ']';
    text_ += '}';
    return std::move(text_);
  }

 private:
  // Between the members of an array.
  void comma() {
    // Each member is an array and ends in ']'. After '[' or ':' the first member follows, and
    // needs no comma: two rings give [[...],[...]].
    if (text_.back() == ']') text_ += ',';
  }
  void line(Range range) {
    text_ += '[';
    for (int32_t i = range.first; i < range.end(); ++i) {
      if (i > range.first) text_ += ',';
      point(i);
    }
    text_ += ']';
  }
  void point(int32_t i) {
    const GX_COORDREF& c = *shape_.coordref;
    text_ += '[';
    number(x_axis(c).to_plane(shape_.points[i].x));
    text_ += ',';
    number(y_axis(c).to_plane(shape_.points[i].y));
    if (with_z_) text_ += ',', number(z_axis(c).to_plane(shape_.z[i]));
    text_ += ']';
  }
  void number(double value) { ascii::append(value, &text_); }

  const GX_SHAPE& shape_;
  const bool with_z_;
  std::string text_;
};

}  // namespace
}  // namespace kob::shape

using namespace kob::shape;

int32_t TqShapeToGeoJSON(const GX_SHAPE* shape, int32_t spatial_type, char** text) {
  if (int32_t code = check_source(shape)) return code;
  if (!text) return TQ_NULL_POINTER;
  *text = nullptr;
  // The writer reads the points directly, so a shape that has some but no array of them is turned
  // away here.
  if (!TqShapeIsNil(shape) && !shape->points) return TQ_INVALID_SHAPE;
  return guarded([&]() {
    *text = strdup(Writer(*shape, spatial_type != kBigQueryGeography).write().c_str());
    return *text ? 0 : TQ_OUT_OF_MEMORY;
  });
}

void TqJSONStringFree(char* text) {
  std::free(text);
}
