/* Rasters: images in tables, stored as tiles with pyramids. */
#ifndef KOB_RASTER_H
#define KOB_RASTER_H

#include "kob/shape.h"
#include "kob/types.h"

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
  void* statistics; /* this and the other objects are the band's own */
  void* colormap;
  GX_CONNECTION* connection;
  int32_t update_mask;
  void* transforms;
  void* mvl_metadata;
  void* geodata_transform;
  void* function_raster;
  void* key_properties;
  void* compression_properties;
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
  void* pixel_block;
  int32_t interpolation; /* 0 none, 1 nearest, 2 bilinear, 3 bicubic */
  GX_CONNECTION* connection;
  int32_t refreshed; /* with the objects of another raster */
  GX_RASBANDINFO** band_pointers;
  GX_RASBANDINFO* bands;
  GX_ENVELOPE extent;
  double tile_origin_x, tile_origin_y;
  double block_origin_x, block_origin_y;
  int32_t metadata_length;
  void* metadata;
  uint8_t reserved224[16];
  void* objects[9]; /* owned */
} GX_RASTERATTR;
GX_RECORD_SIZE(GX_RASTERATTR, 312);
GX_FIELD_AT(GX_RASTERATTR, callback, 24);
GX_FIELD_AT(GX_RASTERATTR, colormap_length, 92);
GX_FIELD_AT(GX_RASTERATTR, bands, 136);
GX_FIELD_AT(GX_RASTERATTR, block_origin_x, 192);
GX_FIELD_AT(GX_RASTERATTR, objects, 240);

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
