/*
 * Runs GX_table_is_empty against a connection whose peer is scripted with the questions to expect
 * and the answers to give. The runs differ in where the first row turns up, and the script for
 * each goes just as far as the search has to.
 */
#include <gtest/gtest.h>

#include "base/protocol/registration_record.h"
#include "base/protocol/state_record.h"
#include "client/layer/registration.h"
#include "kob/table.h"
#include "tests/support/scripted_connection.h"
#include "tests/support/scripted_result.h"

namespace kob {
namespace {

ScriptedPeer::Steps has_versions_and_archive() {
  const auto write = [](CHANLSYS* channel) {
    GX_REGINFO info = new_registration();
    // This number returns in the name of the next table asked, gis.a7.
    info.reg_id = 7;
    put(info.owner, u"gis");
    GX_reginfo_set_multiversion(&info, 1);
    info.object_flags |= registration_flag::kArchiving;
    return CH_write_registration(channel, &info);
  };
  return steps_of({expects(Command::RegistrationGetByName, u"gis.t"), sends(0, by(write))});
}

// Rows may lie in the table, beside it, or only in its archive.
TEST(TableIsEmpty, WithoutRowsAnywhere) {
  const ScriptedRow row = {1};
  // 0 puts the row into gis.t, 1 into gis.a7 and 2 into gis.t_H. No question has place 3, so there
  // every answer is without rows.
  for (const int rows_in : {0, 1, 2, 3}) {
    const auto ask = [&](const Text& table, int place) {
      return answers(u"SELECT TOP 1 1 AS x FROM " + table,
                     rows_in == place ? std::vector<ScriptedRow>{row} : std::vector<ScriptedRow>());
    };
    // Stands in for the steps behind the place where the row was found.
    const ScriptedPeer::Steps none;
    ScriptedConnection connection(
        {makes_stream(), ask(u"gis.t", 0), rows_in > 0 ? has_versions_and_archive() : none,
         rows_in > 0 ? ask(u"gis.a7", 1) : none,
         rows_in > 1 ? expects(Command::ArchiveGetByArchivingTable, u"gis.t") : none,
         rows_in > 1 ? sends(0, by([](CHANLSYS* channel) {
                               GX_ARCHIVEINFO archive{};
                               put(archive.history_table, u"gis.t_H");
                               return CH_write_archive(channel, &archive);
                             }))
                     : none,
         rows_in > 1 ? ask(u"gis.t_H", 2) : none});
    put(connection.state().release.desc, u"SQL Server");
    connection.state().naming_rules = {true, 0x37, u'.', u'.', u'.', false};
    // Neither of the two answers, so a call that leaves it unset fails.
    int32_t is_empty = -1;
    EXPECT_EQ(GX_table_is_empty(connection.handle(), u"gis.t", &is_empty), GXE_SUCCESS);
    EXPECT_EQ(is_empty, rows_in == 3) << rows_in;
  }
}

}  // namespace
}  // namespace kob
