// What shapes a query or a column gives, and how far they reach.
#ifndef KOB_SERVER_SQLITE_LAYERS_SHAPE_PROPERTIES_H_
#define KOB_SERVER_SQLITE_LAYERS_SHAPE_PROPERTIES_H_

#include "server/sqlite/layers/layers.h"

namespace kob::sqlite {

// The envelope of all shapes of a layer, from the root of its index, however many there are. It may
// be larger by what 32 bits round away. Empty without shapes.
GX_ENVELOPE indexed_envelope(Session& s, const Layer& layer);

}  // namespace kob::sqlite

#endif  // KOB_SERVER_SQLITE_LAYERS_SHAPE_PROPERTIES_H_
