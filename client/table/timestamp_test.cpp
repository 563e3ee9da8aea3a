/*
 * Sets offsets and reads them back to check where the sign ends up, and passes an untagged struct
 * and a null to see them refused.
 */
#include <gtest/gtest.h>

#include "kob/date.h"

namespace {

TEST(Timestamp, TheHoursCarryTheSignOfTheOffset) {
  GX_DBTIMESTAMPTZINFO* t = nullptr;
  ASSERT_EQ(GX_timestamptzinfo_create(&t), 0);
  const int16_t cases[][4] = {{-5, -30, -5, 30}, {0, -30, 0, -30}, {3, 45, 3, 45}};
  for (const auto& [hours, minutes, read_hours, read_minutes] : cases) {
    // No case expects 99, so an output that was never written would show.
    int16_t h = 99, m = 99;
    ASSERT_EQ(GX_timestamptzinfo_set_tz_offset(t, hours, minutes), 0);
    ASSERT_EQ(GX_timestamptzinfo_get_tz_offset(t, &h, &m), 0);
    EXPECT_EQ(h, read_hours);
    EXPECT_EQ(m, read_minutes);
  }
  GX_timestamptzinfo_free(t);
}

TEST(Timestamp, WhatIsNoRecordIsRefused) {
  // Zeroed on the stack and never created, so it has no valid tag.
  GX_DBTIMESTAMPTZINFO untagged{};
  double value = 0;
  EXPECT_EQ(GX_timestamptzinfo_get_timestamp(&untagged, &value), -647);
  EXPECT_EQ(GX_timestamptzinfo_set_timestamp(nullptr, 1), -647);
  GX_timestamptzinfo_free(&untagged);  // must not reach free()
}

}  // namespace
