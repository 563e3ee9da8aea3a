// The views of users as table expressions, for statements that see other rows than those of the
// store.
#ifndef KOB_SERVER_POSTGRESQL_OWN_TABLES_VIEW_EXPRESSIONS_H_
#define KOB_SERVER_POSTGRESQL_OWN_TABLES_VIEW_EXPRESSIONS_H_

#include <string>
#include <string_view>

#include "server/store/session/session.h"

namespace kob::store {

struct ViewExpression {
  std::u16string name;
  std::string sql;  // " (columns) AS (SELECT ...)"
};
// " (columns) AS (SELECT ...)", for a view that shows a registered table. Nothing for another name.
std::string view_expression(Session& s, std::u16string_view view);

// The table or view that SQL means by a name in its text, as the server calls it. Nothing for what
// lies elsewhere.
std::u16string table_in_sql(std::string_view schema, std::string_view table);
// A statement with table expressions in front. It may have some of its own.
std::string with_expressions(const std::string& expressions, const std::string& statement);

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_TABLES_VIEW_EXPRESSIONS_H_
