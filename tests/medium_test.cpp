// Stores on disks that are full, and on media that nobody can write. A disk of its own is mounted
// for them, where only this process sees it.
#include <gtest/gtest.h>
#include <sched.h>
#include <sys/mount.h>

#include <cerrno>
#include <cstring>

#include "tests/support/places.h"

namespace {

class Medium : public kob::test::Places {
 protected:
  void SetUp() override {
    if (unshare(CLONE_NEWNS) || mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) ||
        mount("none", folder_.path().c_str(), "tmpfs", 0, "size=1m"))
      GTEST_SKIP() << "no disk can be mounted here: " << strerror(errno);
    Places::SetUp();
  }
  void TearDown() override {
    if (IsSkipped()) return;
    Places::TearDown();
    EXPECT_EQ(umount2(folder_.path().c_str(), MNT_DETACH), 0);
  }
  int64_t count() { return number("SELECT count(*) FROM places"); }
  std::string error() {
    GX_ERROR error{};
    EXPECT_EQ(GX_stream_get_ext_errorW(stream_, &error), GXE_SUCCESS);
    const std::u16string text = error.err_msg1;
    return {text.begin(), text.end()};
  }
};

TEST_F(Medium, AFullDiskIsToldAndTakesNoRows) {
  insert(1, "POINT (1 1)");
  ASSERT_EQ(GX_stream_prepare_sql(stream_,
                                  "CREATE TABLE large AS WITH n AS (SELECT 1 i UNION ALL SELECT i "
                                  "+ 1 FROM n LIMIT 9999) SELECT randomblob(1000) FROM n"),
            GXE_SUCCESS);
  EXPECT_EQ(GX_stream_execute(stream_), GXE_DATABASE_FULL);
  EXPECT_EQ(error(), "the disk is full");
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  EXPECT_EQ(count(), 1);
  insert(2, "POINT (2 2)");  // the failure has given its room back
  EXPECT_EQ(count(), 2);
}

TEST_F(Medium, WhatNobodyCanWriteCanBeRead) {
  insert(1, "POINT (1 1)");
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

}  // namespace
