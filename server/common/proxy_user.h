// For whom a client wants to act (kob/connection_user.h).
#ifndef KOB_SERVER_COMMON_PROXY_USER_H_
#define KOB_SERVER_COMMON_PROXY_USER_H_

#include <string>
#include <vector>

#include "server/common/session.h"

namespace kob::server {

struct ProxyUser {
  ProxyUser() = default;
  ProxyUser(const ProxyUser&) = delete;
  ~ProxyUser();  // overwrites the password

  // Takes all of it off the channel. The status is that of the password: one that can't be read
  // must not pass for none.
  int32_t read(Session& s);

  std::u16string name, distinguished;  // one of them
  std::string password;                // in UTF-8, empty without one
  std::vector<std::u16string> roles;
};

}  // namespace kob::server

#endif  // KOB_SERVER_COMMON_PROXY_USER_H_
