// The tree of states is tidied: those that nobody needs go, and what all versions have in common
// becomes rows of the tables. What one state shows does so when it is asked for.
#include <algorithm>
#include <ctime>
#include <map>
#include <optional>
#include <unordered_map>
#include <unordered_set>
#include <utility>

#include "base/protocol/state_record.h"
#include "base/system/decimal.h"
#include "base/system/record_tags.h"
#include "server/store/session/catalogue.h"
#include "server/store/session/commands.h"
#include "server/store/tables/indexes.h"
#include "server/store/tables/tables.h"
#include "server/store/versions/access.h"
#include "server/store/versions/lock_changes.h"
#include "server/store/versions/state_tree.h"

namespace kob::store {
namespace {

// The tree, and who needs which state.
struct Tree {
  std::map<int64_t, State> states;  // without the base
  std::unordered_map<int64_t, int> children;
  std::unordered_set<int64_t> named, shown;  // versions are there, or have grown from there
  HeldStates held;
  std::unordered_set<int64_t> begun;  // from which edits grow that only their editor knows
  std::unordered_set<int64_t> kept;   // with edits that can't be tidied up now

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
           !begun.contains(id) && !kept.contains(id) &&
           (shown.contains(id) || !held.made.contains(id));
  }
  // An editor asks what he has changed since he began, and takes rows back from there, wherever
  // the version is by now.
  void find_begun() {
    for (const auto& [id, state] : states)
      if (held.made.contains(id) && !shown.contains(id)) begun.insert(state.older());
  }
};

int32_t read_tree(Session& s, Tree* tree) {
  Statement state = ask_catalogue(
      s, std::string("SELECT ") + kStateColumns + " FROM kob_states WHERE state_id > 0");
  while (state.ok() && state.step()) {
    const State found = read_state(state);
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

// While states go nobody else makes any. So where there are very many they don't go all at once.
constexpr size_t kMostUnused = 2000;

// The youngest first, so that a whole branch can go.
Line take_unused(Tree& tree) {
  Line unused;
  for (auto state = tree.states.rbegin(); state != tree.states.rend(); ++state) {
    if (unused.size() == kMostUnused) break;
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
  explicit Choice(Tree tree) : unused(take_unused(tree)) {
    if (!has_more()) chains = find_chains(tree);
  }
  bool empty() const { return unused.empty() && chains.empty(); }
  bool has_more() const { return unused.size() == kMostUnused; }

  Line unused;
  std::vector<Chain> chains;
};

// What somebody is editing right now is left for the next time, with all from which it grew.
int32_t leave_edited(Session& s, Tree& tree, Choice* choice) {
  std::unordered_set<int64_t> edited;
  const auto is_edited = [&](int64_t id) { return edited.contains(id); };
  for (;; *choice = Choice(tree)) {
    Line changing = choice->unused;
    for (const Chain& chain : choice->chains) changing.push_back(chain.ids.back());
    if (int32_t status = keep_editors_off(s, changing, &edited)) return status;
    if (std::ranges::none_of(choice->unused, is_edited)) break;
    tree.kept.insert(edited.begin(), edited.end());
  }
  std::erase_if(choice->chains, [&](const Chain& chain) { return is_edited(chain.ids.back()); });
  return GXE_SUCCESS;
}

// What the user can't tidy up keeps him from nothing else. He hears of it when he has done nothing.
struct Tidied {
  KeptEdits kept;
  bool has_done = false, has_left = false, has_more = false;
};

int32_t find_kept_edits(Session& s, const Tree& tree, KeptEdits* kept) {
  Line all;
  for (const auto& [id, state] : tree.states) all.push_back(id);
  return all.empty() ? GXE_SUCCESS : find_kept_edits(s, all, kept);
}

// What the owner of a table demands of its edits may refuse these. Then the chain stays as it is,
// and the others go on.
int32_t join_chain(Session& s, const Chain& chain, Tidied* tidied) {
  const int32_t status =
      s.whole([&] { return join_states(s, chain.ids, chain.parent, tidied->kept); });
  tidied->has_done |= !status;
  if (!status || !refuses_row(s.error_number)) return status;
  if (!tidied->kept.why) tidied->kept.why = {s.error_number, s.error_message};
  tidied->has_left = true;
  s.has_failed = false;
  s.forget_error();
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
    tree.find_begun();
    const bool has_work = !choice.emplace(tree).empty();
    tree.kept = tidied->kept.states;
    if (!tree.kept.empty()) choice.emplace(tree);
    tidied->has_left = has_work && choice->empty();
    if (int32_t failed = leave_edited(s, tree, &*choice)) return failed;
    tidied->has_more = choice->has_more();
    Line all = choice->unused;
    for (const Chain& chain : choice->chains)
      all.insert(all.end(), chain.ids.begin(), chain.ids.end() - 1);
    return lose_locks(s, LockKind::kState, all);
  });
  if (status) return status;
  if (!choice->unused.empty()) status = drop_states(s, choice->unused);
  tidied->has_done |= !status && !choice->unused.empty();
  for (const Chain& chain : choice->chains)
    if (!status) status = join_chain(s, chain, tidied);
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
  static constexpr int64_t kPortion = kChangesAtOnce, kAll = INT64_MAX;

  int32_t save_portions() {
    Session& s = session_;
    is_done_ = true;
    const int64_t child = only_child(s, 0);
    State state;
    if (child == kNoState || has_version(s, 0) || find_state(s, child, &state) || state.is_open())
      return GXE_SUCCESS;
    // A table that the user may not change is left out when the state has none of its rows.
    if (int32_t failed = choose_states(s, {child})) return failed;
    tidied_.has_left |= tidied_.kept.states.contains(child);
    return for_each_multiversion(
        s, [&](const VersionedTable& table) { return save_portion(table, child); }, tidied_.kept);
  }

  struct Next {
    int64_t most;                // rows at a time; 0: no more
    int64_t state = 0, row = 0;  // the last row that is done, of this state
  };
  struct Portion {
    int64_t count = 0, last_row = 0;
    std::string condition;  // for its changes
  };

  // The rows of a state that come next; none when all are done.
  Portion find_portion(const VersionedTable& table, int64_t state, const Next& next) {
    const std::string of_state = "kob_state = " + std::to_string(state), id = quoted(table.row_id),
                      rest = next.state == state ? " AND " + id + " > " + std::to_string(next.row)
                                                 : "";
    const std::vector<int64_t> found = numbers_in_table(
        session_, table.registration,
        "SELECT count(*) AS count, min(" + id + ") AS first, max(" + id +
            ") AS last FROM (SELECT " + id + " FROM " + table.changes() + " WHERE " + of_state +
            rest + " ORDER BY " + id + " LIMIT " + std::to_string(next.most) + ") portion");
    if (found.size() < 3 || found[0] == 0) return {};
    // Between both ends, or the database would look through all rows for each portion.
    return {found[0], found[2],
            of_state + " AND " + id + " >= " + std::to_string(found[1]) + " AND " + id +
                " <= " + std::to_string(found[2])};
  }

  int32_t save_portion(const VersionedTable& table, int64_t state) {
    Session& s = session_;
    const bool is_whole = !unique_indexes(s, table.name).empty();
    Next& next = next_.try_emplace(table.registration, is_whole ? kAll : kPortion).first->second;
    if (next.most == 0) return GXE_SUCCESS;
    const Portion portion = find_portion(table, state, next);
    if (!portion.count) return GXE_SUCCESS;
    is_done_ = is_done_ && portion.count < next.most;
    const int32_t status = s.whole([&] {
      const int32_t failed = write_to_base(s, table, portion.condition);
      return failed ? failed : delete_changes(s, table, portion.condition);
    });
    if (status) {
      take_less(status, portion, is_whole, &next);
      return GXE_SUCCESS;
    }
    tidied_.has_done = true;
    next.state = state;
    next.row = portion.last_row;
    return GXE_SUCCESS;
  }

  // Half as many at a time, until only the row is left that the table refuses.
  void take_less(int32_t status, const Portion& refused, bool is_whole, Next* next) {
    Session& s = session_;
    const bool is_of_row = refuses_row(s.error_number) && !is_whole;
    next->most = is_of_row ? refused.count / 2 : 0;
    is_done_ = is_done_ && next->most == 0;
    if (next->most == 0 && !refused_.status) {
      const std::string row = " (row " + std::to_string(refused.last_row) + ")";
      refused_ = {status, {s.error_number, s.error_message + (is_of_row ? from_utf8(row) : u"")}};
    }
    s.has_failed = false;
    s.forget_error();
  }

  Session& session_;
  Tidied& tidied_;
  bool is_done_ = false;
  std::unordered_map<int32_t, Next> next_;  // by registration
  struct {
    int32_t status = 0;
    Failure why;
  } refused_;  // the first one
};

// --- One state into the tables ---

// Once its rows are in the tables, whatever hasn't grown from the state `high` would show them,
// too. `way`: the states between the base and `high`, with this at the end. They may go into it
// when nobody needs them.
int32_t check_grown(Session& s, Tree& tree, int64_t high, const Line& way) {
  std::unordered_set<int64_t> grown = {high};
  for (const auto& [id, state] : tree.states)
    if (grown.contains(state.older())) grown.insert(id);
  const std::u16string why = u" would show the rows of state " + decimal(high) + u" then";
  Statement version =
      ask_catalogue(s, "SELECT state_id, name, owner FROM kob_versions ORDER BY version_id");
  while (version.ok() && version.step())
    if (!grown.contains(version.number(0)))
      return s.error(GXE_STATE_USED_BY_VERSION, kMisuse,
                     u"the version " + version.text(1) + u" of " + version.text(2) + why);
  if (!version.is_done()) return s.dbms_error();
  // The youngest first: that can be merged or deleted.
  for (auto state = tree.states.rbegin(); state != tree.states.rend(); ++state) {
    const int64_t id = state->first;
    if (grown.contains(id) || (std::ranges::binary_search(way, id) && tree.may_go_on(id))) continue;
    return s.error(GXE_STATE_IN_USE, kMisuse,
                   u"state " + decimal(id) + u" of " + state->second.owner + why);
  }
  return GXE_SUCCESS;
}

// The state stands directly over the base, and all others over it.
int32_t make_only_root(Session& s, int64_t high) {
  State state;
  if (int32_t status = find_state(s, high, &state)) return status;
  if (state.is_open()) return GXE_PARENT_STATE_OPEN;
  if (only_child(s, 0) == high && !has_version(s, 0)) return choose_states(s, {high});
  Tree tree;
  Line way;
  int32_t status = read_tree(s, &tree);
  if (!status) status = find_line(s, high, &way);
  if (!status)
    status = s.locks.together([&] {
      if (int32_t failed = find_held_states(s, &tree.held)) return failed;
      tree.find_begun();
      const int32_t failed = check_grown(s, tree, high, way);
      return failed ? failed : lose_locks(s, LockKind::kState, {way.begin(), way.end() - 1});
    });
  if (!status && way.size() > 1) status = join_states(s, way, 0);
  return status ? status : choose_states(s, {high});
}

int32_t save_edits(Session& s, const VersionedTable& table, int64_t high) {
  const std::string all = "kob_state = " + std::to_string(high);
  const int32_t status = write_to_base(s, table, all);
  return status ? status : delete_changes(s, table, all);
}

// Others may change tables and the tree between two of these transactions.
int32_t save_table_by_table(Session& s, int64_t high) {
  const std::vector<VersionedPtr> tables = versioned_tables(s);
  for (const VersionedPtr& known : tables) {
    if (known->has_branches) continue;
    const int32_t status = take_away(s, [&]() -> int32_t {
      if (int32_t failed = make_only_root(s, high)) return failed;
      const VersionedPtr table = multiversion_table(s, known->name);
      if (!table || can_leave_out(s, *table)) return s.heed(GXE_SUCCESS);
      return told_with_table(s, table->name, save_edits(s, *table, high));
    });
    if (status) return status;
  }
  return GXE_SUCCESS;
}

int64_t count_states(Session& s) {
  Statement row = ask_catalogue(s, "SELECT count(*) FROM kob_states WHERE state_id > 0");
  return row.ok() && row.step() ? row.number(0) + 1 : 1;  // with the base
}

}  // namespace

void compress_tree(Session& s) {
  constexpr int32_t kOneTable = 2;
  const bool has_table = s.read<int32_t>() & kOneTable;
  if (has_table) s.read_text();
  if (!has_states(s)) return s.answer(GXE_SUCCESS);
  if (!has_tables(s, true)) return s.answer(GXE_NO_PERMISSION);
  TreeCompression& last = s.states.last_compression;
  last = {std::time(nullptr), count_states(s)};
  Tidied tidied;
  int32_t status = GXE_SUCCESS;
  do status = take_away(s, [&] { return tidy(s, &tidied); });
  while (!status && tidied.has_more);
  if (!status) status = CommonRows(s, &tidied).save();
  if (!status && tidied.has_left && !tidied.has_done) status = s.dbms_error(tidied.kept.why);
  last.has_failed = status != 0;
  last.end = std::time(nullptr);
  last.states_after = count_states(s);
  if (!status) s.database.forget_failure();  // the tree is tidy, whether it can be counted or not
  s.answer(status);
}

int32_t save_state(Session& s, int64_t high, int32_t commit_each_table) {
  if (!has_states(s)) return GXE_STATE_NOT_FOUND;
  if (!has_tables(s, true)) return GXE_NO_PERMISSION;
  if (commit_each_table) return save_table_by_table(s, high);
  return take_away(s, [&] {
    const int32_t status = make_only_root(s, high);
    return status ? status : for_each_multiversion(s, [&](const VersionedTable& table) {
      return save_edits(s, table, high);
    });
  });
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
    {Command::StateCompressTree, served<compress_tree>},
    {Command::StateTreeGetCompressInfo, served<tell_compression>},
    {Command::StateSaveToBase, served<save_state>},
};

}  // namespace kob::store
