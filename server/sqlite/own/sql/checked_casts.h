// A CAST that stays in the file, in a view, a trigger, or what a table computes. Other programs run
// it, too, and know SQLite's own functions alone. These make 12 of '12,5', 0 of 'x' and NULL of
// '31.01.2021'; and who deletes the rows for which a view has no date would lose good ones:
//
//   CAST(d AS date)    CAST(CASE WHEN ... THEN json_extract('{}', 'no date: ' || d) ELSE d END AS
//                      date)
//
// json_extract() is what fails with a reason of one's own, wherever an expression may stand. A text
// that SQLite can't read is refused so, even if PostgreSQL could: '2021-1-5'.
#ifndef KOB_SERVER_SQLITE_OWN_SQL_CHECKED_CASTS_H_
#define KOB_SERVER_SQLITE_OWN_SQL_CHECKED_CASTS_H_

#include <string>

#include "server/store/session/session.h"

namespace kob::store {

// A definition with such casts. In any other statement only those to "boolean" are looked at so,
// and those of texts to "numeric", which may have more digits than SQLite.
std::string with_checked_casts(Session& s, const std::string& sql);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_SQL_CHECKED_CASTS_H_
