/*
 * Plays the server's part for calls that get and return row ids, with scripted commands in a fixed
 * order. One test fixes the width of the numbers for an older server, the other what happens to a
 * block that can't be recorded.
 */
#include "kob/row_ids.h"

#include <gtest/gtest.h>

#include "base/protocol/registration_record.h"
#include "client/layer/registration.h"
#include "tests/support/scripted_connection.h"

namespace kob {
namespace {

// The plain literals in the script are 32-bit numbers; the other test has int64_t for the same
// commands.
TEST(RowIds, OldServersCountIn32Bits) {
  ScriptedConnection connection(
      {
          expects(Command::RowIdsGetRangeByName, u"t", 10),
          sends(0, 5, 10),
          expects(Command::RowIdsReturnRangeByName, u"t", 5, 10),
          sends(0),
      },
      {.server = 103001});
  int64_t start = 0, count = 0;
  EXPECT_EQ(GX_table_get_ids64(connection.handle(), "t", 10, &start, &count), GXE_SUCCESS);
  EXPECT_EQ(start, 5);
  EXPECT_EQ(count, 10);
  EXPECT_EQ(GX_table_return_ids64(connection.handle(), "t", start, count), GXE_SUCCESS);
  // 2147483648 is one more than fits. The script has no steps left, so both calls must fail
  // without asking the server.
  EXPECT_EQ(GX_table_get_ids64(connection.handle(), "t", int64_t{1} << 31, &start, &count),
            GXE_OVERFLOW_32BIT);
  EXPECT_EQ(GX_table_return_ids64(connection.handle(), "t", 1, int64_t{1} << 31),
            GXE_OVERFLOW_32BIT);
}

// A first id without room is given back before anything is stored of it.
TEST(RowIds, WithoutRoomStayFree) {
  // 8589934592 is too wide for the narrow targets and for an older instance's table, so each run
  // meets one of these limits.
  constexpr int64_t kLarge = int64_t{1} << 33;
  for (const bool is_narrow : {false, true}) {
    ScriptedConnection connection({
        expects(Command::RegistrationGetByName, u"t"),
        sends(0, by([](CHANLSYS* channel) {
                GX_REGINFO info = new_registration();
                put(info.table_name, u"t");
                return CH_write_registration(channel, &info);
              })),
        expects(Command::RowIdsGetRangeByName, u"t", int64_t{10}),
        sends(0, kLarge, int64_t{10}),
        expects(Command::RowIdsReturnRangeByName, u"t", kLarge, int64_t{10}),
        sends(0),
    });
    // The table of an older instance has 32 bits for it, too.
    connection.state().instance_release.release = is_narrow ? 109256 : 109255;
    // Without a user of the session the call would end before it asks for ids.
    put(connection.state().branch_session.user_name, u"anna");
    int64_t start = 0, count = 0;
    int32_t narrow_start = 0, narrow_count = 0;
    EXPECT_EQ(is_narrow ? GX_table_session_get_ids(connection.handle(), u"t", 0, u"s", nullptr, 0,
                                                   10, &narrow_start, &narrow_count)
                        : GX_table_session_get_ids64(connection.handle(), u"t", 0, u"s", nullptr, 0,
                                                     10, &start, &count),
              GXE_OVERFLOW_32BIT);
    // The refused block must not show in the caller's variables of the narrow form.
    EXPECT_EQ(narrow_count, 0);
  }
}

}  // namespace
}  // namespace kob
