// A store in which nothing was ever versioned: it has its base state, and whoever asks for more
// learns so and can go on.
#include <functional>
#include <set>
#include <string>

#include "kob/branch.h"
#include "tests/support/store.h"

namespace {

using Versions = kob::test::Store;

// Everything is asked of an untouched store. Its one state is 0, which has to answer both as
// itself and as the base, and to count as not open.
TEST_F(Versions, ThereIsOnlyTheBaseState) {
  GX_STATEINFO* state = nullptr;
  ASSERT_EQ(GX_stateinfo_create(&state), 0);
  // Starts at -1, because a 0 left from the start would look like the right answer.
  int64_t id = -1;
  EXPECT_EQ(GX_state_get_info64(handle_, 0, state), 0);
  EXPECT_EQ(GX_stateinfo_get_id64(state, &id), 0);
  EXPECT_EQ(id, 0);
  EXPECT_EQ(GX_stateinfo_is_open(state), 0);
  EXPECT_EQ(GX_state_get_base_info64(handle_, 0, state), 0);
  EXPECT_EQ(GX_state_get_info64(handle_, 5, state), GXE_STATE_NOT_FOUND);
  GX_stateinfo_free(state);
  // With nothing to compress the call still has to succeed, so that routine maintenance needs no
  // special case for such a store.
  EXPECT_EQ(GX_state_compress_tree(handle_), 0);
  GX_VERSIONINFO** versions = nullptr;
  // Starts at 1 for the same reason as the id above: only a count that was really written can be
  // 0.
  int32_t count = 1;
  EXPECT_EQ(GX_version_get_info_list(handle_, "name = 'x'", &versions, &count), 0);
  EXPECT_EQ(count, 0);
  // Before anything was entered into the store, too: its tables and all that they need may not be
  // there yet.
  GX_VERSIONINFO* version = nullptr;
  ASSERT_EQ(GX_versioninfo_create(&version), 0);
  // DEFAULT is there without anybody having made it, with id 1 and on state 0. It is asked for as
  // Default here and as DEFAULT below, so the spelling in capitals must not matter.
  EXPECT_EQ(GX_version_get_info(handle_, "Default", version), 0);
  EXPECT_EQ(version->version_id, 1);
  EXPECT_EQ(version->state_id, 0);
  EXPECT_EQ(GX_version_get_info(handle_, "x", version), GXE_VERSION_NOT_FOUND);
  // Deleting what isn't there has to name the missing version, just as looking for it does.
  EXPECT_EQ(GX_version_delete(handle_, "x"), GXE_VERSION_NOT_FOUND);
  EXPECT_EQ(GX_version_lock(handle_, "DEFAULT", GX_VERSION_SHARED_LOCK), 0);
  GX_versioninfo_free(version);
}

// The refusal comes where there is no connection to ask for a reason.
TEST_F(Versions, SayHowANameWithADotIsWritten) {
  // Joins both message fields, since the words looked for may stand in either of them.
  const auto why = [&] {
    GX_ERROR_A error{};
    GX_connection_get_ext_error(handle_, &error);
    return std::string(error.err_msg1) + error.err_msg2;
  };
  GX_VERSIONINFO* version = nullptr;
  GX_BRANCHINFO* branch = nullptr;
  ASSERT_EQ(GX_versioninfo_create(&version), 0);
  ASSERT_EQ(GX_branchinfo_create(&branch), 0);
  // The state is a valid one, so that the name alone can be what the creation is refused for.
  ASSERT_EQ(GX_versioninfo_set_state_id64(version, 0), 0);
  EXPECT_EQ(GX_versioninfo_set_name(version, "plan 1.2"), GXE_INVALID_PARAMETER);
  // The setter above gets only the record and no handle, so it can return no more than a code. The
  // creation has the handle, and its refusal is where the hint about double quotes can be read.
  EXPECT_EQ(GX_version_create(handle_, version, 0, version), GXE_INVALID_VERSION_NAME);
  EXPECT_NE(why().find("in double quotes"), std::string::npos) << why();
  EXPECT_EQ(GX_branchinfo_set_name(branch, u"plan 1.2"), GXE_INVALID_PARAMETER);
  // Branches have an error code of their own but must give the same hint. Their names are wide
  // strings, hence the u before the literal.
  EXPECT_EQ(GX_branch_create(handle_, branch, branch), GXE_INVALID_BRANCH_NAME);
  EXPECT_NE(why().find("in double quotes"), std::string::npos) << why();
  GX_versioninfo_free(version);
  GX_branchinfo_free(branch);
}

// The number of a unique name takes room in the record, as do the quotes around a dot.
TEST_F(Versions, HaveNamesThatFitTheirRecords) {
  GX_VERSIONINFO *version = nullptr, *made = nullptr;
  ASSERT_EQ(GX_versioninfo_create(&version), 0);
  ASSERT_EQ(GX_versioninfo_create(&made), 0);
  ASSERT_EQ(GX_versioninfo_set_state_id64(version, 0), 0);
  // The name has 62 characters: two quotes, the a with its dot, and 58 times b. Little room is
  // left for a number behind it.
  ASSERT_EQ(GX_versioninfo_set_name(version, ("\"a." + std::string(58, 'b') + "\"").c_str()), 0);
  std::set<std::string> names;
  // Twelve versions are wanted under one and the same name. Each creation has to succeed and to
  // return a name that none of the earlier ones got.
  for (int i = 0; i < 12; ++i) {
    char name[64 * 3];
    ASSERT_EQ(GX_version_create(handle_, version, 1, made), 0);
    ASSERT_EQ(GX_versioninfo_get_name(made, name), 0);
    EXPECT_TRUE(names.insert(name).second) << name;
    // Only the beginning is compared, because the end may have to give way to the number.
    EXPECT_NE(std::string(name).find("a.bbb"), std::string::npos) << name;
    // The name must be usable just as it was returned, quotes included. The answer overwrites the
    // record, which the next creation fills again.
    EXPECT_EQ(GX_version_get_info(handle_, name, made), 0) << name;
  }
  GX_versioninfo_free(version);
  GX_versioninfo_free(made);
}

// Each refusal must take all arguments, or the next command finds their rest.
TEST_F(Versions, TheConnectionOutlivesARefusal) {
  GX_STATEINFO* state = nullptr;
  GX_VERSIONINFO* version = nullptr;
  GX_BRANCHINFO* branch = nullptr;
  GX_ARCHIVEINFO* archive = nullptr;
  GX_OBJECTLOCKINFO* lock = nullptr;
  GX_MULTIBRANCHTABLE* table = nullptr;
  ASSERT_EQ(GX_stateinfo_create(&state), 0);
  ASSERT_EQ(GX_versioninfo_create(&version), 0);
  ASSERT_EQ(GX_branchinfo_create(&branch), 0);
  ASSERT_EQ(GX_archiveinfo_create(&archive), 0);
  ASSERT_EQ(GX_objectlockinfo_create(&lock), 0);
  ASSERT_EQ(GX_multibranchtable_create(&table), 0);
  GX_versioninfo_set_name(version, "v");
  // State 99 was never made, so whatever uses this record fails for its state at the latest.
  GX_versioninfo_set_state_id(version, 99);
  GX_branchinfo_set_name(branch, u"b");
  // These ids are written straight into the records. Nothing in the store has them.
  branch->branch_id = 1;
  GX_archiveinfo_set_archiving_table(archive, "t");
  GX_archiveinfo_set_rowid_column(archive, "id");
  archive->start_time = 1;
  table->registration_id = 1;
  const GX_TABLE_ROWID rows[2] = {};
  const WChar* tables[] = {u"a", u"b"};
  double moment = 0;
  GX_TM time;

  // Each entry is one request that has to fail. The lambdas differ in type, so std::function lets
  // them share an array, and they capture by reference because the records and handles are used
  // again and again.
  const std::function<int32_t()> calls[] = {
      [&] { return GX_state_open(handle_, 5); },
      [&] { return GX_state_lock(handle_, 5); },
      [&] { return GX_state_save_to_base(handle_, 5, 1); },
      [&] { return GX_state_create(handle_, state, 99, state); },
      [&] { return GX_state_new_edit(handle_, state, 99, state); },
      [&] { return GX_state_merge(handle_, 1, 2, state); },
      [&] { return GX_state_trim_tree(handle_, 1, 2); },
      [&] { return GX_state_archive_tables(handle_, 1, 2, &time); },
      [&] { return GX_version_create(handle_, version, 0, version); },
      [&] { return GX_version_alter(handle_, version); },
      [&] { return GX_version_change_state(handle_, version, 1); },
      [&] { return GX_version_rename(handle_, "v", "w"); },
      [&] { return GX_version_lock(handle_, "v", 1); },
      [&] { return GX_version_set_current_version(handle_, "v"); },
      [&] { return GX_branch_rename(handle_, branch, u"c"); },
      [&] { return GX_branch_reconcile(handle_, branch, 5); },
      [&] { return GX_branch_synchronize(handle_, branch, 5, 5, 1); },
      [&] { return GX_branch_post_rows(handle_, branch, rows, 2, 5); },
      [&] { return GX_branch_get_info(handle_, u"b", nullptr, branch); },
      [&] { return GX_branch_get_last_edit_moment(handle_, branch, &moment); },
      [&] { return GX_archive_create(handle_, archive); },
      [&] { return GX_archive_delete(handle_, "t", 1); },
      [&] { return GX_archive_get_info_by_history_table(handle_, "t", archive); },
      [&] { return GX_archive_differences_init(handle_, 2, tables, &moment); },
      [&] { return GX_stream_set_archive_time(stream_, u"t", 5); },
      [&] { return GX_stream_get_archive_time(stream_, u"t", &moment, &time); },
      [&] { return GX_objectlock_free_lock(handle_, lock); },
      [&] { return GX_mbtable_alter(handle_, table); },
      [&] { return GX_mbtable_get_by_id(handle_, 1, table); },
  };
  for (const auto& call : calls) {
    // A broken connection would also give a status other than 0, so that code is ruled out
    // separately. The difference of the pointers is the index of the call, counted from 0.
    const int32_t status = call();
    EXPECT_NE(status, 0) << &call - calls;
    EXPECT_NE(status, GXE_NETWORK_IO) << &call - calls;
    // A request that must succeed follows each refusal at once. It would stumble over arguments
    // left unread, and the test stops there, since all later calls would only repeat the damage.
    ASSERT_EQ(GX_state_get_info(handle_, 0, state), 0) << &call - calls;
  }
  GX_LOCKINFO** locks = nullptr;
  int32_t count = 1;
  // Some of the calls asked for locks. As they were refused, no lock may be left behind.
  EXPECT_EQ(GX_lockinfo_get_list(handle_, nullptr, &locks, &count), 0);
  EXPECT_EQ(count, 0);
  GX_stateinfo_free(state);
  GX_versioninfo_free(version);
  GX_branchinfo_free(branch);
  GX_archiveinfo_free(archive);
  GX_objectlockinfo_free(lock);
  GX_multibranchtable_free(table);
}

}  // namespace
