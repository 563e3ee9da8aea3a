// Settings and look-ups against servers that have what SQLite hasn't.
#include <gtest/gtest.h>

#include <cmath>
#include <optional>

#include "base/protocol/column_record.h"
#include "base/protocol/construct_record.h"
#include "base/protocol/metadata_record.h"
#include "base/protocol/query_record.h"
#include "base/protocol/release_query.h"
#include "base/system/dbms.h"
#include "client/stream/stream.h"
#include "kob/metadata.h"
#include "tests/support/scripted_connection.h"

namespace kob {
namespace {

// Each script lists what the client must send, in order, and what it gets back. A call that the
// client refuses by itself has no step there, so the scripts also show what must not reach the
// server.
class StreamOfServer : public testing::Test {
 protected:
  void begin(std::initializer_list<ScriptedPeer::Steps> script, int32_t dbms = kOracle,
             int32_t release = 0) {
    Releases releases{};
    // 0 keeps the default releases; 92003 or 89313 makes the server an older one.
    if (release) releases.server = release;
    connection_.reset();
    connection_.emplace(script, releases);
    connection_->state().column_names = {128, 128};
    // Decides which states are taken: kOracle refuses -1, kSqlite reads it as the base.
    connection_->state().dbms_id = dbms;
    // A failed ASSERT leaves begin() only, not the test that called it.
    ASSERT_EQ(GX_stream_create(connection_->handle(), &stream_), GXE_SUCCESS);
  }

  // What is sent as the second state with type 0. The scripts spell ids for newer servers as
  // int64_t and for older ones as int.
  static constexpr int64_t kBase = -1;
  std::optional<ScriptedConnection> connection_;
  GX_STREAM* stream_ = nullptr;
};

auto creates() {
  return expects(Command::CreateStream);
}
// The 7 is the id of the stream, which comes first in each later command.
auto created() {
  return sends(7, 1000, 1000, 10, 0);
}

TEST_F(StreamOfServer, ReadsStates) {
  begin({creates(), created(), expects(Command::StreamSetState, 7, int64_t{0}, kBase, 0), sends(0),
         expects(Command::StreamSetState, 7, int64_t{5}, int64_t{3}, 1), sends(0)});
  // Type 0 ignores the 9, and kBase is sent in its place.
  EXPECT_EQ(GX_stream_set_state(stream_, 0, 9, 0), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_set_state(stream_, 5, 3, 1), GXE_SUCCESS);
  // From here on nothing is sent: equal states, a negative second state, -1 on kOracle and a type
  // above 11 are refused by the client.
  EXPECT_EQ(GX_stream_set_state(stream_, 5, 5, 1), GXE_SAME_STATE);
  EXPECT_EQ(GX_stream_set_state(stream_, 5, -1, 1), GXE_INVALID_STATE_ID);
  EXPECT_EQ(GX_stream_set_state(stream_, -1, 0, 0), GXE_INVALID_STATE_ID);
  EXPECT_EQ(GX_stream_set_state(stream_, 5, 0, 12), GXE_INVALID_PARAMETER);
  // Old servers take 32 bits.
  begin({creates(), created(), expects(Command::StreamSetState, 7, 5, -1, 0), sends(0)}, kOracle,
        92003);
  // 2147483648 is one more than INT32_MAX. The script has only the call with 5, so this one must
  // fail before it is sent.
  EXPECT_EQ(GX_stream_set_state64(stream_, int64_t{1} << 31, 0, 0), GXE_INVALID_ID_RANGE);
  EXPECT_EQ(GX_stream_set_state64(stream_, 5, 0, 0), GXE_SUCCESS);
}

TEST_F(StreamOfServer, GoesBackToTheBaseState) {
  // Four calls, but two messages: only those that change the state of the stream.
  begin({creates(), created(), expects(Command::StreamSetState, 7, int64_t{7}, kBase, 0), sends(0),
         expects(Command::StreamSetState, 7, int64_t{0}, kBase, 0), sends(0)},
        kSqlite);
  EXPECT_EQ(GX_stream_set_state(stream_, 0, 0, 0), GXE_SUCCESS);  // nothing to tell yet
  EXPECT_EQ(GX_stream_set_state(stream_, 7, 0, 0), GXE_SUCCESS);
  // Sent as 0, because state 7 was set. The same call after it finds the stream at its base and
  // sends nothing.
  EXPECT_EQ(GX_stream_set_state(stream_, -1, 0, 0), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_set_state(stream_, -1, 0, 0), GXE_SUCCESS);
}

TEST_F(StreamOfServer, ReadsBranchesAtMoments) {
  constexpr double kEnd = 2958464.99999;
  // Passes on the status of reading a date; the value itself isn't compared.
  const auto moment = by([](CHANLSYS* channel) {
    double read = 0;
    return CH_read_oledate(channel, &read);
  });
  // Only the first two cases are sent. The second is given as branch 3 with type 7 and arrives as
  // branch 0 with type 0.
  begin({creates(), created(), expects(Command::StreamSetBranchMoment, 7, 3, moment, moment, 8),
         sends(0), expects(Command::StreamSetBranchMoment, 7, 0, moment, moment, 0), sends(0)});
  // The refused rows break one rule each: the last moment with a type other than 8, NaN, a from of
  // 0 on a branch with type 10, a negative branch, a type above 11.
  const struct {
    int32_t branch;
    double from, to;
    int32_t type, status;
  } cases[] = {
      {3, 40000, kEnd, 8, GXE_SUCCESS},
      {3, 40000, 50000, 7, GXE_SUCCESS},
      {3, 40000, kEnd, 1, GXE_INVALID_BRANCH_MOMENT},
      {3, NAN, 40000, 1, GXE_INVALID_BRANCH_MOMENT},
      {3, 0, 40000, 10, GXE_INVALID_BRANCH_MOMENT},
      {-1, 0, 0, 0, GXE_INVALID_BRANCH_ID},
      {0, 0, 0, 12, GXE_INVALID_PARAMETER},
  };
  // Has to be a reference: &c - cases then gives the number of the failing row.
  for (const auto& c : cases)
    EXPECT_EQ(GX_stream_set_branch_moment(stream_, c.branch, c.from, c.to, c.type), c.status)
        << &c - cases;
}

TEST_F(StreamOfServer, ListsWhatAnArchiveChanged) {
  const auto date = by([](CHANLSYS* channel) {
    double read = 0;
    return CH_read_oledate(channel, &read);
  });
  // A list goes out as its length and then its ids, an empty one as the length alone. The lambda
  // keeps a copy, as the parameter is gone by the time it runs.
  const auto ids = [](std::vector<int64_t> list) {
    return by([list](CHANLSYS* channel) {
      const auto count = static_cast<int64_t>(list.size());
      const int32_t status = CH_write_int64(channel, count);
      return status || !count ? status : CH_write_fid_array(channel, list.data(), count);
    });
  };
  const auto asks = [&] { return expects(Command::QueryArchiveDifferences, 7, u"a", date, date); };
  // The first answer has an empty list in the middle, the second an id of 2147483648, which an
  // int32_t can't hold.
  begin({creates(), created(), asks(), sends(0, ids({1, 2}), ids({}), ids({3})), asks(),
         sends(0, ids({1}), ids({int64_t{1} << 31}), ids({}))});
  int32_t counts[3];
  int32_t* lists[3];
  const auto ask = [&] {
    return GX_stream_query_archive_differences(stream_, u"a", 1, 2, &counts[0], &lists[0],
                                               &counts[1], &lists[1], &counts[2], &lists[2]);
  };
  ASSERT_EQ(ask(), GXE_SUCCESS);
  EXPECT_EQ(counts[0], 2);
  EXPECT_EQ(lists[0][1], 2);
  // An empty list comes back as null, and the call that frees the three takes it like that.
  EXPECT_EQ(lists[1], nullptr);
  EXPECT_EQ(lists[2][0], 3);
  EXPECT_EQ(GX_archive_differences_free(lists[0], lists[1], lists[2]), GXE_SUCCESS);
  // One id too large fails the whole call. The first list would have fitted, but it isn't handed
  // out either: all counts are 0 and all pointers null.
  EXPECT_EQ(ask(), GXE_OVERFLOW_32BIT);
  for (int i = 0; i < 3; ++i) {
    EXPECT_EQ(counts[i], 0);
    EXPECT_EQ(lists[i], nullptr);
  }
}

TEST_F(StreamOfServer, LogsTheRowsOfUuids) {
  // One more than a uint32_t has bits, so the answer on missing ids takes two words.
  const std::vector<const WChar*> uuids(33, u"{01234567-89AB-CDEF-0123-456789ABCDEF}");
  GX_LOGINFO log{}, written{};
  put(written.table_name, u"t");
  begin({creates(), created(),
         expects(Command::QueryRowidByUuid, 7, u"t", u"id", int64_t{33}, by([](CHANLSYS* channel) {
                   // Checks that 33 strings can be read, not what they say.
                   const WChar* read[33];
                   return CH_read_wcharptr_array(channel, read, 33);
                 })),
         sends(0, by([&](CHANLSYS* channel) { return CH_write_logfile(channel, &written); }),
               uint32_t{0x80000000}, uint32_t{1})});
  // The third word is a guard: it must still be 9 after the call.
  uint32_t missing[3] = {9, 9, 9};
  const auto ask = [&] {
    return GX_stream_query_rowid_by_uuidW(stream_, u"t", u"id", uuids.data(), 33, missing, &log);
  };
  // A log without its tag is refused before anything is sent; the one query in the script belongs
  // to the next call.
  EXPECT_EQ(ask(), GXE_BAD_LOGINFO);
  // Three letters and the closing zero.
  memcpy(log.tag, "LoG", 4);
  ASSERT_EQ(ask(), GXE_SUCCESS);
  EXPECT_STREQ(log.tag, "LoG");
  EXPECT_EQ(view(log.table_name), u"t");
  EXPECT_EQ(missing[0], 0x80000000);
  EXPECT_EQ(missing[1], 1u);
  EXPECT_EQ(missing[2], 9u);
}

TEST_F(StreamOfServer, RepeatsTheMomentsOfAPredefinedQuery) {
  GX_COLUMN_DEF column{};
  column.kob_type = GX_INT32_TYPE;
  // A bind arrives as an indicator and then the number. A failed read or another number gives 1,
  // which is no success.
  const auto value = [](double expected) {
    return by([expected](CHANLSYS* channel) {
      int16_t indicator = 0;
      double read = 0;
      return CH_read_short(channel, &indicator) || CH_read_lfloat(channel, &read) ||
             read != expected;
    });
  };
  // Two binds are set but four arrive: the pair of moments is sent twice, as 1, 2, 1, 2.
  begin({creates(), created(), expects(Command::QueryUsingPredefined, 7, 1, u"t", 3),
         sends(0, by([&](CHANLSYS* channel) { return CH_write_column_def(channel, 1, &column); })),
         expects(Command::ExecuteSql, 7, value(1), value(2), value(1), value(2)), sends(0)});
  const WChar* tables[] = {u"t"};
  double moments[] = {1, 2};
  uint16_t present = GX_VALUE_PRESENT;
  ASSERT_EQ(GX_stream_query_using_predefinedW(stream_, 1, tables, 3), GXE_SUCCESS);
  // No bind is set yet. This fails without a message and leaves the stream fit for the second try.
  EXPECT_EQ(GX_stream_execute(stream_), GXE_WRONG_BINDS);
  // Binds count from 1, the array from 0.
  for (int16_t i : {1, 2})
    ASSERT_EQ(
        GX_stream_set_dynamic_bindW(stream_, i, GX_FLOAT64_TYPE, 8, &moments[i - 1], &present),
        GXE_SUCCESS);
  EXPECT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
}

// Servers from before 90000 take a query by its parts, others its description.
TEST_F(StreamOfServer, QueriesAsTheServerTakesIt) {
  GX_COLUMN_DEF column{};
  column.kob_type = GX_INT32_TYPE;
  const auto described =
      by([&](CHANLSYS* channel) { return CH_write_column_def(channel, 1, &column); });
  // The table name is compared before the memory that the reader made is freed, and the verdict is
  // returned last.
  const auto construct = by([](CHANLSYS* channel) {
    GX_SQL_CONSTRUCT read{};
    const int32_t status = CH_read_construct(channel, &read);
    const bool is_right = !status && read.num_tables == 1 && view(read.tables[0]) == u"t";
    std::free(read.tables);
    std::free(read.where);
    return is_right ? 0 : -1;
  });
  const auto record = by([](CHANLSYS* channel) {
    GX_QUERYINFO read{};
    const int32_t status = CH_read_query_info(channel, &read);
    const bool is_right = !status && read.num_columns == 1 && view(read.columns[0]) == u"a";
    release(read);
    return is_right ? 0 : -1;
  });
  const char* columns[] = {"a"};
  char table[] = "t";
  char* tables[] = {table};
  const GX_SQL_CONSTRUCT_A query{1, tables, nullptr};
  // 89313 is below 90000: the number of columns, their names and the construct are arguments of
  // their own. The server's error comes back unchanged.
  begin(
      {creates(), created(), expects(Command::QueryLogfile, 7, u"log", int16_t{1}, u"a", construct),
       sends(GXE_TABLE_NOT_FOUND)},
      kOracle, 89313);
  EXPECT_EQ(GX_stream_query_logfile(stream_, "log", 1, columns, &query), GXE_TABLE_NOT_FOUND);
  // With the default releases, columns and tables travel in one record.
  begin({creates(), created(), expects(Command::QueryLogfile, 7, u"log", record),
         sends(0, described)});
  // Refused by the client, so the single query in the script is left for the next call.
  EXPECT_EQ(GX_stream_query_logfile(stream_, "", 1, columns, &query), GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_stream_query_logfile(stream_, "log", 1, columns, &query), GXE_SUCCESS);
  // The stream is defined by now and takes no second query.
  EXPECT_EQ(GX_stream_query(stream_, 1, columns, &query), GXE_STREAM_IN_PROGRESS);
}

}  // namespace
}  // namespace kob
