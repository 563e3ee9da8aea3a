// Bands on the server: made, changed, described and deleted.
#include "base/protocol/raster_objects.h"
#include "base/protocol/raster_record.h"
#include "base/raster/band.h"
#include "base/raster/colormap.h"
#include "base/raster/statistics.h"
#include "base/raster/transforms.h"
#include "base/system/empty_list.h"
#include "client/connection/request.h"
#include "client/raster/band_info.h"
#include "client/raster/record_checks.h"
#include "client/trace/traced.h"

using namespace kob;
using namespace kob::raster;

using Band = GX_RASBANDINFO;

int32_t kob::raster::check_flat_forms(const Band& band) {
  const auto can_travel = [&](int32_t flag, auto* object) {
    return !(band.band_flags & flag) || !object || object->serialize();
  };
  if (!can_travel(kHasColormap, band.colormap)) return GXE_INVALID_COLORMAP;
  const bool is_given = band.statistics && !raster_objects::is_request(band);
  if (is_given && !can_travel(kHasStatistics, band.statistics)) return GXE_INVALID_BAND_STATISTICS;
  return can_travel(kHasTransforms, band.transforms) ? GXE_SUCCESS : GXE_INVALID_TRANSFORM_LIST;
}

namespace {

auto sent_band(const Band* band) {
  return sent([band](CHANLSYS* channel) { return write_band(channel, const_cast<Band&>(*band)); });
}

// --- For old servers ----------------------------------------------------------------------------

// An object's flat form, which goes behind the band with its length. Without one nothing goes.
struct Flat {
  void* bytes = nullptr;
  int32_t length = 0;

  template <class Object>
  int32_t take(Object* object) {
    return object ? object->serialize(&bytes, &length) : GXE_BAD_RASBANDINFO;
  }
  int32_t write(CHANLSYS* channel) const {
    if (!bytes) return GXE_SUCCESS;
    const int32_t status = CH_write_long(channel, length);
    return status ? status : CH_write_block(channel, bytes, length);
  }
};
auto sent_flat(const Flat& flat) {
  return sent([&flat](CHANLSYS* channel) { return flat.write(channel); });
}

// What the server is to find.
int32_t write_request(CHANLSYS* channel, GxStatistics& statistics, int32_t release) {
  const int32_t function = statistics.getBinType(), bins = statistics.getNumBins();
  int32_t status = CH_write_long(channel, function);
  if (!status) status = CH_write_long(channel, bins);
  if (!status && function == GX_BIN_FUNCTION_EXPLICIT && bins >= 2)
    status = CH_write_lfloat_array(channel, statistics.getBinTable(), bins - 1);
  if (status || release < 101000) return status;
  const int32_t ignored = statistics.getNumIgnoreValues();
  status = CH_write_long(channel, ignored);
  return status || ignored < 1
             ? status
             : CH_write_lfloat_array(channel, statistics.getIgnoreValues(), ignored);
}

// What a change brings besides the record.
struct Pieces {
  Flat colormap, statistics, transforms, metadata;
  GxStatistics* request = nullptr;  // to be found
  int32_t release = 0;

  int32_t take(const Band& band, bool takes_all);
  int32_t write_request(CHANLSYS* channel) const {
    return request ? ::write_request(channel, *request, release) : GXE_SUCCESS;
  }
};

int32_t Pieces::take(const Band& band, bool takes_all) {
  const auto sends = [&](Update update, int32_t flag) {
    return band.update_mask & update && band.band_flags & flag;
  };
  if (sends(kNewColormap, kHasColormap))
    if (int32_t status = colormap.take(band.colormap)) return status;
  if (sends(kComputeStatistics, kHasStatistics)) request = band.statistics;
  if (takes_all && !request && sends(kNewStatistics, kHasStatistics))
    if (int32_t status = statistics.take(band.statistics)) return status;
  if (takes_all && sends(kNewTransforms, kHasTransforms) && band.transforms) {
    const int32_t version = band.transforms->version;
    if (release < 101000 && band.transforms->read()) band.transforms->version = 0;
    const int32_t status = transforms.take(band.transforms);
    band.transforms->version = version;  // newer servers take whole names
    if (status) return status;
  }
  if (takes_all && sends(kNewMetadata, kHasMvlMetadata) && band.mvl_metadata)
    metadata = {band.mvl_metadata->getAddr(), static_cast<int32_t>(band.mvl_metadata->getLength())};
  return GXE_SUCCESS;
}

int32_t alter_on_old_server(Request& r, const Band& band) {
  Pieces pieces;
  pieces.release = r.connection().release.release;
  if (int32_t status = pieces.take(band, pieces.release >= 90000)) return status;
  const auto request = sent([&](CHANLSYS* channel) { return pieces.write_request(channel); });
  return r.call(Command::RasterBandAlter, sent_band(&band), band.update_mask,
                sent_flat(pieces.colormap), request, sent_flat(pieces.statistics),
                sent_flat(pieces.transforms), sent_flat(pieces.metadata));
}

// --- All ----------------------------------------------------------------------------------------

int32_t create_band(GX_CONNECTION* handle, const Band* band, int32_t* id) {
  return request(handle, [&](Request& r) {
    if (!id) return GXE_NULL_POINTER;
    if (int32_t status = check_to_send(band)) return status;
    if (int32_t status = check_flat_forms(*band)) return status;
    if (!r.needs(kTakesObjects)) return r.call(Command::RasterBandCreate, sent_band(band), out(id));
    Flat colormap;
    if (band->band_flags & kHasColormap)
      if (int32_t status = colormap.take(band->colormap)) return status;
    return r.call(Command::RasterBandCreate, sent_band(band), sent_flat(colormap), out(id));
  });
}

int32_t alter_band(GX_CONNECTION* handle, const Band* band) {
  return request(handle, [&](Request& r) {
    if (int32_t status = check_to_send(band)) return status;
    if (int32_t status = check_bin_function(*band)) return status;
    if (int32_t status = check_flat_forms(*band)) return status;
    return r.needs(kTakesObjects) ? alter_on_old_server(r, *band)
                                  : r.call(Command::RasterBandAlter, sent_band(band));
  });
}

int32_t delete_band(GX_CONNECTION* handle, const Band* band) {
  return request(handle, [&](Request& r) {
    const int32_t status = check_to_send(band);
    return status ? status : r.call(Command::RasterBandDelete, band->column_id, band->band_id);
  });
}

int32_t get_band(GX_CONNECTION* handle, int32_t column_id, int32_t band_id, Band* band) {
  return request(handle, [&](Request& r) {
    if (int32_t status = check(band)) return status;
    if (column_id < 1) return GXE_RASTER_COLUMN_OUT_OF_RANGE;
    if (band_id < 1) return GXE_RASTER_BAND_OUT_OF_RANGE;
    const auto record = received([&](CHANLSYS* channel) {
      release_objects(*band);
      return read_band(channel, *band);
    });
    if (int32_t status = r.call(Command::RasterBandGetById, column_id, band_id, record))
      return status;
    band->connection = handle;
    return GXE_SUCCESS;
  });
}

}  // namespace

int32_t kob::raster::write_band_change(CHANLSYS* channel, const Band& band, int32_t release) {
  int32_t status = write_band(channel, const_cast<Band&>(band));
  if (status || release >= kTakesObjects) return status;
  Pieces pieces;
  pieces.release = release;
  if ((status = pieces.take(band, true)) || (status = CH_write_long(channel, band.update_mask)) ||
      (status = pieces.write_request(channel)))
    return status;
  for (const Flat* flat :
       {&pieces.statistics, &pieces.transforms, &pieces.metadata, &pieces.colormap})
    if ((status = flat->write(channel))) return status;
  return GXE_SUCCESS;
}

int32_t GX_rasterband_create(GX_CONNECTION* handle, const GX_RASBANDINFO* rasterband,
                             int32_t* band_id) {
  return TRACED(create_band(handle, rasterband, band_id), ADR(handle), IN(rasterband),
                OUT(band_id));
}
int32_t GX_rasterband_alter(GX_CONNECTION* handle, const GX_RASBANDINFO* rasterband) {
  return TRACED(alter_band(handle, rasterband), ADR(handle), IN(rasterband));
}
int32_t GX_rasterband_delete(GX_CONNECTION* handle, const GX_RASBANDINFO* rasterband) {
  return TRACED(delete_band(handle, rasterband), ADR(handle), IN(rasterband));
}
int32_t GX_rasterband_get_info_by_id(GX_CONNECTION* handle, int32_t rastercolumn_id,
                                     int32_t rasterband_id, GX_RASBANDINFO* rasterband) {
  return TRACED(get_band(handle, rastercolumn_id, rasterband_id, rasterband), ADR(handle),
                IN(rastercolumn_id), IN(rasterband_id), OUT(rasterband));
}
int32_t GX_rasterband_get_info_list(GX_CONNECTION* handle, int32_t rastercolumn_id,
                                    GX_RASBANDINFO*** list, int32_t* count_addr) {
  empty_list(count_addr, list);
  return TRACED(GXE_NOT_IMPLEMENTED, ADR(handle), IN(rastercolumn_id), ADR(list), ADR(count_addr));
}
