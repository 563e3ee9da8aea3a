// The making of the server's own tables (catalogue.h).
#ifndef KOB_SERVER_POSTGRESQL_OWN_SESSION_SERVER_TABLES_H_
#define KOB_SERVER_POSTGRESQL_OWN_SESSION_SERVER_TABLES_H_

#include <optional>
#include <string>

#include "own/database/database.h"
#include "server/store/session/session.h"

namespace kob::store {

// Nothing when the user must not use what is there, or the database doesn't tell, which is noted.
std::optional<bool> has_store(Database& database);
// All of them, within a transaction that keeps others off. False when the database refuses it.
bool make_server_tables(Database& database);

// Each release that needs more tables or functions gives the store a new format. The first release
// had this one: stores with a smaller number were made by builds before it.
inline constexpr int32_t kFirstFormat = 21;
int32_t newest_format();
// Of the row of kob_store in pg_namespace: may anybody but its owner use it? Not so after pg_dump
// -x, nor when somebody has taken everybody's rights on all tables away.
inline constexpr char kHasRights[] =
    "(nspacl IS NOT NULL AND EXISTS (SELECT 1 FROM pg_catalog.pg_class c, aclexplode(relacl) WHERE "
    "c.oid = to_regclass('kob_store.kob_formats') AND grantee <> relowner))";
// A copy without rows, as pg_dump -s makes it, becomes a store in which nothing is registered.
int32_t write_first_rows(Session& s);
// Adds what the store lacks, for its owner: what later formats have, and everybody's rights, which
// a dump may have left out. Fails while others work with it.
int32_t complete_store(Session& s);

// For one of these tables with a column `table_name`: the entry follows that table (see
// foreign_changes.h), only its owner changes it, and sessions hear of a change.
std::string watch_sql(const std::string& table);

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_SESSION_SERVER_TABLES_H_
