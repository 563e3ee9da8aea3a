/* Requests that the server works on by itself: analysis, field calculation, spatial joins, levels
   of detail. */
#ifndef KOB_ANALYSIS_H
#define KOB_ANALYSIS_H

#include "kob/query.h"
#include "kob/statistics.h"
#include "kob/types.h"

typedef struct GX_DBANALYSISINFO {
  char tag[4];
  WChar src_table_name[420];
  WChar src_column_name[550];
  WChar tgt_table_name[420];
  WChar tgt_column_name[550];
  int32_t num_columns;
  WChar** column_list; /* of 551 units each, in one block */
  WChar* src_where;
  int32_t src_operation;
  double src_parameter1;
  WChar* src_parameter2;
  int32_t tgt_operation;
  int32_t tgt_predicate;
  WChar* tgt_where;
} GX_DBANALYSISINFO;
GX_RECORD_SIZE(GX_DBANALYSISINFO, 3944);
GX_FIELD_AT(GX_DBANALYSISINFO, src_where, 3896);

typedef struct GX_DBCALCULATEFIELDINFO {
  char tag[4];
  int32_t calculation_type; /* 1: from a joined table */
  WChar tgt_table_name[420];
  WChar tgt_column_name[550];
  WChar* tgt_where;
  WChar* logfile;
  WChar* expression;
  WChar join_table_name[420];
  WChar* join_where;
  WChar join_primary_key[550];
  WChar join_foreign_key[550];
} GX_DBCALCULATEFIELDINFO;
GX_RECORD_SIZE(GX_DBCALCULATEFIELDINFO, 5024);
GX_FIELD_AT(GX_DBCALCULATEFIELDINFO, join_where, 2816);

typedef struct GX_DBSPATIALJOININFO {
  char tag[4];
  WChar join_table_name[420];
  WChar join_column_name[550];
  WChar tgt_table_name[420];
  WChar tgt_column_name[550];
  WChar tgt_id_column[550];
  int32_t num_tgt_columns;
  WChar** tgt_column_list;
  WChar* tgt_where;
  int16_t num_join_columns;
  GX_STAT_DESC* join_columns;
  WChar* join_where;
  int32_t join_operation;
  int32_t join_type;
} GX_DBSPATIALJOININFO;
GX_RECORD_SIZE(GX_DBSPATIALJOININFO, 5040);
GX_FIELD_AT(GX_DBSPATIALJOININFO, num_tgt_columns, 4984);

/* How features of a table are gathered into cells for small scales. */
enum { GX_BIN_GEOHASH = 1, GX_BIN_FLAT_GEOHEX = 2, GX_BIN_ZIDARIROZ = 3, GX_BIN_POINTY_GEOHEX = 4 };

typedef struct GX_AGGREGATELODINFO {
  char tag[4]; /* "LdA" */
  WChar table_name[421];
  WChar spatial_column[129];
  int32_t is_enabled; /* -99 while it is not known */
  int32_t reserved1108;
  int32_t spatial_type;
  int16_t num_bin_types;
  int32_t* bin_types; /* a slot of 0 is free */
  int32_t is_static;
  WChar static_table[422];
  int32_t reserved1976;
  int16_t min_lod, max_lod;
  int16_t num_stats;
  GX_STAT_DESC* stats;
  int16_t num_srids;
  int32_t* srids;
  void* reserved2016[2];
} GX_AGGREGATELODINFO;
GX_RECORD_SIZE(GX_AGGREGATELODINFO, 2032);
GX_FIELD_AT(GX_AGGREGATELODINFO, bin_types, 1120);
GX_FIELD_AT(GX_AGGREGATELODINFO, stats, 1992);

/*
 * An analysis that the server has under a name; of a path only the last part counts. The stream
 * then gives its rows, once it is executed, as a query does, or takes some: each execution hands
 * one over that was set into it. SQLite and PostgreSQL have no such analyses
 * (GXE_DBMS_UNSUPPORTED).
 *
 * `data` has a pointer for each input value: to a number, a text, a GX_TM, a GX_BLOB_INFO or a
 * GX_SHAPE, of the types GX_INT16_TYPE to GX_SHAPE_TYPE and GX_NSTRING_TYPE. The function without W
 * writes into `input_desc` how long its texts are.
 */
GX_API int32_t GX_stream_invoke_ssaW(GX_STREAM* stream, int32_t fetch_stream, int16_t num_inputs,
                                     const GX_INPUT_DESC* input_desc, const void* const* data,
                                     const WChar* ssaName);
GX_API int32_t GX_stream_invoke_ssa(GX_STREAM* stream, int32_t fetch_stream, int16_t num_inputs,
                                    GX_INPUT_DESC* input_desc, const void* const* data,
                                    const char* ssaName);
/* Sends the rows of a query through an analysis. To be called between its definition and its first
 * execution; `init_string` may be null. */
GX_API int32_t GX_stream_set_ssa_filterW(GX_STREAM* stream, const WChar* ssaName,
                                         const WChar* init_string);
GX_API int32_t GX_stream_set_ssa_filter(GX_STREAM* stream, const char* ssaName,
                                        const char* init_string);

#endif
