// Edits that become rows of the table itself: of states that are tidied away, and of branches that
// are posted. What they come from goes then, or counts as done.
#ifndef KOB_SERVER_STORE_VERSIONS_BASE_ROWS_H_
#define KOB_SERVER_STORE_VERSIONS_BASE_ROWS_H_

#include <string>
#include <string_view>

#include "own/versions/versioned_tables.h"

namespace kob::store {

// The changes that a condition on `v` chooses become rows of the table itself. They stay where they
// are, too. No row may be chosen twice. GXE_TABLE_NOT_VERSIONABLE when something that others have
// made since keeps a row from it.
int32_t write_to_base(Session& s, const VersionedTable& table, const std::string& condition);

// The condition that `v` is the last change of its row on a line of the command (Lines).
std::string is_latest(const VersionedTable& table, ToldLine line);

// A table gets no versions where indexes with these names allow no equal values.
int32_t refuse_unique(Session& s, const std::u16string& indexes);

// Does an index keep two rows from having the same id at any moment? Without one, or with one that
// is only looked at when a transaction ends, no statement can say what to do with rows that are
// there.
bool has_key_of_ids(Session& s, std::u16string_view table, std::u16string_view ids);

// Tests what the table's owner lets wait until the commit, such as a UNIQUE, also for its edits and
// its history. So it fails where only this table is at work, and not with all that others do.
int32_t test_put_off(Session& s, int32_t registration);

// The columns that the table and its changes both have, without computed ones. In some databases
// others add columns to a table, which the changes get when its owner comes.
std::string names_in_changes(const VersionedTable& table);

// Have two rows the same values there?
std::string has_same_values(const VersionedTable& table, const std::string& a,
                            const std::string& b);

// For a question that joins a table with its edits, or these with each other: it is planned for as
// many as there are now, and nobody asks it again by the same plan.
void forget_plan(Statement& question);

// run_in_table() and numbers_in_table() for a user who does it himself.
int32_t run_as_user(Session& s, const std::string& sql, const std::vector<double>& moments,
                    int64_t* count);
std::vector<int64_t> numbers_as_user(Session& s, const std::string& query);

// For a command that works on tables which nobody has named: its failure tells the table, also one
// that nobody has asked about yet.
int32_t told_with_table(Session& s, std::u16string_view table, int32_t status);

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_VERSIONS_BASE_ROWS_H_
