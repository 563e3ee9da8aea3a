#include "own/changed_rows.h"

#include <algorithm>
#include <utility>
#include <vector>

namespace kob::store {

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
// what is read is in proportion to what was asked. But whoever reads the whole table will ask for
// all rows.
bool ChangedRows::look() {
  constexpr int64_t kReadMeanwhile = 4, kMany = 1000;
  next_look_ = 2 * num_asked_;
  const bool reads_all = !has_window_ && num_asked_ >= kMany;
  is_known_ = (reads_all || are_few(kReadMeanwhile * num_asked_)) && read();
  return is_known_;
}

// The latest change of each row comes first, by the index that the table has.
bool ChangedRows::read() {
  const bool has_branches = table_->has_branches;
  const std::string row_id = quoted(table_->row_id);
  rows_ = latest_ = {};
  return for_each_range(
      "SELECT " + row_id + ", kob_vid, kob_state" + (has_branches ? ", kob_post" : "") + " FROM " +
          table_->changes() + " WHERE kob_state BETWEEN ?1 AND ?2 ORDER BY " +
          (has_branches ? "" : row_id + " DESC, ") + "kob_state DESC",
      [&](const Statement& row) {
        const int64_t state = row.number(2);
        const bool sees = has_branches
                              ? lines_->branches[0].sees(state, !row.is_null(3), row.number(3))
                              : lines_->has(0, state);
        if (sees && rows_.add(row.number(0))) latest_.add(row.number(1));
      });
}

std::shared_ptr<ChangedRows> changed_rows(Session& s, const std::shared_ptr<const Lines>& lines,
                                          int32_t registration) {
  constexpr size_t kMost = 8;  // tables and streams, each with perhaps a million changes
  std::vector<std::shared_ptr<ChangedRows>>& known = s.changed_tables;
  const Moment now = s.database.moment();
  if (std::exchange(s.changed_tables_moment, now) != now) known.clear();
  const auto found = std::ranges::find_if(
      known, [&](const auto& rows) { return rows->are_of(lines, registration); });
  if (found != known.end()) return *found;
  const std::vector<VersionedPtr>& tables = versioned_tables(s);
  const auto table = std::ranges::find(tables, registration, &VersionedTable::registration);
  if (table == tables.end()) return nullptr;
  if (known.size() == kMost) known.erase(known.begin());
  return known.emplace_back(std::make_shared<ChangedRows>(s, lines, *table));
}

}  // namespace kob::store
