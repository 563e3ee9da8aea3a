#include "kob/roles.h"

#include <gmock/gmock.h>

#include "base/system/dbms.h"
#include "client/admin/role_sql.h"
#include "kob/lock.h"
#include "tests/support/scripted_connection.h"
#include "tests/support/scripted_result.h"

namespace kob {
namespace {

using testing::ElementsAre;

std::vector<std::string> bytes(const std::vector<Text>& texts) {
  std::vector<std::string> all;
  for (const Text& text : texts) all.push_back(*narrow(text));
  return all;
}

TEST(Roles, AreGrantedInTheWordsOfTheDbms) {
  const std::vector<TextView> two = {u"anna", u"o'neil"};
  const RoleSql oracle{kOracle}, postgresql{kPostgresql}, old_server{kSqlServer, 11},
      server{kSqlServer, 15};
  EXPECT_THAT(bytes(oracle.grant(u"reader", two, true)),
              ElementsAre("GRANT reader TO anna,\"o'neil\" WITH ADMIN OPTION"));
  EXPECT_THAT(bytes(oracle.revoke(u"reader", two, true, true)),
              ElementsAre("REVOKE reader FROM anna", "REVOKE reader FROM \"o'neil\""));
  EXPECT_THAT(bytes(postgresql.revoke(u"reader", two, true, true)),
              ElementsAre("REVOKE ADMIN OPTION FOR reader FROM anna,\"o'neil\" CASCADE"));
  EXPECT_THAT(bytes(old_server.grant(u"reader", two, false)),
              ElementsAre("EXEC sp_addrolemember @rolename = N'reader', @membername = N'anna'",
                          "EXEC sp_addrolemember @rolename = N'reader', @membername = N'o''neil'"));
  EXPECT_THAT(bytes(server.revoke(u"a]b", {u"anna"}, false, false)),
              ElementsAre("ALTER ROLE [a]]b] DROP MEMBER [anna]"));
}

TEST(Roles, ANameStaysAName) {
  const RoleSql sql{kPostgresql};
  EXPECT_EQ(sql.drop(u"x; DROP TABLE t"), u"DROP ROLE \"x; DROP TABLE t\"");
  EXPECT_EQ(sql.exists(u"x') or ('1"),
            u"select 1 from pg_catalog.pg_roles where rolname = 'x'') or (''1'");
  // A name that CREATE has in quotes keeps the case of its letters.
  EXPECT_EQ(RoleSql{kOracle}.exists(u"first.last"),
            u"select 1 from dba_roles where role = 'first.last'");
  EXPECT_EQ(sql.create(u"r", u"  "), u"CREATE ROLE r");
  EXPECT_EQ(sql.create(u"r", u"NOLOGIN"), u"CREATE ROLE r NOLOGIN");
}

TEST(Roles, AreCheckedFirst) {
  ScriptedConnection connection({});
  put(connection.state().release.desc, u"PostgreSQL");
  GX_CONNECTION* handle = connection.handle();
  const char* nobody[] = {""};
  EXPECT_EQ(GX_connection_drop_role(handle, std::string(129, 'r').c_str()), GXE_BAD_LOGIN_USER);
  EXPECT_EQ(GX_connection_drop_role(handle, "  "), GXE_BAD_LOGIN_USER);
  EXPECT_EQ(GX_connection_drop_role(handle, nullptr), GXE_NULL_POINTER);
  EXPECT_EQ(GX_connection_grant_role(handle, "r", 0, nobody, 0), GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_connection_grant_role(handle, "r", 1, nobody, 0), GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_connection_revoke_role(handle, "r", 1, nullptr, 0, 0), GXE_NULL_POINTER);
  put(connection.state().release.desc, u"SQLite");
  EXPECT_EQ(GX_connection_drop_role(handle, "r"), GXE_NOT_IMPLEMENTED);
}

// Oracle has an error for a grantee who never had the role. The others still lose it.
TEST(Roles, AreRevokedFromAllWhoHaveThem) {
  constexpr int32_t kNotGranted = 1951, kNoSuchRole = 1919;
  for (const int32_t reason : {kNotGranted, kNoSuchRole}) {
    const bool goes_on = reason == kNotGranted;
    ScriptedConnection connection(
        {makes_stream(),
         expects(Command::PrepareSql, kScriptedStream, u"REVOKE reader FROM anna", int16_t{0}),
         sends(GXE_DBMS_ERROR), expects(Command::GetstreamError, kScriptedStream),
         sends(GXE_DBMS_ERROR, reason, u"ORA-0", u""),
         expects(Command::CloseStream, kScriptedStream, 1), sends(0),
         goes_on ? runs(u"REVOKE reader FROM bert") : ScriptedPeer::Steps(),
         goes_on ? expects(Command::CloseStream, kScriptedStream, 1) : ScriptedPeer::Steps(),
         goes_on ? sends(0) : ScriptedPeer::Steps()});
    put(connection.state().release.desc, u"Oracle");
    const char* grantees[] = {"anna", "bert"};
    EXPECT_EQ(GX_connection_revoke_role(connection.handle(), "reader", 2, grantees, 0, 0),
              goes_on ? GXE_SUCCESS : GXE_DBMS_ERROR);
  }
}

TEST(ApplicationLocks, GoToADbmsThatHasThem) {
  ScriptedConnection connection({expects(Command::GetAppLock, 1, 2, -1, u" "), sends(0),
                                 expects(Command::ReleaseAppLock, 2, 1, u"edit"),
                                 sends(GXE_NO_PERMISSION)});
  GX_CONNECTION* handle = connection.handle();
  connection.state().dbms_id = kSqlite;
  EXPECT_EQ(GX_applock_get(handle, 1, 2, -1, nullptr), GXE_SUCCESS);
  connection.state().dbms_id = kPostgresql;
  EXPECT_EQ(GX_applock_get(handle, 1, 2, -2, nullptr), GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_applock_get(handle, 3, 2, 0, nullptr), GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_applock_get(handle, 1, 2, -1, nullptr), GXE_SUCCESS);
  EXPECT_EQ(GX_applock_release(handle, 2, 1, u"edit"), GXE_NO_PERMISSION);
}

}  // namespace
}  // namespace kob
