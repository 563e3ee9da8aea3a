#include "server/store/versions/state_tree.h"

#include "server/store/session/catalogue.h"

namespace kob::store {

State read_state(const Statement& row) {
  return {row.number(0), row.number(1), row.text(2), row.number(3), row.number(4), row.number(5)};
}

int32_t find_state(Session& s, int64_t id, State* state) {
  *state = {};
  if (id == 0) return GXE_SUCCESS;
  Statement row = ask_catalogue(
      s, std::string("SELECT ") + kStateColumns + " FROM kob_states WHERE state_id = ?");
  if (!row.ok() || id < 0 || !row.bind(1, id).step()) return why_not_found(s, GXE_STATE_NOT_FOUND);
  *state = read_state(row);
  return GXE_SUCCESS;
}

int64_t only_child(Session& s, int64_t id) {
  Statement row = s.database.prepare(
      "SELECT min(state_id), count(*) FROM kob_states WHERE parent_state_id = ? AND state_id > 0");
  return row.bind(1, id).step() && row.number(1) == 1 ? row.number(0) : kNoState;
}

bool has_version(Session& s, int64_t id) {
  Statement row = s.database.prepare("SELECT 1 FROM kob_versions WHERE state_id = ?");
  return row.ok() && row.bind(1, id).step();
}

int32_t choose_states(Session& s, const Line& ids) {
  ++s.states.stamp;
  return show_lines(s, kOfCommand, std::make_shared<const Lines>(ids, Line()));
}

int32_t drop_states(Session& s, const Line& ids) {
  if (int32_t status = choose_states(s, ids)) return status;
  const int32_t status = for_each_multiversion(
      s, [&](const VersionedTable& table) { return delete_changes(s, table, table.sees(kHere)); });
  return status ? status
                : s.run(("DELETE FROM kob_states WHERE " + sees_state(kHere, "state_id")).c_str());
}

int32_t join_states(Session& s, const Line& ids, int64_t parent, const KeptEdits& kept) {
  if (int32_t status = choose_states(s, ids)) return status;
  const std::string last = std::to_string(ids.back());
  const auto join = [&](const VersionedTable& table) {
    const std::string changes = table.changes(), id = quoted(table.row_id);
    return run_in_table(s, table.registration,
                        "DELETE FROM " + changes + " AS v WHERE " + table.sees(kHere, "v") +
                            " AND EXISTS (SELECT 1 FROM " + changes + " w WHERE w." + id + " = v." +
                            id + " AND w.kob_state > v.kob_state AND " + table.sees(kHere, "w") +
                            "); UPDATE " + changes +
                            " SET kob_state = " + table.written_state(ids.back()) +
                            " WHERE kob_state <> " + last + " AND " + table.sees(kHere));
  };
  if (int32_t status = for_each_multiversion(s, join, kept)) return status;
  return s.run(("UPDATE kob_states SET parent_state_id = " + std::to_string(parent) +
                " WHERE state_id = " + last + "; DELETE FROM kob_states WHERE state_id <> " + last +
                " AND " + sees_state(kHere, "state_id"))
                   .c_str());
}

}  // namespace kob::store
