/*
 * Takes one record through custom bytes, a projection and a polynomial, and checks that each new
 * kind drops the one before. A second test tries names at the limit of their length, where the
 * narrow and the wide setter refuse with different codes.
 */
#include "client/raster/transform.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>

#include "base/projection/ku.h"

namespace {

TEST(Transform, HoldsOneKindAtATime) {
  GX_TRANSFORMINFO* transform = nullptr;
  ASSERT_EQ(GX_transforminfo_create(&transform, 1), GXE_SUCCESS);
  KU_COORDSYS* system = ku_factory_geogcs(4326);
  KU_COORDSYS* got = nullptr;
  int32_t type = 0, length = 0;
  void* data = nullptr;
  const double* coefficients = nullptr;
  // A new record is no projection yet, so there is nothing to clone.
  EXPECT_EQ(GX_transforminfo_get_coordsys(transform, &got), GXE_BAD_TRANSFORMINFO);

  EXPECT_EQ(GX_transforminfo_set_custom(transform, 7, 5, "12345"), GXE_SUCCESS);
  EXPECT_EQ(GX_transforminfo_set_custom(transform, 7, 0, "12345"), GXE_INVALID_PARAMETER);
  // Same kind again, so become releases nothing and the setter itself has to free the first five
  // bytes.
  EXPECT_EQ(GX_transforminfo_set_custom(transform, 8, 3, "678"), GXE_SUCCESS);
  EXPECT_EQ(GX_transforminfo_get_custom(transform, &type, &length, &data), GXE_SUCCESS);
  // The bytes are stored without a terminator, so the length must bound the string.
  EXPECT_EQ(std::string(static_cast<char*>(data), length), "678");

  EXPECT_EQ(GX_transforminfo_set_coordsys(transform, system), GXE_SUCCESS);
  EXPECT_EQ(GX_transforminfo_get_custom(transform, &type, &length, &data), GXE_BAD_TRANSFORMINFO);
  ASSERT_EQ(GX_transforminfo_get_coordsys(transform, &got), GXE_SUCCESS);
  EXPECT_TRUE(ku_coordsys_eq(got, system));
  // A clone that belongs to the test; the record keeps its own.
  ku_coordsys_del(got);

  double given[20];
  for (int i = 0; i < 20; ++i) given[i] = i + 1;
  // Types run from 0 to 2. The refused call leaves the projection in place.
  EXPECT_EQ(GX_transforminfo_set_polynomial(transform, 3, given), GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_transforminfo_set_polynomial(transform, 1, given), GXE_SUCCESS);
  EXPECT_EQ(GX_transforminfo_get_polynomial(transform, &type, &coefficients), GXE_SUCCESS);
  EXPECT_TRUE(std::equal(given, given + 12, coefficients));
  // Type 1 copies 12 of the 20 given, so the 13 at index 12 must not arrive.
  EXPECT_EQ(coefficients[12], 0);
  EXPECT_EQ(GX_transforminfo_duplicate(transform, transform), GXE_FAILED);
  EXPECT_THROW(clntXform::getCustom(transform, &type, &length, &data), int32_t);
  GX_transforminfo_free(transform);
  ku_coordsys_del(system);
}

TEST(Transform, HasANameOf255Characters) {
  GX_TRANSFORMINFO* transform = nullptr;
  ASSERT_EQ(GX_transforminfo_create(&transform, 0), GXE_SUCCESS);
  // 256 characters and a terminator need 257 places, one more than there are; 255 just fit.
  EXPECT_EQ(GX_transforminfo_set_name(transform, std::string(256, 'n').c_str()),
            GXE_BUFFER_TOO_SMALL);
  EXPECT_EQ(GX_transforminfo_set_nameW(transform, std::u16string(256, 'n').c_str()),
            GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_transforminfo_set_name(transform, std::string(255, 'n').c_str()), GXE_SUCCESS);
  EXPECT_EQ(clntXform::getName(transform), std::u16string(255, 'n'));
  GX_transforminfo_free(transform);
}

}  // namespace
