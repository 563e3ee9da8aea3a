// Where the pixels of a new raster come from, and what goes with them.
#include <memory>

#include "base/raster/attributes.h"
#include "base/raster/band.h"
#include "base/raster/colormap.h"
#include "base/raster/pixel_block.h"
#include "base/raster/statistics.h"
#include "client/raster/attributes.h"
#include "client/raster/band_info.h"
#include "client/raster/record_checks.h"
#include "client/trace/traced.h"
#include "kob/raster_query.h"

using namespace kob;
using namespace kob::raster;

using Attr = GX_RASTERATTR;
using Band = GX_RASBANDINFO;

// --- Callbacks and modes ------------------------------------------------------------------------

namespace {

// Serves both kinds of callback, which differ in type and are kept as plain pointers. The context
// is stored as it is, and nothing here frees it.
template <class Callback>
int32_t set_callback(Attr* attr, Callback callback, void* context) {
  if (int32_t status = check(attr)) return status;
  attr->callback = reinterpret_cast<void*>(callback);
  attr->block_callback = nullptr;  // the insert would prefer it, and call it with this context
  attr->callback_data = context;
  return GXE_SUCCESS;
}

int32_t set_interleave(Attr* attr, int32_t selector, int32_t interleave) {
  if (int32_t status = check(attr)) return status;
  // Bands by line are not offered, and more than two bits would reach other flags.
  if (interleave != 0 && interleave != 1) return GXE_INVALID_PARAMETER;
  // The record has two such fields of two bits: a selector of 0 means the stored tiles, any other
  // the pixels that the source gives.
  const int32_t at = selector ? kSourceInterleaveAt : kStoredInterleaveAt;
  // Clears both bits before it sets the new ones; otherwise an earlier 1 would survive a change to
  // 0. If the field began at bit 4, the mask would be 0x30 and an interleave of 1 would set 0x10.
  attr->flags = (attr->flags & ~(3 << at)) | interleave << at;
  // The source has a second flag that says the same for BSQ. It has to follow each change, or the
  // two would contradict each other.
  if (selector)
    attr->flags = interleave == GX_INTERLEAVE_BSQ ? attr->flags | kGivesBandAfterBand
                                                  : attr->flags & ~kGivesBandAfterBand;
  return GXE_SUCCESS;
}

// --- Colormap and statistics --------------------------------------------------------------------

int32_t set_colormap(Attr* attr, int32_t type, int32_t data_type, int32_t count, const void* data) {
  if (int32_t status = check(attr)) return status;
  if (type == GX_COLORMAP_NONE) return GXE_INVALID_PARAMETER;
  std::unique_ptr<RasterColormap> colormap;
  // The new colormap is made before the old one is touched, so a failure leaves the record as it
  // was.
  if (int32_t status = make_colormap(type, data_type, count, data, &colormap)) return status;
  // The record owns its colormap; release hands the new one over, and the old one is deleted.
  delete std::exchange(attr->colormap, colormap.release());
  return GXE_SUCCESS;
}

// Copies the statistics of one band into the array of the record. The number of bands has to be
// set before, since it gives the size of the array and the range of the index.
int32_t set_statistics(Attr& attr, const GxStatistics* statistics, int32_t band) {
  if (attr.num_bands < 1) return GXE_FAILED;
  if (band < 0 || band >= attr.num_bands || !statistics) return GXE_INVALID_PARAMETER;
  // Made for all bands at the first call and used again by later ones. It is not made larger if
  // num_bands grows afterwards.
  if (!attr.statistics) attr.statistics = new GxStatistics[attr.num_bands];
  GxStatistics& own = attr.statistics[band];
  own = *statistics;
  attr.update_mask &= ~(kNewStatistics | kComputeStatistics);
  // The two bits exclude each other and hold for the whole raster, so the last call decides. After
  // band 0 with a histogram and band 1 without one, kComputeStatistics is left.
  attr.update_mask |= own.getHistogram() ? kNewStatistics : kComputeStatistics;
  return GXE_SUCCESS;
}

// Replaces the statistics of all bands, so any that set_statistics stored before are lost. With
// GX_BIN_FUNCTION_NONE the record is left without an array.
int32_t set_bin_function(Attr& attr, int32_t function, int32_t num_bins, const double* bin_table) {
  if (attr.num_bands < 1) return GXE_FAILED;
  std::unique_ptr<GxStatistics[]> statistics;
  if (function != GX_BIN_FUNCTION_NONE) {
    if (!is_bin_function(function, num_bins, bin_table)) return GXE_INVALID_PARAMETER;
    statistics = std::make_unique<GxStatistics[]>(attr.num_bands);
    // Only the first element carries the bins, although there is one for each band. The table
    // comes without a length, so the number of bins goes in first.
    statistics[0].setBins(function, num_bins);
    statistics[0].setBinTable(bin_table);
  }
  // The array form of delete matches the new[] here and in set_statistics.
  delete[] std::exchange(attr.statistics, statistics.release());
  attr.update_mask = (attr.update_mask & ~kNewStatistics) | kComputeStatistics;
  return GXE_SUCCESS;
}

// --- Bytes --------------------------------------------------------------------------------------

// Gives the record an object or, without data, takes away what it has. The old one goes last, since
// the new bytes may be a part of it.
int32_t set_object(Attr* attr, SerializedObject* Attr::*field, Update update, const void* data,
                   int32_t length,
                   int32_t (*make)(const void*, int32_t, SerializedObject**) = make_object) {
  if (int32_t status = check(attr)) return status;
  SerializedObject* made = nullptr;
  if (data && length)
    if (int32_t status = make(data, length, &made)) return status;
  // The record owns the object. A failure to make the new one has returned before this, with the
  // old one still in place.
  delete std::exchange(attr->*field, made);
  // Raised also when the object is taken away, so that a removal counts as a change.
  attr->update_mask |= update;
  return GXE_SUCCESS;
}

// Keeps the object in mvl_metadata and, beside it, a plain pointer and length that look into it.
// These two have to be renewed after each change, or they would point into the deleted object. If
// set_object fails, the old object and both values still belong together.
int32_t set_metadata(Attr* attr, const void* data, int32_t length) {
  if (int32_t status =
          set_object(attr, &Attr::mvl_metadata, kNewMetadata, data, length, make_metadata))
    return status;
  const SerializedObject* metadata = attr->mvl_metadata;
  attr->metadata = metadata ? metadata->getObject() : nullptr;
  attr->metadata_length = metadata ? static_cast<int32_t>(metadata->getObjectLength()) : 0;
  return GXE_SUCCESS;
}

// Gives the length; null and 0 without an object or without bytes.
int32_t bytes_of(const SerializedObject* object, const void** data) {
  // The caller gets a pointer into the object and no copy, so it lasts no longer than the object
  // does.
  const size_t length = object ? object->getObjectLength() : 0;
  *data = length ? object->getObject() : nullptr;
  return static_cast<int32_t>(length);
}

// The bands of a fetched raster come when somebody asks for them first.
const Band& band_for(const Attr* attr, const void* place) {
  // Opening can load the bands into the record, so the const of the caller is cast away. To the
  // caller it is still only a question.
  throw_status(open_fetched(const_cast<Attr*>(attr), place));
  const Band* band = first_band(*attr);
  if (!band) throw_status(GXE_NOT_ALLOWED);
  return *band;
}
bool band_has(const Attr* attr, int32_t flag) {
  // A failure to load the bands counts as not having the flag, so this answers false where
  // band_for throws. A record without a connection is judged by the bands it has.
  if (attr->connection && load_bands(const_cast<Attr&>(*attr))) return false;
  const Band* band = first_band(*attr);
  return band && band->band_flags & flag;
}

}  // namespace

int32_t GX_rasterattr_set_callback(GX_RASTERATTR* handle, GX_RASTER_CALLBACK callback,
                                   void* context) {
  return TRACED(set_callback(handle, callback, context), ADR(handle));
}
int32_t GXS_rasterattr_set_import_mode(GX_RASTERATTR* handle, int32_t mode) {
  return record::set(handle, &Attr::import_mode, mode);
}
int32_t GX_rasterattr_set_mask_mode(GX_RASTERATTR* handle, int32_t mode) {
  return TRACED(record::set(handle, &Attr::mask_mode, mode), ADR(handle), IN(mode));
}
int32_t GX_rasterattr_set_mosaic_mode(GX_RASTERATTR* handle, int32_t mode) {
  return TRACED(record::set(handle, &Attr::mosaic_mode, mode), ADR(handle), IN(mode));
}
// The selector comes before the interleave here, but after it in clntRasterAttr::setInterleave.
// Both are plain integers, so the compiler would not notice a swap.
int32_t GX_rasterattr_set_interleave(GX_RASTERATTR* handle, int32_t selector, int32_t interleave) {
  return TRACED(set_interleave(handle, selector, interleave), ADR(handle), IN(selector),
                IN(interleave));
}
int32_t GX_rasterattr_set_colormap(GX_RASTERATTR* handle, int32_t colormap_type, int32_t data_type,
                                   int32_t num_entries, const void* data) {
  return TRACED(set_colormap(handle, colormap_type, data_type, num_entries, data), ADR(handle),
                IN(colormap_type), IN(data_type), IN(num_entries));
}
int32_t GX_rasterattr_set_mvl_metadata(GX_RASTERATTR* handle, const void* data, int32_t length) {
  return TRACED(set_metadata(handle, data, length), ADR(handle), IN(length));
}

// --- The class ----------------------------------------------------------------------------------

void clntRasterAttr::setCallback(Attr* attr, GX_RASTER_CALLBACK callback, void* context) {
  throw_status(set_callback(attr, callback, context));
}
void clntRasterAttr::setImportMode(Attr* attr, int32_t mode) {
  throw_status(record::set(attr, &Attr::import_mode, mode));
}
void clntRasterAttr::setMaskMode(Attr* attr, int32_t mode) {
  throw_status(record::set(attr, &Attr::mask_mode, mode));
}
void clntRasterAttr::setMosaicMode(Attr* attr, int32_t mode) {
  throw_status(record::set(attr, &Attr::mosaic_mode, mode));
}
void clntRasterAttr::setInterleave(Attr* attr, int32_t interleave, int32_t selector) {
  // Turns the order of the two arguments round for the shared helper.
  throw_status(set_interleave(attr, selector, interleave));
}
void clntRasterAttr::setColormap(Attr* attr, int32_t type, int32_t data_type, int32_t count,
                                 const void* data) {
  throw_status(set_colormap(attr, type, data_type, count, data));
}
void clntRasterAttr::setMvlMetadata(Attr* attr, const void* data, int32_t length) {
  throw_status(set_metadata(attr, data, length));
}

// Others look at the first callback to learn whether the raster has a source.
void clntRasterAttr::setBlockCallback(Attr* attr, GX_RASTER_BLOCK_CALLBACK callback,
                                      void* context) {
  // Has to come first, because set_callback clears block_callback. Afterwards both fields hold the
  // same function, the first as the sign that there is a source.
  throw_status(set_callback(attr, callback, context));
  attr->block_callback = reinterpret_cast<void*>(callback);
}
void clntRasterAttr::setColormap(Attr* attr, const RasterColormap* colormap) {
  throw_status(check(attr, colormap));
  // The caller keeps its colormap and the record gets a copy. The copy is made before the old one
  // is deleted, so even the record's own colormap may be passed.
  delete std::exchange(attr->colormap, new RasterColormap(*colormap));
}
void clntRasterAttr::setStats(Attr* attr, const GxStatistics* statistics, int32_t band) {
  throw_status(set_statistics(*attr, statistics, band));
}
void clntRasterAttr::setBinFunction(Attr* attr, int32_t function, int32_t num_bins,
                                    const double* bin_table) {
  // Drops statistics that setStats has stored, so it belongs before those calls.
  throw_status(set_bin_function(*attr, function, num_bins, bin_table));
}
void clntRasterAttr::setGeodataXform(Attr* attr, const void* data, int32_t length) {
  throw_status(set_object(attr, &Attr::geodata_transform, kNewGeodataTransform, data, length));
}
void clntRasterAttr::setFunctionRaster(Attr* attr, const void* data, int32_t length) {
  throw_status(set_object(attr, &Attr::function_raster, kNewFunctionRaster, data, length));
}
void clntRasterAttr::setKeyProps(Attr* attr, const void* data, int32_t length) {
  throw_status(set_object(attr, &Attr::key_properties, kNewKeyProperties, data, length));
}
void clntRasterAttr::setRasterBlob(Attr* attr, const void* data, int32_t length) {
  throw_status(check(attr));
  std::unique_ptr<GxRasterBlob> blob;
  // Without data, or with a length of 0 or less, the record is left without a blob. Unlike
  // set_object this raises no bit in update_mask.
  if (data && length > 0) blob = std::make_unique<GxRasterBlob>(data, length);
  delete std::exchange(attr->raster_blob, blob.release());
}
// Makes a block in the size and pixel type of the record, which therefore have to be set before.
// The record owns the block and the caller only borrows it; the next call deletes it.
void clntRasterAttr::createPixelBlock(Attr* attr, GxPixelBlock** block) {
  throw_status(check(attr, block));
  auto made = std::make_unique<GxPixelBlock>();
  // Done on the new block while the old one is still in place, so an exception here loses nothing.
  made->create(attr->num_bands, attr->band_width, attr->band_height, attr->pixel_type);
  delete std::exchange(attr->pixel_block, made.release());
  *block = attr->pixel_block;
}

int32_t clntRasterAttr::getMvlMetadata(Attr* attr, const void** data) {
  // Called for its checks and for loading the bands, without which bands[0] could not be read
  // below.
  band_for(attr, data);
  int32_t length = 0;
  throw_status(get_metadata(attr->bands[0], data, &length));
  return length;
}
int32_t clntRasterAttr::getGeodataXform(Attr* attr, const void** data) {
  const Band& band = band_for(attr, data);
  // A missing transformation is an error here, while getKeyProps gives null and 0 for missing
  // properties. hasGeodataXform lets a caller ask first.
  if (!(band.band_flags & kHasGeodataTransform)) throw_status(GXE_FAILED);
  return bytes_of(band.geodata_transform, data);
}
int32_t clntRasterAttr::getKeyProps(Attr* attr, const void** data) {
  const Band& band = band_for(attr, data);
  return bytes_of(band.band_flags & kHasKeyProperties ? band.key_properties : nullptr, data);
}
int32_t clntRasterAttr::getFunctionRaster(Attr* attr, const void** data) {
  throw_status(check_fetched(attr));
  // Read from the record itself and not from a band. Without an object the answer is 0, and data
  // is neither checked nor written.
  if (!attr->function_raster) return 0;
  if (!data) throw_status(GXE_NULL_POINTER);
  return bytes_of(attr->function_raster, data);
}
// Lends out the blob of the record, which is null after setRasterBlob was called without data. The
// caller must not delete it.
void clntRasterAttr::getRasterBlob(Attr* attr, GxRasterBlob** blob) {
  throw_status(check_fetched(attr));
  if (!blob) throw_status(GXE_NULL_POINTER);
  *blob = attr->raster_blob;
}
bool clntRasterAttr::hasGeodataXform(const Attr* attr) {
  return band_has(attr, kHasGeodataTransform);
}
bool clntRasterAttr::hasKeyProps(const Attr* attr) {
  return band_has(attr, kHasKeyProperties);
}
