// Metadata entries and log files from end to end.
#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "tests/support/store.h"

namespace {

// Takes metadata entries through a whole life in a real store: added, altered, listed, carried
// along by a rename, gone with a dropped table, and deleted by clause or by id. SetUp makes the
// table city and one entry before a test starts. describe() fills that entry, the add and alter
// calls read it, and entries() turns the list that comes back into a single string to compare. The
// entry is shared, so a call works with the property and value that were set last.
class Metadata : public kob::test::Store {
 protected:
  void SetUp() override {
    // A fatal assertion in the base leaves only the base's SetUp. Without this wrapper the next
    // lines would go on with a store that may not be open.
    ASSERT_NO_FATAL_FAILURE(Store::SetUp());
    ASSERT_EQ(run("CREATE TABLE city (id INTEGER PRIMARY KEY, name text)"), 0);
    ASSERT_EQ(GX_metadatainfo_create(&entry_), 0);
  }
  void TearDown() override {
    GX_metadatainfo_free(entry_);
    Store::TearDown();
  }
  void describe(const char* property, const char* value) {
    EXPECT_EQ(GX_metadatainfo_set_property(entry_, property), 0);
    EXPECT_EQ(GX_metadatainfo_set_value(entry_, value), 0);
  }
  // "property=value" of each entry.
  std::string entries(const char* table) {
    GX_METADATAINFO** list = nullptr;
    int32_t count = 0;
    const int32_t status = GX_table_metadata_get_info_list(handle_, table, &list, &count);
    // A failed call gives its status as the text, so a test can compare a table that is gone in
    // the same way as a list.
    std::string all = status ? std::to_string(status) : "";
    for (int32_t i = 0; i < count; ++i) {
      // A value has at most 254 characters, which with the terminator fill this field.
      // RefusesWhatCanNotBe checks that limit from both sides.
      char property[32], value[255];
      EXPECT_EQ(GX_metadatainfo_get_property(list[i], property), 0);
      EXPECT_EQ(GX_metadatainfo_get_value(list[i], value), 0);
      // The space follows the last pair too, so expected strings end in one. Nothing is sorted
      // here: the order is that of the list.
      all += std::string(property) + "=" + value + " ";
    }
    GX_table_metadata_free_info_list(count, list);
    return all;
  }

  // Null until SetUp gets that far, since googletest calls TearDown even after a SetUp that
  // stopped early.
  GX_METADATAINFO* entry_ = nullptr;
};

// A store has upgrades to tell of when it has tables of its own.
TEST_F(Metadata, BeginsWithTheHistoryOfUpgrades) {
  // Starts at -1, so that a 0 afterwards must have been written by the call.
  int32_t count = -1;
  GX_VERSIONHISTORYINFO** upgrades = nullptr;
  EXPECT_EQ(GX_connection_get_versionhistoryinfo_list(handle_, &upgrades, &count), GXE_SUCCESS);
  EXPECT_EQ(count, 0);
  EXPECT_EQ(upgrades, nullptr);
  describe("year", "2024");
  ASSERT_EQ(GX_table_metadata_add(handle_, "city", 1, &entry_), 0);
  EXPECT_EQ(GX_connection_get_versionhistoryinfo_list(handle_, &upgrades, &count), GXE_SUCCESS);
  EXPECT_GT(count, 0);
  GX_versionhistoryinfo_free_list(count, upgrades);
}

TEST_F(Metadata, FollowsItsTable) {
  EXPECT_EQ(entries("city"), "");
  describe("source", "größe's");
  ASSERT_EQ(GX_table_metadata_add(handle_, "city", 1, &entry_), 0);
  describe("year", "2024");
  ASSERT_EQ(GX_table_metadata_add(handle_, "city", 1, &entry_), 0);
  // The same entry also goes to the instance. It must stay out of the list of city and outlive
  // what is deleted through the table.
  ASSERT_EQ(GX_connection_instance_metadata_add(handle_, 1, &entry_), 0);
  describe("year", "2025");
  // The entry to alter is found by its property: year goes from 2024 to 2025 and source keeps its
  // value. A property that the table does not have, as below, is an error and adds nothing.
  ASSERT_EQ(GX_table_metadata_alter(handle_, "city", 1, &entry_), 0);
  EXPECT_EQ(entries("city"), "source=größe's year=2025 ");
  describe("nothing", "2025");
  EXPECT_EQ(GX_table_metadata_alter(handle_, "city", 1, &entry_), GXE_METADATA_NOT_FOUND);
  describe("year", "2025");

  ASSERT_EQ(run("ALTER TABLE city RENAME TO town"), 0);
  EXPECT_EQ(entries("town"), "source=größe's year=2025 ");
  EXPECT_EQ(entries("city"), std::to_string(GXE_TABLE_NOT_FOUND));

  ASSERT_EQ(run("CREATE TABLE other (id INTEGER PRIMARY KEY)"), 0);
  ASSERT_EQ(GX_table_metadata_add(handle_, "other", 1, &entry_), 0);
  // Put between brackets as it stands, this clause would read (1) OR (1) and be true of all rows.
  // It has to fail and delete nothing, which the next two lists confirm.
  EXPECT_NE(GX_table_metadata_delete_where(handle_, "town", "1) OR (1"), 0);
  // The comment at the end would swallow whatever follows the clause on its line, such as a
  // closing bracket or a condition on the table. Still, year must go from town and stay in other.
  EXPECT_EQ(GX_table_metadata_delete_where(handle_, "town", "property = 'year' -- old"), 0);
  EXPECT_EQ(entries("town"), "source=größe's ");
  EXPECT_EQ(entries("other"), "year=2025 ");

  // A new table of the same name must not inherit the entries of the old one.
  ASSERT_EQ(run("DROP TABLE town"), 0);
  ASSERT_EQ(run("CREATE TABLE town (id integer)"), 0);
  EXPECT_EQ(entries("town"), "");

  GX_METADATAINFO** list = nullptr;
  int32_t count = 0, id = 0;
  ASSERT_EQ(
      GX_connection_instance_metadata_get_info_list(handle_, "property = 'year'", &list, &count),
      0);
  // This is the entry added to the instance; the year of the table other does not count here.
  ASSERT_EQ(count, 1);
  EXPECT_EQ(GX_metadatainfo_get_id(list[0], &id), 0);
  GX_connection_instance_metadata_free_info_list(count, list);
  EXPECT_EQ(GX_metadata_get_info_by_id(handle_, id, entry_), 0);
  // The first id exists and the second does not. The call must fail as a whole, so the first can
  // still be read afterwards.
  const int32_t ids[] = {id, id + 100};
  EXPECT_EQ(GX_connection_instance_metadata_delete(handle_, 2, ids), GXE_METADATA_NOT_FOUND);
  EXPECT_EQ(GX_metadata_get_info_by_id(handle_, id, entry_), 0) << "all or nothing";
  EXPECT_EQ(GX_connection_instance_metadata_delete(handle_, 1, ids), 0);
  EXPECT_EQ(GX_metadata_get_info_by_id(handle_, id, entry_), GXE_METADATA_NOT_FOUND);
}

// The name that a caller gives is the name that comes back, in clauses, entries, columns and index
// statistics alike: plain city, with nothing in front.
TEST_F(Metadata, CallsATableAsAllOthersDo) {
  ASSERT_EQ(GX_table_metadata_add(handle_, "city", 1, &entry_), 0);
  GX_METADATAINFO** list = nullptr;
  int32_t count = 0;
  ASSERT_EQ(GX_metadata_get_info_list(handle_, "object_name = 'city'", &list, &count), 0);
  ASSERT_EQ(count, 1);
  char name[420];
  EXPECT_EQ(GX_metadatainfo_get_object_name(list[0], name), 0);
  EXPECT_STREQ(name, "city");
  GX_metadata_free_info_list(count, list);
  // A clause that matches no entry is a success that deletes nothing, unlike an id that is not
  // found.
  EXPECT_EQ(GX_table_metadata_delete_where(handle_, "city", "object_name NOT LIKE 'c%'"), 0);
  EXPECT_NE(entries("city"), "");
  EXPECT_EQ(GX_table_metadata_delete_where(handle_, "city", "object_name LIKE 'c%' OR 1 = 2"), 0);
  EXPECT_EQ(entries("city"), "");

  GX_COLUMNINFO** columns = nullptr;
  int16_t num_columns = 0;
  ASSERT_EQ(GX_table_get_column_list(handle_, "city", &columns, &num_columns), 0);
  EXPECT_EQ(GX_columninfo_get_table_name(columns[0], name), 0);
  EXPECT_STREQ(name, "city");
  GX_table_free_column_list(num_columns, columns);

  ASSERT_EQ(make_layer(u"city"), 0);
  GX_SI_STATS_32_A index{};
  EXPECT_EQ(GX_layer_get_si_statistics(handle_, "city", "shape", &index), 0);
  EXPECT_STREQ(index.table, "city");
}

TEST_F(Metadata, RefusesWhatCanNotBe) {
  EXPECT_EQ(GX_metadatainfo_set_object_type(entry_, 2), GXE_INVALID_METADATA_TYPE);
  EXPECT_EQ(GX_metadatainfo_set_value(entry_, std::string(255, 'v').c_str()),
            GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_metadatainfo_set_value(entry_, std::string(254, 'v').c_str()), 0);
  // A name of blanks counts as a table that does not exist, not as a bad parameter.
  EXPECT_EQ(GX_table_metadata_add(handle_, "   ", 1, &entry_), GXE_TABLE_NOT_FOUND);
  EXPECT_EQ(GX_table_metadata_add(handle_, "city", 0, nullptr), GXE_INVALID_PARAMETER);
  GX_METADATAINFO* none = nullptr;
  // One entry is announced but its pointer is null, which has a status other than that of no list
  // at all.
  EXPECT_EQ(GX_table_metadata_add(handle_, "city", 1, &none), GXE_BAD_METADATAINFO);
  EXPECT_EQ(GX_metadata_get_info_by_id(handle_, 0, entry_), GXE_INVALID_RECORD_ID);
}

}  // namespace
