/*
 * What kind of shapes a query or a column gives.
 *
 * The shape type and the dimensions are those of a layer (GX_POINT_TYPE_MASK and the like,
 * GX_3D_MASK and GX_MEASURE_MASK); the spatial type is the DBMS's own.
 */
#ifndef KOB_SHAPE_PROPERTIES_H
#define KOB_SHAPE_PROPERTIES_H

#include "kob/column.h"
#include "kob/coordref.h"
#include "kob/layer.h"

/* Heights and measures. Where there are none, the least is GX_EMPTY_MIN and the greatest
 * GX_EMPTY_MAX. */
typedef struct GX_ZM_RANGE {
  double min_z, min_m, max_z, max_m;
} GX_ZM_RANGE;

/* The columns of a query, and what is known of its shape column. The arrays are the caller's to
 * free. The types, which say what the columns were before GX_UNICODE_STRING_TYPE_ONLY, and the
 * reference may be null. */
GX_API int32_t GX_query_get_properties_ex(GX_CONNECTION* handle, const WChar* query,
                                          int32_t* num_cols, GX_COLUMN_DEF** column_defs,
                                          int32_t** original_kob_types, int32_t* shape_type,
                                          int32_t* spatial_type, int32_t* srid, int32_t* data_dims,
                                          GX_COORDREF* coordref, int32_t* srid_type,
                                          int32_t* sidx_dims);
GX_API int32_t GX_query_get_propertiesW(GX_CONNECTION* handle, const WChar* query,
                                        int32_t* num_cols, GX_COLUMN_DEF** column_defs,
                                        int32_t* shape_type, int32_t* spatial_type, int32_t* srid,
                                        int32_t* data_dims, GX_COORDREF* coordref,
                                        int32_t* srid_type, int32_t* sidx_dims);
GX_API int32_t GX_query_get_properties(GX_CONNECTION* handle, const char* query, int32_t* num_cols,
                                       GX_COLUMN_DEF_A** column_defs, int32_t* shape_type,
                                       int32_t* spatial_type, int32_t* srid, int32_t* data_dims,
                                       GX_COORDREF* coordref, int32_t* srid_type,
                                       int32_t* sidx_dims);
/* Of shapes in Oracle's own type; GXE_DBMS_UNSUPPORTED for others. */
GX_API int32_t GX_query_get_SDO_shape_propertiesW(GX_CONNECTION* handle, const WChar* query,
                                                  int32_t srid, int32_t* srid_type,
                                                  int32_t* sidx_dims);
GX_API int32_t GX_query_get_SDO_shape_properties(GX_CONNECTION* handle, const char* query,
                                                 int32_t srid, int32_t* srid_type,
                                                 int32_t* sidx_dims);

/* What a table's spatial column holds, and how far its shapes reach. How high they do is told only
 * when somebody has stored it: GX_table_get_spatial_extent finds it out. */
GX_API int32_t GX_table_get_shape_propertiesW(GX_CONNECTION* handle, const WChar* table,
                                              const WChar* spatial_col, int32_t* shape_type,
                                              int32_t* srid, int32_t* srid_type, int32_t* data_dims,
                                              int32_t* sidx_dims, GX_ENVELOPE* e,
                                              GX_ZM_RANGE* range);
GX_API int32_t GX_table_get_shape_properties(GX_CONNECTION* handle, const char* table,
                                             const char* spatial_col, int32_t* shape_type,
                                             int32_t* srid, int32_t* srid_type, int32_t* data_dims,
                                             int32_t* sidx_dims, GX_ENVELOPE* e,
                                             GX_ZM_RANGE* range);
GX_API int32_t GX_table_get_shape_typeW(GX_CONNECTION* handle, const WChar* table,
                                        const WChar* spatial_col, int32_t* shape_type,
                                        int32_t* srid);
GX_API int32_t GX_table_get_shape_type(GX_CONNECTION* handle, const char* table,
                                       const char* spatial_col, int32_t* shape_type, int32_t* srid);
GX_API int32_t GX_table_get_coordrefW(GX_CONNECTION* handle, const WChar* table,
                                      const WChar* spatial_col, int32_t srid,
                                      GX_COORDREF* coordref);
GX_API int32_t GX_table_get_coordref(GX_CONNECTION* handle, const char* table,
                                     const char* spatial_col, int32_t srid, GX_COORDREF* coordref);

#endif
