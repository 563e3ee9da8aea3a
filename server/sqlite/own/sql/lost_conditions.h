// SQLite 3.40 forgets conditions when one of several SELECTs has a RIGHT or FULL JOIN, and all of
// them stand in another one, by WITH or in a view:
//
//   SELECT id FROM (SELECT id FROM a WHERE id > 1 UNION ALL SELECT b.id FROM a RIGHT JOIN b ...)
//   WHERE id = 7
//
// gives the rows of a, whatever their ids are, and a DELETE by it would take them. Where the join
// stands in a SELECT of its own, both conditions count:
//
//   ... UNION ALL SELECT * FROM (SELECT b.id FROM a RIGHT JOIN b ...)
#ifndef KOB_SERVER_SQLITE_OWN_SQL_LOST_CONDITIONS_H_
#define KOB_SERVER_SQLITE_OWN_SQL_LOST_CONDITIONS_H_

#include <string>

namespace kob::store {

class WordedText;

// Empty for a text without such SELECTs. Whoever wants to know the columns that are united asks
// before.
std::string with_kept_conditions(const WordedText& text);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_SQL_LOST_CONDITIONS_H_
