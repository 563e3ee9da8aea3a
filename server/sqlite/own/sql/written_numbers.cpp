#include <algorithm>
#include <string>

#include "own/database/columns.h"
#include "own/database/dates.h"
#include "own/database/decimal_number.h"
#include "own/database/numbers_in_sql.h"
#include "own/database/uuids.h"
#include "own/sql/dated_statement.h"
#include "own/tables/whole_numbers.h"

namespace kob::store {

using Kind = SqlExpression::Kind;

// Is it a number that a column of this type holds, whatever rows there are? Where that isn't sure
// at the first look, the value is looked at.
bool DatedStatement::is_sure_number(const SqlExpression& e, const NumberType& numbers) {
  if (is_null(e)) return true;
  const Expressions chosen = choices(e);
  if (!chosen.empty())
    return std::ranges::all_of(chosen, [&](auto* one) { return is_sure_number(*one, numbers); });
  // Of 32 bits, as 0.1 has more.
  if (numbers.is_rounded() || numbers.kob_type == GX_FLOAT32_TYPE)
    return e.kind == Kind::kName && numbers_in(types_.declaration(e)) == numbers;
  const int32_t type = numbers.kob_type;
  if (e.kind == Kind::kNumber) return new_number(e.word, numbers).why.empty();
  if (is_arithmetic(e) || e.is("%")) return type == GX_FLOAT64_TYPE;
  if (e.kind != Kind::kName) return type == GX_FLOAT64_TYPE && holds_numbers(types_.of(e).kob_type);
  const std::string declaration = types_.declaration(e);
  if (declaration.empty()) return false;
  const int32_t is = type_of(declaration).kob_type;
  return type == GX_FLOAT64_TYPE ? holds_numbers(is)
         : type == GX_INT64_TYPE ? holds_whole_numbers(is)
                                 : is == type && !may_grow(declaration);
}

// What is bound is a double for PostgreSQL if it brings a fraction, and so is what it computes of
// it.
static bool counts_with_marker(const SqlExpression& e) {
  const bool counts = e.kind == Kind::kOperator || e.kind == Kind::kFunction;
  const Expressions chosen = choices(e);
  return e.kind == Kind::kMarker ||
         std::ranges::any_of(chosen,
                             [](const SqlExpression* one) { return counts_with_marker(*one); }) ||
         (counts && chosen.empty() && std::ranges::any_of(e.parts, counts_with_marker));
}

// PostgreSQL rounds a "numeric" of 2.5 to 3, and a double of 2.5 to 2. Numbers with a point that
// stand in the text are no doubles.
bool DatedStatement::is_decimal(const SqlExpression& e) {
  const ExpressionType type = types_.of(e);
  return is_part_of_date(type) || (is_numeric(type) && !counts_with_marker(e));
}

// A text, or a number with its sign; else empty.
static std::string literal_in(const SqlExpression& e) {
  const bool has_sign = (e.is("-") || e.is("+")) && e.parts.size() == 1;
  if (has_sign && e.parts[0].kind == Kind::kNumber)
    return std::string(e.word) + std::string(e.parts[0].word);
  return e.kind == Kind::kText || e.kind == Kind::kNumber ? unquoted(e.word) : "";
}

void DatedStatement::write_number(const SqlExpression& value, Dated column) {
  const int32_t type = column.type;
  if (is_date(dated(value).type))
    return refuse(std::string(value.text) + " is a date, and is written into a column of " +
                  (holds_whole_numbers(type) ? "whole numbers" : "numbers: write julianday(...)"));
  if (value.kind == Kind::kMarker && !is_kept_)
    return markers_.push_back({&value, column, Use::kWriting});
  const bool is_rounded = column.numbers().is_rounded(), is_short = type == GX_FLOAT32_TYPE;
  // "9007199254740993.0", of which a double has not all digits.
  if (holds_whole_numbers(type) && !is_rounded && value.kind != Kind::kText) {
    std::optional<DecimalNumber> number = DecimalNumber::read(literal_in(value));
    if (number) number->round(0);
    const std::optional<int64_t> whole = number ? number->whole() : std::nullopt;
    if (whole && numbers_of(type).contain(*whole))
      return edits_.replace(value.text, std::to_string(*whole));
  }
  // SQLite has less digits of a number than may stand there.
  if (const std::string literal = literal_in(value);
      value.kind == Kind::kText || ((column.size || is_short) && !literal.empty())) {
    const NewNumber number = new_number(literal, column.numbers());
    if (!number.why.empty()) refuse(number.why);
    if (is_rounded || is_short) edits_.replace(value.text, literal_of(number));
    return;
  }
  // "numeric" has 6 digits of a "float4", and 15 of a double.
  const ExpressionType given = types_.of(value);
  const bool is_short_real = given.kob_type == GX_FLOAT32_TYPE,
             is_double = given.kob_type == GX_FLOAT64_TYPE && !is_numeric(given) &&
                         column.size == NumberType::kAny;
  if (column.size != 0 && !is_kept_ && (is_short_real || is_double)) {
    wrap(value, column, Use::kWriting);
    return surround(value.text, "kob_decimal(", is_short_real ? ", 6)" : ", 15)");
  }
  if (is_sure_number(value, column.numbers())) return;
  if (is_kept_) return write_number_kept(value, column.numbers());
  wrap(value, column, Use::kWriting);
  if (holds_whole_numbers(type) && !is_rounded && is_decimal(value))
    surround(value.text, "kob_rounded(", ", 0)");
}

}  // namespace kob::store
