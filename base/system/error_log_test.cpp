/*
 * Writes lines to a log in a temporary folder under changing settings, then compares the whole
 * file at the end, so lines that should be dropped would show.
 */
#include "base/system/error_log.h"

#include <gmock/gmock.h>

#include "tests/support/temp_folder.h"

namespace {

TEST(ErrorLog, LinesCarryThePrefixesThatAreOn) {
  kob::test::TempFolder temp;
  GXS_ERRLOG log{};
  log.file = std::fopen(temp.file("log").c_str(), "w+");
  ASSERT_EQ(GXS_Mutex_Create(0, nullptr, &log.mutex), 0);
  strcpy(log.name, "prog");
  log.number = 7;
  log.prefixes = GXS_ERRLOG_TIME | GXS_ERRLOG_NUMBER | GXS_ERRLOG_NAME | GXS_ERRLOG_UTC;
  // The prefix bits are on, but timestamps is still 0, so the line stays bare.
  GXS_print_koberr(&log, 0, "plain %d \\%d%% %U\n", 1, u"é");
  log.timestamps = 1;
  GXS_print_koberr(&log, 0, "dated %I64d\n", int64_t{1} << 40);
  GXS_print_koberr(&log, 1, "only verbose\n");
  std::fclose(log.file);
  // The closed stream must not be used again; null makes the next call do nothing.
  log.file = nullptr;
  GXS_print_koberr(&log, 0, "closed\n");
  GXS_print_koberr(nullptr, 0, "none\n");
  GXS_Mutex_Destroy(log.mutex);
  EXPECT_THAT(
      temp.read("log"),
      testing::MatchesRegex("plain 1 %d% é\n\\[..:..:..\\.... GMT\\] \\[7\\] \\[prog\\] dated "
                            "1099511627776\n"));
}

}  // namespace
