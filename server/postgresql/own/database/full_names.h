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
// A function is known by how the server's SQL is written: in small letters, with "(" right behind
// it, while words of SQL have capitals, and a table or type a blank before "(".
//
// With its schema a comparison binds as strongly as "||", "&" and "~". So where one of these stands
// on its right, it is in parentheses: "a = (b || c)".
//
// Some things have no place for a schema: arithmetic, BETWEEN, LIKE, CASE x WHEN y, nullif(), IS
// DISTINCT FROM, NOT IN, and lists behind IN. They need types for which PostgreSQL has an operator.
// So an oid is looked for in ('20', '21'), and not among whole numbers, and columns of clients,
// which may have a domain of others for their type, are compared by signs.
std::string with_full_names(std::string_view sql);

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_DATABASE_FULL_NAMES_H_
