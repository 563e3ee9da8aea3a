/*
 * Checks the shape exports by writing shapes out, reading them back and comparing their texts. The
 * database forms are checked for what each type keeps, for the windows sent in searches and for
 * the exact GeoJSON with its size and error rules. Other tests change or cut the bytes and feed
 * them to the readers; many of these look at no status, since the point is that the shape stays
 * usable afterwards. The SQLite tests pass one blob buffer through several calls and free it at
 * the end.
 */
#include <gtest/gtest.h>

#include <cstring>
#include <string>
#include <utility>
#include <vector>

#include "kob/shape_constructors.h"
#include "kob/shape_forms.h"
#include "kob/shape_relations.h"
#include "tests/support/test_shape.h"

namespace kob::testing {
namespace {

using Bytes = std::vector<uint8_t>;
// Z and measure change from corner to corner, so a lost or mixed-up value shows in the text.
constexpr char kArea[] = "POLYGON ZM ((0 0 1 1, 9 0 2 2, 9 9 3 3, 0 0 1 1))";
// Indexes into the table of encodings: 2 is flat, 4 keeps z and measures, 15 takes a window for
// filter type 0 only, and 16 is written as GeoJSON.
constexpr int32_t kSqlServerGeometry = 2, kOracleGeometry = 4, kPostgisGeography = 15,
                  kBigQuery = 16;

Bytes dbms_form(const Shape& s, int32_t type, int32_t filter = -1) {
  Bytes bytes(100000);
  int32_t size = 0;
  EXPECT_EQ(GX_shape_as_dbms_WKB_extended(s.get(), type, filter, static_cast<int32_t>(bytes.size()),
                                          &size, bytes.data()),
            0);
  bytes.resize(size);
  return bytes;
}
// Drops the terminating zero, which the reported size includes.
std::string json(const Shape& s, int32_t filter = -1) {
  const Bytes bytes = dbms_form(s, kBigQuery, filter);
  return {bytes.begin(), bytes.end() - 1};
}

TEST(ShapeForms, ComeBackAsTheyWere) {
  for (const char* text : {"POINT (1 2)", "MULTIPOINT ZM (1 2 3 4, 5 6 7 8)",
                           "MULTILINESTRING ((0 0, 1 1), (2 2, 3 3, 4 4))", kArea}) {
    const Shape s = shape(text), read = shape();
    int32_t size = 0, written = 0;
    ASSERT_EQ(GX_shape_get_WKB_size(s.get(), &size), 0);
    Bytes wkb(size);
    ASSERT_EQ(GX_shape_as_WKB(s.get(), size, &written, wkb.data()), 0);
    EXPECT_EQ(written, size);
    ASSERT_EQ(GX_shape_generate_from_WKB(wkb.data(), read.get()), 0);
    EXPECT_EQ(text_of(read), text_of(s));
    // One byte less than the size asked for must already be refused.
    EXPECT_EQ(GX_shape_as_WKB(s.get(), size - 1, &written, wkb.data()),
              GXE_BINARY_BUFFER_TOO_SMALL);

    ASSERT_EQ(GX_shape_get_binary_size(s.get(), &size), 0);
    Bytes binary(size);
    ASSERT_EQ(GX_shape_as_binary(s.get(), size, &written, binary.data()), 0);
    ASSERT_EQ(GX_shape_generate_from_binary(binary.data(), 0, read.get()), 0);
    EXPECT_EQ(text_of(read), text_of(s));

    ASSERT_EQ(GX_shape_get_text_size(s.get(), &size), 0);
    std::string words(size, 'x');
    ASSERT_EQ(GX_shape_as_text(s.get(), size, words.data()), 0);
    ASSERT_EQ(GX_shape_generate_from_text(words.c_str(), read.get()), 0);
    EXPECT_EQ(text_of(read), text_of(s));
    // The text size has no slack either: one less is too little.
    EXPECT_EQ(GX_shape_as_text(s.get(), size - 1, words.data()), GXE_SHAPE_TEXT_TOO_LONG);
  }
}

// Each byte of a form changed in turn: it is refused, or read as a shape that can be used.
TEST(ShapeForms, MayBeDamaged) {
  const Shape s = shape(kArea), read = shape();
  int32_t size = 0;
  ASSERT_EQ(GX_shape_get_WKB_size(s.get(), &size), 0);
  Bytes wkb(size), text(1000);
  ASSERT_EQ(GX_shape_as_WKB(s.get(), size, &size, wkb.data()), 0);
  ASSERT_EQ(GX_shape_as_text(s.get(), 1000, reinterpret_cast<char*>(text.data())), 0);
  text.resize(strlen(reinterpret_cast<char*>(text.data())) + 1);
  // Puts seven values in turn into each of the first `count` bytes and restores the byte
  // afterwards, so each attempt has a single damaged place.
  const auto damage = [&](Bytes& bytes, size_t count, auto&& take) {
    for (size_t i = 0; i < count; ++i) {
      for (const uint8_t value : {'\0', '(', ')', ',', '9', '\x7f', '\xff'}) {
        const uint8_t was = std::exchange(bytes[i], value);
        double area = 0;
        // The area makes the library walk through the points of an accepted shape. Its value
        // doesn't matter.
        if (take() == 0) TqShapeGetArea(read.get(), 0, &area);
        bytes[i] = was;
      }
    }
  };
  damage(wkb, wkb.size(), [&] {
    return TqShapeFromWkbBounded(wkb.data(), static_cast<int32_t>(wkb.size()), 0, &size,
                                 read.get());
  });
  // The last byte is left alone: it is the terminating zero, by which the reader finds the end.
  damage(text, text.size() - 1, [&] {
    return GX_shape_generate_from_text(reinterpret_cast<char*>(text.data()), read.get());
  });
  for (size_t cut = 0; cut < wkb.size(); ++cut) {
    // Each shortened form gets a vector of its own, so that a read past the cut leaves the
    // allocation instead of finding the old bytes.
    const Bytes part(wkb.begin(), wkb.begin() + static_cast<ptrdiff_t>(cut));
    EXPECT_NE(TqShapeFromWkbBounded(part.data(), static_cast<int32_t>(cut), 0, &size, read.get()),
              0);
  }
}

TEST(DbmsForms, HaveWhatTheTypeTakes) {
  const Shape s = shape(kArea), read = shape();
  const Bytes flat = dbms_form(s, kSqlServerGeometry), whole = dbms_form(s, kOracleGeometry);
  ASSERT_EQ(GX_shape_generate_from_WKB(flat.data(), read.get()), 0);
  EXPECT_FALSE(read->z || read->m);
  ASSERT_EQ(GX_shape_generate_from_WKB(whole.data(), read.get()), 0);
  EXPECT_TRUE(read->z && read->m);
  // Flattening worked on a copy, so the source still has both.
  EXPECT_TRUE(s->z && s->m);
  // A curve that comes from a store has no points yet.
  const Shape circle = shape();
  const GX_KOBPOINT center{5, 5, 5, 5};
  ASSERT_EQ(GX_shape_generate_circleZM(&center, 3, 9, 1, 1, circle.get()), 0);
  // Leaves the curve without points, so the flat form has to generate them before it drops z and
  // measures.
  ASSERT_EQ(TqsShapeRemoveParametricPts(circle.get()), 0);
  const Bytes curve = dbms_form(circle, kSqlServerGeometry);
  ASSERT_EQ(GX_shape_generate_from_WKB(curve.data(), read.get()), 0);
  EXPECT_FALSE(read->z || read->m);
  uint8_t buffer[8];
  int32_t size = 0;
  // 0 and 9 are gaps in the table, 20 is one past its last index, and -1 lies below it.
  for (const int32_t type : {0, 9, 20, -1}) {
    EXPECT_EQ(GX_shape_as_dbms_WKB(s.get(), type, 8, &size, buffer), GXE_INVALID_PARAMETER);
    EXPECT_EQ(GX_shape_get_dbms_WKB_size(s.get(), type, 0, &size), GXE_INVALID_PARAMETER);
  }
}

TEST(DbmsForms, SendWindowsForSearchesOnTheGlobe) {
  const Coordref degrees = coordref(1e9, 4326);
  // The origin at -400 keeps longitudes down to -180 within the range of the coordinates.
  TqCoordRefSetXY(degrees.get(), -400, -400, 1e9);
  const Shape s = shape("LINESTRING (0 0, 5 5)", degrees.get()),
              read = shape(nullptr, degrees.get());
  // Type 15 takes a window for filter type 0 alone, so 1 and -1 must bring back the line. The size
  // is asked with the same filter type and has to agree each time.
  for (const int32_t filter : {0, 1, -1}) {
    const Bytes wkb = dbms_form(s, kPostgisGeography, filter);
    int32_t size = 0;
    ASSERT_EQ(GX_shape_get_dbms_WKB_size(s.get(), kPostgisGeography, filter, &size), 0);
    EXPECT_EQ(size, static_cast<int32_t>(wkb.size()));
    ASSERT_EQ(GX_shape_generate_from_WKB(wkb.data(), read.get()), 0);
    EXPECT_EQ(read->entity_type == GX_AREA, filter == 0) << filter;
  }
  // A plain rectangle of five points takes only 1 + 4 + 4 + 4 + 5 * 16 = 93 bytes, so more than
  // 500 shows that points were added along the edges.
  EXPECT_GT(dbms_form(s, 1, 1).size(), 500u);  // a point every 25 km
}

TEST(DbmsForms, AreGeoJsonForBigQuery) {
  const Coordref degrees = coordref(1e9, 4326);
  TqCoordRefSetXY(degrees.get(), -400, -400, 1e9);
  const Shape line = shape("LINESTRING (0 0, 5 5)", degrees.get());
  EXPECT_EQ(json(line), R"({"type":"LineString","coordinates":[[0,0],[5,5]]})");
  EXPECT_EQ(json(line, 0), R"({"type":"Polygon","coordinates":[[[0,0],[5,0],[5,5],[0,5],[0,0]]]})");
  const Shape world = shape("LINESTRING (-180 -90, 180 90)", degrees.get());
  // 86 characters is the length of the fixed text for the whole world, and filter type 1 is the
  // last that counts as a window here.
  EXPECT_EQ(json(world, 1).size(), 86u);
  // The fixed text for an empty shape.
  EXPECT_EQ(json(shape()).size(), 45u);
  EXPECT_EQ(json(shape("POINT Z (1 2 3)")), R"({"type":"Point","coordinates":[1,2]})");

  // A value that no call would report, so that an untouched size can be told from a written one.
  int32_t size = -1;
  Bytes buffer(100);
  const auto write = [&](const Shape& s, int32_t filter, int32_t room) {
    return GX_shape_as_dbms_WKB_extended(s.get(), kBigQuery, filter, room, &size, buffer.data());
  };
  // The text has 86 characters and needs 87 bytes with its zero; likewise 45 and 46 in the next
  // call. Neither may touch `size`.
  EXPECT_EQ(write(world, 0, 86), GXE_BINARY_BUFFER_TOO_SMALL);
  EXPECT_EQ(write(shape(), 0, 45), GXE_BINARY_BUFFER_TOO_SMALL);
  EXPECT_EQ(size, -1);
  EXPECT_EQ(write(line, -1, 10), GXE_SHAPE_TEXT_TOO_LONG);
  // 49 characters and the zero, reported although only 10 bytes were offered.
  EXPECT_EQ(size, 50);
}

TEST(SqliteBlob, KeepsTheShapeAndReusesItsBuffer) {
  uint8_t* blob = nullptr;
  int32_t length = 0;
  for (const char* text : {"POINT (1 2)", kArea, "MULTILINESTRING ((0 0, 1 1), (2 2, 3 3, 4 4))"}) {
    // `read` starts with z, measures and coordinates from 500 up, so anything left over would
    // show.
    const Shape s = shape(text), read = shape("LINESTRING ZM (500 500 1 2, 600 600 3 4)");
    // The first round has no buffer and room 0. Later ones offer the previous blob's length, which
    // is at most what is allocated, so the longer area must make the buffer grow.
    const int32_t room = length;
    ASSERT_EQ(GX_shape_as_sqliteblob(s.get(), 0, room, &blob, &length), 0);
    EXPECT_EQ(text_of(s), text_of(shape(text)));
    ASSERT_EQ(GX_shape_generate_from_sqliteblob(blob, length, read.get()), 0);
    EXPECT_EQ(text_of(read), text_of(s));
    // Nothing is left of the shape that it was before.
    GX_ENVELOPE e;
    ASSERT_EQ(TqShapeGetExtent(read.get(), 0, &e), 0);
    // No x in the three texts is above 9.
    EXPECT_LE(e.maxx, 9);
    // One byte below the shortest length that is looked at.
    EXPECT_EQ(GX_shape_generate_from_sqliteblob(blob, 9, read.get()), GXE_INVALID_PARAMETER);
    for (int32_t cut = 10; cut < length; ++cut) {
      const Bytes part(blob, blob + cut);  // of its own, so that a read beyond it is seen
      // The status is left open; whichever way it goes, text_of must be able to walk through
      // `read`.
      GX_shape_generate_from_sqliteblob(part.data(), cut, read.get());
      text_of(read);
    }
  }
  GX_sqliteblob_free(blob);
}

// Bytes of a stranger: room is only made for points that can be there.
TEST(SqliteBlob, ThatClaimsMorePointsThanItHasTakesNoMemory) {
  const Shape line = shape("LINESTRING Z (1 1 5, 2 2 6)"), read = shape();
  uint8_t* blob = nullptr;
  int32_t length = 0;
  ASSERT_EQ(GX_shape_as_sqliteblob(line.get(), 0, 0, &blob, &length), 0);
  // The count of 2 is stored low byte first, so a 1 in its third byte adds 65,536.
  blob[6] = 1;  // 65,538 points
  EXPECT_NE(GX_shape_generate_from_sqliteblob(blob, length, read.get()), 0);
  EXPECT_LT(read->allocated_points, 100);
  GX_sqliteblob_free(blob);
}

TEST(SqliteBlob, KeepsCurves) {
  const Shape circle = shape(), read = shape();
  const GX_POINT center{5, 5};
  ASSERT_EQ(GX_shape_generate_circle(&center, 3, 40, circle.get()), 0);
  const std::string before = text_of(circle);
  uint8_t* blob = nullptr;
  int32_t length = 0;
  // A negative room together with a null blob counts as no buffer at all.
  ASSERT_EQ(GX_shape_as_sqliteblob(circle.get(), 0, -5, &blob, &length), 0);
  EXPECT_EQ(text_of(circle), before);
  // The target gets an annotation and CAD data first, to show that reading a blob removes them.
  ASSERT_EQ(GX_shape_set_anno(read.get(), anno().get()), 0);
  ASSERT_EQ(GX_shape_set_cad(read.get(), cad("cad").get()), 0);
  ASSERT_EQ(GX_shape_generate_from_sqliteblob(blob, length, read.get()), 0);
  EXPECT_FALSE(GX_shape_has_anno(read.get()) || GX_shape_has_cad(read.get()));
  EXPECT_TRUE(TqShapeIsParametric(read.get()));
  EXPECT_EQ(text_of(read), before);
  EXPECT_TRUE(GX_shape_is_equal(read.get(), circle.get()));
  // Damage of any kind is refused or read as something else.
  Bytes damaged(blob, blob + length);
  for (uint8_t& byte : damaged) {
    for (const uint8_t value : {0x00, 0x7f, 0xff}) {
      const uint8_t was = std::exchange(byte, value);
      GX_shape_generate_from_sqliteblob(damaged.data(), length, read.get());
      double area = 0;
      // Asked even after a refusal, when `read` still holds the last shape that was accepted.
      TqShapeGetArea(read.get(), 0, &area);
      byte = was;
    }
  }
  GX_sqliteblob_free(blob);
}

}  // namespace
}  // namespace kob::testing
