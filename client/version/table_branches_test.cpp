/*
 * Checks the branch requests on tables against scripted connections that name the expected
 * commands and supply the answers. Arguments are first tried on connections with an empty script,
 * so a refusal there must come from the client. The other tests follow answers whose shape varies,
 * with a count or an extent that may or may not be present, and compare the where clause built for
 * several databases. Each script is used up in order, so the calls must be made in the order in
 * which it lists them.
 */
#include "kob/table_branches.h"

#include <gtest/gtest.h>

#include <functional>
#include <limits>

#include "base/protocol/registration_record.h"
#include "base/protocol/state_record.h"
#include "base/system/connect_string.h"
#include "client/layer/registration.h"
#include "client/version/branch_info.h"
#include "kob/query.h"
#include "kob/registration.h"
#include "tests/support/scripted_connection.h"

namespace kob {
namespace {

// A valid record named draft. With id 0 it still has a name, yet the purges must refuse it.
GX_BRANCHINFO branch(int32_t id = 3) {
  GX_BRANCHINFO made{};
  GXS_initialize_branchinfo(&made);
  put(made.name, u"draft");
  made.branch_id = id;
  return made;
}

// 2 + 128 + 1 + 159 makes 290, exactly what the update request allows, so one more unit has to
// fail.
const Text kLongestName = u"d." + Text(128, u'o') + u"." + Text(159, u't');  // 290 units

TEST(TableBranches, ArgumentsAreCheckedBeforeAnythingIsSent) {
  const GX_BRANCHINFO draft = branch(), base = branch(0);
  const Text longest = kLongestName, too_long(420, u'x');
  // A NaN is neither above 0 nor below the limit, so it has to be refused as a moment.
  const double never = std::numeric_limits<double>::quiet_NaN();
  const int64_t ids[] = {1};
  // Most cases have a single wrong argument. The truncate case has two, id -1 and moment 0, and so
  // fixes which check comes first.
  const struct {
    int32_t status;
    std::function<int32_t(GX_CONNECTION*)> call;
  } cases[] = {
      {GXE_INVALID_PARAMETER, [&](auto c) { return GX_table_post_branch(c, u"t", -1, &draft, 1); }},
      {GXE_INVALID_BRANCH_MOMENT,
       [&](auto c) { return GX_table_post_branch(c, u"t", 1, &draft, 0); }},
      {GXE_INVALID_BRANCH_MOMENT,
       [&](auto c) { return GX_table_prepost_branch(c, u"t", 1, &draft, kMomentLimit); }},
      {GXE_INVALID_BRANCH_MOMENT,
       [&](auto c) { return GX_table_reconcile_branch(c, u"t", &draft, never); }},
      {GXE_INVALID_PARAMETER,
       [&](auto c) { return GX_table_reconcile_branch(c, too_long.c_str(), &draft, 1); }},
      {GXE_BAD_BRANCHINFO, [&](auto c) { return GX_table_reconcile_branch(c, u"t", nullptr, 1); }},
      {GXE_INVALID_BRANCH_ID, [&](auto c) { return GX_table_truncate_branch(c, u"t", -1, 0); }},
      {GXE_INVALID_BRANCH_ID, [&](auto c) { return GX_table_purge_branch(c, u"t", &base); }},
      {GXE_INVALID_PARAMETER,
       [&](auto c) { return GX_table_purge_branch_by_id_list(c, u"t", &draft, ids, 0); }},
      {GXE_NULL_POINTER,
       [&](auto c) { return GX_table_prune_branch_history(c, u"t", 1, 0, nullptr); }},
      {GXE_INVALID_PARAMETER,
       [&](auto c) {
         return GX_table_update_branch_by_set(c, (longest + u"x").c_str(), u"n=1", nullptr, 0, 1,
                                              0);
       }},
      {GXE_NULL_POINTER,
       [&](auto c) { return GX_table_update_branch_by_set(c, u"t", nullptr, nullptr, 0, 1, 0); }},
  };
  for (const auto& c : cases) {
    // A new connection for each case, with nothing scripted that a request could match.
    ScriptedConnection connection({});
    EXPECT_EQ(c.call(connection.handle()), c.status) << &c - cases;
  }
}

TEST(TableBranches, ACountMayComeWithARefusal) {
  const Text longest = kLongestName;
  // The same refusal comes twice: with a count of 12 when only counting was asked for, and with
  // none when rows were to be deleted. Reading a count the second time would upset the update that
  // follows.
  ScriptedConnection connection({
      expects(Command::TablePruneBranchHistory, u"t", 45000.0, int16_t{1}),
      sends(GXE_FUNCTION_NOT_FOUND, int64_t{12}),
      expects(Command::TablePruneBranchHistory, u"t", 45000.0, int16_t{0}),
      sends(GXE_FUNCTION_NOT_FOUND),
      expects(Command::TableUpdateBranchBySet, longest.c_str(), u"n = 1", u"", 0.0, 4, 1),
      sends(0),
  });
  int64_t count = 0;
  const auto prune = [&](int32_t diagnose) {
    // 5 has to reach the server as 1.
    return GX_table_prune_branch_history(connection.handle(), u"t", 45000, diagnose, &count);
  };
  EXPECT_EQ(prune(5), GXE_FUNCTION_NOT_FOUND);
  EXPECT_EQ(count, 12);
  EXPECT_EQ(prune(0), GXE_FUNCTION_NOT_FOUND);
  // The longest name, a moment of 0 and a null where all pass; the where goes out as an empty
  // string.
  EXPECT_EQ(GX_table_update_branch_by_set(connection.handle(), longest.c_str(), u"n = 1", nullptr,
                                          0, 4, 1),
            0);
}

TEST(TableBranches, ExtentsComeTogetherOrNotAtAll) {
  const auto asks = [] { return expects(Command::TableLastEditTimeQuery, u"t", 1, 45000.0); };
  // After the status and the moment, each extent has a flag, and its four bounds follow only if
  // that is 1. The first answer has just the envelope, the second just the range, and the third
  // stops after two bounds of the range.
  ScriptedConnection connection({
      asks(), sends(0, 45001.0, 1, 1.0, 2.0, 3.0, 4.0, 0),           //
      asks(), sends(0, 45002.0, 0, 1, 5.0, 6.0, 7.0, 8.0),           //
      asks(), sends(0, 45003.0, 1, 1.0, 2.0, 3.0, 4.0, 1, 5.0, 6.0)  // and the link ends
  });
  double moment = 0;
  GX_ENVELOPE* envelope = nullptr;
  GX_ZM_RANGE* range = nullptr;
  const auto ask = [&] {
    return GX_table_get_last_edit_time_extent(connection.handle(), u"t", 45000, &moment, &envelope,
                                              &range);
  };
  ASSERT_EQ(ask(), 0);
  ASSERT_TRUE(envelope);
  EXPECT_EQ(envelope->maxy, 4);
  EXPECT_EQ(range, nullptr);
  // Freed before the next call, which sets the pointer to null without freeing what it held.
  GX_free_simple_array(envelope);
  ASSERT_EQ(ask(), 0);
  EXPECT_EQ(moment, 45002);
  EXPECT_EQ(envelope, nullptr);
  ASSERT_TRUE(range);
  EXPECT_EQ(range->max_z, 6);
  EXPECT_EQ(range->min_m, 7);
  GX_free_simple_array(range);
  // The moment 45003 and a full envelope had already arrived, yet none of it may reach the caller
  // once the range is cut off.
  EXPECT_EQ(ask(), GXE_NETWORK_IO);
  EXPECT_EQ(moment, 0);
  EXPECT_EQ(envelope, nullptr);
  EXPECT_EQ(range, nullptr);
}

// Each database has the list of changes somewhere else.
TEST(TableBranches, StatesAreSoughtWhereTheDatabaseKeepsThem) {
  const struct {
    // The clause is compared exactly, blanks included: two after WHERE where the name begins with
    // blanks, otherwise one.
    const WChar *dbms, *where;
  } cases[] = {
      {u"SQL Server",
       u"state_id IN (SELECT state_id FROM   gis.[my-kob].KOB_mvtables_modified WHERE  "
       u"registration_id = 7)"},
      {u"PostgreSQL",
       u"state_id IN (SELECT state_id FROM \"my-kob\".KOB_mvtables_modified WHERE registration_id "
       u"= 7)"},
      {u"Oracle",
       u"state_id IN (SELECT state_id FROM   owner.mvtables_modified WHERE  registration_id = 7)"},
  };
  for (const auto& c : cases) {
    ScriptedConnection connection({expects(Command::RegistrationGetByName, u"t"),
                                   sends(0, by([](CHANLSYS* channel) {
                                           // Without the multiversion mark the call would end in
                                           // GXE_TABLE_NOT_MULTIVERSION and never ask for the
                                           // list.
                                           GX_REGINFO info = new_registration();
                                           info.reg_id = 7;
                                           GX_reginfo_set_multiversion(&info, 1);
                                           return CH_write_registration(channel, &info);
                                         })),
                                   expects(Command::StateGetList, c.where),
                                   sends(GXE_NOT_ALLOWED)});
    // Stands in for what a login would have filled in. SQL Server uses the database and the
    // administrator, PostgreSQL the administrator alone, and Oracle the owner.
    Connection& state = connection.state();
    put(state.release.desc, c.dbms);
    state.dbms_id = dbms_from_description(c.dbms);
    state.databases.current = state.databases.admin = u"gis";
    state.facts.administrator = u"my-kob";
    state.owner = u"owner";
    GX_STATEINFO** states = nullptr;
    int32_t count = 0;
    // The refusal is scripted as the answer to the list request, so getting it back shows that the
    // clause was sent and matched.
    EXPECT_EQ(GX_table_get_mvedit_statesW(connection.handle(), u"t", &states, &count),
              GXE_NOT_ALLOWED);
  }
}

}  // namespace
}  // namespace kob
