/*
 * The databases that a connection reaches, and the clock of their server.
 *
 * Lists come with a count; GX_database_free_list gives one back. After a failure the count is 0 and
 * the list null. Buffers for names hold 130 characters.
 */
#ifndef KOB_DATABASE_H
#define KOB_DATABASE_H

#include "kob/connection.h"
#include "kob/date.h"

GX_API int32_t GX_database_list(GX_CONNECTION* handle, int32_t* num_databases, char*** databases);
GX_API int32_t GX_database_listW(GX_CONNECTION* handle, int32_t* num_databases, WChar*** databases);
GX_API void GX_database_free_list(int32_t num_databases, char** databases);
GX_API void GX_database_free_listW(int32_t num_databases, WChar** databases);
/* SQLite and PostgreSQL take only the database in use, and give GXE_DBMS_UNSUPPORTED for another
 * one, which needs a connection of its own. */
GX_API int32_t GX_database_use(GX_CONNECTION* handle, const char* database);
GX_API int32_t GX_database_useW(GX_CONNECTION* handle, const WChar* database);

/* The one with the engine's own tables, the one in use, and the one that a user begins with. */
GX_API int32_t GX_connection_get_admin_database(GX_CONNECTION* handle, char* admin_database);
GX_API int32_t GX_connection_get_admin_databaseW(GX_CONNECTION* handle, WChar* admin_database);
GX_API int32_t GX_connection_get_database(GX_CONNECTION* handle, char* database);
GX_API int32_t GX_connection_get_databaseW(GX_CONNECTION* handle, WChar* database);
GX_API int32_t GX_connection_get_default_database(GX_CONNECTION* handle, char* default_database);
GX_API int32_t GX_connection_get_default_databaseW(GX_CONNECTION* handle, WChar* default_database);

/* In local time. */
GX_API int32_t GX_connection_get_database_time(GX_CONNECTION* handle, GX_TM* db_time);

/* In UTC, as a date and as an OLE date with milliseconds: changes that the caller has made before
 * are earlier, and those that follow are later. That holds between transactions: all changes of one
 * have the same moment. So after the clock was ahead, the OLE date stays with the last change until
 * the clock has caught up. GXE_DBMS_UNSUPPORTED for a DBMS that can't tell. */
GX_API int32_t GX_connection_get_database_time_in_utc(GX_CONNECTION* handle, GX_TM* db_time);
GX_API int32_t GX_connection_utc_time(GX_CONNECTION* handle, double* db_time);

/* Gives the room that deleted rows have left in a SQLite store back to the disk. No transaction may
 * be open. Where others are reading meanwhile the disk gets it with a later commit. Who writes
 * waits until the whole store is written anew, some seconds for each gigabyte, and after 10 seconds
 * gets GXE_LOCK_CONFLICT: do it when nobody edits. */
GX_API int32_t GX_database_compact(GX_CONNECTION* handle);

/* The schemas of users in a database of SQL Server, in one block; none for any other DBMS. */
GX_API int32_t GX_database_schema_list(GX_CONNECTION* handle, int32_t* count, WChar*** schema_list);
GX_API void GX_free_database_schema_list(WChar** schema_list);

/* The kinds of databases that the library knows, and whether (1 or 0) it can reach one of them. */
GX_API int32_t GX_supported_rdbms_list(int32_t* rdbms_count, char*** rdbms_list);
GX_API int32_t GX_supported_rdbms_listW(int32_t* rdbms_count, WChar*** rdbms_list);
GX_API int32_t GX_rdbms_dc_driver_is_installed(const char* rdbms);

#endif
