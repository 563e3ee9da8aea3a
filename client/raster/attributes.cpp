// The record of a raster's value, and its bands.
#include "client/raster/attributes.h"

#include <utility>

#include "base/codec/pixel_word.h"
#include "base/raster/attributes.h"
#include "base/raster/pixel_type.h"
#include "base/raster/statistics.h"
#include "client/raster/raster_info.h"
#include "client/raster/record_checks.h"
#include "client/trace/traced.h"

using namespace kob;
using namespace kob::raster;

using Attr = GX_RASTERATTR;
using Band = GX_RASBANDINFO;

// --- Life ---------------------------------------------------------------------------------------

namespace {

// Keeps the record of one raster value together with its bands, and offers it twice: as flat
// functions and as static methods that throw a failing status. Both go through the same helpers in
// the unnamed namespace. Getters want a record with a connection, which is a value that came with
// a row; those that need bands load them when the count is still 0. A size or pixel type of 0
// means not known, and is then taken from the first band and kept in the record. Setters check
// their arguments before they change anything.
constexpr GX_ENVELOPE kEmpty{1, 1, 0, 0};

// Sets only the tag, the modes and the extent. Other fields stay as they are, so the memory must
// be zeroed before: free_owned() and load_bands() would otherwise act on stray pointers and
// counts.
void initialize(Attr& attr) {
  record::set_tag(&attr);
  attr.mosaic_mode = attr.mask_mode = attr.import_mode = attr.interpolation = 0;
  attr.extent = kEmpty;
}

int32_t create(Attr** attr) {
  const int32_t status = record::create(attr);
  // Only after success is there a record behind *attr to fill.
  if (!status) initialize(**attr);
  return status;
}

void free_owned(Attr& attr) {
  // A set without bands takes the place of the record's own.
  BandArrays().give_to(attr);
  release_objects(attr);
}

void free_attr(Attr* attr) {
  // What the record owns goes first, while its pointers can still be read.
  if (attr) free_owned(*attr);
  record::release(attr);
}

// Drops what belonged to the last row but leaves the tag and the modes alone, so the record can be
// filled again without initialize().
void clear(Attr& attr) {
  free_owned(attr);
  attr.compression = attr.max_level = -1;  // to be taken from the first band
  attr.raster_id = attr.column_id = 0;
  // Zero lets know_sizes() and get_pixel_type() ask the first band again. An old value left here
  // would be given out as the new row's.
  attr.band_width = attr.band_height = attr.tile_width = attr.tile_height = attr.pixel_type = 0;
  attr.callback = attr.callback_data = attr.block_callback = nullptr;
  // From here on check_fetched() refuses the record until a connection is set again.
  attr.connection = nullptr;
  attr.refreshed = 0;
  attr.extent = kEmpty;
  attr.tile_origin_x = attr.tile_origin_y = attr.block_origin_x = attr.block_origin_y = 0;
  attr.metadata_length = attr.reserved224 = attr.update_mask = attr.reserved304 = 0;
  attr.stored_quality = 0;
}

}  // namespace

// --- Bands --------------------------------------------------------------------------------------

int32_t kob::raster::check_fetched(const Attr* attr) {
  if (int32_t status = check(attr)) return status;
  // The connection tells a value that came with a row from one that an application is building.
  // load_bands() needs it to fetch from.
  return attr->connection ? GXE_SUCCESS : GXE_NOT_ALLOWED;
}

int32_t kob::raster::load_bands(Attr& attr) {
  // Any count but 0 passes for loaded, also one that set_image_size() wrote without band arrays;
  // nothing is fetched then.
  if (attr.num_bands != 0) return GXE_SUCCESS;
  BandArrays bands;
  // Fetches into a local set first, so a failure leaves the record's bands as they were and a
  // later call can try again.
  if (int32_t status = fetch_bands(attr.connection, attr.column_id, attr.raster_id, bands))
    return status;
  bands.give_to(attr);
  return GXE_SUCCESS;
}

const Band* kob::raster::first_band(const Attr& attr) {
  // The result can be null even with a count above 0, when the count was set without arrays.
  // Callers have to test it.
  return attr.num_bands > 0 ? attr.bands : nullptr;
}

// The member pointers let one body serve both image and tile sizes. The pair is taken over as a
// whole: with a width of 256, a height of 0 and a first band of 128 by 128, the record ends up
// with 128 by 128.
int32_t kob::raster::know_sizes(Attr& attr, int32_t Attr::*width, int32_t Attr::*height,
                                int32_t Band::*band_width, int32_t Band::*band_height) {
  if (attr.*width && attr.*height) return GXE_SUCCESS;
  const Band* band = first_band(attr);
  if (!band) return GXE_NOT_ALLOWED;
  attr.*width = band->*band_width;
  attr.*height = band->*band_height;
  return GXE_SUCCESS;
}
int32_t kob::raster::know_image_size(Attr& attr) {
  return know_sizes(attr, &Attr::band_width, &Attr::band_height, &Band::band_width,
                    &Band::band_height);
}
int32_t kob::raster::know_tile_size(Attr& attr) {
  return know_sizes(attr, &Attr::tile_width, &Attr::tile_height, &Band::tile_width,
                    &Band::tile_height);
}

namespace {

int32_t get_num_bands(Attr* attr, int32_t* num_bands) {
  // open_fetched() looks at the record, then at the places for results, and loads the bands last,
  // so a null place costs no fetch.
  if (int32_t status = open_fetched(attr, num_bands)) return status;
  *num_bands = attr->num_bands;
  return GXE_SUCCESS;
}
int32_t get_band(Attr* attr, Band** band, int32_t number) {
  if (int32_t status = open_fetched(attr, band)) return status;
  // Numbers begin at 1: of three bands, 1 gives bands[0] and 3 gives bands[2], while 0 and 4 are
  // refused. The array is tested on its own because a count can be there without it.
  if (number < 1 || number > attr->num_bands || !attr->bands) return GXE_INVALID_PARAMETER;
  *band = &attr->bands[number - 1];
  return GXE_SUCCESS;
}
// Gives the record's own pointer array, not a copy. It must not be used after set_band_list() or
// clear() has replaced the bands.
int32_t get_band_list(Attr* attr, Band*** list, int32_t* count) {
  if (int32_t status = open_fetched(attr, list, count)) return status;
  *list = attr->band_pointers;
  *count = attr->num_bands;
  return GXE_SUCCESS;
}

// Statistics are an array with one for each band.
void resize_statistics(Attr& attr, int32_t count) {
  // Compares with the old count, so callers must run this before num_bands changes. Without
  // statistics there is nothing to fit.
  if (!attr.statistics || count == attr.num_bands) return;
  auto* moved = new GxStatistics[count];
  // Going from 3 bands to 2 keeps the first two elements; going from 3 to 5 keeps all three and
  // leaves two as their constructor made them.
  std::copy_n(attr.statistics, std::min(count, attr.num_bands), moved);
  delete[] std::exchange(attr.statistics, moved);
}

int32_t set_band_list(Attr* attr, const Band* const* list, int32_t count) {
  if (int32_t status = check(attr)) return status;
  if (count < 1 || !list) return GXE_INVALID_PARAMETER;
  BandArrays copies;
  // Copies before anything in the record changes. A failure leaves it whole, and the list may be
  // the one that get_band_list() gave from this same record.
  if (int32_t status = copy_bands(list, count, copies)) return status;
  // Has to come before give_to(), while num_bands still tells the length of the statistics array.
  resize_statistics(*attr, count);
  copies.give_to(*attr);
  return GXE_SUCCESS;
}

// --- Fields -------------------------------------------------------------------------------------

int32_t get_id(const Attr* attr, int32_t Attr::*field, int32_t* id) {
  // Loads no bands, as the ids stand in the record itself; that is why a const record will do.
  if (int32_t status = check_fetched(attr)) return status;
  return record::get(attr, field, id);
}

int32_t get_tile_size(Attr* attr, int32_t* width, int32_t* height) {
  if (int32_t status = open_fetched(attr, width, height)) return status;
  if (int32_t status = know_tile_size(*attr)) return status;
  *width = attr->tile_width;
  *height = attr->tile_height;
  return GXE_SUCCESS;
}
int32_t set_tile_size(Attr* attr, int32_t width, int32_t height) {
  if (int32_t status = check(attr)) return status;
  // Zero is refused, as know_tile_size() would take it for a size that isn't known.
  if (width < 1 || height < 1) return GXE_INVALID_PARAMETER;
  attr->tile_width = width;
  attr->tile_height = height;
  return GXE_SUCCESS;
}

int32_t set_image_size(Attr* attr, int32_t width, int32_t height, int32_t num_bands) {
  if (int32_t status = check(attr)) return status;
  // Unlike a tile size, a width or height of 0 is allowed here; know_image_size() then reads it as
  // not known.
  if (width < 0 || height < 0 || num_bands < 1) return GXE_INVALID_PARAMETER;
  // Bands that were set before would be another number than the record says.
  if (attr->bands && num_bands != attr->num_bands) return GXE_INVALID_PARAMETER;
  // Needs the old num_bands, so it stands before the assignment.
  resize_statistics(*attr, num_bands);
  attr->num_bands = num_bands;
  attr->band_width = width;
  attr->band_height = height;
  return GXE_SUCCESS;
}

int32_t get_pixel_type(Attr* attr, int32_t* type) {
  if (int32_t status = open_fetched(attr, type)) return status;
  // A type from set_pixel_type() or an earlier call is given without a look at the bands.
  if (attr->pixel_type == 0) {
    const Band* band = first_band(*attr);
    if (!band) return GXE_NOT_ALLOWED;
    // The word in band_types holds the type beside other things, such as the conversion that
    // get_interleave() reads. The type is kept for the next call.
    attr->pixel_type = PixelWord(band->band_types).type();
  }
  *type = attr->pixel_type;
  return GXE_SUCCESS;
}
int32_t set_pixel_type(Attr* attr, int32_t type) {
  if (int32_t status = check(attr)) return status;
  if (!PixelType::verify(type)) return GXE_INVALID_PARAMETER;
  attr->pixel_type = type;
  return GXE_SUCCESS;
}

// Reads the first band's word at each call and keeps nothing in the record, unlike
// get_pixel_type().
int32_t get_interleave(Attr* attr, int32_t* interleave) {
  if (int32_t status = open_fetched(attr, interleave)) return status;
  const Band* band = first_band(*attr);
  if (!band) return GXE_NOT_ALLOWED;
  *interleave = PixelWord(band->band_types).conversion();
  return GXE_SUCCESS;
}

}  // namespace

// --- The flat interface -------------------------------------------------------------------------

int32_t GX_rasterattr_create(GX_RASTERATTR** handle, int32_t input_mode) {
  return TRACED(create(handle), IN(input_mode), ADR(handle), NEW(handle));
}
void GX_rasterattr_free(GX_RASTERATTR* handle) {
  return TRACED(free_attr(handle), ADR(handle));
}
// For memory that the caller owns. Such a record should end with handleFree() and keep set, which
// leaves the memory itself alone.
int32_t GXS_initialize_rasterattr(GX_RASTERATTR* handle) {
  if (!handle) return GXE_NULL_POINTER;
  initialize(*handle);
  return GXE_SUCCESS;
}
int32_t GXS_rasterattr_ok(const GX_RASTERATTR* handle) {
  return record::check(handle);
}
void GXS_rasterattr_clear(GX_RASTERATTR* handle) {
  // Null is let through without a word, as there is no status to return.
  if (handle) clear(*handle);
}

int32_t GX_rasterattr_get_num_bands(GX_RASTERATTR* handle, int32_t* num_bands) {
  return TRACED(get_num_bands(handle, num_bands), ADR(handle), OUT(num_bands));
}
int32_t GX_rasterattr_get_rasterband_info(GX_RASTERATTR* handle, GX_RASBANDINFO** rasterband,
                                          int32_t band_number) {
  return TRACED(get_band(handle, rasterband, band_number), ADR(handle), IN(band_number),
                NEW(rasterband));
}
int32_t GX_rasterattr_get_rasterband_info_list(GX_RASTERATTR* handle, GX_RASBANDINFO*** list,
                                               int32_t* count) {
  return TRACED(get_band_list(handle, list, count), ADR(handle), OUT(count));
}
int32_t GX_rasterattr_set_rasterband_info_list(GX_RASTERATTR* handle,
                                               const GX_RASBANDINFO* const* list, int32_t count) {
  return TRACED(set_band_list(handle, list, count), ADR(handle), IN(count));
}
int32_t GX_rasterattr_get_rascol_id(const GX_RASTERATTR* handle, int32_t* rascol_id) {
  // The member pointer picks the field, so both ids share get_id() and its checks.
  return TRACED(get_id(handle, &Attr::column_id, rascol_id), ADR(handle), OUT(rascol_id));
}
int32_t GX_rasterattr_get_raster_id(const GX_RASTERATTR* handle, int32_t* raster_id) {
  return TRACED(get_id(handle, &Attr::raster_id, raster_id), ADR(handle), OUT(raster_id));
}
int32_t GX_rasterattr_get_raster_info(GX_RASTERATTR* handle, GX_RASTERINFO* raster) {
  return TRACED(GXE_FAILED, ADR(handle), ADR(raster));
}
int32_t GX_rasterattr_get_tile_size(GX_RASTERATTR* handle, int32_t* tile_width,
                                    int32_t* tile_height) {
  return TRACED(get_tile_size(handle, tile_width, tile_height), ADR(handle), OUT(tile_width),
                OUT(tile_height));
}
int32_t GX_rasterattr_set_tile_size(GX_RASTERATTR* handle, int32_t tile_width,
                                    int32_t tile_height) {
  return TRACED(set_tile_size(handle, tile_width, tile_height), ADR(handle), IN(tile_width),
                IN(tile_height));
}
int32_t GX_rasterattr_set_image_size(GX_RASTERATTR* handle, int32_t band_width, int32_t band_height,
                                     int32_t num_bands) {
  return TRACED(set_image_size(handle, band_width, band_height, num_bands), ADR(handle),
                IN(band_width), IN(band_height), IN(num_bands));
}
int32_t GX_rasterattr_get_pixel_type(GX_RASTERATTR* handle, int32_t* pixel_type) {
  return TRACED(get_pixel_type(handle, pixel_type), ADR(handle), OUT(pixel_type));
}
int32_t GX_rasterattr_set_pixel_type(GX_RASTERATTR* handle, int32_t pixel_type) {
  return TRACED(set_pixel_type(handle, pixel_type), ADR(handle), IN(pixel_type));
}
int32_t GX_rasterattr_get_interleave(GX_RASTERATTR* handle, int32_t* interleave) {
  return TRACED(get_interleave(handle, interleave), ADR(handle), OUT(interleave));
}

// --- The class ----------------------------------------------------------------------------------

void clntRasterAttr::handleCreate(Attr** attr) {
  throw_status(create(attr));
}
void clntRasterAttr::handleInit(Attr* attr) {
  // Goes through the flat function for its null test, so a null record is thrown as
  // GXE_NULL_POINTER.
  throw_status(GXS_initialize_rasterattr(attr));
}
void clntRasterAttr::handleFree(Attr* attr, bool keep) {
  // free_owned() takes a reference, so null has to be stopped here.
  if (!attr) return;
  // With keep, only what the record owns is freed; without it the record goes, too.
  keep ? free_owned(*attr) : free_attr(attr);
}
int32_t clntRasterAttr::getNumBands(Attr* attr) {
  int32_t count = 0;
  throw_status(get_num_bands(attr, &count));
  return count;
}
Band** clntRasterAttr::getRasterBandList(Attr* attr) {
  // With no places given, the test in open_fetched() is true, as an empty && fold is, so only the
  // record is checked and its bands are loaded.
  throw_status(open_fetched(attr));
  return attr->band_pointers;
}
int32_t clntRasterAttr::getRasterID(const Attr* attr) {
  // Must come before the field is read, as attr may be null or no live record.
  throw_status(check_fetched(attr));
  return attr->raster_id;
}
void clntRasterAttr::getNumBandsOut(Attr* attr, int32_t* count) {
  throw_status(get_num_bands(attr, count));
}
void clntRasterAttr::getRasterBand(Attr* attr, Band** band, int32_t number) {
  throw_status(get_band(attr, band, number));
}
void clntRasterAttr::getRasterBandListOut(Attr* attr, Band*** list, int32_t* count) {
  throw_status(get_band_list(attr, list, count));
}
void clntRasterAttr::setRasterBandList(Attr* attr, const Band* const* list, int32_t count) {
  throw_status(set_band_list(attr, list, count));
}
void clntRasterAttr::getRasterColumnID(const Attr* attr, int32_t* id) {
  throw_status(get_id(attr, &Attr::column_id, id));
}
void clntRasterAttr::getRasterIDOut(const Attr* attr, int32_t* id) {
  throw_status(get_id(attr, &Attr::raster_id, id));
}
void clntRasterAttr::getTileSize(Attr* attr, int32_t* width, int32_t* height) {
  throw_status(get_tile_size(attr, width, height));
}
void clntRasterAttr::setTileSize(Attr* attr, int32_t width, int32_t height) {
  throw_status(set_tile_size(attr, width, height));
}
void clntRasterAttr::setImageSize(Attr* attr, int32_t width, int32_t height, int32_t num_bands) {
  throw_status(set_image_size(attr, width, height, num_bands));
}
void clntRasterAttr::getPixelTypeOut(Attr* attr, int32_t* type) {
  throw_status(get_pixel_type(attr, type));
}
void clntRasterAttr::setPixelType(Attr* attr, int32_t type) {
  throw_status(set_pixel_type(attr, type));
}
void clntRasterAttr::getInterleave(Attr* attr, int32_t* interleave) {
  throw_status(get_interleave(attr, interleave));
}
int32_t clntRasterAttr::getPixelType(Attr* attr) {
  int32_t type = 0;
  // This can write to the record, since the type found in the first band is stored there. A
  // failure throws, so the 0 above is never returned for one.
  throw_status(get_pixel_type(attr, &type));
  return type;
}
