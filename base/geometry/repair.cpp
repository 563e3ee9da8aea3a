// Valid shapes from some that are not.
#include <algorithm>

#include "base/geometry/draft.h"
#include "base/geometry/result.h"

namespace kob::shape {
namespace {

bool is_line_broken(const Points& line) {
  return line.size() < 2 || std::ranges::all_of(line.xy, [&](const GX_SYSTEM_POINT& point) {
           return point == line.xy[0];
         });
}

int32_t repair_area(const GX_SHAPE& source, GX_SHAPE* target) {
  Points points = Draft(source).assemble();
  const int64_t id = source.feature_id;
  int32_t code = mend_areas(&points);
  if (!code) code = deliver(source, GX_AREA, points, target);
  if (!code) target->feature_id = id;
  return code == TQ_SHELL_WITHOUT_AREA ? TQ_NO_AREA : code;
}

int32_t repair_lines(const GX_SHAPE& source, int32_t fault, GX_SHAPE* target) {
  if (fault == TQ_SELF_INTERSECTING) {
    const int64_t id = source.feature_id;
    if (int32_t code = TqShapeBuild(&source, TQ_BUILD_SIMPLE_LINES, 1, 0, target)) return code;
    target->feature_id = id;
    return 0;
  }
  Draft draft(source);
  std::erase_if(draft.parts, [](const Draft::Lines& part) { return is_line_broken(part[0]); });
  if (draft.parts.empty()) return fault;
  const int64_t id = source.feature_id;
  if (int32_t code = deliver(source, draft.type, draft.assemble(), target)) return code;
  target->feature_id = id;
  return 0;
}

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
             ? repair_lines(source, fault, target)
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
