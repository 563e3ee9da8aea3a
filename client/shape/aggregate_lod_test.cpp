/*
 * Tests the public calls on GX_AGGREGATELODINFO records, each held by a smart pointer. make()
 * creates a record and bin_types() reads its list as a vector, so that whole lists can be
 * compared. The tests cover how lists fill and grow, how statistics are copied in and out, and
 * which values are refused.
 */
#include "kob/aggregate_lod.h"

#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <vector>

namespace {

// Passes 0 for free_parts, since 1 would leave the record itself allocated.
struct Free {
  void operator()(GX_AGGREGATELODINFO* info) const { GX_aggregatelodinfo_free(info, 0); }
};
using Info = std::unique_ptr<GX_AGGREGATELODINFO, Free>;

Info make(int16_t bin_types, int16_t srids) {
  GX_AGGREGATELODINFO* made = nullptr;
  EXPECT_EQ(GX_aggregatelodinfo_create(&made, bin_types, srids, 0), 0);
  return Info(made);
}

// Needs a record whose enabled flag is not 0, or the getter refuses. The vector is built before
// the list is freed because it copies from it.
std::vector<int32_t> bin_types(const Info& info) {
  int16_t count = 0;
  int32_t* types = nullptr;
  EXPECT_EQ(GX_aggregatelodinfo_get_bin_types(info.get(), &count, &types), 0);
  const std::vector<int32_t> result(types, types + count);
  GX_aggregatelodinfo_free_bin_types(count, types);
  return result;
}

TEST(AggregateLod, FillsFreeSlotsFirst) {
  const Info info = make(2, 1);
  using Types = std::vector<int32_t>;
  EXPECT_EQ(bin_types(info), (Types{0, 0}));
  for (const int32_t type : {3, 3}) GX_aggregatelodinfo_add_bin_type(info.get(), type);
  EXPECT_EQ(bin_types(info), (Types{3, 0}));
  // 1 takes the second free slot; 4 finds none left and makes the list grow to three.
  for (const int32_t type : {1, 4}) GX_aggregatelodinfo_add_bin_type(info.get(), type);
  EXPECT_EQ(bin_types(info), (Types{3, 1, 4}));
  EXPECT_EQ(GX_aggregatelodinfo_add_bin_type(info.get(), 5), GXE_INVALID_PARAMETER);

  const Info none = make(-1, -1);  // as none at all
  // With no slots at all, the first SRID has to grow the list from 0 to 1.
  EXPECT_EQ(GX_aggregatelodinfo_add_srid(none.get(), 7), 0);
  EXPECT_EQ(none->num_srids, 1);
}

TEST(AggregateLod, CopiesStatistics) {
  const Info info = make(0, 0);
  std::vector<GX_STAT_DESC> stats(3);
  // The setter takes the address of a pointer to the first descriptor, hence this extra variable.
  GX_STAT_DESC* given = stats.data();
  stats[2].stat_type = 41;
  EXPECT_EQ(GX_aggregatelodinfo_set_stat_descs(info.get(), 3, &given), 0);
  EXPECT_EQ(GX_aggregatelodinfo_set_stat_descs(info.get(), 0, &given), GXE_INVALID_PARAMETER);
  int16_t count = 0;
  GX_STAT_DESC* copy = nullptr;
  ASSERT_EQ(GX_aggregatelodinfo_get_stat_descs(info.get(), &count, &copy), 0);
  ASSERT_EQ(count, 3);
  EXPECT_EQ(copy[2].stat_type, 41);
  GX_aggregatelodinfo_free_stat_descs(count, copy);
}

TEST(AggregateLod, KeepsItsLimits) {
  const Info info = make(1, 1);
  // A new record reads as -99, which counts as enabled until the flag is set to 0.
  EXPECT_EQ(GX_aggregatelodinfo_is_enabled(info.get()), -99);
  EXPECT_EQ(GX_aggregatelodinfo_set_enabled(info.get(), 0), 0);
  int16_t count = 0;
  int32_t* types = nullptr;
  EXPECT_EQ(GX_aggregatelodinfo_get_bin_types(info.get(), &count, &types),
            GXE_TABLE_NOT_AGGREGATED);
  EXPECT_EQ(GX_aggregatelodinfo_set_lods(info.get(), 1, 1), 0);
  EXPECT_EQ(GX_aggregatelodinfo_set_lods(info.get(), 0, 5), GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_aggregatelodinfo_set_lods(info.get(), 6, 5), GXE_INVALID_PARAMETER);
  const std::u16string longest(420, u'x');
  EXPECT_EQ(GX_aggregatelodinfo_set_table_name(info.get(), longest.c_str()), 0);
  EXPECT_EQ(GX_aggregatelodinfo_set_table_name(info.get(), (longest + u"x").c_str()),
            GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_aggregatelodinfo_set_table_name(info.get(), u""), GXE_INVALID_PARAMETER);

  // Frees only the parts; the smart pointer still releases the record at the end.
  GX_aggregatelodinfo_free(info.get(), 1);
  EXPECT_EQ(GX_aggregatelodinfo_set_lods(info.get(), 1, 2), 0);  // still a record
  EXPECT_EQ(GX_aggregatelodinfo_add_srid(nullptr, 1), GXE_BAD_AGGREGATELODINFO);
  EXPECT_EQ(GX_aggregatelodinfo_is_static(nullptr), 0);
}

}  // namespace
