#include "client/stream/query_info.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "kob.h"

namespace kob {
namespace {

class QueryInfo : public testing::Test {
 protected:
  QueryInfo() {
    GX_queryinfo_create(&q_);
    GX_queryinfo_create(&copy_);
  }
  ~QueryInfo() override {
    GX_queryinfo_free(q_);
    GX_queryinfo_free(copy_);
  }

  int32_t set_columns(std::vector<const char*> columns) {
    return GX_queryinfo_set_columns(q_, static_cast<int32_t>(columns.size()), columns.data());
  }
  int32_t set_tables(std::vector<const char*> tables, std::vector<const char*> aliases = {}) {
    return GX_queryinfo_set_tables(q_, static_cast<int32_t>(tables.size()), tables.data(),
                                   aliases.empty() ? nullptr : aliases.data());
  }
  std::vector<std::string> tables() {
    int32_t count = 0;
    char** names = nullptr;
    EXPECT_EQ(GX_queryinfo_get_tables(q_, &count, &names), GXE_SUCCESS);
    std::vector<std::string> result(names, names + count);
    GX_queryinfo_free_tables(names);
    return result;
  }
  template <class Get>
  static std::string text(const GX_QUERYINFO* query, Get get) {
    char buffer[600] = "?";
    EXPECT_EQ(get(query, buffer), GXE_SUCCESS);
    return buffer;
  }

  GX_QUERYINFO* q_ = nullptr;
  GX_QUERYINFO* copy_ = nullptr;
};

using Names = std::vector<std::string>;

TEST_F(QueryInfo, BeginsEmpty) {
  int32_t number = -1;
  char** columns = nullptr;
  EXPECT_EQ(GX_queryinfo_get_query_type(q_, &number), GXE_SUCCESS);
  EXPECT_EQ(number, GX_QUERYTYPE_JSFA);
  EXPECT_EQ(GX_queryinfo_get_columns(q_, &number, &columns), GXE_SUCCESS);
  EXPECT_EQ(number, 0);
  EXPECT_EQ(columns, nullptr);
  EXPECT_EQ(tables(), Names{});
  for (auto get :
       {GX_queryinfo_get_where_clause, GX_queryinfo_get_by_clause, GX_queryinfo_get_postfixclause,
        GX_queryinfo_get_prefixclause, GX_queryinfo_get_logfile})
    EXPECT_EQ(text(q_, get), "");
  EXPECT_EQ(GXS_query_info_is_prepared(q_), 0);
  EXPECT_EQ(GXS_query_info_ok(nullptr), GXE_BAD_QUERYINFO);
}

TEST_F(QueryInfo, TablesKeepTheWhereClause) {
  ASSERT_EQ(GX_queryinfo_set_where_clause(q_, "größe > 3"), GXE_SUCCESS);
  ASSERT_EQ(set_tables({"roads", "städte"}, {nullptr, "s"}), GXE_SUCCESS);
  EXPECT_EQ(tables(), (Names{"roads", "städte s"}));
  EXPECT_EQ(text(q_, GX_queryinfo_get_where_clause), "größe > 3");
  const std::string longest(159, 'x');
  EXPECT_EQ(set_tables({longest.c_str()}), GXE_SUCCESS);
  EXPECT_EQ(set_tables({std::string(420, 'x').c_str()}), GXE_INVALID_PARAMETER);
  // What failed leaves nothing behind.
  EXPECT_EQ(tables(), Names{});
  EXPECT_EQ(text(q_, GX_queryinfo_get_where_clause), "");
}

TEST_F(QueryInfo, ColumnsAreAllOrNone) {
  ASSERT_EQ(set_columns({"a", "ä"}), GXE_SUCCESS);
  EXPECT_EQ(set_columns({"a", "", "c"}), GXE_INVALID_PARAMETER);
  EXPECT_EQ(q_->num_columns, 0);
  EXPECT_EQ(set_columns({std::string(551, 'c').c_str()}), GXE_INVALID_PARAMETER);
  EXPECT_EQ(set_columns({std::string(550, 'c').c_str()}), GXE_SUCCESS);
}

TEST_F(QueryInfo, HasEitherByOrPostfixClause) {
  ASSERT_EQ(GX_queryinfo_set_postfixclause(q_, "LIMIT 5"), GXE_SUCCESS);
  EXPECT_EQ(GX_queryinfo_set_by_clause(q_, "ORDER BY a"), GXE_CONFLICTING_VALUE);
  EXPECT_EQ(text(q_, GX_queryinfo_get_postfixclause), "LIMIT 5");
  ASSERT_EQ(GX_queryinfo_set_postfixclause(q_, nullptr), GXE_SUCCESS);
  ASSERT_EQ(GX_queryinfo_set_by_clause(q_, "ORDER BY a"), GXE_SUCCESS);
  EXPECT_EQ(text(q_, GX_queryinfo_get_by_clause), " ORDER BY a");
  EXPECT_EQ(GX_queryinfo_set_postfixclause(q_, "LIMIT 5"), GXE_CONFLICTING_VALUE);
}

TEST_F(QueryInfo, RefusesNumbersOutOfRange) {
  const struct {
    int32_t status, expected;
  } cases[] = {
      {GX_queryinfo_set_query_type(q_, 10), GXE_INVALID_QUERY_TYPE},
      {GX_queryinfo_set_query_type(q_, 9), GXE_SUCCESS},
      {GX_queryinfo_set_entity_type(q_, 32), GXE_INVALID_ENTITY_TYPE},
      {GX_queryinfo_set_entity_type(q_, 34), GXE_SUCCESS},
      {GX_queryinfo_set_pagination_clause(q_, 0, 0), GXE_INVALID_PARAMETER},
      {GX_queryinfo_set_pagination_clause(q_, 0, 1), GXE_SUCCESS},
      {GX_queryinfo_set_logfileW(q_, std::u16string(420, u'l').c_str()), GXE_INVALID_PARAMETER},
      {GX_queryinfo_set_keyset_parameters(q_, 3, "id", "roads", "road_id"), GXE_SUCCESS},
      {GX_queryinfo_set_keyset_parameters(q_, -1, "id", "roads", "road_id"), GXE_INVALID_PARAMETER},
  };
  for (const auto& c : cases) EXPECT_EQ(c.status, c.expected) << &c - cases;
  ASSERT_NE(q_->keyset, nullptr);
  EXPECT_EQ(GX_queryinfo_set_keyset_parameters(q_, 0, nullptr, nullptr, nullptr), GXE_SUCCESS);
  EXPECT_EQ(q_->keyset, nullptr);
}

TEST_F(QueryInfo, BoundValuesGrowWithTheirPosition) {
  int32_t value = 7;
  uint16_t present = GX_VALUE_PRESENT;
  EXPECT_EQ(GX_queryinfo_set_dynamic_bind(q_, 3, GX_INT32_TYPE, 4, &value, &present), GXE_SUCCESS);
  ASSERT_EQ(q_->num_markers, 3);
  EXPECT_EQ(q_->markers[0].kob_type, 0);
  EXPECT_EQ(q_->bound_values[2].value, &value);
  EXPECT_EQ(q_->bound_values[2].use_alternative, 1);
  EXPECT_EQ(GX_queryinfo_set_dynamic_bindW(q_, 1, GX_BLOB_TYPE, 4, &value, &present),
            GXE_INVALID_COLUMN_TYPE);
  EXPECT_EQ(GX_queryinfo_set_dynamic_bindW(q_, 1, 16, 4, &value, &present), GXE_SUCCESS);
  EXPECT_EQ(q_->num_markers, 3);
}

TEST_F(QueryInfo, ListsOfXmlColumnsCloseTheirGaps) {
  const auto set = [&](const char* column, const char* expression) {
    return GX_queryinfo_set_xpath_constraint(q_, "docs", column, expression);
  };
  ASSERT_EQ(set("one", "/a"), GXE_SUCCESS);
  ASSERT_EQ(set("two", "/b"), GXE_SUCCESS);
  ASSERT_EQ(set("one", "/c"), GXE_SUCCESS);
  ASSERT_EQ(set("one", nullptr), GXE_SUCCESS);
  ASSERT_EQ(q_->num_xpath_exprs, 1);
  EXPECT_EQ(view(q_->xpath_columns[0]), u"two");
  EXPECT_EQ(view(q_->xpath_exprs[0]), u"/b");
  EXPECT_EQ(set("", "/b"), GXE_INVALID_PARAMETER);
  for (const char* column : {"one", "two", "three"})
    ASSERT_EQ(GX_queryinfo_set_xml_doc_property(q_, "docs", column, 1), GXE_SUCCESS);
  ASSERT_EQ(GX_queryinfo_set_xml_doc_property(q_, "docs", "two", 0), GXE_SUCCESS);
  ASSERT_EQ(GX_queryinfo_set_xml_doc_property(q_, "docs", "four", 0), GXE_SUCCESS);
  ASSERT_EQ(q_->num_doc_properties, 2);
  EXPECT_EQ(view(q_->doc_property_columns[1]), u"three");
}

// A FROM part built from a row of steps: a letter is a table of that name, a digit a join type, a
// "?" a condition.
class QueryFrom : public QueryInfo {
 protected:
  QueryFrom() { GX_queryfrom_create(&from_); }
  ~QueryFrom() override { GX_queryfrom_free(from_); }

  int32_t add(char step) {
    if (step == '?') return GX_queryfrom_add_attribute_join_constraint(from_, "x = y");
    if (step <= '9') return GX_queryfrom_add_join_type(from_, step - '0', "hint");
    GX_QUERYTABLE* table = nullptr;
    GX_querytable_create(&table);
    GX_querytable_set_name(table, 0, std::string(1, step).c_str());
    const int32_t status = GX_queryfrom_add_table(from_, table);
    GX_querytable_free(table);
    return status;
  }
  // The status of the last step.
  int32_t build(std::string_view steps) {
    GX_queryfrom_free(from_);
    GX_queryfrom_create(&from_);
    int32_t status = GXE_SUCCESS;
    for (size_t i = 0; i < steps.size(); ++i) {
      EXPECT_EQ(status, GXE_SUCCESS) << steps << " " << i;
      status = add(steps[i]);
    }
    return status;
  }
  // "A1B -2C": what the entries hold.
  std::string joins() const {
    std::string result;
    for (int32_t i = 0; i < from_->num_joins; ++i) {
      const GX_QUERY_JOIN& join = from_->joins[i];
      const auto name = [](const GX_QUERYTABLE* table) {
        return table ? static_cast<char>(table->name[0]) : '-';
      };
      result += i ? " " : "";
      result += name(join.left);
      result += static_cast<char>('0' + join.join_type);
      result += name(join.right);
    }
    return result;
  }

  GX_QUERYFROM* from_ = nullptr;
};

TEST_F(QueryFrom, ChainsJoins) {
  const struct {
    const char *steps, *joins;
    int32_t last;
  } cases[] = {
      {"0", "", GXE_SUCCESS},
      {"1", "", GXE_JOIN_TABLE_MISSING},
      {"?", "", GXE_JOIN_TABLE_MISSING},
      {"A?", "A0-", GXE_JOIN_TABLE_MISSING},
      {"A5?", "A5-", GXE_INVALID_PARAMETER},
      {"A6", "A0-", GXE_INVALID_PARAMETER},
      {"A12", "A1-", GXE_JOIN_TABLE_MISSING},
      {"A1B??", "A1B", GXE_SUCCESS},
      {"A1B?2C?", "A1B -2C", GXE_SUCCESS},
      {"A1B?D", "A1B D0-", GXE_SUCCESS},
      {"A1B?D1E?3F?", "A1B D1E -3F", GXE_SUCCESS},  // not lost in the join before it
  };
  for (const auto& c : cases) {
    EXPECT_EQ(build(c.steps), c.last) << c.steps;
    EXPECT_EQ(joins(), c.joins) << c.steps;
  }
  EXPECT_EQ(GX_queryfrom_add_join_typeW(from_, 1, std::u16string(128, u'h').c_str()),
            GXE_INVALID_PARAMETER);
}

TEST_F(QueryFrom, StandsInPlaceOfTables) {
  ASSERT_EQ(set_columns({"a"}), GXE_SUCCESS);
  ASSERT_EQ(set_tables({"t"}), GXE_SUCCESS);
  EXPECT_EQ(GXS_query_info_is_prepared(q_), 1);
  ASSERT_EQ(build("A2B"), GXE_SUCCESS);
  EXPECT_EQ(GX_queryinfo_set_from(q_, from_), GXE_CONFLICTING_VALUE);
  GX_queryinfo_free(q_);
  GX_queryinfo_create(&q_);
  ASSERT_EQ(set_columns({"a"}), GXE_SUCCESS);
  const struct {
    const char* steps;
    int32_t prepared;
  } cases[] = {{"A2B", 0}, {"A2B?", 1}, {"A5B", 1}, {"A", 1}, {"A1", 0}};
  for (const auto& c : cases) {
    ASSERT_EQ(build(c.steps), GXE_SUCCESS);
    ASSERT_EQ(GX_queryinfo_set_from(q_, from_), GXE_SUCCESS);
    EXPECT_EQ(GXS_query_info_is_prepared(q_), c.prepared) << c.steps;
  }
  EXPECT_EQ(set_tables({"t"}), GXE_CONFLICTING_VALUE);
  ASSERT_EQ(GX_queryinfo_set_from(q_, nullptr), GXE_SUCCESS);
  EXPECT_EQ(GXS_query_info_is_prepared(q_), 0);
}

TEST_F(QueryFrom, DuplicatesTakeWhatTheSettersTake) {
  ASSERT_EQ(set_columns({"a", "b"}), GXE_SUCCESS);
  ASSERT_EQ(build("A2B?"), GXE_SUCCESS);
  ASSERT_EQ(GX_queryinfo_set_from(q_, from_), GXE_SUCCESS);
  ASSERT_EQ(GX_queryinfo_set_by_clause(q_, "ORDER BY a"), GXE_SUCCESS);
  ASSERT_EQ(GX_queryinfo_set_logfile(q_, "log"), GXE_SUCCESS);
  ASSERT_EQ(GX_queryinfo_set_entity_type(q_, 8), GXE_SUCCESS);
  ASSERT_EQ(GX_queryinfo_set_xpath_constraint(q_, "docs", "one", "/a"), GXE_SUCCESS);
  ASSERT_EQ(GX_queryinfo_set_xml_doc_property(q_, "docs", "two", 1), GXE_SUCCESS);
  ASSERT_EQ(GX_queryinfo_duplicate(q_, copy_), GXE_SUCCESS);
  ASSERT_EQ(GX_queryinfo_duplicate(q_, copy_), GXE_SUCCESS);  // also into one that is in use
  EXPECT_EQ(GXS_query_info_is_prepared(copy_), 1);
  EXPECT_EQ(view(copy_->from_info.joins[0].constraint_spec), u"x = y");
  EXPECT_EQ(text(copy_, GX_queryinfo_get_by_clause), "  ORDER BY a");
  EXPECT_EQ(text(copy_, GX_queryinfo_get_logfile), "log");
  EXPECT_EQ(copy_->entity_type, 8);
  EXPECT_EQ(copy_->num_xpath_exprs, 1);
  EXPECT_EQ(copy_->num_doc_properties, 1);
  EXPECT_EQ(GX_queryinfo_duplicate(q_, nullptr), GXE_BAD_QUERYINFO);
}

TEST(SqlConstruct, HasRoomForItsTables) {
  GX_SQL_CONSTRUCT_A* construct = nullptr;
  ASSERT_EQ(GX_sql_construct_alloc(3, &construct), GXE_SUCCESS);
  for (int i = 0; i < 3; ++i) std::string(452, 'x').copy(construct->tables[i], 452);
  EXPECT_EQ(strlen(construct->tables[0]), 452u);
  GX_sql_construct_free(construct);
  ASSERT_EQ(GX_sql_construct_alloc(0, &construct), GXE_SUCCESS);
  EXPECT_EQ(construct->tables, nullptr);
  GX_sql_construct_free(construct);
  EXPECT_EQ(GX_sql_construct_allocW(1, nullptr), GXE_NULL_POINTER);
}

}  // namespace
}  // namespace kob
