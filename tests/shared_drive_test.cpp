// Stores on drives where machines share files but no memory, or where no file can be mapped. What
// the system says of a drive is this program's own.
#include <gmock/gmock.h>
#include <sqlite3.h>
#include <sys/mman.h>
#include <sys/syscall.h>
#include <sys/vfs.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <filesystem>

#include "kob/table_lock.h"
#include "tests/support/store.h"

namespace {

// The test program defines statfs and mmap itself, so two atomics decide which type of drive is
// reported and how shared mappings of files behave. Tests set them around the moments at which
// they open the store, since SetUp here opens nothing. They write through the store's connection,
// end it, and then ask the same file through a separate SQLite connection what it holds and which
// journal it has. TearDown closes the connection before it sets both atomics back.
constexpr int kNfs = 0x6969;
std::atomic<int> kind_of_drive{0};  // 0: as it is
// With kShared, mappings go through unchanged. With kOfEachMachine, processes share the file but
// not what they write to a mapping of it. With kNone, a shared mapping of a file fails.
enum Memory { kShared, kOfEachMachine, kNone };
std::atomic<Memory> memory_of_files{kShared};

}  // namespace

#define EXPORTED extern "C" __attribute__((visibility("default")))

EXPORTED int statfs(const char* path, struct statfs* drive) noexcept {
  const auto result = static_cast<int>(syscall(SYS_statfs, path, drive));
  // The type is replaced only after a successful call, so errors of the kernel reach the caller as
  // they are.
  if (!result && kind_of_drive) drive->f_type = kind_of_drive;
  return result;
}

EXPORTED void* mmap64(void* place, size_t size, int rights, int flags, int file,
                      off64_t from) noexcept {
  // Private mappings and those without a file, where the descriptor is -1, must keep working,
  // since memory allocation needs them.
  if (file >= 0 && flags & MAP_SHARED && memory_of_files == kNone)
    return errno = ENODEV, MAP_FAILED;
  // A private mapping is copied on write, so a process's changes to it reach neither the file nor
  // other processes.
  if (file >= 0 && flags & MAP_SHARED && memory_of_files == kOfEachMachine)
    flags = (flags & ~MAP_SHARED) | MAP_PRIVATE;
  // The kernel is called directly, since the library's mmap64 is replaced by this one. A failure
  // gives -1, which is MAP_FAILED, with errno set.
  return reinterpret_cast<void*>(syscall(SYS_mmap, place, size, rights, flags, file, from));
}
EXPORTED void* mmap(void* place, size_t size, int rights, int flags, int file,
                    off_t from) noexcept {
  return mmap64(place, size, rights, flags, file, from);
}

namespace {

using testing::HasSubstr;

class SharedDrive : public kob::test::Store {
 protected:
  // Left empty so that a test can choose the drive first and then call Store::SetUp itself.
  void SetUp() override {}
  void TearDown() override {
    end();
    kind_of_drive = 0;
    memory_of_files = kShared;
  }
  void end() {
    // The null handle marks a closed store, so TearDown may call this again after a test has done
    // so.
    if (handle_) Store::TearDown();
    handle_ = nullptr;
  }
  // What another program finds in the store.
  std::string ask(const char* sql) const {
    sqlite3* other = nullptr;
    std::string text;
    // Appends the first column of each row without a separator, so it suits queries that give one
    // value.
    const auto take = [](void* to, int, char** values, char**) {
      *static_cast<std::string*>(to) += values[0] ? values[0] : "NULL";
      return 0;
    };
    sqlite3_open(path_.c_str(), &other);
    EXPECT_EQ(sqlite3_exec(other, sql, take, &text, nullptr), SQLITE_OK) << sqlite3_errmsg(other);
    sqlite3_close(other);
    return text;
  }
  std::string why_not_opened() {
    GX_ERROR_A error{};
    GX_CONNECTION* none = nullptr;
    EXPECT_NE(GX_connection_create(nullptr, store_.instance().c_str(), nullptr, nullptr, nullptr,
                                   &error, &none),
              0);
    return std::string(error.err_msg1) + error.err_msg2;
  }
};

TEST_F(SharedDrive, KeepsWhatEachMachineHasWritten) {
  constexpr int kRows = 300;
  kind_of_drive = kNfs;
  memory_of_files = kOfEachMachine;
  Store::SetUp();
  ASSERT_EQ(run("CREATE TABLE t (n int32, name varchar(200))"), 0);
  ASSERT_EQ(make_layer(u"t"), 0);
  // Closed before the fork, because an SQLite connection must not be carried into a child process.
  end();
  pid_t machines[2];
  for (pid_t& machine : machines) {
    // The parent gets a nonzero pid and starts the next child; the child gets 0 and goes on below.
    if ((machine = fork())) continue;
    Store::SetUp();
    for (int i = 0; i < kRows; ++i)
      EXPECT_EQ(run("INSERT INTO t (n, name) VALUES (1, printf('%200d', 1))"), 0);
    end();
    // The child leaves without running the rest of the test program; its exit code is 0 only if
    // its expectations held.
    _exit(HasFailure());
  }
  for (const pid_t machine : machines) {
    int state = 0;
    waitpid(machine, &state, 0);
    EXPECT_EQ(state, 0);
  }
  EXPECT_EQ(ask("SELECT count(*) FROM t"), std::to_string(2 * kRows));
  EXPECT_EQ(ask("PRAGMA integrity_check"), "ok");
}

TEST_F(SharedDrive, HasStoresWhereNoFileCanBeMapped) {
  memory_of_files = kNone;
  Store::SetUp();
  ASSERT_EQ(run("CREATE TABLE t (n int32)"), 0);
  ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
  EXPECT_EQ(run("INSERT INTO t VALUES (1)"), 0);
  EXPECT_EQ(GX_connection_commit_transaction(handle_), 0);
  // Its locks lie in a file of their own.
  EXPECT_EQ(GX_table_lock(handle_, "t", GX_TABLE_EXCLUSIVE_SCHEMA_LOCK), 0);
  GX_CONNECTION* const other = new_connection();
  EXPECT_EQ(GX_table_lock(other, "t", GX_TABLE_EXCLUSIVE_SCHEMA_LOCK), GXE_LOCK_CONFLICT);
  GX_connection_free(other);
  end();
  EXPECT_EQ(ask("PRAGMA journal_mode"), "delete");
  EXPECT_EQ(ask("SELECT count(*) FROM t"), "1");
}

// The machine to which the drive belongs takes it for a disk of its own.
TEST_F(SharedDrive, TellsThatAnotherMachineHasTurnedAStoreToTheLog) {
  kind_of_drive = kNfs;
  Store::SetUp();
  ASSERT_EQ(ask("PRAGMA journal_mode = WAL"), "wal");
  int32_t status = GX_stream_prepare_sql(stream_, "CREATE TABLE t (n int32)");
  if (!status) status = GX_stream_execute(stream_);
  EXPECT_EQ(status, GXE_DBMS_ERROR);
  GX_ERROR_A error{};
  ASSERT_EQ(GX_stream_get_ext_error(stream_, &error), 0);
  EXPECT_THAT(std::string(error.err_msg1) + error.err_msg2,
              HasSubstr("is in WAL mode, which its drive can't have"));
  end();
  Store::SetUp();
  EXPECT_EQ(run("CREATE TABLE t (n int32)"), 0);
}

// Also when a client asks for the log himself.
TEST_F(SharedDrive, LeavesFilesOfOthersTheirJournal) {
  // Made by plain SQLite before the store is opened, so the file has SQLite's default journal.
  ask("CREATE TABLE t (n integer)");
  kind_of_drive = kNfs;
  Store::SetUp();
  ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
  EXPECT_EQ(run("INSERT INTO t VALUES (1)"), 0);
  EXPECT_EQ(GX_connection_commit_transaction(handle_), 0);
  EXPECT_EQ(first_text("PRAGMA journal_mode = WAL"), "delete");
  end();
  EXPECT_EQ(ask("PRAGMA journal_mode"), "delete");
  EXPECT_EQ(ask("SELECT count(*) FROM t"), "1");
}

TEST_F(SharedDrive, TakesTheLogFromAStoreThatWasBroughtThere) {
  Store::SetUp();
  ASSERT_EQ(run("CREATE TABLE t (n int32)"), 0);
  ASSERT_EQ(run("INSERT INTO t VALUES (1)"), 0);
  end();
  ASSERT_EQ(ask("PRAGMA journal_mode"), "wal");
  // Some rows are only in the log, since a program has crashed.
  if (const pid_t crashes = fork()) {
    waitpid(crashes, nullptr, 0);
  } else {
    Store::SetUp();
    run("INSERT INTO t VALUES (2)");
    // Ends without closing the connection, so the log isn't written back into the file.
    _exit(0);
  }
  ASSERT_GT(std::filesystem::file_size(path_ + "-wal"), 0u);

  sqlite3* other = nullptr;
  ASSERT_EQ(sqlite3_open(path_.c_str(), &other), SQLITE_OK);
  // This connection stays open on the file, and SQLite can leave WAL mode only when no other
  // connection has the file.
  ASSERT_EQ(sqlite3_exec(other, "SELECT * FROM t", nullptr, nullptr, nullptr), SQLITE_OK);
  kind_of_drive = kNfs;
  EXPECT_THAT(why_not_opened(),
              HasSubstr("is in WAL mode, which its drive can't have, since several "
                        "machines may share it (NFS)"));
  sqlite3_close(other);

  memory_of_files = kNone;
  Store::SetUp();
  // 1 + 2: the row that the crashed process left in the log is there, too.
  EXPECT_EQ(number("SELECT sum(n) FROM t"), 3);
  EXPECT_EQ(run("INSERT INTO t VALUES (3)"), 0);
  end();
  EXPECT_EQ(ask("PRAGMA journal_mode"), "delete");
  EXPECT_EQ(ask("SELECT sum(n) FROM t"), "6");
}

}  // namespace
