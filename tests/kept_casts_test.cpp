// A CAST in a view, a trigger or a computed column stays in the file, where SQLite alone computes
// it. It gives what PostgreSQL gives, or fails: a value that got lost would take good rows along.
#include <gtest/gtest.h>

#include <string>

#include "tests/support/elsewhere.h"
#include "tests/support/store.h"

namespace {

using kob::test::TestStore;

struct Case {
  const char *type, *text;
  const char* condition = nullptr;  // that holds for v then; none where it is refused
};

constexpr Case kCases[] = {
    {"date", "2021-01-31", "v = DATE '2021-01-31'"},
    {"date", " 2021-01-31 00:30+02:00 ", "v = DATE '2021-01-31'"},
    {"date", "9999-12-31", "v = DATE '9999-12-31'"},
    {"date", "2021-02-30"},
    {"date", "0000-01-31"},
    {"date", "31.01.2021"},
    {"date", "2459245"},
    {"date", "2021-01-31 25:00"},
    {"date", ""},
    {"timestamp", "2021-01-31T23:30Z", "v = TIMESTAMP '2021-01-31 23:30:00'"},
    {"timestamp", "2021-02-30 23:30"},
    {"timestamptz", "2021-01-31 23:30+02:00", "v = TIMESTAMPTZ '2021-01-31 21:30:00+00:00'"},
    {"timestamptz", "x"},
    {"time", "12:30", "v = TIME '12:30'"},
    {"time", "25:30"},
    {"uuid", "00001eef-1234-4321-abcd-000000000001", "v = '00001eef-1234-4321-abcd-000000000001'"},
    {"uuid", "00001eef-1234-4321-abcd-00000000000z"},
    {"uuid", "abc"},
    {"integer", " -7 ", "v = -7"},
    {"integer", "-2147483648", "v + 1 = -2147483647"},
    {"integer", "12.5"},
    {"integer", "x"},
    {"integer", ""},
    {"integer", "5000000000"},
    {"bigint", "9007199254740993", "v - 9007199254740992 = 1"},
    {"bigint", "12345678901234567890"},
    {"numeric(8,2)", "12.505", "v = 12.51"},
    {"numeric(8,2)", "12,50"},
    {"numeric(8,2)", "1000000"},
    {"numeric(18,0)", "12345678901234567", "v - 12345678901234566 = 1"},
    {"numeric", "12.5", "v = 12.5"},
    {"numeric", "x"},
    {"double precision", "1e3", "v = 1000"},
    {"double precision", "12,5"},
    {"boolean", "true", "v"},
    {"boolean", " NO ", "NOT v"},
    {"boolean", "maybe"},
};

class KeptCasts : public kob::test::Store {
 protected:
  void SetUp() override {
    ASSERT_NO_FATAL_FAILURE(Store::SetUp());
    ASSERT_EQ(run("CREATE TABLE s (id integer, t varchar(60))"), 0);
  }
  int32_t refill(const char* text) {
    EXPECT_EQ(run("DELETE FROM s"), 0);
    return run(("INSERT INTO s VALUES (1, '" + std::string(text) + "'), (2, NULL)").c_str());
  }
};

TEST_F(KeptCasts, AreReadOrRefusedInViews) {
  for (const auto& [type, text, condition] : kCases) {
    const std::string what = std::string(type) + " of '" + text + "'", as = type;
    ASSERT_EQ(run("DROP VIEW IF EXISTS shown"), 0);
    ASSERT_EQ(run(("CREATE VIEW shown AS SELECT id, CAST(t AS " + as + ") AS v, (t || '')::" + as +
                   " AS w FROM s")
                      .c_str()),
              0)
        << what;
    ASSERT_EQ(refill(text), 0);
    for (const char* column : {"v", "w"}) {
      const std::string missing = "DELETE FROM s WHERE id IN (SELECT id FROM shown WHERE " +
                                  std::string(column) + " IS NULL)";
      EXPECT_EQ(run(missing.c_str()) == 0, condition != nullptr) << what;
      EXPECT_EQ(number("SELECT count(*) FROM s WHERE id = 1"), 1) << what;
    }
    if (condition)
      EXPECT_EQ(number("SELECT id FROM shown WHERE " + std::string(condition)), 1) << what;
  }
}

// What SQLite has no function for is refused, too, and never lost.
TEST_F(KeptCasts, RefuseWhatSqliteCannotRead) {
  KOB_ONLY_SQLITE("PostgreSQL reads all of these");
  ASSERT_EQ(run("CREATE VIEW shown AS SELECT CAST(t AS date) AS day, CAST(t AS timestamp) AS seen, "
                "CAST(t AS numeric) AS n, CAST(t AS uuid) AS key FROM s"),
            0);
  constexpr const char* kTexts[][2] = {{"day", "2021-1-5"},
                                       {"day", "20210131"},
                                       {"day", "2021-01-31 23:30+02"},
                                       {"seen", "2021-01-31 23:30+02:00"},
                                       {"n", "12345678901234567890"},
                                       {"key", "00001eef12344321abcd000000000001"}};
  for (const auto& [column, text] : kTexts) {
    ASSERT_EQ(refill(text), 0);
    ASSERT_EQ(GX_stream_prepare_sql(
                  stream_, ("SELECT count(" + std::string(column) + ") FROM shown").c_str()),
              0);
    EXPECT_NE(GX_stream_execute(stream_) || GX_stream_fetch(stream_), 0) << text;
    GX_ERROR_A error{};
    EXPECT_EQ(GX_stream_get_ext_error(stream_, &error), GXE_SUCCESS);
    EXPECT_NE(std::string(error.err_msg1).find(text), std::string::npos) << error.err_msg1;
    GX_stream_close(stream_, 1);
  }
}

TEST_F(KeptCasts, ServeAggregatesAndSubselects) {
  ASSERT_EQ(
      run("CREATE VIEW shown AS SELECT CAST(max(t) AS integer) AS n, CAST((SELECT min(t) FROM "
          "s) AS numeric(18,0)) AS first FROM s"),
      0);
  ASSERT_EQ(run("INSERT INTO s VALUES (1, '5'), (2, '7')"), 0);
  EXPECT_EQ(number("SELECT n FROM shown"), 7);
  EXPECT_EQ(number("SELECT first FROM shown"), 5);
}

TEST_F(KeptCasts, AreReadOrRefusedInTriggers) {
  KOB_ONLY_SQLITE("PostgreSQL has functions for triggers");
  for (const auto& [type, text, condition] : kCases) {
    const std::string what = std::string(type) + " of '" + text + "'", as = type;
    ASSERT_EQ(run("DROP TABLE IF EXISTS made"), 0);
    ASSERT_EQ(run(("CREATE TABLE made (v " + as + ")").c_str()), 0);
    ASSERT_EQ(run(("CREATE TRIGGER later AFTER INSERT ON s BEGIN INSERT INTO made SELECT "
                   "CAST(NEW.t AS " +
                   as + "); END")
                      .c_str()),
              0)
        << what;
    EXPECT_EQ(refill(text) == 0, condition != nullptr) << what;
    if (condition) {
      EXPECT_EQ(number("SELECT count(*) FROM made WHERE " + std::string(condition)), 1) << what;
      // Other programs fire it, too.
      kob::test::run_elsewhere(path_, "INSERT INTO s VALUES (3, '" + std::string(text) + "')");
      EXPECT_EQ(number("SELECT count(*) FROM made WHERE " + std::string(condition)), 2) << what;
    }
    ASSERT_EQ(run("DROP TRIGGER later"), 0);
  }
}

TEST_F(KeptCasts, AreReadOrRefusedInComputedColumns) {
  for (const auto& [type, text, condition] : kCases) {
    const std::string what = std::string(type) + " of '" + text + "'", as = type;
    const bool is_fixed = as.find("time") == as.npos && as != "date";  // for PostgreSQL
    if (!TestStore::is_sqlite() && !is_fixed) continue;
    ASSERT_EQ(run("DROP TABLE IF EXISTS made"), 0);
    ASSERT_EQ(run(("CREATE TABLE made (t varchar(60), v " + as +
                   " GENERATED ALWAYS AS (CAST(t AS " + as + ")) STORED)")
                      .c_str()),
              0)
        << what;
    EXPECT_EQ(
        run(("INSERT INTO made (t) VALUES ('" + std::string(text) + "'), (NULL)").c_str()) == 0,
        condition != nullptr)
        << what;
    if (condition)
      EXPECT_EQ(number("SELECT count(*) FROM made WHERE " + std::string(condition)), 1) << what;
  }
}

// These are read wherever they stand.
TEST_F(KeptCasts, GiveBooleansAndDigitsDirectly) {
  ASSERT_EQ(run("INSERT INTO s VALUES (1, 'true'), (2, 'f'), (3, NULL), (5, '12345678901234567')"),
            0);
  EXPECT_EQ(number("SELECT id FROM s WHERE id < 5 AND CAST(t AS boolean)"), 1);
  EXPECT_EQ(number("SELECT id FROM s WHERE id < 5 AND NOT t::boolean"), 2);
  EXPECT_EQ(number("SELECT count(*) FROM s WHERE CAST(id AS boolean) = true"), 4);
  EXPECT_NE(run("DELETE FROM s WHERE NOT CAST(t AS boolean)"), 0);
  EXPECT_EQ(number("SELECT count(*) FROM s"), 4);
  EXPECT_NE(run("DELETE FROM s WHERE CAST(t AS numeric) = 0"), 0);
  if (TestStore::is_sqlite())
    EXPECT_NE(run("DELETE FROM s WHERE id = 5 AND CAST(t || '890' AS numeric) > 1"), 0);
}

}  // namespace
