#include "own/tables/view_expressions.h"

#include <algorithm>

#include "own/guards/guards.h"
#include "own/session/catalogue.h"
#include "server/store/database/sql_tokens.h"
#include "server/store/session/names.h"

namespace kob::store {

// SQL looks for a bare name along the search path, and so does table_name(), once the letters are
// those that SQL reads.
std::u16string table_in_sql(std::string_view schema, std::string_view table) {
  const TablePath path{letters_of_part(from_utf8(schema)), letters_of_part(from_utf8(table))};
  return table_name(path.name());
}

// Those of the statement come first in its own text, as they would without the others.
std::string with_expressions(const std::string& expressions, const std::string& statement) {
  return Tokens(statement).is("WITH")
             ? expressions + " SELECT * FROM (" + statement + "\n) kob_statement"
             : expressions + " " + statement;
}

// "?" is an operator there, and no marker (own_sql.h).
static std::string with_operators(const std::string& text) {
  std::string sql;
  size_t copied = 0;
  for (Tokens token(text); token; token.next()) {
    if (*token != "?") continue;
    sql.append(text, copied, token.end() - copied) += '?';
    copied = token.end();
  }
  return sql.append(text, copied);
}

// The engine's own view of a version shows what it always does. Of a view that the user may not
// read only PostgreSQL knows what to say.
//
// The text is kept for a while, and names in it must not mean what somebody puts into the path of
// the session meanwhile: so they have their schemas.
static std::vector<ViewExpression> read_views(Session& s) {
  std::vector<ViewExpression> views;
  Statement row = ask_catalogue(
      s, std::string(
             "WITH RECURSIVE shown (id) AS (SELECT table_id::oid FROM kob_registry UNION SELECT "
             "ev_class FROM shown JOIN pg_catalog.pg_depend ON refobjid = id AND refclassid = "
             "'pg_catalog.pg_class'::regclass AND classid = 'pg_catalog.pg_rewrite'::regclass JOIN "
             "pg_catalog.pg_rewrite r ON r.oid = objid) SELECT ") +
             kTableNameSql +
             ", format(' (%s) AS (%s)', (SELECT string_agg(quote_ident(attname), ', ' "
             "ORDER BY attnum) FROM pg_catalog.pg_attribute WHERE attrelid = c.oid AND attnum > 0 "
             "AND NOT attisdropped), rtrim(kob_store.kob_text_of_view" +
             "(c.oid), ';')) FROM shown JOIN "
             "pg_catalog.pg_class c ON c.oid = id JOIN pg_catalog.pg_namespace n ON n.oid = "
             "relnamespace WHERE relkind = 'v' AND has_table_privilege(c.oid, 'SELECT') AND "
             "coalesce(obj_description(c.oid, 'pg_class'), '') !~ '^/[*] kob_'");
  while (row.ok() && row.step())
    views.push_back({row.text(0), with_operators(to_utf8(row.text(1)))});
  return views;
}

std::string view_expression(Session& s, std::u16string_view view) {
  const Database& database = s.database;
  // A view that is new was never looked at.
  const std::string stamp =
      s.stamp_of_views.get(database.backend(), 0, database.present_look(), [&]() -> std::string {
        Statement row = s.database.prepare(
            "SELECT array_agg(ROW(r.xmin, c.xmin))::text FROM pg_catalog.pg_rewrite r JOIN "
            "pg_catalog.pg_class c ON c.oid = ev_class WHERE r.oid >= 16384");
        return row.step() ? std::string(row.bytes(0)) : "";
      });
  const auto views = s.views.get(database.backend(), stamp, database.changes_of_tables(), [&] {
    return std::make_shared<const std::vector<ViewExpression>>(read_views(s));
  });
  const auto found = std::ranges::find(*views, view, &ViewExpression::name);
  return found == views->end() ? "" : found->sql;
}

}  // namespace kob::store
