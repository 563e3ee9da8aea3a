// The SELECT and WHERE parts of a query's description, as objects that are built by themselves and
// copied into it. They are for the library's own code, which doesn't use them yet: applications have
// only the FROM part (kob/query.h), and descriptions travel with empty places for the others.
//
// Records are made and given back with create and free; each setter copies what it gets. Null and
// what is no live record give the record's own status.
#ifndef KOB_CLIENT_STREAM_QUERY_PARTS_H_
#define KOB_CLIENT_STREAM_QUERY_PARTS_H_

#include "kob/constraint.h"
#include "kob/query.h"

int32_t GX_querytable_set_aliasW(GX_QUERYTABLE* table, const WChar* alias);
int32_t GX_querytable_set_alias(GX_QUERYTABLE* table, const char* alias);

int32_t GX_querycolumn_create(GX_QUERYCOLUMN** column);
void GX_querycolumn_free(GX_QUERYCOLUMN* column);
int32_t GX_querycolumn_set_nameW(GX_QUERYCOLUMN* column, const WChar* name);
int32_t GX_querycolumn_set_name(GX_QUERYCOLUMN* column, const char* name);

int32_t GX_queryselect_create(GX_QUERYSELECT** select);
void GX_queryselect_free(GX_QUERYSELECT* select);
int32_t GX_queryselect_add_column(GX_QUERYSELECT* select, const GX_QUERYCOLUMN* column);
int32_t GX_queryinfo_set_select(GX_QUERYINFO* query_info, const GX_QUERYSELECT* select);

// One constraint on attributes, one on shapes, and one for each XML column.
int32_t GX_querywhere_create(GX_QUERYWHERE** where);
void GX_querywhere_free(GX_QUERYWHERE* where);
int32_t GX_querywhere_set_attribute_constraint(GX_QUERYWHERE* where,
                                               const GX_ATTRIBUTECONSTRAINT* attribute_constraint);
int32_t GX_querywhere_set_spatial_constraint(GX_QUERYWHERE* where,
                                             const GX_SPATIALCONSTRAINT* spatial_constraint);
int32_t GX_querywhere_set_xml_constraint(GX_QUERYWHERE* where,
                                         const GX_XMLCONSTRAINT* xml_constraint);
int32_t GX_querywhere_set_raster_constraint(GX_QUERYWHERE* where,
                                            const GX_RASCONSTRAINT* raster_constraint);
int32_t GX_queryinfo_set_where(GX_QUERYINFO* query_info, const GX_QUERYWHERE* where);

int32_t GX_attributeconstraint_create(GX_ATTRIBUTECONSTRAINT** attr_constraint);
void GX_attributeconstraint_free(GX_ATTRIBUTECONSTRAINT* attr_constraint);
int32_t GX_attributeconstraint_set_where_clauseW(GX_ATTRIBUTECONSTRAINT* attr_constraint,
                                                 const WChar* where_clause);
int32_t GX_attributeconstraint_set_where_clause(GX_ATTRIBUTECONSTRAINT* attr_constraint,
                                                const char* where_clause);
int32_t GX_attributeconstraint_set_dynamic_bind(GX_ATTRIBUTECONSTRAINT* attr_constraint,
                                                int16_t position, int32_t kob_type, int32_t length,
                                                void* data, uint16_t* indicator);

int32_t GX_spatialconstraint_create(GX_SPATIALCONSTRAINT** constraint);
void GX_spatialconstraint_free(GX_SPATIALCONSTRAINT* constraint);
int32_t GX_spatialconstraint_set_entity_type(GX_SPATIALCONSTRAINT* constraint, int32_t entity_type);
int32_t GX_spatialconstraint_set_predicateW(GX_SPATIALCONSTRAINT* constraint, int32_t predicate,
                                            const WChar* predicate_spec,
                                            const GX_SHAPESOURCE* secondary_shapesrc);
int32_t GX_spatialconstraint_set_predicate(GX_SPATIALCONSTRAINT* constraint, int32_t predicate,
                                           const char* predicate_spec,
                                           const GX_SHAPESOURCE* secondary_shapesrc);
// What the source lacks stays as it was in the constraint.
int32_t GX_spatialconstraint_set_shapesource(GX_SPATIALCONSTRAINT* constraint,
                                             const GX_SHAPESOURCE* primary_shapesrc);

int32_t GX_shapesource_create(GX_SHAPESOURCE** shapesource);
void GX_shapesource_free(GX_SHAPESOURCE* shapesource);
int32_t GX_shapesource_set_columnW(GX_SHAPESOURCE* shapesource, const WChar* table,
                                   const WChar* column);
int32_t GX_shapesource_set_column(GX_SHAPESOURCE* shapesource, const char* table,
                                  const char* column);
int32_t GX_shapesource_set_envelope(GX_SHAPESOURCE* shapesource, const GX_ENVELOPE* envelope);
int32_t GX_shapesource_set_idW(GX_SHAPESOURCE* shapesource, const WChar* table, const WChar* column,
                               int64_t shape_id);
int32_t GX_shapesource_set_id64(GX_SHAPESOURCE* shapesource, const char* table, const char* column,
                                int64_t shape_id);
int32_t GX_shapesource_set_id(GX_SHAPESOURCE* shapesource, const char* table, const char* column,
                              int32_t shape_id);
// There can be only one.
int32_t GX_shapesource_set_shape(GX_SHAPESOURCE* shapesource, const GX_SHAPE* shape);

int32_t GX_xmlconstraint_create(GX_XMLCONSTRAINT** constraint);
void GX_xmlconstraint_free(GX_XMLCONSTRAINT* constraint);
int32_t GX_xmlconstraint_set_xml_columnW(GX_XMLCONSTRAINT* constraint, const WChar* table,
                                         const WChar* column);
int32_t GX_xmlconstraint_set_xml_column(GX_XMLCONSTRAINT* constraint, const char* table,
                                        const char* column);
int32_t GX_xmlconstraint_set_xpath_constraintW(GX_XMLCONSTRAINT* constraint,
                                               const WChar* xpath_expr);
int32_t GX_xmlconstraint_set_xpath_constraint(GX_XMLCONSTRAINT* constraint, const char* xpath_expr);

namespace kob {

// What the parts own; the records themselves stay, empty.
void release(GX_QUERYSELECT& select);
void release(GX_QUERYWHERE& where);

}  // namespace kob

#endif  // KOB_CLIENT_STREAM_QUERY_PARTS_H_
