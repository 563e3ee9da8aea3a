// Names and numbers mean the file in which they stand.
//
// SQLite looks for a table in the store and then in whatever is attached, and calls the same
// functions for the triggers and views of all files. So the server sees to it that its own
// statements stay in the store, and that functions know whose triggers call them.
#ifndef KOB_SERVER_SQLITE_OWN_SQL_FILE_AT_WORK_H_
#define KOB_SERVER_SQLITE_OWN_SQL_FILE_AT_WORK_H_

#include <string>

#include "own/database/statement.h"

namespace kob::store {

class Session;

// A statement of the server's own, which names what SQLite has found in an attached store alone:
// there is none of it here. Empty where all of it lies in the store.
std::string with_own_tables(Session& s, const Prepared& statement);

// The attached store whose triggers or views call the server's functions; empty when these are the
// store's own, or nobody calls any. Refused where they lie in several files.
std::string file_of_callers(Session& s, const Prepared& statement, Failure* refused);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_SQL_FILE_AT_WORK_H_
