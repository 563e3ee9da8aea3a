// The locks by which sessions that read hold their places in a store's log.
//
// SQLite takes one for each statement and gives it back behind it, which takes the system longer
// than to find a row. So who reads again and again keeps his lock for the next statement, and a
// thread gives back what hasn't been used for some milliseconds. Nobody is held up for longer: not
// who writes the log into the store or begins it anew, nor other programs.
#ifndef KOB_SERVER_SQLITE_OWN_DATABASE_KEPT_LOCKS_H_
#define KOB_SERVER_SQLITE_OWN_DATABASE_KEPT_LOCKS_H_

#include <sqlite3.h>

#include <cerrno>

#include "own/database/used_log.h"

namespace kob::store {

// For a store that SQLite has just opened by its usual ways, with a path that stays until it is
// closed. Its locks last, too (lasting_locks.h). Without memory all stays as it is.
void keep_locks(sqlite3_file* file, const char* path);

// The log in which SQLite works there, or null for any other file.
UsedLog* log_of(sqlite3_file* store);
// Was it removed while others use it? Before SQLite makes a new one.
bool is_log_lost(sqlite3_file* store);
// What errno says when others work in another log than the one that lies here.
constexpr int kIsLost = ESTALE;
// ... and when SQLite has lost its locks on the log, with which it goes on (lasting_locks.h).
constexpr int kLacksLocks = EOWNERDEAD;

// Names the lock for this to forks (at_fork.h), if that is still to be done.
void prepare_keeping_locks();

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_DATABASE_KEPT_LOCKS_H_
