// Whoever outgrows a SQLite file takes his tables along: layers by an export file, images as they
// are read.
#include <utility>

#include "kob/file.h"
#include "tests/support/raster_table.h"
#include "tests/support/test_shape.h"

namespace {

using kob::test::Picture;
using kob::test::Source;
using kob::testing::shape;

// Holds two databases open at once: handle_ and stream_ from the base class for the PostgreSQL
// store, other_ and other_stream_ for a SQLite file at path_. The helpers work on handle_ and
// stream_, so a test turns them to the other database by swapping both pairs with change_store.
// Rows go from stream to stream through copy, and a layer takes the way through an export file in
// between. Tests that swap do it twice, so that at their end TearDown finds both pairs where they
// belong.
class PostgresqlCopy : public kob::test::RasterTable {
 protected:
  void SetUp() override {
    // A fatal failure in the base SetUp returns from that function alone; the macro ends this one
    // as well, before it builds on a store that isn't there.
    ASSERT_NO_FATAL_FAILURE(RasterTable::SetUp());
    GX_ERROR_A error{};
    ASSERT_EQ(GX_connection_create(nullptr, ("kob:sqlite:" + path_).c_str(), nullptr, nullptr,
                                   nullptr, &error, &other_),
              0);
    ASSERT_EQ(GX_stream_create(other_, &other_stream_), 0);
    ASSERT_EQ(GX_fileinfo_create(&file_), 0);
    ASSERT_EQ(GX_fileinfo_set_name(file_, folder_.file("places").c_str()), 0);
    ASSERT_EQ(GX_fileinfo_set_type(file_, GX_FILEINFO_OBJECT_TYPE_EXPORT_FMT, ""), 0);
    ASSERT_EQ(GX_layerinfo_create(plane_.get(), &layer_), 0);
  }
  void TearDown() override {
    GX_layerinfo_free(layer_);
    GX_fileinfo_free(file_);
    GX_stream_free(other_stream_);
    GX_connection_free(other_);
    RasterTable::TearDown();
  }
  // From the new database to the old one, and back.
  void change_store() {
    // A stream belongs to its connection, so both pairs change together. Otherwise a table made
    // through handle_ would be missing where stream_ looks for it.
    std::swap(handle_, other_);
    std::swap(stream_, other_stream_);
  }
  void make_layer() {
    // The table starts without a shape. GX_layer_create adds that column from layer_, which needs
    // its column name and shape types before this is called.
    ASSERT_EQ(run("CREATE TABLE places (name varchar(20))"), 0);
    ASSERT_EQ(GX_layer_create(handle_, layer_, 0, 0), 0);
  }
  // All rows of one stream into another.
  void copy(GX_STREAM* from, GX_STREAM* to) {
    // The caller has prepared both streams, with the name as column 1 and the shape as column 2.
    // One shape object is filled anew for each row.
    GX_SHAPE* found = nullptr;
    ASSERT_EQ(GX_shape_create(plane_.get(), &found), 0);
    char name[21];
    int32_t status = GX_stream_execute(from);
    // A failed execute skips the loop and a failed fetch ends it. In both cases status keeps the
    // error, and the check below sees that it isn't the regular end of the rows.
    while (!status && !(status = GX_stream_fetch(from))) {
      ASSERT_EQ(GX_stream_get_string(from, 1, name), 0);
      ASSERT_EQ(GX_stream_get_shape(from, 2, found), 0);
      ASSERT_EQ(GX_stream_set_string(to, 1, name), 0);
      ASSERT_EQ(GX_stream_set_shape(to, 2, found), 0);
      ASSERT_EQ(GX_stream_execute(to), 0);
    }
    EXPECT_EQ(status, GXE_STREAM_FINISHED);
    GX_shape_free(found);
    ASSERT_EQ(GX_stream_close(from, 1), 0);
    ASSERT_EQ(GX_stream_close(to, 1), 0);
  }

  const char* const columns_[2] = {"name", "shape"};
  const decltype(kob::testing::coordref(1000)) plane_ = kob::testing::coordref(1000);
  GX_CONNECTION* other_ = nullptr;
  GX_STREAM* other_stream_ = nullptr;
  GX_FILEINFO* file_ = nullptr;
  GX_LAYERINFO* layer_ = nullptr;
};

TEST_F(PostgresqlCopy, OfASqliteStoreHasItsLayersAndImages) {
  ASSERT_EQ(GX_layerinfo_set_spatial_column(layer_, "places", "shape"), 0);
  ASSERT_EQ(GX_layerinfo_set_shape_types(layer_, GX_AREA_TYPE_MASK), 0);
  Picture picture(300, 200, 3);
  picture.paint(1);

  change_store();
  make_layer();
  const auto area =
      shape("POLYGON ((0 0, 9.125 0, 9 9, 0 9, 0 0), (1 1, 1 2, 2 2, 1 1))", plane_.get());
  ASSERT_EQ(GX_stream_insert_table(stream_, "places", 2, columns_), 0);
  ASSERT_EQ(GX_stream_set_string(stream_, 1, "Zürich"), 0);
  ASSERT_EQ(GX_stream_set_shape(stream_, 2, area.get()), 0);
  ASSERT_EQ(GX_stream_execute(stream_), 0);
  ASSERT_EQ(GX_stream_close(stream_, 1), 0);
  // The table and its raster column are made for the SQLite store here; on the PostgreSQL side the
  // test writes its image without making them.
  ASSERT_EQ(run("CREATE TABLE photos (id integer primary key)"), 0);
  GX_RASCOLINFO* column = nullptr;
  ASSERT_EQ(GX_rascolinfo_create(&column), 0);
  ASSERT_EQ(GX_rascolinfo_set_raster_column(column, "photos", "image"), 0);
  ASSERT_EQ(GX_rastercolumn_create(handle_, column), 0);
  GX_rascolinfo_free(column);
  ASSERT_EQ(write(Source(picture)), 0) << why_;

  // Out of the old store ...
  GX_COLUMN_DEF_A definitions[2]{{"name", GX_STRING_TYPE, 20, 0, 1, 0},
                                 {"shape", GX_SHAPE_TYPE, 0, 0, 1, 0}};
  ASSERT_EQ(GX_fileinfo_set_layerinfo(file_, layer_), 0);
  ASSERT_EQ(GX_file_create(file_, 2, definitions), 0);
  // A stream has one statement at a time, and the SQLite one is needed for the SELECT, so the
  // PostgreSQL stream writes the file. On the way back the SQLite stream reads the file while the
  // PostgreSQL one inserts.
  ASSERT_EQ(GX_stream_insert_into_file(other_stream_, file_, 2, columns_), 0);
  ASSERT_EQ(GX_stream_prepare_sql(stream_, "SELECT name, shape FROM places"), 0);
  copy(stream_, other_stream_);
  // The same file_ is opened again for reading further down, so the writing has to be finished
  // here.
  ASSERT_EQ(GX_file_close(file_), 0);
  // This has to come before the swap, while read still asks the SQLite store.
  const Picture image = read(1);

  // ... into the new one.
  change_store();
  make_layer();
  ASSERT_EQ(write(Source(image)), 0) << why_;
  // Compared with the painted picture and not with the copy in between, so that a loss in either
  // store would show.
  EXPECT_EQ(read(1).differences(picture), 0u);
  ASSERT_EQ(GX_file_open(file_), 0);
  ASSERT_EQ(GX_stream_query_from_file(other_stream_, file_, 2, columns_), 0);
  ASSERT_EQ(GX_stream_insert_table(stream_, "places", 2, columns_), 0);
  copy(other_stream_, stream_);
  ASSERT_EQ(GX_file_close(file_), 0);
  // PostGIS writes the vertices in their stored order, so this also checks the hole and the
  // direction of both rings. 9.125 is exact in binary and can be compared as text.
  EXPECT_EQ(store_.psql("SELECT name, ST_AsText(shape) FROM places"),
            "Zürich|POLYGON((0 0,9.125 0,9 9,0 9,0 0),(1 1,1 2,2 2,1 1))");
}

// What rows get that leave a column out, in the words of the other database.
TEST_F(PostgresqlCopy, DefaultsMeanTheSameInASqliteStore) {
  ASSERT_EQ(
      run("CREATE TABLE towns (id int, a text NOT NULL DEFAULT '', b bytea DEFAULT '\\x00ff', c "
          "timestamp DEFAULT now(), d date DEFAULT now(), e text DEFAULT ('x'::text || 'y'::text), "
          "f "
          "boolean DEFAULT true, g timestamptz DEFAULT now())"),
      0);
  GX_TABLE_METADATA* towns = nullptr;
  ASSERT_EQ(GX_table_metadata_create(&towns), 0);
  ASSERT_EQ(GX_table_metadata_get(handle_, "towns", GX_TABLE_METADATA_ALL, towns), 0);
  ASSERT_EQ(GX_table_metadata_set_name(towns, "towns"), 0);
  change_store();
  EXPECT_EQ(GX_table_create_with_metadata(handle_, towns, nullptr), 0);
  GX_table_metadata_free(towns);
  ASSERT_EQ(run("INSERT INTO towns (id) VALUES (1)"), 0);
  // The row was inserted with its id alone, so all the other columns hold their defaults. c and d
  // are Julian day numbers here: 0.1 leaves c about 2.4 hours, while d has lost its time of day
  // and gets two days.
  for (const char* condition :
       {"a = ''", "b = x'00ff'", "abs(c - julianday('now')) < 0.1", "abs(d - julianday('now')) < 2",
        "e = 'xy'", "f = 1", "g IS NOT NULL"})
    EXPECT_EQ(number("SELECT count(*) FROM towns WHERE " + std::string(condition)), 1) << condition;
  change_store();
}

// SQLite looks at a default only with the rows that need it, and each of them would be refused.
TEST_F(PostgresqlCopy, ADefaultThatSqliteCannotComputeIsRefused) {
  ASSERT_EQ(run("CREATE TABLE towns (id int, a uuid DEFAULT gen_random_uuid())"), 0);
  GX_TABLE_METADATA* towns = nullptr;
  ASSERT_EQ(GX_table_metadata_create(&towns), 0);
  ASSERT_EQ(GX_table_metadata_get(handle_, "towns", GX_TABLE_METADATA_ALL, towns), 0);
  ASSERT_EQ(GX_table_metadata_set_name(towns, "towns"), 0);
  // This goes to other_ without a swap, so the error is also read from that connection. The
  // refusal has to come with the creation, before there is a row.
  EXPECT_EQ(GX_table_create_with_metadata(other_, towns, nullptr), GXE_DBMS_ERROR);
  GX_table_metadata_free(towns);
  GX_ERROR_A error{};
  EXPECT_EQ(GX_connection_get_ext_error(other_, &error), 0);
  EXPECT_STREQ(error.err_msg1, "no such function: gen_random_uuid");
}

// Tables have it for what ends never, and "23:59:59.999999" for the end of a day.
TEST_F(PostgresqlCopy, TheLastMomentStaysTheLast) {
  ASSERT_EQ(run("CREATE TABLE terms (t timestamp, h time, z timestamptz)"), 0);
  ASSERT_EQ(run("INSERT INTO terms VALUES ('9999-12-31 23:59:59.999999', '23:59:59.999999', "
                "'9999-12-31 23:59:59.999999+00')"),
            0);
  const char* columns[] = {"t", "h", "z"};
  // The table names are passed as pointers to non-const char, which a string literal can't become,
  // hence the array of its own.
  char name[] = "terms", *tables[] = {name};
  const GX_SQL_CONSTRUCT_A from{1, tables, nullptr};
  ASSERT_EQ(GX_stream_query(stream_, 3, columns, &from), 0);
  ASSERT_EQ(GX_stream_execute(stream_), 0);
  ASSERT_EQ(GX_stream_fetch(stream_), 0);
  double moment = 0, time = 0;
  GX_DBTIMESTAMPTZINFO* zoned = nullptr;
  ASSERT_EQ(GX_timestamptzinfo_create(&zoned), 0);
  // Near day 2958465, which is 9999-12-31, a double counts days in steps of about 40 microseconds.
  // One microsecond before midnight would round to 2958466, the first day of the year 10000, so
  // the conversion has to stay below that.
  ASSERT_EQ(GX_stream_get_oledate(stream_, 1, &moment), 0);
  ASSERT_EQ(GX_stream_get_oledate(stream_, 2, &time), 0);
  ASSERT_EQ(GX_stream_get_timestamptz(stream_, 3, zoned), 0);
  GX_TM parts{};
  // Rounding up would show here as hour 24 or 0.
  EXPECT_EQ(GX_stream_get_date(stream_, 2, &parts), 0);
  EXPECT_EQ(parts.tm_hour, 23);

  change_store();
  ASSERT_EQ(run("CREATE TABLE terms (t realdate, h realdate(-4), z timestamptz)"), 0);
  ASSERT_EQ(GX_stream_insert_table(stream_, "terms", 3, columns), 0);
  ASSERT_EQ(GX_stream_set_oledate(stream_, 1, &moment), 0);
  ASSERT_EQ(GX_stream_set_oledate(stream_, 2, &time), 0);
  ASSERT_EQ(GX_stream_set_timestamptz(stream_, 3, zoned), 0);
  EXPECT_EQ(GX_stream_execute(stream_), 0);
  ASSERT_EQ(GX_stream_close(stream_, 1), 0);
  GX_timestamptzinfo_free(zoned);
  // %f has three decimals, hence .999. The year is part of the comparison because a moment that
  // slipped over midnight would leave 9999.
  EXPECT_EQ(number("SELECT count(*) FROM terms WHERE strftime('%Y %H:%M:%f', t) = '9999 "
                   "23:59:59.999' AND strftime('%H:%M:%f', h) = '23:59:59.999' AND z LIKE "
                   "'9999-12-31T23:59:59%'"),
            1);
  change_store();
}

}  // namespace
