// States, versions, branches, archives and the locks on them. Tables are not versioned here: there
// is the base state, which nobody can change, and nothing else.
#include <cstdlib>

#include "client/base/system/record_tags.h"
#include "client/protocol/lock_record.h"
#include "client/protocol/state_record.h"
#include "client/protocol/table_record.h"
#include "kob/branch.h"
#include "kob/lock.h"
#include "kob/registration.h"
#include "kob/state.h"
#include "platform/sqlite/commands.h"

namespace kob::sqlite {
namespace {

template <class Record>
void skip_record(Session& s, int32_t (*read)(CHANLSYS*, Record*)) {
  Record record{};
  if (!s.is_lost()) s.check(read(s.channel(), &record));
  if constexpr (requires { record.lineage; }) std::free(record.lineage);
}

}  // namespace

template <>
void skip<GX_STATEINFO>(Session& s) {
  skip_record(s, CH_read_state);
}
template <>
void skip<GX_VERSIONINFO>(Session& s) {
  skip_record(s, CH_read_version);
}
template <>
void skip<GX_BRANCHINFO>(Session& s) {
  skip_record(s, CH_read_branch);
}
template <>
void skip<GX_ARCHIVEINFO>(Session& s) {
  skip_record(s, CH_read_archive);
}
template <>
void skip<GX_OBJECTLOCKINFO>(Session& s) {
  skip_record(s, CH_read_object_lock);
}
template <>
void skip<GX_MULTIBRANCHTABLE>(Session& s) {
  skip_record(s, CH_read_mbtable);
}

// -1 asks for the base state, too: negative ids are those of states whose base information is
// wanted, less one.
void get_state(Session& s) {
  const auto id = s.read<int64_t>();
  if (id != 0 && id != -1) return s.answer(GXE_STATE_NOT_FOUND);
  s.answer(GXE_SUCCESS);
  GX_STATEINFO state{};
  record::set_tag(&state);
  state.closing_time = 1;  // it is never open
  if (!s.is_lost()) s.check(CH_write_state(s.channel(), &state));
}

// There is nothing that the tree could do without.
void compress_states(Session& s) {
  constexpr int32_t kOneTable = 2;
  if (s.read<int32_t>() & kOneTable) s.read_text();
  s.answer(GXE_SUCCESS);
}

void post_to_branch(Session& s) {
  skip<GX_BRANCHINFO>(s);
  const auto count = s.read<int64_t>();
  if (count > 0) {  // and once more with the list
    const auto listed = s.read<int64_t>();
    for (int64_t i = 0; i < listed && !s.is_lost(); ++i) {
      GX_TABLE_ROWID row;
      s.check(CH_read_tablerowid(s.channel(), &row));
    }
  }
  s.read<double>();
  s.answer(GXE_DBMS_UNSUPPORTED);
}

void begin_archive_differences(Session& s) {
  const auto count = s.read<int32_t>();
  for (int32_t i = 0; i < count && !s.is_lost(); ++i) s.read_text();
  s.answer(GXE_DBMS_UNSUPPORTED);
}

const Commands kCommands = {
    {Command::BranchGetById, refuse<int32_t>},
    {Command::StateGet, get_state},
    {Command::StateGetList, list_nothing<Text>},
    {Command::StateCompressTree, compress_states},
    {Command::StateTreeGetCompressInfo, refuse<int32_t>},
    {Command::StateOpen, refuse_with<GXE_STATE_NOT_FOUND, int64_t>},
    {Command::StateClose, refuse_with<GXE_STATE_NOT_FOUND, int64_t>},
    {Command::StateDelete, refuse_with<GXE_STATE_NOT_FOUND, int64_t>},
    {Command::StateUnlock, refuse_with<GXE_STATE_NOT_FOUND, int64_t>},
    {Command::StateLock, refuse_with<GXE_STATE_NOT_FOUND, int64_t, int32_t>},
    {Command::StateSaveToBase, refuse_with<GXE_STATE_NOT_FOUND, int64_t, int32_t>},
    {Command::StateCreate, refuse<int64_t, GX_STATEINFO>},
    {Command::StateNewEdit, refuse<int64_t, GX_STATEINFO>},
    {Command::StateMerge, refuse_with<GXE_STATE_NOT_FOUND, int64_t, int64_t>},
    {Command::StateDeleteLayer, refuse_with<GXE_STATE_NOT_FOUND, int64_t, int64_t>},
    {Command::StateTrimTree, refuse_with<GXE_STATE_NOT_FOUND, int64_t, int64_t>},
    {Command::StateArchiveTables, refuse<int64_t, int64_t>},
    {Command::VersionCreate, refuse<GX_VERSIONINFO, int16_t>},
    {Command::VersionCreateInTrans, refuse<GX_VERSIONINFO, int16_t>},
    {Command::VersionAlter, refuse_with<GXE_VERSION_NOT_FOUND, GX_VERSIONINFO>},
    {Command::VersionChangeState, refuse_with<GXE_VERSION_NOT_FOUND, GX_VERSIONINFO, int64_t>},
    {Command::VersionChangeStateInTrans,
     refuse_with<GXE_VERSION_NOT_FOUND, GX_VERSIONINFO, int64_t>},
    {Command::VersionDelete, refuse_with<GXE_VERSION_NOT_FOUND, Text>},
    {Command::VersionRename, refuse_with<GXE_VERSION_NOT_FOUND, Text, Text>},
    {Command::VersionGet, refuse_with<GXE_VERSION_NOT_FOUND, Text>},
    {Command::VersionGetById, refuse_with<GXE_VERSION_NOT_FOUND, int32_t>},
    {Command::VersionGetList, list_nothing<Text>},
    {Command::VersionLock, refuse_with<GXE_VERSION_NOT_FOUND, Text, int16_t>},
    {Command::VersionUnlock, refuse_with<GXE_VERSION_NOT_FOUND, Text>},
    {Command::VersionGetLocks, refuse_with<GXE_VERSION_NOT_FOUND, Text>},
    {Command::BranchCreate, refuse<GX_BRANCHINFO>},
    {Command::BranchAlter, refuse<GX_BRANCHINFO>},
    {Command::BranchDelete, refuse<GX_BRANCHINFO>},
    {Command::BranchRename, refuse<GX_BRANCHINFO, Text>},
    {Command::BranchChangeOwner, refuse<GX_BRANCHINFO, Text>},
    {Command::BranchChangeMoment, refuse<GX_BRANCHINFO, double>},
    {Command::BranchReconcile, refuse<GX_BRANCHINFO, double>},
    {Command::BranchDeleteForwardEdits, refuse<GX_BRANCHINFO, double>},
    {Command::BranchTrim, refuse<GX_BRANCHINFO, double>},
    {Command::BranchSetValidationMoment, refuse<GX_BRANCHINFO, double>},
    {Command::BranchUpdateAncestorMoment, refuse<GX_BRANCHINFO, double>},
    {Command::BranchSynchronize, refuse<GX_BRANCHINFO, double, double, int16_t>},
    {Command::BranchPostRows, post_to_branch},
    {Command::BranchGet, refuse_with<GXE_BRANCH_NOT_FOUND, Text, Text>},
    {Command::BranchGetList, list_nothing<Text>},
    {Command::ArchiveCreate, refuse<GX_ARCHIVEINFO>},
    {Command::ArchiveAlter, refuse<GX_ARCHIVEINFO>},
    {Command::ArchiveDelete, refuse<Text, int32_t>},
    {Command::ArchiveGetByArchivingTable, refuse<Text>},
    {Command::ArchiveGetByHistoryTable, refuse<Text>},
    {Command::ArchiveDifferencesInit, begin_archive_differences},
    {Command::SetArchiveEditTime, refuse<int32_t, Text, double>},
    {Command::GetArchiveEditTime, refuse<int32_t, Text>},
    {Command::ArchiveImportEdit, refuse<int32_t>},
    {Command::ArchiveImportError, refuse<int32_t>},
    {Command::ArchiveErrorNext, refuse<int32_t>},
    {Command::ObjectLockLock, refuse<GX_OBJECTLOCKINFO, int16_t>},
    {Command::ObjectLockUnlock, refuse<GX_OBJECTLOCKINFO>},
    {Command::ObjectLockGetList, list_nothing<GX_OBJECTLOCKINFO>},
    {Command::MBTableAlter, refuse_with<GXE_TABLE_NOT_MULTIBRANCH, GX_MULTIBRANCHTABLE>},
    {Command::MBTableGetById, refuse_with<GXE_TABLE_NOT_MULTIBRANCH, int32_t>},
};

}  // namespace kob::sqlite
