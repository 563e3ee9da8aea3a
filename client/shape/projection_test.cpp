/*
 * Checks that shapes change their coordinate reference together with their annotations: text
 * height, offset and leader line. plane() gives a reference with units fine enough for the
 * comparisons, and labelled() makes a shape in degrees whose text is 0.001 high and has a leader.
 * Most expected lengths are metres on the ground times the scale of the projection at that place.
 * Several tests go there and back, where errors would show as a text that grows or shrinks.
 */
#include "kob/projection.h"

#include <gtest/gtest.h>

#include <cmath>
#include <vector>

#include "kob/shape_relations.h"
#include "tests/support/test_shape.h"

namespace kob::testing {
namespace {

// Degrees, or the plane of a projected system.
Coordref plane(int32_t id) {
  Coordref r = coordref(1e4, id);
  if (id == 4326) {
    // A billionth of a degree is about 0.1 mm on the ground, much like the tenth of a unit in the
    // planes below. Both origins lie far below the coordinates used, which leaves room for
    // negative ones.
    TqCoordRefSetXY(r.get(), -400, -400, 1e9);
  } else {
    TqCoordRefSetXY(r.get(), -1e8, -1e8, 1e4);
  }
  return r;
}

Shape labelled(const char* text, const GX_COORDREF* reference, double x_offset, double y_offset) {
  Shape s = shape(text, reference);
  const Anno a = anno();
  GX_anno_set_text_size(a.get(), 0.001, 0);  // degrees
  GX_anno_set_offset(a.get(), x_offset, y_offset);
  // The leader lies at 9 degrees east whatever the place of the shape is.
  EXPECT_EQ(GX_anno_set_leader(a.get(), shape("LINESTRING (9 50, 9 51)", reference).get()), 0);
  EXPECT_EQ(GX_shape_set_anno(s.get(), a.get()), 0);
  return s;
}

TEST(ShapeProjection, KeepsTextsTheirSize) {
  const Coordref degrees = plane(4326), metres = plane(25832);
  const Shape source = labelled("POINT (9 50)", degrees.get(), 0.001, 0), target = shape();
  // Only a cad of the source is refused. The target may have one and keeps it, as the last check
  // shows.
  ASSERT_EQ(GX_shape_set_cad(target.get(), cad("cad").get()), 0);
  ASSERT_EQ(GX_shape_change_coordref(source.get(), metres.get(), nullptr, target.get()), 0);
  GX_POINT point;
  ASSERT_EQ(TqShapeGetPoints(target.get(), 1, 0, nullptr, &point, nullptr, nullptr), 0);
  // 9 degrees east is the central meridian of this system, where x is 500000.
  EXPECT_NEAR(point.x, 500000, 1e-3);
  EXPECT_NEAR(point.y, 5538630.703, 1e-3);  // as cs2cs has it
  // A thousandth of a degree, to the north and to the east, by the scale on the central meridian.
  EXPECT_NEAR(target->anno->height, 111.228 * 0.9996, 1e-2);
  EXPECT_NEAR(target->anno->x_offset, 71.695 * 0.9996, 1e-2);
  EXPECT_NEAR(target->anno->y_offset, 0, 1e-2);
  // The leader is a shape of its own and has to arrive in the new reference too.
  EXPECT_TRUE(TqCoordRefIsEqual(target->anno->leader_line->coordref, metres.get()));
  // The lengths are converted in a copy, so the source keeps its own.
  EXPECT_EQ(source->anno->height, 0.001);
  EXPECT_TRUE(GX_shape_has_cad(target.get()));
}

TEST(ShapeProjection, WorksInPlace) {
  const Coordref degrees = plane(4326), metres = plane(25832);
  const Shape s = labelled("LINESTRING (9 50, 9 51)", degrees.get(), 0, 0);
  // Source and target are one here. The new annotation is complete before the shape is written, so
  // it is still worked out from the old coordinates.
  ASSERT_EQ(GX_shape_change_coordref(s.get(), metres.get(), nullptr, s.get()), 0);
  EXPECT_NEAR(s->anno->height, 111.228 * 0.9996, 1e-2);
  // Exactly 0, since an offset of 0 in both directions is left as it is and not projected.
  EXPECT_EQ(s->anno->x_offset, 0);
  // And back: all as it was.
  ASSERT_EQ(GX_shape_change_coordref(s.get(), degrees.get(), nullptr, s.get()), 0);
  EXPECT_NEAR(s->anno->height, 0.001, 1e-8);
}

// North points up, aside or down there, and some of the planes stretch what they show.
TEST(ShapeProjection, TextsKeepTheirSizeOnAnyWay) {
  // The ways start in degrees and return there. At 179.9999 the end of the offset lies at
  // 180.0009, across the edge of the system, so the conversion has to measure in the opposite
  // direction.
  const struct {
    const char* place;
    std::vector<int32_t> way;
    double height;  // in the first system, by the scale that PROJ gives; 0 isn't compared
  } cases[] = {
      {"POINT (90 80)", {3995}, 109.45},
      {"POINT (45 70)", {3995}, 111.895},
      {"POINT (180 70)", {3995}, 111.895},
      {"POINT (0 80)", {32633}, 111.728},
      {"POINT (15 50)", {2263}, 0},
      {"POINT (-9 38)", {3035}, 0},
      {"POINT (100 60)", {54008}, 0},
      {"POINT (179.9999 50)", {3857}, 173.2},
      {"POINT (25 70)", {3995, 25832, 4230, 3035}, 0},
  };
  const Coordref degrees = plane(4326);
  for (const auto& c : cases) {
    const Shape s = labelled(c.place, degrees.get(), 0.001, -0.0005);
    // Three rounds, so that an error which grows with each one exceeds the tolerance.
    for (int trip = 0; trip < 3; ++trip) {
      for (const int32_t id : c.way) {
        ASSERT_EQ(GX_shape_change_coordref(s.get(), plane(id).get(), nullptr, s.get()), 0);
        if (c.height) EXPECT_NEAR(s->anno->height, c.height, c.height * 1e-4) << c.place;
        // An offset measured to the opposite edge of the map would be millions of metres long, not
        // a few hundred.
        EXPECT_LT(std::hypot(s->anno->x_offset, s->anno->y_offset), 1000) << c.place;
      }
      ASSERT_EQ(GX_shape_change_coordref(s.get(), degrees.get(), nullptr, s.get()), 0);
      // The height is multiplied by a ratio of ground lengths on the way there and by its inverse
      // on the way back, so it returns to 0.001 even where north points sideways or down.
      EXPECT_NEAR(s->anno->height, 0.001, 1e-8) << c.place;
      EXPECT_NEAR(s->anno->x_offset, 0.001, 1e-6) << c.place;
      EXPECT_NEAR(s->anno->y_offset, -0.0005, 1e-6) << c.place;
    }
  }
}

TEST(ShapeProjection, TextsReachPlanesWithoutAWayBack) {
  const Shape s = labelled("POINT (0 0)", plane(4326).get(), 0, 0);
  ASSERT_EQ(GX_shape_change_coordref(s.get(), plane(54076).get(), nullptr, s.get()), 0);
  // The plane gives no length on the ground, so the height comes from projecting an upright offset
  // of 0.001 and taking its length. There is no return trip to check for the same reason.
  EXPECT_NEAR(s->anno->height, 125.2, 0.1);
}

// 25 m are less than a unit of the target, and the leader is no longer.
TEST(ShapeProjection, TextsAreNeverTooSmallForTheTarget) {
  // A unit of the target is 0.001 degrees, about 111 m to the north.
  const Coordref metres = plane(25832), degrees = coordref(1000, 4326);
  const Shape source = shape("POINT (500000 5538630)", metres.get());
  const Anno text = anno();
  GX_anno_set_text_size(text.get(), 25, 0);
  GX_anno_set_offset(text.get(), -25, 0);
  const Shape leader = shape("LINESTRING (500000 5538630, 500020 5538630)", metres.get());
  ASSERT_EQ(GX_anno_set_leader(text.get(), leader.get()), 0);
  ASSERT_EQ(GX_shape_set_anno(source.get(), text.get()), 0);
  const Shape target = shape();
  ASSERT_EQ(GX_shape_change_coordref(source.get(), degrees.get(), nullptr, target.get()), 0);
  // The point is rounded to whole units, and what is left of a metre in y vanishes.
  EXPECT_EQ(text_of(target), "POINT (9 50)");
  // Height and offset are plain doubles and aren't rounded to units, so 25 m survive as about
  // 0.000225 degrees.
  EXPECT_NEAR(target->anno->height, 25 / 111228.0, 1e-7);
  EXPECT_NEAR(target->anno->x_offset, -25 / 71695.0, 1e-6);
  // Both ends of the 20 m leader fall on one point. It is dropped, and the shape still arrives
  // without an error.
  EXPECT_EQ(target->anno->leader_line, nullptr);
}

TEST(ShapeProjection, TakesATransformation) {
  const Coordref ed50 = plane(4230), wgs84 = plane(4326);
  // plane() has fine units for 4326 alone among the systems in degrees, so 4230 gets them here.
  TqCoordRefSetXY(ed50.get(), -400, -400, 1e9);
  const Shape s = shape("POINT (9 50)", ed50.get()), target = shape();
  KU_GEOGTRAN* shift = ku_factory_geogtran(1133);
  ASSERT_TRUE(shift);
  ASSERT_EQ(GX_shape_change_coordref(s.get(), wgs84.get(), shift, target.get()), 0);
  // The transformation belongs to the caller and is needed only during the call.
  ku_geogtran_del(shift);
  GX_POINT point;
  ASSERT_EQ(TqShapeGetPoints(target.get(), 1, 0, nullptr, &point, nullptr, nullptr), 0);
  // The shift is about six times the tolerance, so a transformation that was ignored would fail
  // here.
  EXPECT_NEAR(point.x, 9 - 0.0012, 2e-4);
  EXPECT_NEAR(point.y, 50 - 0.0009, 2e-4);
}

TEST(ShapeProjection, RefusesCadAndNull) {
  const Coordref metres = plane(25832);
  const Shape s = shape("POINT (9 50)"), target = shape();
  EXPECT_EQ(GX_shape_change_coordref(nullptr, metres.get(), nullptr, target.get()), GXE_BAD_SHAPE);
  // There is no annotation, so this error comes from projecting the shape itself.
  EXPECT_EQ(GX_shape_change_coordref(s.get(), nullptr, nullptr, target.get()), GXE_BAD_COORDREF);
  ASSERT_EQ(GX_shape_set_cad(s.get(), cad("cad").get()), 0);
  // Setting the cad to null doesn't clear the mark: the shape still counts as one with cad and is
  // refused.
  ASSERT_EQ(GX_shape_set_cad(s.get(), nullptr), 0);
  EXPECT_EQ(GX_shape_change_coordref(s.get(), metres.get(), nullptr, target.get()),
            GXE_SHAPE_HAS_CAD);
}

}  // namespace
}  // namespace kob::testing
