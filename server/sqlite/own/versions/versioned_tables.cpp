/*
 * Gives tables versions or branches, by keeping their edits in a second table beside each of them.
 * give_versions() checks a table and then makes its table of changes with triggers and indexes,
 * and versioned_tables() finds all of these again from the schema and the registry, in a list that
 * the session keeps until the schema changes. When somebody else has altered a table,
 * follow_versioned_tables() and drop_lost_columns() bring its changes into line by the position of
 * the columns. drop_changes() and leave_changes() take things away again. After a table comes or
 * goes, list_changes() must make the views for clients anew, since they name each table of
 * changes.
 */
#include "own/versions/versioned_tables.h"

#include <algorithm>
#include <utility>

#include "base/protocol/layer_record.h"
#include "base/system/decimal.h"
#include "own/database/stored_sql.h"
#include "own/layers/bulk_index.h"
#include "own/session/catalogue.h"
#include "own/session/changed_names.h"
#include "own/tables/column_marks.h"
#include "own/tables/row_id_column.h"
#include "own/tables/schema_changes.h"
#include "own/versions/branch_tables.h"
#include "server/store/database/sql_tokens.h"
#include "server/store/rasters/raster_columns.h"
#include "server/store/session/names.h"
#include "server/store/tables/drop_column.h"
#include "server/store/tables/indexes.h"
#include "server/store/tables/registered_ids.h"
#include "server/store/tables/relations.h"
#include "server/store/versions/archives.h"
#include "server/store/versions/base_rows.h"
#include "server/store/versions/branches.h"
#include "server/store/versions/held_states.h"

namespace kob::store {
namespace {

bool finds(Session& s, std::string_view sql, std::u16string_view table) {
  // A statement that is not ok() counts as "not found", just like one without a row.
  Statement row = s.database.prepare(sql);
  return row.ok() && row.bind(1, table).step();
}

// Edits at a state would pass these by. A full-text index serves the default branch.
int32_t check_suitable(Session& s, std::u16string_view table, bool has_branches) {
  if (finds(s, "SELECT 1 FROM sqlite_schema WHERE type = 'view' AND name = ? COLLATE NOCASE",
            table))
    return GXE_NOT_ON_A_VIEW;
  if (!row_id_column(s, table).is_maintained()) return refuse_without_ids(s);
  if (const std::u16string unique = unique_indexes(s, table); !unique.empty())
    return refuse_unique(s, unique);
  // Only the first reason that applies is told. It waits until the archive or history has been
  // checked, whose status goes first.
  const char16_t* reason = nullptr;
  if (has_foreign_triggers(s, table))
    reason = u" has triggers";
  else if (finds(s, "SELECT 1 FROM pragma_foreign_key_list(?)", table) ||
           finds(s,
                 "SELECT 1 FROM sqlite_schema t, pragma_foreign_key_list(t.name) f WHERE t.type = "
                 "'table' AND f.\"table\" = ? COLLATE NOCASE",
                 table))
    reason = u" has foreign keys, or others refer to it";
  else if (!has_branches && finds(s, "SELECT 1 FROM kob_fulltext WHERE table_name = ?", table))
    reason = u" has a full-text index";
  else if (!raster_columns_of(s, table).empty())
    reason = u" has images";
  if (int32_t status = has_branches ? check_no_archive(s, table) : check_no_history(s, table))
    return status;
  if (!reason) return GXE_SUCCESS;
  return s.error(GXE_TABLE_NOT_VERSIONABLE, 0, u"the table " + std::u16string(table) + reason);
}

// A column, or a constraint behind them.
std::string declaration_in_changes(const VersionedTable& table, const TableDefinition& definition,
                                   size_t part) {
  // The parts of a definition begin with the columns, in the order of table.columns. An index
  // behind them is a constraint, which has no column name to pass on.
  const std::string& sql = definition.parts[part];
  if (!table.has_branches) return sql;
  return without_gone_rows(
      sql, part < table.columns.size() ? quoted(table.columns[part].name) : std::string());
}

// The two words must be neighbours: "PRIMARY KEY (a)" has them, a PRIMARY with another word behind
// it has not.
bool has_words(std::string_view sql, std::string_view first, std::string_view second) {
  for (Tokens token(sql); token; token.next()) {
    if (!token.is(first)) continue;
    token.next();
    if (token && token.is(second)) return true;
  }
  return false;
}

// The columns as the table declares them, with its CHECK constraints.
int32_t changes_sql(Session& s, const VersionedTable& table, std::string* sql) {
  // The row id loses its own declaration and becomes a plain INTEGER, and a PRIMARY KEY constraint
  // is left out, because kob_vid is the primary key here and SQLite allows only one. A row may
  // have entries at many states, but only one at each, which the UNIQUE at the end ensures. So a
  // table with the columns id and name gets kob_vid, kob_state, kob_gone, id, name and UNIQUE (id,
  // kob_state).
  TableDefinition definition;
  if (int32_t status = find_definition(s, table.name, &definition)) return status;
  *sql = "CREATE TABLE " + table.changes() +
         " (kob_vid INTEGER PRIMARY KEY, kob_state INTEGER NOT NULL, kob_gone INTEGER NOT NULL";
  if (table.has_branches) *sql += ", kob_post INTEGER";
  for (size_t i = 0; i < definition.parts.size(); ++i) {
    const bool is_column = i < table.columns.size();
    if (is_column && table.is_row_id(table.columns[i].name))
      *sql += ", " + quoted(table.row_id) + " INTEGER NOT NULL";
    else if (is_column || !has_words(definition.parts[i], "PRIMARY", "KEY"))
      *sql += ", " + declaration_in_changes(table, definition, i);
  }
  *sql += ", UNIQUE (" + quoted(table.row_id) + ", kob_state))";
  return GXE_SUCCESS;
}

// An error that a trigger raises for a status, see status_of() in session.cpp.
std::string raising(const char* what) {
  // The text goes between single quotes as it is, so it must not contain one. ABORT takes back the
  // statement that fired the trigger, but leaves the transaction open.
  return std::string(" BEGIN SELECT RAISE(ABORT, '") + what + "'); END;";
}

// Else the counter would give an id again that a caller has chosen.
std::string counter_sql(const VersionedTable& table) {
  // sqlite_sequence has the highest id given so far for each table with AUTOINCREMENT. With seq at
  // 10, an entry for row 15 raises it to 15, and one for row 7 changes nothing. Entries with a
  // negative kob_state never move it. The name of the table is looked up when the trigger fires,
  // so that it is not fixed in the trigger.
  const std::string id = std::to_string(table.registration), row_id = "NEW." + quoted(table.row_id),
                    counter = "name = (SELECT table_name FROM kob_registry WHERE reg_id = " + id +
                              ") AND seq < " + row_id;
  return "CREATE TRIGGER kob_vcount_" + id + " AFTER INSERT ON " + table.changes() +
         " WHEN NEW.kob_state > 0 AND EXISTS (SELECT 1 FROM sqlite_sequence WHERE " + counter +
         ") BEGIN UPDATE sqlite_sequence SET seq = " + row_id + " WHERE " + counter + "; END;";
}

std::string triggers_sql(const VersionedTable& table) {
  if (table.has_branches) return counter_sql(table) + history_triggers_sql(table);
  const std::string id = std::to_string(table.registration);
  // A state takes entries only while its closing_time is 0. One that does not exist is refused in
  // the same way.
  std::string sql = "CREATE TRIGGER kob_vopen_" + id + " BEFORE INSERT ON " + table.changes() +
                    " WHEN NOT EXISTS (SELECT 1 FROM kob_states WHERE state_id = NEW.kob_state AND "
                    "closing_time = 0)" +
                    raising("kob: the state is closed") + counter_sql(table);
  // These guard the table itself, not its changes. Its rows can be changed directly as long as
  // kob_states is empty, or while it has the row -1, which BaseIsOpen puts there for its lifetime.
  for (const char* event : {"INSERT", "UPDATE", "DELETE"})
    sql += std::string("CREATE TRIGGER kob_vbase_") + event + "_" + id + " BEFORE " + event +
           " ON " + quoted(table.name) +
           " WHEN EXISTS (SELECT 1 FROM kob_states) AND NOT EXISTS (SELECT 1 FROM kob_states WHERE "
           "state_id = -1)" +
           raising(
               "kob: a state must be set: the table has versions, so its rows are changed by "
               "GX_stream_set_state64, or by anybody after GX_registration_make_single_version");
  return sql;
}

// Without branches, only the triggers on the table itself are named: those on the table of changes
// go when that is dropped.
std::string drop_triggers_sql(const VersionedTable& table) {
  if (table.has_branches) return drop_history_triggers_sql(table.registration);
  std::string sql;
  for (const char* event : {"INSERT", "UPDATE", "DELETE"})
    sql += std::string("DROP TRIGGER IF EXISTS kob_vbase_") + event + "_" +
           std::to_string(table.registration) + ";";
  return sql;
}

// A view that tells when which branch was edited last in which table, for clients, too. SQLite
// takes the types of its columns from the last part, which has no rows.
std::string edited_tables_sql(Session& s) {
  // Each table with branches gives two parts. Positive values of kob_state are ids in
  // kob_branch_edits, whose latest moment is taken for each branch. Negative ones carry the moment
  // of an edit of branch 0 in themselves, so the smallest is the latest: -4294967296 gives 2.0. An
  // aggregate without entries still gives one row, with NULL, which the condition on `last`
  // removes.
  std::string sql;
  for (const VersionedPtr& table : versioned_tables(s)) {
    if (!table->has_branches) continue;
    const std::string id = std::to_string(table->registration), entries = table->changes();
    sql += "SELECT branch_id, " + id + " AS registration_id, max(moment) AS edit_moment FROM " +
           "kob_branch_edits WHERE edit_id IN (SELECT kob_state FROM " + entries +
           " WHERE kob_state > 0) GROUP BY branch_id UNION ALL SELECT 0, " + id +
           ", last FROM (SELECT min(kob_state) / -2147483648.0 AS last FROM " + entries +
           " WHERE kob_state < 0) WHERE last IS NOT NULL UNION ALL ";
  }
  return sql +
         "SELECT branch_id, reg_id AS registration_id, branch_moment AS edit_moment FROM "
         "kob_branches, kob_branch_tables WHERE 0";
}

// Views that tell which state has changed which table. Clients ask for states by it.
int32_t list_changes(Session& s) {
  if (store::has_branches(s)) {
    const int32_t status = s.run(("DROP VIEW IF EXISTS kob_branch_tables_modified; CREATE VIEW "
                                  "kob_branch_tables_modified AS " +
                                  edited_tables_sql(s))
                                     .c_str());
    if (status) return status;
  }
  // Both tests of sql.empty() are made before anything is appended, so they agree: only the first
  // part names the columns. Tables 3 and 5 give "AS SELECT DISTINCT kob_state AS state_id, 3 AS
  // registration_id FROM ..." and then "UNION ALL SELECT DISTINCT kob_state, 5 FROM ...".
  std::string sql;
  for (const VersionedPtr& table : versioned_tables(s))
    if (!table->has_branches)
      sql += (sql.empty() ? " AS SELECT DISTINCT kob_state AS state_id, "
                          : " UNION ALL SELECT DISTINCT kob_state, ") +
             std::to_string(table->registration) + (sql.empty() ? " AS registration_id" : "") +
             " FROM " + table->changes();
  // Without such a table, the view is dropped and none is made, as a view needs at least one
  // SELECT.
  return s.run(("DROP VIEW IF EXISTS kob_mvtables_modified;" +
                (sql.empty() ? sql : "CREATE VIEW kob_mvtables_modified" + sql))
                   .c_str());
}

// Expects the columns in the order in which versioned_tables() selects them.
VersionedPtr read_table(Session& s, const Statement& row) {
  auto table = std::make_shared<VersionedTable>();
  table->registration = static_cast<int32_t>(row.number(0));
  table->name = row.text(1);
  table->row_id = row.text(2);
  table->columns = columns_of(s, table->name);
  table->has_branches = row.number(3) != 0;
  return table;
}

}  // namespace

// They are the table's INTEGER PRIMARY KEY, which nobody can drop.
bool has_key_of_ids(Session&, std::u16string_view, std::u16string_view) {
  return true;
}

bool has_states(Session& s) {
  return exists(s, u"kob_states");
}

// All users may change all tables.
bool is_changed(Session& s, const VersionedTable& table, const std::string& where) {
  return s.database.prepare("SELECT 1 FROM " + table.changes() + " WHERE " + where + " LIMIT 1")
      .step();
}
int32_t run_in_table(Session& s, int32_t, const std::string& sql,
                     const std::vector<double>& moments, int64_t* count) {
  return run_as_user(s, sql, moments, count);
}
std::vector<int64_t> numbers_in_table(Session& s, int32_t, const std::string& query) {
  return numbers_as_user(s, query);
}
// Only the spatial indexes hear of it. To take many entries out of them one by one lasts several
// times as long as all else.
int32_t delete_changes(Session& s, const VersionedTable& table, const std::string& condition) {
  // From this many entries on, the indexes are written in one go: 999 entries still leave them one
  // by one through the triggers, 1000 do not.
  constexpr size_t kWorthIt = 1000;
  const std::string from = " FROM " + table.changes() + " WHERE " + condition,
                    deletion = "DELETE" + from;
  // The ids must be gathered before the deletion, since afterwards nothing tells which entries the
  // indexes have to lose.
  std::vector<IndexEntry> gone;
  Statement row = s.database.prepare("SELECT kob_vid" + from);
  while (row.step()) gone.push_back(index_entry(row.number(0), {1, 1, 0, 0}));
  if (!row.is_done()) return s.dbms_error();
  row.reset();
  std::vector<IndexLoad> loads;
  if (gone.size() >= kWorthIt)
    for (const LayerPtr& layer : layers_of(s, table.name))
      if (auto load = new_load(s, -layer->id())) loads.push_back(std::move(*load));
  // With few entries, or without a spatial index to load, the triggers do the work during a plain
  // DELETE.
  if (loads.empty()) return s.run(deletion.c_str());
  loads[0].is_alone = true;
  bool are_silent = false;
  int32_t status = GXE_SUCCESS;
  {
    // The triggers are silent only inside this block. Whether that succeeded is copied out,
    // because the object is gone when the loads are written.
    const SilentTriggers silent(s, loads[0]);
    are_silent = silent.are_silent();
    status = s.run(deletion.c_str());
  }
  for (IndexLoad& load : loads) {
    // If the triggers could not be silenced, they have already taken the entries out one by one,
    // and nothing is left to write.
    if (status || !are_silent) break;
    load.entries = gone;
    status = write_load(s, load);
  }
  return status;
}

// To look there takes a hundredth of the time in which the statements for a table are prepared.
std::vector<VersionedPtr> changed_tables(Session& s) {
  const std::shared_ptr<const Lines> lines = s.states.lines[kOfCommand];
  // As when DEFAULT goes on: each table would be read to its end.
  if (!lines || (*lines)[kOnlyHere.which].empty()) return {};
  // A copy, since the erasing below must not touch the list that the session keeps.
  std::vector<VersionedPtr> tables = versioned_tables(s);
  std::erase_if(tables, [&](const VersionedPtr& table) {
    return table->has_branches || !is_changed(s, *table, table->sees(kOnlyHere));
  });
  return tables;
}
bool can_leave_out(Session&, const VersionedTable&) {
  return false;
}
int32_t let_edits_follow(Session&) {
  return GXE_SUCCESS;  // they have before each command
}
int32_t find_kept_edits(Session&, const Line&, KeptEdits*) {
  return GXE_SUCCESS;
}
bool has_edits_of_others(Session&, const VersionedTable&) {
  return false;
}

// Whoever changes the tree or the catalogue is the only one who writes.
int32_t keep_editors_off(Session&, const std::vector<int64_t>&, std::unordered_set<int64_t>*) {
  return GXE_SUCCESS;
}
int32_t stop_edits(Session&, const VersionedTable&) {
  return GXE_SUCCESS;
}

// Can be run again for each further table: what is there stays, and DEFAULT is entered only while
// kob_versions is empty. It starts at state 0, for which no row is made in kob_states. Because of
// AUTOINCREMENT the id of a deleted state is not given a second time.
int32_t make_states(Session& s) {
  return s.run(
      "CREATE TABLE IF NOT EXISTS kob_states (state_id INTEGER PRIMARY KEY AUTOINCREMENT, "
      "parent_state_id INTEGER NOT NULL, owner TEXT NOT NULL, creation_time INTEGER NOT NULL, "
      "closing_time INTEGER NOT NULL, lineage_name INTEGER NOT NULL);"
      "CREATE INDEX IF NOT EXISTS kob_states_parent ON kob_states (parent_state_id);"
      "CREATE TABLE IF NOT EXISTS kob_versions (version_id INTEGER PRIMARY KEY AUTOINCREMENT, "
      "name TEXT NOT NULL COLLATE NOCASE, owner TEXT NOT NULL COLLATE NOCASE, "
      "flags INTEGER NOT NULL, state_id INTEGER NOT NULL, description TEXT NOT NULL, "
      "parent_version_id INTEGER NOT NULL, creation_time INTEGER NOT NULL, UNIQUE (owner, name));"
      "INSERT INTO kob_versions SELECT 1, 'DEFAULT', 'kob', 1, 0, '', 0, unixepoch() WHERE NOT "
      "EXISTS (SELECT 1 FROM kob_versions)");
}

// The reference is to the list of the session, which is cleared and filled anew in a later call
// once the schema has changed. Whoever alters tables while going through it must take a copy
// first, as follow_versioned_tables() does.
const std::vector<VersionedPtr>& versioned_tables(Session& s) {
  const int64_t version = s.database.version_of_tables();
  // A negative version never counts as a match, so after a failed reading, or a reset to -1, the
  // list is read again.
  if (version == s.versioned_schema && version >= 0) return s.versioned;
  s.versioned.clear();
  // The number behind the first five characters leads to the registration: "kob_v12" gives 12. The
  // pattern also lets names such as kob_versions through, whose rest is cast to 0. The exact
  // comparison with both possible names then sorts these out, and "kob_v12x" too. The last column
  // tells whether the table has branches.
  Statement row = ask_catalogue(
      s,
      "SELECT reg_id, table_name, rowid_column, name = 'kob_b' || reg_id FROM sqlite_schema CROSS "
      "JOIN kob_registry ON reg_id = CAST(substr(name, 6) AS INTEGER) WHERE type = 'table' AND "
      "name GLOB 'kob_[bv]*' AND name IN ('kob_v' || reg_id, 'kob_b' || reg_id) ORDER BY reg_id");
  while (row.ok() && row.step()) s.versioned.push_back(read_table(s, row));
  // Only a list that was read to its end is kept. After a failure the next call tries again.
  s.versioned_schema = row.code() == SQLITE_DONE ? version : -1;
  return s.versioned;
}

// The table must be in the registry already, or versioned_tables() would not find it when
// list_changes() runs at the end. Each failure returns at once, and nothing here takes back what
// earlier steps have made.
int32_t give_versions(Session& s, int32_t registration, std::u16string_view name,
                      bool has_branches) {
  if (int32_t status = check_suitable(s, name, has_branches)) return status;
  for (const LayerPtr& layer : layers_of(s, name))
    if (layer->info.eflags & layer_flag::kLoadMode) return GXE_LOAD_ONLY_CONFLICT;
  const VersionedTable table{registration, std::u16string(name), row_id_column(s, name).name,
                             columns_of(s, name), has_branches};
  std::string sql;
  // The definition is read before anything is made, so a table whose SQL can't be taken apart
  // leaves no trace.
  if (int32_t status = changes_sql(s, table, &sql)) return status;
  if (int32_t status = has_branches ? make_branches(s) : make_states(s)) return status;
  if (int32_t status = has_branches ? enter_table_with_branches(s, registration) : 0) return status;
  if (int32_t status = run_stored(s, {sql})) return status;
  // The UNIQUE key of the changes begins with the row id, so it is no help in finding entries by
  // kob_state alone, as the view of edited tables does.
  if (has_branches)
    if (int32_t status = s.run(("CREATE INDEX kob_entries_" + std::to_string(registration) +
                                " ON " + table.changes() + " (kob_state)")
                                   .c_str()))
      return status;
  if (int32_t status = s.run(triggers_sql(table).c_str())) return status;
  for (const LayerPtr& layer : layers_of(s, name))
    if (int32_t status = index_changes(s, table, *layer)) return status;
  int32_t status = copy_indexes(s, table);
  if (!status) status = s.run(renewed_mark_sql(s, table).c_str());
  return status ? status : list_changes(s);
}

// With branches, only edits that have not been posted count. Entries of the default branch, with a
// negative kob_state, and posted ones are no obstacle to giving up the branches.
bool has_changes(Session& s, const VersionedTable& table) {
  const char* open = table.has_branches ? " WHERE kob_state > 0 AND kob_post IS NULL" : "";
  return s.database.prepare("SELECT 1 FROM " + table.changes() + open + " LIMIT 1").step();
}

// Asks nothing about edits: they are lost with the table. Its own indexes and triggers go with it,
// but what lies elsewhere has to be named: the triggers on the table itself, the spatial indexes,
// the view and the entry in kob_branch_tables.
int32_t drop_changes(Session& s, const VersionedTable& table) {
  std::string sql = drop_triggers_sql(table);
  for (const LayerPtr& layer : layers_of(s, table.name))
    sql += "DROP TABLE IF EXISTS kob_vindex_" + std::to_string(layer->id()) + ";";
  const std::u16string view = multiversion_view(s, table);
  if (!view.empty()) sql += "DROP VIEW " + quoted(view) + ";";
  if (table.has_branches)
    sql +=
        "DELETE FROM kob_branch_tables WHERE reg_id = " + std::to_string(table.registration) + ";";
  const int32_t status = s.run((sql + "DROP TABLE " + table.changes()).c_str());
  return status ? status : list_changes(s);
}

// Edits that would be lost make this refuse, where drop_changes() would simply go on.
int32_t take_versions(Session& s, const VersionedTable& table) {
  return has_changes(s, table) ? GXE_DELTA_TABLES_NOT_EMPTY : drop_changes(s, table);
}

// All that follows the name of the table is taken over as written, so columns, collations and a
// WHERE stay. From "CREATE INDEX by_name ON roads (name)", table 3 gets an index kob_v3_by_name on
// kob_v3 (name). The beginning is written anew, so the copy is not UNIQUE: a row may have several
// entries.
static int32_t copy_index(Session& s, const VersionedTable& table, std::u16string_view index) {
  Statement row = s.database.prepare("SELECT sql FROM sqlite_schema WHERE name = ?");
  if (!row.bind(1, index).step()) return GXE_INDEX_NOT_FOUND;
  const std::string sql = to_utf8(row.text(0));
  row.reset();
  Tokens token(sql);
  while (token && !token.is("ON")) token.next();
  token.next();  // the table
  token.next();
  if (!token) return GXE_INDEX_NOT_FOUND;
  return run_stored(s, {"CREATE INDEX " + quoted(index_of_changes(table, index)) + " ON " +
                        table.changes() + sql.substr(token.begin())});
}

// Indexes of the user, which would help only the rows that nobody has changed.
int32_t copy_indexes(Session& s, const VersionedTable& table) {
  std::vector<std::u16string> names;
  // Indexes that SQLite makes for a constraint have no SQL of their own to copy, hence the
  // condition on it.
  Statement row = s.database.prepare(
      "SELECT name FROM sqlite_schema WHERE type = 'index' AND tbl_name = ? COLLATE NOCASE AND sql "
      "IS NOT NULL AND name NOT GLOB 'kob_*'");
  row.bind(1, table.name);
  while (row.step()) names.push_back(row.text(0));
  // The names were gathered first, because each copy changes the schema they are read from. Copies
  // that exist are passed over, so this can be repeated.
  for (const std::u16string& name : names)
    if (!exists(s, index_of_changes(table, name)))
      if (int32_t status = copy_index(s, table, name)) return status;
  return GXE_SUCCESS;
}

// The names of indexes are unique in a whole SQLite schema, so a copy can't have that of its
// model.
std::u16string index_of_changes(const VersionedTable& table, std::u16string_view index) {
  return from_utf8(table.changes()) + u'_' + std::u16string(index);
}

// The changes get the columns that their table has now. `names` are those of the columns that they
// have.
static int32_t follow_columns(Session& s, const VersionedTable& table, const Names& names) {
  TableDefinition definition;
  if (int32_t status = find_definition(s, table.name, &definition)) return status;
  // The columns are matched by position: names[i] is what old[i] is called now. So `names` must
  // have at least as many entries as the changes have columns.
  const Names old = names_in_changes(s, table);
  std::vector<std::string> sql, last;
  const std::string alter = "ALTER TABLE " + table.changes();
  for (size_t i = 0; i < old.size(); ++i) {
    if (old[i] == names[i]) continue;
    // Another column may have had the name until now.
    const std::string between = "kob_renamed_" + std::to_string(i);
    // If a and b have changed places, a becomes kob_renamed_0 and b kob_renamed_1, and only then
    // do these become b and a.
    sql.push_back(alter + " RENAME COLUMN " + quoted(old[i]) + " TO " + between);
    last.push_back(alter + " RENAME COLUMN " + between + " TO " + quoted(names[i]));
  }
  // Columns behind those that the changes know are new. They are added after the first round of
  // renaming, since one of them may have the former name of another.
  for (size_t i = old.size(); i < table.columns.size(); ++i)
    last.push_back(alter + " ADD COLUMN " + declaration_in_changes(table, definition, i));
  sql.insert(sql.end(), last.begin(), last.end());
  int32_t status = GXE_SUCCESS;
  for (const std::string& change : sql)
    if (!status) status = past_refusals(s, [&] { return run_stored(s, {change}); });
  // The mark is renewed only when all the changes have succeeded, so it does not tell of names
  // that are not there yet.
  if (!status) status = s.run(renewed_mark_sql(s, table).c_str());
  // A history of rows without their new columns would be none.
  if (status || !table.has_branches || table.columns.size() == old.size()) return status;
  // New names SQLite has entered in the triggers itself, but a column that was added is not in
  // them until they are made anew.
  return s.run((drop_triggers_sql(table) + history_triggers_sql(table)).c_str());
}

// A command has one look at the file, which may begin after it has followed what others did. Who
// may not write can't follow them, and whoever writes has.
bool have_tables_changed(Session& s) {
  return !s.database.is_writing() && !s.database.is_read_only() && have_others_changed_tables(s);
}

bool do_names_fit(Session& s) {
  // Changes that can't be read count as names that don't fit.
  Changes changes;
  if (!find_changes(s, &changes)) return false;
  changes.leave_what_can_wait();
  return changes.empty();
}

int32_t follow_versioned_tables(Session& s) {
  // A copy, because altering a table changes the schema, and the session's list would then be
  // cleared during the loop.
  const std::vector<VersionedPtr> tables = versioned_tables(s);
  for (const VersionedPtr& table : tables) {
    // No names at all, or an empty one for a column that has gone, ends this with a refusal, so
    // that edits are not thrown away silently. drop_lost_columns() is what accepts the loss.
    const std::optional<Names> names = present_names(s, *table);
    if (!names || std::ranges::any_of(*names, &std::u16string::empty))
      return GXE_NOT_ON_MULTIVERSION;
    if (int32_t status = follow_columns(s, *table, *names)) return status;
  }
  return GXE_SUCCESS;
}

// Unlike follow_versioned_tables(), this gives up what can't be matched any more: the edits in a
// lost column, or the whole registration when the table can't be found.
int32_t drop_lost_columns(Session& s) {
  const std::vector<VersionedPtr> tables = versioned_tables(s);
  for (const VersionedPtr& table : tables) {
    const std::optional<Names> names = present_names(s, *table);
    if (!names) {
      if (int32_t status = leave_changes(s, table->registration)) return status;
      continue;
    }
    const Names old = names_in_changes(s, *table);
    bool has_lost = false;
    for (size_t i = 0; i < old.size(); ++i) {
      if (!(*names)[i].empty()) continue;
      has_lost = true;
      // Columns are dropped by name, so the positions in `old` stay right although the table gets
      // narrower.
      if (int32_t status = drop_bare_column(s, from_utf8(table->changes()), old[i])) return status;
    }
    if (!has_lost) continue;
    // The mark knew them still: the others get their names now.
    Names left;
    // The order is kept, so each name left stands again at the position of its column in the
    // narrower table, as follow_columns() needs it.
    for (const std::u16string& name : *names)
      if (!name.empty()) left.push_back(name);
    if (int32_t status = follow_columns(s, *table, left)) return status;
  }
  // Makes the next call of versioned_tables() read the columns anew.
  s.versioned_schema = -1;
  return GXE_SUCCESS;
}

std::string replaced_tables_sql(const std::string& condition) {
  // has_edits is 1 as soon as one of the tables found is not a history. Registration 4 with kob_b4
  // and kob_history_4 gives 1, with kob_history_4 alone 0.
  return "SELECT table_name, max(name NOT GLOB 'kob_history_*') AS has_edits FROM "
         "main.kob_registry JOIN main.sqlite_schema ON name IN ('kob_v' || reg_id, 'kob_b' || "
         "reg_id, 'kob_history_' || reg_id) WHERE " +
         condition + " GROUP BY reg_id";
}

int32_t note_replaced(Session& s, std::u16string_view table, std::u16string_view present_name) {
  Statement row = ask_catalogue(s, replaced_tables_sql("table_name = ?"));
  // A table with neither edits nor a history leaves nothing to remember, so finding no row is a
  // success.
  if (!row.ok() || !row.bind(1, table).step()) return why_not_found(s, GXE_SUCCESS);
  const int64_t has_edits = row.number(1);
  row.reset();
  // The table asked here is made only further below, when it is first needed. Until then the
  // statement is not ok(), which means that nothing comes back.
  Statement given_up = ask_catalogue(s, "SELECT 1 FROM kob_replaced_tables WHERE table_name = ?");
  const bool comes_back = given_up.ok() && given_up.bind(1, present_name).step();
  given_up.reset();
  if (comes_back) return forget_replaced(s, present_name);  // and leaves no name behind
  const int32_t status = s.run(
      "CREATE TABLE IF NOT EXISTS kob_replaced_tables (table_name TEXT PRIMARY KEY COLLATE NOCASE, "
      "has_edits INTEGER NOT NULL)");
  // The name is the key, whatever its case, so a table that is replaced a second time keeps only
  // the latest entry.
  return status ? status
                : change_catalogue(s, "INSERT OR REPLACE INTO kob_replaced_tables VALUES (?, ?)",
                                   table, has_edits);
}

int32_t forget_replaced(Session& s, std::u16string_view table) {
  return change_catalogue(s, "DELETE FROM kob_replaced_tables WHERE table_name = ?", table);
}

void refuse_replaced(Session& s, const Seen& seen, std::u16string_view table) {
  // The answer for each table goes through replaced_tables, so that not each use has to run the
  // query. No value means that the table was never replaced, or that its name has been registered
  // again since.
  const std::optional<bool> had_edits =
      s.replaced_tables.get(s, table, [&]() -> std::optional<bool> {
        Statement row = ask_catalogue(
            s,
            "SELECT has_edits FROM kob_replaced_tables WHERE table_name = ? AND NOT EXISTS (SELECT "
            "1 FROM kob_registry r WHERE r.table_name = kob_replaced_tables.table_name)");
        if (!row.ok() || !row.bind(1, table).step()) return {};
        return row.number(0) != 0;
      });
  // If only a history was lost, the table as it is now can still be read, and just a stream that
  // looks at a past moment is refused.
  if (!had_edits || !(*had_edits || seen.moment)) return;
  const std::optional<Relation> present = find_relation(s, table);
  // A view shows what lies behind it as the stream sees that.
  if (!present || present->is_view) return;
  // There is no status to return: the error is noted with the database, for the statement at work
  // to fail by.
  s.database.note(
      {kWrongSql, told_name(table) +
                      u" was made anew by SQL, without the versions, branches or history "
                      u"that were there: register it as it shall be, by "
                      u"GX_registration_create"});
}

// For a registration whose table can't be found any more. The table of changes itself is kept, but
// without its entry in the registry versioned_tables() no longer lists it.
int32_t leave_changes(Session& s, int64_t registration) {
  const bool has_branches = exists(s, u"kob_b" + decimal(registration));
  // Only the registration and the kind are filled in, so just what needs no name or columns may be
  // asked of this object.
  const VersionedTable table{static_cast<int32_t>(registration), {}, {}, {}, has_branches};
  std::string sql = drop_triggers_sql(table);
  // Without the name of the table its layers can't be looked up, so their ids are read from the
  // triggers: behind the twelve characters of "kob_vinsert_", the name kob_vinsert_7 has the 7.
  Statement index = s.database.prepare(
      "SELECT substr(name, 13) FROM sqlite_schema WHERE type = 'trigger' AND tbl_name = ? AND name "
      "GLOB 'kob_vinsert_*'");
  index.bind(1, from_utf8(table.changes()));
  while (index.step()) {
    const std::string id = to_utf8(index.text(0));
    for (const char* event : {"insert_", "update_", "delete_"})
      sql += std::string("DROP TRIGGER IF EXISTS kob_v") + event + id + ";";
    sql += "DROP TABLE IF EXISTS kob_vindex_" + id + ";";
  }
  index.reset();
  if (const std::u16string view = multiversion_view(s, table); !view.empty())
    sql += "DROP VIEW " + quoted(view) + ";";
  // Must come before the entry in the registry is deleted, since both the name and the look-up in
  // note_replaced() depend on it.
  int32_t status = note_replaced(s, registered_table(s, table.registration), u"");
  if (!status) status = s.run(sql.c_str());
  if (!status)
    status = change_catalogue(s, "DELETE FROM kob_registry WHERE reg_id = ?", registration);
  s.versioned_schema = -1;
  return status ? status : list_changes(s);
}

// Only the name tells whose a trigger is: one that begins with kob_ counts as the store's own.
bool has_foreign_triggers(Session& s, std::u16string_view table) {
  return finds(s,
               "SELECT 1 FROM sqlite_schema WHERE type = 'trigger' AND tbl_name = ? COLLATE NOCASE "
               "AND name NOT GLOB 'kob_*'",
               table);
}

// Tables neither hide rows nor share them with others.
int32_t check_takes_edits(Session&, const VersionedTable&) {
  return GXE_SUCCESS;
}
void check_hides_none(Session&, const VersionedTable&) {}
// SQLite makes the same plan for tables of any size.
void forget_plan(Statement&) {}
// A store has one owner, whose own fault it is wherever it shows.
int32_t test_put_off(Session&, int32_t) {
  return GXE_SUCCESS;
}

// Opens the rows of the table itself for as long as the object lives. With branches that is a flag
// of the session, whose former value is kept for the destructor, so an outer opening survives an
// inner one.
BaseIsOpen::BaseIsOpen(Session& s, const VersionedTable& table)
    : session_(s),
      has_branches_(table.has_branches),
      was_open_(
          std::exchange(s.branch.default_is_open, s.branch.default_is_open || has_branches_)) {
  // The triggers kob_vbase_... let changes through while this row is there. It has to go before
  // the transaction is committed, or they would let others through as well.
  if (!has_branches_) s.run("INSERT INTO kob_states VALUES (-1, 0, '', 0, 0, 0)");
}
BaseIsOpen::~BaseIsOpen() {
  session_.branch.default_is_open = was_open_;
  if (has_branches_) return;
  session_.database.run("DELETE FROM kob_states WHERE state_id = -1");
}

}  // namespace kob::store
