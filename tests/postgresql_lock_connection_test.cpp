// The second connection of a session, over which it has its locks: when it is cut, can't be opened,
// or might lead elsewhere.
#include <atomic>
#include <chrono>
#include <functional>
#include <thread>
#include <vector>

#include "tests/support/between.h"
#include "tests/support/parcels.h"

namespace {

using namespace std::chrono_literals;
using kob::test::ScopedVariable;

constexpr int32_t kShared = GX_TABLE_SHARED_SCHEMA_LOCK,
                  kExclusive = GX_TABLE_EXCLUSIVE_SCHEMA_LOCK;

// Every test has two sessions: handle_ from the base does the work, and other_ plays the stranger
// whose attempts show which locks are visible from outside.
class PostgresqlLockConnection : public kob::test::Parcels {
 protected:
  void SetUp() override {
    Parcels::SetUp();
    other_ = new_connection();
  }
  void TearDown() override {
    // This frees whatever session other_ holds by then, because a test may have put another one in
    // its place.
    GX_connection_free(other_);
    Parcels::TearDown();
  }
  // Those by which sessions are seen have a lock that tells others so.
  void cut() const {
    // The call waits up to 5000 ms for each backend to end, so the next command finds the
    // connection already gone. The choice is by application name and the missing advisory lock,
    // not by session, so other_ loses its connection of this kind just as handle_ does.
    store_.psql(
        "SELECT pg_terminate_backend(pid, 5000) FROM pg_stat_activity a WHERE datname = "
        "current_database() AND application_name = 'kob' AND NOT EXISTS (SELECT 1 FROM pg_locks l "
        "WHERE l.pid = a.pid AND locktype = 'advisory' AND classid = 7040866)");
  }
  // EXPECT rather than ASSERT, since ASSERT returns without a value and so can't stand in a
  // function that gives one back. The same holds for connect().
  std::string why(GX_CONNECTION* handle) {
    GX_ERROR_A error{};
    EXPECT_EQ(GX_connection_get_ext_error(handle, &error), 0);
    return error.err_msg1;
  }
  // The caller owns the handle and has to free it.
  GX_CONNECTION* connect(const std::string& user) {
    GX_ERROR_A error{};
    GX_CONNECTION* handle = nullptr;
    EXPECT_EQ(GX_connection_create(nullptr, store_.instance().c_str(), nullptr, user.c_str(),
                                   nullptr, &error, &handle),
              0)
        << error.err_msg1 << error.err_msg2;
    return handle;
  }

  GX_CONNECTION* other_ = nullptr;
};

// Anybody can lock the server's tables, and keep them until his transaction ends.
TEST_F(PostgresqlLockConnection, WaitsOnceForWhoeverHoldsTheLocks) {
  ASSERT_EQ(GX_table_lock(handle_, "parcels", kShared), 0);
  ASSERT_EQ(GX_connection_start_transaction(other_), 0);
  // LOCK TABLE works only inside a transaction block, hence the start before it. The mode is the
  // one a plain INSERT or UPDATE takes. It doesn't conflict with itself, so the conflict expected
  // below shows that freeing a lock asks for a stronger one.
  ASSERT_EQ(run(other_, "LOCK TABLE kob_store.kob_locks IN ROW EXCLUSIVE MODE"), 0);
  // Gives the time one attempt took. Each attempt has to fail, so the lock on parcels is still
  // there for the next.
  const auto wait = [&] {
    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(GX_table_free_lock(handle_, "parcels"), GXE_LOCK_CONFLICT);
    return std::chrono::steady_clock::now() - start;
  };
  EXPECT_GT(wait(), 1s);
  // Who waits again does so each time. A busy machine holds up some calls, but not all of them.
  int num_long = 0;
  while (num_long < 5 && wait() > 1s) ++num_long;
  // One quick refusal is enough: if the first call of the loop takes 10 ms, num_long stays 0. Only
  // five slow ones in a row bring it to 5 and fail the test.
  EXPECT_LT(num_long, 5);
  // The rollback gives up the table lock, and the same call that was refused until now succeeds.
  ASSERT_EQ(GX_connection_rollback_transaction(other_), 0);
  EXPECT_EQ(GX_table_free_lock(handle_, "parcels"), 0);
}

// Before each command of a short day. The locks are those of the session, so nobody notices.
TEST_F(PostgresqlLockConnection, MayBeCutAtAnyTime) {
  give_versions();
  ASSERT_EQ(run("CREATE TABLE roads (n integer)"), 0);
  const int64_t rows[] = {1, 2, 3};
  int64_t mine = 0, moment = 0;
  GX_TABLE_LOCK_A* list = nullptr;
  int32_t count = 0;
  // The steps build on each other and must keep their order. Together they end as they began, with
  // the table called roads and nothing locked, so that the list can run again. A code left out is
  // 0: others get what they ask for. The exclusive lock on the table alone, for one, doesn't keep
  // others from locking rows.
  const struct {
    const char* what;
    std::function<int32_t()> work;
    // What somebody else is told then, who wants to have the table, the rows or the version.
    int32_t table = 0, row = 0, version = 0;
  } steps[] = {
      {"lock", [&] { return GX_table_lock(handle_, "roads", kExclusive); }, GXE_LOCK_CONFLICT},
      {"lock rows", [&] { return GX_table_add_rowlocks64(handle_, "roads", 3, rows, 0, nullptr); },
       GXE_LOCK_CONFLICT, GXE_LOCK_CONFLICT},
      {"list",
       [&] {
         // The list is freed within the step because the step runs once in each round. The count
         // is 1 although three rows are locked too: row locks aren't part of it.
         const int32_t status = GX_table_get_locks(handle_, "roads", &count, &list);
         if (!status) EXPECT_EQ(count, 1);
         if (!status) GX_table_free_locks(list, count);
         return status;
       },
       GXE_LOCK_CONFLICT, GXE_LOCK_CONFLICT},
      {"free rows",
       [&] { return GX_table_remove_rowlocks64(handle_, "roads", 3, rows, 0, nullptr); },
       GXE_LOCK_CONFLICT},
      {"rename", [&] { return GX_table_rename(handle_, "roads", "streets"); }},
      {"rename back", [&] { return GX_table_rename(handle_, "streets", "roads"); },
       GXE_LOCK_CONFLICT},
      {"free", [&] { return GX_table_free_lock(handle_, "roads"); }},
      {"begin", [&] { return GX_connection_start_transaction(handle_); }},
      {"rename in a transaction", [&] { return GX_table_rename(handle_, "roads", "streets"); },
       GXE_LOCK_CONFLICT, GXE_LOCK_CONFLICT},
      {"roll back", [&] { return GX_connection_rollback_transaction(handle_); }},
      {"new edit",
       [&] {
         // The new state starts from moment, which is 0 at first and later the state the version
         // was last moved to. So each round continues the one before.
         const int32_t status = GX_state_new_edit64(handle_, state_, moment, state_);
         mine = state_->state_id;
         return status;
       }},
      {"edit",
       [&] {
         // Only a negative result counts as failure here: 7 would become 0, while -7 stays -7.
         return std::min(insert(mine, {1, 10}), 0);
       }},
      {"close", [&] { return GX_state_close64(handle_, mine); }},
      {"lock the version", [&] { return GX_version_lock(handle_, "DEFAULT", 1); }, 0, 0,
       GXE_LOCK_CONFLICT},
      {"move the version",
       [&] {
         // The version is read anew before it is moved, and moment follows only once the move has
         // succeeded.
         int32_t status = GX_version_get_info(handle_, "DEFAULT", version_);
         if (!status) status = GX_version_change_state64(handle_, version_, mine);
         if (!status) moment = mine;
         return status;
       },
       0, 0, GXE_LOCK_CONFLICT},
      {"free the version", [&] { return GX_version_free_lock(handle_, "DEFAULT"); }},
  };
  const auto num_steps = std::size(steps);
  // With 16 steps there are 17 rounds. In round 0 the cut comes before "lock", in round 15 before
  // "free the version", and in round 16 i never reaches place, so that one runs without a cut.
  for (size_t place = 0; place <= num_steps; ++place) {
    for (size_t i = 0; i < num_steps; ++i) {
      SCOPED_TRACE(std::string(steps[i].what) + (i == place ? ", cut" : ""));
      if (i == place) cut();
      ASSERT_EQ(steps[i].work(), 0) << why(handle_);
      // What other_ does get it gives back at once, or the next step of handle_ would meet a
      // conflict. The status of the taking is what is compared.
      const auto take_and_free = [](int32_t status, const auto& free) {
        if (!status) EXPECT_EQ(free(), 0);
        return status;
      };
      // After "rename" there is no table roads for anybody, so its absence is expected and the row
      // check is left out. "rename in a transaction" is a different string and isn't exempt:
      // others still see roads until the commit, and find it locked.
      EXPECT_EQ(take_and_free(GX_table_lock(other_, "roads", kExclusive),
                              [&] { return GX_table_free_lock(other_, "roads"); }),
                steps[i].what == std::string("rename") ? GXE_TABLE_NOT_FOUND : steps[i].table);
      if (steps[i].what != std::string("rename"))
        EXPECT_EQ(
            take_and_free(
                GX_table_add_rowlocks64(other_, "roads", 1, rows, 0, nullptr),
                [&] { return GX_table_remove_rowlocks64(other_, "roads", 1, rows, 0, nullptr); }),
            steps[i].row);
      EXPECT_EQ(take_and_free(GX_version_lock(other_, "DEFAULT", 1),
                              [&] { return GX_version_free_lock(other_, "DEFAULT"); }),
                steps[i].version ? GXE_LOCK_CONFLICT : 0);
    }
  }
  // Nor does it keep the session's own end from freeing them.
  ASSERT_EQ(GX_table_lock(handle_, "roads", kExclusive), 0);
  cut();
  // The session with the lock moves to other_, and the one that was there ends. The stream belongs
  // to the old session, so the new handle_ needs its own.
  GX_connection_free(std::exchange(other_, handle_));
  handle_ = new_connection();
  GX_stream_free(std::exchange(stream_, nullptr));
  ASSERT_EQ(GX_stream_create(handle_, &stream_), 0);
  EXPECT_EQ(GX_table_lock(handle_, "roads", kExclusive), GXE_LOCK_CONFLICT);
  // The new session is opened first, then the one with the lock is freed. Only that end makes the
  // table available.
  GX_connection_free(std::exchange(other_, new_connection()));
  EXPECT_EQ(GX_table_lock(handle_, "roads", kExclusive), 0);
}

// ... and at each answer that comes over it. What can't be done is told, no lock of others is
// passed over, and none is left behind.
TEST_F(PostgresqlLockConnection, MayBeCutWhileItIsUsed) {
  make_version("plan", 0);
  ASSERT_EQ(run("CREATE TABLE roads (n integer)"), 0);
  // This lock stays for the whole test, so the editor's attempt to rename the version has to fail
  // in every round, cut or not.
  ASSERT_EQ(GX_version_lock(other_, "plan", GX_VERSION_EXCLUSIVE_LOCK), 0);
  const std::string instance = store_.instance(), kKind = "kob:postgresql:";
  // The last colon ends the server's part. In "kob:postgresql:host:db" the prefix has 15
  // characters and end is 19, which leaves "host". The folder's path takes its place below, so
  // that the editor goes through Between.
  const size_t end = instance.rfind(':');
  const kob::test::TempFolder folder;
  int num_refused = 0;
  std::string from = "roads", to = "streets";
  bool is_cut = true;
  constexpr int kOfLogin = 20;  // a login needs them all in the same way
  // last runs 1, 6, 11, 16, 21, then 22, 23 and so on. The loop ends with the first round that has
  // fewer answers than last, as nothing was cut in it.
  for (int last = 1; is_cut; last += last < kOfLogin ? 5 : 1) {
    SCOPED_TRACE(last);
    std::atomic<int> answers = 0;
    {
      // Calls with another number pass without being counted. Of those with number 1, the one that
      // brings answers to last gives false.
      const kob::test::Between between(
          instance.substr(kKind.size(), end - kKind.size()), folder.path(),
          [&](std::string&, size_t number) { return number != 1 || ++answers != last; });
      GX_CONNECTION* editor = nullptr;
      GX_ERROR_A error{};
      ASSERT_EQ(
          GX_connection_create(nullptr, (kKind + folder.path() + instance.substr(end)).c_str(),
                               nullptr, nullptr, nullptr, &error, &editor),
          0)
          << error.err_msg1 << error.err_msg2;
      const auto check = [&](int32_t status) {
        EXPECT_TRUE(status == 0 || status == GXE_DBMS_UNREACHABLE) << status << why(editor);
        num_refused += status != 0;
        return status == 0;
      };
      const bool has_lock = check(GX_table_lock(editor, from.c_str(), kExclusive));
      EXPECT_EQ(GX_connection_start_transaction(editor), 0);
      const bool is_renamed = check(GX_table_rename(editor, from.c_str(), to.c_str()));
      EXPECT_NE(GX_version_rename(editor, "plan", "plot"), 0);
      // The commit has to succeed even when a rename before it was refused. The names are swapped
      // only if the table's rename went through, since later calls need the current one.
      EXPECT_EQ(GX_connection_commit_transaction(editor), 0);
      if (is_renamed) std::swap(from, to);
      if (has_lock) {
        EXPECT_EQ(GX_table_lock(other_, from.c_str(), kExclusive), GXE_LOCK_CONFLICT);
        check(GX_table_free_lock(editor, from.c_str()));
      }
      GX_connection_free(editor);
      is_cut = answers >= last;
    }
    // The editor is gone by now, so the table has to be available even if freeing its lock was
    // refused.
    EXPECT_EQ(GX_table_lock(other_, from.c_str(), kExclusive), 0);
    EXPECT_EQ(GX_table_free_lock(other_, from.c_str()), 0);
  }
  // Without this the test would also pass if no cut ever disturbed a command.
  EXPECT_GT(num_refused, 0);
}

// Then nobody knows what others have locked, and that is no reason to go on.
TEST_F(PostgresqlLockConnection, ThatCantBeOpenedIsNoLackOfLocks) {
  const std::string role = store_.database() + "_few";
  // The few session uses up the one login the role may have, so its second connection is refused.
  // The grant keeps missing rights on parcels from being the reason.
  store_.psql("CREATE ROLE " + role + " LOGIN CONNECTION LIMIT 1; GRANT ALL ON parcels TO " + role);
  make_version("plan", 0);
  GX_CONNECTION* const few = connect(role);
  ASSERT_EQ(GX_versioninfo_set_access(version_, 0), 0);
  ASSERT_EQ(GX_version_alter(handle_, version_), 0) << why(handle_);
  ASSERT_EQ(GX_version_lock(handle_, "plan", 1), 0);
  EXPECT_EQ(GX_version_change_state64(few, version_, 0), GXE_TOO_MANY_CONNECTIONS) << why(few);
  EXPECT_EQ(GX_table_lock(few, "parcels", kShared), GXE_TOO_MANY_CONNECTIONS);
  EXPECT_NE(why(few).find("too many connections"), std::string::npos) << why(few);
  GX_connection_free(few);
  // Roles belong to the whole server and would outlive the database. One that still has privileges
  // can't be dropped, so these go first.
  store_.psql("DROP OWNED BY " + role + "; DROP ROLE " + role);
}

TEST_F(PostgresqlLockConnection, ShowsLocksToWhoOnlyReads) {
  ASSERT_EQ(run("CREATE TABLE roads (n integer)"), 0);
  ASSERT_EQ(GX_table_lock(handle_, "roads", kExclusive), 0);
  // Such a setting applies to sessions that start later: handle_ can still write, while reader
  // begins as read-only.
  store_.psql("ALTER DATABASE " + store_.database() + " SET default_transaction_read_only = on");
  GX_CONNECTION* const reader = new_connection();
  GX_TABLE_LOCK_A* list = nullptr;
  int32_t count = 0;
  EXPECT_EQ(GX_table_get_locks(reader, "roads", &count, &list), 0) << why(reader);
  EXPECT_EQ(count, 1);
  GX_table_free_locks(list, count);
  // Freed first, so that the next refusal can't come from a conflict.
  EXPECT_EQ(GX_table_free_lock(handle_, "roads"), 0);
  EXPECT_EQ(GX_table_lock(reader, "roads", kShared), GXE_READ_ONLY);
  // The session's present setting decides, not the one it started with.
  EXPECT_EQ(run(reader, "SET default_transaction_read_only = off"), 0);
  EXPECT_EQ(GX_table_lock(reader, "roads", kShared), 0) << why(reader);
  GX_connection_free(reader);
}

// The environment belongs to the program, and to other logins. The session stays where it is.
TEST_F(PostgresqlLockConnection, LeadsToTheServerOfItsSession) {
  // libpq takes these variables as defaults for whatever a login doesn't state. Both sessions are
  // open since SetUp, so only connections made from here on could be misled.
  const ScopedVariable address("PGHOSTADDR", "127.0.0.1"), host("PGHOST", "nowhere"),
      port("PGPORT", "1"), user("PGUSER", "nobody"), mode("PGSSLMODE", "verify-full"),
      options("PGOPTIONS", "-c search_path=nowhere");
  EXPECT_EQ(GX_table_lock(handle_, "parcels", kExclusive), 0) << why(handle_);
  // The conflict shows that both sessions keep their locks in the same place.
  EXPECT_EQ(GX_table_lock(other_, "parcels", kExclusive), GXE_LOCK_CONFLICT);
  EXPECT_STREQ(getenv("PGHOST"), "nowhere");
}

// The one that has to give way keeps nobody else waiting, and has nothing stored.
TEST_F(PostgresqlLockConnection, AVictimOfADeadlockFreesWhatItHasLocked) {
  store_.psql(
      "CREATE TABLE pair (n integer PRIMARY KEY, who integer); INSERT INTO pair VALUES (1), (2)");
  GX_STREAM* theirs = nullptr;
  ASSERT_EQ(GX_stream_create(other_, &theirs), 0);
  const auto take = [](GX_STREAM* stream, int n, int who) {
    const std::string sql =
        "UPDATE pair SET who = " + std::to_string(who) + " WHERE n = " + std::to_string(n);
    const int32_t status = GX_stream_prepare_sql(stream, sql.c_str());
    const int32_t run = status ? status : GX_stream_execute(stream);
    // Closed after a failure too, so that the stream can take the next statement.
    GX_stream_close(stream, 1);
    return run;
  };
  ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
  ASSERT_EQ(GX_connection_start_transaction(other_), 0);
  ASSERT_EQ(take(stream_, 1, 1), 0);
  ASSERT_EQ(take(theirs, 2, 2), 0);
  int32_t second = 0;
  std::thread waiting([&] { second = take(theirs, 1, 2); });
  // Gives the thread time to block on row 1. Should it be late, the deadlock still comes about, as
  // each side holds the row the other wants.
  std::this_thread::sleep_for(200ms);
  const int32_t first = take(stream_, 2, 1);
  // second is written by the thread and may be read only after the join.
  waiting.join();
  ASSERT_EQ(std::min(first, second), GXE_DEADLOCK_VICTIM);
  ASSERT_EQ(std::max(first, second), 0);
  GX_CONNECTION *const victim = first ? handle_ : other_, *const winner = first ? other_ : handle_;
  // Nothing of the victim runs outside of its transaction.
  EXPECT_NE(take(first ? stream_ : theirs, 1, 9), 0);
  EXPECT_EQ(GX_connection_commit_transaction(winner), 0);
  EXPECT_NE(GX_connection_commit_transaction(victim), 0);
  // If handle_ was the victim, other_ has written both rows: "2,2". Otherwise it is "1,1". A 9
  // would come from the statement after the deadlock.
  EXPECT_EQ(store_.psql("SELECT string_agg(who::text, ',') FROM pair"), first ? "2,2" : "1,1");
  // The refused commit has ended the old transaction, so the victim can start anew without a
  // rollback.
  EXPECT_EQ(GX_connection_start_transaction(victim), 0);
  EXPECT_EQ(take(first ? stream_ : theirs, 1, 5), 0);
  EXPECT_EQ(GX_connection_commit_transaction(victim), 0);
  EXPECT_EQ(store_.psql("SELECT who FROM pair WHERE n = 1"), "5");
  GX_stream_free(theirs);
}

}  // namespace
