// Real files have faults: shapes that cross themselves, that are damaged, or of kinds that nobody
// knows here; and applications write half characters. Only those values are lost, wherever the rows
// go.
#include <map>

#include "client/parquet/test_file.h"

namespace {

using kob::test::column;
using kob::testing::shape;
using kob::testing::text_of;

// By their numbers: the text of each row's area, or the status of getting it.
using Rows = std::map<int32_t, std::string>;

// Reads the same rows from a file, from the store copied out of it and from files written out of
// that store, and compares them as maps. A fault thus has to show up as the expected status at its
// own row, while the rows around it stay as they are.
class Faults : public kob::test::ParquetFile {
 protected:
  // What the stream has, from a file or a store.
  Rows read(GX_STREAM* stream) {
    // Keyed by the id in the first column, so the order in which rows come doesn't matter for the
    // comparison.
    Rows rows;
    int32_t status = 0;
    EXPECT_EQ(GX_stream_execute(stream), 0);
    // Any status but 0 ends the loop. The check behind it tells the true end from a failure
    // halfway, which would otherwise look like a shorter table.
    while (!(status = GX_stream_fetch(stream))) {
      int32_t n = 0;
      const auto area = shape();
      EXPECT_EQ(GX_stream_get_integer(stream, 1, &n), 0);
      // A value that can't be had puts its status where the text would be, so one comparison
      // covers both. The loop goes on, since the fault of one value must not end the stream.
      const int32_t got = GX_stream_get_shape(stream, 2, area.get());
      rows[n] = got ? std::to_string(got) : text_of(area);
    }
    EXPECT_EQ(status, GXE_STREAM_FINISHED);
    // Closed but not freed: callers prepare the next statement on the same stream.
    GX_stream_close(stream, 1);
    return rows;
  }
  // Opens and closes the file itself, so the record must name a file that is there and isn't open.
  Rows read_file() {
    EXPECT_EQ(GX_file_open(file_), 0);
    EXPECT_EQ(GX_stream_query_from_file(stream_, file_, 2, kNames), 0);
    const Rows rows = read(stream_);
    EXPECT_EQ(GX_file_close(file_), 0);
    return rows;
  }
  // The order counts: read() takes the id from column 1 and the area from column 2. Reading asks
  // for the first two names, writing for all three.
  static constexpr const char* kNames[] = {"id", "area", "text"};
};

TEST_F(Faults, CostOnlyTheValuesThatHaveThem) {
  // The statuses as read() writes them into its map.
  const std::string bad = std::to_string(GXE_INVALID_COLUMN_VALUE),
                    none = std::to_string(GXE_NULL_VALUE);
  // Four rows are bad: 3, 4, 5 and 7. The copy below has to report just this number, and row 3 as
  // the first. Row 8 is an ordinary null and doesn't count as a fault. Row 2 is not lost either:
  // it comes as two triangles that meet in (12 2).
  const Rows expected = {
      {1, "POLYGON ((1 1, 5 1, 5 5, 1 5, 1 1))"},
      {2, "MULTIPOLYGON (((12 2, 10 4, 10 0, 12 2)), ((14 0, 14 4, 12 2, 14 0)))"},
      {3, bad},  // a vertex that is no number
      {4, bad},  // a collection
      {5, bad},  // cut off
      {6, "nil"},
      {7, bad},  // without area
      {8, none},
      {9, "POLYGON ((20 1, 24 1, 24 5, 20 5, 20 1))"}};
  use(testdata("faults.parquet"));
  EXPECT_EQ(read_file(), expected);

  // Into a store. The first fault is told.
  const std::string store = folder_.file("areas.mapvault");
  // Has the store written to disk, where the connection below opens it by its path.
  ASSERT_EQ(GX_fileinfo_add_metadata_pair(file_, u"USE_IN_MEMORY_CACHE", u"false"), 0);
  // The copy returns 0 in spite of the faults, so what it writes to stderr is the only sign of
  // them.
  testing::internal::CaptureStderr();
  EXPECT_EQ(
      GX_fileinfo_copy_to_mmvl(file_, std::u16string(store.begin(), store.end()).c_str(), u"areas"),
      0);
  const std::string told = testing::internal::GetCapturedStderr();
  EXPECT_NE(told.find("4 values"), told.npos) << told;
  EXPECT_NE(told.find("row 3, area: "), told.npos) << told;
  // A store keeps nothing of a faulty value but a null. Rows 3, 4, 5 and 7 thus change from the
  // bad status to the one of row 8, and the others stay.
  Rows in_store = expected;
  for (auto& [n, area] : in_store)
    if (area == bad) area = none;
  GX_ERROR_A error{};
  GX_CONNECTION* connection = nullptr;
  GX_STREAM* stream = nullptr;
  ASSERT_EQ(GX_connection_create(nullptr, ("kob:sqlite:" + store).c_str(), nullptr, nullptr,
                                 nullptr, &error, &connection),
            0);
  ASSERT_EQ(GX_stream_create(connection, &stream), 0);
  ASSERT_EQ(GX_stream_prepare_sql(stream, "SELECT id, area FROM areas"), 0);
  EXPECT_EQ(read(stream), in_store);

  // Out of the store into files, with half a character in one row.
  for (const int32_t type : {GX_FILEINFO_OBJECT_TYPE_PARQUET, GX_FILEINFO_OBJECT_TYPE_EXPORT_FMT}) {
    SCOPED_TRACE(type);
    // The layer comes from the store, so the new file and the shapes that are read below share one
    // coordinate reference.
    GX_LAYERINFO* layer = nullptr;
    ASSERT_EQ(GX_layerinfo_create(nullptr, &layer), 0);
    ASSERT_EQ(GX_layer_get_info(connection, "areas", "area", layer), 0);
    GX_fileinfo_free(file_);
    // Null until the new record is made, so that an assertion that fails in between leaves no
    // pointer to the freed one.
    file_ = nullptr;
    ASSERT_EQ(GX_fileinfo_create(&file_), 0);
    // Named by the number of its type, so that the two rounds write two files.
    ASSERT_EQ(GX_fileinfo_set_name(file_, folder_.file(std::to_string(type)).c_str()), 0);
    ASSERT_EQ(GX_fileinfo_set_type(file_, type, ""), 0);
    ASSERT_EQ(GX_fileinfo_set_layerinfo(file_, layer), 0);
    const GX_COLUMN_DEF_A columns[] = {column("id", GX_INT32_TYPE), column("area", GX_SHAPE_TYPE),
                                       column("text", GX_CLOB_TYPE)};
    ASSERT_EQ(GX_file_create(file_, 3, columns), 0);
    ASSERT_EQ(GX_stream_insert_into_file(stream_, file_, 3, kNames), 0);
    // Two streams are at work: this one reads the store while stream_ writes the file row by row.
    ASSERT_EQ(GX_stream_prepare_sql(stream, "SELECT id, area FROM areas"), 0);
    ASSERT_EQ(GX_stream_execute(stream), 0);
    constexpr int32_t kRefused = 2;
    while (GX_stream_fetch(stream) == 0) {
      int32_t n = 0;
      const auto area = shape(nullptr, layer->coordref);
      EXPECT_EQ(GX_stream_get_integer(stream, 1, &n), 0);
      const bool has_area = GX_stream_get_shape(stream, 2, area.get()) == 0;
      // 0xD83C is the first half of a pair, and the null behind it is no second half. The other
      // rows get "ab".
      WChar text[] = {u'a', static_cast<WChar>(n == kRefused ? 0xD83C : u'b'), 0};
      // The length is in bytes: two characters of two bytes, without the null at the end.
      const GX_CLOB_INFO object = {4, reinterpret_cast<char*>(text)};
      EXPECT_EQ(GX_stream_set_integer(stream_, 1, &n), 0);
      EXPECT_EQ(GX_stream_set_shape(stream_, 2, has_area ? area.get() : nullptr), 0);
      // Binding takes the half character without complaint; it is found when the row is executed.
      EXPECT_EQ(GX_stream_set_clobW(stream_, 3, &object), 0);
      // Only row 2 is refused. Rows 3 to 9 go through the same stream after it and must still be
      // written.
      EXPECT_EQ(GX_stream_execute(stream_), n == kRefused ? GXE_CODEPAGE_CONVERSION : 0);
    }
    GX_stream_close(stream, 1);
    GX_stream_close(stream_, 1);
    GX_layerinfo_free(layer);
    EXPECT_EQ(GX_file_close(file_), 0);
    // The refused row is missing as a whole, not just its text, so eight of nine rows come back.
    Rows in_file = in_store;
    in_file.erase(kRefused);
    EXPECT_EQ(read_file(), in_file);
  }
  GX_stream_free(stream);
  GX_connection_free(connection);
}

TEST_F(Faults, CostOnlyThePointsThatHaveThem) {
  use(testdata("odd_points.parquet"));
  const std::string bad = std::to_string(GXE_INVALID_COLUMN_VALUE);
  // Row 2 alone gives the status. The empty point of row 3 is a value like others, and row 4 shows
  // that reading goes on behind the fault.
  EXPECT_EQ(read_file(), (Rows{{1, "POINT (1 2)"}, {2, bad}, {3, "nil"}, {4, "POINT (1 2)"}}));
}

// The file lists "Point" and "Point Z". The store is one of points as the first one is.
TEST_F(Faults, TakeNoHeightsAndMeasuresFromShapes) {
  use(testdata("heights.parquet"));
  query({"a"});
  // Rows come in the order of the file, and each keeps its own dimensions when the file is read
  // directly.
  for (const char* const text : {"POINT (1 2)", "POINT Z (3 4 5)", "POINT M (5 6 7)"}) {
    const auto point = shape();
    ASSERT_EQ(GX_stream_fetch(stream_), 0);
    EXPECT_EQ(GX_stream_get_shape(stream_, 1, point.get()), 0);
    EXPECT_EQ(text_of(point), text);
  }
  GX_stream_close(stream_, 1);
  ASSERT_EQ(GX_file_close(file_), 0);
  testing::internal::CaptureStderr();
  // Only the first row fits a store of plain points. The other two are left out as whole shapes,
  // not stripped of their height or measure, which gives the count of 2 and row 2 as the first one
  // told.
  EXPECT_EQ(text_of(copied_shape("a")), "POINT (1 2)");
  const std::string told = testing::internal::GetCapturedStderr();
  EXPECT_NE(told.find("2 shapes are left out"), told.npos) << told;
  EXPECT_NE(told.find("row 2"), told.npos) << told;
}

TEST_F(Faults, AreTextsAndDaysThatEndNowhere) {
  use(testdata("limits.parquet"));
  query({"t", "ts", "d", "z"});
  constexpr int32_t kBad = GXE_INVALID_COLUMN_VALUE, kNull = GXE_NULL_VALUE;
  // One line for each row, with the status for t, ts, d and z. Four bad values in the first, one
  // in the second and one in the fourth make the 6 that the copy reports; the nulls of the third
  // don't count.
  const int32_t rows[][4] = {
      {kBad, kBad, kBad, kBad}, {0, 0, kBad, 0}, {kNull, kNull, kNull, kNull}, {0, 0, 0, kBad}};
  GX_DBTIMESTAMPTZINFO* moment = nullptr;
  ASSERT_EQ(GX_timestamptzinfo_create(&moment), 0);
  for (const auto& expected : rows) {
    // The distance from the start of the array is the index of the row, from 0.
    SCOPED_TRACE(&expected - rows);
    // Room for nine characters and the null, which the texts of the file must not exceed.
    WChar text[10];
    double day = 0;
    ASSERT_EQ(GX_stream_fetch(stream_), 0);
    EXPECT_EQ(GX_stream_get_nstring(stream_, 1, text), expected[0]);
    EXPECT_EQ(GX_stream_get_oledate(stream_, 2, &day), expected[1]);
    // May write over the day of the call before, as only the statuses are compared.
    EXPECT_EQ(GX_stream_get_oledate(stream_, 3, &day), expected[2]);
    EXPECT_EQ(GX_stream_get_timestamptz(stream_, 4, moment), expected[3]);
  }
  GX_timestamptzinfo_free(moment);
  EXPECT_EQ(GX_stream_fetch(stream_), GXE_STREAM_FINISHED);
  GX_stream_close(stream_, 1);
  ASSERT_EQ(GX_file_close(file_), 0);
  ASSERT_EQ(GX_fileinfo_add_metadata_pair(file_, u"USE_IN_MEMORY_CACHE", u"false"), 0);
  const std::string store = folder_.file("limits");
  testing::internal::CaptureStderr();
  EXPECT_EQ(
      GX_fileinfo_copy_to_mmvl(file_, std::u16string(store.begin(), store.end()).c_str(), u"t"), 0);
  const std::string told = testing::internal::GetCapturedStderr();
  EXPECT_NE(told.find("6 values"), told.npos) << told;
  EXPECT_NE(told.find("row 1, t: "), told.npos) << told;
}

// A null for a column that allows none costs its row, and the stream can be used on. Both types of
// files must keep to this.
TEST_F(Faults, AreNullsWhereNoneIsAllowed) {
  for (const int32_t type : {GX_FILEINFO_OBJECT_TYPE_PARQUET, GX_FILEINFO_OBJECT_TYPE_EXPORT_FMT}) {
    SCOPED_TRACE(type);
    GX_fileinfo_free(file_);
    file_ = nullptr;
    ASSERT_EQ(GX_fileinfo_create(&file_), 0);
    ASSERT_EQ(GX_fileinfo_set_name(file_, folder_.file(std::to_string(type)).c_str()), 0);
    ASSERT_EQ(GX_fileinfo_set_type(file_, type, ""), 0);
    // The columns are n, text but the names below are text, n. Parameters follow the names, so
    // parameter 1 is the text and 2 is n.
    GX_COLUMN_DEF_A columns[] = {column("n", GX_INT32_TYPE), column("text", GX_NSTRING_TYPE, 5)};
    columns[0].nulls_allowed = 0;
    const char* names[] = {"text", "n"};
    ASSERT_EQ(GX_file_create(file_, 2, columns), 0);
    // Gives the status of the execution. Binding the null succeeds even for n; the rule is checked
    // when the row is complete.
    const auto write = [&](const int32_t* n) {
      EXPECT_EQ(GX_stream_set_nstring(stream_, 1, nullptr), 0);
      EXPECT_EQ(GX_stream_set_integer(stream_, 2, n), 0);
      return GX_stream_execute(stream_);
    };
    const int32_t first = 1, last = 2;
    ASSERT_EQ(GX_stream_insert_into_file(stream_, file_, 2, names), 0);
    EXPECT_EQ(write(&first), 0);
    EXPECT_EQ(write(nullptr), GXE_INVALID_COLUMN_VALUE);
    GX_ERROR_A error{};
    EXPECT_EQ(GX_stream_get_ext_error(stream_, &error), 0);
    EXPECT_STREQ(error.err_msg2, "n must not be null");
    // The refused row must leave nothing behind that spoils the next one.
    EXPECT_EQ(write(&last), 0);
    GX_stream_close(stream_, 1);
    // A column that is left out is no other case.
    ASSERT_EQ(GX_stream_insert_into_file(stream_, file_, 1, names), 0);
    EXPECT_EQ(GX_stream_set_nstring(stream_, 1, u"a"), 0);
    // Without n among the names its value would be null, so even a row whose text is there is
    // refused.
    EXPECT_EQ(GX_stream_execute(stream_), GXE_INVALID_COLUMN_VALUE);
    GX_stream_close(stream_, 1);
    ASSERT_EQ(GX_file_close(file_), 0);
    query({"n"});
    // Just the two accepted rows are in the file, in the order of writing; neither refused one
    // left a trace.
    for (const int32_t n : {first, last}) {
      int32_t got = 0;
      ASSERT_EQ(GX_stream_fetch(stream_), 0);
      EXPECT_EQ(GX_stream_get_integer(stream_, 1, &got), 0);
      EXPECT_EQ(got, n);
    }
    EXPECT_EQ(GX_stream_fetch(stream_), GXE_STREAM_FINISHED);
    GX_stream_close(stream_, 1);
    ASSERT_EQ(GX_file_close(file_), 0);
  }
}

}  // namespace
