#include "server/store/tables/schema_changes.h"

#include "own/session/foreign_changes.h"
#include "own/versions/history_table.h"
#include "own/versions/versioned_tables.h"
#include "server/store/database/sql_tokens.h"

namespace kob::store {

// What refuses a transaction around it gives no table or column another name.
bool changes_schema(std::string_view sql) {
  Tokens token(sql);
  if (!token.is("ALTER") && !token.is("DROP")) return false;
  token.next();
  for (const char* beyond : {"DATABASE", "SYSTEM", "TABLESPACE", "SUBSCRIPTION"})
    if (token.is(beyond)) return false;
  while (token && !token.is("CONCURRENTLY")) token.next();
  return !token;
}

int32_t run_change(Session&, const std::function<int32_t()>& change) {
  return change();
}

int32_t change_schema(Session& s, const std::function<int32_t()>& change) {
  return s.whole([&] {
    const NeededHistories histories(s);
    int32_t status = change();
    if (!status) status = histories.check(s);
    if (!status) status = follow_foreign_changes(s);
    if (!status) status = follow_versioned_tables(s);
    return status ? status : follow_archives(s);
  });
}

}  // namespace kob::store
