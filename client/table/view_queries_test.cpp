#include <gtest/gtest.h>

#include "kob.h"
#include "tests/support/scripted_connection.h"
#include "tests/support/scripted_result.h"

namespace kob {
namespace {

TEST(ViewQueries, PutNamesIntoSqlAsTexts) {
  ScriptedConnection connection(
      {expects(Command::CreateStream), sends(7, 1000, 1000, 10, 0),
       expects(Command::PrepareSql, 7,
               u"SELECT TO_INT(COUNT(*)) FROM PUBLIC.OBJECT_DEPENDENCIES WHERE BASE_SCHEMA_NAME = "
               u"'o''x' AND BASE_OBJECT_NAME = UPPER('t') AND DEPENDENCY_TYPE = 5"),
       sends(GXE_DBMS_ERROR), expects(Command::CloseStream, 7, 1), sends(0)},
      {.server = 94000});
  put(connection.state().release.desc, u"SAP HANA");
  connection.state().naming_rules = NamingRules::from(0, u"...");
  connection.state().naming_rules.known = true;
  EXPECT_EQ(GX_table_verify_exists_hard_dependency(connection.handle(), u"o'x.t"), GXE_DBMS_ERROR);
}

// Snowflake makes the view when its statement is prepared.
TEST(ViewQueries, ATrialDropsOnlyWhatItMade) {
  constexpr const WChar *kCreate = u"CREATE MATERIALIZED VIEW v AS SELECT 1",
                        *kDrop = u"DROP MATERIALIZED VIEW v";
  const auto no_columns = by([](CHANLSYS* c) { return CH_write_column_def(c, 0, nullptr); });
  ScriptedConnection connection(
      {makes_stream(), expects(Command::PrepareSql, 7, kCreate), sends(GXE_DBMS_OBJECT_EXISTS),
       expects(Command::GetstreamError, 7), sends(0), expects(Command::CloseStream, 7, 1), sends(0),
       // One that succeeds, and then the view goes.
       expects(Command::PrepareSql, 7, kCreate), sends(0, no_columns),
       expects(Command::CloseStream, 7, 1), sends(0), expects(Command::PrepareSql, 7, kDrop),
       sends(0, no_columns), expects(Command::ExecuteSql, 7), sends(0),
       expects(Command::CloseStream, 7, 1), sends(0)},
      {.server = 94000});
  put(connection.state().release.desc, u"Snowflake");
  connection.state().naming_rules = NamingRules::from(0, u"...");
  connection.state().naming_rules.known = true;
  const auto validate = [&] {
    return GX_query_validate_for_materialized_view(connection.handle(), u"v", u"SELECT 1");
  };
  EXPECT_EQ(validate(), GXE_DBMS_OBJECT_EXISTS);
  EXPECT_EQ(validate(), GXE_SUCCESS);
}

}  // namespace
}  // namespace kob
