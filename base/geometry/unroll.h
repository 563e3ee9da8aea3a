// Lines that pass the meridian at which a plane ends, and rings around a pole.
#ifndef KOB_BASE_GEOMETRY_UNROLL_H_
#define KOB_BASE_GEOMETRY_UNROLL_H_

#include <algorithm>
#include <cmath>
#include <functional>
#include <span>
#include <vector>

#include "base/geometry/geometry.h"
#include "base/geometry/projected_ring.h"
#include "base/geometry/turn.h"

namespace kob::shape {

// How wide things are, by the x of each.
template <class X>
double width_of(const auto& things, X&& x) {
  double left = HUGE_VAL, right = -HUGE_VAL;
  for (const auto& thing : things) {
    left = std::min<double>(left, std::invoke(x, thing));
    right = std::max<double>(right, std::invoke(x, thing));
  }
  return right - left;
}

// Could something so wide reach around the earth? Hardly anything does, so this costs nothing.
// Where neither of two planes says yes there is nothing to unroll.
bool may_reach_around(const GX_COORDREF& coordref, double width);
// Does something so wide meet itself in a plane that rolls no cylinder around the earth?
bool closes_around(const GX_COORDREF& from, const GX_COORDREF& to, double width);

// Does a map end within something so large, or show places twice there? Not one that rolls a
// cylinder around the earth.
bool ends_within(const GX_COORDREF& coordref, const GX_ENVELOPE& extent);

// Degrees and maps that roll a cylinder around the earth begin again where they end, and each point
// that is projected by itself lands on one side or the other. Here the longitudes of a line or ring
// go on beyond the end, as far as it leads. A ring that holds a pole doesn't come back to its first
// longitude: it gets three points more, which lead it along the pole, and its holes are cut where
// it begins and ends.
//
// `places` are those of all points but the separators. TQ_NOT_PROJECTED where a pole is needed that
// the plane does not have. `crosses_end` tells whether points had landed on another side.
int32_t unroll(const GX_COORDREF& from, const GX_COORDREF& to, const KU_GEOGTRAN* geogtran,
               Points* points, std::vector<Place>* places, bool* crosses_end);

// Of a closed ring in one of its planes; negative when it runs clockwise.
double area_of(std::span<const Place> ring, GX_POINT Place::*plane);

}  // namespace kob::shape

#endif  // KOB_BASE_GEOMETRY_UNROLL_H_
