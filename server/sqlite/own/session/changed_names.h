// What other programs have renamed, dropped or made anew, by the marks in the schema
// (foreign_changes.h).
#ifndef KOB_SERVER_SQLITE_OWN_SESSION_CHANGED_NAMES_H_
#define KOB_SERVER_SQLITE_OWN_SESSION_CHANGED_NAMES_H_

#include <map>
#include <string>
#include <vector>

#include "own/tables/trigger_order.h"
#include "server/store/session/session.h"

namespace kob::store {

// Where a catalogue names a column: in this field of the row with this number.
struct Field {
  const char *catalogue, *name, *key;
};
struct NamedColumn {
  Field field;
  int64_t number;
  std::u16string table, from, to;
};

struct Changes {
  std::map<std::string, std::u16string, LessIgnoringCase> tables;  // their present names by the old
  std::vector<NamedColumn> columns;
  // Without a mark, by their numbers. Full-text indexes have none but that of their table.
  std::vector<int64_t> layers, registrations, rasters, archives;
  std::vector<int64_t> row_ids;  // registrations of tables that were made anew without them
  std::vector<std::u16string> texts;
  std::vector<std::u16string> gone;  // tables of which something is known
  bool have_other_columns = false;   // those of states and histories
  bool are_rows_renumbered = false;  // see renumbered_rows.h
  TableNames late_triggers;          // those that have some, see trigger_order.h
  // Views of DEFAULT that earlier releases have made: they name their store "main", and no program
  // can attach a file with such a view.
  std::vector<std::u16string> former_views;

  // Nobody gets a wrong answer by these.
  void leave_what_can_wait() {
    late_triggers.clear();
    former_views.clear();
  }
  bool empty() const {
    return tables.empty() && columns.empty() && layers.empty() && registrations.empty() &&
           rasters.empty() && archives.empty() && row_ids.empty() && texts.empty() &&
           gone.empty() && !have_other_columns && !are_rows_renumbered && late_triggers.empty() &&
           former_views.empty();
  }
};

// False when nobody can know.
bool find_changes(Session& s, Changes* changes);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_SESSION_CHANGED_NAMES_H_
