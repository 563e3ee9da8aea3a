// The SQL that SQLite is taught, so that what a client writes means the same in every store:
//
// - A new column has the type that PostgreSQL gives it, and keeps it (declared_types.h).
// - Dates and UUIDs are compared, ordered and written as such, wherever they come from
//   (dates_in_sql.h, dates_as_texts.cpp).
// - What a statement writes fits its column, or is refused: nobody could read it afterwards, or it
//   would mean something else (dates.h, uuids.h and numbers_in_sql.h in own/database).
// - Computed columns have the types that PostgreSQL gives them (expression_types.h).
// - Some forms of standard SQL and PostgreSQL are understood that SQLite refuses or misreads:
//   DATE '2021-01-31', seen::date, CAST(told AS json), EXTRACT(YEAR FROM seen), seen + INTERVAL
//   '2 days', and a name for the table of an UPDATE or DELETE without AS (standard_forms.h).
// - An UPDATE that asks its own table sees the rows as they were (former_rows.h).
// - Shapes don't get into a layer that would take them for others (shapes_in_sql.h).
//
// Here it ends. All other SQL is SQLite's own, and means what SQLite makes of it: other statements,
// operators, types and functions of PostgreSQL are not looked for, and SQLite's complaint about one
// is what the client is told.
#ifndef KOB_SERVER_SQLITE_OWN_SQL_TAUGHT_SQL_H_
#define KOB_SERVER_SQLITE_OWN_SQL_TAUGHT_SQL_H_

namespace kob::store {

class Session;

// From now on the session's statements are understood so.
void teach_sql(Session& s);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_SQL_TAUGHT_SQL_H_
