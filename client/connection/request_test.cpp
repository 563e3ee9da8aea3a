#include "client/connection/request.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <thread>
#include <vector>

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
TEST(Request, SendsNothingWhenAnArgumentCannotTravel) {
  ScriptedConnection connection({expects(Command::GetServerTime), sends(77)});
  const auto call = [&](const auto& argument) {
    return request(connection.handle(),
                   [&](Request& r) { return r.call(Command::TableDelete, u"table", 5, argument); });
  };
  const WChar half[] = {u'a', 0xD800, 0};
  EXPECT_EQ(call(half), GXE_CODEPAGE_CONVERSION);
  EXPECT_EQ(call(sent([](CHANLSYS*) { return kNoMemory; })), GXE_OUT_OF_MEMORY);
  EXPECT_THROW(call(sent([](CHANLSYS*) -> int32_t { throw std::bad_alloc(); })), std::bad_alloc);
  EXPECT_FALSE(connection.state().channel_lost);
  EXPECT_EQ(GX_connection_get_server_time(connection.handle()), 77);
}

// The rest of an answer must not be taken for the next one.
TEST(Request, EndsTheChannelWhenAnAnswerIsNotTakenWhole) {
  const auto call = [](ScriptedConnection& connection, const auto& result) {
    return request(connection.handle(),
                   [&](Request& r) { return r.call(Command::GetServerTime, result); });
  };
  const auto answer = {expects(Command::GetServerTime), sends(GXE_SUCCESS, u"longer", 0, 0)};
  WChar room[5];
  {
    ScriptedConnection connection(answer);
    EXPECT_EQ(call(connection, out(room)), GXE_NETWORK_IO);
    EXPECT_EQ(call(connection, out(room)), GXE_NETWORK_IO);
    connection.server.finish();
  }
  {
    ScriptedConnection connection(answer);
    EXPECT_THROW(call(connection, received([](CHANLSYS*) -> int32_t { throw std::bad_alloc(); })),
                 std::bad_alloc);
    EXPECT_EQ(call(connection, out(room)), GXE_NETWORK_IO);
    connection.server.finish();
  }
}

// What a function asks on its way is a request, too.
TEST(Request, KeepsTheReasonOfItsFailureWhileItAsksOn) {
  ScriptedConnection connection(
      {expects(Command::GetServerTime), sends(77), expects(Command::GetServerTime), sends(77)});
  const GX_ERROR& error = connection.state().error;
  const auto fail = [&](int32_t status) {
    return request(connection.handle(), [&](Request& r) {
      put(r.connection().error.err_msg1, u"no such thing");
      r.connection().error.kob_error = GXE_DBMS_ERROR;
      EXPECT_EQ(GX_connection_get_server_time(r.handle()), 77);
      return status;
    });
  };
  EXPECT_EQ(fail(GXE_DBMS_ERROR), GXE_DBMS_ERROR);
  EXPECT_EQ(view(error.err_msg1), u"no such thing");
  EXPECT_EQ(fail(GXE_NO_PERMISSION), GXE_NO_PERMISSION);
  EXPECT_NE(view(error.err_msg1), u"no such thing") << "which explains another failure";
}

// Whoever ends the connection meanwhile would give it to another, who reads the answer, or free it.
TEST(Request, CountsTheQuestionWhatWentWrong) {
  std::atomic<bool> has_asked = false, may_answer = false;
  const auto wait = [](const std::atomic<bool>& flag) {
    while (!flag) std::this_thread::yield();
  };
  ScriptedConnection connection({expects(Command::GetConnectionError, by([&](CHANLSYS*) {
                                           has_asked = true;
                                           wait(may_answer);
                                           return 0;
                                         })),
                                 sends(0)});
  connection.state().error.kob_error = GXE_FAILED;
  std::thread other([&] {
    GX_ERROR error{};
    GX_connection_get_ext_errorW(connection.handle(), &error);
  });
  wait(has_asked);
  EXPECT_EQ(request(connection.handle(), [](Request&) { return 0; }), GXE_CONNECTION_BUSY);
  may_answer = true;
  other.join();
  EXPECT_EQ(request(connection.handle(), [](Request&) { return 0; }), 0);
}

// Under load a thread may stand still between both, while others open connections.
TEST(Handles, AreNotUsedAgainBeforeTheCallThatFreedThemEnds) {
  GX_CONNECTION* const freed = new_handle(nullptr);
  std::thread([&] { ASSERT_TRUE(freed->open_calls.begin()); }).join();
  ASSERT_TRUE(end_handle(freed));
  std::vector<GX_CONNECTION*> others(200);
  for (int round = 0; round < 2; ++round) {  // in the second one it has rested for long
    for (GX_CONNECTION*& handle : others) handle = new_handle(nullptr);
    EXPECT_EQ(std::ranges::count(others, freed), 0);
    for (GX_CONNECTION* const handle : others) end_handle(handle);
  }
  freed->open_calls.end();
}

}  // namespace
}  // namespace kob
