/* The bands of a raster: where each lies, how its tiles are stored, and what belongs to it. */
#ifndef KOB_RASTER_BAND_H
#define KOB_RASTER_BAND_H

#include "kob/date.h"
#include "kob/raster.h"

/* The type of a pixel: eight times its bits, plus 1 for signed integers and 2 for single floats. */
enum {
  GX_PIXEL_1BIT = 8,
  GX_PIXEL_4BIT = 32,
  GX_PIXEL_UINT8 = 64,
  GX_PIXEL_INT8 = 65,
  GX_PIXEL_UINT16 = 128,
  GX_PIXEL_INT16 = 129,
  GX_PIXEL_UINT32 = 256,
  GX_PIXEL_INT32 = 257,
  GX_PIXEL_REAL32 = 258,
  GX_PIXEL_REAL64 = 512
};

/* JPEG knows no values below 0: it takes those of GX_PIXEL_INT8 for 128 to 255, and beside others
 * they come back far off. The others keep them. */
enum {
  GX_COMPRESSION_NONE = 0,
  GX_COMPRESSION_LZ77 = 1,
  GX_COMPRESSION_JPEG = 2,
  GX_COMPRESSION_JP2 = 3
};

enum { GX_COLORMAP_NONE, GX_COLORMAP_RGB, GX_COLORMAP_RGBA, GX_COLORMAP_IRGB, GX_COLORMAP_IRGBA };
enum { GX_COLORMAP_DATA_BYTE, GX_COLORMAP_DATA_SHORT };

/* How the values of pixels are put into the bins of a histogram. */
enum {
  GX_BIN_FUNCTION_NONE,
  GX_BIN_FUNCTION_AUTO, /* with 0 for the number of bins */
  GX_BIN_FUNCTION_DIRECT,
  GX_BIN_FUNCTION_LINEAR,
  GX_BIN_FUNCTION_LOGARITHM,
  GX_BIN_FUNCTION_EXPLICIT
};

GX_API int32_t GX_rasbandinfo_create(GX_RASBANDINFO** rasterband);
/* What only the server has of a band, the copy fetches by itself. */
GX_API int32_t GX_rasbandinfo_duplicate(const GX_RASBANDINFO* src_rasterband,
                                        GX_RASBANDINFO* tgt_rasterband);
GX_API void GX_rasbandinfo_free(GX_RASBANDINFO* rasterband);

/* --- Its own fields */

/* Names have 64 characters at most. */
GX_API int32_t GX_rasbandinfo_get_band_nameW(const GX_RASBANDINFO* rasterband, WChar* band_name);
GX_API int32_t GX_rasbandinfo_get_band_name(const GX_RASBANDINFO* rasterband, char* band_name);
GX_API int32_t GX_rasbandinfo_set_band_nameW(GX_RASBANDINFO* rasterband, const WChar* band_name);
GX_API int32_t GX_rasbandinfo_set_band_name(GX_RASBANDINFO* rasterband, const char* band_name);
/* Within the raster, from 1 on. */
GX_API int32_t GX_rasbandinfo_get_band_number(const GX_RASBANDINFO* rasterband,
                                              int32_t* sequence_nbr);
GX_API int32_t GX_rasbandinfo_set_band_number(GX_RASBANDINFO* rasterband, int32_t sequence_nbr);
/* Sizes are in cells. */
GX_API int32_t GX_rasbandinfo_get_band_size(const GX_RASBANDINFO* rasterband, int32_t* band_width,
                                            int32_t* band_height);
GX_API int32_t GX_rasbandinfo_set_band_size(GX_RASBANDINFO* rasterband, int32_t band_width,
                                            int32_t band_height);
GX_API int32_t GX_rasbandinfo_get_tile_size(const GX_RASBANDINFO* rasterband, int32_t* block_width,
                                            int32_t* block_height);
GX_API int32_t GX_rasbandinfo_set_tile_size(GX_RASBANDINFO* rasterband, int32_t block_width,
                                            int32_t block_height);
/* Through the centres of the outer cells, in map units. */
GX_API int32_t GX_rasbandinfo_get_extent(const GX_RASBANDINFO* rasterband, GX_ENVELOPE* envelope);
GX_API int32_t GX_rasbandinfo_set_extent(GX_RASBANDINFO* rasterband, const GX_ENVELOPE* envelope);
/* The centre of the first cell of the tile in which the band begins. */
GX_API int32_t GX_rasbandinfo_get_tile_origin(const GX_RASBANDINFO* rasterband, double* x,
                                              double* y);
GX_API int32_t GX_rasbandinfo_get_id(const GX_RASBANDINFO* rasterband, int32_t* rasterband_id);
GX_API int32_t GX_rasbandinfo_get_raster_id(const GX_RASBANDINFO* rasterband, int32_t* raster_id);
GX_API int32_t GX_rasbandinfo_get_rascol_id(const GX_RASBANDINFO* rasterband, int32_t* rascol_id);
GX_API int32_t GX_rasbandinfo_set_rascol_id(GX_RASBANDINFO* rasterband, int32_t rascol_id);
GX_API int32_t GX_rasbandinfo_get_pixel_type(const GX_RASBANDINFO* rasterband, int32_t* pixel_type);
GX_API int32_t GX_rasbandinfo_set_pixel_type(GX_RASBANDINFO* rasterband, int32_t pixel_type);
GX_API int32_t GX_rasbandinfo_get_compression_type(const GX_RASBANDINFO* rasterband,
                                                   int32_t* compression_type);
GX_API int32_t GX_rasbandinfo_set_compression_type(GX_RASBANDINFO* rasterband,
                                                   int32_t compression_type);
/* The highest level of the pyramid, up to 255, and whether level 1 is left out. */
GX_API int32_t GX_rasbandinfo_get_max_level(const GX_RASBANDINFO* rasterband, int32_t* max_level,
                                            int32_t* skip_level1);
GX_API int32_t GX_rasbandinfo_set_max_level(GX_RASBANDINFO* rasterband, int32_t max_level,
                                            int32_t skip_level1);
/* 1: when the band was created, 2: when it was last changed; local time, all 0 when not known. */
GX_API int32_t GX_rasbandinfo_get_time(const GX_RASBANDINFO* rasterband, int32_t which_time,
                                       GX_TM* time);

/* --- What belongs to it. A band that came from a server gets it from there when it is asked for.
 * Memory that a function gives is given back with the free function beside it. */

/* Colours one after the other, of 3 or 4 bytes or shorts; for the types with an I, behind them the
 * 32-bit index of each. Type GX_COLORMAP_NONE takes the colormap away. */
GX_API int32_t GX_rasbandinfo_set_colormap(GX_RASBANDINFO* rasterband, int32_t colormap_type,
                                           int32_t data_type, int32_t count, const void* data);
GX_API int32_t GX_rasbandinfo_get_colormap(GX_RASBANDINFO* rasterband, int32_t* colormap_type,
                                           int32_t* data_type, int32_t* count, void** data);
GX_API int32_t GX_rasbandinfo_has_colormap(const GX_RASBANDINFO* rasterband);
GX_API void GX_rasbandinfo_free_colormap(void* data);

/* The server finds the statistics when the band is altered; until then it has none. Pixels of up to
 * 8 bits have GX_BIN_FUNCTION_DIRECT, all others those functions that take a number of bins, which
 * ends at 2^24: else the band is refused with GXE_INVALID_BIN_FUNCTION. */
GX_API int32_t GX_rasbandinfo_set_bin_function(GX_RASBANDINFO* rasterband, int32_t bin_function,
                                               int32_t num_bins, const double* bin_table);
GX_API int32_t GX_rasbandinfo_has_stats(const GX_RASBANDINFO* rasterband);
GX_API int32_t GX_rasbandinfo_get_stats_min(GX_RASBANDINFO* rasterband, double* min);
GX_API int32_t GX_rasbandinfo_get_stats_max(GX_RASBANDINFO* rasterband, double* max);
GX_API int32_t GX_rasbandinfo_get_stats_mean(GX_RASBANDINFO* rasterband, double* mean);
GX_API int32_t GX_rasbandinfo_get_stats_stddev(GX_RASBANDINFO* rasterband, double* stddev);
/* The edges between bins are null when there are none; they lie in the histogram's memory. */
GX_API int32_t GX_rasbandinfo_get_stats_histogram(GX_RASBANDINFO* rasterband, int32_t* bin_function,
                                                  int32_t* num_bins, double** bin_table,
                                                  double** histogram);
GX_API void GX_rasbandinfo_free_stats_histogram(double* bin_table, double* histogram);

/* How the band lies on the ground: pairs of transformations, of which each may be null. `count` is
 * the number of pairs, so the list has twice as many. */
GX_API int32_t GX_rasbandinfo_set_transform_list(GX_RASBANDINFO* rasterband,
                                                 const GX_TRANSFORMINFO* const* transform_list,
                                                 int32_t count);
GX_API int32_t GX_rasbandinfo_get_transform_list(GX_RASBANDINFO* rasterband,
                                                 GX_TRANSFORMINFO*** transform_list,
                                                 int32_t* count);
GX_API int32_t GX_rasbandinfo_has_transform_list(const GX_RASBANDINFO* rasterband);
GX_API void GX_rasbandinfo_free_transform_list(GX_TRANSFORMINFO** transform_list, int32_t count);

/* Bytes of an application's own, fewer than 256 MB. */
GX_API int32_t GX_rasbandinfo_set_mvl_metadata(GX_RASBANDINFO* rasterband, const void* data,
                                               int32_t length);
GX_API int32_t GX_rasbandinfo_get_mvl_metadata(GX_RASBANDINFO* rasterband, void** data,
                                               int32_t* length);
GX_API int32_t GX_rasbandinfo_has_mvl_metadata(const GX_RASBANDINFO* rasterband);
GX_API void GX_rasbandinfo_free_mvl_metadata(void* data);

/* --- On the server */

GX_API int32_t GX_rasterband_create(GX_CONNECTION* handle, const GX_RASBANDINFO* rasterband,
                                    int32_t* band_id);
/* Sends what was set since the record was made or read. */
GX_API int32_t GX_rasterband_alter(GX_CONNECTION* handle, const GX_RASBANDINFO* rasterband);
GX_API int32_t GX_rasterband_delete(GX_CONNECTION* handle, const GX_RASBANDINFO* rasterband);
/* Into a record that the caller has made. */
GX_API int32_t GX_rasterband_get_info_by_id(GX_CONNECTION* handle, int32_t rastercolumn_id,
                                            int32_t rasterband_id, GX_RASBANDINFO* rasterband);
/* Not offered: always GXE_NOT_IMPLEMENTED. GX_raster_get_bands lists the bands of a raster. */
GX_API int32_t GX_rasterband_get_info_list(GX_CONNECTION* handle, int32_t rastercolumn_id,
                                           GX_RASBANDINFO*** list, int32_t* count_addr);
/* Gives back a list of bands. */
GX_API void GX_rasterband_free_info_list(int32_t count, GX_RASBANDINFO** list);

#endif
