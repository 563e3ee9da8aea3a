// Queries by their description, from end to end.
#include <gtest/gtest.h>

#include <array>
#include <sstream>
#include <string>
#include <thread>
#include <vector>

#include "tests/support/places.h"

namespace {

// Describes queries through GX_QUERYINFO or the stream's own calls, runs them and compares the
// results. The fixture fills two small tables, towns and "old roads", and keeps one description in
// query_ that select(), from() and join() fill. rows() runs it and turns the whole result into one
// line of text, or the status if the query is refused, so that a test can compare either with a
// string. What was set in query_ stays until it is set again or renew() starts afresh, and many
// tests build on the clauses of their earlier steps.
class Queries : public kob::test::Places {
 protected:
  void SetUp() override {
    ASSERT_NO_FATAL_FAILURE(Places::SetUp());
    ASSERT_EQ(run("CREATE TABLE towns (id INTEGER PRIMARY KEY, name varchar(30), people integer)"),
              GXE_SUCCESS);
    ASSERT_EQ(run("CREATE TABLE \"old roads\" (town integer, \"how long\" double)"), GXE_SUCCESS);
    ASSERT_EQ(run("INSERT INTO towns VALUES (1, 'Uri', 40), (2, 'Zug', 30), (3, 'Bern', 140)"),
              GXE_SUCCESS);
    ASSERT_EQ(run("INSERT INTO \"old roads\" VALUES (1, 2.5), (3, 8), (3, 4), (9, 1)"),
              GXE_SUCCESS);
    // An id that was given counts for SQLite alone.
    if (!is_sqlite()) ASSERT_EQ(run("ALTER TABLE towns ALTER id RESTART 4"), GXE_SUCCESS);
    ASSERT_EQ(GX_queryinfo_create(&query_), GXE_SUCCESS);
  }
  static bool is_sqlite() { return kob::test::TestStore::is_sqlite(); }
  void TearDown() override {
    GX_queryinfo_free(query_);
    Places::TearDown();
  }

  // Drops every clause at once, since setting one again replaces only that one.
  void renew() {
    GX_queryinfo_free(query_);
    ASSERT_EQ(GX_queryinfo_create(&query_), GXE_SUCCESS);
  }
  // A new list replaces the one before, so tests can change the columns and keep the clauses.
  void select(std::vector<const char*> columns) {
    EXPECT_EQ(
        GX_queryinfo_set_columns(query_, static_cast<int32_t>(columns.size()), columns.data()),
        GXE_SUCCESS);
  }
  // No aliases are passed apart. A test that wants one writes it behind the name, as in "towns AS
  // t".
  void from(std::vector<const char*> tables) {
    EXPECT_EQ(GX_queryinfo_set_tables(query_, static_cast<int32_t>(tables.size()), tables.data(),
                                      nullptr),
              GXE_SUCCESS);
  }
  // Adds the left table, the type of the join and the right table in this order, then the
  // condition. A null condition is left out, for a join that has none.
  void join(const char* left, int32_t type, const char* right, const char* condition) {
    GX_QUERYFROM* from = nullptr;
    ASSERT_EQ(GX_queryfrom_create(&from), GXE_SUCCESS);
    const auto add = [&](const char* name) {
      GX_QUERYTABLE* table = nullptr;
      EXPECT_EQ(GX_querytable_create(&table), GXE_SUCCESS);
      EXPECT_EQ(GX_querytable_set_name(table, 0, name), GXE_SUCCESS);
      EXPECT_EQ(GX_queryfrom_add_table(from, table), GXE_SUCCESS);
      GX_querytable_free(table);
    };
    add(left);
    EXPECT_EQ(GX_queryfrom_add_join_type(from, type, nullptr), GXE_SUCCESS);
    add(right);
    if (condition)
      EXPECT_EQ(GX_queryfrom_add_attribute_join_constraint(from, condition), GXE_SUCCESS);
    EXPECT_EQ(GX_queryinfo_set_from(query_, from), GXE_SUCCESS);
    GX_queryfrom_free(from);
  }

  // The rows as "1 Uri, 2 Zug", or the status of a query that is refused.
  std::string rows() {
    // Execution is tried only if the description was accepted, and a status that isn't 0 from
    // either step becomes the result, as in "-51".
    int32_t status = GX_stream_query_with_info(stream_, query_);
    if (!status) status = GX_stream_execute(stream_);
    std::string result = status ? std::to_string(status) : "";
    int16_t count = 0;
    if (!status) GX_stream_num_result_columns(stream_, &count);
    while (!status && GX_stream_fetch(stream_) == GXE_SUCCESS) {
      result += result.empty() ? "" : ", ";
      for (int16_t i = 1; i <= count; ++i) result += (i > 1 ? " " : "") + value(i);
    }
    // The stream is closed after a refusal, too, so the next call of rows() finds it ready.
    EXPECT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
    return result;
  }
  // Gives "-" when the getter returns anything but success, which is how NULL shows in the
  // results. The type of the column decides how it is read.
  std::string value(int16_t column) {
    GX_COLUMN_DEF definition{};
    EXPECT_EQ(GX_stream_describe_columnW(stream_, column, &definition), GXE_SUCCESS);
    if (definition.kob_type == GX_STRING_TYPE) {
      // Texts in these tests have to fit into 100 bytes with their closing zero.
      char text[100] = "";
      return GX_stream_get_string(stream_, column, text) ? "-" : text;
    }
    int64_t number = 0;
    double real = 0;
    // Whatever is neither a text nor a double is read as a 64-bit integer, whatever its width in
    // the table.
    if (definition.kob_type != GX_FLOAT64_TYPE)
      return GX_stream_get_int64(stream_, column, &number) ? "-" : std::to_string(number);
    if (GX_stream_get_double(stream_, column, &real)) return "-";
    std::ostringstream text;  // std::to_string writes as the process's language wants it
    text << std::fixed << real;
    // Three characters are enough for one digit and one decimal: 8 is written as "8.000000" and
    // becomes "8.0".
    return text.str().substr(0, 3);
  }

  GX_QUERYINFO* query_ = nullptr;
};

TEST_F(Queries, TakeColumnsTablesAndClauses) {
  select({"id", "name"});
  from({"towns"});
  ASSERT_EQ(GX_queryinfo_set_by_clause(query_, "ORDER BY id"), GXE_SUCCESS);
  EXPECT_EQ(rows(), "1 Uri, 2 Zug, 3 Bern");
  ASSERT_EQ(GX_queryinfo_set_where_clause(query_, "people > 35 OR name = 'none'"), GXE_SUCCESS);
  EXPECT_EQ(rows(), "1 Uri, 3 Bern");
  ASSERT_EQ(GX_queryinfo_set_pagination_clause(query_, 1, 5), GXE_SUCCESS);
  // Skips one row and takes up to five. Uri and Bern pass the condition, so Bern is left.
  EXPECT_EQ(rows(), "3 Bern");
  ASSERT_EQ(GX_queryinfo_set_by_clause(query_, "GROUP BY id"), GXE_SUCCESS);
  // A page needs an order, and GROUP BY has just replaced ORDER BY in the same clause.
  if (is_sqlite()) EXPECT_EQ(rows(), std::to_string(GXE_INVALID_PAGINATION));

  renew();
  select({"t.name", "\"how long\"", "people * 2 AS twice"});
  from({"towns AS t", "old roads"});
  ASSERT_EQ(GX_queryinfo_set_where_clause(query_, "t.id = town"), GXE_SUCCESS);
  ASSERT_EQ(GX_queryinfo_set_postfixclause(query_, "ORDER BY 2 LIMIT 2"), GXE_SUCCESS);
  // Sorted by length, the roads that have a town are 2.5, 4 and 8, and LIMIT keeps two. Doubled,
  // the people are 40 * 2 = 80 and 140 * 2 = 280. The road of town 9 has no partner.
  EXPECT_EQ(rows(), "Uri 2.5 80, Bern 4.0 280");

  renew();
  select({"n", "how long"});
  from({"wanted", "old roads r"});
  // The table "wanted" exists only in this clause, so the description must accept a table that the
  // store doesn't have.
  ASSERT_EQ(GX_queryinfo_set_prefixclause(query_, "WITH wanted(n) AS (VALUES (3))"), GXE_SUCCESS);
  ASSERT_EQ(GX_queryinfo_set_where_clause(query_, "n = r.town"), GXE_SUCCESS);
  ASSERT_EQ(GX_queryinfo_set_by_clause(query_, "ORDER BY 2"), GXE_SUCCESS);
  EXPECT_EQ(rows(), "3 4.0, 3 8.0");
}

// To PostgreSQL that would mean its whole rows, with all that they have.
TEST_F(Queries, TakeNoTableForAColumn) {
  // The first of each pair goes to from(), the second is the name by which the query knows that
  // table. With an alias, that is the alias.
  for (const auto& [table, name] : {std::pair<const char*, std::string>{"towns", "towns"},
                                    {"old roads", "old roads"},
                                    {"old roads r", "r"}}) {
    from({table});
    // The name is refused as it stands and in quotes.
    for (const std::string& column : {name, '"' + name + '"'}) {
      select({column.c_str()});
      EXPECT_EQ(rows(), std::to_string(GXE_COLUMN_NOT_FOUND)) << column;
    }
  }
  // Here the table does have a column of its own name, so the same spelling is a proper column.
  select({"sum"});
  from({"sum"});
  ASSERT_EQ(GX_queryinfo_set_prefixclause(query_, "WITH sum(sum) AS (VALUES (3))"), GXE_SUCCESS);
  EXPECT_EQ(rows(), "3");
}

// An expression may be longer than any name, however the query is described.
TEST_F(Queries, SelectLongExpressions) {
  // The dots in 100.5 and 35.5 stand inside texts and must not be taken for the one between a
  // table and its column.
  const std::string column =
      "CASE WHEN people > 100 THEN 'a town of more than 100.5 thousand people' WHEN people > 35 "
      "THEN 'one of more than 35.5' ELSE 'none of these two' END AS how_large";
  select({column.c_str()});
  from({"towns"});
  ASSERT_EQ(GX_queryinfo_set_where_clause(query_, "id = 2"), GXE_SUCCESS);
  EXPECT_EQ(rows(), "none of these two");
  char table[] = "towns", where[] = "id = 1", *tables[] = {table};
  const GX_SQL_CONSTRUCT_A construct{1, tables, where};
  const char* columns[] = {column.c_str()};
  // The same expression through a plain query, without a description. Uri has 40 people, which is
  // more than 35.
  ASSERT_EQ(GX_stream_query(stream_, 1, columns, &construct), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_fetch(stream_), GXE_SUCCESS);
  EXPECT_EQ(value(1), "one of more than 35.5");
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  // 200 letters with nothing that would make them an expression are a name, and too long for one.
  const std::string no_name(200, 'n');
  columns[0] = no_name.c_str();
  EXPECT_EQ(GX_stream_query(stream_, 1, columns, &construct), GXE_IRREGULAR_NAME);
}

// What looks like an expression can be the name of a column.
TEST_F(Queries, FindColumnsByTheirNamesFirst) {
  KOB_ONLY_SQLITE("in PostgreSQL a dot parts the schema from the table");
  ASSERT_EQ(run("CREATE TABLE \"odd.areas\" (id INTEGER PRIMARY KEY, \"Area (km2)\" integer, "
                "\"a+b\" integer, a integer, b integer)"),
            GXE_SUCCESS);
  // Four ways to name a column: with brackets, with an operator, in quotes, and behind a table
  // whose own name has a dot.
  const char* columns[] = {"Area (km2)", "a+b", "\"a\"", "odd.areas.b"};
  ASSERT_EQ(GX_stream_insert_table(stream_, "odd.areas", 4, columns), GXE_SUCCESS);
  // Column i gets the value i, so "Area (km2)" is 1, "a+b" is 2, a is 3 and b is 4.
  for (int32_t i = 1; i <= 4; ++i)
    ASSERT_EQ(GX_stream_set_integer(stream_, static_cast<int16_t>(i), &i), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  select({"Area (km2)", "t.a+b", "t.\"b\"", "a * b", "a*b", "sum(b)"});
  from({"odd.areas t"});
  // "t.a+b" gives 2, the column of that name, where a sum would give 7. No column is called "a *
  // b", so that is computed: 3 * 4 = 12.
  EXPECT_EQ(rows(), "1 2 4 12 12 4");
  int32_t area = 0;
  ASSERT_EQ(GX_stream_fetch_row(stream_, "odd.areas", 1, 1, columns), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_get_integer(stream_, 1, &area), GXE_SUCCESS);
  EXPECT_EQ(area, 1);
}

TEST_F(Queries, TakeAPrefixToItsPlace) {
  // Makes all towns equal in this column, so that DISTINCT leaves a single row.
  ASSERT_EQ(run("UPDATE towns SET people = 30"), GXE_SUCCESS);
  insert(1, "POINT (1 1)");
  insert(2, "POINT (1 1)");
  select({"people"});
  from({"towns"});
  ASSERT_EQ(GX_queryinfo_set_prefixclause(query_, "distinct"), GXE_SUCCESS);
  EXPECT_EQ(rows(), "30");
  select({"name"});
  from({"places"});
  // The prefix still holds from the query before. Both places have no name, and DISTINCT takes two
  // NULLs for the same.
  EXPECT_EQ(rows(), "-");
  ASSERT_EQ(GX_queryinfo_set_prefixclause(query_, "ALL"), GXE_SUCCESS);
  EXPECT_EQ(rows(), "-, -");
}

// A clause ends where it was put, whatever stands in it.
TEST_F(Queries, KeepClausesInTheirPlace) {
  select({"id"});
  from({"towns"});
  // Conditions that are complete in themselves are taken, with comments, an order or a UNION of
  // their own. Those that would reach beyond their place are refused: between brackets, "1=0) OR
  // (1=1" would become valid SQL that holds for every row. A bracket or semicolon inside quotes is
  // only text.
  const struct {
    const char *where, *rows;
  } cases[] = {
      {"people > 35 -- those", "1, 3"},
      {"people > 35 /* those */", "1, 3"},
      {"people > 35 ORDER BY id DESC -- all", "3, 1"},
      {"name > ':)' AND name <> 'a;b' AND name <> '--'", "1, 2, 3"},
      {"id = 1 UNION SELECT 7 ORDER BY 1", "1, 7"},
      {"id IN (SELECT town FROM \"old roads\" ORDER BY 1 LIMIT 1)", "1"},
      {"1=0) OR (1=1", "-51"},
      {"id = 1; DELETE FROM towns", "-51"},
      {"id = 1 /* or", "-51"},
      {"name = 'Uri", "-51"},
      {"id = $a(')) OR ('')", "-51"},
      {"id = :a(')) OR ('')", "-51"},
      {"(id = 1", "-51"},
      {" ", "-51"},
      {"ORDER BY id", "-51"},
  };
  for (const auto& c : cases) {
    ASSERT_EQ(GX_queryinfo_set_where_clause(query_, c.where), GXE_SUCCESS);
    EXPECT_EQ(rows(), c.rows) << c.where;
    if (std::string_view(c.rows) != "-51") continue;
    // The same texts must not get through as the condition of a delete or an update either, where
    // they would reach rows that nobody meant.
    EXPECT_EQ(GX_stream_delete_from_table(stream_, "towns", c.where), GXE_DBMS_ERROR) << c.where;
    const char* columns[] = {"name"};
    EXPECT_EQ(GX_stream_update_table(stream_, "towns", 1, columns, c.where), GXE_DBMS_ERROR);
  }
  ASSERT_EQ(GX_queryinfo_set_where_clause(query_, "id > 0"), GXE_SUCCESS);
  // The comment at the end of this clause must not swallow the page that follows it. One row is
  // skipped and one taken, which leaves id 2.
  ASSERT_EQ(GX_queryinfo_set_by_clause(query_, "ORDER BY id -- by number"), GXE_SUCCESS);
  ASSERT_EQ(GX_queryinfo_set_pagination_clause(query_, 1, 1), GXE_SUCCESS);
  EXPECT_EQ(rows(), "2");
}

TEST_F(Queries, JoinTables) {
  // Type 1 keeps only pairs, 2 also the town without a road, 3 also the road without a town, and 4
  // both.
  const struct {
    int32_t type;
    const char *condition, *rows;
  } cases[] = {
      {1, "id = town", "Bern 4.0, Bern 8.0, Uri 2.5"},
      {2, "id = town", "Bern 4.0, Bern 8.0, Uri 2.5, Zug -"},
      {3, "id = town", "- 1.0, Bern 4.0, Bern 8.0, Uri 2.5"},
      {4, "id = town", "- 1.0, Bern 4.0, Bern 8.0, Uri 2.5, Zug -"},
  };
  for (const auto& c : cases) {
    renew();
    select({"towns.name", "how long"});
    join("towns", c.type, "old roads", c.condition);
    // The two databases differ in where they put NULL by default, so the order says it.
    ASSERT_EQ(GX_queryinfo_set_by_clause(query_, "ORDER BY 1 NULLS FIRST, 2"), GXE_SUCCESS);
    EXPECT_EQ(rows(), c.rows) << c.type;
  }
  renew();
  select({"COUNT(*)"});
  join("towns", GX_JOIN_WITHOUT_CONSTRAINT, "old roads", nullptr);
  // Without a condition every town meets every road: 3 * 4 = 12.
  EXPECT_EQ(rows(), "12");
}

// All of them have a column `id`, and the condition means that of the primary table.
TEST_F(Queries, JoinTheTablesOfABranch) {
  ASSERT_EQ(run("CREATE TABLE shops (id integer, town integer, name varchar(30))"), GXE_SUCCESS);
  ASSERT_EQ(run("INSERT INTO shops VALUES (1, 3, 'Baker'), (2, 1, 'Smith'), (3, 2, 'Tailor')"),
            GXE_SUCCESS);
  // Hides the join() of the fixture. It takes a condition on the primary table and, for each
  // further table, its name, the column of the primary table and its own column. Used again, it
  // replaces the branch that the query had.
  const auto join = [&](const WChar* where, std::vector<std::array<const WChar*, 3>> tables) {
    GX_BRANCHJOIN* branch = nullptr;
    ASSERT_EQ(GX_branchjoin_create(&branch), GXE_SUCCESS);
    ASSERT_EQ(GX_branchjoin_set_primary_table(branch, u"towns", where), GXE_SUCCESS);
    for (const auto& [table, primary, joined] : tables)
      ASSERT_EQ(GX_branchjoin_add_join_table(branch, table, primary, joined), GXE_SUCCESS);
    ASSERT_EQ(GX_queryinfo_set_branchjoin(query_, branch), GXE_SUCCESS);
    GX_branchjoin_free(branch);
  };
  select({"towns.name"});
  from({"towns"});
  // A branch of the primary table alone is allowed, and its condition still counts.
  join(u"id = 1", {});
  EXPECT_EQ(rows(), "Uri");
  select({"towns.name", "shops.name"});
  ASSERT_EQ(GX_queryinfo_set_by_clause(query_, "ORDER BY 1"), GXE_SUCCESS);
  join(nullptr, {{u"shops", u"id", u"town"}});
  EXPECT_EQ(rows(), "Bern Baker, Uri Smith, Zug Tailor");
  // With the id of shops, this would find Smith (2) and Tailor (3), and so Uri in place of Bern.
  // The OR must also stay apart from the condition of the join.
  join(u"id > 1 OR towns.name = 'none'", {{u"shops", u"id", u"town"}});
  EXPECT_EQ(rows(), "Bern Baker, Zug Tailor");
  join(u"id > 1", {{u"shops", u"id", u"town"}, {u"old roads", u"id", u"town"}});
  // Zug has no road and drops out. Bern has two, so its shop comes twice.
  EXPECT_EQ(rows(), "Bern Baker, Bern Baker");
  ASSERT_EQ(GX_queryinfo_set_where_clause(query_, "\"how long\" > 5"), GXE_SUCCESS);
  // The clause of the query is added to that of the branch: of the lengths 8 and 4 only 8 is more
  // than 5.
  EXPECT_EQ(rows(), "Bern Baker");
  join(u"id > 1) OR (1 = 1", {{u"old roads", u"id", u"town"}});
  // A refusal arrives as a negative number in the text. Which one it is doesn't matter here.
  EXPECT_LT(std::stoi(rows()), 0);
  join(nullptr, {{u"old roads", u"id", u"village"}});
  EXPECT_EQ(rows(), std::to_string(GXE_COLUMN_NOT_FOUND));
}

TEST_F(Queries, ReadBoundValuesWhenTheyRun) {
  select({"name"});
  from({"towns"});
  char name[] = "Zürich";
  int32_t people = 35;
  uint16_t indicator = GX_VALUE_PRESENT;
  // Both variables are bound by their address, so they have to live, and may change, until the
  // query has run.
  ASSERT_EQ(GX_queryinfo_set_where_clause(query_, "name = ? OR people < ?"), GXE_SUCCESS);
  ASSERT_EQ(GX_queryinfo_set_dynamic_bind(query_, 1, GX_STRING_TYPE, 30, name, &indicator), 0);
  ASSERT_EQ(GX_queryinfo_set_dynamic_bind(query_, 2, GX_INT32_TYPE, 4, &people, &indicator), 0);
  // No town is called Zürich yet, and only Zug has fewer than 35 people.
  EXPECT_EQ(rows(), "Zug");
  ASSERT_EQ(run("UPDATE towns SET name = 'Zürich' WHERE id = 3"), GXE_SUCCESS);
  // Nothing is bound again. The new value alone must take Zug out of the result, while the renamed
  // town now matches.
  people = 0;
  EXPECT_EQ(rows(), "Zürich");
}

TEST_F(Queries, CompareWithHalvesOfDates) {
  // One date goes into three columns: the first keeps its day, the second its time, the third
  // both.
  const GX_COLUMN_DEF_A columns[] = {{"day", GX_DATE_TYPE, GX_SIZE_DATE_ONLY, 0, 1, 0},
                                     {"hour", GX_DATE_TYPE, GX_SIZE_TIME_ONLY, 0, 1, 0},
                                     {"moment", GX_DATE_TYPE, 0, 0, 1, 0}};
  const char* names[] = {"day", "hour", "moment"};
  ASSERT_EQ(GX_table_create(handle_, "trains", 3, columns, nullptr), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_insert_table(stream_, "trains", 3, names), GXE_SUCCESS);
  // Days before the point, and the part of the day behind it: a quarter is six o'clock in the
  // morning.
  const double departure = 45000.25;
  for (int16_t i = 1; i <= 3; ++i)
    ASSERT_EQ(GX_stream_set_oledate(stream_, i, &departure), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  select({"count(*)"});
  from({"trains"});
  // Only the chosen half of the bound date may count. For the day, 45000.75 is the same as
  // 45000.25, and for the hour 41000.25 is. In the last case 45000.75 shrinks to the start of its
  // day, which lies before the departure, while the whole value would lie after it.
  const struct {
    const char* where;
    double date;
    int32_t half;
    const char* count;
  } cases[] = {
      {"day = ?", 45000.75, GX_DATE_ONLY_PARAMETER, "1"},
      {"day = ?", 45001.25, GX_DATE_ONLY_PARAMETER, "0"},
      {"hour = ?", 41000.25, GX_TIME_ONLY_PARAMETER, "1"},
      {"hour = ?", 45000.75, GX_TIME_ONLY_PARAMETER, "0"},
      {"moment >= ?", 45000.75, GX_DATE_ONLY_PARAMETER, "1"},
  };
  // A copy of the case, because binding takes the address of a date that isn't constant.
  for (auto c : cases) {
    uint16_t indicator = GX_VALUE_PRESENT;
    ASSERT_EQ(GX_queryinfo_set_where_clause(query_, c.where), GXE_SUCCESS);
    ASSERT_EQ(GX_queryinfo_set_dynamic_bind(query_, 1, GX_DATE_TYPE, 8, &c.date, &indicator), 0);
    // Which half counts is said after the bind, for the parameter with the same number.
    ASSERT_EQ(GX_queryinfo_set_dynamic_bind_info(stream_, query_, 1, c.half), GXE_SUCCESS);
    EXPECT_EQ(rows(), c.count) << c.where << ' ' << c.date;
  }
}

TEST_F(Queries, TellWhatTheyCantDo) {
  // Runs what the test has just set, expects the status, and then puts a fresh and valid query in
  // its place. So each setting below is tried alone.
  const auto refused = [&](int32_t status) {
    EXPECT_EQ(rows(), std::to_string(status));
    renew();
    select({"name"});
    from({"towns"});
  };
  // The very first description is still empty, with neither columns nor tables.
  refused(GXE_QUERYINFO_NOT_PREPARED);
  ASSERT_EQ(GX_queryinfo_set_xpath_constraint(query_, "towns", "name", "/a"), GXE_SUCCESS);
  refused(is_sqlite() ? GXE_XPATH_UNSUPPORTED : GXE_XML_COLUMN_NOT_FOUND);
  ASSERT_EQ(GX_queryinfo_set_xml_doc_property(query_, "towns", "name", 1), GXE_SUCCESS);
  refused(GXE_XPATH_UNSUPPORTED);
  ASSERT_EQ(GX_queryinfo_set_logfile(query_, "log"), GXE_SUCCESS);
  refused(GXE_LOGFILE_NOT_FOUND);
  ASSERT_EQ(GX_queryinfo_set_keyset_parameters(query_, 1, "a", "towns", "id"), GXE_SUCCESS);
  refused(GXE_NO_KEYSET_FOR_QUERY);
  ASSERT_EQ(GX_queryinfo_set_entity_type(query_, GX_AREA_TYPE_MASK), GXE_SUCCESS);
  // The table towns has no layer, so there are no shapes whose type could be asked for.
  refused(GXE_LAYER_NOT_FOUND);
  // Names as long as these reach the server, too.
  const std::string long_name(159, 'x'), long_alias(160, 'y');
  const char *table = long_name.c_str(), *alias = long_alias.c_str();
  ASSERT_EQ(GX_queryinfo_set_tables(query_, 1, &table, &alias), GXE_SUCCESS);
  refused(GXE_TABLE_NOT_FOUND);
  // After all these refusals the stream must still run an ordinary query.
  EXPECT_EQ(rows(), "Uri, Zug, Bern");
}

TEST_F(Queries, LookForWords) {
  GX_FULLTEXTINDEXINFO* index = nullptr;
  const WChar* names[] = {u"name"};
  ASSERT_EQ(GX_fulltextindexinfo_create(&index), GXE_SUCCESS);
  ASSERT_EQ(GX_fulltextindexinfo_set_index_name(index, u"words"), GXE_SUCCESS);
  ASSERT_EQ(GX_fulltextindexinfo_set_columns(index, 1, names), GXE_SUCCESS);
  select({"t.id"});
  // The table with the words stands second, so the search has to find out which of the two is
  // meant.
  from({"old roads r", "towns t"});
  ASSERT_EQ(GX_queryinfo_set_where_clause(query_, "t.id = r.town"), GXE_SUCCESS);
  ASSERT_EQ(GX_queryinfo_set_fulltext_query(query_, u"bern OR zug"), GXE_SUCCESS);
  // Without an index the search is refused. The same description works as soon as there is one,
  // with nothing set again.
  EXPECT_EQ(rows(), std::to_string(GXE_NO_FULLTEXT_INDEX));
  ASSERT_EQ(GX_table_create_fulltext_index_with_info(handle_, u"towns", index), GXE_SUCCESS);
  GX_fulltextindexinfo_free(index);
  // Bern and Zug both match, but Zug has no road and Bern has two. The case of the letters doesn't
  // matter.
  EXPECT_EQ(rows(), "3, 3");
}

// Rows that a stream writes go into its log, one by one, in blocks, and by a clause.
TEST_F(Queries, LogWhatIsWritten) {
  char table[420] = "towns";
  GX_LOG log = 0;
  ASSERT_EQ(GX_log_open(handle_, "mine", table, GX_LOGFILE_WRITE, GX_LOGFILE_TEMPORARY, &log), 0);
  const char* columns[] = {"people"};
  const int32_t people = 5;
  // First row by row, then in blocks. Each round adds one town, with the ids 4 and 5.
  for (const int32_t buffered : {0, 1}) {
    ASSERT_EQ(GX_stream_insert_table(stream_, "towns", 1, columns), GXE_SUCCESS);
    // The log is named again after each new statement, before it is executed.
    ASSERT_EQ(GX_stream_set_logfile(stream_, log, 0), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_set_write_mode(stream_, buffered), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_set_integer(stream_, 1, &people), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  }
  ASSERT_EQ(GX_stream_update_table(stream_, "towns", 1, columns, "id = 2"), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_set_logfile(stream_, log, 0), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_set_integer(stream_, 1, &people), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  select({"id"});
  from({"towns"});
  ASSERT_EQ(GX_queryinfo_set_logfile(query_, "mine"), GXE_SUCCESS);
  ASSERT_EQ(GX_queryinfo_set_by_clause(query_, "ORDER BY id"), GXE_SUCCESS);
  // The updated row and the two new ones. Towns 1 and 3 weren't written here, so the log doesn't
  // have them.
  EXPECT_EQ(rows(), "2, 4, 5");
}

TEST_F(Queries, FindShapesOfSomeTypes) {
  insert(1, "POINT (1 1)");
  insert(2, "POLYGON ((0 0, 9 0, 9 9, 0 9, 0 0))");
  insert(3, "MULTIPOINT ((1 1), (5 5))");
  // A row without a shape, which only a query that asks for no type may find.
  ASSERT_EQ(run("INSERT INTO places (id) VALUES (4)"), GXE_SUCCESS);
  select({"p.id"});
  from({"towns", "places p"});
  // Holds each place to one town. The OR would let every place through if the condition on the
  // type were joined only to its right side.
  ASSERT_EQ(GX_queryinfo_set_where_clause(query_, "towns.id = 1 OR false"), GXE_SUCCESS);
  ASSERT_EQ(GX_queryinfo_set_by_clause(query_, "ORDER BY 1"), GXE_SUCCESS);
  EXPECT_EQ(rows(), "1, 2, 3, 4");
  ASSERT_EQ(GX_queryinfo_set_entity_type(query_, GX_POINT_TYPE_MASK), GXE_SUCCESS);
  // The multipoint counts as a point, too.
  EXPECT_EQ(rows(), "1, 3");
  ASSERT_EQ(GX_queryinfo_set_entity_type(query_, GX_AREA_TYPE_MASK | GX_LINE_TYPE_MASK), 0);
  // Several types can be asked for at once. Only the polygon is one of these.
  EXPECT_EQ(rows(), "2");
  renew();
  select({"id"});
  from({"places"});
  // The UNION belongs to the whole query, so its 9 is sorted among the ids of the table.
  ASSERT_EQ(GX_queryinfo_set_postfixclause(query_, "UNION SELECT 9 ORDER BY 1"), GXE_SUCCESS);
  EXPECT_EQ(rows(), "1, 2, 3, 4, 9");
}

// Clients make simple lines of texts, and a layer that takes lines takes these, too.
TEST_F(Queries, FindAllLinesOfALayerOfLines) {
  ASSERT_EQ(run("CREATE TABLE roads (id INTEGER PRIMARY KEY)"), GXE_SUCCESS);
  // The layer names lines but not simple lines, and yet it has to accept and find both.
  ASSERT_EQ(make_layer(u"roads", GX_LINE_TYPE_MASK | GX_MULTIPART_TYPE_MASK, coordref_), 0);
  const char* columns[] = {"shape"};
  // The first line is simple. The second crosses itself at (1, 1).
  for (const char* text : {"LINESTRING (0 0, 1 1)", "LINESTRING (0 0, 2 2, 2 0, 0 2)"}) {
    ASSERT_EQ(GX_stream_insert_table(stream_, "roads", 1, columns), GXE_SUCCESS);
    ASSERT_EQ(GX_shape_generate_from_text(text, shape_), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_set_shape(stream_, 1, shape_), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  }
  select({"id"});
  from({"roads"});
  ASSERT_EQ(GX_queryinfo_set_by_clause(query_, "ORDER BY 1"), GXE_SUCCESS);
  ASSERT_EQ(GX_queryinfo_set_entity_type(query_, GX_LINE_TYPE_MASK), GXE_SUCCESS);
  EXPECT_EQ(rows(), "1, 2");
  WChar sql[1062] = u"";
  // The same filter as a piece of SQL, for callers who write their own WHERE. It must find both
  // lines as well.
  ASSERT_EQ(GX_connection_get_entity_filter_sql(handle_, u"roads.shape", 1, GX_LINE, sql), 0);
  const std::u16string condition = sql;
  EXPECT_EQ(
      number("SELECT count(*) FROM roads WHERE " + std::string(condition.begin(), condition.end())),
      2);
}

TEST_F(Queries, FindRowsByUuid) {
  const char a[] = "{01234567-89AB-CDEF-0123-456789ABCDEF}",
             b[] = "{FFFFFFFF-89AB-CDEF-0123-456789ABCDEF}";
  ASSERT_EQ(run("CREATE TABLE things (id INTEGER PRIMARY KEY, uuid uuid)"), GXE_SUCCESS);
  ASSERT_EQ(run((std::string("INSERT INTO things VALUES (5, '") + b + "')").c_str()), GXE_SUCCESS);
  const char* uuids[] = {a, b};
  // Filled with 9, so that the 0 for a row that isn't there must have been written by the call.
  int32_t ids[2] = {9, 9};
  ASSERT_EQ(GX_stream_query_rowid_by_uuid_array(stream_, "things", "uuid", uuids, 2, ids),
            GXE_SUCCESS);
  EXPECT_EQ(ids[0], 0);
  EXPECT_EQ(ids[1], 5);
  // A wrong column is an error, while a UUID that no row has is only a 0.
  EXPECT_EQ(GX_stream_query_rowid_by_uuid_array(stream_, "things", "none", uuids, 2, ids),
            GXE_COLUMN_NOT_FOUND);

  // Many at once, of which one is there in small letters, without an index and with one.
  const char small[] = "{01234567-89ab-cdef-0123-456789abcdef}";
  ASSERT_EQ(run((std::string("INSERT INTO things VALUES (7, '") + small + "')").c_str()), 0);
  // The same UUID stands here many times, and every place must get its answer, in the order of the
  // question. It is asked for in capitals and stored in small letters.
  std::vector<const char*> many(20, a);
  many[3] = b;
  many[4] = "{FFFFFFFF-0000-CDEF-0123-456789ABCDEF}";
  many[5] = "{none}";  // which is no row without one
  std::vector<int32_t> expected(20, 7);
  expected[3] = 5;
  expected[4] = expected[5] = 0;
  // A row without a UUID must not be taken for the answer to a text that isn't one.
  ASSERT_EQ(run("INSERT INTO things VALUES (8, NULL)"), 0);
  // SELECT 1 changes nothing, so the first round searches without the index and the second one
  // with it.
  for (const char* sql : {"SELECT 1", "CREATE INDEX by_uuid ON things (uuid)"}) {
    ASSERT_EQ(run(sql), GXE_SUCCESS);
    std::vector<int32_t> found(20, 9);
    ASSERT_EQ(GX_stream_query_rowid_by_uuid_array(stream_, "things", "uuid", many.data(), 20,
                                                  found.data()),
              GXE_SUCCESS);
    EXPECT_EQ(found, expected) << sql;
  }
}

TEST_F(Queries, TakeTheSettingsThatMeanTheRowsAsTheyAre) {
  const WChar* tables[] = {u"towns"};
  int64_t counts[3];
  int64_t* lists[3];
  // The calls run while this list is built, one after the other and all on the same stream.
  const struct {
    int32_t status, expected;
  } cases[] = {
      {GX_stream_set_state(stream_, 0, 0, 0), GXE_SUCCESS},
      {GX_stream_set_state(stream_, 4, 0, 0), GXE_STATE_NOT_FOUND},
      {GX_stream_set_branch_moment(stream_, 0, 0, 0, 0), GXE_SUCCESS},
      {GX_stream_set_branch_moment(stream_, 1, 40000, 0, 0), GXE_BRANCH_NOT_FOUND},
      {GX_stream_set_srid_filter(stream_, -1), GXE_SUCCESS},
      {GX_stream_set_srid_filter(stream_, 4326), GXE_DBMS_UNSUPPORTED},
      {GX_stream_set_logfile(stream_, 1, 1), GXE_LOGFILE_NOT_OPEN},
      {GX_stream_set_raster_constraint(stream_, nullptr), GXE_SUCCESS},
      {GX_stream_query_using_predefinedW(stream_, 1, tables, 2), GXE_DBMS_UNSUPPORTED},
      {GX_stream_query_archive_differences64(stream_, u"a", 1, 2, &counts[0], &lists[0], &counts[1],
                                             &lists[1], &counts[2], &lists[2]),
       GXE_ARCHIVING_DISABLED},
  };
  // The position in the list is printed, since a status alone wouldn't tell which call failed.
  for (const auto& c : cases) EXPECT_EQ(c.status, c.expected) << &c - cases;
  select({"name"});
  from({"towns"});
  // Neither the settings that were accepted nor those that were refused may change what a query
  // finds.
  EXPECT_EQ(rows(), "Uri, Zug, Bern");
}

TEST_F(Queries, ProjectShapesOnTheirWay) {
  // The point is given in degrees, the result is wanted in metres.
  insert(1, "POINT (10 50)");
  GX_COORDREF* mercator = nullptr;
  ASSERT_EQ(GX_coordref_create(&mercator), GXE_SUCCESS);
  ASSERT_EQ(GX_coordref_set_xy(mercator, -2.1e7, -2.1e7, 1000), GXE_SUCCESS);
  ASSERT_EQ(GX_coordref_set_by_id(mercator, 3857), GXE_SUCCESS);
  // Set on the stream before the query, and it holds for the shapes that the query fetches.
  ASSERT_EQ(GX_stream_set_output_coordref(stream_, mercator, nullptr), GXE_SUCCESS);
  const char* columns[] = {"shape"};
  char table[] = "places";
  char* tables[] = {table};
  const GX_SQL_CONSTRUCT_A construct{1, tables, nullptr};
  ASSERT_EQ(GX_stream_query(stream_, 1, columns, &construct), GXE_SUCCESS);
  // A window in another reference than that of the table.
  GX_SHAPE* window = nullptr;
  ASSERT_EQ(GX_shape_create(mercator, &window), GXE_SUCCESS);
  // In metres the point lies at about (1113195, 6446276), inside this window. If the numbers were
  // compared with degrees, nothing would be found.
  ASSERT_EQ(GX_shape_generate_from_text(
                "POLYGON ((1000000 6000000, 1200000 6000000, 1200000 6900000, 1000000 6900000, "
                "1000000 6000000))",
                window),
            GXE_SUCCESS);
  GX_FILTER_32_A filter{};
  strcpy(filter.table, "places");
  strcpy(filter.column, "shape");
  filter.filter_type = GX_SHAPE_FILTER;
  filter.shape = window;
  filter.method = SM_AI;
  filter.truth = 1;
  ASSERT_EQ(GX_stream_set_spatial_constraints(stream_, 1, 0, 1, &filter), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_fetch(stream_), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_get_shape(stream_, 1, shape_), GXE_SUCCESS);
  GX_ENVELOPE extent{};
  ASSERT_EQ(GX_shape_get_extent(shape_, 0, &extent), GXE_SUCCESS);
  // One degree of longitude is 111319.49 metres in this projection, so 10 degrees are 1113194.9.
  EXPECT_NEAR(extent.minx, 1113194.9, 0.1);
  EXPECT_NEAR(extent.miny, 6446275.8, 0.1);
  GX_shape_free(window);
  GX_coordref_free(mercator);
}

// Filters by another row's shape, by a relation, and by what doesn't hold.
TEST_F(Queries, FilterByMoreThanAShape) {
  insert(1, "POINT (1 1)");
  insert(2, "POLYGON ((0 0, 9 0, 9 9, 0 9, 0 0))");
  insert(3, "POINT (20 20)");
  // Filters by the shape of row 2, which is fetched by its id, and returns the ids found as one
  // text, so "12" means the rows 1 and 2. Without a name, the filter has to find the layer of the
  // query by itself.
  const auto find = [&](int32_t method, int32_t truth, const char* relation, bool is_named) {
    GX_FILTER_A filter{};
    strcpy(filter.table, is_named ? "places" : "");
    strcpy(filter.column, is_named ? "shape" : "");
    filter.filter_type = GX_ID_FILTER;
    filter.id = 2;
    strcpy(filter.id_table, "places");
    filter.method = method;
    filter.truth = truth;
    // Only the method SM_CBM is given a pattern here. The field isn't const, hence the cast.
    filter.cbm_source = const_cast<char*>(relation);
    std::string ids;
    EXPECT_EQ(GX_stream_query_with_info(stream_, query_), GXE_SUCCESS);
    // Tests that read masks pass 1 as the third argument, the others 0.
    EXPECT_EQ(GX_stream_set_spatial_constraints64(stream_, 1, 1, 1, &filter), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    while (GX_stream_fetch(stream_) == GXE_SUCCESS) {
      ids += value(1);
      int32_t mask = -1;
      EXPECT_EQ(GX_stream_get_spatial_masks(stream_, &mask), GXE_SUCCESS);
      // Methods that compare only envelopes give no mask. The others give one even for rows that
      // were found because the relation does not hold.
      EXPECT_EQ(mask != 0, method > SM_ENVP_BY_GRID);
      if (method == SM_AI && value(1) == "1") EXPECT_EQ(mask, 0x10);  // the filter's contains it
    }
    EXPECT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
    return ids;
  };
  select({"id"});
  from({"places p"});
  ASSERT_EQ(GX_queryinfo_set_by_clause(query_, "ORDER BY id"), GXE_SUCCESS);
  // The polygon meets the point inside it and itself, but not the point at (20, 20). With a truth
  // of 0 the answer is the opposite.
  EXPECT_EQ(find(SM_AI, 1, nullptr, true), "12");
  EXPECT_EQ(find(SM_AI, 0, nullptr, true), "3");
  EXPECT_EQ(find(SM_ENVP, 1, nullptr, false), "12");
  EXPECT_EQ(find(SM_ENVP, 0, nullptr, false), "3");
  // The pattern says that neither interiors nor boundaries meet, so it holds for the distant point
  // alone.
  EXPECT_EQ(find(SM_CBM, 1, "FF*FF****", true), "3");
  EXPECT_EQ(find(SM_CBM, 0, "FF*FF****", true), "12");
}

// An expression has commas of its own.
TEST_F(Queries, TellMasksBesideWhatIsComputed) {
  insert(1, "POINT (1 1)");
  insert(2, "POLYGON ((0 0, 9 0, 9 9, 0 9, 0 0))");
  GX_FILTER_A filter{};
  strcpy(filter.table, "places");
  strcpy(filter.column, "shape");
  filter.filter_type = GX_ID_FILTER;
  filter.id = 2;
  strcpy(filter.id_table, "places");
  filter.method = SM_AI;
  filter.truth = 1;
  // The commas inside the calls don't separate columns. If they were counted, the mask would be
  // looked for in the wrong place.
  const std::initializer_list<const char*> lists[] = {{"id", "shape"},
                                                      {"coalesce(id, 0)", "shape"},
                                                      {"round(id, 0)", "id", "shape"},
                                                      {"nullif(coalesce(id, 0), 7)", "id"},
                                                      {"shape", "coalesce(id, 0, 1)"}};
  for (const auto& columns : lists) {
    // Names the first column of the list in any failure below.
    const testing::ScopedTrace trace(__FILE__, __LINE__, *columns.begin());
    select(columns);
    from({"places"});
    ASSERT_EQ(GX_queryinfo_set_where_clause(query_, "id = 1"), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_query_with_info(stream_, query_), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_set_spatial_constraints64(stream_, 1, 1, 1, &filter), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    int32_t mask = 0;
    ASSERT_EQ(GX_stream_fetch(stream_), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_get_spatial_masks(stream_, &mask), GXE_SUCCESS);
    // The point lies within the polygon, which gives the same mask as in FilterByMoreThanAShape.
    EXPECT_EQ(mask, 0x10);
    EXPECT_EQ(GX_stream_fetch(stream_), GXE_STREAM_FINISHED);
    EXPECT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  }
}

// One area on the map, for threads that each have a connection.
TEST_F(Queries, ShareAFilterBetweenThreads) {
  insert(1, "POINT (1 1)");
  insert(2, "POINT (20 20)");
  // One filter and one shape are used by all threads at once, while connection, stream and query
  // are made in each of them.
  GX_FILTER_A filter{};
  strcpy(filter.table, "places");
  strcpy(filter.column, "shape");
  filter.filter_type = GX_SHAPE_FILTER;
  filter.shape = shape_;  // the last one
  filter.method = SM_AI;
  filter.truth = 1;
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([&] {
      GX_STREAM* stream = nullptr;
      GX_CONNECTION* handle = new_connection();
      ASSERT_EQ(GX_stream_create(handle, &stream), GXE_SUCCESS);
      char table[] = "places";
      char* tables[] = {table};
      const char* columns[] = {"id"};
      const GX_SQL_CONSTRUCT_A construct{1, tables, nullptr};
      // Many rounds give the threads a chance to meet. After a failure they stop early.
      for (int n = 0; n < 200 && !HasFailure(); ++n) {
        int32_t id = 0;
        EXPECT_EQ(GX_stream_query(stream, 1, columns, &construct), GXE_SUCCESS);
        EXPECT_EQ(GX_stream_set_spatial_constraints64(stream, 1, 0, 1, &filter), GXE_SUCCESS);
        EXPECT_EQ(GX_stream_execute(stream), GXE_SUCCESS);
        EXPECT_EQ(GX_stream_fetch(stream), GXE_SUCCESS);
        EXPECT_EQ(GX_stream_get_integer(stream, 1, &id), GXE_SUCCESS);
        EXPECT_EQ(id, 2);
        EXPECT_EQ(GX_stream_close(stream, 1), GXE_SUCCESS);
      }
      GX_stream_free(stream);
      GX_connection_free(handle);
    });
  }
  // The threads hold references to the filter, so they must end before it does.
  for (std::thread& thread : threads) thread.join();
}

// A filter that names no layer waits for a query, and then for the next one.
TEST_F(Queries, FindTheLayerOfTheirFilters) {
  insert(1, "POINT (1 1)");
  insert(2, "POINT (20 20)");
  // Table and column stay empty, which leaves it to the query to say which layer is meant.
  GX_FILTER_A filter{};
  filter.filter_type = GX_SHAPE_FILTER;
  filter.shape = shape_;  // the last one
  filter.method = SM_AI;
  filter.truth = 1;
  // Set before there is any query on the stream, and only once for both rounds below.
  ASSERT_EQ(GX_stream_set_spatial_constraints64(stream_, 1, 0, 1, &filter), GXE_SUCCESS);
  select({"id"});
  from({"towns"});
  // With towns alone the waiting filter finds no layer, so the query is refused. The filter goes
  // on waiting.
  EXPECT_EQ(GX_stream_query_with_info(stream_, query_), GXE_LAYER_NOT_FOUND);
  from({"places"});
  // The first condition leaves row 2, which the filter accepts. The second leaves only row 1,
  // which lies elsewhere, so the filter must still be at work in the second round.
  for (const char* where : {"id > 0", "id < 2"}) {
    ASSERT_EQ(GX_queryinfo_set_where_clause(query_, where), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_query_with_info(stream_, query_), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    // The character at position 3 is the operator, which tells the two rounds apart.
    if (where[3] == '>') {
      ASSERT_EQ(GX_stream_fetch(stream_), GXE_SUCCESS);
      EXPECT_EQ(value(1), "2");
    }
    EXPECT_EQ(GX_stream_fetch(stream_), GXE_STREAM_FINISHED);
    // Closed with 0, unlike the 1 in the other tests, and the filter lasts for the next query.
    ASSERT_EQ(GX_stream_close(stream_, 0), GXE_SUCCESS);
  }
}

// A query gives only the number of rows in a window, and the log file gets them.
TEST_F(Queries, LogRowsThatTheyCount) {
  insert(1, "POINT (1 1)");
  insert(2, "POINT (20 20)");
  GX_FILTER_A filter{};
  filter.filter_type = GX_SHAPE_FILTER;
  filter.shape = shape_;  // the last one
  filter.method = SM_ENVP;
  filter.truth = 1;
  select({"COUNT(*)"});
  from({"places"});
  ASSERT_EQ(GX_stream_query_with_info(stream_, query_), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_set_spatial_constraints64(stream_, 1, 0, 1, &filter), GXE_SUCCESS);
  char table[420] = "places";
  int32_t log = 0;
  ASSERT_EQ(GX_log_open(handle_, "counted", table, GX_LOGFILE_WRITE, GX_LOGFILE_TEMPORARY, &log),
            GXE_SUCCESS);
  // The log has to be named after the query was set up and before it is executed.
  ASSERT_EQ(GX_stream_set_logfile(stream_, log, 0), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_fetch(stream_), GXE_SUCCESS);
  // The stream itself returns only this number, not the ids behind it.
  EXPECT_EQ(value(1), "1");
  int64_t id = 0, count = 0;
  // Opened again by its name, this time for reading.
  ASSERT_EQ(GX_log_open(handle_, "counted", table, GX_LOGFILE_READ, GX_LOGFILE_TEMPORARY, &log),
            GXE_SUCCESS);
  // There is room for one id, which is all that the filter lets through: row 2, whose shape it
  // uses.
  GX_log_get_id_list64(handle_, log, 1, &count, &id);
  EXPECT_EQ(id, 2);
}

}  // namespace
