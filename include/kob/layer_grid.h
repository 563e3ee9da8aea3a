/*
 * Grid sizes for the spatial index of a layer, worked out from the data that it will hold: make an
 * object, show it every envelope or shape, and ask.
 */
#ifndef KOB_LAYER_GRID_H
#define KOB_LAYER_GRID_H

#include "kob/shape.h"

typedef struct GX_LAYERGRID GX_LAYERGRID;

/* What is no such object gives GXE_BAD_LAYERGRID. Without memory the status is -999. */
GX_API int32_t GX_layergrid_create(double xyunits, GX_LAYERGRID** layergrid);
GX_API int32_t GX_layergrid_create_from_coordref(const GX_COORDREF* coordref,
                                                 GX_LAYERGRID** layergrid);
GX_API void GX_layergrid_free(GX_LAYERGRID* layergrid);

GX_API int32_t GX_layergrid_apply_envelope(GX_LAYERGRID* layergrid, const GX_ENVELOPE* envelope);
GX_API int32_t GX_layergrid_apply_shape(GX_LAYERGRID* layergrid, const GX_SHAPE* shape);
/* From now on a group of exceptionally large features has no say. */
GX_API int32_t GX_layergrid_remove_right_hand_outlier(GX_LAYERGRID* layergrid);
/* In plane units, as a GX_LAYERINFO takes them; 0 for levels that are not needed. */
GX_API int32_t GX_layergrid_get_grid_sizes(GX_LAYERGRID* layergrid, double* grid_size,
                                           double* grid_size2, double* grid_size3);

#endif
