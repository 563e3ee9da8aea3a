// Names for the columns of a statement that are looked at by what they hold.
#ifndef KOB_SERVER_SQLITE_OWN_SQL_NAMED_COLUMNS_H_
#define KOB_SERVER_SQLITE_OWN_SQL_NAMED_COLUMNS_H_

#include <string>
#include <vector>

namespace kob::store {

class Session;
class WordedText;
struct SqlQuery;
class SqlStatement;

bool has_star(const SqlQuery& rows);
// Of the table that a statement writes, with quotes.
std::vector<std::string> names_of_all_columns(Session& s, const SqlStatement& statement);

// Rows that are written go by the types of their columns, once it is clear which they are:
//
//   INSERT INTO days (day, n) SELECT seen, n FROM visits ORDER BY seen LIMIT 1
//   INSERT INTO days (day, n) WITH kob_given (day, n) AS (SELECT seen, n FROM visits ORDER BY seen
//     LIMIT 1) SELECT day, n FROM kob_given WHERE true
//
// Else moments of one day would be equal before they are chosen, ordered or grouped. The same for
// "SELECT *", whose columns have no names here. Empty where that changes nothing.
std::string with_named_values(Session& s, const WordedText& text);

// "SELECT DISTINCT * FROM visits" and "day IN (SELECT * FROM days)" compare whole rows, among which
// there may be dates and UUIDs: "*" becomes the names of these columns. Empty as above.
std::string with_compared_columns(Session& s, const WordedText& text);

// "SELECT * FROM visits JOIN places USING (place)" gives what the tables have in common first, and
// then the rest of each. SQLite leaves it where the first table has it, and "INSERT INTO t SELECT
// *" would put values into strange columns. Empty where the order is the same.
std::string with_joined_columns(Session& s, const WordedText& text);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_SQL_NAMED_COLUMNS_H_
