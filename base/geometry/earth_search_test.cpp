// Which part of a map has to be searched for a window that it does not hold.
#include "base/geometry/earth_search.h"

#include <algorithm>

#include "base/geometry/box_tree.h"
#include "base/geometry/test_shapes.h"

namespace kob::shape {
namespace {

// Else a map of the world would read all rows of each layer that lies elsewhere.
TEST(EarthSearch, LeavesOutWhatLiesElsewhere) {
  // Each box is in the units of the map its rows use, and each row pairs a window with a box that
  // either can or can't meet it. The web map shows the case of two turns: 190 degrees is -170,
  // about -1.89e7 metres, so the window from 170 to 190 meets kPacific at the left edge.
  constexpr GX_ENVELOPE kGermany{2.8e5, 5.2e6, 9.3e5, 6.1e6}, kFiji{1.8e6, 3.6e6, 2.3e6, 4.8e6},
      kEurope{-1e6, 4e6, 4e6, 1.1e7}, kPacific{-2.1e7, -1e6, -1.5e7, 1e6},
      kIce{-5e5, -5e5, 5e5, 5e5};
  const struct {
    int32_t map;
    GX_ENVELOPE window, rows;
    bool may_meet;
  } cases[] = {{25832, {-90, 40, -89.9, 40.1}, kGermany, false},
               {25832, {-130, -60, -30, 60}, kGermany, false},
               {25832, {-180, -90, 180, 0}, kGermany, false},
               {25832, {-180, 0, 180, 90}, kGermany, true},
               {3460, {-180, 20, 180, 60}, kFiji, false},
               {3460, {-185, -20, -175, -10}, kFiji, true},
               {3857, {170, -10, 190, 10}, kEurope, false},
               {3857, {170, -10, 190, 10}, kPacific, true},
               {3031, {-180, -90, 180, -85}, kIce, true}};
  Atlases atlases;
  for (const auto& c : cases) {
    // The window is in degrees and the plane in the map of the row, so the two can be compared
    // only by way of the earth.
    const TestShape window = empty(1e6, 4326), plane = empty(1, c.map);
    ASSERT_EQ(TqCoordRefSetXY(plane->coordref, -1e9, -1e9, 1e5), 0);
    GX_ENVELOPE corners = c.window;
    ASSERT_EQ(TqShapeGenerateRectangle(&corners, window.get()), 0);
    EarthSearch search;
    ASSERT_EQ(search.set(*window, *plane->coordref, &atlases, EarthSearch::Asks::kForShapes), 0);
    const auto& windows = search.windows();
    // No windows at all means that the filter may lie anywhere, so that counts as a possible
    // meeting.
    const bool may_meet =
        windows.empty() || std::ranges::any_of(windows, [&](const GX_ENVELOPE& box) {
          return boxes_meet(box, c.rows);
        });
    EXPECT_EQ(may_meet, c.may_meet) << c.map << " " << c.window.minx << " " << c.window.maxy;
    // Only boxes that are far off are asked for here, since a box that may meet the window can
    // also be kUnknown.
    if (!c.may_meet) EXPECT_EQ(search.find(c.rows), EarthSearch::Lies::kApart) << c.map;
  }
}

}  // namespace
}  // namespace kob::shape
