/*
 * Widens a construct with two tables and a where clause and checks that each text arrives whole.
 * Then bad table names must each give their own status and a null pointer.
 */
#include "client/stream/construct.h"

#include <gtest/gtest.h>

#include "base/system/text.h"

namespace kob {
namespace {

TEST(SqlConstruct, IsWidenedWhole) {
  std::string first = "städte", second(452, 'x'), where = "größe > 5";
  char* tables[] = {first.data(), second.data()};
  const GX_SQL_CONSTRUCT_A narrow{2, tables, where.data()};
  GX_SQL_CONSTRUCT* wide = nullptr;
  ASSERT_EQ(GXS_sql_construct_narrow_to_wide(nullptr, &narrow, &wide), GXE_SUCCESS);
  EXPECT_EQ(view(wide->tables[0]), u"städte");
  EXPECT_EQ(view(wide->tables[1]).size(), 452u);
  EXPECT_EQ(view(wide->where), u"größe > 5");
  GXS_sql_construct_free_wide(wide);

  const struct {
    const char* table;
    int32_t status;
  } cases[] = {
      {nullptr, GXE_NULL_POINTER}, {"", GXE_INVALID_PARAMETER}, {"\xff", GXE_CODEPAGE_CONVERSION}};
  for (const auto& c : cases) {
    // In the first round `wide` still holds the freed address, so the call itself must clear it.
    tables[1] = const_cast<char*>(c.table);
    EXPECT_EQ(GXS_sql_construct_narrow_to_wide(nullptr, &narrow, &wide), c.status);
    EXPECT_EQ(wide, nullptr);
  }
}

}  // namespace
}  // namespace kob
