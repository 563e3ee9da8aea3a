// What lists without W give when one text fills its field and has more bytes than that has room
// for.
#include <algorithm>

#include "tests/support/places.h"

namespace {

// Checks what narrow lists make of names in a letter that is one unit in UTF-16 but two bytes in
// UTF-8, so that a full wide field needs twice the room. A second connection, under a user name of
// 128 such letters, takes locks, and the first one lists them. The other test sends long names of
// tables, properties and values in through W functions and reads them back without W.
// expect_name() judges both: enough characters, and none cut in half.
class NarrowLists : public kob::test::Places {
 protected:
  void SetUp() override {
    ASSERT_NO_FATAL_FAILURE(Places::SetUp());
    GX_ERROR error{};
    // Widens the path char by char, which holds for a path in ASCII.
    const std::u16string store = u"kob:sqlite:" + std::u16string(path_.begin(), path_.end());
    ASSERT_EQ(
        GX_connection_createW(u"", store.c_str(), u"", name(128).c_str(), u"", &error, &other_),
        GXE_SUCCESS);
  }
  void TearDown() override {
    // Freed before the base takes down the store that it is connected to.
    GX_connection_free(other_);
    Places::TearDown();
  }
  static std::u16string name(size_t length) { return std::u16string(length, u'Ж'); }
  // As much of such a name as there may be room for, in whole characters.
  static void expect_name(const std::string& text, size_t least) {
    // least counts characters, and each has two bytes: 64 of them need at least 128 bytes. More is
    // allowed.
    EXPECT_GE(text.size(), 2 * least);
    // An odd size would mean that the last letter was cut in the middle.
    EXPECT_EQ(text.size() % 2, 0u);
    for (size_t i = 0; i + 1 < text.size(); i += 2) EXPECT_EQ(text.substr(i, 2), "Ж");
  }

  GX_CONNECTION* other_ = nullptr;
};

}  // namespace

TEST_F(NarrowLists, OfUsersHaveThemAll) {
  // The least that a user name must keep in lists whose records have a field of fixed size; the
  // 128 letters may be shortened there.
  constexpr size_t kInField = 64;
  int32_t count = 0;
  const int64_t row = 1;

  ASSERT_EQ(GX_layer_lock(other_, "places", "shape", GX_READ_LOCK), GXE_SUCCESS);
  GX_LAYER_LOCKS_A* of_layer = nullptr;
  ASSERT_EQ(GX_layer_get_locks(handle_, "places", "shape", &count, &of_layer), GXE_SUCCESS);
  // One lock, and it is that of the other connection; the one that asks holds none.
  ASSERT_EQ(count, 1);
  expect_name(of_layer->username, kInField);
  EXPECT_EQ(of_layer->lock_type, GX_READ_LOCK);
  GX_layer_free_locks(of_layer);

  ASSERT_EQ(GX_version_lock(other_, "DEFAULT", GX_VERSION_SHARED_LOCK), GXE_SUCCESS);
  GX_VERSION_LOCK_A* of_version = nullptr;
  ASSERT_EQ(GX_version_get_locks(handle_, "DEFAULT", &count, &of_version), GXE_SUCCESS);
  ASSERT_EQ(count, 1);
  expect_name(of_version->username, kInField);
  GX_version_free_locks(of_version, count);

  ASSERT_EQ(GX_table_lock(other_, "places", GX_TABLE_SHARED_SCHEMA_LOCK), GXE_SUCCESS);
  GX_TABLE_LOCK_A* of_table = nullptr;
  ASSERT_EQ(GX_table_get_locks(handle_, "places", &count, &of_table), GXE_SUCCESS);
  ASSERT_EQ(count, 1);
  expect_name(of_table->username, kInField);
  GX_table_free_locks(of_table, count);

  ASSERT_EQ(GX_table_add_rowlocks64(other_, "places", 1, &row, 0, nullptr), GXE_SUCCESS);
  int32_t* rows = nullptr;
  char** users = nullptr;
  ASSERT_EQ(GX_table_get_rowlocks(handle_, "places", &count, &rows, &users), GXE_SUCCESS);
  ASSERT_EQ(count, 1);
  // This list gives a pointer for each user instead of a fixed field, so the whole name of 128
  // letters, 256 bytes, is expected.
  expect_name(users[0], 128);
  GX_table_free_rowlocks_list(count, rows, users);

  GX_INSTANCE_USER_A* present = nullptr;
  ASSERT_EQ(GX_connection_get_instance_users(handle_, &present, &count), GXE_SUCCESS);
  ASSERT_EQ(count, 2);
  // Both connections are listed and the order is not relied on. Strings compare by unsigned bytes,
  // and the letter starts with D0, above all of ASCII, so the larger is the long name if the other
  // is plain ASCII.
  expect_name(std::max(std::string(present[0].user_name), std::string(present[1].user_name)),
              kInField);
  GX_instance_free_users(present, count);
}

TEST_F(NarrowLists, OfNamesHaveThemWhole) {
  // In UTF-8 these take 256, 510 and 64 bytes.
  const std::u16string table = name(128), value = name(255), property = name(32);
  GX_COLUMN_DEF column{};
  column.column_name[0] = u'n';
  column.kob_type = GX_INT32_TYPE;
  ASSERT_EQ(GX_table_createW(handle_, table.c_str(), 1, &column, nullptr), GXE_SUCCESS);
  const std::vector<std::string> listed = tables();
  // The new table and places, which was there before. The larger name is again the long one.
  ASSERT_EQ(listed.size(), 2u);
  expect_name(std::max(listed[0], listed[1]), 128);

  int32_t count = 0;
  char **names = nullptr, **values = nullptr;
  // 318 bytes in UTF-8. Both the extent query and the query info get this text and must return all
  // of it.
  const std::u16string longest = name(159);
  const WChar* texts[] = {longest.c_str()};
  GX_EXTENT_STATS_QUERY* extents = nullptr;
  ASSERT_EQ(GX_extent_stats_query_create(&extents), GXE_SUCCESS);
  ASSERT_EQ(GX_extent_stats_query_set_tablesW(extents, 1, texts), GXE_SUCCESS);
  ASSERT_EQ(GX_extent_stats_query_get_tables(extents, &count, &names), GXE_SUCCESS);
  ASSERT_EQ(count, 1);
  expect_name(names[0], 159);
  // The names are freed by the function that belongs to their list, before the object they were
  // read from.
  GX_extent_stats_query_free_tables(names);
  GX_extent_stats_query_free(extents);

  GX_QUERYINFO* query = nullptr;
  ASSERT_EQ(GX_queryinfo_create(&query), GXE_SUCCESS);
  ASSERT_EQ(GX_queryinfo_set_tablesW(query, 1, texts, nullptr), GXE_SUCCESS);
  ASSERT_EQ(GX_queryinfo_get_tables(query, &count, &names), GXE_SUCCESS);
  ASSERT_EQ(count, 1);
  expect_name(names[0], 159);
  GX_queryinfo_free_tables(names);
  GX_queryinfo_free(query);

  GX_LOCATORINFO* locator = nullptr;
  ASSERT_EQ(GX_locatorinfo_create(&locator), GXE_SUCCESS);
  const WChar *properties[] = {property.c_str()}, *contents[] = {value.c_str()};
  ASSERT_EQ(GX_locatorinfo_set_property_valuesW(locator, 1, properties, contents), GXE_SUCCESS);
  ASSERT_EQ(GX_locatorinfo_get_property_values(locator, &count, &names, &values), GXE_SUCCESS);
  ASSERT_EQ(count, 1);
  // Property and value come back in two parallel lists with one count, and both must be whole: 64
  // and 510 bytes.
  expect_name(names[0], 32);
  expect_name(values[0], 255);
  GX_locatorinfo_free_property_values(count, names, values);
  GX_locatorinfo_free(locator);
}
