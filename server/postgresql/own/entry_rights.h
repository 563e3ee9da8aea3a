// Who may change locks and log files. Everybody may write their tables, since the library does it
// for its users. So each entry is its maker's, and the owner of the store may change all.
#ifndef KOB_SERVER_POSTGRESQL_OWN_ENTRY_RIGHTS_H_
#define KOB_SERVER_POSTGRESQL_OWN_ENTRY_RIGHTS_H_

#include <string>

namespace kob::store {

// For tables that are there, which have it since this format.
inline constexpr int32_t kFormatOfRights = 7;
std::string entry_rights_sql();
// Behind each GRANT on all of the server's tables: what nobody else may write.
std::string withheld_rights_sql();

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_ENTRY_RIGHTS_H_
