/* What is known of a table as a whole. */
#ifndef KOB_TABLE_H
#define KOB_TABLE_H

#include "kob/column.h"
#include "kob/types.h"

typedef struct GX_TABLE_METADATA {
  char tag[4];         /* "TaB" */
  WChar database[129]; /* a blank at its begin joins it to the owner with ":" */
  WChar owner[129];    /* a blank at its begin: a table without owner */
  WChar table_name[420];
  int32_t num_columns;
  GX_COLUMN_METADATA* columns; /* owned, or null */
  int32_t is_registered, is_view, is_materialized_view;
  int32_t permissions;
  WChar pk_constraint_name[160];
  int32_t num_pk_columns;
  WChar** pk_columns; /* each allocated by itself, in key order */
} GX_TABLE_METADATA;

/* How often a multiversion table was changed. */
typedef struct GX_MVLTABLE_TIMESTAMP {
  WChar table_name[160];
  uint32_t last_modified_count;
} GX_MVLTABLE_TIMESTAMP;
GX_RECORD_SIZE(GX_MVLTABLE_TIMESTAMP, 324);

#endif
