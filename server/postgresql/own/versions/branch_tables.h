// Tables with branches: several people edit one table, each for himself.
//
// The default branch is the table itself, with all that any table has. Beside the table of
// registration 7 lies kob_b7, in its schema and of its owner. It has one row for what a row was
// before each change of the default branch, and one for what it is since each edit of a named
// branch:
//
//   kob_state   default branch: minus the moment of the change, a Julian day times 2^31, which is a
//               whole number exactly; less than all moments until the transaction ends. Named
//               branch: the edit, by its id in kob_branch_edits
//   kob_gone    1: the row was not there; or the edit has deleted it
//   kob_post    default branch: the named one whose post made the change, or NULL. Named branch:
//               the moment from which on the default branch has this, too, or NULL
//   ...         the columns of the table
//
// Of the entries of a row that a stream sees (BranchLine), the one with the greatest kob_state
// counts; without any, the table's own row.
//
// Triggers write the history of the default branch, so that edits by any SQL count, and a last one
// gives it the moment of the commit (branch_sql.cpp). Who changes a named branch has it for himself
// until he commits, so its edits and their moments have one order. Those of branch 3 have the ids
// from 3 * kEditsOfABranch on: so SQL finds them without a list.
#ifndef KOB_SERVER_POSTGRESQL_OWN_VERSIONS_BRANCH_TABLES_H_
#define KOB_SERVER_POSTGRESQL_OWN_VERSIONS_BRANCH_TABLES_H_

#include <string>

#include "own/versions/versioned_tables.h"

namespace kob::store {

inline constexpr int64_t kEditsOfABranch = int64_t{1} << 40;

// Streams see the edits of a branch by their list (BranchLine::edits).
inline constexpr bool kListsEdits = false;
// Where clients find branches by conditions of their own, with moments as the store has dates.
inline constexpr char kBranchesWithDates[] = "kob.kob_branches";

// The tables of branches.
std::string branches_sql();
std::string entered_rows_sql();    // ... and what enters changes of the default branch
std::string branches_views_sql();  // in the schema `kob`, for clients
int32_t make_branches(Session& s);

// Always true. Where a dump brings a table without the store, its triggers stay away by this.
inline constexpr char kWithStore[] = "WHEN (kob_store.kob_is_noted(NULL::bigint)) ";

// What a table needs beside kob_b7, and the end of all that.
int32_t watch_default_branch(Session& s, const VersionedTable& table);
int32_t leave_default_branch(Session& s, const VersionedTable& table);

// What lines see of branches, as sees_entry() asks for it: an array with numbers for each of them.
std::string branches_as_array(const Lines& lines);

// SQL that knows no branches must not change the default one while the client edits another: his
// unfinished work would appear to everybody. Before each command this tells the triggers so.
void guard_default_branch(Session& s);
// The same while the server itself changes it, perhaps for the post of a branch (BaseIsOpen).
bool tell_triggers(Session& s, int32_t posted);

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_VERSIONS_BRANCH_TABLES_H_
