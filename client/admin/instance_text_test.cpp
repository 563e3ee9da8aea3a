/*
 * These tests pin down what the public functions answer for texts that name an instance, for
 * managing instances, and for the choice of SQL Server driver. Several of them start an output
 * with a value that the call must replace, so a function that returns a code without writing is
 * caught. Where a connection is needed, a scripted one stands in for the server.
 */
#include "kob/instance_text.h"

#include <gtest/gtest.h>

#include "client/admin/server_programs.h"
#include "kob/instance_manager.h"
#include "tests/support/scripted_connection.h"

namespace kob {
namespace {

TEST(InstanceText, TellsWhereItLeads) {
  const struct {
    const WChar* text;
    int32_t direct, warehouse, status;
  } cases[] = {{u"kob:SnowFlake:x", 1, 1, 0},
               {u"kob:oracle11g:x", 1, 0, 0},
               {u"port:6400", 0, 0, 0},
               {u"DSID=nobody_has_this", 1, 0, 0}};
  for (const auto& c : cases) {
    // Neither 0 nor 1, so an answer that was not written fails the comparison. The null connection
    // is accepted because the text alone decides.
    int32_t answer = -1;
    EXPECT_EQ(GX_connection_is_direct_connectW(nullptr, c.text, &answer), GXE_SUCCESS);
    EXPECT_EQ(answer, c.direct) << *narrow(c.text);
  }
  int32_t answer = -1;
  for (int i : {0, 1}) {
    EXPECT_EQ(GX_instance_is_CDW(cases[i].text, &answer), GXE_SUCCESS);
    EXPECT_EQ(answer, cases[i].warehouse);
  }
  // An empty text is refused here, yet below the direct-connect question accepts one when a
  // connection comes with it.
  EXPECT_EQ(GX_instance_is_CDW(u"", &answer), GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_connection_is_direct_connectW(nullptr, nullptr, &answer), GXE_NULL_POINTER);
  ScriptedConnection connection({});
  EXPECT_EQ(GX_connection_is_direct_connect(connection.handle(), "", &answer), GXE_SUCCESS);
  EXPECT_EQ(answer, 1);
}

TEST(InstanceText, HasAConfiguration) {
  GX_INSTANCE_CONFIG config;
  ASSERT_EQ(GX_instance_configurationW(u"", u"kob:netezza:x", &config), GXE_SUCCESS);
  EXPECT_EQ(config.dbms_id, -1);
  EXPECT_EQ(config.max_connections, -1);
  EXPECT_EQ(config.max_blob_size, -99);
  EXPECT_EQ(config.max_time_diff, -1);
  EXPECT_EQ(config.max_mem_dissolve, 0);
  EXPECT_NE(config.tmp_path[0], 0);
  GX_INSTANCE_CONFIG_A narrow;
  ASSERT_EQ(GX_instance_configuration("", "kob:sqlite:x", &narrow), GXE_SUCCESS);
  EXPECT_EQ(narrow.dbms_id, 15);
  EXPECT_EQ(GX_instance_configuration("", "port:6400", &narrow), GXE_UNSUPPORTED);
  EXPECT_EQ(GX_instance_configuration(nullptr, "kob:sqlite:x", &narrow), GXE_NULL_POINTER);
}

TEST(InstanceText, AnInstanceIsControlledThroughAConnection) {
  // The script holds a single exchange for two calls: 4 has to be refused before anything is sent,
  // which leaves the exchange for 7.
  ScriptedConnection connection({expects(Command::InstanceControl, 4), sends(0)});
  EXPECT_EQ(GX_connection_instance_control(connection.handle(), 4), GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_connection_instance_control(connection.handle(), 7), GXE_SUCCESS);
}

TEST(InstanceManager, IsNotThere) {
  GX_INSTANCE_LOCK* locks = nullptr;
  // Starts at 5 so that the 0 below shows that the count is reset even when the answer is
  // GXE_UNSUPPORTED.
  int32_t count = 5;
  EXPECT_EQ(GX_instance_get_locks("s", "i", &locks, &count), GXE_UNSUPPORTED);
  EXPECT_EQ(count, 0);
  EXPECT_EQ(GX_instance_get_locks(nullptr, "i", &locks, &count), GXE_NULL_POINTER);
  EXPECT_EQ(GX_instance_get_locks(std::string(1024, 's').c_str(), "i", &locks, &count),
            GXE_INVALID_PARAMETER);
  // The limit lies between these two lines: 255 characters pass the length check and reach
  // GXE_UNSUPPORTED, 256 are refused as a parameter.
  EXPECT_EQ(GX_instance_startW(nullptr, Text(255, u'p').c_str()), GXE_UNSUPPORTED);
  EXPECT_EQ(GX_instance_startW(nullptr, Text(256, u'p').c_str()), GXE_INVALID_PARAMETER);
}

TEST(SqlServer, HasAChoiceOfDrivers) {
  char current[64] = "#";
  // Each call hands back the setting that was in force before it. The "odbc" seen after the third
  // call therefore shows that "other" changed nothing, and the "" after the fourth shows that the
  // empty name cleared the choice. The order of the calls matters.
  EXPECT_EQ(GXS_putenv_sqlserver_driver("odbc", current), 0);
  EXPECT_STREQ(current, "");
  EXPECT_EQ(GXS_putenv_sqlserver_driver("other", current), 0);
  EXPECT_EQ(GXS_putenv_sqlserver_driver("", current), 0);
  EXPECT_STREQ(current, "odbc");
  EXPECT_EQ(GXS_putenv_sqlserver_driver(nullptr, current), 0);
  EXPECT_STREQ(current, "");
  WChar server[64];
  EXPECT_EQ(GXS_datasource_is_sqlazure(u"gis.database.windows.net,1433", server), 1);
  EXPECT_EQ(view(server), u"gis");
  EXPECT_EQ(GXS_datasource_is_sqlazure(u"gis.example.org", nullptr), 0);
}

}  // namespace
}  // namespace kob
