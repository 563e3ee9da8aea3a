// The outlines of cells in other planes than their own, where straight edges may be curves.
#ifndef KOB_BASE_GEOMETRY_PROJECTED_RING_H_
#define KOB_BASE_GEOMETRY_PROJECTED_RING_H_

#include <vector>

#include "base/geometry/tq.h"

namespace kob::shape {

// The corners of an area without holes, the first one once.
using Ring = std::vector<GX_POINT>;

// Edges get as many points as they need to run within a thousandth of the ring's size, and some 40
// metres, of the curves that they are there, but no more than 128; `error` tells how far off they
// are. A corner without a place there, such as a pole on a web map, comes as near to it as there
// are places. TQ_NOT_PROJECTED when there are none.
int32_t project_ring(const GX_COORDREF& from, const GX_COORDREF& to, const KU_GEOGTRAN* geogtran,
                     Ring* ring, double* error = nullptr);

// A place in both planes. `at` counts the corners before it; its fraction tells how far along the
// edge behind them it lies.
struct Place {
  GX_POINT here, there;
  double at;
};

// All corners must have a place there.
int32_t project_corners(const GX_COORDREF& from, const GX_COORDREF& to, const KU_GEOGTRAN* geogtran,
                        std::vector<Place>* corners);
// As project_ring() for all lines and rings of a shape at once, true to a thousandth of its size
// and about a metre, or to a centimetre where it is fine and not much larger than a country.
// `begins_edge` tells behind which corners there is an edge.
int32_t project_edges(const GX_COORDREF& from, const GX_COORDREF& to, const KU_GEOGTRAN* geogtran,
                      bool is_fine, std::vector<bool> begins_edge, std::vector<Place>* line);

// What lies of a convex ring in a box. It may be nothing.
void cut(const GX_ENVELOPE& box, Ring* ring);
// The places that can be stored.
GX_ENVELOPE range_of(const GX_COORDREF& coordref);

}  // namespace kob::shape

#endif  // KOB_BASE_GEOMETRY_PROJECTED_RING_H_
