// Changes of the schema past faults of SQLite.
#ifndef KOB_SERVER_SQLITE_OWN_TABLES_SCHEMA_CHANGES_H_
#define KOB_SERVER_SQLITE_OWN_TABLES_SCHEMA_CHANGES_H_

#include "server/store/tables/schema_changes.h"

namespace kob::store {

// SQLite refuses all renames while it can't read a view or a trigger, which others have left behind
// without their table: those are taken out of the way, and put back as they were. (A view that was
// sound until now, "error in view v after drop column", stays, and the change is refused.) Nor does
// it rename anything while an index goes by a collation that this program lacks.
int32_t past_refusals(Session& s, const std::function<int32_t()>& change);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_TABLES_SCHEMA_CHANGES_H_
