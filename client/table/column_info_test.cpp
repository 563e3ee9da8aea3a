/*
 * Pins down how column records answer at the edges: how database, owner and table are joined to
 * one name, what becomes of the other bits of flags, and which types and lengths are refused. The
 * fixture hands its tests a zeroed, then initialized record.
 */
#include "client/table/column_info.h"

#include <gtest/gtest.h>

#include <string>

#include "base/system/text.h"

namespace kob {
namespace {

class ColumnInfo : public testing::Test {
 protected:
  ColumnInfo() { GXS_initialize_columninfo(&column); }
  GX_COLUMNINFO column{};
};

// A space before the database name gives a colon after it instead of a dot, and is itself dropped.
// An empty database and an empty or blank owner vanish with their separators.
TEST_F(ColumnInfo, JoinsTheNameOfItsTable) {
  const struct {
    const char16_t *database, *owner;
    const char* name;
  } cases[] = {
      {u" sales", u"dbo", "sales:dbo.parcels"},
      {u"sales", u"dbo", "sales.dbo.parcels"},
      {u"", u"dbo", "dbo.parcels"},
      {u"", u" ", "parcels"},
      {u"", u"", "parcels"},
  };
  put(column.table_name, u"parcels");
  for (const auto& c : cases) {
    put(column.database, c.database);
    put(column.owner, c.owner);
    char name[420];
    ASSERT_EQ(GX_columninfo_get_table_name(&column, name), 0);
    EXPECT_STREQ(name, c.name);
  }
}

TEST_F(ColumnInfo, KeepsTheFlagsOfTheServer) {
  // Bit 40 would be lost if flags passed through 32 bits. 0x500 holds a 5 from bit 8 up, which is
  // the value read below.
  constexpr int64_t kOfTheServer = (int64_t{1} << 40) | 0x500;
  column.flags = kOfTheServer;
  uint8_t mvl = 0;
  EXPECT_EQ(GX_columninfo_get_mvlflag(&column, &mvl), 0);
  EXPECT_EQ(mvl, 5);
  EXPECT_EQ(GX_columninfo_has_mvlflag(&column), 1);
  EXPECT_EQ(GX_columninfo_set_mvlflag(&column, 2), GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_columninfo_set_date_only(&column, 1), 0);
  // The answer is the bit itself and not 1, so callers have to test for nonzero.
  EXPECT_EQ(GX_columninfo_is_date_only(&column), 0x400000);
  EXPECT_EQ(GX_columninfo_set_date_only(&column, 0), 0);
  EXPECT_EQ(column.flags, kOfTheServer);
}

TEST_F(ColumnInfo, RefusesWhatIsOutOfRange) {
  for (int32_t type : {1, 16, 20, 31}) EXPECT_EQ(GX_columninfo_set_type(&column, type), 0);
  for (int32_t type : {0, 17, 19, 32}) EXPECT_EQ(GX_columninfo_set_type(&column, type), -66);
  EXPECT_EQ(GX_columninfo_set_description(&column, std::string(64, 'x').c_str()), 0);
  EXPECT_EQ(GX_columninfo_set_descriptionW(&column, Text(65, u'x').c_str()), -66);
  EXPECT_EQ(view(column.description).size(), 64u);
  GX_COLUMNINFO never_created{};
  EXPECT_EQ(GX_columninfo_duplicate(&column, &never_created), -347);
  GX_columninfo_free(&never_created);  // must not reach free()
}

TEST(ColumnDefinition, OnlyADateLosesItsSizeWithTheFlag) {
  GX_COLUMN_DEF column{};
  column.kob_type = GX_STRING_TYPE;
  column.size = 50;
  EXPECT_EQ(GX_column_def_set_date_only(&column, 0), 0);
  EXPECT_EQ(column.size, 50);
  // After this the column counts as a date, so clearing the flag again resets the size that the
  // string column kept above.
  EXPECT_EQ(GX_column_def_set_date_only(&column, 1), 0);
  EXPECT_EQ(GX_column_def_is_date_only(&column), 1);
  EXPECT_EQ(GX_column_def_is_time_only(&column), 0);
  EXPECT_EQ(GX_column_def_set_date_only(&column, 0), 0);
  EXPECT_EQ(column.kob_type, GX_DATE_TYPE);
  EXPECT_EQ(column.size, 0);
}

}  // namespace
}  // namespace kob
