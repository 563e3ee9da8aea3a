#include "base/system/properties.h"

#include <gtest/gtest.h>

#include "tests/support/temp_folder.h"

TEST(Properties, AreReadAndFoundByTheirBeginning) {
  kob::test::TempFolder home;
  const kob::test::ScopedVariable variable("DUZEDAR", home.path().c_str());
  char** properties = nullptr;
  int32_t count = -1;
  EXPECT_EQ(GXS_get_mvlconfig_properties(&properties, &count), 0);
  EXPECT_EQ(count, 0);

  home.write("DatabaseSupport/mvl_config.properties",
             "a=1\r\n\r\n  B=two words\r\nabcdef=1\nabc=2");
  ASSERT_EQ(GXS_get_mvlconfig_properties(&properties, &count), 0);
  EXPECT_EQ(count, 4);
  EXPECT_STREQ(properties[1], "B=two words\n");
  free(properties);
  char value[1024] = "old";
  EXPECT_EQ(GXS_get_mvlconfig_property(nullptr, nullptr, "b", value), 0);
  EXPECT_STREQ(value, "two");
  EXPECT_EQ(GXS_get_mvlconfig_property(nullptr, nullptr, "abc", value), 0);
  EXPECT_STREQ(value, "1");
  EXPECT_EQ(GXS_get_mvlconfig_property(nullptr, nullptr, "none", value), 0);
  EXPECT_STREQ(value, "1");
}
