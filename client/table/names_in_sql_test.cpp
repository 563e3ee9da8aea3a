// Names that would be more than names, in the SQL that the client writes for other databases.
#include <gtest/gtest.h>

#include <functional>

#include "client/base/system/dbms.h"
#include "kob.h"
#include "kob/grantees.h"
#include "kob/table_constraint.h"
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

// The first statement that the call sends.
Text first_statement(const WChar* dbms, const Call& call, const Text& table) {
  Text sql;
  ScriptedConnection connection({makes_stream(), expects(Command::PrepareSql, 7, by([&](auto* c) {
                                                           WChar* text = nullptr;
                                                           const int32_t status =
                                                               CH_read_dynamic_string(c, &text);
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

}  // namespace
}  // namespace kob
