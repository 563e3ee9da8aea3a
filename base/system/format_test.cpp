#include "base/system/format.h"

#include <gtest/gtest.h>

#include <clocale>

namespace kob {
namespace {

TEST(Format, AgreesWithTheCLibraryInItsOwnLanguage) {
  const std::string language = std::setlocale(LC_NUMERIC, nullptr);
  std::setlocale(LC_NUMERIC, "C");
  const struct {
    const char* pattern;
    int value;
  } integers[] = {{"%d", -42},   {"%5d|", 7},  {"%-5d|", 7},  {"%05d", -7},   {"%+d", 7},
                  {"% d", 7},    {"%.3d", 7},  {"%8.3d", 7},  {"%u", -1},     {"%x", 255},
                  {"%X", 255},   {"%#x", 255}, {"%08X", 255}, {"%hd", 70000}, {"%o", 8},
                  {"%%%d%%", 3}, {"%2.2d", 5}};
  for (const auto& c : integers) {
    char expected[64];
    std::snprintf(expected, sizeof expected, c.pattern, c.value);
    EXPECT_EQ(format(c.pattern, c.value), expected) << c.pattern;
    EXPECT_EQ(format_wide(c.pattern, c.value), widen(expected)) << c.pattern;
  }
  for (const char* pattern :
       {"%f", "%.5f", "%.0f", "%e", "%E", "%g", "%.10g", "%12.3f|", "%-12.3f|", "%+09.2f"}) {
    for (double value : {0.0, -1.5, 123456.789, 1e300, 1e-7}) {
      char expected[400];
      std::snprintf(expected, sizeof expected, pattern, value);
      EXPECT_EQ(format(pattern, value), expected) << pattern;
    }
  }
  std::setlocale(LC_NUMERIC, language.c_str());
}

TEST(Format, TakesWideAndNarrowTextInBothForms) {
  EXPECT_EQ(format("%s=%U", "é", u"日本"), "é=日本");
  EXPECT_EQ(format_wide("LOCK TABLE %U IN %s", u"t", "é"), u"LOCK TABLE t IN é");
  EXPECT_EQ(format("[%s%U]", static_cast<const char*>(nullptr), static_cast<const WChar*>(nullptr)),
            "[]");
  EXPECT_EQ(format("%-6s|%.2s|%*d", "ab", "xyz", 4, 5), "ab    |xy|   5");
  EXPECT_EQ(format("%K", u"€"), "€");
  EXPECT_EQ(format("%.3s|%.3U", "äöüß", u"a\U0001F600bc"), "äöü|a\U0001F600b");
  EXPECT_EQ(format_wide("%.3s", "äöüß"), u"äöü");
  const char unterminated[] = {'a', 'b', 'c'};
  EXPECT_EQ(format("%.3s", unterminated), "abc");
  EXPECT_EQ(format("%.5000s", std::string(6000, 'x').c_str()), std::string(5000, 'x'));
  EXPECT_EQ(format("%*d", INT32_MIN, 5).size(), 4096u);
}

TEST(Format, IntegersHaveTheWidthThatTheyHadOnEveryPlatform) {
  EXPECT_EQ(format("%ld %I64d %lld %lu", -1, INT64_MIN, INT64_MAX, -1),
            "-1 -9223372036854775808 9223372036854775807 4294967295");
}

TEST(Format, LeavesAloneWhatIsNoConversion) {
  EXPECT_EQ(format("100%"), "100%");
  EXPECT_EQ(format("LIKE 'a%' %d", 1), "LIKE 'a%' 1");
}

}  // namespace
}  // namespace kob
