#include "kob/table_cells.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <memory>

#include "base/protocol/analysis_record.h"
#include "base/protocol/table_record.h"
#include "base/system/text.h"
#include "tests/support/scripted_connection.h"

namespace kob {
namespace {

struct Free {
  void operator()(GX_AGGREGATELODINFO* cells) const { GX_aggregatelodinfo_free(cells, 0); }
};
using Cells = std::unique_ptr<GX_AGGREGATELODINFO, Free>;

Cells make_cells() {
  GX_AGGREGATELODINFO* made = nullptr;
  EXPECT_EQ(GX_aggregatelodinfo_create(&made, 1, 1, 1), 0);
  GX_aggregatelodinfo_set_table_name(made, u"trees");
  GX_aggregatelodinfo_add_bin_type(made, GX_BIN_ZIDARIROZ);
  GX_aggregatelodinfo_add_srid(made, 3857);
  GX_aggregatelodinfo_set_static(made, 1);
  GX_aggregatelodinfo_set_lods(made, 1, 26);
  put(made->stats[0].column_name, u"height");
  made->stats[0].stat_type = GX_AVERAGE_STATS;
  return Cells(made);
}

class CellsTest : public testing::Test {
 protected:
  GX_CONNECTION* open(std::initializer_list<ScriptedPeer::Steps> script) {
    connection_ = std::make_unique<ScriptedConnection>(script);
    connection_->state().column_names = {128, 128};
    NamingRules& rules = connection_->state().naming_rules = NamingRules::from(0, u" . ");
    rules.known = true;
    return connection_->handle();
  }
  std::unique_ptr<ScriptedConnection> connection_;
  Cells cells_ = make_cells();
};

TEST_F(CellsTest, ADescriptionIsCheckedBeforeItIsSent) {
  GX_CONNECTION* const none = open({});
  const auto enable = [&](auto&& change) {
    Cells cells = make_cells();
    change(*cells);
    return GX_table_aggregate_enable_lod(none, cells.get(), u"shape");
  };
  const struct {
    void (*change)(GX_AGGREGATELODINFO&);
    int32_t status;
  } cases[] = {
      {[](auto& c) { c.max_lod = 27; }, GXE_INVALID_PARAMETER},
      {[](auto& c) { c.bin_types[0] = GX_BIN_GEOHASH, c.max_lod = 11; }, GXE_INVALID_PARAMETER},
      {[](auto& c) { c.bin_types[0] = 0; }, GXE_INVALID_BIN_TYPE},  // nothing but a free slot
      {[](auto& c) { c.num_bin_types = 0; }, GXE_INVALID_PARAMETER},
      {[](auto& c) { c.srids[0] = 0; }, GXE_INVALID_PARAMETER},
      {[](auto& c) { c.min_lod = 0; }, GXE_INVALID_PARAMETER},
      {[](auto& c) { c.stats[0].column_name[0] = 0; }, GXE_INVALID_COLUMN_DEFINITION},
      {[](auto& c) { c.stats[0].stat_type = 45; }, GXE_INVALID_COLUMN_TYPE},
      {[](auto& c) { std::ranges::fill(c.table_name, u'x'); }, GXE_INVALID_PARAMETER},
  };
  for (const auto& [change, status] : cases) EXPECT_EQ(enable(change), status);
  EXPECT_EQ(GX_table_aggregate_enable_lod(none, cells_.get(), u""), GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_table_aggregate_enable_lod(none, nullptr, u"shape"), GXE_BAD_AGGREGATELODINFO);
}

TEST_F(CellsTest, CellsThatAreNotKeptNeedNoLevels) {
  cells_->is_static = 0;
  cells_->min_lod = 0;
  GX_CONNECTION* const handle =
      open({expects(Command::AggregateEnableLodExtended, by([&](CHANLSYS* c) {
                      GX_AGGREGATELODINFO read{};
                      const int32_t status = CH_read_aggregate_lod(c, &read);
                      const Cells owner(new (std::malloc(sizeof read)) GX_AGGREGATELODINFO(read));
                      EXPECT_EQ(view(read.table_name), u"trees");
                      return status;
                    }),
                    u"shape", u"trees_cells"),
            sends(0)});
  EXPECT_EQ(GX_table_aggregate_enable_lod_extended(handle, cells_.get(), u"shape", u"trees_cells"),
            0);
}

auto cells_on(GX_AGGREGATELODINFO& sent) {
  return by([&](CHANLSYS* c) { return CH_write_aggregate_lod(c, &sent); });
}
ScriptedPeer::Step asks_for_cells() {
  return script::expect(by([](CHANLSYS* c) {
    GX_AGGREGATELODINFO read{};
    const int32_t status = CH_read_aggregate_lod(c, &read);
    std::free(read.bin_types), std::free(read.srids), std::free(read.stats);
    return status;
  }));
}

TEST_F(CellsTest, ADescriptionIsReplacedWholeOrNotAtAll) {
  Cells told = make_cells();
  GX_aggregatelodinfo_add_srid(told.get(), 25832);
  GX_CONNECTION* const handle = open({expects(Command::AggregateDescribe, u"trees"),
                                      {asks_for_cells()},
                                      sends(GXE_TABLE_NOT_AGGREGATED),
                                      expects(Command::AggregateDescribe, u"trees"),
                                      {asks_for_cells()},
                                      sends(0, cells_on(*told)),
                                      expects(Command::AggregateDescribe, u"trees"),
                                      {asks_for_cells()},
                                      sends(0)});  // and the link ends
  EXPECT_EQ(GX_table_aggregate_describe(handle, u"trees", cells_.get()), GXE_TABLE_NOT_AGGREGATED);
  EXPECT_EQ(cells_->num_srids, 1);
  EXPECT_EQ(GX_table_aggregate_describe(handle, u"trees", cells_.get()), 0);
  ASSERT_EQ(cells_->num_srids, 2);
  EXPECT_EQ(cells_->srids[1], 25832);
  EXPECT_EQ(GX_table_aggregate_describe(handle, u"trees", cells_.get()), GXE_NETWORK_IO);
  ASSERT_EQ(cells_->num_srids, 2);
  EXPECT_EQ(cells_->srids[1], 25832);
}

TEST_F(CellsTest, TablesOfTheEngineHaveNone) {
  GX_CONNECTION* const handle =
      open({expects(Command::AggregateIsEnabled, u"gis.trees"), sends(0, int16_t{1}, 4)});
  int32_t enabled = 7, type = 9;
  for (const WChar* name : {u"gis.MVL_Items", u"gis.mvl_itemrelationships_VW", u"MVL_Conflicts"}) {
    EXPECT_EQ(GX_table_aggregate_is_enabled(handle, name, &enabled, &type), 0);
    EXPECT_EQ(enabled, 0);
    EXPECT_EQ(type, 9);
  }
  EXPECT_EQ(GX_table_aggregate_is_enabled(handle, u"gis.trees", &enabled, &type), 0);
  EXPECT_EQ(enabled, 1);
  EXPECT_EQ(type, GX_BIN_POINTY_GEOHEX);
}

auto statistics(int16_t expected) {
  return by([expected](CHANLSYS* c) {
    int16_t count = 0;
    GX_STAT_DESC* stats = nullptr;
    const int32_t status = CH_read_stat_desc(c, &count, &stats);
    std::free(stats);
    EXPECT_EQ(count, expected);
    return status;
  });
}

TEST_F(CellsTest, EachLevelHasItsFigures) {
  const double sent[] = {1, 2, 3, 0.1, 0.2, 0.3};
  const auto doubles = [&](int from) {
    return by([&sent, from](CHANLSYS* c) { return CH_write_lfloat_array(c, sent + from, 3); });
  };
  GX_CONNECTION* const handle = open({expects(Command::AggregateGetFieldLodStats, u"trees",
                                              statistics(1), 3, 3857, 3, 5, by([](CHANLSYS* c) {
                                                WChar* clause = nullptr;
                                                const int32_t status =
                                                    CH_read_dynamic_string(c, &clause);
                                                std::free(clause);
                                                return status;
                                              }),
                                              1),
                                      sends(0, doubles(0), doubles(3))});
  double means[4] = {0, 0, 0, 9}, deviations[4] = {0, 0, 0, 9};
  const auto ask = [&](int32_t bin, int32_t min, double* into) {
    return GX_table_aggregate_get_field_lod_stats(handle, u"trees", cells_->stats[0], bin, 3857,
                                                  min, 5, u"height > 3", 1, into, deviations);
  };
  EXPECT_EQ(ask(5, 3, means), GXE_INVALID_BIN_TYPE);
  EXPECT_EQ(ask(3, 6, means), GXE_INVALID_PARAMETER);
  EXPECT_EQ(ask(3, 3, nullptr), GXE_NULL_POINTER);
  EXPECT_EQ(ask(3, 3, means), 0);
  EXPECT_EQ(means[2], 3);
  EXPECT_EQ(deviations[2], 0.3);
  EXPECT_EQ(means[3] + deviations[3], 18);
}

TEST_F(CellsTest, QueriesOfALevel) {
  const auto no_clause = by([](CHANLSYS* c) {
    WChar* clause = nullptr;
    return CH_read_dynamic_string(c, &clause);
  });
  GX_CONNECTION* const handle = open(
      {expects(Command::AggregateQueryIsDynamic, u"trees", 1, 4326, 6, int16_t{1}, statistics(0)),
       sends(0, int16_t{1}, u"shape"),
       expects(Command::AggregateGenerateLodQuery, u"trees", 1, 4326, statistics(1), no_clause, u"",
               u"shape", int16_t{0}, 6, 0, 0),
       sends(0, by([](CHANLSYS* c) { return CH_write_dynamic_string(c, u"SELECT 1"); }))});
  int32_t dynamic = 0;
  WChar column[129];
  const auto is_dynamic = [&](int32_t bin, WChar* into) {
    return GX_table_aggregate_query_is_dynamic(handle, u"trees", bin, 4326, 6, 5, 3, nullptr,
                                               &dynamic, into);
  };
  EXPECT_EQ(is_dynamic(5, column), GXE_INVALID_PARAMETER);
  EXPECT_EQ(is_dynamic(1, nullptr), GXE_NULL_POINTER);
  EXPECT_EQ(is_dynamic(1, column), 0);
  EXPECT_EQ(dynamic, 1);
  EXPECT_EQ(view(column), u"shape");

  WChar* sql = nullptr;
  EXPECT_EQ(GX_table_aggregate_generate_lod_query(handle, u"trees", 1, 4326, 1, cells_->stats,
                                                  nullptr, nullptr, u"shape", 0, 6, 0, 0, &sql),
            0);
  EXPECT_EQ(view(sql), u"SELECT 1");
  GX_table_aggregate_free_sql(&sql);
  GX_table_aggregate_free_sql(&sql);
  EXPECT_EQ(sql, nullptr);
}

}  // namespace
}  // namespace kob
