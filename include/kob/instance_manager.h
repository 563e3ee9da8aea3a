/*
 * Instances by the name of their server, as older applications ask for them. There is no server
 * manager that could answer: past the checks of their arguments all give GXE_UNSUPPORTED. Ask
 * through a connection (instance.h).
 */
#ifndef KOB_INSTANCE_MANAGER_H
#define KOB_INSTANCE_MANAGER_H

#include "kob/instance.h"

#define GX_MANAGER_LIST(function, Record, RecordA, list, count)                         \
  GX_API int32_t function##W(const WChar* server, const WChar* instance, Record** list, \
                             int32_t* count);                                           \
  GX_API int32_t function(const char* server, const char* instance, RecordA** list, int32_t* count)

GX_MANAGER_LIST(GX_instance_get_instance_list, GX_INSTANCEINFO*, GX_INSTANCEINFO*, instance_list,
                instance_count);
GX_MANAGER_LIST(GX_instance_get_locks, GX_INSTANCE_LOCK, GX_INSTANCE_LOCK, lock_list_addr,
                lock_count_addr);
GX_MANAGER_LIST(GX_instance_get_objectlocks, GX_OBJECTLOCKINFO*, GX_OBJECTLOCKINFO*, lock_list_addr,
                lock_count_addr);
GX_MANAGER_LIST(GX_instance_get_state_locks, GX_INSTANCE_STATE_LOCK, GX_INSTANCE_STATE_LOCK,
                lock_list_addr, lock_count_addr);
GX_MANAGER_LIST(GX_instance_get_statistics, GX_INSTANCE_STATS, GX_INSTANCE_STATS, stats_list_addr,
                stats_count_addr);
GX_MANAGER_LIST(GX_instance_get_table_locks, GX_INSTANCE_TABLE_LOCK, GX_INSTANCE_TABLE_LOCK,
                lock_list_addr, lock_count_addr);
GX_MANAGER_LIST(GX_instance_get_users, GX_INSTANCE_USER, GX_INSTANCE_USER_A, user_list_addr,
                user_count_addr);
GX_MANAGER_LIST(GX_instance_get_variables, WChar*, char*, variables, var_count_addr);
GX_MANAGER_LIST(GX_instance_get_version_locks, GX_INSTANCE_VERSION_LOCK, GX_INSTANCE_VERSION_LOCK,
                lock_list_addr, lock_count_addr);

#undef GX_MANAGER_LIST

GX_API int32_t GX_instance_controlW(const WChar* server, const WChar* instance,
                                    const WChar* password, int32_t option, int32_t pid);
GX_API int32_t GX_instance_control(const char* server, const char* instance, const char* password,
                                   int32_t option, int32_t pid);
GX_API int32_t GX_instance_startW(const WChar* kobhome, const WChar* password);
GX_API int32_t GX_instance_start(const char* kobhome, const char* password);

/* An array of texts, each from malloc, which may end early with a null. */
GX_API void GX_instance_free_variablesW(WChar** variables, int32_t var_count);
GX_API void GX_instance_free_variables(char** variables, int32_t var_count);

#endif
