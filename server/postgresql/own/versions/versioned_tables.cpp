#include "own/versions/versioned_tables.h"

#include <algorithm>
#include <chrono>
#include <map>
#include <optional>
#include <utility>

#include "own/guards/guards.h"
#include "own/rasters/raster_tables.h"
#include "own/session/catalogue.h"
#include "own/session/errands.h"
#include "own/session/foreign_changes.h"
#include "own/session/patience.h"
#include "own/tables/privileges.h"
#include "own/versions/branch_tables.h"
#include "own/versions/edited_columns.h"
#include "server/store/session/names.h"
#include "server/store/versions/held_states.h"

namespace kob::store {

// The owner of a table brings to what lies beside it what others have made of the table.
static constexpr char kWaitsForOwner[] = "KB008";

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

int32_t show_lines(Session& s, int32_t number, const std::shared_ptr<const Lines>& lines) {
  Line ends;
  for (const int which : {0, 1})
    if (const Line& line = (*lines)[which]; !line.empty()) ends.push_back(line.back());
  if (ends.size() == 2 && ends[0] == ends[1]) ends.pop_back();
  Statement set = s.database.prepare(
      "SELECT set_config('kob.states_' || ?1, ?2, false), set_config('kob.line_' || ?1 || '_0', "
      "?3, false), set_config('kob.line_' || ?1 || '_1', ?4, false), set_config('kob.line_' || ?1 "
      "|| '_2', ?5, false), set_config('kob.line_' || ?1 || '_3', ?6, false), "
      "set_config('kob.branches_' || ?1, ?7, false)");
  set.bind(1, std::string_view(std::to_string(number))).bind(2, std::string_view(as_array(ends)));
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

namespace {

// Has a table that the user may not change any of these changes? Nothing for one that he may.
std::optional<bool> is_changed_by_others(Session& s, const VersionedTable& table,
                                         const std::string& changes) {
  // Its name would fail where he may not use the schema.
  Statement right = ask_catalogue(
      s, "SELECT has_table_privilege(changes_id, 'DELETE') FROM kob_registry WHERE reg_id = ?");
  if (!right.ok() || !right.bind(1, int64_t{table.registration}).step() || right.number(0))
    return {};
  right.reset();
  const std::string states = changes + "::bigint[])";
  Statement changed =
      s.database.prepare("SELECT coalesce(kob_store.kob_has_changes(" +
                         std::to_string(table.registration) + ", " + states + ", true)");
  if (!changed.step()) return {};
  return changed.number(0) != 0;
}

constexpr char kLine2[] =
    "ARRAY(SELECT generate_series(ends[i], ends[i + 1] - 1) FROM (SELECT "
    "current_setting('kob.line_0_2')::bigint[] AS ends) line, generate_series(1, "
    "\"pg_catalog\".cardinality(ends), 2) i)";

}  // namespace

// When it fails nobody touches the table, and the failure that is noted undoes the whole command.
bool is_no_concern(Session& s, const VersionedTable& table, const std::string& changes) {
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
         row.bind(1, std::string_view(as_own_sql(where).sql))
             .bind(2, int64_t{table.registration})
             .step() &&
         row.number(0);
}
int32_t delete_changes(Session& s, const VersionedTable& table, const std::string& condition) {
  return run_in_table(s, table.registration,
                      "DELETE FROM " + table.changes() + " WHERE " + condition);
}

bool can_leave_out(Session& s, const VersionedTable& table) {
  return is_no_concern(s, table, kLine2);
}
int32_t find_kept_edits(Session& s, const VersionedTable& table, const Line& states,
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

namespace {

// False when the session has an error. `is_renamed`: another program has given a table another
// name.
bool read_tables(Session& s, std::vector<VersionedPtr>* tables, bool* is_renamed) {
  tables->clear();
  *is_renamed = false;
  Statement row = ask_catalogue(
      s,
      "SELECT reg_id, table_name, rowid_column, format('%I.%I', nspname, relname), attname, attnum "
      "= ANY (coalesce((SELECT indkey::int2[] FROM pg_catalog.pg_index WHERE indrelid = attrelid "
      "AND indisprimary), '{}'::int2[])), attgenerated <> '', attnotnull, "
      "has_table_privilege(table_id, 'SELECT') > has_table_privilege(changes_id, 'SELECT') OR "
      "(has_table_privilege(table_id, 'SELECT') AND has_table_privilege(table_id, 'INSERT, UPDATE, "
      "DELETE')) > has_table_privilege(changes_id, 'INSERT') OR (pg_has_role(c.relowner, 'USAGE') "
      "AND NOT has_table_privilege((SELECT nspowner "
      "FROM pg_catalog.pg_namespace WHERE nspname = 'kob_store'), changes_id, 'INSERT')), "
      "c.relname = 'kob_b' || reg_id::text, table_name COLLATE \"C\" <> (SELECT " +
          std::string(kTableNameSql) +
          " FROM pg_catalog.pg_class t JOIN pg_catalog.pg_namespace n ON n.oid = relnamespace "
          "WHERE t.oid = table_id)" +
          " OR (attname = rowid_column AND atttypid IN (20, 21, 23) AND attnum IS DISTINCT FROM "
          "rowid_place), CASE WHEN changes_places[1] = table_id::oid::bigint AND "
          "attnum <> ALL (changes_places[2:]) THEN format('%s::%s', CASE WHEN atthasmissing THEN "
          "quote_literal((attmissingval::text::text[])[1]) ELSE 'NULL' END, format_type(atttypid, "
          "atttypmod)) END, row_security_active(table_id::oid) FROM kob_registry JOIN "
          "pg_catalog.pg_class c ON c.oid = changes_id JOIN pg_catalog.pg_namespace n ON n.oid = "
          "relnamespace LEFT JOIN pg_catalog.pg_attribute ON attrelid = table_id AND attnum > 0 "
          "AND NOT attisdropped ORDER BY reg_id, attnum");
  std::vector<std::u16string> not_followed;  // by the rights that somebody has given by SQL
  std::shared_ptr<VersionedTable> table;
  while (row.ok() && row.step()) {
    if (!table || table->registration != row.number(0)) {
      table = std::make_shared<VersionedTable>();
      table->registration = static_cast<int32_t>(row.number(0));
      table->name = row.text(1);
      table->row_id = row.text(2);
      table->changes_sql = to_utf8(row.text(3));
      table->has_branches = row.number(9) != 0;
      table->hides_rows = row.number(12) != 0;
      tables->push_back(table);
      if (row.number(8)) not_followed.push_back(table->name);
    }
    *is_renamed |= row.number(10) != 0;
    if (!row.is_null(11)) table->new_columns.emplace(row.text(4), to_utf8(row.text(11)));
    if (!row.is_null(4))
      table->columns.push_back(
          {row.text(4), row.number(5) != 0, row.number(6) != 0, row.number(7) != 0});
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

// A table whose changes don't have its columns.
struct Behind {
  int64_t registration = 0;
  std::string changes, columns;
  bool is_ours = false;  // this transaction has changed the columns
  bool is_safe = true;   // the server may follow them by itself (guards.h)
};

// Where there are hundreds of tables most have the same columns as their changes, which a sum tells
// soon. Not where some were dropped: then the places are others. A column of any geometry has one
// of two numbers for that. `own`: only what belongs to the user.
std::string differing_tables(Session& s, bool own) {
  const auto sum_of = [](const std::string& table, const std::string& others) {
    return "(SELECT CASE WHEN NOT pg_catalog.bool_or(attisdropped) THEN "
           "pg_catalog.bit_xor((pg_catalog.hashname(attname)::bigint * 31 + atttypid::bigint * 7 + "
           "CASE WHEN atttypmod = 0 AND atttypid IN (SELECT oid FROM pg_catalog.pg_type WHERE "
           "typname IN ('geometry', 'geography')) THEN -1 ELSE atttypmod END + "
           "pg_catalog.ascii(attgenerated::text)) * (attnum - " +
           others + ")) END FROM pg_catalog.pg_attribute WHERE attrelid = " + table +
           " AND attnum > " + others + ")";
  };
  Statement row = ask_catalogue(
      s,
      "SELECT array_agg(reg_id) FROM kob_registry JOIN pg_catalog.pg_class c ON c.oid = "
      "changes_id WHERE (changes_places[1] <> table_id::oid::bigint OR (" +
          sum_of("table_id", "0") + " = " +
          sum_of("changes_id", "CASE relname WHEN 'kob_b' || reg_id::text THEN 3 ELSE 2 END") +
          ") IS NOT TRUE)" + (own ? " AND pg_has_role(c.relowner, 'USAGE')" : ""));
  return row.ok() && row.step() ? to_utf8(row.text(0)) : "";
}

std::vector<Behind> tables_behind(Session& s, bool own) {
  constexpr char kNumOwnColumns[] =
      "CASE (SELECT relname FROM pg_catalog.pg_class c WHERE c.oid = changes_id) WHEN "
      "'kob_b' || reg_id::text THEN 3 ELSE 2 END";
  const auto columns_of = [](const std::string& table, const std::string& own) {
    return "(SELECT array_agg((attname, format_type(atttypid, atttypmod), attgenerated)::text "
           "ORDER BY attnum) "
           "FROM pg_catalog.pg_attribute WHERE attrelid = " +
           table + " AND attnum > " + own + " AND NOT attisdropped)::text";
  };
  const std::string present = columns_of("table_id", "0"),
                    known = columns_of("changes_id", kNumOwnColumns);
  std::vector<Behind> behind;
  const std::string differing = differing_tables(s, own);
  if (differing.empty()) return behind;
  Statement row = ask_catalogue(
      s,
      "SELECT reg_id, (SELECT format('%I.%I', nspname, relname) FROM pg_catalog.pg_class c JOIN "
      "pg_catalog.pg_namespace n ON n.oid = relnamespace WHERE c.oid = changes_id), concat(" +
          present + ", " + known + "), " + kColumnsAreOurs + ", " +
          is_safe_sql(s, "table_id", false) + " AND " + is_safe_sql(s, "changes_id", true) +
          " FROM kob_registry WHERE reg_id = ANY (?::bigint[]) AND " + present +
          " IS NOT NULL AND kob_store.kob_has_all_columns(reg_id) IS NOT TRUE");
  if (row.ok()) row.bind(1, std::string_view(differing));
  while (row.ok() && row.step())
    behind.push_back({row.number(0), to_utf8(row.text(1)), to_utf8(row.text(2)), row.number(3) != 0,
                      row.number(4) != 0});
  return behind;
}

// Is it safe still, and until the transaction ends? Who is on an errand there can't tell.
bool holds_safe(Session& s, int64_t registration) {
  Statement row = ask_catalogue(s, "SELECT " + hold_safe_sql(s, "table_id", false) + " AND " +
                                       hold_safe_sql(s, "changes_id", true) +
                                       " FROM kob_registry WHERE reg_id = ?");
  return row.ok() && row.bind(1, registration).step() && row.number(0);
}

}  // namespace

// To look again may take as long as to write the table anew, so that is not done all the time.
int32_t follow_columns(Session& s, bool* were_behind, bool own) {
  using Clock = std::chrono::steady_clock;
  const auto known = std::exchange(s.unfit_edits, {});
  const auto reasons = std::exchange(s.database.unfit_edits(), {});
  for (const Behind& table : tables_behind(s, own)) {
    if (were_behind) *were_behind = true;
    if (!table.is_safe && !table.is_ours) continue;  // its owner does it, when he comes by
    if (!table.is_safe && !sends_errands(s)) {
      return s.error(GXE_NO_PERMISSION, kMisuse,
                     u"there are functions of its owner in the table of " +
                         from_utf8(table.changes) + u", so only he changes its columns");
    }
    const auto before = known.find(table.registration);
    const auto reason = reasons.find(table.changes);
    const Clock::time_point begin = Clock::now();
    if (before != known.end() && reason != reasons.end() && !table.is_ours &&
        before->second.columns == table.columns && begin < before->second.until) {
      s.unfit_edits.insert(*before);
      s.database.unfit_edits().insert(*reason);
      continue;
    }
    const auto follow = [&] {
      return s.whole([&] {
        if (!table.is_ours && sends_errands(s) && !holds_safe(s, table.registration))
          return GXE_SUCCESS;
        return run_in_table(
            s, static_cast<int32_t>(table.registration),
            "SELECT kob_follow_columns(" + std::to_string(table.registration) + ")");
      });
    };
    // Whoever changes what all share, as a rule for another table, gives way before PostgreSQL
    // looks for a deadlock: that would cost him his transaction.
    constexpr int64_t kShort = 300;
    const bool gives_way = !table.is_ours && s.database.keeps_others_off();
    const int32_t status = gives_way ? with_patience(s, kShort, follow) : follow();
    if (!status) continue;
    if (table.is_ours || status == GXE_DBMS_UNREACHABLE) return status;
    constexpr std::chrono::seconds kLeast(10);
    const Clock::time_point end = Clock::now();
    const bool was_locked = gives_way && s.error_number == sqlstate("55P03");  // the next one waits
    s.unfit_edits[table.registration] = {
        table.columns,
        was_locked ? end : end + std::max<Clock::duration>(kLeast, 20 * (end - begin))};
    // A mistake in a statement would pass for a table that is not there.
    const int number = is_mistake(s.error_number) ? sqlstate("55000") : s.error_number;
    s.database.unfit_edits()[table.changes] = {number, s.error_message};
    s.has_failed = false;
    s.forget_error();
  }
  return GXE_SUCCESS;
}

static bool lacks_columns(const VersionedPtr& table) {
  return !table->new_columns.empty();
}

// Whatever keeps the changes from getting the new ids.
static void leave_former_ids(Session& s) {
  for (VersionedPtr& known : s.versioned.tables) {
    if (!known->new_columns.contains(known->row_id)) continue;
    const auto table = std::make_shared<VersionedTable>(*known);
    s.database.unfit_edits().try_emplace(
        table->changes(),
        Failure{sqlstate(kWaitsForOwner),
                u"the ids of rows in column " + table->row_id + u" of " + table->name +
                    u" are new ones, which its versions or branches don't have yet: its owner must "
                    u"connect once"});
    table->row_id = kFormerIds;
    known = table;
  }
}

// Only the owner can give the changes the columns of their table. Whoever comes before him must not
// write by a name what they have under another one: a column that was dropped and added again is
// not the former one, and two may have exchanged their names. False when the session has an error.
static bool leave_former_columns(Session& s) {
  std::map<int64_t, std::shared_ptr<VersionedTable>> behind;
  for (const VersionedPtr& known : s.versioned.tables)
    behind[known->registration] = std::make_shared<VersionedTable>(*known);
  Statement row = ask_catalogue(
      s,
      "WITH known AS (SELECT reg_id, table_id, rowid_place, attname, atttypid, "
      "format_type(atttypid, atttypmod) AS type, attnotnull, changes_places[1 + row_number() OVER "
      "(PARTITION BY reg_id ORDER BY attnum)] AS place FROM kob_registry JOIN pg_catalog.pg_class "
      "c ON c.oid = changes_id JOIN pg_catalog.pg_attribute ON attrelid = changes_id AND NOT "
      "attisdropped AND attname !~ '^kob_kept_' AND attnum > CASE WHEN relname = 'kob_b' || "
      "reg_id::text THEN 3 ELSE 2 END "
      "WHERE changes_places[1] = table_id::oid::bigint) SELECT reg_id, p.attname, k.attname, "
      "EXISTS (SELECT 1 FROM pg_catalog.pg_attribute o WHERE o.attrelid = table_id AND o.attname = "
      "k.attname AND o.attnum <> place AND NOT o.attisdropped) OR (place = rowid_place AND "
      "p.attname <> k.attname), CASE WHEN p.attname IS NULL THEN k.attnotnull ELSE k.type <> "
      // A text that is too long is refused anyway.
      "format_type(p.atttypid, p.atttypmod) AND (k.atttypid <> 1043 OR p.atttypid <> 1043) END, "
      "place FROM known k LEFT JOIN pg_catalog.pg_attribute p ON p.attrelid = table_id AND "
      "p.attnum = place AND NOT p.attisdropped WHERE p.attname IS DISTINCT FROM k.attname OR "
      "k.type <> format_type(p.atttypid, p.atttypmod) ORDER BY place");
  while (row.ok() && row.step()) {
    const auto found = behind.find(row.number(0));
    if (found == behind.end()) continue;
    VersionedTable& table = *found->second;
    if (!row.is_null(1) && row.text(1) != row.text(2))
      table.former_names.emplace(row.text(1), row.text(2));
    if (row.number(3)) table.row_id = kFormerIds;
    table.refuses_edits |= row.number(4) != 0;
    add_to(table.former_places, std::to_string(row.number(5)), ",");
  }
  if (!row.is_done()) return false;
  for (VersionedPtr& known : s.versioned.tables) {
    const auto& table = behind[known->registration];
    const bool is_as_known = table->row_id != kFormerIds && !table->refuses_edits &&
                             table->former_names.empty() && table->new_columns.empty();
    known = table;
    if (is_as_known) continue;
    s.database.unfit_edits().try_emplace(
        table->changes(),
        Failure{sqlstate(kWaitsForOwner),
                u"columns of " + table->name +
                    u" were changed by SQL, and its versions or branches still have the former "
                    u"ones: its owner must connect once"});
  }
  return true;
}

// Changes that other programs have left in the schema of somebody who could put his own tables in
// their place, when they moved the table. They are looked for beside the table, where they are as
// soon as its owner has come by.
static bool leave_strange_schemas(Session& s) {
  std::map<int64_t, std::string> names;
  Statement row = ask_catalogue(
      s,
      "SELECT reg_id, format('%I.%I', present.nspname, c.relname) FROM kob_registry JOIN "
      "pg_catalog.pg_class c ON c.oid = changes_id JOIN pg_catalog.pg_class t ON t.oid = table_id "
      "JOIN pg_catalog.pg_namespace present ON present.oid = t.relnamespace JOIN "
      "pg_catalog.pg_namespace n ON n.oid = c.relnamespace WHERE c.relnamespace <> t.relnamespace "
      "AND NOT kob_store.kob_trusts(n.nspowner)");
  while (row.ok() && row.step()) names.emplace(row.number(0), to_utf8(row.text(1)));
  if (!row.is_done()) return false;
  for (VersionedPtr& known : s.versioned.tables) {
    const auto found = names.find(known->registration);
    if (found == names.end()) continue;
    const auto table = std::make_shared<VersionedTable>(*known);
    table->changes_sql = found->second;
    s.database.unfit_edits().try_emplace(
        table->changes(),
        Failure{sqlstate(kWaitsForOwner),
                table->name + u" was moved here from a schema of somebody else, where its versions "
                              u"or branches still are: its owner must connect once"});
    known = table;
  }
  return true;
}

// Who has got a table from somebody else may have no right to its edits, which are the former
// owner's still. False when the session has an error.
static bool find_former_owners(Session& s) {
  s.database.left_behind().clear();
  Statement row = ask_catalogue(
      s,
      "SELECT reg_id, kob_store.kob_left_behind(reg_id) FROM kob_registry JOIN pg_catalog.pg_class "
      "c ON c.oid = changes_id JOIN pg_catalog.pg_class t ON t.oid = table_id WHERE c.relowner <> "
      "t.relowner");
  while (row.ok() && row.step())
    for (const VersionedPtr& table : s.versioned.tables)
      if (table->registration == row.number(0))
        s.database.left_behind()[table->changes()] = row.text(1);
  return row.is_done();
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

int32_t follow_versioned_tables(Session& s) {
  s.versioned.moment = {};
  return has_states(s) ? follow_columns(s, nullptr, true) : GXE_SUCCESS;
}

}  // namespace kob::store
