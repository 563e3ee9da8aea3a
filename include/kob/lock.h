/* Locks on tables, layers, versions and objects of applications. */
#ifndef KOB_LOCK_H
#define KOB_LOCK_H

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

#endif
