#include "own/sql/numbers_beside_texts.h"

#include <algorithm>
#include <vector>

#include "own/database/numbers_in_sql.h"
#include "own/sql/expression_types.h"
#include "own/sql/sql_edits.h"
#include "own/sql/sql_tree.h"
#include "server/store/database/sql_tokens.h"

namespace kob::store {
namespace {

using Kind = SqlExpression::Kind;
using Expressions = std::vector<const SqlExpression*>;

void add(const SqlExpression& e, Expressions* all) {
  if (e.kind != Kind::kList) return all->push_back(&e);
  for (const SqlExpression& part : e.parts) add(part, all);
}

// What is compared with each other.
Expressions compared(const SqlExpression& e) {
  constexpr std::string_view kComparisons[] = {
      "=", "<>", "!=", "<", "<=", ">", ">=", "IS", "IN", "BETWEEN"};
  Expressions all;
  if (e.kind == Kind::kOperator &&
      std::ranges::any_of(kComparisons, [&](auto sign) { return e.is(sign); }))
    for (const SqlExpression& part : e.parts) add(part, &all);
  if (e.kind == Kind::kCase && e.parts[0].kind != Kind::kNone) {
    all.push_back(&e.parts[0]);
    for (size_t i = 1; i + 1 < e.parts.size(); i += 2) all.push_back(&e.parts[i]);
  }
  return all;
}

bool may_be_text(const SqlExpression* e) {
  return e->kind == Kind::kText || e->kind == Kind::kMarker;
}

// SQLite knows of none of these that it is to be compared as a number.
bool is_computed(const SqlExpression& e, ExpressionTypes& types) {
  if (may_be_text(&e) || e.kind == Kind::kCast) return false;
  if (e.kind == Kind::kName && !types.declaration(e).empty()) return false;
  return holds_numbers(types.of(e).kob_type);
}

// "coalesce(amount, '0')" and "nullif(n, '5')" have a number there: else its digits would be a text
// among numbers, and be sorted behind all of them.
void take_for_numbers(const SqlExpression& e, ExpressionTypes& types, SqlEdits* edits) {
  const bool is_nullif = e.kind == Kind::kFunction && is_same_word(e.word, "nullif");
  const Expressions all =
      is_nullif && e.parts.size() == 2 ? Expressions{&e.parts[0], &e.parts[1]} : choices(e);
  const auto is_text = [](const SqlExpression* one) { return one->kind == Kind::kText; };
  const auto is_number = [&](const SqlExpression* one) {
    return !is_text(one) && holds_numbers(types.of(*one).kob_type);
  };
  const auto is_neither = [&](const SqlExpression* one) {
    return !is_text(one) && !is_number(one) && types.of(*one).kob_type;
  };
  if (std::ranges::none_of(all, is_text) || std::ranges::none_of(all, is_number) ||
      std::ranges::any_of(all, is_neither))
    return;
  for (const SqlExpression* one : all) {
    if (!is_text(one)) continue;
    const NewNumber number = new_number(unquoted(one->word), GX_FLOAT64_TYPE);
    if (number.why.empty()) edits->replace(one->text, literal_of(number));
  }
}

}  // namespace

std::string with_numbers_beside_texts(Session& s, std::string_view sql,
                                      std::string_view rows_around) {
  if (sql.find_first_of("'?") == sql.npos) return {};
  const SqlStatement statement(explained(sql), rows_around);
  if (!statement.is_whole()) return {};
  ExpressionTypes types(s, statement);
  SqlEdits edits(sql);
  visit(statement, [&](const SqlExpression& e) {
    take_for_numbers(e, types, &edits);
    const Expressions all = compared(e);
    // "n IN (1, ?)": a column knows it for all of them.
    const auto is_number = [](const SqlExpression* one) { return one->kind == Kind::kNumber; };
    const bool has_column = std::ranges::any_of(
        all, [&](const auto* one) { return !may_be_text(one) && !is_number(one); });
    if (std::ranges::none_of(all, may_be_text)) return;
    for (const SqlExpression* part : all)
      if (is_computed(*part, types) && (!has_column || !is_number(part)))
        edits.surround(part->text, "CAST(", " AS numeric)");
  });
  if (edits.empty()) return {};
  for (const SqlQuery* query : queries_of(statement)) edits.keep_names(*query);
  return edits.text();
}

}  // namespace kob::store
