// Layers as locks know them.
#ifndef KOB_SERVER_STORE_VERSIONS_LOCKED_LAYER_H_
#define KOB_SERVER_STORE_VERSIONS_LOCKED_LAYER_H_

#include "server/store/layers/layers.h"

namespace kob::store {

// The number of a layer in locks, which is the same for all sessions. The id of a layer that another
// program has made is its session's own: such a one has a number below zero.
int64_t number_in_locks(Session& s, const Layer& layer);

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_VERSIONS_LOCKED_LAYER_H_
