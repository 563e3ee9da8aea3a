/*
 * Tables whose shapes are gathered into cells for small scales: a map of a whole country draws some
 * thousand cells with their counts and means in place of millions of shapes. GX_AGGREGATELODINFO
 * (aggregate_lod.h) says which grids, coordinate references, levels and statistics there are.
 *
 * Cells are counted when they are asked for, and never out of date. PostgreSQL keeps those of a
 * static description, which follow every edit; SQLite serves it like any other. Statements of SQL
 * see the rows as they lie in the table, also those of one with versions. Other databases answer
 * GXE_DBMS_UNSUPPORTED.
 */
#ifndef KOB_TABLE_CELLS_H
#define KOB_TABLE_CELLS_H

#include "kob/aggregate_lod.h"

/*
 * The references are that of the layer, by its own number or the code of its system: any other
 * gives GXE_INVALID_PARAMETER. A static description names its levels, up to 10 for geohashes and to
 * 26 for the other grids. The side table of the extended form is told again, and never made.
 */
GX_API int32_t GX_table_aggregate_enable_lod(GX_CONNECTION* handle,
                                             const GX_AGGREGATELODINFO* agg_lod,
                                             const WChar* spat_col);
GX_API int32_t GX_table_aggregate_enable_lod_extended(GX_CONNECTION* handle,
                                                      const GX_AGGREGATELODINFO* agg_lod,
                                                      const WChar* spat_col,
                                                      const WChar* side_table_name);
GX_API int32_t GX_table_aggregate_disable_lod(GX_CONNECTION* handle, const WChar* table_name);
/* Into a live record, which stays as it was after a failure. */
GX_API int32_t GX_table_aggregate_describe(GX_CONNECTION* handle, const WChar* table_name,
                                           GX_AGGREGATELODINFO* agg_lod);
/* Makes maps of kept cells fast again: they take longer with each edit since the last call. */
GX_API int32_t GX_table_aggregate_update_static_stats(GX_CONNECTION* handle,
                                                      const WChar* table_name,
                                                      const WChar* spat_col,
                                                      const GX_AGGREGATELODINFO* agg_lod);
/* The bin type stays as it was for a table of the engine's own, which never has cells. */
GX_API int32_t GX_table_aggregate_is_enabled(GX_CONNECTION* handle, const WChar* table_name,
                                             int32_t* is_enabled, int32_t* bin_type);

/* Would the cells be made for this very query? `spat_col` has room for 129 units. */
GX_API int32_t GX_table_aggregate_query_is_dynamic(GX_CONNECTION* handle, const WChar* table_name,
                                                   int32_t bin_type, int32_t srid, int32_t lod,
                                                   int32_t has_where_clause, int16_t num_agg_stats,
                                                   const GX_STAT_DESC* aggregate_stats,
                                                   int32_t* is_dynamic, WChar* spat_col);
/* Mean and deviation of a statistic over the cells of each level, from min_lod to max_lod: the
 * arrays have room for max_lod - min_lod + 1 values. Cells without a value count for none. */
GX_API int32_t GX_table_aggregate_get_field_lod_stats(
    GX_CONNECTION* handle, const WChar* table_name, GX_STAT_DESC summary_stat, int32_t bin_type,
    int32_t srid, int32_t min_lod, int32_t max_lod, const WChar* where_clause, int32_t cache_type,
    double* lod_mean, double* lod_stddev);
/*
 * The SQL that reads the cells of one level: their codes as `bin`, their outlines under the name of
 * the shape column, and each statistic under its second name. A row belongs to the cell that holds
 * the centre of its envelope. Rows beyond the grid have one of their own, without code and outline.
 *
 * Clause and filter, as GX_connection_get_spatial_filter_sql writes it, leave out rows; together
 * they may have one marker. GX_shape_extend_to_bin lets a window grow to whole cells, and for
 * another map GX_stream_set_output_coordref projects the outlines, which end where that map does.
 */
GX_API int32_t GX_table_aggregate_generate_lod_query(
    GX_CONNECTION* handle, const WChar* table_name, int32_t bin_type, int32_t srid,
    int16_t num_agg_stats, const GX_STAT_DESC* aggregate_stats, const WChar* user_where_clause,
    const WChar* spatial_filter, const WChar* spat_col, int32_t force_dynamic, int32_t lod,
    int32_t tessl_grid_x, int32_t tessl_grid_y, WChar** sql_stmt);
/* Gives the text back and makes the pointer null. */
GX_API void GX_table_aggregate_free_sql(WChar** sql_stmt);

#endif
