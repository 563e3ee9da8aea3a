/* Tables that are registered with the engine. */
#ifndef KOB_REGISTRATION_H
#define KOB_REGISTRATION_H

#include "kob/types.h"

typedef struct GX_REGINFO {
  char tag[4]; /* "ReG" */
  int32_t reg_id;
  WChar database[129];
  WChar owner[129];
  WChar table_name[160];
  WChar rowid_column[129];
  WChar description[65];
  int64_t object_flags;
  uint32_t registration_date; /* seconds since 1970 */
  int32_t privileges;
  WChar config_keyword[32];
  uint64_t minimum_id;
  WChar imv_view_name[160];
} GX_REGINFO;
GX_RECORD_SIZE(GX_REGINFO, 1640);
GX_FIELD_AT(GX_REGINFO, object_flags, 1232);
GX_FIELD_AT(GX_REGINFO, minimum_id, 1312);

/* A table that keeps several branches. */
typedef struct GX_MULTIBRANCHTABLE {
  char tag[4]; /* "MbT" */
  int32_t registration_id;
  double start_moment; /* OLE date */
  uint64_t behavior_map[2];
} GX_MULTIBRANCHTABLE;
GX_RECORD_SIZE(GX_MULTIBRANCHTABLE, 32);

/* A row by its table and id. */
typedef struct GX_TABLE_ROWID {
  int64_t object_id;
  int32_t registration_id;
} GX_TABLE_ROWID;
GX_RECORD_SIZE(GX_TABLE_ROWID, 16);

#endif
