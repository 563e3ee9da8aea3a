// Rows of which every column is bound go from their block straight to the caller's variables. The
// others, and what is seldom, go by the record of the stream.
#ifndef KOB_CLIENT_STREAM_BOUND_ROWS_H_
#define KOB_CLIENT_STREAM_BOUND_ROWS_H_

#include "client/stream/stream.h"

namespace kob {

// The columns of a result that begins, or none when its rows can't go so.
std::vector<BoundColumn> bound_columns(const Stream& stream);

// Reads the next row by `stream.bound_columns`. False when there is none in the block, or it must
// go the other way, for which it is still there.
bool read_bound_row(Stream& stream);

}  // namespace kob

#endif  // KOB_CLIENT_STREAM_BOUND_ROWS_H_
