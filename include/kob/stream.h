/* Streams: rows that go to and come from the server. */
#ifndef KOB_STREAM_H
#define KOB_STREAM_H

#include "kob/column.h"
#include "kob/query.h"
#include "kob/shape.h"
#include "kob/types.h"

enum { GX_SHAPE_FILTER = 1, GX_ID_FILTER = 2 };

/* How a filter shape and a stored one must lie to each other. */
enum {
  SM_ENVP = 0,
  SM_ENVP_BY_GRID = 1,
  SM_CP = 2,
  SM_LCROSS = 3,
  SM_COMMON = 4,
  SM_CP_OR_LCROSS = 5,
  SM_ET_OR_AI = 6,
  SM_AI = 7,
  SM_AI_NO_ET = 8,
  SM_PC = 9,
  SM_SC = 10,
  SM_PC_NO_ET = 11,
  SM_SC_NO_ET = 12,
  SM_PIP = 13,
  SM_IDENTICAL = 15,
  SM_CBM = 16 /* by a relation text */
};

typedef struct GX_FILTER {
  WChar table[420];
  WChar column[130];
  int32_t filter_type;
  union {
    GX_SHAPE* shape;
    int64_t id;
  };
  WChar id_table[420];
  int32_t method;
  int32_t truth;      /* 0: only rows that fail the test */
  WChar* cbm_source;  /* the relation text; the caller's */
  char* cbm_compiled; /* what travels of it */
} GX_FILTER;
GX_RECORD_SIZE(GX_FILTER, 1976);
GX_FIELD_AT(GX_FILTER, shape, 1104);
GX_FIELD_AT(GX_FILTER, method, 1952);

/* Bytes of a large object. */
typedef struct GX_BLOB_INFO {
  int32_t blob_length;
  char* blob_buffer;
} GX_BLOB_INFO;
typedef struct GX_CLOB_INFO {
  int32_t clob_length;
  char* clob_buffer;
} GX_CLOB_INFO;
typedef struct GX_NCLOB_INFO {
  int32_t nclob_length;
  WChar* nclob_buffer;
} GX_NCLOB_INFO;

#endif
