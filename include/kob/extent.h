/*
 * How far shapes reach, as the server finds it out. Without any shape an envelope is empty: its
 * least values are GX_EMPTY_MIN, its greatest GX_EMPTY_MAX. Ranges of z and measures are four
 * doubles: least z, least measure, greatest z, greatest measure.
 */
#ifndef KOB_EXTENT_H
#define KOB_EXTENT_H

#include "kob/layer.h"
#include "kob/query.h"
#include "kob/stream.h"

/*
 * Extents of a layer, of the rows in a log file, of the first layer in a query. The construct, with
 * tables and a where clause, may be null. With use_index the answer comes at once, whatever the
 * number of shapes, rounded outwards to 32 bits (up to a metre in large numbers), and there can be
 * no where clause. minz and maxz may be null. The description of
 * a query has tables, but no columns. Its markers take the values that it has bound; other clauses
 * can have none.
 *
 * Of a table with branches the extent of all shapes goes around what any branch has or had, and in
 * a SQLite store also around what any state of a table with versions has. A where clause asks the
 * rows of the base state. A stream tells the extent at its state.
 */
GX_API int32_t GX_layer_calculate_extentW(GX_CONNECTION* handle, const WChar* table,
                                          const WChar* column, int32_t use_index,
                                          GX_ENVELOPE* envelope, double* minz, double* maxz,
                                          const GX_SQL_CONSTRUCT* construct);
GX_API int32_t GX_layer_calculate_extent(GX_CONNECTION* handle, const char* table,
                                         const char* column, int32_t use_index,
                                         GX_ENVELOPE* envelope, double* minz, double* maxz,
                                         const GX_SQL_CONSTRUCT_A* construct);
GX_API int32_t GX_log_calculate_extentW(GX_CONNECTION* handle, const WChar* logname,
                                        GX_ENVELOPE* envelope, double* minz, double* maxz,
                                        const GX_SQL_CONSTRUCT* construct);
GX_API int32_t GX_log_calculate_extent(GX_CONNECTION* handle, const char* logname,
                                       GX_ENVELOPE* envelope, double* minz, double* maxz,
                                       const GX_SQL_CONSTRUCT_A* construct);
GX_API int32_t GX_stream_calculate_layer_extent(GX_STREAM* stream, const GX_QUERYINFO* query_info,
                                                GX_ENVELOPE* envelope, double* minz, double* maxz);

/* Extents of a column in what a SELECT gives, and of one in a table. */
GX_API int32_t GX_query_get_spatial_extent(GX_CONNECTION* handle, const WChar* sql,
                                           const WChar* column, int32_t spatial_type, int32_t srid,
                                           GX_ENVELOPE* envelope, double* zm_range);
GX_API int32_t GX_table_get_spatial_extentW(GX_CONNECTION* handle, const WChar* table,
                                            const WChar* column, int32_t spatial_type, int32_t srid,
                                            GX_ENVELOPE* envelope, double* zm_range);
GX_API int32_t GX_table_get_spatial_extent(GX_CONNECTION* handle, const char* table,
                                           const char* column, int32_t spatial_type, int32_t srid,
                                           GX_ENVELOPE* envelope, double* zm_range);
/* The extent of the shapes whose envelopes meet the selecting one. */
GX_API int32_t GX_table_get_spatial_selection_extent(GX_CONNECTION* handle, const WChar* table,
                                                     const WChar* column,
                                                     const GX_ENVELOPE* selecting_ext,
                                                     GX_ENVELOPE* selected_ext);

/* An extent that an application sets is told in place of the real one until it is cleared. */
GX_API int32_t GX_table_set_stored_spatial_extent(GX_CONNECTION* handle, const WChar* table,
                                                  const WChar* column, const GX_ENVELOPE* envelope,
                                                  const double* zm_range);
GX_API int32_t GX_table_clear_stored_spatial_extent(GX_CONNECTION* handle, const WChar* table,
                                                    const WChar* column);

#endif
