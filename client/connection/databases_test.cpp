#include "client/connection/databases.h"

#include <gtest/gtest.h>

#include "base/system/dbms.h"
#include "kob/connection_user.h"
#include "kob/database.h"
#include "tests/support/scripted_connection.h"

namespace kob {
namespace {

TEST(Databases, AreListedWithoutWhatOnlyKeepsAPlace) {
  using List = std::vector<Text>;
  const struct {
    int32_t dbms, release;
    List told, given;
  } cases[] = {
      {kSqlServer, 90001, {u"master", u"sales", u"tmp", u"kob"}, {u"sales", u"kob"}},
      {kSqlServer, 90001, {u"Master", u"kob"}, {u"kob"}},
      {kSqlServer, 90000, {u"master", u"sales", u"master"}, {u"master", u"sales"}},
      {kDb2, 105000, {u"a", u"b", u"a"}, {u"a", u"b"}},
      {kSqlite, 105000, {u"main"}, {u"main"}},
  };
  for (const auto& c : cases) {
    List list = c.told;
    tidy_databases(&list, c.dbms, c.release);
    EXPECT_EQ(list, c.given) << *narrow(c.told[0]);
  }
}

TEST(Databases, NamesAreAskedForOnce) {
  ScriptedConnection connection(
      {expects(Command::DatabaseList), sends(0, 4, u"master", u"sales", u"tmp", u"kob")});
  connection.state().dbms_id = kSqlServer;
  char name[130];
  EXPECT_EQ(GX_connection_get_database(connection.handle(), name), GXE_SUCCESS);
  EXPECT_STREQ(name, "master");
  EXPECT_EQ(GX_connection_get_admin_database(connection.handle(), name), GXE_SUCCESS);
  EXPECT_STREQ(name, "kob");
  EXPECT_EQ(GX_connection_get_default_database(connection.handle(), name), GXE_SUCCESS);
  EXPECT_STREQ(name, "tmp");
}

TEST(Users, AreSwitchedByNameOrByDistinguishedName) {
  ScriptedConnection connection(
      {expects(Command::SwitchToProxySession, 2, u"anna", 1, 1, u"reader", 1), sends(0),
       expects(Command::SwitchToProxySession, 1, 1, 0, 2, 6, u"cn=ann"), sends(GXE_NO_PERMISSION)});
  GX_CONNECTION* handle = connection.handle();
  const char* role = "reader";
  const auto change = GX_connection_switch_to_proxy_session;
  EXPECT_EQ(change(handle, "anna", nullptr, nullptr, 0, "cn=ann"), GXE_INVALID_PROXY_SWITCH);
  EXPECT_EQ(change(handle, "", nullptr, nullptr, 0, nullptr), GXE_INVALID_PROXY_SWITCH);
  // What can't be written is refused, and the connection goes on.
  const WChar half_a_letter[] = {0xd800, 0}, *broken = half_a_letter;
  EXPECT_EQ(GX_connection_switch_to_proxy_sessionW(handle, u"anna", nullptr, &broken, 1, nullptr),
            GXE_CODEPAGE_CONVERSION);
  EXPECT_EQ(change(handle, "anna", nullptr, &role, 1, nullptr), GXE_SUCCESS);
  EXPECT_EQ(change(handle, nullptr, nullptr, nullptr, 0, "cn=ann"), GXE_NO_PERMISSION);
  connection.state().release.release = 94000;
  EXPECT_EQ(change(handle, "anna", nullptr, nullptr, 0, nullptr), GXE_RELEASE_UNSUPPORTED);
}

}  // namespace
}  // namespace kob
