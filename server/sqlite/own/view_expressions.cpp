#include "own/view_expressions.h"

#include <utility>

#include "own/table_definition.h"
#include "server/store/database/condition.h"
#include "server/store/database/sql_tokens.h"

namespace kob::store {
namespace {

// "CREATE VIEW name (a, b) AS ...", as the schema has it.
bool names_its_columns(std::string_view sql) {
  Tokens token(sql);
  for (int i = 0; i < 3; ++i) token.next();
  return token.is("(");
}

// "*" finds a column more in a table whose rows are those of a state. So the columns of the view
// are chosen by their names.
std::string expression(Session& s, const std::u16string& view, const std::string& sql) {
  std::string columns;
  for (const ColumnOfTable& column : columns_of(s, view)) add_to(columns, quoted(column.name));
  if (columns.empty()) return "";  // what it shows is gone
  const std::string query = piece_of_sql(from_utf8(query_of_view(sql)));
  return names_its_columns(sql)
             ? quoted(view) + " (" + columns + ") AS (" + query + "\n)"
             : quoted(view) + " AS (SELECT " + columns + " FROM (" + query + "\n))";
}

}  // namespace

const std::vector<ViewExpression>& view_expressions(Session& s) {
  const int64_t version = s.database.version_of_tables();
  if (version == s.views_schema && version >= 0) return *s.views;
  std::vector<ViewExpression> views;
  // The server's own mean the rows of the file.
  Statement row = s.database.prepare(
      "SELECT name, sql FROM main.sqlite_schema WHERE type = 'view' AND name NOT GLOB 'kob_*'");
  while (row.step()) {
    std::string sql = expression(s, row.text(0), std::string(row.bytes(1)));
    if (!sql.empty()) views.push_back({row.text(0), std::move(sql)});
  }
  s.views_schema = row.code() == SQLITE_DONE ? version : -1;
  s.views = std::make_shared<const std::vector<ViewExpression>>(std::move(views));
  return *s.views;
}

}  // namespace kob::store
