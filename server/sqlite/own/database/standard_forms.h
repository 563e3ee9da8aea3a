// How standard SQL and PostgreSQL write dates and types, in statements that SQLite refuses for it:
//
//   DATE '2021-01-31'              CAST('2021-01-31' AS date)
//   seen::date                     CAST(seen AS date)
//   EXTRACT(YEAR FROM seen)        CAST(strftime('%Y', seen) AS double)
//   seen + INTERVAL '2 days'       CAST(julianday(seen, '+2 days') AS realdate)
//   seen - INTERVAL '1 month'      CAST(kob_months_later(seen, -1) AS realdate)
//
// What these become then, own/streams/dates_in_sql.h tells.
#ifndef KOB_SERVER_SQLITE_OWN_DATABASE_STANDARD_FORMS_H_
#define KOB_SERVER_SQLITE_OWN_DATABASE_STANDARD_FORMS_H_

#include <string_view>

#include "own/database/statement.h"

namespace kob::store {

// Says nothing for a text without such forms. Where SQLite has nothing for one, `refused` tells how
// to write it.
Wording without_standard_forms(std::string_view sql);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_DATABASE_STANDARD_FORMS_H_
