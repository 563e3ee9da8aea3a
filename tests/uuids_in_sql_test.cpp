// UUIDs in SQL, beside texts and in the forms that programs write them.
#include <gtest/gtest.h>
#include <sqlite3.h>

#include <string>

#include "tests/support/store.h"

namespace {

// The form in which the store gives a UUID back as text, with braces and capitals, though the
// first row is inserted without either.
constexpr char kFirst[] = "{72E63AC7-A953-8322-1F70-D5DC2E675FC7}";

// The first row has a name and a UUID, the second only a UUID, the third only a name. So coalesce
// meets a missing value on either side.
class UuidsInSql : public kob::test::Store {
 protected:
  void SetUp() override {
    ASSERT_NO_FATAL_FAILURE(Store::SetUp());
    const GX_COLUMN_DEF_A columns[] = {{"id", GX_INT32_TYPE, 0, 0, 0, 0},
                                       {"name", GX_STRING_TYPE, 60, 0, 1, 0},
                                       {"gid", GX_UUID_TYPE, 0, 0, 1, 0}};
    ASSERT_EQ(GX_table_create(handle_, "p", 3, columns, nullptr), GXE_SUCCESS);
    ASSERT_EQ(run("INSERT INTO p VALUES (1, 'Mill', '72e63ac7-a953-8322-1f70-d5dc2e675fc7'), "
                  "(2, NULL, '{6B0404F2-B094-90B8-6B01-A1C12A3A2107}'), (3, 'bern', NULL)"),
              GXE_SUCCESS);
  }
};

// PostgreSQL refuses to mix them. Whoever does it here loses neither.
TEST_F(UuidsInSql, LeaveTextsAsTheyAre) {
  KOB_ONLY_SQLITE("there the types have to be the same");
  // Each expression mixes a text column with a UUID column, and the result must be the chosen
  // value unharmed: "Mill" stays a word, and a UUID comes out in braces. In the last case the UUID
  // side gives no row but still comes first in the UNION.
  const struct {
    const char *value, *text;
    int id = 1;
  } cases[] = {
      {"coalesce(name, gid)", "Mill"},
      {"coalesce(gid, name)", "bern", 3},
      {"coalesce(name, gid)", "{6B0404F2-B094-90B8-6B01-A1C12A3A2107}", 2},
      {"CASE WHEN id = 1 THEN name ELSE gid END", "Mill"},
      {"iif(id = 1, name, gid)", "Mill"},
      {"iif(id = 2, name, gid)", kFirst},
      {"nullif(name, gid)", "Mill"},
      {"min(name, gid)", "Mill"},
      {"(SELECT gid WHERE false UNION ALL SELECT name)", "Mill"},
  };
  for (const auto& c : cases)
    EXPECT_EQ(
        first_text("SELECT " + std::string(c.value) + " FROM p WHERE id = " + std::to_string(c.id)),
        c.text)
        << c.value;
  // The second row has no name and so is not counted. Without IS NOT NULL the third row's missing
  // gid would make NOT IN unknown for each name, and the count would be 0.
  EXPECT_EQ(number("SELECT count(*) FROM p WHERE name NOT IN (SELECT x.gid FROM p x WHERE x.gid IS "
                   "NOT NULL)"),
            2);
  // Changes just the second row, which gets its UUID as a text.
  ASSERT_EQ(run("UPDATE p SET name = coalesce(name, gid)"), GXE_SUCCESS);
  EXPECT_EQ(first_text("SELECT group_concat(name, ' ') FROM p WHERE id <> 2"), "Mill bern");
  // The text written above still equals the UUID it came from.
  EXPECT_EQ(number("SELECT count(*) FROM p WHERE name = gid"), 1);
  // The literal has neither braces nor capitals and finds the first row all the same, through a
  // mixed expression.
  EXPECT_EQ(number("SELECT count(*) FROM p WHERE coalesce(gid, name) = "
                   "'72e63ac7-a953-8322-1f70-d5dc2e675fc7'"),
            1);
}

// A column that other programs have declared as "uuid" holds them as these have written them.
TEST_F(UuidsInSql, AreFoundByWhateverNameTheyCome) {
  KOB_ONLY_SQLITE("where other programs write UUIDs as texts");
  sqlite3* database = nullptr;
  ASSERT_EQ(sqlite3_open(path_.c_str(), &database), SQLITE_OK);
  // Written with the bare library, the value stays a text in small letters. It is the UUID of the
  // first row of p.
  EXPECT_EQ(sqlite3_exec(database,
                         "CREATE TABLE q (gid uuid, mark text); INSERT INTO q VALUES "
                         "('72e63ac7-a953-8322-1f70-d5dc2e675fc7', 'x')",
                         nullptr, nullptr, nullptr),
            SQLITE_OK);
  sqlite3_close(database);
  // Each entry has exactly one row if both forms count as equal, also when the column has got
  // another name on its way through a sub-select. UNION has to fold the two forms into one, and
  // EXCEPT has to take the first row away and leave the second.
  for (const char* rows : {
           "p JOIN q ON p.gid = q.gid",
           "(WITH k AS (SELECT gid AS name FROM q) SELECT * FROM k JOIN p ON p.gid = k.name) x",
           "(WITH k (gid) AS (SELECT q.gid FROM q) SELECT 1 FROM k JOIN p ON p.gid = k.gid) x",
           "p JOIN (SELECT gid AS mark FROM q) k ON k.mark = p.gid",
           "q JOIN (SELECT coalesce(p.gid, q.gid) AS mark FROM p, q WHERE id = 1) k ON k.mark = "
           "q.gid",
           "q WHERE EXISTS (SELECT 1 FROM p WHERE p.gid = q.gid)",
           "q WHERE gid IN (SELECT gid FROM p)",
           "(SELECT gid FROM q UNION SELECT gid FROM p WHERE id = 1) x",
           "(SELECT gid FROM p WHERE id < 3 EXCEPT SELECT gid FROM q) x",
       })
    EXPECT_EQ(number("SELECT count(*) FROM " + std::string(rows)), 1) << rows;
  // Which compare what the columns hold.
  for (const char* rows : {"p JOIN q USING (gid)", "p NATURAL JOIN q"})
    EXPECT_NE(run(("SELECT count(*) FROM " + std::string(rows)).c_str()), GXE_SUCCESS) << rows;
}

}  // namespace
