/* What a session tells its server of the application, and a few services of the server. */
#ifndef KOB_CONNECTION_SESSION_H
#define KOB_CONNECTION_SESSION_H

#include "kob/analysis.h"
#include "kob/branch.h"
#include "kob/connection.h"

/* Applications that use the session. 1001 is the only one there is; GXE_VERSION_EDIT_OPEN for
 * others. */
GX_API int32_t GX_connection_set_application_ids(GX_CONNECTION* handle,
                                                 const int32_t* application_ids, int32_t count);
/* The server gives the record back as it keeps it. A new record only reads the default branch: who
 * has worked in a named one edits the default one again with branch id 0 and editing 1. */
GX_API int32_t GX_connection_set_branch_session_info(GX_CONNECTION* handle,
                                                     GX_BRANCHSESSION* session);
/* A UUID in braces, or an empty text. */
GX_API int32_t GX_connection_set_replica_guid(GX_CONNECTION* handle, const WChar* replica_guid);
GX_API int32_t GX_connection_set_service_owner(GX_CONNECTION* handle, const WChar* service_owner);
GX_API int32_t GX_connection_disable_tlm_check(GX_CONNECTION* handle);
GX_API int32_t GX_connection_enable_tlm_check(GX_CONNECTION* handle);

/* Is the server still there? It is only asked when it was not heard of for so many seconds. */
GX_API int32_t GX_connection_test_server(GX_CONNECTION* handle, int32_t round_trip_interval);

/* Loads an extension into SQLite; the entry point may be null. Its functions are there for all SQL
 * of the session, also for the views and triggers of the store. */
GX_API int32_t GX_connection_load_extensionW(GX_CONNECTION* handle, const WChar* library,
                                             const WChar* entry_point);
GX_API int32_t GX_connection_load_extension(GX_CONNECTION* handle, const char* library,
                                            const char* entry_point);

/* The storage parameters of a server, out of a file and into one. Newer servers write none, and old
 * ones only by the name of a file. A failed import tells what it could not take. */
typedef struct GX_DIZOVA_IMPORT_ERROR {
  WChar keyword[32];
  WChar parameter_name[32];
  WChar config_string[2048];
} GX_DIZOVA_IMPORT_ERROR;
typedef struct GX_DIZOVA_IMPORT_ERROR_A {
  char keyword[32];
  char parameter_name[32];
  char config_string[2048];
} GX_DIZOVA_IMPORT_ERROR_A;
GX_API int32_t GX_connection_export_dizovaW(GX_CONNECTION* handle, const WChar* dizova_file);
GX_API int32_t GX_connection_export_dizova(GX_CONNECTION* handle, const char* dizova_file);
GX_API int32_t GX_connection_import_dizovaW(GX_CONNECTION* handle, const WChar* dizova_file,
                                            GX_DIZOVA_IMPORT_ERROR* import_error);
GX_API int32_t GX_connection_import_dizova(GX_CONNECTION* handle, const char* dizova_file,
                                           GX_DIZOVA_IMPORT_ERROR_A* import_error);

/* Has the server fill a column. */
GX_API int32_t GX_connection_calculate_field_value(GX_CONNECTION* handle,
                                                   const GX_DBCALCULATEFIELDINFO* db_calcfieldinfo);

#endif
