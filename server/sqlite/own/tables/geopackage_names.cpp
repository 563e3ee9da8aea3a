#include "own/tables/geopackage_names.h"

#include <utility>

#include "own/database/stored_sql.h"
#include "own/tables/schema_changes.h"
#include "server/store/database/sql_tokens.h"
#include "server/store/session/names.h"
#include "server/store/tables/columns_of_table.h"
#include "server/store/tables/relations.h"

namespace kob::store {
namespace {

using Names = std::pair<std::u16string, std::u16string>;  // before and now

std::vector<std::u16string> names_of_columns(Session& s, std::u16string_view table) {
  std::vector<std::u16string> names;
  for (ColumnOfTable& column : columns_of(s, table)) names.push_back(std::move(column.name));
  return names;
}

// Those of the GeoPackage itself and of its extensions that have such a field.
std::vector<std::string> catalogues_with(Session& s, const char* field) {
  std::vector<std::string> catalogues;
  Statement row = s.database.prepare(
      "SELECT name FROM sqlite_schema t WHERE type = 'table' AND name LIKE 'gpkg\\_%' ESCAPE '\\' "
      "AND EXISTS (SELECT 1 FROM pragma_table_info(t.name) WHERE name = 'table_name') AND EXISTS "
      "(SELECT 1 FROM pragma_table_info(t.name) WHERE name = ?)");
  row.bind(1, std::string_view(field));
  while (row.step()) catalogues.push_back(quoted(row.text(0)));
  return catalogues;
}

template <class... Values>
int32_t change(Session& s, const std::string& sql, const Values&... values) {
  Statement statement = s.database.prepare(sql);
  if (!statement.ok()) return s.dbms_error();
  int place = 0;
  (statement.bind(++place, std::u16string_view(values)), ...);
  return statement.run() ? GXE_SUCCESS : s.dbms_error();
}

int32_t rename_entries(Session& s, const Names& table) {
  for (const std::string& catalogue : catalogues_with(s, "table_name"))
    if (int32_t status = change(
            s, "UPDATE " + catalogue + " SET table_name = ?2 WHERE table_name = ?1 COLLATE NOCASE",
            table.first, table.second))
      return status;
  // What people are shown is the name, too, unless somebody has chosen another text.
  return change(s,
                "UPDATE gpkg_contents SET identifier = ?2 WHERE table_name = ?2 AND identifier = "
                "?1 COLLATE NOCASE",
                table.first, table.second);
}

int32_t rename_column_entries(Session& s, const std::u16string& table, const Names& column) {
  for (const std::string& catalogue : catalogues_with(s, "column_name"))
    if (int32_t status = change(s,
                                "UPDATE " + catalogue +
                                    " SET column_name = ?3 WHERE table_name = ?1 COLLATE NOCASE "
                                    "AND column_name = ?2 COLLATE NOCASE",
                                table, column.first, column.second))
      return status;
  return GXE_SUCCESS;
}

int32_t drop_entries(Session& s, const std::u16string& table) {
  for (const std::string& catalogue : catalogues_with(s, "table_name"))
    if (int32_t status =
            change(s, "DELETE FROM " + catalogue + " WHERE table_name = ? COLLATE NOCASE", table))
      return status;
  return GXE_SUCCESS;
}

std::u16string index_of(std::u16string_view table, std::u16string_view column) {
  return (u"rtree_" + std::u16string(table) + u"_").append(column);
}

std::string text_in_sql(const std::u16string& text) {
  std::string sql = "'";
  for (const char letter : to_utf8(text)) sql.append(letter == '\'' ? 2 : 1, letter);
  return sql + "'";
}

// Triggers get another name by being made anew. Some have the table's name as a text, too, in which
// SQLite has not changed it.
int32_t rename_triggers(Session& s, const Names& table, const std::u16string& from,
                        const std::u16string& to) {
  const std::string text_before = text_in_sql(table.first), text_now = text_in_sql(table.second);
  std::string drop;
  std::vector<std::string> make_again;
  Statement row = s.database.prepare(
      "SELECT name, sql FROM sqlite_schema WHERE type = 'trigger' AND tbl_name = ?1 COLLATE NOCASE "
      "AND substr(name, 1, length(?2)) = ?2 COLLATE NOCASE");
  row.bind(1, table.second).bind(2, from);
  while (row.step()) {
    const std::u16string name = row.text(0);
    const std::string sql = to_utf8(row.text(1));
    Tokens token(sql);
    while (token && !token.is("TRIGGER")) token.next();
    token.next();
    std::string made = "CREATE TRIGGER " + quoted(to + name.substr(from.size()));
    size_t copied = token.end();
    for (; token; token.next())
      if (*token == text_before) {
        made.append(sql, copied, token.begin() - copied).append(text_now);
        copied = token.end();
      }
    make_again.push_back(made.append(sql, copied));
    drop += "DROP TRIGGER " + quoted(name) + ";";
  }
  row.reset();
  const int32_t status = s.run(drop.c_str());
  return status ? status : run_stored(s, make_again);
}

int32_t rename_index(Session& s, const Names& table, const Names& column) {
  const std::u16string from = index_of(table.first, column.first),
                       to = index_of(table.second, column.second);
  if (from == to || !exists(s, from)) return GXE_SUCCESS;
  const std::string rename = "ALTER TABLE " + quoted(from) + " RENAME TO " + quoted(to);
  const int32_t status = past_refusals(s, [&] { return s.run(rename.c_str()); });
  return status ? status : rename_triggers(s, table, from + u"_", to + u"_");
}

}  // namespace

GeoPackageNames::GeoPackageNames(Session& s) {
  if (!exists(s, u"gpkg_contents")) return;
  Statement row = s.database.prepare(
      "SELECT name, rootpage FROM sqlite_schema WHERE type = 'table' AND name COLLATE NOCASE IN "
      "(SELECT table_name FROM gpkg_contents)");
  while (row.step()) tables_.push_back({row.text(0), row.number(1), {}});
  for (Table& table : tables_) table.columns = names_of_columns(s, table.name);
}

int32_t GeoPackageNames::follow(Session& s) const {
  if (tables_.empty()) return GXE_SUCCESS;
  // The entries of a table point to each other.
  if (int32_t status = s.run("PRAGMA defer_foreign_keys = ON")) return status;
  const auto find = [&](const Table& table) -> std::u16string {
    // Another one may have moved to the page of one that was dropped.
    Statement row = s.database.prepare(
        "SELECT name FROM sqlite_schema WHERE type = 'table' AND (name = ?1 OR rootpage = ?2 AND "
        "name COLLATE NOCASE NOT IN (SELECT table_name FROM gpkg_contents)) ORDER BY name <> ?1");
    return row.bind(1, table.name).bind(2, table.page).step() ? row.text(0) : u"";
  };
  for (const Table& table : tables_) {
    const Names name = {table.name, find(table)};
    int32_t status = GXE_SUCCESS;
    if (name.second.empty()) {
      status = drop_entries(s, table.name);
      for (const std::u16string& column : table.columns)
        if (const std::u16string index = index_of(table.name, column); !status && exists(s, index))
          status = s.run(("DROP TABLE " + quoted(index)).c_str());
      if (status) return status;
      continue;
    }
    if (name.first != name.second) {
      status = rename_entries(s, name);
      const std::u16string counts[] = {u"trigger_insert_feature_count_",
                                       u"trigger_delete_feature_count_"};
      for (const std::u16string& count : counts)
        if (!status) status = rename_triggers(s, name, count + name.first, count + name.second);
    }
    const std::vector<std::u16string> columns = names_of_columns(s, name.second);
    // A table that has lost a column has renamed none.
    for (size_t i = 0; i < columns.size() && columns.size() == table.columns.size(); ++i) {
      const Names column = {table.columns[i], columns[i]};
      if (!status && column.first != column.second)
        status = rename_column_entries(s, name.second, column);
      if (!status) status = rename_index(s, name, column);
    }
    if (status) return status;
  }
  return GXE_SUCCESS;
}

bool has_foreign_geometries(Session& s, std::u16string_view table, std::u16string_view column) {
  constexpr struct {
    const char16_t* name;
    const char *table, *column;
  } kCatalogues[] = {{u"gpkg_geometry_columns", "table_name", "column_name"},
                     {u"geometry_columns", "f_table_name", "f_geometry_column"}};
  for (const auto& catalogue : kCatalogues) {
    if (!exists(s, catalogue.name)) continue;
    Statement row =
        s.database.prepare("SELECT 1 FROM " + quoted(catalogue.name) + " WHERE " + catalogue.table +
                           " = ? COLLATE NOCASE AND " + catalogue.column + " = ? COLLATE NOCASE");
    if (row.ok() && row.bind(1, table).bind(2, column).step()) return true;
  }
  return false;
}

}  // namespace kob::store
