#include <gtest/gtest.h>

#include "base/system/connect_string.h"
#include "kob/database.h"
#include "tests/support/scripted_connection.h"
#include "tests/support/scripted_result.h"

namespace kob {
namespace {

std::string current_database(const ScriptedConnection& connection) {
  char name[130] = "untouched";
  const int32_t status = GX_connection_get_database(connection.handle(), name);
  return status ? std::to_string(status) : name;
}

// Some servers list their databases, but not which one is in use.
TEST(CurrentDatabase, OfSnowflakeIsAskedForOnce) {
  ScriptedConnection connection(
      {makes_stream(), answers(u"SELECT current_database()", {{Text(u"SALES")}})});
  connection.state().dbms_id = kSnowflake;
  EXPECT_EQ(current_database(connection), "SALES");
  EXPECT_EQ(current_database(connection), "SALES");
}

TEST(CurrentDatabase, OfAnOldSqlServerIsAskedForEachTime) {
  constexpr const WChar* kQuestion = u"SELECT db_name()";
  ScriptedConnection connection(
      {makes_stream(), answers(kQuestion, {{Text(u"one")}}), answers(kQuestion, {{Text(u"two")}})});
  connection.state().dbms_id = kSqlServer;
  connection.state().release.release = 80999;
  EXPECT_EQ(current_database(connection), "one");
  EXPECT_EQ(current_database(connection), "two");
  char name[130];
  EXPECT_EQ(GX_connection_get_admin_database(connection.handle(), name), GXE_SUCCESS);
  EXPECT_STREQ(name, "kob");
}

}  // namespace
}  // namespace kob
