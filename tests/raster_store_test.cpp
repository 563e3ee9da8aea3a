// Columns of rasters and their bands in a SQLite store.
#include <memory>
#include <string>

#include "tests/support/store.h"

namespace {

// Each test fills an info record, hands it to the store through the connection `handle_`, reads it
// back into a record and compares the two. The table of every test has a quote and a space in its
// name, so the calls that take it must cope with both. A column has to exist before a band,
// because the band's record carries the column's id, which `column_id` looks up by name. Records
// for columns and bands sit in a `unique_ptr` that frees them through this deleter, while
// coordinate references are freed by hand.
struct Free {
  void operator()(GX_RASCOLINFO* column) const { GX_rascolinfo_free(column); }
  void operator()(GX_RASBANDINFO* band) const { GX_rasbandinfo_free(band); }
};

class RasterStore : public kob::test::Store {
 protected:
  void SetUp() override {
    // A fatal failure inside the base's SetUp only ends that function. The macro ends this one as
    // well, so the table is not created over a store that failed to open.
    ASSERT_NO_FATAL_FAILURE(Store::SetUp());
    ASSERT_EQ(run("CREATE TABLE \"o'neil maps\" (id INTEGER PRIMARY KEY)"), GXE_SUCCESS);
  }
  // The record only names the table and a column, and nothing is in the store until it is passed
  // to a create call. The caller owns it.
  std::unique_ptr<GX_RASCOLINFO, Free> new_column(const char* name = "image") {
    GX_RASCOLINFO* column = nullptr;
    EXPECT_EQ(GX_rascolinfo_create(&column), GXE_SUCCESS);
    EXPECT_EQ(GX_rascolinfo_set_raster_column(column, kTable, name), GXE_SUCCESS);
    return std::unique_ptr<GX_RASCOLINFO, Free>(column);
  }
  // The temporary record lives until the end of the full expression, so its pointer stays valid
  // during the call and is freed right after it.
  int32_t make_column() { return GX_rastercolumn_create(handle_, new_column().get()); }
  int32_t column_id() {
    const auto column = new_column();
    EXPECT_EQ(GX_rastercolumn_get_info_by_name(handle_, kTable, "image", column.get()),
              GXE_SUCCESS);
    int32_t id = 0;
    GX_rascolinfo_get_id(column.get(), &id);
    return id;
  }
  static constexpr char kTable[] = "o'neil maps";
};

TEST_F(RasterStore, ColumnsAreMadeChangedAndDeleted) {
  auto column = new_column();
  GX_COORDREF* reference = nullptr;
  ASSERT_EQ(GX_coordref_create(&reference), GXE_SUCCESS);
  ASSERT_EQ(GX_coordref_set_xy(reference, -400, -400, 1e6), GXE_SUCCESS);
  GX_rascolinfo_set_coordref(column.get(), reference);
  GX_rascolinfo_set_description(column.get(), "Aerial photographs");
  // 2147483648 is 2^31, one more than a signed 32-bit integer holds. The refusal must leave
  // nothing behind, as the same column is created two calls later.
  GX_rascolinfo_set_minimum_id(column.get(), 2147483648u);
  EXPECT_EQ(GX_rastercolumn_create(handle_, column.get()), GXE_OVERFLOW_32BIT);
  GX_rascolinfo_set_minimum_id(column.get(), 100);
  ASSERT_EQ(GX_rastercolumn_create(handle_, column.get()), GXE_SUCCESS);
  EXPECT_EQ(GX_rastercolumn_create(handle_, column.get()), GXE_RASTER_COLUMN_EXISTS);
  // The name is new, so it is the table that refuses a further column, not a clash of names.
  EXPECT_EQ(GX_rastercolumn_create(handle_, new_column("second").get()),
            GXE_ONLY_ONE_RASTER_COLUMN);

  GX_rascolinfo_set_description(column.get(), "Maps");
  GX_rascolinfo_set_minimum_id(column.get(), 7);
  ASSERT_EQ(GX_rastercolumn_alter(handle_, column.get()), GXE_SUCCESS);
  // A fresh record under another name, so that the description and the least id checked below
  // can't be left over from the one that was written.
  column = new_column("x");
  ASSERT_EQ(GX_rastercolumn_get_info_by_id(handle_, column_id(), column.get()), GXE_SUCCESS);
  char text[65];
  EXPECT_EQ(GX_rascolinfo_get_description(column.get(), text), GXE_SUCCESS);
  EXPECT_STREQ(text, "Maps");
  uint32_t minimum = 0;
  GX_rascolinfo_get_minimum_id(column.get(), &minimum);
  EXPECT_EQ(minimum, 7u);
  double x, y, units = 0;
  ASSERT_EQ(GX_rascolinfo_get_coordref(column.get(), reference), GXE_SUCCESS);
  GX_coordref_get_xy(reference, &x, &y, &units);
  EXPECT_EQ(units, 1e6);
  GX_coordref_free(reference);

  GX_RASCOLINFO** list = nullptr;
  int32_t count = 0;
  ASSERT_EQ(GX_rastercolumn_get_info_list(handle_, &list, &count), GXE_SUCCESS);
  EXPECT_EQ(count, 1);
  GX_rastercolumn_free_info_list(count, list);

  EXPECT_EQ(GX_rastercolumn_delete(handle_, kTable, "image"), GXE_SUCCESS);
  EXPECT_EQ(GX_rastercolumn_delete(handle_, kTable, "image"), GXE_RASTER_COLUMN_NOT_FOUND);
  EXPECT_EQ(GX_rastercolumn_delete(handle_, "nowhere", "image"), GXE_TABLE_NOT_FOUND);
  EXPECT_EQ(run("SELECT image FROM \"o'neil maps\""), GXE_COLUMN_NOT_FOUND);
  // The deleted column no longer counts as the one that the table may have.
  EXPECT_EQ(make_column(), GXE_SUCCESS);
}

// The column is stored with an empty reference, and only then does the record get systems of its
// own. Reading into that record must clear them, or the caller would take them for the column's.
TEST_F(RasterStore, AColumnWithoutASystemTakesNoneFromTheRecord) {
  GX_COORDREF* reference = nullptr;
  ASSERT_EQ(GX_coordref_create(&reference), GXE_SUCCESS);
  const auto column = new_column();
  GX_rascolinfo_set_coordref(column.get(), reference);
  ASSERT_EQ(GX_rastercolumn_create(handle_, column.get()), GXE_SUCCESS);
  ASSERT_EQ(GX_coordref_set_by_id(reference, 25832), GXE_SUCCESS);
  ASSERT_EQ(GX_coordref_vertcs_set_by_id(reference, 5773), GXE_SUCCESS);
  GX_rascolinfo_set_coordref(column.get(), reference);
  ASSERT_EQ(GX_rastercolumn_get_info_by_name(handle_, kTable, "image", column.get()), GXE_SUCCESS);
  ASSERT_EQ(GX_rascolinfo_get_coordref(column.get(), reference), GXE_SUCCESS);
  // Neither "?" nor the -1 below is an expected answer, so a call that leaves its output untouched
  // fails the test.
  char system[1024] = "?";
  EXPECT_EQ(GX_coordref_get_description(reference, system), GXE_SUCCESS);
  EXPECT_STREQ(system, "");
  int32_t heights = -1;
  EXPECT_EQ(GX_coordref_vertcs_get_id(reference, &heights), GXE_SUCCESS);
  EXPECT_EQ(heights, 0);
  GX_coordref_free(reference);
}

TEST_F(RasterStore, BandsKeepWhatBelongsToThem) {
  ASSERT_EQ(make_column(), GXE_SUCCESS);
  GX_RASBANDINFO* made = nullptr;
  ASSERT_EQ(GX_rasbandinfo_create(&made), GXE_SUCCESS);
  std::unique_ptr<GX_RASBANDINFO, Free> band(made);
  GX_rasbandinfo_set_rascol_id(made, column_id());
  GX_rasbandinfo_set_band_name(made, "Nah-Infrarot é");
  GX_rasbandinfo_set_band_size(made, 300, 200);
  GX_rasbandinfo_set_pixel_type(made, GX_PIXEL_UINT8);
  ASSERT_EQ(GX_rasbandinfo_set_colormap(made, 1, 0, 2, "rgbRGB"), GXE_SUCCESS);
  // The length leaves out the terminating zero. The comparison below goes by length, so a zero
  // stored along with the text would show.
  ASSERT_EQ(GX_rasbandinfo_set_mvl_metadata(made, "cloudy", 6), GXE_SUCCESS);
  int32_t id = 0;
  ASSERT_EQ(GX_rasterband_create(handle_, made, &id), GXE_SUCCESS);

  GX_RASBANDINFO* read = nullptr;
  ASSERT_EQ(GX_rasbandinfo_create(&read), GXE_SUCCESS);
  std::unique_ptr<GX_RASBANDINFO, Free> own(read);
  // Reads the band anew on each call, so it sees what the store holds and not what was last set in
  // `read`. It checks the two colours too, which shows that altering the metadata leaves the
  // colormap alone.
  const auto expect_metadata = [&](const std::string& expected) {
    void* data = nullptr;
    int32_t length = 0;
    ASSERT_EQ(GX_rasterband_get_info_by_id(handle_, column_id(), id, read), GXE_SUCCESS);
    ASSERT_EQ(GX_rasbandinfo_get_mvl_metadata(read, &data, &length), GXE_SUCCESS);
    EXPECT_EQ(std::string(static_cast<char*>(data), length), expected);
    GX_rasbandinfo_free_mvl_metadata(data);
    int32_t type, data_type, colours = 0;
    ASSERT_EQ(GX_rasbandinfo_get_colormap(read, &type, &data_type, &colours, &data), GXE_SUCCESS);
    EXPECT_EQ(colours, 2);
    GX_rasbandinfo_free_colormap(data);
  };
  expect_metadata("cloudy");
  // The altered record is the one that was read, so it already carries the ids and the other
  // values of the band.
  ASSERT_EQ(GX_rasbandinfo_set_mvl_metadata(read, "clear", 5), GXE_SUCCESS);
  ASSERT_EQ(GX_rasterband_alter(handle_, read), GXE_SUCCESS);
  expect_metadata("clear");
  char name[65];
  EXPECT_EQ(GX_rasbandinfo_get_band_name(read, name), GXE_SUCCESS);
  EXPECT_STREQ(name, "Nah-Infrarot é");
  EXPECT_EQ(GX_rasterband_delete(handle_, read), GXE_SUCCESS);
  EXPECT_EQ(GX_rasterband_delete(handle_, read), GXE_RASTER_BAND_NOT_FOUND);
  // The table has a single raster column, so the next id belongs to none. The band is gone by now
  // as well, but the error is about the column.
  EXPECT_EQ(GX_rasterband_get_info_by_id(handle_, column_id() + 1, id, read),
            GXE_RASTER_COLUMN_NOT_FOUND);
}

}  // namespace
