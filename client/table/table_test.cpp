/*
 * Calls the table functions through their public C entry points on a ScriptedConnection, which is
 * given the exchange that a call may have with the server. Where that script is empty, a call has
 * to fail on its arguments alone. Where it isn't, the script names the command awaited and the
 * reply, and the test then looks at what reaches the caller in the wide or the narrow form.
 */
#include "kob/table.h"

#include <gtest/gtest.h>

#include "base/protocol/column_record.h"
#include "tests/support/scripted_connection.h"

namespace kob {
namespace {

GX_COLUMN_DEF column(TextView name, int32_t type, int32_t size = 0) {
  GX_COLUMN_DEF c{};
  put(c.column_name, name);
  c.kob_type = type;
  c.size = size;
  return c;
}

TEST(Table, IsRefusedBeforeAnythingIsSent) {
  ScriptedConnection connection({});
  put(connection.state().release.desc, u"SQLite");
  const struct {
    GX_COLUMN_DEF columns[2];
    int32_t status;
  } cases[] = {
      {{column(u"a", GX_POINT_TYPE), column(u"b", GX_POLYGON_TYPE)}, GXE_ONLY_ONE_SPATIAL_COLUMN},
      {{column(u"a", GX_INT32_TYPE), column(u"b", GX_SHAPE_TYPE)}, GXE_INVALID_COLUMN_TYPE},
      {{column(u"a", GX_INT32_TYPE), column(u"", GX_INT32_TYPE)}, GXE_INVALID_COLUMN_DEFINITION},
      {{column(u"a", GX_INT32_TYPE), column(u"b", GX_STRING_TYPE, -1)},
       GXE_INVALID_COLUMN_DEFINITION},
  };
  for (const auto& c : cases)
    EXPECT_EQ(GX_table_createW(connection.handle(), u"t", 2, c.columns, nullptr), c.status);
  // Only the count is 501, for the array still holds two columns, so the count must be refused
  // before the columns are walked.
  EXPECT_EQ(GX_table_createW(connection.handle(), u"t", 501, cases[0].columns, nullptr),
            GXE_TOO_MANY_COLUMNS);
  // One column is passed, so the pair of spatial columns in cases[0] can't be the reason for the
  // failure; the last argument with its 32 characters is.
  EXPECT_EQ(
      GX_table_createW(connection.handle(), u"t", 1, cases[0].columns, Text(32, u'k').c_str()),
      GXE_INVALID_PARAMETER);
}

TEST(Table, ItsNameIsLookedAtBeforeItsColumns) {
  ScriptedConnection connection({});
  // All zero, so its name is empty. This fault would show as GXE_INVALID_COLUMN_DEFINITION if
  // columns were looked at first.
  GX_COLUMN_DEF_A nameless{};
  const auto create = [&](const std::string& table) {
    return GX_table_create(connection.handle(), table.c_str(), 1, &nameless, nullptr);
  };
  EXPECT_EQ(create(""), GXE_INVALID_PARAMETER);
  EXPECT_EQ(create(std::string(160, 't')), GXE_INVALID_PARAMETER);
  // The same column fails once the table name is good, which proves that the two results above
  // came from the name.
  EXPECT_EQ(create("t"), GXE_INVALID_COLUMN_DEFINITION);
}

TEST(Table, HasOneKindOfTextWhenTheApplicationWantsThat) {
  const GX_COLUMN_DEF there[] = {column(u"a", GX_NCLOB_TYPE), column(u"b", GX_BLOB_TYPE)};
  ScriptedConnection connection({
      expects(Command::TableDescribe, u"city"),
      sends(0, by([&](CHANLSYS* c) { return CH_write_column_def(c, 2, there); })),
  });
  put(connection.state().release.desc, u"SQLite");
  // With this set, the NCLOB of the reply has to arrive as GX_STRING_TYPE, while the BLOB stays
  // what it is.
  connection.state().describes_text_as_one_type = true;
  int16_t count = 0;
  GX_COLUMN_DEF* columns = nullptr;
  ASSERT_EQ(GX_table_describeW(connection.handle(), u"city", &count, &columns), 0);
  EXPECT_EQ(columns[0].kob_type, GX_STRING_TYPE);
  EXPECT_EQ(columns[1].kob_type, GX_BLOB_TYPE);
  GX_table_free_descriptionsW(columns);
  // The script has no steps left here, so the NCLOB must be refused without a request.
  EXPECT_EQ(GX_table_createW(connection.handle(), u"t", 2, there, nullptr),
            GXE_INVALID_COLUMN_TYPE);
}

TEST(Table, IsDescribedInEitherForm) {
  const GX_COLUMN_DEF there[] = {column(u"größe", GX_INT32_TYPE, 10)};
  ScriptedConnection connection({
      expects(Command::TableDescribe, u"city"),
      sends(0, by([&](CHANLSYS* c) { return CH_write_column_def(c, 1, there); })),
      expects(Command::TableDelete, u"city", 1),
      sends(GXE_NO_PERMISSION),
  });
  int16_t count = 0;
  GX_COLUMN_DEF_A* columns = nullptr;
  ASSERT_EQ(GX_table_describe(connection.handle(), "city", &count, &columns), 0);
  ASSERT_EQ(count, 1);
  EXPECT_STREQ(columns[0].column_name, "größe");
  EXPECT_EQ(columns[0].size, 10);
  GX_table_free_descriptions(columns);
  // The status in the server's reply has to come back unchanged.
  EXPECT_EQ(GX_table_delete(connection.handle(), "city"), GXE_NO_PERMISSION);
}

}  // namespace
}  // namespace kob
