/*
 * Builds shapes through the client's constructors and compares them as text with shapes from the
 * test support, or asks the query functions what they contain. Some tests reuse one shape for
 * several calls, so a later call also shows that the former geometry is gone. Others look at
 * failures: which status wins when several arguments are wrong, and that attachments survive. The
 * last two turn to the queries themselves, with expected values that follow from the coordinates.
 */
#include <gtest/gtest.h>

#include <vector>

#include "kob/shape_constructors.h"
#include "kob/shape_queries.h"
#include "tests/support/test_shape.h"

namespace kob::testing {
namespace {

TEST(ShapeConstructors, TakePartsAndValues) {
  const Shape s = shape();
  const GX_POINT points[] = {{1, 1}, {2, 2}, {3, 3}, {5, 5}, {6, 6}};
  const double z[] = {1, 2, 3, 4, 5}, m[] = {5, 4, 3, 2, 1};
  const int32_t offsets[] = {0, 3};
  ASSERT_EQ(GX_shape_generate_line(5, 2, offsets, points, z, m, s.get()), 0);
  // The numbers are x, y, z, m: the first point has z[0] = 1 and m[0] = 5.
  EXPECT_EQ(text_of(s), text_of(shape("MULTILINESTRING ZM ((1 1 1 5, 2 2 2 4, 3 3 3 3), "
                                      "(5 5 4 2, 6 6 5 1))")));
  ASSERT_EQ(GX_shape_generate_point(2, points, nullptr, nullptr, s.get()), 0);
  EXPECT_EQ(text_of(s), text_of(shape("MULTIPOINT (1 1, 2 2)")));
  // The line before had z values; the new points have none, so the old array must not stay behind.
  EXPECT_EQ(s->z, nullptr);
  EXPECT_EQ(GX_shape_generate_polygon(3, 1, nullptr, points, nullptr, nullptr, s.get()),
            GXE_TOO_FEW_POINTS);
}

TEST(ShapeConstructors, DropAttachmentsOnlyWhenTheySucceed) {
  const Shape s = shape();
  ASSERT_EQ(GX_shape_set_anno(s.get(), anno().get()), 0);
  ASSERT_EQ(GX_shape_set_cad(s.get(), cad("cad").get()), 0);
  const GX_ENVELOPE outside{-1e300, 0, 1, 1}, inside{0, 0, 1, 1};
  EXPECT_EQ(GX_shape_generate_rectangle(&outside, s.get()), GXE_COORDINATE_OUT_OF_RANGE);
  EXPECT_TRUE(GX_shape_has_anno(s.get()) && GX_shape_has_cad(s.get()));
  EXPECT_EQ(GX_shape_generate_rectangle(&inside, s.get()), 0);
  EXPECT_FALSE(GX_shape_has_anno(s.get()) || GX_shape_has_cad(s.get()));
}

TEST(ShapeConstructors, KeepWhatCurvesAreMadeOf) {
  const Shape s = shape();
  const GX_KOBPOINT center{5, 6, 7, 8};
  GX_KOBPOINT c{};
  double angle = 0, major = 0, minor = 0;
  int32_t type = 0, count = 0, has_z = 0, has_m = 0;
  // The centre's measure, 8, is left out because `has_m` is 0.
  ASSERT_EQ(GX_shape_generate_ellipseZM(&center, 4, 2, 30, 36, 1, 0, s.get()), 0);
  EXPECT_TRUE(GX_shape_is_parametric(s.get()));
  EXPECT_EQ(GX_shape_get_parametric_type(s.get(), &type), 0);
  EXPECT_EQ(type, GX_PARAMETRIC_ELLIPSE);
  ASSERT_EQ(GX_shape_get_ellipse(s.get(), &c, &angle, &major, &minor, &count, &has_z, &has_m), 0);
  EXPECT_EQ(std::vector<double>({c.x, c.y, c.z, major, minor}),
            std::vector<double>({5, 6, 7, 4, 2}));
  // Compared with a tolerance, so that a conversion of the angle and back may cost the last
  // digits.
  EXPECT_NEAR(angle, 30, 1e-9);
  EXPECT_TRUE(has_z && !has_m);
  // An ellipse with unequal axes is not handed out as a circle.
  EXPECT_NE(GX_shape_get_circle(s.get(), &c, &major, &count, &has_z, &has_m), 0);
}

TEST(ShapeConstructors, ReadOtherForms) {
  const Shape s = shape(), part = shape();
  ASSERT_EQ(GX_shape_generate_from_text("MULTIPOINT (1 1, 2 2)", s.get()), 0);
  ASSERT_EQ(GX_shape_generate_from_part(s.get(), 2, part.get()), 0);
  EXPECT_EQ(text_of(part), text_of(shape("POINT (2 2)")));
  EXPECT_EQ(GX_shape_generate_from_part(s.get(), 3, part.get()), GXE_PART_NOT_FOUND);
  EXPECT_EQ(GX_shape_generate_from_text("POINT (1 1", s.get()), GXE_SHAPE_TEXT_PARENTHESES);
  EXPECT_EQ(GX_shape_generate_from_text(nullptr, s.get()), GXE_NULL_POINTER);
  EXPECT_EQ(GX_shape_generate_from_text(nullptr, nullptr), GXE_BAD_SHAPE);
  EXPECT_EQ(GX_shape_generate_from_WKB(nullptr, s.get()), GXE_NULL_POINTER);
}

TEST(ShapeQueries, TellPartsAndMeasures) {
  // A square of 100 with a hole of 4 leaves 96; the rings are 40 and 8 long, which makes 48, and 5
  // points each make 10. The hole counts as a subpart, not as a part, so asking for part 2 fails.
  const Shape s = shape("POLYGON ((0 0, 10 0, 10 10, 0 10, 0 0), (2 2, 2 4, 4 4, 4 2, 2 2))");
  int32_t type = 0, parts = 0, subparts = 0, points = 0;
  double area = 0, length = 0;
  GX_ENVELOPE e{};
  EXPECT_EQ(GX_shape_get_type(s.get(), &type), 0);
  EXPECT_EQ(GX_shape_get_num_parts(s.get(), &parts, &subparts), 0);
  EXPECT_EQ(GX_shape_get_num_points(s.get(), 0, 0, &points), 0);
  EXPECT_EQ(GX_shape_get_area(s.get(), 0, &area), 0);
  EXPECT_EQ(GX_shape_get_length(s.get(), 0, &length), 0);
  EXPECT_EQ(GX_shape_get_extent(s.get(), 0, &e), 0);
  EXPECT_EQ((std::vector<double>{double(type), double(parts), double(subparts), double(points),
                                 area, length, e.maxx}),
            (std::vector<double>{GX_AREA, 1, 2, 10, 96, 48, 10}));
  EXPECT_EQ(GX_shape_get_area(s.get(), 2, &area), GXE_PART_NOT_FOUND);
  EXPECT_EQ(GX_shape_get_area_in_units(s.get(), "parsecs", &area), GXE_INVALID_UNIT_NAME);
  double distance = 0;
  // The nearest point is the corner (10, 10), 3 and 4 units away, so the distance is 5.
  EXPECT_EQ(GX_shape_calculate_distance(s.get(), shape("POINT (13 14)").get(), &distance, 1), 0);
  EXPECT_EQ(distance, 5);
  EXPECT_EQ(GX_shape_calculate_distance(s.get(), nullptr, &distance, 1), GXE_BAD_SHAPE);
  EXPECT_TRUE(GX_shape_is_polygon(s.get()) && !GX_shape_is_multipart(s.get()));
  EXPECT_FALSE(GX_shape_is_nil(nullptr));
}

TEST(ShapeQueries, HandRingsOutInEitherDirection) {
  const Shape s = shape("POLYGON ((0 0, 10 0, 10 10, 0 0))");
  // Reversing a closed ring leaves its first and last point in place, so the second one shows the
  // direction: it is (10, 0) or (10, 10).
  const auto second = [&](int32_t rotation) {
    GX_POINT points[4];
    EXPECT_EQ(GX_shape_get_points(s.get(), 1, rotation, nullptr, points, nullptr, nullptr), 0);
    return points[1].y;
  };
  // 7 must act like GX_DEFAULT_ROTATION rather than fail.
  EXPECT_EQ(second(7), second(GX_DEFAULT_ROTATION));
  EXPECT_NE(second(GX_LEFT_HAND_ROTATION), second(GX_RIGHT_HAND_ROTATION));
  EXPECT_EQ(GX_shape_get_points(nullptr, 1, 0, nullptr, nullptr, nullptr, nullptr), GXE_BAD_SHAPE);
  EXPECT_EQ(GX_shape_get_points(s.get(), 1, 0, nullptr, nullptr, nullptr, nullptr),
            GXE_NULL_POINTER);
}

}  // namespace
}  // namespace kob::testing
