#include "kob/column_statistics.h"

#include <gtest/gtest.h>

#include "base/protocol/construct_record.h"
#include "base/protocol/query_record.h"
#include "tests/support/scripted_connection.h"

namespace kob {
namespace {

class ColumnStatistics : public testing::Test {
 protected:
  auto construct() {
    return by([](CHANLSYS* channel) {
      GX_SQL_CONSTRUCT construct{};
      const int32_t status = CH_read_construct(channel, &construct);
      free(construct.tables);
      free(construct.where);
      return status;
    });
  }
  WChar table_[2] = u"t";
  WChar* tables_[1] = {table_};
  const GX_SQL_CONSTRUCT construct_{1, tables_, nullptr};
  GX_STATS* stats_ = nullptr;
};

TEST_F(ColumnStatistics, CountsBeyond32Bits) {
  constexpr int64_t kCount = 3'000'000'000;
  ScriptedConnection connection({
      expects(Command::AttributeStats, u"a", 16, construct(), 0),
      sends(0, kCount),
      expects(Command::AttributeStats, u"a", 16, construct(), 0),
      sends(0, kCount),
  });
  ASSERT_EQ(GX_table_calculate_stats64W(connection.handle(), u"a", 16, &construct_, 0, &stats_),
            GXE_SUCCESS);
  EXPECT_EQ(stats_->count, kCount);
  GX_table_free_stats64W(stats_);
  EXPECT_EQ(GX_table_calculate_statsW(connection.handle(), u"a", 16, &construct_, 0, &stats_),
            GXE_OVERFLOW_32BIT);
  EXPECT_EQ(stats_, nullptr);
}

TEST_F(ColumnStatistics, NumbersThatAPeerCanNotMeanEndTheConnection) {
  for (const auto& [count, longest] : {std::pair{-1, 5}, {2, -1}, {2, INT32_MAX}}) {
    ScriptedConnection connection({
        expects(Command::AttributeStats, u"a", 32, construct(), 0),
        sends(GXE_STATISTICS_TRUNCATED, count, int32_t{GX_STRING_TYPE}, longest),
    });
    EXPECT_EQ(GX_table_calculate_stats64W(connection.handle(), u"a", 32, &construct_, 0, &stats_),
              GXE_NETWORK_IO);
    EXPECT_EQ(stats_, nullptr);
  }
}

TEST_F(ColumnStatistics, AskOnlyForWhatThereIs) {
  ScriptedConnection connection({});
  const auto ask = [&](const WChar* column, int32_t mask, int32_t most) {
    return GX_table_calculate_stats64W(connection.handle(), column, mask, &construct_, most,
                                       &stats_);
  };
  EXPECT_EQ(ask(nullptr, 16, 0), GXE_NULL_POINTER);
  EXPECT_EQ(ask(u"", 17, 0), GXE_INVALID_PARAMETER);
  EXPECT_EQ(ask(u"a", 64, 0), GXE_INVALID_PARAMETER);
  EXPECT_EQ(ask(u"a", 16, -1), GXE_INVALID_PARAMETER);
  Text table(453, u't');  // no server has room for it
  tables_[0] = table.data();
  EXPECT_EQ(ask(u"a", 16, 0), GXE_INVALID_PARAMETER);
}

// 246 stands for all that a server knows. Without the engine's own tables there is no more than the
// user's table, which older servers do not take for all.
TEST_F(ColumnStatistics, OfTheDbmsAreThoseThatTheServerKnows) {
  constexpr int32_t kNothing = 0;
  const struct {
    int32_t release;
    bool has_engine;
    int32_t asked, sent;
  } cases[] = {{81100, true, 246, 126}, {81200, true, 246, 118},       {90000, true, 246, 246},
               {90000, false, 246, 32}, {89000, false, 246, kNothing}, {90000, false, 4, kNothing}};
  for (const auto& c : cases) {
    ScriptedPeer::Steps script;
    if (c.sent != kNothing)
      for (const auto& more :
           {expects(Command::TableDescribe, u"t"), sends(GXE_NOT_ALLOWED),
            expects(Command::TableUpdateDbmsStats, u"t", u"", u"", c.sent), sends(0)})
        script.insert(script.end(), more.begin(), more.end());
    ScriptedConnection connection({script}, {.server = c.release});
    connection.state().has_engine_tables = c.has_engine;
    EXPECT_EQ(GX_table_update_dbms_statsW(connection.handle(), u"t", nullptr, nullptr, c.asked),
              c.sent == kNothing ? GXE_UNSUPPORTED : GXE_SUCCESS)
        << &c - cases;
  }
}

}  // namespace
}  // namespace kob
