// What a client is told when the server's answer is lost on the way, or isn't what PostgreSQL says.
#include <gmock/gmock.h>

#include <atomic>
#include <string>

#include "tests/support/between.h"
#include "tests/support/store.h"

namespace {

using kob::test::Between;
using testing::HasSubstr;

class PostgresqlAnswers : public kob::test::Store {
 protected:
  void SetUp() override {
    Store::SetUp();
    ASSERT_EQ(run("CREATE TABLE t (n integer)"), 0);
  }
  // The folder of the server, and a connection by another one.
  std::string server() const {
    const std::string instance = store_.instance().substr(sizeof "kob:postgresql:" - 1);
    return instance.substr(0, instance.rfind(':'));
  }
  int32_t connect_by(const std::string& folder) {
    error_ = {};
    GX_stream_free(std::exchange(stream_, nullptr));
    GX_connection_free(std::exchange(handle_, nullptr));
    const std::string instance = "kob:postgresql:" + folder + ":" + store_.database();
    const int32_t status = GX_connection_create(nullptr, instance.c_str(), nullptr, nullptr,
                                                nullptr, &error_, &handle_);
    return status ? status : GX_stream_create(handle_, &stream_);
  }
  std::string told() const {
    GX_ERROR_A error{};
    EXPECT_EQ(GX_stream_get_ext_error(stream_, &error), 0);
    return std::string(error.err_msg1) + error.err_msg2;
  }
  void end_sessions() {
    store_.psql(
        "SELECT pg_terminate_backend(pid) FROM pg_stat_activity"
        " WHERE datname = current_database() AND pid <> pg_backend_pid()");
  }
  int32_t write(int32_t from, int32_t to) {
    int32_t status = 0;
    for (int32_t n = from; n <= to && !status; ++n) {
      status = GX_stream_set_integer(stream_, 1, &n);
      if (!status) status = GX_stream_execute(stream_);
    }
    return status ? status : GX_stream_flush_buffered_writes(stream_);
  }

  GX_ERROR_A error_{};
};

// Who sends rows again that are there has them twice.
TEST_F(PostgresqlAnswers, ThatAreLostBehindACommitLeaveItOpen) {
  const kob::test::TempFolder folder;
  std::atomic<const char*> last = nullptr;  // the answer that is lost
  std::atomic<bool> is_ended = false;       // by the server, which says so
  const Between between(server(), folder.path(), [&](std::string& bytes, size_t) {
    if (!last || bytes.find(last) == bytes.npos) return true;
    if (is_ended) end_sessions();
    bytes.clear();
    return is_ended.load();
  });
  enum Way { kBlocks, kCopied, kInTransaction };
  const char* column = "n";
  for (const Way way : {kBlocks, kCopied, kInTransaction})
    for (const int row : {0, 1, 2, 3}) {
      const bool is_committed = row & 1;
      is_ended = row & 2;
      SCOPED_TRACE(std::to_string(way) + (is_committed ? " committed" : "") +
                   (is_ended ? " ended" : ""));
      last = nullptr;
      ASSERT_EQ(connect_by(folder.path()), 0) << error_.err_msg1 << error_.err_msg2;
      if (way == kInTransaction) ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
      ASSERT_EQ(GX_stream_insert_table(stream_, "t", 1, &column), 0);
      ASSERT_EQ(GX_stream_set_bulk_copy_mode(stream_, way == kCopied), 0);
      ASSERT_EQ(GX_stream_set_write_mode(stream_, 1), 0);
      if (way == kInTransaction) {
        ASSERT_EQ(write(1, 20), 0);
        if (is_committed) {
          last = "COMMIT";
          EXPECT_EQ(GX_connection_commit_transaction(handle_), GXE_DBMS_UNREACHABLE);
          EXPECT_EQ(GX_connection_get_ext_error(handle_, &error_), 0);
          EXPECT_THAT(error_.err_msg1, HasSubstr("it is not known whether this was stored"));
        } else {
          last = "INSERT";
        }
        EXPECT_EQ(write(21, 21), GXE_DBMS_UNREACHABLE);
      } else {
        last = is_committed ? "COMMIT" : "COPY 20";
        EXPECT_EQ(write(1, 20), GXE_DBMS_UNREACHABLE);
      }
      EXPECT_EQ(store_.psql("SELECT count(*) FROM t"), is_committed ? "20" : "0");
      if (is_committed)
        EXPECT_THAT(told(), HasSubstr("it is not known whether rows 1 to 20 were stored"));
      else
        EXPECT_THAT(told(), HasSubstr(way == kInTransaction ? "rows 1 to 21 were not stored"
                                                            : "rows 1 to 20 were not stored"));
      if (way == kInTransaction && is_committed)
        EXPECT_THAT(told(), HasSubstr("rows 21 to 21 were not stored"));
      store_.psql("TRUNCATE t");
    }
}

TEST_F(PostgresqlAnswers, ThatAreLostBehindARowLeaveItOpen) {
  const kob::test::TempFolder folder;
  std::atomic<const char*> last = nullptr;
  const Between between(server(), folder.path(), [&](std::string& bytes, size_t) {
    if (!last || bytes.find(last) == bytes.npos) return true;
    end_sessions();
    bytes.clear();
    return true;
  });
  const char* column = "n";
  for (const bool is_read : {false, true}) {
    last = nullptr;
    ASSERT_EQ(connect_by(folder.path()), 0) << error_.err_msg1 << error_.err_msg2;
    if (is_read)
      ASSERT_EQ(GX_stream_prepare_sql(stream_, "SELECT n, 'a row' FROM t"), 0);
    else
      ASSERT_EQ(GX_stream_insert_table(stream_, "t", 1, &column), 0);
    const int32_t n = 1;
    if (!is_read) ASSERT_EQ(GX_stream_set_integer(stream_, 1, &n), 0);
    last = is_read ? "a row" : "INSERT";
    int32_t status = GX_stream_execute(stream_);
    if (is_read && !status) status = GX_stream_fetch(stream_);
    EXPECT_EQ(status, GXE_DBMS_UNREACHABLE);
    EXPECT_EQ(store_.psql("SELECT count(*) FROM t"), "1");
    EXPECT_EQ(told().starts_with("it is not known whether this was stored: "), !is_read) << told();
  }
}

// Rows of a transaction that was committed before are there, whoever finds out about the
// connection.
TEST_F(PostgresqlAnswers, SayNothingAboutRowsOfAnEarlierTransaction) {
  const kob::test::TempFolder folder;
  std::atomic<bool> is_cut = false;
  const Between between(server(), folder.path(), [&](std::string&, size_t) { return !is_cut; });
  ASSERT_EQ(connect_by(folder.path()), 0) << error_.err_msg1 << error_.err_msg2;
  const char* column = "n";
  ASSERT_EQ(GX_stream_insert_table(stream_, "t", 1, &column), 0);
  ASSERT_EQ(GX_stream_set_write_mode(stream_, 1), 0);
  ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
  ASSERT_EQ(write(1, 20), 0);
  ASSERT_EQ(GX_connection_commit_transaction(handle_), 0);
  ASSERT_EQ(write(21, 40), 0);
  is_cut = true;
  EXPECT_EQ(GX_connection_test_server(handle_, 0), GXE_DBMS_UNREACHABLE);
  EXPECT_EQ(write(41, 60), GXE_DBMS_UNREACHABLE);
  EXPECT_THAT(told(), HasSubstr("rows 41 to 60 were not stored"));
}

// Whoever answers in place of the server may say so that there are 32,767 groups of digits.
TEST_F(PostgresqlAnswers, OfWrongLengthsEndTheConnection) {
  const kob::test::TempFolder folder;
  const std::string number("\0\3\0\1\0\0\0\4", 8), longer("\177\377\0\1\0\0\0\4", 8);
  const Between between(server(), folder.path(), [&](std::string& bytes, size_t) {
    if (const size_t at = bytes.find(number); at != bytes.npos)
      bytes.replace(at, number.size(), longer);
    return true;
  });
  for (const int rows : {1, 1000}) {
    ASSERT_EQ(connect_by(folder.path()), 0) << error_.err_msg1 << error_.err_msg2;
    const std::string sql = "SELECT CASE WHEN i < " + std::to_string(rows) +
                            " THEN 1 ELSE 12345.6789 END FROM generate_series(1, " +
                            std::to_string(rows) + ") i";
    ASSERT_EQ(GX_stream_prepare_sql(stream_, sql.c_str()), 0);
    int32_t status = GX_stream_execute(stream_);
    while (!status) status = GX_stream_fetch(stream_);
    EXPECT_EQ(status, GXE_DBMS_UNREACHABLE);
    EXPECT_THAT(told(), HasSubstr("length"));
  }
}

// A statement that was prepared, and cancelled before the server has told its markers and columns.
TEST_F(PostgresqlAnswers, ThatDescribeNothingRefuseAStatement) {
  const kob::test::TempFolder folder;
  const Between between(server(), folder.path(), [&](std::string& bytes, size_t) {
    constexpr char kCancelled[] = "SERROR\0VERROR\0C57014\0Mcanceling statement\0";
    const size_t markers = bytes.find(std::string("t\0\0\0\012\0\1", 7)), end = bytes.rfind('Z');
    if (bytes.find("marked") == bytes.npos || markers == bytes.npos) return true;
    bytes.replace(markers, end - markers,
                  std::string("E\0\0\0", 4) + static_cast<char>(sizeof kCancelled + 4) +
                      std::string(kCancelled, sizeof kCancelled));
    return true;
  });
  ASSERT_EQ(connect_by(folder.path()), 0) << error_.err_msg1 << error_.err_msg2;
  int32_t status = GX_stream_prepare_sql(stream_, "SELECT n AS marked FROM t WHERE n = ?");
  const int32_t n = 1;
  if (!status) status = GX_stream_set_integer(stream_, 1, &n);
  EXPECT_LT(status, 0);
  EXPECT_THAT(told(), HasSubstr("canceling statement"));
}

TEST_F(PostgresqlAnswers, TellLoginsWhatProgramsCanActOn) {
  const std::string role = store_.database() + "_anna";
  store_.psql("CREATE ROLE " + role + " LOGIN PASSWORD 'geheim' IN ROLE with_password");
  GX_CONNECTION* refused = nullptr;
  EXPECT_EQ(GX_connection_create(nullptr, store_.instance().c_str(), nullptr, role.c_str(),
                                 "falsch", &error_, &refused),
            GXE_DBMS_ERROR);
  EXPECT_STREQ(error_.err_msg2, "SQLSTATE=28P01");
  store_.psql("DROP ROLE " + role);

  // A server that starts is none yet.
  const kob::test::TempFolder folder;
  const Between between(server(), folder.path(), [&](std::string& bytes, size_t) {
    constexpr char kStarts[] =
        "SFATAL\0VFATAL\0C57P03\0Mthe database system is starting up\0Fpostmaster.c\0L2357\0"
        "RProcessStartupPacket\0";
    bytes = std::string("E\0\0\0", 4) + static_cast<char>(sizeof kStarts + 4) +
            std::string(kStarts, sizeof kStarts);
    return true;
  });
  EXPECT_EQ(connect_by(folder.path()), GXE_DBMS_UNREACHABLE);
  EXPECT_THAT(std::string(error_.err_msg1) + error_.err_msg2, HasSubstr("starting up"));
}

// Only of a server that doesn't answer clients keep away for some seconds.
TEST_F(PostgresqlAnswers, ThatEndALoginLetTheNextOneIn) {
  const kob::test::TempFolder folder;
  const Between between(server(), folder.path(), [&](std::string& bytes, size_t connection) {
    // Behind the first statement of the first one: "SET".
    const bool ends = connection == 0 && bytes.find(std::string("SET\0", 4)) != bytes.npos;
    if (ends) end_sessions();
    return !ends;
  });
  EXPECT_EQ(connect_by(folder.path()), GXE_DBMS_UNREACHABLE);
  EXPECT_EQ(connect_by(folder.path()), GXE_SUCCESS) << error_.err_msg1;
}

}  // namespace
