/*
 * Checks which values the constraint and tile records take, mostly by calling the flat functions
 * and then looking at the fields. The constraint tests borrow their record from a
 * clntRasterConstraint, which frees it even when an ASSERT ends the test early. The tile test
 * creates and frees its own. Refused values must leave a constraint as it was.
 */
#include "client/raster/raster_query.h"

#include <gtest/gtest.h>

#include <vector>

namespace {

TEST(RasterConstraint, TakesEachBandOnce) {
  clntRasterConstraint owner;
  GX_RASCONSTRAINT* constraint = owner.getHandle();
  // -1 stands for no list at all. A count of 0 is not another way to say so, since set_bands
  // refuses it below.
  EXPECT_EQ(constraint->num_bands, -1);
  const std::vector<int32_t> good{3, 1, 2};
  ASSERT_EQ(GX_rasconstraint_set_bands(constraint, 3, good.data()), GXE_SUCCESS);
  const struct {
    int32_t count;
    std::vector<int32_t> numbers;
    int32_t status;
  } refused[] = {
      {2, {3, 3}, GXE_BAND_SEQUENCE_EXISTS},
      {3, {4, 0, 5}, GXE_INVALID_PARAMETER},
      {0, {}, GXE_INVALID_PARAMETER},
      {-1, {1}, GXE_INVALID_PARAMETER},
      {1, {}, GXE_NULL_POINTER},
  };
  for (const auto& c : refused) {
    // data() of an empty vector need not be null, so null is passed outright. A count of 0 with
    // null must still give GXE_INVALID_PARAMETER, so the count is judged before the pointer.
    const int32_t* numbers = c.numbers.empty() ? nullptr : c.numbers.data();
    EXPECT_EQ(GX_rasconstraint_set_bands(constraint, c.count, numbers), c.status) << c.count;
    // Compares the order too: 3, 1, 2 must not come back sorted.
    EXPECT_EQ(std::vector(constraint->bands, constraint->bands + constraint->num_bands), good);
  }
  EXPECT_EQ(GX_rasconstraint_reset(constraint), GXE_SUCCESS);
  EXPECT_EQ(constraint->num_bands, -1);
  EXPECT_EQ(constraint->bands, nullptr);
  EXPECT_THROW(owner.setLevel(-1), int32_t);
}

TEST(RasterConstraint, TakesAnEnvelopeOfTiles) {
  clntRasterConstraint owner;
  GX_RASCONSTRAINT* constraint = owner.getHandle();
  EXPECT_EQ(GX_rasconstraint_set_envelope(constraint, 2, 0, 1, 0), GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_rasconstraint_set_envelope(constraint, 0, -1, 1, 0), GXE_INVALID_PARAMETER);
  EXPECT_EQ(constraint->has_envelope, 0);
  // All zeros is a valid envelope, so only has_envelope tells whether one is set.
  EXPECT_EQ(GX_rasconstraint_set_envelope(constraint, 0, 0, 0, 0), GXE_SUCCESS);
  EXPECT_EQ(constraint->has_envelope, 1);
  EXPECT_EQ(GX_rasconstraint_set_envelope(nullptr, 0, 0, 0, 0), GXE_BAD_RASCONSTRAINT);
}

TEST(RasterTile, IsEmptyUntilItHasPixels) {
  GX_RASTILEINFO* tile = nullptr;
  ASSERT_EQ(GX_rastileinfo_create(&tile), GXE_SUCCESS);
  char pixels[4] = {};
  // Both results start with something other than the expected null and 0, which proves that the
  // getter writes them.
  void* data = pixels;
  int32_t length = 1, row = 0, column = 0;
  EXPECT_EQ(GX_rastileinfo_get_pixel_data(tile, &data, &length), GXE_SUCCESS);
  EXPECT_EQ(data, nullptr);
  EXPECT_EQ(length, 0);
  EXPECT_EQ(GX_rastileinfo_set_pixel_data(tile, 0, pixels), GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_rastileinfo_set_pixel_data(tile, 4, pixels), GXE_SUCCESS);
  EXPECT_EQ(GX_rastileinfo_get_pixel_data(tile, &data, &length), GXE_SUCCESS);
  // The tile hands back the caller's own pointer, so the pixels must outlive its use.
  EXPECT_EQ(data, pixels);
  EXPECT_EQ(GX_rastileinfo_set_rowcol(tile, 0, 5), GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_rastileinfo_set_rowcol(tile, 2, 5), GXE_SUCCESS);
  EXPECT_EQ(GX_rastileinfo_get_rowcol(tile, &row, &column), GXE_SUCCESS);
  // Row 2 and column 5 give 25. Swapped they would give 52.
  EXPECT_EQ(row * 10 + column, 25);
  EXPECT_EQ(GX_rastileinfo_set_band_id(tile, 0), GXE_SUCCESS);
  GX_rastileinfo_free(tile);
}

}  // namespace
