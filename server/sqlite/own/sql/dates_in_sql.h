// What SQLite must be told of dates in a statement, since it has none (own/database/dates.h).
//
// To SQLite each number is less than each text: "seen < '2021-01-01'" would hold for all rows of a
// column of dates. Texts of a GX_TIMESTAMP_TZ begin with the clock of their zone. So where a date
// meets a text, or a moment meets anything, both become numbers that can be compared:
//
//   seen < '2021-01-01'        seen < kob_date('2021-01-01', 0)
//   seen >= ?                  as it is: a text that is bound there becomes a date
//   t < '2021-01-01 03:00+02'  kob_utc(t) < kob_utc('2021-01-01 03:00+02')
//   ORDER BY t, max(t)         ORDER BY t COLLATE kob_moments, max(t COLLATE kob_moments)
//   SET seen = told            SET seen = kob_new_date(told, 0)
//   SET n = n * 1000           SET n = kob_new_number(n * 1000, 2)
//
// The last two are the gate of all that SQL writes. Around a value whose text doesn't prove that it
// fits its column stands a function by the column's type, which ends the statement with an error.
// The same is done for UUIDs, which a column holds in one form (own/database/uuids.h).
//
// A view keeps its text, which other programs read, too: it has julianday() in their place.
#ifndef KOB_SERVER_SQLITE_OWN_SQL_DATES_IN_SQL_H_
#define KOB_SERVER_SQLITE_OWN_SQL_DATES_IN_SQL_H_

#include <string_view>
#include <vector>

#include "own/database/statement.h"

namespace kob::store {

class Session;
class WordedText;

// The tables with dates or UUIDs that a statement reads and writes. `text`: as SQLite has read it.
std::vector<FoundTable> tables_with_dates(Session& s, const Prepared& statement,
                                          const WordedText& text);
// Does it make dates by itself, which need no table? Or UUIDs, of which SQLite would make numbers,
// or texts of a char(n), which have no blanks at their end.
bool makes_dates(std::string_view sql);

// What a text becomes, with the markers where dates are wanted. `tables`: as above.
Wording with_dates(Session& s, const WordedText& text, const std::vector<FoundTable>& tables);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_SQL_DATES_IN_SQL_H_
