// The SQL that SQLite is taught, so that what a client writes means the same in every store. A text
// goes this way, of which taught_sql.cpp has the middle, step by step:
//
//   declare_types()    before SQLite sees it: types of new columns, and casts that have to fail
//   SQLite reads it    and complains, or takes it for something
//   word_text()        gives other words to forms and names that it refuses or misreads
//   SQLite reads that  and tells which tables it reads and writes
//   word_statement()   gives other words to what has other rows or values in PostgreSQL
//   SQLite reads that  and keeps it (Prepared), with what is to become of bound values
//   tell_types()       when values are bound: what a date is among texts
//   computed_types()   when results are described
//
// Each step takes a WordedText, which has the tree of the text (sql_tree.h) and the types of its
// expressions (expression_types.h); what there is of tables, known_tables.h tells. It makes
// SqlEdits, and gives "" where it leaves a text alone, which the letters of most texts show at
// once.
//
// This is all that the steps do:
//
// - A new column has the type that PostgreSQL gives it, and keeps it. What the table computes for
//   it fits, and what SQLite can't have is refused (declared_types.h).
// - Dates and UUIDs are compared, ordered and written as such, wherever they come from, and dates
//   are counted with: "day + 30", "ends - begins" (dates_in_sql.h, dates_as_texts.cpp). A text that
//   stands beside one of them stays what it is, or the statement is refused.
// - What a statement writes fits its column, or is refused: nobody could read it afterwards, or it
//   would mean something else (dates.h, uuids.h and numbers_in_sql.h in own/database). Which rows
//   these are is decided before (named_columns.h; kept_names.h for triggers, which follow the types
//   of their tables by renewed_triggers.h). Rows that are written one by one need no tree for that
//   (plain_statements.h).
// - Triggers, indexes and tables keep their expressions in words that other programs know, too
//   (worded_definitions.h).
// - Views, triggers and indexes name what lies in their own file (own_file.h).
// - What a CAST can't read is an error, also in views and triggers (checked_casts.h).
// - Texts of numbers are numbers among these, and others are refused (numbers_beside_texts.h).
// - "numeric" is exact: amounts have the digits of their column, also where they are added up, and
//   are divided as fractions (fractions.h).
// - Computed columns have the types that PostgreSQL gives them (type_rules.h, result_types.cpp).
// - These forms of standard SQL and PostgreSQL are understood, which SQLite refuses or misreads
//   (standard_forms.h):
//     DATE '2021-01-31'          and TIME, TIMESTAMP, TIMESTAMPTZ, TIMESTAMP WITH TIME ZONE
//     seen::date, n::integer     with the types of numbers, texts, dates and UUIDs
//     CAST(seen AS date)         and time, timestamp, timestamptz, uuid, json
//     EXTRACT(YEAR FROM seen)    with the parts that kob/query.h lists
//     seen + INTERVAL '2 days'   and "-", with years to seconds
//     id = ANY (SELECT ...)      and "<> ALL (SELECT ...)"
//     UPDATE visits v, DELETE FROM visits v: a name without AS, which RETURNING knows, too
//     INSERT INTO t SELECT ... FROM visits ON CONFLICT ...: without a WHERE before the ON
// - Names mean the tables and columns that they mean in the standard (meant_names.h).
// - Conditions within several SELECTs and around them count for all (lost_conditions.h).
// - What RETURNING computes has the types of its columns (returned_types.h).
// - "*" has what joined tables share first (named_columns.h).
// - A char(n) and a varchar find each other by the index of either (either_index.h).
// - A statement that asks the table that it changes sees the rows as they were (former_rows.h).
// - Shapes don't get into a layer that would take them for others, and conditions find those of an
//   attached store (shapes_in_sql.h), whose triggers and views go by its own tables, as the server
//   goes by those of the store (file_at_work.h).
//
// A statement that stays prepared gets other words when its tables get other types
// (Database::has_outdated_words).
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
