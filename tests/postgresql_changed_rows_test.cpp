// Rows that are changed or deleted in blocks: PostgreSQL gets one statement for many of them, and
// nobody else notices that.
#include <gmock/gmock.h>

#include <string>
#include <utility>
#include <vector>

#include "tests/support/store.h"

namespace {

using testing::HasSubstr;
using Changes = std::vector<std::pair<int32_t, int32_t>>;  // ids, and their new numbers

class PostgresqlChangedRows : public kob::test::Store {
 protected:
  void SetUp() override {
    if (kob::test::TestStore::is_sqlite()) GTEST_SKIP();
    Store::SetUp();
    // `told` has a line for each statement and each row.
    store_.psql(
        "CREATE TABLE t (id integer PRIMARY KEY, n integer UNIQUE CHECK (n <> -13));"
        "INSERT INTO t SELECT i, i FROM generate_series(1, 20) i;"
        "CREATE TABLE told (place serial, what text);"
        "CREATE FUNCTION tell() RETURNS trigger LANGUAGE plpgsql AS $$ BEGIN"
        "  INSERT INTO told (what) VALUES (CASE TG_LEVEL WHEN 'ROW' THEN OLD.id::text ELSE 's' "
        "END);"
        "  RETURN NULL; END $$;"
        "CREATE TRIGGER told_rows AFTER UPDATE OR DELETE ON t FOR EACH ROW EXECUTE FUNCTION tell();"
        "CREATE TRIGGER told_statements AFTER UPDATE OR DELETE ON t EXECUTE FUNCTION tell()");
  }
  void TearDown() override {
    if (!kob::test::TestStore::is_sqlite()) Store::TearDown();
  }
  int32_t change(const Changes& changes) {
    const char* columns[] = {"n"};
    int32_t id = 0;
    EXPECT_EQ(GX_stream_set_state64(stream_, state_, -1, 0), 0);
    EXPECT_EQ(GX_stream_update_row(stream_, "t", &id, 1, columns), 0);
    EXPECT_EQ(GX_stream_set_write_mode(stream_, 1), 0);
    for (const auto& [changed, n] : changes) {
      id = changed;
      EXPECT_EQ(GX_stream_set_integer(stream_, 1, &n), 0);
      EXPECT_EQ(GX_stream_execute(stream_), 0);
    }
    const int32_t status = GX_stream_flush_buffered_writes(stream_);
    GX_ERROR_A error{};
    EXPECT_EQ(GX_stream_get_ext_error(stream_, &error), 0);
    why_ = std::string(error.err_msg1) + error.err_msg2;
    GX_stream_close(stream_, 1);
    return status;
  }
  std::string told(const std::string& where = "true") {
    return store_.psql("SELECT string_agg(what, ' ' ORDER BY place) FROM told WHERE " + where);
  }
  std::string numbers() {
    return store_.psql("SELECT string_agg(n::text, ' ' ORDER BY id) FROM t");
  }

  const std::string before_ = "1 2 3 4 5 6 7 8 9 10 11 12 13 14 15 16 17 18 19 20";
  std::string why_;
  int64_t state_ = 0;
};

TEST_F(PostgresqlChangedRows, HaveOneStatementAndTheirOwnTriggers) {
  ASSERT_EQ(change({{1, 101}, {2, 102}, {3, 103}, {4, 104}, {5, 105}, {6, 106}}), 0);
  EXPECT_EQ(numbers().substr(0, 25), "101 102 103 104 105 106 7");
  EXPECT_EQ(told("what = 's'"), "s");
  EXPECT_EQ(store_.psql("SELECT count(*) FROM told WHERE what <> 's'"), "6");
}

TEST_F(PostgresqlChangedRows, KeepTheirOrder) {
  // The last value of a row counts, and a number is free for the next row when the one before has
  // another.
  ASSERT_EQ(change({{1, 51}, {2, 52}, {3, 53}, {4, 54}, {5, 55}, {1, 61}, {2, 51}, {1, 71}}), 0);
  EXPECT_EQ(numbers().substr(0, 16), "71 51 53 54 55 6");
  ASSERT_EQ(change({{20, 21}, {19, 20}, {18, 19}, {17, 18}, {16, 17}, {15, 16}}), 0);
  EXPECT_EQ(numbers().substr(16), " 7 8 9 10 11 12 13 14 16 17 18 19 20 21");
}

TEST_F(PostgresqlChangedRows, AreNamedWhenTheyAreRefused) {
  const struct {
    const char* what;
    const char* sql;
    Changes changes;
    int32_t status;
    const char *row, *reason;
  } kCases[] = {
      {"a condition",
       "",
       {{1, 31}, {2, 32}, {3, 33}, {4, -13}, {5, 35}, {6, 13}},
       GXE_DBMS_ERROR,
       "row 4",
       "t_n_check"},
      {"a row that isn't there",
       "",
       {{1, 31}, {2, 32}, {3, 33}, {4, 34}, {99, 35}, {6, 36}},
       GXE_ROW_NOT_FOUND,
       "row 5",
       ""},
      {"a trigger that keeps a row away",
       "CREATE FUNCTION keep() RETURNS trigger LANGUAGE plpgsql AS "
       "'BEGIN RETURN CASE WHEN OLD.id <> 3 THEN NEW END; END'; CREATE TRIGGER keep BEFORE UPDATE "
       "ON t FOR EACH ROW EXECUTE FUNCTION keep()",
       {{1, 31}, {2, 32}, {3, 33}, {4, 34}, {5, 35}, {6, 36}},
       GXE_ROW_NOT_FOUND,
       "row 3",
       ""}};
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.what);
    store_.psql(c.sql);
    EXPECT_EQ(change(c.changes), c.status);
    EXPECT_THAT(why_, HasSubstr("rows 1 to 6 were not stored"));
    EXPECT_THAT(why_, HasSubstr(c.row));
    EXPECT_THAT(why_, HasSubstr(c.reason));
    EXPECT_EQ(numbers(), before_);
  }
  // What was done before in the transaction stays.
  ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
  ASSERT_EQ(change({{11, 41}, {12, 42}, {14, 43}, {15, 44}, {16, 45}}), 0);
  EXPECT_EQ(change({{1, 31}, {2, 32}, {3, 33}, {4, 34}, {5, 35}, {6, 36}}), GXE_ROW_NOT_FOUND);
  ASSERT_EQ(GX_connection_commit_transaction(handle_), 0);
  EXPECT_EQ(numbers(), "1 2 3 4 5 6 7 8 9 10 41 42 13 43 44 45 17 18 19 20");
}

TEST_F(PostgresqlChangedRows, AreNamedWhenSomebodyElseHasLockedThem) {
  GX_CONNECTION* other = new_connection();
  ASSERT_EQ(GX_connection_start_transaction(other), 0);
  ASSERT_EQ(run(other, "UPDATE t SET n = 77 WHERE id = 5"), 0);
  ASSERT_EQ(run("SET lock_timeout = 300"), 0);
  EXPECT_EQ(change({{1, 31}, {2, 32}, {3, 33}, {4, 34}, {5, 35}, {6, 36}}), GXE_LOCK_CONFLICT);
  EXPECT_THAT(why_, HasSubstr("row 5"));
  GX_connection_free(other);
  // The rows have waited.
  ASSERT_EQ(GX_stream_close(stream_, 1), 0);
  EXPECT_EQ(numbers().substr(0, 19), "31 32 33 34 35 36 7");
  EXPECT_EQ(first_text("SELECT current_setting('lock_timeout')"), "300ms");
}

TEST_F(PostgresqlChangedRows, AreTheSameAtAState) {
  store_.psql(
      "DROP TABLE t; CREATE TABLE t (id integer PRIMARY KEY, n integer); INSERT INTO t SELECT i, i "
      "FROM generate_series(1, 20) i");
  ASSERT_EQ(register_table(handle_, "t", "id", GX_ROWID_ENGINE, true), 0);
  GX_STATEINFO* made = nullptr;
  ASSERT_EQ(GX_stateinfo_create(&made), 0);
  ASSERT_EQ(GX_state_new_edit64(handle_, made, 0, made), 0);
  ASSERT_EQ(GX_stateinfo_get_id64(made, &state_), 0);
  GX_stateinfo_free(made);
  store_.psql("CREATE TRIGGER told AFTER INSERT ON kob_v1 EXECUTE FUNCTION tell()");
  Changes changes;
  for (int32_t id = 1; id <= 20; ++id) changes.emplace_back(id, 100 + id);
  ASSERT_EQ(change(changes), 0);
  EXPECT_EQ(told(), "s");
  changes.emplace_back(7, 207);
  ASSERT_EQ(change(changes), 0);
  constexpr char kThere[] = "SELECT count(*), sum(n) FROM kob_v1";
  EXPECT_EQ(store_.psql(kThere), "20|2310");
  changes[4].first = 99;
  for (auto& [id, n] : changes) ++n;
  EXPECT_EQ(change(changes), GXE_ROW_NOT_FOUND);
  EXPECT_THAT(why_, HasSubstr("rows 1 to 21 were not stored; row 5"));
  EXPECT_EQ(store_.psql(kThere), "20|2310");
  EXPECT_EQ(numbers(), before_);
}

TEST_F(PostgresqlChangedRows, AreDeletedByOneStatementWhereThatGoes) {
  const std::vector<int32_t> ids = {1, 2, 99, 3, 4, 5, 5, 6};
  const auto remove = [&] {
    return GX_stream_delete_by_id_list(stream_, "t", ids.data(), static_cast<int32_t>(ids.size()));
  };
  ASSERT_EQ(remove(), 0);
  EXPECT_EQ(store_.psql("SELECT min(id) FROM t"), "7");
  EXPECT_EQ(told("what = 's'"), "s");
  // PostgreSQL refuses a statement whose triggers delete rows that are its own to delete.
  store_.psql(
      "INSERT INTO t SELECT i, i FROM generate_series(1, 6) i; CREATE FUNCTION take_next() RETURNS "
      "trigger LANGUAGE plpgsql AS 'BEGIN DELETE FROM t WHERE id = OLD.id + 1 AND id < 7; RETURN "
      "OLD; END'; CREATE TRIGGER take_next BEFORE DELETE ON t FOR EACH ROW EXECUTE FUNCTION "
      "take_next()");
  ASSERT_EQ(remove(), 0);
  EXPECT_EQ(store_.psql("SELECT min(id) FROM t"), "7");
}

}  // namespace
