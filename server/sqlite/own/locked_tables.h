// Locks on a table go by its name, and follow it when another program gives it another one.
//
// That program knows nothing of locks, nor does the store of tables that were never registered. So
// beside the locks lies a list of all tables with their places in the store, as they were when a
// table was last locked. It is compared with the store whenever others have changed the schema, and
// before the next lock on a table.
#ifndef KOB_SERVER_SQLITE_OWN_LOCKED_TABLES_H_
#define KOB_SERVER_SQLITE_OWN_LOCKED_TABLES_H_

#include "server/store/session/session.h"

namespace kob::store {

void follow_locked_tables(Session& s);
// After a change of this session, which has moved the locks itself.
void remember_tables(Session& s);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_LOCKED_TABLES_H_
