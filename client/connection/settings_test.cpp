/*
 * Runs the connection settings and the table name splitter on fixed inputs. A scripted connection
 * lists the commands it expects and the answers it sends, in order, so the tests check the
 * returned status as well as which calls reach the server at all. The splitter needs no
 * connection: it gets naming rules and a name, and its three parts are compared even for names
 * that it refuses.
 */
#include <gtest/gtest.h>

#include "base/system/dbms.h"
#include "client/connection/table_name.h"
#include "kob/connection_settings.h"
#include "tests/support/scripted_connection.h"

namespace kob {
namespace {

TEST(Settings, TellWhichIsolationIsAllowed) {
  // The script has no entry for the two refused settings, level 4 and the call at release 102000,
  // so both must fail before anything is sent.
  ScriptedConnection connection({expects(Command::GetCurrentIsolationLevel), sends(0, 4),
                                 expects(Command::GetCurrentIsolationLevel), sends(0, 5),
                                 expects(Command::IsIsolationAllowed, 4), sends(0, 9),
                                 expects(Command::SetIsolationLevel, 7), sends(0)});
  GX_CONNECTION* handle = connection.handle();
  int32_t option = 0, allowed = 0;
  // An answer of 4 becomes an error for the caller, while the 5 of the next answer is passed on as
  // it is.
  EXPECT_EQ(GX_connection_get_current_isolation_level(handle, &option),
            GXE_DBMS_TYPE_NOT_FETCHABLE);
  EXPECT_EQ(GX_connection_get_current_isolation_level(handle, &option), GXE_SUCCESS);
  EXPECT_EQ(option, 5);
  EXPECT_EQ(GX_connection_is_isolation_allowed(handle, 4, &allowed), GXE_SUCCESS);
  // The server answered 9 and the caller gets 1, so the number is not handed through.
  EXPECT_EQ(allowed, 1);
  EXPECT_EQ(GX_connection_set_isolation_level(handle, 4), GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_connection_set_isolation_level(handle, 7), GXE_SUCCESS);
  connection.state().release.release = 102000;
  EXPECT_EQ(GX_connection_set_isolation_level(handle, 7), GXE_RELEASE_UNSUPPORTED);
}

TEST(Settings, PropertiesAreCheckedBeforeTheyAreSent) {
  const struct {
    int32_t dbms;
    const char *name, *value;
    int32_t status;
  } cases[] = {
      {kOracle, "GX_ALLOW_LOAD_EXTENSION", "TRUE", GXE_DBMS_UNSUPPORTED},
      {kSqlite, "GX_ALLOW_LOAD_EXTENSION", "yes", GXE_INVALID_PARAMETER},
      {kSqlite, "GX_CLIENT_RELEASE", "13.7", GXE_RELEASE_UNSUPPORTED},
      {kSqlite, "GX_COLOUR", "TRUE", GXE_INVALID_CONNECTION_PROPERTY},
      {kSqlite, "gx_unicode_string_type_only", "TRUE", GXE_SUCCESS},
  };
  // One expected command stands against five cases: the first four must be refused locally, and
  // the last has to arrive with its name in upper case.
  ScriptedConnection connection({expects(
      Command::SetConnectionProperty, by([](CHANLSYS* channel) {
        WChar *name = nullptr, *value = nullptr;
        const int32_t status =
            CH_read_dynamic_string(channel, &name) || CH_read_dynamic_string(channel, &value);
        const bool right = view(name) == u"GX_UNICODE_STRING_TYPE_ONLY" && view(value) == u"TRUE";
        std::free(name);
        std::free(value);
        return status || !right;
      }))});
  for (const auto& c : cases) {
    connection.state().dbms_id = c.dbms;
    EXPECT_EQ(GX_connection_set_property(connection.handle(), c.name, c.value), c.status) << c.name;
  }
  EXPECT_TRUE(connection.state().describes_text_as_one_type);
}

TEST(TableNames, AreSplitAsTheDbmsWritesThem) {
  const NamingRules dots{true, 0, u'.', u'.'}, informix{true, 0, u':', u'.'},
      database_only{true, 2, u'.', u' '}, bare{true, 0, u' ', u' '};
  // Each is one unit over its limit: 159 for a table, 128 for an owner.
  const Text long_table(160, u't'), long_owner(129, u'o');
  const struct {
    const NamingRules& rules;
    Text name;
    int32_t status;
    Text database, owner, table;
  } cases[] = {
      {dots, u"db.owner.table", GXE_SUCCESS, u"db", u"owner", u"table"},
      {dots, u"owner.table", GXE_SUCCESS, u"", u"owner", u"table"},
      {dots, u"owner.\"a.b\"", GXE_SUCCESS, u"", u"owner", u"\"a.b\""},
      {dots, u"a.b.c.d", GXE_INVALID_PARAMETER, u"", u"", u""},
      {dots, long_owner + u".t", GXE_QUALIFIED_NAME_TOO_LONG, u"", u"", u""},
      {informix, u"db:owner.table", GXE_SUCCESS, u"db", u"owner", u"table"},
      {database_only, u"db.table", GXE_SUCCESS, u"db", u"", u"table"},
      {database_only, u"a.b.c", GXE_INVALID_PARAMETER, u"", u"", u""},
      {bare, u"a.b", GXE_SUCCESS, u"", u"", u"a.b"},
      {bare, long_table, GXE_QUALIFIED_NAME_TOO_LONG, u"", u"", u""},
  };
  for (const auto& c : cases) {
    TableName parts;
    EXPECT_EQ(split_table_name(c.rules, c.name, &parts), c.status) << *narrow(c.name);
    // A refused name must leave all three parts empty, which the blank columns of those rows
    // check.
    EXPECT_EQ(parts.database, c.database);
    EXPECT_EQ(parts.owner, c.owner);
    EXPECT_EQ(parts.table, c.table);
  }
}

}  // namespace
}  // namespace kob
