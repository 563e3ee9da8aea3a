// What a plane shows of wide shapes.
#ifndef KOB_PLATFORM_SHAPE_REACH_H_
#define KOB_PLATFORM_SHAPE_REACH_H_

#include <memory>

#include "platform/shape/tq.h"

namespace kob::shape {

struct FreeReached {
  void operator()(GX_SHAPE* shape) const { TqShapeFree(shape); }
};
using Reached = std::unique_ptr<GX_SHAPE, FreeReached>;

// An empty shape in longitudes and latitudes, with room for three turns around the earth on each
// side of 0. A turn has a whole number of units.
constexpr double kUnitsOfTurn = 1LL << 38;
int32_t make_in_degrees(const KU_COORDSYS* system, Reached* made);

// Most maps are made for a part of the earth, and far from it they have no places, or the same ones
// twice. Of a shape that is wider than a quarter of the earth this gives what lies around that
// part, in degrees; of others nothing.
int32_t cut_to_reach(const GX_SHAPE& source, const GX_COORDREF& coordref, Reached* reached);

}  // namespace kob::shape

#endif  // KOB_PLATFORM_SHAPE_REACH_H_
