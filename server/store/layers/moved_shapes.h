// The shapes of a layer that gets another grid.
#ifndef KOB_SERVER_STORE_LAYERS_MOVED_SHAPES_H_
#define KOB_SERVER_STORE_LAYERS_MOVED_SHAPES_H_

#include "server/store/layers/layers.h"

namespace kob::store {

// Writes all of them anew, as the layer has them from now on. A status when one does not fit, or
// has what can't be moved.
int32_t move_shapes(Session& s, const LayerPtr& from, const LayerPtr& to);

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_LAYERS_MOVED_SHAPES_H_
