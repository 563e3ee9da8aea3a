#include <gtest/gtest.h>

#include "base/protocol/lock_record.h"
#include "base/system/dbms.h"
#include "kob/connection_names.h"
#include "kob/connection_user.h"
#include "tests/support/scripted_connection.h"
#include "tests/support/scripted_result.h"

namespace kob {
namespace {

// Older servers don't tell it, but they list who holds which lock.
TEST(SessionId, OfAnOldServerIsFoundByALock) {
  GX_OBJECTLOCKINFO taken{}, all[2] = {};
  const auto take = by([&](CHANLSYS* c) { return CH_read_object_lock(c, &taken); });
  ScriptedConnection connection(
      {expects(Command::ObjectLockLock, take, int16_t{1}), sends(GXE_LOCK_CONFLICT),
       expects(Command::ObjectLockLock, take, int16_t{1}), sends(0),
       expects(Command::GetAllObjectLocks), sends(0, 2, by([&](CHANLSYS* c) {
                                                    all[0] = all[1] = taken;
                                                    all[0].application_id = 1;
                                                    all[0].server_id = 11;
                                                    all[1].server_id = 12;
                                                    return CH_write_object_lock_list(c, all, 2);
                                                  })),
       expects(Command::ObjectLockUnlock, take), sends(0)},
      {.server = 101002});
  EXPECT_EQ(GX_connection_get_session_id(connection.handle()), 12);
  EXPECT_EQ(GX_connection_get_session_id(connection.handle()), 12);
  EXPECT_EQ(taken.application_id, 999);
}

// Nor do they tell whether a user is the administrator. The names do, and on SQL Server it depends
// on the database whether case counts in them.
TEST(Administrators, OfAnOldServerAreKnownByTheirName) {
  const Text question = u"SELECT TOP 1 name FROM main.dbo.SYSOBJECTS";
  for (const bool case_counts : {false, true}) {
    const auto answer = case_counts
                            ? ScriptedPeer::Steps(expects(Command::PrepareSql, kScriptedStream,
                                                          question.c_str(), int16_t{0}))
                            : answers(question, {{u"t"}});
    ScriptedConnection connection(
        {expects(Command::GetKobdbaName), sends(u"Kob"), expects(Command::GetDbUserName),
         sends(u"KOB"), makes_stream(), answer,
         case_counts ? sends(GXE_TABLE_NOT_FOUND) : ScriptedPeer::Steps(),
         case_counts ? expects(Command::GetstreamError, kScriptedStream) : ScriptedPeer::Steps(),
         case_counts ? sends(GXE_TABLE_NOT_FOUND, 208, u"no", u"") : ScriptedPeer::Steps(),
         case_counts ? expects(Command::CloseStream, kScriptedStream, 1) : ScriptedPeer::Steps(),
         case_counts ? sends(0) : ScriptedPeer::Steps()});
    connection.state().release.release = 91000;
    connection.state().dbms_id = kSqlServer;
    connection.state().databases = {u"main", u"main", u"main"};
    int32_t is_admin = 9;
    EXPECT_EQ(GX_connection_is_admin(connection.handle(), &is_admin), GXE_SUCCESS);
    EXPECT_EQ(is_admin, !case_counts);
    EXPECT_EQ(connection.state().error.kob_error, GXE_SUCCESS);
  }
}

}  // namespace
}  // namespace kob
