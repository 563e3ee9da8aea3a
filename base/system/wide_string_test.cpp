/*
 * Checks the wide string helpers by their results, mainly at the places where lengths and offsets
 * shift: letters that grow in upper case, buffers that are just full or too small, and narrow
 * arguments around the size of the stack area. Texts that a function allocates go through take,
 * which copies and frees them. The case option is shared by the whole process, so the test that
 * changes it has to leave it at 1, as it began.
 */
#include "base/system/wide_string.h"

#include <gtest/gtest.h>

#include <cstdlib>

namespace {

using kob::Text;
using kob::view;

// The text that a function allocated, given back.
std::optional<Text> take(WChar* text) {
  // Keeps "no result" apart from an empty text. std::free matches the malloc behind these
  // functions.
  if (!text) return std::nullopt;
  Text copy(text);
  std::free(text);
  return copy;
}

TEST(WideString, SearchIgnoresCaseAndCountsInUnitsOfTheSource) {
  const struct {
    const WChar *text, *part;
    int first, last;  // -1 for none
  } cases[] = {
      {u"Straße", u"STRASSE", -1, -1},  // the sharp s is a letter of its own
      {u"Straße", u"STRAßE", 0, 0},
      {u"aBcabC", u"bc", 1, 4},
      {u"\u0149ab", u"AB", 1, 1},  // a letter that has two units in upper case
      {u"\uFB01x", u"i", -1, -1},  // half of a ligature is no match
      {u"\uFB01x", u"fi", 0, 0},
      {u"日本", u"本", 1, 1},
      {u"abc", u"", 0, 0},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(kob::narrow(c.text).value());
    // Turns the returned pointer into an offset in the source, where a match in the upper-case
    // copy would show another number: "AB" stands at 2 there behind U+0149, but at 1 in the text.
    auto index = [&](const WChar* found) { return found ? static_cast<int>(found - c.text) : -1; };
    EXPECT_EQ(index(GXS_wstrcasestr(c.text, c.part)), c.first);
    EXPECT_EQ(index(GXS_wstrrcasestr(c.text, c.part)), c.last);
  }
}

// From every place in a block of eight units, with its end in every other one.
TEST(WideString, IsMeasured) {
  for (size_t first = 0; first < 9; ++first)
    for (size_t length = 0; length < 40; ++length) {
      // Zeros in front shift the start of the text and must not be taken for its end.
      std::vector<WChar> units(first, 0);
      units.insert(units.end(), length, 0x100);  // a byte of it is 0
      units.push_back(0);
      // Something other than 0 behind the terminator, so that the exact unit has to be found and
      // not merely its block.
      units.push_back(1);
      ASSERT_EQ(GXS_wstrlen(&units[first]), length) << first;
    }
}

TEST(WideString, ReplacesByTheLengthThatTheMatchHasInTheSource) {
  WChar* result = nullptr;
  ASSERT_EQ(GXS_wstrcaserep(u"aXbxc", u"x", u"--", &result), 0);
  EXPECT_EQ(take(result), u"a--b--c");
  // The ligature is one unit in the source but two in upper case. If the length of the match were
  // taken from there, the "x" would be lost as well.
  ASSERT_EQ(GXS_wstrcaserep(u"\uFB01x", u"fi", u"y", &result), 0);
  EXPECT_EQ(take(result), u"yx");
  // An empty part matches nowhere here, and the result is still a new text that has to be freed.
  ASSERT_EQ(GXS_wstrcaserep(u"abc", u"", u"y", &result), 0);
  EXPECT_EQ(take(result), u"abc");
  EXPECT_EQ(GXS_wstrcaserep(u"abc", nullptr, u"y", &result), GXE_NULL_POINTER);
  EXPECT_EQ(take(GXS_wstrrep(u"abcb", u"b", u"YY")), u"aYYcb");
  EXPECT_EQ(take(GXS_wstrrep(u"abc", u"z", u"y")), std::nullopt);
}

TEST(WideString, CaseMappingInPlaceKnowsItsRoom) {
  WChar text[8] = u"Maße";
  int32_t needed = 0;
  // A null locale means the process's, in which these letters map as elsewhere; the word has no
  // "i".
  EXPECT_EQ(GXS_internal_wtoupper(text, 8, nullptr, &needed), 0);
  EXPECT_EQ(view(text), u"MAßE");
  EXPECT_EQ(GXS_wtolower(text, 8, nullptr), 0);
  EXPECT_EQ(view(text), u"maße");
  EXPECT_EQ(GXS_wtoupper(text, 8, &needed), 0);
  EXPECT_EQ(view(text), u"MASSE");

  WChar longer[4] = u"a\uFB01";  // becomes AFI
  // Two units of room for three: one letter and the terminator fit, while `needed` still tells the
  // full length.
  EXPECT_EQ(GXS_wtoupper(longer, 2, &needed), GXE_BUFFER_TOO_SMALL);
  EXPECT_EQ(needed, 3);
  EXPECT_EQ(view(longer), u"A");

  // More than the 4096 units that the mapping keeps on the stack, so the string has to move to the
  // heap midway. The sharp s splits it into runs of 3000 and 2999, and the capacity equals the
  // length, which leaves the terminator just behind it.
  Text long_text(6000, u'é');
  long_text[3000] = u'ß';
  EXPECT_EQ(GXS_internal_wtoupper(long_text.data(), 6000, "en_US_POSIX", &needed), 0);
  EXPECT_EQ(needed, 6000);
  EXPECT_EQ(long_text, Text(3000, u'É') + u'ß' + Text(2999, u'É'));
}

TEST(WideString, NamesHaveNoLanguage) {
  // The text is a fresh array each time, since the mapping overwrites it; 6 is its size with the
  // terminator.
  const auto with_option = [](int32_t option) {
    WChar text[] = u"sites";
    GXS_set_caseoption(option);
    GXS_wtoupper(text, 6, nullptr);
    return Text(text);
  };
  EXPECT_EQ(kob::upper(u"sites"), u"SITES");
  EXPECT_EQ(kob::lower(u"SITES"), u"sites");
  EXPECT_EQ(view(GXS_wstrcasestr(u"IN SITES", u"sites")), u"SITES");
  EXPECT_EQ(with_option(0), u"S\u0130TES");  // that of who asks for it: tests run in Turkish
  // Comes last on purpose: it also puts back the option that the other tests start with.
  EXPECT_EQ(with_option(1), u"SITES");
}

TEST(WideString, FoldedCompareSeesThroughLigaturesAndWidths) {
  EXPECT_EQ(GXS_wstrfoldcasecmp(u"\uFB01n", -1, u"FIN", -1), 0);
  // The full-width A folds to "a", and the length of 2 cuts the "d" off, so "abc" is compared with
  // "ab" and is the greater.
  EXPECT_EQ(GXS_wstrfoldcasecmp(u"\uFF21bc", 3, u"abd", 2), 1);
  // By plain units "a" (0x61) would come behind "B" (0x42); only folding puts it in front.
  EXPECT_LT(GXS_wstrfoldcasecmp(u"a", -1, u"B", -1), 0);
}

TEST(WideString, Numbers) {
  EXPECT_EQ(GXS_wtoi(u"-12x"), -12);
  EXPECT_EQ(GXS_wtoi(u"+7"), 7);
  EXPECT_EQ(GXS_wtoi(u" 7"), 0);
  // The digits without their sign don't fit into int64_t, so this fails if the sign is applied too
  // late in a signed type.
  EXPECT_EQ(GXS_wtol(u"-9223372036854775808"), INT64_MIN);
  int32_t digit;
  EXPECT_TRUE(GXS_WCharIsDigit(u'f', 16, &digit));
  EXPECT_EQ(digit, 15);
  EXPECT_FALSE(GXS_WCharIsDigit(u'f', 10, &digit));
}

TEST(WideString, TrailingBlanksButNotTheLastOne) {
  WChar some[] = u"ab  ", only[] = u"   ", none[] = u"";
  EXPECT_EQ(view(GXS_wstr_remove_trailing_blank(some)), u"ab");
  EXPECT_EQ(view(GXS_wstr_remove_trailing_blank(only)), u" ");
  EXPECT_EQ(view(GXS_wstr_remove_trailing_blank(none)), u"");
}

TEST(WideString, NarrowArgumentsOfAnyLength) {
  // 150 is the longest that fits the stack area with its terminator, 151 the first that needs the
  // heap.
  for (size_t length : {3, 150, 151, 5000}) {
    const std::string narrow(length, 'x');
    Text wide(length, u'x');
    EXPECT_EQ(GXS_wa_strcmp(wide.c_str(), narrow.c_str(), nullptr, 1), 0) << length;
    EXPECT_EQ(GXS_wa_strcasecmp(kob::upper(wide).c_str(), narrow.c_str(), nullptr, 0), 0) << length;
  }
  EXPECT_EQ(GXS_wa_strcmp(u"", "", nullptr, 0), 0);
  EXPECT_GT(GXS_wa_strcmp(u"a", "", nullptr, 0), 0);
  EXPECT_EQ(GXS_wa_strcmp(u"é", "é", nullptr, 0), 0);
  // Byte for unit, the two bytes of the letter become two units, 0xC3 and 0xA9, which differ from
  // U+00E9.
  EXPECT_NE(GXS_wa_strcmp(u"é", "é", nullptr, 1), 0);
  EXPECT_EQ(GXS_wa_strcmp(u"é", "\xE9", nullptr, 0), GXE_CODEPAGE_CONVERSION);
  EXPECT_EQ(GXS_wa_strncmp(u"abc", "abd", 2, nullptr, 1), 0);
  EXPECT_EQ(view(GXS_wa_strcasestr(u"SELECT x FROM t", "from", nullptr, 1)), u"FROM t");
  WChar text[8] = u"ab";
  // The failed call must not have changed the text, which the "abcd" below confirms.
  EXPECT_EQ(GXS_wa_strcat(text, "\xff", nullptr, 0), GXE_CODEPAGE_CONVERSION);
  EXPECT_EQ(GXS_wa_strcat(text, "cd", nullptr, 1), 0);
  EXPECT_EQ(view(text), u"abcd");
}

TEST(WideString, FormatsAndScans) {
  WChar text[64];
  EXPECT_EQ(GXS_wsprintf(text, "%U.%U", u"own", u"tab"), 7);
  EXPECT_EQ(view(text), u"own.tab");
  // The 7 is a guard: a write of 64 bits to the first number would overwrite it.
  int32_t numbers[2] = {0, 7};
  EXPECT_EQ(GXS_wsscanf(u"x=-42", "x=%ld", &numbers[0]), 1);
  EXPECT_EQ(numbers[0], -42);
  EXPECT_EQ(numbers[1], 7);  // "l" has 32 bits
  int64_t number = 0;
  WChar rest[8] = u"";
  // "%%U" has to match the plain "%U" of the input. The number exceeds 32 bits, so it arrives
  // whole only if "I64" was translated, and the width of 7 leaves the last of the eight units to
  // the terminator.
  EXPECT_EQ(GXS_wsscanf(u"%U 5000000000 end", "%%U %I64d %7U", &number, rest), 2);
  EXPECT_EQ(number, 5000000000);
  EXPECT_EQ(view(rest), u"end");
}

}  // namespace
