// The bands of an image that a client stores, from the record that it sends: new ones, and those of
// an image that is there.
#ifndef KOB_SERVER_STORE_RASTERS_IMAGE_BANDS_H_
#define KOB_SERVER_STORE_RASTERS_IMAGE_BANDS_H_

#include <vector>

#include "kob/raster.h"
#include "server/store/rasters/raster_bands.h"

namespace kob::store {

// Does the record say all that bands need?
bool has_form(const GX_RASTERATTR& image);
int32_t make_bands(Session& s, const GX_RASTERATTR& image, int64_t column, int32_t raster,
                   std::vector<BandPtr>* bands);

// New pixels for the bands of a raster: they take the place of the old ones, or join them in a
// mosaic. `keeps_levels` then tells whether what is stored above unchanged pixels stays as it is.
int32_t change_bands(Session& s, const GX_RASTERATTR& image, int64_t column, int32_t raster,
                     std::vector<BandPtr>* bands, bool* keeps_levels);
// New levels for an image whose pixels stay.
int32_t change_levels(Session& s, const GX_RASTERATTR& image, GxRasterBand& band);
// Objects go with the first band. One that is marked as changed and isn't there is taken away.
void give_objects(const GX_RASTERATTR& image, GxRasterBand& band);

// Their tiles go with them.
int32_t delete_bands(Session& s, int64_t column, int32_t raster);
// A statement with two markers.
int32_t run_for_raster(Session& s, const char* sql, int64_t first, int64_t second);

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_RASTERS_IMAGE_BANDS_H_
