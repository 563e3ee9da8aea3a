// Distances and buffers on the earth, beside PROJ's geodesics over sampled points.
#include "base/geometry/earth.h"

#include <algorithm>
#include <charconv>
#include <chrono>
#include <cmath>
#include <random>

#include "base/geometry/test_shapes.h"

namespace kob::shape {
namespace {

// Measures lengths, areas, distances and buffers of shapes in longitudes and latitudes, and
// compares them with values worked out beforehand or with geodesics between sampled places. Most
// shapes are written as text, which on_earth reads into units of a millionth of a degree;
// kilometres and square_kilometres then ask for one number. Random shapes come from generators
// with fixed seeds, and their bounds leave room for the gaps between samples. Buffers are judged
// by their area, by what they hold and by how far their border lies from the shape within.
TestShape on_earth(const std::string& text) {
  TestShape made = empty(1e6, 4326);
  EXPECT_EQ(TqShapeFromText(0, text.c_str(), nullptr, made.get()), 0) << text;
  return made;
}

// Reads both texts anew for each call. A failure is reported without ending the test, so the
// comparisons after it still run.
double kilometres(const char* a, const char* b) {
  double distance = 0;
  EXPECT_EQ(TqShapeCalculateDistanceLU(on_earth(a).get(), on_earth(b).get(), "km", &distance, 1),
            0);
  return distance;
}

TEST(OnEarth, DistancesAreTheShortestWays) {
  // The nearest place lies inside the edge, not at a corner: the ends are about 1002 km to the
  // north and 849 km to the west.
  EXPECT_NEAR(kilometres("POINT (24 57)", "LINESTRING (24 66, 10 57)"), 629, 2);
  // From 179 to -179 it is 2 degrees along the equator, 2 * 111.32 km, while 150 is 29 degrees
  // away. The next line swaps the shapes, which must not change the result.
  EXPECT_NEAR(kilometres("POINT (179 0)", "MULTIPOINT ((-179 0), (150 0))"), 222.6, 1);
  EXPECT_NEAR(kilometres("MULTIPOINT ((-179 0), (150 0))", "POINT (179 0)"), 222.6, 1);
  // The way leads over the pole to the end at 180 89: one degree up and one down, at 111.7 km
  // each.
  EXPECT_NEAR(kilometres("POINT (0 89)", "LINESTRING (170 80, 180 89)"), 223.4, 1);
  // Beside a parallel, which bulges out on the other side of the shortest way between its ends.
  EXPECT_NEAR(
      kilometres("POINT (-149.1 -22.5691)",
                 "POLYGON ((-149.8 -22.5672, -145.4 -22.5672, -145.4 -20, -149.8 -22.5672))"),
      0.2104, 1e-4);
  // The edge follows the parallel of 65 degrees, so the point is 0.001 degrees from it, about
  // 111.5 m. A shortest way between the ends would run far to the north of both.
  EXPECT_NEAR(kilometres("POINT (20.5 65.001)", "LINESTRING (0 65, 40 65)"), 0.1115, 1e-4);
  const char* kArea = "POLYGON ((0 0, 10 0, 10 10, 0 10, 0 0))";
  // A point within an area is at distance 0, although the border is 5 degrees away.
  EXPECT_EQ(kilometres("POINT (5 5)", kArea), 0);
  EXPECT_EQ(kilometres("LINESTRING (-5 5, 5 5)", kArea), 0);
  // Opposite to -175 -5 lies 5 5, the middle of the area. The nearest place is therefore the one
  // farthest from that middle, a corner about 7 degrees from it.
  EXPECT_NEAR(kilometres("POINT (-175 -5)", kArea), 19231, 20);  // nearly the other end
  // On either side of the 180th meridian, however that is written.
  for (const char* fiji :
       {"POLYGON ((176 -20, 182 -20, 182 -15, 176 -15, 176 -20))",
        "MULTIPOLYGON (((176 -20, 180 -20, 180 -15, 176 -15, 176 -20)), ((-180 -20, -178 -20, -178 "
        "-15, -180 -15, -180 -20)))"})
    for (const char* within : {"POINT (179 -17)", "POINT (-179 -17)", "POINT (181 -17)",
                               "POINT (541 -17)", "LINESTRING (-179 -17, -178.5 -17)",
                               "POLYGON ((-179 -17, -178.5 -17, -178.5 -16, -179 -17))"}) {
      // Whole turns must not count: 541 - 360 is 181, and 181 - 360 is -179. Each shape lies
      // within both ways of writing the area, and both orders are asked.
      EXPECT_EQ(kilometres(within, fiji), 0) << within;
      EXPECT_EQ(kilometres(fiji, within), 0) << within;
    }
}

// A nil shape counts as 0 without being measured, so a piece that a clip leaves empty can be added
// like the others.
double square_kilometres(const GX_SHAPE* shape) {
  double area = 0;
  if (!TqShapeIsNil(shape)) EXPECT_EQ(TqShapeGetAreaLU(shape, "km", &area), 0);
  return area;
}

TEST(OnEarth, EdgesAreStraightInDegrees) {
  double length = 0;
  ASSERT_EQ(TqShapeGetLengthLU(on_earth("LINESTRING (-170 60, 170 60)").get(), "km", &length), 0);
  // The edge spans 340 degrees of longitude at 55.8 km each, about 18,970 km. The short way over
  // the 180th meridian would be only 20 degrees, some 1,116 km.
  EXPECT_NEAR(length, 340 * 55.8, 10);  // by way of Greenwich
  // The same holds for areas: this one is 340/360 of the belt between the parallels of 50 and 60
  // degrees, which has about 25.5 million square kilometres.
  EXPECT_NEAR(
      square_kilometres(on_earth("POLYGON ((-170 50, 170 50, 170 60, -170 60, -170 50))").get()),
      24.1e6, 1e5);
  // All longitudes meet at a pole, where such an edge is a spiral.
  EXPECT_NEAR(
      square_kilometres(on_earth("POLYGON ((-29.872 89.4933, -28.956 89.95115, -29.872 90, -29.872 "
                                 "89.4933))")
                            .get()),
      9.3574, 1e-3);
}

// Windows up to the whole earth, cut into pieces.
TEST(OnEarth, AreasAreTheSumOfTheirPieces) {
  const TestShape earth = on_earth("POLYGON ((-180 -90, 180 -90, 180 90, -180 90, -180 -90))");
  // The surface of the whole ellipsoid, so nothing may be lost or counted twice at the poles or
  // where the map ends.
  EXPECT_NEAR(square_kilometres(earth.get()), 510'065'622, 1);
  // One part runs along the south pole and touches the 180th meridian, the other has a corner at
  // the north pole and a hole.
  const TestShape countries = on_earth(
      "MULTIPOLYGON (((-180 -90, 180 -90, 150 -60, -20 -70, -180 -90)), ((-100 -40, 60 -50, 179 "
      "80, 0 90, -100 -40), (0 0, 10 50, 90 40, 0 0)))");
  for (const TestShape* whole : {&earth, &countries}) {
    for (const GX_ENVELOPE& window : {GX_ENVELOPE{-180, -90, 180, 90}, {-170, -80, 30, 75}}) {
      const TestShape within = empty(1e6, 4326), piece = empty(1e6, 4326);
      // The whole is clipped to the same window first, as the pieces can only add up to what lies
      // within that.
      ASSERT_EQ(TqShapeClip(whole->get(), &window, within.get()), 0);
      double sum = 0;
      const double width = (window.maxx - window.minx) / 5, height = window.maxy - window.miny;
      for (int i = 0; i < 10; ++i) {
        // Two pieces for each of five columns: i / 2 is the column, i % 2 the row, whose lower one
        // takes a third of the height. For the window from -170 to 30 a column is 40 degrees wide,
        // so i = 3 begins at x = -130 and y = -80 + 155 / 3.
        const double x = window.minx + i / 2 * width, y = window.miny + i % 2 * height / 3;
        // The upper row ends at the window's own edge instead of a computed one, so that rounding
        // leaves no strip out.
        const GX_ENVELOPE part{x, y, x + width, i % 2 ? window.maxy : window.miny + height / 3};
        ASSERT_EQ(TqShapeClip(whole->get(), &part, piece.get()), 0);
        sum += square_kilometres(piece.get());
      }
      const double area = square_kilometres(within.get());
      EXPECT_NEAR(sum, area, area * 1e-6);
    }
  }
}

// Such a shape can be made, as on_earth expects its text to be read, but whatever has to measure
// it on the earth refuses it.
TEST(OnEarth, NothingLiesBeyondAPole) {
  const TestShape beyond = on_earth("POLYGON ((0 80, 9 80, 9 95, 0 80))"),
                  point = on_earth("POINT (1 2)");
  // Any value that no call would give, to see below that a refused call leaves the result alone.
  double value = 7;
  EXPECT_EQ(TqShapeGetAreaLU(beyond.get(), "km", &value), TQ_OUT_OF_RANGE);
  EXPECT_EQ(TqShapeGetLengthLU(beyond.get(), "km", &value), TQ_OUT_OF_RANGE);
  EXPECT_EQ(TqShapeCalculateDistanceLU(point.get(), beyond.get(), "km", &value, 1),
            TQ_OUT_OF_RANGE);
  EXPECT_EQ(TqShapeGenerateBufferLU(beyond.get(), "km", 9, 0, 0, point.get()), TQ_OUT_OF_RANGE);
  EXPECT_EQ(value, 7);
}

// With a point in every locale.
std::string number(double value) {
  // With six decimals a longitude such as -179.123456 takes 11 characters, so 40 are plenty.
  // to_chars ends nothing with a zero, hence the string is made from the begin and the end it
  // returns.
  char digits[40];
  return {digits,
          std::to_chars(digits, digits + sizeof digits, value, std::chars_format::fixed, 6).ptr};
}

// The text is unfinished until star has added the corners and the closing brackets.
struct Star {
  std::string text = "POLYGON ((";
  std::vector<GX_POINT> border;  // many places on it
};
// Nine corners, 40 degrees apart as seen from the middle, each at 0.3 to 1 times `size` in
// degrees. Latitudes are held just short of the poles: a corner that would come to 95 is put at
// 89.99, since nothing beyond 90 can be measured.
Star star(GX_POINT middle, double size, std::mt19937& random) {
  std::vector<GX_POINT> corners;
  for (int i = 0; i < 9; ++i) {
    const double angle = 2 * M_PI * i / 9;
    const double radius = size * std::uniform_real_distribution<double>(0.3, 1)(random);
    corners.push_back({middle.x + radius * std::cos(angle),
                       std::clamp(middle.y + radius * std::sin(angle), -89.99, 89.99)});
  }
  corners.push_back(corners[0]);
  Star made;
  for (size_t i = 0; i < corners.size(); ++i) {
    made.text += (i ? ", " : "") + number(corners[i].x) + " " + number(corners[i].y);
    // Each edge gives its beginning and 19 places after it; its end is the beginning of the next
    // one. So nine edges give 180 places, on lines straight in degrees as the edges themselves
    // are.
    for (int step = 0; i > 0 && step < 20; ++step) {
      made.border.push_back({std::lerp(corners[i - 1].x, corners[i].x, step / 20.0),
                             std::lerp(corners[i - 1].y, corners[i].y, step / 20.0)});
    }
  }
  made.text += "))";
  return made;
}

TEST(OnEarth, DistancesOfAreasAreThoseOfTheirNearestPlaces) {
  std::mt19937 random(3);
  // This empty shape only lends its coordinate system to Earth, which measures between single
  // places.
  const TestShape reference = empty(1e6, 4326);
  const Earth earth(*reference->coordref);
  for (int round = 0; round < 40; ++round) {
    std::uniform_real_distribution<double> x(-180, 180), y(-85, 85), size(0.5, 15);
    const Star a = star({x(random), y(random)}, size(random), random),
               b = star({x(random), y(random)}, size(random), random);
    double found = 0, shortest = HUGE_VAL;
    const TestShape first = on_earth(a.text), second = on_earth(b.text);
    ASSERT_EQ(TqShapeCalculateDistanceLU(first.get(), second.get(), "km", &found, 1), 0);
    // Where the areas overlap their borders may still be far apart, so the samples tell nothing.
    if (found == 0) continue;
    for (const GX_POINT& p : a.border) {
      for (const GX_POINT& q : b.border) {
        shortest = std::min(shortest, earth.metres(p, q) / 1000);
      }
    }
    // Samples lie on the shapes, so the true distance can't be longer than the shortest between
    // two of them, apart from tolerance.
    EXPECT_LT(found, shortest * 1.01 + 1) << a.text << b.text;
    // It may be shorter, as the nearest place can lie between two samples. An edge of the largest
    // star has up to about 12 degrees, which puts the samples 0.6 degrees apart.
    EXPECT_GT(found, shortest * 0.99 - 30) << a.text << b.text;
  }
}

// Paths of many short edges, also across the 180th meridian and beside a pole.
TEST(OnEarth, DistancesOfLongPathsAreThoseOfTheirNearestCorners) {
  std::mt19937 random(9);
  const TestShape reference = empty(1e6, 4326);
  const Earth earth(*reference->coordref);
  // A step of 0.01 degrees both ways is about 1.1 km each, so at most 1.58 km across, which
  // kLongestStep rounds up.
  constexpr double kStep = 0.01, kLongestStep = 1600;  // degrees, metres
  std::uniform_real_distribution<double> step(-kStep, kStep);
  const auto path = [&](GX_POINT place) {
    std::vector<GX_POINT> corners;
    for (int i = 0; i < 300; ++i) {
      corners.push_back(place);
      // Degrees of longitude shrink towards the pole, so the step is widened to keep its length in
      // metres. At 89.5 degrees it may be 1.15 degrees wide.
      place.x += step(random) / std::cos(place.y * M_PI / 180);
      // Stops short of the pole, beyond which no distance could be asked.
      place.y = std::min(place.y + step(random), 89.99);
    }
    return corners;
  };
  const auto line = [](const std::vector<GX_POINT>& corners) {
    TestShape made = empty(1e6, 4326);
    EXPECT_EQ(TqShapeGenerateLine(static_cast<int32_t>(corners.size()), 1, nullptr, corners.data(),
                                  nullptr, nullptr, made.get()),
              0);
    return made;
  };
  // In turn: near each other, on both sides of the 180th meridian, on both sides of the pole, far
  // apart, and a turn and more away, where -540 is the same as 180 and so one degree from 179.
  for (const auto& [from, to] :
       std::vector<std::pair<GX_POINT, GX_POINT>>{{{5, 50}, {5.5, 50.2}},
                                                  {{179.9, -17}, {-179.6, -17.2}},
                                                  {{0, 89.5}, {170, 89.5}},
                                                  {{5, 0}, {120, 60}},
                                                  {{-540, 10}, {179, 10.5}}}) {
    const std::vector<GX_POINT> a = path(from), b = path(to);
    double found = 0, shortest = HUGE_VAL;
    ASSERT_EQ(TqShapeCalculateDistanceLU(line(a).get(), line(b).get(), "m", &found, 1), 0);
    for (const GX_POINT& p : a)
      for (const GX_POINT& q : b) shortest = std::min(shortest, earth.metres(p, q));
    // Corners belong to their lines, so no pair of them can be nearer than the lines are. The
    // metre is for rounding.
    EXPECT_LE(found, shortest + 1) << from.x;
    // The nearest place on each path is at most one edge away from a corner, hence twice the
    // longest step.
    EXPECT_GT(found, shortest - 2 * kLongestStep) << from.x;
  }
}

TEST(OnEarth, BuffersThatReachTheOtherEndHoldAllOfIt) {
  const TestShape target = empty(1e6, 4326);
  for (const char* text : {"POINT (-163.6 20)", "POINT (0 90)", "LINESTRING (-157 -59, 20 5)"}) {
    // No two places on the earth are farther apart than about 20,004 km, so a buffer of 26,000 km
    // has no border left and must be the whole earth.
    ASSERT_EQ(TqShapeGenerateBufferLU(on_earth(text).get(), "km", 26'000, 0, 0, target.get()), 0);
    EXPECT_NEAR(square_kilometres(target.get()), 510'065'622, 1) << text;
  }
}

// A border along this line would have a million.
TEST(OnEarth, BuffersOfTooManyPointsAreRefusedAtOnce) {
  const TestShape path = on_earth(
                      "LINESTRING (-170 80, 160 -70, -150 60, 140 -50, -130 75, 120 -60, -110 50, "
                      "100 -40, -90 70, 80 -80)"),
                  target = empty(1e6, 4326);
  // The time shows that the points are estimated before the border is built, not counted
  // afterwards.
  const auto begin = std::chrono::steady_clock::now();
  EXPECT_EQ(TqShapeGenerateBufferLU(path.get(), "m", 1, 0, 10'000, target.get()),
            TQ_TOO_MANY_POINTS);
  EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(5));
}

// ... but not what needs few, such as the way of who goes to and fro.
TEST(OnEarth, BuffersOfManyEdgesMayNeedFewPoints) {
  // Ten rounds make 20 edges over one and the same line, so the border is that of a single edge.
  // The closing bracket follows where the text is read.
  std::string way = "LINESTRING (8 50";
  for (int i = 0; i < 10; ++i) way += ", 68 49, 8 50";
  const TestShape target = empty(1e6, 4326);
  EXPECT_EQ(TqShapeGenerateBufferLU(on_earth(way + ")").get(), "km", 100, 0, 400, target.get()), 0);
}

TEST(OnEarth, BuffersHoldWhatTheySurround) {
  std::vector<std::string> texts = {
      "POINT (10 89.9)", "POINT (0 90)", "POINT (-170 -89.95)", "POINT (179.9 10)",
      "LINESTRING (0 80, 90 80, 180 80)", "LINESTRING (10 60, 60 60)",
      "POLYGON ((-34 -90, -33.9999 -89.9999, -34.0001 -89.9999, -34 -90))",
      // Runs along the pole and the 180th meridian.
      "POLYGON ((-180 -90, 180 -90, 180 -75, 90 -70, 0 -72, -90 -74, -180 -75, -180 -90))"};
  std::mt19937 random(5);
  // The stars at -88 and 87 may come up to the pole, as 8 degrees more would lead beyond it; their
  // buffers of 50 km, some 0.45 degrees, can then go over it.
  for (double latitude : {-88.0, -60.0, 0.0, 45.0, 80.0, 87.0}) {
    texts.push_back(star({20, latitude}, 8, random).text);
  }
  for (const std::string& text : texts) {
    const TestShape inner = on_earth(text), outer = empty(1e6, 4326);
    ASSERT_EQ(TqShapeGenerateBufferLU(inner.get(), "km", 50, 64, 0, outer.get()), 0) << text;
    // Holding the shape is not enough: the buffer has to pass the test for a valid shape as well.
    EXPECT_EQ(TqShapeTest(outer.get(), nullptr), 0) << text;
    // The pole itself lies on the border: in degrees it is the end of everything.
    EXPECT_TRUE(TqShapeIsPoint(inner.get()) ? !TqShapeIsDisjoint(outer.get(), inner.get())
                                            : TqShapeIsContaining(outer.get(), inner.get()))
        << text << text_of(outer);
  }
}

// Small and large ones. What lies on the border is as far away as it should be.
TEST(OnEarth, BuffersEndWhereTheDistanceDoes) {
  std::mt19937 random(11);
  for (int round = 0; round < 40; ++round) {
    std::uniform_real_distribution<double> x(-100, 100), y(-50, 50);
    // Sizes go through 0.03, 0.3, 3 and 30 degrees, distances through 1, 10 and 100 km. As 4 and 3
    // have no common divisor, twelve rounds pair each size with each distance; round 7 takes 30
    // degrees and 10 km.
    const double size = std::pow(10, round % 4 - 2) * 3, kilometres = std::pow(10, round % 3);
    std::string text = star({x(random), y(random)}, size, random).text;
    // Every other round takes the border alone as a line. Nine characters, "POLYGON (", go from
    // the front and one bracket from the end, which leaves the corners in a single pair.
    if (round % 2) text = "LINESTRING " + text.substr(9, text.size() - 10);
    const TestShape inner = on_earth(text), outer = empty(1e6, 4326), place = empty(1e6, 4326);
    ASSERT_EQ(TqShapeGenerateBufferLU(inner.get(), "km", kilometres, 256, 0, outer.get()), 0);
    ASSERT_EQ(TqShapeIsNil(outer.get()), 0) << text;
    for (int i = 0; i < 50; ++i) {
      const GX_SYSTEM_POINT& point = outer->points[random() % outer->num_points];
      // Between parts the list of points has separators, which are no places.
      if (point.x == TQ_SEPARATOR_X) continue;
      // Back from stored units to degrees: 1,005,000,000 / 1e6 - 1000 is 5.
      const GX_POINT on_border{point.x / 1e6 - 1000, point.y / 1e6 - 1000};
      ASSERT_EQ(TqShapeGeneratePoint(1, &on_border, nullptr, nullptr, place.get()), 0);
      double distance = 0;
      ASSERT_EQ(TqShapeCalculateDistanceLU(inner.get(), place.get(), "km", &distance, 0), 0);
      // Only corners of the border are asked, since an edge between two of them cuts the curve
      // short. At 100 km they may be off by 20.2 m.
      EXPECT_NEAR(distance, kilometres, kilometres / 5000 + 2e-4) << text;
    }
  }
}

TEST(OnEarth, ABufferAroundAPoleIsACap) {
  // The point is 0.1 degrees or 11 km from the pole, so the pole lies well within the buffer and
  // all longitudes pass through it.
  const TestShape pole = on_earth("POINT (10 89.9)"), outer = empty(1e6, 4326);
  ASSERT_EQ(TqShapeGenerateBufferLU(pole.get(), "km", 50, 64, 0, outer.get()), 0);
  // What lies 40 km away is within it, what lies 60 km away is not.
  const Earth earth(*outer->coordref);
  for (int degree = 0; degree < 360; degree += 15) {
    for (const double distance : {40e3, 60e3}) {
      GX_POINT place = earth.away({10, 89.9}, distance, degree * M_PI / 180);
      // Brings the longitude to within half a turn of 10, so between -170 and 190.
      if (place.x > 190) place.x -= 360;
      if (place.x < -170) place.x += 360;
      const TestShape point = empty(1e6, 4326);
      ASSERT_EQ(TqShapeGeneratePoint(1, &place, nullptr, nullptr, point.get()), 0);
      // The buffer ends at 50 km, halfway between the two distances, so the edges of its border
      // don't matter in any of the 24 directions.
      EXPECT_EQ(!TqShapeIsDisjoint(outer.get(), point.get()), distance < 50e3) << degree;
    }
  }
}

}  // namespace
}  // namespace kob::shape
