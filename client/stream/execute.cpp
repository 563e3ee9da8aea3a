// Executing a stream: one more row is written, or a query begins.
#include <algorithm>
#include <utility>

#include "base/protocol/row_transfer.h"
#include "base/protocol/row_values.h"
#include "base/system/dbms.h"
#include "base/system/environment.h"
#include "client/connection/dbms_id.h"
#include "client/connection/kept_answers.h"
#include "client/connection/no_server.h"
#include "client/stream/define.h"
#include "client/stream/file_rows.h"
#include "client/stream/gather_row.h"
#include "client/stream/input_shape.h"
#include "client/stream/parameters.h"
#include "client/stream/raster_rows.h"
#include "client/stream/values.h"
#include "client/trace/traced.h"

namespace kob {
namespace {

// --- Rows to the server ---

int32_t write_objects(Stream& stream, Request& r, int16_t first) {
  // Starts at a given column, so that put_objects can send just those objects that found no room
  // in the block. Null objects are skipped, and each of the others goes as its length followed by
  // its bytes.
  for (int16_t i = first; i < stream.row.num_columns; ++i) {
    if (!is_large_object(stream.definition(i).kob_type) ||
        stream.row.indicators[i] != GX_VALUE_PRESENT)
      continue;
    const auto* object = static_cast<const GX_BLOB_INFO*>(stream.row.values[i]);
    if (CH_write_long(r.channel(), object->blob_length) ||
        GXS_write_direct_blob(r.channel(), object))
      return GXE_NETWORK_IO;
  }
  return GXE_SUCCESS;
}

// What was begun must go whole: the server waits for the rest.
int32_t lose_unless_sent(Request& r, int32_t status) {
  return status ? r.lose(status) : GXE_SUCCESS;
}

// SB_OBJECTS_FOLLOW is no error: the row itself is out, and its large objects must now be written
// behind it.
int32_t write_row(Stream& stream, Request& r) {
  const int32_t status = GXS_write_out_of_band_row(r.channel(), &stream.row, 0);
  return status == SB_OBJECTS_FOLLOW ? write_objects(stream, r, 0) : status;
}

// Sends the rows of the block and begins it anew. A refusal is that of a block before: the rows of
// this one still wait.
int32_t send_block(Stream& stream, Request& r, Command command) {
  // On a refusal the block is left untouched, so the same call can be made once more. Once the
  // server has agreed, the block is emptied whether or not sending it succeeds.
  if (int32_t status = r.call(command, stream.id)) return status;
  const int32_t sent = lose_unless_sent(r, SB_send_buffer(r.channel(), stream.block.get()));
  SB_reset(stream.block.get());
  return sent;
}

// Puts the objects of the row just buffered behind it in the block. If those of columns 2 and 5
// are present and the second finds no room, the block goes out with the row and the object of
// column 2, and that of column 5 is written straight to the channel.
int32_t put_objects(Stream& stream, Request& r, Command command) {
  SB_BUFFER* block = stream.block.get();
  for (int16_t i = 0; i < stream.row.num_columns; ++i) {
    if (!is_large_object(stream.definition(i).kob_type) ||
        stream.row.indicators[i] != GX_VALUE_PRESENT)
      continue;
    const auto* object = static_cast<const GX_BLOB_INFO*>(stream.row.values[i]);
    const int32_t status = SB_put_blob(object->blob_length, object->blob_buffer, i, 3, block);
    if (status == SB_FULL) {
      // The row is in the block and goes with it. A refusal is told to the next one.
      stream.refused = send_block(stream, r, command);
      // The first refusal concerned an earlier block and is kept for the next row, so this block
      // is offered again. Only a second refusal is returned at once.
      const int32_t sent = stream.refused ? send_block(stream, r, command) : GXE_SUCCESS;
      // The row in the block lacks its remaining objects and must not be sent later without them.
      if (sent) SB_reset(block);
      return sent ? sent : lose_unless_sent(r, write_objects(stream, r, i));
    }
    if (status != GXE_SUCCESS) return status;
  }
  return GXE_SUCCESS;
}

int32_t buffer_row(Stream& stream, Request& r, Command command) {
  // Tells a refusal kept by put_objects exactly once. The row at hand is not buffered then, and
  // the caller gets the status instead.
  if (int32_t status = std::exchange(stream.refused, 0)) return status;
  SB_BUFFER* block = stream.block.get();
  int32_t status = SB_put_row(&stream.row, 0, block, 0);
  if (status == SB_FULL) {
    if (int32_t sent = send_block(stream, r, command)) return sent;
    status = SB_put_row(&stream.row, 0, block, 0);
    // The block has just been emptied, so a row that still finds no room would never fit, and
    // trying further would not end.
    if (status == SB_FULL) return GXE_FAILED;
  }
  // Such a row travels outside the block. The block goes first, with the rows before it and this
  // row's header, and the row follows on the channel, so the order of rows is kept.
  if (status == SB_OUT_OF_BAND) {
    const int32_t sent = send_block(stream, r, command);  // only its header
    if (!sent) return lose_unless_sent(r, write_row(stream, r));
    SB_reset(block);  // the header must never go without the row, which is refused
    return sent;
  }
  // Both results that are not errors have been dealt with by now, so what is left can be turned
  // into a status for the caller.
  if (status == SB_OBJECTS_FOLLOW) status = put_objects(stream, r, command);
  return for_client(status);
}

// Of the operations that write rows, kUpdateTable and kSetRow take the default: setting a single
// row is sent as an update of the table.
Command command_of(const Stream& stream) {
  switch (stream.operation) {
    case kInsertRow:
      return Command::ExecuteInsertTable;
    case kUpdateRow:
      return Command::ExecuteUpdateRow;
    case kAnalysis:
      return Command::SsaExecute;
    default:
      return Command::ExecuteUpdateTable;
  }
}

// --- What execute does ---

// Pixels travel behind the row, and its status comes when the server has them.
template <class... Parts>
int32_t send_with_raster(Stream& stream, Request& r, int16_t raster, Command command,
                         const Parts&... parts) {
  // Uses send and not call: waiting for an answer here would stall both sides, as the server gives
  // none before it has the pixels.
  if (int32_t status = r.send(command, stream.id, parts...)) return status;
  if (int32_t status = raster_rows->send(stream, r, raster)) return status;
  int32_t answer = 0;
  const int32_t status = r.receive(out(&answer));
  // Two things can fail: receiving the answer, and what the answer says. The first takes
  // precedence, because answer means nothing if it never arrived.
  return status ? status : answer;
}

// Picks one of three ways: into the block, straight to the server, or straight with parameter
// values ahead of the row. The last is for operations whose rows can't be buffered, such as those
// with a condition that may have markers.
int32_t send_row(Stream& stream, Request& r) {
  const Command command = command_of(stream);
  if (stream.buffered_write && stream.can_buffer_rows()) return buffer_row(stream, r, command);
  // Writes nothing yet. The row goes out when the command's parts are sent, so its place among the
  // arguments is its place on the channel.
  const auto row = sent([&](CHANLSYS*) { return write_row(stream, r); });
  const int16_t raster = find_raster(stream);
  if (stream.can_buffer_rows())
    return raster < 0 ? r.call(command, stream.id, row)
                      : send_with_raster(stream, r, raster, command, row);
  ParameterValues values;
  if (int32_t status = values.gather(stream)) return status;
  const auto parameters = values.part(stream);
  const int32_t status = raster < 0 ? r.call(command, stream.id, parameters, row)
                                    : send_with_raster(stream, r, raster, command, parameters, row);
  // Setting one row by its id reports a missing row, where an update of many reports that none
  // matched.
  return status == GXE_NO_ROWS_UPDATED && stream.operation == kSetRow ? GXE_ROW_NOT_FOUND : status;
}

// Inserts a row whose id the client has reserved. A database error may mean that the id is already
// taken, so the row is tried with others for as long as takes_another_id agrees.
int32_t send_new_row(Stream& stream, Request& r, int16_t id) {
  int32_t status = send_row(stream, r);
  // Pixels come only once.
  const bool can_come_again = !stream.buffered_write && find_raster(stream) < 0;
  while (status == GXE_DBMS_ERROR && can_come_again && takes_another_id(stream, r, id))
    status = send_row(stream, r);
  return status;
}

int32_t write_rows(Stream& stream, Request& r) {
  const int16_t id = reserved_id_column(stream);  // before it has a value
  // A row that can't be gathered keeps its values, so the caller can correct it and execute again.
  if (int32_t status = gather_row(stream, r)) return status;
  // Cleared before sending, so that an id found afterwards belongs to this row and not to the last
  // one.
  stream.last_raster_id = 0;
  const int32_t status = id < 0 ? send_row(stream, r) : send_new_row(stream, r, id);
  if (status) stream.last_raster_id = 0;  // the server has told it, and taken the row back
  // Done after a failure too: once a row was offered to the server, the next one starts empty.
  reset_row(stream);
  return status;
}

// Begins a query or runs a statement. The values are gathered first, so wrong parameters are
// refused before something is allocated or sent.
int32_t run_query(Stream& stream, Request& r, Command command) {
  ParameterValues values;
  if (int32_t status = values.gather(stream)) return status;
  // The buffers are made on the first execution and kept for later ones. A statement without
  // result columns needs none.
  if (stream.status == kInitialize && stream.row.num_columns > 0)
    if (int32_t status = stream.allocate_row()) return status;
  // A driver takes the values directly, and none of the preparations for the channel apply to it.
  if (r.driver()) return r.driver()->stream_execute_sql(stream.id, values.slots());
  const bool has_masks = stream.operation == kLayerQuery || stream.operation == kLogQuery;
  stream.has_new_filters = false;
  // Queries of other kinds announce no masks, even if the stream still holds some.
  stream.row.num_masks = has_masks ? static_cast<int16_t>(stream.masks.size()) : int16_t{0};
  stream.row.masks = stream.masks.data();
  stream.use_block_for(SB_RECEIVE);
  return r.call(command, stream.id, values.part(stream));
}

void tell_kept_answers(GX_CONNECTION* handle, TransactionSql statement) {
  using enum TransactionSql;
  // Savepoints have no hook, as they neither begin nor end a transaction. The hooks themselves may
  // be unset, hence the test before the call.
  const auto hook = statement == kBegin                              ? kept_answer_hooks.after_begin
                    : statement == kCommit || statement == kRollback ? kept_answer_hooks.after_end
                                                                     : nullptr;
  if (hook) hook(handle);
}

// Runs prepared SQL, with extra care for statements that control transactions. Before a begin,
// commit or savepoint the waiting rows of the connection are written; before a rollback the
// reserved ids are given back, and after it the rows it undid are dropped.
int32_t run_sql(Stream& stream, Request& r) {
  using enum TransactionSql;
  const TransactionSql statement = stream.transaction_sql;
  if (statement == kNone) return run_query(stream, r, Command::ExecuteSql);
  const bool undoes = statement == kRollback || statement == kRollbackToSavepoint;
  if (undoes) {
    // The ids may have been reserved in the transaction, and others can get them behind it.
    for (GX_STREAM* other : r.connection().streams) return_row_ids(*other->state, r);
  } else if (int32_t status = GXS_flush_write_streams(r.handle(), true, true)) {
    // Without its waiting rows a commit would leave out what the caller has already written, so
    // the statement is not sent if they can't be.
    return status;
  }
  if (int32_t status = run_query(stream, r, Command::ExecuteSql)) return status;
  // Waits for the server's success: if the rollback failed, the buffered rows are still wanted.
  if (undoes) drop_undone_rows(r.handle());
  tell_kept_answers(r.handle(), statement);
  return GXE_SUCCESS;
}

int32_t run_deletion(Stream& stream, Request& r) {
  // A server that can't take markers has no command for this, so it is refused before the values
  // are gathered.
  if (int32_t status = r.needs(kMarkers)) return status;
  ParameterValues values;
  if (int32_t status = values.gather(stream)) return status;
  return r.call(Command::ExecuteDeleteTable, stream.id, values.part(stream));
}

// The predefined query that is asked with two moments wants them twice.
int32_t run_between_moments(Stream& stream, Request& r) {
  auto& parameters = stream.parameters;
  const auto are = [&](int32_t type) {
    return std::ranges::all_of(parameters,
                               [&](const auto& p) { return p.description.kob_type == type; });
  };
  // Both moments must be of the same type: two dates or two floats pass, a date with a float does
  // not.
  if (parameters.size() != 2 || (!are(GX_DATE_TYPE) && !are(GX_FLOAT64_TYPE)))
    return GXE_WRONG_BINDS;
  // Moments a and b go out as a, b, a, b.
  parameters.push_back(StreamParameter(parameters[0]));
  parameters.push_back(StreamParameter(parameters[1]));
  const int32_t status = run_query(stream, r, Command::ExecuteSql);
  // Back to the caller's two, or the next attempt would count four and be refused. After a success
  // they may stay, as execute takes this query only once.
  if (status != GXE_SUCCESS) parameters.resize(2);  // it may be tried again
  return status;
}

// For an analysis that gives rows. It sends no parameter values, and like a query it allocates its
// row on the first execution only.
int32_t run_analysis(Stream& stream, Request& r) {
  if (stream.status == kInitialize)
    if (int32_t status = stream.allocate_row()) return status;
  stream.use_block_for(SB_RECEIVE);
  return r.call(Command::SsaExecute, stream.id);
}

int32_t execute_on_file(Stream& stream, Request& r) {
  const bool is_ready = stream.status == kInitialize || stream.status == kExecute;
  if (stream.operation == kInsertRow) {
    if (!is_ready) return GXE_OUT_OF_SEQUENCE;
    if (int32_t status = gather_row(stream, r)) return status;
    const int32_t status = file_rows->write(stream);
    // Emptied even if the write failed, as for rows that go to a server.
    reset_row(stream);
    return status;
  }
  if (stream.operation != kFileQuery) return GXE_INVALID_STREAM_OPERATION;
  // A file query is begun once and not repeated, while rows can be inserted for as long as the
  // stream is ready.
  if (stream.status != kInitialize) return GXE_OUT_OF_SEQUENCE;
  const int32_t status = stream.allocate_row();
  return status ? status : file_rows->begin(stream);
}

// Decides by operation and status whether the stream may run now, and hands it on. Most operations
// that write can be repeated from kExecute; some others can only if the server is new enough,
// which r.needs tells by returning 0.
int32_t execute(Stream& stream, Request& r) {
  if (stream.file) return execute_on_file(stream, r);
  // The pixels of the former query must be done with before a new command uses the same stream.
  if (stream.raster) stream.raster->end_query();
  const bool is_ready = stream.status == kInitialize || stream.status == kExecute;
  switch (stream.operation) {
    case kInsertRow:
    case kUpdateRow:
      return is_ready ? write_rows(stream, r) : GXE_OUT_OF_SEQUENCE;
    case kUpdateTable:
      // A second execution sends new values for the same update, which takes a server that knows
      // markers. The first works with any.
      if (!is_ready || (stream.status == kExecute && r.needs(kMarkers))) return GXE_OUT_OF_SEQUENCE;
      return write_rows(stream, r);
    case kAnalysis:
      if (!is_ready) return GXE_OUT_OF_SEQUENCE;
      return stream.gives_analysis ? run_analysis(stream, r) : write_rows(stream, r);
    case kDeleteTable:
      return is_ready ? run_deletion(stream, r) : GXE_OUT_OF_SEQUENCE;
    case kSetRow:
      // Stands for a single row, so unlike the other writes it can't be repeated.
      return stream.status == kInitialize ? write_rows(stream, r) : GXE_OUT_OF_SEQUENCE;
    case kLayerQuery:
    case kLogQuery:
      if (stream.status < kInitialize || (stream.status > kInitialize && r.needs(kMarkers)))
        return GXE_OUT_OF_SEQUENCE;
      return run_query(stream, r, Command::ExecuteSpatialQuery);
    case kPreparedSql:
      // The first execution has no such condition; only repeating a prepared statement depends on
      // the server's release.
      if (stream.status != kInitialize && r.needs(94001)) return GXE_OUT_OF_SEQUENCE;
      return run_sql(stream, r);
    case kPredefinedQuery:
      if (stream.status != kInitialize) return GXE_OUT_OF_SEQUENCE;
      return run_between_moments(stream, r);
    case kNoOperation:
      return GXE_OUT_OF_SEQUENCE;
    default:
      return GXE_STREAM_NOT_FOUND;
  }
}

int32_t execute(GX_STREAM* handle) {
  if (!handle) return GXE_NULL_POINTER;
  return any_stream_call(handle, [](Stream& stream, Request& r) {
    const int32_t status = execute(stream, r);
    // A statement that found no rows has run all the same.
    const bool has_run = status == GXE_SUCCESS ||
                         (status == GXE_NO_ROWS_UPDATED && stream.operation == kUpdateTable) ||
                         (status == GXE_NO_ROWS_DELETED && stream.operation == kDeleteTable);
    if (status == GXE_OUT_OF_SEQUENCE && stream.is_definable()) return refuse_order(stream);
    // Only a query can be done when its log is filled.
    if (has_run)
      stream.status = stream.logfile_only && !stream.writes_rows() ? kFinished : kExecute;
    // After a failure the stream's status stays as it was, so a stream that was ready can be
    // executed again.
    return status;
  });
}

// The mode can be changed only between defining the operation and the first row, so rows of one
// stream never mix the two ways.
int32_t set_write_mode(GX_STREAM* handle, int32_t buffered) {
  return stream_call(handle, [&](Stream& stream, Request& r) {
    if (stream.status != kInitialize) return GXE_OUT_OF_SEQUENCE;
    if (stream.operation != kInsertRow && stream.operation != kAnalysis &&
        stream.operation != kUpdateRow)
      return GXE_INVALID_STREAM_OPERATION;
    // Nothing to tell the server if the mode stays the same, and a file has no server to tell.
    if (stream.file || stream.buffered_write == (buffered != 0)) return GXE_SUCCESS;
    const int32_t status = r.call(Command::SetWriteMode, stream.id, buffered);
    // Follows the server's consent: if the two disagreed, rows would wait in a block for a server
    // that expects them singly.
    if (status == GXE_SUCCESS) stream.buffered_write = buffered != 0;
    return status;
  });
}

int32_t set_bulk_copy_mode(GX_STREAM* handle, int32_t copies) {
  return stream_call(handle, [&](Stream& stream, Request& r) {
    if (stream.status != kInitialize) return GXE_OUT_OF_SEQUENCE;
    if (stream.operation != kInsertRow) return GXE_INVALID_STREAM_OPERATION;
    if (stream.file) return GXE_SUCCESS;
    int32_t dbms = 0;
    if (int32_t status = GXS_get_dbms_id(stream.connection, &dbms)) return status;
    // Other databases, and a set variable whatever its value, give success without a command:
    // copying in bulk only changes how the rows travel.
    if ((dbms != kPostgresql && dbms != kSqlite) || GXS_getenv("KOB_DISABLE_BULK_COPY"))
      return GXE_SUCCESS;
    const int32_t status = r.call(Command::SetBulkCopyMode, stream.id, copies);
    // A server that can't has another way to take the same rows.
    return status == GXE_UNSUPPORTED || status == GXE_NOT_IMPLEMENTED ? GXE_SUCCESS : status;
  });
}

int32_t flush(GX_STREAM* handle) {
  return stream_call(handle, [&](Stream& stream, Request& r) {
    // Writes to a file are not held back in a block, so there is nothing to flush.
    if (stream.file) return GXE_SUCCESS;
    if (!stream.buffered_write) return GXE_INVALID_STREAM_OPERATION;
    if (stream.status != kInitialize && stream.status != kExecute) return GXE_OUT_OF_SEQUENCE;
    return flush_pending_writes(stream, r);
  });
}

}  // namespace

// Finds the first raster that has a value, or -1. It goes by the indicators, so it must be asked
// after the row was gathered and before it is reset.
int16_t find_raster(const Stream& stream) {
  for (int16_t i = 0; i < stream.row.num_columns; ++i)
    if (stream.definition(i).kob_type == GX_RASTER_TYPE &&
        stream.row.indicators[i] == GX_VALUE_PRESENT)
      return i;
  return -1;
}

}  // namespace kob

using namespace kob;

int32_t GX_stream_execute(GX_STREAM* stream) {
  return TRACED(execute(stream), ADR(stream));
}
int32_t GX_stream_set_write_mode(GX_STREAM* stream, int32_t buffered) {
  return TRACED(set_write_mode(stream, buffered), ADR(stream), IN_AS(bool, buffered));
}
int32_t GX_stream_set_bulk_copy_mode(GX_STREAM* stream, int32_t bulk_copy) {
  return TRACED(set_bulk_copy_mode(stream, bulk_copy), ADR(stream), IN_AS(bool, bulk_copy));
}
int32_t GX_stream_flush_buffered_writes(GX_STREAM* stream) {
  return TRACED(flush(stream), ADR(stream));
}
