// Which SQLite this process has given to the server.
//
// A program may bring a SQLite of its own. The loader then takes functions from there, and those
// that it lacks from the system's: two releases would work on one statement, and the process
// crashes.
#ifndef KOB_SERVER_SQLITE_OWN_DATABASE_WHICH_SQLITE_H_
#define KOB_SERVER_SQLITE_OWN_DATABASE_WHICH_SQLITE_H_

#include <string>

namespace kob::store {

// What keeps the server from working with it, for people. Empty when it has all that is needed.
std::string why_unfit_sqlite();

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_DATABASE_WHICH_SQLITE_H_
