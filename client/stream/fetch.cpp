// Reading the rows of a result, and the values of a row.
#include <cstring>
#include <utility>

#include "base/geometry/tq.h"
#include "base/protocol/row_transfer.h"
#include "base/protocol/row_values.h"
#include "base/system/date.h"
#include "base/system/empty_list.h"
#include "base/system/wide_string.h"
#include "client/shape/shape.h"
#include "client/stream/analysis.h"
#include "client/stream/bound_rows.h"
#include "client/stream/define.h"
#include "client/stream/driver_rows.h"
#include "client/stream/file_rows.h"
#include "client/stream/raster_rows.h"
#include "client/stream/read_values.h"
#include "client/stream/values.h"
#include "client/trace/traced.h"

namespace kob {
namespace {

// XML texts of a row that came by itself are the row's own, and the next row replaces them.
int32_t next_block(Stream& stream, Request& r) {
  // The block's state decides everything here: a last block ends the rows without asking the
  // server, otherwise one request brings one buffer. The test has to come before SB_reset, because
  // it asks about the block that has just been used up.
  SB_BUFFER* block = stream.block.get();
  if (SB_is_last(block)) return GXE_STREAM_FINISHED;
  if (int32_t status = r.send(Command::NextBuffer, stream.id)) return status;
  SB_reset(block);
  if (int32_t status = SB_receive_buffer(r.channel(), block)) return for_client(status);
  // An empty block means that no rows are left, unless it is marked out of band: then a row
  // follows on the channel outside the block, and next_row reads it from there.
  return SB_is_empty(block) && !SB_is_out_of_band(block) ? GXE_STREAM_FINISHED : GXE_SUCCESS;
}

// `is_copied`: the caller's variables have the values already.
int32_t next_row(Stream& stream, Request& r, bool* is_copied) {
  // A stream over a file takes its rows from file_rows alone; neither the block nor the channel is
  // touched.
  if (stream.file) return file_rows->read(stream);
  // The raster query of the row before is ended before anything is read for the next one.
  if (stream.raster) stream.raster->end_query();
  if (r.driver()) return fetch_from_driver(stream, *r.driver());
  SB_BUFFER* block = stream.block.get();
  // A new block is asked for only when the present one is used up, so a block of 50 rows costs one
  // request for 50 fetches.
  if (SB_is_empty(block))
    if (int32_t status = next_block(stream, r)) return status;
  // When the row went straight into the bound variables, the flag tells fetch() to leave out
  // copy_to_bindings. Otherwise the row is decoded into stream.row below.
  if ((*is_copied = read_bound_row(stream))) return GXE_SUCCESS;
  int32_t problem = GXE_SUCCESS;
  // Two kinds of failure are kept apart: a returned status stops at once, while `problem` lets the
  // row still be taken from the block and is reported only if that goes well.
  if (stream.operation == kAnalysis || stream.is_analysed)
    if (int32_t status = read_references_of_row(stream, r, &problem)) return status;
  int32_t status = SB_get_row(block, &stream.row);
  // The block holds only a mark for such a row. Its values come next on the channel and have to be
  // read now, or the next reply would be read from the wrong place.
  if (status == SB_OUT_OF_BAND) status = GXS_read_out_of_band_row(r.channel(), &stream.row, 1);
  return status ? for_client(status) : problem;
}

// The caller has room for as much as the column tells. A text that is longer came there past its
// declaration, or is computed; and 20 characters of two bytes each need 40 of a char[].
int32_t tell_small(Stream& stream, int16_t column, TextView text) {
  // Explains a GXE_BUFFER_TOO_SMALL in one of two ways. With a column of 10, a text of 12 gives
  // "12 characters are more than the 10 that the column tells"; a text of 10 that needs 20 bytes
  // gives "10 characters are 20 bytes" and names the wide getter instead.
  const GX_COLUMN_DEF& definition = stream.definition(column);
  const std::string length = std::to_string(text.size()) + " characters are ";
  stream.columns[column].object_was_read = false;  // another getter can still get it
  // A negative size counts as 0. Cast to size_t as it is, -1 would become a huge number and no
  // text would seem longer than its column.
  if (text.size() > static_cast<size_t>(std::max(definition.size, 0))) {
    explain(stream, length + "more than the " + std::to_string(definition.size) +
                        " that the column tells: GX_stream_get_dynamic_string");
  } else if (const std::optional<std::string> bytes = narrow(text)) {
    explain(stream, length + std::to_string(bytes->size()) + " bytes: GX_stream_get_stringW");
  }
  return at_column(stream, column, GXE_BUFFER_TOO_SMALL);
}

// Copies a value that isn't a long text, in the form asked for. Only for text types is a lack of
// room explained by tell_small, which needs the whole text: it is still in the row, as a wide
// string with a terminator. For other types the status goes back as it came.
int32_t copy_text(Stream& stream, Request& r, int16_t column, StreamColumn::Form form,
                  void* target) {
  const int32_t status = read_value(stream, r, column, form, target);
  const int32_t type = stream.definition(column).kob_type;
  const bool is_text = type == GX_STRING_TYPE || type == GX_NSTRING_TYPE || type == GX_UUID_TYPE;
  return status == GXE_BUFFER_TOO_SMALL && is_text
             ? tell_small(stream, column,
                          view(static_cast<const WChar*>(stream.row.values[column])))
             : status;
}

// The caller has room for as much as the column tells, or for the whole object where it tells
// nothing, and a terminator.
int32_t copy_long_text(Stream& stream, Request& r, int16_t column, WChar* target) {
  // The text is read whole into a local first, so a text that is too long leaves the caller's
  // memory untouched.
  Text text;
  if (int32_t status = read_long_text(stream, r, column, &text)) return status;
  const int32_t size = stream.definition(column).size;
  // With a size of 10, a text of 10 is copied and one of 11 is refused. A size of 0 or less sets
  // no limit, and the caller must have room for the whole object.
  if (size > 0 && text.size() > static_cast<size_t>(size)) return tell_small(stream, column, text);
  // A WChar takes two bytes and the terminator is copied too: 10 characters make 22 bytes.
  memcpy(target, text.c_str(), 2 * (text.size() + 1));
  return GXE_SUCCESS;
}

// Other programs may have written what no client has a value for.
const char* why_unfit(int32_t type) {
  // The sentence is chosen by the column's type alone, not by the value, so it lists what can be
  // wrong with such a column and how a query can get round it.
  switch (type) {
    case GX_SHAPE_TYPE:
      return "it is damaged, or what no shape here can be: a collection, a TIN, an area without "
             "room between two points of its layer's grid, or of another spatial reference";
    case GX_DATE_TYPE:
    case GX_TIMESTAMP_TZ:
      return "it is no date, or one without end, as 'infinity'";
    case GX_STRING_TYPE:
    case GX_NSTRING_TYPE:
    case GX_UUID_TYPE:
      return "it is no text, or longer than the column is declared";
    case GX_RASTER_TYPE:
      return "its image has gone, perhaps since the row was fetched: fetch it again";
    case GX_INT16_TYPE:
    case GX_INT32_TYPE:
      return "it is no whole number, or needs more bits than the column has: SQL computes with 64 "
             "in CAST(pop AS bigint) * 1000, and a text among the numbers is in CAST(pop AS text)";
    default:
      return "it is no number of the column's type, or has more digits than that: those of a sum "
             "are in CAST(sum(n) AS bigint), a mean is rounded by CAST(avg(n) AS double "
             "precision), and a text among the numbers is in CAST(n AS text)";
  }
}

// The server had a value there that is none of the column's type.
int32_t tell_unfit(Stream& stream, int16_t column) {
  // Turns the mark kUnfitValue into an explanation and a status. A raster gets a status of its
  // own, as its image may be missing although the row is there.
  const int32_t type = stream.definition(column).kob_type;
  explain(stream, std::string("the value in the store can't be read: ") + why_unfit(type));
  return at_column(stream, column,
                   type == GX_RASTER_TYPE ? GXE_RASTER_NOT_FOUND : GXE_INVALID_COLUMN_VALUE);
}

// Each column gets its value. The status is that of the first one that has none to give.
int32_t copy_to_bindings(Stream& stream, Request& r) {
  int32_t result = GXE_SUCCESS;
  // Goes through all columns, bound or not, because object_was_read belongs to one row: unless it
  // is cleared here, a getter couldn't read the large object of the next row.
  for (int16_t i = 0; i < stream.row.num_columns; ++i) {
    StreamColumn& column = stream.columns[i];
    column.object_was_read = false;
    if (column.bind != StreamColumn::kBound) continue;
    *column.indicator = stream.row.indicators[i];
    // For NULL only the indicator is written. The caller's variable keeps what it had from the row
    // before, so the indicator has to be looked at first.
    if (stream.row.indicators[i] == GX_VALUE_NULL) continue;
    // The order of the cases matters: an unfit value has nothing to read, whatever its type, so it
    // is sorted out before a copy is tried.
    const int32_t status =
        stream.row.indicators[i] == kUnfitValue ? tell_unfit(stream, i)
        : stream.definition(i).kob_type == GX_RASTER_TYPE
            ? raster_rows->copy(stream, i, static_cast<GX_RASTERATTR*>(column.value))
        : is_string_object(stream, i)
            ? copy_long_text(stream, r, i, static_cast<WChar*>(column.value))
            : copy_text(stream, r, i, column.form, column.value);
    // Only the first failure is kept, and the loop goes on. If columns 2 and 5 fail, the status is
    // that of column 2, while 3, 4 and those after 5 still get their values.
    if (!result) result = status;
  }
  return result;
}

// Tells whether the stream's operation can give rows at all. SQL that has run without making
// columns, such as an UPDATE, is no select; the queries in the second group need no such test.
int32_t check_fetch(const Stream& stream) {
  switch (stream.operation) {
    case kPreparedSql:
    case kPredefinedQuery:
      // The number of columns is what tells a select from other SQL here.
      if (stream.row.num_columns == 0) return GXE_NOT_A_SELECT;
      break;
    case kLayerQuery:
    case kLogQuery:
    case kAnalysis:
    case kFileQuery:
      break;
    default:
      return GXE_STREAM_NOT_FOUND;
  }
  return GXE_SUCCESS;
}

// Most rows lie here already, and have a place to go to: they need no frame but the lock.
bool fetch_from_block(GX_STREAM* handle) {
  // The short way of fetch(). False is no error: it only says that the row has to be got the long
  // way, which looks at everything again and finds the status to report.
  GX_CONNECTION* connection = connection_of(handle);
  if (!connection) return false;
  const QuickLock lock(connection);
  if (!lock) return false;
  Stream* stream = find_stream_of(connection, handle);
  // The state kFetch means that a first fetch has gone the long way and settled the bound columns.
  // A stream with an error set also goes the long way.
  return stream && stream->status == kFetch && !stream->error.kob_error && read_bound_row(*stream);
}

// Tries the short way, then the long one: check the order of calls, read a row, set the state,
// copy to the bindings. The first fetch after an execute always takes the long way.
int32_t fetch(GX_STREAM* handle) {
  if (!handle) return GXE_NULL_POINTER;
  if (fetch_from_block(handle)) return GXE_SUCCESS;
  return any_stream_call(handle, [](Stream& stream, Request& r) {
    // After the last row or a failure the state is kFinished, so one more fetch is refused here as
    // out of order.
    if (stream.status != kExecute && stream.status != kFetch) return refuse_order(stream);
    // One that writes goes on: it may have rows that wait to be sent.
    if (stream.writes_rows() && stream.operation != kSetRow) return GXE_INVALID_STREAM_OPERATION;
    int32_t status = check_fetch(stream);
    // Worked out once, at the first fetch. It stays true for the rows after it, since bind_output
    // refuses a stream in the state kFetch.
    if (!status && stream.status == kExecute) stream.bound_columns = bound_columns(stream);
    bool is_copied = false;
    if (!status) status = next_row(stream, r, &is_copied);
    // Set before the copying, so a value that can't be copied leaves the stream in kFetch: the
    // caller can read other columns by getters and fetch on. A failure in getting the row itself,
    // and the end of the rows, finish the stream.
    stream.status = status ? kFinished : kFetch;
    // The row is there even when one of its values can't be copied, and so are those behind it.
    return status || is_copied ? status : copy_to_bindings(stream, r);
  });
}

// Only the two pointers and the form are kept. Fetches write through them later, so the caller's
// variables must live, and stay where they are, for as long as rows are fetched.
int32_t bind_output(GX_STREAM* handle, int16_t number, void* data, uint16_t* indicator,
                    StreamColumn::Form form) {
  return any_stream_call(handle, [&](Stream& stream, Request&) {
    if (!data || !indicator) return GXE_NULL_POINTER;
    // Columns can be bound before or after the execute, but no longer once a row has been fetched.
    if (stream.status != kInitialize && stream.status != kExecute) return GXE_OUT_OF_SEQUENCE;
    if (stream.writes_rows() || stream.operation == kDeleteTable ||
        stream.operation == kNoOperation)
      return GXE_INVALID_STREAM_OPERATION;
    if (int32_t status = check_number(stream, number)) return status;
    // The caller counts columns from 1, the stream from 0. check_number has to come first, as it
    // keeps number - 1 within the columns.
    const int32_t type = stream.definition(number - 1).kob_type;
    // A shape or a timestamp with a zone is an object that the caller must have made ready. It is
    // checked now, when the call at fault can still be named, rather than at the fetch.
    if (type == GX_SHAPE_TYPE && !TqsShapeIsActive(static_cast<GX_SHAPE*>(data)))
      return GXE_BAD_SHAPE;
    if (type == GX_TIMESTAMP_TZ)
      if (int32_t status = GXS_timestamptz_info_ok(static_cast<GX_DBTIMESTAMPTZINFO*>(data)))
        return status;
    // Written only after the checks, so a refused call leaves an earlier binding as it was.
    StreamColumn& column = stream.columns[number - 1];
    column.bind = StreamColumn::kBound;
    column.form = form;
    column.value = data;
    column.indicator = indicator;
    return GXE_SUCCESS;
  });
}

// --- Getters ---

// What all getters ask before they read.
int32_t check_get(Stream& stream, int16_t number, int32_t type, const void* value) {
  // The order decides which status a call with several mistakes gets: null pointer, state of the
  // stream, column number, type, binding. Nothing in the stream's columns is changed here, so a
  // refused call can be repeated correctly.
  if (!value) return GXE_NULL_POINTER;
  if (stream.status != kFetch) return refuse_order(stream);
  if (int32_t status = check_number(stream, number)) return status;
  const int32_t found = stream.definition(number - 1).kob_type;
  // The types must be the same, with one exception: a string getter also takes the types that
  // passes_for_string lets through. A uuid getter on a string column is refused.
  if (found != type && !(type == GX_STRING_TYPE && passes_for_string(stream, found)))
    return at_column(stream, number - 1, GXE_WRONG_COLUMN_TYPE);
  // A column has its value either by a binding or by a getter, not both.
  if (stream.columns[number - 1].bind == StreamColumn::kBound) return GXE_TYPE_MISMATCH;
  return GXE_SUCCESS;
}

}  // namespace

// Sorts the indicator into three: unfit is explained, present is a success, and anything else
// counts as NULL. The getters call it before they touch stream.row.values.
int32_t check_value(Stream& stream, int16_t column) {
  const uint16_t indicator = stream.row.indicators[column];
  if (indicator == kUnfitValue) return tell_unfit(stream, column);
  return indicator == GX_VALUE_PRESENT ? GXE_SUCCESS : GXE_NULL_VALUE;
}

namespace {

// Called after check_get, which has refused bound columns, so the mark kSetOrRead doesn't
// overwrite a binding.
int32_t begin_get(Stream& stream, int16_t column) {
  StreamColumn& info = stream.columns[column];
  info.bind = StreamColumn::kSetOrRead;
  if (int32_t status = check_value(stream, column)) return status;
  // Small values lie in the row and can be read again and again; only large objects are limited to
  // one reading per row.
  if (!is_large_object(stream.definition(column).kob_type)) return GXE_SUCCESS;
  // The flag is set and its old value tested in one step: the first reading finds false and goes
  // on, the second finds true and is out of sequence. A new row clears it, and so does tell_small,
  // so that a text that didn't fit can be asked for by another getter.
  return std::exchange(info.object_was_read, true) ? GXE_OUT_OF_SEQUENCE : GXE_SUCCESS;
}

// 8-bit text has room only for the size that the column tells, as for any string. For objects that
// are longer there is GX_stream_get_dynamic_string.
int32_t get_long_text(Stream& stream, Request& r, int16_t column, StreamColumn::Form form,
                      void* target) {
  // The wide form has its own check of the size in copy_long_text.
  if (form != StreamColumn::kNarrow)
    return copy_long_text(stream, r, column, static_cast<WChar*>(target));
  Text text;
  if (int32_t status = read_long_text(stream, r, column, &text)) return status;
  // A negative size becomes 0 before the terminator's byte is added. A column of 10 gives 11 bytes
  // of room; one that tells no size gives a single byte, enough for an empty text only.
  const size_t size = std::max(stream.definition(column).size, 0);
  const int32_t status = put_narrow({static_cast<char*>(target), size + 1}, text);
  return status == GXE_BUFFER_TOO_SMALL ? tell_small(stream, column, text) : status;
}

// The common path of the getters whose type is fixed: check the call, mark the column as read,
// then copy. The marking comes second, so a call with a wrong type doesn't use up a large object.
int32_t get(GX_STREAM* handle, int16_t number, int32_t type, StreamColumn::Form form, void* value) {
  return any_stream_call(handle, [&](Stream& stream, Request& r) {
    if (int32_t status = check_get(stream, number, type, value)) return status;
    if (int32_t status = begin_get(stream, number - 1)) return status;
    // A column of type string may still hold its text as a large object, which isn't in the row as
    // a plain string and has to be read by get_long_text.
    if (type == GX_STRING_TYPE && is_string_object(stream, number - 1))
      return get_long_text(stream, r, number - 1, form, value);
    return copy_text(stream, r, number - 1, form, value);
  });
}

// A copy of the caller's own, as long as the text is.
int32_t get_dynamic_string(GX_STREAM* handle, int16_t number, WChar** value) {
  empty_list(value);
  return any_stream_call(handle, [&](Stream& stream, Request& r) {
    // The number is tested here because definition() is asked before check_get runs. One that is
    // out of range falls back to the plain string type, and check_get then refuses it.
    const bool is_national = number >= 1 && number <= stream.row.num_columns &&
                             stream.definition(number - 1).kob_type == GX_NSTRING_TYPE;
    const int32_t type = is_national ? GX_NSTRING_TYPE : GX_STRING_TYPE;
    if (int32_t status = check_get(stream, number, type, value)) return status;
    const int16_t column = number - 1;
    if (int32_t status = begin_get(stream, column)) return status;
    Text text;
    // Both ways end in `text`, so the size for malloc is known exactly, and no declared size
    // limits it.
    if (is_string_object(stream, column)) {
      if (int32_t status = read_long_text(stream, r, column, &text)) return status;
    } else {
      text = static_cast<const WChar*>(stream.row.values[column]);
    }
    *value = static_cast<WChar*>(std::malloc(2 * (text.size() + 1)));
    // The memory belongs to the caller from here on. It comes from malloc, so it has to go back
    // through GX_stream_free_dynamic_string, which calls free.
    if (!*value) return GXE_OUT_OF_MEMORY;
    memcpy(*value, text.c_str(), 2 * (text.size() + 1));
    return GXE_SUCCESS;
  });
}

int32_t get_int64(GX_STREAM* handle, int16_t number, int64_t* value) {
  return any_stream_call(handle, [&](Stream& stream, Request& r) {
    // Three types are accepted: 64 bits, 32 bits that are widened, and a double that holds a whole
    // number. With another type, `type` stays GX_INT64_TYPE and check_get refuses the column.
    int32_t type = GX_INT64_TYPE;
    if (number >= 1 && number <= stream.row.num_columns) {
      const int32_t found = stream.definition(number - 1).kob_type;
      if (found == GX_INT32_TYPE || found == GX_FLOAT64_TYPE) type = found;
    }
    if (int32_t status = check_get(stream, number, type, value)) return status;
    if (int32_t status = check_value(stream, number - 1)) return status;
    if (type == GX_INT64_TYPE) return read_value(stream, r, number - 1, StreamColumn::kWide, value);
    if (type == GX_INT32_TYPE)
      return read_value(stream, r, number - 1, StreamColumn::k64BitId, value);
    // The value is copied out by memcpy, which needs no alignment of the row's memory.
    double real = 0;
    memcpy(&real, stream.row.values[number - 1], sizeof real);
    // The upper bound is excluded because 2^63 is one more than the largest int64_t, while -2^63
    // just fits. Outside this range the cast would be undefined. Inside it, a fraction is cut off
    // towards zero: 2.9 gives 2 and -2.9 gives -2.
    if (!(real >= -0x1p63 && real < 0x1p63)) return GXE_OVERFLOW_32BIT;  // nor is NaN a number
    *value = static_cast<int64_t>(real);
    return GXE_SUCCESS;
  });
}

// A count has 64 bits whoever asks for it, and mostly needs few of them.
int32_t get_integer(GX_STREAM* handle, int16_t number, int32_t* value) {
  return any_stream_call(handle, [&](Stream& stream, Request& r) {
    // The range is tested first, as definition() needs a valid column; a wrong number is left for
    // check_get to refuse.
    const bool is_long = number >= 1 && number <= stream.row.num_columns &&
                         stream.definition(number - 1).kob_type == GX_INT64_TYPE;
    const int32_t type = is_long ? GX_INT64_TYPE : GX_INT32_TYPE;
    if (int32_t status = check_get(stream, number, type, value)) return status;
    if (int32_t status = begin_get(stream, number - 1)) return status;
    if (!is_long) return read_value(stream, r, number - 1, StreamColumn::kWide, value);
    int64_t wide = 0;
    memcpy(&wide, stream.row.values[number - 1], sizeof wide);
    // The number fits if nothing is lost on the way to 32 bits and back. 3000000000 becomes
    // -1294967296, which differs, so the call fails and *value isn't written.
    const auto low = static_cast<int32_t>(wide);
    if (low != wide) return GXE_OVERFLOW_32BIT;
    *value = low;
    return GXE_SUCCESS;
  });
}

int32_t get_date(GX_STREAM* handle, int16_t number, GX_TM* date) {
  // A null pointer is still passed through get(), which refuses it there; the address of the local
  // below would hide it.
  if (!date) return get(handle, number, GX_DATE_TYPE, StreamColumn::kWide, nullptr);
  // The column holds a date as a double. It is read into a local and taken apart only after a
  // success, so a NULL or a failure leaves the caller's GX_TM unchanged.
  double ole_date = 0;
  if (int32_t status = get(handle, number, GX_DATE_TYPE, StreamColumn::kWide, &ole_date))
    return status;
  int32_t milliseconds = 0;
  // The milliseconds are split off because the conversion asks for a place to put them; this
  // getter doesn't hand them on.
  GXS_TmFromOleDate(ole_date, &milliseconds, date);
  return GXE_SUCCESS;
}

}  // namespace
}  // namespace kob

using namespace kob;

int32_t GX_stream_fetch(GX_STREAM* stream) {
  return TRACED(fetch(stream), ADR(stream));
}
int32_t GX_stream_bind_output_columnW(GX_STREAM* stream, int16_t column, void* data,
                                      uint16_t* indicator) {
  return TRACED(bind_output(stream, column, data, indicator, StreamColumn::kWide), ADR(stream),
                IN(column), OPAQUE("void", data), OPAQUE("SHORT", indicator));
}
int32_t GX_stream_bind_output_column(GX_STREAM* stream, int16_t column, void* data,
                                     uint16_t* indicator) {
  return TRACED(bind_output(stream, column, data, indicator, StreamColumn::kNarrow), ADR(stream),
                IN(column), OPAQUE("void", data), OPAQUE("SHORT", indicator));
}

// The getters differ in the type of column and in how the trace calls the value.
#define KOB_GETTER(function, traced, type, form, Value, name)                                  \
  int32_t function(GX_STREAM* stream, int16_t column, Value* name) {                           \
    return TRACED_AS(traced, get(stream, column, type, StreamColumn::form, name), ADR(stream), \
                     IN(column), OUT(name));                                                   \
  }
// The name for the trace is given apart from the function's, since the wide and the narrow variant
// of a getter are traced under one name: GX_stream_get_stringW and GX_stream_get_string both
// appear as the latter.
KOB_GETTER(GX_stream_get_smallint, "GX_stream_get_smallint", GX_INT16_TYPE, kWide, int16_t,
           short_val)
KOB_GETTER(GX_stream_get_float, "GX_stream_get_float", GX_FLOAT32_TYPE, kWide, float, float_val)
KOB_GETTER(GX_stream_get_double, "GX_stream_get_double", GX_FLOAT64_TYPE, kWide, double, double_val)
KOB_GETTER(GX_stream_get_oledate, "GX_stream_get_oledate", GX_DATE_TYPE, kWide, double,
           timestamp_val)
KOB_GETTER(GX_stream_get_stringW, "GX_stream_get_string", GX_STRING_TYPE, kWide, WChar, char_val)
KOB_GETTER(GX_stream_get_string, "GX_stream_get_string", GX_STRING_TYPE, kNarrow, char, char_val)
KOB_GETTER(GX_stream_get_nstring, "GX_stream_get_nstring", GX_NSTRING_TYPE, kWide, WChar, wchar_val)
KOB_GETTER(GX_stream_get_uuidW, "GX_stream_get_uuid", GX_UUID_TYPE, kWide, WChar, uuid_val)
KOB_GETTER(GX_stream_get_blob, "GX_stream_get_blob", GX_BLOB_TYPE, kWide, GX_BLOB_INFO, blob)
KOB_GETTER(GX_stream_get_clobW, "GX_stream_get_clob", GX_CLOB_TYPE, kWide, GX_CLOB_INFO, clob)
KOB_GETTER(GX_stream_get_clob, "GX_stream_get_clob", GX_CLOB_TYPE, kNarrow, GX_CLOB_INFO, clob)
KOB_GETTER(GX_stream_get_nclob, "GX_stream_get_nclob", GX_NCLOB_TYPE, kWide, GX_NCLOB_INFO, nclob)
KOB_GETTER(GX_stream_get_shape, "GX_stream_get_shape", GX_SHAPE_TYPE, kWide, GX_SHAPE, shape)
KOB_GETTER(GX_stream_get_xml, "GX_stream_get_xml", GX_XML_TYPE, kWide, GX_XMLDOC, xml_val)
KOB_GETTER(GX_stream_get_timestamptz, "GX_stream_get_timestamptz", GX_TIMESTAMP_TZ, kWide,
           GX_DBTIMESTAMPTZINFO, timestamptz_val)
#undef KOB_GETTER

int32_t GX_stream_get_dynamic_string(GX_STREAM* stream, int16_t column, WChar** char_val) {
  return TRACED(get_dynamic_string(stream, column, char_val), ADR(stream), IN(column),
                NEW(char_val));
}
// Counterpart of GX_stream_get_dynamic_string. It needs no stream, so a text can be freed after
// its row or stream is gone; a null pointer does nothing.
void GX_stream_free_dynamic_string(WChar* char_val) {
  TRACED(std::free(char_val), ADR(char_val));
}

// Unlike its neighbours it answers a null pointer with GXE_INVALID_PARAMETER, before the stream is
// looked at, and writes no trace of its own.
int32_t GX_stream_get_uuid(GX_STREAM* stream, int16_t column, char* uuid_val) {
  return uuid_val ? get(stream, column, GX_UUID_TYPE, StreamColumn::kNarrow, uuid_val)
                  : GXE_INVALID_PARAMETER;
}
int32_t GX_stream_get_integer(GX_STREAM* stream, int16_t column, int32_t* int_val) {
  return TRACED(get_integer(stream, column, int_val), ADR(stream), IN(column), OUT(int_val));
}
int32_t GX_stream_get_int64(GX_STREAM* stream, int16_t column, int64_t* int64_val) {
  return TRACED_AS("GX_stream_get_int64", get_int64(stream, column, int64_val), ADR(stream),
                   IN(column), OUT(int64_val));
}
int32_t GX_stream_get_date(GX_STREAM* stream, int16_t column, GX_TM* date_val) {
  return TRACED(get_date(stream, column, date_val), ADR(stream), IN(column), OUT(date_val));
}
