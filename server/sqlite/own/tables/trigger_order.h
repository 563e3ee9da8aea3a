// SQLite runs the newest trigger of a table first. One of a client may change the row that has just
// come, or delete it again, or end the work (RAISE(IGNORE)). Were it the first, the server's own
// would hear of that change before they hear of the row, or of neither, and indexes and histories
// would keep what the table no longer has. So the server's are always the newest: whatever a
// client's then does they see as one more change.
#ifndef KOB_SERVER_SQLITE_OWN_TABLES_TRIGGER_ORDER_H_
#define KOB_SERVER_SQLITE_OWN_TABLES_TRIGGER_ORDER_H_

#include <string>
#include <vector>

#include "server/store/session/session.h"

namespace kob::store {

// Has any table a trigger that would run before those of the server?
bool has_late_triggers(Session& s);
// Those where such a trigger speaks of its own table, whose rows it may have changed unheard.
std::vector<std::u16string> tables_changed_unheard(Session& s);
// After triggers were made, within a transaction: makes the server's anew where they would be late.
int32_t run_own_triggers_first(Session& s);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_TABLES_TRIGGER_ORDER_H_
