// Ids that are reserved, columns that count and columns of UUIDs.

#include <sqlite3.h>

#include <ctime>
#include <string>

#include "tests/support/elsewhere.h"
#include "tests/support/store.h"

namespace {

// Checks which ids rows get, keep or are refused, on SQLite and PostgreSQL, through the GX_
// functions. A test makes its tables with plain SQL, mostly lets register_table() see to the id
// column, and then writes through stream_ or through streams of a second connection that plays
// another session. A stream goes through its steps in order: define the insert, set the values,
// execute, and close before it is defined anew. Connections reserve ids ahead of their rows, so
// the tests mix sessions, rollbacks, plain SQL and changes from outside to see whether ids collide
// or run out.
class RowIds : public kob::test::Store {};

// One counter goes through reserving, a plain INSERT, asking and giving back. Each expected number
// rests on the calls before it, so no step can be moved or dropped alone.
TEST_F(RowIds, AreReservedByTheNameOfTheTable) {
  KOB_ONLY_SQLITE("PostgreSQL counts them in a sequence, which takes none back");
  ASSERT_EQ(run("CREATE TABLE City (id INTEGER PRIMARY KEY AUTOINCREMENT, n int32)"), GXE_SUCCESS);
  int64_t start = 0, count = 0, next = 0;
  // The table was made as "City" and is asked for as "city": the lookup must not depend on case.
  // Ten ids from an empty table are 1 to 10, which moves the counter itself, so the plain INSERT
  // below gets 11.
  EXPECT_EQ(GX_table_get_ids64(handle_, "city", 10, &start, &count), GXE_SUCCESS);
  EXPECT_EQ(start, 1);
  EXPECT_EQ(count, 10);
  ASSERT_EQ(run("INSERT INTO city (n) VALUES (1)"), GXE_SUCCESS);
  EXPECT_EQ(first_text("SELECT CAST(id AS text) FROM city"), "11");
  // Asking for the next id does not take it: 12 is also the first id of the block that is reserved
  // next.
  EXPECT_EQ(GX_table_get_next_AutoIncrement_Id64(handle_, "city", &next), GXE_SUCCESS);
  EXPECT_EQ(next, 12);

  // The block is 12 to 16. Giving back three from start + 2, which are 14 to 16, sets the counter
  // back to 13, so that 14 comes next.
  EXPECT_EQ(GX_table_get_ids64(handle_, "city", 5, &start, &count), GXE_SUCCESS);
  EXPECT_EQ(GX_table_return_ids64(handle_, "city", start + 2, 3), GXE_SUCCESS);
  // A range of INT64_MAX ids from 1 would end beyond 64 bits in any sum of start and count. It
  // must be refused and leave the counter alone, which the 14 below confirms.
  EXPECT_EQ(GX_table_return_ids64(handle_, "city", 1, INT64_MAX), GXE_INVALID_ID_RANGE);
  EXPECT_EQ(GX_table_get_next_AutoIncrement_Id64(handle_, "city", &next), GXE_SUCCESS);
  EXPECT_EQ(next, 14);

  // The id behind the block must fit, too.
  ASSERT_EQ(run("UPDATE sqlite_sequence SET seq = 2147483640"), GXE_SUCCESS);
  int32_t narrow_start = 0, narrow_count = 0;
  // With the counter at 2147483640 these six are 2147483641 to 2147483646, and the id behind them
  // is 2147483647, which just fits. One more id would itself fit, but the one behind it would be
  // 2147483648, hence the overflow on the next line.
  EXPECT_EQ(GX_table_get_ids(handle_, "city", 6, &narrow_start, &narrow_count), GXE_SUCCESS);
  EXPECT_EQ(GX_table_get_ids(handle_, "city", 1, &narrow_start, &narrow_count), GXE_OVERFLOW_32BIT);

  EXPECT_EQ(GX_table_get_ids64(handle_, "missing", 1, &start, &count), GXE_TABLE_NOT_FOUND);
  EXPECT_EQ(GX_table_get_ids64(handle_, "city", 0, &start, &count), GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_table_session_get_ids64(handle_, u"city", 0, u"s", nullptr, 0, 1, &start, &count),
            GXE_NO_SESSION_USER);
}

// A column that already has values starts to count behind the largest of them: with a 7 in the
// table the next id is 8.
TEST_F(RowIds, AColumnCanBeginToCount) {
  ASSERT_EQ(run("CREATE TABLE t (id integer, n int32)"), GXE_SUCCESS);
  ASSERT_EQ(run("INSERT INTO t VALUES (7, 1)"), GXE_SUCCESS);
  // The refused calls come first, so that the successful one also shows that they have left the
  // column as it was.
  EXPECT_EQ(GX_table_set_autoincrement(handle_, "t", "id", 2), GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_table_set_autoincrement(handle_, "t", "missing", 1), GXE_COLUMN_NOT_FOUND);
  EXPECT_EQ(GX_table_set_autoincrement(handle_, "t", "id", 1), GXE_SUCCESS);
  int32_t next = 0;
  EXPECT_EQ(GX_table_get_next_AutoIncrement_Id(handle_, "t", &next), GXE_SUCCESS);
  EXPECT_EQ(next, 8);
  // The switch goes one way: a column that counts cannot be made to stop.
  EXPECT_EQ(GX_table_set_autoincrement(handle_, "t", "id", 0), GXE_DBMS_UNSUPPORTED);
}

// The column of the ids stays as small as it is in PostgreSQL.
TEST_F(RowIds, CanBeSmall) {
  ASSERT_EQ(run("CREATE TABLE t (id smallint, n int32)"), GXE_SUCCESS);
  ASSERT_EQ(register_table(handle_, "t", "id"), GXE_SUCCESS);
  const char* columns[] = {"n"};
  // The ids start at 1 and have no gaps between two inserts of one stream, so the value of n is
  // also the id to expect.
  for (int32_t n = 1; n < 3; ++n) {
    ASSERT_EQ(GX_stream_insert_table(stream_, "t", 1, columns), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_set_integer(stream_, 1, &n), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    int64_t last = 0;
    EXPECT_EQ(GX_stream_last_inserted_row_id64(stream_, &last), GXE_SUCCESS);
    EXPECT_EQ(last, n);
    ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  }
}

// Other programs give any ids.
TEST_F(RowIds, OfOtherProgramsAreRefusedWithAReason) {
  // Takes the getter and its handle as generic parameters, because connections and streams have
  // different types. Both messages are joined, so that a search does not depend on which of them
  // holds the words.
  const auto reason = [&](auto&& ask, auto* of) {
    GX_ERROR_A error{};
    EXPECT_EQ(ask(of, &error), GXE_SUCCESS);
    return std::string(error.err_msg1) + error.err_msg2;
  };
  ASSERT_EQ(run("CREATE TABLE t (id bigint, n integer)"), GXE_SUCCESS);
  // 5000000000 is above 2147483647, the largest id of 32 bits, so the first registration fails and
  // the one with 64 bits succeeds. The 0 hinders neither of them; it matters only when a row is
  // asked for by its id.
  ASSERT_EQ(run("INSERT INTO t VALUES (0, 1), (5000000000, 1)"), GXE_SUCCESS);
  EXPECT_EQ(register_table(handle_, "t", "id"), GXE_OVERFLOW_32BIT);
  EXPECT_NE(reason(GX_connection_get_ext_error, handle_).find("type 4"), std::string::npos);
  ASSERT_EQ(register_table(handle_, "t", "id", GX_ROWID_ENGINE_64), GXE_SUCCESS);
  const char* columns[] = {"n"};
  // A row with id 0 is in the table, yet 0 is refused as a parameter and not reported as a missing
  // row.
  EXPECT_EQ(GX_stream_fetch_row64(stream_, "t", 0, 1, columns), GXE_INVALID_PARAMETER);
  EXPECT_NE(reason(GX_stream_get_ext_error, stream_).find("begin with 1"), std::string::npos);
}

// Filling a column of UUIDs must give a value to the rows without one and leave those that are
// there. The blank in "my id" also checks that the name is quoted in the SQL.
TEST_F(RowIds, ColumnsOfUuidsAreFilled) {
  ASSERT_EQ(run("CREATE TABLE t (n int32)"), GXE_SUCCESS);
  ASSERT_EQ(run("INSERT INTO t VALUES (1), (2), (3)"), GXE_SUCCESS);
  ASSERT_EQ(GX_table_add_uuid_column(handle_, "t", "my id"), GXE_SUCCESS);
  const std::string mine = "{01234567-89AB-CDEF-0123-456789ABCDEF}";
  ASSERT_EQ(run(("UPDATE t SET \"my id\" = '" + mine + "' WHERE n = 1").c_str()), GXE_SUCCESS);
  // Row 1 has its own value by now, rows 2 and 3 have none. Three distinct values afterwards mean
  // that both were filled, and differently, since count(DISTINCT) leaves out NULL.
  ASSERT_EQ(GX_table_populate_uuid_column(handle_, "t", "my id"), GXE_SUCCESS);
  EXPECT_EQ(first_text("SELECT CAST(count(DISTINCT \"my id\") AS text) FROM t"), "3");
  const auto uuid_of = [&](const char* n) {
    // A UUID in braces has 38 characters: 32 digits, 4 hyphens and 2 braces. The 39th is for the
    // terminating zero.
    char value[39] = "";
    const std::string sql = std::string("SELECT \"my id\" FROM t WHERE n = ") + n;
    EXPECT_EQ(GX_stream_prepare_sql(stream_, sql.c_str()), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_fetch(stream_), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_get_uuid(stream_, 1, value), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
    return std::string(value);
  };
  EXPECT_EQ(uuid_of("1"), mine);
  const std::string uuid = uuid_of("2");
  ASSERT_EQ(uuid.size(), 38u) << uuid;
  // Behind the brace at 0, the eight digits at 1 to 8, a hyphen, four digits at 10 to 13 and a
  // hyphen, position 15 is the version digit. 4 stands for a random UUID.
  EXPECT_EQ(uuid[15], '4');
  EXPECT_EQ(GX_table_populate_uuid_column(handle_, "   ", "my id"), GXE_TABLE_NOT_FOUND);
}

// Another session has kept some for its next rows, which a new counter would give again.
TEST_F(RowIds, StayWithTheirSessionsWhenTheRegistrationIsAltered) {
  ASSERT_EQ(run("CREATE TABLE t (n int32)"), GXE_SUCCESS);
  ASSERT_EQ(register_table(handle_, "t", "id"), GXE_SUCCESS);
  GX_REGINFO* registration = nullptr;
  ASSERT_EQ(GX_reginfo_create(&registration), GXE_SUCCESS);

  GX_STREAM* others = nullptr;
  GX_CONNECTION* other = new_connection();
  ASSERT_EQ(GX_stream_create(other, &others), GXE_SUCCESS);
  // Two rounds are needed: in the first each session gets its ids, in the second it goes on with
  // them after the registration has been altered. When `others` inserts again, two alterations lie
  // between its rows.
  for (int round = 0; round < 2; ++round) {
    for (GX_STREAM* stream : {others, stream_}) {
      const char* columns[] = {"n"};
      ASSERT_EQ(GX_stream_insert_table(stream, "t", 1, columns), GXE_SUCCESS);
      ASSERT_EQ(GX_stream_set_integer(stream, 1, &round), GXE_SUCCESS);
      EXPECT_EQ(GX_stream_execute(stream), GXE_SUCCESS) << round;
      ASSERT_EQ(GX_stream_close(stream, 1), GXE_SUCCESS);
      // The registration is read and written back as it is. Even an alteration that changes
      // nothing must not start the counter again.
      ASSERT_EQ(GX_registration_get_info(handle_, "t", registration), GXE_SUCCESS);
      ASSERT_EQ(GX_registration_alter(handle_, registration), GXE_SUCCESS);
    }
  }
  GX_reginfo_free(registration);
  GX_stream_free(others);
  GX_connection_free(other);
}

// SQLite undoes a change that finds other tables than it was prepared for, and makes it again.
TEST_F(RowIds, AreGivenWhileOthersChangeTables) {
  ASSERT_EQ(run("CREATE TABLE t (n int32)"), GXE_SUCCESS);
  ASSERT_EQ(register_table(handle_, "t", "id"), GXE_SUCCESS);

  GX_CONNECTION* other = new_connection();
  const char* columns[] = {"n"};
  // The insert is defined once and stays open for all 1000 rows, so that the new indexes meet a
  // statement that is already prepared.
  ASSERT_EQ(GX_stream_insert_table(stream_, "t", 1, columns), GXE_SUCCESS);
  for (int32_t n = 1; n <= 1000; ++n) {  // which the server gives a few hundred at a time
    // Makes an index just before the rows 100, 200 and so on to 1000, ten in all. In SQLite this
    // needs the write lock, so stream_ must not hold a transaction open between two rows.
    if (n % 100 == 0)
      ASSERT_EQ(
          GX_table_create_index(other, "t", "n", 0, 1, ("i" + std::to_string(n)).c_str(), nullptr),
          GXE_SUCCESS);
    ASSERT_EQ(GX_stream_set_integer(stream_, 1, &n), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS) << n;
  }
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  GX_connection_free(other);
  // Exactly 1000 shows that a row whose statement was made again is neither lost nor entered
  // twice.
  EXPECT_EQ(first_text("SELECT CAST(count(*) AS text) FROM t"), "1000");
}

// A program that enters a row now and then must not use up the ids of its table.
TEST_F(RowIds, FollowEachOther) {
  KOB_ONLY_SQLITE("PostgreSQL counts them in a sequence, which takes none back");
  // UNIQUE is there so that the value 1, once entered, can be used to provoke a refused row.
  ASSERT_EQ(run("CREATE TABLE t (n int32 UNIQUE)"), GXE_SUCCESS);
  ASSERT_EQ(register_table(handle_, "t", "id"), GXE_SUCCESS);
  static const char* kColumns[] = {"n"};
  int32_t n = 0;
  const auto define = [&] { return GX_stream_insert_table(stream_, "t", 1, kColumns); };
  // Returns the id of the new row or the status of the failure. One number is enough for both, as
  // the failures here are negative and ids begin with 1.
  const auto insert = [&](int32_t value) {
    int32_t id = 0;
    EXPECT_EQ(GX_stream_set_integer(stream_, 1, &value), GXE_SUCCESS);
    const int32_t status = GX_stream_execute(stream_),
                  told = GX_stream_last_inserted_row_id(stream_, &id);
    EXPECT_EQ(told, status ? GXE_OUT_OF_SEQUENCE : GXE_SUCCESS);  // a refused row has no id
    return status ? status : id;
  };
  // Ids 1, 2 and 3 must follow each other although each comes from a new connection, so what a
  // connection has reserved and not used must be given back when it ends.
  for (int32_t id = 1; id <= 3; ++id) {  // a connection for each
    ASSERT_EQ(define(), GXE_SUCCESS);
    EXPECT_EQ(insert(++n), id);
    // Renews handle_ and stream_ while the table stays. The lambdas read the members anew at each
    // call, and n is a local variable, so both work on with the new connection.
    Store::TearDown();
    // An ASSERT that fails inside SetUp() returns only from SetUp(). Without this check the test
    // would go on with a connection that was not made.
    ASSERT_NO_FATAL_FAILURE(Store::SetUp());
  }
  for (int32_t id = 4; id <= 6; ++id) {  // a refused row before each
    ASSERT_EQ(define(), GXE_SUCCESS);
    // The value 1 is in the table since the first loop, so the UNIQUE column refuses it.
    EXPECT_LT(insert(1), 0);
    ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
    ASSERT_EQ(define(), GXE_SUCCESS);
    // The bound allows a refused row to cost an id but not a whole block: at most 8, 10 and 12 for
    // the three rows.
    EXPECT_LE(insert(++n), 2 * id);
    ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  }
  for (int i = 0; i < 3; ++i) {  // an open stream while its transaction is undone
    ASSERT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
    ASSERT_EQ(define(), GXE_SUCCESS);
    insert(++n);
    // The rollback comes before the stream is closed, so the stream still has its reserved ids
    // when the transaction that reserved them is undone.
    ASSERT_EQ(GX_connection_rollback_transaction(handle_), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  }
  ASSERT_EQ(GX_connection_set_transaction_autocommit(handle_, 1), GXE_SUCCESS);
  ASSERT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
  for (int i = 0; i < 3; ++i) {
    ASSERT_EQ(define(), GXE_SUCCESS);
    // Before this loop there were 12 attempts: 3 rows, 3 refused, 3 entered after those and 3
    // rolled back. With these 3 it makes 15, so ids below 30 allow less than two for each attempt.
    EXPECT_LT(insert(++n), 30);
    ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  }
  ASSERT_EQ(GX_connection_commit_transaction(handle_), GXE_SUCCESS);
}

// A column of 32 bits would else be used up by some millions of rows.
TEST_F(RowIds, AreFewForWhoeverAddsOneRowBesideOthers) {
  ASSERT_EQ(run("CREATE TABLE t (n int32)"), GXE_SUCCESS);
  ASSERT_EQ(register_table(handle_, "t", "id"), GXE_SUCCESS);
  GX_CONNECTION* const other = new_connection();
  constexpr int kRounds = 10;
  for (int i = 0; i < kRounds; ++i) {
    GX_STREAM* streams[2] = {};
    // Goes through the array by reference, so that GX_stream_create() fills its elements. Only the
    // first element has the address of the array itself: that stream belongs to handle_, the
    // second to the other connection.
    for (GX_STREAM*& stream : streams) {
      static const char* kColumns[] = {"n"};
      ASSERT_EQ(GX_stream_create(&stream == streams ? handle_ : other, &stream), GXE_SUCCESS);
      ASSERT_EQ(GX_stream_insert_table(stream, "t", 1, kColumns), GXE_SUCCESS);
      ASSERT_EQ(GX_stream_set_integer(stream, 1, &i), GXE_SUCCESS);
      ASSERT_EQ(GX_stream_execute(stream), GXE_SUCCESS);
    }
    // Both streams are freed only after both have entered their row. While the second one gets its
    // id, the first may still hold reserved ones, which is the case that would leave gaps.
    for (GX_STREAM* stream : streams) ASSERT_EQ(GX_stream_free(stream), GXE_SUCCESS);
  }
  // 10 rounds with 2 rows each are 20 rows, and the bound of 200 allows ten ids for each. The ids
  // need not be without gaps here, only few.
  EXPECT_LE(number("SELECT max(id) FROM t"), kRounds * 2 * 10);
  GX_connection_free(other);
}

// Nobody has told the counter of a row that got another id, and the room of a column ends
// somewhere.
TEST_F(RowIds, AreNeitherThoseOfRowsNorTooLarge) {
  ASSERT_EQ(run("CREATE TABLE t (n int32)"), GXE_SUCCESS);
  ASSERT_EQ(register_table(handle_, "t", "id"), GXE_SUCCESS);
  ASSERT_EQ(run("INSERT INTO t (n) VALUES (1)"), GXE_SUCCESS);
  // Moves the row from the id it was given to 1000 without the counter. The next id must then come
  // from the largest one in the table, which makes it 1001.
  ASSERT_EQ(run("UPDATE t SET id = 1000"), GXE_SUCCESS);
  int64_t start = 0, count = 0;
  EXPECT_EQ(GX_table_get_ids64(handle_, "t", 1, &start, &count), GXE_SUCCESS);
  EXPECT_EQ(start, 1001);
  // So many ids do not fit behind 1001 in 32 bits. The refused request must not move the counter:
  // the next call gets 1002.
  EXPECT_EQ(GX_table_get_ids64(handle_, "t", 3'000'000'000, &start, &count), GXE_OVERFLOW_32BIT);
  EXPECT_EQ(GX_table_get_ids64(handle_, "t", 1, &start, &count), GXE_SUCCESS);
  EXPECT_EQ(start, 1002);
  // The row now has the largest id of 32 bits, so nothing is left behind it. The insert below must
  // fail with an overflow and neither wrap around nor look for a gap further down.
  ASSERT_EQ(run("UPDATE t SET id = 2147483647"), GXE_SUCCESS);
  static const char* kColumns[] = {"n"};
  const int32_t n = 2;
  ASSERT_EQ(GX_stream_insert_table(stream_, "t", 1, kColumns), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_set_integer(stream_, 1, &n), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_execute(stream_), GXE_OVERFLOW_32BIT);
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  EXPECT_EQ(first_text("SELECT CAST(count(*) AS text) FROM t"), "1");
}

// A connection has reserved ids for its next rows, and SQL gives some of them to its own.
TEST_F(RowIds, ThatSqlHasTakenAreSkipped) {
  KOB_ONLY_SQLITE("a sequence knows nothing of ids that SQL names itself");
  ASSERT_EQ(run("CREATE TABLE t (n int32)"), GXE_SUCCESS);
  ASSERT_EQ(register_table(handle_, "t", "id"), GXE_SUCCESS);
  GX_CONNECTION* other = new_connection();
  GX_STREAM* rows = nullptr;
  ASSERT_EQ(GX_stream_create(other, &rows), GXE_SUCCESS);
  static const char* kColumns[] = {"n"};
  // Returns the id, or the first status that is not a success. Asking for the id after each row
  // matters in buffered mode too, as it ties the row to an id at once.
  const auto insert = [&] {
    const int32_t n = 1;
    int32_t id = 0, status = GX_stream_set_integer(rows, 1, &n);
    if (!status) status = GX_stream_execute(rows);
    if (!status) status = GX_stream_last_inserted_row_id(rows, &id);
    return status ? status : id;
  };
  ASSERT_EQ(GX_stream_insert_table(rows, "t", 1, kColumns), GXE_SUCCESS);
  EXPECT_EQ(insert(), 1);
  // The connection goes on behind 1, and SQL has taken 2, 3 and 5. Of the next ids only 4 and 6
  // are free, and each insert must find one without reporting the collision.
  ASSERT_EQ(run("INSERT INTO t (id, n) VALUES (2, 0), (3, 0), (5, 0)"), GXE_SUCCESS);
  EXPECT_EQ(insert(), 4);
  EXPECT_EQ(insert(), 6);
  ASSERT_EQ(GX_stream_close(rows, 1), GXE_SUCCESS);

  ASSERT_EQ(run("INSERT INTO t (id, n) VALUES (7, 0), (9, 0)"), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_insert_table(rows, "t", 1, kColumns), GXE_SUCCESS);
  // The same with buffered writes: 7 and 9 are taken, so the rows get 8 and then 10 to 999.
  ASSERT_EQ(GX_stream_set_write_mode(rows, 1), GXE_SUCCESS);
  EXPECT_EQ(insert(), 8);
  for (int32_t id = 10; id < 1000; ++id) EXPECT_EQ(insert(), id);
  EXPECT_EQ(GX_stream_close(rows, 1), GXE_SUCCESS);
  // 999 rows with 999 as the largest id: each id from 1 on was used once, by SQL or by the stream.
  EXPECT_EQ(first_text("SELECT CAST(count(*) AS text) FROM t"), "999");

  // Rows wait in their block, whose ids nobody has asked for.
  const int32_t n = 5;
  ASSERT_EQ(GX_stream_insert_table(rows, "t", 1, kColumns), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_set_write_mode(rows, 1), GXE_SUCCESS);
  for (int i = 0; i < 10; ++i) {
    ASSERT_EQ(GX_stream_set_integer(rows, 1, &n), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_execute(rows), GXE_SUCCESS);
  }
  // The ten rows are still in the buffer and would get the ids 1000 to 1009. SQL takes one from
  // the middle and the last one, so the flush must find others for the rows that collide.
  ASSERT_EQ(run("INSERT INTO t (id, n) VALUES (1002, 0), (1009, 0)"), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_flush_buffered_writes(rows), GXE_SUCCESS);
  int32_t last = 0;
  EXPECT_EQ(GX_stream_last_inserted_row_id(rows, &last), GXE_OUT_OF_SEQUENCE);  // it has another
  EXPECT_EQ(GX_stream_close(rows, 1), GXE_SUCCESS);
  // Only the buffered rows have 5 as n, so this counts them alone: none was dropped with its id.
  EXPECT_EQ(first_text("SELECT CAST(count(*) AS text) FROM t WHERE n = 5"), "10");

  // The row itself is refused: no other id helps.
  ASSERT_EQ(run("CREATE UNIQUE INDEX one ON t (n) WHERE n = 2"), GXE_SUCCESS);
  // The index covers only rows where n is 2, because the other values are in the table many times.
  // The row below breaks this index and not the key, so trying further ids would not end: the
  // error has to come through.
  ASSERT_EQ(run("INSERT INTO t (n) VALUES (2)"), GXE_SUCCESS);
  const int32_t two = 2;
  ASSERT_EQ(GX_stream_insert_table(rows, "t", 1, kColumns), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_set_integer(rows, 1, &two), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_execute(rows), GXE_DBMS_ERROR);
  GX_stream_free(rows);
  GX_connection_free(other);
}

// A row that only a state has keeps the id that a caller has chosen for it, though it was reserved.
TEST_F(RowIds, OfStatesAreNotGivenAgain) {
  ASSERT_EQ(run("CREATE TABLE t (n int32)"), GXE_SUCCESS);
  ASSERT_EQ(register_table(handle_, "t", "id", GX_ROWID_ENGINE, true), GXE_SUCCESS);
  GX_STATEINFO* state = nullptr;
  ASSERT_EQ(GX_stateinfo_create(&state), GXE_SUCCESS);
  // The same structure is passed in and out, so that `state` describes the new state afterwards.
  // It lives apart from the connection, and its state_id is used again after the connection has
  // been renewed.
  ASSERT_EQ(GX_state_new_edit64(handle_, state, 0, state), GXE_SUCCESS);
  // The order of the columns makes the choice: with count 1 only n is named and the id is given by
  // the table, with count 2 the caller's value goes into both columns.
  const auto insert = [&](int16_t count, int32_t id) {
    static const char* kColumns[] = {"n", "id"};
    EXPECT_EQ(GX_stream_set_state64(stream_, state->state_id, -1, 0), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_insert_table(stream_, "t", count, kColumns), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_set_integer(stream_, 1, &id), GXE_SUCCESS);
    if (count > 1) EXPECT_EQ(GX_stream_set_integer(stream_, 2, &id), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    int32_t given = id;
    // Only a row that had its id given is asked for it; for the others the id is the one that was
    // passed in.
    if (count == 1) EXPECT_EQ(GX_stream_last_inserted_row_id(stream_, &given), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
    return given;
  };
  EXPECT_EQ(insert(1, 0), 1);
  // 3 lies behind the 1 just given, so this connection may hold it in reserve. The row after the
  // new connection must get an id above 3.
  EXPECT_EQ(insert(2, 3), 3);
  Store::TearDown();
  ASSERT_NO_FATAL_FAILURE(Store::SetUp());
  const int32_t last = insert(1, 0);
  EXPECT_GT(last, 3);
  // Other programs "repair" the counter by the rows that they see in the table.
  if (kob::test::TestStore::is_sqlite())
    EXPECT_EQ(run("UPDATE sqlite_sequence SET seq = (SELECT count(*) FROM t) WHERE name = 't'"), 0);
  // The rows written at the state are not among those that count(*) finds in t, so the counter has
  // been set too low. The next id must still be larger than the last one given.
  EXPECT_GT(insert(1, 0), last);
  GX_stateinfo_free(state);
}

// Who moves a table takes the ids of its rows along, and goes on with other programs.
TEST_F(RowIds, GoOnBehindThoseThatClientsGive) {
  ASSERT_EQ(run("CREATE TABLE t (n int32)"), GXE_SUCCESS);
  ASSERT_EQ(register_table(handle_, "t", "id"), GXE_SUCCESS);
  int32_t id = 1000;
  // Leaves id one behind the last row written: the first write(1) enters 1010 and leaves 1011.
  // expect_next() may then use up 1011, and the step of 10 at the start keeps the next rows clear
  // of it.
  const auto write = [&](int rows) {
    for (id += 10; rows > 0; --rows, ++id) {
      ASSERT_EQ(GX_stream_set_integer(stream_, 1, &id), GXE_SUCCESS);
      ASSERT_EQ(GX_stream_set_integer(stream_, 2, &id), GXE_SUCCESS);
      ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    }
  };
  // Other programs give no id: the next row has one behind those that are there.
  const auto expect_next = [&](const char* when) {
    if (kob::test::TestStore::is_sqlite()) return;
    // The INSERT runs outside the library and gets its id from the sequence, so it shows whether
    // the sequence was moved behind the ids that the stream has written.
    EXPECT_EQ(store_.psql("INSERT INTO t (n) VALUES (0) RETURNING id"), std::to_string(id)) << when;
  };
  const char* columns[] = {"id", "n"};
  // Goes through single rows and bulk copies, each with 1, 4 and 300 rows. With copies the
  // sequence must be right after the flush already, and again after more rows on the same stream
  // and its close.
  for (const bool copies : {false, true}) {
    for (const int rows : {1, 4, 300}) {
      ASSERT_EQ(GX_stream_insert_table(stream_, "t", 2, columns), GXE_SUCCESS);
      ASSERT_EQ(GX_stream_set_write_mode(stream_, copies), GXE_SUCCESS);
      if (copies) ASSERT_EQ(GX_stream_set_bulk_copy_mode(stream_, 1), GXE_SUCCESS);
      write(rows);
      if (copies) {
        ASSERT_EQ(GX_stream_flush_buffered_writes(stream_), GXE_SUCCESS);
        expect_next("flushed");
        write(rows);
      }
      ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
      expect_next("closed");
    }
  }
  // The stream stays open.
  ASSERT_EQ(GX_stream_insert_table(stream_, "t", 2, columns), GXE_SUCCESS);
  ASSERT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
  write(1);
  // Nothing closes the stream here: the commit alone must bring the sequence up to the new row.
  ASSERT_EQ(GX_connection_commit_transaction(handle_), GXE_SUCCESS);
  expect_next("committed");
  write(1);
  Store::TearDown();
  // Asked before SetUp() makes a new connection, so it is the end of the old one, with its stream
  // still open, that must have moved the sequence.
  expect_next("gone");
  ASSERT_NO_FATAL_FAILURE(Store::SetUp());

  // A row that is refused takes no ids from the others.
  const int32_t last = INT32_MAX, taken = 1010;
  ASSERT_EQ(GX_stream_insert_table(stream_, "t", 2, columns), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_set_write_mode(stream_, 1), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_set_bulk_copy_mode(stream_, 1), GXE_SUCCESS);
  for (const int32_t refused : {last, taken}) {
    ASSERT_EQ(GX_stream_set_integer(stream_, 1, &refused), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_set_integer(stream_, 2, &refused), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  }
  // Both rows only wait in the buffer, so their executes succeed and the duplicate shows when the
  // stream is closed.
  EXPECT_NE(GX_stream_close(stream_, 1), GXE_SUCCESS);
  // The check after "gone" has used up the value of id, and no write() has added its step since
  // then.
  ++id;
  expect_next("refused");
}

// A busy table has more rows in its life than 32 bits have ids.
TEST_F(RowIds, HaveTheRoomThatIsRegistered) {
  if (kob::test::TestStore::is_sqlite()) GTEST_SKIP() << "its ids have 64 bits";
  // Tells the type of the column and whether its sequence reaches beyond 1e10, which lies between
  // the limits of 32 and 64 bits: "integer false" or "bigint true". Both have to be widened, as
  // the smaller one sets the limit.
  const auto width = [&](const char* table) {
    return store_.psql(
        "SELECT format_type(atttypid, NULL) || ' ' || (SELECT seqmax > 1e10 FROM "
        "pg_sequence WHERE seqrelid = pg_get_serial_sequence('" +
        std::string(table) +
        "', 'id')::regclass) FROM pg_attribute WHERE attrelid "
        "= '" +
        table + "'::regclass AND attname = 'id'");
  };
  // Each table starts from another state: without an id, with a serial, with an identity, with
  // plain numbers and a NULL, and with partitions. Registered with 64 bits, all must end up with a
  // wide column and a wide sequence.
  store_.psql(
      "CREATE TABLE fresh (n int); CREATE TABLE served (id serial PRIMARY KEY, n int); CREATE "
      "TABLE counted (id int GENERATED BY DEFAULT AS IDENTITY PRIMARY KEY); CREATE TABLE plain (id "
      "int, n int); INSERT INTO plain VALUES (7, 1), (NULL, 2); CREATE TABLE parts (id serial, n "
      "int) PARTITION BY LIST (n); CREATE TABLE part PARTITION OF parts DEFAULT");
  for (const char* table : {"fresh", "served", "counted", "plain", "parts"}) {
    ASSERT_EQ(register_table(handle_, table, "id", GX_ROWID_ENGINE_64), GXE_SUCCESS) << table;
    EXPECT_EQ(width(table), "bigint true") << table;
  }
  // Later, by both functions, also where there are edits and a history.
  for (const char* table : {"a", "b", "c"}) {
    store_.psql("CREATE TABLE " + std::string(table) + " (id serial PRIMARY KEY, n int)");
    // Registers with 32 bits first, and only "c" with the edits and the history. The check below
    // makes sure that there is something left to widen.
    ASSERT_EQ(register_table(handle_, table, "id", GX_ROWID_ENGINE, *table == 'c'), GXE_SUCCESS);
    EXPECT_EQ(width(table), "integer false");
    GX_REGINFO* registration = nullptr;
    ASSERT_EQ(GX_reginfo_create(&registration), GXE_SUCCESS);
    ASSERT_EQ(GX_registration_get_info(handle_, table, registration), GXE_SUCCESS);
    // "a" is widened by altering its column, "b" and "c" by altering their registration. Either
    // way must change the column and the sequence together.
    if (*table != 'a') {
      ASSERT_EQ(GX_reginfo_set_rowid_column(registration, "id", GX_ROWID_ENGINE_64), GXE_SUCCESS);
      EXPECT_EQ(GX_registration_alter(handle_, registration), GXE_SUCCESS);
    } else {
      GX_COLUMNINFO** columns = nullptr;
      int16_t count = 0;
      ASSERT_EQ(GX_table_get_column_list(handle_, table, &columns, &count), GXE_SUCCESS);
      ASSERT_EQ(count, 2);
      ASSERT_EQ(GX_columninfo_set_type(columns[0], GX_INT64_TYPE), GXE_SUCCESS);
      EXPECT_EQ(GX_table_alter_column(handle_, table, columns[0]), GXE_SUCCESS);
      GX_table_free_column_list(count, columns);
    }
    GX_reginfo_free(registration);
    EXPECT_EQ(width(table), "bigint true") << table;
  }
}

// SQLite has ids of its own beside a key that is no INTEGER PRIMARY KEY.
TEST_F(RowIds, AreThoseOfTheKeyOrOfNoRow) {
  const char* columns[] = {"n"};
  // Closes the stream whatever the status, so that the next call can define it anew after a
  // refusal. fetch() does the same.
  const auto change = [&] {
    const int32_t n = 20;
    int32_t status = GX_stream_set_row64(stream_, "t", 2, 1, columns);
    if (!status) status = GX_stream_set_integer(stream_, 1, &n);
    if (!status) status = GX_stream_execute(stream_);
    GX_stream_close(stream_, 1);
    return status;
  };
  const auto fetch = [&] {
    int32_t n = 0, status = GX_stream_fetch_row64(stream_, "t", 2, 1, columns);
    if (!status) status = GX_stream_get_integer(stream_, 1, &n);
    GX_stream_close(stream_, 1);
    return status ? status : n;
  };
  // In SQLite only a column declared INTEGER PRIMARY KEY is the rowid itself. The three tables
  // below have a hidden rowid beside id, so without a registration it is unclear which of the two
  // is meant.
  const int32_t refused =
      kob::test::TestStore::is_sqlite() ? GXE_INVALID_ROW_ID_COLUMN : GXE_SUCCESS;
  for (const char* key : {"id bigint PRIMARY KEY, n int32", "id int32, n int32, PRIMARY KEY (id)",
                          "id bigint NOT NULL UNIQUE, n int32"}) {
    ASSERT_EQ(run((std::string("CREATE TABLE t (") + key + ")").c_str()), GXE_SUCCESS);
    // The order sets the rowids apart from the ids: rowid 2 is the row with id 5, and rowid 1 the
    // one with id 9. Going by the rowid would change or delete the wrong row.
    ASSERT_EQ(run("INSERT INTO t VALUES (9, 9), (5, 5), (2, 2), (1, 1)"), GXE_SUCCESS);
    EXPECT_EQ(change(), refused) << key;
    EXPECT_EQ(fetch(), refused ? refused : 20) << key;
    EXPECT_EQ(GX_stream_delete_row64(stream_, "t", 1), refused) << key;
    // If all was refused, the four rows are untouched. Otherwise row 2 has 20 as n and row 1 is
    // gone, which leaves 9 and 5.
    EXPECT_EQ(number("SELECT count(*) FROM t WHERE id = n"), refused ? 4 : 2) << key;
    char name[] = "some", table[] = "t";
    int32_t log = 0;
    ASSERT_EQ(GX_log_open(handle_, name, table, GX_LOGFILE_WRITE, GX_LOGFILE_TEMPORARY, &log), 0);
    EXPECT_EQ(GX_log_add_id64(handle_, log, 5), refused) << key;
    EXPECT_EQ(GX_log_close(handle_, log), GXE_SUCCESS);
    // The registration names the column, so the same change now goes to the row with id 2 and no
    // longer to a rowid.
    ASSERT_EQ(register_table(handle_, "t", "id", GX_ROWID_USER_64), GXE_SUCCESS) << key;
    EXPECT_EQ(change(), GXE_SUCCESS) << key;
    EXPECT_EQ(fetch(), 20) << key;
    EXPECT_EQ(number("SELECT id FROM t WHERE n = 20"), 2) << key;
    ASSERT_EQ(run("DROP TABLE t"), GXE_SUCCESS);
  }
  // A key of texts is for nobody's ids.
  KOB_ONLY_SQLITE("which alone has ids for a table without a key of numbers");
  ASSERT_EQ(run("CREATE TABLE t (id varchar(9) PRIMARY KEY, n int32)"), GXE_SUCCESS);
  ASSERT_EQ(run("INSERT INTO t VALUES ('a', 1), ('b', 2)"), GXE_SUCCESS);
  // Without a key of numbers the rowid is the only id there is: 2 finds the row that was entered
  // second.
  EXPECT_EQ(fetch(), 2);
}

// The table is replaced behind the library's back by ones whose rowids differ from the ids.
// Changes must go by the registered column, and be refused where that cannot name one row.
TEST_F(RowIds, AreThoseOfTheColumnInATableThatOthersHaveMadeAnew) {
  KOB_ONLY_SQLITE("in PostgreSQL the column has no ids beside it");
  const char* columns[] = {"n"};
  // Works with a connection of plain SQLite, so that nothing tells the library of the change. An
  // ASSERT here leaves only the lambda, not the test.
  const auto make_anew = [&](const char* sql) {
    sqlite3* other = nullptr;
    ASSERT_EQ(sqlite3_open(path_.c_str(), &other), SQLITE_OK);
    EXPECT_EQ(sqlite3_exec(other, sql, nullptr, nullptr, nullptr), SQLITE_OK) << sql;
    sqlite3_close(other);
  };
  ASSERT_EQ(run("CREATE TABLE t (id INTEGER PRIMARY KEY, n int32)"), GXE_SUCCESS);
  ASSERT_EQ(run("INSERT INTO t VALUES (1, 1), (2, 2), (3, 3), (4, 4), (5, 5)"), GXE_SUCCESS);
  ASSERT_EQ(register_table(handle_, "t", "id"), GXE_SUCCESS);
  // CREATE TABLE AS copies no key, and without row 2 the rowids 1 to 4 belong to the ids 1, 3, 4
  // and 5: rowid 3 would be the row with id 4. The second script has a key that is not the rowid,
  // and turns the order round.
  for (const char* sql : {"CREATE TABLE new AS SELECT * FROM t WHERE id <> 2; DROP TABLE t; ALTER "
                          "TABLE new RENAME TO t",
                          "CREATE TABLE new (id bigint PRIMARY KEY, n int32); INSERT INTO new "
                          "SELECT * FROM t ORDER BY id DESC; DROP TABLE t; ALTER TABLE new RENAME "
                          "TO t"}) {
    make_anew(sql);
    const int32_t n = 30;
    ASSERT_EQ(GX_stream_set_row64(stream_, "t", 3, 1, columns), GXE_SUCCESS) << sql;
    ASSERT_EQ(GX_stream_set_integer(stream_, 1, &n), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
    EXPECT_EQ(number("SELECT id FROM t WHERE n = 30"), 3) << sql;
    // Puts back n = id, on which the next round and the counts below rely.
    ASSERT_EQ(run("UPDATE t SET n = 3 WHERE id = 3"), GXE_SUCCESS);
  }
  EXPECT_EQ(GX_stream_delete_row64(stream_, "t", 4), GXE_SUCCESS);
  // Of the ids 1, 3, 4 and 5 only 4 is gone, and the other three still have n equal to their id.
  EXPECT_EQ(number("SELECT count(*) FROM t WHERE id = n"), 3);
  // The registration goes with the new table when that gets another name.
  make_anew("ALTER TABLE t RENAME TO u");
  // The first statement through the library after the rename. The registry is looked at only
  // afterwards.
  EXPECT_EQ(run("INSERT INTO u (n) VALUES (6)"), GXE_SUCCESS);
  EXPECT_EQ(number("SELECT count(*) FROM kob_registry WHERE table_name = 'u'"), 1);
  make_anew("ALTER TABLE u RENAME TO t");
  EXPECT_EQ(run("DELETE FROM t WHERE n = 6"), GXE_SUCCESS);
  // Beside a key of others the rows are still found by their ids, and not changed.
  make_anew(
      "CREATE TABLE new (fid INTEGER PRIMARY KEY, id int32, n int32); INSERT INTO new (id, n) "
      "SELECT id, n FROM t ORDER BY id DESC; DROP TABLE t; ALTER TABLE new RENAME TO t");
  int32_t n = 0, log = 0;
  // The rows went in with their ids descending, so id 5 has 1 as fid, and no row has 5. Reading
  // and logging must go by id, while the delete further down is refused.
  EXPECT_EQ(GX_stream_fetch_row64(stream_, "t", 5, 1, columns), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_get_integer(stream_, 1, &n), GXE_SUCCESS);
  EXPECT_EQ(n, 5);
  GX_stream_close(stream_, 1);
  char name[] = "some", table[] = "t";
  ASSERT_EQ(GX_log_open(handle_, name, table, GX_LOGFILE_WRITE, GX_LOGFILE_TEMPORARY, &log), 0);
  EXPECT_EQ(GX_log_add_id64(handle_, log, 5), GXE_SUCCESS);
  EXPECT_EQ(GX_log_close(handle_, log), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_delete_row64(stream_, "t", 1), GXE_INVALID_ROW_ID_COLUMN);
  // Twice the same: nobody can tell which of them a client means.
  make_anew(
      "CREATE TABLE new AS SELECT 1 AS id, n FROM t; DROP TABLE t; ALTER TABLE new RENAME TO t");
  EXPECT_EQ(GX_stream_delete_row64(stream_, "t", 1), GXE_INVALID_ROW_ID_COLUMN);
  // All three rows have 1 as id, and none of them may be gone after the refused delete.
  EXPECT_EQ(number("SELECT count(*) FROM t"), 3);
}

// A table with versions has them, and nobody looks for it anew at each row.
TEST_F(RowIds, CostNothingWhereSingleRowsAreDeletedAtAState) {
  KOB_ONLY_SQLITE("which goes through all tables");
  GX_STATEINFO* state = nullptr;
  ASSERT_EQ(GX_stateinfo_create(&state), GXE_SUCCESS);
  // Makes a table of 300 rows with versions and a state of its own, and measures only the
  // deletions. std::clock() counts processor time, and the single transaction keeps 300 commits
  // out of it.
  const auto time_of_deletions = [&](const std::string& table) {
    EXPECT_EQ(run(("CREATE TABLE " + table + " (name text)").c_str()), GXE_SUCCESS);
    EXPECT_EQ(run(("WITH RECURSIVE r (i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM r WHERE i < 300) "
                   "INSERT INTO " +
                   table + " SELECT i FROM r")
                      .c_str()),
              GXE_SUCCESS);
    EXPECT_EQ(register_table(handle_, table.c_str(), "id", GX_ROWID_ENGINE, true), GXE_SUCCESS);
    EXPECT_EQ(GX_state_new_edit64(handle_, state, 0, state), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_set_state64(stream_, state->state_id, -1, 0), GXE_SUCCESS);
    EXPECT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
    const std::clock_t start = std::clock();
    for (int64_t id = 1; id <= 300; ++id)
      EXPECT_EQ(GX_stream_delete_row64(stream_, table.c_str(), id), GXE_SUCCESS);
    const std::clock_t time = std::clock() - start;
    EXPECT_EQ(GX_connection_commit_transaction(handle_), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
    return time;
  };
  const std::clock_t usual = time_of_deletions("few");
  // SQLite stores the text of each CREATE TABLE in its schema, with the remark inside. 2000 tables
  // make about 7 MB, so a search through the schema at each deleted row would show in the time.
  const std::string remark = " /*" + std::string(3500, 'x') + "*/);";  // each fills a page
  std::string tables = "BEGIN;";
  for (int i = 0; i < 2000; ++i) tables += "CREATE TABLE t" + std::to_string(i) + " (id" + remark;
  // sizeof counts the terminating zero, so less 1 it is the length of the prefix, and what remains
  // of the instance is the path of the database.
  kob::test::run_elsewhere(store_.instance().substr(sizeof "kob:sqlite:" - 1), tables + "COMMIT");
  // The first measurement was made before the 2000 tables existed. Twice its time leaves room for
  // noise, but not for going through all tables 300 times.
  EXPECT_LT(time_of_deletions("many"), 2 * usual);
  GX_stateinfo_free(state);
}

}  // namespace
