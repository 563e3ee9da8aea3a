// How the pyramid of a raster is made and its tiles are compressed.
//
// The word of the compression has the type in its low half. The high half is a quality of 0 to 255,
// or below 0 the bits of a pixel in thousandths.
#include <string>

#include "base/raster/band.h"
#include "client/raster/attributes.h"
#include "client/raster/band_info.h"
#include "client/raster/record_checks.h"
#include "client/trace/traced.h"

using namespace kob;
using namespace kob::raster;

using Attr = GX_RASTERATTR;
using Band = GX_RASBANDINFO;

// --- The pyramid --------------------------------------------------------------------------------

namespace {

// Shared by the functions that take a name from outside and by the getters of the class, which
// pass these directly.
constexpr TextView kMaxLevel = u"maxLevel", kInterpolation = u"interpolation",
                   kAutoLevel = u"autoLevel", kSkipLevel1 = u"skipLevel1";

// Changes the bits of this flag and leaves the others. A number given for on counts as true when
// it is not 0.
void set_flag(Attr& attr, int32_t flag, bool on) {
  attr.flags = on ? attr.flags | flag : attr.flags & ~flag;
}

// Takes the pyramid over from the first band once.
int32_t open_pyramid(Attr* attr, const void* place) {
  if (int32_t status = open_fetched(attr, place)) return status;
  // A level below 0 means that the pyramid is not known yet. From 0 up, whether set or taken over,
  // it protects the interpolation and both flags too from being overwritten by the band.
  if (attr->max_level >= 0) return GXE_SUCCESS;
  const Band* band = first_band(*attr);
  if (!band) return GXE_NOT_ALLOWED;
  attr->max_level = highest_level(band->band_flags);
  // The bits stay where they are in the word of the band, without a shift, and are handed out like
  // that.
  attr->interpolation = band->band_flags & kInterpolationBits;
  // The band and the record have flags of their own for the same thing, so they are translated one
  // by one and not copied as a word.
  set_flag(*attr, kSkipsLevel1, band->band_flags & kLacksLevel1);
  set_flag(*attr, kAutomaticLevels, band->band_flags & kHasAutomaticLevels);
  return GXE_SUCCESS;
}

// Checks the record before the two outputs that open_pyramid does not see; max_level goes along to
// be checked there. Nothing is written until all checks have passed.
int32_t get_pyramid(Attr* attr, int32_t* max_level, int32_t* skips, int32_t* interpolation) {
  if (int32_t status = check_fetched(attr)) return status;
  if (!skips || !interpolation) return GXE_NULL_POINTER;
  if (int32_t status = open_pyramid(attr, max_level)) return status;
  *max_level = attr->max_level;
  *skips = (attr->flags & kSkipsLevel1) != 0;
  *interpolation = attr->interpolation;
  return GXE_SUCCESS;
}
int32_t set_pyramid(Attr* attr, int32_t max_level, int32_t skips, int32_t interpolation) {
  if (int32_t status = check(attr)) return status;
  // Level 0 and no interpolation go together: either one without the other is refused. Level 1
  // cannot be skipped when it is the highest, so 1 with skips fails while 2 with skips passes. A
  // level of -1 leaves the choice of the level open.
  if (max_level < -1 || (max_level == 0) != (interpolation == GX_INTERPOLATION_NONE) ||
      (max_level == 1 && skips))
    return GXE_INVALID_PARAMETER;
  attr->max_level = max_level;
  attr->interpolation = interpolation;
  // Marks the level as set by a caller. The number alone would not tell, since -1 also reads as
  // not known in open_pyramid.
  attr->max_level_set = 1;
  set_flag(*attr, kSkipsLevel1, skips);
  return GXE_SUCCESS;
}

// Opens the pyramid before it looks at the name, so even an unknown name can bring the values of
// the band into the record. The two flags are given as 0 or 1.
int32_t get_pyramid_property(Attr* attr, TextView name, int32_t* value) {
  if (int32_t status = open_pyramid(attr, value)) return status;
  if (name == kMaxLevel) {
    *value = attr->max_level;
  } else if (name == kInterpolation) {
    *value = attr->interpolation;
  } else if (name == kAutoLevel) {
    *value = (attr->flags & kAutomaticLevels) != 0;
  } else if (name == kSkipLevel1) {
    *value = (attr->flags & kSkipsLevel1) != 0;
  } else {
    return GXE_INVALID_PARAMETER;
  }
  return GXE_SUCCESS;
}

// Tests the level by itself. The rules of set_pyramid that tie it to the interpolation and to
// level 1 are not applied here, as properties are set one at a time.
int32_t set_max_level(Attr& attr, int32_t level) {
  if (level < -1) return GXE_INVALID_PARAMETER;
  attr.max_level = level;
  attr.max_level_set = 1;
  return GXE_SUCCESS;
}
int32_t set_pyramid_property(Attr* attr, const WChar* name, const int32_t* value) {
  if (int32_t status = check(attr, name, value)) return status;
  const TextView property = view(name);
  if (property == kMaxLevel) return set_max_level(*attr, *value);
  // Automatic levels are stored as a highest level of -1. A value of 0 succeeds and changes
  // nothing, so it does not undo an earlier -1; setting maxLevel does.
  if (property == kAutoLevel) return *value ? set_max_level(*attr, -1) : GXE_SUCCESS;
  if (property == kInterpolation) {
    attr->interpolation = *value;
  } else if (property == kSkipLevel1) {
    set_flag(*attr, kSkipsLevel1, *value);
  } else {
    return GXE_INVALID_PARAMETER;
  }
  return GXE_SUCCESS;
}

// --- The compression ----------------------------------------------------------------------------

constexpr TextView kQuality = u"quality", kBitRate = u"bitrate";
constexpr double kThousandths = 1000;

// Here -1 as the whole word means that the compression is not known yet. It is then taken from the
// first band once and kept in the record.
int32_t know_compression(Attr& attr) {
  if (attr.compression != -1) return GXE_SUCCESS;
  const Band* band = first_band(attr);
  return band ? compression_type(band->band_types, &attr.compression) : GXE_NOT_ALLOWED;
}
// Gives the whole word, so a quality or bit rate that was set comes along in the high half.
int32_t get_compression(Attr* attr, int32_t* type) {
  if (int32_t status = open_fetched(attr, type)) return status;
  if (int32_t status = know_compression(*attr)) return status;
  *type = attr->compression;
  return GXE_SUCCESS;
}

// Keeps the type in the low half. The shift is done unsigned, since shifting a negative number to
// the left was undefined before C++20. A value of 75 puts 0x004B into the high half, and -1500
// puts 0xFA24 there, which makes the whole word negative.
void set_high_half(Attr& attr, int32_t value) {
  attr.compression =
      static_cast<int32_t>(static_cast<uint32_t>(value) << 16) | (attr.compression & 0xFFFF);
}

// The name decides what value points to: a 32-bit integer for the quality, a double for the bit
// rate. The bytes are copied out, so the pointer needs no alignment.
int32_t set_compression_property(Attr* attr, const WChar* name, const void* value) {
  constexpr double kMostBits = 16;
  if (int32_t status = check(attr)) return status;
  if (!name || !value) return GXE_INVALID_PARAMETER;
  if (view(name) == kQuality) {
    uint32_t quality;
    std::memcpy(&quality, value, sizeof quality);
    // Read as unsigned, a negative quality becomes a very large number and fails the same test; -1
    // arrives as 4294967295.
    if (quality > 255) return GXE_INVALID_PARAMETER;
    set_high_half(*attr, static_cast<int32_t>(quality));
  } else if (view(name) == kBitRate) {
    double rate;
    std::memcpy(&rate, value, sizeof rate);
    // Written as a negated range so that a NaN, which fails both comparisons, is refused as well.
    if (!(rate >= 0 && rate <= kMostBits)) return GXE_INVALID_PARAMETER;
    // Rounds to the nearest thousandth and turns the sign, which sets it apart from a quality. A
    // rate of 1.5 becomes -1500. The highest, 16, becomes -16000 and still fits into the signed 16
    // bits.
    set_high_half(*attr, -static_cast<int32_t>(rate * kThousandths + 0.5));
  }
  return GXE_SUCCESS;
}

// The quality that the tiles of a stored raster have. Old servers are asked for it each time.
int32_t find_quality(Attr& attr, bool asks_old_servers, int32_t* quality) {
  constexpr int32_t kKnowsQualities = 90000, kSendsProperties = 101011;
  // Comes first because the type is tested below, and it may still have to come from the band.
  if (int32_t status = know_compression(attr)) return status;
  int32_t release = 0;
  if (int32_t status = release_of_server(attr.connection, &release)) return status;
  // Leaves out the high half, or a word with a quality in it would match neither type.
  const int32_t type = attr.compression & 0xFFFF;
  if (release < kKnowsQualities || (type != GX_COMPRESSION_JPEG && type != GX_COMPRESSION_JP2))
    return GXE_UNSUPPORTED;
  const Band* band = first_band(attr);
  // A server between the two releases is asked directly, and its answer is not kept. Callers that
  // pass false get what the band record says instead.
  if (asks_old_servers && release < kSendsProperties)
    return band ? fetch_compression_quality(*band, quality) : GXE_NOT_ALLOWED;
  // Here 0 stands for not read yet, so a quality that really is 0 is worked out again on each
  // call.
  if (attr.stored_quality == 0 && band) attr.stored_quality = compression_quality(*band);
  *quality = attr.stored_quality;
  return GXE_SUCCESS;
}

// Both properties come from the one number of find_quality, and its sign tells which of them the
// tiles have. The value needs room for a 32-bit integer or a double, depending on the name. The
// name is compared only after the quality was found, so an unsupported raster is reported before
// an unknown name.
int32_t get_compression_property(Attr* attr, const WChar* name, void* value) {
  if (!name || !value) return GXE_NULL_POINTER;
  if (int32_t status = open_fetched(attr)) return status;
  const TextView property = view(name);
  if (property == kBitRate) {
    if (int32_t status = know_compression(*attr)) return status;
    // A bit rate exists only for JP2. JPEG is turned away here, before find_quality would accept
    // it.
    if ((attr->compression & 0xFFFF) != GX_COMPRESSION_JP2) return GXE_UNSUPPORTED;
  }
  int32_t quality = 0;
  if (int32_t status = find_quality(*attr, true, &quality)) return status;
  if (property == kQuality) {
    // Below 0 the tiles were made to a bit rate and have no quality to give. The bit rate below
    // fails the other way round.
    if (quality < 0) return GXE_FAILED;
    std::memcpy(value, &quality, sizeof quality);
  } else if (property == kBitRate) {
    if (quality >= 0) return GXE_FAILED;
    // Dividing by a double keeps the fraction: -1500 gives 1.5.
    const double rate = -quality / kThousandths;
    std::memcpy(value, &rate, sizeof rate);
  } else {
    return GXE_INVALID_PARAMETER;
  }
  return GXE_SUCCESS;
}

// A function without W. Its value goes through as it is.
template <class Value>
int32_t named(GX_RASTERATTR* handle, const char* name, Value* value,
              int32_t (*wide_twin)(GX_RASTERATTR*, const WChar*, Value*)) {
  // Tested here because the text is built from the name before the wide function could look at it.
  if (!name) return GXE_NULL_POINTER;
  // The twin is the public function with W, which has its own TRACED, so the narrow functions do
  // without one.
  return call_wide(wide_twin, handle, NarrowText{name}, value);
}

}  // namespace

int32_t GX_rasterattr_get_max_level(GX_RASTERATTR* handle, int32_t* max_level,
                                    int32_t* skip_level1) {
  // Only there to be filled: get_pyramid refuses a null interpolation, and this function has none
  // to give.
  int32_t interpolation = 0;
  return TRACED(get_pyramid(handle, max_level, skip_level1, &interpolation), ADR(handle),
                OUT(max_level), OUT(skip_level1));
}
int32_t GX_rasterattr_get_pyramid_info(GX_RASTERATTR* handle, int32_t* max_level,
                                       int32_t* skip_level1, int32_t* interpolation) {
  return TRACED(get_pyramid(handle, max_level, skip_level1, interpolation), ADR(handle),
                OUT(max_level), OUT(skip_level1), OUT(interpolation));
}
int32_t GX_rasterattr_set_pyramid_info(GX_RASTERATTR* handle, int32_t max_level,
                                       int32_t skip_level1, int32_t interpolation) {
  return TRACED(set_pyramid(handle, max_level, skip_level1, interpolation), ADR(handle),
                IN(max_level), IN(skip_level1), IN(interpolation));
}
int32_t GX_rasterattr_get_pyramid_propertyW(GX_RASTERATTR* handle, const WChar* name,
                                            int32_t* value) {
  // The test has to come before view(name) and stands inside TRACED, so that a null name goes the
  // same way as other failures.
  return TRACED(name ? get_pyramid_property(handle, view(name), value) : GXE_NULL_POINTER,
                ADR(handle), IN(name), OUT(value));
}
int32_t GX_rasterattr_get_pyramid_property(GX_RASTERATTR* handle, const char* name,
                                           int32_t* value) {
  return named(handle, name, value, GX_rasterattr_get_pyramid_propertyW);
}
int32_t GX_rasterattr_set_pyramid_propertyW(GX_RASTERATTR* handle, const WChar* name,
                                            const int32_t* value) {
  return TRACED(set_pyramid_property(handle, name, value), ADR(handle), IN(name), IN(value));
}
int32_t GX_rasterattr_set_pyramid_property(GX_RASTERATTR* handle, const char* name,
                                           const int32_t* value) {
  return named(handle, name, value, GX_rasterattr_set_pyramid_propertyW);
}

int32_t GX_rasterattr_get_compression_type(GX_RASTERATTR* handle, int32_t* type) {
  return TRACED(get_compression(handle, type), ADR(handle), OUT(type));
}
// Sets the whole word, the high half included. The type therefore has to be set before the quality
// or bit rate, not after.
int32_t GX_rasterattr_set_compression_type(GX_RASTERATTR* handle, int32_t type) {
  return TRACED(record::set(handle, &Attr::compression, type), ADR(handle), IN(type));
}
// The value is traced as a bare pointer, since its type depends on the name.
int32_t GX_rasterattr_get_compression_propertyW(GX_RASTERATTR* handle, const WChar* name,
                                                void* value) {
  return TRACED(get_compression_property(handle, name, value), ADR(handle), IN(name),
                OPAQUE("void *", value));
}
int32_t GX_rasterattr_get_compression_property(GX_RASTERATTR* handle, const char* name,
                                               void* value) {
  return named(handle, name, value, GX_rasterattr_get_compression_propertyW);
}
int32_t GX_rasterattr_set_compression_propertyW(GX_RASTERATTR* handle, const WChar* name,
                                                const void* value) {
  return TRACED(set_compression_property(handle, name, value), ADR(handle), IN(name),
                OPAQUE("void *", value));
}
int32_t GX_rasterattr_set_compression_property(GX_RASTERATTR* handle, const char* name,
                                               const void* value) {
  return named(handle, name, value, GX_rasterattr_set_compression_propertyW);
}

// --- The class ----------------------------------------------------------------------------------

void clntRasterAttr::getPyramidInfo(Attr* attr, int32_t* max_level, int32_t* skips,
                                    int32_t* interpolation) {
  throw_status(get_pyramid(attr, max_level, skips, interpolation));
}
void clntRasterAttr::setPyramidInfo(Attr* attr, int32_t max_level, int32_t skips,
                                    int32_t interpolation) {
  throw_status(set_pyramid(attr, max_level, skips, interpolation));
}
void clntRasterAttr::getPyramidProperty(Attr* attr, const WChar* name, int32_t* value) {
  // get_pyramid_property takes a finished text, so a null name has to be caught before view sees
  // it.
  if (!name) throw_status(GXE_NULL_POINTER);
  throw_status(get_pyramid_property(attr, view(name), value));
}
void clntRasterAttr::setPyramidProperty(Attr* attr, const WChar* name, const int32_t* value) {
  throw_status(set_pyramid_property(attr, name, value));
}
void clntRasterAttr::getCompressionType(Attr* attr, int32_t* type) {
  throw_status(get_compression(attr, type));
}
void clntRasterAttr::setCompressionType(Attr* attr, int32_t type) {
  throw_status(record::set(attr, &Attr::compression, type));
}
void clntRasterAttr::getCompressionProperty(Attr* attr, const WChar* name, void* value) {
  throw_status(get_compression_property(attr, name, value));
}
void clntRasterAttr::setCompressionProperty(Attr* attr, const WChar* name, const void* value) {
  throw_status(set_compression_property(attr, name, value));
}
void clntRasterAttr::getPyramidMaxLevel(Attr* attr, int32_t* level) {
  throw_status(get_pyramid_property(attr, kMaxLevel, level));
}
void clntRasterAttr::getPyramidInterpolation(Attr* attr, int32_t* interpolation) {
  throw_status(get_pyramid_property(attr, kInterpolation, interpolation));
}
void clntRasterAttr::getPyramidAutoLevel(Attr* attr, int32_t* is_automatic) {
  throw_status(get_pyramid_property(attr, kAutoLevel, is_automatic));
}
void clntRasterAttr::getPyramidSkipLevel1(Attr* attr, int32_t* skips) {
  throw_status(get_pyramid_property(attr, kSkipLevel1, skips));
}
void clntRasterAttr::setPyramidMaxLevel(Attr* attr, int32_t level) {
  // set_max_level takes a reference and does not check the record itself.
  throw_status(check(attr));
  throw_status(set_max_level(*attr, level));
}
// Writes the one field and does not hold it against the highest level, as setPyramidInfo would.
void clntRasterAttr::setPyramidInterpolation(Attr* attr, int32_t interpolation) {
  throw_status(record::set(attr, &Attr::interpolation, interpolation));
}
void clntRasterAttr::setCompressionQuality(Attr* attr, int32_t quality) {
  // The argument is signed here, so both ends are tested, unlike in set_compression_property.
  if (quality < 0 || quality > 255) throw_status(GXE_INVALID_PARAMETER);
  set_high_half(*attr, quality);
}
void clntRasterAttr::getCompressionQuality(Attr* attr, int32_t* quality) {
  if (!quality) throw_status(GXE_NULL_POINTER);
  throw_status(open_fetched(attr));
  int32_t found = 0;
  // With false, an older server is not asked, so this can differ from getCompressionProperty on
  // the same raster.
  throw_status(find_quality(*attr, false, &found));
  // A bit rate is no quality. The output keeps its old value in that case.
  if (found < 0) throw_status(GXE_FAILED);
  *quality = found;
}
