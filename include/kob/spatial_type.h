/*
 * The types in which databases keep shapes by themselves. A type has a number, which other
 * functions take, and a name in SQL, which differs between databases.
 */
#ifndef KOB_SPATIAL_TYPE_H
#define KOB_SPATIAL_TYPE_H

#include "kob/types.h"

/* The types that this database has. The list is given back with GX_free_string_arrayW, or its twin
 * without W; null when there are none. */
GX_API int32_t GX_connection_get_spatial_typesW(GX_CONNECTION* connection, int32_t* num_of_types,
                                                WChar*** spatial_types);
GX_API int32_t GX_connection_get_spatial_types(GX_CONNECTION* connection, int32_t* num_of_types,
                                               char*** spatial_types);

/* GXE_INVALID_PARAMETER for a name that this kind of database does not know. Case counts. */
GX_API int32_t GX_connection_get_spatial_type_idW(GX_CONNECTION* connection,
                                                  const WChar* spatial_type_name,
                                                  int32_t* spatial_type_id);
GX_API int32_t GX_connection_get_spatial_type_id(GX_CONNECTION* connection,
                                                 const char* spatial_type_name,
                                                 int32_t* spatial_type_id);
/* New memory for free(). */
GX_API int32_t GX_connection_get_spatial_type_nameW(GX_CONNECTION* connection,
                                                    int32_t spatial_type_id,
                                                    WChar** spatial_type_name);
GX_API int32_t GX_connection_get_spatial_type_name(GX_CONNECTION* connection,
                                                   int32_t spatial_type_id,
                                                   char** spatial_type_name);

/* Whether shapes of the type can have heights and measures, heights alone, and measures alone. */
GX_API int32_t GX_connection_get_spatial_type_ZM_support(GX_CONNECTION* connection,
                                                         int32_t spatial_type_id,
                                                         int32_t* canSupportZM,
                                                         int32_t* canSupportZOnly,
                                                         int32_t* canSupportMOnly);

/* Whether coordinate systems can be told in the second form of well-known text, and how long such a
 * text may be. For type 0 the storage is that of the configuration keyword, up to 32 characters. */
GX_API int32_t GX_connection_get_wkt2_support(GX_CONNECTION* connection, int32_t spatial_type,
                                              const WChar* config_keyword, int32_t sref_function,
                                              int32_t* wkt2_supported, int32_t* max_srtext_len);
/* The SQL of a function on shapes; room for 129 units. SQLite and PostgreSQL have none to tell
 * (GXE_DBMS_UNSUPPORTED): kob/sql_fragments.h has conditions for both. */
GX_API int32_t GX_connection_get_spatial_function(GX_CONNECTION* connection, int32_t spatial_func,
                                                  int32_t spatial_type, int32_t eflags,
                                                  WChar* sql_expression);
/* Operations have the numbers 0 to 8; GXE_UNSUPPORTED for others. */
GX_API int32_t GX_connection_is_spatial_operation_allowed(GX_CONNECTION* connection,
                                                          const WChar* table_name,
                                                          const WChar* spatial_column,
                                                          int32_t operation_type,
                                                          int32_t* is_allowed);

#endif
