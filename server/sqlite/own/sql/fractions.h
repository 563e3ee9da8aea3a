// How PostgreSQL computes with "numeric". SQLite goes by the values that it meets, of which 5.00 is
// the whole number 5, and 0.1 + 0.2 is a bit more than 0.3:
//
//   amount / 2                      kob_divided(amount, 2)
//   avg(amount) = 0.2               kob_average(amount) = 0.2
//   net + tax = gross               kob_rounded(net + tax, 2) = gross
//   net - ?                         kob_minus(net, ?)
//   HAVING sum(amount) <> 0         HAVING kob_rounded(sum(amount), 2) <> 0
//   'EUR ' || amount                'EUR ' || kob_amount(amount, 2)
//   amount % 1                      kob_remainder(amount, 1)
//   CAST(paid AS numeric(12, 2))    CAST(kob_new_number(paid, 4, 12, 2) AS numeric real(12, 2))
//
// What is a "float4" has 32 bits, also where it is computed or chosen from other numbers.
//
// The types of both sides tell (expression_types.h): so "n / 2" stays whole where n is an integer.
#ifndef KOB_SERVER_SQLITE_OWN_SQL_FRACTIONS_H_
#define KOB_SERVER_SQLITE_OWN_SQL_FRACTIONS_H_

#include <string>

#include "own/database/statement.h"

namespace kob::store {

class Session;
class WordedText;
struct SqlExpression;

// A statement with other words for that; empty where it needs none. What a definition keeps has
// functions that other programs know, too.
std::string with_fractions(Session& s, const WordedText& text, const Prepared& statement);
std::string with_fractions_kept(Session& s, const WordedText& text);

// As PostgreSQL makes a text of a number that stands in SQL, perhaps with a sign: "0.5" of .5.
// Empty for all else.
std::string text_of_number(const SqlExpression& e);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_SQL_FRACTIONS_H_
