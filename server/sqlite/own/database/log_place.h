// Where a store can have a log.
//
// The index of SQLite's log is memory that all share who have the store open. Machines share none:
// on a drive of the network each has an index of its own, and writes over what the others have
// committed. And some drives can't map a file for several processes at all. Stores there have the
// old journal, with which readers and writers wait for each other.
#ifndef KOB_SERVER_SQLITE_OWN_DATABASE_LOG_PLACE_H_
#define KOB_SERVER_SQLITE_OWN_DATABASE_LOG_PLACE_H_

#include <sqlite3.h>

#include <string>

#include "own/database/failure.h"

namespace kob::store {

// Why a store of this name can have no log, for people. Empty when it can.
std::string why_no_log(const std::string& store);

// A file that SQLite has just opened gets no log any more, whoever asks for one: SQLite finds no
// shared memory for it. One that has a log already can't be read then. False without memory.
bool keep_from_log(sqlite3_file* file);
// What is wrong with a store that has a log all the same, for people. Somebody has brought it here,
// or it was opened on the machine to which the drive belongs. Empty when it has none.
std::string why_not_readable(sqlite3* database);

// Takes what the log holds into the file, which has the old journal from then on. That goes while
// nobody else has it open. `is_doubtful`: the log may not be that of the file (left_log.h), and a
// file that is damaged with it stays as it is. Gives why it could not be done.
Failure end_log(const std::string& uri, const std::string& store, bool is_doubtful);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_DATABASE_LOG_PLACE_H_
