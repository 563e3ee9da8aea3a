// Tables that other programs have made anew, by CREATE TABLE AS and a change of names. Such a one
// is a plain table, while the former one has the versions, the branches or the history. Who works
// at its name in a branch would change it for all, and who asks for a past day would get the
// present rows, both without a word. So whoever follows the names of tables (foreign_changes.h)
// notes those that were given up, and streams that see anything else than the table itself are
// refused there (refuse_replaced), until its owner says what the new one is: he registers it, or
// alters its registration.
#ifndef KOB_SERVER_POSTGRESQL_OWN_VERSIONS_REPLACED_TABLES_H_
#define KOB_SERVER_POSTGRESQL_OWN_VERSIONS_REPLACED_TABLES_H_

#include <string>

namespace kob::store {

std::string replaced_tables_sql();
std::string replaced_names_sql();  // who notes them, and who forgets them

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_VERSIONS_REPLACED_TABLES_H_
