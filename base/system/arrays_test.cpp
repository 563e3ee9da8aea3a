/*
 * Checks the array functions through their exported interface: the layout of text blocks, checked
 * and unchecked narrowing, the comparison of statistics, and the names of static shapes. Each test
 * frees what it allocates.
 */
#include "base/system/arrays.h"

#include <gtest/gtest.h>

#include <cstdlib>

#include "base/system/wide_string.h"

namespace {

TEST(Arrays, StringsLieInOneBlock) {
  char** block = nullptr;
  ASSERT_EQ(GXS_allocate_string_array(&block, 3, 10), GXE_SUCCESS);
  // Three pointers come first, so the first text begins where a fourth would be; the third text
  // lies 2 * 10 bytes behind the first.
  EXPECT_EQ(reinterpret_cast<char**>(block[0]), block + 3);
  EXPECT_EQ(block[2], block[0] + 20);
  EXPECT_EQ(block[2][9], 0);
  std::free(block);
  EXPECT_EQ(GXS_allocate_string_array(&block, 0, 10), GXE_INVALID_PARAMETER);
}

TEST(Arrays, ValuesThatDontFitEndACheckedCopy) {
  // The nearest values outside 32 bits on either side; the 1 before them shows that the copy had
  // begun.
  const int64_t too_high[] = {1, 2147483648}, too_low[] = {1, -2147483649};
  for (const int64_t* values : {too_high, too_low}) {
    int32_t* copy = nullptr;
    // Any value but 0 turns the check on; the call then replaces it with the value that didn't
    // fit.
    int64_t check = 1;
    EXPECT_EQ(GXS_alloc_copy_i64array_to_i32_checked(2, values, &copy, &check), GXE_OVERFLOW_32BIT);
    EXPECT_EQ(check, values[1]);
    EXPECT_EQ(copy[0], 1);
    // The array exists even after the overflow, so it has to be freed here.
    std::free(copy);
    check = 0;
    EXPECT_EQ(GXS_alloc_copy_i64array_to_i32_checked(2, values, &copy, &check), GXE_SUCCESS);
    std::free(copy);
  }
  int64_t* none = nullptr;
  EXPECT_EQ(GXS_alloc_copy_i32array_to_i64(0, nullptr, &none), GXE_SUCCESS);
  EXPECT_EQ(GXS_alloc_copy_i32array_to_i64(1, nullptr, &none), GXE_NULL_POINTER);
}

TEST(Arrays, StatisticsAreComparedInAnyOrder) {
  GX_STAT_DESC a[2]{}, b[2]{};
  GXS_wstrcpy(a[0].column_name, u"Area"), a[0].stat_type = GX_MAX_STATS;
  GXS_wstrcpy(a[1].column_name, u"name"), a[1].stat_type = GX_COUNT_STATS;
  GXS_wstrcpy(b[1].column_name, u"AREA"), b[1].stat_type = GX_MAX_STATS;
  GXS_wstrcpy(b[0].column_name, u"name"), b[0].stat_type = GX_COUNT_STATS;
  EXPECT_TRUE(GXS_stat_desc_array_equal(2, a, 2, b));
  // The column still matches, but the statistic no longer does.
  b[0].stat_type = GX_MIN_STATS;
  EXPECT_FALSE(GXS_stat_desc_array_equal(2, a, 2, b));
}

TEST(Arrays, TheStaticShapeHasANamePerReference) {
  GX_AGGREGATELODINFO* info = nullptr;
  ASSERT_EQ(GXS_allocate_aggregate_lod_struct(&info, 0, 2, 0), GXE_SUCCESS);
  GXS_initialize_aggregatelodinfo(info);
  GXS_wstrcpy(info->spatial_column, u"geo");
  info->srids[0] = 4326, info->srids[1] = 3857, info->spatial_type = 4;
  WChar name[64];
  EXPECT_EQ(GXS_aggregate_make_static_shape_name(info, 3857, name), GXE_SUCCESS);
  EXPECT_EQ(kob::Text(name), u"mvl_extent_3857");
  EXPECT_EQ(GXS_aggregate_make_static_shape_name(info, 2000, name), GXE_SUCCESS);
  EXPECT_EQ(kob::Text(name), u"mvl_extent_4326");
  // 17 lies within 16 to 19, so a listed srid now gives the column.
  info->spatial_type = 17;
  EXPECT_EQ(GXS_aggregate_make_static_shape_name(info, 4326, name), GXE_SUCCESS);
  EXPECT_EQ(kob::Text(name), u"geo");
  // This frees the parts and keeps the record, which then has no srids; the last call frees the
  // record itself.
  GXS_free_aggregate_lod_struct(info, 1);
  EXPECT_EQ(GXS_aggregate_make_static_shape_name(info, 1, name), GXE_INVALID_PARAMETER);
  GXS_free_aggregate_lod_struct(info, 0);
}

}  // namespace
