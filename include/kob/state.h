/* Edit states of tables and the versions that point at them. */
#ifndef KOB_STATE_H
#define KOB_STATE_H

#include "kob/types.h"

typedef struct GX_STATEINFO {
  char tag[4];      /* "StA" */
  int64_t state_id; /* 0 is the base state */
  WChar owner[129];
  uint32_t creation_time; /* seconds since 1970 */
  uint32_t closing_time;  /* 0 while it is open */
  int64_t lineage_name;
  int32_t lineage_length;
  uint8_t* lineage; /* the ids of the states it grew from, packed; owned, or null */
} GX_STATEINFO;
GX_RECORD_SIZE(GX_STATEINFO, 312);
GX_FIELD_AT(GX_STATEINFO, creation_time, 276);
GX_FIELD_AT(GX_STATEINFO, lineage_name, 288);

/* What compressing the tree of states did. */
typedef struct GX_STATECOMPRESSINFO {
  char tag[4]; /* "ScP" */
  int64_t kob_id;
  int64_t server_id;
  int32_t direct_connect;
  int64_t start_time, start_count;
  int64_t end_time, end_count;
  WChar status[20];
} GX_STATECOMPRESSINFO;
GX_RECORD_SIZE(GX_STATECOMPRESSINFO, 104);

enum { GX_VERSION_PUBLIC = 1, GX_VERSION_PROTECTED = 2 }; /* neither: private */

typedef struct GX_VERSIONINFO {
  char tag[4]; /* "VeR" */
  WChar name[64];
  WChar owner[129];
  int32_t version_id;
  uint32_t flags;
  int64_t state_id;
  WChar description[65];
  WChar parent_name[64];
  WChar parent_owner[129];
  int32_t parent_version_id;
  uint32_t creation_time;
} GX_VERSIONINFO;
GX_RECORD_SIZE(GX_VERSIONINFO, 936);
GX_FIELD_AT(GX_VERSIONINFO, parent_version_id, 924);

/* An upgrade of the engine's tables. */
typedef struct GX_VERSIONHISTORYINFO {
  char tag[4]; /* "VhA" */
  WChar description[258];
  double date_upgraded; /* OLE date, or 0 */
} GX_VERSIONHISTORYINFO;

#endif
