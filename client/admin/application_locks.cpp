/*
 * Takes and releases named application locks with a request to the server. Both entry points share
 * one template, which first looks at the DBMS, then at the numbers, and only then sends the
 * command. Where the DBMS isn't in the list, the answer is success without a call, even for a
 * wrong type or mode.
 */
#include "base/system/dbms.h"
#include "client/connection/request.h"
#include "client/trace/traced.h"
#include "kob/lock.h"

using namespace kob;

namespace {

bool has_locks(int32_t dbms) {
  return dbms == kOracle || dbms == kSqlServer || dbms == kDb2 || dbms == kPostgresql ||
         dbms == kHana;
}

template <class... Timeout>
int32_t lock(GX_CONNECTION* connection, Command command, int32_t type, int32_t mode,
             const WChar* name, Timeout... timeout) {
  return request(connection, [&](Request& r) {
    if (!has_locks(r.connection().dbms_id)) return GXE_SUCCESS;
    const bool is_known = (type == 1 || type == 2) && (mode == 1 || mode == 2);
    // A release passes no timeout, and the fold over an empty pack is false, so type and mode
    // alone decide. For a get, -1 passes and -2 is refused.
    if (!is_known || ((timeout < -1) || ...)) return GXE_INVALID_PARAMETER;
    return r.call(command, type, mode, timeout..., name ? name : u" ");
  });
}

}  // namespace

int32_t GX_applock_get(GX_CONNECTION* connection, int32_t type, int32_t mode, int32_t timeout,
                       const WChar* guid) {
  return TRACED(lock(connection, Command::GetAppLock, type, mode, guid, timeout), ADR(connection),
                IN(type), IN(mode), IN(timeout), IN(guid));
}
int32_t GX_applock_release(GX_CONNECTION* connection, int32_t type, int32_t mode,
                           const WChar* guid) {
  return TRACED(lock(connection, Command::ReleaseAppLock, type, mode, guid), ADR(connection),
                IN(type), IN(mode), IN(guid));
}
