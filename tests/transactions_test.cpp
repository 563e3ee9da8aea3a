// What a transaction leaves behind when it is undone, and when the server commits by itself.
#include <set>
#include <string>

#include "tests/support/store.h"

namespace {

class Transactions : public kob::test::Store {
 protected:
  int32_t number(const std::string& sql) {
    int32_t value = -1;
    EXPECT_EQ(GX_stream_prepare_sql(stream_, sql.c_str()), GXE_SUCCESS) << sql;
    EXPECT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_fetch(stream_), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_get_integer(stream_, 1, &value), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
    return value;
  }
  void insert(int32_t first, int32_t last, bool buffered = false) {
    const char* columns[] = {"n"};
    ASSERT_EQ(GX_stream_insert_table(stream_, "t", 1, columns), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_set_write_mode(stream_, buffered), GXE_SUCCESS);
    for (int32_t n = first; n <= last; ++n) {
      ASSERT_EQ(GX_stream_set_integer(stream_, 1, &n), GXE_SUCCESS);
      ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    }
    ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  }
};

}  // namespace

TEST_F(Transactions, AreCommittedAtAnInterval) {
  ASSERT_EQ(run("CREATE TABLE t (n int32)"), GXE_SUCCESS);
  ASSERT_EQ(GX_connection_set_transaction_autocommit(handle_, 3), GXE_SUCCESS);
  ASSERT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
  insert(1, 10);
  ASSERT_EQ(GX_connection_rollback_transaction(handle_), GXE_SUCCESS);
  EXPECT_EQ(number("SELECT max(n) FROM t"), 9);
  ASSERT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
  insert(11, 17, true);  // a block counts at its end
  insert(18, 19);
  ASSERT_EQ(GX_connection_rollback_transaction(handle_), GXE_SUCCESS);
  EXPECT_EQ(number("SELECT max(n) FROM t"), 17);
  ASSERT_EQ(GX_connection_set_transaction_autocommit(handle_, 0), GXE_SUCCESS);
  ASSERT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
  insert(20, 30);
  ASSERT_EQ(GX_connection_rollback_transaction(handle_), GXE_SUCCESS);
  EXPECT_EQ(number("SELECT max(n) FROM t"), 17);
}

// Also of rows that a stream still holds.
TEST_F(Transactions, UndoOnlyWhatWasWrittenInThem) {
  ASSERT_EQ(run("CREATE TABLE t (n int32 UNIQUE)"), GXE_SUCCESS);
  const char* columns[] = {"n"};
  ASSERT_EQ(GX_stream_insert_table(stream_, "t", 1, columns), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_set_write_mode(stream_, 1), GXE_SUCCESS);
  const auto write = [&](int32_t n) {
    ASSERT_EQ(GX_stream_set_integer(stream_, 1, &n), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  };
  write(1);
  ASSERT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
  write(2);
  ASSERT_EQ(GX_connection_rollback_transaction(handle_), GXE_SUCCESS);
  write(3);
  write(3);
  EXPECT_EQ(GX_connection_start_transaction(handle_), GXE_DBMS_ERROR);
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  EXPECT_EQ(number("SELECT sum(n) FROM t"), 1);
}

TEST_F(Transactions, LeaveTheIdsThatTheyGaveOut) {
  ASSERT_EQ(run("CREATE TABLE t (id INTEGER PRIMARY KEY AUTOINCREMENT, n int32)"), GXE_SUCCESS);
  std::set<int64_t> given;
  for (int i = 0; i < 6; ++i) {
    const bool in_transaction = i % 2 == 0;
    if (in_transaction) ASSERT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
    int64_t first = 0, count = 0;
    ASSERT_EQ(GX_table_get_ids64(handle_, "t", 5, &first, &count), GXE_SUCCESS);
    ASSERT_EQ(count, 5);
    for (int64_t id = first; id < first + count; ++id) EXPECT_TRUE(given.insert(id).second) << id;
    insert(i, i);
    if (in_transaction) ASSERT_EQ(GX_connection_rollback_transaction(handle_), GXE_SUCCESS);
  }
  EXPECT_EQ(number("SELECT count(*) FROM t"), 3);
  int64_t first = 0, count = 0;
  EXPECT_EQ(GX_table_get_ids64(handle_, "t", INT64_MAX, &first, &count), GXE_OVERFLOW_32BIT);
  insert(7, 7);
}
