// The views of users as table expressions, for statements that see other rows than those of the
// file (stream_table.h). SQLite looks for the tables of a view in the file, and for those of an
// expression among the expressions beside it.
#ifndef KOB_SERVER_SQLITE_OWN_TABLES_VIEW_EXPRESSIONS_H_
#define KOB_SERVER_SQLITE_OWN_TABLES_VIEW_EXPRESSIONS_H_

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "server/store/session/session.h"

namespace kob::store {

struct ViewExpression {
  std::u16string name;
  std::string definition;  // "CREATE VIEW ..."
  bool has_union = false;
  // " AS (SELECT ...)", once somebody has asked for it: SQLite needs seconds for the columns of
  // views that are made of many others.
  mutable std::optional<std::string> sql;
};
// " (columns) AS (SELECT ...)", for a view that is in the file, or of this session alone. Nothing
// for another name.
std::string view_expression(Session& s, std::u16string_view view);
// The same for one in the schema that is named.
std::string view_expression(Session& s, const FoundTable& view);

// Does one of these tables show what several SELECTs give together?
bool shows_union(Session& s, const std::vector<std::string>& tables);
// Has a text UNION, EXCEPT or INTERSECT, or VALUES, whose rows are no less?
bool unites(std::string_view sql);

// The table or view that SQL means by a name in its text, as the server calls it. Nothing for what
// lies elsewhere.
std::u16string table_in_sql(std::string_view schema, std::string_view table);
// A statement with table expressions in front. It may have some of its own.
std::string with_expressions(const std::string& expressions, const std::string& statement);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_TABLES_VIEW_EXPRESSIONS_H_
