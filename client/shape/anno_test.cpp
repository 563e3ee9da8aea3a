/*
 * Tests annotation records: their defaults, the values they refuse, the room for text, and the
 * shapes they own. Besides return codes, the tests look at fields of the record directly, to show
 * that a refused call left the old value in place.
 */
#include "client/shape/anno.h"

#include <cstring>

#include "tests/support/test_shape.h"

using namespace kob::testing;

namespace {

TEST(Anno, BeginsWithItsDefaults) {
  const Anno label = anno();
  // The alignment starts at 9 so that the 0 expected below must have been written by the getter.
  int32_t justification = 0, alignment = 9;
  EXPECT_EQ(GX_anno_get_justification(label.get(), &justification), 0);
  EXPECT_EQ(justification, 7);
  EXPECT_EQ(GX_anno_get_alignment(label.get(), &alignment), 0);
  EXPECT_EQ(alignment, 0);
  EXPECT_EQ(GX_anno_get_level(nullptr, &alignment), GXE_BAD_ANNO);
  GX_ANNO filled;
  // Bytes other than zero show that initializing clears whatever was there instead of relying on
  // it.
  std::memset(static_cast<void*>(&filled), 0x55, sizeof filled);
  EXPECT_EQ(GXS_anno_info_ok(&filled), GXE_BAD_ANNO);
  EXPECT_EQ(GXS_initialize_anno(&filled), 0);
  EXPECT_EQ(GXS_anno_info_ok(&filled), 0);
  EXPECT_EQ(filled.leader_line, nullptr);
}

TEST(Anno, RefusesWhatIsOutOfRangeAndStaysAsItWas) {
  const Anno label = anno();
  EXPECT_EQ(GX_anno_set_justification(label.get(), 9), 0);
  EXPECT_EQ(GX_anno_set_justification(label.get(), 10), GXE_INVALID_PARAMETER);
  EXPECT_EQ(label->justification, 9);
  EXPECT_EQ(GX_anno_set_level(label.get(), -1), GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_anno_set_text_size(label.get(), 2, 0), 0);
  EXPECT_EQ(GX_anno_set_text_size(label.get(), -0.5, 1), GXE_INVALID_PARAMETER);
  EXPECT_EQ(label->height, 2);
  double height = 0;
  // One missing output is enough to be refused, though height is given.
  EXPECT_EQ(GX_anno_get_text_size(label.get(), &height, nullptr), GXE_NULL_POINTER);
  // The record that holds the alignment is there even when the value is refused.
  EXPECT_EQ(GX_anno_set_alignment(label.get(), 5), GXE_INVALID_PARAMETER);
  ASSERT_NE(label->alignment, nullptr);
  EXPECT_EQ(label->alignment->Align, 0);
  EXPECT_EQ(GX_anno_get_alignment(label.get(), nullptr), GXE_INVALID_PARAMETER);
}

TEST(Anno, HoldsTextsUpToItsRoom) {
  const Anno label = anno();
  // The field has room for 254 characters and the terminator, so 255 is one too many.
  const std::u16string longest(254, u'a'), longer(255, u'a');
  EXPECT_EQ(GX_anno_set_textW(label.get(), longest.c_str()), 0);
  EXPECT_EQ(GX_anno_set_textW(label.get(), longer.c_str()), GXE_INVALID_PARAMETER);
  char text[255];
  EXPECT_EQ(GX_anno_get_text(label.get(), text), 0);
  EXPECT_EQ(std::strlen(text), 254u);
  // The bytes c3 b6 are one letter in UTF-8, so five bytes become four wide characters.
  EXPECT_EQ(GX_anno_set_text(label.get(), "K\xc3\xb6ln"), 0);
  EXPECT_EQ(std::u16string(label->text), u"K\u00f6ln");
  EXPECT_EQ(GX_anno_set_text(label.get(), nullptr), GXE_NULL_POINTER);
  EXPECT_EQ(GX_anno_get_text(label.get(), nullptr), GXE_NULL_POINTER);
}

TEST(Anno, LeaderAndPlacementShareAReference) {
  const Anno label = anno(), copy = anno();
  // got starts as a point so that the nil expected below proves the getter wrote to it.
  const Shape line = shape("LINESTRING (0 0, 1 1)"), got = shape("POINT (5 5)");
  EXPECT_EQ(GX_anno_set_placement(label.get(), line.get()), 0);
  const Shape elsewhere = shape("LINESTRING (0 0, 2 2)", coordref(5).get());
  EXPECT_EQ(GX_anno_set_leader(label.get(), elsewhere.get()), GXE_INCOMPATIBLE_COORDREFS);
  EXPECT_EQ(GX_anno_get_leader(label.get(), got.get()), 0);
  EXPECT_EQ(text_of(got), "nil");
  EXPECT_EQ(GX_anno_set_leader(label.get(), line.get()), 0);
  // 584 is the record alone, as no alignment was set; each line adds 336 and 2 points of 16 bytes,
  // which makes 1320.
  EXPECT_EQ(GXS_anno_size(label.get()), 584 + 2 * (336 + 2 * 16));

  EXPECT_EQ(GX_anno_duplicate(label.get(), copy.get()), 0);
  EXPECT_EQ(GX_anno_get_leader(copy.get(), got.get()), 0);
  EXPECT_EQ(text_of(got), text_of(line));
  EXPECT_EQ(GX_anno_set_leader(label.get(), shape().get()), 0);  // takes it away
  // copy still holds the leader from the first duplicate, which this one has to remove.
  EXPECT_EQ(GX_anno_duplicate(label.get(), copy.get()), 0);
  EXPECT_EQ(copy->leader_line, nullptr);
  EXPECT_NE(copy->placement, nullptr);
  EXPECT_EQ(GX_anno_set_leader(label.get(), nullptr), GXE_BAD_SHAPE);
}

}  // namespace
