// The bands of rasters, and what belongs to them.
#ifndef KOB_SERVER_STORE_RASTERS_RASTER_BANDS_H_
#define KOB_SERVER_STORE_RASTERS_RASTER_BANDS_H_

#include <memory>
#include <string_view>
#include <vector>

#include "base/raster/band.h"
#include "base/raster/serialize.h"
#include "server/store/rasters/told_images.h"
#include "server/store/session/session.h"

namespace kob::store {

using BandPtr = std::unique_ptr<GxRasterBand>;

// What a band has besides its number and its image, as columns of kob_raster_bands.
extern const char kBandValues[];

// An object in its flat form, which may be none.
inline std::string_view bytes_of(const SerializedObject* object) {
  return object
             ? std::string_view(static_cast<char*>(object->getObject()), object->getObjectLength())
             : std::string_view();
}
inline SerializedObject* copy_of(const SerializedObject* object) {
  return object ? new SerializedObject(*object) : nullptr;
}

// With all objects, each in the flat form in which it came. Null for a band that is not there, or
// with an error of the session.
BandPtr find_band(Session& s, int64_t column, int64_t band);
std::vector<BandPtr> bands_of(Session& s, int64_t column, int64_t raster);
ImageStamp stamp_of(const std::vector<BandPtr>& bands);
// Of the bands as they are now. A failure gives another stamp than any image has.
ImageStamp present_stamp(Session& s, int64_t column, int64_t raster);

// Takes away all that belongs to a band besides its pixels, as its colormap.
void drop_objects(GX_RASBANDINFO& band);

// For whoever brings a colormap, or levels of another kind: those of an image with a colormap are
// made by GX_INTERPOLATION_NEAREST. Stores of earlier releases have others, which may stay.
int32_t check_colormap(Session& s, const GX_RASBANDINFO& band);

// Sets the id and the dates.
int32_t insert_band(Session& s, GxRasterBand& band);
// Each change has a later time than the one before, by which readers hear of it.
int32_t update_band(Session& s, const GxRasterBand& band);

// What an alter brings: the plain fields, and the objects that its update mask names.
int32_t alter_band(Session& s, const GX_RASBANDINFO& changed);

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_RASTERS_RASTER_BANDS_H_
