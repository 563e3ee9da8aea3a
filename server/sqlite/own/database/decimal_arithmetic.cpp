/*
 * Registers SQL functions that add, subtract, divide and round doubles as if these were decimal
 * numbers. Two operands are first turned into whole numbers of one decimal unit, with which a
 * double computes exactly or with one rounding. Where that fails, the plain result is cut to the
 * digits that can still be relied upon. Nothing is kept between calls: a result depends on the
 * arguments alone.
 */
#include "own/database/decimal_arithmetic.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <iterator>
#include <optional>
#include <string_view>

#include "own/database/sql_function.h"
#include "own/database/statement.h"

namespace kob::store {
namespace {

constexpr int kSureDigits = 15;
constexpr double kTens[] = {1,   1e1, 1e2,  1e3,  1e4,  1e5,  1e6,  1e7,
                            1e8, 1e9, 1e10, 1e11, 1e12, 1e13, 1e14, 1e15};
static_assert(std::size(kTens) == kSureDigits + 1);
constexpr double kMostWhole = 0x1p53;  // up to which doubles have all whole numbers

// 131.30 is 1313 by 10.
struct Parts {
  // Dividing `whole` by kTens[tens] gives exactly the double that was taken apart.
  double whole;
  int tens;
};
// Nothing for a number that has more digits than a double tells.
std::optional<Parts> parts_of(double number) {
  // Counting up finds the shortest form: 1.005 fails with 1, 10 and 100, then 1.005 * 1000 is
  // 1004.9999999999999, which rounds to 1005.
  for (int tens = 0; tens <= kSureDigits; ++tens) {
    const double scaled = number * kTens[tens], whole = std::nearbyint(scaled);
    // Negated, so that NaN leaves here as well as infinities and whatever reaches 1e15.
    if (!(std::fabs(scaled) < kTens[kSureDigits])) return std::nullopt;
    // The tolerance forgives the rounding of the product, and the division proves the guess.
    // 0.19999999999999998 is close to 2 tenths, but 2 / 10 is another double.
    if (std::fabs(scaled - whole) <= 1e-15 * std::fabs(scaled) && whole / kTens[tens] == number)
      return Parts{whole, tens};
  }
  return std::nullopt;
}

// In the least parts of both.
struct Pair {
  double first, second;
  int tens;
};
std::optional<Pair> in_same_parts(double first, double second) {
  const std::optional<Parts> a = parts_of(first), b = a ? parts_of(second) : std::nullopt;
  if (!b) return std::nullopt;
  const int tens = std::max(a->tens, b->tens);
  const Pair both{a->whole * kTens[tens - a->tens], b->whole * kTens[tens - b->tens], tens};
  // Half the limit, so that the sum of both is exact, too. 1e14 and 0.001 would need 1e17
  // thousandths and are refused.
  const bool is_exact = std::max(std::fabs(both.first), std::fabs(both.second)) < kMostWhole / 2;
  return is_exact ? std::optional(both) : std::nullopt;
}

// With so many digits where these end in zeros: behind them a double has what nobody means.
double shortened(double number, int digits) {
  if (!std::isfinite(number)) return number;
  char text[40];
  char* const end =
      std::to_chars(text, text + sizeof text, number, std::chars_format::scientific, digits - 1)
          .ptr;
  const std::string_view all(text, std::find(text, end, 'e') - text);
  constexpr std::string_view kZeros = "00";
  // At 15 digits 0.19999999999999998 reads "2.00000000000000" and becomes 0.2, while a third ends
  // in "33" and keeps its bits.
  if (digits > 3 && all.ends_with(kZeros)) std::from_chars(text, end, number);
  return number;
}

// What lies below the digits that the larger one has for sure is nothing.
double decimal_sum(double a, double b) {
  // 12345.67 - 12345.665 is 12345670 - 12345665 thousandths, hence 5 / 1000. Adding 0.0 turns -0.0
  // into 0.
  if (const std::optional<Pair> both = in_same_parts(a, b))
    return (both->first + both->second) / kTens[both->tens] + 0.0;
  const double sum = a + b, most = std::max(std::fabs(a), std::fabs(b));
  if (!std::isfinite(sum) || most == 0) return sum;
  // The place of the 15th digit of the larger operand: 1e-10 for 12345.67. A sum of 0.005 beside
  // it has 8 digits left that count.
  const double unit = std::pow(10, std::floor(std::log10(most)) + 1 - kSureDigits);
  if (std::fabs(sum) < unit) return 0;
  return shortened(sum, static_cast<int>(std::log10(std::fabs(sum) / unit)) + 1);
}

template <int kSign>
void give_sum(sqlite3_context* context, int, sqlite3_value** arguments) {
  const int first = sqlite3_value_numeric_type(arguments[0]),
            second = sqlite3_value_numeric_type(arguments[1]);
  if (first == SQLITE_NULL || second == SQLITE_NULL) return;
  if (first == SQLITE_INTEGER && second == SQLITE_INTEGER) {
    const int64_t a = sqlite3_value_int64(arguments[0]), b = sqlite3_value_int64(arguments[1]);
    int64_t sum = 0;
    const bool is_too_large =
        kSign > 0 ? __builtin_add_overflow(a, b, &sum) : __builtin_sub_overflow(a, b, &sum);
    // A sum beyond 64 bits goes on below as a double.
    if (!is_too_large) return sqlite3_result_int64(context, sum);
  }
  sqlite3_result_double(context, decimal_sum(sqlite3_value_double(arguments[0]),
                                             kSign * sqlite3_value_double(arguments[1])));
}

void give_divided(sqlite3_context* context, int, sqlite3_value** arguments) {
  // NULL reads as 0 here, so a NULL divisor gives NULL, too. Whole numbers are divided as doubles:
  // 7 by 2 is 3.5.
  const double divisor = sqlite3_value_double(arguments[1]);
  // As "/", which gives NULL for a division by nothing.
  if (sqlite3_value_type(arguments[0]) == SQLITE_NULL || divisor == 0) return;
  sqlite3_result_double(context, decimal_quotient(sqlite3_value_double(arguments[0]), divisor));
}

template <double (*kShorten)(double)>
void give_shortened(sqlite3_context* context, int, sqlite3_value** arguments) {
  const Cell value(arguments[0]);
  if (value.type() != SQLITE_FLOAT) return sqlite3_result_value(context, value.get());
  sqlite3_result_double(context, kShorten(value.real()));
}

// Of amounts that cancel each other a double may keep less than anybody means.
double without_remains(double sum) {
  // 0.1 + 0.2 - 0.3 leaves about 5.55e-17, which becomes 0.
  constexpr double kNothing = 1e-15;
  return std::fabs(sum) < kNothing ? 0 : without_last_digits(sum);
}

// With so many digits, of which a double tells 15 for sure.
double with_digits(double number, int digits) {
  if (!std::isfinite(number)) return number;
  char text[40];
  // Unlike shortened() it rounds whatever the last digits are: the float4 0.1 is
  // 0.10000000149011612 as a double, and 0.1 again with 6 digits.
  const auto written =
      std::to_chars(text, text + sizeof text, number, std::chars_format::scientific,
                    std::clamp(digits, 1, kSureDigits) - 1);
  std::from_chars(text, written.ptr, number);
  return number;
}

void give_decimal(sqlite3_context* context, int, sqlite3_value** arguments) {
  const Cell value(arguments[0]);
  if (value.type() != SQLITE_FLOAT) return sqlite3_result_value(context, value.get());
  sqlite3_result_double(context, with_digits(value.real(), sqlite3_value_int(arguments[1])));
}

}  // namespace

double decimal_quotient(double dividend, double divisor) {
  // 131.30 / 7 becomes 1313 / 70, and 393.90 / 21 becomes 3939 / 210: equal fractions of exact
  // numbers, which one division rounds to the same double.
  if (const std::optional<Pair> both = in_same_parts(dividend, divisor))
    return both->first / both->second + 0.0;
  return without_last_digits(dividend / divisor);
}

double without_last_digits(double number) {
  return parts_of(number) ? number : shortened(number, kSureDigits);
}

void add_decimal_functions(sqlite3* database) {
  // Deterministic functions may stand in indexes, which store their results: another way of
  // rounding would no longer agree with entries already written.
  constexpr int kFlags = SQLITE_UTF8 | SQLITE_INNOCUOUS | SQLITE_DETERMINISTIC;
  add_function<give_divided>(database, "kob_divided", 2, kFlags);
  add_function<give_sum<1>>(database, "kob_plus", 2, kFlags);
  add_function<give_sum<-1>>(database, "kob_minus", 2, kFlags);
  add_function<give_shortened<without_last_digits>>(database, "kob_quotient", 1, kFlags);
  add_function<give_shortened<without_remains>>(database, "kob_balance", 1, kFlags);
  add_function<give_decimal>(database, "kob_decimal", 2, kFlags);
}

}  // namespace kob::store
