// Transactions of a client, and what each command does to the one that is open.
#ifndef KOB_PLATFORM_SQLITE_TRANSACTIONS_H_
#define KOB_PLATFORM_SQLITE_TRANSACTIONS_H_

#include "client/protocol/commands.h"
#include "platform/sqlite/session.h"

namespace kob::sqlite {

// Ends a load that the command does not belong to, serves the command, and sees to a transaction
// that SQLite gave up meanwhile.
void serve_within_transaction(Session& s, Command command, void (*serve)(Session&));

}  // namespace kob::sqlite

#endif  // KOB_PLATFORM_SQLITE_TRANSACTIONS_H_
