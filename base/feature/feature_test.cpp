/*
 * Tests the compressed feature and the SQLite blob built around it, mostly by round trips: a shape
 * is made from text, compressed, its bytes are handed to a second shape, read back and compared
 * with the source. Reading needs the number of points and the entity type beside the bytes, and
 * hand_over() copies these. GXS_feature_compress() leaves differences in the shape it is given, so
 * the round trips compare with the source text and not with that shape's points. Other tests pin
 * exact bytes, or cut and alter them to try the limits of the readers.
 */
#include "base/feature/feature.h"

#include <gtest/gtest.h>

#include <cstring>
#include <memory>
#include <random>
#include <string>
#include <vector>

#include "base/feature/format.h"
#include "base/feature/sqlite_blob.h"
#include "base/geometry/tq.h"

namespace {

// GXS_comp_feature_free() releases what the record holds but not the record, so the record itself
// goes second, with std::free. What a test hangs into a shape has to come from the C heap too.
struct Free {
  void operator()(GX_SHAPE* shape) const {
    GXS_comp_feature_free(shape);
    std::free(shape);
  }
};
using Shape = std::unique_ptr<GX_SHAPE, Free>;

// Coordinates are held as whole numbers, (value + 400) * 1000, so that 1 becomes 401000; the tests
// that look at raw points count on this. Without text the shape stays empty, as a target for
// reading. The shape is still used after the reference is freed here, so the caller has only the
// shape to look after. A text that can't be parsed fails the test but still returns a shape.
Shape make(const char* text = nullptr) {
  GX_COORDREF* coordref = nullptr;
  TqCoordRefCreate(&coordref);
  TqCoordRefSetXY(coordref, -400, -400, 1000);
  TqCoordRefSetSrId(coordref, 4326);
  GX_SHAPE* shape = nullptr;
  EXPECT_EQ(TqShapeCreate(coordref, &shape), 0);
  TqCoordRefFree(coordref);
  if (text) EXPECT_EQ(TqShapeFromText(0, text, nullptr, shape), 0) << text;
  return Shape(shape);
}

// The buffer starts as zeros and the result ends at the first of them. EXPECT is used, since the
// ASSERT macros of GoogleTest only work in functions that return void.
std::string text_of(const GX_SHAPE* shape) {
  std::vector<char> text(100000);
  EXPECT_EQ(TqShapeToText(shape, 4, static_cast<int32_t>(text.size()), text.data()), 0);
  return text.data();
}

// What travels beside the bytes, as a channel or a store hands it over.
void hand_over(const GX_SHAPE& from, int32_t size, GX_SHAPE* to) {
  // A failure here leaves only this helper, not the test that called it. The bytes hold neither
  // the number of points nor the entity type, and the reader can't divide the payload into points,
  // z values and measures without the count.
  ASSERT_EQ(GXS_comp_feature_alloc_by_size(to, 0, size), 0);
  std::memcpy(to->compressed, from.compressed, size);
  to->num_points = from.num_points;
  to->entity_type = from.entity_type;
}

// Asking for a part that a shape lacks adds nothing: a plain POINT compressed with these flags
// still comes back without z or measure.
constexpr uint32_t kAll =
    GX_HIGH_PRECISION_MASK | GX_3D_MASK | GX_MEASURE_MASK | GX_ANNO_MASK | GX_CAD_MASK;

// The first byte has six bits of the value, 0x40 for the sign and 0x80 when more follow; later
// bytes have seven bits each, lowest first. So 63 fits one byte, 64 becomes 0x80 1, and -64
// differs from it only by the sign bit, 0xc0 1. 8191 is 63 + 127 * 64, the last value of two
// bytes. INT64_MIN has no positive counterpart and is written as 0.
TEST(Varint, HasTheBytesOfItsFormat) {
  struct Case {
    int64_t value;
    std::vector<uint8_t> bytes;
  };
  for (const Case& c :
       {Case{0, {0}}, Case{63, {0x3f}}, Case{64, {0x80, 1}}, Case{-1, {0x41}}, Case{-64, {0xc0, 1}},
        Case{8191, {0xbf, 0x7f}}, Case{8192, {0x80, 0x80, 1}}, Case{INT64_MIN, {0}}}) {
    uint8_t buffer[10];
    const uint8_t* end = GXS_encode_varINT64(c.value, buffer);
    EXPECT_EQ(std::vector<uint8_t>(buffer, const_cast<uint8_t*>(end)), c.bytes) << c.value;
    EXPECT_EQ(GXS_size_varINT64_array(&c.value, 1), static_cast<int64_t>(c.bytes.size()));
  }
  std::mt19937_64 random(1);
  for (int i = 0; i < 2000; ++i) {
    // The growing shift yields values of every length from 64 bits down to one, so that each size
    // of encoding occurs.
    const auto value = static_cast<int64_t>(random() >> (i % 64));
    for (int64_t signed_value : {value, -value, INT64_MAX, -INT64_MAX}) {
      // Ten bytes are the most that can be needed: the 63 bits of INT64_MAX take six in the first
      // byte and 57 in nine more.
      uint8_t buffer[10];
      int64_t back = 0;
      const uint8_t* end = GXS_encode_varINT64(signed_value, buffer);
      EXPECT_EQ(GXS_decode_varINT64(buffer, &back), end);
      EXPECT_EQ(back, signed_value);
      // Behind a header, at the end of what is there or not, or cut off.
      uint8_t row[30];
      // 0xff has the continuation bit set, so a reader that went past the end of the number would
      // run on and return a wrong position.
      std::memset(row, 0xff, sizeof row);
      std::copy(buffer, const_cast<uint8_t*>(end), row + 8);
      const uint8_t* const behind = row + 8 + (end - buffer);
      for (const uint8_t* limit : {behind, behind + 1, behind + 9}) {
        EXPECT_EQ(kob::feature::read_next(row + 8, limit, &back), behind);
        EXPECT_EQ(back, signed_value);
      }
      // With the last byte outside the limit the number is incomplete, and null has to come back
      // even though the missing byte does lie in memory.
      EXPECT_EQ(kob::feature::read_next(row + 8, behind - 1, &back), nullptr) << signed_value;
    }
  }
}

// One number can stand for all measures.
TEST(Feature, ReadsMeasuresThatAreNotThere) {
  // Five bytes of payload follow the header, whose byte 5 is 2 for measures. The points are 10, 20
  // and the differences 3 and 0x42, which is -2, so the second point is 13, 18. The last 0x42 is a
  // single measure of -2 for two points: there are none, and both must read as TQ_NO_MEASURE.
  const uint8_t bytes[] = {5, 0, 0, 0, 1, 2, 0, 0, 10, 20, 3, 0x42, 0x42};
  const Shape line = make();
  ASSERT_EQ(GXS_comp_feature_alloc_by_size(line.get(), 0, sizeof bytes), 0);
  std::memcpy(line->compressed, bytes, sizeof bytes);
  line->num_points = 2;
  line->entity_type = GX_SIMPLE_LINE;
  ASSERT_EQ(GXS_feature_uncompress(1, line.get(), nullptr), 0);
  EXPECT_EQ(line->points[1].x, 13);
  EXPECT_EQ(line->points[1].y, 18);
  EXPECT_EQ(line->m[1], TQ_NO_MEASURE);
}

TEST(Feature, HasTheBytesOfItsFormat) {
  const Shape line = make();
  const GX_POINT points[] = {{-400, -400}, {-399.9, -400}};
  ASSERT_EQ(TqShapeGenerateLine(2, 1, nullptr, points, nullptr, nullptr, line.get()), 0);
  // Set directly in stored units, to get a negative difference into the bytes.
  line->points[1].y = -5;
  ASSERT_EQ(GXS_comp_feature_alloc(line.get(), 2, GX_HIGH_PRECISION_MASK, 0), 0);
  // Bytes 1 to 3 are ignored by readers, yet the comparison below wants them to be 0, so the
  // writer has to clear what an earlier use left there.
  std::memset(line->compressed, 0xff, 8);  // it was used before
  ASSERT_EQ(GXS_feature_compress(line.get(), GX_HIGH_PRECISION_MASK), 0);
  // The payload is 0 0 for the first point, then the differences 100 and -5. 100 is 36 + 1 * 64,
  // hence 0xa4 1, and -5 is 0x45. That makes five bytes behind the eight of the header, 13 in all.
  const uint8_t expected[] = {5, 0, 0, 0, 1, 0, 0, 0, 0, 0, 0xa4, 1, 0x45};
  ASSERT_EQ(GXS_get_compressed_buffer_size(line.get()), 13);
  EXPECT_EQ(std::memcmp(line->compressed, expected, 13), 0);
}

// Server programs add the differences up again. The library's own shapes stay as they are.
TEST(Feature, LeavesDifferencesToServerPrograms) {
  const Shape line = make("LINESTRING ZM (1 2 3 4, 5 7 9 11, 6 6 6 6)"),
              same = make("LINESTRING ZM (1 2 3 4, 5 7 9 11, 6 6 6 6)");
  // This shape keeps its absolute values and so serves as the reference for the differences below.
  // The loop starts at 1, because the first point has none before it.
  ASSERT_EQ(kob::compress_feature(same.get(), kAll), 0);
  EXPECT_EQ(text_of(same.get()), "LINESTRING ZM (1 2 3 4, 5 7 9 11, 6 6 6 6)");
  ASSERT_EQ(GXS_feature_compress(line.get(), kAll), 0);
  for (int i = 1; i < 3; ++i) {
    EXPECT_EQ(line->points[i].x, same->points[i].x - same->points[i - 1].x);
    EXPECT_EQ(line->points[i].y, same->points[i].y - same->points[i - 1].y);
    EXPECT_EQ(line->z[i], same->z[i] - same->z[i - 1]);
    EXPECT_EQ(line->m[i], same->m[i] - same->m[i - 1]);
  }
}

constexpr const char* kTexts[] = {
    "POINT (1.5 -2.25)",
    "MULTIPOINT ZM ((1 2 3 4), (5 6 7 8))",
    "LINESTRING M (0 0 1, 10 0 2)",
    "MULTILINESTRING Z ((0 0 1, 1 1 2), (2 2 3, 3 3 4, 4 0 5))",
    "POLYGON ((0 0, 10 0, 10 10, 0 10, 0 0), (2 2, 2 4, 4 4, 4 2, 2 2))",
    "MULTIPOLYGON (((0 0, 1 0, 1 1, 0 1, 0 0)), ((5 5, 9 5, 9 9, 7 9, 6 9, 5 8, 5 5)))",
    "POINT EMPTY",
};

TEST(Feature, ComesBackAsItWas) {
  // Going from shapes with z and measures to shapes without them shows whether values of an
  // earlier round are left behind.
  const Shape back = make();  // used again for each
  for (const char* text : kTexts) {
    const Shape shape = make(text);
    ASSERT_EQ(GXS_feature_compress(shape.get(), kAll), 0);
    const int32_t size = GXS_get_compressed_buffer_size(shape.get());
    hand_over(*shape, size, back.get());
    ASSERT_EQ(GXS_feature_uncompress(0, back.get(), nullptr), 0) << text;
    // The flags are read from the compressed bytes, so the target ends with just the z values and
    // measures that were sent; others would appear in its text.
    ASSERT_EQ(GXS_feature_convert(back.get(),
                                  static_cast<uint32_t>(GXS_comp_feature_get_eflags(shape.get()))),
              0);
    // The envelope doesn't travel with the feature and has to be calculated again before it can be
    // compared.
    ASSERT_EQ(GXS_calc_notransmit_fields(back.get()), 0);
    // The empty point has entity type 0 and is left out of the comparison of texts, but not of
    // that of the envelopes.
    if (shape->entity_type) EXPECT_EQ(text_of(back.get()), text);
    EXPECT_EQ(std::memcmp(&back->envelope, &shape->envelope, sizeof shape->envelope), 0);
  }
}

// Gives a shape with z, an annotation with alignment and leader line but no placement, and three
// bytes of CAD data. The records belong to the shape from here on and are freed with it.
Shape with_everything() {
  Shape shape = make("POLYGON Z ((0 0 1, 10 0 2, 10 10 3, 0 0 1))");
  shape->anno = static_cast<GX_ANNO*>(std::calloc(1, sizeof(GX_ANNO)));
  shape->anno->level = 7;
  shape->anno->height = 2.5;
  shape->anno->alignment =
      static_cast<GX_ANNO_ALIGNMENT*>(std::calloc(1, sizeof(GX_ANNO_ALIGNMENT)));
  shape->anno->alignment->Align = 3;
  // Without a coordinate reference the numbers are stored as given, so the end of the leader line
  // reads back as 6 and not as 406000.
  TqShapeCreate(nullptr, &shape->anno->leader_line);
  const GX_POINT ends[] = {{1, 1}, {5, 6}};
  TqShapeGenerateLine(2, 1, nullptr, ends, nullptr, nullptr, shape->anno->leader_line);
  shape->cad = static_cast<GX_CAD*>(std::calloc(1, sizeof(GX_CAD)));
  shape->cad->data = static_cast<uint8_t*>(std::malloc(3));
  std::memcpy(shape->cad->data, "cad", 3);
  shape->cad->data_size = shape->cad->capacity = 3;
  return shape;
}

// Annotation and CAD data are only read into records that are already there, so a target for them
// needs both, empty.
Shape with_records() {
  Shape shape = make();
  shape->anno = static_cast<GX_ANNO*>(std::calloc(1, sizeof(GX_ANNO)));
  shape->cad = static_cast<GX_CAD*>(std::calloc(1, sizeof(GX_CAD)));
  return shape;
}

TEST(Feature, CarriesAnnotationAndCadData) {
  const Shape shape = with_everything(), back = with_records();
  ASSERT_EQ(GXS_feature_compress(shape.get(), kAll), 0);
  const int32_t size = GXS_get_compressed_buffer_size(shape.get());
  hand_over(*shape, size, back.get());
  ASSERT_EQ(GXS_feature_uncompress(0, back.get(), nullptr), 0);
  EXPECT_EQ(back->anno->level, 7);
  EXPECT_EQ(back->anno->height, 2.5);
  ASSERT_TRUE(back->anno->alignment);
  EXPECT_EQ(back->anno->alignment->Align, 3);
  ASSERT_TRUE(back->anno->leader_line);
  EXPECT_EQ(back->anno->leader_line->points[1].y, 6);
  EXPECT_EQ(back->anno->placement, nullptr);
  ASSERT_EQ(back->cad->data_size, 3);
  EXPECT_EQ(std::memcmp(back->cad->data, "cad", 3), 0);
  EXPECT_TRUE(GXS_comp_feature_has_anno(back.get()));

  const uint8_t* tail = nullptr;
  uint32_t length = 0;
  ASSERT_EQ(GXS_get_cad_buffer(back.get(), &tail, &length), 0);
  // One byte for the size, 3 as a varint, and the three bytes of data.
  ASSERT_EQ(length, 4u);
  EXPECT_EQ(std::memcmp(tail, "\3cad", 4), 0);

  // The next row's line may be without heights.
  ASSERT_EQ(TqsShapeAllocate(back->anno->leader_line, 2, 1, 1), 0);
  // Reading leaves the buffer as it was, so the same feature can be read again into the leader
  // line that now has z and measure arrays. These must be gone afterwards, not merely unused.
  ASSERT_EQ(GXS_feature_uncompress(0, back.get(), nullptr), 0);
  EXPECT_EQ(back->anno->leader_line->z, nullptr);
  EXPECT_EQ(back->anno->leader_line->m, nullptr);

  // One that is left out is passed over.
  const Shape only_cad = with_records();
  TqShapeFree(nullptr);
  std::free(only_cad->anno);
  // Must be null after the free, or the deleter would free it again. The reader still has to step
  // over the annotation to find the CAD data that lie behind it.
  only_cad->anno = nullptr;
  hand_over(*shape, size, only_cad.get());
  ASSERT_EQ(GXS_feature_uncompress(0, only_cad.get(), nullptr), 0);
  EXPECT_EQ(only_cad->cad->data_size, 3);
}

TEST(Feature, DamagedBytesAreRefused) {
  const Shape shape = with_everything();
  ASSERT_EQ(GXS_feature_compress(shape.get(), kAll), 0);
  const int32_t size = GXS_get_compressed_buffer_size(shape.get());
  std::vector<uint8_t> bytes(shape->compressed, shape->compressed + size);
  // Every shorter length, beginning with none at all, has to be refused, since each cuts into
  // something that the header or the count promises.
  for (int32_t part = 0; part < size; ++part) {
    const Shape target = with_records();
    // An allocation of the exact size, so that the sanitizer sees every read behind it.
    target->compressed = static_cast<uint8_t*>(std::malloc(std::max(part, 1)));
    std::memcpy(target->compressed, bytes.data(), part);
    // Set by hand, as the buffer was not made by GXS_comp_feature_alloc_by_size(). This is the
    // limit that the reader has to respect.
    target->compressed_size = part;
    target->num_points = shape->num_points;
    target->entity_type = shape->entity_type;
    EXPECT_NE(GXS_feature_uncompress(0, target.get(), nullptr), 0) << part;
  }
  std::mt19937 random(2);
  // One to three bytes are overwritten, from a fixed seed so that a failure can be repeated.
  // Success is allowed, because a changed coordinate may still be a valid one.
  for (int round = 0; round < 20000; ++round) {
    const Shape target = with_records();
    std::vector<uint8_t> damaged = bytes;
    for (int i = 0; i < 1 + round % 3; ++i)
      damaged[random() % size] = static_cast<uint8_t>(random());
    target->compressed = static_cast<uint8_t*>(std::malloc(size));
    std::memcpy(target->compressed, damaged.data(), size);
    target->compressed_size = size;
    // In one round of five the count is random too, possibly negative or huge, since it comes from
    // outside the bytes and may not fit them.
    target->num_points = round % 5 ? shape->num_points : static_cast<int32_t>(random());
    target->entity_type = shape->entity_type;
    // Whatever is accepted must stay below 2^54 in size, however the differences add up. A feature
    // read as parametric may have no points to look at.
    if (GXS_feature_uncompress(0, target.get(), nullptr) == 0 && target->points) {
      for (int32_t i = 0; i < target->num_points; ++i) {
        ASSERT_LT(std::abs(target->points[i].x), int64_t{1} << 54);
        ASSERT_LT(std::abs(target->points[i].y), int64_t{1} << 54);
      }
    }
    GXS_comp_feature_get_parametric_type(target.get());
  }
}

// Only the parameters are sent: 36 bytes of XDR behind the header, however many points the circle
// had. The radius of 2 arrives in stored units as 2000. The points are generated afterwards and
// must come out in the same number as before.
TEST(Feature, CurvesTravelByTheirParameters) {
  const Shape circle = make(), back = make();
  const GX_POINT center{5, 5};
  ASSERT_EQ(TqShapeGenerateCircle(&center, 2, 100, circle.get()), 0);
  const int32_t count = circle->num_points;
  ASSERT_EQ(GXS_feature_compress(circle.get(), kAll), 0);
  const int32_t size = GXS_get_compressed_buffer_size(circle.get());
  EXPECT_EQ(size, 8 + 36);
  EXPECT_EQ(GXS_comp_feature_get_parametric_type(circle.get()), GX_PARAMETRIC_CIRCLE);
  hand_over(*circle, size, back.get());
  ASSERT_EQ(GXS_feature_uncompress(0, back.get(), nullptr), 0);
  EXPECT_EQ(back->parametric->circle.radius, 2000);
  ASSERT_EQ(TqsShapeGenerateParametricPts(back.get()), 0);
  EXPECT_EQ(back->num_points, count);

  GX_SHAPE* points = nullptr;
  ASSERT_EQ(GXS_comp_feature_make_nonparametric_copy(circle.get(), &points), 0);
  const Shape copy(points);
  EXPECT_FALSE(GXS_comp_feature_is_parametric(points));
  EXPECT_EQ(points->num_points, count);
  const Shape line = make("LINESTRING (0 0, 1 1)");
  GXS_feature_compress(line.get(), 0);
  // A shape that is not parametric is refused, not copied.
  EXPECT_EQ(GXS_comp_feature_make_nonparametric_copy(line.get(), &points), GXE_INVALID_SHAPE);
}

// They have no points before somebody asks for them.
TEST(Feature, CurvesAreGivenAndTakenHeights) {
  const Shape circle = make();
  const GX_KOBPOINT center{5, 6, 7, 8};
  ASSERT_EQ(TqShapeGenerateCircleZM(&center, 3, 21, 0, 1, circle.get()), 0);
  // Takes the points away, so the conversion has to work from the parameters alone.
  ASSERT_EQ(TqsShapeRemoveParametricPts(circle.get()), 0);
  ASSERT_EQ(GXS_feature_convert(circle.get(), GX_3D_MASK), 0);
  // The first point is the center moved by the radius, 5 + 3 and 6. Its z is 0, not the 7 of the
  // center.
  EXPECT_EQ(text_of(circle.get()).substr(0, 18), "POLYGON Z ((8 6 0,");
  ASSERT_EQ(GXS_feature_convert(circle.get(), 0), 0);
  EXPECT_EQ(text_of(circle.get()).substr(0, 14), "POLYGON ((8 6,");
}

TEST(Feature, CoordinatesOfTheSecondaryReferenceAreMoved) {
  GX_LAYERINFO layer{};
  TqCoordRefCreate(&layer.coordref);
  TqCoordRefCreate(&layer.secondary_coordref);
  TqCoordRefSetXY(layer.coordref, -1000, -1000, 10000);
  TqCoordRefSetXY(layer.secondary_coordref, -400, -400, 1000);
  layer.options = GX_LAYER_HAS_SECONDARY;
  // Without high precision the coordinates count as those of the secondary reference and are
  // moved: 1 is stored as 401000, and (1 + 1000) * 10000 gives 10010000. With it they are the
  // layer's own already and stay 401000.
  for (bool high : {false, true}) {
    const Shape shape = make("MULTIPOINT ((1 2), (3 4))");
    GXS_feature_compress(shape.get(), high ? GX_HIGH_PRECISION_MASK : 0);
    ASSERT_EQ(GXS_feature_uncompress(0, shape.get(), &layer), 0);
    EXPECT_EQ(shape->points[0].x, high ? 401000 : 10010000);
    // Entry 1 is the mark between the two parts, not the point 3 4, and has to stay -1. Moved like
    // a coordinate it would become 5999990.
    EXPECT_EQ(shape->points[1].x, -1);
  }
  TqCoordRefFree(layer.coordref);
  TqCoordRefFree(layer.secondary_coordref);
}

// With a null buffer realloc allocates, so the first call needs no case of its own. The caller
// releases the blob with std::free.
void* grow(void* buffer, int64_t size) {
  return std::realloc(buffer, size);
}

TEST(SqliteBlob, HasTheBytesOfItsFormat) {
  const Shape point = make("POINT (1 1)");
  GXS_feature_compress(point.get(), GX_HIGH_PRECISION_MASK);
  void* blob = nullptr;
  uint64_t allocated = 0;
  int32_t length = 0;
  ASSERT_EQ(GXS_comp_feature_to_sqliteblob(point.get(), 0, grow, &blob, &allocated, &length), 0);
  // 0xe6 0x10 is 4326, the reference id set in make(), low byte first. The compressed feature
  // follows these ten bytes at its full length.
  const uint8_t head[] = {0x64, 0xe6, 0x10, 0, 1, 0, 0, 0, 4, 1};
  EXPECT_EQ(std::memcmp(blob, head, sizeof head), 0);
  EXPECT_EQ(length, 10 + GXS_get_compressed_buffer_size(point.get()));
  std::free(blob);
}

TEST(SqliteBlob, TellsTheExtentAndGivesTheShape) {
  // The blob is kept from one text to the next and may be larger than the current shape needs;
  // only `length` tells how much of it counts.
  void* blob = nullptr;
  uint64_t allocated = 0;
  for (const char* text : kTexts) {
    const Shape shape = make(text), back = make();
    GXS_feature_compress(shape.get(), kAll);
    int32_t length = 0;
    ASSERT_EQ(GXS_comp_feature_to_sqliteblob(shape.get(), 0, grow, &blob, &allocated, &length), 0);
    double extent[4];
    ASSERT_EQ(GXS_sqliteblob_get_extent(blob, length, back.get(), extent), 0) << text;
    if (shape->entity_type) {
      GX_ENVELOPE expected;
      TqShapeGetExtent(shape.get(), 0, &expected);
      EXPECT_EQ(std::memcmp(extent, &expected, sizeof expected), 0) << text;
    } else {
      // An empty shape is told by an extent whose minimum lies above its maximum.
      EXPECT_GT(extent[0], extent[2]);
    }
    uint32_t type = 0;
    // No hand_over() is needed here: the blob carries the number of points and the entity type,
    // and this call sets them.
    ASSERT_EQ(GXS_sqliteblob_to_comp_feature(blob, length, back.get(), 0, &type), 0);
    ASSERT_EQ(GXS_feature_uncompress(0, back.get(), nullptr), 0) << text;
    if (shape->entity_type) EXPECT_EQ(text_of(back.get()), text);
    for (int32_t part = 0; part < length; ++part) {
      // A copy of the exact size, so that a sanitizer notices reads behind the cut.
      std::vector<uint8_t> cut(static_cast<uint8_t*>(blob), static_cast<uint8_t*>(blob) + part);
      EXPECT_NE(GXS_sqliteblob_to_comp_feature(cut.data(), part, back.get(), 0, &type), 0)
          << text << " of " << part << " bytes";
      // The result is not checked; the call is there for its reads, which must stay within the
      // cut.
      GXS_sqliteblob_get_extent(cut.data(), part, back.get(), extent);
    }
  }
  std::free(blob);
}

}  // namespace
