// Replicas that a version of the database was made for.
#include <vector>

#include "client/base/system/arrays.h"
#include "client/base/system/dbms.h"
#include "client/base/system/empty_list.h"
#include "client/connection/dbms_id.h"
#include "client/connection/request.h"
#include "client/trace/traced.h"
#include "kob/version.h"

namespace kob {
namespace {

constexpr int32_t kIdRoom = 40;

int32_t read_ids(CHANLSYS* channel, std::vector<Text>* ids) {
  int32_t left = 0;
  int32_t status = CH_read_long(channel, &left);
  for (; left > 0 && !status; --left) {
    WChar id[kIdRoom] = u"";
    status = CH_read_safe_string(channel, id, kIdRoom - 1);
    ids->emplace_back(view(id));
  }
  return status;
}

int32_t give(const std::vector<Text>& ids, int32_t* count, WChar*** list) {
  const auto size = static_cast<int32_t>(ids.size());
  if (!size) return GXE_SUCCESS;
  if (GXS_allocate_wstring_array(list, size, kIdRoom)) return GXE_OUT_OF_SERVER_MEMORY;
  for (int32_t i = 0; i < size; ++i) put({(*list)[i], kIdRoom}, ids[i]);
  *count = size;
  return GXE_SUCCESS;
}

int32_t get_replicas(GX_CONNECTION* handle, int32_t type, const WChar* version, int32_t* count,
                     WChar*** list) {
  empty_list(count, list);
  return request(handle, [&](Request& r) {
    constexpr size_t kMaxVersion = 193;
    if (!count || !list || !version) return GXE_NULL_POINTER;
    int32_t dbms = 0;
    if (int32_t status = GXS_get_dbms_id(handle, &dbms)) return status;
    if (dbms != kOracle) return GXE_DBMS_UNSUPPORTED;
    if ((type != 0 && type != 1) || view(version).size() > kMaxVersion)
      return GXE_INVALID_PARAMETER;
    int32_t answer = 0;
    if (int32_t status = r.send(Command::GetUUIDListForReplicaVersion, type, version))
      return status;
    if (int32_t status = r.receive(out(&answer))) return status;
    // A count also follows when there are none.
    if (answer && answer != GXE_STREAM_FINISHED) return answer;
    std::vector<Text> ids;
    if (int32_t status =
            r.receive(received([&](CHANLSYS* channel) { return read_ids(channel, &ids); })))
      return status;
    const int32_t status = give(ids, count, list);
    return status ? status : answer;
  });
}

}  // namespace
}  // namespace kob

using namespace kob;

int32_t GX_mvl_get_replica_ids_for_replica_version(GX_CONNECTION* connection, int32_t replica_type,
                                                   const WChar* version_name, int32_t* uuid_count,
                                                   WChar*** uuid_list) {
  return TRACED(
      get_replicas(connection, replica_type, version_name, uuid_count, uuid_list), ADR(connection),
      IN(replica_type), IN(version_name), ADR(uuid_count), OUT(uuid_count),
      trace::after([&] { trace::write_each("idbuf", *uuid_list, *uuid_count, trace::kOutput); }));
}
