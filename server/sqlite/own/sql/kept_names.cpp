/*
 * Puts the column's name on values that an INSERT or UPDATE writes, wherever a second wording of
 * the same statement differs from the first. Both trees are walked side by side, so they must have
 * the same selects, items and assignments in the same order. The second one mostly decides by
 * comparison alone: the client's own words stay and get a sub-select around them, with only dates
 * taken over. The two questions at the end find such names again in a parsed tree, by the alias
 * that was written here.
 */
#include "own/sql/kept_names.h"

#include <algorithm>
#include <vector>

#include "own/sql/dated_statement.h"
#include "own/sql/named_columns.h"
#include "own/sql/sql_edits.h"
#include "own/sql/sql_tree.h"
#include "own/sql/worded_text.h"
#include "server/store/database/sql_tokens.h"

namespace kob::store {
namespace {

using Kind = SqlExpression::Kind;

constexpr std::string_view kGiven = "kob_given";

class KeptNames {
 public:
  KeptNames(Session& s, const WordedText& text) : s_(s), text_(text), edits_(text.sql()) {}

  std::string text(const SqlStatement& worded) {
    const SqlStatement& statement = text_.tree();
    // Without a column list the values go to the table's columns by position, so those names stand
    // in for it.
    if (const SqlQuery* rows = statement.source(); rows && statement.columns().empty())
      name_rows(*rows, *worded.source(), names_of_all_columns(s_, statement));
    else if (rows)
      name_rows(*rows, *worded.source(), statement.columns());
    for (size_t i = 0; i < statement.sets().size(); ++i)
      name_set(statement.sets()[i], worded.sets()[i].value);
    return edits_.changed_text();
  }

 private:
  // Dates have more forms than SQLite reads, and its CURRENT_TIMESTAMP has no milliseconds.
  // `worded`: what the value becomes without a name.
  void say_plainly(const SqlExpression& value, std::string_view worded) {
    if (worded == value.text) return;
    if (is_same_word(value.text, "CURRENT_TIMESTAMP"))
      return edits_.replace(value.text, kMomentOfDate + std::string("'now')"));
    // The worded value may have more around its literal, and only the first quoted token is taken
    // from it. Without one the text stays as it is.
    for (Tokens token(worded); token && value.kind == Kind::kText; token.next())
      if ((*token).starts_with('\'')) return edits_.replace(value.text, std::string(*token));
  }

  void name_value(const SqlExpression& value, const SqlExpression& worded,
                  std::string_view column) {
    if (value.text == worded.text) return;
    const std::string name(column);
    edits_.surround(value.text, "(SELECT " + name + " FROM (SELECT ",
                    " AS " + name + ") AS " + std::string(kGiven) + ")");
    say_plainly(value, worded.text);
  }

  void name_set(const SqlStatement::Set& set, const SqlExpression& worded) {
    // One column takes a sub-select as a single value. Several take its items, or the parts of a
    // row, one by one.
    if (set.columns.size() == 1) return name_value(set.value, worded, set.columns[0]);
    if (set.value.kind == Kind::kSelect)
      return name_rows(*set.value.query, *worded.query, set.columns);
    for (size_t i = 0; i < std::min(set.columns.size(), set.value.parts.size()); ++i)
      name_value(set.value.parts[i], worded.parts[i], set.columns[i]);
  }

  // Has a column the same words in all rows?
  static bool fits(const SqlQuery& rows, const SqlQuery& worded, size_t column) {
    // A select with too few items does not count against the column. Behind a star, items and
    // columns no longer line up, so there nothing fits.
    const auto is_same = [&](const auto& select, const auto& other) {
      return column >= select->items.size() ||
             select->items[column].value.text == other->items[column].value.text;
    };
    return !has_star(rows) && std::ranges::equal(rows.selects, worded.selects, is_same);
  }

  template <class Change>
  static void for_each_value(const SqlQuery& rows, const SqlQuery& worded, size_t num_columns,
                             const Change& change) {
    for (size_t i = 0; i < rows.selects.size() && !has_star(rows); ++i)
      for (size_t j = 0; j < std::min(num_columns, rows.selects[i]->items.size()); ++j)
        change(rows.selects[i]->items[j].value, worded.selects[i]->items[j].value, j);
  }

  // For columns a and b, of which only b was reworded, the names become "(a), b". The select with
  // WHERE false gives no row, but a UNION takes its column names from the first select. The last
  // WHERE true keeps SQLite from reading the ON of a following ON CONFLICT as that of a join.
  void name_rows(const SqlQuery& rows, const SqlQuery& worded, const auto& columns) {
    std::string names, nothing;
    bool all_fit = true;
    for (size_t i = 0; i < columns.size(); ++i) {
      const std::string name(columns[i]);
      const bool is_sure = fits(rows, worded, i);
      all_fit &= is_sure;
      add_to(names, is_sure ? "(" + name + ")" : name);
      add_to(nothing, "NULL AS " + name);
    }
    // Also the way out where there are no columns.
    if (all_fit) return;
    // Each row of VALUES meets its columns, and not the others.
    if (rows.selects[0]->is_row)
      return for_each_value(rows, worded, columns.size(), [&](auto& value, auto& other, size_t i) {
        name_value(value, other, columns[i]);
      });
    for_each_value(rows, worded, columns.size(),
                   [&](auto& value, auto& other, size_t) { say_plainly(value, other.text); });
    edits_.surround(
        rows.text,
        "SELECT " + names + " FROM (SELECT " + nothing + " WHERE false UNION ALL SELECT * FROM (",
        ")) AS " + std::string(kGiven) + " WHERE true");
  }

  Session& s_;
  const WordedText& text_;
  SqlEdits edits_;
};

}  // namespace

std::string with_named_values_kept(Session& s, const WordedText& text, const SqlStatement& worded) {
  const SqlStatement& statement = text.tree();
  const bool writes = statement.verb() == "INSERT" || statement.verb() == "UPDATE";
  if (!writes || !statement.is_whole() || !worded.is_whole()) return {};
  return KeptNames(s, text).text(worded);
}

bool is_given(const SqlExpression& value) {
  // A name from a join does not count, even if one side has the alias.
  return value.kind == Kind::kName && value.scope && value.scope->tables.size() == 1 &&
         value.scope->tables[0].alias == kGiven;
}

const SqlExpression* given_by(const SqlExpression& value) {
  if (value.kind != Kind::kSelect) return nullptr;
  // Only the first select of a UNION is looked at, and the pointer returned lies within the given
  // tree.
  const auto& items = value.query->selects[0]->items;
  return items.size() == 1 && is_given(items[0].value) ? &items[0].value : nullptr;
}

}  // namespace kob::store
