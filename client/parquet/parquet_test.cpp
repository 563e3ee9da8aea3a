// Parquet files go both ways through the calls of libkob.so.
#include <sys/stat.h>

#include <algorithm>
#include <cmath>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <utility>

#include "base/projection/ku.h"
#include "client/parquet/test_file.h"

namespace {

using kob::test::column;
using kob::testing::shape;
using kob::testing::text_of;
using Parquet = kob::test::ParquetFile;

// Drives Parquet files through the public GX calls. Many tests create a file, define an insert
// stream on it, set and execute row by row, close the stream and then the file, and query the rows
// back to compare them; others read prepared files from testdata. They share the fixture's file_
// and stream_, with use() to turn to another file and query() to select columns. Some look into
// the raw bytes to see what other programs would get, or change them to provoke a failure.
TEST_F(Parquet, KeepsWhatATableHas) {
  const GX_COLUMN_DEF_A columns[] = {
      column("small", GX_INT16_TYPE),  column("large", GX_INT64_TYPE),
      column("real", GX_FLOAT64_TYPE), column("name \"x\"", GX_NSTRING_TYPE, 20),
      column("day", GX_DATE_TYPE),     column("uuid", GX_UUID_TYPE, 38),
      column("bytes", GX_BLOB_TYPE),   column("note", GX_NCLOB_TYPE),
      column("way", GX_SHAPE_TYPE)};
  const char* names[std::size(columns)];
  for (size_t i = 0; i < std::size(columns); ++i) names[i] = columns[i].column_name;
  const auto reference = kob::testing::coordref(1000, 32632);
  GX_LAYERINFO* layer = nullptr;
  ASSERT_EQ(GX_layerinfo_create(reference.get(), &layer), 0);
  ASSERT_EQ(GX_layerinfo_set_shape_types(
                layer, GX_LINE_TYPE_MASK | GX_SIMPLE_LINE_TYPE_MASK | GX_MULTIPART_TYPE_MASK),
            0);
  ASSERT_EQ(GX_layerinfo_set_3D(layer, 1), 0);
  layer->eflags |= GX_HIGH_PRECISION_MASK;
  ASSERT_EQ(GX_fileinfo_set_layerinfo(file_, layer), 0);
  GX_layerinfo_free(layer);

  ASSERT_EQ(GX_file_create(file_, std::size(columns), columns), 0);
  ASSERT_EQ(GX_stream_insert_into_file(stream_, file_, std::size(columns), names), 0);
  const auto line = shape("LINESTRING Z (1 1 5, 2 2 6, 3 1 7)", reference.get());
  constexpr int kRows = 5000;  // more than one chunk
  for (int32_t n = 0; n < kRows; ++n) {
    // Odd rows have null in each column but large, so values and nulls alternate while large still
    // tells which row was read.
    const bool is_empty = n % 2;
    const int16_t small = -7;
    const int64_t large = (int64_t{1} << 40) + n;
    // A quarter of a day is exactly 6 hours, a whole number of microseconds, so the day may be
    // compared for equality after reading.
    const double real = n / 3.0, day = 40000.25 + n;
    WChar note[] = u"Ω🎈";
    // The length has to be given because the bytes begin with a zero. Five leaves out the
    // literal's own terminator.
    const GX_BLOB_INFO bytes = {5, const_cast<char*>("\0\1\2\3\4")};
    // The length is in bytes: Ω takes one UTF-16 unit and the balloon two, which makes 3 units of
    // 2 bytes.
    const GX_NCLOB_INFO text = {6, note};
    const int32_t set[] = {
        GX_stream_set_smallint(stream_, 1, is_empty ? nullptr : &small),
        GX_stream_set_int64(stream_, 2, &large),
        GX_stream_set_double(stream_, 3, is_empty ? nullptr : &real),
        GX_stream_set_nstring(stream_, 4, is_empty ? nullptr : u"東京"),
        GX_stream_set_oledate(stream_, 5, is_empty ? nullptr : &day),
        GX_stream_set_uuid(stream_, 6,
                           is_empty ? nullptr : "{00112233-4455-6677-8899-AABBCCDDEEFF}"),
        GX_stream_set_blob(stream_, 7, is_empty ? nullptr : &bytes),
        GX_stream_set_nclob(stream_, 8, is_empty ? nullptr : &text),
        GX_stream_set_shape(stream_, 9, is_empty ? nullptr : line.get())};
    // status refers to the element itself, so &status - set is the index of the failed call, one
    // less than its column number.
    for (const int32_t& status : set) ASSERT_EQ(status, 0) << &status - set;
    ASSERT_EQ(GX_stream_execute(stream_), 0);
  }
  ASSERT_EQ(GX_stream_close(stream_, 1), 0);
  ASSERT_EQ(GX_file_close(file_), 0);
  // The name is taken now, so a second create has to refuse it rather than write over the rows.
  EXPECT_EQ(GX_file_create(file_, std::size(columns), columns), GXE_EXTERNAL_FILE_EXISTS);
  // Nothing lies beside it.
  int found = 0;
  for (const auto& entry : std::filesystem::directory_iterator(folder_.path()))
    found += entry.path().string().find("parquet") != std::string::npos;
  EXPECT_EQ(found, 1);

  use(folder_.file(kName));
  query({"small", "large", "real", "name \"x\"", "day", "uuid", "bytes", "note", "way"});
  int64_t count = 0, size = 0;
  EXPECT_EQ(GX_file_get_row_count(file_, &count), 0);
  EXPECT_EQ(count, kRows);
  EXPECT_EQ(GX_file_get_data_size(file_, &size), 0);
  // 8 * 5000 = 40000 bytes is what the 64-bit numbers of large would take alone, before
  // compression.
  EXPECT_GT(size, 8 * kRows);
  EXPECT_TRUE(GX_layerinfo_is_3D(&file_->layer));
  EXPECT_EQ(file_->layer.coordref->id, 32632);
  for (int32_t n = 0; n < kRows; ++n) {
    ASSERT_EQ(GX_stream_fetch(stream_), 0) << n;
    int64_t large = 0;
    int16_t small = 0;
    ASSERT_EQ(GX_stream_get_int64(stream_, 2, &large), 0);
    ASSERT_EQ(large, (int64_t{1} << 40) + n);
    ASSERT_EQ(GX_stream_get_smallint(stream_, 1, &small), n % 2 ? GXE_NULL_VALUE : 0);
    // The other columns are compared in rows 0, 500, 1000 and so on, 10 of the 5000. As 500 is
    // even, none of these is a row of nulls.
    if (n % 500) continue;
    double real = 0, day = 0;
    // Room for 20 characters and a terminator, and for a UUID of 32 digits, 4 hyphens and 2 braces
    // with its terminator.
    WChar name[21], uuid[39];
    GX_BLOB_INFO bytes{};
    const auto way = shape();
    const int32_t got[] = {
        GX_stream_get_double(stream_, 3, &real), GX_stream_get_nstring(stream_, 4, name),
        GX_stream_get_oledate(stream_, 5, &day), GX_stream_get_uuidW(stream_, 6, uuid),
        GX_stream_get_blob(stream_, 7, &bytes),  GX_stream_get_shape(stream_, 9, way.get())};
    for (const int32_t& status : got) EXPECT_EQ(status, 0) << &status - got;
    EXPECT_EQ(small, -7);
    EXPECT_EQ(real, n / 3.0);
    EXPECT_EQ(day, 40000.25 + n);
    EXPECT_EQ(std::u16string(name), u"東京");
    EXPECT_EQ(std::u16string(uuid), u"{00112233-4455-6677-8899-AABBCCDDEEFF}");
    EXPECT_EQ(std::string(bytes.blob_buffer, bytes.blob_length), std::string("\0\1\2\3\4", 5));
    WChar text[21];
    EXPECT_EQ(GX_stream_get_nstring(stream_, 8, text), 0);  // short enough for a column of texts
    EXPECT_EQ(std::u16string(text), u"Ω🎈");
    EXPECT_EQ(text_of(way), text_of(line));
    // The buffer that the get call filled in is the caller's to free, once for each row compared.
    free(bytes.blob_buffer);
  }
  EXPECT_EQ(GX_stream_fetch(stream_), GXE_STREAM_FINISHED);
  EXPECT_EQ(GX_stream_close(stream_, 1), 0);
}

TEST_F(Parquet, KeepsHeightsAndMeasures) {
  const auto reference = kob::testing::coordref(100, 32632);
  // One case has measures alone, one heights alone, and one both, where z stands before m: in the
  // last, 5 and 3 are heights, 29 and 4 measures.
  const struct {
    const char* text;
    int32_t has_z, has_m;
  } cases[] = {{"POINT M (67 12 29)", 0, 1},
               {"POINT Z (67 12 5)", 1, 0},
               {"MULTIPOINT ZM ((67 12 5 29), (1 2 3 4))", 1, 1}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.text);
    const GX_COLUMN_DEF_A place = column("place", GX_SHAPE_TYPE);
    const char* names[] = {"place"};
    const auto shape = kob::testing::shape(c.text, reference.get());
    GX_LAYERINFO* layer = nullptr;
    // Each case gets a file of its own, named 0, 1 or 2, since create refuses a name that exists.
    use(folder_.file(std::to_string(&c - cases)));
    ASSERT_EQ(GX_layerinfo_create(reference.get(), &layer), 0);
    ASSERT_EQ(GX_layerinfo_set_shape_types(layer, GX_POINT_TYPE_MASK | GX_MULTIPART_TYPE_MASK), 0);
    ASSERT_EQ(GX_layerinfo_set_3D(layer, c.has_z), 0);
    ASSERT_EQ(GX_layerinfo_set_measured(layer, c.has_m), 0);
    ASSERT_EQ(GX_fileinfo_set_layerinfo(file_, layer), 0);
    GX_layerinfo_free(layer);
    ASSERT_EQ(GX_file_create(file_, 1, &place), 0);
    ASSERT_EQ(GX_stream_insert_into_file(stream_, file_, 1, names), 0);
    ASSERT_EQ(GX_stream_set_shape(stream_, 1, shape.get()), 0);
    ASSERT_EQ(GX_stream_execute(stream_), 0);
    GX_stream_close(stream_, 1);
    ASSERT_EQ(GX_file_close(file_), 0);
    query({"place"});
    const auto got = kob::testing::shape();
    ASSERT_EQ(GX_stream_fetch(stream_), 0);
    EXPECT_EQ(GX_stream_get_shape(stream_, 1, got.get()), 0);
    EXPECT_EQ(text_of(got), text_of(shape));
    GX_stream_close(stream_, 1);
    ASSERT_EQ(GX_file_close(file_), 0);
    EXPECT_EQ(text_of(copied_shape("place")), text_of(shape));
  }
}

TEST_F(Parquet, LosesNoTextsAndDrawingsWithoutAWord) {
  const auto reference = kob::testing::coordref(100, 32632);
  const GX_COLUMN_DEF_A place = column("place", GX_SHAPE_TYPE);
  GX_LAYERINFO* layer = nullptr;
  ASSERT_EQ(GX_layerinfo_create(reference.get(), &layer), 0);
  ASSERT_EQ(GX_layerinfo_set_shape_types(layer, GX_POINT_TYPE_MASK), 0);
  // Each mark is tried alone: it is taken off at the end of its round, before the other one is
  // set.
  for (const auto mark : {GX_layerinfo_set_anno, GX_layerinfo_set_cad}) {
    ASSERT_EQ(mark(layer, 1), 0);
    ASSERT_EQ(GX_fileinfo_set_layerinfo(file_, layer), 0);
    EXPECT_EQ(GX_file_create(file_, 1, &place), GXE_SQL_STORAGE_NO_ANNO_CAD);
    ASSERT_EQ(mark(layer, 0), 0);
  }
  ASSERT_EQ(GX_fileinfo_set_layerinfo(file_, layer), 0);
  GX_layerinfo_free(layer);
  // Without either mark the same column and layer are accepted, which shows that it was the mark
  // that create refused above.
  ASSERT_EQ(GX_file_create(file_, 1, &place), 0);
  EXPECT_EQ(GX_file_close(file_), 0);
}

// Other readers get the same moment, and days before 1900 are no exception.
TEST_F(Parquet, TellsMomentsAsTheyAre) {
  // The fraction is the time of day counted forwards, even where the day is negative: -1.25 is
  // 1899-12-29 06:00, not 18:00 of the 28th. The last value is one microsecond after midnight, not
  // much more than the finest step that a double has at 45000.
  const double days[] = {-25567.75, -1.25, 0, 0.5, 45000.25, 45000 + 1.0 / 86'400e6};
  const GX_COLUMN_DEF_A day = column("day", GX_DATE_TYPE);
  const char* names[] = {"day"};
  ASSERT_EQ(GX_file_create(file_, 1, &day), 0);
  ASSERT_EQ(GX_stream_insert_into_file(stream_, file_, 1, names), 0);
  for (const double value : days) {
    ASSERT_EQ(GX_stream_set_oledate(stream_, 1, &value), 0);
    ASSERT_EQ(GX_stream_execute(stream_), 0);
  }
  GX_stream_close(stream_, 1);
  ASSERT_EQ(GX_file_close(file_), 0);
  // The file names its first moment in its footer: 1829-12-30 18:00, in microseconds from 1970.
  const int64_t first = int64_t{-5113525} * 864'000'000;
  std::ifstream file(folder_.file(kName), std::ios::binary);
  const std::string bytes((std::istreambuf_iterator<char>(file)), {});
  // The eight bytes are sought as they lie in memory, low byte first as in Parquet. 864'000'000
  // microseconds are a hundredth of a day, so first is -51135.25 days: 25567 + 25569 days back
  // from 1970, then 0.75 of a day forwards.
  EXPECT_NE(bytes.find({reinterpret_cast<const char*>(&first), sizeof first}), bytes.npos);
  query({"day"});
  for (const double value : days) {
    double got = -1;
    ASSERT_EQ(GX_stream_fetch(stream_), 0);
    EXPECT_EQ(GX_stream_get_oledate(stream_, 1, &got), 0);
    EXPECT_EQ(got, value);
  }
}

// A number of days doesn't tell each microsecond, but a whole second stays one for other programs.
TEST_F(Parquet, HasNoMomentsBesideThoseThatWereMeant) {
  const GX_COLUMN_DEF_A columns[] = {column("seen", GX_DATE_TYPE),
                                     column("opens", GX_DATE_TYPE, GX_SIZE_TIME_ONLY)};
  const char* names[] = {"seen", "opens"};
  ASSERT_EQ(GX_file_create(file_, 2, columns), 0);
  ASSERT_EQ(GX_stream_insert_into_file(stream_, file_, 2, names), 0);
  // 1582-10-10 05:00:00 and 1582-10-10 05:00:01: the footer has the least and the greatest.
  for (const int second : {0, 1}) {
    // The fields count as in struct tm: month 9 is October, and the year is -318 from 1900.
    const GX_TM seen{second, 0, 5, 10, 9, 1582 - 1900, 0, 0, 0};
    ASSERT_EQ(GX_stream_set_date(stream_, 1, &seen), 0);
    // Both columns are given the same moment, but opens keeps just the time, 05:00:00 or 05:00:01,
    // and drops the day.
    ASSERT_EQ(GX_stream_set_date(stream_, 2, &seen), 0);
    ASSERT_EQ(GX_stream_execute(stream_), 0);
  }
  GX_stream_close(stream_, 1);
  ASSERT_EQ(GX_file_close(file_), 0);
  std::ifstream file(folder_.file(kName), std::ios::binary);
  const std::string bytes((std::istreambuf_iterator<char>(file)), {});
  constexpr int64_t kSecond = 1'000'000, kDay = 86'400 * kSecond, kFive = 5 * 3600 * kSecond;
  // Days from 1970. A time alone is one of 1899-12-30.
  for (const int64_t day : {-141'432, -25'569}) {
    for (const int64_t second : {0, 1}) {
      // For day -25'569 and second 1 this is (-2'209'161'600 + 18'000 + 1) * 1'000'000 =
      // -2'209'143'599'000'000. A value that is off by a single microsecond has other bytes and
      // isn't found. Day -141'432 counts the Gregorian calendar back without a gap: 1582-10-15 is
      // -141'427, and the 10th is five days earlier.
      const int64_t moment = day * kDay + kFive + second * kSecond;
      EXPECT_NE(bytes.find({reinterpret_cast<const char*>(&moment), sizeof moment}), bytes.npos)
          << day << " " << second;
    }
  }
}

// Other programs get a day, not a midnight.
TEST_F(Parquet, HasDaysWithoutATime) {
  const GX_COLUMN_DEF_A columns[] = {column("born", GX_DATE_TYPE, GX_SIZE_DATE_ONLY),
                                     column("opens", GX_DATE_TYPE, GX_SIZE_TIME_ONLY),
                                     column("seen", GX_DATE_TYPE)};
  const char* names[] = {"born", "opens", "seen"};
  ASSERT_EQ(GX_file_create(file_, 3, columns), 0);
  ASSERT_EQ(GX_stream_insert_into_file(stream_, file_, 3, names), 0);
  // Besides a plain day there are one with a time, one with a negative number and one before the
  // year 1, which begins at -693'593 in this count.
  const double days[] = {44197, 44197.75, -1.25, -700'000}, time = 0.5;
  for (const double& day : days) {
    ASSERT_EQ(GX_stream_set_oledate(stream_, 1, &day), 0);
    ASSERT_EQ(GX_stream_set_oledate(stream_, 2, &time), 0);
    ASSERT_EQ(GX_stream_set_oledate(stream_, 3, &day), 0);
    ASSERT_EQ(GX_stream_execute(stream_), 0);
  }
  GX_stream_close(stream_, 1);
  ASSERT_EQ(GX_file_close(file_), 0);
  query({"born", "opens", "seen"});
  for (const double& day : days) {
    double got[3]{};
    ASSERT_EQ(GX_stream_fetch(stream_), 0);
    for (int16_t i = 0; i < 3; ++i) EXPECT_EQ(GX_stream_get_oledate(stream_, i + 1, &got[i]), 0);
    // This is trunc() and not floor(), because the fraction is a time of day for negative numbers,
    // too: -1.25 belongs to day -1, while floor() would give -2, the day before.
    EXPECT_EQ(got[0], std::trunc(day));
    EXPECT_EQ(got[1], time);
    EXPECT_EQ(got[2], day);
  }
  int16_t count = 0;
  GX_COLUMN_DEF_A* described = nullptr;
  ASSERT_EQ(GX_file_describe(file_, &count, &described), 0);
  ASSERT_EQ(count, 3);
  // The kind of date survives in the file: born comes back as a date alone, while seen, defined
  // without a size, has 0.
  EXPECT_EQ(described[0].size, GX_SIZE_DATE_ONLY);
  EXPECT_EQ(described[2].size, 0);
  // The descriptions were allocated by the describe call, and the caller has to free them.
  GX_table_free_descriptions(described);
}

// The day is one that no Parquet file can hold, the text half a character.
TEST_F(Parquet, HasAllRowsButThoseThatWereRefused) {
  const GX_COLUMN_DEF_A columns[] = {column("n", GX_INT32_TYPE), column("day", GX_DATE_TYPE),
                                     column("text", GX_NSTRING_TYPE, 5)};
  const char* names[] = {"n", "day", "text"};
  ASSERT_EQ(GX_file_create(file_, 3, columns), 0);
  ASSERT_EQ(GX_stream_insert_into_file(stream_, file_, 3, names), 0);
  // The setters accept the values of all four rows. Whether a value fits the file shows at
  // execute, so its status is the result here.
  const auto write = [&](int32_t n, double day, const char16_t* text) {
    EXPECT_EQ(GX_stream_set_integer(stream_, 1, &n), 0);
    EXPECT_EQ(GX_stream_set_oledate(stream_, 2, &day), 0);
    EXPECT_EQ(GX_stream_set_nstring(stream_, 3, text), 0);
    return GX_stream_execute(stream_);
  };
  EXPECT_EQ(write(1, 5, u"a"), 0);
  // 1e9 days are 8.64e19 microseconds, more than the 9.22e18 that a signed 64-bit number can hold.
  EXPECT_EQ(write(2, 1e9, u"b"), GXE_INVALID_COLUMN_VALUE);
  // D83C is the first half of a surrogate pair. Without the second half there is no character to
  // turn into UTF-8.
  EXPECT_EQ(write(3, 5, u"c\xD83C"), GXE_CODEPAGE_CONVERSION);
  EXPECT_EQ(write(4, 5, u"d"), 0);
  int32_t status = 0;
  EXPECT_EQ(GX_file_exist(file_, &status), 1);  // nobody else can take the name meanwhile
  GX_stream_close(stream_, 1);
  EXPECT_EQ(GX_file_close(file_), 0);
  query({"n"});
  // A refused row leaves nothing behind and doesn't spoil the stream: row 4 was written after two
  // refusals and directly follows row 1.
  for (const int32_t n : {1, 4}) {
    int32_t got = 0;
    ASSERT_EQ(GX_stream_fetch(stream_), 0);
    EXPECT_EQ(GX_stream_get_integer(stream_, 1, &got), 0);
    EXPECT_EQ(got, n);
  }
  EXPECT_EQ(GX_stream_fetch(stream_), GXE_STREAM_FINISHED);
}

// They don't wait in memory until the file is closed.
TEST_F(Parquet, KeepsPhotographsInTheirOrder) {
  constexpr int32_t kPhotos = 150, kSize = 1 << 20;
  const GX_COLUMN_DEF_A photo = column("photo", GX_BLOB_TYPE);
  const char* names[] = {"photo"};
  ASSERT_EQ(GX_file_create(file_, 1, &photo), 0);
  ASSERT_EQ(GX_stream_insert_into_file(stream_, file_, 1, names), 0);
  std::string bytes(kSize, '\0');
  for (int32_t n = 0; n < kPhotos; ++n) {
    // Each photograph is filled with its own number, and 150 numbers fit into one byte without a
    // repeat, so one in the wrong place is noticed. Above 127 the char may be negative, but the
    // comparison below uses the same cast.
    bytes.assign(kSize, static_cast<char>(n));
    const GX_BLOB_INFO blob = {kSize, bytes.data()};
    ASSERT_EQ(GX_stream_set_blob(stream_, 1, &blob), 0);
    ASSERT_EQ(GX_stream_execute(stream_), 0);
  }
  GX_stream_close(stream_, 1);
  ASSERT_EQ(GX_file_close(file_), 0);
  query({"photo"});
  for (int32_t n = 0; n < kPhotos; ++n) {
    GX_BLOB_INFO blob{};
    ASSERT_EQ(GX_stream_fetch(stream_), 0);
    ASSERT_EQ(GX_stream_get_blob(stream_, 1, &blob), 0);
    const std::string_view got(blob.blob_buffer, blob.blob_length);
    EXPECT_EQ(got.size(), size_t{kSize});
    // npos means that no byte differs from the number, so a piece of another photograph within
    // this one would show, too.
    EXPECT_EQ(got.find_first_not_of(static_cast<char>(n)), got.npos) << n;
    GX_blob_free(&blob);
  }
  EXPECT_EQ(GX_stream_fetch(stream_), GXE_STREAM_FINISHED);
}

// DuckDB gives up the instance in which an odd file showed a fault of its own.
TEST_F(Parquet, IsNotLostWithAnOddOne) {
  constexpr int32_t kRows = 210'000;  // more than wait in one piece
  // The record of the file being written is taken out of the fixture, so that file_ can turn to
  // other files while the writing goes on. From here on the test has to close and free it itself.
  GX_FILEINFO* written = std::exchange(file_, nullptr);
  GX_STREAM* other = nullptr;
  const GX_COLUMN_DEF_A columns[] = {column("n", GX_INT32_TYPE)};
  const char* names[] = {"n"};
  ASSERT_EQ(GX_file_create(written, 1, columns), 0);
  ASSERT_EQ(GX_stream_create(handle_, &other), 0);
  ASSERT_EQ(GX_stream_insert_into_file(other, written, 1, names), 0);
  int32_t n = 0;
  // n lives outside the lambda, so each call goes on where the last one stopped: write(10) writes
  // 0 to 9, the later call 10 to 209'999. A failed ASSERT_EQ in here leaves the lambda, not the
  // test.
  const auto write = [&](int32_t end) {
    for (; n < end; ++n) {
      ASSERT_EQ(GX_stream_set_integer(other, 1, &n), 0);
      ASSERT_EQ(GX_stream_execute(other), 0) << n;
    }
  };
  write(10);
  // The second round shows that recovery works more than once: after each fault another file has
  // to open and give rows, while the first one is still being written.
  for (int round = 0; round < 2; ++round) {
    use(testdata("inner_error.parquet"));
    testing::internal::CaptureStderr();
    EXPECT_EQ(GX_file_open(file_), GXE_FAILED);
    // An open has no error record, so the reason goes to stderr, where it has to name what the
    // database stumbled over.
    EXPECT_NE(testing::internal::GetCapturedStderr().find("Variant"), std::string::npos);
    use(testdata("points.parquet"));
    query({"ID"});
    EXPECT_EQ(GX_stream_fetch(stream_), 0);
    GX_stream_close(stream_, 1);
    ASSERT_EQ(GX_file_close(file_), 0);
  }
  // The rest goes into the file that was begun before both faults. Its first ten rows must not be
  // lost, which the count below checks.
  write(kRows);
  GX_stream_free(other);
  ASSERT_EQ(GX_file_close(written), 0);
  GX_fileinfo_free(written);

  // Whoever was reading is told that there is no more to come.
  use(folder_.file(kName));
  query({"n"});
  int64_t count = 0;
  EXPECT_EQ(GX_file_get_row_count(file_, &count), 0);
  EXPECT_EQ(count, kRows);
  EXPECT_EQ(GX_stream_fetch(stream_), 0);
  // Like the written one before, this record is set aside with stream_ still in the middle of its
  // rows, so that the fault happens during a read.
  GX_FILEINFO* read = std::exchange(file_, nullptr);
  use(testdata("inner_error.parquet"));
  EXPECT_EQ(GX_file_open(file_), GXE_FAILED);
  int32_t status = 0;
  for (n = 1; !status; ++n) status = GX_stream_fetch(stream_);
  // n starts at 1 for the row fetched above and ends as the number of rows read plus 1. After all
  // 210'000 rows it is 210'001, and only then may the stream say that it is finished. If the rows
  // stop sooner the status has to be GXE_FAILED, or a reader would take a part for the whole.
  EXPECT_EQ(status, n > kRows ? GXE_STREAM_FINISHED : GXE_FAILED) << n;
  GX_stream_close(stream_, 1);
  GX_fileinfo_free(read);
}

// The record makes one file after the other, and a stream stays defined on it.
TEST_F(Parquet, TakesNoValuesForAnotherType) {
  const GX_COLUMN_DEF_A number = column("v", GX_INT32_TYPE), bytes = column("v", GX_BLOB_TYPE);
  const char* names[] = {"v"};
  ASSERT_EQ(GX_file_create(file_, 1, &number), 0);
  ASSERT_EQ(GX_stream_insert_into_file(stream_, file_, 1, names), 0);
  ASSERT_EQ(GX_file_close(file_), 0);
  ASSERT_EQ(GX_fileinfo_set_name(file_, folder_.file("next").c_str()), 0);
  // The stream was defined while v held integers. Now the same record has a new file in which v
  // holds bytes, and the stream isn't defined again.
  ASSERT_EQ(GX_file_create(file_, 1, &bytes), 0);
  const int32_t n = 77;
  ASSERT_EQ(GX_stream_set_integer(stream_, 1, &n), 0);
  // Setting the number still succeeds. The mismatch comes out at execute, where a status is
  // returned instead of 77 being written as bytes.
  EXPECT_EQ(GX_stream_execute(stream_), GXE_SHAPE_TEXT_OTHER_TYPE);
  GX_stream_close(stream_, 1);
  EXPECT_EQ(GX_file_close(file_), 0);
}

// The second query begins anew, and the first one has nothing to read any more.
TEST_F(Parquet, GivesItsRowsToOneStream) {
  GX_STREAM* other = nullptr;
  ASSERT_EQ(GX_stream_create(handle_, &other), 0);
  use(testdata("points.parquet"));
  query({"ID"});
  const char* names[] = {"place", "day", "ID"};
  ASSERT_EQ(GX_stream_query_from_file(other, file_, 3, names), 0);
  ASSERT_EQ(GX_stream_execute(other), 0);
  // other now has the rows, with other columns in another order. The first stream has to get a
  // status, not values that belong to the second query.
  EXPECT_EQ(GX_stream_fetch(stream_), GXE_OUT_OF_SEQUENCE);
  EXPECT_EQ(GX_stream_fetch(other), 0);
  GX_stream_free(other);
}

TEST_F(Parquet, ReadsPointsOfAnotherProgram) {
  use(testdata("points.parquet"));
  query({"ID", "id_1", "day", "place"});  // names that differ in their case get a number
  EXPECT_EQ(file_->layer.coordref->id, 2056);
  EXPECT_EQ(file_->layer.eflags & 0x1e, uint32_t{GX_POINT_TYPE_MASK});
  ASSERT_EQ(GX_stream_fetch(stream_), 0);
  int64_t id = 0;
  double day = 0;
  WChar name[100];
  const auto place = shape();
  EXPECT_EQ(GX_stream_get_int64(stream_, 1, &id), 0);
  EXPECT_EQ(id, 7);
  EXPECT_EQ(GX_stream_get_oledate(stream_, 3, &day), 0);
  // Noon of 2020-02-29, so a leap day is read correctly as well.
  EXPECT_EQ(day, 43890.5);
  EXPECT_EQ(GX_stream_get_shape(stream_, 4, place.get()), 0);
  EXPECT_EQ(text_of(place), "POINT (2683141.5 1247764.25)");
  ASSERT_EQ(GX_stream_fetch(stream_), 0);
  // The second row lacks id_1 and the third lacks place: a null is told by the status of its own
  // get call and leaves the other columns readable.
  EXPECT_EQ(GX_stream_get_nstring(stream_, 2, name), GXE_NULL_VALUE);
  ASSERT_EQ(GX_stream_fetch(stream_), 0);
  EXPECT_EQ(GX_stream_get_nstring(stream_, 2, name), 0);
  EXPECT_EQ(std::u16string(name), u"Zürich 東京");
  EXPECT_EQ(GX_stream_get_shape(stream_, 4, place.get()), GXE_NULL_VALUE);
  EXPECT_EQ(GX_stream_fetch(stream_), GXE_STREAM_FINISHED);
}

TEST_F(Parquet, ReadsItsOwnGeometryTypeAndRefusesOtherEncodings) {
  use(testdata("lines.parquet"));
  query({"n", "way"});
  const auto way = shape();
  ASSERT_EQ(GX_stream_fetch(stream_), 0);
  EXPECT_EQ(GX_stream_get_shape(stream_, 2, way.get()), 0);
  // The 12 characters include the bracket, so a line with heights, which begins with LINESTRING Z,
  // would not pass.
  EXPECT_EQ(text_of(way).substr(0, 12), "LINESTRING (");
  ASSERT_EQ(GX_stream_fetch(stream_), 0);
  EXPECT_EQ(GX_stream_get_shape(stream_, 2, way.get()), 0);  // crosses itself
  EXPECT_EQ(GX_stream_fetch(stream_), GXE_STREAM_FINISHED);
  GX_stream_close(stream_, 1);

  use(testdata("arrow.parquet"));
  EXPECT_EQ(GX_file_open(file_), GXE_INVALID_GEOPARQUET_ENCODING);
  use(testdata("no such file"));
  EXPECT_EQ(GX_file_open(file_), GXE_EXTERNAL_FILE_NOT_FOUND);
  // This file exists but is C++ source, so the status differs from the one for a missing file.
  use(testdata("../parquet_test.cpp"));
  EXPECT_EQ(GX_file_open(file_), GXE_FAILED);
}

// The metadata say it in many ways, and what can't be understood is no guess.
TEST_F(Parquet, TellsTheSystemOfItsShapes) {
  constexpr size_t kRoom = 600;
  // Always under the same name, and within the same second.
  const std::string any = folder_.file("any.parquet");
  // Writes a file whose metadata describe the column place with the given text. The path is the
  // same each time, so anything remembered from the contents before would show up as a wrong
  // result in the next case.
  const auto with = [&](const std::string& column) {
    std::ifstream from(testdata("any_system.parquet"), std::ios::binary);
    std::string bytes((std::istreambuf_iterator<char>(from)), {});
    std::string geo = R"({"columns": {"place": {)" + column + "}}}";
    // JSON ignores the spaces at the end. They keep the text at 600 bytes, so that it replaces
    // just as many and the lengths and offsets in the file remain right.
    geo.resize(kRoom, ' ');
    const size_t at = bytes.find("{}   ");
    EXPECT_NE(at, bytes.npos);
    // The output stream is a temporary, so the file is written out and closed at the end of this
    // statement, before its path is used.
    std::ofstream(any, std::ios::binary) << bytes.replace(at, kRoom, geo);
    return any;
  };
  const std::string place = "POINT (2600000.5 1200000.25)";
  // Where file is empty, column is the text that with() puts into the metadata; otherwise the
  // named file is read as it is.
  const struct {
    const char *file, *column;
    int32_t status, id;
  } cases[] = {
      {"srid.parquet", "", 0, 2056},
      {"system_by_key.parquet", "", 0, 2056},
      {"", R"("encoding": "WKB", "geometry_types": [], "crs": null)", 0, 0},
      {"", R"("encoding": "WKB", "crs": {"components": ["EPSG:2056", "EPSG:5728"]})", 0, 2056},
      // Before version 1.0.
      {"", R"("encoding": "WKB", "geometry_type": "Point", "crs": "EPSG:2056")", 0, 2056},
      {"", R"("encoding": "WKB", "crs": "EPSG:1")", GXE_BAD_COORDREF, 0},
      {"", R"("encoding": "WKB", "crs": {"type": "ProjectedCRS"})", GXE_BAD_COORDREF, 0}};
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    use(*c.file ? testdata(c.file) : with(c.column));
    testing::internal::CaptureStderr();
    ASSERT_EQ(GX_file_open(file_), c.status);
    // A reason is printed exactly when the open fails, and a file that can be read leaves stderr
    // empty.
    EXPECT_EQ(testing::internal::GetCapturedStderr().empty(), c.status == 0);
    if (c.status) continue;
    // An explicit null gives id 0, no system at all. Of a pair of systems the horizontal one
    // counts: 2056 is kept, and 5728, which is for heights, is left out.
    EXPECT_EQ(file_->layer.coordref->id, c.id);
    if (c.id) {  // shapes meet those that an application makes
      GX_COORDREF* by_id = nullptr;
      ASSERT_EQ(GX_coordref_create(&by_id), 0);
      EXPECT_EQ(GX_coordref_set_by_id(by_id, c.id), 0);
      EXPECT_TRUE(TqCoordRefIsEqual(by_id, file_->layer.coordref));
      GX_coordref_free(by_id);
    }
    ASSERT_EQ(GX_file_close(file_), 0);
    query({"place"});
    const auto got = shape();
    ASSERT_EQ(GX_stream_fetch(stream_), 0);
    EXPECT_EQ(GX_stream_get_shape(stream_, 1, got.get()), 0);
    EXPECT_EQ(text_of(got), place);
    GX_stream_close(stream_, 1);
  }
  // What lies in no system does so in a store, too.
  use(with(R"("encoding": "WKB", "crs": null)"));
  const auto copied = copied_shape("place");
  EXPECT_EQ(text_of(copied), place);
  EXPECT_EQ(copied->coordref->coordsys, nullptr);
  // Where nothing is said the numbers are degrees, in which this place lies far off.
  use(with(R"("encoding": "WKB")"));
  query({"place"});
  // A missing crs isn't the same as null: in GeoParquet it means longitude and latitude, so the
  // system has to be a geographic one.
  EXPECT_TRUE(ku_geogcs_p(file_->layer.coordref->coordsys));
}

TEST_F(Parquet, HasNumbersForThoseOfOtherPrograms) {
  use(testdata("types.parquet"));
  query({"money", "wealth", "small", "large", "whole", "list", "struct", "map", "moment"});
  int64_t rows = 0;
  EXPECT_EQ(GX_file_get_row_count(file_, &rows), 0);
  EXPECT_EQ(rows, 6);
  // What no number type here can hold comes as text: wealth has 18 digits, more than the 15 that a
  // double is sure to keep, and large holds 2^64 - 1, beyond a signed 64-bit number. Money with
  // its 15 digits fits a double. Lists, structs and maps become JSON.
  const int32_t types[] = {GX_FLOAT64_TYPE, GX_NSTRING_TYPE, GX_INT64_TYPE,
                           GX_NSTRING_TYPE, GX_INT64_TYPE,   GX_NSTRING_TYPE,
                           GX_NSTRING_TYPE, GX_NSTRING_TYPE, GX_DATE_TYPE};
  for (size_t i = 0; i < std::size(types); ++i)
    EXPECT_EQ(file_->column_defs[i].kob_type, types[i]) << i;
  ASSERT_EQ(GX_stream_fetch(stream_), 0);
  double money = 0, moment = 0;
  EXPECT_EQ(GX_stream_get_double(stream_, 1, &money), 0);
  EXPECT_EQ(money, 1234567890123.45);
  EXPECT_EQ(GX_stream_get_oledate(stream_, 9, &moment), 0);
  // Noon is 43200e6 microseconds into the day, and 123456 more follow. The expected value is put
  // together as day plus fraction, so that it is the very same double.
  EXPECT_EQ(moment, 43890 + (43200e6 + 123456) / 86'400e6);
  const std::pair<int16_t, std::u16string> texts[] = {{2, u"9999999999999999.99"},
                                                      {4, u"18446744073709551615"},
                                                      {6, u"[1,2]"},
                                                      {7, u"{\"a\":\"x\"}"},
                                                      {8, u"{\"k\":1.5}"}};
  for (const auto& [number, text] : texts) {
    WChar got[50];
    EXPECT_EQ(GX_stream_get_nstring(stream_, number, got), 0);
    EXPECT_EQ(std::u16string(got), text);
  }
}

TEST_F(Parquet, HasJsonForVariants) {
  use(testdata("variants.parquet"));
  query({"v"});
  // The rows hold a number, an object and a truth value in turn. The column has one type for all
  // of them, text, in which a string within the object keeps its quotation marks.
  for (const std::u16string_view text : {u"34", u"{\"b\":\"iceberg\"}", u"true"}) {
    WChar got[20];
    ASSERT_EQ(GX_stream_fetch(stream_), 0);
    EXPECT_EQ(GX_stream_get_nstring(stream_, 1, got), 0);
    EXPECT_EQ(std::u16string_view(got), text);
  }
  WChar none[20];
  ASSERT_EQ(GX_stream_fetch(stream_), 0);
  // A variant that is null is a null of the column, not the text "null".
  EXPECT_EQ(GX_stream_get_nstring(stream_, 1, none), GXE_NULL_VALUE);
}

// The fault lies in the rows, so that opening the file doesn't show it.
TEST_F(Parquet, TellsWhatIsWrongWithIt) {
  const GX_COLUMN_DEF_A n = column("n", GX_INT32_TYPE);
  const char* names[] = {"n"};
  ASSERT_EQ(GX_file_create(file_, 1, &n), 0);
  ASSERT_EQ(GX_stream_insert_into_file(stream_, file_, 1, names), 0);
  for (int32_t i = 0; i < 100; ++i) {
    ASSERT_EQ(GX_stream_set_integer(stream_, 1, &i), 0);
    ASSERT_EQ(GX_stream_execute(stream_), 0);
  }
  GX_stream_close(stream_, 1);
  ASSERT_EQ(GX_file_close(file_), 0);
  std::string bytes = folder_.read(kName);
  constexpr char kPacked[] = "\x28\xB5\x2F\xFD";  // how zstd begins
  // Without this check a missing frame would make replace() throw at npos, instead of a plain
  // failure that names the condition.
  ASSERT_NE(bytes.find(kPacked), bytes.npos);
  // Four bytes take the place of four, so nothing else moves: the footer can still be read and the
  // file opens, but the first packed block can't be unpacked.
  folder_.write(kName, bytes.replace(bytes.find(kPacked), 4, "none"));
  ASSERT_EQ(GX_file_open(file_), 0);
  ASSERT_EQ(GX_stream_query_from_file(stream_, file_, 1, names), 0);
  // The fault may come out when the query starts or with its first row, and either will do.
  // Fetching after a failed execute would hide the first status.
  int32_t status = GX_stream_execute(stream_);
  if (!status) status = GX_stream_fetch(stream_);
  EXPECT_EQ(status, GXE_FAILED);
  GX_ERROR_A error{};
  EXPECT_EQ(GX_stream_get_ext_error(stream_, &error), 0);
  EXPECT_NE(std::string(error.err_msg2).find("ZSTD"), std::string::npos) << error.err_msg2;
}

TEST_F(Parquet, IsNoPipe) {
  // Opening a pipe for reading normally blocks until somebody writes, so the danger here is a test
  // that never ends. Both calls have to answer by themselves, also the count, which goes by the
  // name and needs no open file.
  ASSERT_EQ(mkfifo(folder_.file(kName).c_str(), 0600), 0);  // nobody writes there
  int64_t count = 0;
  EXPECT_EQ(GX_file_open(file_), GXE_FAILED);
  EXPECT_EQ(GX_file_get_row_count(file_, &count), GXE_FAILED);
}

TEST_F(Parquet, HasItsOtherColumnsWhenTextsAreNone) {
  use(testdata("latin1.parquet"));
  query({"n", "town"});
  for (const int32_t n : {1, 2}) {
    int32_t got = 0;
    WChar town[10];
    ASSERT_EQ(GX_stream_fetch(stream_), 0);
    EXPECT_EQ(GX_stream_get_integer(stream_, 1, &got), 0);
    EXPECT_EQ(got, n);
    // The text that can't be read fails its own get call alone. The fetch succeeds, n has its
    // value, and the next row follows as usual.
    EXPECT_EQ(GX_stream_get_nstring(stream_, 2, town), GXE_INVALID_COLUMN_VALUE);
  }
  EXPECT_EQ(GX_stream_fetch(stream_), GXE_STREAM_FINISHED);
}

// They stand side by side in lists of parts. A row may have some of them, in any order.
TEST_F(Parquet, KeepsColumnsApartWhoseNamesAreNearlyTheSame) {
  const std::vector<const char*> names = {"Masse", "Maße", "öl", "Öl"};
  std::vector<GX_COLUMN_DEF_A> columns;
  for (const char* name : names) columns.push_back(column(name, GX_INT32_TYPE));
  ASSERT_EQ(GX_file_create(file_, 4, columns.data()), 0);
  // All four columns in order, all four reversed, then a single one twice. Columns that a row
  // doesn't name become null in it.
  const std::vector<const char*> rows[] = {names, {names.rbegin(), names.rend()}, {"Maße"}, {"öl"}};
  const auto value_of = [&](std::string_view name) {
    // The value is the place in names, 0 to 3, whatever the place in the row: in the reversed row
    // "Öl" comes first and still has the value 3.
    return static_cast<int32_t>(std::ranges::find(names, name) - names.begin());
  };
  for (const auto& row : rows) {
    const auto count = static_cast<int16_t>(row.size());
    // The stream is defined anew for each row because the list of columns changes, while the file
    // stays open and collects all four rows.
    ASSERT_EQ(GX_stream_insert_into_file(stream_, file_, count, row.data()), 0);
    for (int16_t i = 0; i < count; ++i) {
      const int32_t value = value_of(row[i]);
      ASSERT_EQ(GX_stream_set_integer(stream_, static_cast<int16_t>(i + 1), &value), 0);
    }
    ASSERT_EQ(GX_stream_execute(stream_), 0);
    ASSERT_EQ(GX_stream_close(stream_, 1), 0);
  }
  ASSERT_EQ(GX_file_close(file_), 0);
  use(folder_.file(kName));
  for (const char* name : {"Masse", "Maße", "maße", "öl", "Öl"}) {
    SCOPED_TRACE(name);
    // maße and Maße differ in an ASCII letter alone and mean the same column, while öl and Öl
    // differ in a letter beyond ASCII and remain two.
    const std::string_view meant = name == std::string_view("maße") ? "Maße" : name;
    query({name});
    for (const auto& row : rows) {
      int32_t value = -1;
      ASSERT_EQ(GX_stream_fetch(stream_), 0);
      const bool has_it = std::ranges::find(row, meant) != row.end();
      // For "Maße" the first three rows give 1 and the last, which has only "öl", gives null. A
      // value from "Masse" would be 0 and be noticed.
      EXPECT_EQ(GX_stream_get_integer(stream_, 1, &value), has_it ? 0 : GXE_NULL_VALUE);
      if (has_it) EXPECT_EQ(value, value_of(meant));
    }
    ASSERT_EQ(GX_stream_close(stream_, 1), 0);
    ASSERT_EQ(GX_file_close(file_), 0);
  }
}

// Its name is a pattern that the other one has, too.
TEST_F(Parquet, IsTheOneWithExactlyThisName) {
  // Read as a pattern, a[1].parquet means a1.parquet, so the file with other contents is put
  // exactly there.
  std::filesystem::copy(testdata("types.parquet"), folder_.file("a1.parquet"));
  std::filesystem::copy(testdata("points.parquet"), folder_.file("a[1].parquet"));
  use(folder_.file("a[1].parquet"));
  int64_t rows = 0;
  query({"ID"});
  EXPECT_EQ(file_->layer.coordref->id, 2056);
  EXPECT_EQ(GX_file_get_row_count(file_, &rows), 0);
  // The file beside it has 6 rows, so 3 shows that the count, which asks by name on its own, takes
  // the brackets literally, too.
  EXPECT_EQ(rows, 3);
}

}  // namespace
