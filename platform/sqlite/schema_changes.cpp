#include "platform/sqlite/schema_changes.h"

#include <vector>

#include "platform/sqlite/session.h"
#include "platform/sqlite/tables.h"

namespace kob::sqlite {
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
    while (row.ok() && row.step()) tables.push_back({row.text(0), row.number(1)});
  }
  return tables;
}

// A column with shapes, by its place in the table.
struct ShapeColumn {
  int64_t layer, place;
  std::u16string name;
};
std::vector<ShapeColumn> shape_columns(Session& s) {
  std::vector<ShapeColumn> columns;
  Statement row = s.database.prepare(
      "SELECT layer_id, cid, name FROM kob_layers, pragma_table_info(table_name) WHERE name = "
      "spatial_column COLLATE NOCASE");
  while (row.ok() && row.step()) columns.push_back({row.number(0), row.number(1), row.text(2)});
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

int32_t follow_columns(Session& s, const std::vector<ShapeColumn>& before) {
  Statement update = s.database.prepare(
      "UPDATE kob_layers SET spatial_column = i.name FROM pragma_table_info(table_name) i WHERE "
      "layer_id = ? AND i.cid = ? AND NOT EXISTS (SELECT 1 FROM pragma_table_info(table_name) "
      "WHERE name = ? COLLATE NOCASE)");
  for (const ShapeColumn& column : before) {
    if (!update.ok()) break;
    update.reset();
    if (!update.bind(1, column.layer).bind(2, column.place).bind(3, column.name).run())
      return s.dbms_error();
  }
  s.layers.clear();
  return GXE_SUCCESS;
}

}  // namespace

bool changes_schema(std::string_view sql) {
  for (;;) {
    sql.remove_prefix(std::min(sql.find_first_not_of(" \t\r\n\f;"), sql.size()));
    const bool is_line = sql.starts_with("--");
    if (!is_line && !sql.starts_with("/*")) break;
    const size_t end = sql.find(is_line ? "\n" : "*/", 2);
    if (end == sql.npos) return false;
    sql.remove_prefix(end + (is_line ? 1 : 2));
  }
  return sqlite3_strnicmp(sql.data(), "ALTER", 5) == 0 ||
         sqlite3_strnicmp(sql.data(), "DROP", 4) == 0;
}

int32_t run_schema_change(Session& s, Cursor& cursor) {
  return s.whole([&] {
    const std::vector<Known> tables = known_tables(s);
    const std::vector<ShapeColumn> columns = shape_columns(s);
    int32_t status = cursor.run(s);
    if (!status) status = follow_tables(s, tables);
    return status ? status : follow_columns(s, columns);
  });
}

}  // namespace kob::sqlite
