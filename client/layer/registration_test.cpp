/*
 * Checks the functions that read and change a registration record in memory, without a connection.
 * The fixture initializes a new record for each test. Within a test the steps build on each other,
 * so their order matters.
 */
#include "client/layer/registration.h"

#include <gtest/gtest.h>

#include <memory>

#include "base/system/text.h"

namespace kob {
namespace {

struct RegistrationTest : testing::Test {
  RegistrationTest() { GXS_initialize_reginfo(&r); }
  GX_REGINFO r{};
};

TEST_F(RegistrationTest, RowIdColumnDecidesWhatMinimumIdTells) {
  uint64_t id = 7;
  EXPECT_EQ(GX_reginfo_get_minimum_id64(&r, &id), 0);
  EXPECT_EQ(id, 0u);
  for (int32_t type : {1, 2, 4, 5}) {
    char name[129];
    int32_t got = 0;
    EXPECT_EQ(GX_reginfo_set_rowid_column(&r, "fid", type), 0);
    EXPECT_EQ(GX_reginfo_get_rowid_column(&r, name, &got), 0);
    EXPECT_EQ(got, type);
    EXPECT_STREQ(name, "fid");
  }
  EXPECT_EQ(GX_reginfo_set_rowid_column(&r, "  ", 1), GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_reginfo_set_rowid_column(&r, "fid", 1), 0);
  // This is 2^32, one more than 32 bits hold: the narrow getter must refuse it and leave the 7 in
  // place.
  EXPECT_EQ(GX_reginfo_set_minimum_id64(&r, 4294967296), 0);
  uint32_t small = 7;
  EXPECT_EQ(GX_reginfo_get_minimum_id(&r, &small), GXE_OVERFLOW_32BIT);
  EXPECT_EQ(small, 7u);
  // Type 3 comes without a column name and must also clear the flags that the types before it
  // left.
  EXPECT_EQ(GX_reginfo_set_rowid_column(&r, nullptr, 3), 0);
  EXPECT_EQ(r.object_flags, 0);
}

TEST_F(RegistrationTest, TableNameIsQualifiedByWhatIsThere) {
  const struct {
    const WChar *database, *owner;
    const char* name;
  } cases[] = {{u"", u"", "t"},    {u"", u" x", "t"},     {u"", u"o", "o.t"},
               {u"d", u"", "d.t"}, {u"d", u"o", "d.o.t"}, {u" d", u"o", "d:o.t"}};
  ASSERT_EQ(GX_reginfo_set_table_name(&r, "t"), 0);
  // An owner that begins with a blank counts as missing, but a database that does so changes the
  // separator after it: " d" and "o" give "d:o.t".
  for (const auto& c : cases) {
    put(r.database, view(c.database));
    put(r.owner, view(c.owner));
    char name[420];
    EXPECT_EQ(GX_reginfo_get_table_name(&r, name), 0);
    EXPECT_STREQ(name, c.name);
  }
}

TEST_F(RegistrationTest, UndoNeedsArchivingWithoutVersions) {
  r.reg_id = 1;
  r.object_flags = 0x4040000;
  EXPECT_TRUE(GX_reginfo_allows_undo_redo(&r));
  GX_reginfo_set_multiversion(&r, 1);
  EXPECT_FALSE(GX_reginfo_allows_undo_redo(&r));
}

}  // namespace
}  // namespace kob
