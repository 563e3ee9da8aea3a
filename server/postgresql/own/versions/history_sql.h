// What PostgreSQL itself does for archives (archives.h): it keeps the moments of transactions, and
// writes the histories, so that edits by any program count.
//
// Several edit at once, and what one of them has committed others must not find changed in the
// past. So the moment of a transaction is that of its commit:
//
// - triggers for each statement note which rows it has changed (kob_changed_7, for registration 7);
// - a trigger that is put off until the commit takes the row of kob_clock, which nobody else gets
//   before the transaction has ended, and with it the next moment. Then it writes the history of
//   all rows that were noted.
//
// These triggers run as the owner of the table, who also owns its history.
#ifndef KOB_SERVER_POSTGRESQL_OWN_VERSIONS_HISTORY_SQL_H_
#define KOB_SERVER_POSTGRESQL_OWN_VERSIONS_HISTORY_SQL_H_

#include <string>

namespace kob::store {

// The server's tables and functions for archives.
std::string archives_sql();
std::string write_history_sql();  // ... and those that write a history
// What writes the histories of tables with versions when DEFAULT has moved (default_history.cpp).
std::string default_history_sql();
// ... and how their owners do it for a store that belongs to no superuser (history_errand.cpp).
std::string history_errands_sql();

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_VERSIONS_HISTORY_SQL_H_
