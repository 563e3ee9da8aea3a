/*
 * Builds a tree of rectangles over a plane and estimates for each which longitudes and latitudes
 * it shows. The constructor lays down the root, and take_apart quarters a page when first asked
 * and remembers where its parts begin. Both go through add, which samples nine points and widens
 * their bounds. Atlases keeps such trees by the text of both systems, so later calls with the same
 * pair profit from pages already made.
 */
#include "base/geometry/atlas.h"

#include <algorithm>
#include <cmath>

namespace kob::shape {

Atlas::Atlas(const KU_COORDSYS* plane, const KU_COORDSYS* earth)
    : plane_(ku_coordsys_clone(plane)),
      earth_(ku_coordsys_clone(earth)),
      turn_(2 * M_PI / ku_unit_factor(ku_geogcs_unit(earth))) {
  GX_ENVELOPE chart;
  if (ku_coordsys_chart(plane, &chart)) add(chart, 0);
}

int32_t Atlas::take_apart(int32_t page) {
  constexpr int32_t kMostLevels = 16;  // some hundred metres
  // A copy, since add grows pages_ and may move its elements.
  const Page whole = pages_[static_cast<size_t>(page)];
  if (whole.parts || whole.level == kMostLevels || is_full()) return whole.parts;
  const auto first = static_cast<int32_t>(pages_.size());
  const GX_ENVELOPE& e = whole.in_plane;
  const double x = (e.minx + e.maxx) / 2, y = (e.miny + e.maxy) / 2;
  for (const GX_ENVELOPE& part :
       {GX_ENVELOPE{e.minx, e.miny, x, y}, GX_ENVELOPE{x, e.miny, e.maxx, y},
        GX_ENVELOPE{e.minx, y, x, e.maxy}, GX_ENVELOPE{x, y, e.maxx, e.maxy}})
    add(part, whole.level + 1);
  // The root holds index 0, so 0 is free to mean that there are no parts.
  return pages_[static_cast<size_t>(page)].parts = first;
}

void Atlas::add(const GX_ENVELOPE& box, int32_t level) {
  constexpr int32_t kLeastLevel = 3;  // larger pages are no simple pictures of the earth
  const GX_ENVELOPE anywhere{-HUGE_VAL, -HUGE_VAL, HUGE_VAL, HUGE_VAL};
  // Bounds without limit stay if the level is too low or the transformation fails, so such a page
  // is never ruled out.
  pages_.push_back({box, anywhere, level, 0});
  if (level < kLeastLevel) return;
  GX_POINT places[9];  // the middle last
  const double xs[] = {box.minx, (box.minx + box.maxx) / 2, box.maxx},
               ys[] = {box.miny, (box.miny + box.maxy) / 2, box.maxy};
  for (int i = 0; i < 9; ++i) places[i] = {xs[i % 3], ys[i / 3]};
  std::swap(places[4], places[8]);
  if (ku_transform(plane_.get(), earth_.get(), nullptr, 1, 9, places, nullptr)) return;
  const double middle = std::remainder(places[8].x, turn_), pole = turn_ / 4;
  // Brings each longitude within half a turn of the middle: in degrees, -179 beside a middle of
  // 179 becomes 181.
  for (GX_POINT& place : places) place.x = middle + std::remainder(place.x - middle, turn_);
  const auto [left, right] = std::ranges::minmax(places, {}, &GX_POINT::x);
  const auto [low, high] = std::ranges::minmax(places, {}, &GX_POINT::y);
  // Between the places it may reach a little farther.
  const double width = right.x - left.x, height = high.y - low.y;
  // Half the extent is added on each side, so 10 to 14 becomes 8 to 16.
  GX_ENVELOPE earth{left.x - width / 2, low.y - height / 2, right.x + width / 2,
                    high.y + height / 2};
  if (width > turn_ / 3 || earth.maxy >= pole || earth.miny <= -pole) {
    // Around a pole, or close to it.
    earth.minx = -HUGE_VAL;
    earth.maxx = HUGE_VAL;
    (places[8].y > 0 ? earth.maxy : earth.miny) = places[8].y > 0 ? pole : -pole;
  }
  pages_.back().on_earth = earth;
}

std::shared_ptr<Atlas> Atlases::find(const KU_COORDSYS* plane, const KU_COORDSYS* earth) {
  constexpr size_t kKept = 32;
  std::string systems;
  for (const KU_COORDSYS* system : {plane, earth}) {
    char text[4096] = "";
    ku_coordsys_to_string(system, text, sizeof text);
    systems += std::string(text) + '\n';
  }
  const auto found = std::ranges::find(known_, systems, &Known::systems);
  if (found != known_.end() && !found->atlas->is_full()) return found->atlas;
  if (found != known_.end()) known_.erase(found);
  // Drops the entry added first, however recently it was used; whoever holds its shared pointer
  // keeps the atlas alive.
  if (known_.size() == kKept) known_.erase(known_.begin());
  known_.push_back({systems, std::make_shared<Atlas>(plane, earth)});
  return known_.back().atlas;
}

}  // namespace kob::shape
