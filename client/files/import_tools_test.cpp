/*
 * Checks the import helpers on small cases worked out by hand: names, allocation, column lookup,
 * masks and geometry types. The last test needs a server and plays one with a scripted connection
 * that expects one request and answers with prepared keywords. Outputs often start with old
 * content, to show whether a call clears them or leaves them alone.
 */
#include "kob/import_tools.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <cstring>
#include <string>

#include "base/protocol/dizova_record.h"
#include "kob/dizova.h"
#include "tests/support/scripted_connection.h"

namespace kob {
namespace {

TEST(ImportTools, MakeNamesThatSqlTakes) {
  // The longest name that still fits into 64 characters with its terminator; as a prefix it makes
  // any keyword too long.
  const std::string long_name(63, 'x');
  const struct {
    const char *name, *prefix, *made;
    int32_t status;
  } cases[] = {{"size-of#it", "t_", "size_of_it", 0},
               {"Select", nullptr, "Select", GXE_SQL_KEYWORD},
               {"Select", "", "Select", GXE_SQL_KEYWORD},
               {"Select", "t_", "t_Select", 0},
               {"exists", nullptr, "exists", 0},
               {"exist", nullptr, "exist", GXE_SQL_KEYWORD},
               {long_name.c_str(), nullptr, long_name.c_str(), 0},
               {"select", long_name.c_str(), "", GXE_INVALID_PARAMETER}};
  for (const auto& c : cases) {
    // The old content must be gone even in the case that fails, where an empty name is expected.
    char made[64] = "old";
    EXPECT_EQ(GXS_ColName_Generate(made, c.name, c.prefix), c.status) << c.name;
    EXPECT_STREQ(made, c.made);
  }
  EXPECT_EQ(GXS_ColName_Generate(nullptr, "a", ""), GXE_NULL_POINTER);
}

TEST(ImportTools, MakeRoomForNames) {
  char** names = nullptr;
  EXPECT_EQ(GXS_alloc_colnames(0, 8, &names), GXE_INVALID_PARAMETER);
  ASSERT_EQ(GXS_alloc_colnames(3, 10, &names), 0);
  EXPECT_EQ(names[1] - names[0], 12);
  // The same pointer goes in again, so this call also frees the first block, and only the second
  // one is left to free at the end.
  ASSERT_EQ(GXS_alloc_colnames(2, 7, &names), 0);
  EXPECT_EQ(names[1] - names[0], 8);
  EXPECT_STREQ(names[1], "");
  free(names);
}

TEST(ImportTools, FindColumns) {
  GX_COLUMN_DEF_A columns[4]{};
  // "Masse" stands before "Maße" on purpose: a lookup that tried the loosest comparison first
  // would stop at index 2 instead of 3.
  std::strcpy(columns[0].column_name, "Größe");
  std::strcpy(columns[1].column_name, "Shape");
  std::strcpy(columns[2].column_name, "Masse");
  std::strcpy(columns[3].column_name, "Maße");
  char name[130] = "old";
  EXPECT_EQ(GXS_get_spatial_column(name, 2, columns), GXE_FAILED);
  // A search without a result must not touch the buffer.
  EXPECT_STREQ(name, "old");
  columns[1].kob_type = GX_SHAPE_TYPE;
  EXPECT_EQ(GXS_get_spatial_column(name, 2, columns), 0);
  EXPECT_STREQ(name, "Shape");
  EXPECT_EQ(GXS_get_coldefs_id("GRÖßE", 2, columns), 0);
  EXPECT_EQ(GXS_get_coldefs_id("SHAPE", 2, columns), 1);
  for (const char* own : {"Maße", "maße"}) EXPECT_EQ(GXS_get_coldefs_id(own, 4, columns), 3);
  EXPECT_EQ(GXS_get_coldefs_id("", 2, columns), -1);
}

TEST(ImportTools, TellTheTypeOfShapes) {
  // 0x2, 0x8, 0x10 and 0x40000; the second p adds nothing.
  EXPECT_EQ(GXS_decode_entity_mask("pla+p"), 0x4001au);
  EXPECT_EQ(GXS_decode_entity_mask("plaX"), 0u);
  EXPECT_EQ(GXS_decode_entity_mask(""), 0u);
  // 0xc has both line bits and is still one kind. 0x12 and 0x18 mix two kinds and 0 has none, so
  // they give 31. The extra bit in 0x10002 does not change a point.
  constexpr std::pair<int32_t, int32_t> kTypes[] = {
      {0x2, 20},     {0x40002, 28}, {0xc, 22},  {0x40004, 29}, {0x10, 24},
      {0x40010, 30}, {0x12, 31},    {0x18, 31}, {0, 31},       {0x10002, 20}};
  for (const auto& [flags, expected] : kTypes) {
    int32_t type = 0;
    GXS_eflags_to_geo_type(flags, &type);
    EXPECT_EQ(type, expected) << flags;
  }
}

// What is printed can serve as a DIZOVA file.
TEST(ImportTools, PrintStorageParametersAsAFileHasThem) {
  const auto keywords = by([](CHANLSYS* channel) {
    GX_DIZOVAKEYWORD** list = nullptr;
    EXPECT_EQ(GX_dizovakeywordinfo_create_list(1, &list), 0);
    GX_dizovakeywordinfo_set_nameW(list[0], u"DEFAULTS");
    for (const auto& [name, value] :
         {std::pair(u"GEOMETRY_STORAGE", u"PG_\"Ċ\""), std::pair(u"SIZE", u"12")}) {
      GX_DIZOVAPARAM* parameter = nullptr;
      GX_dizovaparameterinfo_create(&parameter);
      GX_dizovaparameterinfo_set_nameW(parameter, name);
      GX_dizovaparameterinfo_set_valueW(parameter, value);
      GX_dizovakeywordinfo_add_parameter(list[0], parameter);
      GX_dizovaparameterinfo_free_list(1, &parameter);
    }
    const int32_t status = CH_write_dizovaKeywordInfo_list(channel, list[0], 1);
    GX_dizovakeywordinfo_free_list(1, list);
    return status;
  });
  // The request must name this keyword and parameter; then status 0 and the keywords are sent
  // back.
  ScriptedConnection connection(
      {expects(Command::TableDIZovaGetInfo, u"DEFAULTS", u"GEOMETRY_STORAGE"), sends(0, keywords)});
  WChar value[8002];
  testing::internal::CaptureStderr();
  EXPECT_EQ(GXS_dizova_get_by_keyword_parameter(connection.handle(), u"DEFAULTS",
                                                u"GEOMETRY_STORAGE", value, 1),
            0);
  // Names are padded to 26 places. The value with quotes is put in quotes, with a backslash before
  // those inside, while 12 stays bare.
  EXPECT_EQ(testing::internal::GetCapturedStderr(),
            "##DEFAULTS\n"
            " GEOMETRY_STORAGE           \"PG_\\\"Ċ\\\"\"\n"
            " SIZE                       12\n"
            "END\n\n");
  // The caller gets the plain value, without the quoting of the printed form. SIZE came along in
  // the same keyword but does not replace it.
  EXPECT_EQ(std::u16string(value), u"PG_\"Ċ\"");
}

}  // namespace
}  // namespace kob
