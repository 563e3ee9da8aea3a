// What lies beside tables since earlier formats (catalogue.h), and is done otherwise now.
//
// It belongs to the owners of the tables, so the owner of the store can change all of it only when
// he is a superuser. Else they do it when they come by (kob_let_administrator_share).
#ifndef KOB_SERVER_POSTGRESQL_OWN_SESSION_FORMER_TABLES_H_
#define KOB_SERVER_POSTGRESQL_OWN_SESSION_FORMER_TABLES_H_

#include <cstdint>
#include <string>

#include "server/store/session/session.h"

namespace kob::store {

// Behind all that a new format brings. kob_renew_table(registration) does it for one of them.
std::string renew_tables_sql();

// What is left of tables that other programs have dropped goes when their owner logs in.
std::string leftovers_sql();

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_SESSION_FORMER_TABLES_H_
