// What setters, bindings and getters of values share.
#ifndef KOB_CLIENT_STREAM_VALUES_H_
#define KOB_CLIENT_STREAM_VALUES_H_

#include "client/stream/stream.h"
#include "kob/date.h"

namespace kob {

constexpr int32_t kFirstWithWideClobs = 92007;  // servers before it have CLOBs in 8 bits

// May a large object go into the column, counted from 0?
int32_t check_object(const Stream& stream, int16_t column, const GX_BLOB_INFO& object);
void free_object(GX_BLOB_INFO* object);
// Wide text into 8-bit text, in a buffer with room for both and the terminator.
int32_t make_narrow(GX_BLOB_INFO* object);

// Can a marker have a value of this type?
inline bool is_marker_type(int32_t type) {
  return (type >= GX_INT16_TYPE && type <= GX_DATE_TYPE) || type == GX_INT64_TYPE ||
         type == GX_UUID_TYPE || type == GX_NSTRING_TYPE || type == GX_TIMESTAMP_TZ;
}

// Are the surrogates in pairs? Half a character can't be stored. The units lie anywhere.
bool is_text(const void* units, size_t count);

// Says in `err_msg2` why the stream refuses what it is asked for.
void explain(Stream& stream, std::string_view why);
// GXE_OUT_OF_SEQUENCE, with the call that has to come first.
int32_t refuse_order(Stream& stream);
// GXE_INVALID_PARAMETER for a column that the stream hasn't got, counted from 1.
int32_t check_number(Stream& stream, int16_t column);
// GXE_INVALID_COLUMN_VALUE for a text that is too long for its column, with both in the stream's
// error record.
int32_t refuse_length(Stream& stream, int16_t column, size_t length, size_t room);

// The status, of which the stream's error record then says at which column it came about. What it
// says already stays. Statuses of shapes have a reason of their own.
int32_t at_column(Stream& stream, int16_t column, int32_t status);

// Applications can have every kind of text as a plain string. Is a column of this type then one?
inline bool passes_for_string(const Stream& stream, int32_t type) {
  return stream.connection->state->describes_text_as_one_type &&
         (type == GX_CLOB_TYPE || type == GX_NSTRING_TYPE || type == GX_NCLOB_TYPE);
}
// ... though it is a large object?
inline bool is_string_object(const Stream& stream, int16_t column) {
  const int32_t type = stream.definition(column).kob_type;
  return type != GX_NSTRING_TYPE && passes_for_string(stream, type);
}
// A bound variable for national text is wide, also without W, unless it passes for a string.
inline StreamColumn::Form form_of_text(const Stream& stream, int32_t type,
                                       StreamColumn::Form form) {
  return type == GX_NSTRING_TYPE && !passes_for_string(stream, type) ? StreamColumn::kWide : form;
}

}  // namespace kob

#endif  // KOB_CLIENT_STREAM_VALUES_H_
