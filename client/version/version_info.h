// Records of versions for the library's own lists, and the names of versions.
#ifndef KOB_CLIENT_VERSION_VERSION_INFO_H_
#define KOB_CLIENT_VERSION_VERSION_INFO_H_

#include "kob/version.h"

// Makes memory that the caller owns, zeroed, a live record.
GX_API void GXS_initialize_versioninfo(GX_VERSIONINFO* version);
GX_API int32_t GXS_version_info_ok(const GX_VERSIONINFO* version);
// "name" or "owner.name", with at most 63 and 128 units: GXE_INVALID_PARAMETER for others.
GX_API int32_t GXS_check_version_name(const WChar* name);

#endif  // KOB_CLIENT_VERSION_VERSION_INFO_H_
