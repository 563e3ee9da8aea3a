// Names for which SQLite finds something else than the standard does. They get what they mean in
// front.
#ifndef KOB_SERVER_SQLITE_OWN_SQL_MEANT_NAMES_H_
#define KOB_SERVER_SQLITE_OWN_SQL_MEANT_NAMES_H_

#include <string>

#include "own/database/statement.h"

namespace kob::store {

class Session;
class WordedText;

// Without RECURSIVE each part of a WITH sees those before it, and what a statement changes is never
// one of them:
//
//   WITH visits AS (SELECT * FROM visits WHERE n > 0) ...     ... FROM main.visits WHERE ...
//   WITH visits AS (...) DELETE FROM visits ...               DELETE FROM main.visits ...
//
// SQLite refuses the first one, and takes the second one's sub-selects for others. Empty for a text
// without such names.
std::string with_meant_tables(Session& s, const WordedText& text);

// A sub-select sees the columns around it. In SQLite they are hidden by what it gives itself, and
// by the ids that all rows have:
//
//   DELETE FROM t WHERE NOT EXISTS (SELECT no AS id FROM u WHERE t_id = id)    ... = t.id)
//   DELETE FROM t WHERE EXISTS (SELECT 1 FROM u WHERE t_oid = oid)             ... = t.oid)
//
// And a name in quotes has its capitals, by which it is no column of the table:
//
//   SELECT n % 2 AS "Status", count(*) FROM t GROUP BY "Status"                ... GROUP BY 1
//
// Says nothing for a text without such names.
Wording with_meant_columns(Session& s, const WordedText& text);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_SQL_MEANT_NAMES_H_
