// SQLite 3.40 gives each column that RETURNING names the type of the table's first one, and its NOT
// NULL: "amount < 100" compares texts when that is a text, and "seen IS NULL" is never true. Where
// such a column is computed with, it gets its own type back:
//
//   UPDATE t SET ... RETURNING amount < 100    ... RETURNING CAST(amount AS numeric) < 100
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
