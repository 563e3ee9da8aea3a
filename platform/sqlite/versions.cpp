// Branches, which tables have none of here.
#include <cstdlib>

#include "client/base/system/record_tags.h"
#include "client/protocol/lock_record.h"
#include "client/protocol/state_record.h"
#include "client/protocol/table_record.h"
#include "kob/branch.h"
#include "kob/lock.h"
#include "kob/registration.h"
#include "kob/state.h"
#include "platform/server/records.h"
#include "platform/sqlite/commands.h"
#include "platform/sqlite/streams.h"

namespace kob::sqlite {

void post_to_branch(Session& s) {
  skip<GX_BRANCHINFO>(s);
  const auto count = s.read<int64_t>();
  if (count > 0) {  // and once more with the list
    const auto listed = s.read<int64_t>();
    for (int64_t i = 0; i < listed; ++i) {
      GX_TABLE_ROWID row;
      s.pass(CH_read_tablerowid, &row);
    }
  }
  s.read<double>();
  s.answer(GXE_DBMS_UNSUPPORTED);
}

const Commands kCommands = {
    {Command::BranchGetById, refuse<int32_t>},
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
    {Command::BranchPostRows, served<post_to_branch>},
    {Command::BranchDeleteModifiedData, refuse<GX_BRANCHINFO, Text, int64_t>},
    {Command::TableTruncateBranchAutoCommit, refuse<Text, GX_BRANCHINFO, double, double>},
    {Command::VerifyProcExistsBranchDeleteModified, refuse<>},
    {Command::BranchGet, refuse_with<GXE_BRANCH_NOT_FOUND, Text, Text>},
    {Command::BranchGetList, list_nothing<Text>},
    {Command::TableTruncateBranch, refuse<Text, int32_t, double>},
    {Command::TableReconcileBranch, refuse<Text, GX_BRANCHINFO, double>},
    {Command::TablePostBranch, refuse<Text, int32_t, GX_BRANCHINFO, double>},
    {Command::TablePrePostBranch, refuse<Text, int32_t, GX_BRANCHINFO, double>},
    {Command::TableUpdateBranchBySet, refuse<Text, Text, Text, double, int32_t, int32_t>},
    {Command::TablePurgeBranch, refuse<Text, GX_BRANCHINFO>},
    {Command::TablePurgeBranchByIdList, refuse<Text, GX_BRANCHINFO, std::vector<int64_t>>},
    {Command::TablePruneBranchHistory, refuse<Text, double, int16_t>},
    {Command::TableLastEditTimeQuery, refuse<Text, int32_t, double>},
    {Command::ArchiveImportEdit, refuse<int32_t>},
    {Command::ArchiveImportError, refuse<int32_t>},
    {Command::ArchiveErrorNext, refuse<int32_t>},
    {Command::MBTableAlter, refuse_with<GXE_TABLE_NOT_MULTIBRANCH, GX_MULTIBRANCHTABLE>},
    {Command::MBTableGetById, refuse_with<GXE_TABLE_NOT_MULTIBRANCH, int32_t>},
};

}  // namespace kob::sqlite
