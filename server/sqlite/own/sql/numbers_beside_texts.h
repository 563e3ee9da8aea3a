// "count(*) > '1'", and "abs(change) < ?" with the text of a number, as programs bind what people
// have typed into a form. To SQLite each text is greater than each number that is computed, so a
// DELETE would take all rows. A column makes a number of the text by itself, and so does a CAST:
//
//   abs(change) < ?        CAST(abs(change) AS numeric) < ?
//
// What is the text of no number stays greater.
#ifndef KOB_SERVER_SQLITE_OWN_SQL_NUMBERS_BESIDE_TEXTS_H_
#define KOB_SERVER_SQLITE_OWN_SQL_NUMBERS_BESIDE_TEXTS_H_

#include <string>
#include <string_view>

#include "server/store/session/session.h"

namespace kob::store {

// The statement with such casts; empty where it needs none. That of a definition sees the rows
// around it (sql_definitions.h).
std::string with_numbers_beside_texts(Session& s, std::string_view sql,
                                      std::string_view rows_around = {});

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_SQL_NUMBERS_BESIDE_TEXTS_H_
