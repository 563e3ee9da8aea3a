/* Locks on tables, layers, versions and objects of applications. */
#ifndef KOB_LOCK_H
#define KOB_LOCK_H

#include "kob/date.h"
#include "kob/shape.h"
#include "kob/types.h"

typedef struct GX_OBJECTLOCKINFO {
  char tag[4]; /* "ObL" */
  int32_t server_id;
  WChar owner[129];
  int32_t object_id;
  int32_t object_type;
  int32_t application_id; /* 1 an application, 999 the engine itself */
  int16_t lock_mode;
} GX_OBJECTLOCKINFO;
GX_RECORD_SIZE(GX_OBJECTLOCKINFO, 284);

typedef struct GX_TABLE_LOCK {
  WChar username[134];
  int32_t lock_type;
} GX_TABLE_LOCK;
GX_RECORD_SIZE(GX_TABLE_LOCK, 272);
typedef GX_TABLE_LOCK GX_VERSION_LOCK;

typedef struct GX_LAYER_LOCKS {
  WChar username[134];
  int32_t lock_type; /* 1 read, 2 write */
  GX_ENVELOPE envelope;
} GX_LAYER_LOCKS;
GX_RECORD_SIZE(GX_LAYER_LOCKS, 304);

/* How and on what a lock of the listing lies. */
enum {
  GX_LOCKINFO_LOCK_MODE_NO_LOCK_SET = 0,
  GX_LOCKINFO_LOCK_MODE_SHARED = 1,
  GX_LOCKINFO_LOCK_MODE_EXCLUSIVE = 2,
  GX_LOCKINFO_LOCK_MODE_MARKED = 3,
  GX_LOCKINFO_LOCK_MODE_SHARED_AUTO = 4,
  GX_LOCKINFO_LOCK_MODE_EXCLUSIVE_AUTO = 5,
  GX_LOCKINFO_LOCK_MODE_UPDATE = 6,
  GX_LOCKINFO_LOCK_MODE_SHARED_AREA = 7,
  GX_LOCKINFO_LOCK_MODE_UPDATE_AREA = 8
};
enum {
  GX_LOCKINFO_OBJECT_TYPE_UNKNOWN = 0,
  GX_LOCKINFO_OBJECT_TYPE_LAYER = 1,
  GX_LOCKINFO_OBJECT_TYPE_OBJECT = 2,
  GX_LOCKINFO_OBJECT_TYPE_SCHEMA = 3,
  GX_LOCKINFO_OBJECT_TYPE_STATE = 4,
  GX_LOCKINFO_OBJECT_TYPE_STATETREE = 5,
  GX_LOCKINFO_OBJECT_TYPE_VERSION = 6
};

typedef struct GX_LOCKINFO {
  char tag[4];             /* "LiO" */
  int32_t lock_process_id; /* of the server; -1 for locks on the tree of states */
  WChar lock_owner[130];
  int32_t lock_mode;
  int32_t has_lock_time;
  GX_TM lock_time;
  int32_t object_type;
  int64_t object_id;
  WChar object_database[130], object_owner[130], object_name[161], object_column[130];
} GX_LOCKINFO;

/*
 * Locks that applications agree on among themselves, by a name, where the DBMS has such: Oracle,
 * SQL Server, DB2, PostgreSQL and HANA. With others nothing happens, and the status is 0. Type and
 * mode are 1 or 2, the timeout -1 or more; what they mean is the server's. Without a name it is a
 * blank.
 */
GX_API int32_t GX_applock_get(GX_CONNECTION* connection, int32_t type, int32_t mode,
                              int32_t timeout, const WChar* guid);
GX_API int32_t GX_applock_release(GX_CONNECTION* connection, int32_t type, int32_t mode,
                                  const WChar* guid);

/* Free ignores what is no live record; duplicate copies onto one. */
GX_API int32_t GX_lockinfo_create(GX_LOCKINFO** lockinfo);
GX_API int32_t GX_lockinfo_duplicate(const GX_LOCKINFO* src_lock, GX_LOCKINFO* tgt_lock);
GX_API void GX_lockinfo_free(GX_LOCKINFO* lockinfo);
GX_API int32_t GX_lockinfo_get_lock_mode(const GX_LOCKINFO* lockinfo, int32_t* lock_mode);
GX_API int32_t GX_lockinfo_get_lock_process_id(const GX_LOCKINFO* lockinfo,
                                               int32_t* lock_process_id);
GX_API int32_t GX_lockinfo_get_object_id(const GX_LOCKINFO* lockinfo, int64_t* object_id);
GX_API int32_t GX_lockinfo_get_object_type(const GX_LOCKINFO* lockinfo, int32_t* object_type);
GX_API int32_t GX_lockinfo_set_object_type(GX_LOCKINFO* lockinfo, int32_t object_type);
/* These give 1 when there is nothing: no time, or an empty text. Buffers: 130, the object's name
 * 161. */
GX_API int32_t GX_lockinfo_get_lock_time(const GX_LOCKINFO* lockinfo, GX_TM* lock_time);
GX_API int32_t GX_lockinfo_get_lock_ownerW(const GX_LOCKINFO* lockinfo, WChar* lock_owner);
GX_API int32_t GX_lockinfo_get_lock_owner(const GX_LOCKINFO* lockinfo, char* lock_owner);
GX_API int32_t GX_lockinfo_get_object_databaseW(const GX_LOCKINFO* lockinfo,
                                                WChar* object_database);
GX_API int32_t GX_lockinfo_get_object_database(const GX_LOCKINFO* lockinfo, char* object_database);
GX_API int32_t GX_lockinfo_get_object_ownerW(const GX_LOCKINFO* lockinfo, WChar* object_owner);
GX_API int32_t GX_lockinfo_get_object_owner(const GX_LOCKINFO* lockinfo, char* object_owner);
GX_API int32_t GX_lockinfo_get_object_nameW(const GX_LOCKINFO* lockinfo, WChar* object_name);
GX_API int32_t GX_lockinfo_get_object_name(const GX_LOCKINFO* lockinfo, char* object_name);
GX_API int32_t GX_lockinfo_get_object_columnW(const GX_LOCKINFO* lockinfo, WChar* object_column);
GX_API int32_t GX_lockinfo_get_object_column(const GX_LOCKINFO* lockinfo, char* object_column);
GX_API int32_t GX_lockinfo_set_lock_ownerW(GX_LOCKINFO* lockinfo, const WChar* lock_owner);
GX_API int32_t GX_lockinfo_set_lock_owner(GX_LOCKINFO* lockinfo, const char* lock_owner);
GX_API int32_t GX_lockinfo_set_object_ownerW(GX_LOCKINFO* lockinfo, const WChar* object_owner);
GX_API int32_t GX_lockinfo_set_object_owner(GX_LOCKINFO* lockinfo, const char* object_owner);
GX_API int32_t GX_lockinfo_set_object_nameW(GX_LOCKINFO* lockinfo, const WChar* object_name);
GX_API int32_t GX_lockinfo_set_object_name(GX_LOCKINFO* lockinfo, const char* object_name);

/* All locks in a database, or those that agree with a filter in their kind of object and in the
 * names that it has. A SQLite store gives none here: ask for those on a table, layer or version
 * (GX_table_get_locks, GX_layer_get_locks, GX_version_get_locks), or for those on objects
 * (GX_objectlock_get_list). */
GX_API int32_t GX_lockinfo_get_list(GX_CONNECTION* handle, const GX_LOCKINFO* filter,
                                    GX_LOCKINFO*** lockinfo_list, int32_t* lockinfo_count);
GX_API void GX_lockinfo_free_list(int32_t lockinfo_count, GX_LOCKINFO** lockinfo_list);

/*
 * Locks on objects of an application, which names them by a type and a number. No edit asks for
 * them. An example chooses what is listed, null for a new record; GX_objectlock_free_list frees it.
 */
enum {
  GX_OBJECTLOCK_SHARED_LOCK = 0,
  GX_OBJECTLOCK_EXCLUSIVE_LOCK = 1,
  GX_OBJECTLOCK_EXCLUSIVE_AUTOLOCK = 2,
  GX_OBJECTLOCK_NO_LOCK_SET = 99
};
GX_API int32_t GX_objectlockinfo_create(GX_OBJECTLOCKINFO** objectlock);
GX_API int32_t GX_objectlockinfo_duplicate(const GX_OBJECTLOCKINFO* src_objectlock,
                                           GX_OBJECTLOCKINFO* tgt_objectlock);
GX_API void GX_objectlockinfo_free(GX_OBJECTLOCKINFO* objectlock);
GX_API int32_t GX_objectlockinfo_get_application_id(const GX_OBJECTLOCKINFO* objectlock,
                                                    int32_t* application_id);
GX_API int32_t GX_objectlockinfo_set_application_id(GX_OBJECTLOCKINFO* objectlock,
                                                    int32_t application_id);
GX_API int32_t GX_objectlockinfo_get_lock_mode(const GX_OBJECTLOCKINFO* objectlock,
                                               int32_t* lock_mode);
GX_API int32_t GX_objectlockinfo_get_object_id(const GX_OBJECTLOCKINFO* objectlock,
                                               int32_t* object_id);
GX_API int32_t GX_objectlockinfo_set_object_id(GX_OBJECTLOCKINFO* objectlock, int32_t object_id);
GX_API int32_t GX_objectlockinfo_get_object_type(const GX_OBJECTLOCKINFO* objectlock,
                                                 int32_t* object_type);
GX_API int32_t GX_objectlockinfo_set_object_type(GX_OBJECTLOCKINFO* objectlock,
                                                 int32_t object_type);
/* The user, in 129 units, and the process of the server that works for him. */
GX_API int32_t GX_objectlockinfo_get_ownerW(const GX_OBJECTLOCKINFO* objectlock, WChar* owner,
                                            int32_t* svrpid);
GX_API int32_t GX_objectlockinfo_get_owner(const GX_OBJECTLOCKINFO* objectlock, char* owner,
                                           int32_t* svrpid);
GX_API int32_t GX_objectlock_lock(GX_CONNECTION* handle, const GX_OBJECTLOCKINFO* objectlock,
                                  int16_t lock_mode);
GX_API int32_t GX_objectlock_free_lock(GX_CONNECTION* handle, const GX_OBJECTLOCKINFO* objectlock);
GX_API int32_t GX_objectlock_get_list(GX_CONNECTION* handle, const GX_OBJECTLOCKINFO* example,
                                      GX_OBJECTLOCKINFO*** lock_list, int32_t* count);

#endif
