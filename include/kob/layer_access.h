/*
 * Locks on layers, and who may use them.
 *
 * In a SQLite store the locks hold among those who ask for them: an edit does not ask. A connection
 * has one lock on a layer, and a new one replaces it. It ends with its connection.
 */
#ifndef KOB_LAYER_ACCESS_H
#define KOB_LAYER_ACCESS_H

#include "kob/lock.h"
#include "kob/types.h"

enum { GX_READ_LOCK = 1, GX_WRITE_LOCK = 2 };

/* What functions without W give. */
typedef struct GX_LAYER_LOCKS_A {
  char username[133];
  int32_t lock_type;
  GX_ENVELOPE envelope;
} GX_LAYER_LOCKS_A;

/* The mode is GX_READ_LOCK or GX_WRITE_LOCK. */
GX_API int32_t GX_layer_lockW(GX_CONNECTION* handle, const WChar* table, const WChar* column,
                              int32_t lock_mode);
GX_API int32_t GX_layer_lock(GX_CONNECTION* handle, const char* table, const char* column,
                             int32_t lock_mode);
GX_API int32_t GX_layer_lock_areaW(GX_CONNECTION* handle, const WChar* table, const WChar* column,
                                   int32_t lock_mode, const GX_ENVELOPE* area);
GX_API int32_t GX_layer_lock_area(GX_CONNECTION* handle, const char* table, const char* column,
                                  int32_t lock_mode, const GX_ENVELOPE* area);
GX_API int32_t GX_layer_modify_lockW(GX_CONNECTION* handle, const WChar* table, const WChar* column,
                                     int32_t lock_mode, const GX_ENVELOPE* area);
GX_API int32_t GX_layer_modify_lock(GX_CONNECTION* handle, const char* table, const char* column,
                                    int32_t lock_mode, const GX_ENVELOPE* area);
GX_API int32_t GX_layer_free_lockW(GX_CONNECTION* handle, const WChar* table, const WChar* column);
GX_API int32_t GX_layer_free_lock(GX_CONNECTION* handle, const char* table, const char* column);
GX_API int32_t GX_connection_free_all_locks(GX_CONNECTION* handle);

/* Locks of everybody, null when there are none. They are given back as a whole. */
GX_API int32_t GX_layer_get_locksW(GX_CONNECTION* handle, const WChar* table, const WChar* column,
                                   int32_t* num_locks, GX_LAYER_LOCKS** locks);
GX_API int32_t GX_layer_get_locks(GX_CONNECTION* handle, const char* table, const char* column,
                                  int32_t* num_locks, GX_LAYER_LOCKS_A** locks);
GX_API void GX_layer_free_locksW(GX_LAYER_LOCKS* locks);
GX_API void GX_layer_free_locks(GX_LAYER_LOCKS_A* locks);

/* What a user may do with a layer. Without a column it is for the whole table. */
GX_API int32_t GX_layer_grant_accessW(GX_CONNECTION* handle, const WChar* table,
                                      const WChar* column, int32_t privilege, int32_t grant,
                                      const WChar* user);
GX_API int32_t GX_layer_grant_access(GX_CONNECTION* handle, const char* table, const char* column,
                                     int32_t privilege, int32_t grant, const char* user);
GX_API int32_t GX_layer_revoke_accessW(GX_CONNECTION* handle, const WChar* table,
                                       const WChar* column, int32_t privilege, const WChar* user);
GX_API int32_t GX_layer_revoke_access(GX_CONNECTION* handle, const char* table, const char* column,
                                      int32_t privilege, const char* user);

#endif
