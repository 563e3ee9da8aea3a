// Somebody who may only read a store, while another program commits at the worst moment: between
// the two looks that SQLite takes at the head of the log's index to see whether it is whole.
#include <gtest/gtest.h>
#include <sqlite3.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <utility>

#include "tests/support/other_user.h"
#include "tests/support/store.h"

namespace {

// A child process gives up root and reads the store, while its parent writes to it in WAL mode.
// They take turns by single bytes over a socket pair: the parent says that the table is there, the
// child asks for a commit, and the parent says that it is done. The child asks from within SQLite,
// through a copy of the usual VFS whose shared-memory barrier is replaced for the main database
// file.
int to_writer = -1;
std::atomic<bool> is_disturbed{false};

sqlite3_vfs* usual() {
  static sqlite3_vfs* const files = sqlite3_vfs_find("unix");
  return files;
}
const sqlite3_io_methods* usual_methods = nullptr;

// The exchange lets only the first barrier after the flag is set wait for the writer. The usual
// barrier still follows each time.
void let_writer_commit(sqlite3_file* file) {
  char done = 0;
  if (is_disturbed.exchange(false) && write(to_writer, &done, 1) == 1)
    EXPECT_EQ(read(to_writer, &done, 1), 1);
  usual_methods->xShmBarrier(file);
}

int open_disturbed(sqlite3_vfs*, const char* name, sqlite3_file* file, int flags, int* opened) {
  const int result = usual()->xOpen(usual(), name, file, flags, opened);
  if (result != SQLITE_OK || !(flags & SQLITE_OPEN_MAIN_DB)) return result;
  usual_methods = file->pMethods;
  // The usual table of methods is constant and shared by other files, so the change goes into a
  // copy.
  static sqlite3_io_methods methods = *usual_methods;
  methods.xShmBarrier = let_writer_commit;
  file->pMethods = &methods;
  return result;
}

class Reader : public kob::test::Store {
 protected:
  // The parent must not open the store before the fork. The child calls the base's SetUp itself,
  // after it has changed its user.
  void SetUp() override {}
  void TearDown() override {}

  // In a process of his own.
  int read() {
    static sqlite3_vfs disturbed = *usual();
    disturbed.zName = "disturbed";
    disturbed.xOpen = open_disturbed;
    sqlite3_vfs_register(&disturbed, 1);
    kob::test::keep_libraries();
    if (setuid(65534)) return 1;
    Store::SetUp();
    is_disturbed = true;
    EXPECT_EQ(number("SELECT count(*) FROM t"), 1);
    // A flag still set would mean that no barrier was reached and nothing was disturbed.
    EXPECT_FALSE(is_disturbed);
    Store::TearDown();
    // Failures in the child are unknown to the parent's test, so they travel as its exit status.
    return HasFailure();
  }
};

TEST_F(Reader, ReadsWhileAnotherProgramCommits) {
  if (getuid() != 0) GTEST_SKIP() << "only root can be several users";
  sqlite3* writer = nullptr;
  const auto write = [&](const char* sql) {
    EXPECT_EQ(sqlite3_exec(writer, sql, nullptr, nullptr, nullptr), SQLITE_OK)
        << sqlite3_errmsg(writer);
  };
  int ends[2], state = -1;
  char asked = 0;
  ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
  ASSERT_EQ(chmod(path_.substr(0, path_.rfind('/')).c_str(), 0755), 0);
  const pid_t reader = fork();
  if (reader == 0) {
    to_writer = ends[0];
    close(ends[1]);
    _exit(::read(to_writer, &asked, 1) == 1 ? read() : 1);
  }
  // With this copy closed, a child that ends early makes the reads below return 0 instead of
  // blocking.
  close(ends[0]);
  ASSERT_EQ(sqlite3_open(path_.c_str(), &writer), SQLITE_OK);
  write("PRAGMA journal_mode = WAL; CREATE TABLE t (n integer)");
  EXPECT_EQ(::write(ends[1], &asked, 1), 1);
  if (::read(ends[1], &asked, 1) == 1) write("INSERT INTO t VALUES (1)");
  EXPECT_EQ(::write(ends[1], &asked, 1), 1);
  waitpid(reader, &state, 0);
  EXPECT_EQ(state, 0);
  sqlite3_close(writer);
  close(ends[1]);
}

}  // namespace
