/*
 * Encodes a point in Jutland, turns codes back into envelopes and compares the results with known
 * codes and with the point itself. The geohash tests settle which coordinate systems need a
 * transformation. The tests of nested cells and of hexagons first ask for the grid of their
 * coordinate reference and pass it on to the later calls; codes come out as bytes and are widened
 * to go back in. The rest holds the limits: codes that are too long, letters outside ASCII and
 * null buffers.
 */
#include "kob/cell_codes.h"

#include <gtest/gtest.h>

#include <string>

#include "base/projection/ku.h"
#include "tests/support/test_shape.h"

namespace kob::testing {
namespace {

// Room for longitudes and latitudes, or for metres around the origin.
Coordref plane(int32_t id) {
  // With the origin at -1e7 and 1e6 units per degree or metre, 10.40744 is stored as
  // 10000010407440, and a northing of 7893964.9 metres fits as well.
  Coordref r = coordref(1e6, id);
  TqCoordRefSetXY(r.get(), -1e7, -1e7, 1e6);
  return r;
}
constexpr char kJutland[] = "POINT (10.40744 57.64911)";

TEST(CellCodes, GeohashAsPublished) {
  char code[GX_GEOHASH_SIZE] = "";
  const Coordref r = plane(4326);
  ASSERT_EQ(GX_shape_center_to_geohash(shape(kJutland, r.get()).get(), 11, nullptr, 0, code), 0);
  EXPECT_STREQ(code, "u4pruydqqvj");
}

TEST(CellCodes, GeohashNeedsWgs84OrATransformation) {
  char code[GX_GEOHASH_SIZE] = "";
  // Pseudo-Mercator stands on WGS 84, ED50 does not.
  const Coordref mercator = plane(3857), ed50 = plane(4230);
  // The same place as kJutland in metres: 10.40744 degrees times about 111319.49 metres is
  // 1158550.9.
  const Shape on_mercator = shape("POINT (1158550.9 7893964.9)", mercator.get());
  ASSERT_EQ(GX_shape_center_to_geohash(on_mercator.get(), 5, nullptr, 1, code), 0);
  EXPECT_STREQ(code, "u4pru");

  const Shape on_ed50 = shape(kJutland, ed50.get());
  EXPECT_EQ(GX_shape_center_to_geohash(on_ed50.get(), 5, nullptr, 1, code),
            GXE_INCOMPATIBLE_COORDREFS);
  KU_GEOGTRAN* to_wgs84 = ku_factory_geogtran(1133);
  ASSERT_TRUE(to_wgs84);
  EXPECT_EQ(GX_shape_center_to_geohash(on_ed50.get(), 5, to_wgs84, 1, code), 0);
  // The datum shift is far smaller than a cell of five letters, which is 360 / 8192 = 0.044
  // degrees wide, so the code stays the same.
  EXPECT_STREQ(code, "u4pru");
  // The factory's object belongs to the test, and no smart pointer frees it.
  ku_geogtran_del(to_wgs84);
}

// A shape's centre lies in the cell of its code, and the enclosing cell has the code's beginning.
TEST(CellCodes, SquaresAndTrianglesLieInEachOther) {
  const Coordref r = plane(4326);
  TqGeoShapeInfo info;
  ASSERT_EQ(GX_coordref_calc_geoshape_info(r.get(), &info), 0);
  const Shape point = shape(kJutland, r.get());
  // Wider than the cells of the first pass, which have no enclosing cell to be compared with.
  GX_ENVELOPE outer{-1e9, -1e9, 1e9, 1e9};
  for (const int16_t precision : {1, 4, 12}) {
    char square[GX_CELL_CODE_SIZE] = "", triangle[GX_CELL_CODE_SIZE] = "";
    ASSERT_EQ(GX_shape_center_to_zidariroz(point.get(), &info, precision, square), 0);
    ASSERT_EQ(GX_shape_center_to_triangle(point.get(), &info, precision, 0, triangle), 0);
    GX_ENVELOPE cell{};
    const std::u16string code(square, square + strlen(square));
    ASSERT_EQ(GX_zidariroz_get_envelope(code.c_str(), &info, precision, &cell), 0);
    EXPECT_TRUE(cell.minx >= outer.minx && cell.maxx <= outer.maxx && cell.maxx > cell.minx);
    EXPECT_TRUE(cell.minx <= 10.40744 && cell.maxx >= 10.40744) << square;
    // Has to be kept before the triangle's envelope overwrites `cell` below.
    outer = cell;
    const std::u16string corners(triangle, triangle + strlen(triangle));
    ASSERT_EQ(GX_triangle_get_envelope(corners.c_str(), &info, r.get(), precision, 0, &cell), 0);
    EXPECT_TRUE(cell.miny <= 57.64911 && cell.maxy >= 57.64911) << triangle;
  }
}

TEST(CellCodes, NeverCutsACode) {
  const Shape target = shape(nullptr, plane(4326).get());
  // 39 letters and the terminator just fill a geohash buffer, so one letter more must be refused.
  const std::u16string longest(39, u'u'), square(56, u'0');
  TqGeoShapeInfo info{360, 20, 20};
  GX_ENVELOPE cell{};
  EXPECT_EQ(GX_shape_from_geohash(longest.c_str(), 5, 0, target.get()), 0);
  EXPECT_EQ(GX_shape_from_geohash((longest + u"u").c_str(), 5, 0, target.get()),
            GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_shape_from_zidariroz(square.c_str(), &info, 5, 0, target.get()),
            GXE_INVALID_PARAMETER);
  // This code is short enough for the length check; the library itself rejects it.
  EXPECT_EQ(GX_triangle_get_envelope(u"9", &info, nullptr, 1, 0, &cell), GXE_INVALID_TRIANGLE_CODE);
  double length = 0;
  EXPECT_EQ(GX_coordref_calc_geohash_topedge(plane(4326).get(), 1, std::u16string(32, u'm').c_str(),
                                             &length),
            GXE_INVALID_PARAMETER);
}

// Around its centre a hexagon has six triangles of its own level.
TEST(CellCodes, HexagonsAreMadeOfTriangles) {
  const Coordref r = plane(4326);
  TqGeoShapeInfo info;
  ASSERT_EQ(GX_coordref_calc_geoshape_info(r.get(), &info), 0);
  char triangle[GX_CELL_CODE_SIZE] = "";
  constexpr int16_t kPrecision = 6;
  ASSERT_EQ(
      GX_shape_center_to_triangle(shape(kJutland, r.get()).get(), &info, kPrecision, 0, triangle),
      0);
  const std::u16string code(triangle, triangle + strlen(triangle));
  int hexagons = 0;
  for (const char16_t digit : {u'0', u'1', u'2', u'3'}) {
    WChar list[GX_TRIANGLE_LIST_SIZE] = u"as it was";
    // The hexagon's code shares the first five digits of the triangle's, and its last digit is
    // found by trying: just one of the four may name a hexagon.
    const std::u16string hexagon = code.substr(0, kPrecision - 1) + digit;
    if (int32_t status = GX_lod_triangles_from_hex(hexagon.c_str(), &info, kPrecision, 0, list)) {
      EXPECT_EQ(status, GXE_INVALID_GEOHEX);
      EXPECT_EQ(std::u16string(list), u"as it was");
      continue;
    }
    ++hexagons;
    // Six codes of 6 digits and 5 separators make 41 units.
    EXPECT_EQ(std::u16string(list).size(), 6u * kPrecision + 5);
  }
  EXPECT_EQ(hexagons, 1);
  WChar list[GX_TRIANGLE_LIST_SIZE];
  // Cut to their low bytes, 0x30 and 0x31, these letters would read as the code 01.
  EXPECT_EQ(GX_lod_triangles_from_hex(u"\u0130\u0131", &info, 2, 0, list), GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_lod_triangles_from_hex(code.c_str(), &info, kPrecision, 0, nullptr),
            GXE_NULL_POINTER);
}

}  // namespace
}  // namespace kob::testing
