#include <gtest/gtest.h>

#include "base/system/text.h"
#include "tests/support/test_connection_info.h"

namespace kob {
namespace {

TEST(InstanceParser, SetsTypeAndProperties) {
  const test::NoDefaults no_defaults;
  const struct {
    const WChar* instance;
    int32_t type;
    std::vector<std::pair<uint32_t, const WChar*>> properties;
  } cases[] = {
      {u"kob:postgresql:h,5433;PGUSER=u",
       GX_CONNECTION_INFO_TYPE_IS_POSTGRESQL,
       {{GX_CONNECTION_INFO_SERVER_NAME, u"h"},
        {GX_CONNECTION_INFO_DBPORT, u"5433"},
        {GX_CONNECTION_INFO_USER_NAME, u"u"},
        {GX_CONNECTION_INFO_ENVIRONMENT_VARIABLES, u"PGUSER=u"},
        {GX_CONNECTION_INFO_CONNECTION_STRING, u"h,5433;PGUSER=u"}}},
      {u"KOB93:postgresql:h:gis",
       GX_CONNECTION_INFO_TYPE_IS_POSTGRESQL,
       {{GX_CONNECTION_INFO_DATABASE_NAME, u"gis"}, {GX_CONNECTION_INFO_DBPORT, u"5432"}}},
      {u"kob:postgresql:[::1],5433:gis",
       GX_CONNECTION_INFO_TYPE_IS_POSTGRESQL,
       {{GX_CONNECTION_INFO_SERVER_NAME, u"[::1]"},
        {GX_CONNECTION_INFO_DBPORT, u"5433"},
        {GX_CONNECTION_INFO_DATABASE_NAME, u"gis"},
        {GX_CONNECTION_INFO_CONNECTION_STRING, u"[::1],5433"}}},
      {u"kob:sqlserver:h\\i,1433;ENCRYPT=yes;APP=a",
       GX_CONNECTION_INFO_TYPE_IS_SQLSERVER,
       {{GX_CONNECTION_INFO_SERVER_NAME, u"h\\i"},
        {GX_CONNECTION_INFO_DBPORT, u"1433"},
        {GX_CONNECTION_INFO_ENCRYPT, u"ENCRYPT=yes"},
        {GX_CONNECTION_INFO_ENVIRONMENT_VARIABLES, u"APP=a"},
        {GX_CONNECTION_INFO_CONNECTION_STRING, u"h\\i,1433;ENCRYPT=yes"}}},
      // All of it is the path.
      {u"kob:sqlite:/data/x[1],b$c.db;A= 1;",
       GX_CONNECTION_INFO_TYPE_IS_SQLITE,
       {{GX_CONNECTION_INFO_CONNECTION_STRING, u"/data/x[1],b$c.db;A= 1;"}}},
      {u"kob:oracle11g:svc",
       GX_CONNECTION_INFO_TYPE_IS_ORACLE,
       {{GX_CONNECTION_INFO_SERVER_NAME, u"svc"}, {GX_CONNECTION_INFO_USE_ALIAS, u"T"}}},
      {u"kob:oracle:orcl,1521",
       GX_CONNECTION_INFO_TYPE_IS_ORACLE,
       {{GX_CONNECTION_INFO_USE_BASIC, u"T"},
        {GX_CONNECTION_INFO_DBPORT, u"1521"},
        {GX_CONNECTION_INFO_DBINSTANCE, u"orcl"}}},
      {u"kob:oracle:h:1521/s",
       GX_CONNECTION_INFO_TYPE_IS_ORACLE,
       {{GX_CONNECTION_INFO_SERVER_NAME, u"h"},
        {GX_CONNECTION_INFO_SCHEMA_NAME, u"kob"},
        {GX_CONNECTION_INFO_CONNECTION_STRING, u"h:1521/s"}}},
      {u"kob:oracle$//h.dom:1521/s$GIS",
       GX_CONNECTION_INFO_TYPE_IS_ORACLE,
       {{GX_CONNECTION_INFO_SERVER_NAME, u"h"},
        {GX_CONNECTION_INFO_SCHEMA_NAME, u"GIS"},
        {GX_CONNECTION_INFO_CONNECTION_STRING, u"//h.dom:1521/s"}}},
      {u"kob:oracle11g:;LOCAL=p",
       GX_CONNECTION_INFO_TYPE_IS_ORACLE,
       {{GX_CONNECTION_INFO_SERVER_NAME, u"p"}, {GX_CONNECTION_INFO_CONNECTION_STRING, u"p"}}},
      {u"kob:db2:h,50000",
       GX_CONNECTION_INFO_TYPE_IS_DB2,
       {{GX_CONNECTION_INFO_SERVER_NAME, u"h"}, {GX_CONNECTION_INFO_USE_ALIAS, u"F"}}},
      {u"kob:db2:gis",
       GX_CONNECTION_INFO_TYPE_IS_DB2,
       {{GX_CONNECTION_INFO_SERVER_NAME, u""}, {GX_CONNECTION_INFO_USE_ALIAS, u"T"}}},
      {u"kob:hana$HostName=h",
       GX_CONNECTION_INFO_TYPE_IS_HANA,
       {{GX_CONNECTION_INFO_CONNECTION_STRING, u"HostName=h"},
        {GX_CONNECTION_INFO_USE_ALIAS, u"T"}}},
      {u"kob:netezza:h", GX_CONNECTION_INFO_TYPE_IS_APP_SERVER, {}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(narrow(c.instance).value());
    test::ConnectionInfo info;
    ASSERT_EQ(info.set(GX_CONNECTION_INFO_INSTANCE_NAME, c.instance), 0);
    EXPECT_EQ(info.type(), c.type);
    for (const auto& [property, value] : c.properties)
      EXPECT_EQ(info.get(property), value) << property;
    // What is read back leads to the same place.
    if (c.type != GX_CONNECTION_INFO_TYPE_IS_APP_SERVER &&
        Text(c.instance).find(u"LOCAL") == Text::npos) {
      EXPECT_EQ(info.get(GX_CONNECTION_INFO_INSTANCE_NAME), c.instance);
    }
  }
}

// What an instance string names is what will be opened, whatever was said before.
TEST(InstanceParser, ReplacesWhatWasNamedBefore) {
  const test::NoDefaults no_defaults;
  const test::ScopedVariable database("PGDATABASE", "other");
  for (const Text dbms : {u"postgresql", u"sqlserver"}) {
    test::ConnectionInfo info(u"kob:" + dbms + u":h,1:a");
    EXPECT_EQ(info.get(GX_CONNECTION_INFO_DATABASE_NAME), u"a");
    ASSERT_EQ(info.set(GX_CONNECTION_INFO_INSTANCE_NAME, u"kob:" + dbms + u":h:b"), 0);
    EXPECT_EQ(info.get(GX_CONNECTION_INFO_DATABASE_NAME), u"b");
    EXPECT_EQ(info.get(GX_CONNECTION_INFO_CONNECTION_STRING), u"h");
  }
}

TEST(InstanceParser, KeepsWhatItCannotRead) {
  test::ConnectionInfo info(u"kob:sqlite:/a.db");
  EXPECT_EQ(info.set(GX_CONNECTION_INFO_INSTANCE_NAME, u"kob:sqlite:/" + Text(509, u'x')),
            GXE_INVALID_PATH);
  EXPECT_EQ(info.get(GX_CONNECTION_INFO_INSTANCE_NAME), u"kob:sqlite:/a.db");
}

TEST(InstanceParser, LeavesTheEnvironmentAlone) {
  const test::NoDefaults no_defaults;
  const test::ConnectionInfo info(u"kob:postgresql:h;PGUSER=u");
  EXPECT_EQ(getenv("PGUSER"), nullptr);
}

}  // namespace
}  // namespace kob
