#include "client/connection/dbms_id.h"

#include "base/system/connect_string.h"

int32_t GXS_get_dbms_id(GX_CONNECTION* handle, int32_t* dbms_id) try {
  if (!dbms_id) return GXE_NULL_POINTER;
  *dbms_id = kob::kUnknownDbms;
  GX_RELEASE release;
  if (int32_t status = GX_connection_get_releaseW(handle, &release)) return status;
  *dbms_id = kob::dbms_from_description(kob::view(release.desc));
  return GXE_SUCCESS;
} catch (const std::bad_alloc&) {
  return GXE_OUT_OF_MEMORY;
}
