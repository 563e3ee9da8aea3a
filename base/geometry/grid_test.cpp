/*
 * Tests the grids against the library's own functions for codes, distances, areas and changes of
 * system. The parameterized suite compares the cell found for a place with the code that the
 * library gives the same place, then draws the cell and measures how far the place is from it. The
 * other tests cover boxes, limits, cells drawn on other maps and windows grown to whole cells.
 * Random places come from fixed seeds, so that a failure can be repeated.
 */
#include <cmath>
#include <cstring>
#include <random>
#include <set>
#include <tuple>

#include "base/geometry/cells.h"
#include "base/geometry/test_shapes.h"

namespace kob::shape {
namespace {

// Expects instead of asserting, because a function with a result can't use ASSERT_EQ. After a
// failure the pointer is null.
std::unique_ptr<Grid> grid(const TestShape& shape, int32_t type, int32_t level) {
  std::unique_ptr<Grid> made;
  EXPECT_EQ(Grid::make(*shape->coordref, type, level, &made), 0);
  return made;
}

// Scattered, and on lines that are edges of cells at one level or another.
std::vector<GX_POINT> places(double width, double height) {
  std::vector<GX_POINT> all = {{0, 0}, {width, height}, {-width, -height}, {width, -height}};
  std::mt19937 random(7);
  std::uniform_real_distribution<double> part(-1, 1);
  // Each turn adds one place anywhere, one on a column of 32 to each side, and one on finer
  // columns and on rows. With a width of 180 and a random part of 0.3, 9.6 is rounded to 10 and x
  // becomes 56.25, an edge of geohashes of level 2. Such places show whether finding and naming
  // settle an edge in the same way.
  for (int i = 0; i < 300; ++i) {
    all.push_back({width * part(random), height * part(random)});
    all.push_back({width * std::nearbyint(32 * part(random)) / 32, height * part(random)});
    all.push_back({width * std::nearbyint(1024 * part(random)) / 1024,
                   height * std::nearbyint(64 * part(random)) / 64});
  }
  return all;
}

// Names the point through the public functions, not through Grid, to have something to compare
// with. For hexagons that is the code of the triangle around the point, not of the hexagon.
std::string code_of(const GX_SHAPE* point, int32_t type, int32_t level) {
  char code[TQ_TRIANGLE_CODES_SIZE] = "";
  TqGeoShapeInfo info;
  EXPECT_EQ(TqCoordRefCalcGeoShapeInfo(point->coordref, &info), 0);
  EXPECT_EQ(type == TQ_BIN_GEOHASH ? TqShapeCenterToGeohash(point, level, nullptr, -1, code)
            : type == TQ_BIN_ZIDARIROZ
                ? TqShapeCenterToZidariroz(point, &info, level, code)
                : TqShapeCenterToGeohexTriangleTri(point, &info, level,
                                                   type == TQ_BIN_POINTY_GEOHEX, code),
            0);
  return code;
}

// The triangles of a hexagon, or its own code where the grid ends and it has not all six.
std::string triangles_of(const std::string& hexagon, const GX_COORDREF* coordref, int32_t type) {
  char codes[TQ_TRIANGLE_CODES_SIZE] = "";
  TqGeoShapeInfo info;
  EXPECT_EQ(TqCoordRefCalcGeoShapeInfo(coordref, &info), 0);
  // A code other than 0 means that there are no six triangles. The hexagon's own code comes back
  // then, by which the caller sees that there is nothing to compare.
  return TqTriangleCodeFromGeohexCodeTri(hexagon.c_str(), &info,
                                         static_cast<int32_t>(hexagon.size()),
                                         type == TQ_BIN_POINTY_GEOHEX, codes)
             ? hexagon
             : codes;
}

// What one run of the suite needs. Width and height tell how far the tested places go from 0 to
// both sides, in units of the system.
struct Case {
  int32_t type, level, system;
  double width, height;
};
class Grids : public testing::TestWithParam<Case> {};

// Three things must agree for each place: the code of the cell that was found, the code that the
// library gives the place, and the drawn outline, which has to hold it.
TEST_P(Grids, FindTheCellThatTheCodeOfAPlaceNames) {
  const Case& c = GetParam();
  const bool is_hexagon = c.type == TQ_BIN_FLAT_GEOHEX || c.type == TQ_BIN_POINTY_GEOHEX;
  const TestShape point = empty(1e6, c.system), area = empty(1e6, c.system);
  // Both get the same origin and 1e7 steps to a unit, so stored places are rounded to 1e-7 and the
  // distance between the two shapes is not disturbed by different rounding.
  for (const TestShape* shape : {&point, &area})
    ASSERT_EQ(TqCoordRefSetXY((*shape)->coordref, -3e7, -3e7, 1e7), 0);
  const auto cells = grid(point, c.type, c.level);
  for (const GX_POINT& wanted : places(c.width, c.height)) {
    ASSERT_EQ(TqShapeGeneratePoint(1, &wanted, nullptr, nullptr, point.get()), 0);
    GX_ENVELOPE box;
    ASSERT_EQ(TqShapeGetExtent(point.get(), 0, &box), 0);
    Cell cell;
    // The place is read back from the stored point, not taken from `wanted`. Rounding may have
    // moved it over an edge, and code_of() sees the moved one as well.
    ASSERT_TRUE(cells->find(GX_POINT{box.minx, box.miny}, &cell)) << wanted.x << " " << wanted.y;
    const std::string code = cells->code(cell), own = code_of(point.get(), c.type, c.level);
    ASSERT_EQ(cells->draw(cell, area.get()), 0) << code;
    if (!is_hexagon) {
      EXPECT_EQ(code, own);
      // Cells two levels up need a level of 1 at least. Their code must be that of the place
      // without its last two characters, which tests around() on both axes.
      if (c.level > 2)
        EXPECT_EQ(grid(point, c.type, c.level - 2)->code(cells->around(cell, 2)),
                  own.substr(0, own.size() - 2));
    } else if (const std::string all = triangles_of(code, point->coordref, c.type); all != code) {
      // On an edge of triangles the neighbour may have the place.
      EXPECT_TRUE(all.find(own) != all.npos || TqShapeIsTouching(point.get(), area.get()))
          << own << " " << all;
    }
    // What is drawn has whole units. On a map that is projected cells have curves for edges.
    const bool is_curved = c.type == TQ_BIN_GEOHASH && c.system == 25832;
    double distance = 0;
    ASSERT_EQ(TqShapeGetExtent(area.get(), 0, &box), 0);
    ASSERT_EQ(TqShapeCalculateDistance(point.get(), area.get(), &distance, 1), 0);
    // The distance is 0 when the cell holds the place. Two steps of 1e-7 are allowed for rounding,
    // and where edges are curves a thousandth of the cell's width, because they are drawn as short
    // straight lines.
    EXPECT_LE(distance, is_curved ? (box.maxx - box.minx) / 1000 : 2e-7) << code;
  }
}

// Coarse and fine levels of each type, on systems in degrees and in metres. The greatest values
// reach the ends of the grids or of the maps, where finding a cell is most likely to go wrong.
INSTANTIATE_TEST_SUITE_P(
    All, Grids,
    testing::Values(
        Case{TQ_BIN_GEOHASH, 1, 4326, 180, 90}, Case{TQ_BIN_GEOHASH, 4, 4326, 180, 90},
        Case{TQ_BIN_GEOHASH, 5, 3857, 2e7, 2e7}, Case{TQ_BIN_GEOHASH, 1, 3857, 2e7, 2e7},
        Case{TQ_BIN_GEOHASH, 5, 25832, 6e5, 6e6}, Case{TQ_BIN_GEOHASH, 2, 25832, 6e5, 6e6},
        Case{TQ_BIN_ZIDARIROZ, 1, 4326, 180, 90}, Case{TQ_BIN_ZIDARIROZ, 9, 4326, 180, 90},
        Case{TQ_BIN_ZIDARIROZ, 20, 3857, 2e7, 2e7}, Case{TQ_BIN_FLAT_GEOHEX, 1, 4326, 180, 90},
        Case{TQ_BIN_FLAT_GEOHEX, 3, 4326, 180, 180}, Case{TQ_BIN_FLAT_GEOHEX, 8, 3857, 2e7, 2e7},
        Case{TQ_BIN_POINTY_GEOHEX, 2, 4326, 180, 180},
        Case{TQ_BIN_POINTY_GEOHEX, 9, 4326, 180, 90}),
    [](const auto& info) {
      // GoogleTest wants names that differ and hold letters and digits alone. The type is needed
      // for that: level 1 in system 4326 occurs with three types.
      return "Type" + std::to_string(info.param.type) + "Level" + std::to_string(info.param.level) +
             "System" + std::to_string(info.param.system);
    });

// A box is known to lie in a cell only when all of it does.
TEST(Grid, BoxesLieInOneCellOrInNone) {
  const TestShape shape = empty(1e6, 4326);
  for (const int32_t type : {TQ_BIN_GEOHASH, TQ_BIN_FLAT_GEOHEX, TQ_BIN_ZIDARIROZ}) {
    const auto cells = grid(shape, type, 2);
    std::mt19937 random(3);
    // Boxes stay within 175 degrees of longitude and 85 of latitude, so each corner has a cell in
    // all three grids and can be asserted below.
    std::uniform_real_distribution<double> x(-170, 170), y(-80, 80), size(0, 5);
    int in_one = 0;
    for (int i = 0; i < 1000; ++i) {
      GX_ENVELOPE box{x(random), y(random), 0, 0};
      box.maxx = box.minx + size(random);
      box.maxy = box.miny + size(random);
      Cell all, one;
      const bool is_in_one = cells->find(box, &all);
      in_one += is_in_one;
      bool is_same = true;
      for (const GX_POINT& corner : {GX_POINT{box.minx, box.miny}, GX_POINT{box.maxx, box.miny},
                                     GX_POINT{box.minx, box.maxy}, GX_POINT{box.maxx, box.maxy}}) {
        ASSERT_TRUE(cells->find(corner, &one));
        // A box that find() refused proves nothing here, so is_same stays true for it. This finds
        // boxes that are wrongly said to lie in one cell, not those that are wrongly refused.
        is_same = is_same && (!is_in_one || one == all);
      }
      EXPECT_TRUE(is_same);
    }
    // Without these bounds a find() that refuses every box would pass. There must be a good number
    // of each kind among the thousand.
    EXPECT_GT(in_one, 100);
    EXPECT_LT(in_one, 1000);
  }
}

TEST(Grid, HasEndsAndLimits) {
  const TestShape shape = empty(1e6, 4326);
  std::unique_ptr<Grid> none;
  // The first two pairs have a level that is allowed and a type that is not. The others have a
  // known type with a level that is too fine, or in the last pair below 1.
  for (const auto& [type, level] : {std::pair{0, 1}, {5, 1}, {1, 21}, {3, 51}, {2, 46}, {3, 0}})
    EXPECT_EQ(Grid::make(*shape->coordref, type, level, &none), TQ_BAD_VALUE) << type;
  Cell cell;
  EXPECT_FALSE(grid(shape, TQ_BIN_GEOHASH, 3)->find(GX_POINT{200, 0}, &cell));
  EXPECT_FALSE(grid(shape, TQ_BIN_ZIDARIROZ, 3)->find(GX_POINT{0, -181}, &cell));
  EXPECT_FALSE(grid(shape, TQ_BIN_FLAT_GEOHEX, 3)->find(GX_POINT{0, 900}, &cell));
  // What has no room of its own can't be drawn.
  const auto finest = grid(shape, TQ_BIN_ZIDARIROZ, 50);
  // Finding works with numbers of columns and rows and still succeeds at this level. After fifty
  // halvings the corners fall together when they are stored, and draw() has to report that.
  ASSERT_TRUE(finest->find(GX_POINT{10, 10}, &cell));
  EXPECT_NE(finest->draw(cell, shape.get()), 0);
}

// The whole earth on a map that ends before the poles, and on one that shows all of it as a disc.
TEST(Grid, CellsAreDrawnOnOtherMaps) {
  const TestShape cell = empty(1e6, 4326);
  // In metres and square metres.
  constexpr double kEquator = 4.0075e7, kEarth = 5.1007e14;
  for (const auto& [system, low, units, is_small] :
       {std::tuple{3857, -2.00377e7, 50.0, true}, std::tuple{3857, -3e7, 1e4, false},
        std::tuple{3571, -2e7, 1e2, false}}) {
    SCOPED_TRACE(testing::Message() << system << " from " << low);
    const TestShape drawn = empty(1, system);
    ASSERT_EQ(TqCoordRefSetXY(drawn->coordref, low, low, units), 0);
    if (is_small) drawn->coordref->flags |= GX_COORDREF_32_BITS;
    GX_ENVELOPE range;
    ASSERT_EQ(TqCoordRefGetXYEnvelope(drawn->coordref, &range), 0);
    // What the areas of all cells must add up to. The small map is filled from bottom to top, so
    // it is the equator's length times the height of its range. System 3571 keeps areas true and
    // must give the surface of the earth. For the remaining map 0 means that no sum is compared.
    const double world = is_small         ? kEquator * (range.maxy - range.miny)
                         : system == 3571 ? kEarth
                                          : 0;
    for (const auto& [type, level] : {std::pair{TQ_BIN_ZIDARIROZ, 1},
                                      {TQ_BIN_ZIDARIROZ, 4},
                                      {TQ_BIN_GEOHASH, 1},
                                      {TQ_BIN_GEOHASH, 2},
                                      {TQ_BIN_FLAT_GEOHEX, 4}}) {
      SCOPED_TRACE(testing::Message() << "grid " << type << " level " << level);
      const auto cells = grid(cell, type, level);
      double area = 0;
      std::set<std::string> known;
      // Steps of 3 degrees are smaller than the cells of these levels, so none is missed: the
      // narrowest side is that of geohashes of level 2, with 5.625 degrees.
      for (double x = -179.5; x < 180; x += 3)
        for (double y = -89.5; y < 90; y += 3) {
          Cell one;
          ASSERT_TRUE(cells->find(GX_POINT{x, y}, &one));
          // Many places share a cell, which must be counted once.
          if (!known.insert(cells->code(one)).second) continue;
          ASSERT_EQ(cells->draw(one, cell.get()), 0);
          ASSERT_EQ(Grid::project(*cell, *drawn->coordref, nullptr, drawn.get()), 0)
              << text_of(cell);
          double size = 0;
          // Cells beyond the end of the map come out nil and add nothing.
          if (!TqShapeIsNil(drawn.get())) ASSERT_EQ(TqShapeGetArea(drawn.get(), 0, &size), 0);
          area += size;
        }
      // The sum finds gaps as well as cells that are drawn too large or on the wrong side of the
      // map, as both move it away from 1.
      if (world > 0) EXPECT_NEAR(area / world, 1, 0.01);
    }
  }
}

// Large cells reach far beyond the places that the map of a country has.
TEST(Grid, CellsHoldTheirPlacesOnTheMapsOfCountriesAndOfTheWorld) {
  // The box is in units of the first system and lies within the places of both.
  for (const auto& [from, to, area] :
       {std::tuple{2056, 3857, GX_ENVELOPE{2.48e6, 1.07e6, 2.84e6, 1.3e6}},
        {27700, 4326, GX_ENVELOPE{0, 0, 6.6e5, 1.23e6}},
        {32632, 3857, GX_ENVELOPE{1e5, 1e6, 9e5, 8e6}},
        {2193, 4326, GX_ENVELOPE{1.1e6, 4.75e6, 2.1e6, 6.2e6}},
        {4326, 2056, GX_ENVELOPE{5.9, 45.8, 10.5, 47.8}},
        {4326, 27700, GX_ENVELOPE{-7, 50, 2, 60}},
        {4326, 3035, GX_ENVELOPE{-10, 35, 30, 70}}}) {
    const TestShape point = empty(1, from), cell = empty(1, from), there = empty(1, to),
                    drawn = empty(1, to);
    for (const TestShape* shape : {&point, &cell, &there, &drawn}) {
      // Degrees need less room than metres. The steps are chosen so that reach times steps is 1e11
      // for both: 2.5e8 to a degree and about 3333 to a metre.
      const double reach = (shape == &there || shape == &drawn ? to : from) == 4326 ? 400 : 3e7;
      ASSERT_EQ(TqCoordRefSetXY((*shape)->coordref, -reach, -reach, 1e11 / reach), 0);
    }
    // How far a place may lie from its cell, in units of the second system: 0.0005 degrees are
    // about 55 metres along a meridian, much like the 60 metres for the others.
    const double street = to == 4326 ? 0.0005 : 60;
    for (const int32_t type : {TQ_BIN_ZIDARIROZ, TQ_BIN_FLAT_GEOHEX, TQ_BIN_POINTY_GEOHEX})
      for (int32_t level = 1; level <= 9; ++level) {
        SCOPED_TRACE(testing::Message() << from << " grid " << type << " level " << level);
        const auto cells = grid(cell, type, level);
        for (int i = 0; i < 9; ++i) {
          // Nine places, three by three, on the corners, the middles of the sides and the centre
          // of the box. The first division of i / 3 / 2.0 is one of integers and gives the row.
          const GX_POINT place{std::lerp(area.minx, area.maxx, i % 3 / 2.0),
                               std::lerp(area.miny, area.maxy, i / 3 / 2.0)};
          Cell one;
          ASSERT_TRUE(cells->find(place, &one));
          ASSERT_EQ(cells->draw(one, cell.get()), 0);
          ASSERT_EQ(Grid::project(*cell, *drawn->coordref, nullptr, drawn.get()), 0);
          // The place goes to the other map on its own, by the general way for shapes, and must
          // meet there the cell that Grid::project() has drawn.
          ASSERT_EQ(TqShapeGeneratePoint(1, &place, nullptr, nullptr, point.get()), 0);
          ASSERT_EQ(TqShapeChangeCoordRef(point.get(), there->coordref, nullptr, there.get()), 0);
          // Starts at infinity, so that a call which leaves it alone can't pass for a distance of
          // 0.
          double distance = HUGE_VAL;
          ASSERT_EQ(TqShapeCalculateDistance(there.get(), drawn.get(), &distance, 1), 0);
          EXPECT_LE(distance, street) << place.x << " " << place.y;
        }
      }
  }
}

// A window that has grown holds the cells of all places that it held before.
TEST(Grid, WindowsGrowToWholeGeohashes) {
  for (const auto& [system, x, y, size, level] :
       {std::tuple{3857, 1e6, 6e6, 1e5, 3}, std::tuple{3857, 0.0, 0.0, 3e7, 2},
        std::tuple{25832, 5e5, 6e6, 2e5, 4}, std::tuple{3571, 0.0, 0.0, 1e5, 3},
        std::tuple{4258, 10.0, 50.0, 3.0, 3}}) {
    SCOPED_TRACE(testing::Message() << system << " level " << level);
    const TestShape window = empty(1, system), cell = empty(1, system);
    for (const TestShape* shape : {&window, &cell})
      ASSERT_EQ(TqCoordRefSetXY((*shape)->coordref, -3e7, -3e7, 1e4), 0);
    const GX_ENVELOPE given{x - size, y - size, x + size, y + size};
    ASSERT_EQ(TqShapeGenerateRectangle(&given, window.get()), 0);
    // Source and target are the same shape, which the function has to allow.
    ASSERT_EQ(TqShapeExtendFilterToBin(window.get(), TQ_BIN_GEOHASH, level, window.get()), 0);
    GX_ENVELOPE grown, box;
    ASSERT_EQ(TqShapeGetExtent(window.get(), 0, &grown), 0);
    const auto cells = grid(window, TQ_BIN_GEOHASH, level);
    // Nine by nine places over the window as it was given. The steps of 0.25 are exact in binary,
    // so the loops do reach 1; the factor 0.999 keeps the places off the window's border, where
    // the cell next to it might be found.
    for (double i = -1; i <= 1; i += 0.25)
      for (double j = -1; j <= 1; j += 0.25) {
        Cell one;
        // The window of 3e7 reaches beyond the earth on its map. Places there have no cell and are
        // passed over.
        if (!cells->find(GX_POINT{x + 0.999 * i * size, y + 0.999 * j * size}, &one)) continue;
        ASSERT_EQ(cells->draw(one, cell.get()), 0);
        ASSERT_EQ(TqShapeGetExtent(cell.get(), 0, &box), 0);
        // Ten steps of the coordinate reference, which has 1e4 to a unit, for the rounding of both
        // shapes.
        const double unit = 1e-3;
        EXPECT_TRUE(box.minx >= grown.minx - unit && box.miny >= grown.miny - unit &&
                    box.maxx <= grown.maxx + unit && box.maxy <= grown.maxy + unit)
            << text_of(cell) << " in " << text_of(window);
      }
    // Once is enough where cells are rectangles.
    if (system == 25832 || system == 3571) continue;
    ASSERT_EQ(TqShapeExtendFilterToBin(window.get(), TQ_BIN_GEOHASH, level, window.get()), 0);
    ASSERT_EQ(TqShapeGetExtent(window.get(), 0, &box), 0);
    EXPECT_NEAR(box.minx, grown.minx, 1e-2);
    EXPECT_NEAR(box.maxy, grown.maxy, 1e-2);
  }
}

}  // namespace
}  // namespace kob::shape
