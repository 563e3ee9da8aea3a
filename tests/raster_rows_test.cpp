// Rasters in the rows of a SQLite store: replaced, copied, deleted, and gone when they fail.
#include "base/raster/attributes.h"
#include "tests/support/raster_table.h"

namespace {

using kob::test::new_raster;
using kob::test::Picture;
using kob::test::RasterPtr;
using kob::test::Source;

// Rasters are followed through the life of their rows: inserted, replaced, merged, copied by SQL,
// rolled back and deleted. Tests paint small pictures, write them through the fixture's stream and
// ask is_there whether a row still gives the same cells. Where something must be gone, they count
// the rows of the tables behind the images. A write without a row number adds a row, and one with
// a number replaces the raster of that row or merges into it, so the order of the writes decides
// which id a check has to use.
class RasterRows : public kob::test::RasterTable {
 protected:
  // Another salt gives other pixels, so two pictures of one size can be told apart.
  static Picture painted(int32_t width, int32_t height, int32_t salt) {
    Picture picture(width, height);
    picture.paint(salt);
    return picture;
  }
  bool is_there(int64_t id, const Picture& picture) { return read(id).differences(picture) == 0; }
};

// The new raster has another size than the old one, and row 2 is checked to see that its
// neighbour's change didn't reach it.
TEST_F(RasterRows, AreReplacedOneByOne) {
  const Picture first = painted(300, 200, 1), second = painted(70, 130, 2),
                third = painted(100, 100, 3);
  ASSERT_EQ(write(Source(first)), GXE_SUCCESS);
  ASSERT_EQ(write(Source(second)), GXE_SUCCESS);
  ASSERT_EQ(write(Source(third), 1), GXE_SUCCESS);
  EXPECT_TRUE(is_there(1, third));
  EXPECT_TRUE(is_there(2, second));
}

// Random pixels don't get smaller: they take several blocks.
TEST_F(RasterRows, OfManyBlocksComeBack) {
  // 20 million cells make 20 * 16 = 320 tiles of 256 by 256.
  const Picture image = painted(5000, 4000, 5);
  Source source(image);
  source.tile = 256;
  ASSERT_EQ(write(source), GXE_SUCCESS);
  EXPECT_TRUE(is_there(1, image));
}

TEST_F(RasterRows, OfASingleCellHavePixelsAndAPlace) {
  const Picture cell = painted(1, 1, 7);
  int64_t id = 0;
  // A point, a point at zero, a real area, and an extent whose minimum is above its maximum, which
  // counts as empty.
  for (const GX_ENVELOPE& extent : {GX_ENVELOPE{10, 20, 10, 20}, GX_ENVELOPE{0, 0, 0, 0},
                                    GX_ENVELOPE{-3, 2, 4, 5}, GX_ENVELOPE{1, 1, 0, 0}}) {
    // The trace also moves id on to the row about to be written, so it can't be dropped without
    // counting elsewhere.
    SCOPED_TRACE(++id);
    Source source(cell);
    const RasterPtr raster = new_raster();
    source.describe(raster.get());
    // This comes after describe so that the extent under test is the last one set.
    ASSERT_EQ(GX_rasterattr_set_extent(raster.get(), &extent), GXE_SUCCESS);
    ASSERT_EQ(write(raster.get()), GXE_SUCCESS) << why_;
    GX_ENVELOPE found{};
    // In the last case minx is 1 and maxx is 0: the raster then has no place to tell, but its
    // pixel must still come back.
    const bool is_empty = extent.minx > extent.maxx;
    EXPECT_EQ(GX_rasterattr_get_extent(fetched(id).get(), &found),
              is_empty ? GXE_NO_COORDREF : GXE_SUCCESS);
    // The extent must return bit for bit, with no rounding. An empty one isn't compared.
    EXPECT_TRUE(is_empty || memcmp(&found, &extent, sizeof found) == 0);
    EXPECT_TRUE(is_there(id, cell));
  }
}

// A cell that changes one of an image.
TEST_F(RasterRows, TakeASingleCell) {
  Picture image = painted(4, 3, 1);
  const Picture cell = painted(1, 1, 9);
  ASSERT_EQ(write(Source(image)), GXE_SUCCESS);
  Source source(cell);
  const RasterPtr raster = new_raster();
  // Two cells to the right and one down, as y falls from row to row: this is the cell at (2, 1) of
  // the image.
  source.describe(raster.get(), 2, -1);
  // Without merging, the write to row 1 would put the single cell in place of the whole image.
  ASSERT_EQ(GX_rasterattr_set_mosaic_mode(raster.get(), GX_MOSAIC_MERGE), GXE_SUCCESS);
  ASSERT_EQ(write(raster.get(), 1), GXE_SUCCESS) << why_;
  image.at(0, 2, 1) = cell.at(0, 0, 0);
  EXPECT_TRUE(is_there(1, image));
}

TEST_F(RasterRows, WhoseSourceFailsLeaveNothing) {
  const Picture image = painted(1100, 800, 1), kept = painted(300, 200, 2);
  // The source fails at its first call, before any pixel came, and at later ones, when some may
  // already be stored. No row may be left in either case.
  for (const Source::Way way : {Source::kLines, Source::kBlocks, Source::kTiles})
    for (const int32_t call : {0, 1, 3}) {
      Source source(image, way);
      source.fails_at = call;
      EXPECT_EQ(write(source), GXE_FAILED);
      EXPECT_EQ(why_, "Error reading source raster");
      EXPECT_EQ(count("photos"), 0);
    }
  ASSERT_EQ(delete_rows(), GXE_SUCCESS);
  // The sum is 0 just when all three tables are empty, as counts can't be negative.
  EXPECT_EQ(count("kob_rasters") + count("kob_raster_bands") + count("kob_raster_tiles"), 0);
  // This row is expected to have id 1, although nine writes failed before it.
  ASSERT_EQ(write(Source(kept)), GXE_SUCCESS);
  Source source(image);
  // The source gives out partway through the replacement, and the row must still have its old
  // image.
  source.fails_at = 150;
  EXPECT_EQ(write(source, 1), GXE_FAILED);
  EXPECT_TRUE(is_there(1, kept));
}

TEST_F(RasterRows, NeedTheirConnectionAlone) {
  // What the callback needs and what it finds out. It can't capture anything, as it is passed as a
  // plain function, so this travels through the context pointer.
  struct Asking {
    GX_CONNECTION* connection;
    int32_t answer;
  } asking{handle_, 0};
  const auto ask = [](void* context, void**, int32_t* length, void**, int32_t*) {
    auto& asking = *static_cast<Asking*>(context);
    // This runs in the middle of a write, while the store waits for pixels on the same connection.
    asking.answer = GX_connection_start_transaction(asking.connection);
    // Sets the length to -1 and returns -1 as well, which ends the write with a failure.
    return *length = -1;
  };
  const Picture image = painted(64, 64, 1);
  const RasterPtr raster = new_raster();
  Source(image).describe(raster.get());
  // Takes the place of the callback that the source set, so it has to come after describe.
  GX_rasterattr_set_callback(raster.get(), ask, &asking);
  EXPECT_EQ(write(raster.get()), GXE_FAILED);
  // The answer began as 0, so this also shows that the callback was called.
  EXPECT_EQ(asking.answer, GXE_CONNECTION_BUSY);
  // The refused transaction and the failed write must leave the connection fit for use.
  EXPECT_EQ(write(Source(image)), GXE_SUCCESS);
}

// A raster may be bytes of an application's own, which need no pixels behind the row.
TEST_F(RasterRows, WithBytesTravelInBlocks) {
  const RasterPtr raster = new_raster();
  // 15 is the length of the text without its closing zero.
  clntRasterAttr::setRasterBlob(raster.get(), "some image file", 15);
  const char* columns[] = {"image"};
  uint16_t there = GX_VALUE_PRESENT;
  ASSERT_EQ(GX_stream_insert_table(stream_, "photos", 1, columns), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_set_write_mode(stream_, 1), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_bind_input_column(stream_, 1, raster.get(), &there), GXE_SUCCESS);
  // The raster is bound once and executed three times, which gives three rows with the same bytes.
  for (int i = 0; i < 3; ++i) ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  // The stream is closed before the rows are read, which ends the writing in blocks.
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  for (int64_t id = 1; id <= 3; ++id) {
    const RasterPtr value = fetched(id);
    GxRasterBlob* blob = nullptr;
    clntRasterAttr::getRasterBlob(value.get(), &blob);
    ASSERT_NE(blob, nullptr);
    // The text is built with the length of the blob, since its bytes don't end with a zero.
    EXPECT_EQ(std::string(blob->getAddr(), blob->getLength()), "some image file");
  }
  const Picture image = painted(64, 64, 1);
  GX_stream_close(stream_, 1);
  ASSERT_EQ(GX_stream_insert_table(stream_, "photos", 1, columns), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_set_write_mode(stream_, 1), GXE_SUCCESS);
  const RasterPtr pixels = new_raster();
  Source source(image);
  source.describe(pixels.get());
  ASSERT_EQ(GX_stream_bind_input_column(stream_, 1, pixels.get(), &there), GXE_SUCCESS);
  // Binding a raster with pixels is accepted in this mode; it is the execution that refuses it.
  EXPECT_EQ(GX_stream_execute(stream_), GXE_INVALID_STREAM_OPERATION);
}

// One stream meets them all.
TEST_F(RasterRows, AreOfSeveralKinds) {
  const Picture image = painted(30, 20, 1);
  const RasterPtr bytes = new_raster(), function = new_raster();
  clntRasterAttr::setRasterBlob(bytes.get(), "some bytes", 10);
  clntRasterAttr::setFunctionRaster(function.get(), "hillshade", 9);
  // Rows 1 and 4 get the image, 2 and 5 the function, 3 and 6 the bytes.
  for (int i = 0; i < 2; ++i) {
    ASSERT_EQ(write(Source(image)), GXE_SUCCESS) << why_;
    ASSERT_EQ(write(function.get()), GXE_SUCCESS) << why_;
    ASSERT_EQ(write(bytes.get()), GXE_SUCCESS) << why_;
  }
  const char *columns[] = {"image"}, *tables[] = {"photos"};
  GX_QUERYINFO* query = nullptr;
  GX_queryinfo_create(&query);
  GX_queryinfo_set_columns(query, 1, columns);
  GX_queryinfo_set_tables(query, 1, tables, nullptr);
  // The checks below go by position, and SQL promises no order without this.
  GX_queryinfo_set_by_clause(query, "ORDER BY id");
  EXPECT_EQ(GX_stream_query_with_info(stream_, query), GXE_SUCCESS);
  GX_queryinfo_free(query);
  ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  // One value takes all six rows, so nothing of one kind may stay behind when the next is fetched.
  const RasterPtr value = new_raster();
  for (int i = 0; i < 6; ++i) {
    ASSERT_EQ(GX_stream_fetch(stream_), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_get_raster(stream_, 1, value.get()), GXE_SUCCESS);
    // The image has one band and the other kinds have none, so the number equals the truth of the
    // comparison.
    EXPECT_EQ(value->num_bands, i % 3 == 0) << i;
    EXPECT_EQ(clntRasterAttr::isFunctionRaster(value.get()), i % 3 == 1) << i;
    EXPECT_EQ(clntRasterAttr::isRasterBlob(value.get()), i % 3 == 2) << i;
  }
  // One takes the place of another.
  ASSERT_EQ(write(bytes.get(), 1), GXE_SUCCESS) << why_;
  ASSERT_EQ(write(bytes.get(), 4), GXE_SUCCESS) << why_;
  EXPECT_EQ(count("kob_raster_tiles"), 0);
}

// A small raster may be a block of pixels, which an application fills anew for each row.
TEST_F(RasterRows, TakeTheirPixelsFromABlock) {
  const RasterPtr raster = new_raster();
  ASSERT_EQ(GX_rasterattr_set_image_size(raster.get(), 4, 3, 2), GXE_SUCCESS);
  ASSERT_EQ(GX_rasterattr_set_pixel_type(raster.get(), GX_PIXEL_UINT8), GXE_SUCCESS);
  GxPixelBlock* block = nullptr;
  // The size and pixel type are set before the block is made, so that it can have room for them.
  clntRasterAttr::createPixelBlock(raster.get(), &block);
  for (const int64_t id : {1, 2}) {
    // Bands count from 0 here, so this fills the second one: 4 * 3 cells of one byte are 12. The
    // same block serves both rows, with another value for each.
    memset(block->getPixelData(1), static_cast<int>(id), 12);
    ASSERT_EQ(write(raster.get()), GXE_SUCCESS) << why_;
  }
  for (const int64_t id : {1, 2}) {
    const RasterPtr value = fetched(id);
    const GxPixelBlock* pixels = clntRasterAttr::getPixelBlock(value.get());
    ASSERT_NE(pixels, nullptr);
    ASSERT_EQ(pixels->getNumBands(), 2);
    // The last of the 12 bytes shows that the band was stored to its end, and that row 1 kept its
    // value when the block was filled again.
    EXPECT_EQ(static_cast<const char*>(pixels->getPixelData(1))[11], id);
  }
}

// Their pixels may come later, or never.
TEST_F(RasterRows, HaveAFormBeforeTheyHavePixels) {
  const Picture image = painted(100, 80, 1);
  Source source(image);
  const RasterPtr raster = new_raster();
  source.describe(raster.get(), 1000, 5000);
  GX_rasterattr_set_mvl_metadata(raster.get(), "cloudy", 6);
  GX_rasterattr_set_pyramid_info(raster.get(), 2, 0, GX_INTERPOLATION_BILINEAR);
  // Comes after describe, so that no source of pixels is left.
  GX_rasterattr_set_callback(raster.get(), nullptr, nullptr);
  ASSERT_EQ(write(raster.get()), GXE_SUCCESS) << why_;
  // A raster without pixels must read like a picture that was never painted.
  EXPECT_EQ(read(1).differences(Picture(100, 80)), 0u);
  const void* data = nullptr;
  EXPECT_EQ(clntRasterAttr::getMvlMetadata(fetched(1).get(), &data), 6);

  const RasterPtr pixels = new_raster();
  // The same place as the form, so that the pixels fall on its cells one to one.
  source.describe(pixels.get(), 1000, 5000);
  GX_rasterattr_set_mosaic_mode(pixels.get(), GX_MOSAIC_MERGE);
  ASSERT_EQ(write(pixels.get(), 1), GXE_SUCCESS) << why_;
  EXPECT_EQ(read(1).differences(image), 0u);
  int32_t left = 0, top = 0;
  // The pyramid was asked for with the form and not again with the pixels, yet level 1 has to
  // follow from them.
  EXPECT_EQ(read(1, 1).differences(image.halved(left, top)), 0u);

  // What was read is no copy of the image.
  const RasterPtr value = fetched(1);
  // A fetched value describes a raster but doesn't bring its pixels, so it can't be written as a
  // new row.
  EXPECT_EQ(write(value.get()), GXE_INVALID_COLUMN_VALUE);
  EXPECT_EQ(count("photos"), 1);
}

TEST_F(RasterRows, FollowTheirTable) {
  const Picture image = painted(100, 100, 1);
  ASSERT_EQ(write(Source(image)), GXE_SUCCESS);
  // Renamed there and back, because the fixture's reads expect the first name.
  ASSERT_EQ(GX_table_rename(handle_, "photos", "pictures"), GXE_SUCCESS);
  ASSERT_EQ(GX_table_rename(handle_, "pictures", "photos"), GXE_SUCCESS);
  EXPECT_TRUE(is_there(1, image));
  // The read above may still have its query open on the table, so the stream is closed before the
  // table goes.
  GX_stream_close(stream_, 1);
  ASSERT_EQ(GX_table_delete(handle_, "photos"), GXE_SUCCESS);
  EXPECT_EQ(count("kob_raster_columns") + count("kob_raster_tiles"), 0);
}

TEST_F(RasterRows, AreSeenThroughViews) {
  const Picture picture = painted(100, 70, 1);
  ASSERT_EQ(write(Source(picture)), GXE_SUCCESS);
  // The column gets another name here and passes through a second view, so its raster has to be
  // found through both.
  ASSERT_EQ(run("CREATE VIEW shown AS SELECT name, image AS picture FROM photos"), GXE_SUCCESS);
  // The two are joined without a condition. As photos has one row, the result has one as well.
  ASSERT_EQ(run("CREATE VIEW again AS SELECT id, picture FROM shown, photos"), GXE_SUCCESS);
  const char* columns[] = {"id", "picture"};
  // The query takes names that aren't const, so a literal won't do here.
  char again[] = "again", *tables[] = {again};
  const GX_SQL_CONSTRUCT_A from = {1, tables, nullptr};
  ASSERT_EQ(GX_stream_query(stream_, 2, columns, &from), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_fetch(stream_), GXE_SUCCESS);
  int32_t id = 0;
  EXPECT_EQ(GX_stream_get_integer(stream_, 1, &id), GXE_SUCCESS);
  const RasterPtr raster = new_raster();
  ASSERT_EQ(GX_stream_get_raster(stream_, 2, raster.get()), GXE_SUCCESS);
  // No constraint means all tiles: 100 by 70 cells make two columns and two rows, whose first
  // pixels are at 0 and 64 each way.
  for_each_tile(nullptr, [&](const GX_RASTILEINFO& tile) {
    ASSERT_GT(tile.length, 0);
    EXPECT_EQ(*static_cast<uint8_t*>(tile.pixel_data),
              picture.at(0, tile.column * 64, tile.row * 64));
  });
}

// A column gets another type in a table that is made anew.
TEST_F(RasterRows, StayWhenOtherColumnsChange) {
  const Picture image = painted(100, 100, 1), second = painted(70, 90, 2);
  ASSERT_EQ(write(Source(image)), GXE_SUCCESS);
  // This hides the fixture's count(), which is why the last check calls it through this.
  int16_t count = 0;
  GX_COLUMNINFO** list = nullptr;
  ASSERT_EQ(GX_table_get_column_list(handle_, "photos", &list, &count), GXE_SUCCESS);
  ASSERT_EQ(count, 3);
  // The name becomes a text of 20, which is allowed. The image column can't become a number, and
  // the refusal must leave the table usable.
  GX_columninfo_set_type(list[1], GX_STRING_TYPE);
  GX_columninfo_set_size(list[1], 20);
  EXPECT_EQ(GX_table_alter_column(handle_, "photos", list[1]), GXE_SUCCESS);
  GX_columninfo_set_type(list[2], GX_INT32_TYPE);
  EXPECT_EQ(GX_table_alter_column(handle_, "photos", list[2]), GXE_INVALID_COLUMN_TYPE);
  GX_table_free_column_list(count, list);
  EXPECT_TRUE(is_there(1, image));
  // The table that was made anew must take new rasters too, not just keep the old one.
  ASSERT_EQ(write(Source(second)), GXE_SUCCESS);
  EXPECT_TRUE(is_there(2, second));
  // Tiles must still go with their rows after the change.
  ASSERT_EQ(run("DELETE FROM photos"), GXE_SUCCESS);
  EXPECT_EQ(this->count("kob_raster_tiles"), 0);
}

TEST_F(RasterRows, GoWithTheLastRowThatNamesThem) {
  const Picture first = painted(100, 100, 1), second = painted(100, 100, 2);
  ASSERT_EQ(write(Source(first)), GXE_SUCCESS);
  // Plain SQL copies what the column holds, so both rows name one raster and its tiles are there
  // once.
  ASSERT_EQ(run("INSERT INTO photos (name, image) SELECT 'copy', image FROM photos"), GXE_SUCCESS);
  ASSERT_EQ(write(Source(second), 2), GXE_SUCCESS);  // gets a raster of its own
  // Row 1 still names the shared raster, so replacing it in row 2 may not remove it.
  EXPECT_TRUE(is_there(1, first));
  EXPECT_TRUE(is_there(2, second));
  ASSERT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
  ASSERT_EQ(run("DELETE FROM photos"), GXE_SUCCESS);
  // Inside the transaction the tiles are gone already; the rollback has to bring them back along
  // with the rows.
  EXPECT_EQ(count("kob_raster_tiles"), 0);
  ASSERT_EQ(GX_connection_rollback_transaction(handle_), GXE_SUCCESS);
  EXPECT_TRUE(is_there(2, second));
  ASSERT_EQ(run("DELETE FROM photos"), GXE_SUCCESS);
  EXPECT_EQ(count("kob_rasters") + count("kob_raster_bands") + count("kob_raster_tiles"), 0);
}

}  // namespace
