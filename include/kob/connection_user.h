/*
 * Who a connection acts as, and what that user may do.
 */
#ifndef KOB_CONNECTION_USER_H
#define KOB_CONNECTION_USER_H

#include "kob/connection.h"

/*
 * From now on the connection acts as another user, given by a name or by a distinguished name
 * (exactly one of them, else GXE_INVALID_PROXY_SWITCH), until the primary session is restored. A
 * pooled connection leaves the pool for good. SQLite has no users, and refuses this
 * (GXE_DBMS_UNSUPPORTED).
 *
 * In PostgreSQL the user is a role that the login was given (GRANT anna TO service), else it is
 * GXE_NO_PERMISSION. A password is tried by a login as that user; roles and distinguished names are
 * GXE_DBMS_UNSUPPORTED. Rights, the names of tables, and who has locks, versions and log files are
 * those of the role. Each change ends locks, temporary tables and log files, key sets, the branch
 * session, the current version, and what SQL has left there, such as settings and cursors. Other
 * settings of the connection stay, and so do streams. Rows that wait in them are stored before,
 * with the rights of who has given them. When they are refused that is the status, and the user
 * stays who he was until the next call. Within a transaction it is GXE_TRANSACTION_IN_PROGRESS.
 *
 * This is no fence around SQL of somebody whom you don't trust. PostgreSQL lets everybody who has
 * the session leave the role (RESET ROLE): the next call is in it again, but that one statement may
 * do all that the login may. So give the login no rights of its own, only roles, and make it
 * NOINHERIT. A connection that is made anew (GX_connection_reconnect) is that of the login.
 */
GX_API int32_t GX_connection_switch_to_proxy_session(GX_CONNECTION* handle, const char* username,
                                                     const char* password,
                                                     const char* const* role_array,
                                                     int32_t num_roles,
                                                     const char* distinguished_name);
GX_API int32_t GX_connection_switch_to_proxy_sessionW(GX_CONNECTION* handle, const WChar* username,
                                                      const WChar* password,
                                                      const WChar* const* role_array,
                                                      int32_t num_roles,
                                                      const WChar* distinguished_name);
GX_API int32_t GX_connection_restore_primary_session(GX_CONNECTION* connection);

GX_API int32_t GX_connection_is_admin(GX_CONNECTION* connection, int32_t* is_admin);
/* Does the database hold the engine's tables? */
GX_API int32_t GX_connection_is_mvl(GX_CONNECTION* connection, int32_t* is_mvl);
/* Only Oracle can tell; GXE_DBMS_UNSUPPORTED for others. */
GX_API int32_t GX_connection_is_plexform_configured(GX_CONNECTION* connection,
                                                    int32_t* is_plexform_config);

/*
 * Ends the session with this id of GX_connection_get_instance_users (option 1), or all others in
 * the database (option 2). Only PostgreSQL can, for whom it lets signal them: superusers, members
 * of pg_signal_backend, which the second function tells, and a role for its own sessions.
 * GXE_NO_PERMISSION for others, GXE_NOT_A_SERVER_PROCESS for what is no session of this library.
 */
GX_API int32_t GX_connection_terminate(GX_CONNECTION* connection, int32_t option, int32_t kob_id);
GX_API int32_t GX_connection_user_has_terminate_priv(GX_CONNECTION* connection,
                                                     uint32_t* process_termnt_priv);

/* Has the DBMS count its tables anew, which its queries are planned by. */
GX_API int32_t GX_connection_update_table_stats(GX_CONNECTION* handle, const char* option);
GX_API int32_t GX_connection_update_table_statsW(GX_CONNECTION* handle, const WChar* option);

#endif
