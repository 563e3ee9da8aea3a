/*
 * To whom rights on tables can be given, and who has them: users, roles and groups of the DBMS.
 * SQLite has none. A name is written as in SQL; in double quotes its letters are taken exactly.
 */
#ifndef KOB_GRANTEES_H
#define KOB_GRANTEES_H

#include "kob/types.h"

/*
 * Who has which rights on a table: as many masks of GX_SELECT_PRIVILEGE and its like as names. The
 * owner is left out where the DBMS tells him, and superusers of PostgreSQL. Null and 0 without any,
 * and after a failure. GXE_NOT_IMPLEMENTED for a DBMS that can't be asked.
 */
GX_API int32_t GX_table_get_grantee_privilege_listW(GX_CONNECTION* handle, const WChar* table_name,
                                                    int32_t* num_grantees, int32_t** privileges,
                                                    WChar*** grantees);
GX_API int32_t GX_table_get_grantee_privilege_list(GX_CONNECTION* handle, const char* table_name,
                                                   int32_t* num_grantees, int32_t** privileges,
                                                   char*** grantees);
GX_API void GX_table_free_grantee_listW(int32_t num_grantees, WChar** grantees);
GX_API void GX_table_free_grantee_list(int32_t num_grantees, char** grantees);
GX_API void GX_table_free_privilege_list(int32_t* privileges);

enum { GX_GRANTEE_USER = 1, GX_GRANTEE_ROLE = 2, GX_GRANTEE_GROUP = 3 };

/* What each of the names is. One that the DBMS does not know is 0, or a role in some, as in
 * PostgreSQL. SQLite gives a null list. */
GX_API int32_t GX_table_get_grantee_typesW(GX_CONNECTION* handle, int32_t num_grantees,
                                           const WChar* const* grantees, int16_t** grantee_types);
GX_API int32_t GX_table_get_grantee_types(GX_CONNECTION* handle, int32_t num_grantees,
                                          const char* const* grantees, int16_t** grantee_types);
GX_API void GX_table_free_grantee_type_list(int16_t* grantee_types);

/*
 * Everybody to whom rights can be given, without the users and roles of the DBMS itself. Types: 1 a
 * user, 2 a role, 3 a role and 5 a group of DB2, 4 a group, 6 everyone ("PUBLIC"), 7 any other.
 * GXE_DBMS_UNSUPPORTED for SQLite, GXE_NOT_IMPLEMENTED for BigQuery and Snowflake.
 */
GX_API int32_t GX_connection_get_grantee_targetsW(GX_CONNECTION* connection, WChar*** targets,
                                                  int32_t** target_types, int32_t* target_count);
GX_API int32_t GX_connection_get_grantee_targets(GX_CONNECTION* connection, char*** targets,
                                                 int32_t** target_types, int32_t* target_count);
GX_API void GX_connection_free_grantee_targetsW(int32_t target_count, WChar** targets,
                                                int32_t* target_types);
GX_API void GX_connection_free_grantee_targets(int32_t target_count, char** targets,
                                               int32_t* target_types);

#endif
