/*
 * How the shapes of a table are gathered into cells for small scales: which grids, how many levels,
 * which statistics. The record is given to the functions on tables.
 */
#ifndef KOB_AGGREGATE_LOD_H
#define KOB_AGGREGATE_LOD_H

#include "kob/analysis.h"

/* A new record has free slots for so many entries, which are filled first; those of grids
 * and references may stay free. What is no live record gives GXE_BAD_AGGREGATELODINFO. */
GX_API int32_t GX_aggregatelodinfo_create(GX_AGGREGATELODINFO** agg_lod, int16_t num_bin_types,
                                          int16_t num_srids, int16_t num_stat_descs);
/* With `free_parts` only the arrays are freed: the record is empty then. */
GX_API void GX_aggregatelodinfo_free(GX_AGGREGATELODINFO* agg_lod, int32_t free_parts);

/* 1 to 420 characters. */
GX_API int32_t GX_aggregatelodinfo_set_table_name(GX_AGGREGATELODINFO* agg_lod,
                                                  const WChar* table_name);

/* An entry that is there already is not added again. */
GX_API int32_t GX_aggregatelodinfo_add_bin_type(GX_AGGREGATELODINFO* agg_lod, int32_t bin_type);
GX_API int32_t GX_aggregatelodinfo_add_srid(GX_AGGREGATELODINFO* agg_lod, int32_t srid);
/* The address of a pointer to an array of records, not an array of pointers. */
GX_API int32_t GX_aggregatelodinfo_set_stat_descs(GX_AGGREGATELODINFO* agg_lod,
                                                  int16_t num_stat_descs, GX_STAT_DESC** stat_desc);

/* Copies, free slots included, to be given back with the functions below. Bin types are only told
 * of a table that is enabled. */
GX_API int32_t GX_aggregatelodinfo_get_bin_types(const GX_AGGREGATELODINFO* agg_lod,
                                                 int16_t* num_bin_types, int32_t** bin_types);
GX_API int32_t GX_aggregatelodinfo_get_srids(const GX_AGGREGATELODINFO* agg_lod, int16_t* num_srids,
                                             int32_t** srid_array);
GX_API int32_t GX_aggregatelodinfo_get_stat_descs(const GX_AGGREGATELODINFO* agg_lod,
                                                  int16_t* num_stats, GX_STAT_DESC** stat_desc);
GX_API void GX_aggregatelodinfo_free_bin_types(int16_t num_bin_types, int32_t* bin_types);
GX_API void GX_aggregatelodinfo_free_srids(int16_t num_srids, int32_t* srid_array);
GX_API void GX_aggregatelodinfo_free_stat_descs(int16_t num_stats, GX_STAT_DESC* stat_descs);

/* Levels of detail, from 1 on. */
GX_API int32_t GX_aggregatelodinfo_get_lods(const GX_AGGREGATELODINFO* agg_lod, int32_t* min_lod,
                                            int32_t* max_lod);
GX_API int32_t GX_aggregatelodinfo_set_lods(GX_AGGREGATELODINFO* agg_lod, int16_t min_lod,
                                            int16_t max_lod);

/* 1, 0, or -99 while nobody has said it. */
GX_API int32_t GX_aggregatelodinfo_is_enabled(const GX_AGGREGATELODINFO* agg_lod);
GX_API int32_t GX_aggregatelodinfo_set_enabled(GX_AGGREGATELODINFO* agg_lod, int32_t is_enabled);
/* Are the cells kept in a table of their own? */
GX_API int32_t GX_aggregatelodinfo_is_static(const GX_AGGREGATELODINFO* agg_lod);
GX_API int32_t GX_aggregatelodinfo_set_static(GX_AGGREGATELODINFO* agg_lod, int32_t is_static);

#endif
