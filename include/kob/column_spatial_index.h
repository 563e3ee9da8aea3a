/* The spatial index of a column, and how it is described. */
#ifndef KOB_COLUMN_SPATIAL_INDEX_H
#define KOB_COLUMN_SPATIAL_INDEX_H

#include "kob/shape_properties.h"
#include "kob/spatial_index.h"

/* A new description has no extent: its least values are GX_EMPTY_MIN, its greatest GX_EMPTY_MAX. */
GX_API int32_t GX_spatial_indexinfo_create(GX_SPATIAL_INDEXINFO** index);
GX_API void GX_spatial_indexinfo_free(GX_SPATIAL_INDEXINFO* index);
/* Room for 303 units, and for 32. */
GX_API int32_t GX_spatial_indexinfo_get_nameW(const GX_SPATIAL_INDEXINFO* index, WChar* index_name);
GX_API int32_t GX_spatial_indexinfo_get_name(const GX_SPATIAL_INDEXINFO* index, char* index_name);
GX_API int32_t GX_spatial_indexinfo_set_nameW(GX_SPATIAL_INDEXINFO* index, const WChar* name);
GX_API int32_t GX_spatial_indexinfo_set_name(GX_SPATIAL_INDEXINFO* index, const char* name);
GX_API int32_t GX_spatial_indexinfo_get_config_keyword(const GX_SPATIAL_INDEXINFO* index,
                                                       char* config_keyword);
GX_API int32_t GX_spatial_indexinfo_set_config_keyword(GX_SPATIAL_INDEXINFO* index,
                                                       const char* config_keyword);
/* Null takes an extent away. */
GX_API int32_t GX_spatial_indexinfo_get_envelope(const GX_SPATIAL_INDEXINFO* index,
                                                 GX_ENVELOPE* envelope);
GX_API int32_t GX_spatial_indexinfo_set_envelope(GX_SPATIAL_INDEXINFO* index,
                                                 const GX_ENVELOPE* envelope);
GX_API int32_t GX_spatial_indexinfo_get_zmextent(const GX_SPATIAL_INDEXINFO* index,
                                                 GX_ZM_RANGE* zmextent);
GX_API int32_t GX_spatial_indexinfo_set_zmextent(GX_SPATIAL_INDEXINFO* index,
                                                 const GX_ZM_RANGE* zmextent);
/* Three sizes, and four values of the DBMS's own. */
GX_API int32_t GX_spatial_indexinfo_get_grid_size(const GX_SPATIAL_INDEXINFO* index,
                                                  double* grid_size);
GX_API int32_t GX_spatial_indexinfo_set_grid_size(GX_SPATIAL_INDEXINFO* index,
                                                  const double* grid_size);
GX_API int32_t GX_spatial_indexinfo_get_SS_grids(const GX_SPATIAL_INDEXINFO* index, int32_t* grids);
GX_API int32_t GX_spatial_indexinfo_set_SS_grids(GX_SPATIAL_INDEXINFO* index, const int32_t* grids);
GX_API int32_t GX_spatial_indexinfo_get_cells_per_object(const GX_SPATIAL_INDEXINFO* index,
                                                         int32_t* cells_per_object);
GX_API int32_t GX_spatial_indexinfo_set_cells_per_object(GX_SPATIAL_INDEXINFO* index,
                                                         int32_t cells_per_object);
/* Which shapes there are: GX_POINT_TYPE_MASK and its like. */
GX_API int32_t GX_spatial_indexinfo_get_eflags(const GX_SPATIAL_INDEXINFO* index, int32_t* eflags);
GX_API int32_t GX_spatial_indexinfo_set_eflags(GX_SPATIAL_INDEXINFO* index, int32_t eflags);
/* Copies, into a reference of the caller's or out of it. */
GX_API int32_t GX_spatial_indexinfo_get_coordref(GX_SPATIAL_INDEXINFO* index,
                                                 GX_COORDREF* coordref);
GX_API int32_t GX_spatial_indexinfo_set_coordref(GX_SPATIAL_INDEXINFO* index,
                                                 const GX_COORDREF* coordref);

/* The index of a spatial column. SQLite has one for each layer, which can only be rebuilt. */
GX_API int32_t GX_table_create_spatial_index_with_infoW(GX_CONNECTION* handle, const WChar* table,
                                                        const WChar* column,
                                                        const GX_SPATIAL_INDEXINFO* index);
GX_API int32_t GX_table_create_spatial_index_with_info(GX_CONNECTION* handle, const char* table,
                                                       const char* column,
                                                       const GX_SPATIAL_INDEXINFO* index);
GX_API int32_t GX_table_describe_spatial_indexW(GX_CONNECTION* handle, const WChar* table,
                                                const WChar* column, GX_SPATIAL_INDEXINFO* index);
GX_API int32_t GX_table_describe_spatial_index(GX_CONNECTION* handle, const char* table,
                                               const char* column, GX_SPATIAL_INDEXINFO* index);
GX_API int32_t GX_table_drop_spatial_indexW(GX_CONNECTION* handle, const WChar* table,
                                            const WChar* column);
GX_API int32_t GX_table_drop_spatial_index(GX_CONNECTION* handle, const char* table,
                                           const char* column);
/* The extents and the three grid sizes may be null. */
GX_API int32_t GX_table_create_spatial_indexW(GX_CONNECTION* handle, const WChar* table,
                                              const WChar* column, int32_t eflags,
                                              GX_COORDREF* coordref, const GX_ENVELOPE* xy_envp,
                                              const GX_ZM_RANGE* zm_extent,
                                              const double* grid_size);
GX_API int32_t GX_table_create_spatial_index(GX_CONNECTION* handle, const char* table,
                                             const char* column, int32_t eflags,
                                             GX_COORDREF* coordref, const GX_ENVELOPE* xy_envp,
                                             const GX_ZM_RANGE* zm_extent, const double* grid_size);
/* GXE_DBMS_UNSUPPORTED in SQLite and PostgreSQL, which have one kind of index. */
GX_API int32_t GX_table_alter_spatial_index(GX_CONNECTION* handle, const WChar* table,
                                            const WChar* column, int32_t indexType);
GX_API int32_t GX_table_rebuild_spatial_indexW(GX_CONNECTION* handle, const WChar* table,
                                               const WChar* column);
GX_API int32_t GX_table_rebuild_spatial_index(GX_CONNECTION* handle, const char* table,
                                              const char* column);

#endif
