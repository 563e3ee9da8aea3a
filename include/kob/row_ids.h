/* Ids of rows that are reserved before the rows are written, and columns that the database fills.
 */
#ifndef KOB_ROW_IDS_H
#define KOB_ROW_IDS_H

#include "kob/types.h"

/*
 * A block of ids that nobody else gets: `id_count` of them from `start_id` on, which may be fewer
 * than were asked for when others draw some at that moment. What is not used may be given back.
 * With 32 bits ids that don't fit give GXE_OVERFLOW_32BIT.
 *
 * Each stream that writes rows has such a block, so ids don't tell which row came first: "all since
 * id N" misses rows of others. Who follows a table gives it an archive, and asks for its
 * differences (kob/archive.h).
 */
GX_API int32_t GX_table_get_ids64W(GX_CONNECTION* handle, const WChar* table, int64_t num_ids,
                                   int64_t* start_id, int64_t* id_count);
GX_API int32_t GX_table_get_ids64(GX_CONNECTION* handle, const char* table, int64_t num_ids,
                                  int64_t* start_id, int64_t* id_count);
GX_API int32_t GX_table_get_idsW(GX_CONNECTION* handle, const WChar* table, int32_t num_ids,
                                 int32_t* start_id, int32_t* id_count);
GX_API int32_t GX_table_get_ids(GX_CONNECTION* handle, const char* table, int32_t num_ids,
                                int32_t* start_id, int32_t* id_count);
GX_API int32_t GX_table_return_ids64W(GX_CONNECTION* handle, const WChar* table, int64_t start_id,
                                      int64_t ids_returned);
GX_API int32_t GX_table_return_ids64(GX_CONNECTION* handle, const char* table, int64_t start_id,
                                     int64_t ids_returned);
GX_API int32_t GX_table_return_idsW(GX_CONNECTION* handle, const WChar* table, int32_t start_id,
                                    int32_t ids_returned);
GX_API int32_t GX_table_return_ids(GX_CONNECTION* handle, const char* table, int32_t start_id,
                                   int32_t ids_returned);

/*
 * Row ids for a session that edits a branch (GX_connection_set_branch_session_info), with a record
 * of it in the database. The table is named, or known by its registration, or both.
 */
GX_API int32_t GX_table_session_get_ids64(GX_CONNECTION* handle, const WChar* table,
                                          int32_t registration_id, const WChar* session_id,
                                          const WChar* service_name, int32_t branch_id,
                                          int64_t num_ids, int64_t* start_id, int64_t* id_count);
GX_API int32_t GX_table_session_get_ids(GX_CONNECTION* handle, const WChar* table,
                                        int32_t registration_id, const WChar* session_id,
                                        const WChar* service_name, int32_t branch_id,
                                        int32_t num_ids, int32_t* start_id, int32_t* id_count);

/* The value that the next row gets in the column that counts by itself, unless somebody else is
 * faster: nothing is reserved by that, as it is by GX_table_get_ids64. */
GX_API int32_t GX_table_get_next_AutoIncrement_Id64W(GX_CONNECTION* handle, const WChar* table,
                                                     int64_t* next_id);
GX_API int32_t GX_table_get_next_AutoIncrement_Id64(GX_CONNECTION* handle, const char* table,
                                                    int64_t* next_id);
GX_API int32_t GX_table_get_next_AutoIncrement_IdW(GX_CONNECTION* handle, const WChar* table,
                                                   int32_t* next_id);
GX_API int32_t GX_table_get_next_AutoIncrement_Id(GX_CONNECTION* handle, const char* table,
                                                  int32_t* next_id);
GX_API int32_t GX_table_set_autoincrementW(GX_CONNECTION* handle, const WChar* table,
                                           const WChar* column, int32_t autoincrement_on);
GX_API int32_t GX_table_set_autoincrement(GX_CONNECTION* handle, const char* table,
                                          const char* column, int32_t autoincrement_on);

/* A column of UUIDs without nulls; and a new UUID for each row that has none. */
GX_API int32_t GX_table_add_uuid_columnW(GX_CONNECTION* handle, const WChar* table,
                                         const WChar* column);
GX_API int32_t GX_table_add_uuid_column(GX_CONNECTION* handle, const char* table,
                                        const char* column);
GX_API int32_t GX_table_populate_uuid_columnW(GX_CONNECTION* handle, const WChar* table,
                                              const WChar* column);
GX_API int32_t GX_table_populate_uuid_column(GX_CONNECTION* handle, const char* table,
                                             const char* column);

#endif
