/* The value of a raster column: what an application gives with a row to store a raster, and what it
 * gets with a row that it reads. Only values that came with a row answer the getters. */
#ifndef KOB_RASTER_VALUE_H
#define KOB_RASTER_VALUE_H

#include "kob/raster.h"

/* How the levels of a pyramid are made. */
enum {
  GX_INTERPOLATION_NONE,
  GX_INTERPOLATION_NEAREST,
  GX_INTERPOLATION_BILINEAR,
  GX_INTERPOLATION_BICUBIC
};
enum { GX_MOSAIC_NONE, GX_MOSAIC_MERGE, GX_MOSAIC_DELETE };

/* Gives the next pixels of the image, in whole lines, and a bit for each that is valid where the
 * mask mode is set, the first one in the highest bit; the next line goes on in the same byte. Bands
 * side by side have one bit together. Below 0: it failed. 0: the length says how many lines; for
 * pixels of 1 and 4 bits it is one line. Above 0: so many pixels. A length of 0 ends the image. */
typedef int32_t (*GX_RASTER_CALLBACK)(void* context, void** data, int32_t* length, void** mask,
                                      int32_t* mask_length);

/* `input_mode` has no meaning. */
GX_API int32_t GX_rasterattr_create(GX_RASTERATTR** handle, int32_t input_mode);
GX_API void GX_rasterattr_free(GX_RASTERATTR* handle);

/* --- The image */

/* Sizes are in cells. */
GX_API int32_t GX_rasterattr_get_image_size(GX_RASTERATTR* handle, int32_t* band_width,
                                            int32_t* band_height, int32_t* num_bands);
/* The offsets are those of the first cell in its tile. */
GX_API int32_t GX_rasterattr_get_image_size_by_level(GX_RASTERATTR* handle, int32_t* band_width,
                                                     int32_t* band_height, int32_t* x_offset,
                                                     int32_t* y_offset, int32_t* num_bands,
                                                     int32_t level);
GX_API int32_t GX_rasterattr_set_image_size(GX_RASTERATTR* handle, int32_t band_width,
                                            int32_t band_height, int32_t num_bands);
GX_API int32_t GX_rasterattr_get_tile_size(GX_RASTERATTR* handle, int32_t* tile_width,
                                           int32_t* tile_height);
GX_API int32_t GX_rasterattr_set_tile_size(GX_RASTERATTR* handle, int32_t tile_width,
                                           int32_t tile_height);
GX_API int32_t GX_rasterattr_get_pixel_type(GX_RASTERATTR* handle, int32_t* pixel_type);
GX_API int32_t GX_rasterattr_set_pixel_type(GX_RASTERATTR* handle, int32_t pixel_type);
/* Through the centres of the outer cells, in map units. Without one GXE_NO_COORDREF. */
GX_API int32_t GX_rasterattr_get_extent(GX_RASTERATTR* handle, GX_ENVELOPE* envelope);
GX_API int32_t GX_rasterattr_get_extent_by_level(GX_RASTERATTR* handle, GX_ENVELOPE* envelope,
                                                 double* x_offset, double* y_offset, int32_t level);
GX_API int32_t GX_rasterattr_set_extent(GX_RASTERATTR* handle, const GX_ENVELOPE* envelope);
GX_API int32_t GX_rasterattr_get_tile_origin(GX_RASTERATTR* handle, double* x, double* y);
GX_API int32_t GX_rasterattr_set_image_origin(GX_RASTERATTR* handle, double x, double y);
GX_API int32_t GX_rasterattr_get_rascol_id(const GX_RASTERATTR* handle, int32_t* rascol_id);
GX_API int32_t GX_rasterattr_get_raster_id(const GX_RASTERATTR* handle, int32_t* raster_id);
/* Not offered: always GXE_FAILED. */
GX_API int32_t GX_rasterattr_get_raster_info(GX_RASTERATTR* handle, GX_RASTERINFO* raster);

/* --- Its bands. What the getters give stays the raster's. */

GX_API int32_t GX_rasterattr_get_num_bands(GX_RASTERATTR* handle, int32_t* num_bands);
/* From 1 on. */
GX_API int32_t GX_rasterattr_get_rasterband_info(GX_RASTERATTR* handle, GX_RASBANDINFO** rasterband,
                                                 int32_t band_number);
GX_API int32_t GX_rasterattr_get_rasterband_info_list(GX_RASTERATTR* handle, GX_RASBANDINFO*** list,
                                                      int32_t* count);
/* Names, colormaps and all else that bands have besides their pixels, for a row with an image that
 * is there. Beside the pixels of a new one it is not sent: give it by an update of the row, with a
 * value that has the list and no callback, or by GX_rasterband_alter. */
GX_API int32_t GX_rasterattr_set_rasterband_info_list(GX_RASTERATTR* handle,
                                                      const GX_RASBANDINFO* const* list,
                                                      int32_t count);
GX_API int32_t GX_rasterattr_get_interleave(GX_RASTERATTR* handle, int32_t* interleave);
/* GX_INTERLEAVE_BSQ (band after band) or GX_INTERLEAVE_BIP (the bands of a pixel side by side).
 * Selector 1: so the callback or the buffer gives the pixels. 0: so they are stored. Decoders of
 * JPEG and the like give GX_INTERLEAVE_BIP: without selector 1 the bands get each other's pixels.
 * Lines that come band after band (1) can't be stored side by side (0), nor can other images than
 * those of three bands with 8 bits: such a row is refused. A tile then has all three bands. */
GX_API int32_t GX_rasterattr_set_interleave(GX_RASTERATTR* handle, int32_t selector,
                                            int32_t interleave);

/* --- Pyramid and compression. The type of compression is set before its properties. */

/* -1: as many levels as are worth having, and more as a mosaic grows. 0: none, with
 * GX_INTERPOLATION_NONE, which goes with no other number (GXE_INVALID_PARAMETER). Those of an image
 * with a colormap are made by GX_INTERPOLATION_NEAREST: else the row is refused with
 * GXE_INVALID_COLUMN_VALUE, and err_msg2 of the stream's error (error.h) says why. */
GX_API int32_t GX_rasterattr_get_max_level(GX_RASTERATTR* handle, int32_t* max_level,
                                           int32_t* skip_level1);
GX_API int32_t GX_rasterattr_get_pyramid_info(GX_RASTERATTR* handle, int32_t* max_level,
                                              int32_t* skip_level1, int32_t* interpolation);
GX_API int32_t GX_rasterattr_set_pyramid_info(GX_RASTERATTR* handle, int32_t max_level,
                                              int32_t skip_level1, int32_t interpolation);
/* "maxLevel", "interpolation", "autoLevel", "skipLevel1". */
GX_API int32_t GX_rasterattr_get_pyramid_propertyW(GX_RASTERATTR* handle, const WChar* name,
                                                   int32_t* value);
GX_API int32_t GX_rasterattr_get_pyramid_property(GX_RASTERATTR* handle, const char* name,
                                                  int32_t* value);
GX_API int32_t GX_rasterattr_set_pyramid_propertyW(GX_RASTERATTR* handle, const WChar* name,
                                                   const int32_t* value);
GX_API int32_t GX_rasterattr_set_pyramid_property(GX_RASTERATTR* handle, const char* name,
                                                  const int32_t* value);
GX_API int32_t GX_rasterattr_get_compression_type(GX_RASTERATTR* handle, int32_t* type);
GX_API int32_t GX_rasterattr_set_compression_type(GX_RASTERATTR* handle, int32_t type);
/* "quality" is an int32_t. That of JPEG is 0 to 100, where 0 stands for the usual one; a raster
 * with more is refused with its row. That of JP2 has another scale: 0, as without one, loses
 * nothing, 1 is the worst and 255 the best that loses something. There 75 ruins a photograph; take
 * 180 or more. "bitrate" of JP2, in place of it, is a double of 0 to 16 bits for a pixel. */
GX_API int32_t GX_rasterattr_get_compression_propertyW(GX_RASTERATTR* handle, const WChar* name,
                                                       void* value);
GX_API int32_t GX_rasterattr_get_compression_property(GX_RASTERATTR* handle, const char* name,
                                                      void* value);
GX_API int32_t GX_rasterattr_set_compression_propertyW(GX_RASTERATTR* handle, const WChar* name,
                                                       const void* value);
GX_API int32_t GX_rasterattr_set_compression_property(GX_RASTERATTR* handle, const char* name,
                                                      const void* value);

/* --- Where the pixels of a new raster come from, and what goes with them */

/* Without a callback the new image has no pixels yet: GX_MOSAIC_MERGE brings them. A value that was
 * read is no copy of its image, and for a new row it needs a callback, too. Lines that
 * it gives beyond the last one of the image are left out. */
GX_API int32_t GX_rasterattr_set_callback(GX_RASTERATTR* handle, GX_RASTER_CALLBACK callback,
                                          void* context);
GX_API int32_t GX_rasterattr_set_mask_mode(GX_RASTERATTR* handle, int32_t mode);
/* When a row with an image is changed: GX_MOSAIC_NONE puts the new one in its place,
 * GX_MOSAIC_MERGE lays its valid pixels over those that are there, and the image grows where it
 * must. GX_MOSAIC_DELETE takes away the pixels whose bit in the mask is 0: so it needs a mask mode
 * and a callback that gives masks, and without them nothing goes.
 *
 * To merge, update the row (GX_stream_update_row64) with a value that has, besides its size, pixel
 * type and callback, an extent (GX_rasterattr_set_extent) and this mode. Both images need an
 * extent, the same type of pixels, and cells of the same size: else GXE_MOSAIC_NOT_ALLOWED. Cells
 * that lie between those that are there go to the nearest ones. */
GX_API int32_t GX_rasterattr_set_mosaic_mode(GX_RASTERATTR* handle, int32_t mode);
/* As GX_rasbandinfo_set_colormap, but there must be one. */
GX_API int32_t GX_rasterattr_set_colormap(GX_RASTERATTR* handle, int32_t colormap_type,
                                          int32_t data_type, int32_t num_entries, const void* data);
/* Bytes of the application's own, fewer than 256 MB. Null takes them away. */
GX_API int32_t GX_rasterattr_set_mvl_metadata(GX_RASTERATTR* handle, const void* data,
                                              int32_t length);

#endif
