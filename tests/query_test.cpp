// Queries by their description, from end to end.
#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "tests/support/places.h"

namespace {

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
    ASSERT_EQ(GX_queryinfo_create(&query_), GXE_SUCCESS);
  }
  void TearDown() override {
    GX_queryinfo_free(query_);
    Places::TearDown();
  }

  void renew() {
    GX_queryinfo_free(query_);
    ASSERT_EQ(GX_queryinfo_create(&query_), GXE_SUCCESS);
  }
  void select(std::vector<const char*> columns) {
    EXPECT_EQ(
        GX_queryinfo_set_columns(query_, static_cast<int32_t>(columns.size()), columns.data()),
        GXE_SUCCESS);
  }
  void from(std::vector<const char*> tables) {
    EXPECT_EQ(GX_queryinfo_set_tables(query_, static_cast<int32_t>(tables.size()), tables.data(),
                                      nullptr),
              GXE_SUCCESS);
  }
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
    int32_t status = GX_stream_query_with_info(stream_, query_);
    if (!status) status = GX_stream_execute(stream_);
    std::string result = status ? std::to_string(status) : "";
    int16_t count = 0;
    if (!status) GX_stream_num_result_columns(stream_, &count);
    while (!status && GX_stream_fetch(stream_) == GXE_SUCCESS) {
      result += result.empty() ? "" : ", ";
      for (int16_t i = 1; i <= count; ++i) result += (i > 1 ? " " : "") + value(i);
    }
    EXPECT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
    return result;
  }
  std::string value(int16_t column) {
    GX_COLUMN_DEF definition{};
    EXPECT_EQ(GX_stream_describe_columnW(stream_, column, &definition), GXE_SUCCESS);
    if (definition.kob_type == GX_STRING_TYPE) {
      char text[100] = "";
      return GX_stream_get_string(stream_, column, text) ? "-" : text;
    }
    int64_t number = 0;
    double real = 0;
    if (definition.kob_type != GX_FLOAT64_TYPE)
      return GX_stream_get_int64(stream_, column, &number) ? "-" : std::to_string(number);
    return GX_stream_get_double(stream_, column, &real) ? "-" : std::to_string(real).substr(0, 3);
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
  EXPECT_EQ(rows(), "3 Bern");
  ASSERT_EQ(GX_queryinfo_set_by_clause(query_, "GROUP BY id"), GXE_SUCCESS);
  EXPECT_EQ(rows(), std::to_string(GXE_INVALID_PAGINATION));

  renew();
  select({"t.name", "\"how long\"", "people * 2 AS twice"});
  from({"towns t", "old roads"});
  ASSERT_EQ(GX_queryinfo_set_where_clause(query_, "t.id = town"), GXE_SUCCESS);
  ASSERT_EQ(GX_queryinfo_set_postfixclause(query_, "ORDER BY 2 LIMIT 2"), GXE_SUCCESS);
  EXPECT_EQ(rows(), "Uri 2.5 80, Bern 4.0 280");

  renew();
  select({"n", "how long"});
  from({"wanted", "old roads r"});
  ASSERT_EQ(GX_queryinfo_set_prefixclause(query_, "WITH wanted(n) AS (VALUES (3))"), GXE_SUCCESS);
  ASSERT_EQ(GX_queryinfo_set_where_clause(query_, "n = r.town"), GXE_SUCCESS);
  ASSERT_EQ(GX_queryinfo_set_by_clause(query_, "ORDER BY 2"), GXE_SUCCESS);
  EXPECT_EQ(rows(), "3 4.0, 3 8.0");
}

TEST_F(Queries, JoinTables) {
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
    ASSERT_EQ(GX_queryinfo_set_by_clause(query_, "ORDER BY 1, 2"), GXE_SUCCESS);
    EXPECT_EQ(rows(), c.rows) << c.type;
  }
  renew();
  select({"COUNT(*)"});
  join("towns", GX_JOIN_WITHOUT_CONSTRAINT, "old roads", nullptr);
  EXPECT_EQ(rows(), "12");
}

TEST_F(Queries, ReadBoundValuesWhenTheyRun) {
  select({"name"});
  from({"towns"});
  char name[] = "Zürich";
  int32_t people = 35;
  uint16_t indicator = GX_VALUE_PRESENT;
  ASSERT_EQ(GX_queryinfo_set_where_clause(query_, "name = ? OR people < ?"), GXE_SUCCESS);
  ASSERT_EQ(GX_queryinfo_set_dynamic_bind(query_, 1, GX_STRING_TYPE, 30, name, &indicator), 0);
  ASSERT_EQ(GX_queryinfo_set_dynamic_bind(query_, 2, GX_INT32_TYPE, 4, &people, &indicator), 0);
  EXPECT_EQ(rows(), "Zug");
  ASSERT_EQ(run("UPDATE towns SET name = 'Zürich' WHERE id = 3"), GXE_SUCCESS);
  people = 0;
  EXPECT_EQ(rows(), "Zürich");
}

TEST_F(Queries, TellWhatTheyCantDo) {
  const auto refused = [&](int32_t status) {
    EXPECT_EQ(rows(), std::to_string(status));
    renew();
    select({"name"});
    from({"towns"});
  };
  refused(GXE_QUERYINFO_NOT_PREPARED);
  ASSERT_EQ(GX_queryinfo_set_xpath_constraint(query_, "towns", "name", "/a"), GXE_SUCCESS);
  refused(GXE_XPATH_UNSUPPORTED);
  ASSERT_EQ(GX_queryinfo_set_logfile(query_, "log"), GXE_SUCCESS);
  refused(GXE_DBMS_UNSUPPORTED);
  ASSERT_EQ(GX_queryinfo_set_keyset_parameters(query_, 1, "a", "towns", "id"), GXE_SUCCESS);
  refused(GXE_DBMS_UNSUPPORTED);
  ASSERT_EQ(GX_queryinfo_set_entity_type(query_, GX_AREA_TYPE_MASK), GXE_SUCCESS);
  refused(GXE_LAYER_NOT_FOUND);
  // Names as long as these reach the server, too.
  const std::string long_name(159, 'x'), long_alias(160, 'y');
  const char *table = long_name.c_str(), *alias = long_alias.c_str();
  ASSERT_EQ(GX_queryinfo_set_tables(query_, 1, &table, &alias), GXE_SUCCESS);
  refused(GXE_TABLE_NOT_FOUND);
  EXPECT_EQ(rows(), "Uri, Zug, Bern");
}

TEST_F(Queries, FindShapesOfSomeTypes) {
  insert(1, "POINT (1 1)");
  insert(2, "POLYGON ((0 0, 9 0, 9 9, 0 9, 0 0))");
  insert(3, "MULTIPOINT ((1 1), (5 5))");
  ASSERT_EQ(run("INSERT INTO places (id) VALUES (4)"), GXE_SUCCESS);
  select({"p.id"});
  from({"towns", "places p"});
  ASSERT_EQ(GX_queryinfo_set_where_clause(query_, "towns.id = 1 OR 0"), GXE_SUCCESS);
  ASSERT_EQ(GX_queryinfo_set_by_clause(query_, "ORDER BY 1"), GXE_SUCCESS);
  EXPECT_EQ(rows(), "1, 2, 3, 4");
  ASSERT_EQ(GX_queryinfo_set_entity_type(query_, GX_POINT_TYPE_MASK), GXE_SUCCESS);
  EXPECT_EQ(rows(), "1, 3");
  ASSERT_EQ(GX_queryinfo_set_entity_type(query_, GX_AREA_TYPE_MASK | GX_LINE_TYPE_MASK), 0);
  EXPECT_EQ(rows(), "2");
}

}  // namespace
