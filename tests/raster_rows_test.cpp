// Rasters in the rows of a SQLite store, from the pixels of a program and back.
#include <memory>
#include <random>
#include <string>
#include <vector>

#include "tests/support/store.h"

namespace {

struct Free {
  void operator()(GX_RASCOLINFO* column) const { GX_rascolinfo_free(column); }
  void operator()(GX_RASTERATTR* raster) const { GX_rasterattr_free(raster); }
  void operator()(GX_RASCONSTRAINT* part) const { GX_rasconstraint_free(part); }
  void operator()(GX_RASTILEINFO* tile) const { GX_rastileinfo_free(tile); }
};

// Gives an image of 8-bit pixels line by line.
struct Image {
  int32_t width, height, line = 0;
  int32_t fails_at = -1;           // the line at which the program has no more
  GX_CONNECTION* asked = nullptr;  // by the callback, while pixels travel
  int32_t answer = 0;
  std::vector<uint8_t> pixels;

  Image(int32_t width, int32_t height, int32_t salt) : width(width), height(height) {
    for (int32_t y = 0; y < height; ++y)
      for (int32_t x = 0; x < width; ++x)
        pixels.push_back(static_cast<uint8_t>((x * 7 + y * 13 + salt) & 255));
  }
  static int32_t next(void* context, void** data, int32_t* length, void** mask, int32_t*) {
    auto& image = *static_cast<Image*>(context);
    *mask = nullptr;
    if (image.asked) image.answer = GX_connection_start_transaction(image.asked);
    if (image.line == image.fails_at) return -1;
    *length = image.line < image.height ? image.width : 0;  // in bytes
    *data = image.pixels.data() + image.line++ * image.width;
    return 0;
  }
};

class RasterRows : public kob::test::Store {
 protected:
  void SetUp() override {
    ASSERT_NO_FATAL_FAILURE(Store::SetUp());
    ASSERT_EQ(run("CREATE TABLE photos (id INTEGER PRIMARY KEY, name TEXT)"), GXE_SUCCESS);
    GX_RASCOLINFO* column = nullptr;
    ASSERT_EQ(GX_rascolinfo_create(&column), GXE_SUCCESS);
    const std::unique_ptr<GX_RASCOLINFO, Free> owner(column);
    ASSERT_EQ(GX_rascolinfo_set_raster_column(column, "photos", "image"), GXE_SUCCESS);
    ASSERT_EQ(GX_rastercolumn_create(handle_, column), GXE_SUCCESS);
  }

  // Writes one row, new or that with this id.
  int32_t write(Image& image, int64_t changed = 0) {
    GX_RASTERATTR* made = nullptr;
    EXPECT_EQ(GX_rasterattr_create(&made, 0), GXE_SUCCESS);
    const std::unique_ptr<GX_RASTERATTR, Free> raster(made);
    const GX_ENVELOPE extent{0.5, 0.5, image.width - 0.5, image.height - 0.5};
    EXPECT_EQ(GX_rasterattr_set_image_size(made, image.width, image.height, 1), GXE_SUCCESS);
    EXPECT_EQ(GX_rasterattr_set_tile_size(made, 64, 64), GXE_SUCCESS);
    EXPECT_EQ(GX_rasterattr_set_pixel_type(made, GX_PIXEL_UINT8), GXE_SUCCESS);
    EXPECT_EQ(GX_rasterattr_set_extent(made, &extent), GXE_SUCCESS);
    EXPECT_EQ(GX_rasterattr_set_compression_type(made, GX_COMPRESSION_LZ77), GXE_SUCCESS);
    EXPECT_EQ(GX_rasterattr_set_pyramid_info(made, 2, 0, GX_INTERPOLATION_NEAREST), GXE_SUCCESS);
    EXPECT_EQ(GX_rasterattr_set_callback(made, Image::next, &image), GXE_SUCCESS);
    const char* columns[] = {"image"};
    uint16_t there = GX_VALUE_PRESENT;
    int32_t status = changed ? GX_stream_set_row64(stream_, "photos", changed, 1, columns)
                             : GX_stream_insert_table(stream_, "photos", 1, columns);
    if (!status) status = GX_stream_bind_input_column(stream_, 1, made, &there);
    if (!status) status = GX_stream_execute(stream_);
    GX_stream_close(stream_, 1);
    return status;
  }

  int32_t count(const std::string& table) {
    int32_t number = -1;
    EXPECT_EQ(GX_stream_prepare_sql(stream_, ("SELECT count(*) FROM " + table).c_str()),
              GXE_SUCCESS);
    EXPECT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_fetch(stream_), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_get_integer(stream_, 1, &number), GXE_SUCCESS);
    GX_stream_close(stream_, 1);
    return number;
  }

  // All pixels of a row, put together from its tiles.
  std::vector<uint8_t> read(int64_t id, int32_t width, int32_t height) {
    std::vector<uint8_t> pixels(static_cast<size_t>(width) * height);
    const char *columns[] = {"image"}, *tables[] = {"photos"};
    GX_QUERYINFO* query = nullptr;
    GX_queryinfo_create(&query);
    GX_queryinfo_set_columns(query, 1, columns);
    GX_queryinfo_set_tables(query, 1, tables, nullptr);
    GX_queryinfo_set_where_clause(query, ("id = " + std::to_string(id)).c_str());
    EXPECT_EQ(GX_stream_query_with_info(stream_, query), GXE_SUCCESS);
    GX_queryinfo_free(query);
    EXPECT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_fetch(stream_), GXE_SUCCESS);
    GX_RASTILEINFO* made = nullptr;
    EXPECT_EQ(GX_rastileinfo_create(&made), GXE_SUCCESS);
    const std::unique_ptr<GX_RASTILEINFO, Free> tile(made);
    int32_t status = GX_stream_query_raster_tile(stream_, nullptr);
    EXPECT_EQ(status, GXE_SUCCESS);
    while (!status && !(status = GX_stream_get_raster_tile(stream_, made))) {
      int32_t row = 0, column = 0, length = 0;
      void* data = nullptr;
      GX_rastileinfo_get_rowcol(made, &row, &column);
      GX_rastileinfo_get_pixel_data(made, &data, &length);
      if (!length) continue;
      for (int32_t y = 0; y < 64 && row * 64 + y < height; ++y)
        for (int32_t x = 0; x < 64 && column * 64 + x < width; ++x)
          pixels[(row * 64 + y) * width + column * 64 + x] =
              static_cast<uint8_t*>(data)[y * 64 + x];
    }
    EXPECT_EQ(status, GXE_STREAM_FINISHED);
    GX_stream_close(stream_, 1);
    return pixels;
  }
};

TEST_F(RasterRows, ComeBackAsTheyWereWritten) {
  Image first(300, 200, 1), second(70, 130, 2), third(100, 100, 3);
  ASSERT_EQ(write(first), GXE_SUCCESS);
  ASSERT_EQ(write(second), GXE_SUCCESS);
  EXPECT_TRUE(read(1, 300, 200) == first.pixels);
  EXPECT_TRUE(read(2, 70, 130) == second.pixels);
  ASSERT_EQ(write(third, 1), GXE_SUCCESS);
  EXPECT_TRUE(read(1, 100, 100) == third.pixels);
  EXPECT_TRUE(read(2, 70, 130) == second.pixels);
}

TEST_F(RasterRows, OfManyBlocksComeBack) {
  Image image(9000, 5000, 5);
  std::mt19937 random(1);
  for (uint8_t& pixel : image.pixels) pixel = static_cast<uint8_t>(random());
  ASSERT_EQ(write(image), GXE_SUCCESS);
  EXPECT_TRUE(read(1, 9000, 5000) == image.pixels);
}

TEST_F(RasterRows, WhoseSourceFailsLeaveNothing) {
  Image broken(300, 200, 1), whole(300, 200, 2);
  broken.fails_at = 150;
  EXPECT_EQ(write(broken), GXE_FAILED);
  EXPECT_EQ(count("photos"), 0);
  EXPECT_EQ(count("kob_rasters") + count("kob_raster_bands") + count("kob_raster_tiles"), 0);
  whole.asked = handle_;
  EXPECT_EQ(write(whole), GXE_SUCCESS);
  EXPECT_EQ(whole.answer, GXE_CONNECTION_BUSY);
  broken.line = 0;
  EXPECT_EQ(write(broken, 1), GXE_FAILED);
  EXPECT_TRUE(read(1, 300, 200) == whole.pixels);
}

TEST_F(RasterRows, FollowTheirTable) {
  Image image(100, 100, 1);
  ASSERT_EQ(write(image), GXE_SUCCESS);
  ASSERT_EQ(GX_table_rename(handle_, "photos", "pictures"), GXE_SUCCESS);
  ASSERT_EQ(GX_table_rename(handle_, "pictures", "photos"), GXE_SUCCESS);
  EXPECT_TRUE(read(1, 100, 100) == image.pixels);
  ASSERT_EQ(GX_table_delete(handle_, "photos"), GXE_SUCCESS);
  EXPECT_EQ(count("kob_raster_columns") + count("kob_raster_tiles"), 0);
}

TEST_F(RasterRows, GoWithTheLastRowThatNamesThem) {
  Image first(100, 100, 1), second(100, 100, 2);
  ASSERT_EQ(write(first), GXE_SUCCESS);
  ASSERT_EQ(run("INSERT INTO photos (name, image) SELECT 'copy', image FROM photos"), GXE_SUCCESS);
  ASSERT_EQ(write(second, 2), GXE_SUCCESS);  // gets a raster of its own
  EXPECT_TRUE(read(1, 100, 100) == first.pixels);
  EXPECT_TRUE(read(2, 100, 100) == second.pixels);
  ASSERT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
  ASSERT_EQ(run("DELETE FROM photos"), GXE_SUCCESS);
  EXPECT_EQ(count("kob_raster_tiles"), 0);
  ASSERT_EQ(GX_connection_rollback_transaction(handle_), GXE_SUCCESS);
  EXPECT_TRUE(read(2, 100, 100) == second.pixels);
  ASSERT_EQ(run("DELETE FROM photos"), GXE_SUCCESS);
  EXPECT_EQ(count("kob_rasters") + count("kob_raster_bands") + count("kob_raster_tiles"), 0);
}

}  // namespace
