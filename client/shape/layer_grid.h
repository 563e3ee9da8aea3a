// Grid sizes from data, for server libraries. The functions of the public header do the same.
#ifndef KOB_CLIENT_SHAPE_LAYER_GRID_H_
#define KOB_CLIENT_SHAPE_LAYER_GRID_H_

#include "kob/layer_grid.h"

GX_API int32_t GXS_LayerGrid_create(GX_LAYERGRID** grid, double xyunits);
GX_API int32_t GXS_LayerGrid_create_from_coordref(GX_LAYERGRID** grid, const GX_COORDREF* coordref);
GX_API void GXS_LayerGrid_free(GX_LAYERGRID* grid);
GX_API int32_t GXS_LayerGrid_apply_envelope(GX_LAYERGRID* grid, const GX_ENVELOPE* envelope);
GX_API int32_t GXS_LayerGrid_apply_shape(GX_LAYERGRID* grid, const GX_SHAPE* shape);
GX_API int32_t GXS_LayerGrid_remove_right_hand_outlier(GX_LAYERGRID* grid);
GX_API int32_t GXS_LayerGrid_get_grid_sizes(GX_LAYERGRID* grid, double* size, double* size2,
                                            double* size3);

#endif  // KOB_CLIENT_SHAPE_LAYER_GRID_H_
