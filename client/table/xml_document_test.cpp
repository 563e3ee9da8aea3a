/*
 * Takes one document through empty, long and short texts and checks the length, the exact bytes
 * that come back and the refusal of bad arguments.
 */
#include <gtest/gtest.h>

#include <cstring>
#include <string>

#include "kob/xml.h"

TEST(XmlDocument, KeepsItsBufferForTheNextText) {
  GX_XMLDOC* document = nullptr;
  ASSERT_EQ(GX_xmldoc_create(&document), GXE_SUCCESS);
  const char text[] = "<a>\0</a>\n!";
  char read[11];
  int32_t length = -1;
  for (int32_t size : {0, 10, 0, 4, 10}) {
    ASSERT_EQ(GX_xmldoc_set_text(document, size, size ? text : nullptr), GXE_SUCCESS);
    memset(read, '?', sizeof read);
    EXPECT_EQ(GX_xmldoc_get_length(document, &length), GXE_SUCCESS);
    EXPECT_EQ(length, size);
    EXPECT_EQ(GX_xmldoc_get_text(document, read), GXE_SUCCESS);
    // An empty text reads back as a single terminator, while 4 bytes come back as just those 4:
    // the other 7 of the 11 stay '?'.
    const std::string expected = size ? std::string(text, size) : std::string(1, '\0');
    EXPECT_EQ(std::string(read, sizeof read),
              expected + std::string(sizeof read - expected.size(), '?'));
    if (size == 4) EXPECT_EQ(document->capacity, 10);
  }
  EXPECT_EQ(GX_xmldoc_set_text(document, -1, text), GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_xmldoc_set_text(document, 3, nullptr), GXE_NULL_POINTER);
  GX_XMLDOC untagged{};
  EXPECT_EQ(GX_xmldoc_set_text(&untagged, 3, text), GXE_BAD_XMLDOC);
  // The record is not live and sits on the stack, so the call has to leave it alone.
  GX_xmldoc_free(&untagged);
  GX_xmldoc_free(document);
}
