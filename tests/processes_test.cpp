// Several processes on one store: writers wait for each other, and readers see whole transactions.
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sqlite3.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <csignal>
#include <cstring>
#include <fstream>
#include <functional>
#include <thread>

#include "tests/support/store.h"

namespace {

// Runs several processes against one store and checks that writers take turns, readers see only
// whole transactions, and locks neither vanish early nor outlive their owner. A child from start()
// opens its own connection, does its work and reports failures by its exit code, which TearDown
// collects. Tests fork by hand where a process is to be killed or to use SQLite directly, and
// pipes put the steps of the processes in order. A connection mustn't be carried into these
// children, so SetUp opens none, and tests close theirs and set handle_ to null before they call
// start().
class Processes : public kob::test::Store {
 protected:
  // Each begins with a connection of its own, made after the fork.
  void SetUp() override {}
  void TearDown() override {
    for (const pid_t child : children_) {
      int state = 0;
      waitpid(child, &state, 0);
      // A child that died by a signal has no exit status of its own, so WIFEXITED is asked first.
      EXPECT_TRUE(WIFEXITED(state) && WEXITSTATUS(state) == 0) << "exit " << WEXITSTATUS(state);
    }
    // The children are collected before this connection is closed. It is null if the test has
    // closed it or never had one.
    if (handle_) Store::TearDown();
  }
  void start(const std::function<void()>& work) {
    const pid_t child = fork();
    if (child == 0) {
      Store::SetUp();
      work();
      Store::TearDown();
      // An ASSERT in the work only leaves that function, so the failure is passed on as exit code
      // 1. _exit keeps the child from running the remaining tests and from flushing output that it
      // inherited.
      _exit(HasFailure());
    }
    children_.push_back(child);
  }
  void insert(const char* table, int32_t first, int32_t count) {
    const char* columns[] = {"n"};
    ASSERT_EQ(GX_stream_insert_table(stream_, table, 1, columns), 0);
    // In this mode rows are written in blocks and may wait until the stream is closed, so the
    // status of the close counts as much as those of the rows.
    ASSERT_EQ(GX_stream_set_write_mode(stream_, 1), 0);
    for (int32_t n = first; n < first + count; ++n) {
      ASSERT_EQ(GX_stream_set_integer(stream_, 1, &n), 0);
      ASSERT_EQ(GX_stream_execute(stream_), 0);
    }
    ASSERT_EQ(GX_stream_close(stream_, 1), 0);
  }

  std::vector<pid_t> children_;
};

TEST_F(Processes, TakeTurnsFromTheFirstMomentOfAStore) {
  constexpr int kProcesses = 5, kTurns = 8;
  // PostgreSQL lets none of two that make one table at the same time have it.
  if (!kob::test::TestStore::is_sqlite()) store_.psql("CREATE TABLE t (n integer)");
  for (int i = 0; i < kProcesses; ++i) {
    start([&, i] {
      // All children race to make this table, and whoever comes second must find it without an
      // error.
      ASSERT_EQ(run("CREATE TABLE IF NOT EXISTS t (n integer)"), 0);
      const std::string own = "own" + std::to_string(i);
      ASSERT_EQ(run(("CREATE TABLE " + own + " (n integer)").c_str()), 0);
      ASSERT_EQ(make_layer(std::u16string(own.begin(), own.end()), GX_POINT_TYPE_MASK), 0);
      for (int turn = 0; turn < kTurns; ++turn) {
        insert("t", i * 1000, 10);
        ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
        // Integer division tells whose row it is: process 3 writes 3000 to 3009, and each of these
        // gives 3. The others' rows never change this count, so it must grow by exactly 10 within
        // the transaction.
        const std::string count = "SELECT count(*) FROM t WHERE n / 1000 = " + std::to_string(i);
        const int64_t before = number(count);
        insert("t", i * 1000, 10);
        ASSERT_EQ(number(count), before + 10);
        ASSERT_EQ(GX_connection_commit_transaction(handle_), 0);
      }
    });
  }
  // Taking the list out leaves children_ empty, so TearDown won't wait for the same processes
  // again. The totals below need all of them to be done.
  for (const pid_t child : std::exchange(children_, {})) {
    int state = 0;
    waitpid(child, &state, 0);
    EXPECT_EQ(state, 0);
  }
  ASSERT_NO_FATAL_FAILURE(Store::SetUp());
  // Each turn inserts 10 rows outside a transaction and 10 inside, which makes 5 * 8 * 20 = 800.
  EXPECT_EQ(number("SELECT count(*) FROM t"), kProcesses * kTurns * 20);
  GX_LAYERINFO** layers = nullptr;
  int32_t count = 0;
  EXPECT_EQ(GX_layer_get_info_list(handle_, &layers, &count), 0);
  // One layer was registered by each process, and none may be lost to another who registered at
  // the same time.
  EXPECT_EQ(count, kProcesses);
  GX_layer_free_info_list(count, layers);
}

TEST_F(Processes, AreToldThatAnotherWritesForLong) {
  KOB_ONLY_SQLITE("PostgreSQL locks rows, not the store");
  int ready[2], done[2];
  // The two results joined by | are 0 only if both calls returned 0.
  ASSERT_EQ(pipe(ready) | pipe(done), 0);
  char byte = 0;
  start([&] {
    ASSERT_EQ(run("CREATE TABLE t (n integer)"), 0);
    ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
    insert("t", 0, 10);
    ASSERT_EQ(write(ready[1], &byte, 1), 1);
    // The transaction stays open until the parent sends its byte.
    ASSERT_EQ(read(done[0], &byte, 1), 1);
    // Gives the parent time to begin its insert, so that it really has to wait for the commit.
    usleep(100'000);
    ASSERT_EQ(GX_connection_commit_transaction(handle_), 0);
  });
  // From here on the child has written its rows and not committed them.
  ASSERT_EQ(read(ready[0], &byte, 1), 1);
  ASSERT_NO_FATAL_FAILURE(Store::SetUp());
  number("PRAGMA busy_timeout = 50");
  // A reader is neither held up nor shown the ten rows that aren't committed.
  EXPECT_EQ(number("SELECT count(*) FROM t"), 0);
  EXPECT_EQ(run("INSERT INTO t VALUES (1)"), GXE_LOCK_CONFLICT);
  EXPECT_EQ(GX_connection_start_transaction(handle_), GXE_LOCK_CONFLICT);
  GX_ERROR_A error;
  EXPECT_EQ(GX_connection_get_ext_error(handle_, &error), 0);
  EXPECT_STREQ(error.err_msg1, "database is locked");
  // With more patience it works.
  number("PRAGMA busy_timeout = 10000");
  ASSERT_EQ(write(done[1], &byte, 1), 1);
  EXPECT_EQ(run("INSERT INTO t VALUES (1)"), 0);
  // Ten rows of the child and the one that waited for it.
  EXPECT_EQ(number("SELECT count(*) FROM t"), 11);
}

TEST_F(Processes, NeverSeeHalfATransaction) {
  ASSERT_NO_FATAL_FAILURE(Store::SetUp());
  ASSERT_EQ(run("CREATE TABLE accounts (id INTEGER PRIMARY KEY, n integer)"), 0);
  ASSERT_EQ(run("WITH RECURSIVE i(x) AS (SELECT 1 UNION ALL SELECT x + 1 FROM i WHERE x < 20000) "
                "INSERT INTO accounts SELECT x, 100 FROM i"),
            0);
  Store::TearDown();
  handle_ = nullptr;
  for (int i = 0; i < 2; ++i) {
    start([&] {
      for (int turn = 0; turn < 40; ++turn) {
        ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
        ASSERT_EQ(run("UPDATE accounts SET n = n - 5 WHERE id = 1"), 0);
        // The first and the last row change together, so a scan that met one before a commit and
        // the other after it would be off by 5.
        ASSERT_EQ(run("UPDATE accounts SET n = n + 5 WHERE id = 20000"), 0);
        ASSERT_EQ(GX_connection_commit_transaction(handle_), 0);
      }
    });
  }
  ASSERT_NO_FATAL_FAILURE(Store::SetUp());
  // Also while rows are fetched, block by block.
  const WChar* columns[] = {u"n"};
  WChar table[] = u"accounts";
  WChar* tables[] = {table};
  const GX_SQL_CONSTRUCT construct{1, tables, nullptr};
  ASSERT_EQ(GX_stream_queryW(stream_, 1, columns, &construct), 0);
  for (int turn = 0; turn < 10; ++turn) {
    ASSERT_EQ(GX_stream_execute(stream_), 0);
    int64_t sum = 0;
    for (int32_t n = 0; GX_stream_fetch(stream_) == GXE_SUCCESS; sum += n)
      ASSERT_EQ(GX_stream_get_integer(stream_, 1, &n), 0);
    // 20000 rows of 100 each. A fetch that ends early for any reason makes the sum too small, so
    // the loop needs no check of its own.
    EXPECT_EQ(sum, 2'000'000);
  }
}

// Who waits for the right to write, and was stopped there, has his byte in the list of sessions.
TEST_F(Processes, WaitForNobodyWhoWasStoppedWhileHeWaited) {
  KOB_ONLY_SQLITE("PostgreSQL has its own queue");
  using std::chrono::steady_clock;
  ASSERT_NO_FATAL_FAILURE(Store::SetUp());
  ASSERT_EQ(run("CREATE TABLE t (n integer)"), 0);
  const int sessions = open((path_ + "-sessions").c_str(), O_RDWR);
  struct flock door {};
  door.l_type = F_WRLCK;
  door.l_len = 1;
  // A lock of this kind belongs to the open file and not to the process. It therefore stands in
  // the way of the engine too, although both are in one process. Start and origin are 0, so it
  // covers the first byte.
  ASSERT_EQ(fcntl(sessions, F_OFD_SETLK, &door), 0);
  const auto start = steady_clock::now();
  for (int i = 0; i < 3; ++i) EXPECT_EQ(run("INSERT INTO t VALUES (1)"), 0);
  // The byte stays locked all the time, so all three inserts must get past it by themselves, in
  // less than 8 seconds together.
  EXPECT_LT(steady_clock::now() - start, std::chrono::seconds(8));
  close(sessions);
}

// Another program, which can be told to come, write a row and leave again. It has nothing open when
// this process has.
class Visitor {
 public:
  // The fork happens here, so a visitor has to be made before this process opens the store. The
  // parent leaves at once with the process id, while the child stays in the loop and answers each
  // call with the status of one visit.
  explicit Visitor(const std::function<int32_t()>& visit) {
    EXPECT_EQ(pipe(calls_) | pipe(answers_), 0);
    if ((process_ = fork())) return;
    // As long as the child held this end itself, its read would never report the end of the pipe,
    // and the loop would not stop.
    close(calls_[1]);
    for (int32_t status = 0; read(calls_[0], &status, sizeof status) > 0;) {
      status = visit();
      EXPECT_EQ(write(answers_[1], &status, sizeof status), sizeof status);
    }
    _exit(testing::Test::HasFailure());
  }
  ~Visitor() {
    // Closing comes before waiting, because the closed pipe is what ends the child's loop.
    for (const int end : {calls_[0], calls_[1], answers_[0], answers_[1]}) close(end);
    int state = 0;
    waitpid(process_, &state, 0);
    EXPECT_EQ(state, 0);
  }
  // The number sent is only a signal. The one that comes back is the status of the visitor's
  // insert.
  int32_t come() const {
    int32_t status = 0;
    EXPECT_EQ(write(calls_[1], &status, sizeof status), sizeof status);
    EXPECT_EQ(read(answers_[0], &status, sizeof status), sizeof status);
    return status;
  }

 private:
  int calls_[2]{}, answers_[2]{};
  pid_t process_ = 0;
};

// To the system, who closes any descriptor of a file has no locks there any more.
TEST_F(Processes, MayReadTheFilesThatTheyHaveOpen) {
  KOB_ONLY_SQLITE("PostgreSQL's files belong to its server");
  const Visitor visitor([&] {
    Store::SetUp();
    number("PRAGMA busy_timeout = 50");
    const int32_t status = run("INSERT INTO t VALUES (1)");
    Store::TearDown();
    return status;
  });
  ASSERT_NO_FATAL_FAILURE(Store::SetUp());
  ASSERT_EQ(run("CREATE TABLE t (n integer)"), 0);
  const auto read_all = [&] {
    // Opens and closes the store, its log and its shared memory file, which is just what would
    // drop the locks of this process.
    for (const char* ending : {"", "-wal", "-shm"})
      EXPECT_NE(std::ifstream(path_ + ending).get(), EOF) << ending;
  };
  read_all();
  for (int i = 0; i < 3; ++i) {
    EXPECT_EQ(visitor.come(), 0);
    EXPECT_EQ(run("INSERT INTO t VALUES (2)"), 0);
  }
  ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
  EXPECT_EQ(run("INSERT INTO t VALUES (3)"), 0);
  read_all();
  // The transaction is still open, so the visitor must be refused even after the files were read.
  EXPECT_EQ(visitor.come(), GXE_LOCK_CONFLICT);
  EXPECT_EQ(GX_connection_commit_transaction(handle_), 0);
  Store::TearDown();
  ASSERT_NO_FATAL_FAILURE(Store::SetUp());
  // Three rounds of two rows and the one of the transaction. The refused visit adds nothing.
  EXPECT_EQ(number("SELECT count(*) FROM t"), 7);
}

TEST_F(Processes, LeaveTheirChildrenNoLocks) {
  KOB_ONLY_SQLITE("PostgreSQL's locks belong to its server");
  int children[2];
  ASSERT_EQ(pipe(children), 0);
  const pid_t parent = fork();
  if (!parent) {
    Store::SetUp();
    EXPECT_EQ(run("CREATE TABLE t (n integer)"), 0);
    Store::TearDown();
    Store::SetUp();
    // With the store mapped into memory, the child inherits mappings as well as descriptors.
    number("PRAGMA mmap_size = 1000000");
    EXPECT_EQ(number("SELECT count(*) FROM t"), 0);
    EXPECT_EQ(GX_connection_start_transaction(handle_), 0);
    EXPECT_EQ(run("INSERT INTO t VALUES (1)"), 0);
    // Forked in the middle of a transaction, this child does nothing but stay alive with all that
    // it inherited. Its id goes through the pipe, since the test isn't its parent and couldn't
    // learn it otherwise.
    const pid_t child = fork();
    if (child) EXPECT_EQ(write(children[1], &child, sizeof child), sizeof child);
    while (true) pause();
  }
  pid_t child = 0;
  ASSERT_EQ(read(children[0], &child, sizeof child), sizeof child);
  // Only the owner of the transaction dies. The child lives on, and yet the insert below must
  // succeed within 50 milliseconds.
  kill(parent, SIGKILL);
  waitpid(parent, nullptr, 0);
  ASSERT_NO_FATAL_FAILURE(Store::SetUp());
  number("PRAGMA busy_timeout = 50");
  EXPECT_EQ(run("INSERT INTO t VALUES (2)"), 0);
  // The 1 was never committed, so only the 2 counts.
  EXPECT_EQ(number("SELECT sum(n) FROM t"), 2);
  Store::TearDown();
  handle_ = nullptr;
  EXPECT_NE(access((path_ + "-wal").c_str(), F_OK), 0) << "the last one takes it along";
  kill(child, SIGKILL);
}

// A worker that was forked for something else, as by a pool, may know nothing of the engine.
TEST_F(Processes, ForkOthersWhoOpenTheStoreBySQLite) {
  KOB_ONLY_SQLITE("PostgreSQL's files belong to its server");
  ASSERT_NO_FATAL_FAILURE(Store::SetUp());
  ASSERT_EQ(run("CREATE TABLE t (n integer)"), 0);
  int begin[2];
  ASSERT_EQ(pipe(begin), 0);
  const pid_t worker = fork();
  if (!worker) {
    char byte = 0;
    if (read(begin[0], &byte, 1) != 1) _exit(1);
    sqlite3* store = nullptr;
    sqlite3_open(path_.c_str(), &store);
    sqlite3_busy_timeout(store, 1000);
    // The result of SQLite becomes the exit code, and SQLITE_OK is 0.
    _exit(sqlite3_exec(store, "INSERT INTO t VALUES (1)", nullptr, nullptr, nullptr));
  }
  // Of the locks and the log that there were then the worker must know nothing.
  Store::TearDown();
  ASSERT_NO_FATAL_FAILURE(Store::SetUp());
  EXPECT_EQ(run("INSERT INTO t VALUES (2)"), 0);
  // An empty string still has its closing zero, which is the one byte that is sent.
  EXPECT_EQ(write(begin[1], "", 1), 1);
  int state = 0;
  waitpid(worker, &state, 0);
  EXPECT_EQ(state, 0);
  EXPECT_EQ(run("INSERT INTO t VALUES (4)"), 0);
  // 1 + 2 + 4: no two subsets of these have the same sum, so a wrong result tells which row was
  // lost.
  EXPECT_EQ(number("SELECT sum(n) FROM t"), 7);
}

// SQLite would take locks of the parent for its own. It advises against going on there, but servers
// that load the application before they fork do so.
TEST_F(Processes, MustNotHaveTheStoreFromTheirParentBySQLite) {
  KOB_ONLY_SQLITE("PostgreSQL's files belong to its server");
  const Visitor visitor([&] {
    Store::SetUp();
    number("PRAGMA busy_timeout = 50");
    const int32_t status = run("INSERT INTO t VALUES (1)");
    Store::TearDown();
    return status;
  });
  sqlite3* store = nullptr;
  sqlite3_open(path_.c_str(), &store);
  const auto run_there = [&](const char* sql) {
    EXPECT_EQ(sqlite3_exec(store, sql, nullptr, nullptr, nullptr), SQLITE_OK) << sql;
  };
  run_there("PRAGMA journal_mode = wal; CREATE TABLE t (n integer)");
  const pid_t worker = fork();
  if (!worker) {
    // The worker goes on with the handle that its parent opened, and holds the right to write
    // until COMMIT.
    run_there("BEGIN; INSERT INTO t VALUES (10)");
    GX_ERROR_A error{};
    // The engine must refuse to open the store beside such a handle, and say why.
    EXPECT_EQ(GX_connection_create(nullptr, store_.instance().c_str(), nullptr, nullptr, nullptr,
                                   &error, &handle_),
              GXE_DBMS_ERROR);
    EXPECT_NE(std::string(error.err_msg1).find("close it before a fork"), std::string::npos)
        << error.err_msg1;
    EXPECT_EQ(visitor.come(), GXE_LOCK_CONFLICT) << "it has dropped the locks of the others here";
    run_there("COMMIT");
    // Leaves without destructors, since the visitor is the parent's child and only the parent can
    // wait for it.
    _exit(HasFailure());
  }
  int state = 0;
  waitpid(worker, &state, 0);
  EXPECT_EQ(state, 0);
  EXPECT_EQ(visitor.come(), 0);
  ASSERT_NO_FATAL_FAILURE(Store::SetUp());  // where SQLite has its locks
  sqlite3_close(store);
  // 10 from the worker and 1 from the visitor's second call. Its first one was refused.
  EXPECT_EQ(number("SELECT sum(n) FROM t"), 11);
}

// An import that commits portion by portion must not keep an editor out.
TEST_F(Processes, LetEachOtherWriteWhoeverHasMoreToDo) {
  constexpr int kImports = 4, kEdits = 10;
  constexpr std::chrono::milliseconds kPortion(10);
  ASSERT_NO_FATAL_FAILURE(Store::SetUp());
  ASSERT_EQ(run("CREATE TABLE t (n integer)"), 0);
  Store::TearDown();
  handle_ = nullptr;
  int over[2];
  // Reading from this pipe gives -1 while someone holds the writing end and 0 once nobody does.
  // The imports run until then, and each closes its own copy first, as it would keep itself going
  // otherwise.
  ASSERT_EQ(pipe2(over, O_NONBLOCK), 0);
  for (int i = 0; i < kImports; ++i) {
    start([&] {
      close(over[1]);
      for (char byte = 0; read(over[0], &byte, 1) < 0;) {
        ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
        ASSERT_EQ(run("INSERT INTO t VALUES (1)"), 0);
        std::this_thread::sleep_for(kPortion);
        ASSERT_EQ(GX_connection_commit_transaction(handle_), 0);
      }
    });
  }
  ASSERT_NO_FATAL_FAILURE(Store::SetUp());
  const auto num_portions = [&] { return number("SELECT count(*) FROM t WHERE n = 1"); };
  for (int i = 0; i < kEdits; ++i) {
    const int64_t before = num_portions();
    EXPECT_EQ(run("INSERT INTO t VALUES (2)"), 0);
    // A turn of each import, and those that they have while this process rests.
    EXPECT_LT(num_portions() - before, 50 * kImports);
  }
  // The last writing end: closing it stops the imports, and TearDown waits for them afterwards.
  close(over[1]);
}

}  // namespace
