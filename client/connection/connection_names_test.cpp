#include "kob/connection_names.h"

#include <gtest/gtest.h>

#include "base/system/dbms.h"
#include "tests/support/scripted_connection.h"

namespace kob {
namespace {

template <class Get>
Text name(Get&& get, GX_CONNECTION* handle) {
  WChar text[160] = u"#";
  EXPECT_EQ(get(handle, text), GXE_SUCCESS);
  return text;
}

TEST(ConnectionNames, TheServerTellsTheUserWhereItCan) {
  const struct {
    int32_t dbms, release;
    const WChar *user, *administrator;
  } cases[] = {{kOracle, 80000, u"login", u"KOB"},
               {kPostgresql, 80000, u"login", u"kob"},
               {kSqlite, 80000, u"", u""}};
  for (const auto& c : cases) {
    ScriptedConnection connection({}, {.server = c.release});
    connection.state().dbms_id = c.dbms;
    connection.state().user = u"login";
    EXPECT_EQ(name(GX_connection_get_user_nameW, connection.handle()), c.user);
    EXPECT_EQ(name(GX_connection_get_kobdba_nameW, connection.handle()), c.administrator);
  }
  ScriptedConnection connection({expects(Command::GetDbUserName), sends(u"ANNA"),
                                 expects(Command::GetKobdbaName), sends(u"BOSS")});
  connection.state().dbms_id = kOracle;
  EXPECT_EQ(name(GX_connection_get_user_nameW, connection.handle()), u"ANNA");
  EXPECT_EQ(name(GX_connection_get_kobdba_nameW, connection.handle()), u"BOSS");
  EXPECT_EQ(name(GX_connection_get_kobdba_nameW, connection.handle()), u"BOSS");
}

// These answers have no status with which the server could tell it.
TEST(ConnectionNames, AreNotEmptyBecauseTheDbmsIsGone) {
  const auto is_gone = steps_of({expects(Command::ServerTest), sends(GXE_DBMS_UNREACHABLE)});
  ScriptedConnection connection({expects(Command::GetDbUserName), sends(u""), is_gone,
                                 expects(Command::GetServerTime), sends(0), is_gone});
  connection.state().dbms_id = kPostgresql;
  WChar user[130] = u"";
  EXPECT_EQ(GX_connection_get_user_nameW(connection.handle(), user), GXE_DBMS_UNREACHABLE);
  EXPECT_EQ(GX_connection_get_server_time(connection.handle()), GXE_DBMS_UNREACHABLE);
}

TEST(ConnectionNames, NamesAreStoredInTheCaseOfTheDbms) {
  const struct {
    int32_t dbms;
    int64_t properties;
    int32_t kind;
    const WChar *stored, *name = u"City";
  } cases[] = {{kOracle, 0, 0, u"CITY"},
               {kPostgresql, 1 << 25, 0, u"city"},
               {kPostgresql, 1 << 25, 0, u"gis.\"Big Towns\".id", u"GIS.\"Big Towns\".Id"},
               {kPostgresql, 1 << 25, 0, u"Ämter", u"Ämter"},
               {kOracle, 0, 0, u"\"Big\".TOWNS\"", u"\"Big\".Towns\""},
               {kSqlite, 1 << 4, 0, u"City"},
               {kSqlServer, 0, 1, u"City"},
               {kSqlServer, 0, 2, u"CITY"}};
  for (const auto& c : cases) {
    ScriptedConnection connection({expects(Command::GetDbmsInfo), sends(0, c.dbms, c.properties)});
    WChar stored[160] = u"";
    EXPECT_EQ(GX_connection_make_dbms_caseW(connection.handle(), c.name, stored, c.kind), 0);
    EXPECT_EQ(Text(stored), c.stored);
  }
}

TEST(ConnectionNames, FunctionsGoByNumbers) {
  ScriptedConnection connection(
      {expects(Command::GetDbmsFunction), sends(0, 2, u"UPPER", u"NONE")});
  WChar function[32] = u"";
  EXPECT_EQ(GX_connection_get_sql_infoW(connection.handle(), 0, function), GXE_SUCCESS);
  EXPECT_EQ(Text(function), u"UPPER");
  EXPECT_EQ(GX_connection_get_sql_infoW(connection.handle(), 1, function), GXE_DBMS_UNSUPPORTED);
  EXPECT_EQ(GX_connection_get_sql_infoW(connection.handle(), 2, function),
            GXE_FUNCTION_ID_OUT_OF_RANGE);
}

TEST(ConnectionNames, AreCutBetweenCharacters) {
  ScriptedConnection connection({});
  Connection& state = connection.state();
  state.dbms_id = kPostgresql;
  state.column_names = state.user_names = state.database_names = {63, 63};
  const auto cut = [&](Text name, int32_t type) {
    name.resize(600);  // the caller's room
    EXPECT_EQ(GX_connection_truncate_to_limit(connection.handle(), name.data(), type), 0);
    return Text(name.c_str());
  };
  EXPECT_EQ(cut(u"city", 2), u"city");
  EXPECT_EQ(cut(Text(70, u'x'), 2), Text(63, u'x'));
  EXPECT_EQ(cut(Text(62, u'x') + u"\u00e4", 2), Text(62, u'x'));      // 2 bytes in UTF-8
  EXPECT_EQ(cut(Text(60, u'x') + u"\U0001F3D9", 2), Text(60, u'x'));  // 4 bytes
  EXPECT_EQ(cut(Text(59, u'x') + u"\U0001F3D9", 2).size(), 61u);
  EXPECT_EQ(cut(Text(70, u'x'), 3), Text(31, u'x'));
  EXPECT_EQ(cut(Text(70, u'x'), 9), Text(70, u'x'));
}

}  // namespace
}  // namespace kob
