#include <algorithm>
#include <cmath>
#include <list>
#include <new>
#include <optional>
#include <vector>

#include "base/projection/definition.h"
#include "base/projection/making.h"
#include "base/projection/own_files.h"
#include "base/thread/kept_by_thread.h"

namespace kob::projection {
namespace {

// One step of the way between two systems, with x east and y north at both ends.
struct Step {
  Object operation;
  PJ_DIRECTION direction;
};

struct Pipeline {
  std::string key;
  std::vector<Step> steps;  // none when there is no way
  Believed without_way;
};

std::optional<Step> normalized(Object operation, PJ_DIRECTION direction) {
  if (!operation) return std::nullopt;
  Object result(proj_normalize_for_visualization(context(), operation.get()));
  if (!result) return std::nullopt;
  return Step{std::move(result), direction};
}

std::optional<Step> between(const Definition& from, const Definition& to) {
  const bool knows_all = has_database();  // from now on
  const Object source = parse(from.text), target = parse(to.text);
  Object way(source && target ? proj_create_crs_to_crs_from_pj(context(), source.get(),
                                                               target.get(), nullptr, nullptr)
                              : nullptr);
  if (!knows_all && (!way || proj_coordoperation_has_ballpark_transformation(context(), way.get())))
    throw std::bad_alloc();
  return normalized(std::move(way), PJ_FWD);
}

std::vector<Step> make_steps(const Definition& from, const Definition& to,
                             const Definition* transformation, bool forward) {
  std::vector<std::optional<Step>> steps;
  if (transformation && transformation->source && transformation->target) {
    const Definition& first =
        *(forward ? transformation->source : transformation->target)->definition;
    const Definition& last =
        *(forward ? transformation->target : transformation->source)->definition;
    steps.push_back(between(from, first));
    steps.push_back(normalized(parse(transformation->text), forward ? PJ_FWD : PJ_INV));
    steps.push_back(between(last, to));
  } else {
    steps.push_back(between(from, to));
  }
  std::vector<Step> result;
  for (auto& step : steps) {
    if (!step) return {};
    result.push_back(std::move(*step));
  }
  return result;
}

struct Pipelines : std::list<Pipeline> {
  Pipelines() {
    const Making making;
    context();  // made first, so that it goes last when the thread ends
  }
};

// Making a pipeline takes a thousand times as long as moving a point, so a thread keeps those that
// it used last. A map may have dozens of layers, each in a system of its own, and a way there and
// back.
Pipeline& find_pipeline(const Definition& from, const Definition& to,
                        const Definition* transformation, bool forward) {
  static constexpr size_t kKept = 128;
  auto& pipelines = kept_by_thread<Pipelines>();

  std::string key = from.text + '\n' + to.text;
  if (transformation) key += (forward ? "\n+" : "\n-") + transformation->text;
  const auto known = std::ranges::find(pipelines, key, &Pipeline::key);
  if (known != pipelines.end()) {
    pipelines.splice(pipelines.begin(), pipelines, known);
    if (!known->steps.empty() || !known->without_way.is_over()) return *known;
    pipelines.pop_front();
  }
  const Making making;
  std::vector<Step> steps = make_steps(from, to, transformation, forward);
  if (pipelines.size() == kKept) pipelines.pop_back();
  return pipelines.emplace_front(Pipeline{key, std::move(steps), {}});
}

// PROJ remembers which grids it could not open, and goes by ways without them from then on.
void begin_anew() {
  const Making making;
  kept_by_thread<Pipelines>().clear();
  proj_context_set_database_path(context(), nullptr, nullptr, nullptr);
}

// Where a map of the world ends, rounding puts places outside of it, and PROJ knows none there. A
// step towards the middle leads to one, of up to some metres: Robinson's map has gaps. Else the
// place is HUGE_VAL.
PJ_COORD find_near(const Step& step, const Definition& map, const GX_POINT& border, double height) {
  const GX_POINT middle = false_origin(map);
  const double size = std::hypot(border.x - middle.x, border.y - middle.y) * map.unit.factor;
  PJ_COORD found = proj_coord(HUGE_VAL, HUGE_VAL, HUGE_VAL, HUGE_VAL);
  for (const double metres : {1e-3, 0.1, 10.0}) {
    if (found.xy.x != HUGE_VAL || !(metres < size)) break;
    const double part = metres / size;
    found = proj_trans(step.operation.get(), step.direction,
                       proj_coord(std::lerp(border.x, middle.x, part),
                                  std::lerp(border.y, middle.y, part), height, HUGE_VAL));
  }
  return found;
}

// Moves points by one step; `map` is that on which they lie, if any. False when one of them leads
// nowhere. PROJ's call for many points takes as long, and leaves nothing of those that it can't
// move.
bool move(const Step& step, const Definition* map, size_t count, GX_POINT* points, double* z) {
  bool is_whole = true;
  for (size_t i = 0; i < count; ++i) {
    const double height = z ? z[i] : 0;
    PJ_COORD moved = proj_trans(step.operation.get(), step.direction,
                                proj_coord(points[i].x, points[i].y, height, HUGE_VAL));
    if (moved.xy.x == HUGE_VAL && map && is_whole) moved = find_near(step, *map, points[i], height);
    is_whole = is_whole && moved.xy.x != HUGE_VAL && moved.xy.y != HUGE_VAL;
    points[i] = {moved.xy.x, moved.xy.y};
    if (z) z[i] = moved.xyz.z;
  }
  return is_whole;
}

}  // namespace

int32_t transform(const Definition& from, const Definition& to, const Definition* transformation,
                  bool forward, size_t count, GX_POINT* points, double* z) {
  const int num_missed = num_missed_files();
  const Pipeline& pipeline = find_pipeline(from, to, transformation, forward);
  bool is_whole = !pipeline.steps.empty();
  const Definition* map = from.base ? &from : nullptr;
  for (const Step& step : pipeline.steps) {
    is_whole = is_whole && move(step, map, count, points, z);
    map = nullptr;  // the next step begins on the earth
  }
  if (num_missed != num_missed_files()) {
    begin_anew();
    throw std::bad_alloc();
  }
  return is_whole ? 0 : -1;
}

}  // namespace kob::projection
