// What SQL computes with dates, with the same expectations for each database.
#include <gtest/gtest.h>

#include <chrono>
#include <cstring>
#include <string>
#include <thread>

#include "tests/support/elsewhere.h"
#include "tests/support/parcels.h"
#include "tests/support/store.h"
#include "tests/support/test_store.h"

namespace {

// Keeps a table of four visits on which the tests compare, compute and store dates through SQL and
// streams. Row 4 has only its id, so it shows what NULL does. ids() runs a statement and gives its
// first column as one string, which lets a test state a whole answer, or a failure, in a few
// characters; ids_where() and left() are built on it. Expected values in the tests are therefore
// digits of ids in the order of the rows.
class Dates : public kob::test::Store {
 protected:
  void SetUp() override {
    // A fatal failure inside the base only leaves that function. Without this macro the set-up
    // would go on with no store.
    ASSERT_NO_FATAL_FAILURE(Store::SetUp());
    // "seen", "day" and "hour" have one type and differ by their size alone: a full moment, a day
    // without a time, and a time without a day.
    const GX_COLUMN_DEF_A columns[] = {{"id", GX_INT32_TYPE, 0, 0, 0, 0},
                                       {"seen", GX_DATE_TYPE, 0, 0, 1, 0},
                                       {"day", GX_DATE_TYPE, GX_SIZE_DATE_ONLY, 0, 1, 0},
                                       {"hour", GX_DATE_TYPE, GX_SIZE_TIME_ONLY, 0, 1, 0}};
    ASSERT_EQ(GX_table_create(handle_, "visits", 4, columns, nullptr), GXE_SUCCESS);
    // Added last, so "t" is the fifth value in the rows below, and the tests that copy a whole row
    // with SELECT * rely on that order.
    ASSERT_EQ(run("ALTER TABLE visits ADD COLUMN t timestamptz"), GXE_SUCCESS);
    // In the order of `t`: 3, 1, 2.
    ASSERT_EQ(run("INSERT INTO visits VALUES "
                  "(1, '2020-12-31 23:59:59', '2020-12-31', '08:30', '2021-01-01 02:00:00+02'), "
                  "(2, '2021-01-01', '2021-01-01', '12:00', '2021-01-01 01:30:00+00'), "
                  "(3, '2021-06-15 12:30:07.125', '2021-06-15', '23:15:01', "
                  "'2021-01-01 03:30:00+05'), "
                  "(4, NULL, NULL, NULL, NULL)"),
              GXE_SUCCESS);
  }
  // The ids that a statement gives, or its status.
  std::string ids(const std::string& sql) {
    // Ids are joined without a separator: rows 1, 3, 6 and 10 give "13610". No rows give an empty
    // string. If a call fails half way, the ids found so far are dropped and the status is
    // returned as digits, such as std::to_string(GXE_DBMS_ERROR).
    std::string all;
    int32_t id = 0, status = GX_stream_prepare_sql(stream_, sql.c_str());
    if (!status) status = GX_stream_execute(stream_);
    // The fetch sets the status that ends the loop. GXE_STREAM_FINISHED is the regular end, and a
    // failed get_integer stops the loop at its next test.
    while (!status && !(status = GX_stream_fetch(stream_))) {
      status = GX_stream_get_integer(stream_, 1, &id);
      all += std::to_string(id);
    }
    // Closed after a failure too, since the next statement uses the same stream.
    EXPECT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
    return status == GXE_STREAM_FINISHED ? all : std::to_string(status);
  }
  std::string ids_where(const std::string& condition) {
    // Sorted by id, so that the answer does not depend on the plan, which changes once a test
    // makes an index.
    return ids("SELECT id FROM visits WHERE " + condition + " ORDER BY id");
  }
  std::string left() { return ids("SELECT id FROM visits ORDER BY id"); }
  void run_elsewhere(const char* sql) const {
    // sizeof counts the zero at the end of the literal, hence the 1 less: 11 characters are cut
    // off and the path is left. That suits only a store whose instance begins with this prefix, so
    // callers must be limited to SQLite.
    kob::test::run_elsewhere(store_.instance().substr(sizeof "kob:sqlite:" - 1), sql);
  }
};

// A pair of question and expected answer. Some tests put a whole statement into the first member,
// and AreFoundByIndexes puts a part of a query plan into the second.
struct Case {
  const char *condition, *ids;
};

// A text without a time means midnight, so "seen <= '2021-01-01'" finds row 2 and "seen >" does
// not. Compared as plain texts, '2021-01-01' and '2021-01-01 00:00:00' would differ. Row 4 turns
// up only where a condition replaces its NULL or asks for it: coalesce(seen, '2021-03-01') makes
// it later than February and gives "34". New entries must hold on each database and must not
// change the table, as the list is run twice.
constexpr Case kConditions[] = {
    {"seen < '2021-01-01'", "1"},
    {"seen <= '2021-01-01'", "12"},
    {"seen >= '2021-01-01 00:00:00'", "23"},
    {"'2021-01-01' < seen", "3"},
    {"seen = '2021-06-15 12:30:07.125'", "3"},
    {"seen <> '2021-01-01'", "13"},
    {"NOT seen > '2021-01-01'", "12"},
    {"seen BETWEEN '2021-01-01' AND '2021-12-31'", "23"},
    {"seen NOT BETWEEN '2021-01-01' AND '2021-12-31'", "1"},
    {"seen IN ('2021-01-01', '2020-12-31 23:59:59')", "12"},
    {"seen IS NOT DISTINCT FROM '2021-01-01'", "2"},
    {"seen = date('2021-01-01')", "2"},
    {"seen < CURRENT_DATE AND seen < CURRENT_TIMESTAMP", "123"},
    {"day = '2021-01-01' OR day > '2021-06-01'", "23"},
    {"hour < '12:00' OR hour = '23:15:01'", "13"},
    {"seen >= day", "123"},
    {"CASE seen WHEN '2021-01-01' THEN 1 ELSE 0 END = 1", "2"},
    {"CASE WHEN seen < '2021-01-01' THEN 1 ELSE 0 END = 1", "1"},
    {"coalesce(seen, '2021-03-01') > '2021-02-01'", "34"},
    {"nullif(seen, '2021-01-01') IS NULL", "24"},
    {"(id, seen) = (2, '2021-01-01')", "2"},
    {"seen = (SELECT max(v.seen) FROM visits v WHERE v.seen < '2021-06-01')", "2"},
    {"seen IN (SELECT v.seen FROM visits v WHERE v.day >= '2021-01-01')", "23"},
    {"EXISTS (SELECT 1 FROM visits v WHERE v.id > visits.id AND v.seen < '2021-01-02')", "1"},
    {"id IN (SELECT x.id FROM (SELECT id, seen AS s FROM visits) x WHERE x.s < '2021-01-01')", "1"},
    {"id IN (WITH x (i, s) AS (SELECT id, seen FROM visits) SELECT i FROM x WHERE s > "
     "'2021-01-01')",
     "3"},
    {"id IN (WITH RECURSIVE x (id, s) AS (SELECT id, seen FROM visits WHERE id = 3 UNION ALL "
     "SELECT v.id, v.seen FROM visits v JOIN x ON v.id = x.id - 1 WHERE v.seen >= '2021-01-01' AND "
     "x.s > '2021-01-01') SELECT x.id FROM x)",
     "23"},
    {"id IN (WITH x (a, b) AS (SELECT (SELECT max(v.seen) FROM visits v), date('2021-01-01') UNION "
     "ALL SELECT '2021-01-02', '2021-01-02') SELECT count(*) FROM x WHERE a <= b)",
     "1"},
    {"t < '2021-01-01 03:00:00+02'", "13"},
    {"t >= '2021-01-01 03:00:00+02'", "2"},
    {"t = '2020-12-31 22:30:00+00'", "3"},
    {"'2021-01-01 00:00:00+00' = t", "1"},
    {"t BETWEEN '2020-12-31 22:00+00' AND '2021-01-01 00:00+00'", "13"},
    {"t IN ('2021-01-01 00:00:00+00', '2021-01-01 00:30:00-01')", "12"},
    {"t IN (SELECT v.t FROM visits v WHERE v.id > 1)", "23"},
    {"seen IS NULL OR t IS NULL", "4"},
    {"(day, id) IN (('2021-01-01', 2), ('2021-01-01', 3), ('2020-12-31', 1))", "12"},
    {"(day, id) NOT IN (('2021-01-01', 2), ('2021-01-01', 3), ('2020-12-31', 1))", "34"},
    {"(day, id) IN (('2021-01-01', 2))", "2"},
    {"seen > CURRENT_DATE - 30 OR day > CURRENT_DATE - 30", ""},
    {"day > (SELECT CURRENT_DATE) - 30", ""},
    {"id IN (WITH q AS (SELECT CURRENT_DATE AS today) SELECT v.id FROM visits v, q WHERE v.day > "
     "today - 30)",
     ""},
    {"(day, id) BETWEEN ('2021-01-01', 2) AND ('2021-06-15', 3)", "23"},
    {"day + 30 > '2021-01-31'", "3"},
    {"day - '2021-01-01' = 0", "2"},
    {"CAST(seen AS date) = '2021-06-15'", "3"},
    {"seen = CAST('2021-01-01' AS date)", "2"},
    {"seen > CAST('2021-01-01' AS timestamp)", "3"},
    {"date(seen) = '2021-06-15'", "3"},
    {"CAST(seen AS varchar(30)) = '2021-06-15 12:30:07.125'", "3"},
    {"day || '' = '2021-01-01'", "2"},
    {"id IN (SELECT q.id FROM (SELECT id, coalesce(day, CURRENT_DATE) AS x FROM visits) q WHERE "
     "x < '2021-01-31')",
     "12"},
    {"seen IN (SELECT v.seen FROM visits v WHERE v.id = 1 UNION ALL SELECT '2021-01-01')", "12"},
    {"t = (SELECT min(v.t) FROM visits v)", "3"},
    {"t = (SELECT max(v.t) FROM visits v)", "2"},
    {"t <= (SELECT v.t FROM visits v WHERE v.id = 1)", "13"},
    {"day IN ('2021-01-01 12:30:00', seen)", "2"},
    {"day IN (TIMESTAMP '2021-01-01 12:30:00', '2021-01-01 12:30:00')", ""},
    // As standard SQL and PostgreSQL have them.
    {"seen > DATE '2021-01-01'", "3"},
    {"seen < TIMESTAMP '2021-01-01 00:00:00'", "1"},
    {"hour < TIME '12:00'", "1"},
    {"t < TIMESTAMP WITH TIME ZONE '2021-01-01 03:00:00+02'", "13"},
    {"seen::date = '2021-06-15' OR t::date = '2020-12-31'", "3"},
    {"(seen::date)::varchar(30) = '2021-06-15'", "3"},
    {"day = ANY (SELECT v.day FROM visits v WHERE v.id = 2)", "2"},
    {"id<>ALL(SELECT v.id FROM visits v WHERE v.id > 2) AND seen::date > '2020-01-01'", "12"},
    {"(CAST(seen AS date))::varchar(30) = '2021-06-15'", "3"},
    {"CAST(seen AS varchar(7)) = '2021-06'", "3"},
    {"-id::integer < -2", "34"},
    {"EXTRACT(YEAR FROM seen) = 2021 AND EXTRACT(HOUR FROM hour) < 20", "2"},
    {"seen >= day + INTERVAL '12 hours'", "13"},
    {"day + INTERVAL '1 month 1 day' = DATE '2021-02-02'", "2"},
    {"day - INTERVAL '1' MONTH = '2020-11-30' AND INTERVAL '2 months' + day = '2021-02-28'", "1"},
    {"seen > CURRENT_TIMESTAMP - INTERVAL '1 hour'", ""},
    {"(day - '2020-12-01') / 7 = 4", "12"},
    {"day + hour > '2021-01-01 11:00' AND seen - hour < '2021-06-15'", "23"},
    {"hour + INTERVAL '1 hour' < '09:45'", "13"},
    {"EXTRACT(EPOCH FROM hour) = 43200", "2"},
    {"EXTRACT(EPOCH FROM (seen - TIMESTAMP '2021-06-15 12:00:00')) BETWEEN 1800 AND 1810", "3"},
    {"EXTRACT(EPOCH FROM seen - TIMESTAMP '2021-01-01 00:00:01') = -1", "2"},
    {"EXTRACT(EPOCH FROM (seen - day) / 2) BETWEEN 22503 AND 22504", "3"},
    {"EXTRACT(EPOCH FROM coalesce(seen - day, seen - seen)) > 80000", "1"},
    {"EXTRACT(EPOCH FROM CASE WHEN id < 3 THEN -(day - seen) END) > 80000", "1"},
    {"id IN (SELECT q.id FROM (SELECT id, seen - day AS x FROM visits) q WHERE "
     "EXTRACT(EPOCH FROM x) > 80000)",
     "1"},
    {"id IN (WITH q AS (SELECT id, seen - day AS x FROM visits), r AS (SELECT sum(x) AS x, max(x) "
     "AS y, avg(x) AS z FROM q) SELECT 3 FROM r WHERE EXTRACT(EPOCH FROM x) BETWEEN 131405 AND "
     "131407 AND EXTRACT(EPOCH FROM y) < 86400 AND EXTRACT(EPOCH FROM z) BETWEEN 43801 AND 43803)",
     "3"},
    {"seen::varchar(10) = '2021-06-15' OR (id + 0.5)::integer = 2", "13"},
    {"(id / 8.0)::numeric(5, 2) = 0.13", "1"},
    {"id IN (SELECT q.id FROM (SELECT id, seen::date FROM visits) q WHERE q.seen = '2021-06-15')",
     "3"},
    {"EXTRACT(YEAR FROM seen) || '/' || (EXTRACT(MONTH FROM seen) + 1) = '2021/7'", "3"},
    {"id IN (SELECT q.id FROM (SELECT id, EXTRACT(YEAR FROM seen) AS y FROM visits) q WHERE "
     "CAST(q.y AS text) = '2020')",
     "1"},
    {"t - INTERVAL '1 hour' = '2020-12-31 23:00:00+00'", "1"},
    {"t + INTERVAL '1 month 1 day' IN (SELECT v.t + INTERVAL '1 month 1 day' FROM visits v WHERE "
     "v.id > 1)",
     "23"},
    {"coalesce(t, seen) < '2021-01-01 00:30:00+00'", "13"},
    {"seen IN (SELECT v.t FROM visits v INTERSECT SELECT v.seen FROM visits v)", "2"},
    {"(seen - day) IN (SELECT v.seen - v.day FROM visits v WHERE v.id = 3)", "3"},
};

TEST_F(Dates, AreComparedAsMoments) {
  // The entry with sum(x) can be followed by hand: seen - day is 86399 seconds for row 1, 0 for
  // row 2 and 45007.125 for row 3. The sum is 131406.125, the largest is below 86400, and the
  // average is about 43802, because NULL does not count as a fourth value.
  for (const Case& c : kConditions) EXPECT_EQ(ids_where(c.condition), c.ids) << c.condition;
  // In UTC row 3 is at 22:30 of the day before, row 1 at 00:00 and row 2 at 01:30. Sorted by their
  // texts, row 2 would come before row 1. Row 4 is kept out because SQLite puts NULL first and
  // PostgreSQL puts it last.
  EXPECT_EQ(ids("SELECT id FROM visits WHERE t IS NOT NULL ORDER BY t"), "312");
  // The sort key may be an alias or, in the next query, the number of a column; both have to lead
  // to the moment behind them.
  EXPECT_EQ(ids("SELECT id, t AS m FROM visits WHERE id < 4 ORDER BY m DESC"), "213");
  EXPECT_EQ(ids("SELECT id, t FROM visits WHERE id < 4 ORDER BY 2"), "312");
  // Row 1 is alone in its day and is one second short of the new year. The group of row 4 has no
  // maximum, so HAVING drops it.
  EXPECT_EQ(ids("SELECT min(id) FROM visits GROUP BY day HAVING max(seen) < '2021-01-01'"), "1");
  // The answer lists ranks by id: row 1 is second in time, row 2 third and row 3 first.
  EXPECT_EQ(
      ids("SELECT rank() OVER w FROM visits WHERE id < 4 WINDOW w AS (ORDER BY t) ORDER BY id"),
      "231");
  // The replacement puts row 4 at 23:00, between row 3 at 22:30 and row 1 at 00:00. The order in
  // time is 3, 4, 1, 2, which numbers the rows 1 to 4 as 3, 4, 1, 2.
  EXPECT_EQ(ids("SELECT row_number() OVER (ORDER BY coalesce(t, '2020-12-31 23:00+00')) FROM "
                "visits ORDER BY id"),
            "3412");
  // An index must not change that.
  ASSERT_EQ(run("CREATE INDEX by_seen ON visits (seen)"), GXE_SUCCESS);
  ASSERT_EQ(run("CREATE INDEX by_t ON visits (t)"), GXE_SUCCESS);
  // The same list again, now with indexes on both columns: a search in an index must agree with a
  // comparison row by row.
  for (const Case& c : kConditions) EXPECT_EQ(ids_where(c.condition), c.ids) << c.condition;
}

// Whatever their zones are.
TEST_F(Dates, AreEqualAsMoments) {
  // 19:00 at -05 is midnight in UTC, the moment of row 1 written in another way.
  ASSERT_EQ(run("INSERT INTO visits (id, t) VALUES (5, '2020-12-31 19:00-05')"), GXE_SUCCESS);
  // Rows 1 and 5 count once and NULL does not count, which leaves 22:30, 00:00 and 01:30.
  EXPECT_EQ(number("SELECT count(DISTINCT t) FROM visits"), 3);
  // DISTINCT, GROUP BY and UNION keep one row for NULL, unlike count(DISTINCT), so each of these
  // has 4 rows and not 3.
  for (const char* rows :
       {"SELECT DISTINCT t FROM visits", "SELECT t FROM visits GROUP BY t",
        "SELECT DISTINCT * FROM (SELECT t FROM visits) q",
        "SELECT CAST(t AS timestamp) AS t FROM visits UNION SELECT t FROM visits",
        "SELECT v.t FROM visits v GROUP BY 1", "SELECT t FROM visits UNION SELECT t FROM visits"})
    EXPECT_EQ(number("SELECT count(*) FROM (" + std::string(rows) + ") AS x"), 4) << rows;
  // Rows 1 and 5 form the only group of two.
  EXPECT_EQ(ids("SELECT max(id) FROM visits GROUP BY t HAVING count(*) > 1"), "5");
}

// "excluded" has the columns of the table.
TEST_F(Dates, AreComparedWhereRowsConflict) {
  // ON CONFLICT (id) needs a unique index on that column to refer to.
  ASSERT_EQ(run("CREATE UNIQUE INDEX by_id ON visits (id)"), GXE_SUCCESS);
  // Both rows conflict. The new date of row 1 is later than the limit and than the old one, so it
  // is taken; 2019 fails the condition and row 2 stays as it was.
  ASSERT_EQ(
      run("INSERT INTO visits (id, seen) VALUES (1, '2022-01-01'), (2, '2019-01-01') ON CONFLICT "
          "(id) DO UPDATE SET seen = excluded.seen WHERE excluded.seen > '2021-01-01' AND "
          "excluded.seen > visits.seen"),
      GXE_SUCCESS);
  EXPECT_EQ(ids_where("seen = '2022-01-01'"), "1");
  EXPECT_EQ(ids_where("seen = '2021-01-01'"), "2");
  // Rows of a query, behind which no WHERE stands.
  ASSERT_EQ(run("INSERT INTO visits (id, day) SELECT v.id, DATE '2023-01-31' FROM visits v ON "
                "CONFLICT (id) DO UPDATE SET day = excluded.day"),
            GXE_SUCCESS);
  // Each row of the query conflicts with the row it came from, so every row gets the new day and
  // none is added. left() gives all ids, which is the same list.
  EXPECT_EQ(ids_where("day = '2023-01-31'"), left());
  // SQLite's grammar takes an ON right after a table of a SELECT for the condition of a join. The
  // second form has such a condition already, so both places where the ON of the conflict can
  // follow are covered.
  for (const char* rows : {"visits", "visits v JOIN visits w ON w.day = v.seen::date"})
    EXPECT_EQ(run(("INSERT INTO visits (id) SELECT 1 FROM " + std::string(rows) +
                   " ON CONFLICT (id) DO NOTHING")
                      .c_str()),
              GXE_SUCCESS)
        << rows;
}

// What was asked on the way, about the same words, is no answer for who says them next.
TEST_F(Dates, AreComparedInWordsThatWereCopiedBefore) {
  // The same string is used as a part of the INSERT and then by itself, so an answer kept under
  // these words would be found again.
  const std::string late = "SELECT * FROM visits WHERE seen > '2021-03-01'";
  // WHERE false copies the columns and no rows.
  ASSERT_EQ(run("CREATE TABLE copies AS SELECT * FROM visits WHERE false"), GXE_SUCCESS);
  EXPECT_EQ(run(("INSERT INTO copies " + late).c_str()), GXE_SUCCESS);
  EXPECT_EQ(ids(late), "3");
  EXPECT_EQ(ids("SELECT id FROM copies"), "3");
}

// Each text is greater than each number: "NOT IN" would hold for all rows.
TEST_F(Dates, AreNotLookedForAmongTextsWithoutAName) {
  KOB_ONLY_SQLITE("there the types have to be the same");
  ASSERT_EQ(run("CREATE TABLE days (d text)"), GXE_SUCCESS);
  ASSERT_EQ(run("INSERT INTO days VALUES ('2021-01-01')"), GXE_SUCCESS);
  // Both columns share their names with "visits", but here "seen" is a text. A join by name would
  // compare it with a date without either being written in the condition.
  ASSERT_EQ(run("CREATE TABLE others (seen text, id integer)"), GXE_SUCCESS);
  for (const char* join : {"JOIN others USING (seen)", "NATURAL JOIN others"})
    EXPECT_EQ(ids("SELECT count(*) FROM visits " + std::string(join)),
              std::to_string(GXE_DBMS_ERROR))
        << join;
  // A bare table name after IN, and a star, hide which column is compared. The refusal has to come
  // from the type behind them: "d" is a text.
  for (const char* refused :
       {"seen NOT IN days", "seen IN (SELECT * FROM days)", "(day, id) IN (SELECT *, 1 FROM days)"})
    EXPECT_EQ(ids_where(refused), std::to_string(GXE_DBMS_ERROR)) << refused;
  // Made from "seen" itself, this column is known to hold dates, so the form refused above works
  // here.
  ASSERT_EQ(run("CREATE TABLE late AS SELECT seen FROM visits WHERE id > 1"), GXE_SUCCESS);
  EXPECT_EQ(ids_where("seen IN late"), "23");
  // No date takes part, so the comparison of numbers with texts is left as SQLite does it: none
  // are equal and all rows remain.
  EXPECT_EQ(ids_where("id NOT IN days"), "1234");
}

// A column that is made of a difference has days, which SQLite takes for the first ones of all.
TEST_F(Dates, HavePartsThatNumbersLack) {
  // "lasted" is a length of time and not a moment, though both may be kept as a count of days.
  ASSERT_EQ(run("CREATE TABLE stays AS SELECT id, seen - day AS lasted FROM visits"), GXE_SUCCESS);
  // Numbers have no year and no seconds since 1970, and either database has to say so.
  for (const char* number : {"EXTRACT(YEAR FROM id) < 0", "EXTRACT(EPOCH FROM id * 1.5) < 0"})
    EXPECT_EQ(ids_where(number), std::to_string(GXE_DBMS_ERROR)) << number;
  // Only the stored column is refused here. The same difference computed inside a query has its
  // EPOCH, as the conditions at the top show.
  if (kob::test::TestStore::is_sqlite())
    EXPECT_EQ(ids("SELECT id FROM stays WHERE EXTRACT(EPOCH FROM lasted) > 0"),
              std::to_string(GXE_DBMS_ERROR));
}

TEST_F(Dates, HaveOthersInTheirPlaceWhereRowsEnd) {
  // Only row 1 has no row before it and gets the default, so the third argument of lag() must be
  // read as a date like the first. For row 2 the value is row 1's date in 2020.
  EXPECT_EQ(
      ids("SELECT id FROM (SELECT id, lag(seen, 1, '1900-01-01') OVER (ORDER BY id) AS before "
          "FROM visits) x WHERE before < '1950-01-01'"),
      "1");
}

TEST_F(Dates, MeetBoundValues) {
  char day[] = "2021-01-01";
  // Days since 1899-12-30, with the time as a fraction: 44197 is 2021-01-01 and .5 is 12:00.
  double date = 44197, noon = 44197.5;  // the same day
  int32_t days = 10;
  // 44197.125 is 03:00 by the clock of the zone, and two hours ahead of UTC that makes 01:00 UTC.
  // It falls between row 1 at 00:00 and row 2 at 01:30, which gives "13" and "2" below.
  GX_DBTIMESTAMPTZINFO moment{"TtZ", 44197.125, 2, 0};
  uint16_t indicator = GX_VALUE_PRESENT;
  // The column beside the marker decides what the value means. Noon against "day" loses its time,
  // or row 2 would be missing from "23"; against "hour" only 12:00 is left of it. An integer is a
  // number of days: less 10 days, row 3 is at 2021-06-05 and still later than June 1st.
  const struct {
    const char* condition;
    int32_t type, length;
    void* value;
    const char* ids;
  } cases[] = {
      {"seen < ?", GX_STRING_TYPE, 11, day, "1"},
      {"seen = ?", GX_STRING_TYPE, 11, day, "2"},
      {"seen >= ?", GX_DATE_TYPE, 8, &date, "23"},
      {"day IN (?, '2020-12-31')", GX_STRING_TYPE, 11, day, "12"},
      {"seen BETWEEN ? AND '2021-07-01'", GX_STRING_TYPE, 11, day, "23"},
      {"date(seen) = ?", GX_DATE_TYPE, 8, &date, "2"},
      {"day >= ?", GX_DATE_TYPE, 8, &noon, "23"},
      {"hour = ?", GX_DATE_TYPE, 8, &noon, "2"},
      {"date(seen) = ?", GX_STRING_TYPE, 11, day, "2"},
      {"t < ?", GX_TIMESTAMP_TZ, sizeof moment, &moment, "13"},
      {"t >= ?", GX_TIMESTAMP_TZ, sizeof moment, &moment, "2"},
      {"coalesce(date(seen), ?) > '2021-02-01'", GX_STRING_TYPE, 11, day, "3"},
      {"coalesce(date(seen), ?) > '2021-02-01'", GX_DATE_TYPE, 8, &date, "3"},
      {"day - ? > 100", GX_DATE_TYPE, 8, &date, "3"},
      {"day - ? > 100", GX_STRING_TYPE, 11, day, "3"},
      {"abs(? - day) < 2", GX_DATE_TYPE, 8, &date, "12"},
      {"day - ? > '2021-06-01'", GX_INT32_TYPE, 4, &days, "3"},
  };
  for (const auto& c : cases) {
    // Bound anew for each case, because type, length and value change with it. A length of 11 is
    // the ten characters of the day and the zero behind them.
    ASSERT_EQ(GX_stream_set_dynamic_bind(stream_, 1, c.type, c.length, c.value, &indicator), 0);
    EXPECT_EQ(ids_where(c.condition), c.ids) << c.condition;
  }
  // The text is now "2021-x1-01", which has the length of a date and is none.
  day[5] = 'x';
  ASSERT_EQ(GX_stream_set_dynamic_bind(stream_, 1, GX_STRING_TYPE, 11, day, &indicator), 0);
  // Statuses of failure are negative, so the sign is enough to tell them from ids. std::stoi would
  // throw on an empty answer, which is what a silent "no rows" would give.
  EXPECT_LT(std::stoi(ids_where("seen < ?")), 0);
  // Less a number of days it is a date, which is later than any number.
  ASSERT_EQ(GX_stream_set_dynamic_bind(stream_, 1, GX_INT32_TYPE, 4, &days, &indicator), 0);
  // With an integer bound, "day - ?" is a date, and a date compared with 100 has to be refused.
  // Taken as later than any number it would delete all rows that have a day.
  EXPECT_NE(GX_stream_delete_from_table(stream_, "visits", "day - ? > 100"), 0);
  EXPECT_EQ(GX_stream_close(stream_, 1), 0);
  EXPECT_EQ(left(), "1234");
  // With a date bound, the same words are a number of days. Row 3 is 165 days after January 1st
  // and goes; row 2 is at 0 and row 1 at -1.
  ASSERT_EQ(GX_stream_set_dynamic_bind(stream_, 1, GX_DATE_TYPE, 8, &date, &indicator), 0);
  EXPECT_EQ(GX_stream_delete_from_table(stream_, "visits", "day - ? > 100"), 0);
  EXPECT_EQ(GX_stream_close(stream_, 1), 0);
  EXPECT_EQ(left(), "124");
}

TEST_F(Dates, AreChosenWithTheirTimeBesideADay) {
  double noon = 44197.5, found = 0;
  uint16_t indicator = GX_VALUE_PRESENT;
  // Runs a statement through to its close and gives the date in the first column of the first row.
  // The result is also left in "found", which each call overwrites.
  const auto first = [&](const std::string& sql) {
    EXPECT_EQ(GX_stream_prepare_sql(stream_, sql.c_str()), GXE_SUCCESS) << sql;
    EXPECT_EQ(GX_stream_execute(stream_), GXE_SUCCESS) << sql;
    EXPECT_EQ(GX_stream_fetch(stream_), GXE_SUCCESS) << sql;
    EXPECT_EQ(GX_stream_get_oledate(stream_, 1, &found), GXE_SUCCESS) << sql;
    EXPECT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
    return found;
  };
  // Beside a column of days the marker could be cut to a day, too. Row 4 has no day, so the bound
  // value itself comes out and must still be noon.
  for (const char* value : {"coalesce(day, ?)", "CASE WHEN day IS NULL THEN ? ELSE day END"}) {
    ASSERT_EQ(GX_stream_set_dynamic_bind(stream_, 1, GX_DATE_TYPE, 8, &noon, &indicator), 0);
    EXPECT_EQ(first("SELECT " + std::string(value) + " FROM visits WHERE id = 4"), noon) << value;
  }
  ASSERT_EQ(GX_stream_set_dynamic_bind(stream_, 1, GX_DATE_TYPE, 8, &noon, &indicator), 0);
  ASSERT_EQ(run("UPDATE visits SET day = coalesce(day, ?) WHERE id = 4"), GXE_SUCCESS);
  // The column does what the choice did not: it stores a day, and the half is gone.
  EXPECT_EQ(first("SELECT day FROM visits WHERE id = 4"), 44197);
  // What is compared with such a choice keeps it, too.
  for (const char* condition :
       {"coalesce(NULL, day, ?) = ?", "nullif(day, ?) IS NOT NULL AND ? IS NOT NULL"}) {
    // Row 4 got a day from the update above, and both conditions need it to be NULL.
    ASSERT_EQ(run("UPDATE visits SET day = NULL WHERE id = 4"), GXE_SUCCESS);
    for (int16_t i = 1; i <= 2; ++i)
      ASSERT_EQ(GX_stream_set_dynamic_bind(stream_, i, GX_DATE_TYPE, 8, &noon, &indicator), 0);
    // For row 4 the choice is noon and equals noon, while the days of the others do not. If noon
    // were cut to its day, row 2 would equal it: the first answer would be "24", and nullif()
    // would turn row 2 into NULL and make the second "13".
    EXPECT_EQ(ids_where(condition), *condition == 'c' ? "4" : "123") << condition;
  }
}

TEST_F(Dates, AreSecondsApartFromWhatIsBound) {
  char text[] = "2021-01-01 00:00:10";
  uint16_t indicator = GX_VALUE_PRESENT;
  ASSERT_EQ(GX_stream_set_dynamic_bind(stream_, 1, GX_STRING_TYPE, sizeof text, text, &indicator),
            0);
  // The marker stands alone after a minus, where only "seen" tells that it is a date. Row 2 is at
  // midnight, ten seconds before the bound text.
  EXPECT_EQ(ids_where("EXTRACT(EPOCH FROM seen - ?) = -10"), "2");
}

TEST_F(Dates, LastEquallyLong) {
  ASSERT_EQ(run("CREATE TABLE work (id integer, begins time, ends time)"), GXE_SUCCESS);
  // Each shift lasts 75 minutes but begins elsewhere in the day. Differences of fractions of a day
  // could vary in their last bits, and then an exact comparison with the longest one would lose
  // rows.
  ASSERT_EQ(
      run("INSERT INTO work VALUES (1, '08:00', '09:15'), (2, '10:00', '11:15'), (3, '11:07', "
          "'12:22'), (4, '06:30', '07:45')"),
      GXE_SUCCESS);
  EXPECT_EQ(ids("SELECT id FROM work WHERE ends - begins = (SELECT max(ends - begins) FROM work) "
                "ORDER BY id"),
            "1234");
}

TEST_F(Dates, StayMoments) {
  ASSERT_EQ(run("CREATE VIEW later AS SELECT id, t + INTERVAL '1 hour' AS next, coalesce(seen, t) "
                "AS any_time FROM visits"),
            GXE_SUCCESS);
  // Each expression has a moment with a zone in one of its parts, some beside a plain date. The
  // result has to keep the type with the zone, through CASE, UNION ALL and the columns of a view
  // as well.
  for (const char* given :
       {"t + INTERVAL '1 hour' FROM visits", "INTERVAL '1 month 1 day' + t FROM visits",
        "max(t) - INTERVAL '1 day' FROM visits", "nullif(t, '2021-06-01 00:00:00+00') FROM visits",
        "coalesce(seen, t) FROM visits", "CASE id WHEN 1 THEN t ELSE day END FROM visits",
        "t FROM visits WHERE id = 1 UNION ALL SELECT seen FROM visits WHERE id = 2",
        "next FROM later", "any_time FROM later"}) {
    SCOPED_TRACE(given);
    GX_COLUMN_DEF_A column{};
    GX_DBTIMESTAMPTZINFO moment{};
    ASSERT_EQ(GX_stream_prepare_sql(stream_, ("SELECT " + std::string(given)).c_str()), 0);
    // Asked before the statement runs, so the type has to follow from the words and the
    // definitions and not from a value.
    EXPECT_EQ(GX_stream_describe_column(stream_, 1, &column), GXE_SUCCESS);
    EXPECT_EQ(column.kob_type, GX_TIMESTAMP_TZ);
    EXPECT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_fetch(stream_), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_get_timestamptz(stream_, 1, &moment), GXE_SUCCESS);
    // The tolerance of 40 days is for the shifts: a month and a day after January 1st is 32 days
    // later. The check is for a wrong unit or epoch, not for the exact moment.
    EXPECT_NEAR(moment.timestamp, 44197, 40);  // 2021-01-01
    EXPECT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  }
}

TEST_F(Dates, BecomeMomentsInColumnsOfThese) {
  // .0625 of a day is an hour and a half, so this is 01:30 and is taken as UTC when it goes into
  // "t".
  double date = 44197.0625;  // the moment of row 2
  uint16_t indicator = GX_VALUE_PRESENT;
  // One value for each way into the column: VALUES, a SELECT without a table, and coalesce() in an
  // UPDATE, which fills row 4.
  for (const char* change :
       {"INSERT INTO visits (id, t) VALUES (5, ?)", "INSERT INTO visits (id, t) SELECT 6, ?",
        "UPDATE visits SET t = coalesce(t, ?) WHERE id = 4"}) {
    ASSERT_EQ(GX_stream_set_dynamic_bind(stream_, 1, GX_DATE_TYPE, 8, &date, &indicator), 0);
    ASSERT_EQ(run(change), GXE_SUCCESS) << change;
  }
  // Rows 2, 4, 5 and 6 now share a moment, so the id sorts them.
  EXPECT_EQ(ids("SELECT id FROM visits ORDER BY t, id"), "312456");
  // The counts are 1 for 22:30, 1 for 00:00 and 4 for 01:30. A value stored in another form would
  // split the last group.
  EXPECT_EQ(ids("SELECT count(*) FROM visits GROUP BY t ORDER BY 1"), "114");
}

// To SQLite a "date" is a column that holds texts.
TEST_F(Dates, AreTextsBesideTexts) {
  // Declared in SQL with the plain word "date", unlike the columns of "visits", which the
  // library's own call has made.
  ASSERT_EQ(run("CREATE TABLE holidays (id integer, day date, told varchar(40))"), GXE_SUCCESS);
  ASSERT_EQ(run("INSERT INTO holidays (id, day) VALUES (1, '2022-04-15'), (2, '2022-05-01')"), 0);
  double date = 44682;  // 2022-05-01
  char text[] = "2022-05-01";
  uint16_t indicator = GX_VALUE_PRESENT;
  // Reads "date" at each call, so the change to 44682.5 below counts from the next call on. A
  // fatal failure in here leaves only the lambda.
  const auto bind_date = [&] {
    ASSERT_EQ(GX_stream_set_dynamic_bind(stream_, 1, GX_DATE_TYPE, 8, &date, &indicator), 0);
  };
  constexpr Case kCases[] = {
      {"day >= ?", "2"},
      {"? > day", "1"},
      {"day = ?", "2"},
      {"day IN ('2022-04-15', ?)", "12"},
      {"day BETWEEN ? AND '2022-12-31'", "2"},
      {"(id, day) = (2, ?)", "2"},
      {"coalesce(?, day) = day", "2"},
      {"id IN (SELECT h.id FROM holidays h JOIN visits v ON v.seen < ? AND h.day < '2022-05-01')",
       "1"},
  };
  // Every condition is asked twice, with a bound number and with a bound text of the same day, and
  // the answers may not differ.
  for (const Case& c : kCases) {
    const std::string sql =
        "SELECT id FROM holidays WHERE " + std::string(c.condition) + " ORDER BY id";
    bind_date();
    EXPECT_EQ(ids(sql), c.ids) << sql;
    ASSERT_EQ(GX_stream_set_dynamic_bind(stream_, 1, GX_STRING_TYPE, 11, text, &indicator), 0);
    EXPECT_EQ(ids(sql), c.ids) << sql;
  }
  // Noon of the same day goes into two columns: the one of type "date" keeps the day alone and is
  // found beside row 2, and the one of type varchar keeps the time.
  date = 44682.5;
  bind_date();
  ASSERT_EQ(run("INSERT INTO holidays (id, day) VALUES (3, ?)"), GXE_SUCCESS);
  bind_date();
  ASSERT_EQ(run("UPDATE holidays SET told = ? WHERE id = 3"), GXE_SUCCESS);
  EXPECT_EQ(ids("SELECT id FROM holidays WHERE day = '2022-05-01' ORDER BY id"), "23");
  EXPECT_EQ(ids("SELECT id FROM holidays WHERE told = '2022-05-01 12:00:00'"), "3");
}

// ... which are dates where they meet one, whatever the columns are called.
TEST_F(Dates, MeetTextsWithATime) {
  // "date", "at" and "interval" are also words of the SQL for dates, so a column must be told from
  // DATE '...' and INTERVAL '...' by what stands around it.
  ASSERT_EQ(run("CREATE TABLE events (id integer, date date, at timestamp, interval integer)"), 0);
  ASSERT_EQ(run("INSERT INTO events VALUES (1, '2021-01-15', '2021-01-15 10:00:00', 5), "
                "(2, '2021-02-28', '2021-02-28 23:30:00', 6), (3, '2021-03-31', '2021-03-31', 7)"),
            GXE_SUCCESS);
  // Row 2 is at 23:30 and therefore later than the date of its own day, which is midnight. In the
  // third case the differences are 14, 58 and 89 days, and the last two exceed 50.
  constexpr Case kCases[] = {
      {"at > DATE '2021-02-28'", "23"},
      {"at = DATE '2021-03-31' OR at::date = DATE '2021-02-28'", "23"},
      {"date - DATE '2021-01-01' > 50", "23"},
      {"at IN (SELECT at - interval '0 days' FROM events)", "123"},
      {"DATE '2021-01-15' IN (SELECT DATE '2021-01-15' FROM events)", "123"},
      {"coalesce(at, DATE '2021-01-01') > '2021-02-28 12:00'", "23"},
  };
  for (const Case& c : kCases)
    EXPECT_EQ(ids("SELECT id FROM events WHERE " + std::string(c.condition) + " ORDER BY id"),
              c.ids)
        << c.condition;
  // April has no 31st, so a month after March 31st is the last day of April.
  ASSERT_EQ(run("UPDATE events SET date = date + INTERVAL '1 month' WHERE id = 3"), GXE_SUCCESS);
  EXPECT_EQ(ids("SELECT id FROM events WHERE date = '2021-04-30'"), "3");
  ASSERT_EQ(run("INSERT INTO visits (id, day) VALUES (5, CURRENT_DATE)"), GXE_SUCCESS);
  // Row 5 has today as its day, which counts as midnight and is before the present moment.
  // Compared as texts or by day alone it could be found.
  EXPECT_EQ(ids_where("day >= CURRENT_TIMESTAMP"), "");
}

// A condition that holds for too many rows takes them away.
TEST_F(Dates, ChooseTheRowsThatChange) {
  // Row 1 ends one second before the limit and row 2 begins at it, so exactly one row goes.
  EXPECT_EQ(GX_stream_delete_from_table(stream_, "visits", "seen < '2021-01-01'"), GXE_SUCCESS);
  EXPECT_EQ(left(), "234");
  // 01:00 at +02 is 23:00 UTC of the day before. Row 3 at 22:30 is earlier and goes, though its
  // own text says 03:30.
  EXPECT_EQ(GX_stream_delete_from_table(stream_, "visits", "t < '2021-01-01 01:00+02'"),
            GXE_SUCCESS);
  EXPECT_EQ(left(), "24");
  const char* columns[] = {"id"};
  const int32_t id = 7;
  // The condition is given when the update begins and the value afterwards; the rows change with
  // the execute. Only row 2 is at or before the limit, since row 4 has no date, and it becomes 7.
  ASSERT_EQ(GX_stream_update_table(stream_, "visits", 1, columns, "seen <= '2021-01-01'"),
            GXE_SUCCESS);
  ASSERT_EQ(GX_stream_set_integer(stream_, 1, &id), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  EXPECT_EQ(left(), "47");
  // The row that is now 7 has exactly this day, and row 4 has none, so nothing may go.
  EXPECT_EQ(run("DELETE FROM visits WHERE day > '2021-01-01'"), GXE_SUCCESS);
  EXPECT_EQ(left(), "47");
}

// Streams read what SQL has written, and so does a view.
TEST_F(Dates, AreWrittenAsTexts) {
  ASSERT_EQ(run("UPDATE visits SET seen = '2022-02-02', day = date('2022-02-03') WHERE id = 1"), 0);
  // The names are in another order than in the table. The text has to become a date because of its
  // place in this list, not because of its place in the row.
  ASSERT_EQ(run("INSERT INTO visits (seen, id) SELECT '2022-02-04 06:00:00', 5"), GXE_SUCCESS);
  // Copies row 5 as it is stored, which gives two rows with this id.
  ASSERT_EQ(run("INSERT INTO visits SELECT * FROM visits WHERE id = 5"), GXE_SUCCESS);
  char day[] = "2022-02-05";
  uint16_t indicator = GX_VALUE_PRESENT;
  ASSERT_EQ(GX_stream_set_dynamic_bind(stream_, 1, GX_STRING_TYPE, 11, day, &indicator), 0);
  ASSERT_EQ(run("INSERT INTO visits (id, seen) VALUES (6, ?)"), GXE_SUCCESS);
  ASSERT_EQ(run("CREATE VIEW late AS SELECT id, seen FROM visits WHERE seen >= '2022-01-01'"), 0);
  // Row 1 and both rows 5 are before the limit; row 6 is at it. The view and the query each
  // compare a date, one from its definition and one from outside.
  EXPECT_EQ(ids("SELECT id FROM late WHERE seen < '2022-02-05' ORDER BY id"), "155");
  // 44594 is 2022-02-02, 32 days after 44562 for January 1st, and 06:00 is a quarter of a day.
  // These fractions are exact in binary, so the test below can ask for equality.
  const struct {
    const char* sql;
    double date;
  } cases[] = {{"SELECT seen FROM visits WHERE id = 1", 44594},
               {"SELECT day FROM visits WHERE id = 1", 44595},
               {"SELECT seen FROM visits WHERE id = 5", 44596.25},
               {"SELECT seen FROM visits WHERE id = 6", 44597}};
  for (const auto& c : cases) {
    double date = 0;
    ASSERT_EQ(GX_stream_prepare_sql(stream_, c.sql), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_fetch(stream_), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_get_oledate(stream_, 1, &date), GXE_SUCCESS) << c.sql;
    EXPECT_EQ(date, c.date) << c.sql;
    ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  }
}

TEST_F(Dates, KeepWhatTheirColumnHas) {
  ASSERT_EQ(run("ALTER TABLE visits ADD COLUMN name varchar(40)"), GXE_SUCCESS);
  // Noon of 2021-02-01; the column "day" has to drop the half.
  double date = 44228.5;
  uint16_t indicator = GX_VALUE_PRESENT;
  // The cases change row 3 one after another, and later ones read what earlier ones wrote: "name"
  // and "t" take the date set just before them, and the last one reads the moment from the case
  // above it. 03:30 at +05 is 22:30 UTC of the day before, hence 2020-12-31 in both columns. Their
  // order has to stay.
  const struct {
    const char *set, *condition;
  } cases[] = {
      {"day = seen", "day = '2021-06-15'"},
      {"day = ?", "day = '2021-02-01'"},
      {"seen = CURRENT_DATE + 1", "seen > CURRENT_DATE AND seen < CURRENT_DATE + 2"},
      {"seen = CURRENT_TIMESTAMP", "seen > CURRENT_DATE AND seen <= CURRENT_TIMESTAMP"},
      {"seen = '2021-06-15 12:30:07.125'", "seen > '2021-06-15 12:30'"},
      {"name = seen", "name = '2021-06-15 12:30:07.125'"},
      {"t = seen", "t > '2021-06-15 00:00:00+00' AND t < '2021-06-16 00:00:00+00'"},
      {"t = '2021-01-01 03:30:00+05', seen = '2021-06-15'", "t = '2020-12-31 22:30+00'"},
      {"seen = t, day = t", "seen = '2020-12-31 22:30:00' AND day = '2020-12-31'"},
  };
  for (const auto& c : cases) {
    // Only one case has a marker, and a value is bound for that one alone.
    if (strchr(c.set, '?'))
      ASSERT_EQ(GX_stream_set_dynamic_bind(stream_, 1, GX_DATE_TYPE, 8, &date, &indicator), 0);
    EXPECT_EQ(run(("UPDATE visits SET " + std::string(c.set) + " WHERE id = 3").c_str()), 0)
        << c.set;
    EXPECT_EQ(ids_where(c.condition), "3") << c.set;
  }
}

// What the database keeps compares dates whenever rows are written or read.
TEST_F(Dates, AreComparedWithinDefinitions) {
  // The date type is named differently on the two databases; the rest of the definition is shared.
  const std::string date = kob::test::TestStore::is_sqlite() ? "realdate" : "timestamp";
  // Four places of a definition compare or give a date here: the default, the check of the column,
  // the check of the table and the computed column. Row 1 gets 0 in "late", row 2 gets 1, and row
  // 3 takes its date from the default and gets 1, too.
  ASSERT_EQ(
      run(("CREATE TABLE plans (id integer, d " + date +
           " DEFAULT DATE '2021-05-05' CHECK (d > '2020-01-01'), late integer GENERATED ALWAYS AS "
           "(CASE WHEN d > '2021-01-31' THEN 1 ELSE 0 END) STORED, CHECK (d < '2030-01-01'))")
              .c_str()),
      GXE_SUCCESS);
  EXPECT_EQ(run("INSERT INTO plans (id, d) VALUES (1, '2020-06-01'), (2, '2021-06-01')"), 0);
  EXPECT_EQ(run("INSERT INTO plans (id) VALUES (3)"), GXE_SUCCESS);
  // 2019 breaks the check of the column and 2031 the one of the table, so id 4 is never stored.
  EXPECT_NE(run("INSERT INTO plans (id, d) VALUES (4, '2019-06-01')"), GXE_SUCCESS);
  EXPECT_NE(run("INSERT INTO plans (id, d) VALUES (4, '2031-06-01')"), GXE_SUCCESS);
  EXPECT_EQ(ids("SELECT id FROM plans WHERE late = 1 ORDER BY id"), "23");
  EXPECT_EQ(ids("SELECT id FROM plans WHERE d = '2021-05-05'"), "3");
  // The index holds only rows after May 31st, at this point row 2. The next insert has 1 in "late"
  // as well but is one day too early to be held; the one after it is held and collides with row 2.
  ASSERT_EQ(run("CREATE UNIQUE INDEX late_ones ON plans (late) WHERE d > '2021-05-31'"), 0);
  EXPECT_EQ(run("INSERT INTO plans (id, d) VALUES (5, '2021-05-30')"), GXE_SUCCESS);
  EXPECT_NE(run("INSERT INTO plans (id, d) VALUES (6, '2021-06-02')"), GXE_SUCCESS);
  // The ids differ already, so no row can collide. What counts is that dates can be taken apart
  // and compared within the key of an index.
  ASSERT_EQ(
      run("CREATE UNIQUE INDEX by_year ON plans (id, (EXTRACT(YEAR FROM d)), (d > '2021-06-01'))"),
      0);
  // The limit is 01:00 UTC, which leaves rows 1 and 3. Two months after December 31st is February
  // 28th, the last day there is.
  ASSERT_EQ(
      run("CREATE VIEW early AS SELECT id, day + INTERVAL '2 months' AS d FROM visits WHERE t < "
          "'2021-01-01 03:00+02'"),
      GXE_SUCCESS);
  EXPECT_EQ(ids("SELECT id FROM early WHERE d = '2021-02-28'"), "1");
  EXPECT_EQ(number("SELECT count(*) FROM early"), 2);
  // A view on a table with a computed column, whose own columns are dates or numbers again. Row 3
  // has the default of May 5th, so its next day is the 6th.
  ASSERT_EQ(
      run("CREATE VIEW later AS SELECT id, d + INTERVAL '1 day' AS next, EXTRACT(YEAR FROM d) "
          "AS y, d::date AS day FROM plans WHERE d > DATE '2021-05-04'"),
      GXE_SUCCESS);
  EXPECT_EQ(
      ids("SELECT id FROM later WHERE next = '2021-05-06' AND y = 2021 AND day = '2021-05-05'"),
      "3");
  // The day before row 2 is row 1's December 31st, and a month later is January 31st. The cast
  // rounds 2.5 to 3 as PostgreSQL does, where SQLite's own CAST would cut it to 2.
  ASSERT_EQ(run("CREATE VIEW following AS SELECT id, lag(day) OVER (ORDER BY id) + INTERVAL '1 "
                "month' AS m, (id + 0.5)::integer AS next FROM visits"),
            GXE_SUCCESS);
  EXPECT_EQ(ids("SELECT id FROM following WHERE m = '2021-01-31' AND next = 3"), "2");
  ASSERT_EQ(run("CREATE VIEW lasting AS SELECT id, seen - day AS x FROM visits"), GXE_SUCCESS);
  // Row 1 lasted 86399 seconds and row 3 about 45007, so the view has to keep the difference a
  // length of time.
  EXPECT_EQ(ids("SELECT id FROM lasting WHERE EXTRACT(EPOCH FROM x) > 80000"), "1");
  ASSERT_EQ(run("CREATE VIEW newest AS SELECT max(day) + INTERVAL '1 month' AS m FROM visits"), 0);
  EXPECT_EQ(number("SELECT count(*) FROM newest WHERE m = '2021-07-15'"), 1);
  // nullif() empties row 1, and row 4 is empty from the start. Both take the latest moment, 01:30
  // UTC, which is row 2's own and is 02:30 at +01. That gives "124" below.
  ASSERT_EQ(run("CREATE VIEW moments AS SELECT id, coalesce(nullif(t, '2021-01-01 00:00+00'), "
                "(SELECT max(v.t) FROM visits v)) AS m, seen::timestamptz AS s, seen::text AS told "
                "FROM visits"),
            GXE_SUCCESS);
  EXPECT_EQ(ids("SELECT id FROM moments WHERE m = '2021-01-01 02:30+01' ORDER BY id"), "124");
  EXPECT_EQ(ids("SELECT id FROM moments WHERE s > '2021-01-01 00:00+00' AND told = '2021-06-15 "
                "12:30:07.125'"),
            "3");
  // Two ways to fill the gap of row 4 with a text, which becomes a date because the other choice
  // is one.
  ASSERT_EQ(run("CREATE VIEW ends AS SELECT id, coalesce(day, '2021-01-31') AS m, "
                "CASE WHEN id = 4 THEN '2021-01-31' ELSE day END AS n FROM visits"),
            GXE_SUCCESS);
  EXPECT_EQ(ids("SELECT id FROM ends WHERE m < '2021-01-31' ORDER BY id"), "12");
  EXPECT_EQ(ids("SELECT id FROM ends WHERE n >= '2021-01-31' ORDER BY id"), "34");
}

// Of each kind, as a table declares them for itself.
TEST_F(Dates, AreCheckedAndGivenByTables) {
  const bool is_sqlite = kob::test::TestStore::is_sqlite();
  const std::string day = is_sqlite ? "realdate(-2)" : "date",
                    hour = is_sqlite ? "realdate(-4)" : "time";
  // Days, times and moments each have a default or a check with a text, and the text must be read
  // as the kind of its column.
  ASSERT_EQ(
      run(("CREATE TABLE leases (id integer, begins " + day + " DEFAULT '2021-01-31', ends " + day +
           " DEFAULT (CURRENT_DATE + 30), opens " + hour +
           " DEFAULT '08:00' CHECK (opens BETWEEN '06:00' AND '10:00'), t timestamptz CHECK (t > "
           "'2021-01-01 00:00+02'), CHECK (ends > begins))")
              .c_str()),
      GXE_SUCCESS);
  // All but "t" come from the defaults. 23:00 UTC is an hour after the limit, which is 22:00 UTC.
  ASSERT_EQ(run("INSERT INTO leases (id, t) VALUES (1, '2020-12-31 23:00+00')"), GXE_SUCCESS);
  // The default is 30 days ahead; two days on either side let the test run across midnight.
  EXPECT_EQ(
      ids("SELECT id FROM leases WHERE ends > CURRENT_DATE + 28 AND ends < CURRENT_DATE + 32"),
      "1");
  // 23:00 at +02 is 21:00 UTC, an hour too early, although as a text it is greater than the
  // limit's day before the zones are regarded.
  EXPECT_NE(run("INSERT INTO leases (id, t) VALUES (2, '2020-12-31 23:00+02')"), GXE_SUCCESS);
  // "t" is left out here and is NULL, which a CHECK lets pass, so the refusal comes from the hour
  // alone. In the next one it comes from an end one day before the default beginning.
  EXPECT_NE(run("INSERT INTO leases (id, opens) VALUES (2, '10:01')"), GXE_SUCCESS);
  EXPECT_NE(run("INSERT INTO leases (id, ends) VALUES (2, '2021-01-30')"), GXE_SUCCESS);
  // The row that exists gets NULL in the new column, so the check cannot fail while it is added.
  ASSERT_EQ(
      run(("ALTER TABLE leases ADD COLUMN closes " + hour + " CHECK (closes > '12:00')").c_str()),
      0);
  EXPECT_NE(run("UPDATE leases SET closes = '11:00'"), GXE_SUCCESS);
  EXPECT_EQ(run("UPDATE leases SET closes = '18:00'"), GXE_SUCCESS);
}

// A session's own tables and views come and go without a trace in the file.
TEST_F(Dates, AreKnownInTemporaryTables) {
  const std::string date = kob::test::TestStore::is_sqlite() ? "realdate" : "timestamp";
  // One table name is used three times, and the type of "at" goes from date to text and back. What
  // was learned about a dropped table would give a wrong comparison for the next one.
  const struct {
    std::string type;
    const char *value, *others;
  } kColumns[] = {{date, "2021-01-31", "2021-02-01"},
                  {"varchar(20)", "b", "c"},
                  {date, "2021-01-31", "2021-02-01"}};
  for (const auto& [type, value, others] : kColumns) {
    ASSERT_EQ(run(("CREATE TEMPORARY TABLE mine (id integer, at " + type + ")").c_str()), 0);
    ASSERT_EQ(run(("INSERT INTO mine VALUES (1, '" + std::string(value) + "')").c_str()), 0);
    EXPECT_EQ(ids("SELECT id FROM mine WHERE at < '" + std::string(others) + "'"), "1") << type;
    ASSERT_EQ(run("DROP TABLE mine"), 0);
  }
  // A temporary view over a lasting table: its column must be known as a date when compared and
  // when described.
  ASSERT_EQ(run("CREATE TEMPORARY VIEW days AS SELECT id, seen::date AS d FROM visits"), 0);
  EXPECT_EQ(ids("SELECT id FROM days WHERE d = '2021-06-15'"), "3");
  GX_COLUMN_DEF_A column{};
  ASSERT_EQ(GX_stream_prepare_sql(stream_, "SELECT d FROM days"), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_describe_column(stream_, 1, &column), GXE_SUCCESS);
  EXPECT_EQ(column.kob_type, GX_DATE_TYPE);
}

TEST_F(Dates, AreComparedByTriggers) {
  KOB_ONLY_SQLITE("PostgreSQL has functions for them");
  ASSERT_EQ(run("CREATE TABLE log (id integer, d realdate)"), GXE_SUCCESS);
  // The condition of the trigger, the text it inserts and the comparisons in its body all have to
  // be read as dates. "id = 0" marks rows of the log when the new date lies after the start of
  // 2022.
  ASSERT_EQ(run("CREATE TRIGGER late AFTER UPDATE ON visits FOR EACH ROW WHEN new.seen > "
                "'2021-01-31' BEGIN INSERT INTO log VALUES (new.id, '2021-02-02'); "
                "UPDATE log SET id = 0 WHERE new.seen > '2022-01-01' AND d < '2021-02-03'; END"),
            GXE_SUCCESS);
  // Fires for every row, but only row 3 is after January 31st.
  ASSERT_EQ(run("UPDATE visits SET day = day"), GXE_SUCCESS);
  EXPECT_EQ(ids("SELECT id FROM log WHERE d = '2021-02-02'"), "3");
  // Row 1 is logged first and then both rows of the log are earlier than 2021-02-03, so both
  // become 0.
  ASSERT_EQ(run("UPDATE visits SET seen = '2022-02-02' WHERE id = 1"), GXE_SUCCESS);
  EXPECT_EQ(ids("SELECT id FROM log"), "00");
  // Beside 'none', new.day is not a date any more, and the trigger has to be refused when it is
  // made and not when it first runs.
  EXPECT_NE(run("CREATE TRIGGER wrong AFTER UPDATE ON visits BEGIN DELETE FROM log WHERE d < "
                "coalesce(new.day, 'none') AND d < CURRENT_DATE; END"),
            GXE_SUCCESS);
}

// Its triggers count with them, as with those that a table holds.
TEST_F(Dates, AreWrittenIntoWhatAViewComputes) {
  KOB_ONLY_SQLITE("PostgreSQL has functions for them");
  ASSERT_EQ(
      run("CREATE VIEW plans AS SELECT id, day + 7 AS due, seen + INTERVAL '1 hour' AS later, "
          "coalesce(t, seen) AS m FROM visits"),
      GXE_SUCCESS);
  // Turns the computed columns back into those of the table: 7 days less, an hour less. It acts
  // only if the due day moved by exactly 31 days, the later time grew or the moment sank, so each
  // update below shows that one of these differences was computed rightly.
  ASSERT_EQ(run("CREATE TRIGGER moved INSTEAD OF UPDATE ON plans BEGIN UPDATE visits SET "
                "day = new.due - 7, seen = new.later - INTERVAL '1 hour', t = new.m WHERE id = "
                "old.id AND (new.due - old.due = 31 OR new.later > old.later OR new.m < old.m); "
                "END"),
            GXE_SUCCESS);
  ASSERT_EQ(run("CREATE TRIGGER planned INSTEAD OF INSERT ON plans BEGIN INSERT INTO visits (id, "
                "day) VALUES (new.id, new.due - 7); END"),
            GXE_SUCCESS);
  ASSERT_EQ(run("CREATE TABLE log (id integer, told varchar(30))"), GXE_SUCCESS);
  // A second trigger for the same event. It writes the date into a text, which has to be its ten
  // characters and not a number.
  ASSERT_EQ(run("CREATE TRIGGER told INSTEAD OF UPDATE ON plans WHEN new.due > '2021-02-01' BEGIN "
                "INSERT INTO log VALUES (new.id, 'on ' || new.due); END"),
            GXE_SUCCESS);
  // Row 1 has 2021-01-07 as its due day; February 7th is 31 days later and gives January 31st as
  // its day. Row 6 takes the due day of row 5, March 8th, and adds one, which leads to March 2nd.
  // So the inserts depend on the ones before them.
  const struct {
    const char *sql, *condition, *found;
  } kCases[] = {
      {"UPDATE plans SET due = '2021-02-07' WHERE id = 1", "day = '2021-01-31'", "1"},
      {"UPDATE plans SET due = due + INTERVAL '31 days' WHERE id = 2", "day = '2021-02-01'", "2"},
      {"UPDATE plans SET later = DATE '2022-01-31' WHERE id = 3", "seen = '2022-01-30 23:00'", "3"},
      {"UPDATE plans SET m = '2020-12-31 12:00+02' WHERE id = 3", "t = '2020-12-31 10:00+00'", "3"},
      {"INSERT INTO plans (id, due) VALUES (5, '2021-03-08')", "day = '2021-03-01'", "5"},
      {"INSERT INTO plans (id, due) SELECT 6, p.due + 1 FROM plans p WHERE p.id = 5",
       "day = DATE '2021-03-02'", "6"},
      {"INSERT INTO plans (id, due) SELECT 7, '2021-03-10'", "day = '2021-03-03'", "7"},
  };
  for (const auto& [sql, condition, found] : kCases) {
    EXPECT_EQ(run(sql), GXE_SUCCESS) << sql;
    EXPECT_EQ(ids_where(condition), found) << sql;
  }
  // Row 2 was logged too, with the 8th, so only one line has this text.
  EXPECT_EQ(ids("SELECT id FROM log WHERE told = 'on 2021-02-07'"), "1");
}

TEST_F(Dates, AreComparedByTriggersWhateverColumnsAreCalled) {
  KOB_ONLY_SQLITE("PostgreSQL has functions for them");
  // The names are quoted here and bare after "new." in the trigger, where BEGIN and END also
  // enclose its body. Whoever reads the trigger must not take new.begin for the start of the body.
  ASSERT_EQ(run("CREATE TABLE shifts (id integer, \"begin\" date, \"end\" date)"), 0);
  ASSERT_EQ(run("CREATE TABLE log (id integer)"), 0);
  ASSERT_EQ(run("CREATE TRIGGER early AFTER INSERT ON shifts WHEN new.begin < '2021-02-01' AND "
                "new.end > '2021-02-01' BEGIN INSERT INTO log VALUES (new.id); END"),
            0);
  ASSERT_EQ(run("INSERT INTO shifts VALUES (1, '2021-01-31', '2021-02-02'), (2, '2021-03-01', "
                "'2021-03-02'), (3, '2021-01-01', '2021-01-02')"),
            0);
  // Only the first shift spans February 1st: the second begins after it and the third ends before
  // it.
  EXPECT_EQ(ids("SELECT id FROM log"), "1");
}

// Sub-selects see the rows as they were before the statement.
TEST_F(Dates, AndOtherValuesChangeAllAtOnce) {
  // Running sums 1, 3, 6 and 10. If row 3 saw row 2 already changed to 3, it would get 1 + 3 + 3 =
  // 7.
  ASSERT_EQ(run("UPDATE visits SET id = (SELECT sum(v.id) FROM visits v WHERE v.id <= visits.id)"),
            GXE_SUCCESS);
  EXPECT_EQ(left(), "13610");
  // Each row with a smaller positive id below it becomes 0, which spares only the smallest, 1.
  ASSERT_EQ(run("UPDATE visits SET id = 0 WHERE EXISTS "
                "(SELECT 1 FROM visits v WHERE v.id > 0 AND v.id < visits.id)"),
            GXE_SUCCESS);
  EXPECT_EQ(left(), "0001");
}

TEST_F(Dates, AreTextsForFunctionsOfTexts) {
  // PostgreSQL has no substr() for a date and needs the cast; SQLite's dates are expected to act
  // as texts without one.
  const std::string text = kob::test::TestStore::is_sqlite() ? "" : "::text";
  ASSERT_EQ(run(("CREATE VIEW years AS SELECT id, substr(seen" + text +
                 ", 1, 4) AS year FROM visits WHERE seen IS NOT NULL")
                    .c_str()),
            GXE_SUCCESS);
  EXPECT_EQ(ids("SELECT id FROM years WHERE year = '2021' ORDER BY id"), "23");
  // The first seven characters are the month, and the three visits are in three months.
  EXPECT_EQ(ids("SELECT count(*) FROM visits WHERE id < 4 GROUP BY substr(seen" + text +
                ", 1, 7) ORDER BY substr(seen" + text + ", 1, 7)"),
            "111");
  // Without the dashes row 2 equals the limit and is not found, and row 3 is '20210615'.
  EXPECT_EQ(
      ids_where("length(day" + text + ") = 10 AND replace(day" + text + ", '-', '') > '20210101'"),
      "3");
  if (!kob::test::TestStore::is_sqlite()) return;
  EXPECT_EQ(ids_where("printf('on %s', day) = 'on 2021-01-01'"), "2");
  // %f asks for a number and gets the Julian day, which begins at noon; midnight therefore ends in
  // .5.
  EXPECT_EQ(ids_where("printf('%.1f', day) = '2459215.5'"), "2");
  // Times come out with their seconds, although '08:30' was written without them.
  EXPECT_EQ(number("SELECT group_concat(hour) = '08:30:00,12:00:00' FROM visits WHERE id < 3"), 1);
  EXPECT_EQ(first_text("SELECT json_set('{}', '$.day', day) FROM visits"),
            "{\"day\":\"2020-12-31\"}");
  EXPECT_EQ(first_text("SELECT quote(day) FROM visits"), "'2020-12-31'");
  // A time as the second argument is a shift to SQLite's datetime(), here 8 hours and 30 minutes
  // from midnight.
  EXPECT_EQ(first_text("SELECT datetime(day, hour) FROM visits"), "2020-12-31 08:30:00");
  // So are those that are bound, which a text beside them tells, too.
  double noon = 44197.5;
  uint16_t indicator = GX_VALUE_PRESENT;
  // In each of these the marker stands where a text is wanted, by a cast, a function, another
  // choice or a || further outside. A bound double must arrive as the text of its moment and not
  // as 44197.5.
  for (const char* value :
       {"CAST(? AS text)", "replace(?, ';', '')", "json_extract(json_array(?), '$[0]')",
        "CASE WHEN id = 1 THEN ? ELSE upper('x') END", "coalesce(?, date(seen)) || ''",
        "coalesce(?, NULL) || ''", "(SELECT given.d || '' FROM (SELECT ? AS d) given)"}) {
    ASSERT_EQ(GX_stream_set_dynamic_bind(stream_, 1, GX_DATE_TYPE, 8, &noon, &indicator),
              GXE_SUCCESS);
    EXPECT_EQ(first_text("SELECT " + std::string(value) + " FROM visits"), "2021-01-01 12:00:00")
        << value;
  }
  ASSERT_EQ(GX_stream_set_dynamic_bind(stream_, 1, GX_DATE_TYPE, 8, &noon, &indicator),
            GXE_SUCCESS);
  // Beside time() only the hour of the bound value counts: rows 1 and 3 are after 12:00, row 2 is
  // at midnight.
  EXPECT_EQ(ids_where("time(seen) > ?"), "13");
  // One marker is a text, the other one no less a date.
  for (int16_t place = 1; place <= 2; ++place)
    ASSERT_EQ(GX_stream_set_dynamic_bind(stream_, place, GX_DATE_TYPE, 8, &noon, &indicator), 0);
  // 'on ' and the 19 characters of the moment make 22. The second marker holds the same value and
  // still is compared as a date, later than rows 1 and 2.
  EXPECT_EQ(ids_where("length('on ' || ?) = 22 AND date(seen) > ?"), "3");
}

// SQLite's date() and datetime() give texts. What is chosen among such is one of them, and no
// number that only the library understands.
TEST_F(Dates, AreChosenAmongTexts) {
  if (!kob::test::TestStore::is_sqlite()) return;
  char noon[] = "2021-03-01 12:00:00";
  uint16_t indicator = GX_VALUE_PRESENT;
  // Row 3 is asked unless a case names row 4, which has no date and so reaches the later choices.
  // datetime() drops the fraction of 12:30:07.125. In max() the longer text wins over its own
  // beginning, so the moment is greater than the day.
  const struct {
    const char *value, *text;
    int32_t id = 3;
  } cases[] = {
      {"ifnull(date(seen), ?)", "2021-06-15"},
      {"ifnull(date(seen), ?)", "2021-03-01 12:00:00", 4},
      {"CASE WHEN seen IS NULL THEN ? ELSE datetime(seen, '+1 hour') END", "2021-06-15 13:30:07"},
      {"(SELECT date(seen) UNION ALL SELECT ?)", "2021-06-15"},
      {"max(date(seen), datetime(seen), ?)", "2021-06-15 12:30:07"},
      {"coalesce(date(seen), CURRENT_TIMESTAMP, ?) || '.'", "2021-06-15."},
      {"coalesce(date(seen), 'never', ?)", "never", 4},
      {"nullif(?, datetime(seen))", "2021-03-01 12:00:00"},
      {"CASE id || '' WHEN ? THEN '' WHEN '4' THEN 'not yet seen' ELSE date(seen) END",
       "not yet seen", 4},
  };
  for (const auto& c : cases) {
    const std::string where = " FROM visits WHERE id = " + std::to_string(c.id);
    // 20 bytes are the 19 characters and the zero behind them.
    ASSERT_EQ(GX_stream_set_dynamic_bind(stream_, 1, GX_STRING_TYPE, 20, noon, &indicator), 0);
    EXPECT_EQ(first_text("SELECT " + std::string(c.value) + where), c.text) << c.value;
  }
  EXPECT_EQ(first_text("SELECT coalesce(date(seen), 'never') FROM visits WHERE id = 4"), "never");
  // The words of the first branch must not be refused or read as a date because the second one
  // gives dates.
  EXPECT_EQ(first_text("SELECT 'all' UNION ALL SELECT date(seen) FROM visits"), "all");
  // Beside a time alone, other texts are times, too.
  EXPECT_EQ(first_text("SELECT day || ' ' || max(hour, time(seen)) FROM visits WHERE id = 1"),
            "2020-12-31 23:59:59");
  // Row 2 is at exactly 12:00 and not after it, and row 1 is at 08:30.
  EXPECT_EQ(ids_where("coalesce(hour, time(seen)) > '12:00'"), "3");
  GX_COLUMN_DEF_A column{};
  ASSERT_EQ(GX_stream_prepare_sql(stream_, "SELECT coalesce(hour, time(seen)) FROM visits"), 0);
  EXPECT_EQ(GX_stream_describe_column(stream_, 1, &column), GXE_SUCCESS);
  // The kind of the choice is known before it runs: both parts are times, so the column is
  // described as a time alone.
  EXPECT_EQ(column.size, GX_SIZE_TIME_ONLY);
  EXPECT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
}

// Full hours stay in their hour.
TEST_F(Dates, AreWholeMilliseconds) {
  const char* columns[] = {"seen"};
  // Ten days, hour by hour. The first division is one of whole numbers and gives the day, the
  // second gives the fraction: hour 25 is 44001 and 1/24.
  for (int hour = 0; hour < 240; ++hour) {
    const double date = 44000 + hour / 24 + hour % 24 / 24.0;
    double read = 0;
    ASSERT_EQ(GX_stream_update_table(stream_, "visits", 1, columns, "id = 1"), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_set_oledate(stream_, 1, &date), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_prepare_sql(stream_, "SELECT seen FROM visits WHERE id = 1"), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_fetch(stream_), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_get_oledate(stream_, 1, &read), GXE_SUCCESS);
    // Most 24ths have no exact binary form, so a moment rounded differently on its way in or out
    // would not be the same double. ASSERT stops at the first one, as 240 failures would say no
    // more.
    ASSERT_EQ(read, date) << hour;
    ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  }
}

TEST_F(Dates, AreCountedFromAndTo) {
  // "ends", "lasts" and "day" in rows of which each has a type of its own.
  ASSERT_EQ(run("CREATE TABLE trips (id integer, begins timestamp, ends timestamp, t text)"), 0);
  // The rows mix date and timestamp literals and plain texts within one column, and "t" is a
  // column of texts that gets a date literal in row 1.
  ASSERT_EQ(run("INSERT INTO trips VALUES (1, date '2024-02-29', '9999-12-31', date '2024-02-29'), "
                "(2, '2024-10-11 18:40', timestamp '2024-10-15 21:50', '2024-10-11 18:40')"),
            0);
  // In the fourth case row 2 moves to 2024-11-11 20:40, just past the limit, and row 1 to March
  // 29th. In the fifth row 1 is at 03:00 on February 29th, which exists in 2024. The third goes
  // past the year 9999 for row 1.
  constexpr Case kCases[] = {
      {"SELECT id FROM trips WHERE begins + (ends - begins) = ends AND id = 2", "2"},
      {"SELECT id FROM trips WHERE t = '2024-10-11 18:40'", "2"},
      {"SELECT id FROM trips WHERE ends + INTERVAL '1 day' > begins ORDER BY id", "12"},
      {"SELECT id FROM trips WHERE begins + '1 month 2 hours'::interval > '2024-11-11'", "2"},
      {"SELECT id FROM trips WHERE begins + CAST('3 hours' AS interval) < '2024-03-01'", "1"},
  };
  for (const auto& [sql, expected] : kCases) EXPECT_EQ(ids(sql), expected) << sql;
  // The difference is added back to the column it was taken from, so the beginning becomes the
  // end.
  ASSERT_EQ(run("UPDATE trips SET begins = begins + (ends - begins) WHERE id = 2"), 0);
  EXPECT_EQ(ids("SELECT id FROM trips WHERE begins = '2024-10-15 21:50'"), "2");
  if (!kob::test::TestStore::is_sqlite()) return;  // which has intervals
  const std::string refused = std::to_string(GXE_DBMS_ERROR);
  // A difference is a number of days here, and neither a text nor a time says which number is
  // meant. All of these have to fail rather than compare by the kind of the value.
  for (const char* condition :
       {"ends - begins > '1 day'", "ends - begins < '5'", "ends - begins = time '09:00'",
        "ends - begins IN ('1 day', '2 days')", "begins + t < '2024-12-31'",
        "(SELECT max(hour) - min(hour) FROM visits) > '9:00'"})
    EXPECT_EQ(ids("SELECT id FROM trips WHERE " + std::string(condition)), refused) << condition;
}

// "9999-12-31" stands for what has no end, and SQLite's own functions know no day behind it.
TEST_F(Dates, HavePartsBehindTheYear9999) {
  ASSERT_EQ(run("CREATE TABLE lent (id integer, until date, ends timestamp)"), 0);
  ASSERT_EQ(run("INSERT INTO lent VALUES (1, '9999-12-31', '9999-12-31 18:30'), "
                "(2, '2030-06-30', '2030-06-30 18:30'), (3, NULL, NULL)"),
            0);
  // A day after 9999-12-31 is 10000-01-01, a Saturday that still belongs to week 52 of the old
  // year. 18:30 on that day is 253402300800 + 66600 seconds after 1970. Row 2 keeps to ordinary
  // years, and row 3 must be in no answer. As a text the year 10000 has five digits, so such a
  // date cannot be compared by its characters.
  constexpr Case kCases[] = {
      {"EXTRACT(YEAR FROM until + 1) > 2020", "12"},
      {"EXTRACT(YEAR FROM until + 1) = 10000", "1"},
      {"EXTRACT(YEAR FROM until + 1) = 2030 AND EXTRACT(MONTH FROM until + 1) = 7", "2"},
      {"EXTRACT(DOW FROM until + 1) = 6 AND EXTRACT(WEEK FROM until + 1) = 52", "1"},
      {"EXTRACT(QUARTER FROM until + 1) = 1 AND EXTRACT(DOY FROM until + 1) = 1", "1"},
      {"EXTRACT(HOUR FROM ends + INTERVAL '1 day') = 18", "12"},
      {"EXTRACT(YEAR FROM ends + INTERVAL '1 month') = 10000", "1"},
      {"EXTRACT(EPOCH FROM ends + INTERVAL '1 day') = 253402367400", "1"},
      {"CAST(until + 1 AS text) = '10000-01-01'", "1"},
      {"CAST(ends + INTERVAL '6 hours' AS text) = '10000-01-01 00:30:00'", "1"},
      {"id IN (SELECT q.id FROM (SELECT id, until + 1 AS next FROM lent) q WHERE "
       "EXTRACT(YEAR FROM next) > 2020)",
       "12"},
  };
  for (const auto& [condition, expected] : kCases)
    EXPECT_EQ(ids("SELECT id FROM lent WHERE " + std::string(condition) + " ORDER BY id"), expected)
        << condition;
}

TEST_F(Dates, MeetBoundNumbersOfDays) {
  KOB_ONLY_SQLITE("PostgreSQL takes them for intervals");
  // Binds the one marker, runs the statement and gives its status, so that a refusal can be told
  // from a failed bind. The const_cast is there because the call takes a plain void*.
  const auto update = [&](const char* sql, int32_t type, int32_t size, const void* value) {
    uint16_t indicator = GX_VALUE_PRESENT;
    EXPECT_EQ(
        GX_stream_set_dynamic_bind(stream_, 1, type, size, const_cast<void*>(value), &indicator),
        0);
    return run(sql);
  };
  const double number = 45321, days = 2;
  const char text[] = "30 minutes";
  // A bare number beside a day could be a date or a count of days, so coalesce() with it is
  // refused.
  EXPECT_EQ(update("UPDATE visits SET day = coalesce(day, ?)", GX_FLOAT64_TYPE, 8, &number),
            GXE_DBMS_ERROR);
  // A bound text is no interval to SQLite, whatever it says; adding it must not quietly add 30
  // days or nothing.
  EXPECT_EQ(update("UPDATE visits SET seen = seen + ?", GX_STRING_TYPE, sizeof text, text),
            GXE_DBMS_ERROR);
  // Added to a date, the number can only be days: row 2 goes from January 1st to the 3rd.
  EXPECT_EQ(update("UPDATE visits SET seen = seen + ? WHERE id = 2", GX_FLOAT64_TYPE, 8, &days), 0);
  EXPECT_EQ(ids_where("seen = '2021-01-03'"), "2");
}

TEST_F(Dates, HaveOneMomentInATransaction) {
  ASSERT_EQ(run("CREATE TABLE log (id integer, at timestamp DEFAULT CURRENT_TIMESTAMP)"), 0);
  ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
  ASSERT_EQ(run("INSERT INTO log (id) VALUES (1)"), 0);
  // Longer than a millisecond, so that two readings of the clock would differ in what is stored.
  std::this_thread::sleep_for(std::chrono::milliseconds(5));
  ASSERT_EQ(run("INSERT INTO log VALUES (2, coalesce(NULL, CURRENT_TIMESTAMP))"), 0);
  // The default, the value inside coalesce() and the comparison have to be one moment, else the
  // row from before the pause would be missing.
  EXPECT_EQ(ids("SELECT id FROM log WHERE at = CURRENT_TIMESTAMP ORDER BY id"), "12");
  ASSERT_EQ(GX_connection_commit_transaction(handle_), 0);
  std::this_thread::sleep_for(std::chrono::milliseconds(5));
  // After the commit the clock goes on, so both rows are in the past. The pause before this makes
  // sure that the difference can be seen.
  EXPECT_EQ(ids("SELECT id FROM log WHERE at < (SELECT CURRENT_TIMESTAMP) ORDER BY id"), "12");
}

TEST_F(Dates, RefuseWhatIsNone) {
  ASSERT_EQ(run("ALTER TABLE visits ADD COLUMN name varchar(40)"), GXE_SUCCESS);
  // The column holds texts that look like dates. The refusals below must follow from its type and
  // not from what is in it.
  ASSERT_EQ(run("UPDATE visits SET name = '2020-12-31 23:59:59'"), GXE_SUCCESS);
  EXPECT_EQ(ids_where("seen < 'never'"), std::to_string(GXE_DBMS_ERROR));
  EXPECT_EQ(ids_where("seen LIKE '2021-%'"), std::to_string(GXE_DBMS_ERROR));
  // A year alone is no date. The failure matters most here, for a condition that held for all rows
  // would empty the table.
  EXPECT_EQ(GX_stream_delete_from_table(stream_, "visits", "seen < '2021'"), GXE_DBMS_ERROR);
  EXPECT_EQ(run("UPDATE visits SET seen = 'never'"), GXE_DBMS_ERROR);
  // February 30th has the form of a date but does not exist, and the next value is a day where a
  // time is wanted. For these only a failure is required and not which one.
  EXPECT_NE(run("UPDATE visits SET seen = '2021-02-30'"), GXE_SUCCESS);
  EXPECT_NE(run("UPDATE visits SET hour = '2021-02-28'"), GXE_SUCCESS);
  EXPECT_EQ(run("INSERT INTO visits (id, seen) VALUES (5, 2021)"), GXE_DBMS_ERROR);
  EXPECT_EQ(run("UPDATE visits SET seen = id"), GXE_DBMS_ERROR);
  EXPECT_EQ(run("UPDATE visits SET id = seen"), GXE_DBMS_ERROR);
  EXPECT_NE(run("UPDATE visits SET t = 'never'"), GXE_SUCCESS);
  // A choice must not mix dates with numbers or with a column of texts, since nobody could tell
  // afterwards which of them a row has.
  for (const char* value : {"coalesce(seen, 0)", "coalesce(seen, id)", "coalesce(seen, name)",
                            "nullif(name, seen)", "CASE id WHEN 1 THEN seen ELSE 0 END"})
    EXPECT_NE(run(("SELECT " + std::string(value) + " FROM visits").c_str()), GXE_SUCCESS) << value;
  for (const char* condition :
       {"seen > 2021", "seen > -5", "seen > id", "seen = name", "id < CURRENT_DATE"})
    EXPECT_EQ(ids_where(condition), std::to_string(GXE_DBMS_ERROR)) << condition;
  // The cast says what "name" means, and then the comparison works: row 1 equals the text and is
  // not later.
  EXPECT_EQ(ids_where("seen > CAST(name AS timestamp)"), "23");
  // The refused updates of "id" and the refused delete have left all four rows.
  EXPECT_EQ(ids_where("id > 0"), "1234");
}

// ... whether an index finds them or not. Two are one moment.
TEST_F(Dates, MayBeTextsOfOtherPrograms) {
  KOB_ONLY_SQLITE("a column of PostgreSQL holds dates alone");
  // These rows hold the characters as they stand here, some without a time and one without
  // seconds. Rows 2 and 7 have the same moment in two forms.
  run_elsewhere(
      "INSERT INTO visits (id, seen) VALUES (5, '2020-05-05'), (6, '2021-04-01 10:00'), "
      "(7, '2021-01-01')");
  // Answers with 7 in them show whether the two forms are one. Grouped by date, rows 2 and 7 are
  // one group and give the larger id, hence "134567"; sorted by date they are neighbours and the
  // id decides, hence "512763". Several questions rename the column, through a sub-select, a UNION
  // ALL, a list of names after WITH or the view "shown".
  constexpr Case kQuestions[] = {
      {"WHERE seen < '2021-01-01' ORDER BY id", "15"},
      {"WHERE seen >= '2021-01-01' ORDER BY id", "2367"},
      {"WHERE id > 1 AND seen < CURRENT_DATE ORDER BY id", "23567"},
      {"WHERE seen = '2021-04-01 10:00:00'", "6"},
      {"WHERE seen = day ORDER BY id", "2"},
      {"WHERE seen + 30 < '2020-12-31'", "5"},
      {"WHERE coalesce(seen, day) BETWEEN '2020-01-01' AND '2021-01-01' ORDER BY id", "1257"},
      {"WHERE seen = (SELECT max(seen) FROM visits)", "3"},
      {"WHERE seen IN (SELECT v.seen FROM visits v WHERE v.id = 7) ORDER BY id", "27"},
      {"WHERE seen IS NOT NULL ORDER BY seen, id", "512763"},
      {"WHERE id IN (SELECT max(v.id) FROM visits v GROUP BY v.seen) ORDER BY id", "134567"},
      {"WHERE id IN (SELECT q.id FROM (SELECT id, seen AS day FROM visits) q WHERE q.day < "
       "'2020-12-31')",
       "5"},
      {"WHERE id IN (SELECT q.id FROM (SELECT id, day FROM visits WHERE id < 1 UNION ALL SELECT "
       "id, seen FROM visits) q WHERE q.day < '2020-12-31')",
       "5"},
      {"WHERE id IN (WITH q (i, s, d, h, m) AS (SELECT * FROM visits) SELECT i FROM q WHERE s < "
       "'2020-12-31')",
       "5"},
      {"WHERE id IN (SELECT s.id FROM shown s WHERE s.d BETWEEN '2020-01-01' AND '2021-01-01') "
       "ORDER BY id",
       "1257"},
      {"WHERE id IN (SELECT q.id FROM (SELECT * FROM shown) q WHERE q.d < '2020-12-31')", "5"},
  };
  ASSERT_EQ(run("CREATE VIEW shown AS SELECT id, coalesce(seen, day) AS d FROM visits"), 0);
  // No index first, then one in which the date comes second, then one on the date alone. An index
  // sorts the two forms apart, which a search by range has to allow for.
  const char* const kIndexes[] = {nullptr, "id, seen", "seen"};
  for (const char* columns : kIndexes) {
    if (columns)
      ASSERT_EQ(run(("CREATE INDEX found ON visits (" + std::string(columns) + ")").c_str()), 0);
    for (const Case& c : kQuestions)
      EXPECT_EQ(ids("SELECT id FROM visits " + std::string(c.condition)), c.ids)
          << c.condition << ", " << (columns ? columns : "no index");
    EXPECT_EQ(ids("SELECT v.id FROM visits v JOIN visits w ON v.seen = w.seen WHERE w.id = 7 "
                  "ORDER BY 1"),
              "27");
    // There are five moments in seven rows; the UNION in the next query has NULL as its sixth row.
    EXPECT_EQ(number("SELECT count(DISTINCT seen) FROM visits"), 5);
    EXPECT_EQ(
        number("SELECT count(*) FROM (SELECT seen FROM visits UNION SELECT seen FROM visits)"), 6);
    // From the latest down: row 3, row 6, then rows 2 and 7 together on rank 3, row 1 on 5 and row
    // 5 on 6.
    EXPECT_EQ(
        ids("SELECT rank() OVER (ORDER BY seen DESC) FROM visits WHERE seen IS NOT NULL ORDER "
            "BY id"),
        "531623");
    // The name is used again in the next round, so the index has to go.
    if (columns) ASSERT_EQ(run("DROP INDEX found"), GXE_SUCCESS);
  }
  // The text of another program can be counted with, too: 30 days after January 1st is the 31st.
  EXPECT_EQ(run("UPDATE visits SET seen = seen + 30 WHERE id = 7"), GXE_SUCCESS);
  EXPECT_EQ(ids_where("seen = '2021-01-31'"), "7");
}

// What the server asks about a table for one statement is no answer for another.
TEST_F(Dates, AreFoundBehindAStatementWithBoundNumbers) {
  KOB_ONLY_SQLITE("a column of PostgreSQL holds dates alone");
  ASSERT_EQ(run("CREATE INDEX found ON visits (id, seen)"), GXE_SUCCESS);
  run_elsewhere("INSERT INTO visits (id, seen) VALUES (5, '2020-05-05'), (6, '2021-04-01 10:00')");
  // No row has this id, so "<> ?" holds for all of them and the first statement reads the whole
  // table.
  int32_t id = 20;
  uint16_t indicator = GX_VALUE_PRESENT;
  ASSERT_EQ(GX_stream_set_dynamic_bind(stream_, 1, GX_INT32_TYPE, 4, &id, &indicator), 0);
  ASSERT_EQ(
      run("SELECT nullif(v.seen, (SELECT min(w.seen) FROM visits w)) FROM visits v WHERE v.id "
          "<> ?"),
      GXE_SUCCESS);
  // Has no marker, although it asks about the same table, column and index as the statement with
  // one. Row 5 holds a text without a time and must be found beside row 1.
  EXPECT_EQ(ids("SELECT v.id FROM visits v WHERE v.id IN (SELECT w.id FROM visits w WHERE w.seen < "
                "'2021-01-01') ORDER BY v.id"),
            "15");
}

TEST_F(Dates, MayBeTextsOfDaysBesideThoseOfMoments) {
  KOB_ONLY_SQLITE("a column of PostgreSQL holds dates alone");
  run_elsewhere(
      "CREATE TABLE held (day date, at timestamp); INSERT INTO held VALUES "
      "('2021-01-31', '2021-01-31 00:00:00'), ('2021-02-01', '2021-02-01 10:00:00')");
  // '2021-01-31' and '2021-01-31 00:00:00' are one moment though the texts differ. In the second
  // row 10:00 is later than the day.
  EXPECT_EQ(number("SELECT count(*) FROM held WHERE at = day"), 1);
  EXPECT_EQ(number("SELECT count(*) FROM held WHERE at > day"), 1);
  // The first day meets the midnight of the same row; the second would have to equal 10:00 and
  // does not.
  EXPECT_EQ(number("SELECT count(*) FROM held a JOIN held b ON a.day = b.at"), 1);
  // Midnight is the day.
  const struct {
    // The last two have a month and a day of one digit. As characters '2021-02-01' is less than
    // '2021-2-1' and both rows would count; as a date only January 31st is before it.
    const char* condition;
    int64_t count;
  } kConditions[] = {{"at = '2021-01-31'", 1},
                     {"at <= '2021-01-31'", 1},
                     {"at > '2021-01-31'", 1},
                     {"'2021-01-31' <> at", 1},
                     {"at < '2021-01-31'", 0},
                     {"at IN ('2021-01-31', '2021-02-02')", 1},
                     {"at BETWEEN '2021-01-30' AND '2021-01-31'", 1},
                     {"at NOT BETWEEN '2021-01-30' AND '2021-01-31'", 1},
                     {"day < '2021-2-1'", 1},
                     {"day = '2021-2-1'", 1}};
  for (const auto& [condition, count] : kConditions)
    EXPECT_EQ(number("SELECT count(*) FROM held WHERE " + std::string(condition)), count)
        << condition;
  run_elsewhere("CREATE INDEX by_at ON held (at)");
  // Treating a day and its midnight alike must not cost the index: each sign has to lead to a
  // search in it, with a literal and with a computed day.
  for (const char* sign : {"=", "<", "<=", ">", ">="})
    for (const char* day : {" '2021-01-31'", " date('2021-01-31', '-7 days')"}) {
      const std::string plan = plan_of("SELECT * FROM held WHERE at " + std::string(sign) + day);
      EXPECT_NE(plan.find("by_at (at"), plan.npos) << sign << day << ": " << plan;
    }
  // A bound moment is later than its day.
  double bound = 44197.5;  // 2021-01-01 12:00
  const auto bind = [&] {
    // static, so the indicator outlives the call of the lambda, which returns before the statement
    // runs.
    static uint16_t is_there = GX_VALUE_PRESENT;
    EXPECT_EQ(GX_stream_set_dynamic_bind(stream_, 1, GX_DATE_TYPE, 8, &bound, &is_there), 0);
  };
  // Binds before each count, so "bound" may be changed between two calls.
  const auto count_with = [&](const char* condition) {
    bind();
    return number("SELECT count(*) FROM held WHERE " + std::string(condition));
  };
  // Both days are later than noon of January 1st.
  EXPECT_EQ(count_with("date(at) > ?"), 2);
  EXPECT_EQ(count_with("date(TIMESTAMP '2021-02-03 04:05:06') >= ?"), 2);
  bound = 44227;  // 2021-01-31
  EXPECT_EQ(count_with("at IN (?)"), 1);
  // Among other values 'never' is allowed and equals no row. The bound midnight finds the first
  // row and the text finds the second.
  EXPECT_EQ(count_with("at IN (?, '2021-02-01 10:00:00', 'never')"), 2);
  EXPECT_EQ(count_with("at NOT IN ('never', ?)"), 1);
  bind();
  // The plan needs the value bound as well, and IN with a marker has to be a search in the index
  // like the signs above.
  EXPECT_NE(plan_of("SELECT * FROM held WHERE at IN (?)").find("by_at (at"), std::string::npos);
  // Some keep seconds in such a column, and bind them.
  run_elsewhere("INSERT INTO held (at) VALUES (1609840800), (1700000000)");
  // Of the two numbers only 1700000000 is greater. SQLite puts any text above any number, so the
  // two rows with texts would count as well if the comparison were left to that rule.
  int32_t seconds = 1650000000;
  uint16_t indicator = GX_VALUE_PRESENT;
  ASSERT_EQ(GX_stream_set_dynamic_bind(stream_, 1, GX_INT32_TYPE, 4, &seconds, &indicator), 0);
  EXPECT_EQ(number("SELECT count(*) FROM held WHERE at > ?"), 1);
  run_elsewhere("DELETE FROM held WHERE typeof(at) = 'integer'");
  ASSERT_EQ(run("UPDATE held SET at = CURRENT_TIMESTAMP"), 0);
  // Nineteen characters are a date and a time with seconds and no fraction.
  EXPECT_EQ(number("SELECT min(length(at)) FROM held"), 19);  // as these programs read it
}

// SQLite makes a view without a look at its columns.
TEST_F(Dates, AreFoundBesideAViewThatNobodyCanRead) {
  KOB_ONLY_SQLITE("PostgreSQL refuses such views");
  // One has an ambiguous column, one nests two aggregates and one joins queries of one and two
  // columns. All fail only when they are read.
  for (const char* broken : {"SELECT v.id, id FROM visits v, visits", "SELECT max(count(id))",
                             "SELECT id FROM visits UNION SELECT 1, 2"}) {
    ASSERT_EQ(run(("CREATE VIEW broken AS " + std::string(broken)).c_str()), GXE_SUCCESS);
    // The query does not name the view, so the view must not make it fail. In UTC rows 1 and 2 are
    // later than what they have in "seen", and row 3 is months earlier.
    EXPECT_EQ(ids_where("t > seen"), "12") << broken;
    ASSERT_EQ(run("DROP VIEW broken"), GXE_SUCCESS);
  }
}

TEST_F(Dates, LeaveNamesOfColumnsAlone) {
  KOB_ONLY_SQLITE("PostgreSQL has other names");
  // Rows of VALUES and a SELECT without a table have no column to take a type from; the date on
  // the left gives it.
  EXPECT_EQ(ids_where("seen IN (VALUES ('2021-01-01'), ('2021-01-02'))"), "2");
  EXPECT_EQ(ids_where("seen IN (SELECT '2021-01-01')"), "2");
  for (const char* expression : {"max(t)", "seen < '2021-01-01'", "(SELECT min(t) FROM visits)"}) {
    GX_COLUMN_DEF_A column{};
    const std::string sql = "SELECT " + std::string(expression) + " FROM visits";
    ASSERT_EQ(GX_stream_prepare_sql(stream_, sql.c_str()), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_describe_column(stream_, 1, &column), GXE_SUCCESS);
    // An unnamed column has the words of its expression as its name. A program may look the column
    // up by them, so nothing added for the comparison may show.
    EXPECT_STREQ(column.column_name, expression);
    ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  }
}

// "my.day" is one name, and no column of a table.
TEST_F(Dates, AreKnownByNamesWithPoints) {
  ASSERT_EQ(run("CREATE TABLE \"odd.one\" (id integer, \"my.day\" date, \"my.time\" timestamptz)"),
            0);
  ASSERT_EQ(run("INSERT INTO \"odd.one\" VALUES (1, '2021-01-31', '2021-01-31 23:00:00+00'), "
                "(2, '2022-01-31', '2022-01-31 23:00:00+00')"),
            0);
  // Row 1 alone fits each condition: quoted names with a point must be found with and without the
  // table before them. 00:00 at +01 is 23:00 UTC of January 31st.
  for (const char* condition :
       {"\"my.day\" < '2021-06-01'", "\"odd.one\".\"my.day\" BETWEEN '2021-01-31' AND '2021-02-01'",
        "\"my.time\" = '2021-02-01 00:00:00+01'",
        "\"my.day\" IN (SELECT o.\"my.day\" FROM \"odd.one\" o WHERE o.\"my.day\" < '2021-06-01')"})
    EXPECT_EQ(number(std::string("SELECT count(*) FROM \"odd.one\" WHERE ") + condition), 1)
        << condition;
  ASSERT_EQ(run("DELETE FROM \"odd.one\" WHERE \"my.day\" < '2021-06-01'"), 0);
  EXPECT_EQ(number("SELECT min(id) FROM \"odd.one\""), 2);
}

TEST_F(Dates, AreFoundByIndexes) {
  KOB_ONLY_SQLITE("PostgreSQL compares them itself");
  // This index holds only row 3, and SQLite uses it only if the condition of the query implies the
  // one of the index. So both have to turn the same text into the same form.
  ASSERT_EQ(run("CREATE INDEX late ON visits (id) WHERE seen > '2021-05-31 12:00'"), GXE_SUCCESS);
  // "ids" holds the part of the plan that has to appear, such as the index and the terms it is
  // searched by.
  const auto check = [&](const Case& c) {
    const std::string plan = plan_of("SELECT * FROM visits WHERE " + std::string(c.condition));
    EXPECT_NE(plan.find(c.ids), plan.npos) << plan;
  };
  check({"id = 1 AND seen > '2021-05-31 12:00'", "late (id=?)"});
  ASSERT_EQ(run("CREATE INDEX by_seen ON visits (seen)"), GXE_SUCCESS);
  ASSERT_EQ(run("CREATE INDEX by_t ON visits (t)"), GXE_SUCCESS);
  // The partial index is asked for again now that "by_seen" could serve the same condition.
  const Case cases[] = {
      {"seen >= '2021-01-01' AND seen < '2021-02-01'", "by_seen (seen>? AND seen<?)"},
      {"seen = date('2021-01-01')", "by_seen (seen=?)"},
      {"seen IN ('2021-01-01', '2021-01-02')", "by_seen (seen=?)"},
      {"id = 1 AND seen > '2021-05-31 12:00'", "late (id=?)"},
      {"t < '2021-01-01 00:00+02'", "by_t (t<?)"},
      {"t > '2021-01-01 00:00+02'", "by_t (t>?)"},
  };
  for (const Case& c : cases) check(c);
  // Also through table expressions and views, though nothing helps to find a "day".
  ASSERT_EQ(run("CREATE VIEW named AS SELECT id, seen AS s, day, t AS m FROM visits"), GXE_SUCCESS);
  // The columns have other names in the view, and one table is read through both a sub-select and
  // the view. The limit has to reach the index below them, in each branch of the UNION ALL.
  const Case froms[] = {
      {"named WHERE s > DATE '2021-01-01'", "by_seen (seen>?)"},
      {"named WHERE m < '2021-01-01 00:00+02'", "by_t (t<?)"},
      {"(SELECT * FROM visits) v WHERE seen = '2021-01-01'", "by_seen (seen=?)"},
      {"(SELECT seen, day FROM visits UNION ALL SELECT s, day FROM named) v WHERE seen < "
       "CURRENT_DATE",
       "by_seen (seen<?)"},
  };
  for (const auto& [from, part] : froms) {
    const std::string plan = plan_of("SELECT 1 FROM " + std::string(from));
    EXPECT_NE(plan.find(part), plan.npos) << plan;
    // One branch with an index would satisfy the check above, so no part of the plan may read a
    // whole table.
    EXPECT_EQ(plan.find("SCAN"), plan.npos) << plan;
  }
}

// SQLite makes an index for the statement, but for texts that other programs have left among dates.
// USING and NATURAL compare what the columns hold, whatever zones the moments have.
TEST_F(Dates, MayBeComputedByTheirTable) {
  // "due" is a date made from a date and a number of days, and "ref" repeats an identifier; both
  // are stored by the table and compared like columns that were written.
  ASSERT_EQ(run("CREATE TABLE bills (id integer, paid date, key uuid, due date GENERATED ALWAYS AS "
                "(paid + 30) STORED, ref uuid GENERATED ALWAYS AS (key) STORED)"),
            GXE_SUCCESS);
  ASSERT_EQ(run("INSERT INTO bills (id, paid, key) VALUES (1, '2021-03-01', "
                "'72e63ac7-a953-4322-9f70-d5dc2e675fc7')"),
            GXE_SUCCESS);
  // 30 days after March 1st is the 31st.
  EXPECT_EQ(ids("SELECT id FROM bills WHERE due = '2021-03-31'"), "1");
  EXPECT_EQ(ids("SELECT id FROM bills WHERE ref = '72e63ac7-a953-4322-9f70-d5dc2e675fc7'"), "1");
  // Must hold for no row. The next line shows that the bill is still there.
  EXPECT_EQ(run("DELETE FROM bills WHERE due < '2000-01-01'"), GXE_SUCCESS);
  EXPECT_EQ(ids("SELECT id FROM bills"), "1");
}

TEST_F(Dates, JoinTablesByTheirColumns) {
  ASSERT_EQ(run("CREATE TABLE calls (t timestamptz, n integer)"), GXE_SUCCESS);
  // In UTC the calls are at 00:00, 01:30 and a year later. The first two meet visits 1 and 2,
  // though no two texts are alike, and 30 meets none.
  ASSERT_EQ(
      run("INSERT INTO calls VALUES ('2020-12-31 19:00-05', 10), ('2021-01-01 06:30+05', 20), "
          "('2022-01-01 00:00+00', 30)"),
      GXE_SUCCESS);
  // The last case keeps what has no partner: calls 10 and 20 meet visits, visits 3 and 4 give
  // their ids, and call 30 gives itself. Sorted, that reads "34102030". The moments are also
  // renamed, computed or taken from sub-selects before USING compares them.
  constexpr Case kCases[] = {
      {"SELECT id FROM visits JOIN calls USING (t) ORDER BY id", "12"},
      {"SELECT n FROM calls JOIN visits USING (t) WHERE t > '2021-01-01 00:30+00'", "20"},
      {"SELECT id FROM visits NATURAL JOIN calls ORDER BY t DESC", "21"},
      {"SELECT n FROM (SELECT id, t FROM visits) AS v JOIN calls c USING (t) ORDER BY n", "1020"},
      {"WITH v AS (SELECT id, t FROM visits) SELECT n FROM v JOIN calls USING (t) ORDER BY n",
       "1020"},
      {"SELECT n FROM (SELECT max(t) AS m FROM visits) v JOIN (SELECT t AS m, n FROM calls) c "
       "USING "
       "(m)",
       "20"},
      {"SELECT n FROM (SELECT nullif(t, '2021-01-01 00:00+00') AS t FROM visits) v JOIN calls "
       "USING (t)",
       "20"},
      {"SELECT a.id FROM visits a JOIN visits b USING (t) JOIN calls USING (t) ORDER BY n", "12"},
      {"SELECT coalesce(n, id) FROM visits FULL JOIN calls USING (t) ORDER BY 1", "34102030"},
  };
  for (const auto& [sql, expected] : kCases) EXPECT_EQ(ids(sql), expected) << sql;
  // USING makes one column of two, and for a FULL JOIN its value may come from either side. The
  // type has to survive that.
  for (const char* join : {"", "LEFT ", "FULL "}) {
    const std::string sql = "SELECT t FROM visits " + std::string(join) + "JOIN calls USING (t)";
    GX_COLUMN_DEF_A column{};
    ASSERT_EQ(GX_stream_prepare_sql(stream_, sql.c_str()), GXE_SUCCESS) << sql;
    ASSERT_EQ(GX_stream_describe_column(stream_, 1, &column), GXE_SUCCESS);
    EXPECT_EQ(column.kob_type, GX_TIMESTAMP_TZ) << sql;
    ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  }
}

TEST_F(Dates, JoinTablesByADayThatIsComputed) {
  // date(b.seen) cuts the time off, and "a.seen" keeps its own. Only row 2 is at midnight, so it
  // meets itself and nobody else.
  const std::string pairs =
      "SELECT a.id FROM visits a JOIN visits b ON a.seen = date(b.seen) ORDER BY 1";
  EXPECT_EQ(ids(pairs), "2");
  if (!kob::test::TestStore::is_sqlite()) return;
  // SQLite builds such an index for the time of a query, and only if it can take the condition as
  // a plain equality. Without it each row would be compared with each.
  EXPECT_NE(plan_of(pairs).find("AUTOMATIC"), std::string::npos) << plan_of(pairs);
  run_elsewhere("INSERT INTO visits (id, seen) VALUES (5, '2021-06-15')");
  // Row 5 is the bare day of June 15th. It equals the day of row 3 and its own, so it comes twice.
  EXPECT_EQ(ids(pairs), "255");
}

// Rows at a state come from several tables.
class DatesAtAState : public kob::test::Parcels {};

TEST_F(DatesAtAState, AreComparedAsMoments) {
  const GX_COLUMN_DEF_A seen{"seen", GX_DATE_TYPE, 0, 0, 1, 0};
  ASSERT_EQ(GX_table_add_column(handle_, "parcels", &seen), GXE_SUCCESS);
  const int32_t first = insert(0, {1, 1}), second = insert(0, {2, 2}), third = insert(0, {3, 3});
  // Written before the table has versions, so every state starts from this date.
  ASSERT_EQ(run("UPDATE parcels SET seen = '2020-05-05'"), GXE_SUCCESS);
  give_versions();
  // A state of its own to edit; what changes there must not show at 0.
  const int64_t state = edit(0);
  const char* columns[] = {"seen"};
  const double later = 44197.5;
  // Sets the state that the next change belongs to; the delete further down sets it again for
  // itself.
  ASSERT_EQ(see(state), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_update_table(stream_, "parcels", 1, columns, "n > 1"), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_set_oledate(stream_, 1, &later), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  // read() applies this until it is cleared. The limit is one day long and noon lies within it.
  where_ = "seen >= DATE '2021-01-01' AND seen < '2021-01-02'";
  EXPECT_EQ(read(state), (kob::test::Rows{{second, {2, 2}}, {third, {3, 3}}}));
  // The dates at 0 are still those of 2020.
  EXPECT_EQ(read(0), kob::test::Rows());
  // Cleared, or the reads below would still filter by date.
  where_ = nullptr;
  ASSERT_EQ(see(state), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_delete_from_table(stream_, "parcels", "seen > '2021-01-01'"), GXE_SUCCESS);
  // Rows 2 and 3 are deleted by the date they have at this state. By the date they have at 0 none
  // would go.
  EXPECT_EQ(read(state), (kob::test::Rows{{first, {1, 1}}}));
  EXPECT_EQ(read(0).size(), 3u);
}

}  // namespace
