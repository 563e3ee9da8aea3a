/*
 * Who may do what with a table: masks of GX_SELECT_PRIVILEGE and its like. Functions with W take
 * wide text.
 */
#ifndef KOB_PRIVILEGES_H
#define KOB_PRIVILEGES_H

#include "kob/types.h"

/* With `grant` the user may hand the privileges on. */
GX_API int32_t GX_table_grant_accessW(GX_CONNECTION* handle, const WChar* table, int32_t privilege,
                                      int32_t grant, const WChar* user);
GX_API int32_t GX_table_grant_access(GX_CONNECTION* handle, const char* table, int32_t privilege,
                                     int32_t grant, const char* user);
/* The administrator keeps his on tables with versions: GXE_INVALID_GRANT. */
GX_API int32_t GX_table_revoke_accessW(GX_CONNECTION* handle, const WChar* table, int32_t privilege,
                                       const WChar* user);
GX_API int32_t GX_table_revoke_access(GX_CONNECTION* handle, const char* table, int32_t privilege,
                                      const char* user);
/* Gives all who may use the source table the same on the others. Its owner may be null. */
GX_API int32_t GX_table_duplicate_privilegesW(GX_CONNECTION* handle, const WChar* source_owner,
                                              const WChar* source_table, int32_t num_target_tables,
                                              const WChar* const* tables);
GX_API int32_t GX_table_duplicate_privileges(GX_CONNECTION* handle, const char* source_owner,
                                             const char* source_table, int32_t num_target_tables,
                                             const char* const* tables);

/* What the caller may do, and what another user may. */
GX_API int32_t GX_table_get_permissionsW(GX_CONNECTION* handle, const WChar* table,
                                         int32_t* permissions);
GX_API int32_t GX_table_get_permissions(GX_CONNECTION* handle, const char* table,
                                        int32_t* permissions);
GX_API int32_t GX_table_get_user_permissionsW(GX_CONNECTION* handle, const WChar* user,
                                              const WChar* table, int32_t* permissions);
GX_API int32_t GX_table_get_user_permissions(GX_CONNECTION* handle, const char* user,
                                             const char* table, int32_t* permissions);
/* Room for 129 units. */
GX_API int32_t GX_table_get_ownerW(GX_CONNECTION* handle, const WChar* table, WChar* owner_name);
GX_API int32_t GX_table_get_owner(GX_CONNECTION* handle, const char* table, char* owner_name);

#endif
