// Pieces of SQL that the server makes.
#include "kob/sql_fragments.h"

#include <gtest/gtest.h>

#include <memory>
#include <vector>

#include "tests/support/store.h"

namespace {

using SqlFragments = kob::test::Store;

TEST_F(SqlFragments, PagesOfAResult) {
  int32_t level = 0, order = 0;
  ASSERT_EQ(GX_connection_get_pagination_support(handle_, &level), GXE_SUCCESS);
  EXPECT_GT(level, 0);
  ASSERT_EQ(GX_connection_get_pagination_bind_order(handle_, &order), GXE_SUCCESS);
  EXPECT_EQ(order, 2);
  char clause[1062] = "";
  EXPECT_EQ(GX_connection_get_pagination_sql(handle_, nullptr, clause), GXE_INVALID_PAGINATION);
  ASSERT_EQ(GX_connection_get_pagination_sql(handle_, "id", clause), GXE_SUCCESS);

  ASSERT_EQ(run("CREATE TABLE t (id integer)"), GXE_SUCCESS);
  ASSERT_EQ(run("INSERT INTO t VALUES (1), (2), (3), (4)"), GXE_SUCCESS);
  int32_t count = 2, offset = 1;
  uint16_t present = GX_VALUE_PRESENT;
  ASSERT_EQ(GX_stream_set_dynamic_bind(stream_, 1, GX_INT32_TYPE, 4, &count, &present), 0);
  ASSERT_EQ(GX_stream_set_dynamic_bind(stream_, 2, GX_INT32_TYPE, 4, &offset, &present), 0);
  const std::string query = std::string("SELECT id FROM t ORDER BY id") + clause;
  ASSERT_EQ(GX_stream_prepare_sql(stream_, query.c_str()), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  std::vector<int32_t> ids;
  for (int32_t id; GX_stream_fetch(stream_) == GXE_SUCCESS; ids.push_back(id))
    ASSERT_EQ(GX_stream_get_integer(stream_, 1, &id), GXE_SUCCESS);
  EXPECT_EQ(ids, (std::vector<int32_t>{2, 3}));
}

TEST_F(SqlFragments, ConditionsAndHashesForTheSqlOfClients) {
  GX_LAYERINFO layer{};
  memcpy(layer.tag, "LaY", 4);
  layer.eflags = GX_POINT_TYPE_MASK;
  std::u16string_view(u"t").copy(layer.table, 159);
  std::u16string_view(u"shape").copy(layer.spatial_column, 127);
  ASSERT_EQ(GX_coordref_create(&layer.coordref), 0);
  ASSERT_EQ(run("CREATE TABLE t (id integer)"), 0);
  ASSERT_EQ(GX_layer_create(handle_, &layer, 0, 0), 0);
  GX_coordref_free(layer.coordref);
  ASSERT_EQ(run("INSERT INTO t (id) VALUES (1), (2)"), 0);
  const auto count = [this](const WChar* condition) {
    int32_t found = -1;
    EXPECT_EQ(GX_stream_prepare_sqlW(
                  stream_, (u"SELECT count(*) FROM t WHERE " + std::u16string(condition)).c_str()),
              0);
    EXPECT_EQ(GX_stream_execute(stream_), 0);
    EXPECT_EQ(GX_stream_fetch(stream_), 0);
    EXPECT_EQ(GX_stream_get_integer(stream_, 1, &found), 0);
    EXPECT_EQ(GX_stream_close(stream_, 1), 0);
    return found;
  };
  WChar sql[2000];
  ASSERT_EQ(GX_connection_get_entity_filter_sql(handle_, u"shape", 1, 1, sql), 0);
  EXPECT_EQ(count(sql), 0);  // there are rows, but no shapes
  ASSERT_EQ(GX_connection_get_srid_shapetype_filter_sql(handle_, u"t.shape", 1, 2, 1, sql), 0);
  EXPECT_EQ(count(sql), 0);
  const WChar* columns[] = {u"id", u""};
  ASSERT_EQ(GX_connection_get_oid_hash_sql(handle_, 2, columns, sql), 0);
  // The number may not change with a release.
  EXPECT_EQ(count((std::u16string(sql) + u" = -5241303468952199912").c_str()), 1);
}

// A refusal takes all of the request, so that the next one is understood.
TEST_F(SqlFragments, WhatSqliteHasNoWordsForIsRefused) {
  std::u16string text(2000, u'\0');
  WChar* out = text.data();
  EXPECT_EQ(GX_connection_get_spatial_filter_sqlW(handle_, u"shape", 1, 8, u"T********", out),
            GXE_DBMS_UNSUPPORTED);
  EXPECT_EQ(GX_connection_get_spatial_filter_sqlW(handle_, u"shape", 1, 8, u"T*********", out),
            GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_connection_get_entity_filter_sql(handle_, u"shape", 1, 16, out),
            GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_connection_get_cte_filter(handle_, 1, out), GXE_DBMS_UNSUPPORTED);
  EXPECT_EQ(GX_connection_materialize_spatial_analysis_sql(handle_, u"SELECT 1", u"t", 1),
            GXE_DBMS_UNSUPPORTED);

  const auto info = std::make_unique<GX_DBANALYSISINFO>();
  memcpy(info->tag, "DbA", 4);
  WChar* statement = nullptr;
  EXPECT_EQ(GX_connection_get_spatial_analysis_sql(handle_, info.get(), &statement),
            GXE_NULL_POINTER);
  WChar name[551] = u"id", *names[] = {name};
  info->column_list = names;
  info->num_columns = 1;
  for (WChar* field :
       {info->src_table_name, info->src_column_name, info->tgt_table_name, info->tgt_column_name})
    field[0] = u't';
  info->src_operation = 2;
  EXPECT_EQ(GX_connection_get_spatial_analysis_sql(handle_, info.get(), &statement),
            GXE_UNSUPPORTED);
  info->src_operation = 1;
  EXPECT_EQ(GX_connection_get_spatial_analysis_sql(handle_, info.get(), &statement),
            GXE_DBMS_UNSUPPORTED);
  EXPECT_GT(GX_connection_get_server_time(handle_), 0);
}

}  // namespace
