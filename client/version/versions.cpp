// The versions of a database.
#include "base/protocol/lock_record.h"
#include "base/protocol/state_record.h"
#include "base/system/dbms.h"
#include "base/system/empty_list.h"
#include "base/system/names.h"
#include "base/system/narrow_list.h"
#include "base/system/record_tags.h"
#include "base/system/verify.h"
#include "client/connection/dbms_id.h"
#include "client/connection/no_server.h"
#include "client/stream/sql_question.h"
#include "client/trace/traced.h"
#include "client/version/lists.h"
#include "client/version/missing_name.h"
#include "client/version/state_ids.h"
#include "client/version/version_info.h"
#include "kob/connection_names.h"

namespace kob {
namespace {

constexpr size_t kLongestName = 193;

int32_t check_name(const WChar* name, int32_t too_long = GXE_INVALID_PARAMETER) {
  if (!name) return GXE_NULL_POINTER;
  return view(name).size() > kLongestName ? too_long : GXS_check_version_name(name);
}

auto sent_version(const GX_VERSIONINFO* version) {
  return sent([version](CHANLSYS* channel) { return CH_write_version(channel, version); });
}

// The record stays as it was until all of the answer has come.
auto received_version(GX_VERSIONINFO* version) {
  return received([version](CHANLSYS* channel) {
    GX_VERSIONINFO read{};
    if (int32_t status = CH_read_version(channel, &read)) return status;
    *version = read;
    record::set_tag(version);
    return GXE_SUCCESS;
  });
}

int32_t create(GX_CONNECTION* handle, Command command, const GX_VERSIONINFO* version,
               int16_t unique_name, GX_VERSIONINFO* result) {
  return request(handle, [&](Request& r) {
    if (int32_t status = GXS_version_info_ok(version)) return status;
    if (int32_t status = GXS_version_info_ok(result)) return status;
    if (int32_t status = explain_name(GXS_verify_version(version))) return status;
    if (int32_t status = check_range(r, {version->state_id})) return status;
    return r.call(command, sent_version(version), unique_name, received_version(result));
  });
}

int32_t alter(GX_CONNECTION* handle, const GX_VERSIONINFO* version) {
  return request(handle, [&](Request& r) {
    if (int32_t status = GXS_version_info_ok(version)) return status;
    if (int32_t status = explain_name(GXS_verify_version(version))) return status;
    if (int32_t status = check_range(r, {version->state_id})) return status;
    return r.call(Command::VersionAlter, sent_version(version));
  });
}

int32_t change_state(GX_CONNECTION* handle, Command command, const GX_VERSIONINFO* version,
                     int64_t id) {
  return request(handle, [&](Request& r) {
    if (int32_t status = GXS_version_info_ok(version)) return status;
    if (int32_t status = explain_name(GXS_verify_version(version))) return status;
    if (id < 0) return GXE_INVALID_STATE_ID;
    if (int32_t status = check_range(r, {version->state_id, id})) return status;
    return r.call(command, sent_version(version), sized(id, kWideStates));
  });
}

int32_t rename(GX_CONNECTION* handle, const WChar* old_name, const WChar* new_name) {
  return request(handle, [&](Request& r) {
    if (!old_name || !new_name) return GXE_NULL_POINTER;
    if (std::max(view(old_name).size(), view(new_name).size()) > kLongestName)
      return GXE_INVALID_VERSION_NAME;
    if (int32_t status = GXS_check_version_name(new_name)) return status;
    // Nobody could name the version then, not even to rename it back.
    if (!*new_name || view(new_name).ends_with(u'.')) return GXE_INVALID_VERSION_NAME;
    if (int32_t status = GXS_check_version_name(old_name)) return status;
    return r.call(Command::VersionRename, old_name, new_name);
  });
}

template <class... More>
int32_t call_with_name(GX_CONNECTION* handle, Command command, const WChar* name,
                       const More&... more) {
  return request(handle, [&](Request& r) {
    const int32_t status = check_name(name);
    return status ? status : r.call(command, name, more...);
  });
}

int32_t get_info(GX_CONNECTION* handle, const WChar* name, GX_VERSIONINFO* version) {
  return any_request(handle, [&](Request& r) {
    if (int32_t status = GXS_version_info_ok(version)) return status;
    if (name && !*name) return GXE_INVALID_PARAMETER;
    if (int32_t status = check_name(name)) return status;
    return r.driver() ? r.driver()->version_get_info(name, version)
                      : r.call(Command::VersionGet, name, received_version(version));
  });
}

int32_t get_info_by_id(GX_CONNECTION* handle, int32_t id, GX_VERSIONINFO* version) {
  return request(handle, [&](Request& r) {
    if (int32_t status = GXS_version_info_ok(version)) return status;
    if (id < 1) return GXE_INVALID_VERSION_ID;
    return r.call(Command::VersionGetById, id, received_version(version));
  });
}

int32_t get_list(GX_CONNECTION* handle, const WChar* where, GX_VERSIONINFO*** list,
                 int32_t* count) {
  constexpr RecordReader<GX_VERSIONINFO> kVersions{CH_read_version_list,
                                                   GXS_initialize_versioninfo};
  empty_list(count, list);
  return request(handle, [&](Request& r) {
    if (!list || !count) return GXE_NULL_POINTER;
    return get_records(r, kVersions, list, count, Command::VersionGetList, dynamic(where));
  });
}

// --- Locks ---

int32_t lock(GX_CONNECTION* handle, const WChar* name, int16_t mode) {
  return request(handle, [&](Request& r) {
    if (int32_t status = check_name(name)) return status;
    if (mode != GX_VERSION_SHARED_LOCK && mode != GX_VERSION_EXCLUSIVE_LOCK)
      return GXE_INVALID_PARAMETER;
    return r.call(Command::VersionLock, name, mode);
  });
}

int32_t get_locks(GX_CONNECTION* handle, const WChar* name, int32_t* count,
                  GX_VERSION_LOCK** locks) {
  empty_list(count, locks);
  return request(handle, [&](Request& r) {
    if (!name || !count || !locks) return GXE_NULL_POINTER;
    if (int32_t status = check_name(name)) return status;
    int32_t size = 0;
    if (int32_t status = r.call(Command::VersionGetLocks, name, out(&size))) return status;
    if (size < 1) return GXE_SUCCESS;
    std::unique_ptr<GX_VERSION_LOCK, FreeMemory> list(
        static_cast<GX_VERSION_LOCK*>(std::calloc(size, sizeof(GX_VERSION_LOCK))));
    if (!list)
      return skip_records<GX_VERSION_LOCK>(r.channel()) ? GXE_NETWORK_IO : GXE_OUT_OF_MEMORY;
    int32_t got = size;
    const int32_t status = CH_read_gx_version_lock_list(r.channel(), list.get(), &got);
    if (status == kNoMemory) return GXE_OUT_OF_MEMORY;
    if (status || got != size) return GXE_NETWORK_IO;
    *locks = list.release();
    *count = size;
    return GXE_SUCCESS;
  });
}

int32_t get_narrow_locks(GX_CONNECTION* handle, const WChar* name, int32_t* count,
                         GX_VERSION_LOCK_A** locks) {
  if (!count || !locks) return told_by(handle, GXE_NULL_POINTER);
  GX_VERSION_LOCK* wide = nullptr;
  if (int32_t status = GX_version_get_locksW(handle, name, count, &wide)) return status;
  const std::unique_ptr<GX_VERSION_LOCK, FreeMemory> owner(wide);
  return give_narrow_records(*count, wide, count, locks,
                             [](const GX_VERSION_LOCK& from, GX_VERSION_LOCK_A* lock) {
                               lock->lock_type = from.lock_type;
                               return put_narrow_part(lock->username, view(from.username));
                             });
}

// --- The current version ---

// In SQL Server's brackets, which change nothing where they aren't needed.
Text bracketed(const WChar* name) {
  NamePart part(view(name));
  part.is_exact = true;
  return as_identifier(part, kSqlServer);
}

// The statement that calls the engine's procedure; empty where there is none.
Text current_version_sql(int32_t dbms, const WChar* administrator, const WChar* version) {
  const Text name = as_literal(view(version), dbms == kPostgresql ? dbms : 0),
             schema = as_identifier(NamePart(view(administrator)), dbms);
  switch (dbms) {
    case kOracle:
      return u"DECLARE PRAGMA AUTONOMOUS_TRANSACTION; BEGIN " + schema +
             u".version_util.set_current_version(N" + name + u"); END;";
    case kInformix:
      return u"EXECUTE FUNCTION KOB.set_current_version(" + name + u")";
    case kSqlServer:
      return u"EXECUTE " + bracketed(administrator) + u".set_current_version @version_name = N" +
             name;
    case kDb2:
      return u"SELECT * FROM TABLE(" + schema + u".SET_CURRENT_VERSION(" + name + u")) AS v";
    case kPostgresql:
      return u"SELECT KOB.kob_set_current_version(" + name + u")";
    default:
      return {};
  }
}

// What the procedure gives where it answers with a row. Two kinds of databases can't have codes of
// their own below -20000, and count from there.
int32_t read_outcome(GX_STREAM* stream, int32_t dbms) {
  int32_t code = 0;
  if (int32_t status = GX_stream_fetch(stream)) return status;
  if (int32_t status = GX_stream_get_integer(stream, 1, &code)) return status;
  if (code && dbms != kPostgresql) code += 20000;
  if (code == GXE_VERSION_NOT_FOUND) return code;
  return code ? GXE_DBMS_ERROR : GXE_SUCCESS;
}

int32_t set_current(GX_CONNECTION* handle, const WChar* version) {
  return request(handle, [&](Request& r) {
    if (!version) return GXE_NULL_POINTER;
    if (view(version).size() > kLongestName) return GXE_INVALID_PARAMETER;
    int32_t dbms = 0;
    if (int32_t status = GXS_get_dbms_id(handle, &dbms)) return status;
    WChar administrator[130] = {};
    if (int32_t status = GX_connection_get_kobdba_nameW(handle, administrator)) return status;
    const Text sql = current_version_sql(dbms, administrator, version);
    if (sql.empty()) return GXE_DBMS_UNSUPPORTED;
    OwnStream stream;
    int32_t status = run_question(handle, sql.c_str(), &stream);
    const bool gives_row = dbms == kInformix || dbms == kDb2 || dbms == kPostgresql;
    if (!status && gives_row) status = read_outcome(stream.get(), dbms);
    if (status && status != GXE_VERSION_NOT_FOUND) keep_error(r, stream.get());
    return status;
  });
}

// Functions without W.
template <class Call, class... Names>
int32_t call_with_versions(GX_CONNECTION* handle, uint32_t kinds, int32_t too_long,
                           Call&& wide_twin, Names... names) {
  if (int32_t status = check_handle(handle, kinds)) return status;
  if ((!names || ...)) return told_by(handle, GXE_NULL_POINTER);
  return call_wide(wide_twin, NarrowText{names, kLongestName, too_long}...);
}
template <class Call>
int32_t call_with_name(GX_CONNECTION* handle, const char* name, Call&& wide_twin) {
  return call_with_versions(handle, kWithServer, GXE_INVALID_PARAMETER, wide_twin, name);
}

}  // namespace
}  // namespace kob

using namespace kob;

#define CREATE(name, command)                                                                \
  int32_t GX_version_##name(GX_CONNECTION* handle, const GX_VERSIONINFO* version,            \
                            int16_t unique_name, GX_VERSIONINFO* result_version) {           \
    return TRACED_AS("GX_version_" #name,                                                    \
                     create(handle, Command::command, version, unique_name, result_version), \
                     ADR(handle), IN(version), IN(unique_name), ADR(result_version),         \
                     OUT(result_version));                                                   \
  }
CREATE(create, VersionCreate)
CREATE(create_in_trans, VersionCreateInTrans)

int32_t GX_version_alter(GX_CONNECTION* handle, const GX_VERSIONINFO* version) {
  return TRACED(alter(handle, version), ADR(handle), IN(version));
}

#define CHANGE_STATE(name, command)                                                              \
  int32_t GX_version_##name##64(GX_CONNECTION * handle, const GX_VERSIONINFO* version,           \
                                int64_t new_state_id) {                                          \
    return TRACED_AS("GX_version_" #name,                                                        \
                     change_state(handle, Command::command, version, new_state_id), ADR(handle), \
                     IN(version), IN(new_state_id));                                             \
  }                                                                                              \
  int32_t GX_version_##name(GX_CONNECTION* handle, const GX_VERSIONINFO* version,                \
                            int32_t new_state_id) {                                              \
    return GX_version_##name##64(handle, version, new_state_id);                                 \
  }
CHANGE_STATE(change_state, VersionChangeState)
CHANGE_STATE(change_state_in_trans, VersionChangeStateInTrans)

int32_t GX_version_deleteW(GX_CONNECTION* handle, const WChar* version) {
  return TRACED(call_with_name(handle, Command::VersionDelete, version), ADR(handle), IN(version));
}
int32_t GX_version_delete(GX_CONNECTION* handle, const char* version) {
  return call_with_name(handle, version,
                        [&](auto name) { return GX_version_deleteW(handle, name); });
}
int32_t GX_version_renameW(GX_CONNECTION* handle, const WChar* old_name, const WChar* new_name) {
  return TRACED(rename(handle, old_name, new_name), ADR(handle), IN(old_name), IN(new_name));
}
int32_t GX_version_rename(GX_CONNECTION* handle, const char* old_name, const char* new_name) {
  return call_with_versions(
      handle, kWithServer, GXE_INVALID_VERSION_NAME,
      [&](auto from, auto to) { return GX_version_renameW(handle, from, to); }, old_name, new_name);
}

int32_t GX_version_get_infoW(GX_CONNECTION* handle, const WChar* name, GX_VERSIONINFO* version) {
  return TRACED(get_info(handle, name, version), ADR(handle), IN(name), ADR(version), OUT(version));
}
int32_t GX_version_get_info(GX_CONNECTION* handle, const char* name, GX_VERSIONINFO* version) {
  return call_with_versions(
      handle, kAnyConnection, GXE_INVALID_PARAMETER,
      [&](auto wide) { return GX_version_get_infoW(handle, wide, version); }, name);
}
int32_t GX_version_get_info_by_id(GX_CONNECTION* handle, int32_t id, GX_VERSIONINFO* version) {
  return TRACED(get_info_by_id(handle, id, version), ADR(handle), IN(id), ADR(version),
                OUT(version));
}
int32_t GX_version_get_info_listW(GX_CONNECTION* handle, const WChar* where_clause,
                                  GX_VERSIONINFO*** version_list, int32_t* count) {
  return TRACED(get_list(handle, where_clause, version_list, count), ADR(handle), IN(where_clause),
                ADR(version_list), ADR(count), OUT(count), OUT_EACH(*version_list, *count));
}
int32_t GX_version_get_info_list(GX_CONNECTION* handle, const char* where_clause,
                                 GX_VERSIONINFO*** version_list, int32_t* count) {
  empty_list(count, version_list);
  if (int32_t status = check_handle(handle)) return status;
  return call_wide(GX_version_get_info_listW, handle, NarrowText{where_clause}, version_list,
                   count);
}
void GX_version_free_info_list(int32_t count, GX_VERSIONINFO** version_list) {
  TRACED(free_records(count, version_list), IN(count), ADR(version_list));
}

int32_t GX_version_lockW(GX_CONNECTION* handle, const WChar* version, int16_t lock_mode) {
  return TRACED(lock(handle, version, lock_mode), ADR(handle), IN(version), IN(lock_mode));
}
int32_t GX_version_lock(GX_CONNECTION* handle, const char* version, int16_t lock_mode) {
  return call_with_name(handle, version,
                        [&](auto name) { return GX_version_lockW(handle, name, lock_mode); });
}
int32_t GX_version_free_lockW(GX_CONNECTION* handle, const WChar* version) {
  return TRACED(call_with_name(handle, Command::VersionUnlock, version), ADR(handle), IN(version));
}
int32_t GX_version_free_lock(GX_CONNECTION* handle, const char* version) {
  return call_with_name(handle, version,
                        [&](auto name) { return GX_version_free_lockW(handle, name); });
}
int32_t GX_version_get_locksW(GX_CONNECTION* handle, const WChar* version, int32_t* num_locks,
                              GX_VERSION_LOCK** locks) {
  return TRACED(get_locks(handle, version, num_locks, locks), ADR(handle), IN(version),
                ADR(num_locks), ADR(locks), OUT(num_locks), trace::after([&] {
                  for (int32_t i = 0; i < *num_locks; ++i)
                    GXS_apitrace_version_lock(trace::element_name("locks", i).c_str(), *locks + i,
                                              trace::kOutput);
                }));
}
int32_t GX_version_get_locks(GX_CONNECTION* handle, const char* version, int32_t* num_locks,
                             GX_VERSION_LOCK_A** locks) {
  empty_list(num_locks, locks);
  return call_with_name(
      handle, version, [&](auto name) { return get_narrow_locks(handle, name, num_locks, locks); });
}
void GX_version_free_locksW(GX_VERSION_LOCK* lock_list, int32_t lock_count) {
  TRACED(lock_count >= 0 ? std::free(lock_list) : void(), ADR(lock_list), IN(lock_count));
}
void GX_version_free_locks(GX_VERSION_LOCK_A* lock_list, int32_t lock_count) {
  if (lock_count >= 0) std::free(lock_list);
}

int32_t GX_version_set_current_versionW(GX_CONNECTION* handle, const WChar* version_name) {
  return TRACED(set_current(handle, version_name), ADR(handle), IN(version_name));
}
int32_t GX_version_set_current_version(GX_CONNECTION* handle, const char* version_name) {
  return call_wide(GX_version_set_current_versionW, handle, NarrowText{version_name, kLongestName});
}
