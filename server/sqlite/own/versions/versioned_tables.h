// Tables with versions: people change them for days without seeing each other's half-done work.
//
// A table of registration 7 has, beside its rows, which are those of the base state, a table kob_v7
// with one row for each row id and state that changed it:
//
//   kob_vid     its own id
//   kob_state   the state (state_lines.h)
//   kob_gone    1 when the row was deleted there; its values stay, so that NOT NULL and CHECK hold
//   ...         the columns of the table
//
// For its layer 5 there is kob_vindex_5, an R-tree over kob_vid, without rows that are gone.
//
// stream_table.h tells how streams read and change the rows as a state has them. A table has
// either versions or branches (branch_tables.h), whose entries lie in kob_b7 in much the same way.
// What is said here of versions holds for both, if nothing else is said.
#ifndef KOB_SERVER_SQLITE_OWN_VERSIONS_VERSIONED_TABLES_H_
#define KOB_SERVER_SQLITE_OWN_VERSIONS_VERSIONED_TABLES_H_

#include <memory>
#include <string>
#include <vector>

#include "own/tables/table_definition.h"
#include "server/store/versions/state_lines.h"
#include "server/store/versions/versions_of_tables.h"

namespace kob::store {

// The condition that a line of KnownStates::lines has a state, which SQL calls so.
inline std::string sees_state(ToldLine line, const std::string& state) {
  return "kob_sees(" + std::to_string(line.stream) + ", " + state + ", " +
         std::to_string(line.which) + ")";
}
// From now on these lines are those of a stream, or of the command at work (kOfCommand).
inline int32_t show_lines(Session& s, int32_t stream, std::shared_ptr<const Lines> lines) {
  s.states.lines[stream] = std::move(lines);
  return GXE_SUCCESS;
}

// So many rows go from states into their table while nobody else can write.
inline constexpr int64_t kChangesAtOnce = 100'000;

struct VersionedTable {
  int32_t registration = 0;
  std::u16string name, row_id;
  std::vector<ColumnOfTable> columns;
  bool has_branches = false;
  static constexpr bool hides_rows = false;  // whoever opens the file reads all

  std::string changes() const {
    return (has_branches ? "kob_b" : "kob_v") + std::to_string(registration);
  }
  // Of the changes, before those of the table: kob_vid, kob_state, kob_gone; and kob_post.
  size_t num_own_columns() const { return has_branches ? 4 : 3; }
  // The condition that a line of KnownStates::lines has a change, which SQL calls `row`. Most
  // changes of a branch need no look at their kob_post, which no index has.
  std::string sees(ToldLine line, const std::string& row = "") const {
    const std::string dot = row.empty() ? "" : row + ".";
    if (!has_branches) return sees_state(line, dot + "kob_state");
    const std::string change =
        std::to_string(line.stream) + ", " + dot + "kob_state, " + std::to_string(line.which);
    return "coalesce(kob_surely_sees(" + change + "), kob_sees(" + change + ", " + dot +
           "kob_post))";
  }
  // The state that a stream edits, for the changes that it makes.
  std::string edited_state(int32_t stream, int64_t /* state */) const {
    return has_branches ? "kob_edit()" : "kob_state(" + std::to_string(stream) + ")";
  }
  // One that gets changes from others.
  static std::string written_state(int64_t state) { return std::to_string(state); }
  // The condition that the version DEFAULT has a change, in SQL that any program can run.
  static std::string default_sees(const std::string& row) {
    return row +
           ".kob_state IN (WITH RECURSIVE line(id) AS (SELECT state_id FROM kob_versions WHERE "
           "version_id = 1 UNION ALL SELECT parent_state_id FROM line JOIN kob_states ON state_id "
           "= id AND parent_state_id < id) SELECT id FROM line)";
  }
  // SQLite makes the same plan for tables of any size.
  static std::string fits_plan(int32_t, bool) { return ""; }
  static std::string has_its_name() { return ""; }  // see have_tables_changed()
  static std::string all_before_writing() { return ""; }
  std::string sees_shown(ToldLine line, const std::string& row) const { return sees(line, row); }
  // What a query asks of the changes that its stream sees: has a row none, by its id, and is one of
  // them, by its kob_vid, the last of its row (changed_rows.h)? Neither follows what its own
  // statement changes, nor need it: SQLite has read all rows before it writes into a table that it
  // reads. So it needs no `look` at the changes, a condition that says the same.
  std::string is_unchanged(int32_t stream, const std::string& row,
                           const std::string& /* look */) const {
    return known("kob_changed", stream, row);
  }
  std::string is_latest(int32_t stream, const std::string& change,
                        const std::string& /* look */) const {
    return known("kob_outdated", stream, change);
  }
  // A column in a row of the changes, which have all that the table has.
  static std::string changed_value(const std::string& row, const ColumnOfTable& column) {
    return row + "." + quoted(column.name);
  }
  static bool has_in_changes(const ColumnOfTable&) { return true; }
  bool is_row_id(std::u16string_view column) const { return is_same_name(column, row_id); }

 private:
  std::string known(const char* what, int32_t stream, const std::string& id) const {
    return what + ("(" + std::to_string(stream)) + ", " + std::to_string(registration) + ", " + id +
           ") IS NULL";
  }
};

// What another program makes anew in the place of a table with versions, branches or a history is a
// plain one. Who works there in a branch would change it for all, and who asks for a past day would
// get the present rows. So the names of such tables are noted when these have gone or have others
// by now, and there streams see nothing but the table itself until it is registered.
int32_t note_replaced(Session& s, std::u16string_view table, std::u16string_view present_name);
// What is noted of registered tables: their names, and whether they had more than a history.
std::string replaced_tables_sql(const std::string& condition);
int32_t forget_replaced(Session& s, std::u16string_view table);
void refuse_replaced(Session& s, const Seen& seen, std::u16string_view table);
// After another program has dropped columns, before follow_versioned_tables().
int32_t drop_lost_columns(Session& s);
// Have others made triggers that may do something else with its rows?
bool has_foreign_triggers(Session& s, std::u16string_view table);
// The table has gone, or another one has its name. Its changes stay in the file, as plain rows.
int32_t leave_changes(Session& s, int64_t registration);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_VERSIONS_VERSIONED_TABLES_H_
