// Why SQLite could not do something, for people and for whoever has to decide by it.
#ifndef KOB_SERVER_SQLITE_OWN_DATABASE_FAILURE_H_
#define KOB_SERVER_SQLITE_OWN_DATABASE_FAILURE_H_

#include <sqlite3.h>

#include <string>

namespace kob::store {

struct Failure {
  int number = 0;  // SQLite's, with what it says more closely (its "extended" code)
  std::u16string message;

  explicit operator bool() const { return number != 0; }
  int kind() const { return number & 0xff; }
};

// What the server itself finds wrong, in SQLite's numbers.
constexpr int kWrongSql = SQLITE_ERROR, kNoSuchColumn = SQLITE_ERROR, kNotBound = SQLITE_RANGE,
              kMisuse = SQLITE_MISUSE, kNoMemory = SQLITE_NOMEM, kIsDamaged = SQLITE_CORRUPT,
              kHasGone = SQLITE_ABORT, kSchemaChanged = SQLITE_SCHEMA,
              kIsNotUnique = SQLITE_CONSTRAINT_UNIQUE, kIdIsTaken = SQLITE_CONSTRAINT_PRIMARYKEY;

// Half a character, which no text in UTF-8 can hold.
constexpr int kHalfCharacter = SQLITE_MISMATCH | 1 << 8;

// Does a table refuse a row for what is in it?
inline bool refuses_row(int number) {
  return (number & 0xff) == SQLITE_CONSTRAINT;
}

// The number of the last failure. A disk that is full is SQLITE_FULL, whatever has met it.
int failure_number(sqlite3* database);
// The last failure. Behind SQLite's text, which says what failed, stands why, where the file at
// `path` tells.
Failure failure_of(sqlite3* database, const std::string& path);

// What clients are told of it besides its number and text.
inline std::u16string state_of(int /* number */) {
  return {};
}

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_DATABASE_FAILURE_H_
