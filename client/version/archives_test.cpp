/*
 * Checks how archive records keep, shift and send their start time, and how archive errors are
 * read from a stream. The fixture puts the process into a fixed time zone and holds one record
 * with a table and a row id column; the tests change that record through the API or directly.
 * Requests go to a ScriptedConnection, whose list pairs expected commands with their answers in
 * the order of the calls. A call that is refused before sending has no entry there.
 */
#include <gtest/gtest.h>

#include <cstdlib>
#include <ctime>

#include "base/protocol/state_record.h"
#include "client/stream/stream.h"
#include "kob/archive.h"
#include "tests/support/scripted_connection.h"

namespace kob {
namespace {

class Archives : public testing::Test {
 protected:
  // The offset in TZ has the POSIX sign, so local time is UTC plus 7200 seconds. tzset makes the C
  // library take up the new value before a test converts a time.
  Archives() {
    setenv("TZ", "XYZ-2", 1);  // two hours before UTC
    tzset();
    GX_archiveinfo_create(&archive_);
    EXPECT_EQ(GX_archiveinfo_set_archiving_table(archive_, "ann.city"), 0);
    EXPECT_EQ(GX_archiveinfo_set_rowid_column(archive_, "id"), 0);
  }
  // TZ belongs to the whole process, so it is removed and tzset called again; otherwise the zone
  // would carry over into later tests.
  ~Archives() override {
    GX_archiveinfo_free(archive_);
    unsetenv("TZ");
    tzset();
  }
  GX_ARCHIVEINFO* archive_ = nullptr;
};

// Two seconds into 2 January is 86402 in UTC, but 79202 when taken as local time. Read back
// without a history table, 79202 is 22:00:02 of the day before; with one it is 00:00:02 local time
// again. The first second of 1970 is kept as 1, without a shift.
TEST_F(Archives, TimesWithoutAHistoryTableAreToldInUtc) {
  GX_TM time{};
  time.tm_year = 70;
  time.tm_mday = 1;
  time.tm_sec = 1;
  EXPECT_EQ(GX_archiveinfo_set_start_time(archive_, &time), 0);
  EXPECT_EQ(archive_->start_time, 1);
  time.tm_sec = 2;
  time.tm_mday = 2;
  EXPECT_EQ(GX_archiveinfo_set_start_time(archive_, &time), 0);
  EXPECT_EQ(archive_->start_time, 86402 - 7200);
  EXPECT_EQ(GX_archiveinfo_get_start_time(archive_, &time), 0);
  EXPECT_EQ(time.tm_hour, 22);
  EXPECT_EQ(GX_archiveinfo_set_history_table(archive_, "ann.city_h"), 0);
  EXPECT_EQ(GX_archiveinfo_get_start_time(archive_, &time), 0);
  EXPECT_EQ(time.tm_hour, 0);
}

// Whoever says noon without daylight saving means noon in UTC, also while that is on.
TEST_F(Archives, BeginInUtcWhileDaylightSavingIsOn) {
  // Standard time is one hour ahead of UTC here and daylight time two. As tm_isdst is zero, 12:00
  // means standard time, and a shift by the daylight offset would miss noon by 3600 seconds.
  setenv("TZ", "XYZ-1ZYX,J1/0,J365/25", 1);  // all the year
  tzset();
  GX_TM time{};
  time.tm_year = 126;
  time.tm_mon = 6;
  time.tm_mday = 1;
  time.tm_hour = 12;
  constexpr int64_t kNoonInUtc = 1782907200;
  ASSERT_EQ(GX_archiveinfo_set_start_time(archive_, &time), 0);
  ScriptedConnection connection({expects(Command::ArchiveCreate, by([](CHANLSYS* c) {
                                           GX_ARCHIVEINFO read{};
                                           const int32_t status = CH_read_archive(c, &read);
                                           return status ? status : read.start_time != kNoonInUtc;
                                         })),
                                 sends(0)});
  connection.state().column_names.allowed = 30;
  EXPECT_EQ(GX_archive_create(connection.handle(), archive_), 0);
}

TEST_F(Archives, AreCreatedWithTheTimeShifted) {
  const auto reads = [](int64_t start) {
    return by([start](CHANLSYS* c) {
      GX_ARCHIVEINFO read{};
      const int32_t status = CH_read_archive(c, &read);
      return status ? status : read.start_time == start ? 0 : -1;
    });
  };
  // Of the five calls on this connection three are scripted: the create without a start time and
  // the one with flags set fail before anything is sent. A start of 1 goes out as it is, 1000000
  // as 1007200.
  ScriptedConnection connection({expects(Command::ArchiveCreate, reads(1)), sends(0),
                                 expects(Command::ArchiveCreate, reads(1000000 + 7200)), sends(0),
                                 expects(Command::ArchiveDelete, u"ann.city", 1), sends(0)});
  connection.state().column_names.allowed = 30;
  EXPECT_EQ(GX_archive_create(connection.handle(), archive_), GXE_INVALID_DATE);
  archive_->start_time = 1;
  EXPECT_EQ(GX_archive_create(connection.handle(), archive_), 0);
  archive_->start_time = 1000000;
  EXPECT_EQ(GX_archive_create(connection.handle(), archive_), 0);
  // The shift applies to what is sent. The caller's record keeps its value, so creating from it
  // again does not shift twice.
  EXPECT_EQ(archive_->start_time, 1000000);
  archive_->flags = 1;
  EXPECT_EQ(GX_archive_create(connection.handle(), archive_), GXE_DBMS_UNSUPPORTED);
  EXPECT_EQ(GX_archive_delete(connection.handle(), "ann.city", 1), 0);

  // A server of this release gets the delete without the trailing number, though the caller passes
  // it all the same.
  ScriptedConnection old({expects(Command::ArchiveDelete, u"ann.city"), sends(0)},
                         {.server = 92004});
  EXPECT_EQ(GX_archive_delete(old.handle(), "ann.city", 1), 0);
}

TEST_F(Archives, ColumnsAreSetBothOrNot) {
  // One character more than the buffers below can hold with a terminator. The refused pair must
  // not leave "c" behind, so both names have to be checked before either is stored.
  const std::string long_name(129, 'x');
  char from[129], to[129];
  EXPECT_EQ(GX_archiveinfo_set_date_columns(archive_, "a", "b"), 0);
  EXPECT_EQ(GX_archiveinfo_set_date_columns(archive_, "c", long_name.c_str()),
            GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_archiveinfo_get_date_columns(archive_, from, to), 0);
  EXPECT_STREQ(from, "a");
  EXPECT_STREQ(to, "b");
}

// Ids arrive with 64 bits and are told in 32. 1 << 31 is 2147483648, one above the largest
// int32_t, so that call fails and id keeps the 5 of the call before.
TEST(ArchiveErrors, HaveIdsOfBothWidths) {
  const Text uuid(40, u'u');  // one more than callers have room for
  ScriptedConnection connection({
      expects(Command::CreateStream),
      sends(7, 1000, 1000, 10, 0),
      expects(Command::ArchiveErrorNext, 7),
      sends(0, int64_t{5}, uuid.c_str(), u"größe"),
      expects(Command::ArchiveErrorNext, 7),
      sends(0, int64_t{1} << 31, u"", u""),
  });
  GX_STREAM* stream = nullptr;
  ASSERT_EQ(GX_stream_create(connection.handle(), &stream), 0);
  int32_t id = 0;
  char id_text[40], message[4096];
  // A stream that has run nothing is refused without using up a scripted entry. The test then sets
  // the operation directly instead of inserting a row.
  EXPECT_EQ(GX_stream_archive_error_next(stream, &id, id_text, message),
            GXE_INVALID_STREAM_OPERATION);
  stream->state->operation = kInsertRow;
  EXPECT_EQ(GX_stream_archive_error_next(stream, &id, id_text, message), 0);
  EXPECT_EQ(id, 5);
  EXPECT_EQ(strlen(id_text), 39u);
  EXPECT_STREQ(message, "größe");
  EXPECT_EQ(GX_stream_archive_error_next(stream, &id, id_text, message), GXE_OVERFLOW_32BIT);
  EXPECT_EQ(id, 5);
}

}  // namespace
}  // namespace kob
