// The commands on the indexes of tables. Those that the server has for itself, by names with
// "kob_", are none of them.
#ifndef KOB_SERVER_SQLITE_OWN_INDEXES_H_
#define KOB_SERVER_SQLITE_OWN_INDEXES_H_

#include "server/store/session/session.h"

namespace kob::store {

// "icufoldcase", an order of texts without regard to case in any script.
void add_collation(Session& s);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_INDEXES_H_
