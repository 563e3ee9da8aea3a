// Shapes, references and layers together, as a program uses them.
#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <string>
#include <utility>
#include <vector>

#include "tests/support/parcels.h"
#include "tests/support/places.h"
#include "tests/support/test_shape.h"

namespace {

// Follows shapes through layers and streams, from writing to reading back. One fixture writes an
// annotation to a parcel at one state and reads it at others; the other stores shapes in a layer
// and compares their text, area or status after the layer was altered, made anew or read in
// another way. A layer gets new flags by changing layer_ between GX_layer_delete and
// GX_layer_create. The statements mostly share one stream, so a helper closes it when done.
class ShapesAtAState : public kob::test::Parcels {
 protected:
  void SetUp() override {
    ASSERT_NO_FATAL_FAILURE(Parcels::SetUp());
    GX_LAYERINFO* layer = nullptr;
    ASSERT_EQ(GX_layerinfo_create(plane_, &layer), GXE_SUCCESS);
    // The layer is read before it is altered, so that its other properties stay as they are. It
    // has to allow annotations before write can store one.
    ASSERT_EQ(GX_layer_get_info(handle_, "parcels", "place", layer), GXE_SUCCESS);
    ASSERT_EQ(GX_layerinfo_set_anno(layer, 1), GXE_SUCCESS);
    ASSERT_EQ(GX_layer_alter(handle_, layer), GXE_SUCCESS);
    GX_layerinfo_free(layer);
    ASSERT_EQ(insert(0, {1, 10}), 1);
    ASSERT_EQ(write(0, "old"), GXE_SUCCESS);
  }
  // Gives the first parcel an annotation.
  int32_t write(int64_t state, const char* text) {
    const kob::testing::Shape shape = kob::testing::shape("POINT (10 1)", plane_);
    const kob::testing::Anno anno = kob::testing::anno();
    const char* columns[] = {"place"};
    EXPECT_EQ(GX_anno_set_text(anno.get(), text), GXE_SUCCESS);
    EXPECT_EQ(GX_shape_set_anno(shape.get(), anno.get()), GXE_SUCCESS);
    // The update names no state, so the state has to be chosen before it.
    EXPECT_EQ(see(state), GXE_SUCCESS);
    // Each step runs only if the one before gave 0, so the first error is returned, and the stream
    // is closed either way.
    int32_t status = GX_stream_update_table(stream_, "parcels", 1, columns, "id = 1");
    if (!status) status = GX_stream_set_shape(stream_, 1, shape.get());
    if (!status) status = GX_stream_execute(stream_);
    GX_stream_close(stream_, 1);
    return status;
  }
  // "a - " of the parcels in their order.
  std::string read_texts(int64_t state) {
    const kob::testing::Shape shape = kob::testing::shape(nullptr, plane_);
    const char *columns[] = {"place"}, *tables[] = {"parcels"};
    // The order travels in the place of the condition, so it needs a condition in front of it.
    char order[] = "id > 0 ORDER BY id";
    const GX_SQL_CONSTRUCT_A construct{1, const_cast<char**>(tables), order};
    EXPECT_EQ(see(state), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_query(stream_, 1, columns, &construct), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    std::string all;
    while (GX_stream_fetch(stream_) == GXE_SUCCESS) {
      // Set anew for each row, so a parcel without an annotation gives "-" and not the text of the
      // row before.
      char text[256] = "-";
      EXPECT_EQ(GX_stream_get_shape(stream_, 1, shape.get()), GXE_SUCCESS);
      // The same shape takes every row, so reading a row without an annotation has to drop the one
      // left from the row before.
      if (GX_shape_has_anno(shape.get()))
        EXPECT_EQ(GX_anno_get_text(shape->anno, text), GXE_SUCCESS);
      all += std::string(text) + " ";
    }
    GX_stream_close(stream_, 1);
    return all;
  }
};

class ShapesOfALayer : public kob::test::Places {
 protected:
  std::string text_of(const GX_SHAPE* shape) {
    char text[4000] = "";
    EXPECT_EQ(GX_shape_as_text(shape, sizeof text, text), GXE_SUCCESS);
    return text;
  }

  // The stored shapes, in the order of their ids.
  template <class Use>
  void for_each_stored(Use&& use) {
    // One shape, made without a reference, is filled anew for each row and freed at the end, so
    // use must not keep the pointer. The stream is still fetching while use runs; whoever needs
    // another statement there has to make a stream for it.
    GX_SHAPE* read = nullptr;
    ASSERT_EQ(GX_shape_create(nullptr, &read), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_prepare_sql(stream_, "SELECT id, shape FROM places ORDER BY id"),
              GXE_SUCCESS);
    ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    while (GX_stream_fetch(stream_) == GXE_SUCCESS) {
      ASSERT_EQ(GX_stream_get_shape(stream_, 2, read), GXE_SUCCESS);
      use(read);
    }
    ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
    GX_shape_free(read);
  }

  std::vector<double> areas() {
    std::vector<double> found;
    for_each_stored([&](GX_SHAPE* shape) {
      double area = 0;
      int32_t needs_reordering = 0;
      EXPECT_EQ(GX_shape_get_area(shape, 0, &area), GXE_SUCCESS);
      // Each shape is tested as well, so whoever compares areas also learns that the stored shapes
      // are whole.
      EXPECT_EQ(GX_shape_test(shape, &needs_reordering), GXE_SUCCESS);
      found.push_back(area);
    });
    return found;
  }

  int32_t alter_units(double units, double origin = -400) {
    GX_LAYERINFO* layer = nullptr;
    GX_COORDREF* coarser = nullptr;
    EXPECT_EQ(GX_layerinfo_create(nullptr, &layer), GXE_SUCCESS);
    EXPECT_EQ(GX_layer_get_info(handle_, "places", "shape", layer), GXE_SUCCESS);
    EXPECT_EQ(GX_coordref_create(&coarser), GXE_SUCCESS);
    // The copy keeps the coordinate system of the layer; only the origin and the units of the grid
    // change. The status goes back unchecked, since some tests expect a refusal.
    EXPECT_EQ(GX_coordref_duplicate(layer->coordref, coarser), GXE_SUCCESS);
    EXPECT_EQ(GX_coordref_set_xy(coarser, origin, origin, units), GXE_SUCCESS);
    EXPECT_EQ(GX_layerinfo_set_coordref(layer, coarser), GXE_SUCCESS);
    const int32_t status = GX_layer_alter(handle_, layer);
    GX_coordref_free(coarser);
    GX_layerinfo_free(layer);
    return status;
  }
};

// What anybody writes first: a system by its number, a layer, a point.
TEST_F(ShapesOfALayer, NeedNoMoreThanACoordinateSystem) {
  GX_COORDREF* degrees = nullptr;
  ASSERT_EQ(GX_coordref_create(&degrees), GXE_SUCCESS);
  ASSERT_EQ(GX_coordref_set_by_id(degrees, 4326), GXE_SUCCESS);
  ASSERT_EQ(GX_layer_delete(handle_, "places", "shape"), GXE_SUCCESS);
  // layer_ only points to the reference, so it is freed at the end of the test.
  layer_.coordref = degrees;
  ASSERT_EQ(GX_layer_create(handle_, &layer_, 0, 0), GXE_SUCCESS);
  // The shape of the fixture was made in the old reference, so it is made again in the new one.
  GX_shape_free(shape_);
  ASSERT_EQ(GX_shape_create(degrees, &shape_), GXE_SUCCESS);
  insert(1, "POINT (12.7 5.3)");
  // The grid was never set by hand. The one that comes with the system has to be fine enough to
  // give 12.7 back as it was written.
  for_each_stored([&](GX_SHAPE* shape) { EXPECT_EQ(text_of(shape), "POINT (12.7 5.3)"); });
  GX_coordref_free(degrees);
}

// Who moved the layer later could not take them along.
TEST_F(ShapesOfALayer, AreOfItsTypesWhateverSqlCopies) {
  ASSERT_EQ(run("CREATE TABLE stops (id INTEGER PRIMARY KEY)"), GXE_SUCCESS);
  GX_LAYERINFO stops = layer_;
  stops.eflags = GX_POINT_TYPE_MASK | GX_HIGH_PRECISION_MASK;
  // Twelve bytes are five letters and the terminator, two bytes each.
  memcpy(stops.table, u"stops", 12);
  ASSERT_EQ(GX_layer_create(handle_, &stops, 0, 0), GXE_SUCCESS);
  insert(1, "POINT (1 1)");
  insert(2, "LINESTRING (0 0, 1 1)");
  insert(3, "MULTIPOINT ((0 0), (1 1))");
  // The copy is made in SQL and never passes through GX_stream_set_shape, so the types have to
  // hold without that call.
  const std::string copy = "INSERT INTO stops (id, shape) SELECT id, shape FROM places WHERE id = ";
  EXPECT_EQ(run((copy + "1").c_str()), GXE_SUCCESS);
  EXPECT_NE(run((copy + "2").c_str()), GXE_SUCCESS);
  // A multipoint is refused too, though it consists of points: the layer was made for single ones.
  EXPECT_NE(run((copy + "3").c_str()), GXE_SUCCESS);
  EXPECT_NE(run("UPDATE stops SET shape = (SELECT shape FROM places WHERE id = 2)"), GXE_SUCCESS);
  EXPECT_EQ(number("SELECT count(*) FROM stops"), 1);
}

TEST_F(ShapesOfALayer, AreToldHowFarTheirLayerReaches) {
  ASSERT_EQ(GX_layer_delete(handle_, "places", "shape"), GXE_SUCCESS);
  layer_.eflags &= ~GX_HIGH_PRECISION_MASK;
  ASSERT_EQ(GX_coordref_set_precision(coordref_, 32), GXE_SUCCESS);
  ASSERT_EQ(GX_layer_create(handle_, &layer_, 0, 0), GXE_SUCCESS);
  ASSERT_EQ(GX_shape_generate_from_text("POINT (5000 5.3)", shape_), GXE_SUCCESS);
  const char* columns[] = {"shape"};
  ASSERT_EQ(GX_stream_insert_table(stream_, "places", 1, columns), GXE_SUCCESS);
  // The shape itself can hold 5000. The refusal comes from the narrower reference of the layer,
  // and already here, before the row is executed.
  EXPECT_EQ(GX_stream_set_shape(stream_, 1, shape_), GXE_COORDINATE_OUT_OF_RANGE);
  GX_ERROR error{};
  GX_stream_get_ext_errorW(stream_, &error);
  // With 32 bits there are 2147483648 steps of a millionth, which reach 2147.48 from the origin:
  // -400 + 2147.48 = 1747.48.
  EXPECT_EQ(std::u16string(error.err_msg2), u"x is 5000; the reference keeps -400 to 1747.48");
}

// The first points fall together, a thin neck closes, a hole touches its shell.
TEST_F(ShapesOfALayer, StayWholeWhenTheirLayerGetsCoarser) {
  // With 1000 units a step is 0.001. Then 1.0001 falls on 1, the slit between 5 and 5.0001 has no
  // width left, and the hole's corner (0.0002, 0.0003) lands on the shell's corner (0, 0).
  const char* const kAreas[] = {
      "POLYGON ((1 1, 1.0001 1, 10 1, 10 10, 1 10, 1 1))",
      "POLYGON ((0 0, 5 0, 5 5, 5.0001 5, 5.0001 0, 10 0, 10 10, 0 10, 0 0))",
      "POLYGON ((0 0, 9 0, 9 9, 0 9, 0 0), (0.0002 0.0003, 3 5, 5 3, 0.0002 0.0003))"};
  int32_t id = 0;
  for (const char* area : kAreas) insert(++id, area);
  const std::vector<double> before = areas();
  // Each round alters the layer that the round before made coarser, but compares with the first
  // areas, so errors that add up would show.
  for (const double units : {1000.0, 100.0, 10.0}) {
    ASSERT_EQ(alter_units(units), GXE_SUCCESS) << units;
    const std::vector<double> after = areas();
    ASSERT_EQ(after.size(), before.size());
    // The allowed change grows with the step of the grid: 0.06, 0.6 and 6.
    for (size_t i = 0; i < after.size(); ++i) EXPECT_NEAR(after[i], before[i], 60 / units) << units;
  }
}

// By the name of another system they would lie elsewhere, and on its grid they would be lost.
TEST_F(ShapesOfALayer, StayInTheirCoordinateSystem) {
  GX_COORDREF* metres = nullptr;
  ASSERT_EQ(GX_coordref_create(&metres), GXE_SUCCESS);
  ASSERT_EQ(GX_coordref_set_by_id(metres, 3857), GXE_SUCCESS);
  GX_LAYERINFO* layer = nullptr;
  ASSERT_EQ(GX_layerinfo_create(nullptr, &layer), GXE_SUCCESS);
  ASSERT_EQ(GX_layer_get_info(handle_, "places", "shape", layer), GXE_SUCCESS);
  ASSERT_EQ(GX_layerinfo_set_coordref(layer, metres), GXE_SUCCESS);
  insert(1, "POINT (7.123456 46.987654)");
  // The refusal must leave the stored shape as it was, which is read back next.
  EXPECT_EQ(GX_layer_alter(handle_, layer), GXE_INCOMPATIBLE_COORDREFS);
  for_each_stored(
      [&](GX_SHAPE* shape) { EXPECT_EQ(text_of(shape), "POINT (7.123456 46.987654)"); });
  ASSERT_EQ(run("DELETE FROM places"), GXE_SUCCESS);
  // The same change is accepted once the table is empty, so it was the stored row that stood in
  // its way.
  EXPECT_EQ(GX_layer_alter(handle_, layer), GXE_SUCCESS);
  GX_layerinfo_free(layer);
  GX_coordref_free(metres);
}

// Its lines lie in the reference of the column, like the shape itself.
TEST_F(ShapesOfALayer, KeepTheLinesOfTheirAnnotation) {
  ASSERT_EQ(GX_layer_delete(handle_, "places", "shape"), GXE_SUCCESS);
  layer_.eflags |= GX_ANNO_MASK;
  ASSERT_EQ(GX_layer_create(handle_, &layer_, 0, 0), GXE_SUCCESS);
  insert(1, "POINT (0 0)");
  GX_ANNO* anno = nullptr;
  GX_SHAPE* line = nullptr;
  ASSERT_EQ(GX_anno_create(&anno), GXE_SUCCESS);
  ASSERT_EQ(GX_shape_create(coordref_, &line), GXE_SUCCESS);
  ASSERT_EQ(GX_shape_generate_from_text("LINESTRING (10 21, 12 21)", line), GXE_SUCCESS);
  ASSERT_EQ(GX_anno_set_placement(anno, line), GXE_SUCCESS);
  // One shape serves for both lines. The annotation therefore has to keep a copy of the placement,
  // or this would overwrite it.
  ASSERT_EQ(GX_shape_generate_from_text("LINESTRING (10 20, 10 21)", line), GXE_SUCCESS);
  ASSERT_EQ(GX_anno_set_leader(anno, line), GXE_SUCCESS);
  ASSERT_EQ(GX_shape_generate_from_text("POINT (10 20)", shape_), GXE_SUCCESS);
  ASSERT_EQ(GX_shape_set_anno(shape_, anno), GXE_SUCCESS);
  const WChar* columns[] = {u"shape"};
  // Row 1 exists from the insert above; this replaces only its shape.
  ASSERT_EQ(GX_stream_set_row64W(stream_, u"places", 1, 1, columns), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_set_shape(stream_, 1, shape_), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  for_each_stored([&](GX_SHAPE* read) {
    EXPECT_EQ(text_of(read), "POINT (10 20)");
    ASSERT_TRUE(GX_shape_has_anno(read));
    // The two lines differ in text, so an exchange of placement and leader would show as well.
    EXPECT_EQ(text_of(read->anno->placement), "LINESTRING (10 21, 12 21)");
    EXPECT_EQ(text_of(read->anno->leader_line), "LINESTRING (10 20, 10 21)");
  });
  GX_shape_free(line);
  GX_anno_free(anno);
}

TEST_F(ShapesOfALayer, StayAsTheyAreWhenOneOfThemWouldVanish) {
  insert(1, "POLYGON ((0 0, 9 0, 9 9, 0 0))");
  insert(2, "POLYGON ((1.1 1.1, 1.2 1.1, 1.2 1.2, 1.1 1.1))");
  const std::vector<double> before = areas();
  // With whole steps both 1.1 and 1.2 fall on 1, so all corners of the second triangle become (1,
  // 1). The first would survive, but the layer changes for all of its shapes or for none.
  EXPECT_EQ(alter_units(1), GXE_SHELL_HAS_NO_AREA);
  // Now the first row fails: its x of 0 lies below the new origin of 0.5.
  EXPECT_EQ(alter_units(1e6, 0.5), GXE_COORDINATE_OUT_OF_RANGE);
  GX_ERROR error{};
  GX_connection_get_ext_errorW(handle_, &error);
  EXPECT_TRUE(std::u16string_view(error.err_msg1)
                  .starts_with(u"row 1 can't be moved: x is 0; the reference keeps 0.5 to "));
  EXPECT_EQ(areas(), before);
}

// The numbers of a reference come out of divisions, which end differently in each program.
TEST_F(ShapesOfALayer, ComeInReferencesThatMeanTheSame) {
  GX_SHAPE* made = nullptr;
  // Both numbers differ from -400 and 1000000 only in the last place a double can hold.
  ASSERT_EQ(GX_coordref_set_xy(coordref_, -400.00000000000006, -400, 1000000.0000000001),
            GXE_SUCCESS);
  ASSERT_EQ(GX_shape_create(coordref_, &made), GXE_SUCCESS);
  // The fixture keeps the new shape, and the one it held before is freed.
  GX_shape_free(std::exchange(shape_, made));
  insert(1, "POINT (5 1)");
  for_each_stored([&](GX_SHAPE* shape) { EXPECT_TRUE(GX_shape_is_equal(shape, shape_)); });
}

TEST_F(ShapesOfALayer, ComeInTheReferenceWithHeightsThatMadeTheLayer) {
  ASSERT_EQ(GX_layer_delete(handle_, "places", "shape"), GXE_SUCCESS);
  // The heights have to be in the reference before the layer and the shape are made from it.
  ASSERT_EQ(GX_coordref_vertcs_set_by_id(coordref_, 5773), GXE_SUCCESS);
  layer_.eflags |= GX_3D_MASK;
  ASSERT_EQ(GX_layer_create(handle_, &layer_, 0, 0), GXE_SUCCESS);
  GX_shape_free(shape_);
  ASSERT_EQ(GX_shape_create(coordref_, &shape_), GXE_SUCCESS);
  insert(1, "POINT Z (5 1 300)");
  for_each_stored([&](GX_SHAPE* shape) { EXPECT_EQ(text_of(shape), "POINT Z (5 1 300)"); });
}

TEST_F(ShapesOfALayer, CanBeEditedAndProjectedAfterOneWithCadData) {
  ASSERT_EQ(GX_layer_delete(handle_, "places", "shape"), GXE_SUCCESS);
  layer_.eflags |= GX_CAD_MASK;
  ASSERT_EQ(GX_layer_create(handle_, &layer_, 0, 0), GXE_SUCCESS);
  insert(1, "POINT (5 1)");
  insert(2, "POINT (5 1)");
  // The data made here is gone at the end of the statement, so the shape has to keep its own copy.
  ASSERT_EQ(GX_shape_set_cad(shape_, kob::testing::cad("cad").get()), GXE_SUCCESS);
  const WChar* columns[] = {u"shape"};
  // Of the two equal points only the first gets the data. The first can't be moved; the second
  // can, although it is read into the same shape right after.
  ASSERT_EQ(GX_stream_set_row64W(stream_, u"places", 1, 1, columns), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_set_shape(stream_, 1, shape_), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  std::vector<int32_t> moved;
  const GX_KOBPOINT from{5, 1, 0, 0}, to{6, 1, 0, 0};
  for_each_stored(
      [&](GX_SHAPE* shape) { moved.push_back(GX_shape_move_point(shape, &from, &to)); });
  EXPECT_EQ(moved, (std::vector<int32_t>{GXE_SHAPE_HAS_CAD, GXE_SUCCESS}));

  GX_COORDREF* metres = nullptr;
  ASSERT_EQ(GX_coordref_create(&metres), GXE_SUCCESS);
  ASSERT_EQ(GX_coordref_set_by_id(metres, 3857), GXE_SUCCESS);
  // From here on the stream projects what it reads, and a shape with such data can't be projected.
  ASSERT_EQ(GX_stream_set_output_coordref(stream_, metres, nullptr), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_prepare_sql(stream_, "SELECT id, shape FROM places ORDER BY id"),
            GXE_SUCCESS);
  ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  for (const int32_t expected : {GXE_SHAPE_HAS_CAD, GXE_SUCCESS}) {
    ASSERT_EQ(GX_stream_fetch(stream_), GXE_SUCCESS);
    // shape_ still carries the data it was given above, so the second read also has to clear it.
    // The error of the first row must not stop the stream.
    EXPECT_EQ(GX_stream_get_shape(stream_, 2, shape_), expected);
  }
  GX_coordref_free(metres);
}

TEST_F(ShapesOfALayer, AreNotReadIntoTheShapesOfATable) {
  insert(1, "POINT (5 1)");
  const GX_ENVELOPE earth{-180, -90, 180, 90};
  GX_STABLE* table = nullptr;
  GX_SHAPE* lent = nullptr;
  ASSERT_EQ(GX_stable_create(&earth, coordref_, &table), GXE_SUCCESS);
  ASSERT_EQ(GX_shape_generate_from_text("POINT (7 7)", shape_), GXE_SUCCESS);
  ASSERT_EQ(GX_stable_add_shape(table, shape_, 1, nullptr), GXE_SUCCESS);
  // The table only lends its shape: it stays the table's property, goes when the table is freed
  // and can't serve as the target of a read.
  ASSERT_EQ(GX_stable_get_shape(table, 1, &lent, nullptr), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_prepare_sql(stream_, "SELECT shape FROM places"), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_fetch(stream_), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_get_shape(stream_, 1, lent), GXE_SHAPE_IS_READ_ONLY);
  EXPECT_EQ(text_of(lent), "POINT (7 7)");
  GX_stable_free(table);
}

// A curve has no points yet when it comes from a store.
TEST_F(ShapesOfALayer, TellTheHeightOfACurve) {
  ASSERT_EQ(GX_layer_delete(handle_, "places", "shape"), GXE_SUCCESS);
  layer_.eflags |= GX_3D_MASK;
  ASSERT_EQ(GX_layer_create(handle_, &layer_, 0, 0), GXE_SUCCESS);
  insert(1, "POINT Z (0 0 0)");
  const GX_KOBPOINT center{5, 5, 25, 0};
  ASSERT_EQ(GX_shape_generate_circleZM(&center, 3, 20, 1, 0, shape_), GXE_SUCCESS);
  const WChar* columns[] = {u"shape"};
  ASSERT_EQ(GX_stream_set_row64W(stream_, u"places", 1, 1, columns), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_set_shape(stream_, 1, shape_), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  // Into a layer without heights it does not go.
  ASSERT_EQ(run("CREATE TABLE flat (id INTEGER PRIMARY KEY)"), GXE_SUCCESS);
  layer_.eflags &= ~GX_3D_MASK;
  // Ten bytes are four letters and the terminator.
  memcpy(layer_.table, u"flat", 10);
  ASSERT_EQ(GX_layer_create(handle_, &layer_, 0, 0), GXE_SUCCESS);
  for_each_stored([&](GX_SHAPE* circle) {
    EXPECT_TRUE(GX_shape_is_3D(circle));
    const char* shapes[] = {"shape"};
    // stream_ is in the middle of its rows, so the insert gets a stream of its own.
    GX_STREAM* other = nullptr;
    ASSERT_EQ(GX_stream_create(handle_, &other), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_insert_table(other, "flat", 1, shapes), GXE_SUCCESS);
    // The circle is refused when it is set, before anything is executed.
    EXPECT_EQ(GX_stream_set_shape(other, 1, circle), GXE_ENTITY_TYPE_NOT_ALLOWED);
    GX_stream_free(other);
  });
  // A statement may ask for other dimensions.
  ASSERT_EQ(GX_stream_prepare_sql(stream_, "SELECT shape FROM places"), GXE_SUCCESS);
  // The dimensions are chosen after the statement is prepared and before it is executed.
  ASSERT_EQ(GX_stream_set_shape_dimension(stream_, 1, GX_MEASURE_MASK), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_fetch(stream_), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_get_shape(stream_, 1, shape_), GXE_SUCCESS);
  // The first point lies a radius to the right of the centre, 5 + 3 = 8. Measures were asked for
  // in place of heights, so the 25 is gone, and the missing measure is written as nan.
  EXPECT_EQ(text_of(shape_).substr(0, 20), "POLYGON M ((8 5 nan,");
}

// What a shape has besides goes with it into a state, and is the old one elsewhere.
TEST_F(ShapesAtAState, HaveTheirOwnAnnotation) {
  give_versions();
  const int64_t first = edit(0);
  ASSERT_EQ(write(first, "new"), GXE_SUCCESS);
  // This state follows the first, so it sees the new text of parcel 1 and adds a parcel without an
  // annotation, which reads as "-".
  const int64_t second = edit(first);
  ASSERT_GT(insert(second, {2, 20}), 1);
  for (const auto& [state, texts] :
       {std::pair{int64_t{0}, "old "}, {first, "new "}, {second, "new - "}})
    EXPECT_EQ(read_texts(state), texts) << state;
}

TEST_F(ShapesAtAState, HadAnotherAnnotationBefore) {
  GX_ARCHIVEINFO* archive = nullptr;
  ASSERT_EQ(GX_archiveinfo_create(&archive), GXE_SUCCESS);
  ASSERT_EQ(GX_archiveinfo_set_archiving_table(archive, "parcels"), GXE_SUCCESS);
  ASSERT_EQ(GX_archiveinfo_set_history_table(archive, "past"), GXE_SUCCESS);
  ASSERT_EQ(GX_archiveinfo_set_date_columns(archive, "since", "until"), GXE_SUCCESS);
  ASSERT_EQ(GX_archiveinfo_set_rowid_column(archive, "entry"), GXE_SUCCESS);
  ASSERT_EQ(GX_archive_create(handle_, archive), GXE_SUCCESS);
  GX_archiveinfo_free(archive);
  const WChar* tables[] = {u"parcels"};
  double moment = 0;
  // The moment is taken before the write, so that it lies between the old text and the new one.
  ASSERT_EQ(GX_archive_differences_init(handle_, 1, tables, &moment), GXE_SUCCESS);
  ASSERT_EQ(write(0, "new"), GXE_SUCCESS);
  EXPECT_EQ(read_texts(0), "new ");
  // read_texts takes no moment of its own; it reads through this stream, which from here on looks
  // back to the time before the write.
  ASSERT_EQ(GX_stream_set_branch_moment(stream_, 0, moment, 0, 0), GXE_SUCCESS);
  keeps_moment_ = true;
  EXPECT_EQ(read_texts(0), "old ");
}

}  // namespace
