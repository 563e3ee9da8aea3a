// From geometries of GEOS back to shapes.
#ifndef KOB_BASE_GEOMETRY_RESULT_H_
#define KOB_BASE_GEOMETRY_RESULT_H_

#include <optional>

#include "base/geometry/geos.h"

namespace kob::shape {

// The lines of a shape, each as a part: of an area its rings.
Points lines_of(const GX_SHAPE& source);

// What a geometry holds of one dimension, each member as a part. Areas have their rings turned.
Points take(const GEOSGeometry* geometry, int dimension, GX_SYSTEM_POINT offset);

// Areas that keep the rules, on whole units, from some that may cross themselves or each other.
// Null when GEOS fails.
geos::Geometry valid_areas(const GEOSGeometry* areas);

// Cuts lines that end where they begin in two: all, or those that others meet there.
Points open_rings(const Points& lines, bool all);

// Lines split where they cross, on whole units. Null when GEOS fails.
geos::Geometry noded(const GEOSGeometry* lines);
// The lines of a shape, split where they cross and joined again where only two of them meet when
// `join` says so. Nothing when GEOS fails.
std::optional<Points> simple_lines(const GX_SHAPE& source, bool join);

struct FreeMade {
  void operator()(GX_SHAPE* shape) const { TqShapeFree(shape); }
};
using MadeShape = std::unique_ptr<GX_SHAPE, FreeMade>;
// A shape of points that lie in the source's reference and are known to be valid.
int32_t make(const GX_SHAPE& source, int32_t base_type, const Points& points, MadeShape* made);
// Makes the target such a shape.
int32_t deliver(const GX_SHAPE& source, int32_t base_type, const Points& points, GX_SHAPE* target);
// Result shapes for a caller, one after the other.
class ShapeArray {
 public:
  int32_t add(const GX_SHAPE& source, int32_t base_type, const Points& points);
  // Hands the array over; null when it is empty.
  int32_t give(int32_t* count, GX_SHAPE*** shapes);

 private:
  std::vector<MadeShape> shapes_;
};

// GX_SIMPLE_LINE for lines that don't cross, else GX_LINE.
int32_t line_type(Points& points);

}  // namespace kob::shape

#endif  // KOB_BASE_GEOMETRY_RESULT_H_
