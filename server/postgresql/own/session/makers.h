// Entries that belong to no table are their makers': log files, locators, spatial references and
// metadata of the store.
//
// A dump writes roles as names, so that the new cluster has other numbers for them. But of a role
// that has gone there is only the number, and there it may be that of somebody else. So the owner
// of the store inherits such entries when he logs in.
#ifndef KOB_SERVER_POSTGRESQL_OWN_SESSION_MAKERS_H_
#define KOB_SERVER_POSTGRESQL_OWN_SESSION_MAKERS_H_

#include <cstdint>
#include <string>

namespace kob::store {

std::string makers_sql();

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_SESSION_MAKERS_H_
