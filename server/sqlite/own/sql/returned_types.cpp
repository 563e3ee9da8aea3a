/*
 * Rewrites the items of RETURNING so that each column is judged by its own type and not by that of
 * the table's first one. Only a text that has the word and writes gets as far as ReturnedTypes,
 * which goes over the items in two rounds: first the columns that stand by themselves, then those
 * inside a longer expression. Both rounds look names up in the written table, whose columns are
 * read once, and only collect edits; these are applied at the end of text().
 */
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
#include "server/store/database/numbers.h"

namespace kob::store {
namespace {

using Kind = SqlExpression::Kind;

class ReturnedTypes {
 public:
  ReturnedTypes(Session& s, const WordedText& text)
      : statement_(text.tree()),
        rows_(*statement_.query().selects[0]),
        s_(s),
        owners_(s, text),
        edits_(text.sql()) {}

  // A column by itself is the whole value of its item, and is_computed_with() leaves out just
  // that, so no word is edited by both rounds.
  std::string text() {
    if (makes_fractions())
      for (const SqlSelect::Item& item : rows_.items) {
        if (item.value.kind == Kind::kStar) give_all(item.value);
        if (item.value.kind == Kind::kName) give(item.value);
      }
    visit(statement_, [&](const SqlExpression& e) {
      if (e.kind == Kind::kName && is_computed_with(e)) restore_type(e);
    });
    edits_.keep_names(statement_.query());
    return edits_.changed_text();
  }

 private:
  static bool is_number(const DeclaredColumn& column) {
    return !column.declaration.empty() && numbers_in(column.declaration).kob_type;
  }
  // The value stays what it is, NULL included, but the result of a function has neither a declared
  // type nor a NOT NULL.
  static std::string without_type(std::string_view name) {
    return "ifnull(" + std::string(name) + ", NULL)";
  }

  // Of whole numbers, as it is right in the first column.
  bool makes_fractions() {
    const auto& columns = written_columns(s_, name_of(rows_.tables[0]));
    return !columns.empty() &&
           (is_date(columns[0].kob_type) ||
            (holds_numbers(columns[0].kob_type) && !holds_whole_numbers(columns[0].kob_type)));
  }
  void give(const SqlExpression& name) {
    const DeclaredColumn* column = find(name);
    if (column && is_number(*column)) edits_.replace(name.word, without_type(name.word));
  }
  // With a number "id" and a text "name", * becomes ifnull(id, NULL) AS id, name, with the names
  // quoted. Without AS the column would lose its name.
  void give_all(const SqlExpression& star) {
    std::string all;
    for (const DeclaredColumn& column : columns()) {
      const std::string name = quoted(from_utf8(column.name));
      add_to(all, is_number(column) ? without_type(name) + " AS " + name : name);
    }
    edits_.replace(star.text, all);
  }

  bool is_computed_with(const SqlExpression& e) const {
    return std::ranges::any_of(rows_.items, [&](const SqlSelect::Item& item) {
      // The walk also passes names in SET and WHERE; they lie within no item and stay as they are.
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
    // Numbers become CAST(amount AS numeric), texts CAST(name AS text), and what is left only
    // loses the type of the first column.
    const std::string_view type = is_number(*column) ? "numeric" : is_text ? "text" : "";
    edits_.replace(name.word, type.empty() ? without_type(name.word)
                                           : "CAST(" + std::string(name.word) + " AS " +
                                                 std::string(type) + ")");
  }

  const std::vector<DeclaredColumn>& columns() {
    if (columns_.empty()) columns_ = declared_columns(s_, name_of(rows_.tables[0]), true);
    return columns_;
  }
  // The column of the row that is written, or null for another name.
  const DeclaredColumn* find(const SqlExpression& name) {
    // Goes outwards from the SELECT in which the name stands. An inner one that has such a column
    // ends the search before it gets to the written row, and the name is left alone.
    const SqlSelect* select = name.scope;
    while (select && select != &rows_ && owners_.in(*select, name.word).empty())
      select = around(*select);
    const auto found = std::ranges::find_if(columns(), [&](const DeclaredColumn& column) {
      return is_same_word(column.name, unquoted(column_in(name.word)));
    });
    return select == &rows_ && found != columns_.end() ? &*found : nullptr;
  }

  const SqlStatement& statement_;
  const SqlSelect& rows_;
  Session& s_;
  ColumnOwners owners_;
  std::vector<DeclaredColumn> columns_;
  SqlEdits edits_;
};

}  // namespace

std::string with_returned_types(Session& s, const WordedText& text) {
  if (!has_letters_of(text.sql(), "returning")) return {};
  return text.tree().writes() ? ReturnedTypes(s, text).text() : "";
}

}  // namespace kob::store
