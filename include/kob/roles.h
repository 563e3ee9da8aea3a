/*
 * Roles of the DBMS: Oracle, SQL Server and PostgreSQL. GXE_NOT_IMPLEMENTED for the others.
 * Names have 1 to 128 characters, those of grantees 129; GXE_BAD_LOGIN_USER for a role without one.
 * To create or drop a role on SQL Server commits the open transaction.
 */
#ifndef KOB_ROLES_H
#define KOB_ROLES_H

#include "kob/types.h"

/* The options stand behind CREATE ROLE as they are, and may be null. GXE_DBMS_OBJECT_EXISTS for a
 * role that is there, GXE_USER_NOT_CREATED when the DBMS refuses,
 * GXE_NO_PERMISSION where it says that the user may not. */
GX_API int32_t GX_connection_create_roleW(GX_CONNECTION* connection, const WChar* rolename,
                                          const WChar* role_options);
GX_API int32_t GX_connection_create_role(GX_CONNECTION* connection, const char* rolename,
                                         const char* role_options);
/* GXE_OBJECT_NOT_FOUND for a role that is not there. */
GX_API int32_t GX_connection_drop_roleW(GX_CONNECTION* connection, const WChar* rolename);
GX_API int32_t GX_connection_drop_role(GX_CONNECTION* connection, const char* rolename);

/* To users and other roles. GXE_OBJECT_NOT_FOUND on PostgreSQL when one is not there: then nobody
 * gets it. SQL Server takes them one by one: those before a failure keep the role.
 */
GX_API int32_t GX_connection_grant_roleW(GX_CONNECTION* connection, const WChar* rolename,
                                         int32_t num_grantees, const WChar* const* grantees,
                                         int32_t admin_option);
GX_API int32_t GX_connection_grant_role(GX_CONNECTION* connection, const char* rolename,
                                        int32_t num_grantees, const char* const* grantees,
                                        int32_t admin_option);
/* Only PostgreSQL has use for the options: to take away no more than the right to grant the role,
 * and to take it from those who got it in turn. */
GX_API int32_t GX_connection_revoke_roleW(GX_CONNECTION* connection, const WChar* rolename,
                                          int32_t num_grantees, const WChar* const* grantees,
                                          int32_t admin_option, int32_t cascade);
GX_API int32_t GX_connection_revoke_role(GX_CONNECTION* connection, const char* rolename,
                                         int32_t num_grantees, const char* const* grantees,
                                         int32_t admin_option, int32_t cascade);

#endif
