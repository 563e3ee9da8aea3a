// SQLite 3.40 gives each column that RETURNING names the type of the table's first one, and its NOT
// NULL: "amount < 100" compares texts when that is a text, "seen IS NULL" is never true, and beside
// a date whole numbers lose digits. So a column gets its own type back where it is computed with,
// and none where it is a number by itself:
//
//   UPDATE t SET ... RETURNING id, amount < 100
//   UPDATE t SET ... RETURNING ifnull(id, NULL) AS id, CAST(amount AS numeric) < 100 AS ...
#ifndef KOB_SERVER_SQLITE_OWN_SQL_RETURNED_TYPES_H_
#define KOB_SERVER_SQLITE_OWN_SQL_RETURNED_TYPES_H_

#include <string>

namespace kob::store {

class Session;
class WordedText;

// Empty for a text without such columns.
std::string with_returned_types(Session& s, const WordedText& text);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_SQL_RETURNED_TYPES_H_
