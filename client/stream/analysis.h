// Analyses that a server runs: streams that take their rows, or give them.
#ifndef KOB_CLIENT_STREAM_ANALYSIS_H_
#define KOB_CLIENT_STREAM_ANALYSIS_H_

#include "client/stream/stream.h"

namespace kob {

// The shapes of an analysis may each be in a reference of their own, which comes in front of the
// row, in the block or behind it. What is wrong with one is told in the end: the row must be read
// in any case.
int32_t read_references_of_row(Stream& stream, Request& r, int32_t* problem);

}  // namespace kob

#endif  // KOB_CLIENT_STREAM_ANALYSIS_H_
