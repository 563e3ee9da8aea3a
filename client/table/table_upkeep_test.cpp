/*
 * Checks the SQL that sets a default on HANA, the stop when a table's registration can't be read,
 * and the narrow names in a list of change counts. Each test lays down the exchange with the
 * server in order, down to the text of a statement, and then compares the status and the output of
 * the public function.
 */
#include "kob/table_upkeep.h"

#include <gtest/gtest.h>

#include <cstring>

#include "tests/support/scripted_connection.h"
#include "tests/support/scripted_result.h"

namespace kob {
namespace {

// Without its length a text of HANA has one character, and a floating decimal with a scale would
// hold whole numbers.
TEST(TableUpkeep, ADefaultLeavesTheTypeOfItsColumn) {
  // The row holds the type name, length, scale and nullability in the order of the query below.
  // The text beside it is the type expected in the statement, or null where the column must be
  // refused.
  const struct {
    ScriptedRow column;
    const WChar* type;
  } cases[] = {
      {{u"VARCHAR", 20, nullptr, u"TRUE"}, u"VARCHAR(20)"},
      {{u"VARBINARY", 9, nullptr, u"FALSE"}, u"VARBINARY(9) NOT NULL"},
      {{u"DECIMAL", 34, nullptr, u"TRUE"}, u"DECIMAL"},
      {{u"DECIMAL", 10, 0, u"TRUE"}, u"DECIMAL(10)"},
      {{u"DECIMAL", 10, 2, u"TRUE"}, u"DECIMAL(10,2)"},
      {{u"ST_POINT", 8, nullptr, u"TRUE"}, nullptr},
  };
  // A column that may be null adds nothing to its type, and one that may not adds NOT NULL. A
  // DECIMAL without a scale stays bare even with a length of 34, while a scale of 0 gives
  // DECIMAL(10).
  for (const auto& c : cases) {
    const Text sql =
        Text(u"ALTER TABLE o.t ALTER (c ") + (c.type ? c.type : u"") + u" DEFAULT 'it''s')";
    // Prepare, execute and close all name stream 7, and each is answered with status 0.
    ScriptedPeer::Steps alters = expects(Command::PrepareSql, 7, sql.c_str(), int16_t{0});
    for (const auto& more : {sends(0, int16_t{0}), expects(Command::ExecuteSql, 7), sends(0),
                             expects(Command::CloseStream, 7, 1), sends(0)})
      alters.insert(alters.end(), more.begin(), more.end());
    // An unregistered table has no versions, so GXE_TABLE_NOT_REGISTERED must not stop the call.
    // For a type that is refused, the script ends with the query for the column, and no ALTER may
    // follow.
    ScriptedConnection connection(
        {expects(Command::RegistrationGetByName, u"o.t"), sends(GXE_TABLE_NOT_REGISTERED),
         makes_stream(),
         answers(u"SELECT data_type_name, length, scale, is_nullable FROM public.table_columns tc "
                 u"WHERE tc.schema_name = UPPER('o') AND tc.table_name = UPPER('t') AND "
                 u"tc.column_name = UPPER('c')",
                 {c.column}),
         c.type ? alters : ScriptedPeer::Steps()});
    put(connection.state().release.desc, u"SAP HANA");
    connection.state().column_names = {128, 128};
    connection.state().naming_rules = {true, 0x37, u'.', u'.', u'.', false};
    EXPECT_EQ(GX_table_set_column_default_value(connection.handle(), u"o.t", u"c", u"it's"),
              c.type ? GXE_SUCCESS : GXE_WRONG_COLUMN_TYPE);
  }
}

// A registration that can't be read may be that of a table with versions.
TEST(TableUpkeep, NoDefaultOnAGuess) {
  ScriptedConnection connection(
      {expects(Command::RegistrationGetByName, u"t"), sends(GXE_DBMS_ERROR)});
  // A DBMS for which there is a statement, so the failure can only come from the registration.
  put(connection.state().release.desc, u"PostgreSQL");
  connection.state().column_names = {63, 63};
  EXPECT_EQ(GX_table_set_column_default_value(connection.handle(), u"t", u"c", u"1"),
            GXE_DBMS_ERROR);
}

TEST(ChangeCounts, ComeWithNamesThatAreCutAtAWholeCharacter) {
  const Text long_name(90, u'\u0444');  // of two bytes each
  ScriptedConnection connection({expects(Command::MVLTableGetTimestampList),
                                 sends(0, 2, u"layers", 7u, long_name.c_str(), 8u),
                                 expects(Command::MVLTableGetTimestampList), sends(0, 0)});
  GX_MVLTABLE_TIMESTAMP_A* counts = nullptr;
  int32_t size = 0;
  ASSERT_EQ(GX_mvltable_get_timestamp_list(connection.handle(), &counts, &size), GXE_SUCCESS);
  ASSERT_EQ(size, 2);
  EXPECT_STREQ(counts[0].table_name, "layers");
  EXPECT_EQ(counts[1].last_modified_count, 8u);
  // These are 79 whole letters of the 90; no half of the next one may be left at the end.
  EXPECT_EQ(std::strlen(counts[1].table_name), 158u);
  GX_mvltable_free_timestamp_list(counts);
  // The pointer still holds the freed list at this point, so the call has to set it to null for an
  // empty reply.
  EXPECT_EQ(GX_mvltable_get_timestamp_list(connection.handle(), &counts, &size), GXE_SUCCESS);
  EXPECT_EQ(counts, nullptr);
}

}  // namespace
}  // namespace kob
