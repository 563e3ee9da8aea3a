#include <gtest/gtest.h>

#include "kob/sequence.h"
#include "tests/support/scripted_connection.h"

namespace kob {
namespace {

TEST(Sequences, SpeakToOldServersIn32Bits) {
  ScriptedConnection old({expects(Command::SequenceCreate, u"s", 7, 2), sends(0),
                          expects(Command::SequenceGetNextVal, u"s"), sends(0, -1)},
                         {.server = 103001});
  int64_t number = 0;
  EXPECT_EQ(GX_sequence_create64(old.handle(), u"s", int64_t{1} << 31, 2), GXE_OVERFLOW_32BIT);
  EXPECT_EQ(GX_sequence_create64(old.handle(), u"s", 7, 2), 0);
  EXPECT_EQ(GX_sequence_get_nextval64(old.handle(), u"s", &number), 0);
  EXPECT_EQ(number, -1);
}

TEST(Sequences, AskNothingWithoutPlacesForTheAnswer) {
  ScriptedConnection server({});
  const Text longest(420, u's'), too_long(421, u's'), long_name(161, u's');
  GX_CONNECTION* handle = server.handle();
  int32_t number = 0;
  int64_t wide = 0;
  EXPECT_EQ(GX_sequence_exists(handle, u"s", nullptr), GXE_NULL_POINTER);
  EXPECT_EQ(GX_sequence_get_nextval(handle, u"s", nullptr), GXE_NULL_POINTER);
  EXPECT_EQ(GX_sequence_get_info(handle, u"s", &number, nullptr, &number), GXE_NULL_POINTER);
  EXPECT_EQ(GX_sequence_delete(handle, nullptr), GXE_NULL_POINTER);
  EXPECT_EQ(GX_sequence_create64(handle, too_long.c_str(), 1, 1), GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_sequence_create64(handle, longest.c_str(), 0, 1), GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_sequence_reset(handle, u"s", 1, 0), GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_sequence_get_nextval64(handle, long_name.c_str(), &wide), GXE_INVALID_PARAMETER);
}

TEST(Sequences, NumbersBeyond32BitsAreToldAndKept) {
  constexpr int64_t kTooLarge = int64_t{1} << 31;
  ScriptedConnection server({expects(Command::SequenceGetInfo, u"s"),
                             sends(0, kTooLarge, 1, int64_t{1}),
                             expects(Command::SequenceExists, u"s"), sends(0, int16_t{1})});
  int32_t next = 5, step = 5, start = 5, exists = 0;
  EXPECT_EQ(GX_sequence_get_info(server.handle(), u"s", &next, &step, &start), GXE_OVERFLOW_32BIT);
  EXPECT_EQ(next + step + start, 15);
  EXPECT_EQ(server.state().error.kob_error, GXE_OVERFLOW_32BIT);
  EXPECT_EQ(GX_sequence_exists(server.handle(), u"s", &exists), 0);
  EXPECT_EQ(exists, 1);
}

}  // namespace
}  // namespace kob
