#include "client/stream/stream.h"

#include <cstring>
#include <deque>
#include <utility>

#include "base/geometry/tq.h"
#include "base/protocol/row_transfer.h"
#include "base/system/empty_list.h"
#include "base/system/process_mutex.h"
#include "client/connection/no_server.h"
#include "client/connection/server_programs.h"
#include "client/stream/input_shape.h"
#include "client/stream/values.h"
#include "client/trace/traced.h"

namespace kob {
namespace {

// Handles that no connection has any more. They are used again but never freed.
class SpareHandles {
 public:
  GX_STREAM* take() {
    const std::lock_guard guard(mutex_);
    // Programs free streams behind their connection. That would end the stream of somebody else who
    // has got the handle meanwhile.
    constexpr size_t kResting = 10'000;
    if (spare_.size() < kResting) return &all_.emplace_back();
    GX_STREAM* handle = spare_.front();
    spare_.pop_front();
    return handle;
  }
  void give_back(GX_STREAM* handle) {
    const std::lock_guard guard(mutex_);
    spare_.push_back(handle);
  }

 private:
  ProcessMutex mutex_;
  std::deque<GX_STREAM> all_;
  std::deque<GX_STREAM*> spare_;  // the one that rested longest first
};
SpareHandles& spare_handles() {
  static SpareHandles* of_process = new SpareHandles;  // threads may still ask at the end
  return *of_process;
}

// --- Creation and end ---

int32_t make_block(Stream& stream, CHANLSYS* channel, int32_t threshold, int32_t size,
                   int32_t rows) {
  SB_BUFFER* block = nullptr;
  const int32_t status = SB_init(SB_RECEIVE, threshold, size, rows, SB_NATIVE, channel, &block);
  stream.block.reset(block);
  return for_client(status);
}

// A new cursor on the server, with the sizes of blocks that it wants.
int32_t open_stream(Request& r, GX_STREAM** result) {
  int32_t id = 0, threshold = 0, size = 0, rows = 0, raster_size = 0;
  auto state = std::make_unique<Stream>(r.handle());
  if (r.driver()) {
    if (int32_t status = r.driver()->stream_create(&id, &threshold, &size, &rows, &raster_size))
      return status;
  } else {
    if (int32_t status = r.send(Command::CreateStream)) return status;
    if (CH_read_long(r.channel(), &id)) return GXE_NETWORK_IO;
    if (id <= 0) return id ? id : GXE_FAILED;
    if (int32_t status = r.receive(out(&threshold), out(&size), out(&rows), out(&raster_size)))
      return status;
    if (int32_t status = make_block(*state, r.channel(), threshold, size, rows)) return status;
  }
  state->id = id;
  state->raster_buffer_size = raster_size;
  GX_STREAM* handle = spare_handles().take();
  handle->state = std::move(state);
  handle->connection = r.handle();
  r.connection().streams.push_back(handle);
  *result = handle;
  return GXE_SUCCESS;
}

int32_t create(GX_CONNECTION* handle, GX_STREAM** stream) {
  empty_list(stream);
  return any_request(handle, [&](Request& r) {
    if (!stream) return GXE_NULL_POINTER;
    for (GX_STREAM* candidate : r.connection().streams) {
      if (is_live(candidate)) continue;
      candidate->tag = kLiveStream;
      *stream = candidate;
      return GXE_SUCCESS;
    }
    if (int32_t status = open_stream(r, stream)) return status;
    (*stream)->tag = kLiveStream;
    return GXE_SUCCESS;
  });
}

void drop(GX_STREAM* handle, Connection& connection) {
  std::erase(connection.streams, handle);
  handle->tag = 0;
  handle->state.reset();
  spare_handles().give_back(handle);
}

// Ends the cursor, too. A server that refuses keeps the stream.
int32_t destroy(GX_STREAM* handle, Request& r) {
  Stream& stream = *handle->state;
  const int32_t flushed = flush_pending_writes(stream, r);
  if (flushed == GXE_NETWORK_IO) return flushed;
  if (int32_t status = r.driver() ? r.driver()->stream_free(stream.id)
                                  : r.call(Command::DeleteStream, stream.id)) {
    return status;
  }
  const int32_t returned = return_row_ids(stream, r);
  drop(handle, r.connection());
  return returned ? returned : flushed;
}

int32_t resting_streams(const Connection& connection) {
  return static_cast<int32_t>(
      std::ranges::count_if(connection.streams, [](const GX_STREAM* s) { return !is_live(s); }));
}

constexpr int32_t kKeepSettings = 1 << 30;  // in the pool size: streams rest with their settings

int32_t pool_size_of(const Connection& connection) {
  return connection.own_pool_size.value_or(connection.pool_size);
}

int32_t give_back(GX_STREAM* handle, Request& r) {
  const int32_t pool = pool_size_of(r.connection());
  if (handle->state->is_stale || resting_streams(r.connection()) > (pool & ~kKeepSettings))
    return destroy(handle, r);
  const int32_t status = close_stream(*handle->state, r, !(pool & kKeepSettings), kDropRows);
  handle->tag = 0;
  return status;
}

// Programs free their streams before they ask what went wrong: the connection's error record is
// still that of the failure before.
int32_t free_stream(GX_STREAM* handle) {
  GX_CONNECTION* connection = connection_of(handle);
  if (!connection) return GXE_STREAM_NOT_FOUND;
  const ConnectionLock lock(connection, kAnyConnection);
  if (lock.status()) return lock.status();
  if (!find_stream_of(connection, handle)) return GXE_STREAM_NOT_FOUND;
  RecordFrame frame(connection, kOldRecord);
  Request r(connection);
  return frame.end(give_back(handle, r), false);
}

int32_t close(GX_STREAM* handle, int32_t reset) {
  return any_stream_call(handle, [&](Stream& stream, Request& r) {
    return close_stream(stream, r, reset, kKeepRows);
  });
}

// --- Rows that wait for the server ---

int32_t store_rows(GX_CONNECTION* handle) {
  return GXS_flush_write_streams(handle, true, true);
}
void before_rollback(GX_CONNECTION* handle) {
  // The ids may have been reserved in the transaction, and others can get them behind it.
  Request r(handle);
  for (GX_STREAM* stream : handle->state->streams) {
    return_row_ids(*stream->state, r);
    stream->state->ids_left = 0;
    stream->state->next_id = 0;
  }
}
void end_streams(Connection* connection) {
  while (!connection->streams.empty()) drop(connection->streams.back(), *connection);
}
void move_streams(Connection* connection, GX_CONNECTION* to) {
  for (GX_STREAM* stream : connection->streams) {
    stream->state->connection = stream->connection = to;
    // A connection that rests needs no threads, and the server forgets its queries.
    if (!to && stream->state->raster) stream->state->raster->end_query();
  }
}
void before_end(GX_CONNECTION* handle) {
  // Rows that were accepted into a block are the server's, also when nobody closes their stream.
  const Connection& connection = *handle->state;
  if (!connection.channel_lost && !connection.dbms_broken)
    GXS_flush_write_streams(handle, false, true);
  end_streams(handle->state.get());
}

void keep_refusal(GX_STREAM* handle, int32_t status) {
  if (status == GXE_NETWORK_IO) return;  // see tell() in request.cpp
  GX_CONNECTION* connection = connection_of(handle);
  if (!connection) return;
  const ConnectionLock lock(connection, kAnyConnection);
  const Stream* stream = lock.status() ? nullptr : find_stream_of(connection, handle);
  if (!stream || stream->error.kob_error == status) return;  // it is there, with more to say
  any_stream_call(handle, [status](Stream&, Request&) { return status; });
}

trace::ShownStream shown(const GX_STREAM* handle) {
  GX_CONNECTION* connection = connection_of(handle);
  if (!connection) return {};
  const ConnectionLock lock(connection, kAnyConnection, ConnectionLock::kCallOfAnyThread);
  const Stream* stream = lock.status() ? nullptr : find_stream_of(connection, handle);
  if (!stream) return {};
  return {stream->id,         stream->operation,      stream->status,      stream->row.num_columns,
          stream->connection, stream->buffered_write, stream->logfile_only};
}

// Of an older stream specification. Those that rest go at once, those in use when they are freed.
void end_old_streams(Request& r) {
  const std::vector<GX_STREAM*> streams = r.connection().streams;
  for (GX_STREAM* stream : streams) {
    if (find_stream(stream)) {
      stream->state->is_stale = true;
    } else {
      destroy(stream, r);
    }
  }
}
// Of those that the user has not freed nobody else would ever hear, and a pooled connection lives
// as long as its process.
void end_streams_of_user(GX_CONNECTION* handle) {
  Request r(handle);
  const std::vector<GX_STREAM*> streams = r.connection().streams;
  for (GX_STREAM* stream : streams)
    if (is_live(stream)) destroy(stream, r);
  if (handle->state->own_pool_size) end_old_streams(r);
}

const bool hooks_are_set = [] {
  refusal_hooks.by_stream = keep_refusal;
  connection_hooks.store_rows = store_rows;
  connection_hooks.before_rollback = before_rollback;
  connection_hooks.after_rollback = drop_undone_rows;
  connection_hooks.before_end = before_end;
  connection_hooks.move_streams = move_streams;
  connection_hooks.end_streams = end_streams;
  connection_hooks.end_streams_of_user = end_streams_of_user;
  trace::handles.stream = shown;
  return true;
}();

int32_t get_ext_error(GX_STREAM* handle, GX_ERROR* error) {
  GX_CONNECTION* connection = connection_of(handle);
  if (!connection) return GXE_STREAM_NOT_FOUND;
  if (!error) return GXE_NULL_POINTER;
  const ConnectionLock lock(connection, kAnyConnection);
  if (lock.status()) return lock.status();
  const Stream* stream = find_stream_of(connection, handle);
  if (!stream) return GXE_STREAM_NOT_FOUND;
  if (stream->error.err_msg1[0]) {  // it was found on this side
    *error = stream->error;
    return GXE_SUCCESS;
  }
  return complete_error(
      stream->connection, stream->error, error,
      [&](const NoServerDriver& driver) { return driver.stream_get_ext_error(stream->id, error); },
      Command::GetstreamError, stream->id);
}

// --- How much streams gather ---

int32_t get_spec(GX_CONNECTION* handle, GX_STREAM_SPEC* spec) {
  return any_request(handle, [&](Request& r) {
    if (!spec) return GXE_NULL_POINTER;
    if (r.driver()) return r.driver()->get_stream_spec(spec);
    if (int32_t status = r.send(Command::GetStreamSpec)) return status;
    int32_t values[10];
    for (int32_t& value : values)
      if (CH_read_long(r.channel(), &value)) return GXE_NETWORK_IO;
    memcpy(spec, values, sizeof *spec);
    return GXE_SUCCESS;
  });
}

int32_t set_spec(GX_CONNECTION* handle, const GX_STREAM_SPEC* spec) {
  return any_request(handle, [&](Request& r) {
    if (!spec) return GXE_NULL_POINTER;
    if (r.driver()) {
      const int32_t status = r.driver()->set_stream_spec(spec);
      if (!status) r.connection().own_pool_size = spec->pool_size;
      return status;
    }
    const int32_t status =
        r.call(Command::SetStreamSpec, spec->min_size, spec->max_size, spec->min_objects,
               spec->max_array_size, spec->attribute_bytes, spec->shape_point_bytes,
               spec->blob_byte, spec->max_bytes_per_blob, spec->pool_size, spec->extra_value);
    if (status == GXE_NETWORK_IO) return status;
    r.connection().own_pool_size = spec->pool_size;
    end_old_streams(r);
    return status;
  });
}

}  // namespace

void end_stream_call(Stream* stream, int32_t status) {
  Connection& connection = *stream->connection->state;
  if (status != GXE_SUCCESS) {
    stream->error.kob_error = status;  // its text is looked up when somebody asks for it
    if (status == GXE_STREAM_IN_PROGRESS) explain(*stream, "GX_stream_close first");
    add_refusal(&stream->error, status);
    note_outcome(&connection, status);
  }
}

// --- The definition and the row -----------------------------------------------------------------

int32_t Stream::allocate_row() {
  if (int32_t status = GXS_allocate_row_pointers(&row, 0)) return for_client(status);
  for (int16_t i = 0; i < row.num_columns; ++i) {
    row.indicators[i] = GX_VALUE_NULL;
    if (row.columns[i].kob_type != GX_SHAPE_TYPE || !row.entity_flags) continue;
    if (int32_t status =
            give_attachments(row.entity_flags[i], static_cast<GX_SHAPE*>(row.buffers[i])))
      return status;
  }
  return GXE_SUCCESS;
}

void Stream::use_block_for(uint16_t type) {
  SB_reset(block.get());
  SB_set_type(block.get(), type);
}

void free_row(GX_STREAM_ROW* row) {
  GXS_free_row_pointers(row);
  std::free(row->columns);
  std::free(row->entity_flags);
  *row = {};
}

void Stream::forget_row() {
  free_row(&row);
  columns.clear();
  bound_columns.clear();
}

// Applications close a stream behind each row that they fetch by its id, and mostly the server has
// nothing to do for it.
static int32_t close_on_server(Stream& stream, Request& r, bool reset) {
  if (r.driver()) return r.driver()->stream_close(stream.id, reset);
  const int64_t& requests = r.connection().num_requests;
  const bool is_closed = std::exchange(stream.fetched.is_whole, false);
  if (is_closed && (!reset || stream.reset_at == requests)) return GXE_SUCCESS;
  const int32_t status = r.call(Command::CloseStream, stream.id, int32_t{reset});
  if (reset && !status) stream.reset_at = requests;
  return status;
}

int32_t close_stream(Stream& stream, Request& r, bool reset, WaitingRows rows) {
  if (stream.raster) stream.raster->end_query();
  const int32_t flushed = flush_pending_writes(stream, r);
  if (flushed == GXE_NETWORK_IO) return flushed;
  if (flushed == GXE_LOCK_CONFLICT && rows == kKeepRows && !SB_is_empty(stream.block.get()))
    return flushed;
  if (return_row_ids(stream, r)) return GXE_NETWORK_IO;
  const int32_t status = close_on_server(stream, r, reset);
  SB_reset(stream.block.get());
  stream.rest_row();
  stream.forget_definition();
  stream.refused = 0;
  stream.registration_id = 0;
  if (reset) {
    stream.status = kInactive;
    stream.operation = kNoOperation;
    stream.buffered_write = stream.logfile_only = stream.reads_state = false;
    stream.has_new_filters = false;
    stream.masks.clear();
    stream.output_coordref.reset();
    stream.output_transformation.reset();
    stream.converts_dimensions = false;
  } else if (stream.status != kInactive) {
    stream.status = kClosed;
  }
  // Rows that the server refused are lost: nobody may take this for success.
  return status ? status : flushed;
}

}  // namespace kob

using namespace kob;

int32_t GXS_stream_ok(GX_STREAM* stream) {
  GX_CONNECTION* connection = connection_of(stream);
  if (!connection) return GXE_STREAM_NOT_FOUND;
  if (int32_t status = GXS_connection_ok(connection)) return status;
  if (find_stream_of(connection, stream)) return GXE_SUCCESS;
  GXS_concurrency_unlock(connection);  // it went while this thread waited
  return GXE_STREAM_NOT_FOUND;
}

int32_t GX_stream_create(GX_CONNECTION* handle, GX_STREAM** stream) {
  return TRACED(create(handle, stream), ADR(handle), NEW(stream));
}

int32_t GX_stream_free(GX_STREAM* stream) {
  return TRACED(free_stream(stream), ADR(stream));
}

int32_t GX_stream_close(GX_STREAM* stream, int32_t reset) {
  return TRACED(close(stream, reset), ADR(stream), IN_AS(bool, reset));
}

int32_t GX_stream_get_connection(GX_STREAM* stream, GX_CONNECTION** stream_handle) {
  empty_list(stream_handle);
  const auto get = [&](const Stream& found, Request&) {
    if (!stream_handle) return GXE_NULL_POINTER;
    *stream_handle = found.connection;
    return GXE_SUCCESS;
  };
  return TRACED(stream_call(stream, get, kAnyConnection), ADR(stream), NEW(stream_handle));
}

int32_t GX_stream_in_progress(GX_STREAM* stream, int32_t* in_progress) {
  const auto get = [&](const Stream& found, Request&) {
    if (!in_progress) return GXE_NULL_POINTER;
    *in_progress = found.status > kInactive;
    return GXE_SUCCESS;
  };
  return TRACED(stream_call(stream, get, kAnyConnection), ADR(stream), OUT_AS(bool, in_progress));
}

int32_t GX_stream_get_ext_errorW(GX_STREAM* stream, GX_ERROR* err) {
  return TRACED(get_ext_error(stream, err), ADR(stream), OUT(err));
}

int32_t GX_connection_get_stream_spec(GX_CONNECTION* handle, GX_STREAM_SPEC* spec) {
  return TRACED(get_spec(handle, spec), ADR(handle), OUT(spec));
}

int32_t GX_connection_set_stream_spec(GX_CONNECTION* handle, const GX_STREAM_SPEC* spec) {
  return TRACED(set_spec(handle, spec), ADR(handle), IN(spec));
}
