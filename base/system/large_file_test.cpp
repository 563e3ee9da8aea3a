/*
 * Checks that a failed open leaves its error number in the cell, that positions need more than 32
 * bits, and that an empty read leaves the cell untouched.
 */
#include "base/system/large_file.h"

#include <gtest/gtest.h>

#include <cerrno>

#include "tests/support/temp_folder.h"

TEST(LargeFile, KeepsTheErrorAndGoesBeyondFourGigabytes) {
  kob::test::TempFolder temp;
  EXPECT_EQ(GXS_lfopen(temp.file("missing/x").c_str(), "r"), nullptr);
  EXPECT_EQ(GXS_lf_errno, ENOENT);
  FILE* file = GXS_lfopen(temp.file("x").c_str(), "w+");
  ASSERT_NE(file, nullptr);
  // This is 5,368,709,120, beyond what an unsigned 32-bit offset can hold.
  const int64_t far = int64_t{5} << 30;
  int64_t position = 0;
  EXPECT_EQ(GXS_lfsetpos(file, &far), 0);
  EXPECT_EQ(GXS_lfwrite("abc", 1, 3, file), 3u);
  EXPECT_EQ(GXS_lfgetpos(file, &position), 0);
  EXPECT_EQ(position, far + 3);
  GXS_lf_errno = 77;
  char buffer[1];
  EXPECT_EQ(GXS_lfread(buffer, 1, 0, file), 0u);
  EXPECT_EQ(GXS_lf_errno, 77);
  GXS_lfclose(file);
}
