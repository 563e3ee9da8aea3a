/*
 * Checks the library's calls from outside, through shapes that are read from text and written back
 * as text for comparison. The first two tests run tables of edits on fresh shapes, one takes
 * broken areas through repair, and the last three send bytes, curve parameters and texts of random
 * content into the readers. No test shares a shape with another. The random ones start from fixed
 * seeds, so that a failure comes again at the next run.
 */
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <functional>
#include <random>

#include "base/geometry/test_shapes.h"

namespace kob::shape {
namespace {

// A point with a place but no measure. NAN stands for "not given", so an edit finds its vertex
// without asking for a measure.
GX_KOBPOINT at(double x, double y) {
  return {x, y, 0, NAN};
}

// Each case reads its source anew, runs one edit and compares both the code and the text. A path
// is named by three points in a row, in either direction: a, b, c takes b out of the line, and d,
// c, b takes out c. But a, d, c is no path there, since an open line has no edge from d to a.
TEST(Edit, ChangesPointsPartsAndPaths) {
  // Serves both as an extension and as an island. As a ring it is open and runs counterclockwise;
  // the expected hole, (5 1, 6 2, 6 1, 5 1), is closed and runs the other way.
  const GX_KOBPOINT added[] = {at(5, 1), at(6, 1), at(6, 2)};
  // The corners a to d are the vertices of kLine and kArea in their order. No source has a vertex
  // at f, so deleting it must fail.
  const GX_KOBPOINT a = at(0, 0), b = at(9, 0), c = at(9, 9), d = at(0, 9), e = at(1, 1),
                    f = at(5, 5);
  const char* kLine = "LINESTRING (0 0, 9 0, 9 9, 0 9)";
  const char* kArea = "POLYGON ((0 0, 9 0, 9 9, 0 9, 0 0))";
  struct Case {
    const char* source;
    // The edits hold the points above by reference. That is sound because the table lives only as
    // long as the loop, and the points outlive it.
    std::function<int32_t(GX_SHAPE*)> edit;
    const char* result;  // null: as it was
    int32_t code = 0;
  };
  for (const Case& t : {
           Case{kLine, [&](auto* s) { return TqShapeDeletePoint(s, &b); },
                "LINESTRING (0 0, 9 9, 0 9)"},
           Case{kLine, [&](auto* s) { return TqShapeDeletePoint(s, &f); }, nullptr,
                TQ_NO_SUCH_POINT},
           Case{kArea, [&](auto* s) { return TqShapeDeletePoint(s, &a); },
                "POLYGON ((9 0, 9 9, 0 9, 9 0))"},
           Case{"MULTIPOINT ((0 0), (1 1), (2 2))",
                [&](auto* s) { return TqShapeDeletePoint(s, &e); }, "MULTIPOINT ((0 0), (2 2))"},
           Case{"POINT (1 1)", [&](auto* s) { return TqShapeDeletePoint(s, &e); }, "nil"},
           Case{"LINESTRING (0 0, 1 1)", [&](auto* s) { return TqShapeDeletePoint(s, &e); },
                nullptr, TQ_TOO_FEW_POINTS},
           Case{kArea, [&](auto* s) { return TqShapeMovePoint(s, &a, &e); },
                "POLYGON ((1 1, 9 0, 9 9, 0 9, 1 1))"},
           Case{kLine, [&](auto* s) { return TqShapeDeletePath(s, &a, &b, &c); },
                "LINESTRING (0 0, 9 9, 0 9)"},
           Case{kLine, [&](auto* s) { return TqShapeDeletePath(s, &d, &c, &b); },
                "LINESTRING (0 0, 9 0, 0 9)"},
           Case{kLine, [&](auto* s) { return TqShapeDeletePath(s, &a, &d, &c); }, nullptr,
                TQ_NO_SUCH_PATH},
           // Round the corner where the ring is closed, and against its direction.
           Case{kArea, [&](auto* s) { return TqShapeChangePath(s, &b, &a, &d, &e, 1); },
                "POLYGON ((9 0, 9 9, 0 9, 1 1, 9 0))"},
           Case{kLine, [&](auto* s) { return TqShapeReplacePathWithArc(s, &a, &b, &c, 9, 2); },
                "LINESTRING (0 0, 6.364 2.636, 9 9, 0 9)"},
           // The heights are the line's, whatever the points say.
           Case{"LINESTRING Z (0 0 1, 9 0 5, 9 9 3)",
                [&](auto* s) { return TqShapeReplacePathWithArc(s, &a, &b, &c, 9, 2); },
                "LINESTRING Z (0 0 1, 6.364 2.636 2, 9 9 3)"},
           Case{"LINESTRING (-999 0, -1000 5, -999 10)",
                [&](auto* s) {
                  // The ends are 10 apart, so a radius of 5 gives a half circle around (-999, 5).
                  // Four pieces put a vertex at its westernmost place, (-1004, 5), farther out
                  // than any vertex of the source. The edit must be refused as a whole. In the
                  // cases before, two pieces of radius 9 around (0, 9) give one vertex between the
                  // ends: 9 * cos 45° = 6.364 and 9 - 6.364 = 2.636.
                  const auto from = at(-999, 0), by = at(-1000, 5), to = at(-999, 10);
                  return TqShapeReplacePathWithArc(s, &from, &by, &to, 5, 4);
                },
                nullptr, TQ_OUT_OF_RANGE},
           Case{kLine, [&](auto* s) { return TqShapeReplacePathWithArc(s, &a, &b, &c, 2, 2); },
                nullptr, TQ_BAD_RADIUS},
           Case{"LINESTRING (5 0, 0 0)",
                [&](auto* s) {
                  // The end named here is the line's first point, so the new points go before it
                  // and appear in reverse: the last one added becomes the new beginning.
                  const auto end = at(5, 0);
                  return TqShapeExtendLine(s, &end, added, 3);
                },
                "LINESTRING (6 2, 6 1, 5 1, 5 0, 0 0)"},
           Case{kLine, [&](auto* s) { return TqShapeExtendLine(s, &b, added, 3); }, nullptr,
                TQ_BAD_END_POINT},
           Case{kArea, [&](auto* s) { return TqShapeAddIsland(s, added, 3); },
                "POLYGON ((0 0, 9 0, 9 9, 0 9, 0 0), (5 1, 6 2, 6 1, 5 1))"},
           Case{"POLYGON ((0 0, 1 0, 1 1, 0 0))",
                [&](auto* s) { return TqShapeAddIsland(s, added, 3); }, nullptr,
                TQ_HOLE_OUTSIDE_SHELL},
           Case{"POLYGON ((0 0, 9 0, 9 9, 0 9, 0 0), (5 1, 6 2, 6 1, 5 1))",
                [&](auto* s) {
                  // Lies within the triangle of the island, not on a vertex: at x = 5.9 the island
                  // reaches from y = 1 to y = 1.9.
                  const GX_POINT p{5.9, 1.5};
                  return TqShapeDeleteIsland(s, &p);
                },
                kArea},
           Case{"MULTIPOINT ((0 0), (1 1))", [&](auto* s) { return TqShapeDeletePart(s, 1); },
                "POINT (1 1)"},
           Case{"POINT (7 7)",
                [&](auto* s) { return TqShapeInsertPart(shape("POINT (1 1)").get(), 1, s); },
                "MULTIPOINT ((1 1), (7 7))"},
           Case{"POINT (7 7)",
                [&](auto* s) { return TqShapeReplacePart(shape("POINT (1 1)").get(), 2, s); },
                nullptr, TQ_NO_SUCH_PART},
           Case{"POINT (7 7)",
                [&](auto* s) { return TqShapeAddPart(shape("POINT Z (1 1 1)").get(), s, 1); },
                nullptr, TQ_INCOMPATIBLE_TYPES},
       }) {
    const TestShape edited = shape(t.source);
    EXPECT_EQ(t.edit(edited.get()), t.code) << t.source;
    // A refused edit must leave the shape untouched, hence the comparison with the source. For
    // this a source has to be spelled just as text_of writes it, down to spaces and the brackets
    // of each point.
    EXPECT_EQ(text_of(edited), t.result ? t.result : t.source);
  }
}

// Where a line passes one place twice, x and y do not tell which vertex is meant. The measure
// decides if it is given, else the height; if neither fits, the first vertex at the place is
// taken.
TEST(Edit, KnowsTheVertexOfACrossingByItsMeasure) {
  // Comes through (10, 0) twice: with height 1 at measure 10, and with height 2 at measure 50.
  constexpr const char* kRoad =
      "LINESTRING ZM (0 0 1 0, 10 0 1 10, 20 0 1 20, 20 10 1 30, 10 10 1 40, 10 0 2 50, 10 -10 1 "
      "60)";
  // Closed by its place only, as its ends have the measures 0 and 34. Deleting the end at 34
  // leaves an open line. Moving it takes the first point along to (11, 1), which keeps its measure
  // 0 while the last one gets 51.
  constexpr const char* kRing = "LINESTRING M (0 0 0, 10 0 10, 10 10 20, 0 0 34)";
  struct Case {
    const char* source;
    GX_KOBPOINT from;
    const char *deleted, *moved;  // to (11, 1), with the height 3 and the measure 51
  };
  for (const Case& c : {
           Case{
               kRoad,
               {10, 0, 0, 50},
               "LINESTRING ZM (0 0 1 0, 10 0 1 10, 20 0 1 20, 20 10 1 30, 10 10 1 40, 10 -10 1 60)",
               "LINESTRING ZM (0 0 1 0, 10 0 1 10, 20 0 1 20, 20 10 1 30, 10 10 1 40, 11 1 3 51, "
               "10 -10 1 60)"},
           Case{
               kRoad,
               {10, 0, 2, NAN},
               "LINESTRING ZM (0 0 1 0, 10 0 1 10, 20 0 1 20, 20 10 1 30, 10 10 1 40, 10 -10 1 60)",
               "LINESTRING ZM (0 0 1 0, 10 0 1 10, 20 0 1 20, 20 10 1 30, 10 10 1 40, 11 1 3 51, "
               "10 -10 1 60)"},
           Case{
               kRoad,
               {10, 0, 0, NAN},
               "LINESTRING ZM (0 0 1 0, 20 0 1 20, 20 10 1 30, 10 10 1 40, 10 0 2 50, 10 -10 1 60)",
               "LINESTRING ZM (0 0 1 0, 11 1 3 51, 20 0 1 20, 20 10 1 30, 10 10 1 40, 10 0 2 50, "
               "10 -10 1 60)"},
           // A ring stays closed, and its other end keeps its measure.
           Case{kRing,
                {0, 0, 0, 34},
                "LINESTRING M (0 0 0, 10 0 10, 10 10 20)",
                "LINESTRING M (11 1 0, 10 0 10, 10 10 20, 11 1 51)"},
       }) {
    // Two copies, because deleting changes the shape and the move needs the vertex still there.
    const TestShape deleted = shape(c.source), moved = shape(c.source);
    EXPECT_EQ(TqShapeDeletePoint(deleted.get(), &c.from), 0);
    EXPECT_EQ(text_of(deleted), c.deleted);
    const GX_KOBPOINT to{11, 1, 3, 51};
    EXPECT_EQ(TqShapeMovePoint(moved.get(), &c.from, &to), 0);
    EXPECT_EQ(text_of(moved), c.moved);
  }
}

TEST(Repair, LeavesAValidShape) {
  const TestShape target = empty(), good = shape("POLYGON ((0 0, 4 0, 4 4, 0 0))");
  EXPECT_EQ(TqShapeRepair(good.get(), target.get()), TQ_NO_CHANGE);
  // A bow tie, as a careless program writes it.
  const TestShape tie = shape("POLYGON ((0 0, 4 0, 4 4, 0 4, 0 0))");
  // Exchanging the last two corners in place makes the edges from (4, 0) to (0, 4) and from (4, 4)
  // to (0, 0) cross at (2, 2). What remains after the repair are two triangles with base 4 and
  // height 2, so the area is 4 + 4 = 8.
  std::swap(tie->points[2], tie->points[3]);
  tie->feature_id = 5;
  EXPECT_EQ(TqShapeTest(tie.get(), nullptr), TQ_SELF_INTERSECTING);
  ASSERT_EQ(TqShapeRepair(tie.get(), target.get()), 0);
  EXPECT_EQ(TqsShapeVerify(target.get()), 0);
  EXPECT_EQ(target->feature_id, 5);
  double area = 0;
  TqShapeGetArea(target.get(), 0, &area);
  EXPECT_DOUBLE_EQ(area, 8);
  // Flattens the ring onto one height, in the whole units of the stored points. Nothing with an
  // area is left to repair.
  for (int i = 0; i < 5; ++i) tie->points[i].y = 7;
  EXPECT_EQ(TqShapeRepair(tie.get(), target.get()), TQ_NO_AREA);
  tie->points[1].x = -16325548649217989;  // as damaged bytes may have it
  // All points still have the same y, yet the range is what gets reported, not the missing area.
  EXPECT_EQ(TqShapeRepair(tie.get(), target.get()), TQ_OUT_OF_RANGE);
}

TEST(BinaryForm, ComesBackAndDamagedBytesAreRefused) {
  const TestShape circle = empty(), copy = empty();
  const GX_POINT center{5, 5};
  ASSERT_EQ(TqShapeGenerateCircle(&center, 2, 40, circle.get()), 0);
  const TestShape lines = shape("MULTILINESTRING ZM ((0 0 1 2, 1 1 3 nan), (2 2 5 6, 3 4 7 8))");
  std::mt19937 random(7);
  for (const GX_SHAPE* original : {circle.get(), lines.get()}) {
    int32_t size = 0, written = 0, read = 0;
    ASSERT_EQ(TqShapeGetBinarySize(original, &size), 0);
    std::vector<uint8_t> bytes(size);
    // One byte less than the size asked for has to be refused, which shows that the size is exact
    // and not just enough.
    EXPECT_EQ(TqShapeToBinary(original, size - 1, &written, bytes.data()), TQ_BUFFER_TOO_SMALL);
    ASSERT_EQ(TqShapeToBinary(original, size, &written, bytes.data()), 0);
    ASSERT_EQ(TqShapeFromBinaryEx(bytes.data(), &read, copy.get(), 0, 1, 0), 0);
    EXPECT_EQ(read, size);
    EXPECT_EQ(text_of(copy), text_of(original));
    EXPECT_EQ(TqShapeIsParametric(copy.get()), TqShapeIsParametric(original));
    for (int i = 0; i < 3000; ++i) {
      std::vector<uint8_t> damaged = bytes;
      // Not the number of a curve's points: any is good, and a large one only takes long.
      const size_t place = random() % damaged.size();
      if (original == circle.get() && place >= 16 && place < 20) continue;
      // The new byte may equal the old one or give another valid shape, so no code is expected
      // below. The test only asks that each call comes back, with the last argument taking both
      // values in turn.
      damaged[place] = static_cast<uint8_t>(random());
      TqShapeFromBinaryEx(damaged.data(), &read, copy.get(), 0, 1, i % 2);
    }
  }
}

TEST(OutsideForms, CurvesOfAPeerMayHoldAnything) {
  std::mt19937_64 random(3);
  // Counts through the kinds by their numbers. Whatever is neither circle nor ellipse is taken for
  // a wedge below, so a new kind in this range needs its own branch.
  for (uint32_t type = GX_PARAMETRIC_CIRCLE; type <= GX_PARAMETRIC_WEDGE; ++type) {
    for (int i = 0; i < 300; ++i) {
      const TestShape curve = empty();
      curve->parametric = static_cast<PARAMETRIC_SHAPE*>(std::malloc(sizeof(PARAMETRIC_SHAPE)));
      uint64_t words[sizeof(PARAMETRIC_SHAPE) / 8];
      // Every third round uses extremes only. Read as integers the two patterns are the largest
      // and the smallest; read as doubles they are a NaN and negative zero.
      for (uint64_t& word : words) word = i % 3 ? random() : random() % 2 ? INT64_MAX : 1ull << 63;
      std::memcpy(curve->parametric, words, sizeof words);
      curve->parametric->type = type;
      int32_t& count = type == GX_PARAMETRIC_CIRCLE    ? curve->parametric->circle.num_pts
                       : type == GX_PARAMETRIC_ELLIPSE ? curve->parametric->ellipse.num_pts
                                                       : curve->parametric->wedge.num_pts;
      // From -10 to 89, so that none and fewer than none occur too. It is set after the copy,
      // which would overwrite it, and keeps the curves small.
      count = static_cast<int32_t>(random() % 100) - 10;
      curve->parametric_flags = GX_SHAPE_IS_PARAMETRIC;
      curve->entity_type = GX_AREA;
      EXPECT_EQ(TqsParametricNvelop(curve.get()), 0);
      EXPECT_EQ(TqsShapeMakeNonParametric(curve.get()), 0);
      EXPECT_GE(curve->envelope.minx, 0);
    }
  }
}

// Whatever comes out, it is a code or a shape that keeps the rules.
TEST(OutsideForms, DamagedOnesDoNoHarm) {
  const char* kTexts[] = {"POINT ZM (1 2 3 4)", "MULTIPOINT M ((1 2 3), (4 5 6))",
                          "MULTILINESTRING Z ((0 0 1, 1 1 2), (2 2 3, 3 3 4))",
                          "MULTIPOLYGON (((0 0, 9 0, 9 9, 0 0), (5 1, 6 2, 6 1, 5 1)), ((20 20, 21 "
                          "20, 21 21, 20 20)))"};
  std::mt19937 random(11);
  const TestShape target = empty();
  for (const char* text : kTexts) {
    const TestShape original = shape(text);
    int32_t size = 0;
    ASSERT_EQ(TqShapeGetWkbSize(original.get(), &size), 0);
    std::vector<uint8_t> wkb(size);
    ASSERT_EQ(TqShapeToWkb(original.get(), size, &size, wkb.data()), 0);
    for (int i = 0; i < 4000; ++i) {
      std::vector<uint8_t> damaged = wkb;
      std::string damaged_text = text;
      // Makes one to four changes in each form, since i % 4 counts down to 0 inclusive.
      for (int change = i % 4; change >= 0; --change) {
        damaged[random() % damaged.size()] = static_cast<uint8_t>(random());
        // Draws from the 15 characters that such texts are made of, so that many damaged ones get
        // past the first word. The terminating null is not among them, and c_str() therefore hands
        // over the whole text.
        damaged_text[random() % damaged_text.size()] = "(), 019.e-+naZM"[random() % 15];
      }
      // Cuts off up to two bytes as well. The reader is told the shortened length and must not
      // rely on the counts within.
      damaged.resize(damaged.size() - random() % 3);
      if (TqShapeFromWkbBounded(damaged.data(), static_cast<int32_t>(damaged.size()), 0, nullptr,
                                target.get()) == 0) {
        EXPECT_EQ(TqsShapeVerify(target.get()), 0);
      }
      if (TqShapeFromText(0, damaged_text.c_str(), nullptr, target.get()) == 0) {
        EXPECT_EQ(TqsShapeVerify(target.get()), 0) << damaged_text;
      }
    }
  }
}

}  // namespace
}  // namespace kob::shape
