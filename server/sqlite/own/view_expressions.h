// The views of users as table expressions, for statements that see other rows than those of the
// file (stream_table.h). SQLite looks for the tables of a view in the file, and for those of an
// expression among the expressions beside it.
#ifndef KOB_SERVER_SQLITE_OWN_VIEW_EXPRESSIONS_H_
#define KOB_SERVER_SQLITE_OWN_VIEW_EXPRESSIONS_H_

#include <string>
#include <vector>

#include "server/store/session/session.h"

namespace kob::store {

struct ViewExpression {
  std::u16string name;
  std::string sql;  // "name AS (SELECT ...)"
};
const std::vector<ViewExpression>& view_expressions(Session& s);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_VIEW_EXPRESSIONS_H_
