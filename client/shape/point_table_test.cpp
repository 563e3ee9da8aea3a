/*
 * Checks point tables through their public functions: masks, vertices of shapes, snapping in the
 * plane and in space, delivery in portions, tiny windows and refused arguments. table() makes a
 * table over a window from 0 to 100 unless told otherwise, add() and remove() change one point,
 * and all() collects the contents through GX_ptable_get with take() as its function. A Table frees
 * its handle at the end of the scope.
 */
#include "kob/point_table.h"

#include <gtest/gtest.h>

#include <memory>
#include <thread>
#include <vector>

#include "tests/support/test_shape.h"

namespace kob::testing {
namespace {

struct FreeTable {
  void operator()(GX_PTABLE* table) const { GX_ptable_free(table); }
};
using Table = std::unique_ptr<GX_PTABLE, FreeTable>;

Table table(const GX_ENVELOPE& window = {0, 0, 100, 100}) {
  GX_PTABLE* made = nullptr;
  // The temporary coordref is gone after this statement; the table works on with its own copy.
  EXPECT_EQ(GX_ptable_create(&window, coordref().get(), &made), 0);
  return Table(made);
}

int32_t add(const Table& t, GX_POINT point, uint32_t mask = 1, const double* z = nullptr) {
  return GX_ptable_add_point(t.get(), &point, z, 1, mask);
}
int32_t remove(const Table& t, GX_POINT point, uint32_t mask) {
  return GX_ptable_delete_point(t.get(), &point, nullptr, 1, mask);
}

using Points = std::vector<GX_SNAPPED_POINT>;
int32_t take(void* points, GX_SNAPPED_POINT* found, int32_t count) {
  // The argument that GX_ptable_get passes through is the vector to fill. Appending matters, since
  // a large result comes in several calls.
  static_cast<Points*>(points)->insert(static_cast<Points*>(points)->end(), found, found + count);
  return 0;
}
Points all(const Table& t, uint32_t mask = 0) {
  Points points;
  const int32_t count = GX_ptable_get(t.get(), nullptr, mask, take, &points);
  EXPECT_EQ(count, points.size());
  return points;
}

TEST(PointTable, GathersMasks) {
  const Table t = table();
  EXPECT_EQ(add(t, {1, 1}, 1), 0);
  EXPECT_EQ(add(t, {1, 1}, 2), 0);
  // Mask 0 is stored as 1, as the check below shows.
  EXPECT_EQ(add(t, {5, 5}, 0), 0);
  EXPECT_EQ(add(t, {500, 5}), 0);  // outside: passed over
  ASSERT_EQ(all(t).size(), 2u);
  // Both points fall in the first cell, as 5000 / 5001 is 0, so they come in the order in which
  // they were added.
  EXPECT_EQ(all(t)[0].mask, 3u);
  EXPECT_EQ(all(t)[1].mask, 1u);
  EXPECT_EQ(all(t, 2).size(), 1u);
  // Takes bit 1 from mask 3, so the point stays with 2.
  EXPECT_EQ(remove(t, {1, 1}, 1), 0);
  EXPECT_EQ(all(t)[0].mask, 2u);
  EXPECT_EQ(remove(t, {1, 1}, 0), 0);
  // Deleting a point that isn't there is no error.
  EXPECT_EQ(remove(t, {2, 2}, 0), 0);
  EXPECT_EQ(all(t).size(), 1u);
}

TEST(PointTable, TakesTheVerticesOfShapes) {
  const Table t = table();
  const Shape line = shape("MULTILINESTRING Z ((1 1 5, 2 2 6), (3 3 7, 400 4 8))");
  EXPECT_EQ(GX_ptable_add_shape(t.get(), line.get(), 4), 0);
  const Points points = all(t);
  // Of four vertices the one at x = 400 is outside the window, and the separator between the two
  // parts isn't stored either.
  ASSERT_EQ(points.size(), 3u);
  EXPECT_EQ(points[2].x, 3);
  EXPECT_EQ(points[2].z, 7);
  EXPECT_EQ(GX_ptable_delete_shape(t.get(), line.get(), 4), 0);
  EXPECT_TRUE(all(t).empty());
  EXPECT_EQ(GX_ptable_add_shape(t.get(), shape("POINT (1 1)", coordref(7).get()).get(), 1),
            GXE_INCOMPATIBLE_COORDREFS);
}

TEST(PointTable, SnapsToTheNearest) {
  const Table t = table();
  const double high = 90, low = 1;
  // Two points 4 apart with very different heights, so that plane, height and mask can each pick a
  // different one.
  add(t, {10, 10}, 1, &high);
  add(t, {14, 10}, 2, &low);
  add(t, {30, 30}, 1, &low);
  // From (11, 10) the distances in the plane are 1 and 3, so 10 wins unless mask 2 rules it out.
  // In space at height 1 the first is about 89 away and the second still 3, so 14 wins. From (20,
  // 20) the nearest is about 11.7 away: too far for 5, but not for 1e300.
  const struct {
    GX_POINT point;
    double z, radius;
    uint32_t mask;
    int32_t mode, found;
    double x;
  } cases[] = {
      {{11, 10}, 0, 5, 0, GX_SNAP_2D, 1, 10},      {{11, 10}, 0, 5, 2, GX_SNAP_2D, 1, 14},
      {{12, 10}, 0, 5, 0, GX_SNAP_2D, 1, 14},  // as near, but the height is nearer
      {{12, 10}, 80, 5, 0, GX_SNAP_2D, 1, 10},     {{11, 10}, 1, 5, 0, GX_SNAP_3D, 1, 14},
      {{20, 20}, 0, 5, 0, GX_SNAP_2D, 0, 20},      {{20, 20}, 0, 1e300, 0, GX_SNAP_2D, 1, 14},
      {{101, 10}, 0, 1000, 0, GX_SNAP_2D, 0, 101},  // outside of the window
      {{20, 20}, 0, -1, 0, GX_SNAP_2D, 0, 20},
  };
  for (const auto& c : cases) {
    // Starts with values that no case expects, so that a miss has to write the place and mask 0
    // itself.
    GX_SNAPPED_POINT snapped{-1, -1, -1, 99};
    EXPECT_EQ(GX_ptable_snap(t.get(), &c.point, c.z, c.radius, c.mask, &snapped, c.mode), c.found);
    EXPECT_EQ(snapped.x, c.x) << c.point.x << " " << c.radius;
    EXPECT_EQ(snapped.mask != 0, c.found != 0);
  }
}

// 32633 has x and y in tenths of a millimetre, and heights in whole ones.
TEST(PointTable, SnapsInSpaceWhateverUnitsHeightsHave) {
  const GX_ENVELOPE window{0, 0, 100, 100};
  const auto metres = coordref(1000, 32633);
  ASSERT_EQ(GX_coordref_set_by_id(metres.get(), 32633), 0);
  GX_PTABLE* made = nullptr;
  ASSERT_EQ(GX_ptable_create(&window, metres.get(), &made), 0);
  const Table t(made);
  // The point straight above is 8 away and out of reach, the other only 3. With heights left in
  // their own units, 8 would count as 8000 against 30000, and the wrong one would win.
  const double above = 8, ground = 0;
  add(t, {50, 50}, 1, &above);
  add(t, {53, 50}, 1, &ground);
  const GX_POINT place{50, 50};
  GX_SNAPPED_POINT snapped{};
  EXPECT_EQ(GX_ptable_snap(t.get(), &place, 0, 5, 0, &snapped, GX_SNAP_3D), 1);
  EXPECT_EQ(snapped.x, 53);
}

TEST(PointTable, HandsPointsOutInPortions) {
  const Table t = table();
  std::vector<GX_POINT> points;
  // Distinct places, 100 to a row in 25 rows, so no two merge into one node.
  for (int i = 0; i < 2500; ++i) points.push_back({i % 100 + 0.5, i / 100 + 0.5});
  ASSERT_EQ(GX_ptable_add_point(t.get(), points.data(), nullptr, 2500, 1), 0);

  struct Call {
    GX_PTABLE* table;
    std::vector<int32_t> portions;
  } call{t.get(), {}};
  // Deletes each point while the table is handing them out. That works because they were copied
  // beforehand, and because the lock lets the thread that holds it in again. The lambda can't
  // capture anything as a plain function pointer, so its state travels in Call.
  const GX_PTABLE_FUNCTION empty_the_table = [](void* argument, GX_SNAPPED_POINT* found,
                                                int32_t count) {
    auto* c = static_cast<Call*>(argument);
    c->portions.push_back(count);
    for (int32_t i = 0; i < count; ++i) {
      const GX_POINT p{found[i].x, found[i].y};
      EXPECT_EQ(GX_ptable_delete_point(c->table, &p, nullptr, 1, 0), 0);
    }
    return 0;
  };
  EXPECT_EQ(GX_ptable_get(t.get(), nullptr, 0, empty_the_table, &call), 2500);
  EXPECT_EQ(call.portions, (std::vector<int32_t>{1000, 1000, 500}));
  EXPECT_TRUE(all(t).empty());
}

TEST(PointTable, WorksInWindowsOfAFewUnits) {
  const Table t = table({0, 0, 0.003, 0.01});  // 3 by 10 system units
  // The window gets min(20, 3, 10) = 3 cells a side, 2 units wide and 4 high. Both edges count,
  // which makes 4 * 11 = 44 points.
  for (int x = 0; x <= 3; ++x) {
    for (int y = 0; y <= 10; ++y) ASSERT_EQ(add(t, {x / 1000.0, y / 1000.0}), 0);
  }
  EXPECT_EQ(all(t).size(), 44u);
  Points corner;
  const GX_ENVELOPE window{0.002, 0.009, 50, 50}, outside{1, 1, 2, 2};
  // From (2, 9) to the corner at (3, 10) there are 2 * 2 points.
  EXPECT_EQ(GX_ptable_get(t.get(), &window, 0, take, &corner), 4);
  EXPECT_EQ(GX_ptable_get(t.get(), &outside, 0, take, &corner), 0);
}

TEST(PointTable, RefusesBadArguments) {
  const Table t = table();
  const GX_POINT p{1, 1};
  const GX_ENVELOPE flat{0, 0, 5, 0};
  GX_PTABLE* made = nullptr;
  uint32_t no_table[64] = {};
  EXPECT_EQ(GX_ptable_create(&flat, coordref().get(), &made), GXE_INVALID_ENVELOPE);
  // The window is just as flat here, but the coordref is looked at first.
  EXPECT_EQ(GX_ptable_create(&flat, nullptr, &made), GXE_BAD_COORDREF);
  EXPECT_EQ(GX_ptable_add_point(t.get(), &p, nullptr, 0, 1), GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_ptable_add_point(nullptr, &p, nullptr, 1, 1), GXE_NULL_POINTER);
  // Memory without the tag of a table is turned away before its other fields are used.
  EXPECT_EQ(GX_ptable_add_point(reinterpret_cast<GX_PTABLE*>(no_table), &p, nullptr, 1, 1),
            GXE_FAILED);
  EXPECT_EQ(GX_ptable_set_concurrency(t.get(), GX_ONE_THREAD_POLICY), 0);
  // The policy was set on this thread, so the table now refuses the other one. The join keeps t
  // and p alive until that thread is done.
  std::thread([&] { EXPECT_EQ(add(t, p), GXE_PTABLE_OF_OTHER_THREAD); }).join();
}

}  // namespace
}  // namespace kob::testing
