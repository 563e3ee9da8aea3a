// Sums and quotients of doubles that stand for decimal numbers. PostgreSQL computes exactly with
// "numeric": 131.30 / 7 is 393.90 / 21 there, and 12345.67 - 12345.665 is 0.005.
#ifndef KOB_SERVER_SQLITE_OWN_DATABASE_DECIMAL_ARITHMETIC_H_
#define KOB_SERVER_SQLITE_OWN_DATABASE_DECIMAL_ARITHMETIC_H_

#include <sqlite3.h>

namespace kob::store {

// By a number that isn't 0.
double decimal_quotient(double dividend, double divisor);
// 0.2 for 0.19999999999999998; a third of 1 has all digits that there are.
double without_last_digits(double number);

// kob_divided(a, b), kob_plus(a, b), kob_minus(a, b): of "numeric", also of whole numbers.
// kob_quotient(value): without_last_digits(). kob_balance(value): the same of a sum, which may be
// nothing. kob_decimal(value, digits): the "numeric" that PostgreSQL makes of a double, with 15
// digits, or of a "float4", with 6.
void add_decimal_functions(sqlite3* database);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_DATABASE_DECIMAL_ARITHMETIC_H_
