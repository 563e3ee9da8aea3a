// SQL as people write it has the same rows in every database.
#include <gtest/gtest.h>

#include <chrono>
#include <cstring>
#include <string>
#include <thread>
#include <vector>

#include "tests/support/store.h"

namespace {

// Runs SQL as clients write it and compares the rows, which have to be the same in SQLite and
// PostgreSQL except where a test names one of them. SetUp makes the table p with three rows, with
// which the tests begin. A statement goes through run() where its status is enough, and through
// rows() where its rows matter, which come back as one text. Both work on stream_, so markers are
// bound there first. Tests that change p in a loop put its three rows back after each case.
class Sql : public kob::test::Store {
 protected:
  void SetUp() override {
    // A fatal failure in there would only leave that function, and the statements below would run
    // without a store.
    ASSERT_NO_FATAL_FAILURE(Store::SetUp());
    ASSERT_EQ(run("CREATE TABLE p (id integer PRIMARY KEY, n integer, v varchar(20))"), 0);
    ASSERT_EQ(run("INSERT INTO p VALUES (1, 10, 'a'), (2, 20, 'b'), (3, 30, 'c')"), 0);
  }
  // All rows that a statement gives: their numbers and texts, with blanks between the columns.
  std::string rows(const std::string& sql) {
    // Each row ends with "; ", so no rows are an empty text. A failure gives the status alone,
    // without the rows that came before it, so it can't be taken for an answer.
    std::string all;
    int16_t columns = 0;
    int32_t status = GX_stream_prepare_sql(stream_, sql.c_str());
    // The first status that isn't zero skips all that follows, and is the one returned.
    if (!status) status = GX_stream_execute(stream_);
    GX_stream_num_result_columns(stream_, &columns);
    // A good end is a status too, GXE_STREAM_FINISHED, so whatever else ends the loop counts as a
    // failure.
    while (!status && !(status = GX_stream_fetch(stream_))) {
      for (int16_t i = 1; i <= columns; ++i) all += (i > 1 ? " " : "") + value(i);
      all += "; ";
    }
    // The stream is closed after failures as well, as the next statement uses it again.
    EXPECT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
    return status == GXE_STREAM_FINISHED ? all : std::to_string(status);
  }

 private:
  std::string value(int16_t column) {
    // The type that the server declares decides how a value is read. Texts get quotes, so '5' and
    // 5 differ in the expected rows, and a column with the wrong type fails a test even if its
    // value is right.
    GX_COLUMN_DEF_A type{};
    EXPECT_EQ(GX_stream_describe_column(stream_, column, &type), GXE_SUCCESS);
    char text[100];
    int64_t number = 0;
    const bool is_text = type.kob_type == GX_STRING_TYPE;
    // All that is no text is read as a whole number. Tests that care for a fraction therefore
    // compare it in SQL, or make a text of it.
    const int32_t status = is_text ? GX_stream_get_string(stream_, column, text)
                                   : GX_stream_get_int64(stream_, column, &number);
    // A null is tested first, since it comes as a status of its own. Other failures are written
    // into the row, where a comparison shows them.
    return status == GXE_NULL_VALUE ? "-"
           : status                 ? "status " + std::to_string(status)
           : is_text                ? "'" + std::string(text) + "'"
                                    : std::to_string(number);
  }
};

TEST_F(Sql, NeedsNoBlanksBesideBracketsAndQuotes) {
  ASSERT_EQ(run("CREATE TABLE v (id integer PRIMARY KEY, n integer, d date, a numeric(12, 2))"), 0);
  ASSERT_EQ(run("INSERT INTO v VALUES (1, 1, '2021-01-01', 1.5), (2, 2, '2021-02-01', 2.5)"), 0);
  // Each answer is row 2. In the first, a month after 2021-02-01 is 2021-03-01, while 2021-01-01
  // gives only 2021-02-01, before the 15th. In the third, 2.5 * 2 is 5. The DELETE has to be last,
  // as it takes the row that the others find.
  for (const char* sql : {
           "SELECT id FROM v WHERE(d + INTERVAL '1 month') > '2021-02-15'",
           "SELECT id FROM v WHERE n = 5 OR'2021-02-01'::date = d",
           "SELECT id FROM (SELECT(a * 2)AS b, id FROM v) w WHERE b = 5",
           "UPDATE v SET n = (SELECT max(n) FROM v o WHERE o.id <> v.id)WHERE(n = 2)RETURNING id",
           "DELETE FROM v WHERE(id)IN (SELECT max(id) FROM v)RETURNING id",
       })
    EXPECT_EQ(rows(sql), "2; ") << sql;
  // Here the quote ends right before a keyword. Row 1 is the only one that the loop has left.
  ASSERT_EQ(run("UPDATE v SET d = '2021-05-05'WHERE id = 1"), 0);
  EXPECT_EQ(rows("SELECT count(*) FROM v WHERE d = '2021-05-05'"), "1; ");
}

// The first one would be run alone, and the rest of a script lost without a word.
TEST_F(Sql, RefusesSeveralStatements) {
  // The semicolon stands behind a plain condition, behind brackets, and behind brackets with a
  // date in quotes, so it has to be found after each of them.
  for (const char* sql : {
           "DELETE FROM p WHERE id = 1; DELETE FROM p WHERE id = 2",
           "DELETE FROM p WHERE id = ANY (SELECT 1); DELETE FROM p WHERE id = 2",
           "CREATE TABLE one (d date DEFAULT DATE '2021-01-31'); CREATE TABLE two (n integer)",
       })
    EXPECT_EQ(run(sql), GXE_DBMS_ERROR) << sql;
  // Only a comment follows the semicolon, so this is one statement. The next line repeats it:
  // deleting no row is a success, too.
  EXPECT_EQ(run("DELETE FROM p WHERE id = 1; -- the first"), 0);
  EXPECT_EQ(run("DELETE FROM p WHERE id = 1"), 0);
  // Row 2 is still there, so the second half of the refused scripts has not been run either.
  EXPECT_EQ(rows("SELECT id FROM p ORDER BY id"), "2; 3; ");
}

// Scripts that Windows has saved begin with it, and joined ones have it in the middle.
TEST_F(Sql, TakesAByteOrderMarkForABlank) {
  KOB_ONLY_SQLITE("PostgreSQL refuses it");
  ASSERT_EQ(run("CREATE TABLE v (id integer PRIMARY KEY, d date)"), 0);
  // The mark stands before the statement and before a value. The quotes behind it still have to be
  // seen as the start of a date.
  ASSERT_EQ(run("\uFEFFINSERT INTO v VALUES (1, '2021-05-05'), (2, \uFEFF'2019-05-05')"), 0);
  // Here it stands beside keywords, a name and an operator. Only the row of 2019 goes.
  EXPECT_EQ(run("\uFEFFDELETE FROM v \uFEFFWHERE \uFEFFd <\uFEFF'2020-01-01'"), 0);
  EXPECT_EQ(rows("SELECT id FROM v"), "1; ");
}

// Whatever a sub-select asks of the table, it has the rows as they were before the statement.
TEST_F(Sql, ChangesAllRowsAtOnce) {
  ASSERT_EQ(run("CREATE VIEW shown AS SELECT id AS i, n AS m FROM p"), 0);
  // In the first update row 1 finds no id 0 and gets null, row 2 gets 10 and row 3 gets 20. Done
  // row by row, the null would be handed on to all three. With the sum, row 3 gets 60 + 1. Had the
  // first two rows been changed already, the sum would be 11 + 21 + 30, and the result 63.
  const struct {
    const char *update, *rows;
  } kUpdates[] = {
      {"UPDATE p q SET n = (SELECT o.n FROM p o WHERE o.id = q.id - 1)", "- 'a'; 10 'b'; 20 'c'; "},
      {"UPDATE p SET (n, v) = (SELECT o.n, o.v FROM p o WHERE o.id = 4 - p.id)",
       "30 'c'; 20 'b'; 10 'a'; "},
      {"UPDATE p SET (n, v) = ((SELECT o.n FROM p o WHERE o.id = 4 - p.id), 'x') WHERE id <> 2",
       "30 'x'; 20 'b'; 10 'x'; "},
      {"UPDATE p SET n = CASE id WHEN 1 THEN (SELECT n FROM p WHERE id = 3) ELSE (SELECT n FROM p "
       "WHERE id = 1) END WHERE id IN (1, 3)",
       "30 'a'; 20 'b'; 10 'c'; "},
      {"UPDATE p SET n = coalesce(nullif(n, 30), (SELECT sum(n) FROM p)) + 1",
       "11 'a'; 21 'b'; 61 'c'; "},
      {"UPDATE p SET n = (SELECT m FROM shown WHERE i = p.id - 1)", "- 'a'; 10 'b'; 20 'c'; "},
      {"WITH x AS (SELECT id, n FROM p) UPDATE p AS q SET n = (SELECT x.n FROM x WHERE x.id = q.id "
       "- "
       "1)",
       "- 'a'; 10 'b'; 20 'c'; "},
  };
  // The expected rows are n and v in the order of the ids.
  for (const auto& [update, expected] : kUpdates) {
    EXPECT_EQ(run(update), 0) << update;
    EXPECT_EQ(rows("SELECT n, v FROM p ORDER BY id"), expected) << update;
    // The next case counts on the three rows of SetUp, so they are written anew.
    ASSERT_EQ(run("DELETE FROM p"), 0);
    ASSERT_EQ(run("INSERT INTO p VALUES (1, 10, 'a'), (2, 20, 'b'), (3, 30, 'c')"), 0);
  }
}

TEST_F(Sql, ChangesAllRowsAtOnceWithoutRowIds) {
  // Such a table has no row id in SQLite, so its rows can be told apart only by the key of two
  // columns.
  const std::string rowid = kob::test::TestStore::is_sqlite() ? " WITHOUT ROWID" : "";
  ASSERT_EQ(run(("CREATE TABLE k (a varchar(9), b integer, n integer, PRIMARY KEY (a, b))" + rowid)
                    .c_str()),
            0);
  ASSERT_EQ(run("INSERT INTO k VALUES ('x', 1, 1), ('x', 2, 2), ('y', 1, 3)"), 0);
  // Each n becomes the next smaller one: 1 has none and gets null, 2 gets 1 and 3 gets 2. If the
  // first change were seen already, 2 would find nothing below it.
  ASSERT_EQ(run("UPDATE k SET n = (SELECT max(o.n) FROM k o WHERE o.n < k.n)"), 0);
  EXPECT_EQ(rows("SELECT a, b, n FROM k ORDER BY a, b"), "'x' 1 -; 'x' 2 1; 'y' 1 2; ");
}

// Also where an index of the table answers for a sub-select.
TEST_F(Sql, DeletesAllRowsAtOnce) {
  // The key gives the table an index on id, from which SQLite can answer the sub-selects without
  // reading the rows.
  ASSERT_EQ(run("CREATE TABLE parts (id integer, parent integer, CONSTRAINT k PRIMARY KEY (id))"),
            0);
  // Each row has the one before it as its parent. In the first case 2, 3 and 4 go together, and 1
  // stays because its parent is null. Row by row, 3 would stay once 2 was gone. In the third the
  // least id is 1 for all rows, so 1 and 2 go. Asked again after that, it would be 2, and row 3
  // would go as well.
  const struct {
    const char *condition, *rows;
  } kDeleted[] = {
      {"parent IN (SELECT id FROM parts)", "1; "},
      {"1 IN (SELECT id FROM parts)", ""},
      {"id = 1 OR parent = (SELECT min(id) FROM parts)", "3; 4; "},
      {"EXISTS (SELECT 1 FROM parts q WHERE q.id = parts.parent) RETURNING id", "1; "},
  };
  for (const auto& [condition, expected] : kDeleted) {
    ASSERT_EQ(run("INSERT INTO parts VALUES (1, NULL), (2, 1), (3, 2), (4, 3)"), 0);
    // One of the conditions brings a RETURNING, so the statement goes through rows(). What it
    // returns is left aside, and the next line looks at what remains.
    rows("DELETE FROM parts WHERE " + std::string(condition));
    EXPECT_EQ(rows("SELECT id FROM parts ORDER BY id"), expected) << condition;
    ASSERT_EQ(run("DELETE FROM parts"), 0);
  }
}

// SQLite asks what stands there when it has changed rows.
TEST_F(Sql, AsksForFormerRowsBehindConflictsAndReturning) {
  ASSERT_EQ(run("CREATE VIEW shown AS SELECT id AS i, n AS m FROM p"), 0);
  // This inserts the ids 2, 3 and 4. The first two are there already and go to DO UPDATE, while 4
  // is new and keeps n = 5 with a null for v. Each case adds its own change.
  const std::string next =
      "INSERT INTO p (id, n) SELECT id + 1, 5 FROM p WHERE id > 0 ON CONFLICT "
      "(id) DO UPDATE SET ";
  // returned is null where a statement has no RETURNING. The sum of all n is 60 for both rows in
  // conflict: if the second saw what the first had become, it would be 10 + 60 + 30. The same
  // holds for RETURNING: two new rows still count 3, and an update that adds 1 to each row returns
  // 60, though the rows have the new numbers.
  const struct {
    std::string change;
    const char *returned, *rows;
  } kChanges[] = {
      {next + "n = (SELECT sum(n) FROM p)", nullptr, "10 'a'; 60 'b'; 60 'c'; 5 -; "},
      {next + "n = (SELECT sum(q.n) FROM p q WHERE q.id <= excluded.id)", nullptr,
       "10 'a'; 30 'b'; 60 'c'; 5 -; "},
      {next + "n = 0 WHERE p.id IN (SELECT i FROM shown WHERE m + 0 > 0)", nullptr,
       "10 'a'; 0 'b'; 0 'c'; 5 -; "},
      {"WITH x AS (SELECT n FROM p) " + next + "(n, v) = (SELECT sum(n), 'x' FROM x)", nullptr,
       "10 'a'; 60 'x'; 60 'x'; 5 -; "},
      {"INSERT INTO p VALUES (4, 40, 'd'), (5, 50, 'e') RETURNING id, (SELECT count(*) FROM p)",
       "4 3; 5 3; ", "10 'a'; 20 'b'; 30 'c'; 40 'd'; 50 'e'; "},
      {"INSERT INTO p VALUES (3, 4, 'd') ON CONFLICT (id) DO UPDATE SET n = (SELECT sum(n) FROM p) "
       "RETURNING n, (SELECT sum(q.n) FROM p q WHERE q.id <= p.id)",
       "60 60; ", "10 'a'; 20 'b'; 60 'c'; "},
      {"UPDATE p SET n = n + 1 RETURNING id, (SELECT sum(n) FROM p)", "1 60; 2 60; 3 60; ",
       "11 'a'; 21 'b'; 31 'c'; "},
      {"UPDATE p SET n = (SELECT sum(q.n) FROM p q WHERE q.id <= p.id) WHERE id > 1 OR n IN "
       "(SELECT "
       "m FROM shown) RETURNING (SELECT q.n FROM p q WHERE q.id = p.id)",
       "10; 20; 30; ", "10 'a'; 30 'b'; 60 'c'; "},
      {"UPDATE p SET n = o.n FROM p o WHERE o.id = p.id + 1 RETURNING (SELECT sum(n) FROM p)",
       "60; 60; ", "20 'a'; 30 'b'; 30 'c'; "},
      {"UPDATE p SET n = n + 10 WHERE id = 1 OR n IN (SELECT q.n + 10 FROM p q)", nullptr,
       "20 'a'; 30 'b'; 40 'c'; "},
      {"DELETE FROM p RETURNING (SELECT count(*) FROM shown)", "3; 3; 3; ", ""},
  };
  for (const auto& [change, returned, expected] : kChanges) {
    // rows() would do for both, but a change without RETURNING needs only its status.
    if (returned)
      EXPECT_EQ(rows(change), returned) << change;
    else
      EXPECT_EQ(run(change.c_str()), 0) << change;
    EXPECT_EQ(rows("SELECT n, v FROM p ORDER BY id"), expected) << change;
    // The next case begins with the three rows again.
    ASSERT_EQ(run("DELETE FROM p"), 0);
    ASSERT_EQ(run("INSERT INTO p VALUES (1, 10, 'a'), (2, 20, 'b'), (3, 30, 'c')"), 0);
  }
}

TEST_F(Sql, WritesTheSameBesideFormerRows) {
  ASSERT_EQ(run("CREATE TABLE d (id integer PRIMARY KEY, day date, code varchar(9), gid uuid)"), 0);
  // This sub-select makes the statement ask for the former rows. The tests below see to it that
  // the values are still written as they are without it.
  const std::string count = " RETURNING (SELECT count(*) FROM d)";
  const std::string gid = "'72e63ac7-a953-4322-8f70-d5dc2e675fc7'";
  // The table was empty before, so both rows return 0. The day after 2021-01-30 is the day of the
  // first row, and both give the same uuid, once as a text and once with a CAST.
  EXPECT_EQ(rows("INSERT INTO d VALUES (1, '2021-01-31', '01067', " + gid +
                 "), (2, DATE '2021-01-30' + 1, '1e3', CAST(" + gid + " AS uuid))" + count),
            "0; 0; ");
  // Both rows have to be found by the same day and uuid, however these were written. The codes
  // look like numbers, but keep their zero and their "e".
  EXPECT_EQ(rows("SELECT id, code FROM d WHERE day = '2021-01-31' AND gid = " + gid),
            "1 '01067'; 2 '1e3'; ");
  // The first text is no date, and the sub-select may not keep that from being noticed.
  EXPECT_NE(run(("INSERT INTO d (id, day) VALUES (3, '31.01.x'), (4, NULL)" + count).c_str()), 0);

  // The lengths below count the null at the end: 10 + 1 for the day and 3 + 1 for the code.
  char day[] = "2021-02-03", code[] = "007";
  uint16_t present = GX_VALUE_PRESENT;
  ASSERT_EQ(GX_stream_set_dynamic_bind(stream_, 1, GX_STRING_TYPE, 11, day, &present), 0);
  ASSERT_EQ(GX_stream_set_dynamic_bind(stream_, 2, GX_STRING_TYPE, 4, code, &present), 0);
  // The markers stand in the first row only, with nulls in the second. The code has to stay '007',
  // although the bound text could be read as 7.
  ASSERT_EQ(
      run(("INSERT INTO d (id, day, code) VALUES (5, ?, ?), (6, NULL, NULL)" + count).c_str()), 0);
  // Row 6 has no day, and a null is never greater than a date.
  EXPECT_EQ(rows("SELECT id, code FROM d WHERE day > DATE '2021-02-02'"), "5 '007'; ");
}

// The columns of a "*" go through the same gate as those that are named.
TEST_F(Sql, WritesWhatAStarGives) {
  // Both tables have the same columns, so that at the end all of one can go into the other with a
  // star.
  const std::string columns =
      " (id integer, day date, seen timestamp, heard timestamptz, n integer, d double precision, "
      "v varchar(60), gid uuid)";
  ASSERT_EQ(run(("CREATE TABLE s" + columns).c_str()), 0);
  ASSERT_EQ(run(("CREATE TABLE t" + columns).c_str()), 0);
  ASSERT_EQ(
      run("INSERT INTO s VALUES (1, '2021-01-02', '2021-01-02 20:00:00', "
          "'2021-01-02 23:30:00+01:00', 5, 2.5, 'x', '72e63ac7-a953-4322-8f70-d5dc2e675fc7')"),
      0);
  // The moment 23:30 at +01:00 is 22:30 in UTC, which is what a timestamp without a zone gets. A
  // fraction of 2.5 becomes 2 in an integer column, and 2.5 * 2 becomes the text '5'. In the last
  // five pairs no value of the one type can be made from the other.
  const struct {
    const char *column, *given, *found;  // null: refused
  } kValues[] = {
      {"day", "seen", "day = '2021-01-02'"},
      {"day", "heard", "day = '2021-01-02'"},
      {"seen", "heard", "seen = '2021-01-02 22:30:00'"},
      {"heard", "day", "heard = '2021-01-02 00:00:00+00:00'"},
      {"v", "seen", "v = '2021-01-02 20:00:00'"},
      {"v", "d * 2", "v = '5'"},
      {"n", "d", "n = 2"},
      {"gid", "gid", "gid = '72e63ac7-a953-4322-8f70-d5dc2e675fc7'"},
      {"n", "seen", nullptr},
      {"d", "day", nullptr},
      {"day", "n", nullptr},
      {"gid", "day", nullptr},
      {"day", "gid", nullptr},
  };
  for (const auto& [column, given, found] : kValues) {
    // The sub-select hides the types of its columns behind the star. The 1 is for id, by which the
    // row is found below.
    const std::string insert = "INSERT INTO t (id, " + std::string(column) +
                               ") SELECT * FROM (SELECT 1, " + given + " FROM s) q";
    // Whether the insert succeeded is compared with whether a row is expected, so a refusal that
    // fails to come is found as well.
    EXPECT_EQ(run(insert.c_str()) == 0, found != nullptr) << insert;
    if (found) EXPECT_EQ(rows("SELECT id FROM t WHERE " + std::string(found)), "1; ") << insert;
    ASSERT_EQ(run("DELETE FROM t"), 0);
  }
  // No column is named on either side. The join compares the five columns whose values have to be
  // the same in both tables.
  EXPECT_EQ(run("INSERT INTO t SELECT * FROM s"), 0);
  EXPECT_EQ(rows("SELECT t.n FROM t JOIN s USING (id, day, seen, heard, gid)"), "5; ");
}

// A marker keeps its value, however often the server repeats what it stands in.
TEST_F(Sql, ChangesAllRowsByMarkers) {
  // Marker 1 is the 4 from which ids are taken, marker 2 the 100 that is added. The stream keeps
  // the addresses, so the array has to outlive the run.
  int32_t values[] = {4, 100};
  uint16_t present = GX_VALUE_PRESENT;
  for (int16_t i = 0; i < 2; ++i)
    ASSERT_EQ(GX_stream_set_dynamic_bind(stream_, static_cast<int16_t>(i + 1), GX_INT32_TYPE, 4,
                                         &values[i], &present),
              0);
  // 4 - id exchanges the rows 1 and 3 and leaves 2. The ids change in the same statement, so the
  // sub-select has to look for the former ones: row 1 gets 30 and 'c' from row 3 and becomes 101.
  ASSERT_EQ(
      run("UPDATE p SET (n, v) = (SELECT o.n, o.v FROM p o WHERE o.id = ? - p.id), id = id + ?"),
      0);
  EXPECT_EQ(rows("SELECT id, n, v FROM p ORDER BY id"), "101 30 'c'; 102 20 'b'; 103 10 'a'; ");
}

TEST_F(Sql, NamesTheTableThatItChanges) {
  // Each of the first three statements uses another form of name: a plain one, one in quotes with
  // a blank, and one behind a WITH. They change row 1 and delete 2 and 3, so that one row is left.
  ASSERT_EQ(run("UPDATE p changed SET v = 'x' WHERE changed.id = 1"), 0);
  ASSERT_EQ(run("DELETE FROM p \"the old\" WHERE \"the old\".n = 20"), 0);
  ASSERT_EQ(run("WITH x AS (SELECT 3 AS id) DELETE FROM p q WHERE q.id IN (SELECT id FROM x)"), 0);
  EXPECT_EQ(rows("SELECT id, v FROM p"), "1 'x'; ");
  // The row returned is the new one: n goes from 10 to 11, and 11 + 1 is 12.
  EXPECT_EQ(rows("UPDATE p q SET n = n + 1 RETURNING q.id, q.n + 1"), "1 12; ");
  // The name in quotes would be a special word without them. The row is deleted again in the next
  // line, where its missing v shows as 'none'.
  EXPECT_EQ(rows("INSERT INTO p AS \"new\" (id, n) VALUES (5, 1) RETURNING \"new\".id"), "5; ");
  EXPECT_EQ(rows("DELETE FROM p AS q WHERE q.id = 5 RETURNING coalesce(q.v, 'none')"), "'none'; ");
}

// A number that comes through a table expression is still one.
TEST_F(Sql, HasNumbersFromTableExpressions) {
  // The pairs go (0, 1), (1, 1), (1, 2), (2, 3), (3, 5), (5, 8), (8, 13), and the last has no
  // successor, as 13 isn't below 9. The numbers have to come without quotes, so their type has to
  // survive the recursion.
  EXPECT_EQ(
      rows("WITH RECURSIVE f (a, b) AS (SELECT 0, 1 UNION ALL SELECT b, a + b FROM f WHERE b < "
           "9) SELECT a FROM f"),
      "0; 1; 1; 2; 3; 5; 8; ");
  EXPECT_EQ(rows("SELECT column1, column2 FROM (VALUES (1, 'a'), (2, 'b')) AS v ORDER BY 1"),
            "1 'a'; 2 'b'; ");
  // The second table has the ids 2 to 4. The shared id comes from whichever side has one: 1 is
  // only in the first, 4 only in the second, and the missing n is null.
  EXPECT_EQ(
      rows("SELECT id, a.n, b.n FROM p a FULL JOIN (SELECT id + 1 AS id, n FROM p) b USING (id) "
           "ORDER BY id"),
      "1 10 -; 2 20 10; 3 30 20; 4 - 30; ");
}

// As programs bind what people have typed into a form. To SQLite itself any text is greater.
TEST_F(Sql, ComparesWhatItComputesWithTextsOfNumbers) {
  // In each condition one side is computed, so there is no column from whose type SQLite could
  // take what the text means. Read as a number, each text leads to row 2.
  for (const char* condition :
       {"n + 0 = '20'", "abs(n) BETWEEN '15' AND '25'", "coalesce(n, 0) IN ('20', '7')",
        "(SELECT max(n) FROM p) = '30' AND id = 2", "CASE n + 0 WHEN '20' THEN 1 ELSE 0 END = 1"})
    EXPECT_EQ(rows("SELECT id FROM p WHERE " + std::string(condition)), "2; ") << condition;
  EXPECT_EQ(rows("SELECT id FROM (SELECT id, n + 1 AS m FROM p) x WHERE m = '21'"), "2; ");
  EXPECT_EQ(rows("SELECT n FROM p GROUP BY n HAVING count(*) > '1'"), "");
  // The '20' has to equal the number 20 to give the null of row 2, and the '7' has to come out as
  // a number, without quotes, as the other values of its column are numbers.
  EXPECT_EQ(rows("SELECT nullif(n, '20'), coalesce(nullif(n, 30), '7') FROM p ORDER BY id"),
            "10 10; - 20; 30 7; ");
  // This number has 20 digits, too many for 64 bits. As a text it has to keep all of them.
  EXPECT_EQ(run("UPDATE p SET v = 12345678901234567890 WHERE id = 3"), 0);
  EXPECT_EQ(rows("SELECT v FROM p WHERE id = 3"), "'12345678901234567890'; ");
  // The same comparisons inside a table: 2000 breaks the limit of 1000 and is refused, while 50 is
  // taken, and gets m = 1 because 51 is greater than 5.
  ASSERT_EQ(run("CREATE TABLE q (n integer CHECK (abs(n) < '1000'), m integer GENERATED ALWAYS AS "
                "(CASE WHEN n + 1 > '5' THEN 1 ELSE 0 END) STORED)"),
            0);
  EXPECT_NE(run("INSERT INTO q (n) VALUES (2000)"), 0);
  EXPECT_EQ(run("INSERT INTO q (n) VALUES (50)"), 0);
  EXPECT_EQ(number("SELECT m FROM q"), 1);
  char least[] = "0";
  uint16_t is_there = GX_VALUE_PRESENT;
  ASSERT_EQ(GX_stream_set_dynamic_bind(stream_, 1, GX_STRING_TYPE, sizeof least, least, &is_there),
            0);
  // No number is below 0, so nothing may be deleted. If the bound text counted as greater than all
  // numbers, the three rows would be gone.
  EXPECT_EQ(run("DELETE FROM p WHERE abs(n) < ?"), GXE_SUCCESS);
  EXPECT_EQ(number("SELECT count(*) FROM p"), 3);
  // The branches are a text and a number. Both have to be compared as numbers, so that only the
  // row with 20 gives 1 and is deleted.
  EXPECT_EQ(run("DELETE FROM p WHERE CASE n WHEN 20 THEN '1' ELSE 2 END = 1"), GXE_SUCCESS);
  EXPECT_EQ(number("SELECT count(*) FROM p"), 2);
}

// SQLite itself takes '12,5' for greater than all numbers, and for 12 in a sum: a comma in a field
// of a program would take all rows.
TEST_F(Sql, RefusesTextsOfNoNumbersAmongThese) {
  ASSERT_EQ(run("ALTER TABLE p ADD COLUMN fee numeric(12,2)"), 0);
  // The fees are 10.5, 20.5 and 30.5.
  ASSERT_EQ(run("UPDATE p SET fee = n + 0.5"), 0);
  // Each condition sets a text that is no number against a number: as it is, in a list, a pair or
  // a CASE, from a column, a sub-select or a function. One OR has a side that would be true
  // without it, and the statement has to fail all the same.
  for (const char* condition :
       {"fee < '12,5'", "'12,5' > fee AND v = 'a'", "v = 'a' OR fee BETWEEN '1' AND '12,5'",
        "fee <> '12,5'", "n IN ('10', 'x')", "(n, v) = ('x', 'a')", "abs(n) < 'x'",
        "CASE n WHEN 'x' THEN 1 ELSE 0 END = 0", "n * '1,5' > 1",
        "n IN (SELECT m FROM (SELECT id "
        "AS m FROM p) q WHERE m < '12,5')",
        "v + 0 = 0", "n > v", "n BETWEEN 1 AND v", "fee < (SELECT '12,5')", "fee < trim('12,5')",
        "fee < CAST('12,5' AS varchar(9))", "n * (SELECT max(v) FROM p) > 1",
        "(SELECT max(fee) FROM p) < '2021-01-31'", "(SELECT max(fee) FROM p) <> '12,5'"}) {
    EXPECT_NE(run(("DELETE FROM p WHERE " + std::string(condition)).c_str()), 0) << condition;
    // The call that builds a DELETE from a table and a condition has to refuse the same as SQL
    // that is written out.
    EXPECT_NE(GX_stream_delete_from_table(stream_, "p", condition), 0) << condition;
    EXPECT_EQ(GX_stream_close(stream_, 1), 0);
  }
  // The same in what is written, in the condition of an upsert, and in a view or a CHECK. These
  // last two fail when they are made and not when they are first used.
  for (const char* sql :
       {"UPDATE p SET fee = fee * '1,19'", "UPDATE p SET v = v + ' (old)'",
        "UPDATE p SET v = v + v", "UPDATE p SET v = v + 1",
        "INSERT INTO p (id, fee) SELECT id + 10, fee + '1,5' FROM p",
        "INSERT INTO p (id, n) VALUES (1, 2) ON CONFLICT (id) DO UPDATE SET n = 5 WHERE p.fee < "
        "'12,5'",
        "CREATE VIEW cheap AS SELECT id FROM p WHERE fee < '12,5'",
        "CREATE TABLE q (n integer CHECK (n > 'x'))"})
    EXPECT_NE(run(sql), 0) << sql;
  // With a point instead of the comma the text is a number: 20.5 and 30.5 are greater than 12.5.
  // The rows also show that nothing above has changed n or v.
  EXPECT_EQ(rows("SELECT id, n, v FROM p WHERE fee > '12.5' ORDER BY id"), "2 20 'b'; 3 30 'c'; ");
  // A numeric column can be compared with 'NaN', and all three fees differ from it. The next line
  // has an integer column, for which it is no value.
  EXPECT_EQ(rows("SELECT id FROM p WHERE fee <> 'NaN' ORDER BY id"), "1; 2; 3; ");
  EXPECT_NE(run("DELETE FROM p WHERE n <> 'NaN'"), 0);  // as a program writes a missing number
  EXPECT_EQ(number("SELECT count(*) FROM p"), 3);

  // Also those that are bound, each time anew.
  char text[9] = "";
  uint16_t is_there = GX_VALUE_PRESENT;
  for (const char* sql :
       {"DELETE FROM p WHERE fee < ?", "DELETE FROM p WHERE n IN (?, 100)",
        "DELETE FROM p WHERE v = 'x' OR abs(n) <= ?", "UPDATE p SET n = 1 WHERE fee * ? < 0"}) {
    // The buffer is bound before it is filled. Its text is read at each execution, so strcpy()
    // alone changes the value.
    ASSERT_EQ(GX_stream_set_dynamic_bind(stream_, 1, GX_STRING_TYPE, sizeof text, text, &is_there),
              0);
    strcpy(text, "0");
    EXPECT_EQ(GX_stream_prepare_sql(stream_, sql), 0) << sql;
    // With "0" each statement is valid but meets no row: no fee is below 0, no n is 0 or 100, and
    // nothing times 0 is below 0.
    EXPECT_EQ(GX_stream_execute(stream_), 0) << sql;
    strcpy(text, "12,5");
    // The same prepared statement has to look at the new text and fail. If it kept what it found
    // out about the first one, rows could be changed by "12,5".
    EXPECT_NE(GX_stream_execute(stream_), 0) << sql;
    EXPECT_EQ(GX_stream_close(stream_, 1), 0);
  }
  EXPECT_EQ(rows("SELECT n FROM p ORDER BY id"), "10; 20; 30; ");
}

// A file that was imported has nothing but texts.
TEST_F(Sql, AddsTextsOfNumbers) {
  KOB_ONLY_SQLITE("PostgreSQL wants a CAST");
  // v is a varchar, so it now holds '10', '20' and '30'.
  ASSERT_EQ(run("UPDATE p SET v = n"), 0);
  // Two texts are added as the numbers they spell, and the sum is stored as a text again: 20 + 20
  // gives '40'.
  EXPECT_EQ(run("UPDATE p SET v = v + v WHERE id = 2"), 0);
  EXPECT_EQ(rows("SELECT v FROM p ORDER BY id"), "'10'; '40'; '30'; ");
}

// As programs say it at each start. An earlier release has taken some of it.
TEST_F(Sql, LeavesWhatIsThereAsItIs) {
  KOB_ONLY_SQLITE("PostgreSQL has no CREATE VIEW IF NOT EXISTS");
  ASSERT_EQ(run("CREATE VIEW dear AS SELECT id FROM p WHERE n > 20"), 0);
  // The condition compares a number with 'x', for which a new view is refused. This name is taken,
  // so the statement does nothing and has to succeed without its body being judged. The table in
  // the next line is the same case.
  EXPECT_EQ(run("CREATE VIEW IF NOT EXISTS dear AS SELECT id FROM p WHERE n = 'x'"), 0);
  EXPECT_EQ(run("CREATE TABLE IF NOT EXISTS p (id integer, n integer CHECK (n > 'x'))"), 0);
  // Here the name is free, so the view would really be made, and the same condition is an error.
  EXPECT_NE(run("CREATE VIEW IF NOT EXISTS cheap AS SELECT id FROM p WHERE n = 'x'"), 0);
  // The view still has its first condition, n > 20, which row 3 alone meets.
  EXPECT_EQ(rows("SELECT id FROM dear"), "3; ");
}

// Whatever a statement gets for its meaning, an index still knows the columns and sums that it has.
TEST_F(Sql, FindsRowsByTheirIndexes) {
  KOB_ONLY_SQLITE("PostgreSQL gets each statement as it is");
  // The index is on a sum, and the view joins two tables that both have id as their key.
  for (const char* sql :
       {"CREATE TABLE q (id integer PRIMARY KEY, n integer)", "CREATE INDEX by_sum ON p (n + id)",
        "CREATE VIEW pq AS SELECT id, n FROM p UNION ALL SELECT id, n FROM q"})
    ASSERT_EQ(run(sql), 0) << sql;
  // A text is bound although id is a number. Turning the column into a text for the comparison
  // would give the right rows, too, but no index would fit any more.
  char text[] = "2";
  uint16_t is_there = GX_VALUE_PRESENT;
  // The marker stands on either side, in a pair, a list and a range, and outside of views and
  // sub-selects through which the condition has to reach the tables.
  for (const char* from :
       {"p WHERE ? = id", "p WHERE n + id = ?", "p WHERE (n + id, v) = ('22', ?)",
        "pq WHERE id = ?", "pq WHERE id = '2' AND n > ?", "pq WHERE id IN (?, '7')",
        "pq WHERE id BETWEEN '1' AND ?", "(SELECT id AS i FROM p) x WHERE i = ?",
        "(SELECT id FROM p UNION ALL SELECT id FROM q WHERE n = 1) x WHERE id < ?"}) {
    ASSERT_EQ(GX_stream_set_dynamic_bind(stream_, 1, GX_STRING_TYPE, sizeof text, text, &is_there),
              0);
    const std::string plan = plan_of("SELECT 1 FROM " + std::string(from));
    // In SQLite's plans SEARCH means that an index or a key leads to the rows, and SCAN that all
    // are read. Both are checked, as a view of two tables could search one and still scan the
    // other.
    EXPECT_NE(plan.find("SEARCH"), plan.npos) << from;
    EXPECT_EQ(plan.find("SCAN"), plan.npos) << from << ": " << plan;
  }
}

// As earlier releases have worded it in files that there are.
TEST_F(Sql, FindsRowsByIndexesOfShortTexts) {
  KOB_ONLY_SQLITE("PostgreSQL gets each statement as it is");
  // The index is on this long wording, while the queries below have a short CAST. SQLite uses an
  // index on an expression only if the query has the same one, so both forms have to end up alike.
  ASSERT_EQ(run("CREATE INDEX by_v ON p (CAST(substr(CAST(v AS varchar(8)), 1, 8) AS varchar(8)))"),
            0);
  // The two ways to write a cast have to lead to the same index.
  for (const char* value : {"CAST(v AS varchar(8))", "v::varchar(8)"}) {
    const std::string plan = plan_of("SELECT 1 FROM p WHERE " + std::string(value) + " = 'x'");
    EXPECT_NE(plan.find("SEARCH"), plan.npos) << value << ": " << plan;
  }
}

// SQLite makes a number of whatever type it doesn't know.
TEST_F(Sql, CastsTextsToDocuments) {
  // The type is given in small and in capital letters. The operator takes the text out of the
  // document: the quotes in the expected row are those that rows() puts around texts.
  for (const char* type : {"json", "JSONB"})
    EXPECT_EQ(rows("SELECT CAST('{\"a\": \"b\"}' AS " + std::string(type) + ") ->> 'a'"), "'b'; ")
        << type;
}

// To SQLite a date is a number.
TEST_F(Sql, FormatsDatesAsTexts) {
  KOB_ONLY_SQLITE("PostgreSQL has no printf()");
  ASSERT_EQ(run("CREATE TABLE v (n integer, d date)"), 0);
  ASSERT_EQ(run("INSERT INTO v VALUES (5, '2021-01-31')"), 0);
  // One date is used in three ways: as a text for both %s, and as SQLite's number of the day for
  // %.1f, where midnight ends in .5. The star takes the 3 as the width of the 5, and %-11s adds a
  // blank behind the ten signs of the date.
  EXPECT_EQ(rows("SELECT printf('%s: %*d%% %.1f %-11s', d, 3, n, d, d) FROM v"),
            "'2021-01-31:   5% 2459245.5 2021-01-31 '; ");
}

// Moments of one day are two rows, though the column that takes them knows the day alone.
TEST_F(Sql, ChoosesRowsBeforeTheyFitTheirColumns) {
  ASSERT_EQ(run("CREATE TABLE visits (id integer, seen timestamp)"), 0);
  ASSERT_EQ(run("INSERT INTO visits VALUES (1, '2021-05-05 08:00'), (2, '2021-05-05 09:00')"), 0);
  ASSERT_EQ(run("CREATE TABLE days (day date, id integer)"), 0);
  // The day column would make both visits equal. If that happened before the rows are chosen,
  // DISTINCT and GROUP BY would give one row instead of two, and EXCEPT none, since visit 1 would
  // take away visit 2 as well. The first query has to find 09:00 as the later moment.
  const struct {
    const char *insert, *ids;
  } kRows[] = {
      {"SELECT seen, id FROM visits ORDER BY seen DESC LIMIT 1", "2; "},
      {"SELECT seen, count(*) FROM visits GROUP BY seen", "1; 1; "},
      {"SELECT DISTINCT seen, 7 FROM visits", "7; 7; "},
      {"SELECT seen, 7 FROM visits EXCEPT SELECT seen, 7 FROM visits WHERE id = 1", "7; "},
  };
  for (const auto& [insert, ids] : kRows) {
    EXPECT_EQ(run(("INSERT INTO days " + std::string(insert)).c_str()), 0) << insert;
    // What is stored has to be the bare day all the same, or it would not be found by it.
    EXPECT_EQ(rows("SELECT id FROM days WHERE day = '2021-05-05'"), ids) << insert;
    ASSERT_EQ(run("DELETE FROM days"), 0);
  }
  ASSERT_EQ(run("INSERT INTO days VALUES (NULL, 0)"), 0);
  // The same choice in an update: the later visit is number 2.
  EXPECT_EQ(run("UPDATE days SET (day, id) = (SELECT seen, id FROM visits ORDER BY seen DESC LIMIT "
                "1)"),
            0);
  EXPECT_EQ(rows("SELECT id FROM days WHERE day = '2021-05-05'"), "2; ");
}

// A double goes to the even number, also in a view.
TEST_F(Sql, MakesTheSameWholeNumbersInAView) {
  ASSERT_EQ(run("CREATE TABLE t (r double precision, n numeric(12, 2))"), 0);
  // Halves are what tells the roundings apart. The double 2.5 becomes 2 and -2.5 becomes -2, while
  // the numeric values go away from zero, to 3 and -3. For 3.5 both give 4, and 2.7 is 3 in any
  // case.
  ASSERT_EQ(run("INSERT INTO t VALUES (2.5, 2.5), (3.5, 3.5), (-2.5, -2.5), (2.7, 2.7)"), 0);
  // The second column divides by 1, so that a computed double is rounded as well as a stored one.
  const std::string cast = "SELECT r::integer AS r, (r / 1)::integer AS s, n::integer AS n FROM t";
  ASSERT_EQ(run(("CREATE VIEW whole AS " + cast).c_str()), 0);
  // The query is run as it is and through the view, and both have to give the same rows.
  for (const std::string& from : {cast, std::string("SELECT * FROM whole")})
    EXPECT_EQ(rows(from + " ORDER BY 1"), "-2 -2 -3; 2 2 3; 3 3 3; 4 4 4; ") << from;
}

// Programs bind what somebody has typed.
TEST_F(Sql, TakesBoundTextsForNumbersAmongThese) {
  // The bound text is '20' each time. In the first case row 1 gets it in place of its 10, and 20
  // is above 19, so all three rows are found. In the second the greatest of 10, 20 and the 20 for
  // row 3 is a number without quotes. EXCEPT has to see 20 and '20' as the same value to take it
  // away.
  const struct {
    const char *sql, *rows;
  } kQuestions[] = {
      {"SELECT id FROM p WHERE coalesce(nullif(n, 10), ?) > 19 ORDER BY id", "1; 2; 3; "},
      {"SELECT max(coalesce(nullif(n, 30), ?)) FROM p", "20; "},
      {"SELECT id FROM p WHERE ? IN (n, 100)", "2; "},
      {"SELECT count(*) FROM p WHERE ? IN (SELECT n FROM p)", "3; "},
      {"SELECT n FROM p EXCEPT SELECT ? ORDER BY 1", "10; 30; "},
      {"SELECT id FROM p WHERE nullif(n, ?) IS NULL", "2; "},
  };
  char text[] = "20";
  uint16_t is_there = GX_VALUE_PRESENT;
  for (const auto& [sql, expected] : kQuestions) {
    ASSERT_EQ(GX_stream_set_dynamic_bind(stream_, 1, GX_STRING_TYPE, sizeof text, text, &is_there),
              0);
    EXPECT_EQ(rows(sql), expected) << sql;
  }
  // The same without markers: '20' is the n of row 2, and '40' is no n at all.
  EXPECT_EQ(rows("SELECT id FROM p WHERE '20' IN (n, 7) OR '40' IN (SELECT n FROM p)"), "2; ");
  // If '20' were never equal to a number, NOT IN would hold for all rows and delete row 2 as well.
  ASSERT_EQ(run("DELETE FROM p WHERE '20' NOT IN (n, 7)"), 0);
  EXPECT_EQ(rows("SELECT id FROM p"), "2; ");
}

// Also where a sub-select has computed with it.
TEST_F(Sql, DividesByWhatIsBound) {
  constexpr char kThirds[] =
      "WITH w AS (SELECT n * ? AS c FROM p WHERE id = 1) SELECT c / 3 FROM w";
  int64_t whole = 2;
  uint16_t is_there = GX_VALUE_PRESENT;
  ASSERT_EQ(GX_stream_set_dynamic_bind(stream_, 1, GX_INT64_TYPE, 8, &whole, &is_there), 0);
  // The marker is a whole number, so 10 * 2 is one, and 20 / 3 has no fraction: 6.
  EXPECT_EQ(rows(kThirds), "6; ");
  double fraction = 1.5;
  ASSERT_EQ(GX_stream_set_dynamic_bind(stream_, 1, GX_FLOAT64_TYPE, 8, &fraction, &is_there), 0);
  // With a double the division keeps its fraction: 10 * 1.5 is 15, and 15 / 4 is 3.75. Row 2 would
  // have 7.5.
  EXPECT_EQ(rows("SELECT id FROM p WHERE (SELECT n * ? AS c) / 4 = 3.75"), "1; ");
}

// Whoever binds a double means its fraction, whatever stands beside it.
TEST_F(Sql, LeavesBoundNumbersWhatTheyAre) {
  ASSERT_EQ(run("CREATE TABLE t (a numeric(12,2), code varchar(9))"), 0);
  ASSERT_EQ(run("INSERT INTO t VALUES (10.1, '7')"), 0);
  // The stream reads this variable when a statement is executed, so it has to live as long as the
  // test uses the marker.
  double value = 0.0775;
  uint16_t is_there = GX_VALUE_PRESENT;
  const auto bind = [&](double bound) {
    value = bound;
    EXPECT_EQ(GX_stream_set_dynamic_bind(stream_, 1, GX_FLOAT64_TYPE, 8, &value, &is_there), 0);
  };
  const auto run_with = [&](double bound, const char* sql) {
    bind(bound);
    return rows(sql);
  };
  // 10.1 * 1.0775 is 10.88275, just above the limit. Had the marker become a whole number because
  // of the 1 beside it, 0.0775 would be lost, and 10.1 is below.
  EXPECT_EQ(run_with(0.0775, "SELECT count(*) FROM t WHERE a * (1 + ?) > 10.882"), "1; ");
  EXPECT_EQ(run_with(5.55, "SELECT count(*) FROM t WHERE coalesce(?, 0) > 5.5"), "1; ");
  // Beside a text it is one, wherever that comes from.
  ASSERT_EQ(run("CREATE VIEW v AS SELECT trim(code) AS w FROM t"), 0);
  // The double 7 has to become the text '7' and not '7.0' to equal the code. The text comes from a
  // function, a view, a sub-select around the view and a part of a WITH.
  for (const char* given :
       {"t WHERE trim(code) = ? AND code = '7'", "v WHERE w = ?", "(SELECT * FROM v) q WHERE w = ?",
        "(WITH r AS (SELECT trim(code) AS w FROM t) SELECT w FROM r WHERE w = ?) q"})
    EXPECT_EQ(run_with(7, ("SELECT count(*) FROM " + std::string(given)).c_str()), "1; ") << given;
  bind(5.55);
  // Beside the whole number 0 the marker has to keep its 5.55, which the numeric column can hold
  // exactly.
  EXPECT_EQ(run("UPDATE t SET a = coalesce(?, 0)"), 0);
  EXPECT_EQ(rows("SELECT count(*) FROM t WHERE a = 5.55"), "1; ");
}

// SQLite has another query for an order with a collation.
TEST_F(Sql, OrdersMomentsOfSeveralSelects) {
  // The second select gives (1, 2021-01-02) and (2, 2021-01-03), which the first has too, so UNION
  // leaves three rows. From the latest moment on, their k are 2, 1 and 1.
  ASSERT_EQ(run("CREATE TABLE t (k integer, at timestamptz)"), 0);
  ASSERT_EQ(run("INSERT INTO t VALUES (1, '2021-01-01'), (1, '2021-01-02'), (2, '2021-01-03')"), 0);
  EXPECT_EQ(
      rows("SELECT k FROM (SELECT k, at FROM t UNION SELECT k, max(at) FROM t GROUP BY k ORDER "
           "BY at DESC) q"),
      "2; 1; 1; ");
}

TEST_F(Sql, MakesATemporaryTableOfItsNamesake) {
  // The SELECT has to read the old p, although the new table has the same name. From then on p
  // means the temporary one, with two rows.
  ASSERT_EQ(run("CREATE TEMP TABLE p AS SELECT * FROM p WHERE id < 3"), 0);
  EXPECT_EQ(rows("SELECT id, n, v FROM p ORDER BY id"), "1 10 'a'; 2 20 'b'; ");
}

TEST_F(Sql, ChangesTablesBehindBegin) {
  // The new column has to be known to the INSERT within the same transaction, before the COMMIT.
  for (const char* sql : {"BEGIN", "ALTER TABLE p ADD COLUMN m integer",
                          "INSERT INTO p (id, m) VALUES (4, 5)", "COMMIT"})
    EXPECT_EQ(run(sql), 0) << sql;
  EXPECT_EQ(rows("SELECT id FROM p WHERE m = 5"), "4; ");
}

// Each value is computed once, with its dates.
TEST_F(Sql, FitsWhatTriggersWrite) {
  KOB_ONLY_SQLITE("PostgreSQL has functions for them");
  ASSERT_EQ(run("CREATE TABLE bills (due date, net numeric(8,2))"), 0);
  ASSERT_EQ(run("CREATE TABLE log (days integer, fee numeric(8,2), told varchar(20), due date)"),
            0);
  // The trigger has a difference of dates, two CASE and a number that goes into a varchar. From
  // 2021-12-01 to 2021-12-31 are 30 days. The due date is after 2021-01-01, so the fee is 5 and
  // the last column null. 12.5 comes from a column with two decimals and is therefore told as
  // '12.50'.
  ASSERT_EQ(
      run("CREATE TRIGGER late AFTER INSERT ON bills BEGIN INSERT INTO log VALUES (DATE "
          "'2021-12-31' - NEW.due, CASE WHEN NEW.due > '2021-01-01' THEN 5 ELSE 0 END, NEW.net, "
          "CASE WHEN NEW.due < '2021-01-01' THEN NEW.due END); END"),
      0);
  ASSERT_EQ(run("INSERT INTO bills VALUES ('2021-12-01', 12.5)"), 0);
  EXPECT_EQ(rows("SELECT days, told FROM log WHERE fee = 5 AND due IS NULL"), "30 '12.50'; ");
}

// SQLite itself forgets the condition, and all rows would go.
TEST_F(Sql, HeedsConditionsAroundOuterJoins) {
  // No n is equal to an id, so the RIGHT JOIN finds no partner and gives each row of r once. The
  // ids 1 to 3 come twice in all.
  const std::string all =
      "SELECT id AS c FROM p UNION ALL SELECT r.id FROM p l RIGHT JOIN p r ON l.n = r.id";
  EXPECT_EQ(rows("SELECT c FROM (" + all + ") q WHERE c > 2"), "3; 3; ");
  // Each part has its own condition here: the first gives the row 3, the second the rows 1 and 2.
  EXPECT_EQ(rows("SELECT count(*) FROM (SELECT id FROM p WHERE id > 2 UNION ALL SELECT l.id FROM p "
                 "l RIGHT JOIN p r ON l.n = r.id WHERE r.id < 3) q"),
            "3; ");
  ASSERT_EQ(run(("CREATE VIEW shown AS " + all).c_str()), 0);
  // No id is 7, so the sub-select has to be empty and nothing deleted, though the condition stands
  // outside of the view's join.
  EXPECT_EQ(run("DELETE FROM p WHERE id IN (SELECT c FROM shown WHERE c = 7)"), 0);
  EXPECT_EQ(number("SELECT count(*) FROM p"), 3);
}

// SQLite itself finds what the sub-select calls so, or the ids of its rows, and all rows would go.
TEST_F(Sql, SeesColumnsAroundSubSelects) {
  ASSERT_EQ(run("CREATE TABLE u (no integer, p_id integer)"), 0);
  // Only the first row refers to p, to its row 2. The 7 is also the oid of the first row of o.
  ASSERT_EQ(run("INSERT INTO u VALUES (7, 2), (8, 9)"), 0);
  // SQLite has oid as another name for the id of a row. Here it is a real column, with values that
  // differ from the ids of its rows.
  ASSERT_EQ(run("CREATE TABLE o (oid integer, n integer)"), 0);
  ASSERT_EQ(run("INSERT INTO o VALUES (7, 10), (5, 20)"), 0);
  // Inside the sub-select no is called id, yet id in its WHERE is the one of p: p_id = 2 finds row
  // 2. In the third query p_id has to be greater than 3, so only 9 is left, and its no is 8. In
  // the two with oid, the column of the outer table is meant, as u has none.
  const struct {
    const char *sql, *rows;
  } kQueries[] = {
      {"SELECT id FROM p WHERE EXISTS (SELECT no AS id FROM u WHERE p_id = id)", "2; "},
      {"SELECT id FROM p q WHERE EXISTS (SELECT no id FROM u WHERE 10 IN (SELECT n FROM o WHERE "
       "p_id = id))",
       "2; "},
      {"SELECT (SELECT max(no) AS id FROM u WHERE p_id > id) FROM p WHERE id = 3", "8; "},
      {"SELECT id FROM p JOIN o USING (n) WHERE EXISTS (SELECT no AS n FROM u WHERE n = 20)",
       "2; "},
      {"SELECT id FROM p WHERE id IN (SELECT p_id AS id FROM u GROUP BY id)", "2; "},
      {"SELECT n FROM o WHERE EXISTS (SELECT 1 FROM u WHERE no = oid)", "10; "},
      {"SELECT n, (SELECT \"oid\" FROM u WHERE p_id = 2) FROM o ORDER BY n", "10 7; 20 5; "},
      {"DELETE FROM p WHERE NOT EXISTS (SELECT no AS id FROM u WHERE p_id = id) RETURNING id",
       "1; 3; "},
  };
  // The DELETE comes last, as it leaves only row 2 for what follows.
  for (const auto& [sql, expected] : kQueries) EXPECT_EQ(rows(sql), expected) << sql;
  if (kob::test::TestStore::is_sqlite())  // as the rows of a table at a state have them
    EXPECT_EQ(rows("WITH q AS (SELECT 1 AS id, 9 AS rowid) SELECT id FROM q WHERE id IN (SELECT "
                   "rowid FROM u)"),
              "1; ");
  // Two tables around the sub-select have an id, so the name could mean either, and the statement
  // has to be refused.
  EXPECT_NE(run("SELECT 1 FROM p, p q WHERE EXISTS (SELECT no AS id FROM u WHERE p_id = id)"), 0);
}

// A part of a WITH sees those before it, and none of them is ever written.
TEST_F(Sql, TellsTablesFromTheirNamesakes) {
  // In the first statement a has three rows and p one, the 5, which makes three pairs. In the
  // second the p within the part is the table, and the one behind it the part with the rows above
  // 10. UPDATE and DELETE change the table p, while the sub-selects beside them read the part of
  // the same name. The last statement shows what these two have left.
  const struct {
    const char *sql, *rows;
  } kStatements[] = {
      {"WITH a AS (SELECT id FROM p), p AS (SELECT 5 AS id) SELECT count(*), max(p.id) FROM a, p",
       "3 5; "},
      {"WITH \"p\" AS (SELECT * FROM \"p\" WHERE n > 10) SELECT id::integer FROM p ORDER BY id",
       "2; 3; "},
      {"WITH RECURSIVE p AS (SELECT 1 AS i UNION ALL SELECT i + 1 FROM p WHERE i < 3) SELECT "
       "sum(i) FROM p",
       "6; "},
      {"WITH p AS (SELECT 2 AS id) UPDATE p SET n = (SELECT max(id) FROM p) WHERE id IN (SELECT id "
       "FROM p) RETURNING id, n",
       "2 2; "},
      {"WITH p AS (SELECT 1 AS id) DELETE FROM p WHERE id IN (SELECT id FROM p) RETURNING id",
       "1; "},
      {"SELECT id, n FROM p ORDER BY id", "2 2; 3 30; "},
  };
  // The statements build on each other, so their order matters: row 2 gets n = 2, then row 1 goes.
  for (const auto& [sql, expected] : kStatements) EXPECT_EQ(rows(sql), expected) << sql;
}

TEST_F(Sql, GroupsByNamesInQuotes) {
  // "N" is a name that the query gives itself: id 2 is even, 1 and 3 are odd.
  EXPECT_EQ(rows("SELECT id % 2 AS \"N\", count(*) FROM p GROUP BY \"N\" ORDER BY 1"),
            "0 1; 1 2; ");
  // In quotes the case counts, so "n" is the column and not the "N" beside it. Both give the same
  // groups here.
  EXPECT_EQ(rows("SELECT n AS \"N\", count(*) FROM p GROUP BY \"n\" ORDER BY 1"),
            "10 1; 20 1; 30 1; ");
}

// To SQLite each column there has the type of the first one, and is null when that may be.
TEST_F(Sql, ReturnsWhatItComputesOfColumns) {
  // The two tables have the same columns in another order, so the first one is a text in one and a
  // date in the other. The answers may not depend on that.
  ASSERT_EQ(run("CREATE TABLE texts (code varchar(9) PRIMARY KEY, rest numeric(10,2), used date, "
                "big bigint)"),
            0);
  ASSERT_EQ(run("CREATE TABLE days (used date, rest numeric(10,2), code varchar(9), big bigint)"),
            0);
  for (const std::string table : {"texts", "days"}) {
    // 9007199254740993 is 2 to the power of 53 plus 1, the first whole number that a double can't
    // hold. It has to come back exactly, and so does the sum.
    EXPECT_EQ(rows("INSERT INTO " + table +
                   " (code, rest, big) VALUES ('a', 60, 9007199254740993) "
                   "RETURNING big, big + 1"),
              "9007199254740993 9007199254740994; ");
    // The rest is 60 - 10 = 50. So it is below 100, equal to '50' and above all three n of p, and
    // used was never set. Truth values are read as the number 1.
    EXPECT_EQ(rows("UPDATE " + table +
                   " SET rest = rest - 10 RETURNING rest < 100, rest = '50', used IS NULL, code < "
                   "'b', CASE WHEN rest < 100 THEN 'low' ELSE 'high' END, (SELECT count(*) FROM p "
                   "WHERE n < rest)"),
              "1 1 1 1 'low' 3; ");
  }
}

TEST_F(Sql, GivesWhatTablesShareFirst) {
  ASSERT_EQ(run("CREATE TABLE q (n integer, m integer)"), 0);
  ASSERT_EQ(run("INSERT INTO q VALUES (10, 100)"), 0);
  ASSERT_EQ(run("CREATE VIEW joined AS SELECT * FROM p JOIN q USING (n)"), 0);
  // This table has the order of the joined columns: first the shared n, then the others of p, then
  // those of q. Only so does the star below fit without names.
  ASSERT_EQ(run("CREATE TABLE t (n integer, id integer, v varchar(20), m integer)"), 0);
  ASSERT_EQ(run("INSERT INTO t SELECT * FROM p NATURAL JOIN q"), 0);
  // All four have the same row, from the join itself, a view of it, the table filled from it and a
  // LEFT JOIN. The entry "TABLE t" is known by its first letter and run as a SELECT on t.
  for (const char* sql : {"SELECT * FROM p JOIN q USING (n)", "SELECT * FROM joined", "TABLE t",
                          "SELECT * FROM p x LEFT JOIN q y USING (n) WHERE id = 1"})
    EXPECT_EQ(rows(*sql == 'T' ? "SELECT * FROM t" : sql), "10 1 'a' 100; ") << sql;
  // m is shared by the last join and comes first. Then follow n, id and v of the first join, and
  // n, id and v of t.
  EXPECT_EQ(rows("SELECT * FROM p JOIN q USING (n) JOIN t USING (m)"), "100 10 1 'a' 10 1 'a'; ");
}

// SQLite itself deletes the rows of a table with it, and whatever refers to them.
TEST_F(Sql, DropsNoTableToWhichOthersRefer) {
  // With ON DELETE CASCADE each row deleted from p would take its parts along, so the row below
  // shows whether any was.
  ASSERT_EQ(run("CREATE TABLE parts (id integer, owner integer REFERENCES p ON DELETE CASCADE)"),
            0);
  ASSERT_EQ(run("INSERT INTO parts VALUES (7, 1)"), 0);
  EXPECT_NE(run("DROP TABLE p"), 0);
  // The call of the server that deletes tables has to refuse it like the SQL statement.
  EXPECT_NE(GX_table_delete(handle_, "p"), 0);
  EXPECT_EQ(rows("SELECT id, owner FROM parts"), "7 1; ");
  // The table that refers has to go first. After that nothing holds p any more.
  EXPECT_EQ(run("DROP TABLE parts"), 0);
  EXPECT_EQ(run("DROP TABLE p"), 0);
}

TEST_F(Sql, ChangesNothingThatItCantAnswer) {
  ASSERT_EQ(run("CREATE TABLE t (id integer, n integer, word varchar(20))"), 0);
  // Twice 2000000000 is above 2147483647, the greatest integer. '0' can be cast to a number and
  // 'abc' can't, so row 1 passes each condition that fails at row 2.
  ASSERT_EQ(run("INSERT INTO t VALUES (1, 2000000000, '0'), (2, 5, 'abc')"), 0);
  // The failure comes in the RETURNING or at a later row, when part of the work may be done.
  // rows() then gives a status without a semicolon.
  for (const char* sql :
       {"DELETE FROM t WHERE id = 1 RETURNING n * 2", "UPDATE t SET id = 9 RETURNING n * 2",
        "INSERT INTO t (id, n) VALUES (3, 2000000000) RETURNING n + n",
        "DELETE FROM t WHERE CAST(word AS integer) = 0",
        "UPDATE t SET n = 0 WHERE word::integer = 0",
        "WITH q AS (SELECT CAST(word AS integer) AS w FROM t) INSERT INTO t (id) SELECT w FROM q",
        "CREATE TABLE copy AS SELECT CAST(word AS integer) AS w FROM t",
        "CREATE TABLE copy AS SELECT n * 2 AS w FROM t"})
    EXPECT_EQ(rows(sql).find(';'), std::string::npos) << sql;
  // The values are those of the beginning, so neither a change nor a new row was left behind.
  EXPECT_EQ(rows("SELECT id, n FROM t ORDER BY id"), "1 2000000000; 2 5; ");
}

// What was prepared means the columns that there are when it runs.
TEST_F(Sql, FollowsTheTypesOfItsColumns) {
  ASSERT_EQ(run("CREATE TABLE t (day date)"), 0);
  GX_STREAM* prepared = nullptr;
  ASSERT_EQ(GX_stream_create(handle_, &prepared), 0);
  // Prepared once and executed three times, each time for another table t. At first its column is
  // a date.
  ASSERT_EQ(GX_stream_prepare_sql(prepared, "INSERT INTO t VALUES ('2020-02-29')"), 0);
  ASSERT_EQ(GX_stream_execute(prepared), 0);
  EXPECT_EQ(number("SELECT count(*) FROM t WHERE day = DATE '2020-02-29'"), 1);
  GX_CONNECTION* const other = new_connection();
  // The table is replaced once by the connection that prepared the statement and once by another,
  // from which the first hears nothing directly.
  for (GX_CONNECTION* const administrator : {handle_, other}) {
    for (const char* sql : {"DROP TABLE t", "CREATE TABLE t (day varchar(20))"})
      ASSERT_EQ(run(administrator, sql), 0);
    // The column is a varchar now, so the same literal has to be stored as the text that it is. If
    // it still went in as a date, the text read back could be another.
    EXPECT_EQ(GX_stream_execute(prepared), 0);
    EXPECT_EQ(rows("SELECT day FROM t"), "'2020-02-29'; ");
  }
  GX_stream_free(prepared);
  GX_connection_free(other);
}

// An index gives SQLite other words for the same columns.
TEST_F(Sql, GoesOnBesideANewIndex) {
  ASSERT_EQ(run("CREATE TABLE t (seen timestamp)"), 0);
  ASSERT_EQ(run("INSERT INTO t VALUES ('2021-05-05 12:00')"), 0);
  GX_STREAM* prepared = nullptr;
  ASSERT_EQ(GX_stream_create(handle_, &prepared), 0);
  // The statement is prepared before the index is made.
  ASSERT_EQ(GX_stream_prepare_sql(prepared, "SELECT seen FROM t ORDER BY seen"), 0);
  // Both the new index and its removal change how SQLite could answer the query. The prepared
  // statement has to run after either and still find the row.
  for (const char* sql : {"CREATE INDEX by_seen ON t (seen)", "DROP INDEX by_seen"}) {
    ASSERT_EQ(run(sql), 0);
    EXPECT_EQ(GX_stream_execute(prepared), 0) << sql;
    EXPECT_EQ(GX_stream_fetch(prepared), 0) << sql;
  }
  GX_stream_free(prepared);
}

TEST_F(Sql, WaitsForOthersBehindBegin) {
  ASSERT_EQ(run("CREATE TABLE q (n integer)"), 0);
  GX_CONNECTION* const other = new_connection();
  // The other connection now holds a change that it hasn't committed. In SQLite nobody else can
  // write as long as that lasts.
  for (const char* sql : {"BEGIN", "UPDATE p SET n = n + 1"}) ASSERT_EQ(run(other, sql), 0);
  // The COMMIT comes from a second thread after 200 milliseconds, while the first one is already
  // waiting.
  std::thread commits([&] {
    std::this_thread::sleep_for(std::chrono::milliseconds(200));
    EXPECT_EQ(run(other, "COMMIT"), 0);
  });
  ASSERT_EQ(run("BEGIN"), 0);
  // This table is another one than the changed p, but SQLite locks the whole file. The INSERT has
  // to wait for the COMMIT and may not fail.
  EXPECT_EQ(run("INSERT INTO q VALUES (1)"), 0);
  EXPECT_EQ(run("COMMIT"), 0);
  // The thread uses the other connection, so it has to end before that is freed.
  commits.join();
  GX_connection_free(other);
  // n was 10 and is 11, so the changes of both connections are there.
  EXPECT_EQ(rows("SELECT q.n, p.n FROM q, p WHERE p.id = 1"), "1 11; ");
}

// In SQLite they are texts.
TEST_F(Sql, KnowsAMomentOnceInAKey) {
  ASSERT_EQ(run("CREATE TABLE sensed (sensor integer, at timestamptz, n integer, PRIMARY KEY "
                "(sensor, at))"),
            0);
  const std::string again = " ON CONFLICT (sensor, at) DO UPDATE SET n = excluded.n";
  // 12:00 at +02 is 10:00 in UTC, and so are 10:00 at +00 and 11:00 at +01. These are three texts
  // but one key.
  ASSERT_EQ(run("INSERT INTO sensed VALUES (1, '2021-05-05 12:00+02', 1)"), 0);
  // The same moment in other words breaks the key. The next statement has the same conflict, but a
  // rule for it, and sets n to 3.
  EXPECT_NE(run("INSERT INTO sensed VALUES (1, '2021-05-05 10:00+00', 2)"), 0);
  EXPECT_EQ(run(("INSERT INTO sensed VALUES (1, '2021-05-05 11:00+01', 3)" + again).c_str()), 0);
  EXPECT_EQ(rows("SELECT n FROM sensed WHERE at = '2021-05-05 12:00+02'"), "3; ");
  ASSERT_EQ(run("CREATE TABLE notes (sensor integer, at timestamptz, FOREIGN KEY (sensor, at) "
                "REFERENCES sensed)"),
            0);
  // The reference has to be found by the moment as well: 05:00 at -05 is 10:00 in UTC and there,
  // 05:00 at -04 is 09:00 and not.
  EXPECT_EQ(run("INSERT INTO notes VALUES (1, '2021-05-05 05:00-05')"), 0);
  EXPECT_NE(run("INSERT INTO notes VALUES (1, '2021-05-05 05:00-04')"), 0);
  ASSERT_EQ(run("CREATE TABLE seen (at timestamptz)"), 0);
  // The same for an index that is made later and sorts downwards.
  ASSERT_EQ(run("CREATE UNIQUE INDEX once ON seen (at DESC)"), 0);
  ASSERT_EQ(run("INSERT INTO seen VALUES ('2021-05-05 12:00+02')"), 0);
  EXPECT_NE(run("INSERT INTO seen VALUES ('2021-05-05 10:00+00')"), 0);
}

// Tables hold what they give themselves as if somebody had written it.
TEST_F(Sql, FitsDefaultsAndComputedValues) {
  // The defaults stand in brackets, as expressions, and still have to be stored in the form of
  // their columns. 30 days after 2021-01-31 is 2021-03-02, as February has 28.
  ASSERT_EQ(run("CREATE TABLE t (day date DEFAULT ('2021-01-31') PRIMARY KEY, due date GENERATED "
                "ALWAYS AS (day + 30) STORED, told varchar(30) GENERATED ALWAYS AS "
                "(CAST(EXTRACT(YEAR FROM day) AS "
                "varchar(30))) STORED, k uuid DEFAULT ('aaaaaaaa-0000-4000-8000-000000000000'))"),
            0);
  ASSERT_EQ(run("INSERT INTO t DEFAULT VALUES"), 0);
  // The day is written out here and was a default before. Both have to be the same key for this to
  // be refused.
  EXPECT_NE(run("INSERT INTO t (day) VALUES ('2021-01-31')"), 0);
  EXPECT_EQ(rows("SELECT told FROM t WHERE due = '2021-03-02' AND k = "
                 "'aaaaaaaa-0000-4000-8000-000000000000'"),
            "'2021'; ");
  // Neither text can be a value of its column, and this is found when the table is made, not at
  // the first row that needs the default.
  for (const char* column : {"date DEFAULT ('soon')", "integer DEFAULT ('')"})
    EXPECT_NE(run(("CREATE TABLE bad (x " + std::string(column) + ")").c_str()), 0) << column;
  // SQLite itself lets nulls into a key of several columns. PostgreSQL doesn't, not even where a
  // reference would set one.
  ASSERT_EQ(run("CREATE TABLE shares (owner integer REFERENCES p ON DELETE SET NULL, lot integer, "
                "PRIMARY KEY (owner, lot))"),
            0);
  EXPECT_NE(run("INSERT INTO shares VALUES (NULL, 2)"), 0);
}

TEST_F(Sql, HasIndexesOfWhatIsComputed) {
  ASSERT_EQ(run("CREATE TABLE t (place varchar(9), seen timestamp)"), 0);
  // The index is unique for a name in small letters and a day, so neither capital letters nor the
  // hour make a new entry.
  ASSERT_EQ(run("CREATE UNIQUE INDEX once ON t (lower(place), CAST(seen AS date) DESC)"), 0);
  ASSERT_EQ(run("INSERT INTO t VALUES ('Bern', '2021-05-05 12:00')"), 0);
  // 'BERN' is the same name and 13:00 the same day, so this is refused. The next line has another
  // day and is taken.
  EXPECT_NE(run("INSERT INTO t VALUES ('BERN', '2021-05-05 13:00')"), 0);
  EXPECT_EQ(run("INSERT INTO t VALUES ('Bern', '2021-05-06 12:00')"), 0);
}

// Else a client would bind the wrong variables, or find "interval" to be a number.
TEST_F(Sql, DeclaresColumnsAsPostgresqlDoes) {
  ASSERT_EQ(run("CREATE TABLE t (id bigserial PRIMARY KEY, w float4, code char(3) UNIQUE, document "
                "json)"),
            0);
  // The id is left out and comes from its type. The document is a number in JSON, written with a
  // zero at its end.
  ASSERT_EQ(run("INSERT INTO t (w, code, document) VALUES (0.1, 'CH', '1.50')"), 0);
  // A char(3) doesn't count blanks at the end, so 'CH ' is 'CH' again and breaks the UNIQUE.
  EXPECT_NE(run("INSERT INTO t (code) VALUES ('CH ')"), 0);
  // The single precision value nearest to 0.1 isn't the double nearest to it, so the plain
  // comparison finds nothing.
  EXPECT_EQ(rows("SELECT id FROM t WHERE w = 0.1"), "");
  // A text takes the type of the column and is equal, and so is the number within the list. As a
  // text the value is the short '0.1', not the digits of a double.
  EXPECT_EQ(rows("SELECT id, w || '' FROM t WHERE w = '0.1' AND w IN (0.1, 7)"), "1 '0.1'; ");
  // The line break before IN is no different from a blank, and a CAST to real gives the same value
  // as the column has.
  constexpr char kSame[] = "SELECT id FROM t WHERE w\nIN (0.1, 7) AND w = CAST(0.1 AS real)";
  EXPECT_EQ(rows(kSame), "1; ");
  ASSERT_EQ(run((std::string("CREATE VIEW same AS ") + kSame).c_str()), 0);
  EXPECT_EQ(rows("SELECT id FROM same"), "1; ");
  // Other programs read it, too, and know no functions of the server's.
  if (kob::test::TestStore::is_sqlite())
    EXPECT_EQ(rows("SELECT count(*) FROM sqlite_schema WHERE name = 'same' AND sql LIKE '%kob_%'"),
              "0; ");
  ASSERT_EQ(GX_stream_prepare_sql(stream_, "SELECT id, w, document FROM t"), 0);
  // The id is declared with 64 bits and w with 32, as a client chooses its variables by these
  // types. The third column isn't looked at here.
  const int32_t kTypes[] = {GX_INT64_TYPE, GX_FLOAT32_TYPE};
  for (int16_t i = 0; i < 2; ++i) {
    GX_COLUMN_DEF_A column{};
    ASSERT_EQ(GX_stream_describe_column(stream_, static_cast<int16_t>(i + 1), &column), 0);
    EXPECT_EQ(column.kob_type, kTypes[i]) << i;
  }
  ASSERT_EQ(GX_stream_close(stream_, 1), 0);
  // The document keeps its text, '1.50'. Made into a number and back, it would lose the zero.
  EXPECT_EQ(rows("SELECT CAST(document AS varchar(9)) FROM t"), "'1.50'; ");
  // The rest is about types that SQLite would take without a word. The server has to refuse the
  // table instead.
  if (!kob::test::TestStore::is_sqlite()) return;
  for (const char* type :
       {"interval", "integer[]", "money", "bit(4)", "serial", "NUMBER(10,2)", "image", "whatever"})
    EXPECT_NE(run(("CREATE TABLE u (id integer, x " + std::string(type) + ")").c_str()), 0) << type;
}

}  // namespace
