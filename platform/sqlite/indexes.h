// The commands on the indexes of tables. Those that the server has for itself, by names with
// "kob_", are none of them.
#ifndef KOB_PLATFORM_SQLITE_INDEXES_H_
#define KOB_PLATFORM_SQLITE_INDEXES_H_

#include "platform/sqlite/session.h"

namespace kob::sqlite {

// "icufoldcase", an order of texts without regard to case in any script.
void add_collation(Session& s);

}  // namespace kob::sqlite

#endif  // KOB_PLATFORM_SQLITE_INDEXES_H_
