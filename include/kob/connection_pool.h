/*
 * The pool of the process: connections that wait to be used again, since opening one takes long. An
 * application parks one with GX_connection_release_to_pool in place of freeing it. A later
 * GX_connection_create with the same texts gets it, and GX_connection_acquire_from_pool gives the
 * parked handle a connection again. Whoever gets one finds it as a new one: what the user before
 * him has set, locked or left in an open transaction is gone, and so are his streams.
 * `max_connections` counts all, in use or not: one more ends the one that has waited longest, and is
 * GXE_POOL_FULL when all are in use.
 *
 * Connections to SQLite are never pooled. To park one is GXE_BAD_CONNECTION: it stays open, and is
 * to be freed with GX_connection_free.
 *
 * There is a pool from the start when KOB_CONNPOOL_MAXCONNS is set (KOB_CONNPOOL_IDLETIME: seconds,
 * 300 when unset). All functions but the first give GXE_POOL_NOT_FOUND without one.
 */
#ifndef KOB_CONNECTION_POOL_H
#define KOB_CONNECTION_POOL_H

#include "kob/connection.h"

GX_API int32_t GX_connpool_enable(int32_t idle_timeout, int32_t max_connections);
GX_API int32_t GX_connpool_disable(void); /* connections in use stay open */
/* Ends what has waited for longer than the idle timeout. */
GX_API int32_t GX_connpool_purge_idle(void);

/* The handle then holds no connection; it may be freed or given one again. */
GX_API int32_t GX_connection_release_to_pool(GX_CONNECTION* handle);
GX_API int32_t GX_connection_acquire_from_pool(GX_CONNECTION* handle);

typedef struct GX_CONNPOOLINFO {
  char tag[4]; /* "CpI" once it is filled */
  int32_t idle_timeout, max_connections;
  int32_t num_connections, num_added, num_removed, num_acquired, num_released;
  int32_t num_active, num_idle;
} GX_CONNPOOLINFO;
GX_RECORD_SIZE(GX_CONNPOOLINFO, 40);

GX_API int32_t GX_connpoolinfo_create(GX_CONNPOOLINFO** info);
GX_API void GX_connpoolinfo_free(GX_CONNPOOLINFO* info);
GX_API int32_t GX_connpool_get_info(GX_CONNPOOLINFO* info);
/* GXE_BAD_CONNPOOLINFO for a record that GX_connpool_get_info has not filled. */
GX_API int32_t GX_connpoolinfo_get_idle_timeout(const GX_CONNPOOLINFO* info, int32_t* idle_timeout);
GX_API int32_t GX_connpoolinfo_get_max_connections(const GX_CONNPOOLINFO* info,
                                                   int32_t* max_connections);
GX_API int32_t GX_connpoolinfo_get_num_connections(const GX_CONNPOOLINFO* info,
                                                   int32_t* num_connections);
GX_API int32_t GX_connpoolinfo_get_num_added_connections(const GX_CONNPOOLINFO* info,
                                                         int32_t* num_added);
GX_API int32_t GX_connpoolinfo_get_num_removed_connections(const GX_CONNPOOLINFO* info,
                                                           int32_t* num_removed);
GX_API int32_t GX_connpoolinfo_get_num_acquired_connections(const GX_CONNPOOLINFO* info,
                                                            int32_t* num_acquired);
GX_API int32_t GX_connpoolinfo_get_num_released_connections(const GX_CONNPOOLINFO* info,
                                                            int32_t* num_released);
GX_API int32_t GX_connpoolinfo_get_num_active_connections(const GX_CONNPOOLINFO* info,
                                                          int32_t* num_active);
GX_API int32_t GX_connpoolinfo_get_num_idle_connections(const GX_CONNPOOLINFO* info,
                                                        int32_t* num_idle);

#endif
