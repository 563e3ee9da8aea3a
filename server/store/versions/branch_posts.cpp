// Edits that go from a named branch to the default one, and those that are given up.
#include <algorithm>
#include <map>
#include <utility>

#include "base/protocol/table_record.h"
#include "server/store/session/catalogue.h"
#include "server/store/session/names.h"
#include "server/store/streams/log_files.h"
#include "server/store/streams/stream_table.h"
#include "server/store/versions/archives.h"
#include "server/store/versions/base_rows.h"
#include "server/store/versions/branch_rows.h"

namespace kob::store {

// Carries the edits of a named branch over to the default one, marks as posted what both already
// agree on, and removes edits that are given up or lie behind a moment. Edits are entries in the
// table's changes(): a positive kob_state is an edit of a named branch, a negative one a moment of
// the default branch, and kob_post holds when an entry was posted. A post first finds the branch
// and its lines, on which is_open() and is_latest() rest, then checks for conflicts, writes the
// rows, stamps the entries and closes with end_edits().
int32_t find_multibranch(Session& s, std::u16string_view table, VersionedPtr* found) {
  *found = multibranch_table(s, table);
  return *found ? GXE_SUCCESS : why_not_found(s, GXE_TABLE_NOT_MULTIBRANCH);
}

namespace {

// Stands in for `chosen` where no row is left out, so that the conditions can always be joined
// with AND.
constexpr const char* kAll = "true";

// Has somebody else changed one of the rows in the default branch since the ancestor moment? Where
// `chosen` holds, of those that the branch has to post. What both have deleted is no conflict.
int32_t check_conflicts(Session& s, const VersionedTable& table, const std::string& chosen) {
  // A change `h` of the default branch counts if the row is still there, or if the branch's last
  // open entry keeps it. Say the default branch deleted row 7: with an edit of it in the branch
  // is_kept holds and there is a conflict; if the branch deleted it, too, both conditions fail and
  // there is none.
  const std::string id = quoted(table.row_id), entries = table.changes(),
                    is_there = "EXISTS (SELECT 1 FROM " + stored_table(table.name) + " d WHERE d." +
                               id + " = h." + id + ")",
                    is_kept = "(SELECT v.kob_gone FROM " + entries + " v WHERE v." + id + " = h." +
                              id + " AND " + is_open(table) +
                              " ORDER BY v.kob_state DESC LIMIT 1) = 0";
  // One hit is enough, hence LIMIT 1. The lines of the branch must have been taken before, since
  // both sees() and is_open() go by them.
  const std::vector<int64_t> row =
      numbers_in_table(s, table.registration,
                       "SELECT 1 AS found FROM " + entries + " h WHERE h.kob_state < 0 AND " +
                           table.sees(kOnlyThere, "h") + " AND h." + id + " IN (SELECT v." + id +
                           " FROM " + entries + " v WHERE " + is_open(table) + " AND " + chosen +
                           ") AND (" + is_there + " OR " + is_kept + ") LIMIT 1");
  return row.empty() ? s.heed(GXE_SUCCESS) : int32_t{GXE_ROWS_UPDATED_SINCE_RECONCILE};
}

// While it lives, changes of the default branch are those of a post.
class Posting {
 public:
  // The destructor puts back 0 and not an earlier value, so two of these must not be nested. It
  // also runs when write_to_base() fails and post() returns early.
  Posting(Session& s, int32_t branch) : session_(s) { s.branch.posted = branch; }
  ~Posting() { session_.branch.posted = 0; }
  Posting(const Posting&) = delete;

 private:
  Session& session_;
};

// Published or not: the poster sees it.
int32_t post(Session& s, const VersionedTable& table, const Branch& branch,
             const std::string& chosen) {
  if (int32_t status = keep_rows(s, table,
                                 "(SELECT v." + quoted(table.row_id) + " FROM " + table.changes() +
                                     " v WHERE " + is_open(table) + " AND " + chosen + ")"))
    return status;
  // Comes before the first write: a row changed on both sides ends the post here, and nothing has
  // gone to the default branch for this table yet.
  if (int32_t status = check_conflicts(s, table, chosen)) return status;
  const double moment = take_moment(s);
  if (!moment) return s.dbms_error();
  {
    // The block ends before the entries are stamped, so that only write_to_base() runs with a
    // posted branch set.
    const Posting posting(s, branch.id());
    if (int32_t status = write_to_base(
            s, table, is_open(table) + " AND " + is_latest(table, kOnlyHere) + " AND " + chosen))
      return status;
  }
  // Stamps all chosen open entries, while only the latest of each row was written above. If row 7
  // has entries of edits 4, 6 and 9, the values of 9 go over and all three get the same kob_post.
  // went_over_later() finds such groups by that shared value, so it must be one moment for all of
  // them.
  return run_in_table(s, table.registration,
                      "UPDATE " + table.changes() +
                          " AS v SET kob_post = " + std::to_string(whole_moment(moment)) +
                          " WHERE " + is_open(table) + " AND " + chosen);
}

// The moment of a post is the given one unless somebody has written since, or the transaction has
// one already.
template <class Work>
int32_t post_whole(Session& s, const GX_BRANCHINFO& given, double moment, Work&& work) {
  return s.alone([&]() -> int32_t {
    Branch branch;
    if (int32_t status = find_named_branch(s, given.branch_id, &branch)) return status;
    if (int32_t status = check_given(s, &moment)) return status;
    // Has to precede the work, whose conditions are built from these lines. From here on the first
    // failure skips the remaining steps, and end_edits() is reached only if all went well.
    int32_t status = take_branch_lines(s, seen_of(branch));
    if (!status) status = at_moment(s, moment, [&] { return work(branch); });
    if (!status) status = settle_changes(s);
    return status ? status : end_edits(s, branch.id());
  });
}

// The rows of a log file, or all without one.
int32_t choose_logged(Session& s, int32_t handle, const VersionedTable& table,
                      std::string* chosen) {
  *chosen = kAll;
  // The rows found are a condition on `v`, the name that the entries have in all statements of
  // post().
  return handle ? find_logged_rows(s, handle, table.name, "v", chosen) : GXE_SUCCESS;
}

int32_t log_open_rows(Session& s, int32_t handle, const VersionedTable& table) {
  LogFile log;
  if (int32_t status = open_log_of(s, handle, table.name, &log)) return status;
  std::string column;
  if (int32_t status = find_listed_column(s, log, table.name, &column)) return status;
  // The same FROM and WHERE serve twice: once for the ids, then for the value to be logged of one
  // row. Since is_latest() is part of it, a row that the branch has edited three times is logged
  // once.
  const std::string id = quoted(table.row_id), rows = " FROM " + table.changes() + " v WHERE " +
                                                      is_open(table) + " AND " +
                                                      is_latest(table, kOnlyHere);
  std::vector<int64_t> ids;
  Statement row = s.database.prepare("SELECT v." + id + rows + " ORDER BY v." + id);
  if (!row.ok()) return s.dbms_error();
  forget_plan(row);
  while (row.step()) ids.push_back(row.number(0));
  // step() gives false at the end and on a failure alike. Without this question a list that broke
  // off would be logged as if it were whole.
  if (!row.is_done()) return s.dbms_error();
  row.reset();
  return log_each(s, log, "SELECT v." + column + " AS kob_logged" + rows + " AND v." + id + " = ?1",
                  ids);
}

// What the table had at a moment, by a new change, which can be taken back in the same way.
int32_t take_default_back(Session& s, const VersionedTable& table, double moment) {
  // A start_moment later than the wanted one means that the history needed is not there: prune()
  // moves it forward when it deletes old entries. With a start of 500, going back to 500 is
  // possible and to 499 is not.
  Statement row =
      ask_catalogue(s, "SELECT 1 FROM kob_branch_tables WHERE reg_id = ? AND start_moment > ?");
  if (row.ok() && row.bind(1, int64_t{table.registration}).bind(2, moment).step())
    return GXE_INVALID_BRANCH_MOMENT;
  row.reset();
  Seen seen;
  seen.moment = moment;
  if (int32_t status = take_branch_lines(s, seen)) return status;
  // A row that has its values again is not changed once more: branches would have a conflict.
  return write_to_base(
      s, table,
      is_latest(table, kHere) + " AND (v.kob_gone = 1 OR NOT EXISTS (SELECT 1 FROM " +
          stored_table(table.name) + " d WHERE " + has_same_values(table, "d", "v") + "))");
}

// The statement ends in its condition on purpose: callers append further ones with AND, and these
// may use the name `v`. `edits` is a subquery in parentheses, as edits_of() makes it.
std::string deletion(const VersionedTable& table, const std::string& edits) {
  return "DELETE FROM " + table.changes() + " AS v WHERE v.kob_state IN " + edits;
}

// A table that a command names, and the branch whose edits there it changes. Without any there is
// no table: whatever its owner has done to make it look so, nobody touches it for a branch.
int32_t find_edited(Session& s, std::u16string_view name, int32_t id, VersionedPtr* table,
                    Branch* branch) {
  if (int32_t status = find_multibranch(s, name, table)) return status;
  const int32_t status = find_named_branch(s, id, branch);
  // Success with a null *table is a regular outcome here, so each caller has to test the pointer
  // before it uses the table.
  return status ? status : take_edited_table(s, id, table);
}

// `chosen` is a function because the condition can only be made once the table is known. The
// deletion takes every entry of the branch for these rows, posted ones as well, since it does not
// ask for is_open().
template <class Chosen>
int32_t purge(Session& s, std::u16string_view name, const GX_BRANCHINFO& given, Chosen&& chosen) {
  return s.whole([&]() -> int32_t {
    VersionedPtr table;
    Branch branch;
    if (int32_t status = find_edited(s, name, given.branch_id, &table, &branch)) return status;
    if (!table) return GXE_SUCCESS;
    const int32_t status = run_in_table(
        s, table->registration, deletion(*table, edits_of(branch.id())) + " AND " + chosen(*table));
    return status ? status : end_edits(s, branch.id());
  });
}

}  // namespace

// The later of the two limits counts, and the limit itself is allowed: trimmed up to 10 and with
// an ancestor moment of 12, a branch can be cut at 12 but not at 11.
int32_t check_cut(const Branch& branch, double moment) {
  return moment < std::max(branch.trimmed_moment, branch.info.ancestor_moment)
             ? GXE_INVALID_BRANCH_MOMENT
             : GXE_SUCCESS;
}

// The stamps must be cleared before the deletion. Say row 7 has entries of edit 4 at moment 10 and
// edit 6 at moment 20, both posted together, and the cut is at 15. The update sees that edit 6 was
// the one that went over and sets kob_post of edit 4 to NULL, then edit 6 is deleted. The other
// way round the group would have one entry left, and edit 4 would still pass for posted though its
// values never went over.
int32_t cut_edits(Session& s, const VersionedTable& table, int32_t branch, double moment) {
  const int32_t status =
      run_in_table(s, table.registration,
                   "UPDATE " + table.changes() + " AS v SET kob_post = NULL WHERE v.kob_state IN " +
                       edits_of(branch) + " AND " + went_over_later(table, branch, "?1"),
                   {moment});
  return status ? status
                : run_in_table(s, table.registration,
                               deletion(table, edits_of(branch, "moment > ?1")), {moment});
}

int32_t count_as_posted(Session& s, const VersionedTable& table, const Branch& branch,
                        double moment) {
  auto lines = std::make_shared<Lines>();
  if (int32_t status = find_branch_lines(s, seen_of(branch), lines.get())) return status;
  // Sets the default branch's line to the wanted moment, so that kThere below shows its rows as
  // they were then and not as they are now. It must happen before the lines are handed over.
  lines->branches[kThere.which].since = whole_moment(moment);
  if (int32_t status = show_lines(s, kOfCommand, std::move(lines))) return status;
  // `there` leaves its last parenthesis open; each use adds a condition on `d` and closes it.
  const std::string id = quoted(table.row_id), entries = table.changes(),
                    at = std::to_string(whole_moment(moment)),
                    there = "EXISTS (SELECT 1 FROM (" + rows_on_line(table, kThere) + ") d WHERE ";
  // For each row by itself: with old statistics PostgreSQL would join all edits with each other,
  // but for the OFFSET.
  const auto with_entry = [&](const std::string& condition) {
    return "EXISTS (SELECT 1 FROM " + entries + " v WHERE v." + id + " = e." + id + " AND " +
           condition + " LIMIT 1 OFFSET 0)";
  };
  // What was posted later is yet to come there, and these edits go on from it.
  return run_in_table(
      s, table.registration,
      "UPDATE " + entries + " AS e SET kob_post = " + at + " WHERE e.kob_state > 0 AND " +
          table.sees(kOnlyHere, "e") + " AND NOT " +
          with_entry("v.kob_post > " + at + " AND v.kob_state IN " + edits_of(branch.id())) +
          " AND " +
          with_entry(is_open(table) + " AND " + is_latest(table, kOnlyHere) +
                     " AND CASE WHEN v.kob_gone = 1 THEN NOT " + there + "d." + id + " = v." + id +
                     ") ELSE " + there + has_same_values(table, "d", "v") + ") END"));
}

int32_t reconcile_table(Session& s, const TableName& name, const GX_BRANCHINFO& given,
                        const GivenMoment& wanted) {
  return s.alone([&]() -> int32_t {
    VersionedPtr table;
    Branch branch;
    double moment = wanted.day;
    if (int32_t status = find_edited(s, name, given.branch_id, &table, &branch)) return status;
    if (int32_t status = check_given(s, &moment)) return status;
    // Asked before the table is looked at, so a moment that is too early is an error even where
    // the branch has no edits. At the ancestor moment itself there is nothing new to compare.
    if (moment < branch.info.ancestor_moment) return GXE_INVALID_BRANCH_MOMENT;
    if (!table || moment == branch.info.ancestor_moment) return GXE_SUCCESS;
    const int32_t status = count_as_posted(s, *table, branch, moment);
    return status ? status : end_edits(s, branch.id());
  });
}

static int32_t post_chosen(Session& s, const Branch& branch, int32_t registration,
                           const std::vector<int64_t>& ids) {
  VersionedPtr table;
  for (const VersionedPtr& known : versioned_tables(s))
    if (known->registration == registration && known->has_branches && !known->columns.empty())
      table = known;
  if (table)
    if (int32_t status = take_edited_table(s, branch.id(), &table)) return status;
  // Also reached when take_edited_table() has left no table. post_table() answers success in that
  // case.
  if (!table) return why_not_found(s, GXE_TABLE_NOT_MULTIBRANCH);
  return told_with_table(s, table->name, post(s, *table, branch, choose_rows(s, *table, ids)));
}

// Reads its arguments itself, and all of them before the work begins: the moment follows the list
// in the stream. The map gathers the rows by table, so (5, 1), (3, 9), (5, 2) become table 3 with
// row 9 and table 5 with rows 1 and 2, and each table is posted once. Without a list nothing is
// posted, but the moment is still read.
void post_rows(Session& s) {
  const Argument<GX_BRANCHINFO> given(s);
  std::map<int32_t, std::vector<int64_t>> rows;
  if (s.read<int64_t>() > 0) {  // and once more with the list
    for (int64_t left = s.read<int64_t>(); left > 0; --left) {
      GX_TABLE_ROWID row;
      s.pass(CH_read_tablerowid, &row);
      rows[row.registration_id].push_back(row.object_id);
    }
  }
  const Argument<GivenMoment> moment(s);
  s.answer(post_whole(s, given.get(), moment.get().day, [&](const Branch& branch) {
    int32_t status = GXE_SUCCESS;
    for (const auto& [registration, ids] : rows)
      if (!status) status = post_chosen(s, branch, registration, ids);
    return status;
  }));
}

int32_t post_table(Session& s, const TableName& name, int32_t log, const GX_BRANCHINFO& given,
                   const GivenMoment& moment) {
  return post_whole(s, given, moment.day, [&](const Branch& branch) -> int32_t {
    VersionedPtr table;
    std::string chosen;
    if (int32_t status = find_multibranch(s, name, &table)) return status;
    if (int32_t status = take_edited_table(s, branch.id(), &table)) return status;
    if (!table) return GXE_SUCCESS;
    const int32_t status = choose_logged(s, log, *table, &chosen);
    return status ? status : post(s, *table, branch, chosen);
  });
}

// Would the whole table go, and which rows are these?
int32_t prepare_post(Session& s, const TableName& name, int32_t log, const GX_BRANCHINFO& given,
                     const GivenMoment& wanted) {
  return s.alone([&]() -> int32_t {
    VersionedPtr table;
    Branch branch;
    double moment = wanted.day;
    if (int32_t status = find_edited(s, name, given.branch_id, &table, &branch)) return status;
    if (int32_t status = check_given(s, &moment)) return status;
    if (!table) return GXE_SUCCESS;
    if (int32_t status = take_branch_lines(s, seen_of(branch))) return status;
    // A conflict is returned before anything is logged. The check covers all open rows, whatever
    // the log file holds.
    const int32_t status = check_conflicts(s, *table, kAll);
    return status ? status : log_open_rows(s, log, *table);
  });
}

int32_t cut_table_back(Session& s, const TableName& name, int32_t id, const GivenMoment& wanted) {
  return s.alone([&]() -> int32_t {
    VersionedPtr table;
    Branch branch;
    // Taken up nowhere: what was changed a moment later goes, too.
    const double moment = wanted.day;
    double checked = moment;
    if (int32_t status = find_multibranch(s, name, &table)) return status;
    if (int32_t status = find_edited_branch(s, id, &branch)) return status;
    if (int32_t status = check_given(s, &checked)) return status;
    // Branch 0 is the default one. It has no edits to cut and is taken back by new changes, with
    // start_moment as its limit instead of check_cut().
    if (!id) return take_default_back(s, *table, moment);
    int32_t status = check_cut(branch, moment);
    if (!status) status = cut_edits(s, *table, id, moment);
    return status ? status : end_edits(s, id);
  });
}

int32_t purge_table(Session& s, const TableName& name, const GX_BRANCHINFO& given) {
  return purge(s, name, given, [](const VersionedTable&) { return std::string(kAll); });
}
int32_t purge_rows(Session& s, const TableName& name, const GX_BRANCHINFO& given,
                   const std::vector<int64_t>& ids) {
  return purge(s, name, given,
               [&](const VersionedTable& table) { return choose_rows(s, table, ids); });
}
int32_t purge_row(Session& s, const GX_BRANCHINFO& given, const TableName& name, int64_t id) {
  return purge_rows(s, name, given, {id});
}

// Functions that return a status leave the answer to served<>, while post_rows() returns nothing
// and answers for itself.
const Commands kCommands = {
    {Command::BranchPostRows, served<post_rows>},
    {Command::TablePostBranch, served<post_table>},
    {Command::TablePrePostBranch, served<prepare_post>},
    {Command::TableReconcileBranch, served<reconcile_table>},
    {Command::TableTruncateBranch, served<cut_table_back>},
    {Command::TablePurgeBranch, served<purge_table>},
    {Command::TablePurgeBranchByIdList, served<purge_rows>},
    {Command::BranchDeleteModifiedData, served<purge_row>},
    {Command::VerifyProcExistsBranchDeleteModified, allow<>},
};

}  // namespace kob::store
