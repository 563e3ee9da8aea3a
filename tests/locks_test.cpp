// Locks between editors: two connections, two processes, and one that dies.
#include <sqlite3.h>
#include <unistd.h>

#include <filesystem>
#include <functional>
#include <tuple>

#include "tests/support/killed.h"
#include "tests/support/store.h"

namespace {

// Gives a test two connections to one store, handle_ from the base class and other_ made here, and
// a table parcels to lock. Locks belong to a connection, so the two stand for two editors though
// they share a process.
class Locks : public kob::test::Store {
 protected:
  void SetUp() override {
    Store::SetUp();
    ASSERT_EQ(run("CREATE TABLE parcels (id INTEGER PRIMARY KEY, n int32)"), 0);
    // Roles belong to the whole server and not to one database, so an earlier test may have made
    // anna already, or one that runs at the same time may get there first. Both errors are
    // swallowed, as CREATE ROLE has no IF NOT EXISTS.
    if (!kob::test::TestStore::is_sqlite())
      store_.psql(
          "DO 'BEGIN CREATE ROLE anna SUPERUSER LOGIN; EXCEPTION WHEN duplicate_object OR "
          "unique_violation THEN END'");
    other_ = connect();
  }
  void TearDown() override {
    // other_ is null here when a test has freed it and not connected again, and the call is made
    // all the same. It goes before the store that it is connected to.
    GX_connection_free(other_);
    Store::TearDown();
  }
  GX_CONNECTION* connect() {
    GX_ERROR_A error{};
    GX_CONNECTION* handle = nullptr;
    EXPECT_EQ(GX_connection_create(nullptr, store_.instance().c_str(), nullptr, "anna", nullptr,
                                   &error, &handle),
              0)
        << error.err_msg1;
    return handle;
  }
  // As another program does, which knows nothing of locks.
  void by_hand(const char* sql) {
    // Goes around the library on both kinds of store: through psql, or through a second SQLite
    // connection to the same file. The text may hold several statements, separated by semicolons.
    if (!kob::test::TestStore::is_sqlite()) return void(store_.psql(sql));
    sqlite3* file = nullptr;
    ASSERT_EQ(sqlite3_open(path_.c_str(), &file), SQLITE_OK);
    EXPECT_EQ(sqlite3_exec(file, sql, nullptr, nullptr, nullptr), SQLITE_OK) << sql;
    sqlite3_close(file);
  }
  // Runs in a process of its own, which then waits to be killed.
  pid_t start(const std::function<int32_t(GX_CONNECTION*)>& work) {
    // The child sends one byte once its work is done, '0' for success and 'x' for an error, and
    // the parent blocks until it comes. So the locks are held by the time this returns. The child
    // stays in its loop and never gets back into the test, where it would run the rest a second
    // time.
    int ready[2];
    EXPECT_EQ(pipe(ready), 0);
    const pid_t child = fork();
    if (child == 0) {
      const char status = work(connect()) ? 'x' : '0';
      (void)!write(ready[1], &status, 1);
      while (true) pause();
    }
    char status = 0;
    EXPECT_EQ(read(ready[0], &status, 1), 1);
    EXPECT_EQ(status, '0');
    close(ready[0]);
    close(ready[1]);
    // A session of PostgreSQL is a process of the server, with a pid other than the child's. The
    // query takes each session of anna in this database, so other_ must be closed before start is
    // called, or it would be counted as the child's.
    if (!kob::test::TestStore::is_sqlite())
      sessions_ = store_.psql(
          "SELECT string_agg(pid::text, ', ') FROM pg_stat_activity WHERE datname = "
          "current_database() AND usename = 'anna'");
    return child;
  }
  void kill_and_wait(pid_t child) {
    kob::test::kill_and_wait(child, store_, "pid IN (" + sessions_ + ")");
  }

  GX_CONNECTION* other_ = nullptr;
  // The 0 matches no session, which suits a test that calls kill_and_wait without start.
  std::string sessions_ = "0";  // of the process that was started
};

TEST_F(Locks, RowsAreTakenWholeAndOutliveARollback) {
  // The two sets meet in row 3 alone, which isn't the first of either. So a conflict must report
  // the id 3 and not a position.
  const int64_t mine[] = {1, 2, 3}, theirs[] = {7, 3, 8};
  int64_t failed = -1;
  ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
  EXPECT_EQ(GX_table_add_rowlocks64(handle_, "parcels", 3, mine, 0, &failed), 0);
  EXPECT_EQ(GX_table_add_rowlocks64(other_, "parcels", 3, theirs, 0, &failed), GXE_LOCK_CONFLICT);
  EXPECT_EQ(failed, 3);
  // Locks aren't part of the transaction in which they were taken: after the rollback row 3 still
  // conflicts.
  ASSERT_EQ(GX_connection_rollback_transaction(handle_), 0);
  EXPECT_EQ(GX_table_add_rowlocks64(other_, "parcels", 3, theirs, 0, &failed), GXE_LOCK_CONFLICT);
  EXPECT_EQ(GX_table_remove_rowlocks64(handle_, "parcels", 1, mine + 2, 0, &failed), 0);
  // Row 3 was given back just above, so the call fails for it and must leave 1 and 2 locked. The
  // conflict on row 1 below shows that it does.
  EXPECT_EQ(GX_table_remove_rowlocks64(handle_, "parcels", 3, mine, 0, &failed), GXE_NO_LOCKS);
  EXPECT_EQ(failed, 3);
  EXPECT_EQ(GX_table_add_rowlocks64(other_, "parcels", 3, theirs, 0, &failed), 0);
  EXPECT_EQ(GX_table_add_rowlocks64(other_, "parcels", 1, mine, 0, nullptr), GXE_LOCK_CONFLICT);

  int32_t count = 0, *ids = nullptr;
  char** users = nullptr;
  ASSERT_EQ(GX_table_get_rowlocks(handle_, "parcels", &count, &ids, &users), 0);
  // handle_ still has 1 and 2, and other_ has 7, 3 and 8. The list is in order of ids, so index 2
  // is row 3, which belongs to anna.
  ASSERT_EQ(count, 5);
  EXPECT_EQ(ids[2], 3);
  EXPECT_STREQ(users[2], "anna");
  EXPECT_NE(users[0][0], 0);
  GX_table_free_rowlocks_list(count, ids, users);
  int64_t num = 0, *wide = nullptr;
  ASSERT_EQ(GX_table_get_rowlocks_by_user64(handle_, "parcels", "anna", &num, &wide), 0);
  EXPECT_EQ(std::vector(wide, wide + num),
            std::vector<int64_t>({3, 7, 8}));  // not as they were taken
  GX_table_free_rowlocks_list64(num, wide, nullptr);
  EXPECT_EQ(GX_table_add_rowlocks64(handle_, "nowhere", 1, mine, 0, &failed), GXE_TABLE_NOT_FOUND);
  // The error concerns the table and not a row, so no row is named.
  EXPECT_EQ(failed, 0);
  EXPECT_EQ(GX_table_add_rowlocks64(handle_, "parcels", 1, mine, 5, &failed), GXE_STATE_NOT_FOUND);
}

TEST_F(Locks, OfAWideIdAreToldInWideListsAlone) {
  // The second id is 2147483648, one more than an int32_t holds. The narrow list then fails as a
  // whole instead of leaving that row out, though row 1 would fit, and its outputs are set to
  // empty.
  const int64_t rows[] = {1, INT64_C(1) << 31};
  int64_t failed = -1;
  ASSERT_EQ(GX_table_add_rowlocks64(handle_, "parcels", 2, rows, 0, &failed), 0);
  int32_t count = -1, *ids = nullptr;
  char** users = nullptr;
  EXPECT_EQ(GX_table_get_rowlocks(handle_, "parcels", &count, &ids, &users), GXE_OVERFLOW_32BIT);
  EXPECT_EQ(count, 0);
  EXPECT_EQ(ids, nullptr);
  EXPECT_EQ(users, nullptr);
}

TEST_F(Locks, TablesAreSharedOrTaken) {
  ASSERT_EQ(run("CREATE TABLE roads (n int32)"), 0);
  EXPECT_EQ(GX_table_free_lock(handle_, "parcels"), GXE_NO_LOCKS);
  EXPECT_EQ(GX_table_lock(handle_, "parcels", GX_TABLE_SHARED_SCHEMA_LOCK), 0);
  EXPECT_EQ(GX_table_lock(other_, "PARCELS", GX_TABLE_SHARED_SCHEMA_LOCK), 0);
  // other_ has a shared lock itself, but the one of handle_ stands in the way of an exclusive one.
  // The refusal doesn't cost other_ its shared lock, which is the one found in the list below.
  EXPECT_EQ(GX_table_lock(other_, "parcels", GX_TABLE_EXCLUSIVE_SCHEMA_LOCK), GXE_LOCK_CONFLICT);
  EXPECT_EQ(GX_table_lock(other_, "roads", GX_TABLE_EXCLUSIVE_SCHEMA_LOCK), 0);
  const WChar* both[] = {u"parcels", u"roads"};
  EXPECT_EQ(GX_table_free_lock(handle_, "parcels"), 0);
  // parcels could be shared, but other_ has roads for itself. One table that can't be had makes
  // the call fail for both.
  EXPECT_EQ(GX_table_shared_schema_lock(handle_, 2, both), GXE_LOCK_CONFLICT);
  const WChar* nameless[] = {u"parcels", u""};
  EXPECT_EQ(GX_table_shared_schema_lock(handle_, 2, nameless), GXE_TABLE_NOT_FOUND);
  GX_TABLE_LOCK_A* locks = nullptr;
  int32_t count = -1;
  ASSERT_EQ(GX_table_get_locks(handle_, "parcels", &count, &locks), 0);
  ASSERT_EQ(count, 1);  // none of the two was taken
  EXPECT_STREQ(locks->username, "anna");
  GX_table_free_locks(locks, count);
  EXPECT_EQ(GX_table_lock(handle_, "parcels", 3), GXE_INVALID_LOCK_MODE);
  EXPECT_EQ(GX_table_get_locks(handle_, "lots", &count, &locks), GXE_TABLE_NOT_FOUND);
}

// Each session has ids of its own for layers that other programs have made.
TEST_F(Locks, OnLayersOfOtherProgramsHoldForAll) {
  if (kob::test::TestStore::is_sqlite()) GTEST_SKIP() << "it has none";
  store_.psql("CREATE TABLE roads (geom geometry); CREATE TABLE rivers (geom geometry)");
  GX_LAYERINFO* layer = nullptr;
  ASSERT_EQ(GX_layerinfo_create(nullptr, &layer), 0);
  // The connections meet different layers first. If ids were given out in that order, roads for
  // handle_ and rivers for other_ could have the same one. Locks that went by such ids would then
  // refuse rivers to other_ and might let it have roads.
  EXPECT_EQ(GX_layer_get_info(handle_, "roads", "geom", layer), 0);
  EXPECT_EQ(GX_layer_get_info(other_, "rivers", "geom", layer), 0);
  GX_layerinfo_free(layer);
  EXPECT_EQ(GX_layer_lock(handle_, "roads", "geom", GX_WRITE_LOCK), 0);
  EXPECT_EQ(GX_layer_lock(other_, "roads", "geom", GX_WRITE_LOCK), GXE_LOCK_CONFLICT);
  EXPECT_EQ(GX_layer_lock(other_, "rivers", "geom", GX_WRITE_LOCK), 0);
  EXPECT_EQ(GX_layer_free_lock(handle_, "roads", "geom"), 0);
  EXPECT_EQ(GX_layer_lock(other_, "roads", "geom", GX_WRITE_LOCK), 0);
}

TEST_F(Locks, GoWithTheProcessThatHasThem) {
  const int64_t row = 5;
  int64_t failed = 0;
  const auto lock_row = [&](GX_CONNECTION* handle) {
    return GX_table_add_rowlocks64(handle, "parcels", 1, &row, 0, &failed);
  };
  // A process that is forked can't go on with what its parent has open.
  GX_connection_free(std::exchange(other_, nullptr));
  Store::TearDown();
  const pid_t child = start([&](GX_CONNECTION* handle) { return lock_row(handle); });
  // This is the SetUp of the base class and not the one of this fixture, which would try to create
  // parcels again.
  Store::SetUp();
  other_ = connect();
  EXPECT_EQ(lock_row(handle_), GXE_LOCK_CONFLICT);
  // What a program starts must not keep its locks.
  EXPECT_EQ(lock_row(other_), GXE_LOCK_CONFLICT);
  kill_and_wait(child);
  // Nobody has given the lock back: the end of its process is enough to free the row.
  EXPECT_EQ(lock_row(handle_), 0);
  // The new connection is made before the old one is freed, so this process closes one while
  // handle_ holds a lock. That lock must survive it. Record locks of POSIX, for example, end for
  // the whole process when it closes any descriptor of the file.
  GX_connection_free(std::exchange(other_, connect()));
  EXPECT_EQ(lock_row(other_), GXE_LOCK_CONFLICT);
}

// Until it runs its program, a process that is started has all that its parent had open, and nobody
// tells the library of it.
TEST_F(Locks, GoWithTheirSessionWhileAProgramIsStarted) {
  const int64_t row = 5;
  ASSERT_EQ(GX_table_add_rowlocks64(other_, "parcels", 1, &row, 0, nullptr), 0);
  // Unlike fork, _Fork runs no handlers set with pthread_atfork, so nothing can close or mark what
  // the child inherits. The child keeps copies of the open descriptors until it is killed.
  const pid_t started = _Fork();
  if (started == 0)
    while (true) pause();
  // The lock has to end here, while the child still has those copies. Waiting for the last copy to
  // be closed would keep the row locked as long as the child lives.
  GX_connection_free(std::exchange(other_, nullptr));
  EXPECT_EQ(GX_table_add_rowlocks64(handle_, "parcels", 1, &row, 0, nullptr), 0);
  kill_and_wait(started);
}

// He has the place of the dead one, and can't clear it yet.
TEST_F(Locks, OfWhoWasKilledDontComeBackWithTheNextWhoConnects) {
  KOB_ONLY_SQLITE("sessions of PostgreSQL have no places");
  const int64_t row = 7;
  GX_connection_free(std::exchange(other_, nullptr));
  Store::TearDown();
  const pid_t dead = start([&](GX_CONNECTION* handle) {
    return GX_table_add_rowlocks64(handle, "parcels", 1, &row, 0, nullptr);
  });
  int signal[2];
  ASSERT_EQ(pipe(signal), 0);
  // The fork comes before SetUp, so that the child inherits no open connection. It waits at the
  // pipe and connects when it is told to.
  const pid_t next = fork();
  if (next == 0) {
    char now = 0;
    (void)!read(signal[0], &now, 1);
    connect();
    while (true) pause();
  }
  Store::SetUp();
  const auto num_locked = [&] {
    int64_t num = 0, *ids = nullptr;
    EXPECT_EQ(GX_table_get_rowlocks_by_user64(handle_, "parcels", "anna", &num, &ids), 0);
    GX_table_free_rowlocks_list64(num, ids, nullptr);
    return num;
  };
  // The owner still lives, so its row counts.
  EXPECT_EQ(num_locked(), 1);
  kill_and_wait(dead);
  sqlite3* locks = nullptr;
  ASSERT_EQ(sqlite3_open((path_ + "-locks").c_str(), &locks), SQLITE_OK);
  // Holds the write lock on the file of locks. Others can still read it, but the process that
  // connects next can't remove the row that the dead one left.
  ASSERT_EQ(sqlite3_exec(locks, "BEGIN IMMEDIATE", nullptr, nullptr, nullptr), SQLITE_OK);
  EXPECT_EQ(write(signal[1], "!", 1), 1);
  // Looks for about half a second, 50 times 10 ms, while the other process connects. The old row
  // must not pass for a lock of the newcomer at any of these moments. The first failure ends the
  // loop.
  for (int i = 0; i < 50 && !HasFailure(); ++i, usleep(10'000)) EXPECT_EQ(num_locked(), 0);
  // Closing the connection drops the open transaction and with it the write lock.
  sqlite3_close(locks);
  kill_and_wait(next);
  close(signal[0]);
  close(signal[1]);
}

// By whatever means the table gets its name.
TEST_F(Locks, FollowTheTableThatTheyAreOn) {
  const int64_t row = 5;
  const auto lock_row = [&](GX_CONNECTION* handle, const char* table) {
    return GX_table_add_rowlocks64(handle, table, 1, &row, 0, nullptr);
  };
  const auto lock = [&](GX_CONNECTION* handle, const char* table) {
    return GX_table_lock(handle, table, GX_TABLE_EXCLUSIVE_SCHEMA_LOCK);
  };
  ASSERT_EQ(lock(other_, "parcels"), 0);
  ASSERT_EQ(lock_row(other_, "parcels"), 0);
  const std::function<int32_t()> changes[] = {
      [&] { return GX_table_rename(handle_, "parcels", "lots"); },
      [&] { return run("ALTER TABLE lots RENAME TO parcels"); },
  };
  // Round i renames names[i] to names[i + 1]: parcels to lots through the library, then lots back
  // to parcels in plain SQL.
  const char* names[] = {"parcels", "lots", "parcels"};
  for (int i = 0; i < 2; ++i) {
    const char *from = names[i], *to = names[i + 1];
    SCOPED_TRACE(to);
    // The undone pass comes first, as it leaves the old name in place for the one that is
    // committed. Within the transaction the lock must answer to the new name, and after a rollback
    // to the old one again.
    for (const bool is_undone : {true, false}) {
      ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
      ASSERT_EQ(changes[i](), 0);
      EXPECT_EQ(lock_row(handle_, to), GXE_LOCK_CONFLICT);
      EXPECT_EQ(is_undone ? GX_connection_rollback_transaction(handle_)
                          : GX_connection_commit_transaction(handle_),
                0);
      EXPECT_EQ(lock_row(handle_, is_undone ? from : to), GXE_LOCK_CONFLICT);
    }
    EXPECT_EQ(lock(handle_, to), GXE_LOCK_CONFLICT);
    // A new table of the old name has none.
    ASSERT_EQ(run((std::string("CREATE TABLE ") + from + " (n int32)").c_str()), 0);
    EXPECT_EQ(lock(handle_, from), 0);
    EXPECT_EQ(lock_row(handle_, from), 0);
    // Frees the old name for the next round, which renames the table back to it. The locks that
    // handle_ has just taken go with the table.
    ASSERT_EQ(run((std::string("DROP TABLE ") + from).c_str()), 0);
  }
  EXPECT_EQ(GX_table_free_lock(other_, "parcels"), 0);
  EXPECT_EQ(GX_table_remove_rowlocks64(other_, "parcels", 1, &row, 0, nullptr), 0);
  EXPECT_EQ(lock(handle_, "parcels"), 0);
}

TEST_F(Locks, FollowATableThatIsRenamedByHand) {
  constexpr int32_t kMode = GX_TABLE_EXCLUSIVE_SCHEMA_LOCK;
  const int64_t row = 5;
  const auto lock_row = [&](GX_CONNECTION* handle, const char* table) {
    return GX_table_add_rowlocks64(handle, table, 1, &row, 0, nullptr);
  };
  for (const bool is_registered : {false, true}) {
    SCOPED_TRACE(is_registered);
    if (is_registered) ASSERT_EQ(register_table(handle_, "parcels", "id"), 0);
    ASSERT_EQ(GX_table_lock(other_, "parcels", kMode), 0);
    ASSERT_EQ(lock_row(other_, "parcels"), 0);
    // The locks of other_ now belong to lots, and the new parcels has none, though it bears the
    // name under which they were taken.
    by_hand("ALTER TABLE parcels RENAME TO lots; CREATE TABLE parcels (n int32)");
    GX_CONNECTION* late = nullptr;
    for (const bool is_late : {false, true}) {
      // handle_ was connected before the rename and could still go by what it knew then, while
      // late has seen nothing but the new names. Both must come to the same answers.
      GX_CONNECTION* const handle = is_late ? late = connect() : handle_;
      EXPECT_EQ(GX_table_lock(handle, "parcels", kMode), 0);
      EXPECT_EQ(lock_row(handle, "parcels"), 0);
      // handle_ gives back what it took, or late would meet a conflict on parcels in the second
      // pass.
      EXPECT_EQ(GX_table_remove_rowlocks64(handle, "parcels", 1, &row, 0, nullptr), 0);
      EXPECT_EQ(GX_table_free_lock(handle, "parcels"), 0);
      EXPECT_EQ(GX_table_lock(handle, "lots", kMode), GXE_LOCK_CONFLICT);
      EXPECT_EQ(lock_row(handle, "lots"), GXE_LOCK_CONFLICT);
    }
    by_hand("ALTER TABLE parcels RENAME TO x; ALTER TABLE lots RENAME TO parcels");
    // other_ can free its locks under the old name, as its table has that name again. Only then
    // can late have the table.
    EXPECT_EQ(GX_table_free_lock(other_, "parcels"), 0);
    EXPECT_EQ(GX_table_remove_rowlocks64(other_, "parcels", 1, &row, 0, nullptr), 0);
    EXPECT_EQ(GX_table_lock(late, "parcels", kMode), 0);
    // Ends the lock that late has just taken, so that the next round starts without one.
    GX_connection_free(late);
    by_hand("DROP TABLE x");
  }
}

TEST_F(Locks, StayWithTablesThatExchangeTheirNames) {
  constexpr int32_t kMode = GX_TABLE_EXCLUSIVE_SCHEMA_LOCK;
  const int64_t row = 5, others = 7;
  const auto lock_row = [&](GX_CONNECTION* handle, const char* table, const int64_t* id) {
    return GX_table_add_rowlocks64(handle, table, 1, id, 0, nullptr);
  };
  ASSERT_EQ(run("CREATE TABLE lots (n int32)"), 0);
  ASSERT_EQ(GX_table_lock(handle_, "parcels", kMode), 0);
  ASSERT_EQ(lock_row(handle_, "parcels", &row), 0);
  ASSERT_EQ(lock_row(other_, "lots", &others), 0);
  // Takes the present names of the two tables: mine is the one where handle_ has row 5 and the
  // table lock, theirs the one where other_ has row 7. Each is refused what the other has, yet can
  // take the other's row number in its own table. Those extra locks are removed, so the check can
  // be repeated.
  const auto check = [&](const char* mine, const char* theirs) {
    EXPECT_EQ(lock_row(handle_, theirs, &others), GXE_LOCK_CONFLICT);
    EXPECT_EQ(lock_row(other_, mine, &row), GXE_LOCK_CONFLICT);
    EXPECT_EQ(GX_table_lock(other_, mine, kMode), GXE_LOCK_CONFLICT);
    for (const auto& [handle, table, id] :
         {std::tuple(handle_, mine, &others), std::tuple(other_, theirs, &row)}) {
      EXPECT_EQ(lock_row(handle, table, id), 0);
      EXPECT_EQ(GX_table_remove_rowlocks64(handle, table, 1, id, 0, nullptr), 0);
    }
  };
  // Two names can't be exchanged without a third, so parcels waits as x while lots takes its name.
  // The same three steps run a second time change the names back.
  const char* kSteps[] = {"ALTER TABLE parcels RENAME TO x", "ALTER TABLE lots RENAME TO parcels",
                          "ALTER TABLE x RENAME TO lots"};
  // In one transaction, so that no other connection ever sees the state in which a table is called
  // x.
  by_hand((std::string("BEGIN; ") + kSteps[0] + ";" + kSteps[1] + ";" + kSteps[2] + "; COMMIT")
              .c_str());
  check("lots", "parcels");
  for (const bool is_undone : {true, false}) {
    SCOPED_TRACE(is_undone);
    ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
    for (const char* step : kSteps) ASSERT_EQ(run(step), 0);
    EXPECT_EQ(lock_row(handle_, "lots", &others), GXE_LOCK_CONFLICT);
    // The lists must follow the tables within the transaction too. The names are back as at the
    // start, so lots has row 7 and parcels row 5.
    for (const auto& [table, id] : {std::pair("lots", others), std::pair("parcels", row)}) {
      int64_t num = 0, *ids = nullptr;
      char** users = nullptr;
      EXPECT_EQ(GX_table_get_rowlocks64(handle_, table, &num, &ids, &users), 0);
      EXPECT_EQ(std::vector(ids, ids + num), std::vector{id}) << table;
      GX_table_free_rowlocks_list64(num, ids, users);
    }
    EXPECT_EQ(is_undone ? GX_connection_rollback_transaction(handle_)
                        : GX_connection_commit_transaction(handle_),
              0);
    // After the rollback the names are as the other program left them. After the commit they have
    // been exchanged twice, and parcels is the table of handle_ again.
    is_undone ? check("lots", "parcels") : check("parcels", "lots");
  }
}

// Each table gets the place that another one had.
TEST_F(Locks, StayWithTheirTableWhenAnotherProgramTidiesTheFile) {
  KOB_ONLY_SQLITE("which knows tables by their places");
  constexpr int32_t kMode = GX_TABLE_EXCLUSIVE_SCHEMA_LOCK;
  by_hand("CREATE TABLE a (n); CREATE TABLE b (n); CREATE TABLE c (n); CREATE TABLE d (n); VACUUM");
  ASSERT_EQ(GX_table_lock(other_, "b", kMode), 0);
  // Without a, the tables after it move up: b gets the place of a, and c that of b. A lock that
  // went by place alone would now refuse c and let b go.
  by_hand("DROP TABLE a; VACUUM");
  EXPECT_EQ(GX_table_lock(handle_, "b", kMode), GXE_LOCK_CONFLICT);
  EXPECT_EQ(GX_table_lock(handle_, "c", kMode), 0);
}

TEST_F(Locks, EndWithTheTableThatTheyAreOn) {
  constexpr int32_t kMode = GX_TABLE_EXCLUSIVE_SCHEMA_LOCK;
  const char* kMake = "CREATE TABLE parcels (n int32)";
  ASSERT_EQ(GX_table_lock(other_, "parcels", kMode), 0);
  ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
  ASSERT_EQ(GX_table_delete(handle_, "parcels"), 0);
  ASSERT_EQ(run(kMake), 0);
  // The old table comes back, and the lock of other_ with it. Had the delete removed that lock for
  // good, handle_ could take the table here.
  EXPECT_EQ(GX_connection_rollback_transaction(handle_), 0);
  EXPECT_EQ(GX_table_lock(handle_, "parcels", kMode), GXE_LOCK_CONFLICT);
  ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
  ASSERT_EQ(GX_table_delete(handle_, "parcels"), 0);
  // Whoever locks it now would have a lock on nothing.
  EXPECT_EQ(GX_table_lock(other_, "parcels", kMode), GXE_LOCK_CONFLICT);
  ASSERT_EQ(run(kMake), 0);
  // The new table has the old name but not the old lock, which ended with its table. The lock
  // taken now is on the new one and stays after the commit.
  EXPECT_EQ(GX_table_lock(handle_, "parcels", kMode), 0);
  EXPECT_EQ(GX_connection_commit_transaction(handle_), 0);
  EXPECT_EQ(GX_table_lock(other_, "parcels", kMode), GXE_LOCK_CONFLICT);
  // One that was made in the transaction is gone with it, and so is its lock.
  ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
  ASSERT_EQ(run("CREATE TABLE roads (n int32)"), 0);
  EXPECT_EQ(GX_table_lock(handle_, "roads", kMode), 0);
  EXPECT_EQ(GX_connection_rollback_transaction(handle_), 0);
  ASSERT_EQ(run("CREATE TABLE roads (n int32)"), 0);
  // handle_ never gave back its lock on roads, but that was on the table that the rollback undid,
  // not on this one.
  EXPECT_EQ(GX_table_lock(other_, "roads", kMode), 0);
}

TEST_F(Locks, StayWhenATableGetsCapitals) {
  KOB_ONLY_SQLITE("both names are one");
  const int64_t row = 5;
  ASSERT_EQ(GX_table_add_rowlocks64(other_, "parcels", 1, &row, 0, nullptr), 0);
  // SQLite compares table names without regard to case, so this changes the spelling and not the
  // table. Code that cleared the old name after moving the locks to the new one would lose them
  // here.
  ASSERT_EQ(GX_table_rename(handle_, "parcels", "PARCELS"), 0);
  EXPECT_EQ(GX_table_add_rowlocks64(handle_, "PARCELS", 1, &row, 0, nullptr), GXE_LOCK_CONFLICT);
  EXPECT_EQ(GX_table_remove_rowlocks64(other_, "PARCELS", 1, &row, 0, nullptr), 0);
}

TEST_F(Locks, OfNoKnownFormAreNone) {
  KOB_ONLY_SQLITE("the locks lie in a file");
  ASSERT_EQ(GX_table_lock(handle_, "parcels", GX_TABLE_SHARED_SCHEMA_LOCK), 0);
  sqlite3* file = nullptr;
  ASSERT_EQ(sqlite3_open((path_ + "-locks").c_str(), &file), SQLITE_OK);
  // The new rows copy place, session and owner from the one real lock, so they belong to a session
  // that is alive and differ in their text alone. The first has no number, the second no second
  // part, and the third is too large for 32 bits. Just 3.4 can be read, and its first part is the
  // application_id checked below.
  ASSERT_EQ(
      sqlite3_exec(file,
                   "INSERT INTO locks SELECT 6, column1, 5, place, session, owner, 1, 1, 0, 0, "
                   "0, 0 FROM locks, (VALUES ('x'), ('1'), ('99999999999.1'), ('3.4'))",
                   nullptr, nullptr, nullptr),
      SQLITE_OK);
  sqlite3_close(file);
  GX_OBJECTLOCKINFO** locks = nullptr;
  int32_t count = 0;
  ASSERT_EQ(GX_connection_get_instance_objectlocks(handle_, &locks, &count), 0);
  ASSERT_EQ(count, 1);
  EXPECT_EQ(locks[0]->application_id, 3);
  GX_objectlock_free_list(count, locks);
}

TEST_F(Locks, LeaveNothingButTheStore) {
  KOB_ONLY_SQLITE("the locks lie in a file");
  const int64_t row = 5;
  int64_t failed = 0;
  ASSERT_EQ(GX_table_add_rowlocks64(handle_, "parcels", 1, &row, 0, &failed), 0);
  EXPECT_TRUE(std::filesystem::exists(path_ + "-locks"));
  // With both connections closed nobody uses the store, so the files beside it must go, even
  // though the row lock was never given back.
  GX_connection_free(std::exchange(other_, nullptr));
  Store::TearDown();
  EXPECT_FALSE(std::filesystem::exists(path_ + "-locks"));
  EXPECT_FALSE(std::filesystem::exists(path_ + "-sessions"));
  // Opens the store again and connects other_, so that TearDown finds the fixture as it expects
  // it.
  Store::SetUp();
  other_ = connect();
}

}  // namespace
