// The search methods answer most shapes by short cuts. Here all of them stand beside full matrices.
#include <random>

#include "base/geometry/geos.h"
#include "base/geometry/test_shapes.h"

namespace kob::shape {
namespace {

// Checks the search methods, the relation functions, the intersection matrix and clipping against
// answers found in a slower way or written out by hand. Random shapes come from a fixed seed and
// lie on a grid of 0 to 6, so that shared corners and edges are frequent; texts that cannot be
// made into a shape are dropped, and the last pass may give a few more than count. The function
// holds works out the expected answer from a full matrix, and the tests compare it with what the
// library says for pairs of these shapes. The other tests use fixed shapes whose results can be
// followed on paper.
std::vector<TestShape> random_shapes(int count) {
  std::mt19937 random(4);
  std::uniform_int_distribution<int> place(0, 6), corners(2, 7);
  std::vector<TestShape> shapes;
  while (static_cast<int>(shapes.size()) < count) {
    std::string ring;
    const int size = corners(random);
    std::string first;
    for (int i = 0; i < size; ++i) {
      const std::string at = std::to_string(place(random)) + " " + std::to_string(place(random));
      if (i == 0) first = at;
      ring += (i ? ", " : "") + at;
    }
    for (const std::string& text :
         {"LINESTRING (" + ring + ")", "POLYGON ((" + ring + ", " + first + "))",
          "POLYGON ((-1 -1, 7 -1, 7 7, -1 7, -1 -1), (" + ring + ", " + first + "))",
          "POLYGON ((0 0, 6 0, 6 6, 0 6, 0 0), (" + ring + ", " + first + "))",
          "MULTIPOLYGON (((3 -3, 9 3, 3 9, 3 -3)), ((" + ring + ", " + first + ")))",
          "MULTIPOINT (" + ring + ")"}) {
      TestShape made = empty(1);
      if (TqShapeFromText(0, text.c_str(), nullptr, made.get()) == 0)
        shapes.push_back(std::move(made));
    }
  }
  return shapes;
}

bool holds(int32_t method, const GX_SHAPE& f, const GX_SHAPE& s) {
  // Both shapes are moved by the offset of the first. With an offset of their own they would no
  // longer lie as they do to each other.
  const GX_SYSTEM_POINT offset = geos::offset_of(f);
  const geos::Geometry a = geos::make(f, offset), b = geos::make(s, offset);
  const geos::Geometry a_lines = geos::linework(f, offset), b_lines = geos::linework(s, offset);
  const geos::Matrix m = geos::relate(a.get(), b.get());
  const geos::Matrix lines = geos::relate(a_lines.get(), b_lines.get());
  switch (method) {
    case TQ_SM_COMMON:
      // This asks the matrix of the lines, not of the areas: a 1 in the first cell means that the
      // borders run along each other for a stretch, while a common point gives 0.
      return lines.cells[0] == '1';
    case TQ_SM_ET_OR_AI:
      // The four cells of interiors and borders are F when the shapes have no point in common, so
      // the answer is the opposite of that match.
      return !m.matches("FF*FF****");
    case TQ_SM_AI:
      return m.matches("T********");
    case TQ_SM_AI_NO_ET:
      return m.matches("T***F****");
    case TQ_SM_PC:
      // The third and sixth cells are what f has outside s. Both F means that f lies within s; the
      // SC patterns ask the same of s with the seventh and eighth cells.
      return m.matches("T*F**F***");
    case TQ_SM_SC:
      return m.matches("T*****FF*");
    case TQ_SM_PC_NO_ET:
      // The NO_ET methods add an F in the fifth cell: the borders may not even touch.
      return m.matches("T*F*FF***");
    case TQ_SM_SC_NO_ET:
      return m.matches("T***F*FF*");
    default:
      return m.matches("T*F**FFF*");
  }
}

TEST(Search, AnswersAsTheMatrixDoes) {
  const std::vector<TestShape> shapes = random_shapes(50);
  for (const TestShape& filter : shapes) {
    // Point shapes are left out as filters but still take part as tested shapes below.
    if (!TqShapeIsPolygon(filter.get()) && !TqShapeIsLine(filter.get()) &&
        !TqShapeIsSimpleLine(filter.get())) {
      continue;
    }
    // One search serves for all shapes and methods of its filter, so an answer must not depend on
    // the calls before it.
    TQ_SEARCH search{filter.get(), nullptr};
    for (const TestShape& tested : shapes) {
      for (const int32_t method : {TQ_SM_COMMON, TQ_SM_ET_OR_AI, TQ_SM_AI, TQ_SM_AI_NO_ET, TQ_SM_PC,
                                   TQ_SM_SC, TQ_SM_PC_NO_ET, TQ_SM_SC_NO_ET, TQ_SM_IDENTICAL}) {
        EXPECT_EQ(TqsSrchComp(&search, tested.get(), method, nullptr, nullptr) == 0,
                  holds(method, *filter, *tested))
            << method << " " << text_of(filter) << " " << text_of(tested);
      }
    }
    TqsSrchFree(&search);
  }
}

// A curve that was read from a store has no points yet.
TEST(Search, CurvesThatAreOnlyDescribedAreSearchedByTheirPoints) {
  const TestShape square = shape("POLYGON ((0 0, 40 0, 40 40, 0 40, 0 0))"), circle = empty();
  const GX_POINT center{20, 20};
  ASSERT_EQ(TqShapeGenerateCircle(&center, 10, 40, circle.get()), 0);
  for (const auto& [filter, tested, method] :
       {std::tuple{square.get(), circle.get(), TQ_SM_SC}, {circle.get(), square.get(), TQ_SM_PC}}) {
    // Taken away again in each round, because a call that needs the points may have put them back
    // into the circle, as check_source does.
    ASSERT_EQ(TqsShapeRemoveParametricPts(circle.get()), 0);
    TQ_SEARCH search{filter, nullptr};
    EXPECT_EQ(TqsSrchComp(&search, tested, method, nullptr, nullptr), 0);
    // The circle lies wholly inside the square, so the borders share no stretch whichever of the
    // two is the filter.
    EXPECT_EQ(TqsSrchComp(&search, tested, TQ_SM_COMMON, nullptr, nullptr), TQ_NOT_RELATED);
    TqsSrchFree(&search);
  }
}

TEST(Search, RelationsAnswerAsTheMatrixDoes) {
  const std::vector<TestShape> shapes = random_shapes(50);
  for (const TestShape& a : shapes) {
    for (const TestShape& b : shapes) {
      // The answers are compared as numbers, so a yes has to be exactly 1. Here point shapes stand
      // on both sides too.
      EXPECT_EQ(TqShapeIsContaining(a.get(), b.get()), holds(TQ_SM_SC, *a, *b));
      EXPECT_EQ(TqShapeIsWithin(a.get(), b.get()), holds(TQ_SM_PC, *a, *b));
      EXPECT_EQ(TqShapeIsEqual(a.get(), b.get()), holds(TQ_SM_IDENTICAL, *a, *b));
    }
  }
}

// A line leaves the area, or comes into it, where it crosses the border, but not where a hole or
// another part touches the border at that place.
TEST(Search, CrossesBordersAtPlacesWhereTheyAreTouched) {
  const char* const hole = "POLYGON ((0 0, 10 0, 10 10, 0 10, 0 0), (5 0, 7 5, 3 5, 5 0))";
  const char* const parts =
      "MULTIPOLYGON (((0 0, 10 0, 10 10, 0 10, 0 0)), ((5 0, 3 -5, 7 -5, 5 0)))";
  // The first line passes 5 0 and goes straight into the hole, so it has no interior point in the
  // area: F in the first cell. The third also passes 5 0, but slantwise beside the hole, and ends
  // inside. The fourth goes from one part into the other through their common point and is nowhere
  // outside, hence the F in the third cell.
  const struct {
    const char *line, *area, *matrix;
  } cases[] = {{"LINESTRING (5 -3, 5 3)", hole, "F01FF0212"},
               {"LINESTRING (5 -3, 5 7)", hole, "1010F0212"},
               {"LINESTRING (4 -1, 6 1)", hole, "1010F0212"},
               {"LINESTRING (5 -3, 5 3)", parts, "10F0FF212"},
               {"LINESTRING (4 -1, 6 1)", parts, "1010F0212"}};
  for (const auto& c : cases) {
    SCOPED_TRACE(std::string(c.line) + c.area);
    const TestShape line = shape(c.line), area = shape(c.area);
    int32_t dimensions[3][3], mask = 0;
    ASSERT_EQ(TqShapeFindRelation(line.get(), area.get(), dimensions, &mask), 0);
    std::string matrix;
    for (const auto& row : dimensions)
      for (const int32_t cell : row) matrix += cell < 0 ? 'F' : static_cast<char>('0' + cell);
    EXPECT_EQ(matrix, c.matrix);
  }
}

TEST(Search, ClipsByTheEnvelopeWhereItIsEnough) {
  const TestShape area = shape("POLYGON Z ((0 0 1, 4 0 2, 4 4 3, 0 0 1))"), target = empty();
  // The first window ends exactly at the envelope of the area, which must come back with its
  // heights and order of points. The second begins at 4.5, beyond the largest x of 4, and leaves
  // nothing.
  for (const auto& [window, text] :
       {std::pair{GX_ENVELOPE{0, 0, 4, 4}, "POLYGON Z ((0 0 1, 4 0 2, 4 4 3, 0 0 1))"},
        std::pair{GX_ENVELOPE{4.5, 0, 9, 9}, "nil"}}) {
    ASSERT_EQ(TqShapeClip(area.get(), &window, target.get()), 0);
    EXPECT_EQ(text_of(target), text);
  }
}

// Areas are cut ring by ring where that is enough. The overlay with the same window is slower, but
// knows all cases.
TEST(Search, ClipsAsTheOverlayDoes) {
  for (const TestShape& area : random_shapes(200)) {
    if (!TqShapeIsPolygon(area.get())) continue;
    for (const GX_ENVELOPE& w : {GX_ENVELOPE{1, 1, 5, 4}, GX_ENVELOPE{3, 0, 8, 9}}) {
      const TestShape window = empty(1), clipped = empty(1), common = empty(1);
      ASSERT_EQ(TqShapeGenerateRectangle(&w, window.get()), 0);
      ASSERT_EQ(TqShapeClip(area.get(), &w, clipped.get()), 0);
      EXPECT_EQ(TqShapeTest(clipped.get(), nullptr), 0) << text_of(clipped);
      // What lies in one and not in the other is but rounding.
      int32_t count = 0;
      GX_SHAPE** shapes = nullptr;
      ASSERT_EQ(TqShapeIntersect(area.get(), window.get(), &count, &shapes), 0);
      double expected = 0, found = 0, border = 0;
      // The overlay may give several shapes where the clip gives one, so their areas are summed
      // before they are compared.
      for (int32_t i = 0; i < count; ++i) {
        double size = 0;
        TqShapeGetArea(shapes[i], 0, &size);
        expected += size;
      }
      TqShapeFreeArray(count, shapes);
      TqShapeGetArea(clipped.get(), 0, &found);
      TqShapeGetLength(area.get(), 0, &border);
      // The allowance grows with the border, since rounded corners shift the edges between them: a
      // plain square of 6 by 6 has a border of 24 and may differ by 12.
      EXPECT_NEAR(found, expected, border / 2) << text_of(area);
    }
  }
}

}  // namespace
}  // namespace kob::shape
