// The connections of the process that may be used again (kob/connection_pool.h).
#ifndef KOB_CLIENT_CONNECTION_POOL_H_
#define KOB_CLIENT_CONNECTION_POOL_H_

#include "client/connection/connection.h"
#include "kob/connection_pool.h"

namespace kob {

// A parked connection that was opened with these texts, or null.
std::unique_ptr<Connection> take_pooled(const ConnectionTexts& texts);
// Enters a new connection. GXE_POOL_FULL when all others are in use; without a pool nothing
// happens.
int32_t add_to_pool(const ConnectionTexts& texts, Connection* connection);
// For one that ends, or that serves another user from now on.
void leave_pool(Connection* connection);

}  // namespace kob

#endif  // KOB_CLIENT_CONNECTION_POOL_H_
