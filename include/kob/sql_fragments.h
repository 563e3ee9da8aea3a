/*
 * Pieces of SQL in the DBMS's own words, for applications that write their own statements. The
 * server makes them; one that its DBMS has no words for gives GXE_DBMS_UNSUPPORTED.
 */
#ifndef KOB_SQL_FRAGMENTS_H
#define KOB_SQL_FRAGMENTS_H

#include "kob/analysis.h"

/*
 * Conditions. Shape types are those of the shape library: 1, 2, 4 and 8, and 257, 258, 260 and 264
 * for shapes of several parts. The column may be "table.column". The spatial condition has a marker
 * that takes a shape as text, such as "POLYGON ((...))"; so any SQL can have a window, joins too:
 *
 *   GX_connection_get_spatial_filter_sql(connection, "places.shape", 11, 0, NULL, condition);
 *   GX_stream_set_dynamic_bind(stream, 1, GX_STRING_TYPE, sizeof window, window, &value_present);
 *
 * It finds what a filter of a stream does: in degrees, and on maps that go around the earth, the
 * shape may lie beyond the end, and from 170 to 190 it finds what is at -175. A shape that is kept
 * in parts on both sides of the 180th meridian is taken for one. The same holds for
 * analyses and joins. But here what lies exactly at a pole is on the border of a window up to
 * there. In PostgreSQL a condition that was made before its layer got the first shapes that go on
 * farther than 20 degrees behind the end may miss these at their other place.
 *
 * In PostgreSQL the index of the layer finds the rows, unless the relation may hold for shapes that
 * are far apart; SQLite looks at each row that other conditions leave. Spatial filters of a stream
 * use the index always.
 *
 * A filter type of 0 or 1 compares envelopes; 8 takes a relation of 9 characters, in which the
 * column's shape comes first: "T*F**F***" finds what lies in the window. In a stream's filter
 * (SM_CBM) it comes second. There are no others. Room for 1,062 characters, 806 for the filter by
 * shape type, 641 per column for the hash.
 */
GX_API int32_t GX_connection_get_spatial_filter_sqlW(GX_CONNECTION* handle,
                                                     const WChar* column_name,
                                                     int32_t native_spatial_type,
                                                     int32_t filter_type, const WChar* cbm_matrix,
                                                     WChar* sql_filter);
GX_API int32_t GX_connection_get_spatial_filter_sql(GX_CONNECTION* handle, const char* column_name,
                                                    int32_t native_spatial_type,
                                                    int32_t filter_type, const char* cbm_matrix,
                                                    char* sql_filter);
GX_API int32_t GX_connection_get_entity_filter_sql(GX_CONNECTION* handle, const WChar* shape_col,
                                                   int32_t native_spatial_type,
                                                   int32_t tq_shape_type, WChar* sql_filter);
GX_API int32_t GX_connection_get_srid_shapetype_filter_sql(GX_CONNECTION* handle,
                                                           const WChar* column_name,
                                                           int32_t native_spatial_type,
                                                           int32_t srid, int32_t tq_shape_type,
                                                           WChar* sql_filter);
GX_API int32_t GX_connection_get_oid_hash_sql(GX_CONNECTION* handle, int16_t num_columns,
                                              const WChar* const* columns, WChar* sql_expression);
/* A condition on the rows of a common table expression, by their status. Only type 1. */
GX_API int32_t GX_connection_get_cte_filter(GX_CONNECTION* handle, int32_t cte_filter_type,
                                            WChar* cte_filter);

/* Results page by page. The clause has markers for the offset and the number of rows; the order
 * says which comes first: 1 the offset, 2 the number; 0 when there are none. */
GX_API int32_t GX_connection_get_pagination_support(GX_CONNECTION* handle, int32_t* support_level);
GX_API int32_t GX_connection_get_pagination_bind_order(GX_CONNECTION* handle, int32_t* bind_order);
GX_API int32_t GX_connection_get_pagination_sqlW(GX_CONNECTION* handle, const WChar* order_by,
                                                 WChar* paginate_clause);
GX_API int32_t GX_connection_get_pagination_sql(GX_CONNECTION* handle, const char* order_by,
                                                char* paginate_clause);

/* Whole statements, which are the caller's to free. */
GX_API int32_t GX_connection_get_spatial_analysis_sql(GX_CONNECTION* handle,
                                                      const GX_DBANALYSISINFO* db_analysisinfo,
                                                      WChar** sql_stmt);
GX_API int32_t GX_connection_get_spatial_join_sql(GX_CONNECTION* handle,
                                                  const GX_DBSPATIALJOININFO* db_spatialjoininfo,
                                                  WChar** sql_stmt);
/* Keeps the result of an analysis as a table or a view. */
GX_API int32_t GX_connection_materialize_spatial_analysis_sql(GX_CONNECTION* handle,
                                                              const WChar* sql_stmt,
                                                              const WChar* table_name,
                                                              int32_t create_view);

#endif
