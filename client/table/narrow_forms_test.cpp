#include "client/table/narrow_forms.h"

#include <gtest/gtest.h>

#include "base/system/text.h"

namespace kob {
namespace {

TEST(NarrowForms, HaveRoomForTextsThatGrow) {
  const Text wide(128, u'ß');  // 256 bytes
  char* narrow = nullptr;
  ASSERT_EQ(GXS_string_wide_to_narrow(nullptr, wide.c_str(), &narrow), 0);
  WChar* back = nullptr;
  ASSERT_EQ(GXS_string_narrow_to_wide(nullptr, narrow, &back), 0);
  EXPECT_EQ(back, wide);
  std::free(narrow);
  std::free(back);

  const WChar* texts[] = {u"a", wide.c_str(), u""};
  char** all = nullptr;
  ASSERT_EQ(GXS_string_array_wide_to_narrow(nullptr, 2, texts, 128, &all), 0);
  EXPECT_EQ(all[1], *kob::narrow(wide));
  std::free(all);
  EXPECT_EQ(GXS_string_array_wide_to_narrow(nullptr, 2, texts, 127, &all), GXE_INVALID_PARAMETER);
  EXPECT_EQ(GXS_string_array_wide_to_narrow(nullptr, 3, texts, 128, &all), GXE_INVALID_PARAMETER);
  EXPECT_EQ(all, nullptr);
}

TEST(NarrowForms, OfIndexesComeBackAsTheyWere) {
  char first[] = "größe", second[] = "id", none[] = "";
  char *names[] = {first, second}, *no_names[] = {none};
  int32_t ascending[] = {1, 0};
  GX_INDEX_DEF_A indexes[2] = {{2, names, "by size", 1, ascending},
                               {1, no_names, "by nothing", 0, ascending}};
  GX_INDEX_DEF* wide = nullptr;
  EXPECT_EQ(GXS_index_def_array_narrow_to_wide(nullptr, 2, indexes, &wide), GXE_INVALID_PARAMETER);
  ASSERT_EQ(GXS_index_def_array_narrow_to_wide(nullptr, 1, indexes, &wide), 0);
  EXPECT_EQ(view(wide->column_names[0]), u"größe");
  GX_INDEX_DEF_A* back = nullptr;
  ASSERT_EQ(GXS_index_def_array_wide_to_narrow(nullptr, 1, wide, &back), 0);
  EXPECT_STREQ(back->index_name, "by size");
  EXPECT_STREQ(back->column_names[0], "größe");
  EXPECT_EQ(back->num_columns, 2);
  EXPECT_EQ(back->unique, 1);
  EXPECT_EQ(back->ascending[1], 0);
  free_indexes(1, wide);
  free_indexes(1, back);
}

}  // namespace
}  // namespace kob
