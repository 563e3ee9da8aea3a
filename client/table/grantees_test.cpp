#include "kob/grantees.h"

#include <gmock/gmock.h>

#include <map>

#include "tests/support/scripted_connection.h"
#include "tests/support/scripted_result.h"

namespace kob {
namespace {

using testing::ElementsAre;
using testing::Pair;

void pretend(ScriptedConnection& connection, const WChar* dbms) {
  put(connection.state().release.desc, dbms);
  connection.state().naming_rules = NamingRules::from(6, u"...");
  connection.state().naming_rules.known = true;
}

std::map<std::string, int32_t> privileges(GX_CONNECTION* handle, const char* table) {
  int32_t count = 0, *masks = nullptr;
  char** names = nullptr;
  EXPECT_EQ(GX_table_get_grantee_privilege_list(handle, table, &count, &masks, &names), 0);
  std::map<std::string, int32_t> all;
  for (int32_t i = 0; i < count; ++i) all[names[i]] = masks[i];
  GX_table_free_grantee_list(count, names);
  GX_table_free_privilege_list(masks);
  return all;
}

// What stands in quotes is compared to the letter, anything else in capitals.
TEST(Grantees, RightsAreReadFromTheCatalogue) {
  const Text begin =
      u"SELECT COUNT (DISTINCT grantee) FROM GRANTED_PRIVILEGES GP WHERE  GP.SCHEMA_NAME = ";
  const Text end = u" AND GP.privilege IN ('SELECT', 'UPDATE', 'INSERT', 'DELETE') ";
  const Text list =
      u"SELECT   grantee, SUM (priv) FROM   (SELECT  DISTINCT GP.grantee, GP.SCHEMA_NAME, SUM(MAP "
      u"(privilege,'SELECT', 2,'UPDATE', 4,'INSERT', 8,'DELETE', 16, NULL)) priv FROM   (SELECT "
      u"DISTINCT grantee,SCHEMA_NAME,OBJECT_NAME,privilege FROM   GRANTED_PRIVILEGES) GP WHERE  "
      u"GP.SCHEMA_NAME = upper('gis') AND GP.OBJECT_NAME = upper('city') AND GP.privilege "
      u"IN('SELECT', 'UPDATE', 'INSERT', 'DELETE') GROUP BY GP.grantee, GP.SCHEMA_NAME) GROUP BY "
      u"grantee, priv";
  ScriptedConnection connection(
      {makes_stream(),
       answers(begin + u"upper('gis') AND GP.OBJECT_NAME = upper('city')" + end, {{2}}),
       answers(list, {{u"anna", 2}, {u"jörg", 30}}),
       answers(begin + u"'o''x' AND GP.OBJECT_NAME = 'My Table'" + end, {{0}}),
       expects(Command::CloseStream, kScriptedStream, 1), sends(0)});
  pretend(connection, u"SAP HANA");
  EXPECT_THAT(privileges(connection.handle(), "gis.city"),
              ElementsAre(Pair("anna", 2), Pair("jörg", 30)));
  EXPECT_TRUE(privileges(connection.handle(), "\"o'x\".\"My Table\"").empty());
}

TEST(Grantees, KindsAreToldInTheOrderOfTheNames) {
  ScriptedConnection connection(
      {makes_stream(),
       answers(u"SELECT RTRIM(AUTHID), AUTHIDTYPE FROM SYSIBMADM.AUTHORIZATIONIDS WHERE AUTHID IN "
               u"( 'staff', 'o''neil', 'nobody')",
               {{u"O'NEIL", u"U"}, {u"STAFF", u"G"}}),
       answers(u"SELECT au.username FROM all_users au WHERE au.username IN ( 'Anna', 'anna') ",
               {{u"Anna"}})});
  const auto kinds = [&](std::vector<const char*> names) {
    int16_t* types = nullptr;
    const auto count = static_cast<int32_t>(names.size());
    EXPECT_EQ(GX_table_get_grantee_types(connection.handle(), count, names.data(), &types), 0);
    const std::vector<int16_t> all(types, types ? types + count : types);
    GX_table_free_grantee_type_list(types);
    return all;
  };
  pretend(connection, u"DB2");
  EXPECT_THAT(kinds({"staff", "o'neil", "nobody"}),
              ElementsAre(GX_GRANTEE_GROUP, GX_GRANTEE_USER, 0));
  pretend(connection, u"Oracle");
  EXPECT_THAT(kinds({"\"Anna\"", "anna"}), ElementsAre(GX_GRANTEE_USER, GX_GRANTEE_ROLE));
  pretend(connection, u"PostgreSQL");
  EXPECT_THAT(kinds({"public"}), ElementsAre(GX_GRANTEE_ROLE));  // nobody is asked
  pretend(connection, u"SQLite");
  EXPECT_TRUE(kinds({"anna"}).empty());
}

TEST(Grantees, TargetsLeaveOutTheDbmsItself) {
  ScriptedConnection connection(
      {makes_stream(),
       answers(u"SELECT USERNAME FROM ALL_USERS", {{u"ANNA"}, {u"SYS"}, {u"sysman"}}),
       answers(u"SELECT ROLE FROM DBA_ROLES", {{u"READER"}, {u"DBA"}}),
       answers(u"SELECT name, subtype$  FROM sysobjects WHERE type$ = 'UR'",
               {{u"ANNA", u"USER"}, {u"PUBLIC", u"ROLE"}, {u"SYSSSO", u"USER"}, {u"X", u"?"}})});
  const auto targets = [&] {
    char** names = nullptr;
    int32_t *types = nullptr, count = 0;
    EXPECT_EQ(GX_connection_get_grantee_targets(connection.handle(), &names, &types, &count), 0);
    std::map<std::string, int32_t> all;
    for (int32_t i = 0; i < count; ++i) all[names[i]] = types[i];
    GX_connection_free_grantee_targets(count, names, types);
    return all;
  };
  pretend(connection, u"Oracle");
  EXPECT_THAT(targets(), ElementsAre(Pair("ANNA", 1), Pair("PUBLIC", 6), Pair("READER", 2)));
  pretend(connection, u"Dameng");
  EXPECT_THAT(targets(), ElementsAre(Pair("ANNA", 1), Pair("PUBLIC", 6), Pair("X", 7)));
  pretend(connection, u"SQLite");
  WChar** names = nullptr;
  int32_t *types = nullptr, count = 3;
  EXPECT_EQ(GX_connection_get_grantee_targetsW(connection.handle(), &names, &types, &count),
            GXE_DBMS_UNSUPPORTED);
  EXPECT_EQ(count, 0);
}

}  // namespace
}  // namespace kob
