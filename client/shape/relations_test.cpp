#include <gtest/gtest.h>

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
