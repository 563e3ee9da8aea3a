#include "own/sql/returned_types.h"

#include <algorithm>
#include <vector>

#include "own/database/columns.h"
#include "own/database/numbers_in_sql.h"
#include "own/sql/column_owners.h"
#include "own/sql/known_tables.h"
#include "own/sql/sql_edits.h"
#include "own/sql/sql_tree.h"
#include "own/sql/worded_text.h"

namespace kob::store {
namespace {

using Kind = SqlExpression::Kind;

class ReturnedTypes {
 public:
  ReturnedTypes(Session& s, const WordedText& text)
      : statement_(text.tree()),
        rows_(*statement_.query().selects[0]),
        owners_(s, text),
        columns_(declared_columns(s, name_of(rows_.tables[0]), true)),
        edits_(text.sql()) {}

  std::string text() {
    for (const SqlSelect::Item& item : rows_.items) {
      if (item.value.kind == Kind::kStar) give_all(item.value);
      if (item.value.kind == Kind::kName) give(item.value);
    }
    visit(statement_, [&](const SqlExpression& e) {
      if (e.kind == Kind::kName && is_computed_with(e)) restore_type(e);
    });
    if (edits_.empty()) return {};
    edits_.keep_names(statement_.query());
    return edits_.text();
  }

 private:
  static bool is_number(const DeclaredColumn& column) {
    return !column.declaration.empty() && numbers_in(column.declaration).kob_type;
  }
  static std::string without_type(std::string_view name) {
    return "ifnull(" + std::string(name) + ", NULL)";
  }

  // Does SQLite make whole numbers fractions, as it does in the first column?
  bool loses_digits(const DeclaredColumn& column) const {
    const std::string_view first = columns_.front().declaration;
    return is_number(column) && (has_letters_of(first, "real") || has_letters_of(first, "floa") ||
                                 has_letters_of(first, "doub"));
  }
  void give(const SqlExpression& name) {
    const DeclaredColumn* column = find(name);
    if (column && loses_digits(*column)) edits_.replace(name.word, without_type(name.word));
  }
  void give_all(const SqlExpression& star) {
    if (std::ranges::none_of(columns_, [&](const auto& column) { return loses_digits(column); }))
      return;
    std::string all;
    for (const DeclaredColumn& column : columns_) {
      const std::string name = quoted(from_utf8(column.name));
      add_to(all, loses_digits(column) ? without_type(name) + " AS " + name : name);
    }
    edits_.replace(star.text, all);
  }

  bool is_computed_with(const SqlExpression& e) const {
    return std::ranges::any_of(rows_.items, [&](const SqlSelect::Item& item) {
      return &e != &item.value && is_within(e.text, item.value.text);
    });
  }
  // Dates and UUIDs were made what they are compared with, and need none.
  void restore_type(const SqlExpression& name) {
    const DeclaredColumn* column = find(name);
    if (!column) return;
    const std::string& declaration = column->declaration;
    const bool is_text = !declaration.empty() && has_letters(type_of(declaration).kob_type) &&
                         !holds_texts_of_dates(declaration);
    const std::string_view type = is_number(*column) ? "numeric" : is_text ? "text" : "";
    edits_.replace(name.word, type.empty() ? without_type(name.word)
                                           : "CAST(" + std::string(name.word) + " AS " +
                                                 std::string(type) + ")");
  }

  // The column of the row that is written, or null for another name.
  const DeclaredColumn* find(const SqlExpression& name) {
    const SqlSelect* select = name.scope;
    while (select && select != &rows_ && owners_.in(*select, name.word).empty())
      select = around(*select);
    const auto found = std::ranges::find_if(columns_, [&](const DeclaredColumn& column) {
      return is_same_word(column.name, unquoted(column_in(name.word)));
    });
    return select == &rows_ && found != columns_.end() ? &*found : nullptr;
  }

  const SqlStatement& statement_;
  const SqlSelect& rows_;
  ColumnOwners owners_;
  const std::vector<DeclaredColumn> columns_;
  SqlEdits edits_;
};

}  // namespace

std::string with_returned_types(Session& s, const WordedText& text) {
  if (!has_letters_of(text.sql(), "returning")) return {};
  const SqlStatement& statement = text.tree();
  const bool writes =
      statement.is_whole() && statement.verb() != "SELECT" && statement.verb() != "CREATE";
  return writes ? ReturnedTypes(s, text).text() : "";
}

}  // namespace kob::store
