// Row ids and UUIDs that several processes get at the same time never come twice.
#include <sys/wait.h>
#include <unistd.h>

#include <random>
#include <set>

#include "tests/support/store.h"

namespace {

constexpr int kProcesses = 4, kTurns = 40;

class Ids : public kob::test::Store {
 protected:
  void SetUp() override {}  // each process has a connection of its own, made after the fork
  void TearDown() override {}

  // What a process was given counts at once, whatever becomes of the transaction, or of itself.
  void work(int number, int results) {
    ASSERT_NO_FATAL_FAILURE(Store::SetUp());
    std::mt19937 random(number);
    for (int turn = 0; turn < kTurns; ++turn) {
      const bool in_transaction = random() % 2, undo = random() % 2;
      if (in_transaction) ASSERT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
      int64_t got[2] = {};
      ASSERT_EQ(GX_table_get_ids64(handle_, "t", random() % 50 + 1, &got[0], &got[1]), GXE_SUCCESS);
      ASSERT_EQ(write(results, got, sizeof got), static_cast<ssize_t>(sizeof got));
      ASSERT_EQ(run("INSERT INTO t (n) VALUES (1)"), GXE_SUCCESS);
      if (in_transaction && turn >= kTurns / 2 && number % 2) _exit(0);  // as if it was killed
      if (in_transaction)
        ASSERT_EQ(undo ? GX_connection_rollback_transaction(handle_)
                       : GX_connection_commit_transaction(handle_),
                  GXE_SUCCESS);
    }
    Store::TearDown();
  }
};

TEST_F(Ids, NeverComeTwice) {
  ASSERT_NO_FATAL_FAILURE(Store::SetUp());
  ASSERT_EQ(run("CREATE TABLE t (id INTEGER PRIMARY KEY AUTOINCREMENT, n int32)"), GXE_SUCCESS);
  ASSERT_EQ(GX_table_add_uuid_column(handle_, "t", "uuid"), GXE_SUCCESS);
  Store::TearDown();
  int results[2];
  ASSERT_EQ(pipe(results), 0);
  for (int i = 0; i < kProcesses; ++i) {
    if (fork() != 0) continue;
    work(i, results[1]);
    _exit(HasFailure());
  }
  close(results[1]);
  std::set<int64_t> given;
  for (int64_t got[2]; read(results[0], got, sizeof got) == sizeof got;)
    for (int64_t id = got[0]; id < got[0] + got[1]; ++id)
      EXPECT_TRUE(given.insert(id).second) << id;
  close(results[0]);
  EXPECT_GT(given.size(), 1000u);
  for (int i = 0; i < kProcesses; ++i) {
    int state = 0;
    wait(&state);
    EXPECT_EQ(state, 0);
  }
  ASSERT_NO_FATAL_FAILURE(Store::SetUp());
  EXPECT_EQ(number("SELECT count(*) - count(DISTINCT uuid) FROM t"), 0);
  Store::TearDown();
}

}  // namespace
