#include <gtest/gtest.h>

#include <cmath>

#include "client/protocol/state_record.h"
#include "kob/registration.h"
#include "tests/support/scripted_connection.h"

namespace kob {
namespace {

TEST(ModifiedIds, NeedAMomentThatTheBranchHas) {
  GX_BRANCHINFO branch{};
  memcpy(branch.tag, "BrA", 4);
  branch.ancestor_moment = 45000;
  ScriptedConnection connection({
      expects(Command::BranchGetById, 3),
      sends(0, by([&](CHANLSYS* c) { return CH_write_branch(c, &branch); })),
      expects(Command::BranchGetById, 4),
      sends(GXE_BRANCH_NOT_FOUND),
  });
  put(connection.state().release.desc, u"SQLite");
  uint32_t* ids = nullptr;
  int32_t count = 7;
  const auto ask = [&](int32_t branch_id, double moment) {
    return GX_registration_get_modified_ids(connection.handle(), branch_id, moment, &ids, &count);
  };
  EXPECT_EQ(ask(0, -1), GXE_INVALID_BRANCH_MOMENT);
  EXPECT_EQ(ask(0, NAN), GXE_INVALID_BRANCH_MOMENT);
  EXPECT_EQ(ask(3, 44999), GXE_INVALID_BRANCH_MOMENT);
  EXPECT_EQ(ask(4, 0), GXE_BRANCH_NOT_FOUND);
  EXPECT_EQ(ask(0, 0), GXE_DBMS_UNSUPPORTED);  // SQLite has no branches
  EXPECT_EQ(count, 0);
}

}  // namespace
}  // namespace kob
