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

/* The same for functions without W, which take texts in the process code page, and for functions
 * without 64, whose rows have ids of 32 bits. */
typedef struct GX_FILTER_32 {
  WChar table[420];
  WChar column[129];
  int32_t filter_type;
  union {
    GX_SHAPE* shape;
    struct {
      int32_t id;
      WChar id_table[420];
    } row;
  };
  int32_t method;
  int32_t truth;
  WChar* cbm_source;
  char* cbm_compiled;
} GX_FILTER_32;

typedef struct GX_FILTER_A {
  char table[420];
  char column[129];
  int32_t filter_type;
  union {
    GX_SHAPE* shape;
    int64_t id;
  };
  char id_table[420];
  int32_t method;
  int32_t truth;
  char* cbm_source;
  char* cbm_compiled;
} GX_FILTER_A;

typedef struct GX_FILTER_32_A {
  char table[420];
  char column[129];
  int32_t filter_type;
  union {
    GX_SHAPE* shape;
    struct {
      int32_t id;
      char id_table[420];
    } row;
  };
  int32_t method;
  int32_t truth;
  char* cbm_source;
  char* cbm_compiled;
} GX_FILTER_32_A;

/* How much a stream gathers before it is sent. The server interprets all but the pool size. */
typedef struct GX_STREAM_SPEC {
  int32_t min_size, max_size, min_objects, max_array_size;
  int32_t attribute_bytes, shape_point_bytes, blob_byte, max_bytes_per_blob;
  int32_t pool_size;
  int32_t extra_value;
} GX_STREAM_SPEC;
GX_RECORD_SIZE(GX_STREAM_SPEC, 40);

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

/* What a column of a row holds. */
enum { GX_VALUE_NULL = 1, GX_VALUE_PRESENT = 2, GX_SHAPE_NOT_CARRIED = 3 };

/* A value bound to a marker of a statement. */
typedef struct GX_PARAMETER_SLOT {
  void* value;
  void* alternative; /* another form of it: a text beside 8-bit text, a GX_TM beside an OLE date */
  uint16_t* indicator;
  int32_t use_alternative;
} GX_PARAMETER_SLOT;
GX_RECORD_SIZE(GX_PARAMETER_SLOT, 32);

/* The row that a stream is at. Programs that serve streams fill and read it. */
typedef struct GX_STREAM_ROW {
  int16_t num_columns;
  GX_COLUMN_DEF* columns;
  int16_t num_parameters;
  GX_INPUT_DESC* parameter_descs;
  GX_PARAMETER_SLOT* parameters;
  uint16_t* indicators;
  void** values;  /* of the caller when a row is sent, the row's own buffers when it is fetched */
  void** buffers; /* one per column, of the size that its type needs */
  int16_t num_masks;
  int32_t* masks; /* per spatial filter, when they were asked for */
  uint32_t* entity_flags;
  int32_t dates_in_parts; /* 1: dates travel as GX_TM, else as OLE dates */
} GX_STREAM_ROW;

#endif
