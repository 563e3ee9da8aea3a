#include "client/connection/request.h"

#include <gtest/gtest.h>

#include "tests/support/scripted_connection.h"

namespace kob {
namespace {

TEST(Request, GivesTheServersStatusAndResults) {
  ScriptedConnection connection({
      expects(Command::GetDbmsInfo),
      sends(GXE_SUCCESS, 15, int64_t{6}),
      expects(Command::SetAutoCommit, 5),
      sends(GXE_NO_PERMISSION),
  });
  int32_t id = 0;
  int64_t properties = 0;
  EXPECT_EQ(GX_connection_get_dbms_info(connection.handle(), &id, &properties), GXE_SUCCESS);
  EXPECT_EQ(id, 15);
  EXPECT_EQ(properties, 6);
  // No result follows a status that is not 0.
  EXPECT_EQ(GX_connection_set_transaction_autocommit(connection.handle(), 5), GXE_NO_PERMISSION);
  EXPECT_EQ(connection.state().error.kob_error, GXE_NO_PERMISSION);
}

TEST(Request, FailsWhenTheServerEndsInTheMiddleOfItsAnswer) {
  ScriptedConnection connection({expects(Command::GetDbmsInfo), sends(GXE_SUCCESS, 15)});
  int32_t id = 0;
  int64_t properties = 0;
  EXPECT_EQ(GX_connection_get_dbms_info(connection.handle(), &id, &properties), GXE_NETWORK_IO);
  EXPECT_TRUE(connection.state().channel_lost);
}

// Half a request would leave the server waiting for the rest.
TEST(Request, SendsNothingWhenATextCannotTravel) {
  ScriptedConnection connection({expects(Command::GetServerTime), sends(77)});
  const WChar half[] = {0xD800, 0};
  EXPECT_EQ(
      request(connection.handle(), [&](Request& r) { return r.call(Command::TableDelete, half); }),
      GXE_CODEPAGE_CONVERSION);
  EXPECT_EQ(GX_connection_get_server_time(connection.handle()), 77);
}

}  // namespace
}  // namespace kob
