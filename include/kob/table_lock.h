/*
 * Locks on tables and on their rows, by which editors agree who changes what.
 *
 * They hold among those who ask for them: an edit does not ask. A lock lasts until it is freed, or
 * its connection or the table ends, whatever name that gets, and also when a transaction is rolled
 * back. Two connections are two owners, of the same user, too.
 *
 *   int64_t mine[] = {12, 15}, taken = 0;
 *   if (GX_table_add_rowlocks64(store, "parcels", 2, mine, 0, &taken) == GXE_LOCK_CONFLICT)
 *     printf("somebody else works on %lld\n", (long long)taken);
 *
 * Lists are the caller's and go back with the function below them. There is none, and the count is
 * 0, when there is nothing to tell and after a failure.
 */
#ifndef KOB_TABLE_LOCK_H
#define KOB_TABLE_LOCK_H

#include "kob/lock.h"
#include "kob/stream.h"

enum { GX_TABLE_SHARED_SCHEMA_LOCK = 1, GX_TABLE_EXCLUSIVE_SCHEMA_LOCK = 2 };

typedef struct GX_TABLE_LOCK_A {
  char username[133];
  int32_t lock_type;
} GX_TABLE_LOCK_A;
GX_RECORD_SIZE(GX_TABLE_LOCK_A, 140);

/* On the form of a table. Another lock changes the mode. Exclusive ones are for who may edit it. */
GX_API int32_t GX_table_lockW(GX_CONNECTION* handle, const WChar* table, int32_t lock_mode);
GX_API int32_t GX_table_lock(GX_CONNECTION* handle, const char* table, int32_t lock_mode);
GX_API int32_t GX_table_free_lockW(GX_CONNECTION* handle, const WChar* table);
GX_API int32_t GX_table_free_lock(GX_CONNECTION* handle, const char* table);
/* Shared locks on all of the tables, or none. */
GX_API int32_t GX_table_shared_schema_lock(GX_CONNECTION* handle, int32_t num_tables,
                                           const WChar* const* tables);
GX_API int32_t GX_table_get_locksW(GX_CONNECTION* handle, const WChar* table, int32_t* lock_count,
                                   GX_TABLE_LOCK** locks);
GX_API void GX_table_free_locksW(GX_TABLE_LOCK* lock_list, int32_t lock_count);
GX_API int32_t GX_table_get_locks(GX_CONNECTION* handle, const char* table, int32_t* lock_count,
                                  GX_TABLE_LOCK_A** locks);
GX_API void GX_table_free_locks(GX_TABLE_LOCK_A* lock_list, int32_t lock_count);

/*
 * On rows, for a state of the table; 0 for a table without versions. All of them or none: the row
 * that stood in the way is told, 0 when it was none of them, to whoever wants to know (not null).
 */
GX_API int32_t GX_table_add_rowlocks64W(GX_CONNECTION* handle, const WChar* table,
                                        int64_t num_locks, const int64_t* row_ID, int64_t state_ID,
                                        int64_t* failed_rowID);
GX_API int32_t GX_table_add_rowlocks64(GX_CONNECTION* handle, const char* table, int64_t num_locks,
                                       const int64_t* row_ID, int64_t state_ID,
                                       int64_t* failed_rowID);
GX_API int32_t GX_table_add_rowlocksW(GX_CONNECTION* handle, const WChar* table, int32_t num_locks,
                                      const int32_t* row_ID, int32_t state_ID,
                                      int32_t* failed_rowID);
GX_API int32_t GX_table_add_rowlocks(GX_CONNECTION* handle, const char* table, int32_t num_locks,
                                     const int32_t* row_ID, int32_t state_ID,
                                     int32_t* failed_rowID);
GX_API int32_t GX_table_remove_rowlocks64W(GX_CONNECTION* handle, const WChar* table,
                                           int64_t num_locks, const int64_t* row_ID,
                                           int64_t state_ID, int64_t* failed_rowID);
GX_API int32_t GX_table_remove_rowlocks64(GX_CONNECTION* handle, const char* table,
                                          int64_t num_locks, const int64_t* row_ID,
                                          int64_t state_ID, int64_t* failed_rowID);
GX_API int32_t GX_table_remove_rowlocksW(GX_CONNECTION* handle, const WChar* table,
                                         int32_t num_locks, const int32_t* row_ID, int32_t state_ID,
                                         int32_t* failed_rowID);
GX_API int32_t GX_table_remove_rowlocks(GX_CONNECTION* handle, const char* table, int32_t num_locks,
                                        const int32_t* row_ID, int32_t state_ID,
                                        int32_t* failed_rowID);

/* The rows that are locked, and by whom. */
GX_API int32_t GX_table_get_rowlocks64W(GX_CONNECTION* handle, const WChar* table,
                                        int64_t* num_locks, int64_t** row_ids, WChar*** user_names);
GX_API int32_t GX_table_get_rowlocks64(GX_CONNECTION* handle, const char* table, int64_t* num_locks,
                                       int64_t** row_ids, char*** user_names);
GX_API int32_t GX_table_get_rowlocksW(GX_CONNECTION* handle, const WChar* table, int32_t* num_locks,
                                      int32_t** row_ids, WChar*** user_names);
GX_API int32_t GX_table_get_rowlocks(GX_CONNECTION* handle, const char* table, int32_t* num_locks,
                                     int32_t** row_ids, char*** user_names);
GX_API int32_t GX_table_get_rowlocks_by_user64W(GX_CONNECTION* handle, const WChar* table,
                                                const WChar* user_name, int64_t* num_locks,
                                                int64_t** row_ids);
GX_API int32_t GX_table_get_rowlocks_by_user64(GX_CONNECTION* handle, const char* table,
                                               const char* user_name, int64_t* num_locks,
                                               int64_t** row_ids);
GX_API int32_t GX_table_get_rowlocks_by_userW(GX_CONNECTION* handle, const WChar* table,
                                              const WChar* user_name, int32_t* num_locks,
                                              int32_t** row_ids);
GX_API int32_t GX_table_get_rowlocks_by_user(GX_CONNECTION* handle, const char* table,
                                             const char* user_name, int32_t* num_locks,
                                             int32_t** row_ids);
GX_API void GX_table_free_rowlocks_list64W(int64_t num_locks, int64_t* row_id, WChar** user_name);
GX_API void GX_table_free_rowlocks_list64(int64_t num_locks, int64_t* row_id, char** user_name);
GX_API void GX_table_free_rowlocks_listW(int32_t num_locks, int32_t* row_id, WChar** user_name);
GX_API void GX_table_free_rowlocks_list(int32_t num_locks, int32_t* row_id, char** user_name);

/* What a stream does with locks while it reads and writes; the bits of the mask are the server's.
 * Those for SQLite and PostgreSQL know none (GXE_DBMS_UNSUPPORTED). */
GX_API int32_t GX_stream_set_rowlocking(GX_STREAM* stream, int32_t rowlock_actions);

#endif
