// What a server answers to commands that its database has no use for. A server that can do better
// serves them by functions of its own.
#include <algorithm>
#include <cstdlib>
#include <memory>

#include "server/common/proxy_user.h"
#include "server/common/records.h"

namespace kob::server {
namespace {

// --- Branches ---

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

// --- Processes ---

void refuse_termination(Session& s) {
  read_termination(s);
  s.answer(GXE_DBMS_UNSUPPORTED);
}

void refuse_proxy(Session& s) {
  ProxyUser().read(s);
  s.answer(GXE_DBMS_UNSUPPORTED);
}

// --- Tables gathered into cells for small scales ---

void has_cells(Session& s) {
  s.read_dynamic_text();
  s.answer(GXE_SUCCESS, int16_t{0}, int32_t{0});
}

// --- Analyses under a name ---

void skip_value(Session& s, int32_t type) {
  GX_TM date{};
  float number = 0;
  switch (type) {
    case GX_INT16_TYPE:
      return skip<int16_t>(s);
    case GX_INT32_TYPE:
      return skip<int32_t>(s);
    case GX_FLOAT32_TYPE:
      return s.pass(CH_read_float, &number);
    case GX_FLOAT64_TYPE:
      return skip<double>(s);
    case GX_STRING_TYPE:
    case GX_NSTRING_TYPE:
      return skip<Text>(s);
    case GX_BLOB_TYPE:
      return skip<UnwantedObject>(s);
    case GX_DATE_TYPE:
      return s.pass(CH_read_date, &date);
    default:
      s.check(GXE_INVALID_PARAMETER);  // nobody knows how long it is
  }
}

void refuse_analysis_stream(Session& s) {
  s.read<int32_t>();
  s.read<int16_t>();
  s.read<int16_t>();
  int16_t count = 0;
  GX_INPUT_DESC* inputs = nullptr;
  s.pass(CH_read_input_desc, &count, &inputs);
  const std::unique_ptr<GX_INPUT_DESC, decltype(&std::free)> owned(inputs, std::free);
  for (int16_t i = 0; i < count; ++i) {
    // Before a shape a client tells whether he has one, and waits for leave to send it. Refused, he
    // sends nothing more.
    if (inputs[i].kob_type == GX_SHAPE_TYPE) return refuse<int32_t>(s);
    skip_value(s, inputs[i].kob_type);
  }
  refuse<Text>(s);
}

constexpr std::pair<Command, Serve> kRefusals[] = {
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
    {Command::NvaTableTruncate, refuse<Text, OptionalNumber>},
    {Command::ArchiveImportEdit, refuse<int32_t>},
    {Command::ArchiveImportError, refuse<int32_t>},
    {Command::ArchiveErrorNext, refuse<int32_t>},
    {Command::MBTableAlter, refuse_with<GXE_TABLE_NOT_MULTIBRANCH, GX_MULTIBRANCHTABLE>},
    {Command::MBTableGetById, refuse_with<GXE_TABLE_NOT_MULTIBRANCH, int32_t>},
    {Command::TerminateProcess, served<refuse_termination>},
    {Command::ProcessTermntPriv, deny<>},
    {Command::SwitchToProxySession, served<refuse_proxy>},
    {Command::RestorePrimarySession, refuse<>},
    {Command::AggregateIsEnabled, served<has_cells>},
    {Command::AggregateEnableLod, refuse<GX_AGGREGATELODINFO, Text>},
    {Command::AggregateEnableLodExtended, refuse<GX_AGGREGATELODINFO, Text, Text>},
    {Command::AggregateGenerateLodQuery, refuse<Text, int32_t, int32_t, StatisticsList, Text, Text,
                                                Text, int16_t, int32_t, int32_t, int32_t>},
    {Command::AggregateQueryIsDynamic,
     refuse<Text, int32_t, int32_t, int32_t, int16_t, StatisticsList>},
    {Command::AggregateDisableLod, refuse<Text>},
    {Command::AggregateDescribe, refuse<Text, GX_AGGREGATELODINFO>},
    {Command::AggregateUpdateStats, refuse<Text, Text, GX_AGGREGATELODINFO>},
    {Command::AggregateGetFieldLodStats,
     refuse<Text, StatisticsList, int32_t, int32_t, int32_t, int32_t, Text, int32_t>},
    {Command::StreamInvokeSsa, served<refuse_analysis_stream>},
    {Command::SsaExecute, refuse<int32_t>},  // of none that was invoked
    {Command::StreamSetSsaFilter, refuse<int32_t, Text, Text>},
    {Command::SetSpatialFilterShp,
     refuse<int32_t, int32_t, int32_t, int32_t, int32_t, int32_t, int32_t, double, double, double,
            double, double, double, double, double, GX_COORDREF*, GX_SHAPE>},
};

}  // namespace

Serve find_refusal(Command command) {
  const auto found = std::ranges::find(kRefusals, command, &std::pair<Command, Serve>::first);
  return found == std::end(kRefusals) ? nullptr : found->second;
}

}  // namespace kob::server
