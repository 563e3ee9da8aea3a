// Edits lie beside their table in columns that follow its own by their places, when the owner comes
// (kob_follow_columns). The server writes them by names, at which it has looked before: somebody
// may have changed the table since, and then a name would mean one column there and another one
// here. So PostgreSQL compares them as it writes.
#ifndef KOB_SERVER_POSTGRESQL_OWN_VERSIONS_EDITED_COLUMNS_H_
#define KOB_SERVER_POSTGRESQL_OWN_VERSIONS_EDITED_COLUMNS_H_

#include <cstdint>
#include <string>

namespace kob::store {

std::string edited_columns_sql();

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_VERSIONS_EDITED_COLUMNS_H_
