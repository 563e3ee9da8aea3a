// The types of columns that clients declare by SQL. "integer" and "date" mean the same in each
// store: numbers of 32 bits, and days. SQLite would take whatever comes, and its users mean 64 bits
// and texts by these words. So a new column is declared as GX_table_create() does it, whose words
// have one meaning for good (own/database/columns.cpp).
//
// What stays as it was written:
// - the key that counts, since SQLite gives ids only to an INTEGER;
// - STRICT tables, in which SQLite knows six types and no others;
// - tables in the files of GeoPackage and SpatiaLite, whose programs want their own words;
// - what refers to a column that holds the same thing in another form, as tables of earlier
//   releases hold UUIDs and dates: it would find nothing there.
//
// Columns that are in a file already keep their words: nobody knows what other programs bind.
#ifndef KOB_SERVER_SQLITE_OWN_SQL_DECLARED_TYPES_H_
#define KOB_SERVER_SQLITE_OWN_SQL_DECLARED_TYPES_H_

#include <string>
#include <string_view>

#include "own/database/statement.h"
#include "server/store/session/session.h"

namespace kob::store {

// A statement of a client as SQLite is to have it: CREATE TABLE and ALTER TABLE ... ADD with other
// types, any other as it is, but for its casts (checked_casts.h).
std::string declare_types(Session& s, const std::string& sql);
// Why no new column can have a type; empty for one that it can have. SQLite would take "interval"
// for numbers, since it has "int" in it.
std::string why_no_type(std::string_view type);
// The default of a column that is declared so, as it holds its values; refused for a constant that
// it can't hold. `value` stands behind DEFAULT without parentheses.
Wording word_default(std::string_view declaration, std::string_view value);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_SQL_DECLARED_TYPES_H_
