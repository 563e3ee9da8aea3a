/*
 * Turns values of many kinds into the number that a column keeps, or into a sentence that says why
 * it can't. The overloads of new_number() hand over to each other: a text becomes a whole number,
 * a decimal or a double, a double for a whole column becomes an int64_t, and the last one in the
 * row checks the range. Bound values and the SQL functions both go through them, so the two follow
 * the same rules. The rest are aggregates and helpers that SQL calls by name, once
 * add_number_functions() has registered them on the connection.
 */
#include "own/database/numbers_in_sql.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <limits>
#include <optional>

#include "own/database/columns.h"
#include "own/database/decimal_arithmetic.h"
#include "own/database/decimal_number.h"
#include "own/database/sql_function.h"
#include "server/store/database/numbers.h"
#include "server/store/database/texts.h"

namespace kob::store {

// Every type other than the two small ones gets the range of 64 bits, even one that is not whole,
// so ask holds_whole_numbers() first.
WholeNumbers numbers_of(int32_t type) {
  const auto all = [](auto number) {
    using Limits = std::numeric_limits<decltype(number)>;
    return WholeNumbers{Limits::min(), Limits::max()};
  };
  return type == GX_INT16_TYPE   ? all(int16_t{})
         : type == GX_INT32_TYPE ? all(int32_t{})
                                 : all(int64_t{});
}

// The order of the questions matters: a declaration with a size is rounded to its digits, a bare
// "numeric" takes any number of digits, and what is left goes by its plain type. 0 stands for a
// column that takes no numbers.
NumberType numbers_in(std::string_view declaration) {
  const DeclaredType type = type_of(declaration);
  if (is_rounded(declaration))
    return type.kob_type == GX_FLOAT64_TYPE
               ? NumberType(GX_FLOAT64_TYPE, type.size, type.decimal_digits)
               // A text has a sign besides.
               : NumberType(GX_INT64_TYPE, type.size - (type.kob_type == GX_STRING_TYPE));
  if (is_numeric(declaration)) return {GX_FLOAT64_TYPE, NumberType::kAny};
  return holds_numbers(type.kob_type) ? type.kob_type : 0;
}

namespace {

// A filled `why` is what marks a refusal. Callers look at it before they use the other members,
// which say nothing then.
NewNumber refused(std::string why) {
  NewNumber none;
  none.why = std::move(why);
  return none;
}

NewNumber too_large(std::string_view number, int32_t type) {
  // The hint is given only where a wider whole type would help, so not for bigint itself and not
  // for fractions.
  return refused(std::string(number) + " is too large for the column" +
                 (holds_whole_numbers(type) && type != GX_INT64_TYPE ? ": declare bigint" : ""));
}

NewNumber has_too_many_digits(std::string_view number) {
  return refused(std::string(number) +
                 " has more digits than a number in SQLite: declare varchar for it");
}

// What was computed has more digits than anybody wants to keep.
NewNumber rounded(DecimalNumber number, const NumberType& type, std::string_view given,
                  bool is_computed) {
  // Rounded first and measured then, since rounding can carry into a new digit: 999.999 for
  // numeric(5, 2) becomes 1000.00, which needs four places before the point where only 5 - 2 = 3
  // are left. Zero passes whatever its length.
  number.round(type.behind_point);
  if (!number.is_zero() && number.length() > type.digits - type.behind_point)
    return refused(std::string(given) + " is too large for numeric(" + std::to_string(type.digits) +
                   ", " + std::to_string(type.behind_point) + ")");
  if (holds_whole_numbers(type.kob_type)) {
    const std::optional<int64_t> whole = number.whole();
    return whole ? NewNumber{true, *whole, 0, {}} : has_too_many_digits(given);
  }
  // Someone who gives a number expects all its digits back, so one that a double can't hold is
  // refused. A computed one just becomes the nearest double.
  if (!is_computed && !number.fits_real()) return has_too_many_digits(given);
  return {false, 0, number.real(), {}};
}

}  // namespace

// For a column that neither rounds nor is of a small type the number stays whole, also where the
// column takes doubles, so nothing beyond 2^53 is lost here.
NewNumber new_number(int64_t number, const NumberType& type) {
  if (type.is_rounded()) return new_number(std::to_string(number), type);
  // By way of double it is cut to what a float can hold: 16777217 becomes 16777216.
  if (type.kob_type == GX_FLOAT32_TYPE) return new_number(static_cast<double>(number), type);
  // A column of "numeric" keeps all digits of a whole number.
  if (holds_whole_numbers(type.kob_type) && !numbers_of(type.kob_type).contain(number))
    return too_large(std::to_string(number), type.kob_type);
  return {true, number, 0, {}};
}

// Most amounts are far from the middle between two cents, and need no decimal digits for it.
static std::optional<double> surely_rounded(double number, const NumberType& column) {
  constexpr int kSureDigits = 12;  // of which a double has some more
  const bool is_amount = column.is_rounded() && !holds_whole_numbers(column.kob_type) &&
                         column.digits <= kSureDigits && column.behind_point >= 0 &&
                         column.behind_point <= column.digits;
  // With at most 12 digits the scaled number stays below 10^12, where neighbouring doubles lie
  // about 0.0001 apart. That is well within the margin of 0.001 kept around the middle below.
  if (!is_amount) return std::nullopt;
  const double cents = std::pow(10, column.behind_point), scaled = std::fabs(number * cents),
               part = scaled - std::floor(scaled), whole = std::round(scaled);
  // 12.344 with two places is 1234.4 in cents, far from a half, and gives 12.34. 2.675 lands at
  // about 267.5 and is left to the decimal way. So is 999.999 for numeric(5, 2), as its 100000
  // cents reach the limit, and there it is refused. The negated comparison catches NaN as well.
  if (!(whole < std::pow(10, column.digits)) || std::fabs(part - 0.5) < 1e-3) return std::nullopt;
  // Adding 0.0 makes 0 of the -0 that a small negative number such as -0.001 leaves behind.
  return std::copysign(whole, number) / cents + 0.0;
}

// Infinity has to be sorted out before the rounding steps, which need finite numbers. NaN passes
// by them: a column of fractions takes it as it is, and a whole one refuses it at its range check.
NewNumber new_number(double number, const NumberType& column) {
  if (column.is_rounded() && std::isinf(number))
    return too_large(digits_of(number), column.kob_type);
  if (const std::optional<double> sure = surely_rounded(number, column))
    return {false, 0, *sure, {}};
  if (column.is_rounded() && !std::isnan(number))
    return rounded(DecimalNumber::of(number, column.behind_point), column, digits_of(number), true);
  const int32_t type = column.kob_type;
  constexpr double kMost = 0x1p63;
  const bool is_float = type == GX_FLOAT32_TYPE;
  // Only a finite number that grows infinite as a float is too large, such as 1e39. One that was
  // infinite before is kept.
  if (is_float && std::isinf(static_cast<float>(number)) && !std::isinf(number))
    return too_large(digits_of(number), type);
  if (!holds_whole_numbers(type))
    return {false, 0, is_float ? double{static_cast<float>(number)} : number, {}};
  // In the usual rounding mode halves go to the even neighbour: 2.5 becomes 2, and 3.5 becomes 4.
  const double rounded = std::nearbyint(number);
  // The upper end is left out because 2^63 is a double but one more than int64_t holds, and the
  // cast below would be undefined for it. Written with "not", it refuses NaN too.
  if (!(rounded >= -kMost && rounded < kMost)) return too_large(digits_of(number), type);
  return new_number(static_cast<int64_t>(rounded), type);
}

// Tries the exact ways first, int64_t and decimal digits, and takes a double only when these don't
// apply. Unlike a double, which is rounded for a whole column, a text with a fraction is refused
// there: '1.5' is an error where 1.5 gives 2.
NewNumber new_number(std::string_view text, const NumberType& type) {
  constexpr std::string_view kBlanks = " \t\r\n";
  // Keeps the text as it came, so that the message shows the blanks that are cut off below.
  const auto given = [whole_text = text] { return "'" + std::string(whole_text) + "'"; };
  // A text of blanks alone gives npos here, and min() makes an empty text of it. In the next line
  // npos + 1 is 0, which also leaves it empty.
  text.remove_prefix(std::min(text.find_first_not_of(kBlanks), text.size()));
  text = text.substr(0, text.find_last_not_of(kBlanks) + 1);
  // std::from_chars() takes no plus sign. Before a minus it stays, so that "+-5" is not read as
  // -5.
  text.remove_prefix(text.size() > 1 && text[0] == '+' && text[1] != '-');
  const std::optional<DecimalNumber> decimal =
      type.digits ? DecimalNumber::read(text) : std::nullopt;
  if (decimal && type.is_rounded()) return rounded(*decimal, type, text, false);
  const char* const end = text.data() + text.size();
  int64_t whole = 0;
  // Both conditions are needed: "12.5" stops at the point, and "9223372036854775808" is out of
  // range. Each goes on to the ways below.
  if (const auto read = std::from_chars(text.data(), end, whole);
      read.ec == std::errc() && read.ptr == end)
    return new_number(whole, type);
  double real = 0;
  const bool has_digits = text.find_first_not_of("0123456789+-.eE") == text.npos;  // and no "inf"
  const auto read = std::from_chars(text.data(), end, real);
  const bool is_number = has_digits && read.ec == std::errc() && read.ptr == end;
  if (is_number && holds_whole_numbers(type.kob_type) && real != std::nearbyint(real))
    return refused(given() + " is no whole number");
  // For a bare "numeric": a whole number that is too long for int64_t and would lose digits as a
  // double.
  if (decimal && decimal->is_whole() && !decimal->fits_real()) return has_too_many_digits(text);
  // "9007199254740993.0", of which a double has not all digits.
  constexpr double kMostWhole = 0x1p53;
  // From 2^53 on a double may already have been rounded to a whole number, so the text is read
  // again digit by digit. If it doesn't fit int64_t, it falls through, and the double is refused
  // as too large.
  if (is_number && holds_whole_numbers(type.kob_type) && std::fabs(real) >= kMostWhole)
    if (const std::optional<DecimalNumber> all = DecimalNumber::read(text)) {
      // "9007199254740992.5" gets here, as its double has lost the half and passed the test above.
      if (!all->is_whole()) return refused(given() + " is no whole number");
      if (const std::optional<int64_t> number = all->whole()) return new_number(*number, type);
    }
  return is_number ? new_number(real, type) : refused(given() + " is no number");
}

// A whole number is written from its integer, as a double would change digits beyond 2^53.
std::string literal_of(const NewNumber& number) {
  return number.is_whole ? std::to_string(number.whole) : digits_of(number.real);
}

// Empty when the text may stand beside the operator. Otherwise the message ends with the first
// hint that fits: '1,5' gets "write 1.5", while '1,234.5' gets none of that kind, since two points
// make no number either.
std::string why_no_number(std::string_view text, const NumberMarker& where) {
  const auto is_number = [](std::string_view one) {
    return new_number(one, GX_FLOAT64_TYPE).why.empty();
  };
  // A field that nobody has filled in is equal to no number. NaN lies behind all fractions, as
  // texts do to SQLite, which keeps none; whole numbers have none.
  const bool is_counted = where.sign == '+' || where.sign == '*',
             may_stand = text.empty() ? where.sign == '='
                                      : !is_counted && !where.is_whole && is_same_word(text, "NaN");
  if (is_number(text) || may_stand) return {};
  std::string with_point(text);
  std::ranges::replace(with_point, ',', '.');
  const bool is_truth = is_same_word(text, "true") || is_same_word(text, "false");
  return "'" + std::string(text) + "' beside " + where.beside + " is no number" +
         (is_number(with_point) ? ": write " + with_point
          : is_truth            ? ": write " + std::string(text)
          : where.sign == '+'   ? ": write || to join texts"
                                : "");
}

// The end of a call whose value stands before it. The order has to be that in which
// give_new_number() reads its last three arguments.
std::string behind_new_number(const NumberType& type) {
  return ", " + std::to_string(type.kob_type) + ", " + std::to_string(type.digits) + ", " +
         std::to_string(type.behind_point) + ")";
}

// The factor lifts a value that lies a hair below the middle: 1.005 is stored as
// 1.00499999999999989 and would round down to 1.00, but times the factor it is just above 1.005.
// Beyond 15 digits the factor is left out, as it would change digits that are kept.
std::string behind_rounded(const NumberType& type) {
  constexpr int32_t kSureDigits = 15;
  return std::string(")") + (type.digits > kSureDigits ? "" : " * 1.0000000000000004") + ", " +
         std::to_string(type.behind_point) + ")";
}

// `type` tells what `value` points to, and `column` what it has to become. On false the failure is
// noted in the results of the statement and the place is left unbound.
bool bind_new_number(Statement& statement, int place, const NumberType& column, int32_t type,
                     const void* value) {
  const auto read = [&]() -> NewNumber {
    switch (type) {
      case GX_INT16_TYPE:
        return new_number(int64_t{value_at<int16_t>(value)}, column);
      case GX_INT32_TYPE:
        return new_number(int64_t{value_at<int32_t>(value)}, column);
      case GX_INT64_TYPE:
        return new_number(value_at<int64_t>(value), column);
      case GX_FLOAT32_TYPE:
        return new_number(double{value_at<float>(value)}, column);
      case GX_FLOAT64_TYPE:
        return new_number(value_at<double>(value), column);
      case GX_STRING_TYPE:
      case GX_NSTRING_TYPE:
        return new_number(to_utf8(static_cast<const WChar*>(value)), column);
      default:
        return refused("a value that is no number is bound where the column takes numbers");
    }
  };
  const NewNumber number = read();
  if (!number.why.empty()) {  // as for a value that stands in the text
    statement.results().note(Failure{kWrongSql, from_utf8(number.why)});
    return false;
  }
  // Bound as an integer, a whole number keeps all its 64 bits.
  if (number.is_whole)
    statement.bind(place, number.whole);
  else
    statement.bind(place, number.real);
  return true;
}

namespace {

void give_number(const NewNumber& number, sqlite3_context* context) {
  if (number.is_whole) return sqlite3_result_int64(context, number.whole);
  sqlite3_result_double(context, number.real);
}

// The arguments are the value and then the three that behind_new_number() writes. For NULL no
// result is set, which SQLite takes as NULL.
void give_new_number(sqlite3_context* context, int, sqlite3_value** arguments) {
  const Cell value(arguments[0]);
  const NumberType type(sqlite3_value_int(arguments[1]), sqlite3_value_int(arguments[2]),
                        sqlite3_value_int(arguments[3]));
  NewNumber number;
  switch (value.type()) {
    case SQLITE_NULL:
      return;
    case SQLITE_INTEGER:
      number = new_number(value.number(), type);
      break;
    case SQLITE_FLOAT:
      number = new_number(value.real(), type);
      break;
    case SQLITE_TEXT:
      number = new_number(value.bytes(), type);
      break;
    default:
      number = refused("a blob is no number");
  }
  if (!number.why.empty())
    return sqlite3_result_error(context, number.why.data(), static_cast<int>(number.why.size()));
  give_number(number, context);
}

// With type 0 this is only an attempt: '12' becomes 12, and 'abc' stays the text it is. With a
// type, a text that is no number is an error. Whatever is not a text passes unchanged.
void give_known_number(sqlite3_context* context, int, sqlite3_value** arguments) {
  const Cell value(arguments[0]);
  if (value.type() != SQLITE_TEXT) return sqlite3_result_value(context, value.get());
  const int32_t type = sqlite3_value_int(arguments[1]);
  const NewNumber number = new_number(value.bytes(), type ? type : GX_FLOAT64_TYPE);
  if (number.why.empty()) return give_number(number, context);
  if (!type) return sqlite3_result_value(context, value.get());
  sqlite3_result_error(context, number.why.data(), static_cast<int>(number.why.size()));
}

// Fractions are divided as decimals, because fmod() of 0.3 by 0.1 gives 0.09999999999999998
// instead of 0. It steps in only where the decimal way has no result.
void give_remainder(sqlite3_context* context, int, sqlite3_value** arguments) {
  const Cell number(arguments[0]), by(arguments[1]);
  constexpr int32_t kDigits = 2;  // of most amounts
  const auto decimal = [](Cell cell) {
    return cell.type() == SQLITE_INTEGER ? DecimalNumber::read(std::to_string(cell.number()))
                                         : DecimalNumber::of(cell.real(), kDigits);
  };
  // As "%", nothing divided by nothing is NULL.
  if (number.type() == SQLITE_NULL || by.type() == SQLITE_NULL || by.real() == 0) return;
  // "id % ?" is whole where a whole number is bound.
  if (number.type() == SQLITE_INTEGER && by.type() == SQLITE_INTEGER)
    return sqlite3_result_int64(context, by.number() == -1 ? 0 : number.number() % by.number());
  const std::optional<double> rest = decimal(number)->remainder(*decimal(by));
  sqlite3_result_double(context, rest ? *rest : std::fmod(number.real(), by.real()));
}

// Writes a number with a fixed count of places, so that 5 with two of them is the text "5.00".
// Texts, blobs, NULL, and whole numbers without places come back as they are.
void give_amount(sqlite3_context* context, int, sqlite3_value** arguments) {
  const Cell value(arguments[0]);
  const int digits = std::clamp(sqlite3_value_int(arguments[1]), 0, 50);
  const bool is_whole = value.type() == SQLITE_INTEGER;
  if ((is_whole && !digits) || (!is_whole && value.type() != SQLITE_FLOAT))
    return sqlite3_result_value(context, value.get());
  // Enough for the largest double: 309 digits, a sign, a point and the 50 places to which the
  // count is limited above.
  char text[400];
  const double number = value.real() + 0.0;  // which makes 0 of -0
  const auto written =
      std::to_chars(text, text + sizeof text, number, std::chars_format::fixed, digits);
  // The text lies on the stack, so SQLite has to copy it before this returns.
  sqlite3_result_text(context, text, static_cast<int>(written.ptr - text), SQLITE_TRANSIENT);
}

void give_text(sqlite3_context* context, const std::string& text) {
  sqlite3_result_text(context, text.data(), static_cast<int>(text.size()), SQLITE_TRANSIENT);
}

void give_digits(sqlite3_context* context, int, sqlite3_value** arguments) {
  const Cell value(arguments[0]);
  if (value.type() != SQLITE_FLOAT) return sqlite3_result_value(context, value.get());
  give_text(context, digits_of(value.real()));
}

// The cast drops what a double holds beyond a float, before the digits are written.
void give_real_text(sqlite3_context* context, int, sqlite3_value** arguments) {
  const Cell value(arguments[0]);
  if (!value.is_number()) return sqlite3_result_value(context, value.get());
  give_text(context, digits_of(static_cast<float>(value.real())));
}

// What an addition drops is kept apart (Neumaier). Whole numbers stay whole, or fail, as in SQLite,
// which places it at a multiple of 8: no `long double` can stand there.
struct Sum {
  // SQLite hands this memory out filled with zeros and runs no constructor, so all zeros have to
  // mean an empty sum.
  double real, dropped;
  int64_t whole, count;
  // Neither is taken back when a row leaves the window. `whole` is not kept up once one of them is
  // set.
  bool has_fractions, is_too_large;

  void add(double value) {
    const double next = real + value;
    // The larger one has to come first for the difference to be exact. After 1e16 + 1 `real` is
    // still 1e16 and `dropped` is 1, so taking 1e16 away again leaves 1 and not 0. A compiler that
    // may reorder floating point would fold this to nothing.
    dropped += std::fabs(real) >= std::fabs(value) ? (real - next) + value : (value - next) + real;
    real = next;
  }
  // What is balanced may be less than nothing by its sign alone.
  double told() const { return (std::isfinite(real) ? real + dropped : real) + 0.0; }
};

// 1 adds a row, and -1 takes one out again that leaves the window.
template <int kSign>
void add_to_sum(sqlite3_context* context, int, sqlite3_value** arguments) {
  auto* const sum = static_cast<Sum*>(sqlite3_aggregate_context(context, sizeof(Sum)));
  // A text that looks like a number counts as that number. Any other text counts as 0.0 and makes
  // the sum one of fractions.
  const int type = sqlite3_value_numeric_type(arguments[0]);
  if (!sum || type == SQLITE_NULL) return;
  sum->count += kSign;
  if (type != SQLITE_INTEGER) {
    sum->has_fractions = true;
    return sum->add(kSign * sqlite3_value_double(arguments[0]));
  }
  const int64_t value = sqlite3_value_int64(arguments[0]);
  // The doubles are kept up for whole numbers too: a fraction may still follow, and the averages
  // read nothing else.
  sum->add(kSign * static_cast<double>(value));
  if (sum->has_fractions || sum->is_too_large) return;
  sum->is_too_large = kSign > 0 ? __builtin_add_overflow(sum->whole, value, &sum->whole)
                                : __builtin_sub_overflow(sum->whole, value, &sum->whole);
}

// Serves for the end and for each step of a window, so it must leave the sum as it is. Size 0
// allocates nothing: without any row the pointer is null, and the result NULL, as it is when all
// values were NULL.
void tell_sum(sqlite3_context* context) {
  const auto* const sum = static_cast<Sum*>(sqlite3_aggregate_context(context, 0));
  if (!sum || sum->count <= 0) return;
  if (sum->is_too_large) return sqlite3_result_error(context, "integer overflow", -1);
  if (sum->has_fractions) return sqlite3_result_double(context, sum->told());
  sqlite3_result_int64(context, sum->whole);
}

enum class Averages { kOfDoubles, kOfNumeric };
// Doesn't ask for is_too_large, as it divides the sum of doubles: whole numbers whose sum() fails
// with an overflow still have an average.
template <Averages kWhich>
void tell_average(sqlite3_context* context) {
  const auto* const sum = static_cast<Sum*>(sqlite3_aggregate_context(context, 0));
  if (!sum || sum->count <= 0) return;
  const auto count = static_cast<double>(sum->count);
  const double all = sum->told();
  sqlite3_result_double(context, kWhich == Averages::kOfDoubles
                                     ? all / count
                                     : decimal_quotient(without_last_digits(all), count));
}

}  // namespace

// "sum" and "avg" take the place of SQLite's own functions on this connection.
// SQLITE_DETERMINISTIC holds since the results depend on the arguments alone, and SQLITE_INNOCUOUS
// lets views and triggers call them even where the schema is not trusted.
void add_number_functions(sqlite3* database) {
  constexpr int kFlags = SQLITE_UTF8 | SQLITE_INNOCUOUS | SQLITE_DETERMINISTIC;
  sqlite3_create_window_function(database, "sum", 1, kFlags, nullptr, add_to_sum<1>, tell_sum,
                                 tell_sum, add_to_sum<-1>, nullptr);
  constexpr auto tell_double = tell_average<Averages::kOfDoubles>;
  constexpr auto tell_numeric = tell_average<Averages::kOfNumeric>;
  sqlite3_create_window_function(database, "avg", 1, kFlags, nullptr, add_to_sum<1>, tell_double,
                                 tell_double, add_to_sum<-1>, nullptr);
  sqlite3_create_window_function(database, "kob_average", 1, kFlags, nullptr, add_to_sum<1>,
                                 tell_numeric, tell_numeric, add_to_sum<-1>, nullptr);
  add_function<give_new_number>(database, "kob_new_number", 4, kFlags);
  add_function<give_known_number>(database, "kob_number", 2, kFlags);
  add_function<give_remainder>(database, "kob_remainder", 2, kFlags);
  add_function<give_amount>(database, "kob_amount", 2, kFlags);
  add_function<give_real_text>(database, "kob_real_text", 1, kFlags);
  add_function<give_digits>(database, "kob_digits", 1, kFlags);
  add_decimal_functions(database);
}

}  // namespace kob::store
