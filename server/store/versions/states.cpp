// The commands on states.
#include "server/store/versions/states.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <ctime>
#include <unordered_set>
#include <utility>

#include "base/feature/varint.h"
#include "base/protocol/state_record.h"
#include "base/system/decimal.h"
#include "base/system/record_tags.h"
#include "server/common/records.h"
#include "server/store/database/condition.h"
#include "server/store/session/catalogue.h"
#include "server/store/session/commands.h"
#include "server/store/session/names.h"
#include "server/store/streams/stream_table.h"
#include "server/store/versions/archives.h"
#include "server/store/versions/base_rows.h"
#include "server/store/versions/state_tree.h"

namespace kob::store {

int32_t take_lines(Session& s, int64_t first, int64_t second) {
  Line here, there;
  int32_t status = find_line(s, first, &here);
  if (!status) status = find_line(s, second, &there);
  return status ? status
                : show_lines(s, kOfCommand,
                             std::make_shared<const Lines>(std::move(here), std::move(there)));
}

namespace {

// Has this state edits that `kept` lacks? One that was merged lies there as a copy.
int32_t find_lost_edit(Session& s, const VersionedTable& table, int64_t state, int64_t kept,
                       bool* is_found) {
  *is_found = false;
  if (int32_t status = take_lines(s, state, kept))
    return status == GXE_STATE_NOT_FOUND ? GXE_SUCCESS : status;  // it went before its lock
  const std::string copy = "SELECT 1 FROM " + table.changes() + " d WHERE d." +
                           quoted(table.row_id) + " = v." + quoted(table.row_id) +
                           " AND d.kob_gone = v.kob_gone AND " + table.sees(kThere, "d") +
                           " AND (v.kob_gone = 1 OR " + has_same_values(table, "d", "v") + ")";
  *is_found =
      !numbers_in_table(s, table.registration,
                        "SELECT 1 AS found FROM " + table.changes() + " v WHERE " +
                            is_latest(table, kOnlyHere) + " AND NOT EXISTS (" + copy + ") LIMIT 1")
           .empty();
  return s.heed(GXE_SUCCESS);
}

// Where somebody works, or has his version.
struct UsedState {
  int64_t id;
  int32_t status;
  std::u16string by;
};

int32_t find_used_by_others(Session& s, std::vector<UsedState>* used) {
  std::vector<Lock> locks;
  if (int32_t status = find_locks_of_others(s, &locks)) return status;
  for (const Lock& lock : locks)
    used->push_back(
        {lock.row, GXE_STATE_IN_USE, lock.owner + u" works in state " + decimal(lock.row)});
  Statement version = ask_catalogue(
      s,
      "SELECT state_id, owner, name FROM kob_versions WHERE version_id > 1 AND owner <> ? COLLATE "
      "NOCASE");
  version.bind(1, user_of(s));
  while (version.step())
    used->push_back({version.number(0), GXE_STATE_USED_BY_VERSION,
                     u"the version " + version.text(2) + u" of " + version.text(1) + u" is there"});
  return version.is_done() ? GXE_SUCCESS : s.dbms_error();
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
int32_t tell(Session& s, int64_t id, Told* told) {
  State state;
  const int32_t status = find_state(s, id, &state);
  return status ? status : tell(s, state, told);
}

void answer(Session& s, int32_t status, const Told& told) {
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

// What can't be told of a new state undoes it: else nobody would know that it is there.
template <class Work>
void make_and_answer(Session& s, Work&& work) {
  Told told;
  const int32_t status = s.alone([&] {
    int64_t id = kNoState;
    int32_t made = make_states(s);
    if (!made) made = work(&id);
    return made ? made : tell(s, id, &told);
  });
  answer(s, status, told);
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
bool has_conflicts(Session& s, const VersionedTable& table) {
  return std::ranges::any_of(std::array{3, 4, 6}, [&](int32_t type) {
    return !numbers_in_table(s, table.registration,
                             "SELECT 1 AS found FROM (" + differing_rows(table, kOfCommand, type) +
                                 ") differing LIMIT 1")
                .empty();
  });
}

int32_t merge(Session& s, int64_t parent, int64_t changes, int64_t* merged) {
  State state;
  if (int32_t status = find_state(s, parent, &state)) return status;
  if (state.is_open()) return GXE_PARENT_STATE_OPEN;
  if (int32_t status = take_lines(s, changes, parent)) return status;
  if (int32_t status = let_edits_follow(s)) return status;
  if (int32_t status = make_state(s, parent, merged)) return status;
  const int32_t status = for_each_multiversion(s, [&](const VersionedTable& table) -> int32_t {
    if (has_conflicts(s, table)) return GXE_ROWS_UPDATED_SINCE_RECONCILE;
    const std::string columns = names_in_changes(table), from = table.changes();
    return run_in_table(s, table.registration,
                        "INSERT INTO " + from + " (kob_state, kob_gone, " + columns + ") SELECT " +
                            table.written_state(*merged) + ", kob_gone, " + columns + " FROM " +
                            from + " v WHERE " + is_latest(table, kOnlyHere));
  });
  return status ? status : close(s, *merged);
}

}  // namespace

int32_t check_none_lost(Session& s, const VersionedTable& table, int64_t state) {
  if (!has_changes(s, table)) return s.heed(GXE_SUCCESS);
  std::vector<UsedState> used;
  if (int32_t status = find_used_by_others(s, &used)) return status;
  std::unordered_set<int64_t> seen;
  for (const UsedState& by : used) {
    if (!seen.insert(by.id).second) continue;
    bool is_lost = false;
    if (int32_t status = find_lost_edit(s, table, by.id, state, &is_lost)) return status;
    if (is_lost)
      return s.error(by.status, kMisuse,
                     by.by + u", with edits of " + told_name(table.name) + u" that would be lost");
  }
  return GXE_SUCCESS;
}

int32_t save_to_base(Session& s, const VersionedTable& table, int64_t state) {
  if (int32_t status = take_lines(s, state)) return status;
  return write_to_base(s, table, is_latest(table, kHere));
}

void get_state(Session& s, int64_t id) {
  Told told;
  const int32_t status =
      tell(s, id < 0 ? ~id : id, &told);  // a negative one asks for the base information
  answer(s, status, told);
}

void list_states(Session& s, const Text& clause) {
  const Condition condition(clause);
  const OneLook look(s.database);  // others may take states away meanwhile
  std::vector<State> states;
  const std::string base =
      "SELECT 0 AS state_id, 0 AS parent_state_id, '' AS owner, 0 AS "
      "creation_time, 1 AS closing_time, 0 AS lineage_name";
  Statement row = prepare_clause(
      s.database,
      std::string("SELECT ") + kStateColumns + " FROM (" + base +
          (has_states(s) ? std::string(" UNION ALL SELECT ") + kStateColumns + " FROM kob_states"
                         : "") +
          ") states" + condition.where() + condition.tail_or_order("state_id"));
  if (!row.ok()) return s.answer(s.dbms_error());
  while (row.step()) states.push_back(read_state(row));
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
    {Command::StateArchiveTables, served<archive_states>},
};

}  // namespace kob::store
