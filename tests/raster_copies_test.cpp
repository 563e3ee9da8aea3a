// Images whose ids SQL puts into other rows, of the same table and of others.
#include <sqlite3.h>

#include "tests/support/raster_table.h"

namespace {

using kob::test::Picture;
using kob::test::Source;

// Each test starts with rows 1 to 3 of photos, which hold pictures 1 to 3, and with an empty
// archive that has a raster column of its own. It then moves ids about in plain SQL, compares
// pixels through has() and counts what the store holds through expect_images().
class RasterCopies : public kob::test::RasterTable {
 protected:
  void SetUp() override {
    ASSERT_NO_FATAL_FAILURE(RasterTable::SetUp());
    ASSERT_EQ(run("CREATE TABLE archive (id INTEGER PRIMARY KEY, name varchar(20))"), 0);
    ASSERT_EQ(make_images("archive"), 0);
    for (int32_t salt = 1; salt <= 3; ++salt) {
      // The two bands matter to expect_images(), which reckons with 2 * count of them.
      pictures_.emplace_back(150, 100, 2);
      pictures_.back().paint(salt);
      ASSERT_EQ(write(Source(pictures_.back())), 0) << why_;
    }
  }
  // Numbers begin at 1, as the row ids do: picture(1) is pictures_[0]. There is no picture 0.
  const Picture& picture(int number) const { return pictures_[number - 1]; }

  // read() takes its table from table_, which is switched for this one call. Afterwards it is
  // photos again, not what it was before, so a test that works on another table has to set it
  // anew.
  bool has(const char* table, int64_t row, const Picture& expected) {
    table_ = table;
    const bool is_there = read(row).differences(expected) == 0;
    table_ = "photos";
    return is_there;
  }
  // What lies in the store belongs to these images alone.
  void expect_images(int count) {
    // The parameter hides the fixture's count(), hence this->. For three images there must be 3
    // rasters, 6 bands and 6 bands with tiles, so that bands or tiles left behind by a deleted
    // image upset a sum.
    EXPECT_EQ(this->count("kob_rasters"), count);
    EXPECT_EQ(this->count("kob_raster_bands"), 2 * count);
    EXPECT_EQ(this->count("(SELECT DISTINCT band_id FROM kob_raster_tiles) tiles"), 2 * count);
  }

  std::vector<Picture> pictures_;
};

TEST_F(RasterCopies, LiveOnInAnotherTable) {
  ASSERT_EQ(run("INSERT INTO archive SELECT id, 'old', image FROM photos"), 0);
  expect_images(6);
  // The originals take only their own images along. The three copies in archive stay.
  ASSERT_EQ(run("DELETE FROM photos"), 0);
  expect_images(3);
  // A new image comes while the first three are gone, and must not get in the way of their copies.
  // With 3 in archive and 3 copied back as rows 11 to 13 that makes 7, and 4 once archive is
  // empty.
  Picture later(64, 64, 2);
  later.paint(9);
  ASSERT_EQ(write(Source(later)), 0) << why_;
  ASSERT_EQ(run("INSERT INTO photos SELECT 10 + id, name, image FROM archive"), 0);
  expect_images(7);
  ASSERT_EQ(run("DELETE FROM archive"), 0);
  for (int i = 1; i <= 3; ++i) EXPECT_TRUE(has("photos", 10 + i, picture(i))) << i;
  expect_images(4);
}

// An image that is changed is another one in its copies.
TEST_F(RasterCopies, AreImagesOfTheirOwn) {
  ASSERT_EQ(run("INSERT INTO archive SELECT id, 'old', image FROM photos"), 0);
  // The second argument makes this a change of row 1 instead of a new row.
  ASSERT_EQ(write(Source(picture(2)), 1), 0) << why_;
  EXPECT_TRUE(has("photos", 1, picture(2)));
  EXPECT_TRUE(has("archive", 1, picture(1)));
  ASSERT_EQ(run("INSERT INTO photos SELECT 11, name, image FROM archive WHERE id = 1"), 0);
  EXPECT_TRUE(has("photos", 1, picture(2)));
  EXPECT_TRUE(has("photos", 11, picture(1)));
}

TEST_F(RasterCopies, ComeByUpdates) {
  ASSERT_EQ(run("INSERT INTO archive (id) VALUES (1), (2), (3)"), 0);
  const char kAll[] =
      "UPDATE archive SET image = (SELECT image FROM photos WHERE photos.id = "
      "archive.id)";
  ASSERT_EQ(run(kAll), 0);
  expect_images(6);
  // Run again, the update replaces images by copies of the same originals. If the replaced ones
  // stayed, 6 would grow to 9.
  ASSERT_EQ(run(kAll), 0);
  for (int i = 1; i <= 3; ++i) EXPECT_TRUE(has("archive", i, picture(i))) << i;
  expect_images(6);
  ASSERT_EQ(run("UPDATE archive SET image = NULL"), 0);
  expect_images(3);
  // min() picks among bare ids, and the least belongs to the picture that was written first.
  ASSERT_EQ(run("UPDATE archive SET image = (SELECT min(image) FROM photos) WHERE id = 3"), 0);
  EXPECT_TRUE(has("archive", 3, picture(1)));
}

TEST_F(RasterCopies, LiveOnWhereRowsExchangeThem) {
  // Row 1 takes picture 2, row 2 picture 3, and row 3 picture 1, as 3 % 3 + 1 is 1. Each image
  // leaves one row and enters another within one statement, so it must not be dropped when its
  // first row lets go of it.
  ASSERT_EQ(
      run("UPDATE photos SET image = (SELECT p.image FROM photos p WHERE p.id = photos.id % 3 "
          "+ 1)"),
      0);
  for (int i = 1; i <= 3; ++i) EXPECT_TRUE(has("photos", i, picture(i % 3 + 1))) << i;
  // Rows 1 and 3 hold pictures 2 and 1 by now and exchange them, while row 2 keeps picture 3.
  ASSERT_EQ(
      run("UPDATE photos SET image = CASE id WHEN 1 THEN (SELECT image FROM photos WHERE id = "
          "3) ELSE (SELECT image FROM photos WHERE id = 1) END WHERE id <> 2"),
      0);
  EXPECT_TRUE(has("photos", 1, picture(1)) && has("photos", 3, picture(2)));
  expect_images(3);
  // Those that nobody has taken have gone.
  ASSERT_EQ(run("UPDATE photos SET image = (SELECT p.image FROM photos p WHERE p.id = 2)"), 0);
  // All three rows now hold the image of row 2, which the store counts once. It goes when no row
  // has it any more.
  expect_images(1);
  ASSERT_EQ(run("DELETE FROM photos"), 0);
  expect_images(0);
}

// Rows that are there already, and take some of the new values or none.
TEST_F(RasterCopies, ComeOnlyWithTheirRows) {
  ASSERT_EQ(run("INSERT INTO archive (id, name) VALUES (1, 'first')"), 0);
  // This offers rows 1 and 2, of which archive has row 1 already. SQLite also needs the WHERE, or
  // it would take the ON of ON CONFLICT for a join condition.
  const std::string insert = "INSERT INTO archive SELECT id, name, image FROM photos WHERE id < 3 ";
  ASSERT_EQ(run((insert + "ON CONFLICT (id) DO NOTHING").c_str()), 0);
  // Only row 2 is new, so one copy joins the three originals.
  expect_images(4);
  ASSERT_EQ(run((insert + "ON CONFLICT (id) DO UPDATE SET name = 'again'").c_str()), 0);
  // Both rows are there and just their names change. A copy made for a value that no row took
  // would be counted here.
  expect_images(4);
  ASSERT_EQ(run((insert + "ON CONFLICT (id) DO UPDATE SET image = excluded.image").c_str()), 0);
  // Row 1 gets its first image and row 2 another one for its old: 3 + 2.
  expect_images(5);
  for (int i = 1; i <= 2; ++i) EXPECT_TRUE(has("archive", i, picture(i))) << i;
  // One that is refused takes all of its statement along.
  ASSERT_EQ(run("CREATE UNIQUE INDEX names ON archive (name)"), GXE_DBMS_ERROR);
  // Both rows were called 'again', which the index can't have. Their ids give them different
  // names.
  ASSERT_EQ(run("UPDATE archive SET name = id"), 0);
  ASSERT_EQ(run("CREATE UNIQUE INDEX names ON archive (name)"), 0);
  // The first 'x' fits the index and the second doesn't, so the copy made for the first row has to
  // be undone too.
  EXPECT_NE(run("INSERT INTO archive SELECT 10 + id, 'x', image FROM photos"), 0);
  expect_images(5);
}

// A table that SQL has made keeps ids alone.
TEST_F(RasterCopies, NeedTheirImage) {
  ASSERT_EQ(run("CREATE TABLE plain AS SELECT * FROM photos"), 0);
  // Row 2 of plain now has an id without an image.
  ASSERT_EQ(run("DELETE FROM photos WHERE id = 2"), 0);
  // No later image is taken for the one that has gone.
  ASSERT_EQ(write(Source(picture(3))), 0) << why_;
  const int64_t gone = number("SELECT CAST(image AS INTEGER) FROM plain WHERE id = 2");
  for (const std::string table : {"photos", "archive"}) {
    const std::string insert = "INSERT INTO " + table + " SELECT 20 + id, name, image FROM plain";
    EXPECT_EQ(run(insert.c_str()), GXE_RASTER_NOT_FOUND) << table;
    // Rows 21 and 23 would have had their images, but they go down with row 22.
    EXPECT_EQ(count(table + " WHERE id > 20"), 0);
    for (const int64_t id : {gone, int64_t{0}, int64_t{-1}, int64_t{12345}})
      EXPECT_EQ(
          run(("INSERT INTO " + table + " (image) VALUES (" + std::to_string(id) + ")").c_str()),
          GXE_RASTER_NOT_FOUND)
          << table << " " << id;
    EXPECT_EQ(run((insert + " WHERE id <> 2").c_str()), 0);
    EXPECT_TRUE(has(table.c_str(), 23, picture(3)));
  }
  EXPECT_EQ(run(("UPDATE photos SET image = " + std::to_string(gone)).c_str()),
            GXE_RASTER_NOT_FOUND);
  // The refused update was meant for all rows, and row 1 still has what it had.
  EXPECT_TRUE(has("photos", 1, picture(1)));
}

// The triggers do it, without the library, whatever key a table has. Who makes a table anew does so
// without them.
TEST_F(RasterCopies, AreMadeForAllPrograms) {
  if (!kob::test::TestStore::is_sqlite()) GTEST_SKIP() << "its triggers run in the server";
  // Without a rowid, a row of this table can be found by its text key alone.
  ASSERT_EQ(run("CREATE TABLE codes (code varchar(9) PRIMARY KEY) WITHOUT ROWID"), 0);
  ASSERT_EQ(make_images("codes"), 0);
  sqlite3* file = nullptr;
  ASSERT_EQ(sqlite3_open(path_.c_str(), &file), SQLITE_OK);
  // SQLite drops the triggers together with their table, so the new photos takes over the ids of
  // codes as they are, in reverse order: code 1 goes to row 3.
  for (const char* sql : {"INSERT INTO codes SELECT id, image FROM photos",
                          "DROP TABLE photos; CREATE TABLE photos (id INTEGER PRIMARY KEY, image "
                          "raster); INSERT INTO photos SELECT 4 - code, image FROM codes"})
    EXPECT_EQ(sqlite3_exec(file, sql, nullptr, nullptr, nullptr), SQLITE_OK)
        << sqlite3_errmsg(file);
  sqlite3_close(file);
  // The rows of codes go while photos holds the same ids, and the images have to outlive them.
  ASSERT_EQ(run("DELETE FROM codes"), 0);
  for (int i = 1; i <= 3; ++i) EXPECT_TRUE(has("photos", 4 - i, picture(i))) << i;
}

// Ids stay apart whatever the least one of a column is, and after all columns have gone.
TEST_F(RasterCopies, HaveIdsThatNoOtherImageHas) {
  ASSERT_EQ(run("CREATE TABLE maps (id INTEGER PRIMARY KEY, name varchar(20))"), 0);
  // The ids of this column start at 4 or above, which is checked below.
  ASSERT_EQ(make_images("maps", 4), 0);
  ASSERT_EQ(run("INSERT INTO maps SELECT * FROM photos"), 0);
  ASSERT_EQ(run("INSERT INTO photos SELECT 10 + id, name, image FROM maps"), 0);
  table_ = "maps";
  ASSERT_EQ(write(Source(picture(1))), 0) << why_;
  EXPECT_EQ(number("SELECT count(*) FROM maps WHERE image < 4"), 0);
  // There are 3 originals, 3 copies in maps, 3 copies of those in photos and the one just written.
  expect_images(10);
  EXPECT_TRUE(has("photos", 13, picture(3)));
  // This keeps the old ids beyond the end of their columns, to compare the new ones with.
  ASSERT_EQ(run("CREATE TABLE plain AS SELECT * FROM photos"), 0);
  GX_stream_close(stream_, 1);
  for (const char* table : {"maps", "photos", "archive"})
    ASSERT_EQ(GX_rastercolumn_delete(handle_, table, "image"), 0);
  expect_images(0);
  ASSERT_EQ(make_images("photos"), 0);
  // has() has set table_ back to photos, so these go there and not into maps.
  for (int i = 0; i < 4; ++i) ASSERT_EQ(write(Source(picture(3))), 0) << why_;
  EXPECT_EQ(count("photos WHERE image IN (SELECT image FROM plain)"), 0);
}

// Each store numbers its images by itself, so that the number of one means another here.
TEST_F(RasterCopies, DontComeFromAnotherFile) {
  KOB_ONLY_SQLITE("it attaches files");
  const std::string copy = folder_.file("copy.db");
  // The copy has the same ids as this store, so looking them up here would succeed. The statements
  // below must be refused for where their values come from.
  ASSERT_EQ(run(("VACUUM INTO '" + copy + "'").c_str()), 0);
  ASSERT_EQ(run(("ATTACH '" + copy + "' AS copy").c_str()), 0);
  // The second one yields no row at all and is refused all the same. The others hide the source
  // behind WITH, a subquery, a conflict clause or a join.
  for (const char* sql :
       {"INSERT INTO photos (id, image) SELECT 10 + id, image FROM copy.photos",
        "INSERT INTO photos SELECT * FROM copy.photos WHERE false",
        "WITH c AS (SELECT * FROM copy.photos) INSERT INTO photos SELECT * FROM c",
        "WITH c AS (SELECT * FROM copy.photos) INSERT INTO photos (id, image) SELECT id, image "
        "FROM c",
        "INSERT INTO photos (id, image) SELECT id, image FROM photos ON CONFLICT (id) DO UPDATE "
        "SET "
        "image = (SELECT max(image) FROM copy.photos)",
        "INSERT INTO archive SELECT id, name, image FROM (SELECT * FROM copy.photos) p",
        "UPDATE photos SET image = (SELECT max(p.image) FROM copy.photos p)",
        "UPDATE photos SET image = coalesce(p.image, photos.image) FROM copy.photos p WHERE p.id = "
        "1"})
    EXPECT_NE(run(sql), 0) << sql;
  // The same source is welcome as long as no image is taken from it.
  EXPECT_EQ(run("INSERT INTO photos (id, name) SELECT 10 + id, name FROM copy.photos"), 0);
  // As rows come back that were lost.
  ASSERT_EQ(run("DELETE FROM photos WHERE id > 1"), 0);
  // The order counts: rasters, bands and tiles come back under their old ids first, and the rows
  // of photos last, since an id is refused while its image is missing. EXCEPT leaves out images
  // that are still here.
  for (const char* sql :
       {"CREATE TEMP TABLE lost AS SELECT * FROM copy.photos WHERE id NOT IN (SELECT id FROM "
        "main.photos)",
        "CREATE TEMP TABLE images AS SELECT raster_id, band_id FROM copy.kob_raster_bands WHERE "
        "raster_id IN (SELECT image FROM lost EXCEPT SELECT raster_id FROM main.kob_rasters)",
        "INSERT INTO main.kob_rasters SELECT * FROM copy.kob_rasters WHERE raster_id IN (SELECT "
        "raster_id FROM images)",
        "INSERT INTO main.kob_raster_bands SELECT * FROM copy.kob_raster_bands WHERE band_id IN "
        "(SELECT band_id FROM images)",
        "INSERT INTO main.kob_raster_tiles SELECT * FROM copy.kob_raster_tiles WHERE band_id IN "
        "(SELECT band_id FROM images)",
        "INSERT INTO main.photos SELECT * FROM lost"})
    ASSERT_EQ(run(sql), 0) << sql;
  for (int i = 1; i <= 3; ++i) EXPECT_TRUE(has("photos", i, picture(i))) << i;
}

// So a number that comes from elsewhere isn't found by chance.
TEST_F(RasterCopies, HaveOtherIdsInEachStore) {
  const int64_t least = number("SELECT min(image) FROM photos");
  // Had the store counted from 1, three images would have ended at 3.
  EXPECT_GT(least, 3);
  EXPECT_LT(least, int64_t{1} << 30);
}

}  // namespace
