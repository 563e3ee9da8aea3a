/* Descriptions of queries. */
#ifndef KOB_QUERY_H
#define KOB_QUERY_H

#include "kob/types.h"

/* Tables and a where clause. */
typedef struct GX_SQL_CONSTRUCT {
  int32_t num_tables;
  WChar** tables;
  WChar* where; /* or null */
} GX_SQL_CONSTRUCT;
GX_RECORD_SIZE(GX_SQL_CONSTRUCT, 24);

/* The same with texts in the process code page, as functions without W take it. */
typedef struct GX_SQL_CONSTRUCT_A {
  int32_t num_tables;
  char** tables;
  char* where;
} GX_SQL_CONSTRUCT_A;

/* What is bound to a marker of a statement. */
enum { GX_DATE_ONLY_PARAMETER = 2, GX_TIME_ONLY_PARAMETER = 4 };
typedef struct GX_INPUT_DESC {
  int32_t kob_type;
  int32_t size;
  int32_t flags;
} GX_INPUT_DESC;
GX_RECORD_SIZE(GX_INPUT_DESC, 12);

typedef struct GX_QUERYTABLE {
  char tag[4];
  int32_t table_constraint; /* 0: the name is checked as a table name */
  WChar* name;
  WChar alias[32];
} GX_QUERYTABLE;
GX_RECORD_SIZE(GX_QUERYTABLE, 80);

typedef struct GX_QUERY_JOIN {
  GX_QUERYTABLE* left; /* or null */
  int32_t join_type;
  WChar join_hint[130];
  WChar* constraint_spec;
  GX_QUERYTABLE* right;
} GX_QUERY_JOIN;
GX_RECORD_SIZE(GX_QUERY_JOIN, 288);

typedef struct GX_QUERYFROM {
  char tag[4];
  int32_t num_joins;
  GX_QUERY_JOIN* joins;
} GX_QUERYFROM;

typedef struct GX_QUERYCOLUMN {
  char tag[4];
  WChar* name;
} GX_QUERYCOLUMN;

typedef struct GX_QUERYSELECT {
  char tag[4];
  int32_t num_columns;
  GX_QUERYCOLUMN* columns;
} GX_QUERYSELECT;

typedef struct GX_QUERYWHERE {
  char tag[4];
  int32_t num_constraints;
  struct GX_QUERY_CONSTRAINT* constraints; /* constraint.h */
} GX_QUERYWHERE;

typedef struct GX_QUERY_KEYSET {
  int32_t keyset_id; /* not 0 */
  WChar keyset_column[129];
  WChar target_table[420];
  WChar target_column[551];
} GX_QUERY_KEYSET;
GX_RECORD_SIZE(GX_QUERY_KEYSET, 2204);

/* A walk along the edges of a telco network. The names of tables are each allocated by itself. */
typedef struct GX_QUERY_TELCO {
  char tag[4]; /* "QtT" */
  int32_t num_associations;
  WChar** associations;
  int32_t num_junctions;
  WChar** junctions;
  int32_t num_edges;
  WChar** edges;
  int32_t num_guids;
  WChar* guids;      /* "('...','...')" */
  int32_t direction; /* 1 ascending, 2 descending */
  int32_t containment_only;
  int32_t reserved72;
  int32_t jjassociation;
  WChar* trailing;
} GX_QUERY_TELCO;
GX_RECORD_SIZE(GX_QUERY_TELCO, 88);
GX_FIELD_AT(GX_QUERY_TELCO, jjassociation, 76);

typedef struct GX_BRANCH_JOIN_TABLE {
  WChar join_table[420];
  WChar primary_column[129];
  WChar join_column[129];
} GX_BRANCH_JOIN_TABLE;
GX_RECORD_SIZE(GX_BRANCH_JOIN_TABLE, 1356);

typedef struct GX_BRANCHJOIN {
  char tag[4];
  WChar primary_table[420];
  WChar* primary_where;
  int16_t num_tables;
  GX_BRANCH_JOIN_TABLE* tables;
} GX_BRANCHJOIN;
GX_RECORD_SIZE(GX_BRANCHJOIN, 872);

enum {
  GX_QUERYTYPE_ATTRIBUTE_FIRST = 1,
  GX_QUERYTYPE_JFA = 2,
  GX_QUERYTYPE_JSF = 3,
  GX_QUERYTYPE_JSFA = 4,
  GX_QUERYTYPE_V3 = 5,
  GX_QUERYTYPE_RECURSIVE = 10,
  GX_QUERYTYPE_TELCO = 11
};

typedef struct GX_QUERYINFO {
  char tag[4];                /* "QuE" */
  GX_QUERYSELECT select_info; /* these three without their tags */
  GX_QUERYFROM from_info;
  GX_QUERYWHERE where_info;
  WChar* postfixclause;
  WChar* prefixclause;
  WChar* logfile;
  GX_QUERY_KEYSET* keyset;
  int32_t has_pagination;
  int64_t offset, limit;
  WChar* root_guids; /* "field IN ('...','...')" */
  WChar* root_filter;
  WChar* traversal_field1;
  WChar* traversal_field2;
  WChar* traversal_filter;
  WChar* cte_attribute;
  int32_t cte_filter_type;
  WChar* root_analytic_filter;
  GX_QUERY_TELCO* telco;
  GX_BRANCHJOIN branch_join;
  int32_t num_columns;
  WChar** columns; /* of 551 units each, in one block; so are the tables of the construct */
  GX_SQL_CONSTRUCT* construct;
  int32_t query_type;
  WChar* by_clause;
  int32_t num_hints;
  WChar** hints; /* these and the texts of the lists below are each allocated by itself */
  int32_t entity_type;
  int16_t num_markers;
  GX_INPUT_DESC* markers;
  void* bound_values; /* the client's own */
  int32_t num_xpath_exprs;
  WChar** xpath_exprs;
  WChar** xpath_tables;
  WChar** xpath_columns;
  int32_t num_doc_properties;
  int32_t* doc_properties;
  WChar** doc_property_tables;
  WChar** doc_property_columns;
  void* reserved1200;
  WChar* fulltext_queries;
} GX_QUERYINFO;
GX_RECORD_SIZE(GX_QUERYINFO, 1216);
GX_FIELD_AT(GX_QUERYINFO, from_info, 24);
GX_FIELD_AT(GX_QUERYINFO, postfixclause, 56);
GX_FIELD_AT(GX_QUERYINFO, telco, 176);
GX_FIELD_AT(GX_QUERYINFO, branch_join, 184);
GX_FIELD_AT(GX_QUERYINFO, num_columns, 1056);
GX_FIELD_AT(GX_QUERYINFO, num_markers, 1116);
GX_FIELD_AT(GX_QUERYINFO, fulltext_queries, 1208);

#endif
