// A SQLite that the server opens beside that of the session, for one purpose of its own.
#ifndef KOB_SERVER_SQLITE_OWN_DATABASE_CONFINED_H_
#define KOB_SERVER_SQLITE_OWN_DATABASE_CONFINED_H_

#include <sqlite3.h>

namespace kob::store {

// Its SQL reaches no other file, and runs no code whose place it tells, though a stranger may have
// made the file or the values. For right behind sqlite3_open().
inline void confine(sqlite3* database) {
  sqlite3_limit(database, SQLITE_LIMIT_ATTACHED, 0);
  sqlite3_db_config(database, SQLITE_DBCONFIG_DEFENSIVE, 1, nullptr);
  sqlite3_db_config(database, SQLITE_DBCONFIG_TRUSTED_SCHEMA, 0, nullptr);
  // Debian's SQLite lets any condition say where the code of a tokenizer lies, and runs that.
  sqlite3_db_config(database, SQLITE_DBCONFIG_ENABLE_FTS3_TOKENIZER, 0, nullptr);
}

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_DATABASE_CONFINED_H_
