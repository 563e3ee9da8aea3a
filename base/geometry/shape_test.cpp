/*
 * Exercises the shape functions of tq.h from reading and writing text and binary, through
 * validity, measures, relations and curves, to copies and error codes. Shapes come from empty() or
 * shape(), are passed to the function under test, and are judged by the code it returns and often
 * by the text that text_of() reads back. Shape owns them and hands them to TqShapeFree at the end
 * of the scope. The tests share the helpers and kTexts but no shape, so they can run in any order.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <cmath>
#include <cstring>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "base/geometry/tq.h"

namespace {

// Deleter for Shape. unique_ptr does not call it for a null pointer, so a shape that was never
// created needs no extra care.
struct Free {
  void operator()(GX_SHAPE* shape) const { TqShapeFree(shape); }
};
using Shape = std::unique_ptr<GX_SHAPE, Free>;

// Makes a shape without points whose grid begins at -1000 in x and y, with units steps to each
// whole number. With 1000 units the finest step is 0.001, and nothing below -1000 can be stored. Z
// begins at -100 and measures at 0, both in hundredths.
Shape empty(double units = 1000) {
  GX_COORDREF* coordref = nullptr;
  TqCoordRefCreate(&coordref);
  TqCoordRefSetXY(coordref, -1000, -1000, units);
  TqCoordRefSetZ(coordref, -100, 100);
  TqCoordRefSetM(coordref, 0, 100);
  GX_SHAPE* shape = nullptr;
  EXPECT_EQ(TqShapeCreate(coordref, &shape), 0);
  // Freed before the shape is used, so the shape must not lean on this handle; tests reach the
  // reference through the shape's own coordref.
  TqCoordRefFree(coordref);
  return Shape(shape);
}

// A text that cannot be read fails the test and prints the text, yet the shape is still returned,
// so the caller never gets a null pointer from a bad text alone.
Shape shape(const char* text) {
  Shape made = empty();
  EXPECT_EQ(TqShapeFromText(0, text, nullptr, made.get()), 0) << text;
  return made;
}

// Fails the test if the text does not fit into 2000 characters, so it suits small shapes; the
// buffer starts as an empty string and can be returned even then.
std::string text_of(const GX_SHAPE* shape) {
  char text[2000] = "";
  EXPECT_EQ(TqShapeToText(shape, 4, sizeof text, text), 0);
  return text;
}

// Spelled exactly as TqShapeToText writes them, because the round trip compares for equality.
// ShapeMeasures picks the polygon with a hole by its index 5, so a new text belongs at the end.
constexpr const char* kTexts[] = {
    "POINT (1.5 -2.25)",
    "POINT ZM (1 2 3 4)",
    "MULTIPOINT M ((1 2 3), (4 5 6))",
    "LINESTRING Z (0 0 1, 10 0 2, 10 10 3)",
    "MULTILINESTRING ((0 0, 1 1), (2 2, 3 3, 4 0))",
    "POLYGON ((0 0, 10 0, 10 10, 0 10, 0 0), (2 2, 2 4, 4 4, 4 2, 2 2))",
    "MULTIPOLYGON (((0 0, 1 0, 1 1, 0 0)), ((5 5, 9 5, 9 9, 5 5)))",
};

TEST(ShapeForms, TextAndBinaryComeBackAsTheyWere) {
  for (const char* text : kTexts) {
    const Shape original = shape(text), copy = empty();
    EXPECT_EQ(text_of(original.get()), text);
    int32_t size = 0, written = 0, read = 0;
    ASSERT_EQ(TqShapeGetWkbSize(original.get(), &size), 0);
    std::vector<uint8_t> wkb(size);
    // One byte less than the reported size must be refused, which shows that TqShapeGetWkbSize
    // gives the exact need and not merely an upper bound.
    EXPECT_EQ(TqShapeToWkb(original.get(), size - 1, &written, wkb.data()), TQ_BUFFER_TOO_SMALL);
    ASSERT_EQ(TqShapeToWkb(original.get(), size, &written, wkb.data()), 0);
    ASSERT_EQ(TqShapeFromWkbBounded(wkb.data(), size, 0, &read, copy.get()), 0) << text;
    EXPECT_EQ(read, size);
    EXPECT_EQ(text_of(copy.get()), text);
    // Cuts the binary after each possible byte, from nothing at all to one byte short. The buffer
    // itself stays whole, so the reader has to go by the length it is given.
    for (int32_t part = 0; part < size; ++part) {
      EXPECT_NE(TqShapeFromWkbBounded(wkb.data(), part, 0, &read, copy.get()), 0) << text << part;
    }
  }
}

// What SQLite's and PostGIS's functions write for this polygon with a z.
TEST(ShapeForms, BinaryOfOtherProgramsIsRead) {
  // The type word is 0xa0000001: the high bit 0x80000000 says z, 0x20000000 says that an srid
  // follows, and the rest is 1 for a point. The srid takes four bytes, 0x10e6 or 4326, before the
  // coordinates.
  const uint8_t with_bits[] = {0,    0xa0, 0, 0, 1, 0, 0, 0x10, 0xe6,  // big-endian, z, srid 4326
                               0x3f, 0xf0, 0, 0, 0, 0, 0, 0,           // 1
                               0x40, 0,    0, 0, 0, 0, 0, 0,           // 2
                               0x40, 8,    0, 0, 0, 0, 0, 0};          // 3
  const Shape read = empty();
  ASSERT_EQ(TqShapeFromWkbBounded(with_bits, sizeof with_bits, 0, nullptr, read.get()), 0);
  EXPECT_EQ(text_of(read.get()), "POINT Z (1 2 3)");
}

// Whoever checks bytes by the rules must not be led beyond them by a type that has none.
TEST(ShapeForms, BinaryOfUnknownTypesIsRefused) {
  const Shape read = empty();
  for (const uint32_t type : {0u, 7u, 1000u, 4002u, 33002u, 0x01000002u, 0x10000002u}) {
    // The leading 1 announces little-endian, which matches the host order that memcpy writes on
    // such a machine. The type sits at an odd address, hence the copy instead of an assignment.
    uint8_t wkb[64] = {1, 0, 0, 0, 0, 1};
    std::memcpy(wkb + 1, &type, 4);
    EXPECT_EQ(TqShapeFromWkbBounded(wkb, sizeof wkb, 0, nullptr, read.get()), TQ_NO_GEOMETRY_TYPE)
        << type;
  }
}

TEST(ShapeForms, TextsAreReadInEverySpelling) {
  // Keywords may be in any case, with or without a space before the dimension, and three numbers
  // without a Z still make a shape with z.
  for (const char* text :
       {"pointz(1 2 3)", "POINTZ (1 2 3)", "Point Z (1 2 3)", " POINT(1 2 3) "}) {
    EXPECT_EQ(text_of(shape(text).get()), "POINT Z (1 2 3)") << text;
  }
  EXPECT_EQ(text_of(shape("POINT (5e5 1e-3)").get()), "POINT (500000 0.001)");
  EXPECT_EQ(text_of(shape("multilinestringzm ((0 0 1 2, 1 1 3 4), (5 5 5 5, 6 6 6 6))").get()),
            "MULTILINESTRING ZM ((0 0 1 2, 1 1 3 4), (5 5 5 5, 6 6 6 6))");
}

TEST(ShapeForms, BadTextsAreRefused) {
  struct Case {
    const char* text;
    int32_t code;
  };
  // The range follows from the grid: 1e9 becomes (1e9 + 1000) * 1000, about 1e12, and fits, while
  // 1e15 would become about 1e18 and does not. -1001 would lie 1000 steps below zero.
  for (const Case& c :
       {Case{"POINT (1 2", TQ_TEXT_PARENTHESES}, Case{"POINT (1 2))", TQ_TEXT_PARENTHESES},
        Case{"POINT (1)", TQ_TEXT_SYNTAX}, Case{"CIRCLE (1 2)", TQ_TEXT_SYNTAX},
        Case{"POINT (1 2) x", TQ_TEXT_SYNTAX}, Case{"POINTS (1 2)", TQ_TEXT_SYNTAX},
        Case{"POINT (1e9 2)", 0}, Case{"POINT (1e15 2)", TQ_OUT_OF_RANGE},
        Case{"POINT (-1001 2)", TQ_OUT_OF_RANGE}}) {
    // Starts with a point of its own, so that a refused text can be seen to leave the target as it
    // was.
    const Shape target = shape("POINT (7 7)");
    EXPECT_EQ(TqShapeFromText(0, c.text, nullptr, target.get()), c.code) << c.text;
    if (c.code) EXPECT_EQ(text_of(target.get()), "POINT (7 7)");
  }
  const Shape target = empty();
  // With 0 as first argument the text may be of any type used in these tests; 16 asks for one that
  // a point is not.
  EXPECT_EQ(TqShapeFromText(16, "POINT (1 2)", nullptr, target.get()), TQ_TEXT_OF_OTHER_TYPE);
}

TEST(ShapeRules, AreasMustBeValid) {
  struct Case {
    const char* text;
    int32_t code;
  };
  // The two bow ties differ in their signed area. The one through 0 4 has two lobes that cancel to
  // zero, the one through 0 5 has a remainder of 2, and both must be reported as crossing
  // themselves, not as lacking area. A ring that only runs along a line and back, such as 2 1, 3
  // 1, 2 1, does lack area, also as a hole.
  for (const Case& c :
       {Case{"POLYGON ((0 0, 0 4, 4 4, 4 0, 0 0))", 0},  // turned the right way
        Case{"POLYGON ((0 0, 4 0, 4 4))", TQ_TOO_FEW_POINTS},
        Case{"POLYGON ((0 0, 4 0, 4 4, 0 4))", TQ_NOT_CLOSED},
        Case{"POLYGON ((0 0, 4 4, 4 0, 0 4, 0 0))", TQ_SELF_INTERSECTING},
        Case{"POLYGON ((0 0, 4 4, 2 2, 3 3, 0 0))", TQ_SHELL_WITHOUT_AREA},
        Case{"POLYGON ((0 0, 4 0, 4 4, 0 0), (2 1, 3 1, 2 1))", TQ_SHELL_WITHOUT_AREA},
        Case{"POLYGON ((0 0, 4 4, 4 0, 0 5, 0 0))", TQ_SELF_INTERSECTING},
        Case{"POLYGON ((0 0, 4 0, 4 4, 0 0), (9 9, 9 8, 8 8, 9 9))", TQ_HOLE_OUTSIDE_SHELL},
        Case{"MULTIPOLYGON (((0 0, 4 0, 4 4, 0 0)), ((1 0, 5 0, 5 4, 1 0)))", TQ_PARTS_OVERLAP}}) {
    const Shape target = empty();
    EXPECT_EQ(TqShapeFromText(0, c.text, nullptr, target.get()), c.code) << c.text;
  }
  // The text runs clockwise; reading it turns the shell counterclockwise and keeps its first
  // point.
  const Shape turned = shape("POLYGON ((0 0, 0 4, 4 4, 4 0, 0 0))");
  EXPECT_EQ(text_of(turned.get()), "POLYGON ((0 0, 4 0, 4 4, 0 4, 0 0))");
  EXPECT_EQ(TqsShapeVerify(turned.get()), 0);
  // Turns the ring back behind the library's back. It stays closed, since its first and last
  // points are equal, so its direction is all that TqShapeTest can object to.
  std::reverse(turned->points, turned->points + 5);
  EXPECT_EQ(TqShapeTest(turned.get(), nullptr), TQ_NEEDS_REORDERING);
}

TEST(ShapeForms, EmptyMembersAreLeftOut) {
  // One polygon is left in each case, so the result is written as POLYGON and no longer as
  // MULTIPOLYGON.
  for (const char* text : {"MULTIPOLYGON (EMPTY, ((0 0, 1 0, 1 1, 0 0)))",
                           "MULTIPOLYGON ((EMPTY), ((0 0, 1 0, 1 1, 0 0), EMPTY))",
                           "MULTIPOLYGON (((0 0, 1 0, 1 1, 0 0)), EMPTY)"}) {
    EXPECT_EQ(text_of(shape(text).get()), "POLYGON ((0 0, 1 0, 1 1, 0 0))");
  }
  EXPECT_EQ(text_of(shape("MULTIPOINT Z (EMPTY, (1 2 3))").get()), "POINT Z (1 2 3)");
  // With no member left the shape is nil, and reading it still succeeds.
  EXPECT_TRUE(TqShapeIsNil(shape("MULTIPOINT (EMPTY)").get()));
}

TEST(ShapeMeasures, AreMadeFromPartsAndRings) {
  const Shape area = shape(kTexts[5]);
  double value = 0;
  int32_t parts = 0, subparts = 0, count = 0;
  // Part 0 stands for the whole shape. The area is 10 * 10 less the hole's 2 * 2, which is 96; the
  // length counts both rings, 40 + 8 = 48.
  EXPECT_EQ(TqShapeGetArea(area.get(), 0, &value), 0);
  EXPECT_DOUBLE_EQ(value, 96);
  EXPECT_EQ(TqShapeGetLength(area.get(), 0, &value), 0);
  EXPECT_DOUBLE_EQ(value, 48);
  EXPECT_EQ(TqShapeGetNumParts(area.get(), &parts, &subparts), 0);
  EXPECT_EQ(parts, 1);
  EXPECT_EQ(subparts, 2);
  // Parts and subparts count from 1, so this is the hole, with its closing point included.
  EXPECT_EQ(TqShapeGetNumPoints(area.get(), 1, 2, &count), 0);
  EXPECT_EQ(count, 5);
  EXPECT_EQ(TqShapeGetNumPoints(area.get(), 2, 0, &count), TQ_NO_SUCH_PART);

  const Shape lines = shape("MULTILINESTRING Z ((0 0 0, 3 4 12), (5 5 1, 5 6 1))");
  // The first line alone: the root of 3 * 3 + 4 * 4 + 12 * 12 = 169 is 13.
  EXPECT_EQ(TqShapeGet3DLength(lines.get(), 1, &value), 0);
  EXPECT_DOUBLE_EQ(value, 13);
  GX_ENVELOPE extent{};
  EXPECT_EQ(TqShapeGetExtent(lines.get(), 2, &extent), 0);
  EXPECT_EQ(extent.miny, 5);
  double min = 0, max = 0;
  EXPECT_EQ(TqShapeGetZRange(lines.get(), 0, &min, &max), 0);
  EXPECT_EQ(max, 12);
  EXPECT_EQ(TqShapeGetNumPoints(lines.get(), 0, 0, &count), 0);
  EXPECT_EQ(count, 4);

  const Shape degree = empty(1e9);
  // Set on the shape's own reference while it is still empty, before coordinates are read into it.
  TqCoordRefSetById(degree->coordref, 4326);
  ASSERT_EQ(TqShapeFromText(0, "LINESTRING (0 0, 1 0)", nullptr, degree.get()), 0);
  EXPECT_EQ(TqShapeGetLengthLU(degree.get(), "kilometers", &value), 0);
  // One degree along the equator of WGS 84 is 6378137 m * pi / 180, about 111.319 km.
  EXPECT_NEAR(value, 111.319, 0.001);
  EXPECT_EQ(TqShapeGetLengthLU(degree.get(), "ells", &value), TQ_BAD_UNIT);
}

TEST(ShapeRelations, FollowTheMatrix) {
  const Shape square = shape("POLYGON ((0 0, 10 0, 10 10, 0 10, 0 0))");
  struct Case {
    const char* other;
    const char* relations;  // Contains, Within, Touches, Overlaps, cRosses, Disjoint, Equals
  };
  // The letters must stand in the order of the calls below, because found is built up in that
  // order. The square that starts at 10 10 shows that equality goes by the area covered, not by
  // the order of points.
  for (const Case& c :
       {Case{"POINT (5 5)", "C"}, Case{"POINT (0 5)", "T"}, Case{"POINT (20 5)", "D"},
        Case{"LINESTRING (-5 5, 5 5)", "R"}, Case{"POLYGON ((5 5, 15 5, 15 15, 5 15, 5 5))", "O"},
        Case{"POLYGON ((10 10, 0 10, 0 0, 10 0, 10 10))", "CWE"},
        Case{"POLYGON ((-1 -1, 11 -1, 11 11, -1 11, -1 -1))", "W"}}) {
    const Shape other = shape(c.other);
    std::string found;
    if (TqShapeIsContaining(square.get(), other.get())) found += 'C';
    if (TqShapeIsWithin(square.get(), other.get())) found += 'W';
    if (TqShapeIsTouching(square.get(), other.get())) found += 'T';
    if (TqShapeIsOverlapping(square.get(), other.get())) found += 'O';
    if (TqShapeIsCrossing(square.get(), other.get())) found += 'R';
    if (TqShapeIsDisjoint(square.get(), other.get())) found += 'D';
    if (TqShapeIsEqual(square.get(), other.get())) found += 'E';
    EXPECT_EQ(found, c.relations) << c.other;
  }
}

TEST(ShapeRelations, AFilterIsTestedAgainstManyShapes) {
  const Shape window = shape("POLYGON ((0 0, 10 0, 10 10, 0 10, 0 0))");
  TQ_SEARCH search{window.get(), nullptr};
  struct Case {
    const char* text;
    std::vector<int32_t> methods;  // that hold
  };
  // Methods are listed in ascending order, as the loop finds them. A point on an edge holds for 6
  // alone, while one on a corner of the window, 0 0, also holds for 2 and 5.
  for (const Case& c :
       {Case{"POINT (5 5)", {6, 7, 8, 10, 12}}, Case{"POINT (10 5)", {6}},
        Case{"POINT (0 0)", {2, 5, 6}}, Case{"POINT (50 50)", {}},
        Case{"POLYGON ((-9 -9, 19 -9, 19 19, -9 19, -9 -9))", {6, 7, 8, 9, 11, 13}},
        Case{"POLYGON ((10 10, 0 10, 0 0, 10 0, 10 10))", {2, 4, 5, 6, 7, 9, 10, 13, 15}},
        Case{"LINESTRING (-5 5, 5 5)", {3, 5, 6, 7, 8}}}) {
    const Shape tested = shape(c.text);
    std::vector<int32_t> holding;
    for (int32_t method = 2; method <= 15; ++method) {
      if (method == 14) continue;
      // The same search serves all the shapes in turn, and window must outlive it because search
      // keeps a pointer to it.
      const int32_t code = TqsSrchComp(&search, tested.get(), method, nullptr, nullptr);
      if (code == 0) holding.push_back(method);
      // Not being related is a normal answer; any other code is a failure of the call.
      EXPECT_TRUE(code == 0 || code == TQ_NOT_RELATED);
    }
    EXPECT_EQ(holding, c.methods) << c.text;
  }
  TqsSrchFree(&search);
}

TEST(ShapeRelations, TextsAreTidiedAndEvaluated) {
  char* code = nullptr;
  ASSERT_EQ(TqCompareCompile(" t*f**f***  or not ( FF*FF**** )", &code), 0);
  EXPECT_STREQ(code, "T*F**F*** OR NOT (FF*FF****)");
  const Shape a = shape("POINT (1 1)"), b = shape("POINT (2 2)");
  int32_t result = 9;
  // The interiors of two different points do not meet, so the first pattern fails; the second one
  // holds and NOT turns it round, which gives 0. result starts at 9 to show that it is written.
  EXPECT_EQ(TqShapeRelation(a.get(), b.get(), 0, code, &result), 0);
  EXPECT_EQ(result, 0);
  // A point against itself has meeting interiors and nothing outside the other, so the first
  // pattern holds and OR gives 1.
  EXPECT_EQ(TqShapeRelation(a.get(), a.get(), 0, code, &result), 0);
  EXPECT_EQ(result, 1);
  TqCodeFree(code);
  for (const char* bad : {"", "T*F", "T*F**F*** AND", "(T*F**F***", "NOT"}) {
    EXPECT_EQ(TqCompareCompile(bad, &code), TQ_RELATION_SYNTAX) << bad;
  }
}

TEST(ShapeCurves, KeepTheirParameters) {
  const Shape circle = empty();
  const GX_KOBPOINT center{5, 6, 7, 8};
  ASSERT_EQ(TqShapeGenerateCircleZM(&center, 2.5, 100, 1, 0, circle.get()), 0);
  GX_KOBPOINT back{};
  double radius = 0, area = 0;
  // has_z and has_m start with the opposite of what is expected, so both must be written.
  int32_t count = 0, has_z = 0, has_m = 1;
  ASSERT_EQ(TqShapeGetCircle(circle.get(), &back, &radius, &count, &has_z, &has_m), 0);
  EXPECT_EQ(back.z, 7);
  EXPECT_EQ(radius, 2.5);
  EXPECT_EQ(count, 100);
  EXPECT_TRUE(has_z && !has_m);
  EXPECT_EQ(TqsShapeGetNumParametricPts(circle.get()), circle->num_points);
  TqShapeGetArea(circle.get(), 0, &area);
  // The outline is a polygon inside the circle. With 100 corners it falls about 0.013 short of the
  // true area, within the tolerance.
  EXPECT_NEAR(area, M_PI * 2.5 * 2.5, 0.02);
  EXPECT_EQ(TqsShapeVerify(circle.get()), 0);

  ASSERT_EQ(TqsShapeRemoveParametricPts(circle.get()), 0);
  EXPECT_EQ(circle->points, nullptr);
  // The points were dropped above, so they have to be made from the parameters again before the
  // shape can become a plain area.
  ASSERT_EQ(TqsShapeMakeNonParametric(circle.get()), 0);
  EXPECT_EQ(TqsShapeVerify(circle.get()), 0);
  // Z is stored in steps of the grid: (7 + 100) * 100 = 10700.
  EXPECT_EQ(circle->z[0], 10700);

  const GX_POINT corner{0, 0};
  ASSERT_EQ(TqShapeGenerateWedge(&corner, 0, 90, 4, 2, 60, circle.get()), 0);
  TqShapeGetArea(circle.get(), 0, &area);
  // A quarter of the ring between radius 2 and 4: pi * (16 - 4) / 4 = 3 pi.
  EXPECT_NEAR(area, M_PI * 3, 0.02);
  EXPECT_EQ(TqsParametricShapeXDRBufferSize(circle->parametric), 60);
  EXPECT_EQ(TqShapeGenerateWedge(&corner, 0, 90, 1, 2, 60, circle.get()), TQ_BAD_RADIUS);
}

TEST(ShapeCurves, AreRefusedWhereTheyLeaveTheRange) {
  const Shape curve = shape("POINT (1 2)");
  // Both centers lie 2 above the lower limit of -1000. A radius of 3 therefore reaches -1001 and
  // is refused, while a radius of 2 ends exactly on the limit and is accepted.
  const GX_POINT left{-998, 0}, low{0, -998};
  EXPECT_EQ(TqShapeGenerateCircle(&left, 3, 61, curve.get()), TQ_OUT_OF_RANGE);
  char reason[200] = "";
  TqsGetReason(GXE_COORDINATE_OUT_OF_RANGE, reason, sizeof reason);
  // Compares just the first 33 characters, so the limits that follow may be worded freely.
  EXPECT_EQ(std::string(reason).substr(0, 33), "x is -1001; the reference keeps -");
  EXPECT_EQ(TqShapeGenerateEllipse(&low, 1, 3, 0, 60, curve.get()), TQ_OUT_OF_RANGE);
  // This wedge opens to the left and reaches -1001. The same wedge turned to the right, from -90
  // to 90, gets no further left than its center and fits.
  EXPECT_EQ(TqShapeGenerateWedge(&left, 90, 270, 3, 1, 60, curve.get()), TQ_OUT_OF_RANGE);
  EXPECT_EQ(text_of(curve.get()), "POINT (1 2)");
  EXPECT_EQ(TqShapeGenerateWedge(&left, -90, 90, 3, 1, 60, curve.get()), 0);
  EXPECT_EQ(TqShapeGenerateCircle(&left, 2, 60, curve.get()), 0);
}

// A curve that was read from a store has no points until somebody asks for them.
TEST(ShapeCurves, GiveTheirPointsToSeveralThreadsAtOnce) {
  const Shape circle = empty();
  const GX_KOBPOINT center{5, 6, 7, 8};
  ASSERT_EQ(TqShapeGenerateCircleZM(&center, 2.5, 1000, 1, 1, circle.get()), 0);
  for (int round = 0; round < 50; ++round) {
    // Takes the points away in each round, so that the four threads all find none and have to get
    // them made at the same time.
    ASSERT_EQ(TqsShapeRemoveParametricPts(circle.get()), 0);
    std::atomic<int> ready{0};
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i) {
      threads.emplace_back([&] {
        // Holds each thread until all four are running; without it the first could be done before
        // the last has started.
        for (++ready; ready < 4;) std::this_thread::yield();
        double area = 0;
        EXPECT_EQ(TqShapeGetArea(circle.get(), 0, &area), 0);
        EXPECT_NEAR(area, M_PI * 2.5 * 2.5, 0.02);
      });
    }
    // Joined within the round, because the threads refer to ready and the next round changes the
    // circle.
    for (std::thread& thread : threads) thread.join();
  }
}

TEST(ShapeCurves, WedgesRunOnceAtMost) {
  const Shape wedge = empty();
  const GX_POINT center{0, 0};
  struct Case {
    double start, end, inner, turns;
  };
  // The angle swept is taken modulo 360. From 10 to 460 are 450 degrees, which leaves 90 or a
  // quarter turn; from 300 to -300 are -600, which leaves 120 or a third. Equal angles and a
  // difference of 360 both mean a full turn.
  for (const Case& c : {Case{0, 360, 2, 1}, Case{90, 90, 0, 1}, Case{10, 460, 2, 0.25},
                        Case{300, -300, 0, 1.0 / 3}, Case{-90, 180, 2, 0.75}}) {
    ASSERT_EQ(TqShapeGenerateWedge(&center, c.start, c.end, 4, c.inner, 200, wedge.get()), 0);
    double area = 0;
    TqShapeGetArea(wedge.get(), 0, &area);
    EXPECT_NEAR(area, M_PI * (16 - c.inner * c.inner) * c.turns, 0.05) << c.start << " " << c.end;
    EXPECT_EQ(TqShapeTest(wedge.get(), nullptr), 0) << c.start << " " << c.end;
  }
}

TEST(ShapeRecords, CopiesAreWholeAndReadOnlyShapesStay) {
  const Shape source = shape("POLYGON Z ((0 0 1, 4 0 2, 4 4 3, 0 0 1))"), target = empty();
  source->feature_id = 77;
  // Set before copying, to show that a read-only shape can be the source and that its copy can
  // still be changed.
  ASSERT_EQ(TqShapeSetReadOnly(source.get()), 0);
  ASSERT_EQ(TqShapeDuplicate(source.get(), target.get()), 0);
  EXPECT_EQ(target->feature_id, 77);
  EXPECT_EQ(text_of(target.get()), text_of(source.get()));
  EXPECT_FALSE(TqShapeIsReadOnly(target.get()));
  EXPECT_EQ(TqShapeMakeNil(source.get()), TQ_READ_ONLY);
  EXPECT_EQ(TqShapeMakeNil(target.get()), 0);
  EXPECT_TRUE(TqShapeIsNil(target.get()));
  EXPECT_EQ(TqShapeMakeNil(nullptr), TQ_NULL_SHAPE);

  // No array of the target is left over from what it held before.
  ASSERT_EQ(TqsShapeMemcpy(target.get(), shape("POINT Z (1 2 3)").get()), 0);
  ASSERT_EQ(TqsShapeMemcpy(target.get(), empty().get()), 0);
  EXPECT_FALSE(TqShapeIs3D(target.get()));
  const Shape circle = empty(), point = shape("POINT ZM (1 2 3 4)");
  const GX_POINT center{5, 5};
  ASSERT_EQ(TqShapeGenerateCircle(&center, 2, 100, circle.get()), 0);
  ASSERT_EQ(TqsShapeRemoveParametricPts(circle.get()), 0);
  // The circle has no points of its own at this moment, and the target still has z and m from
  // before. These must go, and the points are made when the text is asked for.
  ASSERT_EQ(TqsShapeMemcpy(point.get(), circle.get()), 0);
  EXPECT_FALSE(TqShapeIs3D(point.get()));
  EXPECT_EQ(text_of(point.get()).substr(0, 9), "POLYGON (");

  // Lives on the stack, so it is released with TqsShapeFree and not through Shape. It starts
  // zeroed, with no arrays to be taken for its own.
  GX_SHAPE raw{};
  ASSERT_EQ(TqsShapeDuplicate(source.get(), &raw), 0);
  EXPECT_EQ(raw.num_points, 4);
  TqsShapeFree(&raw);
}

TEST(Shape, CodesBecomeStatuses) {
  // The codes 5, -2000 and -2066 share the status -1; -2000 and -2001 lie next to each other but
  // must be told apart.
  const int32_t cases[][2] = {{0, 0},        {5, -1},       {-2000, -1},
                              {-2001, -134}, {-2018, -999}, {-2051, -1017},
                              {-2064, -667}, {-2066, -1},   {-2999, -83}};
  for (const auto& c : cases) EXPECT_EQ(GXS_map_shape_error_to_kob(c[0]), c[1]) << c[0];
}

}  // namespace
