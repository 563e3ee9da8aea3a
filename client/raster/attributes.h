// Values of raster columns for the library's own use, and for server programs.
#ifndef KOB_CLIENT_RASTER_ATTRIBUTES_H_
#define KOB_CLIENT_RASTER_ATTRIBUTES_H_

#include "base/raster/attributes.h"
#include "base/raster/envelope.h"
#include "kob/raster_value.h"

// Makes a live record of zeroed memory that the caller owns.
GX_API int32_t GXS_initialize_rasterattr(GX_RASTERATTR* handle);
GX_API int32_t GXS_rasterattr_ok(const GX_RASTERATTR* handle);
// Before the record takes another row's value: its modes and flags stay.
GX_API void GXS_rasterattr_clear(GX_RASTERATTR* handle);
GX_API int32_t GXS_rasterattr_get_block_origin(GX_RASTERATTR* handle, double* x, double* y);
GX_API int32_t GXS_rasterattr_set_block_origin(GX_RASTERATTR* handle, double x, double y);
// The callback gives tiles that are encoded already. Their rows and columns count in the grid that
// begins at the block origin, which must be set, too, when it isn't 0, 0.
GX_API int32_t GXS_rasterattr_set_import_mode(GX_RASTERATTR* handle, int32_t mode);

// Fills a block of pixels and their masks, in which every bit is to be set or cleared. Below 0: it
// failed. Above 0: there are no more.
typedef int32_t (*GX_RASTER_BLOCK_CALLBACK)(void* context, int32_t x, int32_t y, int32_t x_shift,
                                            int32_t y_shift, int32_t band, GxPixelBlock* block);

// As the functions of the flat interface, but they throw the status. Bytes, blocks and bands that
// they give stay the record's.
class GX_CLASS clntRasterAttr {
 public:
  using Attr = GX_RASTERATTR;

  static void handleCreate(Attr** attr);
  static void handleCreate2(Attr** attr) { handleCreate(attr); }
  static void handleInit(Attr* attr);
  static void handleFree(Attr* attr, bool keep);  // keep: the memory is the caller's

  // --- Of a value that came with a row
  static int32_t getNumBands(Attr* attr);
  static void getNumBandsOut(Attr* attr, int32_t* count);
  static GX_RASBANDINFO** getRasterBandList(Attr* attr);
  static void getRasterBandListOut(Attr* attr, GX_RASBANDINFO*** list, int32_t* count);
  static void getRasterBand(Attr* attr, GX_RASBANDINFO** band, int32_t number);  // from 1 on
  static void getRasterColumnID(const Attr* attr, int32_t* id);
  static int32_t getRasterID(const Attr* attr);
  static void getRasterIDOut(const Attr* attr, int32_t* id);
  static int32_t getPixelType(Attr* attr);
  static void getPixelTypeOut(Attr* attr, int32_t* type);
  static void getInterleave(Attr* attr, int32_t* interleave);
  static void getTileSize(Attr* attr, int32_t* width, int32_t* height);
  static void getTileOrigin(Attr* attr, double* x, double* y);
  static void getBlockOrigin(Attr* attr, double* x, double* y);
  // GXE_NO_COORDREF, which isn't thrown, for a raster without an extent.
  static int32_t getExtentStatus(Attr* attr, GX_ENVELOPE* extent);
  static void getExtent(Attr* attr, GxEnvelope& extent);  // empty when there is none
  // The sizes of cells only when both places are there.
  static void getExtent(Attr* attr, GX_ENVELOPE* extent, double* x_offset, double* y_offset,
                        int32_t level, double* cell_x, double* cell_y);
  static void getImageSize(Attr* attr, int32_t* width, int32_t* height, int32_t* num_bands);
  static void getImageSize(Attr* attr, int32_t* width, int32_t* height, int32_t* x_offset,
                           int32_t* y_offset, int32_t* num_bands, int32_t level);
  static void getPyramidInfo(Attr* attr, int32_t* max_level, int32_t* skips,
                             int32_t* interpolation);
  static void getPyramidProperty(Attr* attr, const WChar* name, int32_t* value);
  static void getPyramidMaxLevel(Attr* attr, int32_t* level);
  static void getPyramidInterpolation(Attr* attr, int32_t* interpolation);
  static void getPyramidAutoLevel(Attr* attr, int32_t* is_automatic);
  static void getPyramidSkipLevel1(Attr* attr, int32_t* skips);
  static void getCompressionType(Attr* attr, int32_t* type);
  static void getCompressionProperty(Attr* attr, const WChar* name, void* value);
  static void getCompressionQuality(Attr* attr, int32_t* quality);
  // Lengths; the places get null for none.
  static int32_t getMvlMetadata(Attr* attr, const void** data);
  static int32_t getGeodataXform(Attr* attr, const void** data);
  static int32_t getKeyProps(Attr* attr, const void** data);
  static int32_t getFunctionRaster(Attr* attr, const void** data);
  static void getRasterBlob(Attr* attr, GxRasterBlob** blob);
  static bool hasGeodataXform(const Attr* attr);
  static bool hasKeyProps(const Attr* attr);

  // --- Of any
  static bool isFunctionRaster(const Attr* attr) { return attr->function_raster; }
  static bool isRasterBlob(const Attr* attr) { return attr->raster_blob; }
  static bool isInlineRaster(const Attr* attr) { return attr->pixel_block; }
  static GxPixelBlock* getPixelBlock(const Attr* attr) { return attr->pixel_block; }
  static bool isOriginSet(const Attr* attr);

  // --- For a new raster
  static void setRasterBandList(Attr* attr, const GX_RASBANDINFO* const* list, int32_t count);
  static void setImageSize(Attr* attr, int32_t width, int32_t height, int32_t num_bands);
  static void setTileSize(Attr* attr, int32_t width, int32_t height);
  static void setPixelType(Attr* attr, int32_t type);
  static void setExtent(Attr* attr, const GX_ENVELOPE* extent);
  static void setOrigin(Attr* attr, double x, double y);       // of the image
  static void setBlockOrigin(Attr* attr, double x, double y);  // of the grid alone
  // Envelopes by the corners of the outer cells.
  static void setExtentCorner(Attr* attr, const GX_ENVELOPE& corner, int32_t width, int32_t height);
  static void setOriginCorner(Attr* attr, double x, double y, const GX_ENVELOPE& corner,
                              int32_t width, int32_t height);
  static void setPyramidInfo(Attr* attr, int32_t max_level, int32_t skips, int32_t interpolation);
  static void setPyramidProperty(Attr* attr, const WChar* name, const int32_t* value);
  static void setPyramidMaxLevel(Attr* attr, int32_t level);
  static void setPyramidInterpolation(Attr* attr, int32_t interpolation);
  static void setCompressionType(Attr* attr, int32_t type);
  static void setCompressionProperty(Attr* attr, const WChar* name, const void* value);
  static void setCompressionQuality(Attr* attr, int32_t quality);
  static void setCallback(Attr* attr, GX_RASTER_CALLBACK callback, void* context);
  static void setBlockCallback(Attr* attr, GX_RASTER_BLOCK_CALLBACK callback, void* context);
  static void setImportMode(Attr* attr, int32_t mode);
  static void setMaskMode(Attr* attr, int32_t mode);
  static void setMosaicMode(Attr* attr, int32_t mode);
  // `selector` as for GX_rasterattr_set_interleave, which has it first.
  static void setInterleave(Attr* attr, int32_t interleave, int32_t selector);
  static void setColormap(Attr* attr, const RasterColormap* colormap);
  static void setColormap(Attr* attr, int32_t type, int32_t data_type, int32_t count,
                          const void* data);
  // Statistics of a band, from 0 on. The server finds those that have no histogram.
  static void setStats(Attr* attr, const GxStatistics* statistics, int32_t band);
  static void setBinFunction(Attr* attr, int32_t function, int32_t num_bins,
                             const double* bin_table);
  // Without data they take away what there is.
  static void setMvlMetadata(Attr* attr, const void* data, int32_t length);
  static void setGeodataXform(Attr* attr, const void* data, int32_t length);
  static void setFunctionRaster(Attr* attr, const void* data, int32_t length);
  static void setKeyProps(Attr* attr, const void* data, int32_t length);
  static void setRasterBlob(Attr* attr, const void* data, int32_t length);
  // A block of the image's size, all zero, for the caller to fill.
  static void createPixelBlock(Attr* attr, GxPixelBlock** block);
};

namespace kob::raster {

// Checks a value that came with a row: record, connection, and with load_bands() its bands, which
// are fetched the first time.
int32_t check_fetched(const GX_RASTERATTR* attr);
int32_t load_bands(GX_RASTERATTR& attr);
// Null for a raster without bands.
const GX_RASBANDINFO* first_band(const GX_RASTERATTR& attr);

template <class... Places>
int32_t open_fetched(GX_RASTERATTR* attr, const Places*... places) {
  if (int32_t status = check_fetched(attr)) return status;
  return (places && ...) ? load_bands(*attr) : GXE_NULL_POINTER;
}

// Takes a pair of sizes over from the first band when one of them is not known.
int32_t know_sizes(GX_RASTERATTR& attr, int32_t GX_RASTERATTR::*width,
                   int32_t GX_RASTERATTR::*height, int32_t GX_RASBANDINFO::*band_width,
                   int32_t GX_RASBANDINFO::*band_height);
int32_t know_image_size(GX_RASTERATTR& attr);
int32_t know_tile_size(GX_RASTERATTR& attr);

}  // namespace kob::raster

#endif  // KOB_CLIENT_RASTER_ATTRIBUTES_H_
