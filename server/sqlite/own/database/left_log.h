// Whether the log that lies beside a store is its own, and what lies where a store has been.
//
// SQLite takes what `STORE-wal` holds in place of the pages of the file, and writes it there later,
// without asking whether the two belong together. After a crash the log is still there: it would
// destroy a backup that takes the place of the store.
//
// And when a store was renamed without them, SQLite takes log and journal for the rest of one that
// is gone: it would delete them as soon as somebody makes a new store of that name. The log may
// hold the rows of days, and by the journal a transaction is undone that was cut off.
#ifndef KOB_SERVER_SQLITE_OWN_DATABASE_LEFT_LOG_H_
#define KOB_SERVER_SQLITE_OWN_DATABASE_LEFT_LOG_H_

#include <sqlite3.h>

#include <string>

namespace kob::store {

// Is there a log that says something? To be asked before the first statement.
bool has_left_log(const std::string& store);
// False when the file can't have been what the log was written for. The file is read by SQLite's
// own handle: to close another one would drop the locks that this process has on it.
bool fits_left_log(const std::string& store, sqlite3_file* file);

// "-wal" or "-journal" when that holds rows of a store which is not there: no file has the name, or
// an empty one. Else null.
const char* left_without_store(const std::string& store);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_DATABASE_LEFT_LOG_H_
