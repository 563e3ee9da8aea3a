// Shapes as SpatiaLite reads them, a program that has nothing to do with this one.
#include <gtest/gtest.h>
#include <sqlite3.h>

#include <memory>
#include <string>
#include <vector>

#include "kob.h"

namespace {

// Compares shapes made by the GX functions with what SpatiaLite makes of them inside an SQLite
// database in memory. SetUp opens the database, loads the extension and makes the one reference
// that the shapes of a test share, so it has to succeed before a statement is prepared. The first
// two tests write a shape out as binary or text and let SQL answer a question about it; the last
// asks both programs how pairs of shapes lie to each other. Handles are held by Owned, whose
// deleter picks the release function by the type of the pointer.
struct Close {
  void operator()(sqlite3* db) const { sqlite3_close(db); }
  void operator()(sqlite3_stmt* row) const { sqlite3_finalize(row); }
  void operator()(GX_SHAPE* shape) const { GX_shape_free(shape); }
  void operator()(GX_COORDREF* coordref) const { GX_coordref_free(coordref); }
};
template <class T>
using Owned = std::unique_ptr<T, Close>;

class SpatiaLite : public testing::Test {
 protected:
  void SetUp() override {
    sqlite3* db = nullptr;
    ASSERT_EQ(sqlite3_open(":memory:", &db), SQLITE_OK);
    db_.reset(db);
    // SQLite refuses to load extensions until a connection allows it, so this has to come before
    // sqlite3_load_extension.
    sqlite3_db_config(db, SQLITE_DBCONFIG_ENABLE_LOAD_EXTENSION, 1, nullptr);
    char* error = nullptr;
    ASSERT_EQ(sqlite3_load_extension(db, "mod_spatialite", nullptr, &error), SQLITE_OK) << error;
    GX_COORDREF* coordref = nullptr;
    ASSERT_EQ(GX_coordref_create(&coordref), 0);
    coordref_.reset(coordref);
    // With 1000 units to the whole number the grid has steps of 0.001, so the whole coordinates
    // used below lie on it exactly.
    GX_coordref_set_xy(coordref, -1000, -1000, 1000);
    GX_coordref_set_z(coordref, -1000, 1000);
  }

  // A text that can't be read is noted with EXPECT and doesn't stop the test, so the caller gets
  // an owner for the handle in any case.
  Owned<GX_SHAPE> shape(const char* text) {
    GX_SHAPE* made = nullptr;
    EXPECT_EQ(GX_shape_create(coordref_.get(), &made), 0);
    EXPECT_EQ(GX_shape_generate_from_text(text, made), 0) << text;
    return Owned<GX_SHAPE>(made);
  }

  // The first column of a query about the geometry that was bound.
  std::string ask(const char* sql, const std::vector<uint8_t>& wkb) {
    sqlite3_stmt* made = nullptr;
    EXPECT_EQ(sqlite3_prepare_v2(db_.get(), sql, -1, &made, nullptr), SQLITE_OK);
    const Owned<sqlite3_stmt> row(made);
    // SQLITE_STATIC makes SQLite use the caller's bytes without a copy. They outlive the
    // statement, which is finalized when this method returns.
    sqlite3_bind_blob(made, 1, wkb.data(), static_cast<int>(wkb.size()), SQLITE_STATIC);
    EXPECT_EQ(sqlite3_step(made), SQLITE_ROW);
    const auto* text = reinterpret_cast<const char*>(sqlite3_column_text(made, 0));
    // The text belongs to the statement, so it is copied into the result before row finalizes it.
    // An SQL null becomes the word "null", on which std::stod throws, so the test fails.
    return text ? text : "null";
  }

  // A connection with open statements is not closed by sqlite3_close. The statements here are
  // locals of a test or of ask, and so are gone before this member is destroyed.
  Owned<sqlite3> db_;
  Owned<GX_COORDREF> coordref_;
};

constexpr const char* kShapes[] = {
    "POINT (1 2)",
    "MULTIPOINT (1 2, 3 4)",
    "LINESTRING Z (0 0 5, 3 4 6)",
    "MULTILINESTRING ((0 0, 3 4), (10 10, 10 12))",
    "POLYGON ((0 0, 10 0, 10 10, 0 10, 0 0), (2 2, 2 4, 4 4, 4 2, 2 2))",
    "MULTIPOLYGON (((0 0, 4 0, 4 4, 0 0)), ((10 10, 12 10, 12 12, 10 10)))",
};

TEST_F(SpatiaLite, ReadsWellKnownBinary) {
  for (const char* text : kShapes) {
    const Owned<GX_SHAPE> s = shape(text);
    double area = 0, length = 0;
    GX_shape_get_area(s.get(), 0, &area);
    GX_shape_get_length(s.get(), 0, &length);
    for (const int32_t spatial_type : {3, 4}) {  // both byte orders
      std::vector<uint8_t> wkb(1000);
      int32_t size = 0;
      ASSERT_EQ(GX_shape_as_dbms_WKB(s.get(), spatial_type, 1000, &size, wkb.data()), 0);
      // Only the bytes that were written may be bound; the rest of the 1000 are zeros that don't
      // belong to the geometry.
      wkb.resize(size);
      const bool is_area = GX_shape_is_polygon(s.get());
      EXPECT_EQ(std::stod(ask(is_area ? "SELECT ST_Area(ST_GeomFromWKB(?))"
                                      : "SELECT coalesce(GLength(ST_GeomFromWKB(?)), 0)",
                              wkb)),
                is_area ? area : length)
          << text;
      // This also catches a blob that SpatiaLite can't read: coalesce would turn its null length
      // into 0, which looks right for a point.
      EXPECT_EQ(ask("SELECT ST_IsValid(ST_GeomFromWKB(?))", wkb), "1") << text;
    }
  }
}

TEST_F(SpatiaLite, ReadsWellKnownText) {
  for (const char* text : kShapes) {
    const Owned<GX_SHAPE> s = shape(text);
    char written[1000];
    ASSERT_EQ(GX_shape_as_text(s.get(), sizeof written, written), 0);
    std::vector<uint8_t> wkb(1000);
    int32_t size = 0;
    ASSERT_EQ(GX_shape_as_WKB(s.get(), 1000, &size, wkb.data()), 0);
    wkb.resize(size);
    // SpatiaLite reads the shape once from the bytes and once from the text, so the two writers
    // check each other. A mistake that both made alike would pass.
    const std::string sql =
        "SELECT ST_Equals(ST_GeomFromWKB(?), ST_GeomFromText('" + std::string(written) + "'))";
    EXPECT_EQ(ask(sql.c_str(), wkb), "1") << written;
  }
}

// Small shapes on a coarse grid, which touch, cross and cover each other in every way.
std::vector<std::string> small_shapes() {
  std::vector<std::string> texts;
  // Three steps each way give 9 places with 3 shapes each, 27 in all. Shapes are up to 4 wide and
  // the step is 2, so neighbours overlap by half and those two steps apart meet at an edge or a
  // corner.
  for (int x = 0; x < 5; x += 2) {
    for (int y = 0; y < 5; y += 2) {
      const auto at = [&](int dx, int dy) {
        return std::to_string(x + dx) + " " + std::to_string(y + dy);
      };
      texts.push_back("POINT (" + at(0, 0) + ")");
      texts.push_back("LINESTRING (" + at(0, 0) + ", " + at(2, 2) + ", " + at(4, 0) + ")");
      // The hole is a triangle whose long side runs from (1, 1) to (3, 3). The point one step up
      // and right, at (2, 2), lies on that side and so touches the polygon.
      texts.push_back("POLYGON ((" + at(0, 0) + ", " + at(4, 0) + ", " + at(4, 4) + ", " +
                      at(0, 4) + ", " + at(0, 0) + "), (" + at(1, 1) + ", " + at(1, 3) + ", " +
                      at(3, 3) + ", " + at(1, 1) + "))");
    }
  }
  return texts;
}

TEST_F(SpatiaLite, FindsTheSameRelations) {
  const struct {
    int32_t (*ours)(const GX_SHAPE*, const GX_SHAPE*);
    const char* theirs;
  } relations[] = {
      {GX_shape_is_containing, "ST_Contains"},  {GX_shape_is_crossing, "ST_Crosses"},
      {GX_shape_is_disjoint, "ST_Disjoint"},    {GX_shape_is_equal, "ST_Equals"},
      {GX_shape_is_overlapping, "ST_Overlaps"}, {GX_shape_is_touching, "ST_Touches"},
      {GX_shape_is_within, "ST_Within"},
  };
  // The statement gives one digit for each relation, in the order of the array, then a space and
  // the distance. Two equal points give "1001001 0.0": contains, equals and within.
  std::string sql = "SELECT ";
  for (const auto& relation : relations) sql += std::string(relation.theirs) + "(a, b) || ";
  sql += "' ' || ST_Distance(a, b) FROM (SELECT ST_GeomFromText(?) AS a, ST_GeomFromText(?) AS b)";
  sqlite3_stmt* made = nullptr;
  ASSERT_EQ(sqlite3_prepare_v2(db_.get(), sql.c_str(), -1, &made, nullptr), SQLITE_OK);
  const Owned<sqlite3_stmt> row(made);

  const std::vector<std::string> texts = small_shapes();
  std::vector<Owned<GX_SHAPE>> shapes;
  for (const std::string& text : texts) shapes.push_back(shape(text.c_str()));
  for (size_t i = 0; i < texts.size(); ++i) {
    // Each pair is tried both ways round, since containing and being within are not symmetric.
    for (size_t j = 0; j < texts.size(); ++j) {
      std::string ours;
      for (const auto& relation : relations) {
        ours += relation.ours(shapes[i].get(), shapes[j].get()) ? '1' : '0';
      }
      double distance = -1;
      EXPECT_EQ(GX_shape_calculate_distance(shapes[i].get(), shapes[j].get(), &distance, 1), 0);
      // A statement that has been stepped takes no new bindings until it is reset.
      sqlite3_reset(made);
      sqlite3_bind_text(made, 1, texts[i].c_str(), -1, SQLITE_STATIC);
      sqlite3_bind_text(made, 2, texts[j].c_str(), -1, SQLITE_STATIC);
      ASSERT_EQ(sqlite3_step(made), SQLITE_ROW);
      const std::string theirs = reinterpret_cast<const char*>(sqlite3_column_text(made, 0));
      EXPECT_EQ(ours, theirs.substr(0, ours.size())) << texts[i] << " " << texts[j];
      // What follows the seven digits begins with the space, which std::stod skips.
      EXPECT_NEAR(distance, std::stod(theirs.substr(ours.size())), 1e-9) << texts[i] << texts[j];
    }
  }
}

}  // namespace
