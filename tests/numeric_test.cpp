// "numeric" is exact: amounts have the digits that their column is declared with, and are divided
// as fractions, whole ones as well.
#include <gtest/gtest.h>

#include <algorithm>
#include <charconv>
#include <cstring>
#include <ctime>
#include <string>
#include <string_view>

#include "tests/support/elsewhere.h"
#include "tests/support/store.h"

namespace {

using kob::test::TestStore;

// Checks that SQL on numeric columns gives exact decimal results, by comparing what a client reads
// with the text of the expected value. Tests make tables with run(), or with run_elsewhere() where
// the rows have to come from another program, and read one value back with value(). The helpers
// share stream_, and close it before they return so that the next statement finds it free;
// value_with() binds a number first and leaves the closing to value(). A refused statement turns
// into the text "refused" or a status other than 0, so tables of cases can hold refusals beside
// values.
class Numeric : public kob::test::Store {
 protected:
  // The first value of the first row as a client has it, "NULL", or "refused".
  std::string value(const std::string& sql) {
    // A fetch that finds no row has a status other than 0 as well, so an empty result also reads
    // as "refused". Tests that expect no rows therefore select count(*).
    if (GX_stream_prepare_sql(stream_, sql.c_str()) || GX_stream_execute(stream_) ||
        GX_stream_fetch(stream_))
      return closed("refused");
    // The described type chooses the getter. A numeric(12,2) comes as a double, so 20.00 reads as
    // "20" here; types without a getter of their own are read as strings.
    GX_COLUMN_DEF_A column{};
    EXPECT_EQ(GX_stream_describe_column(stream_, 1, &column), GXE_SUCCESS) << sql;
    char text[100] = "";
    double real = 0;
    // At most one of the two integers is filled. The other stays 0, so their sum below is the
    // value.
    int64_t whole = 0;
    int32_t number = 0;
    const int32_t status =
        column.kob_type == GX_FLOAT64_TYPE ? GX_stream_get_double(stream_, 1, &real)
        : column.kob_type == GX_INT64_TYPE ? GX_stream_get_int64(stream_, 1, &whole)
        : column.kob_type == GX_INT32_TYPE ? GX_stream_get_integer(stream_, 1, &number)
                                           : GX_stream_get_string(stream_, 1, text);
    // 15 digits are what a double surely holds. They also hide small errors: 0.1 + 0.2 in doubles
    // would read as "0.3" here, so exactness is tested by comparisons within SQL. to_chars writes
    // no terminator, hence the 0 at its end.
    if (column.kob_type == GX_FLOAT64_TYPE)
      *std::to_chars(text, text + sizeof text, real, std::chars_format::general, 15).ptr = 0;
    if (column.kob_type == GX_INT64_TYPE || column.kob_type == GX_INT32_TYPE)
      snprintf(text, sizeof text, "%lld", static_cast<long long>(whole + number));
    // NULL has a status of its own and must be told apart before the other statuses count as
    // refusals.
    return closed(status == GXE_NULL_VALUE ? "NULL" : status ? "refused" : text);
  }
  std::string value_with(const std::string& sql, double bound) {
    // The indicator and the bound number live until value() has executed the statement, as both
    // are locals of this call.
    uint16_t indicator = GX_VALUE_PRESENT;
    EXPECT_EQ(GX_stream_set_dynamic_bind(stream_, 1, GX_FLOAT64_TYPE, 0, &bound, &indicator), 0);
    return value(sql);
  }
  // Passes its argument through, so that value() can close the stream in the same statement that
  // returns.
  std::string closed(const std::string& value) {
    GX_stream_close(stream_, 1);
    return value;
  }
  int32_t type_of(const std::string& column) {
    GX_COLUMN_DEF_A described{};
    // The statement is prepared and described but not executed, so the table needs no rows.
    EXPECT_EQ(GX_stream_prepare_sql(stream_, ("SELECT " + column + " FROM t").c_str()), 0);
    EXPECT_EQ(GX_stream_describe_column(stream_, 1, &described), GXE_SUCCESS);
    GX_stream_close(stream_, 1);
    return described.kob_type;
  }
  int32_t run_with(const char* sql, double bound) {
    uint16_t indicator = GX_VALUE_PRESENT;
    // Each step runs only if those before it succeeded, so the first failure is the one returned.
    // The stream is closed in either case.
    int32_t status = GX_stream_set_dynamic_bind(stream_, 1, GX_FLOAT64_TYPE, 0, &bound, &indicator);
    if (!status) status = GX_stream_prepare_sql(stream_, sql);
    if (!status) status = GX_stream_execute(stream_);
    GX_stream_close(stream_, 1);
    return status;
  }
  int32_t insert_by_stream(const char* column, double value) {
    const char* columns[] = {column};
    // Takes the way of the streams, without an INSERT in SQL, so rounding is tested where no
    // statement text could be changed.
    int32_t status = GX_stream_insert_table(stream_, "t", 1, columns);
    if (!status) status = GX_stream_set_double(stream_, 1, &value);
    if (!status) status = GX_stream_execute(stream_);
    GX_stream_close(stream_, 1);
    return status;
  }
  void run_elsewhere(const std::string& sql) const { kob::test::run_elsewhere(path_, sql); }
};

TEST_F(Numeric, HasTheDigitsOfItsColumn) {
  // Halves are rounded away from zero by their decimal digits. The double nearest to 1.005 is a
  // little less than it, so rounding that would give 1, not 1.01. A value must fit after rounding:
  // 9999999999.995 becomes 10000000000.00, with eleven digits before the point where numeric(12,2)
  // has room for ten. numeric(3,5) has three digits that end at the fifth place, so 0.00999 is its
  // largest value and 0.01 is refused. Without declared digits nothing is rounded.
  const struct {
    const char *declaration, *written, *held;
  } kValues[] = {
      {"numeric(12,2)", "1.005", "1.01"},
      {"numeric(12,2)", "2.675", "2.68"},
      {"decimal(12, 2)", "19.999", "20"},
      {"dec(12,2)", "-1.005", "-1.01"},
      {"numeric(12,2)", "'2.675'", "2.68"},
      {"numeric(12,2)", "0.004", "0"},
      {"numeric(12,2)", "1.005 + 0", "1.01"},
      {"numeric(12,2)", "2.1 * 1.05", "2.21"},
      {"numeric(12,2)", "9999999999.994", "9999999999.99"},
      {"numeric(12,2)", "9999999999.995", "refused"},
      {"numeric(12,2)", "12345678901", "refused"},
      {"numeric(12,2)", "12345678901.5 - 0", "refused"},
      {"numeric(12,2)", "'12,5'", "refused"},
      {"numeric(3,5)", "0.001234", "0.00123"},
      {"numeric(3,5)", "0.01", "refused"},
      {"numeric(4)", "2.5", "3"},
      {"numeric(4)", "-2.5", "-3"},
      {"numeric(4,0)", "9999.5", "refused"},
      {"numeric(18)", "123456789012345678", "123456789012345678"},
      {"numeric(20)", "1234567890123456789", "1234567890123456789"},
      {"numeric", "1.005", "1.005"},
      {"double precision", "1.005", "1.005"},
  };
  for (const auto& [declaration, written, held] : kValues) {
    SCOPED_TRACE(std::string(declaration) + ": " + written);
    const std::string text = written;
    ASSERT_EQ(run(("CREATE TABLE t (id integer, x " + std::string(declaration) + ")").c_str()), 0);
    ASSERT_EQ(run("INSERT INTO t (id) VALUES (1)"), 0);
    // Adds row 2, compares it and deletes it again, so row 1 is alone when the next way of writing
    // starts. The delete runs after a refused insert too, and then finds nothing.
    const auto check = [&](const std::string& sql) {
      const int32_t status = run(sql.c_str());
      EXPECT_EQ(status ? "refused" : value("SELECT x FROM t WHERE id = 2"), held) << sql;
      ASSERT_EQ(run("DELETE FROM t WHERE id = 2"), 0);
    };
    check("INSERT INTO t VALUES (2, " + text + ")");
    // The rows selected from t are just row 1, so this adds one row. Quoted texts are tested in
    // VALUES and UPDATE only.
    if (text[0] != '\'') check("INSERT INTO t SELECT 2, " + text + " FROM t");
    // Row 1 is the only row left, so the UPDATE and the SELECT need no condition.
    EXPECT_EQ(run(("UPDATE t SET x = " + text).c_str()) ? "refused" : value("SELECT x FROM t"),
              held);
    ASSERT_EQ(run("DROP TABLE t"), 0);
  }
}

TEST_F(Numeric, RoundsWhatIsBoundAndStreamed) {
  ASSERT_EQ(run("CREATE TABLE t (x numeric(12,2), n numeric(4))"), 0);
  // The bound double is a little less than 1.005, yet 1.01 is expected: the shortest decimal
  // digits of the double count, not its binary value.
  ASSERT_EQ(run_with("INSERT INTO t (x) VALUES (?)", 1.005), 0);
  EXPECT_EQ(value("SELECT x FROM t"), "1.01");
  ASSERT_EQ(run_with("UPDATE t SET n = ?", 2.5), 0);
  EXPECT_EQ(value("SELECT n FROM t"), "3");
  // 1e10 has eleven digits before the point, one more than numeric(12,2) has room for.
  EXPECT_NE(run_with("UPDATE t SET x = ?", 1e10), 0);
  ASSERT_EQ(run("DELETE FROM t"), 0);
  ASSERT_EQ(insert_by_stream("x", 19.999), 0);
  EXPECT_EQ(value("SELECT x FROM t"), "20");
  EXPECT_NE(insert_by_stream("x", 1e10), 0);
  // The row of 19.999 is still the only one: the refused insert has left nothing behind.
  EXPECT_EQ(value("SELECT count(*) FROM t"), "1");
}

TEST_F(Numeric, KeepsItsDigitsInCopiesAndDefaults) {
  ASSERT_EQ(run("CREATE TABLE given (id integer, x numeric(12,2), n numeric(18))"), 0);
  ASSERT_EQ(run("INSERT INTO given VALUES (1, 5, 123456789012345678)"), 0);
  // The copy has to take over the declared digits, not just the values. The update of x to 1.005
  // below shows it, as it ends as 1.01.
  ASSERT_EQ(run("CREATE TABLE t AS SELECT * FROM given"), 0);
  ASSERT_EQ(run("ALTER TABLE t ADD COLUMN more numeric(6,3) DEFAULT 1.0005"), 0);
  ASSERT_EQ(
      run("CREATE TABLE bill (net numeric(12,2), total numeric(12,2) GENERATED ALWAYS AS (net "
          "* 1.19) STORED)"),
      0);
  ASSERT_EQ(run("INSERT INTO bill (net) VALUES (9.99)"), 0);
  // 9.99 * 1.19 is 11.8881, which the computed column rounds to its two digits.
  EXPECT_EQ(value("SELECT total FROM bill"), "11.89");
  EXPECT_EQ(value("SELECT n FROM t"), "123456789012345678");
  // The default 1.0005 is rounded to three digits for the row that was there before the column.
  EXPECT_EQ(value("SELECT more FROM t"), "1.001");
  ASSERT_EQ(run("UPDATE t SET x = 1.005, more = 1.0004"), 0);
  EXPECT_EQ(value("SELECT x FROM t"), "1.01");
  EXPECT_EQ(value("SELECT more FROM t"), "1");
}

TEST_F(Numeric, GetsOtherDigits) {
  ASSERT_EQ(run("CREATE TABLE t (id integer, x numeric(12,2))"), 0);
  ASSERT_EQ(run("INSERT INTO t VALUES (1, 1.01)"), 0);
  GX_COLUMNINFO* column = nullptr;
  ASSERT_EQ(GX_columninfo_create(&column), GXE_SUCCESS);
  column->column_name[0] = 'x';
  GX_columninfo_set_type(column, GX_FLOAT64_TYPE);
  GX_columninfo_set_size(column, 12);
  GX_columninfo_set_allows_nulls(column, 1);
  // One digit after the point has no room for the 1.01 in the row, and the change is refused.
  // Three digits have, and the same record is used again for them.
  GX_columninfo_set_decimal_digits(column, 1);
  EXPECT_EQ(GX_table_alter_column(handle_, "t", column), GXE_INVALID_COLUMN_VALUE);
  GX_columninfo_set_decimal_digits(column, 3);
  EXPECT_EQ(GX_table_alter_column(handle_, "t", column), GXE_SUCCESS);
  GX_columninfo_free(column);
  // Shows that the new digits are in force: with the old two the value would be 1.
  ASSERT_EQ(run("UPDATE t SET x = 1.0005"), 0);
  EXPECT_EQ(value("SELECT x FROM t"), "1.001");
}

// Those of a table with versions lie beside it.
TEST_F(Numeric, IsRoundedInVersions) {
  ASSERT_EQ(run("CREATE TABLE t (id integer NOT NULL, x numeric(12,2), n numeric(18))"), 0);
  ASSERT_EQ(register_table(handle_, "t", "id", GX_ROWID_ENGINE, true), GXE_SUCCESS);
  GX_STATEINFO* state = nullptr;
  int64_t id = 0;
  ASSERT_EQ(GX_stateinfo_create(&state), GXE_SUCCESS);
  // The same record is the description that goes in and the one that comes back, so the new id is
  // read from it.
  ASSERT_EQ(GX_state_create64(handle_, state, 0, state), GXE_SUCCESS);
  EXPECT_EQ(GX_stateinfo_get_id64(state, &id), GXE_SUCCESS);
  GX_stateinfo_free(state);
  ASSERT_EQ(GX_stream_set_state64(stream_, id, -1, 0), GXE_SUCCESS);
  ASSERT_EQ(insert_by_stream("x", 1.005), 0);
  // The state is set once more, because insert_by_stream() has closed the stream in between.
  ASSERT_EQ(GX_stream_set_state64(stream_, id, -1, 0), GXE_SUCCESS);
  const char* columns[] = {"x / 2"};
  GX_SQL_CONSTRUCT_A* query = nullptr;
  ASSERT_EQ(GX_sql_construct_alloc(1, &query), GXE_SUCCESS);
  strcpy(query->tables[0], "t");
  double half = 0;
  EXPECT_EQ(GX_stream_query(stream_, 1, columns, query), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_fetch(stream_), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_get_double(stream_, 1, &half), GXE_SUCCESS);
  // 1.005 was rounded to 1.01 when it was written, and half of that is 0.505. Without rounding it
  // would be 0.5025.
  EXPECT_EQ(half, 0.505);
  GX_sql_construct_free(query);
}

TEST_F(Numeric, IsDividedAsFractions) {
  ASSERT_EQ(run("CREATE TABLE t (id integer, x numeric(12,2), n numeric(10), any_x numeric, whole "
                "integer, wide bigint, height double precision, name varchar(20))"),
            0);
  // Each column holds the same 5, so a different quotient below comes from the type alone.
  ASSERT_EQ(run("INSERT INTO t VALUES (1, 5.00, 5, 5, 5, 5, 5, '5')"), 0);
  // Integers divide to integers and numerics to fractions, whatever digits are declared: n has
  // none after the point, yet n / 2 is 2.5. Aggregates follow PostgreSQL: the sum of integers is a
  // bigint, so half of it is 2, while the sum of bigints is a numeric, so half of it is 2.5. A
  // rest has the sign of the dividend, as in -7.25 % 2. CASE and coalesce take the common type of
  // their branches, even where the chosen branch is a whole number.
  const struct {
    const char *expression, *value;
  } kValues[] = {
      {"x / 2", "2.5"},
      {"n / 2", "2.5"},
      {"any_x / 2", "2.5"},
      {"12 / n", "2.4"},
      {"height / 2", "2.5"},
      {"whole / 2", "2"},
      {"wide / 2", "2"},
      {"whole / n", "1"},
      {"sum(x) / 2", "2.5"},
      {"max(n) / 2", "2.5"},
      {"sum(whole) / 2", "2"},
      {"sum(wide) / 2", "2.5"},
      {"count(*) / 2", "0"},
      {"max(coalesce(NULL, 5, height)) / 2", "2.5"},
      {"max(CASE WHEN whole = 5 THEN 5 ELSE x END) / 2", "2.5"},
      {"CAST(5 AS numeric) / 2", "2.5"},
      {"CAST(5 AS numeric(10,0)) / 2", "2.5"},
      {"(x + whole) / 4", "2.5"},
      {"max(x % 1)", "0"},
      {"7.5 % 1", "0.5"},
      {"-7.25 % 2", "-1.25"},
      {"(x + 0.3) % 0.1", "0"},
      {"7 % 4", "3"},
      {"CAST(2.675 AS numeric(12,2))", "2.68"},
      {"CAST(12345 AS numeric(3))", "refused"},
      {"(SELECT half FROM (SELECT n / 2 AS half FROM t) AS f)", "2.5"},
  };
  for (const auto& [expression, expected] : kValues) {
    const std::string sql = "SELECT " + std::string(expression) + " FROM t";
    // Aggregates run over the whole table and the others get a condition. With one row in the
    // table, both see the same row.
    const bool is_grouped = sql.find("sum(") != sql.npos || sql.find("max(") != sql.npos ||
                            sql.find("count(") != sql.npos;
    EXPECT_EQ(value(sql + (is_grouped ? "" : " WHERE id = 1")), expected) << sql;
  }
  EXPECT_EQ(value("SELECT count(*) FROM t WHERE x / 2 = 2.5 AND n / 2 > whole / 2"), "1");
  // The view divides and takes the rest on its own: 5.15 % 0.1 is 0.05.
  ASSERT_EQ(run("CREATE VIEW v AS SELECT x / 2 AS half, (x + 0.15) % 0.1 AS rest FROM t"), 0);
  EXPECT_EQ(value("SELECT half FROM v"), "2.5");
  EXPECT_EQ(value("SELECT rest FROM v"), "0.05");
  ASSERT_EQ(run("UPDATE t SET whole = 2.5 WHERE x / 2 = 2.5"), 0);
  EXPECT_EQ(value("SELECT whole FROM t"), "3");
  // Nothing may match: n / 2 is 2.5. If it were divided as integers it would be 2, and the row
  // would be gone.
  ASSERT_EQ(run("DELETE FROM t WHERE n / 2 = 2"), 0);
  EXPECT_EQ(value("SELECT count(*) FROM t"), "1");
  ASSERT_EQ(run("DELETE FROM t WHERE n / 2 = 2.5"), 0);
  EXPECT_EQ(value("SELECT count(*) FROM t"), "0");
}

// Definitions have no functions of ours, and another text for the same.
TEST_F(Numeric, LeavesTheSameRestInViewsAndComputedColumns) {
  ASSERT_EQ(run("CREATE TABLE t (i integer, n numeric(18), x numeric(12,2), any_x numeric)"), 0);
  // The large number has more digits than a double: the nearest one is 123456789012345680, whose
  // rest by 7 is 3 instead of 1.
  ASSERT_EQ(run("INSERT INTO t VALUES (10, 123456789012345678, 8, 123456789012345678)"), 0);
  // The last two compare a quotient with a bound just below it: 8 / 7 is 1.142857142857..., so
  // less 1 it is above 0.14285714285. A quotient cut off too early would fail. A condition that
  // holds reads as "1".
  const struct {
    const char *expression, *rest;
  } kRests[] = {
      {"n % 7", "1"},
      {"any_x % 7", "1"},
      {"-n % 7 + 1", "0"},
      {"mod(i + 1, 3)", "2"},
      {"mod(x + 1.55, 0.5)", "0.05"},
      {"(x * 2000000.000000000000) % 7", "2"},
      {"(x / 7) % 3 - 1 > 0.14285714285", "1"},
      {"((((x / 7) % 3) % 0.9) % 0.8) % 0.7 > 0.24285714285", "1"},
  };
  for (const auto& [expression, rest] : kRests) {
    const std::string e(expression);
    EXPECT_EQ(value("SELECT " + e + " FROM t"), rest) << e;
    ASSERT_EQ(run(("CREATE VIEW v AS SELECT " + e + " AS r FROM t").c_str()), 0) << e;
    EXPECT_EQ(value("SELECT r FROM v"), rest) << e;
    // Compares the two results within SQL, where a difference beyond the 15 digits of value()
    // would still leave the join without its row.
    EXPECT_EQ(value("SELECT count(*) FROM v JOIN t ON v.r = (" + e + ")"), "1") << e;
    ASSERT_EQ(run("DROP VIEW v"), 0);
  }
  // A stored computed column works out the rest when the row is written, a third way beside the
  // query and the view.
  ASSERT_EQ(run("CREATE TABLE c (n numeric(18), r double precision GENERATED ALWAYS AS (n % 7) "
                "STORED)"),
            0);
  ASSERT_EQ(run("INSERT INTO c (n) VALUES (123456789012345678)"), 0);
  EXPECT_EQ(value("SELECT r FROM c"), "1");
}

TEST_F(Numeric, IsDescribedAsInPostgresql) {
  ASSERT_EQ(
      run("CREATE TABLE t (x numeric(12,2), n numeric(18), long_n numeric(19), any_x numeric)"), 0);
  // 18 digits always fit into 64 bits, but 19 need not: the largest 64-bit integer begins with
  // 9.22 and has 19 digits itself. So numeric(19) comes as a string. The sum n + 1 has no declared
  // digits, and comes as a double.
  EXPECT_EQ(type_of("x"), GX_FLOAT64_TYPE);
  EXPECT_EQ(type_of("n"), GX_INT64_TYPE);
  EXPECT_EQ(type_of("long_n"), GX_STRING_TYPE);
  EXPECT_EQ(type_of("any_x"), GX_FLOAT64_TYPE);
  EXPECT_EQ(type_of("n + 1"), GX_FLOAT64_TYPE);
  EXPECT_EQ(type_of("CAST(n AS numeric(10))"), GX_INT64_TYPE);
}

// A double of 0.1 + 0.2 is a bit more than 0.3, and accounts would not balance.
TEST_F(Numeric, IsAddedUpExactly) {
  ASSERT_EQ(run("CREATE TABLE t (account integer, net numeric(12,2), tax numeric(12,2), gross "
                "numeric(12,2), rate numeric(5,3))"),
            0);
  ASSERT_EQ(run("INSERT INTO t VALUES (1, 0.1, 0.2, 0.3, 0.19), (1, 0.2, 0.4, 0.6, 0.1), "
                "(1, -0.3, -0.6, -0.9, 0.1), (2, 1.1, 2.2, 3.3, 0.5)"),
            0);
  // Each condition holds for all four rows, so the count is 4. In doubles, 1.1 + 2.2 is a bit more
  // than 3.3, and the last row would be lost.
  for (const char* condition :
       {"net + tax = gross", "gross - tax - net = 0", "net + tax + 0.05 = gross + 0.05",
        "-(net + tax) = -gross", "net + tax IN (0.3, 0.6, -0.9, 3.3)", "net * 3 - net * 2 = net",
        "round(gross * rate, 5) = gross * rate", "coalesce(net, 0) + tax - gross = 0",
        "CASE WHEN account = 1 THEN net + tax ELSE gross END = gross"})
    EXPECT_EQ(value("SELECT count(*) FROM t WHERE " + std::string(condition)), "4") << condition;
  // The amounts of account 1 are 0.1, 0.2 and -0.3, whose exact sum is 0. A tiny rest of doubles
  // would bring that account in as well.
  EXPECT_EQ(value("SELECT account FROM t GROUP BY account HAVING sum(net) <> 0"), "2");
  ASSERT_EQ(run_with("UPDATE t SET rate = net + ? WHERE net = 0.2", 0.005), 0);
  EXPECT_EQ(value("SELECT rate FROM t WHERE net = 0.2"), "0.205");
  EXPECT_EQ(value("SELECT count(*) FROM (SELECT account, sum(net) AS s FROM t GROUP BY account) AS "
                  "a WHERE s = 0"),
            "1");
  // Without the row of 0.1, account 1 has 0.2 - 0.3. The order puts this -0.1 before the 1.1 of
  // account 2.
  EXPECT_EQ(value("SELECT sum(net) OVER (PARTITION BY account) FROM t WHERE net <> 0.1 ORDER BY 1"),
            "-0.1");
  // The difference is 0 in each row. Rests of doubles would count as further values.
  EXPECT_EQ(value("SELECT count(DISTINCT net + tax - gross) FROM t"), "1");
  ASSERT_EQ(run("CREATE VIEW balance AS SELECT account, sum(net) + sum(tax) AS s FROM t GROUP BY "
                "account"),
            0);
  EXPECT_EQ(value("SELECT account FROM balance WHERE s = 0"), "1");
  EXPECT_EQ(value("SELECT count(*) FROM balance WHERE s - 3.3 = 0"), "1");
}

TEST_F(Numeric, HasAllItsDigitsInATextToo) {
  ASSERT_EQ(run("CREATE TABLE t (x numeric(12,2), n numeric(9), name varchar(20))"), 0);
  ASSERT_EQ(run("INSERT INTO t VALUES (5, 5, NULL)"), 0);
  // In a text the declared digits stay, so 5 becomes "5.00", while value() reads the number itself
  // as "5".
  EXPECT_EQ(value("SELECT 'EUR ' || x || ' for ' || n FROM t"), "EUR 5.00 for 5");
  // A product has the digits of both factors after the point, here two and one, so 7.5 is written
  // with three.
  EXPECT_EQ(value("SELECT CAST(sum(x) * 1.5 AS varchar(20)) FROM t"), "7.500");
  EXPECT_EQ(value("SELECT x || name FROM t"), "NULL");
  ASSERT_EQ(run("UPDATE t SET name = CAST(x + n AS varchar(20))"), 0);
  EXPECT_EQ(value("SELECT name FROM t"), "10.00");
  ASSERT_EQ(run("CREATE VIEW v AS SELECT 'EUR ' || x AS price FROM t"), 0);
  EXPECT_EQ(value("SELECT price FROM v"), "EUR 5.00");
}

// In each clause of each statement, whether it stands in the text or in a column.
TEST_F(Numeric, IsComputedExactlyWhereRowsChange) {
  ASSERT_EQ(run("CREATE TABLE t (id integer, a numeric(12,2), b numeric(12,2), s numeric(12,2))"),
            0);
  // In row 1 the sum is exact, in row 2 it is off by one. The conditions below must find row 2
  // alone.
  const std::string insert = "INSERT INTO t VALUES (1, 0.1, 0.2, 0.3), (2, 5, 1, 7)";
  ASSERT_EQ(run(insert.c_str()), 0);
  for (const char* condition :
       {"a + b <> s", "abs(s - b - a) > 0", "NOT (a + b) IN (s)", "0.1 + 0.2 <> 0.3 OR s = 7"}) {
    EXPECT_EQ(run(("UPDATE t SET id = 3 WHERE " + std::string(condition)).c_str()), 0);
    // Only row 2 gets the id 3, so the sum is 1 + 3. With row 1 changed as well it would be 6.
    EXPECT_EQ(value("SELECT sum(id) FROM t"), "4") << condition;
    EXPECT_EQ(run(("DELETE FROM t WHERE " + std::string(condition)).c_str()), 0);
    EXPECT_EQ(value("SELECT sum(id) FROM t"), "1") << condition;
    // Both rows are made anew, since the next condition needs the ids and amounts it started with.
    ASSERT_EQ(run("DELETE FROM t"), 0);
    ASSERT_EQ(run(insert.c_str()), 0);
  }
}

TEST_F(Numeric, HasQuotientsAndRestsOfItsDigits) {
  ASSERT_EQ(run("CREATE TABLE t (x numeric(12,2), n numeric(9), i integer)"), 0);
  ASSERT_EQ(run("INSERT INTO t VALUES (0.58, 5, 5), (0.15, 5, 5), (0.02, 5, 5)"), 0);
  // The amounts add up to 0.75, so their average is exactly 0.25. Floor shows the smallest error:
  // 1.15 * 100 in doubles is a bit less than 115, and would give 114. The rests by 0.05 are 0.03,
  // 0 and 0.02.
  const struct {
    const char *of_all, *is;
  } kValues[] = {
      {"avg(x) = 0.25", "1"},
      {"sum(x) / 3 = 0.25", "1"},
      {"sum(floor(x / 0.01))", "75"},
      {"sum(mod(x, 0.05))", "0.05"},
      {"sum((x + 10) - floor(x + 10)) = 0.75", "1"},
      {"sum(DISTINCT i + n - 5)", "5"},
      {"max(round(x * 1000, -1))", "580"},
      {"floor(1.15 * 100)", "115"},
      {"sum(floor(x / 100 * 10000))", "75"},
      {"sum(mod(i, 3) / 2)", "3"},
      {"sum(x - x)", "0"},
  };
  // The CASE puts the expression inside another one, so it has to be exact there and not just as a
  // column of the result.
  for (const auto& [of_all, is] : kValues)
    EXPECT_EQ(value("SELECT CASE WHEN true THEN " + std::string(of_all) + " END FROM t"), is)
        << of_all;
  ASSERT_EQ(run("UPDATE t SET i = n / 2"), 0);
  EXPECT_EQ(value("SELECT max(i) FROM t"), "3");
}

// Nobody could read a fraction among whole numbers, or a number that is too large.
TEST_F(Numeric, KeepsAllDigitsOfAUnion) {
  ASSERT_EQ(run("CREATE TABLE t (a numeric(12,2), b numeric(8,4))"), 0);
  ASSERT_EQ(run("INSERT INTO t VALUES (1.25, 0.0075)"), 0);
  // The second branch has four digits after the point. If the column took the two of the first,
  // 0.0075 would be stored as 0.01.
  ASSERT_EQ(run("CREATE TABLE u AS SELECT a FROM t UNION ALL SELECT b FROM t"), 0);
  EXPECT_EQ(value("SELECT min(a) FROM u"), "0.0075");
}

TEST_F(Numeric, FitsWhatTheTableComputes) {
  ASSERT_EQ(run("CREATE TABLE t (x numeric(6,2), whole integer GENERATED ALWAYS AS (x * 4) STORED, "
                "little smallint GENERATED ALWAYS AS (x * 1000) STORED, given integer DEFAULT (7 / "
                "2.0), rate numeric(6,2) DEFAULT (50 * 0.0511), told varchar(9) DEFAULT 1.50)"),
            0);
  // The row is worked out from 7.3: whole is 29.2 and becomes 29, little is 7300. The defaults are
  // 3.5, which becomes 4, and 2.555, which becomes 2.56. The text keeps the 1.50 as it is written.
  ASSERT_EQ(run("INSERT INTO t (x) VALUES (7.3)"), 0);
  // 50 * 1000 is 50000, more than the 32767 of a smallint, so the computed column refuses the
  // whole row.
  EXPECT_NE(run("INSERT INTO t (x) VALUES (50)"), 0);
  EXPECT_EQ(value("SELECT whole FROM t"), "29");
  EXPECT_EQ(value("SELECT given FROM t"), "4");
  EXPECT_EQ(value("SELECT rate FROM t"), "2.56");
  EXPECT_EQ(value("SELECT told || '/' || 4000.20 FROM t"), "1.50/4000.20");
  ASSERT_EQ(run("INSERT INTO t (told) VALUES (4000.10)"), 0);
  EXPECT_EQ(value("SELECT told FROM t WHERE x IS NULL"), "4000.10");
}

// Account numbers would be gone for good.
TEST_F(Numeric, LosesNoDigitsWithoutAWord) {
  KOB_ONLY_SQLITE("PostgreSQL has room for them");
  ASSERT_EQ(run("CREATE TABLE t (x numeric(20), y numeric(18,4), any_x numeric)"), 0);
  // SQLite holds a number as a 64-bit integer or as a double. 20 digits like these fit neither,
  // and 18 with a fraction are more than the 15 that a double surely keeps.
  for (const char* sql : {"INSERT INTO t (x) VALUES (12345678901234567890)",
                          "INSERT INTO t (x) VALUES ('12345678901234567890')",
                          "INSERT INTO t (y) VALUES (12345678901234.5678)",
                          "INSERT INTO t (any_x) VALUES (12345678901234567890)",
                          "INSERT INTO t (any_x) VALUES (-12345678901234567890)"}) {
    // The refusal comes when the statement is prepared, before it could write a row, and its
    // message names the way out.
    EXPECT_NE(GX_stream_prepare_sql(stream_, sql), 0) << sql;
    GX_ERROR_A error{};
    EXPECT_EQ(GX_stream_get_ext_error(stream_, &error), GXE_SUCCESS);
    EXPECT_NE(std::string(error.err_msg1).find("declare varchar"), std::string::npos) << sql;
  }
}

// To find one may take a look at all rows, and programs come with a statement for each.
TEST_F(Numeric, TextsAmongThemAreLookedForOnce) {
  KOB_ONLY_SQLITE("it is about files");
  // The only text in x stands in the last of 500,000 rows, so a search from the front has to pass
  // all the others. In day each value is a text.
  run_elsewhere(
      "CREATE TABLE t (id INTEGER PRIMARY KEY, x NUMERIC, day NUMERIC); WITH RECURSIVE r(i) AS "
      "(SELECT 1 UNION ALL SELECT i + 1 FROM r WHERE i < 500000) INSERT INTO t SELECT i, i, "
      "'2021-01-05' FROM r; UPDATE t SET x = 'n/a' WHERE id = 500000");
  // Each of the 50 statements has a text of its own, so none is a repetition. They find one row by
  // its key, and none of the added conditions changes the answer. clock() counts the processor
  // time of this process, not the waiting.
  const auto time_of = [&](const std::string& condition) {
    const std::clock_t start = std::clock();
    for (int id = 1; id <= 50; ++id)
      EXPECT_EQ(value("SELECT id FROM t WHERE id = " + std::to_string(id) + condition),
                std::to_string(id));
    return std::clock() - start;
  };
  // Comparing with a number needs no search for texts, so this is the measure for the next two. A
  // search through all rows for each statement would take far more than 30 times as long.
  const std::clock_t usual = time_of(" AND x <> 7000");
  EXPECT_LT(time_of(" AND x <> 'n/a'"), 30 * usual);
  EXPECT_LT(time_of(" AND day > '2021-01-03'"), 30 * usual);
}

// Nobody knows what they mean by their digits.
TEST_F(Numeric, OfOtherProgramsHoldsWhatItIsGiven) {
  KOB_ONLY_SQLITE("it is about files");
  run_elsewhere("CREATE TABLE t (id integer, x DECIMAL(4,2))");
  // There may be some tomorrow.
  EXPECT_EQ(value("SELECT count(*) FROM t WHERE x = 'n/a'"), "0");
  EXPECT_EQ(run("DELETE FROM t WHERE x < 'n/a'"), 0);
  EXPECT_EQ(run("CREATE TABLE found AS SELECT * FROM t WHERE x = 'n/a'"), 0);
  run_elsewhere("INSERT INTO t VALUES (1, 5)");
  // The library rounds or refuses by the digits of its own tables only. DECIMAL(4,2) was declared
  // by another program, so 12345.678 stays whole.
  ASSERT_EQ(run("INSERT INTO t VALUES (2, 12345.678)"), 0);
  EXPECT_EQ(value("SELECT x FROM t WHERE id = 2"), "12345.678");
  EXPECT_EQ(value("SELECT x / 2 FROM t WHERE id = 1"), "2.5");
  // Texts among them can be looked for, and no others.
  EXPECT_EQ(value("SELECT count(*) FROM t WHERE x = 'n/a'"), "refused");
  // By now the table has two rows, and both are numbers. The same comparison was accepted above
  // while it was empty.
  EXPECT_NE(run("DELETE FROM t WHERE x < 'n/a'"), 0);
  run_elsewhere("INSERT INTO t VALUES (3, 'n/a'), (4, '')");
  EXPECT_EQ(value("SELECT id FROM t WHERE x = 'n/a'"), "3");
  // Four rows, of which only the one with the empty text is left out.
  EXPECT_EQ(value("SELECT count(*) FROM t WHERE x <> ''"), "3");
  // Equality with a text is answered now, but an order between numbers and 'n/a' is still refused.
  EXPECT_EQ(value("SELECT count(*) FROM t WHERE x < 'n/a'"), "refused");
  // Dates are less or greater than dates, and than no number.
  ASSERT_EQ(run("CREATE VIEW v AS SELECT x, id AS n FROM t"), 0);
  const std::string count = "SELECT count(*) FROM ";
  constexpr const char* kEarly[] = {
      "t WHERE x < '2021-01-03'", "v WHERE x < '2021-01-03'",
      "t WHERE (SELECT max(o.x) FROM t o WHERE o.id = t.id) < '2021-01-03'",
      "(SELECT max(x) m FROM t GROUP BY id) y WHERE m < '2021-01-03'"};
  // The refusal must reach through a view, a subquery and a grouped result, where the column isn't
  // named directly.
  for (const char* rows : kEarly) EXPECT_EQ(value(count + rows), "refused") << rows;
  // From here x holds only dates, '2021-01-01' to '2021-01-04' by the id, so the same four queries
  // find the two before the third.
  run_elsewhere("UPDATE t SET x = '2021-01-0' || id");
  for (const char* rows : kEarly) EXPECT_EQ(value(count + rows), "2") << rows;
  EXPECT_EQ(value(count + "t WHERE (SELECT max(x) FROM t) = '2021-01-04' AND id < 3"), "2");
  // n is the id, a number, and stays one after the addition, so it has no order with a date.
  EXPECT_EQ(value(count + "v WHERE n + 1 < '2021-01-03'"), "refused");
  // The date is computed and not written as a literal. Only the row of the first day is less, so
  // the smallest id left is 2.
  EXPECT_EQ(run("DELETE FROM t WHERE x < strftime('%Y-%m-%d', '2021-01-02')"), 0);
  EXPECT_EQ(value("SELECT min(id) FROM t"), "2");
}

// Other programs write rows that a trigger of a client copies.
TEST_F(Numeric, IsRoundedInTriggers) {
  KOB_ONLY_SQLITE("PostgreSQL has functions for them");
  ASSERT_EQ(run("CREATE TABLE t (id integer, x numeric(12,2), n numeric(18))"), 0);
  ASSERT_EQ(run("CREATE TABLE paid (id integer, amount double precision, account bigint)"), 0);
  // The trigger runs inside SQLite also when another program inserts, so the rounding has to be
  // part of its stored definition.
  ASSERT_EQ(run("CREATE TRIGGER copy AFTER INSERT ON paid BEGIN "
                "INSERT INTO t VALUES (NEW.id, NEW.amount, NEW.account); END"),
            0);
  run_elsewhere("INSERT INTO paid VALUES (1, 1.005, 123456789012345678)");
  EXPECT_EQ(value("SELECT x FROM t"), "1.01");
  EXPECT_EQ(value("SELECT n FROM t"), "123456789012345678");
  // Eleven digits before the point don't fit into x, so the copy fails and the insert into paid
  // with it.
  EXPECT_NE(run("INSERT INTO paid VALUES (1, 12345678901, 1)"), 0);
}

// Doubles alone lose cents on the way.
TEST_F(Numeric, SumsUpToTheLastCent) {
  ASSERT_EQ(run("CREATE TABLE accounts (id integer, a numeric(14, 2))"), 0);
  // The sum of i is 100000 * 100001 / 2 = 5000050000. Times 997.13 that is 4985699856500, and the
  // fixed part adds 4995795018000, which makes 9981494874500 without a cent left over.
  ASSERT_EQ(run("WITH RECURSIVE k (i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM k WHERE i < 100000) "
                "INSERT INTO accounts SELECT i, i * 997.13 + 49957950.18 FROM k"),
            0);
  EXPECT_EQ(number("SELECT count(*) FROM (SELECT sum(a) AS s FROM accounts) x WHERE s = "
                   "9981494874500.00"),
            1);
  EXPECT_EQ(number("SELECT sum(id) FROM accounts"), 5000050000);
}

// SQLite takes these columns for computed values, which are less than all texts.
TEST_F(Numeric, MeetsTextsInRowsThatChange) {
  ASSERT_EQ(run("CREATE TABLE t (id integer PRIMARY KEY, n integer)"), 0);
  ASSERT_EQ(run("INSERT INTO t VALUES (1, 8)"), 0);
  // The new row brings 9 and the old one has 8. As numbers 9 is less than 20, as texts it is
  // greater, so each wrong way of comparing shows in the answer.
  const struct {
    const char *condition, *is;
  } kConditions[] = {
      {"excluded.n < '20'", "1"},      {"excluded.n > '20'", "0"},
      {"excluded.n IN ('9')", "1"},    {"excluded.n BETWEEN '10' AND '90'", "0"},
      {"'9' = excluded.n", "1"},       {"CASE excluded.n WHEN '9' THEN 1 ELSE 0 END = 1", "1"},
      {"50 BETWEEN '5' AND t.n", "0"}, {"5 BETWEEN '3' AND t.n", "1"},
  };
  for (const auto& [condition, is] : kConditions) {
    const std::string sql =
        "INSERT INTO t VALUES (1, 9) ON CONFLICT (id) DO UPDATE SET n = 100 WHERE ";
    ASSERT_EQ(run((sql + condition).c_str()), 0);
    // Only an update whose condition held leaves 100 in the row, so the count tells the answer.
    // The row goes back to 8 afterwards.
    EXPECT_EQ(value("SELECT count(*) FROM t WHERE n = 100"), is) << condition;
    ASSERT_EQ(run("UPDATE t SET n = 8"), 0);
  }
}

TEST_F(Numeric, MeetsTextsInTriggers) {
  KOB_ONLY_SQLITE("PostgreSQL has functions for them");
  ASSERT_EQ(run("CREATE TABLE t (id integer, n integer, r float4)"), 0);
  ASSERT_EQ(run("CREATE TABLE log (id integer, told varchar(9))"), 0);
  // As numbers, only 30 is greater than 20. As texts '8' would be too, and the log would begin
  // with id 1.
  ASSERT_EQ(run("CREATE TRIGGER large AFTER INSERT ON t WHEN new.n > '20' BEGIN "
                "INSERT INTO log VALUES (new.id, 'large'); END"),
            0);
  // The float4 nearest to 0.1 differs from the double nearest to it, so the text must be compared
  // as a float4. For the old value, 8 is less than 10 as a number but not as a text.
  ASSERT_EQ(run("CREATE TRIGGER changed AFTER UPDATE ON t WHEN new.r = '0.1' BEGIN INSERT INTO log "
                "SELECT new.id, CASE WHEN old.n < '10' THEN 'low' ELSE 'high' END; END"),
            0);
  run_elsewhere("INSERT INTO t VALUES (1, 8, 0.5), (2, 30, 0.5)");
  EXPECT_EQ(value("SELECT id FROM log"), "2");
  ASSERT_EQ(run("UPDATE t SET r = 0.1 WHERE id = 1"), 0);
  EXPECT_EQ(value("SELECT told FROM log WHERE id = 1"), "low");
  // Nobody can make this one for a column of numbers, but one that is there goes on.
  ASSERT_EQ(run("CREATE TABLE parts (id integer, code varchar(9))"), 0);
  ASSERT_EQ(
      run("CREATE TRIGGER few AFTER INSERT ON parts WHEN new.code < 'm' BEGIN INSERT INTO log "
          "VALUES (new.id, 'few'); END"),
      0);
  GX_COLUMNINFO* column = nullptr;
  ASSERT_EQ(GX_columninfo_create(&column), GXE_SUCCESS);
  std::ranges::copy(std::u16string_view(u"code"), column->column_name);
  GX_columninfo_set_type(column, GX_INT32_TYPE);
  GX_columninfo_set_allows_nulls(column, 1);
  // The trigger compares the column with 'm', which suits a text. The change to integer must
  // neither be refused because of it nor break it: the insert of 7 below still fires it.
  EXPECT_EQ(GX_table_alter_column(handle_, "parts", column), GXE_SUCCESS);
  GX_columninfo_free(column);
  ASSERT_EQ(run("INSERT INTO parts VALUES (5, 7)"), 0);
  EXPECT_EQ(value("SELECT told FROM log WHERE id = 5"), "few");
}

TEST_F(Numeric, HasAllDigitsOfWhatIsBoundAndRepeated) {
  ASSERT_EQ(run("CREATE TABLE t (n numeric(12,2), i integer)"), 0);
  ASSERT_EQ(run("INSERT INTO t VALUES (5.23, 3)"), 0);
  // The bound number passes through other expressions before it is multiplied. 5.23 * 0.075 is
  // 0.39225, so neither the two digits of n nor the whole number beside the parameter may round
  // it.
  for (const char* rate : {"coalesce(?, 1)", "CASE WHEN i = 3 THEN ? ELSE 0 END", "nullif(?, 1)",
                           "(SELECT coalesce(?, 1))"})
    EXPECT_EQ(value_with("SELECT n * " + std::string(rate) + " FROM t", 0.075), "0.39225") << rate;
  EXPECT_EQ(value_with("SELECT sum(n - coalesce(?, 0)) FROM t", 0.075), "5.155");
  // The recursion starts with 1.0, which has one digit after the point. Six halvings give
  // 0.015625, so the later rows must not be rounded to the digits of the first.
  const std::string interest = "WITH RECURSIVE y (i, f) AS (SELECT 0, 1.0 UNION ALL SELECT i + 1, ";
  EXPECT_EQ(value(interest + "f * 0.5 FROM y WHERE i < 6) SELECT min(f) FROM y"), "0.015625");
  EXPECT_EQ(value(interest + "f FROM y WHERE i < 6) SELECT 'x' || f FROM y"), "x1.0");
}

// Ranks, groups and joins go by them.
TEST_F(Numeric, HasEqualRatiosForEqualAmounts) {
  ASSERT_EQ(run("CREATE TABLE t (id integer, budget numeric(12,2), heads integer, grade "
                "numeric(4,1), p double precision, q double precision)"),
            0);
  // 131.30 / 7 and 393.90 / 21 are the same ratio from different amounts. The grades of both ids
  // are the same too, but in another order, which must not change their average.
  ASSERT_EQ(
      run("INSERT INTO t VALUES (1, 131.30, 7, 1.3, 42.6, 47.025), (1, 131.30, 7, 2.7, 1, 1),"
          " (1, 131.30, 7, 3.3, 1, 1), (2, 393.90, 21, 3.3, 1, 1), (2, 393.90, 21, 2.7, 1, 1),"
          " (2, 393.90, 21, 1.3, 1, 1)"),
      0);
  ASSERT_EQ(run("CREATE VIEW v AS SELECT id, budget / heads AS ratio FROM t"), 0);
  // The quotient by 81000000 twice is about 1.5e-16. A fixed number of places after the point
  // would leave hardly a digit of it, and the multiplication would bring that to light. 42.6 -
  // 47.025 is -4.425, which rounds away from zero to -4.43.
  const struct {
    const char *sql, *is;
  } kValues[] = {
      {"SELECT count(DISTINCT budget / heads) FROM t", "1"},
      {"SELECT count(DISTINCT ratio) FROM v", "1"},
      {"SELECT count(DISTINCT a) FROM (SELECT avg(grade) AS a FROM t GROUP BY id) AS x", "1"},
      {"SELECT 1.0 / 81000000 / 81000000 * 1000000000000000000", "152.415790275873"},
      {"SELECT min(round((p - q)::numeric, 2)) FROM t", "-4.43"},
      {"SELECT min((p - q)::numeric(12,2)) FROM t", "-4.43"},
  };
  for (const auto& [sql, is] : kValues) EXPECT_EQ(value(sql), is) << sql;
  ASSERT_EQ(run("CREATE TABLE rates (n numeric(12,2), rate numeric GENERATED ALWAYS AS (n / "
                "81000000) STORED)"),
            0);
  ASSERT_EQ(run("INSERT INTO rates (n) VALUES (1.02)"), 0);
  EXPECT_EQ(value("SELECT rate * 1000000000000 FROM rates"), "12592.5925925926");
}

// PostgreSQL rounds 2.5 to 3, but a double of 2.5 to 2.
TEST_F(Numeric, BecomesAWholeNumberByItsType) {
  ASSERT_EQ(
      run("CREATE TABLE t (i integer, n numeric(12,2), d double precision, r float4, b bigint)"),
      0);
  ASSERT_EQ(run("INSERT INTO t VALUES (3, 5, 5, 5, 5)"), 0);
  // Each expression is 2.5 or -2.5, so only its type decides. Numerics round halves away from
  // zero, doubles and float4 go to the even neighbour. The CASE chooses the literal 2.5, but its
  // other branch is a double, which makes the whole a double.
  const struct {
    const char *value, *is;
  } kValues[] = {
      {"n / 2", "3"},          {"n * 0.5", "3"},   {"5 / 2.0", "3"},
      {"d * 0.5", "2"},        {"r / 2.0", "2"},   {"r * 0.5", "2"},
      {"sqrt(4) * 1.25", "2"}, {"-d * 0.5", "-2"}, {"CASE WHEN i > 0 THEN 2.5 ELSE d END", "2"},
  };
  for (const auto& [expression, is] : kValues) {
    const std::string text = expression;
    ASSERT_EQ(run(("UPDATE t SET b = " + text).c_str()), 0);
    EXPECT_EQ(value("SELECT b FROM t"), is) << text;
    EXPECT_EQ(value("SELECT (" + text + ")::integer FROM t"), is) << text;
  }
  // 3 * 1.5 is 4.5. The parameter is bound as a double, so the half goes to the even 4; as a
  // numeric it would be 5.
  ASSERT_EQ(run_with("UPDATE t SET b = i * ?", 1.5), 0);
  EXPECT_EQ(value("SELECT b FROM t"), "4");
}

// SQLite compares each value there as it is: '9' is no 9, and greater than 100.
TEST_F(Numeric, StaysSuchInAColumnWithoutAType) {
  KOB_ONLY_SQLITE("a column of PostgreSQL has a type");
  run_elsewhere("CREATE TABLE t (k, v, price NUMBER, total NUMBER(10,2))");
  // The column v gets numbers and texts side by side, '9' as a text among them. The bound 9 of row
  // d must arrive as a number.
  ASSERT_EQ(run("INSERT INTO t (k, v, price) VALUES ('a', 2.5, 9), ('b', '9', 10), ('c', 'n/a', "
                "100)"),
            0);
  ASSERT_EQ(run_with("INSERT INTO t (k, v) VALUES ('d', ?)", 9), 0);
  ASSERT_EQ(run_with("UPDATE t SET v = ? WHERE k = 'a'", 3.5), 0);
  ASSERT_EQ(run("CREATE TABLE copy AS SELECT k, v FROM t"), 0);
  // The copy has to behave like the original. In SQLite each number is less than each text, so v <
  // 100 finds the 3.5 and the 9 but neither '9' nor 'n/a', and v = 9 finds d alone.
  for (const char* table : {"t", "copy"}) {
    const std::string ids = "SELECT group_concat(k) FROM (SELECT * FROM " + std::string(table);
    EXPECT_EQ(value(ids + " WHERE v < 100 ORDER BY k)"), "a,d") << table;
    EXPECT_EQ(value_with(ids + " WHERE v = ? ORDER BY k)", 9), "d") << table;
    EXPECT_EQ(value(ids + " WHERE v = 'n/a' ORDER BY k)"), "c") << table;
    EXPECT_EQ(value_with(ids + " WHERE coalesce(v, 0) < ? ORDER BY k)", 50), "a,d") << table;
  }
  EXPECT_EQ(value_with("SELECT count(*) FROM t WHERE json_extract('{\"n\":20}', '$.n') < ?", 5),
            "0");
  EXPECT_EQ(value_with("SELECT count(*) FROM (SELECT json_extract('{\"n\":20}', '$.n') AS n) q "
                       "WHERE n > ?",
                       5),
            "1");
  // SQLite keeps a fraction in an INTEGER column as it is, so the declared type doesn't prove
  // whole numbers, and 4.25 must keep its fraction.
  run_elsewhere("CREATE TABLE held (qty INTEGER); INSERT INTO held VALUES (4.25)");
  EXPECT_EQ(value("SELECT qty + 0.5 FROM held"), "4.75");
  EXPECT_EQ(value("SELECT count(*) FROM t WHERE price > 9"), "2");
  // Nor does a table that finds words have numbers.
  ASSERT_EQ(run("CREATE VIRTUAL TABLE words USING fts5(title)"), 0);
  ASSERT_EQ(run("INSERT INTO words VALUES ('alpha beta')"), 0);
  // In FTS5, comparing the table's own name with a text is a search for words. It must reach
  // SQLite as it stands, not as a comparison of values.
  EXPECT_EQ(value("SELECT title FROM words WHERE words = 'beta'"), "alpha beta");
}

TEST_F(Numeric, HasSixDigitsOfAFloat4) {
  ASSERT_EQ(
      run("CREATE TABLE t (id integer, r float4, lo float4, hi float4, n numeric(12,2), any_n "
          "numeric)"),
      0);
  ASSERT_EQ(run("INSERT INTO t VALUES (1, 2.675, 0.1, 0.3, 1.1, 0), (2, 1.1, 0.2, 0.5, 1.1, 0)"),
            0);
  // As a float4, 2.675 is really a little less. Its six digits count when it becomes a numeric, so
  // n is rounded up to 2.68 and any_n has no binary tail.
  ASSERT_EQ(run("UPDATE t SET n = coalesce(r, 0), any_n = r"), 0);
  EXPECT_EQ(value("SELECT n FROM t WHERE id = 1"), "2.68");
  EXPECT_EQ(value("SELECT any_n FROM t WHERE id = 1"), "2.675");
  EXPECT_EQ(value("SELECT r::numeric FROM t WHERE id = 1"), "2.675");
  EXPECT_EQ(value("SELECT coalesce(r, 0) || '' FROM t WHERE id = 1"), "2.675");
  const std::string count = "SELECT count(*) FROM ";
  // The float4 of 1.1 and the numeric 1.10 must be one value here, or the UNION would keep both.
  EXPECT_EQ(value(count + "(SELECT r FROM t WHERE id = 2 UNION SELECT n FROM t WHERE id = 2) AS u"),
            "1");
  EXPECT_EQ(value(count + "t a JOIN t b ON b.id = 2 WHERE a.id = 1 AND a.lo + b.lo = a.hi"), "1");
  // The float4 nearest to 1.1 isn't the double nearest to it, so a list of one number finds no
  // row, while the longer list finds row 2. DELETE has to agree with SELECT on this, and leaves
  // one row.
  EXPECT_EQ(value(count + "t WHERE r IN (1.1)"), "0");
  EXPECT_EQ(value(count + "t WHERE r IN (1.1, 7)"), "1");
  ASSERT_EQ(run("DELETE FROM t WHERE r IN (1.1, 7)"), 0);
  EXPECT_EQ(value(count + "t"), "1");
}

TEST_F(Numeric, KeepsTheDigitsThatAreBoundBesideAFloat4) {
  ASSERT_EQ(run("CREATE TABLE t (r float4, n numeric(12,2), d double precision, w varchar(30))"),
            0);
  ASSERT_EQ(run("INSERT INTO t (r, d) VALUES (10.5, 100000), (10.5, 0.0001)"), 0);
  // 10.5 * 7654321 is 80370370.5, with nine digits. The six of a float4 hold for the column, not
  // for the bound number or the result.
  ASSERT_EQ(run_with("UPDATE t SET n = r * ?", 7654321), 0);
  EXPECT_EQ(value("SELECT min(n) FROM t"), "80370370.5");
  // The sum is 1700000010.5. Neighbouring float4 values of this size are 128 apart, so a sum in
  // float4 couldn't tell it from the limit.
  EXPECT_EQ(value_with("SELECT count(*) FROM t WHERE r + ? > 1700000005", 1700000000), "2");
  // A text has no exponent where PostgreSQL needs none.
  ASSERT_EQ(run("UPDATE t SET w = d"), 0);
  EXPECT_EQ(value("SELECT min(w) FROM t"), "0.0001");
  EXPECT_EQ(value("SELECT max(w) FROM t"), "100000");
  // The bound number is compared with a text, so it has to be written like the stored one, as
  // 100000 without an exponent.
  EXPECT_EQ(value_with("SELECT count(*) FROM t WHERE w = ?", 100000), "1");
}

TEST_F(Numeric, KeepsTheDigitsThatStandInSql) {
  ASSERT_EQ(run("CREATE TABLE t (x numeric(12,2), n numeric(18), b bigint)"), 0);
  // 9007199254740993 is 2^53 + 1, the first whole number that a double can't hold.
  ASSERT_EQ(run("INSERT INTO t VALUES (NULL, 123456789012345678, 9007199254740993)"), 0);
  // A literal keeps the digits it is written with when it becomes a text, without an exponent:
  // 1.5e-7 is written out, 1.50 keeps its zero. The coalesce gives the plain 0 and not 0.00,
  // though x has two digits.
  const struct {
    const char *value, *is;
  } kTexts[] = {
      {".5", "0.5"},
      {"5.", "5"},
      {"1e3", "1000"},
      {"1.5e-7", "0.00000015"},
      {"1.50", "1.50"},
      {"(-12345678901234567890)", "-12345678901234567890"},
      {"round(4078.66, -2)", "4100"},
      {"coalesce(x, 0)", "0"},
  };
  for (const auto& [number, is] : kTexts)
    EXPECT_EQ(value("SELECT '' || " + std::string(number) + " FROM t"), is);
  EXPECT_EQ(value("SELECT count(*) FROM t WHERE n = 123456789012345678.0"), "1");
  // As doubles both sides would be 9007199254740992 and the row would be found. Compared exactly
  // they differ by one.
  EXPECT_EQ(value("SELECT count(*) FROM t WHERE b = 9007199254740992.0"), "0");
  // Only even whole numbers are doubles in this range, so a way through a double couldn't end at
  // 9007199254740995.
  ASSERT_EQ(run("UPDATE t SET b = 9007199254740995.4"), 0);
  EXPECT_EQ(value("SELECT b FROM t"), "9007199254740995");
}

}  // namespace
