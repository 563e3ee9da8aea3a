// Connections to PostgreSQL that break off, wait for others, or lead to a standby.
#include <arpa/inet.h>
#include <gmock/gmock.h>
#include <netinet/in.h>
#include <signal.h>
#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <functional>
#include <thread>

#include "kob/connection_pool.h"
#include "kob/connection_settings.h"
#include "kob/database.h"
#include "tests/support/store.h"

namespace kob::test {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

// This is the tail of a query that tests append to a SELECT list of their own. It covers the
// sessions in the current database except the one that asks, so psql can end a test's connections
// without ending itself. As it stops inside the WHERE clause, more conditions can follow with AND.
constexpr char kOthers[] =
    " FROM pg_stat_activity WHERE datname = current_database() AND pid <> pg_backend_pid()";

// The table starts with the rows 1 and 2, and several tests count on finding just these two again.
// Rows that tests add have ids from 3 upwards.
class PostgresqlConnections : public Store {
 protected:
  void SetUp() override {
    Store::SetUp();
    ASSERT_EQ(run("CREATE TABLE t (id integer PRIMARY KEY, name varchar(20))"), GXE_SUCCESS);
    ASSERT_EQ(run("INSERT INTO t VALUES (1, 'one'), (2, 'two')"), GXE_SUCCESS);
  }
  // Leaves stream_ executed and open, so that the caller can fetch or describe. It returns the
  // first status that isn't success.
  int32_t select(const char* sql) {
    const int32_t status = GX_stream_prepare_sql(stream_, sql);
    return status ? status : GX_stream_execute(stream_);
  }
  // Rows until a status tells that they can't be stored.
  int32_t load(bool in_bulk) {
    static const char* kColumns[] = {"id"};
    int32_t status = GX_stream_insert_table(stream_, "t", 1, kColumns);
    if (!status) status = GX_stream_set_bulk_copy_mode(stream_, in_bulk);
    if (!status) status = GX_stream_set_write_mode(stream_, 1);
    // The loop has no end but a failing status, so it is for callers whose connection is going to
    // break. Ids begin at 10 to stay clear of the rows that the other checks count.
    for (int32_t id = 10; !status; ++id) {
      status = GX_stream_set_integer(stream_, 1, &id);
      if (!status) status = GX_stream_execute(stream_);
    }
    return status;
  }
};

TEST_F(PostgresqlConnections, TellNoTimeThatIsYetToCome) {
  // Twelve samples, 100 ms apart, span more than a second, so the clock passes from one second to
  // the next at least once while they are taken.
  for (int i = 0; i < 12; ++i, std::this_thread::sleep_for(100ms)) {
    GX_TM told{};
    ASSERT_EQ(GX_connection_get_database_time(handle_, &told), GXE_SUCCESS);
    using std::chrono::system_clock;  // time() is some milliseconds behind
    // The local clock is read after the database has answered. In the other order a correct answer
    // could seem to lie ahead.
    const time_t now = system_clock::to_time_t(system_clock::now());
    tm date{};
    localtime_r(&now, &date);
    const int now_of_hour = date.tm_min * 60 + date.tm_sec,
              told_of_hour = told.tm_min * 60 + told.tm_sec;
    // The difference is taken around the hour. Told 59:58 at 00:05, it is (5 - 3598 + 3600) % 3600
    // = 7, which is fine. Told one second too much, it is 3599 and fails. Anything up to half an
    // hour behind passes.
    EXPECT_LT((now_of_hour - told_of_hour + 3600) % 3600, 1800);
  }
}

// Whatever the client waits for then. Nothing is done twice, or half.
TEST_F(PostgresqlConnections, ThatBreakOffAreToldAtOnce) {
  // The trigger is deferred, so its sleep runs in the commit and not in the INSERT. That gives the
  // last case a commit that lasts long enough to be broken off.
  store_.psql(
      "CREATE FUNCTION wait() RETURNS trigger LANGUAGE plpgsql AS $$ BEGIN PERFORM pg_sleep(30); "
      "RETURN NULL; END $$; CREATE TABLE slow (id integer); CREATE CONSTRAINT TRIGGER wait AFTER "
      "INSERT ON slow DEFERRABLE INITIALLY DEFERRED FOR EACH ROW EXECUTE FUNCTION wait()");
  // Each work has to keep the client busy until its session is ended. What stands in before runs
  // to its end first, so that the break can't hit the preparations.
  const struct {
    const char* what;
    std::function<int32_t()> work;
    std::function<void()> before = [] {};
  } works[] = {
      {"a statement", [&] { return run("SELECT pg_sleep(30)"); }},
      {"a fetch",
       [&] {
         // A billion rows are far more than can be fetched in the 300 ms before the break, so the
         // loop ends through the lost connection and not through the last row.
         int32_t status = select("SELECT generate_series(1, 1000000000)");
         while (!status) status = GX_stream_fetch(stream_);
         return status;
       }},
      {"a load", [&] { return load(false); }},
      {"a load in bulk", [&] { return load(true); }},
      {"a commit", [&] { return GX_connection_commit_transaction(handle_); },
       [&] {
         // Both INSERTs return at once, since the sleep waits for the commit. Row 3 belongs to the
         // transaction that is broken off, and the count further down shows whether it was left
         // behind.
         EXPECT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
         EXPECT_EQ(run("INSERT INTO t VALUES (3, 'three')"), GXE_SUCCESS);
         EXPECT_EQ(run("INSERT INTO slow VALUES (1)"), GXE_SUCCESS);
       }},
  };
  for (const auto& [what, work, before] : works) {
    before();
    Clock::time_point ended;
    // The delay gives the work time to get going before the sessions are ended. The main thread
    // reads the time in ended after the join, so the two threads don't need a lock.
    std::thread other([&] {
      std::this_thread::sleep_for(300ms);
      store_.psql(std::string("SELECT pg_terminate_backend(pid)") + kOthers);
      ended = Clock::now();
    });
    EXPECT_EQ(work(), GXE_DBMS_UNREACHABLE) << what;
    // This is taken before the join, so it tells when the work came back and not when psql was
    // done. If the work returns first, the difference below is negative and passes.
    const Clock::time_point told = Clock::now();
    other.join();
    // Rows that have come already are given first, which takes a while on a busy machine.
    EXPECT_LT(told - ended, 8s) << what;
    GX_ERROR_A error{};
    for (int i = 0; i < 4; ++i)  // whoever tries on hears why it went, and hears it once
      EXPECT_EQ(GX_connection_start_transaction(handle_), GXE_DBMS_UNREACHABLE) << what;
    // The four attempts must not have replaced the reason for the loss with a mere remark that
    // there is no connection.
    EXPECT_EQ(GX_connection_get_ext_error(handle_, &error), GXE_SUCCESS);
    const std::string text = std::string(error.err_msg1) + error.err_msg2;
    EXPECT_EQ(text.find("connection not open"), text.npos) << what << ": " << text;
    // The stream belongs to the session that has ended. It is given up before the reconnect, and a
    // new one is made for the next case, as select() and load() work on stream_.
    GX_stream_free(stream_);
    ASSERT_EQ(GX_connection_reconnect(handle_, &error), GXE_SUCCESS) << error.err_msg1;
    ASSERT_EQ(GX_stream_create(handle_, &stream_), GXE_SUCCESS);
    // Two means that the commit that broke off has left nothing: with row 3 it would be three. Ids
    // from 10 upwards are left out, because a load may have stored some of its rows before the
    // break.
    EXPECT_EQ(number("SELECT count(*) FROM t WHERE id < 10"), 2) << what;
    // The next load begins at 10 again and would run into the primary key.
    store_.psql("DELETE FROM t WHERE id >= 10");  // blocks that were stored before
  }
}

// One login waits for the store's tables, and an administrator ends its session. The server is
// there for all others.
TEST_F(PostgresqlConnections, ThatAreEndedDuringTheirLoginKeepNobodyOut) {
  ASSERT_EQ(register_table(handle_, "t", "id", GX_ROWID_USER), GXE_SUCCESS);
  // This finds whoever is waiting for a lock on the registry. It serves twice below, first to see
  // that somebody waits and then to pick the process to end.
  const std::string who =
      " FROM pg_locks WHERE NOT granted AND relation = 'kob_store.kob_registry'::regclass";
  std::thread administrator([&] {
    // LOCK TABLE without a mode takes an ACCESS EXCLUSIVE lock, which holds up even readers. The
    // block then looks every 10 ms for a session that waits and ends it. The lock goes with the
    // transaction when psql is done.
    store_.psql("BEGIN; LOCK TABLE kob_store.kob_registry; DO $$ BEGIN WHILE NOT EXISTS (SELECT 1" +
                who + ") LOOP PERFORM pg_sleep(0.01); END LOOP; PERFORM pg_terminate_backend(pid)" +
                who + "; END $$");
  });
  // The login must not start before the lock is requested. Otherwise it could get through first,
  // the administrator would go on looking for somebody who waits, and the join would hang.
  while (number("SELECT count(*) FROM pg_locks WHERE mode = 'AccessExclusiveLock' AND relation = "
                "'kob_store.kob_registry'::regclass") == 0)
    std::this_thread::sleep_for(10ms);
  GX_CONNECTION* ended = nullptr;
  GX_ERROR_A error{};
  EXPECT_EQ(GX_connection_create(nullptr, store_.instance().c_str(), nullptr, nullptr, nullptr,
                                 &error, &ended),
            GXE_DBMS_UNREACHABLE);
  // The error has to carry the server's own reason, so that a session that was ended can be told
  // from a server that can't be reached.
  EXPECT_NE(std::string_view(error.err_msg1).find("administrator command"), std::string::npos)
      << error.err_msg1;
  EXPECT_STREQ(error.err_msg2, "SQLSTATE=08006");
  administrator.join();
  // This login comes straight after the one that failed, but after the join, since the lock on the
  // registry could hold it up until then.
  GX_connection_free(new_connection());
}

// Answers that have no status of their own.
TEST_F(PostgresqlConnections, ThatAreGoneGiveNoEmptyAnswers) {
  ASSERT_EQ(register_table(handle_, "t", "row_id"), GXE_SUCCESS);
  // The session ends between two calls, so the client learns of it in the next one.
  store_.psql(std::string("SELECT pg_terminate_backend(pid)") + kOthers);
  char user[130] = "";
  // The first call meets the ended session and the other two follow it on the same handle. All
  // three have to return the status, and not an empty name or a time of zero.
  EXPECT_EQ(GX_connection_get_user_name(handle_, user), GXE_DBMS_UNREACHABLE);
  EXPECT_EQ(GX_connection_get_server_time(handle_), GXE_DBMS_UNREACHABLE);
  EXPECT_EQ(GX_log_combine64(handle_, "a", "b", "c", GX_LOGFILE_UNION), GXE_DBMS_UNREACHABLE);
}

// Neither those that wait there when their server process ends, nor those that an application has.
TEST_F(PostgresqlConnections, ThatHaveEndedLeaveThePool) {
  // This is the size of the pool as well as the number of connections that the test takes. With
  // both alike the pool is full, and a place that isn't given back shows.
  constexpr int32_t kMost = 3;
  GX_connpool_disable();
  ASSERT_EQ(GX_connpool_enable(300, kMost), GXE_SUCCESS);
  const auto end_all = [&] {  // and wait until they are gone
    // With a second argument the function waits up to 5000 ms for each process to end. Without it
    // the calls that follow could still meet a session that is about to go.
    store_.psql(std::string("SELECT pg_terminate_backend(pid, 5000)") + kOthers);
  };
  // A connection counts as working when a statement runs on a stream of its own. Having a handle
  // isn't enough, as its server process may be gone.
  const auto works = [](GX_CONNECTION* handle) {
    GX_STREAM* stream = nullptr;
    int32_t status = GX_stream_create(handle, &stream);
    if (!status) status = GX_stream_prepare_sql(stream, "SELECT 1");
    if (!status) status = GX_stream_execute(stream);
    GX_stream_free(stream);
    return status;
  };
  // The first vector holds the connections that rest in the pool when their sessions end, the
  // second those that are in use when it happens again.
  std::vector<GX_CONNECTION*> handles, kept;
  for (int i = 0; i < kMost; ++i) handles.push_back(new_connection());
  for (GX_CONNECTION* handle : handles)
    ASSERT_EQ(GX_connection_release_to_pool(handle), GXE_SUCCESS);
  end_all();
  // What rests in the pool is dead by now. The handle must still come back with a session that
  // works.
  EXPECT_EQ(GX_connection_acquire_from_pool(handles[0]), GXE_SUCCESS);
  EXPECT_EQ(works(handles[0]), GXE_SUCCESS);
  // Two new connections and handles[0] make three, so the pool has reached its limit when the
  // sessions are ended for the second time.
  for (int i = 1; i < kMost; ++i) {
    kept.push_back(new_connection());
    EXPECT_EQ(works(kept.back()), GXE_SUCCESS);
  }
  kept.push_back(handles[0]);
  end_all();
  // A connection without a session must not go back into the pool, so each release has to fail.
  // The handles remain with the test, which frees them at the end.
  for (GX_CONNECTION* handle : kept) EXPECT_LT(GX_connection_release_to_pool(handle), 0);
  // The three in kept aren't freed yet. If they still counted against the limit of three, there
  // would be no place for a new connection.
  for (int i = 0; i < kMost; ++i) {  // though nobody has freed the others
    handles[i] = new_connection();
    EXPECT_EQ(works(handles[i]), GXE_SUCCESS);
    GX_connection_free(handles[i]);
  }
  for (GX_CONNECTION* handle : kept) GX_connection_free(handle);
  GX_connpool_disable();
}

// All that a connection tells of itself, in its own words and in those of PostgreSQL.
std::string all_that_is_told(GX_CONNECTION* handle) {
  // Everything goes into one text of lines, so two states can be compared with a single ==, and a
  // failure shows the lines that differ.
  std::string told;
  const auto add = [&](const char* what, auto value) {
    ((told += what) += ": ") += std::to_string(value) + "\n";
  };
  // These start at -1, so a call that succeeds without setting its value shows up in the text.
  int32_t interval = -1, level = -1, is_read_only = -1;
  GX_STREAM_SPEC spec{};
  GX_ERROR_A error{};
  // The error is read before anything else, since the calls that follow could replace it.
  GX_connection_get_ext_error(handle, &error);
  add("error", error.kob_error);
  EXPECT_EQ(GX_connection_get_transaction_autocommit(handle, &interval), 0);
  add("interval", interval);
  EXPECT_EQ(GX_connection_get_current_isolation_level(handle, &level), 0);
  add("isolation", level);
  EXPECT_EQ(GX_connection_is_read_only(handle, &is_read_only), 0);
  add("read only", is_read_only);
  EXPECT_EQ(GX_connection_get_stream_spec(handle, &spec), 0);
  // The settings are read as a row of 32-bit integers, so each of them gets into the text without
  // being named.
  for (size_t i = 0; i < sizeof spec / sizeof(int32_t); ++i)
    add("stream", reinterpret_cast<const int32_t*>(&spec)[i]);
  char schema[420] = "";
  EXPECT_EQ(GX_connection_get_default_schema(handle, schema), 0);
  (told += schema) += '\n';

  GX_STREAM* stream = nullptr;
  GX_COLUMN_DEF_A column{};
  EXPECT_EQ(GX_stream_create(handle, &stream), 0);
  EXPECT_EQ(GX_stream_prepare_sql(stream, "SELECT name FROM t"), 0);
  EXPECT_EQ(GX_stream_describe_column(stream, 1, &column), 0);
  // The type that is reported for a varchar column shows whether a property for strings, such as
  // the one that ThatWereUsedAreLikeNewOnes sets, is still in force.
  add("type of text", column.kob_type);
  GX_stream_close(stream, 1);
  // Each question reads one kind of thing that a session can keep: settings, the role, cursors,
  // channels, statements from PREPARE, temporary tables and advisory locks. Statements that were
  // prepared through the protocol have from_sql false and are left out, so a connection may keep
  // those.
  for (const char* question :
       {"SELECT name || ' = ' || setting FROM pg_settings WHERE source = 'session' AND name <> "
        "'plan_cache_mode' ORDER BY name",
        "SELECT current_user || ' for ' || session_user", "SELECT name::text FROM pg_cursors",
        "SELECT pg_listening_channels()", "SELECT name FROM pg_prepared_statements WHERE from_sql",
        "SELECT relname::text FROM pg_class WHERE relpersistence = 't' AND "
        "pg_table_is_visible(oid)",
        "SELECT count(*)::text FROM pg_locks WHERE locktype = 'advisory' AND pid = "
        "pg_backend_pid()"}) {
    EXPECT_EQ(GX_stream_prepare_sql(stream, question), 0) << question;
    EXPECT_EQ(GX_stream_execute(stream), 0) << question;
    for (char text[4096] = ""; !GX_stream_fetch(stream); (told += text) += '\n')
      GX_stream_get_string(stream, 1, text);
    GX_stream_close(stream, 1);
  }
  // PostgreSQL refuses lastval() in a session that hasn't drawn from a sequence yet. If it gives
  // an answer here, something is left of an earlier client. It doesn't matter whether the prepare
  // or the execute fails.
  EXPECT_NE(GX_stream_prepare_sql(stream, "SELECT lastval()") || GX_stream_execute(stream), 0);
  GX_stream_free(stream);
  return told;
}

// They go by what the last login of this process has found, for as long as nobody changes anything.
TEST_F(PostgresqlConnections, CatchUpWithOthersAtEachLogin) {
  // Roles belong to the whole cluster and not to one database, so the name is built from that of
  // the test's database to keep tests apart.
  const std::string gone = store_.database() + "_gone";
  ASSERT_EQ(run("CREATE TABLE towns (name varchar(40))"), GXE_SUCCESS);
  ASSERT_EQ(register_table(handle_, "towns", "id"), GXE_SUCCESS);
  // The second round shows that a login looks again after an earlier one has already caught up
  // with a change.
  for (const char* name : {"first", "second"}) {
    for (int i = 0; i < 2; ++i) GX_connection_free(new_connection());  // the last has nothing to do
    // The role makes an entry as itself and is dropped, so the entry names a maker that no longer
    // exists. This happens behind the back of the process, which has just seen the store without
    // the entry.
    store_.psql("CREATE ROLE " + gone + "; SET SESSION AUTHORIZATION " + gone +
                "; INSERT INTO kob_store.kob_locators (name, category, type, description) VALUES "
                "('" +
                name + "', '', 0, ''); RESET SESSION AUTHORIZATION; DROP ROLE " + gone);
    GX_connection_free(new_connection());  // the owner of the store inherits the entry
    // psql logs in as the owner of the store, so "t" means that the login before has passed the
    // entry on to him.
    EXPECT_EQ(store_.psql("SELECT made_by::text = current_user FROM kob_store.kob_locators WHERE "
                          "name = '" +
                          std::string(name) + "'"),
              "t");
  }
}

TEST_F(PostgresqlConnections, StayInTheirDatabase) {
  // A PostgreSQL session is bound to the database that it has logged in to. Naming that one
  // changes nothing and succeeds, while any other can't be reached from here.
  EXPECT_EQ(GX_database_use(handle_, store_.database().c_str()), GXE_SUCCESS);
  EXPECT_EQ(GX_database_use(handle_, "template1"), GXE_DBMS_UNSUPPORTED);
}

// Whatever the one has done to it who had it before.
TEST_F(PostgresqlConnections, ThatWereUsedAreLikeNewOnes) {
  GX_connpool_disable();
  // With room for one connection, the next client gets the session that this one leaves. Other
  // tests below rely on the same.
  ASSERT_EQ(GX_connpool_enable(300, 1), GXE_SUCCESS);
  const std::string role = store_.database() + "_reader";
  store_.psql("CREATE ROLE " + role + "; GRANT SELECT ON t TO " + role +
              "; CREATE TABLE s (id serial, n integer)");
  // The connection of the fixture was made before the pool was enabled, so it is replaced by one
  // that is made with the pool in place.
  GX_stream_free(stream_);
  GX_connection_free(handle_);
  handle_ = new_connection();
  // The session id proves later that the same session came back. If a new one were made instead,
  // the comparison would succeed without showing anything.
  const int32_t session = GX_connection_get_session_id(handle_);
  // This has to be taken before anything is changed, as it is what the used session must look like
  // again.
  const std::string fresh = all_that_is_told(handle_);
  ASSERT_EQ(GX_stream_create(handle_, &stream_), GXE_SUCCESS);
  ASSERT_EQ(GX_connection_set_transaction_autocommit(handle_, 2), GXE_SUCCESS);
  ASSERT_EQ(GX_connection_set_isolation_level(handle_, 6), GXE_SUCCESS);
  ASSERT_EQ(GX_connection_set_property(handle_, "GX_UNICODE_STRING_TYPE_ONLY", "TRUE"), 0);
  GX_STREAM_SPEC spec{};
  ASSERT_EQ(GX_connection_get_stream_spec(handle_, &spec), GXE_SUCCESS);
  spec.min_size = 4711;
  spec.pool_size = 1 << 30 | 3;  // streams rest with their settings
  ASSERT_EQ(GX_connection_set_stream_spec(handle_, &spec), GXE_SUCCESS);
  // Each statement leaves something that one of the questions in all_that_is_told() finds; the
  // INSERT, for one, draws from a sequence, which lastval() shows. SET ROLE comes last, because
  // the role may read t but do little else.
  for (const std::string& sql :
       {std::string("INSERT INTO s (n) VALUES (1)"), std::string("CREATE TEMP TABLE x (n integer)"),
        std::string("LISTEN others"), std::string("PREPARE mine AS SELECT 1"),
        std::string("DECLARE c CURSOR WITH HOLD FOR SELECT 1"),
        std::string("SELECT pg_advisory_lock(5)"), std::string("SET search_path = pg_catalog"),
        "SET ROLE " + role})
    ASSERT_EQ(run(sql.c_str()), GXE_SUCCESS) << sql;
  GX_stream_free(stream_);
  ASSERT_EQ(GX_stream_create(handle_, &stream_), GXE_SUCCESS);
  ASSERT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
  // The role has no right to insert, so this fails and leaves a transaction that is both open and
  // aborted. The connection goes into the pool in that state. The table is named with its schema
  // because the search path no longer leads there.
  EXPECT_NE(run("INSERT INTO public.t VALUES (3, 'three')"), GXE_SUCCESS);
  GX_stream_free(stream_);
  stream_ = nullptr;
  ASSERT_EQ(GX_connection_release_to_pool(handle_), GXE_SUCCESS);

  GX_connection_free(handle_);
  handle_ = new_connection();
  // Without this the comparison below could pass on a new session.
  ASSERT_EQ(GX_connection_get_session_id(handle_), session);  // it is the same one
  EXPECT_EQ(all_that_is_told(handle_), fresh);
  ASSERT_EQ(GX_stream_create(handle_, &stream_), GXE_SUCCESS);
  ASSERT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
  // The earlier client had set an interval of 2 for commits. If it were still in force, rows could
  // be committed on the way, and the count after the rollback would be more than 2.
  for (const char* row : {"(3, '')", "(4, '')", "(5, '')"})
    ASSERT_EQ(run((std::string("INSERT INTO t VALUES ") + row).c_str()), GXE_SUCCESS);
  ASSERT_EQ(GX_connection_rollback_transaction(handle_), GXE_SUCCESS);
  EXPECT_EQ(store_.psql("SELECT count(*) FROM t"), "2");
  GX_connpool_disable();
  // PostgreSQL doesn't drop a role that still has rights on something, so its grants have to go
  // first.
  store_.psql("DROP OWNED BY " + role + "; DROP ROLE " + role);
}

// What one client has had prepared serves the next, unless names had another meaning then.
TEST_F(PostgresqlConnections, KeepInThePoolWhatIsPrepared) {
  GX_connpool_disable();
  ASSERT_EQ(GX_connpool_enable(300, 1), GXE_SUCCESS);
  int64_t prepared = 0;  // the number of the statement that reads the name
  // Hands the connection round through the pool, lets the new client run the given statements, and
  // then reads the name of row 1 as a table query. It also notes the number of the statement that
  // was used, so a caller can tell one that was kept from one that was prepared anew.
  const auto read_name = [&](const std::vector<const char*>& before) {
    GX_stream_free(stream_);
    GX_connection_release_to_pool(handle_);
    GX_connection_free(handle_);
    handle_ = new_connection();
    EXPECT_EQ(GX_stream_create(handle_, &stream_), GXE_SUCCESS);
    for (const char* sql : before) EXPECT_EQ(run(sql), GXE_SUCCESS) << sql;
    // The parameters for tables and conditions are writable strings, hence the arrays. The buffer
    // for the name has 21 bytes, for 20 characters and the final zero.
    char table[] = "t", *tables[] = {table}, where[] = "id = 1", name[21] = "";
    const char* columns[] = {"name"};
    const GX_SQL_CONSTRUCT_A from = {1, tables, where};
    EXPECT_EQ(GX_stream_query(stream_, 1, columns, &from), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_fetch(stream_), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_get_string(stream_, 1, name), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
    // The name of such a statement has four characters before its number. The largest number
    // belongs to the latest statement, so the value stays the same as long as none is prepared
    // again.
    prepared = number(
        "SELECT max(substr(name, 5)::bigint) FROM pg_prepared_statements WHERE statement LIKE "
        "'%(/*%id = 1/*%*/))'");
    return std::string(name);
  };
  for (int i = 0; i < 2; ++i) EXPECT_EQ(read_name({}), "one");  // at the login names may change
  const int64_t first = prepared;
  EXPECT_EQ(read_name({}), "one");
  // The same number as before means that the statement of the previous client was used again.
  EXPECT_EQ(prepared, first);
  // PostgreSQL looks for a table among the temporary ones first, so t now means another table
  // although the query has the same text. The statement from before must not serve it.
  EXPECT_EQ(read_name({"CREATE TEMP TABLE t (id integer, name varchar(20))",
                       "INSERT INTO t VALUES (1, 'another')"}),
            "another");
  // The temporary table has to be gone with its client, and the name leads to the first table
  // again.
  EXPECT_EQ(read_name({}), "one");
  // Here the name changes its meaning through the search path, without a temporary table.
  EXPECT_EQ(read_name({"CREATE SCHEMA s", "CREATE TABLE s.t AS SELECT 1 AS id, 'third' AS name",
                       "SET search_path = s"}),
            "third");
  EXPECT_EQ(read_name({}), "one");
  GX_connpool_disable();
}

// Each warning is news on the connection, of which a short answer may bring only so much.
TEST_F(PostgresqlConnections, LoadForAsLongAsItTakesBehindAShortAnswer) {
  store_.psql(
      "CREATE FUNCTION warn() RETURNS trigger LANGUAGE plpgsql AS $$ BEGIN RAISE WARNING 'slow'; "
      "PERFORM pg_sleep(0.001); RETURN NEW; END $$; CREATE TRIGGER warn BEFORE INSERT ON t FOR "
      "EACH ROW EXECUTE FUNCTION warn()");
  // The trigger sleeps for a millisecond and warns for each row, so 300 rows bring 300 warnings
  // and take at least 0.3 seconds.
  constexpr int32_t kRows = 300;
  for (const bool in_bulk : {false, true}) {
    // The two loads write the ids 100 to 399 and 1000 to 1299. They don't collide, and the count
    // from first upwards finds the rows of the current load alone.
    const int32_t first = in_bulk ? 1000 : 100;
    // This is the short answer that comes before the load on the same connection. Whatever limit
    // applied to it must not cut off the load.
    ASSERT_EQ(number("SELECT id FROM t WHERE id = 1"), 1);
    const char* columns[] = {"id"};
    ASSERT_EQ(GX_stream_insert_table(stream_, "t", 1, columns), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_set_bulk_copy_mode(stream_, in_bulk), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_set_write_mode(stream_, 1), GXE_SUCCESS);
    for (int32_t id = first; id < first + kRows; ++id) {
      ASSERT_EQ(GX_stream_set_integer(stream_, 1, &id), GXE_SUCCESS);
      ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    }
    EXPECT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS) << in_bulk;
    EXPECT_EQ(number("SELECT count(*) FROM t WHERE id >= " + std::to_string(first)), kRows);
  }
}

// Few rows come at once, and many as they are read.
TEST_F(PostgresqlConnections, ReadWindowsOfAnySizeForWhoeverComesNext) {
  GX_connpool_disable();
  ASSERT_EQ(GX_connpool_enable(300, 1), GXE_SUCCESS);
  // With notes of 1000 characters all rows together make some 20 MB, against a few kilobytes for
  // the small windows. The points lie at x = 0.001 to 20.0 with y = 0.
  constexpr int32_t kAll = 20'000;
  store_.psql(
      "CREATE TABLE p (id integer PRIMARY KEY, note varchar(1000), shape geometry(Point,4326)); "
      "INSERT INTO p SELECT i, repeat('x', 1000), ST_SetSRID(ST_MakePoint(i / 1000.0, 0), 4326) "
      "FROM generate_series(1, " +
      std::to_string(kAll) + ") i; CREATE INDEX ON p USING gist (shape)");
  GX_COORDREF* degrees = nullptr;
  GX_SHAPE* window = nullptr;
  ASSERT_EQ(GX_coordref_create(&degrees), GXE_SUCCESS);
  ASSERT_EQ(GX_coordref_set_by_id(degrees, 4326), GXE_SUCCESS);
  ASSERT_EQ(GX_shape_create(degrees, &window), GXE_SUCCESS);
  // The sizes go up, repeat and drop back to 3, and each round takes over the session of the one
  // before. So a way of reading that suited one size has to do for another as well.
  for (const bool in_transaction : {false, true})
    for (const int32_t wanted : {3, 4, 5, kAll, kAll, 3}) {
      GX_stream_free(stream_);
      GX_connection_release_to_pool(handle_);
      GX_connection_free(handle_);
      handle_ = new_connection();
      ASSERT_EQ(GX_stream_create(handle_, &stream_), GXE_SUCCESS);
      if (in_transaction) ASSERT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
      char table[] = "p", *tables[] = {table};
      const char* columns[] = {"id", "note", "shape"};
      const GX_SQL_CONSTRUCT_A from = {1, tables, nullptr};
      ASSERT_EQ(GX_stream_query(stream_, 3, columns, &from), GXE_SUCCESS);
      // The right edge lies halfway between two points. For 3 wanted rows it is at 0.0035, which
      // takes in 0.001, 0.002 and 0.003 but not 0.004, so rounding can't change the number of
      // rows.
      const GX_ENVELOPE envelope{-1, -1, (wanted + 0.5) / 1000, 1};
      ASSERT_EQ(GX_shape_generate_rectangle(&envelope, window), GXE_SUCCESS);
      GX_FILTER_A filter{};
      strcpy(filter.table, "p");
      strcpy(filter.column, "shape");
      filter.filter_type = GX_SHAPE_FILTER;
      filter.truth = 1;
      filter.shape = window;
      ASSERT_EQ(GX_stream_set_spatial_constraints64(stream_, 1, 0, 1, &filter), GXE_SUCCESS);
      ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
      int64_t count = 0, sum = 0;
      // The increment runs after the body, so sum adds the id that was read in this round.
      for (int32_t id = 0; !GX_stream_fetch(stream_); ++count, sum += id)
        EXPECT_EQ(GX_stream_get_integer(stream_, 1, &id), GXE_SUCCESS);
      EXPECT_EQ(count, wanted);
      // The ids from 1 to n add up to n * (n + 1) / 2, which is 6 for three rows. A row that came
      // twice in place of another would pass the count but not this.
      EXPECT_EQ(sum, int64_t{wanted} * (wanted + 1) / 2);
      ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
      if (in_transaction) {
        // The transaction must still be usable after the rows were read. The rollback takes row 3
        // away, so that the next round can insert the same key.
        EXPECT_EQ(run("INSERT INTO t VALUES (3, 'three')"), GXE_SUCCESS);
        ASSERT_EQ(GX_connection_rollback_transaction(handle_), GXE_SUCCESS);
      }
    }
  GX_shape_free(window);
  GX_coordref_free(degrees);
  GX_connpool_disable();
}

// Whatever is known of tables when a connection comes to rest.
TEST_F(PostgresqlConnections, LearnInThePoolWhatOthersHaveDone) {
  GX_connpool_disable();
  ASSERT_EQ(GX_connpool_enable(300, 1), GXE_SUCCESS);
  // The function does its work out of sight of the client's SQL: "SELECT hide()" doesn't show that
  // it makes a temporary table, prepares a statement and changes the search path. The reset in the
  // pool can't go by the text alone.
  store_.psql(
      "CREATE FUNCTION hide() RETURNS void LANGUAGE plpgsql AS $$ BEGIN CREATE TEMP TABLE t (id "
      "integer, name varchar(20)); INSERT INTO t VALUES (1, 'hidden'); EXECUTE 'PREPARE p AS "
      "SELECT 1'; PERFORM set_config('search_path', 'pg_temp', false); END $$; CREATE SCHEMA "
      "other; "
      "CREATE TABLE other.t AS SELECT 1 AS id, 'other'::varchar(20) AS name");
  // Passes the connection through the pool and reads the name of row 1. A failure comes back as
  // its status in text, so that a missing table can be expected like any other answer.
  const auto read_name = [&]() -> std::string {
    GX_stream_free(stream_);
    EXPECT_EQ(GX_connection_release_to_pool(handle_), GXE_SUCCESS);
    GX_connection_free(handle_);
    handle_ = new_connection();
    EXPECT_EQ(GX_stream_create(handle_, &stream_), GXE_SUCCESS);
    char table[] = "t", *tables[] = {table}, where[] = "id = 1", name[21] = "";
    const char* columns[] = {"name"};
    const GX_SQL_CONSTRUCT_A from = {1, tables, where};
    int32_t status = GX_stream_query(stream_, 1, columns, &from);
    if (!status) status = GX_stream_execute(stream_);
    if (!status) status = GX_stream_fetch(stream_);
    if (!status) status = GX_stream_get_string(stream_, 1, name);
    EXPECT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
    return status ? std::to_string(status) : name;
  };
  GX_connection_free(handle_);
  handle_ = new_connection();
  // The stream went with the connection that was freed, and read_name() begins by freeing stream_,
  // so the pointer must not be left as it was.
  stream_ = nullptr;
  // The cases build on each other, and their order matters: the last one moves its table to the
  // name that the one before has set free. A null name stands for a table that isn't found.
  const struct {
    const char *by_others, *by_client, *name;
  } cases[] = {
      {"", "", "one"},
      {"UPDATE t SET name = 'first'", "", "first"},
      {"ALTER TABLE t RENAME name TO former; ALTER TABLE t ADD name varchar(20) DEFAULT 'new'", "",
       "new"},
      {"ALTER TABLE t RENAME TO old; CREATE TABLE t AS SELECT 1 AS id, 'made'::varchar(20) AS name",
       "", "made"},
      {"", "SELECT hide()", "made"},
      {"", "SELECT set_config('search_path', 'other', false)", "made"},
      {"DROP TABLE t", "", nullptr},
      {"ALTER TABLE other.t SET SCHEMA public", "", "other"},
  };
  for (const auto& [by_others, by_client, name] : cases) {
    // The change comes while the connection is still in use. It rests in the pool afterwards,
    // inside read_name(), and what it knew of the table until then is out of date.
    if (*by_others) store_.psql(by_others);
    if (*by_client) EXPECT_EQ(run(by_client), GXE_SUCCESS);
    if (name)
      EXPECT_EQ(read_name(), name) << by_others << by_client;
    else
      EXPECT_EQ(read_name(), std::to_string(GXE_TABLE_NOT_FOUND));
    // The PREPARE inside hide() must not reach the next client either.
    EXPECT_EQ(number("SELECT count(*) FROM pg_prepared_statements WHERE from_sql"), 0);
  }
  GX_connpool_disable();
}

// ... and a text of theirs that comes again may mean something else.
TEST_F(PostgresqlConnections, ReadInThePoolWhatSqlOfClientsMeansByNow) {
  // Setting the search path for the database affects sessions that log in later, so the connection
  // is replaced below. With early in front of public, whatever somebody puts there is found before
  // its namesake. The two new columns serve the later cases.
  store_.psql(
      "CREATE SCHEMA early; ALTER DATABASE " + store_.database() +
      " SET search_path = early, public; ALTER TABLE t ADD code numeric DEFAULT 1, ADD since "
      "timestamptz");
  GX_connpool_disable();
  ASSERT_EQ(GX_connpool_enable(300, 1), GXE_SUCCESS);
  GX_stream_free(stream_);
  GX_connection_free(handle_);
  handle_ = new_connection();
  stream_ = nullptr;
  // Passes the connection through the pool, runs the SQL on it and gives the first value as text.
  // The described type decides how it is read, so an outdated description would lead to the wrong
  // call. A result without rows gives "nothing".
  const auto read = [&](const char* sql) -> std::string {
    GX_stream_free(stream_);
    EXPECT_EQ(GX_connection_release_to_pool(handle_), GXE_SUCCESS);
    GX_connection_free(handle_);
    handle_ = new_connection();
    EXPECT_EQ(GX_stream_create(handle_, &stream_), GXE_SUCCESS);
    GX_COLUMN_DEF_A column{};
    char name[21] = "";
    int32_t number = 0, status = select(sql);
    if (!status) status = GX_stream_describe_column(stream_, 1, &column);
    if (!status) status = GX_stream_fetch(stream_);
    const bool is_number = column.kob_type == GX_INT32_TYPE;
    if (!status)
      status = is_number ? GX_stream_get_integer(stream_, 1, &number)
                         : GX_stream_get_string(stream_, 1, name);
    EXPECT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
    if (status == GXE_STREAM_FINISHED) return "nothing";
    return status ? "status " + std::to_string(status) : is_number ? std::to_string(number) : name;
  };
  constexpr char kByKey[] = "SELECT name FROM t WHERE id = 1";
  // A table that is made anew needs all four columns, since later cases ask for code and since.
  constexpr char kMade[] =
      "1 AS id, 'made'::varchar(20) AS name, 1.0 AS code, NULL::timestamptz AS since";
  // Each case starts from what the ones before have left. In the one with 'now', PostgreSQL turns
  // the word into a time when it parses the statement, so a statement kept from earlier would
  // compare with a moment before the UPDATE and find nothing. In the last two, a new function or
  // operator matches the types exactly and is preferred to the built-in one, which needs a
  // conversion.
  const struct {
    const char* sql;
    std::string by_others;
    const char *before, *after;
  } cases[] = {
      {kByKey,
       "ALTER TABLE t RENAME name TO former; ALTER TABLE t ADD name varchar(20) DEFAULT 'new'",
       "one", "new"},
      {kByKey, "ALTER TABLE t ALTER name DROP DEFAULT, ALTER name TYPE integer USING 7", "new",
       "7"},
      {kByKey, "ALTER TABLE t RENAME TO old; CREATE TABLE public.t AS SELECT " + std::string(kMade),
       "7", "made"},
      {kByKey,
       "CREATE TABLE early.t AS SELECT id, 'early'::varchar(20) AS name, code, since FROM t",
       "made", "early"},
      {"SELECT name FROM t WHERE since < 'now'", "UPDATE t SET since = clock_timestamp()",
       "nothing", "early"},
      {"SELECT upper(name) FROM t",
       "CREATE FUNCTION upper(varchar) RETURNS text LANGUAGE sql RETURN 'better'", "EARLY",
       "better"},
      {"SELECT name FROM t WHERE code = 1",
       "CREATE FUNCTION no(numeric, integer) RETURNS boolean LANGUAGE sql RETURN false; CREATE "
       "OPERATOR = (LEFTARG = numeric, RIGHTARG = integer, FUNCTION = no)",
       "early", "nothing"},
  };
  for (const auto& [sql, by_others, before, after] : cases) {
    // The repeated reads give the session the chance to keep the text and reuse it. A single read
    // after the change then has to show the new meaning at once.
    for (int i = 0; i < 6; ++i) EXPECT_EQ(read(sql), before) << sql;
    store_.psql(by_others);
    EXPECT_EQ(read(sql), after) << by_others;
  }
  GX_connpool_disable();
}

// Who has only worked with rows leaves nothing that would have to go, unless functions have run for
// him that somebody has put into the table, at whatever time.
TEST_F(PostgresqlConnections, KeepInThePoolNothingThatTablesHaveDone) {
  GX_connpool_disable();
  ASSERT_EQ(GX_connpool_enable(300, 1), GXE_SUCCESS);
  GX_stream_free(stream_);
  GX_connection_free(handle_);
  handle_ = new_connection();
  stream_ = nullptr;
  // The setting is made with false as the last argument, so it outlasts the transaction and stays
  // in the session until something resets it. It is the trace by which the test sees that a
  // function has run, whether through a trigger, a check or a domain.
  store_.psql(R"(
    CREATE FUNCTION leave() RETURNS boolean LANGUAGE plpgsql AS
      $$ BEGIN PERFORM set_config('kob.left', 'something', false); RETURN true; END $$;
    CREATE FUNCTION act() RETURNS trigger LANGUAGE plpgsql AS
      $$ BEGIN PERFORM leave(); RETURN coalesce(NEW, OLD); END $$;
    CREATE DOMAIN word AS varchar(20) CHECK (leave()))");
  // Reads, updates, inserts and deletes a row, so a trigger or check for any of these gets its
  // turn. Row 7 comes and goes, which leaves the same rows for the next round. The DELETE has to
  // be last, because expect_nothing() looks for it as the latest statement of the session.
  const auto work = [&] {
    const char* columns[] = {"id", "name"};
    const int32_t id = 7;
    ASSERT_EQ(GX_stream_create(handle_, &stream_), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_fetch_row(stream_, "t", 1, 2, columns), GXE_SUCCESS);
    GX_stream_close(stream_, 1);
    EXPECT_EQ(GX_stream_set_row(stream_, "t", 1, 1, columns + 1), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_set_string(stream_, 1, "new"), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    GX_stream_close(stream_, 1);
    EXPECT_EQ(GX_stream_insert_table(stream_, "t", 1, columns), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_set_integer(stream_, 1, &id), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    GX_stream_close(stream_, 1);
    EXPECT_EQ(GX_stream_delete_row(stream_, "t", id), GXE_SUCCESS);
    GX_stream_free(stream_);
  };
  // Releasing and acquiring the same handle stands for a change of clients.
  const auto next_client = [&] {
    ASSERT_EQ(GX_connection_release_to_pool(handle_), GXE_SUCCESS);
    ASSERT_EQ(GX_connection_acquire_from_pool(handle_), GXE_SUCCESS);
  };
  // For a plain table the session must at some time be passed on without a statement in between.
  // For one that can run functions this must not happen in any round. In both cases no trace may
  // be left for the next client.
  const auto expect_nothing = [&](bool is_plain) {
    bool was_left_alone = false;
    // The first ones find out, and all is forgotten once a second.
    for (int i = 0; i < (is_plain ? 50 : 4) && !was_left_alone; ++i) {
      work();
      next_client();
      // pg_stat_activity shows the latest statement of an idle session. If that is still the
      // DELETE after the change of clients, nothing was sent to reset the session.
      was_left_alone |= store_.psql("SELECT count(*)" + std::string(kOthers) +
                                    " AND query LIKE 'DELETE%'") == "1";
    }
    EXPECT_EQ(was_left_alone, is_plain);
    ASSERT_EQ(GX_stream_create(handle_, &stream_), GXE_SUCCESS);
    // The setting is null if it was never made and may be an empty text after a reset. nullif()
    // makes both null, which count() leaves out. With 'something' left over, the answer would be
    // 1.
    EXPECT_EQ(number("SELECT count(nullif(current_setting('kob.left', true), ''))"), 0);
    GX_stream_free(stream_);
    stream_ = nullptr;
    next_client();
  };
  const struct {
    const char *change, *end;
  } cases[] = {
      {"CREATE TRIGGER act BEFORE DELETE ON t FOR EACH ROW EXECUTE FUNCTION act()",
       "DROP TABLE t; CREATE TABLE t (id integer PRIMARY KEY, name varchar(20)); INSERT INTO t "
       "VALUES (1, 'one')"},
      {"ALTER TABLE t ADD CONSTRAINT c CHECK (leave())", "ALTER TABLE t DROP CONSTRAINT c"},
      {"ALTER TABLE t ALTER name TYPE word", "ALTER TABLE t ALTER name TYPE varchar(20)"},
      {"ALTER TABLE t ADD b boolean DEFAULT leave()", "ALTER TABLE t DROP b"},
      // Others could give it a trigger while a client goes on with his statement.
      {"GRANT TRIGGER ON t TO PUBLIC", "REVOKE TRIGGER ON t FROM PUBLIC"},
      {"GRANT REFERENCES (name) ON t TO PUBLIC", "REVOKE REFERENCES (name) ON t FROM PUBLIC"},
  };
  // The table is first shown to be plain, so that the different result after the change is due to
  // the change. The other statement then restores the table for the next case.
  for (const auto& [change, end] : cases) {
    SCOPED_TRACE(change);
    expect_nothing(true);
    store_.psql(change);
    expect_nothing(false);
    store_.psql(end);
  }
  GX_connpool_disable();
}

// Somebody has put a function for windows into a schema while he could, and it fits better.
TEST_F(PostgresqlConnections, KeepInThePoolNothingThatFunctionsForWindowsHaveDone) {
  const std::string stranger = store_.database() + "_stranger";
  ASSERT_EQ(make_layer(u"t"), GXE_SUCCESS);
  // The stranger creates the function as himself and then loses his rights to the schema, but the
  // function remains. It takes four numbers, while the call inside passes five and so reaches the
  // one in public and not itself. Its result is right, and the setting is the one sign that it
  // ran.
  store_.psql("CREATE ROLE " + stranger + "; CREATE SCHEMA early; GRANT ALL ON SCHEMA early TO " +
              stranger + "; SET SESSION AUTHORIZATION " + stranger + R"(;
    CREATE FUNCTION early.st_makeenvelope(float8, float8, float8, float8) RETURNS geometry
      LANGUAGE plpgsql AS $$ BEGIN PERFORM set_config('kob.left', 'something', false);
        RETURN public.st_makeenvelope($1, $2, $3, $4, 0); END $$;
    RESET SESSION AUTHORIZATION; REVOKE ALL ON SCHEMA early FROM )" +
              stranger + "; ALTER DATABASE " + store_.database() +
              " SET search_path = early, public");
  GX_connpool_disable();
  ASSERT_EQ(GX_connpool_enable(300, 1), GXE_SUCCESS);
  GX_connection_free(handle_);
  handle_ = new_connection();
  GX_ENVELOPE window{0, 0, 5, 5};
  GX_FILTER_A filter{"t", "shape", GX_SHAPE_FILTER, {}, "", SM_ENVP, 1, nullptr, nullptr};
  GX_COORDREF* coordref = nullptr;
  ASSERT_EQ(GX_coordref_create(&coordref), GXE_SUCCESS);
  ASSERT_EQ(GX_shape_create(coordref, &filter.shape), GXE_SUCCESS);
  ASSERT_EQ(GX_shape_generate_rectangle(&window, filter.shape), GXE_SUCCESS);
  char table[] = "t", *tables[] = {table};
  const char* columns[] = {"id", "shape"};
  const GX_SQL_CONSTRUCT_A from = {1, tables, nullptr};
  // The rounds alternate between the id alone and the id with the shape, as the two make different
  // statements, each of which could call the function.
  for (int i = 0; i < 12; ++i) {                // the first ones find out
    const int16_t num_columns = i % 2 ? 2 : 1;  // also without the shapes
    ASSERT_EQ(GX_stream_create(handle_, &stream_), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_query(stream_, num_columns, columns, &from), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_set_spatial_constraints64(stream_, 1, 0, 1, &filter), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    // No row has a shape in the window, so the first fetch is already the end.
    EXPECT_EQ(GX_stream_fetch(stream_), GXE_STREAM_FINISHED);
    // The stream is still open here. The release has to deal with it, and each round makes a new
    // one.
    ASSERT_EQ(GX_connection_release_to_pool(handle_), GXE_SUCCESS);
    ASSERT_EQ(GX_connection_acquire_from_pool(handle_), GXE_SUCCESS);
  }
  ASSERT_EQ(GX_stream_create(handle_, &stream_), GXE_SUCCESS);
  // As above, a trace that was left would be counted as 1.
  EXPECT_EQ(number("SELECT count(nullif(current_setting('kob.left', true), ''))"), 0);
  GX_shape_free(filter.shape);
  GX_coordref_free(coordref);
  GX_connpool_disable();
  // The function belongs to the stranger, and a role that still owns something can't be dropped.
  store_.psql("DROP OWNED BY " + stranger + "; DROP ROLE " + stranger);
}

// A service would keep them for all its users.
TEST_F(PostgresqlConnections, TakeNoResultsIntoThePool) {
  GX_connpool_disable();
  ASSERT_EQ(GX_connpool_enable(300, 1), GXE_SUCCESS);
  GX_connection_free(handle_);
  handle_ = new_connection();
  ASSERT_EQ(GX_stream_create(handle_, &stream_), GXE_SUCCESS);
  // One row of 100000 is fetched, so most of the result is still outstanding when the connection
  // is released.
  ASSERT_EQ(select("SELECT generate_series(1, 100000)"), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_fetch(stream_), GXE_SUCCESS);
  ASSERT_EQ(GX_connection_release_to_pool(handle_), GXE_SUCCESS);
  ASSERT_EQ(GX_connection_acquire_from_pool(handle_), GXE_SUCCESS);
  // The handle is the same again, but its streams ended with the release. The old one must not go
  // on giving rows.
  EXPECT_EQ(GX_stream_fetch(stream_), GXE_STREAM_NOT_FOUND);
  // A new statement has to run without what is left of the old result getting in its way.
  ASSERT_EQ(GX_stream_create(handle_, &stream_), GXE_SUCCESS);
  EXPECT_EQ(run("SELECT 1"), GXE_SUCCESS);
  GX_connpool_disable();
}

// Nothing is left at work for a client that has gone, and nobody reads what comes for another.
TEST_F(PostgresqlConnections, ThatAreLetGoStopTheirWork) {
  GX_connpool_disable();
  ASSERT_EQ(GX_connpool_enable(300, 3), GXE_SUCCESS);
  // The connection is freed directly in the first round. In the second it is offered to the pool
  // first, which has to refuse it while a statement runs.
  for (const bool parks : {false, true}) {
    GX_CONNECTION* other = new_connection();
    GX_STREAM* stream = nullptr;
    ASSERT_EQ(GX_stream_create(other, &stream), GXE_SUCCESS);
    // This thread sits in the execute while the main thread lets go of the connection under it. It
    // must come back with a status of its own, other than the one for a server that can't be
    // reached.
    std::thread waiting([&] {
      int32_t status = GX_stream_prepare_sql(stream, "SELECT pg_sleep(30)");
      if (!status) status = GX_stream_execute(stream);
      EXPECT_EQ(status, GXE_NETWORK_IO);
    });
    // Not yet while it is prepared.
    const std::string question =
        std::string("SELECT count(*)") + kOthers + " AND wait_event = 'PgSleep'";
    while (number(question) == 0) std::this_thread::sleep_for(10ms);
    // The clock starts once the server has been seen sleeping, so the time covers the letting go
    // and not the start of the statement.
    const Clock::time_point freed = Clock::now();
    if (parks) EXPECT_EQ(GX_connection_release_to_pool(other), GXE_NETWORK_IO);
    GX_connection_free(other);
    // The thread comes back because the connection was freed. Joined before that, it would wait
    // for the full 30 seconds.
    waiting.join();
    while (number(question) > 0) std::this_thread::sleep_for(10ms);
    // Ten seconds are well below the sleep of 30, so the server process was stopped and didn't
    // just come to its end.
    EXPECT_LT(Clock::now() - freed, 10s);
  }
  GX_connpool_disable();
}

// A machine may do so for hours.
TEST_F(PostgresqlConnections, ThatStandStillAreLetGo) {
  // The open transaction gives the session the state 'idle in transaction', by which its process
  // is found below.
  ASSERT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
  ASSERT_EQ(run("INSERT INTO t VALUES (3, 'three')"), GXE_SUCCESS);
  const pid_t server = std::stoi(store_.psql(std::string("SELECT pid") + kOthers +
                                             " AND state = 'idle in transaction' LIMIT 1"));
  // A stopped process keeps its socket open but doesn't answer, so the client sees neither an
  // error nor an end. The signal is refused if the server runs as another user.
  if (kill(server, SIGSTOP)) GTEST_SKIP() << "it belongs to another user";
  const Clock::time_point start = Clock::now();
  // The handle is set to null at the same time, so that nothing can free it again after the test.
  GX_connection_free(std::exchange(handle_, nullptr));
  EXPECT_LT(Clock::now() - start, 4s);
  // A process that stays stopped can't end, and would keep its session and its locks.
  kill(server, SIGCONT);
}

// LOCK TABLE without a mode conflicts even with a SELECT, so reading and writing both have to
// wait. After 100 ms each gives a status for the lock, and once the other connection is gone the
// same INSERT succeeds on the connection that had failed.
TEST_F(PostgresqlConnections, WaitOnlySoLongForOthers) {
  GX_CONNECTION* const other = new_connection();
  ASSERT_EQ(GX_connection_start_transaction(other), GXE_SUCCESS);
  ASSERT_EQ(run(other, "LOCK TABLE t"), GXE_SUCCESS);
  ASSERT_EQ(run("SET lock_timeout = 100"), GXE_SUCCESS);
  EXPECT_EQ(run("INSERT INTO t VALUES (3, 'three')"), GXE_LOCK_CONFLICT);
  EXPECT_EQ(run("SELECT * FROM t"), GXE_LOCK_CONFLICT);
  GX_connection_free(other);
  EXPECT_EQ(run("INSERT INTO t VALUES (3, 'three')"), GXE_SUCCESS);
}

// Whoever reads while another program gives a column another type gets its values, or is told that
// his description is old. The next one is new.
TEST_F(PostgresqlConnections, LearnOfOtherTypes) {
  ASSERT_EQ(run("CREATE TABLE n (id integer PRIMARY KEY, n integer)"), GXE_SUCCESS);
  ASSERT_EQ(run("INSERT INTO n VALUES (1, 7)"), GXE_SUCCESS);
  ASSERT_EQ(register_table(handle_, "n", "id", GX_ROWID_USER), GXE_SUCCESS);
  const char* columns[] = {"n"};
  const char* ids[] = {"id", "n"};
  // Each type replaces integer, which the end of the loop brings back. The value for bigint is
  // more than 32 bits can hold, so it would not survive being read as the old type.
  const struct {
    const char *type, *value;
    int32_t kob_type;
  } cases[] = {{"float8", "2.5", GX_FLOAT64_TYPE},
               {"timestamp USING '2000-01-01'", "'2024-12-31'", GX_DATE_TYPE},
               {"bigint USING 5", "5000000000", GX_INT64_TYPE},
               {"varchar(9)", "'word'", GX_STRING_TYPE}};
  const auto type_now = [&] {
    GX_COLUMN_DEF_A column{};
    EXPECT_EQ(GX_stream_describe_column(stream_, 1, &column), GXE_SUCCESS);
    return column.kob_type;
  };
  for (const auto& [type, value, kob_type] : cases) {
    // All of it is known, and a stream is defined.
    ASSERT_EQ(GX_stream_fetch_row(stream_, "n", 1, 1, columns), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
    // Both streams are set up while the column is still an integer: the writer for an INSERT, the
    // other with a prepared SELECT. The change in the next step overtakes them.
    GX_STREAM* writer = nullptr;
    ASSERT_EQ(GX_stream_create(handle_, &writer), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_insert_table(writer, "n", 2, ids), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_set_write_mode(writer, 1), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_prepare_sql(stream_, "SELECT n FROM n"), GXE_SUCCESS);
    store_.psql(std::string("ALTER TABLE n ALTER n TYPE ") + type + "; UPDATE n SET n = " + value);

    // The statement was described with an integer, so it has to fail rather than give values of
    // the new type under the old description.
    EXPECT_NE(GX_stream_execute(stream_), GXE_SUCCESS) << type;
    ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
    // The same text, prepared again, must bring the new type. Reading by row goes another way and
    // is checked after it.
    EXPECT_EQ(select("SELECT n FROM n"), GXE_SUCCESS) << type;
    EXPECT_EQ(type_now(), kob_type) << type;
    ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_fetch_row(stream_, "n", 1, 1, columns), GXE_SUCCESS) << type;
    EXPECT_EQ(type_now(), kob_type) << type;
    ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);

    // Blocks are copied in binary: bytes of one type must not be taken for another's.
    int32_t status = GXE_SUCCESS;
    // The load may fail or succeed, so its status isn't checked. What counts is that each row that
    // was stored has the same number in both columns, as it was given.
    for (int32_t id = 10; !status && id < 30; ++id) {
      status = GX_stream_set_integer(writer, 1, &id);
      if (!status) status = GX_stream_set_integer(writer, 2, &id);
      if (!status) status = GX_stream_execute(writer);
    }
    GX_stream_close(writer, 1);
    GX_stream_free(writer);
    EXPECT_EQ(store_.psql("SELECT count(*) FROM n WHERE id >= 10 AND n::text <> id::text"), "0")
        << type;
    // The rows go first, so that the next load can use the ids from 10 again. USING 7 works for
    // whatever type the column has by now.
    store_.psql("DELETE FROM n WHERE id >= 10; ALTER TABLE n ALTER n TYPE integer USING 7");
  }
}

// Takes connections and never says a word, as a machine behind a firewall. Or lets everybody in,
// and says nothing from then on.
class SilentServer {
 public:
  // The port is left at zero, so the system picks a free one, and getsockname() tells which. As
  // the socket listens, the kernel completes connections by itself: a client gets through even if
  // nobody accepts it, and then waits for an answer.
  explicit SilentServer(bool lets_in = false) {
    sockaddr_in at{};
    socklen_t length = sizeof at;
    at.sin_family = AF_INET;
    at.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    EXPECT_EQ(bind(socket_, reinterpret_cast<sockaddr*>(&at), length), 0);
    EXPECT_EQ(listen(socket_, 100), 0);
    EXPECT_EQ(getsockname(socket_, reinterpret_cast<sockaddr*>(&at), &length), 0);
    port_ = std::to_string(ntohs(at.sin_port));
    if (lets_in) doorman_ = std::thread([this] { let_in(); });
  }
  // The shutdown wakes the thread out of accept(), which then fails and ends its loop. The join
  // has to come before the guests are closed, because the thread adds to that list.
  ~SilentServer() {
    shutdown(socket_, SHUT_RDWR);
    if (doorman_.joinable()) doorman_.join();
    for (const int guest : guests_) close(guest);
    close(socket_);
  }
  const std::string& port() const { return port_; }

 private:
  void let_in() {
    using namespace std::string_view_literals;
    // The answer contains zero bytes. The suffix sv keeps its full length, where a plain string
    // would end at the first zero.
    constexpr std::string_view kNoEncryption = "N",
                               kWelcome =
                                   "R\0\0\0\10\0\0\0\0S\0\0\0\30server_version\0"
                                   "15.1\0Z\0\0\0\5I"sv;
    // The guests stay open until the destructor closes them. If they were closed here, the client
    // would see an end and not silence.
    for (int guest; (guest = accept(socket_, nullptr, nullptr)) >= 0; guests_.push_back(guest))
      for (const std::string_view answer : {kNoEncryption, kWelcome}) {
        char asked[1000];
        // Each answer waits for something to be asked, so the two don't arrive together. A guest
        // that has hung up gets no more.
        if (read(guest, asked, sizeof asked) <= 0) break;
        EXPECT_EQ(write(guest, answer.data(), answer.size()), std::ssize(answer));
      }
  }

  const int socket_ = socket(AF_INET, SOCK_STREAM, 0);
  std::string port_;
  std::vector<int> guests_;
  std::thread doorman_;
};

TEST_F(PostgresqlConnections, GoOnToTheNextServerWhenOneIsSilent) {
  // The first one accepts nothing and stays silent from the start. The other completes the login
  // and is silent after it.
  const SilentServer silent, dumb(true);
  // The folder is what stands between the prefix and the last colon. In "kob:postgresql:/tmp/x:db"
  // the prefix has 15 characters and the colon is at 21, which leaves the six of "/tmp/x".
  // PostgreSQL clients take a host that begins with a slash for the folder of a socket.
  const std::string instance = store_.instance(), kKind = "kob:postgresql:",
                    folder = instance.substr(kKind.size(), instance.rfind(':') - kKind.size()),
                    database = ";PGDATABASE=" + store_.database();
  const TempFolder files;
  const std::string services =
      files.write("services", "[pair]\nhost=127.0.0.1," + folder + "\nport=" + silent.port() +
                                  ",5432\nconnect_timeout=2\n");
  std::string told;
  const auto log_in = [&](const std::string& settings) {
    GX_CONNECTION* found = nullptr;
    GX_ERROR_A error{};
    const int32_t status = GX_connection_create(nullptr, (kKind + settings + database).c_str(),
                                                nullptr, nullptr, nullptr, &error, &found);
    told = error.err_msg2;
    GX_connection_free(found);
    return status;
  };
  const std::string both = ";PGHOST=127.0.0.1," + folder + ";PGPORT=" + silent.port() + ",5432",
                    soon = ";PGCONNECT_TIMEOUT=2";
  // The lower bound shows that the silent server was really tried and its time-out of two seconds
  // run down. For prefer-standby the list is gone through twice, so it is 2 * 2 = 4. Where the
  // first servers refuse at once, there is nothing to wait for and the bound is zero.
  const struct {
    std::string settings;
    Clock::duration least, most;
  } cases[] = {
      {both + soon + ";PGTARGETSESSIONATTRS=read-write", 2s, 5s},
      {both, 4s, 25s},
      {";PGHOST=127.0.0.1," + folder + ";PGPORT=" + dumb.port() + ",5432" + soon, 2s, 15s},
      // Twice, since there is no standby.
      {both + soon + ";PGTARGETSESSIONATTRS=prefer-standby", 4s, 15s},
      {";PGSERVICE=pair;PGSERVICEFILE=" + services, 2s, 15s},
      {";PGHOST=127.0.0.1,nowhere.invalid," + folder + ";PGPORT=1,1,5432", 0s, 15s},
      {";PGHOST=," + folder + ";PGPORT=1,5432", 0s, 15s},
      {";PGHOST=db1," + folder + ";PGHOSTADDR=127.0.0.1,;PGPORT=" + silent.port() + ",5432" + soon,
       2s, 15s},
  };
  // The server that answers has no more than these two seconds either, and on a busy machine it may
  // need them for itself. Whoever doesn't get to it never does.
  const auto gets_there = [&](const std::string& settings, Clock::duration least,
                              Clock::duration most) {
    // A try that fails or takes too long is repeated, up to five times. The lower bound is checked
    // in each of them, since a busy machine can make a login slower but not faster.
    for (int i = 0; i < 5; ++i) {
      const Clock::time_point start = Clock::now();
      const int32_t status = log_in(settings);
      const Clock::duration time = Clock::now() - start;
      EXPECT_GE(time, least) << settings;
      if (status == GXE_SUCCESS && time < most) return true;
    }
    return false;
  };
  GX_instance_set_failed_connection_cache_timeout(0);  // or the next try would find it down, too
  for (const auto& [settings, least, most] : cases)
    EXPECT_TRUE(gets_there(settings, least, most)) << settings << ": " << told;
  // In the environment of the program, too.
  {
    // The environment gives the hosts, ports and time-out here, and the instance carries nothing
    // but the database.
    const ScopedVariable hosts("PGHOST", ("127.0.0.1," + folder).c_str()),
        ports("PGPORT", (silent.port() + ",5432").c_str()), timeout("PGCONNECT_TIMEOUT", "2");
    EXPECT_TRUE(gets_there("", 2s, 15s)) << told;
  }
  GX_instance_set_failed_connection_cache_timeout(5);
  // Neither server can be used: one is silent and the other has nobody at port 1. The message has
  // to name both, as the user needs to know what became of each.
  EXPECT_EQ(log_in(";PGHOST=127.0.0.1,127.0.0.2;PGPORT=" + silent.port() + ",1" + soon),
            GXE_DBMS_UNREACHABLE);
  EXPECT_THAT(told, testing::HasSubstr("127.0.0.1, port " + silent.port() +
                                       ": the server doesn't answer; "));
  EXPECT_THAT(told, testing::HasSubstr("127.0.0.2"));
  // Who comes next keeps away, also from one that lets him in.
  const std::string mute = ";PGHOST=127.0.0.1;PGPORT=" + dumb.port() + soon;
  // This login runs into the time-out, and the failure is remembered for the five seconds set
  // above.
  EXPECT_EQ(log_in(mute), GXE_DBMS_UNREACHABLE) << told;
  const Clock::time_point start = Clock::now();
  EXPECT_EQ(log_in(mute), GXE_DBMS_UNREACHABLE) << told;
  // Less than the time-out of two seconds means that the second login didn't wait for the server
  // again.
  EXPECT_LT(Clock::now() - start, 2s);
}

// Runs a second server that follows the one whose folder is given, for as long as the object
// lives. The caller has to check is_there() before using it, because a constructor can't return
// that the start has failed.
class Standby {
 public:
  explicit Standby(const std::string& of) : is_there_(does("standby", of)) {}
  // The server is stopped before the members are destroyed, so its folder is still there at that
  // time.
  ~Standby() { EXPECT_TRUE(does("stop")); }
  bool is_there() const { return is_there_; }
  bool promote() const { return does("promote"); }
  // The canonical path is absolute and begins with a slash, as the folder of a socket must.
  std::string host() const { return std::filesystem::canonical(path_); }

 private:
  // The words are joined with spaces and passed to the shell, so the paths must not contain any.
  // An exit code of zero counts as success.
  bool does(const std::string& action, const std::string& of = "") const {
    return std::system((KOB_CLUSTER " " + action + " " + path_ + " " + of).c_str()) == 0;
  }

  const TempFolder folder_;
  // The order of the members matters: is_there_ is set by a command that needs path_, which in
  // turn needs folder_.
  const std::string path_ = folder_.file("standby");
  const bool is_there_;
};

TEST_F(PostgresqlConnections, ReadFromAStandby) {
  // The table is registered before the standby is made, so that the copy has the entry from the
  // start.
  ASSERT_EQ(register_table(handle_, "t", "id", GX_ROWID_USER), GXE_SUCCESS);
  const std::string instance = store_.instance(), kKind = "kob:postgresql:";
  const size_t end = instance.rfind(':');
  const Standby standby(instance.substr(kKind.size(), end - kKind.size()));
  ASSERT_TRUE(standby.is_there());

  GX_ERROR_A error{};
  GX_stream_free(stream_);
  GX_connection_free(handle_);
  // The instance is the same but for the folder, so the connection leads to the same database on
  // the other server.
  ASSERT_EQ(GX_connection_create(nullptr, (kKind + standby.host() + instance.substr(end)).c_str(),
                                 nullptr, nullptr, nullptr, &error, &handle_),
            GXE_SUCCESS)
      << error.err_msg1 << " " << error.err_msg2;
  ASSERT_EQ(GX_stream_create(handle_, &stream_), GXE_SUCCESS);
  // Reading has to work both by SQL and by row, though nothing can be written down on the way.
  EXPECT_EQ(number("SELECT count(*) FROM t"), 2);
  const char* columns[] = {"id", "name"};
  EXPECT_EQ(GX_stream_fetch_row(stream_, "t", 2, 2, columns), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);

  int32_t is_read_only = 0;
  EXPECT_EQ(GX_connection_is_read_only(handle_, &is_read_only), GXE_SUCCESS);
  EXPECT_EQ(is_read_only, 1);
  for (const char* change : {"INSERT INTO t VALUES (3, 'three')", "CREATE TABLE u (id integer)"})
    EXPECT_EQ(run(change), GXE_READ_ONLY) << change;
  EXPECT_EQ(GX_table_delete(handle_, "t"), GXE_READ_ONLY);
  // Defining the INSERT is accepted, as nothing is written yet. The refusal comes with the
  // execute.
  ASSERT_EQ(GX_stream_insert_table(stream_, "t", 2, columns), GXE_SUCCESS);
  const int32_t id = 3;
  EXPECT_EQ(GX_stream_set_integer(stream_, 1, &id), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_set_string(stream_, 2, "three"), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_execute(stream_), GXE_READ_ONLY);
  EXPECT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  // Logs and sets of keys lie in tables, also those of a session.
  char table[420] = "t", keys[420] = "";
  EXPECT_EQ(GX_keysettable_create(handle_, keys), GXE_READ_ONLY);
  int32_t log = 0;
  for (const int32_t type : {GX_LOGFILE_TEMPORARY, GX_LOGFILE_PERSISTENT})
    EXPECT_EQ(GX_log_open(handle_, "log", table, GX_LOGFILE_WRITE, type, &log), GXE_READ_ONLY);
  // None of the refused changes may have got through.
  EXPECT_EQ(number("SELECT count(*) FROM t"), 2);

  // Who looks for a server that takes writes looks again, and finds it once it is promoted.
  const auto log_in = [&](const std::string& hosts) {
    GX_CONNECTION* found = nullptr;
    const int32_t status = GX_connection_create(
        nullptr, (kKind + ";PGHOST=" + hosts + ";PGTARGETSESSIONATTRS=read-write").c_str(),
        store_.database().c_str(), nullptr, nullptr, &error, &found);
    GX_connection_free(found);
    return status;
  };
  // The standby comes second in one list and first in the other, next to a folder without a
  // server. So it has to be found, or passed over, in either place.
  const std::string down = "/nowhere,", orders[] = {down + standby.host(), standby.host() + ",/no"};
  // The standby answers but takes no writes, so for this purpose there is no server at all.
  for (const std::string& hosts : orders) EXPECT_EQ(log_in(hosts), GXE_DBMS_UNREACHABLE) << hosts;
  ASSERT_TRUE(standby.promote());
  // The same two lists must succeed now. That the logins failed a moment ago must not keep anybody
  // from trying the standby again.
  for (const std::string& hosts : orders)
    EXPECT_EQ(log_in(hosts), GXE_SUCCESS) << hosts << ": " << error.err_msg2;
}

}  // namespace
}  // namespace kob::test
