// SQL as people write it has the same rows in every database.
#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "tests/support/store.h"

namespace {

class Sql : public kob::test::Store {
 protected:
  void SetUp() override {
    ASSERT_NO_FATAL_FAILURE(Store::SetUp());
    ASSERT_EQ(run("CREATE TABLE p (id integer PRIMARY KEY, n integer, v varchar(20))"), 0);
    ASSERT_EQ(run("INSERT INTO p VALUES (1, 10, 'a'), (2, 20, 'b'), (3, 30, 'c')"), 0);
  }
  // All rows that a statement gives: their numbers and texts, with blanks between the columns.
  std::string rows(const std::string& sql) {
    std::string all;
    int16_t columns = 0;
    int32_t status = GX_stream_prepare_sql(stream_, sql.c_str());
    if (!status) status = GX_stream_execute(stream_);
    GX_stream_num_result_columns(stream_, &columns);
    while (!status && !(status = GX_stream_fetch(stream_))) {
      for (int16_t i = 1; i <= columns; ++i) all += (i > 1 ? " " : "") + value(i);
      all += "; ";
    }
    EXPECT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
    return status == GXE_STREAM_FINISHED ? all : std::to_string(status);
  }

 private:
  std::string value(int16_t column) {
    GX_COLUMN_DEF_A type{};
    EXPECT_EQ(GX_stream_describe_column(stream_, column, &type), GXE_SUCCESS);
    char text[100];
    int64_t number = 0;
    const bool is_text = type.kob_type == GX_STRING_TYPE;
    const int32_t status = is_text ? GX_stream_get_string(stream_, column, text)
                                   : GX_stream_get_int64(stream_, column, &number);
    return status == GXE_NULL_VALUE ? "-"
           : status                 ? "status " + std::to_string(status)
           : is_text                ? "'" + std::string(text) + "'"
                                    : std::to_string(number);
  }
};

// Whatever a sub-select asks of the table, it has the rows as they were before the statement.
TEST_F(Sql, ChangesAllRowsAtOnce) {
  ASSERT_EQ(run("CREATE VIEW shown AS SELECT id AS i, n AS m FROM p"), 0);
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
  for (const auto& [update, expected] : kUpdates) {
    EXPECT_EQ(run(update), 0) << update;
    EXPECT_EQ(rows("SELECT n, v FROM p ORDER BY id"), expected) << update;
    ASSERT_EQ(run("DELETE FROM p"), 0);
    ASSERT_EQ(run("INSERT INTO p VALUES (1, 10, 'a'), (2, 20, 'b'), (3, 30, 'c')"), 0);
  }
}

TEST_F(Sql, ChangesAllRowsAtOnceWithoutRowIds) {
  const std::string rowid = kob::test::TestStore::is_sqlite() ? " WITHOUT ROWID" : "";
  ASSERT_EQ(run(("CREATE TABLE k (a varchar(9), b integer, n integer, PRIMARY KEY (a, b))" + rowid)
                    .c_str()),
            0);
  ASSERT_EQ(run("INSERT INTO k VALUES ('x', 1, 1), ('x', 2, 2), ('y', 1, 3)"), 0);
  ASSERT_EQ(run("UPDATE k SET n = (SELECT max(o.n) FROM k o WHERE o.n < k.n)"), 0);
  EXPECT_EQ(rows("SELECT a, b, n FROM k ORDER BY a, b"), "'x' 1 -; 'x' 2 1; 'y' 1 2; ");
}

// Also where an index of the table answers for a sub-select.
TEST_F(Sql, DeletesAllRowsAtOnce) {
  ASSERT_EQ(run("CREATE TABLE parts (id integer, parent integer, CONSTRAINT k PRIMARY KEY (id))"),
            0);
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
    rows("DELETE FROM parts WHERE " + std::string(condition));
    EXPECT_EQ(rows("SELECT id FROM parts ORDER BY id"), expected) << condition;
    ASSERT_EQ(run("DELETE FROM parts"), 0);
  }
}

// SQLite asks what stands there when it has changed rows.
TEST_F(Sql, AsksForFormerRowsBehindConflictsAndReturning) {
  ASSERT_EQ(run("CREATE VIEW shown AS SELECT id AS i, n AS m FROM p"), 0);
  const std::string next =
      "INSERT INTO p (id, n) SELECT id + 1, 5 FROM p WHERE id > 0 ON CONFLICT "
      "(id) DO UPDATE SET ";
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
    if (returned)
      EXPECT_EQ(rows(change), returned) << change;
    else
      EXPECT_EQ(run(change.c_str()), 0) << change;
    EXPECT_EQ(rows("SELECT n, v FROM p ORDER BY id"), expected) << change;
    ASSERT_EQ(run("DELETE FROM p"), 0);
    ASSERT_EQ(run("INSERT INTO p VALUES (1, 10, 'a'), (2, 20, 'b'), (3, 30, 'c')"), 0);
  }
}

TEST_F(Sql, WritesTheSameBesideFormerRows) {
  ASSERT_EQ(run("CREATE TABLE d (id integer PRIMARY KEY, day date, code varchar(9), gid uuid)"), 0);
  const std::string count = " RETURNING (SELECT count(*) FROM d)";
  const std::string gid = "'72e63ac7-a953-4322-8f70-d5dc2e675fc7'";
  EXPECT_EQ(rows("INSERT INTO d VALUES (1, '2021-01-31', '01067', " + gid +
                 "), (2, DATE '2021-01-30' + 1, '1e3', CAST(" + gid + " AS uuid))" + count),
            "0; 0; ");
  EXPECT_EQ(rows("SELECT id, code FROM d WHERE day = '2021-01-31' AND gid = " + gid),
            "1 '01067'; 2 '1e3'; ");
  EXPECT_NE(run(("INSERT INTO d (id, day) VALUES (3, '31.01.x'), (4, NULL)" + count).c_str()), 0);

  char day[] = "2021-02-03", code[] = "007";
  uint16_t present = GX_VALUE_PRESENT;
  ASSERT_EQ(GX_stream_set_dynamic_bind(stream_, 1, GX_STRING_TYPE, 11, day, &present), 0);
  ASSERT_EQ(GX_stream_set_dynamic_bind(stream_, 2, GX_STRING_TYPE, 4, code, &present), 0);
  ASSERT_EQ(
      run(("INSERT INTO d (id, day, code) VALUES (5, ?, ?), (6, NULL, NULL)" + count).c_str()), 0);
  EXPECT_EQ(rows("SELECT id, code FROM d WHERE day > DATE '2021-02-02'"), "5 '007'; ");
}

// The columns of a "*" go through the same gate as those that are named.
TEST_F(Sql, WritesWhatAStarGives) {
  const std::string columns =
      " (id integer, day date, seen timestamp, heard timestamptz, n integer, d double precision, "
      "v varchar(60), gid uuid)";
  ASSERT_EQ(run(("CREATE TABLE s" + columns).c_str()), 0);
  ASSERT_EQ(run(("CREATE TABLE t" + columns).c_str()), 0);
  ASSERT_EQ(
      run("INSERT INTO s VALUES (1, '2021-01-02', '2021-01-02 20:00:00', "
          "'2021-01-02 23:30:00+01:00', 5, 2.5, 'x', '72e63ac7-a953-4322-8f70-d5dc2e675fc7')"),
      0);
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
    const std::string insert = "INSERT INTO t (id, " + std::string(column) +
                               ") SELECT * FROM (SELECT 1, " + given + " FROM s) q";
    EXPECT_EQ(run(insert.c_str()) == 0, found != nullptr) << insert;
    if (found) EXPECT_EQ(rows("SELECT id FROM t WHERE " + std::string(found)), "1; ") << insert;
    ASSERT_EQ(run("DELETE FROM t"), 0);
  }
  EXPECT_EQ(run("INSERT INTO t SELECT * FROM s"), 0);
  EXPECT_EQ(rows("SELECT t.n FROM t JOIN s USING (id, day, seen, heard, gid)"), "5; ");
}

// A marker keeps its value, however often the server repeats what it stands in.
TEST_F(Sql, ChangesAllRowsByMarkers) {
  int32_t values[] = {4, 100};
  uint16_t present = GX_VALUE_PRESENT;
  for (int16_t i = 0; i < 2; ++i)
    ASSERT_EQ(GX_stream_set_dynamic_bind(stream_, static_cast<int16_t>(i + 1), GX_INT32_TYPE, 4,
                                         &values[i], &present),
              0);
  ASSERT_EQ(
      run("UPDATE p SET (n, v) = (SELECT o.n, o.v FROM p o WHERE o.id = ? - p.id), id = id + ?"),
      0);
  EXPECT_EQ(rows("SELECT id, n, v FROM p ORDER BY id"), "101 30 'c'; 102 20 'b'; 103 10 'a'; ");
}

TEST_F(Sql, NamesTheTableThatItChanges) {
  ASSERT_EQ(run("UPDATE p changed SET v = 'x' WHERE changed.id = 1"), 0);
  ASSERT_EQ(run("DELETE FROM p \"the old\" WHERE \"the old\".n = 20"), 0);
  ASSERT_EQ(run("WITH x AS (SELECT 3 AS id) DELETE FROM p q WHERE q.id IN (SELECT id FROM x)"), 0);
  EXPECT_EQ(rows("SELECT id, v FROM p"), "1 'x'; ");
  EXPECT_EQ(rows("UPDATE p q SET n = n + 1 RETURNING q.id, q.n + 1"), "1 12; ");
  EXPECT_EQ(rows("INSERT INTO p AS \"new\" (id, n) VALUES (5, 1) RETURNING \"new\".id"), "5; ");
  EXPECT_EQ(rows("DELETE FROM p AS q WHERE q.id = 5 RETURNING coalesce(q.v, 'none')"), "'none'; ");
}

// A number that comes through a table expression is still one.
TEST_F(Sql, HasNumbersFromTableExpressions) {
  EXPECT_EQ(
      rows("WITH RECURSIVE f (a, b) AS (SELECT 0, 1 UNION ALL SELECT b, a + b FROM f WHERE b < "
           "9) SELECT a FROM f"),
      "0; 1; 1; 2; 3; 5; 8; ");
  EXPECT_EQ(rows("SELECT column1, column2 FROM (VALUES (1, 'a'), (2, 'b')) AS v ORDER BY 1"),
            "1 'a'; 2 'b'; ");
  EXPECT_EQ(
      rows("SELECT id, a.n, b.n FROM p a FULL JOIN (SELECT id + 1 AS id, n FROM p) b USING (id) "
           "ORDER BY id"),
      "1 10 -; 2 20 10; 3 30 20; 4 - 30; ");
}

// As programs bind what people have typed into a form. To SQLite itself any text is greater.
TEST_F(Sql, ComparesWhatItComputesWithTextsOfNumbers) {
  for (const char* condition :
       {"n + 0 = '20'", "abs(n) BETWEEN '15' AND '25'", "coalesce(n, 0) IN ('20', '7')",
        "(SELECT max(n) FROM p) = '30' AND id = 2", "CASE n + 0 WHEN '20' THEN 1 ELSE 0 END = 1"})
    EXPECT_EQ(rows("SELECT id FROM p WHERE " + std::string(condition)), "2; ") << condition;
  EXPECT_EQ(rows("SELECT id FROM (SELECT id, n + 1 AS m FROM p) x WHERE m = '21'"), "2; ");
  EXPECT_EQ(rows("SELECT n FROM p GROUP BY n HAVING count(*) > '1'"), "");
  EXPECT_EQ(rows("SELECT nullif(n, '20'), coalesce(nullif(n, 30), '7') FROM p ORDER BY id"),
            "10 10; - 20; 30 7; ");
  EXPECT_EQ(run("UPDATE p SET v = 12345678901234567890 WHERE id = 3"), 0);
  EXPECT_EQ(rows("SELECT v FROM p WHERE id = 3"), "'12345678901234567890'; ");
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
  EXPECT_EQ(run("DELETE FROM p WHERE abs(n) < ?"), GXE_SUCCESS);
  EXPECT_EQ(number("SELECT count(*) FROM p"), 3);
}

// SQLite makes a number of whatever type it doesn't know.
TEST_F(Sql, CastsTextsToDocuments) {
  for (const char* type : {"json", "JSONB"})
    EXPECT_EQ(rows("SELECT CAST('{\"a\": \"b\"}' AS " + std::string(type) + ") ->> 'a'"), "'b'; ")
        << type;
}

}  // namespace
