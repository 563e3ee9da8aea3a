// The entries of a branch in a table, for commands that work on them: conditions on a row of
// VersionedTable::changes() that SQL calls `v`.
#ifndef KOB_SERVER_STORE_VERSIONS_BRANCH_ROWS_H_
#define KOB_SERVER_STORE_VERSIONS_BRANCH_ROWS_H_

#include <string>
#include <vector>

#include "server/store/versions/base_rows.h"
#include "server/store/versions/branches.h"

namespace kob::store {

// All edits of a branch, or those for which a condition holds on their row in kob_branch_edits.
inline std::string edits_of(int32_t branch, const std::string& condition = "") {
  return "(SELECT edit_id FROM kob_branch_edits WHERE branch_id = " + std::to_string(branch) +
         (condition.empty() ? "" : " AND " + condition) + ")";
}

// By the lines of take_branch_lines(): what the default branch does not have yet.
inline std::string is_open(const VersionedTable& table) {
  return "v.kob_state > 0 AND " + table.sees(kOnlyHere, "v");
}

// All entries of a row get their kob_post together, though only the last one went over to the
// default branch. Is that edit later than the moment that SQL calls `until`? Then the older ones
// were never there, and without it they are what the branch has for itself.
inline std::string went_over_later(const VersionedTable& table, int32_t branch,
                                   const std::string& until) {
  const std::string id = quoted(table.row_id), entries = table.changes(),
                    is_kept = "kob_state IN " + edits_of(branch, "moment <= " + until);
  return "(v." + id + ", v.kob_post) IN (SELECT " + id + ", kob_post FROM " + entries +
         " WHERE kob_post IS NOT NULL AND kob_state IN " + edits_of(branch) + " GROUP BY " + id +
         ", kob_post HAVING count(*) > 1 AND max(kob_state) IN " +
         edits_of(branch, "moment > " + until) + ") AND NOT EXISTS (SELECT 1 FROM " + entries +
         " w WHERE w." + id + " = v." + id + " AND w.kob_post > v.kob_post AND w." + is_kept + ")";
}
// How far back a named branch can be cut: GXE_INVALID_BRANCH_MOMENT for what was trimmed away, and
// for what lies before its ancestor moment. Edits that were posted would be open again there, and
// win over whatever others have committed since, which the branch has taken up.
int32_t check_cut(const Branch& branch, double moment);
// Edits of a named branch behind a moment go.
int32_t cut_edits(Session& s, const VersionedTable& table, int32_t branch, double moment);

// Rows that a command chooses by their ids.
inline std::string choose_rows(Session& s, const VersionedTable& table, std::vector<int64_t> ids) {
  return is_one_of(s, table, "v", std::move(ids));
}

// GXE_TABLE_NOT_MULTIBRANCH for another one.
int32_t find_multibranch(Session& s, std::u16string_view table, VersionedPtr* found);

// Those that a branch has changed. One without columns was dropped by another program.
template <class Change>
int32_t for_each_multibranch(Session& s, int32_t branch, Change&& change) {
  for (VersionedPtr table : edited_tables(s, branch)) {
    if (table->columns.empty()) continue;
    if (int32_t status = take_edited_table(s, branch, &table)) return status;
    if (!table) continue;
    if (int32_t status = told_with_table(s, table->name, change(*table))) return status;
  }
  return GXE_SUCCESS;
}

// What the branch has as the default branch has it at a moment counts as posted then.
int32_t count_as_posted(Session& s, const VersionedTable& table, const Branch& branch,
                        double moment);

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_VERSIONS_BRANCH_ROWS_H_
