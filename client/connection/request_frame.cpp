#include "client/connection/request_frame.h"

#include <utility>

#include "client/connection/request.h"
#include "client/connection/server_programs.h"

using namespace kob;

namespace {

// To which server this thread has sent a command since it last ended a request. The command knows
// only the channel, and the connection that it belongs to is told at the end.
thread_local const CHANLSYS* asked = nullptr;

}  // namespace

void GXS_clear_connection_error(GX_CONNECTION* connection) {
  if (!check_handle(connection, kAnyConnection)) clear(&connection->state->error);
}

int32_t GXS_srvr_command(CHANLSYS* channel, int32_t command) {
  if (!channel) return GXE_NULL_POINTER;
  const int32_t status = CH_write_command(channel, command);
  if (status == GXE_SUCCESS) asked = channel;
  return status == GXE_FAILED ? GXE_NETWORK_IO : status;
}

int32_t GXS_connection_return(GX_CONNECTION* connection, int32_t status, int32_t flag) {
  if (status == GXE_BAD_CONNECTION || check_handle(connection, kAnyConnection)) return status;
  Connection& state = *connection->state;
  if (std::exchange(asked, nullptr) == state.channel()) state.last_command_time = steady_seconds();
  keep_error(&state, status);
  if (flag) note_outcome(&state, status);
  GXS_concurrency_unlock(connection);
  return status;
}
