// The functions of include/kob/instance_manager.h.
#include "kob/instance_manager.h"

#include <cstdlib>
#include <cstring>

#include "base/system/text.h"
#include "client/trace/traced.h"

using namespace kob;

namespace {

constexpr size_t kMaxText = 1023, kMaxHome = 511, kMaxPassword = 255;

int32_t refuse(int32_t* count) {
  if (count) *count = 0;
  return GXE_UNSUPPORTED;
}

bool is_longer(const char* text, size_t limit) {
  return text && strnlen(text, limit + 1) > limit;
}
int32_t check(const char* server, const char* instance) {
  if (!server) return GXE_NULL_POINTER;
  return is_longer(server, kMaxText) || is_longer(instance, kMaxText) ? GXE_INVALID_PARAMETER
                                                                      : GXE_SUCCESS;
}
int32_t refuse_list(const char* server, const char* instance, const void* list, int32_t* count) {
  if (!list || !count) return GXE_NULL_POINTER;
  const int32_t status = check(server, instance);
  return status ? status : refuse(count);
}

int32_t refuse_start(const WChar* home, const WChar* password) {
  if (!password) return GXE_NULL_POINTER;
  return view(home).size() > kMaxHome || view(password).size() > kMaxPassword
             ? GXE_INVALID_PARAMETER
             : GXE_UNSUPPORTED;
}

template <class Unit>
void free_variables(Unit** variables, int32_t count) {
  if (!variables || count < 0) return;
  for (int32_t i = 0; i < count && variables[i]; ++i) std::free(variables[i]);
  std::free(variables);
}

}  // namespace

#define LIST(function, Record, RecordA, list, count)                                               \
  int32_t function##W(const WChar* server, const WChar* instance, Record** list, int32_t* count) { \
    return TRACED_AS(#function, refuse(count), IN(server), IN(instance), ADR(list), ADR(count),    \
                     OUT(count));                                                                  \
  }                                                                                                \
  int32_t function(const char* server, const char* instance, RecordA** list, int32_t* count) {     \
    return refuse_list(server, instance, list, count);                                             \
  }

LIST(GX_instance_get_instance_list, GX_INSTANCEINFO*, GX_INSTANCEINFO*, instance_list,
     instance_count)
LIST(GX_instance_get_locks, GX_INSTANCE_LOCK, GX_INSTANCE_LOCK, lock_list_addr, lock_count_addr)
LIST(GX_instance_get_objectlocks, GX_OBJECTLOCKINFO*, GX_OBJECTLOCKINFO*, lock_list_addr,
     lock_count_addr)
LIST(GX_instance_get_state_locks, GX_INSTANCE_STATE_LOCK, GX_INSTANCE_STATE_LOCK, lock_list_addr,
     lock_count_addr)
LIST(GX_instance_get_statistics, GX_INSTANCE_STATS, GX_INSTANCE_STATS, stats_list_addr,
     stats_count_addr)
LIST(GX_instance_get_table_locks, GX_INSTANCE_TABLE_LOCK, GX_INSTANCE_TABLE_LOCK, lock_list_addr,
     lock_count_addr)
LIST(GX_instance_get_users, GX_INSTANCE_USER, GX_INSTANCE_USER_A, user_list_addr, user_count_addr)
LIST(GX_instance_get_variables, WChar*, char*, variables, var_count_addr)
LIST(GX_instance_get_version_locks, GX_INSTANCE_VERSION_LOCK, GX_INSTANCE_VERSION_LOCK,
     lock_list_addr, lock_count_addr)

// No file shows the password.
int32_t GX_instance_controlW(const WChar* server, const WChar* instance,
                             [[maybe_unused]] const WChar* password, int32_t option, int32_t pid) {
  const WChar* hidden = u"*******";
  return TRACED(refuse(nullptr), IN(server), IN(instance), IN(hidden).as("password"), IN(option),
                IN(pid));
}
int32_t GX_instance_control(const char* server, const char* instance, const char* password,
                            [[maybe_unused]] int32_t option, [[maybe_unused]] int32_t pid) {
  if (!password) return GXE_NULL_POINTER;
  if (int32_t status = check(server, instance)) return status;
  return is_longer(password, kMaxPassword) ? GXE_INVALID_PARAMETER : GXE_UNSUPPORTED;
}

int32_t GX_instance_startW(const WChar* kobhome, const WChar* password) {
  const WChar* hidden = u"*******";
  return TRACED(refuse_start(kobhome, password), IN(kobhome), IN(hidden).as("password"));
}
int32_t GX_instance_start(const char* kobhome, const char* password) {
  if (!password) return GXE_NULL_POINTER;
  if (is_longer(password, kMaxPassword)) return GXE_INVALID_PARAMETER;
  // There is no second copy of the password to be wiped.
  return call_wide([](const WChar* home) { return refuse_start(home, u""); }, NarrowText{kobhome});
}

void GX_instance_free_variablesW(WChar** variables, int32_t var_count) {
  TRACED(free_variables(variables, var_count), OPAQUE("STRING", variables), IN(var_count));
}
void GX_instance_free_variables(char** variables, int32_t var_count) {
  free_variables(variables, var_count);
}
