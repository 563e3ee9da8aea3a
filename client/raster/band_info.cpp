// The fields of bands, their copies and lists.
#include "client/raster/band_info.h"

#include <memory>
#include <tuple>

#include "base/codec/pixel_word.h"
#include "base/raster/band.h"
#include "base/raster/colormap.h"
#include "base/raster/statistics.h"
#include "base/raster/transforms.h"
#include "base/system/narrow_output.h"
#include "client/connection/record_list.h"
#include "client/raster/record_checks.h"
#include "client/trace/describe.h"
#include "client/trace/traced.h"

using namespace kob;
using namespace kob::raster;

using Band = GX_RASBANDINFO;

// --- Fields -------------------------------------------------------------------------------------

namespace {

// Six bits, used both as the greatest kind and, moved up by 10, as the mask of bits 10 to 15 in
// band_types.
constexpr int32_t kCompressionKinds = 63;

// Relies on zeroed memory for all the other fields. Both callers that allocate bands here provide
// it or get it from record::create().
void initialize(Band& band) {
  record::set_tag(&band);
  band.envelope = {1, 1, 0, 0};  // empty
}

int32_t create(Band** band) {
  const int32_t status = record::create(band);
  // There is a record to initialize only when the creation succeeded.
  if (!status) initialize(**band);
  return status;
}

void free_band(Band* band) {
  // The objects go first, as the pointers to them are in the record that is released next.
  if (band) release_objects(*band);
  record::release(band);
}

template <class Field, class Value>
int32_t get_pair(const Band* band, Field Band::*first, Value* a, Field Band::*second, Value* b) {
  // One check covers the record and both outputs, so a failure leaves neither half of the pair
  // written.
  if (int32_t status = check(band, a, b)) return status;
  *a = band->*first;
  *b = band->*second;
  return GXE_SUCCESS;
}

int32_t set_size(Band* band, int32_t Band::*width_field, int32_t width, int32_t Band::*height_field,
                 int32_t height) {
  if (int32_t status = check(band)) return status;
  // Both numbers are tested before either is stored: 256 x 0 is refused and leaves the old width
  // and height together.
  if (width < 1 || height < 1) return GXE_INVALID_PARAMETER;
  band->*width_field = width;
  band->*height_field = height;
  return GXE_SUCCESS;
}

// For numbers that count from 1, such as band numbers and column ids. A bad record is reported
// ahead of a bad value.
int32_t set_from_1(Band* band, int32_t Band::*field, int32_t value) {
  if (int32_t status = check(band)) return status;
  return value < 1 ? GXE_INVALID_PARAMETER : record::set(band, field, value);
}

int32_t set_name(Band* band, const WChar* name) {
  if (int32_t status = check(band, name)) return status;
  // An empty name is refused, so a name can be replaced by this call but not removed.
  return *name ? record::set(band, &Band::band_name, name) : GXE_INVALID_PARAMETER;
}

// The rectangle isn't tested. An empty one is stored too, and get_tile_origin() then answers
// GXE_NO_COORDREF.
int32_t set_extent(Band* band, const GX_ENVELOPE* envelope) {
  if (int32_t status = check(band, envelope)) return status;
  band->envelope = *envelope;
  return GXE_SUCCESS;
}

int32_t get_raster_id(const Band* band, int32_t* raster_id) {
  if (int32_t status = record::get(band, &Band::raster_id, raster_id)) return status;
  // The id is written in both cases, so with GXE_BAND_NOT_IN_RASTER the caller finds 0 in its
  // variable.
  return *raster_id == 0 ? GXE_BAND_NOT_IN_RASTER : GXE_SUCCESS;
}

int32_t get_pixel_type(const Band* band, int32_t* type) {
  if (int32_t status = check(band, type)) return status;
  *type = PixelWord(band->band_types).type();
  return GXE_SUCCESS;
}
int32_t set_pixel_type(Band* band, int32_t type) {
  if (int32_t status = check(band)) return status;
  if (!PixelType::verify(type)) return GXE_INVALID_PARAMETER;
  // The low half is kept because the kind of compression is in it; setting pixel type and
  // compression can therefore be done in either order.
  band->band_types = type << 16 | (band->band_types & 0xFFFF);
  return GXE_SUCCESS;
}

int32_t get_compression(const Band* band, int32_t* type) {
  const int32_t status = check(band, type);
  // Stored kinds are more numerous than public types, so the number read may differ from the one
  // that was set.
  return status ? status : compression_type(band->band_types, type);
}
int32_t set_compression(Band* band, int32_t type) {
  if (int32_t status = check(band)) return status;
  // A greater number would change the type of the pixels.
  if (type < 0 || type > kCompressionKinds) return GXE_INVALID_PARAMETER;
  // The old kind is cleared before the new one is put in, or their bits would mix: 1 set over 2
  // would read as 3. Bits 0 to 9 and the pixel type stay.
  band->band_types = (band->band_types & ~(kCompressionKinds << 10)) | type << 10;
  return GXE_SUCCESS;
}

// Both answers come from band_flags. The second is made 0 or 1, whatever the place of its bit.
int32_t get_max_level(const Band* band, int32_t* max_level, int32_t* skips_level1) {
  if (int32_t status = check(band, max_level, skips_level1)) return status;
  *max_level = highest_level(band->band_flags);
  *skips_level1 = (band->band_flags & kLacksLevel1) != 0;
  return GXE_SUCCESS;
}
int32_t set_max_level(Band* band, int32_t max_level, int32_t skips_level1) {
  if (int32_t status = check(band)) return status;
  // Reading the full mask as if it were flags gives the greatest level that fits in it. A higher
  // one would spill into neighbouring flags.
  if (max_level < 0 || max_level > highest_level(kHighestLevel)) return GXE_INVALID_PARAMETER;
  // Level and skip bit are replaced together, so a skip from an earlier call doesn't outlive it.
  // Level 5 goes in as 5 << 16, and any skips_level1 but 0 sets the bit.
  band->band_flags = (band->band_flags & ~(kHighestLevel | kLacksLevel1)) | max_level << 16 |
                     (skips_level1 ? kLacksLevel1 : 0);
  return GXE_SUCCESS;
}

int32_t get_time(const Band* band, int32_t which, GX_TM* time) {
  if (int32_t status = check(band, time)) return status;
  // 1 asks for the creation and 2 for the last modification; other numbers are refused before a
  // date is read.
  if (which != 1 && which != 2) return GXE_INVALID_PARAMETER;
  return put_date(which == 1 ? band->creation_date : band->modification_date, time);
}

int32_t get_tile_origin(const Band* band, double* x, double* y) {
  if (int32_t status = check(band, x, y)) return status;
  // The tile origin is a place in coordinates, and an empty extent gives none to start from.
  if (GxEnvelope(band->envelope).isEmpty()) return GXE_NO_COORDREF;
  RasterBand::GetTileOrigin(static_cast<const GxRasterBand*>(band), x, y);
  return GXE_SUCCESS;
}

// No range is tested, as a grid may begin outside the image.
int32_t set_block_origin(Band* band, double x, double y) {
  if (int32_t status = check(band)) return status;
  band->block_origin_x = x;
  band->block_origin_y = y;
  return GXE_SUCCESS;
}

}  // namespace

// Size, tiles, origin and extent are compared field by field, and the coordinates exactly, without
// a tolerance. Two bands that differ only in envelope.maxx, 1000 and 1001, don't share a grid.
// Pixel type, compression and pyramid play no part.
bool kob::raster::share_grid(const GX_RASBANDINFO& a, const GX_RASBANDINFO& b) {
  const auto grid = [](const GX_RASBANDINFO& x) {
    return std::tie(x.band_width, x.band_height, x.tile_width, x.tile_height, x.block_origin_x,
                    x.block_origin_y, x.envelope.minx, x.envelope.miny, x.envelope.maxx,
                    x.envelope.maxy);
  };
  return grid(a) == grid(b);
}

int32_t kob::raster::compression_type(int32_t band_types, int32_t* type) {
  // The position is the stored kind. Kinds 0 to 3 stand for the four types in order, while 4 is
  // another LZ77 and 5 to 7 are further kinds of JPEG, so 6 << 10 in band_types gives
  // GX_COMPRESSION_JPEG.
  constexpr int32_t kTypes[] = {GX_COMPRESSION_NONE, GX_COMPRESSION_LZ77, GX_COMPRESSION_JPEG,
                                GX_COMPRESSION_JP2,  GX_COMPRESSION_LZ77, GX_COMPRESSION_JPEG,
                                GX_COMPRESSION_JPEG, GX_COMPRESSION_JPEG};
  // As an unsigned number a negative kind would be very large, so the one comparison below covers
  // both ends of the table.
  const auto kind = static_cast<size_t>(PixelWord(band_types).compression());
  if (kind >= std::size(kTypes)) return GXE_INVALID_COMPRESSION;
  *type = kTypes[kind];
  return GXE_SUCCESS;
}

// Bytes 0, 0, 0, 70 give 70. A band without properties, or with fewer than four bytes of them,
// gives 0, so 0 means that no quality is known.
int32_t kob::raster::compression_quality(const Band& band) {
  const SerializedObject* object = band.compression_properties;
  // Big-endian, as a length is.
  return object && object->getObjectLength() >= 4
             ? Serialize::getSerializedLength(object->getObject())
             : 0;
}

// Only parts marked in update_mask are compared. For those, flag and object must both be there or
// both be missing: a new colormap with kHasColormap but no object is refused, while no flag and no
// object passes. An unmarked part may have its flag without the object, as copies do whose object
// hasn't been fetched.
int32_t kob::raster::check_to_send(const Band* band) {
  if (int32_t status = check(band)) return status;
  // Column ids begin at 1, so a band that was never given a column stops here.
  if (band->column_id < 1) return GXE_RASTER_COLUMN_OUT_OF_RANGE;
  const struct {
    int32_t update, flag;
    const void* object;
  } parts[] = {{kComputeStatistics, kHasStatistics, band->statistics},
               {kNewColormap, kHasColormap, band->colormap},
               {kNewGeodataTransform, kHasGeodataTransform, band->geodata_transform},
               {kNewFunctionRaster, kIsFunctionRaster, band->function_raster},
               {kNewKeyProperties, kHasKeyProperties, band->key_properties}};
  for (const auto& part : parts) {
    // Made a bool first, since the comparison needs true or false and not the value of the bit.
    const bool is_named = band->band_flags & part.flag;
    if (band->update_mask & part.update && is_named != (part.object != nullptr))
      return GXE_BAD_RASBANDINFO;
  }
  return GXE_SUCCESS;
}

// --- Copies -------------------------------------------------------------------------------------

namespace {

template <class Object>
Object* copy_of(const Object* object) {
  // A missing object stays missing; otherwise the copy belongs to the caller, who must store it
  // where it will be freed.
  return object ? new Object(*object) : nullptr;
}

// Takes only what tells how statistics are to be computed: the bins and the values to ignore.
// Minimum, maximum and the like aren't carried over, as they are to be found anew. The unique_ptr
// frees the copy if a later step throws.
GxStatistics* copy_request(GxStatistics& request) {
  auto copy = std::make_unique<GxStatistics>();
  copy->setBins(request.getBinType(), request.getNumBins());
  // Only explicit bins have a table of their own. The number of bins must be set before, because
  // setBinTable() gets just the pointer.
  if (request.getBinType() == GX_BIN_FUNCTION_EXPLICIT) copy->setBinTable(request.getBinTable());
  copy->setIgnoreValues(&request);
  return copy.release();
}

// What a server can give again stays there until someone asks the copy for it. `made` owns nothing
// yet; what it gets is its own at once, so that a lack of memory loses none.
void copy_objects(const Band& source, GxRasterBand& made) {
  const int32_t update = source.update_mask, flags = source.band_flags;
  // A request to compute comes before finished statistics: with both bits set, only the request is
  // copied.
  if (source.statistics && update & kComputeStatistics) {
    made.statistics = copy_request(*source.statistics);
  } else if (update & kNewStatistics && flags & kHasStatistics) {
    made.statistics = copy_of(source.statistics);
  }
  if (update & kNewTransforms && flags & kHasTransforms) {
    made.transforms = copy_of(source.transforms);
    // The flags were copied earlier with the other fields. With no list behind it, this flag would
    // promise transformations that the copy doesn't have.
    if (!made.transforms) made.band_flags &= ~kHasTransforms;
  }
  if (update & kNewMetadata && flags & kHasMvlMetadata)
    made.mvl_metadata = copy_of(source.mvl_metadata);
  if (update & kNewColormap && flags & kHasColormap) made.colormap = copy_of(source.colormap);
  // These are never fetched: without them the copy would say that it has what it has not.
  made.geodata_transform = copy_of(source.geodata_transform);
  made.function_raster = copy_of(source.function_raster);
  made.key_properties = copy_of(source.key_properties);
  made.compression_properties = copy_of(source.compression_properties);
}

// The whole record without what it owns.
void copy_fields(const Band& source, Band& target) {
  // The assignment copies the pointers as well, so for a moment two records name the same objects.
  // forget_objects() ends that before anything can free them twice.
  target = source;
  record::set_tag(&target);
  forget_objects(target);
}

// The copy is finished in made before the target is touched, so a lack of memory leaves the target
// as it was. The same order lets a band be duplicated onto itself. The connection is copied with
// the fields, and the target can use it to fetch what was left out.
int32_t duplicate(const Band* source, Band* target) {
  if (int32_t status = check(source)) return status;
  if (int32_t status = check(target)) return status;
  GxRasterBand made;
  copy_fields(*source, made);
  copy_objects(*source, made);
  release_objects(*target);  // the source's, too, when they are one
  *target = made;
  // The target owns the objects now. If made still named them, its destructor would free them
  // under the target.
  made.clearObjects();
  return GXE_SUCCESS;
}

void free_list(int32_t count, Band** list) {
  BandArrays::free(list, nullptr, count);
}

}  // namespace

int32_t kob::raster::BandArrays::make(int32_t number) {
  // An even number, as peers allocate them.
  const size_t room = (static_cast<size_t>(std::max(number, 0)) + 1) / 2 * 2;
  // Earlier arrays go first, and the exchanges leave the members empty, so a failure further down
  // finds no old pointers or count.
  free(std::exchange(pointers, nullptr), std::exchange(bands, nullptr), std::exchange(count, 0));
  // Zero or a negative number is no error: the result is an empty list without arrays.
  if (number < 1) return GXE_SUCCESS;
  // calloc is needed for its zeros: initialize() sets just two fields, and a spare last pointer
  // has to be null. For 3 bands there is room for 4.
  pointers = static_cast<Band**>(std::calloc(room, sizeof *pointers));
  bands = static_cast<Band*>(std::calloc(room, sizeof *bands));
  // One of the arrays may exist at this point. The count is still 0, so freeing them later visits
  // no band.
  if (!pointers || !bands) return GXE_OUT_OF_MEMORY;
  count = number;
  for (int32_t i = 0; i < count; ++i) {
    initialize(bands[i]);
    // Each pointer leads to the band at the same position, so the list and the array show the same
    // records.
    pointers[i] = &bands[i];
  }
  return GXE_SUCCESS;
}

void kob::raster::BandArrays::give_to(GX_RASTERATTR& raster) {
  // The raster's former bands would be lost when its pointers are overwritten, so they are freed
  // first. Its fields must therefore be valid or null on entry.
  free(raster.band_pointers, raster.bands, raster.num_bands);
  raster.band_pointers = std::exchange(pointers, nullptr);
  raster.bands = std::exchange(bands, nullptr);
  raster.num_bands = std::exchange(count, 0);
}

// The bands of a list may be freed with it, or be an array of their own.
void kob::raster::BandArrays::free(Band** pointers, Band* bands, int32_t count) {
  for (int32_t i = 0; i < count; ++i) {
    // The array is preferred when both are given, so a band named by both is released once. With
    // neither, the loop does nothing.
    Band* band = bands ? &bands[i] : pointers ? pointers[i] : nullptr;
    if (!band) continue;
    release_objects(*band);
    std::memcpy(band->tag, "dNb", sizeof band->tag);  // for those who still hold it
  }
  std::free(pointers);
  std::free(bands);
}

// Goes through duplicate(), so unchanged objects that a server can give again are left out. If a
// band fails, copies keeps the ones made before it and still owns them; the rest are initialized
// and empty.
int32_t kob::raster::copy_bands(const Band* const* source, int32_t count, BandArrays& copies) {
  if (int32_t status = copies.make(count)) return status;
  for (int32_t i = 0; i < count; ++i)
    if (int32_t status = duplicate(source[i], &copies.bands[i])) return status;
  return GXE_SUCCESS;
}

// For bands that came with a row. Unlike duplicate(), it copies their objects without asking the
// update mask, and it doesn't check the tags of the sources.
int32_t kob::raster::copy_bands(const Band* source, int32_t count, int32_t column_id,
                                GX_CONNECTION* connection, BandArrays& copies) {
  if (int32_t status = copies.make(count)) return status;
  for (int32_t i = 0; i < count; ++i) {
    Band& copy = copies.bands[i];
    // Also sets the object pointers to null, so a copy that stops halfway can still be released.
    copy_fields(source[i], copy);
    // The caller's column and connection replace those in the source, because the copy will use
    // them for fetching.
    copy.column_id = column_id;
    copy.connection = connection;
    // Transformations are left to be fetched.
    copy.statistics = copy_of(source[i].statistics);
    // Copied even when unmarked, which saves the copy a request for what the row already brought.
    copy.colormap = copy_of(source[i].colormap);
    copy.mvl_metadata = copy_of(source[i].mvl_metadata);
    copy.geodata_transform = copy_of(source[i].geodata_transform);
    copy.function_raster = copy_of(source[i].function_raster);
    copy.key_properties = copy_of(source[i].key_properties);
    copy.compression_properties = copy_of(source[i].compression_properties);
  }
  return GXE_SUCCESS;
}

// --- The flat interface -------------------------------------------------------------------------

int32_t GX_rasbandinfo_create(GX_RASBANDINFO** rasterband) {
  return TRACED(create(rasterband), ADR(rasterband), NEW(rasterband));
}
int32_t GX_rasbandinfo_duplicate(const GX_RASBANDINFO* src_rasterband,
                                 GX_RASBANDINFO* tgt_rasterband) {
  return TRACED(duplicate(src_rasterband, tgt_rasterband), IN(src_rasterband), ADR(tgt_rasterband),
                OUT(tgt_rasterband));
}
void GX_rasbandinfo_free(GX_RASBANDINFO* rasterband) {
  return TRACED(free_band(rasterband), ADR(rasterband));
}
// No check of the tag is possible here, since this call is what writes it. Only null is refused.
int32_t GXS_initialize_rasbandinfo(GX_RASBANDINFO* rasterband) {
  if (!rasterband) return GXE_NULL_POINTER;
  initialize(*rasterband);
  return GXE_SUCCESS;
}
void GX_rasterband_free_info_list(int32_t count, GX_RASBANDINFO** list) {
  if (list) free_list(count, list);
}

int32_t GX_rasbandinfo_get_band_nameW(const GX_RASBANDINFO* rasterband, WChar* band_name) {
  return TRACED(record::get(rasterband, &Band::band_name, band_name), ADR(rasterband),
                OUT(band_name));
}
int32_t GX_rasbandinfo_get_band_name(const GX_RASBANDINFO* rasterband, char* band_name) {
  // 65 leaves room for the 64 characters that the setter below allows and for the end of the text.
  return call_narrow<65>(
      band_name, [&](WChar* wide) { return GX_rasbandinfo_get_band_nameW(rasterband, wide); });
}
int32_t GX_rasbandinfo_set_band_nameW(GX_RASBANDINFO* rasterband, const WChar* band_name) {
  return TRACED(set_name(rasterband, band_name), ADR(rasterband), IN(band_name));
}
int32_t GX_rasbandinfo_set_band_name(GX_RASBANDINFO* rasterband, const char* band_name) {
  // Null and empty names are caught before the conversion, so they are reported even when the
  // record is bad too. The wide setter looks at the record first.
  if (!band_name) return GXE_NULL_POINTER;
  if (!*band_name) return GXE_INVALID_PARAMETER;
  return call_wide(GX_rasbandinfo_set_band_nameW, rasterband, NarrowText{band_name, 64});
}

// Defines one traced getter. The result expression uses rasterband and the name given as output,
// so the two have to match in each use below. The name is also turned into text for the trace: id
// gives GX_rasbandinfo_get_id.
#define GET(name, Type, output, result)                                                  \
  int32_t GX_rasbandinfo_get_##name(const GX_RASBANDINFO* rasterband, Type* output) {    \
    return TRACED_AS("GX_rasbandinfo_get_" #name, result, ADR(rasterband), OUT(output)); \
  }
// The value is traced as an input, so a refused one can be seen in the trace together with the
// status.
#define SET(name, Type, input, result)                                                 \
  int32_t GX_rasbandinfo_set_##name(GX_RASBANDINFO* rasterband, Type input) {          \
    return TRACED_AS("GX_rasbandinfo_set_" #name, result, ADR(rasterband), IN(input)); \
  }
// Both outputs share one type, which fits sizes and coordinates but not a mixed pair.
#define GET_PAIR(name, Type, a, b, result)                                                  \
  int32_t GX_rasbandinfo_get_##name(const GX_RASBANDINFO* rasterband, Type* a, Type* b) {   \
    return TRACED_AS("GX_rasbandinfo_get_" #name, result, ADR(rasterband), OUT(a), OUT(b)); \
  }
#define SET_PAIR(name, Type, a, b, result)                                                \
  int32_t GX_rasbandinfo_set_##name(GX_RASBANDINFO* rasterband, Type a, Type b) {         \
    return TRACED_AS("GX_rasbandinfo_set_" #name, result, ADR(rasterband), IN(a), IN(b)); \
  }

// The flat functions are made from this table, and the work is done by the helpers above. Id,
// raster id and tile origin have no setter here: the origin is worked out from other fields.
GET(band_number, int32_t, sequence_nbr,
    record::get(rasterband, &Band::sequence_number, sequence_nbr))
SET(band_number, int32_t, sequence_nbr,
    set_from_1(rasterband, &Band::sequence_number, sequence_nbr))
GET_PAIR(band_size, int32_t, band_width, band_height,
         get_pair(rasterband, &Band::band_width, band_width, &Band::band_height, band_height))
SET_PAIR(band_size, int32_t, band_width, band_height,
         set_size(rasterband, &Band::band_width, band_width, &Band::band_height, band_height))
GET_PAIR(tile_size, int32_t, block_width, block_height,
         get_pair(rasterband, &Band::tile_width, block_width, &Band::tile_height, block_height))
SET_PAIR(tile_size, int32_t, block_width, block_height,
         set_size(rasterband, &Band::tile_width, block_width, &Band::tile_height, block_height))
GET(extent, GX_ENVELOPE, envelope, record::get(rasterband, &Band::envelope, envelope))
SET(extent, const GX_ENVELOPE*, envelope, set_extent(rasterband, envelope))
GET_PAIR(tile_origin, double, x, y, get_tile_origin(rasterband, x, y))
GET(id, int32_t, rasterband_id, record::get(rasterband, &Band::band_id, rasterband_id))
GET(raster_id, int32_t, raster_id, get_raster_id(rasterband, raster_id))
GET(rascol_id, int32_t, rascol_id, record::get(rasterband, &Band::column_id, rascol_id))
SET(rascol_id, int32_t, rascol_id, set_from_1(rasterband, &Band::column_id, rascol_id))
GET(pixel_type, int32_t, pixel_type, get_pixel_type(rasterband, pixel_type))
SET(pixel_type, int32_t, pixel_type, set_pixel_type(rasterband, pixel_type))
GET(compression_type, int32_t, compression_type, get_compression(rasterband, compression_type))
SET(compression_type, int32_t, compression_type, set_compression(rasterband, compression_type))
GET_PAIR(max_level, int32_t, max_level, skip_level1,
         get_max_level(rasterband, max_level, skip_level1))
SET_PAIR(max_level, int32_t, max_level, skip_level1,
         set_max_level(rasterband, max_level, skip_level1))

int32_t GX_rasbandinfo_get_time(const GX_RASBANDINFO* rasterband, int32_t which_time, GX_TM* time) {
  // Written out because it has an input between the record and the output, which the macros don't
  // provide for.
  return TRACED(get_time(rasterband, which_time, time), ADR(rasterband), IN(which_time), OUT(time));
}

// The GXS functions from here on call the helpers directly and leave no trace.
int32_t GXS_rasbandinfo_get_tile_origin(const GX_RASBANDINFO* rasterband, double* x, double* y) {
  return get_tile_origin(rasterband, x, y);
}
int32_t GXS_rasbandinfo_get_block_origin(const GX_RASBANDINFO* rasterband, double* x, double* y) {
  // Plain stored values, so unlike the tile origin they need no extent.
  return get_pair(rasterband, &Band::block_origin_x, x, &Band::block_origin_y, y);
}
int32_t GXS_rasbandinfo_set_block_origin(GX_RASBANDINFO* rasterband, double x, double y) {
  return set_block_origin(rasterband, x, y);
}
