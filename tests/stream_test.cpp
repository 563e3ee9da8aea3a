// Rows from end to end: written, read, changed and found again in the file.
#include <gtest/gtest.h>

#include <cstring>
#include <vector>

#include "tests/support/store.h"

namespace {

class Streams : public kob::test::Store {};

const char kTable[] =
    "CREATE TABLE t (i16 smallint, i32 integer, i64 int64, f32 float32, f64 double, s varchar(20), "
    "d realdate, u uuid, b blob, c clob)";
const std::vector<const char*> kColumns = {"i16", "i32", "i64", "f32", "f64",
                                           "s",   "d",   "u",   "b",   "c"};
const char kUuid[] = "{01234567-89AB-CDEF-0123-456789ABCDEF}";

std::string object(int64_t size) {
  std::string bytes(size, '\0');
  for (int64_t i = 0; i < size; ++i) bytes[i] = static_cast<char>(i * 7 >> 2);
  return bytes;
}

void set_row(GX_STREAM* stream, int32_t id, std::string* bytes) {
  const int16_t i16 = -5;
  const int64_t i64 = int64_t{1} << 40;
  const float f32 = 1.5f;
  const double f64 = id / 4.0, date = 45000.25;
  const GX_BLOB_INFO blob{static_cast<int32_t>(bytes->size()), bytes->data()};
  const GX_CLOB_INFO clob{0, const_cast<char*>("größer")};
  EXPECT_EQ(GX_stream_set_smallint(stream, 1, &i16), 0);
  EXPECT_EQ(GX_stream_set_integer(stream, 2, &id), 0);
  EXPECT_EQ(GX_stream_set_int64(stream, 3, &i64), 0);
  EXPECT_EQ(GX_stream_set_float(stream, 4, &f32), 0);
  EXPECT_EQ(GX_stream_set_double(stream, 5, &f64), 0);
  EXPECT_EQ(GX_stream_set_string(stream, 6, id % 2 ? "Zürich" : nullptr), 0);
  EXPECT_EQ(GX_stream_set_oledate(stream, 7, &date), 0);
  EXPECT_EQ(GX_stream_set_uuid(stream, 8, kUuid), 0);
  EXPECT_EQ(GX_stream_set_blob(stream, 9, &blob), 0);
  EXPECT_EQ(GX_stream_set_clob(stream, 10, &clob), 0);
}

void expect_row(GX_STREAM* stream, int32_t id, const std::string& bytes) {
  int16_t i16 = 0;
  int32_t i32 = 0;
  int64_t i64 = 0;
  float f32 = 0;
  double f64 = 0, date = 0;
  char text[80] = "";
  GX_BLOB_INFO blob{};
  GX_CLOB_INFO clob{};
  EXPECT_EQ(GX_stream_get_smallint(stream, 1, &i16), 0);
  EXPECT_EQ(i16, -5);
  EXPECT_EQ(GX_stream_get_integer(stream, 2, &i32), 0);
  EXPECT_EQ(i32, id);
  EXPECT_EQ(GX_stream_get_int64(stream, 3, &i64), 0);
  EXPECT_EQ(i64, int64_t{1} << 40);
  EXPECT_EQ(GX_stream_get_float(stream, 4, &f32), 0);
  EXPECT_EQ(f32, 1.5f);
  EXPECT_EQ(GX_stream_get_double(stream, 5, &f64), 0);
  EXPECT_EQ(f64, id / 4.0);
  EXPECT_EQ(GX_stream_get_string(stream, 6, text), id % 2 ? 0 : GXE_NULL_VALUE);
  EXPECT_STREQ(text, id % 2 ? "Zürich" : "");
  EXPECT_EQ(GX_stream_get_oledate(stream, 7, &date), 0);
  EXPECT_NEAR(date, 45000.25, 1e-8);
  EXPECT_EQ(GX_stream_get_uuid(stream, 8, text), 0);
  EXPECT_STREQ(text, kUuid);
  EXPECT_EQ(GX_stream_get_blob(stream, 9, &blob), 0);
  EXPECT_TRUE(std::string(blob.blob_buffer, blob.blob_length) == bytes) << blob.blob_length;
  EXPECT_EQ(GX_stream_get_blob(stream, 9, &blob), GXE_OUT_OF_SEQUENCE);
  EXPECT_EQ(GX_stream_get_clob(stream, 10, &clob), 0);
  EXPECT_EQ(std::string(clob.clob_buffer, clob.clob_length), "größer");
  free(blob.blob_buffer);
  free(clob.clob_buffer);
}

}  // namespace

TEST_F(Streams, CarryEveryTypeThereAndBack) {
  ASSERT_EQ(run(kTable), GXE_SUCCESS);
  for (int32_t buffered : {0, 1}) {
    // Large ones fit into no block, or not behind the rows that are there.
    const std::vector<int64_t> sizes = {1, 100, 200000, 100000, 3, 1000000, 5, 7};
    ASSERT_EQ(run("DELETE FROM t"), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_insert_table(stream_, "t", 10, kColumns.data()), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_set_write_mode(stream_, buffered), GXE_SUCCESS);
    for (size_t i = 0; i < sizes.size(); ++i) {
      std::string bytes = object(sizes[i]);
      set_row(stream_, static_cast<int32_t>(i), &bytes);
      ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    }
    ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);

    ASSERT_EQ(GX_stream_prepare_sql(stream_, "SELECT * FROM t ORDER BY i32"), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    for (size_t i = 0; i < sizes.size(); ++i) {
      ASSERT_EQ(GX_stream_fetch(stream_), GXE_SUCCESS) << i;
      expect_row(stream_, static_cast<int32_t>(i), object(sizes[i]));
    }
    EXPECT_EQ(GX_stream_fetch(stream_), GXE_STREAM_FINISHED);
    EXPECT_EQ(GX_stream_fetch(stream_), GXE_OUT_OF_SEQUENCE);
    ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  }
}

TEST_F(Streams, FindUpdateAndDeleteRows) {
  ASSERT_EQ(run("CREATE TABLE \"odd name\" (id INTEGER PRIMARY KEY, n integer)"), GXE_SUCCESS);
  const WChar* columns[] = {u"id", u"n"};
  ASSERT_EQ(GX_stream_insert_tableW(stream_, u"odd name", 2, columns), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_set_write_mode(stream_, 1), GXE_SUCCESS);
  int32_t id = 0, n = 0;
  uint16_t present = GX_VALUE_PRESENT;
  ASSERT_EQ(GX_stream_bind_input_columnW(stream_, 1, &id, &present), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_bind_input_columnW(stream_, 2, &n, &present), GXE_SUCCESS);
  for (id = 1; id <= 50000; ++id) {
    n = id % 10;
    ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  }
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  EXPECT_EQ(number("SELECT COUNT(*) FROM \"odd name\""), 50000);

  // A query with a marker, executed twice.
  WChar table[] = u"odd name", where[] = u"n = ? AND id <= 100";
  WChar* tables[] = {table};
  const GX_SQL_CONSTRUCT construct{1, tables, where};
  ASSERT_EQ(GX_stream_set_dynamic_bindW(stream_, 1, GX_INT32_TYPE, 4, &n, &present), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_queryW(stream_, 1, columns, &construct), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_bind_output_columnW(stream_, 1, &id, &present), GXE_SUCCESS);
  for (n = 3; n < 5; ++n) {
    ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    int count = 0;
    for (; GX_stream_fetch(stream_) == GXE_SUCCESS; ++count) EXPECT_EQ(id % 10, n);
    EXPECT_EQ(count, 10);
  }
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);

  // By a where clause, by ids, and one by one.
  ASSERT_EQ(GX_stream_update_tableW(stream_, u"odd name", 1, columns + 1, u"id > 49990"), 0);
  n = 77;
  ASSERT_EQ(GX_stream_set_integer(stream_, 1, &n), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  int64_t row = 0;
  ASSERT_EQ(GX_stream_update_row64W(stream_, u"odd name", &row, 1, columns + 1), GXE_SUCCESS);
  for (row = 1; row <= 3; ++row) {
    ASSERT_EQ(GX_stream_set_integer(stream_, 1, &n), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  }
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  EXPECT_EQ(number("SELECT COUNT(*) FROM \"odd name\" WHERE n = 77"), 13);
  EXPECT_EQ(GX_stream_delete_row64W(stream_, u"odd name", 1), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_delete_row64W(stream_, u"odd name", 1), GXE_ROW_NOT_FOUND);
  ASSERT_EQ(GX_stream_fetch_row64W(stream_, u"odd name", 2, 1, columns + 1), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_get_integer(stream_, 1, &n), GXE_SUCCESS);
  EXPECT_EQ(n, 77);
}

TEST_F(Streams, MistakesLeaveEverythingUsable) {
  ASSERT_EQ(run("CREATE TABLE t (id INTEGER PRIMARY KEY, s varchar(3) NOT NULL)"), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_prepare_sql(stream_, "SELEC 1"), GXE_DBMS_ERROR);
  GX_ERROR error{};
  ASSERT_EQ(GX_stream_get_ext_errorW(stream_, &error), GXE_SUCCESS);
  EXPECT_EQ(error.kob_error, GXE_DBMS_ERROR);
  EXPECT_NE(std::u16string_view(error.err_msg1).find(u"\"SELEC\""), std::u16string_view::npos);
  EXPECT_EQ(run("SELECT missing FROM t"), GXE_COLUMN_NOT_FOUND);
  const char* columns[] = {"id", "s"};
  EXPECT_EQ(GX_stream_insert_table(stream_, "missing", 2, columns), GXE_TABLE_NOT_FOUND);
  ASSERT_EQ(GX_stream_insert_table(stream_, "t", 2, columns), GXE_SUCCESS);
  int32_t id = 1;
  EXPECT_EQ(GX_stream_set_double(stream_, 1, nullptr), GXE_WRONG_COLUMN_TYPE);
  EXPECT_EQ(GX_stream_set_string(stream_, 2, "long"), GXE_INVALID_COLUMN_VALUE);
  EXPECT_EQ(GX_stream_execute(stream_), GXE_COLUMN_NOT_BOUND);
  ASSERT_EQ(GX_stream_get_ext_errorW(stream_, &error), GXE_SUCCESS);
  EXPECT_EQ(std::u16string(error.err_msg1), u"id: Column referenced but not bound");
  // The text of the row that was refused must not get into the next one.
  EXPECT_EQ(GX_stream_set_string(stream_, 2, "one"), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_execute(stream_), GXE_COLUMN_NOT_BOUND);
  EXPECT_EQ(GX_stream_set_integer(stream_, 1, &id), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_set_string(stream_, 2, "too long"), GXE_INVALID_COLUMN_VALUE);
  EXPECT_EQ(GX_stream_execute(stream_), GXE_COLUMN_NOT_BOUND);
  EXPECT_EQ(GX_stream_set_string(stream_, 2, "one"), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_set_string(stream_, 2, "\xFF"), GXE_CODEPAGE_CONVERSION);
  EXPECT_EQ(GX_stream_execute(stream_), GXE_COLUMN_NOT_BOUND);
  EXPECT_EQ(GX_stream_set_string(stream_, 2, nullptr), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_execute(stream_), GXE_DBMS_ERROR);
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);

  // Nothing of a block that holds a wrong row is stored, and closing tells.
  ASSERT_EQ(GX_stream_insert_table(stream_, "t", 2, columns), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_set_write_mode(stream_, 1), GXE_SUCCESS);
  for (id = 1; id <= 3; ++id) {
    EXPECT_EQ(GX_stream_set_integer(stream_, 1, &id), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_set_string(stream_, 2, id == 2 ? nullptr : "a"), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  }
  EXPECT_EQ(GX_stream_close(stream_, 1), GXE_DBMS_ERROR);
  EXPECT_EQ(number("SELECT COUNT(*) FROM t"), 0);
  EXPECT_EQ(run("DROP TABLE t"), GXE_SUCCESS);

  GX_STREAM* freed = stream_;
  EXPECT_EQ(GX_stream_free(stream_), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_free(freed), GXE_STREAM_NOT_FOUND);
  ASSERT_EQ(GX_stream_create(handle_, &stream_), GXE_SUCCESS);
}

TEST_F(Streams, RowsThatWaitAreWrittenWhenTheConnectionEnds) {
  ASSERT_EQ(run("CREATE TABLE waiting (id INTEGER PRIMARY KEY)"), GXE_SUCCESS);
  const char* columns[] = {"id"};
  ASSERT_EQ(GX_stream_insert_table(stream_, "waiting", 1, columns), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_set_write_mode(stream_, 1), GXE_SUCCESS);
  for (int32_t id = 1; id <= 3; ++id) {
    ASSERT_EQ(GX_stream_set_integer(stream_, 1, &id), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  }
  GX_connection_free(handle_);
  ASSERT_NO_FATAL_FAILURE(Store::SetUp());
  EXPECT_EQ(number("SELECT count(*) FROM waiting"), 3);
}
