// Questions to PostgreSQL's catalogue that mean the same whoever may create operators.
#ifndef KOB_SERVER_POSTGRESQL_OWN_DATABASE_EXACT_TYPES_H_
#define KOB_SERVER_POSTGRESQL_OWN_DATABASE_EXACT_TYPES_H_

#include <string>
#include <string_view>

namespace kob::store {

// There may be an operator that fits better than PostgreSQL's own, and would run in its place,
// since it has none between, say, the numbers of tables and whole numbers. So what is compared gets
// one type: what is called by a name becomes its number (oid), whole numbers become literals
// without a type, and names of the catalogue that are joined become texts.
std::string with_exact_types(std::string_view question);

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_DATABASE_EXACT_TYPES_H_
