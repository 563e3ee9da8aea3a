// Values that other programs have written come to clients as they are, and stay so when a client
// writes back what he has read.
#include <gmock/gmock.h>

#include <string>
#include <vector>

#include "kob/state.h"
#include "tests/support/store.h"
#include "tests/support/test_shape.h"

namespace {

// Sends values of many PostgreSQL types from a table through a client stream and back, and checks
// with psql that nothing in them has changed. A Value pairs a column type and a text with the
// client type expected for it; tests that don't look at that type put 0 there. For the round trips
// the fixture's make creates table t with the value in row 1, read fetches it into shared storage,
// and write sends that storage back, so they have to run in this order. Later tests go on to
// blocks of buffered rows, shapes, refused values, statistics, versions and encodings.
struct Value {
  const char *type, *text;
  int32_t kob_type;
};
// The texts must be in the very form that psql prints, since StayWhatTheyAre compares them letter
// by letter. For whole numbers the precision and scale decide the type: 18 digits fit into 64
// bits, whereas 18446744073709551615 is above the greatest signed one, 9223372036854775807, and
// comes as a string. The scale -2 of numeric(5,-2) keeps hundreds, so -1234500 is stored as it is,
// without rounding.
const Value kValues[] = {
    {"numeric(18,0)", "999999999999999999", GX_INT64_TYPE},
    {"numeric(5,-2)", "-1234500", GX_INT64_TYPE},
    {"numeric(20,0)", "18446744073709551615", GX_STRING_TYPE},
    {"numeric(38,0)", "-99999999999999999999999999999999999999", GX_STRING_TYPE},
    {"numeric(38,18)", "52.123456789012345678", GX_FLOAT64_TYPE},
    {"numeric(19,2)", "-0.01", GX_FLOAT64_TYPE},
    {"numeric", "0.1234567890123456789", GX_FLOAT64_TYPE},
    {"numeric", "602214076000000000000000", GX_FLOAT64_TYPE},
    {"money", "-$1,234.56", GX_FLOAT64_TYPE},
    {"timestamp", "2024-02-29 12:34:56.123456", GX_DATE_TYPE},
    {"timestamp", "1899-12-29 06:00:00.001", GX_DATE_TYPE},
    {"timestamp", "0044-03-15 12:00:00 BC", GX_DATE_TYPE},
    {"timestamp", "9999-12-31 23:59:59.999999", GX_DATE_TYPE},
    {"timestamptz", "2024-02-29 12:34:56.123456+00", GX_TIMESTAMP_TZ},
    {"timestamptz", "9999-12-31 23:59:59.999+00", GX_TIMESTAMP_TZ},
    {"date", "0044-03-15 BC", GX_DATE_TYPE},
    {"time", "23:59:59.999999", GX_DATE_TYPE},
    {"time", "24:00:00", GX_DATE_TYPE},
};

// Holds what read leaves for write and for the checks: the description of the column, the value
// and its indicator. A test that calls write without a read before it would send whatever the
// storage holds.
class PostgresqlValues : public kob::test::Store {
 protected:
  // PostgreSQL sends all columns as texts when this library doesn't know the type of one.
  void make(const Value& value, bool has_unknown) {
    // A new table lets the serial start again, so the row gets id 1, which write relies on. The
    // text goes between single quotes as it is and therefore must not contain one.
    store_.psql(std::string("DROP TABLE IF EXISTS t; CREATE TABLE t (id serial PRIMARY KEY, v ") +
                value.type + (has_unknown ? ", j jsonb DEFAULT '{}'" : "") +
                "); INSERT INTO t (v) VALUES ('" + value.text + "')");
  }
  // Into storage that suits any number, date or text.
  int32_t read(bool has_unknown) {
    const char* columns[] = {"v", "j"};
    char table[] = "t", *tables[] = {table};
    const GX_SQL_CONSTRUCT_A from{1, tables, nullptr};
    // Once a step fails the later ones are skipped, and the status of that step is returned after
    // the stream has been closed. Column j is only selected, to bring about the transfer as text;
    // it is never bound.
    int32_t status = GX_stream_query(stream_, has_unknown ? 2 : 1, columns, &from);
    if (!status) status = GX_stream_describe_column(stream_, 1, &column_);
    // Four bytes include the closing zero. This is done in every call because an earlier fetch may
    // have left another value here.
    memcpy(storage_.data(), "TtZ", 4);  // as GX_DBTIMESTAMPTZINFO begins
    if (!status) status = GX_stream_bind_output_columnW(stream_, 1, storage_.data(), &indicator_);
    if (!status) status = GX_stream_execute(stream_);
    if (!status) status = GX_stream_fetch(stream_);
    GX_stream_close(stream_, 1);
    return status;
  }
  // Updates row 1 from the same storage and indicator that read filled. A double can't hold
  // 52.123456789012345678, so where StayWhatTheyAre expects this text again, the digits can't come
  // from the bound double alone.
  int32_t write() {
    const char* columns[] = {"v"};
    int32_t status = GX_stream_update_table(stream_, "t", 1, columns, "id = 1");
    if (!status) status = GX_stream_bind_input_columnW(stream_, 1, storage_.data(), &indicator_);
    if (!status) status = GX_stream_execute(stream_);
    GX_stream_close(stream_, 1);
    return status;
  }

  GX_COLUMN_DEF_A column_{};
  uint16_t indicator_ = 0;
  // 160,000 bytes, aligned for doubles.
  std::vector<double> storage_ = std::vector<double>(20'000);
};

TEST_F(PostgresqlValues, StayWhatTheyAre) {
  for (const Value& value : kValues)
    for (const bool has_unknown : {false, true}) {
      SCOPED_TRACE(std::string(value.type) + " " + value.text + (has_unknown ? " as text" : ""));
      make(value, has_unknown);
      // Without a successful read, write would send back what an earlier value left in the
      // storage.
      ASSERT_EQ(read(has_unknown), GXE_SUCCESS);
      EXPECT_EQ(column_.kob_type, value.kob_type);
      ASSERT_EQ(write(), GXE_SUCCESS);
      EXPECT_EQ(store_.psql("SELECT v FROM t"), value.text);
    }
}

// Those of a block go by one statement.
TEST_F(PostgresqlValues, AreTheSameInABlock) {
  std::vector<Value> values(std::begin(kValues), std::end(kValues));
  // Braces, commas, quotes and backslashes have a meaning of their own in the text form of
  // PostgreSQL arrays, so they show whether a block escapes its elements.
  for (const char* type : {"varchar(40)", "character(40)", "text", "letters"})
    for (const char* text : {R"(<a b="c">{\d,\\}</a>)", "<null/>"})
      values.push_back({type, text, 0});
  // In an array an unquoted NULL is no text, and empty or blank elements need quotes as well; here
  // they are ordinary texts and must stay so. 9007199254740993 is 2^53 + 1, which no double can
  // hold.
  values.insert(values.end(), {{"varchar(9)", "NULL", 0},
                               {"varchar(9)", "", 0},
                               {"varchar(9)", " \n ", 0},
                               {"jsonb", R"({"a": "\"b\\"})", 0},
                               {"uuid", "a0eebc99-9c0b-4ef8-bb6d-6bb9bd380a11", 0},
                               {"box", "(2,2),(1,1)", 0},
                               {"smallint", "-7", 0},
                               {"bigint", "9007199254740993", 0},
                               {"real", "0.1", 0},
                               {"double precision", "0.1", 0},
                               {"boolean", "true", 0}});
  // Created once, before the loop, because make drops only the table and a second domain of this
  // name would be an error.
  store_.psql("CREATE DOMAIN letters AS varchar(30) CHECK (value <> 'x')");
  for (const Value& value : values) {
    SCOPED_TRACE(std::string(value.type) + " " + value.text);
    make(value, false);
    ASSERT_EQ(read(false), GXE_SUCCESS);
    // Takes the old value away, so that row 1 gets what a single write makes of the storage alone.
    // Otherwise it might keep digits that rows 2 to 9, which begin with NULL, have no way to get.
    store_.psql("UPDATE t SET v = NULL");
    ASSERT_EQ(write(), GXE_SUCCESS);
    // The trigger fires once for a statement, not for a row, so told counts the UPDATE statements.
    // It is created after the write of row 1, which is thus not counted. The table told outlives
    // the dropping of t and has to be emptied for every value.
    store_.psql(
        "INSERT INTO t (id) SELECT generate_series(2, 9); CREATE TABLE IF NOT EXISTS told (n "
        "integer); TRUNCATE told; CREATE OR REPLACE FUNCTION tell() RETURNS trigger LANGUAGE "
        "plpgsql AS 'BEGIN INSERT INTO told VALUES (1); RETURN NULL; END'; CREATE TRIGGER told "
        "AFTER UPDATE ON t EXECUTE FUNCTION tell()");
    const char* columns[] = {"v"};
    int32_t id = 0;
    // The stream is given the address of id, not a number: the loop below changes id before each
    // execute to choose the row.
    ASSERT_EQ(GX_stream_update_row(stream_, "t", &id, 1, columns), 0);
    ASSERT_EQ(GX_stream_set_write_mode(stream_, 1), 0);
    ASSERT_EQ(GX_stream_bind_input_columnW(stream_, 1, storage_.data(), &indicator_), 0);
    for (id = 2; id < 10; ++id) ASSERT_EQ(GX_stream_execute(stream_), 0);
    // The counts below come after the close, as rows that are held back may go out as late as
    // that.
    ASSERT_EQ(GX_stream_close(stream_, 1), 0);
    // Arrays of boxes are written in another way, so these go one by one.
    EXPECT_EQ(store_.psql("SELECT count(*) FROM told"), strcmp(value.type, "box") ? "1" : "8");
    // Row 1, written singly, is compared with all nine rows, itself included. A row that is still
    // NULL equals nothing and would lower the count. The casts matter because = between boxes
    // compares only their areas.
    EXPECT_EQ(store_.psql("SELECT count(*) FROM t a, t b WHERE a.id = 1 AND a.v::text = b.v::text"),
              "9");
  }
}

// Old databases may be set to read NULL as a text in arrays, which blocks are, and others to take
// nothing but whole documents as XML, though they have pieces.
TEST_F(PostgresqlValues, AreNoTextsWhereNothingWasWritten) {
  store_.psql(
      "CREATE TABLE t (id integer PRIMARY KEY, v varchar(9), x xml); INSERT INTO t SELECT "
      "generate_series(1, 9), 'a'; ALTER DATABASE " +
      store_.database() + " SET array_nulls = off; ALTER DATABASE " + store_.database() +
      " SET xmloption = document");
  // Settings of a database apply only to sessions that begin after the change, so the connection
  // of the fixture would not show them.
  GX_CONNECTION* const handle = new_connection();
  GX_STREAM* stream = nullptr;
  ASSERT_EQ(GX_stream_create(handle, &stream), 0);
  const char* columns[] = {"v"};
  int32_t id = 0;
  ASSERT_EQ(GX_stream_update_row(stream, "t", &id, 1, columns), 0);
  ASSERT_EQ(GX_stream_set_write_mode(stream, 1), 0);
  for (id = 1; id <= 9; ++id) {
    // The five odd rows get NULL and the four even ones "b". If NULL were read as a text, count(v)
    // would be 9 instead of 4.
    ASSERT_EQ(GX_stream_set_string(stream, 1, id % 2 ? nullptr : "b"), 0);
    ASSERT_EQ(GX_stream_execute(stream), 0);
  }
  EXPECT_EQ(GX_stream_close(stream, 1), 0);
  // The text has no root element, so it would be refused if the setting for whole documents were
  // in force on this connection.
  EXPECT_EQ(run(handle, "UPDATE t SET x = 'a piece'"), 0);
  GX_stream_free(stream);
  GX_connection_free(handle);
  EXPECT_EQ(store_.psql("SELECT count(*), count(v) FROM t"), "9|4");
}

// What is no text travels as bytes, and NULLs are among it.
TEST_F(PostgresqlValues, OfAnyLengthAreTheSameInABlock) {
  store_.psql(
      "CREATE TABLE t (id integer PRIMARY KEY, b bytea, x xml, shape geometry(Polygon,25832), c "
      "varchar(10485760)); INSERT INTO t SELECT generate_series(1, 9)");
  const char* columns[] = {"b", "x", "shape", "c"};
  const kob::testing::Coordref coordref = kob::testing::coordref();
  ASSERT_EQ(GX_table_get_coordref(handle_, "t", "shape", 0, coordref.get()), GXE_SUCCESS);
  const kob::testing::Shape shape =
      kob::testing::shape("POLYGON ((5 5, 9 5, 9 9, 5 5))", coordref.get());
  GX_XMLDOC* document = nullptr;
  ASSERT_EQ(GX_xmldoc_create(&document), 0);
  const std::string xml = "<a b=\"{,}\">\\</a>";
  ASSERT_EQ(GX_xmldoc_set_text(document, static_cast<int32_t>(xml.size()), xml.c_str()), 0);
  // 70,000 zero bytes would end a C string at once, and in an array written as text each of the
  // 70,000 quotes would need an escape.
  std::string bytes(70'000, '\0'), text(70'000, '"');
  // These three bytes look like the start of bytea in hex and bring the length to 70,003. They
  // must be added before the blob below takes the pointer and the size.
  bytes += "\\x\"";
  GX_BLOB_INFO blob{static_cast<int32_t>(bytes.size()), bytes.data()};
  GX_CLOB_INFO clob{static_cast<int32_t>(text.size()), text.data()};
  int32_t id = 0;
  // Rows 1 and 2 are written singly, rows 3 to 9 as a block. Odd rows get values in all four
  // columns and even ones NULL, so the first two serve as patterns for the rest.
  for (const int32_t buffered : {0, 1}) {
    ASSERT_EQ(GX_stream_update_row(stream_, "t", &id, 4, columns), 0);
    ASSERT_EQ(GX_stream_set_write_mode(stream_, buffered), 0);
    for (id = buffered ? 3 : 1; id <= (buffered ? 9 : 2); ++id) {
      const bool is_there = id % 2;
      ASSERT_EQ(GX_stream_set_blob(stream_, 1, is_there ? &blob : nullptr), 0);
      ASSERT_EQ(GX_stream_set_xml(stream_, 2, is_there ? document : nullptr), 0);
      ASSERT_EQ(GX_stream_set_shape(stream_, 3, is_there ? shape.get() : nullptr), 0);
      ASSERT_EQ(GX_stream_set_clob(stream_, 4, is_there ? &clob : nullptr), 0);
      ASSERT_EQ(GX_stream_execute(stream_), 0);
    }
    ASSERT_EQ(GX_stream_close(stream_, 1), 0);
  }
  GX_xmldoc_free(document);
  EXPECT_EQ(store_.psql("SELECT length(b), x, ST_AsText(shape), length(c) FROM t WHERE id = 1"),
            "70003|" + xml + "|POLYGON((5 5,9 5,9 9,5 5))|70000");
  // 2 - id % 2 is 1 for odd rows and 2 for even ones, which joins each row to its pattern. IS NOT
  // DISTINCT FROM lets NULL match NULL, and the casts are there because xml has no equality and
  // shapes should agree byte by byte.
  EXPECT_EQ(store_.psql("SELECT count(*) FROM t a JOIN t b ON a.id = 2 - b.id % 2 WHERE "
                        "ROW(a.b, a.x::text, a.shape::bytea, a.c) IS NOT DISTINCT FROM "
                        "ROW(b.b, b.x::text, b.shape::bytea, b.c)"),
            "9");
}

// A stream of new rows has doubles for them; SQL takes whatever a marker brings.
TEST_F(PostgresqlValues, HaveAllDigitsOfNewOnes) {
  store_.psql("CREATE TABLE t (v numeric(30,4))");
  char text[] = "12345678901234567890.1234";
  // 2^53 + 1: on the way through a double it would become 9007199254740992.
  int64_t whole = 9007199254740993;
  uint16_t present = GX_VALUE_PRESENT;
  const auto insert = [&](int32_t type, int32_t length, void* value) {
    int32_t status = GX_stream_set_dynamic_bind(stream_, 1, type, length, value, &present);
    if (!status) status = GX_stream_prepare_sql(stream_, "INSERT INTO t VALUES (?)");
    if (!status) status = GX_stream_execute(stream_);
    GX_stream_close(stream_, 1);
    return status;
  };
  EXPECT_EQ(insert(GX_STRING_TYPE, 30, text), GXE_SUCCESS);
  EXPECT_EQ(insert(GX_INT64_TYPE, 8, &whole), GXE_SUCCESS);
  EXPECT_EQ(store_.psql("SELECT string_agg(v::text, ' ') FROM t"),
            "12345678901234567890.1234 9007199254740993.0000");
}

TEST_F(PostgresqlValues, HaveTheSameDigitsWhenTheyComeInBlocks) {
  store_.psql("CREATE TABLE single (v numeric, w numeric(25,2)); CREATE TABLE block (LIKE single)");
  const char* columns[] = {"v", "w"};
  for (const char* table : {"single", "block"}) {
    ASSERT_EQ(GX_stream_insert_table(stream_, table, 2, columns), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_set_write_mode(stream_, !strcmp(table, "block")), GXE_SUCCESS);
    // 12.345 and 99999.995 lie halfway between two hundredths, so the digits that are sent decide
    // how column w rounds them. Others are very small, very large or zero, where ways to print a
    // number tend to differ.
    for (const double v : {0.0, -0.01, 12.345, 99999.995, 0.00012, 1e-9, 1e20, 123456789.125, -1e4,
                           10000.5, 9007199254740993.0}) {
      ASSERT_EQ(GX_stream_set_double(stream_, 1, &v), GXE_SUCCESS);
      ASSERT_EQ(GX_stream_set_double(stream_, 2, &v), GXE_SUCCESS);
      ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS) << v;
    }
    ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  }
  // Compares every digit, and also the number and order of the rows.
  EXPECT_EQ(store_.psql("TABLE block"), store_.psql("TABLE single"));
  // A row that comes by itself has a savepoint.
  EXPECT_EQ(store_.psql("SELECT count(DISTINCT xmin::text) FROM block"), "1");
}

// Areas keep the borders that they have with their neighbours, also between the points of the grid.
TEST_F(PostgresqlValues, StayTheShapesThatTheyAre) {
  const char* columns[] = {"v"};
  // Hides the write of the fixture within this test, and sends a shape instead of the bound
  // storage.
  const auto write = [&](const GX_SHAPE* shape) {
    int32_t status = GX_stream_update_table(stream_, "t", 1, columns, "id = 1");
    if (!status) status = GX_stream_set_shape(stream_, 1, shape);
    if (!status) status = GX_stream_execute(stream_);
    GX_stream_close(stream_, 1);
    return status;
  };
  const Value kShapes[] = {
      {"geometry(Polygon,25832)",
       "POLYGON((500000.123456789 10,500000.5 20.00001,500010 20,500000.123456789 10))", 0},
      {"geometry(LineStringZ)", "LINESTRING Z (500000.123456789 10 1.23456,500001 10 2)", 0},
      {"geometry", "LINESTRING Z (500000.123456789 10 1.23456,500001 10 2)", 0},
      {"geometry(Point,25832)", "POINT (500000.123456789 10)", 0},
      {"geometry", "CURVEPOLYGON(CIRCULARSTRING(0 0,4 0,4 4,0 4,0 0),(1 1,3 3,3 1,1 1))", 0},
      {"geometry(MultiCurve,25832)", "MULTICURVE((5 5,3 5),CIRCULARSTRING(0 0,2 1,2 0))", 0},
      {"geometry(MultiLineString,25832)", "MULTILINESTRING((5 5,5 5))", 0},
      {"geometry", "MULTIPOLYGON(((0 0,4 0,4 4,0 0)))", 0},
      {"geometry(LineStringZ)", "LINESTRING Z (1 2 NaN,3 4 5.5)", 0},
      {"geometry(PointZ)", "POINT Z (1 2 NaN)", 0},
      {"geometry", "POINT Z (1 2 NaN)", 0},
      {"geometry", "MULTILINESTRING EMPTY", 0},
      // The smallest units that there are, beside the farthest origin.
      {"geometry", "SRID=0;CIRCULARSTRING(0 0,1 1,2 0)", 0},
      {"geography(Polygon)",
       "SRID=4326;POLYGON((0 0,1 0,1 1.123456789012,0 0),(.9 .1,.9 .2,.8 .1,.9 .1))", 0}};
  for (const auto& [type, text, unused] : kShapes) {
    SCOPED_TRACE(std::string(type) + " " + text);
    const bool names_system = strstr(text, "SRID") != nullptr;
    // Looks at the type, not the text: geometry(PointZ) gets no system, but plain geometry gets
    // 25832 even for a POINT Z. Texts that name their own SRID are left alone.
    const std::string system = names_system || strstr(type, "Z)") ? "" : "SRID=25832;";
    make({type, (system + text).c_str(), 0}, false);
    // Others may have one part or no height where this one has several.
    if (!strcmp(type, "geometry"))
      store_.psql("INSERT INTO t (v) VALUES ('" + system + "POINT(5 5)')");
    // The text form of a geometry is its binary form in hex, so the comparison covers the kind,
    // the system and every bit of the coordinates, which ST_AsText would not.
    const auto stored = [&] { return store_.psql("SELECT v::text FROM t WHERE id = 1"); };
    const std::string before = stored();
    const kob::testing::Coordref coordref = kob::testing::coordref();
    ASSERT_EQ(GX_table_get_coordref(handle_, "t", "v", 0, coordref.get()), GXE_SUCCESS);
    const kob::testing::Shape shape = kob::testing::shape(nullptr, coordref.get());
    ASSERT_EQ(GX_stream_fetch_row(stream_, "t", 1, 1, columns), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_get_shape(stream_, 1, shape.get()), GXE_SUCCESS);
    GX_stream_close(stream_, 1);
    ASSERT_EQ(write(shape.get()), GXE_SUCCESS);
    EXPECT_EQ(stored(), before);
    // Another one is another one, whatever there was.
    if (strstr(text, "MULTI") == nullptr && strcmp(type, "geometry") != 0) continue;
    // Puts a surface in place of the old shape, so that the line written next has to replace a
    // value of quite another kind.
    if (!strcmp(type, "geometry"))
      store_.psql("UPDATE t SET v = '" + system + "POLYHEDRALSURFACE(((0 0,1 0,0 1,0 0)))'");
    ASSERT_EQ(write(kob::testing::shape("LINESTRING(5 5,5.5 5)", coordref.get()).get()),
              GXE_SUCCESS);
    // The first part is the line itself, whether the column stores it as a plain line or, as a
    // MultiLineString column demands, within a collection.
    EXPECT_EQ(store_.psql("SELECT ST_AsText(ST_GeometryN(v, 1)) FROM t WHERE id = 1"),
              "LINESTRING(5 5,5.5 5)");
  }
}

// Nobody gets a number or a date that is another one.
TEST_F(PostgresqlValues, AreNoOthersWhereClientsHaveNone) {
  // The first two lie between neighbouring doubles: 9007199254740993 could only become ...992 or
  // ...994. The others are no number, no finite time, or years outside those that the client gets;
  // 5874897 is the last year of a PostgreSQL date.
  const Value kOdd[] = {{"numeric", "12345678901234567890.5", 0},
                        {"numeric", "9007199254740993", 0},
                        {"numeric(18,0)", "NaN", 0},
                        {"timestamp", "infinity", 0},
                        {"timestamptz", "-infinity", 0},
                        {"timestamptz", "0044-03-15 12:00:00+00 BC", 0},
                        {"date", "infinity", 0},
                        {"date", "5874897-12-31", 0}};
  for (const Value& value : kOdd)
    for (const bool has_unknown : {false, true}) {
      SCOPED_TRACE(std::string(value.type) + " " + value.text + (has_unknown ? " as text" : ""));
      make(value, has_unknown);
      EXPECT_EQ(read(has_unknown), GXE_INVALID_COLUMN_VALUE);
    }
}

TEST_F(PostgresqlValues, AreNumbersForStatisticsHoweverLong) {
  make({"numeric(20,0)", "18446744073709551615", 0}, false);
  char table[] = "t", *tables[] = {table};
  const GX_SQL_CONSTRUCT_A from{1, tables, nullptr};
  GX_STATS* stats = nullptr;
  ASSERT_EQ(GX_table_calculate_stats64(handle_, "v", GX_STATS_MAX, &from, 0, &stats), GXE_SUCCESS);
  // The literal is rounded to the nearest double, 2^64, so the maximum is expected as that double
  // and not as the exact whole number.
  EXPECT_EQ(stats->max, 18446744073709551615.0);
  GX_table_free_stats64(stats);
}

TEST_F(PostgresqlValues, StayWhatTheyAreInVersions) {
  make({"numeric", "0.1234567890123456789", 0}, false);
  ASSERT_EQ(register_table(handle_, "t", "id", GX_ROWID_ENGINE, true), GXE_SUCCESS);
  // Reads the row before the stream is set to the new state, so the storage holds the value of the
  // base table.
  ASSERT_EQ(read(false), GXE_SUCCESS);
  GX_STATEINFO* state = nullptr;
  ASSERT_EQ(GX_stateinfo_create(&state), GXE_SUCCESS);
  ASSERT_EQ(GX_state_new_edit64(handle_, state, 0, state), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_set_state64(stream_, state->state_id, -1, 0), GXE_SUCCESS);
  ASSERT_EQ(write(), GXE_SUCCESS);
  // The edit lands in kob_v1 instead of t, still with 19 digits, more than a double keeps.
  EXPECT_EQ(store_.psql("SELECT v FROM kob_v1"), "0.1234567890123456789");

  // What PostgreSQL keeps for each stream goes on to the next one.
  for (int i = 0; i < 20; ++i) {
    GX_STREAM* stream = nullptr;
    ASSERT_EQ(GX_stream_create(handle_, &stream), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_set_state64(stream, state->state_id, -1, 0), GXE_SUCCESS);
    // Only the first stream finds row 1. The deletion belongs to the state, so the later streams,
    // set to the same state, no longer see the row.
    ASSERT_EQ(GX_stream_delete_row64(stream, "t", 1), i ? GXE_ROW_NOT_FOUND : GXE_SUCCESS);
    GX_stream_free(stream);
  }
  GX_stateinfo_free(state);
  // Twenty-one streams have used the state by now; if each kept a setting of its own, about as
  // many would be found. With true, current_setting gives NULL for a name that doesn't exist, and
  // such names are not counted.
  EXPECT_LE(number("SELECT count(*) FROM generate_series(1, 50) n WHERE "
                   "current_setting('kob.states_' || n, true) <> ''"),
            2);
}

// Programs for psql begin with it.
TEST_F(PostgresqlValues, StayLettersWhateverEncodingIsSet) {
  store_.psql("CREATE TABLE t (name text)");
  for (const char* sql : {"SET client_encoding = 'LATIN1'", "SET NAMES 'WIN1252'",
                          "SELECT set_config('client_encoding', 'LATIN1', false)"}) {
    ASSERT_EQ(run(sql), GXE_SUCCESS);
    ASSERT_EQ(run("INSERT INTO t VALUES ('Köln')"), GXE_SUCCESS);
    // This alone would not be enough: if ö were taken for two LATIN1 letters when stored, the way
    // back would turn them into the same two bytes and look right. The psql call below shows what
    // is really stored, and empties the table for the next round.
    EXPECT_EQ(first_text("SELECT name FROM t"), "Köln") << sql;
    EXPECT_EQ(store_.psql("DELETE FROM t RETURNING name"), "Köln") << sql;
  }
}

}  // namespace
