// Where a client wants to log in, and as whom.
#ifndef KOB_SERVER_POSTGRESQL_OWN_SESSION_LOGIN_PLACE_H_
#define KOB_SERVER_POSTGRESQL_OWN_SESSION_LOGIN_PLACE_H_

#include <string>
#include <string_view>

namespace kob::store {

// "host,port^database", each of which may be missing. A host with "/" is the folder of a Unix
// socket, one with ":" an IPv6 address, which may stand in brackets.
struct LoginPlace {
  explicit LoginPlace(std::string_view given);
  std::string host, port, database;
};

// What PostgreSQL calls a user. Clients have written him in quotes where SQL needs them.
std::string login_name(std::string_view user);

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_SESSION_LOGIN_PLACE_H_
