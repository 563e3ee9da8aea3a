/*
 * Drives the column description through its public functions, on a record that the fixture creates
 * before a test and frees after it. The tests follow state across calls: bits that outlive a
 * change of type, sizes that are stored but not always shown, and a default text that two records
 * must not share. Fields are touched directly where a test needs a value or a view that it does
 * not take from a public function.
 */
#include <gtest/gtest.h>

#include <string>

#include "base/system/text.h"
#include "kob.h"

namespace kob {
namespace {

class ColumnMetadata : public testing::Test {
 protected:
  // A fatal failure in SetUp keeps the test body from running, so the tests need not look at
  // column_ for null.
  void SetUp() override { ASSERT_EQ(GX_column_metadata_create(&column_), GXE_SUCCESS); }
  void TearDown() override { GX_column_metadata_free(column_); }
  GX_COLUMN_METADATA* column_ = nullptr;
};

TEST_F(ColumnMetadata, TellsDatesFromShapes) {
  EXPECT_EQ(GX_column_metadata_set_date_only(column_, 1), GXE_INVALID_PARAMETER);
  ASSERT_EQ(GX_column_metadata_set_type(column_, GX_DATE_TYPE), GXE_SUCCESS);
  // The type fits by now, so it is the 2 that is refused: a switch takes 0 or 1.
  EXPECT_EQ(GX_column_metadata_set_date_only(column_, 2), GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_column_metadata_set_date_only(column_, 1), GXE_SUCCESS);
  EXPECT_EQ(GX_column_metadata_is_date_only(column_), 1);
  EXPECT_EQ(GX_column_metadata_is_time_only(column_), 0);

  ASSERT_EQ(GX_column_metadata_set_type(column_, GX_SHAPE_TYPE), GXE_SUCCESS);
  // The date bit set above is still stored; the answer is 0 because the type is now a shape.
  EXPECT_EQ(GX_column_metadata_is_date_only(column_), 0);
  EXPECT_EQ(GX_column_metadata_set_shape_types(column_, 0x10002), GXE_SUCCESS);
  EXPECT_EQ(GX_column_metadata_is_3D(column_), 1);
  int32_t types = 0;
  EXPECT_EQ(GX_column_metadata_get_shape_types(column_, &types), GXE_SUCCESS);
  EXPECT_EQ(types, GX_POINT_TYPE_MASK);
  // The 3D bit alone names no shape, and the refusal leaves the earlier mask in place.
  EXPECT_EQ(GX_column_metadata_set_shape_types(column_, 0x10000), GXE_INVALID_ENTITY_MASK);
  EXPECT_EQ(GX_column_metadata_set_shape_types(column_, 0x2), GXE_SUCCESS);
  EXPECT_EQ(GX_column_metadata_is_3D(column_), 0);
  EXPECT_EQ(GX_column_metadata_is_3D(nullptr), GXE_BAD_COLUMN_METADATA);
}

TEST_F(ColumnMetadata, HasGridsOnlyWhereTheDbmsHasThem) {
  const double given[] = {1, 2, 3};
  double sizes[3];
  ASSERT_EQ(GX_column_metadata_set_grid_size(column_, given), GXE_SUCCESS);
  EXPECT_EQ(GX_column_metadata_get_grid_size(column_, sizes), GXE_WRONG_COLUMN_TYPE);
  ASSERT_EQ(GX_column_metadata_set_type(column_, GX_SHAPE_TYPE), GXE_SUCCESS);
  // The same stored sizes are read under three spatial types. The middle size is 2 where grids
  // exist and 0 under type 4, so it also tells what supports_grid_index must answer.
  for (const auto& [type, second] : {std::pair{3, 2.0}, {4, 0.0}, {5, 2.0}}) {
    ASSERT_EQ(GX_column_metadata_set_spatial_type(column_, type), GXE_SUCCESS);
    EXPECT_EQ(GX_column_metadata_get_grid_size(column_, sizes), GXE_SUCCESS);
    EXPECT_EQ(sizes[1], second);
    EXPECT_EQ(GX_column_metadata_supports_grid_index(column_), second != 0);
  }
  EXPECT_EQ(GX_column_metadata_set_spatial_type(column_, 9), GXE_INVALID_PARAMETER);
}

TEST_F(ColumnMetadata, OwnsItsDefault) {
  int32_t has_default = 1, is_virtual = 0;
  char* text = nullptr;
  // An empty text is accepted but reads back as no default, while is_virtual is still kept and
  // told.
  ASSERT_EQ(GX_column_metadata_set_default_value(column_, 1, ""), GXE_SUCCESS);
  EXPECT_EQ(GX_column_metadata_get_default_value(column_, &has_default, &is_virtual, &text),
            GXE_SUCCESS);
  EXPECT_EQ(has_default, 0);
  EXPECT_EQ(is_virtual, 1);

  // Noted by hand so that the original type differs from the present one, which the copy below
  // must not inherit.
  column_->original_kob_type = GX_CLOB_TYPE;
  ASSERT_EQ(GX_column_metadata_set_type(column_, GX_STRING_TYPE), GXE_SUCCESS);
  ASSERT_EQ(GX_column_metadata_set_default_value(column_, 0, "größe"), GXE_SUCCESS);
  GX_COLUMN_METADATA* copy = nullptr;
  ASSERT_EQ(GX_column_metadata_create(&copy), GXE_SUCCESS);
  ASSERT_EQ(GX_column_metadata_duplicate(column_, copy), GXE_SUCCESS);
  // Changing the source after the copy shows that the copy has a text of its own.
  ASSERT_EQ(GX_column_metadata_set_default_value(column_, 0, "x"), GXE_SUCCESS);
  EXPECT_EQ(GX_column_metadata_get_default_value(copy, &has_default, &is_virtual, &text),
            GXE_SUCCESS);
  EXPECT_STREQ(text, "größe");
  GX_column_metadata_free_default_value(text);
  int32_t type = 0;
  EXPECT_EQ(GX_column_metadata_get_original_type(copy, &type), GXE_SUCCESS);
  // The copy was created without an original type and so falls back to its present one.
  EXPECT_EQ(type, GX_STRING_TYPE);
  EXPECT_EQ(GX_column_metadata_get_original_type(column_, &type), GXE_SUCCESS);
  EXPECT_EQ(type, GX_CLOB_TYPE);
  GX_column_metadata_free(copy);
}

TEST_F(ColumnMetadata, RefusesWhatIsOutOfRange) {
  const std::u16string longest(128, u'x');
  EXPECT_EQ(GX_column_metadata_set_nameW(column_, longest.c_str()), GXE_SUCCESS);
  EXPECT_EQ(GX_column_metadata_set_nameW(column_, (longest + u"x").c_str()), -66);
  EXPECT_EQ(GX_column_metadata_set_nameW(column_, u"  "), GXE_INVALID_PARAMETER);
  // Neither of the two refused names has overwritten the good one.
  EXPECT_EQ(view(column_->column_name), longest);
  EXPECT_EQ(GX_column_metadata_set_type(column_, GX_RASTER_TYPE), GXE_TYPE_NEEDS_SYSTEM_TABLES);
  EXPECT_EQ(GX_column_metadata_set_type(column_, GX_UUID_TYPE), GXE_SUCCESS);
  EXPECT_EQ(GX_column_metadata_set_type(column_, 17), GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_column_metadata_set_auto_increment(column_, 1), GXE_SUCCESS);
  EXPECT_EQ(GX_column_metadata_set_auto_increment(column_, 0), GXE_SUCCESS);
  EXPECT_EQ(GX_column_metadata_is_read_only(column_), 1);
}

}  // namespace
}  // namespace kob
