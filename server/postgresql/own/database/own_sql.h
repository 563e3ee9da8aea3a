// SQL as the server and its clients write it, made what PostgreSQL takes.
//
// Markers: "?" and "?3" become "$1" and "$3". "?" is also an operator of PostgreSQL, and that is
// written "??" here. A text that has "$1" itself stays as it is.
//
// The server's own tables and functions go by their bare names, as in every database. They lie in a
// schema of their own, which is put before them: else a table of the same name in `public` could
// stand in for them.
//
// PostGIS lies in any schema, also behind one where strangers have a type `geometry` or an operator
// "&&" of theirs. So all that belongs to it stands behind kob_gis, which becomes that schema:
// kob_gis.ST_SRID(shape), shape::kob_gis.geometry, a OPERATOR(kob_gis.&&) b.
#ifndef KOB_SERVER_POSTGRESQL_OWN_DATABASE_OWN_SQL_H_
#define KOB_SERVER_POSTGRESQL_OWN_DATABASE_OWN_SQL_H_

#include <string>
#include <string_view>
#include <vector>

#include "own/database/backend.h"

namespace kob::store {

// The schema with the server's tables.
inline constexpr char kStoreSchema[] = "kob_store";

struct Effects {
  Act act = Act::kWork;
  bool only_reads = false;
  bool changes_tables = false;      // their columns, or whether they are there
  bool changes_own_tables = false;  // rows of the server's own
  bool undoes = false;              // a transaction, or a part of one
  bool may_reset = false;           // settings, by which streams see their state, say
  bool resets_all = false;
  bool calls_clients_functions = false;  // which may do what SET does
  std::string writes;                    // the table whose rows are changed, as the server calls it
};
struct OwnSql {
  std::string sql;  // empty when the text says nothing
  // The text may leave out numbers of markers, and PostgreSQL can't: for each of them, from 1, the
  // present one, or 0. Empty when the text has numbers of PostgreSQL's own.
  std::vector<int> markers;
  Effects effects;
};
// The functions that a client's text calls, with commas between, but for those that most queries
// call: these only read.
std::string called_functions(std::string_view sql);
// `postgis` is the schema of PostGIS (ShapeTypes).
OwnSql as_own_sql(std::string_view text, std::string_view postgis = "pg_catalog");
// SQL that the server gives to others, who know nothing of kob_gis and of marks. All else in it
// stays.
std::string told_to_others(std::string_view text, std::string_view postgis);

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_DATABASE_OWN_SQL_H_
