// What the server library tells without a session.
#ifndef KOB_SERVER_STORE_SESSION_ADMIN_H_
#define KOB_SERVER_STORE_SESSION_ADMIN_H_

#include "kob/release.h"

// For who wants to know the release without a connection.
GX_API void GXS_get_release(GX_RELEASE* release);

#endif  // KOB_SERVER_STORE_SESSION_ADMIN_H_
