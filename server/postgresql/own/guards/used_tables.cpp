// Who may use a table? Nobody whom its schema keeps out, whatever rights the table itself gives
// him, as by GRANT ON ALL TABLES: so whoever asks for one of these asks for both. What lies beside
// a table, in the server's own tables, is open to whom the table is open.
#include "own/guards/guards.h"
#include "own/guards/parts.h"

namespace kob::store {
// A scalar question, which PostgreSQL answers by a key. That takes ten times as long as those in
// front of it, and some conditions are asked for each row: what the path finds lies in an open
// schema.
static std::string or_in_class(const std::string& relation, const std::string& condition) {
  return " OR (SELECT " + condition +
         " FROM pg_catalog.pg_class used WHERE used.oid = " + relation + ")))";
}

std::string may_use_sql(const std::string& relation, std::initializer_list<const char*> rights,
                        const std::string& who) {
  const std::string user = who.empty() ? "" : who + ", ";
  std::string sql = "(";
  for (const char* right : rights)
    sql += "has_table_privilege(" + user + relation + ", " + right + ") AND ";
  return sql + (who.empty() ? "(pg_table_is_visible(" + relation + ")" : "(false") +
         or_in_class(relation, "has_schema_privilege(" + user + "relnamespace, 'USAGE')");
}

// A view may show each user other rows. It has no file.
std::string reads_all_sql(const std::string& relation) {
  return "(has_table_privilege(" + relation + ", 'SELECT') AND NOT row_security_active(" +
         relation + "::oid) AND (pg_table_is_visible(" + relation + ") AND pg_relation_filenode(" +
         relation + ") IS NOT NULL" +
         or_in_class(relation, "relkind <> 'v' AND has_schema_privilege(relnamespace, 'USAGE')");
}

std::string used_tables_sql() {
  return R"(
CREATE OR REPLACE FUNCTION kob_store.kob_may_use(relation oid, rights text) RETURNS boolean
LANGUAGE plpgsql STABLE SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  RETURN )" +
         may_use_sql("relation", {"rights"}) + R"(;
END $$;
-- ... or one of its columns?
CREATE OR REPLACE FUNCTION kob_store.kob_may_use_part(relation oid, rights text) RETURNS boolean
LANGUAGE plpgsql STABLE SET search_path = pg_catalog, pg_temp AS $$
BEGIN
  RETURN (SELECT has_schema_privilege(relnamespace, 'USAGE') AND (has_table_privilege(oid, rights)
      OR has_any_column_privilege(oid, replace(rights, ', DELETE', ''))) FROM pg_class WHERE oid = relation);
END $$;
)";
}

}  // namespace kob::store
