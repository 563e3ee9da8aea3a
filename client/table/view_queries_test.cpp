#include <gtest/gtest.h>

#include "kob.h"
#include "tests/support/scripted_connection.h"

namespace kob {
namespace {

TEST(ViewQueries, PutNamesIntoSqlAsTexts) {
  ScriptedConnection connection(
      {expects(Command::CreateStream), sends(7, 1000, 1000, 10, 0),
       expects(Command::PrepareSql, 7,
               u"SELECT TO_INT(COUNT(*)) FROM PUBLIC.OBJECT_DEPENDENCIES WHERE BASE_SCHEMA_NAME = "
               u"UPPER('o''x') AND BASE_OBJECT_NAME = UPPER('t') AND DEPENDENCY_TYPE = 5"),
       sends(GXE_DBMS_ERROR), expects(Command::CloseStream, 7, 1), sends(0)},
      {.server = 94000});
  put(connection.state().release.desc, u"SAP HANA");
  connection.state().naming_rules = NamingRules::from(0, u"...");
  connection.state().naming_rules.known = true;
  EXPECT_EQ(GX_table_verify_exists_hard_dependency(connection.handle(), u"o'x.t"), GXE_DBMS_ERROR);
}

}  // namespace
}  // namespace kob
