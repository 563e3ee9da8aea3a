// What goes straight down: shafts and drill holes, and steps in the border of an area.
#include <gmock/gmock.h>

#include <cmath>
#include <random>

#include "base/geometry/geometry.h"
#include "base/geometry/test_shapes.h"

namespace kob::shape {
namespace {

// Checks that lines with a vertical stretch, which has no length in the plan, keep it through
// reading, cutting, overlay, joining, editing and thinning. Two fixed lines serve many of the
// tests: a lone shaft, and a gallery that runs along y = 0 and drops by 80 at x = 50. Most results
// are compared as text, so the order of points, heights and measures counts as well. Relations are
// the exception: there a shaft has to behave as a point. At the end random lines are cut and
// joined, and their length in space shows whether a shaft was lost or came twice.
constexpr const char *kShaft = "LINESTRING Z (5 5 0, 5 5 -80)",
                     *kGallery = "LINESTRING ZM (0 0 0 0, 50 0 0 50, 50 0 -80 130, 100 0 -80 180)";

double length_of(const GX_SHAPE* shape) {
  double length = 0;
  // The length in space counts the vertical stretches, which a length in the plan would take as 0.
  EXPECT_EQ(TqShapeGet3DLength(shape, 0, &length), 0);
  return length;
}

TEST(Shafts, AreLinesUnlessAllPointsAreOnePlace) {
  for (const char* text : {kShaft, kGallery, "LINESTRING Z (5 5 0, 5 5 -80, 5 5 -20)",
                           "MULTILINESTRING Z ((5 5 0, 5 5 -80), (0 0 0, 9 0 0), (5 5 0, 5 5 9))"})
    EXPECT_EQ(text_of(shape(text)), text);
  // Points that differ in nothing but their measure are still one place, and one such part is
  // enough to refuse a shape of several lines.
  const TestShape target = empty();
  for (const char* text :
       {"LINESTRING (5 5, 5 5)", "LINESTRING Z (5 5 1, 5 5 1)", "LINESTRING M (5 5 1, 5 5 2)",
        "MULTILINESTRING Z ((0 0 0, 0 9 0), (5 5 1, 5 5 1))"})
    EXPECT_EQ(TqShapeFromText(0, text, nullptr, target.get()), TQ_TOO_FEW_POINTS) << text;
  // Files whose lines are mended lose nothing but what is no line.
  const PlanePoints points{
      {{0, 0}, {0, 9}, {5, 5}, {5, 5}, {7, 7}, {7, 7}}, {0, 0, 0, -80, 1, 1}, {}, {0, 2, 4}, {}};
  // The parts begin at points 0, 2 and 4. The second has heights 0 and -80 and stays as a shaft;
  // the third is twice the same place at height 1 and goes.
  ASSERT_EQ(build_repaired(GX_LINE, points, TQ_TOO_FEW_POINTS, target.get()), 0);
  EXPECT_EQ(text_of(target), "MULTILINESTRING Z ((0 0 0, 0 9 0), (5 5 0, 5 5 -80))");
}

TEST(Shafts, AreCutByMeasures) {
  const TestShape gallery = shape(kGallery);
  int32_t count = 0;
  GX_SHAPE** shapes = nullptr;
  // Along the shaft the measure runs from 50 to 130 while the height falls from 0 to -80. Measure
  // 60 is therefore at height -10 and measure 120 at -70, both at the same place in the plan.
  ASSERT_EQ(TqShapeFindBetween(gallery.get(), 60, 120, &count, &shapes), 0);
  EXPECT_EQ(texts_of(count, shapes),
            std::vector<std::string>{"LINESTRING ZM (50 0 -10 60, 50 0 -70 120)"});
  ASSERT_EQ(TqShapeFindAlong(gallery.get(), 60, &count, &shapes), 0);
  EXPECT_EQ(texts_of(count, shapes), std::vector<std::string>{"POINT ZM (50 0 -10 60)"});
}

using Combine = int32_t (*)(const GX_SHAPE*, const GX_SHAPE*, GX_SHAPE*);

// Gives the intersection the same signature as the other operations, so that it fits into the
// table of cases. It hands on the first shape found, or a nil shape when there is none.
int32_t intersect(const GX_SHAPE* first, const GX_SHAPE* second, GX_SHAPE* target) {
  int32_t count = 0;
  GX_SHAPE** shapes = nullptr;
  int32_t code = TqShapeIntersect(first, second, &count, &shapes);
  if (!code) code = count ? TqShapeDuplicate(shapes[0], target) : TqShapeMakeNil(target);
  // The array is freed after a failure too; a null array is allowed there.
  TqShapeFreeArray(count, shapes);
  return code;
}

// Only the extent of the window is used, so the result equals an intersection just for upright
// rectangles such as kArea.
int32_t clip(const GX_SHAPE* source, const GX_SHAPE* window, GX_SHAPE* target) {
  GX_ENVELOPE box{};
  const int32_t code = TqShapeGetExtent(window, 0, &box);
  return code ? code : TqShapeClip(source, &box, target);
}

TEST(Shafts, StayInWhatTwoShapesGive) {
  // In the plan kArea takes in the place of the shaft, while kBeside begins at x = 60 and cuts the
  // gallery behind it. kBackwards is the gallery from its other end without measures, and
  // kCrossing passes over the shaft at another height.
  constexpr const char *kArea = "POLYGON ((20 -9, 80 -9, 80 9, 20 9, 20 -9))",
                       *kBeside = "POLYGON ((60 -9, 80 -9, 80 9, 60 9, 60 -9))",
                       *kBackwards = "LINESTRING Z (100 0 -80, 50 0 -80, 50 0 0, 0 0 0)",
                       *kCrossing = "LINESTRING Z (50 -9 7, 50 9 7)",
                       *kSplit =
                           "MULTILINESTRING ZM ((0 0 0 0, 50 0 0 50, 50 0 -80 130), (50 0 -80 "
                           "130, 100 0 -80 180))";
  struct Case {
    const char *first, *second;
    Combine combine;
    const char* result;
  };
  // Up to the shaft the measure equals x, and behind it is 80 more. So a cut at x = 20 has measure
  // 20, one at 60 has 140 and one at 80 has 160; other numbers would show that the shaft was
  // skipped or counted twice.
  for (const Case& c : {
           Case{kGallery, kArea, intersect,
                "LINESTRING ZM (20 0 0 20, 50 0 0 50, 50 0 -80 130, 80 0 -80 160)"},
           Case{kArea, kBackwards, intersect, "LINESTRING Z (80 0 -80, 50 0 -80, 50 0 0, 20 0 0)"},
           Case{kGallery, kArea, clip,
                "LINESTRING ZM (20 0 0 20, 50 0 0 50, 50 0 -80 130, 80 0 -80 160)"},
           Case{kGallery, kBeside, TqShapeDifference,
                "MULTILINESTRING ZM ((0 0 0 0, 50 0 0 50, 50 0 -80 130, 60 0 -80 140), (80 0 -80 "
                "160, 100 0 -80 180))"},
           Case{kGallery, kArea, TqShapeDifference,
                "MULTILINESTRING ZM ((0 0 0 0, 20 0 0 20), (80 0 -80 160, 100 0 -80 180))"},
           Case{kGallery, kGallery, intersect, kSplit},
           Case{kGallery, kGallery, TqShapeDifference, "nil"},
           // Another gallery that passes there has nothing of the shaft but a point.
           Case{kGallery, kCrossing, TqShapeDifference, kSplit},
           Case{kGallery, kCrossing, intersect, "POINT ZM (50 0 0 50)"},
           Case{kShaft, "POLYGON ((0 0, 9 0, 9 9, 0 9, 0 0))", intersect, kShaft},
           Case{kShaft, "POLYGON ((0 0, 9 0, 9 9, 0 9, 0 0))", TqShapeDifference, "nil"},
           Case{kShaft, kArea, intersect, "nil"},
           Case{kShaft, kArea, TqShapeDifference, kShaft},
           Case{kShaft, kShaft, intersect, kShaft},
           Case{kShaft, kShaft, TqShapeSymmetricalDifference, "nil"},
           Case{kShaft, "LINESTRING Z (0 0 0, 9 0 0)", TqShapeUnion,
                "MULTILINESTRING Z ((0 0 0, 9 0 0), (5 5 0, 5 5 -80))"},
       }) {
    const TestShape first = shape(c.first), second = shape(c.second), target = empty();
    ASSERT_EQ(c.combine(first.get(), second.get(), target.get()), 0);
    EXPECT_EQ(text_of(target), c.result) << c.first << " and " << c.second;
  }
}

TEST(Shafts, JoinLinesThatMeetThere) {
  // The second line ends at the top of the shaft. Top and foot are the same place in the plan, so
  // the height has to decide where the lines are joined: the result must go down the shaft before
  // it turns to 9 0.
  const TestShape lines = shape("MULTILINESTRING Z ((0 0 0, 0 0 -9, 9 0 -9), (0 9 0, 0 0 0))"),
                  target = empty();
  ASSERT_EQ(TqShapeBuild(lines.get(), TQ_BUILD_SIMPLE_LINES, 1, 0, target.get()), 0);
  EXPECT_EQ(text_of(target), "LINESTRING Z (0 9 0, 0 0 0, 0 0 -9, 9 0 -9)");
}

TEST(Shafts, AreEditedAndThinned) {
  // The points have no measures, hence NAN. Top and foot differ in height alone, and the calls
  // below must find the right one by it.
  const GX_KOBPOINT top{5, 5, 0, NAN}, foot{5, 5, -80, NAN}, beside{5, 6, -80, NAN},
      off{9, 5, 0, NAN};
  const TestShape shaft = shape(kShaft), target = empty();
  ASSERT_EQ(TqShapeMovePoint(shaft.get(), &foot, &beside), 0);
  EXPECT_EQ(text_of(shaft), "LINESTRING Z (5 5 0, 5 6 -80)");
  ASSERT_EQ(TqShapeMovePoint(shaft.get(), &beside, &foot), 0);
  // The new point comes before the top, at the beginning of the line; the next extension starts
  // from the foot and comes at the end.
  ASSERT_EQ(TqShapeExtendLine(shaft.get(), &top, &off, 1), 0);
  EXPECT_EQ(text_of(shaft), "LINESTRING Z (9 5 0, 5 5 0, 5 5 -80)");
  ASSERT_EQ(TqShapeExtendLine(shaft.get(), &foot, &beside, 1), 0);
  // All four points stay, though in the plan the last step is just 1 long and the shaft has no
  // length.
  ASSERT_EQ(TqShapeFilterCoordinates(shaft.get(), 2, target.get()), 0);
  EXPECT_EQ(text_of(target), "LINESTRING Z (9 5 0, 5 5 0, 5 5 -80, 5 6 -80)");
}

TEST(Shafts, StepsOfBordersStay) {
  // At 0 0 the border rises from 0 to 5. The text puts this corner at both ends of the ring, where
  // the step is split between its first and last points.
  const TestShape step = shape("POLYGON Z ((0 0 0, 0 0 5, 10 0 5, 10 10 0, 0 10 0, 0 0 0))"),
                  window = shape("POLYGON ((-5 -5, 5 -5, 5 5, -5 5, -5 -5))"), target = empty();
  // Where a ring begins and ends nothing could be told from that.
  EXPECT_EQ(text_of(step), "POLYGON Z ((10 0 5, 10 10 0, 0 10 0, 0 0 0, 0 0 5, 10 0 5))");
  // The same square as the window above, so that clip and overlay have to agree. It cuts the edge
  // at height 0 in 0 5 and the edge at height 5 in 5 0, with the step between them.
  const GX_ENVELOPE box{-5, -5, 5, 5};
  ASSERT_EQ(TqShapeClip(step.get(), &box, target.get()), 0);
  // The test looks for a piece of the text because the ring may begin at another corner.
  EXPECT_THAT(text_of(target), testing::HasSubstr("0 5 0, 0 0 0, 0 0 5, 5 0 5"));
  ASSERT_EQ(intersect(step.get(), window.get(), target.get()), 0);
  EXPECT_THAT(text_of(target), testing::HasSubstr("0 5 0, 0 0 0, 0 0 5, 5 0 5"));
  EXPECT_EQ(TqShapeTest(target.get(), nullptr), 0);
}

// The intersection matrix, and the answers of all search methods.
std::string relation(const char* first, const char* second) {
  const TestShape a = shape(first), b = shape(second);
  int32_t dimensions[3][3], mask = 0;
  EXPECT_EQ(TqShapeFindRelation(a.get(), b.get(), dimensions, &mask), 0);
  // The string holds the mask, the nine cells and one sign for each method, so a single comparison
  // covers them all and a failure shows which one differs.
  std::string answers = std::to_string(mask) + ' ';
  for (const auto& row : dimensions)
    for (const int32_t cell : row) answers += cell < 0 ? 'F' : static_cast<char>('0' + cell);
  TQ_SEARCH search{a.get(), nullptr};
  for (int32_t method = TQ_SM_CP; method <= TQ_SM_IDENTICAL; ++method)
    answers += TqsSrchComp(&search, b.get(), method, &mask, dimensions) == 0 ? '+' : '-';
  TqsSrchFree(&search);
  return answers;
}

TEST(Shafts, ArePointsInThePlan) {
  constexpr const char* kPoint = "POINT Z (5 5 0)";
  // The point 5 5 lies inside the first area, on the edge of the second, at a corner of the third
  // and outside the fourth. The lines pass through it, end there, bend there or miss it.
  for (const char* other :
       {"POLYGON ((0 0, 20 0, 0 20, 0 0))", "POLYGON ((0 0, 10 0, 0 10, 0 0))",
        "POLYGON ((5 5, 9 0, 9 9, 5 5))", "POLYGON ((0 0, 4 0, 0 40, 0 0))",
        "LINESTRING (0 0, 9 9)", "LINESTRING (0 0, 5 5)", "LINESTRING (0 0, 5 5, 9 0)",
        "LINESTRING (0 0, 0 9)", "MULTIPOINT ((5 5), (7 7))", kPoint}) {
    EXPECT_EQ(relation(kShaft, other), relation(kPoint, other)) << other;
    EXPECT_EQ(relation(other, kShaft), relation(other, kPoint)) << other;
  }
  EXPECT_EQ(relation(kShaft, kShaft), relation(kPoint, kPoint));
  // Beside lines that have a length.
  constexpr const char* kBoth = "MULTILINESTRING Z ((5 5 0, 5 5 -80), (20 0 0, 20 9 0))";
  // The shaft is inside the area and counts as a point, hence 0 in the first cell; the line at x =
  // 20 is outside. The shaft has no ends that count as border, so the fourth cell stays F.
  EXPECT_THAT(relation(kBoth, "POLYGON ((0 0, 9 0, 9 9, 0 9, 0 0))"),
              testing::HasSubstr(" 0F1FF0212"));
  // Now the line is inside with both ends on the border, and the shaft is what lies outside: 0 in
  // the third cell.
  EXPECT_THAT(relation(kBoth, "POLYGON ((10 0, 30 0, 30 9, 10 9, 10 0))"),
              testing::HasSubstr(" 1F0F0F212"));
}

// A gallery with shafts between its levels, and a drill hole beside it.
std::string mine(std::mt19937& random) {
  // Hardly ever in line with others, where a result has each place once.
  const auto place = [&] {
    return std::to_string(random() % 100) + '.' + std::to_string(random() % 1000);
  };
  // The drill hole at 50 50 is the same in each round and lies inside the area that cuts the lines
  // below.
  std::string text = "MULTILINESTRING Z ((50 50 0, 50 50 -90), (";
  for (int corner = 0; corner < 8; ++corner) {
    const std::string at = place() + ' ' + place();
    text += (corner > 0 ? ", " : "") + at + " 0";
    // Adds up to two more points at the same place in the plan. Their depths are independent, so
    // the second may lie above the first and the line goes back up over itself.
    for (size_t steps = random() % 3; steps > 0; --steps) text += ", " + at + " -" + place();
  }
  return text + "))";
}

TEST(Shafts, AreNeitherLostNorDoubled) {
  std::mt19937 random(5);
  const TestShape inside = empty(), outside = empty();
  for (int round = 0; round < 300; ++round) {
    const std::string text = mine(random);
    const TestShape lines = shape(text.c_str()),
                    area = shape("POLYGON ((10 20, 50 10, 80 90, 60 50, 20 60, 10 20))");
    const double length = length_of(lines.get());
    ASSERT_EQ(intersect(lines.get(), area.get(), inside.get()), 0);
    ASSERT_EQ(TqShapeDifference(lines.get(), area.get(), outside.get()), 0);
    // What lies inside and outside must add up to the whole. The allowance of 0.5 is for rounding
    // at the cuts; a shaft that was lost or came twice would usually differ by more.
    ASSERT_NEAR(length_of(inside.get()) + length_of(outside.get()), length, 0.5) << text;
    // A union with itself must give each stretch once, and the joining below may change the order
    // of the lines but not their length.
    ASSERT_EQ(TqShapeUnion(lines.get(), lines.get(), outside.get()), 0);
    ASSERT_NEAR(length_of(outside.get()), length, 0.5) << text;
    ASSERT_EQ(TqShapeBuild(lines.get(), TQ_BUILD_SIMPLE_LINES, 1, 0, outside.get()), 0);
    ASSERT_NEAR(length_of(outside.get()), length, 0.5) << text;
  }
}

}  // namespace
}  // namespace kob::shape
