/*
 * Checks how a coordinate reference takes its system from an id, a description or a ready-made
 * system object, and which grid values and precision come with it. A test sets up one reference or
 * more, tells each its system, and then compares them with TqCoordRefIsEqual or reads their fields
 * directly. Shapes built on a reference show that coordinates come back from its grid as they went
 * in. Most setup calls are ASSERTs, because the lines after them have no meaning if they fail.
 */
#include "kob/coordref.h"

#include <gtest/gtest.h>
#include <proj.h>

#include <cstring>
#include <string>

#include "base/projection/ku.h"
#include "kob/shape_constructors.h"
#include "kob/shape_relations.h"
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

  // Only the wide text is carried over to the copy; the narrow one is merely searched.
  const Coordref copy = coordref();
  ASSERT_EQ(GX_coordref_set_by_descriptionW(copy.get(), wide), 0);
  EXPECT_TRUE(TqCoordRefIsEqual(r.get(), copy.get()));
  int32_t id = 0;
  ASSERT_EQ(GX_coordref_get_id(copy.get(), &id), 0);
  EXPECT_EQ(id, 4326);
}

TEST(Coordref, RefusesLongDescriptionsBeforeTheyAreRead) {
  const Coordref r = coordref(1000, 4326);
  // With the terminator, 1023 characters fill a buffer of 1024, the size used for descriptions in
  // these tests. A text of that length passes the length check and fails on its content; one
  // character more gets the other error, in bytes and in wide characters alike.
  const std::string longest(1023, 'x');
  EXPECT_EQ(GX_coordref_set_by_description(r.get(), longest.c_str()),
            GXE_INVALID_COORDSYS_DESCRIPTION);
  EXPECT_EQ(GX_coordref_set_by_description(r.get(), (longest + "x").c_str()),
            GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_coordref_set_by_descriptionW(r.get(), std::u16string(1024, u'x').c_str()),
            GXE_INVALID_PARAMETER);
  // The getter's status is not checked, but if it wrote nothing the 0 would fail the comparison.
  int32_t id = 0;
  GX_coordref_get_id(r.get(), &id);
  EXPECT_EQ(id, 4326);  // as it was
}

// Gives a reference just as GX_coordref_create leaves it, with nothing set by the caller, and
// hands it to a Coordref to own. EXPECT is used because a gtest ASSERT returns without a value,
// which a function with a result cannot do.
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
  // The grid came with the system. From falsex at -400, the longitude 12.7 lies 412.7 degrees
  // away, which is 4.127e11 steps at 1e9 to the degree: too many for 32 bits, hence the 64 below.
  EXPECT_EQ(r->xyunits, 1e9);
  EXPECT_EQ(r->falsex, -400);
  int32_t precision = 0;
  GX_coordref_get_precision(r.get(), &precision);
  EXPECT_EQ(precision, 64);
  // Metres, then 32 bits, which are asked for later.
  ASSERT_EQ(GX_coordref_set_by_id(r.get(), 32633), 0);
  // The units of 4326 did not stick: since the caller had set none, the new system brings its own.
  EXPECT_EQ(r->xyunits, 10000);
  ASSERT_EQ(GX_coordref_set_precision(r.get(), 32), 0);
  // At 10000 units to the metre, 9000000.5 is 90000005000 units from zero, beyond 32 bits, so this
  // shows that the point still reads back exactly after the lower precision is asked for.
  EXPECT_EQ(text_of(shape("POINT (500000.5 9000000.5)", r.get())), "POINT (500000.5 9000000.5)");
  ASSERT_EQ(GX_coordref_set_by_id(r.get(), 4326), 0);
  EXPECT_EQ(text_of(shape("MULTIPOINT ((-180 -90), (180 90))", r.get())),
            "MULTIPOINT ((-180 -90), (180 90))");
}

// ETRS89 / UTM zone 32N + DHHN92 height.
TEST(Coordref, TakesThePartForXAndYOfASystemWithHeights) {
  const Coordref r = made(), plane = made();
  ASSERT_EQ(GX_coordref_set_by_id(r.get(), 5555), 0);
  ASSERT_EQ(GX_coordref_set_by_id(plane.get(), 25832), 0);
  EXPECT_TRUE(TqCoordRefIsEqual(r.get(), plane.get()));
  // The id read back is that of the plane system, not the 5555 that was given.
  EXPECT_EQ(r->id, 25832);
  EXPECT_NE(GX_coordref_set_by_id(r.get(), 5783), 0);  // heights alone
  // The plane part, shared by the first two texts below: one appends the heights to it, the other
  // wraps both in a compound system.
  const std::string utm =
      R"(PROJCS["ETRS_1989_UTM_Zone_32N",GEOGCS["GCS_ETRS_1989",DATUM["D_ETRS_1989",)"
      R"(SPHEROID["GRS_1980",6378137.0,298.257222101]],PRIMEM["Greenwich",0.0],)"
      R"(UNIT["Degree",0.0174532925199433]],PROJECTION["Transverse_Mercator"],)"
      R"(PARAMETER["False_Easting",500000.0],PARAMETER["False_Northing",0.0],)"
      R"(PARAMETER["Central_Meridian",9.0],PARAMETER["Scale_Factor",0.9996],)"
      R"(PARAMETER["Latitude_Of_Origin",0.0],UNIT["Meter",1.0]])";
  // As .prj files have it, and others.
  for (const std::string& text :
       {utm + R"(,VERTCS["DHHN92_height",VDATUM["Deutsches_Haupthoehennetz_1992"],)" +
            R"(PARAMETER["Vertical_Shift",0.0],PARAMETER["Direction",1.0],UNIT["Meter",1.0]])",
        R"(COMPD_CS["x",)" + utm + R"(,VERT_CS["DHHN92 height",)" +
            R"(VERT_DATUM["Deutsches Haupthoehennetz 1992",2005],UNIT["metre",1]]])",
        std::string("EPSG:5555")}) {
    // Going back to 4326 each time makes sure that a description without effect cannot pass as
    // equal to the plane.
    ASSERT_EQ(GX_coordref_set_by_id(r.get(), 4326), 0);
    EXPECT_EQ(GX_coordref_set_by_description(r.get(), text.c_str()), 0) << text;
    EXPECT_TRUE(TqCoordRefIsEqual(r.get(), plane.get())) << text;
  }
}

TEST(Coordref, KeepsWhatTheCallerHasSet) {
  const Coordref r = made(), stored = coordref();
  const GX_ENVELOPE earth{-180, -90, 180, 90};
  // The grid is set before the system here, and the order is the point: the id that follows must
  // fill in only what is still open. So falsex stays -180 instead of becoming -400, while falsem,
  // never set, gets a default.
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

// As files of other programs describe it.
std::string as_json(int32_t code, const char* name) {
  PJ_CONTEXT* context = proj_context_create();
  std::string text;
  // The codes do not tell their authority, so both are asked and the name decides. Without a match
  // the text stays empty.
  for (const char* authority : {"EPSG", "ESRI"}) {
    PJ* system = proj_create_from_database(context, authority, std::to_string(code).c_str(),
                                           PJ_CATEGORY_CRS, false, nullptr);
    // The JSON belongs to the PJ object, so it is copied into the string before proj_destroy.
    if (system && !strcmp(proj_get_name(system), name))
      text = proj_as_projjson(context, system, nullptr);
    proj_destroy(system);
  }
  proj_context_destroy(context);
  return text;
}

TEST(Coordref, MeansTheSameHoweverItsSystemIsTold) {
  for (const int32_t kind : {KU_CODES_GEOGRAPHIC, KU_CODES_PROJECTED}) {
    int32_t count = 0;
    int32_t* codes = ku_factory_object_codelist(kind, &count);
    // Every tenth code is tried.
    for (int32_t i = 0; i < count; i += 10) {
      const Coordref by_number = made(), by_text = made(), by_json = made();
      ASSERT_EQ(GX_coordref_set_by_id(by_number.get(), codes[i]), 0);
      char text[1024];
      ASSERT_EQ(GX_coordref_get_description(by_number.get(), text), 0) << codes[i];
      ASSERT_EQ(GX_coordref_set_by_description(by_text.get(), text), 0) << text;
      KU_COORDSYS* system =
          ku_coordsys_from_string(as_json(codes[i], ku_coordsys_name(by_number->coordsys)).c_str());
      ASSERT_EQ(GX_coordref_set_coordsys(by_json.get(), system), 0);
      // The system is freed while by_json is still to be used, so the reference must not depend on
      // it.
      ku_coordsys_del(system);
      GX_ENVELOPE e{};
      ASSERT_EQ(GX_coordref_get_xy_envelope(by_number.get(), &e), 0);
      const double unit = ku_unit_factor(ku_projcs_unit(by_number->coordsys));
      // The distance from the lower corner is in the system's own units: with a unit factor of
      // 0.3048, 4.1e7 becomes about 134514436.
      const double inside = kind == KU_CODES_GEOGRAPHIC ? 405 : 4.1e7 / unit;
      const GX_POINT place{e.minx + inside, e.miny + inside};
      const Shape point = shape(nullptr, by_number.get());
      ASSERT_EQ(GX_shape_generate_point(1, &place, nullptr, nullptr, point.get()), 0) << text;
      // Equal references are not enough: the same place must also give equal shapes, which
      // compares the grids in use.
      for (const Coordref* other : {&by_text, &by_json}) {
        EXPECT_TRUE(TqCoordRefIsEqual(by_number.get(), other->get())) << codes[i] << text;
        const Shape same = shape(nullptr, other->get());
        ASSERT_EQ(GX_shape_generate_point(1, &place, nullptr, nullptr, same.get()), 0);
        EXPECT_TRUE(GX_shape_is_equal(point.get(), same.get())) << codes[i] << text;
      }
    }
    ku_factory_codelist_del(codes);
  }
}

TEST(Coordref, TellsWhatIsNoReference) {
  char text[1024] = "as it was";
  EXPECT_EQ(GX_coordref_get_description(nullptr, text), GXE_BAD_COORDREF);
  EXPECT_STREQ(text, "as it was");
  double tolerance = 0;
  EXPECT_EQ(GX_coordref_get_m_cluster_tol(coordref().get(), &tolerance), GXE_NO_CLUSTER_TOLERANCES);
  // The call itself is the check: freeing null has to return normally.
  GX_coordref_free(nullptr);
}

TEST(Coordref, ReadsTheLower16BitsOfAPrecision) {
  const Coordref r = coordref();
  int32_t precision = 0;
  // The last value has bits in its upper half: 0x7fff0040 is accepted and reads back as 0x40,
  // which is 64.
  for (const int32_t given : {64, 32, 0, 0x7fff0040}) {
    ASSERT_EQ(GX_coordref_set_precision(r.get(), given), 0) << given;
    ASSERT_EQ(GX_coordref_get_precision(r.get(), &precision), 0);
    EXPECT_EQ(precision, given & 0xffff);
  }
}

}  // namespace
}  // namespace kob::testing
