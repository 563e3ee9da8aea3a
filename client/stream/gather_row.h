// The row that a stream writes next, from what the caller has set and bound.
#ifndef KOB_CLIENT_STREAM_GATHER_ROW_H_
#define KOB_CLIENT_STREAM_GATHER_ROW_H_

#include "client/stream/stream.h"

namespace kob {

// All of a row is checked before anything is sent: a server that has the command waits for the
// rest. A column of ids for which the caller has no value gets one that the server has reserved.
int32_t gather_row(Stream& stream, Request& r);
// Values that were set are those of one row.
void reset_row(Stream& stream);

// The column that waits for a reserved id, or -1.
int16_t reserved_id_column(const Stream& stream);
// SQL may have given the id of a new row to another one since it was reserved. The server knows
// which are free: true when the row has another id now.
bool takes_another_id(Stream& stream, Request& r, int16_t column);

}  // namespace kob

#endif  // KOB_CLIENT_STREAM_GATHER_ROW_H_
