/*
 * Puts EwkbReader and EwkbWriter through hand-made bytes, text and random shapes. Input is put
 * together with Bytes or written by EwkbWriter from a compressed shape; what the reader makes of
 * it is copied into a shape of its own, uncompressed and mostly compared as text. Two tests draw
 * their shapes from a generator with a fixed seed: one demands that the compressed bytes come back
 * unchanged, the other damages the geometry before it is read. The grids come from one helper and
 * differ only in their units for x and y.
 */
#include "base/feature/ewkb.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>
#include <random>
#include <string>
#include <vector>

#include "base/feature/feature.h"
#include "base/geometry/tq.h"

namespace kob {
namespace {

struct FreeReference {
  void operator()(GX_COORDREF* coordref) const { TqCoordRefFree(coordref); }
};
using Reference = std::unique_ptr<GX_COORDREF, FreeReference>;

// The origin is -400 for x and y, -100 for heights and 0 for measures; the tests of values out of
// range go just below these. With 1000 units a step of the grid is 0.001 wide.
Reference reference(double units) {
  GX_COORDREF* made = nullptr;
  TqCoordRefCreate(&made);
  EXPECT_EQ(TqCoordRefSetXY(made, -400, -400, units), 0);
  TqCoordRefSetZ(made, -100, 100);
  TqCoordRefSetM(made, 0, 100);
  TqCoordRefSetPrecision(made, 64);
  return Reference(made);
}

struct Free {
  void operator()(GX_SHAPE* shape) const {
    GXS_comp_feature_free(shape);
    // The struct goes last, as the call before still takes it.
    std::free(shape);
  }
};
using Shape = std::unique_ptr<GX_SHAPE, Free>;

Shape shape_in(const Reference& coordref) {
  GX_SHAPE* made = nullptr;
  EXPECT_EQ(TqShapeCreate(coordref.get(), &made), 0);
  return Shape(made);
}

constexpr uint32_t kAll = GX_3D_MASK | GX_MEASURE_MASK | GX_HIGH_PRECISION_MASK;
// With both flags the reader checks each line for crossings and calls it simple if it finds none.
// With GX_LINE_TYPE_MASK alone it leaves every line as GX_LINE.
constexpr uint32_t kBothLines = GX_LINE_TYPE_MASK | GX_SIMPLE_LINE_TYPE_MASK;
constexpr double kNone = std::numeric_limits<double>::quiet_NaN();

Shape from_text(const Reference& coordref, const char* text) {
  Shape made = shape_in(coordref);
  EXPECT_EQ(TqShapeFromText(0, text, nullptr, made.get()), 0) << text;
  // The writer works from the compressed bytes, the number of points and the type, so a shape must
  // be compressed before it is handed over.
  EXPECT_EQ(compress_feature(made.get(), kAll), 0);
  return made;
}

std::string text_of(const GX_SHAPE& shape) {
  std::vector<char> text(100000);
  EXPECT_EQ(TqShapeToText(&shape, 4, static_cast<int32_t>(text.size()), text.data()), 0);
  return text.data();
}

// The shape of a feature that was read.
Shape shape_of(const StoredFeature& feature, const Reference& coordref) {
  // The bytes belong to the reader and last only until its next read, so they are copied. The
  // number of points and the type come from the feature's header and are set before uncompressing,
  // just as the reader and the writer do it.
  Shape made = shape_in(coordref);
  EXPECT_EQ(GXS_comp_feature_alloc_by_size(made.get(), 0, feature.size), 0);
  std::memcpy(made->compressed, feature.start, static_cast<size_t>(feature.size));
  made->num_points = static_cast<int32_t>(feature.header.num_points);
  made->entity_type = feature.header.entity_type;
  EXPECT_EQ(GXS_feature_uncompress(1, made.get(), nullptr), 0);
  return made;
}

// Geometry as other programs write it.
class Bytes {
 public:
  // Numbers are stored as the machine holds them while the first byte says little-endian, so the
  // expected results need a little-endian machine.
  Bytes& geometry(uint32_t type) { return byte(1).number(type); }
  Bytes& byte(uint8_t value) { return put(&value, 1); }
  Bytes& number(uint32_t value) { return put(&value, 4); }
  // Counts two values to a point: {0, 0, 5, 0, 5, 5} gives the number 3 and 48 bytes. Points with
  // heights or measures need number() and values() instead.
  Bytes& ring(const std::vector<double>& values) {
    number(static_cast<uint32_t>(values.size() / 2));
    return put(values.data(), 8 * values.size());
  }
  Bytes& values(const std::vector<double>& values) { return put(values.data(), 8 * values.size()); }
  // The view points into this object and must not outlive it; a temporary will do within a single
  // expression.
  operator std::string_view() const { return bytes_; }

 private:
  Bytes& put(const void* from, size_t size) {
    bytes_.append(static_cast<const char*>(from), size);
    return *this;
  }
  std::string bytes_;
};

// Turns each outcome into one string: the digits of a status, "nil" for a shape without points, or
// the text. Both kinds of lines have the same text, hence the words added for GX_LINE.
std::string read(std::string_view ewkb, double units = 1000, uint32_t eflags = kBothLines) {
  const Reference coordref = reference(units);
  EwkbReader reader(*coordref, eflags);
  StoredFeature feature;
  if (int32_t status = reader.read(ewkb, &feature)) return std::to_string(status);
  if (feature.header.num_points == 0) return "nil";
  const Shape shape = shape_of(feature, coordref);
  return text_of(*shape) + (shape->entity_type & GX_LINE ? " that may cross itself" : "");
}

constexpr uint32_t kZ = 0x80000000, kM = 0x40000000, kSrid = 0x20000000;

TEST(Ewkb, ReadsWhatOtherProgramsWrite) {
  struct Case {
    // Held by value, since a chain of calls ends in a reference to a temporary.
    Bytes ewkb;
    const char* text;
  };
  const std::vector<double> shell = {0, 0, 9, 0, 9, 9, 0, 9, 0, 0}, hole = {1, 1, 1, 2, 2, 2, 1, 1};
  // Reversing the flat list also swaps x and y within each point, and the loop swaps them back:
  // the hole becomes (1 1), (2 2), (1 2), (1 1).
  const auto backwards = [](std::vector<double> ring) {
    std::ranges::reverse(ring);
    for (size_t i = 0; i < ring.size(); i += 2) std::swap(ring[i], ring[i + 1]);
    return ring;
  };
  // In the last case (0 0) comes three times, so EwkbReader::settle looks for the smallest point
  // that is there once, (-5 0) at index 5. From there the ring goes on to index 6, skips index 0,
  // which is the same point, and continues with 1 to 5.
  const Case cases[] = {
      {Bytes().geometry(1).values({1.5, 2}), "POINT (1.5 2)"},
      {Bytes().geometry(1 | kSrid).number(4326).values({1.0004, 2.9996}), "POINT (1 3)"},
      {Bytes().geometry(1 | kZ | kM).values({1, 2, 3, 4}), "POINT ZM (1 2 3 4)"},
      {Bytes().geometry(1 | kM).values({1, 2, -1e39}), "POINT (1 2)"},
      {Bytes().geometry(1 | kZ).values({1, 2, kNone}), "POINT (1 2)"},
      {Bytes().geometry(2 | kZ).number(2).values({1, 0, 5, 2, 0, kNone}),
       "LINESTRING Z (1 0 5, 2 0 0)"},
      {Bytes().geometry(1).values({kNone, kNone}), "nil"},
      {Bytes().geometry(6).number(0), "nil"},
      {Bytes().geometry(7).number(0), "nil"},
      {Bytes().geometry(2).ring({0, 0, 5, 0, 5, 5}), "LINESTRING (0 0, 5 0, 5 5)"},
      {Bytes().geometry(2).ring({0, 0, 5, 0, 5, 5, 3, -1}),
       "LINESTRING (0 0, 5 0, 5 5, 3 -1) that may cross itself"},
      // Members that are empty are none.
      {Bytes().geometry(4).number(2).geometry(1).values({kNone, kNone}).geometry(1).values({1, 2}),
       "POINT (1 2)"},
      {Bytes().geometry(3).number(2).ring(shell).ring(hole),
       "POLYGON ((0 0, 9 0, 9 9, 0 9, 0 0), (1 1, 1 2, 2 2, 1 1))"},
      // Shape files have their rings the other way round.
      {Bytes().geometry(3).number(2).ring(backwards(shell)).ring(backwards(hole)),
       "POLYGON ((0 0, 9 0, 9 9, 0 9, 0 0), (1 1, 1 2, 2 2, 1 1))"},
      // A shell that ends twice where a hole touches it.
      {Bytes()
           .geometry(3)
           .number(2)
           .ring({0, 0, 9, 0, 9, 9, 0, 0, 0, 0})
           .ring({2, 1, 0, 0, 3, 2, 2, 1}),
       "POLYGON ((9 0, 9 9, 0 0, 0 0, 9 0), (2 1, 0 0, 3 2, 2 1))"},
      // Its rings may be curves, and mostly are none.
      {Bytes().geometry(10).number(2).geometry(2).ring(shell).geometry(2).ring(hole),
       "POLYGON ((0 0, 9 0, 9 9, 0 9, 0 0), (1 1, 1 2, 2 2, 1 1))"},
      // What rounds onto itself, as a hole and as a part.
      {Bytes()
           .geometry(6)
           .number(2)
           .geometry(3)
           .number(2)
           .ring({3, 3, 3.0001, 3, 3.0001, 3.0001, 3, 3})
           .ring(hole)
           .geometry(3)
           .number(2)
           .ring(shell)
           .ring({3, 3, 3.0001, 3, 3.0001, 3.0001, 3, 3}),
       "POLYGON ((0 0, 9 0, 9 9, 0 9, 0 0))"},
      // A shell that passes its first point on the way would be taken for two rings.
      {Bytes().geometry(3).number(1).ring({0, 0, 5, 0, 5, 5, 0, 0, -5, 5, -5, 0, 0, 0}),
       "POLYGON ((-5 0, 0 0, 5 0, 5 5, 0 0, -5 5, -5 0))"},
  };
  for (const Case& c : cases) EXPECT_EQ(read(c.ewkb), c.text);
  // The same line as in a case above, but a layer without simple lines keeps it as GX_LINE
  // although it crosses nothing.
  EXPECT_EQ(read(Bytes().geometry(2).ring({0, 0, 5, 0, 5, 5}), 1000, GX_LINE_TYPE_MASK),
            "LINESTRING (0 0, 5 0, 5 5) that may cross itself");
}

TEST(Ewkb, RefusesWhatItCantHold) {
  // Takes a library code through the same mapping as EwkbReader::read, so that the strings can be
  // compared. Codes that map to one status look alike here.
  const auto refused = [](int32_t code) {
    return std::to_string(GXS_map_shape_error_to_kob(code));
  };
  EXPECT_EQ(read(Bytes().geometry(1).values({-401, 0})), refused(TQ_OUT_OF_RANGE));
  EXPECT_EQ(read(Bytes().geometry(1 | kZ).values({1, 0, -101})), refused(TQ_OUT_OF_RANGE));
  EXPECT_EQ(read(Bytes().geometry(1 | kM).values({1, 0, -1})), refused(TQ_OUT_OF_RANGE));
  // The size is checked before the type: one member needs at least 5 bytes and none are left. The
  // next input has 48 bytes behind its number, passes that check and fails by its type.
  EXPECT_EQ(read(Bytes().geometry(8).number(1)), refused(TQ_WKB_SIZE));
  EXPECT_EQ(read(Bytes().geometry(8).ring({0, 0, 1, 1, 2, 0})), refused(TQ_NO_GEOMETRY_TYPE));
  EXPECT_EQ(read(Bytes().geometry(10).number(1).geometry(8).ring({0, 0, 2, 2, 0, 0})),
            refused(TQ_NO_GEOMETRY_TYPE));
  // At 1000 units 1e-5 is a hundredth of a step, so all the points round onto one. A ring like
  // that is dropped where other parts remain, but here nothing would be left.
  EXPECT_EQ(read(Bytes().geometry(3).number(1).ring({0, 0, 1e-5, 0, 0, 1e-5, 0, 0})),
            refused(TQ_SHELL_WITHOUT_AREA));
  EXPECT_EQ(read(Bytes().geometry(3).number(1).ring({0, 0, 1, 0, 0, 1, 2, 2})),
            refused(TQ_NOT_CLOSED));
}

TEST(Ewkb, WritesWhatTheColumnTakes) {
  const Reference coordref = reference(1000);
  const auto write = [&](const char* text, EwkbColumn column) -> std::string {
    const Shape shape = from_text(coordref, text);
    EwkbWriter writer(*coordref, column);
    std::string_view ewkb;
    if (int32_t status = writer.write(*shape, &ewkb)) return std::to_string(status);
    // Copied, because the view points into the writer, which ends with this call.
    return std::string(ewkb);
  };
  const std::string refused = std::to_string(GXE_INVALID_GEOMETRY_TYPE);
  // Bytes are compared, so 0.1 must come back from the grid as the very same double.
  EXPECT_EQ(write("POINT (0.1 2)", {}), std::string_view(Bytes().geometry(1).values({0.1, 2})));
  EXPECT_EQ(write("POINT (1 2)", {4, 0, 4326}),
            std::string_view(
                Bytes().geometry(4 | kSrid).number(4326).number(1).geometry(1).values({1, 2})));
  EXPECT_EQ(write("POINT (1 2)", {1, GX_3D_MASK}),
            std::string_view(Bytes().geometry(1 | kZ).values({1, 2, 0})));
  EXPECT_EQ(write("POINT EMPTY", {6}), std::string_view(Bytes().geometry(6).number(0)));
  EXPECT_EQ(write("POINT EMPTY", {}), std::string_view(Bytes().geometry(7).number(0)));
  // One byte for the order, 4 for the type and two numbers of 8 that are NaN.
  EXPECT_EQ(write("POINT EMPTY", {1}).size(), 21u);
  EXPECT_EQ(write("MULTIPOINT ((1 2), (3 4))", {1}), refused);
  EXPECT_EQ(write("LINESTRING (1 2, 3 4)", {3}), refused);
  EXPECT_EQ(write("LINESTRING (1 2, 3 4)", {9}),
            std::string_view(Bytes().geometry(9).number(1).geometry(2).ring({1, 2, 3, 4})));
  // A compound curve is one line made of pieces, so separate parts can't become its members.
  EXPECT_EQ(write("MULTILINESTRING ((1 2, 3 4), (5 6, 7 8))", {9}), refused);
  EXPECT_EQ(read(write("POLYGON ((0 0, 9 0, 9 9, 0 0), (5 1, 6 2, 6 1, 5 1))", {10})),
            "POLYGON ((0 0, 9 0, 9 9, 0 0), (5 1, 6 2, 6 1, 5 1))");
}

TEST(Ewkb, CurvesAreWrittenAsTheirPoints) {
  const Reference coordref = reference(1000);
  const Shape circle = shape_in(coordref);
  const GX_POINT center{5, 5};
  ASSERT_EQ(TqShapeGenerateCircle(&center, 2, 100, circle.get()), 0);
  // The expected text comes from the points the library generated. The writer gets the compressed
  // feature and has to arrive at the same ones.
  const std::string expected = text_of(*circle);
  ASSERT_EQ(compress_feature(circle.get(), kAll), 0);
  EwkbWriter writer(*coordref, {3});
  std::string_view ewkb;
  ASSERT_EQ(writer.write(*circle, &ewkb), 0);
  EXPECT_EQ(read(ewkb), expected);
}

// Shapes of all kinds that keep the library's rules. Each part lies in a field of its own.
class RandomShapes {
 public:
  Shape next(const Reference& coordref) {
    // Kinds are points, lines and polygons. One shape in three draws its number of parts from 1 to
    // 4, the others have one.
    const int kind = pick(3), parts = 1 + (pick(3) == 0 ? pick(4) : 0);
    std::vector<GX_POINT> points;
    std::vector<int32_t> offsets;
    for (int part = 0; part < parts; ++part) {
      offsets.push_back(static_cast<int32_t>(points.size()));
      // Centers are 50 apart, while lines reach 30 to the right and rings 20 to each side, so
      // parts can't meet.
      const GX_POINT center{50.0 * part, 20};
      if (kind == 0) points.push_back({center.x + share(), center.y + share()});
      if (kind == 1)
        for (int i = 0, count = 2 + pick(9); i < count; ++i)
          points.push_back({center.x + 30 * share(), center.y + 30 * share()});
      if (kind == 2) {
        add_ring(center, 15, 20, 1, &points);
        // The hole reaches at most 1 + 6 = 7 from the shell's center. The sides of a shell with
        // three corners, all at the least radius of 15, are still 7.5 away, so the two never
        // touch.
        if (pick(2)) add_ring({center.x + 1, center.y}, 3, 6, -1, &points);
      }
    }
    std::vector<double> z, m;
    for (size_t i = 0; i < points.size(); ++i) {
      z.push_back(100 * share());
      // The first point always has a measure. Without any, the reader would leave measures out
      // altogether and the compressed bytes would differ.
      m.push_back(i == 0 || pick(5) ? 100 * share() : kNone);
    }
    Shape made = shape_in(coordref);
    const auto make = kind == 1 ? TqShapeGenerateLine : TqShapeGeneratePolygon;
    const auto count = static_cast<int32_t>(points.size());
    const double *heights = pick(2) ? z.data() : nullptr, *measures = pick(2) ? m.data() : nullptr;
    EXPECT_EQ(kind == 0 ? TqShapeGeneratePoint(count, points.data(), heights, measures, made.get())
                        : make(count, parts, offsets.data(), points.data(), heights, measures,
                               made.get()),
              0);
    EXPECT_EQ(compress_feature(made.get(), kAll), 0);
    return made;
  }
  // From 0 to below - 1; below must be greater than 0.
  int pick(int below) { return static_cast<int>(random_() % static_cast<unsigned>(below)); }

 private:
  double share() { return std::uniform_real_distribution(0.0, 1.0)(random_); }
  void add_ring(GX_POINT center, double least, double most, int turn,
                std::vector<GX_POINT>* points) {
    const int corners = 3 + pick(20);
    const size_t first = points->size();
    for (int i = 0; i < corners; ++i) {
      // The angle moves in one direction only, so the ring can't cross itself whatever the radii
      // are. A turn of 1 runs counter-clockwise for shells, -1 clockwise for holes.
      const double angle = turn * 2 * M_PI * i / corners, r = least + (most - least) * share();
      points->push_back({center.x + r * std::cos(angle), center.y + r * std::sin(angle)});
    }
    // A copy closes the ring exactly, where a cosine and sine of the full turn might be off by a
    // little.
    points->push_back((*points)[first]);
  }
  std::mt19937 random_{7};
};

// The same bytes as before, and the same shape as by the slow way.
TEST(Ewkb, ShapesComeBackAsTheyWere) {
  RandomShapes shapes;
  for (const double units : {100.0, 1e4, 3.7e8, 1e9}) {
    const Reference coordref = reference(units);
    // Random lines may cross themselves, and the types are compared below, so the reader is told
    // to keep GX_LINE.
    EwkbReader reader(*coordref, GX_LINE_TYPE_MASK);
    EwkbWriter writer(*coordref, {});
    for (int i = 0; i < 500; ++i) {
      const Shape shape = shapes.next(coordref), slow = shape_in(coordref);
      std::string_view ewkb;
      ASSERT_EQ(writer.write(*shape, &ewkb), 0);
      const std::string text = text_of(*shape);
      int32_t length = 0;
      ASSERT_EQ(TqShapeFromWkbBounded(reinterpret_cast<const uint8_t*>(ewkb.data()),
                                      static_cast<int32_t>(ewkb.size()), 0, &length, slow.get()),
                0)
          << text;
      ASSERT_EQ(static_cast<size_t>(length), ewkb.size());
      ASSERT_EQ(text_of(*slow), text);
      StoredFeature feature;
      ASSERT_EQ(reader.read(ewkb, &feature), 0) << text;
      ASSERT_EQ(feature.size, GXS_get_compressed_buffer_size(shape.get())) << text;
      // Holds only if each coordinate, taken from the grid to a double and back, lands on the same
      // unit, and if rings keep their direction and first point.
      ASSERT_EQ(std::memcmp(feature.start, shape->compressed, static_cast<size_t>(feature.size)), 0)
          << text;
      ASSERT_EQ(feature.header.entity_type, shape->entity_type);
      ASSERT_EQ(std::memcmp(&feature.envelope, &shape->envelope, sizeof feature.envelope), 0);
    }
  }
}

TEST(Ewkb, DamagedBytesAreRefusedOrRead) {
  RandomShapes shapes;
  const Reference coordref = reference(1000);
  EwkbWriter writer(*coordref, {});
  for (int i = 0; i < 20000; ++i) {
    const Shape shape = shapes.next(coordref);
    std::string_view ewkb;
    ASSERT_EQ(writer.write(*shape, &ewkb), 0);
    // Of the exact size, so that the sanitizer sees every read behind it.
    std::vector<char> damaged(ewkb.begin(), ewkb.end());
    const bool is_cut = i % 4 == 0;
    // The new length is at least one byte short, down to nothing at all, so the counts inside
    // promise more than there is and reading must fail.
    if (is_cut) damaged.resize(static_cast<size_t>(shapes.pick(static_cast<int>(ewkb.size()))));
    damaged.shrink_to_fit();
    // Odd rounds hit only the first 20 bytes, where types and counts are; the other rounds that
    // aren't cut hit any place.
    const int end = std::min(static_cast<int>(damaged.size()), i % 2 ? 20 : INT_MAX);
    for (int j = 0; !is_cut && j < 1 + i % 3; ++j)
      damaged[static_cast<size_t>(shapes.pick(end))] = static_cast<char>(shapes.pick(256));
    // A new reader each time has a buffer made for this input, not a larger one left from before.
    EwkbReader reader(*coordref, kBothLines);
    StoredFeature feature;
    const int32_t status = reader.read({damaged.data(), damaged.size()}, &feature);
    if (is_cut) ASSERT_NE(status, 0);
    // Damage may leave a geometry that can still be read, such as one with another coordinate.
    // Then the feature must uncompress, which shape_of checks; its result isn't needed.
    if (status == 0) shape_of(feature, coordref);
  }
}

}  // namespace
}  // namespace kob
