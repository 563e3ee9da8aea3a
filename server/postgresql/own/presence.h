// Who has the database open.
#ifndef KOB_SERVER_POSTGRESQL_OWN_PRESENCE_H_
#define KOB_SERVER_POSTGRESQL_OWN_PRESENCE_H_

#include <string>
#include <vector>

#include "kob/instance.h"

namespace kob::store {

class Presence {
 public:
  void enter(const std::string& store, const GX_INSTANCE_USER& user) {
    store_ = store;
    user_ = user;
  }
  const std::string& store() const { return store_; }
  const GX_INSTANCE_USER& user() const { return user_; }
  int32_t place() const { return user_.server_id; }
  std::vector<GX_INSTANCE_USER> everybody() const { return {user_}; }

 private:
  std::string store_;
  GX_INSTANCE_USER user_{};
};

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_PRESENCE_H_
