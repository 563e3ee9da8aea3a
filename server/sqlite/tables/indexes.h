// The commands on the indexes of tables. Those that the server has for itself, by names with
// "kob_", are none of them.
#ifndef KOB_SERVER_SQLITE_TABLES_INDEXES_H_
#define KOB_SERVER_SQLITE_TABLES_INDEXES_H_

#include "server/sqlite/session/session.h"

namespace kob::sqlite {

// "icufoldcase", an order of texts without regard to case in any script.
void add_collation(Session& s);

}  // namespace kob::sqlite

#endif  // KOB_SERVER_SQLITE_TABLES_INDEXES_H_
