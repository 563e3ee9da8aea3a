// Whether the user of a connection may set up the engine's tables or types. Each check gives
// GXE_SUCCESS or GXE_ADMIN_NEEDS_PRIVILEGES with a message that says what to grant, or another
// failure.
#ifndef KOB_CLIENT_ADMIN_SETUP_PRIVILEGES_H_
#define KOB_CLIENT_ADMIN_SETUP_PRIVILEGES_H_

#include <vector>

#include "client/admin/setup_questions.h"

namespace kob {

// Whoever asks, except on SQL Server, must be the engine's administrator: GXE_BAD_LOGIN_USER, with
// a message.
int32_t check_administrator(Request& r, Text* message);

// All DBMSs but SQL Server, which has no need of the engine's administrator.
int32_t check_privileges(Request& r, const DbmsInfo& dbms, int32_t option, Text* message);
// Parts of it for DBMSs with more than a few questions.
int32_t check_oracle_privileges(Request& r, const DbmsInfo& dbms, int32_t option, Text* message);
int32_t check_hana_upgrade(Request& r, const DbmsInfo& dbms, Text* message);

// On Oracle: GXE_BAD_LOGIN_USER, with a message, for who doesn't own the engine's tables.
int32_t check_schema_owner(Request& r, TextView user, Text* message);

// 0 with a message is a yes with advice. GXE_FAILED when only an administrator of the whole server
// may do it.
int32_t check_sql_server_privileges(Request& r, const DbmsInfo& dbms, int32_t option,
                                    Text* message);

// Whose engine's tables lie in the main database of an SQL Server.
int32_t count_administered_databases(Request& r, int64_t* count);

// Privileges that are granted by one statement.
struct Grant {
  TextView lead;  // up to "the following additional permissions ..."
  std::vector<TextView> privileges;

  Text as_values() const;  // 'CREATE TABLE','CREATE VIEW'
  Text advice(TextView user) const;
};

}  // namespace kob

#endif  // KOB_CLIENT_ADMIN_SETUP_PRIVILEGES_H_
