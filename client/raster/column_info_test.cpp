/*
 * Tests the column records through the flat functions: how names are limited and put together, how
 * the two types share one mask, and who owns a coordinate system. Each test gets a fresh record
 * from the fixture, and none needs a connection.
 */
#include "client/raster/column_info.h"

#include <gtest/gtest.h>

#include <string>

#include "base/geometry/tq.h"
#include "base/system/text.h"

namespace kob {
namespace {

class ColumnInfo : public testing::Test {
 protected:
  // EXPECT and not ASSERT, since a fatal assertion returns from its function and can't be used in
  // a constructor.
  ColumnInfo() { EXPECT_EQ(GX_rascolinfo_create(&column), GXE_SUCCESS); }
  ~ColumnInfo() override { GX_rascolinfo_free(column); }
  GX_RASCOLINFO* column = nullptr;
};

TEST_F(ColumnInfo, NamesItsTableAsTheServerSays) {
  // Names of 129, 128 and 127 letters follow: the first two are refused, each with a status of its
  // own, and the last is taken.
  const std::string longest(127, 'c');
  EXPECT_EQ(GX_rascolinfo_set_raster_column(column, "tab", (longest + "cc").c_str()),
            GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_rascolinfo_set_raster_column(column, "tab", (longest + "c").c_str()),
            GXE_BUFFER_TOO_SMALL);
  std::string cyrillic;  // of as many bytes, but half as many letters
  for (int i = 0; i < 64; ++i) cyrillic += "ж";
  EXPECT_EQ(GX_rascolinfo_set_raster_column(column, "tab", cyrillic.c_str()), GXE_SUCCESS);
  EXPECT_EQ(GX_rascolinfo_set_raster_column(column, "tab", ""), GXE_INVALID_PARAMETER);
  ASSERT_EQ(GX_rascolinfo_set_raster_column(column, "tab", longest.c_str()), GXE_SUCCESS);
  const struct {
    const WChar *database, *owner;
    WChar mark;
    const char* table;
  } cases[] = {{u"db1", u"sam", u' ', "db1:sam.tab"},
               {u"db1", u"sam", 0, "db1.sam.tab"},
               {u"", u"", u' ', "tab"},
               {u"", u" x", 0, "tab"}};
  for (const auto& c : cases) {
    put(column->database, c.database);
    // The last unit of the field is the mark: a blank gives a colon after the database, and zero
    // gives a dot.
    column->database[128] = c.mark;
    put(column->owner, c.owner);
    char table[420], name[129];
    ASSERT_EQ(GX_rascolinfo_get_raster_column(column, table, name), GXE_SUCCESS);
    EXPECT_STREQ(table, c.table);
    EXPECT_EQ(name, longest);
  }
}

TEST_F(ColumnInfo, KeepsItsTypesApart) {
  int32_t storage = 0;
  // Starts with a value that no setter takes, so the later check shows that the getter has
  // written.
  uint8_t mvl = 9;
  EXPECT_EQ(GX_rascolinfo_has_mvltype(column), 0);
  EXPECT_EQ(GX_rascolinfo_set_mvltype(column, 5), GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_rascolinfo_set_mvltype(column, 4), GXE_SUCCESS);
  EXPECT_EQ(GX_rascolinfo_set_storage_type(column, 3), GXE_SUCCESS);
  // Refused, so the type set just before has to remain 3.
  EXPECT_EQ(GX_rascolinfo_set_storage_type(column, 8), GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_rascolinfo_get_storage_type(column, &storage), GXE_SUCCESS);
  EXPECT_EQ(GX_rascolinfo_get_mvltype(column, &mvl), GXE_SUCCESS);
  EXPECT_EQ(storage, 3);
  EXPECT_EQ(mvl, 4);
  // The storage type gives (3 | 16) << 16 = 0x130000 and the mvl type 4 << 8 = 0x400. The refused
  // calls have left nothing.
  EXPECT_EQ(column->column_mask, 0x130400);
  EXPECT_EQ(GX_rascolinfo_set_minimum_id(column, 0), GXE_INVALID_PARAMETER);
  EXPECT_EQ(column->minimum_id, 1u);
}

TEST_F(ColumnInfo, OwnsItsCoordinateReference) {
  GX_COORDREF* given = nullptr;
  ASSERT_EQ(TqCoordRefCreate(&given), 0);
  // Without a system in the column this is the answer even though the output is a good one.
  EXPECT_EQ(GX_rascolinfo_get_coordref(column, given), GXE_NO_COORDREF);
  EXPECT_EQ(GX_rascolinfo_set_coordref(column, given), GXE_SUCCESS);
  EXPECT_NE(column->coordref, given);
  EXPECT_EQ(GX_rascolinfo_get_coordref(column, nullptr), GXE_BAD_COORDREF);
  EXPECT_EQ(GX_rascolinfo_get_coordref(column, given), GXE_SUCCESS);

  GX_RASCOLINFO* copy = nullptr;
  ASSERT_EQ(GX_rascolinfo_create(&copy), GXE_SUCCESS);
  // The first round copies into a record without a system, the second into one that has to give up
  // its own first.
  for (int round = 0; round < 2; ++round) {
    EXPECT_EQ(GXS_rascolinfo_duplicate(column, copy), GXE_SUCCESS);
    EXPECT_TRUE(copy->coordref && copy->coordref != column->coordref);
  }
  EXPECT_EQ(GX_rascolinfo_set_coordref(column, nullptr), GXE_SUCCESS);
  // The absence of a system is copied as well, so the target loses the one it had.
  EXPECT_EQ(GXS_rascolinfo_duplicate(column, copy), GXE_SUCCESS);
  EXPECT_EQ(copy->coordref, nullptr);
  GX_rascolinfo_free(copy);
  // The column has only ever held a copy, so the given reference is still the test's to free.
  TqCoordRefFree(given);
}

}  // namespace
}  // namespace kob
