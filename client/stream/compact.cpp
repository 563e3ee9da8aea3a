// Gives the room that rows have left behind back to the disk.
#include "base/system/connect_string.h"
#include "client/connection/dbms_id.h"
#include "client/stream/sql_question.h"
#include "client/trace/traced.h"
#include "kob/database.h"

namespace kob {
namespace {

// The connection gets the stream's error record also after a success, as "Success".
int32_t compact(GX_CONNECTION* handle) {
  if (int32_t status = check_handle(handle, kAnyConnection)) return status;
  int32_t dbms = 0;
  if (int32_t status = GXS_get_dbms_id(handle, &dbms)) return status;
  if (dbms != kSqlite) return told_by(handle, GXE_DBMS_UNSUPPORTED);
  return any_request(handle, [&](Request& r) {
    OwnStream stream;
    const int32_t status = run_question(handle, u"VACUUM main", &stream);
    keep_error(r, stream.get());
    return status;
  });
}

}  // namespace
}  // namespace kob

int32_t GX_database_compact(GX_CONNECTION* handle) {
  return TRACED(kob::compact(handle), ADR(handle));
}
