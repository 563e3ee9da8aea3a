// A Parquet file in a test, and a store to go with it. What lies in testdata was written by another
// program:
//
//   points         GeoParquet in EPSG:2056
//   lines          Parquet's own type for shapes, without a system
//   srid           the same, with "srid:2056"
//   system_by_key  the same, with "projjson:system", an entry of the metadata that has EPSG:2056
//   any_system     GeoParquet whose metadata are 600 characters: "{}" and blanks
//   arrow          an encoding of shapes that we don't read
//   faults         areas, of which some are none
//   odd_points     one of each byte order, one that is too far off, and an empty one
//   latin1         two towns, of which Zürich is no UTF-8
//   heights        points without and with heights, and one with a measure, which its list lacks
//   limits         a NUL character, infinity, and a day of the year 500,000
//   inner_error    a variant whose parts have wrong names: DuckDB ends with a fault of its own
//   variants       34, {"b":"iceberg"}, true and none
//   types          numbers, lists and moments; the footer says that there are 0 rows, and there are
//   6
#ifndef KOB_CLIENT_PARQUET_TEST_FILE_H_
#define KOB_CLIENT_PARQUET_TEST_FILE_H_

#include <cstring>

#include "tests/support/store.h"
#include "tests/support/test_shape.h"

namespace kob::test {

class ParquetFile : public Store {
 protected:
  void SetUp() override {
    Store::SetUp();
    use(folder_.file(kName));
  }
  void TearDown() override {
    Store::TearDown();
    GX_fileinfo_free(file_);
  }
  void use(const std::string& name) {
    GX_fileinfo_free(file_);
    file_ = nullptr;
    ASSERT_EQ(GX_fileinfo_create(&file_), 0);
    ASSERT_EQ(GX_fileinfo_set_name(file_, name.c_str()), 0);
    ASSERT_EQ(GX_fileinfo_set_type(file_, GX_FILEINFO_OBJECT_TYPE_PARQUET, ""), 0);
  }
  void query(std::initializer_list<const char*> columns) {
    ASSERT_EQ(GX_file_open(file_), 0);
    ASSERT_EQ(GX_stream_query_from_file(stream_, file_, static_cast<int16_t>(columns.size()),
                                        columns.begin()),
              0);
    ASSERT_EQ(GX_stream_execute(stream_), 0);
  }
  // The first shape of a store that is made from the file.
  testing::Shape copied_shape(const char* column) {
    auto shape = testing::shape();
    GX_CONNECTION* store = nullptr;
    GX_STREAM* rows = nullptr;
    GX_ERROR_A error{};
    EXPECT_EQ(GX_fileinfo_add_metadata_pair(file_, u"USE_IN_MEMORY_CACHE", u"true"), 0);
    EXPECT_EQ(GX_fileinfo_copy_to_mmvl(file_, u"copied", u"t"), 0);
    EXPECT_EQ(GX_connection_create(nullptr, "kob:sqlite:file:/copied.mapvault?vfs=memdb", nullptr,
                                   nullptr, nullptr, &error, &store),
              0);
    EXPECT_EQ(GX_stream_create(store, &rows), 0);
    EXPECT_EQ(GX_stream_prepare_sql(rows, (std::string("SELECT ") + column + " FROM t").c_str()),
              0);
    EXPECT_EQ(GX_stream_execute(rows), 0);
    EXPECT_EQ(GX_stream_fetch(rows), 0);
    EXPECT_EQ(GX_stream_get_shape(rows, 1, shape.get()), 0);
    GX_stream_free(rows);
    GX_connection_free(store);
    return shape;
  }
  static std::string testdata(const char* name) { return std::string(KOB_TESTDATA "/") + name; }

  static constexpr char kName[] = "odd [name] o'b*.parquet";
  // The plug-in is found beside the library, whatever home another product has.
  const ScopedVariable home_{"DUZEDAR", "/nowhere"};
  GX_FILEINFO* file_ = nullptr;
};

inline GX_COLUMN_DEF_A column(const char* name, int32_t type, int32_t size = 0,
                              int16_t row_id_type = 0) {
  GX_COLUMN_DEF_A column{};
  std::strncpy(column.column_name, name, sizeof column.column_name - 1);
  column.kob_type = type;
  column.size = size;
  column.nulls_allowed = 1;
  column.row_id_type = row_id_type;
  return column;
}

}  // namespace kob::test

#endif  // KOB_CLIENT_PARQUET_TEST_FILE_H_
