#include <gtest/gtest.h>

#include "client/protocol/lock_record.h"
#include "kob/connection_names.h"
#include "tests/support/scripted_connection.h"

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

}  // namespace
}  // namespace kob
