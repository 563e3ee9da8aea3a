/* What a column holds, over the rows that a query selects. */
#ifndef KOB_COLUMN_STATISTICS_H
#define KOB_COLUMN_STATISTICS_H

#include "kob/connection.h"
#include "kob/query.h"
#include "kob/statistics.h"
#include "kob/stream.h"

/*
 * `mask` says what is wanted: GX_STATS_COUNT and its like. Rows without a value don't count, and an
 * empty column counts all rows, which is then the only thing that may be asked. Least, mean and
 * greatest are those of numbers and dates, these as OLE dates; of other columns they are refused
 * with GXE_INVALID_COLUMN_TYPE. The deviation is that of a sample.
 *
 * The `max_distinct` most frequent values come with their numbers, in that order; 0 brings all of
 * them. Functions without W give the texts of GX_STRING_TYPE in UTF-8, those of
 * GX_NSTRING_TYPE are always wide. Those without 64 refuse a count beyond 32 bits with
 * GXE_OVERFLOW_32BIT.
 *
 * On a stream its spatial filters and its state hold, and markers take the values that the
 * description has bound. It must be free: GXE_STREAM_IN_PROGRESS.
 */
GX_API int32_t GX_stream_calculate_table_statistics64W(GX_STREAM* stream, const WChar* column,
                                                       int32_t mask, const GX_QUERYINFO* query_info,
                                                       int32_t max_distinct, GX_STATS** stats);
GX_API int32_t GX_stream_calculate_table_statistics64(GX_STREAM* stream, const char* column,
                                                      int32_t mask, const GX_QUERYINFO* query_info,
                                                      int32_t max_distinct, GX_STATS** stats);
GX_API int32_t GX_stream_calculate_table_statisticsW(GX_STREAM* stream, const WChar* column,
                                                     int32_t mask, const GX_QUERYINFO* query_info,
                                                     int32_t max_distinct, GX_STATS** stats);
GX_API int32_t GX_stream_calculate_table_statistics(GX_STREAM* stream, const char* column,
                                                    int32_t mask, const GX_QUERYINFO* query_info,
                                                    int32_t max_distinct, GX_STATS** stats);

GX_API int32_t GX_table_calculate_stats64W(GX_CONNECTION* handle, const WChar* column, int32_t mask,
                                           const GX_SQL_CONSTRUCT* construct, int32_t max_distinct,
                                           GX_STATS** stats);
GX_API int32_t GX_table_calculate_stats64(GX_CONNECTION* handle, const char* column, int32_t mask,
                                          const GX_SQL_CONSTRUCT_A* construct, int32_t max_distinct,
                                          GX_STATS** stats);
GX_API int32_t GX_table_calculate_statsW(GX_CONNECTION* handle, const WChar* column, int32_t mask,
                                         const GX_SQL_CONSTRUCT* construct, int32_t max_distinct,
                                         GX_STATS** stats);
GX_API int32_t GX_table_calculate_stats(GX_CONNECTION* handle, const char* column, int32_t mask,
                                        const GX_SQL_CONSTRUCT_A* construct, int32_t max_distinct,
                                        GX_STATS** stats);

/* All four are one function. */
GX_API void GX_table_free_stats64W(GX_STATS* stats);
GX_API void GX_table_free_stats64(GX_STATS* stats);
GX_API void GX_table_free_statsW(GX_STATS* stats);
GX_API void GX_table_free_stats(GX_STATS* stats);

/*
 * Lets the DBMS look at the table anew, or at one of its indexes, so that it plans well. `keyword`
 * says which of its statistics, as the server numbers them: 246 is all that it knows, and the only
 * one but for 32 where the database has no tables of the engine. Index and mode may be null.
 */
GX_API int32_t GX_table_update_dbms_statsW(GX_CONNECTION* handle, const WChar* table,
                                           const WChar* index, const WChar* mode, int32_t keyword);
GX_API int32_t GX_table_update_dbms_stats(GX_CONNECTION* handle, const char* table,
                                          const char* index, const char* mode, int32_t keyword);

#endif
