/*
 * Checks which heights and measures vertices carry after shapes are intersected, overlaid,
 * subtracted, clipped or rebuilt. The first test sends random routes that cross themselves through
 * these calls. A route's measure is the way walked so far, so expect_measured can look up every
 * result vertex in the source by its measure and compare the places. The other tests use small
 * shapes whose heights and measures can be worked out by hand, and compare the text of the result.
 */
#include "base/geometry/heights.h"

#include <gmock/gmock.h>

#include <cmath>
#include <functional>
#include <random>
#include <set>

#include "base/geometry/test_shapes.h"

namespace kob::shape {
namespace {

// A failed build is recorded with EXPECT, since ASSERT cannot be used in a function that returns a
// value. The shape is then returned all the same.
TestShape made_of(int32_t type, const PlanePoints& points) {
  TestShape made = empty();
  EXPECT_EQ(build(type, points, made.get()), 0);
  return made;
}

// Measures are the way from the start, and a unit of them is as long as one of x and y.
TestShape route(const std::vector<GX_POINT>& corners) {
  PlanePoints points{corners, {}, {}, {0}, {}};
  double way = 0;
  for (size_t i = 0; i < corners.size(); ++i) {
    if (i > 0) way += std::hypot(corners[i].x - corners[i - 1].x, corners[i].y - corners[i - 1].y);
    // Corners (0, 0), (3, 4) and (3, 10) get the measures 0, 50 and 110. The factor matters
    // because expect_measured compares stored measures with stored lengths directly, without
    // converting either.
    points.m.push_back(10 * way);
  }
  return made_of(GX_LINE, points);
}

// Twelve corners, 30 degrees apart, at random distances from a common centre. As the angle keeps
// growing, the ring cannot cross itself, however uneven the lengths are.
TestShape star(std::mt19937& random) {
  std::uniform_real_distribution<double> place(2, 8), radius(1, 6);
  const double x = place(random), y = place(random);
  PlanePoints points{{}, {}, {}, {0}, {}};
  for (int i = 0; i < 12; ++i) {
    const double angle = M_PI * i / 6, length = radius(random);
    points.xy.push_back({x + length * std::cos(angle), y + length * std::sin(angle)});
  }
  points.xy.push_back(points.xy[0]);
  return made_of(GX_AREA, points);
}

// How far apart in xy, and in measures, the nearest place of the source lies that has both.
double fault_at(const GX_SHAPE& source, const GX_SYSTEM_POINT& point, int64_t m) {
  // Stays infinite when no edge has the measure, so that the caller's limit fails. The search goes
  // by measure first: where a route crosses itself, the measure of either pass is right, but one
  // from elsewhere leads to a distant place.
  double least = HUGE_VAL;
  for (int32_t i = 0; i + 1 < source.num_points; ++i) {
    const GX_SYSTEM_POINT &a = source.points[i], &b = source.points[i + 1];
    const auto length = static_cast<double>(source.m[i + 1] - source.m[i]);
    // Also keeps the division below from dividing by zero.
    if (length <= 0) continue;
    const double part = static_cast<double>(m - source.m[i]) / length;
    // A little slack for measures rounded past an end: on an edge from 0 to 500, 503 gives 1.006
    // and still counts, while 510 gives 1.02 and does not.
    if (part < -0.01 || part > 1.01) continue;
    const double x = static_cast<double>(a.x) + part * static_cast<double>(b.x - a.x),
                 y = static_cast<double>(a.y) + part * static_cast<double>(b.y - a.y);
    least = std::min(
        least, std::hypot(x - static_cast<double>(point.x), y - static_cast<double>(point.y)));
  }
  return least;
}

// Each vertex has the measure of its place, and edges are as long as their measures tell.
void expect_measured(const GX_SHAPE& source, const GX_SHAPE* result) {
  // Nothing may be left of a route, and then there is nothing to check.
  if (TqShapeIsNil(result)) return;
  ASSERT_TRUE(result->m);
  for (const Range& line : parts_of(*result)) {
    for (int32_t i = line.first; i < line.end(); ++i) {
      ASSERT_LT(fault_at(source, result->points[i], result->m[i]), 4) << text_of(result);
      if (i == line.first || line.count < 2) continue;
      const GX_SYSTEM_POINT &a = result->points[i - 1], &b = result->points[i];
      const double length =
          std::hypot(static_cast<double>(b.x - a.x), static_cast<double>(b.y - a.y));
      // At a crossing, a vertex could have the measure of the wrong pass and still be in its right
      // place; the length of the edge shows that. Between measures 2000 and 2300 it must be 296 to
      // 304 units long. The absolute value admits lines that run against their source.
      ASSERT_NEAR(std::abs(static_cast<double>(result->m[i] - result->m[i - 1])), length, 4)
          << text_of(result);
    }
  }
}

// Rings, figures of eight and whatever else chance draws between a few places. No two edges are the
// same, since of two measures for one place either is right.
std::vector<GX_POINT> walk(std::mt19937& random) {
  std::uniform_real_distribution<double> coordinate(0, 10);
  std::vector<GX_POINT> places(9);
  // Braces evaluate from left to right, so x is drawn before y, and a seed gives the same places
  // with every compiler.
  for (GX_POINT& place : places) place = {coordinate(random), coordinate(random)};
  std::set<std::pair<size_t, size_t>> used;
  std::vector<GX_POINT> corners{places[0]};
  size_t last = 0;
  for (size_t steps = 3 + random() % 30; steps > 0; --steps) {
    // The last step heads back to the first place, which closes the walk unless that edge is
    // already used.
    const size_t next = steps > 1 ? random() % places.size() : 0;
    // Sorting the two indices makes an edge the same in both directions: 5 to 2 and 2 to 5 are
    // both kept as (2, 5).
    if (next == last || !used.insert(std::minmax(last, next)).second) continue;
    corners.push_back(places[next]);
    last = next;
  }
  return corners;
}

TEST(Heights, FollowARouteThatCrossesItself) {
  std::mt19937 random(7);
  for (int round = 0; round < 300; ++round) {
    std::vector<GX_POINT> corners = walk(random);
    // When each step was skipped, a single corner is left, which makes no line.
    if (corners.size() < 2) continue;
    const TestShape line = route(corners), area = star(random), target = empty(), rest = empty();
    int32_t num_parts = 0;
    GX_SHAPE** parts = nullptr;
    ASSERT_EQ(TqShapeIntersect(line.get(), area.get(), &num_parts, &parts), 0);
    for (int32_t i = 0; i < num_parts; ++i) expect_measured(*line, parts[i]);
    // The next call overwrites the pointer, so the array has to be freed first.
    TqShapeFreeArray(num_parts, parts);
    ASSERT_EQ(TqShapeOverlay(line.get(), area.get(), &num_parts, target.get(), &parts, rest.get()),
              0);
    expect_measured(*line, target.get());
    TqShapeFreeArray(num_parts, parts);
    ASSERT_EQ(TqShapeDifference(line.get(), area.get(), target.get()), 0);
    expect_measured(*line, target.get());
    const GX_ENVELOPE window{2.3, 1.7, 7.1, 8.2};
    ASSERT_EQ(TqShapeClip(line.get(), &window, target.get()), 0);
    expect_measured(*line, target.get());
    ASSERT_EQ(TqShapeBuild(line.get(), TQ_BUILD_SIMPLE_LINES, 1, 2, target.get()), 0);
    expect_measured(*line, target.get());
    // An ASSERT in expect_measured leaves just that function. Without this the loop would go on
    // and report later rounds too.
    if (HasFailure()) return;
  }
}

// Along the lower border height and measure grow with x, which gives 4 at (4, 0); on the right one
// (10, 7) gets 10 + 7 = 17. The corner (4, 7) is inside, 3 from the upper border and 4 from the
// left one. At (4, 10) the upper border has the height 30 - 4 = 26.
TEST(Heights, ComeFromTheBorderOfAnAreaAndAreMissingBeside) {
  const TestShape area = shape(
                      "POLYGON ZM ((0 0 0 0, 10 0 10 10, 10 10 20 20, 0 10 30 30, 0 0 40 40))"),
                  window = shape("POLYGON ((4 -1, 15 -1, 15 7, 4 7, 4 -1))"), target = empty();
  int32_t count = 0;
  GX_SHAPE** shapes = nullptr;
  ASSERT_EQ(TqShapeIntersect(area.get(), window.get(), &count, &shapes), 0);
  // The window's corner has the height of the border beside it, and no measure.
  EXPECT_EQ(texts_of(count, shapes),
            std::vector<std::string>{
                "POLYGON ZM ((10 0 10 10, 10 7 17 17, 4 7 26 nan, 4 0 4 4, 10 0 10 10))"});
  // The same rectangle as the window, so the same vertices must come out, though the ring starts
  // at another one.
  const GX_ENVELOPE box{4, -1, 15, 7};
  ASSERT_EQ(TqShapeClip(area.get(), &box, target.get()), 0);
  EXPECT_EQ(text_of(target),
            "POLYGON ZM ((4 7 26 nan, 4 0 4 4, 10 0 10 10, 10 7 17 17, 4 7 26 nan))");
}

// The border comes to the window's edge from beyond, and turns back there.
TEST(Heights, AreThoseOfACornerThatIsOnlyTouched) {
  const TestShape
      area =
          shape("POLYGON ZM ((0 0 1 10, 20 0 2 20, 10 5 99 30, 20 10 4 40, 0 10 5 50, 0 0 1 10))"),
      target = empty();
  // The right side of the box runs through the corner (10, 5). Heights interpolated between the
  // cuts at (10, 0) and (10, 10), 1.5 and 4.5, would be nowhere near 99, so finding 99 proves that
  // the corner kept its own values.
  const GX_ENVELOPE box{-5, -5, 10, 15};
  ASSERT_EQ(TqShapeClip(area.get(), &box, target.get()), 0);
  EXPECT_THAT(text_of(target), testing::HasSubstr("10 5 99 30"));
}

TEST(Heights, KeepTheGapsOfTheFirstShapeThatHasMeasures) {
  constexpr const char* kArea = "POLYGON M ((0 0 1, 10 0 2, 10 10 3, 0 10 4, 0 0 1))";
  struct Case {
    const char *line, *other, *common;
  };
  // In the first case the area has the measure 1 at (0, 0), yet the line's gap stays. In the
  // second, nothing can be interpolated between 100 and nan, so both cuts are gaps although the
  // area offers 1 and 2 there.
  for (const Case& c :
       {Case{"LINESTRING M (-5 0 100, 0 0 nan, 5 0 300)", kArea, "LINESTRING M (0 0 nan, 5 0 300)"},
        Case{"LINESTRING M (-5 0 100, 15 0 nan)", kArea, "LINESTRING M (0 0 nan, 10 0 nan)"},
        Case{"LINESTRING M (0 0 0, 10 0 nan)", "LINESTRING M (0 0 7, 10 0 8)",
             "LINESTRING M (0 0 0, 10 0 nan)"},
        // One that has no measures at all takes those of the other.
        Case{"LINESTRING (-5 0, 15 0)", kArea, "LINESTRING M (0 0 1, 10 0 2)"}}) {
    // The line is passed first, which gives its measures precedence over those of the other shape.
    const TestShape line = shape(c.line), other = shape(c.other);
    int32_t count = 0;
    GX_SHAPE** shapes = nullptr;
    ASSERT_EQ(TqShapeIntersect(line.get(), other.get(), &count, &shapes), 0);
    EXPECT_EQ(texts_of(count, shapes), std::vector<std::string>{c.common}) << c.line;
  }
}

}  // namespace
}  // namespace kob::shape
