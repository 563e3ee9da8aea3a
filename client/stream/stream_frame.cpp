#include "client/stream/stream_frame.h"

#include "client/connection/server_programs.h"
#include "client/stream/stream.h"

using namespace kob;

void GXS_clear_stream_error(GX_STREAM* stream) {
  if (Stream* found = find_stream(stream)) found->error = {};
}

int32_t GXS_stream_return(GX_STREAM* stream, int32_t status, int32_t flag) {
  Stream* found = status == GXE_STREAM_NOT_FOUND ? nullptr : find_stream(stream);
  if (!found) return status;
  found->error.kob_error = status;
  if (status != GXE_SUCCESS) GX_error_get_stringW(status, found->error.err_msg1);
  GX_CONNECTION* const connection = stream->connection;
  if (!connection) return status;
  if (flag && (status == GXE_NOT_STARTED || status == GXE_BAD_CONNECTION)) {
    stream->connection = nullptr;
    return status;
  }
  if (flag && connection->state) note_outcome(connection->state.get(), status);
  GXS_concurrency_unlock(connection);
  return status;
}
