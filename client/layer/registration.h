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

namespace kob {

// To be filled, by GX_registration_get_infoW for instance. It owns nothing.
inline GX_REGINFO new_registration() {
  GX_REGINFO record{};
  GXS_initialize_reginfo(&record);
  return record;
}

}  // namespace kob

#endif  // KOB_CLIENT_LAYER_REGISTRATION_H_
