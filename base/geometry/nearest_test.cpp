// Distances beside those that GEOS finds without a tree.
#include "base/geometry/nearest.h"

#include <cmath>
#include <random>

#include "base/geometry/geos.h"
#include "base/geometry/test_shapes.h"

namespace kob::shape {
namespace {

TEST(Nearest, DistancesAreThoseOfGeos) {
  std::mt19937 random(11);
  std::uniform_int_distribution<int> near(0, 40), size(1, 12);
  const auto any = [&](int dx) {
    // Points, lines and areas are equally likely, as 1 to 12 holds four numbers for each
    // remainder.
    const int type = size(random) % 3, count = type == 0 ? 1 : 1 + size(random);
    std::string text = type == 0 ? "MULTIPOINT (" : type == 1 ? "LINESTRING (" : "POLYGON ((";
    const int x = near(random) + dx, y = near(random), width = size(random);
    // Width and height are at least 1, so the triangle is never flat.
    if (type == 2) {  // a triangle
      const std::string first = std::to_string(x) + " " + std::to_string(y);
      return text + first + ", " + std::to_string(x + width) + " " + std::to_string(y) + ", " +
             std::to_string(x) + " " + std::to_string(y + size(random)) + ", " + first + "))";
    }
    for (int i = 0; i <= count; ++i)
      text += (i ? ", " : "") + std::to_string(near(random) + dx + i) + " " +
              std::to_string(near(random));
    return text + ")";
  };
  int apart = 0;
  for (int round = 0; round < 600; ++round) {
    // The second shape is moved by 0, 30 or 60, so that some pairs overlap and others are well
    // apart.
    const std::string one = any(0), other = any(round % 3 * 30);
    const TestShape first = shape(one.c_str()), second = shape(other.c_str());
    // Without the inside test an area counts as its border alone, so GEOS gets its linework; with
    // it, GEOS gets the filled area, and what lies within is at distance 0.
    for (const int inside_test : {0, 1}) {
      const auto form = [&](const TestShape& s) {
        return !inside_test && (s->entity_type & GX_AREA) ? geos::linework(*s, {})
                                                          : geos::make(*s, {});
      };
      double expected = 0, distance = -1;
      ASSERT_EQ(GEOSDistance_r(geos::context(), form(first).get(), form(second).get(), &expected),
                1);
      ASSERT_EQ(TqShapeCalculateDistance(first.get(), second.get(), &distance, inside_test), 0);
      // GEOS measures in system units here, a thousand to each unit of the text.
      ASSERT_NEAR(distance, expected / 1000, 1e-9) << one << other << inside_test;
      apart += distance > 0;
    }
  }
  // Of the 1200 comparisons enough must have a real distance, or zeros alone could pass the test.
  EXPECT_GT(apart, 500);
}

TEST(Nearest, PointsAndLinesWithoutALengthCountToo) {
  const GX_SYSTEM_POINT place{3, 4}, far{9, 9};
  const Edges point({{place, place}}), line({{far, far}, {{0, 0}, {0, 0}}});
  GX_POINT ends[2];
  ASSERT_TRUE(find_nearest(point, line, ends));
  // From (3, 4) the origin is 5 away and (9, 9) about 7.8, so the second edge of the list must
  // win.
  EXPECT_EQ(std::hypot(ends[0].x - ends[1].x, ends[0].y - ends[1].y), 5);
  EXPECT_FALSE(find_nearest(point, Edges(std::vector<Edges::Edge>{}), ends));
}

}  // namespace
}  // namespace kob::shape
