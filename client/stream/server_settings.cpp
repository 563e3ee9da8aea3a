// Settings of a stream that only the server's side of it has.
#include "client/stream/stream.h"
#include "client/trace/traced.h"
#include "kob/stream_server.h"

namespace kob {
namespace {

// Nobody can ask what was set before. So the server's stream must not be used again by whoever
// makes the next one, and would have it unknowingly.
int32_t set(Stream& stream, Request& r, Command command, int32_t value) {
  const int32_t status = r.call(command, stream.id, value);
  if (!status) stream.is_stale = true;
  return status;
}

int32_t set_cursor_type(GX_STREAM* handle, int32_t type) {
  return any_stream_call(handle, [&](Stream& stream, Request& r) {
    constexpr int32_t kFirstRelease = 103005;
    if (int32_t status = r.needs(kFirstRelease)) return status;
    if (type < 1 || type > 3) return GXE_INVALID_PARAMETER;
    return r.driver() ? GXE_DBMS_UNSUPPORTED : set(stream, r, Command::StreamSetCursorType, type);
  });
}

int32_t set_edit_mode(GX_STREAM* handle, Command command, int32_t on) {
  return stream_call(handle, [&](Stream& stream, Request& r) {
    return stream.status == kInactive ? set(stream, r, command, on) : GXE_OUT_OF_SEQUENCE;
  });
}

}  // namespace
}  // namespace kob

using namespace kob;

int32_t GX_stream_set_cursor_type(GX_STREAM* stream, int32_t cursor_type) {
  return TRACED(set_cursor_type(stream, cursor_type), ADR(stream), IN(cursor_type));
}
int32_t GX_stream_set_schema_edit_mode(GX_STREAM* stream, int32_t schema_edit_enabled) {
  return TRACED(set_edit_mode(stream, Command::StreamSetSchemaEditMode, schema_edit_enabled),
                ADR(stream), IN_AS(bool, schema_edit_enabled));
}
int32_t GX_stream_set_sync_deletes(GX_STREAM* stream, int32_t has_deletes) {
  return TRACED(set_edit_mode(stream, Command::StreamToggleSyncDelete, has_deletes), ADR(stream),
                IN_AS(bool, has_deletes));
}
