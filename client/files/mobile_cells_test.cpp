#include "client/files/mobile_cells.h"

#include <gtest/gtest.h>

namespace kob {
namespace {

std::string code(int number, size_t level) {
  char digits[17];
  std::snprintf(digits, sizeof digits, "%016d", number);
  // The number ends where cells of this level end.
  return std::string(digits + 16 - level, level) + std::string(20 - level, '0');
}

TEST(CellTally, TakesTheLargestCellsThatTellTheRowsApart) {
  const struct {
    int codes;
    size_t level, chosen;
  } cases[] = {{150, 8, 8},    // never enough
               {300, 8, 8},    // enough at once
               {300, 11, 11},  // all in few cells of 8
               {300, 13, 13}, {300, 15, 15},
               {4000, 13, 8}};  // too many, and those of 15 were given up before
  for (const auto& c : cases) {
    CellTally tally;
    for (int i = 0; i < c.codes; ++i) tally.add(code(i, c.level));
    EXPECT_EQ(tally.chosen().length, c.chosen) << c.codes << " " << c.level;
  }
}

TEST(CellTally, NamesTheFullestFirst) {
  CellTally tally;
  for (int i = 0; i < 300; ++i)
    for (int rows = i == 250 ? 5 : 1; rows > 0; --rows) tally.add(code(i, 8));
  const CellTally::Cells cells = tally.chosen();
  ASSERT_EQ(cells.codes.size(), 300u);
  EXPECT_EQ(cells.codes[0], "00000250");
  const Text sql =
      sample_sql(u"s", u"o'b \"x\"", u"c",
                 {2, {"01", "02", "03", "04", "05", "06", "07", "08", "09", "10", "11", "12"}});
  EXPECT_EQ(sql,
            u"CREATE TEMP TABLE \"s\" AS SELECT * from \"o'b \"\"x\"\"\" WHERE substr(\"c\",1,2) "
            u"IN ('01' ,'11');");
}

}  // namespace
}  // namespace kob
