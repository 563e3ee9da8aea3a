/* What a query wants of a raster, and the tiles that it gives. */
#ifndef KOB_RASTER_QUERY_H
#define KOB_RASTER_QUERY_H

#include "kob/raster.h"

/* How the bands of a raster lie: one after the other, or mixed by pixel or by line. */
enum {
  GX_INTERLEAVE_NONE = -1,
  GX_INTERLEAVE_BSQ = 0,
  GX_INTERLEAVE_BIP = 1,
  GX_INTERLEAVE_BIL = 2
};

/* A new constraint wants all tiles of all bands in full resolution. */
GX_API int32_t GX_rasconstraint_create(GX_RASCONSTRAINT** constraint);
GX_API void GX_rasconstraint_free(GX_RASCONSTRAINT* handle);
GX_API int32_t GX_rasconstraint_reset(GX_RASCONSTRAINT* handle);
/* Numbers of bands within the raster, from 1 on, each once. */
GX_API int32_t GX_rasconstraint_set_bands(GX_RASCONSTRAINT* handle, int32_t num_bands,
                                          const int32_t* band_nbr);
/* The first and last column and row of tiles, counted from 0 at the level that is wanted. */
GX_API int32_t GX_rasconstraint_set_envelope(GX_RASCONSTRAINT* handle, int32_t minx, int32_t miny,
                                             int32_t maxx, int32_t maxy);
GX_API int32_t GX_rasconstraint_set_interleave(GX_RASCONSTRAINT* handle, int32_t interleave);
/* 0 is full resolution; each further level has half the columns and rows. */
GX_API int32_t GX_rasconstraint_set_level(GX_RASCONSTRAINT* handle, int32_t level);

/* A tile doesn't own its pixels. */
GX_API int32_t GX_rastileinfo_create(GX_RASTILEINFO** tile);
GX_API void GX_rastileinfo_free(GX_RASTILEINFO* tile);
/* The id that the band has in the store, as GX_rasbandinfo_get_id tells it, and not its number. */
GX_API int32_t GX_rastileinfo_get_band_id(const GX_RASTILEINFO* tile, int32_t* band_id);
GX_API int32_t GX_rastileinfo_get_level(const GX_RASTILEINFO* tile, int32_t* level);
/* The pixels row by row, then a bitmap of the valid ones unless all are. Null for an empty tile. */
GX_API int32_t GX_rastileinfo_get_pixel_data(const GX_RASTILEINFO* tile, void** pixels,
                                             int32_t* length);
GX_API int32_t GX_rastileinfo_get_rowcol(const GX_RASTILEINFO* tile, int32_t* row, int32_t* column);
GX_API int32_t GX_rastileinfo_set_band_id(GX_RASTILEINFO* tile, int32_t band_id);
GX_API int32_t GX_rastileinfo_set_level(GX_RASTILEINFO* tile, int32_t level);
GX_API int32_t GX_rastileinfo_set_pixel_data(GX_RASTILEINFO* tile, int32_t length, void* pixels);
/* Rows and columns of tiles count from 1 here. */
GX_API int32_t GX_rastileinfo_set_rowcol(GX_RASTILEINFO* tile, int32_t row, int32_t column);

#endif
