// Connections without a server thread, from an application to a driver library.
#include <gtest/gtest.h>

#include "kob.h"
#include "tests/support/temp_folder.h"
#include "tests/support/test_connection_info.h"

namespace {

using kob::test::ScopedVariable;

class NoServer : public testing::Test {
 protected:
  ~NoServer() override { GX_connection_free(handle_); }
  int32_t open(const char16_t* instance) {
    return GX_connection_create_noserver(nullptr, instance, nullptr, u"anna", u"secret", &error_,
                                         &handle_);
  }

  const ScopedVariable home_{"DUZEDAR", KOB_TEST_HOME};
  GX_CONNECTION* handle_ = nullptr;
  GX_ERROR error_{};
};

TEST_F(NoServer, TheDriverServesWhatItCan) {
  ASSERT_EQ(open(u"kob:sqlite:/city"), GXE_SUCCESS);
  GX_RELEASE release;
  ASSERT_EQ(GX_connection_get_releaseW(handle_, &release), GXE_SUCCESS);
  EXPECT_EQ(release.release, 109504);
  int32_t interval = 0;
  EXPECT_EQ(GX_connection_set_transaction_autocommit(handle_, 5), GXE_SUCCESS);
  EXPECT_EQ(GX_connection_get_transaction_autocommit(handle_, &interval), GXE_SUCCESS);
  EXPECT_EQ(interval, 5);
  // It has no entry for this one, and goes on.
  EXPECT_EQ(GX_connection_rollback_transaction(handle_), GXE_FAILED);
  EXPECT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
  EXPECT_EQ(GX_table_deleteW(handle_, u"city"), GXE_NOT_WITHOUT_SERVER);
  EXPECT_EQ(GX_connection_set_concurrency(handle_, 0), GXE_NOT_WITHOUT_SERVER);
}

TEST_F(NoServer, ErrorsAreTheDrivers) {
  EXPECT_EQ(open(u"kob:sqlite:/refused"), GXE_DBMS_ERROR);
  EXPECT_EQ(handle_, nullptr);
  EXPECT_EQ(error_.ext_error, 14);
  EXPECT_EQ(std::u16string(error_.err_msg1), u"no such database");
  ASSERT_EQ(open(u"kob:sqlite:/city"), GXE_SUCCESS);
  EXPECT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
  EXPECT_EQ(GX_connection_start_transaction(handle_), GXE_DBMS_ERROR);
  ASSERT_EQ(GX_connection_get_ext_errorW(handle_, &error_), GXE_SUCCESS);
  EXPECT_EQ(std::u16string(error_.err_msg1), u"a transaction has begun");
}

TEST_F(NoServer, APasswordThatEndsSoonIsTold) {
  EXPECT_EQ(open(u"kob:sqlite:/expires"), GXE_PASSWORD_EXPIRES_SOON);
  EXPECT_EQ(error_.kob_error, GXE_PASSWORD_EXPIRES_SOON);
  EXPECT_EQ(error_.ext_error, 3);
  EXPECT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
}

TEST_F(NoServer, AReconnectFindsTheDriverAgain) {
  ASSERT_EQ(open(u"kob:sqlite:/city"), GXE_SUCCESS);
  ASSERT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
  ASSERT_EQ(GX_connection_reconnectW(handle_, &error_), GXE_SUCCESS);
  EXPECT_EQ(GX_table_deleteW(handle_, u"city"), GXE_NOT_WITHOUT_SERVER);
  EXPECT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
}

TEST_F(NoServer, ADescriptionCanAskForIt) {
  kob::test::ConnectionInfo info(GX_CONNECTION_INFO_TYPE_IS_SQLITE);
  ASSERT_EQ(info.set(GX_CONNECTION_INFO_CONNECTION_STRING, u"/city"), GXE_SUCCESS);
  ASSERT_EQ(info.set(GX_CONNECTION_INFO_NOSERVER, u"T"), GXE_SUCCESS);
  ASSERT_EQ(GX_connection_create_extendedW(info.handle(), &error_, &handle_), GXE_SUCCESS);
  EXPECT_EQ(GX_table_deleteW(handle_, u"city"), GXE_NOT_WITHOUT_SERVER);
}

TEST_F(NoServer, WithoutADriverThereIsNoConnection) {
  EXPECT_EQ(open(u"kob:oracle:orcl"), GXE_DBMS_CLIENT_NOT_LOADED);
  EXPECT_EQ(open(u"kob:netezza:x"), GXE_NOT_IMPLEMENTED);
  EXPECT_EQ(handle_, nullptr);
}

}  // namespace
