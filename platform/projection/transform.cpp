#include <algorithm>
#include <cmath>
#include <list>
#include <optional>
#include <vector>

#include "platform/projection/definition.h"
#include "platform/thread/kept_by_thread.h"

namespace kob::projection {
namespace {

// One step of the way between two systems, with x east and y north at both ends.
struct Step {
  Object operation;
  PJ_DIRECTION direction;
};

struct Pipeline {
  std::string key;
  std::vector<Step> steps;
};

std::optional<Step> normalized(Object operation, PJ_DIRECTION direction) {
  if (!operation) return std::nullopt;
  Object result(proj_normalize_for_visualization(context(), operation.get()));
  if (!result) return std::nullopt;
  return Step{std::move(result), direction};
}

std::optional<Step> between(const Definition& from, const Definition& to) {
  const Object source = parse(from.text), target = parse(to.text);
  if (!source || !target) return std::nullopt;
  return normalized(Object(proj_create_crs_to_crs_from_pj(context(), source.get(), target.get(),
                                                          nullptr, nullptr)),
                    PJ_FWD);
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

// Making a pipeline takes a thousand times as long as moving a point, so a thread keeps those that
// it used last. A map may have dozens of layers, each in a system of its own, and a way there and
// back.
Pipeline& find_pipeline(const Definition& from, const Definition& to,
                        const Definition* transformation, bool forward) {
  static constexpr size_t kKept = 128;
  context();  // made first, so that it goes last when the thread ends
  auto& pipelines = kept_by_thread<std::list<Pipeline>>();

  std::string key = from.text + '\n' + to.text;
  if (transformation) key += (forward ? "\n+" : "\n-") + transformation->text;
  const auto known = std::ranges::find(pipelines, key, &Pipeline::key);
  if (known != pipelines.end()) {
    pipelines.splice(pipelines.begin(), pipelines, known);
    return pipelines.front();
  }
  if (pipelines.size() == kKept) pipelines.pop_back();
  return pipelines.emplace_front(Pipeline{key, make_steps(from, to, transformation, forward)});
}

}  // namespace

int32_t transform(const Definition& from, const Definition& to, const Definition* transformation,
                  bool forward, size_t count, GX_POINT* points, double* z) {
  const Pipeline& pipeline = find_pipeline(from, to, transformation, forward);
  if (pipeline.steps.empty()) return -1;
  for (const Step& step : pipeline.steps) {
    const size_t moved = proj_trans_generic(step.operation.get(), step.direction, &points->x,
                                            sizeof(GX_POINT), count, &points->y, sizeof(GX_POINT),
                                            count, z, sizeof(double), z ? count : 0, nullptr, 0, 0);
    if (moved != count) return -1;
  }
  for (size_t i = 0; i < count; ++i) {
    if (points[i].x == HUGE_VAL || points[i].y == HUGE_VAL) return -1;
  }
  return 0;
}

}  // namespace kob::projection
