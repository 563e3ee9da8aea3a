// Archived tables whose columns change. A new column comes into the history, too, one with another
// name gets it there, and one that goes stays in the history.
#ifndef KOB_SERVER_SQLITE_OWN_VERSIONS_HISTORY_COLUMNS_H_
#define KOB_SERVER_SQLITE_OWN_VERSIONS_HISTORY_COLUMNS_H_

#include <string>
#include <vector>

#include "server/store/versions/archives.h"

namespace kob::store {

// A column as the history declares it: its rows may have what new rows of the table have not, and
// one value more than once.
std::string declaration_in_history(Session& s, std::u16string_view table,
                                   std::u16string_view column);

// After columns have got other names, before anything else that goes by the names of columns. Where
// the history has another column with such a name, from before, a client is refused. What other
// programs have done can't be: then that column gets another name.
enum class ChangedBy { kClient, kOthers };
int32_t rename_history_columns(Session& s, ChangedBy who);
// The columns that archives need of their histories. They can't be taken away or renamed there.
struct HistoryColumns {
  std::u16string history;
  std::vector<std::u16string> names;
};
std::vector<HistoryColumns> columns_of_histories(Session& s);
// ... but GXE_NOT_ON_ARCHIVING_TABLE when one of them is gone.
int32_t check_histories(Session& s, const std::vector<HistoryColumns>& before);

// SQLite drops no column that a trigger names. When the last failure was this, the triggers are
// dropped, and the table comes back, for watch_archived_table() once the column has gone.
std::u16string leave_for_dropped_column(Session& s);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_VERSIONS_HISTORY_COLUMNS_H_
