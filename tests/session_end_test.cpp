// Programs that end while a connection is at work, in every way that there is: their exit code is
// right, they say nothing, and the store holds what was committed. KOB_ENDS says how often each is
// tried, once if it is not set.
#include <fcntl.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sqlite3.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <cstring>
#include <functional>
#include <thread>

#include "kob/connection_settings.h"
#include "kob/instance.h"
#include "tests/support/store.h"

// What a thread holds that still works while its process ends, or that is not there after a fork,
// looks leaked.
static bool ends_at_work = false;
// LeakSanitizer looks for a function of this name and skips its check if it returns something
// other than 0. The plain C name and the default visibility let its runtime find it. The flag is
// set just in the children of run_alone, so the test process itself is still checked.
extern "C" __attribute__((visibility("default"))) int __lsan_is_turned_off() {
  return ends_at_work;
}

namespace {

using kob::test::TempFolder;

// The committed rows have the ids 1 to 3 and the unfinished work uses 100, so a count of 4 would
// mean that something uncommitted got through.
constexpr int kCommitted = 3;

// What a program does with its store. A step that fails ends it with its own exit code.
class Program {
 public:
  // Opens the store and a stream on it. There is no destructor that closes them: how the
  // connection ends is what the tests are about, so each of them lets go of it in its own way or
  // not at all.
  explicit Program(const std::string& path) {
    GX_ERROR_A error{};
    check(GX_connection_create(nullptr, ("kob:sqlite:" + path).c_str(), nullptr, nullptr, nullptr,
                               &error, &handle));
    check(GX_stream_create(handle, &stream));
  }
  // Uses _exit, so that a failed step ends the process at once with 90 and no exit handler can
  // change the outcome. Being static, it also serves threads and calls that have no Program.
  static void check(int32_t status) {
    if (status) _exit(90);
  }
  void run(const char* sql) {
    check(GX_stream_prepare_sql(stream, sql));
    check(GX_stream_execute(stream));
    check(GX_stream_close(stream, 1));
  }
  void make_layer() {
    run("CREATE TABLE t (id INTEGER PRIMARY KEY)");
    GX_LAYERINFO layer{};
    memcpy(layer.tag, "LaY", 4);
    layer.eflags = GX_POINT_TYPE_MASK;
    // copy writes no terminator; the zeros that the layer was initialized with stand behind the
    // name.
    std::u16string_view(u"t").copy(layer.table, 159);
    std::u16string_view(u"shape").copy(layer.spatial_column, 127);
    check(GX_coordref_create(&coordref));
    check(GX_coordref_set_xy(coordref, 0, 0, 100));
    layer.coordref = coordref;
    check(GX_layer_create(handle, &layer, 0, 0));
    for (int32_t id = 1; id <= kCommitted; ++id) insert(id, false);
  }
  // Writes one row with a point at id + 0.5, so id 2 lies at (2.5, 2.5). A buffered row leaves the
  // stream open, because closing it would end the waiting that the test wants. It needs coordref,
  // which make_layer or the caller must have set.
  void insert(int32_t id, bool buffered) {
    const char* columns[] = {"id", "shape"};
    GX_SHAPE* point = nullptr;
    const GX_POINT place{id + 0.5, id + 0.5};
    check(GX_shape_create(coordref, &point));
    check(GX_shape_generate_point(1, &place, nullptr, nullptr, point));
    check(GX_stream_insert_table(stream, "t", 2, columns));
    check(GX_stream_set_write_mode(stream, buffered));
    check(GX_stream_set_integer(stream, 1, &id));
    check(GX_stream_set_shape(stream, 2, point));
    check(GX_stream_execute(stream));
    GX_shape_free(point);
    if (!buffered) check(GX_stream_close(stream, 1));
  }
  void start_transaction() { check(GX_connection_start_transaction(handle)); }

  GX_CONNECTION* handle = nullptr;
  GX_STREAM* stream = nullptr;
  GX_COORDREF* coordref = nullptr;
};

// The state in which a program is caught. Every Work is combined with every End below, which makes
// 5 times 4 cases.
struct Work {
  const char* name;
  std::function<void(Program&)> run;
};
const Work kWorks[] = {
    {"an open transaction",
     [](Program& p) {
       p.start_transaction();
       p.insert(100, false);
     }},
    {"a transaction that only read",
     [](Program& p) {
       p.start_transaction();
       // run closes its stream again, so nothing but the transaction is left open.
       p.run("SELECT * FROM t");
     }},
    {"an open result",
     [](Program& p) {
       p.check(GX_stream_prepare_sql(p.stream, "SELECT id FROM t"));
       p.check(GX_stream_execute(p.stream));
       // Takes one of the three rows, so the statement stands in the middle of its result.
       p.check(GX_stream_fetch(p.stream));
     }},
    {"rows that wait in a block of a transaction",
     [](Program& p) {
       p.start_transaction();
       p.insert(100, true);
     }},
    {"an unanswered command",
     [](Program& p) {
       p.check(GX_connection_set_property(p.handle, "GX_ALLOW_LOAD_EXTENSION", "FALSE"));
     }},
};

struct End {
  const char* name;
  std::function<void(Program&)> run;
};
const End kEnds[] = {
    {"freed", [](Program& p) { GX_connection_free(p.handle); }},
    {"reconnected",
     [](Program& p) {
       GX_ERROR_A error{};
       p.check(GX_connection_reconnect(p.handle, &error));
       // The handle must be fit for work after reconnecting, and it is then freed with this new
       // transaction open.
       p.check(GX_connection_start_transaction(p.handle));
       GX_connection_free(p.handle);
     }},
    {"left to the end of the process", [](Program&) {}},
    {"left to a child, which can only let it go",
     [](Program& p) {
       // The parent waits for the child and then leaves its own connection to the end of the
       // process. The child checks its inherited handle and ends through exit as well. Whatever
       // goes wrong in the child, the parent's check turns it into 90.
       if (const pid_t child = fork()) {
         int status = -1;
         waitpid(child, &status, 0);
         p.check(status);
         return;
       }
       const auto begin = std::chrono::steady_clock::now();
       GX_ERROR_A error{};
       if (GX_connection_start_transaction(p.handle) != GXE_NETWORK_IO) _exit(91);
       // The error must also be there to ask for: the call returns the same code, and the record
       // holds it together with a text.
       if (GX_connection_get_ext_error(p.handle, &error) != GXE_NETWORK_IO) _exit(92);
       if (error.kob_error != GXE_NETWORK_IO || !error.err_msg1[0]) _exit(93);
       GX_stream_free(p.stream);
       GX_connection_free(p.handle);
       // A handle that has been freed is recognized and refused.
       if (GX_connection_start_transaction(p.handle) != GXE_BAD_CONNECTION) _exit(94);
       // The threads of the parent don't exist in the child, so letting go must not wait long for
       // an answer from them.
       if (std::chrono::steady_clock::now() - begin > std::chrono::seconds(4)) _exit(95);
     }},
};

// Reads the file with SQLite itself and not through the library, so it sees what really was
// committed. If the table can't be read the result is -1, which no expected count equals.
int count_rows(const std::string& path) {
  sqlite3* file = nullptr;
  sqlite3_stmt* row = nullptr;
  sqlite3_open(path.c_str(), &file);
  sqlite3_prepare_v2(file, "SELECT count(*) FROM t", -1, &row, nullptr);
  const int count = sqlite3_step(row) == SQLITE_ROW ? sqlite3_column_int(row, 0) : -1;
  sqlite3_finalize(row);
  sqlite3_close(file);
  return count;
}

// Runs a program in a process of its own. What it writes to standard error goes into the file.
int run_alone(const std::string& errors, const std::function<void()>& program) {
  fflush(nullptr);  // or both processes write what waits
  if (const pid_t child = fork()) {
    int status = -1;
    waitpid(child, &status, 0);
    return status;
  }
  ends_at_work = true;
  // The file is emptied at each start, so it holds the messages of the latest run alone.
  dup2(open(errors.c_str(), O_CREAT | O_TRUNC | O_WRONLY, 0600), STDERR_FILENO);
  program();
  // Unlike _exit this runs exit handlers and static destructors, which is where a connection still
  // at work could do harm.
  exit(0);
}

TEST(Sessions, EndWithoutHarmInEveryWay) {
  const char* set = getenv("KOB_ENDS");
  const int times = set ? atoi(set) : 1;
  const TempFolder folder;
  const std::string path = folder.file("city.db"), errors = folder.file("errors");
  // Even the store is made in a child, so the test process has no connection open when it forks
  // the others.
  ASSERT_EQ(run_alone(errors, [&] { Program(path).make_layer(); }), 0) << folder.read("errors");
  for (const Work& work : kWorks) {
    for (const End& end : kEnds) {
      SCOPED_TRACE(std::string(work.name) + ", " + end.name);
      for (int i = 0; i < times; ++i) {
        const int status = run_alone(errors, [&] {
          static Program program(path);  // lives on while the process ends
          // The layer was made in another process, so this one needs a coordinate reference of its
          // own before it can insert a point.
          program.check(GX_coordref_create(&program.coordref));
          program.check(GX_coordref_set_xy(program.coordref, 0, 0, 100));
          work.run(program);
          end.run(program);
        });
        ASSERT_EQ(status, 0) << folder.read("errors");
        // An exit code of 0 is not enough: a single word on standard error fails the case.
        ASSERT_EQ(folder.read("errors"), "");
        ASSERT_EQ(count_rows(path), kCommitted);
      }
    }
  }
}

// The thread that opens it is not there, and would be waited for for ever.
TEST(Sessions, AreLetGoByAChildWhileTheParentOpensThem) {
  const TempFolder folder;
  const int status = run_alone(folder.file("errors"), [&] {
    Program parent(folder.file("city.db"));
    std::atomic<bool> ends = false;
    // Reconnects without a pause, so that the forks below hit the opening at different moments.
    std::thread opener([&] {
      GX_ERROR_A error{};
      while (!ends) Program::check(GX_connection_reconnect(parent.handle, &error));
    });
    int child_status = 0;
    for (int i = 0; i < 20 && !child_status; ++i) {
      const pid_t child = fork();
      if (!child) {
        // A child that hangs is killed by SIGALRM after 10 seconds, which gives a status other
        // than 0 and ends the loop.
        alarm(10);
        GX_connection_free(parent.handle);
        _exit(0);
      }
      waitpid(child, &child_status, 0);
    }
    ends = true;
    // The thread uses parent and ends, so it has to be finished before they go out of scope; a
    // std::thread destroyed while it can still be joined would end the program with
    // std::terminate.
    opener.join();
    if (child_status) _exit(91);
  });
  EXPECT_EQ(status, 0) << folder.read("errors");
}

// SQLite would lose rows of both.
TEST(Sessions, RefuseAFileThatTheParentHadOpenAtTheFork) {
#ifdef __SANITIZE_THREAD__
  GTEST_SKIP() << "With this sanitizer a child of a process with threads can't start its own.";
#endif
  const TempFolder folder;
  const std::string path = folder.file("city.db"), other = folder.file("other.db");
  const auto try_to_open = [](const std::string& instance, GX_ERROR_A* error) {
    GX_CONNECTION* handle = nullptr;
    const int32_t status =
        GX_connection_create(nullptr, instance.c_str(), nullptr, nullptr, nullptr, error, &handle);
    GX_connection_free(handle);
    return status;
  };
  EXPECT_EQ(run_alone(folder.file("errors"),
                      [&] {
                        GX_ERROR_A error{};
                        if (try_to_open("kob:sqlite:" + other, &error))
                          _exit(90);  // closed before the fork
                        Program parent(path);
                        if (const pid_t child = fork()) {
                          int status = -1;
                          waitpid(child, &status, 0);
                          // The parent can still write after the child's attempt. The count of 0
                          // at the end confirms it, since a missing table would give -1.
                          parent.run("CREATE TABLE t (id integer)");
                          if (status) _exit(91);
                          return;
                        }
                        if (try_to_open("kob:sqlite:" + path, &error) != GXE_DBMS_ERROR) _exit(92);
                        // The text has to name the real reason. "not an error" is what SQLite says
                        // when it has no error of its own to report.
                        if (!strstr(error.err_msg1, "close it before the fork") ||
                            strstr(error.err_msg1, "not an error"))
                          _exit(93);
                        // The parent had closed this file before the fork, so the child may open
                        // it.
                        if (try_to_open("kob:sqlite:" + other, &error)) _exit(94);
                      }),
            0)
      << folder.read("errors");
  EXPECT_EQ(count_rows(path), 0);
}

// Threads of the parent hold the locks that SQLite has for all of its files, again and again.
TEST(Sessions, AreOpenedByAChildWhateverTheParentIsAt) {
#ifdef __SANITIZE_THREAD__
  GTEST_SKIP() << "With this sanitizer a child of a process with threads can't start its own.";
#endif
  const TempFolder folder;
  const int status = run_alone(folder.file("errors"), [&] {
    // Creates the store and closes it before any fork, so that the children open a file that the
    // parent doesn't hold.
    GX_connection_free(Program(folder.file("other.db")).handle);
    std::atomic<int> num_ready = 0;
    // For these numbers SQLite hands out its own static mutexes and no new ones, so the threads
    // take the very locks that it uses itself. A fork while one is held copies it as locked,
    // without the thread that could release it.
    for (const int number : {SQLITE_MUTEX_STATIC_MAIN, SQLITE_MUTEX_STATIC_MEM,
                             SQLITE_MUTEX_STATIC_PRNG, SQLITE_MUTEX_STATIC_LRU})
      std::thread([mutex = sqlite3_mutex_alloc(number), &num_ready] {
        // Counts itself as ready once and then loops for ever, so the threads are detached and the
        // program ends with _exit while they still run.
        for (++num_ready;;) {
          sqlite3_mutex_enter(mutex);
          std::this_thread::sleep_for(std::chrono::microseconds(100));
          sqlite3_mutex_leave(mutex);
          std::this_thread::sleep_for(std::chrono::microseconds(500));
        }
      }).detach();
    // A thread that begins allocates, and the sanitizer's own lock for that is not looked after.
    while (num_ready < 4) std::this_thread::yield();
    for (int i = 0; i < 20; ++i) {
      const pid_t child = fork();
      if (!child) {
        alarm(20);
        const Program child_program(folder.file("other.db"));
        _exit(0);
      }
      int child_status = -1;
      waitpid(child, &child_status, 0);
      if (child_status) _exit(91);
    }
    _exit(0);
  });
  EXPECT_EQ(status, 0) << folder.read("errors");
}

// The threads that served them are gone, and their stacks with them.
TEST(Sessions, OfTheParentAreForgottenByAChild) {
#ifdef __SANITIZE_THREAD__
  GTEST_SKIP() << "With this sanitizer a child of a process with threads can't start its own.";
#endif
  const TempFolder folder;
  const int status = run_alone(folder.file("errors"), [&] {
    const Program parent(folder.file("city.db"));
    if (const pid_t child = fork()) {
      int child_status = -1;
      waitpid(child, &child_status, 0);
      _exit(child_status ? 91 : 0);
    }
    const Program own(folder.file("other.db"));
    GX_INSTANCE_STATS* sessions = nullptr;
    int32_t count = 0;
    Program::check(GX_connection_get_instance_statistics(own.handle, &sessions, &count));
    // The child has opened one session. A count of 2 would mean that the parent's, which came
    // along with the fork, is still listed.
    _exit(count == 1 ? 0 : 92);
  });
  EXPECT_EQ(status, 0) << folder.read("errors");
}

class Statements : public kob::test::Store {};

// Nobody could end it any more, and others would wait for its locks.
TEST_F(Statements, EndWithTheirConnection) {
  ASSERT_EQ(run("CREATE TABLE t (n integer)"), 0);
  const auto start = std::chrono::steady_clock::now();
  // The inner query counts without end, so this statement can't finish by itself; it returns only
  // when it is broken off, and then with an error.
  std::thread client([&] {
    EXPECT_NE(run("INSERT INTO t WITH RECURSIVE c(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM c) "
                  "SELECT count(*) FROM c"),
              0);
  });
  // Gives the statement time to be running when its connection is freed.
  std::this_thread::sleep_for(std::chrono::milliseconds(300));
  GX_connection_free(handle_);
  client.join();
  ASSERT_NO_FATAL_FAILURE(SetUp());
  // The insert needs the write lock that the endless statement had, so it succeeds only if that
  // was given up.
  EXPECT_EQ(run("INSERT INTO t VALUES (1)"), 0);
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(5));
}

}  // namespace
