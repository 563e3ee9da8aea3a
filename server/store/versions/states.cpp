// The commands on states.
#include "server/store/versions/states.h"

#include <algorithm>
#include <cstdlib>
#include <ctime>
#include <map>
#include <optional>
#include <unordered_map>
#include <unordered_set>
#include <utility>

#include "client/base/system/record_tags.h"
#include "client/protocol/state_record.h"
#include "client/shape/feature/varint.h"
#include "server/common/records.h"
#include "server/store/database/condition.h"
#include "server/store/session/catalogue.h"
#include "server/store/session/commands.h"
#include "server/store/streams/stream_table.h"
#include "server/store/tables/indexes.h"
#include "server/store/tables/tables.h"
#include "server/store/versions/archives.h"
#include "server/store/versions/base_rows.h"
#include "server/store/versions/held_states.h"
#include "server/store/versions/lock_changes.h"

namespace kob::store {

int32_t take_lines(Session& s, int64_t first, int64_t second) {
  Line here, there;
  int32_t status = find_line(s, first, &here);
  if (!status) status = find_line(s, second, &there);
  return status
             ? status
             : show_lines(s, 0, std::make_shared<const Lines>(std::move(here), std::move(there)));
}

// Of the changes `v` on a line of the command, the last one of each row.
static std::string latest(const VersionedTable& table, int which) {
  const std::string id = quoted(table.row_id);
  return table.sees(0, which, "v") + " AND NOT EXISTS (SELECT 1 FROM " + table.changes() +
         " w WHERE w." + id + " = v." + id + " AND w.kob_state > v.kob_state AND " +
         table.sees(0, which, "w") + ")";
}

int32_t save_to_base(Session& s, const VersionedTable& table, int64_t state) {
  if (int32_t status = take_lines(s, state)) return status;
  return write_to_base(s, table, latest(table, 0));
}

namespace {

constexpr int64_t kNothing = -1;

struct State {
  int64_t id = 0, parent = 0;
  std::u16string owner;
  int64_t created = 0, closed = 1;  // the base is never open
  int64_t lineage = 0;
  bool is_open() const { return closed == 0; }
  // Its parent. In a damaged store states may stand in a circle, where none is left behind.
  int64_t older() const { return parent < id ? parent : 0; }
};

constexpr char kColumns[] =
    "state_id, parent_state_id, owner, creation_time, closing_time, lineage_name";

State read_row(const Statement& row) {
  return {row.number(0), row.number(1), row.text(2), row.number(3), row.number(4), row.number(5)};
}

int32_t find_state(Session& s, int64_t id, State* state) {
  *state = {};
  if (id == 0) return GXE_SUCCESS;
  Statement row =
      ask_catalogue(s, std::string("SELECT ") + kColumns + " FROM kob_states WHERE state_id = ?");
  if (!row.ok() || id < 0 || !row.bind(1, id).step()) return why_not_found(s, GXE_STATE_NOT_FOUND);
  *state = read_row(row);
  return GXE_SUCCESS;
}

// The ids behind the number of their bytes, see state_info.cpp of the client.
std::vector<uint8_t> packed(const std::vector<int64_t>& ids) {
  std::vector<uint8_t> bytes((ids.size() + 1) * varint::kLongest), numbers(bytes.size());
  uint8_t* end = numbers.data();
  for (const int64_t id : ids) end = varint::write(end, id);
  uint8_t* at = varint::write(bytes.data(), end - numbers.data());
  bytes.resize(std::copy(numbers.data(), end, at) - bytes.data());
  return bytes;
}

// A record with the lineage that it points to.
struct Told {
  GX_STATEINFO record{};
  std::vector<uint8_t> lineage;
};

int32_t tell(Session& s, const State& state, Told* told) {
  Line line;
  if (int32_t status = find_line(s, state.id, &line)) return status;
  if (!line.empty()) {
    line.pop_back();  // its own id
    line.insert(line.begin(), 0);
  }
  told->lineage = packed(line);
  GX_STATEINFO& r = told->record;
  record::set_tag(&r);
  r.state_id = state.id;
  put(r.owner, state.owner);
  r.creation_time = static_cast<uint32_t>(state.created);
  r.closing_time = static_cast<uint32_t>(state.closed);
  r.lineage_name = state.lineage;
  r.lineage_length = static_cast<int32_t>(line.size());
  r.lineage = told->lineage.data();
  return GXE_SUCCESS;
}

void answer(Session& s, int32_t status, int64_t id) {
  State state;
  Told told;
  if (!status) status = find_state(s, id, &state);
  if (!status) status = tell(s, state, &told);
  s.answer(status);
  if (!status) s.pass(CH_write_state, &told.record);
}

bool finds(Session& s, const char* sql, int64_t id) {
  Statement row = s.database.prepare(sql);
  return row.ok() && row.bind(1, id).step();
}
bool has_children(Session& s, int64_t id) {
  return finds(s, "SELECT 1 FROM kob_states WHERE parent_state_id = ? AND state_id > 0", id);
}
bool has_version(Session& s, int64_t id) {
  return finds(s, "SELECT 1 FROM kob_versions WHERE state_id = ?", id);
}

bool is_default(Session& s, int64_t id) {
  return finds(s, "SELECT 1 FROM kob_versions WHERE version_id = 1 AND state_id = ?", id);
}

// For what changes a state or makes it go.
int32_t check_unused(Session& s, int64_t id) {
  if (has_children(s, id)) return GXE_STATE_HAS_CHILDREN;
  return has_version(s, id) ? GXE_STATE_USED_BY_VERSION : GXE_SUCCESS;
}

int32_t set_closing_time(Session& s, int64_t id, int64_t time) {
  return change_catalogue(s, "UPDATE kob_states SET closing_time = ? WHERE state_id = ?", time, id);
}

bool is_edited_by_others(Session& s, int64_t id) {
  std::unordered_set<int64_t> edited;
  return keep_editors_off(s, {id}, &edited) || !edited.empty();
}

int32_t close(Session& s, int64_t id) {
  State state;
  if (int32_t status = find_state(s, id, &state)) return status;
  if (!state.is_open()) return GXE_STATE_IS_CLOSED;
  // Who edits there could not go on. Nothing changes for readers.
  if (is_held_by_others(s, id, false) || is_edited_by_others(s, id)) return GXE_STATE_IN_USE;
  int32_t status = set_closing_time(s, id, std::time(nullptr));
  // Edits in the state where DEFAULT is were seen by everybody.
  if (!status && is_default(s, id)) status = archive_default(s, state.older(), id);
  return status ? status : share_state(s, id);
}

int32_t make_state(Session& s, int64_t parent, int64_t* id) {
  Statement row = s.database.prepare(
      "INSERT INTO kob_states (parent_state_id, owner, creation_time, closing_time, lineage_name) "
      "SELECT ?1, ?2, ?3, 0, coalesce((SELECT lineage_name FROM kob_states WHERE state_id = "
      "?1 AND NOT EXISTS (SELECT 1 FROM kob_states WHERE parent_state_id = ?1 AND state_id > 0)), "
      "1 + coalesce((SELECT max(lineage_name) FROM kob_states), 0))");
  if (!row.ok() ||
      !row.bind(1, parent).bind(2, user_of(s)).bind(3, int64_t{std::time(nullptr)}).run())
    return s.dbms_error();
  *id = s.database.last_id();
  // The line that is known stays as it is: a new state only adds to it.
  const bool is_known = s.states.line.stamp == s.states.stamp++;
  if (is_known) s.states.line.stamp = s.states.stamp;
  return hold_state(s, *id, true);
}

template <class Work>
void make_and_answer(Session& s, Work&& work) {
  int64_t id = kNothing;
  const int32_t status = s.alone([&] {
    const int32_t made = make_states(s);
    return made ? made : work(&id);
  });
  answer(s, status, id);
}

// --- States that go ---

template <class Change>
int32_t for_each_table(Session& s, Change&& change, const KeptEdits& kept = {}) {
  const std::vector<VersionedPtr> tables = versioned_tables(s);
  for (const VersionedPtr& table : tables) {
    if (table->has_branches || kept.tables.contains(table->registration)) continue;
    if (can_leave_out(s, *table)) continue;
    if (int32_t status = told_with_table(s, table->name, change(*table))) return status;
  }
  return GXE_SUCCESS;
}

// In SQL they are line 0 then, in the order of their ids.
int32_t choose_states(Session& s, const Line& ids) {
  ++s.states.stamp;
  return show_lines(s, 0, std::make_shared<const Lines>(ids, Line()));
}

int32_t drop_states(Session& s, const Line& ids) {
  if (int32_t status = choose_states(s, ids)) return status;
  const int32_t status = for_each_table(s, [&](const VersionedTable& table) {
    return run_in_table(s, table.registration,
                        "DELETE FROM " + table.changes() + " WHERE " + table.sees(0, 0));
  });
  return status ? status
                : s.run(("DELETE FROM kob_states WHERE " + sees_state(0, 0, "state_id")).c_str());
}

// States of which each has only the next one for a child go into the last. Of the changes of a row
// the latest stays. `kept`: these are all in the last one.
int32_t join_states(Session& s, const Line& ids, int64_t parent, const KeptEdits& kept = {}) {
  if (int32_t status = choose_states(s, ids)) return status;
  const std::string last = std::to_string(ids.back());
  const auto join = [&](const VersionedTable& table) {
    const std::string changes = table.changes(), id = quoted(table.row_id);
    return run_in_table(s, table.registration,
                        "DELETE FROM " + changes + " AS v WHERE " + table.sees(0, 0, "v") +
                            " AND EXISTS (SELECT 1 FROM " + changes + " w WHERE w." + id + " = v." +
                            id + " AND w.kob_state > v.kob_state AND " + table.sees(0, 0, "w") +
                            "); UPDATE " + changes + " SET kob_state = " + last +
                            " WHERE kob_state <> " + last + " AND " + table.sees(0, 0));
  };
  if (int32_t status = for_each_table(s, join, kept)) return status;
  return s.run(("UPDATE kob_states SET parent_state_id = " + std::to_string(parent) +
                " WHERE state_id = " + last + "; DELETE FROM kob_states WHERE state_id <> " + last +
                " AND " + sees_state(0, 0, "state_id"))
                   .c_str());
}

// The states from `high` up to `low`, the highest first. `low` may be the base.
int32_t find_chain(Session& s, int64_t low, int64_t high, std::vector<State>* chain) {
  State state;
  for (int64_t id = high; id >= low && id > 0; id = state.older()) {
    if (int32_t status = find_state(s, id, &state)) return status;
    chain->push_back(state);
    if (id == low) return GXE_SUCCESS;
  }
  return low == 0 ? GXE_SUCCESS : GXE_STATES_ON_OTHER_BRANCHES;
}

int32_t delete_range(Session& s, int64_t low, int64_t high) {
  std::vector<State> chain;
  if (int32_t status = find_chain(s, low, high, &chain)) return status;
  for (const State& state : chain) {  // each has no child any more when its turn comes
    int32_t status = check_unused(s, state.id);
    if (!status && is_edited_by_others(s, state.id)) status = GXE_STATE_IN_USE;
    if (!status) status = give_up_state(s, state.id);
    if (!status) status = drop_states(s, {state.id});
    if (status) return status;
  }
  return GXE_SUCCESS;
}

int64_t only_child(Session& s, int64_t id) {
  Statement row = s.database.prepare(
      "SELECT min(state_id), count(*) FROM kob_states WHERE parent_state_id = ? AND state_id > 0");
  return row.bind(1, id).step() && row.number(1) == 1 ? row.number(0) : kNothing;
}

int32_t trim(Session& s, int64_t low, int64_t high) {
  std::vector<State> chain;
  if (int32_t status = find_chain(s, low, high, &chain)) return status;
  if (chain.size() > 1 && low > 0) chain.pop_back();
  Line ids = {high};
  for (size_t i = 1; i < chain.size(); ++i) {
    const int64_t id = chain[i].id;
    if (only_child(s, id) != ids.back()) return GXE_STATE_HAS_CHILDREN;
    if (has_version(s, id)) return GXE_STATE_USED_BY_VERSION;
    if (int32_t status = give_up_state(s, id)) return status;
    ids.push_back(id);
  }
  if (ids.size() == 1) return GXE_SUCCESS;
  if (is_edited_by_others(s, high)) return GXE_STATE_IN_USE;
  std::ranges::reverse(ids);
  return join_states(s, ids, chain.back().parent);
}

// --- Merging ---

// What both have changed, unless it has gone on both sides.
bool has_conflicts(Session& s) {
  bool found = false;
  for_each_table(s, [&](const VersionedTable& table) {
    for (const int32_t type : {3, 4, 6})
      found = found || !numbers_in_table(s, table.registration,
                                         "SELECT 1 AS found FROM (" +
                                             differing_rows(table, 0, type) + ") differing LIMIT 1")
                            .empty();
    return GXE_SUCCESS;
  });
  return found;
}

int32_t merge(Session& s, int64_t parent, int64_t changes, int64_t* merged) {
  State state;
  if (int32_t status = find_state(s, parent, &state)) return status;
  if (state.is_open()) return GXE_PARENT_STATE_OPEN;
  if (int32_t status = take_lines(s, changes, parent)) return status;
  if (has_conflicts(s)) return GXE_ROWS_UPDATED_SINCE_RECONCILE;
  if (int32_t status = make_state(s, parent, merged)) return status;
  const int32_t status = for_each_table(s, [&](const VersionedTable& table) {
    const std::string columns = names_of_stored(table.columns), from = table.changes();
    return run_in_table(s, table.registration,
                        "INSERT INTO " + from + " (kob_state, kob_gone, " + columns + ") SELECT " +
                            std::to_string(*merged) + ", kob_gone, " + columns + " FROM " + from +
                            " v WHERE " + latest(table, 2));
  });
  return status ? status : close(s, *merged);
}

// --- Tidying ---

// The tree, and who needs which state.
struct Tree {
  std::map<int64_t, State> states;  // without the base
  std::unordered_map<int64_t, int> children;
  std::unordered_set<int64_t> named, shown;  // versions are there, or have grown from there
  HeldStates held;
  std::unordered_set<int64_t> kept;  // with edits that the user can't tidy up

  const State* find(int64_t id) const {
    const auto state = states.find(id);
    return state == states.end() ? nullptr : &state->second;
  }
  bool is_unused(int64_t id) {
    return children[id] == 0 && !named.contains(id) && !held.locked.contains(id) &&
           !held.made.contains(id) && !kept.contains(id);
  }
  // What a version shows is lost to nobody when its state goes into the next one, also while
  // whoever made it is still there: an editor may stay for months.
  bool may_go_on(int64_t id) {
    return children[id] == 1 && !named.contains(id) && !held.locked.contains(id) &&
           !kept.contains(id) && (shown.contains(id) || !held.made.contains(id));
  }
};

int32_t read_tree(Session& s, Tree* tree) {
  Statement state =
      ask_catalogue(s, std::string("SELECT ") + kColumns + " FROM kob_states WHERE state_id > 0");
  while (state.ok() && state.step()) {
    const State found = read_row(state);
    tree->states[found.id] = found;
    ++tree->children[found.older()];
  }
  Statement version = ask_catalogue(s, "SELECT state_id FROM kob_versions");
  while (version.ok() && version.step()) {
    tree->named.insert(version.number(0));
    for (const State* on = tree->find(version.number(0)); on; on = tree->find(on->older()))
      if (!tree->shown.insert(on->id).second) break;
  }
  return state.is_done() && version.is_done() ? GXE_SUCCESS : s.dbms_error();
}

// The youngest first, so that a whole branch can go.
Line take_unused(Tree& tree) {
  Line unused;
  for (auto state = tree.states.rbegin(); state != tree.states.rend(); ++state) {
    if (!tree.is_unused(state->first)) continue;
    unused.push_back(state->first);
    --tree.children[state->second.older()];
  }
  for (const int64_t id : unused) tree.states.erase(id);
  std::ranges::reverse(unused);
  return unused;
}

// States that go into the last of them, and the one under which that stands then.
struct Chain {
  Line ids;
  int64_t parent;
};
std::vector<Chain> find_chains(Tree& tree) {
  std::vector<Chain> chains;
  for (const auto& [id, state] : tree.states) {
    if (tree.may_go_on(id)) continue;
    Line ids = {id};
    const State* up = tree.find(state.older());
    for (; up && tree.may_go_on(up->id); up = tree.find(up->older())) ids.push_back(up->id);
    if (ids.size() == 1) continue;
    std::ranges::reverse(ids);
    chains.push_back({std::move(ids), up ? up->id : 0});
  }
  return chains;
}

// What goes.
struct Choice {
  explicit Choice(Tree tree) : unused(take_unused(tree)), chains(find_chains(tree)) {}
  bool empty() const { return unused.empty() && chains.empty(); }

  Line unused;
  std::vector<Chain> chains;
};

// What somebody is editing right now is left for the next time, with all that depends on it.
int32_t leave_edited(Session& s, Choice* choice) {
  Line changing = choice->unused;
  for (const Chain& chain : choice->chains) changing.push_back(chain.ids.back());
  std::unordered_set<int64_t> edited;
  if (int32_t status = keep_editors_off(s, changing, &edited)) return status;
  if (std::ranges::any_of(choice->unused, [&](int64_t id) { return edited.contains(id); })) {
    choice->unused.clear();
    choice->chains.clear();
  }
  std::erase_if(choice->chains,
                [&](const Chain& chain) { return edited.contains(chain.ids.back()); });
  return GXE_SUCCESS;
}

// What the user can't tidy up keeps him from nothing else. He hears of it when he has done nothing.
struct Tidied {
  KeptEdits kept;
  bool has_done = false, has_left = false;
};

int32_t find_kept_edits(Session& s, const Tree& tree, KeptEdits* kept) {
  Line all;
  for (const auto& [id, state] : tree.states) all.push_back(id);
  for (const VersionedPtr& table : versioned_tables(s))
    if (!table->has_branches && !all.empty())
      if (int32_t status = find_kept_edits(s, *table, all, kept))
        return told_with_table(s, table->name, status);
  return GXE_SUCCESS;
}

// To take the states away may last, and nobody who wants a lock shall wait for it: only to choose
// them is one transaction with the locks.
int32_t tidy(Session& s, Tidied* tidied) {
  Tree tree;
  int32_t status = read_tree(s, &tree);
  if (!status) status = find_kept_edits(s, tree, &tidied->kept);
  if (status) return status;
  std::optional<Choice> choice;
  status = s.locks.together([&] {
    if (int32_t failed = find_held_states(s, &tree.held)) return failed;
    const bool has_work = !Choice(tree).empty();
    tree.kept = tidied->kept.states;
    choice.emplace(tree);
    tidied->has_left = has_work && choice->empty();
    if (int32_t failed = leave_edited(s, &*choice)) return failed;
    Line all = choice->unused;
    for (const Chain& chain : choice->chains)
      all.insert(all.end(), chain.ids.begin(), chain.ids.end() - 1);
    tidied->has_done = !all.empty();
    return lose_locks(s, LockKind::kState, all);
  });
  if (status) return status;
  if (!choice->unused.empty()) status = drop_states(s, choice->unused);
  for (const Chain& chain : choice->chains)
    if (!status) status = join_states(s, chain.ids, chain.parent, tidied->kept);
  return status;
}

// What all versions have in common goes into the tables, some rows at a time: readers see no
// difference between the portions, and others can write in between.
//
// A table may not take a row any more, since its owner has made a column narrower, say. Then this
// row stays in its state with those behind it, and the other tables go on.
class CommonRows {
 public:
  CommonRows(Session& s, Tidied* tidied) : session_(s), tidied_(*tidied) {}

  int32_t save() {
    for (is_done_ = false; !is_done_;) {
      const int32_t status = session_.alone([&] { return save_portions(); });
      if (status) return status;
    }
    if (!refused_.status) return GXE_SUCCESS;
    return session_.error(refused_.status, refused_.why.number, refused_.why.message);
  }

 private:
  static constexpr int64_t kPortion = 10000, kAll = INT64_MAX;

  int32_t save_portions() {
    Session& s = session_;
    is_done_ = true;
    const int64_t child = only_child(s, 0);
    State state;
    if (child == kNothing || has_version(s, 0) || find_state(s, child, &state) || state.is_open())
      return GXE_SUCCESS;
    // A table that the user may not change is left out when the state has none of its rows.
    if (int32_t failed = choose_states(s, {child})) return failed;
    tidied_.has_left |= tidied_.kept.states.contains(child);
    return for_each_table(
        s, [&](const VersionedTable& table) { return save_portion(table, child); }, tidied_.kept);
  }

  int32_t save_portion(const VersionedTable& table, int64_t state) {
    Session& s = session_;
    const bool is_whole = !unique_indexes(s, table.name).empty();
    int64_t& most = most_.try_emplace(table.registration, is_whole ? kAll : kPortion).first->second;
    if (most == 0) return GXE_SUCCESS;
    const std::string of_state = "kob_state = " + std::to_string(state), id = quoted(table.row_id);
    const std::vector<int64_t> found =
        numbers_in_table(s, table.registration,
                         "SELECT max(" + id + ") AS last, count(*) AS count FROM (SELECT " + id +
                             " FROM " + table.changes() + " WHERE " + of_state + " ORDER BY " + id +
                             " LIMIT " + std::to_string(most) + ") portion");
    if (found.size() < 2 || found[1] == 0) return GXE_SUCCESS;
    const int64_t last_row = found[0], count = found[1];
    is_done_ = is_done_ && count < most;
    const std::string portion = of_state + " AND " + id + " <= " + std::to_string(last_row);
    const int32_t status = s.whole([&] {
      const int32_t failed = write_to_base(s, table, portion);
      return failed ? failed
                    : run_in_table(s, table.registration,
                                   "DELETE FROM " + table.changes() + " WHERE " + portion);
    });
    if (!status) {
      tidied_.has_done = true;
      return GXE_SUCCESS;
    }
    // Half as many at a time, until only the row is left that the table refuses.
    const bool is_of_row = refuses_row(s.error_number) && !is_whole;
    most = is_of_row ? count / 2 : 0;
    is_done_ = is_done_ && most == 0;
    if (most == 0 && !refused_.status) {
      const std::string row = " (row " + std::to_string(last_row) + ")";
      refused_ = {status, {s.error_number, s.error_message + (is_of_row ? from_utf8(row) : u"")}};
    }
    s.has_failed = false;
    s.forget_error();
    return GXE_SUCCESS;
  }

  Session& session_;
  Tidied& tidied_;
  bool is_done_ = false;
  std::unordered_map<int32_t, int64_t> most_;  // rows at a time, by registration; 0: no more
  struct {
    int32_t status = 0;
    Failure why;
  } refused_;  // the first one
};

int64_t count_states(Session& s) {
  Statement row = ask_catalogue(s, "SELECT count(*) FROM kob_states WHERE state_id > 0");
  return row.ok() && row.step() ? row.number(0) + 1 : 1;  // with the base
}

}  // namespace

void get_state(Session& s, int64_t id) {
  answer(s, GXE_SUCCESS, id < 0 ? ~id : id);  // a negative one asks for the base information
}

void list_states(Session& s, const Text& clause) {
  const Condition condition(clause);
  const OneLook look(s.database);  // others may take states away meanwhile
  std::vector<State> states;
  const std::string base =
      "SELECT 0 AS state_id, 0 AS parent_state_id, '' AS owner, 0 AS "
      "creation_time, 1 AS closing_time, 0 AS lineage_name";
  Statement row = s.database.prepare(
      std::string("SELECT ") + kColumns + " FROM (" + base +
      (has_states(s) ? std::string(" UNION ALL SELECT ") + kColumns + " FROM kob_states" : "") +
      ") states" + condition.where() + condition.tail_or_order("state_id"));
  if (!row.ok()) return s.answer(s.dbms_error());
  while (row.step()) states.push_back(read_row(row));
  if (!row.is_done()) return s.answer(s.dbms_error());
  std::vector<Told> told(states.size());
  std::vector<GX_STATEINFO> records;
  for (size_t i = 0; i < states.size(); ++i) {
    if (int32_t status = tell(s, states[i], &told[i])) return s.answer(status);
    records.push_back(told[i].record);
  }
  s.answer_list(CH_write_state_list, records);
}

void create_state(Session& s, int64_t parent, const GX_STATEINFO&) {
  make_and_answer(s, [&](int64_t* id) {
    State state;
    const int32_t status = find_state(s, parent, &state);
    if (!status && state.is_open()) return int32_t{GXE_PARENT_STATE_OPEN};
    return status ? status : make_state(s, parent, id);
  });
}

void begin_edit(Session& s, int64_t parent, const GX_STATEINFO&) {
  make_and_answer(s, [&](int64_t* id) {
    State state;
    int32_t status = find_state(s, parent, &state);
    if (!status && state.is_open()) status = close(s, parent);
    return status ? status : make_state(s, parent, id);
  });
}

int32_t close_state(Session& s, int64_t id) {
  return s.alone([&] { return close(s, id); });
}

int32_t open_state(Session& s, int64_t id) {
  return s.alone([&] {
    State state;
    int32_t status = find_state(s, id, &state);
    if (!status) status = check_unused(s, id);
    if (!status && is_held_by_others(s, id)) status = GXE_STATE_IN_USE;
    if (!status) status = set_closing_time(s, id, 0);
    return status ? status : hold_state(s, id, false);
  });
}

// Who takes states away must see what others have come to use.
template <class Work>
int32_t take_away(Session& s, Work&& work) {
  if (!s.database.sees_commits())
    return s.error(GXE_TRANSACTION_IN_PROGRESS, kMisuse,
                   u"the transaction doesn't see which states others use by now");
  return s.alone(work);
}

int32_t delete_states(Session& s, int64_t low, int64_t high) {
  return take_away(s, [&] { return delete_range(s, low, high); });
}
int32_t delete_state(Session& s, int64_t id) {
  return delete_states(s, id, id);
}
int32_t trim_tree(Session& s, int64_t low, int64_t high) {
  return take_away(s, [&] { return trim(s, low, high); });
}

void merge_states(Session& s, int64_t parent, int64_t changes) {
  make_and_answer(s, [&](int64_t* id) { return merge(s, parent, changes, id); });
}

// Mostly DEFAULT has brought the histories along when it moved to the last of the states. They are
// those of its own line: between its ids lie the edits of other versions, too.
void archive_states(Session& s, int64_t first, int64_t last) {
  int32_t status = archived_tables(s).empty() ? GXE_ARCHIVING_DISABLED : GXE_SUCCESS;
  if (!status) status = check_state(s, first);
  if (!status)
    status = s.alone([&]() -> int32_t {
      State state;
      if (int32_t failed = find_state(s, last, &state)) return failed;
      return is_default(s, last) ? archive_default(s, state.older(), last) : GXE_SUCCESS;
    });
  // To the next second, at which the tables can be read with all that is in the last entries.
  s.answer(status, unix_time(last_moment(s)));
}

void compress_tree(Session& s) {
  constexpr int32_t kOneTable = 2;
  const bool has_table = s.read<int32_t>() & kOneTable;
  if (has_table) s.read_text();
  if (!has_states(s)) return s.answer(GXE_SUCCESS);
  if (!has_tables(s, true)) return s.answer(GXE_NO_PERMISSION);
  TreeCompression& last = s.states.last_compression;
  last = {std::time(nullptr), count_states(s)};
  Tidied tidied;
  int32_t status = take_away(s, [&] { return tidy(s, &tidied); });
  if (!status) status = CommonRows(s, &tidied).save();
  if (!status && tidied.has_left && !tidied.has_done) status = s.dbms_error(tidied.kept.why);
  last.has_failed = status != 0;
  last.end = std::time(nullptr);
  last.states_after = count_states(s);
  if (!status) s.database.forget_failure();  // the tree is tidy, whether it can be counted or not
  s.answer(status);
}

void tell_compression(Session& s, int32_t) {
  const TreeCompression& last = s.states.last_compression;
  GX_STATECOMPRESSINFO info{};
  record::set_tag(&info);
  info.direct_connect = 1;
  info.start_time = last.begin;
  info.start_count = last.states_before;
  info.end_time = last.end;
  info.end_count = last.states_after;
  put(info.status, !last.end ? u"" : last.has_failed ? u"FAILED" : u"SUCCESS");
  s.answer(GXE_SUCCESS);
  s.pass(CH_write_statecompressinfo, &info);
}

const Commands kCommands = {
    {Command::StateGet, served<get_state>},
    {Command::StateGetList, served<list_states>},
    {Command::StateCreate, served<create_state>},
    {Command::StateNewEdit, served<begin_edit>},
    {Command::StateClose, served<close_state>},
    {Command::StateOpen, served<open_state>},
    {Command::StateDelete, served<delete_state>},
    {Command::StateDeleteLayer, served<delete_states>},
    {Command::StateTrimTree, served<trim_tree>},
    {Command::StateMerge, served<merge_states>},
    {Command::StateCompressTree, served<compress_tree>},
    {Command::StateTreeGetCompressInfo, served<tell_compression>},
    {Command::StateArchiveTables, served<archive_states>},
    // Compressing the tree does the useful half of it.
    {Command::StateSaveToBase, refuse<int64_t, int32_t>},
};

}  // namespace kob::store
