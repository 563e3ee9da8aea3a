// Numbers that SQL writes. SQLite takes any value for a column of numbers: "12,5" stays a text
// there, which no client can read and sum() takes for 12.
#ifndef KOB_SERVER_SQLITE_OWN_DATABASE_NUMBERS_IN_SQL_H_
#define KOB_SERVER_SQLITE_OWN_DATABASE_NUMBERS_IN_SQL_H_

#include <sqlite3.h>

#include <cstdint>
#include <string>
#include <string_view>

#include "own/database/statement.h"
#include "server/store/database/numbers.h"

namespace kob::store {

// Of a type with 16 or 32 bits.
struct WholeNumbers {
  int64_t least, most;
  bool contain(int64_t number) const { return number >= least && number <= most; }
};
WholeNumbers numbers_of(int32_t type);

// What a column of numbers takes.
struct NumberType {
  // Numbers of any length.
  static constexpr int32_t kAny = -1;
  NumberType(int32_t type, int32_t all = 0, int32_t behind = 0)
      : kob_type(type), digits(all), behind_point(behind) {}
  bool is_rounded() const { return digits > 0; }
  bool operator==(const NumberType&) const = default;

  int32_t kob_type;
  int32_t digits, behind_point;  // of "numeric"; 0 for other numbers
};
// Of a column that is declared so. A kob_type of 0 for one without numbers.
NumberType numbers_in(std::string_view declaration);

// A number as a column of some type holds it, or why it can't.
struct NewNumber {
  bool is_whole = false;
  int64_t whole = 0;
  double real = 0;
  std::string why;
};
NewNumber new_number(int64_t number, const NumberType& type);
// As PostgreSQL does, a fraction is rounded for a column of whole numbers.
NewNumber new_number(double number, const NumberType& type);
NewNumber new_number(std::string_view text, const NumberType& type);
std::string literal_of(const NewNumber& number);

// Why a text can't stand beside a number with which SQL compares it, or counts; empty for one that
// can. `where`: also of a text that stands in the statement.
std::string why_no_number(std::string_view text, const NumberMarker& where);

// Binds a value to a marker that stands for such a number. False for a value that is no number and
// no text of one.
bool bind_new_number(Statement& statement, int place, const NumberType& column, int32_t type,
                     const void* value);

// What stands behind a value that stands behind "kob_new_number(".
std::string behind_new_number(const NumberType& type);
// The same behind "round((", for what other programs run, too. That goes by the double, which may
// lie below 1.005.
std::string behind_rounded(const NumberType& type);

// kob_new_number(value, type, digits, digits behind the point): the value as a column holds it that
// takes such numbers; what is none of them is an error.
// kob_number(value, type): the number of a text, and any other value as it is. With a type of 0 a
// text may also be none, which is an error else. kob_remainder(a, b): what a division of "numeric"
// leaves, where "%" has whole numbers alone. kob_amount(value, digits): with so many behind the
// point, "7.00" for 7.
// kob_real_text(value): the text of a "float4", "0.1", whose double has more digits.
// kob_digits(value): a fraction as PostgreSQL writes it into a text, "7" for 7.0.
// sum(value), avg(value): SQLite's own, without the cents that a million additions of doubles lose.
// kob_average(value): avg() of "numeric", the same for the same sum in whatever order.
// Also those of decimal_arithmetic.h.
void add_number_functions(sqlite3* database);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_DATABASE_NUMBERS_IN_SQL_H_
