/*
 * Settings of one connection that its server keeps. All end with the connection.
 */
#ifndef KOB_CONNECTION_SETTINGS_H
#define KOB_CONNECTION_SETTINGS_H

#include "kob/connection.h"

/*
 * Isolation of transactions: options 1 to 7, whose meaning is that of the DBMS; 4 can't be set. The
 * list comes from malloc, for the caller to free; GXE_NOT_IMPLEMENTED for a DBMS without one.
 */
GX_API int32_t GX_connection_get_current_isolation_level(GX_CONNECTION* handle,
                                                         int32_t* isolation_option);
GX_API int32_t GX_connection_set_isolation_level(GX_CONNECTION* handle, int32_t isolation_option);
GX_API int32_t GX_connection_is_isolation_allowed(GX_CONNECTION* handle, int32_t isolation_option,
                                                  int32_t* isolation_allowed);
GX_API int32_t GX_connection_get_isolation_levels(GX_CONNECTION* handle, int32_t** isolation_levels,
                                                  int32_t* num_isolation_levels);

GX_API int32_t GX_connection_is_read_only(GX_CONNECTION* connection, int32_t* is_db_readonly);
/* Only SQL Server has this; for others nothing happens. */
GX_API int32_t GX_connection_set_readonly(GX_CONNECTION* handle, int32_t readonly);

GX_API int32_t GX_connection_enable_schema_cache(GX_CONNECTION* handle);
GX_API int32_t GX_connection_disable_schema_cache(GX_CONNECTION* handle);
/* GXE_NOT_IMPLEMENTED for a DBMS whose metadata is not kept on this side. */
GX_API int32_t GX_connection_clear_metadata_cache(GX_CONNECTION* handle);

/*
 * Properties, by names in any case; all but GX_CLIENT_RELEASE are "TRUE" or "FALSE":
 *   GX_UNICODE_STRING_TYPE_ONLY     queries describe all kinds of text as GX_STRING_TYPE
 *   GX_GENERIC_DDL_STRING_TYPE
 *   GX_ALLOW_LOAD_EXTENSION         SQLite: any SQL may load libraries. To load one take
 *                                   GX_connection_load_extension
 *   GX_CLIENT_RELEASE               the release of this library
 *   GX_ALLOW_KOBBINARY_TYPE_CREATE  Oracle, SQL Server
 *   GX_RUNNING_IN_ZEPH              SQL Server
 * GXE_DBMS_UNSUPPORTED for one that the DBMS has not. The server does not say whether it agrees.
 */
GX_API int32_t GX_connection_set_property(GX_CONNECTION* handle, const char* property,
                                          const char* value);
GX_API int32_t GX_connection_set_propertyW(GX_CONNECTION* handle, const WChar* property,
                                           const WChar* value);

/* An operation of 0 to 7, as the server knows them. */
GX_API int32_t GX_connection_database_edit_operation(GX_CONNECTION* handle, int16_t edit_operation);

#endif
