/*
 * What a connection knows of itself, of its user and of its DBMS. Most of it is asked for once.
 *
 * Functions without W give text in UTF-8. Buffers hold 1,024 units for servers and
 * instances, 512 for errors, 130 for all other names.
 */
#ifndef KOB_CONNECTION_NAMES_H
#define KOB_CONNECTION_NAMES_H

#include "kob/connection.h"

GX_API int32_t GX_connection_get_instance_release(GX_CONNECTION* handle, GX_RELEASE_A* rls_version);
GX_API int32_t GX_connection_get_server_nameW(GX_CONNECTION* handle, WChar* server_name);
GX_API int32_t GX_connection_get_server_name(GX_CONNECTION* handle, char* server_name);
GX_API int32_t GX_connection_get_instance_nameW(GX_CONNECTION* handle, WChar* instance_name);
GX_API int32_t GX_connection_get_instance_name(GX_CONNECTION* handle, char* instance_name);

/* The user as the DBMS knows it, the schema of the engine's tables, the one that bare names of
 * tables belong to, and the engine's administrator. Empty where the DBMS has none. */
GX_API int32_t GX_connection_get_user_nameW(GX_CONNECTION* handle, WChar* user_name);
GX_API int32_t GX_connection_get_user_name(GX_CONNECTION* handle, char* user_name);
GX_API int32_t GX_connection_get_schema_nameW(GX_CONNECTION* handle, WChar* schema_name);
GX_API int32_t GX_connection_get_schema_name(GX_CONNECTION* handle, char* schema_name);
GX_API int32_t GX_connection_get_default_schemaW(GX_CONNECTION* handle, WChar* schema_name);
GX_API int32_t GX_connection_get_default_schema(GX_CONNECTION* handle, char* schema_name);
GX_API int32_t GX_connection_get_kobdba_nameW(GX_CONNECTION* handle, WChar* user_name);
GX_API int32_t GX_connection_get_kobdba_name(GX_CONNECTION* handle, char* user_name);

/* A positive number, or a status. */
GX_API int32_t GX_connection_get_session_id(GX_CONNECTION* handle);

/* The text of a status. With KOB_LANG in the environment the server is asked for its own;
 * GXE_NO_LOCALIZED_MESSAGES when it has none, and then the text is the library's. */
GX_API int32_t GX_connection_get_error_stringW(GX_CONNECTION* handle, int32_t error_code,
                                               WChar* error_string);
GX_API int32_t GX_connection_get_error_string(GX_CONNECTION* handle, int32_t error_code,
                                              char* error_string);

/* The version of the DBMS, as a short and as a long text. Wide text, in spite of the names. */
GX_API int32_t GX_connection_get_dbms_version(GX_CONNECTION* handle, WChar* dbms_version);
GX_API int32_t GX_connection_get_dbms_version_string(GX_CONNECTION* handle,
                                                     WChar* dbms_version_str);

/* Where the DBMS runs. */
GX_API int32_t GX_connection_get_dbms_server_nameW(GX_CONNECTION* handle, WChar* server_name);
GX_API int32_t GX_connection_get_dbms_server_name(GX_CONNECTION* handle, char* server_name);
/* 1: the service name of Oracle; 2: the database name of HANA. GXE_DBMS_UNSUPPORTED for others. */
GX_API int32_t GX_connection_get_dbms_misc_infoW(GX_CONNECTION* handle, int32_t info_type,
                                                 int32_t buffer_size, WChar* buffer);
GX_API int32_t GX_connection_get_dbms_misc_info(GX_CONNECTION* handle, int32_t info_type,
                                                int32_t buffer_size, char* buffer);

/* The words that no name may be, each with room for 32 units. */
GX_API int32_t GX_connection_get_keyword_infoW(GX_CONNECTION* handle, int32_t* keyword_count,
                                               WChar*** keyword_list);
GX_API int32_t GX_connection_get_keyword_info(GX_CONNECTION* handle, int32_t* keyword_count,
                                              char*** keyword_list);
GX_API void GX_connection_free_keyword_infoW(int32_t keyword_count, WChar** keyword_list);
GX_API void GX_connection_free_keyword_info(int32_t keyword_count, char** keyword_list);
/* What the DBMS calls a function of SQL, by the server's number. 32 units. GXE_DBMS_UNSUPPORTED for
 * one that it has not. */
GX_API int32_t GX_connection_get_sql_infoW(GX_CONNECTION* handle, int32_t sql_id, WChar* sql_name);
GX_API int32_t GX_connection_get_sql_info(GX_CONNECTION* handle, int32_t sql_id, char* sql_name);

/* A name in the case in which the DBMS stores it. What stands in double quotes stays as it is. 160
 * units. */
GX_API int32_t GX_connection_make_dbms_caseW(GX_CONNECTION* handle, const WChar* object_name_in,
                                             WChar* object_name_out, int32_t name_kind);
GX_API int32_t GX_connection_make_dbms_case(GX_CONNECTION* handle, const char* object_name_in,
                                            char* object_name_out, int32_t name_kind);
/* How long names of columns may be: for the DBMS, and for the engine. */
GX_API int32_t GX_connection_get_support_colname_len(GX_CONNECTION* handle,
                                                     int16_t* dbms_colname_len,
                                                     int16_t* support_colname_len);
/* Cuts a name to what the DBMS takes: 1 a database, 2 a table, 3 a user, 4 a column, 5 another
 * object. */
GX_API int32_t GX_connection_truncate_to_limit(GX_CONNECTION* handle, WChar* identifier,
                                               int32_t identifier_type);

#endif
