// Layer records for the library's own lists.
#ifndef KOB_CLIENT_LAYER_LAYER_INFO_H_
#define KOB_CLIENT_LAYER_LAYER_INFO_H_

#include "kob/layer.h"

extern "C" {

// Makes memory that the caller owns, zeroed or a live record, a new record.
GX_API int32_t GXS_initialize_layerinfo(GX_LAYERINFO* layer);
// GXE_BAD_LAYERINFO for null and for what is no live record.
GX_API int32_t GXS_layer_info_ok(const GX_LAYERINFO* layer);
}

namespace kob {

// After a layer was read from a channel, into a record with room for a secondary reference: makes
// the coordinate systems, and lets go of a secondary reference that did not come. References travel
// without their precision, which is the layer's.
int32_t finish_coordrefs(GX_LAYERINFO* layer);

}  // namespace kob

#endif  // KOB_CLIENT_LAYER_LAYER_INFO_H_
