#include <gtest/gtest.h>

#include <cmath>

#include "kob/layer_access.h"
#include "kob/log_file.h"
#include "tests/support/scripted_connection.h"

namespace kob {
namespace {

auto sends_ids(int32_t status, std::vector<int64_t> ids) {
  const auto count = static_cast<int64_t>(ids.size());
  return sends(status, count,
               by([=](CHANLSYS* c) { return CH_write_fid_array(c, ids.data(), count); }));
}

TEST(LogFiles, IdsComeInPieces) {
  ScriptedConnection connection({
      expects(Command::LogGetIdList, 7, int64_t{10}),
      sends_ids(0, {1, 2, 3, 4}),
      expects(Command::LogGetIdList, 7, int64_t{6}),
      sends_ids(0, {5, 6, 7, 8}),
      expects(Command::LogGetIdList, 7, int64_t{2}),
      sends_ids(0, {9, 10}),
      expects(Command::LogGetIdList, 7, int64_t{2}),
      sends(0, int64_t{3}),
  });
  int64_t ids[10] = {}, count = 0;
  EXPECT_EQ(GX_log_get_id_list64(connection.handle(), 7, 10, &count, ids), 0);
  EXPECT_EQ(count, 10);
  EXPECT_EQ(ids[9], 10);
  EXPECT_EQ(GX_log_get_id_list64(connection.handle(), 7, 2, &count, ids), GXE_NETWORK_IO)
      << "more than there is room for";
}

TEST(LogFiles, NoMemoryIsTakenForWhatIsOnlyAnnounced) {
  ScriptedConnection connection(
      {expects(Command::LogGetuuidList, 7), sends(0, int64_t{INT32_MAX})});
  WChar** uuids = nullptr;
  int64_t count = 5;
  EXPECT_EQ(GX_log_get_uuid_list64(connection.handle(), 7, &count, &uuids), GXE_NETWORK_IO);
  EXPECT_EQ(count, 0);
  EXPECT_EQ(uuids, nullptr);
}

TEST(LogFiles, WhatDoesNotFitIs32BitsIsTold) {
  ScriptedConnection connection({
      expects(Command::LogGetIdList, 7, int64_t{3}),
      sends(GXE_STREAM_FINISHED, int64_t{2}, by([](CHANLSYS* c) {
              const int64_t ids[] = {3'000'000'000, 5};
              return CH_write_int64_array(c, ids, 2);
            })),
      expects(Command::LogCount, 7),
      sends(0, int64_t{3'000'000'000}),
      expects(Command::LogCount, 7),
      sends(GXE_LOGFILE_NOT_OPEN),
  });
  int32_t ids[3] = {}, count = 0;
  EXPECT_EQ(GX_log_get_id_list(connection.handle(), 7, 3, &count, ids), GXE_OVERFLOW_32BIT);
  EXPECT_EQ(count, 2);
  EXPECT_EQ(ids[0], -1);
  EXPECT_EQ(ids[1], 5);
  EXPECT_EQ(GX_log_count(connection.handle(), 7), GXE_OVERFLOW_32BIT);
  EXPECT_EQ(GX_log_count(connection.handle(), 7), GXE_LOGFILE_NOT_OPEN);

  const int64_t big = int64_t{INT32_MAX} + 1;
  ScriptedConnection old({}, {.server = 102000});
  EXPECT_EQ(GX_log_add_id_list64(old.handle(), 7, 1, &big), GXE_OVERFLOW_32BIT);
  EXPECT_EQ(GX_log_add_id(old.handle(), 7, 0), GXE_ROW_NOT_FOUND);
  EXPECT_EQ(GX_log_copy(old.handle(), "a", "a"), 0);
}

TEST(LogFiles, TargetsReplaceEachOther) {
  GX_LOGINFO* log = nullptr;
  ASSERT_EQ(GX_loginfo_create(&log), 0);
  int32_t type = 77, mode = 0;
  char table[420], column[129];
  EXPECT_EQ(GX_loginfo_get_target_object(log, &type, table, column), 0);
  EXPECT_EQ(type, 77);
  EXPECT_EQ(GX_loginfo_set_persistence(log, 1), 0);
  EXPECT_EQ(GX_loginfo_set_target_object(log, GX_LOGFILE_LAYER, "city", "shape"), 0);
  EXPECT_EQ(GX_loginfo_set_target_object(log, GX_LOGFILE_TABLE, "town", "shape"), 0);
  EXPECT_EQ(GX_loginfo_get_target_object(log, &type, table, column), 0);
  EXPECT_EQ(type, GX_LOGFILE_TABLE);
  EXPECT_STREQ(table, "town");
  EXPECT_STREQ(column, "");
  EXPECT_EQ(GX_loginfo_set_delete_mode(log, 2), GXE_INVALID_PARAMETER);
  EXPECT_TRUE(GX_loginfo_is_persistent(log));
  EXPECT_EQ(GX_loginfo_set_persistence(log, 0), 0);
  EXPECT_EQ(GX_loginfo_get_delete_mode(log, &mode), 0);
  EXPECT_EQ(mode, GX_LOGFILE_DELETE_MODE_IMMEDIATE);
  EXPECT_EQ(GX_loginfo_get_target_object(log, &type, table, column), 0);
  EXPECT_EQ(type, GX_LOGFILE_TABLE);
  GX_loginfo_free(log);
}

TEST(LayerLocks, AreCheckedBeforeTheyAreSent) {
  constexpr double kLow = 9.999e35;
  ScriptedConnection connection({
      expects(Command::ModifyAreaLock, u"t", u"c", 1, kLow, kLow, -kLow, -kLow),
      sends(0),
      expects(Command::LayerGrantAccess, u"t", u" ", 1, 0, u"eva"),
      sends(0),
  });
  connection.state().column_names.allowed = 128;
  const GX_ENVELOPE inside_out = {10, 0, 5, 1};
  EXPECT_EQ(GX_layer_lock(connection.handle(), "t", "c", 3), GXE_INVALID_LOCK_MODE);
  EXPECT_EQ(GX_layer_lock_area(connection.handle(), "t", "c", 1, &inside_out),
            GXE_INVALID_ENVELOPE);
  for (const GX_ENVELOPE& none : {GX_ENVELOPE{0, 0, NAN, 1}, GX_ENVELOPE{0, NAN, 1, 1}}) {
    EXPECT_EQ(GX_layer_lock_area(connection.handle(), "t", "c", 1, &none), GXE_INVALID_ENVELOPE);
    EXPECT_EQ(GX_layer_modify_lock(connection.handle(), "t", "c", 1, &none), GXE_INVALID_ENVELOPE);
  }
  EXPECT_EQ(GX_layer_modify_lock(connection.handle(), "t", "c", 1, nullptr), 0);
  EXPECT_EQ(GX_layer_grant_access(connection.handle(), "t", nullptr, 1, 0, ""), GXE_BAD_LOGIN_USER);
  EXPECT_EQ(GX_layer_grant_access(connection.handle(), "t", nullptr, 1, 0, "eva"), 0);
}

}  // namespace
}  // namespace kob
