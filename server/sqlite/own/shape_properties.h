// What shapes a query or a column gives, and how far they reach.
#ifndef KOB_SERVER_SQLITE_OWN_SHAPE_PROPERTIES_H_
#define KOB_SERVER_SQLITE_OWN_SHAPE_PROPERTIES_H_

#include "server/store/layers/layers.h"

namespace kob::store {

// The envelope of all shapes of a layer, from the root of its index, however many there are. It may
// be larger by what 32 bits round away. Empty without shapes.
GX_ENVELOPE indexed_envelope(Session& s, const Layer& layer);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_SHAPE_PROPERTIES_H_
