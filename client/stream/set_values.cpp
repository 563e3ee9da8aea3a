// Values for the next row: set one by one, or taken from the caller's storage each time the stream
// executes.
#include <cstring>

#include "base/geometry/tq.h"
#include "base/protocol/row_values.h"
#include "base/system/date.h"
#include "base/system/names.h"
#include "base/system/wide_string.h"
#include "client/stream/input_shape.h"
#include "client/stream/values.h"
#include "client/trace/traced.h"
#include "kob/xml.h"

namespace kob {
namespace {

// Puts the caller's values into the row buffers of a stream, or notes where the caller keeps them.
// The setters meet in set, which lets check_column judge the stream and the column; set_value then
// compares types, copies the value and marks the column. A column is either set or bound:
// set_value refuses one that is bound, and bind_input one that holds a set value. Binding copies
// nothing, so the storage and its indicator must stay alive while the stream uses them. Callers
// count columns from 1 and the arrays from 0, hence the column - 1 on the way in.
int32_t copy_text(Stream& stream, int16_t column, const WChar* text, int32_t size) {
  const int64_t length = GXS_wstrlen(text);
  // The length leaves out the terminator, so a text of exactly size characters still fits.
  if (length > size) return refuse_length(stream, column, length, size);
  if (!make_text_room(stream.row.buffers[column], size, length)) return GXE_OUT_OF_MEMORY;
  // The buffer is read from the row again, because making room may have moved it. A WChar takes 2
  // bytes and the terminator goes along: "abc" copies 2 * (3 + 1) = 8 bytes.
  memcpy(stream.row.buffers[column], text, 2 * (length + 1));
  return GXE_SUCCESS;
}

// The new bytes are there before the old ones go.
int32_t copy_object(const GX_BLOB_INFO& source, GX_BLOB_INFO* target) {
  // The length must be above zero, which set_object sees to: malloc may return null for zero
  // bytes, and that would pass for a lack of memory.
  char* bytes = static_cast<char*>(std::malloc(source.blob_length));
  if (!bytes) return GXE_OUT_OF_MEMORY;
  memcpy(bytes, source.blob_buffer, source.blob_length);
  free_object(target);
  *target = {source.blob_length, bytes};
  return GXE_SUCCESS;
}

int32_t copy_document(const GX_XMLDOC& source, GX_XMLDOC* target) {
  // A length of zero may come without a text. A negative length, or a positive one without a text,
  // must stop here, before it reaches realloc or memcpy.
  if (source.length < 0 || (source.length > 0 && !source.text)) return GXE_INVALID_COLUMN_VALUE;
  // The buffer only grows. After a document of 400 bytes, one of 100 uses the same memory, and
  // only length tells how much of it counts; no terminator is written.
  if (source.length > target->capacity) {
    void* text = std::realloc(target->text, source.length);
    // The old text is still in target and still owned by it if realloc fails, so it is neither
    // lost nor freed twice.
    if (!text) return GXE_OUT_OF_MEMORY;
    target->text = static_cast<char*>(text);
    target->capacity = source.length;
  }
  target->length = source.length;
  if (source.length > 0) memcpy(target->text, source.text, source.length);
  return GXE_SUCCESS;
}

int32_t copy_timestamp(const GX_DBTIMESTAMPTZINFO* source, void* buffer) {
  if (!GXS_timestamptz_is_valid(source)) return GXE_INVALID_COLUMN_VALUE;
  memcpy(buffer, source, sizeof *source);
  return GXE_SUCCESS;
}

int32_t copy_value(Stream& stream, int16_t column, const void* value) {
  const GX_COLUMN_DEF& definition = stream.definition(column);
  void* buffer = stream.row.buffers[column];
  if (!buffer) return GXE_INVALID_COLUMN_VALUE;
  // The type of the column decides here, not that of the setter. A plain string that
  // passes_for_string let through is therefore checked by the rules of the column it goes to.
  switch (definition.kob_type) {
    case GX_INT16_TYPE:
      memcpy(buffer, value, 2);
      return GXE_SUCCESS;
    case GX_INT32_TYPE:
    case GX_FLOAT32_TYPE:
      memcpy(buffer, value, 4);
      return GXE_SUCCESS;
    case GX_FLOAT64_TYPE:
    // Dates are held as a double, so they take 8 bytes like the other two.
    case GX_DATE_TYPE:
    case GX_INT64_TYPE:
      memcpy(buffer, value, 8);
      return GXE_SUCCESS;
    case GX_STRING_TYPE:
    case GX_NSTRING_TYPE:
      return copy_text(stream, column, static_cast<const WChar*>(value), definition.size);
    case GX_UUID_TYPE:
      if (!GXS_is_uuid_string(static_cast<const WChar*>(value))) {
        explain(stream, "a UUID is {01234567-89AB-CDEF-0123-456789ABCDEF}, with the braces");
        return GXE_INVALID_COLUMN_VALUE;
      }
      // 32 digits, 4 hyphens and 2 braces make 38 characters.
      return copy_text(stream, column, static_cast<const WChar*>(value), 38);
    case GX_SHAPE_TYPE:
      return put_shape(stream, column, static_cast<const GX_SHAPE*>(value));
    case GX_XML_TYPE:
      return copy_document(*static_cast<const GX_XMLDOC*>(value), static_cast<GX_XMLDOC*>(buffer));
    case GX_TIMESTAMP_TZ:
      return copy_timestamp(static_cast<const GX_DBTIMESTAMPTZINFO*>(value), buffer);
    default:
      return GXE_SUCCESS;
  }
}

int32_t check_column(Stream& stream, int16_t column) {
  if (stream.is_definable()) return refuse_order(stream);
  // A stream that has executed takes values again, for the row after it.
  if (stream.status != kInitialize && stream.status != kExecute) return GXE_OUT_OF_SEQUENCE;
  if (!stream.writes_rows()) return GXE_INVALID_STREAM_OPERATION;
  if (int32_t status = check_number(stream, column)) return status;
  // The last column of an update by id is the id itself, which its definition has bound.
  const bool is_id = stream.operation == kUpdateRow && column == stream.row.num_columns;
  return is_id ? GXE_TYPE_MISMATCH : GXE_SUCCESS;
}

// Empty objects have always been stored as NULL.
int32_t set_object(Stream& stream, int16_t column, const GX_BLOB_INFO* object) {
  auto* held = static_cast<GX_BLOB_INFO*>(stream.row.buffers[column]);
  if (object)
    if (int32_t status = check_object(stream, column, *object)) return status;
  // Both cases drop what an earlier row left. The missing blob_buffer is what set_value then reads
  // as NULL.
  if (!object || object->blob_length == 0) {
    free_object(held);
    return GXE_SUCCESS;
  }
  if (int32_t status = copy_object(*object, held)) return status;
  const bool is_clob = stream.definition(column).kob_type == GX_CLOB_TYPE;
  // Servers before kFirstWithWideClobs get their CLOBs in 8 bits. The conversion works on the
  // stream's own copy, so the caller's text is left alone.
  return is_clob && stream.connection->state->release.release < kFirstWithWideClobs
             ? make_narrow(held)
             : GXE_SUCCESS;
}

// A plain string for a column of large objects. Null is none that such a column takes.
GX_BLOB_INFO object_of(const WChar* text) {
  // The length is in bytes and without the terminator: "abc" gives 6. The object only borrows the
  // text, and the const_cast merely fits it to the struct, since copy_object reads from it and
  // makes its own bytes.
  return {static_cast<int32_t>(2 * view(text).size()),
          reinterpret_cast<char*>(const_cast<WChar*>(text))};
}

int32_t set_value(Stream& stream, int16_t column, int32_t type, const void* value) {
  const int32_t found = stream.definition(column).kob_type;
  // The types must be equal, except that a string may also go to the columns that
  // passes_for_string accepts. The hints below only add to the error; each of them still ends in
  // GXE_WRONG_COLUMN_TYPE.
  if (found != type && !(type == GX_STRING_TYPE && passes_for_string(stream, found))) {
    // A column of shapes that is no layer yet is one of bytes.
    if (type == GX_SHAPE_TYPE && found == GX_BLOB_TYPE)
      GX_error_get_stringW(GXE_COLUMN_NOT_A_LAYER, stream.error.err_msg1);
    if (type == GX_INT64_TYPE && found == GX_INT32_TYPE)
      explain(stream, "it has 32 bits. GX_table_alter_column with GX_INT64_TYPE gives it 64");
    if (type == GX_DATE_TYPE && found == GX_STRING_TYPE)
      explain(stream,
              "it holds texts. SQL declares dates as realdate in SQLite, as timestamp else");
    return GXE_WRONG_COLUMN_TYPE;
  }
  StreamColumn& info = stream.columns[column];
  if (info.bind == StreamColumn::kBound) return GXE_TYPE_MISMATCH;
  // One that is refused below leaves none: not that of a row before, which was refused as well.
  info.bind = StreamColumn::kUntouched;

  void* buffer = stream.row.buffers[column];
  bool is_null = !value;
  if (is_large_object(found)) {
    // The value is an object only if the setter has the type of the column. Otherwise it is a
    // plain string, which is wrapped as one. An object must not be read as a text, so null is
    // passed in its place.
    const GX_BLOB_INFO text = object_of(static_cast<const WChar*>(type == found ? nullptr : value));
    const auto* object = type == found ? static_cast<const GX_BLOB_INFO*>(value) : &text;
    if (int32_t status = set_object(stream, column, object)) return status;
    // What was stored decides, not the pointer that came in: an object of length 0 is not null
    // itself, yet makes the column NULL.
    is_null = !static_cast<const GX_BLOB_INFO*>(buffer)->blob_buffer;
  } else if (value) {
    if (int32_t status = copy_value(stream, column, value)) return status;
  }
  // Indicator, value and mark change only after the copy has succeeded. A failure above returns
  // with the column still kUntouched.
  stream.row.indicators[column] = is_null ? GX_VALUE_NULL : GX_VALUE_PRESENT;
  stream.row.values[column] = is_null ? nullptr : stream.row.buffers[column];  // it may have grown
  info.bind = StreamColumn::kSetOrRead;
  return GXE_SUCCESS;
}

int32_t set(GX_STREAM* handle, int16_t column, int32_t type, const void* value) {
  return stream_call(handle, [&](Stream& stream, Request&) {
    if (int32_t status = check_column(stream, column)) return status;
    return at_column(stream, column - 1, set_value(stream, column - 1, type, value));
  });
}

// A text in 8 bits. One that has no wide form never comes to the setter, and leaves the column
// without a value all the same.
template <class Setter>
int32_t set_narrow(GX_STREAM* handle, int16_t column, NarrowText text, Setter&& set_wide) {
  // The wide text belongs to this object and goes with it, so set_wide must have copied it by the
  // time it returns.
  const Widened wide(text);
  if (!wide.status()) return set_wide(handle, column, wide.get());
  return stream_call(handle, [&](Stream& stream, Request&) {
    // A wrong column or a stream in the wrong state is reported before the faulty text, as the
    // wide setter would do.
    if (int32_t status = check_column(stream, column)) return status;
    StreamColumn& info = stream.columns[column - 1];
    // Only a value that was set is withdrawn. A bound column keeps its binding.
    if (info.bind == StreamColumn::kSetOrRead) info.bind = StreamColumn::kUntouched;
    return at_column(stream, column - 1, wide.status());
  });
}

int32_t set_date(GX_STREAM* handle, int16_t column, const GX_TM* date) {
  if (!date) return set(handle, column, GX_DATE_TYPE, nullptr);
  double ole_date = 0;
  GXS_OleDateFromTm(date, 0, &ole_date);
  // The address of a local will do, as copy_value takes the 8 bytes before set returns.
  return set(handle, column, GX_DATE_TYPE, &ole_date);
}

int32_t bind_input(GX_STREAM* handle, int16_t number, void* data, uint16_t* indicator,
                   StreamColumn::Form form) {
  return stream_call(handle, [&](Stream& stream, Request&) {
    // The id of an update is none of the columns that can be bound.
    if (int32_t status = check_column(stream, number))
      return status == GXE_TYPE_MISMATCH ? GXE_INVALID_PARAMETER : status;
    // The indicator is required even without data.
    if (!indicator) return GXE_NULL_POINTER;
    const int32_t type = stream.definition(number - 1).kob_type;
    // Shapes and timestamps are checked once here, as they stand when bound. Null data passes both
    // checks.
    if (data && type == GX_SHAPE_TYPE && !TqsShapeIsActive(static_cast<GX_SHAPE*>(data)))
      return GXE_BAD_SHAPE;
    if (data && type == GX_TIMESTAMP_TZ)
      if (int32_t status = GXS_timestamptz_info_ok(static_cast<GX_DBTIMESTAMPTZINFO*>(data)))
        return status;
    StreamColumn& column = stream.columns[number - 1];
    // A column that is bound already may be bound again, and the new storage replaces the old.
    if (column.bind == StreamColumn::kSetOrRead) return GXE_TYPE_MISMATCH;
    column.bind = StreamColumn::kBound;
    column.form = form;
    column.value = data;
    column.indicator = indicator;
    return GXE_SUCCESS;
  });
}

}  // namespace
}  // namespace kob

using namespace kob;

// The setters differ in the type of column and in how the trace calls the value.
#define KOB_SETTER(function, type, Value, name)                                           \
  int32_t function(GX_STREAM* stream, int16_t column, const Value* name) {                \
    return TRACED_AS(#function, set(stream, column, type, name), ADR(stream), IN(column), \
                     IN(name));                                                           \
  }
// The value travels as a const void*, so the compiler can't tell whether the column type and the C
// type of a line belong together. A wrong pair would copy the wrong number of bytes. The structs
// for large objects are read as GX_BLOB_INFO in set_object and must keep its layout.
KOB_SETTER(GX_stream_set_smallint, GX_INT16_TYPE, int16_t, short_val)
KOB_SETTER(GX_stream_set_integer, GX_INT32_TYPE, int32_t, int_val)
KOB_SETTER(GX_stream_set_int64, GX_INT64_TYPE, int64_t, int64_val)
KOB_SETTER(GX_stream_set_float, GX_FLOAT32_TYPE, float, float_val)
KOB_SETTER(GX_stream_set_double, GX_FLOAT64_TYPE, double, double_val)
KOB_SETTER(GX_stream_set_oledate, GX_DATE_TYPE, double, timestamp_val)
KOB_SETTER(GX_stream_set_nstring, GX_NSTRING_TYPE, WChar, string_val)
KOB_SETTER(GX_stream_set_blob, GX_BLOB_TYPE, GX_BLOB_INFO, blob_val)
KOB_SETTER(GX_stream_set_nclob, GX_NCLOB_TYPE, GX_NCLOB_INFO, nclob_val)
KOB_SETTER(GX_stream_set_shape, GX_SHAPE_TYPE, GX_SHAPE, shape_val)
KOB_SETTER(GX_stream_set_xml, GX_XML_TYPE, GX_XMLDOC, xml_val)
KOB_SETTER(GX_stream_set_timestamptz, GX_TIMESTAMP_TZ, GX_DBTIMESTAMPTZINFO, timestamptz_val)
#undef KOB_SETTER

int32_t GX_stream_set_stringW(GX_STREAM* stream, int16_t column, const WChar* string_val) {
  return TRACED(set(stream, column, GX_STRING_TYPE, string_val), ADR(stream), IN(column),
                IN(string_val));
}
int32_t GX_stream_set_string(GX_STREAM* stream, int16_t column, const char* string_val) {
  return set_narrow(stream, column, {string_val}, GX_stream_set_stringW);
}

int32_t GX_stream_set_uuidW(GX_STREAM* stream, int16_t column, const WChar* uuid_val) {
  return TRACED(set(stream, column, GX_UUID_TYPE, uuid_val), ADR(stream), IN(column), IN(uuid_val));
}
int32_t GX_stream_set_uuid(GX_STREAM* stream, int16_t column, const char* uuid_val) {
  return set_narrow(stream, column, {uuid_val, 39}, GX_stream_set_uuidW);
}

int32_t GX_stream_set_clobW(GX_STREAM* stream, int16_t column, const GX_CLOB_INFO* clob_val) {
  return TRACED(set(stream, column, GX_CLOB_TYPE, clob_val), ADR(stream), IN(column), IN(clob_val));
}
int32_t GX_stream_set_clob(GX_STREAM* stream, int16_t column, const GX_CLOB_INFO* clob_val) {
  // This goes first because the buffer is read through clob_val below. The wide form stores null
  // as NULL.
  if (!clob_val) return GX_stream_set_clobW(stream, column, nullptr);
  const auto set_text = [](GX_STREAM* handle, int16_t number, const WChar* text) {
    const GX_BLOB_INFO object = object_of(text);
    // The length is counted anew from the wide text, since the one in 8-bit bytes no longer fits:
    // 3 ASCII letters become 6 bytes. The object and its text need to last only until the wide
    // setter has copied them.
    const GX_CLOB_INFO wide{object.blob_length, object.blob_buffer};
    return GX_stream_set_clobW(handle, number, &wide);
  };
  return set_narrow(stream, column, {clob_val->clob_buffer}, set_text);
}

int32_t GX_stream_set_date(GX_STREAM* stream, int16_t column, const GX_TM* date_val) {
  return TRACED(set_date(stream, column, date_val), ADR(stream), IN(column), IN(date_val));
}

int32_t GX_stream_bind_input_columnW(GX_STREAM* stream, int16_t column, void* data,
                                     uint16_t* indicator) {
  // The trace gets bare addresses, because what data points to depends on the type of the column.
  // The form records whether the caller's texts are wide or 8-bit; the two functions differ in
  // nothing else.
  return TRACED(bind_input(stream, column, data, indicator, StreamColumn::kWide), ADR(stream),
                IN(column), OPAQUE("void", data), OPAQUE("SHORT", indicator));
}
int32_t GX_stream_bind_input_column(GX_STREAM* stream, int16_t column, void* data,
                                    uint16_t* indicator) {
  return TRACED(bind_input(stream, column, data, indicator, StreamColumn::kNarrow), ADR(stream),
                IN(column), OPAQUE("void", data), OPAQUE("SHORT", indicator));
}
