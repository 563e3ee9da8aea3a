// Functions and operators of PostgreSQL's own in the server's SQL.
//
// PostgreSQL takes the function or operator that fits the types of its arguments best, from all
// schemas of the search path. So whoever may create things in one of them could have one that fits
// better, for a text in place of a number, say, or for his own domain, and it would run with the
// rights of whoever asks. By its schema only PostgreSQL's own is found, whatever its arguments are.
#ifndef KOB_SERVER_POSTGRESQL_OWN_DATABASE_FULL_NAMES_H_
#define KOB_SERVER_POSTGRESQL_OWN_DATABASE_FULL_NAMES_H_

#include <string>
#include <string_view>

namespace kob::store {

// Puts "pg_catalog" before what the queries of a text call by its mere name. What a client has
// written stays as it is (kBeginsClients).
//
// Some things have no place for a schema. They need types for which PostgreSQL has an operator:
// arithmetic, CASE x WHEN y, nullif(), IS DISTINCT FROM, NOT IN, and lists behind IN.
std::string with_full_names(std::string_view sql);

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_DATABASE_FULL_NAMES_H_
