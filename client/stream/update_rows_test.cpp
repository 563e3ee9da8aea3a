/*
 * Checks that an update by a 64-bit row id, on a table whose id column has 32 bits, refuses ids
 * outside that range instead of cutting them.
 */
#include <gtest/gtest.h>

#include "base/protocol/column_record.h"
#include "kob.h"
#include "tests/support/scripted_connection.h"
#include "tests/support/scripted_result.h"

namespace kob {
namespace {

// The lower half of a wide id may be the id of another row.
TEST(UpdateRows, IdsThatTheColumnCannotHoldAreRefused) {
  GX_COLUMN_DEF columns[2]{};
  for (GX_COLUMN_DEF& column : columns) {
    column.column_name[0] = u'a';
    column.kob_type = GX_INT32_TYPE;
    column.size = 4;
  }
  ScriptedConnection connection(
      {makes_stream(), expects(Command::UpdateRow, kScriptedStream, u"t", int16_t{1}, u"n"),
       sends(0, by([&](CHANLSYS* c) { return CH_write_column_def(c, 2, columns); }))});
  connection.state().column_names = {128, 128};
  GX_STREAM* stream = nullptr;
  ASSERT_EQ(GX_stream_create(connection.handle(), &stream), GXE_SUCCESS);
  const char* names[] = {"n"};
  int64_t id = 0;
  const int32_t number = 5;
  ASSERT_EQ(GX_stream_update_row64(stream, "t", &id, 1, names), GXE_SUCCESS);
  // Cut to 32 bits both would become 1: -4294967296 + 1 and 4294967296 + 1.
  for (const int64_t other : {-4294967295, 4294967297}) {
    // The stream holds the address of `id`, so GX_stream_execute() meets the new value without
    // another definition. The script has no exchange for an execution.
    id = other;
    ASSERT_EQ(GX_stream_set_integer(stream, 1, &number), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_execute(stream), GXE_OVERFLOW_32BIT);
  }
  uint16_t present = GX_VALUE_PRESENT;
  EXPECT_EQ(GX_stream_bind_input_column(stream, 2, &id, &present), GXE_INVALID_PARAMETER);
}

}  // namespace
}  // namespace kob
