// What SQLite says in its own way. The SQL that all databases share takes it from here.
#ifndef KOB_SERVER_SQLITE_OWN_DATABASE_DIALECT_H_
#define KOB_SERVER_SQLITE_OWN_DATABASE_DIALECT_H_

#include "own/database/statement.h"

namespace kob::store {

class Session;

// A table, a view or an index, by the name that the server has for it.
inline std::string quoted_table(std::u16string_view name) {
  return quoted(name);
}
// The same, and never a table expression or a temporary table that has its name.
inline std::string stored_table(std::u16string_view name) {
  return "main." + quoted(name);
}

// In front of a text in which each backslash stands twice. Here it is a letter like others.
inline constexpr char kEscapes[] = "";

// What a statement calls the rows that stand for a table in it.
inline std::string name_of_expression(std::u16string_view table) {
  return quoted(table);
}
// A statement that changes rows of a view takes an order and a limit: these rows have no places.
inline constexpr bool kLimitsChangesOfViews = true;
// Behind a choice of rows that are about to change. In SQLite nobody else changes any meanwhile.
inline constexpr char kKeepsChosen[] = "";
// "x IN table" asks for rows.
inline constexpr bool kTakesTableBehindIn = true;

// Has a row one of the ids that a query finds?
inline std::string is_among(const std::string& id, const std::string& query) {
  return id + " IN (" + query + ")";
}

// The column by which SQL finds the rows of a table: `rowid`, but for views and tables without it.
// What stands for the table in a query, as the rows at a state do, has the ids first, under the
// name kRowIdOfOthers.
std::string row_id_of(Session& s, std::u16string_view table);
inline constexpr char kRowIdOfOthers[] = "rowid";

// By which clients can name them, too, whatever the table calls them.
inline constexpr std::u16string_view kNameOfRowIds = u"rowid";

// Compares two values, or NULLs. Letters count, whatever the columns say of them.
inline std::string has_same_value(const std::string& a, const std::string& b) {
  return a + " IS NOT DISTINCT FROM " + b + " COLLATE BINARY";
}

// Moments are Julian day numbers for the server, and in SQLite dates are such numbers, too.
inline std::string as_date(const std::string& julian_day) {
  return julian_day;
}
inline std::string as_last_date(const std::string& julian_day) {
  return julian_day;
}
inline std::string as_second(const std::string& julian_day) {
  return julian_day;
}
inline std::string as_julian_day(const std::string& date) {
  return date;
}
// That of the open transaction (archives.h), and the end of what has none.
inline constexpr char kMoment[] = "kob_moment()";
inline constexpr char kOpenEnd[] = "5373483.5";  // the last day of the year 9999

// Around all parts of a UNION but the last, which tells the columns. SQLite knows that by itself.
inline constexpr char kUntold[] = "", kTold[] = "";

// Behind the definition of a view with a comment, which find_marked_view() finds.
inline std::string keep_comment_sql(std::u16string_view, const std::string&) {
  return {};
}

// Has the names of all tables and views, in `name`.
inline constexpr char kAllTables[] = "sqlite_schema";
// Those that questions may name.
inline constexpr char kOpenTables[] = "sqlite_schema";

// Names without quotes keep their letters.
inline constexpr bool kFoldsNames = false;
// No name of a table stands for a value.
inline constexpr bool kTablesMeanRows = false;

// What SQL gets for a column that nobody has looked for, or found.
inline std::u16string as_missing(std::u16string name) {
  return name;
}

// Declares a column of any shapes.
inline constexpr char kTypeOfShapes[] = "geometry";

// Declares a column in which the table gives ids. It is the key by itself.
inline constexpr char kGivesIds[] = "INTEGER PRIMARY KEY AUTOINCREMENT";

// Behind a pattern that is compared with names.
inline constexpr char kByLetters[] = "";

// Around what a client has written: functions are the same for all.
inline constexpr char kBeginsClients[] = "", kEndsClients[] = "";

// Functions for a sample.
inline constexpr char kVariance[] = "kob_variance", kDeviation[] = "kob_deviation";

// Behind the type of a column that is computed.
inline std::string computed_by(const std::string& expression) {
  return " AS (" + expression + ")";
}

// Bytes, from their digits.
inline std::string literal_of_bytes(const std::string& digits) {
  return "x'" + digits + "'";
}

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_DATABASE_DIALECT_H_
