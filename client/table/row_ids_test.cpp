#include "kob/row_ids.h"

#include <gtest/gtest.h>

#include "tests/support/scripted_connection.h"

namespace kob {
namespace {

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
  EXPECT_EQ(GX_table_get_ids64(connection.handle(), "t", int64_t{1} << 31, &start, &count),
            GXE_OVERFLOW_32BIT);
  EXPECT_EQ(GX_table_return_ids64(connection.handle(), "t", 1, int64_t{1} << 31),
            GXE_OVERFLOW_32BIT);
}

}  // namespace
}  // namespace kob
