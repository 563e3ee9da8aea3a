/*
 * Checks descriptions of database connections from the outside: properties go in through the
 * public calls, and the texts that would open a connection come out. Most tests run a table of
 * cases, each on new descriptions, so that nothing is left over from the case before. Much of what
 * they pin down is which source wins when the instance string, the connection string, single
 * properties and environment settings tell of the same thing. Others cover limits, comparison, the
 * trace, and memory that is not a description.
 */
#include "client/connection/connection_info.h"

#include <gtest/gtest.h>

#include "base/system/host.h"
#include "kob/trace.h"
#include "tests/support/test_connection_info.h"

namespace kob {
namespace {

using test::ConnectionInfo;

class ConnectionInfoTest : public testing::Test {
  // As a member of the fixture it is built before the body of each test and destroyed after it, so
  // it covers all descriptions that a test makes.
  const test::NoDefaults no_defaults_;
};

// The same property has other limits, or is not taken at all, depending on the type: 129
// characters are too many for a database of SQL Server, while Snowflake takes 511. The error
// differs by property too, so callers can tell a bad user from a bad password. The last case takes
// a number just past the known properties.
TEST_F(ConnectionInfoTest, PropertiesHaveLimitsByType) {
  const struct {
    int32_t type;
    uint32_t property;
    // Number of "x" characters in the value that is set.
    size_t length;
    int32_t status;
  } cases[] = {
      {GX_CONNECTION_INFO_TYPE_IS_ORACLE, GX_CONNECTION_INFO_DATABASE_NAME, 1,
       GXE_DBMS_UNSUPPORTED},
      {GX_CONNECTION_INFO_TYPE_IS_SQLSERVER, GX_CONNECTION_INFO_DATABASE_NAME, 129,
       GXE_INVALID_COLUMN_VALUE},
      {GX_CONNECTION_INFO_TYPE_IS_SQLITE, GX_CONNECTION_INFO_DATABASE_NAME, 300, 0},
      {GX_CONNECTION_INFO_TYPE_IS_SNOWFLAKE, GX_CONNECTION_INFO_DATABASE_NAME, 511, 0},
      {GX_CONNECTION_INFO_TYPE_IS_POSTGRESQL, GX_CONNECTION_INFO_PASSWORD, 256,
       GXE_PASSWORD_TOO_LONG},
      {GX_CONNECTION_INFO_TYPE_IS_SNOWFLAKE, GX_CONNECTION_INFO_PASSWORD, 900, 0},
      {GX_CONNECTION_INFO_TYPE_IS_DB2, GX_CONNECTION_INFO_USER_NAME, 129, GXE_BAD_LOGIN_USER},
      {GX_CONNECTION_INFO_TYPE_IS_DB2, GX_CONNECTION_INFO_CONNECTION_STRING, 1024,
       GXE_INVALID_CONNECTION_PROPERTY},
      {GX_CONNECTION_INFO_TYPE_IS_DB2, GX_CONNECTION_INFO_APP_SERVER_NAME, 1024,
       GXE_INVALID_COLUMN_VALUE},
      {GX_CONNECTION_INFO_TYPE_IS_SQLSERVER, GX_CONNECTION_INFO_ENCRYPT, 65,
       GXE_INVALID_COLUMN_VALUE},
      {GX_CONNECTION_INFO_TYPE_IS_APP_SERVER, GX_CONNECTION_INFO_INSTANCE_NAME, 1024,
       GXE_INVALID_COLUMN_VALUE},
      {GX_CONNECTION_INFO_TYPE_IS_SQLITE, GX_CONNECTION_INFO_NOSERVER + 1, 1,
       GXE_INVALID_PARAMETER},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(testing::Message() << c.type << " " << c.property);
    ConnectionInfo info(c.type);
    const Text value(c.length, u'x');
    EXPECT_EQ(info.set(c.property, value), c.status);
    // Only an accepted value must read back unchanged; for a refused one the status is all that
    // counts.
    if (!c.status) EXPECT_EQ(info.get(c.property), value);
  }
}

// Setting the type that a description already has must keep its properties, and only a change to
// another type empties them.
TEST_F(ConnectionInfoTest, AnotherTypeClearsAll) {
  ConnectionInfo info(GX_CONNECTION_INFO_TYPE_IS_ORACLE);
  EXPECT_EQ(info.set(GX_CONNECTION_INFO_SERVER_NAME, u"host"), 0);
  EXPECT_EQ(info.set(GX_CONNECTION_INFO_PASSWORD, u"geheim"), 0);
  // These numbers are refused as types. The checks further down also show that a refused type has
  // cleared nothing.
  for (const int32_t missing : {7, 16, -1}) {
    EXPECT_EQ(GX_connectioninfo_set_connection_type(info.handle(), missing), GXE_INVALID_PARAMETER);
  }
  GX_connectioninfo_set_connection_type(info.handle(), GX_CONNECTION_INFO_TYPE_IS_ORACLE);
  EXPECT_EQ(info.get(GX_CONNECTION_INFO_SERVER_NAME), u"host");
  EXPECT_EQ(Text(info.strings().password), u"geheim");
  GX_connectioninfo_set_connection_type(info.handle(), GX_CONNECTION_INFO_TYPE_IS_SQLSERVER);
  EXPECT_EQ(info.get(GX_CONNECTION_INFO_SERVER_NAME), u"");
  // The read must give an empty text rather than leave the output buffer as it was.
  EXPECT_EQ(Text(info.strings().password), u"") << "the caller's buffer must not serve as password";
}

// Alias and basic are two ways to name an Oracle server, and the switches pass between them. The
// order of the calls matters, as each check builds on the state that the earlier ones left.
TEST_F(ConnectionInfoTest, SwitchesOfOracle) {
  ConnectionInfo info(GX_CONNECTION_INFO_TYPE_IS_ORACLE);
  EXPECT_EQ(info.get(GX_CONNECTION_INFO_USE_ALIAS), u"T");
  // While the alias is in use there is no port to set. Basic brings the port 1521 and the service
  // with it.
  EXPECT_EQ(info.set(GX_CONNECTION_INFO_DBPORT, u"1"), GXE_DBMS_UNSUPPORTED);
  EXPECT_EQ(info.set(GX_CONNECTION_INFO_USE_BASIC, u"true"), 0);
  EXPECT_EQ(info.get(GX_CONNECTION_INFO_DBPORT), u"1521");
  EXPECT_EQ(info.get(GX_CONNECTION_INFO_USE_SERVICE), u"T");
  // The call succeeds although the value does not count as true; it just turns the switch off.
  // "true" worked above because of its first letter.
  EXPECT_EQ(info.set(GX_CONNECTION_INFO_USE_SID, u"yes"), 0) << "only t and T are true";
  EXPECT_EQ(info.get(GX_CONNECTION_INFO_USE_SID), u"F");
  EXPECT_EQ(info.set(GX_CONNECTION_INFO_DBINSTANCE, u"orcl"), 0);
  // Without a connection string the text is put together by host_and_port: the instance "orcl", a
  // comma and the port.
  EXPECT_EQ(Text(info.strings().instance), u"kob:oracle:orcl,1521");
  EXPECT_EQ(info.set(GX_CONNECTION_INFO_USE_ALIAS, u"T"), 0);
  EXPECT_EQ(info.set(GX_CONNECTION_INFO_USE_BASIC, u"T"), 0);
  EXPECT_EQ(info.get(GX_CONNECTION_INFO_DBINSTANCE), u"") << "an alias needs none";

  // A colon in the server name splits off the schema. A colon with nothing behind it empties the
  // schema that was set before.
  EXPECT_EQ(info.set(GX_CONNECTION_INFO_SERVER_NAME, u"host:GIS"), 0);
  EXPECT_EQ(info.get(GX_CONNECTION_INFO_SERVER_NAME), u"host");
  EXPECT_EQ(info.get(GX_CONNECTION_INFO_SCHEMA_NAME), u"GIS");
  EXPECT_EQ(info.set(GX_CONNECTION_INFO_SERVER_NAME, u"host:"), 0);
  EXPECT_EQ(info.get(GX_CONNECTION_INFO_SCHEMA_NAME), u"");
}

// What the DBMS's own string gives: the server, the instance string, and the string read back.
TEST_F(ConnectionInfoTest, ConnectionStrings) {
  // For "//h.dom/s" the server is found only while the instance string is built, so this also
  // guards the order in get_connection_texts. A path such as "/data/a$b.db" names no host, which
  // gives "local_sqlite", and its "$" is an ordinary character.
  const struct {
    int32_t type;
    // What is read back differs from the value only for SQL Server and SQLite, which get a colon
    // in front.
    const WChar *value, *server, *instance, *read_back;
  } cases[] = {
      {GX_CONNECTION_INFO_TYPE_IS_ORACLE, u"svc", u"svc", u"kob:oracle11g:svc", u"svc"},
      {GX_CONNECTION_INFO_TYPE_IS_ORACLE, u"h:1521/s", u"h", u"kob:oracle$h:1521/s", u"h:1521/s"},
      {GX_CONNECTION_INFO_TYPE_IS_ORACLE, u"//h.dom/s", u"h", u"kob:oracle$//h.dom/s",
       u"//h.dom/s"},
      {GX_CONNECTION_INFO_TYPE_IS_POSTGRESQL, u"h,5432", u"h", u"kob:postgresql:h,5432", u"h,5432"},
      {GX_CONNECTION_INFO_TYPE_IS_POSTGRESQL, u"[::1],5433", u"[::1]", u"kob:postgresql:[::1],5433",
       u"[::1],5433"},
      {GX_CONNECTION_INFO_TYPE_IS_SQLSERVER, u"h\\i$1", u"h", u"kob:sqlserver:h\\i$1", u":h\\i$1"},
      {GX_CONNECTION_INFO_TYPE_IS_SQLITE, u"/data/a$b.db", u"local_sqlite",
       u"kob:sqlite:/data/a$b.db", u":/data/a$b.db"},
      {GX_CONNECTION_INFO_TYPE_IS_DB2, u"HostName=h;Port=50000", u"h",
       u"kob:db2$HostName=h;Port=50000", u"HostName=h;Port=50000"},
      {GX_CONNECTION_INFO_TYPE_IS_REDSHIFT, u"Port=1;server=h", u"local_redshift",
       u"kob:redshift$Port=1;server=h", u"Port=1;server=h"},
      {GX_CONNECTION_INFO_TYPE_IS_TERADATA, u"alias", u"alias", u"kob:teradata$alias", u"alias"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(narrow(c.value).value());
    ConnectionInfo info(c.type);
    ASSERT_EQ(info.set(GX_CONNECTION_INFO_CONNECTION_STRING, c.value), 0);
    const auto strings = info.strings();
    EXPECT_EQ(Text(strings.server), c.server);
    EXPECT_EQ(Text(strings.instance), c.instance);
    // The single property and the call for all texts must agree on the instance.
    EXPECT_EQ(info.get(GX_CONNECTION_INFO_INSTANCE_NAME), c.instance);
    EXPECT_EQ(info.get(GX_CONNECTION_INFO_CONNECTION_STRING), c.read_back);
    // A connection string alone is enough for a description to count as complete.
    EXPECT_TRUE(GXS_connectioninfo_is_complete(info.handle()));
  }
}

// A dialog reads a connection string, shows it, and sets it again.
TEST_F(ConnectionInfoTest, ConnectionStringsThatWereReadLeadToTheSamePlace) {
  // Reading may change the form of a string, but not where it leads: "/a.db" reads as ":/a.db",
  // and set_connection_string takes that colon off before it adds its own.
  const struct {
    int32_t type;
    const WChar *value, *instance;
  } cases[] = {
      {GX_CONNECTION_INFO_TYPE_IS_SQLITE, u"/a.db", u"kob:sqlite:/a.db"},
      {GX_CONNECTION_INFO_TYPE_IS_SQLITE, u":memory:", u"kob:sqlite::memory:"},
      {GX_CONNECTION_INFO_TYPE_IS_SQLSERVER, u"h\\i", u"kob:sqlserver:h\\i"},
      {GX_CONNECTION_INFO_TYPE_IS_POSTGRESQL, u"h,5433", u"kob:postgresql:h,5433"},
      {GX_CONNECTION_INFO_TYPE_IS_ORACLE, u"kob:oracle11g:s:GIS", u"kob:oracle11g:s:GIS"},
      {GX_CONNECTION_INFO_TYPE_IS_DB2, u"HostName=h", u"kob:db2$HostName=h"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(narrow(c.instance).value());
    // The copy never sees the first value, only what was read, so it shows that the text read is
    // enough by itself.
    ConnectionInfo info(c.type), copy(c.type);
    ASSERT_EQ(info.set(GX_CONNECTION_INFO_CONNECTION_STRING, c.value), 0);
    // The second round starts from a string that has been read and set once already. A colon or a
    // "$" added on each pass would show up here.
    for (int i = 0; i < 2; ++i) {
      EXPECT_EQ(Text(info.strings().instance), c.instance);
      const Text read = info.get(GX_CONNECTION_INFO_CONNECTION_STRING);
      ASSERT_EQ(info.set(GX_CONNECTION_INFO_CONNECTION_STRING, read), 0);
      ASSERT_EQ(copy.set(GX_CONNECTION_INFO_CONNECTION_STRING, read), 0);
      EXPECT_TRUE(GX_connectioninfo_compare(info.handle(), copy.handle()));
    }
  }
}

// Here mostly no string is given, so instance_string has to build one from single properties.
// PostgreSQL may go without a host, as in ":,5432", but SQL Server with a port gets the name of
// this machine. The server shown comes from server_name, which for SQL Server falls back to the
// database, here "gis".
TEST_F(ConnectionInfoTest, InstanceFromSingleProperties) {
  const std::u16string here = widen(host::name()).value();
  const struct {
    int32_t type;
    // Set in this order, on a description that has only its type. In the second case the empty
    // port removes the default one, so that only the port within the server name is left.
    std::vector<std::pair<uint32_t, const WChar*>> properties;
    Text server, instance;
  } cases[] = {
      {GX_CONNECTION_INFO_TYPE_IS_POSTGRESQL, {}, u"local_postgresql", u"kob:postgresql:,5432"},
      {GX_CONNECTION_INFO_TYPE_IS_POSTGRESQL,
       {{GX_CONNECTION_INFO_SERVER_NAME, u"h.dom,1"}, {GX_CONNECTION_INFO_DBPORT, u""}},
       u"h.dom",
       u"kob:postgresql:h.dom,1"},
      {GX_CONNECTION_INFO_TYPE_IS_SQLSERVER,
       {{GX_CONNECTION_INFO_DBPORT, u"1433"}, {GX_CONNECTION_INFO_DATABASE_NAME, u"gis"}},
       u"gis",
       u"kob:sqlserver:" + here + u",1433"},
      {GX_CONNECTION_INFO_TYPE_IS_SQLSERVER,
       {{GX_CONNECTION_INFO_APP_SERVER_NAME, u"app"}},
       u"app",
       u"kob:sqlserver:app"},
      {GX_CONNECTION_INFO_TYPE_IS_APP_SERVER,
       {{GX_CONNECTION_INFO_APP_SERVER_NAME, u"app"},
        {GX_CONNECTION_INFO_DBPORT, u"5151"},
        {GX_CONNECTION_INFO_SCHEMA_NAME, u"GIS"}},
       u"app",
       u"port:5151:GIS"},
      {GX_CONNECTION_INFO_TYPE_IS_APP_SERVER,
       {{GX_CONNECTION_INFO_INSTANCE_NAME, u"svc:GIS"}},
       u"",
       u"svc:GIS"},
      // Settings follow the string; those of SQLite would change the path.
      {GX_CONNECTION_INFO_TYPE_IS_DB2,
       {{GX_CONNECTION_INFO_ENVIRONMENT_VARIABLES, u"A=1"}},
       u"local_db2",
       u"kob:db2:;A=1"},
      {GX_CONNECTION_INFO_TYPE_IS_SQLITE,
       {{GX_CONNECTION_INFO_CONNECTION_STRING, u"/a.db"},
        {GX_CONNECTION_INFO_ENVIRONMENT_VARIABLES, u"X=1"}},
       u"local_sqlite",
       u"kob:sqlite:/a.db"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(narrow(c.instance).value());
    ConnectionInfo info(c.type);
    for (const auto& [property, value] : c.properties) ASSERT_EQ(info.set(property, value), 0);
    const auto strings = info.strings();
    EXPECT_EQ(Text(strings.server), c.server);
    EXPECT_EQ(Text(strings.instance), c.instance);
  }
}

// Both forms are covered: a string with host and service takes the schema behind a "$", a plain
// name behind a colon. An empty schema or "KOB", the usual one, leaves no trace in these strings.
TEST_F(ConnectionInfoTest, SchemaOfOracleJoinsTheString) {
  const struct {
    const WChar *string, *schema, *instance;
  } cases[] = {
      {u"h:1521/s", u"GIS", u"kob:oracle$h:1521/s$GIS"},
      {u"h:1521/s", u"", u"kob:oracle$h:1521/s"},
      {u"svc", u"GIS", u"kob:oracle11g:svc:GIS"},
      {u"svc", u"KOB", u"kob:oracle11g:svc"},
  };
  for (const auto& c : cases) {
    ConnectionInfo info(GX_CONNECTION_INFO_TYPE_IS_ORACLE);
    ASSERT_EQ(info.set(GX_CONNECTION_INFO_CONNECTION_STRING, c.string), 0);
    // Another schema goes in first, so that the second call has to replace it. Appending alone
    // would give "$OTHER$GIS".
    ASSERT_EQ(info.set(GX_CONNECTION_INFO_SCHEMA_NAME, u"OTHER"), 0);
    ASSERT_EQ(info.set(GX_CONNECTION_INFO_SCHEMA_NAME, c.schema), 0);
    EXPECT_EQ(Text(info.strings().instance), c.instance);
  }
}

TEST_F(ConnectionInfoTest, SettingsSetProperties) {
  ConnectionInfo oracle(GX_CONNECTION_INFO_TYPE_IS_ORACLE);
  // The unknown name and the empty entry are passed over, and "local" matches LOCAL in spite of
  // its case. The value becomes the connection string, while the list itself reads back as it was
  // given.
  EXPECT_EQ(oracle.set(GX_CONNECTION_INFO_ENVIRONMENT_VARIABLES, u"A=1;;local=p"), 0);
  EXPECT_EQ(oracle.get(GX_CONNECTION_INFO_CONNECTION_STRING), u"p");
  EXPECT_EQ(oracle.get(GX_CONNECTION_INFO_ENVIRONMENT_VARIABLES), u"A=1;;local=p");

  ConnectionInfo postgresql(GX_CONNECTION_INFO_TYPE_IS_POSTGRESQL);
  // One character more than a user may have. The list then stops in the middle: the port before it
  // is set, the host behind it is not.
  const Text long_user(129, u'x');
  EXPECT_EQ(postgresql.set(GX_CONNECTION_INFO_ENVIRONMENT_VARIABLES,
                           u"PGPORT=1;PGUSER=" + long_user + u";PGHOST=h"),
            GXE_BAD_LOGIN_USER);
  EXPECT_EQ(postgresql.get(GX_CONNECTION_INFO_DBPORT), u"1");
  EXPECT_EQ(postgresql.get(GX_CONNECTION_INFO_SERVER_NAME), u"");
}

TEST_F(ConnectionInfoTest, PostgresqlStartsFromTheEnvironment) {
  // The variables have to be in place before the description is made, since it takes its first
  // values from them. The user's name is not ASCII, which checks the conversion to wide text.
  const test::ScopedVariable host("PGHOST", "h"), user("PGUSER", "ü"), password("PGPASSWORD", "pw");
  ConnectionInfo info(GX_CONNECTION_INFO_TYPE_IS_POSTGRESQL);
  const auto strings = info.strings();
  EXPECT_EQ(Text(strings.instance), u"kob:postgresql:h");
  EXPECT_EQ(Text(strings.user), u"ü");
  EXPECT_EQ(Text(strings.password), u"pw");
  // The port has its default although the instance string does not show it. Once a port is set, it
  // appears there.
  EXPECT_EQ(info.get(GX_CONNECTION_INFO_DBPORT), u"5432");
  // Who names another server means that one.
  info.set(GX_CONNECTION_INFO_DBPORT, u"5433");
  EXPECT_EQ(Text(info.strings().instance), u"kob:postgresql:h,5433");
  info.set(GX_CONNECTION_INFO_SERVER_NAME, u"b");
  EXPECT_EQ(Text(info.strings().instance), u"kob:postgresql:b,5433");
  EXPECT_EQ(info.get(GX_CONNECTION_INFO_CONNECTION_STRING), u"");
  // A connection string that was set outright is different: a port that is set after it does not
  // change the instance.
  info.set(GX_CONNECTION_INFO_CONNECTION_STRING, u"c");
  info.set(GX_CONNECTION_INFO_DBPORT, u"1");
  EXPECT_EQ(Text(info.strings().instance), u"kob:postgresql:c");
}

// A password "pw@svc" holds the password and the service. The service goes into an instance that
// names none or has "/" in its place, and a schema behind it stays. An instance with a name of its
// own keeps it, and the password loses its end all the same.
TEST_F(ConnectionInfoTest, PasswordOfOracleMayNameTheService) {
  const std::pair<const WChar*, const WChar*> cases[] = {
      {u"kob:oracle11g", u"kob:oracle11g:svc"},
      {u"kob:oracle11g:/:GIS", u"kob:oracle11g:svc:GIS"},
      {u"kob:oracle10g:/:", u"kob:oracle10g:svc:"},
      {u"kob:oracle11g:fixed", u"kob:oracle11g:fixed"}};
  for (const auto& [before, after] : cases) {
    ConnectionInfo info;
    ASSERT_EQ(GX_connectioninfo_set_connection_stringsW(info.handle(), nullptr, before, nullptr,
                                                        u"u", u"pw@svc"),
              0);
    EXPECT_EQ(Text(info.strings().instance), after);
    EXPECT_EQ(Text(info.strings().password), u"pw");
  }
}

// Follows the rules of set_connection_texts. A password without a user is dropped, but BigQuery
// keeps its key. DB2 takes the database as its server. An empty database leaves "mine" from the
// instance in place, and SQLite goes without user and password and reports no error.
TEST_F(ConnectionInfoTest, FiveStrings) {
  const struct {
    const WChar *instance, *database, *user, *password;
    // What must come out, as opposed to the arguments above. The instance has no field of its own
    // here because it must come out as it went in.
    const WChar *shown_server, *shown_database, *shown_user, *shown_password;
  } cases[] = {
      {u"kob:sqlserver:h", u"gis", u"u", u"p", u"h", u"gis", u"u", u"p"},
      {u"kob:sqlserver:h", u"gis", nullptr, u"p", u"h", u"gis", u"", u""},
      {u"kob:bigquery$DSN=d", nullptr, nullptr, u"key", u"local_bigquery", u"", u"", u"key"},
      {u"kob:db2:", u"gis", u"u", u"p", u"gis", u"", u"u", u"p"},
      {u"kob:postgresql:h:mine", u"", u"u", nullptr, u"h", u"mine", u"u", u""},
      {u"kob:sqlite:/a.db", u"", u"u", u"p", u"local_sqlite", u"", u"", u""},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(narrow(c.instance).value());
    ConnectionInfo info;
    // The empty server is passed over, so the server shown has to come from the other texts.
    ASSERT_EQ(GX_connectioninfo_set_connection_stringsW(info.handle(), u"", c.instance, c.database,
                                                        c.user, c.password),
              0);
    const auto strings = info.strings();
    EXPECT_EQ(Text(strings.server), c.shown_server);
    EXPECT_EQ(Text(strings.instance), c.instance);
    EXPECT_EQ(Text(strings.database), c.shown_database);
    EXPECT_EQ(Text(strings.user), c.shown_user);
    EXPECT_EQ(Text(strings.password), c.shown_password);
  }
}

// The string itself is within its limit, but "kob:postgresql:" in front adds 15 characters, and
// 1038 do not fit a buffer of 1024. The calls must refuse rather than cut the text.
TEST_F(ConnectionInfoTest, TextsThatOutgrowTheBuffersAreRefused) {
  ConnectionInfo info(GX_CONNECTION_INFO_TYPE_IS_POSTGRESQL);
  ASSERT_EQ(info.set(GX_CONNECTION_INFO_CONNECTION_STRING, Text(1023, u'h')), 0);
  EXPECT_EQ(info.strings().status, GXE_INVALID_PARAMETER);
  WChar value[1024];
  EXPECT_EQ(GX_connectioninfo_get_propertyW(info.handle(), GX_CONNECTION_INFO_INSTANCE_NAME, value),
            GXE_INVALID_PARAMETER);
  // Asking for the length still works and gives the full 1038. Null stands for the lengths that
  // are not wanted.
  int32_t length = 0;
  EXPECT_EQ(GX_connectioninfo_get_connection_strings_len(info.handle(), nullptr, &length, nullptr,
                                                         nullptr, nullptr),
            0);
  EXPECT_EQ(length, 1023 + 15);
}

// The mirror moves to the server without its keyword. The other options go behind the instance in
// the order of kOptions, not in the order given, and settings that are no options, here "A=1",
// come last.
TEST_F(ConnectionInfoTest, OptionsTravelBehindTheInstance) {
  ConnectionInfo info(u"kob:sqlserver:h;Encrypt=yes;A=1;MIRROR=m;APPLICATIONINTENT=r");
  ASSERT_EQ(info.set(GX_CONNECTION_INFO_DATABASE_NAME, u"gis"), 0);
  ASSERT_EQ(info.set(GX_CONNECTION_INFO_PASSWORD, u"p"), 0);
  ASSERT_EQ(info.set(GX_CONNECTION_INFO_SECOND_PASSWORD, u"q"), 0);
  ConnectionInfo::Strings s;
  // Starts at 1, so that the 0 checked below must have been written by the call.
  int32_t no_server = 1;
  ASSERT_EQ(GXS_connectioninfo_extract_instance_options(info.handle(), s.server, s.instance,
                                                        s.database, s.user, s.password, &no_server),
            0);
  EXPECT_EQ(Text(s.server), u"h^ ^m");
  EXPECT_EQ(Text(s.instance), u"kob:sqlserver:h^ ^APPLICATIONINTENT=r^ ^Encrypt=yes;A=1");
  EXPECT_EQ(Text(s.password), u"p^ ^q");
  EXPECT_EQ(no_server, 0);
}

// Descriptions are the same when they lead the same user to the same place. The year in "kob93"
// and the case of a host do not count, nor does "@h" behind a user on the host h, though "@g"
// does. A dot stands for this machine. Another file, another schema or another DBMS makes a
// difference.
TEST_F(ConnectionInfoTest, Compare) {
  const Text here = widen(host::name()).value();
  const struct {
    Text a, user_a, b, user_b;
    int32_t same;
  } cases[] = {
      {u"kob:sqlite:/a", u"", u"kob:sqlite:/b", u"", 0},
      {u"kob:sqlite:/a", u"", u"kob93:sqlite:/a", u"", 1},
      {u"kob:postgresql:h", u"u@h", u"kob:postgresql:H", u"U", 1},
      {u"kob:postgresql:h", u"u@h", u"kob:postgresql:h", u"v", 0},
      {u"kob:postgresql:h", u"u@h", u"kob:postgresql:h", u"u@g", 0},
      {u"kob:sqlserver:.\\sqlexpress", u"u", u"kob:sqlserver:" + here + u"\\sqlexpress", u"u", 1},
      {u"kob:oracle$h/s$GIS", u"u", u"kob:oracle$h/s$X", u"u", 0},
      {u"kob:db2:a", u"u", u"kob:db2:a", u"u", 1},
      {u"kob:db2:a", u"u", u"kob:db2zos:a", u"u", 0},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(narrow(c.a + u" " + c.b).value());
    // No type is given; it comes from the instance string. The user is set afterwards.
    ConnectionInfo a(c.a), b(c.b);
    a.set(GX_CONNECTION_INFO_USER_NAME, c.user_a);
    b.set(GX_CONNECTION_INFO_USER_NAME, c.user_b);
    EXPECT_EQ(GX_connectioninfo_compare(a.handle(), b.handle()), c.same);
  }
}

// Without any string the server's name alone has to tell two descriptions apart, again without
// regard to case.
TEST_F(ConnectionInfoTest, CompareSinglePropertiesByWhereTheyLead) {
  for (const auto type :
       {GX_CONNECTION_INFO_TYPE_IS_POSTGRESQL, GX_CONNECTION_INFO_TYPE_IS_SQLSERVER,
        GX_CONNECTION_INFO_TYPE_IS_DB2, GX_CONNECTION_INFO_TYPE_IS_ORACLE}) {
    SCOPED_TRACE(type);
    ConnectionInfo a(type), b(type);
    a.set(GX_CONNECTION_INFO_SERVER_NAME, u"here");
    b.set(GX_CONNECTION_INFO_SERVER_NAME, u"HERE");
    EXPECT_TRUE(GX_connectioninfo_compare(a.handle(), b.handle()));
    b.set(GX_CONNECTION_INFO_SERVER_NAME, u"there");
    EXPECT_FALSE(GX_connectioninfo_compare(a.handle(), b.handle()));
  }
}

// The same word goes in as a setting, as a property, inside an instance string and as an argument,
// and it is read back as well. None of these ways may leave it in the trace.
TEST_F(ConnectionInfoTest, TraceShowsNoSecrets) {
  const test::TempFolder folder;
  // Must succeed, or the search for the secret would prove nothing.
  ASSERT_EQ(GX_trace_on(folder.path().c_str(), nullptr), 0);
  ConnectionInfo info(GX_CONNECTION_INFO_TYPE_IS_POSTGRESQL);
  info.set(GX_CONNECTION_INFO_ENVIRONMENT_VARIABLES, u"PGUSER=u;PGPASSWORD=geheim");
  info.get(GX_CONNECTION_INFO_ENVIRONMENT_VARIABLES);
  info.set(GX_CONNECTION_INFO_PASSWORD, u"geheim");
  info.get(GX_CONNECTION_INFO_PASSWORD);
  EXPECT_EQ(Text(info.strings().password), u"geheim");
  GX_connectioninfo_set_connection_stringsW(info.handle(), nullptr, u"kob:db2$PWD=geheim", nullptr,
                                            u"u", u"geheim");
  // The trace is ended before its file is read.
  GX_trace_off();
  const std::string trace = folder.read("gx_trace.001");
  EXPECT_EQ(trace.find("geheim"), std::string::npos);
  // These lines show that the calls were traced at all, since an empty file would pass the check
  // above. Names and harmless values stay readable, and stars take the place of the password.
  EXPECT_NE(trace.find("STRING connectionType 'GX_CONNECTION_INFO_TYPE_IS_POSTGRESQL'"),
            std::string::npos);
  EXPECT_NE(trace.find("STRING propertyValue 'PGUSER=u;PGPASSWORD=*******'"), std::string::npos);
  EXPECT_NE(trace.find("Output Value:           STRING password '******'"), std::string::npos);
}

TEST_F(ConnectionInfoTest, ForeignMemoryIsNoDescription) {
  // Bytes that were never set up as a description; those behind the three letters are zero. The
  // calls have to notice this before they use any member, as no constructor has run.
  char memory[sizeof(GX_CONNECTION_INFO)] = "rIc";
  auto* info = reinterpret_cast<GX_CONNECTION_INFO*>(memory);
  WChar text[1024];
  EXPECT_EQ(GX_connectioninfo_get_propertyW(info, 0, text), GXE_NOT_INITIALIZED);
  EXPECT_EQ(GX_connectioninfo_get_connection_stringsW(nullptr, text, text, text, text, text),
            GXE_NOT_INITIALIZED);
  // Even compared with itself, such memory counts as different.
  EXPECT_EQ(GX_connectioninfo_compare(info, info), 0);
  EXPECT_FALSE(GXS_connectioninfo_is_complete(info));
  // Must leave the memory alone, for it lies on the stack and was never allocated.
  GX_connectioninfo_free(info);
}

}  // namespace
}  // namespace kob
