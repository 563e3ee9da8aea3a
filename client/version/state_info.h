// Records of states for the library's own lists.
#ifndef KOB_CLIENT_VERSION_STATE_INFO_H_
#define KOB_CLIENT_VERSION_STATE_INFO_H_

#include "kob/state.h"

// Makes memory that the caller owns, zeroed, a live record.
GX_API void GXS_initialize_stateinfo(GX_STATEINFO* state);
// The record's own status for null and for what is no live record.
GX_API int32_t GXS_state_info_ok(const GX_STATEINFO* state);
GX_API int32_t GXS_statecompress_info_ok(const GX_STATECOMPRESSINFO* compressinfo);

#endif  // KOB_CLIENT_VERSION_STATE_INFO_H_
