// Tables with branches: what is known of them, their last edits, and what tidies or changes many
// rows at once.
#include <algorithm>
#include <cmath>

#include "base/protocol/table_record.h"
#include "base/system/record_tags.h"
#include "server/store/layers/extents.h"
#include "server/store/session/catalogue.h"
#include "server/store/session/names.h"
#include "server/store/streams/stream_table.h"
#include "server/store/versions/archives.h"
#include "server/store/versions/base_rows.h"
#include "server/store/versions/branch_rows.h"
#include "server/store/versions/held_states.h"

namespace kob::store {
namespace {

// --- The history of the default branch ---

// Nobody can read further back than the earliest moment from which a branch grows. Without any it
// is the one that the caller wants.
double earliest_needed(Session& s, double wanted) {
  // A branch without a moment counts with the wanted one, so it holds nothing back. With 100
  // wanted and branches at 90 and 95, one of which had 80 as its previous ancestor moment, the
  // result is 80.
  Statement row = ask_catalogue(
      s,
      "SELECT min(coalesce(ancestor_moment, ?1)), min(coalesce(previous_ancestor_moment, ?1)) FROM "
      "kob_branches WHERE branch_id > 0");
  // min() gives a row even when there are no named branches, but its value is NULL then.
  if (!row.ok() || !row.bind(1, wanted).step() || row.is_null(0)) return wanted;
  return std::min({wanted, row.real(0), row.real(1)});
}

// `wanted` is only an upper limit: earliest_needed() may lower it, and with only_counts the count
// is for the lowered moment, too.
int32_t prune(Session& s, const VersionedTable& table, double wanted, bool only_counts,
              int64_t* count) {
  if (int32_t status = check_given(s, &wanted)) return status;
  const double until = earliest_needed(s, wanted);
  // Moments of the default branch are stored as negative numbers, so older ones are greater. If
  // `until` is 500 as a whole moment, -500 and -499 go, and -501 stays.
  const std::string old = " FROM " + table.changes() + " WHERE kob_state < 0 AND kob_state >= " +
                          std::to_string(-whole_moment(until));
  // Has to run before the deletion, which takes away what it looks at. The least kob_state is the
  // latest moment among the old entries; it is NULL when there are none, and `last` is not used
  // then.
  Statement row = s.database.prepare("SELECT count(*), min(kob_state)" + old);
  if (!row.step()) return s.dbms_error();
  *count = row.number(0);
  const double last = moment_of(turned_round(row.number(1)));
  row.reset();
  if (only_counts) return GXE_SUCCESS;
  int32_t status = s.run(("DELETE" + old).c_str());
  // The start only moves forward, so pruning to an earlier moment than last time leaves it alone.
  // take_default_back() relies on it to refuse moments whose history has gone.
  if (!status)
    status = change_catalogue(
        s, "UPDATE kob_branch_tables SET start_moment = ?1 WHERE reg_id = ?2 AND start_moment < ?1",
        until, int64_t{table.registration});
  // Kept for find_last_edit(), which would otherwise know of no edit once all entries are pruned.
  // If nothing was deleted, the old value must stay.
  return status || !*count
             ? status
             : change_catalogue(s, "UPDATE kob_branch_tables SET last_pruned = ? WHERE reg_id = ?",
                                last, int64_t{table.registration});
}

// --- The last edit ---

// 0 for a table that nobody has changed since it has branches.
int32_t find_last_edit(Session& s, const VersionedTable& table, double* moment) {
  // The latest change still in the history wins; last_pruned counts only when there is none left.
  Statement row = s.database.prepare(
      "SELECT (SELECT min(kob_state) FROM " + table.changes() +
      " WHERE kob_state < 0), last_pruned FROM kob_branch_tables WHERE reg_id = ?");
  if (!row.ok() || !row.bind(1, int64_t{table.registration}).step()) return s.dbms_error();
  *moment = row.is_null(0) ? row.real(1) : moment_of(turned_round(row.number(0)));
  return GXE_SUCCESS;
}

// Around the rows as they were before all changes since a moment, and as they are.
int32_t measure_edits(Session& s, const VersionedTable& table, double since, Extent* extent) {
  const std::vector<LayerPtr> layers = layers_of(s, table.name);
  // Without a layer there is nothing to measure: the extent stays as the caller made it, and that
  // is no error.
  if (layers.empty()) return GXE_SUCCESS;
  // Strictly later than `since`: for a whole moment of 500, -501 belongs to it and -500 does not.
  const std::string id = quoted(table.row_id), shape = quoted(view(layers[0]->info.spatial_column)),
                    changed = " FROM " + table.changes() + " WHERE kob_state < " +
                              std::to_string(-whole_moment(since));
  // The second half takes the present shapes of the same rows from the table itself. A row that
  // was moved thus adds both its old and its new place, and one that was deleted only the old.
  Statement row = s.database.prepare(
      "SELECT " + shape + changed + " AND kob_gone = 0 UNION ALL SELECT " + shape + " FROM " +
      stored_table(table.name) + " WHERE " + id + " IN (SELECT " + id + changed + ")");
  if (!row.ok()) return s.dbms_error();
  forget_plan(row);
  return measure(s, row, layers[0], extent);
}

// --- Many rows at once ---

constexpr int64_t kPortion = 10'000;

// The rows of the table itself go with their history.
int32_t delete_default_rows(Session& s, const VersionedTable& table, const std::string& most,
                            int64_t* count) {
  const BaseIsOpen open(s, table);
  const std::string id = quoted(table.row_id), name = stored_table(table.name);
  // DELETE knows no LIMIT in PostgreSQL, so the portion is chosen by a subquery on the ids.
  const int32_t status = s.run(("DELETE FROM " + name + " WHERE " + id + " IN (SELECT " + id +
                                " FROM " + name + most + kKeepsChosen + ")")
                                   .c_str());
  *count = s.database.num_changed();
  return status;
}

// Removes nothing from storage: it adds an entry with kob_gone = 1 for each row that the branch
// sees. Such rows are no longer on its line afterwards, so the next portion finds others and the
// count comes down to 0.
int32_t delete_branch_rows(Session& s, const VersionedTable& table, const Branch& branch,
                           double moment, const std::string& most, int64_t* count) {
  int64_t edit = 0;
  const std::u16string user = s.branch.is_set ? s.branch.user : user_of(s);
  int32_t status = take_branch_lines(s, seen_of(branch));
  // May change the moment, so it comes before enter_edit(), which gives the edit its final one.
  if (!status) status = lift_moment(s, branch, &moment);
  if (!status) status = enter_edit(s, branch.id(), moment, user, &edit);
  if (status) return status;
  const std::string columns = names_in_changes(table);
  status = s.run(("INSERT INTO " + table.changes() + " (kob_state, kob_gone, " + columns +
                  ") SELECT " + std::to_string(edit) + ", 1, " + columns + " FROM (" +
                  rows_on_line(table, kHere) + ") seen" + most)
                     .c_str());
  *count = s.database.num_changed();
  return status;
}

}  // namespace

// The count is sent with the status in both modes. It stays 0 if the work fails before anything
// was counted.
void prune_table(Session& s, const TableName& name, const GivenMoment& moment,
                 int16_t only_counts) {
  int64_t count = 0;
  // No branch goes back meanwhile to what is about to go.
  s.answer(s.alone([&]() -> int32_t {
    VersionedPtr table;
    const int32_t status = find_multibranch(s, name, &table);
    return status ? status : prune(s, *table, moment.day, only_counts != 0, &count);
  }),
           count);
}

void tell_last_edit(Session& s, const VersionedTable& table, bool with_extent, double since) {
  const OneLook look(s.database);
  double last = 0;
  Extent x;
  check_hides_none(s, table);
  int32_t status = settle_changes(s);
  if (!status) status = find_last_edit(s, table, &last);
  if (!status && with_extent) status = measure_edits(s, table, since, &x);
  // The status goes out first, and after a failure nothing else may follow. The client then reads
  // the date and, if it asked for the extent, a flag, the four sides where the flag is 1, and a
  // closing 0.
  s.answer(status);
  if (status) return;
  s.pass(CH_write_oledate, last ? date_of(last) : 0);
  if (!with_extent) return;
  const GX_ENVELOPE& e = x.envelope;
  // An envelope whose minx exceeds its maxx is empty, and its sides are not sent.
  const bool has_extent = e.minx <= e.maxx;
  s.write(int32_t{has_extent});
  if (has_extent)
    for (const double side : {e.minx, e.miny, e.maxx, e.maxy}) s.write(side);
  s.write(int32_t{0});  // z and m are not looked at
}

// Inside a transaction of the client all rows go at once. Otherwise each round takes up to 10'000:
// 25'000 rows need rounds of 10'000, 10'000 and 5'000, and a fourth that finds none and ends the
// loop. The count starts at 1 only to let the first round begin.
int32_t empty_table_of_branch(Session& s, const TableName& name, const GX_BRANCHINFO& given,
                              const GivenMoment& wanted, const GivenMoment&) {
  const bool is_one_transaction = s.database.in_transaction();
  const std::string most = is_one_transaction ? "" : " LIMIT " + std::to_string(kPortion);
  // Until nothing is left, for a portion can be small because others delete rows, too.
  for (int64_t count = 1; count;) {
    const int32_t status = s.whole([&]() -> int32_t {
      // Table, branch and moment are taken anew in each round, since others can change them in
      // between and the moment is altered along the way.
      VersionedPtr table;
      Branch branch;
      double moment = wanted.day;
      if (int32_t failed = find_multibranch(s, name, &table)) return failed;
      if (int32_t failed = find_edited_branch(s, given.branch_id, &branch)) return failed;
      if (int32_t failed = check_given(s, &moment)) return failed;
      return branch.id() ? delete_branch_rows(s, *table, branch, moment, most, &count)
                         : delete_default_rows(s, *table, most, &count);
    });
    if (status || is_one_transaction) return status;
  }
  return GXE_SUCCESS;
}

// --- What is known of a table ---

void get_multibranch(Session& s, int32_t id) {
  Statement row = ask_catalogue(
      s, "SELECT start_moment, behavior_0, behavior_1 FROM kob_branch_tables WHERE reg_id = ?");
  if (!row.ok() || !row.bind(1, int64_t{id}).step())
    return s.answer(why_not_found(s, GXE_TABLE_NOT_MULTIBRANCH));
  GX_MULTIBRANCHTABLE table{};
  record::set_tag(&table);
  table.registration_id = id;
  table.start_moment = date_of(row.real(0));
  // The catalogue holds the two words as signed numbers. The casts here and in alter_multibranch()
  // keep the bits, so a word with all bits set is stored as -1 and comes back unchanged.
  for (const int word : {0, 1})
    table.behavior_map[word] = static_cast<uint64_t>(row.number(1 + word));
  s.answer(GXE_SUCCESS);
  s.pass(CH_write_mbtable, &table);
}

int32_t alter_multibranch(Session& s, const GX_MULTIBRANCHTABLE& table) {
  return s.alone([&]() -> int32_t {
    // An UPDATE that matches no row is no failure in SQL, so an unknown table has to be found out
    // first. Only the behavior words are changed; a start moment in the given record is ignored.
    Statement row = ask_catalogue(s, "SELECT 1 FROM kob_branch_tables WHERE reg_id = ?");
    if (!row.ok() || !row.bind(1, int64_t{table.registration_id}).step())
      return why_not_found(s, GXE_TABLE_NOT_MULTIBRANCH);
    row.reset();
    return change_catalogue(
        s, "UPDATE kob_branch_tables SET behavior_0 = ?, behavior_1 = ? WHERE reg_id = ?",
        static_cast<int64_t>(table.behavior_map[0]), static_cast<int64_t>(table.behavior_map[1]),
        int64_t{table.registration_id});
  });
}

const Commands kCommands = {
    {Command::TablePruneBranchHistory, served<prune_table>},
    {Command::TableTruncateBranchAutoCommit, served<empty_table_of_branch>},
    {Command::MBTableGetById, served<get_multibranch>},
    {Command::MBTableAlter, served<alter_multibranch>},
};

}  // namespace kob::store
