// Who may change locks and log files. Everybody may write their tables, since the library does it
// for its users. So each entry is its maker's, and the owner of the store may change all.
#ifndef KOB_SERVER_POSTGRESQL_OWN_SESSION_ENTRY_RIGHTS_H_
#define KOB_SERVER_POSTGRESQL_OWN_SESSION_ENTRY_RIGHTS_H_

#include <string>

namespace kob::store {

std::string entry_rights_sql();
std::string check_lock_sql();  // who gives a lock back
std::string check_log_sql();   // who changes what a log file lists
// In front of what a new format brings, and of the GRANTs behind it: nobody has got anything here
// by default privileges.
std::string untold_rights_sql();
// Behind each GRANT on all of the server's tables: what nobody else may write.
std::string withheld_rights_sql();

// The condition that the user is this one, given as an expression of text, or has his role, or owns
// the store.
std::string acts_for_sql(const std::string& owner);
// The functions of earlier formats with this condition knew no IRMAK in a Turkish database.
std::string any_language_sql();

// Versions and branches are changed by those who may use them so (server/store/versions/access.h).
std::string access_sql();

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_SESSION_ENTRY_RIGHTS_H_
