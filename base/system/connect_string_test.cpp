#include "base/system/connect_string.h"

#include <gmock/gmock.h>

#include "base/system/environment.h"

namespace kob {
namespace {

TEST(ConnectString, Forms) {
  const struct {
    const WChar* text;
    int32_t status;
    const char *dbms, *server, *service;
    const WChar* instance;
    uint32_t release;
    std::vector<std::string> settings;
  } cases[] = {
      {u"kob:oracle11g:/:", 0, "oracle11g", "", "", u"/:", 0, {}},
      {u"kob:sqlite", 0, "sqlite", "", "", u"", 0, {}},
      {u"KOB:Oracle:", 0, "oracle", "", "", u"", 0, {}},
      {u"kob:", GXE_INVALID_PARAMETER, "", "", "", u"", 0, {}},
      {u"", GXE_INVALID_PARAMETER, "", "", "", u"", 0, {}},
      {u"sql93:oracle:x", GXE_INVALID_PARAMETER, "", "", "sql93", u":oracle:x", 0, {}},
      {u"kob102:postgresql:host/", 0, "postgresql", "", "", u"host", 102, {}},
      {u"kob:postgresql:/", 0, "postgresql", "", "", u"/", 0, {}},
      {u"kob:sqlite:/data/a$b,c.db;x=1", 0, "sqlite", "", "", u"/data/a$b,c.db;x=1", 0, {}},
      {u"kob:postgresql:h:a$b;PGPASSWORD=c$d",
       0,
       "postgresql",
       "",
       "",
       u"h:a$b",
       0,
       {"PGPASSWORD=c$d"}},
      {u"kob:oracle11g$alpha$beta;x", 0, "oracle11g", "", "", u"$alpha$beta;x", 0, {}},
      {u"kob:oracle11g:host$svc", 0, "", "oracle11g:host", "", u"", 0, {}},
      {u"kob:sqlserver:srv;NLS_LANG=X;a=1;junk",
       0,
       "sqlserver",
       "",
       "",
       u"srv",
       0,
       {"NLS_LANG=X", "a=1", "junk"}},
      {u"kob://host:svc/db;a=1;", 0, "", "host", "svc", u"db", 0, {"a=1", ""}},
      {u"port:6400", 0, "", "", "6400", u"", 0, {}},
      {u"myhost:6400", 0, "", "", "myhost", u":6400", 0, {}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(narrow(c.text).value());
    ConnectString parts;
    EXPECT_EQ(parse_connect_string(c.text, &parts), c.status);
    EXPECT_EQ(parts.dbms, c.dbms);
    EXPECT_EQ(parts.server, c.server);
    EXPECT_EQ(parts.service, c.service);
    EXPECT_EQ(parts.instance, c.instance);
    EXPECT_EQ(parts.release, c.release);
    EXPECT_EQ(parts.settings, c.settings);
    EXPECT_EQ(parts.direct, *c.dbms != '\0');
  }
}

TEST(ConnectString, InstanceHasALimit) {
  ConnectString parts;
  EXPECT_EQ(parse_connect_string(u"kob:oracle:" + Text(509, u'x'), &parts), 0);
  EXPECT_EQ(parse_connect_string(u"kob:oracle:" + Text(510, u'x'), &parts), GXE_INVALID_PATH);
  EXPECT_EQ(parse_connect_string(u"kob:oracle:x" + Text(20, u';'), &parts), 0);
  EXPECT_EQ(parts.settings.size(), 10u);
}

TEST(ConnectString, SettingsReachTheEnvironment) {
  char dbms[100], server[100], service[100], instance[512];
  char** settings = nullptr;
  int32_t count = 0, direct = 0;
  ASSERT_EQ(GXS_parse_url_string("kob:Oracle:é;KOB_TEST_S=1;junk", dbms, server, service, instance,
                                 &count, &settings, &direct, 1),
            0);
  EXPECT_STREQ(dbms, "Oracle");  // as it was written
  EXPECT_STREQ(instance, "é");
  EXPECT_STREQ(GXS_getenv("KOB_TEST_S"), "1");
  ASSERT_EQ(count, 2);
  EXPECT_STREQ(settings[1], "junk");
  for (int i = 0; i < count; ++i) free(settings[i]);
  free(settings);
  environment::unset("KOB_TEST_S");
  // Callers free what is in their variables, whatever the status is.
  for (const std::string& bad : {std::string("kob:\xff"), std::string(1025, 'x')}) {
    settings = reinterpret_cast<char**>(8);
    EXPECT_NE(GXS_parse_url_string(bad.c_str(), dbms, server, service, instance, &count, &settings,
                                   &direct, 1),
              0);
    EXPECT_EQ(settings, nullptr);
    EXPECT_EQ(count, 0);
  }
}

TEST(ConnectString, LibraryOfEachKind) {
  EXPECT_EQ(server_library("/h", "ORACLE11G", false, true), "/h/bin/vansitora.so");
  EXPECT_EQ(server_library("/h/", "sqlite", true, false), "/h/vektasqlite.so");
  char path[100];
  EXPECT_EQ(GXS_make_serverlib_path("/h", "netezza", nullptr, 0, 0, path), GXE_NOT_IMPLEMENTED);
}

TEST(ConnectString, KindFromADescription) {
  const std::pair<const WChar*, Dbms> cases[] = {{u"Microsoft SQL Server", kSqlServer},
                                                 {u"PostgreSQL 15", kPostgresql},
                                                 {u"DB2ZOS 12.1", kDb2Zos},
                                                 {u"SQLite 3", kSqlite},
                                                 {u"Netezza 7", kUnknownDbms},
                                                 {u"", kUnknownDbms}};
  for (const auto& [text, dbms] : cases) EXPECT_EQ(dbms_from_description(text), dbms);
}

TEST(ConnectString, BlanksLeaveTheNamedSettings) {
  const WChar* names[] = {u"user"};
  WChar* result = nullptr;
  const WChar* text = u"kob:x:y;USER= a b ;other=a b;user=c d";
  ASSERT_EQ(GXS_remove_spaces_from_param(text, 1, names, &result), 0);
  EXPECT_EQ(Text(result), u"kob:x:y;USER=ab;other=a b;user=c d");
  free(result);
  ASSERT_EQ(GXS_remove_spaces_from_param(u"none", 1, names, &result), 0);
  EXPECT_EQ(Text(result), u"none");
}

TEST(ConnectString, KeywordsOfSqlServerMove) {
  char* settings[] = {strdup("ENCRYPT=yes"), strdup("USER=u"),
                      strdup("ApplicationIntent=ReadOnly")};
  int32_t count = 3;
  WChar text[100] = u"db";
  GXS_set_connection_properties_from_env(&count, settings, text);
  EXPECT_EQ(Text(text), u"db^ ^ENCRYPT=yes^ ^ApplicationIntent=ReadOnly");
  ASSERT_EQ(count, 1);
  EXPECT_STREQ(settings[0], "USER=u");
  EXPECT_EQ(settings[2], nullptr);
  free(settings[0]);
}

}  // namespace
}  // namespace kob
