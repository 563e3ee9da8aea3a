// Servers that were down a moment ago. An attempt to reach one can take long, and applications try
// again and again: for a few seconds they get the same answer at once.
#ifndef KOB_CLIENT_CONNECTION_FAILED_CONNECTIONS_H_
#define KOB_CLIENT_CONNECTION_FAILED_CONNECTIONS_H_

#include "client/connection/connection.h"

namespace kob {

// As open_connection, by way of that memory. A server text with "USE_STANDBY" also tries the other
// servers that the data source of the instance names, and its first one last.
int32_t open_unless_failed(ConnectionTexts* texts, GX_ERROR* error,
                           std::unique_ptr<Connection>* connection);

}  // namespace kob

#endif  // KOB_CLIENT_CONNECTION_FAILED_CONNECTIONS_H_
