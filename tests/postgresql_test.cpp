// What only a PostgreSQL store has to stand: errors within transactions, one connection for many
// streams, and what other sessions and programs do meanwhile.
#include <chrono>
#include <cmath>
#include <cstring>
#include <functional>
#include <thread>

#include "kob/table_lock.h"
#include "tests/support/store.h"

namespace kob::test {
namespace {

// Sets what the library's calls return beside what the server holds afterwards. Before each test
// the fixture fills a table t with 5000 rows; statements then go through handle_ and stream_, or
// through a second connection where two sessions must meet. store_.psql() acts as another program:
// it changes things behind the library's back and counts only what has been committed. insert()
// closes stream_ before it returns, so one test can use that stream again and again.
class Postgresql : public Store {
 protected:
  void SetUp() override {
    Store::SetUp();
    ASSERT_EQ(run("CREATE TABLE t (id integer PRIMARY KEY, name varchar(20))"), GXE_SUCCESS);
    // Ids are 1 to 5000 without gaps, and the names follow them ("row 1"). Tests count on both:
    // 5000 is the last id taken, 5001 the first free one.
    ASSERT_EQ(run("INSERT INTO t SELECT i, 'row ' || i FROM generate_series(1, 5000) i"),
              GXE_SUCCESS);
  }
  // A block of rows with ids from `first` on, and its status.
  int32_t insert(int32_t first, int32_t count, const char* table = "t") {
    // The first status that is not zero skips the steps after it, but not the close, so stream_
    // can be used again after a failure.
    static const char* kColumns[] = {"id"};
    int32_t status = GX_stream_insert_table(stream_, table, 1, kColumns);
    if (!status) status = GX_stream_set_write_mode(stream_, 1);
    for (int32_t id = first; !status && id < first + count; ++id) {
      status = GX_stream_set_integer(stream_, 1, &id);
      if (!status) status = GX_stream_execute(stream_);
    }
    // In this write mode a refusal may show only when the rows are sent. Flushing here brings it
    // into status; the result of the close is dropped.
    if (!status) status = GX_stream_flush_buffered_writes(stream_);
    GX_stream_close(stream_, 1);
    return status;
  }
};

// PostgreSQL itself refuses every statement after an error until the transaction is rolled back.
// To pass, the library has to undo the failed statement alone and keep what came before it.
TEST_F(Postgresql, ATransactionGoesOnAfterAnError) {
  ASSERT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
  EXPECT_EQ(run("INSERT INTO t VALUES (6000)"), GXE_SUCCESS);
  EXPECT_NE(run("INSERT INTO t VALUES (1)"), GXE_SUCCESS);
  EXPECT_EQ(run("SELECT * FROM missing"), GXE_TABLE_NOT_FOUND);
  // The block covers 4990 to 5089 and is refused as a whole: none of the new ids 5001 to 5089 may
  // stay, or the count at the end is too high.
  EXPECT_NE(insert(4990, 100), GXE_SUCCESS);  // ten of them are there
  EXPECT_EQ(insert(7000, 100), GXE_SUCCESS);
  ASSERT_EQ(GX_connection_commit_transaction(handle_), GXE_SUCCESS);
  // 5000 rows from SetUp, one with id 6000 and the hundred from 7000 to 7099.
  EXPECT_EQ(store_.psql("SELECT count(*), max(id) FROM t"), "5101|7099");
}

// PostgreSQL would take the table that has the first 63 letters.
TEST_F(Postgresql, ANameThatIsTooLongIsNoOther) {
  // The longer name has 70 letters, and its first 63 are exactly the shorter one. Passed on as it
  // is, a delete of the longer name would drop the shorter table.
  const std::string name(63, 'a'), longer = name + "_backup";
  ASSERT_EQ(run(("CREATE TABLE " + name + " AS SELECT 1 AS id").c_str()), GXE_SUCCESS);
  EXPECT_EQ(GX_table_truncate(handle_, longer.c_str()), GXE_TABLE_NOT_FOUND);
  EXPECT_EQ(GX_table_delete(handle_, longer.c_str()), GXE_TABLE_NOT_FOUND);
  EXPECT_NE(GX_table_rename(handle_, "t", longer.c_str()), GXE_SUCCESS);
  // An unknown schema is no reason to look elsewhere: the t of the usual schema must not be taken
  // instead.
  EXPECT_EQ(GX_table_delete(handle_, "nowhere.t"), GXE_TABLE_NOT_FOUND);
  EXPECT_EQ(store_.psql("SELECT count(*) FROM " + name), "1");
  EXPECT_EQ(store_.psql("SELECT count(*) FROM t"), "5000");
}

// Ids 4996 to 5000 are taken, 5001 to 5015 are free. One bad row refuses the whole block, so the
// count stays at 5000.
TEST_F(Postgresql, ABlockTellsItsBadRow) {
  EXPECT_NE(insert(4996, 20), GXE_SUCCESS);
  GX_ERROR_A error{};
  GX_stream_get_ext_error(stream_, &error);
  EXPECT_EQ(store_.psql("SELECT count(*) FROM t"), "5000");
}

// PostgreSQL copies rows into few kinds of tables.
TEST_F(Postgresql, BlocksComeWhereSingleRowsDo) {
  // COPY refuses a plain view, passes by the rule on parts, and a plain INSERT may not give values
  // to an identity column that is GENERATED ALWAYS. So each of the three needs its own way of
  // writing, for one row as for many.
  store_.psql(
      "CREATE TABLE old (id int); CREATE TABLE parts (id int); CREATE VIEW seen AS SELECT id FROM "
      "old; CREATE RULE r AS ON INSERT TO parts DO INSTEAD INSERT INTO old VALUES (NEW.id);"
      "CREATE TABLE counted (id int GENERATED ALWAYS AS IDENTITY PRIMARY KEY)");
  ASSERT_EQ(register_table(handle_, "counted", "id"), GXE_SUCCESS);
  // rows is the first id as well as the count: id 1, then 50 to 99. They do not overlap, so the
  // key of counted holds. That is 51 rows for each table; those of seen and parts both end in old,
  // which makes 102.
  for (const char* table : {"seen", "parts", "counted"})
    for (const int32_t rows : {1, 50})
      EXPECT_EQ(insert(rows, rows, table), GXE_SUCCESS) << table << " " << rows;
  EXPECT_EQ(store_.psql("SELECT (SELECT count(*) FROM old), (SELECT count(*) FROM counted)"),
            "102|51");
}

// Single rows find out by themselves, as long as an index refuses an id that is taken.
TEST_F(Postgresql, SingleRowsGetOtherIdsWhereTheirsAreTaken) {
  static const char* kColumns[] = {"name"};
  store_.psql(
      "CREATE TABLE keyed (id serial PRIMARY KEY, name varchar(20) UNIQUE);"
      "CREATE TABLE parts (id serial NOT NULL, name varchar(20)) PARTITION BY LIST (name);"
      "CREATE TABLE part PARTITION OF parts DEFAULT");
  // In keyed the primary key refuses an id that is taken. parts has no index on id, so a duplicate
  // would go in without an error and show only in the count of distinct ids.
  for (const std::string table : {"keyed", "parts"}) {
    ASSERT_EQ(register_table(handle_, table.c_str(), "id"), GXE_SUCCESS);
    const auto insert = [&](const std::string& name) {
      int32_t status = GX_stream_insert_table(stream_, table.c_str(), 1, kColumns);
      if (!status) status = GX_stream_set_string(stream_, 1, name.c_str());
      if (!status) status = GX_stream_execute(stream_);
      GX_stream_close(stream_, 1);
      return status;
    };
    // The SELECT in the loop builds on the ids that are there; from an empty table it would give
    // no rows and so no conflict.
    ASSERT_EQ(insert("first"), GXE_SUCCESS);
    for (const bool in_transaction : {false, true}) {
      SCOPED_TRACE(table + (in_transaction ? " in a transaction" : ""));
      // Ids written outright do not move the sequence of a serial column, so the next ids it gives
      // are the two taken here. The names are numbers and do not meet the others in the UNIQUE
      // column. This comes before the transaction starts, so that it is committed.
      store_.psql("INSERT INTO " + table + " (id, name) SELECT max(id) + i, max(id) + i FROM " +
                  table + ", generate_series(1, 2) i GROUP BY i");
      if (in_transaction) ASSERT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
      // The flag becomes 0 or 1, as in "one0" and "one1", which keeps the names of the two rounds
      // apart. Only the ids may conflict.
      for (const char* name : {"one", "two"})
        EXPECT_EQ(insert(name + std::to_string(in_transaction)), GXE_SUCCESS);
      if (in_transaction) ASSERT_EQ(GX_connection_commit_transaction(handle_), GXE_SUCCESS);
    }
    // One row at first, then two rounds with two foreign rows and two of our own: 1 + 2 * 4 = 9,
    // and no id twice.
    EXPECT_EQ(store_.psql("SELECT count(*), count(DISTINCT id) FROM " + table), "9|9");
  }
}

// Whoever lets the table give the ids gets free ones, whatever another program has done with those
// that were reserved for him.
TEST_F(Postgresql, RowsGetOtherIdsWhereTheirsAreTaken) {
  static const char* kColumns[] = {"name"};
  ASSERT_EQ(run("CREATE TABLE places (id INTEGER PRIMARY KEY, name varchar(20) UNIQUE)"), 0);
  ASSERT_EQ(register_table(handle_, "places", "id"), GXE_SUCCESS);
  // Counts the rows written over all passes and numbers their names, so no name comes twice until
  // it is set back to 0 below.
  int32_t total = 0;
  const auto write = [&](int32_t rows) {
    // end is fixed before total moves. An ASSERT in here leaves only the lambda, which is why each
    // call of write is wrapped in ASSERT_NO_FATAL_FAILURE.
    for (const int32_t end = total + rows; total < end; ++total) {
      ASSERT_EQ(GX_stream_set_string(stream_, 1, ("row " + std::to_string(total)).c_str()), 0);
      ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    }
  };
  for (const bool in_transaction : {false, true}) {
    for (const bool copies : {false, true}) {
      for (const int32_t rows : {4, 300, 60'000}) {
        SCOPED_TRACE(std::to_string(rows) + (in_transaction ? " in a transaction" : "") +
                     (copies ? " copied" : ""));
        if (in_transaction) ASSERT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
        ASSERT_EQ(GX_stream_insert_table(stream_, "places", 1, kColumns), GXE_SUCCESS);
        ASSERT_EQ(GX_stream_set_bulk_copy_mode(stream_, copies), GXE_SUCCESS);
        ASSERT_EQ(GX_stream_set_write_mode(stream_, 1), GXE_SUCCESS);
        // Two rows go first, so that the insert is under way when the other program takes ids. The
        // rest follows on the same stream, and all of them must arrive.
        ASSERT_NO_FATAL_FAILURE(write(2));
        // The next ids, as far as others can see.
        store_.psql(
            "INSERT INTO places SELECT (SELECT coalesce(max(id), 0) FROM places) + i FROM "
            "generate_series(1, 3) i");
        ASSERT_NO_FATAL_FAILURE(write(rows - 2));
        int64_t id = 0;
        // The id is asked for after a flush, when the rows have their final ids. In the other
        // passes it stays 0 and the check below is left out.
        if (rows == 300) ASSERT_EQ(GX_stream_flush_buffered_writes(stream_), GXE_SUCCESS);
        if (rows == 300) EXPECT_EQ(GX_stream_last_inserted_row_id64(stream_, &id), GXE_SUCCESS);
        EXPECT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
        if (in_transaction) ASSERT_EQ(GX_connection_commit_transaction(handle_), GXE_SUCCESS);
        // Rows of the other program have no name, and NULLs do not conflict in a UNIQUE column.
        // Each pass adds three of them, so the remainder is 0; one that was lost would leave 2.
        // All named rows must be there, as many as total says.
        EXPECT_EQ(
            store_.psql("SELECT count(name), count(*) FILTER (WHERE name IS NULL) % 3 FROM places"),
            std::to_string(total) + "|0");
        // The last id must be the one the row really got, not one that was given up for a free
        // one: it has to lead to the name written last.
        if (id)
          EXPECT_EQ(store_.psql("SELECT name FROM places WHERE id = " + std::to_string(id)),
                    "row " + std::to_string(total - 1));
      }
    }
  }
  // Another value that is taken is still refused.
  total = 0;
  // Names start again at "row 0" and are all taken. A new id does not help here, so the error has
  // to come through instead of being tried away.
  ASSERT_EQ(GX_stream_insert_table(stream_, "places", 1, kColumns), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_set_write_mode(stream_, 1), GXE_SUCCESS);
  // The second round goes on with "row 4" to "row 303" on the same stream: a refused block must
  // leave it usable, and nothing may be left over for the close to fail on.
  for (const int32_t rows : {4, 300}) {
    ASSERT_NO_FATAL_FAILURE(write(rows));
    EXPECT_EQ(GX_stream_flush_buffered_writes(stream_), GXE_DBMS_ERROR);
  }
  EXPECT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
}

// The conflict is known only when the rows have come to the server. Nobody loses them for it.
TEST_F(Postgresql, RowsWaitOnWhereOthersHoldTheirKeys) {
  static const char* kColumns[] = {"id"};
  GX_CONNECTION* other = new_connection();
  GX_STREAM* rows = nullptr;
  ASSERT_EQ(GX_stream_create(other, &rows), GXE_SUCCESS);
  // The session that holds the key is driven by this same thread. Without a limit the insert would
  // wait for a rollback that never comes; after 100 ms it gives up with an error instead.
  ASSERT_EQ(GX_stream_prepare_sql(rows, "SET lock_timeout = 100"), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_execute(rows), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_close(rows, 1), GXE_SUCCESS);
  // Three calls that bring buffered rows to the server. Each is made twice: first against the
  // lock, then again with the same rows once the lock has gone.
  const std::function<int32_t()> sendings[] = {
      [&] { return GX_stream_flush_buffered_writes(rows); },
      [&] { return GX_stream_close(rows, 1); },
      [&] { return GX_connection_commit_transaction(other); },
  };
  int32_t first = 6000;
  for (const auto& send : sendings) {
    ASSERT_EQ(GX_connection_start_transaction(other), GXE_SUCCESS);
    ASSERT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
    // Holds the middle one of the five keys, uncommitted, such as 6002 of 6000 to 6004. Another
    // session that inserts it has to wait until this transaction ends.
    ASSERT_EQ(run(("INSERT INTO t VALUES (" + std::to_string(first + 2) + ")").c_str()), 0);
    ASSERT_EQ(GX_stream_insert_table(rows, "t", 1, kColumns), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_set_write_mode(rows, 1), GXE_SUCCESS);
    for (int32_t id = first; id < first + 5; ++id) {
      ASSERT_EQ(GX_stream_set_integer(rows, 1, &id), GXE_SUCCESS);
      ASSERT_EQ(GX_stream_execute(rows), GXE_SUCCESS);
    }
    EXPECT_EQ(send(), GXE_LOCK_CONFLICT);
    ASSERT_EQ(GX_connection_rollback_transaction(handle_), GXE_SUCCESS);
    // No row is set again in between, so success here and the count at the end show that the
    // failed attempt kept the rows.
    EXPECT_EQ(send(), GXE_SUCCESS);
    // Where the sending was itself a close or a commit, that call now comes once more with nothing
    // left to do, and still has to succeed.
    EXPECT_EQ(GX_stream_close(rows, 1), GXE_SUCCESS);
    EXPECT_EQ(GX_connection_commit_transaction(other), GXE_SUCCESS);
    // Keeps the rounds apart: 6000, 6010 and 6020, five rows each, 15 in all. The rows of handle_
    // were rolled back and do not count.
    first += 10;
  }
  EXPECT_EQ(store_.psql("SELECT count(*) FROM t WHERE id >= 6000"), "15");
  GX_stream_free(rows);
  GX_connection_free(other);
}

TEST_F(Postgresql, DatesThatItDoesNotHaveAreRefused) {
  static const char* kColumns[] = {"day"};
  ASSERT_EQ(run("CREATE TABLE days (day timestamp)"), GXE_SUCCESS);
  // OLE dates count days from the end of 1899. -3e6 lies some 8200 years before that, earlier than
  // 4713 BC, where a timestamp begins; 1e9 lies beyond its end, and NaN is no day at all.
  for (const double date : {1e8, 1e9, -1e9, -3e6, std::nan("")}) {
    ASSERT_EQ(GX_stream_insert_table(stream_, "days", 1, kColumns), GXE_SUCCESS);
    // The refusal may come when the value is set or when the row is sent. Either will do, as long
    // as no row is stored.
    int32_t status = GX_stream_set_oledate(stream_, 1, &date);
    if (!status) status = GX_stream_execute(stream_);
    EXPECT_NE(status, GXE_SUCCESS) << date;
    GX_stream_close(stream_, 1);
  }
  EXPECT_EQ(store_.psql("SELECT count(*) FROM days"), "0");
}

TEST_F(Postgresql, ValuesComeBackAsTheyWereGiven) {
  GX_COLUMN_DEF_A columns[2]{};
  // The first two names make the table, and all three are the columns of the insert. moment is
  // added in SQL, since it gets no definition here.
  const char* names[] = {"words", "mark", "moment"};
  const int32_t types[] = {GX_CLOB_TYPE, GX_UUID_TYPE};
  for (int i = 0; i < 2; ++i) {
    strcpy(columns[i].column_name, names[i]);
    columns[i].kob_type = types[i];
    columns[i].nulls_allowed = 1;
  }
  ASSERT_EQ(GX_table_create(handle_, "things", 2, columns, nullptr), GXE_SUCCESS);
  ASSERT_EQ(run("ALTER TABLE things ADD COLUMN moment timestamptz"), GXE_SUCCESS);
  ASSERT_EQ(register_table(handle_, "things", "id"), GXE_SUCCESS);
  const char* mark = "{ABCDEF01-2345-6789-abcd-ef0123456789}";
  std::string words(100'000, 'x');
  // large only points into words, which must therefore stay unchanged until the row is written.
  // The buffer in read comes from the library and is given back with GX_clob_free.
  GX_CLOB_INFO large{static_cast<int32_t>(words.size()), words.data()}, read{};
  GX_DBTIMESTAMPTZINFO* moment = nullptr;
  ASSERT_EQ(GX_timestamptzinfo_create(&moment), GXE_SUCCESS);
  const double noon = 44000.5;
  ASSERT_EQ(GX_timestamptzinfo_set_timestamp(moment, noon), GXE_SUCCESS);
  ASSERT_EQ(GX_timestamptzinfo_set_tz_offset(moment, 2, 0), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_insert_table(stream_, "things", 3, names), GXE_SUCCESS);
  // Values are set in the order 1, 3, 2: the position decides which column gets them, not the
  // order of the calls.
  EXPECT_EQ(GX_stream_set_clob(stream_, 1, &large), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_set_timestamptz(stream_, 3, moment), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_set_uuid(stream_, 2, mark), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);

  ASSERT_EQ(GX_stream_prepare_sql(stream_, "SELECT words, moment FROM things"), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_fetch(stream_), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_get_clob(stream_, 1, &read), GXE_SUCCESS);
  EXPECT_EQ(std::string(read.clob_buffer, static_cast<size_t>(read.clob_length)), words);
  EXPECT_EQ(GX_stream_get_timestamptz(stream_, 2, moment), GXE_SUCCESS);
  double utc = 0;
  EXPECT_EQ(GX_timestamptzinfo_get_timestamp(moment, &utc), GXE_SUCCESS);
  // Noon at an offset of two hours is ten o'clock in UTC: 44000.5 - 2/24 = 44000.4167. The
  // tolerance of 1e-6 days is less than a tenth of a second.
  EXPECT_NEAR(utc, noon - 2 / 24.0, 1e-6);
  GX_clob_free(&read);
  GX_timestamptzinfo_free(moment);
  GX_stream_close(stream_, 1);

  // Few are asked for one by one, many are looked for in the whole table.
  const std::vector<const char*> marks(20, mark);
  for (const int64_t count : {1, 20}) {
    std::vector<int64_t> ids(20);
    EXPECT_EQ(GX_stream_query_rowid_by_uuid_array64(stream_, "things", "mark", marks.data(), count,
                                                    ids.data()),
              GXE_SUCCESS);
    // The same mark is asked for up to twenty times, and the last place must be filled as well.
    // ids starts with zeros, so the 1 can only come from the call.
    EXPECT_EQ(ids[static_cast<size_t>(count - 1)], 1);
  }
  int64_t next = 0;
  EXPECT_EQ(GX_table_get_next_AutoIncrement_Id64(handle_, "things", &next), GXE_SUCCESS);
  EXPECT_GT(next, 1);
}

// All rows come as they were, whatever is done meanwhile over the same connection.
TEST_F(Postgresql, AResultOutlivesWhatOthersDoWithItsConnection) {
  // A second stream on the same connection, since run() is called while its rows are still being
  // read.
  GX_STREAM* rows = nullptr;
  ASSERT_EQ(GX_stream_create(handle_, &rows), GXE_SUCCESS);
  ASSERT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_prepare_sql(rows, "SELECT id, name FROM t ORDER BY id"), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_execute(rows), GXE_SUCCESS);
  int32_t count = 0;
  // The loop stops at the end of the rows as well as at an error, so only the count of 5000 tells
  // that nothing was cut off.
  for (int32_t id = 0; GX_stream_fetch(rows) == GXE_SUCCESS;) {
    // Room for the 20 letters of the column and the closing zero.
    char name[21] = "";
    ASSERT_EQ(GX_stream_get_integer(rows, 1, &id), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_get_string(rows, 2, name), GXE_SUCCESS);
    ASSERT_EQ(id, ++count);
    ASSERT_EQ(name, "row " + std::to_string(id));
    // The DELETE takes away the rows still to be read, and the rollback ends the transaction in
    // which the SELECT was run. Neither may change or stop the rows from 11 on.
    if (count == 10) ASSERT_EQ(run("DELETE FROM t"), GXE_SUCCESS);
    if (count == 20) ASSERT_EQ(GX_connection_rollback_transaction(handle_), GXE_SUCCESS);
  }
  EXPECT_EQ(count, 5000);
  GX_stream_free(rows);
}

// A condition of a caller must not reach beyond its place, in PostgreSQL's own writing either.
// Nobody reads what such a query gives: it is closed before its last row.
TEST_F(Postgresql, FunctionsWriteForEachRowThatCallsThem) {
  ASSERT_EQ(run("CREATE TABLE seen (id integer)"), GXE_SUCCESS);
  // Each call leaves a row in seen, which counts how often the function really ran. With 900
  // letters a row the result comes to about 4.5 MB, so a library that stopped early would leave
  // calls undone.
  ASSERT_EQ(run("CREATE FUNCTION note(i integer) RETURNS text LANGUAGE plpgsql AS $$BEGIN "
                "INSERT INTO seen VALUES (i); RETURN repeat('x', 900); END$$"),
            GXE_SUCCESS);
  EXPECT_EQ(run("SELECT note(id) FROM t"), GXE_SUCCESS);
  EXPECT_EQ(store_.psql("SELECT count(*) FROM seen"), "5000");
  ASSERT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
  // An unquoted NOTE is the same function as note, even with a schema before it and a space
  // behind. Whoever looks for calls in the text has to know all three spellings.
  EXPECT_EQ(run("SELECT id, public.NOTE (id) FROM t"), GXE_SUCCESS);
  ASSERT_EQ(GX_connection_commit_transaction(handle_), GXE_SUCCESS);
  EXPECT_EQ(store_.psql("SELECT count(*) FROM seen"), "10000");

  // Views call them, too, and views of views.
  store_.psql(
      "CREATE VIEW noted AS SELECT id, note(id) FROM t; CREATE VIEW shown AS SELECT * FROM noted; "
      "TRUNCATE seen");
  // The text of this query does not name the function at all; it is found only through the
  // definitions of the two views.
  EXPECT_EQ(run("SELECT * FROM shown"), GXE_SUCCESS);
  EXPECT_EQ(store_.psql("SELECT count(*) FROM seen"), "5000");
}

TEST_F(Postgresql, ConditionsStayInTheirPlace) {
  // Merely pasted between parentheses, "id = 1) OR (true" would match every row. The others need
  // PostgreSQL's own rules to be read rightly: comments nest, so one is still open; a backslash
  // escapes a quote in E'...', also where the string goes on in the next line; and a quote between
  // $$ opens nothing.
  for (const char* condition :
       {"true /* /* */", "id = 1) OR (true", "name = E'\\'') OR (true OR name = ''",
        "name = $$'$$) OR (true OR name = $$'$$", "id = 1; DELETE FROM t",
        "name = E'a'\n'\\') OR (true OR name = ''"}) {
    static const char* kColumns[] = {"name"};
    int32_t status = GX_stream_update_table(stream_, "t", 1, kColumns, condition);
    if (!status) status = GX_stream_set_string(stream_, 1, "changed");
    if (!status) status = GX_stream_execute(stream_);
    EXPECT_NE(status, GXE_SUCCESS) << condition;
    GX_stream_close(stream_, 1);
  }
  EXPECT_EQ(store_.psql("SELECT count(*) FROM t WHERE name = 'changed'"), "0");
}

TEST_F(Postgresql, TablesHaveTheirSchema) {
  store_.psql(
      "CREATE SCHEMA other; CREATE TABLE other.t (n int); CREATE TABLE \"Big Towns\" (n int)");
  // A name is listed as it has to be written: with its schema where that is not the usual one, and
  // in quotes where it needs them. The deletes below take the same spelling, and t must outlive
  // other.t.
  EXPECT_EQ(tables(), (std::vector<std::string>{"\"Big Towns\"", "other.t", "t"}));
  ASSERT_EQ(GX_table_delete(handle_, "other.t"), GXE_SUCCESS);
  ASSERT_EQ(GX_table_delete(handle_, "\"Big Towns\""), GXE_SUCCESS);
  EXPECT_EQ(tables(), std::vector<std::string>{"t"});
}

// What another program renames keeps its registration.
TEST_F(Postgresql, RegistrationsFollowTheirTables) {
  ASSERT_EQ(register_table(handle_, "t", "id"), GXE_SUCCESS);
  store_.psql("ALTER TABLE t RENAME TO renamed");
  // A new connection has seen neither the old name nor the registration being made, so it can find
  // it only by what is stored for the table itself.
  GX_CONNECTION* other = new_connection();
  GX_REGINFO* registration = nullptr;
  ASSERT_EQ(GX_reginfo_create(&registration), GXE_SUCCESS);
  EXPECT_EQ(GX_registration_get_info(other, "renamed", registration), GXE_SUCCESS);
  GX_reginfo_free(registration);
  GX_connection_free(other);
}

// The row ids stay those of the table, whoever gives their column another name.
TEST_F(Postgresql, RegisteredRowIdsAreKept) {
  ASSERT_EQ(register_table(handle_, "t", "id"), GXE_SUCCESS);
  EXPECT_EQ(GX_table_drop_column(handle_, "t", "id"), GXE_OBJECT_HAS_DEPENDENTS);
  EXPECT_NE(GX_table_rename_column(handle_, "t", "name", "id"), GXE_SUCCESS);
  // After the two refused changes the row ids still work, and the table takes rows as before.
  EXPECT_EQ(insert(6000, 1), GXE_SUCCESS);
  const auto ids_are = [&](const char* name) {
    // Asks over a new connection each time, so the answer does not rest on what handle_ remembers.
    GX_CONNECTION* other = new_connection();
    GX_REGINFO* registration = nullptr;
    char column[400] = "";
    int32_t type = 0;
    GX_reginfo_create(&registration);
    EXPECT_EQ(GX_registration_get_info(other, "t", registration), GXE_SUCCESS);
    GX_reginfo_get_rowid_column(registration, column, &type);
    EXPECT_STREQ(column, name);
    GX_reginfo_free(registration);
    GX_connection_free(other);
  };
  store_.psql("ALTER TABLE t RENAME id TO number");
  ids_are("number");
  // The first renaming came from another program, this one goes through the library. Both have to
  // lead to the new name.
  ASSERT_EQ(run("ALTER TABLE t RENAME number TO key"), GXE_SUCCESS);
  ids_are("key");
}

// Without them it is a table like others. Nobody tells of it, so what was known holds for a second.
TEST_F(Postgresql, ATableGoesOnWithoutItsRowIds) {
  ASSERT_EQ(register_table(handle_, "t", "id"), GXE_SUCCESS);
  const char* columns[] = {"name"};
  const auto write = [&] {
    int32_t status = GX_stream_insert_table(stream_, "t", 1, columns);
    if (!status) status = GX_stream_set_string(stream_, 1, "last");
    if (!status) status = GX_stream_execute(stream_);
    GX_stream_close(stream_, 1);
    return status;
  };
  // Lets the library learn of the id column before it is dropped, so that the second write meets
  // knowledge that was once right.
  EXPECT_EQ(write(), GXE_SUCCESS);
  store_.psql("ALTER TABLE t DROP COLUMN id");
  std::this_thread::sleep_for(std::chrono::milliseconds(1100));
  EXPECT_EQ(write(), GXE_SUCCESS);
  EXPECT_EQ(store_.psql("SELECT count(*) FROM t WHERE name = 'last'"), "2");
  // Calls that name a row by its id have nothing to go by now and must say so, while the plain
  // insert above goes on.
  EXPECT_EQ(GX_stream_fetch_row(stream_, "t", 1, 1, columns), GXE_INVALID_ROW_ID_COLUMN);
  EXPECT_EQ(GX_stream_set_row(stream_, "t", 1, 1, columns), GXE_INVALID_ROW_ID_COLUMN);
  EXPECT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_delete_row(stream_, "t", 1), GXE_INVALID_ROW_ID_COLUMN);
  GX_REGINFO* registration = nullptr;
  char column[400] = "";
  int32_t type = 0;
  ASSERT_EQ(GX_reginfo_create(&registration), GXE_SUCCESS);
  EXPECT_EQ(GX_registration_get_info(handle_, "t", registration), GXE_SUCCESS);
  EXPECT_EQ(GX_reginfo_get_rowid_column(registration, column, &type), GXE_SUCCESS);
  // The table is still registered; only its kind of row id has changed to none.
  EXPECT_EQ(type, GX_ROWID_NONE);
  GX_reginfo_free(registration);
}

TEST_F(Postgresql, LocksFollowTheirTables) {
  constexpr int32_t kExclusive = 2;
  ASSERT_EQ(register_table(handle_, "t", "id"), GXE_SUCCESS);
  ASSERT_EQ(GX_table_lock(handle_, "t", kExclusive), GXE_SUCCESS);
  ASSERT_EQ(run("ALTER TABLE t RENAME TO u"), GXE_SUCCESS);
  store_.psql("CREATE TABLE t (n int)");
  GX_CONNECTION* other = new_connection();
  // The lock stays with the table that was locked, now called u. The new table t has only the old
  // name in common with it and is free.
  EXPECT_EQ(GX_table_lock(other, "u", kExclusive), GXE_LOCK_CONFLICT);
  EXPECT_EQ(GX_table_lock(other, "t", kExclusive), GXE_SUCCESS);
  GX_connection_free(other);
  store_.psql("ALTER TABLE u RENAME TO v; CREATE TABLE u (n int)");
  // Now another program has done the renaming, and the lock has to be found under v by a
  // connection that starts afresh.
  other = new_connection();
  EXPECT_EQ(GX_table_lock(other, "v", kExclusive), GXE_LOCK_CONFLICT);
  EXPECT_EQ(GX_table_lock(other, "u", kExclusive), GXE_SUCCESS);
  // handle_ drops the table it holds the lock on. A new table of that name must not inherit it.
  ASSERT_EQ(run("DROP TABLE v"), GXE_SUCCESS);
  store_.psql("CREATE TABLE v (n int)");
  EXPECT_EQ(GX_table_lock(other, "v", kExclusive), GXE_SUCCESS);
  GX_connection_free(other);
}

TEST_F(Postgresql, SqlIsRunAsItStands) {
  for (const char* sql : {"SELECT $$a$$, ?", "SELECT $tag$ ? $tag$, ?"}) {
    int32_t value = 1;
    uint16_t indicator = GX_VALUE_PRESENT;
    // One value is enough for both statements: a question mark between dollar quotes is text, and
    // only the last one is a parameter.
    GX_stream_set_dynamic_bind(stream_, 1, GX_INT32_TYPE, 0, &value, &indicator);
    EXPECT_EQ(GX_stream_prepare_sql(stream_, sql), GXE_SUCCESS) << sql;
    GX_stream_close(stream_, 1);
  }
  // None of them stands a transaction around it.
  for (const char* sql : {"DROP DATABASE IF EXISTS none", "DROP INDEX CONCURRENTLY IF EXISTS none",
                          "ALTER SYSTEM RESET work_mem"})
    EXPECT_EQ(run(sql), GXE_SUCCESS) << sql;
}

TEST_F(Postgresql, AServerThatHasGoneIsTold) {
  ASSERT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
  ASSERT_EQ(run("INSERT INTO t VALUES (6000)"), GXE_SUCCESS);
  // Ends all other sessions in this database, that of handle_ among them, but not the one that
  // runs this query. The server itself goes on.
  store_.psql(
      "SELECT pg_terminate_backend(pid) FROM pg_stat_activity WHERE datname = current_database() "
      "AND pid <> pg_backend_pid()");
  // A commit whose connection has gone must not pass for done: the row 6000 is lost, as the count
  // of 5000 shows. The next call has to report it, too, while a new connection works at once.
  EXPECT_EQ(GX_connection_commit_transaction(handle_), GXE_DBMS_UNREACHABLE);
  EXPECT_EQ(GX_connection_start_transaction(handle_), GXE_DBMS_UNREACHABLE);
  GX_CONNECTION* other = new_connection();
  GX_connection_free(other);
  EXPECT_EQ(store_.psql("SELECT count(*) FROM t"), "5000");
}

}  // namespace
}  // namespace kob::test
