// The description of a query, the largest record of the channel.
#ifndef KOB_BASE_PROTOCOL_QUERY_RECORD_H_
#define KOB_BASE_PROTOCOL_QUERY_RECORD_H_

#include "base/protocol/channel.h"
#include "kob/query.h"

// Null is written as an empty description. The reader's record must be a new one; what it allocates
// is given back with the record, also after a failure. A branch join crosses only within a process.
GX_API int32_t CH_write_query_info(CHANLSYS* channel, const GX_QUERYINFO* query);
GX_API int32_t CH_read_query_info(CHANLSYS* channel, GX_QUERYINFO* query);

namespace kob {
// Since this release a server takes the values of a query that it answers at once. They stand
// behind its description, whose markers say so by a flag: other clients have bound none.
constexpr int32_t kValuesOfQuestions = 109505;
constexpr int32_t kValueFollows = 1 << 30;
}  // namespace kob

#endif  // KOB_BASE_PROTOCOL_QUERY_RECORD_H_
