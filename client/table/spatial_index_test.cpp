#include <gtest/gtest.h>

#include <memory>

#include "base/protocol/coordref_record.h"
#include "client/shape/shape.h"
#include "kob/column_spatial_index.h"
#include "tests/support/scripted_connection.h"

namespace kob {
namespace {

TEST(SpatialIndex, ExtentsTravelInTheirOrder) {
  GX_COORDREF *made = nullptr, *other = nullptr;
  ASSERT_EQ(TqCoordRefCreate(&made), 0);
  ASSERT_EQ(TqCoordRefCreate(&other), 0);
  const OwnCoordref coordref(made), received(other);
  const auto reference = by([other](CHANLSYS* c) { return CH_read_coordref(c, other); });
  constexpr double kMin = GX_EMPTY_MIN, kMax = GX_EMPTY_MAX;
  ScriptedConnection connection({
      expects(Command::DbmsTableCreateSidx, u"t", u"c", 0, reference, kMin, kMin, kMax, kMax, kMin,
              kMax, kMin, kMax, 0.0, 0.0, 0.0),
      sends(0),
      expects(Command::DbmsTableCreateSidx, u"t", u"c", 2, reference, kMin, kMin, kMax, kMax, 1.0,
              3.0, 2.0, 4.0, 5.0, 6.0, 7.0),
      sends(0),
      expects(Command::TableAlterSpatialIndex, u"t", u"c", 1),
      sends(0),
  });
  connection.state().column_names = {128, 128};
  GX_CONNECTION* handle = connection.handle();
  const auto create = [&](int32_t eflags, const GX_ZM_RANGE* range, const double* grid) {
    return GX_table_create_spatial_index(handle, "t", "c", eflags, made, nullptr, range, grid);
  };
  const GX_ZM_RANGE range = {1, 2, 3, 4};
  const double grid[] = {5, 6, 7};
  EXPECT_EQ(create(0, nullptr, nullptr), GXE_SUCCESS);
  EXPECT_EQ(create(2, &range, grid), GXE_SUCCESS);
  connection.state().release.release = 100000;
  EXPECT_EQ(create(2, &range, grid), GXE_RELEASE_UNSUPPORTED);
  EXPECT_EQ(GX_table_rebuild_spatial_index(handle, "t", "c"), GXE_RELEASE_UNSUPPORTED);
  EXPECT_EQ(GX_table_alter_spatial_index(handle, u"t", u"c", 1), GXE_SUCCESS);
}

}  // namespace
}  // namespace kob
