// The servers that a login may use, of which one answers.
//
// libpq goes through the hosts and addresses that it is given by itself. But only who waits within
// it gets from a silent one to the next: who polls stays there for ever, and he has to, since a
// client may leave meanwhile. So they are gone through here, and libpq gets one address at a time.
// The host goes along for the certificate and the password file.
#ifndef KOB_SERVER_POSTGRESQL_OWN_DATABASE_SERVERS_H_
#define KOB_SERVER_POSTGRESQL_OWN_DATABASE_SERVERS_H_

#include <chrono>
#include <functional>

#include "own/database/backend.h"

namespace kob::store {

// Until `open` has no failure, or one that the other servers would have as well. It waits for so
// many seconds, and has no message then. What the parameters leave out, the lists of hosts as well,
// comes from the environment and from libpq's service file, see docs/postgresql.md.
using Open = std::function<Failure(const Parameters&, std::chrono::seconds)>;
Failure find_server(const Parameters& parameters, const ConnectVariables& variables,
                    const Open& open);

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_DATABASE_SERVERS_H_
