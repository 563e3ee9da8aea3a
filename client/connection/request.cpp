#include "client/connection/request.h"

#include <cstring>
#include <ctime>

namespace kob {

ConnectionHooks connection_hooks;

void clear(GX_ERROR* error) {
  error->kob_error = error->ext_error = 0;
  error->err_msg1[0] = error->err_msg2[0] = 0;  // the rest of 9 KB is nobody's business
}

void note_outcome(Connection* connection, int32_t status) {
  constexpr int32_t kFirstWarning = -1000;
  if (status == GXE_NETWORK_IO) {
    connection->channel_lost = true;
  } else if (status == GXE_DBMS_UNREACHABLE) {
    connection->dbms_broken = true;
  } else if (status != GXE_SUCCESS && status != GXE_STREAM_FINISHED && status >= kFirstWarning) {
    connection->last_command_time = 0;
  }
}

void end_request(GX_CONNECTION* handle, int32_t status) {
  Connection& connection = *handle->state;
  if (status < 0) {
    connection.error.kob_error = status;
    if (!connection.error.err_msg1[0]) GX_error_get_stringW(status, connection.error.err_msg1);
  }
  note_outcome(&connection, status);
}

int32_t Request::begin(Command command) {
  if (!channel()) return GXE_NOT_WITHOUT_SERVER;  // a driver should have been asked
  has_begun_ = true;
  exceptions_before_ = std::uncaught_exceptions();
  if (!channel()->end->out->hold()) return lose();
  if (CH_write_command(channel(), static_cast<int32_t>(command))) return lose();
  connection().last_command_time = std::time(nullptr);
  return GXE_SUCCESS;
}

int32_t Request::finish(int32_t status) {
  Slot& out = *channel()->end->out;
  if (status == GXE_SUCCESS) return out.publish() ? GXE_SUCCESS : lose();
  if (!out.take_back() || out.is_closed()) return lose(status);
  return status == kNoMemory ? GXE_OUT_OF_MEMORY : status;
}

void Request::break_off() {
  if (channel()->end->out->is_holding()) {
    finish(kNoMemory);
  } else {
    lose();
  }
}

int32_t Request::lose(int32_t reason) {
  close_link(channel());
  connection().channel_lost = true;
  return reason == kNoMemory || reason == GXE_OUT_OF_MEMORY ? GXE_OUT_OF_MEMORY : GXE_NETWORK_IO;
}

}  // namespace kob
