/*
 * Tests the storage records by themselves, through a file and against a scripted server. The
 * helpers build a parameter, add it to a keyword and free it again, which also shows that the
 * keyword keeps its own copy. The limits are tried on both sides of the border. The server test
 * plays a fixed exchange, so its calls must come in the order of the script.
 */
#include <gtest/gtest.h>

#include <cstdlib>

#include "base/protocol/dizova_record.h"
#include "tests/support/scripted_connection.h"
#include "tests/support/temp_folder.h"

namespace kob {
namespace {

// With a null value the parameter is left without one, as create made it. The caller has to free
// the result.
GX_DIZOVAPARAM* parameter(const char* name, const char* value) {
  GX_DIZOVAPARAM* made = nullptr;
  EXPECT_EQ(GX_dizovaparameterinfo_create(&made), GXE_SUCCESS);
  EXPECT_EQ(GX_dizovaparameterinfo_set_name(made, name), GXE_SUCCESS);
  if (value) EXPECT_EQ(GX_dizovaparameterinfo_set_value(made, value), GXE_SUCCESS);
  return made;
}
void add(GX_DIZOVAKEYWORD* keyword, const char* name, const char* value) {
  GX_DIZOVAPARAM* added = parameter(name, value);
  EXPECT_EQ(GX_dizovakeywordinfo_add_parameter(keyword, added), GXE_SUCCESS);
  // A single parameter is freed as a list of one, through the address of the pointer, which is
  // null afterwards.
  GX_dizovaparameterinfo_free_list(1, &added);
  EXPECT_EQ(added, nullptr);
}

TEST(Storage, AKeywordKeepsOneValuePerName) {
  GX_DIZOVAKEYWORD** list = nullptr;
  ASSERT_EQ(GX_dizovakeywordinfo_create_list(3, &list), GXE_SUCCESS);
  // The records of a list lie side by side, which writing a file from list[0] depends on.
  EXPECT_EQ(list[2], list[0] + 2);
  GX_DIZOVAKEYWORD* keyword = list[2];
  add(keyword, "B_STORAGE", "one");
  add(keyword, "b_storage", "another one");
  add(keyword, "B_INDEX", nullptr);
  // Adds the keyword's own first parameter to itself: its value is freed during the call and must
  // survive as a copy.
  EXPECT_EQ(GX_dizovakeywordinfo_add_parameter(keyword, keyword->parameters), GXE_SUCCESS);

  GX_DIZOVAPARAM** parameters = nullptr;
  int32_t count = 0;
  ASSERT_EQ(GX_dizovakeywordinfo_get_parameters(keyword, &count, &parameters), GXE_SUCCESS);
  // Four additions leave two entries, since the second and the fourth only set the value of
  // B_STORAGE.
  ASSERT_EQ(count, 2);
  // 24004 is 3 * 8001 + 1, the full room that the narrow getter may use. The filler shows that a
  // closing zero is written.
  std::string value(24004, '#');
  EXPECT_EQ(GX_dizovaparameterinfo_get_value(parameters[0], value.data()), GXE_SUCCESS);
  EXPECT_STREQ(value.c_str(), "another one");
  EXPECT_EQ(GX_dizovaparameterinfo_get_value(parameters[1], value.data()), GXE_SUCCESS);
  // A parameter that never had a value reads as an empty string, not as an error.
  EXPECT_STREQ(value.c_str(), "");
  GX_dizovaparameterinfo_free_list(count, parameters);

  // A keyword without parameters succeeds with a count of 0, and there is no list to free.
  EXPECT_EQ(GX_dizovakeywordinfo_get_parameters(list[0], &count, &parameters), GXE_SUCCESS);
  EXPECT_EQ(count, 0);
  GX_dizovakeywordinfo_free_list(3, list);
}

TEST(Storage, NamesAndValuesHaveLimits) {
  GX_DIZOVAKEYWORD keyword{};
  const auto name = [&](size_t length) {
    return GX_dizovakeywordinfo_set_nameW(&keyword, Text(length, u'k').c_str());
  };
  // 31 characters and the closing zero fill the field of 32 exactly; 32 characters no longer fit.
  EXPECT_EQ(name(31), GXE_SUCCESS);
  EXPECT_EQ(name(32), GXE_INVALID_PARAMETER);
  EXPECT_EQ(name(0), GXE_INVALID_PARAMETER);
  GX_DIZOVAPARAM* made = parameter("p", nullptr);
  const auto value = [&](size_t length) {
    return GX_dizovaparameterinfo_set_valueW(made, Text(length, u'v').c_str());
  };
  // The refused value comes first, so the parameter has none yet when the longest allowed one is
  // set.
  EXPECT_EQ(value(8002), GXE_INVALID_PARAMETER);
  EXPECT_EQ(value(8001), GXE_SUCCESS);
  GX_dizovaparameterinfo_free_list(1, &made);
  EXPECT_EQ(GX_dizovaparameterinfo_set_valueW(nullptr, u"v"), GXE_BAD_DIZOVAPARAM);
  EXPECT_EQ(GX_dizovakeywordinfo_set_nameW(nullptr, u"k"), GXE_BAD_DIZOVAKEYWORD);
}

TEST(Storage, GoesThroughAFile) {
  const test::TempFolder folder;
  const std::string file = folder.file("storage.txt");
  GX_DIZOVAKEYWORD** list = nullptr;
  ASSERT_EQ(GX_dizovakeywordinfo_create_list(2, &list), GXE_SUCCESS);
  GX_dizovakeywordinfo_set_name(list[0], "DEFAULTS");
  GX_dizovakeywordinfo_set_name(list[1], "ROADS");
  add(list[1], "B_STORAGE", "PCTFREE 0");
  // list[0] stands for the whole array here, as both records lie side by side.
  EXPECT_EQ(GX_dizovainfo_write_file(2, list[0], file.c_str()), GXE_SUCCESS);
  GX_dizovakeywordinfo_free_list(2, list);
  int32_t count = 0;
  // The file holds two keywords, but only the one asked for comes back, and roads finds ROADS
  // whatever the case.
  ASSERT_EQ(GX_dizovainfo_read_file(file.c_str(), "roads", &count, &list), GXE_SUCCESS);
  ASSERT_EQ(count, 1);
  EXPECT_EQ(view(list[0]->parameters[0].config_string), u"PCTFREE 0");
  GX_dizovakeywordinfo_free_list(count, list);
}

TEST(Storage, OfAServer) {
  GX_DIZOVAKEYWORD keyword{};
  put(keyword.keyword, u"ROADS");
  const auto write =
      by([&](CHANLSYS* c) { return CH_write_dizovaKeywordInfo_list(c, &keyword, 1); });
  // Reads the records that alter sends, so that they leave the channel, and frees them at once;
  // only the status counts.
  const auto read = by([](CHANLSYS* c) {
    GX_DIZOVAKEYWORD** list = nullptr;
    int32_t count = 0;
    const int32_t status = CH_read_dizovaKeywordInfo_list(c, &list, &count);
    GX_dizovakeywordinfo_free_list(count, list);
    return status;
  });
  const auto name = [](const WChar* text) {
    return by([text](CHANLSYS* c) { return CH_write_dynamic_string(c, text); });
  };
  // Each expects is a command with its arguments and the sends after it is the answer. The refused
  // alter sends its status and then the three texts that the client reads only on failure.
  ScriptedConnection connection({
      expects(Command::TableDIZovaGetInfo, u"_NULL", u"_NULL"),
      sends(0, write),
      expects(Command::TableDIZovaAlter, read),
      sends(GXE_NO_PERMISSION, u"ROADS", u"B_STORAGE", u"no"),
      expects(Command::TableDIZovaGetKeywords),
      sends(0, 2, name(u"DEFAULTS"), name(u"ROADS")),
      expects(Command::TableDIZovaDeleteData, u"ROADS", u"_NULL"),
      sends(0),
  });
  GX_CONNECTION* handle = connection.handle();
  int32_t count = 0;
  GX_DIZOVAKEYWORD** list = nullptr;
  // A parameter without a keyword is refused before anything is sent, so the script has no entry
  // for this call.
  EXPECT_EQ(GX_dizova_get_list(handle, nullptr, "p", &count, &list), GXE_NULL_POINTER);
  ASSERT_EQ(GX_dizova_get_list(handle, nullptr, nullptr, &count, &list), GXE_SUCCESS);
  ASSERT_EQ(count, 1);
  GX_DIZOVA_ERROR_A error;
  // A count of 0 sends nothing either; the alter in the script belongs to the next call.
  EXPECT_EQ(GX_dizova_alter(handle, 0, list[0], &error), GXE_SUCCESS);
  EXPECT_EQ(GX_dizova_alter(handle, 1, list[0], &error), GXE_NO_PERMISSION);
  EXPECT_STREQ(error.parameter_name, "B_STORAGE");
  GX_dizovakeywordinfo_free_list(count, list);

  char** names = nullptr;
  ASSERT_EQ(GX_dizova_get_keyword_list(handle, &count, &names), GXE_SUCCESS);
  ASSERT_EQ(count, 2);
  EXPECT_STREQ(names[1], "ROADS");
  GX_dizova_free_keyword_list(count, names);
  // The null parameter reaches the server as _NULL, as the script expects.
  EXPECT_EQ(GX_dizova_delete_data(handle, "ROADS", nullptr), GXE_SUCCESS);
}

}  // namespace
}  // namespace kob
