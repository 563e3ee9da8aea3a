// The start of a server library, or of the driver in its place.
#ifndef KOB_CLIENT_CONNECTION_START_H_
#define KOB_CLIENT_CONNECTION_START_H_

#include "base/system/connect_string.h"
#include "client/connection/connection.h"

namespace kob {

// Finds the library of the DBMS in one of the homes where it may be installed, starts it for the
// connection and logs in. `error` has what the DBMS says, or what was missing in which home.
int32_t start_library(const ConnectString& parts, bool no_server, Login* login,
                      Connection* connection, LoginAnswer* answer, GX_ERROR* error);

}  // namespace kob

#endif  // KOB_CLIENT_CONNECTION_START_H_
