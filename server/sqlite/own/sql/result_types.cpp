// The types of what a client's statement computes. SQLite tells those of a table's columns alone.
#include <algorithm>
#include <string_view>
#include <utility>

#include "own/database/columns.h"
#include "own/sql/expression_types.h"
#include "own/sql/known_tables.h"
#include "own/streams/client_statements.h"
#include "own/tables/view_expressions.h"
#include "own/tables/whole_numbers.h"
#include "server/store/database/sql_tokens.h"

namespace kob::store {

// What was found for a statement, as long as nothing can have changed.
struct ResultTypes {
  int num_times = -1;  // that SQLite has prepared it anew: its views are what they were then
  bool unites = false, shows_union = false;
  int64_t stamp = -1;  // of the types that columns have
  std::vector<DeclaredType> markers, types;
};

namespace {

constexpr DeclaredType kDeclared{0, 0}, kText{GX_STRING_TYPE, 65535};

bool has_origin(const Statement& statement, int column) {
  return sqlite3_column_table_name(statement.get(), column) != nullptr;
}

// SQLite has no type for what PRAGMA tells. One value alone is a number but for these.
DeclaredType type_of_pragma(std::string_view sql, int num_columns) {
  constexpr std::string_view kTexts[] = {"journal_mode", "encoding",        "integrity_check",
                                         "quick_check",  "compile_options", "locking_mode"};
  Tokens word(sql);
  if (!word.is("PRAGMA") || num_columns != 1) return kText;
  word.next();
  const std::string_view first = *word;
  word.next();
  if (*word == ".") word.next();  // behind the name of a file
  const auto is_named = [&](std::string_view name) {
    return is_same_word(first, name) || word.is(name);
  };
  return std::ranges::any_of(kTexts, is_named) ? kText : DeclaredType{GX_INT64_TYPE, 0};
}

// Of a column that SQLite declares like that of the first SELECT, when they have something else in
// common.
DeclaredType type_of_union(Session& s, const Statement& statement, int column,
                           const DeclaredType& type) {
  const DeclaredType first =
      type_of_column(s, statement.origin(column), statement.declaration(column));
  return !type.kob_type || first == type ? kDeclared : type;
}

std::vector<DeclaredType> find_types(Session& s, const Statement& statement,
                                     const std::vector<DeclaredType>& markers, bool has_union) {
  const std::string sql = statement.prepared().sqlites_sql();
  const SqlStatement tree(sql);
  const AsItStands questions(s);
  std::vector<DeclaredType> found = ExpressionTypes(s, tree, markers).of_result(), types;
  const int count = statement.num_columns();
  if (found.size() != static_cast<size_t>(count))
    found.assign(static_cast<size_t>(count), type_of_pragma(sql, count));
  for (int i = 0; i < count; ++i) {
    const DeclaredType type = found[static_cast<size_t>(i)];
    if (statement.declaration(i)) {
      types.push_back(has_union && tree.is_whole() ? type_of_union(s, statement, i, type)
                                                   : kDeclared);
    } else if (has_origin(statement, i) && !(tree.is_whole() && type.kob_type)) {
      types.push_back(type_of_column(s, statement.origin(i), ""));
    } else {
      types.push_back(type.kob_type ? type : kText);
    }
  }
  return types;
}

// Does it bring rows together that may have other types?
bool has_union(Session& s, const Statement& statement, bool is_own_sql) {
  ResultTypes now;
  now.num_times = sqlite3_stmt_status(statement.get(), SQLITE_STMTSTATUS_REPREPARE, 0);
  std::shared_ptr<const ResultTypes>& known = statement.prepared().types;
  if (!known || known->num_times != now.num_times) {
    now.unites = unites(statement.sql());
    now.shows_union = shows_union(s, statement.prepared().reads);
    if (s.database.has_failure()) return false;  // which the command tells
    known = std::make_shared<const ResultTypes>(std::move(now));
  }
  // The server's own bring rows of one table together.
  return (is_own_sql && known->unites) || known->shows_union;
}

}  // namespace

std::vector<DeclaredType> computed_types(Session& s, const Statement& statement,
                                         const std::vector<DeclaredType>& markers,
                                         bool is_own_sql) {
  const int count = statement.num_columns();
  bool is_computed = false;
  for (int i = 0; i < count; ++i) is_computed |= !statement.declaration(i);
  const bool is_united = count && has_union(s, statement, is_own_sql);
  if (!is_computed && !is_united) return {};
  const int64_t stamp = stamp_of_types(s);
  std::shared_ptr<const ResultTypes>& known = statement.prepared().types;
  if (!known || known->stamp != stamp || known->markers != markers) {
    ResultTypes found = known ? *known : ResultTypes();
    found.stamp = stamp;
    found.markers = markers;
    found.types = find_types(s, statement, markers, is_united);
    known = std::make_shared<const ResultTypes>(std::move(found));
  }
  return known->types;
}

}  // namespace kob::store
