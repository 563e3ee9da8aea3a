// SQL that comes from the store: the texts of its tables, indexes, triggers and views, and the
// types of columns. SQLite takes the first statement of each text and looks at no further ones, so
// whoever has made the file may have put anything behind it, and anything into a type.
#ifndef KOB_SERVER_SQLITE_OWN_DATABASE_STORED_SQL_H_
#define KOB_SERVER_SQLITE_OWN_DATABASE_STORED_SQL_H_

#include <string>
#include <string_view>
#include <vector>

#include "server/store/session/session.h"

namespace kob::store {

// Runs texts that each must be one CREATE or ALTER alone, which reaches nothing but this schema: a
// text of the file neither what is attached nor what is temporary, by which it could reach all.
int32_t run_stored(Session& s, const std::vector<std::string>& statements,
                   std::string_view schema = "main");
// Runs one that is prepared, unless it reaches more.
int32_t run_within(Session& s, Statement statement, std::string_view schema);

// The type of a column as it is to be declared again. More than words and numbers in brackets goes
// into quotes.
std::string declared_type(std::u16string_view type);

// What a trigger writes: INSERT INTO "table" ("column", ...) VALUES (NEW."value", ...). SQLite
// gives the names here their present ones. Those without quotes are the server's, and not told, nor
// is the value of a `rowid` that stands first.
struct TriggerInsert {
  std::u16string table;
  std::vector<std::u16string> columns, values;
};
TriggerInsert insert_of(std::string_view trigger);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_DATABASE_STORED_SQL_H_
