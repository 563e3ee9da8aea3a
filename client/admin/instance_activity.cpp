// Who uses an instance, what they lock, and which instances there are: functions of
// include/kob/instance.h that ask the server of a connection.
#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <utility>

#include "base/protocol/instance_record.h"
#include "base/protocol/lock_record.h"
#include "base/system/date.h"
#include "base/system/dbms.h"
#include "base/system/empty_list.h"
#include "base/system/names.h"
#include "base/system/narrow_list.h"
#include "base/system/record.h"
#include "client/admin/instance_status.h"
#include "client/admin/server_programs.h"
#include "client/connection/record_list.h"
#include "client/connection/request.h"
#include "client/stream/sql_question.h"
#include "client/trace/traced.h"
#include "kob/connection_names.h"

using namespace kob;

KOB_RECORD(GX_INSTANCEINFO, "InS", GXE_BAD_INSTANCEINFO);

namespace {

// Releases from which servers know the commands, and tell users without being asked to tidy up.
constexpr int32_t kActivity = 90000, kTidyUsers = 93000, kInstances = 92004;

// --- Lists ---

// The records that follow, into a list that was made for them. What can't be kept can't be skipped
// either, so the channel is closed then.
template <class List, class Record>
int32_t receive_list(Request& r, int32_t count, List list, Record* records,
                     int32_t (*read)(CHANLSYS*, Record*, int32_t*), List* result) {
  if (!list) return r.lose(GXE_OUT_OF_MEMORY);
  int32_t got = count;
  const int32_t status = read(r.channel(), records, &got);
  if (status == GXE_FAILED || (!status && got != count)) return r.lose();
  if (!status) *result = std::move(list);
  return status;
}

template <class Record>
int32_t get_list(GX_CONNECTION* handle, Command command, Record** list, int32_t* count,
                 int32_t (*read)(CHANLSYS*, Record*, int32_t*),
                 void (*prepare)(Request& r) = nullptr) {
  empty_list(count, list);
  return request(handle, [&](Request& r) {
    if (!list || !count) return GXE_NULL_POINTER;
    if (int32_t status = r.needs(kActivity)) return status;
    if (prepare) prepare(r);
    int32_t size = 0;
    if (int32_t status = r.call(command, out(&size))) return status;
    if (size < 1) return size;  // a server may put an error there
    using Owner = std::unique_ptr<Record, FreeMemory>;
    Owner made(static_cast<Record*>(std::calloc(size, sizeof(Record)))), full;
    Record* records = made.get();
    if (receive_list(r, size, std::move(made), records, read, &full))
      return records ? GXE_NETWORK_IO : GXE_OUT_OF_MEMORY;
    *list = full.release();
    *count = size;
    return GXE_SUCCESS;
  });
}

template <class Record>
void free_list(Record* list, int32_t count) {
  if (count >= 0) std::free(list);
}

// A list of records that are reached through pointers, and carry a tag.
template <class Record>
int32_t get_tagged_list(Request& r, Command command, Record*** list, int32_t* count,
                        int32_t (*read)(CHANLSYS*, Record*, int32_t*), const char (&tag)[4]) {
  if (int32_t status = r.call(command, out(count))) return status;
  if (*count < 1) return GXE_SUCCESS;
  const int32_t size = std::exchange(*count, 0);
  RecordList<Record> made = make_record_list<Record>(size), full;
  Record* records = made ? *made : nullptr;
  if (int32_t status = receive_list(r, size, std::move(made), records, read, &full)) return status;
  for (int32_t i = 0; i < size; ++i) std::memcpy(records[i].tag, tag, sizeof tag);
  *list = full.release();
  *count = size;
  return GXE_SUCCESS;
}

int32_t get_object_locks(GX_CONNECTION* handle, GX_OBJECTLOCKINFO*** list, int32_t* count) {
  empty_list(count, list);
  return request(handle, [&](Request& r) {
    if (!list || !count) return GXE_NULL_POINTER;
    if (int32_t status = r.needs(kActivity)) return status;
    const int32_t status = get_tagged_list(r, Command::GetAllObjectLocks, list, count,
                                           CH_read_object_lock_list, "ObL");
    return status || *count >= 0 ? status : std::exchange(*count, 0);
  });
}

int32_t get_instances(GX_CONNECTION* handle, GX_INSTANCEINFO*** list, int32_t* count) {
  empty_list(count, list);
  return request(handle, [&](Request& r) {
    if (int32_t status = r.needs(kInstances)) return status;
    if (!list || !count) return GXE_NULL_POINTER;
    return get_tagged_list(r, Command::InstanceGetList, list, count, CH_read_instance_list, "InS");
  });
}

// --- Users ---

// Older servers keep the users whose processes have ended until the DBMS is asked to look. When
// that fails there are some too many in the list.
void forget_ended_users(Request& r) {
  if (r.connection().release.release >= kTidyUsers) return;
  Text statement;
  switch (r.connection().dbms_id) {
    case kOracle:
      statement =
          u"DECLARE   NEW_COUNT   NUMBER; BEGIN NEW_COUNT := NULL; KOB.PINFO_UTIL.PURGE_UNUSED "
          u"(NEW_COUNT); END;";
      break;
    case kSqlServer: {
      WChar owner[160] = u"";
      if (GX_connection_get_kobdba_nameW(r.handle(), owner)) return;
      statement =
          u"{call " + as_identifier(NamePart(view(owner)), kSqlServer) + u".KOB_purge_processes}";
      break;
    }
    case kInformix:
      statement = u"{call kob.purge_processes( )}";
      break;
    default:
      return;
  }
  OwnStream stream;
  run_question(r.handle(), statement.c_str(), &stream);
  clear(&r.connection().error);
}

int32_t narrow_user(const GX_INSTANCE_USER& wide, GX_INSTANCE_USER_A* user) {
  user->server_id = wide.server_id;
  user->server_process_id = wide.server_process_id;
  user->start_time = wide.start_time;
  user->direct_connect = wide.direct_connect;
  user->xdr_needed = wide.xdr_needed;
  put_narrow_part(user->system_name, view(wide.system_name));
  put_narrow_part(user->node_name, view(wide.node_name));
  return put_narrow_part(user->user_name, view(wide.user_name));
}

int32_t get_status(GX_CONNECTION* handle, GX_INSTANCE_STATUS* status) {
  return request(handle, [&](Request& r) {
    if (!status) return GXE_NULL_POINTER;
    if (int32_t failure = r.needs(kActivity)) return failure;
    if (int32_t failure = r.call(Command::GetInstanceStatus)) return failure;
    // Servers that have no record to send are told from a broken channel by the next request.
    return CH_read_gx_instance_status(r.channel(), status) ? GXE_RELEASE_UNSUPPORTED : GXE_SUCCESS;
  });
}

// --- One instance ---

int32_t get_type(const GX_INSTANCEINFO* instance, int32_t* type) {
  if (int32_t status = record::get(instance, &GX_INSTANCEINFO::instance_id, type)) return status;
  *type = *type == 0 ? 1 : 2;
  return GXE_SUCCESS;
}
int32_t get_date(const GX_INSTANCEINFO* instance, GX_TM* date) {
  if (int32_t status = record::check(instance)) return status;
  if (!date) return GXE_NULL_POINTER;
  *date = {};
  const int64_t seconds = instance->creation_date;
  if (seconds) GXS_localtime(&seconds, date);
  return GXE_SUCCESS;
}

}  // namespace

void kob::narrow_status(const GX_INSTANCE_STATUS& wide, GX_INSTANCE_STATUS_A* status) {
  const GX_RELEASE& release = wide.version;
  *status = {{release.major, release.minor, release.bug, "", release.release, release.extension},
             wide.connections,
             wide.system_mode};
  put_narrow_part(status->version.desc, view(release.desc));
}

// The count is 0 also when the call fails at its handle.
#define LIST(function, Record, command, read, list, count, ...)                              \
  int32_t function(GX_CONNECTION* connection, Record** list##_addr, int32_t* count##_addr) { \
    if (count##_addr) *count##_addr = 0;                                                     \
    const auto get = [&] {                                                                   \
      return get_list(connection, Command::command, list##_addr, count##_addr,               \
                      read __VA_OPT__(, ) __VA_ARGS__);                                      \
    };                                                                                       \
    return TRACED_AS(#function, get(), ADR(connection), ADR(list##_addr), ADR(count##_addr), \
                     OUT(count##_addr), OUT_EACH(*list##_addr, *count##_addr));              \
  }
#define FREE(function, Record, list, count)                             \
  void function(Record* list, int32_t count) {                          \
    TRACED_AS(#function, free_list(list, count), ADR(list), IN(count)); \
  }

LIST(GX_connection_get_instance_layerlocks, GX_INSTANCE_LOCK, GetAllLayerLocks,
     CH_read_gx_instance_layer_lock_list, lock_list, lock_count)
LIST(GX_connection_get_instance_statelocks, GX_INSTANCE_STATE_LOCK, GetAllStateLocks,
     CH_read_gx_instance_state_lock_list, lock_list, lock_count)
LIST(GX_connection_get_instance_tablelocks, GX_INSTANCE_TABLE_LOCK, GetAllTableLocks,
     CH_read_gx_instance_table_lock_list, lock_list, lock_count)
LIST(GX_connection_get_instance_versionlocks, GX_INSTANCE_VERSION_LOCK, GetAllVersionLocks,
     CH_read_gx_instance_version_lock_list, lock_list, lock_count)
LIST(GX_connection_get_instance_statistics, GX_INSTANCE_STATS, GetAllUserStatistics,
     CH_read_gx_instance_statistics_lock_list, stats_list, stats_count)

FREE(GX_instance_free_locks, GX_INSTANCE_LOCK, lock_list, lock_count)
FREE(GX_instance_free_state_locks, GX_INSTANCE_STATE_LOCK, lock_list, lock_count)
FREE(GX_instance_free_table_locks, GX_INSTANCE_TABLE_LOCK, lock_list, lock_count)
FREE(GX_instance_free_version_locks, GX_INSTANCE_VERSION_LOCK, lock_list, lock_count)
FREE(GX_instance_free_statistics, GX_INSTANCE_STATS, stats_list, stats_count)

int32_t GX_connection_get_instance_usersW(GX_CONNECTION* connection,
                                          GX_INSTANCE_USER** user_list_addr,
                                          int32_t* user_count_addr) {
  if (user_count_addr) *user_count_addr = 0;
  return TRACED(get_list(connection, Command::GetAllUsersList, user_list_addr, user_count_addr,
                         CH_read_gx_instance_user_list, forget_ended_users),
                ADR(connection), ADR(user_list_addr), ADR(user_count_addr), OUT(user_count_addr),
                OUT_EACH(*user_list_addr, *user_count_addr));
}
void GX_instance_free_usersW(GX_INSTANCE_USER* user_list, int32_t user_count) {
  TRACED(free_list(user_list, user_count), ADR(user_list), IN(user_count));
}
int32_t GX_connection_get_instance_users(GX_CONNECTION* connection,
                                         GX_INSTANCE_USER_A** user_list_addr,
                                         int32_t* user_count_addr) {
  if (!user_list_addr || !user_count_addr) return told_by(connection, GXE_NULL_POINTER);
  *user_list_addr = nullptr;
  GX_INSTANCE_USER* list = nullptr;
  const int32_t status = GX_connection_get_instance_usersW(connection, &list, user_count_addr);
  if (status || !list) return status;
  const std::unique_ptr<GX_INSTANCE_USER, FreeMemory> wide(list);
  return give_narrow_records(*user_count_addr, list, user_count_addr, user_list_addr, narrow_user);
}
void GX_instance_free_users(GX_INSTANCE_USER_A* user_list, int32_t user_count) {
  free_list(user_list, user_count);
}

int32_t GX_connection_get_instance_objectlocks(GX_CONNECTION* connection,
                                               GX_OBJECTLOCKINFO*** lock_list_addr,
                                               int32_t* lock_count_addr) {
  if (lock_count_addr) *lock_count_addr = 0;
  return TRACED(get_object_locks(connection, lock_list_addr, lock_count_addr), ADR(connection),
                ADR(lock_list_addr), ADR(lock_count_addr), OUT(lock_count_addr),
                OUT_EACH(*lock_list_addr, *lock_count_addr));
}
void GX_objectlock_free_list(int32_t count, GX_OBJECTLOCKINFO** objectlock_list) {
  TRACED(count > 0 ? std::free(objectlock_list) : void(), IN(count), ADR(objectlock_list));
}

int32_t GX_connection_get_instance_statusW(GX_CONNECTION* connection, GX_INSTANCE_STATUS* status) {
  return TRACED(get_status(connection, status), ADR(connection), ADR(status), OUT(status));
}
int32_t GX_connection_get_instance_status(GX_CONNECTION* connection, GX_INSTANCE_STATUS_A* status) {
  if (!status) return told_by(connection, GXE_NULL_POINTER);
  GX_INSTANCE_STATUS wide{};
  if (int32_t failure = GX_connection_get_instance_statusW(connection, &wide)) return failure;
  narrow_status(wide, status);
  return GXE_SUCCESS;
}

int32_t GX_connection_get_instance_list(GX_CONNECTION* handle, GX_INSTANCEINFO*** instance_list,
                                        int32_t* instance_count) {
  if (instance_count) *instance_count = 0;
  return TRACED(get_instances(handle, instance_list, instance_count), ADR(handle),
                ADR(instance_list), ADR(instance_count), OUT_EACH(*instance_list, *instance_count));
}
void GX_instance_free_instance_list(int32_t instance_count, GX_INSTANCEINFO** instance_list) {
  TRACED(instance_count > 0 ? std::free(instance_list) : void(), IN(instance_count),
         ADR(instance_list));
}

int32_t GX_instanceinfo_get_id(const GX_INSTANCEINFO* instance, int32_t* instance_id) {
  return TRACED(record::get(instance, &GX_INSTANCEINFO::instance_id, instance_id), IN(instance),
                OUT(instance_id));
}
int32_t GX_instanceinfo_get_type(const GX_INSTANCEINFO* instance, int32_t* instance_type) {
  return TRACED(get_type(instance, instance_type), IN(instance), OUT(instance_type));
}
int32_t GX_instanceinfo_get_nameW(const GX_INSTANCEINFO* instance, WChar* name) {
  return TRACED(record::get(instance, &GX_INSTANCEINFO::name, name), IN(instance), OUT(name));
}
int32_t GX_instanceinfo_get_name(const GX_INSTANCEINFO* instance, char* name) {
  if (!name) return GXE_NULL_POINTER;
  constexpr size_t kRoom = std::size(GX_INSTANCEINFO{}.name);
  WChar wide[kRoom];
  const int32_t status = GX_instanceinfo_get_nameW(instance, wide);
  return status ? status : put_narrow({name, kRoom}, view(wide));
}
int32_t GX_instanceinfo_get_creation_date(const GX_INSTANCEINFO* instance, GX_TM* date) {
  return TRACED(get_date(instance, date), IN(instance), OUT(date));
}

int32_t GXS_initialize_instanceinfo(GX_INSTANCEINFO* instance) {
  if (!instance) return GXE_BAD_INSTANCEINFO;
  record::set_tag(instance);
  return GXE_SUCCESS;
}
int32_t GXS_instance_info_ok(const GX_INSTANCEINFO* instance) {
  return record::check(instance);
}
