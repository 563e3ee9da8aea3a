// Shapes stay what they are on the earth, also where planes end.
#include "base/geometry/project.h"

#include <cmath>
#include <random>

#include "base/geometry/earth.h"
#include "base/geometry/test_shapes.h"

namespace kob::shape {
namespace {

// Without text the result is an empty shape that only serves as a target and lends its coordinate
// reference to a call. Text is parsed in that same reference, and a text that does not parse is
// reported as a failure of the test.
TestShape in_system(int32_t system, const std::string& text = "") {
  TestShape made = empty(1, system);
  const bool is_geographic = ku_geogcs_p(made->coordref->coordsys);
  // The grid has to begin well below -180 and reach well beyond 180 degrees, as longitudes like
  // 190 occur below. Its steps are 1e-9 of a degree, or 1e-5 of a unit in a plane.
  const double room = is_geographic ? 1000 : 1e9;
  TqCoordRefSetXY(made->coordref, -room, -room, is_geographic ? 1e9 : 1e5);
  if (!text.empty()) EXPECT_EQ(TqShapeFromText(0, text.c_str(), nullptr, made.get()), 0) << text;
  return made;
}

// Rounds to whole units, which is enough for metres but would spoil degrees. Going through an
// integer keeps decimals and exponents out of the text.
std::string number(double value) {
  return std::to_string(static_cast<int64_t>(std::llrint(value)));
}

// A ring of points that lie so many metres from a place in the plane.
std::string circle(double x, double y, double radius) {
  std::string text;
  // One point for each degree gives a polygon of 360 corners, whose area is only about 0.005
  // percent less than that of the circle, far within what the tests allow.
  for (int degree = 0; degree <= 360; ++degree) {
    // Degree 360 is taken as 0, so the last point is written exactly like the first one and the
    // ring is closed.
    const double angle = degree % 360 * M_PI / 180;
    text += (degree ? ", " : "(") + number(x + radius * std::cos(angle)) + " " +
            number(y + radius * std::sin(angle));
  }
  return text + ")";
}

double square_kilometres(const TestShape& shape) {
  double area = 0;
  EXPECT_EQ(TqShapeGetAreaLU(shape.get(), "km", &area), 0);
  return area;
}

// Some planes keep areas as they are: 3410 and 6933 are cylinders, 3409 and 6932 look at the South
// Pole, 3408 and 6931 at the North Pole. Equal Earth (8857) ends at the 180th meridian, and a conic
// map (102008) opposite to its own: there areas are cut.
TEST(Projecting, KeepsAreasAcrossTheEdgeOfAMap) {
  const struct {
    int32_t from, to;
    std::string rings;
    // Areas are in square kilometres and follow from the radii: 2e6 m give pi * 2000 * 2000 =
    // 12.566e6, and a hole of 1e5 m takes 0.031e6 from that, which leaves 12.535e6. The width is
    // only looked at where the target is 4326, so the rows with 0 do not demand a shape without
    // width.
    double area, width;  // in degrees
  } cases[] = {
      // 200 m in Fiji, on the 180th meridian.
      {3460, 4326,
       "(2133000 3998700, 2133200 3998700, 2133200 3998900, 2133000 3998900, 2133000 3998700)",
       0.04, 0.01},
      {6932, 4326, circle(0, 0, 2e6), 12.566e6, 360.001},
      {6932, 4326, circle(1e6, 0, 2e6) + ", " + circle(0, -5e5, 1e5), 12.535e6, 360.001},
      // Holes on the meridian where the shell begins, and around the pole themselves.
      {6931, 4326, circle(0, 0, 2e6) + ", " + circle(1.5e6, 0, 4e5), 12.064e6, 360.001},
      {6931, 4326, circle(0, 0, 2e6) + ", " + circle(3e5, 2e5, 1e6), 9.425e6, 360.001},
      {6931, 4326, circle(0, 1e6, 2e6), 12.566e6, 360.001},
      {6931, 6933, circle(0, 1e6, 2e6), 12.566e6, 360.001},
      {6931, 4326, circle(0, 3e6, 2e6), 12.566e6, 90},
      {6931, 4326, circle(0, -3e6, 2e6), 12.566e6, 90},
      {6933, 4326,
       "(-17367530 -7314540, 17367530 -7314540, 17367530 7314540, -17367530 7314540, -17367530 "
       "-7314540)",
       508.14e6, 360.001},
      {6931, 8857, circle(0, 3e6, 5e5) + ", " + circle(2e5, 3e6, 1e5), 0.7540e6, 0},
      {6931, 8857, circle(0, 0, 2e6), 12.566e6, 0},
      {6932, 8857, circle(1e6, 0, 2e6) + ", " + circle(0, -5e5, 1e5), 12.535e6, 0},
      {6931, 102008, circle(3e6, 3e5, 5e5), 0.7854e6, 0},
  };
  for (const auto& c : cases) {
    const TestShape moved = in_system(c.to), from = in_system(c.from, "POLYGON (" + c.rings + ")");
    ASSERT_EQ(TqShapeChangeCoordRef(from.get(), moved->coordref, nullptr, moved.get()), 0)
        << c.from << c.rings;
    // The area alone would not show rings that cross themselves or holes outside their shell, so
    // the shape has to pass the library's own test as well.
    EXPECT_EQ(TqShapeTest(moved.get(), nullptr), 0) << text_of(moved);
    EXPECT_NEAR(square_kilometres(moved), c.area, c.area * 1e-3) << c.from << text_of(moved);
    if (c.to != 4326) continue;
    GX_ENVELOPE e{};
    ASSERT_EQ(TqShapeGetExtent(moved.get(), 0, &e), 0);
    // What was torn apart at the 180th meridian would be almost 360 degrees wide. A circle of 2e6
    // m whose centre is 3e6 m from the pole is seen from there under twice asin(2/3), about 84
    // degrees, hence the limit of 90. Only what goes around the pole may take the full turn.
    EXPECT_LE(e.maxx - e.minx, c.width) << c.from << text_of(moved);
  }
}

// On the map of Europe the place opposite to it is the circle around everything.
TEST(Projecting, RefusesAreasThatWouldBecomeAllTheRest) {
  // Gives a rectangle in degrees a corner at each whole degree, so that its edges follow their
  // curves on the map closely even if only the corners are moved.
  const auto area = [](int left, int low, int right, int high) {
    std::string ring = "POLYGON ((";
    const auto add = [&](int x, int y) {
      ring += std::to_string(x) + " " + std::to_string(y) + ", ";
    };
    // Each loop leaves out the corner at its end, because the next one begins with it. The ring
    // runs counter-clockwise: 20, -40, 60, 0 makes four times 40 points, and the first one is
    // repeated at the end to close it.
    for (int x = left; x < right; ++x) add(x, low);
    for (int y = low; y < high; ++y) add(right, y);
    for (int x = right; x > left; --x) add(x, high);
    for (int y = high; y > low; --y) add(left, y);
    return ring + std::to_string(left) + " " + std::to_string(low) + "))";
  };
  const TestShape moved = in_system(3035);
  // This map has its centre at 10 degrees east and 52 north, so the place opposite is 190 east and
  // 52 south. The first area holds it and has to be refused; the second one is far from the centre
  // too, but does not hold it.
  for (const auto& [text, code] :
       {std::pair{area(150, -70, 210, -30), TQ_NOT_PROJECTED}, {area(20, -40, 60, 0), 0}}) {
    const TestShape from = in_system(4326, text);
    EXPECT_EQ(TqShapeChangeCoordRef(from.get(), moved->coordref, nullptr, moved.get()), code);
  }
}

TEST(Projecting, LeadsLinesOnBeyondTheEdgeOfAMap) {
  // This plane counts from 150 degrees east, and 30 degrees are about 3339585 m on it. The line
  // thus begins at about 179.6 degrees, turns at about 180.5 and comes back, crossing the 180th
  // meridian twice.
  const TestShape line = in_system(3832, "LINESTRING (3300000 0, 3400000 100000, 3300000 200000)"),
                  degrees = in_system(4326), web = in_system(3857);
  double there = 0, here = 0;
  ASSERT_EQ(TqShapeGetLengthLU(line.get(), "km", &here), 0);
  for (const TestShape* target : {&degrees, &web}) {
    const TestShape& moved = *target;
    ASSERT_EQ(TqShapeChangeCoordRef(line.get(), moved->coordref, nullptr, moved.get()), 0);
    ASSERT_EQ(TqShapeGetLengthLU(moved.get(), "km", &there), 0);
    // Both legs together are some 283 km long. If the middle point went to the other side of the
    // map, the length would be off by far more than 3 km.
    EXPECT_NEAR(there, here, 3) << text_of(moved);
  }
}

// A line that went from one side to the other would cross the whole map.
TEST(Projecting, CutsLinesWhereAMapEndsOnTwoSides) {
  // The line crosses 180 degrees on its way out and on its way back, which makes three parts: up
  // to the edge, the tip on the other side, and the rest.
  const TestShape line = in_system(4326, "LINESTRING ZM (170 1 10 0, 190 1 30 20, 170 2 30 40)"),
                  moved = in_system(54009);
  ASSERT_EQ(TqShapeChangeCoordRef(line.get(), moved->coordref, nullptr, moved.get()), 0);
  int32_t parts = 0, rings = 0;
  ASSERT_EQ(TqShapeGetNumParts(moved.get(), &parts, &rings), 0);
  EXPECT_EQ(parts, 3);
  double there = 0, here = 0, least = 0, most = 0;
  ASSERT_EQ(TqShapeGetLengthLU(line.get(), "km", &here), 0);
  ASSERT_EQ(TqShapeGetLengthLU(moved.get(), "km", &there), 0);
  // Lengths change on this map, so a fifth is allowed. A stroke across the whole map would still
  // be many times more than that.
  EXPECT_NEAR(there, here, here / 5);
  ASSERT_EQ(TqShapeGetZRange(moved.get(), 1, &least, &most), 0);
  // The cut lies halfway between 170 and 190, so the first part has to end with the mean of both
  // heights, (10 + 30) / 2 = 20, and likewise with the measure (0 + 20) / 2 = 10.
  EXPECT_EQ(most, 20);
  ASSERT_EQ(TqShapeGetMRange(moved.get(), 1, &least, &most), 0);
  EXPECT_EQ(most, 10);
}

// The lower edge of the shell is a curve there, and the hole lies behind its chord.
TEST(Projecting, RefusesWhatWouldBeAnotherArea) {
  const TestShape from = in_system(
      4326,
      "POLYGON ((0 50, 40 50, 40 60, 0 60, 0 50), (15 50.1, 15 50.6, 25 50.6, 25 50.1, 15 50.1))");
  // The target holds a point beforehand, to show that a refusal leaves it as it was.
  const TestShape moved = in_system(3035, "POINT (7 7)");
  EXPECT_LT(TqShapeChangeCoordRef(from.get(), moved->coordref, nullptr, moved.get()), 0);
  EXPECT_EQ(text_of(moved), "POINT (7 7)");
  // With points on the lower edge the shell follows its curve and the hole lies inside again, so
  // the same shape is accepted and keeps its area.
  ASSERT_EQ(TqsProjectWithEdges(from.get(), moved->coordref, moved.get()), 0);
  EXPECT_NEAR(square_kilometres(moved), square_kilometres(from), square_kilometres(from) * 1e-3);
}

// A window finds the points that lie within it, whatever the map does to its edges.
TEST(Projecting, WindowsHoldTheSamePlaces) {
  const struct {
    GX_ENVELOPE window;  // degrees
    std::vector<int32_t> maps;
  } cases[] = {
      {{5.5, 47, 15.5, 55}, {25832, 3035, 3857, 2154, 4258}},
      {{-30, 30, 50, 75}, {25832, 3035, 3857, 3995}},
      {{-180, -90, 180, 90}, {25832, 3035, 2154, 3857, 3832, 4258, 3460, 32660, 3031}},
      {{-179, -80, 179, 80}, {25832, 3035, 3832, 3031}},
      {{170, -30, 190, -10}, {3460, 3832, 3857, 3031}},
      {{-180, -80, 180, -60}, {3031, 3857, 2193}},
  };
  // A fixed seed gives the same places in each run, so a failure can be repeated.
  std::mt19937 random(4);
  for (const auto& c : cases) {
    const GX_ENVELOPE& w = c.window;
    const TestShape window = in_system(4326);
    GX_ENVELOPE corners = w;
    ASSERT_EQ(TqShapeGenerateRectangle(&corners, window.get()), 0);
    for (const int32_t map : c.maps) {
      const TestShape filter = in_system(map), point = in_system(4326), row = in_system(map);
      ASSERT_EQ(TqsProjectWithEdges(window.get(), filter->coordref, filter.get()), 0)
          << map << " " << w.minx;
      // These bounds are in radians. 1.48 is about 84.8 degrees, which leaves out the surroundings
      // of the poles.
      GX_ENVELOPE places{-M_PI, -1.48, M_PI, 1.48};
      ku_projcs_reach(filter->coordref->coordsys, &places);
      if (map == 3031) places.maxy = -0.1;  // it looks at the South Pole
      std::uniform_real_distribution<double> x(places.minx, places.maxx),
          y(places.miny, places.maxy), little(-0.01, 0.01);
      for (int i = 0; i < 400; ++i) {
        GX_POINT place{x(random) * 180 / M_PI, y(random) * 180 / M_PI};
        // A quarter of the places goes to within 0.01 degrees of the western edge and another
        // quarter to the upper one, since places strewn over the whole map would seldom test an
        // edge.
        if (i % 4 == 1) place.x = w.minx + little(random);
        if (i % 4 == 2) place.y = w.maxy + little(random);
        // A place that was put beside an edge may have left the reach of the map by that, so it is
        // checked again.
        if (place.x * M_PI / 180 < places.minx || place.x * M_PI / 180 > places.maxx ||
            place.y * M_PI / 180 > places.maxy)
          continue;
        // In degrees, about 5.5 metres along a meridian. Edges only approximate their curves, so
        // no answer is demanded for places closer than that.
        constexpr double kNear = 5e-5;
        bool is_within = false,
             is_near = std::abs(place.y - w.miny) < kNear || std::abs(place.y - w.maxy) < kNear;
        // The same place has several longitudes: the window from 170 to 190 holds -175 as 185.
        for (const double x : {place.x - 360, place.x, place.x + 360}) {
          is_within |= x > w.minx && x < w.maxx && place.y > w.miny && place.y < w.maxy;
          is_near |= std::abs(x - w.minx) < kNear || std::abs(x - w.maxx) < kNear;
        }
        if (is_near) continue;
        ASSERT_EQ(TqShapeGeneratePoint(1, &place, nullptr, nullptr, point.get()), 0);
        // A place that cannot be moved to the map is no error here, as long as the window does not
        // hold it.
        if (TqShapeChangeCoordRef(point.get(), row->coordref, nullptr, row.get())) {
          EXPECT_FALSE(is_within) << map << " " << place.x << " " << place.y;
          continue;  // no row can lie there
        }
        EXPECT_EQ(!TqShapeIsDisjoint(filter.get(), row.get()), is_within)
            << map << " " << w.minx << " " << place.x << " " << place.y;
      }
    }
  }
}

// On a web map a pole is infinitely far away.
TEST(Projecting, EndsWhatLeadsToAPoleWithTheMap) {
  const TestShape point = in_system(4326, "POINT (8 -90)");
  for (const char* area : {"POLYGON ((-180 -90, 180 -90, 180 -60, 0 -70, -180 -60, -180 -90))",
                           "POLYGON ((5 -90, 50 -70, 5 -70, 5 -90))"}) {
    const TestShape ice = in_system(4326, area), moved = empty(1, 3857);
    // The grid ends a little beyond the map, whose edges are at about 2.004e7, so the range has a
    // definite lower end for what leads to the pole.
    GX_ENVELOPE range{-2.1e7, -2.1e7, 2.1e7, 2.1e7}, extent{};
    ASSERT_EQ(TqCoordRefSetXYByEnvelope(moved->coordref, &range), 0);
    ASSERT_EQ(TqShapeChangeCoordRef(ice.get(), moved->coordref, nullptr, moved.get()), 0) << area;
    ASSERT_EQ(TqShapeGetExtent(moved.get(), 0, &extent), 0);
    EXPECT_NEAR(extent.miny, -2.1e7, 1);
    // The corners at the pole are moved to the end of the range, neither dropped nor multiplied.
    EXPECT_EQ(moved->num_points, ice->num_points);
    // A point has no other end that could give it a direction, so it is refused instead of being
    // put on the edge.
    EXPECT_EQ(TqShapeChangeCoordRef(point.get(), moved->coordref, nullptr, moved.get()),
              TQ_OUT_OF_RANGE);
  }
}

// Tiles of different sizes leave nothing out between them.
TEST(Projecting, WindowsAreTrueToCentimetres) {
  GX_ENVELOPE corners{5, 47, 10, 51};
  const TestShape window = in_system(4326), point = in_system(4326);
  ASSERT_EQ(TqShapeGenerateRectangle(&corners, window.get()), 0);
  for (const int32_t map : {25832, 3035, 2154}) {
    const TestShape filter = in_system(map), row = in_system(map);
    ASSERT_EQ(TqsProjectWhole(window.get(), filter->coordref, filter.get()), 0) << map;
    // Walks along the lower edge in steps of 0.0155 degrees, a little more than a kilometre, which
    // do not keep in time with points set by halving.
    for (double part = 0.0007; part < 1; part += 0.0031)
      for (const double metres : {-0.06, 0.06}) {
        // A degree of latitude is about 111200 m, so this place lies 6 cm below or above the edge.
        // The window must not hold the first and must hold the second, or neighbouring tiles would
        // share rows or lose them.
        const GX_POINT place{std::lerp(corners.minx, corners.maxx, part),
                             corners.miny + metres / 111200};
        ASSERT_EQ(TqShapeGeneratePoint(1, &place, nullptr, nullptr, point.get()), 0);
        ASSERT_EQ(TqShapeChangeCoordRef(point.get(), row->coordref, nullptr, row.get()), 0);
        EXPECT_EQ(!TqShapeIsDisjoint(filter.get(), row.get()), metres > 0) << map << " " << part;
      }
  }
}

}  // namespace
}  // namespace kob::shape
