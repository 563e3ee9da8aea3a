// What PostgreSQL says in its own way. The SQL that all databases share takes it from here.
#ifndef KOB_SERVER_POSTGRESQL_OWN_DATABASE_DIALECT_H_
#define KOB_SERVER_POSTGRESQL_OWN_DATABASE_DIALECT_H_

#include <string>

#include "own/database/table_path.h"
#include "server/store/database/texts.h"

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

// In front of a text in which each backslash stands twice: what one means in others a client can
// set.
inline constexpr char kEscapes[] = "E";

// Around what a client has written, where it stands in the server's own SQL. His functions and
// operators are those that he finds (full_names.h).
inline constexpr char kBeginsClients[] = "/*client<*/", kEndsClients[] = "/*>client*/";

// What a statement calls the rows that stand for a table in it.
inline std::string name_of_expression(std::u16string_view table) {
  return quoted(path_of(table).table);
}
// A statement that changes rows takes no order and no limit, of whatever they are.
inline constexpr bool kLimitsChangesOfViews = false;
// Behind a choice of rows that are about to change: what others have deleted meanwhile is not among
// them, but as many others.
inline constexpr char kKeepsChosen[] = " FOR UPDATE";
// "x IN table" asks for rows.
inline constexpr bool kTakesTableBehindIn = false;

// Has a row one of the ids that a query finds? PostgreSQL doesn't know how few these are, and would
// look at all rows first.
inline std::string is_among(const std::string& id, const std::string& query) {
  return id + " = ANY (ARRAY(" + query + "))";
}

// The column by which SQL finds the rows of a table: that of the registered ids, or the key, when
// it is a single whole number. What stands for the table in a query, as the rows at a state do, has
// the ids first, under the name kRowIdOfOthers.
std::string row_id_of(Session& s, std::u16string_view table);
inline constexpr char kRowIdOfOthers[] = "kob_row_id";

// By which clients can name them, too, whatever the table calls them.
inline constexpr std::u16string_view kNameOfRowIds = u"rowid";

// Compares two values, or NULLs, by their bytes: not all types have "=".
inline std::string has_same_value(const std::string& a, const std::string& b) {
  return "ROW(" + a + ")::record *= ROW(" + b + ")::record";
}

// Moments are Julian day numbers for the server, and dates in tables.
inline std::string as_date(const std::string& julian_day) {
  return "kob_date(" + julian_day + ")";
}
// By which one finds what was there at a moment. A Julian day stands for 40 microseconds, and a
// full hour that somebody has written may be a later one of them.
inline std::string as_last_date(const std::string& julian_day) {
  return "(kob_date(" + julian_day + ") + INTERVAL '21 microseconds')";
}
// Of a moment in whole seconds.
inline std::string as_second(const std::string& julian_day) {
  return "CAST(kob_date(" + julian_day + ") AS timestamp(0))";
}
inline std::string as_julian_day(const std::string& date) {
  return "kob_julian_day(" + date + ")";
}
// That of the open transaction (archives.h), which is asked for once, and the end of what has none.
inline constexpr char kMoment[] = "(SELECT kob_moment())";
inline constexpr char kOpenEnd[] = "TIMESTAMP '9999-12-31'";

// Around all parts of a UNION but the last, which tells the columns: PostgreSQL doesn't know from
// which table they come (Prepared::find_tables).
inline constexpr char kUntold[] = "/*kob<*/", kTold[] = "/*>kob*/";

// Behind the definition of a view with a comment, which find_marked_view() finds: PostgreSQL keeps
// what a view shows, not the text.
inline std::string keep_comment_sql(std::u16string_view view, const std::string& comment) {
  return "; COMMENT ON VIEW " + quoted_table(view) + " IS '" + comment + "'";
}

// Has the names of all tables and views, in `name`.
extern const char* const kAllTables;
// Those that questions may name: to_regclass() fails for a schema that the user may not use. What
// lists all tables leaves the others out.
extern const char* const kOpenTables;

// Without quotes SQL has names in small letters.
inline constexpr bool kFoldsNames = true;
// Where no column has it the name of a table, also in quotes, means its whole rows.
inline constexpr bool kTablesMeanRows = true;

// What SQL gets for a column that nobody has looked for, or found. PostgreSQL would cut a long
// name, and take a column that is called by the rest.
inline std::u16string as_missing(std::u16string name) {
  return is_too_long(name) ? u"no column has so long a name: " + name : std::move(name);
}

// Declares a column of any shapes.
inline constexpr char kTypeOfShapes[] = "kob_gis.geometry";

// Declares a column in which the table gives ids. It is the key by itself.
inline constexpr char kGivesIds[] = "integer GENERATED BY DEFAULT AS IDENTITY PRIMARY KEY";

// Behind a pattern: PostgreSQL compares none with names whose capitals don't count.
inline constexpr char kByLetters[] = " COLLATE \"default\"";

// Functions for a sample.
inline constexpr char kVariance[] = "var_samp", kDeviation[] = "stddev_samp";

// Behind the type of a column that is computed.
inline std::string computed_by(const std::string& expression) {
  return " GENERATED ALWAYS AS (" + expression + ") STORED";
}

// Bytes, from their digits.
inline std::string literal_of_bytes(const std::string& digits) {
  return "'\\x" + digits + "'";
}

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_DATABASE_DIALECT_H_
