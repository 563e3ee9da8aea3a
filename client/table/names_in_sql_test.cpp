// Names that would be more than names, in the SQL that the client writes for other databases.
#include <gmock/gmock.h>

#include <functional>

#include "base/system/dbms.h"
#include "kob.h"
#include "kob/fulltext.h"
#include "kob/grantees.h"
#include "kob/table.h"
#include "kob/table_constraint.h"
#include "kob/table_services.h"
#include "kob/table_upkeep.h"
#include "kob/view.h"
#include "tests/support/scripted_connection.h"
#include "tests/support/scripted_result.h"

namespace kob {
namespace {

// What a database reads outside of names and texts.
Text outside_of_quotes(TextView sql, int32_t dbms) {
  const bool escapes = dbms == kBigquery || dbms == kSnowflake || dbms == kRedshift;
  const TextView begins = dbms == kSqlServer ? u"'\"[" : dbms == kBigquery ? u"'\"`" : u"'\"";
  Text outside;
  for (size_t i = 0; i < sql.size(); ++i) {
    if (begins.find(sql[i]) == TextView::npos) {
      outside += sql[i];
      continue;
    }
    const WChar end = sql[i] == u'[' ? u']' : sql[i];
    const bool has_escapes = (escapes && end != u'"') || (i > 0 && sql[i - 1] == u'E');
    for (++i; i < sql.size(); ++i) {
      if (sql[i] == u'\\' && has_escapes) {
        ++i;
      } else if (sql[i] == end) {
        if (i + 1 == sql.size() || sql[i + 1] != end) break;
        ++i;
      }
    }
  }
  return outside;
}

using Call = std::function<int32_t(GX_CONNECTION*, const WChar* table)>;

// The first statement that the call sends, behind what it asks before.
Text first_statement(const WChar* dbms, const Call& call, const Text& table,
                     const ScriptedPeer::Steps& before = {}) {
  Text sql;
  ScriptedConnection connection(
      {before, makes_stream(), expects(Command::PrepareSql, 7, by([&](auto* c) {
                                         WChar* text = nullptr;
                                         const int32_t status = CH_read_dynamic_string(c, &text);
                                         sql = view(text);
                                         free(text);
                                         return status;
                                       }))},
      {.server = 94000});
  put(connection.state().release.desc, dbms);
  connection.state().naming_rules = NamingRules::from(6, u"...");
  connection.state().naming_rules.known = true;
  connection.state().column_names = {128, 128};
  EXPECT_NE(call(connection.handle(), table.c_str()), GXE_SUCCESS);
  connection.server.finish();  // what else would come does not matter
  return sql;
}

TEST(NamesInSql, StayNames) {
  const std::pair<const WChar*, int32_t> databases[] = {
      {u"Oracle", kOracle},     {u"SQL Server", kSqlServer}, {u"PostgreSQL", kPostgresql},
      {u"DB2", kDb2},           {u"SAP HANA", kHana},        {u"BigQuery", kBigquery},
      {u"Redshift", kRedshift}, {u"Snowflake", kSnowflake}};
  const Call calls[] = {[](auto* handle, auto* table) {
                          int32_t is_empty = 0;
                          return GX_table_is_empty(handle, table, &is_empty);
                        },
                        [](auto* handle, auto* table) {
                          return GX_table_delete_constraintW(handle, table, table + 4);
                        }};
  const Text hostile[] = {u"x DROP y",        u"x; DROP",         u"x' DROP '",    u"x\" DROP \"",
                          u"x\\' DROP --",    u"x] DROP [",       u"x` DROP `",    u"x\\` DROP --",
                          u"\"x\" DROP --\"", u"\"x\"\" DROP \"", u"x\\\\\" DROP", u"x-- DROP"};
  for (const auto& [name, dbms] : databases)
    for (const Call& call : calls)
      for (const Text& table : hostile) {
        const Text sql = first_statement(name, call, u"gis." + table);
        EXPECT_NE(sql.find(u"DROP"), Text::npos);
        const Text outside = outside_of_quotes(sql, dbms);
        // The second call has a DROP of its own.
        const size_t own = outside.starts_with(u"ALTER") ? outside.find(u"DROP") + 1 : 0;
        EXPECT_EQ(outside.find(u"DROP", own), Text::npos) << *narrow(sql);
      }
}

// Catalogues are asked by texts.
TEST(NamesInSql, StayTexts) {
  const Call rights = [](auto* handle, auto* table) {
    int32_t count = 0, *masks = nullptr;
    WChar** names = nullptr;
    return GX_table_get_grantee_privilege_listW(handle, table, &count, &masks, &names);
  };
  for (const auto& [name, dbms] : {std::pair{u"Oracle", kOracle},
                                   {u"PostgreSQL", kPostgresql},
                                   {u"Redshift", kRedshift},
                                   {u"Teradata", kTeradata}})
    for (const TextView table : {u"x' DROP '", u"x\\' DROP --", u"\"x' DROP --\""}) {
      const Text sql = first_statement(name, rights, u"gis." + Text(table));
      EXPECT_NE(sql.find(u"DROP"), Text::npos);
      EXPECT_EQ(outside_of_quotes(sql, dbms).find(u"DROP"), Text::npos) << *narrow(sql);
    }
}

TEST(NamesInSql, AreThoseThatTheDatabaseReads) {
  const WChar* const plain = u"gis.towns";
  const WChar* const odd = u"my-gis.\"My o'neil a.b x]y\"";
  const Call is_empty = [](auto* handle, auto* table) {
    int32_t answer = 0;
    return GX_table_is_empty(handle, table, &answer);
  };
  const Call count_rows = [](auto* handle, auto* table) {
    int64_t count = 0;
    return GX_table_estimated_row_count(handle, table, &count);
  };
  const Call find_objects = GX_table_verify_exists_hard_dependency;
  const Call find_views = [](auto* handle, auto* table) {
    int32_t count = 0;
    WChar** views = nullptr;
    return GX_table_get_registered_views_of_table(handle, table, &count, &views);
  };
  const Call try_view = [](auto* handle, auto* view) {
    return GX_query_validate_for_materialized_view(handle, view, u"SELECT 1");
  };
  const Call has_index = [](auto* handle, auto* table) {
    int32_t answer = 0;
    return GX_table_is_fulltext_indexed(handle, table, &answer);
  };
  const Call set_default = [](auto* handle, auto* table) {
    return GX_table_set_column_default_value(handle, table, u"\"n\"\"1\"", u"1");
  };
  const Call add_check = [](auto* handle, auto* table) {
    return GX_table_create_check_constraintW(handle, table, u"is-one", u"n = 1");
  };
  const Call add_key = [](auto* handle, auto* table) {
    const WChar* columns[] = {u"n", u"\"Id\""};
    return GX_table_create_unique_constraintW(handle, table, 2, columns, u"k", u"");
  };
  const Call find_rights = [](auto* handle, auto* table) {
    int32_t count = 0, *masks = nullptr;
    WChar** names = nullptr;
    return GX_table_get_grantee_privilege_listW(handle, table, &count, &masks, &names);
  };
  const Call get_end = [](auto* handle, auto* table) {
    double moment = 0;
    return GX_table_get_expiration(handle, table, &moment);
  };
  enum Before { kNothing, kFacts, kRegistration, kPermissions };
  const struct {
    const Call& call;
    Before before;
    const WChar *dbms, *plain, *odd;
  } cases[] = {
      {is_empty, kNothing, u"Oracle",
       u"SELECT 1 AS x FROM dual WHERE EXISTS (SELECT 'x' FROM gis.towns)",
       u"SELECT 1 AS x FROM dual WHERE EXISTS (SELECT 'x' FROM \"my-gis\".\"My o'neil a.b x]y\")"},
      {is_empty, kNothing, u"SQL Server", u"SELECT TOP 1 1 AS x FROM gis.towns",
       u"SELECT TOP 1 1 AS x FROM [my-gis].[My o'neil a.b x]]y]"},
      {is_empty, kNothing, u"PostgreSQL",
       u"SELECT 1 AS x WHERE EXISTS (SELECT 'x' FROM gis.towns LIMIT 1)",
       u"SELECT 1 AS x WHERE EXISTS (SELECT 'x' FROM \"my-gis\".\"My o'neil a.b x]y\" LIMIT 1)"},
      {is_empty, kNothing, u"BigQuery", u"SELECT COUNT(*) FROM gis.towns",
       u"SELECT COUNT(*) FROM `my-gis`.`My o'neil a.b x]y`"},
      {count_rows, kFacts, u"DB2",
       u"SELECT CARD FROM SYSCAT.TABLES WHERE TABSCHEMA = 'gis' AND TABNAME = 'towns'",
       u"SELECT CARD FROM SYSCAT.TABLES WHERE TABSCHEMA = 'my-gis' AND TABNAME = 'My o''neil a.b "
       u"x]y'"},
      {count_rows, kFacts, u"SQL Server",
       u"SELECT CONVERT(bigint, rows) FROM sysindexes WHERE id = OBJECT_ID('gis.towns') AND indid "
       u"< 2",
       u"SELECT CONVERT(bigint, rows) FROM sysindexes WHERE id = OBJECT_ID('[my-gis].[My o''neil "
       u"a.b x]]y]') AND indid < 2"},
      {count_rows, kFacts, u"PostgreSQL",
       u"SELECT reltuples::BIGINT FROM pg_class WHERE oid = to_regclass('gis.towns')",
       u"SELECT reltuples::BIGINT FROM pg_class WHERE oid = to_regclass('\"my-gis\".\"My o''neil "
       u"a.b x]y\"')"},
      {count_rows, kFacts, u"Redshift",
       u"SELECT reltuples::BIGINT FROM pg_catalog.pg_class AS c JOIN pg_catalog.pg_namespace AS ns "
       u"ON c.relnamespace = ns.oid WHERE ns.nspname = LOWER('gis') AND c.relname = LOWER('towns')",
       u"SELECT reltuples::BIGINT FROM pg_catalog.pg_class AS c JOIN pg_catalog.pg_namespace AS ns "
       u"ON c.relnamespace = ns.oid WHERE ns.nspname = 'my-gis' AND c.relname = 'My o''neil a.b "
       u"x]y'"},
      {find_objects, kNothing, u"SAP HANA",
       u"SELECT TO_INT(COUNT(*)) FROM PUBLIC.OBJECT_DEPENDENCIES WHERE BASE_SCHEMA_NAME = "
       u"UPPER('gis') AND BASE_OBJECT_NAME = UPPER('towns') AND DEPENDENCY_TYPE = 5",
       u"SELECT TO_INT(COUNT(*)) FROM PUBLIC.OBJECT_DEPENDENCIES WHERE BASE_SCHEMA_NAME = 'my-gis' "
       u"AND BASE_OBJECT_NAME = 'My o''neil a.b x]y' AND DEPENDENCY_TYPE = 5"},
      {find_views, kNothing, u"PostgreSQL", u" WHERE t.oid = to_regclass('gis.towns') AND ",
       u" WHERE t.oid = to_regclass('\"my-gis\".\"My o''neil a.b x]y\"') AND "},
      {try_view, kNothing, u"BigQuery", u"CREATE MATERIALIZED VIEW `gis.towns` AS SELECT 1",
       u"CREATE MATERIALIZED VIEW `my-gis`.`My o'neil a.b x]y` AS SELECT 1"},
      {try_view, kNothing, u"Snowflake", u"CREATE MATERIALIZED VIEW gis.towns AS SELECT 1",
       u"CREATE MATERIALIZED VIEW \"my-gis\".\"My o'neil a.b x]y\" AS SELECT 1"},
      {has_index, kFacts, u"PostgreSQL",
       u"select count(*) from pg_indexes where schemaname = 'gis' and tablename = LOWER('towns') "
       u"AND (indexdef like '%USING gin%to_tsvector%' OR indexdef like '%USING gist%to_tsvector%')",
       u"select count(*) from pg_indexes where schemaname = 'my-gis' and tablename = 'My o''neil "
       u"a.b x]y' AND (indexdef like '%USING gin%to_tsvector%' OR indexdef like '%USING "
       u"gist%to_tsvector%')"},
      {set_default, kRegistration, u"Oracle", u"ALTER TABLE gis.towns MODIFY \"n\"\"1\" DEFAULT 1",
       u"ALTER TABLE \"my-gis\".\"My o'neil a.b x]y\" MODIFY \"n\"\"1\" DEFAULT 1"},
      {add_check, kPermissions, u"PostgreSQL",
       u"ALTER TABLE gis.towns ADD CONSTRAINT \"is-one\" CHECK (n = 1)",
       u"ALTER TABLE \"my-gis\".\"My o'neil a.b x]y\" ADD CONSTRAINT \"is-one\" CHECK (n = 1)"},
      {add_key, kPermissions, u"DB2", u"ALTER TABLE gis.towns ADD CONSTRAINT k UNIQUE (n,\"Id\")",
       u"ALTER TABLE \"my-gis\".\"My o'neil a.b x]y\" ADD CONSTRAINT k UNIQUE (n,\"Id\")"},
      {find_rights, kNothing, u"Oracle",
       u"SELECT COUNT (DISTINCT grantee) FROM all_tab_privs atp WHERE  atp.table_schema = "
       u"upper('gis') AND atp.table_name = upper('towns') AND atp.privilege IN ('SELECT', "
       u"'UPDATE', 'INSERT', 'DELETE') ",
       u"SELECT COUNT (DISTINCT grantee) FROM all_tab_privs atp WHERE  atp.table_schema = 'my-gis' "
       u"AND atp.table_name = 'My o''neil a.b x]y' AND atp.privilege IN ('SELECT', 'UPDATE', "
       u"'INSERT', 'DELETE') "},
      {get_end, kNothing, u"BigQuery",
       u"SELECT option_value FROM gis.INFORMATION_SCHEMA.TABLE_OPTIONS WHERE option_name = "
       u"'expiration_timestamp' AND NORMALIZE(table_name,NFKC) = NORMALIZE('towns',NFKC)",
       u"SELECT option_value FROM `my-gis`.INFORMATION_SCHEMA.TABLE_OPTIONS WHERE option_name = "
       u"'expiration_timestamp' AND NORMALIZE(table_name,NFKC) = NORMALIZE('My o\\'neil a.b "
       u"x]y',NFKC)"}};
  for (const auto& c : cases)
    for (const WChar* table : {plain, odd}) {
      constexpr int64_t kLowerCaseAndTextSearch = int64_t{1} << 25 | int64_t{1} << 45;
      const ScriptedPeer::Steps unregistered = steps_of(
          {expects(Command::RegistrationGetByName, table), sends(GXE_TABLE_NOT_REGISTERED)});
      const ScriptedPeer::Steps before[] = {
          {},
          steps_of({expects(Command::GetDbmsInfo),
                    sends(0, int32_t{kPostgresql}, kLowerCaseAndTextSearch)}),
          unregistered,
          steps_of({unregistered, expects(Command::TableGetPermissions, table), sends(0, 1)})};
      EXPECT_THAT(*narrow(first_statement(c.dbms, c.call, table, before[c.before])),
                  testing::HasSubstr(*narrow(table == plain ? c.plain : c.odd)));
    }
}

}  // namespace
}  // namespace kob
