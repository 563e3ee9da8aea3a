// The history of an archived table (archives.h) as SQLite has it: a table with an index by the ids
// of rows and the ends of their entries, and the triggers that write it.
//
// The triggers kob_archive_... also tell which column of the history is which of the table,
// whatever was renamed: SQLite changes the names in them.
#ifndef KOB_SERVER_SQLITE_OWN_VERSIONS_HISTORY_TABLE_H_
#define KOB_SERVER_SQLITE_OWN_VERSIONS_HISTORY_TABLE_H_

#include "server/store/versions/archives.h"

namespace kob::store {

inline bool has_archives(const Session&) {
  return true;  // it takes no longer to ask for one
}

// Its mark tells of another name (foreign_changes.h).
inline constexpr char kIdentityOfHistory[] = "0, 0";

// The triggers go.
int32_t leave_archived_table(Session& s, const ArchivedTable& table);
// The moment of what a trigger writes: that of the transaction, or in an attached store one by its
// own clock. 0 after a failure.
double take_moment_at_work(Session& s);
// May anything have begun with the moment of the open transaction?
bool may_have_moment(const Session& s);

// For statements that may write many entries: the spatial indexes get them all at once.
int32_t write_entries(Session& s, const ArchivedTable& table,
                      const std::function<int32_t()>& write);

// Many rows that come or change in a transaction are gathered (Loads::histories), and this
// writes their history, all at once. A failure keeps what is left to write, for the next attempt.
int32_t end_archive_loads(Session& s);
// What the default branch has in these rows, before they are changed without triggers.
int32_t enter_changed_rows(Session& s, int32_t registration, RowRanges ranges);

// For a statement about the rows of ranges: a SELECT of `values` for each row of the table that is
// there, which they call kob_row; and what runs the statement. SQLite keeps the pages that a
// statement changes, in case that it fails: so one statement, not one for each row.
std::string gathered_rows_sql(std::u16string_view table, const std::string& values);
int32_t run_for_gathered(Session& s, const std::string& sql, const RowRanges& ranges);

// The SQL functions that triggers call.
void add_archive_functions(Session& s);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_VERSIONS_HISTORY_TABLE_H_
