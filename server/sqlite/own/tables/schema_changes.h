// Changes of the schema past two faults of SQLite.
#ifndef KOB_SERVER_SQLITE_OWN_TABLES_SCHEMA_CHANGES_H_
#define KOB_SERVER_SQLITE_OWN_TABLES_SCHEMA_CHANGES_H_

#include "server/store/tables/schema_changes.h"

namespace kob::store {

// SQLite refuses all renames while it can't read a view or a trigger, which others have left behind
// without their table: those are taken out of the way, and put back as they were. (A view that was
// sound until now, "error in view v after drop column", stays, and the change is refused.) And it
// writes the new name of a table also where a trigger says `excluded`, which then keeps old values.
int32_t run_change(Session& s, const std::function<int32_t()>& change);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_TABLES_SCHEMA_CHANGES_H_
