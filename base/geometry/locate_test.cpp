/*
 * Compares both ways of locating a point, the single look at each edge and the layered Locator,
 * with what GEOS says about the same point and area.
 */
#include "base/geometry/locate.h"

#include <gtest/gtest.h>

#include <memory>

#include "base/geometry/geos.h"

namespace kob::shape {
namespace {

// Reads the answer from the intersection matrix: its first place tells whether the interiors meet,
// its fourth whether the area's boundary meets the point. Both shapes are moved by the same
// offset, which leaves their relation as it was.
Location by_geos(const GX_SHAPE& area, const GX_SYSTEM_POINT& point) {
  const GX_SYSTEM_POINT offset = geos::offset_of(area);
  const geos::Geometry a = geos::make(area, offset);
  const geos::Geometry p(GEOSGeom_createPointFromXY_r(geos::context(),
                                                      static_cast<double>(point.x - offset.x),
                                                      static_cast<double>(point.y - offset.y)));
  const geos::Matrix matrix = geos::relate(a.get(), p.get());
  if (matrix.matches("T********")) return Location::kInside;
  return matrix.matches("***T*****") ? Location::kBorder : Location::kOutside;
}

// On a small grid, so that many points lie on corners, on edges and level with them.
TEST(Locate, AgreesWithGeos) {
  for (const char* text :
       {"POLYGON ((0 0, 12 0, 12 12, 6 5, 0 12, 0 0))",
        "POLYGON ((0 0, 12 0, 12 12, 0 12, 0 0), (3 3, 3 6, 9 9, 9 3, 3 3))",
        "MULTIPOLYGON (((0 0, 5 0, 5 5, 0 0)), ((6 6, 12 6, 12 12, 9 8, 6 12, 6 6)))",
        "POLYGON ((0 6, 1 0, 2 6, 3 0, 4 6, 5 0, 6 6, 7 0, 8 6, 9 0, 10 6, 10 12, 0 12, 0 6))"}) {
    GX_SHAPE* made = nullptr;
    ASSERT_EQ(TqShapeCreate(nullptr, &made), 0);
    const std::unique_ptr<GX_SHAPE, void (*)(GX_SHAPE*)> area(made, TqShapeFree);
    // One system unit for each unit of the text, counted from -1000, so that x becomes 1000 + x
    // below. This has to be set before the text is read.
    ASSERT_EQ(TqCoordRefSetXY(made->coordref, -1000, -1000, 1), 0);
    ASSERT_EQ(TqShapeFromText(0, text, nullptr, made), 0) << text;
    const Locator locator(*area);
    // One step beyond the shapes on each side, which also reaches heights below and above the
    // Locator's layers.
    for (int x = -1; x <= 13; ++x) {
      for (int y = -1; y <= 13; ++y) {
        const GX_SYSTEM_POINT point{1000 + x, 1000 + y};
        const Location expected = by_geos(*area, point);
        EXPECT_EQ(locator.locate(point), expected) << text << " " << x << " " << y;
        EXPECT_EQ(locate(*area, point), expected) << text << " " << x << " " << y;
      }
    }
  }
}

}  // namespace
}  // namespace kob::shape
