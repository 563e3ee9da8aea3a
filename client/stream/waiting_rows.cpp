// What streams keep on this side for the server: rows that wait in their blocks, and ids that it
// has reserved for rows to come.
#include <utility>

#include "base/protocol/row_transfer.h"
#include "client/connection/no_server.h"
#include "client/stream/stream.h"

namespace kob {

int32_t flush_pending_writes(Stream& stream, Request& r) {
  if (!stream.can_buffer_rows() || !stream.buffered_write || stream.status != kExecute)
    return GXE_SUCCESS;
  const int32_t first = r.call(Command::FlushBufferedWrites, stream.id);
  if (first == GXE_NETWORK_IO) return first;
  int32_t status = GXE_SUCCESS, second = 0;
  if (first == GXE_SUCCESS) status = SB_send_buffer(r.channel(), stream.block.get());
  if (!status) status = CH_read_long(r.channel(), &second);
  // While others hold the table the server takes no rows, which it may know only when it has seen
  // them. They wait for the next flush.
  const bool is_conflict = !status && second == GXE_LOCK_CONFLICT;
  if (!is_conflict) SB_reset(stream.block.get());
  if (status) return GXE_NETWORK_IO;
  // Rows that were refused before they were sent are lost, whatever the server says in the end. Why
  // is told when the rest has gone, since a conflict asks the caller to try again.
  const bool waits = is_conflict && stream.refused != second;
  const int32_t refused = waits ? 0 : std::exchange(stream.refused, 0);
  return refused ? refused : second ? second : first;
}

void drop_undone_rows(GX_CONNECTION* handle) {
  Request r(handle);
  for (GX_STREAM* other : handle->state->streams) {
    Stream& stream = *other->state;
    if (!stream.writes_rows()) continue;
    const int32_t rows = SB_get_object_count(stream.block.get());
    const bool can_be_wanted = r.channel() && (rows || stream.refused);
    if (can_be_wanted &&
        r.call(Command::SetWriteMode, stream.id, behind_rollback(rows)) == GXE_NEEDS_TRANSACTION)
      continue;
    stream.refused = 0;
    SB_reset(stream.block.get());
  }
}

int32_t return_row_ids(Stream& stream, Request& r) {
  if (stream.operation != kInsertRow || !stream.registration_id || stream.ids_left < 1)
    return GXE_SUCCESS;
  const int64_t left = std::exchange(stream.ids_left, 0);
  const uint64_t next = std::exchange(stream.next_id, 0);
  if (int32_t status = r.send(Command::RowIdsReturnRange, stream.registration_id,
                              sized(left, kWideIds), sized(static_cast<int64_t>(next), kWideIds)))
    return status;
  int32_t ignored = 0;
  return r.receive(out(&ignored));
}

}  // namespace kob

using namespace kob;

int32_t GXS_flush_write_streams(GX_CONNECTION* connection, int32_t stop, int32_t return_ids) {
  Request r(connection);
  for (GX_STREAM* stream : connection->state->streams) {
    int32_t status = flush_pending_writes(*stream->state, r);
    if (return_ids && !(status && stop)) {
      const int32_t returned = return_row_ids(*stream->state, r);
      if (!status) status = returned;
    }
    if (status && stop) return status;
  }
  return GXE_SUCCESS;
}
int32_t GXS_reset_write_streams(GX_CONNECTION* connection) {
  for (GX_STREAM* stream : connection->state->streams) {
    stream->state->refused = 0;
    if (stream->state->writes_rows()) SB_reset(stream->state->block.get());
  }
  return GXE_SUCCESS;
}
