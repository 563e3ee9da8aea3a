#include "server/store/tables/written_clauses.h"

#include "own/streams/client_statements.h"
#include "server/store/database/condition.h"
#include "server/store/versions/base_rows.h"

namespace kob::store {

int32_t run_clause(Session& s, const std::string& sql) {
  Statement statement = without_markers(s.database, prepare_for(s, sql, {}));
  forget_plan(statement);
  return statement.ok() && statement.run() ? GXE_SUCCESS : s.dbms_error();
}

int32_t check_clause(Session& s, const std::string& sql) {
  return prepare_for(s, sql, {}).ok() ? GXE_SUCCESS : s.dbms_error();
}

}  // namespace kob::store
