/* Transformations that say how a raster lies on the ground. A record holds one of three kinds;
 * setting another takes the former away. */
#ifndef KOB_RASTER_TRANSFORM_H
#define KOB_RASTER_TRANSFORM_H

#include "kob/raster.h"

enum {
  GX_TRANSFORM_NONE = 0,
  GX_TRANSFORM_PROJECTION = 2,
  GX_TRANSFORM_POLYNOMIAL = 3,
  GX_TRANSFORM_CUSTOM = 4
};

/* `reserved` has no meaning. */
GX_API int32_t GX_transforminfo_create(GX_TRANSFORMINFO** transform, int32_t reserved);
GX_API void GX_transforminfo_free(GX_TRANSFORMINFO* transform);
/* Not offered: always GXE_FAILED. */
GX_API int32_t GX_transforminfo_duplicate(const GX_TRANSFORMINFO* src_transform,
                                          GX_TRANSFORMINFO* tgt_transform);
GX_API int32_t GX_transforminfo_get_type(const GX_TRANSFORMINFO* transform, int32_t* type);
/* Up to 255 characters; it may be empty. */
GX_API int32_t GX_transforminfo_get_nameW(const GX_TRANSFORMINFO* transform, WChar* name);
GX_API int32_t GX_transforminfo_get_name(const GX_TRANSFORMINFO* transform, char* name);
GX_API int32_t GX_transforminfo_set_nameW(GX_TRANSFORMINFO* transform, const WChar* name);
GX_API int32_t GX_transforminfo_set_name(GX_TRANSFORMINFO* transform, const char* name);

/* A coordinate system and a transformation between datums. The getters give copies, which the
 * caller deletes, or null. */
GX_API int32_t GX_transforminfo_get_coordsys(const GX_TRANSFORMINFO* transform,
                                             KU_COORDSYS** coordsys);
GX_API int32_t GX_transforminfo_set_coordsys(GX_TRANSFORMINFO* transform, const KU_COORDSYS* cs);
GX_API int32_t GX_transforminfo_get_geogtran(const GX_TRANSFORMINFO* transform,
                                             KU_GEOGTRAN** geogtran);
GX_API int32_t GX_transforminfo_set_geogtran(GX_TRANSFORMINFO* transform,
                                             const KU_GEOGTRAN* geogtran);
/* Types 0, 1 and 2 have 6, 12 and 20 coefficients. What the getters of these two kinds give lies in
 * the record. */
GX_API int32_t GX_transforminfo_get_polynomial(const GX_TRANSFORMINFO* transform, int32_t* type,
                                               const double** polynomial);
GX_API int32_t GX_transforminfo_set_polynomial(GX_TRANSFORMINFO* transform, int32_t type,
                                               const double* polynomial);
GX_API int32_t GX_transforminfo_get_custom(const GX_TRANSFORMINFO* transform, int32_t* type,
                                           int32_t* length, void** data);
GX_API int32_t GX_transforminfo_set_custom(GX_TRANSFORMINFO* transform, int32_t type,
                                           int32_t length, const void* data);

#endif
