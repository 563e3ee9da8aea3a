/*
 * Sets, reads and removes variables through the narrow and wide calls, which share one
 * environment, then lets one thread read while another writes.
 */
#include "base/system/environment.h"

#include <gtest/gtest.h>

#include <thread>

#include "base/system/text.h"

namespace {

TEST(Environment, SettingAndRemoving) {
  // Only the first "=" separates, so the value keeps the second.
  EXPECT_EQ(GXS_putenv("KOB_TEST_A=1=2"), 0);
  EXPECT_STREQ(GXS_getenv("KOB_TEST_A"), "1=2");
  EXPECT_EQ(GXS_putenvW(u"KOB_TEST_B=é"), 0);
  EXPECT_EQ(kob::view(GXS_getenvW(u"KOB_TEST_B")), u"é");
  EXPECT_STREQ(GXS_getenv("KOB_TEST_B"), "é");
  EXPECT_EQ(GXS_putenv("KOB_TEST_A="), 0);
  EXPECT_EQ(GXS_getenv("KOB_TEST_A"), nullptr);
  EXPECT_EQ(GXS_putenv("KOB_TEST_B"), -1);
  EXPECT_EQ(GXS_putenv("=x"), -1);
  EXPECT_NE(GXS_getenv("KOB_TEST_B"), nullptr);
  GXS_putenv("KOB_TEST_B=");
}

TEST(Environment, ReadersSurviveWriters) {
  std::thread writer([] {
    // Lengths from 1 to 100 make nearly each write a real change, as equal values are not set
    // again.
    for (int i = 0; i < 20000; ++i)
      GXS_putenv(("KOB_TEST_C=" + std::string(i % 100 + 1, 'x')).c_str());
  });
  for (int i = 0; i < 20000; ++i) {
    if (const char* value = GXS_getenv("KOB_TEST_C")) EXPECT_EQ(*value, 'x');
  }
  writer.join();
  GXS_putenv("KOB_TEST_C=");
}

}  // namespace
