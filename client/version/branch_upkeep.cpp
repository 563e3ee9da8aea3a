// The tables behind branches, and the replicas that a version was made for.
#include "kob/branch_upkeep.h"

#include <vector>

#include "base/system/arrays.h"
#include "base/system/dbms.h"
#include "base/system/empty_list.h"
#include "base/system/names.h"
#include "base/system/verify.h"
#include "client/connection/dbms_id.h"
#include "client/connection/request.h"
#include "client/trace/traced.h"
#include "client/version/branch_info.h"
#include "client/version/dates.h"
#include "client/version/sent_branch.h"

namespace kob {
namespace {

// --- Tables behind branches ---

int32_t check_size(const WChar* table) {
  // Reads the first character, so callers must rule out null beforehand. Empty names and those
  // above kMaxTableName get the same status.
  return !*table || view(table).size() > kMaxTableName ? GXE_INVALID_PARAMETER : GXE_SUCCESS;
}

// Nothing is sent until the branch and the table name have passed. The null test has to come
// before check_size, which dereferences the name. The object id goes to the server unchecked.
int32_t delete_modified(GX_CONNECTION* handle, const GX_BRANCHINFO* branch, const WChar* table,
                        int64_t object_id) {
  return request(handle, [&](Request& r) {
    if (int32_t status = check_branch(branch)) return status;
    if (!table) return GXE_NULL_POINTER;
    if (int32_t status = check_size(table)) return status;
    if (int32_t status = GXS_verify_table_name_length(table)) return status;
    return r.call(Command::BranchDeleteModifiedData, sent_branch(branch), table, object_id);
  });
}

int32_t truncate_branch(GX_CONNECTION* handle, const WChar* table, const GX_BRANCHINFO* branch,
                        double current, double last_enabled) {
  return request(handle, [&](Request& r) {
    if (!table) return GXE_NULL_POINTER;
    if (int32_t status = check_branch(branch)) return status;
    if (int32_t status = check_size(table)) return status;
    // The comparison is negated as a whole so that NaN fails as well. Unlike is_moment with a
    // bound of zero, this refuses zero itself. The two moments are not compared with each other.
    for (const double moment : {last_enabled, current})
      if (!(moment > 0 && moment < kMomentLimit)) return GXE_INVALID_BRANCH_MOMENT;
    if (int32_t status = GXS_verify_table_name_length(table)) return status;
    // The current moment goes first, although the loop above looks at the other one first.
    return r.call(Command::TableTruncateBranchAutoCommit, table, sent_branch(branch),
                  ole_date(current), ole_date(last_enabled));
  });
}

// --- Replicas ---

constexpr int32_t kIdRoom = 40;

// Reads a count and then that many ids, stopping at the first failure. A count of zero or less
// reads none. A failed read may still add an entry, so the list is of use only when the status is
// zero; get_replicas returns before using it otherwise.
int32_t read_ids(CHANLSYS* channel, std::vector<Text>* ids) {
  int32_t left = 0;
  int32_t status = CH_read_long(channel, &left);
  for (; left > 0 && !status; --left) {
    WChar id[kIdRoom] = u"";
    // One less than the array holds, which leaves a place for the terminator: 39 characters of 40.
    status = CH_read_safe_string(channel, id, kIdRoom - 1);
    ids->emplace_back(view(id));
  }
  return status;
}

// Copies the ids into an array for the caller. With no ids it leaves count and list as
// get_replicas emptied them. The count is set last, so a failed allocation does not announce
// entries that aren't there.
int32_t give(const std::vector<Text>& ids, int32_t* count, WChar*** list) {
  const auto size = static_cast<int32_t>(ids.size());
  if (!size) return GXE_SUCCESS;
  if (GXS_allocate_wstring_array(list, size, kIdRoom)) return GXE_OUT_OF_SERVER_MEMORY;
  for (int32_t i = 0; i < size; ++i) put({(*list)[i], kIdRoom}, ids[i]);
  *count = size;
  return GXE_SUCCESS;
}

// The outputs are emptied ahead of the checks, so a refused call doesn't leave an old count with
// the caller. The request then goes in three steps: send, receive the status, receive the ids.
// They are separate because the status decides whether ids follow.
int32_t get_replicas(GX_CONNECTION* handle, int32_t type, const WChar* version, int32_t* count,
                     WChar*** list) {
  empty_list(count, list);
  return request(handle, [&](Request& r) {
    constexpr size_t kMaxVersion = 193;
    if (!count || !list || !version) return GXE_NULL_POINTER;
    int32_t dbms = 0;
    if (int32_t status = GXS_get_dbms_id(handle, &dbms)) return status;
    // The kind of database is settled before the arguments are judged, so elsewhere a bad type or
    // version also gives GXE_DBMS_UNSUPPORTED.
    if (dbms != kOracle) return GXE_DBMS_UNSUPPORTED;
    if ((type != 0 && type != 1) || view(version).size() > kMaxVersion)
      return GXE_INVALID_PARAMETER;
    int32_t answer = 0;
    if (int32_t status = r.send(Command::GetUUIDListForReplicaVersion, type, version))
      return status;
    if (int32_t status = r.receive(out(&answer))) return status;
    // A count also follows when there are none.
    if (answer && answer != GXE_STREAM_FINISHED) return answer;
    // Even after GXE_STREAM_FINISHED the count has to be read, or it would be left in the channel
    // for the next answer.
    std::vector<Text> ids;
    if (int32_t status =
            r.receive(received([&](CHANLSYS* channel) { return read_ids(channel, &ids); })))
      return status;
    // A failure to allocate goes ahead of the server's status. Otherwise that status is passed on,
    // so a caller can see GXE_STREAM_FINISHED here rather than success.
    const int32_t status = give(ids, count, list);
    return status ? status : answer;
  });
}

}  // namespace
}  // namespace kob

using namespace kob;

int32_t GX_branch_delete_modified_data(GX_CONNECTION* handle, const GX_BRANCHINFO* branch,
                                       const WChar* table, int64_t objectid) {
  return TRACED(delete_modified(handle, branch, table, objectid), ADR(handle), IN(branch),
                IN(table), IN(objectid));
}
// Takes no branch or table and sends the bare command; the server's status is the result.
int32_t GX_verify_exists_branch_delete_modified(GX_CONNECTION* connection) {
  return TRACED(
      request(connection,
              [](Request& r) { return r.call(Command::VerifyProcExistsBranchDeleteModified); }),
      ADR(connection));
}
int32_t GX_table_truncate_branch_auto_commit(GX_CONNECTION* connection, const WChar* table_name,
                                             const GX_BRANCHINFO* branch, double current_moment,
                                             double last_enable_moment) {
  return TRACED(truncate_branch(connection, table_name, branch, current_moment, last_enable_moment),
                ADR(connection), IN(table_name), IN(branch), IN_AS(oledate, current_moment),
                IN_AS(oledate, last_enable_moment));
}

int32_t GX_mvl_get_replica_ids_for_replica_version(GX_CONNECTION* connection, int32_t replica_type,
                                                   const WChar* version_name, int32_t* uuid_count,
                                                   WChar*** uuid_list) {
  // The ids are traced by a step of their own after the call, since the list and its length are
  // known only then.
  return TRACED(
      get_replicas(connection, replica_type, version_name, uuid_count, uuid_list), ADR(connection),
      IN(replica_type), IN(version_name), ADR(uuid_count), OUT(uuid_count),
      trace::after([&] { trace::write_each("idbuf", *uuid_list, *uuid_count, trace::kOutput); }));
}
