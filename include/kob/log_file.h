/* Log files: named lists of row ids that the server keeps for a table, each id once. */
#ifndef KOB_LOG_FILE_H
#define KOB_LOG_FILE_H

#include "kob/registration.h"
#include "kob/types.h"

typedef struct GX_LOGINFO {
  char tag[4];
  WChar logfile_name[420];
  WChar table_name[420];
  WChar spatial_column[130];
  int32_t registration_id;
  int32_t logfile_id;
  int32_t server1952; /* this and the others of its name are the server's own */
  int32_t flags;
  uint32_t session_tag;
  int32_t server1964;
  GX_REGINFO registration;
  int32_t server3608;
  WChar server3612[129];
  WChar server3870[129];
  WChar server4128[420];
} GX_LOGINFO;
GX_RECORD_SIZE(GX_LOGINFO, 4968);
GX_FIELD_AT(GX_LOGINFO, registration, 1968);
GX_FIELD_AT(GX_LOGINFO, server4128, 4128);

/* How long a log file lives. A temporary one ends with the connection. */
enum { GX_LOGFILE_PERSISTENT = 1, GX_LOGFILE_TEMPORARY = 2 };
/* What its ids belong to. */
enum {
  GX_LOGFILE_TABLE = 1,
  GX_LOGFILE_LAYER = 2,
  GX_LOGFILE_USER_COLUMN = 3,
  GX_LOGFILE_UUID_COLUMN = 4
};
enum { GX_LOGFILE_DELETE_MODE_DEFER = 0, GX_LOGFILE_DELETE_MODE_IMMEDIATE = 1 };
/* How one is opened by its name. Writing begins with an empty log. Writing and appending make one
 * that is not there. GX_log_open_log opens one that there is and leaves its ids, whatever the mode.
 * One that is open for reading takes no ids and gives none away (GXE_LOGFILE_NO_ACCESS). */
enum { GX_LOGFILE_WRITE = 1, GX_LOGFILE_READ = 2, GX_LOGFILE_APPEND = 3 };
/* How two for the same table, or the same column, are combined. The difference has what only the
 * first one has. */
enum {
  GX_LOGFILE_UNION = 1,
  GX_LOGFILE_INTERSECTION = 2,
  GX_LOGFILE_DIFFERENCE = 3,
  GX_LOGFILE_SYMMETRICAL_DIFFERENCE = 4
};

/* A new record is temporary, deletes at once, and has no target yet. */
GX_API int32_t GX_loginfo_create(GX_LOGINFO** loginfo);
GX_API int32_t GX_loginfo_duplicate(const GX_LOGINFO* src_loginfo, GX_LOGINFO* dst);
GX_API void GX_loginfo_free(GX_LOGINFO* loginfo);
GX_API void GX_loginfo_free_list(GX_LOGINFO** loginfo_list, int32_t count);
GX_API int32_t GX_loginfo_get_id(const GX_LOGINFO* loginfo, int32_t* log_id);

/* Names and tables take 420 units, columns 129. */
GX_API int32_t GX_loginfo_get_nameW(const GX_LOGINFO* loginfo, WChar* name);
GX_API int32_t GX_loginfo_get_name(const GX_LOGINFO* loginfo, char* name);
GX_API int32_t GX_loginfo_set_nameW(GX_LOGINFO* loginfo, const WChar* name);
GX_API int32_t GX_loginfo_set_name(GX_LOGINFO* loginfo, const char* name);
GX_API int32_t GX_loginfo_get_target_objectW(const GX_LOGINFO* loginfo, int32_t* target_type,
                                             WChar* table_specifier, WChar* spatial_column);
GX_API int32_t GX_loginfo_get_target_object(const GX_LOGINFO* loginfo, int32_t* target_type,
                                            char* table_specifier, char* spatial_column);
GX_API int32_t GX_loginfo_set_target_objectW(GX_LOGINFO* loginfo, int32_t target_type,
                                             const WChar* table_specifier,
                                             const WChar* spatial_column);
GX_API int32_t GX_loginfo_set_target_object(GX_LOGINFO* loginfo, int32_t target_type,
                                            const char* table_specifier,
                                            const char* spatial_column);
GX_API int32_t GX_loginfo_get_delete_mode(const GX_LOGINFO* loginfo, int32_t* delete_mode);
GX_API int32_t GX_loginfo_set_delete_mode(GX_LOGINFO* loginfo, int32_t delete_mode);

/* A truth value; 0 also for what is no record. */
GX_API int32_t GX_loginfo_is_persistent(const GX_LOGINFO* loginfo);
GX_API int32_t GX_loginfo_set_persistence(GX_LOGINFO* loginfo, int32_t is_persistent);

/* All users of a database share the names. In PostgreSQL a log changes or deletes rows only if its
 * maker may do so, or is who uses it (GXE_NO_PERMISSION). GX_log_get_by_owner tells whose it is.
 *
 * Logs by name. To read one gives its table, in 420 units; otherwise the table is the caller's, and
 * an empty name means any. The type, which a new log gets, is GX_LOGFILE_PERSISTENT or
 * GX_LOGFILE_TEMPORARY. */
GX_API int32_t GX_log_openW(GX_CONNECTION* handle, const WChar* lfname, WChar* table, int32_t mode,
                            int32_t type, int32_t* fd_ptr);
GX_API int32_t GX_log_open(GX_CONNECTION* handle, const char* lfname, char* table, int32_t mode,
                           int32_t type, int32_t* fd_ptr);
GX_API int32_t GX_log_close(GX_CONNECTION* handle, int32_t fdes);
GX_API int32_t GX_log_deleteW(GX_CONNECTION* handle, const WChar* lfname);
GX_API int32_t GX_log_delete(GX_CONNECTION* handle, const char* lfname);
GX_API int32_t GX_log_set_typeW(GX_CONNECTION* handle, const WChar* logfile, int32_t type);
GX_API int32_t GX_log_set_type(GX_CONNECTION* handle, const char* logfile, int32_t type);
GX_API int32_t GX_log_copyW(GX_CONNECTION* handle, const WChar* oldlogfile,
                            const WChar* newlogfile);
GX_API int32_t GX_log_copy(GX_CONNECTION* handle, const char* oldlogfile, const char* newlogfile);
GX_API int32_t GX_log_make_nameW(GX_CONNECTION* handle, WChar* logfile);
GX_API int32_t GX_log_make_name(GX_CONNECTION* handle, char* logfile);

/* These give the number of ids, or the negative status of a failure. */
GX_API int64_t GX_log_sort64W(GX_CONNECTION* handle, const WChar* lfname);
GX_API int64_t GX_log_sort64(GX_CONNECTION* handle, const char* lfname);
GX_API int32_t GX_log_sortW(GX_CONNECTION* handle, const WChar* lfname);
GX_API int32_t GX_log_sort(GX_CONNECTION* handle, const char* lfname);
GX_API int64_t GX_log_count64(GX_CONNECTION* handle, int32_t fdes);
GX_API int32_t GX_log_count(GX_CONNECTION* handle, int32_t fdes);
GX_API int64_t GX_log_count_ids64(GX_CONNECTION* connection, const GX_LOGINFO* loginfo);
GX_API int32_t GX_log_count_ids(GX_CONNECTION* connection, const GX_LOGINFO* loginfo);
GX_API int64_t GX_log_combine64W(GX_CONNECTION* handle, const WChar* logfile1,
                                 const WChar* logfile2, const WChar* logfile12, int32_t operation);
GX_API int64_t GX_log_combine64(GX_CONNECTION* handle, const char* logfile1, const char* logfile2,
                                const char* logfile12, int32_t operation);
GX_API int32_t GX_log_combineW(GX_CONNECTION* handle, const WChar* logfile1, const WChar* logfile2,
                               const WChar* logfile12, int32_t operation);
GX_API int32_t GX_log_combine(GX_CONNECTION* handle, const char* logfile1, const char* logfile2,
                              const char* logfile12, int32_t operation);

/* Ids of an open log, each of which is in it once. A read that reaches the end gives
 * GXE_STREAM_FINISHED together with the last ids: `num_ids` says how many came. */
GX_API int32_t GX_log_add_id64(GX_CONNECTION* handle, int32_t fdes, int64_t fid);
GX_API int32_t GX_log_add_id(GX_CONNECTION* handle, int32_t fdes, int32_t fid);
GX_API int32_t GX_log_add_id_list64(GX_CONNECTION* handle, int32_t fdes, int64_t num_ids,
                                    const int64_t* idbuf);
GX_API int32_t GX_log_add_id_list(GX_CONNECTION* handle, int32_t fdes, int32_t num_ids,
                                  const int32_t* idbuf);
GX_API int32_t GX_log_delete_id_list64(GX_CONNECTION* handle, int32_t fdes, int64_t num_ids,
                                       const int64_t* idbuf);
GX_API int32_t GX_log_delete_id_list(GX_CONNECTION* handle, int32_t fdes, int32_t num_ids,
                                     const int32_t* idbuf);
GX_API int32_t GX_log_get_id_list64(GX_CONNECTION* connection, int32_t log, int64_t max_num_ids,
                                    int64_t* num_ids, int64_t* idbuf);
GX_API int32_t GX_log_get_id_list(GX_CONNECTION* connection, int32_t log, int32_t max_num_ids,
                                  int32_t* num_ids, int32_t* idbuf);

/* Lists of UUIDs, for tables whose rows have them, of at most 38 units. The braces may be missing.
 * GXE_INVALID_PARAMETER: one of them is none. A list is given back with one free(). */
GX_API int32_t GX_log_add_uuid_list64(GX_CONNECTION* handle, int32_t fdes, int64_t num_ids,
                                      const WChar* const* uuid_list);
GX_API int32_t GX_log_add_uuid_list(GX_CONNECTION* handle, int32_t fdes, int32_t num_ids,
                                    const WChar* const* uuid_list);
GX_API int32_t GX_log_delete_uuid_list64(GX_CONNECTION* handle, int32_t fdes, int64_t num_ids,
                                         const WChar* const* uuid_list);
GX_API int32_t GX_log_delete_uuid_list(GX_CONNECTION* handle, int32_t fdes, int32_t num_ids,
                                       const WChar* const* uuid_list);
GX_API int32_t GX_log_get_uuid_list64(GX_CONNECTION* connection, int32_t log, int64_t* num_ids,
                                      WChar*** uuid_list);
GX_API int32_t GX_log_get_uuid_list(GX_CONNECTION* connection, int32_t log, int32_t* num_ids,
                                    WChar*** uuid_list);

/* Logs by their records, which the server completes. GX_log_create makes one. Lists go back with
 * GX_loginfo_free_list. Without an owner they have the logs of all; in SQLite nobody owns one. */
GX_API int32_t GX_log_create(GX_CONNECTION* connection, GX_LOGINFO* loginfo);
GX_API int32_t GX_log_alter(GX_CONNECTION* connection, const GX_LOGINFO* loginfo);
GX_API int32_t GX_log_open_log(GX_CONNECTION* connection, GX_LOGINFO* loginfo, int32_t mode,
                               int32_t* log);
GX_API int32_t GX_log_get_open_log_info(GX_CONNECTION* connection, int32_t log,
                                        GX_LOGINFO* loginfo);
GX_API int32_t GX_log_get_by_nameW(GX_CONNECTION* connection, const WChar* logfile_name,
                                   GX_LOGINFO* loginfo);
GX_API int32_t GX_log_get_by_name(GX_CONNECTION* connection, const char* logfile_name,
                                  GX_LOGINFO* loginfo);
GX_API int32_t GX_log_get_by_ownerW(GX_CONNECTION* connection, const WChar* owner,
                                    GX_LOGINFO*** loginfo_list_addr, int32_t* count_addr);
GX_API int32_t GX_log_get_by_owner(GX_CONNECTION* connection, const char* owner,
                                   GX_LOGINFO*** loginfo_list_addr, int32_t* count_addr);
GX_API int32_t GX_log_get_by_tableW(GX_CONNECTION* connection, const WChar* log_owner,
                                    const WChar* table, GX_LOGINFO*** loginfo_list_addr,
                                    int32_t* count_addr);
GX_API int32_t GX_log_get_by_table(GX_CONNECTION* connection, const char* log_owner,
                                   const char* table, GX_LOGINFO*** loginfo_list_addr,
                                   int32_t* count_addr);

/*
 * Others may read an owner's logs. In SQLite everybody may, and nobody can take that from him
 * (GXE_DBMS_UNSUPPORTED). In PostgreSQL who may read a table reads the logs for it, by
 * GX_table_grant_access: both are refused there with GXE_DBMS_UNSUPPORTED.
 * The last two are for the tables in which the database keeps logs.
 */
GX_API int32_t GX_log_grant_accessW(GX_CONNECTION* connection, const WChar* logfiles_owner,
                                    const WChar* dbms_user);
GX_API int32_t GX_log_grant_access(GX_CONNECTION* connection, const char* logfiles_owner,
                                   const char* dbms_user);
GX_API int32_t GX_log_revoke_accessW(GX_CONNECTION* connection, const WChar* logfiles_owner,
                                     const WChar* dbms_user);
GX_API int32_t GX_log_revoke_access(GX_CONNECTION* connection, const char* logfiles_owner,
                                    const char* dbms_user);
GX_API int32_t GX_log_create_sys_tables(GX_CONNECTION* handle);
GX_API int32_t GX_log_check_sys_tables(GX_CONNECTION* handle);

#endif
