// What lies beside a table for its edits (versioned_tables.h) has to have the columns of the table,
// with what these give to new rows and demand of them. kob_follow_columns() alone says what that
// is: it makes them, and makes them follow whatever somebody has done to the table. It does so when
// the table is another one than it knows (kob_registry.changes_demands), by all that there is of
// it, and not by what may have changed.
#ifndef KOB_SERVER_POSTGRESQL_OWN_VERSIONS_FOLLOWED_COLUMNS_H_
#define KOB_SERVER_POSTGRESQL_OWN_VERSIONS_FOLLOWED_COLUMNS_H_

#include <string>

namespace kob::store {

std::string followed_columns_sql();

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_VERSIONS_FOLLOWED_COLUMNS_H_
