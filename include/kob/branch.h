/* Branches, and archives of tables. Moments are OLE dates. */
#ifndef KOB_BRANCH_H
#define KOB_BRANCH_H

#include "kob/types.h"

typedef struct GX_BRANCHINFO {
  char tag[4]; /* "BrA" */
  WChar name[65];
  WChar owner[257];
  int32_t branch_id;
  uint32_t flags;
  WChar description[68];
  double creation_time; /* 0: not set */
  double ancestor_moment, previous_ancestor_moment;
  double branch_moment;
  double reconcile_moment, validation_moment;
  WChar service_name[513];
  WChar branch_guid[43];
} GX_BRANCHINFO;
GX_RECORD_SIZE(GX_BRANCHINFO, 1952);
GX_FIELD_AT(GX_BRANCHINFO, creation_time, 792);
GX_FIELD_AT(GX_BRANCHINFO, branch_guid, 1866);

typedef struct GX_BRANCHSESSION {
  char tag[4]; /* "BsE" */
  int32_t branch_id;
  double edit_moment, ancestor_moment;
  int32_t editing;
  WChar user_name[256];
  WChar realm[256];
} GX_BRANCHSESSION;
GX_RECORD_SIZE(GX_BRANCHSESSION, 1056);

typedef struct GX_ARCHIVEINFO {
  char tag[4];
  WChar archiving_table[421];
  WChar history_table[421];
  WChar from_date[129], to_date[129]; /* columns */
  WChar rowid_column[129];
  int64_t flags;
  int64_t start_time; /* seconds since 1970 */
} GX_ARCHIVEINFO;

#endif
