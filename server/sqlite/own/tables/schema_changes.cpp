#include "own/tables/schema_changes.h"

#include <algorithm>
#include <map>
#include <set>
#include <vector>

#include "own/database/stored_sql.h"
#include "own/session/catalogue.h"
#include "own/sql/known_tables.h"
#include "own/sql/renewed_triggers.h"
#include "own/sql/sql_definitions.h"
#include "own/sql/sql_tree.h"
#include "own/tables/fulltext.h"
#include "own/tables/others_catalogues.h"
#include "own/tables/row_id_column.h"
#include "own/tables/trigger_order.h"
#include "own/versions/history_columns.h"
#include "own/versions/history_table.h"
#include "own/versions/versioned_tables.h"
#include "server/store/database/sql_tokens.h"
#include "server/store/tables/tables.h"

namespace kob::store {
namespace {

// A table of which the server keeps something. Its first page stays when it gets another name.
struct Known {
  std::u16string name;
  int64_t page;
};
std::vector<Known> known_tables(Session& s) {
  std::vector<Known> tables;
  for (const std::string catalogue : kCatalogues) {
    Statement row = s.database.prepare(
        "SELECT name, rootpage FROM sqlite_schema WHERE type = 'table' AND name "
        "COLLATE NOCASE IN (SELECT table_name FROM " +
        catalogue + ")");
    while (row.ok() && row.step())  // once, though several catalogues may have it
      if (std::ranges::find(tables, row.number(1), &Known::page) == tables.end())
        tables.push_back({row.text(0), row.number(1)});
  }
  return tables;
}

// Where the server keeps names of columns.
constexpr struct {
  std::string_view catalogue, field;
} kNamedColumns[] = {{"kob_layers", "spatial_column"},       {"kob_registry", "rowid_column"},
                     {"kob_columns", "column_name"},         {"kob_fulltext", "column_name"},
                     {"kob_raster_columns", "column_name"},  {"kob_cells", "spatial_column"},
                     {"kob_cell_statistics", "column_name"}, {"kob_xml_columns", "column_name"}};

// A column that is named in such a row, by its place in the table.
struct KnownColumn {
  int64_t row, place, num_columns;
  std::u16string name;
};
std::vector<KnownColumn> known_columns(Session& s, const std::string& catalogue,
                                       const std::string& field) {
  std::vector<KnownColumn> columns;
  Statement row = s.database.prepare(
      "SELECT c.rowid, cid, (SELECT count(*) FROM pragma_table_info(table_name)), name FROM " +
      catalogue + " c, pragma_table_info(table_name) WHERE name = " + field + " COLLATE NOCASE");
  while (row.ok() && row.step())
    columns.push_back({row.number(0), row.number(1), row.number(2), row.text(3)});
  return columns;
}

int32_t follow_tables(Session& s, const std::vector<Known>& before) {
  for (const Known& table : before) {
    Statement same = s.database.prepare("SELECT 1 FROM sqlite_schema WHERE name = ?");
    if (same.bind(1, table.name).step()) continue;
    Statement renamed =
        s.database.prepare("SELECT name FROM sqlite_schema WHERE type = 'table' AND rootpage = ?");
    const bool is_there = renamed.bind(1, table.page).step();
    const std::u16string name = is_there ? renamed.text(0) : u"";
    renamed.reset();
    if (int32_t status = is_there ? rename_what_is_known(s, table.name, name)
                                  : forget_what_is_known(s, table.name))
      return status;
  }
  return GXE_SUCCESS;
}

// Any table may have locks. Where SQLite keeps its file short, to drop one may move another to its
// first page.
std::vector<Known> all_tables(Session& s) {
  std::vector<Known> tables;
  Statement row = s.database.prepare(
      "SELECT name, rootpage FROM sqlite_schema WHERE type = 'table' AND rootpage > 0");
  while (row.step()) tables.push_back({row.text(0), row.number(1)});
  return tables;
}
int32_t follow_locks(Session& s, const std::vector<Known>& before) {
  std::set<std::u16string> old_names, names;
  std::map<int64_t, std::u16string> new_names;
  for (const Known& table : before) old_names.insert(table.name);
  for (const Known& table : all_tables(s)) {
    names.insert(table.name);
    if (!old_names.contains(table.name)) new_names[table.page] = table.name;
  }
  for (const Known& table : before) {
    if (names.contains(table.name)) continue;
    const auto renamed = new_names.find(table.page);
    if (int32_t status = renamed == new_names.end()
                             ? lose_table_locks(s, table.name)
                             : rename_table_locks(s, table.name, renamed->second))
      return status;
  }
  return GXE_SUCCESS;
}

int32_t follow_columns(Session& s, const std::string& catalogue, const std::string& field,
                       const std::vector<KnownColumn>& before) {
  // A table that has lost a column has renamed none.
  Statement update = s.database.prepare(
      "UPDATE " + catalogue + " SET " + field +
      " = i.name FROM pragma_table_info(table_name) i WHERE " + catalogue +
      ".rowid = ? AND i.cid = ? AND (SELECT count(*) FROM pragma_table_info(table_name)) = ? AND "
      "NOT EXISTS (SELECT 1 FROM pragma_table_info(table_name) WHERE name = ? COLLATE NOCASE)");
  for (const KnownColumn& column : before) {
    if (!update.ok()) break;
    update.reset();
    update.bind(1, column.row).bind(2, column.place).bind(3, column.num_columns);
    if (!update.bind(4, column.name).run()) return s.dbms_error();
  }
  return GXE_SUCCESS;
}

int32_t forget_lost_columns(Session& s) {
  for (const std::string catalogue : {"kob_columns", "kob_cell_statistics", "kob_xml_columns"})
    if (int32_t status = change_catalogue(
            s, "DELETE FROM " + catalogue +
                   " WHERE NOT EXISTS (SELECT 1 FROM pragma_table_info(table_name) WHERE name = "
                   "column_name COLLATE NOCASE)"))
      return status;
  return GXE_SUCCESS;
}

// What SQLite can't read: a view, or a trigger, whose table was dropped. It names them one by one,
// each time that something is renamed or a column dropped, and refuses.
struct Unreadable {
  std::string drop;
  std::vector<std::string> make_again;
};
Unreadable find_unreadable(Session& s) {
  Statement row = s.database.prepare(
      "SELECT type, name, sql FROM sqlite_schema WHERE type IN ('view', 'trigger') AND instr(?, "
      "'error in ' || type || ' ' || name || ': ') = 1 ORDER BY length(name) DESC");
  if (!row.bind(1, s.error_message).step()) return {};
  const std::u16string name = row.text(1);
  Unreadable found{"DROP " + to_utf8(row.text(0)) + " " + quoted(name), {to_utf8(row.text(2))}};
  if (row.text(0) == u"trigger") return found;
  Statement trigger = s.database.prepare(  // which go with the view
      "SELECT sql FROM sqlite_schema WHERE type = 'trigger' AND tbl_name = ? COLLATE NOCASE");
  trigger.bind(1, name);
  while (trigger.step()) found.make_again.push_back(to_utf8(trigger.text(0)));
  return found;
}

// The text with another name wherever it names a table.
std::string with_table(std::string_view sql, std::u16string_view from, std::u16string_view to) {
  constexpr const char* kBefore[] = {"ON", "INTO", "UPDATE", "FROM", "JOIN"};
  const std::string name = to_utf8(from), in_quotes = quoted(from);
  std::string result;
  size_t copied = 0;
  bool is_behind = false, is_part = false;  // of such a word; of a name, behind a dot
  for (Tokens token(sql); token; token.next()) {
    const bool is_table = is_behind || sql.substr(token.end()).starts_with('.');
    if (is_table && !is_part && (token.is(name) || token.is(in_quotes))) {
      result.append(sql.substr(copied, token.begin() - copied)).append(quoted(to));
      copied = token.end();
    }
    is_part = *token == ".";
    is_behind = std::ranges::any_of(kBefore, [&](const char* word) { return token.is(word); });
  }
  return result.append(sql.substr(copied));
}

// SQLite changes no names in what was out of its way.
void follow_renames(Session& s, const std::vector<Known>& before, std::vector<std::string>* texts) {
  const std::vector<Known> after = all_tables(s);
  for (const Known& table : before) {
    const auto present = std::ranges::find(after, table.page, &Known::page);
    if (present == after.end() || present->name == table.name) continue;
    for (std::string& sql : *texts) sql = with_table(sql, table.name, present->name);
  }
}

// Views and triggers that were out of the way. They may say what doesn't go with the tables any
// more.
int32_t make_anew(Session& s, const std::vector<std::string>& definitions) {
  for (const std::string& sql : definitions)
    if (run_stored(s, {sql}))
      return s.error(GXE_DBMS_ERROR, SQLITE_ERROR,
                     std::u16string(s.error_message) + u", in " + from_utf8(sql.substr(0, 80)) +
                         u"...: drop that first");
  return GXE_SUCCESS;
}

int32_t past_unreadable(Session& s, const std::function<int32_t()>& change) {
  std::vector<std::string> make_again;
  std::vector<Known> before;
  std::vector<std::u16string> archived;
  int32_t status = change();
  while (status) {
    if (const std::u16string table = leave_for_dropped_column(s); !table.empty()) {
      archived.push_back(table);
      s.has_failed = false;
      status = change();
      continue;
    }
    const Unreadable found = find_unreadable(s);
    if (found.drop.empty()) return status;
    if (before.empty()) before = all_tables(s);
    if (int32_t failed = s.run(found.drop.c_str())) return failed;
    make_again.insert(make_again.end(), found.make_again.begin(), found.make_again.end());
    s.has_failed = false;
    status = change();
  }
  for (const std::u16string& table : archived)
    if (const ArchivedPtr archive = archived_table(s, table); archive && !status)
      status = watch_archived_table(s, *archive);
  if (!make_again.empty()) follow_renames(s, before, &make_again);
  return status ? status : make_anew(s, make_again);
}

// Collations that only other programs have, as long as the schema is changed. Any comparison by one
// would put entries into the wrong places of an index.
class LentCollations {
 public:
  explicit LentCollations(Session& s) : s_(s) {}
  ~LentCollations() { take_back(); }
  LentCollations(const LentCollations&) = delete;

  // Was the last failure about one that is not there?
  bool lend() {
    constexpr std::u16string_view kComplaint = u"no such collation sequence: ";
    const size_t place = s_.error_message.find(kComplaint);
    if (place == s_.error_message.npos) return false;
    const std::string name = to_utf8(s_.error_message.substr(place + kComplaint.size()));
    if (std::ranges::find(names_, name) != names_.end()) return false;
    names_.push_back(name);
    const auto compare = [](void* was_used, int, const void*, int, const void*) {
      *static_cast<bool*>(was_used) = true;
      return 0;
    };
    return !sqlite3_create_collation(s_.database.get(), name.c_str(), SQLITE_UTF8, &was_used_,
                                     compare);
  }
  // False when the change must not stay.
  bool take_back() {
    bool is_whole = !was_used_;
    for (const std::string& name : names_)
      is_whole &=
          !sqlite3_create_collation(s_.database.get(), name.c_str(), SQLITE_UTF8, nullptr, nullptr);
    names_.clear();
    return is_whole;
  }

 private:
  Session& s_;
  std::vector<std::string> names_;
  bool was_used_ = false;
};

int32_t past_collations(Session& s, const std::function<int32_t()>& change) {
  LentCollations collations(s);
  int32_t status = change();
  while (status && collations.lend()) {
    s.has_failed = false;
    status = change();
  }
  if (collations.take_back() || status) return status;
  return s.error(GXE_DBMS_ERROR, SQLITE_ERROR,
                 u"an index of the table needs a collation that only another program has");
}

// In INSERT ... ON CONFLICT DO UPDATE this is the row that could not be added.
constexpr char kExcluded[] = "excluded";

struct Trigger {
  std::u16string name;
  std::string sql;
};
// Those that may speak of it. None where a table has that name.
std::vector<Trigger> upserting_triggers(Session& s) {
  std::vector<Trigger> triggers;
  Statement row = s.database.prepare(
      "SELECT name, sql FROM sqlite_schema WHERE type = 'trigger' AND sql LIKE '%excluded.%' AND "
      "NOT EXISTS (SELECT 1 FROM sqlite_schema WHERE name = 'excluded' COLLATE NOCASE)");
  while (row.step()) triggers.push_back({row.text(0), to_utf8(row.text(1))});
  return triggers;
}

// SQLite replaces names one by one: all other words are as they were.
std::string with_excluded(std::string_view before, std::string_view after) {
  std::string sql;
  size_t copied = 0;
  Tokens old(before), present(after);
  for (; old && present; old.next(), present.next()) {
    const bool is_row = old.is(kExcluded) && before.substr(old.end()).starts_with('.');
    if (!is_row || present.is(kExcluded)) continue;
    sql.append(after.substr(copied, present.begin() - copied)).append(kExcluded);
    copied = present.end();
  }
  return sql.append(after.substr(copied));
}

int32_t restore_excluded(Session& s, const std::vector<Trigger>& before) {
  std::string drop;
  std::vector<std::string> make_again;
  Statement row = s.database.prepare(
      "SELECT sql FROM sqlite_schema WHERE type = 'trigger' AND name = ? COLLATE NOCASE");
  for (const Trigger& trigger : before) {
    row.reset();
    if (!row.bind(1, trigger.name).step()) continue;
    const std::string present = to_utf8(row.text(0)), right = with_excluded(trigger.sql, present);
    if (right == present) continue;
    drop += "DROP TRIGGER " + quoted(trigger.name) + ";";
    make_again.push_back(right);
  }
  row.reset();
  const int32_t status = s.run(drop.c_str());
  return status ? status : run_stored(s, make_again);
}

// SQLite deletes the rows of a table before it drops it, and with them whatever refers to them: a
// whole table may lose its rows by ON DELETE CASCADE. Where references don't count it doesn't.
int32_t check_references(Session& s, const std::string& schema, std::string_view dropped) {
  int are_checked = 0;
  sqlite3_db_config(s.database.get(), SQLITE_DBCONFIG_ENABLE_FKEY, -1, &are_checked);
  if (!are_checked) return GXE_SUCCESS;
  Statement row = s.database.prepare(
      "SELECT t.name FROM " + quoted(from_utf8(schema)) +
      ".sqlite_schema t, pragma_foreign_key_list(t.name, ?) f WHERE t.type = 'table' AND t.name <> "
      "? COLLATE NOCASE AND f.\"table\" = ? COLLATE NOCASE");
  row.bind(1, std::string_view(schema)).bind(2, dropped).bind(3, dropped);
  if (!row.step()) return row.is_done() ? int32_t{GXE_SUCCESS} : s.dbms_error();
  return s.error(
      GXE_DBMS_ERROR, SQLITE_CONSTRAINT,
      u"the table " + from_utf8(dropped) + u" can't be dropped: " + row.text(0) + u" refers to it");
}

// Without its tables nobody finds the layers of a store any more, or can open it. Its triggers and
// indexes anybody may take away.
int32_t check_dispensable(Session& s, const std::string& table) {
  if (!is_servers(table) && !table.starts_with("MVL_fts_") && table != "MVL_Locks")
    return GXE_SUCCESS;
  return s.error(GXE_DBMS_ERROR, SQLITE_ERROR,
                 from_utf8(table) + u" can't be dropped or altered: the store needs it");
}

// Of "DROP TABLE shop.visits" or "ALTER TABLE visits ...", where SQLite looks for it. Nothing for
// another statement.
int32_t check_changed_table(Session& s, std::string_view sql) {
  Tokens token(sql);
  const bool is_dropped = token.is("DROP");
  if (!is_dropped && !token.is("ALTER")) return GXE_SUCCESS;
  token.next();
  if (!token.is("TABLE")) return GXE_SUCCESS;
  token.next();
  if (token.is("IF")) token.next(), token.next();
  std::string table = unquoted(*token), schema;
  token.next();
  if (*token == ".") {
    token.next();
    schema = std::exchange(table, unquoted(*token));
  }
  for (const std::string& known : schemas_in_order(s)) {
    if (!schema.empty() && !is_same_word(known, schema)) continue;
    Statement row = s.database.prepare("SELECT name FROM " + quoted(from_utf8(known)) +
                                       ".sqlite_schema WHERE name = ? COLLATE NOCASE");
    if (!row.bind(1, std::string_view(table)).step()) continue;
    const int32_t refused = check_dispensable(s, to_utf8(row.text(0)));
    return refused || !is_dropped ? refused : check_references(s, known, table);
  }
  return GXE_SUCCESS;
}

}  // namespace

int32_t check_references(Session& s, std::u16string_view dropped) {
  return check_references(s, "main", to_utf8(dropped));
}

// Into which triggers may write. Not of a query, and not for this connection alone.
static bool makes_table(std::string_view sql) {
  if (!is_same_word(sql.substr(0, 6), "CREATE")) return false;
  const DefinedTable table = defined_table(sql);
  return !table.columns.empty() && !table.is_temporary &&
         (table.schema.empty() || is_same_word(table.schema, "main"));
}

static bool makes_trigger(std::string_view sql) {
  if (!is_same_word(sql.substr(0, 6), "CREATE")) return false;
  const DefinedName made(sql);
  return made.is("TRIGGER") && !made.is_temporary();
}

bool changes_schema(std::string_view sql) {
  Tokens first(sql);
  while (first && *first == ";") first.next();
  const std::string_view statement = sql.substr(first.begin());
  return first.is("ALTER") || first.is("DROP") || makes_table(statement) ||
         makes_trigger(statement);
}

int32_t past_refusals(Session& s, const std::function<int32_t()>& change) {
  return past_unreadable(s, [&] { return past_collations(s, change); });
}

// SQLite writes the new name of a table also where a trigger says `excluded`, which then keeps old
// values.
int32_t run_change(Session& s, const std::function<int32_t()>& change, std::string_view words) {
  const OthersNames named(s);
  const ClientsTriggers clients(s, words);
  int32_t status = clients.show();
  const std::vector<Trigger> triggers = upserting_triggers(s);
  if (!status) status = past_refusals(s, change);
  if (!status) status = restore_excluded(s, triggers);
  if (!status) status = clients.fit();
  if (!status) status = named.follow(s);
  return status ? status : run_own_triggers_first(s);
}

int32_t change_schema(Session& s, const std::function<int32_t()>& change, std::string_view sql) {
  if (makes_trigger(sql))
    return s.whole([&] {
      const int32_t status = change();
      return status ? status : run_own_triggers_first(s);
    });
  if (Tokens(sql).is("CREATE"))
    return s.whole([&] { return run_change(s, change, defined_table(sql).name); });
  return s.alone([&] {
    if (int32_t refused = check_changed_table(s, sql)) return refused;
    const std::vector<Known> tables = known_tables(s), all = all_tables(s);
    const std::vector<HistoryColumns> histories = columns_of_histories(s);
    std::vector<std::vector<KnownColumn>> columns;
    for (const auto& [catalogue, field] : kNamedColumns)
      columns.push_back(known_columns(s, std::string(catalogue), std::string(field)));
    int32_t status = keep_row_ids(s, [&] { return run_change(s, change, sql); });
    // SQLite itself refuses what the triggers of branches could not bear.
    if (status && s.error_message.starts_with(u"error in trigger kob_branch_"))
      status = GXE_NOT_ON_MULTIVERSION;
    if (!status) status = follow_tables(s, tables);
    if (!status) status = follow_locks(s, all);
    if (!status) status = check_histories(s, histories);
    if (!status) status = rename_history_columns(s, ChangedBy::kClient);
    size_t i = 0;
    for (const auto& [catalogue, field] : kNamedColumns)
      if (!status)
        status = follow_columns(s, std::string(catalogue), std::string(field), columns[i++]);
    s.layers.forget();
    if (!status) status = forget_lost_columns(s);
    if (!status) status = follow_versioned_tables(s);
    if (!status) status = follow_archives(s);
    return status ? status : renew_fulltext(s);
  });
}

}  // namespace kob::store
