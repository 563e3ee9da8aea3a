#include "kob/coordref.h"

#include <gtest/gtest.h>

#include <string>

#include "tests/support/test_shape.h"

namespace kob::testing {
namespace {

TEST(Coordref, DescribesItsSystem) {
  const Coordref r = coordref(1000, 4326);
  WChar wide[1024] = u"";
  char text[1024] = "";
  ASSERT_EQ(GX_coordref_get_descriptionW(r.get(), wide), 0);
  ASSERT_EQ(GX_coordref_get_description(r.get(), text), 0);
  EXPECT_NE(std::string(text).find("WGS"), std::string::npos);

  const Coordref copy = coordref();
  ASSERT_EQ(GX_coordref_set_by_descriptionW(copy.get(), wide), 0);
  EXPECT_TRUE(TqCoordRefIsEqual(r.get(), copy.get()));
  int32_t id = 0;
  ASSERT_EQ(GX_coordref_get_id(copy.get(), &id), 0);
  EXPECT_EQ(id, 4326);
}

TEST(Coordref, RefusesLongDescriptionsBeforeTheyAreRead) {
  const Coordref r = coordref(1000, 4326);
  const std::string longest(1023, 'x');
  EXPECT_EQ(GX_coordref_set_by_description(r.get(), longest.c_str()),
            GXE_INVALID_COORDSYS_DESCRIPTION);
  EXPECT_EQ(GX_coordref_set_by_description(r.get(), (longest + "x").c_str()),
            GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_coordref_set_by_descriptionW(r.get(), std::u16string(1024, u'x').c_str()),
            GXE_INVALID_PARAMETER);
  int32_t id = 0;
  GX_coordref_get_id(r.get(), &id);
  EXPECT_EQ(id, 4326);  // as it was
}

TEST(Coordref, TellsWhatIsNoReference) {
  char text[1024] = "as it was";
  EXPECT_EQ(GX_coordref_get_description(nullptr, text), GXE_BAD_COORDREF);
  EXPECT_STREQ(text, "as it was");
  double tolerance = 0;
  EXPECT_EQ(GX_coordref_get_m_cluster_tol(coordref().get(), &tolerance), GXE_NO_CLUSTER_TOLERANCES);
  GX_coordref_free(nullptr);
}

TEST(Coordref, ReadsTheLower16BitsOfAPrecision) {
  const Coordref r = coordref();
  int32_t precision = 0;
  for (const int32_t given : {64, 32, 0, 0x7fff0040}) {
    ASSERT_EQ(GX_coordref_set_precision(r.get(), given), 0) << given;
    ASSERT_EQ(GX_coordref_get_precision(r.get(), &precision), 0);
    EXPECT_EQ(precision, given & 0xffff);
  }
}

}  // namespace
}  // namespace kob::testing
