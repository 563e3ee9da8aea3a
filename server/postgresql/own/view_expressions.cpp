#include "own/view_expressions.h"

#include "own/catalogue.h"
#include "own/guards.h"
#include "server/store/database/sql_tokens.h"

namespace kob::store {

std::string for_expression(const std::string& sql, std::u16string_view table) {
  const TablePath path = path_of(table);
  std::string text;
  size_t copied = 0;
  bool is_part = false;  // of a longer name
  for (Tokens token(sql); token;) {
    const std::string_view word = *token;
    const size_t begin = token.begin();
    token.next();
    if (!is_part && *token == "." && letters_of_part(from_utf8(word)) == path.schema) {
      token.next();
      if (letters_of_part(from_utf8(*token)) == path.table) {
        text.append(sql, copied, begin - copied);
        copied = token.begin();
      }
    }
    is_part = word == ".";
  }
  return text.append(sql, copied);
}

// The engine's own view of a version shows what it always does. Queries call views by their bare
// names, also those that mean another table. So one of somebody else's counts only where the path
// of the session leads: its functions run with the rights of the reader.
static std::vector<ViewExpression> read_views(Session& s) {
  std::vector<ViewExpression> views;
  Statement row = ask_catalogue(
      s, std::string(
             "WITH RECURSIVE shown(id) AS (SELECT table_id::oid FROM kob_registry UNION SELECT "
             "ev_class FROM shown JOIN pg_catalog.pg_depend ON refobjid = id AND refclassid = "
             "'pg_catalog.pg_class'::regclass AND classid = 'pg_catalog.pg_rewrite'::regclass JOIN "
             "pg_catalog.pg_rewrite r ON r.oid = objid) SELECT ") +
             kTableNameSql +
             ", format('%I (%s) AS (%s)', relname, (SELECT string_agg(quote_ident(attname), ', ' "
             "ORDER BY attnum) FROM pg_catalog.pg_attribute WHERE attrelid = c.oid AND attnum > 0 "
             "AND NOT attisdropped), rtrim(pg_get_viewdef(c.oid), ';')) FROM shown JOIN "
             "pg_catalog.pg_class c ON c.oid = id JOIN pg_catalog.pg_namespace n ON n.oid = "
             "relnamespace WHERE relkind = 'v' AND has_table_privilege(c.oid, 'SELECT') AND "
             "coalesce(obj_description(c.oid, 'pg_class'), '') !~ '^/[*] kob_' AND "
             "(pg_table_is_visible(c.oid) OR " +
             is_safe_sql(s, "c.oid", false) + ")");
  while (row.ok() && row.step()) views.push_back({row.text(0), to_utf8(row.text(1))});
  return views;
}

std::vector<ViewExpression> view_expressions(Session& s) {
  return *s.views.get(0, s.database.changes_of_tables(), [&] {
    return std::make_shared<const std::vector<ViewExpression>>(read_views(s));
  });
}

}  // namespace kob::store
