// PostgreSQL as a server that others use, too: what they do to it, and what it does to us.
#include <gmock/gmock.h>

#include <chrono>
#include <cstdio>
#include <thread>

#include "tests/support/store.h"

namespace {

using Clock = std::chrono::steady_clock;
using std::chrono::seconds;

// Another party works beside the library's own connection: `store_.psql`, in a session of its own,
// or a second `GX_CONNECTION` ends sessions, holds locks, renames tables or keeps a transaction
// open. Each test starts from a table `t` whose UNIQUE column makes a repeated number an error. A
// test opens an insert stream first and then sends rows with `insert()`. After a cut, the handle
// is reconnected and `stream_` created anew before the table is read. What psql sees is committed,
// so it serves as the outside witness.
class PostgresqlSessions : public kob::test::Store {
 protected:
  void SetUp() override {
    Store::SetUp();
    ASSERT_EQ(run("CREATE TABLE t (n integer UNIQUE)"), 0);
  }
  // The other sessions in this database.
  std::string sessions() const {
    return store_.psql(
        "SELECT count(*) FROM pg_stat_activity WHERE datname = current_database() AND pid <> "
        "pg_backend_pid()");
  }
  // The session that runs this statement is left out, or it would end itself before it had reached
  // the others. It cuts `handle_` too, and returns when the signals are sent, not when the
  // sessions are gone.
  void end_sessions() const {
    store_.psql(
        "SELECT pg_terminate_backend(pid) FROM pg_stat_activity WHERE datname = current_database() "
        "AND pid <> "
        "pg_backend_pid()");
  }
  // A number that can't be bound is not executed. In a stream with buffered writes the status may
  // speak of rows given earlier, which is why the caller then asks the stream for the ranges.
  int32_t insert(int32_t n) {
    const int32_t status = GX_stream_set_integer(stream_, 1, &n);
    return status ? status : GX_stream_execute(stream_);
  }
};

// PostgreSQL gives up the whole transaction.
TEST_F(PostgresqlSessions, ARefusedRowTakesNoOthersAlong) {
  const char* columns[] = {"n"};
  ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
  ASSERT_EQ(GX_stream_insert_table(stream_, "t", 1, columns), 0);
  EXPECT_EQ(insert(1), 0);
  // The second 1 breaks the UNIQUE rule. PostgreSQL would then refuse every statement up to a
  // rollback, so 2 and 3 get in only if this row alone is undone.
  EXPECT_EQ(insert(1), GXE_DBMS_ERROR);
  EXPECT_EQ(insert(2), 0);
  EXPECT_EQ(insert(3), 0);
  ASSERT_EQ(GX_stream_close(stream_, 1), 0);
  EXPECT_EQ(run("SELECT no_such_function()"), GXE_DBMS_ERROR);
  EXPECT_EQ(run("INSERT INTO t VALUES (4)"), 0);
  ASSERT_EQ(GX_connection_commit_transaction(handle_), 0);
  // 1 + 2 + 3 + 4 = 10: the refused 1 counts once, and the failed SELECT took nothing along.
  EXPECT_EQ(store_.psql("SELECT sum(n) FROM t"), "10");
}

// The first round cuts an idle connection, the second one with an uncommitted row. There the
// commit has to fail, for a success would promise a row that went with its session.
TEST_F(PostgresqlSessions, ALostConnectionIsToldAtOnce) {
  for (const bool in_transaction : {false, true}) {
    if (in_transaction) {
      ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
      ASSERT_EQ(run("INSERT INTO t VALUES (1)"), 0);
    }
    end_sessions();
    const Clock::time_point start = Clock::now();
    // Never as if nothing had happened: the row is not there.
    EXPECT_EQ(in_transaction ? GX_connection_commit_transaction(handle_) : run("SELECT 1"),
              GXE_DBMS_UNREACHABLE);
    EXPECT_LT(Clock::now() - start, seconds(4));
    GX_connection_rollback_transaction(handle_);
    const char* column = "n";
    // The handle stays lost until it is told to reconnect. A silent new session would hide that
    // the transaction is gone.
    EXPECT_EQ(GX_stream_insert_table(stream_, "t", 1, &column), GXE_DBMS_UNREACHABLE);
    GX_ERROR_A error{};
    ASSERT_EQ(GX_connection_reconnect(handle_, &error), 0) << error.err_msg1;
    ASSERT_EQ(GX_stream_create(handle_, &stream_), 0);
    EXPECT_EQ(number("SELECT count(*) FROM t"), 0);
  }
}

// With the transaction go the rows of all its blocks, and nobody has lost those that were
// committed.
TEST_F(PostgresqlSessions, ALostConnectionTellsTheRowsThatWentWithIt) {
  const char* column = "n";
  for (const bool in_transaction : {false, true})
    for (const bool copies : {false, true})
      for (const int32_t before : {1000, 100'000}) {
        SCOPED_TRACE(std::to_string(before) + (in_transaction ? " in a transaction" : "") +
                     (copies ? " copied" : ""));
        if (in_transaction) ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
        ASSERT_EQ(GX_stream_insert_table(stream_, "t", 1, &column), 0);
        ASSERT_EQ(GX_stream_set_bulk_copy_mode(stream_, copies), 0);
        ASSERT_EQ(GX_stream_set_write_mode(stream_, 1), 0);
        std::vector<std::pair<int32_t, int32_t>> lost;
        // Collects the lost ranges of one error: "rows 1 to 500 were not stored:" gives the pair
        // (1, 500), and a message may hold several. The second text is read if it speaks of rows,
        // else the first.
        const auto hear = [&] {
          GX_ERROR_A error{};
          ASSERT_EQ(GX_stream_get_ext_error(stream_, &error), 0);
          const bool is_cut = std::string_view(error.err_msg2).find("rows ") != std::string::npos;
          const std::string told = is_cut ? error.err_msg2 : error.err_msg1;
          for (size_t at = 0; (at = told.find("rows ", at)) != told.npos; ++at) {
            int32_t first = 0, last = 0;
            if (std::sscanf(&told[at], "rows %d to %d were not stored:", &first, &last) == 2)
              lost.emplace_back(first, last);
          }
        };
        const int32_t rows = before + 100'000;
        for (int32_t n = 1; n <= rows; ++n) {
          if (n == before) end_sessions();
          if (insert(n)) hear();
        }
        EXPECT_EQ(GX_stream_flush_buffered_writes(stream_), GXE_DBMS_UNREACHABLE);
        hear();
        GX_ERROR_A error{};
        ASSERT_EQ(GX_connection_reconnect(handle_, &error), 0) << error.err_msg1;
        ASSERT_EQ(GX_stream_create(handle_, &stream_), 0);
        // Stored rows and lost ranges must join without gap or overlap. With 600 rows stored and
        // the ranges 601 to 1500 and 1501 to 101000, `last` goes 600, 1500, 101000, which is
        // `rows` for a cut at 1000. In a transaction nothing is stored, so the first range starts
        // at 1.
        auto last = static_cast<int32_t>(number("SELECT count(*) FROM t"));
        for (const auto& [from, to] : lost) {
          EXPECT_EQ(from, last + 1);
          last = to;
        }
        EXPECT_EQ(last, rows);
        // The next round sends the same numbers, which the UNIQUE column would refuse.
        ASSERT_EQ(run("TRUNCATE t"), 0);
      }
}

// The first 10000 rows come quickly, and each later one sleeps for 30 seconds. Whoever read the
// result to its end before closing would wait for hours, so freeing the connection has to break
// the query off.
TEST_F(PostgresqlSessions, NothingIsLeftOfAQueryThatNobodyWants) {
  GX_CONNECTION* other = new_connection();
  GX_STREAM* stream = nullptr;
  ASSERT_EQ(GX_stream_create(other, &stream), 0);
  ASSERT_EQ(GX_stream_prepare_sql(stream,
                                  "SELECT repeat('x', 1000), CASE WHEN i > 10000 THEN "
                                  "pg_sleep(30)::text END FROM generate_series(1, 11000) i"),
            0);
  ASSERT_EQ(GX_stream_execute(stream), 0);
  ASSERT_EQ(GX_stream_fetch(stream), 0);
  const Clock::time_point start = Clock::now();
  GX_connection_free(other);
  // A session that doesn't end is left alone after 5.
  EXPECT_LT(Clock::now() - start, seconds(4));
  // The server needs a moment to end a session, so this looks for up to 200 * 50 ms = 10 seconds.
  // The one that remains is that of `handle_`.
  for (int i = 0; i < 200 && sessions() != "1"; ++i)
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
  EXPECT_EQ(sessions(), "1");
}

// LOCK TABLE without a mode shuts out everybody until its transaction ends. The timeout of 200
// milliseconds turns the endless wait into a conflict, and after the rollback the same row gets
// in.
TEST_F(PostgresqlSessions, LocksOfOthersAreWaitedForNotForEver) {
  GX_CONNECTION* other = new_connection();
  GX_STREAM* stream = nullptr;
  ASSERT_EQ(GX_stream_create(other, &stream), 0);
  ASSERT_EQ(GX_connection_start_transaction(other), 0);
  ASSERT_EQ(GX_stream_prepare_sql(stream, "LOCK TABLE t"), 0);
  ASSERT_EQ(GX_stream_execute(stream), 0);
  ASSERT_EQ(run("SET lock_timeout = 200"), 0);
  EXPECT_EQ(run("INSERT INTO t VALUES (1)"), GXE_LOCK_CONFLICT);
  EXPECT_EQ(GX_connection_rollback_transaction(other), 0);
  EXPECT_EQ(run("INSERT INTO t VALUES (1)"), 0);

  // A holder of 2 shuts out one who asks for 1, while two holders of 1 go together. The same name
  // under another first number is another lock, and a second release finds none.
  EXPECT_EQ(GX_applock_get(handle_, 1, 2, 0, u"evening"), 0);
  EXPECT_EQ(GX_applock_get(other, 1, 1, 0, u"evening"), GXE_LOCK_CONFLICT);
  EXPECT_EQ(GX_applock_get(other, 2, 1, 0, u"evening"), 0);
  EXPECT_EQ(GX_applock_release(handle_, 1, 2, u"evening"), 0);
  EXPECT_EQ(GX_applock_release(handle_, 1, 2, u"evening"), GXE_NO_LOCKS);
  EXPECT_EQ(GX_applock_get(other, 1, 1, 1, u"evening"), 0);
  EXPECT_EQ(GX_applock_get(handle_, 1, 1, 1, u"evening"), 0);  // they share it
  GX_stream_free(stream);
  GX_connection_free(other);
}

// What the server knows of a table follows it, also into another database.
TEST_F(PostgresqlSessions, EntriesFollowTheirTables) {
  ASSERT_EQ(register_table(handle_, "t", "id"), 0);
  ASSERT_EQ(GX_table_set_comment(handle_, u"t", u"numbers"), 0);
  store_.psql("ALTER TABLE t RENAME TO \"My Numbers\"");
  // Opened after the renaming, so it has only the entries to go by. The name needs its quotes in a
  // call, but is stored without them.
  GX_CONNECTION* other = new_connection();
  WChar comment[5000] = u"";
  EXPECT_EQ(GX_table_get_comment(other, u"\"My Numbers\"", comment), 0);
  EXPECT_EQ(std::u16string(comment), u"numbers");
  GX_connection_free(other);
  EXPECT_EQ(store_.psql("SELECT owner, table_name, rowid_column FROM kob.kob_table_registry"),
            "public|My Numbers|id");
}

// Both connections are open before the names change, so each has to notice by itself. The lock
// held on `t` still stands in the way under the name `numbers`, and the row with id 1 is found
// though its id column is now called `place`.
TEST_F(PostgresqlSessions, OpenConnectionsFollowTablesOfOtherNames) {
  ASSERT_EQ(register_table(handle_, "t", "id"), 0);
  ASSERT_EQ(run("INSERT INTO t (n) VALUES (5)"), 0);
  GX_CONNECTION* other = new_connection();
  constexpr int32_t kExclusive = 2;
  ASSERT_EQ(GX_table_lock(handle_, "t", kExclusive), 0);
  EXPECT_EQ(GX_table_lock(other, "t", kExclusive), GXE_LOCK_CONFLICT);
  char table[420] = "t";
  GX_LOG log = 0;
  ASSERT_EQ(GX_log_open(handle_, "kept", table, GX_LOGFILE_WRITE, GX_LOGFILE_PERSISTENT, &log), 0);
  ASSERT_EQ(GX_log_close(handle_, log), 0);

  store_.psql("ALTER TABLE t RENAME TO numbers; ALTER TABLE numbers RENAME id TO place");
  EXPECT_EQ(GX_table_lock(other, "numbers", kExclusive), GXE_LOCK_CONFLICT);
  const char* column = "n";
  EXPECT_EQ(GX_stream_fetch_row(stream_, "numbers", 1, 1, &column), 0);
  GX_stream_close(stream_, 1);

  ASSERT_EQ(GX_table_rename(handle_, "numbers", "figures"), 0);
  // `table` goes in as "t" and comes back with the present name, so it has to be a buffer that can
  // be written.
  ASSERT_EQ(GX_log_open(other, "kept", table, GX_LOGFILE_READ, GX_LOGFILE_PERSISTENT, &log), 0);
  EXPECT_STREQ(table, "figures");
  GX_connection_free(other);
}

// Those of the library alone, for whom PostgreSQL lets signal them.
TEST_F(PostgresqlSessions, AreEndedByWhoMay) {
  const std::string role = store_.database() + "_guest";
  store_.psql("CREATE ROLE " + role + " LOGIN");
  GX_ERROR_A error{};
  GX_CONNECTION *guest = nullptr, *other = new_connection();
  ASSERT_EQ(GX_connection_create(nullptr, store_.instance().c_str(), nullptr, role.c_str(), nullptr,
                                 &error, &guest),
            0)
      << error.err_msg1;
  const auto users = [&] {
    GX_INSTANCE_USER_A* list = nullptr;
    int32_t count = 0;
    EXPECT_EQ(GX_connection_get_instance_users(handle_, &list, &count), 0);
    std::vector<std::pair<std::string, int32_t>> all;
    for (int32_t i = 0; i < count; ++i) {
      all.emplace_back(list[i].user_name, list[i].server_id);
      EXPECT_STREQ(list[i].node_name, "localhost");
    }
    GX_instance_free_users(list, count);
    return all;
  };
  uint32_t may = 9;
  EXPECT_EQ(GX_connection_user_has_terminate_priv(handle_, &may), 0);
  EXPECT_EQ(may, 1u);
  EXPECT_EQ(GX_connection_user_has_terminate_priv(guest, &may), 0);
  EXPECT_EQ(may, 0u);
  const auto first = users();
  // Those of `handle_`, `guest` and `other`; the sessions of psql are not listed.
  ASSERT_EQ(first.size(), 3u);
  const auto theirs = std::ranges::find(first, role, &std::pair<std::string, int32_t>::first);
  ASSERT_NE(theirs, first.end());
  const int32_t own = static_cast<int32_t>(number("SELECT pg_backend_pid()"));
  EXPECT_EQ(GX_connection_terminate(guest, 1, own), GXE_NO_PERMISSION);
  const int32_t server = std::stoi(
      store_.psql("SELECT pid FROM pg_stat_activity WHERE backend_type = 'checkpointer'"));
  // A process of PostgreSQL itself is refused even to one who may signal it.
  EXPECT_EQ(GX_connection_terminate(handle_, 1, server), GXE_NOT_A_SERVER_PROCESS);
  // With 1 a single session ends, with 2 all but the caller's, so the list shrinks from three to
  // two to one.
  EXPECT_EQ(GX_connection_terminate(handle_, 1, theirs->second), 0);
  EXPECT_EQ(users().size(), 2u);
  EXPECT_EQ(GX_connection_terminate(handle_, 2, 0), 0);
  EXPECT_EQ(users().size(), 1u);
  EXPECT_EQ(GX_connection_test_server(other, 0), GXE_DBMS_UNREACHABLE);
  GX_connection_free(guest);
  GX_connection_free(other);
  store_.psql("DROP ROLE " + role);
}

// Somebody at work has noticed a new name first, and keeps the entries until his transaction ends.
TEST_F(PostgresqlSessions, OthersWhoFollowANewNameLetNewOnesIn) {
  ASSERT_EQ(register_table(handle_, "t", "id"), 0);
  ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
  store_.psql("ALTER TABLE t RENAME TO numbers");
  ASSERT_EQ(GX_table_lock(handle_, "numbers", GX_TABLE_SHARED_SCHEMA_LOCK), 0);
  // This keeps the registry's rows locked until the commit. A new connection that insisted on
  // writing the new name there would wait for this same thread, and the test would hang.
  ASSERT_EQ(run("UPDATE kob_store.kob_registry SET description = 'all of them'"), 0);
  GX_CONNECTION* other = new_connection();
  EXPECT_NE(other, nullptr);
  GX_connection_free(other);
  ASSERT_EQ(GX_connection_commit_transaction(handle_), 0);
}

}  // namespace
