// Registration records for the library's own lists.
#ifndef KOB_CLIENT_LAYER_REGISTRATION_H_
#define KOB_CLIENT_LAYER_REGISTRATION_H_

#include "kob/registration.h"

extern "C" {

// Makes memory that the caller owns, zeroed, a live record.
GX_API void GXS_initialize_reginfo(GX_REGINFO* record);
// GXE_BAD_REGINFO for null and for what is no live record.
GX_API int32_t GXS_reginfo_ok(const GX_REGINFO* record);
}

#endif  // KOB_CLIENT_LAYER_REGISTRATION_H_
