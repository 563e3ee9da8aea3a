/*
 * Keeps the client's raster records and asks the server about rasters and their bands. Calls to
 * the server make their checks inside request, so a bad connection is reported before a bad
 * argument, and a refused argument is noted in the connection's error as well. Lists of bands come
 * through ask_bands, which leaves it to its caller where the bands are put: get_bands makes a list
 * that the user frees, fetch_bands fills arrays for the library.
 */
#include "client/raster/raster_info.h"

#include <memory>

#include "base/protocol/raster_record.h"
#include "base/system/empty_list.h"
#include "base/system/narrow_output.h"
#include "client/connection/record_list.h"
#include "client/connection/request.h"
#include "client/raster/record_checks.h"
#include "client/trace/traced.h"

using namespace kob;
using namespace kob::raster;

using Raster = GX_RASTERINFO;
using Band = GX_RASBANDINFO;

// --- Records ------------------------------------------------------------------------------------

namespace {

// The record is copied whole, its tag included. The target must be live beforehand all the same;
// one that was never initialised is refused.
int32_t duplicate(const Raster* source, Raster* target) {
  if (int32_t status = check(source)) return status;
  if (int32_t status = check(target)) return status;
  *target = *source;
  return GXE_SUCCESS;
}

// Ids start at 1. The record is checked first, so a dead one given id 0 yields the record's error
// and not GXE_INVALID_PARAMETER.
int32_t set_column(Raster* raster, int32_t id) {
  if (int32_t status = check(raster)) return status;
  return id < 1 ? GXE_INVALID_PARAMETER : record::set(raster, &Raster::column_id, id);
}

}  // namespace

int32_t GX_rasterinfo_create(GX_RASTERINFO** raster) {
  return TRACED(record::create(raster));
}
// Sets the tag and no other field, so whatever the memory held before would pass for the raster's
// data.
int32_t GXS_initialize_rasterinfo(GX_RASTERINFO* raster) {
  if (!raster) return GXE_NULL_POINTER;
  record::set_tag(raster);
  return GXE_SUCCESS;
}
int32_t GX_rasterinfo_duplicate(const GX_RASTERINFO* src_raster, GX_RASTERINFO* tgt_raster) {
  return TRACED(duplicate(src_raster, tgt_raster), IN(src_raster), ADR(tgt_raster),
                OUT(tgt_raster));
}
void GX_rasterinfo_free(GX_RASTERINFO* raster) {
  return TRACED(record::release(raster), ADR(raster));
}
int32_t GX_rasterinfo_get_raster_id(const GX_RASTERINFO* raster, int32_t* raster_id) {
  return TRACED(record::get(raster, &Raster::raster_id, raster_id), ADR(raster), OUT(raster_id));
}
int32_t GX_rasterinfo_get_rascol_id(const GX_RASTERINFO* raster, int32_t* rascol_id) {
  return TRACED(record::get(raster, &Raster::column_id, rascol_id), ADR(raster), OUT(rascol_id));
}
int32_t GX_rasterinfo_set_rascol_id(GX_RASTERINFO* raster, int32_t rascol_id) {
  return TRACED(set_column(raster, rascol_id), ADR(raster), IN(rascol_id));
}
int32_t GX_rasterinfo_get_descriptionW(const GX_RASTERINFO* raster, WChar* description) {
  return TRACED(record::get(raster, &Raster::description, description), ADR(raster),
                OUT(description));
}
int32_t GX_rasterinfo_get_description(const GX_RASTERINFO* raster, char* description) {
  return call_narrow<65>(description,
                         [&](WChar* wide) { return GX_rasterinfo_get_descriptionW(raster, wide); });
}
int32_t GX_rasterinfo_set_descriptionW(GX_RASTERINFO* raster, const WChar* description) {
  return TRACED(record::set(raster, &Raster::description, description), ADR(raster),
                IN(description));
}
int32_t GX_rasterinfo_set_description(GX_RASTERINFO* raster, const char* description) {
  return call_widened<65>(
      description, [&](const WChar* wide) { return GX_rasterinfo_set_descriptionW(raster, wide); });
}

// --- On the server ------------------------------------------------------------------------------

namespace {

// The raster is looked at first: for ids 0 and 0 the answer is GXE_RASTER_OUT_OF_RANGE, while
// get_info says GXE_RASTER_COLUMN_OUT_OF_RANGE.
int32_t check_ids(int32_t column_id, int32_t raster_id) {
  if (raster_id < 1) return GXE_RASTER_OUT_OF_RANGE;
  return column_id < 1 ? GXE_RASTER_COLUMN_OUT_OF_RANGE : GXE_SUCCESS;
}
int32_t check_raster(const Raster* raster) {
  const int32_t status = check(raster);
  return status ? status : check_ids(raster->column_id, raster->raster_id);
}

// The record is checked before the request goes out, because the reader writes straight into it
// when the answer comes.
int32_t get_info(GX_CONNECTION* handle, int32_t column_id, int32_t raster_id, Raster* raster) {
  return request(handle, [&](Request& r) {
    if (int32_t status = check(raster)) return status;
    if (column_id < 1) return GXE_RASTER_COLUMN_OUT_OF_RANGE;
    if (raster_id < 1) return GXE_RASTER_OUT_OF_RANGE;
    return r.call(Command::RasterGetById, column_id, raster_id,
                  received([&](CHANLSYS* channel) { return CH_read_raster(channel, raster); }));
  });
}

// `make_room` gives the place for so many bands, all of them empty and live.
template <class MakeRoom>
int32_t ask_bands(Request& r, int32_t column_id, int32_t raster_id, MakeRoom&& make_room) {
  int32_t count = 0;
  if (int32_t status = r.call(Command::RasterBandGetList, column_id, raster_id, out(&count)))
    return status;
  // Nothing more is read then, and make_room is not called, so the caller's place stays as it was.
  if (count < 1) return GXE_SUCCESS;
  // Without room the list would stay on the channel.
  Band* bands = count <= kMostBands ? make_room(count) : nullptr;
  int32_t got = count;
  // Too many bands, no room, a failed read and a list of another length than announced all end as
  // GXE_NETWORK_IO: after any of them the channel can't be relied on to stand at the next answer.
  if (!bands || CH_read_rasterband_list(r.channel(), bands, &got) || got != count)
    return GXE_NETWORK_IO;
  // A band fetches its statistics, metadata and colormap later, when they are asked for, and needs
  // the connection for that.
  for (int32_t i = 0; i < count; ++i) bands[i].connection = r.handle();
  return GXE_SUCCESS;
}

int32_t get_bands(GX_CONNECTION* handle, const Raster* raster, Band*** list, int32_t* count) {
  // Comes before request, so that the outputs are emptied even if the connection is refused.
  // Either pointer may still be null here.
  empty_list(count, list);
  return request(handle, [&](Request& r) {
    if (int32_t status = check_raster(raster)) return status;
    if (!list || !count) return GXE_NULL_POINTER;
    // Must be declared before bands: free_bands reads it by reference when bands is destroyed.
    int32_t made = 0;
    const auto free_bands = [&](Band** bands) { GX_rasterband_free_info_list(made, bands); };
    std::unique_ptr<Band*, decltype(free_bands)> bands(nullptr, free_bands);
    const int32_t status =
        ask_bands(r, raster->column_id, raster->raster_id, [&](int32_t number) -> Band* {
          // The deleter needs the number of records, so made is set as soon as the list exists. It
          // doesn't run for null, so a failed allocation needs no number.
          bands.reset(make_record_list<Band>(number).release());
          if (!bands) return nullptr;
          made = number;
          for (int32_t i = 0; i < made; ++i) GXS_initialize_rasbandinfo(bands.get()[i]);
          // The first record. ask_bands indexes on from it, so the records have to lie in one
          // block.
          return *bands;
        });
    // On an error the list is freed on the way out and the user's outputs are not touched again.
    // Otherwise release hands it over, and the user frees it with the count.
    if (status) return status;
    *count = made;
    *list = bands.release();
    return GXE_SUCCESS;
  });
}

// The band must be fit to be sent, and of the raster's column.
int32_t check_both(const Raster* raster, const Band* band) {
  if (int32_t status = check_raster(raster)) return status;
  if (int32_t status = check_to_send(band)) return status;
  return band->column_id == raster->column_id ? GXE_SUCCESS : GXE_RASTER_COLUMN_OUT_OF_RANGE;
}

// The raster id that is sent is the raster's, not the band's: band 5 of column 3 goes to raster 7
// as 3, 5, 7.
int32_t add_band(GX_CONNECTION* handle, const Raster* raster, const Band* band) {
  return request(handle, [&](Request& r) {
    if (int32_t status = check_both(raster, band)) return status;
    return r.call(Command::RasterAddBand, band->column_id, band->band_id, raster->raster_id);
  });
}
int32_t drop_band(GX_CONNECTION* handle, const Raster* raster, const Band* band) {
  return request(handle, [&](Request& r) {
    if (int32_t status = check_both(raster, band)) return status;
    // A band with raster_id 0 passes for any raster, another one must match. The band's own number
    // is what is sent, so band 5 of column 3 with raster_id 0 goes out as 3, 5, 0.
    if (band->raster_id != 0 && band->raster_id != raster->raster_id)
      return GXE_RASTER_OUT_OF_RANGE;
    return r.call(Command::RasterDropBand, band->column_id, band->band_id, band->raster_id);
  });
}

}  // namespace

// A failure of make turns into null and so into GXE_NETWORK_IO; its own status is lost. For a
// raster without bands make isn't called, and bands keeps what it held before.
int32_t kob::raster::fetch_bands(GX_CONNECTION* handle, int32_t column_id, int32_t raster_id,
                                 BandArrays& bands) {
  return request(handle, [&](Request& r) {
    if (int32_t status = check_ids(column_id, raster_id)) return status;
    return ask_bands(r, column_id, raster_id, [&](int32_t number) {
      return bands.make(number) == GXE_SUCCESS ? bands.bands : nullptr;
    });
  });
}

int32_t GX_raster_get_info_by_id(GX_CONNECTION* handle, int32_t rastercolumn_id, int32_t raster_id,
                                 GX_RASTERINFO* raster) {
  return TRACED(get_info(handle, rastercolumn_id, raster_id, raster), ADR(handle),
                IN(rastercolumn_id), IN(raster_id), OUT(raster));
}
int32_t GX_raster_get_bands(GX_CONNECTION* handle, const GX_RASTERINFO* raster,
                            GX_RASBANDINFO*** list, int32_t* count_addr) {
  return TRACED(get_bands(handle, raster, list, count_addr), ADR(handle), IN(raster),
                OUT(count_addr));
}
int32_t GX_raster_add_band(GX_CONNECTION* handle, const GX_RASTERINFO* raster,
                           const GX_RASBANDINFO* rasterband) {
  return TRACED(add_band(handle, raster, rasterband), ADR(handle), IN(raster), IN(rasterband));
}
int32_t GX_raster_drop_band(GX_CONNECTION* handle, const GX_RASTERINFO* raster,
                            const GX_RASBANDINFO* rasterband) {
  return TRACED(drop_band(handle, raster, rasterband), ADR(handle), IN(raster), IN(rasterband));
}
int32_t GX_raster_create(GX_CONNECTION* handle, GX_RASTERINFO* raster, int32_t* raster_id) {
  return TRACED(GXE_FAILED, ADR(handle), ADR(raster), ADR(raster_id));
}
int32_t GX_raster_delete(GX_CONNECTION* handle, GX_RASTERINFO* raster) {
  return TRACED(GXE_FAILED, ADR(handle), ADR(raster));
}
