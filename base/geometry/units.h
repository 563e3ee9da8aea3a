// How plane coordinates become whole system units and come back.
#ifndef KOB_BASE_GEOMETRY_UNITS_H_
#define KOB_BASE_GEOMETRY_UNITS_H_

#include <algorithm>
#include <cmath>

#include "base/geometry/tq.h"

namespace kob::shape {

// The largest system unit: what a double holds exactly, or what 32 bits hold for peers and stores
// that have no more.
constexpr double kHighLimit = 9007199254740992.0;
constexpr double kBasicLimit = 2147483647.0;
// A reference with this flag has room on both sides of all that another one holds. There the far
// end may be rounded by a unit.
constexpr uint32_t kIsRoomy = 0x10000;
constexpr double kRoomyLimit = 2 * kHighLimit;

inline double system_limit(const GX_COORDREF& coordref) {
  if (coordref.flags & kIsRoomy) return kRoomyLimit;
  return coordref.flags & GX_COORDREF_32_BITS ? kBasicLimit : kHighLimit;
}

// Do two numbers of references mean the same? Those that are computed differ in their last digits.
inline bool is_same_number(double a, double b) {
  return a == b || std::abs(a - b) <= 1e-12 * std::max(std::abs(a), std::abs(b));
}

// One axis of a reference.
struct Axis {
  double origin, units, round;

  // Not rounded, so that the caller can check the range first: a double outside of the integers has
  // no defined conversion.
  double scaled(double value) const { return (value - origin) * units; }

  // The decimal number that lies nearest, as long as it means the same system unit: 0.1 is handed
  // out as 0.1 and not as what the division left.
  // Whole units are added to whole units: a small number keeps its digits beside a far origin.
  double to_plane(int64_t system) const {
    const double value = (static_cast<double>(system) + origin * units) / units;
    // Beyond 64 bits it becomes another number, which does not mean the same.
    const double tidy = static_cast<double>(std::llrint(value * round)) / round;
    return std::llrint(scaled(tidy)) == system ? tidy : value;
  }
};

inline Axis x_axis(const GX_COORDREF& c) {
  return {c.falsex, c.xyunits, c.xy_round};
}
inline Axis y_axis(const GX_COORDREF& c) {
  return {c.falsey, c.xyunits, c.xy_round};
}
inline Axis z_axis(const GX_COORDREF& c) {
  return {c.falsez, c.zunits, c.z_round};
}
inline Axis m_axis(const GX_COORDREF& c) {
  return {c.falsem, c.munits, c.m_round};
}

// A value within 0 and the limit.
inline bool to_system(const Axis& axis, double value, double limit, int64_t* system) {
  const double scaled = axis.scaled(value);
  if (!(scaled >= -0.5 && scaled <= limit + 0.5)) return false;  // also refuses what is no number
  *system = std::llrint(scaled);
  return static_cast<double>(*system) <= limit;
}

}  // namespace kob::shape

#endif  // KOB_BASE_GEOMETRY_UNITS_H_
