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

#endif
