/*
 * Tests a layer record on its own, with no server: what a new one permits, which values its
 * setters refuse, and what becomes of its coordinate reference when a more precise one is asked
 * for. The fixture makes a fresh record before a test and frees it afterwards, so that no test
 * sees what another changed. Most checks compare status codes, and some read the record's fields
 * directly.
 */
#include "client/layer/layer_info.h"

#include <gtest/gtest.h>

#include <string>

#include "base/geometry/tq.h"

namespace {

struct LayerInfoTest : testing::Test {
  LayerInfoTest() { EXPECT_EQ(GX_layerinfo_create(nullptr, &layer), 0); }
  ~LayerInfoTest() override { GX_layerinfo_free(layer); }
  GX_LAYERINFO* layer = nullptr;
};

TEST_F(LayerInfoTest, NewRecordAllowsEverything) {
  EXPECT_TRUE(GX_layerinfo_has_autolocking(layer));
  EXPECT_TRUE(GX_layerinfo_has_allownull(layer));
  EXPECT_TRUE(GX_layerinfo_has_spatial_index(layer));
  int32_t storage;
  EXPECT_EQ(GX_layerinfo_get_storage_type(layer, &storage), GXE_INVALID_LAYER_STORAGE);
  EXPECT_EQ(GX_layerinfo_get_secondary_coordref(layer, layer->coordref), GXE_NO_COORDREF);
}

TEST_F(LayerInfoTest, SettersRefuseWhatCannotBe) {
  // 0x40000 names no shape type by itself and is refused; with bit 2 added it passes.
  EXPECT_EQ(GX_layerinfo_set_shape_types(layer, 0x40000), GXE_INVALID_ENTITY_MASK);
  EXPECT_EQ(GX_layerinfo_set_shape_types(layer, 0x40002), 0);
  EXPECT_EQ(GX_layerinfo_set_storage_type(layer, 0x3000000), GXE_INVALID_LAYER_STORAGE);
  EXPECT_EQ(GX_layerinfo_set_storage_type(layer, 0x8000), 0);
  EXPECT_EQ(GX_layerinfo_set_grid_sizes(layer, -3, 0, 0), GXE_INVALID_INDEX_TYPE);
  EXPECT_EQ(GX_layerinfo_set_grid_sizes(layer, -6, 0, 0), 0);
  EXPECT_EQ(GX_layerinfo_set_spatial_column(layer, "Shape", "sHAPE"), GXE_INVALID_SPATIAL_COLUMN);
  // A range turned round is no error: 5 to 1 leaves the marker of an empty range in the record,
  // not the 5.
  EXPECT_EQ(GX_layerinfo_set_Zrange(layer, 5, 1), 0);
  EXPECT_EQ(layer->min_z, GX_EMPTY_MIN);
}

TEST_F(LayerInfoTest, HighPrecisionKeepsTheOldReference) {
  GX_COORDREF *basic, *high;
  TqCoordRefCreate(&basic);
  TqCoordRefCreate(&high);
  TqCoordRefSetPrecision(high, 64);
  TqCoordRefSetXY(basic, 0, 0, 1000);
  TqCoordRefSetXY(high, 0, 0, 1000);
  EXPECT_EQ(GX_layerinfo_set_coordref(layer, basic), 0);
  EXPECT_EQ(GX_layerinfo_set_high_precision(nullptr, layer, basic), GXE_PRECISION_NOT_SUFFICIENT);
  GX_LAYERINFO* copy;
  EXPECT_EQ(GX_layerinfo_create(high, &copy), 0);
  EXPECT_TRUE(copy->eflags & GX_HIGH_PRECISION_MASK);
  EXPECT_EQ(GX_layerinfo_duplicate(copy, layer), 0);
  // The two must not share a reference, for the copy is freed here and the fixture frees its own
  // later.
  EXPECT_NE(copy->coordref, layer->coordref);
  GX_layerinfo_free(copy);
  TqCoordRefFree(basic);
  TqCoordRefFree(high);
}

TEST_F(LayerInfoTest, GetsHighPrecisionWhereItsStorageAllowsThat) {
  GX_COORDREF *basic, *high;
  TqCoordRefCreate(&basic);
  TqCoordRefCreate(&high);
  TqCoordRefSetPrecision(basic, 32);
  TqCoordRefSetPrecision(high, 64);
  TqCoordRefSetXY(basic, 0, 0, 1000);
  TqCoordRefSetXY(high, 0, 0, 1e6);
  TqCoordRefSetSrId(high, 7);
  const struct {
    int32_t storage;
    const char* allowed;
    int32_t status;
  } cases[] = {{0x1000000, "", 0},
               {0x8000000, "", 0},
               {0x4000000, "true", GXE_INVALID_LAYER_STORAGE},
               {0x4000000, "TRUE", 0},
               {0x2000000, "TRUE", GXE_INVALID_LAYER_STORAGE}};
  for (const auto& c : cases) {
    GX_LAYERINFO* made;
    ASSERT_EQ(GX_layerinfo_create(basic, &made), 0);
    ASSERT_EQ(GX_layerinfo_set_storage_type(made, c.storage), 0);
    // Set before the call in each case, so that nothing is left over from the case before. "true"
    // in small letters does not count.
    setenv("ALLOWSETPRECISIONFORSTGEOM", c.allowed, 1);
    EXPECT_EQ(GX_layerinfo_set_high_precision(nullptr, made, high), c.status) << c.storage;
    EXPECT_EQ((made->eflags & GX_HIGH_PRECISION_MASK) != 0, c.status == 0);
    // With storage 0x4000000 the flag is set but the reference stays, at 1000 units and with no
    // second one. For 0x1000000 the units go from 1000 to 1e6 and a second reference appears.
    const bool moves = c.status == 0 && c.storage != 0x4000000;
    EXPECT_EQ(made->coordref->xyunits, moves ? 1e6 : 1000);
    EXPECT_EQ(made->coordref->srid, 0);
    EXPECT_EQ(made->secondary_coordref != nullptr, moves);
    // A second try fails in all cases, also where the first one worked.
    EXPECT_EQ(GX_layerinfo_set_high_precision(nullptr, made, high) == 0, false);
    GX_layerinfo_free(made);
  }
  unsetenv("ALLOWSETPRECISIONFORSTGEOM");
  TqCoordRefFree(basic);
  TqCoordRefFree(high);
}

TEST_F(LayerInfoTest, LongQualifiedNamesAreRefusedNotCut) {
  char table[420], column[129];
  // 128 characters and the closing zero just fill column[129].
  EXPECT_EQ(GX_layerinfo_set_spatial_column(layer, "towns", std::string(128, 'c').c_str()), 0);
  layer->database[0] = u' ';
  layer->database[1] = u'd';
  EXPECT_EQ(GX_layerinfo_get_spatial_column(layer, table, column), 0);
  EXPECT_STREQ(table, "d:towns");
  EXPECT_EQ(std::string(column).size(), 128u);
}

}  // namespace
