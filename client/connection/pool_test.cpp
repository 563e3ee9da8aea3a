#include "client/connection/pool.h"

#include <gtest/gtest.h>

#include "base/system/dbms.h"
#include "tests/support/scripted_connection.h"

namespace kob {
namespace {

class Pooled : public testing::Test {
 protected:
  void SetUp() override { ASSERT_EQ(GX_connpool_enable(300, 2), GXE_SUCCESS); }
  void TearDown() override { GX_connpool_disable(); }

  static ConnectionTexts texts(const Text& user) {
    ConnectionTexts result;
    result.instance = u"kob:postgresql:h";
    result.user = user;
    result.password = u"secret";
    return result;
  }
  static int32_t add(ScriptedConnection& connection, const Text& user) {
    connection.state().dbms_id = kPostgresql;
    auto key = std::make_unique<OpenedWith>();
    key->instance = u"kob:postgresql:h";
    key->user = user;
    key->packed_password = "packed";
    connection.state().opened_with = std::move(key);
    PoolPlace place("postgresql");
    return place.status() ? place.status() : place.fill(texts(user), &connection.state());
  }
  static GX_CONNPOOLINFO info() {
    GX_CONNPOOLINFO info{};
    EXPECT_EQ(GX_connpool_get_info(&info), GXE_SUCCESS);
    return info;
  }
};

TEST_F(Pooled, AHandleGetsItsOwnConnectionBack) {
  const auto script = {expects(Command::ReleaseConnection), sends(0),
                       expects(Command::AcquireConnection), sends(0)};
  ScriptedConnection a(script), b(script);
  ASSERT_EQ(add(a, u"anna"), GXE_SUCCESS);
  ASSERT_EQ(add(b, u"anna"), GXE_SUCCESS);
  EXPECT_EQ(GX_connection_acquire_from_pool(a.handle()), GXE_BAD_CONNECTION);
  const Connection *of_a = &a.state(), *of_b = &b.state();
  ASSERT_EQ(GX_connection_release_to_pool(a.handle()), GXE_SUCCESS);
  ASSERT_EQ(GX_connection_release_to_pool(b.handle()), GXE_SUCCESS);
  EXPECT_EQ(GX_connection_release_to_pool(b.handle()), GXE_BAD_CONNECTION);
  EXPECT_EQ(GX_connection_get_server_time(a.handle()), GXE_BAD_CONNECTION);
  EXPECT_EQ(info().num_idle, 2);
  ASSERT_EQ(GX_connection_acquire_from_pool(a.handle()), GXE_SUCCESS);
  ASSERT_EQ(GX_connection_acquire_from_pool(b.handle()), GXE_SUCCESS);
  EXPECT_EQ(&a.state(), of_a);
  EXPECT_EQ(&b.state(), of_b);
  EXPECT_EQ(info().num_active, 2);
}

TEST_F(Pooled, OnlyTheSameTextsGetAParkedConnection) {
  ScriptedConnection a({expects(Command::ReleaseConnection), sends(0),
                        expects(Command::AcquireConnection), sends(0)});
  ASSERT_EQ(add(a, u"anna"), GXE_SUCCESS);
  ASSERT_EQ(GX_connection_release_to_pool(a.handle()), GXE_SUCCESS);
  EXPECT_EQ(take_pooled(texts(u"bert")), nullptr);
  ConnectionTexts wrong = texts(u"anna");
  wrong.password = u"Secret";
  EXPECT_EQ(take_pooled(wrong), nullptr);
  wrong.password.clear();
  EXPECT_EQ(take_pooled(wrong), nullptr);
  EXPECT_NE(take_pooled(texts(u"anna")), nullptr);
  // That one has ended, and left the pool.
  EXPECT_EQ(info().num_connections, 0);
  EXPECT_EQ(GX_connection_acquire_from_pool(a.handle()), GXE_NO_POOLED_CONNECTION);
}

TEST_F(Pooled, AFullPoolEndsWhatIsIdle) {
  ScriptedConnection a({expects(Command::ReleaseConnection), sends(0)}), b({}), c({}), d({});
  ASSERT_EQ(add(a, u"a"), GXE_SUCCESS);
  ASSERT_EQ(add(b, u"b"), GXE_SUCCESS);
  EXPECT_EQ(add(c, u"c"), GXE_POOL_FULL);
  ASSERT_EQ(GX_connection_release_to_pool(a.handle()), GXE_SUCCESS);
  EXPECT_EQ(add(d, u"d"), GXE_SUCCESS);
  EXPECT_EQ(info().num_removed, 1);
}

// Its server hears nothing, or a transaction would be undone.
TEST_F(Pooled, AConnectionFromBeforeThePoolStaysAsItIs) {
  ScriptedConnection a({});
  ASSERT_EQ(add(a, u"anna"), GXE_SUCCESS);
  ASSERT_EQ(GX_connpool_disable(), GXE_SUCCESS);
  ASSERT_EQ(GX_connpool_enable(300, 2), GXE_SUCCESS);
  EXPECT_EQ(GX_connection_release_to_pool(a.handle()), GXE_BAD_CONNECTION);
}

}  // namespace
}  // namespace kob
