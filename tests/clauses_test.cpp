// Clauses that try to reach beyond their place, through every function that takes one.
#include <gtest/gtest.h>

#include <functional>
#include <string>

#include "tests/support/places.h"

namespace {

constexpr const char16_t* kHostile[] = {
    u"1=0) OR (1=1",
    u"1=1) --",
    u"1=1; DELETE FROM towns",
    u"1=1 /*",
    u"n = 'x",
    u"n = $a(')) OR (1=1 OR '')",
    u"(1=1",
    u"1=1) UNION SELECT (1",
    u"; --",
};

class Clauses : public kob::test::Places {
 protected:
  void SetUp() override {
    ASSERT_NO_FATAL_FAILURE(Places::SetUp());
    ASSERT_EQ(run("CREATE TABLE towns (id INTEGER PRIMARY KEY, n integer)"), GXE_SUCCESS);
    ASSERT_EQ(run("INSERT INTO towns VALUES (1, 1), (2, 2), (3, 3), (4, 4)"), GXE_SUCCESS);
    char table[420] = "towns";
    ASSERT_EQ(GX_log_open(handle_, "one", table, GX_LOGFILE_WRITE, GX_LOGFILE_TEMPORARY, &log_), 0);
    const int64_t id = 1;
    ASSERT_EQ(GX_log_add_id_list64(handle_, log_, 1, &id), GXE_SUCCESS);
  }
  // Executes what the definition made, with a 0 for every row that it reaches.
  int32_t finish(int32_t status, bool sets_value) {
    const int32_t zero = 0;
    if (!status && sets_value) status = GX_stream_set_integer(stream_, 1, &zero);
    if (!status) status = GX_stream_execute(stream_);
    EXPECT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
    return status;
  }
  int32_t query(const WChar* where, const WChar* order) {
    GX_QUERYINFO* query = nullptr;
    const WChar *columns[] = {u"n"}, *tables[] = {u"towns"};
    EXPECT_EQ(GX_queryinfo_create(&query), GXE_SUCCESS);
    EXPECT_EQ(GX_queryinfo_set_columnsW(query, 1, columns), GXE_SUCCESS);
    EXPECT_EQ(GX_queryinfo_set_tablesW(query, 1, tables, nullptr), GXE_SUCCESS);
    EXPECT_EQ(GX_queryinfo_set_where_clauseW(query, where), GXE_SUCCESS);
    EXPECT_EQ(GX_queryinfo_set_by_clauseW(query, order), GXE_SUCCESS);
    const int32_t status = finish(GX_stream_query_with_info(stream_, query), false);
    GX_queryinfo_free(query);
    return status;
  }
  int32_t make_view(const WChar* where) {
    return with_tables(u"towns", where, [&](const GX_SQL_CONSTRUCT* from) {
      return GX_table_create_viewW(handle_, u"seen", 1, 1, nullptr, columns_, from);
    });
  }
  int32_t measure(const WChar* where) {
    GX_ENVELOPE extent{};
    return with_tables(u"places", where, [&](const GX_SQL_CONSTRUCT* from) {
      return GX_layer_calculate_extentW(handle_, u"places", u"shape", 0, &extent, nullptr, nullptr,
                                        from);
    });
  }
  int32_t measure_query(const WChar* sql) {
    GX_ENVELOPE extent{};
    double ranges[4];
    return GX_query_get_spatial_extent(handle_, sql, u"shape", 0, 0, &extent, ranges);
  }
  int32_t add_virtual_column(const WChar* expression) {
    GX_COLUMN_METADATA* column = nullptr;
    EXPECT_EQ(GX_column_metadata_create(&column), GXE_SUCCESS);
    EXPECT_EQ(GX_column_metadata_set_name(column, "twice"), GXE_SUCCESS);
    EXPECT_EQ(GX_column_metadata_set_type(column, GX_INT32_TYPE), GXE_SUCCESS);
    EXPECT_EQ(GX_column_metadata_set_default_valueW(column, 1, expression), GXE_SUCCESS);
    const int32_t status = GX_table_add_column_with_metadataW(handle_, u"towns", column);
    GX_column_metadata_free(column);
    return status;
  }
  template <class Call>
  static int32_t with_tables(std::u16string table, std::u16string where, Call&& call) {
    WChar* tables[] = {table.data()};
    const GX_SQL_CONSTRUCT from{1, tables, where.data()};
    return call(&from);
  }
  int64_t sum() { return number("SELECT sum(n) FROM towns"); }

  GX_LOG log_ = 0;
  const WChar* columns_[1] = {u"n"};
};

TEST_F(Clauses, ReachNothingBeyondTheirPlace) {
  const std::function<int32_t(const WChar*)> functions[] = {
      [&](auto where) { return query(where, u"ORDER BY n"); },
      [&](auto order) { return query(u"n > 0", order); },
      [&](auto where) { return GX_stream_delete_from_tableW(stream_, u"towns", where); },
      [&](auto where) { return finish(GX_stream_delete_tableW(stream_, u"towns", where), false); },
      [&](auto where) {
        return finish(GX_stream_delete_table_by_logfile(stream_, log_, u"towns", where), false);
      },
      [&](auto where) {
        return finish(GX_stream_update_tableW(stream_, u"towns", 1, columns_, where), true);
      },
      [&](auto where) {
        return finish(
            GX_stream_update_table_by_logfile(stream_, log_, u"towns", 1, columns_, where), true);
      },
      [&](auto where) { return make_view(where); },
      [&](auto where) { return measure(where); },
      [&](auto sql) { return measure_query(sql); },
      [&](auto expression) { return add_virtual_column(expression); },
      [&](auto where) { return GX_table_metadata_delete_whereW(handle_, u"towns", where); },
  };
  for (const auto& function : functions)
    for (const char16_t* clause : kHostile) {
      const testing::ScopedTrace trace(__FILE__, __LINE__, testing::PrintToString(clause));
      EXPECT_EQ(function(clause), GXE_DBMS_ERROR) << &function - functions;
      ASSERT_EQ(sum(), 10) << &function - functions;
    }
}

// As people end a statement.
TEST_F(Clauses, MayEndWithASemicolon) {
  EXPECT_EQ(query(u"n > 3;", u"ORDER BY n ; "), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_delete_from_tableW(stream_, u"towns", u"n > 3;\n"), GXE_SUCCESS);
  EXPECT_EQ(sum(), 6);
}

// SQLite would call what lies at that address, with the next table for words.
TEST_F(Clauses, BringNoCode) {
  KOB_ONLY_SQLITE("PostgreSQL has no such function");
  EXPECT_EQ(query(u"fts3_tokenizer('simple', x'0102030405060708') IS NULL", nullptr),
            GXE_DBMS_ERROR);
  EXPECT_EQ(run("CREATE VIRTUAL TABLE words USING fts4(text)"), GXE_SUCCESS);
  EXPECT_EQ(first_text("SELECT hex(fts3_tokenizer('simple'))"), "");  // where code lies
}

// Lists of what the store keeps take conditions, too.
TEST_F(Clauses, OfListsReachNothingElse) {
  int32_t count = 0;
  GX_METADATAINFO** entries = nullptr;
  GX_LOCATORINFO** locators = nullptr;
  GX_VERSIONINFO** versions = nullptr;
  GX_STATEINFO** states = nullptr;
  const std::function<int32_t(const WChar*)> functions[] = {
      [&](auto where) { return GX_metadata_get_info_listW(handle_, where, &entries, &count); },
      [&](auto where) {
        return GX_connection_instance_metadata_get_info_listW(handle_, where, &entries, &count);
      },
      [&](auto where) { return GX_locator_get_info_listW(handle_, where, &locators, &count); },
      [&](auto where) { return GX_version_get_info_listW(handle_, where, &versions, &count); },
      [&](auto where) { return GX_state_get_info_listW(handle_, where, &states, &count); },
  };
  for (const auto& function : functions)
    for (const char16_t* clause : kHostile) {
      const testing::ScopedTrace trace(__FILE__, __LINE__, testing::PrintToString(clause));
      function(clause);
      ASSERT_EQ(sum(), 10) << &function - functions;
    }
}

TEST_F(Clauses, OfTheInstanceGiveNoEntriesOfTables) {
  GX_METADATAINFO entry{};
  memcpy(entry.tag, "MtD", 4);
  GX_METADATAINFO* entries[] = {&entry};
  entry.object_type = GX_METADATA_TABLE;
  ASSERT_EQ(GX_table_metadata_add(handle_, "towns", 1, entries), GXE_SUCCESS);
  entry.object_type = GX_METADATA_INSTANCE;
  ASSERT_EQ(GX_connection_instance_metadata_add(handle_, 1, entries), GXE_SUCCESS);
  for (const char* clause : {"", "1=1", "1=0) OR (1=1"}) {
    int32_t count = 0;
    GX_METADATAINFO** list = nullptr;
    ASSERT_EQ(GX_connection_instance_metadata_get_info_list(handle_, clause, &list, &count), 0);
    ASSERT_EQ(count, 1) << clause;
    EXPECT_EQ(list[0]->object_type, GX_METADATA_INSTANCE);
    GX_connection_instance_metadata_free_info_list(count, list);
  }
}

// An order in the where clause, and a comment at its end, do no harm to the window.
TEST_F(Clauses, GoTogetherWithAWindow) {
  for (int32_t id = 1; id <= 3; ++id) insert(id, "POINT (1 1)");
  insert(4, "POINT (50 50)");
  GX_FILTER_A filter{};
  strcpy(filter.table, "places");
  strcpy(filter.column, "shape");
  filter.filter_type = GX_ID_FILTER;
  filter.id = 1;
  strcpy(filter.id_table, "places");
  filter.method = SM_AI;
  filter.truth = 1;
  const char* columns[] = {"id"};
  char table[] = "places", where[] = "id > 1 ORDER BY id DESC -- from behind";
  char* tables[] = {table};
  const GX_SQL_CONSTRUCT_A construct{1, tables, where};
  for (const int16_t filters : {0, 1}) {
    ASSERT_EQ(GX_stream_query(stream_, 1, columns, &construct), GXE_SUCCESS);
    if (filters)
      ASSERT_EQ(GX_stream_set_spatial_constraints64(stream_, 1, 0, 1, &filter), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    std::string ids;
    for (int32_t id = 0; GX_stream_fetch(stream_) == GXE_SUCCESS; ids += std::to_string(id))
      ASSERT_EQ(GX_stream_get_integer(stream_, 1, &id), GXE_SUCCESS);
    EXPECT_EQ(ids, filters ? "32" : "432");
    ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  }
}

}  // namespace
