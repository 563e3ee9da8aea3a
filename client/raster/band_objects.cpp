// What belongs to a band: colormap, statistics, transformations, metadata. A record from a server
// fetches what it has not when it is asked for it.
#include <functional>
#include <memory>
#include <vector>

#include "base/codec/pixel_word.h"
#include "base/protocol/xdr_stream.h"
#include "base/raster/band.h"
#include "base/raster/colormap.h"
#include "base/raster/statistics.h"
#include "base/raster/transforms.h"
#include "client/connection/record_list.h"
#include "client/connection/request.h"
#include "client/raster/band_info.h"
#include "client/raster/record_checks.h"
#include "client/trace/describe.h"
#include "client/trace/traced.h"

using namespace kob;
using namespace kob::raster;

using Band = GX_RASBANDINFO;

// --- From the server ----------------------------------------------------------------------------

namespace {

// These numbers go to the server as an argument of RasterBandGetObject, so they can't be
// renumbered.
enum Kind : int32_t {
  kStatistics = 2,
  kColormap = 3,
  kTransforms = 4,
  kMetadata = 5,
  kCompression = 6
};

// Asks for an object. Its length and bytes are still to be read.
int32_t ask(Request& r, const Band& band, Kind kind, int32_t* length) {
  // Before release 90000 statistics and colormaps are asked for with commands of their own; the
  // other kinds go through RasterBandGetObject whatever the release.
  const int32_t release = r.connection().release.release;
  if (release < 90000 && (kind == kStatistics || kind == kColormap)) {
    return r.call(
        kind == kStatistics ? Command::RasterBandGetStats : Command::RasterBandGetColorMap,
        band.column_id, band.band_id, out(length));
  }
  // The raster's id is written only for release 92000 and later. A server of release 91000 gets
  // the command without it, since both ends must agree on how many numbers follow.
  const auto raster_id = sent([&](CHANLSYS* channel) {
    return release < 92000 ? GXE_SUCCESS : write_number(channel, band.raster_id);
  });
  return r.call(Command::RasterBandGetObject, band.column_id, band.band_id,
                static_cast<int32_t>(kind), raster_id, out(length));
}

// CH_read_block gives something other than 0 when it fails, which is turned into the library's own
// code here.
int32_t read_bytes(Request& r, void* bytes, int32_t length) {
  return CH_read_block(r.channel(), bytes, length) ? GXE_NETWORK_IO : GXE_SUCCESS;
}

// Looks at the upper end only. Callers deal with 0 and negative lengths themselves, because an
// empty answer means something different for each kind.
bool is_believable(int32_t length) {
  return length <= static_cast<int32_t>(kLargestXdrItem);
}

// Asks the server for one object and puts it into the band. The new object is complete before the
// old one is deleted, so a failure on the way leaves the field as it was. Flags and update mask
// are not touched: what came from the server is nothing that an alter has to send.
template <class Object>
int32_t fetch(Band& band, Kind kind, Object* Band::*field, int32_t invalid) {
  return request(band.connection, [&](Request& r) {
    int32_t length = 0;
    if (int32_t status = ask(r, band, kind, &length)) return status;
    if (length < 1) return invalid;
    // Tested before malloc, so a broken length can't ask for a huge block. It counts as a network
    // error because what follows on the channel can no longer be told apart.
    if (!is_believable(length)) return GXE_NETWORK_IO;
    std::unique_ptr<char, FreeMemory> bytes(static_cast<char*>(std::malloc(length)));
    if (!bytes) return GXE_NETWORK_IO;  // the bytes stay on the channel
    if (int32_t status = read_bytes(r, bytes.get(), length)) return status;
    auto object = std::make_unique<Object>();
    if (!object->deserialize(bytes.get(), length)) return invalid;
    delete std::exchange(band.*field, object.release());
    return GXE_SUCCESS;
  });
}

// Differs from fetch in taking a length of 0, which becomes an empty object, so that the next call
// doesn't ask again. The field is overwritten without a delete; the caller must have found it
// null, as get_metadata does.
int32_t fetch_metadata(Band& band) {
  return request(band.connection, [&](Request& r) {
    int32_t length = 0;
    if (int32_t status = ask(r, band, kMetadata, &length)) return status;
    if (length < 0 || !is_believable(length)) return GXE_NETWORK_IO;
    auto object = std::make_unique<SerializedObject>(length);
    if (length > 0)
      if (int32_t status = read_bytes(r, object->getObject(), length)) return status;
    band.mvl_metadata = object.release();
    return GXE_SUCCESS;
  });
}

// What the band already holds comes first, with or without a connection, provided it can be read.
// Only an empty field leads to a request, and without a connection that ends in GXE_NOT_ALLOWED.
template <class Object>
int32_t need(Band& band, Kind kind, Object* Band::*field, int32_t invalid) {
  if (band.*field) return (band.*field)->read() ? GXE_SUCCESS : invalid;
  return band.connection ? fetch(band, kind, field, invalid) : GXE_NOT_ALLOWED;
}

}  // namespace

int32_t kob::raster::release_of_server(GX_CONNECTION* connection, int32_t* release) {
  // The lock is held while the release is read. If it can't be had, its status goes back and the
  // release is left unset.
  const ConnectionLock lock(connection, kAnyConnection);
  if (lock.status()) return lock.status();
  *release = connection->state->release.release;
  return GXE_SUCCESS;
}

int32_t kob::raster::fetch_compression_quality(const Band& band, int32_t* quality) {
  return request(band.connection, [&](Request& r) {
    int32_t length = 0;
    if (int32_t status = ask(r, band, kCompression, &length)) return status;
    if (length < 1) return GXE_FAILED;
    if (!is_believable(length)) return GXE_NETWORK_IO;
    std::vector<char> bytes(length);
    // The bytes are read before their number is compared with 8, so that an answer of another size
    // doesn't stay on the channel for the next reply to trip over.
    if (int32_t status = read_bytes(r, bytes.data(), length)) return status;
    // For example, if the last four bytes are 00 00 00 4B, the quality is 75.
    if (length != 8) return GXE_FAILED;                    // their length, and the quality
    *quality = Serialize::getSerializedLength(&bytes[4]);  // big-endian, as a length is
    return GXE_SUCCESS;
  });
}

// Unlike the two functions below, this one wants a connection even when the band holds statistics.
// While a request is pending the object has bins but no values, so the band counts as having none.
int32_t kob::raster::need_statistics(Band& band) {
  if (!band.connection) return GXE_NOT_ALLOWED;
  if (!(band.band_flags & kHasStatistics) || band.update_mask & kComputeStatistics)
    return GXE_NO_BAND_STATISTICS;
  return need(band, kStatistics, &Band::statistics, GXE_INVALID_BAND_STATISTICS);
}
// Doesn't look at kHasColormap. Callers test the flag first, as find_colormap does, or a band
// without a colormap would cost a request.
int32_t kob::raster::need_colormap(Band& band) {
  return need(band, kColormap, &Band::colormap, GXE_INVALID_COLORMAP);
}
int32_t kob::raster::need_transforms(Band& band) {
  return need(band, kTransforms, &Band::transforms, GXE_INVALID_TRANSFORM_LIST);
}

// --- Helps --------------------------------------------------------------------------------------

namespace {

// Gives a band an object, or takes away what it has. The flag and what an alter is to send change
// with it; the old object goes last, since the new one may have been made from it.
template <class Object>
void give(Band& band, Object* Band::*field, std::unique_ptr<Object> object, int32_t flag,
          Update update) {
  // The flag follows whether there is an object, but the update bit is set in both cases: taking a
  // part away is a change that an alter has to send too.
  band.band_flags = object ? band.band_flags | flag : band.band_flags & ~flag;
  band.update_mask |= update;
  delete std::exchange(band.*field, object.release());
}

// For null or a dead record the answer is 0 and not an error, since the functions built on it have
// no status to give.
int32_t has(const Band* band, int32_t flag) {
  return record::is_live(band) && band->band_flags & flag;
}

// For the caller, who frees it.
void* copy_of(const void* bytes, size_t size) {
  // At least one byte is asked for, because malloc(0) may return null, and callers take null for a
  // lack of memory.
  void* copy = std::malloc(std::max<size_t>(size, 1));
  if (copy && size) std::memcpy(copy, bytes, size);
  return copy;
}

}  // namespace

// --- Colormaps ----------------------------------------------------------------------------------

int32_t kob::raster::make_colormap(int32_t type, int32_t data_type, int32_t count, const void* data,
                                   std::unique_ptr<RasterColormap>* colormap) {
  // The count is tested before the pointer, so null with a count of 0 gives GXE_INVALID_PARAMETER.
  // Type, data type and count are set before copyData, which gets a bare pointer and has to take
  // the size from them.
  if (count < 1) return GXE_INVALID_PARAMETER;
  if (!data) return GXE_NULL_POINTER;
  *colormap = std::make_unique<RasterColormap>();
  (*colormap)->setType(type);
  (*colormap)->setDataType(data_type);
  (*colormap)->setCount(count);
  (*colormap)->copyData(data);
  return GXE_SUCCESS;
}

namespace {

// GX_COLORMAP_NONE takes the colormap away, whatever the other arguments are. Otherwise the new
// one is built first, and a refusal returns before the band changes.
int32_t set_colormap(Band* band, int32_t type, int32_t data_type, int32_t count, const void* data) {
  if (int32_t status = check(band)) return status;
  if (type == GX_COLORMAP_NONE) {
    give<RasterColormap>(*band, &Band::colormap, nullptr, kHasColormap, kNewColormap);
    return GXE_SUCCESS;
  }
  std::unique_ptr<RasterColormap> colormap;
  if (int32_t status = make_colormap(type, data_type, count, data, &colormap)) return status;
  give(*band, &Band::colormap, std::move(colormap), kHasColormap, kNewColormap);
  return GXE_SUCCESS;
}

// The flag decides before anything is fetched. The getter and the trace both come through here, so
// they give the same answer for a band without a colormap.
int32_t find_colormap(Band* band) {
  if (!has(band, kHasColormap)) return GXE_NO_COLORMAP;
  return need_colormap(*band);
}

int32_t get_colormap(Band* band, int32_t* type, int32_t* data_type, int32_t* count, void** data) {
  if (int32_t status = check(band, type, data_type, count, data)) return status;
  if (int32_t status = find_colormap(band)) return status;
  const RasterColormap& colormap = *band->colormap;
  // The copy is made before the results are written, so a call that fails leaves all four of the
  // caller's places alone.
  void* copy = copy_of(colormap.getData(), colormap.getColormapSize());
  if (!copy) return GXE_OUT_OF_MEMORY;
  *type = colormap.getType();
  *data_type = colormap.getDataType();
  *count = colormap.getCount();
  *data = copy;
  return GXE_SUCCESS;
}

// The value itself is of no use; its initializer runs when the library is loaded and hands the
// trace the functions with which it describes a band.
const bool answers_are_set = [] {
  trace::raster_answers.tile_origin = GXS_rasbandinfo_get_tile_origin;
  trace::raster_answers.colormap = [](const Band* band, int32_t* type, int32_t* data_type,
                                      int32_t* count) {
    // Describing a band may fetch its colormap and keep it in the record, hence the cast.
    auto* fetching = const_cast<Band*>(band);
    if (int32_t status = find_colormap(fetching)) return status;
    *type = band->colormap->getType();
    *data_type = band->colormap->getDataType();
    *count = band->colormap->getCount();
    return GXE_SUCCESS;
  };
  return true;
}();

}  // namespace

int32_t GX_rasbandinfo_set_colormap(GX_RASBANDINFO* rasterband, int32_t colormap_type,
                                    int32_t data_type, int32_t count, const void* data) {
  // The trace gets the type, data type and count, but not the colours.
  return TRACED(set_colormap(rasterband, colormap_type, data_type, count, data), ADR(rasterband),
                IN(colormap_type), IN(data_type), IN(count));
}
int32_t GXS_rasbandinfo_set_colormap(GX_RASBANDINFO* rasterband, int32_t colormap_type,
                                     int32_t data_type, int32_t count, const void* data) {
  return trace::detail::guarded(
      [&] { return set_colormap(rasterband, colormap_type, data_type, count, data); });
}
int32_t GX_rasbandinfo_get_colormap(GX_RASBANDINFO* rasterband, int32_t* colormap_type,
                                    int32_t* data_type, int32_t* count, void** data) {
  return TRACED(get_colormap(rasterband, colormap_type, data_type, count, data), ADR(rasterband),
                OUT(colormap_type), OUT(data_type), OUT(count));
}
int32_t GX_rasbandinfo_has_colormap(const GX_RASBANDINFO* rasterband) {
  return TRACED(int32_t{has(rasterband, kHasColormap) != 0}, ADR(rasterband));
}
// Matches the malloc in copy_of.
void GX_rasbandinfo_free_colormap(void* data) {
  std::free(data);
}

// --- Statistics ---------------------------------------------------------------------------------

bool kob::raster::is_bin_function(int32_t function, int32_t num_bins, const double* bin_table) {
  // AUTO leaves the number of bins to the server and also takes a negative one; DIRECT wants
  // exactly 0. EXPLICIT needs at least 2 bins and a table. The rest need at least 2 bins and no
  // table: LINEAR with 4 passes, with 1 it doesn't.
  switch (function) {
    case GX_BIN_FUNCTION_AUTO:
      return num_bins <= 0 && !bin_table;
    case GX_BIN_FUNCTION_DIRECT:
      return num_bins == 0 && !bin_table;
    case GX_BIN_FUNCTION_EXPLICIT:
      return num_bins >= 2 && bin_table;
    default:
      return num_bins >= 2 && !bin_table;
  }
}

int32_t kob::raster::check_bin_function(const Band& band) {
  // There is something to check only for a pending request with bins of its own. Given statistics
  // and AUTO pass for any type of pixel.
  if (!(band.update_mask & kComputeStatistics) || !(band.band_flags & kHasStatistics) ||
      !band.statistics || band.statistics->getBinType() == GX_BIN_FUNCTION_AUTO)
    return GXE_SUCCESS;
  // A bin for each value is for types that have few.
  const bool has_few = PixelWord(band.band_types).bits_per_sample() <= 8;
  const bool is_direct = band.statistics->getBinType() == GX_BIN_FUNCTION_DIRECT;
  // Both must be true or both false: 8 bits with DIRECT and 32 bits with LINEAR pass, 8 bits with
  // LINEAR and 32 bits with DIRECT don't.
  return has_few == is_direct ? GXE_SUCCESS : GXE_INVALID_BIN_FUNCTION;
}

namespace {

// Statistics are to be found by the server, or are given: what was set last holds.
void give_statistics(Band& band, std::unique_ptr<GxStatistics> statistics, Update update) {
  // Both bits are cleared before give sets one, so a band never asks the server to compute
  // statistics and to store given ones in the same alter.
  band.update_mask &= ~(kComputeStatistics | kNewStatistics);
  give(band, &Band::statistics, std::move(statistics), kHasStatistics, update);
}

int32_t set_bin_function(Band* band, int32_t function, int32_t num_bins, const double* bin_table) {
  if (int32_t status = check(band)) return status;
  std::unique_ptr<GxStatistics> statistics;
  // With GX_BIN_FUNCTION_NONE the pointer stays null, so give clears the flag and drops the old
  // statistics, and kComputeStatistics is set without bins.
  if (function != GX_BIN_FUNCTION_NONE) {
    if (!is_bin_function(function, num_bins, bin_table)) return GXE_INVALID_PARAMETER;
    statistics = std::make_unique<GxStatistics>();
    // The number of bins goes in first, because setBinTable gets only a pointer. The table is null
    // here for functions other than EXPLICIT.
    statistics->setBins(function, num_bins);
    statistics->setBinTable(bin_table);
  }
  give_statistics(*band, std::move(statistics), kComputeStatistics);
  return GXE_SUCCESS;
}

}  // namespace

// Works on a copy of the statistics and swaps it in only after the change has returned. The
// setters for single values and for the histogram both go through here, so they share the handling
// of what lies on the server.
int32_t kob::raster::change_statistics(Band* band,
                                       const std::function<void(GxStatistics&)>& change) {
  return trace::detail::guarded([&]() {
    if (int32_t status = check(band)) return status;
    // Statistics that lie on the server only would be overwritten by what is set here and zeros.
    const bool has_others = band->connection && band->band_flags & kHasStatistics &&
                            !(band->update_mask & kComputeStatistics);
    // If the server has 1 and 9 as minimum and maximum and the application sets a minimum of 2,
    // the 9 has to be fetched to survive. Statistics that can't be read don't stop the change; it
    // then starts from new ones.
    if (has_others && !band->statistics)
      if (int32_t status = need_statistics(*band); status && status != GXE_INVALID_BAND_STATISTICS)
        return status;
    // After a request the copy keeps its bins, so setting a minimum turns the request into given
    // statistics with the same bins.
    auto changed = band->statistics ? std::make_unique<GxStatistics>(*band->statistics)
                                    : std::make_unique<GxStatistics>();
    change(*changed);
    give_statistics(*band, std::move(changed), kNewStatistics);
    return GXE_SUCCESS;
  });
}

namespace {

int32_t set_histogram(Band* band, int32_t function, int32_t num_bins, const double* bin_table,
                      const double* histogram) {
  if (int32_t status = check(band, histogram)) return status;
  const bool is_explicit = function == GX_BIN_FUNCTION_EXPLICIT;
  // Explicit bins need at least 2 and a table. Other functions may come with 0 bins, but a
  // negative number is refused before it is used as a length below.
  if (function == GX_BIN_FUNCTION_NONE || num_bins < 0 ||
      (is_explicit && (num_bins < 2 || !bin_table)))
    return GXE_INVALID_PARAMETER;
  // A table that comes with another function is ignored. There is one edge fewer than bins, so for
  // 4 bins 3 edges are read.
  const double* edges = is_explicit ? bin_table : nullptr;
  // The values may be the own ones of the band, which go when the bins change.
  const std::vector<double> values(histogram, histogram + num_bins),
      between(edges, edges ? edges + num_bins - 1 : nullptr);
  return change_statistics(band, [&](GxStatistics& statistics) {
    // The bins come first, since the two setters after it get bare pointers and need the number of
    // bins to know how much to read.
    statistics.setBins(function, num_bins);
    if (is_explicit) statistics.setBinTable(between.data());
    statistics.setHistogram(values.data());
  });
}

// Shared by the four getters for single values, which pass the member function to call. The result
// is written only on success.
int32_t get_value(Band* band, double (GxStatistics::*value)() const, double* place) {
  if (int32_t status = check(band, place)) return status;
  if (int32_t status = need_statistics(*band)) return status;
  *place = (band->statistics->*value)();
  return GXE_SUCCESS;
}

int32_t get_histogram(Band* band, int32_t* function, int32_t* num_bins, double** bin_table,
                      double** histogram) {
  if (int32_t status = check(band, function, num_bins, bin_table, histogram)) return status;
  if (int32_t status = need_statistics(*band)) return status;
  GxStatistics& statistics = *band->statistics;
  *function = statistics.getBinType();
  *num_bins = statistics.getNumBins();
  *bin_table = *histogram = nullptr;
  // A negative number of bins would become a huge size_t, so it counts as 0, and the caller gets
  // two null pointers with success.
  const auto count = static_cast<size_t>(std::max(*num_bins, 0));
  if (count == 0) return GXE_SUCCESS;
  // One block holds both results: the counts, then the edges. For 4 bins that is 4 + 3 = 7
  // doubles. It is zeroed, so a missing histogram reads as zeros.
  auto* values = static_cast<double*>(std::calloc(2 * count - 1, sizeof(double)));
  if (!values) return GXE_OUT_OF_MEMORY;
  if (const double* counted = statistics.getHistogram()) std::copy_n(counted, count, values);
  *histogram = values;
  // copy_n returns the end of what it wrote, so going back count - 1 gives the first edge, at
  // values + count. Without a table, or with a single bin, the pointer stays null.
  if (const double* edges = statistics.getBinTable(); edges && count > 1)
    *bin_table = std::copy_n(edges, count - 1, values + count) - (count - 1);
  return GXE_SUCCESS;
}

}  // namespace

int32_t GX_rasbandinfo_set_bin_function(GX_RASBANDINFO* rasterband, int32_t bin_function,
                                        int32_t num_bins, const double* bin_table) {
  return TRACED(set_bin_function(rasterband, bin_function, num_bins, bin_table), ADR(rasterband),
                IN(bin_function), IN(num_bins), IN_EACH(bin_table, num_bins - 1));
}
// A pending request sets kHasStatistics too, so the mask has to be looked at as well: there are no
// values yet.
int32_t GX_rasbandinfo_has_stats(const GX_RASBANDINFO* rasterband) {
  return TRACED(
      int32_t{has(rasterband, kHasStatistics) && !(rasterband->update_mask & kComputeStatistics)},
      ADR(rasterband));
}
// Makes the traced getter and the internal setter for one value. The setter's lambda takes the
// value by reference, which holds because change_statistics runs it before it returns.
#define VALUE(name, getter, setter)                                                       \
  int32_t GX_rasbandinfo_get_stats_##name(GX_RASBANDINFO* rasterband, double* name) {     \
    return TRACED_AS("GX_rasbandinfo_get_stats_" #name,                                   \
                     get_value(rasterband, &GxStatistics::getter, name), ADR(rasterband), \
                     OUT(name));                                                          \
  }                                                                                       \
  int32_t GXS_rasbandinfo_set_stats_##name(GX_RASBANDINFO* rasterband, double name) {     \
    return change_statistics(rasterband, [&](GxStatistics& s) { s.setter(name); });       \
  }
// This line gives GX_rasbandinfo_get_stats_min and GXS_rasbandinfo_set_stats_min.
VALUE(min, getMin, setMin)
VALUE(max, getMax, setMax)
VALUE(mean, getMean, setMean)
VALUE(stddev, getStdDev, setStdDev)

int32_t GXS_rasbandinfo_set_stats_histogram(GX_RASBANDINFO* rasterband, int32_t bin_function,
                                            int32_t num_bins, const double* bin_table,
                                            const double* histogram) {
  return set_histogram(rasterband, bin_function, num_bins, bin_table, histogram);
}
int32_t GX_rasbandinfo_get_stats_histogram(GX_RASBANDINFO* rasterband, int32_t* bin_function,
                                           int32_t* num_bins, double** bin_table,
                                           double** histogram) {
  return TRACED(get_histogram(rasterband, bin_function, num_bins, bin_table, histogram),
                ADR(rasterband), OUT(bin_function), OUT(num_bins),
                OUT_EACH(*bin_table, *num_bins - 1), OUT_EACH(*histogram, *num_bins));
}
// The edges lie in the same block as the histogram, so the first pointer is left unused; freeing
// it as well would hit the middle of a block.
void GX_rasbandinfo_free_stats_histogram(double*, double* histogram) {
  std::free(histogram);
}

// --- Transformations ----------------------------------------------------------------------------

namespace {

// Null with 0 pairs takes the list away. Otherwise the number is tested before the pointer: null
// with -1 is GXE_INVALID_PARAMETER, null with 2 is GXE_NULL_POINTER.
int32_t set_transforms(Band* band, const GX_TRANSFORMINFO* const* list, int32_t pairs) {
  if (int32_t status = check(band)) return status;
  if (!list && pairs == 0) {
    give<RasterXform>(*band, &Band::transforms, nullptr, kHasTransforms, kNewTransforms);
    return GXE_SUCCESS;
  }
  if (pairs < 1) return GXE_INVALID_PARAMETER;
  if (!list) return GXE_NULL_POINTER;
  auto made = std::make_unique<RasterXform>();
  // Counted in 64 bits, since twice the number of pairs no longer fits into 32 from 1073741824
  // pairs on.
  for (int64_t i = 0; i < 2 * int64_t{pairs}; ++i) {
    // A null entry still takes its slot. Leaving it out would shift the later ones and join
    // transformations that don't belong together.
    made->slots.push_back(list[i] ? std::make_unique<RasterXform::Transform>(*list[i]) : nullptr);
  }
  give(*band, &Band::transforms, std::move(made), kHasTransforms, kNewTransforms);
  return GXE_SUCCESS;
}

// Frees what each entry holds and then the list. The number must be the one that came with the
// list, as nothing in the list marks its end.
void free_transforms(GX_TRANSFORMINFO** list, int32_t pairs) {
  if (!list) return;
  for (int64_t i = 0; i < 2 * int64_t{pairs}; ++i)
    if (list[i]) release_transform(*list[i]);
  std::free(list);
}

int32_t get_transforms(Band* band, GX_TRANSFORMINFO*** list, int32_t* pairs) {
  if (int32_t status = check(band, list, pairs)) return status;
  // A band without a connection is refused here even if it holds a list that was set on it.
  if (!band->connection) return GXE_NOT_ALLOWED;
  if (!has(band, kHasTransforms)) return GXE_NO_TRANSFORM_LIST;
  if (int32_t status = need_transforms(*band)) return status;
  const auto& slots = band->transforms->slots;
  const auto count = static_cast<int32_t>(slots.size() / 2);
  const auto free_copies = [count](GX_TRANSFORMINFO** copies) { free_transforms(copies, count); };
  // The deleter is the one callers use through GX_rasbandinfo_free_transform_list, so if copying
  // stops midway, the copies made so far go with the list.
  std::unique_ptr<GX_TRANSFORMINFO*, decltype(free_copies)> copies(
      make_record_list<GX_TRANSFORMINFO>(2 * int64_t{count}).release(), free_copies);
  if (!copies) return GXE_OUT_OF_MEMORY;
  for (int64_t i = 0; i < 2 * int64_t{count}; ++i) {
    GX_TRANSFORMINFO*& copy = copies.get()[i];
    // An empty slot becomes a null pointer in the caller's list. The cast to void gives both
    // branches the same type.
    slots[i] ? copy_transform(*copy, *slots[i]) : void(copy = nullptr);
  }
  *list = copies.release();
  *pairs = count;
  return GXE_SUCCESS;
}

}  // namespace

int32_t GX_rasbandinfo_set_transform_list(GX_RASBANDINFO* rasterband,
                                          const GX_TRANSFORMINFO* const* transform_list,
                                          int32_t count) {
  return TRACED(set_transforms(rasterband, transform_list, count), ADR(rasterband), IN(count));
}
int32_t GX_rasbandinfo_get_transform_list(GX_RASBANDINFO* rasterband,
                                          GX_TRANSFORMINFO*** transform_list, int32_t* count) {
  return TRACED(get_transforms(rasterband, transform_list, count), ADR(rasterband), OUT(count));
}
int32_t GX_rasbandinfo_has_transform_list(const GX_RASBANDINFO* rasterband) {
  return TRACED(int32_t{has(rasterband, kHasTransforms) != 0}, ADR(rasterband));
}
void GX_rasbandinfo_free_transform_list(GX_TRANSFORMINFO** transform_list, int32_t count) {
  free_transforms(transform_list, count);
}
// Unlike need_transforms it asks the server each time, whatever the flag says and even if a list
// is there, which is then replaced.
int32_t GXS_rasterband_get_transform_list(GX_RASBANDINFO* rasterband) {
  return trace::detail::guarded([&]() {
    if (int32_t status = check(rasterband)) return status;
    if (!rasterband->connection) return GXE_NOT_ALLOWED;
    return fetch(*rasterband, kTransforms, &Band::transforms, GXE_INVALID_TRANSFORM_LIST);
  });
}

// --- Metadata -----------------------------------------------------------------------------------

namespace {

// The length is tested first, so null with a length of -1 is GXE_INVALID_PARAMETER; null with a
// good length is GXE_NULL_POINTER.
int32_t check_bytes(const void* data, int32_t length) {
  if (length < 1 || length > kMostBytes) return GXE_INVALID_PARAMETER;
  return data ? GXE_SUCCESS : GXE_NULL_POINTER;
}

}  // namespace

int32_t kob::raster::make_object(const void* data, int32_t length, SerializedObject** object) {
  if (int32_t status = check_bytes(data, length)) return status;
  // Held by a unique_ptr until it is complete; then the caller owns it. On failure the caller's
  // pointer is not written.
  auto made = std::make_unique<SerializedObject>();
  made->setObject(data, length);
  *object = made.release();
  return GXE_SUCCESS;
}

int32_t kob::raster::make_metadata(const void* data, int32_t length, SerializedObject** object) {
  if (int32_t status = check_bytes(data, length)) return status;
  // Makes room for the 0 as well, so the 8 bytes of "metadata" become an object of 9.
  auto made = std::make_unique<SerializedObject>(size_t{1} + length);
  auto* bytes = static_cast<char*>(made->getObject());
  *bytes = 0;
  std::memcpy(bytes + 1, data, length);
  *object = made.release();
  return GXE_SUCCESS;
}

int32_t kob::raster::get_metadata(Band& band, const void** data, int32_t* length) {
  *data = nullptr;
  *length = 0;
  if (!(band.band_flags & kHasMvlMetadata)) return GXE_NO_BAND_MVL_METADATA;
  // An object in the record is used as it is, be it set by the application or fetched earlier, so
  // at most the first call asks the server.
  if (!band.mvl_metadata) {
    if (!band.connection) return GXE_NOT_ALLOWED;
    if (int32_t status = fetch_metadata(band)) return status;
  }
  const size_t size = band.mvl_metadata->getObjectLength();
  // An object of 0 bytes or with just the 0 in front has no metadata in it: that is success with
  // null and length 0. One of 9 bytes gives 8, from the second byte on.
  if (size < 2) return GXE_SUCCESS;
  *data = static_cast<const char*>(band.mvl_metadata->getObject()) + 1;
  *length = static_cast<int32_t>(size - 1);
  return GXE_SUCCESS;
}

namespace {

int32_t set_metadata(Band* band, const void* data, int32_t length) {
  if (int32_t status = check(band)) return status;
  SerializedObject* made = nullptr;
  // Only null together with length 0 takes the metadata away. Null with another length goes to
  // make_metadata, which refuses it before the band changes.
  if (data || length != 0)
    if (int32_t status = make_metadata(data, length, &made)) return status;
  give(*band, &Band::mvl_metadata, std::unique_ptr<SerializedObject>(made), kHasMvlMetadata,
       kNewMetadata);
  return GXE_SUCCESS;
}

int32_t copy_metadata(Band* band, void** data, int32_t* length) {
  // The pointers are tested before the band, so that the result can be set to null even when the
  // band is then refused.
  if (!data || !length) return GXE_NULL_POINTER;
  *data = nullptr;
  if (int32_t status = check(band)) return status;
  const void* bytes;
  if (int32_t status = get_metadata(*band, &bytes, length)) return status;
  // Without this, copy_of would hand out a block of one byte for empty metadata, where the caller
  // is to get null.
  if (*length == 0) return GXE_SUCCESS;
  *data = copy_of(bytes, *length);
  return *data ? GXE_SUCCESS : GXE_OUT_OF_MEMORY;
}

}  // namespace

int32_t GX_rasbandinfo_set_mvl_metadata(GX_RASBANDINFO* rasterband, const void* data,
                                        int32_t length) {
  // Only the length is traced, not the bytes.
  return TRACED(set_metadata(rasterband, data, length), ADR(rasterband), IN(length));
}
int32_t GX_rasbandinfo_get_mvl_metadata(GX_RASBANDINFO* rasterband, void** data, int32_t* length) {
  return TRACED(copy_metadata(rasterband, data, length), ADR(rasterband), OUT(length));
}
int32_t GX_rasbandinfo_has_mvl_metadata(const GX_RASBANDINFO* rasterband) {
  return TRACED(int32_t{has(rasterband, kHasMvlMetadata) != 0}, ADR(rasterband));
}
// Matches the malloc in copy_of. Null, as given for empty metadata, is fine, since free ignores
// it.
void GX_rasbandinfo_free_mvl_metadata(void* data) {
  std::free(data);
}
