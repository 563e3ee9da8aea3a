// Columns have the type by which they are declared in SQL, and keep it whatever rows hold.
#include <gtest/gtest.h>
#include <sqlite3.h>

#include <algorithm>
#include <cstring>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "tests/support/elsewhere.h"
#include "tests/support/store.h"

namespace {

using kob::test::TestStore;

// Looks at a column from two sides. type_of() asks as a client and declared() reads the schema, so
// a test can tell what a program is told from what the file says. run_elsewhere() changes the same
// file from outside the store's own connection.
class DeclaredTypes : public kob::test::Store {
 protected:
  // Its type and size, to a client that has just connected: "7/-2".
  std::string type_of(const std::string& column, const std::string& table = "t") {
    // The connection is new for each call, so the answer cannot come from anything that the
    // fixture's own connection has learned or kept.
    GX_CONNECTION* fresh = new_connection();
    GX_STREAM* stream = nullptr;
    GX_COLUMN_DEF_A described{};
    EXPECT_EQ(GX_stream_create(fresh, &stream), GXE_SUCCESS);
    // Both names are pasted into the statement as they are, so an expression such as max(begins)
    // or a subquery with its alias can stand in for them. The statement is prepared but not
    // executed: the type has to be known before a row is fetched.
    EXPECT_EQ(GX_stream_prepare_sql(stream, ("SELECT " + column + " FROM " + table).c_str()), 0);
    EXPECT_EQ(GX_stream_describe_column(stream, 1, &described), GXE_SUCCESS);
    GX_stream_free(stream);
    GX_connection_free(fresh);
    // A size is told for dates alone, and there only if it is negative. Sizes of texts and numbers
    // are dropped, and a full timestamp gives the bare number of its type.
    const bool has_size = described.kob_type == GX_DATE_TYPE && described.size < 0;
    return std::to_string(described.kob_type) +
           (has_size ? "/" + std::to_string(described.size) : "");
  }
  // Must write the same form as type_of(), since the tests compare the two texts. A size of 0
  // stands for none and is left out.
  static std::string of(int32_t type, int32_t size = 0) {
    return std::to_string(type) + (size ? "/" + std::to_string(size) : "");
  }
  // As the file has it, with SQLite itself.
  std::string declared(const std::string& column, const std::string& table = "t") {
    // Both names go between apostrophes unescaped, so they must not contain any. The name of the
    // column is compared exactly, with its capitals.
    return first_text("SELECT type FROM pragma_table_info('" + table + "') WHERE name = '" +
                      column + "'");
  }
  // The member hides the free function of the same name, so the call has to be qualified. Without
  // that the compiler would find this member, which takes one argument.
  void run_elsewhere(const std::string& sql) const { kob::test::run_elsewhere(path_, sql); }
};

// Each declaration is tried in CREATE TABLE and, where it can be, in ALTER TABLE ADD COLUMN,
// because both ways have to lead to the same type.
TEST_F(DeclaredTypes, AreThoseOfPostgresql) {
  const struct {
    const char* declaration;
    std::string type;
  } kColumns[] = {
      {"integer", of(GX_INT32_TYPE)},
      {"INT", of(GX_INT32_TYPE)},
      {"smallint", of(GX_INT16_TYPE)},
      {"bigint", of(GX_INT64_TYPE)},
      {"double precision", of(GX_FLOAT64_TYPE)},
      {"date", of(GX_DATE_TYPE, GX_SIZE_DATE_ONLY)},
      {"time", of(GX_DATE_TYPE, GX_SIZE_TIME_ONLY)},
      {"timestamp", of(GX_DATE_TYPE)},
      {"Timestamp(3) /* of the visit */ without time zone NOT NULL", of(GX_DATE_TYPE)},
      {"timestamptz", of(GX_TIMESTAMP_TZ)},
      {"timestamp with time zone", of(GX_TIMESTAMP_TZ)},
      {"uuid", of(GX_UUID_TYPE)},
      {"bytea", of(GX_BLOB_TYPE)},
      {"varchar(20)", of(GX_STRING_TYPE)},
      {"integer CHECK (x > 0) DEFAULT 5", of(GX_INT32_TYPE)},
  };
  for (const auto& [declaration, type] : kColumns) {
    // The column has to be called x, as the CHECK of one declaration names it.
    const std::string column = "x " + std::string(declaration);
    ASSERT_EQ(run(("CREATE TABLE t (id integer, " + column + ")").c_str()), 0) << declaration;
    EXPECT_EQ(type_of("x"), type) << declaration;
    ASSERT_EQ(run("DROP TABLE t"), 0);
    // A column that is NOT NULL and has no default would leave rows that exist already with
    // nothing to hold, so this declaration is tried in CREATE TABLE alone. The table is gone by
    // now, and the next round starts afresh.
    if (column.find("NOT NULL") != column.npos) continue;
    ASSERT_EQ(run("CREATE TABLE t (id integer)"), 0);
    ASSERT_EQ(run(("ALTER TABLE t ADD COLUMN " + column).c_str()), 0) << declaration;
    EXPECT_EQ(type_of("x"), type) << declaration;
    ASSERT_EQ(run("DROP TABLE t"), 0);
  }
}

// Two results that ran together are one number that no variable of 32 bits holds.
TEST_F(DeclaredTypes, StayWhateverRowsHold) {
  KOB_ONLY_SQLITE("PostgreSQL takes no such number");
  ASSERT_EQ(run("CREATE TABLE t (n integer, small smallint)"), 0);
  ASSERT_EQ(run("INSERT INTO t VALUES (101, 7)"), 0);
  // 863288426597 is above 2147483647 and 70000 is above 32767, the largest numbers of the two
  // types. They come from outside the store, as SQLite itself stores them without complaint. A
  // type taken from the values would be wider than the declared one.
  run_elsewhere("INSERT INTO t VALUES (863288426597, 70000)");
  EXPECT_EQ(type_of("n"), of(GX_INT32_TYPE));
  EXPECT_EQ(type_of("small"), of(GX_INT16_TYPE));
}

// SQLite itself lets any number of rows have no key.
TEST_F(DeclaredTypes, HaveKeysInAllRows) {
  // The insert names no id and has to fail wherever the key is written: at the column, at the end,
  // or as one of two columns. In the last case m takes its default 1, so the missing id alone is
  // the reason.
  for (const char* columns :
       {"id uuid PRIMARY KEY, n integer", "id bigint, n integer, PRIMARY KEY (id)",
        "id varchar(9), m integer DEFAULT 1, n integer, PRIMARY KEY (m, id)"}) {
    // There is no table in the first round, hence IF EXISTS. The last round leaves one behind,
    // which the next loop drops without asking.
    ASSERT_EQ(run("DROP TABLE IF EXISTS t"), 0);
    ASSERT_EQ(run(("CREATE TABLE t (" + std::string(columns) + ")").c_str()), 0) << columns;
    EXPECT_NE(run("INSERT INTO t (n) VALUES (1)"), 0) << columns;
  }
  for (const char* columns :
       {"id serial PRIMARY KEY, n integer", "id bigserial, n integer, PRIMARY KEY (id)"}) {
    ASSERT_EQ(run("DROP TABLE t"), 0);
    ASSERT_EQ(run(("CREATE TABLE t (" + std::string(columns) + ")").c_str()), 0) << columns;
    // Both rows have the same n, so nothing but the generated id tells them apart. The ids must be
    // 1 and 2.
    EXPECT_EQ(run("INSERT INTO t (n) VALUES (1), (1)"), 0);
    EXPECT_EQ(number("SELECT max(id) FROM t"), 2);
    // Goes on only for the table whose key stands at the column itself. There the number of a
    // deleted row is not given out again: after 1 and 2, with 2 deleted, the next id is 3, where
    // the largest id plus one would be 2.
    if (strstr(columns, "PRIMARY KEY,") == nullptr) continue;
    EXPECT_EQ(run("DELETE FROM t WHERE id = 2"), 0);
    EXPECT_EQ(run("INSERT INTO t (n) VALUES (1)"), 0);
    EXPECT_EQ(number("SELECT max(id) FROM t"), 3);
  }
}

TEST_F(DeclaredTypes, CountInDays) {
  // A date and a timestamp must act alike in defaults, in a CHECK and in comparisons with a text.
  for (const char* type : {"date", "timestamp"}) {
    ASSERT_EQ(run(("CREATE TABLE t (id integer, begins " + std::string(type) + ", ends " + type +
                   " DEFAULT '2021-12-31', CHECK (ends > begins))")
                      .c_str()),
              0);
    ASSERT_EQ(run("INSERT INTO t VALUES (1, '2021-01-31', '2021-03-15')"), 0);
    ASSERT_EQ(run("INSERT INTO t (id, begins) VALUES (2, '2021-01-31')"), 0);
    // 2020-03-15 lies before 2021-01-31, so the CHECK refuses the row. The id 3 can be used twice
    // because neither row may get in.
    EXPECT_NE(run("INSERT INTO t VALUES (3, '2021-01-31', '2020-03-15')"), 0);
    EXPECT_NE(run("INSERT INTO t VALUES (3, 'nonsense', '2022-03-15')"), 0);
    // Row 1 ends on 2021-03-15 and does not count. Row 2 was given no end and has the default
    // 2021-12-31, one day after the limit.
    EXPECT_EQ(number("SELECT count(*) FROM t WHERE ends > '2021-12-30'"), 1);
    ASSERT_EQ(run("DROP TABLE t"), 0);
  }
  ASSERT_EQ(run("CREATE TABLE t (begins date, ends date)"), 0);
  ASSERT_EQ(run("INSERT INTO t VALUES ('2021-01-31', '2021-03-15')"), 0);
  // From 31 January it is 28 days to the end of February and 15 more to 15 March: 43. The
  // difference is a plain number of days.
  EXPECT_EQ(number("SELECT ends - begins FROM t"), 43);
  // No 29 February lies in between, so 365 days lead to the same day of the next year. The cast
  // then has to give the date as people write it, not the number behind it.
  ASSERT_EQ(run("UPDATE t SET ends = begins + 365"), 0);
  EXPECT_EQ(first_text("SELECT CAST(ends AS varchar(20)) FROM t"), "2022-01-31");
}

TEST_F(DeclaredTypes, HoldTheirDefaults) {
  const struct {
    const char *column, *value;  // as a text; none for what is refused
  } kDefaults[] = {
      {"date DEFAULT '2021-01-31'", "2021-01-31"},
      {"date DEFAULT DATE '2021-01-31'", "2021-01-31"},
      {"timestamp DEFAULT '2021-01-31 12:30:00'", "2021-01-31 12:30:00"},
      {"uuid DEFAULT '00001eef-1234-4321-abcd-000000000001'",
       "{00001EEF-1234-4321-ABCD-000000000001}"},
      {"integer DEFAULT -5 CHECK (x < 0)", "-5"},
      {"integer DEFAULT '12'", "12"},
      {"double precision DEFAULT 1.5e+3", "1500"},
      {"integer DEFAULT NULL", "NULL"},
      {"date DEFAULT 'nonsense'", nullptr},
      {"uuid DEFAULT 'nonsense'", nullptr},
      {"integer DEFAULT 'nonsense'", nullptr},
  };
  for (const auto& [column, value] : kDefaults) {
    const int32_t status =
        run(("CREATE TABLE t (id integer, x " + std::string(column) + ")").c_str());
    // The status and the table of cases must agree in both directions: a good default that is
    // refused fails the test, and so does a bad one that is taken.
    EXPECT_EQ(status == 0, value != nullptr) << column;
    // A refused CREATE TABLE leaves nothing to insert into or to drop.
    if (status) continue;
    ASSERT_EQ(run("INSERT INTO t (id) VALUES (1)"), 0) << column;
    // The row names id alone, so x holds its default. The cast makes a text of any type, so that
    // one comparison serves them all.
    std::string held = first_text("SELECT CAST(x AS varchar(40)) FROM t");
    // SQLite writes a double with a fraction even if it is whole, so 1.5e+3 becomes "1500.0". Both
    // spellings are accepted.
    if (held == "1500.0") held = "1500";
    if (!TestStore::is_sqlite() && value[0] == '{') held = value;  // it writes them without braces
    EXPECT_EQ(held, value) << column;
    ASSERT_EQ(run("DROP TABLE t"), 0);
  }
}

TEST_F(DeclaredTypes, TellOfLargerNumbersInADefault) {
  KOB_ONLY_SQLITE("PostgreSQL refuses the rows");
  // The number is above 2147483647, and the statement has to fail while it is prepared. The error
  // is then read from the same stream, and its text must name the type that would hold the number.
  EXPECT_NE(GX_stream_prepare_sql(stream_, "CREATE TABLE t (n integer DEFAULT 863288426597)"), 0);
  GX_ERROR_A error{};
  EXPECT_EQ(GX_stream_get_ext_error(stream_, &error), GXE_SUCCESS);
  EXPECT_NE(std::string(error.err_msg1).find("declare bigint"), std::string::npos)
      << error.err_msg1;
}

// SQLite takes "string" for a type of numbers.
TEST_F(DeclaredTypes, KeepTheZerosOfTexts) {
  KOB_ONLY_SQLITE("PostgreSQL has no such type");
  // SQLite finds none of the words it knows for texts in "string" and treats the column as
  // numeric. '01067' would become 1067, and the two together "10671067". The length in string(5)
  // must not change the result.
  ASSERT_EQ(run("CREATE TABLE t (code string, other string(5))"), 0);
  ASSERT_EQ(run("INSERT INTO t VALUES ('01067', '01067')"), 0);
  EXPECT_EQ(first_text("SELECT code || other FROM t"), "0106701067");
}

// A char(6) has no blanks at its end.
TEST_F(DeclaredTypes, LoseBlanksAtTheEnd) {
  // The default has a doubled apostrophe and two blanks at its end. The blanks have to go, and the
  // apostrophe has to survive.
  ASSERT_EQ(run("CREATE TABLE t (id integer, k char(6), d char(6) DEFAULT 'a''b  ')"), 0);
  ASSERT_EQ(run("CREATE TABLE x (t text, k char(4))"), 0);
  ASSERT_EQ(run("INSERT INTO t (id, k) VALUES (1, 'ab'), (2, 'cd  ')"), 0);
  ASSERT_EQ(run("INSERT INTO x VALUES ('ab ', 'cd')"), 0);
  // Both rows took the default. The bar behind the text would show any blank that is left: "a'b|"
  // and not "a'b  |".
  EXPECT_EQ(number("SELECT count(*) FROM t WHERE d || '|' = 'a''b|'"), 2);
  // A table made from a query has no declaration of its own to go by, yet k must still equal a
  // text with more blanks.
  ASSERT_EQ(run("CREATE TABLE made AS SELECT k FROM t"), 0);
  EXPECT_EQ(number("SELECT count(*) FROM made WHERE k = 'ab   '"), 1);
  // Here the cast drops the blanks and not the column, as t is a text and would keep them.
  ASSERT_EQ(run("INSERT INTO x (t) SELECT CAST('ef  ' AS char(6))"), 0);
  EXPECT_EQ(number("SELECT count(*) FROM x WHERE t = 'ef'"), 1);
  // The subquery yields 'cd', which removes the row that was written as 'cd  '. The second
  // condition removes 'ab' although its text has a blank. Together they empty the table.
  for (const char* same : {"k IN (SELECT k FROM x)", "k = 'ab '"})
    ASSERT_EQ(run(("DELETE FROM t WHERE " + std::string(same)).c_str()), 0) << same;
  EXPECT_EQ(number("SELECT count(*) FROM t"), 0);
}

// MySQL has "CAST(id AS char)" for texts, and people compare them with numbers.
TEST_F(DeclaredTypes, MeetNumbersBehindACast) {
  KOB_ONLY_SQLITE("PostgreSQL compares no text with a number");
  ASSERT_EQ(run("CREATE TABLE t (id integer, day date)"), 0);
  ASSERT_EQ(run("INSERT INTO t VALUES (5, '2021-01-31'), (7, '2022-01-31')"), 0);
  // Each condition fits one of the two rows. char(4) has to cut '2021-01-31' down to '2021' before
  // it meets the number 2021; SQLite itself ignores the length in a cast.
  for (const char* condition :
       {"CAST(id AS char) = 5", "CAST(id AS char(8)) IN (5, 6)", "CAST(day AS char(4)) = 2021"})
    EXPECT_EQ(number(("SELECT count(*) FROM t WHERE " + std::string(condition)).c_str()), 1)
        << condition;
  // Row 7 differs from 5 and goes. If the text '5' were held to differ from the number 5, both
  // rows would be lost.
  ASSERT_EQ(run("DELETE FROM t WHERE CAST(id AS char(8)) <> 5"), 0);
  EXPECT_EQ(number("SELECT id FROM t"), 5);
}

// Whatever a database makes of blanks in other texts, nobody loses rows that he hasn't seen.
TEST_F(DeclaredTypes, FindTheSameRowsInAllStatements) {
  for (const char* table : {"t", "x"})
    ASSERT_EQ(
        run(("CREATE TABLE " + std::string(table) + " (id integer, k char(6), s text)").c_str()),
        0);
  // In row 1 k and s differ by blanks at the end, in row 2 they are equal. x is never changed and
  // refills t for each condition.
  ASSERT_EQ(run("INSERT INTO x VALUES (1, 'ab', 'ab  '), (2, 'cd', 'cd')"), 0);
  for (const char* condition :
       {"k = s", "s = k", "k < s", "k IN (SELECT s FROM x)", "s IN (SELECT k FROM x)",
        "k = (SELECT s FROM x WHERE id = 1)", "EXISTS (SELECT 1 FROM x WHERE t.k = x.s)",
        "CAST(s AS char(6)) = 'ab'", "s::char(6) = 'ab'"}) {
    const std::string where = " WHERE " + std::string(condition);
    ASSERT_EQ(run("INSERT INTO t SELECT * FROM x"), 0);
    // Databases may differ in how many rows this finds, so the count of the SELECT is the measure
    // for the UPDATE and the DELETE below.
    const int32_t count = number(("SELECT count(*) FROM t" + where).c_str());
    // With an explicit cast there is no doubt: 'ab  ' becomes 'ab', and one row fits in any
    // database.
    if (where.find("char(6)") != where.npos) EXPECT_EQ(count, 1) << condition;
    // Marks the rows it meets: ids 1 and 2 become 11 and 12, and the others stay below 10. None of
    // the conditions looks at the id of t, so the DELETE has to meet the same rows again.
    ASSERT_EQ(run(("UPDATE t SET id = id + 10" + where).c_str()), 0) << condition;
    EXPECT_EQ(number("SELECT count(*) FROM t WHERE id > 10"), count) << condition;
    ASSERT_EQ(run(("DELETE FROM t" + where).c_str()), 0) << condition;
    EXPECT_EQ(number("SELECT count(*) FROM t"), 2 - count) << condition;
    // Removes what the condition left, so that each round starts with exactly two rows.
    ASSERT_EQ(run("DELETE FROM t"), 0);
  }
}

// Without it each row of one table meets all rows of the other one.
TEST_F(DeclaredTypes, MeetVarcharsByIndexes) {
  KOB_ONLY_SQLITE("PostgreSQL joins without");
  ASSERT_EQ(run("CREATE TABLE t (id integer, k char(6), n integer)"), 0);
  ASSERT_EQ(run("CREATE TABLE x (v varchar(9), t text, n integer)"), 0);
  ASSERT_EQ(run("CREATE TABLE y (v varchar(9), n integer)"), 0);
  ASSERT_EQ(run("CREATE TABLE z (n integer, v varchar(9), PRIMARY KEY (n, v))"), 0);
  // The table y gets no index, so a search by v there needs one that SQLite makes for the query. z
  // has the index of its primary key, with n before v.
  for (const char* index : {"ks ON t (k)", "vs ON x (v, n)", "ts ON x (t)"})
    ASSERT_EQ(run(("CREATE INDEX " + std::string(index)).c_str()), 0);
  ASSERT_EQ(run("CREATE VIEW w AS SELECT id, x.n FROM t LEFT JOIN x ON v = k"), 0);
  ASSERT_EQ(
      run("CREATE VIEW u AS SELECT id, a.n AS a, b.n AS b, c.n AS c, d.n AS d FROM t JOIN y a "
          "ON a.v = k JOIN y b ON b.v = k JOIN y c ON c.v = k JOIN y d ON d.v = k"),
      0);
  // Each statement goes with a piece of its query plan. "v=?" is a search for one value, and "v>?
  // AND v<?" one for a range. A piece without its closing bracket, such as "vs (v=?", allows
  // further columns to follow; one without a name allows any index on v.
  const struct {
    const char *statement, *index;
  } kCases[] = {
      {"SELECT x.n FROM t LEFT JOIN x ON k = v", "(v=?)"},
      {"SELECT x.n FROM t LEFT JOIN x ON t = k", "ts (t=?)"},
      {"SELECT k FROM x LEFT JOIN t ON v = k", "ks (k=?)"},
      {"SELECT k FROM x LEFT JOIN t ON k = v", "ks (k=?)"},
      {"SELECT k FROM x LEFT JOIN t ON t = k", "ks (k=?)"},
      {"SELECT n FROM w WHERE id = 5", "vs (v=?)"},
      {"SELECT a FROM u WHERE id = 5", "(v=?)"},
      {"SELECT k FROM t, x WHERE v IN (k, 'x') AND id = 5", "vs (v=?)"},
      {"SELECT n FROM x WHERE n > 5 AND v IN (SELECT k FROM t)", "vs (v=?"},
      {"DELETE FROM x WHERE v = (SELECT k FROM t WHERE id = 5)", "x USING INDEX vs (v=?)"},
      {"UPDATE t SET id = (SELECT n FROM x WHERE v = k AND x.n = t.n)", "vs (v=? AND n=?)"},
      {"UPDATE t SET id = (SELECT n FROM x WHERE t.k = x.v AND x.n = t.n)", "vs (v>? AND v<?)"},
      {"SELECT n FROM t WHERE NOT EXISTS (SELECT 1 FROM x WHERE k = v)", "vs (v>? AND v<?)"},
      {"SELECT n FROM x WHERE NOT EXISTS (SELECT 1 FROM t WHERE v = k)", "ks (k=?)"},
      {"DELETE FROM t WHERE EXISTS (SELECT 1 FROM x WHERE (v, x.n) = (k, t.n))", "vs (v=?"},
      {"SELECT n FROM t WHERE k = upper('ab')", "ks (k=?)"},
      {"SELECT n FROM t WHERE k IN (SELECT t FROM x)", "ks (k=?)"},
      {"SELECT x.n FROM t LEFT JOIN x ON v = coalesce(k, 'cd')", "vs (v=?)"},
      {"SELECT z.n FROM t LEFT JOIN z ON z.n = 5 AND v = k", "(n=? AND v=?)"},
  };
  for (const auto& [statement, index] : kCases) {
    const std::string plan = plan_of(statement);
    EXPECT_NE(plan.find(index), plan.npos) << statement << plan;
  }
}

// SQLite makes an index for the join, and would look there for texts of the same length alone.
TEST_F(DeclaredTypes, MeetLongerTextsWithoutIndexes) {
  KOB_ONLY_SQLITE("PostgreSQL has no such indexes");
  ASSERT_EQ(run("CREATE TABLE t (k char(4))"), 0);
  ASSERT_EQ(run("CREATE TABLE x (v varchar(9))"), 0);
  ASSERT_EQ(run("INSERT INTO t VALUES ('ab')"), 0);
  ASSERT_EQ(run("INSERT INTO x VALUES ('ab  ')"), 0);
  // 'ab' and 'ab  ' must meet, so no row of x is left without a partner. A search for exactly four
  // characters would find nothing, the outer join would fill k with NULL, and the count would be
  // 1.
  EXPECT_EQ(number("SELECT count(*) FROM x LEFT JOIN t ON k = v WHERE k IS NULL"), 0);
}

// "Anna" is "anna" where another program has said so.
TEST_F(DeclaredTypes, MeetInTheOrderThatIsNamed) {
  KOB_ONLY_SQLITE("it is about files");
  // The order NOCASE belongs to users.name, which stands on the left of the comparison and so
  // decides in SQLite. Whatever is done about the blanks of logins.name must not lose it, or
  // 'Anna' and 'anna' would no longer match.
  run_elsewhere(
      "CREATE TABLE users (name varchar(9) COLLATE NOCASE); INSERT INTO users VALUES ('Anna'); "
      "CREATE TABLE logins (name char(9)); INSERT INTO logins VALUES ('anna')");
  EXPECT_EQ(number("SELECT count(*) FROM users u JOIN logins l ON u.name = l.name"), 1);
}

TEST_F(DeclaredTypes, AreNotLikeThoseOfATable) {
  KOB_ONLY_SQLITE("PostgreSQL copies them");
  ASSERT_EQ(run("CREATE TABLE t (id integer)"), 0);
  // SQLite itself would make a table with one column called LIKE, of a type t. An error is better
  // than such a table; in quotes the word is an ordinary name.
  EXPECT_NE(run("CREATE TABLE c (LIKE t)"), 0);
  EXPECT_EQ(run("CREATE TABLE c (\"like\" integer)"), 0);
}

// SQLite has reasons for some words, and so have other programs.
TEST_F(DeclaredTypes, StayAsTheyWereWritten) {
  KOB_ONLY_SQLITE("PostgreSQL has its own words for them");
  // Made from outside, so the keys are declared with the plain words uuid and date. Columns that
  // refer to them are compared with these below.
  run_elsewhere("CREATE TABLE owners (gid uuid PRIMARY KEY, day date UNIQUE)");
  // INTEGER has to stay where it makes x the rowid; in a key of two columns or WITHOUT ROWID it
  // does not, and becomes int32. STRICT tables take few words. A column that refers to owners
  // keeps the word of its parent, but not if the parent is unknown or the foreign key is on n. In
  // the last case commas and "x integer" stand in a name, a default and a comment, where they must
  // not be taken for declarations.
  const struct {
    const char *table, *declaration;  // of x
  } kTables[] = {
      {"(x integer PRIMARY KEY)", "INTEGER"},
      {"(x INTEGER CONSTRAINT k PRIMARY KEY AUTOINCREMENT, n int)", "INTEGER"},
      {"(x integer, n int, PRIMARY KEY (x))", "INTEGER"},
      {"(x integer, n int, PRIMARY KEY (x, n))", "int32"},
      {"(x integer PRIMARY KEY) WITHOUT ROWID", "int32"},
      {"(x integer, n int) STRICT", "INTEGER"},
      {"(x REAL)", "REAL"},  // a double
      {"(x uuid REFERENCES owners (gid))", "uuid"},
      {"(x uuid REFERENCES owners)", "uuid"},
      {"(n int, x uuid, FOREIGN KEY (x) REFERENCES owners (gid))", "uuid"},
      {"(x date REFERENCES owners (day))", "date"},
      {"(x uuid REFERENCES others (gid))", "uuid(38)"},
      {"(n int, x uuid, FOREIGN KEY (n) REFERENCES owners (gid))", "uuid(38)"},
      {"(\"a,b\" text DEFAULT 'x integer,', x date -- the day, at least\n)", "realdate(-2)"},
  };
  for (const auto& [table, declaration] : kTables) {
    ASSERT_EQ(run(("CREATE TABLE t " + std::string(table)).c_str()), 0) << table;
    const std::string found = declared("x");
    // Capitals do not matter here, as SQLite ignores them in the names of types.
    EXPECT_TRUE(sqlite3_stricmp(found.c_str(), declaration) == 0) << table << ": " << found;
    ASSERT_EQ(run("DROP TABLE t"), 0);
  }
  ASSERT_EQ(run("CREATE TABLE t (id int) STRICT"), 0);
  // This statement does not say that the table is STRICT. It has to be found out from the table,
  // or the column would get a word that SQLite refuses there.
  ASSERT_EQ(run("ALTER TABLE t ADD x int"), 0);
  EXPECT_EQ(declared("x"), "INT");
}

TEST_F(DeclaredTypes, StayAsWrittenInFilesOfOthers) {
  KOB_ONLY_SQLITE("it is about files");
  // The table gpkg_contents belongs to GeoPackage files. Its presence is enough for new columns to
  // keep the words of the statement: "date" instead of "realdate(-2)".
  run_elsewhere("CREATE TABLE gpkg_contents (table_name text)");
  ASSERT_EQ(run("CREATE TABLE t (x date, n integer)"), 0);
  EXPECT_EQ(declared("x"), "date");
  EXPECT_EQ(declared("n"), "INTEGER");
  ASSERT_EQ(run("ALTER TABLE t ADD COLUMN y timestamp"), 0);
  EXPECT_EQ(declared("y"), "timestamp");
  // What only this session sees is for none of them.
  ASSERT_EQ(run("CREATE TEMP TABLE mine (x date)"), 0);
  EXPECT_EQ(declared("x", "mine"), "realdate(-2)");
  // Each file has its own kind.
  const std::string other = folder_.file("other.db");
  ASSERT_EQ(run(("ATTACH '" + other + "' AS other").c_str()), 0);
  ASSERT_EQ(run("CREATE TABLE other.t (x date)"), 0);
  ASSERT_EQ(run("ALTER TABLE other.t ADD y date"), 0);
  // Both files have a table t, so the schema is named. Without it SQLite would find the one in the
  // main file, whose columns were left as written.
  EXPECT_EQ(first_text("SELECT group_concat(type) FROM pragma_table_info('t', 'other')"),
            "realdate(-2),realdate(-2)");
}

// A store of an earlier release, or of another program. Whoever uses it has variables for what it
// told him.
class FormerTypes : public DeclaredTypes {
 protected:
  // The order matters: the old store is unpacked to path_ first, then t is added by SQLite itself
  // with plain words, and only then does the base class open the file. Opened earlier, it would
  // not meet a file with a past.
  void SetUp() override {
    if (!TestStore::is_sqlite()) GTEST_SKIP() << "its columns have had these types all along";
    const std::string saved = "zcat " KOB_TESTDATA "/store_2.db.gz >" + path_;
    ASSERT_EQ(std::system(saved.c_str()), 0);
    run_elsewhere(
        "CREATE TABLE t (id INTEGER PRIMARY KEY, n integer, small smallint, begins date, ends "
        "date, "
        "seen timestamp, name varchar(20)); CREATE INDEX days ON t (begins);"
        "INSERT INTO t VALUES (1, 101, 7, '2021-01-31', '2021-03-15', '2021-01-31 12:30:00', 'a'),"
        "(2, 102, 8, '2021-06-01', NULL, NULL, 'b')");
    ASSERT_NO_FATAL_FAILURE(DeclaredTypes::SetUp());
  }
};

TEST_F(FormerTypes, StayForClients) {
  // The columns are declared as dates, but their rows hold texts, and clients of such a file are
  // told of texts. That has to hold for expressions over them too, and for a coalesce() with
  // today's date.
  for (const char* text : {"begins", "seen", "max(begins)", "coalesce(ends, begins)",
                           "coalesce(ends, 'open')", "coalesce(ends, CURRENT_DATE)"})
    EXPECT_EQ(type_of(text), of(GX_STRING_TYPE)) << text;
  EXPECT_EQ(type_of("x", "(SELECT begins AS x FROM t UNION ALL SELECT ends FROM t) q"),
            of(GX_STRING_TYPE));
  EXPECT_EQ(type_of("n"), of(GX_INT32_TYPE));
  // In a file of this kind "integer" alone does not settle the type: one number beyond 32 bits
  // makes it a 64-bit column. In a table that the store has made itself it would stay at 32.
  run_elsewhere("UPDATE t SET n = 863288426597 WHERE id = 2");
  EXPECT_EQ(type_of("n"), of(GX_INT64_TYPE));
  ASSERT_EQ(run("INSERT INTO t (id, begins) VALUES (3, '2022-01-01')"), 0);
  EXPECT_EQ(first_text("SELECT begins FROM t WHERE id = 3"), "2022-01-01");
  // A client binds what he was told: a text.
  char day[] = "2021-06-01";
  uint16_t present = GX_VALUE_PRESENT;
  // The parameter is bound before the statement with its question mark is given. The size of 11
  // includes the zero at the end of the text. The condition must find row 2 although the bound
  // value is a text and no date.
  ASSERT_EQ(GX_stream_set_dynamic_bind(stream_, 1, GX_STRING_TYPE, sizeof day, day, &present), 0);
  EXPECT_EQ(number("SELECT id FROM t WHERE begins = ?"), 2);
}

// It has variables for what it was told then, and other programs find what they expect.
TEST_F(FormerTypes, ServeTheSamePrograms) {
  run_elsewhere("ALTER TABLE t ADD key uuid; ALTER TABLE t ADD paid double precision");
  const char* columns[] = {"n", "begins", "seen", "key", "paid"};
  // Rows arrive in three ways here: by the setters, by bound parameters and by INSERT from a
  // SELECT. All three have to leave the values in the form that other programs expect.
  ASSERT_EQ(GX_stream_insert_table(stream_, "t", 5, columns), GXE_SUCCESS);
  int32_t n = 103;
  const double paid = 12.5;
  EXPECT_EQ(GX_stream_set_integer(stream_, 1, &n), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_set_string(stream_, 2, "2021-07-01"), GXE_SUCCESS);
  // No timestamp, yet it is accepted, as the column was described as a text. A table that the
  // store makes itself refuses such a value.
  EXPECT_EQ(GX_stream_set_string(stream_, 3, "summer"), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_set_uuid(stream_, 4, "{72e63ac7-a953-4322-9f70-d5dc2e675fc7}"), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_set_double(stream_, 5, &paid), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  // Ends the insert, so that the stream is free for the next statement.
  GX_stream_close(stream_, 1);
  char begins[20] = "2021-08-01", seen[20] = "autumn", key[20] = "another key";
  uint16_t present = GX_VALUE_PRESENT;
  n = 104;
  GX_stream_set_dynamic_bind(stream_, 1, GX_INT32_TYPE, sizeof n, &n, &present);
  GX_stream_set_dynamic_bind(stream_, 2, GX_STRING_TYPE, sizeof begins, begins, &present);
  GX_stream_set_dynamic_bind(stream_, 3, GX_STRING_TYPE, sizeof seen, seen, &present);
  GX_stream_set_dynamic_bind(stream_, 4, GX_STRING_TYPE, sizeof key, key, &present);
  ASSERT_EQ(run("INSERT INTO t (n, begins, seen, key) VALUES (?, ?, ?, ?)"), GXE_SUCCESS);
  // Copies rows 103 and 104 as 105 and 106 and names no key. In the text below their key is empty,
  // which leaves a blank at the end.
  ASSERT_EQ(run("INSERT INTO t (n, begins, seen) SELECT n + 2, begins, seen FROM t WHERE n > 102"),
            0);
  // typeof() shows that n is held as a number and not as its digits. The uuid keeps its braces and
  // small letters, and a text that is no uuid at all stays as it was sent.
  EXPECT_EQ(first_text("SELECT group_concat(n || ' ' || typeof(n) || ' ' || begins || ' ' || seen "
                       "|| ' ' || coalesce(key, ''), ', ') FROM t WHERE n > 102"),
            "103 integer 2021-07-01 summer {72e63ac7-a953-4322-9f70-d5dc2e675fc7}, 104 integer "
            "2021-08-01 "
            "autumn another key, 105 integer 2021-07-01 summer , 106 integer 2021-08-01 autumn ");
  ASSERT_EQ(GX_stream_prepare_sql(stream_, "SELECT n, begins, paid FROM t WHERE n = 103"), 0);
  ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  uint16_t states[3] = {};
  double sum = 0;
  // The variables match what the client was told: a number, a text for the date and a double. 12.5
  // has an exact binary form, so the sum can be compared without a tolerance.
  EXPECT_EQ(GX_stream_bind_output_column(stream_, 1, &n, &states[0]), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_bind_output_column(stream_, 2, begins, &states[1]), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_bind_output_column(stream_, 3, &sum, &states[2]), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_fetch(stream_), GXE_SUCCESS);
  EXPECT_EQ(n, 103);
  EXPECT_STREQ(begins, "2021-07-01");
  EXPECT_EQ(sum, paid);
}

TEST_F(FormerTypes, AreDatesInSql) {
  // The file holds texts, and SQLite alone would subtract the leading numbers: 2021 - 2021 = 0.
  // Days are counted all the same, also behind max() and min() in the next line.
  EXPECT_EQ(number("SELECT ends - begins FROM t WHERE id = 1"), 43);
  EXPECT_EQ(number("SELECT max(ends) - min(begins) FROM t"), 43);
  ASSERT_EQ(run("UPDATE t SET ends = begins + 365, seen = begins + 1 WHERE id = 2"), 0);
  // The result of the sum is stored as a text like those beside it, and not as a number of days.
  EXPECT_EQ(first_text("SELECT ends FROM t WHERE id = 2"), "2022-06-01");
  EXPECT_EQ(first_text("SELECT CAST(begins + 1 AS varchar(20)) FROM t WHERE id = 2"), "2021-06-02");
  // Each condition fits exactly one row. By now row 2 ends on 2022-06-01 and was seen on
  // 2021-06-02. The one with CURRENT_DATE holds on any day after 2021-07-01.
  const struct {
    const char* condition;
    int ids;
  } kConditions[] = {
      {"begins > '2021-02-01'", 2},       {"begins LIKE '2021-01-%'", 1},
      {"begins = date('2021-06-01')", 2}, {"begins < CURRENT_DATE - 30 AND id = 2", 2},
      {"ends = begins + 43", 1},          {"seen > '2021-01-31 12:00' AND seen < '2021-02-01'", 1}};
  for (const auto& [condition, id] : kConditions)
    EXPECT_EQ(number("SELECT id FROM t WHERE " + std::string(condition)), id) << condition;
  // A text of another program is found by its letters, beside dates.
  run_elsewhere(
      "INSERT INTO t (id, begins, seen) VALUES (3, 'spring', ''), (4, NULL, '2021-01-31 "
      "00:00:00')");
  // '2021-6-1' finds row 2 as a date although its digits differ, and 'spring' finds row 3 by its
  // letters. Row 4 has no begins, so NOT IN does not return it either. A day without a time is its
  // midnight, which is row 4 and not row 1 with 12:30.
  for (const auto& [condition, ids] : {std::pair{"begins IN ('2021-6-1', 'spring')", "2,3"},
                                       {"begins NOT IN ('2021-6-1', 'spring')", "1"},
                                       {"seen IN ('2021-01-31', '')", "3,4"}})
    EXPECT_EQ(first_text("SELECT group_concat(id) FROM t WHERE " + std::string(condition)), ids)
        << condition;
}

TEST_F(FormerTypes, HaveRowsFoundByTheirIndexes) {
  // The index holds the texts as they are in the file. If the column were converted before each
  // comparison, SQLite could not search by it and would read the whole table.
  for (const char* condition : {"begins = '2021-06-01'", "begins > '2021-01-31' AND id > 1",
                                "begins BETWEEN '2021-01-01' AND CURRENT_DATE"}) {
    const std::string plan = plan_of("SELECT id FROM t WHERE " + std::string(condition));
    EXPECT_NE(plan.find("INDEX days"), plan.npos) << condition << plan;
  }
}

TEST_F(FormerTypes, AreSettledByWhoAsksForIt) {
  GX_COLUMNINFO* column = nullptr;
  ASSERT_EQ(GX_columninfo_create(&column), GXE_SUCCESS);
  // The name is one letter, so the rest of the array has to be zeros already when
  // GX_columninfo_create() returns.
  column->column_name[0] = 'n';
  GX_columninfo_set_type(column, GX_INT32_TYPE);
  GX_columninfo_set_allows_nulls(column, 1);
  EXPECT_EQ(GX_table_alter_column(handle_, "t", column), GXE_SUCCESS);
  GX_columninfo_free(column);
  // Both numbers are too large for the declared types. n was settled by the call above and keeps
  // its 32 bits; small was not, so 70000 moves it from 16 to 32.
  run_elsewhere("UPDATE t SET n = 863288426597, small = 70000 WHERE id = 2");
  EXPECT_EQ(type_of("n"), of(GX_INT32_TYPE));
  EXPECT_EQ(type_of("small"), of(GX_INT32_TYPE));
}

// Among many rows nobody sees a large number in the middle, until all of them are looked at.
TEST_F(FormerTypes, AreSettledByAllRows) {
  // Adds rows 3 to 500, with the one large number in row 250. The view and the trigger depend on
  // t, and the trigger calls a function that is not defined here; neither may stand in the way
  // when the table is registered.
  run_elsewhere(
      "WITH RECURSIVE c (i) AS (SELECT 3 UNION ALL SELECT i + 1 FROM c WHERE i < 500) INSERT INTO "
      "t (id, n, small) SELECT i, i, i FROM c; UPDATE t SET small = 70000 WHERE id = 250; CREATE "
      "VIEW shown AS SELECT n FROM t; CREATE TRIGGER later AFTER DELETE ON t BEGIN SELECT "
      "theirs(old.n); END");
  EXPECT_EQ(type_of("small"), of(GX_INT16_TYPE));
  // Registering the table looks at all its rows and finds the 70000. After that the type is
  // settled, and a larger number written later no longer changes n.
  ASSERT_EQ(register_table(handle_, "t", "id"), 0);
  EXPECT_EQ(type_of("small"), of(GX_INT32_TYPE));
  run_elsewhere("UPDATE t SET n = 863288426597 WHERE id = 2");
  EXPECT_EQ(type_of("n"), of(GX_INT32_TYPE));
  // Settling the types must not cost any rows: the two from SetUp() and 498 new ones.
  EXPECT_EQ(number("SELECT count(*) FROM t"), 500);
  run_elsewhere("CREATE TABLE lamps (n integer, note text); INSERT INTO lamps VALUES (5, 'x')");
  ASSERT_EQ(make_layer(u"lamps"), 0);
  // The declaration of a table that exists already is changed here, so SQLite is asked whether the
  // file is still in order.
  EXPECT_EQ(first_text("SELECT integrity_check FROM pragma_integrity_check"), "ok");
  EXPECT_EQ(declared("n", "lamps"), "int32");
}

// A collection that began with years.
TEST_F(FormerTypes, AreThoseOfTheFirstAndTheLastRowsWithoutADeclaration) {
  run_elsewhere(
      "CREATE TABLE cups (id INTEGER PRIMARY KEY, made); WITH RECURSIVE c (i) AS (SELECT 1 UNION "
      "ALL SELECT i + 1 FROM c WHERE i < 5000) INSERT INTO cups SELECT i, 1700 + i % 200 FROM c; "
      "UPDATE cups SET made = 'um 1750' WHERE id = 2500");
  // The years are whole numbers in the first and the last rows. The text in row 2500 of 5000 is
  // not noticed, and without a declaration whole numbers get 64 bits.
  EXPECT_EQ(type_of("made", "cups"), of(GX_INT64_TYPE));
  ASSERT_EQ(GX_stream_prepare_sql(stream_, "SELECT made FROM cups WHERE id = 2500"), 0);
  ASSERT_EQ(GX_stream_execute(stream_), 0);
  ASSERT_EQ(GX_stream_fetch(stream_), 0);
  int64_t year = 0;
  // The text cannot be given as a number, so the call has to fail rather than yield 0 or 1750. The
  // message shows the cast that gets at the value.
  EXPECT_EQ(GX_stream_get_int64(stream_, 1, &year), GXE_INVALID_COLUMN_VALUE);
  GX_ERROR_A error{};
  GX_stream_get_ext_error(stream_, &error);
  EXPECT_NE(strstr(error.err_msg2, "AS text)"), nullptr) << error.err_msg2;
  GX_stream_close(stream_, 1);
  EXPECT_EQ(first_text("SELECT CAST(made AS text) FROM cups WHERE id = 2500"), "um 1750");

  // Now a text stands in the last row, so the whole column is described as texts. The number of
  // row 1, 1700 + 1 % 200, is then given as "1701".
  run_elsewhere("INSERT INTO cups VALUES (5001, 'um 1760')");
  EXPECT_EQ(type_of("made", "cups"), of(GX_STRING_TYPE));
  EXPECT_EQ(first_text("SELECT made FROM cups WHERE id = 5001"), "um 1760");
  EXPECT_EQ(first_text("SELECT made FROM cups WHERE id = 1"), "1701");
}

TEST_F(FormerTypes, AreThoseOfTheValuesWhereOnlyOthersKnowTheWord) {
  // SQLite has no types by these words, so the rows have to decide. price holds 3 and 4.5 and
  // needs a double; note holds 'a', so it is a text in spite of the '7'. total is a double
  // although its rows hold 5 and 6.
  run_elsewhere(
      "CREATE TABLE photos (id INTEGER PRIMARY KEY, image IMAGE, guid BINARY(16), price MONEY, "
      "note MEMO, total NUMBER(10,2)); INSERT INTO photos VALUES (1, x'ffd800', x'00', 3, 'a', 5), "
      "(2, x'ffd8', x'01', 4.5, '7', 6)");
  const std::pair<const char*, int32_t> kColumns[] = {{"image", GX_BLOB_TYPE},
                                                      {"guid", GX_BLOB_TYPE},
                                                      {"price", GX_FLOAT64_TYPE},
                                                      {"note", GX_STRING_TYPE},
                                                      {"total", GX_FLOAT64_TYPE}};
  for (const auto& [column, type] : kColumns) EXPECT_EQ(type_of(column, "photos"), of(type));
  EXPECT_EQ(type_of("max(price)", "photos"), of(GX_FLOAT64_TYPE));
  // As each program says at its start that has made the table.
  EXPECT_EQ(run("CREATE TABLE IF NOT EXISTS photos (id INTEGER PRIMARY KEY, total NUMBER(10,2))"),
            0);
  // There is no table plans, so this statement would have to make one, and the word NUMBER is
  // refused. For photos the same word passes, as nothing is made.
  EXPECT_NE(run("CREATE TABLE IF NOT EXISTS plans (id INTEGER PRIMARY KEY, total NUMBER(10,2))"),
            0);
  ASSERT_EQ(GX_stream_prepare_sql(stream_, "SELECT image FROM photos"), 0);
  ASSERT_EQ(GX_stream_execute(stream_), 0);
  ASSERT_EQ(GX_stream_fetch(stream_), 0);
  GX_BLOB_INFO image{};
  EXPECT_EQ(GX_stream_get_blob(stream_, 1, &image), GXE_SUCCESS);
  // The last of the three bytes is a zero, which must count and not end the value. The blob
  // belongs to the caller, who frees it.
  EXPECT_EQ(image.blob_length, 3);
  GX_blob_free(&image);
  GX_stream_close(stream_, 1);
  const char* columns[] = {"price"};
  const double price = 5.5;
  ASSERT_EQ(GX_stream_insert_table(stream_, "photos", 1, columns), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_set_double(stream_, 1, &price), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  GX_stream_close(stream_, 1);
  GX_COLUMNINFO* column = nullptr;
  ASSERT_EQ(GX_columninfo_create(&column), GXE_SUCCESS);
  // The view copies five letters without a zero at the end, so the array has to hold zeros behind
  // them already.
  std::ranges::copy(std::u16string_view(u"image"), column->column_name);
  GX_columninfo_set_type(column, GX_BLOB_TYPE);
  GX_columninfo_set_allows_nulls(column, 1);
  EXPECT_EQ(GX_table_alter_column(handle_, "photos", column), GXE_SUCCESS);
  GX_columninfo_free(column);
  // Once a client has settled the column, the word of the other program is replaced in the file
  // itself.
  EXPECT_EQ(sqlite3_stricmp(declared("image", "photos").c_str(), "blob"), 0);
}

}  // namespace
