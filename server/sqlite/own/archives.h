// Archives: the history of a table, kept by triggers, so that edits by any SQL count.
//
// For the table of registration 7 there is a history table with the table's columns and its own id,
// and the moments from which and to which each row was so. kOpenEnd stands for rows that are there
// now. kob_archives names the table and its columns, kob_clock has the last moment that was given.
//
// All changes of a transaction have one moment, kob_moment(): that of its first change, with the
// right to write in hand, and later than all before. So the table as of a moment is what everybody
// saw then.
#ifndef KOB_SERVER_SQLITE_OWN_ARCHIVES_H_
#define KOB_SERVER_SQLITE_OWN_ARCHIVES_H_

#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "kob/branch.h"
#include "own/table_definition.h"

namespace kob::store {

constexpr const char* kOpenEnd = "5373483.5";  // the last day of the year 9999

struct ArchivedTable {
  int32_t registration = 0;
  std::u16string name, row_id, history, from, to, history_id;
  std::vector<ColumnOfTable> columns;
  std::vector<std::pair<int32_t, int32_t>> layers;  // of the table, and of the history
  int64_t start_time = 0, flags = 0;

  std::string id() const { return std::to_string(registration); }
};
using ArchivedPtr = std::shared_ptr<const ArchivedTable>;

// Null for one without an archive.
ArchivedPtr archived_table(Session& s, std::u16string_view table);
std::vector<std::u16string> archived_tables(Session& s);
// By the name of the history.
ArchivedPtr archive_in(Session& s, std::u16string_view history);

// GXE_NOT_ON_ARCHIVING_TABLE when a table has other columns than its history.
int32_t check_archives(Session& s);
// Before a table goes, is emptied or gets another name. GXE_NOT_ON_ARCHIVING_TABLE for the history
// of another one, which could not be changed any more, or be read at a moment, without it.
int32_t check_no_history(Session& s, std::u16string_view table);
// Before a table gets a layer or rasters, which its history, or the table of which it is the
// history, would not have.
int32_t check_no_archive(Session& s, std::u16string_view table);
// Before a table goes. Its own history stays, as a table of the user.
int32_t forget_archive(Session& s, std::u16string_view table);

// The triggers that write the history.
int32_t watch_archived_table(Session& s, const ArchivedTable& table);
int32_t leave_archived_table(Session& s, const ArchivedTable& table);
// What ends the entry of the row ?1 when it has gone without a trigger.
std::vector<std::string> end_of_row_sql(const ArchivedTable& table);

// Many rows that come or change in a transaction are gathered (Session::archive_loads), and this
// writes their history, all at once. A failure keeps what is left to write, for the next attempt.
int32_t end_archive_loads(Session& s);

// The SQL functions that triggers call.
void add_archive_functions(Session& s);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_ARCHIVES_H_
