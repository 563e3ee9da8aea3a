// Administrators change tables, rights and settings while others work there. Whoever works is told
// what is in his way, waits for it no longer than he has to, and goes on as soon as it is over.
#include <gmock/gmock.h>

#include <chrono>
#include <functional>
#include <future>
#include <string>
#include <vector>

#include "tests/support/store.h"
#include "tests/support/test_shape.h"

namespace {

// Each test starts with a registered table that has a layer and two rows, Bern 1 and Thun 2.
// administrator_ is a second session that gets in the way of handle_ and stream_.
class PostgresqlUpheaval : public kob::test::Store {
 protected:
  void SetUp() override {
    ASSERT_NO_FATAL_FAILURE(Store::SetUp());
    ASSERT_EQ(run("CREATE TABLE towns (name varchar(40), number integer, shape geometry)"), 0);
    ASSERT_EQ(register_table(handle_, "towns", "id"), GXE_SUCCESS);
    ASSERT_EQ(make_layer(u"towns"), GXE_SUCCESS);
    ASSERT_EQ(run("INSERT INTO towns (name, number) VALUES ('Bern', 1), ('Thun', 2)"), 0);
    administrator_ = new_connection();
    ASSERT_NE(administrator_, nullptr);
  }
  void TearDown() override {
    // PostgreSQL rolls back what a closed connection has left open, so no lock of the
    // administrator holds up the cleaning of the base class.
    GX_connection_free(administrator_);
    Store::TearDown();
  }
  // Until he ends it.
  void begin(const std::string& sql) {
    EXPECT_EQ(GX_connection_start_transaction(administrator_), GXE_SUCCESS);
    EXPECT_EQ(run(administrator_, sql), GXE_SUCCESS) << sql;
  }

  static int32_t define_query(GX_STREAM* stream, std::vector<const char*> columns) {
    std::string table = "towns";
    char* tables[] = {table.data()};
    const GX_SQL_CONSTRUCT_A from{1, tables, nullptr};
    return GX_stream_query(stream, static_cast<int16_t>(columns.size()), columns.data(), &from);
  }
  int32_t define_query() { return define_query(stream_, {"name", "shape"}); }
  int32_t define_insertion() {
    const char* columns[] = {"name", "number"};
    return GX_stream_insert_table(stream_, "towns", 2, columns);
  }
  int32_t write_row() {
    const int32_t number = 3;
    GX_stream_set_string(stream_, 1, "Biel");
    GX_stream_set_integer(stream_, 2, &number);
    return GX_stream_execute(stream_);
  }
  int32_t define_update() {
    const char* columns[] = {"name", "number"};
    return GX_stream_update_table(stream_, "towns", 2, columns, "number = 2");
  }
  int32_t fetch_row() {
    const char* columns[] = {"name"};
    return GX_stream_fetch_row(stream_, "towns", 1, 1, columns);
  }
  int32_t describe() {
    int16_t count = 0;
    GX_COLUMN_DEF_A* columns = nullptr;
    const int32_t status = GX_table_describe(handle_, "towns", &count, &columns);
    GX_table_free_descriptions(columns);
    return status;
  }
  // Both messages are joined, so a test finds its words in either of them, while StartsWith looks
  // at the first one.
  std::string why() {
    GX_ERROR_A error{};
    GX_stream_get_ext_error(stream_, &error);
    return std::string(error.err_msg1) + " " + error.err_msg2;
  }

  GX_CONNECTION* administrator_ = nullptr;
};

template <class Work>
double seconds(Work&& work) {
  const auto start = std::chrono::steady_clock::now();
  work();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

// Most commands ask several questions, and each of them would wait as long as the first one.
TEST_F(PostgresqlUpheaval, HoldsUpACommandOnce) {
  const std::function<int32_t()> query = [&] { return define_query(); },
                                 insertion = [&] { return define_insertion(); },
                                 update = [&] { return define_update(); },
                                 row = [&] { return fetch_row(); };
  // The second query is known.
  for (const auto& command : {query, query, insertion, update, row}) {
    // Each wait for a lock may take one second. A command that waited for three questions in turn
    // would need three seconds, so the bound of 3 tells one wait from many. ALTER TABLE takes the
    // strongest lock, for which even readers wait.
    ASSERT_EQ(run("SET lock_timeout = '1s'"), 0);
    begin("ALTER TABLE towns ADD COLUMN mayor text");
    int32_t status = GXE_SUCCESS;
    EXPECT_LT(seconds([&] { status = command(); }), 3);
    // A command may meet the lock when it is defined or not before it is run. Either will do, but
    // neither step may take long.
    if (!status) EXPECT_LT(seconds([&] { status = GX_stream_execute(stream_); }), 3);
    EXPECT_EQ(status, GXE_LOCK_CONFLICT);
    EXPECT_THAT(why(), testing::HasSubstr("towns is locked by"));
    GX_stream_close(stream_, 1);
    GX_connection_rollback_transaction(administrator_);
    // The rollback has also undone the new column, so the next round can add it again.
    EXPECT_EQ(command(), GXE_SUCCESS) << why();
    GX_stream_close(stream_, 1);
  }
}

// Several have changed rows of the table, and one of them is in the way. What was done before in
// the transaction stays, and nothing of what failed. All wait at once: it takes its time.
TEST_F(PostgresqlUpheaval, TellsWhoHasARow) {
  // The unique key makes two inserts of one number wait for each other, and the foreign key ties a
  // mayor to the row of his town.
  store_.psql(
      "ALTER TABLE towns ADD UNIQUE (number); CREATE TABLE mayors (name text, town integer "
      "REFERENCES towns (number)); INSERT INTO towns (number) VALUES (3), (4)");
  GX_CONNECTION* const innocent = new_connection();
  ASSERT_EQ(GX_connection_start_transaction(innocent), GXE_SUCCESS);
  // He holds the row of Thun, which none of the cases needs, so a message that names him blames
  // the wrong one.
  ASSERT_EQ(run(innocent, "UPDATE towns SET name = 'Thoune' WHERE number = 2"), GXE_SUCCESS);
  const auto process = [](GX_CONNECTION* session) {
    return "(process " + std::to_string(GX_connection_get_session_id(session)) + ")";
  };
  // The administrator runs hers and keeps it open, and another session runs mine. A delete waits
  // for the update of its row; a mayor of town 3 waits for the delete of that town; town 4 cannot
  // change its number while a new mayor may refer to it. In the last case the row with number 5 is
  // not committed, and the message names no row.
  const struct {
    const char *hers, *mine, *what;
  } cases[] = {{"UPDATE towns SET name = 'Berne' WHERE number = 1",
                "DELETE FROM towns WHERE number = 1", "a row of public.towns is"},
               {"DELETE FROM towns WHERE number = 3", "INSERT INTO mayors VALUES ('Anna', 3)",
                "a row of public.towns is"},
               {"INSERT INTO mayors VALUES ('Anna', 4)",
                "UPDATE towns SET number = 6 WHERE number = 4", "a row of public.towns is"},
               {"INSERT INTO towns (number) VALUES (5)", "INSERT INTO towns (number) VALUES (5)",
                "what this needs is"}};
  // This opens the transaction, in which all four commands then run, so that one process holds all
  // the locks at once.
  begin("SELECT 1");
  for (const auto& one : cases) ASSERT_EQ(run(administrator_, one.hers), GXE_SUCCESS);
  const auto wait = [&](const auto& one, int number) {
    GX_CONNECTION* const session = new_connection();
    GX_STREAM* stream = nullptr;
    GX_ERROR_A error{};
    EXPECT_EQ(GX_stream_create(session, &stream), GXE_SUCCESS);
    // With a number the session has work of its own in an open transaction before it fails; with 0
    // the command stands alone.
    if (number) {
      EXPECT_EQ(GX_connection_start_transaction(session), GXE_SUCCESS);
      EXPECT_EQ(run(session, "INSERT INTO towns (number) VALUES (" + std::to_string(number) + ")"),
                GXE_SUCCESS);
    }
    EXPECT_EQ(GX_stream_prepare_sql(stream, one.mine), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_execute(stream), GXE_LOCK_CONFLICT) << one.mine;
    GX_stream_get_ext_error(stream, &error);
    const std::string why = error.err_msg1;
    EXPECT_THAT(why, testing::HasSubstr(one.what)) << one.mine;
    EXPECT_THAT(why, testing::HasSubstr(process(administrator_))) << one.mine;
    EXPECT_THAT(why, testing::Not(testing::HasSubstr(process(innocent)))) << one.mine;
    GX_stream_free(stream);
    // PostgreSQL by itself gives up a whole transaction after an error. That the row arrives shows
    // that the failed command alone was undone.
    if (number) EXPECT_EQ(GX_connection_commit_transaction(session), GXE_SUCCESS);
    GX_connection_free(session);
  };
  {
    // The futures of std::async wait in their destructors, so this block ends when all sessions
    // are done. The administrator must not roll back earlier, or nobody would be held up.
    std::vector<std::future<void>> waiting;
    for (int i = 0; const auto& one : cases)
      waiting.push_back(std::async(std::launch::async, wait, one, ++i % 2 ? 10 + i : 0));
  }
  GX_connection_rollback_transaction(administrator_);
  GX_connection_free(innocent);
  // i runs from 1 to 4, and the odd ones insert 10 + i, which is 11 and 13. Town 5 and the other
  // changes of the administrator are gone.
  EXPECT_EQ(store_.psql("SELECT string_agg(number::text, ' ' ORDER BY number) FROM towns"),
            "1 2 3 4 11 13");
}

// Who rests while his session is ended learns why, and that his next row was not stored.
TEST_F(PostgresqlUpheaval, TellsWhoHasEndedASession) {
  // The first session gets a name by which it is found and ended below; the other two are left to
  // timeouts of the server, of 1000 milliseconds.
  const struct {
    std::string setting, why;
  } cases[] = {{"application_name = 'idler'", "administrator command"},
               {"idle_session_timeout = 1000", "idle-session timeout"},
               {"idle_in_transaction_session_timeout = 1000", "idle-in-transaction timeout"}};
  for (const auto& [setting, reason] : cases) {
    // The session of the round before is dead, so the base class is set up anew. The calls name
    // Store, since the SetUp of this class would create towns again.
    Store::TearDown();
    ASSERT_NO_FATAL_FAILURE(Store::SetUp());
    ASSERT_EQ(define_insertion(), GXE_SUCCESS);
    ASSERT_EQ(run(handle_, "SET " + setting), GXE_SUCCESS);
    // The last timeout counts only while a transaction is open.
    if (setting.starts_with("idle_in")) GX_connection_start_transaction(handle_);
    EXPECT_EQ(write_row(), GXE_SUCCESS);
    store_.psql(
        "SELECT pg_terminate_backend(pid, 5000) FROM pg_stat_activity WHERE application_name = "
        "'idler'");
    while (store_.psql("SELECT count(*) FROM pg_stat_activity WHERE datname = current_database() "
                       "AND backend_type = 'client backend' AND pid <> pg_backend_pid()") != "1")
      usleep(10'000);  // the administrator stays
    EXPECT_EQ(write_row(), GXE_DBMS_UNREACHABLE);
    EXPECT_THAT(why(), testing::StartsWith("terminating connection due to " + reason));
  }
}

TEST_F(PostgresqlUpheaval, TellsThatNobodyGivesIds) {
  // The id column is left with nothing that fills it. Defining the insert still works, and the row
  // is what fails.
  store_.psql("ALTER TABLE towns ALTER id DROP IDENTITY");
  ASSERT_EQ(define_insertion(), GXE_SUCCESS);
  EXPECT_EQ(write_row(), GXE_INVALID_ROW_ID_COLUMN);
  EXPECT_THAT(why(), testing::HasSubstr("gives no ids any more"));
}

// What a column of any shapes has is known by its rows, as of a moment ago.
TEST_F(PostgresqlUpheaval, KeepsNobodyFromAskingAboutATable) {
  EXPECT_EQ(describe(), GXE_SUCCESS);
  usleep(1'100'000);
  // LOCK TABLE without a mode shuts out even readers, so a description that had to read the rows
  // now would wait for the administrator, who doesn't let go.
  begin("LOCK TABLE towns");
  EXPECT_LT(seconds([&] { EXPECT_EQ(describe(), GXE_SUCCESS); }), 5);
}

// A stream that is run again would tell shapes of the new system in the old one, and find none in
// its window.
TEST_F(PostgresqlUpheaval, MovesNoShapesToWhereTheyAreNot) {
  store_.psql(
      "ALTER TABLE towns ALTER shape TYPE geometry(Point,4326); UPDATE towns SET shape = "
      "'SRID=4326;POINT (7.45 46.95)'");
  const kob::testing::Coordref degrees = kob::testing::coordref();
  ASSERT_EQ(GX_table_get_coordref(handle_, "towns", "shape", 0, degrees.get()), GXE_SUCCESS);
  const kob::testing::Shape area =
      kob::testing::shape("POLYGON ((5 45, 9 45, 9 48, 5 48, 5 45))", degrees.get());
  GX_FILTER_A window{};
  // std::string::copy adds no zero at the end; the one that window{} has put there stays because
  // the last place is left out.
  std::string("towns").copy(window.table, sizeof window.table - 1);
  std::string("shape").copy(window.column, sizeof window.column - 1);
  window.filter_type = GX_SHAPE_FILTER;
  window.shape = area.get();
  window.method = SM_ENVP;
  window.truth = 1;
  // This gives the number of rows, or the status if anything but the end of the rows stopped it.
  const auto count_rows = [](GX_STREAM* stream) {
    int32_t count = 0, status = GX_stream_execute(stream);
    while (!status && !(status = GX_stream_fetch(stream))) ++count;
    return status == GXE_STREAM_FINISHED ? count : status;
  };
  GX_STREAM* names = nullptr;
  ASSERT_EQ(GX_stream_create(handle_, &names), GXE_SUCCESS);
  // The first round has the registered layer, the second a plain table of the same name. In both,
  // two points lie inside the window.
  for (const bool has_layer : {true, false}) {
    if (!has_layer)
      store_.psql(
          "DROP TABLE towns; CREATE TABLE towns (name text, shape geometry(Point,4326)); INSERT "
          "INTO towns VALUES ('Bern', 'SRID=4326;POINT (7.45 46.95)'), ('Thun', "
          "'SRID=4326;POINT (7.6 46.8)')");
    // stream_ reads the shapes themselves, names only filters by them, so each depends on the
    // coordinate system in its own way.
    ASSERT_EQ(define_query(), GXE_SUCCESS);
    ASSERT_EQ(define_query(names, {"name"}), GXE_SUCCESS);
    for (GX_STREAM* stream : {stream_, names}) {
      if (stream == names)
        ASSERT_EQ(GX_stream_set_spatial_constraints64(stream, 1, 0, 1, &window), 0);
      EXPECT_EQ(count_rows(stream), 2);
    }
    // The new system counts in metres: 7.45 degrees east become about 829,000, far outside a
    // window from 5 to 9.
    store_.psql(
        "ALTER TABLE towns ALTER shape TYPE geometry(Point,3857) USING ST_Transform(shape, 3857)");
    for (GX_STREAM* stream : {stream_, names}) {
      EXPECT_EQ(count_rows(stream), GXE_SCHEMA_CHANGED);
      EXPECT_EQ(GX_stream_close(stream, 1), GXE_SUCCESS);
    }
  }
  GX_stream_free(names);
}

}  // namespace
