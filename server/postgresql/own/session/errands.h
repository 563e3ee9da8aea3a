// What a superuser has done in tables of others, when these have not asked him to. He looks first
// that nothing would run there (guards.h). But PostgreSQL calls much of what owners write, by rules
// that nobody knows in full, and it would have all his rights. So the owner of the table does it,
// on an errand: as PostgreSQL itself makes the indexes of others, where nobody gets back to the
// rights of the session.
#ifndef KOB_SERVER_POSTGRESQL_OWN_SESSION_ERRANDS_H_
#define KOB_SERVER_POSTGRESQL_OWN_SESSION_ERRANDS_H_

#include <string>
#include <string_view>
#include <vector>

#include "server/store/session/session.h"

namespace kob::store {

std::string errands_sql();

// Is the user one for whom run_in_table() sends them (server/store/versions/versions_of_tables.h)?
bool sends_errands(Session& s);
// numbers_in_table() for one that may have no registration.
std::vector<int64_t> numbers_in_table(Session& s, std::u16string_view table,
                                      const std::string& query);

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_SESSION_ERRANDS_H_
