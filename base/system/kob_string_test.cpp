/*
 * Checks the builder's rules for mixed pieces, its growth and reuse, the independence of copies,
 * and the static string helpers. The same calls run on a narrow and a wide builder, so the two
 * expected texts show exactly what the narrow one drops.
 */
#include "base/system/kob_string.h"

#include <gtest/gtest.h>

#include <string>

namespace {

TEST(KobString, ANarrowBuilderDropsGroupsWithWideText) {
  KobString narrow, wide(true);
  for (KobString* builder : {&narrow, &wide}) {
    builder->concat("a", u"b", "c");
    builder->concat(u"d", "e", u"f", "g");
    builder->concat("h", u"i", "j", u"k", "l");
    builder->format("a dxw", "x", 42, u"é");
  }
  // Only "c" is left of the first call, nothing of the second, and "j" and "l" of the third. The
  // format adds "x", a blank and 42; its letter x adds nothing and the wide piece is dropped.
  EXPECT_STREQ(narrow.getString(), "cjlx 42");
  EXPECT_EQ(std::u16string(wide.getStringW()), u"abcdefghijklx 42é");
  EXPECT_EQ(narrow.getSize(), 7);
  EXPECT_EQ(wide.getSize(), 17);
}

TEST(KobString, GrowsAndIsUsedAgain) {
  KobString text;
  text.reset();
  EXPECT_EQ(text.getString(), nullptr);
  // With its terminator the first piece fills one step of 2,048 bytes exactly, the single letter
  // forces a second step, and the last piece needs several at once.
  for (const size_t length : {2047, 1, 5000}) text.concat(std::string(length, 'x').c_str());
  text.toupper();
  EXPECT_EQ(std::string(text.getString()), std::string(7048, 'X'));
  text.reset();
  EXPECT_STREQ(text.getString(), "");
  text.setUnicode(true);
  text.concat("wide now");
  EXPECT_EQ(std::u16string(text.getStringW()), u"wide now");
}

TEST(KobString, CopiesDoNotShareTheirText) {
  KobString first(true), second;
  first.concat("one");
  second.concat("gone");
  second = first;
  KobString third(second);
  // Changing the source after both copies were made would show up in them if a buffer were shared.
  first.concat("!");
  EXPECT_EQ(std::u16string(first.getStringW()), u"one!");
  EXPECT_EQ(std::u16string(second.getStringW()), u"one");
  EXPECT_EQ(std::u16string(third.getStringW()), u"one");
}

TEST(KobString, WideStringsWithoutIcu) {
  EXPECT_EQ(KobString::wstrcmp(u"abd", u"abc"), 1);
  EXPECT_EQ(KobString::wstrcmp(u"ab", u"abc"), -'c');
  EXPECT_EQ(KobString::wstrcasecmp(u"Tabelle", u"tABELLE"), 0);
  EXPECT_EQ(KobString::wastrcmp(u"\u00E9", "\xE9"), 0);
  const WChar* path = u"a.b.c";
  EXPECT_EQ(KobString::wstrchr(path, u'.'), path + 1);
  EXPECT_EQ(KobString::wstrchr(path, u'\0'), path + 5);
  EXPECT_EQ(KobString::wstrrchr(path, u'.'), path + 3);
  EXPECT_EQ(KobString::wstrrchr(path, u'x'), nullptr);

  WChar text[16] = u"-----";
  KobString::wstrncpy(text, u"abc", 2);
  // Two units are written and no terminator, so the dashes behind them remain.
  EXPECT_EQ(std::u16string(text), u"ab---");
  KobString::wastrcpy(text, "ab");
  KobString::wastrcat(text, "cd");
  KobString::u_strcat(text, u"ef");
  char narrow[16];
  EXPECT_STREQ(KobString::awstrcpy(narrow, text), "abcdef");
}

}  // namespace
