#include <gtest/gtest.h>

#include <string>

#include "kob/error.h"

TEST(Status, GivesTheTextOfEachKnownCode) {
  struct {
    int32_t code, result;
    const char* text;
  } cases[] = {
      {0, 0, "Success"},
      {-10, 0, "Network I/O error"},
      {-321, 0, "Spatial index does not exist "},  // the blank belongs to it
      {-1000, 0, "Invalid Warning Code"},
      {-1029, 0, "Dependent database objects or constraints exist"},
      {-39, GXE_INVALID_PARAMETER, "Invalid Error Code"},
      {1, GXE_INVALID_PARAMETER, "untouched"},
      {-668, GXE_INVALID_PARAMETER, "untouched"},
      {-999, GXE_INVALID_PARAMETER, "untouched"},
      {-1030, GXE_INVALID_PARAMETER, "untouched"},
      {INT32_MIN, GXE_INVALID_PARAMETER, "untouched"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.code);
    char narrow[GX_ERROR_TEXT_SIZE] = "untouched";
    WChar wide[GX_ERROR_TEXT_SIZE] = u"untouched";
    EXPECT_EQ(GX_error_get_string(c.code, narrow), c.result);
    EXPECT_EQ(GX_error_get_stringW(c.code, wide), c.result);
    EXPECT_STREQ(narrow, c.text);
    EXPECT_EQ(std::u16string(wide), std::u16string(narrow, narrow + strlen(narrow)));
  }
}

TEST(Status, LongestTextFillsTheBufferThatIsAskedFor) {
  char text[GX_ERROR_TEXT_SIZE];
  EXPECT_EQ(GX_error_get_string(GXE_ADMIN_LACKS_PRIVILEGES, text), 0);
  EXPECT_EQ(strlen(text), GX_ERROR_TEXT_SIZE - 1);
}

TEST(Status, NeedsABuffer) {
  EXPECT_EQ(GX_error_get_string(0, nullptr), GXE_NULL_POINTER);
  EXPECT_EQ(GX_error_get_stringW(5000, nullptr), GXE_NULL_POINTER);
}
