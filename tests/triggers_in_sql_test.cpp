// What triggers write is the same in every database, whoever runs them.
#include <gtest/gtest.h>
#include <sqlite3.h>

#include <string>

#include "tests/support/store.h"

namespace {

using kob::test::TestStore;

// A test makes its own log table, puts trigger "a" on visits with with_trigger, inserts a visit
// and counts rows of log. The bodies read sizes, or write what NEW holds, into columns of other
// types, so the conversion of values is what is tested.
class TriggersInSql : public kob::test::Store {
 protected:
  void SetUp() override {
    ASSERT_NO_FATAL_FAILURE(Store::SetUp());
    ASSERT_EQ(run("CREATE TABLE visits (id integer, seen timestamp, paid numeric(8,2))"), 0);
    ASSERT_EQ(run("CREATE TABLE sizes (w double precision, seen timestamp)"), 0);
    // 2.4 and 2.3 both round to 2 but are different numbers, and 7.5 lies on a half. The row
    // without a time tells a count of rows apart from a count of days.
    ASSERT_EQ(run("INSERT INTO sizes VALUES (2.4, '2021-02-03 12:00:00'), (2.3, '2021-02-03 "
                  "13:00:00'), (7.5, NULL)"),
              0);
  }
  // The body comes without its last semicolon, which is added here. SQLite keeps the statements in
  // the trigger itself. PostgreSQL needs a function for them, which is replaced at each call, so
  // the helper can be used again after drop_trigger.
  int32_t with_trigger(const std::string& body) {
    if (TestStore::is_sqlite())
      return run(
          ("CREATE TRIGGER a AFTER INSERT ON visits FOR EACH ROW BEGIN " + body + "; END").c_str());
    const int32_t status = run(
        ("CREATE OR REPLACE FUNCTION write_log() RETURNS trigger LANGUAGE plpgsql AS $$ BEGIN " +
         body + "; RETURN NEW; END $$")
            .c_str());
    // A body that PostgreSQL refuses gives its status back, and no trigger is made that would call
    // an older write_log.
    return status ? status
                  : run("CREATE TRIGGER a AFTER INSERT ON visits FOR EACH ROW EXECUTE FUNCTION "
                        "write_log()");
  }
  void drop_trigger() {
    // In PostgreSQL the name of a trigger belongs to its table, in SQLite to the database. The
    // function stays behind there.
    EXPECT_EQ(run(TestStore::is_sqlite() ? "DROP TRIGGER a" : "DROP TRIGGER a ON visits"), 0);
  }
  int64_t rows(const std::string& condition) {
    return number("SELECT count(*) FROM log WHERE " + condition);
  }
  // By another program, which has none of the server's functions.
  int insert_by_others(const char* sql) {
    // PostgreSQL runs triggers in the server, whoever sends the insert, so the usual connection
    // will do. For SQLite the same file is opened with the bare library, and the result is
    // SQLite's own code; 0 is success in both.
    if (!TestStore::is_sqlite()) return run(sql);
    sqlite3* database = nullptr;
    EXPECT_EQ(sqlite3_open(path_.c_str(), &database), SQLITE_OK);
    const int code = sqlite3_exec(database, sql, nullptr, nullptr, nullptr);
    sqlite3_close(database);
    return code;
  }
};

// The values fit their columns when it is clear which rows there are.
TEST_F(TriggersInSql, CountAndChooseRowsFirst) {
  ASSERT_EQ(run("CREATE TABLE log (n integer, day date, told varchar(30))"), 0);
  // Rounding must come last. DISTINCT sees 2.4 and 2.3 and leaves two rows with 2; rounded first,
  // they would be one. UNION keeps 2.4, 2.3 and 2.1 as three. The sum is 12.2 in three rows, so
  // 12. The steps between the sorted widths are NULL, 0.1 and 5.1, which gives 0 and 5 and one row
  // that does not match.
  const struct {
    const char *body, *condition;
    int rows;
  } kCases[] = {
      {"INSERT INTO log (n) SELECT count(*) + 1 FROM sizes", "n = 4", 1},
      {"INSERT INTO log (n) SELECT sum(id) FROM visits", "n = 1", 1},
      {"INSERT INTO log (n) SELECT sum(w) OVER () FROM sizes", "n = 12", 3},
      {"INSERT INTO log (n) SELECT w - lag(w) OVER (ORDER BY w) FROM sizes", "n IN (0, 5)", 2},
      {"INSERT INTO log (n) SELECT DISTINCT w FROM sizes WHERE w < 3", "n = 2", 2},
      {"INSERT INTO log (n) SELECT w FROM sizes WHERE w < 3 UNION SELECT 2.1", "n = 2", 3},
      {"INSERT INTO log (n, day) SELECT * FROM sizes", "n = 2 AND day = '2021-02-03'", 2},
      {"INSERT INTO log (day, told) SELECT s.seen, s.* FROM (SELECT seen FROM sizes) s",
       "day = '2021-02-03' AND told LIKE '2021-02-03 1_:00:00'", 2},
      {"INSERT INTO log (n, day) VALUES (NEW.paid, NEW.seen), (NEW.id, '2021-05-06')",
       "day = '2021-05-06' AND n IN (13, 1)", 2},
      {"INSERT INTO log (n) VALUES (1); UPDATE log SET (n, day) = (SELECT count(*), max(seen) FROM "
       "sizes), told = NEW.paid",
       "n = 3 AND day = '2021-02-03' AND told = '12.50'", 1},
  };
  for (const auto& [body, condition, num_rows] : kCases) {
    ASSERT_EQ(with_trigger(body), 0) << body;
    // As a numeric, 12.5 is rounded up to 13 for an integer column, and as a text it keeps both
    // decimals of its type: 12.50.
    ASSERT_EQ(run("INSERT INTO visits VALUES (1, '2021-05-06 07:08:09', 12.5)"), 0) << body;
    EXPECT_EQ(rows(condition), num_rows) << body;
    ASSERT_EQ(run("DELETE FROM log"), 0);
    // The visit is kept as the store has written it, so the other program inserts the same stored
    // values and not literals of its own.
    ASSERT_EQ(run("CREATE TABLE held AS SELECT * FROM visits"), 0);
    // With the first visit still there, sum(id) would be 2 in the second run and not 1.
    ASSERT_EQ(run("DELETE FROM visits"), 0);
    EXPECT_EQ(insert_by_others("INSERT INTO visits SELECT * FROM held"), 0) << body;
    EXPECT_EQ(rows(condition), num_rows) << body;
    // The next case counts from empty tables and makes held again, which fails if it is still
    // there.
    for (const char* sql : {"DELETE FROM log", "DELETE FROM visits", "DROP TABLE held"})
      ASSERT_EQ(run(sql), 0) << sql;
    drop_trigger();
  }
}

// 2.5 is rounded by its type.
TEST_F(TriggersInSql, RoundAsTheDatabaseDoes) {
  ASSERT_EQ(run("CREATE TABLE log (n integer, m integer)"), 0);
  // 7.5 - 5 is exactly 2.5 as a double and goes to the even 2, while the numeric 2.5 of NEW.paid
  // goes away from zero to 3. The condition w > 7 leaves one row of sizes.
  ASSERT_EQ(with_trigger("INSERT INTO log SELECT w - 5, NEW.paid FROM sizes WHERE w > 7"), 0);
  ASSERT_EQ(run("INSERT INTO visits VALUES (1, NULL, 2.5)"), 0);
  EXPECT_EQ(rows("n = 2 AND m = 3"), 1);
}

// A table for the log of each year, which may be another one.
TEST_F(TriggersInSql, FollowTheTablesThatTheyWrite) {
  // There is no log yet when the trigger is made. It names no columns, so each log below has
  // three, in this order.
  ASSERT_EQ(with_trigger("INSERT INTO log VALUES (NEW.paid, NEW.seen, '2021-12-31')"), 0);
  // The first two are alike on purpose of the loop: a table that is dropped and made again with
  // the same columns has to work too. After that 12.34 becomes 12.3 or the text '12.34', by the
  // column it meets.
  const struct {
    const char *columns, *condition;
  } kLogs[] = {
      {"n integer, seen date, due date", "n = 12 AND seen = '2021-05-06' AND due = '2021-12-31'"},
      {"n integer, seen date, due date", "n = 12 AND seen = '2021-05-06' AND due = '2021-12-31'"},
      {"n numeric(8,1), seen timestamp, due varchar(20)",
       "n = 12.3 AND seen = '2021-05-06 07:08:09' AND due = '2021-12-31'"},
      {"n varchar(20), seen varchar(30), due timestamp",
       "n = '12.34' AND seen = '2021-05-06 07:08:09' AND due = '2021-12-31'"},
  };
  const char* const insert = "INSERT INTO visits VALUES (1, '2021-05-06 07:08:09', 12.34)";
  for (const auto& [columns, condition] : kLogs) {
    // Each log is made once under its name and once under another one that is then changed, since
    // both ways bring a new table under the name the trigger uses.
    for (const char* create : {"CREATE TABLE log (", "CREATE TABLE new_log ("}) {
      ASSERT_EQ(run((create + std::string(columns) + ")").c_str()), 0);
      if (std::string(create).find("new") != std::string::npos) {
        ASSERT_EQ(run("ALTER TABLE new_log RENAME TO log"), 0);
      }
      EXPECT_EQ(run(insert), 0) << columns;
      EXPECT_EQ(rows(condition), 1) << columns;
      // The trigger stays on visits and has no table to write to until the next round.
      ASSERT_EQ(run("DROP TABLE log"), 0);
    }
  }
}

// The trigger is made for an integer and a date, which would store 12 and a bare day. After the
// changes the same trigger has to store 12.34 and the time of day.
TEST_F(TriggersInSql, FollowColumnsThatAreMadeAnew) {
  ASSERT_EQ(run("CREATE TABLE log (id integer, n integer, seen date)"), 0);
  ASSERT_EQ(with_trigger("INSERT INTO log (id, n, seen) VALUES (NEW.id, NEW.paid, NEW.seen)"), 0);
  // Between a DROP and its ADD the trigger names a column that is missing, and the ALTER must
  // succeed all the same. The new columns also stand in another place, which the list of names in
  // the INSERT makes up for.
  for (const char* sql :
       {"ALTER TABLE log DROP COLUMN n", "ALTER TABLE log ADD COLUMN n numeric(8,2)",
        "ALTER TABLE log DROP COLUMN seen", "ALTER TABLE log ADD COLUMN seen timestamp",
        "INSERT INTO visits VALUES (1, '2021-05-06 07:08:09', 12.34)"})
    EXPECT_EQ(run(sql), 0) << sql;
  EXPECT_EQ(rows("id = 1 AND n = 12.34 AND seen = '2021-05-06 07:08:09'"), 1);
}

// Texts of dates are compared with other words than dates.
TEST_F(TriggersInSql, FollowTheTablesThatTheyRead) {
  ASSERT_EQ(run("CREATE TABLE log (id integer, due varchar(20))"), 0);
  ASSERT_EQ(run("INSERT INTO log VALUES (1, '2021-05-01'), (2, '2021-05-09')"), 0);
  ASSERT_EQ(with_trigger("DELETE FROM log WHERE due < '2021-05-05'"), 0);
  // The rows move to a table where due is a date, and this takes over the name. The trigger was
  // made while due was a text and is not made again.
  for (const char* sql :
       {"CREATE TABLE new_log (id integer, due date)",
        "INSERT INTO new_log SELECT id, CAST(due AS date) FROM log", "DROP TABLE log",
        "ALTER TABLE new_log RENAME TO log", "INSERT INTO visits VALUES (1, NULL, 12.34)"})
    ASSERT_EQ(run(sql), 0) << sql;
  // The trigger deletes the first of May, which is before the fifth, and leaves the ninth.
  EXPECT_EQ(rows("id = 2"), 1);
  EXPECT_EQ(rows("id = 1"), 0);
}

TEST_F(TriggersInSql, StayTheSameThroughManyChanges) {
  ASSERT_EQ(run("CREATE TABLE log (id integer, total numeric(12,2), paid char(4))"), 0);
  ASSERT_EQ(run("INSERT INTO log VALUES (1, 1, NULL)"), 0);
  // 1 + 0.25 / 3 is 1.0833, stored as 1.08 in two decimals. '0.25' fills the four characters
  // exactly.
  ASSERT_EQ(with_trigger("UPDATE log SET total = total + NEW.paid / 3, "
                         "paid = CAST(NEW.paid AS char(4))"),
            0);
  for (int i = 0; i < 30; ++i)
    ASSERT_EQ(run(("ALTER TABLE log ADD COLUMN c" + std::to_string(i) + " text").c_str()), 0);
  // The stored text of the trigger must not grow with each of the thirty changes.
  if (TestStore::is_sqlite())
    EXPECT_LT(number("SELECT length(sql) FROM sqlite_schema WHERE name = 'a'"), 1000);
  ASSERT_EQ(run("INSERT INTO visits VALUES (1, NULL, 0.25)"), 0);
  EXPECT_EQ(rows("total = 1.08 AND paid = '0.25'"), 1);
}

// PostgreSQL tells it when the trigger runs.
TEST_F(TriggersInSql, RefuseTablesThatTheyCannotWrite) {
  KOB_ONLY_SQLITE("PostgreSQL looks at a trigger when it runs");
  ASSERT_EQ(with_trigger("INSERT INTO log VALUES (NEW.seen)"), 0);
  // The trigger would put a time into an integer column, so the table is refused. Nothing of it
  // may remain, as the next line makes one of the same name.
  EXPECT_NE(run("CREATE TABLE log (seen integer)"), 0);
  EXPECT_EQ(run("CREATE TABLE log (seen date)"), 0);
  EXPECT_EQ(run("INSERT INTO visits VALUES (1, '2021-05-06 07:08:09', 12.34)"), 0);
  EXPECT_EQ(rows("seen = '2021-05-06'"), 1);
}

// SQLite looks at all triggers before it renames anything.
TEST_F(TriggersInSql, StayAsTheyAreWithoutTheirTable) {
  ASSERT_EQ(run("CREATE TABLE log (seen timestamptz)"), 0);
  ASSERT_EQ(with_trigger("INSERT INTO log VALUES (NEW.seen)"), 0);
  // Both renames come while log is missing. Then it is made again, and the trigger has to write to
  // it as before.
  for (const char* sql :
       {"DROP TABLE log", "ALTER TABLE sizes RENAME TO widths",
        "ALTER TABLE visits RENAME COLUMN paid TO cost", "CREATE TABLE log (seen timestamptz)",
        "INSERT INTO visits VALUES (1, '2021-05-06 07:08:09', 12.34)"})
    EXPECT_EQ(run(sql), 0) << sql;
  EXPECT_EQ(rows("seen = '2021-05-06 07:08:09'"), 1);
}

// What a session has for itself is gone when it ends.
TEST_F(TriggersInSql, MeanTheTablesOfTheStore) {
  KOB_ONLY_SQLITE("PostgreSQL looks for the table when the trigger runs");
  ASSERT_EQ(run("CREATE TABLE log (id integer, day varchar(30))"), 0);
  // In this session the bare name log now means the temporary table. Its day has another type, so
  // a trigger fitted to it would also write another text.
  ASSERT_EQ(run("CREATE TEMP TABLE log (id integer, day timestamp)"), 0);
  for (const std::string table : {"visits", "main.visits"}) {
    ASSERT_EQ(run(("CREATE TRIGGER a AFTER INSERT ON " + table +
                   " BEGIN INSERT INTO log VALUES (new.id, new.seen); END")
                      .c_str()),
              0);
    ASSERT_EQ(run("INSERT INTO visits (id, seen) VALUES (1, '2021-02-03')"), 0);
    EXPECT_EQ(number("SELECT count(*) FROM main.log WHERE day = '2021-02-03 00:00:00'"), 1)
        << table;
    // Without "main." this would empty the temporary table, and the second round would count two
    // rows.
    ASSERT_EQ(run("DELETE FROM main.log"), 0);
    drop_trigger();
  }
}

}  // namespace
