// Tables with branches: several people edit one table, each for himself.
//
// The default branch is the table itself, with all that any table has. Beside the table of
// registration 7 lies kob_b7. It has one row for what a row was before each change of the default
// branch, and one for what it is since each edit of a named branch:
//
//   kob_vid     its own id
//   kob_state   default branch: minus the moment of the change, a Julian day times 2^31, which is a
//               whole number exactly. Named branch: the edit, by its id in kob_branch_edits
//   kob_gone    1: the row was not there; or the edit has deleted it
//   kob_post    default branch: the named one whose post made the change, or NULL. Named branch:
//               the moment from which on the default branch has this, too, or what the branch has
//               put in its place; or NULL
//   ...         the columns of the table
//
// Of the entries of a row that a stream sees (BranchLine), the one with the greatest kob_state
// counts; without any, the table's own row. That is the rule of versions, so all that reads them
// (stream_table.h) reads branches, too. A named branch is the default branch as of its ancestor
// moment with its own edits on top: it sees the changes of the default branch since then, which
// undoes them, and its edits but those that the default branch had by then.
//
// Triggers write the history of the default branch, so that edits by any SQL count. For its layer 5
// there is kob_vindex_5, as for versions. kob_branches has the branches, kob_branch_edits the edits
// of the named ones with their moments, and kob_branch_tables since when tables have branches.
#ifndef KOB_SERVER_SQLITE_OWN_VERSIONS_BRANCH_TABLES_H_
#define KOB_SERVER_SQLITE_OWN_VERSIONS_BRANCH_TABLES_H_

#include <string>

#include "own/versions/versioned_tables.h"

namespace kob::store {

// Streams see the edits of a branch by their list (BranchLine::edits).
inline constexpr bool kListsEdits = true;
// Where clients find branches by conditions of their own, with moments as the store has dates.
inline constexpr char kBranchesWithDates[] = "kob_branches";

// The tables of branches, which are there as soon as anything has some.
int32_t make_branches(Session& s);

// What stands in a CREATE TABLE, for rows that may be gone: these have nothing but their id. `part`
// declares a column, with its name in SQL, or a constraint.
std::string without_gone_rows(const std::string& part, const std::string& column = "");

// The triggers that write the history of the default branch.
std::string history_triggers_sql(const VersionedTable& table);
std::string drop_history_triggers_sql(int32_t registration);
// For rows that were gathered without them, all at once: new ones, which were not there before, or
// those that are yet to be changed, as they are.
int32_t enter_rows(Session& s, const VersionedTable& table, const RowRanges& ranges, bool are_new);

// The SQL functions that they call, and kob_edit(), the edit into which the session writes.
void add_branch_functions(Session& s);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_VERSIONS_BRANCH_TABLES_H_
