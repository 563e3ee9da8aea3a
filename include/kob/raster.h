/* Rasters: images in tables, stored as tiles with pyramids. */
#ifndef KOB_RASTER_H
#define KOB_RASTER_H

#include "kob/projection.h"
#include "kob/shape.h"
#include "kob/types.h"

/* What a raster's records own. The classes are C++. */
#ifdef __cplusplus
class GxPixelBlock;
class GxRasterBlob;
class GxStatistics;
class RasterColormap;
class RasterXform;
class SerializedObject;
#else
typedef struct GxPixelBlock GxPixelBlock;
typedef struct GxRasterBlob GxRasterBlob;
typedef struct GxStatistics GxStatistics;
typedef struct RasterColormap RasterColormap;
typedef struct RasterXform RasterXform;
typedef struct SerializedObject SerializedObject;
#endif

typedef struct GX_RASTERINFO {
  char tag[4]; /* "RaT" */
  int32_t raster_id;
  int32_t column_id;
  WChar description[65];
} GX_RASTERINFO;
GX_RECORD_SIZE(GX_RASTERINFO, 144);

typedef struct GX_RASBANDINFO {
  char tag[4]; /* "BnD" */
  int32_t band_id;
  int32_t sequence_number; /* within its raster */
  int32_t creation_date, modification_date;
  int32_t band_flags;
  int32_t band_types; /* pixel type and compression */
  int32_t band_width, band_height;
  int32_t tile_width, tile_height;
  double block_origin_x, block_origin_y;
  int32_t raster_id;
  int32_t column_id;
  GX_ENVELOPE envelope;
  WChar band_name[65];
  GxStatistics* statistics; /* this and the other objects are the band's own */
  RasterColormap* colormap;
  GX_CONNECTION* connection;
  int32_t update_mask;
  RasterXform* transforms;
  SerializedObject* mvl_metadata;
  SerializedObject* geodata_transform;
  SerializedObject* function_raster;
  SerializedObject* key_properties;
  SerializedObject* compression_properties;
  int32_t owner_field;
} GX_RASBANDINFO;
GX_RECORD_SIZE(GX_RASBANDINFO, 328);
GX_FIELD_AT(GX_RASBANDINFO, block_origin_x, 48);
GX_FIELD_AT(GX_RASBANDINFO, statistics, 240);
GX_FIELD_AT(GX_RASBANDINFO, transforms, 272);

typedef struct GX_RASTERATTR {
  char tag[4]; /* "AtR"; in the value buffers of a stream the room of `bands` */
  int32_t input_mode;
  int32_t mosaic_mode; /* 0 none, 1 merge, 2 delete */
  int32_t raster_id;
  int32_t column_id;
  void* callback;
  void* callback_data;
  int32_t mask_mode;
  int32_t import_mode;
  int32_t tile_width, tile_height;
  int32_t band_width, band_height;
  int32_t num_bands;
  int32_t pixel_type;
  int32_t compression;
  int32_t max_level;
  int32_t flags;
  int32_t set_null_data;
  int32_t max_level_set;
  int32_t colormap_length;
  RasterColormap* colormap; /* this and the objects at the end are the raster's own */
  int32_t interpolation;    /* 0 none, 1 nearest, 2 bilinear, 3 bicubic */
  GX_CONNECTION* connection;
  int32_t refreshed; /* with the objects of another raster */
  GX_RASBANDINFO** band_pointers;
  GX_RASBANDINFO* bands;
  GX_ENVELOPE extent;
  double tile_origin_x, tile_origin_y;
  double block_origin_x, block_origin_y;
  int32_t metadata_length;
  void* metadata; /* the bytes of mvl_metadata */
  int32_t reserved224;
  int32_t update_mask;
  int32_t stored_quality;
  SerializedObject* mvl_metadata;
  SerializedObject* geodata_transform;
  SerializedObject* function_raster;
  SerializedObject* key_properties;
  GxStatistics* statistics; /* an array, one for each band */
  void* block_callback;
  GxPixelBlock* pixel_block;
  GxRasterBlob* raster_blob;
  int32_t reserved304;
} GX_RASTERATTR;
GX_RECORD_SIZE(GX_RASTERATTR, 312);
GX_FIELD_AT(GX_RASTERATTR, callback, 24);
GX_FIELD_AT(GX_RASTERATTR, colormap_length, 92);
GX_FIELD_AT(GX_RASTERATTR, bands, 136);
GX_FIELD_AT(GX_RASTERATTR, block_origin_x, 192);
GX_FIELD_AT(GX_RASTERATTR, mvl_metadata, 240);
GX_FIELD_AT(GX_RASTERATTR, raster_blob, 296);

/* How a raster lies on the ground: one of three kinds of transformation. */
typedef struct GX_TRANSFORMINFO {
  char tag[4];            /* "XfM" */
  int32_t transform_type; /* 0 none, 2 projection, 3 polynomial, 4 custom */
  WChar name[256];
  __extension__ union {
    struct {
      KU_COORDSYS* coordsys; /* both are its own, or null */
      KU_GEOGTRAN* geogtran;
    } projection;
    struct {
      int32_t order;           /* 0, 1 or 2 */
      double coefficients[20]; /* 6, 12 or all of them */
    } polynomial;
    struct {
      int32_t type;
      int32_t length;
      void* data; /* its own */
    } custom;
  };
} GX_TRANSFORMINFO;

typedef struct GX_RASTILEINFO {
  char tag[4]; /* "TiE" */
  int32_t band_id;
  int32_t pixel_type;
  int32_t row, column, level;
  void* pixel_data; /* not its own */
  int32_t length;   /* 0: an empty tile */
  int32_t num_pixels;
  int32_t raw_length; /* decoded, without the bitmap of valid pixels */
} GX_RASTILEINFO;
GX_RECORD_SIZE(GX_RASTILEINFO, 48);
typedef GX_RASTILEINFO GxRasterTile; /* its name among the raster classes */

/* Which part of a raster a query wants. */
typedef struct GX_RASCONSTRAINT {
  char tag[4]; /* "FtR" */
  int32_t level;
  int32_t num_bands; /* -1: all */
  int32_t* bands;
  int32_t has_envelope;
  int32_t minx, miny, maxx, maxy; /* pixels */
  int32_t interleave;
} GX_RASCONSTRAINT;
GX_RECORD_SIZE(GX_RASCONSTRAINT, 48);

typedef struct GX_RASCOLINFO {
  char tag[4]; /* "RaS" */
  int32_t column_id;
  WChar description[65];
  WChar database[129]; /* its last unit is a mark: a blank joins it to the owner with ":" */
  WChar owner[129];
  WChar table_name[160];
  WChar column_name[129];
  int32_t creation_date;
  int32_t privileges;
  WChar config_keyword[32];
  uint32_t minimum_id;
  int32_t base_column_id;
  int32_t column_mask;
  GX_COORDREF* coordref; /* owned, or null */
} GX_RASCOLINFO;
GX_RECORD_SIZE(GX_RASCOLINFO, 1328);
GX_FIELD_AT(GX_RASCOLINFO, creation_date, 1232);

#endif
