// What SQL can ask of shapes: the functions that the triggers of layers and spatial queries call.
#ifndef KOB_SERVER_SQLITE_OWN_LAYERS_LAYER_FUNCTIONS_H_
#define KOB_SERVER_SQLITE_OWN_LAYERS_LAYER_FUNCTIONS_H_

#include "server/store/layers/layers.h"

namespace kob::store {

// The one that SQL means by a number: in the triggers and views of an attached store one of that
// (FileAtWork). Null for none.
LayerPtr layer_at_work(Session& s, int64_t id);
// The sides of a shape as SQL has it: least x, least y, greatest x, greatest y. False for what is
// none of the layer, and without one.
bool read_extent(const LayerPtr& layer, sqlite3_value* shape, double* envelope);
void add_layer_functions(Session& s);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_LAYERS_LAYER_FUNCTIONS_H_
