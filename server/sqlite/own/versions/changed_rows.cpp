#include "own/versions/changed_rows.h"

#include <algorithm>
#include <utility>
#include <vector>

namespace kob::store {

ChangedRows::ChangedRows(Session& s, int32_t stream, std::shared_ptr<const Lines> lines,
                         VersionedPtr table)
    : session_(s),
      stream_(stream),
      lines_(std::move(lines)),
      table_(std::move(table)),
      moment_(s.database.moment()),
      num_undone_(s.num_undone) {}

// --- One row ------------------------------------------------------------------------------------

std::string ChangedRows::entries_where() const {
  return "SELECT " + quoted(table_->row_id) + ", kob_vid, kob_state" +
         (table_->has_branches ? ", kob_post" : "") + " FROM " + table_->changes() + " WHERE ";
}

bool ChangedRows::sees(const Statement& entry) const {
  const int64_t state = entry.number(kState);
  return table_->has_branches
             ? lines_->branches[0].sees(state, !entry.is_null(kPost), entry.number(kPost))
             : lines_->has(0, state);
}

bool ChangedRows::find(By by, int64_t id, Statement* look) {
  const bool is_first = !look->ok();
  if (is_first) {
    const std::string row = quoted(table_->row_id),
                      row_of_change =
                          "(SELECT " + row + " FROM " + table_->changes() + " WHERE kob_vid = ?)";
    *look = session_.database.prepare(entries_where() + row + " = " +
                                      (by == By::kRow ? "?" : row_of_change) +
                                      " ORDER BY kob_state DESC");
  }
  found_ = {};
  look->bind(1, id);
  // The query that asks holds the file as it is, so after the first look no other can meet anybody.
  bool has_entry = is_first ? look->step() : look->next();
  for (; has_entry; has_entry = look->next()) {
    found_.row = look->number(kRow);
    if (!sees(*look)) continue;
    found_.change = look->number(kChange);
    break;
  }
  const bool has_looked = has_entry || look->is_done();
  look->reset();
  return has_looked;
}

std::optional<bool> ChangedRows::finds_change(int64_t row, Statement* look) {
  // After the changes of a row the table is mostly asked for it, too.
  const bool is_known = found_.change && found_.row == row;
  return is_known || find(By::kRow, row, look) ? std::optional(found_.change != 0) : std::nullopt;
}

std::optional<bool> ChangedRows::finds_other(int64_t change, Statement* look) {
  return find(By::kChange, change, look) ? std::optional(found_.change != change) : std::nullopt;
}

// --- All rows -----------------------------------------------------------------------------------

// The changes that the stream can see at all lie within two ranges of kob_state: its edits, and
// what it undoes. `sql` has the ends of one as ?1 and ?2. False after a failure.
template <class Work>
bool ChangedRows::for_each_range(const std::string& sql, Work&& work) {
  constexpr int64_t kLeast = -BranchLine::kNever, kMost = BranchLine::kNever;
  std::pair<int64_t, int64_t> edits{1, kMost}, undone{0, -1};
  if (table_->has_branches) {
    const BranchLine& line = lines_->branches[0];
    const bool has_edits = line.edits && !line.edits->empty();
    edits = has_edits ? std::pair(line.edits->front(), line.edits->back()) : undone;
    undone = {kLeast, -line.since - 1};
  }
  for (const auto& [from, to] : {edits, undone}) {
    if (from > to) continue;
    Statement row = session_.database.prepare(sql);
    row.bind(1, from).bind(2, to);
    while (row.step()) work(row);
    if (!row.is_done()) return false;
  }
  return true;
}

bool ChangedRows::are_few(int64_t most) {
  int64_t count = 0;
  return for_each_range("SELECT count(*) FROM (SELECT 1 FROM " + table_->changes() +
                            " WHERE kob_state BETWEEN ?1 AND ?2 LIMIT " + std::to_string(most) +
                            ")",
                        [&](const Statement& row) { count += row.number(0); }) &&
         count < most;
}

// A look at the changes of one row takes as long as to read some. So it is never in vain for long:
// what is read is in proportion to what was asked, and more where it holds longer. But whoever
// reads the whole table will ask for all rows.
bool ChangedRows::look() {
  constexpr int64_t kMany = 1000;
  const int64_t read_meanwhile = table_->has_branches ? 64 : 4;
  next_look_ = 2 * num_asked_;
  if (std::exchange(is_behind_, false) && follow()) return is_known_ = true;
  const bool reads_all = !has_window_ && num_asked_ >= kMany;
  is_known_ = (reads_all || are_few(read_meanwhile * num_asked_)) && read();
  return is_known_;
}

// The latest change of each row comes first, by the index that the table has.
bool ChangedRows::read() {
  rows_ = latest_ = {};
  const bool has_read = for_each_range(
      entries_where() + "kob_state BETWEEN ?1 AND ?2 ORDER BY " +
          (table_->has_branches ? "" : quoted(table_->row_id) + " DESC, ") + "kob_state DESC",
      [&](const Statement& entry) {
        if (sees(entry) && rows_.add(entry.number(kRow))) latest_.add(entry.number(kChange));
      });
  return has_read && (!table_->has_branches || set_mark());
}

// --- What is new --------------------------------------------------------------------------------
//
// Entries of the default branch have ever later moments, and those of a named one belong to its
// newest edit. Whoever takes entries of a branch away, or marks them, gives it another edit
// (end_edits), and then all are read again; but for those that this client has begun to write into.

bool ChangedRows::hold(const std::shared_ptr<const Lines>& lines, const VersionedPtr& table) {
  const Moment now = session_.database.moment();
  if (lines_ == lines && moment_ == now) return true;
  if (!table->has_branches || table_ != table || num_undone_ != session_.num_undone) return false;
  const BranchLine &before = lines_->branches[0], &present = lines->branches[0];
  if (before.branch != present.branch || before.last != present.last ||
      before.since != present.since || before.posted != present.posted)
    return false;
  lines_ = lines;
  moment_ = now;
  found_ = {};
  if (std::exchange(is_known_, false)) is_behind_ = true;
  // Whoever changes row after row asks for each alone, and what he would know doesn't last.
  if (num_asked_ - num_counted_ < kFirstLook) num_asked_ = num_counted_;
  num_counted_ = num_asked_;
  next_look_ = std::max(is_behind_ ? 0 : next_look_, num_asked_ + kFirstLook);
  return true;
}

int64_t ChangedRows::ask(const std::string& sql, int64_t value) {
  Statement row = session_.database.prepare(sql);
  return row.ok() && row.bind(1, value).step() ? row.number(0) : 0;
}

bool ChangedRows::set_mark() {
  const std::string from = " FROM " + table_->changes() + " WHERE kob_state ";
  const BranchLine& line = lines_->branches[0];
  mark_.edit = ask("SELECT max(edit_id) FROM kob_branch_edits WHERE branch_id = ?", line.branch);
  mark_.last = ask("SELECT max(kob_vid)" + from + "= ?", mark_.edit);
  mark_.newest = ask("SELECT min(kob_state)" + from + "< ?", 0);
  mark_.oldest = ask("SELECT max(kob_state)" + from + "< ?", -line.since);
  // More may come with the moment of an open transaction.
  if (const double moment = session_.archive_moment.value)
    mark_.newest = std::max(mark_.newest, 1 - whole_moment(moment));
  return !session_.database.has_failure();
}

// Gives those that this client has begun since.
bool ChangedRows::has_only_own_edits(Line* own) {
  const KnownEdits& known = session_.known_edits;
  Statement row = session_.database.prepare(
      "SELECT edit_id FROM kob_branch_edits WHERE branch_id = ?1 AND edit_id >= ?2 ORDER BY "
      "edit_id");
  row.bind(1, int64_t{lines_->branches[0].branch}).bind(2, mark_.edit);
  if (mark_.edit && !(row.step() && row.number(0) == mark_.edit)) return false;
  while (row.step()) {
    const int64_t edit = row.number(0);
    if (known.num_undone != session_.num_undone || !std::ranges::binary_search(known.own, edit))
      return false;
    own->push_back(edit);
  }
  return row.is_done();
}

bool ChangedRows::follow() {
  const std::string changes = table_->changes(), entries = entries_where() + "kob_state ";
  const int64_t since = lines_->branches[0].since;
  Line own;
  if (!has_only_own_edits(&own)) return false;
  if (mark_.oldest &&
      ask("SELECT max(kob_state) FROM " + changes + " WHERE kob_state < ?", -since) != mark_.oldest)
    return false;
  const auto enter_edit = [&](int64_t edit, int64_t last) {
    Statement row = session_.database.prepare(entries + "= ?1 AND kob_vid > ?2");
    row.bind(1, edit).bind(2, last);
    return enter(row);
  };
  Statement later = session_.database.prepare(entries + "< ? ORDER BY kob_state DESC");
  later.bind(1, mark_.newest);
  return enter(later) && (!mark_.edit || enter_edit(mark_.edit, mark_.last)) &&
         std::ranges::all_of(own, [&](int64_t edit) { return enter_edit(edit, 0); }) && set_mark();
}

// A change of the default branch counts only for a row that has none yet, an edit always.
bool ChangedRows::enter(Statement& entry) {
  while (entry.step()) {
    if (!sees(entry)) continue;
    const int64_t row = entry.number(kRow);
    const bool is_edit = entry.number(kState) > 0, is_first = rows_.add(row);
    if (is_edit && !is_first && !forget_latest(row)) return false;
    if (is_edit || is_first) latest_.add(entry.number(kChange));
  }
  return entry.is_done();
}

bool ChangedRows::forget_latest(int64_t row) {
  Statement change = session_.database.prepare("SELECT kob_vid FROM " + table_->changes() +
                                               " WHERE " + quoted(table_->row_id) + " = ?");
  change.bind(1, row);
  while (change.step()) latest_.remove(change.number(0));
  return change.is_done();
}

std::shared_ptr<ChangedRows> changed_rows(Session& s, int32_t stream, int32_t registration) {
  constexpr size_t kMost = 8;  // tables and streams, each with perhaps a million changes
  std::vector<std::shared_ptr<ChangedRows>>& known = s.changed_tables;
  const auto lines = s.states.lines.find(stream);
  const std::vector<VersionedPtr>& tables = versioned_tables(s);
  const auto table = std::ranges::find(tables, registration, &VersionedTable::registration);
  if (lines == s.states.lines.end() || table == tables.end()) return nullptr;
  const auto found = std::ranges::find_if(
      known, [&](const auto& rows) { return rows->are_of(stream, registration); });
  if (found != known.end()) {
    if ((*found)->hold(lines->second, *table)) return *found;
    known.erase(found);
  }
  if (known.size() == kMost) known.erase(known.begin());
  return known.emplace_back(std::make_shared<ChangedRows>(s, stream, lines->second, *table));
}

}  // namespace kob::store
