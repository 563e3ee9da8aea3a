#include "server/store/tables/relations.h"

#include <algorithm>
#include <map>
#include <set>

#include "own/database/stored_sql.h"
#include "own/session/catalogue.h"
#include "own/sql/sql_edits.h"
#include "own/sql/sql_tree.h"
#include "own/tables/schema_changes.h"
#include "own/tables/table_definition.h"
#include "server/store/database/sql_tokens.h"

namespace kob::store {

std::optional<Relation> find_relation(Session& s, std::u16string_view name) {
  Statement row = s.database.prepare(
      "SELECT name, type = 'view' FROM sqlite_schema WHERE type IN ('table', 'view') AND name = ? "
      "COLLATE NOCASE");
  if (!row.bind(1, name).step()) return {};
  const bool is_view = row.number(1) != 0;
  return Relation{row.text(0), is_view, false, false, is_view ? "VIEW" : "TABLE"};
}

// Each definition of a stream asks, and SQLite would look through the names of all that is there.
bool exists(Session& s, std::u16string_view table) {
  return s.existing_tables.get(s, table, [&] {
    Statement row = s.database.prepare("SELECT 1 FROM sqlite_schema WHERE name = ? COLLATE NOCASE");
    return row.ok() && row.bind(1, table).step();
  });
}

// Whoever may open the file may do everything with it, but views can't be written. So everybody has
// what somebody else could hand him.
bool may_read(Session& /* s */, std::u16string_view /* table */) {
  return true;
}
bool may_fill(Session& /* s */, std::u16string_view /* table */, std::u16string_view /* column */) {
  return true;
}
int32_t permissions_on(Session& s, std::u16string_view table) {
  constexpr int32_t kSelect = 0x2, kAll = 0x1e;
  Statement row = s.database.prepare(
      "SELECT type = 'view' FROM sqlite_schema WHERE type IN ('table', 'view') AND name = ? "
      "COLLATE NOCASE");
  if (!row.bind(1, table).step()) return 0;
  return row.number(0) || s.database.is_read_only() ? kSelect : kAll;
}

// The tables in which virtual ones keep what they hold. PRAGMA table_list tells them, too, but
// prepares all views for that: some that are made of each other take it hours.
static std::set<std::string, LessIgnoringCase> list_insides(Session& s) {
  static const auto& kInsides = *new std::map<std::string_view, std::vector<const char*>>{
      {"fts3", {"content", "docsize", "segdir", "segments", "stat"}},
      {"fts4", {"content", "docsize", "segdir", "segments", "stat"}},
      {"fts5", {"config", "content", "data", "docsize", "idx"}},
      {"rtree", {"node", "parent", "rowid"}},
      {"rtree_i32", {"node", "parent", "rowid"}},
      {"geopoly", {"node", "parent", "rowid"}}};
  std::set<std::string, LessIgnoringCase> names;
  Statement row = s.database.prepare(
      "SELECT name, sql FROM sqlite_schema WHERE type = 'table' AND sql LIKE 'CREATE VIRTUAL %'");
  while (row.step()) {
    Tokens module(row.bytes(1));  // CREATE VIRTUAL TABLE name USING module
    for (int i = 0; i < 5; ++i) module.next();
    for (const auto& [name, endings] : kInsides)
      for (const char* ending : endings)
        if (module.is(name)) names.insert(std::string(row.bytes(0)) + "_" + ending);
  }
  return names;
}

// Names with "kob_" and "MVL_fts_" are the server's own, as is the view of its formats.
std::vector<std::u16string> list_relations(Session& s, int32_t privileges) {
  constexpr int32_t kSelect = 0x2;  // the one that views give
  const auto insides = list_insides(s);
  std::vector<std::u16string> names;
  Statement row = s.database.prepare(
      "SELECT name FROM sqlite_schema WHERE type IN ('table', 'view') AND name NOT GLOB 'kob_*' "
      "AND name NOT GLOB 'sqlite_*' AND name NOT GLOB 'MVL_fts_*' AND name <> 'MVL_Locks' AND "
      "(type <> 'view' OR ? AND sql NOT GLOB '* FROM kob_formats') ORDER BY name");
  row.bind(1, int64_t{(privileges & kSelect) != 0});
  while (row.step())
    if (!insides.contains(std::string(row.bytes(0)))) names.push_back(row.text(0));
  return names;
}

// SQLite empties a table at once when no trigger has to see its rows. So the spatial indexes are
// made anew, and their triggers wait meanwhile.
int32_t empty_table(Session& s, std::u16string_view table) {
  std::string before;
  std::vector<std::string> after;
  Statement indexes = ask_catalogue(
      s,
      "SELECT type, name, sql FROM kob_layers, sqlite_schema WHERE table_name = ? AND type IN "
      "('table', 'view', 'trigger') AND name IN ('kob_index_' || layer_id, 'kob_delete_' || "
      "layer_id) ORDER BY type");
  if (indexes.ok()) {
    indexes.bind(1, table);
    while (indexes.step()) {
      before += "DROP " + to_utf8(indexes.text(0)) + " " + quoted(indexes.text(1)) + ";";
      after.push_back(to_utf8(indexes.text(2)));
    }
    indexes.reset();
  }
  const int32_t status = s.run((before + "DELETE FROM " + quoted(table)).c_str());
  return status ? status : run_stored(s, after);
}

int32_t rename_relation(Session& s, const std::u16string& from, const std::u16string& to) {
  if (const auto found = find_relation(s, from); found && found->is_view)
    return s.error(GXE_NOT_ON_A_VIEW, SQLITE_ERROR,
                   u"SQLite renames no view; delete it and create it under the other name");
  const auto alter = [&](std::u16string_view old_name, std::u16string_view new_name) {
    const std::string sql = "ALTER TABLE " + quoted(old_name) + " RENAME TO " + quoted(new_name);
    return run_change(s, [&] { return s.run(sql.c_str()); });
  };
  // To SQLite a name in other letters is the same name, which is taken.
  constexpr char16_t kBetween[] = u"kob_renamed";
  const bool is_same = is_same_word(to_utf8(from), to_utf8(to));
  if (!is_same && exists(s, to)) return GXE_TABLE_EXISTS;
  int32_t status = is_same ? alter(from, kBetween) : alter(from, to);
  if (!status && is_same) status = alter(kBetween, to);
  return status;
}

namespace {

// "CREATE VIEW v (number) AS SELECT id" shows a column that the query alone calls "id".
std::string query_with_names(const std::string& sql) {
  const std::string query = query_of_view(sql);
  const SqlStatement view(sql);
  const std::vector<std::string_view>& names = view.columns();
  if (names.empty()) return query;
  const std::vector<SqlSelect::Item>& items = view.query().selects.front()->items;
  const bool has_star = std::ranges::any_of(items, [](const SqlSelect::Item& item) {
    return item.value.kind == SqlExpression::Kind::kStar;
  });
  if (has_star || items.size() != names.size() || Tokens(view.query().text).is("VALUES")) {
    std::string all;
    for (const std::string_view name : names) add_to(all, std::string(name));
    return "WITH kob_named (" + all + ") AS (" + query + "\n) SELECT * FROM kob_named";
  }
  SqlEdits edits(sql);
  for (size_t i = 0; i < items.size(); ++i) {
    if (items[i].name.empty())
      edits.surround(items[i].value.text, "", " AS " + std::string(names[i]));
    else
      edits.replace(items[i].name, std::string(names[i]));
  }
  return query_of_view(edits.text());
}

}  // namespace

std::optional<std::string> query_of_relation(Session& s, std::u16string_view view) {
  Statement row = s.database.prepare(
      "SELECT sql FROM sqlite_schema WHERE type = 'view' AND name = ? COLLATE NOCASE");
  if (!row.bind(1, view).step()) return std::nullopt;
  return query_with_names(std::string(row.bytes(0)));
}

std::u16string find_marked_view(Session& s, const std::string& comment) {
  Statement row =
      s.database.prepare("SELECT name FROM sqlite_schema WHERE type = 'view' AND instr(sql, ?)");
  return row.bind(1, comment).step() ? row.text(0) : u"";
}

// Its triggers go with it.
int32_t replace_view(Session& s, std::u16string_view view, const std::string& query) {
  std::vector<std::string> triggers;
  Statement row = s.database.prepare(
      "SELECT sql FROM sqlite_schema WHERE type = 'trigger' AND tbl_name = ? COLLATE NOCASE");
  row.bind(1, view);
  while (row.step()) triggers.push_back(to_utf8(row.text(0)));
  row.reset();
  const std::string name = quoted_table(view);
  const int32_t status =
      s.run(("DROP VIEW " + name + "; CREATE VIEW " + name + " AS " + query).c_str());
  return status ? status : run_stored(s, triggers);
}

}  // namespace kob::store
