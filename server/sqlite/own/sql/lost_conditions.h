// SQLite 3.40 forgets the WHERE around several SELECTs when one of them has a RIGHT or FULL JOIN:
//
//   SELECT id FROM (SELECT id FROM a UNION ALL SELECT b.id FROM a RIGHT JOIN b ...) WHERE id = 7
//
// gives the rows of a, whatever their ids are, and a DELETE by it would take them. With a LIMIT
// they stay by themselves, and the condition counts.
#ifndef KOB_SERVER_SQLITE_OWN_SQL_LOST_CONDITIONS_H_
#define KOB_SERVER_SQLITE_OWN_SQL_LOST_CONDITIONS_H_

#include <string>

namespace kob::store {

class WordedText;

// Empty for a text without such SELECTs.
std::string with_kept_conditions(const WordedText& text);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_SQL_LOST_CONDITIONS_H_
