// What other programs do to tables of a PostgreSQL database holds for the very next call.
#include <gmock/gmock.h>

#include <chrono>
#include <cstring>
#include <functional>
#include <future>
#include <set>
#include <string>
#include <thread>
#include <utility>

#include "kob/layer.h"
#include "kob/shape_properties.h"
#include "tests/support/archive.h"
#include "tests/support/sleeper.h"
#include "tests/support/store.h"
#include "tests/support/users.h"

namespace {

// Changes tables from outside the tested connection, through store_.psql or a Sleeper that keeps a
// transaction open for a while, and then checks what the next call on handle_ or stream_ makes of
// it. Statuses, column types and values are compared with what the database holds after the
// change, not with what the connection learned before. Most tests first make a table known, then
// alter, rename or drop it, and then ask again, several of them both inside and outside a
// transaction. Where a Sleeper holds locks, the call under test has to wait for its COMMIT. As the
// tests share one thread with the SQL they send, a lock left behind by handle_ would block the
// next psql call for good.
class PostgresqlChanges : public kob::test::Store {
 protected:
  void SetUp() override {
    Store::SetUp();
    store_.psql("CREATE TABLE t (id integer PRIMARY KEY, a integer); INSERT INTO t VALUES (1, 5)");
  }
  // Returns the status of the creation instead of expecting 0, since one caller wants
  // GXE_LAYER_EXISTS. The coordref is freed whatever the status is.
  int32_t create_layer() {
    GX_LAYERINFO layer{};
    // Four bytes are the three letters and the terminating zero.
    memcpy(layer.tag, "LaY", 4);
    layer.eflags = GX_POINT_TYPE_MASK;
    // The copy of a string_view writes no terminator, so the end of both names comes from the
    // zeros of layer{}.
    std::u16string_view(u"t").copy(layer.table, 159);
    std::u16string_view(u"shape").copy(layer.spatial_column, 127);
    EXPECT_EQ(GX_coordref_create(&layer.coordref), 0);
    const int32_t status = GX_layer_create(handle_, &layer, 0, 0);
    GX_coordref_free(layer.coordref);
    return status;
  }
  // "a 2 b 5 | 0": the columns with their types, and what became of the first row.
  std::string read() {
    // The stream must have its statement already, from a prepare or a query. If the count can't be
    // had it stays 0, and only "| " and the status are told.
    int16_t count = 0;
    GX_stream_num_result_columns(stream_, &count);
    std::string told;
    for (int16_t i = 1; i <= count; ++i) {
      GX_COLUMN_DEF_A column{};
      EXPECT_EQ(GX_stream_describe_column(stream_, i, &column), 0);
      told += std::string(column.column_name) + " " + std::to_string(column.kob_type) + " ";
    }
    // The columns were described before this, so their types can't come from the result. The
    // stream is closed on failure too, which leaves it ready for the next statement.
    int32_t status = GX_stream_execute(stream_);
    if (!status) status = GX_stream_fetch(stream_);
    GX_stream_close(stream_, 1);
    return told + "| " + std::to_string(status);
  }
  std::string read_all() {
    EXPECT_EQ(GX_stream_prepare_sql(stream_, "SELECT * FROM t"), 0);
    return read();
  }
  // Names the table and column and leaves the SQL to the library, unlike read_all. A query that
  // fails gives the bare status without "| ", so it can't be mistaken for a failure to execute or
  // fetch.
  std::string read_column(const char* column) {
    char table[] = "t";
    char* tables[] = {table};
    const GX_SQL_CONSTRUCT_A construct{1, tables, nullptr};
    if (int32_t status = GX_stream_query(stream_, 1, &column, &construct))
      return std::to_string(status);
    return read();
  }
};

TEST_F(PostgresqlChanges, ToColumnsAreKnownAtOnce) {
  // Each change builds on the one before, so the order matters: a becomes text (2 turns into 5),
  // moves to b, and a new a of type 4 comes behind it, which gives "id 2 b 5 a 4". "SELECT 1"
  // changes nothing and shows the starting point.
  const struct {
    const char *change, *column, *told, *all;
  } kCases[] = {
      {"SELECT 1", "a", "a 2 | 0", "id 2 a 2 | 0"},
      {"ALTER TABLE t ALTER a TYPE text", "a", "a 5 | 0", "id 2 a 5 | 0"},
      {"ALTER TABLE t RENAME a TO b", "b", "b 5 | 0", "id 2 b 5 | 0"},
      {"ALTER TABLE t ADD a double precision", "a", "a 4 | 0", "id 2 b 5 a 4 | 0"},
      {"ALTER TABLE t DROP b", "a", "a 4 | 0", "id 2 a 4 | 0"},
      {"DROP TABLE t; CREATE TABLE t AS SELECT 7 AS a", "a", "a 2 | 0", "a 2 | 0"},
  };
  for (const bool in_transaction : {false, true}) {
    for (const auto& c : kCases) {
      SCOPED_TRACE(c.change);
      // The transaction is open before the change but has not touched t yet. Had it read t, its
      // lock would keep the ALTER of the other session waiting forever.
      if (in_transaction) ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
      store_.psql(c.change);
      EXPECT_EQ(read_column(c.column), c.told);
      EXPECT_EQ(read_all(), c.all);
      // Ends the locks that the two reads took, or the change of the next case could not get at
      // the table.
      if (in_transaction) ASSERT_EQ(GX_connection_commit_transaction(handle_), 0);
    }
    // Gives the second pass the columns that the first one started with.
    store_.psql(
        "DROP TABLE t; CREATE TABLE t (id integer, a integer); INSERT INTO t VALUES (1, 5)");
  }
}

// SQL of a client waits for whoever changes what it reads, and for nobody at a table that only has
// the same name.
TEST_F(PostgresqlChanges, ToTablesAreAwaitedBySqlThatReadsThem) {
  store_.psql("CREATE SCHEMA other; CREATE TABLE other.t AS SELECT 7 AS b");
  const auto read_other = [&] {
    EXPECT_EQ(GX_stream_prepare_sql(stream_, "SELECT max(b) AS b FROM other.t"), 0);
    return read();
  };
  // Both statements run several times before the change, so that they are well known when it
  // comes.
  for (int i = 0; i < 5; ++i, std::this_thread::sleep_for(std::chrono::milliseconds(1))) {
    EXPECT_EQ(read_all(), "id 2 a 2 | 0");
    EXPECT_EQ(read_other(), "b 2 | 0");
  }
  // ALTER TABLE locks t exclusively until the COMMIT a second later. The table other.t is not
  // locked.
  const kob::test::Sleeper other(store_,
                                 "BEGIN; ALTER TABLE t ADD c integer; SELECT pg_sleep(1); COMMIT");
  ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
  EXPECT_EQ(read_other(), "b 2 | 0");
  // Proves that read_other didn't wait: had it done so, the sleep would be over and the count 0.
  EXPECT_EQ(store_.psql("SELECT count(*) FROM pg_stat_activity WHERE datname = current_database() "
                        "AND wait_event = 'PgSleep'"),
            "1");
  // This one does wait for the COMMIT, and then has to show the new column c although its own
  // transaction began earlier.
  EXPECT_EQ(read_all(), "id 2 a 2 c 2 | 0");
  EXPECT_EQ(GX_connection_commit_transaction(handle_), 0);
}

// What is known of a table is only asked about with the statement that needs it (on_trust).
TEST_F(PostgresqlChanges, ToTheTableOfARowAreKnownAtOnce) {
  // Folds three outcomes into one number: the status if the row can't be fetched, the integer
  // itself, or 1000 more for a text, so "5" gives 1005. The stream is closed first because the
  // fetch before left it open.
  const auto fetch = [&](const char* column) {
    GX_stream_close(stream_, 1);
    if (int32_t status = GX_stream_fetch_row(stream_, "t", 1, 1, &column)) return status;
    GX_COLUMN_DEF_A told{};
    EXPECT_EQ(GX_stream_describe_column(stream_, 1, &told), 0);
    if (told.kob_type == GX_INT32_TYPE) {
      int32_t value = 0;
      EXPECT_EQ(GX_stream_get_integer(stream_, 1, &value), 0);
      return value;
    }
    char text[20] = "";
    EXPECT_EQ(GX_stream_get_string(stream_, 1, text), 0);
    return 1000 + std::atoi(text);
  };
  // The cases form a chain. While near.t exists it hides the t of public, hence 7, and once it is
  // dropped the same name leads back to the 6. The last cases leave t with a key and an integer a
  // of 5, just as the first one finds it, so the chain can run twice.
  const struct {
    const char *change, *column;
    int32_t result;  // a text is 1000 more than its number
  } kCases[] = {
      {"ALTER TABLE t ALTER a TYPE text", "a", 1005},
      {"ALTER TABLE t RENAME a TO b; ALTER TABLE t ADD a integer DEFAULT 6", "a", 6},
      {"CREATE TABLE near.t (id integer PRIMARY KEY, b integer); INSERT INTO near.t VALUES (1, 7)",
       "b", 7},
      {"DROP TABLE near.t; ALTER TABLE t DROP b", "a", 6},
      {"DROP TABLE t", "a", GXE_TABLE_NOT_FOUND},
      {"CREATE TABLE t (id integer, a integer); INSERT INTO t VALUES (1, 5)", "a",
       GXE_INVALID_ROW_ID_COLUMN},
      {"ALTER TABLE t ADD PRIMARY KEY (id)", "a", 5},
      {"REVOKE ALL ON t FROM CURRENT_USER", "a", 5},  // a superuser reads it all the same
  };
  store_.psql("CREATE SCHEMA near; CREATE TABLE mine (n integer)");
  // Holds for the session of handle_ alone. The schema near is still empty, so t is found in
  // public at first.
  ASSERT_EQ(run("SET search_path = near, public"), 0);
  for (const bool in_transaction : {false, true})
    for (const auto& c : kCases) {
      SCOPED_TRACE(c.change);
      // Makes the table known before it changes. The results are ignored because some of these
      // fetches must fail, such as that of a from near.t, which has only id and b.
      for (int i = 0; i < 3; ++i) fetch("a");
      GX_stream_close(stream_, 1);
      // What was done before the change stays.
      if (in_transaction) ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
      // This row is the witness: if a later fetch that fails were to undo the transaction, the row
      // would be missing from the final count.
      EXPECT_EQ(run("INSERT INTO mine VALUES (1)"), 0);
      store_.psql(c.change);
      // The second call has to give the same as the first. After an error that aborted the
      // transaction PostgreSQL would refuse it, so a missing table must be reported without that.
      for (int i = 0; i < 2; ++i) EXPECT_EQ(fetch(c.column), c.result);
      if (in_transaction) ASSERT_EQ(GX_connection_commit_transaction(handle_), 0);
    }
  // Eight cases in two passes make 16 rows, none of them lost.
  EXPECT_EQ(store_.psql("SELECT count(*) FROM mine"), "16");
}

// Whether he is there already, and asks by a name or by a number.
TEST_F(PostgresqlChanges, ToNamesAreKnownToWhoeverAsksNext) {
  ASSERT_EQ(register_table(handle_, "t", "id", GX_ROWID_USER), 0);
  store_.psql("CREATE TABLE p (id integer)");
  ASSERT_EQ(GX_table_set_comment(handle_, u"p", u"hers"), 0);
  GX_REGINFO* registration = nullptr;
  ASSERT_EQ(GX_reginfo_create(&registration), 0);
  // The first pass renames and asks through a connection opened afterwards, the second renames
  // back and asks through handle_, which was there all along.
  for (const bool is_new : {true, false}) {
    SCOPED_TRACE(is_new);
    // In both directions one table has to leave the name t before the other can take it.
    store_.psql(is_new ? "ALTER TABLE t RENAME id TO nr; ALTER TABLE t RENAME TO u; ALTER TABLE p "
                         "RENAME TO t"
                       : "ALTER TABLE u RENAME nr TO id; ALTER TABLE t RENAME TO p; ALTER TABLE u "
                         "RENAME TO t");
    GX_CONNECTION* const user = is_new ? new_connection() : handle_;
    char table[420] = "", ids[130] = "";
    int32_t type = 0;
    EXPECT_EQ(GX_registration_get_info_by_id(user, 1, registration), 0);
    EXPECT_EQ(GX_reginfo_get_table_name(registration, table), 0);
    EXPECT_EQ(GX_reginfo_get_rowid_column(registration, ids, &type), 0);
    EXPECT_STREQ(table, is_new ? "u" : "t");
    EXPECT_STREQ(ids, is_new ? "nr" : "id");
    WChar comment[300] = u"";
    // The comment was given to p and goes with that table, so it is found under t after the first
    // exchange and under p after the second.
    EXPECT_EQ(GX_table_get_comment(user, is_new ? u"t" : u"p", comment), 0);
    EXPECT_EQ(std::u16string(comment), u"hers");
    if (is_new) GX_connection_free(user);
  }
  // With its table gone, number 1 must no longer lead to a registration, although another table
  // had the name t in between.
  store_.psql("DROP TABLE t");
  GX_CONNECTION* const user = new_connection();
  EXPECT_EQ(GX_registration_get_info_by_id(user, 1, registration), GXE_TABLE_NOT_REGISTERED);
  GX_connection_free(user);
  GX_reginfo_free(registration);
}

// He who has read the table first may leave his transaction open while he edits.
TEST_F(PostgresqlChanges, ToNamesKeepNobodyFromATable) {
  ASSERT_EQ(register_table(handle_, "t", "id", GX_ROWID_USER), 0);
  GX_CONNECTION* const other = new_connection();
  GX_STREAM* others = nullptr;
  ASSERT_EQ(GX_stream_create(other, &others), 0);
  // Closes the stream even after a failure, so that the next fetch starts afresh.
  const auto read = [](GX_STREAM* stream, const char* table) {
    const char* column = "a";
    const int32_t status = GX_stream_fetch_row(stream, table, 1, 1, &column);
    GX_stream_close(stream, 1);
    return status;
  };
  for (GX_STREAM* stream : {stream_, others}) EXPECT_EQ(read(stream, "t"), 0);
  store_.psql("ALTER TABLE t RENAME TO u");
  ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
  // The first read runs in the open transaction of handle_, the second on the other connection. If
  // the first kept a lock that the second needs, this loop would never end, since the commit only
  // comes after it.
  for (GX_STREAM* stream : {stream_, others}) EXPECT_EQ(read(stream, "u"), 0);
  EXPECT_EQ(GX_connection_commit_transaction(handle_), 0);
  GX_stream_free(others);
  GX_connection_free(other);
}

// Leaves its transaction open: whoever uses it must add the COMMIT. The name x is needed in
// between, as two tables of a schema can't share a name. Both tables stay locked exclusively until
// the end.
constexpr char kExchange[] =
    "BEGIN; ALTER TABLE t RENAME TO x; ALTER TABLE u RENAME TO t; ALTER TABLE x RENAME TO u; ";

// Who writes waits for whoever exchanges tables just now, and goes by what has the name then.
TEST_F(PostgresqlChanges, ToNamesAreAwaitedByWhoeverWrites) {
  // Where one has its ids the other has those of another row.
  store_.psql(
      "DROP TABLE t; CREATE TABLE t (id integer PRIMARY KEY, nr integer NOT NULL UNIQUE, a "
      "integer); CREATE TABLE u (id integer NOT NULL UNIQUE, nr integer PRIMARY KEY, a integer)");
  // The two tables are registered by different columns. With the rows (1, 2) and (2, 1) in both,
  // row 1 is the first by id but the second by nr, so a write that takes the new table with the
  // old column hits the wrong row.
  ASSERT_EQ(register_table(handle_, "t", "id", GX_ROWID_USER), 0);
  ASSERT_EQ(register_table(handle_, "u", "nr", GX_ROWID_USER), 0);
  const std::pair<const char*, std::function<int32_t(GX_STREAM*)>> ways[] = {
      {"delete_row", [](GX_STREAM* stream) { return GX_stream_delete_row64(stream, "t", 1); }},
      {"delete_by_id_list",
       [](GX_STREAM* stream) {
         // Only 1 exists. The other ids match nothing, and the status is still expected to be 0.
         const int64_t ids[] = {1, 10, 11, 12, 13, 14};
         return GX_stream_delete_by_id_list64(stream, "t", ids, std::size(ids));
       }},
      {"set_row", [](GX_STREAM* stream) {
         const char* column = "a";
         const int32_t a = 7;
         int32_t status = GX_stream_set_row64(stream, "t", 1, 1, &column);
         if (!status) status = GX_stream_set_integer(stream, 1, &a);
         return status ? status : GX_stream_execute(stream);
       }}};
  // The columns that number the rows of t and of u once the coming exchange is done. Every run
  // exchanges the tables once more, so these are swapped at its end.
  std::string ids = "nr", others = "id";
  for (const bool is_new : {false, true})
    for (const bool in_transaction : {false, true})
      for (const auto& [what, write] : ways) {
        SCOPED_TRACE(std::string(what) + (is_new ? " first" : "") +
                     (in_transaction ? " in a transaction" : ""));
        store_.psql(
            "TRUNCATE t, u; INSERT INTO t VALUES (1, 2, 0), (2, 1, 0); INSERT INTO u TABLE t");
        GX_CONNECTION* const user = is_new ? new_connection() : handle_;
        GX_STREAM* stream = nullptr;
        ASSERT_EQ(GX_stream_create(user, &stream), 0);
        if (in_transaction) ASSERT_EQ(GX_connection_start_transaction(user), 0);
        {
          // Somebody else may have followed the names already, of which a transaction isn't told.
          const kob::test::Sleeper other(
              store_, std::string(kExchange) +
                          (in_transaction ? "SELECT kob_store.kob_follow_names(); " : "") +
                          "SELECT pg_sleep(0.3); COMMIT");
          // The write meets the locks of the exchange and goes on after its COMMIT, when t is the
          // table that was u.
          EXPECT_EQ(write(stream), 0);
        }
        // Must come before the checks, because psql is another session and sees only what is
        // committed.
        if (in_transaction) EXPECT_EQ(GX_connection_commit_transaction(user), 0);
        // Row 1 was deleted or got a = 7, so the one left with a = 0 has number 2. In the first
        // run t goes by nr: (2, 1) is hit and (1, 2) stays, whose nr is 2. Counting by the wrong
        // column would give 1.
        EXPECT_EQ(store_.psql("SELECT " + ids + " FROM t WHERE a = 0"), "2");
        EXPECT_EQ(store_.psql("SELECT count(*) FROM u WHERE a = 0"), "2");
        std::swap(ids, others);
        GX_stream_free(stream);
        if (is_new) GX_connection_free(user);
      }
}

// ... without a look at all others, since programs delete row after row.
TEST_F(PostgresqlChanges, ToOtherTablesConcernNobodyWhoDeletesRows) {
  // Has to agree with the 300 in the SQL, where row 1 from SetUp and the rows 2 to 300 make up the
  // table.
  constexpr int64_t kCount = 300;
  store_.psql(
      "INSERT INTO t SELECT id, 5 FROM generate_series(2, 300) id; CREATE TABLE u (id integer "
      "PRIMARY KEY)");
  ASSERT_EQ(register_table(handle_, "t", "id"), 0);
  ASSERT_EQ(register_table(handle_, "u", "id", GX_ROWID_ENGINE, true), 0);
  // Counts the scans of kob_registry. A session reports its statistics with some delay, so handle_
  // is made to hand in its own before psql reads the total.
  const auto num_looks = [this] {
    EXPECT_EQ(run("SELECT pg_stat_force_next_flush()"), 0);
    return std::stoll(store_.psql(
        "SELECT seq_scan + idx_scan FROM pg_stat_user_tables WHERE relname = 'kob_registry'"));
  };
  const int64_t before = num_looks();
  for (int64_t id = 1; id <= kCount; ++id) {
    const std::string where = "id = " + std::to_string(id);
    // A function may lead names elsewhere, but changes no table.
    ASSERT_EQ(run("SELECT set_config('my.own', '', false)"), 0);
    // Odd ids go through the list and even ones through a condition, so both ways share the count.
    ASSERT_EQ(id % 2 ? GX_stream_delete_by_id_list64(stream_, "t", &id, 1)
                     : GX_stream_delete_from_table(stream_, "t", where.c_str()),
              0);
  }
  // One scan per deletion would already make 300, so this fails if each of them looks at the
  // registry.
  EXPECT_LT(num_looks() - before, kCount);
  EXPECT_EQ(store_.psql("SELECT count(*) FROM t"), "0");
}

// SQL that comes again at once isn't read anew, whatever it computes. This one tells when it was.
TEST_F(PostgresqlChanges, ToNamesAreExpectedOfNoFunctionThatOnlyReads) {
  constexpr size_t kCount = 300;
  store_.psql("CREATE SEQUENCE ids");
  std::set<int64_t> moments;
  for (size_t i = 0; i < kCount; ++i) {
    ASSERT_EQ(run("SELECT nextval('ids')"), 0);
    // The query finds itself among the prepared statements and gives the microsecond at which it
    // was prepared. As long as the same statement is used again, the number stays the same.
    moments.insert(
        number("SELECT (extract(epoch FROM max(prepare_time)) * 1000000)::bigint FROM "
               "pg_prepared_statements WHERE statement LIKE '%prepare_time%'"));
  }
  // Preparing it anew each time would give 300 different moments. Fewer mean that at least some
  // runs shared a prepared statement.
  EXPECT_LT(moments.size(), kCount);
}

// ... nor is what calls a function that may write, whatever that does to names for all others.
TEST_F(PostgresqlChanges, ToNamesByAFunctionDontConcernItsOwnStatement) {
  constexpr size_t kCount = 300;
  // No volatility is declared, so PostgreSQL takes the function as volatile, one that may write.
  // It tells when the statement that calls it was prepared.
  store_.psql(
      "CREATE FUNCTION told() RETURNS bigint LANGUAGE sql RETURN (SELECT (extract(epoch FROM "
      "max(prepare_time)) * 1000000)::bigint FROM pg_prepared_statements WHERE statement LIKE "
      "'%told()%')");
  std::set<int64_t> moments;
  for (size_t i = 0; i < kCount; ++i) moments.insert(number("SELECT told()"));
  EXPECT_LT(moments.size(), kCount);
}

// ... and who empties or drops one takes nothing from the other.
TEST_F(PostgresqlChanges, ToNamesAreAwaitedByWhoeverEndsATable) {
  ASSERT_EQ(register_table(handle_, "t", "id"), 0);
  ASSERT_EQ(kob::test::archive_table(handle_, "t", "past"), 0);
  // Both functions take a connection and a table name, so one body serves for emptying and for
  // dropping.
  for (const auto end : {&GX_table_truncate, &GX_table_delete}) {
    store_.psql("CREATE TABLE u AS SELECT 7 AS a");
    {
      const kob::test::Sleeper other(store_,
                                     std::string(kExchange) + "SELECT pg_sleep(0.3); COMMIT");
      // Once the wait is over, t is the table with the 7. That one is to be emptied or dropped,
      // while the registered one with the 5 is now called u.
      EXPECT_EQ(end(handle_, "t"), 0);
    }
    // The row with 5 is still there and so is the entry of its archive, although the call named t.
    EXPECT_EQ(store_.psql("SELECT a, history_table FROM u, kob_store.kob_archives"),
              "5|public.past");
    // None of the rows in the history was given an end, as would happen if those of the registered
    // table had been deleted.
    EXPECT_EQ(store_.psql("SELECT count(*) FROM past WHERE until < '9999-01-01'"), "0");
    // After GX_table_delete there is no t any more, hence IF EXISTS. Renaming u gives the next
    // round the registered table under its old name.
    store_.psql("DROP TABLE IF EXISTS t; ALTER TABLE u RENAME TO t");
  }
}

// ... also where the entries just follow an earlier name when that goes to another table. Whoever
// exchanges the tables here has an entry that comes behind that of the registration.
TEST_F(PostgresqlChanges, ToNamesAreFollowedWhenTheyComeOneAfterTheOther) {
  ASSERT_EQ(register_table(handle_, "t", "id"), 0);
  ASSERT_EQ(kob::test::archive_table(handle_, "t", "past"), 0);
  store_.psql(
      "INSERT INTO kob_store.kob_metadata (table_name, object_type, class_name, property, value, "
      "description, date) VALUES ('public.t', 1, '', '', '', '', 0); ALTER TABLE t RENAME TO v");
  // Opening a connection between the two renames gives the entries the chance to take up the name
  // v before the table is called t again.
  GX_connection_free(new_connection());
  store_.psql("ALTER TABLE v RENAME TO t; CREATE TABLE u AS SELECT 7 AS a");
  {
    // Besides the tables, the rows of kob_metadata stay locked until the COMMIT, so whoever wants
    // to move these entries to another name has to wait for them too.
    const kob::test::Sleeper other(
        store_, std::string(kExchange) +
                    "SELECT FROM kob_store.kob_metadata FOR UPDATE; SELECT pg_sleep(0.3); COMMIT");
    EXPECT_EQ(GX_table_delete(handle_, "t"), 0);
  }
  // The registration must stand under the new name, and the archive must still hang on it by
  // reg_id.
  EXPECT_EQ(store_.psql("SELECT a, r.table_name, history_table FROM u, kob_store.kob_registry r "
                        "JOIN kob_store.kob_archives USING (reg_id)"),
            "5|public.u|public.past");
}

// ... and when they are exchanged in the midst of a look. It would have the other name then, which
// is none of a user's table here.
TEST_F(PostgresqlChanges, ToNamesInTheMidstOfALookMixNoTables) {
  store_.psql("CREATE TABLE kob_x (LIKE t)");
  // Needs std::launch::async: a deferred call would never report a timeout, and the loop below
  // would end without a single look.
  const auto other = std::async(std::launch::async, [this] {
    // The COMMIT in each round lets others see the exchange at once. After an even number of
    // rounds both tables have their first names again.
    store_.psql(
        "DO $$ BEGIN FOR i IN 1..400 LOOP ALTER TABLE t RENAME TO x; ALTER TABLE kob_x RENAME TO "
        "t; ALTER TABLE x RENAME TO kob_x; COMMIT; PERFORM pg_sleep(0.001); END LOOP; END $$");
  });
  while (other.wait_for(std::chrono::seconds(0)) == std::future_status::timeout)
    EXPECT_EQ(GX_table_truncate(handle_, "t"), 0);
}

// At "repeatable read" the server would go by the names of the beginning, and PostgreSQL goes by
// the present ones.
TEST_F(PostgresqlChanges, ToNamesLeadNoOlderTransactionToAnotherTable) {
  // All but w get the keys and the row of t. The table w only serves to begin the view that a
  // transaction has of the data.
  store_.psql(
      "CREATE TABLE u (LIKE t INCLUDING ALL); CREATE TABLE v (LIKE t INCLUDING ALL); "
      "INSERT INTO u TABLE t; INSERT INTO v TABLE t; CREATE TABLE w AS TABLE t");
  for (const char* table : {"t", "u", "v"})
    ASSERT_EQ(register_table(handle_, table, "id", GX_ROWID_USER), 0);
  GX_STREAM* open = nullptr;
  ASSERT_EQ(GX_stream_create(handle_, &open), 0);
  const char* columns[] = {"id", "a"};
  const int32_t two = 2;
  const int64_t ids[] = {1};
  // This stream gets its statement before any exchange and is executed only after it, so it still
  // stands for the former t.
  ASSERT_EQ(GX_stream_set_row64(open, "t", 1, 1, &columns[1]), 0);
  // The name is taken by value because the construct wants a pointer to writable characters, which
  // stay valid until the query is executed.
  const auto query = [&](std::string table) {
    char* const tables[] = {table.data()};
    const GX_SQL_CONSTRUCT_A from{1, const_cast<char**>(tables), nullptr};
    const int32_t status = GX_stream_query(stream_, 2, columns, &from);
    return status ? status : GX_stream_execute(stream_);
  };
  const std::pair<const char*, std::function<int32_t()>> ways[] = {
      {"query", [&] { return query("t"); }},
      {"a stream that is open",
       [&] {
         const int32_t status = GX_stream_set_integer(open, 1, &two);
         return status ? status : GX_stream_execute(open);
       }},
      {"insert", [&] { return GX_stream_insert_table(stream_, "t", 2, columns); }},
      {"delete_by_id_list", [&] { return GX_stream_delete_by_id_list64(stream_, "t", ids, 1); }},
      {"delete_from_table", [&] { return GX_stream_delete_from_table(stream_, "t", "id = 1"); }},
      {"truncate", [&] { return GX_table_truncate(handle_, "t"); }},
      {"delete", [&] { return GX_table_delete(handle_, "t"); }}};
  ASSERT_EQ(GX_connection_set_isolation_level(handle_, 5), 0);
  // The first exchange brings the same table back with another column a, the second passes three
  // tables round, and the third leaves the former t behind as x. In each case t was something else
  // when the transaction began.
  for (const char* exchange :
       {"ALTER TABLE x RENAME a TO b; ALTER TABLE x ADD a integer DEFAULT 5; ALTER TABLE x RENAME "
        "TO t",
        "ALTER TABLE v RENAME TO t; ALTER TABLE u RENAME TO v; ALTER TABLE x "
        "RENAME TO u",
        "ALTER TABLE v RENAME TO t"}) {
    SCOPED_TRACE(exchange);
    ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
    // At "repeatable read" the first query fixes what the transaction sees. Reading w does this
    // without a lock on t, which would hold up the exchange.
    ASSERT_EQ(query("w"), 0);
    ASSERT_EQ(GX_stream_close(stream_, 1), 0);
    store_.psql(std::string("BEGIN; ALTER TABLE t RENAME TO x; ") + exchange + "; COMMIT");
    // All the ways are tried in one transaction, so each refusal must leave it fit for the next.
    for (const auto& [what, work] : ways) EXPECT_EQ(work(), GXE_TRANSACTION_IN_PROGRESS) << what;
    ASSERT_EQ(GX_connection_commit_transaction(handle_), 0);
    // Nothing was written: the open stream would have left a 2, and the deletions no row at all.
    EXPECT_EQ(store_.psql("SELECT a FROM t"), "5");
  }
  EXPECT_EQ(store_.psql("SELECT a FROM u UNION ALL SELECT a FROM x"), "5\n5");
  // The same deletion works once no older transaction is in the way.
  EXPECT_EQ(GX_stream_delete_by_id_list64(stream_, "t", ids, 1), 0);
  GX_stream_free(open);
}

// Locks of others stay on the former table, by the name that it has for them.
TEST_F(PostgresqlChanges, ToNamesWithinATransactionAreKnownWhoeverHasLocks) {
  store_.psql("CREATE TABLE roads (name varchar(20))");
  ASSERT_EQ(register_table(handle_, "roads", "id", GX_ROWID_ENGINE, true), 0);
  ASSERT_EQ(kob::test::edit(handle_, "roads"), 0);
  int64_t state = 0;
  ASSERT_EQ(kob::test::state_of(handle_, "DEFAULT", &state), 0);
  GX_CONNECTION* const other = new_connection();
  // The lock is taken while the table is still called roads and is held throughout, so the
  // renaming below happens under it.
  ASSERT_EQ(GX_table_lock(other, "roads", GX_TABLE_SHARED_SCHEMA_LOCK), 0);
  ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
  ASSERT_EQ(run("ALTER TABLE roads RENAME TO former"), 0);
  ASSERT_EQ(run("CREATE TABLE roads (name varchar(20))"), 0);
  // Asked before the commit, both names must already follow the transaction's own SQL: roads is
  // now a table that nobody registered, and former has the registration with its rows.
  EXPECT_EQ(kob::test::names_in(handle_, "roads", state),
            "status " + std::to_string(GXE_TABLE_NOT_REGISTERED));
  EXPECT_EQ(kob::test::names_in(handle_, "former", state), "Thun");
  EXPECT_EQ(GX_connection_commit_transaction(handle_), 0);
  GX_connection_free(other);
}

// What somebody else ends at this moment is gone for who has waited for him, also where the table
// stays as it is.
TEST_F(PostgresqlChanges, ToEntriesAreAwaitedByWhoeverEndsThem) {
  ASSERT_EQ(register_table(handle_, "t", "id"), 0);
  store_.psql(
      "ALTER TABLE t ADD place geometry(Point); CREATE VIEW shown AS SELECT id, place AS shape "
      "FROM t");
  ASSERT_EQ(make_layer(u"shown"), 0);
  // Each look must succeed first, so that the connection knows the entry before somebody else
  // deletes it. The end that follows then can't rely on that knowledge.
  const struct {
    const char* entries;
    std::function<int32_t()> look, end;
    int32_t status;
  } cases[] = {{"kob_layers",
                [&] {
                  int32_t type = 0, srid = 0;
                  return GX_table_get_shape_type(handle_, "shown", "shape", &type, &srid);
                },
                [&] { return GX_layer_delete(handle_, "shown", "shape"); }, GXE_LAYER_NOT_FOUND},
               {"kob_registry", [&] { return read_column("a") == "a 2 | 0" ? 0 : GXE_FAILED; },
                [&] { return GX_registration_delete(handle_, "t"); }, GXE_TABLE_NOT_REGISTERED}};
  for (const auto& c : cases) {
    ASSERT_EQ(c.look(), 0);
    // The entries are deleted but not committed while this sleeps. The call under test has to wait
    // and then report them missing, instead of claiming to have removed them.
    const kob::test::Sleeper other(store_,
                                   std::string("BEGIN; SELECT pg_advisory_xact_lock(7040866); "
                                               "DELETE FROM kob_store.") +
                                       c.entries + "; SELECT pg_sleep(0.3); COMMIT");
    EXPECT_EQ(c.end(), c.status) << c.entries;
  }
}

// Nobody keeps a table from somebody else while both wait for it.
TEST_F(PostgresqlChanges, ToColumnsComeOneAfterTheOtherInTransactions) {
  store_.psql("ALTER TABLE t ADD b integer, ADD c integer");
  GX_CONNECTION* const other = new_connection();
  const auto change = [](GX_CONNECTION* connection, const char* column, bool drops) {
    EXPECT_EQ(GX_connection_start_transaction(connection), 0);
    const int32_t status = drops ? GX_table_drop_column(connection, "t", column)
                                 : GX_table_rename_column(connection, "t", column, "d");
    EXPECT_EQ(GX_connection_commit_transaction(connection), 0);
    return status;
  };
  std::future<int32_t> dropped, renamed;
  {
    // LOCK TABLE takes the strongest lock, so both changes queue behind it. If each first got a
    // weaker lock and later asked for a stronger one, they would block each other, and PostgreSQL
    // would end one of them with an error.
    const kob::test::Sleeper holder(store_, "BEGIN; LOCK TABLE t; SELECT pg_sleep(0.3); COMMIT");
    // Each thread has a connection of its own. The futures are declared outside the block, as they
    // are only asked after the holder is done.
    dropped = std::async(std::launch::async, change, handle_, "b", true);
    renamed = std::async(std::launch::async, change, other, "c", false);
  }
  EXPECT_EQ(dropped.get(), 0);
  EXPECT_EQ(renamed.get(), 0);
  GX_connection_free(other);
}

// A log file lists rows of the table for which it was made, also of one that only its session has.
TEST_F(PostgresqlChanges, ToNamesOfTemporaryTablesMixNoRows) {
  // Made with run because a temporary table exists only in the session of handle_, where psql
  // couldn't reach it.
  for (const std::string table : {"chosen", "others"}) {
    ASSERT_EQ(run(("CREATE TEMP TABLE " + table + " (LIKE t INCLUDING ALL)").c_str()), 0);
    ASSERT_EQ(run(("INSERT INTO " + table + " TABLE t").c_str()), 0);
  }
  char table[420] = "chosen";
  int32_t log = 0;
  ASSERT_EQ(GX_log_open(handle_, "some", table, GX_LOGFILE_WRITE, GX_LOGFILE_TEMPORARY, &log), 0);
  ASSERT_EQ(GX_log_add_id64(handle_, log, 1), 0);
  ASSERT_EQ(run("ALTER TABLE chosen RENAME TO former"), 0);
  ASSERT_EQ(run("ALTER TABLE others RENAME TO chosen"), 0);
  // The table now called chosen also has a row 1, so going by the name alone would delete a row
  // that was never put into the log.
  EXPECT_EQ(GX_stream_delete_table_by_logfile(stream_, log, u"chosen", nullptr),
            GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_stream_close(stream_, 1), 0);
  ASSERT_EQ(GX_stream_delete_table_by_logfile(stream_, log, u"former", nullptr), 0);
  EXPECT_EQ(GX_stream_execute(stream_), 0);
  EXPECT_EQ(GX_stream_close(stream_, 1), 0);
}

// ... and programs make one for each selection, however many tables there are.
TEST_F(PostgresqlChanges, ToOtherTablesConcernNobodyWhoMakesTemporaryLogFiles) {
  char table[420] = "t";
  int32_t log = 0;
  const auto make = [&](const char* name) {
    return GX_log_open(handle_, name, table, GX_LOGFILE_WRITE, GX_LOGFILE_TEMPORARY, &log);
  };
  // Counts the rows of pg_class that scans have returned so far in the current transaction, so
  // both readings must lie in the same one.
  const auto num_read = [this] {
    return number("SELECT pg_stat_get_xact_tuples_returned('pg_class'::regclass)");
  };
  // Made before the count starts, so that what only the first log file needs isn't measured.
  ASSERT_EQ(make("first"), 0);
  ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
  const int64_t before = num_read();
  ASSERT_EQ(make("second"), 0);
  // Even one walk through all tables would raise the number.
  EXPECT_EQ(num_read(), before);
}

// As a nightly script does it.
TEST_F(PostgresqlChanges, LeaveNoLayerOfATableThatWasMadeAnew) {
  // From the second round on, success means that the entry for the dropped table no longer counts,
  // or the status would be GXE_LAYER_EXISTS. The second call in each round shows that an entry
  // does exist by then.
  for (int i = 0; i < 3; ++i) {
    ASSERT_EQ(create_layer(), 0);
    EXPECT_EQ(create_layer(), GXE_LAYER_EXISTS);
    // Only the type is compared, because the status behind it depends on whether there is a row:
    // the first table has one, the later ones are empty.
    EXPECT_THAT(read_column("shape"), testing::StartsWith("shape 8"));
    store_.psql("DROP TABLE t; CREATE TABLE t (id integer PRIMARY KEY, shape geometry(Point))");
  }
}

}  // namespace
