/*
 * Checks the grid sizes that a layer grid derives from the envelopes and shapes fed to it: plain
 * data, data with a few far larger features, outliers, coarse units and refused arguments. The
 * helper grid() builds a GX_LAYERGRID from pairs of count and size, and sizes() reads its three
 * levels back, where a level that isn't needed comes as 0. A Grid frees its handle when it goes
 * out of scope.
 */
#include "kob/layer_grid.h"

#include <gtest/gtest.h>

#include <memory>
#include <utility>
#include <vector>

#include "tests/support/test_shape.h"

namespace kob::testing {
namespace {

struct FreeGrid {
  void operator()(GX_LAYERGRID* grid) const { GX_layergrid_free(grid); }
};
using Grid = std::unique_ptr<GX_LAYERGRID, FreeGrid>;

using Features = std::vector<std::pair<int, double>>;  // so many of such a size
Grid grid(const Features& features, double units = 1e6) {
  GX_LAYERGRID* made = nullptr;
  EXPECT_EQ(GX_layergrid_create(units, &made), 0);
  for (const auto& [count, size] : features) {
    const GX_ENVELOPE wide{0, 0, size, size / 5}, high{0, 0, size / 5, size};
    // Upright and lying boxes take turns, so that neither width nor height alone carries the size.
    // A lone box is the upright one: {1, 347} gives 69.4 by 347.
    for (int i = 0; i < count; ++i) GX_layergrid_apply_envelope(made, i % 2 ? &wide : &high);
  }
  return Grid(made);
}

using Sizes = std::vector<double>;
Sizes sizes(const Grid& g) {
  Sizes s(3);
  EXPECT_EQ(GX_layergrid_get_grid_sizes(g.get(), &s[0], &s[1], &s[2]), 0);
  return s;
}

TEST(LayerGrid, SuitsTheBulkOfTheFeatures) {
  EXPECT_EQ(sizes(grid({})), (Sizes{0, 0, 0}));
  EXPECT_EQ(sizes(grid({{5, 0}})), (Sizes{0, 0, 0}));  // points
  EXPECT_EQ(sizes(grid({{9, 10}})), (Sizes{10.099999999999984, 0, 0}));
  EXPECT_EQ(sizes(grid({{10000, 1}, {10, 10}})), (Sizes{9.999999999999984, 0, 0}));
  // Tidy values.
  EXPECT_EQ(sizes(grid({{1, 347}})), (Sizes{350, 0, 0}));
  EXPECT_EQ(sizes(grid({{1, 3.47}})), (Sizes{3.500000000000001, 0, 0}));
  EXPECT_EQ(sizes(grid({{1, 1234.5}})), (Sizes{1300, 0, 0}));
}

TEST(LayerGrid, AddsLevelsForMuchLargerFeatures) {
  const Sizes levels = sizes(grid({{100000, 1}, {100, 1.2}, {1, 20000}}));
  EXPECT_GT(levels[0], 1);
  EXPECT_LT(levels[0], 1.4);
  EXPECT_NEAR(levels[1] / levels[0], 89, 4);
  EXPECT_NEAR(levels[2] / levels[1], 89, 4);
}

TEST(LayerGrid, LeavesOutliersOut) {
  const Features features{{100, 1}, {100, 1.1}, {100, 1.2}, {100, 1.3}, {1, 50000}};
  const Grid g = grid(features);
  // One box of 50000 among 400 of about 1 is enough to lift the first level above 1000.
  EXPECT_GT(sizes(g)[0], 1000);
  EXPECT_EQ(GX_layergrid_remove_right_hand_outlier(g.get()), 0);
  EXPECT_LT(sizes(g)[0], 2);
}

TEST(LayerGrid, KeepsTheLimitsOfIndexes) {
  // At one unit per coordinate a cell can't be finer than 256, though the boxes are only 100 long.
  EXPECT_EQ(sizes(grid({{9, 100}}, 1)), (Sizes{256, 0, 0}));
  EXPECT_EQ(sizes(grid({{1, 1.5e-323}}, 1)), (Sizes{256, 0, 0}));  // the least that doubles have
  // 89 times 1 lies below three times the smallest cell.
  const Sizes s = sizes(grid({{10000, 1}, {100, 1.2}, {1, 150}}, 1));
  EXPECT_EQ(s, (Sizes{256, 768, 0}));
}

TEST(LayerGrid, TakesShapesAndReferences) {
  GX_LAYERGRID* made = nullptr;
  ASSERT_EQ(GX_layergrid_create_from_coordref(coordref(1000).get(), &made), 0);
  const Grid g(made);
  EXPECT_EQ(GX_layergrid_apply_shape(made, shape("LINESTRING (0 0, 347 5)").get()), 0);
  EXPECT_EQ(sizes(g), (Sizes{350, 0, 0}));
  EXPECT_EQ(GX_layergrid_apply_shape(made, nullptr), GXE_BAD_SHAPE);
  // The grid stays with g, which holds its own copy of the pointer, so made can be passed again.
  EXPECT_EQ(GX_layergrid_create_from_coordref(nullptr, &made), GXE_BAD_COORDREF);
  char no_grid[64] = "";
  EXPECT_EQ(GX_layergrid_remove_right_hand_outlier(reinterpret_cast<GX_LAYERGRID*>(no_grid)),
            GXE_BAD_LAYERGRID);
}

}  // namespace
}  // namespace kob::testing
