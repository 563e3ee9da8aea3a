// The classes over streams, queries and registrations, on a table with rasters.
#include "client/raster/stream_classes.h"
#include "tests/support/raster_table.h"

namespace {

using kob::test::Picture;
using kob::test::Source;

// Runs the stream, query and registration classes against a table with one raster in row 1 and two
// rows without an image. A clntStream is told its query, executed and fetched row by row; the
// raster of the current row is then asked for its tiles. Errors arrive as thrown ints rather than
// as return codes.
class RasterClasses : public kob::test::RasterTable {
 protected:
  // The base makes the table, so it comes first. A fatal failure inside a called function ends
  // that function alone, and the macro passes it on.
  void SetUp() override {
    ASSERT_NO_FATAL_FAILURE(RasterTable::SetUp());
    picture_.paint(1);
    ASSERT_EQ(write(Source(picture_)), GXE_SUCCESS);
    ASSERT_EQ(run("INSERT INTO photos (id, name) VALUES (7, 'größer'), (8, 'x')"), GXE_SUCCESS);
  }
  Picture picture_{100, 70};
};

TEST_F(RasterClasses, ReadRowsAndTheirTiles) {
  clntStream stream(handle_);
  EXPECT_THROW(stream.query(), int);
  clntQueryInfo& query = *stream.getQueryInfo();
  int32_t wanted = 1;
  query.setTable(u"photos");
  query.setColumns(3, u"id", u"name", u"image");
  query.setWhere(u"id = ?");
  query.setBind(1, &wanted);
  stream.query();
  stream.execute();
  ASSERT_TRUE(stream.fetch());
  EXPECT_EQ(stream.getInteger(1), 1);
  stream.getRaster(stream.getRasterAttr(), 3);
  EXPECT_EQ(clntRasterAttr::getNumBands(stream.getRasterAttr()), 1);

  // Tiles can't be queried before getRasterConstraint() has been called for the raster.
  EXPECT_THROW(stream.queryRasterTile(), int);
  stream.getRasterConstraint();
  stream.queryRasterTile();
  int count = 0;
  while (clntRasterTile* tile = stream.getRasterTile()) {
    const GX_RASTILEINFO& info = *tile->getHandle();
    ASSERT_GT(info.length, 0);
    // The first cell of each tile, which starts at 64 times its column and row. 100 by 70 cells
    // need 2 by 2 tiles, hence the 4 below.
    EXPECT_EQ(*static_cast<uint8_t*>(info.pixel_data),
              picture_.at(0, info.column * 64, info.row * 64));
    ++count;
  }
  EXPECT_EQ(count, 4);
  stream.queryRasterTile();
  count = 0;
  while (stream.getRasterTileRaw()) ++count;
  EXPECT_EQ(count, 4);
  EXPECT_FALSE(stream.fetch());
}

TEST_F(RasterClasses, ChangeRowsAndReadThem) {
  clntStream stream(handle_);
  stream.update(u"photos", u"id = 8", 1, u"name");
  char name[] = "kleiner";
  stream.bind(1, name);
  stream.execute();
  stream.close(1);
  // Over 2,000 characters with the order at the very end, so a statement that is cut short would
  // show.
  const std::u16string sql =
      u"SELECT id, name FROM photos WHERE id > ?" + std::u16string(2000, u' ') + u"ORDER BY id";
  int32_t low = 6;
  // Bound before prepare(), and it must still hold when the statement runs.
  stream.bindWhere(1, &low);
  stream.prepare(sql.c_str());
  stream.execute();
  std::string names;
  char text[100];
  while (stream.fetch()) names += stream.getString(text, 2);
  EXPECT_EQ(names, "größerkleiner");
  EXPECT_GT(stream.getReleaseMajor(), 0);
  EXPECT_THROW(stream.prepare(u"SELECT nothing FROM nowhere"), int);
}

TEST_F(RasterClasses, LookUpRegistrations) {
  GX_REGINFO* r = nullptr;
  ASSERT_EQ(GX_reginfo_create(&r), GXE_SUCCESS);
  GX_reginfo_set_table_name(r, "photos");
  GX_reginfo_set_rowid_column(r, "id", GX_REGISTRATION_ROW_ID_COLUMN_TYPE_KOB);
  ASSERT_EQ(GX_registration_create(handle_, r), GXE_SUCCESS);
  ASSERT_EQ(GX_registration_get_info(handle_, "photos", r), GXE_SUCCESS);
  EXPECT_TRUE(GX_reginfo_has_raster(r));
  GX_reginfo_free(r);

  clntRegistration registration(handle_);
  EXPECT_TRUE(registration.get(u"photos"));
  EXPECT_FALSE(registration.isView());
  EXPECT_NE(registration.getKeyword(), nullptr);
  // For an unknown table get() returns false, whereas getByName() throws.
  EXPECT_FALSE(registration.get(u"nowhere"));
  EXPECT_THROW(registration.getByName(u"nowhere"), int);
}

}  // namespace
