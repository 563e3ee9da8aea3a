#include "client/connection/request.h"

#include <cstring>
#include <ctime>
#include <new>

#include "base/geometry/tq.h"

namespace kob {

ConnectionHooks connection_hooks;

static void empty(GX_ERROR* error) {
  error->kob_error = error->ext_error = 0;
  error->err_msg1[0] = error->err_msg2[0] = 0;  // the rest of 9 KB is nobody's business
}

void clear(GX_ERROR* error) {
  empty(error);
  TqsForgetReason();
}

void add_refusal(GX_ERROR* error, int32_t status) {
  char reason[256] = "";
  if (error->err_msg2[0] || TqsGetReason(status, reason, sizeof reason)) return;
  try {
    put(error->err_msg2, widen(reason).value_or(Text()));
  } catch (const std::bad_alloc&) {
    // A call ends, and must do so without memory, too: the reason is missing then.
  }
}

int64_t steady_seconds() {
  timespec now;
  clock_gettime(CLOCK_MONOTONIC_COARSE, &now);
  return now.tv_sec + 1;  // 0 has a meaning of its own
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

void keep_error(Connection* connection, int32_t status) {
  if (status >= 0) return;
  GX_ERROR& error = connection->error;
  // What a question on the way was refused for explains nothing else. A reason belongs to its
  // status.
  if (error.kob_error != status) empty(&error);
  error.kob_error = status;
  if (error.err_msg1[0]) return;
  GX_error_get_stringW(status, error.err_msg1);
  add_refusal(&error, status);
}

RecordFrame::RecordFrame(GX_CONNECTION* handle, Record record) : handle_(handle) {
  Connection& connection = *handle->state;
  if ((handle->open_calls.is_question() || record == kOldRecord) && connection.error.kob_error)
    before_ = connection.error;
  clear(&connection.error);
}

RecordFrame::~RecordFrame() {
  Connection& connection = *handle_->state;
  GX_ERROR& error = connection.error;
  if (status_ < 0) {
    keep_error(&connection, status_);
  } else if (before_ && !tells_anyway_) {
    error = *before_;
  } else if (error.kob_error && !tells_anyway_) {
    clear(&error);  // a question that was asked on the way has failed
  }
  note_outcome(&connection, status_);
}

void tell(GX_CONNECTION* handle, int32_t status) {
  // A request has told this already. Another thread may have ended its connection for that, and
  // nobody looks behind the handle again. While another one works, the record is for that.
  if (status == GXE_NETWORK_IO || status == GXE_CONNECTION_BUSY) return;
  const ConnectionLock lock(handle, kAnyConnection);
  if (lock.status() || handle->state->error.kob_error == status) return;
  clear(&handle->state->error);
  keep_error(handle->state.get(), status);
}

static const bool refusals_are_kept = [] {
  refusal_hooks.by_connection = tell;
  return true;
}();

int32_t Request::begin(Command command) {
  if (!channel()) return GXE_NOT_WITHOUT_SERVER;  // a driver should have been asked
  has_begun_ = true;
  exceptions_before_ = std::uncaught_exceptions();
  // What is left of an answer would be taken for the next one.
  if (!channel()->end->out->hold() || CMEM_data_waiting(channel()->end)) return lose();
  if (CH_write_command(channel(), static_cast<int32_t>(command))) return lose();
  connection().last_command_time = steady_seconds();
  ++connection().num_requests;
  return GXE_SUCCESS;
}

int32_t Request::finish(int32_t status) {
  Slot& out = *channel()->end->out;
  if (status == GXE_SUCCESS) return out.publish() ? GXE_SUCCESS : lose();
  if (!out.take_back() || out.is_closed()) return lose(status);
  return for_client(status);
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
  return for_client(reason) == GXE_OUT_OF_MEMORY ? GXE_OUT_OF_MEMORY : GXE_NETWORK_IO;
}

}  // namespace kob
