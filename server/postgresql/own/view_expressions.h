// The views of users as table expressions, for statements that see other rows than those of the
// store.
#ifndef KOB_SERVER_POSTGRESQL_OWN_VIEW_EXPRESSIONS_H_
#define KOB_SERVER_POSTGRESQL_OWN_VIEW_EXPRESSIONS_H_

#include "server/store/session/session.h"

namespace kob::store {

struct ViewExpression {
  std::u16string name;
  std::string sql;  // "name (columns) AS (SELECT ...)"
};
// Those that show a registered table, and views that show these.
std::vector<ViewExpression> view_expressions(Session& s);

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_VIEW_EXPRESSIONS_H_
