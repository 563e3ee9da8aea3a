#include "base/system/codepage.h"

#include <gtest/gtest.h>

#include "base/system/text.h"

namespace {

using kob::view;

TEST(CodePage, LengthsAndTerminators) {
  WChar wide[8] = u"-------";
  int32_t count = 9;
  EXPECT_EQ(GXS_cpgcnv_toWChars(nullptr, wide, 8, "abc", 0, &count), 0);
  EXPECT_EQ(view(wide), u"");
  EXPECT_EQ(count, 0);
  EXPECT_EQ(GXS_cpgcnv_toWChars(nullptr, wide, 8, "aé", -1, &count), 0);
  EXPECT_EQ(view(wide), u"aé");
  EXPECT_EQ(count, 3);  // the terminator counts
  wide[2] = u'!';
  EXPECT_EQ(GXS_cpgcnv_toWChars(nullptr, wide, 2, "abcd", 2, &count), 0);
  EXPECT_EQ(count, 2);
  EXPECT_EQ(wide[2], u'!');  // none was asked for
  char narrow[] = "-----";
  EXPECT_EQ(GXS_awstrncpy(narrow, u"abcdef", 4, nullptr), 0);
  EXPECT_STREQ(narrow, "abcd-");  // what lies behind may be another's
  EXPECT_EQ(GXS_wastrncpy(wide, "ébc", 3, nullptr), 0);
  EXPECT_EQ(kob::TextView(wide, 3), u"éb!");
  EXPECT_EQ(GXS_cpgcnv_toWChars(nullptr, wide, 2, "ab", -1, &count), GXE_BUFFER_TOO_SMALL);
  EXPECT_EQ(count, 3);
  EXPECT_EQ(GXS_cpgcnv_toWChars(nullptr, wide, 8, "a\xff", -1, &count), GXE_CODEPAGE_CONVERSION);
}

TEST(CodePage, Utf8StaysAsItIs) {
  for (const auto copy : {GXS_cpgcnv_fromUTF8, GXS_cpgcnv_toUTF8}) {
    char narrow[] = "--------";
    int32_t count = 0;
    EXPECT_EQ(copy(narrow, &count, 8, "aéb", 3, nullptr), 0);
    EXPECT_STREQ(narrow, "aé");
    EXPECT_EQ(count, 3);
    EXPECT_EQ(copy(narrow, &count, 8, "日本", -1, nullptr), 0);
    EXPECT_STREQ(narrow, "日本");
    EXPECT_EQ(count, 7);  // the terminator counts
    EXPECT_EQ(copy(narrow, &count, 8, "", -1, nullptr), 0);
    EXPECT_STREQ(narrow, "");
    EXPECT_EQ(copy(narrow, &count, 6, "日本", -1, nullptr), GXE_BUFFER_TOO_SMALL);
    EXPECT_EQ(copy(narrow, &count, 8, "a\xff", -1, nullptr), GXE_CODEPAGE_CONVERSION);
  }
}

TEST(CodePage, AnEmptyTextIsAText) {
  WChar wide[2] = u"-";
  EXPECT_EQ(GXS_wastrncpy(wide, "abc", 0, nullptr), 0);
  EXPECT_EQ(view(wide), u"");
  EXPECT_EQ(GXS_cpgcnv_toWChars(nullptr, wide, 0, "", -1, nullptr), GXE_BUFFER_TOO_SMALL);

  GXW_strcnv* converter = nullptr;
  ASSERT_EQ(GXW_strcnv_create(&converter), 0);
  int32_t length = -1, status = -1;
  EXPECT_EQ(view(GXW_wastrcpy(converter, nullptr, &length, "", &status)), u"");
  EXPECT_EQ(status, 0);
  EXPECT_EQ(length, 0);
  GXW_strcnv_free(converter);
}

TEST(CodePage, TooLongTextKeepsWholeCharacters) {
  char narrow[6];
  int32_t count = 0;
  EXPECT_EQ(GXS_fromWChars(narrow, u"0123456789", nullptr, 5, &count), GXE_BUFFER_TOO_SMALL);
  EXPECT_STREQ(narrow, "0123");
  EXPECT_EQ(count, 11);
  EXPECT_EQ(GXS_fromWChars(narrow, u"ab日本", nullptr, 6, &count), GXE_BUFFER_TOO_SMALL);
  EXPECT_STREQ(narrow, "ab日");
  EXPECT_EQ(GXS_fromWChars(narrow, u"a\xD800", nullptr, 6, &count), GXE_CODEPAGE_CONVERSION);
  EXPECT_STREQ(narrow, "");
}

TEST(CodePage, ScsuTellsAnExactFitFromAMissingTerminator) {
  int32_t status = -1;
  void* scsu = GXS_ucnv_open("SCSU", &status);
  ASSERT_EQ(status, 0);
  char bytes[4] = "???";
  int32_t count = 0;
  EXPECT_EQ(GXS_ucnv_fromWChars(scsu, bytes, 3, u"abc", 3, &count), 0);
  EXPECT_EQ(count, 3);
  EXPECT_EQ(GXS_ucnv_fromWChars(scsu, bytes, 2, u"abc", 3, &count), GXE_BUFFER_TOO_SMALL);
  EXPECT_EQ(GXS_ucnv_fromWChars(scsu, bytes, 3, u"abc", -1, &count), GXE_CODEPAGE_CONVERSION);
  EXPECT_EQ(GXS_ucnv_fromWChars(scsu, bytes, 4, u"abc", -1, &count), 0);
  EXPECT_EQ(count, 4);
  GXS_ucnv_close(scsu);
}

TEST(CodePage, ConverterObjectBringsTextsBack) {
  GXW_strcnv* converter = nullptr;
  ASSERT_EQ(GXW_strcnv_create(&converter), 0);
  const kob::Text texts[] = {u"abc", kob::Text(600, u'一'), u"Грозный", u""};
  for (const kob::Text& text : texts) {
    int32_t length = 0, status = -1;
    const char* bytes = GXW_wstrncompress(converter, nullptr, &length, text.data(),
                                          static_cast<int32_t>(text.size()), &status);
    ASSERT_EQ(status, 0);
    const std::string kept(bytes, length);
    EXPECT_EQ(view(GXW_wstrndecompress(converter, nullptr, &length, kept.data(),
                                       static_cast<int32_t>(kept.size()), &status)),
              text);
    EXPECT_STREQ(GXW_sstr(converter, text.c_str()), kob::narrow(text)->c_str());
  }
  // Characters for private use take three bytes: two of them fill a caller's buffer of 2 x 2 + 2.
  char buffer[8] = "???????";
  int32_t length = 0, status = 0;
  GXW_wstrncompress(converter, buffer, &length, u"\uE000\uF000", 2, &status);
  EXPECT_EQ(status, GXE_BUFFER_TOO_SMALL);
  EXPECT_EQ(buffer[6], '?');
  GXW_wstrcompress(converter, nullptr, &length, u"a\xD800z", &status);
  EXPECT_EQ(status, GXE_CODEPAGE_CONVERSION);
  EXPECT_EQ(GXW_strcnv_set_aw_mode(converter, 3), GXE_INVALID_PARAMETER);
  EXPECT_EQ(GXW_strcnv_reset_buffers(converter), 0);
  GXW_strcnv_free(converter);
  EXPECT_STREQ(GXW_sstr(nullptr, nullptr), "<null>");
  EXPECT_STREQ(GXW_sstr(nullptr, kob::Text(2000, u'x').c_str()),
               "Error -393 converting UTF16 to ANSI");
  EXPECT_EQ(strlen(GXW_sstr(nullptr, kob::Text(1030, u'x').c_str())), 1027);
}

}  // namespace
