/*
 * Computes one SQL aggregate bit by bit: add() takes single values or what another tally has
 * gathered, number() and tell() give the result. The statistic decides what counts: extreme_ for
 * the least and greatest, sum_ and the count in numbers_ for sums and averages, numbers_ for the
 * others. So a tally must be told the same statistic in each call.
 */
#include "own/tables/tally.h"

#include <algorithm>
#include <new>

#include "kob/statistics.h"
#include "own/database/statement.h"

namespace kob::store {
namespace {

// As SQL orders them: numbers, texts, objects.
bool is_less(const Cell& a, const Cell& b) {
  // Integers are compared as such: as doubles, 9007199254740992 and 9007199254740993 would be
  // equal.
  if (a.is_number() && b.is_number())
    return a.type() == SQLITE_INTEGER && b.type() == SQLITE_INTEGER ? a.number() < b.number()
                                                                    : a.real() < b.real();
  if (a.is_number() || b.is_number()) return a.is_number();
  if (a.type() != b.type()) return a.type() == SQLITE_TEXT;
  return a.bytes() < b.bytes();
}

bool is_extreme(int32_t statistic) {
  return statistic == GX_MIN_STATS || statistic == GX_MAX_STATS;
}

bool is_of_sum(int32_t statistic) {
  return statistic == GX_SUM_STATS || statistic == GX_AVERAGE_STATS;
}

}  // namespace

void Tally::take_extreme(int32_t statistic, sqlite3_value* value) {
  // The first value is taken as it comes; of equal ones the earlier stays.
  if (extreme_ && !(statistic == GX_MIN_STATS ? is_less(value, extreme_.get())
                                              : is_less(extreme_.get(), value)))
    return;
  // An argument from SQLite doesn't outlive the call of the function, so a copy is kept. Null
  // means that memory ran out.
  extreme_.reset(sqlite3_value_dup(value));
  if (!extreme_) throw std::bad_alloc();
}

void Tally::add(int32_t statistic, sqlite3_value* value) {
  if (sqlite3_value_type(value) == SQLITE_NULL) return;
  if (is_extreme(statistic)) return take_extreme(statistic, value);
  if (statistic == GX_COUNT_STATS) return numbers_.add_rows(1);
  const double number = sqlite3_value_double(value);
  sum_ += number;
  if (is_of_sum(statistic))
    numbers_.add_rows(1);
  else
    numbers_.add(number);
}

void Tally::add(int32_t statistic, const Tally& others) {
  if (is_extreme(statistic)) {
    if (others.extreme_) take_extreme(statistic, others.extreme_.get());
  } else if (statistic == GX_COUNT_STATS || is_of_sum(statistic)) {
    numbers_.add_rows(others.numbers_.count());
    sum_ += others.sum_;
  } else {
    numbers_.add(others.numbers_);
  }
}

std::optional<double> Tally::number(int32_t statistic) const {
  const int64_t count = numbers_.count();
  if (statistic == GX_COUNT_STATS) return static_cast<double>(count);
  if (is_extreme(statistic))
    return extreme_ ? std::optional(sqlite3_value_double(extreme_.get())) : std::nullopt;
  // Variance and deviation need two values, sums and averages one.
  if (count < (statistic == GX_VARIANCE_STATS || statistic == GX_STDDEV_STATS ? 2 : 1))
    return std::nullopt;
  return statistic == GX_SUM_STATS       ? sum_
         : statistic == GX_AVERAGE_STATS ? sum_ / static_cast<double>(count)
         : statistic == GX_STDDEV_STATS  ? numbers_.deviation()
                                         : numbers_.variance();
}

void Tally::tell(int32_t statistic, sqlite3_context* result) const {
  if (statistic == GX_COUNT_STATS) return sqlite3_result_int64(result, numbers_.count());
  if (is_extreme(statistic)) {
    // Hands over the value itself, so the least of texts stays a text. Where no result is set,
    // SQLite answers NULL.
    if (extreme_) sqlite3_result_value(result, extreme_.get());
  } else if (const auto value = number(statistic)) {
    sqlite3_result_double(result, *value);
  }
}

}  // namespace kob::store
