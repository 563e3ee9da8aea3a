// The schema `kob`: what clients ask by SQL of their own, under the names that they know.
//
// The tables themselves lie in another schema (own_sql.h), so that they can change while these
// views stay.
#ifndef KOB_SERVER_POSTGRESQL_OWN_SESSION_ENGINE_SCHEMA_H_
#define KOB_SERVER_POSTGRESQL_OWN_SESSION_ENGINE_SCHEMA_H_

#include <string>

namespace kob::store {

// Makes it, behind the server's tables.
std::string engine_schema_sql();
// What keeps entries out that it could not show. Since format 16.
std::string shown_values_sql();

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_SESSION_ENGINE_SCHEMA_H_
