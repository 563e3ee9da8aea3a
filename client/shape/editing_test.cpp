/*
 * Runs the editing functions on small shapes written as text and compares the text of the result
 * with that of the expected shape, so that both sides go through the same conversion. Each test
 * carries its shapes from one step to the next, so the order of the calls matters: a later
 * expectation often includes earlier changes. Invalid areas come from the area helper, which turns
 * a line into an area by hand.
 */
#include <gtest/gtest.h>

#include "kob/shape_editing.h"
#include "kob/shape_relations.h"
#include "tests/support/test_shape.h"

namespace kob::testing {
namespace {

TEST(ShapeEditing, LeavesShapesWithCadAlone) {
  const Shape line = shape("LINESTRING (0 0, 5 5, 9 0)");
  const GX_KOBPOINT from{5, 5, 0, 0}, to{5, 6, 0, 0};
  ASSERT_EQ(GX_shape_set_cad(line.get(), cad("cad").get()), 0);
  EXPECT_EQ(GX_shape_make_nil(line.get()), GXE_SHAPE_HAS_CAD);
  // Null takes away the data but not the record. Moving a point is therefore still refused, while
  // making the shape nil is now allowed.
  ASSERT_EQ(GX_shape_set_cad(line.get(), nullptr), 0);
  // The record is still there.
  EXPECT_EQ(GX_shape_move_point(line.get(), &from, &to), GXE_SHAPE_HAS_CAD);
  EXPECT_EQ(text_of(line), text_of(shape("LINESTRING (0 0, 5 5, 9 0)")));
  EXPECT_EQ(GX_shape_make_nil(line.get()), 0);
  EXPECT_EQ(text_of(line), "nil");
  // The record outlasts even that: the nil shape still takes no part.
  EXPECT_EQ(GX_shape_add_part(shape("POINT (1 1)").get(), line.get()), GXE_SHAPE_HAS_CAD);
  EXPECT_EQ(GX_shape_move_point(nullptr, &from, &to), GXE_BAD_SHAPE);
}

TEST(ShapeEditing, ChangesPointsAndParts) {
  const Shape line = shape("LINESTRING (0 0, 5 5, 9 0)");
  const GX_KOBPOINT from{5, 5, 0, 0}, to{5, 6, 0, 0}, nowhere{7, 7, 0, 0};
  ASSERT_EQ(GX_shape_move_point(line.get(), &from, &to), 0);
  EXPECT_EQ(text_of(line), text_of(shape("LINESTRING (0 0, 5 6, 9 0)")));
  // Only an existing vertex can be deleted, and (7 7) is none.
  EXPECT_EQ(GX_shape_delete_point(line.get(), &nowhere), GXE_POINT_NOT_FOUND);
  ASSERT_EQ(GX_shape_add_part(shape("LINESTRING (20 20, 30 30)").get(), line.get()), 0);
  EXPECT_EQ(text_of(line), text_of(shape("MULTILINESTRING ((0 0, 5 6, 9 0), (20 20, 30 30))")));
  EXPECT_EQ(GX_shape_delete_part(line.get(), 3), GXE_PART_NOT_FOUND);
  // Parts count from 1, so (20 20, 30 30) is left as the only part, and the replacement below
  // swaps the whole geometry.
  ASSERT_EQ(GX_shape_delete_part(line.get(), 1), 0);

  const Shape labelled = shape("LINESTRING (1 1, 2 2)");
  ASSERT_EQ(GX_shape_set_anno(labelled.get(), anno().get()), 0);
  ASSERT_EQ(GX_shape_replace_part(labelled.get(), 1, line.get()), 0);
  EXPECT_TRUE(GX_shape_has_anno(line.get()));
  EXPECT_EQ(text_of(line), text_of(labelled));
}

TEST(ShapeEditing, ChangesPathsAndHoles) {
  const Shape line = shape("LINESTRING (0 0, 2 0, 4 0, 6 0, 8 0)");
  const GX_KOBPOINT from{2, 0, 0, 0}, mid{4, 0, 0, 0}, to{6, 0, 0, 0}, end{8, 0, 0, 0};
  const GX_KOBPOINT detour[] = {{3, 5, 0, 0}, {5, 5, 0, 0}}, nowhere{3, 3, 0, 0};
  EXPECT_EQ(GX_shape_change_path(line.get(), &from, &nowhere, &to, detour, 2),
            GXE_PATH_NOT_IN_SHAPE);
  // The ends of the path stay and what lies between them is exchanged: (4 0) gives way to (3 5)
  // and (5 5).
  ASSERT_EQ(GX_shape_change_path(line.get(), &from, &mid, &to, detour, 2), 0);
  EXPECT_EQ(text_of(line), text_of(shape("LINESTRING (0 0, 2 0, 3 5, 5 5, 6 0, 8 0)")));
  const GX_KOBPOINT further{9, 9, 0, 0};
  ASSERT_EQ(GX_shape_extend_line(line.get(), &end, &further, 1), 0);
  // The middle point only identifies the path. Both points of the detour go, though just one is
  // named.
  ASSERT_EQ(GX_shape_delete_path(line.get(), &from, &detour[0], &to), 0);
  EXPECT_EQ(text_of(line), text_of(shape("LINESTRING (0 0, 2 0, 6 0, 8 0, 9 9)")));

  // Half a circle over the path, through its top.
  const Shape path = shape("LINESTRING (0 0, 2 0, 4 1, 6 0, 8 0)");
  const GX_KOBPOINT top{4, 1, 0, 0};
  // The ends are 4 apart, so a radius of 2 gives half a circle around (4 0). Two segments need one
  // point between the ends, the top at (4 2), which takes the place of (4 1).
  ASSERT_EQ(GX_shape_replace_path_with_arc(path.get(), &from, &top, &to, 2, 2), 0);
  EXPECT_EQ(text_of(path), text_of(shape("LINESTRING (0 0, 2 0, 4 2, 6 0, 8 0)")));
  // The same three points no longer describe a path, as (4 1) is gone from the line.
  EXPECT_EQ(GX_shape_replace_path_with_arc(path.get(), &from, &top, &to, 1, 2),
            GXE_PATH_NOT_IN_SHAPE);

  const Shape area = shape("POLYGON ((0 0, 10 0, 10 10, 0 10, 0 0))");
  const GX_KOBPOINT hole[] = {{2, 2, 0, 0}, {2, 4, 0, 0}, {4, 4, 0, 0}, {2, 2, 0, 0}};
  // Lies within the triangle of the hole, which is how the hole to delete is chosen.
  const GX_POINT inside{2.5, 3.5};
  ASSERT_EQ(GX_shape_add_island(area.get(), hole, 4), 0);
  EXPECT_EQ(text_of(area),
            text_of(shape("POLYGON ((0 0, 10 0, 10 10, 0 10, 0 0), (2 2, 2 4, 4 4, 2 2))")));
  ASSERT_EQ(GX_shape_delete_island(area.get(), &inside), 0);
  EXPECT_EQ(text_of(area), text_of(shape("POLYGON ((0 0, 10 0, 10 10, 0 10, 0 0))")));
}

TEST(ShapeEditing, GivesTheAnnotationTheSameReference) {
  const Shape point = shape("POINT (1 1)");
  const Anno text = anno();
  ASSERT_EQ(GX_anno_set_leader(text.get(), shape("LINESTRING (0 0, 1 1)").get()), 0);
  ASSERT_EQ(GX_shape_set_anno(point.get(), text.get()), 0);
  const Coordref other = coordref(50);
  const int64_t x = point->points[0].x;
  ASSERT_EQ(GX_shape_set_coordref(point.get(), other.get()), 0);
  // The stored integer is the same as before: the reference is exchanged and the point is not
  // converted to it.
  EXPECT_EQ(point->points[0].x, x);
  EXPECT_TRUE(TqCoordRefIsEqual(point->coordref, other.get()));
  EXPECT_TRUE(TqCoordRefIsEqual(point->anno->leader_line->coordref, other.get()));
}

// An area whose points are put in by hand, past the checks of the constructors.
Shape area(const char* line) {
  Shape s = shape(line);
  // A line may have its points in any order, so the ring gets in unchecked and only then changes
  // its type.
  s->entity_type = GX_AREA;
  TqsShapeSetCalcFlags(s.get(), 0);
  return s;
}

TEST(ShapeEditing, TestsAndRepairs) {
  // Starts at a value that neither function reports, so the first 0 must have been written by the
  // call.
  int32_t flag = -1;
  const Shape good = shape("POLYGON ((0 0, 10 0, 10 10, 0 10, 0 0))");
  EXPECT_EQ(GX_shape_test(good.get(), &flag), 0);
  EXPECT_EQ(flag, 0);
  EXPECT_EQ(GX_shape_repair(good.get(), &flag), 0);
  // The flag has another sense here: 1 from the repair means that nothing was changed, while 1
  // from the test means that the order is wrong.
  EXPECT_EQ(flag, 1);

  const Shape clockwise = area("LINESTRING (0 0, 0 10, 10 10, 10 0, 0 0)");
  EXPECT_EQ(GX_shape_test(clockwise.get(), &flag), 0);
  EXPECT_EQ(flag, 1);
  EXPECT_EQ(GX_shape_repair(clockwise.get(), &flag), 0);
  EXPECT_EQ(flag, 0);
  EXPECT_TRUE(GX_shape_is_equal(clockwise.get(), good.get()));

  // The edge from (0 0) to (10 10) crosses the one from (10 0) to (0 5) near (3.3 3.3).
  const Shape bow_tie = area("LINESTRING (0 0, 10 10, 10 0, 0 5, 0 0)");
  bow_tie->feature_id = 77;
  EXPECT_EQ(GX_shape_test(bow_tie.get(), &flag), GXE_SELF_INTERSECTING);
  EXPECT_EQ(GX_shape_repair(bow_tie.get(), &flag), 0);
  EXPECT_EQ(flag, 0);
  EXPECT_EQ(GX_shape_test(bow_tie.get(), &flag), 0);
  // The id survives although the repaired geometry is made in another shape and copied back.
  EXPECT_EQ(bow_tie->feature_id, 77);

  // All points have a y of 0, so the ring encloses nothing and no repair can help.
  const Shape flat = area("LINESTRING (0 0, 10 0, 5 0, 0 0)");
  EXPECT_EQ(GX_shape_repair(flat.get(), &flag), GXE_SHELL_HAS_NO_AREA);
  EXPECT_EQ(flag, 1);
  EXPECT_EQ(GX_shape_repair(good.get(), nullptr), GXE_NULL_POINTER);
}

}  // namespace
}  // namespace kob::testing
