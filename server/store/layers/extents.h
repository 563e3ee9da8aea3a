// How far shapes reach: those of a layer, of a query, or of a part of the plane.
#ifndef KOB_SERVER_STORE_LAYERS_EXTENTS_H_
#define KOB_SERVER_STORE_LAYERS_EXTENTS_H_

#include "server/store/layers/layers.h"

namespace kob::store {

struct Extent {
  GX_ENVELOPE envelope = {GX_EMPTY_MIN, GX_EMPTY_MIN, GX_EMPTY_MAX, GX_EMPTY_MAX};
  double min_z = GX_EMPTY_MIN, max_z = GX_EMPTY_MAX;
  double min_m = GX_EMPTY_MIN, max_m = GX_EMPTY_MAX;
};

// The extent of a whole layer: what an application has stored, else that of the index, which
// knows neither z nor measures.
Extent known_extent(Session& s, const Layer& layer);

// Adds the shapes that a query gives in its first column, all of one layer, or those in a window.
int32_t measure(Session& s, Statement& row, const LayerPtr& layer, Extent* extent,
                const GX_ENVELOPE* window = nullptr);

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_LAYERS_EXTENTS_H_
