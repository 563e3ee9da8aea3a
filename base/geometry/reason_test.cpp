/*
 * Provokes refusals and checks the words told for them, and that they are told only for their own
 * status. One test reads bad shapes from text; the other changes references step by step, so each
 * expectation there rests on the changes before it.
 */
#include "base/geometry/reason.h"

#include "base/geometry/test_shapes.h"
#include "kob/status.h"

namespace kob::shape {
namespace {

std::string reason(int32_t status) {
  char text[200];
  EXPECT_EQ(TqsGetReason(status, text, sizeof text), 0);
  return text;
}

TEST(Reason, TellsWhereAndWhat) {
  struct Case {
    const char* text;
    int32_t status;
    const char* reason;
  };
  const TestShape target = empty();
  TqCoordRefSetPrecision(target->coordref, 32);
  // The upper ends follow from 2147483647 units: at 1000 to one, -1000 + 2147483.647 is rounded to
  // 2146483.65; at 100 to one, -100 + 21474836.47 gives 21474736.47.
  for (const Case& c : {Case{"POINT (5e6 2)", GXE_COORDINATE_OUT_OF_RANGE,
                             "x is 5000000; the reference keeps -1000 to 2146483.65"},
                        Case{"POINT Z (5 2 -200.5)", GXE_COORDINATE_OUT_OF_RANGE,
                             "z is -200.5; the reference keeps -100 to 21474736.47"},
                        Case{"POLYGON ((0 0, 4 4, 4 0, 0 4, 0 0))", GXE_SELF_INTERSECTING,
                             "the boundary crosses itself at 2 2"},
                        Case{"POLYGON ((0 0, 4 0, 4 4, 0 0), (9 9, 9 8, 8 8, 9 9))",
                             GXE_SHELL_MISSES_HOLES, "a hole lies outside of its shell at 9 9"}}) {
    // Otherwise the note of the case before could pass for this one's.
    TqsForgetReason();
    EXPECT_NE(TqShapeFromText(0, c.text, nullptr, target.get()), 0) << c.text;
    EXPECT_EQ(reason(c.status), c.reason);
    EXPECT_EQ(reason(GXE_FAILED), "");  // another status has another cause
  }
  TqsForgetReason();
  EXPECT_EQ(reason(GXE_SHELL_MISSES_HOLES), "");
  EXPECT_EQ(TqCoordRefSetById(target->coordref, 4327000), TQ_BAD_COORDSYS_ID);
  EXPECT_EQ(reason(GXE_INVALID_COORDSYS_ID), "no system has the number 4327000");
}

TEST(Reason, TellsHowReferencesDiffer) {
  const TestShape a = empty(), b = empty();
  EXPECT_EQ(TqsCompareCoordRefs(a->coordref, b->coordref, 0), 0);
  TqCoordRefSetXY(b->coordref, -400, -1000, 1000);
  EXPECT_EQ(TqsCompareCoordRefs(a->coordref, b->coordref, 0), TQ_INCOMPATIBLE_COORDREFS);
  EXPECT_EQ(reason(GXE_INCOMPATIBLE_COORDREFS), "false x is -1000 here and -400 there");
  // False x still differs, but systems are compared before numbers, so the system is named now.
  TqCoordRefSetById(a->coordref, 4326);
  TqsCompareCoordRefs(a->coordref, b->coordref, 0);
  EXPECT_EQ(reason(GXE_INCOMPATIBLE_COORDREFS),
            "the coordinate system is WGS 84 here and none there");
  GX_SHAPE* bare = nullptr;
  ASSERT_EQ(TqShapeCreate(nullptr, &bare), 0);
  TqsCompareCoordRefs(bare->coordref, a->coordref, 0);
  EXPECT_EQ(reason(GXE_INCOMPATIBLE_COORDREFS), "the shape has no coordinate reference");
  TqShapeFree(bare);

  const TestShape stored = empty(), with_heights = empty();
  ASSERT_EQ(TqCoordRefSetVertCsById(with_heights->coordref, 5773), 0);
  // Missing heights are forgiven in the second reference only, so the same pair fails the other
  // way round.
  EXPECT_EQ(TqsCompareCoordRefs(with_heights->coordref, stored->coordref, 0), 0);
  EXPECT_EQ(TqsCompareCoordRefs(stored->coordref, with_heights->coordref, 0),
            TQ_INCOMPATIBLE_COORDREFS);
}

}  // namespace
}  // namespace kob::shape
