// What a plane shows of wide shapes.
#ifndef KOB_BASE_GEOMETRY_REACH_H_
#define KOB_BASE_GEOMETRY_REACH_H_

#include <memory>

#include "base/geometry/tq.h"

namespace kob::shape {

struct FreeReached {
  void operator()(GX_SHAPE* shape) const { TqShapeFree(shape); }
};
using Reached = std::unique_ptr<GX_SHAPE, FreeReached>;

// An empty shape in longitudes and latitudes, with room for three turns around the earth on each
// side of 0. A turn has a whole number of units.
constexpr int64_t kUnitsOfTurn = 1LL << 38;
int32_t make_in_degrees(const KU_COORDSYS* system, Reached* made);
// Moves such a shape by so many turns.
GX_API void turn(int32_t turns, GX_SHAPE* in_degrees);
// An empty shape on a map, with room for what lies far outside of it.
int32_t make_on_map(const KU_COORDSYS* map, Reached* made);

// Most maps are made for a part of the earth, and far from it they have no places, or the same ones
// twice. This gives what a map shows of a shape, in degrees; nothing for a plane that is no map, or
// one of which nobody knows what it shows.
int32_t cut_to_reach(const GX_SHAPE& source, const GX_COORDREF& coordref, Reached* reached);

// The longitudes and latitudes between which all lies that a map shows well, in degrees. The former
// may go on beyond 180. TQ_NOT_PROJECTED when they are not known.
GX_API int32_t find_reach(const KU_COORDSYS* map, GX_ENVELOPE* degrees);

}  // namespace kob::shape

#endif  // KOB_BASE_GEOMETRY_REACH_H_
