#include "own/sql/returned_types.h"

#include <algorithm>

#include "own/database/columns.h"
#include "own/database/numbers_in_sql.h"
#include "own/sql/column_owners.h"
#include "own/sql/known_tables.h"
#include "own/sql/sql_edits.h"
#include "own/sql/sql_tree.h"
#include "own/sql/worded_text.h"

namespace kob::store {

// Dates and UUIDs were made what they are compared with, and need no type. What SQLite doesn't know
// for a column may be null.
static std::string with_type(std::string_view name, std::string_view declaration) {
  const bool is_number = !declaration.empty() && numbers_in(declaration).kob_type,
             is_text = !declaration.empty() && has_letters(type_of(declaration).kob_type) &&
                       !holds_texts_of_dates(declaration);
  return is_number || is_text
             ? "CAST(" + std::string(name) + (is_number ? " AS numeric)" : " AS text)")
             : "ifnull(" + std::string(name) + ", NULL)";
}

std::string with_returned_types(Session& s, const WordedText& text) {
  if (!has_letters_of(text.sql(), "returning")) return {};
  const SqlStatement& statement = text.tree();
  if (!statement.is_whole() || statement.verb() == "SELECT" || statement.verb() == "CREATE")
    return {};
  const SqlSelect& rows = *statement.query().selects[0];
  ColumnOwners owners(s, text);
  const std::vector<DeclaredColumn> columns = declared_columns(s, name_of(rows.tables[0]), true);
  SqlEdits edits(text.sql());
  const auto look_at = [&](const SqlExpression& e) {
    if (e.kind != SqlExpression::Kind::kName) return;
    const SqlSelect* select = e.scope;
    while (select && select != &rows && owners.in(*select, e.word).empty())
      select = around(*select);
    const auto column = std::ranges::find_if(columns, [&](const DeclaredColumn& one) {
      return is_same_word(one.name, unquoted(column_in(e.word)));
    });
    if (select == &rows && column != columns.end())
      edits.replace(e.word, with_type(e.word, column->declaration));
  };
  visit(statement, [&](const SqlExpression& e) {
    if (std::ranges::any_of(rows.items, [&](const SqlSelect::Item& item) {
          return &e != &item.value && is_within(e.text, item.value.text);
        }))
      look_at(e);
  });
  if (edits.empty()) return {};
  edits.keep_names(statement.query());
  return edits.text();
}

}  // namespace kob::store
