// The connections of the process that may be used again (kob/connection_pool.h).
#ifndef KOB_CLIENT_CONNECTION_POOL_H_
#define KOB_CLIENT_CONNECTION_POOL_H_

#include <string_view>

#include "client/connection/connection.h"
#include "kob/connection_pool.h"

namespace kob {

// A parked connection that was opened with these texts, or null.
std::unique_ptr<Connection> take_pooled(const ConnectionTexts& texts);
// A place for a connection that is still to be opened, so that nobody logs in for nothing.
class PoolPlace {
 public:
  // For a database as connect strings call it.
  explicit PoolPlace(std::string_view dbms);
  ~PoolPlace();
  PoolPlace(const PoolPlace&) = delete;
  // GXE_POOL_FULL when all others are in use.
  int32_t status() const { return status_; }
  // Enters the new connection. Without a pool nothing happens.
  int32_t fill(const ConnectionTexts& texts, Connection* connection);

 private:
  bool is_taken_ = false;
  int32_t status_;
};
// For one that ends, or that serves another user from now on.
void leave_pool(Connection* connection);

}  // namespace kob

#endif  // KOB_CLIENT_CONNECTION_POOL_H_
