// What SQL can ask of shapes: the functions that the triggers of layers and spatial queries call.
#ifndef KOB_SERVER_SQLITE_OWN_LAYERS_LAYER_FUNCTIONS_H_
#define KOB_SERVER_SQLITE_OWN_LAYERS_LAYER_FUNCTIONS_H_

#include "server/store/session/session.h"

namespace kob::store {

// The sides of a shape as SQL has it: least x, least y, greatest x, greatest y. False for what is
// none of the layer.
bool read_extent(Session& s, sqlite3_value* shape, int32_t layer, double* envelope);
void add_layer_functions(Session& s);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_LAYERS_LAYER_FUNCTIONS_H_
