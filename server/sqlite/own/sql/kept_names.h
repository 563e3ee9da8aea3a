// Names for the values that a trigger writes. What is written fits its column behind the client's
// own words, as named_columns.h has it for other statements; but in a trigger SQLite renames
// nothing behind WITH:
//
//   INSERT INTO log (n) SELECT n FROM (SELECT NULL AS n WHERE false UNION ALL SELECT * FROM
//     (SELECT count(*) + 1 FROM visits)) AS kob_given WHERE true
//   INSERT INTO log (n) VALUES ((SELECT n FROM (SELECT new.n / 2 AS n) AS kob_given))
#ifndef KOB_SERVER_SQLITE_OWN_SQL_KEPT_NAMES_H_
#define KOB_SERVER_SQLITE_OWN_SQL_KEPT_NAMES_H_

#include <string>
#include <string_view>

namespace kob::store {

class Session;
class WordedText;
struct SqlExpression;
class SqlStatement;

// `worded`: the statement without names, with values that fit. What stands there as it was given
// needs no name, and is "(n)" among others that do. Empty where that changes nothing.
std::string with_named_values_kept(Session& s, const WordedText& text, const SqlStatement& worded);

// Is it such a name? And which one is the value of a sub-select? Null for any other.
bool is_given(const SqlExpression& value);
const SqlExpression* given_by(const SqlExpression& value);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_SQL_KEPT_NAMES_H_
