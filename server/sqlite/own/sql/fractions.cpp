#include "own/sql/fractions.h"

#include <algorithm>
#include <optional>
#include <set>

#include "own/database/columns.h"
#include "own/database/numbers_in_sql.h"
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
      : statement_(text.tree()),
        is_kept_(is_kept || statement_.makes_view()),
        types_(text.types(s)),
        edits_(text.sql()) {}
  std::string text() {
    if (!statement_.is_whole()) return {};
    visit(statement_, [this](const SqlExpression& e) { look_at(e); });
    for (const SqlQuery* query : queries_of(statement_)) edits_.keep_names(*query);
    return edits_.empty() ? "" : edits_.text();
  }

 private:
  void look_at(const SqlExpression& e);
  void round_sum(const SqlExpression& e);
  void write_digits(const SqlExpression& e);
  void cast(const SqlExpression& e);
  void keep_rest(const SqlExpression& e);
  void round_to_tens(const SqlExpression& e);
  void shorten(const SqlExpression& quotient, const DeclaredType& type);
  bool is_real(const SqlExpression& e);
  bool may_be_whole(const SqlExpression& e);

  const SqlStatement& statement_;
  const bool is_kept_;  // for other programs, too, which don't know our functions
  ExpressionTypes& types_;
  SqlEdits edits_;
  std::set<const SqlExpression*> parts_;  // of what is rounded as a whole
};

// What it gives has as many digits as its parts, but for the last ones of a double.
bool is_sum(const SqlExpression& e) {
  return e.is("+") || e.is("-") || e.is("*") ||
         (e.kind == Kind::kFunction && is_same_word(e.word, "sum"));
}

void Fractions::round_sum(const SqlExpression& e) {
  const bool is_part = parts_.contains(&e),
             has_sign = e.kind == Kind::kOperator && e.parts.size() == 1;
  const std::optional<int32_t> digits =
      is_part || has_sign ? std::nullopt : digits_behind_point(types_.of(e));
  if (digits && *digits > 0)
    edits_.surround(e.text, is_kept_ ? "round(" : "kob_rounded(",
                    ", " + std::to_string(*digits) + ")");
  const DeclaredType type = types_.of(e);
  const bool has_any_digits = !digits && !is_part && !has_sign && is_numeric(type);
  if (has_any_digits) shorten(e, type);  // "n / 100 * 100"
  if ((is_part || digits || has_any_digits) && !e.is_distinct)
    for (const SqlExpression& part : e.parts)
      if (is_sum(part)) parts_.insert(&part);
}

void Fractions::look_at(const SqlExpression& e) {
  if (e.is("||") || (e.kind == Kind::kCast && has_letters(type_of(e.word).kob_type)))
    for (const SqlExpression& part : e.parts) write_digits(part);
  if (e.kind == Kind::kCast) return cast(e);
  if (is_sum(e)) return round_sum(e);
  const auto is_function = [&](std::string_view name) {
    return e.kind == Kind::kFunction && is_same_word(e.word, name);
  };
  if (is_function("avg") && e.parts.size() == 1) return shorten(e, types_.of(e.parts[0]));
  if (is_function("round") && e.parts.size() == 2 && e.parts[1].is("-")) return round_to_tens(e);
  if (is_function("mod") && e.parts.size() == 2) return keep_rest(e);
  if (!(e.is("/") || e.is("%")) || e.parts.size() != 2) return;
  const DeclaredType type = types_.of(e);
  if (e.is("/")) shorten(e, type);
  if (type.kob_type != GX_FLOAT64_TYPE || is_number_of_text(type)) return;
  if (e.is("%")) return keep_rest(e);
  if (e.is("/") && !is_real(e.parts[0]) && !is_real(e.parts[1]) && !may_be_whole(e))
    edits_.surround(e.parts[0].text, "CAST(", " AS real)");
}

// A third of 0.60 is 0.2, of which a double may be the next one. A view shows all digits, since
// nobody can tell which of them are wanted.
void Fractions::shorten(const SqlExpression& quotient, const DeclaredType& type) {
  if (!is_numeric(type) || statement_.makes_view()) return;
  edits_.surround(quotient.text, is_kept_ ? "round(" : "kob_quotient(", is_kept_ ? ", 12)" : ")");
}

// Has it a point, whatever its value is?
bool Fractions::is_real(const SqlExpression& e) {
  const auto is_declared = [](std::string_view type) {
    return has_letters_of(type, "real") || has_letters_of(type, "floa") ||
           has_letters_of(type, "doub");
  };
  if (e.kind == Kind::kNumber) return e.word.find_first_of(".eE") != e.word.npos;
  if (e.kind == Kind::kCast) return is_declared(e.word);
  constexpr std::string_view kArithmetic[] = {"+", "-", "*", "/"};
  if (std::ranges::any_of(kArithmetic, [&](auto sign) { return e.is(sign); }))
    return std::ranges::any_of(e.parts, [this](const auto& part) { return is_real(part); });
  return e.kind == Kind::kName && is_declared(types_.declaration(e));
}

// "n / ?" and "(n + ?) / 2": what is bound decides, and SQLite goes by that.
bool Fractions::may_be_whole(const SqlExpression& e) {
  constexpr std::string_view kArithmetic[] = {"+", "-", "*", "/", "%"};
  const DeclaredType type = types_.of(e);
  const bool is_whole = holds_whole_numbers(type.kob_type) && !is_numeric(type);
  if (e.kind == Kind::kMarker || is_whole) return true;
  const bool is_computed = std::ranges::any_of(kArithmetic, [&](auto sign) { return e.is(sign); });
  return is_computed &&
         std::ranges::all_of(e.parts, [this](const auto& part) { return may_be_whole(part); });
}

// "round(x, -1)", which SQLite takes for round(x).
void Fractions::round_to_tens(const SqlExpression& e) {
  const std::string_view digits = e.parts[1].parts[0].word, number = e.parts[0].text;
  if (!is_kept_) return edits_.replace(e.word, "kob_rounded");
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
  if (is_whole) return edits_.replace(sign, " % ");
  if (!is_kept_) return edits_.replace(sign, ", ");
  // Both in millionths, which are whole.
  if (e.kind == Kind::kFunction) edits_.replace(sign, " % ");
  edits_.surround(all, "(", " / 1000000.0)");
  for (const SqlExpression& part : e.parts)
    edits_.surround(part.text, "CAST(round((", ") * 1000000) AS integer)");
}

// As a text 5 is "5.00", and not "5.0".
void Fractions::write_digits(const SqlExpression& e) {
  if (types_.of(e).kob_type == GX_FLOAT32_TYPE && !is_kept_)
    return edits_.surround(e.text, "kob_real_text(", ")");
  const std::optional<int32_t> digits = digits_behind_point(types_.of(e));
  const bool is_whole_column = e.kind == Kind::kName && digits == 0;
  if (!digits || is_whole_column) return;
  if (e.kind == Kind::kNumber) return edits_.replace(e.text, "'" + std::string(e.word) + "'");
  const std::string count = std::to_string(*digits);
  if (!is_kept_) return edits_.surround(e.text, "kob_amount(", ", " + count + ")");
  if (e.kind != Kind::kSelect)
    edits_.surround(
        e.text,
        "CASE WHEN " + std::string(e.text) + " IS NOT NULL THEN printf('%." + count + "f', ",
        ") END");
}

// SQLite itself heeds no digits.
void Fractions::cast(const SqlExpression& e) {
  if (is_numeric(e.word) && !is_kept_ && types_.of(e.parts[0]).kob_type == GX_FLOAT32_TYPE)
    edits_.surround(e.parts[0].text, "kob_real_text(", ")");
  const std::string type = rounded_type(e.word);
  if (type.empty()) return;
  const NumberType numbers = numbers_in(type);
  edits_.replace(e.word, type);
  // round() has fewer digits than whole numbers.
  const int32_t given = types_.of(e.parts[0]).kob_type;
  if (!numbers.is_rounded() || (is_kept_ && holds_whole_numbers(given))) return;
  edits_.surround(e.parts[0].text, is_kept_ ? "round((" : "kob_new_number(",
                  is_kept_ ? behind_rounded(numbers) : behind_new_number(numbers));
}

// "a * b", and not "SELECT *", "v.*" or "count(*)".
bool is_product(std::string_view sql, size_t place) {
  const std::string_view before = sql.substr(0, sql.find_last_not_of(" \t\r\n", place - 1) + 1);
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
  if (has_letters_of(sql, "numeric(") || has_letters_of(sql, "decimal("))
    return Signs::kOfQuotients;
  constexpr std::string_view kWords[] = {"sum(", "avg(", "mod(", "round(", "cast("};
  const auto is_said = [&](std::string_view word) { return has_letters_of(sql, word); };
  return std::ranges::any_of(kWords, is_said) ? Signs::kOfSums : found;
}

// "1.15 * 100", which is 115: numbers that stand in the text are "numeric", too.
bool has_decimal(std::string_view sql) {
  const auto is_digit = [&](size_t at) {
    return at < sql.size() && sql[at] >= '0' && sql[at] <= '9';
  };
  for (size_t at = sql.find('.'); at < sql.size(); at = sql.find('.', at + 1))
    if (is_digit(at + 1) && (at == 0 || is_digit(at - 1) || sql[at - 1] == ' ')) return true;
  return false;
}

}  // namespace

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
