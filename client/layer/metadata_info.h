// Metadata entries for the library's own lists.
#ifndef KOB_CLIENT_LAYER_METADATA_INFO_H_
#define KOB_CLIENT_LAYER_METADATA_INFO_H_

#include "kob/metadata.h"

// Makes memory that the caller owns, zeroed, a live record.
GX_API void GXS_initialize_metadatainfo(GX_METADATAINFO* record);
// GXE_BAD_METADATAINFO for null and for what is no live record.
GX_API int32_t GXS_metadata_info_ok(const GX_METADATAINFO* record);

#endif  // KOB_CLIENT_LAYER_METADATA_INFO_H_
