// A process that forks while one of its threads opens the first store of the process: much is made
// then that all later ones use, and a child must not find it half made.
#include <dlfcn.h>
#include <gtest/gtest.h>
#include <sqlite3.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <string_view>
#include <thread>

#include "tests/support/store.h"

namespace {
std::atomic<bool> is_loading{false};
}  // namespace

// The server library calls it once, for an object of the whole process. Here it takes a while.
extern "C" __attribute__((visibility("default"))) int sqlite3_vfs_register(sqlite3_vfs* files,
                                                                           int is_usual) {
  static const auto usual =
      reinterpret_cast<int (*)(sqlite3_vfs*, int)>(dlsym(RTLD_NEXT, "sqlite3_vfs_register"));
  if (std::string_view(files->zName).starts_with("kob")) {
    is_loading = true;
    is_loading.notify_all();
    usleep(100'000);
  }
  return usual(files, is_usual);
}

namespace {

bool can_open(const std::string& path) {
  GX_ERROR_A error{};
  GX_CONNECTION* made = nullptr;
  const int32_t status = GX_connection_create(nullptr, ("kob:sqlite:" + path).c_str(), nullptr,
                                              nullptr, nullptr, &error, &made);
  GX_connection_free(made);
  return status == GXE_SUCCESS;
}

// As when a program reads by SQLite what there is to do, and starts workers for it. What they wrote
// by the log that it had then was lost.
TEST(FirstStore, IsNoneThatTheParentHadOpenBySQLite) {
  const kob::test::TempFolder folder;
  const std::string path = folder.file("city.db");
  sqlite3* parent = nullptr;
  const auto run = [&](const char* sql) {
    EXPECT_EQ(sqlite3_exec(parent, sql, nullptr, nullptr, nullptr), SQLITE_OK)
        << sqlite3_errmsg(parent);
  };
  sqlite3_open(path.c_str(), &parent);
  run("PRAGMA journal_mode = wal; CREATE TABLE t (n integer)");
  int begin[2];
  ASSERT_EQ(pipe(begin), 0);
  const pid_t worker = fork();
  if (worker == 0) {
    char byte = 0;
    _exit(read(begin[0], &byte, 1) == 1 && !can_open(path) ? 0 : 1);
  }
  sqlite3_close(parent);
  sqlite3_open(path.c_str(), &parent);
  run("INSERT INTO t VALUES (1)");
  EXPECT_EQ(write(begin[1], "", 1), 1);
  int state = -1;
  waitpid(worker, &state, 0);
  EXPECT_EQ(state, 0);
  run("INSERT INTO t VALUES (2)");
  sqlite3_close(parent);
}

TEST(FirstStore, IsOpenedWhileTheProcessForks) {
  const kob::test::TempFolder folder;
  std::thread first([&] { EXPECT_TRUE(can_open(folder.file("first.db"))); });
  is_loading.wait(false);
  const pid_t child = fork();
  if (child == 0) {
    alarm(60);  // or it would wait for ever
    _exit(can_open(folder.file("other.db")) ? 0 : 1);
  }
  int state = -1;
  waitpid(child, &state, 0);
  EXPECT_EQ(state, 0);
  first.join();
}

}  // namespace
