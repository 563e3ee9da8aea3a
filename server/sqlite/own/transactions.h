// What SQLite's server does to a transaction besides server/store/session/transactions.h.
#ifndef KOB_SERVER_SQLITE_OWN_TRANSACTIONS_H_
#define KOB_SERVER_SQLITE_OWN_TRANSACTIONS_H_

#include "server/store/session/transactions.h"

namespace kob::store {

// After a rollback, of whatever kind: what was made may be gone, and numbers are free again.
void forget_undone(Session& s);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_TRANSACTIONS_H_
