#include "base/geometry/turn.h"

#include <algorithm>
#include <cmath>
#include <memory>
#include <mutex>
#include <new>
#include <optional>
#include <string>
#include <unordered_map>

#include "base/geometry/box_tree.h"
#include "base/thread/at_fork.h"

namespace kob::shape {
namespace {

// Nothing when the map has no place at all, or nobody knows: for want of memory or the like.
std::optional<Turn> find_turn(const KU_COORDSYS* system) {
  // Meridians are upright there, and equally far from each other.
  constexpr int kMeridians = 8;
  const KU_COORDSYS* base = ku_projcs_geogcs(system);
  const double step = 2 * M_PI / kMeridians / ku_unit_factor(ku_geogcs_unit(base));
  GX_POINT places[2 * kMeridians];
  for (int i = 0; i < kMeridians; ++i) {
    const double x = (i + 0.5 - kMeridians / 2) * step;
    places[i] = {x, 0};
    places[i + kMeridians] = {x, step};
  }
  const int32_t answer = ku_transform(base, system, nullptr, 1, 2 * kMeridians, places, nullptr);
  if (answer == KU_NOT_NOW) return std::nullopt;
  if (answer) {
    const std::unique_ptr<KU_PCSINFO, decltype(&ku_pcsinfo_del)> info(ku_pcsinfo_generate(system),
                                                                      ku_pcsinfo_del);
    if (!info) return std::nullopt;
    GX_POINT place{info->central_meridian / ku_unit_factor(ku_geogcs_unit(base)), step};
    const bool has_places = !ku_transform(base, system, nullptr, 1, 1, &place, nullptr);
    return has_places ? std::optional(Turn{}) : std::nullopt;
  }
  const auto left = std::min_element(places, places + kMeridians,
                                     [](const auto& p, const auto& q) { return p.x < q.x; });
  const auto at = [&](int i) { return (left - places + i) % kMeridians; };
  const double between = places[at(1)].x - left->x, little = std::abs(between) * 1e-6;
  for (int i = 0; i < kMeridians; ++i) {
    const GX_POINT &low = places[at(i)], &high = places[at(i) + kMeridians];
    if (std::abs(low.x - left->x - i * between) > little || std::abs(high.x - low.x) > little ||
        std::abs(low.y - places[0].y) > little || std::abs(high.y - places[kMeridians].y) > little)
      return Turn{};
  }
  return Turn{kMeridians * between, left->x + (kMeridians - 1) * between / 2};
}

// Each thread needs some milliseconds to find one.
class KnownTurns {
 public:
  std::optional<Turn> find(const KU_COORDSYS* system) {
    constexpr size_t kMost = 1000;
    char text[4096] = "";
    ku_coordsys_to_string(system, text, sizeof text);
    {
      const std::lock_guard guard(mutex_);
      if (const auto known = turns_.find(text); known != turns_.end()) return known->second;
    }
    const std::optional<Turn> turn = find_turn(system);
    if (!turn || !*text) return turn;
    const std::lock_guard guard(mutex_);
    if (turns_.size() >= kMost) turns_.clear();
    return turns_[text] = *turn;
  }
  void lock() { mutex_.lock(); }
  void unlock() { mutex_.unlock(); }

 private:
  std::mutex mutex_;
  std::unordered_map<std::string, Turn> turns_;
};

KnownTurns& known_turns() {
  return of_process<KnownTurns>();
}

}  // namespace

std::optional<Turn> find_turn_of(const KU_COORDSYS* system) {
  if (!system) return Turn{};
  if (ku_geogcs_p(system)) {
    const double length = 2 * M_PI / ku_unit_factor(ku_geogcs_unit(system));
    return Turn{length, 0, length / 4};
  }
  try {
    return known_turns().find(system);
  } catch (const std::bad_alloc&) {
    return std::nullopt;
  }
}
Turn turn_of(const KU_COORDSYS* system) {
  return find_turn_of(system).value_or(Turn{});
}

namespace {

// The maps end half a turn from the equator, or before. A window that shows the whole earth from
// far away may reach a turn to the north and south.
bool has_latitudes(const GX_ENVELOPE& box, const Turn& turn) {
  const double length = std::abs(turn.length);
  const bool has_both_poles = box.miny <= -length / 4 && box.maxy >= length / 4;
  const double end = (has_both_poles ? 1 : 0.51) * length;
  return box.miny >= -end && box.maxy <= end;
}

}  // namespace

// What reaches more than five times around the earth are metres along the equator, or a line that
// somebody has made to keep others waiting: each turn would be looked at by itself. PostgreSQL's
// kob_is_on_earth() has the same limits.
bool is_on_earth(const GX_ENVELOPE& box, const Turn& turn) {
  return has_latitudes(box, turn) && box.maxx - box.minx <= 5.1 * std::abs(turn.length);
}

bool is_beyond_end(const GX_ENVELOPE& box, const Turn& turn) {
  constexpr double kHalf = 0.5 + 1e-11;  // an end that was rounded is one
  const double reach = kHalf * std::abs(turn.length);
  return reach > 0 && has_latitudes(box, turn) &&
         (box.minx < turn.middle - reach || box.maxx > turn.middle + reach);
}

namespace {

// Is a place so near to an end, or to a pole, that it lies there?
constexpr double kNear = 1e-9;  // of a turn: some centimetres

struct Ends {
  Ends(const GX_ENVELOPE& box, const Turn& turn) {
    const double length = std::abs(turn.length), reach = (0.5 - kNear) * length;
    if (length == 0 || !is_on_earth(box, turn)) return;
    west = box.minx <= turn.middle - reach;
    east = box.maxx >= turn.middle + reach;
  }
  bool west = false, east = false;
};

}  // namespace

bool reaches_one_end(const GX_ENVELOPE& box, const Turn& turn) {
  const Ends ends(box, turn);
  return ends.west != ends.east;
}

bool is_amid(const GX_ENVELOPE& box, const Turn& turn) {
  const Ends ends(box, turn);
  const double pole = turn.pole - kNear * std::abs(turn.length);
  return !ends.west && !ends.east && (turn.pole == 0 || (box.miny > -pole && box.maxy < pole));
}

bool goes_around(const GX_ENVELOPE& box, const Turn& turn) {
  constexpr double kAlmostAll = 1 - 1e-6;
  return turn.length != 0 && box.maxx - box.minx >= kAlmostAll * std::abs(turn.length);
}

bool meet_around(const GX_ENVELOPE& a, const GX_ENVELOPE& b, const Turn& turn) {
  if (turn.length == 0 || !is_on_earth(a, turn) || !is_on_earth(b, turn)) return boxes_meet(a, b);
  if (a.miny > b.maxy || b.miny > a.maxy) return false;
  // Only what lies some turns away was rounded on the way.
  const double length = std::abs(turn.length),
               first = std::ceil((b.minx - a.maxx) / length - kNear),
               last = std::floor((b.maxx - a.minx) / length + kNear);
  return first <= last && (first != 0 || last != 0 || boxes_meet(a, b));
}

std::vector<GX_ENVELOPE> at_all_turns(const GX_ENVELOPE& box, const Turn& turn) {
  if (turn.length == 0 || box.minx > box.maxx || !is_on_earth(box, turn)) return {box};
  const double turns = std::round((turn.middle - (box.minx + box.maxx) / 2) / turn.length);
  std::vector<GX_ENVELOPE> boxes;
  for (const double i : {turns, turns - 1, turns + 1}) {
    const double way = i * turn.length, hair = std::abs(way) * 1e-12;  // it is rounded
    boxes.push_back({box.minx + way - hair, box.miny, box.maxx + way + hair, box.maxy});
  }
  return boxes;
}

}  // namespace kob::shape
