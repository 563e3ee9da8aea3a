// Spatial indexes that are made, described and rebuilt by their column, on SQLite.
#include <string>

#include "tests/support/places.h"

namespace {

class SpatialIndex : public kob::test::Places {
 protected:
  void SetUp() override {
    ASSERT_NO_FATAL_FAILURE(Places::SetUp());
    ASSERT_EQ(GX_spatial_indexinfo_create(&index_), GXE_SUCCESS);
  }
  void TearDown() override {
    GX_spatial_indexinfo_free(index_);
    Places::TearDown();
  }
  GX_SPATIAL_INDEXINFO* index_ = nullptr;
};

TEST_F(SpatialIndex, DescribesTheOneOfALayer) {
  ASSERT_NO_FATAL_FAILURE(insert(1, "POINT (3 4)"));
  ASSERT_EQ(GX_table_describe_spatial_index(handle_, "places", "shape", index_), GXE_SUCCESS);
  GX_ENVELOPE envelope{};
  EXPECT_EQ(GX_spatial_indexinfo_get_envelope(index_, &envelope), GXE_SUCCESS);
  EXPECT_NEAR(envelope.maxy, 4, 1e-4);
  GX_COORDREF* coordref = nullptr;
  ASSERT_EQ(GX_coordref_create(&coordref), GXE_SUCCESS);
  EXPECT_EQ(GX_spatial_indexinfo_get_coordref(index_, coordref), GXE_SUCCESS);
  double x = 0, y = 0, units = 0;
  EXPECT_EQ(GX_coordref_get_xy(coordref, &x, &y, &units), GXE_SUCCESS);
  EXPECT_EQ(units, 1e6);
  GX_coordref_free(coordref);
  EXPECT_EQ(GX_table_rebuild_spatial_index(handle_, "places", "shape"), GXE_SUCCESS);
  EXPECT_EQ(GX_table_rebuild_spatial_index(handle_, "places", "name"), GXE_INDEX_NOT_FOUND);
  EXPECT_EQ(GX_table_describe_spatial_index(handle_, "places", "name", index_),
            GXE_INDEX_NOT_FOUND);
}

TEST_F(SpatialIndex, CanBeDroppedAndMadeAgain) {
  const auto find = [this](double x) {
    GX_ENVELOPE e = {x - 1, 0, x + 1, 9}, found{};
    EXPECT_EQ(GX_table_get_spatial_selection_extent(handle_, u"places", u"shape", &e, &found), 0);
    return found.minx < found.maxx + 1;
  };
  ASSERT_NO_FATAL_FAILURE(insert(1, "POINT (3 4)"));
  ASSERT_EQ(GX_table_drop_spatial_index(handle_, "places", "shape"), GXE_SUCCESS);
  EXPECT_EQ(GX_table_drop_spatial_index(handle_, "places", "shape"), GXE_INDEX_NOT_FOUND);
  EXPECT_EQ(GX_table_describe_spatial_index(handle_, "places", "shape", index_),
            GXE_INDEX_NOT_FOUND);
  ASSERT_NO_FATAL_FAILURE(insert(2, "POINT (13 4)"));
  EXPECT_TRUE(find(3));
  EXPECT_TRUE(find(13));
  EXPECT_FALSE(find(8));
  GX_ENVELOPE all{};
  double zm[4];
  EXPECT_EQ(GX_table_get_spatial_extent(handle_, "places", "shape", 11, 0, &all, zm), 0);
  EXPECT_NEAR(all.maxx, 13, 1e-4);
  EXPECT_EQ(run("VACUUM"), 0);

  ASSERT_EQ(GX_spatial_indexinfo_set_name(index_, "by place"), GXE_SUCCESS);
  ASSERT_EQ(GX_table_create_spatial_index_with_info(handle_, "places", "shape", index_), 0);
  ASSERT_EQ(GX_table_describe_spatial_index(handle_, "places", "shape", index_), GXE_SUCCESS);
  char name[303];
  EXPECT_EQ(GX_spatial_indexinfo_get_name(index_, name), GXE_SUCCESS);
  EXPECT_STREQ(name, "by place");
  EXPECT_TRUE(find(13));
  EXPECT_FALSE(find(8));
  ASSERT_EQ(GX_table_drop_spatial_index(handle_, "places", "shape"), GXE_SUCCESS);
  EXPECT_EQ(GX_table_rename(handle_, "places", "orte"), GXE_SUCCESS);
  EXPECT_EQ(GX_table_truncate(handle_, "orte"), GXE_SUCCESS);
  EXPECT_EQ(GX_table_delete(handle_, "orte"), GXE_SUCCESS);
}

TEST_F(SpatialIndex, MakesAColumnALayer) {
  ASSERT_EQ(run("CREATE TABLE t (id INTEGER PRIMARY KEY, a geometry, b geometry)"), GXE_SUCCESS);
  const auto create = [&](const char* column, int32_t eflags) {
    return GX_table_create_spatial_index(handle_, "t", column, eflags, coordref_, nullptr, nullptr,
                                         nullptr);
  };
  EXPECT_EQ(create("a", 1), GXE_INVALID_ENTITY_MASK);
  EXPECT_EQ(create("missing", 0), GXE_COLUMN_NOT_FOUND);
  EXPECT_EQ(create("a", 0), GXE_SUCCESS);
  EXPECT_EQ(create("a", 0), GXE_INDEX_EXISTS);
  ASSERT_EQ(GX_spatial_indexinfo_set_coordref(index_, coordref_), GXE_SUCCESS);
  ASSERT_EQ(GX_spatial_indexinfo_set_eflags(index_, GX_POINT_TYPE_MASK), GXE_SUCCESS);
  EXPECT_EQ(GX_table_create_spatial_index_with_info(handle_, "t", "b", index_), GXE_SUCCESS);
  ASSERT_EQ(GX_table_describe_spatial_index(handle_, "t", "b", index_), GXE_SUCCESS);
  int32_t eflags = 0;
  EXPECT_EQ(GX_spatial_indexinfo_get_eflags(index_, &eflags), GXE_SUCCESS);
  EXPECT_TRUE(eflags & GX_POINT_TYPE_MASK);
  EXPECT_FALSE(eflags & GX_AREA_TYPE_MASK);
}

TEST_F(SpatialIndex, ADescriptionHasNoExtentAtFirst) {
  const GX_ENVELOPE some = {1, 2, 3, 4};
  GX_ENVELOPE envelope{};
  ASSERT_EQ(GX_spatial_indexinfo_set_envelope(index_, &some), GXE_SUCCESS);
  ASSERT_EQ(GX_spatial_indexinfo_set_envelope(index_, nullptr), GXE_SUCCESS);
  ASSERT_EQ(GX_spatial_indexinfo_get_envelope(index_, &envelope), GXE_SUCCESS);
  EXPECT_EQ(envelope.minx, GX_EMPTY_MIN);
  EXPECT_EQ(envelope.maxy, GX_EMPTY_MAX);
  EXPECT_EQ(GX_spatial_indexinfo_set_name(index_, std::string(302, 'x').c_str()), GXE_SUCCESS);
  EXPECT_EQ(GX_spatial_indexinfo_set_name(index_, std::string(303, 'x').c_str()),
            GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_spatial_indexinfo_set_name(index_, "  "), GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_spatial_indexinfo_set_coordref(index_, nullptr), GXE_SUCCESS);
  EXPECT_EQ(GX_spatial_indexinfo_get_coordref(index_, nullptr), GXE_BAD_COORDREF);
}

}  // namespace
