// What SQLite computes with whole numbers, and PostgreSQL with fractions. SQLite goes by the values
// that it meets, and 5.00 is the whole number 5 there:
//
//   amount / 2                      CAST(amount AS real) / 2
//   amount % 1                      kob_remainder(amount, 1)
//   CAST(paid AS numeric(12, 2))    CAST(kob_new_number(paid, 4, 12, 2) AS numeric real(12, 2))
//
// The types of both sides tell (expression_types.h): so "n / 2" stays whole where n is an integer.
#ifndef KOB_SERVER_SQLITE_OWN_SQL_FRACTIONS_H_
#define KOB_SERVER_SQLITE_OWN_SQL_FRACTIONS_H_

#include <string>
#include <string_view>

#include "server/store/session/session.h"

namespace kob::store {

// Looked for in each statement, so that this takes no tokens.
bool may_have_fractions(std::string_view sql);
// The statement with other words for them; empty where it needs none. What a definition keeps
// (`is_kept`) has functions that other programs know, too, and sees the rows around it
// (sql_definitions.h).
std::string with_fractions(Session& s, std::string_view sql, bool is_kept = false,
                           std::string_view rows_around = {});

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_SQL_FRACTIONS_H_
