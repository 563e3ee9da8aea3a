/*
 * Making the requests of kob/analysis.h. The functions that take them are in kob/sql_fragments.h
 * and kob/connection_session.h.
 *
 * Setters copy what they are given. Null or an empty text takes a clause away. Operations:
 * 0 envelopes intersect, 1 buffer, 2 intersects, 3 touches, 4 overlaps, 5 crosses, 6 within, 7
 * contains; GXE_UNSUPPORTED for one that does not fit. In the clauses of a join a column that both
 * tables have needs its table in front.
 *
 * A join gives each row of the target table ("tgt") once, with statistics of the rows of the other
 * one ("join") that lie so to it: "within" is the target's part. For each town the zones in which
 * it lies, counted:
 *
 *   GX_dbspatialjoininfo_set_tgt_table_name(join, u"towns");
 *   GX_dbspatialjoininfo_set_tgt_column_name(join, u"shape");
 *   GX_dbspatialjoininfo_set_tgt_geom_id_column_name(join, u"id");  // which tells its rows apart
 *   GX_dbspatialjoininfo_set_tgt_column_list(join, 1, towns_name);  // {u"name"}
 *   GX_dbspatialjoininfo_set_join_table_name(join, u"zones");
 *   GX_dbspatialjoininfo_set_join_column_name(join, u"shape");
 *   GX_dbspatialjoininfo_set_join_spatial_operation(join, 6);
 *   GX_STAT_DESC wanted = {u"id", GX_COUNT_STATS, u"num_zones"}, *first = &wanted;
 *   GX_dbspatialjoininfo_set_aggregated_join_cols(join, 1, &first);
 *   GX_connection_get_spatial_join_sql(connection, join, &sql);     // gives name, num_zones
 *
 * An analysis gives rows of the target table: those that lie so to a row of the source table
 * ("src"), or with `predicate` 0 all others. Parcels within 50 m of trees:
 *
 *   GX_dbanalysisinfo_set_src_table_name(near, u"trees");
 *   GX_dbanalysisinfo_set_src_column_name(near, u"shape");
 *   GX_dbanalysisinfo_set_src_spatial_operation(near, 1);  // a buffer; 8: none
 *   GX_dbanalysisinfo_set_src_spatial_operation_param1(near, 50);
 *   GX_dbanalysisinfo_set_src_spatial_operation_param2(near, u"meter");  // else the layer's
 *   GX_dbanalysisinfo_set_tgt_table_name(near, u"parcels");
 *   GX_dbanalysisinfo_set_tgt_column_name(near, u"shape");
 *   GX_dbanalysisinfo_set_tgt_spatial_operation(near, 2, 1);  // 0: those far away
 *   GX_dbanalysisinfo_set_column_list(near, 1, parcels_id);  // {u"id"}, at least one
 *   GX_connection_get_spatial_analysis_sql(connection, near, &sql);
 *
 * What is round in a buffer is made of straight edges: in a named unit they lie up to a 13,000th of
 * the distance inside of it, else up to an 800th. What is so near the limit may be on the wrong
 * side.
 *
 * In degrees edges are straight in degrees, however long they are, and a buffer in a named unit ends
 * up to a 10,000th of the distance beside the true limit, beyond 1000 km up to a 5000th, or two
 * centimetres; what would need more than 100,000 points is coarser. With PostgreSQL it is up to a
 * 1000th, and up to a 50th in buffers of up to 200 km around lines, areas and several points that
 * are smaller than 5 degrees, most of all near 70 degrees north and south. Nothing is near to what
 * lies nowhere on the earth, as metres do in a layer of degrees.
 */
#ifndef KOB_ANALYSIS_INFO_H
#define KOB_ANALYSIS_INFO_H

#include "kob/analysis.h"

GX_API int32_t GX_dbanalysisinfo_create(GX_DBANALYSISINFO** info);
GX_API void GX_dbanalysisinfo_free(GX_DBANALYSISINFO* info);
GX_API int32_t GX_dbanalysisinfo_set_src_table_name(GX_DBANALYSISINFO* info, const WChar* name);
GX_API int32_t GX_dbanalysisinfo_set_src_column_name(GX_DBANALYSISINFO* info, const WChar* name);
GX_API int32_t GX_dbanalysisinfo_set_tgt_table_name(GX_DBANALYSISINFO* info, const WChar* name);
GX_API int32_t GX_dbanalysisinfo_set_tgt_column_name(GX_DBANALYSISINFO* info, const WChar* name);
GX_API int32_t GX_dbanalysisinfo_set_column_list(GX_DBANALYSISINFO* info, int32_t num_columns,
                                                 const WChar* const* columns);
GX_API int32_t GX_dbanalysisinfo_set_src_where_clause(GX_DBANALYSISINFO* info, const WChar* clause);
GX_API int32_t GX_dbanalysisinfo_set_tgt_where_clause(GX_DBANALYSISINFO* info, const WChar* clause);
GX_API int32_t GX_dbanalysisinfo_set_src_spatial_operation(GX_DBANALYSISINFO* info,
                                                           int32_t operation);
GX_API int32_t GX_dbanalysisinfo_set_src_spatial_operation_param1(GX_DBANALYSISINFO* info,
                                                                  double parameter);
GX_API int32_t GX_dbanalysisinfo_set_src_spatial_operation_param2(GX_DBANALYSISINFO* info,
                                                                  const WChar* parameter);
GX_API int32_t GX_dbanalysisinfo_set_tgt_spatial_operation(GX_DBANALYSISINFO* info,
                                                           int32_t operation, int32_t predicate);

GX_API int32_t GX_dbcalculatefieldinfo_create(GX_DBCALCULATEFIELDINFO** info);
GX_API void GX_dbcalculatefieldinfo_free(GX_DBCALCULATEFIELDINFO* info);
/* 0: from the table itself, 1: from a joined one. */
GX_API int32_t GX_dbcalculatefieldinfo_set_field_calc_type(GX_DBCALCULATEFIELDINFO* info,
                                                           int32_t field_calc_type);
GX_API int32_t GX_dbcalculatefieldinfo_set_tgt_table_name(GX_DBCALCULATEFIELDINFO* info,
                                                          const WChar* name);
GX_API int32_t GX_dbcalculatefieldinfo_set_tgt_column_name(GX_DBCALCULATEFIELDINFO* info,
                                                           const WChar* name);
GX_API int32_t GX_dbcalculatefieldinfo_set_tgt_where_clause(GX_DBCALCULATEFIELDINFO* info,
                                                            const WChar* clause);
GX_API int32_t GX_dbcalculatefieldinfo_set_field_value_expression(GX_DBCALCULATEFIELDINFO* info,
                                                                  const WChar* expression);
GX_API int32_t GX_dbcalculatefieldinfo_set_logfile(GX_DBCALCULATEFIELDINFO* info,
                                                   const WChar* logfile);
GX_API int32_t GX_dbcalculatefieldinfo_set_join_table_name(GX_DBCALCULATEFIELDINFO* info,
                                                           const WChar* name);
GX_API int32_t GX_dbcalculatefieldinfo_set_join_where_clause(GX_DBCALCULATEFIELDINFO* info,
                                                             const WChar* clause);
/* Rows belong together where these two columns are equal: the first is one of the table that is
 * changed, the second one of the joined table. */
GX_API int32_t GX_dbcalculatefieldinfo_set_join_primary_key(GX_DBCALCULATEFIELDINFO* info,
                                                            const WChar* name);
GX_API int32_t GX_dbcalculatefieldinfo_set_join_foreign_key(GX_DBCALCULATEFIELDINFO* info,
                                                            const WChar* name);

GX_API int32_t GX_dbspatialjoininfo_create(GX_DBSPATIALJOININFO** info);
GX_API void GX_dbspatialjoininfo_free(GX_DBSPATIALJOININFO* info);
GX_API int32_t GX_dbspatialjoininfo_set_join_table_name(GX_DBSPATIALJOININFO* info,
                                                        const WChar* name);
GX_API int32_t GX_dbspatialjoininfo_set_join_column_name(GX_DBSPATIALJOININFO* info,
                                                         const WChar* name);
GX_API int32_t GX_dbspatialjoininfo_set_tgt_table_name(GX_DBSPATIALJOININFO* info,
                                                       const WChar* name);
GX_API int32_t GX_dbspatialjoininfo_set_tgt_column_name(GX_DBSPATIALJOININFO* info,
                                                        const WChar* name);
GX_API int32_t GX_dbspatialjoininfo_set_tgt_geom_id_column_name(GX_DBSPATIALJOININFO* info,
                                                                const WChar* name);
GX_API int32_t GX_dbspatialjoininfo_set_tgt_column_list(GX_DBSPATIALJOININFO* info,
                                                        int32_t num_columns,
                                                        const WChar* const* columns);
GX_API int32_t GX_dbspatialjoininfo_set_tgt_where_clause(GX_DBSPATIALJOININFO* info,
                                                         const WChar* clause);
GX_API int32_t GX_dbspatialjoininfo_set_join_where_clause(GX_DBSPATIALJOININFO* info,
                                                          const WChar* clause);
/* The address of a pointer to an array of records, not an array of pointers:
 *   GX_STAT_DESC wanted[2], *first = wanted;
 *   GX_dbspatialjoininfo_set_aggregated_join_cols(info, 2, &first); */
GX_API int32_t GX_dbspatialjoininfo_set_aggregated_join_cols(GX_DBSPATIALJOININFO* info,
                                                             int16_t num_join_cols,
                                                             GX_STAT_DESC** agg_join_cols);
GX_API int32_t GX_dbspatialjoininfo_set_join_spatial_operation(GX_DBSPATIALJOININFO* info,
                                                               int32_t operation);
/* Only 0. */
GX_API int32_t GX_dbspatialjoininfo_set_spatial_join_type(GX_DBSPATIALJOININFO* info,
                                                          int32_t join_type);

#endif
