/* Constraints of a query: on attributes, on shapes, on XML documents. */
#ifndef KOB_CONSTRAINT_H
#define KOB_CONSTRAINT_H

#include "kob/query.h"
#include "kob/stream.h"

typedef struct GX_ATTRIBUTECONSTRAINT {
  char tag[4]; /* "AtC" */
  WChar* where_clause;
  int16_t num_parameters;
  GX_INPUT_DESC* parameters;
  GX_PARAMETER_SLOT* values;
} GX_ATTRIBUTECONSTRAINT;

/* Where the shape of a spatial constraint comes from. */
enum {
  GX_SOURCE_TABLE = 0, /* a table and its column */
  GX_SOURCE_SHAPE_ID = 1,
  GX_SOURCE_ENVELOPE = 2,
  GX_SOURCE_SHAPE = 3
};
typedef struct GX_SHAPESOURCE {
  char tag[4]; /* "ShS" */
  int32_t source_type;
  WChar table[160];
  WChar column[129];
  GX_ENVELOPE envelope; /* inside out: none */
  int64_t shape_id;
  int32_t num_shapes; /* 0 or 1 */
  GX_SHAPE** shapes;
} GX_SHAPESOURCE;

typedef struct GX_SPATIALCONSTRAINT {
  char tag[4]; /* "SpC" */
  int32_t entity_type;
  GX_SHAPESOURCE* primary_filter;
  int32_t predicate;     /* a search method */
  WChar* predicate_spec; /* the relation text of SM_CBM, or null */
  GX_SHAPESOURCE* secondary_filter;
} GX_SPATIALCONSTRAINT;

typedef struct GX_XMLCONSTRAINT {
  char tag[4]; /* "XmC" */
  WChar* xpath_expr;
  WChar table[420];
  WChar column[129];
} GX_XMLCONSTRAINT;

enum {
  GX_ATTRIBUTE_CONSTRAINT = 0,
  GX_SPATIAL_CONSTRAINT = 1,
  GX_RASTER_CONSTRAINT = 2,
  GX_XML_CONSTRAINT = 3
};

/* One entry of a WHERE part. */
typedef struct GX_QUERY_CONSTRAINT {
  int32_t constraint_type;
  __extension__ union {
    GX_ATTRIBUTECONSTRAINT attribute;
    GX_SPATIALCONSTRAINT spatial;
    GX_XMLCONSTRAINT xml;
  };
} GX_QUERY_CONSTRAINT;

#endif
