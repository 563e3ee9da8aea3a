/*
 * Connections. An application opens one for each database that it works on:
 *
 *   GX_CONNECTION* connection;
 *   GX_ERROR error;
 *   if (GX_connection_createW(NULL, u"kob:sqlite:/data/city.db", NULL, NULL, NULL, &error,
 *                             &connection) == GXE_SUCCESS) { ... GX_connection_free(connection); }
 *
 * A connection serves one thread at a time, unless GX_connection_set_concurrency says otherwise.
 * What is none gives GXE_BAD_CONNECTION, one whose database server is gone GXE_DBMS_UNREACHABLE,
 * without a channel GXE_NETWORK_IO. GX_connection_get_ext_error tells what went wrong there last.
 *
 * A connection belongs to the process that opened it. In a process that is forked every call with
 * it gives GXE_NETWORK_IO, and GX_connection_free only lets go of it. A SQLite file that was open
 * at the fork, by this library or by SQLite itself, can't be opened there: close it before. Others
 * can, also when threads of the parent were at work: a fork waits until they hold no lock of this
 * library or of SQLite. Other libraries may have some that the child finds held for ever, as those
 * do that encrypt connections to PostgreSQL: where you can, fork before there are threads.
 *
 * Destructors of static objects may use connections and free them. But PROJ may have ended before:
 * where shapes need a coordinate system or a conversion that nobody used until then, calls fail.
 */
#ifndef KOB_CONNECTION_H
#define KOB_CONNECTION_H

#include "kob/error.h"
#include "kob/release.h"
#include "kob/types.h"

/*
 * Opens a connection. Any text may be null or empty:
 *   instance  "kob:sqlite:PATH" and the like, else KOBINSTANCE. A file that is not there is made.
 *             "%" in PATH is an escape, as in a URL, unless a file has just that name. PATH may be
 *             a URI of SQLite's: "file:/data/x.db?mode=rw" makes no file, "?immutable=1" reads one
 *             that nobody writes. What stands behind ";" is set in the environment, also while
 *             others read it, and stays there, but for names that begin with PG: in
 *             "kob:postgresql:host;PGDATABASE=city" they are for this connection only. Another port
 *             than 5432 stands behind a comma: "kob:postgresql:host,5433". Take no instance from
 *             strangers, since DUZEDAR there chooses what is loaded.
 *   database, username, password   where the DBMS wants them, else KOBDATABASE and the like. A user
 *             is written as in SQL: one with a blank or, on PostgreSQL, with capitals in the name
 *             stands in double quotes
 *
 * A connection to PostgreSQL is neither verified nor surely encrypted, as with libpq itself;
 * ";PGSSLMODE=verify-full" in the instance makes it so, with the certificate that PGSSLROOTCERT
 * names.
 *
 * GXE_PASSWORD_EXPIRES_SOON is a success: `ext_error` has the days that are left. After a failure
 * the record says what went wrong, and in `err_msg2` why, where that is known; it must not be null.
 * Of a login that PostgreSQL refuses (GXE_DBMS_ERROR) that is "SQLSTATE=28P01" for a wrong
 * password, and the like for others, whatever the language of its own text in `err_msg1`.
 */
GX_API int32_t GX_connection_create(const char* server, const char* instance, const char* database,
                                    const char* username, const char* password, GX_ERROR_A* error,
                                    GX_CONNECTION** handle);
GX_API int32_t GX_connection_createW(const WChar* server, const WChar* instance,
                                     const WChar* database, const WChar* username,
                                     const WChar* password, GX_ERROR* error,
                                     GX_CONNECTION** handle);
/* Connects without a server: a driver library of the DBMS works on the calling thread. Only some
 * functions serve such a connection, all others give GXE_NOT_WITHOUT_SERVER.
 * GXE_DBMS_CLIENT_NOT_LOADED when there is no driver. */
GX_API int32_t GX_connection_create_noserver(const WChar* server, const WChar* instance,
                                             const WChar* database, const WChar* username,
                                             const WChar* password, GX_ERROR* error,
                                             GX_CONNECTION** handle);
/* For how many seconds a server that doesn't answer is not tried again; 5 at first, or
 * what KOBFAILEDCONNTIMEOUT says, unless that is 0. With a 0 given here it always is. Whoever tries
 * meanwhile gets the record of the first failure at once. */
GX_API int32_t GX_instance_set_failed_connection_cache_timeout(int32_t timeout);
/* Rolls back, and ends the connection with its streams: don't free these. Ignores bad handles.
 * Called by another thread it ends a request that takes too long, which gives GXE_NETWORK_IO there.
 * But with GX_LOCK_POLICY and GX_TRYLOCK_POLICY it waits until the request is over. */
GX_API void GX_connection_free(GX_CONNECTION* handle);
/* Opens a connection anew, with what it was opened with; the handle stays the same, but its streams
 * are gone (GXE_STREAM_NOT_FOUND), also after a failure. Then it holds no connection, but may be
 * tried again or freed. */
GX_API int32_t GX_connection_reconnectW(GX_CONNECTION* handle, GX_ERROR* error);
GX_API int32_t GX_connection_reconnect(GX_CONNECTION* handle, GX_ERROR_A* error);

/* How threads share a connection. */
enum {
  GX_UNPROTECTED_POLICY = 0, /* at first; two calls at once: GXE_CONNECTION_BUSY for one */
  GX_ONE_THREAD_POLICY = 1,  /* others get GXE_CONNECTION_OF_OTHER_THREAD */
  GX_TRYLOCK_POLICY = 2,     /* while one works, others get GXE_CONNECTION_BUSY */
  GX_LOCK_POLICY = 3         /* others wait */
};
GX_API int32_t GX_connection_set_concurrency(GX_CONNECTION* handle, uint32_t policy);

/*
 * Transactions. Without one, each change is committed by itself; within one, another start changes
 * nothing. The interval is the number of rows after whose change the server commits within a
 * transaction; 0 leaves it to the application.
 *
 * In a SQLite store one connection writes at a time. A change, or the start of a transaction, waits
 * up to 10 seconds while another one does, then it gives GXE_LOCK_CONFLICT; readers never wait. On
 * a drive of the network they do, and keep writers waiting while a stream has rows to read: several
 * machines can work on one file in turns, as far as the drive's locks hold. Where they edit at the
 * same time, use PostgreSQL.
 * Rows that streams still hold are sent first, and wait on after such a conflict. A rollback takes
 * those along that were written in the transaction; without one they wait on.
 *
 * A commit that fails in another way, on a full disk say, has undone the transaction: another one
 * gives the same status until the next start or rollback. When the connection goes meanwhile
 * (GXE_DBMS_UNREACHABLE) the text of the failure says where it is not known whether it was stored:
 * connect again and look before you do the work again.
 */
GX_API int32_t GX_connection_start_transaction(GX_CONNECTION* handle);
GX_API int32_t GX_connection_commit_transaction(GX_CONNECTION* handle);
GX_API int32_t GX_connection_rollback_transaction(GX_CONNECTION* handle);
GX_API int32_t GX_connection_set_transaction_autocommit(GX_CONNECTION* handle, int32_t interval);
GX_API int32_t GX_connection_get_transaction_autocommit(GX_CONNECTION* handle, int32_t* interval);

/* What is on the other side. */
GX_API int32_t GX_connection_get_releaseW(GX_CONNECTION* handle, GX_RELEASE* release);
GX_API int32_t GX_connection_get_release(GX_CONNECTION* handle, GX_RELEASE_A* release);
GX_API int32_t GX_connection_get_instance_releaseW(GX_CONNECTION* handle, GX_RELEASE* rls_version);
GX_API int32_t GX_connection_get_dbms_info(GX_CONNECTION* handle, int32_t* dbms_id,
                                           int64_t* dbms_properties);
GX_API int32_t GX_connection_get_server_time(GX_CONNECTION* handle); /* seconds, or a status */

/* What went wrong in the last call on a connection. */
GX_API int32_t GX_connection_get_ext_errorW(GX_CONNECTION* handle, GX_ERROR* err);
GX_API int32_t GX_connection_get_ext_error(GX_CONNECTION* handle, GX_ERROR_A* err);

#endif
