// What shapes queries and columns give.
#include "kob/shape_properties.h"

#include <gtest/gtest.h>

#include "tests/support/store.h"

namespace {

// Checks what the database tells about a spatial column, asked by table and by query. SetUp makes
// a table and adds a shape column to it as a layer for points and lines with heights. The tests
// read the properties back, of the empty table, after insert has filled it, and after an extent
// has been stored by hand. The layer and the inserted shapes share one reference, which lives
// until TearDown.
class ShapeProperties : public kob::test::Store {
 protected:
  void SetUp() override {
    // A fatal failure in the base only returns from the base; the macro ends this method too,
    // before it uses a handle that was not made.
    ASSERT_NO_FATAL_FAILURE(Store::SetUp());
    ASSERT_EQ(run("CREATE TABLE places (id integer, name varchar(30))"), GXE_SUCCESS);
    ASSERT_EQ(GX_coordref_create(&coordref_), GXE_SUCCESS);
    ASSERT_EQ(GX_coordref_set_xy(coordref_, -1000, -1000, 1000), GXE_SUCCESS);
    GX_LAYERINFO layer{};
    memcpy(layer.tag, "LaY", 4);
    // copy writes no terminator. The names end because layer{} filled the arrays with zeros.
    std::u16string_view(u"places").copy(layer.table, 159);
    std::u16string_view(u"shape").copy(layer.spatial_column, 127);
    layer.eflags = GX_POINT_TYPE_MASK | GX_LINE_TYPE_MASK | GX_3D_MASK;
    layer.coordref = coordref_;
    ASSERT_EQ(GX_layer_create(handle_, &layer, 0, 0), GXE_SUCCESS);
  }
  void TearDown() override {
    GX_coordref_free(coordref_);
    Store::TearDown();
  }
  void insert(int32_t id, double x, double y) {
    const char* columns[] = {"id", "shape"};
    const GX_POINT point{x, y};
    const double z = 0;
    GX_SHAPE* shape = nullptr;
    ASSERT_EQ(GX_shape_create(coordref_, &shape), GXE_SUCCESS);
    ASSERT_EQ(GX_shape_generate_point(1, &point, &z, nullptr, shape), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_insert_table(stream_, "places", 2, columns), GXE_SUCCESS);
    // Columns are counted from 1 in the order of the array: 1 is id, 2 is shape.
    ASSERT_EQ(GX_stream_set_integer(stream_, 1, &id), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_set_shape(stream_, 2, shape), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
    GX_shape_free(shape);
  }

  GX_COORDREF* coordref_ = nullptr;
};

TEST_F(ShapeProperties, OfATableReachAsFarAsItsShapes) {
  int32_t type = 0, srid = -1, srid_type = -1, data_dims = -1, sidx_dims = -1;
  GX_ENVELOPE e{};
  GX_ZM_RANGE range{};
  // The calls share one set of variables, so each expectation below is about the latest call.
  const auto ask = [&](const char* table) {
    return GX_table_get_shape_properties(handle_, table, "shape", &type, &srid, &srid_type,
                                         &data_dims, &sidx_dims, &e, &range);
  };
  ASSERT_EQ(ask("places"), GXE_SUCCESS);
  EXPECT_EQ(type, GX_POINT_TYPE_MASK | GX_LINE_TYPE_MASK);
  EXPECT_EQ(data_dims, GX_3D_MASK);
  EXPECT_EQ(sidx_dims, 2);
  // Without shapes the envelope comes inverted, its minimum above its maximum.
  EXPECT_GT(e.minx, e.maxx);
  // Shape i lies at (i - 100, 2 * i), so the first is (-100, 0) and the last, with i = 299, is
  // (199, 598). These are the four limits expected below, give or take one step of the grid.
  for (int32_t i = 0; i < 300; ++i) insert(i, i - 100, 2 * i);  // more than one node of the index
  ASSERT_EQ(ask("places"), GXE_SUCCESS);
  EXPECT_NEAR(e.minx, -100, 1e-3);
  EXPECT_NEAR(e.maxx, 199, 1e-3);
  EXPECT_NEAR(e.miny, 0, 1e-3);
  EXPECT_NEAR(e.maxy, 598, 1e-3);
  EXPECT_GT(range.min_z, range.max_z);  // not known

  // A stored extent takes the place of the one found from the shapes, which reach to x = 199. Both
  // lists have their maxima in the second half, so the third numbers, 3 and 7, come back as maxx
  // and max_z.
  const GX_ENVELOPE stored{1, 2, 3, 4};
  const double heights[] = {5, 6, 7, 8};
  ASSERT_EQ(GX_table_set_stored_spatial_extent(handle_, u"places", u"shape", &stored, heights),
            GXE_SUCCESS);
  ASSERT_EQ(ask("places"), GXE_SUCCESS);
  EXPECT_EQ(e.maxx, 3);
  EXPECT_EQ(range.max_z, 7);
  EXPECT_EQ(ask("none"), GXE_TABLE_NOT_FOUND);

  GX_COORDREF* found = nullptr;
  ASSERT_EQ(GX_coordref_create(&found), GXE_SUCCESS);
  EXPECT_EQ(GX_table_get_coordref(handle_, "places", "shape", 0, found), GXE_SUCCESS);
  EXPECT_EQ(found->xyunits, 1000);
  GX_coordref_free(found);
}

TEST_F(ShapeProperties, OfAQueryAreThoseOfItsShapeColumn) {
  // The shape column is found wherever it stands in the list, here third. A query without one
  // succeeds too and gives type 0, which the call has to write, as type starts at -1.
  const struct {
    const char* query;
    int32_t columns, type;
  } cases[] = {{"SELECT id, name, shape FROM places", 3, GX_POINT_TYPE_MASK | GX_LINE_TYPE_MASK},
               {"SELECT id FROM places", 1, 0}};
  for (const auto& c : cases) {
    int32_t count = 0, type = -1, spatial_type = 0, srid = 0, data_dims = 0, srid_type = 0,
            sidx_dims = 0;
    GX_COLUMN_DEF_A* columns = nullptr;
    // Without a reference to fill, too.
    ASSERT_EQ(GX_query_get_properties(handle_, c.query, &count, &columns, &type, &spatial_type,
                                      &srid, &data_dims, nullptr, &srid_type, &sidx_dims),
              GXE_SUCCESS);
    EXPECT_EQ(count, c.columns);
    EXPECT_EQ(type, c.type);
    EXPECT_STREQ(columns[0].column_name, "id");
    GX_table_free_descriptions(columns);
  }
  // Seven places for results that are not looked at; only the status matters.
  int32_t facts[7];
  GX_COLUMN_DEF* columns = nullptr;
  EXPECT_EQ(
      GX_query_get_propertiesW(handle_, u"SELECT missing", &facts[0], &columns, &facts[1],
                               &facts[2], &facts[3], &facts[4], nullptr, &facts[5], &facts[6]),
      GXE_COLUMN_NOT_FOUND);
}

}  // namespace
