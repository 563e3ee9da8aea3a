/* Rasters and the bands that belong to them. */
#ifndef KOB_RASTER_INFO_H
#define KOB_RASTER_INFO_H

#include "kob/raster.h"

GX_API int32_t GX_rasterinfo_create(GX_RASTERINFO** raster);
GX_API int32_t GX_rasterinfo_duplicate(const GX_RASTERINFO* src_raster, GX_RASTERINFO* tgt_raster);
GX_API void GX_rasterinfo_free(GX_RASTERINFO* raster);
GX_API int32_t GX_rasterinfo_get_raster_id(const GX_RASTERINFO* raster, int32_t* raster_id);
GX_API int32_t GX_rasterinfo_get_rascol_id(const GX_RASTERINFO* raster, int32_t* rascol_id);
GX_API int32_t GX_rasterinfo_set_rascol_id(GX_RASTERINFO* raster, int32_t rascol_id);
/* Up to 64 characters; it may be empty. */
GX_API int32_t GX_rasterinfo_get_descriptionW(const GX_RASTERINFO* raster, WChar* description);
GX_API int32_t GX_rasterinfo_get_description(const GX_RASTERINFO* raster, char* description);
GX_API int32_t GX_rasterinfo_set_descriptionW(GX_RASTERINFO* raster, const WChar* description);
GX_API int32_t GX_rasterinfo_set_description(GX_RASTERINFO* raster, const char* description);

GX_API int32_t GX_raster_get_info_by_id(GX_CONNECTION* handle, int32_t rastercolumn_id,
                                        int32_t raster_id, GX_RASTERINFO* raster);
/* To be given back with GX_rasterband_free_info_list. */
GX_API int32_t GX_raster_get_bands(GX_CONNECTION* handle, const GX_RASTERINFO* raster,
                                   GX_RASBANDINFO*** list, int32_t* count_addr);
/* The band must be of the same column. */
GX_API int32_t GX_raster_add_band(GX_CONNECTION* handle, const GX_RASTERINFO* raster,
                                  const GX_RASBANDINFO* rasterband);
GX_API int32_t GX_raster_drop_band(GX_CONNECTION* handle, const GX_RASTERINFO* raster,
                                   const GX_RASBANDINFO* rasterband);
/* Not offered: always GXE_FAILED. Rasters come and go with their rows. */
GX_API int32_t GX_raster_create(GX_CONNECTION* handle, GX_RASTERINFO* raster, int32_t* raster_id);
GX_API int32_t GX_raster_delete(GX_CONNECTION* handle, GX_RASTERINFO* raster);

#endif
