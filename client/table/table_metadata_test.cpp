/*
 * Checks a table record on its own: how its name is joined from parts, who owns its key and its
 * columns, and what is left of it after a failed request. Each test gets a fresh record from the
 * fixture and changes it through the C functions or by writing straight into its fields. Lists
 * that the record hands out are copies with their own functions to free them. Only the last test
 * needs a connection, and that one plays back a script in place of a server.
 */
#include "kob/table_metadata.h"

#include <gtest/gtest.h>

#include "kob.h"
#include "tests/support/scripted_connection.h"

namespace kob {
namespace {

class TableRecord : public testing::Test {
 protected:
  void SetUp() override { ASSERT_EQ(GX_table_metadata_create(&table_), GXE_SUCCESS); }
  void TearDown() override { GX_table_metadata_free(table_); }
  GX_TABLE_METADATA* table_ = nullptr;
};

TEST_F(TableRecord, JoinsItsName) {
  const struct {
    const char16_t *database, *owner;
    const char* name;
  } cases[] = {{u" db1", u"o", "db1:o.t"}, {u"db1", u"o", "db1.o.t"}, {u"db1", u"", "db1.t"},
               {u"", u"o", "o.t"},         {u"", u" ", "t"},          {u"", u"", "t"}};
  // Setting the plain name "t" leaves the database and owner that were put there. A database with
  // a leading space is joined by a colon and without the space, and an owner of one space counts
  // as none.
  for (const auto& c : cases) {
    put(table_->database, c.database);
    put(table_->owner, c.owner);
    ASSERT_EQ(GX_table_metadata_set_name(table_, "t"), GXE_SUCCESS);
    char name[420];
    ASSERT_EQ(GX_table_metadata_get_name(table_, name), GXE_SUCCESS);
    EXPECT_STREQ(name, c.name);
  }
}

TEST_F(TableRecord, OwnsItsKeyAndItsColumns) {
  const char* names[] = {"a", "größe"};
  char name[160];
  int32_t count = 0;
  char** key = nullptr;
  // A key without a name is accepted but not stored, hence the count of 0 below.
  ASSERT_EQ(GX_table_metadata_set_primary_key(table_, nullptr, 2, names), GXE_SUCCESS);
  EXPECT_EQ(GX_table_metadata_get_primary_key(table_, name, &count, &key), GXE_SUCCESS);
  EXPECT_EQ(count, 0);  // it has no name
  ASSERT_EQ(GX_table_metadata_set_primary_key(table_, "pk", 2, names), GXE_SUCCESS);
  // No columns, yet a list that is not null: the call succeeds and the key of two columns stays.
  // Only a null list, as further down, clears it.
  EXPECT_EQ(GX_table_metadata_set_primary_key(table_, "pk", 0, names), GXE_SUCCESS);
  EXPECT_EQ(GX_table_metadata_get_primary_key(table_, name, &count, &key), GXE_SUCCESS);
  ASSERT_EQ(count, 2);
  EXPECT_STREQ(key[1], "größe");
  GX_table_metadata_free_pk_column_names(count, key);
  EXPECT_EQ(GX_table_metadata_set_primary_keyW(table_, u"pk", 0, nullptr), GXE_SUCCESS);
  EXPECT_EQ(table_->num_pk_columns, 0);

  // A zeroed record that did not come from GX_column_metadata_create, so it must be refused as a
  // column.
  GX_COLUMN_METADATA *column = nullptr, never_created{};
  ASSERT_EQ(GX_column_metadata_create(&column), GXE_SUCCESS);
  ASSERT_EQ(GX_column_metadata_set_default_value(column, 0, "x"), GXE_SUCCESS);
  const GX_COLUMN_METADATA *good[] = {column, column}, *bad[] = {column, &never_created};
  EXPECT_EQ(GX_table_metadata_set_columns(table_, 2, good), GXE_SUCCESS);
  GX_column_metadata_free(column);
  // The source column is already freed, so the default value can only come from a copy of the
  // record's own.
  EXPECT_EQ(view(table_->columns[1].default_value), u"x");
  ASSERT_EQ(GX_column_metadata_create(&column), GXE_SUCCESS);
  // bad[0] still points to the freed column and has to be set to the new one.
  bad[0] = column;
  EXPECT_EQ(GX_table_metadata_set_columns(table_, 2, bad), GXE_BAD_COLUMN_METADATA);
  // A refused list also takes away the columns that were set before it.
  EXPECT_EQ(table_->columns, nullptr);
  GX_column_metadata_free(column);
}

TEST_F(TableRecord, ItsColumnsAreChangedByTheListOfThem) {
  GX_COLUMN_METADATA *column = nullptr, **list = nullptr;
  int32_t count = 0;
  ASSERT_EQ(GX_column_metadata_create(&column), GXE_SUCCESS);
  ASSERT_EQ(GX_column_metadata_set_default_value(column, 0, "x"), GXE_SUCCESS);
  const GX_COLUMN_METADATA* both[] = {column, column};
  ASSERT_EQ(GX_table_metadata_set_columns(table_, 2, both), GXE_SUCCESS);
  GX_column_metadata_free(column);

  ASSERT_EQ(GX_table_metadata_get_columns(table_, &count, &list), GXE_SUCCESS);
  ASSERT_EQ(count, 2);
  ASSERT_EQ(GX_column_metadata_set_default_value(list[0], 0, "changed"), GXE_SUCCESS);
  // The list is a copy: a change to it reaches the record only when the list is set again.
  EXPECT_EQ(view(table_->columns[0].default_value), u"x");
  ASSERT_EQ(GX_table_metadata_set_columns(table_, count, list), GXE_SUCCESS);
  GX_table_metadata_free_columns(count, list);
  EXPECT_EQ(view(table_->columns[0].default_value), u"changed");

  // The record's own columns, which go when others are set.
  const GX_COLUMN_METADATA* own[] = {&table_->columns[1], &table_->columns[0]};
  // The new columns are copied before the old ones are freed, or these pointers would dangle. The
  // swap brings "x" from place 1 to place 0.
  ASSERT_EQ(GX_table_metadata_set_columns(table_, 2, own), GXE_SUCCESS);
  EXPECT_EQ(view(table_->columns[0].default_value), u"x");
}

TEST_F(TableRecord, ANameWithAnOwnerReplacesThatOfTheRecord) {
  char name[420];
  put(table_->owner, u"gis");
  ASSERT_EQ(GX_table_metadata_set_name(table_, "copy"), GXE_SUCCESS);
  ASSERT_EQ(GX_table_metadata_get_name(table_, name), GXE_SUCCESS);
  EXPECT_STREQ(name, "gis.copy");
  ASSERT_EQ(GX_table_metadata_set_name(table_, "gis.copy"), GXE_SUCCESS);
  ASSERT_EQ(GX_table_metadata_get_name(table_, name), GXE_SUCCESS);
  EXPECT_STREQ(name, "gis.copy");
}

TEST_F(TableRecord, IsNotTouchedByHalfAnAnswer) {
  ScriptedConnection connection({
      expects(Command::DbmsTableMetadataGet, u"t", 8),
      sends(0, 2, u"db", u"o", u"t", 1, 0, 0, 0, 2, u"pk", u"a"),  // the second column is missing
  });
  // A known name, to show that even the parts that arrived whole are not written into the record.
  put(table_->table_name, u"before");
  EXPECT_EQ(
      GX_table_metadata_getW(connection.handle(), u"t", GX_TABLE_METADATA_PRIMARY_KEY, table_),
      GXE_NETWORK_IO);
  EXPECT_EQ(view(table_->table_name), u"before");
  EXPECT_EQ(table_->num_pk_columns, 0);
}

}  // namespace
}  // namespace kob
