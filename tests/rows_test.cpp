// Rows that are written and deleted many at a time, and the less common forms of values.
#include <gtest/gtest.h>
#include <sqlite3.h>

#include <chrono>
#include <cmath>
#include <cstring>
#include <functional>
#include <future>
#include <thread>
#include <vector>

#include "tests/support/store.h"

namespace {

// Exercises writing, deleting and reading of rows through the one stream of the fixture, against
// SQLite or PostgreSQL. Before each test the fixture makes a table `t` of ten known rows; the
// tests then define a statement on `stream_`, set or bind values, execute it, close it, and look
// at what the table holds through `ask` or `ids`. A stream serves one statement at a time, so a
// close has to come before the next definition, also after a refusal. Tests about locks, renames
// and visibility open a second connection, and some let an execution wait in a thread of its own.
class Rows : public kob::test::Store {
 protected:
  void SetUp() override {
    // An ASSERT in the base only leaves the base's own function. Without this check the set-up
    // would go on with a connection that was never made.
    ASSERT_NO_FATAL_FAILURE(Store::SetUp());
    ASSERT_EQ(run("CREATE TABLE t (id INTEGER PRIMARY KEY, n integer NOT NULL, s varchar(20))"), 0);
    fill(10);
  }
  // Adds ids 1 to `count` with `n` as the remainder by 3 and `s` as 'r' and the id: row 7 is (7,
  // 1, 'r7'). With 10 the rows with n = 0 are 3, 6 and 9, on which expectations below rest. The
  // recursion starts with 1 before it compares, so at least one row is written, and ids that are
  // already there break the primary key.
  void fill(int32_t count) {
    ASSERT_EQ(run(("WITH RECURSIVE i(x) AS (SELECT 1 UNION ALL SELECT x + 1 FROM i WHERE x < " +
                   std::to_string(count) + ") INSERT INTO t SELECT x, x % 3, 'r' || x FROM i")
                      .c_str()),
              GXE_SUCCESS);
  }
  // Numbers that a statement finds.
  std::vector<int64_t> ask(const char* sql) {
    // The checks are EXPECT since an ASSERT can't stand in a function that returns a value. After
    // a failure the function goes on and returns what it has, mostly an empty list, which then
    // fails the caller's comparison as well.
    std::vector<int64_t> values;
    EXPECT_EQ(GX_stream_prepare_sql(stream_, sql), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    int64_t value = 0;
    // Any status other than success ends the loop, the regular end of the rows among them. Only
    // the first column is read, so a statement has to put its number there.
    while (GX_stream_fetch(stream_) == GXE_SUCCESS) {
      EXPECT_EQ(GX_stream_get_int64(stream_, 1, &value), GXE_SUCCESS);
      values.push_back(value);
    }
    // Bindings and definition end here, and the next statement can be prepared on the same stream
    // at once.
    EXPECT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
    return values;
  }
  std::vector<int64_t> ids() { return ask("SELECT id FROM t ORDER BY id"); }
  // `s` of the first row as a text, or the status.
  std::string fetched() {
    // Reads the row with id 1. The type of `s` isn't taken for granted, because the tests that use
    // this replace the column by an integer: the column is described first, and the getter chosen
    // by the answer. A status comes back as its number in text, so one expected string covers both
    // outcomes.
    const char* names[] = {"s"};
    if (int32_t status = GX_stream_fetch_row(stream_, "t", 1, 1, names)) {
      // A refused fetch leaves the stream occupied, too. Without the close the next call of this
      // function would fail for that reason and not for the one that is tested.
      GX_stream_close(stream_, 1);
      return std::to_string(status);
    }
    GX_COLUMN_DEF_A column{};
    char text[80] = "";
    int32_t number = 0;
    int64_t long_number = 0;
    EXPECT_EQ(GX_stream_describe_column(stream_, 1, &column), GXE_SUCCESS);
    // Whatever is neither of the two integer types is read as a string, into 80 bytes. The longest
    // column used here is a varchar(70), which fits with its end as long as its letters take one
    // byte each.
    const bool is_number = column.kob_type == GX_INT32_TYPE,
               is_long = column.kob_type == GX_INT64_TYPE;
    EXPECT_EQ(is_number ? GX_stream_get_integer(stream_, 1, &number)
              : is_long ? GX_stream_get_int64(stream_, 1, &long_number)
                        : GX_stream_get_string(stream_, 1, text),
              GXE_SUCCESS);
    EXPECT_EQ(GX_stream_close(stream_, 0), GXE_SUCCESS);
    return is_number ? std::to_string(number) : is_long ? std::to_string(long_number) : text;
  }
};
using Ids = std::vector<int64_t>;

}  // namespace

TEST_F(Rows, AreDeletedManyAtATime) {
  const int64_t wide[] = {1, 2, 0, 500};  // those that are not there are no failure
  const int32_t narrow[] = {3, 4};
  // Row 0 and row 500 don't exist, and the list still succeeds: 1 and 2 go here, 3 and 4 by the
  // list of 32-bit ids below.
  EXPECT_EQ(GX_stream_delete_by_id_list64W(stream_, u"t", wide, 4), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_delete_by_id_list(stream_, "t", narrow, 2), GXE_SUCCESS);
  EXPECT_EQ(ids(), (Ids{5, 6, 7, 8, 9, 10}));
  EXPECT_EQ(GX_stream_delete_row(stream_, "t", 5), GXE_SUCCESS);
  // Of 6 to 10, which are left by now, 6 and 9 have n = 0. So 7, 8 and 10 remain.
  EXPECT_EQ(GX_stream_delete_from_table(stream_, "t", "n = 0"), GXE_SUCCESS);
  EXPECT_EQ(ids(), (Ids{7, 8, 10}));
  EXPECT_EQ(GX_stream_delete_from_table(stream_, "t", "no such thing"), GXE_DBMS_ERROR);
  // The byte 0xff occurs in no UTF-8 text. The condition is refused as a text that can't be
  // converted, which is another status than that for bad SQL above, and neither of them removes a
  // row.
  EXPECT_EQ(GX_stream_delete_from_table(stream_, "t", "n = '\xff'"), GXE_CODEPAGE_CONVERSION);
  EXPECT_EQ(ids(), (Ids{7, 8, 10}));

  // With a marker, executed more than once.
  int32_t id = 3;
  // The variables are bound by address, and each execution reads them anew. That is why `id = 8`
  // takes effect below without another binding, and why both must live until the close.
  uint16_t present = GX_VALUE_PRESENT;
  ASSERT_EQ(GX_stream_delete_table(stream_, "t", "id = ?"), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_set_dynamic_bind(stream_, 1, GX_INT32_TYPE, 4, &id, &present), GXE_SUCCESS);
  // Row 3 went with the list above. A statement with a condition reports that it hit nothing,
  // unlike a list of ids, for which missing rows are no failure.
  EXPECT_EQ(GX_stream_execute(stream_), GXE_NO_ROWS_DELETED);
  id = 8;
  EXPECT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_execute(stream_), GXE_NO_ROWS_DELETED);
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  EXPECT_EQ(ids(), (Ids{7, 10}));

  // One that is refused is defined all the same, and stays refused.
  EXPECT_EQ(GX_stream_delete_table(stream_, "t", "id ="), GXE_DBMS_ERROR);
  // The refused definition still occupies the stream, so even a call that needs no definition of
  // its own is turned away until the close. Row 7 is therefore still there.
  EXPECT_EQ(GX_stream_delete_row64(stream_, "t", 7), GXE_STREAM_IN_PROGRESS);
  EXPECT_EQ(GX_stream_execute(stream_), GXE_DBMS_ERROR);
  EXPECT_EQ(GX_stream_execute(stream_), GXE_DBMS_ERROR);
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  // Without a condition all rows go, here the last two, 7 and 10.
  EXPECT_EQ(GX_stream_delete_from_tableW(stream_, u"t", nullptr), GXE_SUCCESS);
  EXPECT_EQ(ids(), Ids{});
}

TEST_F(Rows, OfListsAreDeletedAllOrNone) {
  // Both branches make row 3 impossible to delete: in SQLite by a trigger that aborts, in
  // PostgreSQL by a row of another table that refers to it.
  if (kob::test::TestStore::is_sqlite()) {
    ASSERT_EQ(run("CREATE TRIGGER keep BEFORE DELETE ON t WHEN OLD.id = 3 BEGIN SELECT "
                  "RAISE(ABORT, 'kept'); END"),
              GXE_SUCCESS);
  } else {
    store_.psql("CREATE TABLE keep (id integer REFERENCES t); INSERT INTO keep VALUES (3)");
  }
  // The row that can't go stands last, so 1 and 2 have been dealt with when the failure comes. Ten
  // rows afterwards mean that these two came back.
  const int32_t some[] = {1, 2, 3};
  EXPECT_NE(GX_stream_delete_by_id_list(stream_, "t", some, 3), GXE_SUCCESS);
  EXPECT_EQ(ids().size(), 10u);
}

TEST_F(Rows, AreUpdatedInAnOrder) {
  const int32_t order[] = {7, 2, 5};
  const char* columns[] = {"n"};
  int32_t id = 0;
  // The order is given as a whole with the definition, and `id` by its address. Each execution
  // then finds in `id` the row that is next in that order.
  ASSERT_EQ(GX_stream_update_ordered(stream_, "t", &id, order, 3, 1, columns), GXE_SUCCESS);
  for (int32_t next : order) {
    id = next;
    const int32_t n = 100 + id;
    ASSERT_EQ(GX_stream_set_integer(stream_, 1, &n), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  }
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  // Rows 7, 2 and 5 got 107, 102 and 105. The question sorts by id, so 102 of row 2 comes first.
  // No row of the fixture has an `n` above 2.
  EXPECT_EQ(ask("SELECT n FROM t WHERE n > 100 ORDER BY id"), (Ids{102, 105, 107}));
}

// The first execution tells the server what the markers are, and so does the next one after it
// failed.
TEST_F(Rows, CanBeUpdatedAfterAFailure) {
  const char* columns[] = {"n"};
  int32_t id = 4, n = 50;
  uint16_t present = GX_VALUE_PRESENT;
  ASSERT_EQ(GX_stream_update_table(stream_, "t", 1, columns, "id = ?"), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_set_dynamic_bind(stream_, 1, GX_INT32_TYPE, 4, &id, &present), GXE_SUCCESS);
  // A null pointer sets NULL, which `n` doesn't allow. The value is taken here, and the database
  // refuses it at the execution.
  ASSERT_EQ(GX_stream_set_integer(stream_, 1, nullptr), GXE_SUCCESS);
  EXPECT_NE(GX_stream_execute(stream_), GXE_SUCCESS);
  // Two rounds: 99, then 99 - 95 = 4, and -91 ends the loop. The row that isn't there comes first,
  // so the statement has to work again after a failure and after an execution without a row.
  for (id = 99; id >= 4; id -= 95) {
    ASSERT_EQ(GX_stream_set_integer(stream_, 1, &n), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_execute(stream_), id == 4 ? GXE_SUCCESS : GXE_NO_ROWS_UPDATED);
  }
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  // The same two ids for a stream that is defined for one single row. For it a missing row is
  // GXE_ROW_NOT_FOUND and not GXE_NO_ROWS_UPDATED.
  for (id = 99; id >= 4; id -= 95) {
    ASSERT_EQ(GX_stream_set_row(stream_, "t", id, 1, columns), GXE_SUCCESS);
    for (int i = 0; i < 2; ++i) {
      ASSERT_EQ(GX_stream_set_integer(stream_, 1, &n), GXE_SUCCESS);
      // Once row 4 is written, the stream has done its work and refuses a second execution. For
      // row 99 nothing was written, so the second execution looks for the row again and gives the
      // same answer.
      const int32_t again = i ? GXE_OUT_OF_SEQUENCE : GXE_SUCCESS;
      EXPECT_EQ(GX_stream_execute(stream_), id == 4 ? again : GXE_ROW_NOT_FOUND);
    }
    ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  }
  EXPECT_EQ(ask("SELECT id FROM t WHERE n = 50"), Ids{4});
}

// It doesn't tell what the markers are once it has had a success.
TEST_F(Rows, GoOnAfterAFailureBehindASuccess) {
  const char* columns[] = {"n"};
  int32_t id = 4, n = 50;
  uint16_t present = GX_VALUE_PRESENT;
  // The argument is evaluated before the body runs, so the statement is defined first and its
  // marker bound afterwards. An ASSERT leaves only this lambda, not the test.
  const auto define = [&](int32_t defined) {
    ASSERT_EQ(defined, GXE_SUCCESS);
    ASSERT_EQ(GX_stream_set_dynamic_bind(stream_, 1, GX_INT32_TYPE, 4, &id, &present), GXE_SUCCESS);
  };
  ASSERT_EQ(run("CREATE TABLE parts (of_row integer REFERENCES t (id))"), GXE_SUCCESS);
  // This reference makes row 5 impossible to delete in the last part of the test, while 4 and 6
  // can go.
  ASSERT_EQ(run("INSERT INTO parts VALUES (5)"), GXE_SUCCESS);
  for (const int32_t first : {4, 99}) {  // 99: a row that isn't there
    define(GX_stream_update_table(stream_, "t", 1, columns, "id = ?"));
    // The order is what matters: one execution that works, two failures in a row, and one more
    // that has to work with the same definition. The failures put NULL into row 5, whose `n` must
    // not be null.
    for (const bool is_null : {false, true, true, false}) {
      id = is_null ? 5 : first;
      ASSERT_EQ(GX_stream_set_integer(stream_, 1, is_null ? nullptr : &n), GXE_SUCCESS);
      EXPECT_EQ(GX_stream_execute(stream_), is_null       ? GXE_DBMS_ERROR
                                            : first == 99 ? GXE_NO_ROWS_UPDATED
                                                          : GXE_SUCCESS);
    }
    ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  }
  define(GX_stream_delete_table(stream_, "t", "id = ?"));
  // The same pattern for deletions: a success, row 5 refused twice by the reference, and a success
  // again. Of the ids below 8 only 4 and 6 are missing in the end.
  for (const auto& [row, status] :
       {std::pair{4, GXE_SUCCESS}, {5, GXE_DBMS_ERROR}, {5, GXE_DBMS_ERROR}, {6, GXE_SUCCESS}}) {
    id = row;
    EXPECT_EQ(GX_stream_execute(stream_), status) << row;
  }
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  EXPECT_EQ(ask("SELECT id FROM t WHERE id < 8 ORDER BY id"), (Ids{1, 2, 3, 5, 7}));
}

// No database has them, and SQLite would store something else in their place.
TEST_F(Rows, TakeNoDatesThatAreNone) {
  const char* columns[] = {"day"};
  ASSERT_EQ(run("CREATE TABLE days (day realdate)"), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_insert_table(stream_, "days", 1, columns), GXE_SUCCESS);
  // Two infinities, a value that is no number, and a count of days far beyond year 9999. The
  // setter takes each of them, and the execution refuses it, so the statement stays usable for the
  // valid date below.
  for (const double day : {HUGE_VAL, -HUGE_VAL, std::nan(""), 1e12}) {
    ASSERT_EQ(GX_stream_set_oledate(stream_, 1, &day), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_execute(stream_), GXE_INVALID_DATE) << day;
  }
  const double last = 2958465.5;  // noon on the last day of 9999
  ASSERT_EQ(GX_stream_set_oledate(stream_, 1, &last), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  // One row with a day: the refused values have left nothing behind, and the largest day that is
  // allowed has been stored.
  EXPECT_EQ(ask("SELECT count(day) FROM days"), (Ids{1}));
}

// The column of the ids has 32 bits: no row has a larger one, and that is no mistake.
TEST_F(Rows, AreNotFoundByIdsWithoutRoom) {
  const char* columns[] = {"n"};
  // 2 to the power of 40 is 1099511627776, while an integer of 32 bits ends at 2147483647. Passed
  // on without care it would be an error of the range in the database, or lose its upper bits.
  int64_t id = int64_t{1} << 40;
  const int64_t ids[] = {id, 4};
  const int32_t n = 50;
  uint16_t present = GX_VALUE_PRESENT;
  EXPECT_EQ(GX_stream_fetch_row64(stream_, "t", id, 1, columns), GXE_ROW_NOT_FOUND);
  // A fetch that found nothing has to be closed like one that did, or the deletion below would
  // meet a busy stream.
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_delete_row64(stream_, "t", id), GXE_ROW_NOT_FOUND);
  // The large id is passed over, and row 4 of the same list is deleted all the same.
  EXPECT_EQ(GX_stream_delete_by_id_list64(stream_, "t", ids, 2), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_update_row64(stream_, "t", &id, 1, columns), GXE_SUCCESS);
  // The zero in the second pair stands for the large id, since the pairs hold only an `int`. Row 5
  // gets 50 first, then the same statement runs with an id that no row can have.
  for (const auto& [row, status] : {std::pair{5, GXE_SUCCESS}, {0, GXE_NO_ROWS_UPDATED}}) {
    id = row ? row : ids[0];
    ASSERT_EQ(GX_stream_set_integer(stream_, 1, &n), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_execute(stream_), status);
  }
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  // The construct gets writable arrays instead of literals. It points to them, so they have to
  // outlive the query.
  char table[] = "t", where[] = "id < ? AND n = 50", *tables[] = {table};
  const GX_SQL_CONSTRUCT_A construct{1, tables, where};
  // `id` still has the large value from the loop above. Here it is a bound and not a key: each id
  // is less than it, so the condition must hold for row 5, the only one with n = 50, and not count
  // as false because the number doesn't fit.
  ASSERT_EQ(GX_stream_set_dynamic_bind(stream_, 1, GX_INT64_TYPE, 8, &id, &present), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_query(stream_, 1, columns, &construct), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_fetch(stream_), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_fetch(stream_), GXE_STREAM_FINISHED);
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  // The local array has the name of the method, hence `this->`. Only row 4 is missing.
  EXPECT_EQ(this->ids(), (Ids{1, 2, 3, 5, 6, 7, 8, 9, 10}));
}

// Somebody else may have deleted it.
TEST_F(Rows, OfABlockAreNotUpdatedWhenOneIsMissing) {
  const char* columns[] = {"n"};
  const int32_t n = 50;
  // The round with the missing row comes first and must leave nothing, since the second writes 50
  // into rows that the question would find.
  for (const int32_t other : {99, 5}) {
    int32_t id = 0;
    ASSERT_EQ(GX_stream_update_row(stream_, "t", &id, 1, columns), GXE_SUCCESS);
    // From here on executions only collect rows. That row 99 is missing can't be known yet, so
    // each of the three succeeds, and the close, which sends the block, tells the failure.
    ASSERT_EQ(GX_stream_set_write_mode(stream_, 1), GXE_SUCCESS);
    for (const int32_t each : {4, other, 7}) {
      id = each;
      ASSERT_EQ(GX_stream_set_integer(stream_, 1, &n), GXE_SUCCESS);
      ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    }
    EXPECT_EQ(GX_stream_close(stream_, 1), other == 5 ? GXE_SUCCESS : GXE_ROW_NOT_FOUND);
    // One missing row undoes the whole block: in the first round rows 4 and 7 keep their values,
    // though they were there.
    EXPECT_EQ(ask("SELECT id FROM t WHERE n = 50 ORDER BY id"),
              other == 5 ? (Ids{4, 5, 7}) : Ids{});
  }
}

// A stream that can't be closed while others write keeps its rows.
TEST_F(Rows, WaitForACloseThatIsRepeated) {
  KOB_ONLY_SQLITE("nobody waits for all who write");
  // Without a time to wait the conflict is reported at once. Otherwise SQLite would try again for
  // as long as it is told to.
  ASSERT_EQ(run("PRAGMA busy_timeout = 0"), GXE_SUCCESS);
  sqlite3* other = nullptr;
  ASSERT_EQ(sqlite3_open(path_.c_str(), &other), SQLITE_OK);
  const char* columns[] = {"id", "n"};
  ASSERT_EQ(GX_stream_insert_table(stream_, "t", 2, columns), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_set_write_mode(stream_, 1), GXE_SUCCESS);
  for (const int32_t id : {98, 99}) {
    ASSERT_EQ(GX_stream_set_integer(stream_, 1, &id), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_set_integer(stream_, 2, &id), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  }
  // BEGIN IMMEDIATE takes SQLite's only right to write, though nothing is written. It comes after
  // the executions, whose rows are still collected on the stream's side.
  ASSERT_EQ(sqlite3_exec(other, "BEGIN IMMEDIATE", nullptr, nullptr, nullptr), SQLITE_OK);
  // The status says that the rows are still waiting: the stream stays open with both of them, and
  // the same call can be made again when the other has let go. Rows 98 and 99 then arrive without
  // being set anew.
  EXPECT_EQ(GX_stream_close(stream_, 1), GXE_LOCK_CONFLICT);
  ASSERT_EQ(sqlite3_exec(other, "ROLLBACK", nullptr, nullptr, nullptr), SQLITE_OK);
  sqlite3_close(other);
  EXPECT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  EXPECT_EQ(ask("SELECT id FROM t WHERE n > 50"), (Ids{98, 99}));
}

// It travels by itself, and finds out first what became of the block before it.
TEST_F(Rows, ThatAreLargeAreRefusedAfterABlockThatWas) {
  ASSERT_EQ(run("CREATE TABLE places (id INTEGER PRIMARY KEY, place geometry)"), 0);
  GX_COORDREF* plane = nullptr;
  GX_LAYERINFO* layer = nullptr;
  GX_SHAPE *small = nullptr, *large = nullptr;
  ASSERT_EQ(GX_coordref_create(&plane), 0);
  ASSERT_EQ(GX_coordref_set_xy(plane, 0, 0, 1000), 0);
  ASSERT_EQ(GX_layerinfo_create(plane, &layer), 0);
  ASSERT_EQ(GX_layerinfo_set_spatial_column(layer, "places", "place"), 0);
  ASSERT_EQ(GX_layerinfo_set_shape_types(layer, GX_POINT_TYPE_MASK | GX_MULTIPART_TYPE_MASK), 0);
  ASSERT_EQ(GX_layer_create(handle_, layer, 0, 0), 0);
  ASSERT_EQ(GX_shape_create(plane, &small), 0);
  ASSERT_EQ(GX_shape_create(plane, &large), 0);
  // Since 7919 has no factor in common with 100003 and `i` stays below it, no two points share
  // their x. For i = 13 the product is 102947, so x is 2944. The shape thus keeps 100000 different
  // points, far too many for a block.
  std::vector<GX_POINT> points(100000);
  for (size_t i = 0; i < points.size(); ++i)
    points[i] = {static_cast<double>(i * 7919 % 100003), static_cast<double>(i * 104729 % 100019)};
  ASSERT_EQ(GX_shape_generate_point(1, points.data(), nullptr, nullptr, small), 0);
  ASSERT_EQ(GX_shape_generate_point(points.size(), points.data(), nullptr, nullptr, large), 0);

  const char* columns[] = {"place"};
  // The table is empty, so any id would do. It's bound by address and stays the same for both
  // executions.
  int32_t id = 99;  // which is not there
  ASSERT_EQ(GX_stream_update_row(stream_, "places", &id, 1, columns), 0);
  ASSERT_EQ(GX_stream_set_write_mode(stream_, 1), 0);
  ASSERT_EQ(GX_stream_set_shape(stream_, 1, small), 0);
  // The small shape only goes into the block, so nothing is known yet of the missing row.
  ASSERT_EQ(GX_stream_execute(stream_), 0);
  ASSERT_EQ(GX_stream_set_shape(stream_, 1, large), 0);
  // The large shape isn't put into the block. Before it is sent, the block in front of it has to
  // be settled, and so this execution returns the failure that belongs to the small one.
  EXPECT_EQ(GX_stream_execute(stream_), GXE_ROW_NOT_FOUND);
  // The failure has been told once, and the close doesn't repeat it. The question that follows
  // shows that the connection still takes commands in step.
  EXPECT_EQ(GX_stream_close(stream_, 1), 0);
  EXPECT_EQ(ids().size(), 10u);
  // The reference is freed last, after the shapes and the layer that were made with it.
  GX_shape_free(small);
  GX_shape_free(large);
  GX_layerinfo_free(layer);
  GX_coordref_free(plane);
}

TEST_F(Rows, LoseNoValueOfAColumnThatIsNamedTwice) {
  // Names are compared without regard to case, so "n" and "N" are one column. Accepted, one of its
  // two values would be dropped without a word. That is refused at the definition, before any
  // value is set, for insertions and for updates alike.
  const char* columns[] = {"n", "s", "N"};
  EXPECT_EQ(GX_stream_insert_table(stream_, "t", 3, columns), GXE_INVALID_PARAMETER);
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_update_table(stream_, "t", 3, columns, "id = 1"), GXE_INVALID_PARAMETER);
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
}

TEST_F(Rows, TakeTheIdThatIsCalledRowid) {
  // SQLite itself knows `rowid` as another name of an INTEGER PRIMARY KEY, PostgreSQL doesn't.
  // What makes the name work in both is that the table is registered with `id` as its id.
  ASSERT_EQ(register_table(handle_, "t", "id"), GXE_SUCCESS);
  const char* columns[] = {"n", "rowid"};
  int32_t id = 77;
  ASSERT_EQ(GX_stream_insert_table(stream_, "t", 2, columns), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_set_integer(stream_, 1, &id), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_set_integer(stream_, 2, &id), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  EXPECT_EQ(ask("SELECT id FROM t WHERE n = 77"), Ids{77});
}

TEST_F(Rows, OfTheStoreAreNotThoseOfATemporaryTable) {
  KOB_ONLY_SQLITE("PostgreSQL has schemas for both");
  const char* columns[] = {"n"};
  // Before there is a temporary table the qualified name works. One row goes, so nine are copied
  // below.
  EXPECT_EQ(GX_stream_delete_row64(stream_, "main.t", 10), GXE_SUCCESS);
  ASSERT_EQ(run("CREATE TEMP TABLE t AS SELECT * FROM main.t"), GXE_SUCCESS);
  // Three spellings of the same name, with other case and with quotes. Each has to be recognized
  // as the table of the store that a temporary one now hides.
  for (const char* table : {"main.t", "MAIN.\"t\"", "\"main\".T"}) {
    EXPECT_NE(GX_stream_delete_row64(stream_, table, 1), GXE_SUCCESS) << table;
    EXPECT_NE(GX_stream_insert_table(stream_, table, 1, columns), GXE_SUCCESS) << table;
    GX_stream_close(stream_, 1);
    EXPECT_NE(GX_stream_fetch_row64(stream_, table, 1, 1, columns), GXE_SUCCESS) << table;
    GX_stream_close(stream_, 1);
  }
  // The temporary copy still has its nine rows: none of the refused calls went there in place of
  // the table that was named.
  EXPECT_EQ(number("SELECT count(*) FROM temp.t"), 9);
  // Nor does a table get such a name.
  GX_COLUMN_DEF_A column{};
  strcpy(column.column_name, "n");
  column.kob_type = GX_INT32_TYPE;
  ASSERT_EQ(run("CREATE TEMP TABLE made (n int32)"), GXE_SUCCESS);
  // Only a temporary table has this name, but a table of the store with it would be hidden from
  // the start. So it counts as taken, and the list of tables still has only `t`.
  EXPECT_EQ(GX_table_create(handle_, "main.made", 1, &column, nullptr), GXE_TABLE_EXISTS);
  EXPECT_EQ(tables(), std::vector<std::string>{"t"});
  // With the temporary table gone the same name works again. Of the nine rows eight remain, and
  // `t` without a prefix means the table of the store once more.
  ASSERT_EQ(run("DROP TABLE temp.t"), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_delete_row64(stream_, "main.t", 1), GXE_SUCCESS);
  EXPECT_EQ(number("SELECT count(*) FROM t"), 8);
}

TEST_F(Rows, HoldDocuments) {
  GX_COLUMN_DEF columns[2] = {};
  // The names are copied with their end: three units of two bytes are 6, and four are 8.
  memcpy(columns[0].column_name, u"id", 6);
  columns[0].kob_type = GX_INT32_TYPE;
  memcpy(columns[1].column_name, u"doc", 8);
  columns[1].kob_type = GX_XML_TYPE;
  columns[1].nulls_allowed = 1;
  ASSERT_EQ(GX_table_createW(handle_, u"docs", 2, columns, nullptr), GXE_SUCCESS);
  // UTF-8, another character set, nothing, and one that needs a way of its own.
  std::vector<std::string> texts = {"<a>größer</a>",
                                    "<a>gr\xf6\xdf\x65r</a>",
                                    std::string("\xfe\xff\0<\0a", 6),
                                    "",
                                    std::string(400000, 'x'),
                                    "123"};
  // PostgreSQL looks at what it stores.
  if (!kob::test::TestStore::is_sqlite()) texts = {texts[0], "<b>" + texts[4] + "</b>", "<c/>"};
  // With the line that tells the character set.
  const std::u16string wide = u"\ufeff<?xml version=\"1.0\" encoding=\"UTF-16\"?><a>ü</a>";
  for (const char* text : {"<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n<a>ü</a>",
                           "<?xml version='1.0' encoding='ISO-8859-1'?><a>\xfc</a>",
                           "<?xml version='1.0' encoding='us-ascii'?>\n\n<a/>",
                           "\xef\xbb\xbf<?xml version='1.0'?>\n<a>ü</a>\n", "\xef\xbb\xbf<a/>"})
    texts.emplace_back(text);
  // The bytes of the UTF-16 text go in as they are, two for each unit, without the zero at the
  // end.
  texts.emplace_back(reinterpret_cast<const char*>(wide.data()), 2 * wide.size());
  GX_XMLDOC* document = nullptr;
  ASSERT_EQ(GX_xmldoc_create(&document), GXE_SUCCESS);
  const char* names[] = {"id", "doc"};
  // Once each row by itself and once in blocks. The table is emptied before each round, so ids
  // start at 0 again and the count at the end sees only the second round.
  for (int32_t buffered : {0, 1}) {
    ASSERT_EQ(run("DELETE FROM docs"), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_insert_table(stream_, "docs", 2, names), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_set_write_mode(stream_, buffered), GXE_SUCCESS);
    int32_t id = 0;
    for (const std::string& text : texts) {
      ASSERT_EQ(GX_xmldoc_set_text(document, static_cast<int32_t>(text.size()), text.data()), 0);
      ASSERT_EQ(GX_stream_set_integer(stream_, 1, &id), GXE_SUCCESS);
      ASSERT_EQ(GX_stream_set_xml(stream_, 2, document), GXE_SUCCESS);
      ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
      ++id;
    }
    // `id` is now the number of texts, so the row with NULL sorts behind all others and is the
    // last one read.
    ASSERT_EQ(GX_stream_set_integer(stream_, 1, &id), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_set_xml(stream_, 2, nullptr), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);

    uint16_t indicator = 0;
    GX_XMLDOC* bound = nullptr;
    ASSERT_EQ(GX_xmldoc_create(&bound), GXE_SUCCESS);
    // The document is selected twice so that both ways of reading are compared for the same value:
    // the first column is asked for after each fetch, the second is written by the fetch into the
    // bound document.
    ASSERT_EQ(GX_stream_prepare_sql(stream_, "SELECT doc, doc FROM docs ORDER BY id"), 0);
    ASSERT_EQ(GX_stream_bind_output_column(stream_, 2, bound, &indicator), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    for (const std::string& text : texts) {
      ASSERT_EQ(GX_stream_fetch(stream_), GXE_SUCCESS);
      ASSERT_EQ(GX_stream_get_xml(stream_, 1, document), GXE_SUCCESS);
      // Pointer and length are used together, since one of the texts contains zero bytes.
      // EXPECT_TRUE keeps a failure from printing 400000 letters.
      EXPECT_TRUE(std::string(document->text, document->length) == text);
      EXPECT_TRUE(std::string(bound->text, bound->length) == text);
    }
    ASSERT_EQ(GX_stream_fetch(stream_), GXE_SUCCESS);
    // A bound column tells NULL by its indicator while the fetch succeeds, and a column that is
    // asked for tells it by the status.
    EXPECT_EQ(indicator, GX_VALUE_NULL);
    EXPECT_EQ(GX_stream_get_xml(stream_, 1, document), GXE_NULL_VALUE);
    ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
    // The document bound to the stream is freed only when the stream is closed, as each fetch
    // writes into it.
    GX_xmldoc_free(bound);
  }
  GX_xmldoc_free(document);
  // Of all texts only the first has the word in UTF-8. The one with the same word in another
  // character set must not match.
  EXPECT_EQ(ask("SELECT count(*) FROM docs WHERE CAST(doc AS text) LIKE '%größer%'"), Ids{1});
}

TEST_F(Rows, HaveEachUuidOnceWhateverItsLetters) {
  GX_COLUMN_DEF column{};
  memcpy(column.column_name, u"u", 4);
  column.kob_type = GX_UUID_TYPE;
  ASSERT_EQ(GX_table_createW(handle_, u"keys", 1, &column, nullptr), GXE_SUCCESS);
  // The index allows each value once. It is what refuses the same UUID in other letters below.
  ASSERT_EQ(GX_table_create_index(handle_, "keys", "u", 1, 1, "once", nullptr), GXE_SUCCESS);
  const std::string small = "{0000000a-0000-4000-8000-abcdef012345}",
                    capitals = "{0000000A-0000-4000-8000-ABCDEF012345}";
  const char* names[] = {"u"};
  // Returns the status of the execution, but closes the stream first, so that a refused insertion
  // doesn't block the next one.
  const auto insert = [&](const char* table, const std::string& uuid) {
    EXPECT_EQ(GX_stream_insert_table(stream_, table, 1, names), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_set_uuid(stream_, 1, uuid.c_str()), GXE_SUCCESS);
    const int32_t status = GX_stream_execute(stream_);
    EXPECT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
    return status;
  };
  const auto count = [&](const std::string& table, const std::string& uuid) {
    return ask(("SELECT count(*) FROM " + table + " WHERE u = '" + uuid + "'").c_str());
  };
  // Most other programs write them so.
  ASSERT_EQ(GX_stream_insert_table(stream_, "keys", 1, names), GXE_SUCCESS);
  // The text has 38 characters with its braces, and the 36 without them are refused by this
  // setter. The detailed error says what is expected, and has to be read before the close.
  EXPECT_EQ(GX_stream_set_uuid(stream_, 1, small.substr(1, 36).c_str()), GXE_INVALID_COLUMN_VALUE);
  GX_ERROR_A error{};
  EXPECT_EQ(GX_stream_get_ext_error(stream_, &error), GXE_SUCCESS);
  EXPECT_NE(std::string(error.err_msg2).find("with the braces"), std::string::npos);
  EXPECT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  EXPECT_EQ(insert("keys", small), GXE_SUCCESS);
  // Small and capital letters mean the same UUID, so this is a duplicate. The questions behind it
  // find the one row by either form.
  EXPECT_NE(insert("keys", capitals), GXE_SUCCESS);
  EXPECT_EQ(count("keys", small), Ids{1});
  EXPECT_EQ(count("keys", capitals), Ids{1});
  ASSERT_EQ(GX_stream_prepare_sql(stream_, "SELECT u FROM keys"), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_fetch(stream_), GXE_SUCCESS);
  // 36 characters, two braces and the end make 39.
  char uuid[39] = "";
  EXPECT_EQ(GX_stream_get_uuid(stream_, 1, uuid), GXE_SUCCESS);
  // The row was written in small letters and comes back in capitals: a program that compares texts
  // sees one form whatever was written.
  EXPECT_EQ(uuid, capitals);
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);

  // A column of an earlier release, whose programs ask as they have written.
  ASSERT_EQ(run("CREATE TABLE former (u uuid)"), GXE_SUCCESS);
  EXPECT_EQ(insert("former", small), GXE_SUCCESS);
  EXPECT_EQ(count("former", small), Ids{1});
}

// PostgreSQL has no such letter, and must not cut the text.
// Most programs write them without braces and in small letters.
TEST_F(Rows, FindUuidsInWhateverFormTheyAreWritten) {
  GX_COLUMN_DEF_A columns[] = {{"id", GX_INT32_TYPE, 0, 0, 1, 0}, {"u", GX_UUID_TYPE, 0, 0, 1, 0}};
  ASSERT_EQ(GX_table_create(handle_, "keys", 2, columns, nullptr), GXE_SUCCESS);
  ASSERT_EQ(run("CREATE TABLE sent (id integer, u varchar(40))"), GXE_SUCCESS);
  char bare[] = "0000000a-0000-4000-8000-abcdef000001", rubbish[] = "rubbish";
  uint16_t there = GX_VALUE_PRESENT;
  const auto bind = [&](char* text) {
    // The length is that of the bare form, 36 characters and the end. The binding is made anew
    // before each statement that has a marker.
    EXPECT_EQ(GX_stream_set_dynamic_bind(stream_, 1, GX_STRING_TYPE, 37, text, &there), 0);
  };
  bind(bare);
  ASSERT_EQ(run("INSERT INTO keys VALUES (1, ?)"), GXE_SUCCESS);
  ASSERT_EQ(run("INSERT INTO keys VALUES (2, '0000000a-0000-4000-8000-abcdef000002')"), 0);
  // A literal is converted in an UPDATE as in an INSERT. Row 2 now has the UUID that ends in 3,
  // which the question through the subquery looks for.
  ASSERT_EQ(run("UPDATE keys SET u = '0000000a-0000-4000-8000-abcdef000003' WHERE id = 2"), 0);
  bind(bare);
  EXPECT_EQ(ask("SELECT id FROM keys WHERE u = ?"), Ids{1});
  EXPECT_EQ(ask("SELECT id FROM keys WHERE u = '{0000000A-0000-4000-8000-ABCDEF000001}'"), Ids{1});
  // The column is reached by another name and through a subquery, and compared in a list. It must
  // still be known as a UUID, or the bare small letters would find nothing.
  EXPECT_EQ(ask("SELECT k.id FROM (SELECT id, u AS x FROM keys) k WHERE k.x IN "
                "('0000000a-0000-4000-8000-abcdef000003')"),
            Ids{2});
  EXPECT_NE(run("INSERT INTO keys VALUES (3, 'rubbish')"), GXE_SUCCESS);
  // A text that is no UUID is an error also where it is only compared, and not a question without
  // an answer.
  EXPECT_NE(run("SELECT id FROM keys WHERE u = 'rubbish'"), GXE_SUCCESS);
  bind(rubbish);
  EXPECT_NE(run("INSERT INTO keys VALUES (3, ?)"), GXE_SUCCESS);
  ASSERT_EQ(run("INSERT INTO sent VALUES (4, '0000000a-0000-4000-8000-abcdef000004')"), 0);
  // PostgreSQL doesn't put a varchar into a uuid column without a cast, while SQLite has no such
  // types to convert.
  const std::string cast = kob::test::TestStore::is_sqlite() ? "u" : "u::uuid";
  ASSERT_EQ(run(("INSERT INTO keys SELECT id, " + cast + " FROM sent").c_str()), GXE_SUCCESS);
  EXPECT_EQ(ask("SELECT id FROM keys WHERE u = '0000000a-0000-4000-8000-abcdef000004'"), Ids{4});
  ASSERT_EQ(run("UPDATE sent SET u = 'rubbish'"), GXE_SUCCESS);
  // Here the text comes from a row and not from the statement, so it can be checked only while the
  // statement runs.
  EXPECT_NE(run(("INSERT INTO keys SELECT id, " + cast + " FROM sent").c_str()), GXE_SUCCESS);
}

TEST_F(Rows, HaveAllOfATextWithAZero) {
  ASSERT_EQ(run("CREATE TABLE texts (c clob)"), GXE_SUCCESS);
  const char* names[] = {"c"};
  WChar wide[] = u"ab\0cd";
  char narrow[] = "ab\0cd";
  // The length counts bytes: five letters are 10 in the wide text and 5 in the narrow one. Without
  // it each text would end at its zero, after "ab".
  GX_CLOB_INFO texts[] = {{10, reinterpret_cast<char*>(wide)}, {5, narrow}};
  uint16_t present = GX_VALUE_PRESENT;
  const bool is_sqlite = kob::test::TestStore::is_sqlite();
  for (GX_CLOB_INFO& text : texts) {
    // The first text is the wide one and needs the function with W. Both functions have the same
    // type, so one variable serves for either.
    const auto bind = &text == texts ? GX_stream_bind_input_columnW : GX_stream_bind_input_column;
    ASSERT_EQ(GX_stream_insert_table(stream_, "texts", 1, names), GXE_SUCCESS);
    ASSERT_EQ(bind(stream_, 1, &text, &present), GXE_SUCCESS);
    // PostgreSQL can't keep a zero in a text. The whole value is refused there, and nothing is
    // left to read, so the test ends below.
    EXPECT_EQ(GX_stream_execute(stream_), is_sqlite ? GXE_SUCCESS : GXE_CODEPAGE_CONVERSION);
    ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  }
  if (!is_sqlite) return;
  ASSERT_EQ(GX_stream_prepare_sql(stream_, "SELECT c FROM texts"), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  for (int i = 0; i < 2; ++i) {
    GX_CLOB_INFO read{};
    ASSERT_EQ(GX_stream_fetch(stream_), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_get_clobW(stream_, 1, &read), GXE_SUCCESS);
    // Both rows are read as wide text and must have the same ten bytes, though one was written
    // from narrow letters.
    EXPECT_EQ(std::string(read.clob_buffer, static_cast<size_t>(read.clob_length)),
              std::string(reinterpret_cast<char*>(wide), 10));
    // The call above provides the buffer, and each one is given back before the next row is read.
    GX_clob_freeW(&read);
  }
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
}

// Also those that SQL writes, and of years with few digits.
TEST_F(Rows, HaveMomentsWithTheirZone) {
  ASSERT_EQ(run("CREATE TABLE moments (id INTEGER PRIMARY KEY, m timestamptz)"), GXE_SUCCESS);
  ASSERT_EQ(run("INSERT INTO moments VALUES (1, '2024-01-31 12:00:00+01:00'), (2, '2024-01-31 "
                "11:00'), (3, '2024-01-31')"),
            GXE_SUCCESS);
  const char* names[] = {"id", "m"};
  // Days since 30 December 1899: 45322 is 31 January 2024, and .5 is noon. The negative number
  // lies in the year 24.
  constexpr double kNoon = 45322.5, kYear24 = -685000.5;
  GX_DBTIMESTAMPTZINFO* moment = nullptr;
  ASSERT_EQ(GX_timestamptzinfo_create(&moment), GXE_SUCCESS);
  ASSERT_EQ(GX_timestamptzinfo_set_timestamp(moment, kYear24), GXE_SUCCESS);
  const int32_t id = 4;
  ASSERT_EQ(GX_stream_insert_table(stream_, "moments", 2, names), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_set_integer(stream_, 1, &id), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_set_timestamptz(stream_, 2, moment), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);

  ASSERT_EQ(GX_stream_prepare_sql(stream_, "SELECT m FROM moments ORDER BY id"), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  // Noon at +01:00 is 11:00 in UTC, a twenty-fourth of a day before noon. The second row says
  // 11:00 without a zone, which counts as UTC, and the third has no time at all, which is
  // midnight.
  for (const double expected : {kNoon - 1 / 24.0, kNoon - 1 / 24.0, kNoon - 0.5, kYear24}) {
    double timestamp = 0;
    int16_t hours = 0, minutes = 0;
    ASSERT_EQ(GX_stream_fetch(stream_), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_get_timestamptz(stream_, 1, moment), GXE_SUCCESS);
    ASSERT_EQ(GX_timestamptzinfo_get_timestamp(moment, &timestamp), GXE_SUCCESS);
    ASSERT_EQ(GX_timestamptzinfo_get_tz_offset(moment, &hours, &minutes), GXE_SUCCESS);
    // What is read is the time in its own zone, so the offset is taken away before the comparison.
    // The zone itself may differ between databases. 1e-8 of a day is a little less than a
    // millisecond.
    EXPECT_NEAR(timestamp - hours / 24.0, expected, 1e-8);
  }
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  GX_timestamptzinfo_free(moment);
}

// Without W a variable for national text is wide, too: programs that were written so must not store
// a first letter, and find the others of "Main Street" gone.
TEST_F(Rows, BindNationalTextsToWideStorage) {
  GX_COLUMN_DEF column{};
  memcpy(column.column_name, u"n", 4);
  column.kob_type = GX_NSTRING_TYPE;
  column.size = 20;
  column.nulls_allowed = 1;
  ASSERT_EQ(run("CREATE TABLE streets (s varchar(20))"), GXE_SUCCESS);
  ASSERT_EQ(GX_table_add_columnW(handle_, u"streets", &column), GXE_SUCCESS);
  const char* names[] = {"s", "n"};
  char s[21] = "Main Street", read_s[21] = "";
  // Two kinds of storage for one statement: `s` has one byte for each letter, `n` two. The
  // column's type decides how the bound address is read, since the function gets no type.
  WChar n[21] = u"Main Street", read_n[21] = u"";
  uint16_t present = GX_VALUE_PRESENT;
  ASSERT_EQ(GX_stream_insert_table(stream_, "streets", 2, names), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_bind_input_column(stream_, 1, s, &present), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_bind_input_column(stream_, 2, n, &present), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  // The text has 11 letters. Had the wide variable been read as bytes, the zero in the upper half
  // of "M" would have ended it after one.
  EXPECT_EQ(number("SELECT count(*) FROM streets WHERE s = n AND length(n) = 11"), 1);
  ASSERT_EQ(GX_stream_prepare_sql(stream_, "SELECT s, n FROM streets"), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_bind_output_column(stream_, 1, read_s, &present), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_bind_output_column(stream_, 2, read_n, &present), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_fetch(stream_), GXE_SUCCESS);
  EXPECT_STREQ(read_s, s);
  EXPECT_EQ(std::u16string(read_n), n);
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
}

// "Größe" takes seven bytes. A variable with the letters of another code page would be shown so.
TEST_F(Rows, LeaveNothingOfATextThatABoundVariableHasNoRoomFor) {
  // The column allows five letters, and the room is counted as five bytes and the end, six in all.
  // "first" fits exactly, "größ" needs seven with its end, and "Größe" eight.
  ASSERT_EQ(run("CREATE TABLE words (s varchar(5))"), GXE_SUCCESS);
  ASSERT_EQ(run("INSERT INTO words VALUES ('first'), ('Größe'), ('größ'), ('last')"), GXE_SUCCESS);
  char text[8] = "";
  uint16_t present = 0;
  ASSERT_EQ(GX_stream_prepare_sql(stream_, "SELECT s FROM words"), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_bind_output_column(stream_, 1, text, &present), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  // After a refusal the variable must be empty: neither the text of the row before nor a part of
  // this one. The refusal concerns only its row, and the next fetch goes on to "last".
  const std::pair<int32_t, const char*> kRows[] = {{GXE_SUCCESS, "first"},
                                                   {GXE_BUFFER_TOO_SMALL, ""},
                                                   {GXE_BUFFER_TOO_SMALL, ""},
                                                   {GXE_SUCCESS, "last"}};
  for (const auto& [status, read] : kRows) {
    EXPECT_EQ(GX_stream_fetch(stream_), status);
    EXPECT_STREQ(text, read);
  }
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
}

// Applications that know one kind of text get and give all others as that one.
TEST_F(Rows, PassEveryTextForAString) {
  const std::u16string long_text(100000, u'ß');
  ASSERT_EQ(run("CREATE TABLE texts (c clob, n nclob, v nvarchar(5))"), GXE_SUCCESS);
  const char* names[] = {"c", "n", "v"};
  ASSERT_EQ(GX_stream_insert_table(stream_, "texts", 3, names), GXE_SUCCESS);
  // Without the property a clob takes no string. It is set while the statement is already defined,
  // and the same stream obeys it from then on.
  EXPECT_EQ(GX_stream_set_stringW(stream_, 1, u"no"), GXE_WRONG_COLUMN_TYPE);
  ASSERT_EQ(GX_connection_set_property(handle_, "GX_UNICODE_STRING_TYPE_ONLY", "TRUE"), 0);
  for (int i = 0; i < 2; ++i) {
    ASSERT_EQ(GX_stream_set_stringW(stream_, 1, i ? u"short" : long_text.c_str()), GXE_SUCCESS);
    // A refused value doesn't spoil the row: the next call for the same column replaces it, and
    // the execution works. "longer" has six letters for an nvarchar(5).
    EXPECT_EQ(GX_stream_set_stringW(stream_, 2, nullptr), GXE_INVALID_COLUMN_VALUE);
    ASSERT_EQ(GX_stream_set_stringW(stream_, 2, u"second"), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_set_stringW(stream_, 3, u"longer"), GXE_INVALID_COLUMN_VALUE);
    ASSERT_EQ(GX_stream_set_stringW(stream_, 3, u"third"), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  }
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  // Bound storage holds plain texts, too.
  uint16_t present = GX_VALUE_PRESENT;
  WChar text[] = u"bound", read[20] = u"";
  // Only the first name is used, so `n` and `v` are NULL in this row. That puts it last in the
  // order below, and lets the last question find it.
  ASSERT_EQ(GX_stream_insert_table(stream_, "texts", 1, names), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_bind_input_columnW(stream_, 1, text, &present), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);

  ASSERT_EQ(GX_stream_prepare_sql(stream_,
                                  "SELECT c, n, v FROM texts ORDER BY n IS NULL, length(c) DESC"),
            0);
  GX_COLUMN_DEF_A described{};
  // The description has to agree with the property, since applications choose their getter by it:
  // a clob and an nclob are told as strings, and this before the execution.
  for (int16_t column = 1; column <= 3; ++column) {
    ASSERT_EQ(GX_stream_describe_column(stream_, column, &described), GXE_SUCCESS);
    EXPECT_STREQ(described.column_name, names[column - 1]);
    EXPECT_EQ(described.kob_type, GX_STRING_TYPE);
  }
  ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_fetch(stream_), GXE_SUCCESS);
  WChar* dynamic = nullptr;
  ASSERT_EQ(GX_stream_get_dynamic_string(stream_, 1, &dynamic), GXE_SUCCESS);
  // The long text sorts before "short". A plain comparison keeps a failure from printing 100000
  // letters.
  EXPECT_TRUE(dynamic == long_text);
  // The text belongs to the caller until it is given back here. The value can be taken only once,
  // and a second request for the column is out of sequence.
  GX_stream_free_dynamic_string(dynamic);
  EXPECT_EQ(GX_stream_get_dynamic_string(stream_, 1, &dynamic), GXE_OUT_OF_SEQUENCE);
  char narrow[20] = "";
  // "second" would fit into the 20 bytes, but the call can't know them, and an nclob names no
  // limit of its own. The nvarchar(5) has one, and is read.
  EXPECT_EQ(GX_stream_get_string(stream_, 2, narrow), GXE_BUFFER_TOO_SMALL);
  EXPECT_EQ(GX_stream_get_string(stream_, 3, narrow), GXE_SUCCESS);
  EXPECT_STREQ(narrow, "third");
  ASSERT_EQ(GX_stream_fetch(stream_), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_get_stringW(stream_, 1, read), GXE_SUCCESS);
  EXPECT_EQ(std::u16string(read), u"short");
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);

  ASSERT_EQ(GX_stream_prepare_sql(stream_, "SELECT c, v FROM texts WHERE v IS NULL"), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_bind_output_columnW(stream_, 1, read, &present), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_fetch(stream_), GXE_SUCCESS);
  EXPECT_EQ(std::u16string(read), u"bound");
  EXPECT_EQ(GX_stream_get_dynamic_string(stream_, 2, &dynamic), GXE_NULL_VALUE);
  // On NULL the pointer is cleared. It still held the address of the text that was freed above.
  EXPECT_EQ(dynamic, nullptr);
}

TEST_F(Rows, TellTheIdThatTheDatabaseGave) {
  const char* names[] = {"n"};
  const int32_t n = 5;
  int32_t id = 0;
  ASSERT_EQ(GX_stream_insert_table(stream_, "t", 1, names), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_set_integer(stream_, 1, &n), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  // The id is asked for while the stream still has its insertion. Ten rows are there, so the new
  // one is 11.
  EXPECT_EQ(GX_stream_get_last_autoincrement_id(stream_, "t", "id", &id), GXE_SUCCESS);
  EXPECT_EQ(id, 11);
  // `n` exists, but the database gives it no values.
  EXPECT_EQ(GX_stream_get_last_autoincrement_id(stream_, "t", "n", &id), GXE_COLUMN_NOT_FOUND);
  if (!kob::test::TestStore::is_sqlite()) return;
  // Rows of other tables, and of other programs, don't count.
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  ASSERT_EQ(run("CREATE TABLE parents (id INTEGER PRIMARY KEY)"), GXE_SUCCESS);
  // Nothing was inserted into this table through the connection, and the answer is 0 and not the
  // 11 of the other table.
  EXPECT_EQ(GX_stream_get_last_autoincrement_id(stream_, "parents", "id", &id), GXE_SUCCESS);
  EXPECT_EQ(id, 0);
  ASSERT_EQ(run("INSERT INTO parents VALUES (7)"), GXE_SUCCESS);
  // This row gets the id 12. SQLite keeps one last id for the whole connection, so its own answer
  // would now be 12 for `parents`, too.
  ASSERT_EQ(run("INSERT INTO t (n) VALUES (5)"), GXE_SUCCESS);
  // Inserts nothing, since its condition is false, and so must not change what is remembered.
  ASSERT_EQ(run("INSERT INTO parents SELECT 7 WHERE 0"), GXE_SUCCESS);
  sqlite3* other = nullptr;
  ASSERT_EQ(sqlite3_open(path_.c_str(), &other), SQLITE_OK);
  EXPECT_EQ(sqlite3_exec(other, "INSERT INTO parents VALUES (80)", 0, 0, 0), SQLITE_OK);
  sqlite3_close(other);
  EXPECT_EQ(GX_stream_get_last_autoincrement_id(stream_, "Parents", "id", &id), GXE_SUCCESS);
  // Still the 7 that this connection wrote, found also by a name in other case. The 80 came from
  // another connection.
  EXPECT_EQ(id, 7);
}

// Others see the rows of a bulk copy when it ends, and not before.
TEST_F(Rows, AreCopiedInBulk) {
  GX_STREAM* reader = nullptr;
  GX_CONNECTION* other = new_connection();
  ASSERT_EQ(GX_stream_create(other, &reader), GXE_SUCCESS);
  const auto count = [&] {
    // A count that can't be true, so that a failed question isn't taken for an empty table.
    int64_t rows = -1;
    EXPECT_EQ(GX_stream_prepare_sql(reader, "SELECT count(*) FROM t"), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_execute(reader), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_fetch(reader), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_get_int64(reader, 1, &rows), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_close(reader, 1), GXE_SUCCESS);
    return rows;
  };
  const char* names[] = {"n"};
  const auto insert = [&](int32_t n) {
    EXPECT_EQ(GX_stream_set_integer(stream_, 1, &n), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  };
  int64_t expected = 10;
  for (int32_t buffered : {0, 1}) {
    ASSERT_EQ(GX_stream_insert_table(stream_, "t", 1, names), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_set_bulk_copy_mode(stream_, 1), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_set_write_mode(stream_, buffered), GXE_SUCCESS);
    insert(1);
    // The execution has succeeded, but the other connection doesn't see the row yet.
    EXPECT_EQ(count(), expected);
    if (buffered) EXPECT_EQ(GX_stream_flush_buffered_writes(stream_), GXE_SUCCESS);
    if (!buffered) EXPECT_EQ(GX_connection_rollback_transaction(handle_), GXE_SUCCESS);
    // Both a flush and a roll-back end the copy and store the row. The count goes from 10 to 11
    // here, to 12 by the close, and to 13 and 14 in the round with blocks.
    EXPECT_EQ(count(), ++expected);  // a roll-back has none to undo that the client began
    insert(2);
    ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
    EXPECT_EQ(count(), ++expected);
  }
  // Within a transaction the rows are its own.
  ASSERT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_insert_table(stream_, "t", 1, names), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_set_bulk_copy_mode(stream_, 1), GXE_SUCCESS);
  insert(3);
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  ASSERT_EQ(GX_connection_rollback_transaction(handle_), GXE_SUCCESS);
  // The client began this transaction itself, so the third row goes with it, though the stream was
  // closed before. The count stays 14.
  EXPECT_EQ(count(), expected);
  // The stream is freed before the connection that it was made on.
  GX_stream_free(reader);
  GX_connection_free(other);
}

// Applications fetch one row after the other, and what is known of the table serves for all of
// them. Anybody may change it meanwhile.
TEST_F(Rows, AreFetchedAsTheirTableIsNow) {
  GX_CONNECTION* other = new_connection();
  const struct {
    bool by_others;
    const char* sql;
    std::string found;
  } kChanges[] = {
      {true, "UPDATE t SET s = 'other' WHERE id = 1", "other"},
      {false, "UPDATE t SET s = 'own' WHERE id = 1", "own"},
      {true, "ALTER TABLE t RENAME COLUMN s TO former", std::to_string(GXE_COLUMN_NOT_FOUND)},
      {true, "ALTER TABLE t ADD COLUMN s integer DEFAULT 5", "5"},
      {false, "ALTER TABLE t RENAME TO kept", std::to_string(GXE_TABLE_NOT_FOUND)},
      {true, "CREATE TABLE t (s varchar(70), id integer PRIMARY KEY)",
       std::to_string(GXE_ROW_NOT_FOUND)},
      {true, "INSERT INTO t VALUES ('a table of the same name', 1)", "a table of the same name"},
      {false, "DELETE FROM t", std::to_string(GXE_ROW_NOT_FOUND)},
      {false, "INSERT INTO t VALUES ('again', 1)", "again"},
      {false, "DELETE FROM t", std::to_string(GXE_ROW_NOT_FOUND)},
  };
  // This first fetch makes the table known, so that the changes below meet knowledge that is out
  // of date.
  EXPECT_EQ(fetched(), "r1");
  for (const auto& [by_others, sql, found] : kChanges) {
    ASSERT_EQ(by_others ? run(other, sql) : run(sql), GXE_SUCCESS) << sql;
    // Twice for each change: the first fetch has to notice it, the second works with what the
    // first one learned.
    for (int i = 0; i < 2; ++i) EXPECT_EQ(fetched(), found) << sql;
  }
  GX_connection_free(other);

  // What was made in a transaction goes with it.
  ASSERT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
  ASSERT_EQ(run("DROP TABLE t"), GXE_SUCCESS);
  ASSERT_EQ(run("ALTER TABLE kept RENAME TO t"), GXE_SUCCESS);
  // In the transaction the table with the old rows has the name again, and its `s` is the integer
  // with the default 5. The roll-back gives the name back to the empty table, and what was learned
  // in between must be forgotten.
  EXPECT_EQ(fetched(), "5");
  ASSERT_EQ(GX_connection_rollback_transaction(handle_), GXE_SUCCESS);
  EXPECT_EQ(fetched(), std::to_string(GXE_ROW_NOT_FOUND));
}

// The same for rows that are changed one after the other, by a stream that reads them in between.
TEST_F(Rows, AreChangedAsTheirTableIsNow) {
  GX_CONNECTION* other = new_connection();
  const char* names[] = {"s"};
  // Writes `value` into `s` by the setter that fits the type of the column at this moment. The
  // first failure skips the remaining steps and is returned. The close comes in any case, since
  // each call defines the stream anew.
  const auto set = [&](int32_t id, int32_t value) {
    GX_COLUMN_DEF_A column{};
    int32_t status = GX_stream_set_row(stream_, "t", id, 1, names);
    if (!status) status = GX_stream_describe_column(stream_, 1, &column);
    if (!status)
      status = column.kob_type == GX_INT32_TYPE
                   ? GX_stream_set_integer(stream_, 1, &value)
                   : GX_stream_set_string(stream_, 1, std::to_string(value).c_str());
    if (!status) status = GX_stream_execute(stream_);
    EXPECT_EQ(GX_stream_close(stream_, 0), GXE_SUCCESS);
    return status;
  };
  const struct {
    bool by_others;
    const char* sql;
    int32_t status;
  } kChanges[] = {
      {true, "UPDATE t SET s = 'other' WHERE id = 1", GXE_SUCCESS},
      {true, "ALTER TABLE t RENAME COLUMN s TO former", GXE_COLUMN_NOT_FOUND},
      {false, "ALTER TABLE t ADD COLUMN s integer", GXE_SUCCESS},
      {false, "ALTER TABLE t RENAME TO kept", GXE_TABLE_NOT_FOUND},
      {true, "CREATE TABLE t (s varchar(70), id integer PRIMARY KEY)", GXE_ROW_NOT_FOUND},
      {true, "INSERT INTO t VALUES ('', 1)", GXE_SUCCESS},
  };
  int32_t value = 100;
  EXPECT_EQ(set(1, value), GXE_SUCCESS);
  for (const auto& [by_others, sql, status] : kChanges) {
    SCOPED_TRACE(sql);
    ASSERT_EQ(run(by_others ? other : handle_, sql), GXE_SUCCESS);
    for (int i = 0; i < 2; ++i) {
      // `value` grows with every call, so a write that is lost or goes elsewhere can't be hidden
      // by an equal number from before.
      EXPECT_EQ(set(1, ++value), status);
      if (!status) EXPECT_EQ(fetched(), std::to_string(value));
      EXPECT_EQ(set(1, ++value), status);
      // Row 99 is missing, but when the table or the column can't be used at all, that status
      // comes first. The fetch behind it checks that this failure changed nothing in row 1.
      EXPECT_EQ(set(99, 0), status ? status : GXE_ROW_NOT_FOUND);
      if (!status) EXPECT_EQ(fetched(), std::to_string(value));
    }
  }
  GX_connection_free(other);
  // Starting with 100, each change takes four numbers. The first ends with 104, which stays in the
  // renamed column. The second uses up 105 to 108 without success, and the third ends with 112.
  // The table was then renamed, so later writes went elsewhere.
  EXPECT_EQ(ask("SELECT count(*) FROM kept WHERE s = 112 AND former = '104'"), Ids{1});

  ASSERT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
  ASSERT_EQ(run(handle_, "DROP TABLE t"), GXE_SUCCESS);
  ASSERT_EQ(run(handle_, "ALTER TABLE kept RENAME TO t"), GXE_SUCCESS);
  EXPECT_EQ(set(2, 7), GXE_SUCCESS);
  ASSERT_EQ(GX_connection_rollback_transaction(handle_), GXE_SUCCESS);
  // The table that has the name again holds only row 1, so row 2 isn't found.
  EXPECT_EQ(set(2, 7), GXE_ROW_NOT_FOUND);
}

// While they wait for the right to write, two tables take each other's names.
TEST_F(Rows, ThatHaveToWaitGoIntoNoOtherTable) {
  static const char* kColumns[] = {"n"};
  int64_t one = 1;
  const struct {
    const char* what;
    std::function<int32_t()> define;
    bool is_block = false;
  } ways[] = {
      {"set_row", [&] { return GX_stream_set_row64(stream_, "t", 1, 1, kColumns); }},
      {"update_row", [&] { return GX_stream_update_row64(stream_, "t", &one, 1, kColumns); }},
      {"update_table", [&] { return GX_stream_update_table(stream_, "t", 1, kColumns, "id = 1"); }},
      {"insert", [&] { return GX_stream_insert_table(stream_, "t", 1, kColumns); }},
      {"delete_table", [&] { return GX_stream_delete_table(stream_, "t", "id = 1"); }},
      {"update_row", [&] { return GX_stream_update_row64(stream_, "t", &one, 1, kColumns); }, true},
      {"insert", [&] { return GX_stream_insert_table(stream_, "t", 1, kColumns); }, true}};
  ASSERT_EQ(run("CREATE TABLE u (id INTEGER PRIMARY KEY, n integer NOT NULL, s varchar(20))"), 0);
  ASSERT_EQ(run("INSERT INTO u SELECT * FROM t"), 0);
  for (const char* table : {"t", "u"}) ASSERT_EQ(register_table(handle_, table, "id"), 0);
  // Both tables have equal rows, so this one list serves for both, and still does after each
  // exchange of their names. Any row written or deleted in either would differ from it.
  const std::vector<int64_t> before = ask("SELECT n FROM t ORDER BY id");
  GX_CONNECTION* const other = new_connection();
  for (const bool has_begun : {false, true})
    for (const auto& way : ways) {
      // In PostgreSQL nobody renames what a transaction has looked at.
      if (has_begun && !kob::test::TestStore::is_sqlite()) continue;
      SCOPED_TRACE(std::string(way.what) + (way.is_block ? " in blocks" : "") +
                   (has_begun ? " behind BEGIN" : ""));
      if (has_begun) ASSERT_EQ(run("BEGIN"), 0);
      // The definition comes before the other connection renames anything, so the stream has
      // looked at the table that is called `t` now.
      ASSERT_EQ(way.define(), 0);
      if (way.is_block) ASSERT_EQ(GX_stream_set_write_mode(stream_, 1), 0);
      const int32_t n = 77;
      // The status isn't checked, because the deletion among the ways has no column to set.
      GX_stream_set_integer(stream_, 1, &n);
      ASSERT_EQ(GX_connection_start_transaction(other), 0);
      // The open transaction now holds what the writer needs, and the thread below has to wait for
      // it. `x` is only a name in between, as two tables can't exchange theirs in one step.
      ASSERT_EQ(GX_table_rename(other, "t", "x"), 0);
      std::future<int32_t> written = std::async(std::launch::async, [&] {
        const int32_t status = GX_stream_execute(stream_);
        // In a block the execution only collects the row, and it's the flush that writes. An
        // execution that fails is returned without a flush.
        return status || !way.is_block ? status : GX_stream_flush_buffered_writes(stream_);
      });
      // Gives the thread time to reach the point where it waits. Until `get` below, only that
      // thread may use the stream.
      std::this_thread::sleep_for(std::chrono::milliseconds(100));
      // EXPECT and not ASSERT: the commit ends the wait of the thread, and a future of std::async
      // waits for its thread when it is destroyed.
      EXPECT_EQ(GX_table_rename(other, "u", "t"), 0);
      EXPECT_EQ(GX_table_rename(other, "x", "u"), 0);
      ASSERT_EQ(GX_connection_commit_transaction(other), 0);
      // Writing by the name would hit the wrong table, and writing to the old one would ignore
      // that the name has moved. So the write is refused and both tables stay as they were.
      EXPECT_EQ(written.get(), GXE_SCHEMA_CHANGED);
      GX_stream_close(stream_, 1);
      if (has_begun) ASSERT_EQ(run("COMMIT"), 0);
      for (const char* table : {"t", "u"})
        EXPECT_EQ(ask(("SELECT n FROM " + std::string(table) + " ORDER BY id").c_str()), before);
    }
  GX_connection_free(other);
}

// Or the application would send them again.
TEST_F(Rows, ThatAreStoredAreNotRefusedByTheClose) {
  const char* columns[] = {"n"};
  GX_CONNECTION* const other = new_connection();
  ASSERT_EQ(run("CREATE TABLE u (n integer)"), 0);
  ASSERT_EQ(GX_stream_insert_table(stream_, "t", 1, columns), 0);
  ASSERT_EQ(GX_stream_set_write_mode(stream_, 1), 0);
  const int32_t n = 77;
  GX_stream_set_integer(stream_, 1, &n);
  ASSERT_EQ(GX_stream_execute(stream_), 0);
  // The row is stored here. The two renames come afterwards, and the close has nothing left to
  // write that could go into the wrong table.
  ASSERT_EQ(GX_stream_flush_buffered_writes(stream_), 0);
  ASSERT_EQ(GX_table_rename(other, "t", "x"), 0);
  ASSERT_EQ(GX_table_rename(other, "u", "t"), 0);
  EXPECT_EQ(GX_stream_close(stream_, 1), 0);
  EXPECT_EQ(number("SELECT count(*) FROM x WHERE n = 77"), 1);
  GX_connection_free(other);
}

// Behind BEGIN nobody has read anything yet: so who has to wait for others goes on then.
TEST_F(Rows, AreDeletedBehindBeginWhateverOthersMake) {
  KOB_ONLY_SQLITE("in PostgreSQL nobody waits for who makes a table");
  GX_CONNECTION* const other = new_connection();
  // In SQLite a plain BEGIN takes neither a lock nor a view of the data. The first statement that
  // reads or writes does, so the other connection can still make a table.
  ASSERT_EQ(run("BEGIN"), 0);
  ASSERT_EQ(run(other, "CREATE TABLE early (a integer)"), 0);
  ASSERT_EQ(GX_stream_delete_table(stream_, "t", "id = 1"), 0);
  ASSERT_EQ(GX_connection_start_transaction(other), 0);
  ASSERT_EQ(run(other, "CREATE TABLE late (a integer)"), 0);
  // The deletion waits for the second table to be committed. Its own table hasn't changed, so
  // unlike after an exchange of names it goes on and succeeds, although the schema is another one
  // by then.
  std::future<int32_t> deleted =
      std::async(std::launch::async, [&] { return GX_stream_execute(stream_); });
  std::this_thread::sleep_for(std::chrono::milliseconds(100));
  ASSERT_EQ(GX_connection_commit_transaction(other), 0);
  EXPECT_EQ(deleted.get(), 0);
  GX_stream_close(stream_, 1);
  EXPECT_EQ(run("COMMIT"), 0);
  EXPECT_EQ(number("SELECT count(*) FROM t WHERE id = 1"), 0);
  GX_connection_free(other);
}

TEST_F(Rows, WaitOnWhenAFetchIsRefused) {
  ASSERT_EQ(run("CREATE TABLE counts (n integer)"), GXE_SUCCESS);
  const char* names[] = {"n"};
  ASSERT_EQ(GX_stream_insert_table(stream_, "counts", 1, names), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_set_write_mode(stream_, 1), GXE_SUCCESS);
  for (int32_t n : {1, 2}) {
    EXPECT_EQ(GX_stream_set_integer(stream_, 1, &n), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    // A stream that inserts has nothing to fetch. The refusal must not drop the collected rows or
    // close the statement: 1 and 2 both arrive, and their sum is 3.
    EXPECT_EQ(GX_stream_fetch(stream_), GXE_INVALID_STREAM_OPERATION);
  }
  EXPECT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  EXPECT_EQ(number("SELECT sum(n) FROM counts"), 3);
}

// Objects that fit into no block follow behind it. They are taken along also when nobody wants
// them, or they would be read as the next commands.
TEST_F(Rows, AreRefusedWithTheirLargeObjects) {
  KOB_ONLY_SQLITE("nobody waits for all who write");
  ASSERT_EQ(run("CREATE TABLE photos (id INTEGER PRIMARY KEY, photo blob)"), GXE_SUCCESS);
  // The flush gets its refusal at once instead of waiting for the other connection, which holds
  // the right to write until its roll-back.
  ASSERT_EQ(run("PRAGMA busy_timeout = 0"), GXE_SUCCESS);
  sqlite3* other = nullptr;
  ASSERT_EQ(sqlite3_open(path_.c_str(), &other), SQLITE_OK);
  ASSERT_EQ(sqlite3_exec(other, "BEGIN IMMEDIATE", nullptr, nullptr, nullptr), SQLITE_OK);
  std::string bytes(400'000, 'x');
  const GX_BLOB_INFO photo{static_cast<int32_t>(bytes.size()), bytes.data()};
  const char* names[] = {"photo"};
  // The blob is described by its length and address, so `bytes` has to stay as it is until the row
  // has been sent.
  const auto insert = [&] {
    int32_t status = GX_stream_set_blob(stream_, 1, &photo);
    return status ? status : GX_stream_execute(stream_);
  };
  ASSERT_EQ(GX_stream_insert_table(stream_, "photos", 1, names), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_set_write_mode(stream_, 1), GXE_SUCCESS);
  EXPECT_EQ(insert(), GXE_SUCCESS);
  // The row has gone: a conflict would say that it waits.
  EXPECT_EQ(GX_stream_flush_buffered_writes(stream_), GXE_DBMS_ERROR);
  ASSERT_EQ(sqlite3_exec(other, "ROLLBACK", nullptr, nullptr, nullptr), SQLITE_OK);
  sqlite3_close(other);
  // The same stream goes on after the refusal. This works only if the bytes of the refused photo
  // have been taken off the connection, and the one row in the end is this second photo.
  EXPECT_EQ(insert(), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  EXPECT_EQ(ask("SELECT length(photo) FROM photos"), Ids{400'000});
}

// A statement asks for the reference of a column that told none when it was prepared.
TEST_F(Rows, HaveShapesWhoseReferenceIsAskedFor) {
  GX_COORDREF* coordref = nullptr;
  GX_SHAPE* shape = nullptr;
  ASSERT_EQ(GX_coordref_create(&coordref), GXE_SUCCESS);
  ASSERT_EQ(GX_coordref_set_xy(coordref, -400, -400, 1e6), GXE_SUCCESS);
  ASSERT_EQ(GX_coordref_set_by_id(coordref, 4326), GXE_SUCCESS);
  ASSERT_EQ(GX_coordref_set_srid(coordref, -1), GXE_SUCCESS);
  // The structure is filled by hand and not by the functions for it. The copied sizes include the
  // end of each name, and the layer only points to the reference, which is freed at the end of the
  // test.
  GX_LAYERINFO layer{};
  memcpy(layer.tag, "LaY", 4);
  memcpy(layer.table, u"t", 4);
  memcpy(layer.spatial_column, u"shape", 12);
  layer.coordref = coordref;
  layer.eflags = GX_POINT_TYPE_MASK | GX_HIGH_PRECISION_MASK;
  ASSERT_EQ(GX_layer_create(handle_, &layer, 0, 0), GXE_SUCCESS);
  ASSERT_EQ(GX_shape_create(coordref, &shape), GXE_SUCCESS);
  ASSERT_EQ(GX_shape_generate_from_text("POINT (9 50)", shape), GXE_SUCCESS);
  const char* names[] = {"shape"};
  // Rows 1 and 2 get the same point, hence the two rounds of the loop below.
  ASSERT_EQ(GX_stream_update_table(stream_, "t", 1, names, "id < 3"), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_set_shape(stream_, 1, shape), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);

  GX_SHAPE* read = nullptr;
  // Made without a reference, so the one that the shape has after reading comes from the column.
  ASSERT_EQ(GX_shape_create(nullptr, &read), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_prepare_sql(stream_, "SELECT shape FROM t WHERE id < 3"), GXE_SUCCESS);
  // Starts with a value that isn't expected, so that the 0 is known to have been written by the
  // call. It is asked for before the execution, when no row has been read.
  int32_t type = -1;
  EXPECT_EQ(GX_stream_get_spatial_type(stream_, 1, &type), GXE_SUCCESS);
  EXPECT_EQ(type, 0);
  ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  for (int i = 0; i < 2; ++i) {
    ASSERT_EQ(GX_stream_fetch(stream_), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_get_shape(stream_, 1, read), GXE_SUCCESS);
    EXPECT_TRUE(GX_shape_is_equal(read, shape));
  }
  EXPECT_EQ(GX_stream_fetch(stream_), GXE_STREAM_FINISHED);
  GX_shape_free(read);
  GX_shape_free(shape);
  GX_coordref_free(coordref);
}
