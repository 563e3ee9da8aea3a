// Archives: the history of a table.
//
// For the table of registration 7 there is a history table with the table's columns and its own id,
// and the moments from which and to which each row was so. kOpenEnd (own/database/dialect.h) stands
// for rows that are there now. Columns that the table has lost stay in the history. kob_archives
// names the table and its columns, kob_clock has the last moment that was given.
//
// Triggers write it (own/versions/history_table.h), so that edits by any SQL count. Of a table with
// versions it is the history of DEFAULT, which is written when DEFAULT moves; kob_archived_states
// has the state where that was the last time. Only while there are no states rows change in the
// table itself, and then the triggers hear of it.
//
// All changes of a transaction have one moment, later than all before, which it gets when nobody
// else can commit before it: in SQLite with its first change, in PostgreSQL with its commit. So the
// table as of a moment is what everybody saw then. (Only when a branch takes up such a moment in
// between, what is changed behind that has a later one.)
#ifndef KOB_SERVER_STORE_VERSIONS_ARCHIVES_H_
#define KOB_SERVER_STORE_VERSIONS_ARCHIVES_H_

#include <functional>
#include <map>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "kob/branch.h"
#include "server/store/tables/columns_of_table.h"

namespace kob::store {

class Sight;

struct ArchivedTable {
  int32_t registration = 0;
  std::u16string name, row_id, history, from, to, history_id;
  std::vector<ColumnOfTable> columns;
  std::vector<std::pair<int32_t, int32_t>> layers;  // of the table, and of the history
  int64_t start_time = 0, flags = 0;
  int64_t history_number = 0;  // in PostgreSQL, which knows it by that whatever it is called
  // Columns that other programs have changed, which the history doesn't follow before the next
  // change of a row: the names that it has for them until then, and what stands for those that it
  // hasn't got, or with another type.
  std::map<std::u16string, std::u16string> former_names{};
  std::map<std::u16string, std::string> new_values{};

  std::string id() const { return std::to_string(registration); }
  // A column of the table in the history.
  std::string past_column(const std::u16string& column) const {
    const auto former = former_names.find(column);
    return quoted(former == former_names.end() ? column : former->second);
  }
};
using ArchivedPtr = std::shared_ptr<const ArchivedTable>;

// Null for one without an archive.
ArchivedPtr archived_table(Session& s, std::u16string_view table);
std::vector<std::u16string> archived_tables(Session& s);
// By the name of the history, and by the registration of the table.
ArchivedPtr archive_in(Session& s, std::u16string_view history);
ArchivedPtr archive_of(Session& s, int32_t registration);

// Before a table goes, is emptied or gets another name. GXE_NOT_ON_ARCHIVING_TABLE for the history
// of another one, which could not be changed any more, or be read at a moment, without it.
int32_t check_no_history(Session& s, std::u16string_view table);
// Before a table gets a layer or rasters, which its history, or the table of which it is the
// history, would not have.
int32_t check_no_archive(Session& s, std::u16string_view table);
// Before a table goes. Its own history stays, as a table of the user.
int32_t forget_archive(Session& s, std::u16string_view table);

// --- Moments, as Julian day numbers ---

constexpr double kSecondsPerDay = 86400, kMillisecond = 1 / 86400e3;
constexpr double kUnixToJulian = 2440587.5;  // the first second of 1970

int32_t make_clock(Session& s);
// In whole milliseconds, as clients have it: who asks for what was changed until now must not miss
// what he has changed himself a moment ago.
double now();
// That of the open transaction, or else the one that the next will have, if nobody comes before.
double next_moment(Session& s);
// That of the open transaction, which it gets with its first change. 0 when it can't be kept.
double take_moment(Session& s);
// The last one that was given.
double last_moment(Session& s);
// The next transaction that changes an archived table shall have this one; GXE_INVALID_DATE when it
// is to come, or not later than the last one. All edits that follow come later: behind a time to
// come, a table as of now would lack them.
int32_t want_moment(Session& s, double moment);
void forget_wanted_moment(Session& s);
// What the work of a post changes gets this moment, unless the transaction has one already, or
// somebody has come before.
int32_t at_moment(Session& s, double moment, const std::function<int32_t()>& work);
// Before somebody reads a history: who may read the table may do so, too. Gives it with its
// columns as they are now.
ArchivedPtr let_read_history(Session& s, const ArchivedPtr& table);
// Behind a FROM with the history, see VersionedTable::has_its_name().
std::string has_its_name(const ArchivedTable& table);
// The moment at which a stream reads, as a date in SQL.
std::string seen_moment(const Sight& sight);
// In seconds since 1970, the begun one included.
int64_t unix_time(double moment);

// --- Entries ---

std::u16string name_of_history(std::u16string_view table);  // for one that is given no name
// What ends those that a condition chooses, or those of some rows; `ids` is one such as "= ?1". The
// history lies in `schema`, which ends with a dot.
std::vector<std::string> end_of_entries_sql(const ArchivedTable& table,
                                            const std::string& condition,
                                            const std::string& schema = "");
std::vector<std::string> end_of_rows_sql(const ArchivedTable& table, const std::string& ids,
                                         const std::string& schema = "");
// An INSERT for new ones. Behind it come rows of names_in_history(), kMoment and kOpenEnd.
std::string begin_of_rows_sql(const ArchivedTable& table);
std::string names_in_history(const ArchivedTable& table, const std::string& row = "");

// The rows that everybody works with: a table, or a SELECT in brackets.
int32_t find_present_rows(Session& s, std::u16string_view table, std::string* rows);
// For the first entries: all rows have been there since a moment.
int32_t enter_rows(Session& s, const ArchivedTable& table, double begin, bool is_second);
// Notes where DEFAULT is: up to that state the history of a table with versions goes.
int32_t enter_default(Session& s, const ArchivedTable& table);
// After a table has got versions, or has lost them.
int32_t change_archive(Session& s, std::u16string_view table);
// All rows go at once.
int32_t empty_archived_table(Session& s, const ArchivedTable& table);

// --- What each database does in its own way (own/versions/history_table.h) ---

// The server's tables for archives. GXE_DBMS_UNSUPPORTED for a store that only its owner can give
// them.
int32_t make_archives(Session& s);
// For a table that gets an archive: its history, without entries.
int32_t make_history(Session& s, const ArchivedTable& table);
// The history is a table like any other from now on.
int32_t leave_history(Session& s, const ArchivedTable& table);
// Changes of the table are written into its history from now on.
int32_t watch_archived_table(Session& s, const ArchivedTable& table);
// The same after it has got versions, or has lost them.
int32_t watch_anew(Session& s, const ArchivedTable& table);
// Rows were changed of which no trigger has heard: their entries end, and they get new ones.
int32_t catch_up(Session& s, std::u16string_view table);
// The same for all tables with versions after DEFAULT has moved from one state to another, or was
// edited in the last one. Nothing is written twice.
int32_t archive_default(Session& s, int64_t from, int64_t to);
// After all changes of columns: the histories get the new ones. A column that comes back goes on
// where it has ended; of another type it is refused (GXE_NOT_ON_ARCHIVING_TABLE), and so is one
// with a name of the history's own columns (GXE_COLUMN_EXISTS).
int32_t follow_archives(Session& s);

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_VERSIONS_ARCHIVES_H_
