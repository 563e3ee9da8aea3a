#include "kob/column_statistics.h"

#include <gtest/gtest.h>

#include "client/protocol/construct_record.h"
#include "client/protocol/query_record.h"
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
}

}  // namespace
}  // namespace kob
