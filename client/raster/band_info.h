// Records of bands for the library's own use.
#ifndef KOB_CLIENT_RASTER_BAND_INFO_H_
#define KOB_CLIENT_RASTER_BAND_INFO_H_

#include <functional>
#include <memory>

#include "base/protocol/xdr_stream.h"
#include "base/raster/serialize.h"
#include "kob/raster_band.h"

class GxStatistics;

// Makes a live record of zeroed memory that the caller owns.
GX_API int32_t GXS_initialize_rasbandinfo(GX_RASBANDINFO* rasterband);
GX_API int32_t GXS_rasbandinfo_get_tile_origin(const GX_RASBANDINFO* rasterband, double* x,
                                               double* y);
// The origin of the grid of tiles.
GX_API int32_t GXS_rasbandinfo_get_block_origin(const GX_RASBANDINFO* rasterband, double* x,
                                                double* y);
GX_API int32_t GXS_rasbandinfo_set_block_origin(GX_RASBANDINFO* rasterband, double x, double y);

GX_API int32_t GXS_rasbandinfo_set_colormap(GX_RASBANDINFO* rasterband, int32_t colormap_type,
                                            int32_t data_type, int32_t count, const void* data);
GX_API int32_t GXS_rasbandinfo_set_stats_min(GX_RASBANDINFO* rasterband, double min);
GX_API int32_t GXS_rasbandinfo_set_stats_max(GX_RASBANDINFO* rasterband, double max);
GX_API int32_t GXS_rasbandinfo_set_stats_mean(GX_RASBANDINFO* rasterband, double mean);
GX_API int32_t GXS_rasbandinfo_set_stats_stddev(GX_RASBANDINFO* rasterband, double stddev);
GX_API int32_t GXS_rasbandinfo_set_stats_histogram(GX_RASBANDINFO* rasterband, int32_t bin_function,
                                                   int32_t num_bins, const double* bin_table,
                                                   const double* histogram);
// Fetches the list into the record.
GX_API int32_t GXS_rasterband_get_transform_list(GX_RASBANDINFO* rasterband);

struct CHANLSYS;

namespace kob::raster {

// The parts of a band that an alter is to send.
enum Update : int32_t {
  kComputeStatistics = 0x1,
  kNewColormap = 0x2,
  kNewStatistics = 0x4,
  kNewTransforms = 0x8,
  kNewMetadata = 0x10,
  kNewGeodataTransform = 0x20,
  kNewFunctionRaster = 0x40,
  kNewKeyProperties = 0x80
};

// How tiles are compressed, as applications know it: GXE_INVALID_COMPRESSION for a kind that there
// is not. Some kinds are older forms of another.
int32_t compression_type(int32_t band_types, int32_t* type);
// How well the pixels are kept, by a codec that loses some of them: 0 without compression
// properties; a bit rate is below 0.
GX_CLASS int32_t compression_quality(const GX_RASBANDINFO& band);
// The quality from a server that doesn't send these properties with a band.
int32_t fetch_compression_quality(const GX_RASBANDINFO& band, int32_t* quality);
int32_t release_of_server(GX_CONNECTION* connection, int32_t* release);

// Whether the tiles of both cover the same ground, so that they can come and go side by side.
GX_CLASS bool share_grid(const GX_RASBANDINFO& a, const GX_RASBANDINFO& b);
// Before a band is sent to be stored: its record, its column, and whether it holds what it says.
int32_t check_to_send(const GX_RASBANDINFO* band);
// A request for statistics must fit the type of the pixels.
GX_CLASS int32_t check_bin_function(const GX_RASBANDINFO& band);
// What can't be made flat must be refused before a command goes out: GXE_INVALID_COLORMAP and its
// like.
int32_t check_flat_forms(const GX_RASBANDINFO& band);
// Changes the statistics that an application gives for a band. A change that fails leaves them as
// they were.
int32_t change_statistics(GX_RASBANDINFO* band, const std::function<void(GxStatistics&)>& change);
// Whether a bin function can have so many bins, with or without a table.
bool is_bin_function(int32_t function, int32_t num_bins, const double* bin_table);

// --- What belongs to a band, which a checked record has or fetches

int32_t need_statistics(GX_RASBANDINFO& band);
int32_t need_colormap(GX_RASBANDINFO& band);
int32_t need_transforms(GX_RASBANDINFO& band);
// The bytes stay the band's; null for none.
int32_t get_metadata(GX_RASBANDINFO& band, const void** data, int32_t* length);

// For colours that lie as an application has them. GXE_INVALID_PARAMETER for none, and
// GXE_NULL_POINTER.
int32_t make_colormap(int32_t type, int32_t data_type, int32_t count, const void* data,
                      std::unique_ptr<RasterColormap>* colormap);
// Flat forms for bytes of an application's: metadata have a 0 in front. GXE_INVALID_PARAMETER for a
// length below 1 or above what a peer takes, which would cost the connection; GXE_NULL_POINTER.
constexpr int32_t kMostBytes = int32_t{kLargestXdrItem} - 1;
int32_t make_metadata(const void* data, int32_t length, SerializedObject** object);
int32_t make_object(const void* data, int32_t length, SerializedObject** object);

// Servers from this release on take the objects of a band or a raster with it. Older ones get the
// record alone and each object behind it.
constexpr int32_t kTakesObjects = 101011;
// A band as the row of its raster changes it. What has no flat form must have been refused before.
int32_t write_band_change(CHANLSYS* channel, const GX_RASBANDINFO& band, int32_t release);

// --- Lists of bands

// Bands in an array of their own, with pointers to them, as the record of a raster holds them.
struct BandArrays {
  BandArrays() = default;
  BandArrays(const BandArrays&) = delete;
  BandArrays& operator=(const BandArrays&) = delete;
  ~BandArrays() { free(pointers, bands, count); }

  int32_t make(int32_t number);  // empty bands
  void give_to(GX_RASTERATTR& raster);
  static void free(GX_RASBANDINFO** pointers, GX_RASBANDINFO* bands, int32_t count);

  GX_RASBANDINFO** pointers = nullptr;
  GX_RASBANDINFO* bands = nullptr;
  int32_t count = 0;
};

// As GX_rasbandinfo_duplicate does.
int32_t copy_bands(const GX_RASBANDINFO* const* source, int32_t count, BandArrays& copies);
// Copies bands that came with a row, for a connection on which the rest can be fetched.
int32_t copy_bands(const GX_RASBANDINFO* source, int32_t count, int32_t column_id,
                   GX_CONNECTION* connection, BandArrays& copies);

}  // namespace kob::raster

#endif  // KOB_CLIENT_RASTER_BAND_INFO_H_
