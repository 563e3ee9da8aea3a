// Printers of shapes, whole and compressed.
#include <cmath>
#include <cstring>
#include <new>
#include <vector>

#include "base/feature/feature.h"
#include "base/geometry/tq.h"
#include "client/trace/feature_points.h"
#include "client/trace/printer.h"
#include "client/trace/record_printers.h"
#include "client/trace/text_display.h"
#include "client/trace/value_texts.h"

namespace kob::trace {
namespace {

template <class T>
bool make_room(std::vector<T>* values, int32_t count, FILE* file, const char* failure) {
  try {
    values->resize(count);
    return true;
  } catch (const std::exception&) {
    put(file, failure);
    return false;
  }
}

}  // namespace

PointsShown print_points(FILE* file, const GX_SHAPE& shape, int32_t num_points, bool has_z,
                         bool has_m, int32_t* failure) {
  const std::string rule(48 + 15 * (has_z + has_m + 1), '-');
  const char* head = "Point          X                Y               ";
  print(file, "%s\n%s%s%s2D Distance \n%s\n", rule.c_str(), head, has_z ? "Z              " : "",
        has_m ? "M              " : "", rule.c_str());

  std::vector<GX_POINT> points;
  std::vector<double> z, m;
  if (!make_room(&points, num_points, file, "Error: Fail to allocate points array\n") ||
      (has_z &&
       !make_room(&z, num_points, file, "Error: Fail to allocate Z coordinates array\n")) ||
      (has_m && !make_room(&m, num_points, file, "Error: Fail to allocate measure values array\n")))
    return PointsShown::kNoMemory;
  *failure = TqShapeGetAllPoints(&shape, TQ_DEFAULT_ROTATION, nullptr, nullptr, points.data(),
                                 has_z ? z.data() : nullptr, has_m ? m.data() : nullptr);
  if (*failure) return PointsShown::kFailed;

  for (int32_t i = 0; i < num_points; ++i) {
    print(file, "%5u  %15.5f  %15.5f", i + 1, points[i].x, points[i].y);
    if (has_z) print(file, "  %15.5f", z[i]);
    if (has_m) print(file, "  %15.5f", m[i]);
    if (i > 0) {
      const double dx = points[i].x - points[i - 1].x, dy = points[i].y - points[i - 1].y;
      print(file, "  %15.3f", std::sqrt(dx * dx + dy * dy));
    }
    put(file, "\n");
  }
  put(file, "\n");
  return PointsShown::kYes;
}

namespace {

// What went wrong, or null.
const char* feature(const Printer& p, const GX_SHAPE& r, bool check) {
  int32_t parts = 0, subparts = 0, points = 0, type = 0;
  if (int32_t code = TqShapeGetNumParts(&r, &parts, &subparts)) {
    print(p.file(), "Error (%d): Cannot get the number of parts for the feature\n",
          GXS_map_shape_error_to_kob(code));
    return nullptr;
  }
  if (TqShapeGetNumPoints(&r, 0, 0, &points)) {
    return "Cannot get the number of points for the feature\n";
  }
  GX_ENVELOPE extent{};
  if (TqShapeGetType(&r, &type) || (!TqShapeIsNil(&r) && TqShapeGetExtent(&r, 0, &extent)))
    return "Cannot get the feature type\n";
  p("Feature Number:        ", r.feature_id);
  p("Feature Entity Type:   ", GXS_decode_entity(type));
  if (type == GX_NIL && points == 0) return "\n";
  p("Number of Points:      ", points);
  p("Feature Envelope:\n");
  p.nested().envelope(extent, check);

  const bool has_z = TqShapeIs3D(&r), has_m = TqShapeIsMeasured(&r);
  double min = 0, max = 0, length = 0, area = 0;
  if (has_z) {
    if (TqShapeGetZRange(&r, 0, &min, &max)) return "Cannot get the Z coordinate value\n";
    p.range("Z", min, max);
  }
  if (has_m) {
    if (TqShapeGetMRange(&r, 0, &min, &max)) return "Cannot get the measure value\n";
    p.range("M", min, max);
  }
  if (TqShapeGetLength(&r, 0, &length)) return "Cannot get the length or perimeter\n";
  if (type == GX_AREA) {
    if (TqShapeGetArea(&r, 0, &area)) return "Cannot get the area of the feature\n";
    p("Polygon Perimeter:     ", Real{length, 5, 15});
    p("Polygon Area:          ", Real{area, 5, 15});
  } else if (type == GX_LINE || type == GX_SIMPLE_LINE) {
    p("Line Length:           ", Real{length, 5, 15});
  }
  if (p.file()) std::fflush(p.file());
  int32_t failure = 0;
  if (points > 0 &&
      print_points(p.file(), r, points, has_z, has_m, &failure) == PointsShown::kFailed)
    return "Fail to get points\n";
  return nullptr;
}

void compressed_feature(const Printer& p, const GX_SHAPE& r) {
  p("Feature ID:     ", r.feature_id);
  p("NumOfPts:       ", r.num_points);
  p("Entity:         ", GXS_decode_entity(r.entity_type));
  const int32_t size = GXS_get_compressed_buffer_size(&r);
  if (size < 0) return p("Buffer:         *invalid*\n");
  p("Buffer:\n");
  constexpr uint32_t kShown = 25;
  GX_list_hex_buffer(p.file(), r.compressed, size, kShown, p.nested().indent());
  if (r.anno) p("Anno Text:      ", quoted(r.anno->text));
}

}  // namespace
}  // namespace kob::trace

using namespace kob::trace;

void GX_list_feature(FILE* file, GX_SHAPE* shape, int32_t check, const char* indent) {
  if (!shape || TqsShapeSetActive(shape)) return;
  print_record(file, indent, shape,
               [&](const Printer& p, const GX_SHAPE& r) { put(file, feature(p, r, check != 0)); });
}

void GXS_list_compressed_feature(FILE* file, const GX_SHAPE* shape, const char* indent) {
  const char* comma = indent ? std::strchr(indent, ',') : nullptr;
  if (!comma) return print_record(file, indent, shape, compressed_feature);
  constexpr ptrdiff_t kLongestIndent = 31;
  char given[kLongestIndent + 1] = "";
  std::memcpy(given, indent, std::min(comma - indent, kLongestIndent));
  print_record(file, given, shape, [&](const Printer& p, const GX_SHAPE& r) {
    if (comma[1]) p("GXS_list_compressed_feature(): ", comma + 1);
    compressed_feature(p, r);
  });
}
