// What streams read is what was there when they were executed, whatever is written meanwhile.
#include <gtest/gtest.h>
#include <sqlite3.h>

#include <algorithm>
#include <chrono>
#include <cstring>
#include <functional>
#include <map>
#include <random>
#include <thread>
#include <vector>

#include "tests/support/places.h"

namespace {

using Rows = std::map<int64_t, int32_t>;  // n by id

// Another program, with a handle of its own.
class Neighbour {
 public:
  // Goes past the library and uses SQLite directly. No busy timeout is set, so a locked file makes
  // a call fail at once instead of waiting.
  explicit Neighbour(const std::string& path) { sqlite3_open(path.c_str(), &database_); }
  ~Neighbour() { sqlite3_close(database_); }
  // Two objects with one handle would both close it.
  Neighbour(const Neighbour&) = delete;
  // Brings all that was written into the file itself. False while somebody reads an older state.
  bool checkpoint() {
    // Truncating the log succeeds only when no reader needs it any more. The tests use this as a
    // probe for whether a stream still holds the file.
    return sqlite3_wal_checkpoint_v2(database_, nullptr, SQLITE_CHECKPOINT_TRUNCATE, nullptr,
                                     nullptr) == SQLITE_OK;
  }
  // False when the file is locked.
  bool run(const std::string& sql) {
    // sqlite3_exec runs all statements of a text that are separated by semicolons and stops at the
    // first that fails, so one call can hold several.
    return sqlite3_exec(database_, sql.c_str(), nullptr, nullptr, nullptr) == SQLITE_OK;
  }

 private:
  sqlite3* database_ = nullptr;
};

// The helpers work on a table t in which n starts out equal to id, so a row that was changed or
// mixed up shows in the pair. begin opens a result, read takes a part of it and can be called
// again to go on, and set changes one row through the stream it is given. A typical test reads one
// row, lets something be written and then reads the rest.
class Results : public kob::test::Store {
 protected:
  // A recursive query counts from 1 to count, so one statement makes all the rows. s gets the hex
  // digits of 40 zero bytes, which are the 80 characters that the column allows.
  static std::string rows_sql(int32_t count) {
    return "WITH RECURSIVE i(x) AS (SELECT 1 UNION ALL SELECT x + 1 FROM i WHERE x < " +
           std::to_string(count) +
           ") INSERT INTO t (id, n, s) SELECT x, x, hex(zeroblob(40)) FROM i";
  }
  void fill(int32_t count) {
    ASSERT_EQ(run("CREATE TABLE t (id INTEGER PRIMARY KEY, n integer, s varchar(80))"), 0);
    // With this index a reader can go through the rows in the order of n, where an update of n
    // moves a row that it has not reached yet.
    ASSERT_EQ(run("CREATE INDEX by_n ON t (n)"), 0);
    ASSERT_EQ(run(rows_sql(count).c_str()), 0);
  }
  int32_t begin(GX_STREAM* stream, const char* sql) {
    const int32_t status = GX_stream_prepare_sql(stream, sql);
    return status ? status : GX_stream_execute(stream);
  }
  // Rows of two numbers; the status of the last fetch.
  int32_t read(GX_STREAM* stream, Rows* rows, size_t most = SIZE_MAX) {
    // Reaching the limit returns 0 even if the last row was just read; the end is known only from
    // one more fetch.
    for (size_t i = 0; i < most; ++i) {
      if (int32_t status = GX_stream_fetch(stream)) return status;
      int64_t id = 0;
      int32_t n = 0;
      EXPECT_EQ(GX_stream_get_int64(stream, 1, &id), 0);
      EXPECT_EQ(GX_stream_get_integer(stream, 2, &n), 0);
      // emplace refuses an id that the map already has. Passing the same map to several calls thus
      // finds rows that come twice anywhere in the result.
      EXPECT_TRUE(rows->emplace(id, n).second) << "row " << id << " comes twice";
    }
    return 0;
  }
  // Defines the update, sets the value and executes it, each step only if the one before
  // succeeded. The stream is closed in any case, so it can be used again, and an earlier error
  // takes precedence over that of the close.
  int32_t set(GX_STREAM* stream, int64_t id, int32_t n) {
    const char* column = "n";
    int32_t status = GX_stream_update_row64(stream, "t", &id, 1, &column);
    if (!status) status = GX_stream_set_integer(stream, 1, &n);
    if (!status) status = GX_stream_execute(stream);
    const int32_t closed = GX_stream_close(stream, 1);
    return status ? status : closed;
  }
};

// The condition holds for all rows that fill writes, as n starts at 1. It is what gives SQLite a
// reason to consider the index by_n.
constexpr char kAll[] = "SELECT id, n FROM t WHERE n > 0";

}  // namespace

TEST_F(Results, AreAsTheyWereAtTheExecution) {
  fill(1000);
  Rows all;
  for (int32_t i = 1; i <= 1000; ++i) all[i] = i;
  Neighbour neighbour(path_);
  ASSERT_TRUE(neighbour.run("CREATE TABLE other (n)"));
  GX_STREAM* writer = nullptr;
  ASSERT_EQ(GX_stream_create(handle_, &writer), 0);
  // Nothing restores the table between these writes, so their order counts. The first moves row 5
  // to the far end of the index, where a reader of the live table would find 100000 instead of 5.
  // The last removes the table and can have nothing after it.
  const struct {
    const char* what;
    std::function<int32_t()> write;
  } kWrites[] = {
      {"rows that the index finds again", [&] { return set(writer, 5, 100000); }},
      {"more rows",
       [&] { return begin(writer, "INSERT INTO t SELECT id + 5000, n, s FROM t LIMIT 900"); }},
      {"another program first",
       [&] {
         // The neighbour commits after stream_ has begun to read, so the open result belongs to a
         // state that is no longer the newest. SQLite doesn't let such a reader go on to write,
         // yet set has to succeed.
         return neighbour.run("INSERT INTO other VALUES (1)") ? set(writer, 7, 1) : GXE_FAILED;
       }},
      {"a deletion", [&] { return GX_stream_delete_from_table(writer, "t", "id > 500"); }},
      {"a column", [&] { return begin(writer, "ALTER TABLE t ADD COLUMN more integer"); }},
      {"a compact file", [&] { return begin(writer, "VACUUM"); }},
      {"a rollback",
       [&] {
         // The deletion is made and undone while the reader is in the middle of its rows; it must
         // notice neither.
         int32_t status = GX_connection_start_transaction(handle_);
         if (!status) status = begin(writer, "DELETE FROM t");
         return status ? status : GX_connection_rollback_transaction(handle_);
       }},
      {"an emptied table",
       [&] {
         // The new rows have ids that the reader also expects, but other contents: before, 500
         // rows were left and row 5 had n = 100000; now there are 1000 and row 5 has 5 again.
         const int32_t status = GX_table_truncate(handle_, "t");
         return status ? status : begin(writer, rows_sql(1000).c_str());
       }},
      {"no table", [&] { return GX_table_delete(handle_, "t"); }},
  };
  for (const auto& [what, write] : kWrites) {
    SCOPED_TRACE(what);
    Rows before, rows;
    // The earlier writes have changed the table, so a complete pass in each round first records
    // what is there. The second pass has to give the same, although the write comes after its
    // first row.
    ASSERT_EQ(begin(stream_, kAll), 0);
    EXPECT_EQ(read(stream_, &before), GXE_STREAM_FINISHED);
    ASSERT_EQ(GX_stream_close(stream_, 1), 0);
    ASSERT_EQ(begin(stream_, kAll), 0);
    ASSERT_EQ(read(stream_, &rows, 1), 0);
    EXPECT_EQ(write(), 0);
    EXPECT_EQ(GX_stream_close(writer, 1), 0);
    EXPECT_EQ(read(stream_, &rows), GXE_STREAM_FINISHED);
    EXPECT_EQ(rows, before);
    EXPECT_EQ(GX_stream_close(stream_, 1), 0);
  }
  GX_stream_free(writer);
}

// Whose name a statement writes with other capitals, and of which it reads no column.
TEST_F(Results, StayWhenAJoinedTableChanges) {
  fill(3000);
  ASSERT_EQ(run("CREATE TABLE other (n integer)"), 0);
  ASSERT_EQ(run("INSERT INTO other VALUES (1)"), 0);
  GX_STREAM* writer = nullptr;
  ASSERT_EQ(GX_stream_create(handle_, &writer), 0);
  Rows rows;
  // SQLite compares table names without regard to case, so OTHER is the table made above. Its
  // single row pairs with each of the 3000 rows of t, and a result that noticed the deletion would
  // end early.
  ASSERT_EQ(begin(stream_, "SELECT t.id, t.n FROM t CROSS JOIN OTHER"), 0);
  ASSERT_EQ(read(stream_, &rows, 1), 0);
  EXPECT_EQ(GX_stream_delete_from_table(writer, "other", nullptr), 0);
  EXPECT_EQ(read(stream_, &rows), GXE_STREAM_FINISHED);
  EXPECT_EQ(rows.size(), 3000u);
  EXPECT_EQ(GX_stream_free(writer), 0);
}

// Also what no memory holds: 20 MB are put aside here.
TEST_F(Results, CanBeLongAndHaveObjects) {
  ASSERT_EQ(run("CREATE TABLE t (id INTEGER PRIMARY KEY, b blob)"), 0);
  // Each object is x bytes longer than 100000, so its length tells which row it belongs to.
  ASSERT_EQ(run("WITH RECURSIVE i(x) AS (SELECT 1 UNION ALL SELECT x + 1 FROM i WHERE x < 200) "
                "INSERT INTO t SELECT x, zeroblob(100000 + x) FROM i"),
            0);
  ASSERT_EQ(begin(stream_, "SELECT id, b FROM t"), 0);
  for (int32_t i = 1; i <= 200; ++i) {
    ASSERT_EQ(GX_stream_fetch(stream_), 0);
    // The rows are deleted after the third fetch but before the object of that row is asked for.
    // That object must still arrive, and so must the 197 rows that have not been fetched yet.
    if (i == 3) {
      GX_STREAM* writer = nullptr;
      ASSERT_EQ(GX_stream_create(handle_, &writer), 0);
      EXPECT_EQ(begin(writer, "DELETE FROM t"), 0);
      GX_stream_free(writer);
    }
    GX_BLOB_INFO blob{};
    EXPECT_EQ(GX_stream_get_blob(stream_, 2, &blob), 0);
    EXPECT_EQ(blob.blob_length, 100000 + i);
    free(blob.blob_buffer);
  }
  EXPECT_EQ(GX_stream_fetch(stream_), GXE_STREAM_FINISHED);
}

TEST_F(Results, HoldTheFileNoLongerThanTheyNeedIt) {
  ASSERT_EQ(run("CREATE TABLE t (id INTEGER PRIMARY KEY, n integer, b blob)"), 0);
  ASSERT_EQ(run("INSERT INTO t VALUES (1, 7, zeroblob(9))"), 0);
  Neighbour neighbour(path_);
  const char* columns[] = {"n", "b"};
  // The count of 1 asks for n alone and leaves the object out.
  ASSERT_EQ(GX_stream_fetch_row64(stream_, "t", 1, 1, columns), 0);
  // The stream is still open, but its one row is already complete. That the neighbour can write
  // and also empty the log shows that the stream no longer holds the file.
  EXPECT_TRUE(neighbour.run("UPDATE t SET n = 8") && neighbour.checkpoint());
  int32_t n = 0;
  EXPECT_EQ(GX_stream_get_integer(stream_, 1, &n), 0);
  // 7 and not the 8 that is stored by now: the getter gives the value from the time of the fetch.
  EXPECT_EQ(n, 7);
  ASSERT_EQ(GX_stream_close(stream_, 1), 0);

  // The object is that of the row, whatever becomes of it until it is asked for.
  ASSERT_EQ(GX_stream_fetch_row64(stream_, "t", 1, 2, columns), 0);
  // Here the object is among the columns, and only the write is expected to succeed, without a
  // checkpoint. The 9 bytes must still come although the column is NULL by the time they are read.
  EXPECT_TRUE(neighbour.run("UPDATE t SET b = NULL"));
  GX_BLOB_INFO blob{};
  EXPECT_EQ(GX_stream_get_blob(stream_, 2, &blob), 0);
  EXPECT_EQ(blob.blob_length, 9);
  free(blob.blob_buffer);
}

// A connection that many share always has a result open.
TEST_F(Results, HideNothingThatOthersWriteMeanwhile) {
  fill(1000);
  Neighbour neighbour(path_);
  ASSERT_TRUE(neighbour.run("CREATE TABLE other (n)"));
  GX_STREAM* first = nullptr;
  ASSERT_EQ(GX_stream_create(handle_, &first), 0);
  // Each turn adds two rows to other, one from this connection and one from the neighbour. The
  // counts are therefore 1 and 2 in the first turn, 3 and 4 in the second, 5 and 6 in the third.
  for (int32_t turn = 1; turn <= 3; ++turn) {
    SCOPED_TRACE(turn);
    Rows rows;
    ASSERT_EQ(begin(first, kAll), 0);
    ASSERT_EQ(read(first, &rows, 1), 0);
    // What this connection writes elsewhere needs no copy of the rows: they still hold the file.
    EXPECT_EQ(run("INSERT INTO other VALUES (1)"), 0);
    EXPECT_EQ(number("SELECT count(*) FROM other"), 2 * turn - 1);
    EXPECT_FALSE(neighbour.checkpoint());
    // From here on the state that first reads is old. The queries that follow on the same
    // connection must see the new one, while first goes on with its own.
    EXPECT_TRUE(neighbour.run("INSERT INTO other VALUES (1); UPDATE t SET n = n + 1"));
    EXPECT_EQ(number("SELECT count(*) FROM other"), 2 * turn);
    // n grows by one in each turn. In the first turn the table's largest n is then 1001, while row
    // 1000 still comes with 1000 in the result that was begun before the update.
    EXPECT_EQ(number("SELECT max(n) FROM t"), 1000 + turn);
    EXPECT_EQ(read(first, &rows), GXE_STREAM_FINISHED);
    EXPECT_EQ(rows.size(), 1000);
    EXPECT_EQ(rows[1000], 999 + turn);
    EXPECT_EQ(GX_stream_close(first, 1), 0);
  }
  // New tables count as well: a definition that was committed while first has a result open must
  // be known to the next statement of its connection.
  ASSERT_EQ(begin(first, kAll), 0);
  EXPECT_TRUE(neighbour.run("CREATE TABLE late (n)"));
  EXPECT_EQ(number("SELECT count(*) FROM late"), 0);
  GX_stream_free(first);
}

TEST_F(Results, LetTheirConnectionWaitUntilItCanWrite) {
  fill(1000);
  ASSERT_EQ(run("CREATE TABLE other (n integer)"), 0);
  Neighbour neighbour(path_);
  Rows rows;
  ASSERT_EQ(begin(stream_, kAll), 0);
  ASSERT_EQ(read(stream_, &rows, 1), 0);
  // Takes the write lock at once and before the thread starts, so the lock is held before anything
  // below tries to write.
  ASSERT_TRUE(neighbour.run("BEGIN IMMEDIATE"));
  std::thread other([&] {
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    EXPECT_TRUE(neighbour.run("COMMIT"));
  });
  // Only EXPECT is used until the join. An ASSERT would return while the thread can still be
  // joined, and its destructor would end the program.
  GX_STREAM* writer = nullptr;
  EXPECT_EQ(GX_stream_create(handle_, &writer), 0);
  // Has to wait until the neighbour commits instead of returning an error, although stream_ has a
  // result open on the same connection.
  EXPECT_EQ(begin(writer, "INSERT INTO other VALUES (1)"), 0);
  other.join();
  EXPECT_EQ(read(stream_, &rows), GXE_STREAM_FINISHED);
  EXPECT_EQ(rows.size(), 1000);
  GX_stream_free(writer);
}

TEST_F(Results, HaveTheColumnsThatTheTableHas) {
  // Puts the name and the text of each column of the current row side by side, so a value that
  // arrives under another column's name is noticed.
  const auto names = [&] {
    std::string all;
    int16_t count = 0;
    GX_stream_num_result_columns(stream_, &count);
    for (int16_t i = 1; i <= count; ++i) {
      GX_COLUMN_DEF_A column{};
      char text[200] = "";
      EXPECT_EQ(GX_stream_describe_column(stream_, i, &column), 0);
      EXPECT_EQ(GX_stream_get_string(stream_, i, text), 0);
      all += std::string(column.column_name) + "=" + text + " ";
    }
    return all;
  };
  ASSERT_EQ(run("CREATE TABLE i (a varchar(9), b varchar(9), c varchar(9))"), 0);
  ASSERT_EQ(run("INSERT INTO i VALUES ('aaa', 'bee', 'cee')"), 0);
  Neighbour neighbour(path_);
  ASSERT_EQ(begin(stream_, "SELECT * FROM i"), 0);
  ASSERT_EQ(GX_stream_fetch(stream_), 0);
  EXPECT_EQ(names(), "a=aaa b=bee c=cee ");
  ASSERT_EQ(GX_stream_close(stream_, 1), 0);
  // Moves c from the third place to the second. Anything kept from the earlier statement with the
  // same text would show three columns or the wrong value.
  ASSERT_TRUE(neighbour.run("ALTER TABLE i DROP COLUMN b"));
  ASSERT_EQ(begin(stream_, "SELECT * FROM i"), 0);
  ASSERT_EQ(GX_stream_fetch(stream_), 0);
  EXPECT_EQ(names(), "a=aaa c=cee ");
  ASSERT_EQ(GX_stream_close(stream_, 1), 0);

  // In between it can only be told.
  ASSERT_EQ(GX_stream_prepare_sql(stream_, "SELECT * FROM i"), 0);
  ASSERT_TRUE(neighbour.run("ALTER TABLE i DROP COLUMN a"));
  // The stream has been defined with the columns a and c, and the same text now means c alone. The
  // execution reports this rather than returning rows that don't match the definition.
  EXPECT_EQ(GX_stream_execute(stream_), GXE_SCHEMA_CHANGED);
  ASSERT_EQ(GX_stream_close(stream_, 1), 0);

  int16_t count = 0;
  GX_COLUMN_DEF_A* columns = nullptr;
  // The neighbour drops the table, so a description remembered by this connection would be wrong;
  // the answer has to come from the file.
  ASSERT_TRUE(neighbour.run("DROP TABLE i"));
  EXPECT_EQ(GX_table_describe(handle_, "i", &count, &columns), GXE_TABLE_NOT_FOUND);
}

TEST_F(Results, ArriveWithValuesThatDoNotFit) {
  ASSERT_EQ(run("CREATE TABLE loose (i16 int16, i32 int32, i64 int64, f64 double, s "
                "varchar(5), d realdate, u uuid)"),
            0);
  Neighbour neighbour(path_);  // who takes care of no types
  // The second and third rows hold what the declared types cannot carry, such as 'x' as a number,
  // 5000000000 in 32 bits, 1.5 as a whole number or 70000 in 16 bits. The first and last rows fit,
  // so the test also sees that reading recovers after the errors.
  ASSERT_TRUE(neighbour.run(
      "INSERT INTO loose VALUES (1, 1, 1, 1, 'one', 2451545, '{}'), ('x', 5000000000, "
      "1.5, 'x', 'longer than five', lower('x'), 'no uuid that has more than 38 characters'), "
      "(70000, 'x', 'x', x'00', 'three', x'00', '{}'), (1, 1, 1, 1, 'one', 2451545, '{}')"));
  // Both ways of reading, one result for all rows and a fetch of each row by its id, must give the
  // same status for each column.
  for (const bool alone : {false, true}) {
    ASSERT_EQ(begin(stream_, "SELECT * FROM loose"), 0);
    for (int row = 0; row < 4; ++row) {
      SCOPED_TRACE(row);
      if (alone) {
        ASSERT_EQ(GX_stream_close(stream_, 1), 0);
        const char* names[] = {"i16", "i32", "i64", "f64", "s", "d", "u"};
        // The table declares no key, so its rows are found by SQLite's rowid, which runs from 1 to
        // 4 here, while row counts from 0.
        ASSERT_EQ(GX_stream_fetch_row64(stream_, "loose", row + 1, 7, names), 0);
      } else {
        ASSERT_EQ(GX_stream_fetch(stream_), 0);
      }
      const bool fits = row == 0 || row == 3;
      const int32_t expected = fits ? GXE_SUCCESS : GXE_INVALID_COLUMN_VALUE;
      int16_t i16 = 0;
      int32_t i32 = 0;
      int64_t i64 = 0;
      double f64 = 0, date = 0;
      char text[80] = "";
      EXPECT_EQ(GX_stream_get_smallint(stream_, 1, &i16), expected);
      EXPECT_EQ(GX_stream_get_integer(stream_, 2, &i32), expected);
      EXPECT_EQ(GX_stream_get_int64(stream_, 3, &i64), expected);
      EXPECT_EQ(GX_stream_get_double(stream_, 4, &f64), expected);
      // The declared varchar(5) decides, not the 80 characters of text: 'longer than five' has 16
      // and is refused, while 'three' has just five and is read.
      EXPECT_EQ(GX_stream_get_string(stream_, 5, text),
                row == 1 ? GXE_BUFFER_TOO_SMALL : GXE_SUCCESS);
      EXPECT_EQ(GX_stream_get_oledate(stream_, 6, &date), expected);
      // '{}' is read without an error in the other rows; only the text of more than 38 characters
      // is refused.
      EXPECT_EQ(GX_stream_get_uuid(stream_, 7, text), row == 1 ? expected : GXE_SUCCESS);
      WChar* whole = nullptr;
      EXPECT_EQ(GX_stream_get_dynamic_string(stream_, 5, &whole), 0);
      // The getter that allocates its own memory gives the whole text, whatever length is
      // declared: 16 characters, then 5 for 'three' and 3 for 'one'.
      EXPECT_EQ(std::char_traits<char16_t>::length(whole), row == 1 ? 16u : row == 2 ? 5u : 3u);
      GX_stream_free_dynamic_string(whole);
    }
    if (!alone) EXPECT_EQ(GX_stream_fetch(stream_), GXE_STREAM_FINISHED);
    ASSERT_EQ(GX_stream_close(stream_, 1), 0);
  }

  // Bound storage: the fetch tells, and the next one goes on.
  int32_t n = 0;
  uint16_t indicator = 0;
  ASSERT_EQ(GX_stream_prepare_sql(stream_, "SELECT i32 FROM loose"), 0);
  ASSERT_EQ(GX_stream_bind_output_column(stream_, 1, &n, &indicator), 0);
  ASSERT_EQ(GX_stream_execute(stream_), 0);
  for (const int32_t status : {0, -41, -41, 0}) EXPECT_EQ(GX_stream_fetch(stream_), status);
  EXPECT_EQ(n, 1);
}

TEST_F(Results, HaveTextsAsTheyWereStored) {
  ASSERT_EQ(run("CREATE TABLE texts (s varchar(20))"), 0);
  // These are texts that a conversion between UTF-16 and UTF-8 could alter or lose: two code
  // points that are no characters, letters outside ASCII, one character made of two units, and an
  // empty text.
  const std::u16string texts[] = {u"a\xFFFE\xFFFF", u"größer", u"\xD83D\xDE00", u"", u"plain"};
  const char* column = "s";
  ASSERT_EQ(GX_stream_insert_table(stream_, "texts", 1, &column), 0);
  for (const std::u16string& text : texts) {
    ASSERT_EQ(GX_stream_set_stringW(stream_, 1, text.c_str()), 0);
    ASSERT_EQ(GX_stream_execute(stream_), 0);
  }
  ASSERT_EQ(GX_stream_close(stream_, 1), 0);
  ASSERT_EQ(run("ALTER TABLE texts ADD COLUMN l nclob"), 0);
  // SQL copies the texts into the second column, so each of them is read in two ways below, as a
  // string and as an object.
  ASSERT_EQ(run("UPDATE texts SET l = s"), 0);
  ASSERT_EQ(begin(stream_, "SELECT s, l FROM texts"), 0);
  for (const std::u16string& text : texts) {
    WChar read[30] = {};
    ASSERT_EQ(GX_stream_fetch(stream_), 0);
    EXPECT_EQ(GX_stream_get_stringW(stream_, 1, read), 0);
    EXPECT_EQ(read, text);
    GX_NCLOB_INFO object{};
    ASSERT_EQ(GX_stream_get_nclob(stream_, 2, &object), 0);
    const auto* units = reinterpret_cast<const WChar*>(object.nclob_buffer);
    // The length is given in bytes, and a UTF-16 unit has two of them.
    EXPECT_EQ(std::u16string(units, object.nclob_length / 2), text);
    free(object.nclob_buffer);
  }
}

namespace {

// Both helpers find the columns by position and need them in the order shape, name, number, date,
// uuid. read turns each row into one text, so that the results of two statements can be compared
// as a whole. compare_bound runs one statement on two streams and compares the variables bound to
// the first with the getters of the second.
class WaysOfRows : public kob::test::Places {
 protected:
  // All that the getters tell, row by row.
  std::vector<std::string> read(const std::string& columns) {
    std::vector<std::string> rows;
    EXPECT_EQ(GX_stream_prepare_sql(
                  stream_, ("SELECT " + columns + " FROM places ORDER BY id, shape").c_str()),
              0);
    EXPECT_EQ(GX_stream_execute(stream_), 0);
    while (GX_stream_fetch(stream_) == GXE_SUCCESS) {
      std::string& row = rows.emplace_back();
      // The value counts only when the status is 0; for a NULL or an error the status alone is
      // compared.
      const auto add = [&row](int32_t status, const std::string& value) {
        row += std::to_string(status) + ": " + (status ? "" : value) + "; ";
      };
      char text[500] = "";
      const int32_t status = GX_stream_get_shape(stream_, 1, shape_);
      if (!status) EXPECT_EQ(GX_shape_as_text(shape_, sizeof text, text), 0);
      add(status, text);
      WChar* name = nullptr;
      add(GX_stream_get_dynamic_string(stream_, 2, &name), "");
      // Writes the units as numbers, so that even those that form no valid character can be
      // compared. The loop stops at a zero unit and does nothing when there is no string.
      for (const WChar* unit = name; unit && *unit; ++unit) row += std::to_string(*unit) + " ";
      GX_stream_free_dynamic_string(name);
      int32_t number = 0;
      add(GX_stream_get_integer(stream_, 3, &number), std::to_string(number));
      double date = 0;
      add(GX_stream_get_oledate(stream_, 4, &date), std::to_string(date));
      char uuid[39] = "";
      add(GX_stream_get_uuid(stream_, 5, uuid), uuid);
    }
    EXPECT_EQ(GX_stream_close(stream_, 1), 0);
    return rows;
  }

  // The same rows by getters and in bound variables, side by side. Their number.
  int compare_bound(const std::string& columns) {
    const std::string sql = "SELECT " + columns + " FROM places ORDER BY id, shape";
    GX_STREAM* bound = nullptr;
    GX_SHAPE* shape = nullptr;
    EXPECT_EQ(GX_shape_create(coordref_, &shape), 0);
    EXPECT_EQ(GX_stream_create(handle_, &bound), 0);
    EXPECT_EQ(GX_stream_prepare_sql(bound, sql.c_str()), 0);
    // Room for 30 characters and for the 38 of a uuid, each with a closing zero.
    char name[31], uuid[39];
    int64_t number = 0;
    double date = 0;
    uint16_t there[5];
    // Each fetch on bound writes into these same variables, so they have to be compared before the
    // next one. The stream is freed before the shape that it writes into.
    void* const variables[] = {shape, name, &number, &date, uuid};
    for (int16_t i = 0; i < 5; ++i)
      EXPECT_EQ(GX_stream_bind_output_column(bound, i + 1, variables[i], &there[i]), 0);
    EXPECT_EQ(GX_stream_execute(bound), 0);
    EXPECT_EQ(GX_stream_prepare_sql(stream_, sql.c_str()), 0);
    EXPECT_EQ(GX_stream_execute(stream_), 0);
    int count = 0;
    // Stops at the first row that differs, so one difference is not repeated for thousands of
    // rows.
    for (; GX_stream_fetch(stream_) == GXE_SUCCESS && !HasFailure(); ++count) {
      SCOPED_TRACE(count);
      // Both streams move on by one row in each round, and the same ORDER BY keeps them level.
      const int32_t status = GX_stream_fetch(bound);
      int32_t first = GXE_SUCCESS;  // that a getter tells, too
      // The indicator must say NULL exactly when the getter does. Of the other errors only the
      // first is kept, because a fetch into bound variables has one status for all five columns;
      // the calls below must therefore stay in the order of the columns. True means that there is
      // a value to compare.
      const auto is_read = [&](int16_t column, int32_t got) {
        EXPECT_EQ(there[column - 1] == GX_VALUE_NULL, got == GXE_NULL_VALUE);
        if (got != GXE_NULL_VALUE && !first) first = got;
        return !got;
      };
      char text[500] = "", other_text[500] = "";
      if (is_read(1, GX_stream_get_shape(stream_, 1, shape_))) {
        EXPECT_EQ(GX_shape_as_text(shape, sizeof other_text, other_text),
                  GX_shape_as_text(shape_, sizeof text, text));
        EXPECT_STREQ(other_text, text);
      }
      if (is_read(2, GX_stream_get_string(stream_, 2, text))) EXPECT_STREQ(name, text);
      int64_t other_number = 0;
      if (is_read(3, GX_stream_get_int64(stream_, 3, &other_number)))
        EXPECT_EQ(number, other_number);
      double other_date = 0;
      if (is_read(4, GX_stream_get_oledate(stream_, 4, &other_date))) EXPECT_EQ(date, other_date);
      if (is_read(5, GX_stream_get_uuid(stream_, 5, text))) EXPECT_STREQ(uuid, text);
      // NULL is no error for the fetch: a row whose columns are NULL or readable must have the
      // status GXE_SUCCESS.
      EXPECT_EQ(status, first);
    }
    EXPECT_EQ(GX_stream_free(bound), 0);
    EXPECT_EQ(GX_stream_close(stream_, 1), 0);
    GX_shape_free(shape);
    return count;
  }
};

}  // namespace

// Most go straight from the database into a block, and from there into bound variables. Those with
// a large object don't, nor do those that are read by getters.
TEST_F(WaysOfRows, GiveTheSame) {
  for (const char* column : {"n integer", "d realdate", "u uuid", "b blob"})
    ASSERT_EQ(run((std::string("ALTER TABLE places ADD COLUMN ") + column).c_str()), 0);
  // Shapes of even and odd length, before texts that want an even place.
  const char* shapes[] = {
      "POINT (1 2)", "POINT (-399.999999 2)", "POINT (-399.9999 -399.9999)",
      "LINESTRING (0 0, 1 1, 2 0, 3 1, 4 0, 5 1, 6 0, 7 1, 8 0, 9 1, 10 0, 9 9)",
      "MULTIPOLYGON (((0 0, 1 0, 1 1, 0 0)), ((5 5, 6 5, 6 6, 5 5)))"};
  int32_t id = 0;
  for (const char* text : shapes) ASSERT_NO_FATAL_FAILURE(insert(++id, text));
  // Among them what no column of its type can carry, and enough for the ends of some blocks.
  ASSERT_EQ(run("WITH RECURSIVE i(x) AS (SELECT 1 UNION ALL SELECT x + 1 FROM i WHERE x < 1000) "
                "INSERT INTO places (shape, name, n) SELECT CASE WHEN x % 9 THEN shape END, "
                "CASE x % 8 WHEN 0 THEN NULL WHEN 1 THEN '' WHEN 2 THEN 'größer ' || x "
                "WHEN 3 THEN 'a' || char(0) || 'b' WHEN 4 THEN CAST(x'41ff42' AS text) "
                "WHEN 5 THEN 'ü' || char(0) || 'b' WHEN 6 THEN x ELSE hex(zeroblob(x)) END, x "
                "FROM places, i WHERE id <= 5"),
            0);
  Neighbour neighbour(path_);  // who takes care of no types
  // SQL computes all three values from n as it was before the UPDATE, so d and u are still chosen
  // by the old number. For n = 7 the row gets 7.5, '2024-02-29 12:00:00' and '{7}'; for n = 60 it
  // gets 'x', 'x' and '{é}'. The periods 5, 3 and 4 share no factor, so all combinations occur
  // within 60 numbers.
  ASSERT_TRUE(neighbour.run(
      "UPDATE places SET "
      "n = CASE n % 5 WHEN 0 THEN 'x' WHEN 1 THEN 5000000000 WHEN 2 THEN n + 0.5 ELSE n END, "
      "d = CASE n % 3 WHEN 0 THEN 'x' WHEN 1 THEN '2024-02-29 12:00:00' ELSE 2451545 + n END, "
      "u = CASE n % 4 WHEN 0 THEN '{é}' WHEN 1 THEN hex(zeroblob(n)) ELSE '{' || n || '}' END "
      "WHERE id > 5"));
  const std::vector<std::string> rows = read("shape, name, n, d, u");
  // The five shapes inserted singly, and 1000 further rows for each of them.
  ASSERT_EQ(rows.size(), 5005u);
  // Nothing fills b, and read doesn't look at a sixth column. Naming it is enough to have the rows
  // read in the other way, and they must come out the same.
  EXPECT_EQ(rows, read("shape, name, n, d, u, b"));
  EXPECT_EQ(compare_bound("shape, name, n, d, u"), 5005);
}

// Heights, curves and texts that fill their variable, among others.
TEST_F(WaysOfRows, GiveTheSameShapes) {
  ASSERT_EQ(run("ALTER TABLE places ADD COLUMN n integer"), 0);
  ASSERT_EQ(run("ALTER TABLE places ADD COLUMN d realdate"), 0);
  ASSERT_EQ(run("ALTER TABLE places ADD COLUMN u uuid"), 0);
  // Heights and measures are added to what the layer has before the first shape with Z or M is
  // inserted.
  layer_.eflags |= GX_3D_MASK | GX_MEASURE_MASK;
  ASSERT_EQ(GX_layer_alter(handle_, &layer_), 0);
  const char* shapes[] = {"POINT Z (1 2 3)",
                          "POINT (1 2)",
                          "POINT M (1 2 3)",
                          "LINESTRING ZM (0 0 1 2, 1 1 2 3, 2 0 3 4)",
                          "POLYGON Z ((0 0 1, 1 0 2, 1 1 3, 0 0 1))",
                          "POINT EMPTY"};
  int32_t id = 0;
  // Twenty rounds of six shapes give the 120 rows that are expected at the end.
  for (int i = 0; i < 20; ++i)
    for (const char* text : shapes) ASSERT_NO_FATAL_FAILURE(insert(++id, text));
  // With two arguments substr gives everything from that position on. For id 1 these are all 30
  // characters, which fill the bound variable up to its closing zero, and for id 30 only the last
  // one.
  ASSERT_EQ(
      run("UPDATE places SET name = substr('123456789012345678901234567890', id % 31), n = id, "
          "d = DATE '2000-01-01', u = '{12345678-1234-1234-1234-123456789012}'"),
      0);
  EXPECT_EQ(compare_bound("shape, name, n, d, u"), 120);
}

// Also those before 1899-12-30, whose time counts the other way round in an OLE date.
TEST_F(Results, HaveTheDatesThatSqlHas) {
  ASSERT_EQ(run("CREATE TABLE days (d realdate, s varchar(30))"), 0);
  // The whole part counts days from 1899-12-30, and the fraction is the time of that day even
  // below zero. So -1.25 is 06:00 on 1899-12-29 and not 18:00 on the day before, which plain
  // arithmetic would give.
  for (const double date : {-1.25, -1.0, 0.25, -109000.999, 45000.5}) {
    const char* column = "d";
    ASSERT_EQ(GX_stream_insert_table(stream_, "days", 1, &column), 0);
    ASSERT_EQ(GX_stream_set_oledate(stream_, 1, &date), 0);
    ASSERT_EQ(GX_stream_execute(stream_), 0);
    ASSERT_EQ(GX_stream_close(stream_, 1), 0);
    // The highest rowid belongs to the row that was just inserted.
    ASSERT_EQ(begin(stream_, "SELECT d FROM days ORDER BY rowid DESC LIMIT 1"), 0);
    double read = 0;
    ASSERT_EQ(GX_stream_fetch(stream_), 0);
    EXPECT_EQ(GX_stream_get_oledate(stream_, 1, &read), 0);
    // Allows for rounding on the way into the database and back; 1e-8 of a day is less than a
    // millisecond.
    EXPECT_NEAR(read, date, 1e-8);
    ASSERT_EQ(GX_stream_close(stream_, 1), 0);
  }
  ASSERT_EQ(begin(stream_, "SELECT datetime(d) FROM days"), 0);
  // The first three dates from the loop above as SQL itself understands them, in the order in
  // which they were inserted.
  for (const char* date : {"1899-12-29 06:00:00", "1899-12-29 00:00:00", "1899-12-30 06:00:00"}) {
    char text[4001] = "";
    ASSERT_EQ(GX_stream_fetch(stream_), 0);
    EXPECT_EQ(GX_stream_get_string(stream_, 1, text), 0);
    EXPECT_STREQ(text, date);
  }
}

// --- Three streams against a map ---

namespace {

// Does random things to the table through the library, repeats each of them in the map rows_ and
// checks three readers against it. A reader notes the matching rows when it is executed, and
// whatever is written later must not change what it delivers. stream_ does the writing, while the
// readers have streams of their own. The seed is fixed, so with the same standard library a
// failure comes back at the same step.
class Model : public Results {
 protected:
  // reads is true while a result is open that has not been read to its end, and expected holds the
  // rows that it still has to deliver. The stream is given the addresses of least and present, so
  // a Reader has to stay where it is.
  struct Reader {
    GX_STREAM* stream = nullptr;
    bool was_reset = true, has_marker = false, is_defined = false, reads = false;
    int32_t least = 0;  // bound to the marker
    uint16_t present = GX_VALUE_PRESENT;
    Rows expected;
  };
  // Both ends are included: random(1) is 0 or 1, and random(3) == 0 holds one time in four.
  int32_t random(int32_t most) { return std::uniform_int_distribution<int32_t>(0, most)(random_); }
  void SetUp() override {
    ASSERT_NO_FATAL_FAILURE(Results::SetUp());
    fill(1500);
    for (int32_t i = 1; i <= 1500; ++i) rows_[i] = i;
    for (Reader& reader : readers_) ASSERT_EQ(GX_stream_create(handle_, &reader.stream), 0);
  }
  // The readers' streams belong to handle_, so they are freed before the base class takes down
  // what it has set up.
  void TearDown() override {
    for (const Reader& reader : readers_) GX_stream_free(reader.stream);
    Results::TearDown();
  }

  // One time in five the stream is freed and replaced by a new one, which counts as reset.
  // Otherwise the flag is drawn at random and remembered, because define uses a marker only after
  // a reset.
  void close(Reader& reader) {
    reader.was_reset = random(1);
    if (random(4)) {
      EXPECT_EQ(GX_stream_close(reader.stream, reader.was_reset), 0);
    } else {
      reader.was_reset = true;
      EXPECT_EQ(GX_stream_free(reader.stream), 0);
      EXPECT_EQ(GX_stream_create(handle_, &reader.stream), 0);
    }
    reader.is_defined = reader.reads = false;
  }
  // With a marker, which a stream can have after a reset.
  void define(Reader& reader) {
    reader.has_marker = reader.was_reset && random(1);
    std::u16string table = u"t", where = reader.has_marker ? u"n >= ?" : u"n >= 0";
    WChar* tables[] = {table.data()};
    const WChar* columns[] = {u"id", u"n"};
    const GX_SQL_CONSTRUCT construct{1, tables, where.data()};
    // Binds the address and not a number, so execute can give the marker a new value without
    // binding again.
    if (reader.has_marker)
      EXPECT_EQ(GX_stream_set_dynamic_bindW(reader.stream, 1, GX_INT32_TYPE, 4, &reader.least,
                                            &reader.present),
                0);
    EXPECT_EQ(GX_stream_queryW(reader.stream, 2, columns, &construct), 0);
    reader.is_defined = true;
  }
  // A query that is defined is mostly executed again as it stands, even if its last result was not
  // read to the end; one time in four it is closed and defined anew first. least has to be set
  // before the execution, which reads it, and the same value selects the rows for expected.
  // Without a marker it is 0, as in the text of the condition.
  void execute(Reader& reader) {
    if (!reader.is_defined || random(3) == 0) {
      close(reader);
      define(reader);
    }
    reader.least = reader.has_marker ? random(1500) : 0;
    EXPECT_EQ(GX_stream_execute(reader.stream), 0);
    reader.reads = true;
    reader.expected.clear();
    for (const auto& [id, n] : rows_)
      if (n >= reader.least) reader.expected[id] = n;
  }
  // Reads at most 200 rows, or one time in four all that are left. Delivered rows are taken out of
  // expected, so a row that comes again in a later call is no longer found, and at the end of the
  // result nothing may remain.
  void fetch(Reader& reader) {
    Rows rows;
    const bool to_end = random(3) == 0;
    const int32_t status = read(reader.stream, &rows, to_end ? SIZE_MAX : random(200));
    for (const auto& [id, n] : rows) {
      const auto found = reader.expected.find(id);
      ASSERT_TRUE(found != reader.expected.end()) << "row " << id << " was not there";
      EXPECT_EQ(found->second, n);
      reader.expected.erase(found);
    }
    if (!status) return;
    EXPECT_EQ(status, GXE_STREAM_FINISHED);
    EXPECT_TRUE(reader.expected.empty()) << reader.expected.size() << " rows are missing";
    reader.reads = false;
  }

  void insert(int32_t count) {
    const char* columns[] = {"id", "n"};
    ASSERT_EQ(GX_stream_insert_table(stream_, "t", 2, columns), 0);
    ASSERT_EQ(GX_stream_set_write_mode(stream_, random(1)), 0);
    for (int32_t i = 0; i < count; ++i) {
      // last_id_ is not set back by a rollback, so no id is used a second time.
      const int32_t id = ++last_id_, n = random(1500);
      EXPECT_EQ(GX_stream_set_integer(stream_, 1, &id), 0);
      EXPECT_EQ(GX_stream_set_integer(stream_, 2, &n), 0);
      EXPECT_EQ(GX_stream_execute(stream_), 0);
      rows_[id] = n;
    }
    EXPECT_EQ(GX_stream_close(stream_, 1), 0);
  }
  void update() {
    // Takes the first row at or after a random id, which steps over the gaps that deletions leave.
    // Beyond the last row there is nothing to update.
    const auto row = rows_.lower_bound(random(last_id_));
    if (row == rows_.end()) return;
    row->second = random(1500);
    EXPECT_EQ(set(stream_, row->first, row->second), 0);
  }
  void remove() {
    // The range covers 21 ids, as BETWEEN includes both ends. Some may be gone already, which is
    // no error for the table or for the map.
    const int32_t first = random(last_id_), last = first + 20;
    const std::string where =
        "id BETWEEN " + std::to_string(first) + " AND " + std::to_string(last);
    EXPECT_EQ(GX_stream_delete_from_table(stream_, "t", where.c_str()), 0);
    std::erase_if(rows_, [&](const auto& row) { return row.first >= first && row.first <= last; });
  }
  // Begins a transaction or ends the open one, by commit or rollback. committed_ is the state to
  // which a rollback returns rows_. The expected rows of the readers are left alone, because an
  // open result has to survive either end.
  void change_transaction() {
    if (!is_within_) {
      EXPECT_EQ(GX_connection_start_transaction(handle_), 0);
      committed_ = rows_;
    } else if (random(1)) {
      EXPECT_EQ(GX_connection_commit_transaction(handle_), 0);
    } else {
      EXPECT_EQ(GX_connection_rollback_transaction(handle_), 0);
      rows_ = committed_;
    }
    is_within_ = !is_within_;
  }
  // While this connection writes nobody else can.
  void let_neighbour_write() {
    if (is_within_) return;
    EXPECT_TRUE(
        neighbour_.run("CREATE TABLE IF NOT EXISTS other (n); INSERT INTO other VALUES (1)"));
    // Making and dropping this table changes the definitions in the file and not only its rows,
    // even while readers are open.
    if (random(5) == 0) EXPECT_TRUE(neighbour_.run("DROP TABLE other"));
    // All results of a connection see the file as the first of those that are open.
    if (std::ranges::any_of(readers_, [](const Reader& reader) { return reader.reads; })) return;
    const int32_t id = ++last_id_;
    EXPECT_TRUE(neighbour_.run("INSERT INTO t (id, n) VALUES (" + std::to_string(id) + ", 700)"));
    rows_[id] = 700;
  }
  // None of these errors may have an effect, so rows_ and expected stay as they are. The readers'
  // streams only select and take no value from a setter, the insertion repeats an id as long as
  // the table has rows, and the last statement names a column that t doesn't have.
  void make_mistake(Reader& reader) {
    int32_t n = 0;
    EXPECT_NE(GX_stream_set_integer(reader.stream, 1, &n), 0);
    // An open result is left out, because a successful fetch would take a row that expected still
    // waits for.
    if (!reader.reads) EXPECT_NE(GX_stream_fetch(reader.stream), 0);
    EXPECT_NE(run("INSERT INTO t (id) SELECT min(id) FROM t"), 0);
    EXPECT_NE(run("SELECT nothing FROM t"), 0);
  }

  // Draws one of twelve cases with equal chance, five of which execute or read. A reader without
  // an open result is executed where it would otherwise be read.
  void step() {
    Reader& reader = readers_[random(2)];
    switch (random(11)) {
      case 0:
      case 1:
        return execute(reader);
      case 2:
      case 3:
      case 4:
        return reader.reads ? fetch(reader) : execute(reader);
      case 5:
        return insert(random(3) ? 1 : 300);
      case 6:
      case 7:
        return update();
      case 8:
        return remove();
      case 9:
        return change_transaction();
      case 10:
        return let_neighbour_write();
      default:
        return random(1) ? close(reader) : make_mistake(reader);
    }
  }

  std::mt19937 random_{7};
  // Initialised when the fixture is constructed, before SetUp runs, so the base class must have
  // path_ by then.
  Neighbour neighbour_{path_};
  Reader readers_[3];
  Rows rows_, committed_;
  int32_t last_id_ = 1500;
  bool is_within_ = false;
};

}  // namespace

TEST_F(Model, HoldsForWhateverIsDone) {
  using std::chrono::steady_clock;
  // Stops at the first step that fails, as the table and the map may differ from there on and each
  // later step would only repeat it.
  for (int i = 0; i < 700 && !HasFailure(); ++i) {
    SCOPED_TRACE(i);
    const auto start = steady_clock::now();
    ASSERT_NO_FATAL_FAILURE(step());
    EXPECT_LT(steady_clock::now() - start, std::chrono::seconds(9));  // SQLite waits for 10
  }
  // rows_ contains the changes of a transaction that is still open, so it is committed before the
  // table is compared with the map.
  if (is_within_) EXPECT_EQ(GX_connection_commit_transaction(handle_), 0);
  Rows stored;
  ASSERT_EQ(begin(stream_, "SELECT id, n FROM t"), 0);
  EXPECT_EQ(read(stream_, &stored), GXE_STREAM_FINISHED);
  EXPECT_EQ(stored, rows_);
}

// A hundred sessions in one process must not each keep as much of the file as one alone.
TEST_F(Results, ShareMemoryWithThoseOfOtherSessions) {
  // SQLite gives a cache size in kibibytes as a negative number, hence the minus; a positive one
  // counts pages.
  const int64_t alone = -number("PRAGMA cache_size");
  GX_CONNECTION* others[100];
  for (GX_CONNECTION*& other : others) other = new_connection();
  // Takes the share of this session for that of each of the others: a hundred such shares must
  // stay below four times what it had alone.
  EXPECT_LT(100 * -number("PRAGMA cache_size"), 4 * alone);
  for (GX_CONNECTION* other : others) GX_connection_free(other);
  // Once the others are gone, the session has its full size again.
  EXPECT_EQ(-number("PRAGMA cache_size"), alone);
  // What the client has set stays.
  ASSERT_EQ(run("PRAGMA cache_size = 100"), 0);
  GX_CONNECTION* other = new_connection();
  // A size set by hand is not divided when another session arrives.
  EXPECT_EQ(number("PRAGMA cache_size"), 100);
  GX_connection_free(other);
}
