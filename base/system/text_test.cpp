#include "base/system/text.h"

#include <gtest/gtest.h>

#include <utility>

namespace kob {
namespace {

TEST(Text, FieldIsReadAndWrittenWithItsRealRoom) {
  WChar field[4] = u"xyz";
  EXPECT_EQ(put(field, u"abcd"), GXE_BUFFER_TOO_SMALL);
  EXPECT_EQ(view(field), u"xyz");
  EXPECT_EQ(put(field, u"abcd", GXE_INVALID_PARAMETER), GXE_INVALID_PARAMETER);
  EXPECT_EQ(put(field, u"abc"), GXE_SUCCESS);
  EXPECT_EQ(view(field), u"abc");
  field[3] = u'd';  // a peer that sent no terminator
  EXPECT_EQ(view(field), u"abcd");
  EXPECT_EQ(view(std::as_const(field)), u"abcd");
}

TEST(Text, ConvertsEveryScriptAndRefusesWhatIsNoText) {
  for (const char* text : {"", "abc", "Straße", "日本語", "😀 x"}) {
    SCOPED_TRACE(text);
    EXPECT_EQ(narrow(widen(text).value()), text);
  }
  EXPECT_FALSE(widen("ab\xff"));
  EXPECT_FALSE(narrow(u"ab\xd800"));
}

TEST(Text, NarrowBufferNeedsRoomForBytes) {
  char buffer[7] = "before";
  EXPECT_EQ(put_narrow(buffer, u"日本語"), GXE_BUFFER_TOO_SMALL);
  EXPECT_STREQ(buffer, "before");
  EXPECT_EQ(put_narrow(buffer, u"日本"), GXE_SUCCESS);
  EXPECT_STREQ(buffer, "日本");
}

int32_t join(NarrowText first, NarrowText second, Text* result) {
  return call_wide(
      [&](const WChar* a, const WChar* b) {
        *result = (a ? Text(a) : u"(none)") + u"|" + (b ? Text(b) : u"(none)");
        return 7;
      },
      first, second);
}

TEST(Text, NarrowTwinChecksInOrderThenCallsTheWideOne) {
  Text result;
  EXPECT_EQ(join({"é", 2}, {nullptr}, &result), 7);
  EXPECT_EQ(result, u"é|(none)");
  EXPECT_EQ(join({"abc", 2}, {"\xff"}, &result), GXE_INVALID_PARAMETER);
  EXPECT_EQ(join({"abc", 3}, {"\xff"}, &result), GXE_CODEPAGE_CONVERSION);
  EXPECT_EQ(join({"abc", 2, -37}, {"x"}, &result), -37);
}

TEST(Text, AnArrayWithoutTextsIsNoMissingOne) {
  const char* const texts[] = {"é"};
  EXPECT_NE(WidenedArray(0, texts).get(), nullptr);
  EXPECT_EQ(WidenedArray(1, nullptr).get(), nullptr);
  EXPECT_EQ(TextView(WidenedArray(1, texts).get()[0]), u"é");
}

}  // namespace
}  // namespace kob
