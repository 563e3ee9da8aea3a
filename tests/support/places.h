// A store with a table of places, whose shapes are a layer.
#ifndef KOB_TESTS_SUPPORT_PLACES_H_
#define KOB_TESTS_SUPPORT_PLACES_H_

#include <cstring>

#include "tests/support/store.h"

namespace kob::test {

// Gives each test a store in which the table places has a shape column registered as a layer, with
// one shape that insert reuses. The table comes before the layer because the layer is created on
// it by name. TearDown frees the shape before the coordinate reference it was made with.
class Places : public Store {
 protected:
  void SetUp() override {
    ASSERT_NO_FATAL_FAILURE(Store::SetUp());
    ASSERT_EQ(GX_coordref_create(&coordref_), GXE_SUCCESS);
    ASSERT_EQ(GX_coordref_set_xy(coordref_, -400, -400, 1e6), GXE_SUCCESS);
    ASSERT_EQ(GX_coordref_set_by_id(coordref_, 4326), GXE_SUCCESS);
    ASSERT_EQ(GX_shape_create(coordref_, &shape_), GXE_SUCCESS);
    ASSERT_EQ(run("CREATE TABLE places (id INTEGER PRIMARY KEY, name varchar(30))"), GXE_SUCCESS);
    memcpy(layer_.tag, "LaY", 4);
    layer_.coordref = coordref_;
    layer_.eflags = GX_NIL_TYPE_MASK | GX_POINT_TYPE_MASK | GX_LINE_TYPE_MASK |
                    GX_SIMPLE_LINE_TYPE_MASK | GX_AREA_TYPE_MASK | GX_MULTIPART_TYPE_MASK |
                    GX_HIGH_PRECISION_MASK;
    // Sizes are in bytes with the closing zero: six letters and a zero, two bytes each, make 14.
    memcpy(layer_.table, u"places", 14);
    memcpy(layer_.spatial_column, u"shape", 12);
    ASSERT_EQ(GX_layer_create(handle_, &layer_, 0, 0), GXE_SUCCESS);
  }
  void TearDown() override {
    GX_shape_free(shape_);
    GX_coordref_free(coordref_);
    Store::TearDown();
  }
  // Parameters count from 1 in the order of `columns`. A failed assertion leaves only this method,
  // so the caller has to check for it.
  void insert(int32_t id, const char* text) {
    const char* columns[] = {"id", "shape"};
    ASSERT_EQ(GX_stream_insert_table(stream_, "places", 2, columns), GXE_SUCCESS);
    ASSERT_EQ(GX_shape_generate_from_text(text, shape_), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_set_integer(stream_, 1, &id), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_set_shape(stream_, 2, shape_), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  }

  GX_COORDREF* coordref_ = nullptr;
  GX_SHAPE* shape_ = nullptr;
  GX_LAYERINFO layer_{};
};

}  // namespace kob::test

#endif  // KOB_TESTS_SUPPORT_PLACES_H_
