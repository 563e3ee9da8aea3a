// What SQL writes can be read, and is what was meant. All else is refused, and nothing of it stays.
#include <gtest/gtest.h>
#include <sqlite3.h>

#include <string>

#include "tests/support/store.h"

namespace {

using kob::test::TestStore;

// Writes values into typed columns by literals, casts, subselects, markers and triggers, and
// checks both the answer and what the table then holds. The fixture makes finds with one row (id
// 1, n 7, d 7) and an empty imported, from which texts are copied into finds. Tests run a
// statement with run or error_of, then count the rows that meet a condition; cases without a
// condition must be refused.
class WrittenValues : public kob::test::Store {
 protected:
  void SetUp() override {
    ASSERT_NO_FATAL_FAILURE(Store::SetUp());
    ASSERT_EQ(
        run("CREATE TABLE finds (id integer, n integer, small smallint, big bigint, d double "
            "precision, day date, seen timestamp, t timestamptz, key uuid, name varchar(60))"),
        0);
    ASSERT_EQ(run("CREATE TABLE imported (id integer, v varchar(60))"), 0);
    ASSERT_EQ(run("INSERT INTO finds (id, n, d) VALUES (1, 7, 7)"), 0);
    open_anew();
  }
  // What a statement needs to know it has to find out by itself.
  void open_anew() {
    // The stream goes before the connection. Store::SetUp then fills both members again, so
    // nothing that the first connection learned from its CREATE TABLE is at hand, while the tables
    // stay.
    GX_stream_free(stream_);
    GX_connection_free(handle_);
    Store::SetUp();
  }
  // A refusal counts whether it comes from preparing or executing, and the second is skipped once
  // the first has failed. Success gives an empty text; a refusal starts with "refused: " and so is
  // never empty.
  std::string error_of(const std::string& sql) {
    int32_t status = GX_stream_prepare_sql(stream_, sql.c_str());
    if (!status) status = GX_stream_execute(stream_);
    GX_ERROR_A error{};
    // The error is read before the stream is closed, which happens after success and failure
    // alike.
    if (status) GX_stream_get_ext_error(stream_, &error);
    GX_stream_close(stream_, 1);
    return status ? "refused: " + std::string(error.err_msg1) + error.err_msg2 : "";
  }
  int64_t count(const std::string& condition) {
    return number("SELECT count(*) FROM finds WHERE " + condition);
  }
};

struct Case {
  const char *column, *type, *text;
  const char* condition = nullptr;  // that holds then; none when it is refused
};

constexpr char kKey[] = "72e63ac7-a953-4322-9f70-d5dc2e675fc7";
constexpr char kIsKey[] = "key = '{72E63AC7-A953-4322-9F70-D5DC2E675FC7}'";

// Conditions calculate with the value, so that a text merely kept as it was would not do:
// 2021-01-31 plus 1 must be 2021-02-01. A timestamp drops the offset, so 03:30:07.5+02:00 stays
// 03:30:07.5. As a text, 3.7 is refused for an integer and not rounded.
constexpr Case kTexts[] = {
    {"day", "date", "2021-01-31", "day + 1 = '2021-02-01'"},
    {"day", "date", "05.01.2021"},
    {"day", "date", ""},
    {"day", "date", "2021-02-30"},
    {"seen", "timestamp", "2021-01-31 03:30:07.5+02:00", "seen = '2021-01-31 03:30:07.5'"},
    {"seen", "timestamp", "2021-01-31T03:30Z", "seen = '2021-01-31 03:30:00'"},
    {"seen", "timestamp", "0100-03-15 BC",
     "seen < '0001-01-01' AND seen + INTERVAL '200 years' > '0001-01-01'"},
    {"seen", "timestamp", "2021-01-31 03:30 and more"},
    {"key", "uuid", kKey, kIsKey},
    {"key", "uuid", "0"},
    {"key", "uuid", ""},
    {"d", "double precision", " 12.5", "d * 2 = 25"},
    {"d", "double precision", "12,5"},
    {"d", "double precision", "n/a"},
    {"n", "integer", "-12", "n + 12 = 0"},
    {"n", "integer", "3.7"},
    {"n", "integer", ""},
};

// As a file of texts is taken over: written beside the column, by a marker, and from a table.
TEST_F(WrittenValues, AreThoseOfTexts) {
  for (const Case& c : kTexts) {
    const std::string column = c.column, text = c.text, literal = "'" + text + "'";
    // One row at a time, so that the subselect in the UPDATE yields one value and each INSERT from
    // it adds one row.
    ASSERT_EQ(run("DELETE FROM imported"), 0);
    ASSERT_EQ(run(("INSERT INTO imported VALUES (2, " + literal + ")").c_str()), 0);
    const std::string cast = "CAST(v AS " + std::string(c.type) + ")";
    const std::string statements[] = {
        "INSERT INTO finds (id, " + column + ") VALUES (2, " + literal + ")",
        "UPDATE finds SET name = 'a', " + column + " = " + literal + " WHERE id = 1",
        "INSERT INTO finds (id, " + column + ") SELECT id, " + cast + " FROM imported",
        "INSERT INTO finds (id, " + column + ") SELECT id, x FROM (SELECT id, " + cast +
            " AS x FROM imported) q",
        "UPDATE finds SET " + column + " = (SELECT " + cast + " FROM imported)",
        "INSERT INTO finds (id, " + column + ") SELECT id, v FROM imported",
        "INSERT INTO finds (id, " + column + ") SELECT * FROM imported",
    };
    for (const std::string& sql : statements) {
      // False for just the last two statements, which hand over v, a varchar, without a cast.
      // PostgreSQL does not assign that to a date or number by itself, so they run on SQLite
      // alone.
      const bool has_cast = sql.find("CAST") != sql.npos || sql.find("VALUES") != sql.npos ||
                            sql.find("WHERE") != sql.npos;
      if (!has_cast && !TestStore::is_sqlite()) continue;  // PostgreSQL wants to be told
      // The statement before may have been accepted. The fresh row has nothing but its id, so
      // after an INSERT it meets no condition, and the count is 1 and not 2.
      ASSERT_EQ(run("DELETE FROM finds"), 0);
      ASSERT_EQ(run("INSERT INTO finds (id) VALUES (1)"), 0);
      const std::string error = error_of(sql);
      EXPECT_EQ(error.empty(), c.condition != nullptr) << sql << " " << literal << " " << error;
      // The bool serves as the number expected, 1 or 0. After a refusal the condition finds either
      // trace: a row added with id 2, or a value put into row 1.
      EXPECT_EQ(count(c.condition ? c.condition : "id > 1 OR " + column + " IS NOT NULL"),
                c.condition != nullptr)
          << sql << " " << literal;
      if (!c.condition && TestStore::is_sqlite()) {
        EXPECT_NE(error.find(literal), error.npos) << sql << ": " << error;
      }
    }
  }
}

// Values that fit as they stand don't keep anybody from looking at the condition.
TEST_F(WrittenValues, StandInRowsThatAreChosenByDates) {
  for (const char* condition : {
           "day < '2021-02-01'",
           "id > 1 AND finds.\"day\" < '2021-02-01'",
           "id IN (SELECT id FROM finds WHERE day < '2021-02-01')",
           "key = '72e63ac7-a953-4322-9f70-d5dc2e675fc7'",
       }) {
    ASSERT_EQ(run("DELETE FROM finds"), 0);
    // Row 3 has to survive each condition: its day is past the limit, and its NULL key equals
    // nothing.
    ASSERT_EQ(run("INSERT INTO finds (id, day, key) VALUES (2, '2021-01-31', "
                  "'72e63ac7-a953-4322-9f70-d5dc2e675fc7'), (3, '2021-03-01', NULL)"),
              0);
    const std::string where = std::string(" WHERE ") + condition;
    // The comma inside the text must not pass for the one between two assignments.
    EXPECT_EQ(error_of("UPDATE finds SET n = -5, name = 'a, b'" + where), "");
    EXPECT_EQ(count("n = -5 AND name = 'a, b'"), 1) << condition;
    EXPECT_EQ(error_of("DELETE FROM finds" + where), "");
    EXPECT_EQ(count("id = 3 AND n IS NULL"), 1) << condition;
    EXPECT_EQ(count("id = 2"), 0) << condition;
  }
}

struct Change {
  const char* set;
  const char* condition = nullptr;
};

TEST_F(WrittenValues, FitTheirColumns) {
  // Each starts from n = 7, d = 7 and big = 1. So big + 2147483647 is one more than an integer
  // holds, while n + 32760 is 32767, the largest smallint. Numbers with fractions are rounded,
  // unlike texts: 2.5 gives 3, and d / 2 = 3.5 gives 4.
  constexpr Change kChanges[] = {
      {"n = 2147483648"},
      {"n = n * 1000000000"},
      {"n = big + 2147483647"},
      {"n = d", "n = 7"},
      {"n = 2.5", "n = 3"},
      {"n = big", "n = 1"},
      {"small = 32768"},
      {"small = n + 32760", "small = 32767"},
      {"big = 863288426597", "big > 863288426596"},
      {"big = d / 2", "big = 4"},
      {"d = n / 2.0", "d = 3.5"},
      {"d = 1e300", "d > 1e299"},
      {"name = n", "name = '7'"},
  };
  for (const Change& c : kChanges) {
    ASSERT_EQ(run("UPDATE finds SET n = 7, d = 7, small = NULL, big = 1"), 0);
    const std::string error = error_of("UPDATE finds SET " + std::string(c.set));
    EXPECT_EQ(error.empty(), c.condition != nullptr) << c.set << " " << error;
    EXPECT_EQ(count(c.condition ? c.condition : "n = 7 AND small IS NULL"), 1) << c.set;
  }
}

TEST_F(WrittenValues, AreBoundToMarkers) {
  // Nothing is reset between the cases. For each column a refused text follows an accepted one,
  // and the last count of the test shows that the accepted value is still there.
  const struct {
    const char *column, *text;
    bool fits;
  } cases[] = {{"d", "12.5", true}, {"d", "12,5", false},        {"n", "12", true},
               {"n", "x", false},   {"day", "2021-01-31", true}, {"day", "1/5/2021", false},
               {"key", kKey, true}, {"key", "2", false}};
  uint16_t indicator = GX_VALUE_PRESENT;
  for (const auto& c : cases) {
    char text[60];
    strcpy(text, c.text);
    ASSERT_EQ(GX_stream_set_dynamic_bind(stream_, 1, GX_STRING_TYPE, 60, text, &indicator), 0);
    const std::string sql = "UPDATE finds SET " + std::string(c.column) + " = ?";
    EXPECT_EQ(run(sql.c_str()) == GXE_SUCCESS, c.fits) << c.column << " " << c.text;
  }
  // PostgreSQL wants some of them to have a type.
  char paid[] = "12,5";
  ASSERT_EQ(GX_stream_set_dynamic_bind(stream_, 1, GX_STRING_TYPE, sizeof paid, paid, &indicator),
            0);
  // Under a cast, too, the text must be refused and not cut down to the 12 before its comma.
  EXPECT_NE(run("UPDATE finds SET d = CAST(? AS double precision)"), GXE_SUCCESS);
  int64_t large = 863288426597;
  ASSERT_EQ(GX_stream_set_dynamic_bind(stream_, 1, GX_INT64_TYPE, 8, &large, &indicator), 0);
  const std::string error = error_of("UPDATE finds SET n = ?");
  EXPECT_TRUE(!TestStore::is_sqlite() || error.find("declare bigint") != error.npos) << error;
  EXPECT_EQ(count("n = 12 AND d = 12.5 AND day = '2021-01-31' AND " + std::string(kIsKey)), 1);
}

TEST_F(WrittenValues, AreBoundOfTypesThatTheirColumnsTake) {
  double number = 44197.5;  // also the noon of 2021-01-01
  int32_t whole = 7;
  char bytes[] = {0, 0, 0, 7};
  GX_BLOB_INFO blob{4, bytes};
  GX_DBTIMESTAMPTZINFO moment{"TtZ", 44197.125, 2, 0};
  uint16_t indicator = GX_VALUE_PRESENT;
  // The same double is refused as a plain number and taken as a date; day drops its half, and t
  // reads it as noon at UTC. The moment's 44197.125 is three o'clock, and seen gets one o'clock:
  // here the offset of two hours counts, unlike in a text.
  const struct {
    const char* column;
    int32_t type, length;
    void* value;
    const char* condition;  // that holds then; none when it is refused
  } cases[] = {
      {"day", GX_INT32_TYPE, 4, &whole, nullptr},
      {"seen", GX_FLOAT64_TYPE, 8, &number, nullptr},
      {"t", GX_FLOAT64_TYPE, 8, &number, nullptr},
      {"key", GX_INT32_TYPE, 4, &whole, nullptr},
      {"key", GX_DATE_TYPE, 8, &number, nullptr},
      {"n", GX_DATE_TYPE, 8, &number, nullptr},
      {"n", GX_BLOB_TYPE, sizeof blob, &blob, nullptr},
      {"day", GX_BLOB_TYPE, sizeof blob, &blob, nullptr},
      {"key", GX_BLOB_TYPE, sizeof blob, &blob, nullptr},
      {"day", GX_DATE_TYPE, 8, &number, "day = '2021-01-01'"},
      {"t", GX_DATE_TYPE, 8, &number, "t = '2021-01-01 12:00:00+00'"},
      {"seen", GX_TIMESTAMP_TZ, sizeof moment, &moment, "seen = '2021-01-01 01:00:00'"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.column + std::string(" and type ") + std::to_string(c.type));
    ASSERT_EQ(run("UPDATE finds SET n = NULL, day = NULL, seen = NULL, t = NULL, key = NULL"), 0);
    ASSERT_EQ(GX_stream_set_dynamic_bind(stream_, 1, c.type, c.length, c.value, &indicator), 0);
    const std::string error = error_of("UPDATE finds SET " + std::string(c.column) + " = ?");
    EXPECT_EQ(error.empty(), c.condition != nullptr) << error;
    EXPECT_EQ(count(c.condition ? c.condition : c.column + std::string(" IS NULL")), 1);
  }
}

// Of several columns the first may be empty, and the second no date.
TEST_F(WrittenValues, AreDatesWhicheverIsChosen) {
  ASSERT_EQ(run("UPDATE finds SET day = '2021-01-31', d = 3.25"), 0);
  // PostgreSQL refuses to mix a date and a double in one coalesce whatever the row holds, so only
  // SQLite gets as far as choosing day.
  if (TestStore::is_sqlite()) {
    EXPECT_EQ(run("UPDATE finds SET seen = coalesce(day, d)"), 0);
    EXPECT_EQ(count("seen = '2021-01-31'"), 1);
  }
  for (const char* chosen : {"coalesce(seen, d)", "CASE WHEN n = 7 THEN d ELSE day END"}) {
    // Otherwise coalesce(seen, d) could choose a date that is already there, and would never come
    // to d.
    ASSERT_EQ(run("UPDATE finds SET seen = NULL"), 0);
    EXPECT_NE(run(("UPDATE finds SET seen = " + std::string(chosen)).c_str()), 0) << chosen;
  }
}

TEST_F(WrittenValues, HaveYearsBeforeOurEra) {
  KOB_ONLY_SQLITE("date() of PostgreSQL takes no modifiers");
  ASSERT_EQ(run("UPDATE finds SET day = '0150-03-15 BC'"), 0);
  // The era has no year 0, so 150 BC is the year -149. A hundred years later is -49, which is 50
  // BC.
  ASSERT_EQ(run("UPDATE finds SET seen = date(day, '+100 years'), name = day"), 0);
  EXPECT_EQ(first_text("SELECT name FROM finds"), "0150-03-15 BC");
  EXPECT_EQ(first_text("SELECT CAST(seen AS text) FROM finds"), "0050-03-15 00:00:00 BC");
  EXPECT_EQ(count("seen = '-0049-03-15' AND seen = '0050-03-15 BC'"), 1);
  EXPECT_NE(run("UPDATE finds SET t = day"), GXE_SUCCESS);  // of which moments know nothing
  EXPECT_NE(run("UPDATE finds SET seen = seen + 5000000"), GXE_SUCCESS);
}

// To SQLite it is a number, and a key would lose its zeros.
TEST_F(WrittenValues, AreNoNumbersWhereATypeIsUnknown) {
  EXPECT_NE(run("SELECT CAST('01067' AS string)"), GXE_SUCCESS);
  if (!TestStore::is_sqlite()) return;
  EXPECT_EQ(number("SELECT length(CAST('72e63ac7-a953-4322-9f70-d5dc2e675fc7' AS uuid))"), 38);
  EXPECT_EQ(run("SELECT CAST('a' AS blob), CAST(1 AS boolean), CAST(1 AS int32)"), GXE_SUCCESS);
}

// Other programs run them, too, and have no functions of ours.
TEST_F(WrittenValues, OfTriggersAreCheckedByWhomeverRunsThem) {
  KOB_ONLY_SQLITE("PostgreSQL checks them itself");
  // No CASE has an ELSE, so a row with id 3 writes its v to n and NULL to the other four columns.
  // The id chooses the column under test.
  ASSERT_EQ(run("CREATE TRIGGER take AFTER INSERT ON imported BEGIN UPDATE finds SET day = "
                "CASE new.id WHEN 1 THEN new.v END; UPDATE finds SET d = CASE new.id WHEN 2 THEN "
                "new.v END; "
                "UPDATE finds SET n = CASE new.id WHEN 3 THEN new.v END; UPDATE finds SET key = "
                "CASE new.id WHEN "
                "4 THEN new.v END; UPDATE finds SET t = CASE new.id WHEN 5 THEN new.v END; END"),
            0);
  const struct {
    const char *row, *condition;
  } cases[] = {{"1, '2021-01-31'", "day = '2021-01-31'"},
               {"1, '05.01.2021'", nullptr},
               {"2, '12.5'", "d = 12.5"},
               {"2, '12,5'", nullptr},
               {"3, '12'", "n = 12"},
               {"3, '863288426597'", nullptr},
               {"3, '3.7'", nullptr},
               {"4, '72e63ac7-a953-4322-9f70-d5dc2e675fc7'", kIsKey},
               {"4, 'none'", nullptr},
               {"5, '2021-01-31 12:30:00+02:00'", "t = '2021-01-31 10:30:00+00'"},
               {"5, 'never'", nullptr}};
  // A plain SQLite connection to the same file, without the driver. It has to reach the same
  // verdicts by what the trigger itself contains.
  sqlite3* database = nullptr;
  ASSERT_EQ(sqlite3_open(path_.c_str(), &database), SQLITE_OK);
  for (const auto& c : cases) {
    const std::string sql = "INSERT INTO imported VALUES (" + std::string(c.row) + ")";
    EXPECT_EQ(run(sql.c_str()) == GXE_SUCCESS, c.condition != nullptr) << c.row;
    EXPECT_EQ(sqlite3_exec(database, sql.c_str(), nullptr, nullptr, nullptr) == SQLITE_OK,
              c.condition != nullptr)
        << c.row << " " << sqlite3_errmsg(database);
    if (c.condition) {
      // The plain connection wrote last, so the driver reads here what the trigger stored for that
      // one.
      EXPECT_EQ(count(c.condition), 1) << c.row;
    }
  }
  sqlite3_close(database);
}

}  // namespace
