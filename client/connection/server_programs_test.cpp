#include "client/connection/server_programs.h"

#include <gtest/gtest.h>

#include <thread>

#include "tests/support/scripted_connection.h"

namespace kob {
namespace {

TEST(ServerPrograms, LockAConnection) {
  ScriptedConnection c({});
  GX_CONNECTION* handle = c.handle();
  ASSERT_EQ(GX_connection_set_concurrency(handle, GX_TRYLOCK_POLICY), GXE_SUCCESS);
  const auto elsewhere = [&] {
    int32_t status = 0;
    std::thread([&] {
      status = GXS_connection_ok(handle);
      if (!status) GXS_concurrency_unlock(handle);
    }).join();
    return status;
  };
  ASSERT_EQ(GXS_connection_ok(handle), GXE_SUCCESS);
  EXPECT_EQ(elsewhere(), GXE_CONNECTION_BUSY);
  EXPECT_EQ(GXS_concurrency_unlock(handle), GXE_SUCCESS);
  EXPECT_EQ(elsewhere(), GXE_SUCCESS);
  EXPECT_EQ(GXS_connection_ok(nullptr), GXE_BAD_CONNECTION);
}

TEST(ServerPrograms, MakeConnectionsOfTheirOwn) {
  const GX_RELEASE release{11, 2, 1, {}, 109504, 0};
  GX_ERROR error{};
  GX_CONNECTION* handle = nullptr;
  const int32_t before = GXS_connections_num();
  ASSERT_EQ(GXS_ssa_connection_create(&handle, &error, &release, 100), GXE_SUCCESS);
  EXPECT_EQ(GXS_connections_num(), before + 1);
  CHANLSYS* channel = nullptr;
  ASSERT_EQ(GXS_connection_get_chanlsys(handle, &channel), GXE_SUCCESS);
  EXPECT_EQ(channel->release, 109504);
  close_link(channel);  // there is no server
  GX_connection_free(handle);
  EXPECT_EQ(GXS_connections_num(), before);
  EXPECT_EQ(GXS_ssa_connection_create(nullptr, &error, &release, 100), GXE_NULL_POINTER);
  EXPECT_EQ(error.kob_error, GXE_NULL_POINTER);
}

TEST(ServerPrograms, ConvertWhatIsStored) {
  ScriptedConnection c({expects(Command::ConvertBinaryLayer, u"city", u"shape", 2), sends(0),
                        expects(Command::ConvertBinaryTable, u"city", 1),
                        sends(GXE_NOT_IMPLEMENTED)});
  EXPECT_EQ(GXS_convert_binary_layer(c.handle(), u"city", u"shape", 2), GXE_SUCCESS);
  EXPECT_EQ(GXS_convert_binary_table(c.handle(), u"city", 1), GXE_NOT_IMPLEMENTED);
  EXPECT_EQ(GXS_convert_binary_table(c.handle(), u"city", 3), GXE_INVALID_PARAMETER);
}

}  // namespace
}  // namespace kob
