/*
 * Checks that areas keep their size and stay valid when their rings repeat points, begin anywhere
 * or are rounded to coarse units. Hand-written cases come first, with known areas and ring
 * lengths. Then RandomAreas makes stars, list() writes them with varying starts and repetitions,
 * and each goes into a shape in three ways whose areas must agree. The last tests cover what
 * rounding or moving a point does to a shape, and that a refused change leaves the target as it
 * was.
 */
#include <cmath>
#include <random>

#include "base/geometry/geometry.h"
#include "base/geometry/test_shapes.h"

namespace kob::shape {
namespace {

using Ring = std::vector<GX_POINT>;  // open

// The precision is raised because fine units need it: a coordinate of 70 at 1e9 units is 7e10,
// more than 32 bits can hold.
TestShape with_units(double units) {
  TestShape made = empty(units);
  TqCoordRefSetPrecision(made->coordref, 64);
  return made;
}

double area_of(const TestShape& shape) {
  double area = 0;
  EXPECT_EQ(TqShapeGetArea(shape.get(), 0, &area), 0);
  return area;
}

// Twice the first point is common, and rounding makes more of it.
TEST(Rings, KeepTheirAreaWhenTheFirstPointIsRepeated) {
  struct Case {
    const char* text;
    double area;
  };
  // The third area is half of 9 x 9, so 40.5; its point at 1.0001 lies on an edge and changes
  // nothing. The fourth is the same triangle less a hole of 4, which gives 36.5.
  for (const Case& c :
       {Case{"POLYGON ((0 0, 0 0, 10 0, 10 10, 0 10, 0 0))", 100},
        Case{"POLYGON ((0 0, 10 0, 10 10, 0 10, 0 0, 0 0))", 100},
        Case{"POLYGON ((1 1, 1.0001 1, 10 1, 10 10, 1 1))", 40.5},
        Case{"POLYGON ((0 0, 9 0, 9 9, 0 0, 0 0), (0 0, 0 0, 8 1, 8 2, 0 0))", 36.5}}) {
    const TestShape made = shape(c.text), listed = empty();
    EXPECT_DOUBLE_EQ(area_of(made), c.area) << c.text;
    EXPECT_EQ(TqShapeTest(made.get(), nullptr), 0);
  }
}

// Stores have rings that repeat their first point, and readers must find where each one ends.
TEST(Rings, AreFoundInPointsThatRepeatTheFirstOne) {
  // Gives the number of points in each ring found, so "5 4 " means a ring of five and then one of
  // four.
  const auto rings = [](std::vector<GX_SYSTEM_POINT> xy) {
    Points points;
    points.xy = std::move(xy);
    std::string found;
    for_each_ring(borrow(points, GX_AREA), {0, static_cast<int32_t>(points.size())},
                  [&](Range ring) { found += std::to_string(ring.count) + " "; });
    return found;
  };
  const GX_SYSTEM_POINT p{0, 0}, a{9, 0}, b{9, 9}, c{8, 1}, d{8, 2}, q{5, 3};
  EXPECT_EQ(rings({p, p, a, b, p}), "5 ");
  // Coming back to p after a alone encloses nothing, so the ring goes on to the later p and takes
  // the repetition at its end too.
  EXPECT_EQ(rings({p, a, p, a, b, p, p}), "7 ");
  // The second p in the middle belongs to the first ring, because the next one closes at q.
  EXPECT_EQ(rings({p, a, b, p, p, q, c, d, q}), "5 4 ");
  EXPECT_EQ(rings({p, a, b, p, p, c, d, p}), "4 4 ");  // the hole touches its shell there
  // With three p in a row the first ring takes two, and the third begins the hole.
  EXPECT_EQ(rings({p, a, b, p, p, p, c, d, p}), "5 4 ");
  EXPECT_EQ(rings({p, a, b, p, p, p, q, c, d, q, q}), "6 5 ");
  EXPECT_EQ(rings({p, a, b}), "");
}

// The generator has a fixed seed, so every run tests the same areas.
class RandomAreas {
 public:
  // A star around a place, and sometimes a hole in it, which may touch the shell in a corner.
  std::vector<Ring> make() {
    const GX_POINT middle{between(-50, 50), between(-50, 50)};
    const int corners = static_cast<int>(between(3, 12));
    std::vector<Ring> rings{star(middle, corners, 5, 20)};
    if (between(0, 1) < 0.7) {
      // The hole's radius stays below 2 while the shell's is at least 5, so the hole lies well
      // inside. Moving its first corner onto the shell's makes them touch, but may also make them
      // cross.
      rings.push_back(star(middle, 3 + corners / 2, 0.5, 2));
      if (between(0, 1) < 0.5) rings[1][0] = rings[0][0];
    }
    return rings;
  }
  double between(double low, double high) {
    return std::uniform_real_distribution<double>(low, high)(random_);
  }

 private:
  // The corners follow each other at equal angles around the middle, so the ring can't cross
  // itself whatever radii are drawn. It is left open; list() closes it.
  Ring star(GX_POINT middle, int corners, double low, double high) {
    Ring ring;
    for (int i = 0; i < corners; ++i) {
      const double angle = 2 * M_PI * i / corners, radius = between(low, high);
      ring.push_back({middle.x + radius * std::cos(angle), middle.y + radius * std::sin(angle)});
    }
    return ring;
  }

  std::mt19937 random_{7};
};

// Sums the cross products of neighbouring corners; the remainder leads from the last corner back
// to the first. The absolute value makes the direction of the ring irrelevant.
double area_of(const Ring& ring) {
  double sum = 0;
  for (size_t i = 0; i < ring.size(); ++i) {
    const GX_POINT &a = ring[i], &b = ring[(i + 1) % ring.size()];
    sum += a.x * b.y - b.x * a.y;
  }
  return std::abs(sum) / 2;
}

double girth_of(const Ring& ring) {
  double sum = 0;
  for (size_t i = 0; i < ring.size(); ++i) {
    const GX_POINT &a = ring[i], &b = ring[(i + 1) % ring.size()];
    sum += std::hypot(a.x - b.x, a.y - b.y);
  }
  return sum;
}

// Begins each ring at this corner, and has the first point as often as `front` and `back` say.
PlanePoints list(const std::vector<Ring>& rings, size_t corner, int front, int back) {
  PlanePoints points;
  points.parts = {0};
  for (const Ring& ring : rings) {
    points.rings.push_back(static_cast<int32_t>(points.xy.size()));
    const size_t first = corner % ring.size();
    // The loop below writes the first point once itself, hence one less here. With `front` 2 and
    // `back` 1 the ring p, a, b becomes p, p, a, b, p. Both must be at least 1, `back` because it
    // closes the ring.
    points.xy.insert(points.xy.end(), front - 1, ring[first]);
    for (size_t i = 0; i < ring.size(); ++i) points.xy.push_back(ring[(first + i) % ring.size()]);
    points.xy.insert(points.xy.end(), back, ring[first]);
  }
  return points;
}

TEST(Rings, KeepTheirAreaWhereverTheyBeginAndHoweverCoarseTheUnits) {
  RandomAreas random;
  int kept = 0;
  for (int round = 0; round < 150; ++round) {
    const std::vector<Ring> rings = random.make();
    double area = 0, girth = 0;
    for (size_t i = 0; i < rings.size(); ++i) {
      // The first ring is the shell and counts in full; a hole is taken away.
      area += (i == 0 ? 1 : -1) * area_of(rings[i]);
      girth += girth_of(rings[i]);
    }
    const TestShape fine = with_units(1e9);
    if (build(GX_AREA, list(rings, 0, 1, 1), fine.get())) continue;  // the hole crosses its shell
    ++kept;
    for (size_t corner = 0; corner < rings[0].size(); ++corner) {
      const PlanePoints points =
          list(rings, corner, 1 + static_cast<int>(corner % 2), 1 + (round + corner) % 2);
      for (const double units : {1e6, 10.0, 1.0}) {
        // Rounding moves a point by less than one unit, so the area can change by about the length
        // of all edges times that unit.
        const double tolerance = girth / units;
        // `known` is told where its rings begin, `found` gets only the points and must find the
        // rings, and `moved` is rounded from the fine shape.
        const TestShape known = with_units(units), found = with_units(units),
                        moved = with_units(units);
        ASSERT_EQ(build(GX_AREA, points, known.get()), 0);
        ASSERT_EQ(TqShapeGeneratePolygon(static_cast<int32_t>(points.xy.size()), 1, nullptr,
                                         points.xy.data(), nullptr, nullptr, found.get()),
                  0);
        ASSERT_EQ(TqShapeChangeCoordRef(fine.get(), moved->coordref, nullptr, moved.get()), 0);
        for (const TestShape* made : {&known, &found, &moved}) {
          EXPECT_EQ(TqShapeTest(made->get(), nullptr), 0) << text_of(*made);
          EXPECT_NEAR(area_of(*made), area, tolerance) << text_of(*made);
        }
      }
    }
  }
  // Rounds whose hole crosses the shell are skipped, so this makes sure that enough areas were
  // really tested.
  EXPECT_GT(kept, 100);
}

TEST(Rings, FallingTogetherLeaveTheTargetAsItWas) {
  const TestShape fine = with_units(1e6), coarse = with_units(1);
  struct Case {
    const char* text;
    int32_t code;
  };
  for (const Case& c :
       {Case{"POLYGON ((1.1 1.1, 1.2 1.1, 1.2 1.2, 1.1 1.1))", TQ_SHELL_WITHOUT_AREA},
        Case{"LINESTRING (1.1 1.1, 1.2 1.1)", TQ_TOO_FEW_POINTS}}) {
    // On units of 1 both 1.1 and 1.2 round to 1, so all points of either shape fall on one place.
    // The fine shape still holds them apart. The coarse one gets a point first, to show that
    // neither way of filling it changes it on failure.
    ASSERT_EQ(TqShapeFromText(0, c.text, nullptr, fine.get()), 0);
    ASSERT_EQ(TqShapeFromText(0, "POINT (7 7)", nullptr, coarse.get()), 0);
    EXPECT_EQ(TqShapeChangeCoordRef(fine.get(), coarse->coordref, nullptr, coarse.get()), c.code);
    EXPECT_EQ(TqShapeFromText(0, c.text, nullptr, coarse.get()), c.code);
    EXPECT_EQ(text_of(coarse), "POINT (7 7)");
  }
}

TEST(ChangeCoordRef, KeepsSimpleLinesSimple) {
  // On whole units 0.4 becomes 0, so the way back falls onto the way out and the line would no
  // longer be simple unless it is mended.
  const TestShape fine = shape("LINESTRING (0 0, 9 0, 9 0.4, 0 0.4, 5 5)"), coarse = with_units(1);
  ASSERT_TRUE(TqShapeIsSimpleLine(fine.get()));
  ASSERT_EQ(TqShapeChangeCoordRef(fine.get(), coarse->coordref, nullptr, coarse.get()), 0);
  EXPECT_TRUE(TqShapeIsSimpleLine(coarse.get()));
  EXPECT_EQ(TqShapeTest(coarse.get(), nullptr), 0) << text_of(coarse);
}

TEST(ChangeCoordRef, RefusesHeightsThatTheTargetCantHold) {
  const TestShape high = with_units(1000), basic = empty();
  TqCoordRefSetPrecision(basic->coordref, 32);
  // The x and y are small, so only the height can be the reason for the refusal.
  ASSERT_EQ(TqShapeFromText(0, "POINT Z (1 2 90000000)", nullptr, high.get()), 0);
  EXPECT_EQ(TqShapeChangeCoordRef(high.get(), basic->coordref, nullptr, basic.get()),
            TQ_OUT_OF_RANGE);
}

TEST(Rings, APointMayMoveOntoItsNeighbour) {
  const TestShape area = shape("POLYGON ((0 0, 5 0, 10 0, 10 10, 0 0))");
  // The moved point lands on the ring's first one, and the repetition has to go: the text below
  // has one corner less.
  const GX_KOBPOINT from{5, 0, 0, NAN}, to{0, 0, 0, NAN};
  ASSERT_EQ(TqShapeMovePoint(area.get(), &from, &to), 0);
  EXPECT_EQ(text_of(area), "POLYGON ((0 0, 10 0, 10 10, 0 0))");
}

}  // namespace
}  // namespace kob::shape
