// Valid shapes from some that are not.
#include "base/geometry/draft.h"
#include "base/geometry/result.h"

namespace kob::shape {
namespace {

// A polygon of which nothing with an area is left after mending ends as TQ_NO_AREA. The feature id
// is read before deliver() writes the target, so it is still the source's own when both are the
// same shape.
int32_t repair_area(const GX_SHAPE& source, GX_SHAPE* target) {
  Points points = Draft(source).assemble();
  const int64_t id = source.feature_id;
  int32_t code = mend_areas(&points);
  if (!code) code = deliver(source, GX_AREA, points, target);
  if (!code) target->feature_id = id;
  return code == TQ_SHELL_WITHOUT_AREA ? TQ_NO_AREA : code;
}

int32_t repair_lines(const GX_SHAPE& source, GX_SHAPE* target) {
  Points points;
  points.add(source, {0, source.num_points});
  const int64_t id = source.feature_id;
  int32_t code = mend_lines(base_type(source), &points);
  if (!code) code = deliver(source, base_type(source), points, target);
  if (!code) target->feature_id = id;
  return code;
}

// A shape without a fault, whose rings also turn the right way, leaves the target alone and gives
// TQ_NO_CHANGE. The range check comes before any mending, so the functions below only see
// coordinates within the system's limit. Shapes that are neither areas nor lines can't be mended
// and get their fault back.
int32_t repair(const GX_SHAPE& source, GX_SHAPE* target) {
  bool wrong_direction = false;
  const int32_t fault = check_geometry(source, &wrong_direction);
  if (fault == 0 && !wrong_direction) return TQ_NO_CHANGE;
  if (fault == TQ_OUT_OF_MEMORY) return fault;
  if (source.points && !are_in_range({source.points, static_cast<size_t>(source.num_points)},
                                     system_limit(*source.coordref)))
    return TQ_OUT_OF_RANGE;
  if (base_type(source) == GX_AREA) return repair_area(source, target);
  return base_type(source) == GX_LINE || base_type(source) == GX_SIMPLE_LINE
             ? repair_lines(source, target)
             : fault;
}

}  // namespace
}  // namespace kob::shape

int32_t TqShapeRepair(const GX_SHAPE* source, GX_SHAPE* target) {
  using namespace kob::shape;
  if (int32_t code = check_source(source)) return code;
  if (int32_t code = check_target(target)) return code;
  return guarded([&] { return repair(*source, target); });
}
