// SQLite runs the newest trigger of a table first. One of a client may change the row that has just
// come, or delete it again, or end the work (RAISE(IGNORE)). Were it the first, the server's own
// would hear of that change before they hear of the row, or of neither, and indexes and histories
// would keep what the table no longer has. So the server's are always the newest: whatever a
// client's then does they see as one more change.
#ifndef KOB_SERVER_SQLITE_OWN_TABLES_TRIGGER_ORDER_H_
#define KOB_SERVER_SQLITE_OWN_TABLES_TRIGGER_ORDER_H_

#include <map>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "server/store/session/session.h"
#include "server/store/tables/given_ids.h"

namespace kob::store {

using TableNames = std::set<std::string, LessIgnoringCase>;

// Finds the tables that have a trigger which would run before those of the server.
class LateTriggers {
 public:
  // All triggers are to come in the order of their rows in the schema.
  void add(std::string_view trigger, std::string_view table);
  const TableNames& tables() const { return tables_; }

 private:
  std::map<std::string, int, LessIgnoringCase> ranks_;  // the greatest that a table has so far
  TableNames tables_;
};

// Those of them whose rows may have changed, or come, without a word to the server's triggers.
std::vector<std::u16string> changed_unheard(Session& s, const TableNames& late);
// After triggers were made, within a transaction: makes the server's anew where they would be late.
int32_t run_own_triggers_first(Session& s);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_TABLES_TRIGGER_ORDER_H_
