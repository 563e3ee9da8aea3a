// What SQL computes has the same type in every database, and with any number of rows.
#include <gtest/gtest.h>

#include <functional>
#include <string>
#include <utility>

#include "tests/support/places.h"
#include "tests/support/store.h"
#include "tests/support/test_store.h"

namespace {

// Checks that the type a stream describes for a computed column follows from the statement and the
// declared columns, not from the rows that happen to be stored. The fixture creates one table and
// three views; the tests prepare statements on the inherited stream_, describe the first column
// and compare its type. type_of leaves its statement prepared, so that read_all or a plain execute
// can go on with it, and the caller closes the stream before the next one. Further tests cover
// bound values, tables made from queries, columns altered by another connection, and shapes copied
// into new tables, which a second fixture reads back.
class ResultTypes : public kob::test::Store {
 protected:
  void SetUp() override {
    ASSERT_NO_FATAL_FAILURE(Store::SetUp());
    // The two databases name the date column's type differently, yet one list of expectations
    // serves both: born has to come out as GX_DATE_TYPE from either.
    const std::string date = kob::test::TestStore::is_sqlite() ? "realdate" : "timestamp";
    ASSERT_EQ(
        run(("CREATE TABLE p (id integer PRIMARY KEY, pop integer, big bigint, small smallint, "
             "area double precision, name varchar(40), born " +
             date + ")")
                .c_str()),
        0);
    ASSERT_EQ(run("CREATE VIEW v AS SELECT id, pop * 2 AS twice, max(born) AS last FROM p GROUP BY "
                  "id, pop"),
              0);
    // The branches differ in width, so the type of n cannot be taken from the first SELECT alone:
    // integer with bigint is expected to give GX_INT64_TYPE, and integer with double precision, in
    // own_kinds below, GX_FLOAT64_TYPE.
    ASSERT_EQ(run("CREATE VIEW both_kinds AS SELECT pop AS n FROM p UNION ALL SELECT big FROM p"),
              0);
    // SQLite keeps temporary views in a schema of their own, so this also covers a definition that
    // is not found among the stored ones.
    ASSERT_EQ(run("CREATE TEMPORARY VIEW own_kinds AS SELECT pop AS n FROM p UNION ALL SELECT area "
                  "FROM p"),
              0);
  }

  // Asks for the type before anything is executed, so no row can have influenced the answer. A
  // value for a marker has to be bound before this call, because the prepare happens here.
  int32_t type_of(const std::string& sql) {
    GX_COLUMN_DEF_A column{};
    EXPECT_EQ(GX_stream_prepare_sql(stream_, sql.c_str()), 0);
    EXPECT_EQ(GX_stream_describe_column(stream_, 1, &column), 0);
    return column.kob_type;
  }

  // Reads all rows of a statement that is defined, by the getter for the type.
  int32_t read_all(int32_t type) {
    int32_t status = GX_stream_execute(stream_);
    // The loop ends with the first status that is not zero: GXE_STREAM_FINISHED once all rows were
    // read, otherwise the error of the execution, a fetch or a getter. The next fetch happens only
    // while status is zero, so it cannot overwrite an error.
    while (!status && !(status = GX_stream_fetch(stream_))) {
      int64_t whole = 0;
      int16_t small = 0;
      double real = 0;
      GX_DBTIMESTAMPTZINFO moment{};
      WChar* text = nullptr;
      // GX_INT32_TYPE and GX_INT64_TYPE have no branch of their own and are both read by the
      // 64-bit getter at the end.
      status = type == GX_INT16_TYPE     ? GX_stream_get_smallint(stream_, 1, &small)
               : type == GX_FLOAT64_TYPE ? GX_stream_get_double(stream_, 1, &real)
               : type == GX_DATE_TYPE    ? GX_stream_get_oledate(stream_, 1, &real)
               : type == GX_STRING_TYPE  ? GX_stream_get_dynamic_string(stream_, 1, &text)
               : type == GX_TIMESTAMP_TZ ? GX_stream_get_timestamptz(stream_, 1, &moment)
                                         : GX_stream_get_int64(stream_, 1, &whole);
      GX_stream_free_dynamic_string(text);
      // NULL is an ordinary result here: in the row that has only an id, pop + 1 has no value.
      // Clearing the status lets the loop reach the rows after it.
      if (status == GXE_NULL_VALUE) status = 0;
    }
    return status;
  }

  // Binds a value for the next definition.
  template <class Number>
  void bind(int32_t type, const Number& value) {
    // Static, because the stream keeps the address of the indicator and reads it after this
    // function has returned. For the same reason value must be a variable of the caller that lives
    // until the execution, not a temporary.
    static uint16_t present = GX_VALUE_PRESENT;
    ASSERT_EQ(GX_stream_set_dynamic_bind(stream_, 1, type, sizeof value,
                                         const_cast<Number*>(&value), &present),
              0);
  }
};

// Pairs a statement with the type of its first column. The width follows from the declared types
// and the operation: sum(pop) over an integer needs 64 bits, sum(big) over a bigint becomes a
// double, and -small stays at 16 bits. The literal 3000000000 is above 2147483647 and so is a
// 64-bit integer, while a comparison counts as a 32-bit one.
constexpr struct {
  const char* sql;
  int32_t type;
} kComputed[] = {
    {"SELECT count(*) FROM p", GX_INT64_TYPE},
    {"SELECT sum(pop) FROM p WHERE id > 0", GX_INT64_TYPE},
    {"SELECT sum(small) FROM p", GX_INT64_TYPE},
    {"SELECT sum(big) FROM p", GX_FLOAT64_TYPE},
    {"SELECT sum(area) FROM p", GX_FLOAT64_TYPE},
    {"SELECT avg(pop) FROM p", GX_FLOAT64_TYPE},
    {"SELECT max(pop) FROM p", GX_INT32_TYPE},
    {"SELECT max(born) FROM p", GX_DATE_TYPE},
    {"SELECT min(name) FROM p", GX_STRING_TYPE},
    {"SELECT -small FROM p", GX_INT16_TYPE},
    {"SELECT pop + 1 FROM p", GX_INT32_TYPE},
    {"SELECT (pop + 1) * big FROM p", GX_INT64_TYPE},
    {"SELECT pop / 2.0 FROM p", GX_FLOAT64_TYPE},
    {"SELECT 3000000000", GX_INT64_TYPE},
    {"SELECT pop > 3 AND name LIKE 'a%' FROM p", GX_INT32_TYPE},
    {"SELECT name || '!' FROM p", GX_STRING_TYPE},
    {"SELECT length(name) FROM p", GX_INT32_TYPE},
    {"SELECT coalesce(pop, 0) FROM p", GX_INT32_TYPE},
    {"SELECT coalesce(small, big) FROM p", GX_INT64_TYPE},
    {"SELECT nullif(pop, 1) FROM p", GX_INT32_TYPE},
    {"SELECT CASE WHEN pop < 3 THEN 0 ELSE 2.5 END FROM p", GX_FLOAT64_TYPE},
    {"SELECT CASE pop WHEN 1 THEN NULL ELSE born END FROM p", GX_DATE_TYPE},
    {"SELECT CAST(pop AS bigint) * 1000000 FROM p", GX_INT64_TYPE},
    {"SELECT lag(pop) OVER (ORDER BY id) FROM p", GX_INT32_TYPE},
    {"SELECT row_number() OVER (ORDER BY id) FROM p", GX_INT64_TYPE},
    {"SELECT (SELECT max(born) FROM p AS q WHERE q.id = p.pop) FROM p", GX_DATE_TYPE},
    {"SELECT (SELECT p.small + q.big FROM p AS q WHERE q.id = 1) FROM p", GX_INT64_TYPE},
    {"SELECT total + 1 FROM (SELECT max(pop) AS total, id FROM p GROUP BY id) AS t", GX_INT32_TYPE},
    {"SELECT t.last FROM (SELECT max(born) AS last FROM p) AS t", GX_DATE_TYPE},
    {"WITH t (a, b) AS (SELECT pop + 1, max(born) FROM p GROUP BY pop) SELECT b FROM t",
     GX_DATE_TYPE},
    {"WITH RECURSIVE i (x) AS (SELECT 1 UNION ALL SELECT x + 1 FROM i WHERE x < 9) SELECT x FROM i",
     GX_INT32_TYPE},
    {"SELECT CURRENT_DATE", GX_DATE_TYPE},
    {"SELECT CURRENT_TIMESTAMP", GX_TIMESTAMP_TZ},
    {"SELECT max(today) FROM (SELECT CURRENT_DATE AS today FROM p) AS t", GX_DATE_TYPE},
    {"SELECT CURRENT_DATE - DATE '2021-01-31'", GX_INT32_TYPE},
    {"SELECT born + INTERVAL '1 day' FROM p", GX_DATE_TYPE},
    {"SELECT twice FROM v", GX_INT32_TYPE},
    {"SELECT max(last) FROM v AS seen", GX_DATE_TYPE},
    {"SELECT pop FROM p UNION ALL SELECT big FROM p", GX_INT64_TYPE},
    {"SELECT small FROM p UNION SELECT area FROM p", GX_FLOAT64_TYPE},
    {"SELECT n FROM both_kinds", GX_INT64_TYPE},
    {"SELECT n FROM own_kinds", GX_FLOAT64_TYPE},
    {"SELECT * FROM (SELECT count(*) AS n, 1.5 AS x FROM p) AS t", GX_INT64_TYPE},
};

TEST_F(ResultTypes, FollowFromTheTextAndTheColumns) {
  // The changes build on each other and must run in this order. The table is emptied, then gets id
  // 1 with NULL in all other columns, then ids 2 to 2000 with values, so the last round reads 2000
  // rows, the one of NULLs among them.
  const struct {
    const char* rows;
    std::string sql;
  } kTables[] = {
      {"no rows", "DELETE FROM p"},
      {"a row of NULLs", "INSERT INTO p (id) VALUES (1)"},
      {"many rows",
       "WITH RECURSIVE i (x) AS (SELECT 2 UNION ALL SELECT x + 1 FROM i WHERE x < 2000) INSERT "
       "INTO "
       "p (id, pop, big, small, area, name) SELECT x, x, x, x, x, 'a' FROM i"},
  };
  for (const auto& [rows, change] : kTables) {
    ASSERT_EQ(run(change.c_str()), 0);
    for (const auto& [sql, type] : kComputed) {
      SCOPED_TRACE(std::string(sql) + ", " + rows);
      const int32_t found = type_of(sql);
      EXPECT_EQ(found, type);
      // Reads by the type that was found, not by the expected one: the getter that fits the
      // description has to carry the values of all rows.
      EXPECT_EQ(read_all(found), GXE_STREAM_FINISHED);
      ASSERT_EQ(GX_stream_close(stream_, 1), 0);
    }
  }
}

TEST_F(ResultTypes, AreThoseOfTheFunctionsOfSpatiaLite) {
  if (!kob::test::TestStore::is_sqlite()) return;
  // The type has to come from the extension's functions, as the statements below read no table. It
  // is therefore loaded before the first of them is prepared.
  ASSERT_EQ(GX_connection_load_extension(handle_, "mod_spatialite", nullptr), GXE_SUCCESS);
  const std::string line = "(ST_GeomFromText('LINESTRING (0 0, 3 4)'))";
  double length = 0;
  ASSERT_EQ(type_of("SELECT ST_Length" + line), GX_FLOAT64_TYPE);
  ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_fetch(stream_), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_get_double(stream_, 1, &length), GXE_SUCCESS);
  // The line runs from (0 0) to (3 4), so its length is the root of 9 + 16. That is exactly 5 and
  // needs no tolerance.
  EXPECT_EQ(length, 5);
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  GX_BLOB_INFO wkb{};
  ASSERT_EQ(type_of("SELECT ST_AsBinary" + line), GX_BLOB_TYPE);
  ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_fetch(stream_), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_get_blob(stream_, 1, &wkb), GXE_SUCCESS);
  // Well-known binary of a line with two points: 1 byte for the byte order, 4 for the type, 4 for
  // the number of points and 2 * 16 for the coordinates, 41 in all.
  EXPECT_EQ(wkb.blob_length, 41);
  GX_blob_free(&wkb);
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
}

TEST_F(ResultTypes, AreThoseOfBoundValuesToo) {
  KOB_ONLY_SQLITE("PostgreSQL is not told the types of values");
  const int32_t number = 5;
  const int64_t large = 5;
  const double real = 1.5;
  // The same text, pop + ?, is expected to have three different types, depending only on what was
  // bound. The last case is the counterpart: a double in the WHERE clause leaves sum(pop) at
  // GX_INT64_TYPE.
  const struct {
    const char* sql;
    std::function<void()> bind;
    int32_t type;
  } kCases[] = {
      {"SELECT pop + ? FROM p", [&] { bind(GX_INT32_TYPE, number); }, GX_INT32_TYPE},
      {"SELECT pop + ? FROM p", [&] { bind(GX_INT64_TYPE, large); }, GX_INT64_TYPE},
      {"SELECT pop + ? FROM p", [&] { bind(GX_FLOAT64_TYPE, real); }, GX_FLOAT64_TYPE},
      {"SELECT sum(pop) FROM p WHERE id < ?", [&] { bind(GX_FLOAT64_TYPE, real); }, GX_INT64_TYPE},
  };
  ASSERT_EQ(run("INSERT INTO p (id, pop) VALUES (1, 7)"), 0);
  for (const auto& [sql, bind_value, type] : kCases) {
    SCOPED_TRACE(std::string(sql) + ", " + std::to_string(type));
    // Must come before type_of, since the type is asked for right after the prepare.
    bind_value();
    EXPECT_EQ(type_of(sql), type);
    EXPECT_EQ(read_all(type), GXE_STREAM_FINISHED);
    ASSERT_EQ(GX_stream_close(stream_, 1), 0);
  }
}

// A query that names the table has the same columns as a statement with this text.
TEST_F(ResultTypes, AreThoseOfQueriesToo) {
  const char *columns[] = {"count(*)"}, *tables[] = {"p"};
  const GX_SQL_CONSTRUCT_A construct{1, const_cast<char**>(tables), nullptr};
  ASSERT_EQ(run("INSERT INTO p (id) VALUES (1), (2)"), 0);
  // Starts at a number that no count can have, so a fetch that writes nothing into the bound
  // variable would be noticed.
  int64_t count = -1;
  uint16_t indicator = 0;
  ASSERT_EQ(GX_stream_query(stream_, 1, columns, &construct), 0);
  ASSERT_EQ(GX_stream_bind_output_column(stream_, 1, &count, &indicator), 0);
  ASSERT_EQ(GX_stream_execute(stream_), 0);
  ASSERT_EQ(GX_stream_fetch(stream_), 0);
  EXPECT_EQ(count, 2);
}

TEST_F(ResultTypes, LetCountsBeReadAsIntegers) {
  int32_t number = 0;
  ASSERT_EQ(run("INSERT INTO p (id, big) VALUES (1, 3000000000)"), 0);
  ASSERT_EQ(GX_stream_prepare_sql(stream_, "SELECT count(*), max(big) FROM p"), 0);
  ASSERT_EQ(GX_stream_execute(stream_), 0);
  ASSERT_EQ(GX_stream_fetch(stream_), 0);
  // count(*) is described as a 64-bit integer, but the 32-bit getter delivers it as long as the
  // value fits.
  EXPECT_EQ(GX_stream_get_integer(stream_, 1, &number), 0);
  EXPECT_EQ(number, 1);
  // max(big) is 3000000000, more than the 2147483647 that fit. The getter reports this and leaves
  // the variable alone, so number still holds the 1 from the first column.
  EXPECT_EQ(GX_stream_get_integer(stream_, 2, &number), GXE_OVERFLOW_32BIT);
  EXPECT_EQ(number, 1);
}

// As a double it would be another number.
TEST_F(ResultTypes, RefuseASumThatTheyCannotHold) {
  // 9007199254740992 is 2 to the power of 53, from where on a double holds only even integers. The
  // sum with 1 is odd and would be rounded to a neighbour.
  ASSERT_EQ(run("INSERT INTO p (id, big) VALUES (1, 9007199254740992), (2, 1)"), 0);
  double real = 0;
  ASSERT_EQ(GX_stream_prepare_sql(stream_, "SELECT sum(big) FROM p"), 0);
  ASSERT_EQ(GX_stream_execute(stream_), 0);
  ASSERT_EQ(GX_stream_fetch(stream_), 0);
  // The execution and the fetch succeed; only the getter refuses. Cast to bigint, the same sum can
  // be read exactly.
  EXPECT_EQ(GX_stream_get_double(stream_, 1, &real), GXE_INVALID_COLUMN_VALUE);
  ASSERT_EQ(GX_stream_close(stream_, 1), 0);
  EXPECT_EQ(number("SELECT CAST(sum(big) AS bigint) FROM p"), 9007199254740993);
}

// Also a table that SQL makes of a query, where dates stay dates.
TEST_F(ResultTypes, AreThoseOfTheColumnsThatAreMadeOfThem) {
  ASSERT_EQ(run("INSERT INTO p (id, pop) VALUES (1, 7)"), 0);
  for (const std::string kind : {"TABLE", "TEMPORARY TABLE"}) {
    SCOPED_TRACE(kind);
    // born is NULL in the only row, so no stored value could show that it is a date. The type has
    // to come with the definition of the new table.
    ASSERT_EQ(run(("CREATE " + kind + " made AS SELECT born, pop + 1 AS next, sum(pop) AS total, " +
                   "name FROM p GROUP BY born, pop, name")
                      .c_str()),
              0);
    // Naming std::pair once is enough: it fixes the element type of the list, to which the other
    // braces are converted.
    for (const auto& [column, type] : {std::pair("born", GX_DATE_TYPE),
                                       {"next", GX_INT32_TYPE},
                                       {"total", GX_INT64_TYPE},
                                       {"name", GX_STRING_TYPE}}) {
      EXPECT_EQ(type_of(std::string("SELECT ") + column + " FROM made"), type) << column;
      ASSERT_EQ(GX_stream_close(stream_, 1), 0);
    }
    EXPECT_EQ(number("SELECT next FROM made"), 8);
    ASSERT_EQ(run("DROP TABLE made"), 0);
    // Bound values change nothing about that.
    const double day = 44197;  // 2021-01-01
    bind(GX_DATE_TYPE, day);
    ASSERT_EQ(
        run(("CREATE " + kind + " made AS SELECT born, coalesce(born, ?) AS day FROM p").c_str()),
        0);
    for (const std::string column : {"born", "day"}) {
      EXPECT_EQ(type_of("SELECT " + column + " FROM made"), GX_DATE_TYPE) << column;
      ASSERT_EQ(GX_stream_close(stream_, 1), 0);
    }
    // born is NULL, so coalesce took the bound 44197. Finding the row by its date shows that the
    // value arrived as that day and not just as a number.
    EXPECT_EQ(number("SELECT count(*) FROM made WHERE day = '2021-01-01'"), 1);
    ASSERT_EQ(run("DROP TABLE made"), 0);
  }
}

TEST_F(ResultTypes, KeepShapesInATableThatIsMadeOfThem) {
  KOB_ONLY_SQLITE("in PostgreSQL such a table is one of another program");
  ASSERT_EQ(run("CREATE TABLE towns (id INTEGER PRIMARY KEY, n integer)"), 0);
  // The statement above declares no shape column; it comes with the layer, so this has to precede
  // the SELECT of shape.
  ASSERT_EQ(make_layer(u"towns"), 0);
  // The row gets no shape, so the type of the copied column cannot be learned from a value.
  ASSERT_EQ(run("INSERT INTO towns (id) VALUES (1)"), 0);
  const int32_t first = 1;
  bind(GX_INT32_TYPE, first);
  ASSERT_EQ(run("CREATE TABLE made AS SELECT id, shape FROM towns WHERE id = ?"), 0);
  EXPECT_EQ(type_of("SELECT shape FROM made"), GX_SHAPE_TYPE);
  ASSERT_EQ(GX_stream_close(stream_, 1), 0);
  // As in PostgreSQL, its column is no layer yet for who makes one of it.
  EXPECT_EQ(make_layer(u"made"), 0);
  EXPECT_EQ(make_layer(u"made"), GXE_LAYER_EXISTS);
}

// Statements that rest in the meantime have the old columns.
TEST_F(ResultTypes, AreThoseThatOthersHaveGivenAColumn) {
  KOB_ONLY_SQLITE("another user waits for who has read the table");
  GX_CONNECTION* const other = new_connection();
  GX_STREAM* second = nullptr;
  ASSERT_EQ(GX_stream_create(handle_, &second), 0);
  const char* sql = "SELECT big FROM p";
  // Both streams are prepared before the table changes and are not executed, so each rests with
  // big as a bigint.
  ASSERT_EQ(GX_stream_prepare_sql(stream_, sql), 0);
  ASSERT_EQ(GX_stream_prepare_sql(second, sql), 0);
  // The view reads big, and SQLite refuses to drop a column that a view still uses.
  ASSERT_EQ(run(other, "DROP VIEW both_kinds"), 0);
  ASSERT_EQ(run(other, "ALTER TABLE p DROP COLUMN big"), 0);
  ASSERT_EQ(run(other, "ALTER TABLE p ADD COLUMN big varchar(20)"), 0);
  // Each round first closes one of the streams, in the second round the other one. Then the same
  // text is prepared on stream_ and must show the new varchar, whichever old statement was given
  // back last.
  for (GX_STREAM* last : {stream_, second, stream_}) {
    ASSERT_EQ(GX_stream_close(last, 1), 0);
    ASSERT_EQ(GX_stream_close(stream_, 1), 0);
    EXPECT_EQ(type_of(sql), GX_STRING_TYPE);
    EXPECT_EQ(GX_stream_execute(stream_), 0);
  }
  GX_stream_free(second);
  GX_connection_free(other);
}

// What others commit between the definition and the execution is in the result.
TEST_F(ResultTypes, ComeWithoutAResultThatGrowsOld) {
  GX_CONNECTION* const other = new_connection();
  // At the prepare the largest id is still i - 1, and the other connection commits i before the
  // execution. A result computed too early would therefore be one behind in each round.
  for (int32_t i = 1; i <= 20; ++i) {
    ASSERT_EQ(GX_stream_prepare_sql(stream_, "SELECT max(id) FROM p"), 0);
    ASSERT_EQ(run(other, "INSERT INTO p (id) VALUES (" + std::to_string(i) + ")"), 0);
    int32_t last = 0;
    ASSERT_EQ(GX_stream_execute(stream_), 0);
    ASSERT_EQ(GX_stream_fetch(stream_), 0);
    EXPECT_EQ(GX_stream_get_integer(stream_, 1, &last), 0);
    EXPECT_EQ(last, i);
    ASSERT_EQ(GX_stream_close(stream_, 1), 0);
  }
  GX_connection_free(other);
}

class ShapesOfResults : public kob::test::Places {
 protected:
  // Where the first shape of a table lies, or the status.
  double x_in(const std::string& table) {
    GX_ENVELOPE place{};
    int32_t status = GX_stream_prepare_sql(stream_, ("SELECT shape FROM " + table).c_str());
    // Each step runs only if the one before succeeded, so status keeps the first error, and the
    // stream is closed in either case.
    if (!status) status = GX_stream_execute(stream_);
    if (!status) status = GX_stream_fetch(stream_);
    if (!status) status = GX_stream_get_shape(stream_, 1, shape_);
    if (!status) status = GX_shape_get_extent(shape_, 0, &place);
    EXPECT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
    // A status is returned in place of the coordinate. The tests can tell them apart because they
    // expect 1.5, which no whole number equals.
    return status ? status : place.minx;
  }
};

// The copies again and kept are both made from temporary tables. again is read after its source
// was dropped and kept after two copies, so the shapes may depend neither on the source table nor
// on its name, which changes in between.
TEST_F(ShapesOfResults, AreShapesInTemporaryTables) {
  insert(1, "POINT (1.5 2)");
  ASSERT_EQ(run("CREATE TEMP TABLE made AS SELECT id, shape FROM places"), GXE_SUCCESS);
  EXPECT_DOUBLE_EQ(x_in("made"), 1.5);
  ASSERT_EQ(run("ALTER TABLE made RENAME TO moved"), GXE_SUCCESS);
  ASSERT_EQ(run("CREATE TEMPORARY TABLE again AS SELECT * FROM moved"), GXE_SUCCESS);
  ASSERT_EQ(run("DROP TABLE moved"), GXE_SUCCESS);
  EXPECT_DOUBLE_EQ(x_in("again"), 1.5);
  ASSERT_EQ(run("CREATE TABLE kept AS SELECT * FROM again"), GXE_SUCCESS);
  EXPECT_DOUBLE_EQ(x_in("kept"), 1.5);
}

// A name may be that of a table in the store, whose layer has another reference.
TEST_F(ShapesOfResults, AreThoseOfTheirOwnTable) {
  KOB_ONLY_SQLITE("there it has another schema");
  insert(1, "POINT (1.5 2)");
  ASSERT_EQ(run("CREATE TABLE other (id integer)"), GXE_SUCCESS);
  ASSERT_EQ(make_layer(u"other"), GXE_SUCCESS);
  // In SQLite a name without a schema finds the temporary table first, so the reads of other below
  // mean this copy and not the stored layer.
  ASSERT_EQ(run("CREATE TABLE temp.other AS SELECT id, shape FROM places"), GXE_SUCCESS);
  ASSERT_EQ(run("CREATE TABLE main.kept AS SELECT id, shape FROM places"), GXE_SUCCESS);
  EXPECT_DOUBLE_EQ(x_in("other"), 1.5);
  EXPECT_DOUBLE_EQ(x_in("kept"), 1.5);
  // Nor has it the rows of that table's index.
  GX_FILTER_A filter{"other", "shape", GX_SHAPE_FILTER, {}, "", SM_AI, 1, nullptr, nullptr};
  filter.shape = shape_;
  // The square from 0 to 9 contains the point (1.5 2). The stored layer other has no rows, so a
  // search by its index would find nothing and the fetch below would report the end.
  ASSERT_EQ(GX_shape_generate_from_text("POLYGON ((0 0, 9 0, 9 9, 0 9, 0 0))", shape_), 0);
  char* tables[] = {filter.table};
  const char* columns[] = {"id"};
  const GX_SQL_CONSTRUCT_A from{1, tables, nullptr};
  ASSERT_EQ(GX_stream_query(stream_, 1, columns, &from), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_set_spatial_constraints64(stream_, 1, 0, 1, &filter), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_fetch(stream_), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
}

}  // namespace
