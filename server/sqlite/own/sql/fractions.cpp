#include "own/sql/fractions.h"

#include <algorithm>
#include <memory>
#include <optional>
#include <set>
#include <utility>
#include <vector>

#include "own/database/columns.h"
#include "own/database/decimal_number.h"
#include "own/database/numbers_in_sql.h"
#include "own/sql/blanks.h"
#include "own/sql/dated_statement.h"
#include "own/sql/expression_types.h"
#include "own/sql/known_tables.h"
#include "own/sql/sql_edits.h"
#include "own/sql/sql_tree.h"
#include "own/sql/worded_text.h"
#include "server/store/database/sql_tokens.h"

namespace kob::store {
namespace {

using Kind = SqlExpression::Kind;

class Fractions {
 public:
  Fractions(Session& s, const WordedText& text, bool is_kept)
      : s_(s),
        statement_(text.tree()),
        is_kept_(is_kept || statement_.makes_view()),
        types_(text.types(s)),
        edits_(text.sql()) {}
  std::string text() {
    if (!statement_.is_whole()) return {};
    if (!is_kept_)
      for (const SqlQuery* query : queries_of(statement_))
        for (const Expressions& all : united_columns(*query))
          if (!std::ranges::count(all, Kind::kStar, &SqlExpression::kind)) shorten_reals(all);
    visit(statement_, [this](const SqlExpression& e) { look_at(e); });
    edits_.keep_names(statement_);
    return edits_.changed_text();
  }

 private:
  void look_at(const SqlExpression& e);
  void look_at_function(const SqlExpression& e);
  void call(const SqlExpression& e, const std::string& function);
  void round_sum(const SqlExpression& e);
  void divide(const SqlExpression& e);
  void divide_kept(const SqlExpression& e);
  std::optional<int32_t> digits_of(const SqlExpression& e);  // behind the point, where it is known
  void write_digits(const SqlExpression& e);
  void cast(const SqlExpression& e);
  void cast_to_whole(const SqlExpression& e, const SqlExpression& given);
  void cast_to_whole_kept(const SqlExpression& value);
  void keep_rest(const SqlExpression& e);
  void keep_rest_kept(const SqlExpression& e);
  std::string again(const SqlExpression& e);
  void round(const SqlExpression& e);
  void shorten(const SqlExpression& e, const std::string& function);
  void shorten_reals(const Expressions& all);
  bool is_double(const SqlExpression& e);
  bool is_real(const SqlExpression& e);
  bool may_be_whole(const SqlExpression& e);

  Session& s_;
  const SqlStatement& statement_;
  const bool is_kept_;  // for other programs, too, which don't know our functions
  ExpressionTypes& types_;
  std::unique_ptr<ExpressionTypes> types_by_markers_;  // where all that is bound is whole
  SqlEdits edits_;
  std::set<const SqlExpression*> parts_;  // of what is rounded as a whole
  bool is_again_ = false;                 // see there
};

// What it gives has as many digits as its parts, but for the last ones of a double.
bool is_sum(const SqlExpression& e) {
  return e.is("+") || e.is("-") || e.is("*") || e.calls("sum");
}

void Fractions::round_sum(const SqlExpression& e) {
  const bool is_part = parts_.contains(&e),
             has_sign = e.kind == Kind::kOperator && e.parts.size() == 1;
  if (has_sign && !is_part) return;
  const ExpressionType type = types_.of(e);
  const std::optional<int32_t> digits = is_part ? std::nullopt : digits_behind_point(type);
  if (digits && *digits > 0)
    edits_.surround(e.text, is_kept_ ? "round(" : "kob_rounded(",
                    ", " + std::to_string(*digits) + ")");
  if (is_part || digits) {
    for (const SqlExpression& part : e.parts)
      if (is_sum(part) && !e.is_distinct) parts_.insert(&part);
    return;
  }
  if (!is_numeric(type)) return;
  // "12.5 - ?", and "n / 100 * 100". What a sub-select gives may be a date, which is looked for
  // among sums.
  const bool is_known = std::ranges::all_of(e.parts, [this](const SqlExpression& part) {
    return part.kind == Kind::kMarker || types_.of(part).kob_type;
  });
  if ((e.is("+") || e.is("-")) && is_known && !is_kept_)
    return call(e, e.is("+") ? "kob_plus" : "kob_minus");
  shorten(e, e.is("*") ? "kob_quotient" : "kob_balance");
}

void Fractions::look_at(const SqlExpression& e) {
  if (e.is("||") || (e.kind == Kind::kCast && has_letters(type_of(e.word).kob_type)))
    for (const SqlExpression& part : e.parts) write_digits(part);
  if (e.kind == Kind::kCast) return cast(e);
  if (!is_kept_) shorten_reals(choices(e));
  // Of two reals SQLite has a double.
  const bool is_computed = (is_arithmetic(e) && e.parts.size() == 2) || e.calls("sum");
  if (is_computed && !is_kept_ && types_.of(e).kob_type == GX_FLOAT32_TYPE)
    return edits_.surround(e.text, "kob_new_number(", behind_new_number(GX_FLOAT32_TYPE));
  if (is_sum(e)) return round_sum(e);
  if (e.kind == Kind::kFunction) return look_at_function(e);
  if (e.parts.size() != 2) return;
  const ExpressionType type = types_.of(e);
  if (e.is("/")) return divide(e);
  if (e.is("%") && type.kob_type == GX_FLOAT64_TYPE && !is_number_of_text(type)) keep_rest(e);
}

void Fractions::look_at_function(const SqlExpression& e) {
  if (e.calls("mod") && e.parts.size() == 2) return keep_rest(e);
  if (e.calls("round")) return round(e);
  if (!e.calls("avg") || e.parts.size() != 1 || !is_numeric(types_.of(e.parts[0]))) return;
  if (!is_kept_) return edits_.replace(e.word, "kob_average");
  shorten(e, "");
}

// "a - b" becomes "function(a, b)".
void Fractions::call(const SqlExpression& e, const std::string& function) {
  const std::string_view first = e.parts[0].text, second = e.parts[1].text;
  const char *const behind_first = first.data() + first.size(), *const end =
                                                                    second.data() + second.size();
  edits_.surround({first.data(), static_cast<size_t>(end - first.data())}, function + "(", ")");
  edits_.replace({behind_first, static_cast<size_t>(second.data() - behind_first)}, ", ");
}

void Fractions::divide(const SqlExpression& e) {
  const ExpressionType type = types_.of(e);
  if (type.kob_type != GX_FLOAT64_TYPE || is_number_of_text(type)) return;
  if (may_be_whole(e)) {
    if (is_numeric(type)) shorten(e, "kob_quotient");
  } else if (is_numeric(type)) {
    is_kept_ ? divide_kept(e) : call(e, "kob_divided");
  } else if (!is_real(e.parts[0]) && !is_real(e.parts[1])) {
    edits_.surround(e.parts[0].text, "CAST(", " AS real)");
  }
}

std::optional<int32_t> Fractions::digits_of(const SqlExpression& e) {
  const ExpressionType type = types_.of(e);
  return holds_whole_numbers(type.kob_type) && !is_numeric(type) ? 0 : digits_behind_point(type);
}

// As whole numbers of the least part that both have: equal ratios are the same double then.
void Fractions::divide_kept(const SqlExpression& e) {
  const std::optional<int32_t> first = digits_of(e.parts[0]), second = digits_of(e.parts[1]);
  if (!first || !second) {
    shorten(e, "");
    return edits_.surround(e.parts[0].text, "CAST(", " AS numeric real)");
  }
  const std::string parts =
      " * 1" + std::string(static_cast<size_t>(std::max(*first, *second)), '0') + ".0)";
  for (const SqlExpression& part : e.parts) edits_.surround(part.text, "round(", parts);
}

// A third of 0.60 is 0.2, of which a double may be the next one. As a text it has 15 digits.
void Fractions::shorten(const SqlExpression& e, const std::string& function) {
  if (!is_kept_) return edits_.surround(e.text, function + "(", ")");
  // A view shows all digits, since nobody can tell which of them are wanted.
  if (statement_.makes_view() && !e.calls("avg")) return;
  // What cancels each other may leave some of the last ones.
  if (function == "kob_balance") return edits_.surround(e.text, "round(", ", 12)");
  edits_.surround(e.text, "CAST(CAST(", " AS text) AS numeric real)");
}

// Has it a point, whatever its value is?
bool Fractions::is_real(const SqlExpression& e) {
  const auto is_declared = [](std::string_view type) {
    return has_letters_of(type, "real") || has_letters_of(type, "floa") ||
           has_letters_of(type, "doub");
  };
  if (e.kind == Kind::kNumber) return e.word.find_first_of(".eE") != e.word.npos;
  if (e.kind == Kind::kCast) return is_declared(e.word);
  if (is_arithmetic(e))
    return std::ranges::any_of(e.parts, [this](const auto& part) { return is_real(part); });
  return e.kind == Kind::kName && is_declared(types_.declaration(e));
}

// "n / ?", "(n + ?) / 2", "coalesce(?, 1) / 2" and "SELECT c / 2 FROM (SELECT n * ? AS c ...)":
// what is bound decides, and SQLite goes by that.
bool Fractions::may_be_whole(const SqlExpression& e) {
  if (!types_by_markers_) {
    int count = 0;
    visit(statement_, [&](const SqlExpression& one) { count = std::max(count, one.place); });
    if (!count) return false;  // of what has a fraction by itself
    types_by_markers_ = std::make_unique<ExpressionTypes>(
        s_, statement_, std::vector<DeclaredType>(count, {GX_INT64_TYPE, 0}));
  }
  const ExpressionType type = types_by_markers_->of(e);
  return holds_whole_numbers(type.kob_type) && !is_numeric(type);
}

// Is it a double for PostgreSQL, too? Then it goes to the even number, and 2.5 to 2.
bool Fractions::is_double(const SqlExpression& e) {
  const ExpressionType type = types_.of(e);
  return type.kob_type == GX_FLOAT32_TYPE ||
         (type.kob_type == GX_FLOAT64_TYPE && !is_numeric(type) && !is_part_of_date(type) &&
          !is_number_of_days(type) && !is_number_of_text(type));
}

// "coalesce(r, 0.1)" and "SELECT r ... UNION SELECT n": beside a "float4" other numbers are some,
// too.
void Fractions::shorten_reals(const Expressions& all) {
  const auto is_short = [this](const SqlExpression* one) {
    return types_.of(*one).kob_type == GX_FLOAT32_TYPE;
  };
  const auto may_be = [&](const SqlExpression* one) {
    const ExpressionType type = types_.of(*one);
    const bool is_bound = one->text.find('?') != one->text.npos;  // and may have more digits
    return (!type.kob_type && !is_bound) || one->kind == Kind::kText || is_short(one) ||
           holds_whole_numbers(type.kob_type) || is_numeric(type);
  };
  if (std::ranges::none_of(all, is_short) || !std::ranges::all_of(all, may_be)) return;
  for (const SqlExpression* one : all)
    if (!is_short(one))
      edits_.surround(one->text, "kob_new_number(", behind_new_number(GX_FLOAT32_TYPE));
}

// "round(x, -1)", which SQLite takes for round(x). And it makes doubles of long whole numbers.
void Fractions::round(const SqlExpression& e) {
  if (e.parts.empty() || e.parts.size() > 2) return;
  const bool is_to_tens = e.parts.size() == 2 && e.parts[1].is("-");
  const std::string_view number = e.parts[0].text;
  if (!is_kept_) {
    if (!is_to_tens && !is_numeric(types_.of(e.parts[0]))) return;
    edits_.replace(e.word, "kob_rounded");
    if (e.parts.size() == 1) edits_.surround(number, "", ", 0");
    return;
  }
  if (!is_to_tens) return;
  const std::string_view digits = e.parts[1].parts[0].word;
  const size_t zeros = digits.size() == 1 ? static_cast<size_t>(digits[0] - '0') : 0;
  const std::string tens = "1" + std::string(zeros, '0') + ".0";
  edits_.surround(e.text, "(", " * " + tens + ")");
  const char* const end = number.data() + number.size();
  edits_.replace({end, static_cast<size_t>(e.parts[1].text.end() - end)}, " / " + tens);
}

void Fractions::keep_rest(const SqlExpression& e) {
  const SqlExpression &number = e.parts[0], &by = e.parts[1];
  const char* const behind_number = number.text.data() + number.text.size();
  const std::string_view all(number.text.data(),
                             by.text.data() + by.text.size() - number.text.data()),
      sign(behind_number, by.text.data() - behind_number);
  const bool is_whole = holds_whole_numbers(types_.of(e).kob_type);
  if (e.kind == Kind::kFunction)  // mod(amount, 1)
    edits_.replace(e.word, is_kept_ || is_whole ? "" : "kob_remainder");
  else if (!is_kept_)
    edits_.surround(all, "kob_remainder(", ")");
  if (!is_kept_ && !is_whole) return edits_.replace(sign, ", ");
  if (e.kind == Kind::kFunction) edits_.replace(sign, " % ");
  if (!is_whole) return keep_rest_kept(e);
  for (const SqlExpression& part : e.parts) edits_.surround(part.text, "(", ")");
}

// SQLite's own "%" is for whole numbers: so both are counted in the least part that they have.
void Fractions::keep_rest_kept(const SqlExpression& e) {
  const std::string_view first = e.parts[0].text, second = e.parts[1].text;
  const std::string_view all(first.data(), second.data() + second.size() - first.data());
  const std::optional<int32_t> digits[] = {digits_of(e.parts[0]), digits_of(e.parts[1])};
  const int32_t most = std::max(digits[0].value_or(0), digits[1].value_or(0));
  constexpr int32_t kMostDigits = 4;  // with more, 64 bits end at numbers that have them
  if (digits[0] && digits[1] && most <= kMostDigits) {
    const std::string scale = "1" + std::string(static_cast<size_t>(most), '0');
    edits_.surround(all, "(", most ? " / " + scale + ".0)" : ")");
    for (size_t i = 0; i < 2; ++i)  // round() would make a double of a long whole number
      edits_.surround(e.parts[i].text, *digits[i] ? "round((" : "((",
                      most ? ") * " + scale + ")" : "))");
    return;
  }
  // A third has 15 digits, as a text does. The exponent tells how many stand behind the point.
  const std::string scale =
      "CAST('1e' || max(0, 14 - substr(printf('%.14e', " + again(e.parts[0]) + "), -3)) AS numeric";
  edits_.surround(all, "(", " / " + scale + " real))");
  for (const SqlExpression& part : e.parts)
    edits_.surround(part.text, "CAST(CAST((", ") * " + scale + ") AS text) AS numeric)");
}

// The text of a part for a second place beside its own, which tells how long the number is.
std::string Fractions::again(const SqlExpression& e) {
  // Such places would lie within each other, and each makes the text longer by a multiple.
  if (is_again_) return "100";
  is_again_ = true;
  SqlEdits around = std::exchange(edits_, SqlEdits(e.text));
  visit(e, [this](const SqlExpression& part) { look_at(part); });
  is_again_ = false;
  return std::exchange(edits_, std::move(around)).text();
}

// As a text 5 is "5.00", and not "5.0".
void Fractions::write_digits(const SqlExpression& e) {
  if (const std::string literal = text_of_number(e); !literal.empty())
    return edits_.replace(e.text, "'" + literal + "'");
  // The chosen one's digits count: "0" where "coalesce(amount, 0)" finds no amount.
  const bool is_short = types_.of(e).kob_type == GX_FLOAT32_TYPE;
  if (is_short && !is_kept_) return edits_.surround(e.text, "kob_real_text(", ")");
  if (e.kind == Kind::kCase || e.calls("coalesce") || e.calls("ifnull")) {
    for (const SqlExpression* choice : choices(e)) write_digits(*choice);
    return;
  }
  const std::optional<int32_t> digits = digits_behind_point(types_.of(e));
  const bool is_whole_column = e.kind == Kind::kName && digits == 0;
  if (!digits || is_whole_column) return;
  const std::string count = std::to_string(*digits);
  if (!is_kept_) return edits_.surround(e.text, "kob_amount(", ", " + count + ")");
  if (e.kind == Kind::kSelect) return;
  // "a % 0.3" by itself is NULL for SQLite, which divides whole numbers there.
  const std::string value(e.is("%")
                              ? std::string(e.parts[0].text) + " + " + std::string(e.parts[1].text)
                              : std::string(e.text));
  edits_.surround(e.text, "CASE WHEN " + value + " IS NOT NULL THEN printf('%." + count + "f', ",
                  ") END");
}

// SQLite itself heeds no digits.
void Fractions::cast(const SqlExpression& e) {
  const SqlExpression& value = e.parts[0];
  const SqlExpression& given = value.calls("kob_rounded") ? value.parts[0] : value;
  if (holds_whole_numbers(type_of(e.word).kob_type) && !is_numeric(e.word))
    return cast_to_whole(e, given);
  const std::string type = rounded_type(e.word);
  const NumberType numbers = numbers_in(type);
  if (!type.empty()) edits_.replace(e.word, type);
  // round() has fewer digits than whole numbers.
  const bool is_whole = is_kept_ && holds_whole_numbers(types_.of(value).kob_type);
  if (!type.empty() && numbers.is_rounded() && !is_whole)
    edits_.surround(value.text, is_kept_ ? "round((" : "kob_new_number(",
                    is_kept_ ? behind_rounded(numbers) : behind_new_number(numbers));
  if ((type.empty() && !is_numeric(e.word)) || !is_double(given)) return;
  const bool is_short = types_.of(given).kob_type == GX_FLOAT32_TYPE;
  if (!is_kept_)
    edits_.surround(given.text, "kob_decimal(", is_short ? ", 6)" : ", 15)");
  else if (type.empty() && !is_short)
    edits_.surround(given.text, "CAST(", " AS text)");
}

// "(r / 2)::integer", where kob_rounded() stands for all numbers by now.
void Fractions::cast_to_whole(const SqlExpression& e, const SqlExpression& given) {
  const SqlExpression& value = e.parts[0];
  if (is_kept_) return cast_to_whole_kept(value);
  if (&given == &value || !is_double(given)) return;
  edits_.replace(value.word, "kob_new_number");
  edits_.replace(value.parts[1].text, std::to_string(type_of(e.word).kob_type) + ", 0, 0");
}

// Definitions have "CASE typeof(r) WHEN 'real' THEN round(r, 0) ELSE r END" for it, which makes 3
// of 2.5.
void Fractions::cast_to_whole_kept(const SqlExpression& value) {
  if (value.kind != Kind::kCase || !value.parts[0].calls("typeof")) return;
  const SqlExpression &real = value.parts[0].parts[0], &rounded = value.parts[2];
  if (!is_double(real)) return;
  const std::string r(real.text);
  edits_.surround(rounded.text,
                  "CASE abs(" + r + " - CAST(" + r + " AS integer)) WHEN 0.5 THEN 2 * round(" + r +
                      " / 2) ELSE ",
                  " END");
}

// "a * b", and not "SELECT *", "v.*" or "count(*)".
bool is_product(std::string_view sql, size_t place) {
  const std::string_view before = sql.substr(0, sql.find_last_not_of(kBlanksOfSql, place - 1) + 1);
  constexpr std::string_view kSelect = "select";
  return !before.empty() && std::string_view("(.,").find(before.back()) == std::string_view::npos &&
         !(before.size() >= kSelect.size() &&
           is_same_word(before.substr(before.size() - kSelect.size()), kSelect));
}

// Looked for in each statement, so that this takes no tokens.
enum class Signs { kNone, kOfSums, kOfQuotients };
Signs signs_in(std::string_view sql) {
  constexpr std::string_view kQuotes = "'\"`";
  Signs found = Signs::kNone;
  for (size_t i = 0; i < sql.size(); ++i) {
    const char c = sql[i];
    if (c == '%' || (c == '/' && !sql.substr(i + 1).starts_with('*'))) return Signs::kOfQuotients;
    if (c == '+' || c == '-' || c == '|' || (c == '*' && is_product(sql, i)))
      found = Signs::kOfSums;
    if (kQuotes.find(c) != kQuotes.npos) i = std::min(sql.find(c, i + 1), sql.size());
  }
  if (has_letters_of(sql, "numeric") || has_letters_of(sql, "decimal") ||
      has_letters_of(sql, "kob_rounded("))
    return Signs::kOfQuotients;
  constexpr std::string_view kWords[] = {"sum(",  "avg(",      "mod(",      "round(", "cast(",
                                         "union", "intersect", "coalesce(", "except", "case "};
  const auto is_said = [&](std::string_view word) { return has_letters_of(sql, word); };
  return std::ranges::any_of(kWords, is_said) ? Signs::kOfSums : found;
}

// "1.15 * 100", which is 115: numbers that stand in the text are "numeric", too. So are "1e3" and
// what has more than 64 bits.
bool has_decimal(std::string_view sql) {
  constexpr std::string_view kDigits = "0123456789";
  constexpr size_t kMostWhole = 18;
  for (size_t at = sql.find_first_of(kDigits); at < sql.size();) {
    const size_t end = std::min(sql.find_first_not_of(kDigits, at), sql.size());
    const char before = at ? sql[at - 1] : ' ', behind = end < sql.size() ? sql[end] : ' ';
    const bool is_name = before == '_' || (before | 0x20) >= 'a';
    if (!is_name &&
        (before == '.' || behind == '.' || (behind | 0x20) == 'e' || end - at > kMostWhole))
      return true;
    at = sql.find_first_of(kDigits, end);
  }
  return false;
}

}  // namespace

std::string text_of_number(const SqlExpression& e) {
  if (e.kind == Kind::kNumber) return written_out(e.word);
  const bool has_sign = (e.is("-") || e.is("+")) && e.parts.size() == 1;
  if (!has_sign || e.parts[0].kind != Kind::kNumber) return {};
  const std::string digits = written_out(e.parts[0].word);
  const bool is_below = e.is("-") && digits.find_first_of("123456789") != digits.npos;
  return (is_below ? "-" : "") + digits;
}

std::string with_fractions(Session& s, const WordedText& text, const Prepared& statement) {
  const std::string_view sql = text.sql();
  const Signs signs = signs_in(sql);
  const auto may_round = [&](const FoundTable& table) {
    return !is_sqlites(table.name) && !is_servers(table.name) && has_amounts(s, table);
  };
  // SQLite looks at the tables of a view only when it is read.
  const bool needs_look =
      signs == Signs::kOfQuotients ||
      (signs == Signs::kOfSums && (statement.changes_everything || has_decimal(sql) ||
                                   std::ranges::any_of(statement.tables, may_round)));
  return needs_look ? Fractions(s, text, false).text() : "";
}

std::string with_fractions_kept(Session& s, const WordedText& text) {
  return signs_in(text.sql()) == Signs::kNone ? "" : Fractions(s, text, true).text();
}

}  // namespace kob::store
