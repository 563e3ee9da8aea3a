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

Coordref made() {
  GX_COORDREF* coordref = nullptr;
  EXPECT_EQ(GX_coordref_create(&coordref), 0);
  return Coordref(coordref);
}

// The first program that anybody writes.
TEST(Coordref, NeedsNoMoreThanItsSystem) {
  const Coordref r = made();
  ASSERT_EQ(GX_coordref_set_by_id(r.get(), 4326), 0);
  EXPECT_EQ(text_of(shape("POINT ZM (12.7 5.3 -7.5 -1)", r.get())), "POINT ZM (12.7 5.3 -7.5 -1)");
  EXPECT_EQ(r->xyunits, 1e9);
  EXPECT_EQ(r->falsex, -400);
  int32_t precision = 0;
  GX_coordref_get_precision(r.get(), &precision);
  EXPECT_EQ(precision, 64);
  // Metres, then 32 bits, which are asked for later.
  ASSERT_EQ(GX_coordref_set_by_id(r.get(), 32633), 0);
  EXPECT_EQ(r->xyunits, 10000);
  ASSERT_EQ(GX_coordref_set_precision(r.get(), 32), 0);
  EXPECT_EQ(text_of(shape("POINT (500000.5 9000000.5)", r.get())), "POINT (500000.5 9000000.5)");
  ASSERT_EQ(GX_coordref_set_by_id(r.get(), 4326), 0);
  EXPECT_EQ(text_of(shape("MULTIPOINT ((-180 -90), (180 90))", r.get())),
            "MULTIPOINT ((-180 -90), (180 90))");
}

TEST(Coordref, KeepsWhatTheCallerHasSet) {
  const Coordref r = made(), stored = coordref();
  const GX_ENVELOPE earth{-180, -90, 180, 90};
  ASSERT_EQ(GX_coordref_set_xy_by_envelope(r.get(), &earth), 0);
  ASSERT_EQ(GX_coordref_set_z(r.get(), 5, 7), 0);
  ASSERT_EQ(GX_coordref_set_by_id(r.get(), 4326), 0);
  EXPECT_EQ(r->falsex, -180);
  EXPECT_EQ(r->falsez, 5);
  EXPECT_EQ(r->falsem, -100000);
  EXPECT_EQ(text_of(shape("POINT (12.7 5.3)", r.get())), "POINT (12.7 5.3)");
  // One that comes from elsewhere, here as a copy, is whole as it is.
  ASSERT_EQ(GX_coordref_duplicate(stored.get(), r.get()), 0);
  ASSERT_EQ(GX_coordref_set_by_id(r.get(), 4326), 0);
  EXPECT_EQ(r->xyunits, stored->xyunits);
  EXPECT_EQ(r->falsem, stored->falsem);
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
