// Records of locks for the library's own lists.
#ifndef KOB_CLIENT_VERSION_LOCK_INFO_H_
#define KOB_CLIENT_VERSION_LOCK_INFO_H_

#include "kob/lock.h"

// Make memory that the caller owns, zeroed, a live record.
GX_API void GXS_initialize_lockinfo(GX_LOCKINFO* lockinfo);
GX_API void GXS_initialize_objectlockinfo(GX_OBJECTLOCKINFO* objectlock);
GX_API int32_t GXS_lock_info_ok(const GX_LOCKINFO* lockinfo);

#endif  // KOB_CLIENT_VERSION_LOCK_INFO_H_
