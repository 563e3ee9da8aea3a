#include "own/sql/numbers_beside_texts.h"

#include <algorithm>
#include <map>
#include <optional>
#include <set>
#include <utility>
#include <vector>

#include "own/database/columns.h"
#include "own/database/decimal_number.h"
#include "own/database/numbers_in_sql.h"
#include "own/sql/expression_types.h"
#include "own/sql/fractions.h"
#include "own/sql/known_tables.h"
#include "own/sql/sql_edits.h"
#include "own/sql/sql_tree.h"
#include "own/sql/worded_text.h"
#include "server/store/database/sql_tokens.h"

namespace kob::store {
namespace {

using Kind = SqlExpression::Kind;

// Looked for in each statement: one letter is found quicker than one of two.
bool has_texts_or_markers(std::string_view sql) {
  return sql.find('\'') != sql.npos || sql.find('?') != sql.npos;
}

void add(const SqlExpression& e, Expressions* all) {
  if (e.kind != Kind::kList) return all->push_back(&e);
  for (const SqlExpression& part : e.parts) add(part, all);
}

// What is compared with each other.
Expressions compared(const SqlExpression& e) {
  Expressions all;
  if (is_comparison(e) || e.is("BETWEEN"))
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

// "excluded.n", and "new.n" in a trigger: SQLite compares them as if they were computed. A table
// may be called "new", too, and its columns have indexes; but no trigger has a marker.
bool is_of_changed_row(const SqlExpression& e, bool has_marker) {
  const Tokens owner(e.word);
  const std::string name = unquoted(*owner);
  return e.kind == Kind::kName && owner.end() < e.word.size() &&
         (is_same_word(name, "excluded") ||
          (!has_marker && (is_same_word(name, "new") || is_same_word(name, "old"))));
}

// SQLite knows of none of these that it is to be compared as a number.
bool is_computed(const SqlExpression& e, bool has_marker, ExpressionTypes& types) {
  if (may_be_text(&e) || e.kind == Kind::kCast) return false;
  if (e.kind == Kind::kName && !is_of_changed_row(e, has_marker) && !types.declaration(e).empty())
    return false;
  return holds_numbers(types.of(e).kob_type) && !types.holds_anything(e);
}

// Without a type what is bound may also be no number.
void take_for_number(const SqlExpression& e, int32_t type, SqlEdits* edits) {
  if (e.kind == Kind::kMarker)
    return edits->surround(e.text, "kob_number(", ", " + std::to_string(type) + ")");
  const NewNumber number = new_number(unquoted(e.word), GX_FLOAT64_TYPE);
  if (number.why.empty()) edits->replace(e.text, literal_of(number));
}

// "coalesce(amount, '0')", "nullif(n, ?)" and "SELECT n ... EXCEPT SELECT '5'" have a number there:
// else its digits would be a text among numbers, and be sorted behind all of them. `may_come`: each
// may be the result, whose type is that of numbers.
void take_for_numbers(const Expressions& all, bool may_come, ExpressionTypes& types,
                      SqlEdits* edits) {
  const auto is_number = [&](const SqlExpression* one) {
    return !may_be_text(one) && holds_numbers(types.of(*one).kob_type);
  };
  const auto is_neither = [&](const SqlExpression* one) {
    return !may_be_text(one) && !is_number(one) && types.of(*one).kob_type;
  };
  if (std::ranges::none_of(all, may_be_text) || std::ranges::none_of(all, is_number) ||
      std::ranges::any_of(all, is_neither))
    return;
  const bool are_whole = std::ranges::all_of(all, [&](const SqlExpression* one) {
    return !is_number(one) || holds_whole_numbers(types.of(*one).kob_type);
  });
  const int32_t type = !may_come ? 0 : are_whole ? GX_INT64_TYPE : GX_FLOAT64_TYPE;
  for (const SqlExpression* one : all)
    if (may_be_text(one)) take_for_number(*one, type, edits);
}

// "? IN (n, 7)", where SQLite goes by what stands on the left.
bool take_for_one_of(const SqlExpression& e, ExpressionTypes& types, SqlEdits* edits) {
  if (!e.is("IN") || !may_be_text(&e.parts[0])) return false;
  Expressions all;
  add(e.parts[1], &all);
  const auto is_number = [&](const SqlExpression* one) {
    return !may_be_text(one) && holds_numbers(types.of(*one).kob_type);
  };
  if (std::ranges::any_of(all, is_number)) take_for_number(e.parts[0], 0, edits);
  return true;
}

// A column of whole numbers. Asked for its type, it would tell by its rows how long they are: after
// each change anew.
bool is_whole_column(const SqlExpression& e, ExpressionTypes& types) {
  return e.kind == Kind::kName && holds_whole_numbers(type_of(types.declaration(e)).kob_type);
}

bool is_cast_to_real(const SqlExpression& e) {
  return e.kind == Kind::kCast && (is_same_word(e.word, "real") || is_same_word(e.word, "float4"));
}

// "r = '0.1'", "r = ?", "r = CAST(0.1 AS real)" and "r IN (0.1, 0.5)", where r is a "float4": of
// such values it has 32 bits, as PostgreSQL compares them. Only "r = 0.1" and "r IN (0.1)" are
// never true.
bool shorten_reals(const SqlExpression& e, const Expressions& all, bool is_kept,
                   ExpressionTypes& types, SqlEdits* edits) {
  const auto is_short = [&](const SqlExpression* one) {
    return !may_be_text(one) && !is_whole_column(*one, types) &&
           types.of(*one).kob_type == GX_FLOAT32_TYPE;
  };
  const bool has_rows = std::ranges::count(e.parts, Kind::kList, &SqlExpression::kind) > e.is("IN");
  if (has_rows || std::ranges::none_of(all, is_short)) return false;
  const bool has_list = e.is("IN") && all.size() > 2;
  for (const SqlExpression* one : all) {
    const bool is_cast = is_cast_to_real(*one), is_meant = is_cast || may_be_text(one);
    if (!is_meant && !has_list) continue;
    const SqlExpression& given = is_cast ? one->parts[0] : *one;
    const NewNumber number = new_number(
        given.kind == Kind::kText ? unquoted(given.word) : text_of_number(given), GX_FLOAT32_TYPE);
    if (number.why.empty())
      edits->replace(one->text, literal_of(number));
    else if (is_meant && !is_kept)
      edits->surround(one->text, "kob_new_number(", behind_new_number(GX_FLOAT32_TYPE));
  }
  return true;
}

constexpr size_t kSureDigits = 15;  // of a double

// "account = 123456789012345678.0", which is a whole number for an account.
bool has_long_number(std::string_view sql) {
  for (size_t at = sql.find('.'); at < sql.size(); at = sql.find('.', at + 1))
    if (at - (sql.substr(0, at).find_last_not_of("0123456789") + 1) > kSureDigits) return true;
  return false;
}
void keep_digits(const Expressions& all, SqlEdits* edits) {
  for (const SqlExpression* one : all) {
    if (one->kind != Kind::kNumber || !has_long_number(one->word)) continue;
    const std::optional<DecimalNumber> number = DecimalNumber::read(one->word);
    if (const auto whole = number ? number->whole() : std::nullopt)
      edits->replace(one->text, std::to_string(*whole));
  }
}

// --- Texts of no numbers ------------------------------------------------------------------------

class OtherTexts {
 public:
  OtherTexts(Session& s, const WordedText& text)
      : s_(s), statement_(text.tree()), is_kept_(text.is_kept()), types_(text.types(s)) {}
  Wording refuse();

 private:
  void look_at(const SqlExpression& e);
  bool is_number(const SqlExpression& e);
  bool is_counted(const SqlExpression& e);
  Origin column_behind(const SqlExpression& e);
  std::string question_for(const SqlExpression& e, bool alone);
  bool may_find(const std::string& texts);
  void want_number(const SqlExpression& given, const SqlExpression& beside, char sign,
                   std::string unless);

  Session& s_;
  const SqlStatement& statement_;
  const bool is_kept_;  // for rows that come later
  ExpressionTypes& types_;
  std::set<const SqlExpression*> markers_;
  std::map<int, int> others_;  // how often a marker stands where anything can be bound to it
  Wording wording_;
};

Wording OtherTexts::refuse() {
  if (!statement_.is_whole()) return {};
  visit(statement_, [this](const SqlExpression& e) {
    if (e.kind == Kind::kMarker) ++others_[e.place];
    if (!wording_.refused) look_at(e);
  });
  std::erase_if(wording_.numbers,
                [this](const NumberMarker& marker) { return others_[marker.place] != 0; });
  return std::move(wording_);
}

bool may_be_other(const SqlExpression& e) {
  if (e.kind != Kind::kText) return e.kind == Kind::kMarker;
  // Most begin with a letter, which no number does.
  return e.word[1] > '9' || !new_number(unquoted(e.word), GX_FLOAT64_TYPE).why.empty();
}

void OtherTexts::look_at(const SqlExpression& e) {
  if (e.kind != Kind::kOperator && e.kind != Kind::kCase) return;
  const bool is_equation =
      e.is("=") || e.is("<>") || e.is("IS") || e.is("IN") || e.kind == Kind::kCase;
  visit_pairs(e, [&](const SqlExpression& a, const SqlExpression& b) {
    for (const auto& [given, beside] : {std::pair(&a, &b), std::pair(&b, &a)}) {
      if (!may_be_other(*given) || !is_number(*beside)) continue;
      // Nobody knows what a view may show that is equal to none of its numbers.
      if (is_equation && beside->kind == Kind::kName && !types_.origin(*beside)) continue;
      // '2021-01-31' is compared with the texts of a column that has nothing else.
      want_number(*given, *beside, is_equation ? '=' : '<', question_for(*beside, !is_equation));
    }
  });
  if (!(is_arithmetic(e) || e.is("%")) || e.parts.size() != 2) return;
  for (const size_t i : {0, 1})
    if (may_be_other(e.parts[i]) && is_counted(e.parts[1 - i]))
      want_number(e.parts[i], e.parts[1 - i], e.is("+") ? '+' : '*', "");
}

// Whatever rows there are. Of a column its declaration tells that.
bool OtherTexts::is_number(const SqlExpression& e) {
  if (const std::string declared = types_.declaration(e); !declared.empty())
    return holds_numbers(type_of(declared).kob_type);
  const ExpressionType type = types_.of(e);
  const bool may_be_text =
      type.meaning == Meaning::kMayBeFraction || type.meaning == Meaning::kNumberOfText;
  return holds_numbers(type.kob_type) && !is_number_of_days(type) &&
         (is_arithmetic(e) || !may_be_text);
}

// SQLite counts with texts, too. What is counted with dates, these tell (dated_statement.h).
bool OtherTexts::is_counted(const SqlExpression& e) {
  const std::string declared = types_.declaration(e);
  const ExpressionType type = declared.empty() ? types_.of(e) : ExpressionType{type_of(declared)};
  return !is_text_of_date(type) && !holds_texts_of_dates(declared) &&
         (holds_numbers(type.kob_type) || has_letters(type.kob_type));
}

// The column whose values it shows: "max(day)", "(SELECT day ...)", and through sub-selects and
// views.
Origin OtherTexts::column_behind(const SqlExpression& e) {
  if (e.kind == Kind::kSelect) return column_behind(e.query->selects[0]->items[0].value);
  if ((e.calls("max") || e.calls("min")) && e.parts.size() == 1) return column_behind(e.parts[0]);
  if (e.kind != Kind::kName || !e.scope) return {};
  if (const Origin column = types_.origin(e)) return column;
  const Statement row = s_.database.prepare(with_clause(e.scope->query) + "SELECT " +
                                            std::string(e.word) + from_clause(*e.scope));
  if (const Origin column = row.ok() ? row.origin(0) : Origin()) return column;
  for (const SqlTable& table : e.scope->tables) {
    if (!table.query) continue;
    const SqlSelect& select = *table.query->selects[0];
    for (const SqlSelect::Item& item : select.items)
      if (is_same_word(name_of(select, item), unquoted(column_in(e.word))))
        return column_behind(item.value);
  }
  return {};
}

std::string OtherTexts::question_for(const SqlExpression& e, bool alone) {
  const Origin column = column_behind(e);
  return column ? question_for_texts(quoted(column.table), to_utf8(column.column), alone) : "";
}

bool OtherTexts::may_find(const std::string& texts) {
  const std::optional<bool> has_texts = texts.empty() ? std::nullopt : s_.database.has_texts(texts);
  if (!has_texts) return false;
  wording_.is_for_once |= !*has_texts;
  return *has_texts || !is_kept_;
}

void OtherTexts::want_number(const SqlExpression& given, const SqlExpression& beside, char sign,
                             std::string unless) {
  const bool is_whole = beside.kind == Kind::kName
                            ? is_whole_column(beside, types_)
                            : holds_whole_numbers(types_.of(beside).kob_type);
  NumberMarker where{given.place, std::string(beside.text), sign, std::move(unless), is_whole};
  if (given.kind == Kind::kMarker) {
    if (markers_.insert(&given).second) --others_[given.place];
    return wording_.numbers.push_back(std::move(where));
  }
  const std::string why = why_no_number(unquoted(given.word), where);
  if (!why.empty() && !may_find(where.unless)) wording_.refused = {kWrongSql, from_utf8(why)};
}

}  // namespace

Wording without_other_texts(Session& s, const WordedText& text) {
  const bool is_new = s.preparing.is_clients && !s.preparing.is_there_already;
  if (!is_new || !has_texts_or_markers(text.sql())) return {};
  return OtherTexts(s, text).refuse();
}

std::string with_numbers_beside_texts(Session& s, const WordedText& text, bool is_kept) {
  const std::string_view sql = text.sql();
  const auto says = [&](std::string_view word) { return says_word(sql, word); };
  if (!has_texts_or_markers(sql) && !says("IN") && !says("real") && !says("float4") &&
      !has_long_number(sql))
    return {};
  const SqlStatement& statement = text.tree();
  if (!statement.is_whole()) return {};
  ExpressionTypes& types = text.types(s);
  SqlEdits edits(sql);
  visit(statement, [&](const SqlExpression& e) {
    if (e.kind != Kind::kOperator && e.kind != Kind::kFunction && e.kind != Kind::kCase) return;
    take_for_numbers(choices(e), true, types, &edits);
    if (e.calls("nullif") && e.parts.size() == 2)
      take_for_numbers({&e.parts[0], &e.parts[1]}, false, types, &edits);
    if (take_for_one_of(e, types, &edits)) return;
    const Expressions all = compared(e);
    keep_digits(all, &edits);
    if (shorten_reals(e, all, is_kept || statement.makes_view(), types, &edits)) return;
    const auto counts_days = [&](const auto* one) {
      return !is_whole_column(*one, types) && is_number_of_days(types.of(*one));
    };
    if (std::ranges::none_of(all, may_be_text) || std::ranges::any_of(all, counts_days)) return;
    const bool has_marker = std::ranges::count(all, Kind::kMarker, &SqlExpression::kind) > 0;
    // What stands beside them may be found by an index, which helps no CAST.
    std::set<const SqlExpression*> numbers;
    visit_pairs(e, [&](const SqlExpression& a, const SqlExpression& b) {
      if (may_be_text(&a) && is_computed(b, has_marker, types)) numbers.insert(&a);
      if (may_be_text(&b) && is_computed(a, has_marker, types)) numbers.insert(&b);
    });
    for (const SqlExpression* one : numbers) take_for_number(*one, 0, &edits);
  });
  // Each row of VALUES that is written meets its column, and not the others.
  for (const SqlQuery* query : queries_of(statement))
    if (query != statement.source() || !query->selects[0]->is_row)
      for (const Expressions& all : united_columns(*query))
        take_for_numbers(all, true, types, &edits);
  edits.keep_names(statement);
  return edits.changed_text();
}

}  // namespace kob::store
