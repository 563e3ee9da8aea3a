// Rows that REPLACE takes away, of which no trigger hears: nothing that is kept beside the table
// goes on without them.
#include "tests/support/archive.h"
#include "tests/support/raster_table.h"

namespace {

using kob::test::Picture;
using kob::test::Source;

// The fixture puts a spatial index, an archive and a full-text index beside a table of towns. The
// tests then let rows be replaced by statements, triggers and streams, and `expect_sound` compares
// each of the three with the rows that are left.
class Replace : public kob::test::RasterTable {
 protected:
  // Towns with a place, an archive and words that can be searched.
  void make_towns(const char* name, const char* id = "") {
    // Both arguments are SQL put behind a column, so a test chooses whether a clash of names or of
    // ids replaces a row.
    ASSERT_EQ(run((std::string("CREATE TABLE towns (id INTEGER PRIMARY KEY ") + id + ", name " +
                   name + ", size int32)")
                      .c_str()),
              0);
    GX_COORDREF* plane = nullptr;
    GX_LAYERINFO* layer = nullptr;
    ASSERT_EQ(GX_coordref_create(&plane), 0);
    ASSERT_EQ(GX_layerinfo_create(plane, &layer), 0);
    ASSERT_EQ(GX_layerinfo_set_spatial_column(layer, "towns", "place"), 0);
    ASSERT_EQ(GX_layerinfo_set_shape_types(layer, GX_POINT_TYPE_MASK), 0);
    ASSERT_EQ(GX_layer_create(handle_, layer, 0, 0), 0);
    GX_layerinfo_free(layer);
    // No id is set, so Aarau, Bern and Chur get 1, 2 and 3, on which the tests rely. All three get
    // the same place.
    for (const char* town : {"Aarau", "Bern", "Chur"}) {
      const char* columns[] = {"name", "place"};
      const GX_POINT at{100, 100};
      GX_SHAPE* point = nullptr;
      ASSERT_EQ(GX_shape_create(plane, &point), 0);
      ASSERT_EQ(GX_shape_generate_point(1, &at, nullptr, nullptr, point), 0);
      ASSERT_EQ(GX_stream_insert_table(stream_, "towns", 2, columns), 0);
      ASSERT_EQ(GX_stream_set_string(stream_, 1, town), 0);
      ASSERT_EQ(GX_stream_set_shape(stream_, 2, point), 0);
      ASSERT_EQ(GX_stream_execute(stream_), 0);
      ASSERT_EQ(GX_stream_close(stream_, 1), 0);
      GX_shape_free(point);
    }
    GX_coordref_free(plane);
    // The archive is made when the rows are already there, and must hold them as well.
    ASSERT_EQ(register_table(handle_, "towns", "id", GX_ROWID_USER), 0);
    ASSERT_EQ(kob::test::archive_table(handle_, "towns", "past"), 0);
    GX_FULLTEXTINDEXINFO* words = nullptr;
    const WChar* columns[] = {u"name"};
    ASSERT_EQ(GX_fulltextindexinfo_create(&words), 0);
    ASSERT_EQ(GX_fulltextindexinfo_set_index_name(words, u"words"), 0);
    ASSERT_EQ(GX_fulltextindexinfo_set_columns(words, 1, columns), 0);
    ASSERT_EQ(GX_table_create_fulltext_index_with_info(handle_, u"towns", words), 0);
    GX_fulltextindexinfo_free(words);
  }

  void expect_sound() {
    // Counts alone would miss an entry left over from a replaced row when the new row has none, so
    // the ids are compared too.
    EXPECT_EQ(count("kob_index_1"), count("towns WHERE place IS NOT NULL"));
    EXPECT_EQ(count("kob_index_1 WHERE id NOT IN (SELECT id FROM towns)"), 0);
    // Entries with an `until` above 5e6 are taken as those still in force, one for each row of the
    // table. Those that have ended are not counted.
    EXPECT_EQ(count("past WHERE until > 5e6"), count("towns"));
    EXPECT_EQ(count("past WHERE until > 5e6 AND id NOT IN (SELECT id FROM towns)"), 0);
    EXPECT_EQ(count("MVL_fts_towns"), count("towns"));
    EXPECT_EQ(count("MVL_fts_towns WHERE rowid NOT IN (SELECT id FROM towns)"), 0);
  }
  // The id of the one that went is free for a town with a place.
  void expect_free(int32_t id) {
    // Bern is not replaced in the tests that call this, so its place can be copied. An entry left
    // behind under the id would get in the way of the new row.
    EXPECT_EQ(run(("INSERT INTO towns (id, name, place) SELECT " + std::to_string(id) +
                   ", 'Davos', place FROM towns WHERE name = 'Bern'")
                      .c_str()),
              0);
  }
};

TEST_F(Replace, LeavesNothingOfARow) {
  make_towns("TEXT UNIQUE");
  ASSERT_EQ(run("CREATE TABLE news (town TEXT)"), 0);
  for (const char* sql :
       {"INSERT OR REPLACE INTO towns (id, name) VALUES (10, 'Aarau')",
        "replace into towns (name) values ('Aarau'), ('Chur'), ('Aarau') RETURNING id",
        "UPDATE OR REPLACE towns SET name = 'Aarau' WHERE name = 'Chur'",
        "INSERT OR REPLACE INTO towns (id, name) VALUES (1, 'Chur')",
        // From now on by a trigger.
        "CREATE TRIGGER heard AFTER INSERT ON news BEGIN INSERT OR REPLACE INTO towns (name) "
        "VALUES "
        "(NEW.town); END",
        "INSERT INTO news VALUES ('Aarau')"}) {
    SCOPED_TRACE(sql);
    const std::string before = "towns WHERE id = 1 AND name = 'Aarau' AND place IS NOT NULL";
    // Each statement runs twice: first undone, to see that the rollback restores what is kept
    // beside the table too, and then for good. Only the second run leaves the trigger in place for
    // the last statement.
    ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
    EXPECT_EQ(run(sql), 0);
    expect_sound();
    ASSERT_EQ(GX_connection_rollback_transaction(handle_), 0);
    EXPECT_EQ(count(before), 1);
    expect_sound();

    EXPECT_EQ(run(sql), 0);
    expect_sound();
    // Not each statement frees the id. The first moves Aarau to 10 and leaves 1 free, while the
    // fourth puts Chur under 1.
    if (count("towns WHERE id = 1") == 0) expect_free(1);
    // Brings back Aarau as 1 and Chur as 3 with Bern's place, since the next round expects the
    // table as it was at first.
    ASSERT_EQ(run("DELETE FROM towns WHERE name IN ('Aarau', 'Chur', 'Davos') OR id = 1"), 0);
    ASSERT_EQ(run("INSERT INTO towns (id, name, place) SELECT 1, 'Aarau', place FROM towns WHERE "
                  "name = 'Bern' UNION ALL SELECT 3, 'Chur', place FROM towns WHERE name = 'Bern'"),
              0);
    expect_sound();
  }
}

// The table itself says so: then rows that a stream inserts replace others, too.
TEST_F(Replace, IsHeardFromStreams) {
  make_towns("TEXT UNIQUE ON CONFLICT REPLACE");
  for (const int32_t buffered : {0, 1}) {
    SCOPED_TRACE(buffered);
    const char* columns[] = {"name", "size"};
    ASSERT_EQ(GX_stream_insert_table(stream_, "towns", 2, columns), 0);
    ASSERT_EQ(GX_stream_set_write_mode(stream_, buffered), 0);
    // Ten rows go in under two names, so each replaces the one before. With Bern three are left,
    // and the two new ones have the last size, 4.
    for (int32_t size = 0; size < 5; ++size)
      for (const char* town : {"Aarau", "Chur"}) {
        EXPECT_EQ(GX_stream_set_string(stream_, 1, town), 0);
        EXPECT_EQ(GX_stream_set_integer(stream_, 2, &size), 0);
        EXPECT_EQ(GX_stream_execute(stream_), 0);
      }
    ASSERT_EQ(GX_stream_close(stream_, 1), 0);
    EXPECT_EQ(count("towns"), 3);
    EXPECT_EQ(count("towns WHERE size = 4"), 2);
    expect_sound();
  }
  expect_free(1);
}

// A row takes the place of another one with its id, which an index could take for a second one.
TEST_F(Replace, KeepsOneEntryForAnId) {
  // The name may repeat here, so only ids clash. Arbon takes 1 from Aarau, then Bern moves from 2
  // to 3 in place of Chur, which leaves two rows.
  make_towns("TEXT", "ON CONFLICT REPLACE");
  for (const char* sql : {"INSERT INTO towns (id, name, place) SELECT 1, 'Arbon', place FROM towns "
                          "WHERE name = 'Bern'",
                          "UPDATE towns SET id = 3 WHERE id = 2"}) {
    EXPECT_EQ(run(sql), 0) << sql;
    expect_sound();
  }
  EXPECT_EQ(count("towns"), 2);
}

TEST_F(Replace, TakesImagesAlong) {
  ASSERT_EQ(run("CREATE UNIQUE INDEX names ON photos (name)"), 0);
  Picture picture(20, 10);
  picture.paint(1);
  ASSERT_EQ(write(Source(picture)), 0);
  ASSERT_EQ(write(Source(picture)), 0);
  // Gives the two rows the names 1 and 2. The new row 7 then clashes with the first by its name
  // and not by its id.
  ASSERT_EQ(run("UPDATE photos SET name = id"), 0);
  ASSERT_EQ(run("INSERT OR REPLACE INTO photos (id, name) VALUES (7, 1)"), 0);
  EXPECT_EQ(count("kob_rasters"), 1);
  // Under the same id, with the image that it had, and then without.
  ASSERT_EQ(run("REPLACE INTO photos SELECT * FROM photos WHERE id = 2"), 0);
  // The row is replaced by a copy of itself, so its image must not be thrown away with the old
  // row.
  EXPECT_EQ(count("kob_rasters"), 1);
  EXPECT_EQ(read(2).differences(picture), 0u);
  // The image is not among the columns named, so the new row has none, and the old one's raster
  // and tiles must go.
  ASSERT_EQ(run("REPLACE INTO photos (id, name) VALUES (2, 2)"), 0);
  EXPECT_EQ(count("kob_rasters"), 0);
  EXPECT_EQ(count("kob_raster_tiles"), 0);
}

}  // namespace
