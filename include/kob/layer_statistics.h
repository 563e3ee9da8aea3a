/* Statistics of layers, and of what queries find in extents. */
#ifndef KOB_LAYER_STATISTICS_H
#define KOB_LAYER_STATISTICS_H

#include "kob/query.h"
#include "kob/statistics.h"
#include "kob/types.h"

/* What functions without W give. */
typedef struct GX_SI_STATS_32_A {
  char table[420];
  char column[129];
  int32_t nGrids;
  GX_GRID_STATS_32 grids[3];
} GX_SI_STATS_32_A;

/* Functions without 64 give 32-bit counts, or GXE_OVERFLOW_32BIT. */
GX_API int32_t GX_layer_get_statistics64W(GX_CONNECTION* handle, const WChar* table,
                                          const WChar* column, GX_LAYER_STATS* stats);
GX_API int32_t GX_layer_get_statistics64(GX_CONNECTION* handle, const char* table,
                                         const char* column, GX_LAYER_STATS* stats);
GX_API int32_t GX_layer_get_statisticsW(GX_CONNECTION* handle, const WChar* table,
                                        const WChar* column, GX_LAYER_STATS_32* stats);
GX_API int32_t GX_layer_get_statistics(GX_CONNECTION* handle, const char* table, const char* column,
                                       GX_LAYER_STATS_32* stats);
GX_API int32_t GX_layer_get_si_statistics64W(GX_CONNECTION* handle, const WChar* table,
                                             const WChar* column, GX_SI_STATS* stats);
GX_API int32_t GX_layer_get_si_statistics64(GX_CONNECTION* handle, const char* table,
                                            const char* column, GX_SI_STATS* stats);
GX_API int32_t GX_layer_get_si_statisticsW(GX_CONNECTION* handle, const WChar* table,
                                           const WChar* column, GX_SI_STATS_32* stats);
GX_API int32_t GX_layer_get_si_statistics(GX_CONNECTION* handle, const char* table,
                                          const char* column, GX_SI_STATS_32_A* stats);

/* Statistics of the rows that a query selects, with the values that its description has bound. Its
 * tables must be named. */
GX_API int32_t GX_stream_calculate_layer_statistics64(GX_STREAM* stream,
                                                      const GX_QUERYINFO* query_info,
                                                      GX_LAYER_STATS* stats);
GX_API int32_t GX_stream_calculate_layer_statistics(GX_STREAM* stream,
                                                    const GX_QUERYINFO* query_info,
                                                    GX_LAYER_STATS_32* stats);

/* What lies in the cells of each searched extent. Lists are null when there is nothing. A shape
 * counts where the middle of its envelope lies. In degrees, and on maps that go around the earth, an
 * extent may lie beyond the end, as a filter may (kob/stream.h). */
GX_API int32_t GX_stream_calculate_extent_stats64(GX_STREAM* stream, const GX_QUERYINFO* query_info,
                                                  uint32_t statisticsFlags, int32_t nEnvp,
                                                  const GX_EXTENT_STATS_ENVP* searchEnvp,
                                                  int32_t* nExtents, GX_EXTENT_STATS** extentStats);
GX_API int32_t GX_stream_calculate_extent_stats(GX_STREAM* stream, const GX_QUERYINFO* query_info,
                                                uint32_t statisticsFlags, int32_t nEnvp,
                                                const GX_EXTENT_STATS_ENVP* searchEnvp,
                                                int32_t* nExtents,
                                                GX_EXTENT_STATS_32** extentStats);
GX_API void GX_extent_stats_free64(GX_EXTENT_STATS* extentStats);
GX_API void GX_extent_stats_free(GX_EXTENT_STATS_32* extentStats);

#endif
