// Tables as they were before a statement, for what it asks when it has changed rows already.
#ifndef KOB_SERVER_SQLITE_OWN_SQL_FORMER_TABLES_H_
#define KOB_SERVER_SQLITE_OWN_SQL_FORMER_TABLES_H_

#include <string>

#include "own/sql/sql_tree.h"

namespace kob::store {

class Session;

// Views and table expressions have none.
bool has_row_ids(Session& s, const SqlTable& table);
// Has it rows that the statement changes? A view may show them, and a table expression, too.
bool may_show_changes(Session& s, const SqlStatement& statement, const SqlTable& table);

// What stands behind ON CONFLICT and RETURNING is asked row after row, and would find the new
// values of those before. So it gets a copy of the table, which SQLite makes when it wants the
// first row, that is before it changes any:
//
//   INSERT INTO p SELECT ... ON CONFLICT (id) DO UPDATE SET n = (SELECT sum(n) FROM p)
//   WITH kob_former0 AS MATERIALIZED (SELECT * FROM p) INSERT INTO p SELECT * FROM (SELECT ...)
//     WHERE (SELECT 1 FROM kob_former0 LIMIT 1) IS NOT 2
//     ON CONFLICT (id) DO UPDATE SET n = (SELECT sum(n) FROM kob_former0 AS p)
//
// Empty where nothing is asked so.
std::string with_former_tables(Session& s, const SqlStatement& statement, std::string_view sql);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_SQL_FORMER_TABLES_H_
