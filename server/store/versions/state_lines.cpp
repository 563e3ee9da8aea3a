/*
 * Finds the line of a state by walking kob_states from child to parent, and keeps the last line in
 * the session, so that the next walk can stop where the two meet. Lines sets two such lines
 * against each other. Both rely on ascending ids, since they search by halves. The lookups at the
 * end pick a table by name and part versions from branches.
 */
#include "server/store/versions/state_lines.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "own/versions/versioned_tables.h"
#include "server/store/session/catalogue.h"

namespace kob::store {
namespace {

// Both must be sorted: 1, 4, 7 without 1, 4, 9 leaves 7.
Line without(const Line& line, const Line& other) {
  Line rest;
  std::ranges::set_difference(line, other, std::back_inserter(rest));
  return rest;
}

// The line that was asked for last, on which most others begin. It holds until somebody else
// commits or states are taken away.
Line& known_line(Session& s) {
  const int64_t version = s.database.commits_of_others();
  KnownLine& known = s.states.line;
  if (version < 0 || known.version != version || known.stamp != s.states.stamp)
    known = {version, s.states.stamp, {}};
  return known.ids;
}

}  // namespace

int32_t find_line(Session& s, int64_t state, Line* line) {
  line->clear();
  if (state == 0) return GXE_SUCCESS;
  Line& known = known_line(s);
  Line own;  // from the state up to the known line
  size_t shared = 0;
  // The line up to the first state that may be known. Parents are older. In a damaged store they
  // may stand in a circle.
  Statement older = ask_catalogue(
      s,
      "WITH RECURSIVE line (id, parent) AS (SELECT state_id, parent_state_id FROM kob_states WHERE "
      "state_id = ?1 UNION ALL SELECT state_id, parent_state_id FROM line JOIN kob_states ON "
      "state_id = parent AND parent < id AND parent > ?2) SELECT id, parent FROM line");
  // With 1, 4, 7 known and state 9 grown from 4, the query stops below 7 and gives only 9; then 4
  // is found as known, `shared` is 2, and the line becomes 1, 4, 9.
  for (int64_t id = state; older.ok() && id > 0;) {
    const auto joint = std::ranges::lower_bound(known, id);
    if (joint != known.end() && *joint == id) {
      shared = joint - known.begin() + 1;
      break;
    }
    older.reset();
    older.bind(1, id).bind(2, joint == known.end() && joint != known.begin() ? known.back() : 0);
    const size_t num_before = own.size();
    while (older.step()) {
      own.push_back(older.number(0));
      id = older.number(1) < older.number(0) ? older.number(1) : 0;
    }
    if (!older.is_done()) return s.dbms_error();
    // No such state: without this the loop would ask for the same id forever.
    if (own.size() == num_before) break;
  }
  // When nothing new was found, the known line stays longer than the one asked for: 4 gets 1, 4,
  // and 7 is kept for later.
  if (!own.empty()) {
    known.resize(shared);
    known.insert(known.end(), own.rbegin(), own.rend());
    shared = known.size();
  }
  line->assign(known.begin(), known.begin() + shared);
  return line->empty() ? why_not_found(s, GXE_STATE_NOT_FOUND) : GXE_SUCCESS;
}

int32_t check_state(Session& s, int64_t state) {
  if (state == 0) return GXE_SUCCESS;
  Statement row = ask_catalogue(s, "SELECT 1 FROM kob_states WHERE state_id = ?");
  const bool is_there = state > 0 && row.ok() && row.bind(1, state).step();
  return is_there ? GXE_SUCCESS : why_not_found(s, GXE_STATE_NOT_FOUND);
}

Lines::Lines(Line here, Line there) {
  // The differences come first, as the moves below empty both arguments.
  lines_[2] = without(here, there);
  lines_[3] = without(there, here);
  lines_[0] = std::move(here);
  lines_[1] = std::move(there);
}

bool Lines::has(int which, int64_t state) const {
  return std::ranges::binary_search(lines_[which & 3], state);
}

// --- Tables with versions or branches ---

VersionedPtr versioned_table(Session& s, std::u16string_view table) {
  for (const VersionedPtr& known : versioned_tables(s))
    if (is_same_name(known->name, table)) return known;
  return nullptr;
}
VersionedPtr multiversion_table(Session& s, std::u16string_view table) {
  VersionedPtr found = versioned_table(s, table);
  return found && !found->has_branches ? found : nullptr;
}
VersionedPtr multibranch_table(Session& s, std::u16string_view table) {
  VersionedPtr found = versioned_table(s, table);
  return found && found->has_branches ? found : nullptr;
}

}  // namespace kob::store
