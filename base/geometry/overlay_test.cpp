/*
 * Checks the calls that combine, clip, convert, build, buffer and measure shapes. Inputs are
 * written as text, a call is run on them, and the result is compared as text, or by area, length
 * and number of parts where the exact points matter less. Tables of cases try one call with many
 * inputs. The helper shape() works with 1000 units for a whole coordinate, so results are rounded
 * to three decimals, while empty() takes another scale where rounding or the reference itself is
 * tested. The text nil stands for an empty result, and the return code 0 for success.
 */
#include <cmath>

#include "base/geometry/test_shapes.h"

namespace kob::shape {
namespace {

constexpr const char* kSquare = "POLYGON ((0 0, 10 0, 10 10, 0 10, 0 0))";

TEST(Overlay, CombinesTwoShapes) {
  // A null result means that the two types cannot be combined and that the call must say so with
  // its code.
  struct Case {
    decltype(&TqShapeUnion) operation;
    const char *first, *second, *result;
  };
  // In the last case the lines cross at 0.0015, which is one and a half units of 0.001. The
  // crossing becomes (0.002 0.002) and both lines are led through it, which leaves four parts.
  for (const Case& c : {
           // The second polygon reaches beyond the square at the top, right and bottom, so the new
           // corners lie where its side at x 5 meets the borders at y 0 and y 10.
           Case{TqShapeDifference, kSquare, "POLYGON ((5 -1, 15 -1, 15 11, 5 11, 5 -1))",
                "POLYGON ((0 0, 5 0, 5 10, 0 10, 0 0))"},
           Case{TqShapeDifference, kSquare, "POLYGON ((-1 -1, 15 -1, 15 11, -1 11, -1 -1))", "nil"},
           Case{TqShapeDifference, "LINESTRING (-5 5, 15 5)", kSquare,
                "MULTILINESTRING ((-5 5, 0 5), (10 5, 15 5))"},
           Case{TqShapeDifference, kSquare, "POLYGON ((2 2, 4 2, 4 4, 2 4, 2 2))",
                "POLYGON ((0 10, 0 0, 10 0, 10 10, 0 10), (4 2, 2 2, 2 4, 4 4, 4 2))"},
           Case{TqShapeUnion, "POINT (1 1)", "POINT (2 2)", "MULTIPOINT ((1 1), (2 2))"},
           Case{TqShapeUnion, "LINESTRING (0 0, 1 1)", kSquare, nullptr},
           // A crossing that lies between units moves to the next whole one.
           Case{TqShapeUnion, "LINESTRING (0 0, 0.003 0.003)", "LINESTRING (0 0.003, 0.003 0)",
                "MULTILINESTRING ((0 0, 0.002 0.002), (0.002 0.002, 0.003 0.003), (0 0.003, 0.002 "
                "0.002), (0.002 0.002, 0.003 0))"},
       }) {
    const TestShape first = shape(c.first), second = shape(c.second), target = empty();
    const int32_t code = c.operation(first.get(), second.get(), target.get());
    EXPECT_EQ(code, c.result ? 0 : TQ_INCOMPATIBLE_TYPES);
    // After a refusal there is no result to read, and the run in place would expect one too.
    if (!c.result) continue;
    EXPECT_EQ(text_of(target), c.result);
    EXPECT_EQ(TqsShapeVerify(target.get()), 0);
    // In place, too.
    EXPECT_EQ(c.operation(first.get(), second.get(), first.get()), 0);
    EXPECT_EQ(text_of(first), c.result);
  }
}

TEST(Overlay, GivesNewEndsTheHeightsAndMeasuresOfTheirPlace) {
  const TestShape line = shape("LINESTRING ZM (-10 5 0 1, 5 5 30 2, 5 20 30 3)"),
                  square = shape(kSquare), target = empty();
  ASSERT_EQ(TqShapeDifference(line.get(), square.get(), target.get()), 0);
  // The new ends are interpolated along their own segment. At x 0 the first segment has run 10 of
  // its 15, so the height is 30 * 2/3 = 20 and the measure 1 + 2/3 = 1.67. At y 10 the second has
  // run 5 of 15, so the measure is 2 + 1/3 = 2.33 and the height stays 30.
  EXPECT_EQ(text_of(target),
            "MULTILINESTRING ZM ((-10 5 0 1, 0 5 20 1.67), (5 10 30 2.33, 5 20 30 3))");
}

TEST(Overlay, GivesAShapeForEachKindOfTheIntersection) {
  // Made to meet the square in three ways: a tooth from x 6 to 8 reaches down to y 5, the edge
  // from x 8 to 10 runs along the top border, and the corners at x 4 and x 0 just touch it. So an
  // area, a line and points are expected, in this order.
  const TestShape comb = shape(
      "POLYGON ((0 10, 0 20, 10 20, 10 10, 8 10, 8 5, 6 5, 6 10, 5 12, 4 10, 3 12, 2 11, 0 10))");
  const TestShape square = shape(kSquare), rest = empty(), other_rest = empty();
  int32_t count = 0;
  GX_SHAPE** shapes = nullptr;
  ASSERT_EQ(TqShapeIntersect(comb.get(), square.get(), &count, &shapes), 0);
  EXPECT_EQ(texts_of(count, shapes),
            (std::vector<std::string>{"POLYGON ((8 5, 8 10, 6 10, 6 5, 8 5))",
                                      "LINESTRING (8 10, 10 10)", "MULTIPOINT ((4 10), (0 10))"}));
  ASSERT_EQ(TqShapeOverlay(comb.get(), square.get(), &count, rest.get(), &shapes, other_rest.get()),
            0);
  EXPECT_EQ(texts_of(count, shapes).size(), 3u);
  double a = 0, b = 0;
  TqShapeGetArea(rest.get(), 0, &a);
  TqShapeGetArea(comb.get(), 0, &b);
  // The tooth within the square is 2 wide and 5 high, so the rest of the comb has lost an area of
  // 10.
  EXPECT_NEAR(a, b - 10, 1e-9);
  // Neighbours that share a border of three segments but no area. The border has to come back as
  // one line, not as three pieces.
  const TestShape left = shape("POLYGON ((0 0, 5 0, 6 3, 4 6, 5 9, 0 9, 0 0))"),
                  right = shape("POLYGON ((5 0, 9 0, 9 9, 5 9, 4 6, 6 3, 5 0))");
  ASSERT_EQ(TqShapeIntersect(left.get(), right.get(), &count, &shapes), 0);
  EXPECT_EQ(texts_of(count, shapes), std::vector<std::string>{"LINESTRING (5 0, 6 3, 4 6, 5 9)"});
  // Without anything in common the call still succeeds, and it leaves a null list rather than an
  // empty one.
  const TestShape far = shape("POINT (500 500)");
  ASSERT_EQ(TqShapeIntersect(far.get(), square.get(), &count, &shapes), 0);
  EXPECT_EQ(count, 0);
  EXPECT_EQ(shapes, nullptr);
}

TEST(Overlay, ClipsToAWindow) {
  struct Case {
    const char* source;
    // In the order least x, least y, greatest x, greatest y. A window may reach far beyond what
    // the reference can hold, as the one to 1e99 does, or be a single point.
    GX_ENVELOPE window;
    const char* result;
  };
  for (const Case& c :
       {Case{kSquare, {5, 5, 20, 20}, "POLYGON ((5 5, 10 5, 10 10, 5 10, 5 5))"},
        Case{kSquare, {10, 0, 20, 20}, "nil"},  // only a border in common
        Case{kSquare, {-1e9, -1e9, 1e99, 1e99}, "POLYGON ((0 0, 10 0, 10 10, 0 10, 0 0))"},
        Case{"POINT (-1000 -1000)", {-5000, -5000, -2000, -2000}, "nil"},
        Case{"MULTIPOINT ((1 1), (2 2), (3 3))", {2, 2, 3, 3}, "MULTIPOINT ((2 2), (3 3))"},
        Case{"MULTIPOINT ((1 1), (2 2))", {2, 2, 2, 2}, "POINT (2 2)"},
        // Below the range of the reference, with a side on its edge.
        Case{"LINESTRING (-1000 -1000, 0 0)",
             {-1010, -1000, -500, 0},
             "LINESTRING (-1000 -1000, -500 -500)"}}) {
    // The target starts with a point in it, so a result of nil shows that old contents are
    // replaced even if nothing is left.
    const TestShape source = shape(c.source), target = shape("POINT (1 1)");
    EXPECT_EQ(TqShapeClip(source.get(), &c.window, target.get()), 0);
    EXPECT_EQ(text_of(target), c.result);
  }
}

TEST(Overlay, ClippedLinesAreAsSimpleAsTheyAreCalled) {
  // With one unit for a whole coordinate rounding is coarse. The last segment leaves the window at
  // x 12, where y is 9 + 9/11, and has to end on a whole unit. That tilts the segment, which
  // passes close above the start of the line at (7 9).
  const TestShape line = empty(1), target = empty(1);
  ASSERT_EQ(TqShapeFromText(0, "LINESTRING (7 9, 6 6, 3 9, 14 10)", nullptr, line.get()), 0);
  ASSERT_TRUE(TqShapeIsSimpleLine(line.get()));
  const GX_ENVELOPE window{0, 0, 12, 20};
  ASSERT_EQ(TqShapeClip(line.get(), &window, target.get()), 0);
  EXPECT_EQ(TqShapeTest(target.get(), nullptr), 0) << text_of(target);
}

TEST(Derive, BringsTheSourcesReferenceButAPartKeepsItsOwn) {
  // The target has 10 units for a coordinate and the source 1000, so the scale found afterwards
  // tells whose reference was kept. The point (2 2.5) can be written exactly in both.
  const TestShape points = shape("MULTIPOINT ((1 1), (2 2.5))"), target = empty(10);
  // Parts are counted from 1, so this takes the second point.
  ASSERT_EQ(TqShapeGenerateFromPart(points.get(), 2, target.get()), 0);
  EXPECT_EQ(text_of(target), "POINT (2 2.5)");
  EXPECT_EQ(target->coordref->xyunits, 10);
  ASSERT_EQ(TqShapeGenerateConvexHull(points.get(), target.get()), 0);
  EXPECT_EQ(text_of(target), "LINESTRING (1 1, 2 2.5)");
  EXPECT_EQ(target->coordref->xyunits, 1000);
}

TEST(Derive, ChangesTheType) {
  const TestShape area = shape("POLYGON ((0 0, 10 0, 10 10, 0 0), (6 4, 6 2, 4 2, 6 4))");
  const TestShape target = empty();
  ASSERT_EQ(TqShapeAsLine(area.get(), target.get()), 0);
  EXPECT_EQ(text_of(target), "MULTILINESTRING ((0 0, 10 0, 10 10, 0 0), (6 4, 6 2, 4 2, 6 4))");
  EXPECT_TRUE(TqShapeIsLine(target.get()));
  ASSERT_EQ(TqShapeAsPoint(area.get(), target.get()), 0);
  // The point that closes each ring is not repeated: four and four points become three and three.
  EXPECT_EQ(text_of(target), "MULTIPOINT ((0 0), (10 0), (10 10), (6 4), (6 2), (4 2))");
  EXPECT_EQ(TqShapeAsLine(target.get(), target.get()), TQ_INCOMPATIBLE_TYPES);
  const TestShape ring = shape("LINESTRING (0 0, 0 4, 4 4, 0 0)");
  ASSERT_EQ(TqShapeAsPolygon(ring.get(), target.get()), 0);
  // The line runs clockwise, and the polygon made of it has been turned to run counter-clockwise.
  EXPECT_EQ(text_of(target), "POLYGON ((0 0, 4 4, 0 4, 0 0))");
  // Its first and last segments cross at (2 2). The call is refused, and the target must still
  // hold the polygon of the call before.
  const TestShape crossing = shape("LINESTRING (0 0, 4 4, 4 0, 0 4)");
  EXPECT_EQ(TqShapeAsSimpleLine(crossing.get(), target.get()), TQ_SELF_INTERSECTING);
  EXPECT_EQ(text_of(target), "POLYGON ((0 0, 4 4, 0 4, 0 0))");
}

TEST(Derive, BuildsLinesAndAreas) {
  // Two lines meet at (2 2), but with the heights 1 and 2, and the third stands apart. Dissolving
  // joins the two and leaves 2 parts. It leaves 3 if match_mask is 1, for then the heights have to
  // agree, and also if nothing is dissolved.
  const char* kCross = "MULTILINESTRING Z ((0 0 1, 2 2 1), (2 2 2, 3 3 2), (9 9 0, 9 8 0))";
  // Two rings side by side, and one that runs clockwise within the first.
  const char* kRings =
      "MULTILINESTRING ((0 0, 9 0, 9 9, 0 9, 0 0), (9 0, 18 0, 18 9, 9 9, 9 0), (2 2, 2 4, 4 4, 2 "
      "2))";
  // A hole that runs along its shell, and one that meets it in two corners.
  const char* kTouching =
      "MULTILINESTRING ((0 0, 10 0, 10 10, 0 10, 0 0), (0 2, 5 2, 5 8, 0 8, 0 2))";
  // The lens has an area of 30 and touches the shell at two opposite corners, so the 70 that are
  // left fall into two parts.
  const char* kLens =
      "MULTILINESTRING ((0 0, 10 0, 10 10, 0 10, 0 0), (0 0, 5 2, 10 10, 2 5, 0 0))";
  // Open lines that are closed together, with a ring of others within and a handle beside.
  const char* kOpen =
      "MULTILINESTRING ((0 0, 9 0), (9 0, 9 9, 0 9), (0 9, 0 0), (2 2, 4 2, 4 4), (4 4, 2 4, 2 2), "
      "(9 3, 11 3, 11 5, 9 5))";
  // The last segment crosses the first at (1.5 3), which leaves two tails and a loop. Four parts
  // are expected, so the loop is not kept whole.
  const char* kLoop = "LINESTRING (3 0, 0 6, 3 3, -3 3)";
  // The ring crosses itself at (2 2) and forms two triangles with areas of 3 and 12, which run in
  // opposite directions. Both count, hence 15 in 2 parts.
  const char* kBowTie = "LINESTRING (0 0, 6 6, 6 0, 0 3, 0 0)";
  struct Case {
    const char* source;
    int32_t mode, dissolve, match_mask;
    double size;  // length of lines, area of areas
    int32_t parts;
    int32_t code = 0;
  };
  // The rings of kRings measure 81, 81 and 2. The small clockwise one is a hole in the modes that
  // give 160, is passed over in the one that gives 162, and is all that is left in the one that
  // gives 2. For kOpen the 81 are the outer square alone: the ring within takes nothing away and
  // the handle adds nothing.
  for (const Case& c :
       {Case{kCross, TQ_BUILD_SIMPLE_LINES, 1, 0, 3 * M_SQRT2 + 1, 2},
        Case{kCross, TQ_BUILD_SIMPLE_LINES, 1, 1, 3 * M_SQRT2 + 1, 3},
        Case{kCross, TQ_BUILD_SIMPLE_LINES, 0, 0, 3 * M_SQRT2 + 1, 3},
        Case{kLoop, TQ_BUILD_SIMPLE_LINES, 1, 0, 6 + std::hypot(3, 6) + std::hypot(3, 3), 4},
        Case{kRings, TQ_BUILD_FROM_ALL_RINGS, 1, 0, 160, 1},
        Case{kTouching, TQ_BUILD_FROM_ALL_RINGS, 1, 0, 70, 1},
        Case{kLens, TQ_BUILD_FROM_ALL_RINGS, 1, 0, 70, 2},
        Case{kOpen, TQ_BUILD_FROM_ALL_RINGS, 1, 0, 81, 1},
        Case{kBowTie, TQ_BUILD_FROM_CLOCKWISE_RINGS, 1, 0, 15, 2},
        Case{kRings, TQ_BUILD_COUNTER_CLOCKWISE, 1, 0, 160, 1},
        Case{kRings, TQ_BUILD_FROM_COUNTER_CLOCKWISE_RINGS, 1, 0, 162, 1},
        Case{kRings, TQ_BUILD_FROM_CLOCKWISE_RINGS, 0, 0, 2, 1}}) {
    const TestShape source = shape(c.source), target = empty();
    EXPECT_EQ(TqShapeBuild(source.get(), c.mode, c.dissolve, c.match_mask, target.get()), c.code);
    // Mode 1 makes lines and is measured by length, the other modes by area.
    double size = 0;
    int32_t parts = 0;
    (c.mode == 1 ? TqShapeGetLength : TqShapeGetArea)(target.get(), 0, &size);
    TqShapeGetNumParts(target.get(), &parts, nullptr);
    EXPECT_NEAR(size, c.size, 1e-9) << text_of(target);
    EXPECT_EQ(parts, c.parts) << text_of(target);
    EXPECT_EQ(TqShapeTest(target.get(), nullptr), 0) << text_of(target);
  }
  const TestShape rings = shape(kRings);
  // The two squares share the side at x 9, and without dissolving they are not merged but refused.
  // The source is also the target, so the later calls see the same rings only if a refusal leaves
  // them alone.
  for (int32_t mode : {TQ_BUILD_COUNTER_CLOCKWISE, TQ_BUILD_FROM_COUNTER_CLOCKWISE_RINGS}) {
    EXPECT_EQ(TqShapeBuild(rings.get(), mode, 0, 0, rings.get()), TQ_PARTS_OVERLAP) << mode;
  }
  EXPECT_EQ(TqShapeBuild(rings.get(), 6, 0, 0, rings.get()), TQ_BAD_VALUE);
}

TEST(Derive, FiltersPointsThatLieNear) {
  struct Case {
    const char *source, *result;
  };
  // Points nearer than 1 to the last one kept are dropped, while a distance of exactly 1 is enough
  // to stay. The end of a line stays in any case, so 5 gives way to 5.1. The hole is smaller than
  // the distance and vanishes as a whole.
  for (const Case& c :
       {Case{"LINESTRING (0 0, 0.5 0, 1 0, 1.4 0, 5 0, 5.1 0)", "LINESTRING (0 0, 1 0, 5.1 0)"},
        Case{"POLYGON ((0 0, 9 0, 9 0.5, 9 9, 0 0), (8 6, 8 5.5, 7.5 5.5, 8 6))",
             "POLYGON ((0 0, 9 0, 9 9, 0 0))"},
        Case{"MULTIPOINT ((0 0), (0 0.5), (3 3))", "MULTIPOINT ((0 0), (3 3))"}}) {
    const TestShape source = shape(c.source);
    EXPECT_EQ(TqShapeFilterCoordinates(source.get(), 1, source.get()), 0);
    EXPECT_EQ(text_of(source), c.result);
  }
}

TEST(Derive, MakesBuffersAndHulls) {
  const TestShape point = shape("POINT (5 5)"), target = empty();
  double area = 0;
  ASSERT_EQ(TqShapeGenerateBuffer(point.get(), 2, 0, target.get()), 0);
  TqShapeGetArea(target.get(), 0, &area);
  EXPECT_NEAR(area, M_PI * 4, 0.03);
  ASSERT_EQ(TqShapeGenerateBuffer(point.get(), 2, 10, target.get()), 0);
  // The third argument limits the number of points, and 0 sets no such limit. Ten are enough for a
  // coarse circle, but four are refused.
  EXPECT_LE(target->num_points, 10);
  EXPECT_EQ(TqShapeGenerateBuffer(point.get(), 2, 4, target.get()), TQ_TOO_MANY_POINTS);
  EXPECT_EQ(TqShapeGenerateBuffer(point.get(), 2000, 0, target.get()), TQ_CORRIDOR_OUT_OF_RANGE);
  // A negative distance shrinks, and a point has nothing to give, so the result is empty and no
  // error.
  EXPECT_EQ(TqShapeGenerateBuffer(point.get(), -1, 0, target.get()), 0);
  EXPECT_EQ(text_of(target), "nil");

  // Much wider than the ring that it surrounds.
  for (const char* text : {"LINESTRING (0 0, 10 0, 10 1, 0 0)", "LINESTRING (0 0, 9 0, 5 0, 0 0)",
                           "LINESTRING (0 0, 1 1, 1 0, 0 0, 0 1, -1 1, 0 0)"}) {
    const TestShape ring = shape(text);
    ASSERT_EQ(TqShapeGenerateBuffer(ring.get(), 100, 0, target.get()), 0);
    EXPECT_TRUE(TqShapeIsContaining(target.get(), ring.get())) << text;
  }

  // Few points, and more is left of the ring than it seems.
  const std::string ring = "(22 30, 21 19, 9 5.5, 0 3, 13 -0.5, 30 6.5, 34 8.5, 22 30)";
  const TestShape parcel = shape(("POLYGON (" + ring + ")").c_str()),
                  hole = shape(("POLYGON ((-50 -50, 90 -50, 90 90, -50 90, -50 -50), " + ring + ")")
                                   .c_str());
  ASSERT_EQ(TqShapeGenerateBuffer(parcel.get(), -5, 0, target.get()), 0);
  TqShapeGetArea(target.get(), 0, &area);
  EXPECT_NEAR(area, 31, 2);
  // Widening the area around the hole by 5 is the same as shrinking the parcel by 5. About 31 must
  // stay open in the middle, so the parcel is not covered.
  ASSERT_EQ(TqShapeGenerateBuffer(hole.get(), 5, 0, target.get()), 0);
  EXPECT_EQ(TqShapeIsWithin(parcel.get(), target.get()), 0);

  // A circle of 100 km around a place at 60 degrees north.
  const TestShape oslo = empty(1e9, 4326);
  ASSERT_EQ(TqShapeFromText(0, "POINT (10 60)", nullptr, oslo.get()), 0);
  ASSERT_EQ(TqShapeGenerateBufferLU(oslo.get(), "kilometers", 100, 64, 0, target.get()), 0);
  // The variable area receives the distance here, and only after the next check an area again.
  EXPECT_EQ(TqShapeCalculateDistanceLU(oslo.get(), target.get(), "kilometers", &area, 0), 0);
  EXPECT_NEAR(area, 100, 1);
  TqShapeGetAreaLU(target.get(), "kilometers", &area);
  EXPECT_NEAR(area, M_PI * 1e4, 300);  // areas are those on a sphere
  EXPECT_EQ(TqShapeGenerateBufferLU(oslo.get(), "ells", 100, 64, 0, target.get()), TQ_BAD_UNIT);

  // The third point lies inside the triangle of the others, so it disappears together with its
  // height of 9.
  const TestShape cloud = shape("MULTIPOINT Z ((0 0 1), (4 0 2), (2 1 9), (2 4 3))");
  ASSERT_EQ(TqShapeGenerateConvexHull(cloud.get(), target.get()), 0);
  EXPECT_EQ(text_of(target), "POLYGON Z ((0 0 1, 4 0 2, 2 4 3, 0 0 1))");
  const TestShape two = shape("MULTIPOINT ((0 0), (4 0))");
  ASSERT_EQ(TqShapeGenerateConvexHull(two.get(), target.get()), 0);
  EXPECT_EQ(text_of(target), "LINESTRING (0 0, 4 0)");
  // Nothing is left of a shape that is damaged so.
  const TestShape damaged = shape("LINESTRING (0 0, 4 0)");
  // Overwrites all points with the mark that separates parts, so no real coordinate is left to
  // build a hull from.
  std::fill_n(damaged->points, damaged->num_points,
              GX_SYSTEM_POINT{TQ_SEPARATOR_X, TQ_SEPARATOR_Y});
  ASSERT_EQ(TqShapeGenerateConvexHull(damaged.get(), target.get()), 0);
  EXPECT_EQ(text_of(target), "nil");
}

TEST(Route, IsFoundByItsMeasures) {
  // The measure rises from 0 to 10, stays there from x 10 to 20, and falls to 0.07. So a value
  // between is met twice: 5 lies at x 5 and at 20 + 10 * 5 / 9.93 = 25.035. The value 10 is met
  // along a whole stretch and gives a line instead of points.
  const char* kRoad = "LINESTRING M (0 0 0, 10 0 10, 20 0 10, 30 0 0.07)";
  struct Case {
    double from, to;
    std::vector<std::string> found;
  };
  // The bounds may come in either order, as 8 and 4 do, and may lie beyond the measures of the
  // road. A range that meets none of them finds nothing, which is no error.
  for (const Case& c :
       {Case{5, 5, {"MULTIPOINT M ((5 0 5), (25.035 0 5))"}},
        Case{10, 10, {"LINESTRING M (10 0 10, 20 0 10)"}},
        Case{0.07, 0.07, {"MULTIPOINT M ((0.07 0 0.07), (30 0 0.07))"}},
        Case{8, 4, {"MULTILINESTRING M ((4 0 4, 8 0 8), (22.014 0 8, 26.042 0 4))"}},
        Case{9, 99, {"LINESTRING M (9 0 9, 10 0 10, 20 0 10, 21.007 0 9)"}}, Case{11, 99, {}}}) {
    const TestShape road = shape(kRoad);
    int32_t count = 0;
    GX_SHAPE** shapes = nullptr;
    ASSERT_EQ(TqShapeFindBetween(road.get(), c.from, c.to, &count, &shapes), 0);
    EXPECT_EQ(texts_of(count, shapes), c.found) << c.from << ' ' << c.to;
  }
  const TestShape road = shape("LINESTRING M (0 0 0, 10 0 2)"), target = empty();
  // A step of 0.5 in the measure is 2.5 in x here, because the measure grows by 2 over a length of
  // 10.
  ASSERT_EQ(TqShapeInterpolateByMeasures(road.get(), 0.5, target.get()), 0);
  EXPECT_EQ(text_of(target), "LINESTRING M (0 0 0, 2.5 0 0.5, 5 0 1, 7.5 0 1.5, 10 0 2)");
  // A measure that is not a number counts as missing, and one such end is enough for the search to
  // be refused.
  const TestShape gap = shape("LINESTRING M (0 0 0, 10 0 nan)");
  int32_t count = 0;
  GX_SHAPE** shapes = nullptr;
  EXPECT_EQ(TqShapeFindAlong(gap.get(), 1, &count, &shapes), TQ_NO_MEASURES);
}

}  // namespace
}  // namespace kob::shape
