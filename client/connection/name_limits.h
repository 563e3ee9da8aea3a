// How long the names of columns, users and databases may be on a connection.
#ifndef KOB_CLIENT_CONNECTION_NAME_LIMITS_H_
#define KOB_CLIENT_CONNECTION_NAME_LIMITS_H_

#include "client/connection/connection.h"

namespace kob {

// Asks the server what the limits follow from, once for each connection.
// GXE_LONG_NAMES_UNSUPPORTED when the connection's own user or database is beyond them.
int32_t find_name_limits(Connection* connection);

}  // namespace kob

#endif  // KOB_CLIENT_CONNECTION_NAME_LIMITS_H_
