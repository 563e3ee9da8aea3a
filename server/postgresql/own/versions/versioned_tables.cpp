#include "own/versions/versioned_tables.h"

#include <algorithm>
#include <optional>
#include <unordered_set>
#include <utility>

#include "own/database/table_path.h"
#include "own/guards/guards.h"
#include "own/rasters/raster_tables.h"
#include "own/session/catalogue.h"
#include "own/session/foreign_changes.h"
#include "own/session/patience.h"
#include "own/tables/privileges.h"
#include "own/versions/branch_tables.h"
#include "own/versions/columns_behind.h"
#include "own/versions/edited_columns.h"
#include "server/store/session/names.h"
#include "server/store/versions/base_rows.h"
#include "server/store/versions/branches.h"
#include "server/store/versions/held_states.h"

namespace kob::store {

// --- Lines --------------------------------------------------------------------------------------

std::string as_array(const Line& ids) {
  std::string array;
  for (const int64_t id : ids) add_to(array, std::to_string(id), ",");
  return "{" + array + "}";
}

// The first of all states that follow each other, and the one behind the last of them.
static Line ends_of_runs(const Line& line) {
  Line ends;
  for (const int64_t state : line) {
    if (ends.empty() || ends.back() != state) ends.insert(ends.end(), {state, state});
    ++ends.back();
  }
  return ends;
}

int32_t show_lines(Session& s, int32_t stream, const std::shared_ptr<const Lines>& lines) {
  Line ends;
  for (const int which : {0, 1})
    if (const Line& line = (*lines)[which]; !line.empty()) ends.push_back(line.back());
  if (ends.size() == 2 && ends[0] == ends[1]) ends.pop_back();
  Statement set = s.database.prepare(
      "SELECT set_config('kob.states_' || ?1, ?2, false), set_config('kob.line_' || ?1 || '_0', "
      "?3, false), set_config('kob.line_' || ?1 || '_1', ?4, false), set_config('kob.line_' || ?1 "
      "|| '_2', ?5, false), set_config('kob.line_' || ?1 || '_3', ?6, false), "
      "set_config('kob.branches_' || ?1, ?7, false)");
  set.bind(1, std::string_view(std::to_string(stream))).bind(2, std::string_view(as_array(ends)));
  for (int which = 0; which < 4; ++which)
    set.bind(3 + which, std::string_view(as_array(ends_of_runs((*lines)[which]))));
  set.bind(7, std::string_view(branches_as_array(*lines)));
  return set.run() ? GXE_SUCCESS : s.dbms_error();
}

// --- Which tables -------------------------------------------------------------------------------

// While there are states the table has what the row had when it was edited.
std::string VersionedTable::changed_value(const std::string& row,
                                          const ColumnOfTable& column) const {
  const std::string value = quoted(column.name), id = quoted(row_id);
  const auto former = former_names.find(column.name);
  if (former != former_names.end()) return row + "." + quoted(former->second) + " AS " + value;
  const auto added = new_columns.find(column.name);
  if (added == new_columns.end()) return row + "." + value;
  if (column.is_computed) return added->second + " AS " + value;
  return "(SELECT CASE WHEN b." + id + " IS NULL THEN " + added->second + " ELSE b." + value +
         " END FROM (SELECT 1) one LEFT JOIN " + stored_table(name) + " b ON b." + id + " = " +
         row + "." + id + " AND " + row + ".kob_state > 0) AS " + value;
}

static Session* session_at_work() {
  return static_cast<Session*>(Session::at_work());
}

void VersionedTable::note_written() const {
  if (Session* const s = session_at_work()) s->written.registrations.insert(registration);
}

std::string VersionedTable::fits_plan(int32_t stream, bool has_states) const {
  Session* const s = session_at_work();
  return (s ? s->database.fits_plan(registration, stored_table(name), changes()) + " AND " : "") +
         (has_states && !has_branches ? state_is_there(stream) + " AND " : "");
}

// The name is looked up behind the lock that FROM takes: nobody gives it to another table any more.
std::string is_still(std::u16string_view name, int64_t id, int32_t registration) {
  return "CASE WHEN " + as_value(from_utf8(stored_table(name))) + "::regclass::oid = '" +
         std::to_string(id) + "'::oid THEN true ELSE kob_store.kob_refuse_exchanged('" +
         std::to_string(registration) + "'::bigint) END AND ";
}
std::string VersionedTable::has_its_name() const {
  return is_still(name, id, registration);
}

std::string exchanged_tables_sql() {
  return R"(
-- Immutable, so that it fails before a statement has begun, and also where that has no rows.
CREATE OR REPLACE FUNCTION kob_store.kob_refuse_exchanged(registration bigint) RETURNS boolean
LANGUAGE plpgsql IMMUTABLE PARALLEL SAFE AS $$
BEGIN
  RAISE SQLSTATE 'KB014' USING MESSAGE =
    'kob: another table has got the name of one with versions or branches, or of a history, since the statement was defined';
END $$;
)";
}

std::string VersionedTable::all_before_writing() const {
  return " ORDER BY " + quoted(row_id) + " + 0";
}

// As in sees_state() the bounds tell PostgreSQL how many changes to expect. As a value, not as
// conditions, since an index would compare them for each row that it is asked for.
std::string VersionedTable::sees_shown(ToldLine line, const std::string& row) const {
  if (has_branches) return sees(line, row);
  return "((" + row + ".kob_state BETWEEN 1 AND " + std::to_string(INT64_MAX) +
         ") IS TRUE AND \"pg_catalog\".width_bucket(" + row +
         ".kob_state, (SELECT current_setting('kob.line_" + std::to_string(line.stream) + "_" +
         std::to_string(line.which) + "')::bigint[])) & 1 <> 0)";
}

namespace {

// Yes, too, when nobody can know it. Nothing when the question fails.
std::optional<bool> has_any(Session& s, const VersionedTable& table, const std::string& changes) {
  Statement changed = s.database.prepare("SELECT coalesce(kob_store.kob_has_changes(" +
                                         std::to_string(table.registration) + ", " + changes +
                                         "::bigint[]), true)");
  if (!changed.step()) return {};
  return changed.number(0) != 0;
}

// Has a table that the user may not change any of these changes? Nothing for one that he may.
std::optional<bool> is_changed_by_others(Session& s, const VersionedTable& table,
                                         const std::string& changes) {
  // Its name would fail where he may not use the schema.
  Statement right = ask_catalogue(
      s, "SELECT has_table_privilege(changes_id, 'DELETE') FROM kob_registry WHERE reg_id = ?");
  if (!right.ok() || !right.bind(1, int64_t{table.registration}).step() || right.number(0))
    return {};
  right.reset();
  return has_any(s, table, changes);
}

constexpr char kLine2[] =
    "ARRAY(SELECT generate_series(ends[i], ends[i + 1] - 1) FROM (SELECT "
    "current_setting('kob.line_0_2')::bigint[] AS ends) line, generate_series(1, "
    "\"pg_catalog\".cardinality(ends), 2) i)";

}  // namespace

// When it fails nobody touches the table, and the failure that is noted undoes the whole command.
bool is_no_concern(Session& s, const VersionedTable& table, const std::string& changes) {
  // Without any nobody needs columns that only the owner can bring there.
  if (table.has_former_columns() && has_any(s, table, changes) == false) return true;
  const std::string id = std::to_string(table.registration);
  std::string named;
  for (const ColumnOfTable& column : table.columns)
    if (table.has_in_changes(column)) add_to(named, as_value(column.name), ", ");
  Statement row =
      s.database.prepare("SELECT CASE WHEN kob_store.kob_concerns(" + id + ", " + changes +
                         "::bigint[]) THEN kob_store.kob_hold_names(" + id + ", ?1, ?2) AND " +
                         table.has_columns_sql() + " AND kob_store.kob_has_named(" + id +
                         ", ARRAY[" + named + "]::text[]) ELSE false END");
  return !row.bind(1, quoted_table(table.name)).bind(2, table.changes()).step() || !row.number(0);
}
// One statement looks into the table and reads it: between two of them its owner could change it.
bool is_changed(Session& s, const VersionedTable& table, const std::string& where) {
  Statement row = ask_catalogue(
      s,
      "SELECT pg_catalog.cardinality(kob_store.kob_ask_table(changes_id, 'SELECT ARRAY[1] FROM "
      "ONLY %s WHERE ' || pg_catalog.replace(?1::text, '%', '%%') || ' LIMIT 1', NULL)) > 0 FROM "
      "kob_registry WHERE reg_id = ?2");
  return row.ok() &&
         row.bind(1, std::string_view(s.database.own_sql(where).sql))
             .bind(2, int64_t{table.registration})
             .step() &&
         row.number(0);
}
int32_t delete_changes(Session& s, const VersionedTable& table, const std::string& condition) {
  return run_in_table(s, table.registration,
                      "DELETE FROM " + table.changes() + " WHERE " + condition);
}

// A table may have got versions in place of branches, or the other way round, since that was noted.
static std::vector<VersionedPtr> tables_in(Session& s, const std::string& registrations,
                                           bool has_branches) {
  std::unordered_set<int64_t> chosen;
  Statement row = ask_catalogue(s, registrations);
  while (row.ok() && row.step()) chosen.insert(row.number(0));
  row.reset();
  std::vector<VersionedPtr> tables = versioned_tables(s);
  std::erase_if(tables, [&](const VersionedPtr& t) {
    return t->has_branches != has_branches || !chosen.contains(t->registration);
  });
  return tables;
}
static std::vector<VersionedPtr> tables_changed_by(Session& s, const std::string& states) {
  return tables_in(s, "SELECT kob_store.kob_tables_edited_in(" + states + "::bigint[])", false);
}
std::vector<VersionedPtr> changed_tables(Session& s) {
  return tables_changed_by(s, kLine2);
}
std::vector<VersionedPtr> edited_tables(Session& s, int32_t branch) {
  return tables_in(
      s,
      "SELECT reg_id FROM kob_store.kob_edited_tables WHERE branch_id = " + std::to_string(branch),
      true);
}
bool can_leave_out(Session& s, const VersionedTable& table) {
  return is_no_concern(s, table, kLine2);
}
int32_t let_edits_follow(Session& s, const VersionedTable& table, const std::string& changes) {
  constexpr int64_t kLongest = 2000;
  const std::string follow = "SELECT kob_store.kob_follow_as_store(" +
                             std::to_string(table.registration) + ", " + changes + ")";
  s.versioned.moment = {};
  const int32_t status = with_patience(s, kLongest, [&] { return s.run(follow.c_str()); });
  return status ? told_with_table(s, table.name, status) : status;
}
int32_t let_edits_follow(Session& s) {
  const std::vector<VersionedPtr> tables = versioned_tables(s);
  for (const VersionedPtr& table : tables) {
    if (table->has_branches || !table->has_former_columns()) continue;
    if (int32_t status = let_edits_follow(s, *table, kLine2)) return status;
  }
  return s.heed(GXE_SUCCESS);
}
static int32_t find_kept_edits(Session& s, const VersionedTable& table, const Line& states,
                               KeptEdits* kept) {
  is_no_concern(s, table, "'" + as_array(states) + "'");
  if (!s.database.has_failure()) return GXE_SUCCESS;
  const Failure why = s.database.take_failure();
  if (!why.is("42501") && !why.is("55000") && !why.is(kWaitsForOwner)) return s.dbms_error(why);
  if (!kept->why) kept->why = why;
  kept->tables.insert(table.registration);
  // Nobody knows them where functions would run that read the table.
  Statement row = ask_catalogue(
      s, "SELECT \"pg_catalog\".unnest(coalesce(kob_store.kob_changed_in(?1, ?2), ?2::bigint[]))");
  row.bind(1, int64_t{table.registration}).bind(2, std::string_view(as_array(states)));
  while (row.step()) kept->states.insert(row.number(0));
  return row.is_done() ? GXE_SUCCESS : s.dbms_error();
}
int32_t find_kept_edits(Session& s, const Line& states, KeptEdits* kept) {
  for (const VersionedPtr& table : tables_changed_by(s, "'" + as_array(states) + "'"))
    if (int32_t status = find_kept_edits(s, *table, states, kept))
      return told_with_table(s, table->name, status);
  return GXE_SUCCESS;
}
bool has_edits_of_others(Session& s, const VersionedTable& table) {
  return is_changed_by_others(s, table, kLine2) == true;
}

bool has_states(Session& s) {
  return has_catalogue(s);
}

int32_t keep_editors_off(Session& s, const std::vector<int64_t>& states,
                         std::unordered_set<int64_t>* edited) {
  if (states.empty()) return GXE_SUCCESS;
  Statement row = s.database.prepare(
      "WITH free AS (SELECT state_id FROM kob_states WHERE state_id = ANY (?1::bigint[]) FOR "
      "UPDATE SKIP LOCKED) SELECT state_id FROM kob_states WHERE state_id = ANY (?1::bigint[]) AND "
      "closing_time = 0 AND state_id NOT IN (SELECT state_id FROM free)");
  row.bind(1, std::string_view(as_array(states)));
  while (row.step()) edited->insert(row.number(0));
  return row.is_done() ? GXE_SUCCESS : s.dbms_error();
}

int32_t make_states(Session& s) {
  const int32_t status = make_catalogue(s);
  return status ? status : check_store(s);
}

// To make a value of a domain runs what its owner demands of it, with the rights of whoever reads.
const char* const kFirstValueSql =
    "CASE WHEN EXISTS (SELECT 1 FROM pg_catalog.pg_type WHERE oid = atttypid AND (typtype = 'e' OR "
    "kob_store.kob_trusts(typowner))) THEN kob_store.kob_first_value(attrelid, attnum) || "
    "'::'::text || format_type(atttypid, atttypmod) END";

std::string nothing_of(std::u16string_view table, std::u16string_view column) {
  return "(NULL::" + stored_table(table) + ")." + quoted(column);
}

namespace {

// What tables_sql() gives of each column of a table, with its table.
enum TablesColumn {
  kRegistration,
  kName,
  kRowId,
  kChanges,
  kColumn,
  kIsInKey,
  kIsComputed,
  kIsNotNull,
  kHasOtherRights,  // than its changes: somebody has given them by SQL
  kHasBranches,
  kIsRenamed,  // by another program, or its column of ids
  kNewValue,   // of a column that the changes don't have
  kHidesRows,
  kNumBytes,  // of its type
  kPlace,
  kTableId
};
std::string tables_sql() {
  const std::string reads = reads_all_sql("table_id");
  return "SELECT reg_id, table_name, rowid_column, format('%I.%I', nspname, relname), attname, "
         "attnum = ANY (coalesce((SELECT indkey::int2[] FROM pg_catalog.pg_index WHERE indrelid = "
         "attrelid AND indisprimary), '{}'::int2[])), attgenerated <> '', attnotnull, " +
         reads + " > has_table_privilege(changes_id, 'SELECT') OR (" + reads +
         " AND has_table_privilege(table_id, 'INSERT, UPDATE, DELETE')) > "
         "has_table_privilege(changes_id, 'INSERT') OR "
         "(pg_has_role(c.relowner, 'USAGE') AND NOT has_table_privilege((SELECT nspowner "
         "FROM pg_catalog.pg_namespace WHERE nspname = 'kob_store'), changes_id, 'INSERT')), "
         "c.relname = ('kob_b' || reg_id::text), table_name COLLATE \"C\" <> (SELECT " +
         std::string(kTableNameSql) +
         " FROM pg_catalog.pg_class t JOIN pg_catalog.pg_namespace n ON n.oid = relnamespace "
         "WHERE t.oid = table_id)" +
         " OR (attname = rowid_column AND atttypid IN ('20', '21', '23') AND attnum IS DISTINCT "
         "FROM rowid_place), CASE WHEN changes_places[1] = table_id::oid::bigint AND "
         "attnum <> ALL (changes_places[2:]) THEN coalesce(" +
         kFirstValueSql +
         ", '') END, row_security_active(table_id::oid), attlen, attnum, table_id::oid::bigint "
         "FROM kob_registry JOIN pg_catalog.pg_class c ON c.oid = changes_id JOIN "
         "pg_catalog.pg_namespace n ON n.oid "
         "= relnamespace LEFT JOIN pg_catalog.pg_attribute ON attrelid = table_id AND attnum > 0 "
         "AND NOT attisdropped ORDER BY reg_id, attnum";
}

VersionedTable read_table(const Statement& row) {
  VersionedTable table;
  table.registration = static_cast<int32_t>(row.number(kRegistration));
  table.name = row.text(kName);
  table.row_id = row.text(kRowId);
  table.changes_sql = to_utf8(row.text(kChanges));
  table.has_branches = row.number(kHasBranches) != 0;
  table.hides_rows = row.number(kHidesRows) != 0;
  table.id = row.number(kTableId);
  return table;
}

void read_column(const Statement& row, VersionedTable* table) {
  const std::u16string name = row.text(kColumn);
  if (table->is_row_id(name) && row.number(kNumBytes) > 0)
    table->id_bytes = static_cast<int>(row.number(kNumBytes));
  if (!row.is_null(kNewValue)) {
    const std::string value = to_utf8(row.text(kNewValue));
    table->new_columns.emplace(name, value.empty() ? nothing_of(table->name, name) : value);
  }
  if (row.is_null(kColumn)) return;
  table->columns.push_back(
      {name, row.number(kIsInKey) != 0, row.number(kIsComputed) != 0, row.number(kIsNotNull) != 0});
  if (table->columns.back().is_not_null) table->places.emplace(row.number(kPlace), name);
}

// False when the session has an error. `is_renamed`: another program has given a table another
// name.
bool read_tables(Session& s, std::vector<VersionedPtr>* tables, bool* is_renamed) {
  tables->clear();
  *is_renamed = false;
  Statement row = ask_catalogue(s, tables_sql());
  std::vector<std::u16string> not_followed;  // by the rights of their table
  std::shared_ptr<VersionedTable> table;
  while (row.ok() && row.step()) {
    if (!table || table->registration != row.number(kRegistration)) {
      table = std::make_shared<VersionedTable>(read_table(row));
      tables->push_back(table);
      if (row.number(kHasOtherRights)) not_followed.push_back(table->name);
    }
    *is_renamed |= row.number(kIsRenamed) != 0;
    read_column(row, table.get());
  }
  const bool is_whole = row.is_done();
  row.reset();
  if (!s.database.is_read_only())
    for (const std::u16string& name : not_followed) let_rights_follow(s, name);
  return is_whole;
}

// Other programs change them, and tell nobody.
std::string stamp_of_tables(Session& s) {
  Statement row = ask_catalogue(
      s, std::string("SELECT string_agg(") + kTableStampSql +
             ", '' ORDER BY reg_id) FROM kob_registry LEFT JOIN pg_catalog.pg_class c ON c.oid = "
             "table_id WHERE changes_id <> 0");
  return row.ok() && row.step() ? std::string(row.bytes(0)) : "";
}

}  // namespace

static bool lacks_columns(const VersionedPtr& table) {
  return !table->new_columns.empty();
}

const std::vector<VersionedPtr>& versioned_tables(Session& s) {
  auto& known = s.versioned;
  const int64_t look = s.database.present_look();
  if (known.moment == s.database.moment()) {
    if (known.look == look || known.tables.empty()) return known.tables;
    known.look = look;
    if (s.unfit_edits.empty() && stamp_of_tables(s) == known.stamp) return known.tables;
  }
  known.stamp = has_states(s) ? stamp_of_tables(s) : "";
  known.tables.clear();
  known.moment = {};
  const auto read = [&] {
    bool is_renamed = false;
    if (!read_tables(s, &known.tables, &is_renamed)) return false;
    if (!is_renamed || s.database.is_read_only()) return true;
    follow_before_list(s);
    return read_tables(s, &known.tables, &is_renamed);
  };
  bool are_behind = s.database.is_read_only();
  if (are_behind) s.database.unfit_edits().clear();
  bool is_known =
      !has_states(s) ||
      (read() && (known.tables.empty() || are_behind || !follow_columns(s, &are_behind)));
  if (is_known && std::ranges::any_of(known.tables, lacks_columns)) {
    is_known = read();  // most have them by now
    leave_former_ids(s);
  }
  if (is_known && are_behind && !known.tables.empty()) is_known = leave_former_columns(s);
  if (is_known && !known.tables.empty())
    is_known = leave_strange_schemas(s) && find_former_owners(s);
  s.database.edited_tables().clear();
  for (const VersionedPtr& table : known.tables)
    s.database.edited_tables().emplace(path_of(from_utf8(table->changes())).table,
                                       EditedTable{path_of(table->name).table, table->places});
  if (is_known && !s.has_failed) {
    known.moment = s.database.moment();
    known.look = look;
  }
  return known.tables;
}

bool have_tables_changed(Session& s) {
  auto& known = s.versioned;
  if (!has_states(s) || stamp_of_tables(s) == known.stamp) return false;
  known.moment = {};
  return true;
}

bool do_names_fit(Session&) {
  return false;  // to look again costs less
}

int32_t follow_versioned_tables(Session& s) {
  s.versioned.moment = {};
  return has_states(s) ? follow_columns(s) : GXE_SUCCESS;
}

}  // namespace kob::store
