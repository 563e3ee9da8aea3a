/* A question about what lies in extents of tables. */
#ifndef KOB_EXTENT_STATS_QUERY_H
#define KOB_EXTENT_STATS_QUERY_H

#include "kob/layer_statistics.h"
#include "kob/types.h"

/* Gathers a question step by step in an opaque record and then asks it: which connection, tables,
   extent, depth, method and state. Callers hold only a pointer, so its layout can change without
   them, and everything goes through the setters and getters. Both execute functions take the
   record as const and hand their answer out separately, as a count and a list that the caller has
   to give back. */
typedef struct GX_EXTENT_STATS_QUERY GX_EXTENT_STATS_QUERY;

GX_API int32_t GX_extent_stats_query_create(GX_EXTENT_STATS_QUERY** extentStatsQuery);
/* Takes the pointer by value, so the caller's variable still holds the old address afterwards and
   must not be used again. */
GX_API void GX_extent_stats_query_free(GX_EXTENT_STATS_QUERY* extentStatsQuery);

/* The connection stays the caller's, and must be open when the question is asked. */
GX_API int32_t GX_extent_stats_query_set_connection(GX_EXTENT_STATS_QUERY* extentStatsQuery,
                                                    GX_CONNECTION* connection);
GX_API int32_t GX_extent_stats_query_get_connection(const GX_EXTENT_STATS_QUERY* extentStatsQuery,
                                                    GX_CONNECTION** connection);

/* 0, 1 or 2. By the last one each level of cells is counted, down to the greatest depth. */
GX_API int32_t GX_extent_stats_query_set_estimation_method(GX_EXTENT_STATS_QUERY* extentStatsQuery,
                                                           uint32_t extentStatsMethod);
GX_API int32_t GX_extent_stats_query_get_estimation_method(
    const GX_EXTENT_STATS_QUERY* extentStatsQuery, uint32_t* extentStatsMethod);
GX_API int32_t GX_extent_stats_query_set_tablesW(GX_EXTENT_STATS_QUERY* extentStatsQuery,
                                                 int32_t num_tables, const WChar* const* tables);
GX_API int32_t GX_extent_stats_query_set_tables(GX_EXTENT_STATS_QUERY* extentStatsQuery,
                                                int32_t num_tables, const char* const* tables);
GX_API int32_t GX_extent_stats_query_get_tablesW(const GX_EXTENT_STATS_QUERY* extentStatsQuery,
                                                 int32_t* num_tables, WChar*** tables);
GX_API int32_t GX_extent_stats_query_get_tables(const GX_EXTENT_STATS_QUERY* extentStatsQuery,
                                                int32_t* num_tables, char*** tables);
/* No count is needed here, unlike with GX_database_free_list. The W form belongs to lists from
   GX_extent_stats_query_get_tablesW, the other one to those of GX_extent_stats_query_get_tables. */
GX_API void GX_extent_stats_query_free_tablesW(WChar** tables);
GX_API void GX_extent_stats_query_free_tables(char** tables);
/* Extent and depth travel in one call: to change only one of them, read both with
   GX_extent_stats_query_get_search_extent and pass the other again. */
GX_API int32_t GX_extent_stats_query_set_search_extent(GX_EXTENT_STATS_QUERY* extentStatsQuery,
                                                       const GX_ENVELOPE* envelope,
                                                       uint32_t maxDepth);
GX_API int32_t GX_extent_stats_query_get_search_extent(
    const GX_EXTENT_STATS_QUERY* extentStatsQuery, GX_ENVELOPE* envelope, uint32_t* maxDepth);
GX_API int32_t GX_extent_stats_query_set_state(GX_EXTENT_STATS_QUERY* extentStatsQuery,
                                               int32_t state_id);
GX_API int32_t GX_extent_stats_query_get_state(const GX_EXTENT_STATS_QUERY* extentStatsQuery,
                                               int32_t* state_id);

/* The lists are given back with GX_extent_stats_free64 and GX_extent_stats_free. */
GX_API int32_t GX_extent_stats_query_execute64(const GX_EXTENT_STATS_QUERY* extentStatsQuery,
                                               int32_t* nExtents, GX_EXTENT_STATS** extentStats);
/* Gives records of GX_EXTENT_STATS_32, while the 64 form gives GX_EXTENT_STATS. The two types are
   not interchangeable, so each list needs the free function of its own form. */
GX_API int32_t GX_extent_stats_query_execute(const GX_EXTENT_STATS_QUERY* extentStatsQuery,
                                             int32_t* nExtents, GX_EXTENT_STATS_32** extentStats);

#endif
