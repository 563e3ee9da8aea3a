// What setters, bindings and getters of values share.
#ifndef KOB_CLIENT_STREAM_VALUES_H_
#define KOB_CLIENT_STREAM_VALUES_H_

#include "client/stream/stream.h"
#include "kob/date.h"

namespace kob {

// May a large object go into the column, counted from 0?
int32_t check_object(const Stream& stream, int16_t column, const GX_BLOB_INFO& object);
void free_object(GX_BLOB_INFO* object);
// Wide text into 8-bit text, in a buffer with room for both and the terminator.
int32_t make_narrow(GX_BLOB_INFO* object);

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

}  // namespace kob

#endif  // KOB_CLIENT_STREAM_VALUES_H_
