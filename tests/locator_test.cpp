// Locators that a store keeps.
#include "kob/locator.h"

#include <string>
#include <vector>

#include "tests/support/store.h"

namespace {

using Locators = kob::test::Store;

TEST_F(Locators, AreKeptWithTheirProperties) {
  GX_LOCATORINFO *locator = nullptr, **list = nullptr;
  int32_t count = -1;
  // The count starts at -1, so the 0 shows that the call wrote it: an empty store is a success
  // with no locators.
  EXPECT_EQ(GX_locator_get_info_list(handle_, nullptr, &list, &count), GXE_SUCCESS);
  EXPECT_EQ(count, 0);
  ASSERT_EQ(GX_locatorinfo_create(&locator), GXE_SUCCESS);
  EXPECT_EQ(GX_locator_get_info(handle_, "streets", locator), GXE_LOCATOR_NOT_FOUND);
  ASSERT_EQ(GX_locatorinfo_set_name(locator, "streets"), GXE_SUCCESS);
  ASSERT_EQ(GX_locatorinfo_set_category(locator, "Adressen"), GXE_SUCCESS);
  // The quote in the second name would end a literal early if values were pasted into SQL as they
  // are. It is read back as values[1] below.
  const char* files[] = {"a.txt", "b's.txt"};
  ASSERT_EQ(GX_locatorinfo_set_property(locator, "file", 2, files), GXE_SUCCESS);
  ASSERT_EQ(GX_locatorinfo_set_single_property(locator, "zone", "9"), GXE_SUCCESS);
  ASSERT_EQ(GX_locator_create(handle_, locator), GXE_SUCCESS);
  EXPECT_EQ(GX_locator_create(handle_, locator), GXE_LOCATOR_EXISTS);

  ASSERT_EQ(GX_locator_get_info(handle_, "main.Streets", locator), GXE_SUCCESS);
  // A property with several values takes an entry for each: a.txt and b's.txt are 0 and 1, and
  // zone is 2.
  ASSERT_EQ(locator->num_properties, 3);
  EXPECT_EQ(std::u16string(locator->values[1]), u"b's.txt");
  EXPECT_EQ(std::u16string(locator->properties[2]), u"zone");
  ASSERT_EQ(GX_locatorinfo_set_name(locator, "roads"), GXE_SUCCESS);
  // Setting file again replaces both of its values, so 3 - 2 + 1 = 2 properties are left in the
  // list below. The name has changed too, so the alter can't find its locator by the name given
  // here.
  ASSERT_EQ(GX_locatorinfo_set_single_property(locator, "file", "c.txt"), GXE_SUCCESS);
  EXPECT_EQ(GX_locator_alter(handle_, locator), GXE_SUCCESS);
  EXPECT_EQ(GX_locator_delete(handle_, "streets"), GXE_LOCATOR_NOT_FOUND);

  ASSERT_EQ(GX_locator_get_info_list(handle_, "category = 'Adressen'", &list, &count), 0);
  ASSERT_EQ(count, 1);
  EXPECT_EQ(list[0]->num_properties, 2);
  GX_locator_free_info_list(count, list);
  ASSERT_EQ(GX_locator_get_info_list(handle_, "name = 'Roads' AND name LIKE 'r%'", &list, &count),
            0);
  EXPECT_EQ(count, 1);
  GX_locator_free_info_list(count, list);
  EXPECT_EQ(GX_locator_delete(handle_, "roads"), GXE_SUCCESS);
  EXPECT_EQ(GX_locator_get_info_by_id(handle_, locator->locator_id, locator),
            GXE_LOCATOR_NOT_FOUND);
  GX_locatorinfo_free(locator);
}

TEST_F(Locators, HaveNoMorePropertiesThanAServerTakes) {
  GX_LOCATORINFO* locator = nullptr;
  ASSERT_EQ(GX_locatorinfo_create(&locator), GXE_SUCCESS);
  ASSERT_EQ(GX_locatorinfo_set_name(locator, "streets"), GXE_SUCCESS);
  ASSERT_EQ(GX_locatorinfo_set_category(locator, "Adressen"), GXE_SUCCESS);
  const std::vector<const char*> files(65537, "a.txt");
  // The setter takes all 65537 values, and the refusal comes from the create.
  ASSERT_EQ(GX_locatorinfo_set_property(locator, "file", 65537, files.data()), GXE_SUCCESS);
  EXPECT_EQ(GX_locator_create(handle_, locator), GXE_INVALID_PARAMETER);
  // The refusal must leave the connection fit for use, so another call has to succeed on it.
  EXPECT_GT(GX_connection_get_server_time(handle_), 0);
  GX_locatorinfo_free(locator);
}

}  // namespace
