// Transactions of a client, and what each command does to the one that is open. Each database has
// them in its own way.
#ifndef KOB_SERVER_STORE_SESSION_TRANSACTIONS_H_
#define KOB_SERVER_STORE_SESSION_TRANSACTIONS_H_

#include <functional>

#include "server/store/session/session.h"

namespace kob::store {

// Runs a COMMIT, perhaps of the client's own SQL. It gives the failure of a transaction that was
// lost meanwhile.
int32_t commit(Session& s, const std::function<int32_t()>& run);
// Runs a ROLLBACK of the client's own SQL, of all or to a savepoint.
int32_t undo(Session& s, const std::function<int32_t()>& rollback);
// At the end of a session, for what the client has left open.
void end_transaction(Session& s);

// Ends a load that the command does not belong to, and serves the command.
void serve_within_transaction(Session& s, Command command, Serve serve);

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_SESSION_TRANSACTIONS_H_
