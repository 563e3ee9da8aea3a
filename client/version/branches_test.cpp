/*
 * Exercises the branch calls from two sides: setters and getters that work on a record in memory,
 * and calls that talk to a server. For the latter a ScriptedConnection holds the expected commands
 * with their arguments and the answers to give, in the order in which the test then makes its
 * calls, so moving a call means moving its script entries. Bad arguments are tried against an
 * empty script. Other tests check what a call leaves in the caller's record, list or count after
 * success and after failure.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <functional>

#include "base/protocol/state_record.h"
#include "base/protocol/table_record.h"
#include "client/version/branch_info.h"
#include "kob/branch_upkeep.h"
#include "tests/support/scripted_connection.h"

namespace kob {
namespace {

// The ancestor lies 10 below the branch, which leaves room for moments before, between and at the
// two. The cases below lean on both edges: kAncestor - 1e-8 is already too early for a reconcile,
// and kBranch itself is refused by a trim.
constexpr double kAncestor = 45000, kBranch = 45010;

// An id of 0 makes the record that the id checks refuse, while its moments stay valid, so a test
// can tell the two errors apart.
GX_BRANCHINFO record(int32_t id = 3) {
  GX_BRANCHINFO branch{};
  GXS_initialize_branchinfo(&branch);
  put(branch.name, u"draft");
  branch.branch_id = id;
  branch.ancestor_moment = kAncestor;
  branch.branch_moment = kBranch;
  return branch;
}

// Plays the server's side and takes a whole record off the channel. In a script it stands ahead of
// the other arguments because the record is sent first. A reading error is passed on as it is, and
// a wrong name becomes -1.
auto reads_branch() {
  return by([](CHANLSYS* c) {
    GX_BRANCHINFO branch{};
    const int32_t status = CH_read_branch(c, &branch);
    return status ? status : view(branch.name) == u"draft" ? 0 : -1;
  });
}

TEST(BranchInfo, TextsHaveTheirLimits) {
  GX_BRANCHINFO branch = record();
  const Text long_text(513, u'x');
  // Points at the last `size` characters of one long text, which end at its terminator. Every
  // length up to 513 thus comes from the same buffer, which has to outlive the pointers.
  const auto tail = [&](size_t size) { return long_text.c_str() + long_text.size() - size; };
  WChar text[513];
  EXPECT_EQ(GX_branchinfo_set_name(&branch, tail(62)), 0);
  EXPECT_EQ(GX_branchinfo_set_name(&branch, tail(63)), GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_branchinfo_set_name(&branch, u"a.b"), GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_branchinfo_set_owner(&branch, tail(255)), 0);
  EXPECT_EQ(GX_branchinfo_set_owner(&branch, tail(256)), GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_branchinfo_get_name(&branch, text), 0);
  // Owner and name come back joined: 255 + 1 + 62 = 318. The sum also proves that the refused
  // calls above left the earlier values alone, since a stored 256 or 63 would give 319.
  EXPECT_EQ(view(text).size(), 318u);
  EXPECT_EQ(GX_branchinfo_set_description(&branch, tail(64)), 0);
  EXPECT_EQ(GX_branchinfo_set_description(&branch, tail(65)), GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_branchinfo_get_description(&branch, text), 0);
  EXPECT_EQ(view(text).size(), 64u);
  EXPECT_EQ(GX_branchinfo_set_service_name(&branch, tail(512)), 0);
  EXPECT_EQ(GX_branchinfo_set_service_name(&branch, tail(513)), GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_branchinfo_get_service_name(&branch, text), 0);
  EXPECT_EQ(view(text).size(), 512u);
  // Null clears the text and is no error, unlike a text that is too long.
  EXPECT_EQ(GX_branchinfo_set_service_name(&branch, nullptr), 0);
  EXPECT_EQ(branch.service_name[0], 0);
  // Zeroed but never initialized, so it does not count as a record and cannot be the target of a
  // copy.
  GX_BRANCHINFO none{};
  EXPECT_EQ(GX_branchinfo_duplicate(&branch, &none), GXE_BAD_BRANCHINFO);
}

TEST(BranchSession, UserAndRealmShareTheirRoom) {
  GX_BRANCHSESSION* session = nullptr;
  ASSERT_EQ(GX_branchsession_create(&session), 0);
  const Text x(256, u'x');
  const auto tail = [&](size_t size) { return x.c_str() + x.size() - size; };
  EXPECT_EQ(GX_branchsession_set_realm(session, tail(100)), 0);
  // With a realm of 100 characters a name of 154 fits and one of 155 does not: 100 + 1 + 154 =
  // 255, one place going to what separates them. Without a realm the name may have all 255.
  EXPECT_EQ(GX_branchsession_set_user_name(session, tail(155)), GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_branchsession_set_user_name(session, tail(154)), 0);
  EXPECT_EQ(GX_branchsession_set_realm(session, nullptr), 0);
  EXPECT_EQ(GX_branchsession_set_user_name(session, tail(255)), 0);
  // The same call succeeded two steps earlier, when the name had 154 characters. With a name of
  // 255 the realm setter refuses even null.
  EXPECT_EQ(GX_branchsession_set_realm(session, nullptr), GXE_INVALID_PARAMETER);
  // Only the leading space is refused; spaces inside and at the end pass.
  EXPECT_EQ(GX_branchsession_set_user_name(session, u" ann"), GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_branchsession_set_user_name(session, u"ann b "), 0);
  // The range includes 0 and excludes kMomentLimit. NaN compares false with everything, so a check
  // written as "too low or too high" would let it through.
  for (double bad : {-0.5, kMomentLimit, std::nan("")})
    EXPECT_EQ(GX_branchsession_set_edit_moment(session, bad), GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_branchsession_set_edit_moment(session, 0), 0);
  EXPECT_EQ(GX_branchsession_set_branch_id(session, -1), GXE_INVALID_PARAMETER);
  GX_branchsession_free(session);
}

TEST(Branches, MomentsAreCheckedBeforeAnythingIsSent) {
  const GX_BRANCHINFO branch = record(), base = record(0);
  GX_TABLE_ROWID row{};
  const double nan = std::nan("");
  using Call = std::function<int32_t(GX_CONNECTION*)>;
  // Some rows have two faults and so fix the order of the checks. Reconciling the base at 1
  // reports the moment and not the id, and posting -1 rows at NaN reports the count and not the
  // moment.
  const struct {
    int32_t status;
    Call call;
  } cases[] = {
      {GXE_INVALID_BRANCH_MOMENT,
       [&](auto c) { return GX_branch_reconcile(c, &branch, kAncestor - 1e-8); }},
      {GXE_INVALID_BRANCH_MOMENT, [&](auto c) { return GX_branch_reconcile(c, &branch, nan); }},
      {GXE_INVALID_BRANCH_MOMENT, [&](auto c) { return GX_branch_reconcile(c, &base, 1); }},
      {GXE_INVALID_BRANCH_ID, [&](auto c) { return GX_branch_reconcile(c, &base, kAncestor); }},
      {GXE_INVALID_BRANCH_MOMENT,
       [&](auto c) { return GX_branch_change_moment(c, &branch, kMomentLimit); }},
      {GXE_INVALID_BRANCH_MOMENT, [&](auto c) { return GX_branch_trim(c, &branch, kBranch); }},
      {GXE_INVALID_BRANCH_MOMENT, [&](auto c) { return GX_branch_trim(c, &branch, nan); }},
      {GXE_INVALID_BRANCH_MOMENT,
       [&](auto c) { return GX_branch_synchronize(c, &branch, kBranch, kAncestor - 1, 0); }},
      {GXE_INVALID_BRANCH_ID, [&](auto c) { return GX_branch_set_validation_moment(c, &base, 0); }},
      {GXE_INVALID_PARAMETER,
       [&](auto c) { return GX_branch_post_rows(c, &branch, &row, -1, nan); }},
      {GXE_NULL_POINTER,
       [&](auto c) { return GX_branch_post_rows(c, &branch, nullptr, 1, kBranch); }},
      {GXE_INVALID_BRANCH_NAME,
       [&](auto c) { return GX_branch_rename(c, &branch, Text(64, u'n').c_str()); }},
      {GXE_NOT_ALLOWED,
       [&](auto c) {
         // Works on a copy because the setter writes into the record, and base is shared by the
         // other rows.
         GX_BRANCHINFO hidden = base;
         GX_branchinfo_set_access(&hidden, 2);
         return GX_branch_alter(c, &hidden);
       }},
  };
  for (const auto& c : cases) {
    ScriptedConnection connection({});
    // The difference of the pointers is the index of the row, which tells a failing case from its
    // neighbours.
    EXPECT_EQ(c.call(connection.handle()), c.status) << &c - cases;
  }
}

TEST(Branches, TheRecordFollowsWhatTheServerDid) {
  GX_BRANCHINFO branch = record();
  const GX_BRANCHINFO all[] = {record(4), record(5), record(6)};
  const GX_TABLE_ROWID rows[] = {{11, 1}, {12, 1}};
  ScriptedConnection connection({
      expects(Command::BranchChangeOwner, reads_branch(), u"ben"),
      sends(GXE_BRANCH_NOT_FOUND),
      expects(Command::BranchUpdateAncestorMoment, reads_branch(), 46000.0),
      sends(0),
      expects(Command::BranchPostRows, reads_branch(), int64_t{0}, kBranch),
      sends(0),
      expects(Command::BranchPostRows, reads_branch(), int64_t{2}, by([](CHANLSYS* c) {
                GX_TABLE_ROWID read[2];
                // Goes in as the room in the array and comes out as the number read.
                int64_t count = 2;
                return CH_read_tablerowid_list(c, read, &count) || read[1].object_id != 12 ? -1 : 0;
              }),
              kBranch),
      sends(0),
      expects(Command::BranchGetList, u""),
      sends(0, 3, by([&](CHANLSYS* c) { return CH_write_branch_list(c, all, 3); })),
  });
  EXPECT_EQ(GX_branch_change_owner(connection.handle(), &branch, u"ben"), GXE_BRANCH_NOT_FOUND);
  // The server refused the change, so the new owner must not show up in the record.
  EXPECT_EQ(branch.owner[0], 0);
  EXPECT_EQ(GX_branch_update_ancestor_moment(connection.handle(), &branch, 46000), 0);
  EXPECT_EQ(branch.previous_ancestor_moment, 46000);
  // A null array is fine when the count is 0. The script shows that the moment then follows the
  // count directly, with no list of rows between them.
  EXPECT_EQ(GX_branch_post_rows(connection.handle(), &branch, nullptr, 0, kBranch), 0);
  EXPECT_EQ(GX_branch_post_rows(connection.handle(), &branch, rows, 2, kBranch), 0);
  GX_BRANCHINFO** list = nullptr;
  int32_t count = 0;
  // A null condition travels as an empty text, which is what the script expects.
  ASSERT_EQ(GX_branch_get_info_list(connection.handle(), nullptr, &list, &count), 0);
  ASSERT_EQ(count, 3);
  EXPECT_EQ(list[2]->branch_id, 6);
  GX_branch_free_info_list(count, list);
}

// A number of ids follows, whether there are any or not.
TEST(Replicas, OfAVersionAreReadToTheEnd) {
  ScriptedConnection connection({
      expects(Command::GetUUIDListForReplicaVersion, 1, u"v"),
      sends(GXE_STREAM_FINISHED, 0),
      expects(Command::GetUUIDListForReplicaVersion, 0, u"v"),
      sends(0, 2, u"{a}", u"{b}"),
  });
  put(connection.state().release.desc, u"Oracle");
  // Starts at a value that no answer gives, so the zero after the first call must have been
  // written by it.
  int32_t count = 9;
  WChar** ids = nullptr;
  const auto ask = [&](int32_t type) {
    return GX_mvl_get_replica_ids_for_replica_version(connection.handle(), type, u"v", &count,
                                                      &ids);
  };
  // The error status is followed by a count of 0. If the call left that count unread, the next
  // answer would start with it and the second call would go wrong.
  EXPECT_EQ(ask(1), GXE_STREAM_FINISHED);
  EXPECT_EQ(count, 0);
  ASSERT_EQ(ask(0), 0);
  ASSERT_EQ(count, 2);
  EXPECT_EQ(view(ids[1]), u"{b}");
  GX_free_simple_array(ids);
  // The database is recognised by this description, and the call is refused although the same
  // question was answered just before.
  put(connection.state().release.desc, u"Microsoft SQL Server");
  EXPECT_EQ(ask(0), GXE_DBMS_UNSUPPORTED);
}

}  // namespace
}  // namespace kob
