/*
 * Builds, from the CREATE VIEW text in a schema, what stands behind a view's name in a WITH list,
 * and puts such a list in front of a statement. Views of main come from a list in the session,
 * which holds as long as the version of the tables does; those of other schemas are read anew each
 * time. The list also notes whether a view unites several SELECTs, so that this is asked of its
 * text once. Callers hold the list by a shared pointer, so it may be replaced while they read it.
 */
#include "own/tables/view_expressions.h"

#include <algorithm>
#include <memory>
#include <utility>

#include "own/sql/own_file.h"
#include "own/tables/table_definition.h"
#include "server/store/database/condition.h"
#include "server/store/database/sql_tokens.h"

namespace kob::store {
namespace {

// "CREATE VIEW name (a, b) AS ...", as the schema has it.
bool names_its_columns(std::string_view sql) {
  // The schema has the text without TEMP, IF NOT EXISTS or a schema's name, so three tokens
  // (CREATE, VIEW, the name) lead to the parenthesis.
  Tokens token(sql);
  for (int i = 0; i < 3; ++i) token.next();
  return token.is("(");
}

// "*" finds a column more in a table whose rows are those of a state. So the columns of the view
// are chosen by their names.
std::string expression(Session& s, const FoundTable& view, const std::string& sql) {
  std::string columns;
  Statement column = s.database.prepare("SELECT name FROM pragma_table_info(?, ?)");
  column.bind(1, std::string_view(view.name)).bind(2, std::string_view(view.schema));
  while (column.step()) add_to(columns, quoted(column.text(0)));
  if (columns.empty()) return "";  // what it shows is gone
  const std::string query = piece_of_sql(from_utf8(query_of_view(sql)));
  // The line break ends a "--" comment at the end of the query, which would swallow the
  // parenthesis.
  return names_its_columns(sql) ? " (" + columns + ") AS (" + query + "\n)"
                                : " AS (SELECT " + columns + " FROM (" + query + "\n))";
}

// SQLite takes a name in four kinds of quotes.
std::u16string letters_of(std::string_view name) {
  const std::string_view quotes = "\"`'[";
  if (name.size() < 2 || quotes.find(name[0]) == quotes.npos) return from_utf8(name);
  std::string letters;
  for (size_t i = 1; i + 1 < name.size(); ++i) {
    letters += name[i];
    // A doubled quote stands for one: "a""b" gives a"b. Brackets have no such rule.
    i += name[0] != '[' && name[i] == name[0];
  }
  return from_utf8(letters);
}

}  // namespace

std::u16string table_in_sql(std::string_view schema, std::string_view table) {
  return schema.empty() || is_same_word(letters_of(schema), u"main") ? letters_of(table) : u"";
}

// SQLite has one list of them for the whole statement.
std::string with_expressions(const std::string& expressions, const std::string& statement) {
  Tokens first(statement);
  // `expressions` must begin with WITH itself. "WITH RECURSIVE a AS ..." loses its two words and
  // follows behind a comma; SQLite lets an expression name itself without RECURSIVE.
  if (!first.is("WITH")) return expressions + " " + statement;
  first.next();
  if (first.is("RECURSIVE")) first.next();
  return expressions + ", " + statement.substr(first.begin());
}

using ViewExpressions = std::shared_ptr<const std::vector<ViewExpression>>;

static ViewExpressions view_expressions(Session& s) {
  const int64_t version = s.database.version_of_tables();
  // A version below 0 must not match the -1 that a broken read leaves below.
  if (version == s.views_schema && version >= 0) return s.views;
  std::vector<ViewExpression> views;
  // The server's own mean the rows of the file.
  Statement row = s.database.prepare(
      "SELECT name, sql FROM main.sqlite_schema WHERE type = 'view' AND name NOT GLOB 'kob_*'");
  while (row.step())
    views.push_back({row.text(0), std::string(row.bytes(1)), unites(row.bytes(1)), std::nullopt});
  s.views_schema = row.code() == SQLITE_DONE ? version : -1;
  return s.views = std::make_shared<const std::vector<ViewExpression>>(std::move(views));
}

bool unites(std::string_view sql) {
  constexpr std::string_view kWords[] = {"UNION", "EXCEPT", "INTERSECT", "VALUES"};
  // Goes into parentheses too, so a UNION in a subquery counts.
  for (Tokens token(sql); token; token.next())
    if (std::ranges::any_of(kWords, [&](auto word) { return token.is(word); })) return true;
  return false;
}

bool shows_union(Session& s, const std::vector<std::string>& tables) {
  if (tables.empty()) return false;
  const auto is_read = [&](std::string_view view) {
    return std::ranges::find(tables, view) != tables.end();
  };
  // Only a view's own text is judged. Where it reads another one that unites, `tables` must name
  // that one as well.
  const ViewExpressions views = view_expressions(s);
  for (const ViewExpression& view : *views)
    if (view.has_union && is_read(to_utf8(view.name))) return true;
  Statement own =
      s.database.prepare("SELECT name, sql FROM temp.sqlite_schema WHERE type = 'view'");
  while (own.step())
    if (is_read(own.bytes(0)) && unites(own.bytes(1))) return true;
  return false;
}

std::string view_expression(Session& s, const FoundTable& view) {
  if (!is_same_word(view.schema, "main")) {
    Statement other = s.database.prepare("SELECT sql FROM " + quoted(from_utf8(view.schema)) +
                                         ".sqlite_schema WHERE type = 'view' AND name = ? COLLATE "
                                         "NOCASE");
    return other.bind(1, std::string_view(view.name)).step()
               ? expression(s, view, std::string(other.bytes(0)))
               : "";
  }
  const ViewExpressions views = view_expressions(s);
  for (const ViewExpression& each : *views) {
    if (!is_same_name(each.name, from_utf8(view.name))) continue;
    // An empty answer is kept too, and not sought again while this list lasts.
    if (!each.sql) each.sql = expression(s, view, each.definition);
    return *each.sql;
  }
  return {};
}

std::string view_expression(Session& s, std::u16string_view view) {
  // SQLite looks for a bare name in temp before main, so a temporary view hides one of the file.
  const std::string name = to_utf8(view), own = view_expression(s, {"temp", name});
  return own.empty() ? expression_with_file(s, {"main", name}) : own;
}

}  // namespace kob::store
