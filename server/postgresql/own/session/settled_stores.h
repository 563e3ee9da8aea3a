// Stores in which a login had nothing to do.
//
// Each login asks whether there is a store that its user may trust, of which format it is, and
// whether others have left something that has to follow their changes. To a new session of
// PostgreSQL that takes half as long as its start. While nobody commits anything the answers stay
// the same, and applications often open several connections at once: so the next login of this
// process goes by what it sees.
#ifndef KOB_SERVER_POSTGRESQL_OWN_SESSION_SETTLED_STORES_H_
#define KOB_SERVER_POSTGRESQL_OWN_SESSION_SETTLED_STORES_H_

#include <string>
#include <vector>

namespace kob::store {

// The address of the server, since another one can say the same of itself; its start, the
// transactions that are committed there, the database, and the user. Empty where that is no longer
// known.
using SeenAtLogin = std::vector<std::string>;
// What the server says of these, as columns of a query. A snapshot is another one whenever somebody
// has committed a change.
inline constexpr char kSeenSql[] =
    "pg_catalog.pg_postmaster_start_time(), pg_catalog.txid_current_snapshot(), "
    "pg_catalog.current_database(), current_user";

bool is_settled(const SeenAtLogin& seen);
void note_settled(const SeenAtLogin& seen);

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_SESSION_SETTLED_STORES_H_
