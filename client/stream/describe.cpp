// What is known of the columns of a stream.
#include "base/system/names.h"
#include "base/system/wide_string.h"
#include "client/stream/define.h"
#include "client/stream/values.h"
#include "client/trace/traced.h"

namespace kob {
namespace {

// Past the null check the count is 0 until a real one is known, so a refusal leaves no stale
// number with the caller. A stream not yet initialized is out of sequence; one that is initialized
// but has no columns is told that it is not a select.
int32_t count_columns(GX_STREAM* handle, int16_t* count) {
  return any_stream_call(handle, [&](const Stream& stream, Request&) {
    if (!count) return GXE_NULL_POINTER;
    *count = 0;
    if (stream.status < kInitialize) return GXE_OUT_OF_SEQUENCE;
    if (stream.operation == kNoOperation || stream.row.num_columns == 0) return GXE_NOT_A_SELECT;
    *count = stream.row.num_columns;
    return GXE_SUCCESS;
  });
}

// Callers count columns from 1 and the stream from 0, so column 1 is definition(0) and number may
// go up to num_columns itself. The caller's record is written only after all checks have passed.
int32_t describe_column(GX_STREAM* handle, int16_t number, GX_COLUMN_DEF* definition) {
  return any_stream_call(handle, [&](const Stream& stream, Request&) {
    if (!definition) return GXE_NULL_POINTER;
    if (stream.status < kInitialize) return GXE_OUT_OF_SEQUENCE;
    if (stream.operation == kNoOperation || stream.row.num_columns == 0) return GXE_NOT_A_SELECT;
    if (number < 1 || number > stream.row.num_columns) return GXE_INVALID_PARAMETER;
    *definition = stream.definition(number - 1);
    // The type is changed in the caller's copy alone. The stream keeps the real one, by which its
    // values are read and written.
    if (passes_for_string(stream, definition->kob_type)) definition->kob_type = GX_STRING_TYPE;
    return GXE_SUCCESS;
  });
}

// The caller's array must have room for all masks of the stream, since no size is passed in and
// none is told. The masks belong to the row last fetched, hence the demand for kFetch.
int32_t get_masks(GX_STREAM* handle, int32_t* masks) {
  return stream_call(handle, [&](const Stream& stream, Request&) {
    if (!masks) return GXE_NULL_POINTER;
    if (stream.status != kFetch) return GXE_OUT_OF_SEQUENCE;
    if (stream.operation != kFetchRow && stream.operation != kLayerQuery &&
        stream.operation != kLogQuery)
      return GXE_INVALID_STREAM_OPERATION;
    // A query may be of the right kind and still have no masks, which gets a status of its own and
    // leaves the array untouched.
    if (stream.masks.empty()) return GXE_NO_SPATIAL_MASKS;
    std::ranges::copy(stream.masks, masks);
    return GXE_SUCCESS;
  });
}

// Answers for prepared SQL only, and there from the moment of the prepare: no row has to be
// fetched. The type is the one kept in the stream's own column record.
int32_t get_spatial_type(GX_STREAM* handle, int16_t number, int32_t* type) {
  return stream_call(handle, [&](const Stream& stream, Request&) {
    if (stream.status < kInitialize) return GXE_OUT_OF_SEQUENCE;
    if (stream.operation != kPreparedSql) return GXE_INVALID_STREAM_OPERATION;
    if (!type) return GXE_NULL_POINTER;
    if (number < 1 || number > stream.row.num_columns) return GXE_INVALID_PARAMETER;
    // Checked after the range, because definition() is asked with number - 1, which must be an
    // index that exists.
    if (stream.definition(number - 1).kob_type != GX_SHAPE_TYPE) return GXE_WRONG_COLUMN_TYPE;
    *type = stream.columns[number - 1].spatial_type;
    return GXE_SUCCESS;
  });
}

// The stream only lends its place on the server.
int32_t last_generated_id(GX_STREAM* handle, const WChar* table, const WChar* column, int64_t* id) {
  return stream_call(handle, [&](const Stream& stream, Request& r) {
    if (!id) return GXE_NULL_POINTER;
    // The write mode decides, not whether rows are waiting: a buffered stream is refused even just
    // after a flush. The id is set to 0 so that no older one is mistaken for the answer.
    if (stream.buffered_write) {  // the rows are not yet there
      *id = 0;
      return GXE_OUT_OF_SEQUENCE;
    }
    if (!table || !column) return GXE_NULL_POINTER;
    if (int32_t status = check_table(table, 419)) return status;
    if (!*column) return GXE_INVALID_COLUMN_DEFINITION;
    // How long a column name may be depends on the connection, unlike the fixed 419 for tables.
    if (int32_t status = GXS_verify_column_name_length(column, r.connection().column_names.allowed))
      return status;
    return r.call(Command::GetLastAincrId, stream.id, table, column, sized(id, kWideIds));
  });
}

}  // namespace
}  // namespace kob

using namespace kob;

int32_t GX_stream_num_result_columns(GX_STREAM* stream, int16_t* num_columns) {
  return TRACED(count_columns(stream, num_columns), ADR(stream), OUT(num_columns));
}
int32_t GX_stream_describe_columnW(GX_STREAM* stream, int16_t column, GX_COLUMN_DEF* column_def) {
  return TRACED(describe_column(stream, column, column_def), ADR(stream), IN(column),
                OUT(column_def));
}
// Asks the wide function and narrows its answer. A null column_def is passed on as null, so that
// the wide call refuses it and the code below it can rely on the pointer.
int32_t GX_stream_describe_column(GX_STREAM* stream, int16_t column, GX_COLUMN_DEF_A* column_def) {
  GX_COLUMN_DEF wide{};
  if (int32_t status = GX_stream_describe_columnW(stream, column, column_def ? &wide : nullptr))
    return status;
  // What is computed is called by its text, and that may have any letters.
  if (int32_t status = put_narrow_part(column_def->column_name, view(wide.column_name)))
    return status;
  // The two records differ in the type of the name, so the other fields are copied one by one, and
  // only once the name has been converted.
  column_def->kob_type = wide.kob_type;
  column_def->size = wide.size;
  column_def->decimal_digits = wide.decimal_digits;
  column_def->nulls_allowed = wide.nulls_allowed;
  column_def->row_id_type = wide.row_id_type;
  return GXE_SUCCESS;
}
int32_t GX_stream_get_spatial_type(GX_STREAM* stream, int16_t column_number,
                                   int32_t* spatial_type) {
  return TRACED(get_spatial_type(stream, column_number, spatial_type), ADR(stream),
                IN(column_number), OUT(spatial_type));
}
int32_t GX_stream_get_spatial_masks(GX_STREAM* stream, int32_t* masks) {
  return TRACED(get_masks(stream, masks), ADR(stream), OUT(masks));
}

int32_t GX_stream_get_last_autoincrement_id64W(GX_STREAM* stream, const WChar* table,
                                               const WChar* column, int64_t* id) {
  return TRACED(last_generated_id(stream, table, column, id), ADR(stream), IN(table), IN(column),
                OUT(id));
}
// Asks for the 64-bit id and narrows it, so the checks and the trace are those of the wide call.
int32_t GX_stream_get_last_autoincrement_idW(GX_STREAM* stream, const WChar* table,
                                             const WChar* column, int32_t* id) {
  int64_t wide = 0;
  const int32_t status =
      GX_stream_get_last_autoincrement_id64W(stream, table, column, id ? &wide : nullptr);
  // 2147483647 still goes through; 2147483648 is refused, and the caller's id is then left as it
  // was.
  if (id && !status && wide > INT32_MAX) return GXE_OVERFLOW_32BIT;
  // Also reached after a failure, when wide is still 0 unless the call has put something into it.
  if (id) *id = static_cast<int32_t>(wide);
  return status;
}
// The table's limit is the same 419 that the wide form checks. The column names its own status,
// the one that the wide form gives for an empty column name.
int32_t GX_stream_get_last_autoincrement_id64(GX_STREAM* stream, const char* table,
                                              const char* column, int64_t* id) {
  return call_wide(GX_stream_get_last_autoincrement_id64W, stream, NarrowText{table, 419},
                   NarrowText{column, 128, GXE_INVALID_COLUMN_DEFINITION}, id);
}
int32_t GX_stream_get_last_autoincrement_id(GX_STREAM* stream, const char* table,
                                            const char* column, int32_t* id) {
  return call_wide(GX_stream_get_last_autoincrement_idW, stream, NarrowText{table, 419},
                   NarrowText{column, 128, GXE_INVALID_COLUMN_DEFINITION}, id);
}
