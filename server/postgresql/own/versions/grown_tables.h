// Statistics of tables with versions and branches after great changes.
//
// PostgreSQL looks at a table a minute after a change or later. Until then it plans for what was
// there before, and all sessions keep the plans that they have. So whoever has written or published
// many rows has their tables analyzed, once his transaction is over: ANALYZE keeps a lock until
// then that others want who publish.
#ifndef KOB_SERVER_POSTGRESQL_OWN_VERSIONS_GROWN_TABLES_H_
#define KOB_SERVER_POSTGRESQL_OWN_VERSIONS_GROWN_TABLES_H_

#include <cstdint>
#include <set>
#include <string>

namespace kob::store {

class Session;

std::string grown_tables_sql();

// What a session has written of them.
struct WrittenTables {
  std::set<int32_t> registrations;
  int64_t num_rows = 0;             // that others have written for it
  int64_t num_analyzed = 0;         // Database::num_changed_ever() with these, the last time
  bool may_have_histories = false;  // written since then
};

// Behind each command.
void analyze_grown(Session& s);

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_VERSIONS_GROWN_TABLES_H_
