// Sub-selects that see a table as it was before the statement that changes it.
#ifndef KOB_SERVER_SQLITE_OWN_SQL_FORMER_ROWS_H_
#define KOB_SERVER_SQLITE_OWN_SQL_FORMER_ROWS_H_

#include <string>

namespace kob::store {

class Session;
class WordedText;

// SQLite changes row after row, and a sub-select that it runs for each of them, or for the first
// one that wants it, finds the new values of those before. So the values come first, for all rows,
// and then they are written:
//
//   UPDATE p SET n = (SELECT sum(q.n) FROM p q WHERE q.id <= p.id) WHERE n > 0
//   UPDATE p SET n = kob_former.c13 FROM (SELECT (SELECT ...) AS c13, _rowid_ AS kob_id0 FROM p
//     WHERE n > 0) AS kob_former WHERE p._rowid_ = kob_former.kob_id0
//
// The same for the rows that a condition chooses, before the first one changes or goes:
//
//   DELETE FROM p WHERE parent IN (SELECT id FROM p)
//   DELETE FROM p WHERE _rowid_ IN (SELECT _rowid_ FROM p WHERE parent IN (SELECT id FROM p))
//
// What is asked behind ON CONFLICT and RETURNING has a copy of the table (former_tables.h).
//
// Empty where that changes nothing.
std::string by_former_rows(Session& s, const WordedText& text);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_SQL_FORMER_ROWS_H_
