// `sqlite3 city.db .dump` leaves out the numbers of rows that no column holds, and whoever reads
// that into a new file counts them anew, without the gaps that deleted rows have left. Spatial and
// full-text indexes know the rows by their old numbers. So the store has a row whose number tells:
// there it is another one, too.
#ifndef KOB_SERVER_SQLITE_OWN_TABLES_RENUMBERED_ROWS_H_
#define KOB_SERVER_SQLITE_OWN_TABLES_RENUMBERED_ROWS_H_

#include <string>
#include <vector>

#include "server/store/session/session.h"

namespace kob::store {

// The table of that row. VACUUM leaves the numbers of a table with an index as they are.
inline constexpr char16_t kRowNumbers[] = u"kob_row_numbers";
inline constexpr char kMakeRowNumbers[] =
    "CREATE TABLE IF NOT EXISTS kob_row_numbers (number INTEGER NOT NULL);"
    "CREATE INDEX IF NOT EXISTS kob_numbered_rows ON kob_row_numbers (number);"
    "INSERT INTO kob_row_numbers (rowid, number) SELECT 2, 2 WHERE NOT EXISTS (SELECT 1 FROM "
    "kob_row_numbers);";

// In a store that has the table.
bool are_rows_renumbered(Session& s);
// Those with an index whose rows may have got other numbers.
std::vector<std::u16string> renumbered_tables(Session& s);
// Once the indexes go by the present numbers. Log files that list such rows go: nobody knows any
// more which ones they were.
int32_t settle_row_numbers(Session& s);
// In a store that can't be written: the session does without these indexes and log files.
int32_t hide_former_numbers(Session& s);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_TABLES_RENUMBERED_ROWS_H_
