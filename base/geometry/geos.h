// The way to GEOS and back. Geometries hold system units less a common offset, so that its doubles
// are exact.
#ifndef KOB_BASE_GEOMETRY_GEOS_H_
#define KOB_BASE_GEOMETRY_GEOS_H_

#include <geos_c.h>

#include <functional>
#include <memory>

#include "base/geometry/geometry.h"

namespace kob::shape::geos {

// The calling thread's.
GEOSContextHandle_t context();

struct Destroy {
  void operator()(GEOSGeometry* geometry) const { GEOSGeom_destroy_r(context(), geometry); }
  void operator()(const GEOSPreparedGeometry* g) const { GEOSPreparedGeom_destroy_r(context(), g); }
};
using Geometry = std::unique_ptr<GEOSGeometry, Destroy>;
using Prepared = std::unique_ptr<const GEOSPreparedGeometry, Destroy>;

// Null without memory. Nil shapes give an empty collection.
Geometry make(const GX_SHAPE& shape, GX_SYSTEM_POINT offset);
// Areas from points whose rings are known, however these may lie. `place` tells where the i-th
// point is. Rings of fewer than four points are left out, and what stands in such a shell.
Geometry make(const Points& areas, const std::function<GX_POINT(int32_t)>& place);
Geometry make(const Points& areas, GX_SYSTEM_POINT offset);
// The lines of a shape: of an area its rings, of points nothing.
Geometry linework(const GX_SHAPE& shape, GX_SYSTEM_POINT offset);

// A collection that takes its members over. Null when one of them is.
Geometry collect(int type, std::vector<GEOSGeometry*>& members);
// The lower left corner of the first or of both shapes.
GX_SYSTEM_POINT offset_of(const GX_SHAPE& shape);
GX_SYSTEM_POINT offset_of(const Points& points);
GX_SYSTEM_POINT offset_of(const GX_SHAPE& first, const GX_SHAPE& second);

// The intersection matrix, nine characters: 'F', '0', '1' or '2'. Empty when GEOS fails.
struct Matrix {
  char cells[10] = "";
  bool is_known() const { return cells[0] != 0; }
  bool matches(const char* pattern) const;
};
Matrix relate(const GEOSGeometry* first, const GEOSGeometry* second);

}  // namespace kob::shape::geos

#endif  // KOB_BASE_GEOMETRY_GEOS_H_
