// Stores on disks that are full, and on media that nobody can write. A disk of its own is mounted
// for them, where only this process sees it.
#include <gtest/gtest.h>
#include <sched.h>
#include <sys/mount.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <cstring>
#include <filesystem>
#include <fstream>

#include "tests/support/places.h"

namespace {

// Puts a tmpfs of 1 MB over the test's folder before the store is made there, so that a test can
// fill it, remount it or bind it elsewhere. Where mounting isn't permitted the tests are skipped.
class Medium : public kob::test::Places {
 protected:
  void SetUp() override {
    // The order matters: first a mount namespace of its own, then all mounts in it made private,
    // so that what is mounted later doesn't spread to the rest of the system. The first call that
    // fails ends the chain, and errno tells why.
    if (unshare(CLONE_NEWNS) || mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) ||
        mount("none", folder_.path().c_str(), "tmpfs", 0, "size=1m"))
      GTEST_SKIP() << "no disk can be mounted here: " << strerror(errno);
    Places::SetUp();
  }
  void TearDown() override {
    // GoogleTest calls this after a skip, too, when neither the disk nor the store was set up.
    if (IsSkipped()) return;
    Places::TearDown();
    // Detaches the disk even if something on it is still open.
    EXPECT_EQ(umount2(folder_.path().c_str(), MNT_DETACH), 0);
  }
  int64_t count() { return number("SELECT count(*) FROM places"); }
  std::string error() {
    GX_ERROR error{};
    EXPECT_EQ(GX_stream_get_ext_errorW(stream_, &error), GXE_SUCCESS);
    const std::u16string text = error.err_msg1;
    // Narrows each UTF-16 unit to a char, which keeps ASCII intact. That is enough for the parts
    // of messages that are compared here.
    return {text.begin(), text.end()};
  }
};

// 9999 rows of 1000 bytes are about 10 MB, on a disk of 1 MB.
TEST_F(Medium, AFullDiskIsToldAndTakesNoRows) {
  insert(1, "POINT (1 1)");
  ASSERT_EQ(GX_stream_prepare_sql(stream_,
                                  "CREATE TABLE large AS WITH n AS (SELECT 1 i UNION ALL SELECT i "
                                  "+ 1 FROM n LIMIT 9999) SELECT randomblob(1000) FROM n"),
            GXE_SUCCESS);
  EXPECT_EQ(GX_stream_execute(stream_), GXE_DATABASE_FULL);
  EXPECT_TRUE(error().starts_with("the disk is full")) << error();
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  EXPECT_EQ(count(), 1);
  insert(2, "POINT (2 2)");  // the failure has given its room back
  EXPECT_EQ(count(), 2);
}

TEST_F(Medium, AFullDiskLetsNobodyMakeRoomByDeletingRows) {
  insert(1, "POINT (1 1)");
  // Twice what the disk holds, so the write takes whatever is left and then fails, which is
  // intended and not checked. Flushing makes that happen here, before the deletion.
  std::ofstream(folder_.path() + "/filler") << std::string(2 << 20, 'x') << std::flush;
  EXPECT_EQ(GX_stream_prepare_sql(stream_, "DELETE FROM places"), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_execute(stream_), GXE_DATABASE_FULL);
  // Deleting rows needs room itself, so the message has to name another way out.
  EXPECT_NE(error().find("remove other files"), std::string::npos) << error();
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  unlink((folder_.path() + "/filler").c_str());
}

// Also where somebody had locks who was killed: nobody can take them away now.
TEST_F(Medium, AFullDiskKeepsNobodyFromReading) {
  insert(1, "POINT (1 1)");
  const std::string filler = folder_.path() + "/filler";
  // SQLite connections must not be carried across a fork. The parent closes its own first, and
  // both processes then open one for themselves.
  Store::TearDown();
  int ready[2];
  ASSERT_EQ(pipe(ready), 0);
  const pid_t child = fork();
  if (child == 0) {
    // The child takes the lock, reports its status through the pipe and then sleeps with the lock
    // held until it is killed.
    Store::SetUp();
    const int32_t status = GX_table_lock(handle_, "places", GX_TABLE_EXCLUSIVE_SCHEMA_LOCK);
    (void)!write(ready[1], &status, sizeof status);
    while (true) pause();
  }
  int32_t status = -1;
  // Blocks until the child has answered, so the lock is taken before the parent connects and kills
  // its holder.
  ASSERT_EQ(read(ready[0], &status, sizeof status), int{sizeof status});
  EXPECT_EQ(status, GXE_SUCCESS);
  Store::SetUp();
  kill(child, SIGKILL);
  waitpid(child, nullptr, 0);
  // The disk is filled after the child's death, so whoever comes next finds its lock and has no
  // room to write.
  std::ofstream(filler) << std::string(2 << 20, 'x') << std::flush;
  GX_CONNECTION* other = new_connection();
  EXPECT_EQ(run(other, "SELECT * FROM places"), GXE_SUCCESS);
  unlink(filler.c_str());
  // With room again, the lock of the killed process is not in the way of a new one.
  EXPECT_EQ(GX_table_lock(other, "places", GX_TABLE_EXCLUSIVE_SCHEMA_LOCK), GXE_SUCCESS);
  GX_connection_free(other);
  close(ready[0]);
  close(ready[1]);
}

// The locks lie in a file of their own, which finds no room, either.
TEST_F(Medium, WhoFoundNoRoomForALockCanTryAgain) {
  const std::string filler = folder_.path() + "/filler";
  std::ofstream(filler) << std::string(2 << 20, 'x') << std::flush;
  // Twice, because the first failure must not leave anything behind that changes the answer to the
  // second.
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(GX_table_lock(handle_, "places", GX_TABLE_EXCLUSIVE_SCHEMA_LOCK), GXE_DATABASE_FULL);
    GX_ERROR_A error{};
    EXPECT_EQ(GX_connection_get_ext_error(handle_, &error), GXE_SUCCESS);
    EXPECT_TRUE(std::string_view(error.err_msg1).starts_with("the disk is full")) << error.err_msg1;
  }
  unlink(filler.c_str());
  // The same connection gets its lock as soon as there is room, without being opened again.
  EXPECT_EQ(GX_table_lock(handle_, "places", GX_TABLE_EXCLUSIVE_SCHEMA_LOCK), GXE_SUCCESS);
}

// A block is written when all its rows are there: none of them is to blame.
TEST_F(Medium, RowsThatFindNoRoomAreTold) {
  const char* columns[] = {"id"};
  rlimit before{};
  getrlimit(RLIMIT_FSIZE, &before);
  // By default this signal ends the process when a file grows beyond the limit. Ignored, it lets
  // the write fail with an error that can be reported.
  const auto handler = std::signal(SIGXFSZ, SIG_IGN);
  for (const bool is_limited : {true, false}) {
    ASSERT_EQ(GX_stream_insert_table(stream_, "places", 1, columns), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_set_write_mode(stream_, 1), GXE_SUCCESS);
    for (int32_t i = 1; i <= 10; ++i) {
      ASSERT_EQ(GX_stream_set_integer(stream_, 1, &i), GXE_SUCCESS);
      // Succeeds for all ten rows, as they are only collected so far. The failure is expected from
      // the flush below.
      ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    }
    const std::string filler = folder_.path() + "/filler";
    if (is_limited) {
      // Lowers the soft limit to one byte and keeps the hard one, so that the old limit can be set
      // again afterwards.
      const rlimit none{1, before.rlim_max};
      setrlimit(RLIMIT_FSIZE, &none);
    } else {
      std::ofstream(filler) << std::string(2 << 20, 'x') << std::flush;
    }
    const int32_t status = GX_stream_flush_buffered_writes(stream_);
    // Lifted before anything is checked, since the limit holds for every file that this process
    // writes, including a log of the test's output.
    setrlimit(RLIMIT_FSIZE, &before);
    EXPECT_EQ(status, GXE_DATABASE_FULL);
    const std::string told =
        std::string("rows 1 to 10 were not stored: ") +
        (is_limited ? "the limit for the size of files is reached" : "the disk is full");
    EXPECT_TRUE(error().starts_with(told)) << error();
    ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
    unlink(filler.c_str());
    // Not even some of the ten rows were stored, and the second round starts with an empty table
    // again.
    EXPECT_EQ(count(), 0);
  }
  std::signal(SIGXFSZ, handler);
}

TEST_F(Medium, WhatNobodyCanWriteCanBeRead) {
  insert(1, "POINT (1 1)");
  // A disk on which a file is open for writing can't be remounted read-only, so the connection
  // goes first. `Store::SetUp` below makes the handles that TearDown expects.
  GX_stream_free(stream_);
  GX_connection_free(handle_);
  ASSERT_EQ(mount(nullptr, folder_.path().c_str(), nullptr, MS_REMOUNT | MS_RDONLY, nullptr), 0);
  ASSERT_NO_FATAL_FAILURE(Store::SetUp());
  EXPECT_EQ(count(), 1);
  GX_ENVELOPE extent{};
  double minz = 0, maxz = 0;
  EXPECT_EQ(
      GX_layer_calculate_extent(handle_, "places", "shape", 1, &extent, &minz, &maxz, nullptr),
      GXE_SUCCESS);
  EXPECT_NEAR(extent.maxx, 1, 1e-5);
  EXPECT_EQ(run("DELETE FROM places"), GXE_READ_ONLY);
}

// As a container has a folder that it only looks into, while others work there.
TEST_F(Medium, WhoMayOnlyReadSeesWhatOthersWrite) {
  const std::string folder = folder_.path(), seen = folder + "/seen";
  ASSERT_EQ(mkdir(seen.c_str(), 0755), 0);
  ASSERT_EQ(mount(folder.c_str(), seen.c_str(), nullptr, MS_BIND, nullptr), 0);
  // Linux ignores MS_RDONLY while it makes a bind mount, so it takes this second call. Only the
  // view under `seen` becomes read-only; the folder itself can still be written.
  ASSERT_EQ(mount(nullptr, seen.c_str(), nullptr, MS_REMOUNT | MS_BIND | MS_RDONLY, nullptr), 0);
  insert(1, "POINT (1 1)");
  Store::TearDown();
  int questions[2], answers[2];
  ASSERT_EQ(pipe(questions), 0);
  ASSERT_EQ(pipe(answers), 0);
  const pid_t child = fork();
  if (child == 0) {
    // The child has a copy of the writing end, too. If it stayed open, `read` would never see the
    // end of the pipe and the loop below would not finish.
    close(questions[1]);
    std::string instance = store_.instance();
    // The same store, reached through the read-only view.
    handle_ = connect(instance.replace(instance.find(folder), folder.size(), seen), "");
    GX_stream_create(handle_, &stream_);
    for (char question; read(questions[0], &question, 1) == 1;) {
      // There is one row, so the sum is its id.
      const int64_t sum = number("SELECT sum(id) FROM places");
      (void)!write(answers[1], &sum, sizeof sum);
    }
    // Leaves at once, without running the rest of the test or the cleanup of the parent in the
    // child.
    _exit(0);
  }
  // One question and one answer at a time: the child looks while the parent waits. If no answer
  // comes, the result is -1, which no check expects.
  const auto look = [&] {
    int64_t sum = -1;
    (void)!write(questions[1], "?", 1);
    (void)!read(answers[0], &sum, sizeof sum);
    return sum;
  };
  EXPECT_EQ(look(), 1);
  Store::SetUp();
  EXPECT_EQ(run("UPDATE places SET id = 2"), GXE_SUCCESS);
  // Closed before the child looks, while the change to 3 below is looked at with the writer still
  // connected.
  Store::TearDown();
  EXPECT_EQ(look(), 2) << "in the file";
  Store::SetUp();
  EXPECT_EQ(run("UPDATE places SET id = 3"), GXE_SUCCESS);
  EXPECT_EQ(look(), 3) << "in the log";
  // Closing the writing end of `questions` is what ends the child, so it has to come before
  // waiting for it.
  for (const int end : {questions[0], questions[1], answers[0], answers[1]}) close(end);
  waitpid(child, nullptr, 0);
  EXPECT_EQ(umount2(seen.c_str(), MNT_DETACH), 0);
}

// As in a container of which nobody can write anything but the folder of the store.
TEST_F(Medium, ALargeChangeTellsWhatFolderItNeeds) {
  // Room enough for the table and its change, so that a full disk can't be the reason for the
  // failure below.
  ASSERT_EQ(mount("none", folder_.path().c_str(), "tmpfs", MS_REMOUNT, "size=100m"), 0);
  const std::string before = std::filesystem::current_path(),
                    folders[] = {"/var/tmp", "/tmp", std::filesystem::temp_directory_path()};
  for (const std::string& folder : folders) {
    // Binding a folder to itself gives it a mount of its own, which can be made read-only without
    // the rest of its disk. If the third folder is one of the first two, it is mounted twice and
    // unmounted twice below.
    ASSERT_EQ(mount(folder.c_str(), folder.c_str(), nullptr, MS_BIND | MS_REC, nullptr), 0);
    ASSERT_EQ(mount(nullptr, folder.c_str(), nullptr, MS_REMOUNT | MS_BIND | MS_RDONLY, nullptr),
              0);
  }
  // SQLite also tries the current folder for its temporary files, so that one must be read-only,
  // too. This comes after the mounts, as a folder entered earlier would still be the writable one
  // underneath.
  ASSERT_EQ(chdir("/tmp"), 0);
  EXPECT_EQ(run("CREATE TABLE large AS WITH n AS (SELECT 1 i UNION ALL SELECT i + 1 FROM n LIMIT "
                "9999) SELECT randomblob(1000) AS b FROM n"),
            GXE_SUCCESS);
  EXPECT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
  // Changes all 10 MB within a transaction, which needs a temporary file. The store's own folder
  // can be written, but the message has to say that TMPDIR can name a place for it.
  EXPECT_EQ(GX_stream_prepare_sql(stream_, "UPDATE large SET b = randomblob(1000)"), GXE_SUCCESS);
  EXPECT_NE(GX_stream_execute(stream_), GXE_SUCCESS);
  EXPECT_NE(error().find("TMPDIR"), std::string::npos) << error();
  EXPECT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  EXPECT_EQ(GX_connection_rollback_transaction(handle_), GXE_SUCCESS);
  for (const std::string& folder : folders) EXPECT_EQ(umount2(folder.c_str(), MNT_DETACH), 0);
  ASSERT_EQ(chdir(before.c_str()), 0);
}

// Its log would lie in another folder than that of all others.
TEST_F(Medium, AStoreThatIsMountedWithoutItsFolderTakesNoRows) {
  // An empty file serves as the mount point, since a file can be bound only over a file. The store
  // then has a second name, and SQLite derives the name of the log from the name it is opened by.
  const std::string store = store_.instance().substr(std::strlen("kob:sqlite:")),
                    alone = folder_.write("alone", "");
  ASSERT_EQ(mount(store.c_str(), alone.c_str(), nullptr, MS_BIND, nullptr), 0);
  GX_ERROR_A error{};
  GX_CONNECTION* made = nullptr;
  // Refused on opening, before a row could go to a log that the others don't read.
  EXPECT_EQ(GX_connection_create(nullptr, ("kob:sqlite:" + alone).c_str(), nullptr, nullptr,
                                 nullptr, &error, &made),
            GXE_DBMS_ERROR);
  EXPECT_NE((std::string(error.err_msg1) + error.err_msg2).find("mount its folder"),
            std::string::npos)
      << error.err_msg1;
  EXPECT_EQ(umount2(alone.c_str(), MNT_DETACH), 0);
}

}  // namespace
