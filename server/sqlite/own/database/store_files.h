// The files that SQLite itself opens for a store: STORE, STORE-journal, STORE-wal, STORE-shm.
//
// Whoever hands over a folder may have put anything there under these names. SQLite follows no
// symbolic links, but it writes into a file that has another name elsewhere, waits for ever at a
// pipe, and deletes whatever file a journal calls the one that it shares with other databases.
#ifndef KOB_SERVER_SQLITE_OWN_DATABASE_STORE_FILES_H_
#define KOB_SERVER_SQLITE_OWN_DATABASE_STORE_FILES_H_

#include <sqlite3.h>

#include <cstdint>
#include <string>

namespace kob::store {

// What sqlite3_open_v2() takes to open files by SQLite's usual ways, without all that. What is
// attached to such a database later is opened so, too.
const char* store_files();

// What CURRENT_TIMESTAMP and 'now' are for whoever is at work on this thread, as a Julian day in
// milliseconds; 0 for the clock. SQLite asks the clock with each row.
void tell_time_by(int64_t (*moment)());

// The path of one that was removed or replaced while the store was open, or null: what is written
// then nobody will ever see.
const char* removed_file(sqlite3* database);

// What of these files has kept a store from being opened, by the system's number for it. Empty when
// it was something else.
std::string why_not_opened(const std::string& store, int reason);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_DATABASE_STORE_FILES_H_
