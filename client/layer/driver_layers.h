// Layers as a driver describes them (client/connection/no_server.h).
#ifndef KOB_CLIENT_LAYER_DRIVER_LAYERS_H_
#define KOB_CLIENT_LAYER_DRIVER_LAYERS_H_

#include "client/connection/no_server.h"

namespace kob {

// Into a live record.
int32_t get_layer(const NoServerDriver& driver, const WChar* table, const WChar* column,
                  GX_LAYERINFO* layer);
// A list in one allocation (client/connection/record_list.h); null and 0 without layers and after a
// failure. The coordinate references are the caller's, too.
int32_t get_layers(const NoServerDriver& driver, GX_LAYERINFO*** list, int32_t* count);

}  // namespace kob

#endif  // KOB_CLIENT_LAYER_DRIVER_LAYERS_H_
