// How standard SQL and PostgreSQL write dates, types and names, in statements that SQLite refuses
// for it:
//
//   DATE '2021-01-31'              CAST('2021-01-31' AS date)
//   seen::date                     CAST(seen AS date)
//   n::integer                     CAST(kob_rounded(n, 0) AS integer)
//   name::varchar(3)               CAST(substr(CAST(name AS varchar(3)), 1, 3) AS varchar(3))
//   EXTRACT(YEAR FROM seen)        CAST(strftime('%Y', seen) AS datepart double)
//   seen + INTERVAL '2 days'       CAST(kob_later(seen, 0, 172800000) AS realdate)
//   seen - INTERVAL '1 month'      CAST(kob_later(seen, -1, 0) AS realdate)
//   UPDATE visits v SET n = 1      UPDATE visits AS v SET n = 1
//   id = ANY (SELECT ...)          id IN (SELECT ...)
//   id <> ALL (SELECT ...)         id NOT IN (SELECT ...)
//
// What these become then, own/sql/dates_in_sql.h tells.
#ifndef KOB_SERVER_SQLITE_OWN_SQL_STANDARD_FORMS_H_
#define KOB_SERVER_SQLITE_OWN_SQL_STANDARD_FORMS_H_

#include <sqlite3.h>

#include <string_view>

#include "own/database/statement.h"

namespace kob::store {

// What EXTRACT gives, until it is sure that it has got a date.
inline constexpr char kPartOfDate[] = "datepart double";

// "SELECT DATE '2021-01-31' FROM visits": where the table has a column of this name SQLite takes
// it, and calls it "2021-01-31". Nobody means that.
bool may_be_misread(std::string_view sql);

// Says nothing for a text without such forms. Where SQLite has nothing for one, `refused` tells how
// to write it.
Wording without_standard_forms(std::string_view sql);

void add_form_functions(sqlite3* database);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_SQL_STANDARD_FORMS_H_
