// Columns that get other types. What a table keeps of its rows besides, its changes in states and
// its history, follows them, also those with shapes.
#ifndef KOB_SERVER_POSTGRESQL_OWN_TABLES_RETYPED_COLUMNS_H_
#define KOB_SERVER_POSTGRESQL_OWN_TABLES_RETYPED_COLUMNS_H_

#include <string>

#include "server/store/session/session.h"

namespace kob::store {

// kob_store.kob_retyped(column_name, old_type, new_type): the values of a column as another type
// takes them, in SQL. And the functions that follow a table, in which it stands.
std::string retyped_columns_sql();

// Runs an ALTER TABLE ... TYPE. GXE_OBJECT_HAS_DEPENDENTS when a view, say, shows the column.
int32_t retype(Session& s, const std::string& sql);

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_TABLES_RETYPED_COLUMNS_H_
