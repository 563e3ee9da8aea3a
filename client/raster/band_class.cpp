/*
 * Gives the band functions a form that throws: a method passes the returned status to
 * throw_status, so the lines after it run only on success. The methods are static and keep no
 * state; what they change is in the record they are given. Getters of colormap, statistics and
 * transformations first call a need_ function with the record and then return the record's own
 * pointer. The mask methods set or clear bits in the record, and these bits later decide which
 * objects a copy takes along and what is compared before sending.
 */
#include "client/raster/band_class.h"

#include <utility>

#include "base/codec/pixel_word.h"
#include "base/raster/band.h"
#include "base/raster/colormap.h"
#include "base/raster/statistics.h"
#include "base/raster/transforms.h"
#include "client/raster/band_info.h"
#include "client/raster/record_checks.h"

using namespace kob;
using namespace kob::raster;

using Band = GX_RASBANDINFO;

// --- Fields -------------------------------------------------------------------------------------

void clntRasterBand::handleInit(Band* band) {
  // Only the tag and the envelope are set. The other fields keep what they hold, so the caller
  // should pass zeroed memory.
  throw_status(GXS_initialize_rasbandinfo(band));
}
const WChar* clntRasterBand::getBandName(const Band* band) {
  throw_status(check(band));
  return band->band_name;
}
void clntRasterBand::setBandName(Band* band, const WChar* name) {
  throw_status(GX_rasbandinfo_set_band_nameW(band, name));
}
void clntRasterBand::getBandNumber(const Band* band, int32_t* number) {
  throw_status(GX_rasbandinfo_get_band_number(band, number));
}
void clntRasterBand::getBandSize(const Band* band, int32_t* width, int32_t* height) {
  throw_status(GX_rasbandinfo_get_band_size(band, width, height));
}
void clntRasterBand::getTileSize(const Band* band, int32_t* width, int32_t* height) {
  throw_status(GX_rasbandinfo_get_tile_size(band, width, height));
}
// These are the stored coordinates, which are given even when the extent is empty; a tile origin
// would be refused then.
void clntRasterBand::getBlockOrigin(const Band* band, double* x, double* y) {
  throw_status(GXS_rasbandinfo_get_block_origin(band, x, y));
}
void clntRasterBand::getExtent(const Band* band, GxEnvelope& extent) {
  throw_status(GX_rasbandinfo_get_extent(band, &extent));
}
int32_t clntRasterBand::getID(const Band* band) {
  throw_status(check(band));
  return band->band_id;
}
void clntRasterBand::getID(const Band* band, int32_t* id) {
  throw_status(GX_rasbandinfo_get_id(band, id));
}
int32_t clntRasterBand::getPixelType(const Band* band) {
  throw_status(check(band));
  // The type of the pixels is in the upper half of band_types, above the bits for compression.
  return PixelWord(band->band_types).type();
}
void clntRasterBand::getMaxLevel(const Band* band, int32_t* max_level, int32_t* skips_level1) {
  throw_status(GX_rasbandinfo_get_max_level(band, max_level, skips_level1));
}
const char* clntRasterBand::getCompressionName(const Band* band) {
  constexpr const char* kNames[] = {"NONE", "LZ77", "JPEG", "JP2"};
  int32_t type = 0;
  throw_status(GX_rasbandinfo_get_compression_type(band, &type));
  // The index is one of the four public types, because compression_type() maps stored kinds to
  // them. Kind 6, for example, gives "JPEG". A kind outside its table throws above and never gets
  // here.
  return kNames[type];
}
bool clntRasterBand::isOriginSet(const Band* band) {
  return band->band_flags & kOriginSet;
}
// Both outputs are written only after all copies are made, so a failure leaves the caller's
// variables alone. The exchanges then take the arrays away from made, which would otherwise still
// own what the caller now holds. With a count below 1 the call succeeds and both outputs become
// null.
void clntRasterBand::duplicateList(int32_t count, const Band* bands, Band*** list, Band** copies,
                                   int32_t column_id, GX_CONNECTION* connection) {
  if (!list || !copies) throw_status(GXE_NULL_POINTER);
  BandArrays made;
  throw_status(copy_bands(bands, count, column_id, connection, made));
  *list = std::exchange(made.pointers, nullptr);
  *copies = std::exchange(made.bands, nullptr);
  // The count goes with the arrays, so made describes an empty list again.
  made.count = 0;
}
void clntRasterBand::alter(GX_CONNECTION* connection, const Band* band) {
  throw_status(GX_rasterband_alter(connection, band));
}

// --- Colormap -----------------------------------------------------------------------------------

RasterColormap* clntRasterBand::getColormap(Band* band) {
  // The record is changed if the colormap has to be brought first, which is why band isn't const.
  // The returned pointer is valid only while the record keeps that colormap.
  throw_status(need_colormap(*band));
  return band->colormap;
}
void clntRasterBand::getColormap(Band* band, int32_t* type, int32_t* data_type, int32_t* count,
                                 void** data) {
  throw_status(GX_rasbandinfo_get_colormap(band, type, data_type, count, data));
}
void clntRasterBand::setColormap(Band* band, const RasterColormap* colormap, bool check) {
  // The colormap is taken apart on the next line, so null must be caught here.
  if (!colormap) throw_status(GXE_NULL_POINTER);
  setColormap(band, colormap->getType(), colormap->getDataType(), colormap->getCount(),
              colormap->getData(), check);
}
// The last parameter is ignored, so both values of it give the same result.
void clntRasterBand::setColormap(Band* band, int32_t type, int32_t data_type, int32_t count,
                                 const void* data, bool) {
  throw_status(GXS_rasbandinfo_set_colormap(band, type, data_type, count, data));
}
bool clntRasterBand::hasColormap(const Band* band, bool is_checked) {
  if (is_checked) throw_status(check(band));
  // The flag is asked and not the pointer: a copy may carry the flag while its colormap is still
  // to be fetched.
  return band->band_flags & kHasColormap;
}

// --- Statistics ---------------------------------------------------------------------------------

GxStatistics* clntRasterBand::getStatsAndHistogram(Band* band) {
  throw_status(need_statistics(*band));
  return band->statistics;
}
bool clntRasterBand::hasStats(const Band* band) {
  // The next call's result is the answer itself, so a bad record has to be reported beforehand.
  throw_status(check(band));
  return GX_rasbandinfo_has_stats(band);
}
void clntRasterBand::setBinFunction(Band* band, int32_t function, int32_t num_bins,
                                    const double* bin_table) {
  throw_status(GX_rasbandinfo_set_bin_function(band, function, num_bins, bin_table));
}
void clntRasterBand::setStatsMin(Band* band, double value) {
  throw_status(GXS_rasbandinfo_set_stats_min(band, value));
}
void clntRasterBand::setStatsMax(Band* band, double value) {
  throw_status(GXS_rasbandinfo_set_stats_max(band, value));
}
void clntRasterBand::setStatsMean(Band* band, double value) {
  throw_status(GXS_rasbandinfo_set_stats_mean(band, value));
}
void clntRasterBand::setStatsStddev(Band* band, double value) {
  throw_status(GXS_rasbandinfo_set_stats_stddev(band, value));
}
void clntRasterBand::setStatsHistogram(Band* band, int32_t function, int32_t num_bins,
                                       const double* bin_table, const double* histogram) {
  throw_status(GXS_rasbandinfo_set_stats_histogram(band, function, num_bins, bin_table, histogram));
}
void clntRasterBand::setStatsCovariance(Band* band, int32_t count, const double* values) {
  // A negative count is refused even before the record is looked at.
  if (count < 0) throw_status(GXE_INVALID_PARAMETER);
  throw_status(change_statistics(band, [&](GxStatistics& statistics) {
    // The allocation has to come first, since setCovariance() gets the values without their
    // number.
    statistics.covarianceAlloc(count);
    statistics.setCovariance(values);
  }));
}
void clntRasterBand::addIgnoreValue(Band* band, double value) {
  throw_status(check(band));
  // A band without statistics is left as it is, and the caller gets no error. Statistics aren't
  // created for the sake of one value.
  if (!band->statistics) return;
  band->statistics->addIgnoreValue(value);
}
// Both bits are needed together: a duplicate takes new statistics along only if the update mask
// names them and the flag says that the band has them.
void clntRasterBand::setUpdateMask(Band* band) {
  band->band_flags |= kHasStatistics;
  band->update_mask |= kNewStatistics;
}

namespace {
// Other bits stay as they are. With mask 5 and bit 4, false gives 1; with mask 1 and bit 4, true
// gives 5.
void set_bit(int32_t& mask, int32_t bit, bool value) {
  mask = value ? mask | bit : mask & ~bit;
}
}  // namespace

// For a mask that isn't in a band record; the same bit is used there.
void clntRasterBand::setStatsMask(int32_t& mask, bool value) {
  set_bit(mask, kComputeStatistics, value);
}
void clntRasterBand::setStatsMask(Band* band, bool value) {
  set_bit(band->update_mask, kComputeStatistics, value);
}
// This marks the colormap for sending and leaves kHasColormap alone. Flag and object must agree by
// the time check_to_send() sees the mark.
void clntRasterBand::setColormapMask(Band* band, bool value) {
  set_bit(band->update_mask, kNewColormap, value);
}
void clntRasterBand::setTransformMask(Band* band, bool value) {
  set_bit(band->update_mask, kNewTransforms, value);
}

// --- Transformations ----------------------------------------------------------------------------

RasterXform* clntRasterBand::getTransformList(Band* band) {
  // As with the colormap, the list may first have to be brought into the record, and it stays the
  // record's.
  throw_status(need_transforms(*band));
  return band->transforms;
}
void clntRasterBand::setTransformList(Band* band, const GX_TRANSFORMINFO* const* list,
                                      int32_t pairs) {
  throw_status(GX_rasbandinfo_set_transform_list(band, list, pairs));
}
bool clntRasterBand::hasTransformList(const Band* band, bool is_checked) {
  // Without the check, band must already be known to point to a record, because its flags are read
  // directly.
  if (is_checked) throw_status(check(band));
  return band->band_flags & kHasTransforms;
}
