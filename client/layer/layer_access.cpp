// Locks on layers and areas of them, and who may use a layer.
#include "kob/layer_access.h"

#include <cmath>

#include "base/protocol/lock_record.h"
#include "base/system/empty_list.h"
#include "base/system/narrow_list.h"
#include "base/system/record_tags.h"
#include "base/system/wide_string.h"
#include "client/connection/record_list.h"
#include "client/layer/name_checks.h"
#include "client/stream/input_shape.h"
#include "client/trace/traced.h"
#include "kob/connection_names.h"

namespace kob {
namespace {

constexpr GX_ENVELOPE kEmpty = {9.999e35, 9.999e35, -9.999e35, -9.999e35};

int32_t check_mode(int32_t mode) {
  return mode == GX_READ_LOCK || mode == GX_WRITE_LOCK ? GXE_SUCCESS : GXE_INVALID_LOCK_MODE;
}

template <class... Parts>
int32_t with_layer(GX_CONNECTION* handle, Command command, const WChar* table, const WChar* column,
                   const Parts&... parts) {
  return request(handle, [&](Request& r) {
    const int32_t status = check_names(r, table, column);
    return status ? status : r.call(command, table, column, parts...);
  });
}

int32_t lock(GX_CONNECTION* handle, const WChar* table, const WChar* column, int32_t mode) {
  return request(handle, [&](Request& r) {
    int32_t status = check_names(r, table, column);
    if (!status) status = check_mode(mode);
    return status ? status : r.call(Command::LockFeatureType, table, column, mode);
  });
}

int32_t lock_area(GX_CONNECTION* handle, Command command, const WChar* table, const WChar* column,
                  int32_t mode, const GX_ENVELOPE* area) {
  return request(handle, [&](Request& r) {
    const bool is_new = command == Command::LockFeatureTypeArea;
    if (int32_t status = check_names(r, table, column)) return status;
    if (is_new && !area) return GXE_NULL_POINTER;
    if (int32_t status = check_mode(mode)) return status;
    const GX_ENVELOPE e = area ? *area : kEmpty;
    // What is not a number would be stored as 0.
    if (is_new || std::isunordered(e.minx, e.maxx) || std::isunordered(e.miny, e.maxy))
      if (int32_t status = GXS_validate_envelope(&e)) return status;
    return r.call(command, table, column, mode, e.minx, e.miny, e.maxx, e.maxy);
  });
}

int32_t free_all(GX_CONNECTION* handle) {
  return request(handle, [&](Request& r) {
    return CH_check_kob30_protocol(r.channel()) ? r.send(Command::FreeAllLocks)
                                                : r.call(Command::FreeAllLocks);
  });
}

int32_t get_locks(GX_CONNECTION* handle, const WChar* table, const WChar* column, int32_t* count,
                  GX_LAYER_LOCKS** locks) {
  empty_list(count, locks);
  return request(handle, [&](Request& r) {
    if (!count || !locks) return GXE_NULL_POINTER;
    if (int32_t status = check_names(r, table, column)) return status;
    int32_t found = 0;
    if (int32_t status = r.call(Command::GetLayerLocks, table, column, out(&found))) return status;
    if (found < 1) return GXE_SUCCESS;
    std::unique_ptr<GX_LAYER_LOCKS, FreeMemory> list(
        static_cast<GX_LAYER_LOCKS*>(std::calloc(found, sizeof(GX_LAYER_LOCKS))));
    if (!list) return r.lose(GXE_OUT_OF_MEMORY);  // what nobody can take ends with the channel
    int32_t got = found;
    if (CH_read_gx_layer_locks_list(r.channel(), list.get(), &got) || got != found) return r.lose();
    *locks = list.release();
    *count = found;
    return GXE_SUCCESS;
  });
}

int32_t get_locks(GX_CONNECTION* handle, const char* table, const char* column, int32_t* count,
                  GX_LAYER_LOCKS_A** locks) {
  GX_LAYER_LOCKS* wide = nullptr;
  if (!locks) return told_by(handle, GXE_NULL_POINTER);
  if (int32_t status = call_with_names(
          handle, [&](auto t, auto c) { return GX_layer_get_locksW(handle, t, c, count, &wide); },
          table, column))
    return status;
  const std::unique_ptr<GX_LAYER_LOCKS, FreeMemory> owner(wide);
  return give_narrow_records(*count, wide, count, locks,
                             [](const GX_LAYER_LOCKS& from, GX_LAYER_LOCKS_A* lock) {
                               lock->lock_type = from.lock_type;
                               lock->envelope = from.envelope;
                               return put_narrow_part(lock->username, view(from.username));
                             });
}

// --- Privileges ---

constexpr int32_t kTablesAlone = 94000;  // from here on a privilege may be for the table

template <class Text>
int32_t check_grant(const Request& r, const Text* table, const Text* column, const Text* user) {
  const bool needs_column = r.needs(kTablesAlone);
  if (!table || (needs_column && !column)) return GXE_NULL_POINTER;
  if (!*table || (needs_column && !*column)) return GXE_INVALID_PARAMETER;
  if (!user) return GXE_NULL_POINTER;
  return *user ? GXE_SUCCESS : GXE_BAD_LOGIN_USER;
}

int32_t check_grant_texts(const Request& r, const WChar* table, const WChar** column,
                          const WChar* user) {
  if (int32_t status = check_grant(r, table, *column, user)) return status;
  if (!*column) *column = u" ";
  if (view(table).size() > kMaxTableName || view(*column).size() > 128 || view(user).size() > 128)
    return GXE_INVALID_PARAMETER;
  if (int32_t status = GXS_verify_table_name_length(table)) return status;
  return GXS_verify_column_name_length(*column, r.connection().column_names.allowed);
}

int32_t grant(GX_CONNECTION* handle, const WChar* table, const WChar* column, int32_t privilege,
              int32_t can_grant, const WChar* user) {
  return request(handle, [&](Request& r) {
    const int32_t status = check_grant_texts(r, table, &column, user);
    return status ? status
                  : r.call(Command::LayerGrantAccess, table, column, privilege, can_grant, user);
  });
}

// The administrator needs his rights on every table with versions.
int32_t check_revoke(GX_CONNECTION* handle, const WChar* table, const WChar* user) {
  constexpr int64_t kNamesKeepTheirCase = 0x10;
  int32_t dbms = 0;
  int64_t properties = 0;
  WChar administrator[420] = {};
  if (int32_t status = GX_connection_get_dbms_info(handle, &dbms, &properties)) return status;
  if (int32_t status = GX_connection_get_kobdba_nameW(handle, administrator)) return status;
  const bool is_he = properties & kNamesKeepTheirCase ? view(user) == view(administrator)
                                                      : GXS_wstrcasecmp(user, administrator) == 0;
  if (!is_he) return GXE_SUCCESS;
  GX_REGINFO table_info{};
  record::set_tag(&table_info);
  const bool is_registered = !GX_registration_get_infoW(handle, table, &table_info);
  return is_registered && GX_reginfo_is_multiversion(&table_info) ? GXE_INVALID_GRANT : GXE_SUCCESS;
}

int32_t revoke(GX_CONNECTION* handle, const WChar* table, const WChar* column, int32_t privilege,
               const WChar* user) {
  return request(handle, [&](Request& r) {
    if (int32_t status = check_grant_texts(r, table, &column, user)) return status;
    if (int32_t status = check_revoke(handle, table, user)) return status;
    return r.call(Command::LayerRevokeAccess, table, column, privilege, user);
  });
}

template <class Call>
int32_t with_user(GX_CONNECTION* handle, const char* table, const char* column, const char* user,
                  Call&& wide_twin) {
  if (int32_t status =
          request(handle, [&](Request& r) { return check_grant(r, table, column, user); }))
    return status;
  return call_wide(wide_twin, NarrowText{table}, NarrowText{column}, NarrowText{user});
}

}  // namespace
}  // namespace kob

using namespace kob;

int32_t GX_layer_lockW(GX_CONNECTION* handle, const WChar* table, const WChar* column,
                       int32_t lock_mode) {
  return TRACED(lock(handle, table, column, lock_mode), ADR(handle), IN(table), IN(column),
                IN(lock_mode));
}
int32_t GX_layer_lock(GX_CONNECTION* handle, const char* table, const char* column,
                      int32_t lock_mode) {
  return call_with_names(
      handle, [&](auto t, auto c) { return GX_layer_lockW(handle, t, c, lock_mode); }, table,
      column);
}
int32_t GX_layer_lock_areaW(GX_CONNECTION* handle, const WChar* table, const WChar* column,
                            int32_t lock_mode, const GX_ENVELOPE* area) {
  return TRACED(lock_area(handle, Command::LockFeatureTypeArea, table, column, lock_mode, area),
                ADR(handle), IN(table), IN(column), IN(lock_mode), IN(area));
}
int32_t GX_layer_lock_area(GX_CONNECTION* handle, const char* table, const char* column,
                           int32_t lock_mode, const GX_ENVELOPE* area) {
  return call_with_names(
      handle, [&](auto t, auto c) { return GX_layer_lock_areaW(handle, t, c, lock_mode, area); },
      table, column);
}
int32_t GX_layer_modify_lockW(GX_CONNECTION* handle, const WChar* table, const WChar* column,
                              int32_t lock_mode, const GX_ENVELOPE* area) {
  return TRACED(lock_area(handle, Command::ModifyAreaLock, table, column, lock_mode, area),
                ADR(handle), IN(table), IN(column), IN(lock_mode), IN(area));
}
int32_t GX_layer_modify_lock(GX_CONNECTION* handle, const char* table, const char* column,
                             int32_t lock_mode, const GX_ENVELOPE* area) {
  return call_with_names(
      handle, [&](auto t, auto c) { return GX_layer_modify_lockW(handle, t, c, lock_mode, area); },
      table, column);
}
int32_t GX_layer_free_lockW(GX_CONNECTION* handle, const WChar* table, const WChar* column) {
  return TRACED(with_layer(handle, Command::FreeLock, table, column), ADR(handle), IN(table),
                IN(column));
}
int32_t GX_layer_free_lock(GX_CONNECTION* handle, const char* table, const char* column) {
  return call_with_names(
      handle, [&](auto t, auto c) { return GX_layer_free_lockW(handle, t, c); }, table, column);
}
int32_t GX_connection_free_all_locks(GX_CONNECTION* handle) {
  return TRACED(free_all(handle), ADR(handle));
}

int32_t GX_layer_get_locksW(GX_CONNECTION* handle, const WChar* table, const WChar* column,
                            int32_t* num_locks, GX_LAYER_LOCKS** locks) {
  return TRACED(get_locks(handle, table, column, num_locks, locks), ADR(handle), IN(table),
                IN(column), OUT(num_locks), trace::after([&] {
                  trace::write_each("locks", *locks, *num_locks, trace::kOutput);
                }));
}
int32_t GX_layer_get_locks(GX_CONNECTION* handle, const char* table, const char* column,
                           int32_t* num_locks, GX_LAYER_LOCKS_A** locks) {
  empty_list(num_locks, locks);
  return get_locks(handle, table, column, num_locks, locks);
}
void GX_layer_free_locksW(GX_LAYER_LOCKS* locks) {
  TRACED(std::free(locks), ADR(locks));
}
void GX_layer_free_locks(GX_LAYER_LOCKS_A* locks) {
  TRACED(std::free(locks), OPAQUE("GX_LAYER_LOCKS", locks));
}

int32_t GX_layer_grant_accessW(GX_CONNECTION* handle, const WChar* table, const WChar* column,
                               int32_t privilege, int32_t grant, const WChar* user) {
  return TRACED(kob::grant(handle, table, column, privilege, grant, user), ADR(handle), IN(table),
                IN(column), IN(privilege), IN(grant), IN(user));
}
int32_t GX_layer_grant_access(GX_CONNECTION* handle, const char* table, const char* column,
                              int32_t privilege, int32_t grant, const char* user) {
  return with_user(handle, table, column, user, [&](auto t, auto c, auto u) {
    return GX_layer_grant_accessW(handle, t, c, privilege, grant, u);
  });
}
int32_t GX_layer_revoke_accessW(GX_CONNECTION* handle, const WChar* table, const WChar* column,
                                int32_t privilege, const WChar* user) {
  return TRACED(revoke(handle, table, column, privilege, user), ADR(handle), IN(table), IN(column),
                IN(privilege), IN(user));
}
int32_t GX_layer_revoke_access(GX_CONNECTION* handle, const char* table, const char* column,
                               int32_t privilege, const char* user) {
  return with_user(handle, table, column, user, [&](auto t, auto c, auto u) {
    return GX_layer_revoke_accessW(handle, t, c, privilege, u);
  });
}
