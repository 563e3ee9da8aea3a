#include <gtest/gtest.h>

#include <cmath>

#include "kob/shape_relations.h"
#include "tests/support/test_shape.h"

namespace kob::testing {
namespace {

constexpr char kBox[] = "POLYGON ((0 0, 10 0, 10 10, 0 10, 0 0))";

TEST(ShapeRelations, AnswerForNullShapes) {
  const Shape box = shape(kBox), point = shape("POINT (5 5)");
  EXPECT_TRUE(GX_shape_is_containing(box.get(), point.get()));
  EXPECT_FALSE(GX_shape_is_within(nullptr, box.get()));
  EXPECT_TRUE(GX_shape_is_equal(nullptr, nullptr));
  EXPECT_FALSE(GX_shape_is_equal(box.get(), nullptr));
  int32_t mask = 0;
  EXPECT_EQ(GX_shape_find_relation(box.get(), point.get(), &mask), 0);
  EXPECT_EQ(mask, 0x10);
  EXPECT_EQ(GX_shape_find_relation(nullptr, point.get(), &mask), GXE_BAD_SHAPE);
}

TEST(ShapeRelations, AreTestedByTexts) {
  const Shape box = shape(kBox), point = shape("POINT (5 5)");
  GX_CBM_INFO info{};
  ASSERT_EQ(GX_shape_find_CBM_relation(box.get(), point.get(), &info), 0);
  EXPECT_EQ(info.primary_entity_type, GX_AREA);
  int32_t result = 7;
  EXPECT_EQ(GX_shape_evaluate_CBM(&info, "no relation", &result), GXE_RELATION_SYNTAX);
  EXPECT_EQ(result, 7);
  EXPECT_EQ(GX_shape_evaluate_CBM(&info, "t*****ff*", &result), 0);
  EXPECT_EQ(result, 1);
  EXPECT_EQ(GX_shape_relation(point.get(), box.get(), 1, "NOT T*F**F***", &result), 0);
  EXPECT_EQ(result, 0);
}

TEST(DerivedShapes, BringTheAnnotationOfOneSource) {
  const Shape box = shape(kBox), target = shape();
  const Anno text = anno();
  GX_anno_set_text(text.get(), "box");
  ASSERT_EQ(GX_shape_set_anno(box.get(), text.get()), 0);
  ASSERT_EQ(GX_shape_set_cad(target.get(), cad("cad").get()), 0);
  const GX_ENVELOPE window{5, 5, 50, 50};
  ASSERT_EQ(GX_shape_clip(box.get(), &window, target.get()), 0);
  EXPECT_TRUE(GX_shape_has_anno(target.get()) && !GX_shape_has_cad(target.get()));
  EXPECT_TRUE(
      GX_shape_is_equal(target.get(), shape("POLYGON ((5 5, 10 5, 10 10, 5 10, 5 5))").get()));

  const Shape other = shape("POLYGON ((5 0, 20 0, 20 10, 5 10, 5 0))");
  ASSERT_EQ(GX_shape_union(box.get(), other.get(), target.get()), 0);
  EXPECT_FALSE(GX_shape_has_anno(target.get()));
  // The target may be one of the sources.
  ASSERT_EQ(GX_shape_difference(box.get(), other.get(), box.get()), 0);
  EXPECT_TRUE(GX_shape_is_equal(box.get(), shape("POLYGON ((0 0, 5 0, 5 10, 0 10, 0 0))").get()));
  EXPECT_FALSE(GX_shape_has_anno(box.get()));
}

TEST(DerivedShapes, KnowTheirModes) {
  const Shape lines = shape("MULTILINESTRING ((0 0, 4 0, 4 4), (4 4, 0 4, 0 0))"), target = shape();
  EXPECT_EQ(GX_shape_build(lines.get(), GX_Build_Polygons_From_All_Rings, 0, 0, target.get()), 0);
  EXPECT_TRUE(GX_shape_is_equal(target.get(), shape("POLYGON ((0 0, 4 0, 4 4, 0 4, 0 0))").get()));
  EXPECT_EQ(GX_shape_build(lines.get(), GX_Build_SimpleLines, 0, 0, target.get()), 0);
  EXPECT_EQ(target->entity_type & ~GX_MULTIPART, GX_SIMPLE_LINE);
  EXPECT_EQ(GX_shape_build(lines.get(), 5, 0, 0, target.get()), GXE_INVALID_PARAMETER);
}

TEST(DerivedShapes, AreWhatTheirNamesSay) {
  const Shape target = shape();
  const auto result = [&](int32_t status) {
    EXPECT_EQ(status, 0);
    return text_of(target);
  };
  const Shape box = shape(kBox), line = shape("LINESTRING ZM (0 0 1 0, 10 0 3 10, 10 10 5 20)");
  const Shape corner = shape("POLYGON ((5 5, 15 5, 15 15, 5 15, 5 5))");
  EXPECT_EQ(result(GX_shape_symmetrical_difference(box.get(), box.get(), target.get())), "nil");
  EXPECT_EQ(result(GX_shape_as_line(box.get(), target.get())),
            text_of(shape("LINESTRING (0 0, 10 0, 10 10, 0 10, 0 0)")));
  EXPECT_EQ(result(GX_shape_as_point(line.get(), target.get())),
            text_of(shape("MULTIPOINT ZM (0 0 1 0, 10 0 3 10, 10 10 5 20)")));
  EXPECT_EQ(GX_shape_as_simple_line(shape("POINT (1 1)").get(), target.get()),
            GXE_INCOMPATIBLE_SHAPES);
  EXPECT_EQ(result(GX_shape_interpolate_by_measures(line.get(), 5, target.get())),
            text_of(shape("LINESTRING ZM (0 0 1 0, 5 0 2 5, 10 0 3 10, 10 5 4 15, 10 10 5 20)")));
  EXPECT_EQ(result(GX_shape_filter_coordinates(
                shape("LINESTRING (0 0, 0.1 0, 5 0, 5.1 0, 10 0)").get(), 1, target.get())),
            text_of(shape("LINESTRING (0 0, 5 0, 10 0)")));
  ASSERT_EQ(GX_shape_generate_convex_hull(line.get(), target.get()), 0);
  EXPECT_TRUE(GX_shape_is_equal(target.get(), shape("POLYGON ((0 0, 10 0, 10 10, 0 0))").get()));

  // z of what an overlay makes is found between the points of its sources.
  ASSERT_EQ(
      GX_shape_difference(shape("LINESTRING Z (0 0 0, 10 0 10)").get(), corner.get(), target.get()),
      0);
  EXPECT_EQ(text_of(target), text_of(shape("LINESTRING Z (0 0 0, 10 0 10)")));
  const GX_ENVELOPE window{5, -5, 50, 50};
  EXPECT_EQ(
      result(GX_shape_clip(shape("LINESTRING Z (0 0 0, 10 0 10)").get(), &window, target.get())),
      text_of(shape("LINESTRING Z (5 0 5, 10 0 10)")));

  double area = 0;
  ASSERT_EQ(GX_shape_generate_buffer(shape("POINT (5 5)").get(), 2, 1000, target.get()), 0);
  ASSERT_EQ(TqShapeGetArea(target.get(), 0, &area), 0);
  EXPECT_NEAR(area, 4 * M_PI, 0.03);
  EXPECT_EQ(GX_shape_generate_buffer(box.get(), 2, 3, target.get()), GXE_TOO_MANY_POINTS);
  // A kilometre around a place on the earth.
  const Coordref degrees = coordref(1e9, 4326);
  TqCoordRefSetXY(degrees.get(), -400, -400, 1e9);
  ASSERT_EQ(GX_shape_generate_buffer_using_units(shape("POINT (9 50)", degrees.get()).get(),
                                                 "kilometers", 1, 16, 1000, target.get()),
            0);
  ASSERT_EQ(TqShapeGetAreaLU(target.get(), "meters", &area), 0);
  EXPECT_NEAR(area / 1e6, 8 * std::sin(M_PI / 8), 1e-3);  // with 16 corners
}

TEST(DerivedShapes, ComeInArrays) {
  const Shape box = shape(kBox), other = shape("POLYGON ((5 0, 20 0, 20 10, 5 10, 5 0))");
  const Shape first = shape(), second = shape();
  GX_SHAPE** common = nullptr;
  int32_t count = -1;
  ASSERT_EQ(GX_shape_overlay(box.get(), other.get(), &count, first.get(), &common, second.get()),
            0);
  ASSERT_EQ(count, 1);
  EXPECT_TRUE(GX_shape_is_equal(common[0], shape("POLYGON ((5 0, 10 0, 10 10, 5 10, 5 0))").get()));
  EXPECT_TRUE(GX_shape_is_equal(first.get(), shape("POLYGON ((0 0, 5 0, 5 10, 0 10, 0 0))").get()));
  GX_shape_free_array(count, common);

  ASSERT_EQ(GX_shape_intersect(box.get(), shape("POINT (50 50)").get(), &count, &common), 0);
  EXPECT_EQ(count, 0);
  EXPECT_EQ(common, nullptr);
  EXPECT_EQ(GX_shape_intersect(box.get(), nullptr, &count, nullptr), GXE_NULL_POINTER);
  EXPECT_EQ(GX_shape_intersect(box.get(), nullptr, &count, &common), GXE_BAD_SHAPE);

  const Shape route = shape("LINESTRING M (0 0 0, 10 0 100)");
  ASSERT_EQ(GX_shape_find_along(route.get(), 50, &count, &common), 0);
  ASSERT_EQ(count, 1);
  EXPECT_EQ(common[0]->points[0].x, shape("POINT (5 0)")->points[0].x);
  GX_shape_free_array(count, common);
}

}  // namespace
}  // namespace kob::testing
