// What a statement has changed, so that SQLite can undo it by itself within a transaction.
//
// SQLite keeps the first 64 KB of that in memory and makes a temporary file for more, which takes
// longer than most statements run. Its own setting for another size counts for all files of the
// process, and a journal that outgrows more than 128 KB fails with SQLITE_FULL: it is written into
// its file in one piece, of which SQLite's functions for files take 17 bits of the length. So
// stores have a journal of their own, of which the first MB stay in memory.
#ifndef KOB_SERVER_SQLITE_OWN_DATABASE_STATEMENT_JOURNAL_H_
#define KOB_SERVER_SQLITE_OWN_DATABASE_STATEMENT_JOURNAL_H_

#include <sqlite3.h>

namespace kob::store {

// As xOpen of `files`, for SQLITE_OPEN_SUBJOURNAL: they make the file once it is needed.
int open_statement_journal(sqlite3_vfs* files, sqlite3_file* file, int flags);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_DATABASE_STATEMENT_JOURNAL_H_
