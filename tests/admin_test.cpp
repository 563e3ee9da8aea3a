// What administrators ask of a store that has no instance.
#include <gtest/gtest.h>

#include "client/admin/server_programs.h"
#include "tests/support/store.h"

namespace {

using Admin = kob::test::Store;

TEST_F(Admin, ASessionChangesWhatItHas) {
  GX_SERVERINFO info{};
  // The two setters below change this local copy and nothing else. The connection takes the values
  // when GX_serverconfig_alter_session gets the struct, so they are read back through other calls,
  // as an interval of 70 and a pool of 3.
  ASSERT_EQ(GX_serverconfig_get_session_info(handle_, &info), GXE_SUCCESS);
  EXPECT_EQ(info.dbms_id, 15);
  EXPECT_EQ(info.raster_buf_size, 16 << 20);
  ASSERT_EQ(GX_serverinfo_set_autocommit(&info, 70), GXE_SUCCESS);
  ASSERT_EQ(GX_serverinfo_set_streampoolsize(&info, 3), GXE_SUCCESS);
  ASSERT_EQ(GX_serverconfig_alter_session(handle_, &info), GXE_SUCCESS);
  int32_t interval = 0;
  ASSERT_EQ(GX_connection_get_transaction_autocommit(handle_, &interval), GXE_SUCCESS);
  EXPECT_EQ(interval, 70);
  GX_STREAM_SPEC spec{};
  ASSERT_EQ(GX_connection_get_stream_spec(handle_, &spec), GXE_SUCCESS);
  EXPECT_EQ(spec.pool_size, 3);

  // The setter accepts a setting that a session can't change, and it is the alter that refuses it.
  ASSERT_EQ(GX_serverinfo_set_maxdistinct(&info, 9), GXE_SUCCESS);
  EXPECT_EQ(GX_serverconfig_alter_session(handle_, &info), GXE_DBMS_UNSUPPORTED);
  // Wide integers may be confirmed but not switched off, so 1 succeeds and 0 is refused.
  EXPECT_EQ(GXS_set_int64types(handle_, 1), GXE_SUCCESS);
  EXPECT_EQ(GXS_set_int64types(handle_, 0), GXE_DBMS_UNSUPPORTED);
}

TEST_F(Admin, ThereIsNoInstanceToConfigure) {
  GX_SERVERINFO info{};
  GX_SERVERCONFIG_ERROR_A error{};
  ASSERT_EQ(GX_serverconfig_get_info(handle_, &info), GXE_SUCCESS);
  // A struct that comes back as it was read asks for no change and succeeds. One changed value,
  // here 9 connections, makes the same call fail and fill the message.
  EXPECT_EQ(GX_serverconfig_alter(handle_, &info, &error), GXE_SUCCESS);
  ASSERT_EQ(GX_serverinfo_set_maxconnections(&info, 9), GXE_SUCCESS);
  EXPECT_EQ(GX_serverconfig_alter(handle_, &info, &error), GXE_DBMS_UNSUPPORTED);
  EXPECT_STRNE(error.message, "");
  EXPECT_EQ(GX_connection_test_server(handle_, 0), GXE_SUCCESS);
}

TEST(Instance, TellsItsReleaseWithoutAConnection) {
  GX_INSTANCE_STATUS_A status{};
  ASSERT_EQ(GX_instance_status("", "kob:sqlite:/nowhere/city.db", &status), GXE_SUCCESS);
  EXPECT_EQ(status.version.release, 109505);
  EXPECT_EQ(status.system_mode, GX_INSTANCE_ACCEPTING);
  EXPECT_EQ(GX_instance_status("", "kob:informix:x", &status), GXE_DBMS_CLIENT_NOT_LOADED);
  // This struct is left uninitialised, unlike those above, so the call itself has to fill what is
  // read below.
  GX_SERVERINFO info;
  ASSERT_EQ(GX_instance_serverconfig_get_info("", "kob:sqlite:/nowhere/city.db", &info), 0);
  EXPECT_EQ(info.dbms_id, 15);
  EXPECT_NE(info.home_path[0], 0);
}

}  // namespace
