// What PostgreSQL says in its own way. The SQL that all databases share takes it from here.
#ifndef KOB_SERVER_POSTGRESQL_OWN_DIALECT_H_
#define KOB_SERVER_POSTGRESQL_OWN_DIALECT_H_

#include <string>

#include "own/table_path.h"

namespace kob::store {

class Session;

// A table, a view or an index, by the name that the server has for it.
inline std::string quoted_table(std::u16string_view name) {
  return path_of(name).sql();
}
// The same, and never a table expression or a temporary table that has its name.
inline std::string stored_table(std::u16string_view name) {
  return quoted_table(name);
}

// The column by which SQL finds the rows of a table: that of the registered ids, or the key, when
// it is a single whole number. What stands for the table in a query, as the rows at a state do, has
// the ids first, under the name kRowIdOfOthers.
std::string row_id_of(Session& s, std::u16string_view table);
inline constexpr char kRowIdOfOthers[] = "kob_row_id";

// By which clients can name them, too, whatever the table calls them.
inline constexpr std::u16string_view kNameOfRowIds = u"rowid";

// Behind a comparison: letters count, whatever the column says of them.
inline constexpr char kByBytes[] = "";

// Has the names of all tables and views, in `name`.
extern const char* const kAllTables;

// Not yet: their triggers are SQLite's.
inline constexpr bool kHasRasters = false;

// Without quotes SQL has names in small letters.
inline constexpr bool kFoldsNames = true;

// Behind the type of a column that is computed.
inline std::string computed_by(const std::string& expression) {
  return " GENERATED ALWAYS AS (" + expression + ") STORED";
}

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_DIALECT_H_
