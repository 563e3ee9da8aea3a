#include "own/sql/compared_blanks.h"

#include <algorithm>

#include "own/sql/expression_types.h"
#include "own/sql/known_tables.h"
#include "own/sql/sql_edits.h"
#include "own/sql/sql_tree.h"
#include "own/sql/type_rules.h"
#include "own/sql/worded_text.h"
#include "server/store/database/sql_tokens.h"

namespace kob::store {
namespace {

using Kind = SqlExpression::Kind;

// What the blanks at the end of a value say. A text that stands there or is bound goes by what it
// meets.
enum class Blanks { kAny, kPadded, kVarying, kCounted };

Blanks blanks_of(const SqlExpression& e, ExpressionTypes& types);

Blanks blanks_of(const Expressions& all, ExpressionTypes& types) {
  for (const SqlExpression* one : all)
    if (const Blanks blanks = blanks_of(*one, types); blanks != Blanks::kAny) return blanks;
  return Blanks::kAny;
}

Blanks blanks_of(const SqlExpression& e, ExpressionTypes& types) {
  if (e.kind == Kind::kText || e.kind == Kind::kMarker) return Blanks::kAny;
  if (e.kind == Kind::kSelect) return blanks_of({&e.query->selects[0]->items[0].value}, types);
  if (const Expressions all = choices(e); !all.empty()) return blanks_of(all, types);
  const std::string declared = e.kind == Kind::kName   ? types.declaration(e)
                               : e.kind == Kind::kCast ? std::string(e.word)
                                                       : "";
  const ExpressionType type = types.of(e);
  if (!has_letters(type.kob_type)) return Blanks::kAny;
  if (type.meaning == Meaning::kPadded || (e.kind == Kind::kCast && is_padded(declared)))
    return Blanks::kPadded;
  const bool is_given = e.kind == Kind::kName && type.size < roomy(type.kob_type).size;
  return is_given || has_letters_of(declared, "var") ? Blanks::kVarying : Blanks::kCounted;
}

void trim(const SqlExpression& e, SqlEdits* edits) {
  if (e.kind != Kind::kSelect) return edits->surround(e.text, "rtrim(", ", ' ')");
  for (const auto& select : e.query->selects) trim(select->items[0].value, edits);
}

// Either column may have an index, and each goes by its own order.
void find_by_both(const SqlExpression& equation, const SqlExpression& padded,
                  const SqlExpression& other, SqlEdits* edits) {
  const std::string code(padded.text), text(other.text);
  edits->replace(equation.text,
                 "(" + code + " = " + text + " AND (" + text + ") COLLATE BINARY = " + code + ")");
}

// What a comparison has on both sides, or one of the pairs that it has.
void meet(const SqlExpression& comparison, const SqlExpression& a, const SqlExpression& b,
          ExpressionTypes& types, SqlEdits* edits) {
  if (a.is("COLLATE") || b.is("COLLATE")) return;
  const Blanks first = blanks_of(a, types), second = blanks_of(b, types);
  if ((first == Blanks::kPadded) == (second == Blanks::kPadded)) return;
  const SqlExpression& padded = first == Blanks::kPadded ? a : b;
  const SqlExpression& other = first == Blanks::kPadded ? b : a;
  if (!choices(padded).empty()) trim(padded, edits);  // "coalesce(town, told)" may be a text
  switch (first == Blanks::kPadded ? second : first) {
    case Blanks::kVarying:
      return trim(other, edits);
    case Blanks::kCounted:
      if (comparison.is("=") && &a == comparison.parts.data() && a.kind == Kind::kName &&
          b.kind == Kind::kName)
        return find_by_both(comparison, padded, other, edits);
      return edits->surround(a.text, "(", ") COLLATE BINARY");  // IN goes by its left side
    default:
      if (other.kind == Kind::kMarker || other.word.ends_with(" '")) trim(other, edits);
  }
}

// "nullif(name, town)", which gives the name as it is.
void compare_null(const SqlExpression& a, const SqlExpression& b, ExpressionTypes& types,
                  SqlEdits* edits) {
  const Blanks first = blanks_of(a, types), second = blanks_of(b, types);
  if (std::max(first, second) > Blanks::kPadded && std::min(first, second) == Blanks::kPadded)
    edits->surround(
        a.text, "(",
        std::max(first, second) == Blanks::kCounted ? ") COLLATE BINARY" : ") COLLATE RTRIM");
}

// "SELECT town FROM parcels UNION SELECT name FROM towns" has the type of the first one.
void unite(const Expressions& all, ExpressionTypes& types, SqlEdits* edits) {
  if (blanks_of(all, types) != Blanks::kPadded) return;
  for (const SqlExpression* one : all)
    if (blanks_of(*one, types) > Blanks::kPadded) trim(*one, edits);
}

}  // namespace

std::string with_compared_blanks(Session& s, const WordedText& text) {
  const SqlStatement& statement = text.tree();
  if (!statement.is_whole()) return {};
  ExpressionTypes& types = text.types(s);
  SqlEdits edits(text.sql());
  visit(statement, [&](const SqlExpression& e) {
    if (e.kind == Kind::kCast && is_padded(e.word)) edits.surround(e.text, "rtrim(", ", ' ')");
    if (e.calls("nullif") && e.parts.size() == 2)
      compare_null(e.parts[0], e.parts[1], types, &edits);
    visit_pairs(
        e, [&](const SqlExpression& a, const SqlExpression& b) { meet(e, a, b, types, &edits); });
  });
  for (const SqlQuery* query : queries_of(statement))
    if (query->is_distinct)
      for (const Expressions& all : united_columns(*query)) unite(all, types, &edits);
  edits.keep_names(statement);
  return edits.changed_text();
}

std::string with_compared_blanks(Session& s, const WordedText& text, const Prepared& statement) {
  const auto may_meet = [&](const FoundTable& table) {
    return !is_sqlites(table.name) && !is_servers(table.name) && has_padded(s, table);
  };
  // SQLite looks at the tables of a view only when it is read.
  const bool needs_look = statement.changes_everything || has_letters_of(text.sql(), "char") ||
                          std::ranges::any_of(statement.tables, may_meet);
  return needs_look ? with_compared_blanks(s, text) : "";
}

}  // namespace kob::store
