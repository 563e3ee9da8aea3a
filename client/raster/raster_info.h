// Rasters for the library's own use.
#ifndef KOB_CLIENT_RASTER_RASTER_INFO_H_
#define KOB_CLIENT_RASTER_RASTER_INFO_H_

#include "client/raster/band_info.h"
#include "kob/raster_info.h"

// Makes a live record of zeroed memory that the caller owns.
GX_API int32_t GXS_initialize_rasterinfo(GX_RASTERINFO* raster);

namespace kob::raster {

// Asks the server for a raster's bands. They know the connection, for what belongs to them.
int32_t fetch_bands(GX_CONNECTION* handle, int32_t column_id, int32_t raster_id, BandArrays& bands);

}  // namespace kob::raster

#endif  // KOB_CLIENT_RASTER_RASTER_INFO_H_
